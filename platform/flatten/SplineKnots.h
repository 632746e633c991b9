#pragma once

#include <array>
#include <utility>
#include <vector>

#include "geometry/ZorKnotVector.h"

// The knots of a spline of degree 5 over one parameter.
class SplineKnots {
 public:
  static constexpr int Degree = 5;
  // Where the spline may be less than smooth, with the number of derivatives that go on there.
  struct Break {
    double Param;
    int Shared;
  };
  using Values = std::array<double, Degree + 1>;
  // The functions that count at a parameter: their values, first and second derivatives.
  struct Basis {
    int First;  // control point, from 0
    Values Values0, Values1, Values2;
  };
  SplineKnots() = default;
  SplineKnots(double iLow, double iHigh, std::vector<Break> iBreaks);  // breaks in any order; those at the ends are left out

  void Divide(int iSpans);  // into as many of equal length, and more for the breaks
  void Halve();             // all spans
  int GetNumberOfSpans() const { return static_cast<int>(_Knots.size()) - 1; }
  int FindSpan(double iParam) const;                                            // from 0
  std::pair<int, int> GetSupport(int iControlPoint) const;                      // its first span, and the one after its last
  std::vector<double> GetMiddles() const;                                       // of the knots of each control point
  int GetCount() const { return static_cast<int>(_Flat.size()) - Degree - 1; }  // of control points
  const std::vector<double>& GetKnots() const { return _Knots; }
  double GetLow() const { return _Low; }
  double GetHigh() const { return _High; }
  Basis GetBasis(double iParam) const;  // beyond the ends that of the end
  ZorKnotVector GetVector() const { return {Degree, _Knots, _Multiplicities}; }

 private:
  void SetFlat();
  Values Derive(const Values& iLower, int iDegree, std::size_t iFirst) const;

  double _Low = 0, _High = 1;
  std::vector<Break> _Breaks;
  std::vector<double> _Knots, _Flat;  // the second with repetitions
  std::vector<int> _Multiplicities;
};
