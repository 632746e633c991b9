/*
 * Reads environment variables and clocks, and keeps debug switches and trace channels shut outside
 * debug mode. Integer switches are read by way of the text switches, so one condition governs
 * both. Channels are made on the first request for a name and shared by later ones. A timer stores
 * two start readings and subtracts them from later ones.
 */
#include "system/ZorEnvironment.h"

#include <cstdlib>
#include <ctime>
#include <map>
#include <mutex>
#include <string>

const char* ZorGetEnv(const char* iName) { return iName ? std::getenv(iName) : nullptr; }

// Set by an application that wants its switches read without the variable.
constinit int ZorMathDebug::_Once = 0;
constinit int ZorMathDebug::_OnceForGetEnv = 0;

// With constinit the compiler rejects an initialiser that would have to run at start-up, so static
// constructors elsewhere find these values ready.
static constinit ZorMathDebug facility;
constinit ZorMathDebug* ZorMathDebug::_Debug = &facility;

int ZorMathDebug::GetDebugOnly() { return ZorGetEnv("ZorMathDebugMode") != nullptr; }

const char* ZorMathDebug::_stringGetEnv(const char* iName) {
  return _OnceForGetEnv || GetDebugOnly() ? ZorGetEnv(iName) : nullptr;
}

int ZorMathDebug::_integerGetEnv(const char* iName) {
  const char* const text = _stringGetEnv(iName);
  // Text that doesn't start with a number gives 0, just as an unset variable does; "12ab" gives
  // 12.
  return text ? static_cast<int>(std::strtol(text, nullptr, 10)) : 0;
}

ZorMathDebug* ZorMathDebug::CreateChannel(const char* iName, const char*, int, const char*, int) {
  // _Once is enough to get a channel, but its IsActive reads the variable under the condition of
  // _stringGetEnv.
  if (!iName || !(_Once || GetDebugOnly())) return nullptr;
  static std::mutex lock;
  static auto* const channels = new std::map<std::string, ZorMathDebug>;  // handles are kept until the process ends
  const std::lock_guard guard(lock);
  // A map doesn't move its nodes, so channel and name keep their addresses while others are added.
  const auto channel = channels->try_emplace(iName).first;
  channel->second._Name = channel->first.c_str();
  return &channel->second;
}

int ZorDevelopmentStage() { return 0; }
bool ZorQelDebugAvailable() { return ZorMathDebug::GetDebugOnly() != 0; }

int ZorQelDeclareLibraryLoading(int iLibrary) { return iLibrary > 0; }

static double ReadClock(clockid_t iClock) {
  timespec now{};
  clock_gettime(iClock, &now);
  return static_cast<double>(now.tv_sec) + 1e-9 * static_cast<double>(now.tv_nsec);
}

void ZorTimer::Start() {
  // The monotonic clock doesn't jump when somebody sets the system time.
  _Elapsed = ReadClock(CLOCK_MONOTONIC);
  _Cpu = ReadClock(CLOCK_PROCESS_CPUTIME_ID);
}
double ZorTimer::GetElapsed() const { return ReadClock(CLOCK_MONOTONIC) - _Elapsed; }
double ZorTimer::GetCpu() const { return ReadClock(CLOCK_PROCESS_CPUTIME_ID) - _Cpu; }
