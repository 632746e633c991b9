#pragma once

#include "system/ZorBaseUnknown.h"
#include "system/ZorList.h"
#include "system/ZorString.h"

class ZorQelOperator;
class ZorQelStream;
class ZorQelVirtual;

// Base of a library's stream factory: tells which operators can be rebuilt from records, and where they live.
// The order of the virtual operations is fixed.
class ZorPlatformAPI ZorExtQelReplay : public ZorBaseUnknown {
  ZorDeclareClass;
  ~ZorExtQelReplay() override;
  virtual int Write(ZorQelStream& ioStream);
  virtual int Read(ZorQelStream& ioStream);
  virtual int Close();
  virtual int IsTopological();
  // Rebuilds the operator from its record through the exported loader "ZorLoad" + id of the library that holds it.
  virtual ZorQelOperator* MakeOperator(const ZorString& iOperatorId, ZorQelStream& ioStream, short iFirst, short iSecond);
  // The name of the library that holds the operator, in a new array that is the caller's.
  virtual int GetSharedlibOfOperator(const char* iOperatorId, char*& oLibrary);
  virtual int GetAvailableOperators(ZorListVal<ZorString>& ioIds);  // appends
  void AddToolsToDelete(ZorQelVirtual* iTool);                      // deleted after the replayed operator

 private:
  ZorListPtr<ZorQelVirtual> _Tools;
};
