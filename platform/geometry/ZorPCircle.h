#pragma once

#include "geometry/ZorPCurve.h"

// A circle in the parameter plane of a surface, read and redefined in place. Angles count from the direction of the first surface
// parameter, in the circle's own sense; its parameters run with them, a constant apart.
class ZorPlatformAPI ZorPCircle : public ZorPCurve {
  ZorDeclareClass;
  const ZorSurParam& GetCenter() const { return _Center; }
  double GetRadius() const { return _Radius; }
  short GetSense() const { return _Sense; }  // -1: its angles run clockwise
  double GetStartAngle() const { return _Limits.Low + GetShift(); }
  double GetEndAngle() const { return _Limits.High + GetShift(); }
  // No edge may lie on it yet.
  void Set(const ZorSurParam& iCenter, double iRadius, double iStartAngle, double iEndAngle);
  int GetTypeCode() const override { return ZorType::PCircle; }

  // Null when the radius isn't positive, or the three points lie in line.
  static ZorPCircle* Create(ZorSurface* iSurface, const ZorSurParam& iCenter, double iRadius, double iStartAngle = 0,
                            double iEndAngle = Zor2PI);
  // Runs from the first over the second to the third.
  static ZorPCircle* Create(ZorSurface* iSurface, const ZorSurParam& iFirst, const ZorSurParam& iSecond,
                            const ZorSurParam& iThird);

 private:
  friend class ZorModelReader;
  ZorPCircle(ZorSurface* iSurface, const ZorSurParam& iCenter, double iRadius, double iStartAngle, double iEndAngle,
             short iSense);
  ZorEngineRef MakeEngineCurve() const;
  double GetShift() const;  // angle - parameter
  ZorSurParam _Center;
  double _Radius;
  short _Sense;
};
