/*
 * Looks up what a plan holds at a vertex, and turns places in it into pointers for those who
 * change the tips. EndingsAt asks FindTurn first, since strips at both ends of an exact turn meet
 * as if at one vertex.
 */
#include "round/RoundingPlan.h"

#include <algorithm>

const TightTurn* RoundingPlan::FindTurn(int iVertex) const {
  // Turns that aren't exact are passed over, even if they end here.
  const auto found = std::ranges::find_if(
      Turns, [&](const TightTurn& iTurn) { return iTurn.IsExact && (iTurn.Ends[0] == iVertex || iTurn.Ends[1] == iVertex); });
  return found == Turns.end() ? nullptr : &*found;
}

const Strait* RoundingPlan::FindStrait(int iChain, int iVertex) const {
  const auto found = std::ranges::find_if(Straits, [&](const Strait& iStrait) {
    return (iStrait.Vertices[0] == iVertex && iStrait.Chains[0] == iChain) ||
           (iStrait.Vertices[1] == iVertex && iStrait.Chains[1] == iChain);
  });
  return found == Straits.end() ? nullptr : &*found;
}

std::vector<ChainEnd> RoundingPlan::EndingsAt(int iVertex) const {
  const TightTurn* const turn = FindTurn(iVertex);
  std::vector<ChainEnd> all;
  for (const int vertex : turn ? std::vector<int>{turn->Ends[0], turn->Ends[1]} : std::vector<int>{iVertex})
    if (const auto found = Endings.find(vertex); found != Endings.end())
      all.insert(all.end(), found->second.begin(), found->second.end());
  return all;
}

std::vector<TipRef> RoundingPlan::TipsOf(const std::vector<ChainEnd>& iEndings) {
  std::vector<TipRef> tips;
  // These pointers hold only until Chains grows or shrinks.
  for (const ChainEnd& ending : iEndings) tips.push_back({&Chains[ending.Chain], ending.Tip});
  return tips;
}
std::vector<TipRef> RoundingPlan::TipsOf(const ChainStep& iStep) {
  std::vector<TipRef> tips;
  // Tip 0 where it lies at the step's vertex, else tip 1, whatever vertex that one has.
  for (const int chain : iStep.Chains) tips.push_back({&Chains[chain], Chains[chain].Tips[0].Vertex == iStep.Vertex ? 0 : 1});
  return tips;
}
std::vector<TipRef> RoundingPlan::TipsOf(const Strait& iStrait) {
  std::vector<TipRef> tips;
  for (const int which : {0, 1}) {
    StripChain& chain = Chains[iStrait.Chains[which]];
    tips.push_back({&chain, chain.Tips[0].Vertex == iStrait.Vertices[which] ? 0 : 1});
  }
  return tips;
}
