#pragma once

#include "ZorBrindleExport.h"
#include "stream/ZorExtQelReplay.h"
#include "system/ZorMetaClass.h"

// Tells replay tools which operators of this library can be rebuilt from records, and which library holds each.
class ZorBrindleAPI ZorBrinopStreamFactory : public ZorExtQelReplay {
  ZorDeclareClass;
  int GetSharedlibOfOperator(const char* iOperatorId, char*& oLibrary) override;
  int GetAvailableOperators(ZorListVal<ZorString>& ioIds) override;
};

// Lets the component model create the stream factory by its late type "ZorBrinopStreamFactory".
class ZorBrindleAPI ZorBrinopStreamFactoryCreate : public ZorBaseUnknown {
  ZorDeclareClass;
  static ZorBaseUnknown* CreateItself() { return new ZorBrinopStreamFactoryCreate; }
  HRESULT CreateInstance(void** oObject);
};

// A ZorICreateInstance on the given creation object, or on a new one.
ZorBrindleAPI ZorBaseUnknown* CreateTIEZorICreateInstanceZorBrinopStreamFactoryCreate(ZorBaseUnknown* iImplementation);
