/*
 * Intersects a curve with a surface or with another curve, within their limits, by handing both to
 * the engine as edges or a face. Collect sorts the common parts into single points and stretches
 * where both run together; Run puts the points in order along the curve and rewinds the walk.
 * NextPoint then steps through them, and GetCurveParam and CreatePoint read the current one. The
 * creating functions run at once only for skill 0; otherwise Run must be called before anything is
 * read.
 */
#include "search/ZorCurveIntersection.h"

#include <BRepBuilderAPI_MakeEdge.hxx>
#include <BRepBuilderAPI_MakeFace.hxx>
#include <BRepLib.hxx>
#include <Geom_Curve.hxx>
#include <IntTools_CommonPrt.hxx>
#include <IntTools_Context.hxx>
#include <IntTools_EdgeEdge.hxx>
#include <IntTools_EdgeFace.hxx>
#include <algorithm>

#include "engine/ZorEngineAccess.h"
#include "geometry/ZorPCurve.h"

ZorCurveIntersection::ZorCurveIntersection(ZorGeoFactory* iFactory, ZorCurve* iCurve, ZorSurface* iSurface)
    : _Factory(iFactory),
      _Curve(iCurve),
      _Surface(iSurface),
      _Limits(iCurve->GetLimits()),
      _SurfaceLimits(iSurface->GetLimits()) {}
ZorCurveIntersection::ZorCurveIntersection(ZorGeoFactory* iFactory, ZorCurve* iCurve, ZorCurve* iOther)
    : _Factory(iFactory), _Curve(iCurve), _Other(iOther), _Limits(iCurve->GetLimits()), _OtherLimits(iOther->GetLimits()) {}

// With the curve's own parameters.
static TopoDS_Edge MakeEdge(const ZorCurve* iCurve, const ZorCrvLimits& iLimits) {
  const double low = iLimits.GetLow().GetValue(), high = iLimits.GetHigh().GetValue();
  TopoDS_Edge edge;
  // A curve on a surface gives an edge with only its flat curve at first; BuildCurve3d adds the
  // one in space, which the search works on.
  if (const auto* const onSurface = dynamic_cast<const ZorPCurve*>(iCurve)) {
    edge = BRepBuilderAPI_MakeEdge(EnginePCurveOf(onSurface), EngineSurfaceOf(onSurface->GetSurface()), low, high).Edge();
    BRepLib::BuildCurve3d(edge);
  } else {
    edge = BRepBuilderAPI_MakeEdge(EngineCurveOf(iCurve), low, high).Edge();
  }
  return edge;
}

void ZorCurveIntersection::Collect(std::vector<Place>& ioPoints, std::vector<ZorMathInterval>& ioStretches) const {
  const TopoDS_Edge edge = MakeEdge(_Curve, _Limits);
  const auto add = [&](const IntTools_CommonPrt& part, double other) {
    if (part.Type() == TopAbs_EDGE)
      ioStretches.push_back({part.Range1().First(), part.Range1().Last()});
    else
      ioPoints.push_back({part.VertexParameter1(), other});
  };
  if (_Other) {
    IntTools_EdgeEdge search(edge, MakeEdge(_Other, _OtherLimits));
    search.Perform();
    for (const IntTools_CommonPrt& part : search.CommonParts()) add(part, part.VertexParameter2());
    return;
  }
  // Surface parameters are scaled against the engine's: a high U of 10 with a scale of 2 becomes
  // 5. Curve parameters go through as they are.
  const double scaleU = _Surface->GetScaleU(), scaleV = _Surface->GetScaleV();
  const ZorSurParam low = _SurfaceLimits.GetLow(), high = _SurfaceLimits.GetHigh();
  IntTools_EdgeFace search;
  search.SetEdge(edge);
  search.SetFace(BRepBuilderAPI_MakeFace(EngineSurfaceOf(_Surface), low.U / scaleU, high.U / scaleU, low.V / scaleV,
                                         high.V / scaleV, Precision::Confusion())
                     .Face());
  search.SetContext(new IntTools_Context);
  search.SetRange(_Limits.GetLow().GetValue(), _Limits.GetHigh().GetValue());
  search.Perform();
  // Only a second curve has a parameter of its own to keep, so 0 fills the place here;
  // GetCurveParam doesn't read it for a surface.
  for (const IntTools_CommonPrt& part : search.CommonParts()) add(part, 0);
}

int ZorCurveIntersection::Run() {
  _Points.clear();
  _Stretches.clear();
  _Walked = 0;
  CallEngine("intersection of a curve", [&] { Collect(_Points, _Stretches); });
  std::ranges::sort(_Points, {}, &Place::Param);
  // The place where a closed curve meets itself counts once.
  const auto pointAt = [&](const Place& place) { return _Curve->EvalPoint(place.Param); };
  // The points must be sorted by now, as only the first and last are compared: on a closed curve
  // from 0 to 6.28 with points at both ends, the one at 0 stays.
  if (_Points.size() > 1 && _Curve->IsClosed() &&
      pointAt(_Points.front()).DistanceTo(pointAt(_Points.back())) <= _Factory->GetResolution())
    _Points.pop_back();
  return 0;
}

int ZorCurveIntersection::NextPoint() {
  if (_Walked == _Points.size()) return 0;
  _Walked++;
  return 1;
}

ZorCrvParam ZorCurveIntersection::GetCurveParam(int iCurve) const {
  if (_Points.empty()) return {};
  // Before the first NextPoint this is already the first point, and after it still: 0 or 1 walked
  // give index 0, 2 give index 1.
  const Place& place = _Points[std::max<std::size_t>(_Walked, 1) - 1];
  return iCurve == 1 || !_Other ? _Curve->CreateParam(place.Param) : _Other->CreateParam(place.OtherParam);
}
ZorPoint* ZorCurveIntersection::CreatePoint() const {
  return _Points.empty() ? nullptr : _Factory->CreatePoint(_Curve, GetCurveParam());
}
ZorCrvLimits ZorCurveIntersection::GetCurveLimits(int iStretch) const {
  // Stretches count from 1; for 0 or a number too high, at() throws std::out_of_range.
  const ZorMathInterval& stretch = _Stretches.at(static_cast<std::size_t>(iStretch) - 1);
  return ZorCrvLimits(_Curve->CreateParam(stretch.Low), _Curve->CreateParam(stretch.High));
}

template <class Other>
static ZorCurveIntersection* Create(ZorGeoFactory* iFactory, ZorCurve* iCurve, Other* iOther, int iSkill) {
  if (!iFactory || !iCurve || !iOther) return nullptr;
  // Held by a unique_ptr so that an exception from Run frees it; once released it belongs to the
  // caller.
  std::unique_ptr<ZorCurveIntersection> intersection(new ZorCurveIntersection(iFactory, iCurve, iOther));
  if (iSkill == 0) intersection->Run();
  return intersection.release();
}
ZorIntersectionCrvSur* ZorCreateIntersection(ZorGeoFactory* iFactory, ZorSoftwareConfiguration*, ZorCurve* iCurve,
                                             ZorSurface* iSurface, int iSkill) {
  return Create(iFactory, iCurve, iSurface, iSkill);
}
ZorIntersectionCrvCrv* ZorCreateIntersection(ZorGeoFactory* iFactory, ZorSoftwareConfiguration*, ZorCurve* iCurve,
                                             ZorCurve* iOther, int iSkill) {
  return Create(iFactory, iCurve, iOther, iSkill);
}
