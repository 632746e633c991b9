#pragma once

#include <mutex>

#include "system/ZorExport.h"

// One piece of work for the thread manager.
class ZorPlatformAPI ZorQelThread {
 public:
  ZorQelThread() = default;
  ZorQelThread(const ZorQelThread&) = delete;
  ZorQelThread& operator=(const ZorQelThread&) = delete;
  virtual ~ZorQelThread();
  virtual int Run() = 0;  // 0 good
};

class ZorPlatformAPI ZorQelThreadManager {
 public:
  // Runs all of them, at most `iAtOnce` at the same time, and returns when the last one has ended. What they raise reaches the
  // caller: the error of the first thread in the array that met one. Otherwise the first code that is not 0, or 0.
  static int MultiRun(ZorQelThread* const* iThreads, int iCount, int iAtOnce);
};

class ZorQelMutex : public std::mutex {};
