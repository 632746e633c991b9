// Runs every creation function many times and tells what piles up: objects that stay in the factory when the result has gone, and
// memory that isn't given back with the factory.
//
//   repeated-runs 1000              all of them
//   repeated-runs 1000 Draft Thick  those whose names hold one of these
#include <malloc.h>

#include <cstdio>
#include <cstdlib>
#include <thread>

#include "stream/ZorQelOutput.h"
#include "support/Creations.h"

int main(int iCount, char** iArguments) {
  if (iCount < 2) return 2;
  const int count = std::atoi(iArguments[1]);
  ZorQelOutput::GetOut().SetStream(nullptr);
  ZorQelOutput::GetErr().SetStream(nullptr);
  mallopt(M_ARENA_MAX, 1);  // all threads take from the memory that is measured
  int bad = 0;
  for (const Creation& creation : FindCreations(iArguments + 2)) {
    int leftovers = 0;
    // What a thread has made ready for its next runs goes with it.
    const auto measureAfter = [&](int runs) {
      std::thread([&] {
        for (int run = 0; run < runs; run++) {
          CreationInputs inputs;
          creation.Call(inputs, -1, 0, [](ZorBody*) {});
          leftovers += inputs.CountLeftovers();
        }
      }).join();
      return static_cast<double>(mallinfo2().uordblks + mallinfo2().hblkhd);
    };
    // What is made once stays, and the allocator keeps some memory for each thread of the engine.
    constexpr double kept = 3e5;
    const int warm = 1 + count / 10;
    const double before = measureAfter(warm), grown = measureAfter(count) - before;
    if (leftovers == 0 && grown < kept) continue;
    bad++;
    std::printf("%s: %g objects and %.0f bytes more each time\n", creation.Name.c_str(), 1. * leftovers / (count + warm),
                grown / count);
    std::fflush(stdout);
  }
  std::printf("%d creation functions leave something behind\n", bad);
  return bad == 0 ? 0 : 1;
}
