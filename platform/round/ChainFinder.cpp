#include "round/ChainFinder.h"

#include <TopExp.hxx>
#include <TopoDS_Iterator.hxx>
#include <algorithm>
#include <ranges>

#include "round/TightTurns.h"

static std::map<int, int> FindChainsByEdge(const std::vector<SharpChain>& iChains) {
  std::map<int, int> chainOf;
  for (int chain = 0; chain < int(iChains.size()); ++chain)
    for (const int edge : iChains[chain].Edges) chainOf[edge] = chain;
  return chainOf;
}

// Whether three edges of chains meet there. Asked first: it takes long to look at the faces beside all edges of a large solid.
static bool IsCorner(const std::vector<int>& iEdges, const std::map<int, int>& iChainOf) {
  return std::ranges::count_if(iEdges, [&](int iEdge) { return iChainOf.contains(iEdge); }) >= 3;
}

// Unless these are all.
static void LeaveOut(const std::set<int>& iLate, std::vector<SharpChain>& ioChains) {
  if (iLate.size() == ioChains.size()) return;
  for (const int chain : iLate | std::views::reverse) ioChains.erase(ioChains.begin() + chain);
}

// At a corner the ball of two edges doesn't get round the fillet of a third one with a smaller radius. That one's ball finds its
// way over theirs.
static void LeaveOutSmallOnes(const RoundingView& iView, std::vector<SharpChain>& ioChains, RoundingNotes& ioNotes) {
  if (iView.Task.HasVarying || iView.Progress.Cycle > 0) return;
  std::map<int, int> chainOf = FindChainsByEdge(ioChains);
  std::set<int> small;
  for (int vertex = 1; vertex <= iView.Solid.CountVertices(); ++vertex) {
    if (!IsCorner(iView.Solid.EdgesAt(vertex), chainOf)) continue;
    std::vector<std::pair<double, int>> sharp;  // radius and chain
    for (const int edge : iView.Solid.EdgesAt(vertex))
      if (iView.Solid.IsSharp(edge)) sharp.emplace_back(iView.RadiusOf(edge), chainOf.contains(edge) ? chainOf[edge] : -1);
    std::ranges::sort(sharp);
    if (sharp.size() != 3 || sharp[0].first == 0 || sharp[0].first > 0.999 * sharp[1].first) continue;
    if (std::ranges::all_of(sharp, [&](const auto& iEdge) {
          return iEdge.second >= 0 && ioChains[iEdge.second].Sign == ioChains[sharp[0].second].Sign;
        }))
      small.insert(sharp[0].second);
  }
  ioNotes.HasSmallOnes = ioNotes.HasSmallOnes || !small.empty();
  if (iView.Task.Order == RoundingOrder::SmallLast) LeaveOut(small, ioChains);
}

// The chains of one kind, without those that are joined to a corner where they have to go first.
static std::set<int> FindAllOf(const RoundingView& iView, const RoundingNotes& iNotes, double iSign,
                               const std::vector<SharpChain>& iChains) {
  std::map<int, std::vector<int>> chainsAt;  // by vertex
  std::set<int> all;
  std::vector<int> early;
  for (int chain = 0; chain < int(iChains.size()); ++chain) {
    if (iChains[chain].Sign != iSign) continue;
    all.insert(chain);
    for (const int edge : iChains[chain].Edges)
      for (TopoDS_Iterator end(iView.Solid.Net().GetEdge(edge)); end.More(); end.Next()) {
        chainsAt[iView.Solid.FindVertex(end.Value())].push_back(chain);
        if (iNotes.Early.Contains(end.Value())) early.push_back(chain);
      }
  }
  while (!early.empty()) {
    const int chain = early.back();
    early.pop_back();
    if (all.erase(chain) == 0) continue;
    for (const auto& [vertex, chains] : chainsAt)
      if (std::ranges::find(chains, chain) != chains.end()) early.insert(early.end(), chains.begin(), chains.end());
  }
  return all;
}

// Where two edges of one kind meet a third one of the other kind, that is usually rounded first and they become one. But round
// its fillet their own ball may turn too tightly. Here they end on each other first, and it goes on along the crease between
// them. A ledge about as high as the ball has such corners at both ends of a short edge, where the fillets of both odd edges
// would take each other's place: there all edges of their kind come last, as those that meet at a corner go together.
static void LeaveOutOddOnes(const RoundingView& iView, std::vector<SharpChain>& ioChains, RoundingNotes& ioNotes) {
  if (iView.Task.HasVarying || iView.Progress.Cycle > 0) return;
  constexpr double lowLedge = 2.5;  // in radii
  std::map<int, int> chainOf = FindChainsByEdge(ioChains);
  std::set<int> late;
  std::map<int, int> pairs;  // by edge, its ends where it is one of two beside an odd one
  for (int vertex = 1; vertex <= iView.Solid.CountVertices(); ++vertex) {
    if (!IsCorner(iView.Solid.EdgesAt(vertex), chainOf)) continue;
    std::vector<int> sharp;
    for (const int edge : iView.Solid.EdgesAt(vertex))
      if (iView.Solid.IsSharp(edge)) sharp.push_back(edge);
    if (sharp.size() != 3 || !std::ranges::all_of(sharp, [&](int iEdge) { return chainOf.contains(iEdge); })) continue;
    const auto signOf = [&](int iEdge) { return ioChains[chainOf[iEdge]].Sign; };
    for (const int odd : sharp) {
      if (std::ranges::count(sharp, signOf(odd), signOf) != 1 || ioNotes.Early.Contains(iView.Solid.GetVertex(vertex))) continue;
      late.insert(chainOf[odd]);
      for (const int edge : sharp)
        if (edge != odd && ++pairs[edge] == 2 && iView.Solid.LengthOf(edge) < lowLedge * iView.Task.Asked[0].Radius)
          ioNotes.HasLedges[signOf(edge) > 0 ? 0 : 1] = true;
    }
  }
  ioNotes.HasOddOnes = ioNotes.HasOddOnes || !late.empty();
  if (iView.Task.Order == RoundingOrder::ConvexLast || iView.Task.Order == RoundingOrder::ConcaveLast)
    late = FindAllOf(iView, ioNotes, iView.Task.Order == RoundingOrder::ConvexLast ? -1 : 1, ioChains);
  if (iView.Task.IsOneKindLast()) LeaveOut(late, ioChains);
}

// Whether new edges lie between those that were asked for with several radii: along these the ball grows or shrinks. Not where
// some only had to give way by a hair.
static bool MayVary(const RoundingView& iView, const SharpChain& iChain, const std::set<double>& iRadii) {
  constexpr double alike = 0.99;
  if (*iRadii.begin() > alike * *iRadii.rbegin() || iView.Solid.IsMarked(iView.Progress.Parted, iChain)) return false;
  std::map<int, double> radii;  // by vertex
  return std::ranges::all_of(iChain.Edges, [&](int iEdge) {
    const double radius = iView.RadiusOf(iEdge);
    if (radius == 0) return true;
    for (TopoDS_Iterator end(iView.Solid.Net().GetEdge(iEdge)); end.More(); end.Next())
      if (radii.emplace(iView.Solid.FindVertex(end.Value()), radius).first->second != radius) return false;
    return true;
  });
}

// A chain has the radius of the edges in it that were asked for: also new edges that prolong them.
RoundingPlan FindChains(const RoundingView& iView, const StripKind& iKind, RoundingNotes& ioNotes) {
  RoundingPlan plan;
  plan.Dead.assign(iView.Solid.CountVertices() + 1, 0);
  plan.Signs.assign(iView.Solid.Net().GetEdgeCount(), 0);
  const auto isRefused = [&](int iEdge) { return iView.IsRefused(iEdge); };
  std::vector<int> asked;
  for (int edge = 0; edge < iView.Solid.Net().GetEdgeCount(); ++edge)
    if (iView.RadiusOf(edge) > 0) asked.push_back(edge);
  std::vector<SharpChain> chains = FindSharpChains(iView.Solid.Net(), isRefused, &asked);
  LeaveOutOddOnes(iView, chains, ioNotes);
  LeaveOutSmallOnes(iView, chains, ioNotes);
  for (const SharpChain& chain : chains) {
    std::set<double> radii;
    for (const int edge : chain.Edges) radii.insert(iView.RadiusOf(edge));
    radii.erase(0);
    if (radii.empty()) continue;
    if (iKind.IsRolled() && MayVary(iView, chain, radii)) {
      for (const int edge : chain.Edges) plan.Signs[edge] = chain.Sign;
      AddChain(iView.Solid, chain, *radii.rbegin(), plan);
      plan.Chains.back().Varies = true;
      continue;
    }
    std::vector<SharpChain> parts{chain};
    if (radii.size() > 1) {
      const std::set<int> own(chain.Edges.begin(), chain.Edges.end());
      parts.clear();
      for (const double radius : radii)
        for (SharpChain& part : FindSharpChains(
                 iView.Solid.Net(), [&](int iEdge) { return !own.contains(iEdge) || iView.RadiusOf(iEdge) != radius; },
                 &chain.Edges))
          parts.push_back(std::move(part));
    }
    for (const SharpChain& part : parts) {
      for (const int edge : part.Edges) plan.Signs[edge] = part.Sign;
      const double radius = radii.size() == 1 ? *radii.begin() : iView.RadiusOf(part.Edges[0]);
      const bool mayTurn = iKind.IsRolled() && radius > 0;
      for (const SharpChain& piece : mayTurn ? PartAtTurns(iView.Solid, part, radius, plan.Turns) : std::vector{part})
        AddChain(iView.Solid, piece, radius, plan);
    }
  }
  if (plan.Chains.empty()) return plan;
  for (int vertex = 1; vertex <= iView.Solid.CountVertices(); ++vertex) {
    if (!plan.Endings.contains(vertex)) continue;
    for (const int edge : iView.Solid.EdgesAt(vertex)) plan.Dead[vertex] += plan.Signs[edge] == 0 && iView.Solid.IsSharp(edge);
  }
  return plan;
}

void AddChain(const SharpSolid& iSolid, const SharpChain& iChain, double iRadius, RoundingPlan& ioPlan) {
  StripChain& chain = ioPlan.Chains.emplace_back();
  chain.Of = iChain;
  chain.Radius = iRadius;
  FindTips(iSolid, int(ioPlan.Chains.size()) - 1, ioPlan);
}

void FindTips(const SharpSolid& iSolid, int iChain, RoundingPlan& ioPlan) {
  StripChain& chain = ioPlan.Chains[iChain];
  std::map<int, std::vector<int>> edgesAt;
  for (const int edge : chain.Of.Edges) {
    TopoDS_Vertex ends[2];
    TopExp::Vertices(iSolid.Net().GetEdge(edge), ends[0], ends[1]);
    for (const TopoDS_Vertex& end : ends) edgesAt[iSolid.FindVertex(end)].push_back(edge);
  }
  int count = 0;
  for (const auto& [vertex, edges] : edgesAt) {
    const bool isCorner = !chain.Of.Corner.IsNull() && iSolid.GetVertex(vertex).IsSame(chain.Of.Corner);  // both ends of a ring
    if (edges.size() % 2 == 0 && !isCorner) continue;
    for (std::size_t k = 0; k < (isCorner ? edges.size() : 1); ++k, ++count) {
      if (count >= 2) continue;
      chain.Tips[count].Vertex = vertex;
      chain.Tips[count].Edge = edges[k];
    }
  }
  chain.IsClosed = count == 0;
  chain.IsRefused = count > 2;  // branches
  for (int tip = 0; tip < std::min(2, count); ++tip)
    ioPlan.Endings[chain.Tips[tip].Vertex].push_back({iChain, tip, chain.Tips[tip].Edge});
}
