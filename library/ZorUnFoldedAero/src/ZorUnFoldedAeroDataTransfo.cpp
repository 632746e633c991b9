/*
 * Holds the two sides of an unfolding, folded and flat, and makes from their supports, reference
 * curves, spines and vectors the skin mapping that carries points across. InitTransfo drops what
 * an earlier run made, gets a report law that pairs the spines, lets MakeMapping join law and
 * sides, and on request cuts the end sections. Spines and supports have to be set before it, the
 * extended shell and the quick sections after it. The mapping gets a plain pointer to the law of
 * the spines, so that law must outlive it.
 */
#include "ZorUnFoldedAeroDataTransfo.h"

#include <algorithm>

#include "ZorPairedReportLaw.h"
#include "ZorSkinMapping.h"
#include "ZorUnFoldedAeroAttributes.h"
#include "ZorUnFoldedAeroGeomTools.h"
#include "build/ZorTopVertex.h"
#include "search/ZorBodySearch.h"
#include "stream/ZorQelOutput.h"
#include "stream/ZorQelVersionLevel.h"
#include "system/ZorNamedErrors.h"
#include "topology/ZorQelJournal.h"

ZorUnFoldedAeroDataTransfo::ZorUnFoldedAeroDataTransfo(ZorTopData* iTopData) : _TopData(iTopData ? *iTopData : ZorTopData()) {}
ZorUnFoldedAeroDataTransfo::~ZorUnFoldedAeroDataTransfo() = default;

void ZorUnFoldedAeroDataTransfo::End::operator()(PointSets* iSets) const {
  for (const ZorMathSetOfPointsND* const set : *iSets) delete set;
  delete iSets;
}

void ZorUnFoldedAeroDataTransfo::SetSpn_FD(ZorBody* iWire) {
  _Folded.Spine = iWire;
  _SpnMode = true;
}
void ZorUnFoldedAeroDataTransfo::SetSpn_FP(ZorBody* iWire) {
  _Flat.Spine = iWire;
  _SpnMode = true;
}

void ZorUnFoldedAeroDataTransfo::SetSur_FDX(ZorBody* iShell) {
  if (iShell == GetSur_FDX()) return;
  // _Extended owns what it holds, while the support is already held by _Folded. So the support is
  // stored as null and never gets a second owner.
  _Extended.reset(iShell == _Folded.Support ? nullptr : iShell);
  if (_Mapping) MakeMapping();
}

ZorUnFoldedAeroReportLaw* ZorUnFoldedAeroDataTransfo::GetBTLReportLaw() const {
  // In spine mode the law between the reference curves comes first, then the caller's law, then
  // the one made here. MakeMapping never takes the reference law.
  if (_ReferenceLaw) return _ReferenceLaw.get();
  return _GivenLaw ? _GivenLaw : _OwnLaw.get();
}

void ZorUnFoldedAeroDataTransfo::SetCompensation(int iType, const ZorRawColldouble& iAngles, const ZorRawColldouble& iAbscissae) {
  // With type 0 the old angles and abscissae stay stored, but GetCompensation doesn't hand them
  // out: its arguments keep the caller's values.
  _CompensationType = iType;
  if (iType == 0) return;
  _Angles = iAngles;
  _Abscissae = iAbscissae;
}
long ZorUnFoldedAeroDataTransfo::GetCompensation(int& oType, ZorRawColldouble& oAngles, ZorRawColldouble& oAbscissae) const {
  oType = _CompensationType;
  if (oType == 0) return S_OK;
  oAngles = _Angles;
  oAbscissae = _Abscissae;
  return S_OK;
}

long ZorUnFoldedAeroDataTransfo::SetUnusedAeras(const ZorListPtr<ZorIQelObject>& iAreas) {
  _UnusedAreas = iAreas;
  return S_OK;
}
long ZorUnFoldedAeroDataTransfo::GetUnusedAeras(ZorListPtr<ZorIQelObject>*& oAreas) {
  oAreas = &_UnusedAreas;
  return S_OK;
}
long ZorUnFoldedAeroDataTransfo::InitializeUnusedAeras() {
  const ZorBody* const body = GetSpn_FD();
  auto* const spine = body && body->GetNumberOfDomains() ? dynamic_cast<ZorWire*>(body->GetDomain(1)) : nullptr;
  if (!_UnusedAreas.Size() || !spine) return S_OK;
  return ZorUnFoldedAeroTwistedZoneAttrUtilities::CreateTwistedZoneAttribute(spine, _UnusedAreas);
}

bool ZorUnFoldedAeroDataTransfo::HasReached(int iLevel) const {
  return GetQelLevel(_TopData.GetSoftwareConfiguration(), "ZorUnFoldedAeroDataTransfo") >= iLevel;
}

// By what earlier mappings have left on the spines or on their edges; else edge by edge. What is on a whole spine didn't count
// once.
std::unique_ptr<ZorUnFoldedAeroReportLaw> ZorUnFoldedAeroDataTransfo::CreateLaw(ZorBody* iFolded, ZorBody* iFlat) const {
  // Points left on the geometry decide the type. Once the level is reached, points on either whole
  // wire are enough, and the edges aren't compared at all. Otherwise both spines need equally many
  // edges, and points on a single edge of either side give Mapping3D.
  const bool usesWires = HasReached(ZorQelVersionLevel_UnFoldedAero_ReportLaw);
  const auto hasArray = [](ZorGeometry* geometry) {
    ZorMathSetOfPointsND points(3);
    ZorUnFoldedAeroArrayUtilities::GetArrayAttribute(geometry, points);
    return points.GetNumberOfPoints() > 0;
  };
  ZorPairedReportLaw::Type type = ZorPairedReportLaw::Isotopological;
  if (usesWires && (hasArray(iFolded->GetDomain(1)) || hasArray(iFlat->GetDomain(1)))) {
    type = ZorPairedReportLaw::CCVMapping3D;
  } else {
    const ZorListPtr<ZorCell> foldedEdges = iFolded->GetCells(1), flatEdges = iFlat->GetCells(1);
    if (foldedEdges.Size() != flatEdges.Size()) ZorRaise(ZorErrors::TopOpInUnFoldedAero_ERR_6903);
    if (std::ranges::any_of(foldedEdges, hasArray) || std::ranges::any_of(flatEdges, hasArray))
      type = ZorPairedReportLaw::Mapping3D;
  }
  auto law = std::make_unique<ZorPairedReportLaw>(type, iFolded, iFlat);
  if (law->GetPairs().empty()) ZorRaise(ZorErrors::TopOpInUnFoldedAero_ERR_6905);
  return law;
}

int ZorUnFoldedAeroDataTransfo::InitTransfo(unsigned char iComputeCi) {
  // The mapping goes before the law it points to. The extended shell goes too, so one that was set
  // before this call no longer counts.
  _Mapping.reset();
  _OwnLaw.reset();
  _ReferenceLaw.reset();
  _Extended.reset();
  ZorBody *const folded = GetSpn_FD(), *const flat = GetSpn_FP();
  // CreateLaw reads domain 1 without a test of its own. The old mapping is gone by now, so a
  // failure leaves none.
  if (!folded || !flat || folded->GetNumberOfDomains() != 1 || flat->GetNumberOfDomains() != 1) return E_FAIL;
  if (!_GivenLaw) {
    GetSpineQelMapping();
    _OwnLaw = CreateLaw(folded, flat);
  }
  if (IsSpnMode())
    _ReferenceLaw = std::make_unique<ZorPairedReportLaw>(ZorPairedReportLaw::Global, _Folded.Reference, _Flat.Reference);
  InitializeUnusedAeras();
  MakeMapping();
  if (!_Mapping) return E_FAIL;
  for (State* const state : {&_Folded, &_Flat}) {
    // Only sections made by an earlier run are dropped. One set from outside stays until Ci_FDFP
    // finds another for that end, which is then owned here.
    for (const int end : {0, 1})
      if (iComputeCi && state->OwnEnds[end]) {
        state->Ends[end] = nullptr;
        state->OwnEnds[end].reset();
      }
    ZorBody* ends[] = {nullptr, nullptr};
    if (iComputeCi) Ci_FDFP(state->Support->GetFactory(), state->Reference, state->Support, ends[0], ends[1]);
    for (const int end : {0, 1})
      if (ends[end]) {
        state->Ends[end] = ends[end];
        state->OwnEnds[end].reset(ends[end]);
      }
  }
  return 1;
}

void ZorUnFoldedAeroDataTransfo::MakeMapping() {
  // Vectors count only as a pair: if one side has none, the other's is held back as well.
  const bool hasVectors = _Folded.Vector && _Flat.Vector;
  _Mapping = ZorSkinMapping::Create({GetSur_FDX(), _Folded.Reference, GetSpn_FD(), hasVectors ? &*_Folded.Vector : nullptr},
                                    {_Flat.Support, _Flat.Reference, GetSpn_FP(), hasVectors ? &*_Flat.Vector : nullptr},
                                    _GivenLaw ? _GivenLaw : _OwnLaw.get());
  // A new mapping takes nothing over from the one it replaces. The arcs of SetQuickSections have
  // to be set again too.
  if (_Mapping) _Mapping->SetFartherFeet(HasReached(ZorQelVersionLevel_UnFoldedAero_CheckRefCurves));
}

void ZorUnFoldedAeroDataTransfo::SetQuickSections(unsigned char iMode) {
  if (!_Mapping) return;
  if (iMode) CheckReferences();
  _Mapping->SetArcs(iMode != 0);
}

void ZorUnFoldedAeroDataTransfo::CheckReferences() {
  constexpr double parts[] = {0, 0.31, 0.5, 0.83, 1};
  for (State* const state : {&_Folded, &_Flat}) {
    if (!state->IsReferenceOnSupport) continue;
    const ZorUnFoldedAeroWireMapping& reference = (state == &_Folded ? _Mapping->GetFrom() : _Mapping->GetTo()).GetReference();
    const double resolution = state->Support->GetFactory()->GetResolution();
    if (std::ranges::all_of(parts, [&](double part) {
          const ZorMathPoint point = reference.Eval(reference.GetMapping().GetPlace(part)).Point;
          return ZorFindNearestOnBody(state->Support, point, resolution).Cell != nullptr;
        }))
      continue;
    // While the flag is false, later calls skip this side. The message comes when the first curve
    // is found off its support; if the second fails as well, both flags are false and nothing more
    // is written.
    state->IsReferenceOnSupport = false;
    if (_Folded.IsReferenceOnSupport || _Flat.IsReferenceOnSupport) ZorQelOutput::GetOut() << "LyingOnRefCurvesKO%\n";
  }
}

// Once they were taken a little inside the ends.
long ZorUnFoldedAeroDataTransfo::Ci_FDFP(ZorGeoFactory* iFactory, ZorBody* iReference, ZorBody* iSupport, ZorBody*& oFirst,
                                         ZorBody*& oLast) const {
  using Tools = ZorUnFoldedAeroGeomTools;
  const std::unique_ptr<ZorUnFoldedAeroWireMapping> wire = ZorUnFoldedAeroWireMapping::Create(iReference);
  if (!iFactory || !iSupport || !wire) return E_FAIL;
  if (wire->IsClosed()) return S_OK;
  // The offset is a part of the length: on a curve 50 long, 0.1 / 50 = 0.002 puts the planes at
  // 0.002 and 0.998. From the level on they stand at 0 and 1.
  const double inside = HasReached(ZorQelVersionLevel_UnFoldedAero_ShellExtrapolation) ? 0 : 0.1 / wire->GetMapping().GetLength();
  const auto journal = ZorHandle<ZorQelJournalList>::Adopt(new ZorQelJournalList(_TopData.GetSoftwareConfiguration()));
  ZorTopData data(_TopData.GetSoftwareConfiguration(), journal);
  ZorBody** const sections[] = {&oFirst, &oLast};
  for (const int end : {0, 1}) {
    const ZorUnFoldedAeroWireMapping::Place place = wire->GetMapping().GetPlace(end ? 1 - inside : inside);
    const ZorTemporary<ZorBody> point(
        ZorCreateVertex(iFactory, nullptr, iFactory->CreatePoint(wire->GetCurve().GetPiece(place.Curve).Curve, place.Param)));
    ZorBody_var plane, section;
    Tools::CreatePlaneNrmlToCrvPnt(iFactory, iReference, point.get(), plane, &data);
    const ZorTemporary<ZorBody> owner(static_cast<ZorBody*>(plane));
    Tools::IntersectPlaneShell(iFactory, plane, iSupport, section, &data);
    if (section) *sections[end] = section;
  }
  return S_OK;
}

// The wires at the ends are spines then, and lengths count along them from where the reference curves end.
std::unique_ptr<const ZorSkinMapping> ZorUnFoldedAeroDataTransfo::CreateEndMapping(bool iIsLast, int iSense) const {
  // Null comes back when there is no mapping, when a side lacks its end section or its positive
  // direction, or when the two wires share no stretch.
  if (!_Mapping) return nullptr;
  struct Side {
    ZorBody* Wire;
    double Length, End;
    ZorMathDirection Outwards;
    int Sense;  // of the wire, against the positive side of the reference curve
  } sides[2];
  const State* const states[] = {&_Folded, &_Flat};
  for (const int i : {0, 1}) {
    const std::unique_ptr<ZorUnFoldedAeroWireMapping> wire = ZorUnFoldedAeroWireMapping::Create(states[i]->Ends[iIsLast]);
    const ZorSpinedSkin& skin = i ? _Mapping->GetTo() : _Mapping->GetFrom();
    const ZorUnFoldedAeroWireMapping& reference = skin.GetReference();
    const std::optional<ZorMathVector> positive = skin.GetSide(skin.GetSpine().GetEnd(iIsLast));
    if (!wire || !positive) return nullptr;
    const ZorUnFoldedAeroWireMapping::Local end = reference.Eval(reference.GetEnd(iIsLast));
    double distance;
    const ZorUnFoldedAeroWireMapping::Place place = wire->GetCurve().FindNearest(end.Point, distance);
    // The tangent at the last end points away from the curve already; at the first end it has to
    // be turned round.
    sides[i] = {states[i]->Ends[iIsLast], wire->GetMapping().GetLength(), wire->GetMapping().GetGlobalParam(place),
                iIsLast ? ZorMathVector(end.Tangent) : -ZorMathVector(end.Tangent),
                wire->Eval(place).Tangent * *positive < 0 ? -1 : 1};
  }
  const auto& [from, to] = sides;
  // Each wire may run either way. Two that run against their positive sides cancel out, while one
  // alone turns the law round.
  const int sense = iSense * from.Sense * to.Sense;
  // Lengths match, not parts. With lengths 200 and 100, both ends at 0.5 and sense 1, the rate is
  // 2: part 0.6 lies 20 from the end and goes to 0.5 + 0.1 * 2 = 0.7, again 20 away.
  const double rate = sense * from.Length / to.Length;
  const auto imageOf = [&](double part) { return to.End + (part - from.End) * rate; };
  // As far as both wires go.
  const auto [low, high] = std::minmax({from.End - to.End / rate, from.End + (1 - to.End) / rate});
  // With those numbers the second wire reaches only from part 0.25 to 0.75 of the first, so the
  // pairs are 0.25 with 0 and 0.75 with 1. A negative rate swaps the bounds, hence the minmax.
  const double first = std::max(0.0, low), last = std::min(1.0, high);
  if (!(last > first)) return nullptr;
  auto law = std::make_unique<ZorPairedReportLaw>(ZorPairedReportLaw::Global, from.Wire, to.Wire,
                                                  ZorPairedReportLaw::Pairs{{first, imageOf(first)}, {last, imageOf(last)}});
  return ZorSkinMapping::Create({GetSur_FDX(), from.Wire, nullptr, &from.Outwards},
                                {_Flat.Support, to.Wire, nullptr, &to.Outwards}, std::move(law));
}

void ZorUnFoldedAeroDataTransfo::Clean() {
  for (Owned& sets : _SpinePoints) sets.reset();
}

int ZorUnFoldedAeroDataTransfo::GetSpineQelMapping() {
  Clean();
  const ZorBody* const spines[] = {GetSpn_FD(), GetSpn_FP()};
  if (!spines[0] || !spines[1] || spines[0] == spines[1]) return 1;
  const ZorListPtr<ZorEdge> edges[] = {spines[0]->GetCells<ZorEdge>(), spines[1]->GetCells<ZorEdge>()};
  for (int edge = 1; edge <= std::min(edges[0].Size(), edges[1].Size()); edge++) {
    ZorMathSetOfPointsND points[] = {ZorMathSetOfPointsND(3), ZorMathSetOfPointsND(3)};
    for (const int side : {0, 1}) ZorUnFoldedAeroArrayUtilities::GetArrayAttribute(edges[side][edge], points[side]);
    if (!points[0].GetNumberOfPoints() || !points[1].GetNumberOfPoints()) continue;
    for (const int side : {0, 1}) {
      if (!_SpinePoints[side]) _SpinePoints[side].reset(new PointSets);
      // Both lists grow together, so equal positions belong to one pair of edges. Skipped edges
      // leave no gap: sets of edges 1 and 3 stand first and second.
      _SpinePoints[side]->Append(new ZorMathSetOfPointsND(std::move(points[side])));
    }
  }
  return 1;
}

long ZorUnFoldedAeroDataTransfo::GetMarchOf3DPointsFromEdgeNumber(int iEdge, ZorCurve* iCurve, ZorMathSetOfPointsND*& oPoints,
                                                                  ZorMathSetOfPointsND*& oFeet, ZorMathSetOfPointsND*& oPassages,
                                                                  unsigned char iCheck) const {
  const auto find = [&](const Owned& sets) { return sets ? sets->GetOrNull(iEdge) : nullptr; };
  // No output is written unless all three sets exist. They stay owned here, and iCheck thins them
  // in place, so later calls get the thinned sets.
  if (!find(_Points) || !find(_Feet) || !find(_Passages)) return E_FAIL;
  oPoints = find(_Points);
  oFeet = find(_Feet);
  oPassages = find(_Passages);
  return iCheck ? CheckCleanAndReorderSetsOfPointND(iCurve, oPoints, oFeet, oPassages) : S_OK;
}

// The last point stays: the one before it goes instead. Two points stay in any case.
long ZorUnFoldedAeroDataTransfo::CheckCleanAndReorderSetsOfPointND(ZorCurve* iCurve, ZorMathSetOfPointsND*& ioPoints,
                                                                   ZorMathSetOfPointsND*& ioFeet,
                                                                   ZorMathSetOfPointsND*& ioPassages) const {
  if (!iCurve || !ioPoints || !ioFeet || !ioPassages || ioPoints->GetNumberOfPoints() != ioFeet->GetNumberOfPoints())
    return E_FAIL;
  const auto getStep = [&](int index) {
    return iCurve->EvalPoint(*ioPoints->GetPoint(index)).DistanceTo(iCurve->EvalPoint(*ioPoints->GetPoint(index - 1)));
  };
  double length = 0;
  for (int i = 1; i < ioPoints->GetNumberOfPoints(); i++) length += getStep(i);
  // Ten points over a length of 100 at resolution 0.001 give max(0.003, 100 / 10 / 100) = 0.1. The
  // value is fixed before the loop and doesn't shift as points go.
  const double least = std::max(3 * iCurve->GetFactory()->GetResolution(), length / ioPoints->GetNumberOfPoints() / 100);
  for (int i = 1; i < ioPoints->GetNumberOfPoints() && ioPoints->GetNumberOfPoints() > 2;) {
    if (getStep(i) >= least) {
      i++;
      continue;
    }
    // More than two points are left here, so the last index is at least 2 and the first point
    // never goes.
    const int gone = i == ioPoints->GetNumberOfPoints() - 1 ? i - 1 : i;
    ioPoints->RemovePoint(gone);
    ioFeet->RemovePoint(gone);
    // Passages hold point numbers counted from 1. With index 3 gone, passage 6 becomes 5 and
    // passage 3 stays; passage 4, whose own point went, becomes 3, the point before it.
    for (int passage = 0; passage < ioPassages->GetNumberOfPoints(); passage++)
      if (const double next = *ioPassages->GetPoint(passage) - 1; next >= gone) ioPassages->SetPoint(passage, &next);
    // The last point has a new neighbour, so its step is measured again. Otherwise i stands still
    // and already names the next point.
    if (gone < i) i = std::max(1, i - 1);
  }
  return S_OK;
}
