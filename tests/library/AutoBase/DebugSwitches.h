#pragma once

#include <cstdlib>
#include <string>
#include <vector>

#include "AutoBase/ZorAUTOOPDEBUG.h"

// The variables, in debug mode, until the end of the block.
class Switched {
 public:
  explicit Switched(std::vector<std::string> iNames, bool iDebugMode = true) : _Names(std::move(iNames)) {
    if (iDebugMode) _Names.emplace_back("ZorMathDebugMode");
    for (const std::string& name : _Names) setenv(name.c_str(), "1", 1);
    ZorAUTOOPDEBUG::Init();
  }
  ~Switched() {
    for (const std::string& name : _Names) unsetenv(name.c_str());
    ZorAUTOOPDEBUG::Init();
  }

 private:
  std::vector<std::string> _Names;
};

// Of what is displayed for debugging.
inline int CountShownLines(const std::string& iOutput) {
  int count = 0;
  for (std::size_t at = 0; (at = iOutput.find("  * line (", at)) != std::string::npos; ++at) ++count;
  return count;
}
