/*
 * Looks for sides of a surface's limits that shrink to a point and draws the limits back from
 * them. Each side is measured as a line; it is a pole if it is no longer than the tolerance while
 * the line halfway across is longer. Bisection then finds where that side may lie. The apex of a
 * cone comes last, as it is compared with the sides already moved.
 */
#include "geometry/ZorPointedSurface.h"

#include <array>
#include <cmath>

namespace {

// A line of constant u or v, between the limits of the other parameter.
double MeasureLine(const ZorSurface* iSurface, const ZorSurLimits& iLimits, bool iIsConstantU, double iParam) {
  // Chords between nine points: the two ends alone would give 0 for a closed circle, eight chords
  // give about 97% of it.
  constexpr int Steps = 8;
  double length = 0;
  ZorMathPoint last;
  for (int i = 0; i <= Steps; i++) {
    ZorSurParam place = iLimits.GetParam(static_cast<double>(i) / Steps, static_cast<double>(i) / Steps);
    (iIsConstantU ? place.U : place.V) = iParam;
    const ZorMathPoint point = iSurface->EvalPoint(place);
    if (i > 0) length += (point - last).Norm();
    last = point;
  }
  return length;
}

}  // namespace

bool ZorIsPointedSurface(ZorSoftwareConfiguration*, const ZorSurface* iSurface, ZorSurLimits& ioLimits, double iTolerance,
                         ZorSurParam* oPoles, int* oCount, int* oSides) {
  const ZorSurLimits limits = ioLimits;
  std::array<double, 4> sides{limits.GetLow().U, limits.GetLow().V, limits.GetHigh().U, limits.GetHigh().V};
  const std::array<double, 4> ends = sides;
  int count = 0;
  const auto addPole = [&](int iSide, double iParam) {
    if (count == 2) return;
    const bool isConstantU = iSide % 2 == 1;
    if (oPoles) oPoles[count] = isConstantU ? ZorSurParam{iParam, limits.GetLow().V} : ZorSurParam{limits.GetLow().U, iParam};
    if (oSides) oSides[count] = iSide;
    count++;
  };
  // From a pole towards a side that is long enough.
  const auto leavePole = [&](bool iIsConstantU, double iPole, double iTowards) {
    // The answer is the far end of the bracket, so a line measured there is longer than the
    // tolerance; 60 halvings use up the digits of a double.
    double pole = iPole, away = iTowards;
    for (int step = 0; step < 60; step++) {
      const double middle = (pole + away) / 2;
      (MeasureLine(iSurface, limits, iIsConstantU, middle) > iTolerance ? away : pole) = middle;
    }
    return away;
  };

  for (int side = 1; side <= 4; side++) {
    const bool isConstantU = side % 2 == 1;
    const auto at = static_cast<std::size_t>(side - 1);
    const double end = ends[at], opposite = ends[(at + 2) % 4], middle = (end + opposite) / 2;
    // A surface that is short halfway too is merely narrow there and has no pole.
    if (MeasureLine(iSurface, limits, isConstantU, end) > iTolerance ||
        MeasureLine(iSurface, limits, isConstantU, middle) <= iTolerance)
      continue;
    addPole(side, end);
    sides[at] = leavePole(isConstantU, end, middle);
  }
  if (const auto* const quadric = dynamic_cast<const ZorQuadric*>(iSurface); quadric && quadric->GetHalfAngle() != 0) {
    // The radius at v is radius + v * sin(half angle), which is 0 here: 10 and 30 degrees give
    // -20.
    const double apex = -quadric->GetRadius() / std::sin(quadric->GetHalfAngle()) * iSurface->GetScaleV();
    if (apex > sides[1] && apex < sides[3]) {
      addPole(2, apex);
      const bool isUpperKept = sides[3] - apex > apex - sides[1];
      sides[isUpperKept ? 1 : 3] = leavePole(false, apex, sides[isUpperKept ? 3 : 1]);
    }
  }
  if (oCount) *oCount = count;
  if (count > 0) ioLimits = ZorSurLimits({sides[0], sides[1]}, {sides[2], sides[3]});
  return count > 0;
}
