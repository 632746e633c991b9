/*
 * Tells whether the engine's mesher copes with a face by trying it on a copy. To save time,
 * FindNarrowPart draws the edges as short chains of points and keeps the loops that come near
 * others or themselves, so that CanBeMeshed can try that part alone; MayBordersTouch uses the same
 * search without any mesh. TurnPlaneForMesh changes the face it is given: it turns the axes of a
 * plane once a copy has shown that this helps.
 */
#include "judge/MeshCheck.h"

#include <BRepAdaptor_Curve.hxx>
#include <BRepAdaptor_Surface.hxx>
#include <BRepBuilderAPI_Copy.hxx>
#include <BRepMesh_IncrementalMesh.hxx>
#include <BRep_Builder.hxx>
#include <BRep_Tool.hxx>
#include <Geom2d_Curve.hxx>
#include <Geom_Plane.hxx>
#include <Poly_Triangulation.hxx>
#include <Standard_Failure.hxx>
#include <TopExp.hxx>
#include <TopExp_Explorer.hxx>
#include <TopTools_MapOfShape.hxx>
#include <TopoDS.hxx>
#include <TopoDS_Iterator.hxx>
#include <TopoDS_Vertex.hxx>
#include <TopoDS_Wire.hxx>
#include <algorithm>
#include <array>
#include <cmath>
#include <vector>

#include "engine/ZorShapeParts.h"
#include "judge/KnownFaces.h"

namespace {

// An edge as a chain of points with the box around them. Points run from Ends[0] to Ends[1], which
// IsBeside needs to find the place of a common end; the box starts inside out, so that the first
// point sets both its corners.
struct DrawnEdge {
  TopoDS_Vertex Ends[2];
  std::vector<gp_XYZ> Points;
  gp_XYZ Low{1e300, 1e300, 1e300}, High{-1e300, -1e300, -1e300};
  int Loop = 0;
  bool IsOld = false;
};

DrawnEdge Draw(const TopoDS_Edge& iEdge) {
  DrawnEdge drawn;
  TopExp::Vertices(iEdge, drawn.Ends[0], drawn.Ends[1]);
  const BRepAdaptor_Curve curve(iEdge);
  const int pieces = curve.GetType() == GeomAbs_Line ? 1 : 8;
  const double from = curve.FirstParameter(), step = (curve.LastParameter() - from) / pieces;
  for (int i = 0; i <= pieces; ++i) {
    const gp_XYZ& point = drawn.Points.emplace_back(curve.Value(from + i * step).XYZ());
    for (int axis = 1; axis <= 3; ++axis) {
      drawn.Low.SetCoord(axis, std::min(drawn.Low.Coord(axis), point.Coord(axis)));
      drawn.High.SetCoord(axis, std::max(drawn.High.Coord(axis), point.Coord(axis)));
    }
  }
  return drawn;
}

double SquareDistance(const gp_XYZ& iPoint, const gp_XYZ& iFrom, const gp_XYZ& iTo) {
  const gp_XYZ way = iTo - iFrom;
  const double length = way.SquareModulus();
  // Kept to the piece itself: for (3, 4) and a piece from (0, 0) to (2, 0) the share 6 / 4 becomes
  // 1, and the square distance 17. A piece of no length counts as a point.
  const double share = length > 0 ? std::clamp((iPoint - iFrom) * way / length, 0.0, 1.0) : 0;
  return (iFrom + share * way - iPoint).SquareModulus();
}

// Away from common ends, by the width; beside these, by a small part of the way from there.
bool IsBeside(const DrawnEdge& iFirst, const DrawnEdge& iSecond, double iWidth) {
  constexpr double narrow = 0.02;
  for (int axis = 1; axis <= 3; ++axis)
    if (iFirst.Low.Coord(axis) - iWidth > iSecond.High.Coord(axis) || iFirst.High.Coord(axis) + iWidth < iSecond.Low.Coord(axis))
      return false;
  const auto isCommon = [&](int iEnd) {
    return iFirst.Ends[iEnd].IsSame(iSecond.Ends[0]) || iFirst.Ends[iEnd].IsSame(iSecond.Ends[1]);
  };
  const std::size_t last = iFirst.Points.size() - 1;
  const bool areCommon[] = {isCommon(0), isCommon(1)};
  const auto isNear = [&](const gp_XYZ& iPoint) {
    // Edges with a common end are always near each other there, so the limit shrinks towards it:
    // with a width of 0.1, a point 2 away from that end gets 0.02 * 2 = 0.04, and only from 5 on
    // the full 0.1.
    double most = iWidth;
    for (const int end : {0, 1})
      if (areCommon[end]) most = std::min(most, narrow * (iFirst.Points[end == 0 ? 0 : last] - iPoint).Modulus());
    for (std::size_t k = 0; k + 1 < iSecond.Points.size(); ++k)
      if (SquareDistance(iPoint, iSecond.Points[k], iSecond.Points[k + 1]) < most * most) return true;
    return false;
  };
  for (std::size_t i = areCommon[0] ? 1 : 0; i + (areCommon[1] ? 1 : 0) <= last; ++i)
    if (isNear(iFirst.Points[i])) return true;
  // A line has no points but its ends, so with a common one its middle is tried as well.
  return last == 1 && (areCommon[0] || areCommon[1]) && isNear((iFirst.Points[0] + iFirst.Points[1]) / 2);
}

// Whether the first border leaves the second one from the end where it is nearer, as fast as a ball's section leaves the wall on
// which it ends: a short edge may lie between both there.
bool LeavesAtEnd(const DrawnEdge& iFirst, const DrawnEdge& iSecond, double iWidth) {
  constexpr double far = 8;  // widths, over which they part by one
  const auto awayFromSecond = [&](const gp_XYZ& iPoint) {
    double least = 1e300;
    for (std::size_t k = 0; k + 1 < iSecond.Points.size(); ++k)
      least = std::min(least, SquareDistance(iPoint, iSecond.Points[k], iSecond.Points[k + 1]));
    return std::sqrt(least);
  };
  std::vector<gp_XYZ> points = iFirst.Points;
  if (awayFromSecond(points.back()) < awayFromSecond(points.front())) std::ranges::reverse(points);
  double gone = 0;
  gp_XYZ place = points.front();
  for (std::size_t k = 1; k < points.size() && gone < far * iWidth; ++k) {
    const gp_XYZ way = points[k] - place;
    const double length = way.Modulus(), part = std::min(length, far * iWidth - gone);
    if (length > 0) place += way * (part / length);
    gone += part;
  }
  // With a width of 0.1 the walk goes 0.8 along the border, and there it must be more than 0.1
  // farther away than at its start. A border that ends after 0.4 needs only a quarter of that,
  // 0.025, as a circle leaves its tangent by the square of the way.
  return awayFromSecond(place) - awayFromSecond(points.front()) > std::pow(gone / (far * iWidth), 2) * iWidth;
}

// Whether a line on their plane parts two borders, or touches them in their common end alone. The mesher's chords can't cross
// then, however it divides them; but it also stumbles where borders run along each other.
bool AreParted(const DrawnEdge& iFirst, const DrawnEdge& iSecond, const gp_XYZ& iNormal, double iWidth) {
  constexpr double precise = 1e-6;
  const double apart = 0.1 * iWidth;
  const bool haveCommonEnd = std::ranges::any_of(
      iFirst.Ends, [&](const TopoDS_Vertex& iEnd) { return iEnd.IsSame(iSecond.Ends[0]) || iEnd.IsSame(iSecond.Ends[1]); });
  if (!haveCommonEnd && !LeavesAtEnd(iFirst, iSecond, iWidth) && !LeavesAtEnd(iSecond, iFirst, iWidth)) return false;
  const auto areAtLine = [&](const gp_XYZ& iFrom, const gp_XYZ& iTo) {
    const gp_XYZ way = iNormal ^ (iTo - iFrom);
    const double length = way.Modulus();
    if (length < precise) return false;
    const auto findRange = [&](const DrawnEdge& iEdge) {
      std::pair range(1e300, -1e300);
      for (const gp_XYZ& point : iEdge.Points) {
        const double away = (point - iFrom) * way / length;
        range = {std::min(range.first, away), std::max(range.second, away)};
      }
      return range;
    };
    const auto first = findRange(iFirst), second = findRange(iSecond);
    const double gap = std::max(second.first - first.second, first.first - second.second);
    const double reach = std::max(second.second - first.first, first.second - second.first);
    // With a common end the gap can't exceed 0 by more than rounding, so 0 will do, but the
    // borders must then reach over more than the width, or both would lie along the line. Ranges
    // of -2 to 0 and 0 to 3 give a gap of 0 and a reach of 5.
    return haveCommonEnd ? gap > -precise && reach > iWidth : gap > apart;
  };
  // If any line parts two sets of points on a plane, one through two points of either set does so
  // too, if perhaps more closely, so no others are tried: at most 36 for a border of nine points.
  return std::ranges::any_of(std::array{&iFirst, &iSecond}, [&](const DrawnEdge* iEdge) {
    const std::vector<gp_XYZ>& points = iEdge->Points;
    for (std::size_t from = 0; from < points.size(); ++from)
      for (std::size_t to = from + 1; to < points.size(); ++to)
        if (areAtLine(points[from], points[to])) return true;
    return false;
  });
}

// The face with those of its loops alone that come near others or themselves, and the outer one: the mesher only stumbles there,
// and takes long where there are many. Null where none does, or none that chords may cross if these are all that matters.
TopoDS_Shape FindNarrowPart(const TopoDS_Face& iFace, double iWidth, const std::function<bool(const TopoDS_Edge&)>& iIsOld,
                            bool iAreChordsAll) {
  std::vector<DrawnEdge> edges;
  const BRepAdaptor_Surface surface(iFace, false);
  const bool isFlat = surface.GetType() == GeomAbs_Plane;
  const TopoDS_Face forward = TopoDS::Face(iFace.Oriented(TopAbs_FORWARD));
  std::vector<TopoDS_Shape> loops;
  for (TopoDS_Iterator loop(forward); loop.More(); loop.Next()) {
    for (TopExp_Explorer edge(loop.Value(), TopAbs_EDGE); edge.More(); edge.Next())
      if (!BRep_Tool::Degenerated(TopoDS::Edge(edge.Current()))) {
        edges.push_back(Draw(TopoDS::Edge(edge.Current())));
        edges.back().Loop = int(loops.size());
        edges.back().IsOld = iIsOld && iIsOld(TopoDS::Edge(edge.Current()));
      }
    loops.push_back(loop.Value());
  }
  const auto mayChordsCross = [&](const DrawnEdge& iFirst, const DrawnEdge& iSecond) {
    return !iAreChordsAll || !isFlat || !AreParted(iFirst, iSecond, surface.Plane().Axis().Direction().XYZ(), iWidth);
  };
  std::vector<bool> areNarrow(loops.size());
  // Both orders of a pair are tried, as IsBeside only tests the points of the first edge. Edges of
  // one loop are compared, too. Pairs of old edges are passed over, and so are loops already
  // marked, to save measuring.
  for (std::size_t i = 0; i < edges.size(); ++i)
    for (std::size_t k = 0; k < edges.size(); ++k) {
      const int own = edges[i].Loop, other = edges[k].Loop;
      if (i != k && !(areNarrow[own] && areNarrow[other]) && !(edges[i].IsOld && edges[k].IsOld) &&
          IsBeside(edges[i], edges[k], iWidth) && mayChordsCross(edges[i], edges[k]))
        areNarrow[own] = areNarrow[other] = true;
    }
  const auto count = std::ranges::count(areNarrow, true);
  if (count == 0) return {};
  if (count == std::ssize(loops)) return iFace;
  const TopoDS_Wire outer = OuterWireOf(forward);
  TopoDS_Shape part = forward.EmptyCopied();
  // The outer loop stays even if nothing is near it, since the others are holes in it.
  for (std::size_t loop = 0; loop < loops.size(); ++loop)
    if (areNarrow[loop] || loops[loop].IsSame(outer)) BRep_Builder().Add(part, loops[loop]);
  return part.Oriented(iFace.Orientation());
}

bool HasMesh(const TopoDS_Face& iFace, double iSag) {
  constexpr double angle = 0.4;
  // The copy has a face and edges of its own, so that the mesh isn't kept on the face given; the
  // geometry is shared.
  const TopoDS_Shape copy = BRepBuilderAPI_Copy(iFace, false, false);
  BRepMesh_IncrementalMesh(copy, iSag, false, angle);
  TopLoc_Location location;
  return !BRep_Tool::Triangulation(TopoDS::Face(copy), location).IsNull();
}

void TurnPlane(const TopoDS_Face& iFace, const Handle(Geom_Plane) & iPlane, double iAngle) {
  gp_Ax3 axes = iPlane->Position();
  const gp_Vec x(axes.XDirection()), y(axes.YDirection());
  const bool isDirect = axes.Direct();
  axes = gp_Ax3(axes.Location(), axes.Direction(), std::cos(iAngle) * x + std::sin(iAngle) * y);
  // The constructor makes right-handed axes; a left-handed plane gets its y back, so that the turn
  // still goes from x to y.
  if (!isDirect) axes.YReverse();
  const Handle(Geom_Plane) turned = new Geom_Plane(axes);
  BRep_Builder make;
  for (const TopoDS_Edge& edge : EdgesIn(iFace)) {
    double from = 0, to = 0;
    const Handle(Geom2d_Curve) line = BRep_Tool::CurveOnSurface(edge, iFace, from, to);
    if (line.IsNull()) continue;  // the engine draws it on the plane itself
    // The curves turn the other way, so that the edges stay in place: with an angle of 90 degrees,
    // a point at (1, 0) has (0, -1) on the new axes.
    make.UpdateEdge(edge, Handle(Geom2d_Curve)::DownCast(line->Rotated({}, -iAngle)), turned, {}, BRep_Tool::Tolerance(edge));
    make.Range(edge, turned, {}, from, to);
  }
  // Last, because the loop finds the curves by the face's old surface.
  make.UpdateFace(iFace, turned, {}, BRep_Tool::Tolerance(iFace));
}

}  // namespace

// For a size of 10 the sags are 1, 0.2 and 0.04, and the first that gives a mesh is enough.
bool HasAnyMesh(const TopoDS_Face& iFace, double iSize) {
  return std::ranges::any_of(std::array{0.1, 0.02, 0.004}, [&](double iSag) { return HasMesh(iFace, iSag * iSize); });
}

bool MayBordersTouch(const TopoDS_Face& iFace, double iNearest, const std::function<bool(const TopoDS_Edge&)>& iIsOld) {
  // A vertex met in two wires means that they touch, which needs no measuring.
  TopTools_MapOfShape met;
  for (const TopoDS_Shape& wire : PartsOfKind(iFace, TopAbs_WIRE))
    for (const TopoDS_Shape& vertex : PartsOfKind(wire, TopAbs_VERTEX))
      if (!met.Add(vertex)) return true;
  return !FindNarrowPart(iFace, iNearest, iIsOld, false).IsNull();
}

bool CanBeMeshed(const TopoDS_Face& iFace, double iSize, double iNearest, const std::function<bool(const TopoDS_Edge&)>& iIsOld,
                 KnownFaces* ioKnown) {
  try {
    // Over planes it fails wherever it likes, but takes no time.
    const bool isAnyTried = !iIsOld && BRepAdaptor_Surface(iFace, false).GetType() == GeomAbs_Plane;
    const TopoDS_Shape narrow = isAnyTried ? TopoDS_Shape(iFace) : FindNarrowPart(iFace, iNearest, iIsOld, true);
    // A null part means that no loops come near enough to trouble the mesher, so the face passes
    // without a trial.
    if (narrow.IsNull()) return true;
    return ioKnown ? ioKnown->HasAnyMesh(TopoDS::Face(narrow), iSize) : HasAnyMesh(TopoDS::Face(narrow), iSize);
  } catch (const Standard_Failure&) {
    return false;
  }
}

bool TurnPlaneForMesh(const TopoDS_Face& iFace, double iSize) {
  constexpr double angle = 0.7123;  // parts are often drawn along the axes
  const TopoDS_Face face = TopoDS::Face(iFace.Oriented(TopAbs_FORWARD));
  TopLoc_Location location;
  const Handle(Geom_Plane) plane = Handle(Geom_Plane)::DownCast(BRep_Tool::Surface(face, location));
  // TurnPlane writes the new surface without a location, so a face that has one is left alone.
  if (plane.IsNull() || !location.IsIdentity()) return false;
  const TopoDS_Face trial = TopoDS::Face(BRepBuilderAPI_Copy(face, false, false).Shape());
  TurnPlane(trial, plane, angle);
  // Tried on the copy first, because TurnPlane changes the face itself and with it all shapes that
  // share it. True therefore also means that the face has been changed.
  if (!HasAnyMesh(trial, iSize)) return false;
  TurnPlane(face, plane, angle);
  return true;
}
