#pragma once

#include "geometry/ZorCurve.h"
#include "math/ZorMathSetOfPointsND.h"

// Polylines along curves, within a sag and an angle between the tangents at neighbouring points (radians).
class ZorPlatformAPI ZorCurveTessellator {
 public:
  ZorCurveTessellator(double iSag, double iAngle) : _Sag(iSag), _Angle(iAngle) {}
  void SetStep(double iStep) { _Step = iStep; }  // longest piece, also of a line
  void AddCurve(const ZorCurve* iCurve, const ZorCrvLimits& iLimits);
  void Run();
  // Of the curve added at that place, from 1, in the order of its parameters, ends included. Null before Run. Points have three
  // coordinates, parameters one.
  const ZorMathSetOfPointsND* GetCurve(int iPos = 1, const ZorMathSetOfPointsND** oParams = nullptr) const;

 private:
  struct Line {
    const ZorCurve* Curve;
    ZorCrvLimits Limits;
    ZorMathSetOfPointsND Points{3}, Params{1};
    bool IsDone = false;
  };
  double _Sag, _Angle, _Step = 1e30;
  std::vector<Line> _Lines;
};
