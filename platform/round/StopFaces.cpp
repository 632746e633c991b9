/*
 * Closes the end of a strip with a flat face that reaches from the strip's end edge to a sharp
 * edge. TraceStop has FindStopPlace look for the point where the section's plane cuts an edge,
 * then lets TraceSide go from each of the ball's two contacts to that point, face by face, in rows
 * of points from LineInPlane. MakeStopFace turns these rows into edges and closes the ring with
 * the strip's own end edge. A search or trace that fails gives an empty result, so MakeStopFace
 * needs the lines of a TraceStop that succeeded.
 */
#include "round/StopFaces.h"

#include <BRepAdaptor_Curve.hxx>
#include <BRep_Builder.hxx>
#include <ElCLib.hxx>
#include <Geom_Circle.hxx>
#include <algorithm>

#include "round/CurvesThrough.h"
#include "round/SmallSystem.h"
#include "round/StripCorners.h"

// FindStopPlace and TraceSide share this limit, so a corner is not accepted over more edges than
// the trace may cross afterwards.
static constexpr int mostPassed = 2;  // edges between a contact and the sharp edge

// Where the section's plane meets an edge, if the way past there is shorter than what is known.
static bool MeetSection(const SharpSolid& iSolid, int iEdge, const StopSection& iStop, const gp_Vec& iFrom, const gp_Vec& iTo,
                        double& ioShortest, double& oParam) {
  // The edge is cut into 64 pieces, and a piece counts only if its ends lie on different sides of
  // the plane. Two crossings within one piece cancel out and go unseen.
  constexpr int samples = 64, halvings = 60;
  const BRepAdaptor_Curve curve(iSolid.Net().GetEdge(iEdge));
  const auto isAhead = [&](double iParam) {
    // A point exactly in the plane counts as not ahead, so a crossing that falls on a sample is
    // found in one of the two pieces beside it, not in both.
    return (gp_Vec(curve.Value(iParam).XYZ()) - iStop.Ball.Point[0]) * iStop.Normal > 0;
  };
  const double step = (curve.LastParameter() - curve.FirstParameter()) / samples;
  bool isMet = false;
  for (int j = 0; j < samples; ++j) {
    double low = curve.FirstParameter() + step * j, high = low + step;
    const bool isLowAhead = isAhead(low);
    if (isLowAhead == isAhead(high)) continue;
    // The low end keeps the side it started on, so the crossing stays between low and high while
    // the piece shrinks to the limit of double.
    for (int turn = 0; turn < halvings; ++turn) (isAhead((low + high) / 2) == isLowAhead ? low : high) = (low + high) / 2;
    const gp_Vec place(curve.Value(low).XYZ());
    const double way = (place - iFrom).Magnitude() + (iTo - place).Magnitude();
    // Both outputs change only for a shorter way, so a caller can pass the same pair for edge
    // after edge and end up with the best of them.
    if (way >= ioShortest) continue;
    ioShortest = way;
    oParam = (low + high) / 2;
    isMet = true;
  }
  return isMet;
}

// Whether a few smooth edges lead from one face to the other: over the fillets of other edges.
static bool LeadsTo(const SharpSolid& iSolid, int iFace, int iTo, int iMostEdges) {
  // The search runs backwards, from iTo over its smooth borders towards iFace. It keeps no list of
  // visited faces; the falling count of edges is what ends it, and at 0 only the same face will
  // do.
  const auto isOnWay = [&](int iBorder) {
    const int mate = iSolid.Net().GetBorder(iBorder).Mate;
    return mate >= 0 && iSolid.Net().IsSmooth(iBorder) &&
           LeadsTo(iSolid, iFace, iSolid.Net().GetBorder(mate).Face, iMostEdges - 1);
  };
  return iFace == iTo || (iMostEdges > 0 && std::ranges::any_of(iSolid.Net().GetFace(iTo).Borders, isOnWay));
}

// The edge's border on the side of a contact. That may have left the edge's face for another one, over so many edges at most. -1
// where the ball lies elsewhere.
static int BorderBeside(const SharpSolid& iSolid, int iEdge, const BallStation& iStation, int iContact, int iMostEdges) {
  const int own = iSolid.BorderOn(iEdge, iStation.On[iContact].Face),
            other = iSolid.BorderOn(iEdge, iStation.On[1 - iContact].Face);
  if (own >= 0) return own;
  // The border that belongs to the other contact's face is left out, as otherwise a contact that
  // has wandered off could claim the wrong side of the edge.
  for (const int border : iSolid.Net().BordersOf(iEdge))
    if (border != other && LeadsTo(iSolid, iStation.On[iContact].Face, iSolid.Net().GetBorder(border).Face, iMostEdges))
      return border;
  return -1;
}

// What prolongs an edge there: the rest of one that was divided, or the next one along a rim whose walls go on in other faces.
static void AddGoingOn(const SharpSolid& iSolid, const StripTip& iTip, std::vector<int>& ioEdges) {
  // A tip without an edge has no walls to compare with, so nothing is added for it.
  if (iTip.Edge < 0) return;
  const auto isBesideTip = [&](int iBorder) {
    return std::ranges::any_of(iSolid.Net().BordersOf(iTip.Edge), [&](int iOwn) {
      return LeadsTo(iSolid, iSolid.Net().GetBorder(iBorder).Face, iSolid.Net().GetBorder(iOwn).Face, 1);
    });
  };
  // An edge goes on from the tip only if the faces on all its borders are faces of the tip's edge
  // or are one smooth edge away from them. Edges already listed are skipped, which also keeps the
  // two tips from adding the same one twice.
  for (const int edge : iSolid.EdgesAt(iTip.Vertex))
    if (iSolid.IsSharp(edge) && std::ranges::find(ioEdges, edge) == ioEdges.end() &&
        std::ranges::all_of(iSolid.Net().BordersOf(edge), isBesideTip))
      ioEdges.push_back(edge);
}

std::optional<StopPlace> FindStopPlace(const SharpSolid& iSolid, const StripChain& iChain, const StopSection& iStop) {
  const gp_Vec centre = iStop.Ball.SectionCentre();
  // MeetSection gets the centre as both start and goal, so the way is twice the distance. With
  // radius 2 the limit is 80, and a crossing must lie less than 40 from the centre.
  double shortest = 40 * iChain.Radius, param = 0;  // there and back
  std::optional<StopPlace> place;
  std::vector<int> edges = iChain.Of.Edges;
  if (iStop.IsLeaning())
    for (const StripTip& tip : iChain.Tips) AddGoingOn(iSolid, tip, edges);
  // Places with fewer edges between win over nearer ones: two edges are tried only when one gave
  // nothing. Within a round the shortest way is carried on from edge to edge, so a later edge must
  // be nearer to replace the place.
  for (int most = 1; most <= mostPassed && !place; ++most)
    for (const int edge : edges) {
      const int borders[2] = {BorderBeside(iSolid, edge, iStop.Ball, 0, most), BorderBeside(iSolid, edge, iStop.Ball, 1, most)};
      if (std::min(borders[0], borders[1]) >= 0 && borders[0] != borders[1] &&
          MeetSection(iSolid, edge, iStop, centre, centre, shortest, param))
        place = StopPlace{edge, param, {}, {borders[0], borders[1]}};
    }
  if (place) place->Point = BRepAdaptor_Curve(iSolid.Net().GetEdge(place->Edge)).Value(place->Param);
  return place;
}

// Whether nothing of the way lies outside of the face, not even where it passes a corner of a hole.
static bool IsWithin(const FaceNet& iNet, int iFace, const gp_Pnt2d& iFrom, const gp_Pnt2d& iTo, double iSlack) {
  const gp_Vec2d way(iFrom, iTo);
  // Shares of the way at which it crosses a border, with both ends added. For 0, 0.4, 0.6 and 1
  // the middles 0.2, 0.5 and 0.8 are tested, one for each stretch between crossings.
  std::vector<double> crossings{0, 1};
  const auto cross = [&](const gp_Pnt2d& iStart, const gp_Pnt2d& iEnd) {
    const gp_Vec2d border(iStart, iEnd), between(iFrom, iStart);
    const double area = way.Crossed(border);
    // Parallel lines have no single crossing, and the division below would fail.
    if (area == 0) return;
    const double share = between.Crossed(border) / area, on = between.Crossed(way) / area;
    if (share > 0 && share < 1 && on >= 0 && on <= 1) crossings.push_back(share);
  };
  const double low[2] = {std::min(iFrom.X(), iTo.X()), std::min(iFrom.Y(), iTo.Y())};
  const double high[2] = {std::max(iFrom.X(), iTo.X()), std::max(iFrom.Y(), iTo.Y())};
  iNet.VisitBorders(iFace, low, high, [&](int iBorder) {
    const std::vector<gp_Pnt2d>& line = iNet.GetLine(iBorder).Points;
    for (std::size_t k = 1; k < line.size(); ++k) cross(line[k - 1], line[k]);
  });
  // Without a crossing the way lies on one side of the borders throughout, and the caller has
  // already tested its end.
  if (crossings.size() == 2) return true;
  std::ranges::sort(crossings);
  for (std::size_t k = 1; k < crossings.size(); ++k)
    if (!iNet.IsInside(iFace, iFrom.Translated(way * ((crossings[k - 1] + crossings[k]) / 2)), iSlack)) return false;
  return true;
}

// Gives 13 points from the contact to iTo, both in the parameters of the same face, or none if a
// single point fails. The points lie in the section's plane as far as both ends do, since the
// targets are spread evenly on the chord between them.
std::vector<gp_Pnt> LineInPlane(const FaceNet& iNet, const BallContact& iFrom, const gp_Pnt2d& iTo, const gp_Vec& iNormal,
                                double iSlack) {
  constexpr int steps = 12, mostTurns = 20;
  std::vector<gp_Pnt> points;
  const gp_Vec start = iNet.Evaluate(iFrom.Face, iFrom.Params).Point, chord = iNet.Evaluate(iFrom.Face, iTo).Point - start;
  gp_Pnt2d before = iFrom.Params;
  for (int j = 0; j <= steps; ++j) {
    const double share = double(j) / steps;
    gp_Pnt2d at(iFrom.Params.XY() * (1 - share) + iTo.XY() * share);
    const gp_Vec target = start + chord * share;
    for (int turn = 0; turn < mostTurns; ++turn) {
      const SurfacePoint point = iNet.Evaluate(iFrom.Face, at);
      const gp_Vec gap = target - point.Point;
      // Newton's method for the two surface parameters: the first row brings the point into the
      // plane through the target, the second to the target's height along the chord. The gap that
      // remains, square to both, is the bulge of the surface.
      double rows[2][3] = {{point.U * iNormal, point.V * iNormal, gap * iNormal},
                           {point.U * chord, point.V * chord, gap * chord}};
      double step[2];
      if (!SolveSmallSystem(rows, step)) return {};
      at.Translate(gp_Vec2d(step[0], step[1]));
      if ((point.U * step[0] + point.V * step[1]).Magnitude() < 1e-10 * chord.Magnitude()) break;
    }
    const gp_Vec point = iNet.Evaluate(iFrom.Face, at).Point;
    // Newton may land on a far part of the surface. With a chord of 4, a point more than 2 from
    // its target is refused, as is one outside the face or reached across a gap in it.
    if ((point - target).Magnitude() > 0.5 * chord.Magnitude() || !iNet.IsInside(iFrom.Face, at, iSlack) ||
        !IsWithin(iNet, iFrom.Face, before, at, iSlack))
      return {};
    before = at;
    points.emplace_back(point.XYZ());
  }
  return points;
}

// From a contact to the edge's border, over as many edges as lie between at most.
static bool TraceSide(const SharpSolid& iSolid, const StripChain& iChain, const StopSection& iStop, const BallContact& iFrom,
                      const BallContact& iTo, int iMostEdges, std::vector<std::vector<gp_Pnt>>& ioLines) {
  const double slack = 2e-3 * iChain.Radius;
  const auto add = [&](const gp_Pnt2d& iEnd) {
    return !ioLines.emplace_back(LineInPlane(iSolid.Net(), iFrom, iEnd, iStop.Normal, slack)).empty();
  };
  if (iFrom.Face == iTo.Face) return add(iTo.Params);
  // Each border tried may append lines before it fails further on, even an empty one, so the list
  // is cut back to this length before the next border.
  const std::size_t count = ioLines.size();
  const gp_Vec start = iSolid.Net().Evaluate(iFrom.Face, iFrom.Params).Point;
  const gp_Vec end = iSolid.Net().Evaluate(iTo.Face, iTo.Params).Point;
  for (const int border : iSolid.Net().GetFace(iFrom.Face).Borders) {
    const int mate = iSolid.Net().GetBorder(border).Mate;
    if (mate < 0 || !iSolid.Net().IsSmooth(border)) continue;
    const int next = iSolid.Net().GetBorder(mate).Face;
    double shortest = 40 * iChain.Radius, at = 0;
    // The cheap test of whether the next face can still reach the goal comes first and saves
    // tracing into dead ends.
    if (!LeadsTo(iSolid, next, iTo.Face, iMostEdges - 1) ||
        !MeetSection(iSolid, iSolid.Net().GetBorder(border).Edge, iStop, start, end, shortest, at))
      continue;
    const BallContact place{next, iSolid.Net().ParamsOn(mate, at)};
    // A contact may lie just on the edge between, where nothing is left of the old face's width.
    const bool isThere = (iSolid.Net().Evaluate(next, place.Params).Point - start).Magnitude() <= 1e-4 * iChain.Radius;
    if ((isThere || add(iSolid.Net().ParamsOn(border, at))) &&
        TraceSide(iSolid, iChain, iStop, place, iTo, iMostEdges - 1, ioLines))
      return true;
    ioLines.resize(count);
  }
  return false;
}

std::optional<StopLines> TraceStop(const SharpSolid& iSolid, const StripChain& iChain, const StopSection& iStop) {
  const std::optional<StopPlace> stop = FindStopPlace(iSolid, iChain, iStop);
  if (!stop) return {};
  StopLines lines;
  lines.Corner = stop->Point;
  for (int i = 0; i < 2; ++i) {
    const int border = stop->Borders[i];
    const BallContact to{iSolid.Net().GetBorder(border).Face, iSolid.Net().ParamsOn(border, stop->Param)};
    if (!TraceSide(iSolid, iChain, iStop, iStop.Ball.On[i], to, mostPassed, lines.Sides[i])) return {};
    // The first point becomes the ball's own contact, so that the line starts there exactly, even
    // where a tiny first piece was left out. A successful trace has at least one line with points,
    // so both calls of front are valid.
    lines.Sides[i].front().front() = gp_Pnt(iStop.Ball.Point[i].XYZ());
  }
  return lines;
}

// From 0 on, up to what oEnd tells. In a hollow about as round as the ball hardly anything lies between the hollow and the strip:
// the line is a true circle there, as a spline would cross the strip's end.
static Handle(Geom_Curve) MakeStopLine(const std::vector<gp_Pnt>& iPoints, double iRadius, double& oEnd) {
  constexpr double nearlyStraight = 1e-3, gap = 1e-7;
  oEnd = 1;
  const gp_Vec first(iPoints[0], iPoints[iPoints.size() / 2]), last(iPoints[0], iPoints.back()), normal = first ^ last;
  // The cross product is the chord's length times the middle point's distance from it. On a chord
  // of 10 the middle must stand off by more than 0.01, else the centre would be too uncertain.
  if (normal.Magnitude() > nearlyStraight * last.SquareMagnitude()) {
    const gp_Vec toCentre =
        ((normal ^ first) * last.SquareMagnitude() + (last ^ normal) * first.SquareMagnitude()) / (2 * normal.SquareMagnitude());
    const gp_Pnt centre = iPoints[0].Translated(toCentre);
    // The circle's X axis points from the centre to the first point, which puts parameter 0 there.
    // The normal makes it turn through the middle point to the last, so a quarter circle ends at
    // half of pi.
    const gp_Circ circle(gp_Ax2(centre, gp_Dir(normal), gp_Dir(toCentre.Reversed())), toCentre.Magnitude());
    // For a ball of radius 3 a circle of radius 4 is taken, but one of 7 goes to the spline.
    const bool isHardlyWider = circle.Radius() > iRadius && circle.Radius() < 2 * iRadius;
    if (isHardlyWider && std::ranges::all_of(iPoints, [&](const gp_Pnt& iPoint) { return circle.Distance(iPoint) < gap; })) {
      oEnd = ElCLib::Parameter(circle, iPoints.back());
      return new Geom_Circle(circle);
    }
  }
  return CurveThrough(iPoints, 0, oEnd);
}

TopoDS_Face MakeStopFace(const StripChain& iChain, int iEnd, const StopLines& iLines, const gp_Vec& iAt, const gp_Vec& iAlong) {
  BRep_Builder make;
  const auto makeVertex = [&](const gp_Pnt& iPoint) {
    TopoDS_Vertex vertex;
    make.MakeVertex(vertex, iPoint, 1e-7);
    return vertex;
  };
  const TopoDS_Vertex corner = makeVertex(iLines.Corner);
  std::vector<TopoDS_Edge> ring{iChain.Tips[iEnd].End.Edge};
  for (int i = 0; i < 2; ++i) {
    TopoDS_Vertex start = iChain.Tips[iEnd].End.Corners[i];
    for (const std::vector<gp_Pnt>& points : iLines.Sides[i]) {
      // Neighbouring lines share one vertex, and the last line of both sides ends in the same
      // corner vertex, so the ring is closed by identity and not just by position.
      const TopoDS_Vertex end = &points == &iLines.Sides[i].back() ? corner : makeVertex(points.back());
      TopoDS_Edge& line = ring.emplace_back();
      double last = 1;
      make.MakeEdge(line, MakeStopLine(points, iChain.Radius, last), 1e-7);
      make.Add(line, start.Oriented(TopAbs_FORWARD));
      make.Add(line, end.Oriented(TopAbs_REVERSED));
      make.Range(line, 0, last);
      start = end;
    }
  }
  // Convex: the stop looks to the strip. Concave: away from it.
  const double sense = (iEnd ? -1 : 1) * -iChain.Of.Sign;
  // With Sign 1 the factor is -1 at end 0 and 1 at end 1, as iAlong has to be turned round between
  // the two ends of a strip.
  return MakeFlatFace(iAt, iAlong * sense, ring);
}
