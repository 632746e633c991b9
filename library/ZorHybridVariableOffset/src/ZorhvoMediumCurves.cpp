#include "ZorhvoErrors.h"
#include "ZorhvoInputWire.h"
#include "ZorhvoSubBodyOffset.h"
#include "ZorhvoUtil.h"
#include "cut/ZorHybIntersect.h"
#include "search/ZorBodySearch.h"
#include "system/ZorNamedErrors.h"

// How medium curves may meet each other and the wires that bound their skin.
namespace {

constexpr double SmoothCurveAngle = 0.0087266463;

struct End {
  ZorVertex* Vertex;
  ZorMathVector Inwards;
};
// None when it is closed.
std::vector<End> FindEnds(const ZorBody* iWire) {
  const auto* const wire = static_cast<const ZorWire*>(iWire->GetDomain(1));
  if (wire->IsClosed()) return {};
  End ends[2];
  wire->GetExtremities(ends[0].Vertex, ends[1].Vertex, &ends[0].Inwards, &ends[1].Inwards);
  ends[1].Inwards = -ends[1].Inwards;
  return {ends[0], ends[1]};
}
const End* FindEndAt(const std::vector<End>& iEnds, const ZorVertex* iVertex, double iTolerance) {
  for (const End& end : iEnds)
    if (ZorhvoUtil::AreVerticesClose(end.Vertex, iVertex, iTolerance)) return &end;
  return nullptr;
}

class Meetings {
 public:
  Meetings(const ZorhvoContext& iContext, ZorListPtr<ZorQelDiagnosis>& ioDiagnoses)
      : _Context(iContext), _Diagnoses(ioDiagnoses) {}

  ZorTemporary<ZorBody> Intersect(ZorBody* iFirst, ZorBody* iSecond) const {
    ZorTopData data = _Context.MakeData();
    ZorHybIntersect intersection(_Context.GetFactory(), &data, iFirst, iSecond);
    intersection.SetFreezeMode(0);
    intersection.Run();
    return ZorTemporary<ZorBody>(intersection.GetResult());
  }
  void Refuse(const ZorBody* iFirst, const ZorBody* iSecond, const ZorNamedError& iError) {
    ZorhvoTell("The medium curve and the constant wire are intersecting with different offset values.");
    ZorListPtrZorBody places(ZorhvoUtil::ShareBody(_Context, iFirst));
    places.Append(ZorhvoUtil::ShareBody(_Context, iSecond));
    _Diagnoses.Append(ZorhvoUtil::Diagnose(iError, places));
  }

  // End to end, and smoothly; or along a common piece from an end of one to an end of the other.
  bool MayMeet(const ZorBody* iFirst, const ZorBody* iSecond, const ZorBody* iMeeting) const {
    const std::vector<End> first = FindEnds(iFirst), second = FindEnds(iSecond);
    if (iMeeting->GetNumberOfDomains() > 2) return false;
    for (int i = 1; i <= iMeeting->GetNumberOfDomains(); i++) {
      const ZorDomain* const domain = iMeeting->GetDomain(i);
      const auto at = [&](const std::vector<End>& iEnds, const ZorCell* iVertex) {
        return FindEndAt(iEnds, static_cast<const ZorVertex*>(iVertex), _Context.LengthTolerance);
      };
      if (domain->GetDimension() == 0) {
        const End *const one = at(first, domain->GetCell(1)), *const other = at(second, domain->GetCell(1));
        if (!one || !other || one->Inwards.GetAngleTo(-other->Inwards) > SmoothCurveAngle) return false;
      } else if (!domain->IsClosed()) {
        ZorVertex *start = nullptr, *end = nullptr;
        static_cast<const ZorWire*>(domain)->GetExtremities(start, end);
        for (const ZorVertex* vertex : {start, end})
          if (!at(first, vertex) && !at(second, vertex)) return false;
      }
    }
    return true;
  }

 private:
  const ZorhvoContext& _Context;
  ZorListPtr<ZorQelDiagnosis>& _Diagnoses;
};

}  // namespace

void ZorhvoSubBodyOffset::CheckMediumCurves(ZorListPtr<ZorQelDiagnosis>& ioDiagnoses) {
  const std::vector<const ZorhvoInputWire*> curves = GetMediumCurves();
  Meetings meetings(_Context, ioDiagnoses);
  for (std::size_t i = 0; i < curves.size(); i++) {
    ZorBody* const curve = curves[i]->GetBody();
    const double value = curves[i]->GetFirstValue();
    for (const ZorhvoConstraintWire& wire : Wires)
      if (wire.IsConstant && std::abs(wire.First - value) > _Context.LengthTolerance && meetings.Intersect(curve, wire.Body))
        meetings.Refuse(curve, wire.Body, ZorErrors::TopOpInVarOffIncompatibleValues_ERR_7654);
    for (std::size_t j = i + 1; j < curves.size(); j++) {
      ZorBody* const other = curves[j]->GetBody();
      const ZorTemporary<ZorBody> meeting = meetings.Intersect(curve, other);
      if (!meeting) continue;
      if (std::abs(curves[j]->GetFirstValue() - value) > _Context.ValueTolerance)
        meetings.Refuse(curve, other, ZorErrors::TopOpInVarOffIncompatibleValues_ERR_7654);
      else if (!meetings.MayMeet(curve, other, meeting.get()))
        meetings.Refuse(curve, other, ZorErrors::TopOpInVarOffNotG1WireContact_ERR_7655);
    }
    const std::vector<End> ends = FindEnds(curve);
    for (const ZorhvoConstraintWire& wire : std::vector(Wires)) {
      if (wire.IsConstant) continue;
      const ZorTemporary<ZorBody> meeting = meetings.Intersect(curve, wire.Body);
      if (!meeting) continue;
      bool isAllowed = meeting->GetDimension() == 0 && meeting->GetNumberOfDomains() <= 2;
      for (const ZorVertex* vertex : meeting->GetCells<ZorVertex>())
        if (const End* const end = FindEndAt(ends, vertex, _Context.LengthTolerance); end && isAllowed)
          AddLineToWires({end->Vertex->GetMathPoint(), end->Inwards}, value);
        else
          isAllowed = false;
      if (!isAllowed) meetings.Refuse(curve, wire.Body, ZorErrors::TopOpInVarOffWireTooCloseToBoundary_ERR_7651);
    }
  }
}

// To the variable wires that pass there, on all skins that they bound.
void ZorhvoSubBodyOffset::AddLineToWires(const ZorMathLine& iLine, double iValue) {
  for (ZorhvoSubBodyOffset* skin : _Context.SubBodies.OldestFirst())
    for (ZorhvoConstraintWire& wire : skin->Wires)
      if (!wire.IsConstant && ZorFindNearestOnBody(wire.Body, iLine.GetOrigin(), 100 * _Context.LengthTolerance).Cell)
        wire.Lines.push_back({iLine, iValue});
}
