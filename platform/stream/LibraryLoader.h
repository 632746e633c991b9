#pragma once

#include "system/ZorExport.h"

// Letters, digits and underscores only: what a record may name as an operator, and a stream factory as a library.
bool ZorIsPlainName(const char* iName);

// Loads the shared library of that plain name, from where the platform's own library lies or from the system's places, and keeps
// it.
bool ZorLoadLibrary(const char* iLibrary);
// The function that the library exports, or null.
void* ZorFindInLibrary(const char* iLibrary, const char* iFunction);
