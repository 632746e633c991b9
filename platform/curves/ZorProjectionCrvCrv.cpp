/*
 * Follows the foot of the first curve's point along the second curve. Run looks for a start with a
 * foot, lets March go from there towards both limits of the first part, and joins the two lists
 * with the start between them, the first parameter rising. ComputeImages reads these pairs, so it
 * needs a successful Run before.
 */
#include "curves/ZorProjectionCrvCrv.h"

#include <algorithm>
#include <cmath>

static ZorMathInterval ToInterval(const ZorCrvLimits& iLimits) {
  return {iLimits.GetLow().GetValue(), iLimits.GetHigh().GetValue()};
}

ZorProjectionCrvCrv::ZorProjectionCrvCrv(ZorGeoFactory*, ZorSoftwareConfiguration*, ZorCurve* iFirst,
                                         const ZorCrvLimits& iFirstLimits, ZorCurve* iSecond, const ZorCrvLimits& iSecondLimits)
    : _First(iFirst), _Second(iSecond), _FirstPart(ToInterval(iFirstLimits)), _SecondPart(ToInterval(iSecondLimits)) {}

void ZorProjectionCrvCrv::SetInitParams(const ZorCrvParam& iFirst, const ZorCrvParam& iSecond) {
  _Start = {iFirst.GetValue(), iSecond.GetValue()};
}

void ZorProjectionCrvCrv::SetAreWireLimits(bool iLow, bool iHigh) {
  _IsWireEnd[0] = iLow;
  _IsWireEnd[1] = iHigh;
}

void ZorProjectionCrvCrv::GetDiagnostics(int& oLow, int& oHigh) const {
  oLow = _Diagnostics[0];
  oHigh = _Diagnostics[1];
}

// The foot of the first curve's point on the second one, below the second parameter.
bool ZorProjectionCrvCrv::FindFoot(Pair& ioPair) const {
  const ZorMathPoint point = _First->EvalPoint(ioPair.First);
  ioPair.Second = _Second->FindFootNear(point, std::clamp(ioPair.Second, _SecondPart.Low, _SecondPart.High), _SecondPart);
  const ZorCrvEvalLocal foot =
      _Second->Eval(_Second->CreateParam(ioPair.Second), ZorCrvEvalCommand::EvalPoint + ZorCrvEvalCommand::EvalFirstDerivative);
  // The search is confined to the second part, so its answer may be a limit that is no foot. It
  // counts as one when the point is within a tenth of the resolution of the curve's normal plane
  // there. The second parameter is changed either way, and March relies on that.
  const double along = (point - foot.Point) * foot.First;
  return std::abs(along) <= 0.1 * _Second->GetFactory()->GetResolution() * foot.First.Norm();
}

int ZorProjectionCrvCrv::Run() {
  _Pairs.Reset();
  _InitIndex = 0;
  _Diagnostics[0] = _Diagnostics[1] = Unknown;
  if (!_First || !_Second || !(_FirstPart.Low < _FirstPart.High) || !(_SecondPart.Low < _SecondPart.High)) return -1;

  // Beside a corner of the second wire points have no foot: the stretch begins where they have one again.
  constexpr int tries = 128;
  Pair start{std::clamp(_Start.First, _FirstPart.Low, _FirstPart.High), _Start.Second};
  bool isFound = FindFoot(start);
  // For i = 2, 3, 4, 5 this tries 1/128 of the range below the start, 1/128 above, 2/128 below,
  // 2/128 above.
  for (int i = 2; !isFound && i < 2 * tries; i++) {
    const double first = _Start.First + (i % 2 ? 1 : -1) * (i / 2) * (_FirstPart.High - _FirstPart.Low) / tries;
    if (first < _FirstPart.Low || first > _FirstPart.High) continue;
    start = {first, _Start.Second};
    isFound = FindFoot(start);
  }
  if (!isFound) return 0;

  std::vector<Pair> before, after;
  _Diagnostics[0] = March(start, -1, before);
  _Diagnostics[1] = March(start, 1, after);
  // March goes outwards, so the list below the start is falling; its length becomes the start's
  // index.
  std::ranges::reverse(before);
  _InitIndex = static_cast<int>(before.size());
  before.push_back(start);
  before.insert(before.end(), after.begin(), after.end());
  const double extent = _First->EvalPoint(before.front().First).DistanceTo(_First->EvalPoint(before.back().First));
  // A closed first curve can bring the two ends together, so three or more pairs count in spite of
  // that.
  if (before.size() < 3 && extent <= _First->GetFactory()->GetResolution()) return 0;
  for (const Pair& pair : before) {
    const double both[] = {pair.First, pair.Second};
    _Pairs.AddPoint(both);
  }
  return _Pairs.GetNumberOfPoints();
}

ZorProjectionCrvCrv::Diagnostic ZorProjectionCrvCrv::March(const Pair& iStart, int iSense, std::vector<Pair>& oPairs) const {
  const double limit = iSense > 0 ? _FirstPart.High : _FirstPart.Low, range = _FirstPart.High - _FirstPart.Low;
  const double longest = range / 32, shortest = 1e-7 * range;
  Pair at = iStart;
  double step = longest;
  while ((limit - at.First) * iSense > shortest * 1e-3) {
    const double length = std::min(step, (limit - at.First) * iSense);
    // How fast the foot goes along.
    const ZorCrvEvalLocal first = _First->Eval(_First->CreateParam(at.First), ZorCrvEvalCommand::EvalUpToSecondDerivative);
    const ZorCrvEvalLocal second = _Second->Eval(_Second->CreateParam(at.Second), ZorCrvEvalCommand::EvalUpToSecondDerivative);
    // From the derivative of the foot's condition, (first - second) * tangent = 0. A point halfway
    // between a circle's centre and its rim gives half the squared speed, so the foot goes twice
    // as fast as a point moving along the tangent.
    const double bend = second.First * second.First - (first.Point - second.Point) * second.Second;
    if (!(bend > 1e-9 * second.First.SquareNorm())) return Unknown;  // the centre of the second curve's bend
    const double way = iSense * length * (first.First * second.First) / bend;

    Pair next{length < step ? limit : at.First + iSense * length, at.Second + way};
    if (FindFoot(next)) {
      const double predicted = std::clamp(at.Second + way, _SecondPart.Low, _SecondPart.High);
      // A foot far from the forecast may belong to another part of the second curve. For a
      // forecast move of 0.4 it has to come within about 0.1, or the step is cut to a quarter.
      const double tolerance = 0.25 * std::abs(way) + 1e-9 * (_SecondPart.High - _SecondPart.Low);
      if (std::abs(next.Second - predicted) <= tolerance || length <= shortest) {
        oPairs.push_back(next);
        at = next;
        step = std::min(longest, 2 * step);
        continue;
      }
    } else if (const bool isHigh = way > 0; isHigh ? next.Second >= _SecondPart.High : next.Second <= _SecondPart.Low) {
      // The second curve ends before: up to the point whose foot is that end.
      const double end = isHigh ? _SecondPart.High : _SecondPart.Low;
      const ZorCrvEvalLocal last =
          _Second->Eval(_Second->CreateParam(end), ZorCrvEvalCommand::EvalPoint + ZorCrvEvalCommand::EvalFirstDerivative);
      const auto isBeyond = [&](double param) { return ((_First->EvalPoint(param) - last.Point) * last.First > 0) == isHigh; };
      // Bisection wants a point on either side of the end's normal plane; without one a shorter
      // step is tried first, down to the shortest. Low stays on the near side, even when the march
      // goes down and low is the greater number.
      if (isBeyond(next.First) || length <= shortest) {
        double low = at.First, high = next.First;
        for (int i = 0; i < 60; i++) {
          const double middle = (low + high) / 2;
          (isBeyond(middle) ? high : low) = middle;
        }
        // Left out when it would repeat the last pair.
        if (std::abs(low - at.First) > shortest * 1e-3) oPairs.push_back({low, end});
        return _IsWireEnd[isHigh ? 1 : 0] ? SecondLeavesWire : SecondEnds;
      }
    }
    if (length <= shortest) return Unknown;
    step = length / 4;
  }
  return FirstEnds;
}

int ZorProjectionCrvCrv::ComputeImages(const ZorMathSetOfPointsND& iParameters, ZorMathSetOfPointsND& oImages) const {
  oImages.Reset();
  const int count = _Pairs.GetNumberOfPoints();
  if (count < 2) return -1;
  // The place moves both ways, so the parameters may come in any order, though sorted ones need
  // fewer steps.
  int place = 1;
  for (int i = 0; i < iParameters.GetNumberOfPoints(); i++) {
    const double param = std::clamp(*iParameters.GetPoint(i), _Pairs.GetPoint(0)[0], _Pairs.GetPoint(count - 1)[0]);
    while (place > 1 && _Pairs.GetPoint(place - 1)[0] > param) place--;
    while (place + 1 < count && _Pairs.GetPoint(place)[0] < param) place++;
    const double* const low = _Pairs.GetPoint(place - 1);
    const double* const high = _Pairs.GetPoint(place);
    const double ratio = high[0] > low[0] ? (param - low[0]) / (high[0] - low[0]) : 0;
    // Between the pairs (0, 10) and (1, 14) a parameter of 0.25 starts the search at 11. If there
    // is no foot, what the search has found is taken all the same.
    Pair pair{param, std::lerp(low[1], high[1], ratio)};
    FindFoot(pair);
    oImages.AddPoint(&pair.Second);
  }
  return 0;
}
