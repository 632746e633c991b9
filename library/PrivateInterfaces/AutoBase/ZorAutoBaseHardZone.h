#pragma once

#include "AutoBase/ZorAutoBaseZone.h"

class ZorAutoBaseHardZoneInit;
class ZorAutoDraftHardZone;
class ZorAutoFilletHardZone;

// The zone of a corner, where linear zones meet. Its init tells which of them and where its vertices are.
class ZorBrindleTested ZorAutoBaseHardZone : public ZorAutoBaseZone {
 public:
  ZorAutoBaseHardZone(ZorTopOracle* iOracle, ZorAutoBaseHardZoneInit* iInit);  // the init may be null and come later
  ~ZorAutoBaseHardZone() override;
  const char* GetClassNameW() const override;
  double GetBuildCostEstimation() override;
  void OnFailure() override;
  bool EstimateMiddle(ZorMathPoint& oPoint) override;
  void GetDisplayColor(ZorAutoBaseColor& ioColor) override;
  const char* GetTypeName() override;
  void GetResultFaces(ZorListPtrZorPersistentCell& oFaces) override;
  void ConnectTrack(ZorAutoBaseTrack* iTrack, ZorAutoBaseTrack* iPrevious, ZorAutoBaseTrack* iNext,
                    ZorListPtrZorAutoBaseBuildableObject& ioObjects) override;
  ZorAutoBaseHardZone* AsHardZone() override;
  virtual void CreateDefaultConstructor();
  virtual ZorAutoDraftHardZone* AsDraftHardZone();
  virtual ZorAutoFilletHardZone* AsFilletHardZone();

  void SetInit(ZorAutoBaseHardZoneInit* iInit) { _Init = iInit; }
  ZorAutoBaseHardZoneInit* GetInit() const { return _Init; }
  // An extract track of this zone that crosses one of these isn't built. Null when the zone has no such tracks.
  const ZorListPtr<ZorAutoBaseTrack>* GetCrossingTracks() const { return _CrossingTracks.get(); }

 protected:
  void SetCrossingTracks(const ZorListPtr<ZorAutoBaseTrack>& iTracks);

 private:
  ZorAutoBaseHardZoneInit* _Init;
  std::unique_ptr<ZorListPtr<ZorAutoBaseTrack>> _CrossingTracks;
};
