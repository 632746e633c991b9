#pragma once

#include <chrono>

#include "stream/ZorQelProgressBar.h"

// A run that a user watches. While it lives, all work of this thread counts as its own: long loops call `ZorGoOn` from deep
// within, without knowing for whom they work. Runs may lie within each other; the innermost one with a bar counts.
class ZorPlatformAPI ZorWatchedRun {
 public:
  ZorWatchedRun(ZorQelProgressBar* iBar, double iFrom, double iTo);  // where it runs on its bar; null leaves the outer run
  ZorWatchedRun(const ZorWatchedRun&) = delete;
  ZorWatchedRun& operator=(const ZorWatchedRun&) = delete;
  ~ZorWatchedRun();
  bool IsStopped() const { return _Bar && _Bar->IsStopRequested(); }

 private:
  friend ZorPlatformAPI bool ZorMayGoOn();
  void GoOn();

  ZorQelProgressBar* _Bar;
  double _To;
  std::chrono::steady_clock::time_point _Reported;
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
