/*
 * Declares the operator that builds a flat spiral wire around an origin on a support shell, from a
 * start radius and a sense of turning. The support is set before the origin and axis, and then one
 * of three setters fixes the end by two of the values end angle, end radius and pitch.
 */
#pragma once

#include "ZorTopSpiralOperator.h"
#include "math/ZorMathAxis.h"
#include "stream/ZorRecordFields.h"

// The spiral operator. It holds its inputs and never owns them.
class ZorTopSpiralOperatorVq7 : public ZorTopSpiralOperator {
 public:
  ZorTopSpiralOperatorVq7(ZorGeoFactory* iFactory, ZorTopData* iTopData, double iStartRadius, int iOrientation);

  // They raise when refused. The support comes first.
  void SetSupportShell(ZorBody* iSupport);
  void SetOriginAndAxis(ZorBody* iOrigin, const ZorMathVector& iAngleAxis);

  int SetEndAngleAndEndRadius(double iEndAngle, double iEndRadius) override;
  int SetEndAngleAndPitch(double iEndAngle, double iPitch) override;
  int SetEndRadiusAndPitch(double iEndRadius, double iPitch) override;

  const ZorString& GetOperatorId() const override;
  void Dump(ZorQelOutput& ioOutput) override;
  void WriteInput(ZorQelStream& ioStream) override;
  ZorExtQelReplay* IsRecordable(short& oFirst, short& oSecond) override;
  int RunOperator() override;
  void RequireDefinitionOfInputAndOutputObjects() override;

  // Records hold these numbers.
  enum BuildMode : short { Unlimited = 0, EndAngleAndEndRadius = 1, EndAngleAndPitch = 2, EndRadiusAndPitch = 3 };
  struct Record {
    ZorMathVector AngleAxis;
    double StartRadius = 0;
    int Orientation = 0;
    short BuildMode = Unlimited;
    double EndAngle = 0, EndRadius = 0, Pitch = 0;
    // The mode must precede the end values, since it decides which two follow. With mode 2 these
    // are EndAngle and Pitch, and EndRadius keeps its 0, which is then no radius at all but a
    // value not given.
    void Fields(ZorRecordFields& ioFields) {
      ioFields(AngleAxis, StartRadius, Orientation, BuildMode);
      if (BuildMode == EndAngleAndEndRadius) ioFields(EndAngle, EndRadius);
      if (BuildMode == EndAngleAndPitch) ioFields(EndAngle, Pitch);
      if (BuildMode == EndRadiusAndPitch) ioFields(EndRadius, Pitch);
    }
  };

 private:
  ZorBody* BuildWire();
  void ReportJournal(ZorBody* iResult);

  ZorHandle<ZorBody> _SupportShell;
  ZorSurface* _SupportSurface = nullptr;
  ZorHandle<ZorBody> _Origin;
  ZorMathVector _AngleAxis{0, 0, 0};  // as given
  BuildMode _BuildMode = Unlimited;
  double _EndAngle = 0, _StartRadius, _EndRadius = 0, _Pitch = 0;
  // Like _StartRadius it has no default, so the constructor must set both.
  int _Orientation;  // 1 counterclockwise, -1 clockwise
  ZorMathAxis _Axis;
};
