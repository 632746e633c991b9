#include <Standard_OutOfMemory.hxx>
#include <cstdlib>

#include "engine/ZorEngineAccess.h"
#include "stream/ZorWatchedRun.h"
#include "system/ZorNamedErrors.h"

static const char* TextOf(const Standard_Failure& iFailure) {
  const char* const message = iFailure.GetMessageString();
  return message && *message ? message : iFailure.DynamicType()->Name();
}

// For each face that it meshes or cuts the engine takes blocks of half a megabyte and gives them back at once. The C library
// hands such blocks on to the system each time, which then has to clear new ones, until it has seen a larger one come and go.
static bool KeepFreedBlocks() {
  constexpr std::size_t larger = 16 << 20;
  void* volatile block = std::malloc(larger);
  std::free(block);
  return true;
}

void CallEngine(const char* iWhat, const std::function<void()>& iCall) {
  [[maybe_unused]] static const bool areKept = KeepFreedBlocks();
  ZorGoOn();
  try {
    iCall();
  } catch (const ZorXHContext&) {
    throw;
  } catch (const Standard_OutOfMemory&) {
    ZorRaise<ZorQelNoMoreMemoryError>(ZorErrors::TopOpIntAllGeo, iWhat, "no more memory");
  } catch (const Standard_Failure& failure) {
    ZorRaise<TopologicalOperatorsInternalError>(ZorErrors::TopOpIntAllGeo, iWhat, TextOf(failure));
  } catch (const std::bad_alloc&) {
    ZorRaise<ZorQelNoMoreMemoryError>(ZorErrors::TopOpIntAllGeo, iWhat, "no more memory");
  } catch (const std::exception& failure) {
    ZorRaise<TopologicalOperatorsInternalError>(ZorErrors::TopOpIntAllGeo, iWhat, failure.what());
  }
}

void RaiseGeometryFailure(const char* iWhat, const Standard_Failure& iFailure) {
  ZorRaise<ZorGeoObIntError>(ZorErrors::TopOpIntAllGeo, iWhat, TextOf(iFailure));
}
