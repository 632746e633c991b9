#pragma once

#include "AutoBase/ZorAutoBaseFaceCoupleSet.h"

class ZorQuadric;

// Faces that are two balls apart: a wall or slot between them is filled by one fillet. In each shell couples have numbers from 1.
class ZorBrindleTested ZorAutoFilletFindOffsetCouples : public ZorAutoBaseFaceCoupleSet {
 public:
  ZorAutoFilletFindOffsetCouples(ZorTopOracle* iOracle, const ZorBody* iBody, double iConvexRadius, double iConcaveRadius)
      : ZorAutoBaseFaceCoupleSet(iOracle), _Body(iBody), _ConvexRadius(iConvexRadius), _ConcaveRadius(iConcaveRadius) {}
  const char* GetClassNameW() const override;

  bool Run();  // false without a body

  // Of the surface itself, not of a face on it.
  static bool IsNormalAwayFromAxis(const ZorQuadric* iCylinder);

 private:
  struct Place;
  struct Group;
  std::vector<Group> GroupByOffset(const ZorShell& iShell, double iTolerance) const;

  const ZorBody* _Body;
  double _ConvexRadius, _ConcaveRadius;
};
