#pragma once

#include "math/ZorMathTransformation.h"
#include "topology/ZorTopOperator.h"

// A moved, turned, mirrored or scaled copy of a body. The journal leads from each cell to its image.
class ZorPlatformAPI ZorDynTransformation : public ZorTopOperator {
 public:
  ZorDynTransformation(ZorGeoFactory* iFactory, ZorTopData* iTopData, ZorBody* iBody)
      : ZorTopOperator(iFactory, iTopData), _Body(iBody) {}
  void SetTransformation(const ZorMathTransformation& iTransformation) { _Transformation = iTransformation; }
  void SetScaling(const ZorMathPoint& iCentre, double iRatio);
  int RunOperator() override;

 private:
  ZorHandle<ZorBody> _Body;
  ZorMathTransformation _Transformation;
};
ZorPlatformAPI ZorDynTransformation* ZorDynCreateTransformation(ZorGeoFactory* iFactory, ZorTopData* iTopData, ZorBody* iBody);
