#include "lean/WallRim.h"

#include <BRepAdaptor_Curve.hxx>
#include <BRep_Tool.hxx>
#include <algorithm>
#include <cmath>
#include <iterator>

namespace {

// A place of a wall's border, seen from outside with the rim on top.
struct RimPlace {
  double Across, Up;
  gp_Pnt Point;
  // Of the line to another place, over a third one.
  double HeightOver(const RimPlace& iEnd, const RimPlace& iThird) const {
    return Up + (iEnd.Up - Up) * (iThird.Across - Across) / (iEnd.Across - Across) - iThird.Up;
  }
};
using RimPlaces = std::vector<RimPlace>;

// The places that a tight string over the wall would touch, from one side to the other.
RimPlaces FindRimHull(const std::vector<RimPlaces>& iEdges) {
  RimPlaces all, hull;
  for (const RimPlaces& edge : iEdges) all.insert(all.end(), edge.begin(), edge.end());
  std::ranges::sort(all, [](const RimPlace& iOne, const RimPlace& iOther) {
    return std::pair(iOne.Across, iOne.Up) < std::pair(iOther.Across, iOther.Up);
  });
  for (const RimPlace& place : all) {
    constexpr double same = 1e-6;
    while (!hull.empty() && place.Across - hull.back().Across < same && place.Up >= hull.back().Up) hull.pop_back();
    if (!hull.empty() && place.Across - hull.back().Across < same) continue;
    while (hull.size() > 1 && std::prev(hull.end(), 2)->HeightOver(place, hull.back()) >= -same) hull.pop_back();
    hull.push_back(place);
  }
  return hull;
}

}  // namespace

gp_Vec FindLeaningNormal(const std::vector<TopoDS_Face>& iWall, const gp_Vec& iNormal, const DraftWay& iWay) {
  constexpr int steps = 8;
  constexpr double most = 0.5, onLine = 1e-4, level = 1e-4;
  const gp_Vec out = (iNormal - iWay.Pull * (iNormal * iWay.Pull)).Normalized(), across = iWay.Pull ^ out;
  const gp_Vec levelNormal = out * iWay.Cosine + iWay.Pull * iWay.Sine;
  std::vector<RimPlaces> edges;
  for (const TopoDS_Face& face : iWall)
    for (TopExp_Explorer each(face, TopAbs_EDGE); each.More(); each.Next()) {
      if (BRep_Tool::Degenerated(TopoDS::Edge(each.Current()))) continue;
      const BRepAdaptor_Curve curve(TopoDS::Edge(each.Current()));
      const double first = curve.FirstParameter(), last = curve.LastParameter();
      RimPlaces& places = edges.emplace_back();
      for (int k = 0; k <= steps; ++k) {
        const gp_Pnt point = curve.Value(first + (last - first) * k / steps);
        places.push_back({across * gp_Vec(point.XYZ()), -iWay.LevelOf(point), point});
      }
    }
  const RimPlaces hull = FindRimHull(edges);
  if (hull.size() < 2) return levelNormal;
  const double width = hull.back().Across - hull.front().Across;
  for (std::size_t k = 1; k < hull.size(); ++k) {
    const RimPlace &from = hull[k - 1], &to = hull[k];
    if (to.Across - from.Across < most * width || std::abs(to.Up - from.Up) < level * (to.Across - from.Across)) continue;
    double straight = 0;
    for (const RimPlaces& edge : edges)
      if (std::ranges::all_of(edge, [&](const RimPlace& iPlace) { return std::abs(from.HeightOver(to, iPlace)) < onLine; }))
        straight += std::abs(edge.back().Across - edge.front().Across);
    const gp_Vec rim = gp_Vec(from.Point, to.Point).Normalized();
    if (straight < most * width || (rim ^ iWay.Pull).Magnitude() < std::sin(iWay.Angle + SteepestRim)) continue;
    if (const auto lean = iWay.LeanAt(rim, out)) return lean->Normal;
  }
  return levelNormal;
}
