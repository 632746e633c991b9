#include "stream/LibraryLoader.h"

#include <dlfcn.h>

#include <algorithm>
#include <cstring>
#include <string>

bool ZorIsPlainName(const char* iName) {
  static constexpr std::size_t longestName = 200;
  const std::size_t length = iName ? strnlen(iName, longestName + 1) : 0;
  return length > 0 && length <= longestName && std::all_of(iName, iName + length, [](char letter) {
           return (letter >= 'a' && letter <= 'z') || (letter >= 'A' && letter <= 'Z') || (letter >= '0' && letter <= '9') ||
                  letter == '_';
         });
}

static std::string GetOwnFolder() {
  Dl_info place{};
  if (!dladdr(reinterpret_cast<void*>(&GetOwnFolder), &place) || !place.dli_fname) return {};
  const std::string path = place.dli_fname;
  const std::size_t slash = path.rfind('/');
  return slash == std::string::npos ? std::string() : path.substr(0, slash + 1);
}

static void* OpenLibrary(const char* iLibrary) {
  if (!ZorIsPlainName(iLibrary)) return nullptr;
  const std::string file = std::string("lib") + iLibrary + ".so";
  if (void* const loaded = dlopen(file.c_str(), RTLD_NOW | RTLD_NOLOAD)) return loaded;
  if (void* const neighbour = dlopen((GetOwnFolder() + file).c_str(), RTLD_NOW)) return neighbour;
  return dlopen(file.c_str(), RTLD_NOW);
}

bool ZorLoadLibrary(const char* iLibrary) { return OpenLibrary(iLibrary) != nullptr; }

void* ZorFindInLibrary(const char* iLibrary, const char* iFunction) {
  void* const library = OpenLibrary(iLibrary);
  return library ? dlsym(library, iFunction) : nullptr;
}
