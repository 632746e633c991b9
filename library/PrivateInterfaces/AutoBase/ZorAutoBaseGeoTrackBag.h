#pragma once

#include "AutoBase/ZorAutoBaseGeoTrack.h"

// Holds geo-tracks under keys, each key once: 0 side +1, 1 side -1, 2 end +1, 3 end -1.
class ZorBrindleTested ZorAutoBaseGeoTrackBag : public ZorOracleObject {
 public:
  using ZorOracleObject::ZorOracleObject;
  ZorAutoBaseGeoTrackBag(const ZorAutoBaseGeoTrackBag&) = delete;
  ZorAutoBaseGeoTrackBag& operator=(const ZorAutoBaseGeoTrackBag&) = delete;
  const char* GetClassNameW() const override;
  void Add(ZorAutoBaseGeoTrack* iGeoTrack, int iKey);  // a key that is there already is an internal error
  ZorAutoBaseGeoTrack* Get(int iKey) const;            // null when there is none
  ZorAutoBaseGeoTrack* GetSideGeoTrack(int iSide) const;
  ZorAutoBaseGeoTrack* GetEndGeoTrack(int iEnd) const;
  void AddAllTo(ZorAutoBaseGeoTrackBag& ioOther) const;
  void RemoveAll();

 private:
  std::vector<ZorHandle<ZorAutoBaseGeoTrack>> _GeoTracks;
  ZorRawCollint _Keys;
};
