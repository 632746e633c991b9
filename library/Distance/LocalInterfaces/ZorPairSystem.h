#pragma once

#include "geometry/ZorSurface.h"
#include "math/ZorMathNxNMatrix.h"

// A point with its derivatives by the parameters that may change: two on a surface, one along a curve, none at a vertex.
struct ZorMovingPoint {
  int Freedom = 0;
  ZorMathPoint Point;
  ZorMathVector First[2], Second[2][2];
  ZorMovingPoint() = default;
  explicit ZorMovingPoint(const ZorMathPoint& iPoint) : Point(iPoint) {}
  explicit ZorMovingPoint(const ZorCrvEvalLocal& iLocal)
      : Freedom(1), Point(iLocal.Point), First{iLocal.First}, Second{{iLocal.Second}} {}
  explicit ZorMovingPoint(const ZorSurEvalLocal& iLocal)
      : Freedom(2), Point(iLocal.Point), First{iLocal.U, iLocal.V}, Second{{iLocal.UU, iLocal.UV}, {iLocal.UV, iLocal.VV}} {}
};

// The equations for the place where the distance of two moving points is stationary, in the parameters of both.
class ZorPairSystem {
 public:
  ZorPairSystem(const ZorMovingPoint& iFirst, const ZorMovingPoint& iSecond);
  // Newton's step to the smallest distance, or to the largest one of the second point from its foot below the first one: bent
  // until it leads there. A singular system has many steps; only with `iTakesShortest` it then gives one.
  ZorMathDiagnostic FindStepToNearest(bool iTakesShortest, double (&oStep)[4]) const {
    return FindStep(1, iTakesShortest, oStep);
  }
  ZorMathDiagnostic FindStepToFarthest(bool iTakesShortest, double (&oStep)[4]) const {
    return FindStep(-1, iTakesShortest, oStep);
  }

 private:
  ZorMathDiagnostic FindStep(double iSecondSense, bool iTakesShortest, double (&oStep)[4]) const;
  ZorMathDiagnostic Solve(bool iTakesShortest, double (&oStep)[4]) const;
  int _Size = 0, _FirstSize;
  ZorMathVector _Tangents[4];
  double _Slopes[4];  // of half the squared distance
  ZorMathNxNMatrix _Matrix;
};
