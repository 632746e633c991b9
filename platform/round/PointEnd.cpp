/*
 * Ends a strip in a point: the roller adds a tip to the way, which counts if both points there
 * nearly coincide.
 */
#include "round/EndMaker.h"

namespace {

class PointEnd : public OneStripEnd {
 public:
  using OneStripEnd::OneStripEnd;
  bool EndWays() override {
    BallRoller(_Solid.Net(), _Chain.Radius, _Chain.Of.Sign).AddTip(_Chain.Way, _End);
    const BallStation& last = _Chain.BallAt(_End);
    return (last.Point[1] - last.Point[0]).Magnitude() < 1e-7;
  }
};

}  // namespace

EndMakerPtr EndAtPoint(const SharpSolid& iSolid, const TipRef& iTip) { return std::make_unique<PointEnd>(iSolid, iTip); }
