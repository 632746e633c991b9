/*
 * Records a piece of work to a temporary file, lets a program beside the test executable replay it
 * in a process of its own, and returns the last line of its report.
 */
#include "Replay.h"

#include <gtest/gtest.h>
#include <unistd.h>

#include <cstdio>
#include <filesystem>

#include "topology/ZorReplayRecorder.h"

std::string ReplayElsewhere(const std::function<void()>& iWork) {
  const std::filesystem::path program = std::filesystem::read_symlink("/proc/self/exe").parent_path() / "example-replay";
  if (!std::filesystem::exists(program)) return "";
  // The process id keeps test processes that run at once from sharing a file.
  const std::string file = testing::TempDir() + "Replay." + std::to_string(getpid());
  EXPECT_TRUE(ZorReplayRecorder::Start(file.c_str()));
  iWork();
  EXPECT_TRUE(ZorReplayRecorder::Stop());
  FILE* const replay = popen((program.string() + " " + file).c_str(), "r");
  std::string report;
  for (char text[256]; fgets(text, sizeof text, replay);) report += text;
  EXPECT_EQ(pclose(replay), 0) << report;
  std::filesystem::remove(file);
  while (report.ends_with('\n')) report.pop_back();
  // With a single line rfind finds nothing, and npos + 1 wraps to 0, so the whole report is
  // returned.
  return report.substr(report.rfind('\n') + 1);
}
