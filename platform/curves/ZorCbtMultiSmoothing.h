#pragma once

#include <set>

#include "math/ZorMathSetOfPointsND.h"
#include "topology/ZorTopOperator.h"

// A wire of one smooth edge along a polyline, as even as it can be while it stays within the tolerance of every point. The first
// and last point, and all that are fixed, are met exactly.
class ZorPlatformAPI ZorCbtMultiSmoothing : public ZorTopOperator {
 public:
  ZorCbtMultiSmoothing(ZorGeoFactory* iFactory, ZorTopData* iTopData, const ZorMathSetOfPointsND& iPoints);
  void SetTolerance(double iTolerance, double = 0, double = 0) { _Tolerance = iTolerance; }  // the resolution by default
  void SetFixedPoint(int iSet, int iPoint);                                                  // from 1
  void SetOption(int iOption) { _Option = iOption; }                                         // kept; makes no difference
  int RunOperator() override;

 private:
  std::vector<ZorMathPoint> _Points;
  std::set<std::size_t> _FixedPoints;
  double _Tolerance;
  int _Option = 0;
};
// One set is all that is implemented. Null without factory or points.
ZorPlatformAPI ZorCbtMultiSmoothing* ZorCbtCreateMultiSmoothing(ZorGeoFactory* iFactory, ZorTopData* iTopData, int iCount,
                                                                const ZorMathSetOfPointsND* const* iSets, int);
