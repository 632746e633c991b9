/*
 * Registers ZorIBasicBodyFactory with the meta-class system, under the base ZorBaseUnknown.
 */
#include "ZorIBasicBodyFactory.h"

#include "system/ZorMetaClass.h"

ZorImplementClass(ZorIBasicBodyFactory, 1, ZorBaseUnknown, "ZorNull")
