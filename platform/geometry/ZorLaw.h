#pragma once

#include "geometry/ZorIQelObject.h"
#include "math/ZorMathInterval.h"
#include "math/ZorMathPoint.h"

// A value that depends on a parameter: linear between given (parameter, value) pairs.
class ZorPlatformAPI ZorLaw : public ZorGeometry {
  ZorDeclareClass;
  double Eval(double iParam) const;  // the end values hold outside the limits
  ZorMathInterval GetLimits() const;
  const std::vector<ZorMathPoint2D>& GetPairs() const { return _Pairs; }  // by rising parameter
  int GetTypeCode() const override { return ZorType::Law; }

 protected:
  friend class ZorGeoFactory;
  ZorLaw(ZorGeoFactory* iFactory, const ZorListVal<ZorMathPoint2D>& iPairs);
  ZorMathBox ComputeBoundingBox() const override { return {}; }

 private:
  std::vector<ZorMathPoint2D> _Pairs;
};
