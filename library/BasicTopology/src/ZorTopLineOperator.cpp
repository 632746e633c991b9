/*
 * Creates line operators from points, directions, wires and shells, and rebuilds them from a
 * stream. The operator creators go through MakeLine, which hands the inputs to one setter of
 * ZorTopLineOperatorVq3 and leaves the new operator, not yet run, to the caller. The creators that
 * return a body pass such an operator to BuildLine, so both families accept and refuse the same
 * inputs. Loading uses the same setters with the recorded inputs, then puts back the recorded
 * limits, except the end of a line between two points.
 */
#include "ZorTopLineOperator.h"

#include "TopologyTools/ZorReplayTools.h"
#include "ZorTopLineOperatorVq3.h"
#include "topology/ZorBody.h"

ZorTopLineOperator::ZorTopLineOperator(ZorGeoFactory* iFactory, ZorTopData* iTopData) : ZorTopCurveOperator(iFactory, iTopData) {}
ZorTopLineOperator::ZorTopLineOperator(ZorGeoFactory* iFactory, ZorQelJournalList* iJournal)
    : ZorTopCurveOperator(iFactory, iJournal) {}
ZorTopLineOperator::~ZorTopLineOperator() = default;

// An operator whose inputs are set by that member; refused ones raise.
template <class... Parameters, class... Inputs>
static ZorTopLineOperator* MakeLine(ZorGeoFactory* iFactory, ZorTopData* iTopData,
                                    void (ZorTopLineOperatorVq3::*iSetInputs)(Parameters...), Inputs... iInputs) {
  // The unique_ptr deletes the operator when the setter raises, so the caller gets either an
  // operator with its inputs set or the exception. Inputs is deduced apart from Parameters because
  // some setters take a vector by const reference, while the values arrive here as copies.
  auto line = std::make_unique<ZorTopLineOperatorVq3>(iFactory, iTopData);
  (line.get()->*iSetInputs)(iInputs...);
  return line.release();
}

// Runs and deletes it.
static ZorBody* BuildLine(ZorTopLineOperator* iLine) {
  const std::unique_ptr<ZorTopLineOperator> line(iLine);
  // The creator from points answers refused inputs with null, which ends here as a null body.
  if (!line) return nullptr;
  line->Run();
  // Fetched while the operator still exists; it is deleted as this function returns.
  return line->GetResult();
}

ZorTopLineOperator* ZorCreateTopLineOperatorFromPoints(ZorGeoFactory* iFactory, ZorTopData* iTopData, ZorBody* iPoint1,
                                                       ZorBody* iPoint2) {
  // Bodies that are not points, or two points closer than the resolution, make SetFromPoints
  // raise. This creator turns that into null, while the other ones let the exception pass to their
  // caller. With a resolution of 0.001, points 0.0005 apart give null.
  try {
    return MakeLine(iFactory, iTopData, &ZorTopLineOperatorVq3::SetFromPoints, iPoint1, iPoint2);
  } catch (ZorXHContext&) {
    return nullptr;
  }
}

// Raises when the length or the norm of the direction is below the resolution. Beyond that the
// norm has no effect, as the length alone sets the end: (0, 0, 2) with a length of 5 gives an end
// limit of 5.
ZorTopLineOperator* ZorCreateTopLineOperatorFromDirection(ZorGeoFactory* iFactory, ZorTopData* iTopData, ZorBody* iPoint,
                                                          const ZorMathVector& iDirection, double iLength) {
  return MakeLine(iFactory, iTopData, &ZorTopLineOperatorVq3::SetFromDirection, iPoint, iDirection, iLength);
}

ZorTopLineOperator* ZorCreateTopLineOperatorTangentToWire(ZorGeoFactory* iFactory, ZorTopData* iTopData, ZorBody* iPoint,
                                                          ZorBody* iWire, double iLength) {
  return MakeLine(iFactory, iTopData, &ZorTopLineOperatorVq3::SetTangentToWire, iPoint, iWire, iLength);
}

// An angle below the angular tolerance gives the plain tangent, but even then iShell has to be a
// body of dimension 2.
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
  // Any value but 0 counts as true and gives the line a start; 0 lets it run both ways.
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

// Creates it with a length that is always accepted: limits may have been set to anything since. Missing inputs are refused.
static bool SetRecordedInputs(ZorTopLineOperatorVq3& ioLine, const ZorTopLineOperatorVq3::OpenRecord& iRecord,
                              const ZorListPtrZorIQelObject& iInputs) {
  // Positions count from 1, with the point first. An object that is absent or is not a body
  // becomes null, and the dimension check in the setter refuses it.
  const auto input = [&iInputs](int position) { return dynamic_cast<ZorBody*>(iInputs.GetOrNull(position)); };
  // The sum cannot fall below the resolution, which is the least that RequireLength accepts: a
  // resolution of 0.001 gives 10.001.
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
      ioLine.SetInfiniteFromDirection(input(1), iRecord.Vector, iRecord.FromPoint);
      break;
    // Undefined, or a value read from the stream that is no known mode, has no setter to replay.
    default:
      return false;
  }
  // Has to follow the setter, which has just stored its own end limit. The recorded end may be
  // negative or very short; it is not checked here but when the operator runs.
  ioLine.SetEndLimit(iRecord.Lim2);
  return true;
}

ZorTopLineOperator* ZorLoadTopLineOperator(ZorQelStream& ioStream) {
  ZorLoadedCurve base(ioStream);
  ZorTopLineOperatorVq3::OpenRecord record;
  if (!base.Factory || !ZorReadRecord(ioStream, record)) {
    ZorQelnull();
    return nullptr;
  }
  auto line = std::make_unique<ZorTopLineOperatorVq3>(base.Factory, &base.TopData);
  try {
    if (!SetRecordedInputs(*line, record, base.Second)) {
      ZorQelnull();
      return nullptr;
    }
  } catch (ZorXHContext&) {
    ZorQelnull();
    return nullptr;
  }
  // The setters leave the start limit alone, so it can be put back here for every build mode,
  // lines between two points included.
  line->SetStartLimit(record.Lim1);
  base.Restore(line.get());
  return line.release();
}
