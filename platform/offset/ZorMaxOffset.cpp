/*
 * Measures how far a surface can be offset to either side before it folds, from its highest
 * curvature towards that side: a radius of 5 folds at an offset of 5. FindHighest searches for the
 * place that bends most, and MakeThreshold turns the curvature there into an offset. Run must come
 * before CheckOffset, which answers 0 while the thresholds are still unknown. RunWithGuidePCurve
 * searches along a curve alone and leaves the kept thresholds as they are.
 */
#include "offset/ZorMaxOffset.h"

#include <algorithm>
#include <cmath>
#include <functional>

#include "system/ZorError.h"
#include "system/ZorNamedErrors.h"

namespace {

constexpr double LeastCurvature = 1e-9;  // per mm; what bends less counts as flat
constexpr int SurfaceSamples = 12, CurveSamples = 48, Refinements = 24;

// The largest normal curvature towards the side of the normal, for -1 towards the other one. Not a number where there is no
// normal.
double FindCurvature(const ZorSurface& iSurface, const ZorSurParam& iPlace, int iSide) {
  ZorSurEvalLocal at;
  if (!iSurface.Eval(iPlace, ZorSurEvalCommand::First | ZorSurEvalCommand::Second | ZorSurEvalCommand::Normal, at))
    return std::nan("");
  // With e, f and g for the lengths on the surface and l, m and n for its bending, mean and gauss
  // become the mean and the product of the two principal curvatures.
  const double e = at.U * at.U, f = at.U * at.V, g = at.V * at.V, determinant = e * g - f * f;
  const double l = at.UU * at.Normal * iSide, m = at.UV * at.Normal * iSide, n = at.VV * at.Normal * iSide;
  const double mean = (e * n - 2 * f * m + g * l) / (2 * determinant), gauss = (l * n - m * m) / determinant;
  // The larger of the two. On a ball they are equal, and rounding could make the number under the
  // root negative.
  return mean + std::sqrt(std::max(0., mean * mean - gauss));
}

// A coarse search over the unit square (or line), then ever smaller steps round the best place.
struct Place {
  double U = 0, V = 0, Value = -1e300;
};
Place FindHighest(int iCountU, int iCountV, const std::function<double(double, double)>& iValue) {
  Place best;
  const auto test = [&](double iU, double iV) {
    const double value = iValue(std::clamp(iU, 0., 1.), std::clamp(iV, 0., 1.));
    // Put this way round, the test turns down a value that is not a number as well.
    if (!(value > best.Value)) return false;
    best = {std::clamp(iU, 0., 1.), std::clamp(iV, 0., 1.), value};
    return true;
  };
  for (int i = 0; i <= iCountU; i++)
    for (int j = 0; j <= iCountV; j++) test(static_cast<double>(i) / iCountU, iCountV > 0 ? static_cast<double>(j) / iCountV : 0);
  double stepU = 0.5 / iCountU, stepV = iCountV > 0 ? 0.5 / iCountV : 0;
  for (int round = 0; round < Refinements; round++) {
    // The neighbours are tried round one fixed place, even if best changes meanwhile. The steps
    // are halved only when none of them is better.
    const Place from = best;
    bool hasMoved = false;
    for (const double sign : {-1., 1.}) {
      hasMoved = test(from.U + sign * stepU, from.V) || hasMoved;
      if (stepV > 0) hasMoved = test(from.U, from.V + sign * stepV) || hasMoved;
    }
    if (!hasMoved) {
      stepU /= 2;
      stepV /= 2;
    }
  }
  return best;
}

ZorMaxOffset::Threshold MakeThreshold(double iCurvature, int iSide, const ZorSurParam& iPlace) {
  // Still at the starting value: no place had a normal, so the kind stays Unknown.
  if (std::isnan(iCurvature) || iCurvature <= -1e300) return {};
  if (iCurvature < LeastCurvature) return {ZorMaxOffset::None, 0, iPlace};
  // For side -1 a curvature of 0.2 gives -5.
  return {ZorMaxOffset::Finite, iSide / iCurvature, iPlace};
}

}  // namespace

int ZorMaxOffset::Run() {
  if (!_Surface) ZorRaise(ZorErrors::TopOpInNull);
  const ZorSurLimits box = _Box.IsEmpty() ? _Surface->GetLimits() : _Box;
  for (const int side : {1, -1}) {
    const Place highest = FindHighest(SurfaceSamples, SurfaceSamples,
                                      [&](double iU, double iV) { return FindCurvature(*_Surface, box.GetParam(iU, iV), side); });
    (side == 1 ? _Positive : _Negative) = MakeThreshold(highest.Value, side, box.GetParam(highest.U, highest.V));
  }
  return 0;
}

int ZorMaxOffset::CheckOffset(double iOffset) const {
  // An offset of 0 is held against the negative threshold. One that just equals its threshold
  // won't do.
  const Threshold& threshold = iOffset > 0 ? _Positive : _Negative;
  return threshold.Kind == None || (threshold.Kind == Finite && std::abs(iOffset) < std::abs(threshold.Offset));
}

void ZorMaxOffset::RunWithGuidePCurve(const ZorPCurve* iCurve, const ZorCrvLimits& iRange, int iSide, Type& oPositiveType,
                                      Type& oNegativeType, double& oPositive, double& oNegative) const {
  if (!iCurve || !_Surface) ZorRaise(ZorErrors::TopOpInNull);
  // Any side but 2 counts as 1, and only the results of the side asked for are written.
  const int side = iSide == 2 ? 1 : -1;
  const auto placeAt = [&](double iRatio) {
    ZorCrvParam param;
    param.SetParam(iRatio, iRange);
    return iCurve->EvalSurParam(param);
  };
  const Place highest =
      FindHighest(CurveSamples, 0, [&](double iRatio, double) { return FindCurvature(*_Surface, placeAt(iRatio), side); });
  const Threshold threshold = MakeThreshold(highest.Value, side, placeAt(highest.U));
  (side == 1 ? oPositiveType : oNegativeType) = threshold.Kind;
  (side == 1 ? oPositive : oNegative) = threshold.Offset;
}
