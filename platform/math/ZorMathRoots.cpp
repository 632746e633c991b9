#include "math/ZorMathRoots.h"

#include <algorithm>
#include <cmath>
#include <limits>

namespace {

using Function = std::function<double(double)>;

struct Sample {
  double Param;
  double Value;
};

bool IsCrossing(const Sample& iFirst, const Sample& iSecond) {
  return (iFirst.Value < 0 && iSecond.Value > 0) || (iFirst.Value > 0 && iSecond.Value < 0);
}

bool IsNearer(const Sample& iFirst, const Sample& iSecond) { return std::abs(iFirst.Value) < std::abs(iSecond.Value); }

// Chandrupatla's form of Brent's method: inverse quadratic steps where they are safe, halving elsewhere. The samples lie on
// either side of zero, and so do `newest` and `opposite` all along; `previous` is the end that was given up last.
Sample Refine(const Function& iFunction, const Sample& iFirst, const Sample& iSecond, double iParamTolerance) {
  Sample newest = iFirst, opposite = iSecond;
  double step = 0.5;
  for (int round = 0; round < 200; round++) {
    const double param = newest.Param + step * (opposite.Param - newest.Param);
    const Sample next{param, iFunction(param)};
    Sample previous = newest;
    if (IsCrossing(next, newest)) {
      previous = opposite;
      opposite = newest;
    }
    newest = next;
    const Sample& best = IsNearer(newest, opposite) ? newest : opposite;
    const double tolerance = 2 * std::numeric_limits<double>::epsilon() * std::abs(best.Param) + iParamTolerance / 2;
    const double width = std::abs(opposite.Param - newest.Param);
    if (best.Value == 0 || width <= 2 * tolerance || width == 0) return best;

    const double place = (newest.Param - opposite.Param) / (previous.Param - opposite.Param);
    const double height = (newest.Value - opposite.Value) / (previous.Value - opposite.Value);
    step = 0.5;
    if (height * height < place && (1 - height) * (1 - height) < 1 - place)
      step = newest.Value / (opposite.Value - newest.Value) * previous.Value / (opposite.Value - previous.Value) +
             (previous.Param - newest.Param) / (opposite.Param - newest.Param) * newest.Value / (previous.Value - newest.Value) *
                 opposite.Value / (previous.Value - opposite.Value);
    step = std::clamp(step, tolerance / width, 1 - tolerance / width);
  }
  return IsNearer(newest, opposite) ? newest : opposite;
}

// Where the function, of one sign at both ends, comes nearest to zero; or a place beyond zero, as soon as one is met.
Sample FindTurn(const Function& iFunction, double iLow, double iHigh, const Sample& iInside) {
  const double golden = (std::sqrt(5.0) - 1) / 2;
  const auto sample = [&](double param) { return Sample{param, iFunction(param)}; };
  Sample left = sample(iHigh - golden * (iHigh - iLow)), right = sample(iLow + golden * (iHigh - iLow));
  for (int round = 0; round < 45; round++) {
    if (IsCrossing(left, iInside)) return left;
    if (IsCrossing(right, iInside)) return right;
    if (IsNearer(left, right)) {
      iHigh = right.Param;
      right = left;
      left = sample(iHigh - golden * (iHigh - iLow));
    } else {
      iLow = left.Param;
      left = right;
      right = sample(iLow + golden * (iHigh - iLow));
    }
  }
  return std::min({iInside, left, right}, IsNearer);
}

}  // namespace

std::vector<double> ZorMathFindRoots(const std::function<double(double)>& iFunction, const ZorMathInterval& iInterval,
                                     const ZorMathRootOptions& iOptions) {
  const int steps = std::max(iOptions.Steps, 1);
  std::vector<Sample> samples;
  double largest = 0;
  for (int index = 0; index <= steps; index++) {
    const double param = index == steps ? iInterval.High : iInterval.Low + (iInterval.High - iInterval.Low) * index / steps;
    samples.push_back({param, iFunction(param)});
    if (std::isfinite(samples.back().Value)) largest = std::max(largest, std::abs(samples.back().Value));
  }
  const double paramTolerance = std::max(iOptions.ParamTolerance, 1e-15 * std::abs(iInterval.High - iInterval.Low));
  const double valueTolerance = std::max(iOptions.ValueTolerance, 1e-14 * largest);

  std::vector<double> roots;
  const auto addCrossing = [&](const Sample& first, const Sample& second) {
    const Sample root = Refine(iFunction, first, second, paramTolerance);
    // At a pole the function changes sign too, but grows.
    if (!IsNearer(first, root) || !IsNearer(second, root)) roots.push_back(root.Param);
  };
  for (std::size_t index = 0; index < samples.size(); index++) {
    const Sample& here = samples[index];
    const Sample& before = samples[index == 0 ? 0 : index - 1];
    const Sample& after = samples[std::min(index + 1, samples.size() - 1)];
    if (here.Value == 0) {
      const bool isInside = index > 0 && index + 1 < samples.size() && before.Value == 0 && after.Value == 0;
      if (!isInside) roots.push_back(here.Param);
      continue;
    }
    // One sign on both sides and nearest to zero here, or as near as at the next sample: it may touch zero, or pass it twice.
    const bool isTurning = !IsCrossing(before, here) && !IsCrossing(here, after) && before.Value != 0 && after.Value != 0 &&
                           (index == 0 || IsNearer(here, before)) && !IsNearer(after, here);
    if (isTurning) {
      const Sample turn = FindTurn(iFunction, before.Param, after.Param, here);
      if (IsCrossing(turn, here)) {
        addCrossing(before, turn);
        addCrossing(turn, after);
      } else if (std::abs(turn.Value) <= valueTolerance) {
        roots.push_back(turn.Param);
      }
    }
    if (IsCrossing(here, after)) addCrossing(here, after);
  }
  std::sort(roots.begin(), roots.end());
  roots.erase(std::unique(roots.begin(), roots.end()), roots.end());
  return roots;
}
