#include "system/ZorEnvironment.h"

// The library's own number among those that declare themselves to the platform.
[[maybe_unused]] static const int declaredLibrary = ZorQelDeclareLibraryLoading(11);
