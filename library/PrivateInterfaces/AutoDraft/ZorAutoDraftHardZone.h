#pragma once

#include "AutoBase/ZorAutoBaseHardZone.h"
#include "AutoBase/ZorAutoBaseHardZoneCreator.h"

// The corner between strips.
class ZorBrindleTested ZorAutoDraftHardZone : public ZorAutoBaseHardZone {
 public:
  using ZorAutoBaseHardZone::ZorAutoBaseHardZone;
  const char* GetClassNameW() const override;
  const char* GetTypeName() override;
  void CreateDefaultConstructor() override;
  ZorAutoDraftHardZone* AsDraftHardZone() override;

  // How long a strip has to be that goes on into the corner along the track, from that end of it. -1 where none hangs there.
  double ComputeDraftSkinHeight(const ZorAutoBasePolyLineExtractTrack* iTrack, int iEnd, const ZorMathVector& iPullingDirection,
                                double iDraftAngle, int iMode, const ZorPersistentBody* iBody) const;
};

// Takes the joints where there is something to close.
class ZorBrindleTested ZorAutoDraftHardZoneCreator : public ZorAutoBaseHardZoneCreator {
 public:
  using ZorAutoBaseHardZoneCreator::ZorAutoBaseHardZoneCreator;
  bool IsConcerned(ZorAutoBaseSkeletonElement* iElement) override;
  HRESULT CreateZones(ZorAutoBaseSkeletonElement* iElement, ZorListPtr<ZorAutoBaseZone>& ioZones,
                      ZorListPtr<ZorAutoBaseTrack>& ioTracks, ZorListPtrZorAutoBaseBuildableObject& ioObjects) override;

 private:
  bool HasTransitions(const ZorAutoBaseSkeletonJoint& iJoint) const;
};
