#pragma once

#include "geometry/ZorSurface.h"

// How a surface bends at a place. Curvatures are positive where it bends towards its own normal (U x V).
class ZorPlatformAPI ZorLocalAnalysis2D {
 public:
  ZorLocalAnalysis2D(const ZorSurface* iSurface, const ZorSurParam& iParam);
  // The smallest and the largest of all directions. 0 at a pole.
  int GetCurvatures(double& oLow, double& oHigh) const;
  // The direction in the parameter plane of a vector's part that touches the surface. 0 when it has none, or at a pole.
  int ProjectVector(const ZorMathVector& iVector, ZorMathVector2D& oDirection) const;
  double GetCurvatureAlongDirection(const ZorMathVector2D& iDirection) const;

 private:
  ZorSurEvalLocal _Place;
  double _First[3] = {0, 0, 0}, _Second[3] = {0, 0, 0};  // the fundamental forms: UU, UV, VV
  bool _IsRegular;
};
