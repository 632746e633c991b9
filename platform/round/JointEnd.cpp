/*
 * Ends a strip at the section where another one has stopped, so that the two meet there. EndWays
 * brings the ball to that section's centre, and EndSurfaces then cuts the strip only if the
 * section leans.
 */
#include <cmath>

#include "round/ChainStrips.h"
#include "round/EndMaker.h"

namespace {

class JointEnd : public OneStripEnd {
 public:
  JointEnd(const SharpSolid& iSolid, const TipRef& iTip, const StopSection& iBefore)
      : OneStripEnd(iSolid, iTip), _Before(iBefore) {}
  // The strip begins with the section that the other one ended with.
  bool EndWays() override {
    const BallStation& before = _Before.Ball;
    std::optional<StripPlace> place = PlaceOf(_Chain, before.Centre);
    if (!place) return false;
    BallStation& station = place->Station;
    // The other strip may run the opposite way: a negative product turns the direction round to
    // suit this one.
    const gp_Vec way = before.Along * std::copysign(1.0, before.Along * station.Along);
    // The ball must come to rest within a thousandth of the radius from the old centre, 0.002 for
    // a radius of 2, or the end fails.
    return BallRoller(_Solid.Net(), _Chain.Radius, _Chain.Of.Sign).Touch(station, before.Centre, way) &&
           (station.Centre - before.Centre).Magnitude() < 1e-3 * _Chain.Radius && EndStripAt(_Chain, _End, *place);
  }
  bool EndSurfaces(StripCluster&) override {
    if (!_Before.IsLeaning()) return true;
    _Tip.End.Places = CutAtStop(_Chain, _End, _Before);
    return !_Tip.End.Places.empty();
  }

 private:
  const StopSection _Before;
};

}  // namespace

EndMakerPtr EndAtJoint(const SharpSolid& iSolid, const TipRef& iTip, const StopSection& iBefore) {
  return std::make_unique<JointEnd>(iSolid, iTip, iBefore);
}
