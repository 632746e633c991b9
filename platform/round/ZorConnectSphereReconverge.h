#pragma once

#include "geometry/ZorSurface.h"
#include "round/ZorFilletTool.h"
#include "system/ZorQelVirtual.h"

class ZorGeoFactory;

// The ball that touches three surfaces, found from a place near each contact. It lies where a surface's own normal points to, for
// the sign 1, or behind the surface, for -1.
//
// With two tools there are two balls: the first between the first and the middle surface, the second between that and the last.
// Both touch the middle surface, each on its side, in one point.
class ZorPlatformAPI ZorConnectSphereReconverge : public ZorQelVirtual {
 public:
  // Surfaces may be touched beyond the limits, which are the boxes of faces, when the last argument says so. On closed surfaces
  // the contacts come in the turn of the limits.
  ZorConnectSphereReconverge(ZorGeoFactory*, ZorSoftwareConfiguration*, ZorSurface* iFirst, int iFirstSign,
                             const ZorSurLimits& iFirstLimits, const ZorSurParam& iFirstStart, ZorSurface* iMiddle,
                             int iMiddleSign, const ZorSurLimits& iMiddleLimits, const ZorSurParam& iMiddleStart,
                             ZorSurface* iLast, int iLastSign, const ZorSurLimits& iLastLimits, const ZorSurParam& iLastStart,
                             const ZorConstantFilletTool* iTool, bool iMayLeaveLimits);
  ZorConnectSphereReconverge(ZorGeoFactory*, ZorSoftwareConfiguration*, ZorSurface* iFirst, int iFirstSign,
                             const ZorSurLimits& iFirstLimits, const ZorSurParam& iFirstStart,
                             const ZorConstantFilletTool* iFirstTool, ZorSurface* iMiddle, int iMiddleSignOfFirst,
                             int iMiddleSignOfLast, const ZorSurLimits& iMiddleLimits, const ZorSurParam& iMiddleStart,
                             ZorSurface* iLast, int iLastSign, const ZorSurLimits& iLastLimits, const ZorSurParam& iLastStart,
                             const ZorConstantFilletTool* iLastTool, bool iMayLeaveLimits);

  void SetSolverMode(bool iMode) { _SolverMode = iMode; }  // kept for who asks: there is one solver
  bool GetSolverMode() const { return _SolverMode; }
  int Run();                                                                  // 0
  int GetDiagnostic() const { return _IsFound ? 1 : 0; }                      // 0 failed
  ZorSurParam GetParam(int iContact) const { return _Params[iContact - 1]; }  // 1 to 3, in the order of the surfaces

 private:
  struct Support {
    ZorHandle<ZorSurface> Surface;
    ZorSurLimits Limits;
    ZorSurParam Start;
  };
  bool Solve();

  Support _Supports[3];
  const ZorConstantFilletTool* _Tools[2];
  int _Signs[2][2];  // of each ball on its two surfaces
  bool _MayLeaveLimits, _SolverMode = false, _IsFound = false;
  ZorSurParam _Params[3];
};
