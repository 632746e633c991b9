/*
 * Hands the engine a progress range whose indicator is tied anew, at each call, to the innermost
 * run.
 */
#include "engine/EngineProgress.h"

#include <Message_ProgressIndicator.hxx>

#include "stream/ZorWatchedRun.h"

namespace {
// Asked by all threads that the engine works with.
class RunIndicator : public Message_ProgressIndicator {
 public:
  ZorWatchedRun* Run = nullptr;

 private:
  Standard_Boolean UserBreak() override {
    const ZorWatchedRun::Help help(Run);
    return !ZorMayGoOn();
  }
  void Show(const Message_ProgressScope&, const Standard_Boolean) override { UserBreak(); }
};
}  // namespace

Message_ProgressRange EngineProgress() {
  // Lives as long as its thread, because the range points to the indicator without owning it.
  static thread_local const Handle(RunIndicator) indicator = new RunIndicator;
  indicator->Run = ZorWatchedRun::GetInnermost();
  return indicator->Start();
}
