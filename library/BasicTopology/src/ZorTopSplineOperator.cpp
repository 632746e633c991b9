/*
 * Creates operators for splines through point bodies, runs them at once for callers that only want
 * the body, and restores them from a stream. These ways meet in MakeSpline, which checks the count
 * and the points before the operator is constructed. The stable and plain variants differ only in
 * the flag passed to it. The loader relies on the same checks to refuse a record whose points
 * don't match its count.
 */
#include "ZorTopSplineOperator.h"

#include "TopologyTools/ZorReplayTools.h"
#include "ZorTopSplineOperatorVq3.h"
#include "system/ZorNamedErrors.h"

ZorTopSplineOperator::ZorTopSplineOperator(ZorGeoFactory* iFactory, ZorTopData* iTopData)
    : ZorTopCurveOperator(iFactory, iTopData) {}
ZorTopSplineOperator::ZorTopSplineOperator(ZorGeoFactory* iFactory, ZorQelJournalList* iJournal)
    : ZorTopCurveOperator(iFactory, iJournal) {}
ZorTopSplineOperator::~ZorTopSplineOperator() = default;

static std::unique_ptr<ZorTopSplineOperatorVq3> MakeSpline(ZorGeoFactory* iFactory, ZorTopData* iTopData, int iNbPoints,
                                                           ZorBody* const* iPoints, const ZorMathVector* iTangents,
                                                           const ZorMathVector* iCurvatures, const int* iImpositions,
                                                           bool iIsStable) {
  // Checked before the cast to size_t, which would turn a count of -1 into an enormous span.
  if (iNbPoints < 2) ZorRaise(ZorErrors::TopOpInNbPoints.In("ZorBrindle"));
  if (!iPoints) ZorRaise(ZorErrors::TopOpInNull);
  const std::span points(iPoints, static_cast<std::size_t>(iNbPoints));
  for (const ZorBody* point : points) {
    // The order matters: the pointer is tested before it is used, and the number of domains before
    // domain 1 is asked for. What passes is a body with exactly one domain, of dimension 0.
    if (!point) ZorRaise(ZorErrors::TopOpInNull);
    if (point->GetNumberOfDomains() != 1) ZorRaise(ZorErrors::TopOpInNonManifold);
    if (point->GetDomain(1)->GetDimension() != 0) ZorRaise(ZorErrors::TopOpInInvalidDimension, "0");
  }
  auto spline = std::make_unique<ZorTopSplineOperatorVq3>(iFactory, iTopData, points, iTangents, iCurvatures, iImpositions);
  // BuildStandard picks the function that creates its interpolation by this flag.
  spline->SetStable(iIsStable);
  return spline;
}

ZorTopSplineOperator* ZorCreateTopSplineOperator(ZorGeoFactory* iFactory, ZorTopData* iTopData, int iNbPoints,
                                                 ZorBody* const* iPoints, const ZorMathVector* iTangents,
                                                 const ZorMathVector* iCurvatures, const int* iImpositions) {
  return MakeSpline(iFactory, iTopData, iNbPoints, iPoints, iTangents, iCurvatures, iImpositions, false).release();
}
ZorTopSplineOperator* ZorCreateTopStableSplineOperator(ZorGeoFactory* iFactory, ZorTopData* iTopData, int iNbPoints,
                                                       ZorBody* const* iPoints, const ZorMathVector* iTangents,
                                                       const ZorMathVector* iCurvatures, const int* iImpositions) {
  return MakeSpline(iFactory, iTopData, iNbPoints, iPoints, iTangents, iCurvatures, iImpositions, true).release();
}

// The operator is destroyed on return, so the caller gets the body alone and can't ask for
// computed tangents or curvatures.
ZorBody* ZorCreateTopSpline(ZorGeoFactory* iFactory, ZorTopData* iTopData, int iNbPoints, ZorBody* const* iPoints,
                            const ZorMathVector* iTangents, const ZorMathVector* iCurvatures, const int* iImpositions) {
  const auto spline = MakeSpline(iFactory, iTopData, iNbPoints, iPoints, iTangents, iCurvatures, iImpositions, false);
  spline->Run();
  return spline->GetResult();
}
ZorBody* ZorCreateTopStableSpline(ZorGeoFactory* iFactory, ZorTopData* iTopData, int iNbPoints, ZorBody* const* iPoints,
                                  const ZorMathVector* iTangents, const ZorMathVector* iCurvatures, const int* iImpositions) {
  const auto spline = MakeSpline(iFactory, iTopData, iNbPoints, iPoints, iTangents, iCurvatures, iImpositions, true);
  spline->Run();
  return spline->GetResult();
}

ZorTopSplineOperator* ZorLoadTopSplineOperator(ZorQelStream& ioStream) {
  ZorLoadedCurve base(ioStream);
  ZorTopSplineOperatorVq3::Record record;
  if (!base.Factory || !ZorReadRecord(ioStream, record, 2)) return nullptr;

  // A record can claim any number. One point too many is enough to be refused.
  const int count = std::min(record.Count, base.Second.Size() + 1);
  std::vector<ZorBody*> points;
  // With 3 bodies in the stream and a recorded count of 1000000, the loop runs to 4; the fourth
  // entry is null and MakeSpline raises. A negative count leaves the list empty and is refused
  // there as well. An object that isn't a body becomes null through the cast and meets the same
  // check.
  for (int point = 1; point <= count; point++) points.push_back(dynamic_cast<ZorBody*>(base.Second.GetOrNull(point)));
  // Gives the array in the form MakeSpline takes, a null pointer meaning that none was given. The
  // resize makes it as long as the list of points, so reading one entry for each point stays
  // within it even if the record held fewer.
  const auto given = [&points](short isThere, auto& array) {
    array.resize(points.size());
    return isThere && !array.empty() ? array.data() : nullptr;
  };
  auto spline = MakeSpline(base.Factory, &base.TopData, count, points.data(), given(record.HasTangents, record.Tangents),
                           given(record.HasCurvatures, record.Curvatures), given(record.HasImpositions, record.Impositions),
                           record.IsStable != 0);
  spline->SetSplineMode(record.Mode);
  base.Restore(spline.get());
  return spline.release();
}
