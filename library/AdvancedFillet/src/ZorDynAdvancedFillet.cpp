/*
 * Puts a fillet operator in front of a solid fillet engine and passes options and queries on to
 * it. An environment variable decides which of two engines a new operator gets, the usual one or
 * one that tries an automatic fillet first. ZorCreateDynAdvancedFillet does this choice, and the
 * other two creators build on it: one sets the safe mode for drafts, the other the continuity.
 * Options are held by the engine, so a call that finds none has no effect.
 */
#include "ZorDynAdvancedFillet.h"

#include "ZorAdvancedEngine.h"
#include "ZorDynSolidAutoFilletQel.h"
#include "lean/ZorDynFillFunctions.h"
#include "stream/ZorQelVersionLevel.h"
#include "system/ZorEnvironment.h"

static constexpr const char* FilletSource = "AdvancedFillet.m/src/ZorDynAdvancedFillet";
using SolidFillet = ZorDynSolidFilletQel;

ZorDynAdvancedFillet::ZorDynAdvancedFillet(ZorGeoFactory* iFactory, ZorTopData* iTopData, SolidFillet* iEngine)
    : ZorDynFillet(iFactory, iTopData, iEngine) {}
ZorDynAdvancedFillet::~ZorDynAdvancedFillet() = default;

void ZorDynAdvancedFillet::SetContinuityLevel(int iLevel, double iValue) {
  // Levels other than 0 and 1 raise before the engine is touched, so a refused call changes
  // nothing.
  if (iLevel != 0 && iLevel != 1) ZorRaiseBadOption(FilletSource);
  auto* const engine = EngineOf<SolidFillet>(this);
  if (!engine) return;
  engine->SetContinuityLevel(iLevel, iValue);
  ZorSoftwareConfiguration* const configuration = GetTopData()->GetSoftwareConfiguration();
  // Below this version level the healer is left alone for both continuity levels, so the
  // configuration of the top data decides whether healing takes part. From this level on, 1
  // installs a healer and 0 sets it to null.
  if (GetQelLevel(configuration, "ZorDynAdvancedFillet::SetContinuityLevel") >= ZorQelVersionLevel_BlendRibbon_GenericHealing)
    engine->SetHealer(iLevel == 1 ? CreateHealer(this, *GetTopData()) : nullptr);
  // This does not depend on the version level. Level 0 leaves the spine tools as they are.
  if (iLevel == 1)
    engine->SetSpineTools(
        ZorAdvTopoVariableFilletSpineTools::ZorCreateAdvTopoVariableFilletSpineTools(GetFactory(), configuration));
}
void ZorDynAdvancedFillet::SetRadiusLawMode(int iMode) {
  // The mode matters beyond this class: ZorDynSolidAutoFilletQel tries its automatic way for mode
  // 0 only.
  if (iMode != 0 && iMode != 1) ZorRaiseBadOption(FilletSource);
  if (auto* const engine = EngineOf<SolidFillet>(this)) engine->SetRadiusLawMode(iMode);
}
void ZorDynAdvancedFillet::AddLimitingElement(ZorBody* iBody, ZorDomain* iDomain, short iOrientation, int iIsFilled) {
  if (auto* const engine = EngineOf<SolidFillet>(this))
    engine->AddLimitingElement(iBody, iDomain, iOrientation, iIsFilled, iIsFilled != 0 ? ZorDynC1SingleFaceFilling : nullptr);
}
int ZorDynAdvancedFillet::IsUntwistFillFunctionUsed() {
  auto* const engine = EngineOf<SolidFillet>(this);
  // The answer 0 covers a missing engine too.
  return engine ? engine->IsUntwistFillFunctionUsed() : 0;
}

// This setter and those after it store nothing here, so they must be called while the operator has
// its engine.
void ZorDynAdvancedFillet::SetCollisionCheckMode(bool iIsChecked) {
  if (auto* const engine = EngineOf<SolidFillet>(this)) engine->SetCollisionCheckMode(iIsChecked);
}
void ZorDynAdvancedFillet::SetCrossPartingLinker(ZorFilletCrossPartingLinker* iLinker) {
  if (auto* const engine = EngineOf<SolidFillet>(this)) engine->SetCrossPartingLinker(iLinker);
}
void ZorDynAdvancedFillet::SetFilletVariousParameters(ZorFilletVariousParameters* iParameters) {
  if (auto* const engine = EngineOf<SolidFillet>(this)) engine->SetFilletVariousParameters(iParameters);
}
// ZorCreateAdvancedDynFillet calls this right after construction, before its caller sees the
// fillet.
void ZorDynAdvancedFillet::SetMultiRibbonSafeMode(bool iIsSafe) {
  if (auto* const engine = EngineOf<SolidFillet>(this)) engine->SetMultiRibbonSafeMode(iIsSafe);
}
void ZorDynAdvancedFillet::SetFilletIntersectionMode() {
  if (auto* const engine = EngineOf<SolidFillet>(this)) engine->SetFilletIntersectionMode();
}
void ZorDynAdvancedFillet::SetFilletLongPropagation() {
  if (auto* const engine = EngineOf<SolidFillet>(this)) engine->SetFilletLongPropagation();
}
void ZorDynAdvancedFillet::DisableFatEdgesSimplification() {
  if (auto* const engine = EngineOf<SolidFillet>(this)) engine->DisableFatEdgesSimplification();
}
void ZorDynAdvancedFillet::DisableRelimitation(bool iIsDisabled) {
  if (auto* const engine = EngineOf<SolidFillet>(this)) engine->DisableRelimitation(iIsDisabled);
}
void ZorDynAdvancedFillet::SetFlatEnding() {
  if (auto* const engine = EngineOf<SolidFillet>(this)) engine->SetFlatEnding();
}
void ZorDynAdvancedFillet::SetBestInInSelectionPoint(const ZorMathPoint& iPoint) {
  if (auto* const engine = EngineOf<SolidFillet>(this)) engine->SetBestInInSelectionPoint(iPoint);
}
void ZorDynAdvancedFillet::AddSupportJournalInfo(bool iIsAdded) {
  if (auto* const engine = EngineOf<SolidFillet>(this)) engine->AddSupportJournalInfo(iIsAdded);
}
void ZorDynAdvancedFillet::SetSupportCurvatureCheck() {
  if (auto* const engine = EngineOf<SolidFillet>(this)) engine->SetSupportCurvatureCheck();
}
void ZorDynAdvancedFillet::SetDoubleCircleTritangentFilletMode() {
  if (auto* const engine = EngineOf<SolidFillet>(this)) engine->SetDoubleCircleTritangentFilletMode();
}
void ZorDynAdvancedFillet::EnableSuperMaxOption(bool iIsEnabled) {
  if (auto* const engine = EngineOf<SolidFillet>(this)) engine->EnableSuperMaxOption(iIsEnabled);
}
void ZorDynAdvancedFillet::SetHelpPoint(const ZorMathPoint& iPoint) {
  if (auto* const engine = EngineOf<SolidFillet>(this)) engine->SetHelpPoint(iPoint);
}
void ZorDynAdvancedFillet::UseKeepEdgeSameConvexityModeForImplicitKeepEdges(bool iIsUsed) {
  if (auto* const engine = EngineOf<SolidFillet>(this)) engine->UseKeepEdgeSameConvexityModeForImplicitKeepEdges(iIsUsed);
}

static bool IsAutoFilletUsed() {
  // The variable is read at the first call and kept for the whole process, so a later change has
  // no effect. The initialization of a local static also makes a first call from several threads
  // safe to share.
  static const bool isUsed = [] {
    const char* const text = ZorGetEnv("ZorUseAutoFilletInFillet");
    // Text that is no number reads as 0. So "1" and "01" turn the automatic engine on, while "2",
    // "yes" and an unset variable leave it off.
    return text && std::atoi(text) == 1;
  }();
  return isUsed;
}

ZorDynAdvancedFillet* ZorCreateDynAdvancedFillet(ZorGeoFactory* iFactory, ZorTopData* iTopData, ZorBody* iBody) {
  // Both engines fit the same operator, because the automatic one is a solid fillet engine too and
  // runs as one when its own attempt gives nothing.
  SolidFillet* const engine =
      IsAutoFilletUsed() ? new ZorDynSolidAutoFilletQel(iFactory, iTopData, iBody) : new SolidFillet(iFactory, iTopData, iBody);
  return new ZorDynAdvancedFillet(iFactory, iTopData, engine);
}
// Has the form in which a draft engine takes its fillet maker, hence the base class as result and
// the byte as flag. Any nonzero byte means safe mode.
ZorDynFillet* ZorCreateAdvancedDynFillet(ZorGeoFactory* iFactory, ZorTopData* iTopData, ZorBody* iBody, unsigned char iIsSafe) {
  ZorDynAdvancedFillet* const fillet = ZorCreateDynAdvancedFillet(iFactory, iTopData, iBody);
  fillet->SetMultiRibbonSafeMode(iIsSafe != 0);
  return fillet;
}
ZorDynAdvancedFillet* CreateAdvancedFillet(ZorGeoFactory* iFactory, ZorTopData* iTopData, ZorBody* iBody, short iIsSmooth) {
  ZorDynAdvancedFillet* const fillet = ZorCreateDynAdvancedFillet(iFactory, iTopData, iBody);
  // The flag becomes 0 or 1 here, which keeps it within the levels that SetContinuityLevel
  // accepts.
  fillet->SetContinuityLevel(iIsSmooth != 0, 0);
  return fillet;
}
