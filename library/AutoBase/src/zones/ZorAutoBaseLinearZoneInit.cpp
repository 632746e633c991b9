/*
 * Describes one end of a linear zone and answers questions about it: its link track, its corner
 * and the points where the two side extracts stop. The init holds no geometry of that end itself
 * but looks it up through the zone and the end sign _End. Its plain constructor computes nothing;
 * it makes the zone wait for the corner and the owned object. The cutting body is the exception,
 * as the init keeps it and removes it at the end.
 */
#include "AutoBase/ZorAutoBaseLinearZoneInit.h"

#include "AutoBase/ZorAutoBaseHardZoneInit.h"
#include "AutoBase/ZorAutoBaseLinearZone.h"
#include "AutoBase/ZorAutoBaseLinearZoneInitConstructor.h"
#include "AutoBase/ZorAutoBaseLinkTrack.h"
#include "AutoBase/ZorAutoBasePolyLineExtract.h"
#include "AutoBase/ZorAutoBasePolyLineExtractCouple.h"
#include "AutoBase/ZorAutoBasePolyPoint.h"

ZorAutoBaseCuttingElement::~ZorAutoBaseCuttingElement() = default;
const char* ZorAutoBaseCuttingElement::GetClassNameW() const { return "ZorAutoBaseCuttingElement"; }
void ZorAutoBaseCuttingElement::ComputeEndLimitingBody(ZorBody*&) {}
void ZorAutoBaseCuttingElement::SetCells(const ZorListPtrZorPersistentCell& iCells, ZorPersistentBody* iBody) {
  // The list is copied, so the caller may change its own afterwards; of the body just the pointer
  // is kept.
  _Cells = std::make_unique<ZorListPtrZorPersistentCell>(iCells);
  _CellsBody = iBody;
}

void ZorAutoBaseLinearZoneInitConstructor::SetBuildableObject(ZorAutoBaseLinearZoneInit* iInit) {
  ZorAutoBaseConstructor::SetBuildableObject(iInit);
  _Init = iInit;
}
// There is nothing to compute: by the time this runs, the expected objects have been dealt with,
// and the init can count as built.
void ZorAutoBaseLinearZoneInitConstructor::Build(ZorAutoBaseConstructionContext*, ZorPersistentCellsJournal*) { SetBuilt(); }
void ZorAutoBaseLinearZoneInitConstructor::SetExpectations() {
  if (!_Init) return ZorQelnull();
  SetExpecting(_Init->GetHardZoneInit());
  SetExpecting(_Init->GetOwnedObject());
}

ZorAutoBaseLinearZoneInit::~ZorAutoBaseLinearZoneInit() {
  // The init owns its cutting body, which has to be removed through the factory.
  if (_CuttingBody) Oracle()->PersistentCellFactory()->RemoveBody(_CuttingBody, true);
}
const char* ZorAutoBaseLinearZoneInit::GetClassNameW() const { return "ZorAutoBaseLinearZoneInit"; }
void ZorAutoBaseLinearZoneInit::GetCuttingElement(ZorPersistentBody*& oBody, ZorDomain*& oDomain) {
  oBody = _CuttingBody;
  oDomain = _CuttingSecond;
}
void ZorAutoBaseLinearZoneInit::SetCuttingElement(ZorPersistentBody* iBody, ZorDomain* iDomain) {
  // The init is responsible for this body from now on, so the caller must not remove it too.
  _CuttingBody = iBody;
  _CuttingSecond = iDomain;
}
void ZorAutoBaseLinearZoneInit::CreateConstructor() {
  auto* const constructor = new ZorAutoBaseLinearZoneInitConstructor(Oracle());
  constructor->SetBuildableObject(this);
  SetConstructor(constructor);
}
ZorAutoFilletBitangentLinearZoneInit* ZorAutoBaseLinearZoneInit::AsBitangentLinearZoneInit() { return nullptr; }
ZorAutoDraftLinearZoneInit* ZorAutoBaseLinearZoneInit::AsDraftLinearZoneInit() { return nullptr; }

ZorPersistentVertex* ZorAutoBaseLinearZoneInit::GetCornerVertex(ZorAutoBaseGeoVertex* iGeoVertex) const {
  // An end without a corner has no corner vertex, and null says so.
  return _HardZoneInit ? _HardZoneInit->GetPersistentVertex(iGeoVertex) : nullptr;
}
ZorAutoBaseLinkTrack* ZorAutoBaseLinearZoneInit::GetEndLinkTrack() const {
  if (_LinearZone) return _LinearZone->GetEndLinkTrack(_End);
  ZorQelnull();
  return nullptr;
}
void ZorAutoBaseLinearZoneInit::GetEndVertices(ZorAutoBaseGeoVertex*& oFirst, ZorAutoBaseGeoVertex*& oSecond) const {
  ZorAutoBaseLinkTrack* const link = GetEndLinkTrack();
  // The link track starts where the side track of its own end stops. Its vertex +1 therefore lies
  // on the opposite side and comes first, the same order as in GetEndPoints.
  oFirst = link ? link->GetVertex(1) : nullptr;
  oSecond = link ? link->GetVertex(-1) : nullptr;
}

ZorAutoBasePolyLineExtract* ZorAutoBaseLinearZoneInit::GetExtract(int iSide) const {
  const ZorAutoBasePolyLineExtractCouple* const couple = _LinearZone ? _LinearZone->GetExtractCouple() : nullptr;
  if (couple) return couple->GetExtract(iSide);
  ZorQelnull();
  return nullptr;
}
HRESULT
ZorAutoBaseLinearZoneInit::GetEndPoints(ZorAutoBasePolyPoint*& oFirst, ZorAutoBasePolyPoint*& oSecond) const {
  // The two extracts run in opposite directions. At end +1, extract -1 begins and extract +1
  // stops; at end -1 it is the other way round. Hence the start of the opposite extract and the
  // end of the own one.
  const ZorAutoBasePolyLineExtract* const opposite = GetExtract(-_End);
  const ZorAutoBasePolyLineExtract* const own = GetExtract(_End);
  oFirst = opposite ? opposite->GetExtremity(-1) : nullptr;
  oSecond = own ? own->GetExtremity(1) : nullptr;
  // Both pointers are set even on failure, so a caller can meet a point that is null or inactive
  // there.
  return oFirst && oSecond && oFirst->IsActive() && oSecond->IsActive() ? S_OK : E_FAIL;
}
int ZorAutoBaseLinearZoneInit::CountNearPointsOnOppositeExtract(ZorAutoBaseThreadContext* iContext,
                                                                const ZorMathPoint& iPoint) const {
  const ZorAutoBasePolyLineExtract* const extract = GetExtract(-_End);
  // Counting goes from the start of the opposite extract, the extremity that lies at this end of
  // the zone.
  return extract ? extract->CountPointsBefore(iContext, iPoint, -1) : 0;
}
int ZorAutoBaseLinearZoneInit::CountNearPointsOnSideExtract(ZorAutoBaseThreadContext* iContext,
                                                            const ZorMathPoint& iPoint) const {
  const ZorAutoBasePolyLineExtract* const extract = GetExtract(_End);
  // Here the end lies at the last point of the extract, so counting goes from extremity +1.
  // Without an extract the count is 0.
  return extract ? extract->CountPointsBefore(iContext, iPoint, 1) : 0;
}
int ZorAutoBaseLinearZoneInit::GetHalfPointCountOfOppositeExtract() const {
  const ZorAutoBasePolyLineExtract* const extract = GetExtract(-_End);
  return extract ? extract->GetHalfPointCount() : 0;
}
int ZorAutoBaseLinearZoneInit::GetHalfPointCountOfSideExtract() const {
  const ZorAutoBasePolyLineExtract* const extract = GetExtract(_End);
  return extract ? extract->GetHalfPointCount() : 0;
}
