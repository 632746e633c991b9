#include <BRepAdaptor_Curve.hxx>
#include <algorithm>

#include "round/SolidRounderRun.h"
#include "round/StopFaces.h"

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
  if (!_MayPart || !_Kind->IsRolled()) return false;
  constexpr double leastLength = 8;  // in radii
  int longest = -1, corner = 0;
  for (int index = 0; index < int(_Plan.Chains.size()); ++index) {
    const StripChain& chain = _Plan.Chains[index];
    if (chain.IsClosed || chain.IsWaiting || chain.Way.IsFlat || chain.Way.Patches.empty() || _View.FindVarying(chain) ||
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
  if (Attempt([&] { return _Maker.Make(cluster); }) && !JoinCaps({cluster}) && !ExtendCaps({cluster})) Sew({cluster});
  if (!_IsChanged) {
    GoBackTo(before);
    _MayPart = false;
  } else if (!_BeforeParts) {
    _BeforeParts = before;
  }
  return true;
}

void SolidRounderRun::KeepOpenEnd(const StripChain& iChain, int iTip) {
  const BallStation& ball = iChain.BallAt(iTip);
  if (const std::optional<StopPlace> place = FindStopPlace(_Solid, iChain, ball))
    _Progress.OpenEnds.push_back({gp_Vec(place->Point.XYZ()), ball, iChain.Tips[iTip].IsHalfway});
}
