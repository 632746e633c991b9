#pragma once

#include "ZorSkinMapping.h"

// A wire that runs round a closed skin farther than half a turn from the spine, so that the shortest way to the spine changes
// sides. Where it comes nearest to the spine that way counts; from there on lengths across run on, over whole turns if need be.
class ZorWoundWire {
 public:
  using Place = ZorUnFoldedAeroWireMapping::Place;
  // Both must outlive it. Nothing is known, and no point carried, when a section of the skin isn't closed.
  ZorWoundWire(const ZorUnFoldedAeroWireMapping& iWire, const ZorSkinMapping& iMapping);
  bool IsKnown() const { return !_Samples.empty(); }
  // The point lies at that place of the wire.
  std::optional<ZorMathPoint> Map(const ZorMathPoint& iPoint, const Place& iPlace) const;

 private:
  struct Sample {
    double Part;  // of the wire's length
    double Across;
  };
  double GetNear(double iPart) const;

  const ZorUnFoldedAeroWireMapping& _Wire;
  const ZorSkinMapping& _Mapping;
  std::vector<Sample> _Samples;
};
