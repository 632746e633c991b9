/*
 * Puts a chamfer operator in front of a solid chamfer engine and hands its options on to it. Each
 * option looks the engine up by type and does nothing if the lookup gives null.
 * CreateAdvancedChamfer also sets the continuity, which ZorCreateDynAdvancedChamfer leaves to its
 * caller.
 */
#include "ZorDynAdvancedChamfer.h"

#include "ZorAdvancedEngine.h"

static constexpr const char* ChamferSource = "AdvancedFillet.m/src/ZorDynAdvancedChamfer";

ZorDynAdvancedChamfer::ZorDynAdvancedChamfer(ZorGeoFactory* iFactory, ZorTopData* iTopData, ZorDynSolidChamferQel* iEngine)
    : ZorDynChamfer(iFactory, iTopData, iEngine) {
  if (auto* const engine = EngineOf<ZorDynSolidChamferQel>(this)) engine->SetReconfigFillFunction();
}
ZorDynAdvancedChamfer::~ZorDynAdvancedChamfer() = default;

void ZorDynAdvancedChamfer::SetContinuityLevel(int iLevel, double) {
  // Level 1 gives the engine a healer and level 0 sets it to null; another level raises even when
  // there is no engine.
  if (iLevel != 0 && iLevel != 1) ZorRaiseBadOption(ChamferSource);
  if (auto* const engine = EngineOf<ZorDynSolidXQel>(this))
    engine->SetHealer(iLevel == 1 ? CreateHealer(this, *GetTopData()) : nullptr);
}
void ZorDynAdvancedChamfer::SetFilletLongPropagation() {
  if (auto* const engine = EngineOf<ZorDynSolidChamferQel>(this)) engine->SetFilletLongPropagation();
}
void ZorDynAdvancedChamfer::SetCollisionCheckMode(bool iIsChecked) {
  if (auto* const engine = EngineOf<ZorDynSolidXQel>(this)) engine->SetCollisionCheckMode(iIsChecked);
}

ZorDynAdvancedChamfer* ZorCreateDynAdvancedChamfer(ZorGeoFactory* iFactory, ZorTopData* iTopData, ZorBody* iBody) {
  return new ZorDynAdvancedChamfer(iFactory, iTopData, new ZorDynSolidChamferQel(iFactory, iTopData, iBody));
}
ZorDynAdvancedChamfer* CreateAdvancedChamfer(ZorGeoFactory* iFactory, ZorTopData* iTopData, ZorBody* iBody, short iIsSmooth) {
  ZorDynAdvancedChamfer* const chamfer = ZorCreateDynAdvancedChamfer(iFactory, iTopData, iBody);
  // The comparison turns a flag such as 5 into level 1, so the range check cannot refuse it.
  chamfer->SetContinuityLevel(iIsSmooth != 0, 0);
  return chamfer;
}
