#pragma once

#include "ZorUnFoldedAeroHandles.h"
#include "math/ZorMathSetOfPointsND.h"

// Data that an unfolding leaves on edges and wires, saved with the model. Reading empties the output first; E_FAIL when the
// geometry has none.

// Points in space.
class ZorBrindleAPI ZorUnFoldedAeroArrayUtilities {
 public:
  static long CreateArrayAttribute(const ZorGeometry_var& ioGeometry, const ZorMathSetOfPointsND& iPoints);
  static long GetArrayAttribute(const ZorGeometry_var& iGeometry, ZorMathSetOfPointsND& oPoints);
};

// Objects of zones that could not be used.
class ZorBrindleAPI ZorUnFoldedAeroTwistedZoneAttrUtilities {
 public:
  static long CreateTwistedZoneAttribute(const ZorGeometry_var& ioGeometry, const ZorListPtrZorIQelObject& iObjects);
  static long GetTwistedZoneAttribute(const ZorGeometry_var& iGeometry, ZorListPtrZorIQelObject& oObjects);
};
