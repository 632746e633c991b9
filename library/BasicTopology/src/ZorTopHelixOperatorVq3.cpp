/*
 * Builds a helix wire around an axis in one of three ways: with constant pitch as a single curve,
 * along a planar profile, or by a pitch law along a straight slanted line. The last two wind piece
 * by piece through AppendPiece, which carries the angle from one profile edge to the next and
 * trims to the start and end angle. All three end in BuildWire, which joins the curves and,
 * depending on the software configuration, splits the wire. The inputs are checked on the first
 * run and the outcome is remembered; setting a profile or law clears it.
 */
#include "ZorTopHelixOperatorVq3.h"

#include <cmath>

#include "Registration/ZorOperatorIds.h"
#include "TopologyTools/ZorOrientedCells.h"
#include "TopologyTools/ZorReplayTools.h"
#include "TopologyTools/ZorTopBasicTools.h"
#include "build/ZorSplitHelixWire.h"
#include "build/ZorTopWire.h"
#include "curves/ZorHelixSweep.h"
#include "cut/ZorHybSplit.h"
#include "stream/ZorQelVersionLevel.h"
#include "system/ZorNamedErrors.h"
#include "topology/ZorQelJournal.h"

namespace {

// In radians. Angles closer than this count as equal, which avoids slivers of curve at the start
// and end angle.
constexpr double SameAngle = 1e-9;
constexpr int PlaneSamples = 16;  // along an edge

// Reduces an orientation to a factor of 1 or -1; 0 becomes 1, so products with it cannot vanish.
int SignOf(int iValue) { return iValue < 0 ? -1 : 1; }

// The default argument is evaluated at the call, so the error names the place that called this
// function.
[[noreturn]] void RaiseTaper(const std::source_location& iPlace = std::source_location::current()) {
  ZorRaise({ZorErrors::TopOpInHelixInvalidTaperAngle_ERR_6201, iPlace});
}

}  // namespace

// A stretch of the helix to come. The curve is the caller's until a wire lies on it.
struct ZorTopHelixOperatorVq3::Piece {
  ZorTemporary<ZorCurve> Curve;
  ZorCrvLimits Limits;
};

ZorTopHelixOperatorVq3::ZorTopHelixOperatorVq3(ZorGeoFactory* iFactory, ZorTopData* iTopData, ZorBody* iAxis, ZorBody* iOrigin,
                                               const ZorHelixShape& iShape)
    : ZorTopHelixOperator(iFactory, iTopData), _Axis(iAxis), _Origin(iOrigin), _Shape(iShape) {
  _Shape.AxisOrientation = SignOf(iShape.AxisOrientation);
  _Shape.Sense = SignOf(iShape.Sense);
}

int ZorTopHelixOperatorVq3::SetTaperAngle(double iAngle) {
  // Angles from just under a right angle upwards are set to exactly a right angle, where the
  // tangent is of no use. Without a profile, CheckInputs then refuses that value.
  _Shape.TaperAngle = iAngle >= ZorPI / 2 - ZorGetTolerance(GetFactory()).Angle() ? ZorPI / 2 : iAngle;
  return 0;
}
int ZorTopHelixOperatorVq3::SetTaperAngleOrientation(int iOrientation) {
  _Shape.TaperOrientation = SignOf(iOrientation);
  return 0;
}

int ZorTopHelixOperatorVq3::SetPitchLaw(ZorLaw* iLaw) {
  _BuildMode = ProfileOrLaw;
  _CheckStatus.reset();
  _PitchLaw = iLaw;
  return 0;
}

// Returns 0 only when the profile was tested against plane, origin and axis. A 1 means it was
// stored without that test, because the plane is not usable or the axis or origin is not there.
int ZorTopHelixOperatorVq3::SetProfile(ZorBody* iProfile, ZorBody* iPlane) {
  _BuildMode = ProfileOrLaw;
  _CheckStatus.reset();
  // The former profile goes first, so a raise further down does not leave it paired with a new
  // surface.
  _Profile = _ProfilePlaneBody = nullptr;
  _ProfileSurface = nullptr;
  ZorTopBasicTools::CheckWireBody(iProfile);
  if (!ZorTopBasicTools::CheckPlanarShell(GetTopData(), iPlane, nullptr, &_ProfileSurface)) {
    _Profile = iProfile;
    return 1;
  }
  // Three points of the surface fix the plane, which later gives the normal for height tests and
  // for the winding frame.
  _ProfilePlane =
      ZorMathPlane(_ProfileSurface->EvalPoint({0, 0}), _ProfileSurface->EvalPoint({1, 0}), _ProfileSurface->EvalPoint({0, 1}));
  _Profile = iProfile;
  _ProfilePlaneBody = iPlane;
  if (!_Axis || !_Origin) return 1;
  try {
    RequireProfileThroughOrigin();
  } catch (ZorXHContext&) {
    // A profile that failed the test must not be used by a later run, so both bodies are dropped
    // before the error travels on.
    _Profile = _ProfilePlaneBody = nullptr;
    throw;
  }
  return 0;
}

void ZorTopHelixOperatorVq3::RequireProfileThroughOrigin() const {
  ZorTopData silent;
  ZorBody* foot = nullptr;
  double distance = ZorMathInfinite;
  const int failure = ZorTopBasicTools::ProjectPointOnBody(GetFactory(), &silent, _Origin, _Profile, foot, distance);
  // The foot of the projection is needed for its distance only, and has to go before the raise
  // below can leave the method.
  GetFactory()->Remove(foot, 1);
  if (failure != 0 || !(distance <= GetFactory()->GetResolution()))
    ZorRaise(ZorErrors::TopOpInHelixAxisOriginOutOfProfile_ERR_6206);
  if (!IsOnProfilePlane(_Profile) || !IsOnProfilePlane(_Axis)) ZorRaise(ZorErrors::TopOpInHelixAxisProfileNotCoplanar_ERR_6205);
}

// An open wire, each edge of which has a curve on the plane or lies there within the resolution.
bool ZorTopHelixOperatorVq3::IsOnProfilePlane(const ZorBody* iWire) const {
  const auto* const wire = iWire->GetNumberOfDomains() > 0 ? dynamic_cast<ZorWire*>(iWire->GetDomain(1)) : nullptr;
  if (!wire || wire->IsClosed()) return false;
  for (const ZorDomain::Entry& entry : wire->GetEntries()) {
    const auto* const edge = static_cast<const ZorEdge*>(entry.Cell.Get());
    const ZorEdgeCurve* const curve = edge->GetEdgeCurve();
    // A curve already described on this very surface lies on it, which spares the sampling.
    if (curve->GetPCurve(_ProfileSurface)) continue;
    const ZorCrvLimits limits(edge->GetStartParam(), edge->GetEndParam());
    // Takes 17 points, both ends included, since the loop runs from 0 to 16 sixteenths of the
    // edge.
    for (int i = 0; i <= PlaneSamples; i++) {
      ZorCrvParam param;
      param.SetParam(static_cast<double>(i) / PlaneSamples, limits);
      // Signed distance from the plane: the dot product with the normal.
      const double height = (curve->Eval(param).Point - _ProfilePlane.GetOrigin()) * _ProfilePlane.GetNormal();
      if (!(std::abs(height) <= GetFactory()->GetResolution())) return false;
    }
  }
  return true;
}

const ZorString& ZorTopHelixOperatorVq3::GetOperatorId() const { return ZorOperatorIds::TopHelixOperator; }

ZorExtQelReplay* ZorTopHelixOperatorVq3::IsRecordable(short& oFirst, short& oSecond) {
  return ZorCreateStreamFactory(oFirst, oSecond);
}

void ZorTopHelixOperatorVq3::RequireDefinitionOfInputAndOutputObjects() {
  // The loader takes the inputs in this same order, with the law last.
  for (ZorBody* const input : {_Axis, _Origin, _Profile, _ProfilePlaneBody}) AddInputBody(input, ZorPlainInput);
  AddInputObject(_PitchLaw, ZorPlainInput);
  RequireDefinitionOfIOObjectsTopCurve();
}

void ZorTopHelixOperatorVq3::WriteInput(ZorQelStream& ioStream) {
  WriteInputTopCurve(ioStream);
  // The flags tell the loader which inputs to expect, since the input list alone does not say
  // whether a body is a profile or a plane.
  ZorWriteRecord(ioStream, Record{_Shape, _BuildMode, _Axis != nullptr, _Origin != nullptr, _Profile != nullptr,
                                  _ProfilePlaneBody != nullptr, _PitchLaw != nullptr});
}

void ZorTopHelixOperatorVq3::Dump(ZorQelOutput& ioOutput) {
  const auto tag = [](const ZorIQelObject* object) { return object ? object->GetPersistentTag() : 0; };
  DumpTopCurve(ioOutput);
  ioOutput << "Topological operator that creates a helix\n"
           << "Origin : " << tag(_Origin) << "\n"
           << "Axis : " << tag(_Axis) << "\n"
           << "Axis Orientation : " << _Shape.AxisOrientation << "\n"
           << "Angle range : [" << _Shape.StartAngle << ", " << _Shape.EndAngle << "]\n"
           << "Pitch : " << _Shape.Pitch << "\n"
           << "Trigo Orientation : " << _Shape.Sense << "\n"
           << "Taper Angle : " << _Shape.TaperAngle << "\n"
           << "Taper Orientation : " << _Shape.TaperOrientation << "\n";
  if (_Profile) ioOutput << "Profile : " << tag(_Profile) << "\n";
  if (_ProfilePlaneBody) ioOutput << "Profile Plane : " << tag(_ProfilePlaneBody) << "\n";
  if (_PitchLaw) ioOutput << "Pitch Law : " << tag(_PitchLaw) << "\n";
}

int ZorTopHelixOperatorVq3::RunOperator() {
  // A status other than 0 is returned again on later runs without a new check, until SetProfile or
  // SetPitchLaw clears it.
  if (!_CheckStatus) {
    _CheckStatus = -1;  // stays when the check raises
    _CheckStatus = CheckInputs();
  }
  if (*_CheckStatus != 0) return *_CheckStatus;
  // Unlike the inputs, the result of an earlier run is removed here, so a body fetched before does
  // not outlive a second run.
  GetFactory()->Remove(_Result, 1);
  SetResult(nullptr);
  ZorBody* helix = nullptr;
  try {
    if (_BuildMode == ConstantPitch)
      helix = BuildConstantPitch();
    else if (_Profile)
      helix = BuildAlongProfile();
    else
      helix = BuildByLaw();
  } catch (ZorXHContext& caught) {
    // Errors from the geometry below are turned into topological operator errors before they reach
    // the caller.
    ZorTopOpErrorConverter(caught.Take())->Throw();
  }
  // No helix without an error: the profile has no plane, the law is absent, or no piece reaches
  // past the start angle.
  if (!helix) return 1;
  SetResult(helix);
  ReportJournal(helix);
  return 0;
}

// Fills the axis line and origin point that the build methods read, so it has to succeed before
// any of them. It returns 1 without an axis line and 2 without origin coordinates, the 2 winning
// if both fail; other faults raise.
int ZorTopHelixOperatorVq3::CheckInputs() {
  int status = 0;
  try {
    if (!ZorTopBasicTools::GetLineOfWire(GetTopData()->GetSoftwareConfiguration(), _Axis, &_AxisLine)) status = 1;
  } catch (ZorXHContext&) {
    ZorRaise(ZorErrors::TopOpInHelixInvalidGuide_ERR_6203);
  }
  try {
    double origin[3];
    if (ZorTopBasicTools::GetCoordinatesOfVertexBody(_Origin, origin))
      _OriginPoint = {origin[0], origin[1], origin[2]};
    else
      status = 2;
  } catch (ZorXHContext&) {
    ZorRaise(ZorErrors::TopOpInHelixInvalidOrigin_ERR_6204);
  }
  // Tested before the status is returned, so bad angles raise even when axis or origin did not
  // resolve. NaN fails the comparison as well.
  if (!(_Shape.StartAngle < _Shape.EndAngle)) ZorRaise(ZorErrors::TopOpInHelixInvalidAngles_ERR_6202);
  if (status != 0) return status;
  // An origin on the axis gives a zero radius and no outward direction. Only a profile can do with
  // that, as it brings its own shape.
  if (_AxisLine.DistanceTo(_OriginPoint) < GetFactory()->GetResolution()) {
    if (_BuildMode == ConstantPitch) ZorRaise(ZorErrors::TopOpInHelixInvalidOriginOnAxis_ERR_6200);
    if (!_Profile) ZorRaise(ZorErrors::TopOpInHelixInvalidOrigin_ERR_6204);
  }
  if (!_Profile && !(_Shape.TaperAngle >= 0 && _Shape.TaperAngle < ZorPI / 2 - GetFactory()->GetResolution(1))) RaiseTaper();
  return 0;
}

ZorMathLine ZorTopHelixOperatorVq3::GetOrientedAxis() const {
  return ZorMathLine(_AxisLine.GetOrigin(), _AxisLine.GetDirection() * _Shape.AxisOrientation);
}

// A helix that narrows may end on the axis, not beyond it.
void ZorTopHelixOperatorVq3::RequireTaper(double iEndRadius) const {
  if (iEndRadius < -GetFactory()->GetResolution()) RaiseTaper();
}

// The radius changes evenly with the angle, so testing it at both ends covers all between.
ZorBody* ZorTopHelixOperatorVq3::BuildConstantPitch() {
  const double resolution = GetFactory()->GetResolution(), radius = _AxisLine.DistanceTo(_OriginPoint);
  // Change of radius per turn. A taper of 45 degrees, orientation -1 and pitch 10 give -10: from
  // radius 25, two turns end at 5, while three would end at -5 and raise.
  const double radiusStep = std::tan(_Shape.TaperAngle) * _Shape.TaperOrientation * _Shape.Pitch;
  for (const double angle : {_Shape.StartAngle, _Shape.EndAngle}) RequireTaper(radius + radiusStep * angle / Zor2PI);
  // Without pitch it is a circle, which must not run over itself.
  if (std::abs(_Shape.Pitch) <= resolution && _Shape.EndAngle - _Shape.StartAngle > Zor2PI + SameAngle)
    ZorRaise(ZorErrors::TopOpInHelixInvalidAngles_ERR_6202);
  std::vector<Piece> pieces;
  ZorCurve* const helix = GetFactory()->CreateHelix(GetOrientedAxis(), _OriginPoint, _Shape.StartAngle, _Shape.EndAngle,
                                                    _Shape.Pitch, _Shape.Sense, radiusStep);
  pieces.push_back({ZorTemporary<ZorCurve>(helix), helix->GetLimits()});
  return BuildWire(pieces);
}

ZorBody* ZorTopHelixOperatorVq3::BuildAlongProfile() {
  if (!_ProfilePlaneBody) return nullptr;
  const ZorMathLine axis = GetOrientedAxis();
  ZorMathPoint start, end, foot;
  ZorTopBasicTools::GetWireEndPoints(_Profile, start, end);
  // Tells whether the profile runs with the axis or against it, judged by its end points alone.
  const bool isForward = (end - start) * axis.GetDirection() >= 0;

  // The part that rises from the origin, in the profile's own sense.
  ZorTopData silent = GetTopData()->GetSilentCopy();
  const std::unique_ptr<ZorHybSplit> split(ZorCreateTopSplitWire(GetFactory(), &silent, _Profile, _Origin, isForward ? 1 : 4));
  split->Run();
  ZorBody* const part = split->GetResult();
  // Removes the split-off part on every way out, except when the split gave back the profile
  // itself, which belongs to the caller.
  const ZorTemporary<ZorBody> unwanted(part == _Profile ? nullptr : part);
  if (!part) return nullptr;

  axis.Project(_OriginPoint, foot);
  const ZorMathVector normal = _ProfilePlane.GetNormal();
  // Takes out what little of the axis direction points along the normal, so that the frame lies
  // exactly in the profile plane. With normal (0, 1, 0), an axis direction (0, 0.001, 1) becomes
  // (0, 0, 1).
  const ZorMathDirection along = axis.GetDirection() - normal * (axis.GetDirection() * normal);
  // Right-handed, with the third direction along the axis and the first in the plane, pointing
  // away from or towards the profile.
  const ZorMathAxis frame{foot, along ^ normal, -normal, along};

  // Without a law the climb is a straight line over the angle: pitch 10 and an end angle of two
  // turns reach a height of 20.
  const double endHeight = _Shape.Pitch / Zor2PI * _Shape.EndAngle;
  ZorListVal<ZorMathPoint2D> evenClimb;
  evenClimb.Append({0, 0});
  evenClimb.Append({_Shape.EndAngle, endHeight});
  const ZorTemporary<ZorLaw> ownLaw(_PitchLaw ? nullptr : GetFactory()->CreateLaw(evenClimb));
  const ZorLaw* const law = _PitchLaw ? static_cast<ZorLaw*>(_PitchLaw) : ownLaw.get();

  std::vector<Piece> pieces;
  // Winding begins at 0 where the origin is, not at the start angle; AppendPiece cuts off what
  // comes before that.
  double angle = 0;
  const ZorDomain* const wire = part->GetDomain(1);
  const int count = wire->GetNumberOfCells();
  for (int i = 1; i <= count; i++) {
    short inWire = 1, onCurve = 1;
    // A profile that runs against the axis is walked from its last edge to its first, so that the
    // pieces still follow each other upwards.
    auto* const edge = static_cast<ZorEdge*>(wire->GetCell(isForward ? i : count + 1 - i, &inWire));
    ZorEdgeCurve* const curve = edge->GetEdgeCurve(&onCurve);
    const ZorCrvLimits limits(edge->GetStartParam(), edge->GetEndParam());
    // The signs of edge in wire, curve on edge and walking direction multiply: an edge reversed in
    // a wire that is walked backwards counts as forward again.
    if (!AppendPiece(frame, curve, limits, static_cast<short>(inWire * onCurve * (isForward ? 1 : -1)), law, pieces, angle))
      break;
  }
  return BuildWire(pieces);
}

// Along a straight line through the origin, as high as the law ends.
ZorBody* ZorTopHelixOperatorVq3::BuildByLaw() {
  if (!_PitchLaw) return nullptr;
  const ZorMathLine axis = GetOrientedAxis();
  ZorMathPoint foot;
  axis.Project(_OriginPoint, foot);
  // The law's value at its upper limit is the full height, whatever the end angle is.
  const double height = _PitchLaw->Eval(_PitchLaw->GetLimits().High);
  // With a height of 20, a taper of 45 degrees and orientation 1 this adds 20, so a radius of 5
  // ends at 25.
  const double widening = std::tan(_Shape.TaperAngle) * _Shape.TaperOrientation * height;
  RequireTaper(foot.DistanceTo(_OriginPoint) + widening);
  const ZorMathDirection outwards = _OriginPoint - foot;
  // Configurations below this level take the slope from the axis origin instead, which differs as
  // soon as that is not the foot of the origin point. Both ways must stay so that each level keeps
  // its shape.
  const bool measuresFromFoot =
      GetQelLevel(GetTopData()->GetSoftwareConfiguration(), "HelixTaper") >= ZorQelVersionLevel_Helix_TaperAngle;
  const ZorMathDirection slope = measuresFromFoot ? outwards : ZorMathDirection(_OriginPoint - axis.GetOrigin());
  const ZorMathVector rise = axis.GetDirection() * height + slope * widening;
  const ZorTemporary<ZorLine> profile(GetFactory()->CreateLine(ZorMathLine(_OriginPoint, rise)));
  const ZorCrvLimits limits(profile->CreateParam(0), profile->CreateParam(rise.Norm()));
  const ZorMathAxis frame{foot, outwards, axis.GetDirection() ^ outwards, axis.GetDirection()};
  std::vector<Piece> pieces;
  double angle = 0;
  // The return value is not needed for a single piece: if nothing was added, BuildWire returns
  // null for the empty list.
  AppendPiece(frame, profile.get(), limits, 1, _PitchLaw, pieces, angle);
  return BuildWire(pieces);
}

// Winds on from that angle along a piece of the profile and keeps what lies between the start and end angle. False at the end.
bool ZorTopHelixOperatorVq3::AppendPiece(const ZorMathAxis& iFrame, ZorCurve* iProfile, const ZorCrvLimits& iLimits,
                                         short iOrientation, const ZorLaw* iLaw, std::vector<Piece>& ioPieces, double& ioAngle) {
  if (ioAngle >= _Shape.EndAngle - SameAngle) return false;
  const std::unique_ptr<ZorHelixSweep> sweep(ZorCreateHelix(GetFactory(), iFrame, iProfile, iLimits, iLaw, ioAngle, iOrientation,
                                                            _Shape.Sense, GetFactory()->GetResolution(),
                                                            GetTopData()->GetSoftwareConfiguration(), 1));
  sweep->Run();
  ZorTemporary<ZorCurve> curve(sweep->GetResult());
  if (!curve) return false;
  ZorCrvLimits limits = curve->GetLimits();
  // The sweep began at the former angle; the angle at the curve's upper limit is where the next
  // piece has to go on.
  const double from = ioAngle, to = sweep->GetAngle(limits.GetHigh().GetValue());
  ioAngle = to;
  // The piece ends before the helix starts. Its curve is dropped, but its angle has been counted.
  if (to <= _Shape.StartAngle + SameAngle) return true;
  // With a range from half a turn to 3 turns, a piece from 0.25 to 2 turns gets its lower limit at
  // 0.5, and the next, from 2 to 3.5, its upper limit at 3. The call after that returns false.
  if (from < _Shape.StartAngle) limits.SetLow(curve->CreateParam(sweep->GetParam(_Shape.StartAngle)));
  if (to > _Shape.EndAngle + SameAngle) limits.SetHigh(curve->CreateParam(sweep->GetParam(_Shape.EndAngle)));
  ioPieces.push_back({std::move(curve), limits});
  return true;
}

ZorBody* ZorTopHelixOperatorVq3::BuildWire(std::vector<Piece>& ioPieces) {
  if (ioPieces.empty()) return nullptr;
  std::vector<ZorLimitedCurve> curves;
  // The list only borrows the curves; the pieces own them until the wire has been built.
  for (const Piece& piece : ioPieces) curves.push_back({piece.Curve.get(), piece.Limits});
  ZorTopData silent = GetTopData()->GetSilentCopy();
  const std::unique_ptr<ZorTopWire> wire(ZorCreateTopWire(GetFactory(), &silent, curves));
  wire->Run();
  // Comes after the run on purpose: if the run raises, the pieces still own their curves and
  // remove them.
  for (Piece& piece : ioPieces) piece.Curve.release();  // the wire lies on them
  ZorTemporary<ZorBody> whole(wire->GetResult());
  if (GetQelLevel(GetTopData()->GetSoftwareConfiguration(), "SplitHelix") < ZorQelVersionLevel_SplitHelix) return whole.release();
  const std::unique_ptr<ZorSplitHelixWire> split(ZorCreateSplitHelixWire(GetFactory(), &silent, nullptr, whole.get()));
  split->Run();
  // The split may give back the same body, which then has to leave the temporary. Otherwise the
  // unsplit wire is removed and the new one returned.
  return split->GetResult() == whole.get() ? whole.release() : split->GetResult();
}

void ZorTopHelixOperatorVq3::ReportJournal(ZorBody* iResult) {
  ZorQelJournalList* const journal = GetJournal();
  if (!journal) return;
  ZorTopBasicTools::ReportBodyCreation(iResult, journal);
  ZorVertex *start = nullptr, *end = nullptr;
  ZorListPtrZorGeometry edges;
  ZorTopBasicTools::GetWireCells(iResult, edges, start, end);
  // Reports the vertices between the pieces as created without a parent; the two ends of the wire
  // are left out.
  for (ZorVertex* vertex : iResult->GetCells<ZorVertex>())
    if (vertex != start && vertex != end) journal->ReportCreation({}, vertex);
  journal->ReportCopy(ZorQelJournal::Copy, _Origin, iResult);
}
