#include <Standard_OutOfMemory.hxx>

#include "engine/ZorEngineAccess.h"
#include "stream/ZorWatchedRun.h"
#include "system/ZorNamedErrors.h"

static const char* TextOf(const Standard_Failure& iFailure) {
  const char* const message = iFailure.GetMessageString();
  return message && *message ? message : iFailure.DynamicType()->Name();
}

void CallEngine(const char* iWhat, const std::function<void()>& iCall) {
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
