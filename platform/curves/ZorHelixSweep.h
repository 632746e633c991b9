#pragma once

#include "geometry/ZorGeoFactory.h"
#include "math/ZorMathAxis.h"
#include "stream/ZorSoftwareConfiguration.h"
#include "system/ZorQelVirtual.h"

// A helix whose distance from the axis follows a profile: a curve in the plane of the frame's first direction and its third, the
// axis. It starts on the profile's start, turned from the plane by the start angle, and rises with the profile; a law tells the
// height for each angle (radians), of which only differences count. It ends where the profile ends, or the law.
class ZorPlatformAPI ZorHelixSweep : public ZorQelVirtual {
 public:
  ZorHelixSweep(ZorGeoFactory* iFactory, const ZorMathAxis& iFrame, ZorCurve* iProfile, const ZorCrvLimits& iLimits,
                const ZorLaw* iLaw, double iStartAngle, short iOrientation, int iSense, double iTolerance);
  // Raises "TopOpIntInvalidInput" when the profile turns back along the axis, or the law doesn't rise.
  int Run();
  ZorCurve* GetResult() const { return _Result; }  // the caller's; null when the law has ended before
  double GetAngle(double iParam) const;
  double GetParam(double iAngle) const;  // the nearest end when the helix doesn't get there

 private:
  ZorCrvEvalLocal EvalProfile(double iParam) const;  // in the plane: X the distance from the axis, Y the height
  ZorCrvEvalLocal Eval(double iParam) const;
  double FindParam(double iLawHeight) const;

  ZorGeoFactory* _Factory;
  ZorMathAxis _Frame;
  ZorHandle<ZorCurve> _Profile;
  ZorMathInterval _Limits;  // of the helix: the profile's own parameters, negated when it is travelled backwards
  std::vector<ZorMathPoint2D> _Law;
  double _StartAngle;
  short _Orientation;
  int _Sense;
  double _Tolerance;
  double _Shift = 0;  // height on the law - height on the profile
  ZorCurve* _Result = nullptr;
};
// Null when the factory, profile or law is missing. With skill 0 it has run.
ZorPlatformAPI ZorHelixSweep* ZorCreateHelix(ZorGeoFactory* iFactory, const ZorMathAxis& iFrame, ZorCurve* iProfile,
                                             const ZorCrvLimits& iLimits, const ZorLaw* iLaw, double iStartAngle,
                                             short iOrientation, int iSense, double iTolerance,
                                             ZorSoftwareConfiguration* iConfiguration, int iSkill);
