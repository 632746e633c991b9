/*
 * Finds the centre as an offset from the first point, using the chords to the other two.
 */
#include "math/ZorMathCircleArc2D.h"

ZorMathCircleArc2D::ZorMathCircleArc2D(const ZorMathPoint2D& iFirst, const ZorMathPoint2D& iSecond,
                                       const ZorMathPoint2D& iThird) {
  const ZorMathVector2D toSecond = iSecond - iFirst, toThird = iThird - iFirst;
  const double area = toSecond ^ toThird;
  if (!(std::abs(area) > 1e-12 * toSecond.Norm() * toThird.Norm())) return;
  const ZorMathVector2D chords = toThird * toSecond.SquareNorm() - toSecond * toThird.SquareNorm();
  // For (0, 0), (2, 0) and (0, 2) the area is 4 and chords is (-8, 8), which gives the centre (1,
  // 1).
  const ZorMathVector2D radius(chords.Y / (2 * area), -chords.X / (2 * area));
  _Center = iFirst + radius;
  _Radius = radius.Norm();
  _Valid = 1;
}
