#pragma once

#include "ZorTopLineOperator.h"
#include "stream/ZorRecordFields.h"

// The line operator. It holds its inputs and never owns them.
class ZorTopLineOperatorVq3 : public ZorTopLineOperator {
 public:
  ZorTopLineOperatorVq3(ZorGeoFactory* iFactory, ZorTopData* iTopData);

  // Each checks and stores the inputs of one kind of line. They raise when refused.
  void SetFromPoints(ZorBody* iPoint1, ZorBody* iPoint2);
  void SetFromDirection(ZorBody* iPoint, const ZorMathVector& iDirection, double iLength);
  void SetInfiniteFromDirection(ZorBody* iPoint, const ZorMathVector& iDirection, bool iFromPoint);
  void SetTangentToWire(ZorBody* iPoint, ZorBody* iWire, double iLength);
  void SetAngledTangentToWire(ZorBody* iPoint, ZorBody* iWire, ZorBody* iShell, double iLength, double iAngleRad);
  void SetNormalToShell(ZorBody* iPoint, ZorBody* iShell, double iLength);

  const ZorString& GetOperatorId() const override;
  void Dump(ZorQelOutput& ioOutput) override;
  void WriteInput(ZorQelStream& ioStream) override;
  ZorExtQelReplay* IsRecordable(short& oFirst, short& oSecond) override;
  int RunOperator() override;
  void RequireDefinitionOfInputAndOutputObjects() override;

  int SetStartLimit(double iLim1) override;
  int SetEndLimit(double iLim2) override;
  int GetStartLimit(double& oLim1) override;
  int GetEndLimit(double& oLim2) override;

  // Records hold these numbers.
  enum BuildMode : short {
    FromPoints = 0,
    FromDirection = 1,
    TangentToWire = 2,
    AngledTangentToWire = 3,
    NormalToShell = 4,
    InfiniteFromDirection = 5,
    Undefined = 6
  };
  struct Record {
    short BuildMode = Undefined;
    double Lim1 = 0, Lim2 = 0;
    ZorMathVector Vector;
    double AngleRad = 0;
    void Fields(ZorRecordFields& ioFields) {
      ioFields(BuildMode, Lim1, Lim2);
      if (BuildMode == FromDirection || BuildMode == InfiniteFromDirection) ioFields(Vector);
      if (BuildMode == AngledTangentToWire) ioFields(AngleRad);
    }
  };
  // Of lines that are open at both ends. Before there was one, they came back with a start.
  struct OpenRecord : Record {
    static constexpr short Version = 2;
    bool FromPoint = true;
    void Fields(ZorRecordFields& ioFields) {
      Record::Fields(ioFields);
      if (ioFields.GetVersion() >= 2) ioFields(FromPoint);
    }
  };

 private:
  void RequireLength(double iLength) const;
  ZorMathDirection ComputeDirection();
  ZorMathDirection GetShellNormal();
  ZorBody* BuildWire(const ZorMathDirection& iDirection);

  double _Resolution;  // the smallest accepted length
  BuildMode _BuildMode = Undefined;
  double _Lim1 = 0, _Lim2 = 0;
  ZorMathVector _Vector;  // as given, or from the first point to the second
  ZorHandle<ZorBody> _Point1Body;
  ZorMathPoint _Point1;
  ZorHandle<ZorBody> _Point2Body;
  ZorHandle<ZorBody> _Wire;
  ZorHandle<ZorBody> _Shell;
  double _AngleRad = 0;
  bool _FromPoint = false;  // an infinite line that is open only at its end
};
