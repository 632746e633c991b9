/*
 * Gives round places that are narrower than the ball strips of their own. The chains already in
 * the plan are tried first as domes, then each turn that is tight enough gets a new chain at the
 * plan's end, rolled with the turn's radius from the turn's own contacts. Clusters name their
 * chains by index in the plan, so chains must not be moved or removed afterwards. A turn whose
 * cluster fails leaves its edge in ioRefused.
 */
#include "round/WideTurns.h"

#include <TopExp.hxx>
#include <algorithm>

#include "round/Attempt.h"
#include "round/BoreDomes.h"
#include "round/ChainStrips.h"

// A strip that was made for this ball: where its walls are bent, the ball that rests between them at the rim may lie beside it.
static bool IsOfBall(const RoundingView& iView, const TightTurn& iTurn) {
  // A share of 1.0005 counts as the ball's own, one of 0.998 doesn't. The turn must also touch a
  // face of a strip that is already made.
  constexpr double alike = 1e-3;
  return std::abs(iTurn.Share - 1) < alike && std::ranges::any_of(iView.Progress.Strips, [&](const RoundedSolid::Strip& iStrip) {
           return std::ranges::any_of(iStrip.Faces, [&](const TopoDS_Shape& iFace) {
             return std::ranges::find(iTurn.Faces, iView.Solid.Net().FindFace(iFace)) != iTurn.Faces.end();
           });
         });
}

std::vector<StripCluster> WidenTurns(const RoundingView& iView, const ClusterMaker& iMaker, RoundingPlan& ioPlan,
                                     TopTools_MapOfShape& ioRefused) {
  const std::size_t count = ioPlan.Chains.size();
  std::vector<StripCluster> clusters;
  for (int index = 0; index < int(count); ++index)
    if (StripCluster dome; Attempt([&] { return MakeDome(iView.Solid, ioPlan.Chains[index], dome); })) {
      dome.Chains.push_back(index);
      clusters.push_back(std::move(dome));
    }
  for (const TightTurn& turn : ioPlan.Turns) {
    // A share of 1.004 still goes on, since it is past the 0.001 of IsOfBall.
    if (turn.IsExact || turn.Share > 1.006 || IsOfBall(iView, turn)) continue;  // not tighter than the ball
    // An edge at the rim of an open shell has one border and is passed over.
    const auto isBetween = [&](int iEdge) {
      const std::vector<int>& borders = iView.Solid.Net().BordersOf(iEdge);
      const auto has = [&](int iFace) {
        return std::ranges::any_of(borders, [&](int iBorder) { return iView.Solid.Net().GetBorder(iBorder).Face == iFace; });
      };
      return borders.size() == 2 && has(turn.On[1].Face) && std::ranges::any_of(turn.Faces, has);
    };
    const std::vector<int>& around = iView.Solid.EdgesAt(turn.Ends[0]);
    const auto upright = std::ranges::find_if(around, isBetween);
    if (upright == around.end() || iView.Progress.Refused.Contains(iView.Solid.Net().GetEdge(*upright))) continue;
    // This reference holds until the next emplace_back. The chain stays in the plan even when no
    // cluster comes of it.
    StripChain& chain = ioPlan.Chains.emplace_back();
    chain.Of = {{*upright}, turn.Sign};
    chain.Radius = turn.Radius;
    chain.Start = *upright;
    BallRoller roller(iView.Solid.Net(), turn.Radius, turn.Sign);
    roller.Overrun = 4 * turn.Radius;
    BallStation start;
    start.Radius = turn.Radius;
    // Contacts 1 and 2 of the turn become sides 0 and 1 of the ball.
    for (int i = 0; i < 2; ++i) start.On[i] = turn.On[1 + i];
    roller.Complete(start);
    // Without a good start the way stays empty, and the turn is refused below.
    if (start.IsGood()) chain.Way = roller.Roll(start);
    TopoDS_Vertex ends[2];
    TopExp::Vertices(iView.Solid.Net().GetEdge(*upright), ends[0], ends[1]);
    for (int tip = 0; tip < 2; ++tip) {
      chain.Tips[tip].Vertex = iView.Solid.FindVertex(ends[tip]);
      chain.Tips[tip].Edge = *upright;
      chain.Tips[tip].How = StripFinish::Cap;
    }
    StripCluster cluster;
    cluster.Chains.push_back(int(ioPlan.Chains.size()) - 1);
    bool isMade = !chain.Way.Patches.empty() && !chain.Way.IsClosed;
    if (isMade) {
      AlignTips(iView.Solid, chain);
      isMade = Attempt([&] { return iMaker.Make(cluster); });
    }
    if (!isMade) {
      iView.Solid.AddEdges(ioPlan.Chains.back().Of, ioRefused);
      continue;
    }
    // A share of 0.5 keeps 0.75 of the change, one of 0.9 keeps 0.19: the nearer to the ball, the
    // less is changed.
    cluster.Change *= 1 - turn.Share * turn.Share;
    clusters.push_back(std::move(cluster));
  }
  return clusters;
}
