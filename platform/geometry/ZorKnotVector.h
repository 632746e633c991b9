#pragma once

#include <cstdint>
#include <vector>

#include "geometry/ZorTolerance.h"

// The degree and knots of a spline in one parameter, clamped: the curve begins and ends in its first and last control points.
class ZorPlatformAPI ZorKnotVector {
 public:
  ZorKnotVector() = default;
  // Rising knots, each with its multiplicity: at the ends degree + 1, inside from 1 to the degree.
  ZorKnotVector(int iDegree, std::vector<double> iKnots, std::vector<int> iMultiplicities);
  ZorKnotVector(int iDegree, double iLow, double iHigh);  // one arc
  // The same spline over other parameters: each knot times the scale, plus the shift. Not valid when its arcs would be shorter
  // than the tolerance for parameters.
  ZorKnotVector(const ZorKnotVector& iOther, double iScale, double iShift, const ZorTolerance& iTolerance);

  int IsValid() const;
  int GetDegree() const { return _Degree; }
  std::uint16_t GetNumberOfControlPoints() const;
  int GetNumberOfArcs() const { return _Knots.empty() ? 0 : static_cast<int>(_Knots.size()) - 1; }
  const std::vector<double>& GetKnots() const { return _Knots; }
  const std::vector<int>& GetMultiplicities() const { return _Multiplicities; }
  friend bool operator==(const ZorKnotVector&, const ZorKnotVector&) = default;

 private:
  int _Degree = 0;
  std::vector<double> _Knots;
  std::vector<int> _Multiplicities;
};
