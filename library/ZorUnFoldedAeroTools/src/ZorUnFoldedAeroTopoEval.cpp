/*
 * Answers questions about wires and points held in bodies, and copies or bridges wires so that
 * their ends share vertices with given points. Locating a point gives an edge curve, a parameter
 * and two orientations, from which the tangent along the wire is evaluated. That lookup reads the
 * factory and data stored in the object, so SetBuildParams has to come first. Bridged and merged
 * wires go the same way: duplicate, add the domain to the target, then merge the end vertices.
 */
#include "ZorUnFoldedAeroTopoEval.h"

#include "Registration/ZorBrindleLoad.h"
#include "ZorToolkitTools.h"
#include "ZorTopSplineOperator.h"
#include "ZorUnFoldedAeroGeomTools.h"
#include "topology/ZorInPlace.h"
#include "topology/ZorSmartBodyDuplicator.h"

using TopoEval = ZorUnFoldedAeroTopoEval;

long TopoEval::SetBuildParams(const ZorGeoFactory_var& iFactory, ZorTopData* iTopData) {
  if (!iFactory || !iTopData) return E_FAIL;
  _Factory = iFactory;
  _TopData = iTopData;
  return S_OK;
}

long TopoEval::GetSupportGeoFromVertexOnCurve(const ZorBody_var& iWire, const ZorBody_var& iPoint, WireParm& oPosition) const {
  if (!iWire || iWire->GetNumberOfDomains() != 1) return E_FAIL;
  ZorEdge* edge = nullptr;
  ZorCurve* curve = nullptr;
  ZorCrvParam param;
  const long status = ZorUnFoldedAeroGeomTools::EvalPointLyingOnWire(_Factory, iPoint, iWire, edge, curve, param, _TopData);
  // A status that reports success without an edge leaves oPosition untouched, so the caller has to
  // look at the curve as well, as TangentFromWirePt does.
  if (status < 0 || !edge) return status;
  short onEdge = 1;
  ZorEdgeCurve* const edgeCurve = edge->GetEdgeCurve(&onEdge);
  // The parameter is converted because it must belong to the curve handed out. The edge's sense in
  // the wire and the curve's sense in the edge are kept apart.
  oPosition = {edgeCurve, edgeCurve->Convert(param, edgeCurve), iWire->GetDomain(1)->GetOrientation(edge), onEdge};
  return S_OK;
}

long TopoEval::ProjectPointOnWire(const ZorGeoFactory_var& iFactory, const ZorBody_var& iPoint, const ZorBody_var& iWire,
                                  ZorBody_var& oResult, ZorTopData* iTopData) {
  if (!iTopData || !iFactory || !iPoint || !iWire) return E_FAIL;
  if (ZorSwitch.UnFoldedAeroNewClosestPrj) {
    oResult = ZorRunFor(ZorCreateTopEuclideanProjection(iFactory, iTopData, iPoint, iWire, nullptr));
    return oResult ? S_OK : E_FAIL;
  }
  const std::unique_ptr<ZorHybProject> projection(ZorCreateTopProject(iFactory, iTopData, iPoint, iWire, nullptr));
  projection->SetFreezeMode(0);
  projection->Run();
  ZorBody* const result = projection->GetResult();
  int nearest = 1;
  // The strict comparison keeps the first of equal pieces: distances 3, 1, 1 give domain 2.
  // Without a result the null goes to oResult with S_OK.
  for (int domain = 2; result && domain <= result->GetNumberOfDomains(); domain++)
    if (projection->GetDistance(domain) < projection->GetDistance(nearest)) nearest = domain;
  oResult = result && result->GetNumberOfDomains() > 1 ? ZorKeepNearestPieces(result, nearest, iTopData) : result;
  return S_OK;
}

long TopoEval::DistanceTo(const ZorBody_var& iFirst, const ZorBody_var& iSecond, ZorMathVector& oOffset) {
  if (!iFirst || !iSecond) return E_FAIL;
  // Runs from the first box centre to the second, so it is an offset and no shortest distance:
  // centres (1,0,0) and (4,4,0) give (3,4,0).
  oOffset = ZorGetCenter(iSecond->GetBoundingBox()) - ZorGetCenter(iFirst->GetBoundingBox());
  return S_OK;
}

long TopoEval::TangentFromWirePt(const ZorGeoFactory_var& iFactory, const ZorBody_var& iWire, const ZorBody_var& iPoint,
                                 ZorMathVector& oTangent, ZorTopData* iTopData) {
  if (!iTopData || !iPoint || !iWire) return E_FAIL;
  TopoEval position;
  position.SetBuildParams(iFactory, iTopData);
  WireParm place;
  if (position.GetSupportGeoFromVertexOnCurve(iWire, iPoint, place) != S_OK || !place.Curve) return E_FAIL;
  // The derivative follows the curve's parameter; the product turns it into the wire's sense. Two
  // reversals cancel, -1 * -1 = 1, and a single one flips the vector. Its length is not
  // normalised.
  oTangent = place.Curve->Eval(place.Param, ZorCrvEvalCommand::EvalFirstDerivative).First *
             (place.EdgeOrientation * place.CurveOrientation);
  return S_OK;
}

long TopoEval::WireDuplication(const ZorGeoFactory_var& iFactory, const ZorBody_var& iWire, ZorBody_var& oCopy,
                               ZorTopData* iTopData) {
  if (!iFactory || !iWire || !iTopData) return E_FAIL;
  // Anything but a wire is answered with S_OK and no copy, so callers test oCopy too.
  if (iWire->GetDimension() != 1) return S_OK;
  oCopy = iFactory->CreateBody();
  ZorSmartBodyDuplicator(oCopy, iWire, iTopData).Run();
  return S_OK;
}

namespace {

// The nearer ends become one with the vertices of the points.
void WeldEnds(const ZorWire* iWire, const ZorBody* iFirst, const ZorBody* iSecond) {
  ZorVertex *const first = ZorGetFirstVertex(iFirst), *const second = ZorGetFirstVertex(iSecond);
  ZorVertex *start = nullptr, *end = nullptr;
  iWire->GetExtremities(start, end);
  if (!first || !second || !start || !end) return;
  // Only the first point is measured; the second takes the end that is left. At 5 from the start
  // and 2 from the end the ends are swapped, and a tie swaps them too.
  if (first->GetMathPoint().DistanceTo(end->GetMathPoint()) <= first->GetMathPoint().DistanceTo(start->GetMathPoint()))
    std::swap(start, end);
  MergeVertices(first, start);
  MergeVertices(second, end);
}

}  // namespace

long TopoEval::CreateEdgesOnSupportFromTowPointsAndTangents(const ZorGeoFactory_var& iFactory, const ZorBody_var& iFirst,
                                                            const ZorBody_var& iSecond, const ZorMathVector& iFirstTangent,
                                                            const ZorMathVector& iSecondTangent, const ZorBody_var& iSupport,
                                                            ZorBody_var& oResult, ZorTopData* iTopData,
                                                            const ZorBody_var& ioTarget) {
  const ZorVertex *const first = ZorGetFirstVertex(iFirst), *const second = ZorGetFirstVertex(iSecond);
  if (!iTopData || !iFactory || !first || !second || !ioTarget) return E_FAIL;
  const double resolution = iFactory->GetResolution();
  const ZorMathVector chord = second->GetMathPoint() - first->GetMathPoint();
  ZorMathVector tangents[] = {iFirstTangent, iSecondTangent};
  // Without a direction, or with that of the chord on both sides, the curve goes straight.
  const auto runsAlong = [&](const ZorMathVector& one, const ZorMathVector& other) {
    // The cross product of unit vectors has the sine of their angle as its length, so opposite
    // directions count as parallel too.
    return (ZorMathDirection(one) ^ ZorMathDirection(other)).Norm() < resolution;
  };
  // Tested first, so that a tangent of no length is never turned into a direction below.
  const bool isMissing = iFirstTangent.Norm() <= resolution || iSecondTangent.Norm() <= resolution;
  if (isMissing || (runsAlong(iFirstTangent, iSecondTangent) && runsAlong(iSecondTangent, chord)))
    tangents[0] = tangents[1] = ZorMathDirection(chord);
  // Both tangents must point from the first to the second, or the curve would start or arrive
  // backwards. With chord (1,0,0), the tangent (-1,1,0) gives -1 and becomes (1,-1,0).
  for (ZorMathVector& tangent : tangents)
    if (tangent * chord < 0) tangent = -tangent;

  ZorBody* const points[] = {iFirst, iSecond};
  const ZorMathVector curvatures[2];
  const int impositions[] = {2, 2};
  std::unique_ptr<ZorTopSplineOperator> spline(
      ZorCreateTopSplineOperator(iFactory, iTopData, 2, points, tangents, curvatures, impositions));
  if (iSupport) spline->SetSupport(iSupport);
  const ZorTemporary<ZorBody> made(ZorRunFor(spline.release()));
  if (!made || WireDuplication(iFactory, made.get(), oResult, iTopData) != S_OK || !oResult) return E_FAIL;
  ioTarget->AddDomain(oResult->GetDomain(1));
  WeldEnds(static_cast<const ZorWire*>(oResult->GetDomain(1)), iFirst, iSecond);
  return S_OK;
}

long TopoEval::ExtremitiesWireMerger(const ZorGeoFactory_var& iFactory, ZorBody_var& ioWire, const ZorBody_var& iFirst,
                                     const ZorBody_var& iSecond, const ZorBody_var& ioTarget, ZorTopData* iTopData) {
  if (!iTopData) return E_FAIL;
  return ZorAnswerErrors(S_OK, [&]() -> long {
    ZorBody_var copy;
    if (WireDuplication(iFactory, ioWire, copy, iTopData) != S_OK || !copy || !ioTarget) return E_FAIL;
    ioTarget->AddDomain(copy->GetDomain(1));
    WeldEnds(static_cast<const ZorWire*>(copy->GetDomain(1)), iFirst, iSecond);
    // Assigned last, so a failure on the way leaves the caller's wire as it was.
    ioWire = copy;
    return S_OK;
  });
}
