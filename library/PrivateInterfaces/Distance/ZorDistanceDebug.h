#pragma once

#include "Registration/ZorBrindleTested.h"
#include "system/ZorString.h"

// Whether the distance module may write that much. Never outside the development stage.
class ZorBrindleTested ZorDistanceDebug {
 public:
  static bool IsOutputActive(int iLevel, const char* iLabel);
};

// A switch of the distance module, read from the environment when it is first asked, in debug mode alone.
class ZorBrindleTested ZorDistanceDebugSwitch {
 public:
  explicit ZorDistanceDebugSwitch(const char* iName);
  bool IsOn();

 private:
  void Read();
  ZorString _Name;
  bool _IsRead = false;
  int _Value = 0;
};

extern ZorBrindleTested ZorDistanceDebugSwitch ZorUseNaiveDriver;
extern ZorBrindleTested ZorDistanceDebugSwitch ZorUseConvergeGen;
extern ZorBrindleTested ZorDistanceDebugSwitch ZorGeomOpeWithInits;
extern ZorBrindleTested ZorDistanceDebugSwitch ZorCallBPGMethod;
