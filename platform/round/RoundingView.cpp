/*
 * Works out by which law the radius changes along a chain, and the places where it is given. A
 * chain that varies of itself gets a linear law and places near both ends of its edges; otherwise
 * the law is that of an asked edge from which one of its edges stems. Without a law there are no
 * places.
 */
#include "round/RoundingView.h"

#include <BRepAdaptor_Curve.hxx>
#include <algorithm>

const VaryingRadius* RoundingView::FindVarying(const StripChain& iChain) const {
  // Static, since its address is handed out.
  static const VaryingRadius betweenEdges{.Places = {}, .IsLinear = true};
  if (iChain.Varies) return &betweenEdges;
  if (!Task.HasVarying) return nullptr;
  for (const int edge : iChain.Of.Edges)
    for (const TopoDS_Shape& origin : Progress.OriginsOf(Solid.Net().GetEdge(edge)))
      for (const EdgeToRound& asked : Task.Asked)
        if (asked.Varying && asked.Edge.IsSame(origin)) return asked.Varying.get();
  return nullptr;
}

// Edges that were asked for have one radius, but for what is needed near their ends.
static std::vector<RadiusPlace> FindPlacesOnEdges(const RoundingView& iView, const StripChain& iChain) {
  constexpr double most = 0.3;  // of an edge
  std::vector<RadiusPlace> places;
  for (const int edge : iChain.Of.Edges) {
    // With LevelFrom 2 an edge of length 10 gets places at 0.2 and 0.8. One of length 4 would get
    // 0.5 twice, so the cap makes it 0.3 and 0.7, and the two stay apart and in order.
    const double radius = iView.RadiusOf(edge), share = std::min(most, iChain.LevelFrom / iView.Solid.LengthOf(edge));
    const BRepAdaptor_Curve curve(iView.Solid.Net().GetEdge(edge));
    for (const double at : {share, 1 - share}) {
      if (radius == 0) continue;
      gp_Pnt point;
      gp_Vec along;
      curve.D1((1 - at) * curve.FirstParameter() + at * curve.LastParameter(), point, along);
      places.push_back({gp_Vec(point.XYZ()), along.Normalized(), radius});
    }
  }
  return places;
}

// At corners with other strips the radius is held, for all to have one ball there.
std::vector<RadiusPlace> RoundingView::FindPlaces(const StripChain& iChain) const {
  const VaryingRadius* const varying = FindVarying(iChain);
  if (!varying) return {};
  if (iChain.Varies) return FindPlacesOnEdges(*this, iChain);
  std::vector<TopoDS_Edge> edges, origins;
  for (const int edge : iChain.Of.Edges) {
    edges.push_back(Solid.Net().GetEdge(edge));
    for (const TopoDS_Shape& origin : Progress.OriginsOf(edges.back())) origins.push_back(TopoDS::Edge(origin));
  }
  std::vector<RadiusPlace> places = FindRadiusPlaces(*varying, edges, origins);
  // Endings is asked last, for a vertex that a tip has and that lies at the place.
  for (RadiusPlace& place : places)
    for (const StripTip& tip : iChain.Tips)
      if (tip.Edge >= 0 && (Solid.PointOf(tip.Vertex) - place.Point).Magnitude() < 1e-6 && Plan.Endings.at(tip.Vertex).size() > 1)
        place.Hold = 2 * place.Radius;
  return places;
}
