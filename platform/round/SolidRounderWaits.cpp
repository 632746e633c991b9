#include <BRepAdaptor_Curve.hxx>
#include <algorithm>

#include "round/SolidRounderRun.h"

// Strips may all wait for each other: one turns round a corner on the strip that ends there, whose other end waits for the first.
// That one is then made from the corner to its middle, and goes on from there when its turn comes.

void SolidRounderRun::GoBackTo(const RoundingProgress& iProgress) {
  _Progress = iProgress;
  _Cuts.Clear();
  _Failures.clear();
  _Rolled.Clear();
  _Cycle = 0;
  std::erase_if(_Sewn, [&](const Sewing& iSewing) { return iSewing.Before.Strips.size() >= iProgress.Strips.size(); });
}

// False where no strip can be parted.
bool SolidRounderRun::PartStrip() {
  if (!_MayPart || !MayTurn()) return false;
  constexpr double leastLength = 8;  // in radii
  int longest = -1, corner = 0;
  for (int index = 0; index < int(_Plan.Chains.size()); ++index) {
    const StripChain& chain = _Plan.Chains[index];
    if (chain.IsClosed || chain.IsWaiting || chain.Way.IsFlat || chain.Way.Patches.empty() || FindVarying(chain) ||
        _Solid.LengthOf(chain.Of) < (longest < 0 ? leastLength * chain.Radius : _Solid.LengthOf(_Plan.Chains[longest].Of)))
      continue;
    for (const int tip : {0, 1}) {
      const StripFinish other = chain.Tips[1 - tip].How;
      if (chain.Tips[tip].How != StripFinish::Cap ||
          (other != StripFinish::Step && other != StripFinish::Ball && other != StripFinish::Mitre) ||
          std::ranges::none_of(_Plan.Endings[chain.Tips[tip].Vertex],
                               [&](const ChainEnd& iEnding) { return _Plan.Chains[iEnding.Chain].IsWaiting; }))
        continue;
      longest = index;
      corner = tip;
    }
  }
  if (longest < 0) return false;
  StripTip& middle = _Plan.Chains[longest].Tips[1 - corner];
  middle.How = StripFinish::Stop;
  middle.IsHalfway = true;
  StripCluster cluster;
  cluster.Chains.push_back(longest);
  const RoundingProgress before = _Progress;
  if (Attempt([&] { return Make(cluster); }) && !JoinCaps({cluster}) && !ExtendCaps({cluster})) Sew({cluster});
  if (!_IsChanged) {
    GoBackTo(before);
    _MayPart = false;
  } else if (!_BeforeParts) {
    _BeforeParts = before;
  }
  return true;
}

// Ends a strip beside the middle of its longest edge.
bool SolidRounderRun::EndHalfway(StripChain& ioChain, int iTip) const {
  const int edge = *std::ranges::max_element(ioChain.Of.Edges, {}, [&](int iEdge) { return _Solid.LengthOf(iEdge); });
  for (const double ratio : {0.5, 0.4, 0.6, 0.3, 0.7}) {
    const std::optional<StripSpot> spot = SpotBeside(ioChain, edge, ratio);
    if (!spot) continue;
    const std::vector<BallStation>& stations = ioChain.Way.Patches[spot->Patch].Stations;
    const BallStation station = Between(ioChain, stations[spot->Interval], stations[spot->Interval + 1], spot->Share);
    if (station.IsGood() && TraceStop(ioChain, station)) return EndWay(ioChain, iTip, {spot->Patch, spot->Interval, station});
  }
  return false;
}

void SolidRounderRun::KeepOpenEnd(const StripChain& iChain, int iTip) {
  const BallStation& ball = iTip ? iChain.Way.Patches.back().Stations.back() : iChain.Way.Patches.front().Stations.front();
  int edge;
  double param;
  if (FindStopEdge(iChain, ball, edge, param))
    _Progress.OpenEnds.push_back(
        {gp_Vec(BRepAdaptor_Curve(_Solid.Net().GetEdge(edge)).Value(param).XYZ()), ball, iChain.Tips[iTip].IsHalfway});
}

// The strip begins with the section that the other one ended with.
bool SolidRounderRun::GoOnFromOpenEnd(StripChain& ioChain, int iTip) const {
  const BallStation& ball = _Progress.FindOpenEnd(_Solid.PointOf(ioChain.Tips[iTip].Vertex))->Ball;
  std::optional<StripPlace> place = PlaceOf(ioChain, ball.Centre);
  if (!place) return false;
  BallStation& station = place->Station;
  const gp_Vec way = ball.Along * std::copysign(1.0, ball.Along * station.Along);
  return BallRoller(_Solid.Net(), ioChain.Radius, ioChain.Of.Sign).Touch(station, ball.Centre, way) &&
         (station.Centre - ball.Centre).Magnitude() < 1e-3 * ioChain.Radius && EndWay(ioChain, iTip, *place);
}
