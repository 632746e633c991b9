#include "ZorUnFoldedAeroDataTransfo.h"

#include "ZorSkinMapping.h"
#include "ZorUnFoldedAeroTools/ZorUnFoldedAeroAttributes.h"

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

int ZorUnFoldedAeroDataTransfo::InitTransfo() {
  _Mapping.reset();
  _OwnLaw.reset();
  ZorBody *const folded = GetSpn_FD(), *const flat = GetSpn_FP();
  if (!folded || !flat) return E_FAIL;
  if (!_GivenLaw) {
    const bool hasPairs = folded->GetCells(1).Size() == flat->GetCells(1).Size();
    _OwnLaw.reset(hasPairs ? ZorCreateUnFoldedAeroIsotopologicalReportLaw(folded->GetFactory(), nullptr, folded, flat)
                           : ZorCreateUnFoldedAeroGlobalReportLaw(folded->GetFactory(), nullptr, folded, flat));
  }
  if (_UnusedAreas.Size() && folded->GetNumberOfDomains())
    ZorUnFoldedAeroTwistedZoneAttrUtilities::CreateTwistedZoneAttribute(folded->GetDomain(1), _UnusedAreas);
  const bool hasVectors = _Folded.Vector && _Flat.Vector;
  _Mapping =
      ZorSkinMapping::Create({_Folded.Support, _Folded.Reference, folded, hasVectors ? &*_Folded.Vector : nullptr},
                             {_Flat.Support, _Flat.Reference, flat, hasVectors ? &*_Flat.Vector : nullptr}, GetBTLReportLaw());
  return _Mapping ? 1 : E_FAIL;
}
