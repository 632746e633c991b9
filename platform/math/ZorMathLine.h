#pragma once

#include "math/ZorMathPoint.h"

class ZorPlatformAPI ZorMathLine {
 public:
  ZorMathLine() = default;  // the x axis
  // Parameters are lengths, whatever the length of the vector.
  ZorMathLine(const ZorMathPoint& iOrigin, const ZorMathVector& iDirection) : _Origin(iOrigin), _Direction(iDirection) {}
  // Parameter 0 at the first point and 1 at the second.
  ZorMathLine(const ZorMathPoint& iFrom, const ZorMathPoint& iTo)
      : _Origin(iFrom), _Direction(iTo - iFrom), _UnitLength(iFrom.DistanceTo(iTo)) {}

  const ZorMathPoint& GetOrigin() const { return _Origin; }
  const ZorMathDirection& GetDirection() const { return _Direction; }
  void SetOrigin(const ZorMathPoint& iOrigin) { _Origin = iOrigin; }
  void SetDirection(const ZorMathVector& iDirection) { _Direction = iDirection; }

  ZorMathPoint EvalPoint(double iParam) const { return _Origin + _Direction * (iParam * _UnitLength); }
  // Answers the parameter of the foot point.
  double Project(const ZorMathPoint& iPoint, ZorMathPoint& oFoot) const;
  double DistanceTo(const ZorMathPoint& iPoint) const;
  // Answers 1 when exactly one pair of points is closest, with their parameters on this line and on the other one. Parallel lines
  // give 0, the distance, and the pair that belongs to this line's origin.
  int DistanceTo(const ZorMathLine& iOther, double& oDistance, double& oParam, double& oOtherParam) const;

 private:
  double ToParam(double iLength) const { return _UnitLength == 0 ? 0 : iLength / _UnitLength; }

  ZorMathPoint _Origin;
  ZorMathDirection _Direction;
  double _UnitLength = 1;  // of a step of 1 in the parameter; 0 when made from one point twice
};
