/*
 * Shifts the curves that edges have on toroidal faces by whole turns, by the same amount
 * throughout a face, so that its second parameter begins in the first turn and its outline stays
 * joined.
 */
#include "engine/LiftedTori.h"

#include <BRepTools.hxx>
#include <BRep_Builder.hxx>
#include <BRep_Tool.hxx>
#include <Geom2d_Curve.hxx>
#include <Geom_ToroidalSurface.hxx>
#include <algorithm>
#include <cmath>

#include "engine/ZorShapeParts.h"

double FindLiftOnTorus(double iLowV) {
  constexpr double roughness = 1e-9;
  // A range from -1.57 gives floor(-0.25) = -1 and so a lift of 6.28, while the roughness leaves
  // one from -1e-10 where it is.
  return -2 * M_PI * std::floor((iLowV + roughness) / (2 * M_PI));
}

void LiftTori(const TopoDS_Shape& ioNew, const TopoDS_Shape& iOld) {
  std::vector<Handle(Geom_Surface)> kept;
  for (const TopoDS_Face& face : FacesIn(iOld)) kept.push_back(BRep_Tool::Surface(face));
  for (const TopoDS_Face& face : FacesIn(ioNew)) {
    const Handle(Geom_Surface) surface = BRep_Tool::Surface(face);
    if (!surface->IsKind(STANDARD_TYPE(Geom_ToroidalSurface)) || std::ranges::find(kept, surface) != kept.end()) continue;
    double lowU = 0, highU = 0, lowV = 0, highV = 0;
    BRepTools::UVBounds(face, lowU, highU, lowV, highV);
    const double lift = FindLiftOnTorus(lowV);
    const std::vector<TopoDS_Edge> edges = EdgesIn(face);
    // A seam has two curves on its face, which the single one below would replace.
    if (lift == 0 || std::ranges::any_of(edges, [&](const TopoDS_Edge& iEdge) { return BRep_Tool::IsClosed(iEdge, face); }))
      continue;
    for (const TopoDS_Edge& edge : edges) {
      double first = 0, last = 0;
      const auto curve = Handle(Geom2d_Curve)::DownCast(BRep_Tool::CurveOnSurface(edge, face, first, last)->Copy());
      curve->Translate(gp_Vec2d(0, lift));
      BRep_Builder().UpdateEdge(edge, curve, face, BRep_Tool::Tolerance(edge));
    }
  }
}
