/*
 * Steps from the middle of the chord to both sides, by the height of the right triangle on half
 * the chord with the radius as its long side.
 */
#include "build/ZorCircleTriRelations.h"

#include <cmath>

std::vector<ZorSurParam> ZorFindCircleCenters(const ZorSurParam& iFirst, const ZorSurParam& iSecond, double iRadius,
                                              double iTolerance) {
  const double u = iSecond.U - iFirst.U, v = iSecond.V - iFirst.V;
  const double chord = std::hypot(u, v);
  if (!(iRadius > 0) || chord < iTolerance || chord >= 2 * (iRadius + iTolerance)) return {};
  const ZorSurParam middle{iFirst.U + u / 2, iFirst.V + v / 2};
  // Points (0, 0) and (6, 0) with radius 5 give 2 * 8 = 16, so height is 4 / 6 and the centres are
  // (3, 4) and (3, -4).
  const double square = (iRadius - chord / 2) * (iRadius + chord / 2);
  if (square <= 0) return {middle};
  const double height = std::sqrt(square) / chord;
  return {{middle.U - v * height, middle.V + u * height}, {middle.U + v * height, middle.V - u * height}};
}
