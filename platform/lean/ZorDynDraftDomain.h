#pragma once

#include "topology/ZorBody.h"

// What a draft leans, and how. Everything here is the caller's until the draft has run.

// Faces that get one angle with the pulling direction, in degrees.
class ZorDynDraftAngle {
 public:
  ZorDynDraftAngle(const ZorListPtr<ZorFace>& iFaces, double iDegrees)
      : _Faces(iFaces), _Degrees(iDegrees), _KeptAlive(iFaces.begin(), iFaces.end()) {}
  const ZorListPtr<ZorFace>& GetFaces() const { return _Faces; }
  double GetDegrees() const { return _Degrees; }

 private:
  ZorListPtr<ZorFace> _Faces;
  double _Degrees;
  std::vector<ZorHandle<ZorFace>> _KeptAlive;  // their body may be removed before the run
};

class ZorDynDraftRibbon {
 public:
  explicit ZorDynDraftRibbon(const ZorListPtr<ZorDynDraftAngle>& iAngles, int iPropagation = 1)
      : _Angles(iAngles), _Propagation(iPropagation) {}
  const ZorListPtr<ZorDynDraftAngle>& GetAngles() const { return _Angles; }
  int GetPropagation() const { return _Propagation; }  // 1: faces that go on smoothly from these belong to them

 private:
  ZorListPtr<ZorDynDraftAngle> _Angles;
  int _Propagation;
};

// Ribbons with one pulling direction. They hang from where the faces meet the neutral body, or from their reflect lines; then a
// neutral body, if there is one, is the parting at which they end.
class ZorDynDraftDomain {
 public:
  enum Type { Reflect = 2, Neutral = 3 };
  ZorDynDraftDomain(const ZorMathVector& iPullingDirection, const ZorListPtr<ZorDynDraftRibbon>& iRibbons, int iType,
                    ZorBody* iNeutral = nullptr)
      : _PullingDirection(iPullingDirection), _Ribbons(iRibbons), _Type(iType), _Neutral(iNeutral) {}
  const ZorMathVector& GetPullingDirection() const { return _PullingDirection; }
  const ZorListPtr<ZorDynDraftRibbon>& GetRibbons() const { return _Ribbons; }
  int GetType() const { return _Type; }
  ZorBody* GetNeutral() const { return _Neutral; }

 private:
  ZorMathVector _PullingDirection;
  ZorListPtr<ZorDynDraftRibbon> _Ribbons;
  int _Type;
  ZorHandle<ZorBody> _Neutral;
};
