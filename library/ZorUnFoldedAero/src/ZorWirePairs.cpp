/*
 * Pairs points along a first wire with their feet on a second one. FindStart looks for one pair,
 * and March follows the foot from there, edge by edge, always searching near the last foot found.
 * Where the foot changes edge, ends or begins again, the place is narrowed down by bisection.
 * ZorPairWires marches forwards and, unless that went all round a closed wire, backwards too, then
 * joins both runs in the order of the first wire.
 */
#include "ZorWirePairs.h"

#include <algorithm>
#include <cmath>

using Wire = ZorUnFoldedAeroWireMapping;
using Place = Wire::Place;
using Pair = ZorWirePairs::Pair;

// Where a first pair is looked for: half-way, then at the ends, then in between.
static constexpr int Parts = 16;
// How exactly the end of the feet is found, as a share of an edge's range.
static constexpr double EndError = 1e-12;

// Tries the cheapest and most specific guess first: the given places, then fixed parts of the
// first wire, then the reverse way from the second wire. Null when all of them fail.
static std::optional<Pair> FindStart(const Wire& iFirst, const Wire& iSecond, const ZorWirePairSearch& iSearch) {
  double distance;
  const auto pairFrom = [&](const Place& point) -> std::optional<Pair> {
    const std::optional<Place> foot = iSecond.FindFoot(iFirst.Eval(point).Point);
    return foot ? std::optional(Pair{point, *foot}) : std::nullopt;
  };
  if (iSearch.NearFirst) {
    const Place point = iFirst.GetCurve().FindNearest(*iSearch.NearFirst, distance);
    if (iSearch.NearSecond) {
      const Place near = iSecond.GetCurve().FindNearest(*iSearch.NearSecond, distance);
      if (const std::optional<Place> foot = iSecond.FollowFoot(iFirst.Eval(point).Point, near)) return Pair{point, *foot};
    }
    if (const std::optional<Pair> pair = pairFrom(point)) return pair;
  }
  std::vector<double> parts{0.5};
  if (iSearch.LooksEverywhere) parts.insert(parts.end(), {0, 1});
  for (int part = 1; iSearch.LooksEverywhere && part < Parts; part++) parts.push_back(static_cast<double>(part) / Parts);
  for (const double part : parts)
    if (const std::optional<Pair> pair = pairFrom(iFirst.GetMapping().GetPlace(part))) return pair;
  // The other way round: takes the middle of the second wire and looks for the point of the first
  // that belongs to it. This can succeed where the second wire lies beside none of the parts
  // tried.
  const Place middle = iSecond.GetMapping().GetPlace(0.5);
  const std::optional<Place> above = iFirst.FindCrossing(iSecond.Eval(middle));
  return above ? std::optional(Pair{*above, middle}) : std::nullopt;
}

namespace {

// Follows the feet along the first wire in one sense.
class March {
 public:
  March(const Wire& iFirst, const Wire& iSecond, int iSense, const ZorWirePairSearch& iSearch)
      : _First(iFirst), _Second(iSecond), _Sense(iSense), _Search(iSearch) {}

  // Adds pairs after the start. True when it reaches the end of the wire, or has been all round.
  bool Run(const Pair& iStart, std::vector<Pair>& ioPairs) {
    const int count = _First.GetCurve().GetNumberOfCurves();
    _Last = iStart;
    double from = RatioOf(iStart.Point);
    // A closed wire visits the starting edge twice. With 3 edges and a start at 0.4 on edge 1, the
    // forward march takes edge 1 from 0.4 to 1, edges 2 and 0 in full, then edge 1 from 0 to 0.4.
    // An open wire leaves the loop at its last edge. Ending without a foot doesn't count as
    // arriving.
    for (int passed = 0, curve = iStart.Point.Curve; passed <= count; passed++) {
      const double to = passed == count ? RatioOf(iStart.Point) : 1;
      if (!PassEdge(curve, from, to, ioPairs)) return false;
      if (passed == count) return !_IsBetweenFeet;
      curve += _Sense;
      if (_First.IsClosed()) curve = (curve + count) % count;
      if (curve < 0 || curve >= count) return !_IsBetweenFeet;
      from = 0;
    }
    return !_IsBetweenFeet;
  }

 private:
  // Along the edge in the sense of the march, from 0 to 1.
  ZorMathInterval RangeOf(int iCurve) const {
    const ZorLimitedCurve& piece = _First.GetCurve().GetPiece(iCurve);
    const double first = piece.GetFirstParam().GetValue(), last = piece.GetLastParam().GetValue();
    // Backwards, Low is the larger value. RatioOf and PairAt still work, as both signs turn: on a
    // range from 2 to 6, parameter 5 has ratio 0.75 forwards and (5 - 6) / (2 - 6) = 0.25
    // backwards.
    return _Sense > 0 ? ZorMathInterval{first, last} : ZorMathInterval{last, first};
  }
  double RatioOf(const Place& iPlace) const {
    const ZorMathInterval range = RangeOf(iPlace.Curve);
    return (iPlace.Param.GetValue() - range.Low) / (range.High - range.Low);
  }
  std::optional<Pair> PairAt(int iCurve, double iRatio, const Place& iNear) const {
    const ZorMathInterval range = RangeOf(iCurve);
    const Place point{iCurve,
                      _First.GetCurve().GetPiece(iCurve).Curve->CreateParam(range.Low + iRatio * (range.High - range.Low))};
    const std::optional<Place> foot = _Second.FollowFoot(_First.Eval(point).Point, iNear);
    return foot ? std::optional(Pair{point, *foot}) : std::nullopt;
  }
  // False when the march has to stop. The parts in PartsOfEdges run along the edge, so they are
  // mirrored when marching backwards; it needs an entry for each edge of the first wire.
  bool PassEdge(int iCurve, double iFrom, double iTo, std::vector<Pair>& ioPairs) {
    double last = iFrom;
    if (iFrom == 0)
      if (const std::optional<Pair> first = PairAt(iCurve, 0, _Last.Foot)) ioPairs.push_back(_Last = *first);
    // Nothing is left to pass when the start lies at the end of its edge, or at its beginning on
    // the last round.
    if (!(iTo > iFrom)) return true;
    std::vector<double> ratios{iTo};
    for (const double part : _Search.PartsOfEdges[static_cast<std::size_t>(iCurve)])
      if (const double ratio = _Sense > 0 ? part : 1 - part; ratio > iFrom + EndError && ratio < iTo - EndError)
        ratios.push_back(ratio);
    std::ranges::sort(ratios);
    for (const double ratio : ratios) {
      const std::optional<Pair> next = PairAt(iCurve, ratio, _Last.Foot);
      // Between two ratios either the feet begin again, or they end or change edge. The exact
      // place is added first, so that the pairs stay in order.
      if (_IsBetweenFeet && next)
        AddRestart(iCurve, last, ratio, *next, ioPairs);
      else if (!_IsBetweenFeet && (!next || next->Foot.Curve != _Last.Foot.Curve))
        AddPassage(iCurve, last, ratio, next, ioPairs);
      _IsBetweenFeet = !next;
      if (next) ioPairs.push_back(_Last = *next);
      // Without a foot the march goes on only if corners may be passed and the last foot isn't at
      // an end of the second wire, beyond which no more feet are expected.
      if (!next && (!_Search.PassesCorners || IsAtEnd(_Last.Foot))) return false;
      last = ratio;
    }
    return true;
  }
  bool IsAtEnd(const Place& iFoot) const {
    const ZorMathPoint foot = _Second.Eval(iFoot).Point;
    const auto isAt = [&](bool isLast) {
      return _Second.Eval(_Second.GetEnd(isLast)).Point.DistanceTo(foot) <= _Second.GetWire()->GetFactory()->GetResolution();
    };
    return !_Second.IsClosed() && (isAt(false) || isAt(true));
  }
  // Where feet begin again beyond a corner of the second wire.
  void AddRestart(int iCurve, double iFrom, double iTo, const Pair& iNext, std::vector<Pair>& ioPairs) {
    Pair after = iNext;
    while (iTo - iFrom > EndError) {
      const double middle = (iFrom + iTo) / 2;
      if (middle <= iFrom || middle >= iTo) break;
      const std::optional<Pair> pair = PairAt(iCurve, middle, after.Foot);
      (pair ? iTo : iFrom) = middle;
      if (pair) after = *pair;
    }
    ioPairs.push_back(after);
  }
  // Where the feet pass to another edge, or end: the last one before and, on another edge, the first one after.
  void AddPassage(int iCurve, double iFrom, double iTo, const std::optional<Pair>& iNext, std::vector<Pair>& ioPairs) {
    std::optional<Pair> after = iNext;
    Pair before = _Last;
    bool isFound = false;
    while (iTo - iFrom > EndError) {
      const double middle = (iFrom + iTo) / 2;
      if (middle <= iFrom || middle >= iTo) break;
      const std::optional<Pair> pair = PairAt(iCurve, middle, before.Foot);
      const bool isBefore = pair && pair->Foot.Curve == _Last.Foot.Curve;
      (isBefore ? iFrom : iTo) = middle;
      if (isBefore) before = *pair;
      if (!isBefore) after = pair;
      isFound = isFound || isBefore;
    }
    // Without a nearer pair, before is still _Last, which is in the list already.
    if (isFound) ioPairs.push_back(before);
    if (after && iNext) ioPairs.push_back(*after);
    // When the feet end, _Last becomes the very last pair, and IsAtEnd then judges by its foot.
    _Last = after && iNext ? *after : before;
  }

  const Wire &_First, &_Second;
  int _Sense;
  const ZorWirePairSearch& _Search;
  // The last pair that had a foot. It is kept while the march is between feet, so that the search
  // goes on from there.
  Pair _Last;
  bool _IsBetweenFeet = false;
};

}  // namespace

ZorWirePairs ZorPairWires(const Wire& iFirst, const Wire& iSecond, const ZorWirePairSearch& iSearch) {
  ZorWirePairs found;
  const std::optional<Pair> start = FindStart(iFirst, iSecond, iSearch);
  if (!start) return found;
  found.Start = *start;
  std::vector<Pair> after{*start}, before;
  const bool reachesEnd = March(iFirst, iSecond, 1, iSearch).Run(*start, after);
  if (reachesEnd && iFirst.IsClosed()) {
    // All round: in the order of the wire again.
    const auto partOf = [&](const Pair& pair) { return iFirst.GetMapping().GetGlobalParam(pair.Point); };
    const auto isPastSeam = [&](const Pair& last, const Pair& next) { return partOf(next) < partOf(last); };
    // A start at 0.5 gives the parts 0.5, 0.75, 1, 0, 0.25, 0.5. The drop from 1 to 0 is the seam,
    // and turning there gives 0, 0.25, 0.5, 0.5, 0.75, 1.
    const auto turn = std::ranges::adjacent_find(after, isPastSeam);
    if (turn != after.end()) std::ranges::rotate(after, std::next(turn));
    found.Pairs = std::move(after);
    found.IsWhole = true;
    return found;
  }
  const bool reachesStart = March(iFirst, iSecond, -1, iSearch).Run(*start, before);
  // The backward run is turned round and goes in front. It doesn't hold the start itself, which is
  // the first pair of the forward run.
  found.Pairs.assign(before.rbegin(), before.rend());
  found.Pairs.insert(found.Pairs.end(), after.begin(), after.end());
  found.IsWhole = reachesEnd && reachesStart;
  return found;
}
