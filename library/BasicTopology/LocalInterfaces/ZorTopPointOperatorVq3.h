#pragma once

#include "ZorTopPointOperator.h"
#include "stream/ZorRecordFields.h"

// The point operator. It holds its inputs and never owns them.
class ZorTopPointOperatorVq3 : public ZorTopPointOperator {
 public:
  enum BuildMode { AtCoordinates = 0, OnWire = 1, TangentOnWire = 2, OnSurface = 3, OnShell = 4, Unresolved = 5 };
  struct Record {
    int IsSetXYZ = 0;
    ZorMathPoint Coordinates;
    void Fields(ZorRecordFields& ioFields) { ioFields(IsSetXYZ, Coordinates); }
  };

  using ZorTopPointOperator::ZorTopPointOperator;

  int SetDirection(const ZorMathVector& iDirection) override;
  int SetLength(double iLength) override;
  int SetLengthMode(ZocTopPointLMode iMode) override;
  int SetOrigin(ZorBody* iOrigin) override;
  int SetSupportBody(ZorBody* iSupport) override;
  int SetUV(double iU, double iV) override;
  int SetXYZ(double iX, double iY, double iZ) override;

  int Run() override;
  const ZorString& GetOperatorId() const override;
  void Dump(ZorQelOutput& ioOutput) override;
  void WriteInput(ZorQelStream& ioStream) override;  // coordinates alone
  ZorExtQelReplay* IsRecordable(short& oFirst, short& oSecond) override;
  int RunOperator() override;

  // Makes the result in that mode: 0, or 1 when there is none. After an error the bodies that were set are forgotten.
  int Compute(BuildMode iMode);

 private:
  BuildMode ResolveBuildMode() const;
  int ComputeAtCoordinates(const ZorMathPoint& iPoint);
  int ComputeOnWire();
  int ComputeTangentOnWire();
  int ComputeOnSurface();
  int ComputeOnShell();
  int TakeResult(ZorBody* iResult);

  ZorHandle<ZorBody> _SupportBody;
  ZorHandle<ZorBody> _OriginBody;
  ZocTopPointLMode _LengthMode = ZocTopPointLength;
  double _Length = 0;
  ZorMathVector _Direction;
  ZorMathPoint _Coordinates;  // (u, v, 0) after SetUV
  bool _IsSetLength = false;
  bool _IsSetXYZ = false;
  bool _IsSetDirection = false;
  bool _IsSetUV = false;
};
