/*
 * Converts between curves in space and curves in a surface's parameter plane, and ties the two
 * together as members of an edge curve. From a p-curve, ZorMakeEdgeCurve builds the image in
 * space: directly on planes and along iso lines, else by approximation. The other way,
 * ZorMakePCurve tries a closed form first, then fits a spline through foot points with
 * ZorFitPCurve, and checks either result against the edge. ZorFindOrAddPCurve calls it only when
 * the edge curve has no p-curve on the surface yet.
 */
#include "curves/ZorSpaceImage.h"

#include <Adaptor3d_CurveOnSurface.hxx>
#include <BSplCLib.hxx>
#include <Geom2dAdaptor_Curve.hxx>
#include <Geom2d_BSplineCurve.hxx>
#include <GeomAdaptor_Curve.hxx>
#include <GeomAdaptor_Surface.hxx>
#include <GeomLib.hxx>
#include <GeomProjLib.hxx>
#include <Geom_Plane.hxx>
#include <Geom_RectangularTrimmedSurface.hxx>
#include <Geom_TrimmedCurve.hxx>
#include <Precision.hxx>
#include <TColStd_Array1OfInteger.hxx>
#include <TColStd_Array1OfReal.hxx>
#include <TColgp_Array1OfPnt2d.hxx>
#include <cmath>

#include "engine/ZorEngineAccess.h"
#include "geometry/ZorFootPoints.h"
#include "system/ZorNamedErrors.h"

namespace {

// Each round doubles the intervals, so the counts are 9, 17, 33 and so on. Both limits below are
// on that path, and Interpolate needs at least 4 points.
constexpr int FewestFitPoints = 9;
constexpr int UsualFitPoints = 257;  // more only for curves that are still visibly off: long ways on large surfaces
constexpr int MostFitPoints = 2049;

// The cubic spline through the points, without a condition at its ends. Points may repeat, where a foot stands still for a while.
Handle(Geom2d_Curve) Interpolate(const TColStd_Array1OfReal& iParams, const TColgp_Array1OfPnt2d& iPoints) {
  constexpr int degree = 3;
  const int count = iPoints.Length();
  // The second and the last but one parameter are no knots, which takes the place of end
  // conditions and gives as many poles as points. For 9 points the knots are parameters 1, 3, 4,
  // 5, 6, 7 and 9, with 4 at both ends: 13 flat knots, less 4, are 9 poles.
  TColStd_Array1OfReal knots(1, count - 2);
  TColStd_Array1OfInteger multiplicities(1, count - 2), contacts(1, count);
  multiplicities.Init(1);
  contacts.Init(0);
  knots(1) = iParams(1);
  for (int i = 2; i < count - 2; i++) knots(i) = iParams(i + 1);
  knots(count - 2) = iParams(count);
  multiplicities(1) = multiplicities(count - 2) = degree + 1;
  TColStd_Array1OfReal flatKnots(1, count + degree + 1);
  BSplCLib::KnotSequence(knots, multiplicities, flatKnots);
  // Goes in as the points to meet and comes out as the poles. The zeros in contacts ask for the
  // value, not a derivative, at each parameter.
  TColgp_Array1OfPnt2d poles = iPoints;
  int problem = 0;
  BSplCLib::Interpolate(degree, flatKnots, iParams, contacts, poles, problem);
  if (problem != 0) ZorRaise<ZorTopOpIntError>(ZorErrors::TopOpIntAllGeo);
  return new Geom2d_BSplineCurve(poles, knots, multiplicities, degree);
}

struct SpaceImage {
  Handle(Geom_Curve) Curve;
  double First = 0, Last = 0;  // its parameters at the p-curve's low and high limit
};

// The border lines of a surface are curves of it, parametrised by the surface's own parameter.
SpaceImage FollowIsoLine(const Handle(Geom_Surface) & iSurface, const Handle(Geom2d_Curve) & iPCurve, double iLow, double iHigh) {
  constexpr int samples = 4;
  const gp_Pnt2d start = iPCurve->Value(iLow), end = iPCurve->Value(iHigh);
  const gp_Vec2d way(start, end);
  const bool alongU = std::abs(way.Y()) <= Precision::PConfusion();
  // True when neither or both coordinates change, so the p-curve is slanted or stands still. The
  // empty curve returned tells CreateImage to go on with the approximation.
  if (alongU == (std::abs(way.X()) <= Precision::PConfusion())) return {};
  for (int i = 1; i < samples; i++) {  // straight, and at an even speed
    const double ratio = static_cast<double>(i) / samples;
    // Compares with the place at the same share of the way, at 1/4, 1/2 and 3/4. An uneven speed
    // has to be refused even on a straight line, because only First and Last relate the two
    // parameters.
    if (iPCurve->Value(iLow + (iHigh - iLow) * ratio).Distance(start.Translated(way * ratio)) > Precision::PConfusion())
      return {};
  }
  // First is greater than Last when the p-curve runs against the surface's parameter.
  // ZorMakeEdgeCurve takes the direction from that.
  SpaceImage image{alongU ? iSurface->VIso(start.Y()) : iSurface->UIso(start.X()), alongU ? start.X() : start.Y(),
                   alongU ? end.X() : end.Y()};
  if (const auto trimmed = Handle(Geom_TrimmedCurve)::DownCast(image.Curve)) image.Curve = trimmed->BasisCurve();
  return image;
}

SpaceImage CreateImage(const Handle(Geom_Surface) & iSurface, const Handle(Geom2d_Curve) & iPCurve, double iLow, double iHigh,
                       double iTolerance) {
  // On a plane and in the approximation the image keeps the p-curve's parameter, so the limits
  // carry over unchanged. Only an iso line has its own.
  if (const auto plane = Handle(Geom_Plane)::DownCast(iSurface))
    return {GeomLib::To3d(plane->Position().Ax2(), iPCurve), iLow, iHigh};
  if (const SpaceImage image = FollowIsoLine(iSurface, iPCurve, iLow, iHigh); !image.Curve.IsNull()) return image;
  Adaptor3d_CurveOnSurface adaptor(new Geom2dAdaptor_Curve(iPCurve, iLow, iHigh), new GeomAdaptor_Surface(iSurface));
  SpaceImage image{{}, iLow, iHigh};
  double deviation = 0, average = 0;
  // The engine stops at so many pieces, however far off the curve still is.
  for (const int pieces : {30, 1000}) {
    GeomLib::BuildCurve3d(iTolerance, adaptor, iLow, iHigh, image.Curve, deviation, average, GeomAbs_C1, 14, pieces);
    if (deviation <= iTolerance) break;
  }
  return image;
}

}  // namespace

ZorEdgeCurve* ZorMakeEdgeCurve(ZorGeoFactory* iFactory, ZorCurve* iCurve, const ZorCrvLimits& iLimits) {
  // An edge curve is handed back itself, not a copy, and iLimits plays no part then.
  if (auto* edgeCurve = dynamic_cast<ZorEdgeCurve*>(iCurve)) return edgeCurve;
  auto* pcurve = dynamic_cast<ZorPCurve*>(iCurve);
  if (!pcurve) return ZorGeoFactoryProtected::GetFactoryProtectedInterface(iFactory)->CreateSimCurve(iCurve, &iLimits);
  SpaceImage image;
  CallEngine("image of a curve on a surface", [&] {
    image = CreateImage(EngineSurfaceOf(pcurve->GetSurface()), EnginePCurveOf(pcurve), iLimits.GetLow().GetValue(),
                        iLimits.GetHigh().GetValue(), iFactory->GetResolution() / 100);
  });
  if (image.Curve.IsNull()) ZorRaise<ZorTopOpIntError>(ZorErrors::TopOpIntAllGeo);
  // An interval has to rise, so a backward image has its limits swapped and the p-curve gets
  // orientation -1 instead. A p-curve running from U = 3 to U = 1 gives limits 1 to 3 and -1.
  const bool isReversed = image.First > image.Last;
  const ZorMathInterval limits = isReversed ? ZorMathInterval{image.Last, image.First} : ZorMathInterval{image.First, image.Last};
  ZorCurve* reference = iFactory->CreateEngineCurve(MakeEngineRef(image.Curve), limits);
  ZorListVal<ZorEdgeCurveMember> members;
  members.Append({reference, reference->GetLimits(), 1});
  members.Append({pcurve, iLimits, static_cast<short>(isReversed ? -1 : 1)});
  return iFactory->CreateEdgeCurve(members, iFactory->GetResolution());
}

// The spline has the parameter of iEvaluate. That function is asked more than once for many
// parameters and has to answer alike each time. Its places must not jump by a whole turn between
// neighbours either, since the spline would follow the jump across the surface.
ZorPCurve* ZorFitPCurve(ZorSurface* iSurface, const ZorMathInterval& iLimits,
                        const std::function<ZorSurParam(double iParam)>& iEvaluate) {
  const double scaleU = iSurface->GetScaleU(), scaleV = iSurface->GetScaleV();
  const double tolerance = iSurface->GetFactory()->GetResolution() / 50, tolerable = 10 * tolerance;
  Handle(Geom2d_Curve) fitted;
  CallEngine("curve on a surface", [&] {
    // 2 * count - 1 halves each interval, so the earlier parameters all remain and the former
    // midpoints become points to meet.
    for (int count = FewestFitPoints;; count = 2 * count - 1) {
      TColStd_Array1OfReal params(1, count);
      TColgp_Array1OfPnt2d points(1, count);
      for (int i = 1; i <= count; i++) {
        params(i) = iLimits.Low + (iLimits.High - iLimits.Low) * (i - 1) / (count - 1);
        const ZorSurParam place = iEvaluate(params(i));
        points(i) = gp_Pnt2d(place.U / scaleU, place.V / scaleV);
      }
      fitted = Interpolate(params, points);
      double worst = 0;
      for (int i = 1; i < count; i++) {
        // The spline meets the points themselves, so its error shows between them. It's measured
        // in space, because the same step in parameters can mean very different distances on the
        // surface.
        const double middle = (params(i) + params(i + 1)) / 2;
        const gp_Pnt2d place = fitted->Value(middle);
        worst = std::max(
            worst,
            iSurface->EvalPoint(iEvaluate(middle)).DistanceTo(iSurface->EvalPoint({place.X() * scaleU, place.Y() * scaleV})));
      }
      // Up to 257 points only the strict tolerance ends the loop. From there on ten times as much
      // will do, and at 2049 the last spline is taken as it is.
      if (worst <= tolerance || count >= (worst <= tolerable ? UsualFitPoints : MostFitPoints)) break;
    }
  });
  return iSurface->GetFactory()->CreateEnginePCurve(MakeEngineRef(fitted), iSurface, iLimits);
}

namespace {

// In closed form: a line or circle on a surface that has one for it. Else null.
ZorPCurve* FindExactPCurve(const Handle(Geom_Curve) & iCurve, const ZorMathInterval& iLimits, const ZorFace* iFace) {
  const GeomAdaptor_Curve curve(iCurve);
  const Handle(Geom_Surface) engineSurface = EngineSurfaceOf(iFace->GetSurface());
  const GeomAbs_SurfaceType kind = GeomAdaptor_Surface(engineSurface).GetType();
  // The comparison uses the order of the engine's enumeration: plane, cylinder, cone, sphere and
  // torus come first, the surfaces without closed forms after them.
  if ((curve.GetType() != GeomAbs_Line && curve.GetType() != GeomAbs_Circle) || kind > GeomAbs_Torus) return nullptr;
  Handle(Geom2d_Curve) pcurve = GeomProjLib::Curve2d(iCurve, iLimits.Low, iLimits.High, engineSurface);
  if (pcurve.IsNull()) return nullptr;
  // On periodic surfaces it may come a whole turn away from the face.
  const ZorSurface* surface = iFace->GetSurface();
  const ZorSurParam middle = iFace->GetLimits()->GetParam(0.5, 0.5);
  const gp_Pnt2d place = pcurve->Value((iLimits.Low + iLimits.High) / 2);
  gp_Vec2d shift(0, 0);
  // The engine's curve is unscaled, so the middle of the face is divided by the scale first. With
  // a period of 6.283, a curve around U = -3 on a face around U = 3 moves to 3.283.
  if (engineSurface->IsUPeriodic()) shift.SetX(ZorFindTurn(place.X(), middle.U / surface->GetScaleU(), engineSurface->UPeriod()));
  if (engineSurface->IsVPeriodic()) shift.SetY(ZorFindTurn(place.Y(), middle.V / surface->GetScaleV(), engineSurface->VPeriod()));
  if (shift.SquareMagnitude() > 0) pcurve = Handle(Geom2d_Curve)::DownCast(pcurve->Translated(shift));
  return surface->GetFactory()->CreateEnginePCurve(MakeEngineRef(pcurve), iFace->GetSurface(), iLimits);
}

}  // namespace

ZorTemporary<ZorPCurve> ZorMakePCurve(ZorEdgeCurve* iEdgeCurve, const ZorCrvLimits& iLimits, const ZorFace* iFace,
                                      double iTolerance) {
  ZorSurface* const surface = iFace->GetSurface();
  const ZorMathInterval limits{iLimits.GetLow().GetValue(), iLimits.GetHigh().GetValue()};
  ZorTemporary<ZorPCurve> pcurve;
  CallEngine("curve on a surface", [&] { pcurve.reset(FindExactPCurve(EngineCurveOf(iEdgeCurve), limits, iFace)); });
  if (!pcurve) {
    ZorSurfaceFeet feet(surface, *iFace->GetLimits(), surface->GetFactory()->GetResolution());
    pcurve.reset(
        ZorFitPCurve(surface, limits, [&](double iParam) { return feet.FindNearest(iEdgeCurve->EvalPoint(iParam)).Param; }));
  }
  // Compares both curves at equal parameters, so a p-curve of the right shape but another speed
  // fails too. The result is null then, whichever way it was made.
  for (const double ratio : {0.0, 0.13, 0.37, 0.5, 0.71, 0.89, 1.0}) {
    const double param = limits.Low + ratio * (limits.High - limits.Low);
    if (pcurve->EvalPoint(param).DistanceTo(iEdgeCurve->EvalPoint(param)) > iTolerance) return nullptr;
  }
  return pcurve;
}

ZorPCurve* ZorFindPCurve(const ZorEdgeCurve* iEdgeCurve, const ZorCrvLimits& iLimits, const ZorSurface* iSurface) {
  ZorPCurve* const known = iEdgeCurve->GetPCurve(iSurface);
  if (!known) return nullptr;
  // The limits are in the edge curve's parameter, the p-curve may have another, so they are
  // converted before the comparison. The slack allows for rounding: a p-curve from 0 to 10 also
  // serves a part that starts at -0.001.
  const ZorCrvLimits part(iEdgeCurve->Convert(iLimits.GetLow(), known), iEdgeCurve->Convert(iLimits.GetHigh(), known));
  const ZorCrvLimits whole = known->GetLimits();
  const double low = whole.GetLow().GetValue(), high = whole.GetHigh().GetValue(), slack = 1e-4 * (high - low);
  return part.GetLow().GetValue() >= low - slack && part.GetHigh().GetValue() <= high + slack ? known : nullptr;
}

ZorPCurve* ZorFindOrAddPCurve(ZorEdgeCurve* ioEdgeCurve, const ZorCrvLimits& iLimits, const ZorFace* iFace, double iTolerance) {
  // ZorFindPCurve gives null both for no p-curve and for one that is too short, hence the separate
  // question. A short one is left alone and null returned, so the surface doesn't get a second
  // member.
  if (ioEdgeCurve->GetPCurve(iFace->GetSurface())) return ZorFindPCurve(ioEdgeCurve, iLimits, iFace->GetSurface());
  ZorPCurve* const member = ZorMakePCurve(ioEdgeCurve, iLimits, iFace, iTolerance).release();
  // Orientation 1, because the new p-curve was made with the edge curve's own parameter. When none
  // could be made, the edge curve stays unchanged.
  if (member) ioEdgeCurve->AddMember({member, member->GetLimits(), 1});
  return member;
}

ZorPCurve* ZorMakeSplineOnSurface(ZorSurface* iSurface, const ZorFormulaSpline& iSpline) {
  const std::vector<double>& knots = iSpline.Knots.GetKnots();
  TColgp_Array1OfPnt2d poles(1, static_cast<int>(iSpline.Points.size()));
  std::ranges::transform(iSpline.Points, poles.begin(), [](const ZorMathPoint& pole) { return gp_Pnt2d(pole.X, pole.Y); });
  // Each knot value stands once, with its multiplicity at the same index, so both lists need the
  // same length. The number of poles has to be the sum of multiplicities less degree + 1: a cubic
  // with knots 0 and 1, each fourfold, takes 4.
  TColStd_Array1OfReal engineKnots(1, static_cast<int>(knots.size()));
  TColStd_Array1OfInteger multiplicities(1, engineKnots.Length());
  std::ranges::copy(knots, engineKnots.begin());
  std::ranges::copy(iSpline.Knots.GetMultiplicities(), multiplicities.begin());
  Handle(Geom2d_Curve) curve;
  CallEngine("spline on a surface",
             [&] { curve = new Geom2d_BSplineCurve(poles, engineKnots, multiplicities, iSpline.Knots.GetDegree()); });
  return iSurface->GetFactory()->CreateEnginePCurve(MakeEngineRef(curve), iSurface, {knots.front(), knots.back()});
}
