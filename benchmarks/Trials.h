#pragma once

// Work that may crash or never end, as some solids make the engine do, each piece in a process of its own.

#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <cstdio>
#include <functional>

struct Score {
  int Right = 0, Tried = 0;
  double Time = 0;  // ms
  void Print(const char* iName) const {
    std::printf("  %s: %d of %d right, %.0f ms each\n", iName, Right, Tried, Time / std::max(1, Tried));
  }
};

// The work answers whether its result is right, and how long it took.
inline void Try(Score& ioScore, const std::function<bool(double& oTime)>& iWork) {
  constexpr unsigned longest = 60;  // s
  int pipes[2];
  if (pipe(pipes) != 0) return;
  std::fflush(stdout);
  struct {
    bool IsRight;
    double Time;
  } answer{false, 1000. * longest};
  const pid_t child = fork();
  if (child == 0) {
    alarm(longest);
    answer.IsRight = iWork(answer.Time);
    std::fflush(stdout);
    _exit(write(pipes[1], &answer, sizeof answer) == sizeof answer ? 0 : 1);
  }
  close(pipes[1]);
  const bool hasAnswer = read(pipes[0], &answer, sizeof answer) == sizeof answer;
  close(pipes[0]);
  waitpid(child, nullptr, 0);
  ioScore.Tried++;
  ioScore.Right += hasAnswer && answer.IsRight;
  ioScore.Time += answer.Time;
}
