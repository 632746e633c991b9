#include "AutoBase/ZorAutoBaseCutEngine.h"

#include "AutoBase/ZorAutoBaseCutEngineConstructor.h"
#include "AutoBase/ZorAutoBaseLinearZone.h"
#include "AutoBase/ZorAutoBaseRibbon.h"

using Engine = ZorAutoBaseCutEngine;
using CutRibbon = ZorAutoBaseCutRibbon;
using Recursive = ZorAutoBaseRecursiveCutEngine;

Engine::~ZorAutoBaseCutEngine() {
  ZorPersistentCellFactory* const factory = Oracle()->PersistentCellFactory();
  if (_OwnsInsideBody) factory->RemoveBody(_InsideBody, true);
  factory->RemoveBody(_OutsideBody, true);
}
const char* Engine::GetClassNameW() const { return "ZorAutoBaseCutEngine"; }
ZorPersistentBody* Engine::GetOutsideBody(int) { return _OutsideBody; }
ZorPersistentShell* Engine::GetSideShell(int iEnd) {
  if (iEnd == 1 || iEnd == -1) return iEnd > 0 ? _SideShellPlus : _SideShellMinus;
  ZorQelnull();
  return nullptr;
}
ZorAutoBaseGeoTrackBag* Engine::GetSideBagPlus() { return _SideBagPlus.get(); }
ZorAutoBaseGeoTrackBag* Engine::GetSideBagMinus() { return _SideBagMinus.get(); }
ZorAutoBaseGeoTrackBag* Engine::GetSideObject(int iEnd) {
  if (iEnd == 1 || iEnd == -1) return iEnd > 0 ? GetSideBagPlus() : GetSideBagMinus();
  ZorQelnull();
  return nullptr;
}
CutRibbon* Engine::AsCutRibbon() { return nullptr; }
Recursive* Engine::AsRecursiveCutEngine() { return nullptr; }

void Engine::SetSideElement(int iEnd, ZorAutoBaseCuttingElement* iElement) {
  if (iEnd == 0) return ZorQelnull();
  (iEnd < 0 ? _SideElementMinus : _SideElementPlus) = iElement;
}
ZorAutoBaseCuttingElement* Engine::GetSideElement(int iEnd) const {
  if (iEnd == 0) ZorQelnull();
  return iEnd < 0 ? _SideElementMinus : iEnd > 0 ? _SideElementPlus : nullptr;
}
void Engine::SetSideResult(int iEnd, ZorPersistentShell* iShell, std::unique_ptr<ZorAutoBaseGeoTrackBag> iBag) {
  if (iEnd != 1 && iEnd != -1) return ZorQelnull();
  (iEnd > 0 ? _SideShellPlus : _SideShellMinus) = iShell;
  (iEnd > 0 ? _SideBagPlus : _SideBagMinus) = std::move(iBag);
}

CutRibbon::ZorAutoBaseCutRibbon(ZorTopOracle* iOracle, std::unique_ptr<ZorAutoBaseRibbon> iRibbon)
    : ZorAutoBaseCutEngine(iOracle), _Ribbon(std::move(iRibbon)) {}
CutRibbon::~ZorAutoBaseCutRibbon() = default;
const char* CutRibbon::GetClassNameW() const { return "ZorAutoBaseCutRibbon"; }
double CutRibbon::GetBuildCostEstimation() { return 4687.5; }
ZorAutoBaseGeoTrack* CutRibbon::GetSourceGeoTrack(int iKey) {
  const ZorAutoBaseRibbon* const ribbon = GetRibbon();
  return ribbon ? ribbon->GetGeoTrack(iKey) : nullptr;
}
void CutRibbon::CreateConstructor() {
  auto* const constructor = new ZorAutoBaseCutRibbonConstructor(Oracle());
  constructor->SetBuildableObject(this);
  SetConstructor(constructor);
}
CutRibbon* CutRibbon::AsCutRibbon() { return this; }
bool CutRibbon::HasSameZoneAtBothEnds() {
  const ZorAutoBaseLinearZone* const zone = GetRibbon() ? _Ribbon->GetLinearZone() : nullptr;
  if (!zone) {
    ZorQelnull();
    return false;
  }
  return zone->GetNeighbourZone(1) && zone->GetNeighbourZone(1) == zone->GetNeighbourZone(-1);
}
ZorAutoDraftCutRibbon* CutRibbon::AsDraftCutRibbon() { return nullptr; }
ZorAutoBaseRibbon* CutRibbon::GetRibbon() const {
  if (!_Ribbon) ZorQelnull();
  return _Ribbon.get();
}

const char* Recursive::GetClassNameW() const { return "ZorAutoBaseRecursiveCutEngine"; }
Engine* Recursive::GetParentEngine() const {
  if (!_ParentEngine) ZorQelnull();
  return _ParentEngine;
}
bool Recursive::HasOwnOutside(int iEnd) { return iEnd > 0 ? Engine::GetSideBagPlus() : Engine::GetSideBagMinus(); }
ZorPersistentBody* Recursive::GetOutsideBody(int iEnd) {
  if (iEnd == 0) AutoFilletInternalError();
  if (HasOwnOutside(iEnd)) return Engine::GetOutsideBody(iEnd);
  return GetParentEngine() ? _ParentEngine->GetOutsideBody(iEnd) : nullptr;
}
ZorPersistentShell* Recursive::GetSideShell(int iEnd) {
  if (HasOwnOutside(iEnd)) return Engine::GetSideShell(iEnd);
  return GetParentEngine() ? _ParentEngine->GetSideShell(iEnd) : nullptr;
}
ZorAutoBaseGeoTrackBag* Recursive::GetSideBagPlus() {
  if (HasOwnOutside(1)) return Engine::GetSideBagPlus();
  return GetParentEngine() ? _ParentEngine->GetSideBagPlus() : nullptr;
}
ZorAutoBaseGeoTrackBag* Recursive::GetSideBagMinus() {
  if (HasOwnOutside(-1)) return Engine::GetSideBagMinus();
  return GetParentEngine() ? _ParentEngine->GetSideBagMinus() : nullptr;
}
ZorAutoBaseGeoTrack* Recursive::GetSourceGeoTrack(int iKey) {
  return GetParentEngine() ? _ParentEngine->GetGeoTrack(iKey) : nullptr;
}
void Recursive::CreateConstructor() {
  auto* const constructor = new ZorAutoBaseRecursiveCutEngineConstructor(Oracle());
  constructor->SetBuildableObject(this);
  SetConstructor(constructor);
}
Recursive* Recursive::AsRecursiveCutEngine() { return this; }
bool Recursive::HasSameZoneAtBothEnds() { return GetParentEngine() && _ParentEngine->HasSameZoneAtBothEnds(); }
