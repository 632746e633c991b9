/*
 * Finds boxes round parts of curves and surfaces. FindBox first asks for a spline hull: poles go
 * into a net, Refine cuts that into short pieces one direction at a time, and the box goes round
 * the resulting points, so it encloses the part but may be a little larger. Tori and surfaces of
 * revolution are solved coordinate by coordinate through FindRange, offsets and extrusions go back
 * to the box of what they are built on, and the engine's own bounding answers for the rest.
 */
#include "engine/ZorGeometryBox.h"

#include <BndLib_Add3dCurve.hxx>
#include <BndLib_AddSurface.hxx>
#include <GeomAdaptor_Curve.hxx>
#include <GeomAdaptor_Surface.hxx>
#include <GeomConvert.hxx>
#include <Geom_BSplineCurve.hxx>
#include <Geom_BSplineSurface.hxx>
#include <Geom_BezierCurve.hxx>
#include <Geom_BezierSurface.hxx>
#include <Geom_Line.hxx>
#include <Geom_OffsetSurface.hxx>
#include <Geom_SurfaceOfLinearExtrusion.hxx>
#include <Geom_SurfaceOfRevolution.hxx>
#include <Geom_ToroidalSurface.hxx>
#include <Geom_TrimmedCurve.hxx>
#include <algorithm>
#include <cmath>
#include <gp_Torus.hxx>
#include <vector>

#include "engine/ZorEngineAccess.h"
#include "math/ZorMathConstants.h"

// A spline lies within its control points. Those of short pieces lie close to it, so the part is cut into pieces, at its knots
// and between them, and the control points of each are found by blossoming: de Boor's scheme with a different parameter at each
// level. Points are homogeneous, (w x, w y, w z, w), which makes rational splines no different.
//
// What turns or shifts a curve does the same to its control points.

namespace {

// More pieces bring the control points closer to the shape and so tighten the box, at the cost of
// more points. Knots may already divide the part into as many or more.
constexpr std::size_t FewestPieces = 8;  // along a curved direction

// One parameter direction of a spline. The knots number the poles plus the degree plus one, which
// Refine relies on to find the rows of a span.
struct Direction {
  std::size_t Degree = 0;
  std::vector<double> Knots;  // each as often as it counts
  ZorMathInterval Part;
};

// Rows of control points, one after the other.
struct Net {
  // 4 for a curve, whose rows are single points; for a surface, 4 times the number of poles across
  // the direction being refined.
  std::size_t Width = 0;  // numbers in a row
  std::vector<double> Values;
};

// A Bezier curve is a spline with a single span from 0 to 1: degree 3 gives the knots 0 0 0 0 1 1
// 1 1. So it needs no path of its own later.
Direction MakeBezierDirection(int iDegree, const ZorMathInterval& iPart) {
  const auto degree = static_cast<std::size_t>(iDegree);
  Direction direction{degree, std::vector<double>(2 * (degree + 1), 0.0), iPart};
  std::fill(direction.Knots.begin() + iDegree + 1, direction.Knots.end(), 1.0);
  return direction;
}
Direction MakeDirection(int iDegree, const TColStd_Array1OfReal& iKnots, const ZorMathInterval& iPart) {
  return {static_cast<std::size_t>(iDegree), {iKnots.begin(), iKnots.end()}, iPart};
}

// Where a periodic spline has been opened, its part may have to go a turn back; one that runs over the opening becomes all of it.
ZorMathInterval MoveIntoRange(const ZorMathInterval& iPart, double iLow, double iHigh) {
  // Whole turns only, so that the part keeps its length. In a range of 0 to 10, a part from 23 to
  // 27 goes back by 20 to 3 to 7, while one from 8 to 12 stays, ends beyond 10 and gives 0 to 10.
  const double turn = (iHigh - iLow) * std::floor((iPart.Low - iLow) / (iHigh - iLow));
  const ZorMathInterval moved{iPart.Low - turn, iPart.High - turn};
  return moved.High <= iHigh ? moved : ZorMathInterval{iLow, iHigh};
}

// Answers the ends of the pieces, one more than there are pieces. No piece may run across a knot,
// as CutPiece works from the poles of one span. Repeated knots are passed over, since each must
// exceed the last end taken.
std::vector<double> FindPieces(const Direction& iDirection) {
  std::vector<double> ends{iDirection.Part.Low};
  for (const double knot : iDirection.Knots)
    if (knot > ends.back() && knot < iDirection.Part.High) ends.push_back(knot);
  // A part without length still gets two equal ends, and so one piece and a hull that isn't empty.
  if (iDirection.Part.High > ends.back() || ends.size() == 1) ends.push_back(iDirection.Part.High);
  const std::size_t spans = ends.size() - 1;
  // Rounded up, so that the total reaches the minimum: 3 spans get 3 cuts each, 9 pieces in all.
  // Degree 1 needs none, as straight spans can't come closer to their poles.
  const std::size_t cuts = iDirection.Degree > 1 ? (FewestPieces + spans - 1) / spans : 1;
  std::vector<double> pieces{ends.front()};
  for (std::size_t span = 0; span < spans; span++)
    for (std::size_t cut = 1; cut <= cuts; cut++)
      pieces.push_back(cut == cuts ? ends[span + 1]
                                   : std::lerp(ends[span], ends[span + 1], static_cast<double>(cut) / static_cast<double>(cuts)));
  return pieces;
}

// The rows of one piece's control points, from those of the span that holds it: first the low end goes into the place of the
// knots before the span, then the high end into that of those behind it.
void CutPiece(const Direction& iDirection, std::size_t iSpan, double iLow, double iHigh, std::size_t iWidth,
              std::vector<double>& ioRows) {
  // Works in place on degree + 1 rows. The square of x over 0 to 1 has the values 0, 0, 1; for the
  // piece from 0.5 to 0.75 the first loop makes them 0.25, 0.5, 1 and the second 0.25, 0.375,
  // 0.5625. The outer values are the curve's own at both ends.
  const std::size_t degree = iDirection.Degree;
  const double* const after = &iDirection.Knots[iSpan + 1];
  const auto mix = [&](std::size_t into, std::size_t other, double share) {
    double* const values = &ioRows[into * iWidth];
    const double* const others = &ioRows[other * iWidth];
    for (std::size_t i = 0; i < iWidth; i++) values[i] += share * (others[i] - values[i]);
  };
  // Rows go upwards, because each needs the next one as the level before left it. The knots on
  // either side of a span with length differ, so the division holds.
  for (std::size_t level = 1; level <= degree; level++)
    for (std::size_t row = 0; row + level <= degree; row++) {
      const double from = iDirection.Knots[iSpan - degree + row + level], to = after[row];
      mix(row, row + 1, (iLow - from) / (to - from));
    }
  // Downwards this time, as each row now needs the one before it from the last level. The knots
  // before the span are already replaced by the low end, which is why every share is measured from
  // there.
  for (std::size_t level = 1; level <= degree; level++)
    for (std::size_t row = degree; row >= level; row--) mix(row, row - 1, 1 - (iHigh - iLow) / (after[row - level] - iLow));
}

// The control points of every piece in place of the rows.
Net Refine(const Direction& iDirection, const Net& iNet) {
  // Each piece gives degree + 1 rows and shares its first with the one before, so 8 pieces of
  // degree 3 come to 25 rows.
  const std::size_t degree = iDirection.Degree, width = iNet.Width;
  const std::vector<double>& knots = iDirection.Knots;
  const std::vector<double> pieces = FindPieces(iDirection);
  Net refined{width, {}};
  refined.Values.reserve(pieces.size() * (degree + 1) * width);
  std::vector<double> rows;
  for (std::size_t piece = 0; piece + 1 < pieces.size(); piece++) {
    const double low = pieces[piece], high = pieces[piece + 1];
    // The span that holds the piece; the outer ones go on beyond the range.
    const auto above = std::upper_bound(knots.begin(), knots.end(), (low + high) / 2) - knots.begin();
    // The middle of the piece decides, since its ends may be knots themselves and belong to two
    // spans. The limits keep the rows from span - degree to span within the net.
    const std::size_t span = std::clamp(static_cast<std::size_t>(above), degree + 1, knots.size() - degree - 1) - 1;
    const auto first = iNet.Values.begin() + static_cast<std::ptrdiff_t>((span - degree) * width);
    rows.assign(first, first + static_cast<std::ptrdiff_t>((degree + 1) * width));
    CutPiece(iDirection, span, low, high, width, rows);
    // It begins where the one before it ends.
    refined.Values.insert(refined.Values.end(), rows.begin() + static_cast<std::ptrdiff_t>(piece == 0 ? 0 : width), rows.end());
  }
  return refined;
}

// The weight is multiplied in here and divided out in PointsOf. Between the two, each number may
// be mixed linearly on its own.
void Append(const gp_Pnt& iPole, double iWeight, Net& ioNet) {
  for (const double value : {iPole.X() * iWeight, iPole.Y() * iWeight, iPole.Z() * iWeight, iWeight})
    ioNet.Values.push_back(value);
}

// Reads four numbers at a time whatever the width of a row, so the points come in the order of the
// net. Weights must not be 0.
std::vector<gp_Pnt> PointsOf(const Net& iNet) {
  std::vector<gp_Pnt> points;
  for (std::size_t i = 0; i < iNet.Values.size(); i += 4) {
    const double* const value = &iNet.Values[i];
    points.emplace_back(value[0] / value[3], value[1] / value[3], value[2] / value[3]);
  }
  return points;
}

template <class Spline>
std::vector<gp_Pnt> FindHull(const Spline& iCurve, const Direction& iDirection) {
  Net net{4, {}};
  const bool isRational = iCurve.IsRational();
  for (int i = 1; i <= iCurve.NbPoles(); i++) Append(iCurve.Pole(i), isRational ? iCurve.Weight(i) : 1, net);
  return PointsOf(Refine(iDirection, net));
}

// Refines along u with whole rows of v poles as values, then swaps rows and columns and refines
// along v. For 4 by 5 poles of degrees 3 and 4 and 8 pieces each way, 4 rows of 20 numbers become
// 25, then 5 rows of 100, and at last 33 rows of 25 points.
template <class Spline>
std::vector<gp_Pnt> FindHull(const Spline& iSurface, const Direction& iU, const Direction& iV) {
  Net net{4 * static_cast<std::size_t>(iSurface.NbVPoles()), {}};
  // Opened periodic surfaces have weights of 0 when they are not rational.
  const bool isRational = iSurface.IsURational() || iSurface.IsVRational();
  // u must be the outer loop: a row of the net holds the poles of one u.
  for (int u = 1; u <= iSurface.NbUPoles(); u++)
    for (int v = 1; v <= iSurface.NbVPoles(); v++) Append(iSurface.Pole(u, v), isRational ? iSurface.Weight(u, v) : 1, net);
  const Net rows = Refine(iU, net);
  const std::size_t rowCount = rows.Values.size() / rows.Width;
  Net columns{4 * rowCount, std::vector<double>(rows.Values.size())};
  // The four numbers of a point move together; only the order of the points changes.
  for (std::size_t row = 0; row < rowCount; row++)
    for (std::size_t column = 0; column < rows.Width / 4; column++)
      std::copy_n(&rows.Values[row * rows.Width + 4 * column], 4, &columns.Values[column * columns.Width + 4 * row]);
  return PointsOf(Refine(iV, columns));
}

// Points around which the curve can't reach: none for a curve that is no spline.
std::vector<gp_Pnt> FindSplineHull(const Handle(Geom_Curve) & iCurve, const ZorMathInterval& iPart) {
  if (const auto bezier = Handle(Geom_BezierCurve)::DownCast(iCurve); !bezier.IsNull())
    return FindHull(*bezier, MakeBezierDirection(bezier->Degree(), iPart));
  auto spline = Handle(Geom_BSplineCurve)::DownCast(iCurve);
  if (spline.IsNull()) return {};
  if (!spline->IsPeriodic()) return FindHull(*spline, MakeDirection(spline->Degree(), spline->KnotSequence(), iPart));
  // Opening changes the spline in place, so it is done to a copy and the caller's curve stays
  // periodic. The knots and the range are read after it, as they must fit the new poles.
  spline = Handle(Geom_BSplineCurve)::DownCast(spline->Copy());
  spline->SetNotPeriodic();
  const ZorMathInterval part = MoveIntoRange(iPart, spline->FirstParameter(), spline->LastParameter());
  return FindHull(*spline, MakeDirection(spline->Degree(), spline->KnotSequence(), part));
}

// The same for any curve.
std::vector<gp_Pnt> FindHull(const Handle(Geom_Curve) & iCurve, const ZorMathInterval& iPart) {
  // Both ends span a straight part. Other curves that are no splines are turned into one over the
  // part alone, and its own range is then used, since its parameters need not be those of the
  // curve.
  if (iCurve->IsKind(STANDARD_TYPE(Geom_Line))) return {iCurve->Value(iPart.Low), iCurve->Value(iPart.High)};
  std::vector<gp_Pnt> hull = FindSplineHull(iCurve, iPart);
  if (!hull.empty()) return hull;
  const Handle(Geom_BSplineCurve) spline = GeomConvert::CurveToBSplineCurve(new Geom_TrimmedCurve(iCurve, iPart.Low, iPart.High));
  return FindSplineHull(spline, {spline->FirstParameter(), spline->LastParameter()});
}

std::vector<gp_Pnt> FindSplineHull(const Handle(Geom_Surface) & iSurface, const ZorMathInterval& iPartU,
                                   const ZorMathInterval& iPartV) {
  if (const auto bezier = Handle(Geom_BezierSurface)::DownCast(iSurface); !bezier.IsNull())
    return FindHull(*bezier, MakeBezierDirection(bezier->UDegree(), iPartU), MakeBezierDirection(bezier->VDegree(), iPartV));
  auto spline = Handle(Geom_BSplineSurface)::DownCast(iSurface);
  if (spline.IsNull()) return {};
  ZorMathInterval partU = iPartU, partV = iPartV;
  // Only a periodic direction has its part moved; in the other one it stays as given. Opening
  // leaves a direction alone that isn't periodic.
  if (spline->IsUPeriodic() || spline->IsVPeriodic()) {
    double lowU, highU, lowV, highV;
    spline->Bounds(lowU, highU, lowV, highV);
    if (spline->IsUPeriodic()) partU = MoveIntoRange(partU, lowU, highU);
    if (spline->IsVPeriodic()) partV = MoveIntoRange(partV, lowV, highV);
    spline = Handle(Geom_BSplineSurface)::DownCast(spline->Copy());
    spline->SetUNotPeriodic();
    spline->SetVNotPeriodic();
  }
  return FindHull(*spline, MakeDirection(spline->UDegree(), spline->UKnotSequence(), partU),
                  MakeDirection(spline->VDegree(), spline->VKnotSequence(), partV));
}

ZorMathBox BoxAround(const std::vector<gp_Pnt>& iPoints) {
  ZorMathBox box;
  for (const gp_Pnt& point : iPoints) box.AddInside(FromEngine(point));
  return box;
}

// The lowest and highest value of a cos(angle) + b sin(angle).
ZorMathInterval FindRange(double iA, double iB, const ZorMathInterval& iAngles) {
  // The sum is one wave, size * cos(angle - top), highest at top and lowest half a turn later. An
  // extreme counts only if the part passes it, otherwise the ends decide. With a = 1, b = 0 and
  // angles from 0 to 2, the top at 0 is passed and gives 1, but the bottom at pi isn't, so the
  // lowest is cos(2), about -0.42.
  const auto at = [&](double angle) { return iA * std::cos(angle) + iB * std::sin(angle); };
  const double top = std::atan2(iB, iA), size = std::hypot(iA, iB);
  // Moves the angle by whole turns to its first place at or after the low end, then looks whether
  // that is still within the part.
  const auto isPassed = [&](double angle) { return angle + Zor2PI * std::ceil((iAngles.Low - angle) / Zor2PI) <= iAngles.High; };
  return {isPassed(top + ZorPI) ? -size : std::min(at(iAngles.Low), at(iAngles.High)),
          isPassed(top) ? size : std::max(at(iAngles.Low), at(iAngles.High))};
}

// Works on each coordinate alone: `iFind` answers its lowest and highest value.
template <class Find>
ZorMathBox FindByCoordinate(const Find& iFind) {
  // Coordinates count from 1, as the engine's Coord does. The corners put together extremes that
  // may come from different points, which is all a box needs.
  const ZorMathInterval x = iFind(1), y = iFind(2), z = iFind(3);
  ZorMathBox box;
  box.AddInside(ZorMathPoint(x.Low, y.Low, z.Low));
  box.AddInside(ZorMathPoint(x.High, y.High, z.High));
  return box;
}

// In one coordinate, `out` is how far the direction from the centre to the tube points along the
// axis. For a fixed place round the tube the coordinate is linear in `out`, so its two extremes
// suffice. A whole torus with radii 10 and 2 round the z axis gives -12 to 12 in x, and 0 for
// `out` and thus -2 to 2 in z.
ZorMathBox FindTorusBox(const gp_Torus& iTorus, const ZorMathInterval& iPartU, const ZorMathInterval& iPartV) {
  const gp_Ax3& frame = iTorus.Position();
  return FindByCoordinate([&](int axis) {
    const ZorMathInterval outwards = FindRange(frame.XDirection().Coord(axis), frame.YDirection().Coord(axis), iPartU);
    // Starts inverted, so that the first value replaces both ends.
    ZorMathInterval range{ZorMathInfinite, -ZorMathInfinite};
    for (const double out : {outwards.Low, outwards.High}) {
      const double centre = frame.Location().Coord(axis) + out * iTorus.MajorRadius();
      const ZorMathInterval round = FindRange(out, frame.Direction().Coord(axis), iPartV);
      range.Low = std::min(range.Low, centre + iTorus.MinorRadius() * round.Low);
      range.High = std::max(range.High, centre + iTorus.MinorRadius() * round.High);
    }
    return range;
  });
}

// Each control point of the profile runs along an arc, and the box round all arcs holds the
// surface, because the turned hull encloses the turned profile at every angle. The offset splits
// into a part along the axis, which stays, and one across it, which turns as across * cos + turned
// * sin. A point on the axis has nothing across and stays put.
ZorMathBox FindTurnedBox(const gp_Ax1& iAxis, const std::vector<gp_Pnt>& iHull, const ZorMathInterval& iAngles) {
  const gp_Vec direction(iAxis.Direction());
  ZorMathBox box;
  for (const gp_Pnt& point : iHull) {
    const gp_Vec offset(iAxis.Location(), point), along = direction * offset.Dot(direction), across = offset - along;
    const gp_Vec turned = direction.Crossed(across);
    box.AddInside(FindByCoordinate([&](int axis) {
      const double centre = iAxis.Location().Coord(axis) + along.Coord(axis);
      const ZorMathInterval round = FindRange(across.Coord(axis), turned.Coord(axis), iAngles);
      return ZorMathInterval{centre + round.Low, centre + round.High};
    }));
  }
  return box;
}

ZorMathBox FindOffsetBox(const Geom_OffsetSurface& iSurface, const ZorMathInterval& iPartU, const ZorMathInterval& iPartV) {
  const Handle(Geom_Surface) simple = iSurface.Surface();
  // Some offsets are plain surfaces themselves, such as that of a cylinder, and get their box
  // directly. Otherwise no point lies further from the basis than the offset, whose sign tells
  // only the side.
  if (!simple.IsNull()) return FindBox(simple, iPartU, iPartV);
  ZorMathBox box = FindBox(iSurface.BasisSurface(), iPartU, iPartV);
  box.Inflate(std::abs(iSurface.Offset()));
  return box;
}

}  // namespace

// An empty hull means that the curve is no spline; the engine then bounds it, with no tolerance
// added.
ZorMathBox FindBox(const Handle(Geom_Curve) & iCurve, const ZorMathInterval& iPart) {
  if (const std::vector<gp_Pnt> hull = FindSplineHull(iCurve, iPart); !hull.empty()) return BoxAround(hull);
  Bnd_Box box;
  BndLib_Add3dCurve::Add(GeomAdaptor_Curve(iCurve), iPart.Low, iPart.High, 0, box);
  return FromEngine(box);
}

// The hull comes first because it answers for splines alone and is empty for all other kinds.
// Offsets may lead back here with another surface.
ZorMathBox FindBox(const Handle(Geom_Surface) & iSurface, const ZorMathInterval& iPartU, const ZorMathInterval& iPartV) {
  if (const std::vector<gp_Pnt> hull = FindSplineHull(iSurface, iPartU, iPartV); !hull.empty()) return BoxAround(hull);
  if (const auto torus = Handle(Geom_ToroidalSurface)::DownCast(iSurface); !torus.IsNull())
    return FindTorusBox(torus->Torus(), iPartU, iPartV);
  if (const auto offset = Handle(Geom_OffsetSurface)::DownCast(iSurface); !offset.IsNull())
    return FindOffsetBox(*offset, iPartU, iPartV);
  // On a surface of revolution u is the angle and v runs along the profile, so the parts change
  // places in this call.
  if (const auto turned = Handle(Geom_SurfaceOfRevolution)::DownCast(iSurface); !turned.IsNull())
    return FindTurnedBox(turned->Axis(), FindHull(turned->BasisCurve(), iPartV), iPartU);
  // Here u runs along the profile and v along the direction. Shifting the two opposite corners to
  // both heights is enough for a box along the axes: a profile from 0 to 1 in z, drawn up along z
  // from 2 to 5, reaches from 2 to 6.
  if (const auto extruded = Handle(Geom_SurfaceOfLinearExtrusion)::DownCast(iSurface); !extruded.IsNull()) {
    const ZorMathBox profile = FindBox(extruded->BasisCurve(), iPartU);
    ZorMathBox box;
    for (const double height : {iPartV.Low, iPartV.High})
      for (const ZorMathPoint& corner : {profile.GetLow(), profile.GetHigh()})
        box.AddInside(corner + FromEngine(extruded->Direction()) * height);
    return box;
  }
  Bnd_Box box;
  BndLib_AddSurface::Add(GeomAdaptor_Surface(iSurface), iPartU.Low, iPartU.High, iPartV.Low, iPartV.High, 0, box);
  return FromEngine(box);
}
