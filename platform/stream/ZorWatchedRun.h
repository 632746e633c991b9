#pragma once

#include <atomic>
#include <chrono>

#include "stream/ZorQelProgressBar.h"

// A run that a user watches. While it lives, all work of this thread counts as its own: long loops call `ZorGoOn` from deep
// within, without knowing for whom they work. Runs may lie within each other; the innermost one with a bar counts. Threads that
// help with the work say so by `Help`.
class ZorPlatformAPI ZorWatchedRun {
 public:
  ZorWatchedRun(ZorQelProgressBar* iBar, double iFrom, double iTo);  // where it runs on its bar; null leaves the outer run
  ZorWatchedRun(const ZorWatchedRun&) = delete;
  ZorWatchedRun& operator=(const ZorWatchedRun&) = delete;
  ~ZorWatchedRun();
  bool IsStopped() const { return _Bar && _Bar->IsStopRequested(); }

  static ZorWatchedRun* GetInnermost();  // that this thread works for, or null
  // While it lives, this thread works for a run of another thread, which outlives it.
  class ZorPlatformAPI Help {
   public:
    explicit Help(ZorWatchedRun* iRun);
    Help(const Help&) = delete;
    Help& operator=(const Help&) = delete;
    ~Help();

   private:
    ZorWatchedRun* _Before;
  };

 private:
  friend ZorPlatformAPI bool ZorMayGoOn();
  void GoOn();

  ZorQelProgressBar* _Bar;
  double _To;
  std::atomic<std::chrono::steady_clock::time_point> _Reported;
  ZorWatchedRun* _Outer;
};

// Called in long loops, as often as one likes. Between the steps that a run reports itself, its bar creeps on, by a share of what
// is left. False once the user wants to stop.
ZorPlatformAPI bool ZorMayGoOn();
// The same, and raises "TopOpInterrupted" then. Whoever catches it on the way meets it again soon: the run ends all the same.
ZorPlatformAPI void ZorGoOn();

// While it lives, `ZorGoOn` raises nothing in this thread: for short steps in which objects change hands and would be lost.
class ZorPlatformAPI ZorUnstoppedStep {
 public:
  ZorUnstoppedStep();
  ZorUnstoppedStep(const ZorUnstoppedStep&) = delete;
  ZorUnstoppedStep& operator=(const ZorUnstoppedStep&) = delete;
  ~ZorUnstoppedStep();
};
