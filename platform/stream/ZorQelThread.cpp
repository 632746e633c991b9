#include "stream/ZorQelThread.h"

#include <algorithm>
#include <atomic>
#include <exception>
#include <system_error>
#include <thread>
#include <vector>

#include "stream/ZorWatchedRun.h"

ZorQelThread::~ZorQelThread() = default;

int ZorQelThreadManager::MultiRun(ZorQelThread* const* iThreads, int iCount, int iAtOnce) {
  struct Outcome {
    int Code = 0;
    std::exception_ptr Error;
  };
  std::vector<Outcome> outcomes(static_cast<std::size_t>(std::max(iCount, 0)));
  std::atomic<std::size_t> next{0};
  const auto work = [&, run = ZorWatchedRun::GetInnermost()] {
    const ZorWatchedRun::Help help(run);
    for (std::size_t i = next++; i < outcomes.size(); i = next++) try {
        if (iThreads[i]) outcomes[i].Code = iThreads[i]->Run();
      } catch (...) {
        outcomes[i].Error = std::current_exception();
      }
  };

  // The calling thread works too. Where the system gives fewer threads than asked for, those there are do all the work.
  std::vector<std::thread> helpers;
  try {
    helpers.reserve(outcomes.size());
    for (int i = 1; i < std::min(iCount, iAtOnce); ++i) helpers.emplace_back(work);
  } catch (const std::system_error&) {
  }
  work();
  for (std::thread& helper : helpers) helper.join();

  for (const Outcome& outcome : outcomes)
    if (outcome.Error) std::rethrow_exception(outcome.Error);
  const auto failed = std::find_if(outcomes.begin(), outcomes.end(), [](const Outcome& outcome) { return outcome.Code != 0; });
  return failed == outcomes.end() ? 0 : failed->Code;
}
