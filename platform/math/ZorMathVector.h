#pragma once

#include <algorithm>
#include <cmath>

#include "system/ZorExport.h"

struct ZorMathVector {
  double X = 0, Y = 0, Z = 0;

  constexpr ZorMathVector() = default;
  constexpr ZorMathVector(double iX, double iY, double iZ) : X(iX), Y(iY), Z(iZ) {}

  constexpr double SquareNorm() const { return X * X + Y * Y + Z * Z; }
  double Norm() const { return std::sqrt(SquareNorm()); }

  // A squared norm of exactly 1 keeps every bit; the zero vector becomes (1, 0, 0).
  void Normalize() {
    const double squareNorm = SquareNorm();
    if (squareNorm == 1) return;
    // Beyond these bounds the square has lost digits or left the range of numbers: scale first.
    if (!(squareNorm > 1e-280 && squareNorm < 1e280)) {
      const double largest = std::max({std::abs(X), std::abs(Y), std::abs(Z)});
      if (largest == 0) {
        *this = {1, 0, 0};
        return;
      }
      *this /= largest;
    }
    *this /= Norm();
  }

  // Within a millionth of a radian, in the same or the opposite sense. The zero vector is parallel to everything.
  ZorPlatformAPI int IsParallel(const ZorMathVector& iOther) const;
  // From 0 to pi, exact to the last digits for tiny angles too.
  ZorPlatformAPI double GetAngleTo(const ZorMathVector& iOther) const;
  // The right-handed turn about the axis that brings this vector over the other one, seen along the axis: from 0 to below 2 pi.
  ZorPlatformAPI double GetAngleTo(const ZorMathVector& iOther, const ZorMathVector& iAxis) const;

  constexpr ZorMathVector& operator+=(const ZorMathVector& iOther) { return *this = *this + iOther; }
  constexpr ZorMathVector& operator-=(const ZorMathVector& iOther) { return *this = *this - iOther; }
  constexpr ZorMathVector& operator*=(double iFactor) { return *this = *this * iFactor; }
  constexpr ZorMathVector& operator/=(double iDivisor) { return *this = *this / iDivisor; }

  friend constexpr ZorMathVector operator-(const ZorMathVector& iVector) { return {-iVector.X, -iVector.Y, -iVector.Z}; }
  friend constexpr ZorMathVector operator+(const ZorMathVector& iLeft, const ZorMathVector& iRight) {
    return {iLeft.X + iRight.X, iLeft.Y + iRight.Y, iLeft.Z + iRight.Z};
  }
  friend constexpr ZorMathVector operator-(const ZorMathVector& iLeft, const ZorMathVector& iRight) {
    return {iLeft.X - iRight.X, iLeft.Y - iRight.Y, iLeft.Z - iRight.Z};
  }
  friend constexpr ZorMathVector operator*(const ZorMathVector& iVector, double iFactor) {
    return {iVector.X * iFactor, iVector.Y * iFactor, iVector.Z * iFactor};
  }
  friend constexpr ZorMathVector operator*(double iFactor, const ZorMathVector& iVector) { return iVector * iFactor; }
  friend constexpr ZorMathVector operator/(const ZorMathVector& iVector, double iDivisor) {
    return {iVector.X / iDivisor, iVector.Y / iDivisor, iVector.Z / iDivisor};
  }
  // Dot product.
  friend constexpr double operator*(const ZorMathVector& iLeft, const ZorMathVector& iRight) {
    return iLeft.X * iRight.X + iLeft.Y * iRight.Y + iLeft.Z * iRight.Z;
  }
  // Cross product. C++ gives ^ a lower rank than + and *: put it in parentheses.
  friend constexpr ZorMathVector operator^(const ZorMathVector& iLeft, const ZorMathVector& iRight) {
    return {iLeft.Y * iRight.Z - iLeft.Z * iRight.Y, iLeft.Z * iRight.X - iLeft.X * iRight.Z,
            iLeft.X * iRight.Y - iLeft.Y * iRight.X};
  }
  friend constexpr bool operator==(const ZorMathVector&, const ZorMathVector&) = default;
};

// A unit vector, normalised when it is made. A vector without length gives x. Read its coordinates; to change it, assign another
// direction.
struct ZorMathDirection : ZorMathVector {
  constexpr ZorMathDirection() : ZorMathVector(1, 0, 0) {}
  ZorMathDirection(const ZorMathVector& iVector) : ZorMathVector(iVector) { Normalize(); }
  ZorMathDirection(double iX, double iY, double iZ) : ZorMathVector(iX, iY, iZ) { Normalize(); }

  // Keeps every bit, where normalising once more could change the last ones.
  friend constexpr ZorMathDirection operator-(ZorMathDirection iDirection) {
    iDirection.X = -iDirection.X;
    iDirection.Y = -iDirection.Y;
    iDirection.Z = -iDirection.Z;
    return iDirection;
  }

  void operator+=(const ZorMathVector&) = delete;
  void operator-=(const ZorMathVector&) = delete;
  void operator*=(double) = delete;
  void operator/=(double) = delete;
};

struct ZorMathVector2D {
  double X = 0, Y = 0;

  constexpr ZorMathVector2D() = default;
  constexpr ZorMathVector2D(double iX, double iY) : X(iX), Y(iY) {}

  constexpr double SquareNorm() const { return X * X + Y * Y; }
  double Norm() const { return std::sqrt(SquareNorm()); }

  // As in space; the zero vector becomes (1, 0).
  void Normalize() {
    const double squareNorm = SquareNorm();
    if (squareNorm == 1) return;
    if (!(squareNorm > 1e-280 && squareNorm < 1e280)) {
      const double largest = std::max(std::abs(X), std::abs(Y));
      if (largest == 0) {
        *this = {1, 0};
        return;
      }
      *this /= largest;
    }
    *this /= Norm();
  }

  ZorPlatformAPI int IsParallel(const ZorMathVector2D& iOther) const;
  ZorPlatformAPI double GetAngleTo(const ZorMathVector2D& iOther) const;  // from 0 to pi

  constexpr ZorMathVector2D& operator+=(const ZorMathVector2D& iOther) { return *this = *this + iOther; }
  constexpr ZorMathVector2D& operator-=(const ZorMathVector2D& iOther) { return *this = *this - iOther; }
  constexpr ZorMathVector2D& operator*=(double iFactor) { return *this = *this * iFactor; }
  constexpr ZorMathVector2D& operator/=(double iDivisor) { return *this = *this / iDivisor; }

  friend constexpr ZorMathVector2D operator-(const ZorMathVector2D& iVector) { return {-iVector.X, -iVector.Y}; }
  friend constexpr ZorMathVector2D operator+(const ZorMathVector2D& iLeft, const ZorMathVector2D& iRight) {
    return {iLeft.X + iRight.X, iLeft.Y + iRight.Y};
  }
  friend constexpr ZorMathVector2D operator-(const ZorMathVector2D& iLeft, const ZorMathVector2D& iRight) {
    return {iLeft.X - iRight.X, iLeft.Y - iRight.Y};
  }
  friend constexpr ZorMathVector2D operator*(const ZorMathVector2D& iVector, double iFactor) {
    return {iVector.X * iFactor, iVector.Y * iFactor};
  }
  friend constexpr ZorMathVector2D operator*(double iFactor, const ZorMathVector2D& iVector) { return iVector * iFactor; }
  friend constexpr ZorMathVector2D operator/(const ZorMathVector2D& iVector, double iDivisor) {
    return {iVector.X / iDivisor, iVector.Y / iDivisor};
  }
  // Dot product.
  friend constexpr double operator*(const ZorMathVector2D& iLeft, const ZorMathVector2D& iRight) {
    return iLeft.X * iRight.X + iLeft.Y * iRight.Y;
  }
  // Cross product: positive when the right one lies counter-clockwise of the left one.
  friend constexpr double operator^(const ZorMathVector2D& iLeft, const ZorMathVector2D& iRight) {
    return iLeft.X * iRight.Y - iLeft.Y * iRight.X;
  }
  friend constexpr bool operator==(const ZorMathVector2D&, const ZorMathVector2D&) = default;
};

// A unit vector, as in space.
struct ZorMathDirection2D : ZorMathVector2D {
  constexpr ZorMathDirection2D() : ZorMathVector2D(1, 0) {}
  ZorMathDirection2D(const ZorMathVector2D& iVector) : ZorMathVector2D(iVector) { Normalize(); }
  ZorMathDirection2D(double iX, double iY) : ZorMathVector2D(iX, iY) { Normalize(); }

  friend constexpr ZorMathDirection2D operator-(ZorMathDirection2D iDirection) {
    iDirection.X = -iDirection.X;
    iDirection.Y = -iDirection.Y;
    return iDirection;
  }

  void operator+=(const ZorMathVector2D&) = delete;
  void operator-=(const ZorMathVector2D&) = delete;
  void operator*=(double) = delete;
  void operator/=(double) = delete;
};
