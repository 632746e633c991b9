#pragma once

#include "ZorTopCurveOperator.h"

// Builds a wire of one plane spiral. Two of three values tell where it ends: the angle (radians), the radius, or the pitch, by
// which the radius grows in a turn. Without them Run answers 1.
class ZorBrindleAPI ZorTopSpiralOperator : public ZorTopCurveOperator {
 public:
  ZorTopSpiralOperator(ZorGeoFactory* iFactory, ZorTopData* iTopData);
  ~ZorTopSpiralOperator() override;

  virtual int SetEndAngleAndEndRadius(double iEndAngle, double iEndRadius) = 0;
  virtual int SetEndAngleAndPitch(double iEndAngle, double iPitch) = 0;
  virtual int SetEndRadiusAndPitch(double iEndRadius, double iPitch) = 0;
};

// A spiral about the origin, a body of one vertex on the planar support. Angles count from the axis, which lies in the plane;
// seen against the support's normal it turns counterclockwise when the flag is 1. The caller deletes the operator. Null when a
// body or the factory is missing; refused inputs raise.
ZorBrindleAPI ZorTopSpiralOperator* ZorCreateTopSpiralOperator(ZorGeoFactory* iFactory, ZorTopData* iTopData, ZorBody* iSupport,
                                                               ZorBody* iOrigin, const ZorMathVector& iAngleAxis,
                                                               double iStartRadius, unsigned char iIsCounterclockwise);

// Rebuilds the operator from its record, or answers null.
extern "C" ZorBrindleAPI ZorTopSpiralOperator* ZorLoadTopSpiralOperator(ZorQelStream& ioStream);
