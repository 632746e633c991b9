/*
 * Turns one planned cluster of strips into faces, in stages that build on each other. Tips that
 * have an edge are first given makers, shared where strips meet and their own where a strip ends
 * alone. These makers settle the ways, then the surfaces; after that each strip gets its cells and
 * has its lone ends closed, and the shared ends other than mitres are closed last. The stages pass
 * their results on through the chains of the plan and through the cluster, so the methods are
 * const but change both, and a strip that fails is marked there as refused.
 */
#include "round/ClusterMaker.h"

#include <BRepAdaptor_Curve.hxx>
#include <BRep_Tool.hxx>
#include <GCPnts_AbscissaPoint.hxx>
#include <TopExp_Explorer.hxx>
#include <algorithm>
#include <array>

#include "round/ChainStrips.h"
#include "round/StopFaces.h"
#include "round/StripCells.h"

// Its makers, where strips meet by vertex or strait.
struct ClusterMaker::Ends {
  // By vertex, so that strips that meet there work with one maker. A tight turn has more than one
  // vertex: its maker stands under the turn's first end.
  std::map<int, EndMakerPtr> Corners, Steps, Mitres;
  std::map<const Strait*, EndMakerPtr> Straits;
  std::map<std::pair<int, int>, EndMakerPtr> Single;  // by chain and end
};

bool ClusterMaker::Make(StripCluster& ioCluster) const {
  const Ends ends = FindEnds(ioCluster);
  if (!EndWays(ioCluster, ends) || !EndSurfaces(ioCluster, ends)) return false;
  // The order counts at a mitre: the strip made first makes the common edge, and the later one
  // takes it over.
  for (const int chain : ioCluster.Chains)
    if (!MakeStrip(chain, ioCluster, ends)) return false;
  // Shared ends close last, when the strips round them have their cells. Mitres are left out, as
  // their strips already join along one edge.
  const auto close = [&](const auto& iEnd) { return iEnd.second->Close(ioCluster); };
  return std::ranges::all_of(ends.Straits, close) && std::ranges::all_of(ends.Steps, close) &&
         std::ranges::all_of(ends.Corners, close);
}

ClusterMaker::Ends ClusterMaker::FindEnds(const StripCluster& iCluster) const {
  Ends ends;
  for (const int chain : iCluster.Chains)
    for (const int end : {0, 1}) {
      const StripTip& tip = _Plan.Chains[chain].Tips[end];
      if (tip.Edge < 0) continue;
      if (tip.How == StripFinish::Ball) {
        // With a turn whose Ends begin with 4, a tip at its other vertex is filed under 4 too, so
        // both sides get the same corner maker.
        const TightTurn* const turn = _Plan.FindTurn(tip.Vertex);
        const int vertex = turn ? turn->Ends[0] : tip.Vertex;
        if (!ends.Corners.contains(vertex))
          ends.Corners[vertex] = _Kind.EndAtCorner({vertex, _Plan.TipsOf(_Plan.EndingsAt(vertex)), turn}, _HoldUps);
      } else if (tip.How == StripFinish::Mitre) {
        ends.Mitres[tip.Vertex] = EndAtMitre(_Solid, tip.Vertex, _Plan.TipsOf(_Plan.Endings.at(tip.Vertex)));
      } else if (tip.How == StripFinish::Step) {
        // Each further tip at the same step replaces the maker with a new one for the same tips.
        // That does no harm while none has been used yet, so makers must not be run before this
        // loop is through.
        const ChainStep& step = _Plan.Steps.at(tip.Vertex);
        ends.Steps[tip.Vertex] = EndAtStep(_Solid, step, _Plan.TipsOf(step));
      } else if (tip.How == StripFinish::Strait) {
        const Strait* const strait = _Plan.FindStrait(chain, tip.Vertex);
        ends.Straits[strait] = EndAtStrait(_Solid, *strait, _Plan.TipsOf(*strait), _Fills);
      } else {
        ends.Single[{chain, end}] = MakerOf(chain, end);
      }
    }
  return ends;
}

EndMakerPtr ClusterMaker::MakerOf(int iChain, int iEnd) const {
  const TipRef tip{&_Plan.Chains[iChain], iEnd};
  switch (tip.Tip().How) {
    case StripFinish::Cap:
      return EndAtCap(_View, tip);
    case StripFinish::Point:
      return EndAtPoint(_Solid, tip);
    case StripFinish::Border:
      return EndAtBorder(_Solid, tip);
    case StripFinish::Joint:
      // Such a tip needs an open end at its vertex in the view, as the result is used without
      // asking whether there is one.
      return EndAtJoint(_Solid, tip, _View.FindOpenEnd(tip.Tip().Vertex)->Stop);
    case StripFinish::Stop:
      return EndAtStop(_View, _Kind, tip);
    default:
      return nullptr;
  }
}

// Where strips meet first: those that stop keep away from them.
bool ClusterMaker::EndWays(const StripCluster& iCluster, const Ends& iEnds) const {
  const auto end = [](const auto& iEnd) { return iEnd.second->EndWays(); };
  bool isSound = true;
  // The call stands before isSound, so that the remaining corners are still tried after one has
  // failed. Steps and straits below give up at the first failure.
  for (const auto& corner : iEnds.Corners) isSound = end(corner) && isSound;  // each tells what doesn't fit
  if (!isSound || !std::ranges::all_of(iEnds.Steps, end) || !std::ranges::all_of(iEnds.Straits, end)) return false;
  for (const int chain : iCluster.Chains)
    for (const int tip : {0, 1}) {
      const TipRef at{&_Plan.Chains[chain], tip};
      const bool isStop = at.Tip().How == StripFinish::Stop || at.Tip().How == StripFinish::Joint;
      // Point ends also change the way, but do so later, in EndSurfaces. A closed chain has no
      // ends to look up, and at() would throw for a missing one.
      if (!at.Chain->IsClosed && isStop && !iEnds.Single.at({chain, tip})->EndWays()) return at.Refuse();
    }
  return true;
}

// Mitres and corners wait until the loop is through, because they need the surfaces of several
// strips, which may come later in the cluster.
bool ClusterMaker::EndSurfaces(StripCluster& ioCluster, const Ends& iEnds) const {
  bool isSound = true;
  for (const int index : ioCluster.Chains) {
    StripChain& chain = _Plan.Chains[index];
    // Runs the step on both tips of the given kinds, even if the first fails, so that each bad one
    // is marked. The answer is read from the chain, so one refused earlier fails as well.
    const auto endAll = [&](std::initializer_list<StripFinish> iKinds, const auto& iEnd) {
      for (const int tip : {0, 1})
        if (!chain.IsClosed && std::ranges::find(iKinds, chain.Tips[tip].How) != iKinds.end() &&
            !iEnd(*iEnds.Single.at({index, tip})))
          TipRef{&chain, tip}.Refuse();
      return !chain.IsRefused;
    };
    if (!endAll({StripFinish::Point}, [](EndMaker& ioEnd) { return ioEnd.EndWays(); })) return false;
    // The surfaces are made from the way as it is now, so point ends must have changed it before,
    // and later changes to the way would not show in them.
    chain.Surfaces = MakeStripSurfaces(chain.Way);
    // Again called before isSound is asked: a failure here doesn't keep the next chains from being
    // tried, whereas a failed point end above leaves at once.
    isSound = endAll({StripFinish::Cap, StripFinish::Border, StripFinish::Stop, StripFinish::Joint},
                     [&](EndMaker& ioEnd) { return ioEnd.EndSurfaces(ioCluster); }) &&
              isSound;
  }
  const auto end = [&](const auto& iEnd) { return iEnd.second->EndSurfaces(ioCluster); };
  return isSound && std::ranges::all_of(iEnds.Mitres, end) && std::ranges::all_of(iEnds.Corners, end);
}

// Its faces, and those that close it where it ends alone.
bool ClusterMaker::MakeStrip(int iChain, StripCluster& ioCluster, const Ends& iEnds) const {
  StripChain& chain = _Plan.Chains[iChain];
  for (StripTip& tip : chain.Tips)  // the strip beyond a mitre has made its edge already
    if (tip.Edge >= 0 && tip.How == StripFinish::Mitre)
      for (const TipRef& strip : _Plan.TipsOf(_Plan.Endings.at(tip.Vertex)))
        if (const StripFaces& cells = strip.Chain->Cells; strip.Chain != &chain && !cells.Faces.empty())
          tip.End.Edge = cells.Ends[strip.End].Edge;
  MakeCells(_Solid, chain, ioCluster);
  if (chain.IsRefused) return false;
  // A cut tip must have lost its edge by now. One that still has it was not cut, and the strip
  // would run on past its end.
  for (const int tip : {0, 1})
    if (chain.Tips[tip].IsCut && !chain.Tips[tip].End.Edge.IsNull()) return TipRef{&chain, tip}.Refuse();  // nothing did
  // On a short edge both ends may cross each other.
  const auto isTurned = [](const StripTrack& iTrack) {
    // A track cut at both ends keeps the range between the cuts. If the start is cut at 5 and the
    // end at 3, the range runs from 5 to 3 and nothing is left between.
    double from, to;
    BRep_Tool::Range(iTrack.Edge, from, to);
    return from >= to;
  };
  if (std::ranges::any_of(chain.Cells.Tracks, isTurned)) {
    chain.IsRefused = true;
    // The blame goes to caps and mitres, and the mark is cleared on tips that end otherwise.
    for (StripTip& tip : chain.Tips) tip.IsBad = tip.How == StripFinish::Cap || tip.How == StripFinish::Mitre;
    return false;
  }
  // Stops of earlier strips are in the list already. With 2 before and 3 after closing, IsGain is
  // given just the third.
  const std::size_t stops = ioCluster.Stops.size();
  for (const int tip : {0, 1})
    if (const auto end = iEnds.Single.find({iChain, tip}); end != iEnds.Single.end() && !end->second->Close(ioCluster))
      return TipRef{&chain, tip}.Refuse();
  chain.IsRefused =
      _View.Task.IsGainWanted && !IsGain(chain, {ioCluster.Stops.begin() + std::ptrdiff_t(stops), ioCluster.Stops.end()});
  return !chain.IsRefused;
}

// Whether less sharp edge stays than before, or others need the strip.
bool ClusterMaker::IsGain(const StripChain& iChain, const std::vector<TopoDS_Face>& iStops) const {
  // Without stops, left and rims stay 0, so the length test below is passed at once. What a strip
  // has to make up for is the outline of its new stop faces.
  double length = _Solid.LengthOf(iChain.Of), left = 0, rims = 0;
  for (const int end : {0, 1})
    if (const StripTip& tip = iChain.Tips[end]; !iChain.IsClosed && tip.How == StripFinish::Stop)
      if (const std::optional<StopPlace> place = FindStopPlace(_Solid, iChain, *tip.Stop))
        left += place->Point.Distance(gp_Pnt(_Solid.PointOf(tip.Vertex).XYZ()));
  for (const TopoDS_Face& stop : iStops)
    for (TopExp_Explorer edge(stop, TopAbs_EDGE); edge.More(); edge.Next())
      rims += GCPnts_AbscissaPoint::Length(BRepAdaptor_Curve(TopoDS::Edge(edge.Current())));
  // Two strips of the other kind turn round it there: without it they would end on each other, in a sharp edge.
  const auto isAwaited = [&](const StripTip& iTip) {
    if (iTip.How != StripFinish::Cap || _Plan.Dead[iTip.Vertex] != 0) return false;
    const std::vector<ChainEnd> endings = _Plan.EndingsAt(iTip.Vertex);
    const auto isOfOtherKind = [&](const ChainEnd& iEnding) { return _Plan.Chains[iEnding.Chain].Of.Sign == -iChain.Of.Sign; };
    return endings.size() == 3 && std::ranges::count_if(endings, isOfOtherKind) == 2;
  };
  const auto isNeeded = [&](const StripTip& iTip) { return iTip.IsHalfway || iTip.How == StripFinish::Ball || isAwaited(iTip); };
  // Without a long one that runs past openings its parts would get strips of their own in the end, with more stops.
  constexpr double longest = 5;  // in radii
  const double most = _View.Task.Order == RoundingOrder::Eager ? rims / 2 : rims;
  // With radius 2 and rims of 14, a strip must take away 14 of sharp edge, or 7 if the order is
  // Eager. Openings lower the 14 to 5 * 2 = 10 but leave the 7.
  const double least = iChain.Way.Openings.empty() ? most : std::min(most, longest * iChain.Radius);
  if (length - left >= least || std::ranges::any_of(iChain.Tips, isNeeded)) return true;
  // Between two stops a short one takes more of the edges beside it than it brings, if these come later.
  constexpr double shortest = 0.5;  // in radii
  const auto isStop = [](const StripTip& iTip) { return iTip.How == StripFinish::Stop; };
  // With radius 2 this refuses strips shorter than 1, before the fits of their edges are asked.
  // Other strips that gain too little are still kept if one of their edges fits.
  if (_View.Progress.Phase == RoundingPhase::Rounds && !iChain.IsClosed && length < shortest * iChain.Radius &&
      std::ranges::all_of(iChain.Tips, isStop))
    return false;
  return std::ranges::any_of(iChain.Of.Edges, [&](int iEdge) { return CountFits(_Solid, iChain, iEdge) == 3; });
}
