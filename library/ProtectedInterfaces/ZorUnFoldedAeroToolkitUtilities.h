#pragma once

#include "ZorUnFoldedAeroHandles.h"
#include "math/ZorMathBox.h"
#include "math/ZorMathSetOfPointsND.h"
#include "topology/ZorTopData.h"

// Measures of wires, points that correspond on two of them, and ends that go back to a border. 0 is success, E_FAIL failure.
//
// The operators use what follows the borders of a support, and the curvature of a wire; the rest is kept for callers.
//
// Point sets come one for each edge of a wire, in order. A side is +1 for a set that runs with its edge in the wire, else -1.
class ZorBrindleAPI ZorUnFoldedAeroToolkitUtilities {
 public:
  static long DistanceTo(const ZorMathBox& iFirst, const ZorMathBox& iSecond, double& oDistance);
  static long CalcWireLength(const ZorBody_var& iWire, double& ioLength);  // adds to it
  static long CalcWireLength(ZorGeoFactory* iFactory, ZorTopData* iTopData, const ZorBody_var& iWire, double& oLength);
  static void MaxWireCurvature(const ZorBody_var& iWire, double& oMaximum, ZorTopData* iTopData);
  static long SimpleCleanCrvC1(const ZorGeoFactory_var&, const ZorBody_var&, ZorBody_var&, unsigned char, unsigned char,
                               ZorTopData*) {
    return E_FAIL;
  }

  // The point of the target wire for a point of the source wire: between paired point sets, or without them at the same part of
  // the edge. The new record is the caller's; with one and the same wire it is the source record itself. The plane stands across
  // the source wire at the point.
  static long FindEquivalentPointOnWire(const ZorGeoFactory_var& iFactory, const ZorBody_var& iSourceWire,
                                        const ZorListPtrZorMathSetOfPointsND* iSourceSets, const ZorBody_var& iTargetWire,
                                        const ZorListPtrZorMathSetOfPointsND* iTargetSets, ZorUnFoldedVertex* iSourcePoint,
                                        ZorBody_var& oPlane, ZorUnFoldedVertex*& oTargetPoint, ZorTopData* iTopData);

  // Where the ends of a wire lay on edges of its support, puts the ends of the mapped sets on the border again.
  static long FollowTopologicalInformations(const ZorGeoFactory_var& iFactory, const ZorBody_var& iWire,
                                            const ZorBody_var& iSourceSupport, const ZorBody_var& iBorderSource,
                                            const ZorBody_var& iTargetSupport, const ZorListPtrZorMathSetOfPointsND& ioSets,
                                            const ZorRawCollint& iSides, const int& iLastPosition, ZorTopData* iTopData);
  static long FollowTopologicalInformationsForVertex(const ZorGeoFactory_var& iFactory, const ZorBody_var& iSourcePoint,
                                                     ZorBody_var& ioPoint, const ZorBody_var& iSourceSupport,
                                                     const ZorBody_var& iBorderSource, const ZorBody_var& iTargetSupport,
                                                     double iUnused, ZorTopData* iTopData);
  // End 0 is the start of the wire, 1 its end.
  static long CreateVertexEdgeTopoConnection(const ZorGeoFactory_var& iFactory, const ZorBody_var& iBorder,
                                             const ZorBody_var& iSupport, const ZorListPtrZorMathSetOfPointsND& ioSets,
                                             const ZorRawCollint& iSides, const int& iPosition, int iEnd, ZorTopData* iTopData);
  static long CreateVertexOnNearestEdge(const ZorGeoFactory_var& iFactory, const ZorBody_var& iBorder,
                                        const ZorBody_var& iSupport, double iUnused, ZorBody_var& ioPoint, ZorTopData* iTopData);
  static long ExtractPointListFromMacroPoint(ZorListPtrZorPoint& ioPoints, const ZorMacroPoint_var& iMacroPoint);
};
