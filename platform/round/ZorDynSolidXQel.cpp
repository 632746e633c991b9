/*
 * Takes hold of the input body for the derived engines, which do the work.
 */
#include "round/ZorDynSolidXQel.h"

#include "topology/ZorBody.h"

ZorImplementClass(ZorDynSolidXQel, 1, ZorExtTopOperator, "ZorNull");

ZorDynSolidXQel::ZorDynSolidXQel(ZorGeoFactory*, ZorTopData*, ZorBody* iBody) : _Body(iBody) {}
ZorDynSolidXQel::~ZorDynSolidXQel() = default;
