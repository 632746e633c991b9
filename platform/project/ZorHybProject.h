#pragma once

#include <optional>

#include "topology/ZorTopOperator.h"

// Projects a vertex or wire body on a wire or skin: every local foot or sheet, one domain each, in order of the support's cells;
// orthogonally, or along a direction. New vertices and edges know the cells that they lie on. Null result when there is none.
class ZorPlatformAPI ZorHybProject : public ZorTopOperator {
 public:
  ZorHybProject(ZorGeoFactory* iFactory, ZorTopData* iTopData, ZorBody* iBody, ZorBody* iSupport,
                const ZorMathDirection* iDirection, bool iOnlyNearest);
  void SetMaxDistanceValue(double iDistance) { _MaxDistance = iDistance; }
  double GetDistance(int iDomain) const;  // of the result's domain, from 1
  int RunOperator() override;

 private:
  ZorHandle<ZorBody> _Body;
  ZorHandle<ZorBody> _Support;
  std::optional<ZorMathDirection> _Direction;
  bool _OnlyNearest;
  double _MaxDistance = ZorMathInfinite;
  std::vector<double> _Distances;
};
ZorPlatformAPI ZorHybProject* ZorCreateTopProject(ZorGeoFactory* iFactory, ZorTopData* iTopData, ZorBody* iBody,
                                                  ZorBody* iSupport, const ZorMathDirection* iDirection);
// Only the nearest foot: one vertex, or none.
ZorPlatformAPI ZorHybProject* ZorCreateTopEuclideanProjection(ZorGeoFactory* iFactory, ZorTopData* iTopData, ZorBody* iBody,
                                                              ZorBody* iSupport, const ZorMathDirection* iDirection);
