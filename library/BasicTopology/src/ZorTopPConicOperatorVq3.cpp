/*
 * Builds a conic on a planar shell as a wire body. Points and tangents are projected onto the
 * surface of the shell as they are set, so Initialise has to come before the setters. Place 0 of
 * the points is the start, 1 is the end, and 2 to 4 hold what the build mode needs. Running goes
 * through BuildWire, which hands the flat places and directions to the computation by way of
 * GiveDefinition and makes a wire of the resulting curve. The bodies and vectors are kept beside
 * their projections for the record, the dump and the journal.
 */
#include "ZorTopPConicOperatorVq3.h"

#include "Registration/ZorOperatorIds.h"
#include "TopologyTools/ZorReplayTools.h"
#include "TopologyTools/ZorTopBasicTools.h"
#include "curves/ZorPConicsComputation.h"
#include "system/ZorNamedErrors.h"
#include "topology/ZorQelJournal.h"

// The default place is worked out where the function is called, so the error names the line that
// refused the input.
[[noreturn]] static void RaiseInvalidInput(const char* iReason = "",
                                           const std::source_location& iPlace = std::source_location::current()) {
  ZorRaise({ZorErrors::TopOpIntInvalidInput, iPlace}, iReason);
}

// Without a factory the resolution is 0.
ZorTopPConicOperatorVq3::ZorTopPConicOperatorVq3(ZorGeoFactory* iFactory, ZorTopData* iTopData)
    : ZorTopPConicOperator(iFactory, iTopData), _Resolution(iFactory ? iFactory->GetResolution() : 0) {}

void ZorTopPConicOperatorVq3::Initialise(ZorBody* iShell, ZorBody* iStart, ZorBody* iEnd) {
  // Also fills _Surface, which both SetPoint calls below project onto.
  if (!ZorTopBasicTools::CheckPlanarShell(GetTopData(), iShell, nullptr, &_Surface)) RaiseInvalidInput();
  _Shell = iShell;
  SetPoint(0, iStart);
  SetPoint(1, iEnd);
}

// After a refused input the operator builds nothing any more.
void ZorTopPConicOperatorVq3::ForgetInputs() {
  // Build mode, tangents and parameter stay. The missing surface is what stops the operator:
  // SetPoint and SetTangent refuse without it, and RunOperator does not build.
  _Shell = nullptr;
  _Surface = nullptr;
  _Points = {};
  _PointCount = 0;
}
// Passes on the place it was given, so that the error points at the check that failed and not at
// this method.
void ZorTopPConicOperatorVq3::Refuse(const std::source_location& iPlace) {
  ForgetInputs();
  RaiseInvalidInput("", iPlace);
}

void ZorTopPConicOperatorVq3::SetPoint(int iPoint, ZorBody* iBody) {
  ZorPoint* point = nullptr;
  // An error from reading the vertex goes on to the caller unchanged, but the inputs are dropped
  // first, as with the other refusals.
  try {
    ZorTopBasicTools::GetPointOfVertexBody(iBody, &point);
  } catch (ZorXHContext&) {
    ForgetInputs();
    throw;
  }
  double place[2];
  if (!_Surface || !point ||
      ZorTopBasicTools::ProjectPointOnSurface(GetFactory(), GetTopData()->GetSoftwareConfiguration(), point, _Surface, nullptr,
                                              place) != 0)
    Refuse();
  // The body is kept for the inputs and the journal, the flat place for the computation.
  _Points[static_cast<std::size_t>(iPoint)] = {iBody, {place[0], place[1]}};
  // The count ends at the point just set, which drops later points of a former definition: after
  // five points, setting place 2 brings it back to 3. Points therefore have to be set in rising
  // order.
  _PointCount = iPoint + 1;
}

void ZorTopPConicOperatorVq3::SetTangent(int iTangent, int iPoint, const ZorMathVector& iVector) {
  // The vector is projected at the place of this point, so the point has to be set before its
  // tangent.
  const DefinitionPoint& point = _Points[static_cast<std::size_t>(iPoint)];
  // The length test below is written as a negation, so a zero vector and one that is no number are
  // both refused before a direction is made of them.
  double place[2], step[2] = {};
  // A tangent across the plane has no direction there.
  if (!_Surface || !(iVector.SquareNorm() > 0) ||
      ZorTopBasicTools::ProjectVectorOnSurface(GetFactory(), GetTopData()->GetSoftwareConfiguration(),
                                               _Surface->EvalPoint({point.Place.X, point.Place.Y}), ZorMathDirection(iVector),
                                               _Surface, nullptr, place, step) != 0 ||
      ZorMathVector2D(step[0], step[1]).Norm() <= GetFactory()->GetResolution())
    Refuse();
  // The record and the dump take the vector as it was given, the computation takes the flat
  // direction.
  _Tangents[static_cast<std::size_t>(iTangent)] = {iVector, ZorMathDirection2D(step[0], step[1])};
}

void ZorTopPConicOperatorVq3::SetParameter(double iParameter) {
  // Both 0 and 1 are allowed, and a value that is no number is refused. Unlike a refused point, a
  // refused parameter leaves the shell and the points in place.
  if (!(iParameter >= 0 && iParameter <= 1)) RaiseInvalidInput("the parameter of a conic lies between 0 and 1");
  _Parameter = iParameter;
}

int ZorTopPConicOperatorVq3::Define(BuildMode iBuildMode) {
  // The setters come here last, so one that raises an error does not change the build mode.
  _BuildMode = iBuildMode;
  // Makes RunOperator build instead of returning at once.
  _HasChanged = true;
  return 0;
}

int ZorTopPConicOperatorVq3::SetResolution(double iResolution) {
  _Resolution = iResolution;
  _HasChanged = true;
  return 0;
}
int ZorTopPConicOperatorVq3::SetRelimitation(bool iIsLimited) {
  _IsLimited = iIsLimited;
  _HasChanged = true;
  return 0;
}

int ZorTopPConicOperatorVq3::SetTangentsAndPassingPoint(const ZorMathVector& iStartTangent, const ZorMathVector& iEndTangent,
                                                        ZorBody* iPassingPoint) {
  SetPoint(2, iPassingPoint);
  SetTangent(0, 0, iStartTangent);
  SetTangent(1, 1, iEndTangent);
  return Define(TangentsAndPassingPoint);
}

int ZorTopPConicOperatorVq3::SetTangentsAndParameter(const ZorMathVector& iStartTangent, const ZorMathVector& iEndTangent,
                                                     double iParameter) {
  // Checked before the tangents, so a bad parameter changes nothing.
  SetParameter(iParameter);
  SetTangent(0, 0, iStartTangent);
  SetTangent(1, 1, iEndTangent);
  const ZorMathDirection2D &start = _Tangents[0].Direction, &end = _Tangents[1].Direction;
  // Parallel directions have a cross product of zero, which would be the divisor below.
  if (start.IsParallel(end)) RaiseInvalidInput("the tangents are parallel");
  // Distance along the start tangent to the line of the end tangent. From (0, 0) along (1, 0),
  // with the end at (4, 3) and its tangent along (0, 1), it is 4 / 1 = 4, and the tangents meet at
  // (4, 0).
  const double length = ((_Points[1].Place - _Points[0].Place) ^ end) / (start ^ end);
  // A computed point has no body, so the journal passes over it.
  _Points[2] = {nullptr, _Points[0].Place + start * length};
  // Set by hand because SetPoint, which keeps the count, was not used for this point.
  _PointCount = 3;
  return Define(TangentsAndParameter);
}

int ZorTopPConicOperatorVq3::SetTangentIntersectionAndParameter(ZorBody* iIntersection, double iParameter) {
  SetParameter(iParameter);
  // The same place that SetTangentsAndParameter fills with its computed point, so both modes can
  // share one case in GiveDefinition.
  SetPoint(2, iIntersection);
  return Define(TangentIntersectionAndParameter);
}

int ZorTopPConicOperatorVq3::SetTangentIntersectionAndPassingPoint(ZorBody* iIntersection, ZorBody* iPassingPoint) {
  // The meeting point takes place 2 here, and the passing point moves on to place 3.
  SetPoint(2, iIntersection);
  SetPoint(3, iPassingPoint);
  return Define(TangentIntersectionAndPassingPoint);
}

int ZorTopPConicOperatorVq3::SetPassingPoints(ZorBody* iPoint1, ZorBody* iPoint2, ZorBody* iPoint3) {
  SetPoint(2, iPoint1);
  SetPoint(3, iPoint2);
  SetPoint(4, iPoint3);
  return Define(PassingPoints);
}

int ZorTopPConicOperatorVq3::SetPassingPointsAndTangent(ZorBody* iPoint1, ZorBody* iPoint2, const ZorMathVector& iTangent,
                                                        int iIndex) {
  // From the place in the row, counted from 1, to the place in _Points. The row ends with the end
  // point, which is stored second, so index 4 gives 1.
  constexpr int pointOfIndex[] = {0, 2, 3, 1};
  if (iIndex < 1 || iIndex > 4) RaiseInvalidInput();
  SetPoint(2, iPoint1);
  SetPoint(3, iPoint2);
  _TangentPoint = pointOfIndex[iIndex - 1];
  // The tangent goes to slot 0 whichever point carries it. It comes after the points, because it
  // is projected at one of them.
  SetTangent(0, _TangentPoint, iTangent);
  return Define(PassingPointsAndTangent);
}

const ZorString& ZorTopPConicOperatorVq3::GetOperatorId() const { return ZorOperatorIds::TopPConicOperator; }

ZorExtQelReplay* ZorTopPConicOperatorVq3::IsRecordable(short& oFirst, short& oSecond) {
  return ZorCreateStreamFactory(oFirst, oSecond);
}

void ZorTopPConicOperatorVq3::RequireDefinitionOfInputAndOutputObjects() {
  // Shell, start, end, then the further points: loading fetches the bodies by these numbers, so
  // the order must not change.
  AddInputBody(_Shell, ZorPlainInput);
  for (int i = 0; i < _PointCount; i++) AddInputBody(_Points[static_cast<std::size_t>(i)].Body, ZorPlainInput);
  RequireDefinitionOfIOObjectsTopCurve();
}

void ZorTopPConicOperatorVq3::WriteInput(ZorQelStream& ioStream) {
  // The part of the base class goes first, since loading reads it before the record.
  WriteInputTopCurve(ioStream);
  ZorWriteRecord(
      ioStream,
      Record{_BuildMode, {_Tangents[0].Vector, _Tangents[1].Vector}, _Parameter, _TangentPoint, _IsLimited, _Resolution});
}

void ZorTopPConicOperatorVq3::Dump(ZorQelOutput& ioOutput) {
  DumpTopCurve(ioOutput);
  // Points without a body are left out.
  const auto dumpBody = [&](const char* name, const ZorBody* body) {
    if (body) ioOutput << "- " << name << " : " << body->GetPersistentTag() << "\n";
  };
  const auto dumpVector = [&](const ZorMathVector& vector) {
    ioOutput << " : (" << vector.X << ", " << vector.Y << ", " << vector.Z << ")\n";
  };
  const auto dumpTangents = [&] {
    ioOutput << "- start tangent";
    dumpVector(_Tangents[0].Vector);
    ioOutput << "- end tangent";
    dumpVector(_Tangents[1].Vector);
  };
  ioOutput << "Operator that creates a topological PConic :\n";
  dumpBody("shell", _Shell);
  dumpBody("start vertex", _Points[0].Body);
  dumpBody("end vertex", _Points[1].Body);
  switch (_BuildMode) {
    case Undefined:
      break;
    case TangentsAndPassingPoint:
      dumpTangents();
      dumpBody("passing point", _Points[2].Body);
      break;
    case TangentsAndParameter:
      dumpTangents();
      ioOutput << "- parameter : " << _Parameter << "\n";
      break;
    case TangentIntersectionAndParameter:
      dumpBody("tangents intersection", _Points[2].Body);
      ioOutput << "- parameter : " << _Parameter << "\n";
      break;
    case TangentIntersectionAndPassingPoint:
      dumpBody("tangents intersection", _Points[2].Body);
      dumpBody("passing point", _Points[3].Body);
      break;
    case PassingPoints:
      dumpBody("passing point 1", _Points[2].Body);
      dumpBody("passing point 2", _Points[3].Body);
      dumpBody("passing point 3", _Points[4].Body);
      break;
    case PassingPointsAndTangent:
      dumpBody("passing point 1", _Points[2].Body);
      dumpBody("passing point 2", _Points[3].Body);
      // Shows the place in _Points, not the caller's index: a tangent given at index 4 is shown at
      // point 1.
      ioOutput << "- tangent at point " << _TangentPoint;
      dumpVector(_Tangents[0].Vector);
      break;
  }
  ioOutput << "- Resolution : " << _Resolution << "\n"
           << "- Relimitation mode : " << static_cast<int>(_IsLimited) << "\n";
}

int ZorTopPConicOperatorVq3::RunOperator() {
  // Nothing was set since, so there is nothing to build and the former result stands.
  if (!_HasChanged) return 0;
  if (_BuildMode == Undefined) return 1;
  ZorBody* conic = nullptr;
  try {
    // After a refused input there is no surface, and the run ends in the error below.
    conic = _Surface ? BuildWire() : nullptr;
  } catch (ZorXHContext&) {
    ForgetInputs();
    throw;
  }
  if (!conic) RaiseInvalidInput();
  SetResult(conic);
  ZorTopBasicTools::ReportBodyCreation(conic, GetJournal());
  if (ZorQelJournalList* const journal = GetJournal()) {
    // Limited to the points of the present definition, as the places behind them may still hold
    // those of an earlier one.
    for (const DefinitionPoint& point : std::span(_Points).first(static_cast<std::size_t>(_PointCount)))
      if (point.Body) journal->ReportCopy(ZorQelJournal::Copy, point.Body, conic);
    journal->ReportCopy(ZorQelJournal::Copy, _Shell, conic);
  }
  return 0;
}

void ZorTopPConicOperatorVq3::GiveDefinition(ZorPConicsComputation& ioConic) const {
  const ZorMathPoint2D &start = _Points[0].Place, &end = _Points[1].Place, &third = _Points[2].Place, &fourth = _Points[3].Place;
  switch (_BuildMode) {
    case Undefined:
      break;
    case TangentsAndPassingPoint:
      ioConic.SetPConicsDefinition({start, end}, {_Tangents[0].Direction, _Tangents[1].Direction}, third);
      break;
    case TangentsAndParameter:
    // Either way place 2 holds the point where the tangents meet.
    case TangentIntersectionAndParameter:
      ioConic.SetPConicsDefinition({start, third, end}, _Parameter);
      break;
    case TangentIntersectionAndPassingPoint:
      ioConic.SetPConicsDefinition({start, third, end}, fourth);
      break;
    case PassingPoints:
      // The row has to run from start to end, so the end, stored at place 1, is given last.
      ioConic.SetPConicsDefinition({start, third, fourth, _Points[4].Place, end});
      break;
    case PassingPointsAndTangent: {
      // From the place in _Points to the position in the row above, counted from 0. The end is
      // place 1 and stands at position 3, and a caller's index 3 arrives as place 3 and gives 2.
      constexpr int positionOfPoint[] = {0, 3, 1, 2};
      ioConic.SetPConicsDefinition({start, third, fourth, end}, _Tangents[0].Direction, positionOfPoint[_TangentPoint]);
      break;
    }
  }
}

ZorBody* ZorTopPConicOperatorVq3::BuildWire() {
  ZorPConicsComputation computation(GetFactory(), _Surface);
  computation.SetTolerance(_Resolution);
  computation.SetParabolaFirst(_ParabolaFirst);
  computation.SetRelimitation(_IsLimited);
  // Each of the three steps has its own error, so the caller can tell a bad definition from a
  // failed computation or a failed wire.
  try {
    GiveDefinition(computation);
  } catch (ZorXHContext&) {
    ZorRaise(ZorErrors::TopOpInConicInvalidConicDefinition_ERR_6400);
  }
  try {
    // A computation that fails without raising gives null, which RunOperator reports as invalid
    // input.
    if (computation.Run() != 0) return nullptr;
  } catch (ZorXHContext&) {
    ZorRaise(ZorErrors::TopOpInConicTopologicalConstructionFailed_ERR_6402);
  }
  const ZorTemporary<ZorPCurve> conic(computation.GetPConic());
  try {
    return ZorTopBasicTools::CreateWireFromCurve(GetFactory(), GetTopData(), conic.get(), nullptr, 1);
  } catch (ZorXHContext&) {
    ZorRaise(ZorErrors::TopOpInConicTopologicalConstructionFailed_ERR_6401);
  }
}
