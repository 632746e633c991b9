/*
 * Rolls a ball along a chain of edges to get its strip, and chooses what ends the strips at a
 * corner. Roll reuses a strip kept in _Rolled where it can; otherwise RollAnew looks for a place
 * where the ball rests, rolls from there both ways, and rolls again under other limits if the way
 * turns out unsuitable. The marks in the view's progress set these limits. Results go into the
 * chain: its way, its start edge and its tips, which are aligned only once the way is known.
 */
#include "round/BallKind.h"

#include <algorithm>
#include <array>
#include <iterator>
#include <utility>

#include "round/BallCorners.h"
#include "round/ChainStrips.h"
#include "round/LowSteps.h"

bool BallKind::Roll(StripChain& ioChain) const {
  const std::vector<RadiusPlace> places = _View.FindPlaces(ioChain);
  RolledStrips::Way way{{}, ioChain.Radius, ioChain.IsClosed};
  for (const int edge : ioChain.Of.Edges) way.Edges.push_back(_Solid.Net().GetEdge(edge));
  const RoundingProgress& progress = _View.Progress;
  // Each mark adds a binary digit, so that a strip rolled under other limits isn't taken for this
  // one. From 0, with Long and Shut marked, the number goes 1, 2, 5, 10.
  for (const TopTools_MapOfShape* const marks : {&progress.Long, &progress.Narrow, &progress.Shut, &progress.Past})
    way.Options = 2 * way.Options + _Solid.IsMarked(*marks, ioChain.Of);
  // Only strips of constant radius are looked up: the key holds one radius and no places.
  if (const std::optional<RolledStrips::Strip> known = places.empty() ? _Rolled.Find(_Solid.Net(), way) : std::nullopt) {
    ioChain.Way = known->Rolled;
    // The start is kept as a position in the chain, and becomes an edge number again here.
    ioChain.Start = ioChain.Of.Edges[known->Start];
  } else {
    if (!(ioChain.Varies ? RollFromEdgeToEdge(ioChain) : RollAnew(ioChain, places))) return false;
    const auto isAtStep = [&](const StripTip& iTip) { return _View.Plan.Steps.contains(iTip.Vertex); };
    // At a step the start may come from the plan, which the key doesn't tell, so such a strip
    // isn't kept.
    if (places.empty() && std::ranges::none_of(ioChain.Tips, isAtStep))
      _Rolled.Keep(_Solid.Net(), way,
                   {ioChain.Way, int(std::ranges::find(ioChain.Of.Edges, ioChain.Start) - ioChain.Of.Edges.begin())});
  }
  if (!ioChain.IsClosed) AlignTips(_Solid, ioChain);
  return true;
}

// On a short way between them the radius has to change beside their ends, too: it can't grow as fast as the ball rolls.
bool BallKind::RollFromEdgeToEdge(StripChain& ioChain) const {
  constexpr double steepest = 0.3;
  const std::vector<RadiusPlace> places = _View.FindPlaces(ioChain);
  if (places.empty()) return false;
  // From radius 1 to 4 the ball needs a way of 3 / 0.3 = 10. If the balls at the ends of an edge
  // without its own radius are only 6 apart, LevelFrom becomes 4. It is 0 where there is room
  // enough, and the whole 10 where a ball at either end doesn't fit.
  const auto [smallest, largest] = std::ranges::minmax(places, {}, &RadiusPlace::Radius);
  const double way = (largest.Radius - smallest.Radius) / steepest;
  const BallRoller roller = MakeRoller(ioChain, (smallest.Radius + largest.Radius) / 2);
  double between = way;
  for (const int edge : ioChain.Of.Edges) {
    if (_View.RadiusOf(edge) > 0) continue;
    const int border = _Solid.Net().BordersOf(edge)[0];
    const BallStation first = roller.StartAtEdge(border, 0), last = roller.StartAtEdge(border, 1);
    between = first.IsGood() && last.IsGood() ? std::min(between, (last.Centre - first.Centre).Magnitude()) : 0;
  }
  ioChain.LevelFrom = way - between;
  // Looked up again, now that LevelFrom is set.
  return RollAnew(ioChain, _View.FindPlaces(ioChain));
}

bool BallKind::RollAnew(StripChain& ioChain, const std::vector<RadiusPlace>& iPlaces) const {
  // For a varying radius the mean of its places: 2 and 4 give 3.
  double size = iPlaces.empty() ? ioChain.Radius : 0;
  for (const RadiusPlace& place : iPlaces) size += place.Radius / double(iPlaces.size());
  BallRoller roller = MakeRoller(ioChain, size);
  // A ring has no ends to run over.
  roller.Overrun = ioChain.IsClosed ? 0 : (_Solid.IsMarked(_View.Progress.Long, ioChain.Of) ? 16 : 4) * ioChain.Radius;
  if (iPlaces.empty() && !_Solid.IsMarked(_View.Progress.Shut, ioChain.Of))
    roller.LongestOpening = BallRoller::UsualOpening * ioChain.Radius;
  roller.IsPastAnyWall = _Solid.IsMarked(_View.Progress.Past, ioChain.Of);
  if (!roller.IsPastAnyWall && !ioChain.IsClosed)
    for (const StripTip& tip : ioChain.Tips)
      std::ranges::copy(FindCornerEdges(tip.Vertex, ioChain.Of), std::back_inserter(roller.CornerEdges));
  std::vector<std::pair<double, int>> edges;
  // Negative lengths sort the longest edge first: 3 and 8 become -8 and -3.
  for (const int edge : ioChain.Of.Edges) edges.emplace_back(-_Solid.LengthOf(edge), edge);
  std::ranges::sort(edges);
  roller.IsPastGrooves = _View.ReachesFar();
  BallStation start;
  double at = 0;
  // Best between the edge's own faces: elsewhere it may be held up by others.
  const auto isBetweenOwn = [&](const BallStation& iBall, int iEdge) {
    return iBall.IsGood() && _Solid.BorderOn(iEdge, iBall.On[0].Face) >= 0 && _Solid.BorderOn(iEdge, iBall.On[1].Face) >= 0;
  };
  // A ball that fits but rests on other faces is kept as a fallback, and only one between an
  // edge's own faces replaces it. Once such a one is found, the remaining ratios break off at
  // once.
  for (const double ratio : {0.5, 0.3, 0.7})
    for (const auto& [length, edge] : edges) {
      if (isBetweenOwn(start, ioChain.Start)) break;
      const BallStation ball = roller.StartAtEdge(_Solid.Net().BordersOf(edge)[0], ratio);
      if (start.IsGood() && !isBetweenOwn(ball, edge)) continue;
      start = ball;
      ioChain.Start = edge;
      at = ratio;
    }
  // A long edge may have room elsewhere, between flutes not much. So may a stretch that runs past openings.
  const RoundingPhase phase = _View.Progress.Phase;
  const bool isStretch = phase == RoundingPhase::StretchesToCorners || phase == RoundingPhase::Stretches;
  const double longEdge = isStretch ? 2 : 5;  // in radii, as the step
  constexpr double step = 0.5;
  constexpr int mostTries = 36;
  const auto& [length, longest] = edges[0];
  // An edge of length 8 with size 1 gets 16 tries, at ratios 1/32, 3/32 and so on. From 18 sizes
  // on the number stays at 36 and the tries lie farther apart.
  const int tries = start.IsGood() || -length < longEdge * size ? 0 : std::min(mostTries, int(-length / (step * size)));
  for (int k = 0; k < tries && !start.IsGood(); ++k) {
    const double ratio = (k + 0.5) / tries;
    const BallStation ball = roller.StartAtEdge(_Solid.Net().BordersOf(longest)[0], ratio);
    if (!isBetweenOwn(ball, longest)) continue;
    start = ball;
    ioChain.Start = longest;
    at = ratio;
  }
  if (!start.IsGood()) {
    start = StartAtStep(ioChain);
    ioChain.Start = ioChain.Of.Edges[0];
  }
  if (!start.IsGood()) return false;
  // Gives RollThrough a ball of another radius at the place where the start was found.
  const auto startWith = [&](double iRadius) {
    return MakeRoller(ioChain, iRadius).StartAtEdge(_Solid.Net().BordersOf(ioChain.Start)[0], at);
  };
  const auto roll = [&] {
    return iPlaces.empty() ? roller.Roll(start) : RollThrough(roller, startWith, iPlaces, _View.FindVarying(ioChain)->IsLinear);
  };
  ioChain.Way = roll();
  // IsHeldUp compares each end of the way with the tip of the same index, so the tips have to be
  // aligned before it.
  if (!ioChain.IsClosed && !ioChain.Way.Patches.empty()) AlignTips(_Solid, ioChain);
  if (roller.LongestOpening > 0 && !roller.IsPastAnyWall && IsHeldUp(ioChain)) {
    roller.IsPastAnyWall = true;
    // The second way counts only if it gets past more openings than the first, which is otherwise
    // put back.
    const BallStrip held = std::exchange(ioChain.Way, roll());
    if (ioChain.Way.Openings.size() <= held.Openings.size()) ioChain.Way = held;
  }
  // Past openings only where the ball has room beside them.
  const auto findLengthWithRoom = [&] {
    double sum = 0;
    for (const int edge : ioChain.Of.Edges) sum += _Solid.LengthOf(edge) * CountFits(_Solid, ioChain, edge, false) / 3;
    return sum;
  };
  // Edges of 6 and 4 with one fit and none have room along 2 of 10, less than half: the ball is
  // then rolled again without passing openings.
  if (!ioChain.Way.Openings.empty() && 2 * findLengthWithRoom() < _Solid.LengthOf(ioChain.Of)) {
    roller.LongestOpening = 0;
    ioChain.Way = roll();
  }
  // The ball came round to its start although the chain has ends. Where a gain is wanted the ring
  // may stay, unless the chain is part of a divided edge.
  if (ioChain.Way.IsClosed && !ioChain.IsClosed && (!_View.Task.IsGainWanted || IsPartOfEdge(ioChain))) {  // the rest stays sharp
    double whole = 0;
    for (const BallPatch& patch : ioChain.Way.Patches) whole += patch.Length.back();
    roller.StaysOpen = true;
    // The limit holds for each direction alone, as the ball is rolled ahead and back separately:
    // on a ring of 100 neither is to go farther than 49.9, so that they don't meet.
    roller.LongestWay = std::min(0.499 * whole, _Solid.LengthOf(ioChain.Of) + roller.Overrun);
    ioChain.Way = roll();
  }
  return !ioChain.Way.Patches.empty();
}

// Whether it ends where an edge was divided, the rest of which is refused.
bool BallKind::IsPartOfEdge(const StripChain& iChain) const {
  // Another edge at the tip is taken for the rest of the same one if it is refused and both of its
  // faces are also those of the tip's edge.
  return std::ranges::any_of(iChain.Tips, [&](const StripTip& iTip) {
    return std::ranges::any_of(_Solid.EdgesAt(iTip.Vertex), [&](int iEdge) {
      return iEdge != iTip.Edge && _View.IsRefused(iEdge) && std::ranges::all_of(_Solid.Net().BordersOf(iEdge), [&](int iBorder) {
               return _Solid.BorderOn(iTip.Edge, _Solid.Net().GetBorder(iBorder).Face) >= 0;
             });
    });
  });
}

// The others that a ball can turn between there, in one kind of corner.
std::vector<int> BallKind::FindCornerEdges(int iVertex, const SharpChain& iOf) const {
  const auto endings = _View.Plan.Endings.find(iVertex);
  // Needs exactly three chain ends there, none of them dead, and all of one sign; otherwise the
  // list is empty.
  if (endings == _View.Plan.Endings.end() || endings->second.size() != 3 || _View.Plan.Dead[iVertex] > 0) return {};
  std::vector<int> others;
  for (const ChainEnd& ending : endings->second) {
    const SharpChain& other = _View.Plan.Chains[ending.Chain].Of;
    if (other.Sign != iOf.Sign) return {};
    if (std::ranges::find(iOf.Edges, ending.Edge) == iOf.Edges.end())
      others.insert(others.end(), other.Edges.begin(), other.Edges.end());
  }
  return others;
}

// Whether something ends its way before an end of its chain.
bool BallKind::IsHeldUp(const StripChain& iChain) const {
  if (iChain.Way.IsClosed || iChain.Way.Patches.empty()) return false;
  const double away = 6 * iChain.Radius;  // farther than it overruns its ends
  return std::ranges::any_of(std::array{0, 1}, [&](int iEnd) {
    if (iChain.Way.Ends[iEnd] != BallEnd::Border) return false;
    if (iChain.IsClosed) return true;
    const BallStation& last = iChain.BallAt(iEnd);
    const gp_Vec toTip = _Solid.PointOf(iChain.Tips[iEnd].Vertex) - last.Centre;
    // With radius 2 an end is held up if its tip is more than 12 away, or lies more than 2 ahead
    // of the last ball. At the start Along points into the strip, hence the change of sign.
    return toTip.Magnitude() > away || toTip * last.Along * (iEnd == 1 ? 1 : -1) > iChain.Radius;
  });
}

BallRoller BallKind::MakeRoller(const StripChain& iChain, double iRadius) const {
  BallRoller roller(_Solid.Net(), iRadius, iChain.Of.Sign);
  if (!_Solid.IsMarked(_View.Progress.Narrow, iChain.Of)) return roller;
  // Both contacts may then touch only faces that border the chain's own edges.
  roller.Allowed[0].assign(_Solid.Net().GetFaceCount(), 0);
  for (const int edge : iChain.Of.Edges)
    for (const int border : _Solid.Net().BordersOf(edge)) roller.Allowed[0][_Solid.Net().GetBorder(border).Face] = 1;
  roller.Allowed[1] = roller.Allowed[0];
  return roller;
}

BallStation BallKind::StartAtStep(const StripChain& iChain) const {
  for (const StripTip& tip : iChain.Tips)
    if (const auto step = _View.Plan.Steps.find(tip.Vertex); !iChain.IsClosed && step != _View.Plan.Steps.end())
      for (const int which : {0, 1})
        if (&_View.Plan.Chains[step->second.Chains[which]] == &iChain) return BallAtStep(_Solid, step->second, which);
  return {};
}

double BallKind::SizeAt(const TipRef& iTip, const std::vector<TipRef>&) const {
  const StripChain& chain = *iTip.Chain;
  const std::vector<RadiusPlace> places = _View.FindPlaces(chain);
  if (places.empty()) return chain.Radius;
  const gp_Vec tip = _Solid.PointOf(iTip.Tip().Vertex);
  // The place nearest to the tip in a straight line decides, not along the edges.
  return std::ranges::min_element(places, {}, [&](const RadiusPlace& iPlace) { return (iPlace.Point - tip).Magnitude(); })
      ->Radius;
}

BallStation BallKind::Between(const StripChain& iChain, const BallStation& iFrom, const BallStation& iTo, double iShare) const {
  return BallRoller(_Solid.Net(), iChain.Radius, iChain.Of.Sign).Between(iFrom, iTo, iShare);
}

EndMakerPtr BallKind::EndAtCorner(const StripCorner& iCorner, HoldUps& ioHoldUps) const {
  // The first strip's radius stands for the whole corner, so the list can't be empty.
  const double radius = SizeAt(iCorner.Strips[0], iCorner.Strips);
  return !iCorner.Turn && iCorner.Strips.size() == 4 ? EndAtBallPair(_Solid, iCorner, radius, ioHoldUps)
                                                     : EndAtBall(_Solid, iCorner, radius, ioHoldUps);
}
