#pragma once

#include <memory>

#include "topology/ZorCell.h"

// Where points lie to a volume. Made ready once, at the first question; asked by one thread at a time.
class ZorPlatformAPI ZorVolumePosition {
 public:
  explicit ZorVolumePosition(const ZorVolume* iVolume);
  ~ZorVolumePosition();
  short Find(const ZorMathPoint& iPoint);  // -1 inside, 0 on the border, 1 outside

 private:
  struct Data;
  std::unique_ptr<Data> _Data;
};
