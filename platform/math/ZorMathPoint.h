/*
 * Positions in space and in the plane, kept apart from vectors by type: the difference of two
 * points is a vector, a point moved by a vector is a point, and there is no sum of two points. The
 * friend operators do the arithmetic, and DistanceTo and the compound operators build on them.
 * Both types start at the origin.
 */
#pragma once

#include "math/ZorMathVector.h"

struct ZorMathPoint {
  double X = 0, Y = 0, Z = 0;

  constexpr ZorMathPoint() = default;
  constexpr ZorMathPoint(double iX, double iY, double iZ) : X(iX), Y(iY), Z(iZ) {}

  /* (1, 2, 2) lies 3 from the origin. The differences are squared on the way, so points more than
     about 1e154 apart give infinity. */
  double DistanceTo(const ZorMathPoint& iOther) const { return (*this - iOther).Norm(); }

  constexpr ZorMathPoint& operator+=(const ZorMathVector& iVector) { return *this = *this + iVector; }
  constexpr ZorMathPoint& operator-=(const ZorMathVector& iVector) { return *this = *this - iVector; }

  /* Runs from the right point to the left one; subtracting ZorMathPoint() turns a point into its
     position vector. */
  friend constexpr ZorMathVector operator-(const ZorMathPoint& iLeft, const ZorMathPoint& iRight) {
    return {iLeft.X - iRight.X, iLeft.Y - iRight.Y, iLeft.Z - iRight.Z};
  }
  friend constexpr ZorMathPoint operator+(const ZorMathPoint& iPoint, const ZorMathVector& iVector) {
    return {iPoint.X + iVector.X, iPoint.Y + iVector.Y, iPoint.Z + iVector.Z};
  }
  friend constexpr ZorMathPoint operator-(const ZorMathPoint& iPoint, const ZorMathVector& iVector) {
    return {iPoint.X - iVector.X, iPoint.Y - iVector.Y, iPoint.Z - iVector.Z};
  }
  /* Exact, without a tolerance; a coordinate that isn't a number makes a point unequal even to
     itself. */
  friend constexpr bool operator==(const ZorMathPoint&, const ZorMathPoint&) = default;
};

/* ZorMathPlane::Project answers one of these, with the lengths along the plane's two directions. */
struct ZorMathPoint2D {
  double X = 0, Y = 0;

  constexpr ZorMathPoint2D() = default;
  constexpr ZorMathPoint2D(double iX, double iY) : X(iX), Y(iY) {}

  double DistanceTo(const ZorMathPoint2D& iOther) const { return (*this - iOther).Norm(); }

  constexpr ZorMathPoint2D& operator+=(const ZorMathVector2D& iVector) { return *this = *this + iVector; }
  constexpr ZorMathPoint2D& operator-=(const ZorMathVector2D& iVector) { return *this = *this - iVector; }

  friend constexpr ZorMathVector2D operator-(const ZorMathPoint2D& iLeft, const ZorMathPoint2D& iRight) {
    return {iLeft.X - iRight.X, iLeft.Y - iRight.Y};
  }
  friend constexpr ZorMathPoint2D operator+(const ZorMathPoint2D& iPoint, const ZorMathVector2D& iVector) {
    return {iPoint.X + iVector.X, iPoint.Y + iVector.Y};
  }
  friend constexpr ZorMathPoint2D operator-(const ZorMathPoint2D& iPoint, const ZorMathVector2D& iVector) {
    return {iPoint.X - iVector.X, iPoint.Y - iVector.Y};
  }
  friend constexpr bool operator==(const ZorMathPoint2D&, const ZorMathPoint2D&) = default;
};
