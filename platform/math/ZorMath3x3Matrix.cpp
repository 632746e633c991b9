/*
 * Inverts by cross products of the columns, which divided by the determinant are the rows of the
 * inverse.
 */
#include "math/ZorMath3x3Matrix.h"

int ZorMath3x3Matrix::Inverse(ZorMath3x3Matrix& oInverse) const {
  const auto& [first, second, third] = _Columns;
  const double determinant = Determinant();
  // Relative to the column lengths, so units don't matter. The negated form also turns away NaN
  // and zero columns.
  if (!(std::abs(determinant) > 1e-12 * first.Norm() * second.Norm() * third.Norm())) return 0;
  const ZorMathVector rows[3] = {(second ^ third) / determinant, (third ^ first) / determinant, (first ^ second) / determinant};
  oInverse =
      ZorMath3x3Matrix({rows[0].X, rows[1].X, rows[2].X}, {rows[0].Y, rows[1].Y, rows[2].Y}, {rows[0].Z, rows[1].Z, rows[2].Z});
  return 1;
}

// Output and input may be the same matrix, because the rows are complete before anything is
// written.
int ZorMath3x3Matrix::Invert() { return Inverse(*this); }
