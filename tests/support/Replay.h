#pragma once

#include <functional>
#include <string>

// Records what this work runs and runs it again in a program that knows the platform alone: it finds the library by its name, and
// the loaders through the stream factory. The last line of that program's report, or nothing when it isn't built.
std::string ReplayElsewhere(const std::function<void()>& iWork);
