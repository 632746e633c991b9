/*
 * Puts a draft operator in front of a solid draft engine, which does the work and answers the
 * queries. Nothing is kept here: each call looks the engine up, and without one a setter does
 * nothing and a count is 0. The creators give the engine the functions it needs for filling faces,
 * making fillets and closing gaps, and CreateAdvancedDraft then sets the continuity as well.
 */
#include "ZorDynAdvancedDraft.h"

#include "ZorAdvancedEngine.h"
#include "ZorDynAdvancedFillet.h"
#include "lean/ZorDynFillFunctions.h"

static constexpr const char* DraftSource = "AdvancedDraft.m/src/ZorDynAdvancedDraft";
using SolidDraft = ZorDynSolidDraftQel;

ZorDynAdvancedDraft::ZorDynAdvancedDraft(ZorGeoFactory* iFactory, ZorTopData* iTopData, SolidDraft* iEngine)
    : ZorDynDraft(iFactory, iTopData, iEngine) {}
ZorDynAdvancedDraft::~ZorDynAdvancedDraft() = default;

void ZorDynAdvancedDraft::SetContinuityLevel(int iLevel, double iValue) {
  // The level is checked before the engine is looked up, so a bad one raises in either case.
  if (iLevel != 0 && iLevel != 1) ZorRaiseBadOption(DraftSource);
  auto* const engine = EngineOf<SolidDraft>(this);
  if (!engine) return;
  engine->SetContinuityLevel(iLevel, iValue);
  // The healer has to write to the engine's temporary journal. Setting that on a copy leaves the
  // operator's own top data with the journal it had.
  ZorTopData topData = *GetTopData();
  topData.SetJournal(engine->GetTempHealerJournal());
  engine->SetHealer(iLevel == 1 ? CreateHealer(this, topData) : nullptr);
}
void ZorDynAdvancedDraft::GetRecommendedLimitingElements(ZorListPtr<ZorBody>&, ZorRawCollint&) { ZorRaiseBadOption(DraftSource); }

int ZorDynAdvancedDraft::GetNumberOfTwistZones() {
  auto* const engine = EngineOf<SolidDraft>(this);
  // A caller cannot tell a missing engine from a draft without twist zones, as both give 0.
  return engine ? engine->GetNumberOfTwistZones() : 0;
}
int ZorDynAdvancedDraft::GetReorderZone(int iNumber, ZorDynDraftReorderZone* iZone, ZorDynDraftReorderZoneParams* iParams) {
  auto* const engine = EngineOf<SolidDraft>(this);
  return engine ? engine->GetReorderZone(iNumber, iZone, iParams, nullptr) : 0;
}
int ZorDynAdvancedDraft::SetReorderZone(ZorDynDraftReorderZone* iZone) {
  auto* const engine = EngineOf<SolidDraft>(this);
  return engine ? engine->SetReorderZone(iZone) : 0;
}
void ZorDynAdvancedDraft::SetAutomaticUntwistMode(int iMode) {
  if (auto* const engine = EngineOf<SolidDraft>(this)) engine->SetAutomaticUntwistMode(iMode);
}
void ZorDynAdvancedDraft::SetAutomaticUntwistOffset(double iOffset) {
  if (auto* const engine = EngineOf<SolidDraft>(this)) engine->SetAutomaticUntwistOffset(iOffset);
}
void ZorDynAdvancedDraft::SetAutomaticGapFillMode(int iMode) {
  if (auto* const engine = EngineOf<SolidDraft>(this)) engine->SetAutomaticGapFillMode(iMode);
}
int ZorDynAdvancedDraft::GetNumberOfLimitingElements() {
  auto* const engine = EngineOf<SolidDraft>(this);
  return engine ? engine->GetNumberOfLimitingElements() : 0;
}
void ZorDynAdvancedDraft::GetLimitingElement(int iNumber, double iValue, ZorBody* iBody, short& oOrientation) {
  if (auto* const engine = EngineOf<SolidDraft>(this)) engine->GetLimitingElement(iNumber, iValue, iBody, oOrientation, nullptr);
}
void ZorDynAdvancedDraft::SetAutomaticDraftContext(ZorAutomaticDraftContext* iContext) {
  if (auto* const engine = EngineOf<SolidDraft>(this)) engine->SetAutomaticDraftContext(iContext);
}

ZorDynAdvancedDraft* ZorCreateDynAdvancedDraft(ZorGeoFactory* iFactory, ZorTopData* iTopData, ZorBody* iBody,
                                               ZorDynDraftType iType) {
  // The gap function is fetched now, when the draft is made, so it must have been registered by
  // then. Fillets that the engine asks for come from ZorCreateAdvancedDynFillet, which sets their
  // safe mode but not their continuity.
  return new ZorDynAdvancedDraft(iFactory, iTopData,
                                 new SolidDraft(iFactory, iTopData, iBody, iType, ZorDynC1SingleFaceFilling,
                                                ZorCreateAdvancedDynFillet, ZorGetTqvGapFillFunction()));
}
ZorDynAdvancedDraft* CreateAdvancedDraft(ZorGeoFactory* iFactory, ZorTopData* iTopData, ZorBody* iBody, ZorDynDraftType iType,
                                         short iIsSmooth, double iValue) {
  ZorDynAdvancedDraft* const draft = ZorCreateDynAdvancedDraft(iFactory, iTopData, iBody, iType);
  // The value counts for a smooth draft only: flag 2 with 0.5 gives level 1 and 0.5, while flag 0
  // with 0.5 gives level 0 and 0.
  draft->SetContinuityLevel(iIsSmooth != 0, iIsSmooth != 0 ? iValue : 0);
  return draft;
}
