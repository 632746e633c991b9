#pragma once

#include "math/ZorMathVector.h"

class ZorPlatformAPI ZorMath3x3Matrix {
 public:
  ZorMath3x3Matrix() = default;  // identity
  ZorMath3x3Matrix(const ZorMathVector& iFirst, const ZorMathVector& iSecond, const ZorMathVector& iThird)
      : _Columns{iFirst, iSecond, iThird} {}

  const ZorMathVector& GetColumn(int iIndex) const { return _Columns[iIndex]; }  // 0 to 2
  double Determinant() const { return _Columns[0] * (_Columns[1] ^ _Columns[2]); }

  // Both answer 0 and change nothing when the columns lie in a plane, whatever their lengths.
  int Invert();
  int Inverse(ZorMath3x3Matrix& oInverse) const;

  ZorMathVector operator*(const ZorMathVector& iVector) const {
    return _Columns[0] * iVector.X + _Columns[1] * iVector.Y + _Columns[2] * iVector.Z;
  }

 private:
  ZorMathVector _Columns[3] = {{1, 0, 0}, {0, 1, 0}, {0, 0, 1}};
};
