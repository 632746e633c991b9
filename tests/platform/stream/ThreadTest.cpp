/*
 * Checks how ZorQelThreadManager::MultiRun shares work among threads: how many run at once, which
 * return code or error the caller gets, and how the threads take part in a watched run. RunAll
 * wraps plain functions into thread objects and passes them on. Several works wait for each other
 * through atomics, which makes the order of events certain instead of a matter of timing.
 */
#include <gtest/gtest.h>

#include <atomic>
#include <chrono>
#include <functional>
#include <memory>
#include <stdexcept>
#include <thread>
#include <vector>

#include "stream/ZorQelThread.h"
#include "stream/ZorWatchedRun.h"
#include "system/ZorError.h"

namespace {

class Work : public ZorQelThread {
 public:
  explicit Work(std::function<int()> iWork) : _Work(std::move(iWork)) {}
  int Run() override { return _Work(); }

 private:
  std::function<int()> _Work;
};

int RunAll(const std::vector<std::function<int()>>& iWorks, int iAtOnce) {
  std::vector<std::unique_ptr<Work>> works;
  std::vector<ZorQelThread*> threads;
  // The unique pointers own the threads until MultiRun is back; the manager is given bare pointers
  // to the same objects.
  for (const auto& work : iWorks) threads.push_back(works.emplace_back(std::make_unique<Work>(work)).get());
  return ZorQelThreadManager::MultiRun(threads.data(), static_cast<int>(threads.size()), iAtOnce);
}

// A limit of 0 still has to run everything, one at a time, and a limit of 20 equals the number of
// works.
TEST(ThreadManager, RunsEveryThreadOnceAndNeverMoreThanAllowed) {
  for (const int atOnce : {0, 1, 3, 20}) {
    std::atomic<int> running{0}, most{0};
    std::vector<int> runs(20, 0);
    std::vector<std::function<int()>> works;
    for (int& count : runs)
      works.emplace_back([&] {
        const int now = ++running;
        // Raises most to now unless another thread has already stored more. A failed exchange
        // reloads seen, so the comparison is made again with the fresh value.
        for (int seen = most; now > seen && !most.compare_exchange_weak(seen, now);) {
        }
        // Needs no atomic, because each work has a counter of its own.
        ++count;
        --running;
        return 0;
      });
    EXPECT_EQ(RunAll(works, atOnce), 0);
    EXPECT_EQ(runs, std::vector<int>(20, 1)) << atOnce;
    EXPECT_LE(most, std::max(atOnce, 1));
  }
}

// The later thread fails first; the caller still gets the earlier one's error, when all have ended.
TEST(ThreadManager, RaisesTheFirstErrorByThreadOrder) {
  std::atomic<bool> laterFailed{false}, lastEnded{false};
  const std::vector<std::function<int()>> works = {[] { return 5; },
                                                   [&]() -> int {
                                                     while (!laterFailed) std::this_thread::yield();
                                                     ZorRaise(ZorNamedError{12, "Earlier", "Catalog"});
                                                   },
                                                   [&]() -> int {
                                                     laterFailed = true;
                                                     ZorRaise(ZorNamedError{13, "Later", "Catalog"});
                                                   },
                                                   [&] {
                                                     while (!laterFailed) std::this_thread::yield();
                                                     // The delay lets a caller that does not wait for all
                                                     // threads come back while lastEnded is still false.
                                                     std::this_thread::sleep_for(std::chrono::milliseconds(20));
                                                     lastEnded = true;
                                                     return 0;
                                                   }};
  try {
    RunAll(works, 4);
    FAIL() << "no error";
  } catch (ZorXHContext& caught) {
    EXPECT_STREQ(caught.Get()->GetMsgId(), "Earlier");
    EXPECT_TRUE(lastEnded);
  }
  // An exception of another family arrives with its own type.
  EXPECT_THROW(RunAll({[]() -> int { throw std::out_of_range("not of our family"); }}, 1), std::out_of_range);
}

TEST(ThreadManager, AnswersTheFirstCodeThatIsNotGood) {
  // Order in the array decides, so 3 wins over 7 whichever thread ends first.
  EXPECT_EQ(RunAll({[] { return 0; }, [] { return 3; }, [] { return 7; }}, 3), 3);
  EXPECT_EQ(RunAll({}, 4), 0);
}

// Two threads that both need the other, so that one of them isn't the caller's.
TEST(ThreadManager, ThreadsMoveTheBarOfTheRunThatTheyHelpAndEndWithIt) {
  const auto bar = ZorHandle<ZorQelProgressBar>::Adopt(new ZorQelProgressBar);
  const ZorWatchedRun run(bar, 0, 100);
  std::atomic<int> begun{0}, stopped{0};
  const auto work = [&] {
    // Holds each thread until both have begun. With a limit of 1 this would wait for ever.
    for (++begun; begun < 2;) std::this_thread::yield();
    while (bar->GetProgress() < 1) ZorMayGoOn();
    // From here ZorMayGoOn answers false in both threads, which ends their loops.
    bar->RequestStop();
    while (ZorMayGoOn()) {
    }
    ++stopped;
    return 0;
  };
  EXPECT_EQ(RunAll({work, work}, 2), 0);
  EXPECT_EQ(stopped, 2);
}

}  // namespace
