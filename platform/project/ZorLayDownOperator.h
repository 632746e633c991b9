#pragma once

#include "topology/ZorTopOperator.h"

enum ZorLayDownDiagnostic {
  ZorLayDownNothing = 301,  // nothing lies there
  ZorLayDownAll = 302,      // all lies there as it is
  ZorLayDownMoved = 303,    // all, after a move within the tolerance
  ZorLayDownPart = 304      // a part
};

// Lays a vertex or wire body on a wire or skin that it runs along within the tolerance. The result is cut at the support's edges;
// each piece, and the input's own cells, know the cells they lie on. A vertex inside an edge does not cut the edge. The result
// may be the input body itself, when it already lies there in one piece for each cell.
class ZorPlatformAPI ZorLayDownOperator : public ZorTopOperator {
 public:
  ZorLayDownOperator(ZorGeoFactory* iFactory, ZorTopData* iTopData, ZorBody* iBody, ZorBody* iSupport);
  void SetTolerance(double iTolerance) { _Tolerance = iTolerance; }       // the resolution by default
  void SetOption(int iOption) { _Option = iOption; }                      // kept; makes no difference
  void SetSimplificationMode(int iMode) { _SimplificationMode = iMode; }  // the same
  int GetDiagnostic() const { return _Diagnostic; }
  int RunOperator() override;

 private:
  ZorHandle<ZorBody> _Body;
  ZorHandle<ZorBody> _Support;
  double _Tolerance;
  int _Diagnostic = ZorLayDownNothing;
  int _Option = 0, _SimplificationMode = 0;
};
ZorPlatformAPI ZorLayDownOperator* ZorCreateTopLayDown(ZorGeoFactory* iFactory, ZorTopData* iTopData, ZorBody* iBody,
                                                       ZorBody* iSupport);
inline ZorLayDownOperator* ZorCreateTopPoseSur(ZorGeoFactory* iFactory, ZorTopData* iTopData, ZorBody* iBody, ZorBody* iSupport) {
  return ZorCreateTopLayDown(iFactory, iTopData, iBody, iSupport);
}
inline ZorLayDownOperator* ZorCreateLayDownWiresOnShell(ZorGeoFactory* iFactory, ZorTopData* iTopData, ZorBody*, ZorBody* iWire,
                                                        ZorBody* iShell) {
  return ZorCreateTopLayDown(iFactory, iTopData, iWire, iShell);
}
