#include "ZorDynAdvancedFillet.h"

#include "ZorAdvancedEngine.h"
#include "ZorDynSolidAutoFilletQel.h"
#include "lean/ZorDynFillFunctions.h"
#include "stream/ZorQelVersionLevel.h"
#include "system/ZorEnvironment.h"

static constexpr const char* Source = "AdvancedFillet.m/src/ZorDynAdvancedFillet";
using Engine = ZorDynSolidFilletQel;

ZorDynAdvancedFillet::ZorDynAdvancedFillet(ZorGeoFactory* iFactory, ZorTopData* iTopData, Engine* iEngine)
    : ZorDynFillet(iFactory, iTopData, iEngine) {}
ZorDynAdvancedFillet::~ZorDynAdvancedFillet() = default;

void ZorDynAdvancedFillet::SetContinuityLevel(int iLevel, double iValue) {
  if (iLevel != 0 && iLevel != 1) ZorRaiseBadOption(Source);
  auto* const engine = EngineOf<Engine>(this);
  if (!engine) return;
  engine->SetContinuityLevel(iLevel, iValue);
  ZorSoftwareConfiguration* const configuration = GetTopData()->GetSoftwareConfiguration();
  if (GetQelLevel(configuration, "ZorDynAdvancedFillet::SetContinuityLevel") >= ZorQelVersionLevel_BlendRibbon_GenericHealing)
    engine->SetHealer(iLevel == 1 ? CreateHealer(this, *GetTopData()) : nullptr);
  if (iLevel == 1)
    engine->SetSpineTools(
        ZorAdvTopoVariableFilletSpineTools::ZorCreateAdvTopoVariableFilletSpineTools(GetFactory(), configuration));
}
void ZorDynAdvancedFillet::SetRadiusLawMode(int iMode) {
  if (iMode != 0 && iMode != 1) ZorRaiseBadOption(Source);
  if (auto* const engine = EngineOf<Engine>(this)) engine->SetRadiusLawMode(iMode);
}
void ZorDynAdvancedFillet::AddLimitingElement(ZorBody* iBody, ZorDomain* iDomain, short iOrientation, int iIsFilled) {
  if (auto* const engine = EngineOf<Engine>(this))
    engine->AddLimitingElement(iBody, iDomain, iOrientation, iIsFilled, iIsFilled != 0 ? ZorDynC1SingleFaceFilling : nullptr);
}
int ZorDynAdvancedFillet::IsUntwistFillFunctionUsed() {
  auto* const engine = EngineOf<Engine>(this);
  return engine ? engine->IsUntwistFillFunctionUsed() : 0;
}

void ZorDynAdvancedFillet::SetCollisionCheckMode(bool iIsChecked) {
  if (auto* const engine = EngineOf<Engine>(this)) engine->SetCollisionCheckMode(iIsChecked);
}
void ZorDynAdvancedFillet::SetCrossPartingLinker(ZorFilletCrossPartingLinker* iLinker) {
  if (auto* const engine = EngineOf<Engine>(this)) engine->SetCrossPartingLinker(iLinker);
}
void ZorDynAdvancedFillet::SetFilletVariousParameters(ZorFilletVariousParameters* iParameters) {
  if (auto* const engine = EngineOf<Engine>(this)) engine->SetFilletVariousParameters(iParameters);
}
void ZorDynAdvancedFillet::SetMultiRibbonSafeMode(bool iIsSafe) {
  if (auto* const engine = EngineOf<Engine>(this)) engine->SetMultiRibbonSafeMode(iIsSafe);
}
void ZorDynAdvancedFillet::SetFilletIntersectionMode() {
  if (auto* const engine = EngineOf<Engine>(this)) engine->SetFilletIntersectionMode();
}
void ZorDynAdvancedFillet::SetFilletLongPropagation() {
  if (auto* const engine = EngineOf<Engine>(this)) engine->SetFilletLongPropagation();
}
void ZorDynAdvancedFillet::DisableFatEdgesSimplification() {
  if (auto* const engine = EngineOf<Engine>(this)) engine->DisableFatEdgesSimplification();
}
void ZorDynAdvancedFillet::DisableRelimitation(bool iIsDisabled) {
  if (auto* const engine = EngineOf<Engine>(this)) engine->DisableRelimitation(iIsDisabled);
}
void ZorDynAdvancedFillet::SetFlatEnding() {
  if (auto* const engine = EngineOf<Engine>(this)) engine->SetFlatEnding();
}
void ZorDynAdvancedFillet::SetBestInInSelectionPoint(const ZorMathPoint& iPoint) {
  if (auto* const engine = EngineOf<Engine>(this)) engine->SetBestInInSelectionPoint(iPoint);
}
void ZorDynAdvancedFillet::AddSupportJournalInfo(bool iIsAdded) {
  if (auto* const engine = EngineOf<Engine>(this)) engine->AddSupportJournalInfo(iIsAdded);
}
void ZorDynAdvancedFillet::SetSupportCurvatureCheck() {
  if (auto* const engine = EngineOf<Engine>(this)) engine->SetSupportCurvatureCheck();
}
void ZorDynAdvancedFillet::SetDoubleCircleTritangentFilletMode() {
  if (auto* const engine = EngineOf<Engine>(this)) engine->SetDoubleCircleTritangentFilletMode();
}
void ZorDynAdvancedFillet::EnableSuperMaxOption(bool iIsEnabled) {
  if (auto* const engine = EngineOf<Engine>(this)) engine->EnableSuperMaxOption(iIsEnabled);
}
void ZorDynAdvancedFillet::SetHelpPoint(const ZorMathPoint& iPoint) {
  if (auto* const engine = EngineOf<Engine>(this)) engine->SetHelpPoint(iPoint);
}
void ZorDynAdvancedFillet::UseKeepEdgeSameConvexityModeForImplicitKeepEdges(bool iIsUsed) {
  if (auto* const engine = EngineOf<Engine>(this)) engine->UseKeepEdgeSameConvexityModeForImplicitKeepEdges(iIsUsed);
}

static bool IsAutoFilletUsed() {
  static const bool isUsed = [] {
    const char* const text = ZorGetEnv("ZorUseAutoFilletInFillet");
    return text && std::atoi(text) == 1;
  }();
  return isUsed;
}

ZorDynAdvancedFillet* ZorCreateDynAdvancedFillet(ZorGeoFactory* iFactory, ZorTopData* iTopData, ZorBody* iBody) {
  Engine* const engine =
      IsAutoFilletUsed() ? new ZorDynSolidAutoFilletQel(iFactory, iTopData, iBody) : new Engine(iFactory, iTopData, iBody);
  return new ZorDynAdvancedFillet(iFactory, iTopData, engine);
}
ZorDynFillet* ZorCreateAdvancedDynFillet(ZorGeoFactory* iFactory, ZorTopData* iTopData, ZorBody* iBody, unsigned char iIsSafe) {
  ZorDynAdvancedFillet* const fillet = ZorCreateDynAdvancedFillet(iFactory, iTopData, iBody);
  fillet->SetMultiRibbonSafeMode(iIsSafe != 0);
  return fillet;
}
ZorDynAdvancedFillet* CreateAdvancedFillet(ZorGeoFactory* iFactory, ZorTopData* iTopData, ZorBody* iBody, short iIsSmooth) {
  ZorDynAdvancedFillet* const fillet = ZorCreateDynAdvancedFillet(iFactory, iTopData, iBody);
  fillet->SetContinuityLevel(iIsSmooth != 0, 0);
  return fillet;
}
