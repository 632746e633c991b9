/*
 * Turns a function of one variable into a list of points dense enough to follow its bends. Sample
 * cuts the interval into equal stretches, and Sampler halves each one until its middle lies near
 * enough to the chord or the steps get too small. Points and parameters are added in pairs, in
 * rising order. A stretch adds its end but not its start, so the very first point goes in before
 * the loop.
 */
#include "curves/ZorMathVectorialFunctionX.h"

#include <cmath>

#include "system/ZorError.h"

namespace {

using Value = std::vector<double>;

struct Sampler {
  const ZorMathVectorialFunctionX& Function;
  const ZorMathAttrRepartition& Steps;
  ZorMathSetOfPointsND& Points;
  ZorMathSetOfPointsND& Parameters;

  Value Eval(double iParam) const {
    Value value(static_cast<std::size_t>(Function.GetDimension()));
    Function.Eval(iParam, value.data());
    return value;
  }
  void Add(double iParam, const Value& iValue) const {
    Points.AddPoint(iValue.data());
    Parameters.AddPoint(&iParam);
  }
  // How far the point lies from the middle of the chord.
  static double GetSag(const Value& iFrom, const Value& iMiddle, const Value& iTo) {
    double square = 0;
    for (std::size_t i = 0; i < iMiddle.size(); i++) {
      const double offset = iMiddle[i] - (iFrom[i] + iTo[i]) / 2;
      square += offset * offset;
    }
    return std::sqrt(square);
  }
  // Adds what lies between the two, and the second one.
  void Divide(double iFrom, const Value& iFirst, double iTo, const Value& iLast) const {
    const double middle = (iFrom + iTo) / 2;
    // The comparisons with the middle end the recursion where no number lies between the two.
    // Without given steps, on a length of 10, a stretch of 1 is halved at most 6 times, to 0.0156,
    // as the next half would be below 0.01.
    if ((iTo - iFrom) / 2 >= Steps.SmallestStep && middle > iFrom && middle < iTo) {
      const Value value = Eval(middle);
      if (GetSag(iFirst, value, iLast) > Steps.Chord) {
        Divide(iFrom, iFirst, middle, value);
        Divide(middle, value, iTo, iLast);
        return;
      }
    }
    Add(iTo, iLast);
  }
};

}  // namespace

void ZorMathVectorialFunctionX::EvalFirstDeriv(double, double*) const {
  ZorRaiseNotImplemented("ZorMathVectorialFunctionX::EvalFirstDeriv");
}

int ZorMathVectorialFunctionX::Sample(const ZorMathInterval& iInterval, const ZorMathAttrRepartition* iSteps,
                                      ZorMathSetOfPointsND& ioPoints, ZorMathSetOfPointsND& ioParameters) const {
  const double length = iInterval.High - iInterval.Low;
  const ZorMathAttrRepartition steps = iSteps ? *iSteps : ZorMathAttrRepartition{0.1, length / 1000, length / 10};
  constexpr double mostSteps = 1e6;
  // Negated as a whole so that NaN is refused too. The limit of a million also keeps the count
  // below within an int.
  if (!(length > 0 && steps.SmallestStep > 0 && steps.LargestStep > 0 && steps.Chord > 0 &&
        length / steps.SmallestStep < mostSteps && length / steps.LargestStep < mostSteps))
    return 1;
  const Sampler sampler{*this, steps, ioPoints, ioParameters};
  // A ratio of 10.000000000000002 gives 10 stretches, not 11.
  const int count = std::max(1, static_cast<int>(std::ceil(length / steps.LargestStep * (1 - 1e-12))));
  double from = iInterval.Low;
  Value first = sampler.Eval(from);
  sampler.Add(from, first);
  for (int i = 1; i <= count; i++) {
    const double to = i == count ? iInterval.High : iInterval.Low + length * i / count;
    Value last = sampler.Eval(to);
    sampler.Divide(from, first, to, last);
    from = to;
    first = std::move(last);
  }
  return 0;
}
