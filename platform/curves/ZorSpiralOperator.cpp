/*
 * Builds a flat spiral as a formula curve over the angle. All three setters reduce their input to
 * an end angle and an end radius, so the last call wins and one has to come before Run. Run
 * derives the growth per radian from that pair, refuses what gives no usable spiral, and creates
 * the curve in a frame mirrored for clockwise turning.
 */
#include "curves/ZorSpiralOperator.h"

#include "geometry/ZorFormulaCurve.h"
#include "topology/ZorOperatorDoor.h"

ZorSpiralOperator::ZorSpiralOperator(ZorGeoFactory* iFactory, const ZorMathAxis& iAxis, double iStartRadius,
                                     bool iIsCounterclockwise)
    : _Factory(iFactory), _Axis(iAxis), _StartRadius(iStartRadius), _IsCounterclockwise(iIsCounterclockwise) {}

void ZorSpiralOperator::SetEndAngleAndEndRadius(double iAngle, double iRadius) {
  _EndAngle = iAngle;
  _EndRadius = iRadius;
}
void ZorSpiralOperator::SetEndAngleAndPitch(double iAngle, double iPitch) {
  // From radius 10, pitch 5 and angle 4 pi make two turns and an end radius of 20.
  SetEndAngleAndEndRadius(iAngle, _StartRadius + iPitch * iAngle / Zor2PI);
}
// A pitch that leads away from the end radius, or nowhere, gives an angle that Run refuses.
void ZorSpiralOperator::SetEndRadiusAndPitch(double iRadius, double iPitch) {
  SetEndAngleAndEndRadius((iRadius - _StartRadius) / iPitch * Zor2PI, iRadius);
}

int ZorSpiralOperator::Run() {
  _Result = nullptr;
  const double resolution = _Factory->GetResolution(), growth = (_EndRadius - _StartRadius) / _EndAngle;
  // An angle of zero makes the growth above infinite or not a number, but it is refused here
  // before the growth reaches a curve.
  const bool isSpiral = _EndAngle > 0 && _StartRadius >= 0 && _EndRadius >= 0 &&
                        ZorIsWithinModel(_Factory, {_StartRadius, _EndRadius, _EndAngle}) &&
                        std::max(_StartRadius, _EndRadius) * _EndAngle > resolution;
  // Beyond one turn the radius must change by more than the resolution per turn, else the turns
  // coincide.
  const bool runsOverItself = _EndAngle > Zor2PI && !(std::abs(growth) * Zor2PI > resolution);
  if (!isSpiral || runsOverItself) return 1;
  // Only the second direction flips, so a clockwise spiral still starts on the first one.
  const ZorMathAxis frame{_Axis.Origin, ZorMathDirection(_Axis.First),
                          ZorMathDirection(_Axis.Second) * (_IsCounterclockwise ? 1 : -1), ZorMathDirection(_Axis.Third)};
  _Result = ZorCreateFormulaCurve(_Factory, ZorMakeHelixFormula(frame, _StartRadius, growth * Zor2PI, 0), {0, _EndAngle},
                                  resolution / 100);
  return 0;
}

ZorSpiralOperator* ZorCreateSpiralOperator(ZorGeoFactory* iFactory, const ZorMathAxis& iAxis, double iStartRadius,
                                           bool iIsCounterclockwise) {
  return iFactory ? new ZorSpiralOperator(iFactory, iAxis, iStartRadius, iIsCounterclockwise) : nullptr;
}
