#include "ZorTopSplineOperator.h"

#include "ZorTopSplineOperatorVq3.h"

ZorTopSplineOperator::ZorTopSplineOperator(ZorGeoFactory* iFactory, ZorTopData* iTopData)
    : ZorTopCurveOperator(iFactory, iTopData) {}
ZorTopSplineOperator::ZorTopSplineOperator(ZorGeoFactory* iFactory, ZorQelJournalList* iJournal)
    : ZorTopCurveOperator(iFactory, iJournal) {}
ZorTopSplineOperator::~ZorTopSplineOperator() = default;

static std::unique_ptr<ZorTopSplineOperatorVq3> MakeSpline(ZorGeoFactory* iFactory, ZorTopData* iTopData, int iNbPoints,
                                                           ZorBody* const* iPoints, const ZorMathVector* iTangents,
                                                           const ZorMathVector* iCurvatures, const int* iImpositions,
                                                           bool iIsStable) {
  if (iNbPoints < 2) ZorRaise(ZorErrors::TopOpInNbPoints.In("ZorBrindle"));
  if (!iPoints) ZorRaise(ZorErrors::TopOpInNull);
  const std::span points(iPoints, static_cast<std::size_t>(iNbPoints));
  for (const ZorBody* point : points) {
    if (!point) ZorRaise(ZorErrors::TopOpInNull);
    if (point->GetNumberOfDomains() != 1) ZorRaise(ZorErrors::TopOpInNonManifold);
    if (point->GetDomain(1)->GetDimension() != 0) ZorRaise(ZorErrors::TopOpInInvalidDimension, "0");
  }
  auto spline = std::make_unique<ZorTopSplineOperatorVq3>(iFactory, iTopData, points, iTangents, iCurvatures, iImpositions);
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
  ZorGeoFactory* factory = nullptr;
  ZorTopData topData;
  ZorBodyFreezeMode freezeMode = 1;
  int closure = 0;
  ZorListPtrZorIQelObject first, second;
  ZorBody *result = nullptr, *support = nullptr;
  ZorTopCurveOperator::LoadInOutput(ioStream, factory, topData, freezeMode, closure, first, second, result, support);

  short version = 0, mode = 0, hasTangents = 0, hasCurvatures = 0, hasImpositions = 0;
  std::int32_t count = 0, isStable = 0;
  ioStream.OpenReadStreamHeader(1);
  ioStream.ReadShort("iVersion", version);
  const bool isKnown = factory && (version == 1 || version == 2);
  std::vector<ZorBody*> points;
  std::vector<ZorMathVector> tangents, curvatures;
  std::vector<int> impositions;
  if (isKnown) {
    ioStream.ReadLong("NbPts", count);
    ioStream.ReadShort("SplMode", mode);
    ioStream.ReadLong("Stable", isStable);
    // A record can claim any number. One point too many is enough to be refused.
    count = std::min(count, second.Size() + 1);
    for (int point = 1; point <= count; point++) points.push_back(dynamic_cast<ZorBody*>(second.GetOrNull(point)));
    ioStream.ReadShort("TangentsNotNull", hasTangents);
    ioStream.ReadShort("CourburesNotNull", hasCurvatures);
    ioStream.ReadShort("ImpositionNotNull", hasImpositions);
    if (hasTangents) tangents.resize(points.size());
    if (hasCurvatures) curvatures.resize(points.size());
    for (ZorMathVector& tangent : tangents) ioStream.ReadVector("Tangent", tangent);
    for (ZorMathVector& curvature : curvatures) ioStream.ReadVector("Courbure", curvature);
    if (hasImpositions)
      for (int point = 0; point < count; point++) {
        std::int32_t imposition = 0;
        ioStream.ReadLong("Imposition", imposition);
        impositions.push_back(imposition);
      }
  }
  ioStream.CloseReadStreamHeader();
  if (!isKnown) return nullptr;

  const auto given = [](const auto& array) { return array.empty() ? nullptr : array.data(); };
  auto spline =
      MakeSpline(factory, &topData, count, points.data(), given(tangents), given(curvatures), given(impositions), isStable != 0);
  spline->SetSplineMode(mode);
  spline->SetClosure(closure);
  if (support) spline->SetSupport(support);
  spline->SetFreezeMode(freezeMode);
  spline->DefineInputAndOutputObjects(first, second, result);
  return spline.release();
}
