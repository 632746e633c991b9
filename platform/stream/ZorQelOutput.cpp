#include "stream/ZorQelOutput.h"

#include <iomanip>
#include <iostream>
#include <utility>

ZorQelOutput& ZorQelOutput::GetOut() {
  static ZorQelOutput output(&std::cout);
  return output;
}

ZorQelOutput& ZorQelOutput::GetErr() {
  static ZorQelOutput output(&std::cerr);
  return output;
}

// Who silences the output doesn't want to read errors either, unless they go somewhere of their own.
std::ostream* ZorQelOutput::SetStream(std::ostream* iStream) {
  static bool areErrorsSilencedToo = false;
  ZorQelOutput& errors = GetErr();
  if (this == &errors) {
    areErrorsSilencedToo = false;
  } else if (this == &GetOut()) {
    if (!iStream && errors._Stream == &std::cerr) {
      errors._Stream = nullptr;
      areErrorsSilencedToo = true;
    } else if (iStream && std::exchange(areErrorsSilencedToo, false)) {
      errors._Stream = &std::cerr;
    }
  }
  return std::exchange(_Stream, iStream);
}

void ZorQelOutput::SetSetprecisionFormat(int iDigits) { *this << std::setprecision(iDigits); }
