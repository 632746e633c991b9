#pragma once

#include "topology/ZorTopOperator.h"

// One wire of the given curves, edges in that order, cut at the limits; ends within the resolution are one vertex. Curves in
// space, p-curves and edge curves mix. A null limits or orientation array stands for the curves' own limits and +1.
// The journal tells edge j from curve j.
class ZorPlatformAPI ZorTopWire : public ZorTopOperator {
 public:
  ZorTopWire(ZorGeoFactory* iFactory, ZorTopData* iTopData, int iCount, ZorCurve* const* iCurves, const ZorCrvLimits* iLimits,
             const short* iOrientations);
  // The last end must meet the first start, within the tolerance; else it closes only where they meet within the resolution.
  void SetClosed(int iClosed) { _IsClosed = iClosed != 0; }
  void SetTolerance(double iTolerance) { _Tolerance = iTolerance; }  // of ends that are one vertex; the resolution by default
  int RunOperator() override;

 private:
  struct Piece {
    ZorHandle<ZorCurve> Curve;
    ZorCrvLimits Limits;
    short Orientation;
  };
  std::vector<Piece> _Pieces;
  bool _IsClosed = false;
  double _Tolerance;
};
// Null when the factory or a curve is missing.
ZorPlatformAPI ZorTopWire* ZorCreateTopWire(ZorGeoFactory* iFactory, ZorTopData* iTopData, int iCount, ZorCurve* const* iCurves,
                                            const ZorCrvLimits* iLimits, const short* iOrientations);
inline ZorTopWire* ZorCreateWire(ZorGeoFactory* iFactory, ZorTopData* iTopData, int iCount, ZorCurve* const* iCurves,
                                 const ZorCrvLimits* iLimits, const short* iOrientations) {
  return ZorCreateTopWire(iFactory, iTopData, iCount, iCurves, iLimits, iOrientations);
}
