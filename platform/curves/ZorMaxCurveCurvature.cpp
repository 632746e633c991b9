/*
 * Measures the curvature at 401 evenly spaced parameters, then narrows the stretch around the
 * greatest by dropping a third of it at a time. On a tie the earlier place stays, so a line gives
 * 0 at the low limit.
 */
#include "curves/ZorMaxCurveCurvature.h"

#include <algorithm>

ZorMaxCurveCurvature ZorFindMaxCurveCurvature(const ZorCurve* iCurve, const ZorCrvLimits& iLimits) {
  constexpr int samples = 400;
  const double low = iLimits.GetLow().GetValue(), high = iLimits.GetHigh().GetValue(), step = (high - low) / samples;
  const auto measure = [&](double param) {
    const ZorCrvEvalLocal place = iCurve->Eval(iCurve->CreateParam(param), ZorCrvEvalCommand::EvalUpToSecondDerivative);
    const double speed = place.First.Norm();
    // A vanishing first derivative would divide by 0, so such a place counts as unbent.
    const double curvature = speed > 0 ? (place.First ^ place.Second).Norm() / (speed * speed * speed) : 0;
    return curvature > 1e-10 ? curvature : 0;  // a line but for rounding
  };
  ZorMaxCurveCurvature most{measure(low), iLimits.GetLow()};
  for (int i = 1; i <= samples; i++)
    if (const double curvature = measure(low + i * step); curvature > most.Curvature)
      most = {curvature, iCurve->CreateParam(low + i * step)};
  // Between the samples on both sides it has one summit.
  double from = std::max(low, most.Param.GetValue() - step), to = std::min(high, most.Param.GetValue() + step);
  // Each round keeps two thirds, so 40 rounds leave about 1e-7 of the stretch.
  for (int i = 0; i < 40; i++) {
    const double third = (to - from) / 3;
    const bool rises = measure(from + third) < measure(to - third);
    (rises ? from : to) += rises ? third : -third;
  }
  if (const double curvature = measure((from + to) / 2); curvature > most.Curvature)
    most = {curvature, iCurve->CreateParam((from + to) / 2)};
  return most;
}
