/*
 * Couples two extracts by a fillet of constant radius along a wall and creates the linear zone for
 * it. SetExtract finds out from the points whether directions lead away from the chord, and
 * CreateZone hands that flag and the radius to the zone, so the extracts must be set first. The
 * flag then decides whether the zone adds a radius law.
 */
#include "AutoFillet/ZorAutoFilletWallPolyLineExtractCouple.h"

#include <algorithm>

#include "AutoBase/ZorAutoBasePolyPoint.h"
#include "AutoBase/ZorAutoBasePolyPointCouple.h"
#include "geometry/ZorLaw.h"

using WallPolyLineExtractCouple = ZorAutoFilletWallPolyLineExtractCouple;
using WallLinearZone = ZorAutoFilletWallLinearZone;

WallPolyLineExtractCouple* WallPolyLineExtractCouple::AsWallExtractCouple() { return this; }
bool WallPolyLineExtractCouple::GetRadius(int, double& oRadius) {
  oRadius = _Radius;
  return true;
}
void WallPolyLineExtractCouple::SetExtract(int iNumber, ZorAutoBasePolyLineExtract* iExtract) {
  ZorAutoBasePolyLineExtractCouple::SetExtract(iNumber, iExtract);
  // The flag is only ever raised: one active point in either extract is enough, and a later
  // extract doesn't lower it.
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
ZorAutoBaseLinearZone* WallPolyLineExtractCouple::CreateZone(ZorListPtr<ZorAutoBaseBuildableObject>&) {
  auto* const zone = new WallLinearZone(Oracle(), _Radius, _IsAwayFromChord);
  zone->SetExtractCouple(this);
  return zone;
}
void WallPolyLineExtractCouple::GetSupports(ZorListPtr<ZorAutoBasePolyLineSupport>& oSupports) {
  // Computed once, when both extracts are known, and kept. Before that the answer is an empty list
  // that isn't stored, so a later call can still compute it.
  if (!_Supports && GetExtract(1) && GetExtract(-1)) GetCollidingSupports(_Supports.emplace());
  oSupports = _Supports.value_or(ZorListPtr<ZorAutoBasePolyLineSupport>());
}

const char* WallLinearZone::GetClassNameW() const { return "ZorAutoFilletWallLinearZone"; }
double WallLinearZone::GetBuildCostEstimation() { return 3125; }
void WallLinearZone::GetSetbackLaws(ZorAutoBaseThreadContext* iContext, ZorListPtr<ZorLaw>& oLaws, int iSide) {
  ZorAutoBaseLinearZone::GetSetbackLaws(iContext, oLaws, iSide);
  // The empty entry matches the radius law that GetOptionalLaws inserts at the same place under
  // the same condition. Change both together.
  if (!_IsAwayFromChord) oLaws.Insert(1, nullptr);
}
void WallLinearZone::GetOptionalLaws(ZorAutoBaseThreadContext* iContext, ZorListPtr<ZorLaw>& oLaws) {
  ZorAutoBaseLinearZone::GetOptionalLaws(iContext, oLaws);
  if (_IsAwayFromChord) return;
  ZorListVal<ZorMathPoint2D> pairs;
  // Equal values at both ends make the law constant: radius 5 gives (0, 5) and (1, 5).
  for (const double parameter : {0.0, 1.0}) pairs.Append({parameter, _Radius});
  oLaws.Insert(1, iContext->GetFactory()->CreateLaw(pairs));
}
