#pragma once

#include "math/ZorMathPoint.h"

// The circle through three points.
class ZorPlatformAPI ZorMathCircleArc2D {
 public:
  ZorMathCircleArc2D(const ZorMathPoint2D& iFirst, const ZorMathPoint2D& iSecond, const ZorMathPoint2D& iThird);

  // 0 when the points lay in line or two were the same; centre and radius then mean nothing.
  int IsValid() const { return _Valid; }
  const ZorMathPoint2D& GetCenter() const { return _Center; }
  double GetRadius() const { return _Radius; }

 private:
  ZorMathPoint2D _Center;
  double _Radius = 0;
  int _Valid = 0;
};
