/*
 * Bounds curves and surfaces by sampled places plus a slack, and some of them by a ball read
 * straight from their defining data. Straight curves and ruled surfaces leave early with an empty
 * outline. The others are cut where their smoothness breaks, divided further and evaluated with
 * second derivatives; the largest derivative and the longest step then give the slack. Surfaces
 * are sampled in the engine's parameters and scaled at the end, whereas curves go through
 * ZorCurve::Eval, which also serves those without an engine curve in space.
 */
#include "geometry/ZorOutline.h"

#include <GeomAdaptor_Curve.hxx>
#include <GeomAdaptor_Surface.hxx>
#include <Geom_BSplineCurve.hxx>
#include <Geom_BSplineSurface.hxx>
#include <Geom_Circle.hxx>
#include <Geom_Line.hxx>
#include <Geom_SphericalSurface.hxx>
#include <Geom_ToroidalSurface.hxx>
#include <TColStd_Array1OfReal.hxx>
#include <algorithm>
#include <cmath>
#include <gp_Circ.hxx>
#include <span>

#include "engine/ZorEngineAccess.h"

// A smooth piece bulges over its chord by no more than an eighth of the second derivative times the square of its length. That
// derivative is taken at the places, some of which lie next to the highest value only.

namespace {

constexpr int FewestPieces = 8;    // of a curve
constexpr int FewestPatches = 64;  // of a surface
// Factor on the slack for second derivatives that rise between the places above the highest one
// sampled.
constexpr double Allowance = 1.5;

// Divides what lies between the breaks evenly, all in all into enough pieces.
std::vector<double> Divide(const TColStd_Array1OfReal& iBreaks, int iFewest) {
  // Rounds up, so the total may exceed what was asked: 3 spans and 8 pieces give 3 cuts each, 9
  // pieces and 10 parameters. There must be at least two breaks, or the division is by zero. Each
  // break is itself a parameter, so no piece reaches across one.
  const int spans = iBreaks.Length() - 1, cuts = (iFewest + spans - 1) / spans;
  std::vector<double> params;
  params.reserve(static_cast<std::size_t>(spans * cuts) + 1);
  params.push_back(iBreaks.First());
  for (int span = 0; span < spans; span++)
    for (int cut = 1; cut <= cuts; cut++)
      params.push_back(
          std::lerp(iBreaks(iBreaks.Lower() + span), iBreaks(iBreaks.Lower() + span + 1), static_cast<double>(cut) / cuts));
  return params;
}
// Spans may differ in length, and so do their pieces; pairing the longest with the largest bend
// covers every piece.
double LongestStep(const std::vector<double>& iParams) {
  double longest = 0;
  for (std::size_t i = 1; i < iParams.size(); i++) longest = std::max(longest, iParams[i] - iParams[i - 1]);
  return longest;
}

// Much faster than a cast.
template <class T, class Geometry>
bool IsA(const opencascade::handle<Geometry>& iGeometry) {
  // Matches the exact type and not derived ones, which is what permits the static casts after it.
  // A null handle matches nothing, so callers needn't test for it.
  return !iGeometry.IsNull() && iGeometry->DynamicType() == STANDARD_TYPE(T);
}

bool IsStraight(const GeomAdaptor_Curve& iCurve) {
  const GeomAbs_CurveType type = iCurve.GetType();
  // Two poles of degree 1 make a single segment, while more poles could form corners. The type is
  // tested first because the adaptor raises an exception when asked for the degree of, say, a
  // circle.
  return type == GeomAbs_Line ||
         ((type == GeomAbs_BSplineCurve || type == GeomAbs_BezierCurve) && iCurve.Degree() == 1 && iCurve.NbPoles() == 2);
}

bool IsRuled(const GeomAdaptor_Surface& iSurface) {
  switch (iSurface.GetType()) {
    case GeomAbs_Plane:
    case GeomAbs_Cylinder:
    case GeomAbs_Cone:
    case GeomAbs_SurfaceOfExtrusion:
      return true;
    case GeomAbs_BSplineSurface:
    case GeomAbs_BezierSurface:
      // One straight direction is enough, however much the other one bends.
      return (iSurface.UDegree() == 1 && iSurface.NbUPoles() == 2) || (iSurface.VDegree() == 1 && iSurface.NbVPoles() == 2);
    default:
      return false;
  }
}

ZorOutline FindOutline(const GeomAdaptor_Surface& iSurface) {
  ZorOutline outline;
  if (IsRuled(iSurface)) return outline;
  // Between these breaks the surface has derivatives of all orders, so the bound by the second
  // derivative applies to each piece. A corner at a knot would break it if it fell inside a piece.
  TColStd_Array1OfReal breaksU(1, iSurface.NbUIntervals(GeomAbs_CN) + 1), breaksV(1, iSurface.NbVIntervals(GeomAbs_CN) + 1);
  iSurface.UIntervals(breaksU, GeomAbs_CN);
  iSurface.VIntervals(breaksV, GeomAbs_CN);
  // More where it bends more: both directions then add the same to the slack.
  gp_Pnt middle;
  gp_Vec middleU, middleV, alongU, alongV, across;
  const double lengthU = breaksU.Last() - breaksU.First(), lengthV = breaksV.Last() - breaksV.First();
  // A single look at the middle decides only how the pieces are shared out; the slack itself rests
  // on the derivatives at all places.
  iSurface.D2(breaksU.First() + lengthU / 2, breaksV.First() + lengthV / 2, middle, middleU, middleV, alongU, alongV, across);
  const double riseU = alongU.Magnitude() * lengthU * lengthU, riseV = alongV.Magnitude() * lengthV * lengthV;
  // The slack of a direction goes with its rise divided by the square of its pieces. With about 64
  // patches in all, both are equal at 8 times the fourth root of the ratio: if riseU is 16 times
  // riseV, the share is 2, giving 16 pieces along U and 4 along V. Where a direction shows no bend
  // the ratio says nothing, and both get 8.
  const double share = riseU > 0 && riseV > 0 ? std::sqrt(std::sqrt(riseU / riseV)) : 1;
  // From 3 to 21 pieces, so that V also keeps at least 64 / 21 = 3.
  const int piecesU = std::clamp(static_cast<int>(std::lround(FewestPieces * share)), 3, FewestPatches / 3);
  const std::vector<double> paramsU = Divide(breaksU, piecesU), paramsV = Divide(breaksV, FewestPatches / piecesU);
  double bendU = 0, bendV = 0;
  for (const double u : paramsU)
    for (const double v : paramsV) {
      gp_Pnt point;
      gp_Vec firstU, firstV, secondU, secondV, mixed;
      iSurface.D2(u, v, point, firstU, firstV, secondU, secondV, mixed);
      outline.Places.push_back({FromEngine(point), {u, v}});
      bendU = std::max(bendU, secondU.Magnitude());
      bendV = std::max(bendV, secondV.Magnitude());
    }
  // V runs in the inner loop, so a row holds the places of one U.
  outline.RowLength = static_cast<int>(paramsV.size());
  const double stepU = LongestStep(paramsU), stepV = LongestStep(paramsV);
  // Interpolating along U and then along V stays within the hull of a patch's four corners, and
  // the errors of the two steps add up. That is why the mixed derivative doesn't enter.
  outline.Slack = Allowance * (stepU * stepU * bendU + stepV * stepV * bendV) / 8;
  return outline;
}

}  // namespace

ZorOutline ZorFindOutline(const ZorCurve* iCurve, const ZorMathInterval& iPart) {
  ZorOutline outline;
  const Handle(Geom_Curve) engineCurve = EngineCurveOf(iCurve);
  // A quick way out for plain lines. A trimmed line has another type and is recognised by
  // IsStraight, as the adaptor looks through the trimming.
  if (IsA<Geom_Line>(engineCurve)) return outline;
  TColStd_Array1OfReal breaks(1, 2);
  // Without an engine curve the whole part stays one span, cut into 8 pieces.
  breaks(1) = iPart.Low;
  breaks(2) = iPart.High;
  if (!engineCurve.IsNull()) {  // not one on a surface
    try {
      const GeomAdaptor_Curve curve(engineCurve, iPart.Low, iPart.High);
      if (IsStraight(curve)) return outline;
      // The old values needn't be kept: Intervals writes all the breaks, including both ends of
      // the part.
      breaks.Resize(1, curve.NbIntervals(GeomAbs_CN) + 1, false);
      curve.Intervals(breaks, GeomAbs_CN);
    } catch (const Standard_Failure& failure) {
      RaiseGeometryFailure("outline of a curve", failure);
    }
  }
  const std::vector<double> params = Divide(breaks, FewestPieces);
  outline.Places.reserve(params.size());
  double bend = 0;
  for (const double param : params) {
    const ZorCrvEvalLocal local = iCurve->Eval(iCurve->CreateParam(param), ZorCrvEvalCommand::EvalUpToSecondDerivative);
    outline.Places.push_back({local.Point, {param, 0}});
    bend = std::max(bend, local.Second.Norm());
  }
  outline.RowLength = static_cast<int>(params.size());
  const double step = LongestStep(params);
  // Step and second derivative refer to the same parameter, so its unit cancels and the slack is a
  // length in space.
  outline.Slack = Allowance * step * step * bend / 8;
  return outline;
}

// A spline doesn't leave the hull of its poles.
static ZorOutlineBall FindBallAround(std::span<const gp_Pnt> iPoles) {
  // The ball goes around the box of the poles: centre in its middle, radius half its diagonal.
  // Poles (0, 0, 0) and (6, 8, 0) give the centre (3, 4, 0) and radius 5. It needn't be the
  // smallest ball, but it takes one pass.
  ZorMathBox box;
  for (const gp_Pnt& pole : iPoles) box.AddInside(FromEngine(pole));
  const ZorMathVector half = (box.GetHigh() - box.GetLow()) / 2;
  return {box.GetLow() + half, half.Norm(), {}};
}

ZorOutlineBall ZorFindBall(const ZorCurve* iCurve) {
  const Handle(Geom_Curve) curve = EngineCurveOf(iCurve);
  // Holds the full circle, even if the curve's limits cover just an arc.
  if (IsA<Geom_Circle>(curve)) {
    const auto* const circle = static_cast<const Geom_Circle*>(curve.get());
    return {FromEngine(circle->Location()), circle->Radius(), FromEngine(circle->Circ().Axis().Direction())};
  }
  const auto* const spline = IsA<Geom_BSplineCurve>(curve) ? static_cast<const Geom_BSplineCurve*>(curve.get()) : nullptr;
  // Two poles mean a straight spline. The empty answer has radius -1, which tells it from a real
  // ball.
  if (!spline || spline->NbPoles() == 2) return {};
  // The span points into the spline's own array, which the handle above keeps alive during the
  // call.
  return FindBallAround({&spline->Poles().First(), static_cast<std::size_t>(spline->NbPoles())});
}

ZorOutlineBall ZorFindBall(const ZorSurface* iSurface) {
  const Handle(Geom_Surface) surface = EngineSurfaceOf(iSurface);
  if (IsA<Geom_BSplineSurface>(surface)) {
    const TColgp_Array2OfPnt& poles = static_cast<const Geom_BSplineSurface*>(surface.get())->Poles();
    // The poles lie in one block, so the grid can be read as a plain row; their order doesn't
    // matter to a box.
    return FindBallAround({&poles.Value(poles.LowerRow(), poles.LowerCol()), static_cast<std::size_t>(poles.Length())});
  }
  if (IsA<Geom_SphericalSurface>(surface)) {
    const auto* const sphere = static_cast<const Geom_SphericalSurface*>(surface.get());
    return {FromEngine(sphere->Location()), sphere->Radius(), {}};
  }
  if (IsA<Geom_ToroidalSurface>(surface)) {
    const auto* const torus = static_cast<const Geom_ToroidalSurface*>(surface.get());
    // The farthest points lie on the outer equator: radii 10 and 2 give 12.
    return {FromEngine(torus->Location()), torus->MajorRadius() + torus->MinorRadius(), {}};
  }
  return {};
}

ZorOutline ZorFindOutline(const ZorSurface* iSurface, const ZorSurLimits& iPart) {
  // A surface parameter is the engine's times the scale. With a scale of 2, limits 0 to 10 are
  // sampled from 0 to 5, and a place at 2.5 is answered as 5. The slack is measured in space and
  // stays as it is.
  const double scaleU = iSurface->GetScaleU(), scaleV = iSurface->GetScaleV();
  const ZorSurParam low = iPart.GetLow(), high = iPart.GetHigh();
  try {
    ZorOutline outline = FindOutline(
        GeomAdaptor_Surface(EngineSurfaceOf(iSurface), low.U / scaleU, high.U / scaleU, low.V / scaleV, high.V / scaleV));
    for (ZorOutline::Place& place : outline.Places) {
      place.Param.U *= scaleU;
      place.Param.V *= scaleV;
    }
    return outline;
  } catch (const Standard_Failure& failure) {
    RaiseGeometryFailure("outline of a surface", failure);
  }
}

bool ZorIsRuled(const ZorSurface* iSurface) { return IsRuled(GeomAdaptor_Surface(EngineSurfaceOf(iSurface))); }
