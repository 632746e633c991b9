/*
 * Offers the conic operator to callers: a function that creates it, six functions that build a
 * conic in one call, and one that loads a recorded operator. The six differ in what they know
 * about the conic besides its two ends, and each passes the matching setter to BuildConic, which
 * defines, runs and deletes the operator. Loading goes the same way: the record names the build
 * mode, and ConicRecord calls the setter of that mode with the recorded bodies and values.
 */
#include "ZorTopPConicOperator.h"

#include "TopologyTools/ZorReplayTools.h"
#include "ZorTopPConicOperatorVq3.h"

ZorTopPConicOperator::ZorTopPConicOperator(ZorGeoFactory* iFactory, ZorTopData* iTopData)
    : ZorTopCurveOperator(iFactory, iTopData) {}
ZorTopPConicOperator::~ZorTopPConicOperator() = default;

ZorTopPConicOperator* ZorCreateTopPConicOperator(ZorGeoFactory* iFactory, ZorTopData* iTopData, ZorBody* iShell, ZorBody* iStart,
                                                 ZorBody* iEnd) {
  // Initialise raises an error on a bad shell or end point, and the pointer then deletes the
  // operator. On success the caller becomes its owner.
  auto conic = std::make_unique<ZorTopPConicOperatorVq3>(iFactory, iTopData);
  conic->Initialise(iShell, iStart, iEnd);
  return conic.release();
}

// Defines it by that option, runs it and deletes it.
template <class... Parameters, class... Inputs>
static ZorBody* BuildConic(ZorTopPConicOperator* iConic, int (ZorTopPConicOperator::*iDefine)(Parameters...),
                           const Inputs&... iInputs) {
  // Taken over before the setter is called, so the operator is deleted also when the definition or
  // the run raises an error.
  const std::unique_ptr<ZorTopPConicOperator> conic(iConic);
  (iConic->*iDefine)(iInputs...);
  conic->Run();
  // Read while the operator still exists; it is deleted on return.
  return conic->GetResult();
}

// The tangents belong to the start and the end, in this order; the conic also passes through the
// last point.
ZorBody* ZorCreateTopPConic(ZorGeoFactory* iFactory, ZorTopData* iTopData, ZorBody* iShell, ZorBody* iStart, ZorBody* iEnd,
                            const ZorMathVector& iStartTangent, const ZorMathVector& iEndTangent, ZorBody* iPassingPoint) {
  return BuildConic(ZorCreateTopPConicOperator(iFactory, iTopData, iShell, iStart, iEnd),
                    &ZorTopPConicOperator::SetTangentsAndPassingPoint, iStartTangent, iEndTangent, iPassingPoint);
}
// The parameter has to lie between 0 and 1, and the tangents must not be parallel, since their
// meeting point is computed.
ZorBody* ZorCreateTopPConic(ZorGeoFactory* iFactory, ZorTopData* iTopData, ZorBody* iShell, ZorBody* iStart, ZorBody* iEnd,
                            const ZorMathVector& iStartTangent, const ZorMathVector& iEndTangent, double iParameter) {
  return BuildConic(ZorCreateTopPConicOperator(iFactory, iTopData, iShell, iStart, iEnd),
                    &ZorTopPConicOperator::SetTangentsAndParameter, iStartTangent, iEndTangent, iParameter);
}
// The point where the end tangents meet stands in for the two vectors.
ZorBody* ZorCreateTopPConic(ZorGeoFactory* iFactory, ZorTopData* iTopData, ZorBody* iShell, ZorBody* iStart, ZorBody* iEnd,
                            ZorBody* iIntersection, double iParameter) {
  return BuildConic(ZorCreateTopPConicOperator(iFactory, iTopData, iShell, iStart, iEnd),
                    &ZorTopPConicOperator::SetTangentIntersectionAndParameter, iIntersection, iParameter);
}
// The two last bodies are not interchangeable: the meeting point of the tangents comes first, the
// point on the conic second.
ZorBody* ZorCreateTopPConic(ZorGeoFactory* iFactory, ZorTopData* iTopData, ZorBody* iShell, ZorBody* iStart, ZorBody* iEnd,
                            ZorBody* iIntersection, ZorBody* iPassingPoint) {
  return BuildConic(ZorCreateTopPConicOperator(iFactory, iTopData, iShell, iStart, iEnd),
                    &ZorTopPConicOperator::SetTangentIntersectionAndPassingPoint, iIntersection, iPassingPoint);
}
// Together with the start and the end these make the five points that define the conic.
ZorBody* ZorCreateTopPConic(ZorGeoFactory* iFactory, ZorTopData* iTopData, ZorBody* iShell, ZorBody* iStart, ZorBody* iEnd,
                            ZorBody* iPoint1, ZorBody* iPoint2, ZorBody* iPoint3) {
  return BuildConic(ZorCreateTopPConicOperator(iFactory, iTopData, iShell, iStart, iEnd), &ZorTopPConicOperator::SetPassingPoints,
                    iPoint1, iPoint2, iPoint3);
}
// The index counts along the row start, iPoint1, iPoint2, end from 1 to 4, so 3 puts the tangent
// at iPoint2.
ZorBody* ZorCreateTopPConic(ZorGeoFactory* iFactory, ZorTopData* iTopData, ZorBody* iShell, ZorBody* iStart, ZorBody* iEnd,
                            ZorBody* iPoint1, ZorBody* iPoint2, const ZorMathVector& iTangent, int iIndex) {
  return BuildConic(ZorCreateTopPConicOperator(iFactory, iTopData, iShell, iStart, iEnd),
                    &ZorTopPConicOperator::SetPassingPointsAndTangent, iPoint1, iPoint2, iTangent, iIndex);
}

namespace {

// Defines a conic as it was recorded.
struct ConicRecord : ZorTopPConicOperatorVq3::Record {
  using Conic = ZorTopPConicOperatorVq3;

  // Records tell the point that carries the tangent, callers its place in the row; 0 when there is no such point.
  int GetTangentIndex() const {
    // Reverses the table in SetPassingPointsAndTangent. There index 4 became point 1, the end, and
    // here point 1 gives 4 again; the two tables must change together.
    constexpr int indexOfPoint[] = {1, 4, 2, 3};
    // A point outside the table gives 0, which the setter refuses because it is below 1.
    return TangentPoint >= 0 && TangentPoint < 4 ? indexOfPoint[TangentPoint] : 0;
  }

  void Define(ZorTopPConicOperator& ioConic, const ZorLoadedCurve& iBase) const {
    // Bodies 1 to 3 are the shell, the start and the end. The further points follow in the order
    // in which they were set, so what the third one means depends on the build mode.
    ZorBody *const third = iBase.GetInputBody(4), *const fourth = iBase.GetInputBody(5), *const fifth = iBase.GetInputBody(6);
    switch (BuildMode) {
      case Conic::TangentsAndPassingPoint:
        ioConic.SetTangentsAndPassingPoint(Tangents[0], Tangents[1], third);
        break;
      case Conic::TangentsAndParameter:
        ioConic.SetTangentsAndParameter(Tangents[0], Tangents[1], Parameter);
        break;
      case Conic::TangentIntersectionAndParameter:
        ioConic.SetTangentIntersectionAndParameter(third, Parameter);
        break;
      case Conic::TangentIntersectionAndPassingPoint:
        ioConic.SetTangentIntersectionAndPassingPoint(third, fourth);
        break;
      case Conic::PassingPoints:
        ioConic.SetPassingPoints(third, fourth, fifth);
        break;
      case Conic::PassingPointsAndTangent:
        ioConic.SetPassingPointsAndTangent(third, fourth, Tangents[0], GetTangentIndex());
        break;
      default:
        // A mode that matches no case sets nothing, and the conic keeps the mode it was created
        // with.
        break;
    }
  }
};

}  // namespace

ZorTopPConicOperator* ZorLoadTopPConicOperator(ZorQelStream& ioStream) {
  ZorLoadedCurve base(ioStream);
  ConicRecord record;
  // The factory is tested first, so without one the record is not read.
  if (!base.Factory || !ZorReadRecord(ioStream, record)) {
    ZorQelnull();
    return nullptr;
  }
  // Held by a pointer because the recorded definition passes the same checks as a caller's, and an
  // error in Define must not leave the operator behind.
  std::unique_ptr<ZorTopPConicOperator> conic(
      ZorCreateTopPConicOperator(base.Factory, &base.TopData, base.GetInputBody(1), base.GetInputBody(2), base.GetInputBody(3)));
  record.Define(*conic, base);
  conic->SetRelimitation(record.IsLimited != 0);
  // Replaces the resolution that the constructor took from the factory.
  conic->SetResolution(record.Resolution);
  base.Restore(conic.get());
  return conic.release();
}
