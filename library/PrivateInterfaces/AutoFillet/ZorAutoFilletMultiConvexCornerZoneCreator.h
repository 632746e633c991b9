#pragma once

#include "AutoBase/ZorAutoBaseHardZoneCreator.h"

class ZorAutoFilletBitangentLinearZone;

// Takes corners of three fillets that aren't all of one convexity. The corner may also be a short bone with the joints at its
// ends, where the fillets meet together.
class ZorBrindleTested ZorAutoFilletMultiConvexCornerZoneCreator : public ZorAutoBaseHardZoneCreator {
 public:
  using ZorAutoBaseHardZoneCreator::ZorAutoBaseHardZoneCreator;
  const char* GetClassNameW() const override;
  bool IsConcerned(ZorAutoBaseSkeletonElement* iElement) override;
  HRESULT CreateZones(ZorAutoBaseSkeletonElement* iElement, ZorListPtr<ZorAutoBaseZone>& ioZones,
                      ZorListPtr<ZorAutoBaseTrack>& ioTracks, ZorListPtrZorAutoBaseBuildableObject& ioObjects) override;

 private:
  struct OddFillet {
    ZorAutoBaseSkeletonCartilage* Cartilage = nullptr;
    ZorAutoFilletBitangentLinearZone* Zone = nullptr;  // null when there is no such corner
  };
  OddFillet FindOddFillet(ZorAutoBaseSkeletonElement* iElement) const;
  ZorAutoBasePolyLineExtract* FindSupportExtract(const ZorAutoBaseSkeletonCartilage* iOdd) const;
};
