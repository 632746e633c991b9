/*
 * Groups the chains of a plan into clusters that must be made together, and tells which clusters
 * should wait for others. Chains are joined where they share a ball, mitre, step or strait. The
 * tests that follow compare a cluster with other strips by their lengths, kinds, ways and end
 * corners, and change nothing in the plan. Where a longer strip has precedence it must be strictly
 * longer, so two of equal length don't hold each other up. If waiting has come to a deadlock, the
 * last function picks a strip to be made in part.
 */
#include "round/ClusterOrder.h"

#include <BRep_Tool.hxx>
#include <algorithm>
#include <cmath>
#include <numeric>

#include "round/StripSpots.h"

// Chains point to one another until one points to itself, the root of its group. If 0 and 1 share
// a corner and a strait has the chains 1 and 2, 1 is hung on 0, then 0 on 2, which gives the
// clusters 0, 1, 2 and, alone, 3.
std::vector<StripCluster> FindClusters(const RoundingPlan& iPlan) {
  std::vector<int> roots(iPlan.Chains.size());
  std::iota(roots.begin(), roots.end(), 0);
  // Comes to an end because joining changes just the entry of a root, and points it to another
  // root or to itself, so no circle can arise.
  const auto rootOf = [&](int iChain) {
    while (roots[iChain] != iChain) iChain = roots[iChain];
    return iChain;
  };
  for (const auto& [vertex, endings] : iPlan.Endings)
    for (const ChainEnd& ending : endings) {
      const StripFinish how = iPlan.Chains[ending.Chain].Tips[ending.Tip].How;
      if (how == StripFinish::Ball || how == StripFinish::Mitre || how == StripFinish::Step)
        roots[rootOf(ending.Chain)] = rootOf(iPlan.EndingsAt(vertex)[0].Chain);
    }
  for (const Strait& strait : iPlan.Straits) roots[rootOf(strait.Chains[0])] = rootOf(strait.Chains[1]);
  std::map<int, StripCluster> clusters;
  // Taken chains are dropped here and not before, so they still hold together the chains they
  // link. Within a cluster the chains stay in rising order.
  for (int chain = 0; chain < int(iPlan.Chains.size()); ++chain)
    if (!iPlan.Chains[chain].IsTaken) clusters[rootOf(chain)].Chains.push_back(chain);
  std::vector<StripCluster> result;
  for (auto& [root, cluster] : clusters) result.push_back(std::move(cluster));
  return result;
}

bool IsLedgeTaken(const SharpSolid& iSolid, const RoundingPlan& iPlan, const StripCluster& iCluster,
                  const std::vector<StripCluster>& iReady) {
  const auto isCap = [](const StripTip& iTip) { return iTip.Edge >= 0 && iTip.How == StripFinish::Cap && iTip.Cap >= 0; };
  // How far the end's corners get along the way, measured from the tip's vertex. Corners that are
  // null or lie behind the vertex add nothing, so an end without corners reaches 0.
  const auto reachOf = [&](const StripTip& iTip, const gp_Vec& iWay) {
    double reach = 0;
    for (const TopoDS_Vertex& corner : iTip.End.Corners)
      if (!corner.IsNull())
        reach = std::max(reach, (gp_Vec(BRep_Tool::Pnt(corner).XYZ()) - iSolid.PointOf(iTip.Vertex)) * iWay / iWay.Magnitude());
    return reach;
  };
  const auto isReady = [&](int iChain) {
    return std::ranges::any_of(
        iReady, [&](const StripCluster& iOther) { return std::ranges::find(iOther.Chains, iChain) != iOther.Chains.end(); });
  };
  for (const int index : iCluster.Chains)
    for (const StripTip& tip : iPlan.Chains[index].Tips) {
      if (!isCap(tip)) continue;
      for (const SharpSolid::EdgeWay& side : iSolid.FindSidesOfCap(tip.Vertex, tip.Edge, tip.Cap)) {
        const auto others = iPlan.Endings.find(side.Vertex);
        if (others == iPlan.Endings.end()) continue;
        // What this cap leaves of the short edge, less a hair. An edge of 10 with radius 2 and a
        // reach of 6 leaves 3.98.
        const double left = side.Way.Magnitude() - 0.01 * iPlan.Chains[index].Radius - reachOf(tip, side.Way);
        for (const ChainEnd& ending : others->second) {
          const StripChain& other = iPlan.Chains[ending.Chain];
          if (ending.Chain == index || other.Of.Sign != iPlan.Chains[index].Of.Sign) continue;
          // Nothing is left for a strip of the same kind at the far end, so this one waits whether
          // or not the other is ready.
          if (left < 0) return true;
          // Otherwise just a ready cluster counts, and its cap must reach beyond what is left:
          // with 3.98 left, a reach of 5 from the far end makes this one wait, a reach of 3
          // doesn't.
          if (isReady(ending.Chain) && isCap(other.Tips[ending.Tip]) &&
              reachOf(other.Tips[ending.Tip], side.Way.Reversed()) > left)
            return true;
        }
      }
    }
  return false;
}

bool IsRimInTheWay(const SharpSolid& iSolid, const RoundingPlan& iPlan, const StripCluster& iCluster, const StripChain& iLater) {
  // The cluster needs at least one chain, and a rim that gets past the next line needs a patch
  // with a station, since its first centre is read below.
  const StripChain& rim = iPlan.Chains[iCluster.Chains[0]];
  if (!rim.IsClosed || iCluster.Chains.size() > 1 || rim.Of.Sign != iLater.Of.Sign || iLater.Way.Patches.empty()) return false;
  const double length = iSolid.LengthOf(rim.Of) + 2 * M_PI * rim.Radius;  // of the ball's way, at most
  if (iSolid.LengthOf(iLater.Of) <= length) return false;
  const gp_Vec& start = rim.Way.Patches[0].Stations[0].Centre;
  // On a closed way no point is farther from the start than half its length, so half is enough for
  // finding the other strip's spots near it.
  const std::vector<StripSpot> own = SpotsNear(rim.Way, start, length), others = SpotsNear(iLater.Way, start, length / 2);
  StripSpot first, second;
  return !others.empty() && NearestSpots(own, others, first, second, nullptr, 0.1 * rim.Radius) < 0.1 * rim.Radius;
}

bool IsFootInTheWay(const RoundingView& iView, const StripCluster& iCluster) {
  const SharpSolid& solid = iView.Solid;
  const auto isAt = [&](const StripChain& iFoot, const BallStrip::Opening& iOpening) {
    // One rim point of an opening within a hundredth of the radius of one of the foot's edges is
    // enough.
    return std::ranges::any_of(iFoot.Of.Edges, [&](int iEdge) {
      return std::ranges::any_of(iOpening.Rims,
                                 [&](const gp_Vec& iRim) { return solid.Net().GapToLine(iEdge, iRim) < 0.01 * iFoot.Radius; });
    });
  };
  return std::ranges::any_of(iCluster.Chains, [&](int iChain) {
    const StripChain& foot = iView.Plan.Chains[iChain];
    return std::ranges::any_of(iView.Plan.Chains, [&](const StripChain& iPassing) {
      return iPassing.Of.Sign != foot.Of.Sign && !iView.IsRefused(iPassing.Of.Edges[0]) && !iPassing.Way.Openings.empty() &&
             solid.LengthOf(iPassing.Of) > solid.LengthOf(foot.Of) &&
             std::ranges::any_of(iPassing.Way.Openings, [&](const BallStrip::Opening& iOpening) { return isAt(foot, iOpening); });
    });
  });
}

// Whether the strip would cover the place, on one of the faces that its ball touches, and has room there.
static bool Covers(const SharpSolid& iSolid, const StripChain& iChain, const gp_Vec& iPlace) {
  const double hair = 0.02 * iChain.Radius, reach = 2 * iChain.Radius;
  StripSpot spot;
  // A place two radii or more from the ball's way is out of the strip's reach.
  if (NearestSpot(SpotsNear(iChain.Way, iPlace, reach), iPlace, iChain.Radius, spot) >= reach) return false;
  const BallPatch& patch = iChain.Way.Patches[spot.Patch];
  const BallStation &from = patch.Stations[spot.Interval], &to = patch.Stations[spot.Interval + 1];
  const auto isBetweenTrackAndEdge = [&](int iContact) {
    const BallContact on = ContactAt(iChain.Way, spot, iContact);
    const SurfacePoint contact = iSolid.Net().Evaluate(on.Face, on.Params);
    const gp_Vec toPlace = iPlace - contact.Point;
    // The other normal, turned round and freed of its part along this one, which gives a direction
    // within the face. For normals at right angles the product is 0 and just the reversed other
    // normal stays.
    const gp_Vec toEdge = from.Normal[iContact] * (from.Normal[0] * from.Normal[1]) - from.Normal[1 - iContact];
    // The place must lie in the contact's tangent plane, give or take a hair, and beyond the
    // contact on the edge's side. The length of toEdge is multiplied in because it isn't a unit
    // vector.
    return std::abs(toPlace * contact.Normal) < hair && toPlace * toEdge > hair * toEdge.Magnitude();
  };
  const double length = patch.Length[spot.Interval + 1] - patch.Length[spot.Interval];
  // The ball is taken a little smaller, as at full size it touches its supports and could seem
  // blocked by them.
  return (isBetweenTrackAndEdge(0) || isBetweenTrackAndEdge(1)) &&
         iSolid.IsBallFree(CentreBetween(from, to, length, spot.Share), 0.99 * iChain.Radius);
}

bool EndsInPlaceOfLonger(const RoundingView& iView, const StripCluster& iCluster) {
  if (iCluster.Chains.size() != 1) return false;
  const SharpSolid& solid = iView.Solid;
  const StripChain& chain = iView.Plan.Chains[iCluster.Chains[0]];
  const auto endsBeside = [&](const StripEnd& iEnd, const StripChain& iOther) {
    // Works on the corners of finished cells, so it has to be asked after the strip was made: an
    // end lacking a corner counts as not in the way.
    if (iEnd.Corners[0].IsNull() || iEnd.Corners[1].IsNull()) return false;
    const gp_Vec corners[] = {gp_Vec(BRep_Tool::Pnt(iEnd.Corners[0]).XYZ()), gp_Vec(BRep_Tool::Pnt(iEnd.Corners[1]).XYZ())};
    const auto isAtEdge = [&](const gp_Vec& iCorner) {  // over which the other one then turns
      return std::ranges::any_of(iOther.Of.Edges,
                                 [&](int iEdge) { return solid.Net().GapToLine(iEdge, iCorner) < 0.02 * chain.Radius; });
    };
    // One covered corner is enough, but neither may lie at the longer strip's edge, where that one
    // can turn over it.
    return std::ranges::any_of(corners, [&](const gp_Vec& iCorner) { return Covers(solid, iOther, iCorner); }) &&
           std::ranges::none_of(corners, isAtEdge);
  };
  return std::ranges::any_of(iView.Plan.Chains, [&](const StripChain& iOther) {
    return iOther.Of.Sign != chain.Of.Sign && !iOther.IsTaken && !iOther.Way.Patches.empty() && !iOther.Way.IsFlat &&
           !iView.IsRefused(iOther.Of.Edges[0]) && solid.LengthOf(iOther.Of) > solid.LengthOf(chain.Of) &&
           (endsBeside(chain.Cells.Ends[0], iOther) || endsBeside(chain.Cells.Ends[1], iOther));
  });
}

std::optional<ChainEnd> FindStripToPart(const RoundingView& iView) {
  constexpr double leastLength = 8;  // in radii
  int longest = -1, middle = 0;
  for (int index = 0; index < int(iView.Plan.Chains.size()); ++index) {
    const StripChain& chain = iView.Plan.Chains[index];
    // The first strip found must have 8 radii, later ones at least the length of the longest so
    // far. With radius 2 and lengths 18, 25 and 25 each is taken in turn, so of equals the last
    // one wins.
    if (chain.IsClosed || chain.IsWaiting || chain.Way.IsFlat || chain.Way.Patches.empty() || iView.FindVarying(chain) ||
        iView.Solid.LengthOf(chain.Of) <
            (longest < 0 ? leastLength * chain.Radius : iView.Solid.LengthOf(iView.Plan.Chains[longest].Of)))
      continue;
    for (const int tip : {0, 1}) {
      const StripFinish other = chain.Tips[1 - tip].How;
      // One tip must be a cap where a waiting strip ends, and the other must meet strips at a
      // step, ball or mitre. As that other one can't be a cap, at most one tip of a chain gets
      // through.
      if (chain.Tips[tip].How != StripFinish::Cap ||
          (other != StripFinish::Step && other != StripFinish::Ball && other != StripFinish::Mitre) ||
          std::ranges::none_of(iView.Plan.Endings.at(chain.Tips[tip].Vertex),
                               [&](const ChainEnd& iEnding) { return iView.Plan.Chains[iEnding.Chain].IsWaiting; }))
        continue;
      longest = index;
      // The end opposite the cap is the one that can't be made yet, and is handed back with its
      // edge.
      middle = 1 - tip;
    }
  }
  if (longest < 0) return {};
  return ChainEnd{longest, middle, iView.Plan.Chains[longest].Tips[middle].Edge};
}
