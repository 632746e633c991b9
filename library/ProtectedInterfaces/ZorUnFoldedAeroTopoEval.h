#pragma once

#include "ZorUnFoldedAeroHandles.h"
#include "topology/ZorTopData.h"

// Places, tangents and copies of wires, kept for callers and the other tools. 0 is success, E_FAIL failure. Bodies that are made
// stay in the factory.
class ZorBrindleAPI ZorUnFoldedAeroTopoEval {
 public:
  // A place on a wire. The product of the orientations turns the curve's sense into the wire's.
  struct WireParm {
    ZorEdgeCurve_var Curve;
    ZorCrvParam Param;
    int EdgeOrientation = 0;   // in the wire
    int CurveOrientation = 0;  // in the edge
  };

  long SetBuildParams(const ZorGeoFactory_var& iFactory, ZorTopData* iTopData);
  // Of a point that lies on the wire.
  long GetSupportGeoFromVertexOnCurve(const ZorBody_var& iWire, const ZorBody_var& iPoint, WireParm& oPosition) const;

  // The nearest foot. 0 without result when there is none.
  static long ProjectPointOnWire(const ZorGeoFactory_var& iFactory, const ZorBody_var& iPoint, const ZorBody_var& iWire,
                                 ZorBody_var& oResult, ZorTopData* iTopData);
  // From the middle of the first box to that of the second.
  static long DistanceTo(const ZorBody_var& iFirst, const ZorBody_var& iSecond, ZorMathVector& oOffset);
  // The curve's derivative in the sense of the wire.
  static long TangentFromWirePt(const ZorGeoFactory_var& iFactory, const ZorBody_var& iWire, const ZorBody_var& iPoint,
                                ZorMathVector& oTangent, ZorTopData* iTopData);
  static long WireDuplication(const ZorGeoFactory_var& iFactory, const ZorBody_var& iWire, ZorBody_var& oCopy,
                              ZorTopData* iTopData);
  // A spline on the support between two points, welded to their vertices in the target. The point bodies keep their domains.
  static long CreateEdgesOnSupportFromTowPointsAndTangents(const ZorGeoFactory_var& iFactory, const ZorBody_var& iFirst,
                                                           const ZorBody_var& iSecond, const ZorMathVector& iFirstTangent,
                                                           const ZorMathVector& iSecondTangent, const ZorBody_var& iSupport,
                                                           ZorBody_var& oResult, ZorTopData* iTopData,
                                                           const ZorBody_var& ioTarget);
  // Replaces the wire by a copy whose ends are the vertices of the point bodies, and adds it to the target.
  static long ExtremitiesWireMerger(const ZorGeoFactory_var& iFactory, ZorBody_var& ioWire, const ZorBody_var& iFirst,
                                    const ZorBody_var& iSecond, const ZorBody_var& ioTarget, ZorTopData* iTopData);

 private:
  ZorGeoFactory_var _Factory;
  ZorTopData* _TopData = nullptr;
};
