#include "round/RoundingView.h"

const VaryingRadius* RoundingView::FindVarying(const StripChain& iChain) const {
  if (!Task.HasVarying) return nullptr;
  for (const int edge : iChain.Of.Edges)
    for (const TopoDS_Shape& origin : Progress.OriginsOf(Solid.Net().GetEdge(edge)))
      for (const EdgeToRound& asked : Task.Asked)
        if (asked.Varying && asked.Edge.IsSame(origin)) return asked.Varying.get();
  return nullptr;
}

// At corners with other strips the radius is held, for all to have one ball there.
std::vector<RadiusPlace> RoundingView::FindPlaces(const StripChain& iChain) const {
  const VaryingRadius* const varying = FindVarying(iChain);
  if (!varying) return {};
  std::vector<TopoDS_Edge> edges, origins;
  for (const int edge : iChain.Of.Edges) {
    edges.push_back(Solid.Net().GetEdge(edge));
    for (const TopoDS_Shape& origin : Progress.OriginsOf(edges.back())) origins.push_back(TopoDS::Edge(origin));
  }
  std::vector<RadiusPlace> places = FindRadiusPlaces(*varying, edges, origins);
  for (RadiusPlace& place : places)
    for (const StripTip& tip : iChain.Tips)
      if (tip.Edge >= 0 && (Solid.PointOf(tip.Vertex) - place.Point).Magnitude() < 1e-6 && Plan.Endings.at(tip.Vertex).size() > 1)
        place.Hold = 2 * place.Radius;
  return places;
}
