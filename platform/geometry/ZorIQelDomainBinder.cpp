/*
 * Implements the meta class of the abstract domain binder, under ZorBaseUnknown.
 */
#include "geometry/ZorIQelDomainBinder.h"

#include "system/ZorMetaClass.h"

ZorImplementClass(ZorIQelDomainBinder, 1, ZorBaseUnknown, "ZorNull");
