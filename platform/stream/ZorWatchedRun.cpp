/*
 * Lets long loops report progress and notice a stop request without being handed the run they
 * serve. A thread-local pointer names the run that the thread works for; runs with a bar and helps
 * set it and put the previous one back when they end, so they have to end in reverse order of
 * their start. ZorGoOn asks ZorMayGoOn, which moves the bar on and then reads the stop request.
 */
#include "stream/ZorWatchedRun.h"

#include "system/ZorNamedErrors.h"

static thread_local ZorWatchedRun* innermostRun = nullptr;
static thread_local int unstoppedSteps = 0;

ZorWatchedRun::ZorWatchedRun(ZorQelProgressBar* iBar, double iFrom, double iTo)
    : _Bar(iBar), _To(iTo), _Reported(std::chrono::steady_clock::now()), _Outer(innermostRun) {
  if (!_Bar) return;
  innermostRun = this;
  _Bar->SetProgress(iFrom);
}

ZorWatchedRun::~ZorWatchedRun() {
  if (_Bar) innermostRun = _Outer;
}

ZorWatchedRun* ZorWatchedRun::GetInnermost() { return innermostRun; }

ZorWatchedRun::Help::Help(ZorWatchedRun* iRun) : _Before(innermostRun) { innermostRun = iRun; }
ZorWatchedRun::Help::~Help() { innermostRun = _Before; }

// Often enough for the eye and for who waits for an end, and too seldom to cost anything.
void ZorWatchedRun::GoOn() {
  constexpr std::chrono::milliseconds pause(100);
  constexpr double share = 0.005;
  const auto now = std::chrono::steady_clock::now();
  auto reported = _Reported.load();
  // Several threads may help one run: the exchange lets just one of them report per pause, and the
  // others return at once.
  if (now - reported < pause || !_Reported.compare_exchange_strong(reported, now)) return;
  const double reached = _Bar->GetProgress();
  // From 0.2 towards 0.6 a step adds 0.005 * 0.4 = 0.002; the steps shrink with what is left, so
  // the bar doesn't pass _To.
  _Bar->SetProgress(reached + share * (_To - reached));
}

bool ZorMayGoOn() {
  ZorWatchedRun* const run = innermostRun;
  if (!run) return true;
  run->GoOn();
  return !run->IsStopped();
}

void ZorGoOn() {
  if (!ZorMayGoOn() && unstoppedSteps == 0) ZorRaise<ZorQelInterruptionError>(ZorErrors::TopOpInterrupted);
}

ZorUnstoppedStep::ZorUnstoppedStep() { unstoppedSteps++; }
ZorUnstoppedStep::~ZorUnstoppedStep() { unstoppedSteps--; }
