#pragma once

#include "Registration/ZorBrindleTested.h"
#include "system/ZorList.h"

class ZorAutoFilletCollision;

// Two things found in contact. Which ones, and whose they are, is the matter of each operation.
class ZorBrindleTested ZorAutoBaseCollision {
 public:
  ZorAutoBaseCollision(void* iFirst, void* iSecond) : _Object1(iFirst), _Object2(iSecond) {}
  virtual ~ZorAutoBaseCollision();
  virtual ZorAutoFilletCollision* AsFilletCollision();

  void* GetFirstObject() const { return _Object1; }
  void* GetSecondObject() const { return _Object2; }

 private:
  void *_Object1, *_Object2;
};
using ZorListPtrZorAutoBaseCollision = ZorListPtr<ZorAutoBaseCollision>;
