// Runs every creation function many times and tells what piles up: objects that stay in the factory when the result has gone, and
// memory that isn't given back with the factory.
//
//   repeated-runs 1000              all of them
//   repeated-runs 1000 Draft Thick  those whose names hold one of these
#include <malloc.h>

#include <cstdio>
#include <cstdlib>

#include "stream/ZorQelOutput.h"
#include "support/Creations.h"

int main(int iCount, char** iArguments) {
  if (iCount < 2) return 2;
  const int count = std::atoi(iArguments[1]);
  ZorQelOutput::GetOut().SetStream(nullptr);
  ZorQelOutput::GetErr().SetStream(nullptr);
  int bad = 0;
  for (const Creation& creation : FindCreations(iArguments + 2)) {
    // What is made once stays: the first tenth doesn't count. Memory comes and goes a little with the order of runs.
    constexpr double mostBytes = 100;
    const int warm = count / 10;
    double before = 0;
    int leftovers = 0;
    for (int run = 0; run < count + warm; run++) {
      if (run == warm) before = static_cast<double>(mallinfo2().uordblks + mallinfo2().hblkhd);
      CreationInputs inputs;
      creation.Call(inputs, -1, 0, [](ZorBody*) {});
      leftovers += inputs.CountLeftovers();
    }
    const double grown = (static_cast<double>(mallinfo2().uordblks + mallinfo2().hblkhd) - before) / count;
    if (leftovers == 0 && grown < mostBytes) continue;
    bad++;
    std::printf("%s: %g objects and %.0f bytes more each time\n", creation.Name.c_str(), 1. * leftovers / (count + warm), grown);
    std::fflush(stdout);
  }
  std::printf("%d creation functions leave something behind\n", bad);
  return bad == 0 ? 0 : 1;
}
