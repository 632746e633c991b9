#pragma once

#include "math/ZorMathPoint.h"
#include "system/ZorBaseUnknown.h"

class ZorGeoFactory;

// Every tolerance of a factory, derived from its length resolution r and model size s.
class ZorPlatformAPI ZorTolerance {
 public:
  ZorTolerance(double iResolution, double iAngle, double iModelSize)
      : _Resolution(iResolution), _Angle(iAngle), _ModelSize(iModelSize) {}
  int IsValid() const { return _Resolution > 0; }
  // When it isn't valid every value is 0, with a null notice.
  double Length() const { return Valid(_Resolution); }  // same point, contact, equal lengths
  double SquareLength() const { return Valid(_Resolution * _Resolution); }
  double Angle() const { return Valid(_Angle); }                    // radians
  double SquareSine() const { return Valid(1e-12); }                // for squared cross products of unit vectors
  double Relative() const { return Valid(1e-12); }                  // for numbers
  double Parameter() const { return Valid(1e-9); }                  // for parameters and weights
  double LargeLength() const { return Valid(4 * _ModelSize + 1); }  // longer than any distance in the model

 private:
  double Valid(double iValue) const;
  double _Resolution, _Angle, _ModelSize;
};
ZorPlatformAPI const ZorTolerance& ZorGetTolerance(const ZorGeoFactory* iFactory);  // not valid without factory
ZorPlatformAPI const ZorTolerance& ZorGetDefaultTolerance();

// Unbounded lines and planes have their own limits so far from their parameter 0, wherever in the model that lies: beyond every
// model, and farther from its centre than the large length.
ZorPlatformAPI double ZorGetFarLength(const ZorGeoFactory* iFactory);
ZorPlatformAPI bool ZorIsBeyondModel(const ZorGeoFactory* iFactory, const ZorMathPoint& iPoint);  // on its border too

// The largest tolerance that callers may set on operators.
class ZorPlatformAPI ZorQelInternalTol : public ZorBaseUnknown {
  ZorDeclareClass;
  explicit ZorQelInternalTol(double iLargest) : _Largest(iLargest) {}
  double GetLargest() const { return _Largest; }

 private:
  double _Largest;
};
ZorPlatformAPI ZorQelInternalTol* ZorGetQelInternalTol(const ZorGeoFactory* iFactory);  // never null; the caller releases it
