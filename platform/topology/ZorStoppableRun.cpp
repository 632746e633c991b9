#include "topology/ZorStoppableRun.h"

#include "geometry/ZorGeoFactory.h"
#include "stream/ZorWatchedRun.h"

// Tags rise: a point that comes and goes tells the newest.
static long GetNewestTag(ZorGeoFactory* iFactory) {
  return ZorTemporary<ZorPoint>(iFactory->CreatePoint(ZorMathPoint()))->GetPersistentTag();
}

// The factory lets go of all of them. What something older has come to use lives on with it.
static void RemoveNewerObjects(ZorGeoFactory* iFactory, long iNewestTag) {
  for (long tag = GetNewestTag(iFactory); tag > iNewestTag; tag--) iFactory->Remove(iFactory->FindObject(tag), 0);
}

bool ZorRunUntilStopped(ZorGeoFactory* iFactory, ZorQelProgressBar* iBar, double iFrom, double iTo,
                        const std::function<void()>& iWork) {
  if (!iBar) {
    iWork();
    return true;
  }
  const ZorWatchedRun watched(iBar, iFrom, iTo);
  const long newestTag = GetNewestTag(iFactory);
  try {
    iWork();
  } catch (...) {
    if (!watched.IsStopped()) throw;
  }
  if (!watched.IsStopped()) iBar->SetProgress(iTo);
  if (!watched.IsStopped()) return true;
  RemoveNewerObjects(iFactory, newestTag);
  return false;
}
