/*
 * Decides how strips finish at the vertices where they end, and which chains wait, all by writing
 * to the plan. ChooseFinishes goes from vertex to vertex and judges by the signs, sizes and number
 * of what meets there. StopAtBrokenTurns then checks the vertices that a turn joins, and
 * PutOffBalls, in cycle 1 of rolled kinds, looks at both tips of a chain. These two read finishes
 * chosen at other vertices too, so they have to run after the loop.
 */
#include "round/Finishes.h"

#include <algorithm>

#include "round/ChainStrips.h"
#include "round/EndMaker.h"

// Strips that share a ball wait for each other. One that could go alone ends on the face at such a corner instead, and the others
// turn round it later.
static void PutOffBalls(RoundingPlan& ioPlan) {
  for (const auto& [vertex, endings] : ioPlan.Endings) {
    const auto isAlone = [&](const ChainEnd& iEnding) {
      const StripChain& chain = ioPlan.Chains[iEnding.Chain];
      return !chain.IsWaiting && chain.Tips[iEnding.Tip].How == StripFinish::Ball &&
             chain.Tips[1 - iEnding.Tip].How != StripFinish::Ball;
    };
    // Other numbers of endings are passed over. A chain put off at an earlier vertex is waiting by
    // now, so it can't be picked here again.
    const auto first = endings.size() == 3 ? std::ranges::find_if(endings, isAlone) : endings.end();
    if (first == endings.end()) continue;
    // The picked chain is put off with the others and released below, so the two lines after this
    // loop must come last.
    for (const ChainEnd& ending : endings) {
      ioPlan.Chains[ending.Chain].IsWaiting = true;
      ioPlan.Chains[ending.Chain].Tips[ending.Tip].How = StripFinish::Stop;
    }
    ioPlan.Chains[first->Chain].IsWaiting = false;
    ioPlan.Chains[first->Chain].Tips[first->Tip].How = StripFinish::Cap;
  }
}

// A ball turns on the spot between two strips, and once at a vertex.
static void StopAtBrokenTurns(RoundingPlan& ioPlan) {
  // Gathers the tips at all ends of an exact turn, and stops them together where the test fails,
  // so that no half of a turn is left with a ball.
  const auto stopUnless = [&](const auto& iIsSound) {
    for (const TightTurn& turn : ioPlan.Turns) {
      if (!turn.IsExact) continue;
      std::vector<StripTip*> tips;
      for (const int vertex : turn.Ends)
        if (const auto found = ioPlan.Endings.find(vertex); found != ioPlan.Endings.end())
          for (const ChainEnd& ending : found->second) tips.push_back(&ioPlan.Chains[ending.Chain].Tips[ending.Tip]);
      if (!iIsSound(turn, tips))
        for (StripTip* const tip : tips) tip->How = StripFinish::Stop;
    }
  };
  // A vertex leads to one turn only. Where two turns claim it, the one that FindTurn doesn't give
  // loses its tips, also those at its other end.
  stopUnless([&](const TightTurn& iTurn, const auto&) {
    return std::ranges::all_of(iTurn.Ends, [&](int iVertex) { return ioPlan.FindTurn(iVertex) == &iTurn; });
  });
  // Runs second because the first pass may have stopped a tip that a remaining turn shares; that
  // turn then has to stop as well.
  stopUnless([](const TightTurn&, const std::vector<StripTip*>& iTips) {
    return iTips.size() >= 2 && std::ranges::all_of(iTips, [](const StripTip* iTip) { return iTip->How == StripFinish::Ball; });
  });
}

// Of all that end there, but for others of about its length.
static bool IsLongest(const SharpSolid& iSolid, const StripChain& iChain, const std::vector<TipRef>& iAll) {
  // With lengths 10 and 10.05 both count as longest, since 10.05 is below 10.1; beside 10.2 the
  // strip of 10 doesn't.
  constexpr double alike = 1.01;
  return std::ranges::none_of(
      iAll, [&](const TipRef& iOther) { return iSolid.LengthOf(iOther.Chain->Of) > alike * iSolid.LengthOf(iChain.Of); });
}

void ChooseFinishes(const RoundingView& iView, const StripKind& iKind, RoundingPlan& ioPlan) {
  for (auto& [vertex, endings] : ioPlan.Endings) {
    for (ChainEnd& ending : endings) {  // rolling may have turned the chain round
      // Both tips of a ring can lie at this vertex, so the edge has to match too. This must be
      // settled before the sizes and finishes below use the tip's index.
      const StripTip& first = ioPlan.Chains[ending.Chain].Tips[0];
      ending.Tip = first.Vertex == vertex && first.Edge == ending.Edge ? 0 : 1;
    }
    // Keyed by the sign, so that a strip's own kind of edge and the opposite one are looked up
    // with Sign and -Sign; a missing key reads as 0.
    std::map<double, int> counts;  // edges of chains that pass through count too
    for (const int edge : iView.Solid.EdgesAt(vertex)) ++counts[ioPlan.Signs[edge]];
    const std::vector<TipRef> tips = ioPlan.TipsOf(endings);
    std::vector<double> sizes;
    for (const ChainEnd& ending : endings) sizes.push_back(iKind.SizeAt({&ioPlan.Chains[ending.Chain], ending.Tip}, tips));
    const double largest = *std::ranges::max_element(sizes);
    const bool isOneSize = largest - *std::ranges::min_element(sizes) <= 1e-9 * largest;
    int largestTaken = -1;
    for (std::size_t k = 0; k < endings.size(); ++k) {
      StripChain& chain = ioPlan.Chains[endings[k].Chain];
      StripTip& tip = chain.Tips[endings[k].Tip];
      // Of sizes 2, 3 and 3 the first 3 gets the cap, and the other chains wait. Comparing exactly
      // is fine, as the largest is a copy of one of them.
      const auto takeLargestFirst = [&] {
        if (sizes[k] == largest && largestTaken < 0) {
          tip.How = StripFinish::Cap;
          largestTaken = endings[k].Chain;
        } else if (endings[k].Chain != largestTaken) {  // a ring doesn't wait for itself
          chain.IsWaiting = true;
        }
      };
      const int same = counts[chain.Of.Sign], other = counts[-chain.Of.Sign], dead = ioPlan.Dead[vertex];
      const bool isAlone = dead == 0 && endings.size() == 3;
      // What no branch below changes stays a stop, also for chains that wait. The branches go from
      // special places to plain counts, so their order decides where several would fit.
      tip.How = StripFinish::Stop;
      if (iView.IsToStop(vertex, tip.Edge)) continue;
      if (iView.FindOpenEnd(vertex)) {
        tip.How = StripFinish::Joint;
      } else if (ioPlan.Steps.contains(vertex)) {
        tip.How = StripFinish::Step;
      } else if (ioPlan.FindStrait(endings[k].Chain, vertex)) {
        tip.How = StripFinish::Strait;
      } else if (ioPlan.FindTurn(vertex)) {
        // More than one ending at a turn leaves them all stopped; whether the turn's other end has
        // its ball too is checked after the loop.
        if (endings.size() == 1) tip.How = StripFinish::Ball;
      } else if (RunsOut(iView.Solid, chain, endings[k].Tip)) {
        tip.How = StripFinish::Point;
      } else if (same == 3 && other == 0 && isAlone && isOneSize) {
        tip.How = StripFinish::Ball;
      } else if (same == 4 && other == 0 && dead == 0 && endings.size() == 4 && isOneSize && !iView.Task.HasVarying &&
                 iKind.IsRolled()) {
        tip.How = StripFinish::Ball;
      } else if (same == 3 && other == 0 && isAlone) {  // it makes one smooth chain of the others
        takeLargestFirst();
      } else if (same == 1 && other + dead == 2) {
        tip.How = StripFinish::Cap;
      } else if (same == 1 && other > 0 && other + dead > 2) {  // else a stop would leave the others no room
        if (IsLongest(iView.Solid, chain, tips) && !StopsFlush(iView, iKind, {&chain, endings[k].Tip}))
          tip.How = StripFinish::Cap;
      } else if (same == 1 && other + dead == 0 && iView.Solid.IsAtBorder(vertex)) {
        tip.How = StripFinish::Border;
      } else if (same == 2 && other == 1 && dead == 0 && iView.Progress.Cycle < 2) {
        // From cycle 2 on the chain no longer waits here and goes with a stop, so that it can't be
        // put off for good.
        chain.IsWaiting = true;
      } else if (same == 2 && other == 0 && dead == 1 && endings.size() == 2) {
        if (isOneSize && !iView.Progress.Unmitred.Contains(iView.Solid.GetVertex(vertex)))
          tip.How = StripFinish::Mitre;
        else if (iView.Progress.Cycle < 2)  // in a ring all would go on waiting
          takeLargestFirst();
      }
    }
    const auto tipOf = [&](const ChainEnd& iEnding) -> StripTip& { return ioPlan.Chains[iEnding.Chain].Tips[iEnding.Tip]; };
    const auto isShared = [&](const ChainEnd& iEnding) {
      return tipOf(iEnding).How == StripFinish::Ball || tipOf(iEnding).How == StripFinish::Mitre;
    };
    // Ball and mitre need every strip at the vertex to take part. If one got a cap or a stop, the
    // rest can't keep theirs.
    if (!std::ranges::all_of(endings, isShared))  // a corner with a stop has no ball
      for (const ChainEnd& ending : endings)
        if (isShared(ending)) tipOf(ending).How = StripFinish::Stop;
  }
  StopAtBrokenTurns(ioPlan);
  if (iView.Progress.Cycle == 1 && iKind.IsRolled()) PutOffBalls(ioPlan);
}
