/*
 * Links the strips that a ball leaves along chains of sharp edges back to those edges: it orders
 * the edges, finds the ball beside them, tests its fit, trims strips and finds where two cross.
 * Most questions go through SpotBeside, which turns a place on an edge into a spot on the chain's
 * Way. End 0 is the strip's first station and end 1 its last, so AlignTips has to run before Tips,
 * Way.Ends and the strip's ends are read by one index. Surfaces and Way.Patches share their
 * indices wherever both are used.
 */
#include "round/ChainStrips.h"

#include <BRepAdaptor_Curve.hxx>
#include <TopExp.hxx>
#include <algorithm>
#include <cmath>

// Walks from vertex to vertex and takes whichever remaining edge touches the current one. An open
// chain starts at its first tip, a closed one at its first listed edge.
std::vector<int> ArrangeEdges(const SharpSolid& iSolid, const StripChain& iChain) {
  std::vector<int> way{iChain.IsClosed ? iChain.Of.Edges[0] : iChain.Tips[0].Edge}, rest = iChain.Of.Edges;
  std::erase(rest, way[0]);
  const auto isAt = [&](int iEdge, int iVertex) {
    return std::ranges::find(iSolid.EdgesAt(iVertex), iEdge) != iSolid.EdgesAt(iVertex).end();
  };
  TopoDS_Vertex ends[2];
  TopExp::Vertices(iSolid.Net().GetEdge(way[0]), ends[0], ends[1]);
  // The walk goes on from the far end of the first edge: for an open chain the end that isn't the
  // tip, for a closed one simply the second.
  int vertex = iSolid.FindVertex(ends[iChain.IsClosed || iSolid.FindVertex(ends[0]) == iChain.Tips[0].Vertex ? 1 : 0]);
  while (!rest.empty()) {
    auto next = std::ranges::find_if(rest, [&](int iEdge) { return isAt(iEdge, vertex); });
    if (next == rest.end()) {  // beyond a gap
      // A closed chain isn't led over a gap, so the result may then hold fewer edges than the
      // chain.
      if (iChain.IsClosed) break;
      const gp_Vec before = iSolid.PointOf(vertex);
      next = std::ranges::min_element(rest, {}, [&](int iEdge) { return iSolid.Net().GapToLine(iEdge, before); });
      TopExp::Vertices(iSolid.Net().GetEdge(*next), ends[0], ends[1]);
      // The jump enters the new edge at its nearer end, so that the step below leaves it by the
      // farther one.
      vertex = iSolid.FindVertex(*std::ranges::min_element(
          ends, {}, [&](const TopoDS_Vertex& iEnd) { return (iSolid.PointOf(iSolid.FindVertex(iEnd)) - before).Magnitude(); }));
    }
    TopExp::Vertices(iSolid.Net().GetEdge(*next), ends[0], ends[1]);
    vertex = iSolid.FindVertex(ends[iSolid.FindVertex(ends[0]) == vertex ? 1 : 0]);
    way.push_back(*next);
    rest.erase(next);
  }
  return way;
}

// Whether the strip runs from the second tip to the first, by the edge on which the ball set out. None where that isn't known.
static std::optional<bool> IsTurned(const SharpSolid& iSolid, const StripChain& iChain) {
  // Follows the edges from the first tip to learn which way the start edge is passed, then
  // compares that with the ball's own direction there.
  int vertex = iChain.Tips[0].Vertex;
  for (const int edge : ArrangeEdges(iSolid, iChain)) {
    TopoDS_Vertex ends[2];
    TopExp::Vertices(iSolid.Net().GetEdge(edge), ends[0], ends[1]);
    const bool isForward = iSolid.FindVertex(ends[0]) == vertex;
    vertex = iSolid.FindVertex(ends[isForward ? 1 : 0]);
    if (edge != iChain.Start) continue;
    StripSpot start;
    // An edge that closes on itself has the same vertex at both ends, which tells no direction.
    if (ends[0].IsSame(ends[1]) || !SpotAt(iChain.Way, iChain.Way.StartLength, false, start)) return {};
    const BallStation& station = iChain.Way.Patches[start.Patch].Stations[start.Interval];
    const BRepAdaptor_Curve curve(iSolid.Net().GetEdge(edge));
    gp_Vec along;
    double nearest = 1e300;
    constexpr int samples = 20;
    for (int k = 1; k < samples; ++k) {
      gp_Pnt point;
      gp_Vec way;
      curve.D1(curve.FirstParameter() + (curve.LastParameter() - curve.FirstParameter()) * k / samples, point, way);
      const double away = (gp_Vec(point.XYZ()) - station.Centre).Magnitude();
      if (away >= nearest) continue;
      nearest = away;
      along = way;
    }
    // The tangent follows the curve's parameter, so it is flipped where the walk passes the edge
    // backwards. A product of 0.8 on such an edge becomes -0.8, and the strip counts as turned.
    return station.Along * along * (isForward ? 1 : -1) < 0;
  }
  return {};
}

// Trusts the start edge first and compares distances only where that gives no answer. The strip
// needs at least one station by then.
void AlignTips(const SharpSolid& iSolid, StripChain& ioChain) {
  if (const std::optional<bool> isTurned = IsTurned(iSolid, ioChain)) {
    if (*isTurned) std::swap(ioChain.Tips[0], ioChain.Tips[1]);
    return;
  }
  const gp_Vec first = ioChain.Way.Patches.front().Stations.front().Centre,
               last = ioChain.Way.Patches.back().Stations.back().Centre;
  const gp_Vec from = iSolid.PointOf(ioChain.Tips[0].Vertex), to = iSolid.PointOf(ioChain.Tips[1].Vertex);
  // Swaps only if the crossed pairing is shorter in sum: 1 + 2 against 9 + 8 swaps, a tie leaves
  // the tips as they are.
  if ((first - to).Magnitude() + (last - from).Magnitude() < (first - from).Magnitude() + (last - to).Magnitude())
    std::swap(ioChain.Tips[0], ioChain.Tips[1]);
}

// The ratio runs over the curve's parameter, not its length: 0 is the first parameter, 1 the last.
// Of all spots within ten radii the nearest to that place counts.
std::optional<StripSpot> SpotBeside(const SharpSolid& iSolid, const StripChain& iChain, int iEdge, double iRatio) {
  const BRepAdaptor_Curve curve(iSolid.Net().GetEdge(iEdge));
  const gp_Vec place(curve.Value((1 - iRatio) * curve.FirstParameter() + iRatio * curve.LastParameter()).XYZ());
  const std::vector<StripSpot> spots = SpotsNear(iChain.Way, place, 10 * iChain.Radius);
  if (spots.empty()) return {};
  const StripSpot nearest =
      *std::ranges::min_element(spots, {}, [&](const StripSpot& iSpot) { return (iSpot.Point - place).Magnitude(); });
  // A place past the strip's end also finds that end as its nearest spot, though no ball passes
  // beside it. With radius 2 and a unit direction, a place 0.01 ahead of the last centre is
  // beyond, as the limit is 0.002.
  const auto isBeyond = [&](const BallStation& iEnd, double iWay) {
    return (nearest.Point - iEnd.Centre).Magnitude() < 1e-6 * iChain.Radius &&
           (place - iEnd.Centre) * iEnd.Along * iWay > 1e-3 * iChain.Radius;
  };
  if (!iChain.Way.IsClosed &&
      (isBeyond(iChain.Way.Patches.front().Stations.front(), -1) || isBeyond(iChain.Way.Patches.back().Stations.back(), 1)))
    return {};
  return nearest;
}

// Where the ball doesn't pass there is nothing to collide with, so the answer is true; callers
// that need a ball there must ask for the spot too. The test ball is a little smaller, 4.9 for
// radius 5, so that faces it merely touches don't count.
bool HasRoom(const SharpSolid& iSolid, const StripChain& iChain, int iEdge, double iRatio) {
  const std::optional<StripSpot> spot = SpotBeside(iSolid, iChain, iEdge, iRatio);
  return !spot || iSolid.IsBallFree(spot->Point, 0.98 * iChain.Radius);
}

int CountFits(const SharpSolid& iSolid, const StripChain& iChain, int iEdge, bool iIsOnOwnFaces) {
  return int(std::ranges::count_if(std::array{0.25, 0.5, 0.75}, [&](double iRatio) {
    const std::optional<StripSpot> spot = SpotBeside(iSolid, iChain, iEdge, iRatio);
    const auto isOnOwn = [&](int iContact) { return iSolid.BorderOn(iEdge, ContactAt(iChain.Way, *spot, iContact).Face) >= 0; };
    // The spot has to be asked first: isOnOwn dereferences it, and HasRoom would say yes without
    // one.
    return spot && (!iIsOnOwnFaces || (isOnOwn(0) && isOnOwn(1))) && HasRoom(iSolid, iChain, iEdge, iRatio);
  }));
}

// Looks beside the middle of the start edge rather than at StartLength, which IsTurned uses.
std::optional<StripSpot> FindStart(const SharpSolid& iSolid, const StripChain& iChain) {
  return iChain.Way.Patches.empty() ? std::nullopt : SpotBeside(iSolid, iChain, iChain.Start, 0.5);
}
// Searches within one radius but accepts only 0.02 of it, 0.1 for radius 5. The own spot has a
// meaning only where the result is true.
bool PassesStart(const StripChain& iChain, const StripSpot& iStart, StripSpot& oOwn) {
  const std::vector<StripSpot> spots = SpotsNear(iChain.Way, iStart.Point, iChain.Radius);
  return !spots.empty() && NearestSpot(spots, iStart.Point, iChain.Radius, oOwn) < 0.02 * iChain.Radius;
}
// Not symmetric: it asks whether the start of the other lies on this strip, so swapping the two
// may change the answer.
bool RunsOver(const SharpSolid& iSolid, const StripChain& iChain, const StripChain& iOther) {
  if (iChain.Way.Openings.empty() || iOther.Way.Openings.empty() || iChain.Of.Sign != iOther.Of.Sign) return false;
  const std::optional<StripSpot> start = FindStart(iSolid, iOther);
  StripSpot own;
  return start && PassesStart(iChain, *start, own);
}

bool RunsOut(const SharpSolid& iSolid, const StripChain& iChain, int iEnd) {
  constexpr double noAngle = 1e-3;
  if (iChain.IsClosed || iChain.Way.IsFlat || iChain.Way.Ends[iEnd] != BallEnd::Flat) return false;
  const int edge = iChain.Tips[iEnd].Edge;
  TopoDS_Vertex ends[2];
  TopExp::Vertices(iSolid.Net().GetEdge(edge), ends[0], ends[1]);
  const int border = iSolid.Net().BordersOf(edge)[0];
  // TopExp gives the vertex at the curve's first parameter first, whatever the edge's orientation,
  // so this picks the end at which the angle is taken.
  const bool isAtStart = iSolid.FindVertex(ends[0]) == iChain.Tips[iEnd].Vertex;
  return std::abs(iSolid.Net().AngleAt(border, isAtStart ? 0 : 1)) < noAngle;
}

// A centre may lie 0.05 of a radius off the strip: with radius 10, one 0.4 away is found and one
// 0.6 away isn't.
std::optional<StripPlace> PlaceOf(const StripChain& iChain, const gp_Vec& iCentre) {
  StripSpot spot;
  const double radius = iChain.Radius;
  if (NearestSpot(SpotsNear(iChain.Way, iCentre, 2 * radius), iCentre, radius, spot) > 0.05 * radius) return {};
  return StripPlace{spot.Patch, spot.Interval, iChain.Way.Patches[spot.Patch].Stations[spot.Interval]};
}

// An end that falls on the border between two patches drops the one beyond.
bool EndStripAt(StripChain& ioChain, int iEnd, StripPlace iPlace) {
  // Changes only Way; Surfaces keeps its patches, whereas DropBeyond shortens both.
  std::vector<BallPatch>& patches = ioChain.Way.Patches;
  const std::vector<BallStation>& stations = patches[iPlace.Patch].Stations;
  // The station next to the cut on the kept side. Cutting the end in interval 3 makes it station
  // 3, cutting the beginning there makes it station 4.
  const std::size_t next = iPlace.Interval + (iEnd ? 0 : 1);
  const auto isKept = [&](std::size_t iStation) {  // what lies on the strip's side of the end; the next one may lie at it
    return iStation != next ? (iStation < next) == (iEnd == 1)
                            : (stations[iStation].Centre - iPlace.Station.Centre) * iPlace.Station.Along * (iEnd ? -1 : 1) >
                                  1e-6 * ioChain.Radius;
  };
  // If even the patch's farthest station on the kept side goes, the whole patch does. Otherwise
  // that station stops the search below, which steps the interval back until its kept station lies
  // clear of the cut and no interval of no length remains.
  if (!isKept(iEnd ? 0 : stations.size() - 1)) {
    if (iEnd) {
      patches.resize(iPlace.Patch);
    } else {
      // StartLength counts from the strip's beginning, so it shrinks by what is dropped there: 9
      // becomes 2 when patches of length 4 and 3 go. This must precede the erasing, which takes
      // the lengths away.
      for (int p = 0; p <= iPlace.Patch; ++p) ioChain.Way.StartLength -= patches[p].Length.back();
      patches.erase(patches.begin(), patches.begin() + iPlace.Patch + 1);
    }
    return !patches.empty();
  }
  while (!isKept(iEnd ? iPlace.Interval : iPlace.Interval + 1)) iPlace.Interval += iEnd ? -1 : 1;
  ioChain.Way = iEnd ? PartOf(ioChain.Way, nullptr, &iPlace) : PartOf(ioChain.Way, &iPlace, nullptr);
  return !ioChain.Way.Patches.empty();
}

// Past openings a strip may run on far beyond its tips, and round to the other one: what counts lies on the tip's side of its
// start, or leads straight on from there, as beside a keen corner.
std::vector<StripSpot> SpotsAtTip(const TipRef& iTip, const gp_Vec& iNear, double iReach) {
  const BallStrip& way = iTip.Chain->Way;
  std::vector<StripSpot> spots = SpotsNear(way, iNear, iReach);
  const bool isLast = iTip.End == 1;
  StripSpot start;
  const bool hasStart = SpotAt(way, way.StartLength, false, start);
  // Past the start, a spot stays only if it moves away from the vertex almost as fast as the strip
  // grows: 15 beyond, it must lie more than 13.5 further in that direction.
  const auto leadsStraightOn = [&](const StripSpot& iSpot, double iBeyondStart) {
    return hasStart && (iSpot.Point - start.Point) * (start.Point - iNear).Normalized() > 0.9 * iBeyondStart;
  };
  std::erase_if(spots, [&](const StripSpot& iSpot) {
    const double length = LengthFrom(way, iSpot, isLast);
    // Here the start doesn't decide; MakeChamferStrip sets no StartLength. With reach 10 on a
    // strip of 100, a spot 70 from the tip goes, since 70 exceeds both 20 and the 30 to the other
    // end.
    if (way.IsClosed || way.IsFlat) return length > 2 * iReach && length > LengthFrom(way, iSpot, !isLast);
    // The length from the last end to the very first spot is the whole strip's. With 100 in all
    // and the start at 60, the last tip is 40 from it.
    const double toStart = isLast ? LengthFrom(way, {0, 0, 0, {}}, true) - way.StartLength : way.StartLength;
    return length - toStart > iReach / 5 && !leadsStraightOn(iSpot, length - toStart);
  });
  return spots;
}

// Tries both tracks of one strip against both of the other and keeps the closest pair. Where it
// returns false, the spots and the second wall aren't set.
bool FindCrossing(const SharpSolid& iSolid, const TipRef (&iTips)[2], int iVertex, StripSpot (&oAt)[2], int (&oWalls)[2]) {
  const StripChain* const chains[] = {iTips[0].Chain, iTips[1].Chain};
  const double radius = std::min(chains[0]->Radius, chains[1]->Radius);
  std::vector<StripSpot> spots[2];
  for (int k = 0; k < 2; ++k) spots[k] = SpotsAtTip(iTips[k], iSolid.PointOf(iVertex), 10 * chains[k]->Radius);
  double nearest = 0.05 * radius;
  const gp_Vec vertex = iSolid.PointOf(iVertex);
  oWalls[0] = -1;
  for (int i = 0; i < 2; ++i)
    for (int j = 0; j < 2; ++j) {
      StripSpot first, second;
      const double away = NearestSpots(OnTrack(iSolid.Net(), chains[0]->Way, spots[0], i),
                                       OnTrack(iSolid.Net(), chains[1]->Way, spots[1], j), first, second, &vertex, nearest);
      // The limit shrinks only after the faces agree, so a closer pair on different faces can't
      // shut out a real crossing.
      if (away >= nearest || ContactAt(chains[0]->Way, first, i).Face != ContactAt(chains[1]->Way, second, j).Face) continue;
      nearest = away;
      oAt[0] = first;
      oAt[1] = second;
      oWalls[0] = i;
      oWalls[1] = j;
    }
  return oWalls[0] >= 0;
}

// The search sets out from the strip's very end, on both tracks alike. Surfaces must already be
// made.
std::vector<StripEnd::Place> CutAtStop(const StripChain& iChain, int iEnd, const StopSection& iStop) {
  const StripSurface& patch = iEnd ? iChain.Surfaces.back() : iChain.Surfaces.front();
  const double length = iEnd ? patch.Length : 0;
  constexpr int pieces = 24;  // with few it would cross the wall's line where both part slowly, and each takes time
  return CutPatchByPlane(patch, iStop.Ball.Point[0], iStop.Normal, {length, length}, iChain.Radius, pieces);
}

// Turns the share of an interval into a length within the patch: between stations at 6 and 10, a
// share of 0.25 gives 7. The result points into Surfaces, so it holds only until they change.
MitreSide SideAt(const StripChain& iChain, const StripSpot& iSpot, int iWall) {
  const BallPatch& patch = iChain.Way.Patches[iSpot.Patch];
  const double from = patch.Length[iSpot.Interval], to = patch.Length[iSpot.Interval + 1];
  return {&iChain.Surfaces[iSpot.Patch], from + iSpot.Share * (to - from), iWall};
}

// The patch named stays. Both lists are cut together, since SideAt reads them by the same index.
void DropBeyond(StripChain& ioChain, int iEnd, int iPatch) {
  DropPatchesBeyond(iPatch, iEnd == 1, ioChain.Way, ioChain.Surfaces);
}
