#include "geometry/ZorEdgeCurve.h"

#include <algorithm>

#include "geometry/ZorGeoFactory.h"
#include "system/ZorError.h"

ZorImplementClass(ZorEdgeCurve, 1, ZorCurve, "QelGeom");

ZorEdgeCurve::ZorEdgeCurve(ZorGeoFactory* iFactory, const ZorListVal<ZorEdgeCurveMember>& iMembers, double iTolerance)
    : ZorCurve(iFactory, {}, {}), _Tolerance(std::max(iTolerance, iFactory->GetResolution())) {
  for (const ZorEdgeCurveMember& member : iMembers) AddMember(member);
  if (_Members.empty()) ZorRaise(__FILE__, __LINE__, 51, "TopOpIntInvalidInput", "ZorTopologicalOperators");
}
ZorEdgeCurve::~ZorEdgeCurve() = default;

void ZorEdgeCurve::AddMember(const ZorEdgeCurveMember& iMember) {
  const ZorCrvLimits limits = iMember.Limits.IsEmpty() ? iMember.Curve->GetLimits() : iMember.Limits;
  Member member{iMember.Curve, {limits.GetLow().GetValue(), limits.GetHigh().GetValue()}, iMember.Orientation, true};
  if (_Members.empty()) {
    // The edge curve runs as its reference does.
    member.Orientation = 1;
    _Limits = member.Limits;
  } else if (member.Orientation != 1) {
    member.SharesParameters = false;
  } else {
    for (const double ratio : {0.0, 0.37, 1.0}) {
      const double value = _Limits.Low + ratio * (_Limits.High - _Limits.Low);
      member.SharesParameters &= member.Curve->EvalPoint(value).DistanceTo(EvalPoint(value)) <= 2 * _Tolerance;
    }
  }
  _Members.push_back(std::move(member));
  ForgetBoundingBox();
}

void ZorEdgeCurve::ReplaceMember(const ZorCurve* iOld, const ZorEdgeCurveMember& iNew) {
  const auto old = std::ranges::find_if(_Members, [&](const Member& member) { return member.Curve == iOld; });
  if (old == _Members.begin()) ZorRaise(__FILE__, __LINE__, 51, "TopOpIntInvalidInput", "ZorTopologicalOperators");
  if (old != _Members.end()) _Members.erase(old);
  AddMember(iNew);
}

ZorCurve* ZorEdgeCurve::GetReferenceCurve() const { return _Members.front().Curve; }

ZorListVal<ZorEdgeCurveMember> ZorEdgeCurve::GetMembers() const {
  ZorListVal<ZorEdgeCurveMember> members;
  for (const Member& member : _Members) {
    const ZorCrvLimits limits(member.Curve->CreateParam(member.Limits.Low), member.Curve->CreateParam(member.Limits.High), 0);
    members.Append({member.Curve, limits, member.Orientation});
  }
  return members;
}

const ZorEdgeCurve::Member* ZorEdgeCurve::FindMember(const ZorCurve* iCurve) const {
  for (const Member& member : _Members)
    if (member.Curve == iCurve) return &member;
  for (const Member& member : _Members)
    if (const auto* const nested = dynamic_cast<const ZorEdgeCurve*>(member.Curve.Get()))
      if (nested->FindMember(iCurve)) return &member;
  return nullptr;
}

short ZorEdgeCurve::GetOrientation(const ZorCurve* iCurve) const {
  const Member* const member = FindMember(iCurve);
  if (!member || member->Curve == iCurve) return member ? member->Orientation : short{0};
  return static_cast<short>(member->Orientation * static_cast<const ZorEdgeCurve*>(member->Curve.Get())->GetOrientation(iCurve));
}

ZorPCurve* ZorEdgeCurve::GetPCurve(const ZorSurface* iSurface, short iSide) const {
  ZorPCurve* found = nullptr;
  for (const Member& member : _Members) {
    auto* pCurve = dynamic_cast<ZorPCurve*>(member.Curve.Get());
    if (const auto* const nested = dynamic_cast<const ZorEdgeCurve*>(member.Curve.Get()))
      pCurve = nested->GetPCurve(iSurface, iSide);
    if (!pCurve || (iSurface && pCurve->GetSurface() != iSurface)) continue;
    // Two on one surface: the second one is that of the right side.
    if (found) return pCurve;
    found = pCurve;
    if (iSide != -1) break;
  }
  return found;
}

// From the place in proportion to the limits, which is near enough for curves that run together.
static double FindPartner(const ZorCurve& iFrom, double iValue, const ZorMathInterval& iFromLimits, const ZorCurve& iTo,
                          const ZorMathInterval& iToLimits, short iOrientation) {
  const double extent = iFromLimits.High - iFromLimits.Low;
  const double ratio = extent > 0 ? (iValue - iFromLimits.Low) / extent : 0;
  const double guess = iToLimits.Low + (iOrientation == 1 ? ratio : 1 - ratio) * (iToLimits.High - iToLimits.Low);
  if (ratio < 0 || ratio > 1) return guess;
  return iTo.FindFootNear(iFrom.EvalPoint(iValue), guess, iToLimits);
}
double ZorEdgeCurve::ToMember(double iValue, const Member& iMember) const {
  return iMember.SharesParameters
             ? iValue
             : FindPartner(*this, iValue, _Limits, *iMember.Curve.Get(), iMember.Limits, iMember.Orientation);
}
double ZorEdgeCurve::FromMember(double iValue, const Member& iMember) const {
  return iMember.SharesParameters
             ? iValue
             : FindPartner(*iMember.Curve.Get(), iValue, iMember.Limits, *this, _Limits, iMember.Orientation);
}

ZorCrvParam ZorEdgeCurve::Convert(const ZorCrvParam& iParam, const ZorCurve* iTo) const {
  const auto nestedOf = [](const Member& member, const ZorCurve* curve) {
    return member.Curve == curve ? nullptr : static_cast<const ZorEdgeCurve*>(member.Curve.Get());
  };
  double value = iParam.GetValue();
  const ZorCurve* const from = iParam.GetCurve();
  if (const Member* const member = from && from != this ? FindMember(from) : nullptr) {
    if (const ZorEdgeCurve* const nested = nestedOf(*member, from)) value = nested->Convert(iParam, nested).GetValue();
    value = FromMember(value, *member);
  }
  if (!iTo || iTo == this) return CreateParam(value);
  const Member* const member = FindMember(iTo);
  if (!member) return iTo->CreateParam(value);
  value = ToMember(value, *member);
  const ZorEdgeCurve* const nested = nestedOf(*member, iTo);
  return nested ? nested->Convert(nested->CreateParam(value), iTo) : iTo->CreateParam(value);
}

int ZorEdgeCurve::GetParam(const ZorMathPoint& iPoint, ZorCrvParam& oParam) const {
  const int found = GetReferenceCurve()->GetParam(iPoint, oParam);
  if (found) oParam = CreateParam(oParam.GetValue());
  return found;
}
ZorCrvEvalLocal ZorEdgeCurve::Eval(const ZorCrvParam& iParam, int iCommand) const {
  const ZorCurve* const reference = GetReferenceCurve();
  return reference->Eval(reference->CreateParam(iParam.GetValue()), iCommand);
}
ZorMathBox ZorEdgeCurve::ComputeBox(const ZorMathInterval& iPart) const { return GetReferenceCurve()->ComputeBox(iPart); }
int ZorEdgeCurve::GetTypeCode() const { return _Members.size() == 1 ? ZorType::SimCurve : ZorType::EdgeCurve; }

ZorEdgeCurveIterator::ZorEdgeCurveIterator(const ZorEdgeCurve* iEdgeCurve) : _EdgeCurve(iEdgeCurve) {}
void ZorEdgeCurveIterator::SetLeafScan(int iLeaves) {
  _Leaves = iLeaves != 0;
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
    const auto orientation = static_cast<short>(member.Orientation * iOrientation);
    const auto* const nested = iLeaves ? dynamic_cast<const ZorEdgeCurve*>(member.Curve) : nullptr;
    if (nested)
      Collect(nested, orientation, iLeaves, ioFound);
    else
      ioFound.emplace_back(member.Curve, orientation);
  }
}
ZorCurve* ZorEdgeCurveIterator::Next(short* oOrientation) {
  if (!_IsReady && _EdgeCurve) Collect(_EdgeCurve, 1, _Leaves, _Found);
  _IsReady = true;
  if (_Position >= _Found.size()) return nullptr;
  const auto& [curve, orientation] = _Found[_Position++];
  if (oOrientation) *oOrientation = orientation;
  return curve;
}
