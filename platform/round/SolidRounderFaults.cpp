#include <BRepAdaptor_Curve.hxx>
#include <BRepBndLib.hxx>
#include <BRepBuilderAPI_MakeVertex.hxx>
#include <BRepExtrema_DistShapeShape.hxx>
#include <algorithm>

#include "cut/SewnFaces.h"
#include "round/SolidRounderRun.h"

// A strip may be sewn in soundly and spoil the skin all the same: it covers a place where a ball has room, for one. Its caller's
// check tells that in the end. Then the solid goes back to how it was before that strip, the edges beside the place stay sharp,
// and the rounds go on from there.

static constexpr double blameReach = 4;  // in radii

void SolidRounderRun::KeepWayBack(const std::vector<StripCluster>& iClusters) {
  Sewing& sewing = _Sewn.emplace_back(Sewing{_Progress, {}, _Phase});
  for (const StripCluster& cluster : iClusters) {
    SewnCluster& sewn = sewing.Clusters.emplace_back(SewnCluster{{}, cluster.Faces, 0, {}});
    for (const int index : cluster.Chains) {
      sewn.Radius = std::max(sewn.Radius, _Plan.Chains[index].Radius);
      for (const int edge : _Plan.Chains[index].Of.Edges) sewn.Edges.push_back(_Solid.Net().GetEdge(edge));
    }
    for (const TopoDS_Face& face : sewn.Faces) BRepBndLib::Add(face, sewn.Box);
    sewn.Box.Enlarge(blameReach * sewn.Radius);
  }
}

// The strips at the place, or nearest to it, as they widen the faces that they end on; where several meet, the last ones.
SolidRounderRun::Blame SolidRounderRun::FindBlame(const gp_Pnt& iPlace) const {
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

// False where no strip is to blame.
bool SolidRounderRun::GoBackBefore(const std::vector<gp_Pnt>& iFaults) {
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
  if (blames.empty()) return false;
  const Sewing sewing = std::move(_Sewn[first]);  // with the clusters blamed
  _Sewn.erase(_Sewn.begin() + std::ptrdiff_t(first), _Sewn.end());
  GoBackTo(sewing.Before);
  const bool isOfStretches = sewing.Of == Phase::StretchesToCorners || sewing.Of == Phase::Stretches;
  for (const auto& [fault, blame] : blames) {
    if (blame.Sewing != first) continue;  // it may not come again
    for (const TopoDS_Edge& edge : FindEdgesToBlame(*blame.Of, fault))
      if (isOfStretches) {  // others of the same edge go on
        const BRepAdaptor_Curve curve(edge);
        _SpoiltAt.push_back(curve.Value((curve.FirstParameter() + curve.LastParameter()) / 2));
        _Progress.Refused.Add(edge);
      } else {
        for (const TopoDS_Shape& origin : _Progress.OriginsOf(edge)) _Spoilers.Add(origin);
      }
  }
  ReadSolid();
  if (isOfStretches) {
    _Phase = sewing.Of;
    RunRounds();
    if (_Phase == Phase::StretchesToCorners) GoOnWithStretches(Phase::Stretches);
    RejoinDivided();
    return true;
  }
  for (TopTools_DataMapOfShapeReal::Iterator edge(_Progress.Radii); edge.More(); edge.Next())
    if (std::ranges::any_of(_Progress.OriginsOf(edge.Key()),
                            [&](const TopoDS_Shape& iOrigin) { return _Spoilers.Contains(iOrigin); }))
      _Progress.Refused.Add(edge.Key());
  if (sewing.Of == Phase::Ridges) return true;
  RunAllRounds();
  RejoinDivided();
  ReadSolid();
  RoundRidges();
  return true;
}

// Of edges about as near any may be the one.
std::vector<TopoDS_Edge> SolidRounderRun::FindEdgesToBlame(const SewnCluster& iCluster, const gp_Pnt& iPlace) const {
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

bool SolidRounderRun::IsSpoilt(const TopoDS_Shape& iPiece) const {
  return std::ranges::any_of(_SpoiltAt, [&](const gp_Pnt& iPlace) {
    const BRepExtrema_DistShapeShape distance(BRepBuilderAPI_MakeVertex(iPlace).Vertex(), iPiece);
    return distance.IsDone() && distance.Value() < _Solid.Net().GetDeflection();
  });
}

bool SolidRounderRun::TakeBackFaults(const SkinCheck& iFindFaults) {
  constexpr int mostTimes = 12;
  for (int time = 0;; ++time) {
    const std::optional<std::vector<gp_Pnt>> faults = iFindFaults(_Progress.Shape);
    if (!faults) return true;
    if (time == mostTimes || !GoBackBefore(*faults)) return false;
  }
}
