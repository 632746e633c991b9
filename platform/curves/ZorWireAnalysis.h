#pragma once

#include "topology/ZorDomain.h"

// Whether a wire is smooth, also where it closes.
class ZorPlatformAPI ZorWireAnalysis {
 public:
  explicit ZorWireAnalysis(const ZorDomain* iWire) : _Wire(iWire) {}
  int IsG1(double iAngle) const;  // tangents turn by no more than that (radians) at any vertex

 private:
  const ZorDomain* _Wire;
};
