#pragma once

#include "AutoBase/ZorAutoBaseHardZoneCreator.h"

class ZorAutoBaseLinearZone;

// Makes a linear zone of each bone, with its tracks and ends. The virtual operations keep this order.
class ZorBrindleTested ZorAutoBaseLinearZoneCreator : public ZorAutoBaseHardZoneCreator {
 public:
  using ZorAutoBaseHardZoneCreator::ZorAutoBaseHardZoneCreator;
  const char* GetClassNameW() const override;
  bool IsConcerned(ZorAutoBaseSkeletonElement* iElement) override;
  HRESULT CreateZones(ZorAutoBaseSkeletonElement* iElement, ZorListPtr<ZorAutoBaseZone>& ioZones,
                      ZorListPtr<ZorAutoBaseTrack>& ioTracks, ZorListPtrZorAutoBaseBuildableObject& ioObjects) override;
  virtual void AssignConstructor(ZorAutoBaseLinearZone* ioZone);
  virtual void HandleFreeEnds(ZorAutoBaseThreadContext* iContext, ZorAutoBaseLinearZone* ioZone, bool iIsPlusFree,
                              bool iIsMinusFree);  // nothing by default

  ZorAutoBaseLinearZone* CreateLinearZone(ZorAutoBaseSkeletonBone* iBone, ZorListPtr<ZorAutoBaseTrack>& ioTracks,
                                          ZorListPtrZorAutoBaseBuildableObject& ioObjects) const;
  // Not 0: side tracks go on beyond free ends. With 1 the vertices there aren't boundary cells.
  void SetTrackOption(int iOption) { _TrackOption = iOption; }
  int GetTrackOption() const { return _TrackOption; }
  void SetEndsAtBorder(bool iDo) { _EndsAtBorder = iDo; }  // side tracks that go on beyond free ends

 private:
  int _TrackOption = 0;
  bool _EndsAtBorder = false;
};
