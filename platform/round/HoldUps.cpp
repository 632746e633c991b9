/*
 * Looks for edges that are better rounded in parts, because something holds up the strip along
 * them. Four searches serve different cases: at a corner, along a chain with bad places, between
 * openings, and in a ring that doesn't close. Each adds its stretches to _Found and tells whether
 * there were any, and passes over edges in _Tried. Take hands over what was gathered and marks
 * those edges as tried, so it has to follow the searches, else the next ones would find the same
 * edges again.
 */
#include "round/HoldUps.h"

#include <BRepAdaptor_Curve.hxx>
#include <TopExp.hxx>
#include <algorithm>
#include <array>
#include <cmath>
#include <utility>

#include "round/ChainStrips.h"
#include "round/RolledChains.h"

bool HoldUps::FindAt(const std::vector<TipRef>& iCorner) {
  constexpr double worthIt = 0.5;  // in radii: beside a corner less leaves its ball no room, and others would go before the rest
  if (!IsWanted()) return false;
  bool isAny = false;
  for (const TipRef& strip : iCorner) {
    const StripChain& chain = *strip.Chain;
    std::vector<int> edges = ArrangeEdges(_Solid, chain);
    // The walk must begin at the corner, so for the chain's other end the edges are taken
    // backwards.
    if (strip.End == 1) std::ranges::reverse(edges);
    int vertex = strip.Tip().Vertex;
    for (const int edge : edges) {
      // Stretches are given in shares from the edge's first vertex on. If the walk enters at the
      // other one, the last stretch is nearest to the corner and must reach 1 instead of 0.
      const bool isForward = _Solid.FindVertex(TopExp::FirstVertex(_Solid.Net().GetEdge(edge))) == vertex;
      std::vector<Stretch> stretches = FindStretches(_Solid, edge, chain.Radius, {true, true});
      if (stretches.empty()) stretches = FindStretches(_Solid, edge, chain.Radius, {true, true}, {.IsInThinWall = true});
      if (stretches.empty()) break;
      const Stretch first = isForward ? stretches.front() : stretches.back();  // from the corner on
      const bool isWhole = first.From == 0 && first.To == 1;
      // With radius 2 a stretch from 0 to 0.3 of an edge of length 10 is 3 long, more than the 1
      // it needs.
      const bool isLong = (first.To - first.From) * _Solid.LengthOf(edge) > worthIt * chain.Radius;
      if (!isWhole && isLong && (isForward ? first.From == 0 : first.To == 1) && !_Tried.Contains(_Solid.Net().GetEdge(edge)) &&
          !IsPassed(chain, edge, first)) {
        // The other strip finds its way through the rest as before.
        if (stretches.size() > 1)
          stretches = isForward ? std::vector<Stretch>{first, {stretches[1].From, 1}}
                                : std::vector<Stretch>{{0, std::prev(stretches.end(), 2)->To}, first};
        AddStretches(_Solid, edge, stretches, _Found);
        isAny = true;
      }
      // Only an edge that has room all along leads on to the next one, so each strip has at most
      // one edge divided. Reaching the chain's start ends the walk.
      if (!isWhole || edge == chain.Start) break;
      vertex = _Solid.WayAlong(edge, vertex).Vertex;
    }
  }
  return isAny;
}

bool HoldUps::FindAlong(const StripChain& iChain, const std::vector<Bnd_Box>& iBadPlaces) {
  const auto isShared = [](const StripTip& iTip) { return iTip.How == StripFinish::Ball || iTip.How == StripFinish::Mitre; };
  // Only chains that share a ball or mitre with others at one of their ends are divided here.
  if (!IsWanted() || std::ranges::none_of(iChain.Tips, isShared)) return false;
  bool isAny = false;
  for (const int edge : iChain.Of.Edges) {
    if (_Tried.Contains(_Solid.Net().GetEdge(edge))) continue;
    const std::vector<Stretch> stretches = FindStretches(_Solid, edge, iChain.Radius, {true, true});
    // Without any stretch nothing would be left to round, and one over the whole edge leaves
    // nothing to divide.
    if (stretches.empty() || (stretches[0].From == 0 && stretches[0].To == 1)) continue;
    const BRepAdaptor_Curve curve(_Solid.Net().GetEdge(edge));
    const auto isBadAt = [&](double iRatio) {
      Bnd_Box beside;
      beside.Set(curve.Value((1 - iRatio) * curve.FirstParameter() + iRatio * curve.LastParameter()));
      beside.Enlarge(2 * iChain.Radius);
      return std::ranges::any_of(iBadPlaces, [&](const Bnd_Box& iPlace) { return !beside.IsOut(iPlace); });
    };
    constexpr int samples = 32;
    bool isBad = false;
    for (int k = 0; k <= samples && !isBad; ++k) {
      const double ratio = double(k) / samples;
      const auto isWithin = [&](const Stretch& iStretch) { return iStretch.From <= ratio && ratio <= iStretch.To; };
      // The bad place has to lie beside a gap between stretches. Beside a stretch where the ball
      // has room, dividing wouldn't take the strip away from it.
      isBad = std::ranges::none_of(stretches, isWithin) && isBadAt(ratio);
    }
    if (!isBad) continue;
    AddStretches(_Solid, edge, stretches, _Found);
    isAny = true;
  }
  return isAny;
}

// Shares of the edge beside which none of the places lies.
static std::vector<Stretch> FindStretchesApart(const SharpSolid& iSolid, int iEdge, const std::vector<Bnd_Box>& iPlaces,
                                               double iRadius) {
  constexpr double step = 0.25, beside = 0.5, reach = 2;  // in radii: along the edge, and from it
  const BRepAdaptor_Curve curve(iSolid.Net().GetEdge(iEdge));
  const auto isBesideAny = [&](double iRatio) {
    gp_Pnt at;
    gp_Vec along;
    curve.D1((1 - iRatio) * curve.FirstParameter() + iRatio * curve.LastParameter(), at, along);
    Bnd_Box near;
    near.Set(at);
    near.Enlarge(reach * iRadius);
    return std::ranges::any_of(iPlaces, [&](const Bnd_Box& iPlace) {
      if (near.IsOut(iPlace)) return false;
      // A box without limits has no corners to measure, and without a tangent there is no
      // direction to measure along: both count as beside.
      if (iPlace.IsWhole() || along.Magnitude() < gp::Resolution()) return true;
      const gp_XYZ low = iPlace.CornerMin().XYZ(), high = iPlace.CornerMax().XYZ(), way = along.Normalized().XYZ();
      const gp_XYZ size(std::abs(way.X()), std::abs(way.Y()), std::abs(way.Z()));
      // Compares along the edge only, with the box's half extent in that direction. For an edge
      // along x, radius 2 and a box from x = 4 to 6, places between 3 and 7 count: 1 for the box
      // and 1 for half a radius.
      return std::abs(((low + high) / 2 - at.XYZ()) * way) < (high - low) / 2 * size + beside * iRadius;
    });
  };
  // Four samples for each radius of length, so 20 steps for length 10 and radius 2; a very short
  // edge still gets both its ends.
  const int samples = std::max(1, int(iSolid.LengthOf(iEdge) / (step * iRadius)));
  std::vector<Stretch> apart;
  bool isApart = false;
  for (int k = 0; k <= samples; ++k) {
    const double ratio = double(k) / samples;
    // Holds the state of the sample before, so a new stretch begins only where the places are left
    // behind.
    const bool wasApart = std::exchange(isApart, !isBesideAny(ratio));
    if (!isApart) continue;
    if (!wasApart) apart.push_back({ratio, ratio});
    apart.back().To = ratio;
  }
  return apart;
}

bool HoldUps::FindAtOpenings(const StripChain& iChain, const std::vector<Bnd_Box>& iBadPlaces) {
  constexpr double worthIt = BallRoller::UsualOpening;  // in radii: a shorter part passes no other one
  if (!IsWanted() || iChain.Way.Openings.size() < 2) return false;
  bool isAny = false;
  for (const int edge : iChain.Of.Edges) {
    if (_Tried.Contains(_Solid.Net().GetEdge(edge))) continue;
    std::vector<Stretch> parts = FindStretchesApart(_Solid, edge, iBadPlaces, iChain.Radius);
    if (parts.empty() || (parts[0].From == 0 && parts[0].To == 1)) continue;
    std::vector<double> rests;  // where the ball does
    for (const Stretch& stretch : FindStretches(_Solid, edge, iChain.Radius, {false, false}))
      rests.push_back((stretch.From + stretch.To) / 2);
    // Ends inside the edge are drawn in to places where the ball rests, while 0 and 1 stay. With
    // rests at 0.1, 0.3 and 0.6 a part 0–0.47 becomes 0–0.3. Parts without a rest go, and the
    // length is judged after the trimming.
    std::erase_if(parts, [&](Stretch& ioPart) {
      const auto first = std::ranges::lower_bound(rests, ioPart.From), last = std::ranges::upper_bound(rests, ioPart.To);
      if (first >= last) return true;
      if (ioPart.From > 0) ioPart.From = *first;
      if (ioPart.To < 1) ioPart.To = *std::prev(last);
      return (ioPart.To - ioPart.From) * _Solid.LengthOf(edge) < worthIt * iChain.Radius;
    });
    if (parts.empty()) continue;
    AddStretches(_Solid, edge, parts, _Found);
    isAny = true;
  }
  return isAny;
}

bool HoldUps::FindInRing(const StripChain& iChain) {
  const BallStrip& way = iChain.Way;
  // Applies to a closed chain whose strip stayed open. If a vertex already lies in the gap, no
  // edge needs to be divided.
  if (!IsWanted() || !iChain.IsClosed || way.IsClosed || way.Openings.empty() || !FindVertexInGap(_Solid, iChain).IsNull())
    return false;
  constexpr int samples = 64;
  double farthest = 0, ratio = 0;
  int held = -1;
  for (const int edge : iChain.Of.Edges) {
    const BRepAdaptor_Curve curve(_Solid.Net().GetEdge(edge));
    // Leaves out both ends of the edge, since a cut there would make an empty part.
    for (int k = 1; k < samples; ++k) {
      const double at = double(k) / samples;
      const gp_Vec place(curve.Value((1 - at) * curve.FirstParameter() + at * curve.LastParameter()).XYZ());
      // The nearer of the strip's two ends counts, so the farthest place lies well inside the gap.
      const double away = std::min((iChain.BallAt(0).Centre - place).Magnitude(), (iChain.BallAt(1).Centre - place).Magnitude());
      if (away <= farthest || ComesBy(iChain, place)) continue;
      farthest = away;
      ratio = at;
      held = edge;
    }
  }
  if (held < 0 || _Tried.Contains(_Solid.Net().GetEdge(held))) return false;
  // The two parts meet at that place and nothing is left out; the edge only gets a point to begin
  // and end at.
  AddStretches(_Solid, held, {{0, ratio}, {ratio, 1}}, _Found);
  return true;
}

Division HoldUps::Take() {
  // Must come before the exchange, which empties _Found.
  for (EdgeParams::Iterator edge(_Found.At); edge.More(); edge.Next()) _Tried.Add(edge.Key());
  return std::exchange(_Found, {});
}

// Whether the strip lies where a ball would that grows there, at both ends: past what stops it, it goes on for a while only.
bool HoldUps::IsPassed(const StripChain& iChain, int iEdge, const Stretch& iStretch) const {
  const BallRoller roller(_Solid.Net(), iChain.Radius, iChain.Of.Sign);
  // Looks at a fifth from each end of the stretch: for 0–0.5 at 0.1 and 0.4. One good ball that is
  // a tenth of a radius or more from the strip, or has no strip beside it, is enough for false.
  return std::ranges::none_of(std::array{0.2, 0.8}, [&](double iShare) {
    const double ratio = (1 - iShare) * iStretch.From + iShare * iStretch.To;
    const BallStation ball = roller.StartAtEdge(_Solid.Net().BordersOf(iEdge)[0], ratio);
    const std::optional<StripSpot> spot = SpotBeside(_Solid, iChain, iEdge, ratio);
    return ball.IsGood() && !(spot && (spot->Point - ball.Centre).Magnitude() < 0.1 * iChain.Radius);
  });
}
