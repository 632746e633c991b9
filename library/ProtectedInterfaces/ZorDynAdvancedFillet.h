#pragma once

#include "ZorBrindleExport.h"
#include "round/ZorDynFillet.h"

// A fillet with the library's healing. Options go to its engine at once.
class ZorBrindleAPI ZorDynAdvancedFillet : public ZorDynFillet {
 public:
  // Takes the caller's reference to the engine over.
  ZorDynAdvancedFillet(ZorGeoFactory* iFactory, ZorTopData* iTopData, ZorDynSolidFilletQel* iEngine);
  ~ZorDynAdvancedFillet() override;

  // 1 asks for smooth joints, 0 takes that back, anything else raises. Older configurations have no healing of the joints.
  void SetContinuityLevel(int iLevel, double iValue);
  void SetRadiusLawMode(int iMode);  // 0 or 1, anything else raises
  // With a flag, the ribbon's end there is filled by one smooth face.
  void AddLimitingElement(ZorBody* iBody, ZorDomain* iDomain, short iOrientation, int iIsFilled) override;

  void SetCollisionCheckMode(bool iIsChecked);
  void SetCrossPartingLinker(ZorFilletCrossPartingLinker* iLinker);
  void SetFilletVariousParameters(ZorFilletVariousParameters* iParameters);
  void SetMultiRibbonSafeMode(bool iIsSafe);
  void SetFilletIntersectionMode();
  void SetFilletLongPropagation();
  void DisableFatEdgesSimplification();
  void DisableRelimitation(bool iIsDisabled);
  void SetFlatEnding();
  int IsUntwistFillFunctionUsed() override;
  void SetBestInInSelectionPoint(const ZorMathPoint& iPoint);
  void AddSupportJournalInfo(bool iIsAdded);
  void SetSupportCurvatureCheck();
  void SetDoubleCircleTritangentFilletMode();
  void EnableSuperMaxOption(bool iIsEnabled);
  void SetHelpPoint(const ZorMathPoint& iPoint) override;
  void UseKeepEdgeSameConvexityModeForImplicitKeepEdges(bool iIsUsed);
};

// While the variable "ZorUseAutoFilletInFillet" is 1 at the first call in a process, the automatic fillet rounds plain edges.
ZorBrindleAPI ZorDynAdvancedFillet* ZorCreateDynAdvancedFillet(ZorGeoFactory* iFactory, ZorTopData* iTopData, ZorBody* iBody);
// As drafts want it; the flag is the safe mode of many ribbons.
ZorBrindleAPI ZorDynFillet* ZorCreateAdvancedDynFillet(ZorGeoFactory* iFactory, ZorTopData* iTopData, ZorBody* iBody,
                                                       unsigned char iIsSafe);
// With the continuity level 1 when the flag is set, else 0.
extern "C" ZorBrindleAPI ZorDynAdvancedFillet* CreateAdvancedFillet(ZorGeoFactory* iFactory, ZorTopData* iTopData, ZorBody* iBody,
                                                                    short iIsSmooth);
