/*
 * Builds the leaning surfaces that hang from the edges of walls, along with the measurements of
 * edges and faces that this takes. HangStrip asks BorderAt for the wall's frame at both ends of an
 * edge, has LeanAt turn each frame into a normal and a ruling, and then chooses a plane, a cone or
 * a ruled spline by the shape of the edge's curve. Ends, normals and parameters in twos follow the
 * oriented edge, while curve parameters follow the curve, so reversed edges swap first and last. A
 * place without a usable frame gives an empty optional; an edge that can carry no strip throws
 * DraftFailure with that edge.
 */
#include "lean/DraftStrip.h"

#include <BRepAdaptor_Curve.hxx>
#include <BRepAdaptor_Surface.hxx>
#include <BRepBuilderAPI_MakeVertex.hxx>
#include <BRepExtrema_DistShapeShape.hxx>
#include <BRep_Builder.hxx>
#include <BRep_Tool.hxx>
#include <ElCLib.hxx>
#include <ElSLib.hxx>
#include <Geom2d_Line.hxx>
#include <GeomAPI_ProjectPointOnSurf.hxx>
#include <GeomLib.hxx>
#include <Geom_BSplineCurve.hxx>
#include <Geom_BSplineSurface.hxx>
#include <Geom_ConicalSurface.hxx>
#include <Geom_Ellipse.hxx>
#include <Geom_Plane.hxx>
#include <Geom_TrimmedCurve.hxx>
#include <TopExp.hxx>
#include <TopoDS.hxx>
#include <algorithm>
#include <gce_MakeCirc.hxx>

#include "round/CurvesThrough.h"

double DraftWay::LevelOf(const TopoDS_Vertex& iVertex) const { return LevelOf(BRep_Tool::Pnt(iVertex)); }

// An arc goes a little farther between the places looked at.
DraftWay::Span DraftWay::SpanOf(const TopoDS_Edge& iEdge) const {
  constexpr int steps = 8, turns = 3;
  constexpr double straight = 1e-12;
  const BRepAdaptor_Curve curve(iEdge);
  const double first = curve.FirstParameter(), step = (curve.LastParameter() - first) / steps;
  const auto findFarthest = [&](int iSign) {
    // With the sign -1 the lowest level becomes the greatest, so one search serves both ends of
    // the span: levels from 2 to 5 give -2 here, which the return turns back into 2.
    const auto levelAt = [&](double iAt) { return iSign * LevelOf(curve.Value(first + iAt * step)); };
    double farthest = -1e300, at = 0, way = 1;
    for (int k = 0; k <= steps; ++k)
      if (const double level = levelAt(k); level > farthest) {
        farthest = level;
        at = k;
      }
    for (int turn = 0; turn < turns; ++turn, way /= steps) {
      // Both neighbours must stay within 0 to 8, so a best sample at 0 moves to 1 in the first
      // turn. Nothing is lost by that, as the sample's own level is already in farthest, which can
      // only grow.
      at = std::clamp(at, way, steps - way);
      const double before = levelAt(at - way), behind = levelAt(at + way), bend = 2 * levelAt(at) - before - behind;
      // The bend is positive only where the levels arch upwards. Straight and hollow places stop
      // here, and so does a NaN, since the comparison is negated; the division below thus never
      // meets a zero.
      if (!(bend > straight)) break;
      // This is the top of the parabola through three levels. With 0, 3 and 2 the bend is 4 and
      // the step (2 - 0) / 8 = 0.25 of the way. The next turn looks with an eighth of that way.
      at += std::clamp((behind - before) / (2 * bend), -1., 1.) * way;
      farthest = std::max(farthest, levelAt(at));
    }
    return iSign * farthest;
  };
  return {findFarthest(-1), findFarthest(1)};
}

// Both the tangent and the pull must be unit vectors. The height is then the sine of the angle
// between them, and the normal is put together from two unit vectors across the tangent so that
// its product with the pull is exactly Sine.
std::optional<DraftWay::Lean> DraftWay::LeanAt(const gp_Vec& iTangent, const gp_Vec& iWallNormal) const {
  const gp_Vec up = Pull - iTangent * (Pull * iTangent);
  const double height = up.Magnitude();
  // At a height of Sine the share would reach 1, and beyond that the root below would have a
  // negative argument. A level tangent has the height 1 and the share Sine.
  if (height <= Sine + 1e-6) return {};
  const gp_Vec rise = up / height, side = iTangent ^ rise;
  const double share = Sine / height, rest = std::sqrt(1 - share * share);
  Lean lean;
  // Two skins through the tangent have this angle; the sign of the side part takes the one whose
  // normal turns to the same side as the wall's.
  lean.Normal = side * (side * iWallNormal > 0 ? rest : -rest) + rise * share;
  // What remains of Along without its part across the skin is the steepest line within it. It has
  // the length Cosine before it is normalized.
  lean.Ruling = (Along - lean.Normal * (Along * lean.Normal)).Normalized();
  return lean;
}

double FindRise(const TopoDS_Face& iFace, const gp_Vec& iDirection) {
  double rise = 0;
  int count = 0;
  VisitBorders(iFace, [&](const WallBorder& iBorder) {
    rise += iBorder.Normal * iDirection;
    ++count;
  });
  // The places count alike, however long their edges are, so this is no mean over the area.
  return count > 0 ? rise / count : 0;
}

// This is a plain distance test against whatever shape is given, be it a face or a compound of
// edges. A measurement that fails counts as not lying there.
bool LiesOnNeutral(const gp_Pnt& iPoint, const TopoDS_Shape& iNeutral) {
  constexpr double reach = 1e-3;
  const BRepExtrema_DistShapeShape distance(BRepBuilderAPI_MakeVertex(iPoint).Vertex(), iNeutral);
  return distance.IsDone() && distance.Value() < reach;
}

// The engine makes the image of an edge on a plane anew each time that it is asked for.
static std::optional<WallBorder> BorderOnPlane(const TopoDS_Edge& iEdge, const TopoDS_Face& iFace, const gp_Pln& iPlane,
                                               double iRatio) {
  const BRepAdaptor_Curve curve(iEdge);
  const double first = curve.FirstParameter(), last = curve.LastParameter();
  const bool isReversed = iEdge.Orientation() == TopAbs_REVERSED;
  WallBorder border;
  // The ratio runs along the oriented edge. On a reversed edge with parameters 2 to 6, the ratio
  // 0.25 becomes 0.75 and the parameter 5. The tangent is turned round to match further down.
  curve.D1(first + (isReversed ? 1 - iRatio : iRatio) * (last - first), border.Point, border.Tangent);
  if (border.Tangent.Magnitude() < 1e-12) return {};
  border.Tangent.Normalize();
  if (isReversed) border.Tangent.Reverse();
  double u, v;
  ElSLib::Parameters(iPlane, border.Point, u, v);
  border.Params = {u, v};
  // The product of the axes is used instead of the plane's main direction, because in a
  // left-handed frame the two are opposite, and faces are oriented by the u and v directions.
  border.Normal = gp_Vec(iPlane.XAxis().Direction()) ^ gp_Vec(iPlane.YAxis().Direction());
  if (iFace.Orientation() == TopAbs_REVERSED) border.Normal.Reverse();
  // Normal and tangent are unit vectors across each other, so this is one too. It points to the
  // left of the edge, which is into the face.
  border.Inward = border.Normal ^ border.Tangent;
  return border;
}

std::optional<WallBorder> BorderAt(const TopoDS_Edge& iEdge, const TopoDS_Face& iFace, double iRatio) {
  // Planes need no stored image of the edge, as the parameters come from projecting the point.
  // TakeLineOfWall relies on this when it removes the image on the plane.
  if (const auto plane = Handle(Geom_Plane)::DownCast(BRep_Tool::Surface(iFace)); !plane.IsNull())
    return BRep_Tool::Degenerated(iEdge) ? std::nullopt : BorderOnPlane(iEdge, iFace, plane->Pln(), iRatio);
  double first, last;
  const Handle(Geom2d_Curve) image = BRep_Tool::CurveOnSurface(iEdge, iFace, first, last);
  if (image.IsNull() || BRep_Tool::Degenerated(iEdge)) return {};
  const bool isReversed = iEdge.Orientation() == TopAbs_REVERSED;
  const double param = first + (isReversed ? 1 - iRatio : iRatio) * (last - first);
  WallBorder border;
  BRepAdaptor_Curve(iEdge).D1(param, border.Point, border.Tangent);
  if (border.Tangent.Magnitude() < 1e-12) return {};
  border.Tangent.Normalize();
  if (isReversed) border.Tangent.Reverse();
  // The same parameter goes into the curve in space and into its image on the face, so the edge
  // must have both running alike.
  border.Params = image->Value(param);
  gp_Pnt point;
  gp_Vec u, v;
  BRepAdaptor_Surface(iFace, false).D1(border.Params.X(), border.Params.Y(), point, u, v);
  border.Normal = u ^ v;
  const double area = border.Normal.Magnitude();
  // The first test is relative: it finds derivatives that are nearly parallel, or where one
  // vanishes, whatever the scale of the parameters. Written as a negation it also holds for a NaN.
  if (!(area > 1e-9 * u.Magnitude() * v.Magnitude()) || area < 1e-14) {
    if (iRatio > 0 && iRatio < 1) return {};
    // At the tip of a cone, or the pole of a ball, the edge tells how the face lies, from a little further on.
    constexpr double beside = 1e-3;
    // These ratios, 0.999 and 0.998 at the far end, lie inside the edge, where a failing normal
    // returns above. So the recursion goes one level deep and no further.
    const auto next = BorderAt(iEdge, iFace, iRatio > 0 ? 1 - beside : beside),
               second = BorderAt(iEdge, iFace, iRatio > 0 ? 1 - 2 * beside : 2 * beside);
    if (!next || !second) return {};
    // The normal is carried on in a straight line: from the values at two steps and one step away,
    // twice the nearer less the farther gives that at the end. Both already follow the face's
    // orientation.
    border.Normal = (next->Normal * 2 - second->Normal).Normalized();
    border.Inward = border.Normal ^ border.Tangent;
    return border;
  }
  // Dividing by the negative length normalizes and turns the normal in one go.
  border.Normal /= iFace.Orientation() == TopAbs_REVERSED ? -area : area;
  border.Inward = border.Normal ^ border.Tangent;
  return border;
}

// The difference of two unit normals is about their angle in radians while that is small; at a
// right angle it is 1.41. A border missing on either face counts as not smooth.
bool IsSmooth(const TopoDS_Edge& iEdge, const TopoDS_Face& iFace, const TopoDS_Face& iOther, double iMost) {
  const auto normal = BorderAt(iEdge, iFace, 0.5), other = BorderAt(iEdge, iOther, 0.5);
  return normal && other && (normal->Normal - other->Normal).Magnitude() < iMost;
}

// A plane has one normal for all places. Elsewhere the order of the surface's parameters decides
// which way the product points, so it is turned towards the pull, as the normals from LeanAt are.
gp_Vec DraftStrip::NormalAt(const gp_Pnt2d& iParams, const gp_Vec& iPull) const {
  if (IsPlane) return Normal[0];
  gp_Pnt point;
  gp_Vec u, v;
  Surface->D1(iParams.X(), IsCone ? 0 : iParams.Y(), point, u, v);  // a cone has one at its apex too
  const gp_Vec normal = (u ^ v).Normalized();
  return normal * iPull > 0 ? normal : -normal;
}

// Solves for the vector whose products with both directions are the given lengths. For a cosine of
// 0.5 and both lengths 1, each factor is 0.5 / 0.75 = 2/3, and the product with either is 2/3 +
// 1/3 = 1. The directions must not be parallel, or the square is 0.
gp_Vec CombineWays(const gp_Vec& iFirst, double iAlongFirst, const gp_Vec& iSecond, double iAlongSecond) {
  const double cosine = iFirst * iSecond, square = 1 - cosine * cosine;
  return iFirst * ((iAlongFirst - cosine * iAlongSecond) / square) + iSecond * ((iAlongSecond - cosine * iAlongFirst) / square);
}

bool IsPlane(const Handle(Geom_Surface) & iSurface) { return iSurface.IsNull() || iSurface->IsKind(STANDARD_TYPE(Geom_Plane)); }

// The handle must hold a Geom_Plane, as the cast is used at once. That is stricter than IsPlane,
// which says yes to a null handle too.
gp_Pnt2d ParamsOnPlane(const Handle(Geom_Surface) & iPlane, const gp_Pnt& iPoint) {
  double u, v;
  ElSLib::Parameters(Handle(Geom_Plane)::DownCast(iPlane)->Pln(), iPoint, u, v);
  return {u, v};
}

namespace {

// However loose an edge is, no more than 1e-4 is allowed for: a tolerance of 0.01 counts as 1e-4,
// and an exact edge still gets the least value.
double ToleranceOf(const BRepAdaptor_Curve& iCurve, double iLeast) { return std::clamp(iCurve.Tolerance(), iLeast, 1e-4); }

bool IsStraight(const BRepAdaptor_Curve& iCurve) {
  if (iCurve.GetType() == GeomAbs_Line) return true;
  constexpr int steps = 16;
  const double first = iCurve.FirstParameter(), last = iCurve.LastParameter();
  const gp_Pnt start = iCurve.Value(first);
  const gp_Vec chord(start, iCurve.Value(last));
  // A closed edge begins where it ends and has no chord to measure against, so it isn't straight.
  if (chord.Magnitude() < 1e-9) return false;
  for (int k = 1; k < steps; ++k) {
    const gp_Vec to(start, iCurve.Value(first + (last - first) * k / steps));
    // The product divided by the chord's length is the distance of the point from the line through
    // both ends.
    if ((to ^ chord).Magnitude() / chord.Magnitude() >= ToleranceOf(iCurve, 1e-8)) return false;
  }
  return true;
}

std::optional<gp_Circ> FindLevelCircle(const BRepAdaptor_Curve& iCurve, const gp_Vec& iPull) {
  if (iCurve.GetType() == GeomAbs_Circle) {
    const gp_Circ circle = iCurve.Circle();
    if (std::abs(std::abs(gp_Vec(circle.Axis().Direction()) * iPull) - 1) < 1e-12) return circle;
    return {};
  }
  const double first = iCurve.FirstParameter(), last = iCurve.LastParameter();
  // The last point is left out on purpose: on a closed curve it would be the first one again, and
  // no circle would follow from the three.
  const gp_Pnt points[] = {iCurve.Value(first), iCurve.Value(first + (last - first) / 3),
                           iCurve.Value(first + (last - first) * 2 / 3)};
  const gp_Vec normal = gp_Vec(points[0], points[1]) ^ gp_Vec(points[0], points[2]);
  if (normal.Magnitude() < 1e-12 || std::abs(std::abs(normal.Normalized() * iPull) - 1) > 1e-10) return {};
  const gce_MakeCirc make(points[0], points[1], points[2]);
  if (!make.IsDone()) return {};
  const gp_Pnt centre = make.Value().Location();
  // The axis is set exactly along the pull, on the side from which the curve turns in the positive
  // sense, and angle 0 is put at the curve's start.
  const gp_Circ circle(gp_Ax2(centre, normal * iPull > 0 ? gp_Dir(iPull) : gp_Dir(-iPull), gp_Dir(gp_Vec(centre, points[0]))),
                       make.Value().Radius());
  constexpr int steps = 40;
  for (int k = 0; k <= steps; ++k)
    if (circle.Distance(iCurve.Value(first + k * (last - first) / steps)) > ToleranceOf(iCurve, 5e-8)) return {};
  return circle;
}

// Round a cone whose parameter 0 lies on the circle's own, a spline runs at its own pace.
Handle(Geom2d_Curve) ImageOnCone(const BRepAdaptor_Curve& iCurve, const gp_Circ& iCircle, double iSense) {
  // The parameter of a circle is its angle, so a straight line at height 0 is the exact image. The
  // sense is -1 where the cone's axis is opposite to the circle's.
  if (iCurve.GetType() == GeomAbs_Circle) return new Geom2d_Line(gp_Pnt2d(0, 0), gp_Dir2d(iSense, 0));
  constexpr int steps = 200;
  const double first = iCurve.FirstParameter(), last = iCurve.LastParameter();
  std::vector<gp_Pnt2d> turns;
  for (int k = 0; k <= steps; ++k) {
    const double turn = iSense * ElCLib::Parameter(iCircle, iCurve.Value(first + k * (last - first) / steps));
    const double before = k ? turns.back().X() : turn;
    // Angles jump at a full turn, so each is put nearest to the one before: after 6.2, an angle of
    // 0.1 becomes 6.2 + 0.183 = 6.383. The image stays continuous as long as steps are below half
    // a turn.
    turns.emplace_back(before + std::remainder(turn - before, 2 * M_PI), 0);
  }
  return CurveThrough(turns, first, last);
}

// The edge's curve as a cubic or higher spline with the edge's parameters.
Handle(Geom_BSplineCurve) SplineOf(const TopoDS_Edge& iEdge) {
  const BRepAdaptor_Curve curve(iEdge);
  const double first = curve.FirstParameter(), last = curve.LastParameter();
  double from, to;
  Handle(Geom_BSplineCurve) spline = Handle(Geom_BSplineCurve)::DownCast(BRep_Tool::Curve(iEdge, from, to));
  if (!spline.IsNull() && !spline->IsRational()) {
    // Segment and IncreaseDegree change the spline in place, and the edge still uses the original.
    // Rational splines take the fitting below, since RuledSkin passes on poles without weights.
    spline = Handle(Geom_BSplineCurve)::DownCast(spline->Copy());
    spline->Segment(first, last);
    if (spline->Degree() < 3) spline->IncreaseDegree(3);
    if (std::abs(spline->FirstParameter() - first) < 1e-9 * (last - first)) return spline;  // else it had a period
  }
  const FittedSpline fitted = FitSpline([&](double iParam) { return curve.Value(iParam); }, first, last);
  if (fitted.Gap > 1e-5) throw DraftFailure{"an edge is too wild for a strip", iEdge};
  return fitted.Curve;
}

// The skin from the upper curve along rulings that have its knots.
Handle(Geom_BoundedSurface)
    RuledSkin(const Handle(Geom_BSplineCurve) & iUpper, const TColgp_Array1OfPnt& iRulings, double iLength) {
  // Both rows of poles share the knots and the degree of the upper curve, so there must be one
  // ruling for each of its poles. Across, the skin is linear from 0 to iLength, with 0 on the
  // edge.
  const int count = iUpper->NbPoles();
  TColgp_Array2OfPnt poles(1, count, 1, 2);
  for (int k = 1; k <= count; ++k) {
    poles(k, 1) = iUpper->Pole(k);
    poles(k, 2) = iUpper->Pole(k).XYZ() + iRulings(k).XYZ() * iLength;
  }
  TColStd_Array1OfReal knots(1, 2);
  knots(1) = 0;
  knots(2) = iLength;
  TColStd_Array1OfInteger multiplicities(1, 2);
  multiplicities.Init(2);
  return new Geom_BSplineSurface(poles, iUpper->Knots(), knots, iUpper->Multiplicities(), multiplicities, iUpper->Degree(), 1);
}

// The upper side of a ruled spline must be the edge itself: with a near copy the engine finds a second line beside it, and the
// cell behind the strip stays open. So the edge's own poles are kept, and knots added until the rulings between them are right.
// Where a rim comes near to a reflect line they turn ever quicker, and nothing serves.
struct Ruled {
  Handle(Geom_BSplineCurve) Upper;
  // The poles of a spline of directions over the knots of Upper, held as points because the spline
  // class takes those.
  TColgp_Array1OfPnt Rulings;
};
template <class RulingAt>
Ruled FitRulings(const Handle(Geom_BSplineCurve) & iUpper, const RulingAt& iRulingAt, double iLength, const TopoDS_Edge& iEdge) {
  constexpr double steadiness = 2e-5;  // of the normals, in radians
  constexpr int mostTurns = 6;
  const int mostPoles = std::max(2 * iUpper->NbPoles() + 30, 110);
  const Handle(Geom_BSplineCurve) upper = Handle(Geom_BSplineCurve)::DownCast(iUpper->Copy());
  // The rulings follow the edge's tangents, which are less smooth at its knots than the edge itself.
  for (int knot = 2; knot < upper->NbKnots(); ++knot)
    if (const int order = upper->Multiplicity(knot); upper->Degree() - order <= 2)
      upper->IncreaseMultiplicity(knot, std::min(order + 1, upper->Degree()));
  // Each turn interpolates the rulings on the present knots, compares them with the true ones at
  // eight places in each span, and halves the spans that are too far off.
  for (int turn = 0;; ++turn) {
    const int count = upper->NbPoles();
    TColgp_Array1OfPnt rulings(1, count);
    if (!InterpolateSpline(
            *upper, [&](double iParam) { return gp_Pnt(iRulingAt(iParam).XYZ()); }, rulings))
      throw DraftFailure{"an edge is too wild for a strip", iEdge};
    const Handle(Geom_BSplineCurve) lean =
        new Geom_BSplineCurve(rulings, upper->Knots(), upper->Multiplicities(), upper->Degree());
    std::vector<double> more;
    double worst = 0;
    for (int knot = 1; knot < upper->NbKnots(); ++knot) {
      const double from = upper->Knot(knot), to = upper->Knot(knot + 1);
      const double chord = upper->Value(from).Distance(upper->Value(to));
      double gap = 0;
      for (int k = 0; k < 8; ++k) {
        const double param = from + (k + 0.5) / 8 * (to - from);
        gap = std::max(gap, gp_Vec(lean->Value(param).XYZ() - iRulingAt(param).XYZ()).Magnitude());
      }
      worst = std::max(worst, gap);
      // An error of the ruling shifts the lower rim by that times the length, which over the chord
      // turns the normal. For a chord of 10 and a length of 5, it may be 2e-5 * 10 / 5 = 4e-5.
      if (chord > 1e-4 && gap > std::max(1e-9, steadiness * chord / iLength)) more.push_back((from + to) / 2);
    }
    if (more.empty() || turn == mostTurns || count > mostPoles) {
      // When the turns run out, a rest of up to 1e-4 is still accepted. Too many poles fail in any
      // case.
      if (worst > 1e-4 || count > mostPoles) throw DraftFailure{"an edge is too wild for a strip", iEdge};
      return {upper, rulings};
    }
    // Inserting a knot adds a pole without changing the curve, so the upper side remains the edge
    // itself.
    for (const double knot : more) upper->InsertKnot(knot, 1, 1e-12, false);
  }
}

void MakeSplineStrip(const DraftWay& iWay, const TopoDS_Face& iWall, double iLength, DraftStrip& ioStrip) {
  const TopoDS_Edge& edge = ioStrip.Edge;
  const bool isReversed = edge.Orientation() == TopAbs_REVERSED;
  const BRepAdaptor_Curve curve(edge);
  const double first = curve.FirstParameter(), last = curve.LastParameter();
  // Takes a parameter of the curve, while BorderAt wants a ratio along the oriented edge. On
  // reversed edges the ratio is turned here and again there, so both mean the same point.
  const auto rulingAt = [&](double iParam) {
    const double ratio = std::clamp((iParam - first) / (last - first), 0., 1.);
    const std::optional<WallBorder> border = BorderAt(edge, iWall, isReversed ? 1 - ratio : ratio);
    const auto lean = border ? iWay.LeanAt(border->Tangent, border->Normal) : std::nullopt;
    if (!lean) throw DraftFailure{"an edge runs too steeply", edge};
    return lean->Ruling;
  };
  const Ruled ruled = FitRulings(SplineOf(edge), rulingAt, iLength, edge);
  Handle(Geom_BoundedSurface) skin = RuledSkin(ruled.Upper, ruled.Rulings, iLength);
  double shift = 0;
  // A closed edge has one vertex for both ends and therefore no corner to reach.
  if (!ioStrip.Ends[0].IsSame(ioStrip.Ends[1])) {  // a sharp corner may need the skin beyond the edge's ends
    const gp_Pnt start = skin->Value(first, 0);
    for (const bool isAfter : {true, false}) GeomLib::ExtendSurfByLength(skin, 5 * iLength * iWay.Sine, 1, true, isAfter);
    double u0, u1, v0, v1;
    skin->Bounds(u0, u1, v0, v1);
    // Prolonging the skin may move its parameters, so the old start is looked up again. The image
    // below can only be moved along as a whole, which the test of the distance makes sure is
    // enough.
    GeomAPI_ProjectPointOnSurf foot(start, skin, u0, u1, v0, v1);
    if (foot.NbPoints() == 0) throw DraftFailure{"a strip can't be prolonged", edge};
    double u, v;
    foot.LowerDistanceParameters(u, v);
    if (std::abs(u - first) > 1e-6 * (last - first)) shift = u - first;
    if (skin->Value(first + shift, 0).Distance(start) > 1e-6) throw DraftFailure{"a strip can't be prolonged", edge};
  }
  ioStrip.Surface = skin;
  ioStrip.Image = new Geom2d_Line(gp_Pnt2d(shift, 0), gp_Dir2d(1, 0));
  ioStrip.Params[0] = gp_Pnt2d(shift + (isReversed ? last : first), 0);
  ioStrip.Params[1] = gp_Pnt2d(shift + (isReversed ? first : last), 0);
}

}  // namespace

void TakeLineOfWall(const TopoDS_Edge& ioEdge, const TopoDS_Face& iWall, const TopoDS_Face& iPlane) {
  constexpr int many = 40, steps = 50;
  double first, last;
  const Handle(Geom_BSplineCurve) old = Handle(Geom_BSplineCurve)::DownCast(BRep_Tool::Curve(ioEdge, first, last));
  // Only splines with more than 40 poles are worth replacing, and only beside a plane, where the
  // image can be dropped.
  if (old.IsNull() || old->NbPoles() <= many || !IsPlane(BRep_Tool::Surface(iPlane))) return;
  const Handle(Geom2d_Curve) image = BRep_Tool::CurveOnSurface(ioEdge, iWall, first, last);
  if (image.IsNull()) return;
  const gp_Pnt2d from = image->Value(first), to = image->Value(last);
  // The candidate is the wall's line at the mean height of the image's ends. Whether the edge
  // really follows it is measured at 51 places before anything is changed.
  Handle(Geom_Curve) line = BRep_Tool::Surface(iWall)->VIso((from.Y() + to.Y()) / 2);
  if (const auto trimmed = Handle(Geom_TrimmedCurve)::DownCast(line); !trimmed.IsNull()) line = trimmed->BasisCurve();
  const Handle(Geom_BSplineCurve) spline = Handle(Geom_BSplineCurve)::DownCast(line);
  if (spline.IsNull() ? !line->IsKind(STANDARD_TYPE(Geom_Ellipse)) : spline->NbPoles() > old->NbPoles() / 2) return;
  const double tolerance = std::clamp(BRep_Tool::Tolerance(ioEdge), 1e-6, 1e-4);
  for (int k = 0; k <= steps; ++k) {
    const double param = first + k * (last - first) / steps;
    if (old->Value(param).Distance(line->Value(image->Value(param).X())) > 2 * tolerance) return;
  }
  gp_Pnt2d start(0, from.Y());
  double low = from.X(), high = to.X();
  const bool isReversed = low > high;
  // The wall's parameter may fall along the edge. Then the line is reversed: with parameters 0 to
  // 10 and an edge from 7 to 3, the new range is 3 to 7, and the image runs as 10 - t, which is 7
  // and 3 again.
  if (isReversed) {
    start.SetX(line->FirstParameter() + line->LastParameter());
    low = line->ReversedParameter(low);
    high = line->ReversedParameter(high);
    line = line->Reversed();
  }
  const BRep_Builder make;
  make.UpdateEdge(ioEdge, line, 3 * tolerance);
  make.UpdateEdge(ioEdge, new Geom2d_Line(start, gp_Dir2d(isReversed ? -1 : 1, 0)), iWall, 3 * tolerance);
  // An empty curve removes the old image, which belongs to the former parameters.
  make.UpdateEdge(ioEdge, Handle(Geom2d_Curve)(), iPlane, 3 * tolerance);
  // The range goes last, so that it applies to the new curve and the new image alike. The vertices
  // then have to be at least as tolerant as the edge.
  make.Range(ioEdge, low, high);
  for (const TopoDS_Vertex& end : {TopExp::FirstVertex(ioEdge), TopExp::LastVertex(ioEdge)})
    make.UpdateVertex(end, 3 * tolerance);
}

DraftStrip HangStrip(const DraftWay& iWay, const TopoDS_Edge& iEdge, const TopoDS_Face& iWall, double iLength) {
  DraftStrip strip;
  strip.Edge = iEdge;
  strip.Ends[0] = TopExp::FirstVertex(iEdge, true);
  strip.Ends[1] = TopExp::LastVertex(iEdge, true);
  // End 0 is the ratio 0 and end 1 the ratio 1. For lines and level circles these two tests are
  // enough, since the angle to the pull is the same all along; splines are tested again at each
  // sample.
  for (const int end : {0, 1}) {
    const std::optional<WallBorder> border = BorderAt(iEdge, iWall, end);
    const auto lean = border ? iWay.LeanAt(border->Tangent, border->Normal) : std::nullopt;
    if (!lean) throw DraftFailure{"an edge runs too steeply", iEdge};
    strip.Normal[end] = lean->Normal;
    strip.Ruling[end] = lean->Ruling;
    strip.Tangent[end] = border->Tangent;
  }
  const bool isReversed = iEdge.Orientation() == TopAbs_REVERSED;
  const BRepAdaptor_Curve curve(iEdge);
  const double first = curve.FirstParameter(), last = curve.LastParameter();
  if (IsStraight(curve)) {
    // The plane starts at the strip's first end with its first axis along the edge, so the ends
    // come to lie near (0, 0) and (length, 0).
    strip.Surface =
        new Geom_Plane(gp_Ax3(curve.Value(isReversed ? last : first), gp_Dir(strip.Normal[0]), gp_Dir(strip.Tangent[0])));
    strip.IsPlane = true;
    for (const int end : {0, 1}) strip.Params[end] = ParamsOnPlane(strip.Surface, BRep_Tool::Pnt(strip.Ends[end]));
  } else if (const std::optional<gp_Circ> circle = FindLevelCircle(curve, iWay.Pull)) {
    const gp_Vec outwards(circle->Location(), curve.Value(first));
    // The curve's first point is end 1 of a reversed edge, so its ruling must be taken from there.
    // A ruling that leads away from the axis widens the cone along Along, which needs a positive
    // angle.
    const double angle = strip.Ruling[isReversed ? 1 : 0] * outwards > 0 ? iWay.Angle : -iWay.Angle;
    strip.Surface = new Geom_ConicalSurface(gp_Ax3(circle->Location(), gp_Dir(iWay.Along), circle->XAxis().Direction()), angle,
                                            circle->Radius());
    strip.Image = ImageOnCone(curve, *circle, gp_Vec(circle->Axis().Direction()) * iWay.Along > 0 ? 1 : -1);
    strip.IsCone = true;
    strip.Params[0] = strip.Image->Value(isReversed ? last : first);
    strip.Params[1] = strip.Image->Value(isReversed ? first : last);
  } else {
    MakeSplineStrip(iWay, iWall, iLength, strip);
  }
  return strip;
}
