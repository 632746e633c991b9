/*
 * Keeps a bundle of curves that follow one edge and converts parameters between them. The first
 * curve is the reference: its limits, points and parameters are those of the edge curve. AddMember
 * settles once for each later curve how its parameters follow from the reference's. Convert relies
 * on that through FromMember and ToMember: it goes up to the reference's parameters and from there
 * down to the target's. Members that are edge curves themselves are entered recursively. The
 * iterator at the end walks a list of members, or of the leaves below them, that the first Next
 * collects.
 */
#include "geometry/ZorEdgeCurve.h"

#include <algorithm>
#include <array>
#include <cmath>

#include "geometry/ZorFootPoints.h"
#include "geometry/ZorGeoFactory.h"
#include "system/ZorNamedErrors.h"

ZorImplementClass(ZorEdgeCurve, 1, ZorCurve, "QelGeom");

ZorEdgeCurve::ZorEdgeCurve(ZorGeoFactory* iFactory, const ZorListVal<ZorEdgeCurveMember>& iMembers, double iTolerance)
    : ZorCurve(iFactory, {}, {}), _Tolerance(std::max(iTolerance, iFactory->GetResolution())) {
  const short turn = iMembers[1].Orientation;
  for (ZorEdgeCurveMember member : iMembers) {
    // With turn -1 the senses -1, 1 become 1, -1, so the reference itself has sense 1 and Eval can
    // hand on its derivatives unturned.
    member.Orientation = static_cast<short>(member.Orientation * turn);
    AddMember(member);
  }
}
ZorEdgeCurve::~ZorEdgeCurve() = default;

// From one interval to another one by proportion, in the same or the opposite sense.
static double MapByProportion(double iValue, const ZorMathInterval& iFrom, const ZorMathInterval& iTo, short iOrientation) {
  // An interval without length gives factor 0, hence an end of the target instead of a division by
  // zero. Otherwise 2.5 in [0, 10] goes to 125 in [100, 200], or to 175 in the opposite sense.
  // Swapping the intervals with the same orientation leads back: 175 gives 10 - 0.1 * 75 = 2.5.
  const double factor = iFrom.High > iFrom.Low ? (iTo.High - iTo.Low) / (iFrom.High - iFrom.Low) : 0;
  return iOrientation == 1 ? iTo.Low + factor * (iValue - iFrom.Low) : iTo.High - factor * (iValue - iFrom.Low);
}

ZorEdgeCurve::Relation ZorEdgeCurve::FindRelation(const Member& iMember) const {
  const ZorMathInterval& whole = _Members.front().Limits;
  // Both lie within the tolerance of the edge, maybe on either side.
  const auto runsWith = [&](const ZorMathInterval& part, const auto& partnerOf) {
    // Both ends and two uneven places between them are compared; a single miss rules the relation
    // out.
    constexpr double ratios[] = {0, 0.29, 0.63, 1};
    return std::ranges::all_of(ratios, [&](double ratio) {
      const double value = part.Low + ratio * (part.High - part.Low);
      return iMember.Curve->EvalPoint(partnerOf(value)).DistanceTo(EvalPoint(value)) <= 2 * _Tolerance;
    });
  };
  // A member may run along a part alone, that of one edge.
  const ZorMathInterval common{std::max(whole.Low, iMember.Limits.Low), std::min(whole.High, iMember.Limits.High)};
  // Equal parameters are tried first and only on the common stretch. For a whole of [0, 10] and a
  // member on [4, 20] that is [4, 10], probed at 4, 5.74, 7.78 and 10. Proportion would wrongly
  // stretch such a member over the whole.
  if (iMember.Orientation == 1 && common.Low < common.High && runsWith(common, [](double value) { return value; }))
    return Relation::Same;
  const auto inProportion = [&](double value) { return MapByProportion(value, whole, iMember.Limits, iMember.Orientation); };
  return runsWith(whole, inProportion) ? Relation::Proportional : Relation::Free;
}

void ZorEdgeCurve::AddMember(const ZorEdgeCurveMember& iMember) {
  const ZorCrvLimits limits = iMember.Limits.IsEmpty() ? iMember.Curve->GetLimits() : iMember.Limits;
  Member member{iMember.Curve, {limits.GetLow().GetValue(), limits.GetHigh().GetValue()}, iMember.Orientation, Relation::Same};
  // The first member becomes the reference and gives the edge curve its limits. It can't go
  // through FindRelation, which compares with the front member and so needs one to be there.
  if (_Members.empty())
    _Limits = member.Limits;
  else
    member.Parameters = FindRelation(member);
  _Members.push_back(std::move(member));
}

void ZorEdgeCurve::ReplaceMember(const ZorCurve* iOld, const ZorEdgeCurveMember& iNew) {
  const auto old = std::ranges::find_if(_Members, [&](const Member& member) { return member.Curve == iOld; });
  if (old == _Members.begin()) ZorRaise(ZorErrors::TopOpIntInvalidInput);
  // Taken as an index before the erase, which invalidates the iterator.
  const auto place = old - _Members.begin();
  const bool isThere = old != _Members.end();
  // AddMember appends, so the new one is rotated back afterwards: R, A, B with A replaced by N
  // goes through R, B and R, B, N to R, N, B.
  if (isThere) _Members.erase(old);
  AddMember(iNew);
  // In the old one's place: of two on one surface the first one is that of the left side.
  if (isThere) std::rotate(_Members.begin() + place, _Members.end() - 1, _Members.end());
}

void ZorEdgeCurve::RemovePCurves(const ZorSurface* iSurface) {
  const auto isObsolete = [&](const Member& member) {
    const auto* const pCurve = dynamic_cast<const ZorPCurve*>(member.Curve.Get());
    return pCurve && pCurve->GetSurface() == iSurface;
  };
  // The search starts behind the reference, which therefore stays even when it is a p-curve on
  // that surface.
  _Members.erase(std::remove_if(_Members.begin() + 1, _Members.end(), isObsolete), _Members.end());
}

ZorCurve* ZorEdgeCurve::GetReferenceCurve() const { return _Members.front().Curve; }

ZorListVal<ZorEdgeCurveMember> ZorEdgeCurve::GetMembers() const {
  ZorListVal<ZorEdgeCurveMember> members;
  for (const Member& member : _Members) {
    // Limits are in the member's own parameters, while the orientation is the one already turned
    // against the edge curve.
    const ZorCrvLimits limits(member.Curve->CreateParam(member.Limits.Low), member.Curve->CreateParam(member.Limits.High), 0);
    members.Append({member.Curve, limits, member.Orientation});
  }
  return members;
}

const ZorEdgeCurve::Member* ZorEdgeCurve::FindMember(const ZorCurve* iCurve) const {
  for (const Member& member : _Members)
    if (member.Curve == iCurve) return &member;
  // Only when no direct member matches are the nested ones searched. The result is then the edge
  // curve that holds the curve, so callers compare its Curve with what they asked for; if they
  // differ, the cast to ZorEdgeCurve holds.
  for (const Member& member : _Members)
    if (const auto* const nested = dynamic_cast<const ZorEdgeCurve*>(member.Curve.Get()))
      if (nested->FindMember(iCurve)) return &member;
  return nullptr;
}

short ZorEdgeCurve::GetOrientation(const ZorCurve* iCurve) const {
  const Member* const member = FindMember(iCurve);
  if (!member || member->Curve == iCurve) return member ? member->Orientation : short{0};
  // Senses multiply on the way down: -1 within a nested curve that is itself -1 gives 1.
  return static_cast<short>(member->Orientation * static_cast<const ZorEdgeCurve*>(member->Curve.Get())->GetOrientation(iCurve));
}

ZorPCurve* ZorEdgeCurve::GetPCurve(const ZorSurface* iSurface, short iSide) const {
  ZorPCurve* found = nullptr;
  for (const Member& member : _Members) {
    auto* pCurve = dynamic_cast<ZorPCurve*>(member.Curve.Get());
    if (!pCurve && member.Curve->GetTypeCode() == ZorType::SimCurve)  // tells it far sooner than a cast
      pCurve = static_cast<const ZorEdgeCurve*>(member.Curve.Get())->GetPCurve(iSurface, iSide);
    if (!pCurve || (iSurface && pCurve->GetSurface() != iSurface)) continue;
    // Two on one surface: the second one is that of the right side.
    if (found) return pCurve;
    found = pCurve;
    // For side -1 the loop goes on to look for a second one; when there is none, the first is
    // returned after all.
    if (iSide != -1) break;
  }
  return found;
}

// The curves run together but not at one pace. Lengths tell the place, also where a curve closes or comes near itself; from there
// it is a short way to the foot. When that leads astray one of them is longer, and the nearest place must do.
static double FindPartner(const ZorCurve& iFrom, double iValue, const ZorMathInterval& iFromLimits, const ZorCurve& iTo,
                          const ZorMathInterval& iToLimits, short iOrientation, double iTolerance) {
  constexpr int steps = 64;
  const auto measure = [](const ZorCurve& curve, const ZorMathInterval& limits) {
    std::array<double, steps + 1> lengths{};
    ZorMathPoint last = curve.EvalPoint(limits.Low);
    for (std::size_t step = 1; step <= steps; step++) {
      const ZorMathPoint next = curve.EvalPoint(limits.Low + (limits.High - limits.Low) * static_cast<double>(step) / steps);
      lengths[step] = lengths[step - 1] + last.DistanceTo(next);
      last = next;
    }
    // The total is the last element and is divided last, so it stays intact for the others. A
    // curve shrunk to a point keeps zeros.
    for (double& length : lengths) length /= lengths.back() > 0 ? lengths.back() : 1;
    return lengths;
  };
  const std::array<double, steps + 1> fromLengths = measure(iFrom, iFromLimits), toLengths = measure(iTo, iToLimits);

  const double place = std::clamp(MapByProportion(iValue, iFromLimits, {0, steps}, 1), 0.0, static_cast<double>(steps));
  const auto before = std::min(static_cast<std::size_t>(place), std::size_t{steps - 1});
  double ratio = std::lerp(fromLengths[before], fromLengths[before + 1], place - static_cast<double>(before));
  // Both tables run from low to high, so the opposite sense only mirrors the share of the length.
  if (iOrientation == -1) ratio = 1 - ratio;
  // At least 1, so that there is an entry below. For ratio 0.3 between 0.28 at 19 and 0.32 at 20,
  // step becomes 19.5, which is parameter 39 on limits [0, 128].
  const auto after = std::clamp<std::ptrdiff_t>(std::ranges::lower_bound(toLengths, ratio) - toLengths.begin(), 1, steps);
  const double low = toLengths[static_cast<std::size_t>(after) - 1], high = toLengths[static_cast<std::size_t>(after)];
  const double step = static_cast<double>(after) - 1 + (high > low ? (ratio - low) / (high - low) : 0);
  const ZorMathPoint point = iFrom.EvalPoint(iValue);
  // The estimate from the lengths only starts the search; the foot found from it must still pass
  // the distance check below.
  const double foot = iTo.FindFootNear(point, MapByProportion(step, {0, steps}, iToLimits, 1), iToLimits);
  if (iTo.EvalPoint(foot).DistanceTo(point) <= iTolerance) return foot;
  return ZorCurveFeet(&iTo, iToLimits, iTolerance).FindNearest(point).Param;
}
double ZorEdgeCurve::ToMember(double iValue, const Member& iMember) const {
  switch (iMember.Parameters) {
    case Relation::Same:
      return iValue;
    case Relation::Proportional:
      return MapByProportion(iValue, _Members.front().Limits, iMember.Limits, iMember.Orientation);
    default:
      return FindPartner(*this, iValue, _Members.front().Limits, *iMember.Curve.Get(), iMember.Limits, iMember.Orientation,
                         2 * _Tolerance);
  }
}
double ZorEdgeCurve::FromMember(double iValue, const Member& iMember) const {
  switch (iMember.Parameters) {
    case Relation::Same:
      return iValue;
    case Relation::Proportional:
      // The same mapping as in ToMember with the intervals swapped, which inverts it in either
      // sense.
      return MapByProportion(iValue, iMember.Limits, _Members.front().Limits, iMember.Orientation);
    default:
      return FindPartner(*iMember.Curve.Get(), iValue, iMember.Limits, *this, _Members.front().Limits, iMember.Orientation,
                         2 * _Tolerance);
  }
}

ZorCrvParam ZorEdgeCurve::Convert(const ZorCrvParam& iParam, const ZorCurve* iTo) const {
  const auto nestedOf = [](const Member& member, const ZorCurve* curve) {
    return member.Curve == curve ? nullptr : static_cast<const ZorEdgeCurve*>(member.Curve.Get());
  };
  double value = iParam.GetValue();
  const ZorCurve* const from = iParam.GetCurve();
  // A parameter without a curve, or of a curve that isn't in the bundle, is taken as one of the
  // edge curve.
  if (const Member* const member = from && from != this ? FindMember(from) : nullptr) {
    // The nested curve first brings the value into its own parameters, since FromMember knows only
    // the direct member.
    if (const ZorEdgeCurve* const nested = nestedOf(*member, from)) value = nested->Convert(iParam, nested).GetValue();
    value = FromMember(value, *member);
  }
  if (!iTo || iTo == this) return CreateParam(value);
  const Member* const member = FindMember(iTo);
  if (!member) {
    ZorQelnull();
    return iTo->CreateParam(value);
  }
  value = ToMember(value, *member);
  const ZorEdgeCurve* const nested = nestedOf(*member, iTo);
  return nested ? nested->Convert(nested->CreateParam(value), iTo) : iTo->CreateParam(value);
}

ZorCrvEvalLocal ZorEdgeCurve::Eval(const ZorCrvParam& iParam, int iCommand) const {
  const ZorCurve* const reference = GetReferenceCurve();
  const bool isOwn = !iParam.GetCurve() || iParam.GetCurve() == this;
  // Own parameters are the reference's and pass unchanged; those of another member are converted
  // first.
  const double value = isOwn ? iParam.GetValue() : Convert(iParam, this).GetValue();
  return reference->Eval(reference->CreateParam(value), iCommand);
}
ZorMathBox ZorEdgeCurve::ComputeBox(const ZorMathInterval& iPart) const { return GetReferenceCurve()->ComputeBox(iPart); }

ZorEdgeCurveIterator::ZorEdgeCurveIterator(const ZorEdgeCurve* iEdgeCurve) : _EdgeCurve(iEdgeCurve) {}
void ZorEdgeCurveIterator::SetLeafScan(int iLeaves) {
  _Leaves = iLeaves != 0;
  // Starting again drops what was collected in the former mode.
  Set(_EdgeCurve);
}
void ZorEdgeCurveIterator::Set(const ZorEdgeCurve* iEdgeCurve) {
  _EdgeCurve = iEdgeCurve;
  _Found.clear();
  _Position = 0;
  _IsReady = false;
}

static void Collect(const ZorEdgeCurve* iEdgeCurve, short iOrientation, bool iLeaves,
                    std::vector<std::pair<ZorCurve*, short>>& ioFound) {
  for (const ZorEdgeCurveMember& member : iEdgeCurve->GetMembers()) {
    // With leaves, a nested curve of sense -1 that holds A with 1 and B with -1 yields A with -1
    // and B with 1, in its own place in the order.
    const auto orientation = static_cast<short>(member.Orientation * iOrientation);
    const auto* const nested = iLeaves ? dynamic_cast<const ZorEdgeCurve*>(member.Curve) : nullptr;
    if (nested)
      Collect(nested, orientation, iLeaves, ioFound);
    else
      ioFound.emplace_back(member.Curve, orientation);
  }
}
ZorCurve* ZorEdgeCurveIterator::Next(short* oOrientation) {
  // Collected once, so members added during a walk show up only after Set. The list holds plain
  // pointers: the curves must outlive the walk.
  if (!_IsReady && _EdgeCurve) Collect(_EdgeCurve, 1, _Leaves, _Found);
  _IsReady = true;
  if (_Position >= _Found.size()) return nullptr;
  const auto& [curve, orientation] = _Found[_Position++];
  if (oOrientation) *oOrientation = orientation;
  return curve;
}
