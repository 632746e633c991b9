/*
 * Maps points from one state of a skin to the other. A point is measured as a foot on the spine
 * and a length across the skin; the report law carries the foot to the other spine, where the same
 * length is laid off again. Ends of an open reference curve go straight to the matching ends. A
 * point without a foot is measured past the end of the spine instead.
 */
#include "ZorSkinMapping.h"

#include "system/ZorNamedErrors.h"

std::unique_ptr<ZorSkinMapping> ZorSkinMapping::Create(const State& iFrom, const State& iTo, ZorUnFoldedAeroReportLaw* iLaw) {
  const auto findWires = [](const State& state) {
    // Without a spine of its own a state uses its reference curve as the spine, and the second
    // mapping stays null. The constructor reads that null as "no own spine".
    const bool hasSpine = state.Spine && state.Spine != state.Reference;
    return Wires{ZorUnFoldedAeroWireMapping::Create(hasSpine ? state.Spine : state.Reference),
                 hasSpine ? ZorUnFoldedAeroWireMapping::Create(state.Reference) : nullptr};
  };
  const Wires from = findWires(iFrom), to = findWires(iTo);
  if (!iFrom.Skin || !iTo.Skin || !iFrom.Reference || !iTo.Reference || !from.Spine || !to.Spine || !iLaw) return nullptr;
  return std::unique_ptr<ZorSkinMapping>(new ZorSkinMapping(iFrom, from, iTo, to, iLaw));
}

ZorSkinMapping::ZorSkinMapping(const State& iFrom, const Wires& iFromWires, const State& iTo, const Wires& iToWires,
                               ZorUnFoldedAeroReportLaw* iLaw)
    : _From(iFrom.Skin, iFromWires.Spine, iFromWires.Reference, iFrom.Side),
      _To(iTo.Skin, iToWires.Spine, iToWires.Reference, iTo.Side),
      _HasOwnSpine(iFromWires.Reference != nullptr),
      _Law(iLaw) {}

std::optional<ZorSkinMapping::Place> ZorSkinMapping::Carry(const Place& iPlace) const {
  ZorUnFoldedVertex here(nullptr);
  here.Wire = _From.GetSpine().GetWire();
  here.Parameter = iPlace.Param.GetValue();
  // The vertex counts edges from 1, a place counts curves from 0: curve 0 becomes edge 1.
  here.EdgeNumber = iPlace.Curve + 1;
  ZorUnFoldedVertex* carried = nullptr;
  _Law->ReportFDToFP(&here, carried);
  const ZorOwnUnFoldedVertex there(carried);
  return there ? _To.GetSpine().GetPlace(there->Parameter, there->EdgeNumber) : std::nullopt;
}

// The ends of the reference curves belong together, whatever the spines say.
static std::optional<ZorMathPoint> MapEnds(const ZorUnFoldedAeroWireMapping& iFrom, const ZorUnFoldedAeroWireMapping& iTo,
                                           const ZorMathPoint& iPoint) {
  if (iFrom.IsClosed()) return std::nullopt;
  for (const bool isLast : {false, true})
    if (iFrom.Eval(iFrom.GetEnd(isLast)).Point.DistanceTo(iPoint) <= iFrom.GetWire()->GetFactory()->GetResolution())
      return iTo.Eval(iTo.GetEnd(isLast)).Point;
  return std::nullopt;
}

std::optional<double> ZorSkinMapping::Measure(const ZorMathPoint& iPoint, std::optional<Place>& ioFoot) const {
  // The caller keeps the foot between calls, so a row of points follows on from the last one. The
  // full search runs when there is no foot yet or following lost it.
  if (ioFoot) ioFoot = _From.GetSpine().FollowFoot(iPoint, *ioFoot);
  if (!ioFoot) ioFoot = _From.GetSpine().FindFoot(iPoint, _TakesFartherFeet);
  return ioFoot ? _From.Measure(*ioFoot, iPoint) : std::nullopt;
}

std::optional<ZorMathPoint> ZorSkinMapping::FindImage(const Place& iFoot, double iAcross) const {
  const std::optional<Place> place = Carry(iFoot);
  return place ? _To.FindPoint(*place, iAcross) : std::nullopt;
}

std::optional<ZorMathPoint> ZorSkinMapping::Map(const ZorMathPoint& iPoint, std::optional<Place>& ioFoot) const {
  // Returns before the foot is touched, so the next point can still follow on from the last one.
  if (const std::optional<ZorMathPoint> end = MapEnds(_From.GetReference(), _To.GetReference(), iPoint)) return end;
  const std::optional<double> across = Measure(iPoint, ioFoot);
  // A foot without a length ends here with no image; only a missing foot leads on to the steps
  // below.
  if (ioFoot) return across ? FindImage(*ioFoot, *across) : std::nullopt;
  // Going past the end is meant for a reference curve that serves as the spine. With a separate
  // spine a point without a foot is an error.
  if (_HasOwnSpine) ZorRaise(ZorErrors::TopOpInUnFoldedAero_ERR_6909);
  const std::optional<ZorSpinedSkin::PastEnd> past = _From.MeasurePastEnd(iPoint);
  return past ? _To.FindPointPastEnd(*past) : std::nullopt;
}
