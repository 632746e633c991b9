#pragma once

#include "fill/RingOutline.h"

// A face that closes a ring with any number of sides.
struct RingFill {
  TopoDS_Face Face;                  // null: refused; its normal agrees with that of the first support
  std::vector<TopoDS_Edge> Borders;  // of the face, one for each side given
  double Gap = 1e300;                // mm, the most that the ring is missed by, measured between the places it was made from
  double Angle = 1e300;              // radians, the same for the supports' tangent planes
};
struct RingFillAim {
  double Gap = 1e-5;     // mm
  double Angle = 0.001;  // radians
};

// The sides may come in any order and sense. Where a plane, a sphere or the surface of a support passes through the whole ring,
// the face lies on it. Else it is a height over a plane or, where that doesn't meet the aim, a free surface on the ring rolled
// out flat; both are refined until they do. What still misses the aim is the best that was found: the caller judges by gap and
// angle. Refused are rings that cross themselves, and those round a tube whose wall goes on.
ZorPlatformAPI RingFill FillRing(const std::vector<RingSide>& iSides, const RingFillAim& iAim = {});
