/*
 * Builds a helix-like curve whose radius and height follow a profile while a law ties its height
 * to the angle about the axis. The constructor aligns profile and law at the start angle. Run
 * checks that both rise, trims the profile where the law ends, and fits a curve through Eval with
 * knots at the law's corners. GetAngle and GetParam convert between the curve's parameter and the
 * angle, and rely on the rising that Run checks.
 */
#include "curves/ZorHelixSweep.h"

#include <cmath>

#include "geometry/ZorFormulaCurve.h"
#include "geometry/ZorLaw.h"
#include "system/ZorNamedErrors.h"

namespace {

constexpr int ProfileSamples = 64;
// Sixty halvings shrink the interval by 2 to the power of 60, finer than a double resolves
// relative to the starting width.
constexpr int Halvings = 60;

// A straight stretch of a law that rises.
struct Climb {
  double Angle, Height;  // where it starts
  double Slope;          // height by angle
  double GetAngle(double iHeight) const { return Angle + (iHeight - Height) / Slope; }
  double GetHeight(double iAngle) const { return Height + (iAngle - Angle) * Slope; }
};
// The stretch at that angle (X) or height (Y). The first and the last one go on beyond the law.
Climb FindClimb(const std::vector<ZorMathPoint2D>& iLaw, double iValue, double ZorMathPoint2D::*iCoordinate) {
  // The search skips the first and last pairs, so there are always two ends to a stretch, given at
  // least two pairs. For (0, 0), (1, 2), (3, 4) a height of 3 picks the stretch from (1, 2) with
  // slope 1, which gives angle 2.
  const auto to = std::ranges::upper_bound(iLaw.begin() + 1, iLaw.end() - 1, iValue, {}, iCoordinate), from = std::prev(to);
  return {from->X, from->Y, (to->Y - from->Y) / (to->X - from->X)};
}

}  // namespace

ZorHelixSweep::ZorHelixSweep(ZorGeoFactory* iFactory, const ZorMathAxis& iFrame, ZorCurve* iProfile, const ZorCrvLimits& iLimits,
                             const ZorLaw* iLaw, double iStartAngle, short iOrientation, int iSense, double iTolerance)
    : _Factory(iFactory),
      _Frame{iFrame.Origin, ZorMathDirection(iFrame.First), ZorMathDirection(iFrame.Second), ZorMathDirection(iFrame.Third)},
      _Profile(iProfile),
      _Law(iLaw->GetPairs()),
      _StartAngle(iStartAngle),
      _Orientation(iOrientation < 0 ? -1 : 1),
      _Sense(iSense < 0 ? -1 : 1),
      _Tolerance(iTolerance) {
  const double low = iLimits.GetLow().GetValue(), high = iLimits.GetHigh().GetValue();
  // A reversed profile gets negated limits, so the parameter still rises along the sweep: 2 to 5
  // becomes -5 to -2, and EvalProfile negates it back.
  _Limits = _Orientation > 0 ? ZorMathInterval{low, high} : ZorMathInterval{-high, -low};
  // Added to a profile height, this gives the law's height. If the law stands at 10 at the start
  // angle and the profile starts at 4, the shift is 6.
  _Shift = iLaw->Eval(iStartAngle) - EvalProfile(_Limits.Low).Point.Y;
}

ZorCrvEvalLocal ZorHelixSweep::EvalProfile(double iParam) const {
  const ZorCrvEvalLocal place =
      _Profile->Eval(_Profile->CreateParam(iParam * _Orientation), ZorCrvEvalCommand::EvalUpToSecondDerivative);
  const auto flatten = [this](const ZorMathVector& vector) {
    // X becomes the distance along the frame's first direction and Y the height along its third;
    // any part along the second is dropped.
    return ZorMathVector(vector * _Frame.First, vector * _Frame.Third, 0);
  };
  // Reversal flips the first derivative but not the second, where the sign enters twice.
  return {ZorMathPoint() + flatten(place.Point - _Frame.Origin), flatten(place.First) * _Orientation, flatten(place.Second)};
}

double ZorHelixSweep::GetAngle(double iParam) const {
  const double height = EvalProfile(iParam).Point.Y + _Shift;
  return FindClimb(_Law, height, &ZorMathPoint2D::Y).GetAngle(height);
}

// Bisection, which needs a profile that does not fall. A height out of reach leads to the nearer
// end of the limits.
double ZorHelixSweep::FindParam(double iLawHeight) const {
  ZorMathInterval part = _Limits;
  for (int i = 0; i < Halvings; i++) {
    const double middle = (part.Low + part.High) / 2;
    (EvalProfile(middle).Point.Y + _Shift < iLawHeight ? part.Low : part.High) = middle;
  }
  return part.High;
}

double ZorHelixSweep::GetParam(double iAngle) const {
  return FindParam(FindClimb(_Law, iAngle, &ZorMathPoint2D::X).GetHeight(iAngle));
}

ZorCrvEvalLocal ZorHelixSweep::Eval(double iParam) const {
  const ZorCrvEvalLocal profile = EvalProfile(iParam);
  const double height = profile.Point.Y + _Shift, radius = profile.Point.X;
  const Climb climb = FindClimb(_Law, height, &ZorMathPoint2D::Y);
  // Angle gained per unit of the parameter: height speed 3 on slope 1.5 gives 2.
  const double angle = climb.GetAngle(height), speed = profile.First.Y / climb.Slope;
  const ZorMathVector sideways = _Frame.Second * _Sense;
  const ZorMathVector towards = _Frame.First * std::cos(angle) + sideways * std::sin(angle);
  const ZorMathVector onwards = sideways * std::cos(angle) - _Frame.First * std::sin(angle);
  // The shift serves only to read the law, so the point keeps the profile's own height. The
  // derivatives follow the product rule with both directions turning; the slope is constant within
  // a stretch, so the angle's second derivative is just that of the height divided by it.
  return {_Frame.Origin + _Frame.Third * profile.Point.Y + towards * radius,
          _Frame.Third * profile.First.Y + towards * profile.First.X + onwards * (radius * speed),
          _Frame.Third * profile.Second.Y + towards * (profile.Second.X - radius * speed * speed) +
              onwards * (2 * profile.First.X * speed + radius * profile.Second.Y / climb.Slope)};
}

int ZorHelixSweep::Run() {
  _Result = nullptr;
  const auto refuse = [](const char* reason) { ZorRaise(ZorErrors::TopOpIntInvalidInput, reason); };
  // Both coordinates must grow strictly, because FindClimb divides by the angle step and Climb by
  // the slope.
  const auto doesNotRise = [](const ZorMathPoint2D& from, const ZorMathPoint2D& to) { return !(from.X < to.X && from.Y < to.Y); };
  if (_Law.size() < 2 || std::ranges::adjacent_find(_Law, doesNotRise) != _Law.end())
    refuse("the pitch doesn't let the helix rise all along");
  double height = EvalProfile(_Limits.Low).Point.Y;
  for (int i = 1; i <= ProfileSamples; i++) {
    const double next = EvalProfile(_Limits.Low + (_Limits.High - _Limits.Low) * i / ProfileSamples).Point.Y;
    // Each sample is compared with the one before, and a drop within the tolerance passes.
    if (next < height - _Tolerance) refuse("the profile turns back along the axis");
    height = next;
  }

  // With no law left beyond the start angle there is nothing to sweep, and the result stays null.
  if (_StartAngle >= _Law.back().X) return 0;
  if (height + _Shift > _Law.back().Y) _Limits.High = FindParam(_Law.back().Y);
  std::vector<double> knots{_Limits.Low};
  for (const ZorMathPoint2D& pair : _Law) {
    const double knot = FindParam(pair.Y);
    const double gap = 1e-6 * (_Limits.High - _Limits.Low);
    // The slope jumps at a pair of the law, so the fit needs a knot there. Pairs before the start
    // or past the end land on a limit, and the gap weeds them out along with near duplicates.
    if (knot > knots.back() + gap && knot < _Limits.High - gap) knots.push_back(knot);
  }
  knots.push_back(_Limits.High);
  _Result = ZorCreateFormulaCurve(
      _Factory, [this](double param) { return Eval(param); }, knots, _Tolerance / 100);
  return 0;
}

ZorHelixSweep* ZorCreateHelix(ZorGeoFactory* iFactory, const ZorMathAxis& iFrame, ZorCurve* iProfile, const ZorCrvLimits& iLimits,
                              const ZorLaw* iLaw, double iStartAngle, short iOrientation, int iSense, double iTolerance,
                              ZorSoftwareConfiguration*, int iSkill) {
  if (!iFactory || !iProfile || !iLaw) return nullptr;
  auto sweep =
      std::make_unique<ZorHelixSweep>(iFactory, iFrame, iProfile, iLimits, iLaw, iStartAngle, iOrientation, iSense, iTolerance);
  // With any other skill the caller has to call Run before there is a result.
  if (iSkill == 0) sweep->Run();
  return sweep.release();
}
