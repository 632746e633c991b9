#pragma once

#include "system/ZorExport.h"

// The variable's text at the time of the call, or null.
ZorPlatformAPI const char* ZorGetEnv(const char* iName);

// Switches and trace channels answer in debug mode alone, that is when the variable "ZorMathDebugMode" is set.
// Usable before main, in any link order.
class ZorPlatformAPI ZorMathDebug {
 public:
  static int GetDebugOnly();
  static int _integerGetEnv(const char* iName);         // 0 when not set
  static const char* _stringGetEnv(const char* iName);  // null when not set
  // A named channel, or null outside debug mode. It is active while the variable of its name is set to a number other than 0.
  static ZorMathDebug* CreateChannel(const char* iName, const char* iDescription, int, const char* iOutput, int);
  int IsActive() const { return _Name && _integerGetEnv(_Name) != 0; }
  static int _Once;
  static int _OnceForGetEnv;
  static ZorMathDebug* _Debug;

 private:
  const char* _Name = nullptr;  // of a channel
};

// Always false in ordinary use.
ZorPlatformAPI int ZorDevelopmentStage();
// Whether operators tell more than usual of what they do: in debug mode alone.
ZorPlatformAPI bool ZorQelDebugAvailable();
// A library tells that it is loaded.
ZorPlatformAPI int ZorQelDeclareLibraryLoading(int iLibrary);

// Process time and wall time since construction or the last Start, in seconds.
class ZorPlatformAPI ZorTimer {
 public:
  ZorTimer() { Start(); }
  void Start();
  double GetElapsed() const;
  double GetCpu() const;

 private:
  double _Elapsed = 0;
  double _Cpu = 0;
};
