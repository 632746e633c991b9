#pragma once

#include "geometry/ZorTolerance.h"
#include "math/ZorMathInterval.h"
#include "math/ZorMathSetOfPointsND.h"
#include "stream/ZorSoftwareConfiguration.h"
#include "system/ZorQelVirtual.h"

// How densely to sample: bisect where the function leaves the chord by more than that, in steps between these bounds.
struct ZorMathAttrRepartition {
  double Chord = 0.1;
  double SmallestStep = 0;
  double LargestStep = 0;
};

// Several numbers that depend on one variable. Options are the sum of 1 (value), 2 (first derivative) and 4 (second one).
class ZorPlatformAPI ZorMathVectorialFunctionX : public ZorQelVirtual {
 public:
  explicit ZorMathVectorialFunctionX(int iDimension) : _Dimension(iDimension) {}
  // The configuration and the tolerances make no difference.
  ZorMathVectorialFunctionX(ZorSoftwareConfiguration*, int iDimension, const ZorTolerance&) : _Dimension(iDimension) {}
  int GetDimension() const { return _Dimension; }
  virtual bool IsOptionAvailable(int iOption) const = 0;
  virtual void Eval(double iParam, double* oValue) const = 0;
  virtual void EvalFirstDeriv(double iParam, double* oDerivative) const;  // not implemented

  // Adds the values and their parameters, rising, with both ends. Without steps between a 1000th and a tenth of the interval.
  // 0, or 1 and nothing added when the steps or the interval make no sense.
  int Sample(const ZorMathInterval& iInterval, const ZorMathAttrRepartition* iSteps, ZorMathSetOfPointsND& ioPoints,
             ZorMathSetOfPointsND& ioParameters) const;

 private:
  int _Dimension;
};
