/*
 * Keeps tracks in two parallel lists, one of tracks and one of their keys. Keys 0 and 1 are the
 * sides +1 and -1, keys 2 and 3 the ends +1 and -1.
 */
#include "AutoBase/ZorAutoBaseGeoTrackBag.h"

const char* ZorAutoBaseGeoTrackBag::GetClassNameW() const { return "ZorAutoBaseGeoTrackBag"; }

// A key may be used once only; a second track under it raises an internal error.
void ZorAutoBaseGeoTrackBag::Add(ZorAutoBaseGeoTrack* iGeoTrack, int iKey) {
  if (_Keys.Locate(iKey)) AutoFilletInternalError();
  _GeoTracks.emplace_back(iGeoTrack);
  _Keys.Append(iKey);
}
ZorAutoBaseGeoTrack* ZorAutoBaseGeoTrackBag::Get(int iKey) const {
  const int place = _Keys.Locate(iKey);
  return place ? _GeoTracks[static_cast<std::size_t>(place) - 1] : nullptr;
}
ZorAutoBaseGeoTrack* ZorAutoBaseGeoTrackBag::GetSideGeoTrack(int iSide) const {
  if (iSide == 1 || iSide == -1) return Get(iSide > 0 ? 0 : 1);
  ZorQelnull();
  return nullptr;
}
ZorAutoBaseGeoTrack* ZorAutoBaseGeoTrackBag::GetEndGeoTrack(int iEnd) const {
  if (iEnd == 1 || iEnd == -1) return Get(iEnd > 0 ? 2 : 3);
  ZorQelnull();
  return nullptr;
}
void ZorAutoBaseGeoTrackBag::AddAllTo(ZorAutoBaseGeoTrackBag& ioOther) const {
  // Raises an error if the other bag already has one of the keys.
  for (std::size_t i = 0; i < _GeoTracks.size(); ++i) ioOther.Add(_GeoTracks[i], _Keys[static_cast<int>(i) + 1]);
}
void ZorAutoBaseGeoTrackBag::RemoveAll() {
  _GeoTracks.clear();
  _Keys.Empty();
}
