#pragma once

#include <optional>

#include "ZorTopHelixOperator.h"
#include "geometry/ZorLaw.h"
#include "math/ZorMathLine.h"
#include "math/ZorMathPlane.h"
#include "stream/ZorRecordFields.h"

// What a helix is asked to be, apart from its bodies. Angles in radians, orientations 1 or -1.
struct ZorHelixShape {
  int AxisOrientation = 1;
  double StartAngle = 0, EndAngle = 0, Pitch = 0;
  int Sense = 1;
  double TaperAngle = 0;
  int TaperOrientation = 1;
  void Fields(ZorRecordFields& ioFields) {
    ioFields(AxisOrientation, StartAngle, EndAngle, Pitch, Sense, TaperAngle, TaperOrientation);
  }
};

// The helix operator. It holds its inputs and never owns them.
class ZorTopHelixOperatorVq3 : public ZorTopHelixOperator {
 public:
  ZorTopHelixOperatorVq3(ZorGeoFactory* iFactory, ZorTopData* iTopData, ZorBody* iAxis, ZorBody* iOrigin,
                         const ZorHelixShape& iShape);

  int SetTaperAngle(double iAngle) override;
  int SetTaperAngleOrientation(int iOrientation) override;
  int SetProfile(ZorBody* iProfile, ZorBody* iPlane) override;
  int SetPitchLaw(ZorLaw* iLaw) override;

  const ZorString& GetOperatorId() const override;
  void Dump(ZorQelOutput& ioOutput) override;
  void WriteInput(ZorQelStream& ioStream) override;
  ZorExtQelReplay* IsRecordable(short& oFirst, short& oSecond) override;
  int RunOperator() override;
  void RequireDefinitionOfInputAndOutputObjects() override;

  // Records hold these numbers.
  enum BuildMode : short { ConstantPitch = 0, ProfileOrLaw = 1 };
  struct Record {
    ZorHelixShape Shape;
    short BuildMode = ConstantPitch;
    short HasAxis = 0, HasOrigin = 0, HasProfile = 0, HasPlane = 0, HasLaw = 0;  // which inputs there are
    void Fields(ZorRecordFields& ioFields) {
      ioFields(Shape, BuildMode, HasAxis, HasOrigin);
      if (BuildMode == ProfileOrLaw) ioFields(HasProfile, HasPlane, HasLaw);
    }
  };

 private:
  struct Piece;
  int CheckInputs();
  void RequireTaper(double iEndRadius) const;
  bool IsOnProfilePlane(const ZorBody* iWire) const;
  void RequireProfileThroughOrigin() const;
  ZorMathLine GetOrientedAxis() const;

  ZorBody* BuildConstantPitch();
  ZorBody* BuildAlongProfile();
  ZorBody* BuildByLaw();
  bool AppendPiece(const ZorMathAxis& iFrame, ZorCurve* iProfile, const ZorCrvLimits& iLimits, short iOrientation,
                   const ZorLaw* iLaw, std::vector<Piece>& ioPieces, double& ioAngle);
  ZorBody* BuildWire(std::vector<Piece>& ioPieces);
  void ReportJournal(ZorBody* iResult);

  BuildMode _BuildMode = ConstantPitch;
  std::optional<int> _CheckStatus;  // of the last check, 0 when all is well; none: it is still to come
  ZorHandle<ZorBody> _Axis;
  ZorHandle<ZorBody> _Origin;
  ZorHelixShape _Shape;
  ZorMathLine _AxisLine;  // in the sense of the axis body
  ZorMathPoint _OriginPoint;

  ZorHandle<ZorBody> _Profile;
  ZorHandle<ZorBody> _ProfilePlaneBody;
  ZorMathPlane _ProfilePlane;
  ZorSurface* _ProfileSurface = nullptr;
  ZorHandle<ZorLaw> _PitchLaw;
};
