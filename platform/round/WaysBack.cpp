#include "round/WaysBack.h"

#include <BRepBndLib.hxx>
#include <BRepBuilderAPI_MakeVertex.hxx>
#include <BRepExtrema_DistShapeShape.hxx>
#include <algorithm>

#include "cut/SewnFaces.h"

static constexpr double blameReach = 4;  // in radii

void WaysBack::Keep(const std::vector<StripCluster>& iClusters) {
  Sewing& sewing = _Sewn.emplace_back(Sewing{_View.Progress, {}});
  for (const StripCluster& cluster : iClusters) {
    SewnCluster& sewn = sewing.Clusters.emplace_back(SewnCluster{{}, cluster.Faces, 0, {}});
    for (const int index : cluster.Chains) {
      sewn.Radius = std::max(sewn.Radius, _View.Plan.Chains[index].Radius);
      for (const int edge : _View.Plan.Chains[index].Of.Edges) sewn.Edges.push_back(_Solid.Net().GetEdge(edge));
    }
    for (const TopoDS_Face& face : sewn.Faces) BRepBndLib::Add(face, sewn.Box);
    sewn.Box.Enlarge(blameReach * sewn.Radius);
  }
}

// The strips at the place, or nearest to it, as they widen the faces that they end on; where several meet, the last ones.
WaysBack::Blame WaysBack::FindBlame(const gp_Pnt& iPlace) const {
  constexpr double beside = 0.05;  // in radii: places come from triangles
  const TopoDS_Vertex place = BRepBuilderAPI_MakeVertex(iPlace);
  Blame blame{_Sewn.size()};
  double nearest = 1e300;
  for (std::size_t k = _Sewn.size(); k-- > 0;)
    for (const SewnCluster& cluster : _Sewn[k].Clusters) {
      if (cluster.Box.IsOut(iPlace)) continue;
      const BRepExtrema_DistShapeShape distance(place, GatherShapes({cluster.Faces.begin(), cluster.Faces.end()}));
      if (!distance.IsDone() || distance.Value() > std::min(blameReach * cluster.Radius, nearest - beside * cluster.Radius))
        continue;
      nearest = distance.Value();
      blame = {k, &cluster};
    }
  return blame;
}

// Of edges about as near any may be the one.
std::vector<TopoDS_Edge> WaysBack::FindEdgesToBlame(const SewnCluster& iCluster, const gp_Pnt& iPlace) {
  constexpr double beside = 0.5;  // in radii
  std::vector<double> distances;
  for (const TopoDS_Edge& edge : iCluster.Edges) {
    const BRepExtrema_DistShapeShape distance(BRepBuilderAPI_MakeVertex(iPlace).Vertex(), edge);
    distances.push_back(distance.IsDone() ? distance.Value() : 1e300);
  }
  const double nearest = distances.empty() ? 0 : std::ranges::min(distances);
  std::vector<TopoDS_Edge> edges;
  for (std::size_t k = 0; k < distances.size(); ++k)
    if (distances[k] <= nearest + beside * iCluster.Radius) edges.push_back(iCluster.Edges[k]);
  return edges;
}

std::optional<WaysBack::Way> WaysBack::Take(const std::vector<gp_Pnt>& iFaults) {
  std::vector<std::pair<gp_Pnt, Blame>> blames;
  std::size_t first = _Sewn.size();
  for (const gp_Pnt& fault : iFaults) {
    const auto isKnown = [&](const auto& iOther) { return iOther.first.Distance(fault) < iOther.second.Of->Radius; };
    if (std::ranges::any_of(blames, isKnown)) continue;
    const Blame blame = FindBlame(fault);
    if (!blame.Of) continue;
    blames.emplace_back(fault, blame);
    first = std::min(first, blame.Sewing);
  }
  if (blames.empty()) return {};
  Way way;
  for (const auto& [fault, blame] : blames)
    if (blame.Sewing == first)  // the others may not come again
      for (const TopoDS_Edge& edge : FindEdgesToBlame(*blame.Of, fault)) way.Spoilers.push_back(edge);
  // Where a turn was widened along one of them before, that would spoil the skin again.
  const auto isAlongSpoiler = [&](const SewnCluster& iCluster) {
    return std::ranges::any_of(iCluster.Edges, [&](const TopoDS_Edge& iEdge) {
      return std::ranges::any_of(way.Spoilers, [&](const TopoDS_Edge& iSpoiler) { return iSpoiler.IsSame(iEdge); });
    });
  };
  const auto isToBlame = [&](const Sewing& iSewing) { return std::ranges::any_of(iSewing.Clusters, isAlongSpoiler); };
  first = std::size_t(std::ranges::find_if(_Sewn, isToBlame) - _Sewn.begin());
  way.Before = std::move(_Sewn[first].Before);
  _Sewn.erase(_Sewn.begin() + std::ptrdiff_t(first), _Sewn.end());
  return way;
}

void WaysBack::ForgetBeyond(const RoundingProgress& iProgress) {
  std::erase_if(_Sewn, [&](const Sewing& iSewing) { return iSewing.Before.Strips.size() >= iProgress.Strips.size(); });
}
