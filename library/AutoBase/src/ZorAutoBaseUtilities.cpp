/*
 * Builds a body with its domains from loose cells, strips an attribute from cells, and answers
 * whether the sharp-edge option for smooth skins is on.
 */
#include "AutoBase/ZorAutoBaseUtilities.h"

#include "build/ZorTopDomains.h"
#include "geometry/ZorQelAttribute.h"
#include "stream/ZorQelVersionLevel.h"
#include "system/ZorEnvironment.h"
#include "topology/ZorBody.h"

ZorBody* ZorAutoBaseUtilities::CreateBodyFromCellPack(const ZorListPtrZorCell& iCells, const ZorRawCollint* iOrientations,
                                                      ZorListPtr<ZorDomain>* oDomains) const {
  ZorGeoFactory* const factory = _Context ? _Context->GetFactory() : nullptr;
  // Orientations are optional, but if they are given there must be one for each cell.
  if (!factory || (iOrientations && iOrientations->Size() != iCells.Size())) {
    ZorQelnull();
    return nullptr;
  }
  std::vector<short> orientations;
  if (iOrientations) orientations.assign(iOrientations->begin(), iOrientations->end());

  // The temporary holds the body until release, so after a caught error the caller gets null and
  // oDomains is unchanged.
  ZorTemporary<ZorBody> body(factory->CreateBody());
  ZorTopData topData(Oracle() ? Oracle()->GetSoftwareConfiguration() : nullptr);
  ZorListPtr<ZorDomain> domains;
  try {
    ZorCreateTopCreateDomains(body.get(), iCells, iOrientations ? orientations.data() : nullptr, &domains, &topData);
  } catch (ZorXHContext&) {
    return nullptr;
  }
  if (oDomains) *oDomains = domains;
  return body.release();
}

void ZorAutoBaseUtilities::ReleaseAttribute(const ZorListPtrZorCell& iCells, const ZorQelAttrId& iId) const {
  for (ZorCell* const cell : iCells) {
    // Release is called only on cells that carried the attribute.
    if (!cell || !cell->GetAttribute(iId)) continue;
    cell->RemoveAttribute(iId);
    cell->Release();
  }
}

bool ZorAutoBaseIsSharpEdgeInSmoothSkinActive(const ZorTopOracle* iOracle) {
  // The environment is read once, at the first call; a value other than 0 overrides the oracle's
  // switch.
  static const bool isForced = ZorMathDebug::_integerGetEnv("ZorSharpEdgeInSmoothSkin") != 0;
  return isForced || iOracle->IsSwitchActive(ZorQelVersionLevel_AutoFillet_SharpEdgeInSmoothSkin);
}
