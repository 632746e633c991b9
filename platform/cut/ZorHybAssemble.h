#pragma once

#include "topology/ZorTopOperator.h"

// One body from touching skins or wires: common borders become one edge, also where they overlap in part. The first body's
// orientation holds, one domain for each connected part, wires in travel order; a third face on an edge stays.
// The result may be the input itself when there is only one body.
class ZorPlatformAPI ZorHybAssemble : public ZorTopOperator {
 public:
  ZorHybAssemble(ZorGeoFactory* iFactory, ZorTopData* iTopData, const ZorListPtr<ZorBody>& iBodies);
  void SetTolerance(double iTolerance) { _Tolerance = iTolerance; }
  int RunOperator() override;

 private:
  ZorListPtr<ZorBody> _Bodies;
  double _Tolerance;
};
ZorPlatformAPI ZorHybAssemble* ZorCreateTopAssemble(ZorGeoFactory* iFactory, ZorTopData* iTopData,
                                                    const ZorListPtr<ZorBody>& iBodies);
