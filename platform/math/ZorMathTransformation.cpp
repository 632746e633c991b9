/*
 * Makes turns in space and in the plane, and tests and inverts maps in space. The columns turn or
 * scale, and the translation is added afterwards, for points only.
 */
#include "math/ZorMathTransformation.h"

#include "math/ZorMath3x3Matrix.h"

ZorMathTransformation::ZorMathTransformation(double iAngle, const ZorMathLine& iAxis) {
  const ZorMathDirection& axis = iAxis.GetDirection();
  const double cosine = std::cos(iAngle), sine = std::sin(iAngle);
  for (ZorMathVector& column : _Columns) {
    // The part along the axis stays and the rest turns. A quarter turn about z takes x to z ^ x,
    // which is y.
    const ZorMathVector along = axis * (column * axis);
    column = along + (column - along) * cosine + (axis ^ column) * sine;
  }
  const ZorMathVector origin = iAxis.GetOrigin() - ZorMathPoint();
  // Keeps the axis in place: a half turn about the z direction through (1, 0, 0) needs the
  // translation (2, 0, 0).
  _Translation = origin - *this * origin;
}

int ZorMathTransformation::IsIdentity() const {
  constexpr double factorRounding = 1e-12;
  constexpr double lengthRounding = 1e-9;  // a full turn about a distant axis leaves as much
  const ZorMathTransformation identity;
  for (int index = 0; index < 3; index++)
    if ((_Columns[index] - identity._Columns[index]).Norm() > factorRounding) return 0;
  return _Translation.Norm() <= lengthRounding;
}

int ZorMathTransformation::Inverse(ZorMathTransformation& oInverse) const {
  ZorMath3x3Matrix inverse;
  if (!ZorMath3x3Matrix(_Columns[0], _Columns[1], _Columns[2]).Inverse(inverse)) return 0;
  // Solving q = M * p + t for p gives the translation -(inverse * t).
  oInverse = ZorMathTransformation({inverse.GetColumn(0), inverse.GetColumn(1), inverse.GetColumn(2)}, -(inverse * _Translation));
  return 1;
}

ZorMathTransformation2D::ZorMathTransformation2D(double iAngle)
    : _Columns{{std::cos(iAngle), std::sin(iAngle)}, {-std::sin(iAngle), std::cos(iAngle)}} {}
