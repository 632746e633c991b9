#pragma once

#include "ZorAutoBaseScan.h"

// Where the automatic fillet would run, type 0, or where it would leave borders sharp, type 4.
class ZorBrindleAPI ZorAutoFilletScan : public ZorAutoBaseScan {
 public:
  static constexpr ScanType FilletTracks{0}, NonFilletBorders{4};

  using ZorAutoBaseScan::ZorAutoBaseScan;
  ZorAutoFilletScan* GetAsAutoFilletScan() override;
};
