#include "ZorDistanceRun.h"

#include "system/ZorError.h"

namespace {

[[noreturn]] void RaiseNotImplemented(int iLine) {
  ZorRaise<ZorTopOpIntError>(__FILE__, iLine, 14, "TopOpIntNotImplemented", "ZorTopologicalOperators");
}

// Bodies of one dimension, without empty domains, and solids with closed shells: only these have an inside.
void CheckBody(ZorBody* iBody, int iLowest, int iHighest) {
  ZorTopCheckType::IsBodyOneDimensionValid(iBody, 0, 3, 1);
  int isUniform = 0, isValid = 0;
  const int dimension = iBody->GetDimension(&isUniform, &isValid);
  if (!isUniform || !isValid || dimension < iLowest || dimension > iHighest) RaiseNotImplemented(__LINE__);
  if (dimension < 3) return;
  for (const ZorVolume* volume : iBody->GetCells<ZorVolume>())
    for (const ZorDomain* shell : volume->GetOwnDomains())
      if (!shell->IsClosed()) RaiseNotImplemented(__LINE__);
}

}  // namespace

ZorDistanceModel& ZorDistanceRun::GetModel(int iSide, const ZorBody* iBody) {
  std::unique_ptr<ZorDistanceModel>& model = _Models[iSide];
  if (!model || !model->IsOf(iBody)) {
    CheckBody(const_cast<ZorBody*>(iBody), 0, 3);
    _Last = {};
    model = std::make_unique<ZorDistanceModel>(iBody);
  }
  return *model;
}

ZorDistancePair ZorDistanceRun::Measure(const ZorBody* iFirst, const ZorBody* iSecond, const ZorDistancePlacement& iPlacement,
                                        const Options& iOptions) {
  if (iOptions.Type == ZorDistanceBodyBody::Minimum && iOptions.Mode == ZorDistanceBodyBody::General) {
    ZorDistanceModel &first = GetModel(0, iFirst), &second = GetModel(1, iSecond);
    return _Last = ZorFindNearestPair(first, second, iPlacement, iOptions.UpperBound, iOptions.Reference, _Last);
  }
  if (iOptions.Type != ZorDistanceBodyBody::Deviation || iOptions.Mode != ZorDistanceBodyBody::Perpendicular)
    RaiseNotImplemented(__LINE__);
  for (const ZorBody* body : {iFirst, iSecond}) CheckBody(const_cast<ZorBody*>(body), 2, 2);
  if (iSecond->IsInfinite()) return {};
  return ZorFindDeviation(GetModel(0, iFirst), iSecond, iPlacement);
}

ZorPoint* ZorCreatePointAtSite(ZorGeoFactory* iFactory, const ZorDistanceSite& iSite) {
  if (const auto* const face = dynamic_cast<const ZorFace*>(iSite.Cell))
    return iFactory->CreatePoint(face->GetSurface(), iSite.GetSurParam());
  if (const auto* const edge = dynamic_cast<const ZorEdge*>(iSite.Cell))
    return iFactory->CreatePoint(edge->GetEdgeCurve(), edge->GetEdgeCurve()->CreateParam(iSite.Param[0]));
  return iFactory->CreatePoint(iSite.Point);
}

bool ZorIsInModel(const ZorGeoFactory* iFactory, const ZorMathPoint& iPoint) {
  return std::max({std::abs(iPoint.X), std::abs(iPoint.Y), std::abs(iPoint.Z)}) <= iFactory->GetModelSize();
}
