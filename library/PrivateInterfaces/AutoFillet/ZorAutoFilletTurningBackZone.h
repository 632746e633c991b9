#pragma once

#include "AutoFillet/ZorAutoFilletHardZone.h"

class ZorAutoFilletBitangentLinearZone;

// Where a convex and a concave fillet end at each other, with a gap on either side: the chain of edges turns back there.
class ZorBrindleTested ZorAutoFilletTurningBackZone : public ZorAutoFilletHardZone {
 public:
  explicit ZorAutoFilletTurningBackZone(ZorTopOracle* iOracle) : ZorAutoFilletHardZone(iOracle, nullptr) {}
  const char* GetClassNameW() const override;
  double GetBuildCostEstimation() override;
  const char* GetTypeName() override;

  void CreateTurningBackConstructor();
  // The fillet of that orientation, and which of its ends lies here.
  void SetFillet(int iOrientation, ZorAutoFilletBitangentLinearZone* iZone, int iEnd);
  // Chooses what follows, once both are there.
  void ChooseFarthestEnds();

  // Of the convex fillet 0 and the concave fillet 1. Null or 0 for another index.
  struct Fillet {
    ZorAutoFilletBitangentLinearZone* Zone = nullptr;
    int End = 0;                      // that lies here
    int SideTrack = 0, TrackEnd = 0;  // the side track, and its end, that is farthest from the other fillet
  };
  const Fillet& GetFillet(int iIndex) const { return _Fillets[iIndex]; }
  ZorAutoBaseLinkTrack* GetLinkTrack(int iIndex) const;      // where the fillet ends
  int GetKeptTrackIndex() const { return _KeptTrackIndex; }  // of the gap that stays, among the tracks; 0 until it is chosen
  int GetRebuiltTrackIndex() const;                          // of the other gap, whose track comes from the surface
  double GetExtrapolationDistance() const { return _ExtrapolationDistance; }  // half of that distance

 private:
  void ComputeKeptTrackIndex();

  Fillet _Fillets[2];
  int _KeptTrackIndex = 0;
  double _ExtrapolationDistance = 0;
};

class ZorBrindleTested ZorAutoFilletTurningBackZoneCreator : public ZorAutoBaseHardZoneCreator {
 public:
  using ZorAutoBaseHardZoneCreator::ZorAutoBaseHardZoneCreator;
  const char* GetClassNameW() const override;
  bool IsConcerned(ZorAutoBaseSkeletonElement* iElement) override;  // tells the fillets that they turn back there
  HRESULT CreateZones(ZorAutoBaseSkeletonElement* iElement, ZorListPtr<ZorAutoBaseZone>& ioZones,
                      ZorListPtr<ZorAutoBaseTrack>& ioTracks, ZorListPtrZorAutoBaseBuildableObject& ioObjects) override;

 private:
  bool IsTurningBackJoint(const ZorAutoBaseSkeletonJoint& iJoint) const;
};
