#pragma once

#include "AutoBase/ZorAutoBaseTrack.h"

class ZorAutoBasePolyLineExtract;
class ZorAutoDraftLinearZone;

// The track along the parting of a draft that hangs from where that of the other side ends.
class ZorBrindleTested ZorAutoDraftPartingFittedTrack : public ZorAutoBaseTrack {
 public:
  ZorAutoDraftPartingFittedTrack(ZorTopOracle* iOracle, ZorAutoBasePolyLineExtract* iExtract)
      : ZorAutoBaseTrack(iOracle), _Extract(iExtract) {}
  const char* GetClassNameW() const override;

  void SetLinearZone(ZorAutoDraftLinearZone* iZone) { _LinearZone = iZone; }
  ZorAutoDraftLinearZone* GetLinearZone() const { return _LinearZone; }
  ZorAutoDraftLinearZone* GetOppositeLinearZone() const { return _OppositeLinearZone; }
  bool FindLinearZone(const ZorListPtr<ZorAutoDraftLinearZone>& iZones);  // the opposite one: it ends on the same extract

 private:
  ZorAutoBasePolyLineExtract* _Extract;
  ZorAutoDraftLinearZone* _OppositeLinearZone = nullptr;
  ZorAutoDraftLinearZone* _LinearZone = nullptr;
};
