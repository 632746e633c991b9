#pragma once

#include "AutoBase/ZorAutoBaseTrack.h"

// Closes a zone where nothing was recognised, between the ends of two extract tracks.
class ZorBrindleTested ZorAutoBaseGhostTrack : public ZorAutoBaseTrack {
 public:
  using ZorAutoBaseTrack::ZorAutoBaseTrack;
  const char* GetClassNameW() const override;
  void ConnectInZone(ZorAutoBaseZone* iZone, ZorAutoBaseTrack* iPrevious, ZorAutoBaseTrack* iNext,
                     ZorListPtrZorAutoBaseBuildableObject& ioObjects) override;
  // Builds it as a curve that leaves each end along the surface of the extract track there.
  void CreateBasicConstructor();
};
