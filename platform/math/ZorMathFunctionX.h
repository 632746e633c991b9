#pragma once

#include <cmath>
#include <vector>

#include "system/ZorQelVirtual.h"

// A function of one variable.
class ZorPlatformAPI ZorMathFunctionX : public ZorQelVirtual {
 public:
  virtual double Eval(double iParam) const = 0;
};

class ZorPlatformAPI ZorMathPolynomX : public ZorMathFunctionX {
 public:
  // Coefficients from the constant one up, degree + 1 of them.
  ZorMathPolynomX(int iDegree, const double* iCoefficients) : _Coefficients(iCoefficients, iCoefficients + iDegree + 1) {}
  double Eval(double iParam) const override {
    double value = 0;
    for (auto coefficient = _Coefficients.rbegin(); coefficient != _Coefficients.rend(); ++coefficient)
      value = value * iParam + *coefficient;
    return value;
  }

 private:
  std::vector<double> _Coefficients;
};

// amplitude * arctan(coefficient * cos(frequency * x + phase)): a great circle in the parameters of a sphere.
class ZorPlatformAPI ZorMathArctanCosX : public ZorMathFunctionX {
 public:
  ZorMathArctanCosX(double iAmplitude, double iCoefficient, double iFrequency, double iPhase)
      : _Amplitude(iAmplitude), _Coefficient(iCoefficient), _Frequency(iFrequency), _Phase(iPhase) {}
  double Eval(double iParam) const override {
    return _Amplitude * std::atan(_Coefficient * std::cos(_Frequency * iParam + _Phase));
  }

 private:
  double _Amplitude, _Coefficient, _Frequency, _Phase;
};
