/*
 * Finds the smallest distance between two facets, each a point, a segment or a triangle, together
 * with the pair of points that realises it. ZorMeasureFacets compares all pairs of sides, then,
 * for each triangle, the corners of the other facet over its inside and the sides that pierce it.
 * The candidates go through Keep, which replaces the nearest pair only by a strictly closer one,
 * so the first of equal pairs stays.
 */
#include "ZorDistanceFacet.h"

#include <algorithm>

#include "math/ZorMathConstants.h"

namespace {

void Keep(ZorFacetGap& ioNearest, const ZorMathPoint& iFirst, const ZorMathPoint& iSecond) {
  const double square = (iSecond - iFirst).SquareNorm();
  if (square < ioNearest.SquareDistance) ioNearest = {square, {iFirst, iSecond}};
}

// Segments of no length are points.
void KeepSegments(ZorFacetGap& ioNearest, const ZorMathPoint& iStart1, const ZorMathPoint& iEnd1, const ZorMathPoint& iStart2,
                  const ZorMathPoint& iEnd2) {
  const ZorMathVector along1 = iEnd1 - iStart1, along2 = iEnd2 - iStart2, apart = iStart1 - iStart2;
  const double square1 = along1.SquareNorm(), square2 = along2.SquareNorm();
  const double on1 = along1 * apart, on2 = along2 * apart, mixed = along1 * along2;
  const auto limit = [](double value) { return std::clamp(value, 0.0, 1.0); };
  double place1 = 0, place2 = 0;
  if (square1 > 0 && square2 > 0) {
    const double area = square1 * square2 - mixed * mixed;
    // Nearly parallel segments have no stable solution, so the start of the first one is taken and
    // the second place follows from it.
    place1 = area > 1e-14 * square1 * square2 ? limit((mixed * on2 - on1 * square2) / area) : 0;
    place2 = (mixed * place1 + on2) / square2;
    // Once the second place is clamped, the first must be solved again for it. For (0,0,0)-(4,0,0)
    // against (1,3,0)-(1,1,0), place2 comes out as 1.5 and is cut to 1; place1 is then 4/16 =
    // 0.25, which pairs (1,0,0) with (1,1,0).
    if (place2 < 0 || place2 > 1) {
      place2 = limit(place2);
      place1 = limit((mixed * place2 - on1) / square1);
    }
  } else if (square1 > 0) {
    place1 = limit(-on1 / square1);
  } else if (square2 > 0) {
    place2 = limit(on2 / square2);
  }
  Keep(ioNearest, iStart1 + along1 * place1, iStart2 + along2 * place2);
}

class Plane {
 public:
  explicit Plane(const ZorDistanceFacet& iTriangle) : _Triangle(iTriangle) {
    const ZorMathVector first = iTriangle.Corner[1] - iTriangle.Corner[0], second = iTriangle.Corner[2] - iTriangle.Corner[0];
    _Normal = first ^ second;
    _Square = _Normal.SquareNorm();
    // Sides with a sine of at most 1e-12 between them count as no triangle. The negated test also
    // catches NaN.
    if (!(_Square > 1e-24 * first.SquareNorm() * second.SquareNorm())) _Square = 0;
  }
  bool HasHeight() const { return _Square > 0; }
  // The height is scaled by the length of the normal, which is not a unit vector. With a normal of
  // length 8, a point 3 above gives 24, and Project moves it back by 8 * 24/64 = 3.
  double HeightOf(const ZorMathPoint& iPoint) const { return (iPoint - _Triangle.Corner[0]) * _Normal; }
  ZorMathPoint Project(const ZorMathPoint& iPoint, double iHeight) const { return iPoint - _Normal * (iHeight / _Square); }
  bool Covers(const ZorMathPoint& iPoint) const {
    for (int corner = 0; corner < 3; corner++) {
      const ZorMathPoint& start = _Triangle.Corner[corner];
      // Height above the plane does not affect the sign, so points need not be projected first.
      // Points on the border count as covered.
      if (((_Triangle.Corner[(corner + 1) % 3] - start) ^ (iPoint - start)) * _Normal < 0) return false;
    }
    return true;
  }

 private:
  const ZorDistanceFacet& _Triangle;
  ZorMathVector _Normal;
  double _Square;
};

// Corners of the one above the inside of the triangle, and its sides that pierce it.
void KeepAbove(ZorFacetGap& ioNearest, const ZorDistanceFacet& iOther, const ZorDistanceFacet& iTriangle, bool iIsSecond) {
  const Plane plane(iTriangle);
  if (!plane.HasHeight()) return;
  const auto keep = [&](const ZorMathPoint& own, const ZorMathPoint& foot) {
    // Keeps the points in the order of the caller's facets, whichever of them is the triangle.
    iIsSecond ? Keep(ioNearest, own, foot) : Keep(ioNearest, foot, own);
  };
  double heights[3];
  for (int corner = 0; corner < iOther.Size; corner++) {
    heights[corner] = plane.HeightOf(iOther.Corner[corner]);
    if (plane.Covers(iOther.Corner[corner])) keep(iOther.Corner[corner], plane.Project(iOther.Corner[corner], heights[corner]));
  }
  // A triangle has the sides 2-0, 0-1 and 1-2, a segment just 0-1, and a point none.
  for (int corner = iOther.Size == 3 ? 0 : 1; corner < iOther.Size; corner++) {
    const int before = (corner + 2) % 3, from = iOther.Size == 3 ? before : corner - 1;
    // Only sides with ends on different sides of the plane go on, so the divisor below cannot be
    // zero. Heights of 24 and -8 put the crossing at 24/32 = 0.75 of the side.
    if ((heights[from] < 0) == (heights[corner] < 0)) continue;
    const ZorMathPoint crossing =
        iOther.Corner[from] + (iOther.Corner[corner] - iOther.Corner[from]) * (heights[from] / (heights[from] - heights[corner]));
    if (plane.Covers(crossing)) keep(crossing, crossing);
  }
}

}  // namespace

ZorFacetGap ZorMeasureFacets(const ZorDistanceFacet& iFirst, const ZorDistanceFacet& iSecond) {
  ZorFacetGap nearest{ZordoubleMax, {}};
  const auto sides = [](const ZorDistanceFacet& facet) { return facet.Size == 3 ? 3 : 1; };
  // A point is treated as a segment from its corner to itself, which KeepSegments accepts.
  const auto end = [](const ZorDistanceFacet& facet, int side) { return facet.Size == 1 ? 0 : (side + 1) % 3; };
  for (int one = 0; one < sides(iFirst); one++)
    for (int other = 0; other < sides(iSecond); other++)
      KeepSegments(nearest, iFirst.Corner[one], iFirst.Corner[end(iFirst, one)], iSecond.Corner[other],
                   iSecond.Corner[end(iSecond, other)]);
  if (iSecond.Size == 3) KeepAbove(nearest, iFirst, iSecond, true);
  if (iFirst.Size == 3) KeepAbove(nearest, iSecond, iFirst, false);
  return nearest;
}
