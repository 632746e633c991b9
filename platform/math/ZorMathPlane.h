#pragma once

#include "math/ZorMathLine.h"

// Its directions are always orthonormal, and the normal is the first one x the second one.
class ZorPlatformAPI ZorMathPlane {
 public:
  ZorMathPlane() = default;  // x and y axis
  ZorMathPlane(const ZorMathPoint& iOrigin, const ZorMathVector& iNormal);
  // The first direction stays; the second one is turned in their plane until it is square to it.
  ZorMathPlane(const ZorMathPoint& iOrigin, const ZorMathVector& iFirst, const ZorMathVector& iSecond);
  // The origin is the first point, and the first direction runs from there to the second.
  ZorMathPlane(const ZorMathPoint& iFirst, const ZorMathPoint& iSecond, const ZorMathPoint& iThird);

  // 0 when the points or directions it was made from lay in line, or the normal was zero: it is then some plane through them.
  int IsValid() const { return _Valid; }
  // Answers 0 and changes nothing when the two are parallel.
  int SetDirections(const ZorMathVector& iFirst, const ZorMathVector& iSecond);

  const ZorMathPoint& GetOrigin() const { return _Origin; }
  const ZorMathDirection& GetFirstDirection() const { return _First; }
  const ZorMathDirection& GetSecondDirection() const { return _Second; }
  const ZorMathDirection& GetNormal() const { return _Normal; }

  ZorMathPoint EvalPoint(double iU, double iV) const { return _Origin + (_First * iU + _Second * iV); }
  // Parameters are lengths, the same as on a plane surface made from this plane.
  ZorMathPoint2D Project(const ZorMathPoint& iPoint) const {
    const ZorMathVector offset = iPoint - _Origin;
    return {offset * _First, offset * _Second};
  }

  // Both answer 1 when there is exactly one line or point, 0 when parallel; the outputs then stay as they are.
  int Intersect(const ZorMathPlane& iOther, ZorMathLine& oLine) const;
  int Intersect(const ZorMathLine& iLine, double& oParamOnLine, ZorMathPoint2D& oParamsOnPlane) const;

 private:
  void SetNormal(const ZorMathVector& iNormal);

  ZorMathPoint _Origin;
  ZorMathDirection _First{1, 0, 0};
  ZorMathDirection _Second{0, 1, 0};
  ZorMathDirection _Normal{0, 0, 1};
  int _Valid = 1;
};
