#pragma once

#include <functional>

#include "judge/ZorSkinJudge.h"
#include "round/ZorAdvTopoVariableFilletSpineTools.h"
#include "round/ZorDynFilletRibbon.h"
#include "round/ZorDynSolidXQel.h"
#include "round/ZorOtherWays.h"

struct RoundedSolid;
class ZorFilletCrossPartingLinker;
class ZorFilletVariousParameters;

// The engine of fillets. The result is the rounded body, or the ribbons alone as skins, their normals away from the balls:
// without relimitation, and where a ribbon between faces has a relimitation mode of its own.
class ZorPlatformAPI ZorDynSolidFilletQel : public ZorDynSolidXQel {
  ZorDeclareClass;
  ZorDynSolidFilletQel(ZorGeoFactory* iFactory, ZorTopData* iTopData, ZorBody* iBody);
  ~ZorDynSolidFilletQel() override;
  int RunOperator() override;

  void Append(ZorDynRemoveFaceFilletRibbon* iRibbon) { _RemoveFaceRibbons.Append(iRibbon); }
  void Append(ZorDynEdgeFilletRibbon* iRibbon) { _EdgeRibbons.Append(iRibbon); }
  void Append(ZorDynFaceFaceFilletRibbon* iRibbon) { _FaceFaceRibbons.Append(iRibbon); }
  // A shell that ends the ribbons. Kept is the side that its normals point to, for the orientation 1, or the other.
  void AddLimitingElement(ZorBody* iBody, ZorDomain* iDomain, short iOrientation, int iMode, ZorDynFillFunction iFillFunction);
  void SetHelpPoint(const ZorMathPoint& iPoint) { SetBestInInSelectionPoint(iPoint); }
  // Of a body, edges that can't be rounded stay sharp; it is an error only when all do.
  void SetPartialMode(bool iIsPartial) { _IsPartial = iIsPartial; }
  // Then strips that spoil a body are left out, also those that would go on beyond what is in the ball's way. What is known of
  // faces may be shared with who checks.
  void SetBodyCheck(std::function<std::vector<ZorSkinFault>(const ZorBody&)> iFindFaults,
                    std::shared_ptr<KnownFaces> ioKnown = nullptr) {
    _FindFaults = std::move(iFindFaults);
    _Known = std::move(ioKnown);
  }
  void SetOtherWays(ZorOtherWays iOthers) { _OtherWays = iOthers; }
  bool IsResultSound() const { return _IsSound; }    // as the check has said
  std::size_t GetEffort() const { return _Effort; }  // tells how long the run has taken, on any machine

  // The edges in whose place a face of the result came, with others; none for one that was there before.
  ZorListPtr<ZorEdge> FindEdgesBehind(const ZorFace* iFace) const;

  // How radii vary between vertices: smoothly, levelling out at the ends, for 0; straight for 1.
  void SetRadiusLawMode(int iMode) { _RadiusLawMode = iMode; }

  // Kept for who asks.
  void SetContinuityLevel(int iLevel, double iValue) { _Continuity = {iLevel, iValue}; }
  int GetContinuityLevel() const { return _Continuity.first; }
  void SetSpineTools(ZorAdvTopoVariableFilletSpineTools* iTools) { _SpineTools.reset(iTools); }  // now the engine's
  ZorAdvTopoVariableFilletSpineTools* GetSpineTools() const { return _SpineTools.get(); }
  void SetCrossPartingLinker(ZorFilletCrossPartingLinker* iLinker) { _CrossPartingLinker = iLinker; }
  ZorFilletCrossPartingLinker* GetCrossPartingLinker() const { return _CrossPartingLinker; }
  void SetFilletVariousParameters(ZorFilletVariousParameters* iParameters) { _VariousParameters = iParameters; }
  ZorFilletVariousParameters* GetFilletVariousParameters() const { return _VariousParameters; }
  void SetMultiRibbonSafeMode(bool iIsSafe) { _IsMultiRibbonSafe = iIsSafe; }
  bool GetMultiRibbonSafeMode() const { return _IsMultiRibbonSafe; }
  void SetFilletIntersectionMode() { _Modes.Intersection = true; }
  void SetFilletLongPropagation() { _Modes.LongPropagation = true; }
  void SetFlatEnding() { _Modes.FlatEnding = true; }
  void SetSupportCurvatureCheck() { _Modes.CurvatureCheck = true; }
  void SetDoubleCircleTritangentFilletMode() { _Modes.DoubleCircle = true; }
  void SetTrueMultiRibbonOnly() { _Modes.TrueMultiRibbon = true; }
  void UseKeepEdgeSameConvexityModeForImplicitKeepEdges(bool iIsUsed) { _Modes.KeepsSameConvexity = iIsUsed; }
  struct Modes {
    bool Intersection = false, LongPropagation = false, FlatEnding = false, CurvatureCheck = false, DoubleCircle = false,
         TrueMultiRibbon = false, KeepsSameConvexity = false;
  };
  const Modes& GetModes() const { return _Modes; }
  void SetVertexBlendList(const ZorListPtr<ZorVertex>& iVertices) { _VertexBlends = iVertices; }

 protected:
  // What a derived engine looks at before it decides to do the work itself.
  const ZorListPtr<ZorDynRemoveFaceFilletRibbon>& GetRemoveFaceRibbons() const { return _RemoveFaceRibbons; }
  const ZorListPtr<ZorDynEdgeFilletRibbon>& GetEdgeRibbons() const { return _EdgeRibbons; }
  const ZorListPtr<ZorDynFaceFaceFilletRibbon>& GetFaceFaceRibbons() const { return _FaceFaceRibbons; }
  ZorListPtr<ZorBody> GetFurtherBodies() const;
  const ZorListPtr<ZorVertex>& GetVertexBlendList() const { return _VertexBlends; }
  int GetRadiusLawMode() const { return _RadiusLawMode; }

 private:
  struct Limit {
    ZorHandle<ZorBody> Body;
    ZorDomain* Domain;
    short Orientation;
    int Mode;
    ZorDynFillFunction Fill;
  };
  ZorBody* MakeRibbons();
  ZorBody* RoundBody();
  void NoteStrips(const RoundedSolid& iRounded, const ZorListPtr<ZorEdge>& iEdges, const ZorBody& iResult);

  std::unordered_map<const ZorFace*, ZorListPtr<ZorEdge>> _EdgesBehind;
  ZorListPtr<ZorDynRemoveFaceFilletRibbon> _RemoveFaceRibbons;
  ZorListPtr<ZorDynEdgeFilletRibbon> _EdgeRibbons;
  ZorListPtr<ZorDynFaceFaceFilletRibbon> _FaceFaceRibbons;
  std::vector<Limit> _Limits;
  ZorListPtr<ZorVertex> _VertexBlends;
  std::pair<int, double> _Continuity{0, 0};
  std::unique_ptr<ZorAdvTopoVariableFilletSpineTools> _SpineTools;
  ZorFilletCrossPartingLinker* _CrossPartingLinker = nullptr;
  ZorFilletVariousParameters* _VariousParameters = nullptr;
  bool _IsMultiRibbonSafe = false, _IsPartial = false;
  std::function<std::vector<ZorSkinFault>(const ZorBody&)> _FindFaults;
  std::shared_ptr<KnownFaces> _Known;
  bool _IsSound = false;
  std::size_t _Effort = 0;
  ZorOtherWays _OtherWays = ZorOtherWays::All;
  int _RadiusLawMode = 0;
  Modes _Modes;
};
