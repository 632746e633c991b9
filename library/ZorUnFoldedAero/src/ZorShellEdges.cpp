/*
 * Finds the stretch of one shell edge that runs along a start, a middle and an end point. The
 * middle point chooses the edge, and the other two are then sought on that edge alone, so the
 * answer doesn't span two edges. An empty result means no edge was near enough or the points don't
 * follow each other.
 */
#include "ZorShellEdges.h"

#include <algorithm>

#include "search/ZorPointSolutions.h"

bool ZorLiesOnEdge(ZorCell* iCell, const ZorBody* iShell) {
  if (iShell->Contains(iCell)) return true;
  // A cell outside the shell also counts when it rests on a vertex or an edge; resting inside a
  // face, of dimension 2, isn't enough.
  return std::ranges::any_of(iCell->GetSupports(iShell), [](const ZorCellUse& on) { return on.Cell->GetDimension() < 2; });
}

static ZorPlaceOnEdge FindOnEdge(ZorEdge* iEdge, const ZorMathPoint& iPoint, double& oDistance) {
  ZorPointOnCurveSearch search(iEdge->GetFactory(), iPoint, iEdge->GetEdgeCurve(), ZorPointSearch::Nearest);
  search.SetLimits(iEdge->GetLimits());
  search.Run();
  oDistance = search.GetDistance();
  return {iEdge, search.GetParam()};
}

// The nearest place on an edge of the shell within the distance.
static std::optional<ZorPlaceOnEdge> FindShellEdge(const ZorBody* iShell, const ZorMathPoint& iPoint, double iDistance) {
  std::optional<ZorPlaceOnEdge> found;
  double least = iDistance;
  for (ZorEdge* edge : iShell->GetCells<ZorEdge>()) {
    // Spares the search on edges whose box is already farther away than the best place so far.
    if (edge->GetBoundingBox().DistanceTo(iPoint) > least) continue;
    double distance;
    const ZorPlaceOnEdge place = FindOnEdge(edge, iPoint, distance);
    // On a tie the edge found first stays.
    if (distance > least || (found && distance == least)) continue;
    least = distance;
    found = place;
  }
  return found;
}

std::optional<ZorLimitedCurve> ZorFindShellCurve(const ZorBody* iShell, const ZorMathPoint& iStart, const ZorMathPoint& iMiddle,
                                                 const ZorMathPoint& iEnd, double iDistance) {
  const std::optional<ZorPlaceOnEdge> middle = FindShellEdge(iShell, iMiddle, iDistance);
  if (!middle) return std::nullopt;
  double toStart, toEnd;
  const ZorCrvParam start = FindOnEdge(middle->Edge, iStart, toStart).Param, end = FindOnEdge(middle->Edge, iEnd, toEnd).Param;
  // True when the parameters run one way: 0.2, 0.5, 0.9 and 0.9, 0.5, 0.2 pass, but 0.2, 0.9, 0.5
  // gives true against false.
  const bool isBetween = (start < middle->Param) == (middle->Param < end);
  if (toStart > iDistance || toEnd > iDistance || !isBetween) return std::nullopt;
  return ZorLimitedCurve{middle->Edge->GetEdgeCurve(), ZorCrvLimits(start, end), static_cast<short>(start < end ? 1 : -1)};
}
