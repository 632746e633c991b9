/*
 * Makes point bodies, finds where points lie on wires and shells, measures along wires and samples
 * edges into point sets. A place on a wire is looked up by topology first and by distance last,
 * and is then expressed on the edge's base curve. Sampling uses that same base curve: it picks
 * step sizes, samples, drops a point crowded against the end, refines on request and turns the
 * result to the edge's direction. Point creation from coordinates needs the factory and data
 * stored in the object, while the other methods take theirs as arguments.
 */
#include <algorithm>
#include <cmath>

#include "TopologyTools/ZorTopBasicTools.h"
#include "ZorLengthFromBodyOnWire.h"
#include "ZorToolkitTools.h"
#include "ZorTopPointOperator.h"
#include "ZorUnFoldedAeroGeomTools.h"
#include "ZorUnFoldedAeroTools/ZorUnFoldedAeroCurveVectorialFunction.h"
#include "ZorUnFoldedAeroTools/ZorUnFoldedAeroQuinticSampler.h"
#include "search/ZorBodySearch.h"
#include "search/ZorFacePosition.h"
#include "stream/ZorQelVersionLevel.h"

// Point bodies, places on wires and samples of edges.

using GeomTools = ZorUnFoldedAeroGeomTools;

ZorBody* GeomTools::Create3DPoint(const double* iPoint) const {
  // Three consecutive doubles are read, so a non-null pointer must lead to at least that many.
  return iPoint ? Create3DPoint(ZorMathPoint(iPoint[0], iPoint[1], iPoint[2])) : nullptr;
}
ZorBody* GeomTools::Create3DPoint(const ZorMathPoint& iPoint) const {
  // release gives up the smart pointer's hold, so the caller gets a plain pointer and is
  // responsible for the body.
  return _TopData && _Factory ? ZorMakePointBody(_Factory, iPoint).release() : nullptr;
}

ZorBody* GeomTools::CreatePointBodyFromVertex(ZorGeoFactory* iFactory, ZorVertex* iVertex) {
  return iFactory ? CreateBodyMonoVertex(iVertex, iFactory) : nullptr;
}

long GeomTools::GetMathPoint(const ZorBody* iBody, ZorMathPoint& oPoint) {
  const ZorListPtr<ZorVertex> vertices = iBody ? iBody->GetCells<ZorVertex>() : ZorListPtr<ZorVertex>();
  // Exactly one vertex is required, since with several the choice would be arbitrary. On failure
  // oPoint is not touched.
  if (vertices.Size() != 1) return E_FAIL;
  oPoint = vertices[1]->GetMathPoint();
  return S_OK;
}

long GeomTools::GetVertex(const ZorBody* iBody, ZorVertex*& oVertex) {
  oVertex = nullptr;
  // Takes the first cell of the first domain and ignores further points, unlike GetMathPoint.
  // Dimension 0 is tested first because the cast below is unchecked and relies on it.
  if (iBody && iBody->GetDimension() == 0 && iBody->GetDomain(1)->GetNumberOfCells() > 0)
    oVertex = static_cast<ZorVertex*>(iBody->GetDomain(1)->GetCell(1));
  return oVertex ? S_OK : E_FAIL;
}

long GeomTools::GetWire(const ZorBody* iBody, ZorWire*& oWire) {
  // Dimension 1 justifies the unchecked cast. Only the first domain is returned, even when the
  // body has more wires.
  oWire = iBody && iBody->GetDimension() == 1 ? static_cast<ZorWire*>(iBody->GetDomain(1)) : nullptr;
  return oWire ? S_OK : E_FAIL;
}

long GeomTools::CreatePointOnWire(const ZorGeoFactory_var& iFactory, const ZorBody_var& iWire, const ZorBody_var& iOrigin,
                                  ZorBody_var& oPoint, const double& iLength, ZorTopData* iTopData) {
  if (!iFactory || !iWire || !iOrigin || !iTopData) {
    ZorQelnull();
    return E_FAIL;
  }
  // S_OK does not vouch for the point: the result of the creation is not tested here, so callers
  // should check oPoint.
  oPoint = ZorCreateTopPointOnWire(iFactory, iTopData, iWire, iLength, iOrigin, ZocTopPointLength);
  return S_OK;
}

long GeomTools::LengthPtPtAlongWire(const ZorGeoFactory_var& iFactory, const ZorBody_var& iStart, const ZorBody_var& iEnd,
                                    const ZorBody_var& iWire, double& oLength, ZorTopData* iTopData) {
  oLength = 0;
  if (!iTopData) return E_FAIL;
  // The sign, which would tell the direction along the wire, is dropped: -12.5 and 12.5 both give
  // 12.5.
  oLength = std::abs(ZorLengthFromBodyOnWire(iFactory, iStart, iEnd, iWire, 0).GetDistance());
  return S_OK;
}

namespace {

// By what the vertex is known to lie on, else by its point.
ZorPlaceOnEdge FindPlaceOnWire(const ZorVertex* iVertex, const ZorBody* iWire) {
  // An edge gives the place directly. A vertex is placed on the first edge of the wire that it
  // bounds, so at a corner between two edges one of them is picked. The result has a null edge if
  // none is found.
  const auto findOnCell = [&](ZorCell* cell) -> ZorPlaceOnEdge {
    if (auto* const edge = dynamic_cast<ZorEdge*>(cell)) return {edge, edge->GetParam(iVertex)};
    const ZorListVal<ZorCellUse> around = cell->GetBounded(iWire);
    auto* const edge = around.Size() ? dynamic_cast<ZorEdge*>(around[1].Cell) : nullptr;
    return edge ? ZorPlaceOnEdge{edge, edge->GetParam(static_cast<ZorVertex*>(cell))} : ZorPlaceOnEdge();
  };
  // Three attempts, from exact to approximate: the vertex belongs to the wire, it is known to lie
  // on one of the wire's cells, or its point is searched for geometrically. Topology goes first
  // because it needs no tolerance.
  if (iWire->Contains(iVertex)) return findOnCell(const_cast<ZorVertex*>(iVertex));
  if (const ZorListVal<ZorCellUse> supports = iVertex->GetSupports(iWire); supports.Size() > 0)
    return findOnCell(supports[1].Cell);
  const ZorBodyPlace place = ZorFindNearestOnBody(iWire, iVertex->GetMathPoint(), iWire->GetFactory()->GetResolution());
  if (!place.Cell) return {};
  // The nearest cell may be a vertex of the wire, which has no curve parameter of its own, so it
  // goes through findOnCell.
  return place.Cell->GetDimension() == 0 ? findOnCell(place.Cell)
                                         : ZorPlaceOnEdge{dynamic_cast<ZorEdge*>(place.Cell), place.CurveParam};
}

}  // namespace

long GeomTools::EvalPointLyingOnWire(const ZorGeoFactory_var& iFactory, const ZorBody_var& iPoint, const ZorBody_var& iWire,
                                     ZorEdge*& oEdge, ZorCurve*& oCurve, ZorCrvParam& oParam, ZorTopData*) {
  if (!iFactory || !iPoint || !iWire) return E_FAIL;
  return ZorAnswerErrors(E_FAIL, [&]() -> long {
    ZorVertex* vertex = nullptr;
    const ZorPlaceOnEdge place = GetVertex(iPoint, vertex) == S_OK ? FindPlaceOnWire(vertex, iWire) : ZorPlaceOnEdge();
    if (!place.Edge) {
      ZorQelnull();
      return E_FAIL;
    }
    oEdge = place.Edge;
    oCurve = ZorTopBasicTools::GetBaseCurveOfEdge(place.Edge);
    // The place was found as a parameter of the edge's own curve, while the caller gets the base
    // curve, so the parameter is converted to match it.
    oParam = place.Edge->GetEdgeCurve()->Convert(place.Param, oCurve);
    return S_OK;
  });
}

long GeomTools::EvalPointLyingOnWire(const ZorGeoFactory_var& iFactory, const ZorUnFoldedVertex* iRecord,
                                     const ZorBody_var& iWire, ZorEdge*& oEdge, ZorCurve*& oCurve, ZorCrvParam& oParam,
                                     ZorTopData* iTopData) {
  if (!iFactory || !iWire || !iRecord) return E_FAIL;
  // An edge number of -1 means that the record knows no place, and its point body is searched for
  // instead. The comparison is exact and comes before the rounding.
  if (iRecord->EdgeNumber == -1)
    return EvalPointLyingOnWire(iFactory, iRecord->PointBody, iWire, oEdge, oCurve, oParam, iTopData);
  // The number is stored as a floating value and rounded, so 2.9999 selects edge 3. Edges count
  // from 1, and a number outside the record's own wire fails.
  const int place = static_cast<int>(std::floor(iRecord->EdgeNumber + 0.5));
  if (!iRecord->Wire || place < 1 || place > iRecord->Wire->GetNumberOfCells()) {
    ZorQelnull();
    return E_FAIL;
  }
  oEdge = static_cast<ZorEdge*>(iRecord->Wire->GetCell(place));
  oCurve = ZorTopBasicTools::GetBaseCurveOfEdge(oEdge);
  // The stored parameter must refer to the base curve, as no conversion takes place on this path.
  oParam = oCurve->CreateParam(iRecord->Parameter);
  return S_OK;
}

long GeomTools::EvalPointLyingOnWireLyingOnShell(const ZorGeoFactory_var& iFactory, const ZorBody_var& iPoint,
                                                 const ZorBody_var& iWire, const ZorBody_var& iShell, ZorFace*& oFace,
                                                 ZorSurface*& oSurface, ZorSurParam& oParam, ZorTopData*) {
  ZorVertex* vertex = nullptr;
  if (!iFactory || !iWire || !iShell || GetVertex(iPoint, vertex) != S_OK) return E_FAIL;
  const ZorListPtrZorFace faces = iShell->GetCells<ZorFace>();
  ZorEdge* border = nullptr;
  ZorCrvParam borderParam;
  // Returns the face's place in the list, counted from 1, with 0 for none, and fills oParam on the
  // way. The border edge and its parameter are required by the call but not passed on.
  const int face = ZorFindFaceOfPoint(faces, vertex, oParam, border, borderParam);
  if (!face) {
    ZorQelnull();
    return E_FAIL;
  }
  oFace = faces[face];
  oSurface = oFace->GetSurface();
  return S_OK;
}

namespace {

double FindLargestSecondDerivative(const ZorCurve* iCurve) {
  constexpr int samples = 30;
  const ZorCrvLimits limits = iCurve->GetLimits();
  const double low = limits.GetLow().GetValue(), high = limits.GetHigh().GetValue();
  double largest = 0;
  for (int i = 0; i < samples; i++) {
    // Dividing by 29 makes the 30 samples include both ends of the curve.
    const ZorCrvParam param = iCurve->CreateParam(low + (high - low) * i / (samples - 1));
    largest = std::max(largest, iCurve->Eval(param, ZorCrvEvalCommand::EvalSecondDerivative).Second.Norm());
  }
  return largest;
}

// From the curve's bend, between a thirtieth and a third of it.
ZorMathAttrRepartition ChooseSteps(const ZorCurve* iCurve, const ZorMathInterval& iPart, double iLength, double iResolution,
                                   int iLevel) {
  // For a length of 30 and a bend of 0.062 the division is 10, so the largest step is 60 / 10 = 6.
  // An almost straight curve gets a division of 3 and thus a step of 20, which is then cut to the
  // third, about 9.997.
  const double bend = FindLargestSecondDerivative(iCurve), division = bend > iResolution ? bend * 30 / 0.186 : 3;
  const double third = iLength / 3.001, smallest = iLength / 30;
  double largest = 2 * iLength / division;
  if (smallest < third && third < largest) largest = third;
  // From this level on the bend no longer matters, and the largest step is the third.
  if (iLevel >= ZorQelVersionLevel_UnFoldedAero_Discretisation) largest = third;
  const double part = iPart.High - iPart.Low;
  // Keeps the number of steps down when the parameter range is long compared with the length. For
  // a length of 30 and a range of 1000, 50 * 9.997 is below 1000, so the step grows to 20.
  if (iLevel >= ZorQelVersionLevel_UnFoldedAero_DiscretisationPerfo && 50 * largest < part && 0.02 * part > smallest)
    largest = 0.02 * part;
  return {0.1, smallest, largest};
}

}  // namespace

long GeomTools::ExtractPointFromEdge(const ZorGeoFactory_var& iFactory, const ZorEdge_var& iEdge, ZorMathSetOfPointsND& oPoints,
                                     ZorMathSetOfPointsND& oParameters, ZorTopData* iTopData, unsigned char iRefines,
                                     unsigned char iInvertsReversed) {
  if (!iFactory || !iEdge || !iTopData || !iTopData->GetSoftwareConfiguration()) return E_FAIL;
  ZorSoftwareConfiguration* const configuration = iTopData->GetSoftwareConfiguration();
  const int level = GetQelLevel(configuration, "ZorUnFoldedAeroGeomTools::ExtractPointFromEdge");
  ZorCurve* const curve = ZorTopBasicTools::GetBaseCurveOfEdge(iEdge);
  ZorCrvLimits limits;
  ZorTopBasicTools::GetCurveLimitsOnCurve(iEdge, curve, limits);
  const ZorMathInterval part{limits.GetLow().GetValue(), limits.GetHigh().GetValue()};
  const bool isByParameter = iRefines || level >= ZorQelVersionLevel_UnFoldedAero_SamplingOptimization;
  const ZorMathAttrRepartition steps =
      ChooseSteps(curve, part, isByParameter ? part.High - part.Low : iEdge->GetLength(), iFactory->GetResolution(), level);

  ZorMathSetOfPointsND points(3), parameters(1);
  const ZorUnFoldedAeroCurveVectorialFunction function(configuration, curve, ZorGetTolerance(iFactory));
  // If sampling with the chosen steps fails, it is repeated without them. The second status is not
  // tested.
  if (function.Sample(part, &steps, points, parameters) != 0) function.Sample(part, nullptr, points, parameters);
  if (const int count = points.GetNumberOfPoints(); count > 3) {
    const auto measure = [&](int before) {
      const double *const end = points.GetPoint(count - 1), *const other = points.GetPoint(count - 1 - before);
      return std::hypot(end[0] - other[0], end[1] - other[1], end[2] - other[2]);
    };
    const bool isShort = level >= ZorQelVersionLevel_UnFoldedAero_Discretisation && measure(1) <= steps.LargestStep;
    // The last sample may fall just before the end. With distances from the end of 0.3 to the
    // point before and 5 to the one before that, 0.3 <= 0.5 holds and the nearer point goes. The
    // end itself stays, and the parameter at the same index is removed too, so both sets keep
    // matching.
    if (isShort || measure(1) <= 0.1 * measure(2)) {
      points.RemovePoint(count - 2);
      parameters.RemovePoint(count - 2);
    }
  }
  if (iRefines) {
    ZorUnFoldedAeroQuinticSampler sampler(iFactory, configuration, curve, limits, iFactory->GetResolution());
    // The sampler works directly on both sets, so it starts from the points already thinned above.
    sampler.SetPointSets(&points, &parameters);
    sampler.Run();
  }
  short onCurve = 1;
  const ZorEdgeCurve* const edgeCurve = iEdge->GetEdgeCurve(&onCurve);
  // The two orientations are multiplied, so two reversals cancel out. A negative product means
  // that the edge runs against its base curve; points and parameters are then turned round
  // together.
  if (iInvertsReversed && onCurve * edgeCurve->GetOrientation(curve) < 0) {
    points.AutoInvert();
    parameters.AutoInvert();
  }
  for (int i = 0; i < points.GetNumberOfPoints(); i++) {
    // Results are appended to what the caller's sets already hold, which lets one pair of sets
    // collect several edges.
    oPoints.AddPoint(points.GetPoint(i));
    oParameters.AddPoint(parameters.GetPoint(i));
  }
  return S_OK;
}
