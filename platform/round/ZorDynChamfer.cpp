/*
 * Hands ribbons on to the chamfer engine, which the base operator holds as extension 1.
 */
#include "round/ZorDynChamfer.h"

ZorDynChamfer::ZorDynChamfer(ZorGeoFactory* iFactory, ZorTopData* iTopData, ZorDynSolidChamferQel* iEngine)
    : ZorTopOperator(iFactory, iTopData, 1, iEngine) {}
ZorDynChamfer::~ZorDynChamfer() = default;

void ZorDynChamfer::Append(ZorDynChamferRibbon* iRibbon) {
  // The cast relies on the constructor, which takes an engine of just this type.
  static_cast<ZorDynSolidChamferQel*>(GetTopExtensible(1))->Append(iRibbon);
}
