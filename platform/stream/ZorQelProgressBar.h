#pragma once

#include <atomic>
#include <mutex>
#include <vector>

#include "system/ZorError.h"

// Raised where a run notices that the user has stopped it.
ZorDeclareError(ZorQelInterruptionError, ZorError);

// How far a run is, from 0 to 100, and whether the user wants to stop it. Applications derive from it to show both.
//
// A run divides its bar into steps: first all `AddStep`, then `StartStep` for each as it begins. A step goes on by equal
// substeps, or by a child bar that a part of the run divides again. Progress never goes back. Several threads may report to one
// bar.
class ZorPlatformAPI ZorQelProgressBar : public ZorBaseUnknown {
  ZorDeclareClass;
  // A child of the given bar moves it once a step of the parent is started with it. Parents outlive their children.
  explicit ZorQelProgressBar(ZorQelProgressBar* iParent = nullptr);
  ZorQelProgressBar(const ZorQelProgressBar&) = delete;
  ZorQelProgressBar& operator=(const ZorQelProgressBar&) = delete;

  unsigned char SetProgress(double iDone, double iTotal = 100, int = 0);  // 0 when the user wants to stop
  double GetProgress() const { return _Progress; }
  void ForceComplete() { SetProgress(100); }
  void Restart();  // for another run: from 0, without steps

  // Steps have any numbers, also negative ones, and run in any order. Weights are relative to their sum.
  void AddStep(int iStep, double iWeight);
  void StartStep(int iStep, int iSubsteps = 0);  // without such a step the bar stays where it is
  void StartStepWithChildBar(int iStep, ZorQelProgressBar* ioChild);
  void SetSubstep(int iDone);                                                       // of those that the step was started with
  void SetParentProgressBar(ZorQelProgressBar* iParent, double iFrom, double iTo);  // this bar moves the parent between the two

  void RequestStop() { _Stopped = true; }
  bool IsStopRequested() const;  // here or on a parent

 protected:
  // Called with each new progress, one call at a time, from any thread that the run works on. False: the user wants to stop.
  virtual bool OnProgress(double iProgress);

 private:
  struct Range {
    double From, To;
    double At(double iPart) const { return From + iPart * (To - From); }
  };
  Range BeginStep(int iStep);
  void Advance(double iProgress);

  struct Step {
    int Number;
    double Weight;
    bool IsStarted;
  };
  std::mutex _Lock;
  std::vector<Step> _Steps;
  Range _Current{0, 0};
  int _Substeps = 0;
  std::atomic<double> _Progress{0};
  std::atomic<bool> _Stopped{false};
  ZorQelProgressBar* _Parent;
  Range _InParent{0, 0};  // where this bar runs in its parent
};
