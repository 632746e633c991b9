#pragma once

#include "ZorBrindleExport.h"
#include "stream/ZorExtQelReplay.h"
#include "system/ZorMetaClass.h"

// Tells replay tools which operators of the unfolding can be rebuilt from records, and which library holds them.
class ZorBrindleAPI ZorUnFoldedAeroStreamFactory : public ZorExtQelReplay {
  ZorDeclareClass;
  int GetSharedlibOfOperator(const char* iOperatorId, char*& oLibrary) override;
  int GetAvailableOperators(ZorListVal<ZorString>& ioIds) override;
};

// Lets the component model create the stream factory by its late type "ZorUnFoldedAeroStreamFactory".
class ZorBrindleAPI ZorUnFoldedAeroStreamFactoryCreate : public ZorBaseUnknown {
  ZorDeclareClass;
  static ZorBaseUnknown* CreateItself() { return new ZorUnFoldedAeroStreamFactoryCreate; }
  HRESULT CreateInstance(void** oObject);
};

// A ZorICreateInstance on the given creation object, or on a new one.
ZorBrindleAPI ZorBaseUnknown* CreateTIEZorICreateInstanceZorUnFoldedAeroStreamFactoryCreate(ZorBaseUnknown* iImplementation);
