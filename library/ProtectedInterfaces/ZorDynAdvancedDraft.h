#pragma once

#include "ZorBrindleExport.h"
#include "lean/ZorDynDraft.h"

// A draft with the library's fillets and healing. Options go to its engine at once.
class ZorBrindleAPI ZorDynAdvancedDraft : public ZorDynDraft {
 public:
  // Takes the caller's reference to the engine over.
  ZorDynAdvancedDraft(ZorGeoFactory* iFactory, ZorTopData* iTopData, ZorDynSolidDraftQel* iEngine);
  ~ZorDynAdvancedDraft() override;

  // 1 asks for smooth joints, healed by a healing of our own; 0 takes that back. Anything else raises.
  void SetContinuityLevel(int iLevel, double iValue);
  // Not available: always raises.
  void GetRecommendedLimitingElements(ZorListPtr<ZorBody>& oBodies, ZorRawCollint& oOrientations);

  int GetNumberOfTwistZones();
  int GetReorderZone(int iNumber, ZorDynDraftReorderZone* iZone, ZorDynDraftReorderZoneParams* iParams);
  int SetReorderZone(ZorDynDraftReorderZone* iZone);
  void SetAutomaticUntwistMode(int iMode);
  void SetAutomaticUntwistOffset(double iOffset);
  void SetAutomaticGapFillMode(int iMode);
  int GetNumberOfLimitingElements();
  void GetLimitingElement(int iNumber, double iValue, ZorBody* iBody, short& oOrientation);
  void SetAutomaticDraftContext(ZorAutomaticDraftContext* iContext);
};

ZorBrindleAPI ZorDynAdvancedDraft* ZorCreateDynAdvancedDraft(ZorGeoFactory* iFactory, ZorTopData* iTopData, ZorBody* iBody,
                                                             ZorDynDraftType iType);
// With a continuity level: 1 and the value when the flag is set, else 0.
extern "C" ZorBrindleAPI ZorDynAdvancedDraft* CreateAdvancedDraft(ZorGeoFactory* iFactory, ZorTopData* iTopData, ZorBody* iBody,
                                                                  ZorDynDraftType iType, short iIsSmooth, double iValue);
