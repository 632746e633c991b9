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

std::ostream* ZorQelOutput::SetStream(std::ostream* iStream) { return std::exchange(_Stream, iStream); }

void ZorQelOutput::SetSetprecisionFormat(int iDigits) { *this << std::setprecision(iDigits); }
