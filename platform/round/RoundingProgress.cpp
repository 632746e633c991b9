#include "round/RoundingProgress.h"

#include <algorithm>

double RoundingProgress::RadiusOf(const TopoDS_Shape& iEdge) const {
  const double* const radius = Radii.Seek(iEdge);
  return radius ? *radius : 0;
}

std::vector<TopoDS_Shape> RoundingProgress::OriginsOf(const TopoDS_Shape& iCell) const {
  std::vector<TopoDS_Shape> origins;
  for (const RoundedSolid::Link& link : Links)
    if (!link.IsNew && link.Image.IsSame(iCell)) origins.push_back(link.Origin);
  if (origins.empty()) origins.push_back(iCell);
  return origins;
}

bool RoundingProgress::StopsBefore(const TopoDS_Shape& iVertex, const TopoDS_Shape& iEdge) const {
  const TopTools_ListOfShape* const vertices = Stops.Seek(iEdge);
  const auto isVertex = [&](const TopoDS_Shape& iKnown) { return iKnown.IsSame(iVertex); };
  return vertices && std::any_of(vertices->begin(), vertices->end(), isVertex);
}
void RoundingProgress::StopBefore(const TopoDS_Shape& iVertex, const TopoDS_Shape& iEdge) {
  if (!Stops.IsBound(iEdge)) Stops.Bind(iEdge, {});
  Stops.ChangeFind(iEdge).Append(iVertex);
}

void RoundingProgress::ForgetGuessedStops() {
  for (const auto& [edge, vertex] : GuessedStops)
    if (TopTools_ListOfShape* const vertices = Stops.ChangeSeek(edge)) vertices->Remove(vertex);
  GuessedStops.clear();
}

const OpenEnd* RoundingProgress::FindOpenEnd(const gp_Vec& iPoint) const {
  const auto found = std::ranges::find_if(
      OpenEnds, [&](const OpenEnd& iEnd) { return (iPoint - iEnd.Corner).Magnitude() < 0.01 * iEnd.Stop.Ball.Radius; });
  return found == OpenEnds.end() ? nullptr : &*found;
}
