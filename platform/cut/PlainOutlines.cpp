/*
 * Draws each edge of a face's outlines as chords in the surface's parameters, with an estimate of
 * how far the curve strays from each, and tells from the chords whether the outlines keep clear of
 * themselves and each other. The constructor does the drawing and marks edges that are old or
 * covered by a vertex; the questions only read the result. True means plainly apart, false means
 * undecided. Chords are compared in parameters, but what is held against a vertex' tolerance is
 * first taken through the surface into space.
 */
#include "cut/PlainOutlines.h"

#include <BRep_Tool.hxx>
#include <Geom2dAdaptor_Curve.hxx>
#include <Geom2d_Curve.hxx>
#include <Geom_Surface.hxx>
#include <TopExp.hxx>
#include <TopExp_Explorer.hxx>
#include <TopoDS.hxx>
#include <TopoDS_Iterator.hxx>
#include <algorithm>
#include <cmath>

static constexpr double Slack = 1e-9;
static constexpr double Covered = 0.8;  // of a vertex' tolerance

PlainOutlines::PlainOutlines(const TopoDS_Face& iForward, const TopTools_IndexedMapOfShape& iOldEdges) : _Face(iForward) {
  for (TopExp_Explorer wire(iForward, TopAbs_WIRE); wire.More(); wire.Next()) {
    std::vector<Edge>& outline = _Outlines.emplace_back();
    for (TopoDS_Iterator edge(wire.Current()); edge.More(); edge.Next()) {
      Edge& drawn = outline.emplace_back(Draw(TopoDS::Edge(edge.Value()), iForward));
      drawn.IsOld = iOldEdges.Contains(edge.Value());
      // Needs the lines that Draw has just made.
      for (const int end : {0, 1}) drawn.IsCovered[end] = IsWithin(drawn, drawn.Ends[end]);
    }
  }
}

bool PlainOutlines::IsWithin(const Edge& iEdge, const TopoDS_Vertex& iEnd) const {
  if (iEdge.Lines.empty() || iEnd.IsNull()) return false;
  const Handle(Geom_Surface) surface = BRep_Tool::Surface(_Face);
  const gp_Pnt centre = BRep_Tool::Pnt(iEnd);
  // The tolerance is a length in space, so the places are compared there. With one of 0.01 they
  // may be 0.008 away; the rest is room for the curve between them.
  const double most = Covered * BRep_Tool::Tolerance(iEnd);
  const auto isNear = [&](const gp_Pnt2d& iPlace) { return surface->Value(iPlace.X(), iPlace.Y()).Distance(centre) < most; };
  return isNear(iEdge.Lines.front().From) && isNear(iEdge.Lines.back().To) && std::ranges::all_of(iEdge.Lines, isNear, &Line::To);
}

// Without lines where it has no curve on the face.
PlainOutlines::Edge PlainOutlines::Draw(const TopoDS_Edge& iEdge, const TopoDS_Face& iForward) {
  constexpr int fewest = 16, most = 256;
  Edge result;
  TopExp::Vertices(iEdge, result.Ends[0], result.Ends[1]);
  double from = 0, to = 0;
  const Handle(Geom2d_Curve) whole = BRep_Tool::CurveOnSurface(iEdge, iForward, from, to);
  // Without lines an edge that isn't old counts as undecided, with itself and with others.
  if (whole.IsNull() || !(from < to)) return result;
  const Geom2dAdaptor_Curve curve(whole, from, to);
  const bool isSpline = curve.GetType() == GeomAbs_BSplineCurve;
  // A straight line needs one chord. A spline gets four for each knot within the limits: 2 knots
  // give 16 rather than 8, 10 give 40, and 100 give 256 rather than 400.
  const int count = curve.GetType() == GeomAbs_Line ? 1 : isSpline ? std::clamp(4 * curve.NbKnots(), fewest, most) : fewest;
  std::vector<gp_Pnt2d> points;
  for (int i = 0; i <= count; i++) points.push_back(curve.Value(from + (to - from) * i / count));
  // The second difference of the points, which is about four times the square of half a step times
  // the curvature. The ends have no neighbour on one side and give 0, so each line takes the
  // larger value of its two points.
  const auto bendAt = [&](int i) {
    return i <= 0 || i >= count ? 0 : (points[i - 1].XY() - points[i].XY() * 2 + points[i + 1].XY()).Modulus();
  };
  for (int i = 0; i < count; i++) {
    // A circle of radius 1 in 16 steps has second differences of 0.152, so the bend is 0.038,
    // where the arc really leaves its chord by 0.019.
    const Line& line =
        result.Lines.emplace_back(points[i], points[i + 1], std::max(bendAt(i), bendAt(i + 1)) / 4);  // twice an arc's
    result.Box.Update(line.Low[0], line.Low[1], line.High[0], line.High[1]);
  }
  return result;
}

static double DistanceTo(const gp_Pnt2d& iPoint, const gp_Pnt2d& iFrom, const gp_Pnt2d& iTo) {
  const gp_Vec2d way(iFrom, iTo), place(iFrom, iPoint);
  // Clamped to the piece between both ends. The tiny least value keeps a line without length from
  // dividing by zero; the distance is then the one to its start.
  const double share = std::clamp(place * way / std::max(way.SquareMagnitude(), 1e-300), 0.0, 1.0);
  return (place - way * share).Magnitude();
}

PlainOutlines::Line::Line(const gp_Pnt2d& iFrom, const gp_Pnt2d& iTo, double iBend)
    : From(iFrom),
      To(iTo),
      Bend(iBend),
      Low{std::min(iFrom.X(), iTo.X()) - iBend - Slack, std::min(iFrom.Y(), iTo.Y()) - iBend - Slack},
      High{std::max(iFrom.X(), iTo.X()) + iBend + Slack, std::max(iFrom.Y(), iTo.Y()) + iBend + Slack} {}

bool PlainOutlines::Line::IsApartFrom(const Line& iOther) const {
  // These boxes are already widened by bend and slack, so a gap between them holds for the curves
  // too.
  for (const int way : {0, 1})
    if (Low[way] > iOther.High[way] || iOther.Low[way] > High[way]) return true;
  const auto areBesides = [](const Line& iLine, const Line& iPoints) {  // both ends on one side
    const gp_Vec2d way(iLine.From, iLine.To);
    return (way ^ gp_Vec2d(iLine.From, iPoints.From)) * (way ^ gp_Vec2d(iLine.From, iPoints.To)) > 0;
  };
  // If neither line has the other wholly on one side, they cross or touch.
  if (!areBesides(*this, iOther) && !areBesides(iOther, *this)) return false;
  // Two pieces that don't cross are nearest at one of their four ends, so these distances are
  // enough. The curves may use up the bends of both.
  return std::min({DistanceTo(From, iOther.From, iOther.To), DistanceTo(To, iOther.From, iOther.To),
                   DistanceTo(iOther.From, From, To), DistanceTo(iOther.To, From, To)}) > Bend + iOther.Bend + 2 * Slack;
}

// With itself.
bool PlainOutlines::IsPlain(const Edge& iEdge) const {
  constexpr double mostTurn = 0.7;  // sharper ones hide what the curve does there
  if (iEdge.IsOld || iEdge.IsCovered[0] || iEdge.IsCovered[1]) return true;
  const std::vector<Line>& lines = iEdge.Lines;
  const bool isClosed = lines.size() > 2 && iEdge.Ends[0].IsSame(iEdge.Ends[1]);
  // A closed edge meets itself at its vertex, so its two ends are held against each other like
  // those of two edges.
  if (lines.empty() || (isClosed && !PartAtCorner(iEdge, 0, iEdge, 1))) return false;
  const gp_Vec2d whole(lines.front().From, lines.back().To);
  bool isAlong = true;
  for (std::size_t i = 0; i < lines.size(); i++) {
    const gp_Vec2d way(lines[i].From, lines[i].To);
    // The chord must be clearly longer than its bend. For the circle in 16 steps it is 0.390
    // against 8 * 0.038 = 0.304, and each turn is 0.39, below the limit.
    if (way.Magnitude() < 8 * lines[i].Bend + gp::Resolution()) return false;
    if (i + 1 < lines.size() && std::abs(way.Angle({lines[i + 1].From, lines[i + 1].To})) > mostTurn) return false;
    // Within 60 degrees of the way from start to end, as the cosine is above 0.5. If that holds
    // for all lines, each one gets farther along and can't meet an earlier one.
    isAlong = isAlong && way * whole > 0.5 * way.Magnitude() * whole.Magnitude();
  }
  if (isAlong) return true;  // it never turns back
  // Neighbours share a point and would never be apart; the limit on turns has dealt with them. The
  // first and last line of a closed edge are neighbours too, judged at the corner above.
  for (std::size_t i = 0; i < lines.size(); i++)
    for (std::size_t j = i + 2; j < lines.size(); j++) {
      const bool isClosing = isClosed && i == 0 && j + 1 == lines.size();
      if (!isClosing && !lines[i].IsApartFrom(lines[j])) return false;
    }
  return true;
}

// Whether they leave their common vertex at a clear angle, and cross each other there at most as the vertex allows.
bool PlainOutlines::PartAtCorner(const Edge& iFirst, int iEnd, const Edge& iSecond, int iOtherEnd) const {
  constexpr double leastAngle = 0.05;
  // Both directions lead away from the vertex, whichever end of its edge it is.
  const auto wayFrom = [](const Edge& iEdge, int iFrom) {
    const Line& line = iEdge.LineAt(iFrom);
    return iFrom == 0 ? gp_Vec2d(line.From, line.To) : gp_Vec2d(line.To, line.From);
  };
  const auto placeOf = [](const Edge& iEdge, int iAt) { return iAt == 0 ? iEdge.LineAt(0).From : iEdge.LineAt(1).To; };
  const gp_Vec2d way = wayFrom(iFirst, iEnd), other = wayFrom(iSecond, iOtherEnd);
  const double length = way.Magnitude(), otherLength = other.Magnitude();
  if (length < gp::Resolution() || otherLength < gp::Resolution()) return false;
  const double turn = iFirst.LineAt(iEnd).Bend / length + iSecond.LineAt(iOtherEnd).Bend / otherLength;
  // The curves may leave in other directions than their chords, the more so the more they bend.
  // Two lines of that circle add 0.098 each, which asks for an angle of 0.05 + 3 * 0.195 = 0.64.
  if (std::abs(way.Angle(other)) < leastAngle + 3 * turn) return false;  // the curves' own may be less
  const gp_Pnt2d place = placeOf(iFirst, iEnd);
  const gp_Vec2d gap(place, placeOf(iSecond, iOtherEnd));
  if (gap.Magnitude() < 1e-10) return true;
  const double area = way ^ other;
  if (std::abs(area) < 0.1 * length * otherLength) return true;  // straight on
  // Solves place + way * share = other place + other * otherShare. With ways (1, 0) and (0, 1) and
  // a gap of (0.1, -0.1) both shares are 0.1, and they cross at (0.1, 0). A negative share lies
  // behind a start, where there is no curve.
  const double share = (gap ^ other) / area, otherShare = (gap ^ way) / area;
  if (share < 0 || otherShare < 0) return true;
  const gp_Pnt2d crossing = place.Translated(way * share);
  const gp_Pnt point = BRep_Tool::Surface(_Face)->Value(crossing.X(), crossing.Y());
  const TopoDS_Vertex& corner = iFirst.Ends[iEnd];
  return point.Distance(BRep_Tool::Pnt(corner)) < Covered * BRep_Tool::Tolerance(corner);
}

std::vector<const PlainOutlines::Line*> PlainOutlines::Edge::LinesIn(const Bnd_Box2d& iBox) const {
  double low[2], high[2];
  iBox.Get(low[0], low[1], high[0], high[1]);
  std::vector<const Line*> lines;
  for (const Line& line : Lines)
    if (line.Low[0] <= high[0] && line.Low[1] <= high[1] && line.High[0] >= low[0] && line.High[1] >= low[1])
      lines.push_back(&line);
  return lines;
}

bool PlainOutlines::AreApart(const Edge& iFirst, const Edge& iSecond) const {
  // Comes before the look at the lines, so that two old edges pass even if one couldn't be drawn.
  if (iFirst.IsOld && iSecond.IsOld) return true;
  if (iFirst.Lines.empty() || iSecond.Lines.empty()) return false;
  if (iFirst.Box.IsOut(iSecond.Box)) return true;
  const Line* corners[2][2] = {};  // pairs of lines that have a vertex in common
  int count = 0;
  for (const int end : {0, 1})
    for (const int other : {0, 1}) {
      if (!iFirst.Ends[end].IsSame(iSecond.Ends[other])) continue;
      if (iFirst.IsCovered[end] || iSecond.IsCovered[other]) return true;
      // There is room for two common corners, as when two edges close a loop. Two closed edges at
      // one vertex would give four, and are left undecided.
      if (count == 2 || !PartAtCorner(iFirst, end, iSecond, other)) return false;
      corners[count][0] = &iFirst.LineAt(end);
      corners[count++][1] = &iSecond.LineAt(other);
    }
  // Compares addresses, which works because LinesIn and LineAt both point into the edges' own
  // vectors. Unused pairs are null and match nothing.
  const auto isCorner = [&](const Line& iOne, const Line& iOther) {
    return std::ranges::any_of(corners, [&](const auto& iPair) { return iPair[0] == &iOne && iPair[1] == &iOther; });
  };
  const std::vector<const Line*> others = iSecond.LinesIn(iFirst.Box);
  return std::ranges::all_of(iFirst.LinesIn(iSecond.Box), [&](const Line* iOne) {
    return std::ranges::all_of(others,
                               [&](const Line* iOther) { return iOne->IsApartFrom(*iOther) || isCorner(*iOne, *iOther); });
  });
}

bool PlainOutlines::IsPlain(int iOutline) const {
  const std::vector<Edge>& edges = _Outlines[std::size_t(iOutline)];
  for (std::size_t i = 0; i < edges.size(); i++) {
    if (!IsPlain(edges[i])) return false;
    // Each pair once; the edge with itself was asked just before.
    for (std::size_t j = 0; j < i; j++)
      if (!AreApart(edges[i], edges[j])) return false;
  }
  return true;
}

bool PlainOutlines::AreApart() const {
  for (std::size_t i = 0; i < _Outlines.size(); i++)
    for (std::size_t j = 0; j < i; j++)
      for (const Edge& one : _Outlines[i])
        for (const Edge& other : _Outlines[j])
          if (!AreApart(one, other)) return false;
  return true;
}
