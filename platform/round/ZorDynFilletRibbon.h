#pragma once

#include "topology/ZorBody.h"

class ZorTopData;
class ZorTopFillingInput;
class ZorTopFillingReport;
class ZorTopFillingTool;

// How edges are followed beyond those given: 1 over smooth continuations.
using ZorPropagationTypePr3 = int;
using ZorDynEdgeCrossing = int;  // 0 plain

// Fills what ribbons leave open. Answers a diagnostic.
using ZorDynFillFunction = int (*)(ZorGeoFactory*, ZorTopData*, ZorTopFillingTool*, ZorBody*, ZorShell*, ZorTopFillingInput*,
                                   ZorTopFillingReport*&);

// The radius at a place: at a vertex it varies between them, on an edge or without place it holds for all of it. Between two
// vertices it changes like a wave, slowly at both ends; in the radius law mode 1 of an advanced fillet, evenly.
class ZorDynFilletRadius {
 public:
  explicit ZorDynFilletRadius(double iRadius, ZorCell* iLocation = nullptr) : _Radius(iRadius), _Location(iLocation) {}
  double GetRadius() const { return _Radius; }
  ZorCell* GetLocation() const { return _Location; }

 private:
  double _Radius;
  ZorCell* _Location;
};

// What a fillet rounds. The caller keeps ribbons and radii until the fillet has run.
class ZorPlatformAPI ZorDynFilletRibbon {
 public:
  virtual ~ZorDynFilletRibbon();

  // Of a ribbon of one ball: the plain answers.
  int GetRadiusType() const { return 0; }
  ZorBody* GetSpine() const { return nullptr; }
  ZorListPtr<ZorEdge> GetSpecialEdges() const { return {}; }
  int GetFilletSectionType() const { return 0; }
  int GetPropagAutoMode() const { return _Propagation; }

  // Once this is set for a ribbon between faces the result is the ribbon alone, as a skin.
  void SetRelimitationMode(int iMode, int) { _RelimitationMode = iMode; }
  int GetRelimitationMode() const { return _RelimitationMode; }  // -1 not set
  // 1: where a support ends the ribbon goes on, and ends on the face beyond.
  void SetMaxOption(int iOption, int) { _MaxOption = iOption; }
  int GetMaxOption() const { return _MaxOption; }
  // Kept for who asks: a ribbon has one face for each pair of supports, and needs no fill.
  void SetSegmentationMode(int iMode, int) { _SegmentationMode = iMode; }
  int GetSegmentationMode() const { return _SegmentationMode; }
  void SetNotchRelimitationMode(int iMode) { _NotchMode = iMode; }
  int GetNotchRelimitationMode() const { return _NotchMode; }
  void NoSimplif() { _IsSimplified = false; }
  bool IsSimplified() const { return _IsSimplified; }
  void SetReconfigFillFunction(ZorDynFillFunction iFunction, bool iIsUsed) { _FillFunction = iIsUsed ? iFunction : nullptr; }
  ZorDynFillFunction GetReconfigFillFunction() const { return _FillFunction; }

 protected:
  explicit ZorDynFilletRibbon(ZorPropagationTypePr3 iPropagation = 1) : _Propagation(iPropagation) {}

 private:
  ZorPropagationTypePr3 _Propagation;
  int _RelimitationMode = -1, _MaxOption = 0, _SegmentationMode = 0, _NotchMode = 1;
  bool _IsSimplified = true;
  ZorDynFillFunction _FillFunction = nullptr;
};

// Along edges of the body.
class ZorPlatformAPI ZorDynEdgeFilletRibbon : public ZorDynFilletRibbon {
 public:
  ZorDynEdgeFilletRibbon(const ZorListPtr<ZorEdge>& iEdges, const ZorListPtr<ZorDynFilletRadius>& iRadii,
                         ZorPropagationTypePr3 iPropagation, const ZorListPtr<ZorEdge>& = {}, ZorDynEdgeCrossing = 0)
      : ZorDynFilletRibbon(iPropagation), _Edges(iEdges), _Radii(iRadii), _KeptAlive(iEdges.begin(), iEdges.end()) {}
  bool IsVariable() const;
  const ZorListPtr<ZorEdge>& GetSupport() const { return _Edges; }
  const ZorListPtr<ZorDynFilletRadius>& GetRadii() const { return _Radii; }
  double GetRadiusOf(const ZorEdge* iEdge) const;  // where it doesn't vary; 0 without any

 private:
  ZorListPtr<ZorEdge> _Edges;
  ZorListPtr<ZorDynFilletRadius> _Radii;
  std::vector<ZorHandle<ZorEdge>> _KeptAlive;  // their body may be removed before the run
};

// Between two sets of faces, which need not touch each other nor belong to one shell.
class ZorPlatformAPI ZorDynFaceFaceFilletRibbon : public ZorDynFilletRibbon {
 public:
  struct Side {
    ZorBody* Body = nullptr;      // null: that of the fillet
    ZorDomain* Domain = nullptr;  // null: all of the body
    short Orientation = 0;        // the ball lies where the normals point to, for 1, or behind; 0: in or on the edge between
    ZorListPtr<ZorFace> Faces;
  };
  ZorDynFaceFaceFilletRibbon(const ZorListPtr<ZorFace>& iFaces1, const ZorListPtr<ZorFace>& iFaces2,
                             const ZorListPtr<ZorDynFilletRadius>& iRadii, ZorDynEdgeCrossing = 0,
                             const ZorListPtr<ZorEdge>& = {})
      : _Sides{{nullptr, nullptr, 0, iFaces1}, {nullptr, nullptr, 0, iFaces2}}, _Radii(iRadii) {}
  ZorDynFaceFaceFilletRibbon(ZorBody* iBody1, ZorDomain* iDomain1, short iOrientation1, const ZorListPtr<ZorFace>& iFaces1,
                             ZorBody* iBody2, ZorDomain* iDomain2, short iOrientation2, const ZorListPtr<ZorFace>& iFaces2,
                             const ZorListPtr<ZorDynFilletRadius>& iRadii)
      : _Sides{{iBody1, iDomain1, iOrientation1, iFaces1}, {iBody2, iDomain2, iOrientation2, iFaces2}}, _Radii(iRadii) {}
  void SetFaceFaceInitMode(int iMode) { _InitMode = iMode; }  // kept: the start is always looked for between the faces
  int GetFaceFaceInitMode() const { return _InitMode; }
  const Side& GetSide(int iSide) const { return _Sides[iSide - 1]; }  // 1 or 2
  const ZorListPtr<ZorDynFilletRadius>& GetRadii() const { return _Radii; }

 private:
  Side _Sides[2];
  ZorListPtr<ZorDynFilletRadius> _Radii;
  int _InitMode = 0;
};

// In the place of faces between two others: the ball touches all three, and its radius follows.
class ZorPlatformAPI ZorDynRemoveFaceFilletRibbon : public ZorDynFilletRibbon {
 public:
  ZorDynRemoveFaceFilletRibbon(const ZorListPtr<ZorFace>& iFaces1, const ZorListPtr<ZorFace>& iFaces2,
                               const ZorListPtr<ZorFace>& iConsumed)
      : _Faces{iFaces1, iFaces2, iConsumed} {}
  const ZorListPtr<ZorFace>& GetFaces(int iSide) const { return _Faces[iSide - 1]; }  // 1 or 2
  const ZorListPtr<ZorFace>& GetConsumedFaces() const { return _Faces[2]; }

 private:
  ZorListPtr<ZorFace> _Faces[3];
};
