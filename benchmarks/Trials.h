#pragma once

// Work that may crash or never end, as some solids make the engine do, each piece in a process of its own.

#include <sys/resource.h>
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

// What the work answers; the answer as it is made when there is none.
template <class Answer, class Work>
Answer RunApart(const Work& iWork, unsigned iSeconds = 60) {
  int pipes[2];
  Answer answer;
  if (pipe(pipes) != 0) return answer;
  std::fflush(stdout);
  const pid_t child = fork();
  if (child == 0) {
    const rlimit longest{iSeconds, iSeconds};  // of its own, however busy the machine is
    setrlimit(RLIMIT_CPU, &longest);
    try {
      iWork(answer);
    } catch (...) {  // a failure like any other
      _exit(1);
    }
    std::fflush(stdout);
    _exit(write(pipes[1], &answer, sizeof answer) == sizeof answer ? 0 : 1);
  }
  close(pipes[1]);
  if (read(pipes[0], &answer, sizeof answer) != sizeof answer) answer = {};
  close(pipes[0]);
  waitpid(child, nullptr, 0);
  return answer;
}

// The work answers whether its result is right, and how long it took.
inline void Try(Score& ioScore, const std::function<bool(double& oTime)>& iWork) {
  constexpr unsigned longest = 60;  // s
  struct Answer {
    bool IsRight = false;
    double Time = 1000. * longest;
  };
  const auto answer = RunApart<Answer>([&](Answer& ioAnswer) { ioAnswer.IsRight = iWork(ioAnswer.Time); }, longest);
  ioScore.Tried++;
  ioScore.Right += answer.IsRight;
  ioScore.Time += answer.Time;
}
