/*
 * Bundles two curves into one edge curve once they are shown to run together. Run samples each
 * curve, measures how far it strays from the other, and gives up if the largest gap exceeds the
 * tolerance. Otherwise it works out whether the second runs along or against the first and appends
 * it with that sense. Limits and tolerance must be set before Run.
 */
#include "curves/ZorEdgeCurveComputation.h"

#include <algorithm>

#include "curves/ZorSpaceImage.h"
#include "geometry/ZorFootPoints.h"

ZorEdgeCurveComputation::ZorEdgeCurveComputation(ZorGeoFactory* iFactory, ZorCurve* iFirst, ZorCurve* iSecond)
    : _Factory(iFactory),
      _Curves{iFirst, iSecond},
      _Limits{iFirst->GetLimits(), iSecond->GetLimits()},
      _Tolerance(iFactory->GetResolution()) {}

void ZorEdgeCurveComputation::SetLimits(const ZorCrvLimits& iFirst, const ZorCrvLimits& iSecond) {
  _Limits[0] = iFirst;
  _Limits[1] = iSecond;
}

int ZorEdgeCurveComputation::Run() {
  constexpr int samples = 40;
  _Result = nullptr;
  _Gap = 0;
  const ZorMathInterval parts[] = {{_Limits[0].GetLow().GetValue(), _Limits[0].GetHigh().GetValue()},
                                   {_Limits[1].GetLow().GetValue(), _Limits[1].GetHigh().GetValue()}};
  // Each from the other: one may go on where the other ends.
  for (const int from : {0, 1}) {
    const ZorMathInterval& part = parts[from];
    // The search is confined to the other curve's limits, so a stretch that overshoots them counts
    // towards the gap.
    ZorCurveFeet feet(_Curves[1 - from], parts[1 - from], _Factory->GetResolution());
    for (int i = 0; i <= samples; i++)
      _Gap = std::max(_Gap, feet.FindNearest(_Curves[from]->EvalPoint(part.Low + (part.High - part.Low) * i / samples)).Distance);
  }
  if (!(_Gap <= _Tolerance)) return 1;

  // Equal ratios compare the curves despite different parameter ranges. The middle would not do:
  // it lies at 0.5 in either sense, while 0.3 falls near 0.7 on a reversed curve.
  const auto place = [&](int curve, double ratio) {
    return _Curves[curve]->EvalPoint(parts[curve].Low + ratio * (parts[curve].High - parts[curve].Low));
  };
  // A third of the way along tells the sense of closed curves too.
  const bool runsAlong = place(0, 0.3).DistanceTo(place(1, 0.3)) <= place(0, 0.3).DistanceTo(place(1, 0.7));
  ZorEdgeCurve* const first = ZorMakeEdgeCurve(_Factory, _Curves[0], _Limits[0]);
  // When the first curve already serves as the edge curve it must survive; only one made here is
  // temporary.
  const ZorTemporary<ZorEdgeCurve> made(first == _Curves[0] ? nullptr : first);
  ZorListVal<ZorEdgeCurveMember> members = first->GetMembers();
  members.Append({_Curves[1], _Limits[1], runsAlong ? short{1} : short{-1}});
  _Result = _Factory->CreateEdgeCurve(members, std::max(_Gap, _Factory->GetResolution()));
  return 0;
}

ZorEdgeCurveComputation* ZorCreateEdgeCurveComputation(ZorGeoFactory* iFactory, ZorSoftwareConfiguration*, ZorCurve* iFirst,
                                                       ZorCurve* iSecond) {
  return iFactory && iFirst && iSecond ? new ZorEdgeCurveComputation(iFactory, iFirst, iSecond) : nullptr;
}
