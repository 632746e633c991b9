/*
 * Finds the point of a body or a single cell that is nearest to a given point, with the cell that
 * carries it. The search over a body sorts the cells by the distance to their boxes and searches
 * them in that order under a bound that shrinks with each better place, so it can stop at the
 * first box that is too far.
 */
#include "operators/ZorBodySearch.h"

#include <algorithm>

#include "topology/ZorBodyTable.h"

namespace {

constexpr double Tie = 1e-9;  // mm: places that are apart by less are equally near

// An end of the edge that lies there within the resolution stands for the place.
ZorCell* FindCellOnEdge(ZorEdge* iEdge, const ZorMathPoint& iPoint) {
  const double resolution = iEdge->GetFactory()->GetResolution();
  // When both ends are within the resolution, the start vertex is taken.
  for (ZorVertex* vertex : {iEdge->GetStartVertex(), iEdge->GetEndVertex()})
    if (vertex->GetMathPoint().DistanceTo(iPoint) <= resolution) return vertex;
  return iEdge;
}

}  // namespace

ZorBodyPlace ZorFindNearestOnCell(ZorCell* iCell, const ZorMathPoint& iPoint, double iBound) {
  ZorBodyPlace place;
  if (auto* vertex = dynamic_cast<ZorVertex*>(iCell)) {
    place = {vertex->GetMathPoint().DistanceTo(iPoint), vertex->GetMathPoint(), vertex, {}, {}};
  } else if (auto* edge = dynamic_cast<ZorEdge*>(iCell)) {
    const std::shared_ptr<ZorCurveFeet> feet = ZorFeetOfEdge(edge);
    const ZorCurveMinimum nearest = feet->FindNearest(iPoint);
    const ZorMathPoint point = feet->EvalPoint(nearest.Param);
    place = {nearest.Distance, point, FindCellOnEdge(edge, point), edge->GetEdgeCurve()->CreateParam(nearest.Param), {}};
  } else {
    // What is neither vertex nor edge must be a face, as the cast isn't checked.
    auto* face = static_cast<ZorFace*>(iCell);
    const ZorFacePlace nearest = ZorFaceSearch::Of(face)->FindNearest(iPoint, iBound);
    place = {nearest.Distance, nearest.Point, nearest.Edge ? FindCellOnEdge(nearest.Edge, nearest.Point) : face,
             nearest.EdgeParam, nearest.Param};
  }
  // Beyond the bound the place is empty: infinite distance and no cell.
  return place.Distance <= iBound ? place : ZorBodyPlace();
}

ZorBodyPlace ZorFindNearestOnBody(const ZorBody* iBody, const ZorMathPoint& iPoint, double iBound) {
  const ZorBodyTable& table = iBody->GetTable();
  struct Candidate {
    double Distance;  // to its box
    std::size_t Rank;
    ZorCell* Cell;
  };
  std::vector<Candidate> candidates;
  std::size_t rank = 0;
  const auto add = [&](ZorCell* iCell) {
    const double distance = iCell->GetBoundingBox().DistanceTo(iPoint);
    if (distance <= iBound) candidates.push_back({distance, rank, iCell});
    // Counts the cells left out too, so ranks keep the order of faces, free edges and free
    // vertices.
    rank++;
  };
  // Borders are searched with the cells that they bound.
  for (ZorFace* face : table.Faces()) add(face);
  for (std::size_t i = 0; i < table.Edges().size(); i++)
    if (table.FacesOf(static_cast<int>(i)).empty()) add(table.Edges()[i]);
  for (std::size_t i = 0; i < table.Vertices().size(); i++)
    if (table.EdgesOf(static_cast<int>(i)).empty()) add(table.Vertices()[i]);
  std::sort(candidates.begin(), candidates.end(), [](const Candidate& first, const Candidate& second) {
    return std::pair(first.Distance, first.Rank) < std::pair(second.Distance, second.Rank);
  });

  ZorBodyPlace nearest;
  for (const Candidate& candidate : candidates) {
    // The tie is added so that an equally near cell is still searched and can win by its rank.
    const double bound = std::min(iBound, nearest.Distance + Tie);
    // No cell is nearer than its box, so none of the remaining ones can do better.
    if (candidate.Distance > bound) break;
    const ZorBodyPlace place = ZorFindNearestOnCell(candidate.Cell, iPoint, bound);
    const bool isTie = std::abs(place.Distance - nearest.Distance) <= Tie;
    // With a face of rank 3 already found at 5 mm, one of rank 1 at the same distance replaces it.
    if (isTie ? candidate.Rank > rank : place.Distance > nearest.Distance) continue;
    nearest = place;
    rank = candidate.Rank;
  }
  return nearest;
}
