#pragma once

#include "Distance/ZorDistancePointOnCell.h"
#include "topology/ZorTopData.h"

// Who measures the distance of two bodies that stand in one factory. Made for one run.
class ZorDistanceBodyBodyDriverBase {
 public:
  ZorDistanceBodyBodyDriverBase(const ZorTopData& iTopData, ZorBody* iFirst, ZorBody* iSecond)
      : _TopData(iTopData), _Bodies{iFirst, iSecond} {}
  virtual ~ZorDistanceBodyBodyDriverBase() = default;
  virtual ZorDistanceBodyBodyResult Run() = 0;
  virtual std::vector<ZorFace*> GetMissingFaces() const { return {}; }  // those that the run had to do without

 protected:
  ZorTopData _TopData;
  ZorBody* const _Bodies[2];
};
