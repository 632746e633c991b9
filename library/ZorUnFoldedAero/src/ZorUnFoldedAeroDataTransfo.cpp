#include "ZorUnFoldedAeroDataTransfo.h"

#include <algorithm>

#include "ZorPairedReportLaw.h"
#include "ZorSkinMapping.h"
#include "ZorUnFoldedAeroAttributes.h"
#include "stream/ZorQelVersionLevel.h"
#include "system/ZorNamedErrors.h"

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

void ZorUnFoldedAeroDataTransfo::SetCompensation(int iType, const ZorRawColldouble& iAngles, const ZorRawColldouble& iAbscissae) {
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

// By what earlier mappings have left on the spines or on their edges; else edge by edge. What is on a whole spine didn't count
// once.
std::unique_ptr<ZorUnFoldedAeroReportLaw> ZorUnFoldedAeroDataTransfo::CreateLaw(ZorBody* iFolded, ZorBody* iFlat) const {
  const bool usesWires =
      GetQelLevel(_TopData.GetSoftwareConfiguration(), "ZorUnFoldedAeroDataTransfo") >= ZorQelVersionLevel_UnFoldedAero_ReportLaw;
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

int ZorUnFoldedAeroDataTransfo::InitTransfo(unsigned char) {
  _Mapping.reset();
  _OwnLaw.reset();
  ZorBody *const folded = GetSpn_FD(), *const flat = GetSpn_FP();
  if (!folded || !flat || folded->GetNumberOfDomains() != 1 || flat->GetNumberOfDomains() != 1) return E_FAIL;
  if (!_GivenLaw) {
    GetSpineQelMapping();
    _OwnLaw = CreateLaw(folded, flat);
  }
  if (_UnusedAreas.Size())
    ZorUnFoldedAeroTwistedZoneAttrUtilities::CreateTwistedZoneAttribute(folded->GetDomain(1), _UnusedAreas);
  const bool hasVectors = _Folded.Vector && _Flat.Vector;
  _Mapping =
      ZorSkinMapping::Create({_Folded.Support, _Folded.Reference, folded, hasVectors ? &*_Folded.Vector : nullptr},
                             {_Flat.Support, _Flat.Reference, flat, hasVectors ? &*_Flat.Vector : nullptr}, GetBTLReportLaw());
  if (!_Mapping) return E_FAIL;
  _Mapping->SetFartherFeet(GetQelLevel(_TopData.GetSoftwareConfiguration(), "ZorUnFoldedAeroDataTransfo") >=
                           ZorQelVersionLevel_UnFoldedAero_CheckRefCurves);
  return 1;
}

void ZorUnFoldedAeroDataTransfo::SetQuickSections(unsigned char iMode) {
  if (_Mapping) _Mapping->SetArcs(iMode != 0);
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
      _SpinePoints[side]->Append(new ZorMathSetOfPointsND(std::move(points[side])));
    }
  }
  return 1;
}

long ZorUnFoldedAeroDataTransfo::GetMarchOf3DPointsFromEdgeNumber(int iEdge, ZorCurve* iCurve, ZorMathSetOfPointsND*& oPoints,
                                                                  ZorMathSetOfPointsND*& oFeet, ZorMathSetOfPointsND*& oPassages,
                                                                  unsigned char iCheck) const {
  const auto find = [&](const Owned& sets) { return sets ? sets->GetOrNull(iEdge) : nullptr; };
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
  const double least = std::max(3 * iCurve->GetFactory()->GetResolution(), length / ioPoints->GetNumberOfPoints() / 100);
  for (int i = 1; i < ioPoints->GetNumberOfPoints() && ioPoints->GetNumberOfPoints() > 2;) {
    if (getStep(i) >= least) {
      i++;
      continue;
    }
    const int gone = i == ioPoints->GetNumberOfPoints() - 1 ? i - 1 : i;
    ioPoints->RemovePoint(gone);
    ioFeet->RemovePoint(gone);
    for (int passage = 0; passage < ioPassages->GetNumberOfPoints(); passage++)
      if (const double next = *ioPassages->GetPoint(passage) - 1; next >= gone) ioPassages->SetPoint(passage, &next);
    if (gone < i) i = std::max(1, i - 1);
  }
  return S_OK;
}
