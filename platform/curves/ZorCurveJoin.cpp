/*
 * Joins the curves of two directed edges into one new curve. The ends must meet and the tangents
 * agree before anything is built. Two straight edges then give a line; others are cut to their
 * edges, turned into the sense of travel and chained into one B-spline. That happens on a surface
 * common to both edges if there is one, otherwise in space.
 */
#include "curves/ZorCurveJoin.h"

#include <Geom2dConvert_CompCurveToBSplineCurve.hxx>
#include <Geom2d_BSplineCurve.hxx>
#include <Geom2d_TrimmedCurve.hxx>
#include <GeomConvert_CompCurveToBSplineCurve.hxx>
#include <Geom_BSplineCurve.hxx>
#include <Geom_TrimmedCurve.hxx>

#include "engine/ZorEngineAccess.h"

static ZorMathPoint PointAt(const ZorDirectedEdge& iEdge, const ZorCrvParam& iParam) {
  return iEdge.Edge->GetEdgeCurve()->Eval(iParam).Point;
}

// The part of the engine's curve under the edge, in the sense of the way.
template <class Trimmed, class Curve>
static Handle(Trimmed) Cut(const Handle(Curve) & iCurve, const ZorDirectedEdge& iEdge, const ZorCurve* iOn) {
  const ZorEdgeCurve* const edgeCurve = iEdge.Edge->GetEdgeCurve();
  // The edge's parameters are converted to those of the curve that gets cut, which may run the
  // other way. The trimmed curve is made with rising bounds and then turned: an edge that goes
  // from 5 to 2 is cut as 2 to 5 and reversed.
  const double start = edgeCurve->Convert(iEdge.GetFirstParam(), iOn).GetValue(),
               end = edgeCurve->Convert(iEdge.GetLastParam(), iOn).GetValue();
  Handle(Trimmed) cut = new Trimmed(iCurve, std::min(start, end), std::max(start, end));
  if (start > end) cut->Reverse();
  return cut;
}

// A surface on which both edges have curves.
static ZorSurface* FindCommonSurface(const ZorEdgeCurve* iFirst, const ZorEdgeCurve* iSecond) {
  // The order of the first edge's members decides which surface is taken when several are common.
  for (const ZorEdgeCurveMember& member : iFirst->GetMembers())
    if (const auto* const pCurve = dynamic_cast<const ZorPCurve*>(member.Curve))
      if (iSecond->GetPCurve(pCurve->GetSurface())) return pCurve->GetSurface();
  return nullptr;
}

ZorCurve* ZorJoinCurves(const ZorDirectedEdge& iFirst, const ZorDirectedEdge& iSecond, double iAngle) {
  ZorGeoFactory* const factory = iFirst.Edge->GetFactory();
  const ZorEdgeCurve *const first = iFirst.Edge->GetEdgeCurve(), *const second = iSecond.Edge->GetEdgeCurve();
  const double tolerance = 4 * std::max({factory->GetResolution(), first->GetTolerance(), second->GetTolerance()});
  const ZorCrvParam before = iFirst.GetLastParam(), after = iSecond.GetFirstParam();
  const ZorMathPoint start = PointAt(iFirst, iFirst.GetFirstParam()), end = PointAt(iSecond, iSecond.GetLastParam());
  if (PointAt(iFirst, before).DistanceTo(PointAt(iSecond, after)) > tolerance ||
      iFirst.GetTangent(before).GetAngleTo(iSecond.GetTangent(after)) > iAngle)
    return nullptr;
  // The line goes straight from the outer start to the outer end, so a bend within the allowed
  // angle at the joint disappears.
  if (dynamic_cast<const ZorLine*>(first->GetReferenceCurve()) && dynamic_cast<const ZorLine*>(second->GetReferenceCurve())) {
    const ZorTemporary<ZorPoint> from(factory->CreatePoint(start)), to(factory->CreatePoint(end));
    return factory->CreateLine(from.get(), to.get());
  }

  ZorCurve* joined = nullptr;
  CallEngine("joining of two curves", [&] {
    if (ZorSurface* const surface = FindCommonSurface(first, second)) {
      const ZorPCurve *const one = first->GetPCurve(surface), *const other = second->GetPCurve(surface);
      Geom2dConvert_CompCurveToBSplineCurve whole(Cut<Geom2d_TrimmedCurve>(EnginePCurveOf(one), iFirst, one));
      // The last argument asks for the piece to be added after the first one, which matters when
      // it would fit at either end. A failure here ends with null; the joining in space is not
      // tried then.
      if (!whole.Add(Cut<Geom2d_TrimmedCurve>(EnginePCurveOf(other), iSecond, other), tolerance, true)) return;
      const Handle(Geom2d_BSplineCurve) curve = whole.BSplineCurve();
      joined = factory->CreateEnginePCurve(MakeEngineRef(curve), surface, {curve->FirstParameter(), curve->LastParameter()});
      return;
    }
    const Handle(Geom_Curve) one = EngineCurveOf(first), other = EngineCurveOf(second);
    // An edge curve may come without an engine curve in space, and the result then stays null.
    if (one.IsNull() || other.IsNull()) return;
    GeomConvert_CompCurveToBSplineCurve whole(Cut<Geom_TrimmedCurve>(one, iFirst, first));
    if (!whole.Add(Cut<Geom_TrimmedCurve>(other, iSecond, second), tolerance, true)) return;
    const Handle(Geom_BSplineCurve) curve = whole.BSplineCurve();
    joined = factory->CreateEngineCurve(MakeEngineRef(curve), {curve->FirstParameter(), curve->LastParameter()});
  });
  return joined;
}
