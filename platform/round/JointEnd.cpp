#include <cmath>

#include "round/ChainStrips.h"
#include "round/EndMaker.h"

namespace {

class JointEnd : public OneStripEnd {
 public:
  JointEnd(const SharpSolid& iSolid, const TipRef& iTip, const BallStation& iBefore)
      : OneStripEnd(iSolid, iTip), _Before(iBefore) {}
  // The strip begins with the section that the other one ended with.
  bool EndWays() override {
    std::optional<StripPlace> place = PlaceOf(_Chain, _Before.Centre);
    if (!place) return false;
    BallStation& station = place->Station;
    const gp_Vec way = _Before.Along * std::copysign(1.0, _Before.Along * station.Along);
    return BallRoller(_Solid.Net(), _Chain.Radius, _Chain.Of.Sign).Touch(station, _Before.Centre, way) &&
           (station.Centre - _Before.Centre).Magnitude() < 1e-3 * _Chain.Radius && EndStripAt(_Chain, _End, *place);
  }

 private:
  const BallStation _Before;
};

}  // namespace

EndMakerPtr EndAtJoint(const SharpSolid& iSolid, const TipRef& iTip, const BallStation& iBefore) {
  return std::make_unique<JointEnd>(iSolid, iTip, iBefore);
}
