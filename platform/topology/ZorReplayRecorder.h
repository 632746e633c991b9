#pragma once

#include <iosfwd>
#include <memory>

#include "topology/ZorTopOperator.h"

// Records operators while it is on, in the whole process: the inputs before the run, so that a run that never ends is on file
// too, and after a good run what it gave. A record holds all that another process needs to run the operator again
// (ZorReplayReader).
//
// An operator is recorded when its `IsRecordable` answers something. Measures between two factories aren't, nor are functions
// that are no operators.
class ZorPlatformAPI ZorReplayRecorder {
 public:
  static bool Start(const char* iFile);       // false when the file can't be written
  static void Start(std::ostream& ioStream);  // not owned
  // False when not all could be written, or nothing is there because what has run can't be recorded.
  static bool Stop();
  static void Miss();  // such a run
  static bool IsOn();

  // One run. Of runs inside one another on a thread the outermost alone is recorded. Nothing that goes wrong here touches the
  // run.
  class ZorPlatformAPI Recording {
   public:
    explicit Recording(ZorQelOperator& iOperator);
    Recording(const Recording&) = delete;
    Recording& operator=(const Recording&) = delete;
    ~Recording();
    void WriteOutput();

   private:
    ZorQelOperator& _Operator;
    std::uint32_t _Number = 0;  // of the record; 0 when there is none
  };
};
