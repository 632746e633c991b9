#pragma once

#include "topology/ZorBody.h"
#include "topology/ZorTopOperator.h"

// One face that closes the ring which the edges of all boundaries form, in any order and sense. Beside a boundary that has a
// support it continues that skin smoothly; a boundary without one it only holds. Its normal agrees with that of the first
// support. The journal tells for the face and its edges from which edges they come.
class ZorPlatformAPI ZorTopologicalAutomaticFill : public ZorTopOperator {
 public:
  // The supports are as many as the boundaries, null entries allowed, or none at all.
  ZorTopologicalAutomaticFill(ZorGeoFactory* iFactory, ZorTopData* iTopData, const ZorListPtr<ZorBody>& iBoundaries,
                              const ZorListPtr<ZorBody>& iSupports);
  int RunOperator() override;

  // Boundaries count from 1. 1 continues the support, as at first; 0 only holds the boundary.
  void SetContinuity(int iBoundary, int iContinuity);
  // How far the face lies from the boundaries at most, in mm, and how far its tangent planes turn from the supports', in radians.
  // A ring that can't be closed within the resolution is refused; they may be asked then too.
  double GetDeviation() const { return _Deviation; }
  double GetAngularDeviation() const { return _AngularDeviation; }

 private:
  struct Boundary {
    ZorHandle<ZorBody> Wires, Support;
    int Continuity = 1;
  };
  std::vector<Boundary> _Boundaries;
  double _Deviation = ZorMathInfinite, _AngularDeviation = ZorMathInfinite;
};
// Null when the factory or a boundary is missing. The kind, 1 or 3, makes no difference.
ZorPlatformAPI ZorTopologicalAutomaticFill* ZorCreateTopologicalAutomaticFill(ZorGeoFactory* iFactory, ZorTopData* iTopData,
                                                                              const ZorListPtr<ZorBody>& iBoundaries,
                                                                              const ZorListPtr<ZorBody>& iSupports, int iKind);
