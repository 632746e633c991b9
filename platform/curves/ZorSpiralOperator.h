#pragma once

#include "geometry/ZorGeoFactory.h"
#include "math/ZorMathAxis.h"
#include "system/ZorQelVirtual.h"

// A plane spiral whose radius grows evenly with the angle. It starts on the first direction of the axis system and turns towards
// the second one, or away from it. Angles are radians from there, the pitch is the growth in a whole turn.
class ZorPlatformAPI ZorSpiralOperator : public ZorQelVirtual {
 public:
  ZorSpiralOperator(ZorGeoFactory* iFactory, const ZorMathAxis& iAxis, double iStartRadius, bool iIsCounterclockwise);
  void SetEndAngleAndEndRadius(double iAngle, double iRadius);
  void SetEndAngleAndPitch(double iAngle, double iPitch);
  void SetEndRadiusAndPitch(double iRadius, double iPitch);
  int Run();                                       // 1 when there is no such spiral, or it would run over itself
  ZorCurve* GetResult() const { return _Result; }  // its parameter is the angle; the caller's

 private:
  ZorGeoFactory* _Factory;
  ZorMathAxis _Axis;
  double _StartRadius;
  bool _IsCounterclockwise;
  double _EndAngle = 0, _EndRadius = 0;
  ZorCurve* _Result = nullptr;
};
// Null without factory.
ZorPlatformAPI ZorSpiralOperator* ZorCreateSpiralOperator(ZorGeoFactory* iFactory, const ZorMathAxis& iAxis, double iStartRadius,
                                                          bool iIsCounterclockwise);
