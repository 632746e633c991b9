/*
 * Answers questions on the state that rounds hand on, and keeps its marks for stops. Stops maps an
 * edge to the vertices before which its strip ends; StopBefore adds to it, StopsBefore reads it,
 * and the two methods that forget take marks away again. FindOpenEnd compares places, not shapes,
 * so it also works for a vertex that was made anew at the same point.
 */
#include "round/RoundingProgress.h"

#include <BRep_Tool.hxx>
#include <TopoDS.hxx>
#include <algorithm>

double RoundingProgress::RadiusOf(const TopoDS_Shape& iEdge) const {
  const double* const radius = Radii.Seek(iEdge);
  return radius ? *radius : 0;
}

std::vector<TopoDS_Shape> RoundingProgress::OriginsOf(const TopoDS_Shape& iCell) const {
  std::vector<TopoDS_Shape> origins;
  // One cell may come from several origins, so the search doesn't end at the first.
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

// An edge may be left with an empty list, which StopsBefore takes for no stop.
void RoundingProgress::ForgetGuessedStops() {
  for (const auto& [edge, vertex] : GuessedStops)
    if (TopTools_ListOfShape* const vertices = Stops.ChangeSeek(edge)) vertices->Remove(vertex);
  GuessedStops.clear();
}

void RoundingProgress::ForgetStopsAtOpenEnds() {
  TopTools_DataMapOfShapeListOfShape left;
  for (TopTools_DataMapOfShapeListOfShape::Iterator stop(Stops); stop.More(); stop.Next()) {
    TopTools_ListOfShape vertices;
    for (const TopoDS_Shape& vertex : stop.Value())
      if (!FindOpenEnd(gp_Vec(BRep_Tool::Pnt(TopoDS::Vertex(vertex)).XYZ()))) vertices.Append(vertex);
    if (!vertices.IsEmpty()) left.Bind(stop.Key(), vertices);
  }
  Stops = left;
}

const OpenEnd* RoundingProgress::FindOpenEnd(const gp_Vec& iPoint) const {
  const OpenEnd* nearest = nullptr;  // where two strips stopped before each other both ends are near
  double gap = 1e300;
  for (const OpenEnd& end : OpenEnds) {
    const double away = (iPoint - end.Corner).Magnitude();
    // With a radius of 5 only ends less than 0.05 away count, and after one at 0.02 only those
    // nearer still.
    if (away >= std::min(gap, 0.01 * end.Stop.Ball.Radius)) continue;
    gap = away;
    nearest = &end;
  }
  return nearest;
}
