#pragma once

#include <vector>

#include "geometry/ZorCurve.h"
#include "stream/ZorSoftwareConfiguration.h"

// Lengths along a curve, exact to a relative 1e-12 on smooth ones and on splines.
class ZorPlatformAPI ZorMassProperties1D {
 public:
  ZorMassProperties1D(ZorSoftwareConfiguration* iConfiguration, const ZorCurve* iCurve);
  // Negative when the second parameter lies before the first.
  double GetLengthFromParams(const ZorCrvParam& iFrom, const ZorCrvParam& iTo) const;
  // The parameter that lies that far after the first one, before it when negative; beyond the curve's limits the curve as it goes
  // on.
  ZorCrvParam GetParamFromLength(const ZorCrvParam& iFrom, double iLength) const;

 private:
  double Speed(double iValue) const;
  const ZorCurve* _Curve;
  double _ConstantSpeed = 0;    // of lines and circles; 0 elsewhere
  std::vector<double> _Joints;  // of a spline whose arcs bend differently there
};
