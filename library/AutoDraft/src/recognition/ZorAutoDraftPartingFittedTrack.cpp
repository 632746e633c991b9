/*
 * Links a fitted track to the first linear zone in the list whose draft couple has, on either
 * side, the same stretch of polyline as the track's own extract.
 */
#include "AutoDraft/ZorAutoDraftPartingFittedTrack.h"

#include "AutoDraft/ZorAutoDraftLinearZone.h"
#include "AutoDraft/ZorAutoDraftPolyLineExtractCouple.h"

using Track = ZorAutoDraftPartingFittedTrack;

const char* Track::GetClassNameW() const { return "ZorAutoDraftPartingFittedTrack"; }

bool Track::FindLinearZone(const ZorListPtr<ZorAutoDraftLinearZone>& iZones) {
  _OppositeLinearZone = nullptr;
  // Extracts are compared by content, not by address: same polyline, same index range and same
  // number of points.
  const auto isSame = [this](const ZorAutoBasePolyLineExtract* extract) {
    int first = 0, last = 0, ownFirst = 0, ownLast = 0;
    if (!extract || extract->GetPolyLine() != _Extract->GetPolyLine()) return false;
    extract->GetIndexRange(first, last);
    _Extract->GetIndexRange(ownFirst, ownLast);
    return first == ownFirst && last == ownLast && extract->GetNbPolyPoints() == _Extract->GetNbPolyPoints();
  };
  for (ZorAutoDraftLinearZone* const zone : iZones) {
    const ZorAutoBasePolyLineExtractCouple* const couple = zone ? zone->GetDraftCouple() : nullptr;
    // A missing zone or couple ends the whole search with an error, even if a later zone would
    // match.
    if (!couple || !_Extract) {
      ZorQelnull();
      return false;
    }
    if (!isSame(couple->GetExtract(-1)) && !isSame(couple->GetExtract(1))) continue;
    _OppositeLinearZone = zone;
    return true;
  }
  return false;
}
