#pragma once

#include <Eigen/Core>
#include <array>

#include "flatten/ZorPolygon2Surface.h"
#include "geometry/ZorGeoFactory.h"
#include "geometry/ZorKnotVector.h"

// A spline surface of degree 5 on a grid of knots, fitted to points at given parameters by least squares. Where there are no
// points it goes on straight.
class SplineGrid {
 public:
  // Where the surface may be less than twice smooth, with the number of derivatives that go on there.
  struct Break {
    double Param;
    int Shared;
  };
  struct Side {
    double Low, High;
    std::vector<Break> Breaks;  // rising, between them
  };
  SplineGrid(const Side& iU, int iSpansU, const Side& iV, int iSpansV);
  std::size_t GetSize() const { return _Sides[0].Middles.size() * _Sides[1].Middles.size(); }  // control points
  bool Fit(const std::vector<ZorPowerCldPolygon::Point>& iPoints);
  ZorMathPoint Eval(const ZorSurParam& iParam) const;
  ZorNurbsSurface* CreateSurface(ZorGeoFactory* iFactory) const;

 private:
  static constexpr int Degree = 5;
  struct Knots {
    ZorKnotVector Vector;
    std::vector<double> Flat;     // with repetitions
    std::vector<double> Middles;  // a parameter for each row of control points
    int GetCount() const { return static_cast<int>(Middles.size()); }
  };
  struct Basis {
    int First;  // control point
    std::array<double, Degree + 1> Values;
  };
  static Knots MakeKnots(const Side& iSide, int iSpans);
  static Basis GetBasis(const Knots& iKnots, double iParam);
  Knots _Sides[2];
  Eigen::MatrixX3d _Poles;  // v counts fastest
};
