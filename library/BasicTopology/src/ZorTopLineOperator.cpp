#include "ZorTopLineOperator.h"

#include "ZorTopLineOperatorVq3.h"

ZorTopLineOperator::ZorTopLineOperator(ZorGeoFactory* iFactory, ZorTopData* iTopData) : ZorTopCurveOperator(iFactory, iTopData) {}
ZorTopLineOperator::ZorTopLineOperator(ZorGeoFactory* iFactory, ZorQelJournalList* iJournal)
    : ZorTopCurveOperator(iFactory, iJournal) {}
ZorTopLineOperator::~ZorTopLineOperator() = default;

// An operator whose inputs are set by that member; refused ones raise.
template <class... Parameters, class... Inputs>
static ZorTopLineOperator* MakeLine(ZorGeoFactory* iFactory, ZorTopData* iTopData,
                                    void (ZorTopLineOperatorVq3::*iSetInputs)(Parameters...), Inputs... iInputs) {
  auto line = std::make_unique<ZorTopLineOperatorVq3>(iFactory, iTopData);
  (line.get()->*iSetInputs)(iInputs...);
  return line.release();
}

// Runs and deletes it.
static ZorBody* BuildLine(ZorTopLineOperator* iLine) {
  const std::unique_ptr<ZorTopLineOperator> line(iLine);
  if (!line) return nullptr;
  line->Run();
  return line->GetResult();
}

ZorTopLineOperator* ZorCreateTopLineOperatorFromPoints(ZorGeoFactory* iFactory, ZorTopData* iTopData, ZorBody* iPoint1,
                                                       ZorBody* iPoint2) {
  try {
    return MakeLine(iFactory, iTopData, &ZorTopLineOperatorVq3::SetFromPoints, iPoint1, iPoint2);
  } catch (ZorXHContext&) {
    return nullptr;
  }
}

ZorTopLineOperator* ZorCreateTopLineOperatorFromDirection(ZorGeoFactory* iFactory, ZorTopData* iTopData, ZorBody* iPoint,
                                                          const ZorMathVector& iDirection, double iLength) {
  return MakeLine(iFactory, iTopData, &ZorTopLineOperatorVq3::SetFromDirection, iPoint, iDirection, iLength);
}

ZorTopLineOperator* ZorCreateTopLineOperatorTangentToWire(ZorGeoFactory* iFactory, ZorTopData* iTopData, ZorBody* iPoint,
                                                          ZorBody* iWire, double iLength) {
  return MakeLine(iFactory, iTopData, &ZorTopLineOperatorVq3::SetTangentToWire, iPoint, iWire, iLength);
}

ZorTopLineOperator* ZorCreateTopLineOperatorAngledTangentToWire(ZorGeoFactory* iFactory, ZorTopData* iTopData, ZorBody* iPoint,
                                                                ZorBody* iWire, ZorBody* iShell, double iLength,
                                                                double iAngleRad) {
  return MakeLine(iFactory, iTopData, &ZorTopLineOperatorVq3::SetAngledTangentToWire, iPoint, iWire, iShell, iLength, iAngleRad);
}

ZorTopLineOperator* ZorCreateTopLineOperatorNormalToShell(ZorGeoFactory* iFactory, ZorTopData* iTopData, ZorBody* iPoint,
                                                          ZorBody* iShell, double iLength) {
  return MakeLine(iFactory, iTopData, &ZorTopLineOperatorVq3::SetNormalToShell, iPoint, iShell, iLength);
}

ZorTopLineOperator* ZorCreateTopLineInfiniteOperatorFromDirection(ZorGeoFactory* iFactory, ZorTopData* iTopData, ZorBody* iPoint,
                                                                  const ZorMathVector& iDirection, unsigned char iFromPoint) {
  return MakeLine(iFactory, iTopData, &ZorTopLineOperatorVq3::SetInfiniteFromDirection, iPoint, iDirection, iFromPoint != 0);
}

ZorBody* ZorCreateTopLineFromPoints(ZorGeoFactory* iFactory, ZorTopData* iTopData, ZorBody* iPoint1, ZorBody* iPoint2) {
  return BuildLine(ZorCreateTopLineOperatorFromPoints(iFactory, iTopData, iPoint1, iPoint2));
}
ZorBody* ZorCreateTopLineFromDirection(ZorGeoFactory* iFactory, ZorTopData* iTopData, ZorBody* iPoint,
                                       const ZorMathVector& iDirection, double iLength) {
  return BuildLine(ZorCreateTopLineOperatorFromDirection(iFactory, iTopData, iPoint, iDirection, iLength));
}
ZorBody* ZorCreateTopLineTangentToWire(ZorGeoFactory* iFactory, ZorTopData* iTopData, ZorBody* iPoint, ZorBody* iWire,
                                       double iLength) {
  return BuildLine(ZorCreateTopLineOperatorTangentToWire(iFactory, iTopData, iPoint, iWire, iLength));
}
ZorBody* ZorCreateTopLineAngledTangentToWire(ZorGeoFactory* iFactory, ZorTopData* iTopData, ZorBody* iPoint, ZorBody* iWire,
                                             ZorBody* iShell, double iLength, double iAngleRad) {
  return BuildLine(ZorCreateTopLineOperatorAngledTangentToWire(iFactory, iTopData, iPoint, iWire, iShell, iLength, iAngleRad));
}
ZorBody* ZorCreateTopLineNormalToShell(ZorGeoFactory* iFactory, ZorTopData* iTopData, ZorBody* iPoint, ZorBody* iShell,
                                       double iLength) {
  return BuildLine(ZorCreateTopLineOperatorNormalToShell(iFactory, iTopData, iPoint, iShell, iLength));
}
ZorBody* ZorCreateTopInfiniteLineFromDirection(ZorGeoFactory* iFactory, ZorTopData* iTopData, ZorBody* iPoint,
                                               const ZorMathVector& iDirection, unsigned char iFromPoint) {
  return BuildLine(ZorCreateTopLineInfiniteOperatorFromDirection(iFactory, iTopData, iPoint, iDirection, iFromPoint));
}

namespace {

// The line's own block of a record.
struct LineRecord {
  short Version = -1, BuildMode = -1;
  double Lim1 = 0, Lim2 = 0, AngleRad = 0;
  ZorMathVector Vector;

  explicit LineRecord(ZorQelStream& ioStream) {
    ioStream.OpenReadStreamHeader(1);
    ioStream.ReadShort("iVersion", Version);
    if (Version == 1) {
      ioStream.ReadShort("BuildMode", BuildMode);
      ioStream.ReadDouble("Lim1", Lim1);
      ioStream.ReadDouble("Lim2", Lim2);
      if (BuildMode == ZorTopLineOperatorVq3::FromDirection || BuildMode == ZorTopLineOperatorVq3::InfiniteFromDirection)
        ioStream.ReadVector("Vector", Vector);
      if (BuildMode == ZorTopLineOperatorVq3::AngledTangentToWire) ioStream.ReadDouble("AngleRad", AngleRad);
    }
    ioStream.CloseReadStreamHeader();
  }
};

// Creates it with a length that is always accepted: limits may have been set to anything since. Missing inputs are refused.
bool SetRecordedInputs(ZorTopLineOperatorVq3& ioLine, const LineRecord& iRecord, const ZorListPtrZorIQelObject& iInputs) {
  const auto input = [&iInputs](int position) { return dynamic_cast<ZorBody*>(iInputs.GetOrNull(position)); };
  const double length = 10 + ioLine.GetFactory()->GetResolution();
  switch (iRecord.BuildMode) {
    case ZorTopLineOperatorVq3::FromPoints:
      ioLine.SetFromPoints(input(1), input(2));
      return true;  // from point to point, whatever the recorded end
    case ZorTopLineOperatorVq3::FromDirection:
      ioLine.SetFromDirection(input(1), iRecord.Vector, length);
      break;
    case ZorTopLineOperatorVq3::TangentToWire:
      ioLine.SetTangentToWire(input(1), input(2), length);
      break;
    case ZorTopLineOperatorVq3::AngledTangentToWire:
      ioLine.SetAngledTangentToWire(input(1), input(2), input(3), length, iRecord.AngleRad);
      break;
    case ZorTopLineOperatorVq3::NormalToShell:
      ioLine.SetNormalToShell(input(1), input(2), length);
      break;
    case ZorTopLineOperatorVq3::InfiniteFromDirection:
      // The record does not tell whether both ends were open.
      ioLine.SetInfiniteFromDirection(input(1), iRecord.Vector, true);
      break;
    default:
      return false;
  }
  ioLine.SetEndLimit(iRecord.Lim2);
  return true;
}

}  // namespace

ZorTopLineOperator* ZorLoadTopLineOperator(ZorQelStream& ioStream) {
  ZorGeoFactory* factory = nullptr;
  ZorTopData topData;
  ZorBodyFreezeMode freezeMode = 1;
  int closure = 0;
  ZorListPtrZorIQelObject first, second;
  ZorBody *result = nullptr, *support = nullptr;
  ZorTopCurveOperator::LoadInOutput(ioStream, factory, topData, freezeMode, closure, first, second, result, support);
  const LineRecord record(ioStream);
  if (!factory || record.Version != 1) {
    ZorQelnull();
    return nullptr;
  }
  auto line = std::make_unique<ZorTopLineOperatorVq3>(factory, &topData);
  try {
    if (!SetRecordedInputs(*line, record, second)) {
      ZorQelnull();
      return nullptr;
    }
  } catch (ZorXHContext&) {
    ZorQelnull();
    return nullptr;
  }
  line->SetStartLimit(record.Lim1);
  line->SetClosure(closure);
  if (support) line->SetSupport(support);
  line->SetFreezeMode(freezeMode);
  line->DefineInputAndOutputObjects(first, second, result);
  return line.release();
}
