#pragma once

#include "math/ZorMathLine.h"

// An affine map of space. It may mirror and scale.
class ZorPlatformAPI ZorMathTransformation {
 public:
  ZorMathTransformation() = default;  // identity
  // Right-handed turn about the line's direction.
  ZorMathTransformation(double iAngle, const ZorMathLine& iAxis);
  // The columns are the images of the x, y and z direction, the translation that of the origin.
  ZorMathTransformation(const ZorMathVector (&iColumns)[3], const ZorMathVector& iTranslation)
      : _Columns{iColumns[0], iColumns[1], iColumns[2]}, _Translation(iTranslation) {}

  const ZorMathVector& GetColumn(int iIndex) const { return _Columns[iIndex]; }  // 0 to 2
  const ZorMathVector& GetTranslation() const { return _Translation; }

  int IsIdentity() const;  // but for rounding
  // Answers 0 and leaves the output when there is no inverse.
  int Inverse(ZorMathTransformation& oInverse) const;

  ZorMathVector operator*(const ZorMathVector& iVector) const {
    return _Columns[0] * iVector.X + _Columns[1] * iVector.Y + _Columns[2] * iVector.Z;
  }
  ZorMathPoint operator*(const ZorMathPoint& iPoint) const {
    return ZorMathPoint() + (*this * ZorMathVector(iPoint.X, iPoint.Y, iPoint.Z) + _Translation);
  }

 private:
  ZorMathVector _Columns[3] = {{1, 0, 0}, {0, 1, 0}, {0, 0, 1}};
  ZorMathVector _Translation;
};

// An affine map of a parameter: t becomes factor * t + shift.
class ZorMathTransformation1D {
 public:
  constexpr ZorMathTransformation1D() = default;
  constexpr ZorMathTransformation1D(double iFactor, double iShift) : _Factor(iFactor), _Shift(iShift) {}

  constexpr double GetFactor() const { return _Factor; }
  constexpr double GetShift() const { return _Shift; }
  constexpr double operator*(double iParam) const { return _Factor * iParam + _Shift; }

 private:
  double _Factor = 1;
  double _Shift = 0;
};

// An affine map of the parameter plane.
class ZorPlatformAPI ZorMathTransformation2D {
 public:
  ZorMathTransformation2D() = default;  // identity
  // Counter-clockwise turn about the origin.
  explicit ZorMathTransformation2D(double iAngle);
  // The columns are the images of the u and v direction, the translation that of the origin.
  ZorMathTransformation2D(const ZorMathVector2D (&iColumns)[2], const ZorMathVector2D& iTranslation)
      : _Columns{iColumns[0], iColumns[1]}, _Translation(iTranslation) {}

  const ZorMathVector2D& GetColumn(int iIndex) const { return _Columns[iIndex]; }  // 0 or 1
  const ZorMathVector2D& GetTranslation() const { return _Translation; }

  ZorMathVector2D operator*(const ZorMathVector2D& iVector) const { return _Columns[0] * iVector.X + _Columns[1] * iVector.Y; }
  ZorMathPoint2D operator*(const ZorMathPoint2D& iPoint) const {
    return ZorMathPoint2D() + (*this * ZorMathVector2D(iPoint.X, iPoint.Y) + _Translation);
  }

 private:
  ZorMathVector2D _Columns[2] = {{1, 0}, {0, 1}};
  ZorMathVector2D _Translation;
};
