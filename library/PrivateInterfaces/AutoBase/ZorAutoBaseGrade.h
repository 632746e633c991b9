#pragma once

#include "Registration/ZorBrindleTested.h"

// How well something goes with a given object. What sign and size mean is the grader's matter.
class ZorBrindleTested ZorAutoBaseGrade {
 public:
  virtual ~ZorAutoBaseGrade();
  void Set(void* iObject, double iValue) {
    _Object = iObject;
    _Value = iValue;
  }
  void* GetObject() const { return _Object; }
  double GetValue() const { return _Value; }

 private:
  void* _Object = nullptr;
  double _Value = 0;
};
