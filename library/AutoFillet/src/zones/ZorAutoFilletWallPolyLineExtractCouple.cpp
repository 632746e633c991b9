#include "AutoFillet/ZorAutoFilletWallPolyLineExtractCouple.h"

#include <algorithm>

#include "AutoBase/ZorAutoBasePolyPoint.h"
#include "AutoBase/ZorAutoBasePolyPointCouple.h"
#include "geometry/ZorLaw.h"

using Couple = ZorAutoFilletWallPolyLineExtractCouple;
using Zone = ZorAutoFilletWallLinearZone;

Couple* Couple::AsWallExtractCouple() { return this; }
bool Couple::GetRadius(int, double& oRadius) {
  oRadius = _Radius;
  return true;
}
void Couple::SetExtract(int iNumber, ZorAutoBasePolyLineExtract* iExtract) {
  ZorAutoBasePolyLineExtractCouple::SetExtract(iNumber, iExtract);
  if (!iExtract || _IsAwayFromChord) return;
  ZorListPtr<ZorAutoBasePolyPoint> points;
  iExtract->GetPolyPoints(points);
  _IsAwayFromChord = std::ranges::any_of(points, [&](const ZorAutoBasePolyPoint* point) {
    if (!point->IsActive()) return false;
    ZorListPtrZorAutoBasePolyPointCouple walls, others;
    point->SplitCouplesByKind(GetKind(), walls, others);
    return std::ranges::any_of(walls, &ZorAutoBasePolyPointCouple::AreDirectionsAwayFromChord);
  });
}
ZorAutoBaseLinearZone* Couple::CreateZone(ZorListPtr<ZorAutoBaseBuildableObject>&) {
  auto* const zone = new Zone(Oracle(), _Radius, _IsAwayFromChord);
  zone->SetExtractCouple(this);
  return zone;
}
void Couple::GetSupports(ZorListPtr<ZorAutoBasePolyLineSupport>& oSupports) {
  if (!_Supports && GetExtract(1) && GetExtract(-1)) GetCollidingSupports(_Supports.emplace());
  oSupports = _Supports.value_or(ZorListPtr<ZorAutoBasePolyLineSupport>());
}

const char* Zone::GetClassNameW() const { return "ZorAutoFilletWallLinearZone"; }
double Zone::GetBuildCostEstimation() { return 3125; }
void Zone::GetSetbackLaws(ZorAutoBaseThreadContext* iContext, ZorListPtr<ZorLaw>& oLaws, int iSide) {
  ZorAutoBaseLinearZone::GetSetbackLaws(iContext, oLaws, iSide);
  if (!_IsAwayFromChord) oLaws.Insert(1, nullptr);
}
void Zone::GetOptionalLaws(ZorAutoBaseThreadContext* iContext, ZorListPtr<ZorLaw>& oLaws) {
  ZorAutoBaseLinearZone::GetOptionalLaws(iContext, oLaws);
  if (_IsAwayFromChord) return;
  ZorListVal<ZorMathPoint2D> pairs;
  for (const double parameter : {0.0, 1.0}) pairs.Append({parameter, _Radius});
  oLaws.Insert(1, iContext->GetFactory()->CreateLaw(pairs));
}
