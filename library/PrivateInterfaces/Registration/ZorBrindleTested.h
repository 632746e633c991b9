#pragma once

// What modules of the library share with one another, not with its callers. Tests see it too, where they are built.
#ifdef ZorBrindleWithTests
#define ZorBrindleTested __attribute__((visibility("default")))
#else
#define ZorBrindleTested
#endif
