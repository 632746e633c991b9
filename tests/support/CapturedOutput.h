#pragma once

#include <sstream>
#include <string>

#include "stream/ZorQelOutput.h"

// Standard output of the library as text, while it lives.
class CapturedOutput {
 public:
  CapturedOutput() : _Before(ZorQelOutput::GetOut().SetStream(&_Text)) {}
  ~CapturedOutput() { ZorQelOutput::GetOut().SetStream(_Before); }
  std::string Get() const { return _Text.str(); }

 private:
  std::ostringstream _Text;
  std::ostream* _Before;
};
