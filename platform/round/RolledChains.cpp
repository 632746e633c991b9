/*
 * Compares the way that the ball really took with the edges it was meant for, and corrects the
 * plan. Where it missed edges at the ends, the chain is cut down to those it passed, its tips are
 * found anew, and the missed edges become chains of their own. Where a strip runs on past its tip
 * to the start of another chain, the two are joined or the tip is marked. Tips of chains and the
 * plan's endings at vertices name each other, so they have to change together.
 */
#include "round/RolledChains.h"

#include <BRepAdaptor_Curve.hxx>
#include <BRep_Tool.hxx>
#include <TopExp.hxx>
#include <algorithm>
#include <array>
#include <cmath>
#include <map>
#include <utility>

#include "round/ChainFinder.h"
#include "round/ChainStrips.h"

// Whether the ball passes the middle of the edge. One that has left the edge's own faces must pass it as near as it would between
// them: the other side of a narrow pocket isn't meant.
static bool IsPassed(const SharpSolid& iSolid, const StripChain& iChain, int iEdge) {
  const BRepAdaptor_Curve curve(iSolid.Net().GetEdge(iEdge));
  const gp_Vec middle(curve.Value((curve.FirstParameter() + curve.LastParameter()) / 2).XYZ());
  const double angle = std::abs(iSolid.Net().AngleAt(iSolid.Net().BordersOf(iEdge)[0], 0.5));
  // How far the centre of a ball that touches both faces is from the edge: at an angle of 1.57 it
  // is 1.41 radii. The cap at 3 keeps the cosine away from 0.
  const double depth = iChain.Radius / std::cos(std::min(3.0, angle) / 2);
  for (const BallPatch& patch : iChain.Way.Patches)
    for (std::size_t k = 0; k + 1 < patch.Stations.size(); ++k) {
      const BallStation &from = patch.Stations[k], &to = patch.Stations[k + 1];
      const double slack = 1e-3 * iChain.Radius;
      // The middle must lie between the planes across the way at both stations, or the ball
      // doesn't pass it on this stretch.
      if ((middle - from.Centre) * from.Along < -slack || (middle - to.Centre) * to.Along > slack) continue;
      const bool isBetween = std::ranges::all_of(iSolid.Net().BordersOf(iEdge), [&](int iBorder) {
        return iSolid.Net().GetBorder(iBorder).Face == from.On[0].Face || iSolid.Net().GetBorder(iBorder).Face == from.On[1].Face;
      });
      constexpr int steps = 64;
      // The length of one step is added to the limit, since the nearest point may fall between two
      // steps.
      for (int step = 0; step <= steps; ++step)
        if ((CentreBetween(from, to, patch.Length[k + 1] - patch.Length[k], double(step) / steps) - middle).Magnitude() <
            (isBetween ? 2 : 1.2) * depth + (patch.Length[k + 1] - patch.Length[k]) / steps)
          return true;
    }
  return false;
}

// Whether a ring's ball runs past its corner, as if there were none, and is held up elsewhere.
static bool PassesCorner(const StripChain& iChain) {
  if (iChain.Of.Corner.IsNull() || iChain.Way.Patches.empty() || iChain.Way.IsFlat) return false;
  const double away = 20 * iChain.Radius;  // farther than strips overrun their ends
  const std::vector<StripSpot> spots = SpotsNear(iChain.Way, gp_Vec(BRep_Tool::Pnt(iChain.Of.Corner).XYZ()), 3 * iChain.Radius);
  // Each pass near the corner must be far from both ends of the way; with no pass at all the
  // answer is false.
  return !spots.empty() && std::ranges::all_of(spots, [&](const StripSpot& iSpot) {
    return LengthFrom(iChain.Way, iSpot, false) > away && LengthFrom(iChain.Way, iSpot, true) > away;
  });
}

bool ComesBy(const StripChain& iChain, const gp_Vec& iPoint) {
  const double reach = 2 * iChain.Radius, slack = 1e-3 * iChain.Radius;  // it may lie just where one patch ends
  return std::ranges::any_of(iChain.Way.Patches, [&](const BallPatch& iPatch) {
    for (std::size_t k = 0; k + 1 < iPatch.Stations.size(); ++k) {
      const BallStation &from = iPatch.Stations[k], &to = iPatch.Stations[k + 1];
      const double before = (iPoint - from.Centre) * from.Along, after = (to.Centre - iPoint) * to.Along;
      if (before < -slack || after < -slack) continue;
      const double length = iPatch.Length[k + 1] - iPatch.Length[k];
      // Where the point lies between the two planes: 1 behind the first and 3 before the second
      // give 0.25. What is outside by less than the slack counts as on the plane, so 0 is never
      // divided by 0.
      const double share = before <= 0 ? 0 : after <= 0 ? 1 : before / (before + after);
      if ((CentreBetween(from, to, length, share) - iPoint).Magnitude() < reach) return true;
    }
    return false;
  });
}

TopoDS_Vertex FindVertexInGap(const SharpSolid& iSolid, const StripChain& iChain) {
  // Null when the ball comes by the first vertex of every edge.
  for (const int edge : iChain.Of.Edges) {
    const TopoDS_Vertex vertex = TopExp::FirstVertex(iSolid.Net().GetEdge(edge), true);
    if (!ComesBy(iChain, gp_Vec(BRep_Tool::Pnt(vertex).XYZ()))) return vertex;
  }
  return {};
}

// The chain keeps its edges from the first passed one to the last, also those missed in between.
// False comes back only when the tips found after a cut leave it refused or closed.
bool KeepRolled(const SharpSolid& iSolid, int iChain, RoundingPlan& ioPlan) {
  StripChain& chain = ioPlan.Chains[iChain];
  const auto forgetTips = [&] {
    // Vertices left without endings go too. This has to run before tips are found anew, or the old
    // endings would stay beside the new ones.
    for (auto place = ioPlan.Endings.begin(); place != ioPlan.Endings.end();) {
      std::erase_if(place->second, [&](const ChainEnd& iEnding) { return iEnding.Chain == iChain; });
      place = place->second.empty() ? ioPlan.Endings.erase(place) : std::next(place);
    }
    chain.Tips[0] = chain.Tips[1] = {};
  };
  if (chain.Way.IsClosed && !std::exchange(chain.IsClosed, true)) forgetTips();  // past a gap too small for the ball
  if (!chain.IsClosed && PassesCorner(chain)) {
    chain.IsClosed = true;
    chain.Of.Corner.Nullify();
    forgetTips();
  }
  if (chain.Way.IsFlat || chain.Way.IsClosed) return true;
  // In running order, a ring from behind its longest gap on.
  std::vector<int> way = ArrangeEdges(iSolid, chain);
  const auto isPassed = [&](int iEdge) { return IsPassed(iSolid, chain, iEdge); };
  if (chain.IsClosed) {
    double longest = 0, gap = 0;
    auto start = way.begin();
    // Gone through twice, so that a gap across the seam counts whole: of four edges of length 1
    // with the first and last missed, the gap is 2, and the ring then starts at the second.
    std::vector<int> twice(way);
    twice.insert(twice.end(), way.begin(), way.end());
    for (std::size_t k = 0; k < twice.size(); ++k) {
      gap = isPassed(twice[k]) ? 0 : gap + iSolid.LengthOf(twice[k]);
      if (gap <= longest) continue;
      longest = gap;
      start = way.begin() + std::ptrdiff_t((k + 1) % way.size());
    }
    std::rotate(way.begin(), start, way.end());
  }
  // A tip at a step counts as reached, whether or not the ball passes the middle of its edge.
  const auto isAtStep = [&](int iTip) { return !chain.IsClosed && ioPlan.Steps.contains(chain.Tips[iTip].Vertex); };
  const auto first = isAtStep(0) ? way.begin() : std::ranges::find_if(way, isPassed);
  const auto last = isAtStep(1) ? way.end() : std::find_if(way.rbegin(), way.rend(), isPassed).base();
  // If no edge was passed, last is the beginning, and the max makes the range empty instead of
  // reversed.
  std::vector<int> passed(first, std::max(first, last));
  if (passed.size() == way.size() && !chain.IsClosed) return true;
  if (const TopoDS_Vertex inGap = passed.size() == way.size() ? FindVertexInGap(iSolid, chain) : TopoDS_Vertex();
      !inGap.IsNull()) {
    chain.Of.Corner = inGap;                 // both ends stop before it
  } else if (passed.size() == way.size()) {  // a ring that is interrupted within one edge
    const gp_Pnt end(chain.Way.Patches.back().Stations.back().Centre.XYZ());
    const auto awayFromEnd = [&](int iEdge) {
      const BRepAdaptor_Curve curve(iSolid.Net().GetEdge(iEdge));
      return curve.Value((curve.FirstParameter() + curve.LastParameter()) / 2).Distance(end);
    };
    passed.erase(std::ranges::min_element(passed, {}, awayFromEnd));
  }
  if (passed.empty()) passed.push_back(chain.Start);  // no more than a piece of it
  forgetTips();
  const std::vector<int> whole = std::exchange(chain.Of.Edges, passed);
  FindTips(iSolid, iChain, ioPlan);
  if (chain.IsRefused || chain.IsClosed) return false;
  // A tip is cut off where an edge that the chain had before goes on from its vertex.
  for (const StripTip& tip : chain.Tips)
    if (std::ranges::any_of(iSolid.EdgesAt(tip.Vertex), [&](int iEdge) {
          return std::ranges::find(whole, iEdge) != whole.end() && std::ranges::find(passed, iEdge) == passed.end();
        }))
      ioPlan.CutOff.insert({tip.Vertex, tip.Edge});
  AlignTips(iSolid, chain);
  // Between its stops the ball may have room again.
  std::vector<SharpChain> rest;
  // Each unbroken run of missed edges becomes one chain: of a, b, c, d, e with c and d passed, a
  // with b, and e.
  bool isGap = false;
  for (const int edge : way) {
    const bool isRest = std::ranges::find(passed, edge) == passed.end();
    if (isRest && !std::exchange(isGap, true)) rest.push_back({{}, chain.Of.Sign});
    if (isRest) rest.back().Edges.push_back(edge);
    isGap = isRest;
  }
  // Copied first, since AddChain adds to the plan's chains, after which the reference may no
  // longer hold.
  const double radius = chain.Radius;
  const bool varies = chain.Varies;
  for (const SharpChain& part : rest) {
    AddChain(iSolid, part, radius, ioPlan);
    ioPlan.Chains.back().Varies = varies;
  }
  return true;
}

// Where the balls of chains set out, by chain; found when first asked for.
using ChainStarts = std::map<int, std::optional<StripSpot>>;

// The chain that the strip gets to there, with its near end.
static std::optional<ChainEnd> FindBeyondGap(const RoundingView& iView, const TipRef& iTip, ChainStarts& ioStarts) {
  const SharpSolid& solid = iView.Solid;
  const StripChain& chain = *iTip.Chain;
  const StripTip& tip = iTip.Tip();
  const auto isFree = [&](const StripTip& iEnd) {
    return !iView.Plan.Steps.contains(iEnd.Vertex) && !iView.IsToStop(iEnd.Vertex, iEnd.Edge);
  };
  if (chain.IsClosed || chain.Way.IsFlat || iView.Task.HasVarying || chain.Varies ||
      solid.IsMarked(iView.Progress.Shut, chain.Of) || !isFree(tip))
    return {};
  const gp_Vec end = solid.PointOf(tip.Vertex);
  const auto awayFrom = [&](const StripTip& iEnd) { return (solid.PointOf(iEnd.Vertex) - end).Magnitude(); };
  // Also where it leaves its faces for good it goes on a little.
  const auto isOnFaces = [&](const StripSpot& iSpot) {
    return std::ranges::all_of(std::array{0, 1}, [&](int iContact) {
      const BallContact on = ContactAt(chain.Way, iSpot, iContact);
      return solid.Net().IsInside(on.Face, on.Params, 1e-3 * chain.Radius);
    });
  };
  const auto isAhead = [&](int iOther) {
    const StripChain& other = iView.Plan.Chains[iOther];
    if (other.Of.Sign != chain.Of.Sign) return false;
    // The entry stays even if no start is found, so FindStart runs at most once for each chain.
    const auto [known, isNew] = ioStarts.try_emplace(iOther);
    if (isNew) known->second = FindStart(solid, other);
    StripSpot atEnd, start;
    // The other's start must lie beyond the tip: on the strip, and closer to that end of the way
    // than the spot beside the tip.
    return known->second && PassesStart(chain, *known->second, start) && isOnFaces(start) &&
           NearestSpot(SpotsAtTip(iTip, end, 3 * chain.Radius), end, chain.Radius, atEnd) < 3 * chain.Radius &&
           LengthFrom(chain.Way, start, iTip.End == 1) < LengthFrom(chain.Way, atEnd, iTip.End == 1);
  };
  std::optional<ChainEnd> nearest;
  double gap = std::min(BallRoller::UsualOpening * chain.Radius, solid.LengthOf(chain.Of));  // for a mere rest it isn't worth it
  for (int index = 0; index < int(iView.Plan.Chains.size()); ++index) {
    const StripChain& other = iView.Plan.Chains[index];
    if (&other == &chain || other.IsTaken || other.IsClosed || other.Radius != chain.Radius) continue;
    const double aways[] = {awayFrom(other.Tips[0]), awayFrom(other.Tips[1])};
    const int near = aways[0] < aways[1] ? 0 : 1;
    const double away = aways[near];
    // A distance of 0 is the same vertex and no gap. As gap shrinks with each find, the nearest
    // chain stays; the costly look at the strip comes last.
    if (away >= gap || away == 0 || !isFree(other.Tips[near]) || !isAhead(index)) continue;
    gap = away;
    nearest = ChainEnd{index, near, other.Tips[near].Edge};
  }
  return nearest;
}

// The view's plan has to be ioPlan itself, since FindBeyondGap reads the moved tips and the taken
// chains through the view.
void JoinPastGaps(const RoundingView& iView, RoundingPlan& ioPlan) {
  const auto forgetEnding = [&](int iChain, const StripTip& iTip) {
    // The tip's vertex must have endings, as what is found is used at once.
    const auto place = ioPlan.Endings.find(iTip.Vertex);
    std::erase_if(place->second, [&](const ChainEnd& iEnding) { return iEnding.Chain == iChain && iEnding.Edge == iTip.Edge; });
    if (place->second.empty()) ioPlan.Endings.erase(place);
  };
  // Where more than three edges meet it could only stop.
  const auto isWanted = [&](const StripChain& iChain, const StripTip& iTip) {
    const auto isSharp = [&](int iEdge) { return iView.Solid.IsSharp(iEdge); };
    return iView.Solid.IsMarked(iView.Progress.Past, iChain.Of) ||
           std::ranges::count_if(iView.Solid.EdgesAt(iTip.Vertex), isSharp) > 3;
  };
  ChainStarts starts;
  for (int index = 0; index < int(ioPlan.Chains.size()); ++index) {
    StripChain& chain = ioPlan.Chains[index];
    if (chain.IsTaken) continue;
    for (const int tip : {0, 1})
      while (const std::optional<ChainEnd> next = FindBeyondGap(iView, {&chain, tip}, starts)) {
        chain.Tips[tip].IsAtGap = !isWanted(chain, chain.Tips[tip]);
        if (chain.Tips[tip].IsAtGap) break;
        StripChain& other = ioPlan.Chains[next->Chain];
        // A copy, because the other's tips are cleared below.
        const StripTip last = other.Tips[1 - next->Tip];
        forgetEnding(index, chain.Tips[tip]);
        forgetEnding(next->Chain, other.Tips[next->Tip]);
        // The far vertex must now name this chain and its tip instead of the one taken.
        for (ChainEnd& ending : ioPlan.Endings.at(last.Vertex))
          if (ending.Chain == next->Chain && ending.Edge == last.Edge) ending = {index, tip, last.Edge};
        // The loop looks on from the new tip, so several chains in a row can be joined; IsTaken
        // keeps one from being found again.
        chain.Tips[tip] = last;
        // They go to the back for either tip, so the order of Edges needn't be the running order.
        chain.Of.Edges.insert(chain.Of.Edges.end(), other.Of.Edges.begin(), other.Of.Edges.end());
        other.Tips[0] = other.Tips[1] = {};
        other.IsTaken = chain.IsJoined = true;
      }
  }
}
