#include "search/ZorSameTangentPoints.h"

#include <algorithm>

#include "math/ZorMathPlane.h"
#include "math/ZorMathRoots.h"
#include "system/ZorError.h"

// Sine below which a tangent counts as parallel to the direction.
static constexpr double ParallelSine = 1e-7;
static constexpr int StepsPerStretch = 256;

std::vector<ZorCrvParam> ZorFindSameTangentPoints(const ZorCurve* iCurve, const ZorCrvLimits& iLimits,
                                                  const ZorMathDirection& iDirection) {
  const double low = iLimits.GetLow().GetValue(), high = iLimits.GetHigh().GetValue();
  // The tangent leaves the direction towards two sides; it is parallel where it leaves it towards neither.
  const ZorMathPlane across(ZorMathPoint(), iDirection);
  const auto tangentAt = [&](double value) -> ZorMathDirection {
    return iCurve->Eval(iCurve->CreateParam(value), ZorCrvEvalCommand::EvalFirstDerivative).First;
  };
  const auto sineAt = [&](double value) { return (tangentAt(value) ^ iDirection).Norm(); };

  const ZorMathDirection sides[] = {across.GetFirstDirection(), across.GetSecondDirection()};
  double largest[2] = {0, 0};
  for (int step = 0; step <= StepsPerStretch; step++) {
    const ZorMathDirection tangent = tangentAt(low + (high - low) * step / StepsPerStretch);
    for (int side = 0; side < 2; side++) largest[side] = std::max(largest[side], std::abs(tangent * sides[side]));
  }
  if (largest[0] <= ParallelSine && largest[1] <= ParallelSine)
    (new ZorGeoOpeInputError(0x20005u, "GeoOpeSameTangentEverywhere", "ZorGeometricOperators"))->Throw();

  // The side towards which the curve turns away most has the best conditioned roots; the other one decides whether they hold.
  const ZorMathDirection& side = largest[0] >= largest[1] ? sides[0] : sides[1];
  ZorMathRootOptions options;
  options.Steps = StepsPerStretch;
  options.ValueTolerance = ParallelSine;
  std::vector<ZorCrvParam> found;
  for (const double root : ZorMathFindRoots([&](double value) { return tangentAt(value) * side; }, {low, high}, options))
    if (sineAt(root) <= 10 * ParallelSine) found.push_back(iCurve->CreateParam(root));
  return found;
}
