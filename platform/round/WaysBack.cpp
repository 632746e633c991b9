#include "round/WaysBack.h"

#include <BRepBndLib.hxx>
#include <BRepBuilderAPI_MakeVertex.hxx>
#include <BRepExtrema_DistShapeShape.hxx>
#include <algorithm>

#include "cut/SewnFaces.h"
#include "round/PlaceBoxes.h"
#include "round/ShorterFaces.h"

static constexpr double blameReach = 4;  // in radii

void WaysBack::Keep(const std::vector<StripCluster>& iClusters) {
  Sewing& sewing = _Sewn.emplace_back(_View.Progress);
  for (const StripCluster& cluster : iClusters) {
    SewnCluster& sewn = sewing.Clusters.emplace_back(SewnCluster{{}, cluster.Faces, 0, {}, {}});
    for (const int index : cluster.Chains) {
      sewn.Radius = std::max(sewn.Radius, _View.Plan.Chains[index].Radius);
      for (const int edge : _View.Plan.Chains[index].Of.Edges) sewn.Edges.push_back(_Solid.Net().GetEdge(edge));
    }
    for (const TopoDS_Face& face : sewn.Faces) BRepBndLib::Add(face, sewn.Box);
  }
}

// From its faces; any larger value where that is more than the most. The engine's search over a long strip takes a time that
// grows with its length: it gets only the parts that come near.
double WaysBack::DistanceTo(SewnCluster& ioCluster, const gp_Pnt& iPlace, double iMost) {
  if (ioCluster.Places.empty()) std::ranges::transform(ioCluster.Faces, std::back_inserter(ioCluster.Places), BoxesOver);
  std::vector<Bnd_Box> reach(1);
  reach[0].Set(iPlace);
  reach[0].Enlarge(iMost);
  std::vector<TopoDS_Shape> near;
  for (std::size_t face = 0; face < ioCluster.Faces.size(); ++face)
    if (IsAnyMeeting(ioCluster.Places[face], reach))
      std::ranges::copy(PartsNear(ioCluster.Faces[face], reach), std::back_inserter(near));
  if (near.empty()) return 1e300;
  const BRepExtrema_DistShapeShape distance(BRepBuilderAPI_MakeVertex(iPlace).Vertex(), GatherShapes(near));
  return distance.IsDone() ? distance.Value() : 1e300;
}

// The strips at the place, or nearest to it, as they widen the faces that they end on; where several meet, the last ones.
WaysBack::Blame WaysBack::FindBlame(const gp_Pnt& iPlace, std::size_t iFrom, std::size_t iTo) {
  constexpr double beside = 0.05;  // in radii: places come from triangles
  Bnd_Box box;
  box.Set(iPlace);
  Blame blame{_Sewn.size()};
  double nearest = 1e300;
  for (std::size_t k = iTo; k-- > iFrom;)
    for (SewnCluster& cluster : _Sewn[k].Clusters) {
      const double most = std::min(blameReach * cluster.Radius, nearest - beside * cluster.Radius);
      if (cluster.Box.IsVoid() || cluster.Box.Distance(box) > most) continue;  // spares the faces
      const double distance = DistanceTo(cluster, iPlace, most);
      if (distance > most) continue;
      nearest = distance;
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

// The sewing that brought the first of these faults, of which those stay that came with it; without any place, the first with
// which something is wrong. A fault stays once it is there, so that few of the solids between have to be looked at: those before
// and after the strip next to it first. None where they were there before all of them.
std::optional<std::size_t> WaysBack::FindSpoiling(std::vector<gp_Pnt>& ioFaults, const SkinCheck& iFindFaults) {
  const double beside = _View.Task.SmallestRadius();
  const auto findAlready = [&](std::size_t iSewing) {
    std::optional<std::vector<gp_Pnt>> faults = iFindFaults(_Sewn[iSewing].Before.Shape);
    _Sewn[iSewing].IsSoundBefore = !faults;
    if (!faults || ioFaults.empty()) return faults;
    std::vector<gp_Pnt> already;
    std::ranges::copy_if(ioFaults, std::back_inserter(already), [&](const gp_Pnt& iFault) {
      return std::ranges::any_of(*faults, [&](const gp_Pnt& iOther) { return iOther.Distance(iFault) < beside; });
    });
    return already.empty() ? std::nullopt : std::optional(already);
  };
  std::size_t sound = 0, spoilt = _Sewn.size();
  for (std::size_t k = 0; k < _Sewn.size(); ++k)
    if (_Sewn[k].IsSoundBefore) sound = k;
  const std::size_t nearest = ioFaults.empty() ? spoilt : FindBlame(ioFaults[0], sound, spoilt).Sewing;
  const auto isBetween = [&](std::size_t iSewing) { return iSewing > sound && iSewing < spoilt; };
  // What balls had rounded before anything that can be taken back may have brought them, too.
  if (!_Sewn[0].Before.Strips.empty() && sound == 0 && !_Sewn[0].IsSoundBefore && findAlready(0)) return {};
  while (spoilt > sound + 1) {
    const std::size_t middle = isBetween(nearest + 1) ? nearest + 1 : isBetween(nearest) ? nearest : (sound + spoilt) / 2;
    if (std::optional<std::vector<gp_Pnt>> already = findAlready(middle)) {
      spoilt = middle;
      ioFaults = std::move(*already);
    } else {
      sound = middle;
    }
  }
  return sound;
}

std::optional<WaysBack::Way> WaysBack::Take(const std::vector<gp_Pnt>& iFaults, const SkinCheck& iFindFaults,
                                            bool iAreAllBlamed) {
  if (_Sewn.empty()) return {};
  std::vector<gp_Pnt> faults = iFaults;
  const std::optional<std::size_t> found = FindSpoiling(faults, iFindFaults);
  if (!found) return {};
  const std::size_t spoiling = *found;
  std::vector<std::pair<gp_Pnt, Blame>> blames;
  std::size_t first = _Sewn.size();
  for (const gp_Pnt& fault : iAreAllBlamed && !iFaults.empty() ? iFaults : faults) {
    const auto isKnown = [&](const auto& iOther) { return iOther.first.Distance(fault) < iOther.second.Of->Radius; };
    if (std::ranges::any_of(blames, isKnown)) continue;
    Blame blame = FindBlame(fault, spoiling, spoiling + 1);
    if (!blame.Of) blame = FindBlame(fault, 0, _Sewn.size());
    if (!blame.Of) continue;
    blames.emplace_back(fault, blame);
    first = std::min(first, blame.Sewing);
  }
  Way way;
  if (faults.empty())  // no place is to blame: all that came with it
    for (const SewnCluster& cluster : _Sewn[spoiling].Clusters)
      way.Spoilers.insert(way.Spoilers.end(), cluster.Edges.begin(), cluster.Edges.end());
  else if (blames.empty())
    return {};
  for (const auto& [fault, blame] : blames)
    if (iAreAllBlamed || blame.Sewing == first)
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
  _Faults.insert(_Faults.end(), faults.begin(), faults.end());
  _Known = first;
  return way;
}

bool WaysBack::IsSewnAtFaults() {
  const auto isAtFault = [&](const SewnCluster& iCluster) {
    Bnd_Box reach = iCluster.Box;
    reach.Enlarge(blameReach * iCluster.Radius);
    return std::ranges::any_of(_Faults, [&](const gp_Pnt& iFault) { return !reach.IsOut(iFault); });
  };
  bool isAny = false;
  for (; _Known < _Sewn.size(); ++_Known) isAny = isAny || std::ranges::any_of(_Sewn[_Known].Clusters, isAtFault);
  return isAny;
}

void WaysBack::ForgetBeyond(const RoundingProgress& iProgress) {
  std::erase_if(_Sewn, [&](const Sewing& iSewing) { return iSewing.Before.Strips.size() >= iProgress.Strips.size(); });
  _Known = std::min(_Known, _Sewn.size());
}

void WaysBack::ForgetBefore(const RoundingProgress& iProgress) {
  const auto isBefore = [&](const Sewing& iSewing) { return iSewing.Before.Strips.size() < iProgress.Strips.size(); };
  _Known -= std::min(_Known, std::erase_if(_Sewn, isBefore));
}
