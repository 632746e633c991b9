#pragma once

#include <optional>

#include "search/ZorBodySearch.h"
#include "topology/ZorTopOperator.h"

// Projects a wire on a skin as one ordered wire, cut where it passes from face to face, orthogonally or along a direction. It
// goes on over sharp edges. New edges and vertices know the cells that they lie on. Null result when there is none.
class ZorPlatformAPI ZorTopProjectWiresOnShell : public ZorTopOperator {
 public:
  ZorTopProjectWiresOnShell(ZorGeoFactory* iFactory, ZorTopData* iTopData, const ZorMathDirection* iDirection, ZorBody* iWire,
                            ZorBody* iShell);
  // The way that passes this point, as far as it leads; else the one from the foot of the wire's start that is nearest to it.
  void SetStart(ZorBody* iPoint) { _Start = iPoint; }
  // Points that the wire and the shell have in common: the way leads from one to the next.
  void SetPassages(const std::vector<ZorMathPoint>& iPoints) { _Passages = iPoints; }
  void SetMaxDistanceValue(double iDistance) { _MaxDistance = iDistance; }
  int RunOperator() override;
  int CrossesSharpEdge() const { return _CrossesSharpEdge; }  // the result has a corner there

 protected:
  bool _IsWholeOnly = false;  // the result has to lead from one end of the wire to the other

 private:
  ZorHandle<ZorBody> _Wire;
  ZorHandle<ZorBody> _Shell;
  std::optional<ZorMathDirection> _Direction;
  ZorHandle<ZorBody> _Start;
  std::vector<ZorMathPoint> _Passages;
  double _MaxDistance = ZorMathInfinite;
  bool _CrossesSharpEdge = false;
};
ZorPlatformAPI ZorTopProjectWiresOnShell* ZorCreateTopProjectWiresOnShell(ZorGeoFactory* iFactory, ZorTopData* iTopData,
                                                                          const ZorMathDirection* iDirection, ZorBody* iWire,
                                                                          ZorBody* iShell);

// The same for the whole wire: null when the way ends before the wire does.
class ZorPlatformAPI ZorTopSmartProject : public ZorTopProjectWiresOnShell {
 public:
  ZorTopSmartProject(ZorGeoFactory* iFactory, ZorTopData* iTopData, const ZorMathDirection* iDirection, ZorBody* iWire,
                     ZorBody* iShell)
      : ZorTopProjectWiresOnShell(iFactory, iTopData, iDirection, iWire, iShell) {
    _IsWholeOnly = true;
  }
};
ZorPlatformAPI ZorTopSmartProject* ZorCreateTopSmartProject(ZorGeoFactory* iFactory, ZorTopData* iTopData, ZorBody* iWire,
                                                            ZorBody* iSupport, const ZorMathDirection* iDirection);
