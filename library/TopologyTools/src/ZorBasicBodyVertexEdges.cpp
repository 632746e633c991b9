/*
 * Finds where a vertex lies on a list of edges, or the place on them nearest to it, and gives the
 * point, curve parameter, edge, distance and oriented tangent there. The constructor does the work
 * through Init, which stops at the first search to succeed: a point made on an edge's curve, then
 * inclusion, then the nearest place. The getters read the stored result. An error caught on the
 * way is kept, and the getters throw a copy of it before they answer.
 */
#include "TopologyTools/ZorBasicBodyVertexEdges.h"

#include "search/ZorPointSolutions.h"
#include "stream/ZorQelVersionLevel.h"
#include "system/ZorNamedErrors.h"

ZorBasicBodyVertexEdges::ZorBasicBodyVertexEdges(const ZorGeoFactory* iFactory, ZorTopData* iTopData, const ZorVertex* iVertex,
                                                 const ZorListPtrZorEdge* iEdges, const short* iOrientations)
    : _Factory(const_cast<ZorGeoFactory*>(iFactory)),
      _TopData(iTopData ? std::make_unique<ZorTopData>(iTopData->GetSilentCopy()) : nullptr),
      _Vertex(iVertex),
      _Edges(iEdges),
      _Orientations(iOrientations),
      _VertexPoint(iVertex ? iVertex->GetPoint() : nullptr) {
  try {
    Init();
  } catch (ZorXHContext& caught) {
    // An exception that left the constructor would leave the caller without an object. Kept here,
    // the error comes out at the first getter instead.
    _Error = caught.Take();
    _TopData.reset();
  }
}

ZorBasicBodyVertexEdges::~ZorBasicBodyVertexEdges() {
  if (_Error) _Error->Flush();
}

void ZorBasicBodyVertexEdges::RaiseKeptError() const {
  // A copy is thrown because the next getter may need the error again and the destructor still has
  // to flush the original.
  if (_Error) _Error->CloneSelf()->Throw(_Error->GetFile(), _Error->GetLine());
}

ZorBasicBodyVertexEdges::ResultType ZorBasicBodyVertexEdges::GetMathPoint(ZorMathPoint& oPoint, ZorCrvParam& oParam) const {
  RaiseKeptError();
  oPoint = _Place.Point;
  oParam = _Place.Param;
  return _ResultType;
}

void ZorBasicBodyVertexEdges::GetEdge(ZorEdge*& oEdge) const {
  RaiseKeptError();
  oEdge = _Place.EdgeIndex ? (*_Edges)[_Place.EdgeIndex] : nullptr;
}

int ZorBasicBodyVertexEdges::GetEdgeIndex() const {
  RaiseKeptError();
  return _Place.EdgeIndex;
}

double ZorBasicBodyVertexEdges::GetDistanceMin() const {
  RaiseKeptError();
  return _Distance;
}

void ZorBasicBodyVertexEdges::GetOrientedTangentAtPoint(ZorMathDirection& oTangent) const {
  RaiseKeptError();
  if (!_Place.EdgeIndex) return;
  short onCurve = 1;
  const ZorEdgeCurve* const curve = (*_Edges)[_Place.EdgeIndex]->GetEdgeCurve(&onCurve);
  const ZorMathVector derivative = curve->Eval(_Place.Param, ZorCrvEvalCommand::EvalFirstDerivative).First;
  // The list counts from 1, the array from 0. A curve sense of -1 in an edge with orientation -1
  // gives 1, so the derivative keeps its direction. Without an array the orientation counts as 1.
  oTangent = derivative * (onCurve * (_Orientations ? _Orientations[_Place.EdgeIndex - 1] : 1));
}

void ZorBasicBodyVertexEdges::Init() {
  if (_Factory) _Distance = ZorGetTolerance(_Factory).LargeLength();
  if (!_VertexPoint || !_Edges || FindOnCurves()) return;
  // FindOnCurves gives up at a null edge, and the two searches below use their edges unchecked, so
  // the list must hold no null from here on.
  if (_Edges->Locate(nullptr)) {
    ZorQelnull();
    return;
  }
  if (!FindByInclusion()) FindNearest();
}

void ZorBasicBodyVertexEdges::SetExact(int iEdgeIndex, const ZorCrvParam& iParam) {
  // The place takes the vertex's own point, not one evaluated on the curve.
  _Place = {iEdgeIndex, iParam, _VertexPoint->GetMathPoint()};
  _Distance = 0;
  _ResultType = ZorIBasicBodyFactory::ResultOnEdge;
}

// The vertex's point may have been made on the curve of an edge: nothing to compute then.
bool ZorBasicBodyVertexEdges::FindOnCurves() {
  for (int i = 1; i <= _Edges->Size(); i++) {
    const ZorEdge* const edge = (*_Edges)[i];
    if (!edge) return false;
    ZorEdgeCurve* const curve = edge->GetEdgeCurve();
    const auto* const point = dynamic_cast<ZorPointOnEdgeCurve*>(_VertexPoint->GetPointOn(curve));
    if (!point) continue;
    const ZorCrvParam param = curve->Convert(point->GetParam(), curve);
    if (!edge->GetLimits().IsContaining(param)) continue;
    SetExact(i, param);
    return true;
  }
  return false;
}

bool ZorBasicBodyVertexEdges::FindByInclusion() {
  for (int i = 1; i <= _Edges->Size(); i++)
    if (const std::optional<ZorCrvParam> param = VerifyInclusion((*_Edges)[i])) {
      SetExact(i, *param);
      return true;
    }
  return false;
}

std::optional<ZorCrvParam> ZorBasicBodyVertexEdges::VerifyInclusion(const ZorEdge* iEdge) const {
  // A vertex that bounds the edge needs no geometry. Where one vertex is both ends of a closed
  // edge, the end parameter wins.
  if (_Vertex == iEdge->GetEndVertex()) return iEdge->GetEndParam();
  if (_Vertex == iEdge->GetStartVertex()) return iEdge->GetStartParam();

  const double resolution = _Factory ? _Factory->GetResolution() : 0;
  if (!iEdge->GetBoundingBox().IsContaining(_VertexPoint->GetMathPoint(), resolution)) return std::nullopt;
  ZorEdgeCurve* const curve = iEdge->GetEdgeCurve();
  const std::unique_ptr<ZorInclusionPtCrv> inclusion(ZorCreateInclusion(
      _Factory, GetConfiguration(), _VertexPoint->GetMathPoint(), curve, curve->GetReferenceCurve(), resolution, 1));
  if (!inclusion) return std::nullopt;
  inclusion->SetLimits(iEdge->GetLimits());
  inclusion->Run();
  if (inclusion->GetNumberOfPoints() == 0) return std::nullopt;
  return inclusion->GetParam(1);
}

void ZorBasicBodyVertexEdges::FindNearest() {
  const int level = GetQelLevel(GetConfiguration(), "cette string ne sert pas");
  const bool wantsFoot = level >= ZorQelVersionLevel_PointOnCurve_Equidistant;
  const bool measuresAll = level >= ZorQelVersionLevel_Extrude_NewCreateSimCurve;
  const double margin = measuresAll ? ZorGetTolerance(_Factory).Length() : 0;
  // Take a margin of 0.001 and a foot at distance 5 on edge 1. An edge 2 without a foot at
  // distance 3 clears the place, and a foot at 4 on edge 3 can't win it back, so the search ends
  // in the error. At 4.9995, edge 2 would lower the distance but leave edge 1 in place.
  for (int i = 1; i <= _Edges->Size(); i++) {
    if (measuresAll && (*_Edges)[i]->GetBoundingBox().DistanceTo(_VertexPoint->GetMathPoint()) >= _Distance) continue;
    double distance = 0;
    const std::optional<Place> place = EvalDistanceMin((*_Edges)[i], distance);
    if (!place || !(distance < _Distance)) continue;
    // An edge without a single foot leaves the answer open, unless the edge found before is just as near: that one stays whole.
    if (place->IsFoot || !wantsFoot) {
      _Place = *place;
      _Place.EdgeIndex = i;
    } else if (_Distance - margin > distance) {
      _Place = {};
    }
    _Distance = distance;
  }
  if (_Place.EdgeIndex)
    _ResultType = ZorIBasicBodyFactory::ResultNearestOnEdge;
  else if (wantsFoot)
    ZorRaise(ZorErrors::TopOpInProjection_ERR_5022);
}

// Nothing when the distance can't be computed.
std::optional<ZorBasicBodyVertexEdges::Place> ZorBasicBodyVertexEdges::EvalDistanceMin(const ZorEdge* iEdge,
                                                                                       double& oDistance) const {
  const ZorMathPoint& vertexPoint = _VertexPoint->GetMathPoint();
  ZorEdgeCurve* const curve = iEdge->GetEdgeCurve();
  Place place;

  const std::unique_ptr<ZorProjectionPtCrv> projection(
      ZorCreateProjection(_Factory, GetConfiguration(), _VertexPoint, curve, nullptr, 1));
  if (!projection) return std::nullopt;
  projection->SetLimits(iEdge->GetLimits());
  projection->Run();
  // Feet at 4 and 3 make toFeet 3. An interval that starts at distance 5 changes nothing, while
  // one at 2 takes the place and marks it as no foot, its low end standing for the whole stretch.
  double toFeet = ZorMathInfinite, toIntervals = ZorMathInfinite;
  for (int i = 1; i <= projection->GetNumberOfPoints(); i++) toFeet = std::min(toFeet, projection->GetDistance(i));
  for (int i = 1; i <= projection->GetNumberOfIntervals(); i++) {
    const ZorCrvParam param = projection->GetInterval(i).GetLow();
    const ZorMathPoint point = curve->Eval(param).Point;
    const double distance = vertexPoint.DistanceTo(point);
    if (!(distance < std::min(toFeet, toIntervals))) continue;
    toIntervals = distance;
    place.Param = param;
    place.Point = point;
    place.IsFoot = false;
  }
  // Below this level an edge without a foot reports distance 0 unmeasured, after which FindNearest
  // can find no later edge strictly nearer.
  if (!place.IsFoot && GetQelLevel(GetConfiguration()) < ZorQelVersionLevel_Extrude_NewCreateSimCurve) {
    oDistance = 0;
    return place;
  }

  const std::unique_ptr<ZorDistanceMinPtCrv> nearest(ZorCreateDistanceMin(_Factory, GetConfiguration(), _VertexPoint, curve, 1));
  if (!nearest) return std::nullopt;
  nearest->SetLimits(iEdge->GetLimits());
  nearest->Run();
  if (nearest->GetNumberOfPoints() == 0) return std::nullopt;
  oDistance = nearest->GetDistance(1);
  if (place.IsFoot) {
    place.Param = nearest->GetParam(1);
    place.Point = curve->Eval(place.Param).Point;
  }
  return place;
}
