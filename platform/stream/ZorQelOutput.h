#pragma once

#include <ostream>

#include "system/ZorExport.h"
#include "system/ZorString.h"

// The text output of dumps and traces.
class ZorPlatformAPI ZorQelOutput {
 public:
  explicit ZorQelOutput(std::ostream* iStream) : _Stream(iStream) {}
  static ZorQelOutput& GetOut();
  static ZorQelOutput& GetErr();
  std::ostream* SetStream(std::ostream* iStream);  // null is silent; answers the former one
  bool IsSilent() const { return !_Stream; }
  void SetSetprecisionFormat(int iDigits);
  template <class T>
  ZorQelOutput& operator<<(const T& iValue) {
    if (_Stream) *_Stream << iValue;
    return *this;
  }
  ZorQelOutput& operator<<(const ZorString& iText) { return *this << iText.GetText(); }

 private:
  std::ostream* _Stream;
};
