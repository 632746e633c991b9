/*
 * Declares what circle and arc operators have in common: a reference point, a start and an end
 * angle counted from it, and a query for the circle itself.
 */
#pragma once

#include "topology/ZorTopOperator.h"

// Interface of operators that build a circle or an arc.
class ZorPlatformAPI ZorTopCircle : public ZorTopOperator {
 public:
  ZorTopCircle(ZorGeoFactory* iFactory, ZorTopData* iTopData) : ZorTopOperator(iFactory, iTopData) {}
  // Pure like the rest, so a class that leaves out one of these five stays abstract.
  virtual int Reserved1() = 0;
  virtual int Reserved2() = 0;
  virtual int Reserved3() = 0;
  virtual int Reserved4() = 0;
  virtual int Reserved5() = 0;
  virtual void SetReferencePoint(const ZorMathPoint& iPoint) = 0;  // angles start in its direction
  virtual void GetReferencePoint(ZorMathPoint& oPoint) = 0;
  virtual void SetStartAngle(double iAngle) = 0;  // radians
  virtual double GetStartAngle(int& oIsSet) = 0;
  virtual void SetEndAngle(double iAngle) = 0;
  virtual double GetEndAngle(int& oIsSet) = 0;
  virtual void GetCircle(ZorMathPoint& oCenter, double& oRadius, ZorMathDirection& oFirst, ZorMathDirection& oSecond,
                         double& oStart, double& oEnd) = 0;
};
