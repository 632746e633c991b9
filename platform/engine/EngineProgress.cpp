#include "engine/EngineProgress.h"

#include <Message_ProgressIndicator.hxx>

#include "stream/ZorWatchedRun.h"

namespace {
class RunIndicator : public Message_ProgressIndicator {
  Standard_Boolean UserBreak() override { return !ZorMayGoOn(); }
  void Show(const Message_ProgressScope&, const Standard_Boolean) override { ZorMayGoOn(); }
};
}  // namespace

Message_ProgressRange EngineProgress() {
  static thread_local const Handle(RunIndicator) indicator = new RunIndicator;
  return indicator->Start();
}
