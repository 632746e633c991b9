#pragma once

#include <algorithm>
#include <cmath>
#include <limits>

#include "math/ZorMathConstants.h"
#include "math/ZorMathPoint.h"

// A closed box along the axes: a flat one is not empty, and boxes that touch meet. It starts empty. Trees ask millions of these
// questions, so they are short, inline and free of branches.
class ZorMathBox {
 public:
  int IsEmpty() const { return _Low[0] > _High[0]; }

  void AddInside(const ZorMathPoint& iPoint) {
    const double coordinates[3] = {iPoint.X, iPoint.Y, iPoint.Z};
    Unite(coordinates, coordinates);
  }
  void AddInside(const ZorMathBox& iBox) { Unite(iBox._Low, iBox._High); }

  // Moves each side outwards, or inwards when negative. A box turned inside out on any axis becomes empty.
  void Inflate(double iLength) {
    for (int axis = 0; axis < 3; axis++) {
      _Low[axis] -= iLength;
      _High[axis] += iLength;
    }
    EmptyWhenInsideOut();
  }
  // Scales about the centre.
  void LocalScale(double iFactor) {
    if (IsEmpty()) return;
    for (int axis = 0; axis < 3; axis++) {
      const double centre = (_Low[axis] + _High[axis]) / 2;
      const double half = (_High[axis] - _Low[axis]) / 2 * iFactor;
      _Low[axis] = centre - half;
      _High[axis] = centre + half;
    }
    EmptyWhenInsideOut();
  }

  // Both answer 0 when the box is empty; the outputs then stay as they are.
  int GetLimits(double (&oLow)[3], double (&oHigh)[3]) const {
    if (IsEmpty()) return 0;
    std::copy_n(_Low, 3, oLow);
    std::copy_n(_High, 3, oHigh);
    return 1;
  }
  int GetExtremities(ZorMathPoint& oLow, ZorMathPoint& oHigh) const {
    if (IsEmpty()) return 0;
    oLow = GetLow();
    oHigh = GetHigh();
    return 1;
  }
  // Of an empty box: plus and minus infinity, so that its extents are negative.
  ZorMathPoint GetLow() const { return {_Low[0], _Low[1], _Low[2]}; }
  ZorMathPoint GetHigh() const { return {_High[0], _High[1], _High[2]}; }

  int IsContaining(const ZorMathPoint& iPoint, double iTolerance) const {
    const double coordinates[3] = {iPoint.X, iPoint.Y, iPoint.Z};
    return Surrounds(coordinates, coordinates, iTolerance);
  }
  // An empty box is contained in none.
  int IsContaining(const ZorMathBox& iBox, double iTolerance) const {
    return Surrounds(iBox._Low, iBox._High, iTolerance) & !iBox.IsEmpty();
  }
  int IsIntersecting(const ZorMathBox& iBox, double iTolerance) const {
    return (_Low[0] - iTolerance <= iBox._High[0]) & (iBox._Low[0] <= _High[0] + iTolerance) &
           (_Low[1] - iTolerance <= iBox._High[1]) & (iBox._Low[1] <= _High[1] + iTolerance) &
           (_Low[2] - iTolerance <= iBox._High[2]) & (iBox._Low[2] <= _High[2] + iTolerance);
  }

  // 0 inside and where boxes meet. An empty box is ZorMathInfinite away from everything.
  double SquareDistanceTo(const ZorMathPoint& iPoint) const {
    const double coordinates[3] = {iPoint.X, iPoint.Y, iPoint.Z};
    return SquareGap(coordinates, coordinates);
  }
  double SquareDistanceTo(const ZorMathBox& iBox) const { return SquareGap(iBox._Low, iBox._High); }
  double DistanceTo(const ZorMathPoint& iPoint) const { return std::sqrt(SquareDistanceTo(iPoint)); }

  double Volume() const { return IsEmpty() ? 0 : (_High[0] - _Low[0]) * (_High[1] - _Low[1]) * (_High[2] - _Low[2]); }

 private:
  static constexpr double Infinity = std::numeric_limits<double>::infinity();

  void Unite(const double (&iLow)[3], const double (&iHigh)[3]) {
    for (int axis = 0; axis < 3; axis++) {
      _Low[axis] = std::min(_Low[axis], iLow[axis]);
      _High[axis] = std::max(_High[axis], iHigh[axis]);
    }
  }
  void EmptyWhenInsideOut() {
    if ((_Low[0] > _High[0]) | (_Low[1] > _High[1]) | (_Low[2] > _High[2])) *this = ZorMathBox();
  }
  int Surrounds(const double (&iLow)[3], const double (&iHigh)[3], double iTolerance) const {
    return (_Low[0] - iTolerance <= iLow[0]) & (iHigh[0] <= _High[0] + iTolerance) & (_Low[1] - iTolerance <= iLow[1]) &
           (iHigh[1] <= _High[1] + iTolerance) & (_Low[2] - iTolerance <= iLow[2]) & (iHigh[2] <= _High[2] + iTolerance);
  }
  double SquareGap(const double (&iLow)[3], const double (&iHigh)[3]) const {
    // Twice the positive part is x + |x|; a comparison with 0 would become a branch that trees mispredict.
    double sum = 0;
    for (int axis = 0; axis < 3; axis++) {
      const double gap = std::max(_Low[axis] - iHigh[axis], iLow[axis] - _High[axis]);
      const double twice = gap + std::abs(gap);
      sum += twice * twice;
    }
    return std::min(sum / 4, ZorMathInfinite * ZorMathInfinite);
  }

  // Empty is infinitely inside out on every axis: then the comparisons need no special case.
  double _Low[3] = {Infinity, Infinity, Infinity};
  double _High[3] = {-Infinity, -Infinity, -Infinity};
};
