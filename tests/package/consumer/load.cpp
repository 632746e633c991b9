// Like a replay tool: knows the platform alone, loads the library by its name and asks for a class of it.
#include <dlfcn.h>

#include "system/ZorMetaClass.h"

static bool CanCreate() {
  const auto creator = ZorHandle<ZorICreateInstance>::Adopt(
      static_cast<ZorICreateInstance*>(ZorInstantiateInterface("ZorBrinopStreamFactory", ZorICreateInstance::ClassId())));
  void* created = nullptr;
  if (!creator || creator->CreateInstance(&created) != S_OK || !created) return false;
  static_cast<ZorBaseUnknown*>(created)->Release();
  return true;
}

int main(int, char** iArguments) {
  const bool before = CanCreate();
  void* const library = dlopen(iArguments[1], RTLD_NOW);
  const bool loaded = library && CanCreate();
  if (library) dlclose(library);
  return !before && loaded && CanCreate() ? 0 : 1;
}
