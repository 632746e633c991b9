#include "ZorUnFoldedAeroDataTransfo.h"

#include <algorithm>

#include "ZorPairedReportLaw.h"
#include "ZorSkinMapping.h"
#include "ZorUnFoldedAeroTools/ZorUnFoldedAeroAttributes.h"
#include "system/ZorNamedErrors.h"

ZorUnFoldedAeroDataTransfo::ZorUnFoldedAeroDataTransfo() = default;
ZorUnFoldedAeroDataTransfo::~ZorUnFoldedAeroDataTransfo() = default;

void ZorUnFoldedAeroDataTransfo::SetSpn_FD(ZorBody* iWire) {
  _Folded.Spine = iWire;
  _SpnMode = true;
}
void ZorUnFoldedAeroDataTransfo::SetSpn_FP(ZorBody* iWire) {
  _Flat.Spine = iWire;
  _SpnMode = true;
}

long ZorUnFoldedAeroDataTransfo::SetUnusedAeras(const ZorListPtr<ZorIQelObject>& iAreas) {
  _UnusedAreas = iAreas;
  return S_OK;
}
long ZorUnFoldedAeroDataTransfo::GetUnusedAeras(ZorListPtr<ZorIQelObject>*& oAreas) {
  oAreas = &_UnusedAreas;
  return S_OK;
}

// By what earlier mappings have left on the spines or on their edges; else edge by edge.
static std::unique_ptr<ZorUnFoldedAeroReportLaw> CreateLaw(ZorBody* iFolded, ZorBody* iFlat) {
  const auto hasArray = [](ZorGeometry* geometry) {
    ZorMathSetOfPointsND points(3);
    ZorUnFoldedAeroArrayUtilities::GetArrayAttribute(geometry, points);
    return points.GetNumberOfPoints() > 0;
  };
  ZorPairedReportLaw::Type type = ZorPairedReportLaw::Isotopological;
  if (hasArray(iFolded->GetDomain(1)) || hasArray(iFlat->GetDomain(1))) {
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

int ZorUnFoldedAeroDataTransfo::InitTransfo() {
  _Mapping.reset();
  _OwnLaw.reset();
  ZorBody *const folded = GetSpn_FD(), *const flat = GetSpn_FP();
  if (!folded || !flat || folded->GetNumberOfDomains() != 1 || flat->GetNumberOfDomains() != 1) return E_FAIL;
  if (!_GivenLaw) _OwnLaw = CreateLaw(folded, flat);
  if (_UnusedAreas.Size())
    ZorUnFoldedAeroTwistedZoneAttrUtilities::CreateTwistedZoneAttribute(folded->GetDomain(1), _UnusedAreas);
  const bool hasVectors = _Folded.Vector && _Flat.Vector;
  _Mapping =
      ZorSkinMapping::Create({_Folded.Support, _Folded.Reference, folded, hasVectors ? &*_Folded.Vector : nullptr},
                             {_Flat.Support, _Flat.Reference, flat, hasVectors ? &*_Flat.Vector : nullptr}, GetBTLReportLaw());
  return _Mapping ? 1 : E_FAIL;
}
