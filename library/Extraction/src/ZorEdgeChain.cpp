/*
 * Grows a chain from its first edge, backwards first and then forwards, until no single way leads
 * on. Extend takes the tip, lets FindWays filter the edges at its vertex by domain, border, gap
 * and continuity, and adds what can be taken. Explore handles short edges by following several
 * branches behind them. Stop writes the reason for ending into the current side, also while
 * branches are tried, so the reason that stands is the last one written.
 */
#include "ZorEdgeChain.h"

#include <algorithm>

#include "ZorTopEdgePropagation.h"
#include "topology/ZorBodyTable.h"

namespace {

using Link = ZorDirectedEdge;
using Links = std::vector<Link>;

// Through a net of edges that are all shorter than a gap may be, ways grow without number.
constexpr std::size_t MostBranches = 1000;

bool Holds(const Links& iLinks, const ZorEdge* iEdge) {
  return std::ranges::any_of(iLinks, [&](const Link& link) { return link.Edge == iEdge; });
}

// Position, tangent and curvature at one end, in the sense of travel.
struct EndShape {
  ZorMathPoint Point;
  ZorMathVector Tangent, Curvature;
};

class ChainWalker {
 public:
  // Rules and table are held by reference, so both must outlive the walker.
  ChainWalker(const Link& iFirst, const ZorEdgeChainRules& iRules) : _Rules(iRules), _Table(iRules.Body->GetTable()) {
    _Chain.Links.push_back(iFirst);
  }

  ZorEdgeChain Run() {
    for (_Side = 0; _Side < 2; _Side++)
      while (Extend()) continue;
    return std::move(_Chain);
  }

 private:
  // A way on: its first link, and whether it is so short that what comes behind it counts.
  struct Way {
    Link First;
    bool IsShort;
    double Gap;
  };
  struct Branch {
    Links Passed;
    bool IsOpen;
    double Gap;
  };

  // The last link on this side, leaving the chain.
  Link Tip() const { return _Side == 0 ? _Chain.Links.front().Reversed() : _Chain.Links.back(); }
  // Undoes the reversal of Tip on side 0. With the chain A to B the tip there runs B to A; a way A
  // to C is stored as C to A in front, so the links keep one sense.
  void Add(const Link& iLink) {
    if (_Side == 0)
      _Chain.Links.push_front(iLink.Reversed());
    else
      _Chain.Links.push_back(iLink);
  }
  void Stop(int iCode, double iValue = 0) { _Chain.Ends[static_cast<std::size_t>(_Side)] = {iCode, iValue}; }

  bool IsInChain(const ZorEdge* iEdge) const {
    return std::ranges::any_of(_Chain.Links, [&](const Link& link) { return link.Edge == iEdge; });
  }

  bool IsInDomain(int iEdge) const {
    // A wire has an edge if its orientation there isn't 0; a shell has it if one of the faces that
    // use it belongs to the shell.
    if (_Rules.Domain->GetDimension() == 1) return _Rules.Domain->GetOrientation(_Table.Edges()[Index(iEdge)]) != 0;
    return std::ranges::any_of(_Table.FacesOf(iEdge), [&](const ZorBodyTable::FaceUse& use) {
      const auto shells = _Table.ShellsOf(use.Face);
      return std::ranges::find(shells, _Rules.Domain) != shells.end();
    });
  }
  // Without a demand on tangents the chain would turn into every edge that it meets: it keeps to a border.
  bool IsOnBorder(int iEdge) const {
    if (_Rules.Domain->GetDimension() == 1 || (!_Rules.OnlyFreeEdges && _Rules.Continuity > 0)) return true;
    const auto faces = _Table.FacesOf(iEdge);
    if (_Rules.OnlyFreeEdges) return faces.size() == 1;
    return std::ranges::any_of(
        faces, [&](const ZorBodyTable::FaceUse& use) { return _Table.Faces()[Index(use.Face)] == _Rules.ReferenceFace; });
  }
  static std::size_t Index(int iIndex) { return static_cast<std::size_t>(iIndex); }

  EndShape ShapeAt(const Link& iLink, bool iAtExit) const {
    const ZorCrvParam param = iAtExit ? iLink.GetLastParam() : iLink.GetFirstParam();
    const ZorCrvEvalLocal local = iLink.Edge->GetEdgeCurve()->Eval(param, ZorCrvEvalCommand::EvalUpToSecondDerivative);
    const ZorMathVector &first = local.First, &second = local.Second;
    const double square = first.SquareNorm();
    const bool isPlain = !_Rules.ComparesCurvatures || square == 0;
    // The formula drops the part of the second derivative along the first and divides by the
    // squared speed. On a circle of radius 2 run by angle both lengths are 2, which gives 2 * 4 /
    // 16 = 0.5. Reversed travel changes the sign of the tangent but not of this.
    return {local.Point, iLink.GetTangent(param),
            isPlain ? second : (second * square - first * (first * second)) / (square * square)};
  }

  // What kept ways from being taken, for the diagnosis.
  struct Misses {
    double Gap, Turn, Ratio;
    bool HasGap = false, HasTangency = false;
  };

  bool IsContinuous(const Link& iFrom, const Link& iTo, Misses& ioMisses) const {
    if (_Rules.Continuity == 0) return true;
    const EndShape from = ShapeAt(iFrom, true), to = ShapeAt(iTo, false);
    const double turn = from.Tangent.GetAngleTo(to.Tangent);
    ioMisses.Turn = std::min(ioMisses.Turn, turn);
    if (turn > _Rules.LargestTurn) return false;
    if (_Rules.Continuity == 1) return true;
    ioMisses.HasTangency = true;
    const double difference = (from.Curvature - to.Curvature).Norm();
    const double larger = std::max(from.Curvature.Norm(), to.Curvature.Norm());
    if (larger + difference > 0) ioMisses.Ratio = std::min(ioMisses.Ratio, larger / (larger + difference));
    const double least = _Rules.LeastCurvatureRatio;
    // The same as asking larger / (larger + difference) to be at least the ratio, but two straight
    // ends cause no 0 / 0. With a ratio of 0.8 and curvatures 1 and 0.8 in one direction, the
    // difference 0.2 is below 0.25 and passes.
    return difference <= (1 - least) / least * larger;
  }

  // The ways on from a link. They must continue `iReference`, which differs from the link behind short edges. Without any, the
  // end of this side is told.
  std::vector<Way> FindWays(const Link& iFrom, const Link& iReference, const std::vector<Branch>& iBranches) {
    const ZorVertex* const vertex = iFrom.GetLastVertex();
    std::vector<Link> candidates;
    bool isClosing = iFrom.Edge->GetStartVertex() == iFrom.Edge->GetEndVertex(), isLeaving = false;
    for (const std::int32_t index : _Table.EdgesOf(_Table.IndexOf(vertex))) {
      ZorEdge* const edge = _Table.Edges()[Index(index)];
      if (edge == iFrom.Edge) continue;
      if (!IsInDomain(index))
        isLeaving = true;
      else if (IsInChain(edge))
        isClosing = true;
      else if (IsOnBorder(index) &&
               std::ranges::none_of(iBranches, [&](const Branch& branch) { return Holds(branch.Passed, edge); }))
        candidates.push_back({edge, static_cast<short>(edge->GetStartVertex() == vertex ? 1 : -1)});
    }
    // A return to the chain ends it at once if the rules say so, even with candidates left.
    // Closing outranks leaving the domain as the reason.
    if (candidates.empty() || (isClosing && _Rules.ClosesAtOnce)) {
      Stop(isClosing   ? ZorTopEdgePropagation::Closed
           : isLeaving ? ZorTopEdgePropagation::LeavesDomain
                       : ZorTopEdgePropagation::NothingThere);
      return {};
    }

    const double none = _Rules.Body->GetFactory()->GetModelSize();
    Misses misses{none, none, none};
    std::vector<Way> ways;
    for (const Link& candidate : candidates) {
      const double gap = ShapeAt(iFrom, true).Point.DistanceTo(ShapeAt(candidate, false).Point);
      if (gap > _Rules.LargestGap) {
        misses.Gap = std::min(misses.Gap, gap);
        misses.HasGap = true;
        continue;
      }
      const double length = candidate.Edge->GetLength();
      // Short edges skip the continuity test, since the long edge behind them is what must
      // continue the reference. Their length counts into the gap: 0.01 to reach one 0.04 long
      // makes 0.05.
      if (length <= _Rules.LargestGap)
        ways.push_back({candidate, true, gap + length});
      else if (IsContinuous(iReference, candidate, misses))
        ways.push_back({candidate, false, gap});
    }
    if (!ways.empty()) return ways;
    if (misses.HasGap)
      Stop(ZorTopEdgePropagation::Gap, misses.Gap);
    else if (misses.HasTangency)
      Stop(ZorTopEdgePropagation::Curvature, misses.Ratio);
    else
      Stop(ZorTopEdgePropagation::Corner, misses.Turn);
    return {};
  }

  bool Extend() {
    const Link tip = Tip();
    const std::vector<Way> ways = FindWays(tip, tip, {});
    if (ways.empty()) return false;
    const auto longOnes = std::ranges::count_if(ways, [](const Way& way) { return !way.IsShort; });
    if (longOnes > 1) {
      Stop(ZorTopEdgePropagation::SeveralWays);
      return false;
    }
    // A single long way is taken directly. One long way beside short ones isn't settled yet,
    // because a short edge may lead to another.
    const Links taken = ways.size() == 1 && longOnes == 1 ? Links{ways.front().First} : Explore(tip, ways);
    for (const Link& link : taken) Add(link);
    return !taken.empty();
  }

  // Edges shorter than a gap may be are only passed through: the ways behind them are compared, and the one that leads on is
  // taken.
  Links Explore(const Link& iTip, const std::vector<Way>& iWays) {
    std::vector<Branch> branches;
    for (const Way& way : iWays) branches.push_back({{way.First}, way.IsShort, way.Gap});
    const auto isComplete = [](const Branch& branch) { return !branch.IsOpen; };
    // Goes on until two branches are complete, which settles that the way is ambiguous, or until
    // no open branch is left. An empty list also ends it.
    while (std::ranges::count_if(branches, isComplete) <= 1 && !std::ranges::all_of(branches, isComplete)) {
      std::vector<Branch> grown;
      for (const Branch& branch : branches) {
        if (!branch.IsOpen) {
          grown.push_back(branch);
          continue;
        }
        const std::vector<Way> ways = FindWays(branch.Passed.back(), iTip, branches);
        // Read after FindWays, which leaves its reason in the end of this side. A short edge that
        // closes the chain completes its branch.
        const bool isClosed = _Chain.Ends[Index(_Side)].Code == ZorTopEdgePropagation::Closed;
        if (ways.empty() && isClosed && _Rules.ClosesAtOnce) grown.push_back({branch.Passed, false, branch.Gap});
        for (const Way& way : ways) {
          Branch next = branch;
          next.Passed.push_back(way.First);
          // The gap adds up along the branch. With a largest gap of 0.1, two short edges of 0.06
          // make 0.12, and the branch then survives only if its links continue one another from
          // the tip.
          next.Gap += way.Gap;
          next.IsOpen = way.IsShort;
          // Many short edges in a row are no gap any more.
          if (!next.IsOpen || next.Gap <= _Rules.LargestGap || IsContinuousAlong(iTip, next.Passed)) grown.push_back(next);
        }
      }
      branches = std::move(grown);
      if (branches.size() > MostBranches) {
        Stop(ZorTopEdgePropagation::SeveralWays);
        return {};
      }
    }
    // Branches still open don't count. If one complete branch is left, its short links go into the
    // chain too.
    std::erase_if(branches, [&](const Branch& branch) { return !isComplete(branch); });
    if (branches.size() == 1) return branches.front().Passed;
    if (branches.size() > 1) {
      Stop(ZorTopEdgePropagation::SeveralWays);
      return {};
    }
    // Nothing leads on behind the short ones: the chain ends with the one that continues it.
    Misses misses{};
    // Just the first short edge that fits is taken; Extend then looks again from its far end.
    for (const Way& way : iWays)
      if (_Rules.ClosesAtOnce && way.IsShort && IsContinuous(iTip, way.First, misses)) return {way.First};
    return {};
  }

  // Records the reason itself when a link fails, since FindWays let the short links through
  // untested.
  bool IsContinuousAlong(const Link& iTip, const Links& iPassed) {
    const double none = _Rules.Body->GetFactory()->GetModelSize();
    Misses misses{none, none, none};
    Link before = iTip;
    for (const Link& link : iPassed) {
      if (!IsContinuous(before, link, misses)) {
        if (misses.HasTangency)
          Stop(ZorTopEdgePropagation::Curvature, misses.Ratio);
        else
          Stop(ZorTopEdgePropagation::Corner, misses.Turn);
        return false;
      }
      before = link;
    }
    return true;
  }

  const ZorEdgeChainRules& _Rules;
  const ZorBodyTable& _Table;
  ZorEdgeChain _Chain;
  int _Side = 0;
};

}  // namespace

// Body and Domain of the rules must be set. The result holds at least the first edge.
ZorEdgeChain ZorFollowEdges(const ZorDirectedEdge& iFirst, const ZorEdgeChainRules& iRules) {
  return ChainWalker(iFirst, iRules).Run();
}
