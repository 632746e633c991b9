#include <BRepAdaptor_Curve.hxx>
#include <algorithm>

#include "round/SolidRounderRun.h"

// Strips may all wait for each other: one turns round a corner on the strip that ends there, whose other end waits for the first.
// That one is then made from the corner to its middle, and goes on from there when its turn comes.

SolidRounderRun::Progress SolidRounderRun::Remember() const {
  return {_Solid, _Radii, _Refused, _Shut,     _TriedSteps,   _Long,         _Narrow,          _Safe,     _Unmitred,
          _Stops, _Links, _Strips,  _OpenEnds, _EdgesOfSteps, _FacesAtSteps, _AreStepsRevived, _DividedAt};
}
void SolidRounderRun::GoBackTo(const Progress& iProgress) {
  _Solid = iProgress.Solid;
  _Radii = iProgress.Radii;
  _Refused = iProgress.Refused;
  _Shut = iProgress.Shut;
  _TriedSteps = iProgress.TriedSteps;
  _Long = iProgress.Long;
  _Narrow = iProgress.Narrow;
  _Safe = iProgress.Safe;
  _Unmitred = iProgress.Unmitred;
  _Stops = iProgress.Stops;
  _Links = iProgress.Links;
  _Strips = iProgress.Strips;
  _OpenEnds = iProgress.OpenEnds;
  _EdgesOfSteps = iProgress.EdgesOfSteps;
  _FacesAtSteps = iProgress.FacesAtSteps;
  _AreStepsRevived = iProgress.AreStepsRevived;
  _DividedAt = iProgress.DividedAt;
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
  for (int index = 0; index < int(_Chains.size()); ++index) {
    const Chain& chain = _Chains[index];
    if (chain.IsClosed || chain.IsWaiting || chain.Way.IsFlat || chain.Way.Patches.empty() || FindVarying(chain) ||
        LengthOf(chain) < (longest < 0 ? leastLength * chain.Radius : LengthOf(_Chains[longest])))
      continue;
    for (const int tip : {0, 1}) {
      const Finish other = chain.Tips[1 - tip].How;
      if (chain.Tips[tip].How != Finish::Cap || (other != Finish::Step && other != Finish::Ball && other != Finish::Mitre) ||
          std::ranges::none_of(_Endings[chain.Tips[tip].Vertex],
                               [&](const Ending& iEnding) { return _Chains[iEnding.Chain].IsWaiting; }))
        continue;
      longest = index;
      corner = tip;
    }
  }
  if (longest < 0) return false;
  Tip& middle = _Chains[longest].Tips[1 - corner];
  middle.How = Finish::Stop;
  middle.IsHalfway = true;
  Cluster cluster;
  cluster.Chains.push_back(longest);
  const Progress before = Remember();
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
bool SolidRounderRun::EndHalfway(Chain& ioChain, int iTip) const {
  const int edge = *std::ranges::max_element(ioChain.Of.Edges, {}, [&](int iEdge) { return LengthOf(iEdge); });
  for (const double ratio : {0.5, 0.4, 0.6, 0.3, 0.7}) {
    const std::optional<StripSpot> spot = SpotBeside(ioChain, edge, ratio);
    if (!spot) continue;
    const std::vector<BallStation>& stations = ioChain.Way.Patches[spot->Patch].Stations;
    const BallStation station = Between(ioChain, stations[spot->Interval], stations[spot->Interval + 1], spot->Share);
    if (station.IsGood() && TraceStop(ioChain, station)) return EndWay(ioChain, iTip, {spot->Patch, spot->Interval, station});
  }
  return false;
}

// Where a strip stopped at that vertex of its edge; null where none did.
const SolidRounderRun::OpenEnd* SolidRounderRun::FindOpenEnd(int iVertex) const {
  const auto found = std::ranges::find_if(
      _OpenEnds, [&](const OpenEnd& iEnd) { return (PointOf(iVertex) - iEnd.Corner).Magnitude() < 0.01 * iEnd.Ball.Radius; });
  return found == _OpenEnds.end() ? nullptr : &*found;
}

void SolidRounderRun::KeepOpenEnd(const Chain& iChain, int iTip) {
  const BallStation& ball = iTip ? iChain.Way.Patches.back().Stations.back() : iChain.Way.Patches.front().Stations.front();
  int edge;
  double param;
  if (FindStopEdge(iChain, ball, edge, param))
    _OpenEnds.push_back({gp_Vec(BRepAdaptor_Curve(_Net->GetEdge(edge)).Value(param).XYZ()), ball, iChain.Tips[iTip].IsHalfway});
}

// The strip begins with the section that the other one ended with.
bool SolidRounderRun::GoOnFromOpenEnd(Chain& ioChain, int iTip) const {
  const BallStation& ball = FindOpenEnd(ioChain.Tips[iTip].Vertex)->Ball;
  std::optional<StripPlace> place = PlaceOf(ioChain, ball.Centre);
  if (!place) return false;
  BallStation& station = place->Station;
  const gp_Vec way = ball.Along * std::copysign(1.0, ball.Along * station.Along);
  return BallRoller(*_Net, ioChain.Radius, ioChain.Of.Sign).Touch(station, ball.Centre, way) &&
         (station.Centre - ball.Centre).Magnitude() < 1e-3 * ioChain.Radius && EndWay(ioChain, iTip, *place);
}
