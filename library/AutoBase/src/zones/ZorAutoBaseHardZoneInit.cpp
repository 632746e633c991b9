/*
 * Holds what a hard zone starts from: ordered pairs of linear zone inits with the track between
 * them, and the persistent vertex that belongs to a geometric one. A new init makes itself known
 * to its hard zone and to the linear zone inits it receives, so they can find it from their side.
 */
#include "AutoBase/ZorAutoBaseHardZoneInit.h"

#include "AutoBase/ZorAutoBaseBuildableObjectsInstanciator.h"
#include "AutoBase/ZorAutoBaseHardZone.h"
#include "AutoBase/ZorAutoBaseLinearZoneInit.h"

const char* ZorAutoBaseVertexBuilder::GetClassNameW() const { return "ZorAutoBaseVertexBuilder"; }
void ZorAutoBaseVertexBuilder::AddVertex(ZorAutoBaseGeoVertex* iGeoVertex, ZorPersistentVertex* iVertex) {
  _GeoVertices.Append(iGeoVertex);
  _PersistentVertices.Append(iVertex);
}
ZorPersistentVertex* ZorAutoBaseVertexBuilder::GetPersistentVertex(ZorAutoBaseGeoVertex* iGeoVertex) const {
  // The two lists share positions that start at 1; an unknown vertex has position 0, which gives
  // null.
  return _PersistentVertices.GetOrNull(_GeoVertices.Locate(iGeoVertex));
}

ZorAutoBaseHardZoneInit::ZorAutoBaseHardZoneInit(ZorTopOracle* iOracle, ZorAutoBaseHardZone* iHardZone)
    : ZorAutoBaseVertexBuilder(iOracle), _HardZone(iHardZone) {
  if (_HardZone) _HardZone->SetInit(this);
}
ZorAutoBaseHardZoneInit::~ZorAutoBaseHardZoneInit() {
  // The init removes its corner body from the factory, so that body must not be used once the init
  // is gone.
  if (_CornerBody) _CornerBody->GetPersistentCellFactory()->RemoveBody(_CornerBody, true);
}
const char* ZorAutoBaseHardZoneInit::GetClassNameW() const { return "ZorAutoBaseHardZoneInit"; }
void ZorAutoBaseHardZoneInit::SetWaitConstructor() { UseWaitConstructor({}); }

// Pair n takes places 2n - 1 and 2n of _LinearZoneInits and place n of _PairTracks. A null init
// stores nothing, which keeps the lists in step.
void ZorAutoBaseHardZoneInit::AddLinearZoneInitPair(ZorAutoBaseLinearZoneInit* iFirst, ZorAutoBaseLinearZoneInit* iSecond,
                                                    ZorAutoBasePolyLineExtractTrack* iTrack) {
  if (!iFirst || !iSecond) return ZorQelnull();
  for (ZorAutoBaseLinearZoneInit* const init : {iFirst, iSecond}) {
    _LinearZoneInits.Append(init);
    init->SetHardZoneInit(this);
  }
  _PairTracks.Append(iTrack);
}
bool ZorAutoBaseHardZoneInit::HasLinearZoneInitPair(const ZorAutoBaseLinearZoneInit* iFirst,
                                                    const ZorAutoBaseLinearZoneInit* iSecond) const {
  // Steps of 2 compare whole pairs only. Order counts: (A, B) is no match for (B, A).
  for (int i = 1; i < _LinearZoneInits.Size(); i += 2)
    if (_LinearZoneInits[i] == iFirst && _LinearZoneInits[i + 1] == iSecond) return true;
  return false;
}
ZorAutoBaseLinkTrack* ZorAutoBaseHardZoneInit::GetLinearZoneSide(int iPair) const {
  // The first init of the pair; pair 2 starts at place 3.
  const ZorAutoBaseLinearZoneInit* const init = _LinearZoneInits.GetOrNull(2 * iPair - 1);
  if (init) return init->GetEndLinkTrack();
  ZorQelnull();
  return nullptr;
}

const char* ZorAutoBaseBuildableObjectsInstanciator::GetClassNameW() const { return "ZorAutoBaseBuildableObjectsInstanciator"; }
ZorAutoBaseHardZoneInit* ZorAutoBaseBuildableObjectsInstanciator::CreateHardZoneInit(ZorAutoBaseHardZone* iHardZone) {
  return new ZorAutoBaseHardZoneInit(Oracle(), iHardZone);
}
