/*
 * Turns a start point, a direction and two limits into an edge on a line and its wire. The setters
 * check their inputs before storing them and choose the build mode; the limits can be changed
 * afterwards, so RunOperator checks the distance between them again. Depending on the mode,
 * ComputeDirection takes the stored vector, a wire tangent, a turned tangent or a shell normal,
 * and BuildWire lays a line along it and cuts it at the limits. The mode and the stored values are
 * also what WriteInput records for a later replay.
 */
#include "ZorTopLineOperatorVq3.h"

#include "Registration/ZorOperatorIds.h"
#include "TopologyTools/ZorOrientedCells.h"
#include "TopologyTools/ZorReplayTools.h"
#include "TopologyTools/ZorTopBasicTools.h"
#include "ZorBasicTopErrors.h"
#include "stream/ZorQelVersionLevel.h"
#include "system/ZorNamedErrors.h"
#include "topology/ZorOperatorDoor.h"
#include "topology/ZorQelJournal.h"

namespace {

// Raises unless the body has the wanted dimension (0 for a point, 1 for a wire, 2 for a shell) and
// its first domain holds a cell. The order of the tests matters: the domain is touched only once
// the dimension check has passed.
void RequireDimension(const ZorBody* iBody, short iDimension) {
  if (!ZorTopBasicTools::CheckBodyDimension(iBody, iDimension) || iBody->GetDomain(1)->GetNumberOfCells() == 0)
    ZorRaise(ZorErrors::TopOpInInvalidDimension.In("ZorBrindle"), std::to_string(iDimension).c_str());
}

ZorMathPoint RequirePoint(const ZorBody* iBody) {
  RequireDimension(iBody, 0);
  ZorVertex* vertex = nullptr;
  ZorTopBasicTools::GetVertexOfBody(iBody, vertex);
  return vertex->GetMathPoint();
}

// Gives the parameter of the point on the line, or raises. The model bounds are tested first; then
// exactly one solution is demanded, because none or several would leave the end of the edge
// undecided. iWhat and iReason serve the message only.
ZorCrvParam RequireParam(const ZorLine& iLine, const ZorMathPoint& iPoint, const char* iWhat, const char* iReason) {
  ZorCrvParam param;
  if (!ZorIsWithinModel(iLine.GetFactory(), iPoint) || iLine.GetParam(iPoint, param) != 1)
    ZorRaiseBasicTop<ZorBasicTopInputError>(ZorBasicTopInputError::OperationError, {"GetParam", iWhat, iReason});
  return param;
}

// From version Line_NewInfiniteLimits on, an infinite line is as long as the model is wide.
ZorCrvLimits GetInfiniteLimits(const ZorLine& iLine, const ZorSoftwareConfiguration* iConfiguration) {
  const ZorCrvLimits own = iLine.GetLimits();
  if (GetQelLevel(iConfiguration, "Qel_Versionning_Line_NewInfiniteLimits") < ZorQelVersionLevel_Line_NewInfiniteLimits)
    return own;
  const double reach = iLine.GetFactory()->GetModelSize() * iLine.CreateParam(1).GetValue();
  const ZorCrvLimits model(iLine.CreateParam(-reach), iLine.CreateParam(reach));
  // The model limits are taken only if both of their ends lie within the line's own limits;
  // otherwise the own limits stand. With a model size of 1000 and a value of 1 for CreateParam(1),
  // the line runs from -1000 to 1000.
  return own.IsContaining(model.GetLow()) && own.IsContaining(model.GetHigh()) ? model : own;
}

}  // namespace

// The factory may be null at this point, hence the test before it is asked for its resolution.
ZorTopLineOperatorVq3::ZorTopLineOperatorVq3(ZorGeoFactory* iFactory, ZorTopData* iTopData)
    : ZorTopLineOperator(iFactory, iTopData), _Resolution(iFactory ? iFactory->GetResolution() : 0) {}

// Not a number is no length either.
void ZorTopLineOperatorVq3::RequireLength(double iLength) const {
  // A length equal to the resolution is accepted, while ZorMathInfinite itself is already refused.
  if (!(iLength >= _Resolution && iLength < ZorMathInfinite)) ZorRaise(ZorErrors::TopOpInLineTooSmallLength_ERR_6005);
}

// The checks come first, so refused points leave the operator as it was. The end limit is the
// distance between the points, which puts the end on the second one: from (0, 0, 0) to (3, 4, 0)
// the vector is (3, 4, 0) and _Lim2 is 5.
void ZorTopLineOperatorVq3::SetFromPoints(ZorBody* iPoint1, ZorBody* iPoint2) {
  const ZorMathPoint from = RequirePoint(iPoint1), to = RequirePoint(iPoint2);
  RequireLength(from.DistanceTo(to));
  _Point1Body = iPoint1;
  _Point1 = from;
  _Point2Body = iPoint2;
  _Vector = to - from;
  _Lim2 = _Vector.Norm();
  _BuildMode = FromPoints;
}

void ZorTopLineOperatorVq3::SetFromDirection(ZorBody* iPoint, const ZorMathVector& iDirection, double iLength) {
  const ZorMathPoint from = RequirePoint(iPoint);
  // The norm has to reach the resolution too, since a vector close to zero gives no dependable
  // direction.
  RequireLength(iDirection.Norm());
  RequireLength(iLength);
  _Point1Body = iPoint;
  _Point1 = from;
  _Vector = iDirection;
  _Lim2 = iLength;
  _BuildMode = FromDirection;
}

void ZorTopLineOperatorVq3::SetInfiniteFromDirection(ZorBody* iPoint, const ZorMathVector& iDirection, bool iFromPoint) {
  // The 10 satisfies the length check and is not the end of the line, which BuildWire takes from
  // the infinite limits. It still counts when iFromPoint is true, because the start then lies at
  // the smaller of the two limits.
  SetFromDirection(iPoint, iDirection, 10);
  _FromPoint = iFromPoint;
  _BuildMode = InfiniteFromDirection;
}

void ZorTopLineOperatorVq3::SetTangentToWire(ZorBody* iPoint, ZorBody* iWire, double iLength) {
  const ZorMathPoint from = RequirePoint(iPoint);
  RequireDimension(iWire, 1);
  RequireLength(iLength);
  _Point1Body = iPoint;
  _Point1 = from;
  _Wire = iWire;
  _Lim2 = iLength;
  _BuildMode = TangentToWire;
}

void ZorTopLineOperatorVq3::SetAngledTangentToWire(ZorBody* iPoint, ZorBody* iWire, ZorBody* iShell, double iLength,
                                                   double iAngleRad) {
  // Point, wire and shell are checked before SetTangentToWire stores anything, and that call
  // checks the length before its own assignments. A refused input therefore changes nothing.
  RequirePoint(iPoint);
  RequireDimension(iWire, 1);
  RequireDimension(iShell, 2);
  SetTangentToWire(iPoint, iWire, iLength);
  _Shell = iShell;
  _AngleRad = iAngleRad;
  // SetTangentToWire has left the mode at TangentToWire. An angle smaller than the tolerance, in
  // either sense, keeps it there, and the run then does not ask for the shell normal. The shell
  // remains an input all the same.
  if (std::abs(iAngleRad) >= ZorGetTolerance(GetFactory()).Angle()) _BuildMode = AngledTangentToWire;
}

void ZorTopLineOperatorVq3::SetNormalToShell(ZorBody* iPoint, ZorBody* iShell, double iLength) {
  const ZorMathPoint from = RequirePoint(iPoint);
  RequireDimension(iShell, 2);
  RequireLength(iLength);
  _Point1Body = iPoint;
  _Point1 = from;
  _Shell = iShell;
  _Lim2 = iLength;
  _BuildMode = NormalToShell;
}

// The limits are stored unchecked and may come in either order: 5 and 2 give the same edge as 2
// and 5, since BuildWire sorts them. Limits that are too close together are refused only in
// RunOperator.
int ZorTopLineOperatorVq3::SetStartLimit(double iLim1) {
  _Lim1 = iLim1;
  return 0;
}
int ZorTopLineOperatorVq3::SetEndLimit(double iLim2) {
  _Lim2 = iLim2;
  return 0;
}
int ZorTopLineOperatorVq3::GetStartLimit(double& oLim1) {
  oLim1 = _Lim1;
  return 0;
}
int ZorTopLineOperatorVq3::GetEndLimit(double& oLim2) {
  oLim2 = _Lim2;
  return 0;
}

const ZorString& ZorTopLineOperatorVq3::GetOperatorId() const { return ZorOperatorIds::TopLineOperator; }

ZorExtQelReplay* ZorTopLineOperatorVq3::IsRecordable(short& oFirst, short& oSecond) {
  return ZorCreateStreamFactory(oFirst, oSecond);
}

void ZorTopLineOperatorVq3::RequireDefinitionOfInputAndOutputObjects() {
  // SetRecordedInputs takes the inputs back by position, so this order has to stay: the point,
  // then the second point or the wire, then the shell.
  for (ZorBody* input : {_Point1Body, _Point2Body, _Wire, _Shell}) AddInputBody(input, ZorPlainInput);
  RequireDefinitionOfIOObjectsTopCurve();
}

void ZorTopLineOperatorVq3::WriteInput(ZorQelStream& ioStream) {
  // The curve part goes first because ZorLoadTopLineOperator reads it before the record.
  WriteInputTopCurve(ioStream);
  const Record record{_BuildMode, _Lim1, _Lim2, _Vector, _AngleRad};
  // The flag is written only for an infinite line that runs both ways; in the other cases the
  // record goes out without it.
  if (_BuildMode == InfiniteFromDirection && !_FromPoint)
    ZorWriteRecord(ioStream, OpenRecord{record, false});
  else
    ZorWriteRecord(ioStream, record);
}

void ZorTopLineOperatorVq3::Dump(ZorQelOutput& ioOutput) {
  DumpTopCurve(ioOutput);
  ioOutput << "Topological operator that creates a line";
  // A body that is not set prints as 0, so an operator can be dumped before it has its inputs.
  const auto tag = [](const ZorBody* body) { return body ? body->GetPersistentTag() : 0; };
  const auto dumpVector = [&] { ioOutput << " and vector (" << _Vector.X << ", " << _Vector.Y << ", " << _Vector.Z << ")"; };
  switch (_BuildMode) {
    case FromPoints:
      ioOutput << " from point " << tag(_Point1Body) << " and point " << tag(_Point2Body);
      break;
    case FromDirection:
      ioOutput << " from point " << tag(_Point1Body);
      dumpVector();
      break;
    case TangentToWire:
      ioOutput << " tangent to wire " << tag(_Wire) << " at point " << tag(_Point1Body);
      break;
    case AngledTangentToWire:
      ioOutput << " angled (" << _AngleRad << ") to the tangent to wire " << tag(_Wire) << " at point " << tag(_Point1Body)
               << " lying on the plane tangent to shell " << tag(_Shell);
      break;
    case NormalToShell:
      ioOutput << " normal to shell " << tag(_Shell) << " at point " << tag(_Point1Body);
      break;
    case InfiniteFromDirection:
      ioOutput << " infinite , from point " << tag(_Point1Body);
      dumpVector();
      break;
    case Undefined:
      ioOutput << "with undefined build mode...";
      break;
  }
  ioOutput << "\n";
}

int ZorTopLineOperatorVq3::RunOperator() {
  if (_BuildMode == Undefined) return 1;
  // The negated comparison also refuses limits that are not a number. An infinite line is exempt
  // because its far end does not depend on them. With a resolution of 0.001, limits of 5 and
  // 5.0005 raise.
  if (_BuildMode != InfiniteFromDirection && !(std::abs(_Lim1 - _Lim2) >= _Resolution))
    ZorRaise(ZorErrors::TopOpInTooCloseLimits.In("ZorBrindle"));

  ZorBody* const wire = BuildWire(ComputeDirection());
  SetResult(wire);
  if (!wire) return 1;
  ZorTopBasicTools::ReportBodyCreation(wire, GetJournal());
  if (ZorQelJournalList* const journal = GetJournal())
    for (ZorBody* input : {_Point1Body, _Point2Body, _Wire, _Shell})
      if (input) journal->ReportCopy(ZorQelJournal::Copy, input, wire);
  return 0;
}

ZorMathDirection ZorTopLineOperatorVq3::ComputeDirection() {
  ZorMathDirection direction;
  switch (_BuildMode) {
    case TangentToWire:
      ZorTopBasicTools::GetWireTangentAtPoint(GetFactory(), GetTopData(), _Wire, _Point1Body, direction);
      return direction;
    case AngledTangentToWire: {
      ZorRequireWithinModel(GetFactory(), {_AngleRad}, ZorErrors::TopOpInInvalidOperator);
      ZorTopBasicTools::GetWireTangentAtPoint(GetFactory(), GetTopData(), _Wire, _Point1Body, direction);
      const ZorMathDirection normal = GetShellNormal();
      // Turning a vector about an axis parallel to it changes nothing, so the angle would have no
      // effect; this case raises instead.
      if (direction.IsParallel(normal))
        ZorRaiseBasicTop<ZorBasicTopInternalError>(
            ZorBasicTopInternalError::Internal, {"ZorTopLine AngledTangentToWire : wire tangent and shell normal are parallel"});
      // Turns the tangent about the normal through the first point. With normal (0, 0, 1) and an
      // angle of pi, the tangent (1, 0, 0) becomes (-1, 0, 0).
      return ZorMathTransformation(_AngleRad, ZorMathLine(_Point1, normal)) * direction;
    }
    case NormalToShell:
      return GetShellNormal();
    // Two points, a direction and an infinite line have stored their vector in the setter, so
    // nothing has to be measured on a body.
    default:
      return _Vector;
  }
}

// At the first point, which must lie on the shell.
ZorMathDirection ZorTopLineOperatorVq3::GetShellNormal() {
  // The orientations are passed along with the cells, so that the normal can take account of how
  // each face lies in the shell.
  const ZorOrientedCells<ZorFace> shell(_Shell);
  ZorVertex* vertex = nullptr;
  ZorTopBasicTools::GetVertexOfBody(_Point1Body, vertex);
  ZorMathDirection normal;
  ZorFace* face = nullptr;
  ZorTopBasicTools::ResultType where;
  ZorMathPoint foot;
  ZorTopBasicTools::GetNormalAtVertex(GetFactory(), GetTopData(), &shell.Cells, shell.Orientations.data(), vertex, normal, face,
                                      &where, &foot);
  // A point that is not on a face has no normal of this shell to give, so the run stops here.
  if (where != ZorIBasicBodyFactory::ResultOnFace) ZorRaise(ZorErrors::TopOpInNotLyingOn);
  return normal;
}

ZorBody* ZorTopLineOperatorVq3::BuildWire(const ZorMathDirection& iDirection) {
  ZorGeoFactory* const factory = GetFactory() ? GetFactory()->GetWorkFactory() : nullptr;
  if (!factory) {
    ZorQelnull();
    return nullptr;
  }
  const bool isInfinite = _BuildMode == InfiniteFromDirection;
  // Held as a temporary, so that the line does not outlive this call when a limit raises or no
  // wire comes back.
  ZorTemporary<ZorLine> line(factory->CreateLine(ZorMathLine(_Point1, iDirection)));
  const ZorCrvLimits whole = GetInfiniteLimits(*line, GetTopData()->GetSoftwareConfiguration());
  // A line that runs both ways begins at the low end of the infinite limits; otherwise the start
  // is the smaller limit, measured from the first point. With the point at the origin, direction
  // (1, 0, 0) and limits 5 and -2, the edge goes from (-2, 0, 0) to (5, 0, 0).
  const ZorCrvParam start =
      isInfinite && !_FromPoint
          ? whole.GetLow()
          : RequireParam(*line, _Point1 + iDirection * std::min(_Lim1, _Lim2), "the starting point of the resulting Edge",
                         "The evaluation of its parameter doesn't have a single solution");
  const ZorCrvParam end =
      isInfinite ? whole.GetHigh()
                 : RequireParam(*line, _Point1 + iDirection * std::max(_Lim1, _Lim2), "the end point of the resulting Edge",
                                "The evaluation of its parameters doesn't have a single solution");
  const ZorCrvLimits limits(start, end);
  ZorBody* const wire = ZorTopBasicTools::CreateWireFromCurve(factory, GetTopData(), line.get(), &limits, 1);
  if (wire) line.release();  // the wire lies on it
  return wire;
}
