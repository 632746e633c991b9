// Records a sound run of every creation function, damages the records and runs what can still be read. Tells which of them crash,
// raise foreign exceptions or run too long: over a second, and over ten times as long as the sound one.
//
//   damaged-records 100000              that many in all
//   damaged-records 100000 Draft Thick  of creation functions whose names hold one of these
//   SEED=5 damaged-records 1 Draft      that one again, as it is told, with the numbers that have changed
//
// PATIENCE=10 in the environment gives all of them ten times as long.
#include <sys/mman.h>
#include <sys/time.h>
#include <sys/wait.h>
#include <unistd.h>

#include <cmath>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <limits>
#include <random>
#include <sstream>

#include "stream/ZorQelOutput.h"
#include "support/Creations.h"
#include "topology/ZorReplayFile.h"
#include "topology/ZorReplayReader.h"
#include "topology/ZorReplayRecorder.h"

namespace {

struct SoundRun {
  std::string Name, File;
  double Seconds = 0;
};

double GetSeconds() { return static_cast<double>(std::clock()) / CLOCKS_PER_SEC; }

void Replay(const std::string& iFile) {
  std::istringstream file(iFile);
  ZorReplayReader reader(file);
  while (reader.Next())
    if (ZorQelOperator* const replayed = reader.GetOperator()) {
      try {
        replayed->Run();
        std::ostringstream report;
        ZorQelOutput output(&report);
        reader.CompareOutput(output);
      } catch (const ZorXHContext&) {  // refused
      }
    }
}

std::vector<SoundRun> RecordSoundRuns(const char* const* iNames) {
  std::vector<SoundRun> runs;
  for (const Creation& creation : FindCreations(iNames)) {
    std::ostringstream file;
    {
      CreationInputs inputs;
      ZorReplayRecorder::Start(file);
      creation.Call(inputs, -1, 0, [](ZorBody*) {});
      ZorReplayRecorder::Stop();
    }
    SoundRun run{creation.Name, file.str()};
    if (run.File.size() <= sizeof ZorReplaySignature + sizeof(ZorReplayChunk)) continue;
    const double start = GetSeconds();
    Replay(run.File);
    run.Seconds = GetSeconds() - start;
    runs.push_back(run);
  }
  return runs;
}

// One to four places of the first run's inputs: a number that is none or far too large, another byte, a bit, or a lost end. The
// checksum fits again, so that the damage gets farther than that.
std::string Damage(const std::string& iFile, std::mt19937& ioRandom, bool iIsTold) {
  std::string file = iFile;
  ZorReplayChunk chunk;
  char* const head = file.data() + sizeof ZorReplaySignature;
  std::memcpy(&chunk, head, sizeof chunk);
  char* const bytes = head + sizeof chunk;
  const auto pick = [&](std::size_t count) { return std::uniform_int_distribution<std::size_t>(0, count - 1)(ioRandom); };
  // Numbers are what operators compute with: a field of them begins with this letter.
  std::vector<std::size_t> numbers;
  for (std::size_t place = 0; place + 9 <= chunk.Size; place++)
    if (std::strchr("dpvt", bytes[place]) && bytes[place]) numbers.push_back(place + 1);
  constexpr double nothing = std::numeric_limits<double>::quiet_NaN(), endless = std::numeric_limits<double>::infinity();
  constexpr double values[] = {nothing, endless, -endless, 1e300, 1e31, 1e12, -1e7, 1e-300, 0, -1, 1e3, 1e5, 0.1};
  for (std::size_t left = 1 + pick(4); left > 0; left--) {
    const std::size_t way = pick(4);
    if (way <= 1 && !numbers.empty())
      std::memcpy(bytes + numbers[pick(numbers.size())], &values[pick(std::size(values))], sizeof(double));
    else if (way == 2)
      bytes[pick(chunk.Size)] = static_cast<char>(pick(256));
    else
      bytes[pick(chunk.Size)] ^= static_cast<char>(1 << pick(8));
  }
  const char* const sound = iFile.data() + (bytes - file.data());
  for (const std::size_t place : iIsTold ? numbers : std::vector<std::size_t>())
    if (std::memcmp(bytes + place, sound + place, sizeof(double)) != 0) {
      double was, is;
      std::memcpy(&was, sound + place, sizeof was);
      std::memcpy(&is, bytes + place, sizeof is);
      std::printf("at %zu %g becomes %g\n", place, was, is);
    }
  chunk.Checksum = ZorGetChecksum(std::as_bytes(std::span(bytes, chunk.Size)));
  std::memcpy(head, &chunk, sizeof chunk);
  return file;
}

}  // namespace

int main(int iCount, char** iArguments) {
  if (iCount < 2) return 2;
  const unsigned count = static_cast<unsigned>(std::strtoul(iArguments[1], nullptr, 10));
  const char* const seed = std::getenv("SEED");
  const char* const patienceText = std::getenv("PATIENCE");
  const double patience = patienceText ? std::atof(patienceText) : 1;
  const unsigned first = seed ? static_cast<unsigned>(std::strtoul(seed, nullptr, 10)) : 1;
  ZorQelOutput::GetOut().SetStream(nullptr);
  ZorQelOutput::GetErr().SetStream(nullptr);
  const std::vector<SoundRun> runs = RecordSoundRuns(iArguments + 2);
  std::printf("%zu creation functions leave records\n", runs.size());
  std::fflush(stdout);
  if (runs.empty()) return 2;

  // A process goes on until it dies; the next one begins after the record that killed it.
  auto* const now =
      static_cast<unsigned*>(mmap(nullptr, sizeof(unsigned), PROT_READ | PROT_WRITE, MAP_SHARED | MAP_ANONYMOUS, -1, 0));
  const auto replay = [&](unsigned from, unsigned end) {  // answers how that has ended; 0: well
    *now = from;
    if (const pid_t worker = fork(); worker == 0) {
      for (; *now < end; ++*now) {
        std::mt19937 random(*now);
        const SoundRun& run = runs[*now % runs.size()];
        const std::string file = Damage(run.File, random, count == 1);
        const double limit = patience * std::max(1.0, 10 * run.Seconds);
        itimerval timer{{0, 0}, {static_cast<time_t>(limit), static_cast<suseconds_t>(1e6 * std::fmod(limit, 1))}};
        setitimer(ITIMER_PROF, &timer, nullptr);
        Replay(file);
      }
      std::fflush(stdout);
      std::_Exit(0);
    }
    int status = 0;
    wait(&status);
    return status;
  };
  const auto isLate = [](int status) { return WIFSIGNALED(status) && WTERMSIG(status) == SIGPROF; };
  unsigned bad = 0;
  for (unsigned next = first; next < first + count;) {
    int status = replay(next, first + count);
    if (status == 0) break;
    const unsigned fatal = *now;
    next = fatal + 1;
    // A busy machine makes all runs seem longer: late is what is so again and again.
    for (int tries = 0; tries < 3 && isLate(status); tries++) status = replay(fatal, next);
    if (status == 0) continue;
    std::printf("%s, SEED=%u: %s\n", runs[fatal % runs.size()].Name.c_str(), fatal,
                isLate(status)        ? "runs too long"
                : WIFSIGNALED(status) ? strsignal(WTERMSIG(status))
                                      : "fails");
    std::fflush(stdout);
    bad++;
  }
  std::printf("%u of %u damaged records do harm\n", bad, count);
  return bad == 0 ? 0 : 1;
}
