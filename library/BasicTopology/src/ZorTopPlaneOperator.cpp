/*
 * Builds a plane body that runs through a line and leans from a reference plane by an angle.
 * RunOperator takes the geometry out of the two bodies, computes the plane, makes a skin of it and
 * reports the new cells with the reference face and the edge as their origins. The normal of the
 * finished plane can be asked for afterwards, and a vector set before the run decides to which
 * side it points. An error at any of these steps drops the inputs and the build mode, so running
 * again ends in an error too. The operator can also be written to a stream and loaded again.
 */
#include "ZorTopPlaneOperator.h"

#include <cmath>
#include <optional>

#include "Registration/ZorOperatorIds.h"
#include "TopologyTools/ZorReplayTools.h"
#include "ZorBasicTopErrors.h"
#include "build/ZorTopSkin.h"
#include "curves/ZorCurveToCanonic.h"
#include "math/ZorMathTransformation.h"
#include "stream/ZorQelVersionLevel.h"
#include "system/ZorNamedErrors.h"
#include "topology/ZorBody.h"
#include "topology/ZorQelJournal.h"

namespace {
// These numbers are written into records, so they have to keep their values.
enum BuildMode : short { ZorTopPlaneTypeByLineAngularPlane = 0, Undefined = 1 };

struct PlaneRecord {
  // A record that was not filled keeps this mode, which loading refuses.
  short BuildMode = Undefined;
  double Angle = 0;
  short HasReference = 0;
  ZorMathVector Reference;
  void Fields(ZorRecordFields& ioFields) {
    ioFields(BuildMode, Angle, HasReference);
    // Present only when the flag says so. The flag has to come before it, because a reader must
    // know it by now.
    if (HasReference) ioFields(Reference);
  }
};

class ZorTopPlaneOperatorVq3 final : public ZorTopPlaneOperator {
 public:
  ZorTopPlaneOperatorVq3(ZorGeoFactory* iFactory, ZorTopData* iTopData, ZorBody* iRefPlane, ZorBody* iLine, double iAngleRad)
      : ZorTopPlaneOperator(iFactory, iTopData),
        _RefPlaneBody(iRefPlane),
        _LineBody(iLine),
        _AngleRad(iAngleRad),
        _BuildMode(ZorTopPlaneTypeByLineAngularPlane) {}
  const ZorString& GetOperatorId() const override { return ZorOperatorIds::TopPlaneOperator; }
  void Dump(ZorQelOutput& ioOutput) override;
  void WriteInput(ZorQelStream& ioStream) override;
  ZorExtQelReplay* IsRecordable(short& oFirst, short& oSecond) override { return ZorCreateStreamFactory(oFirst, oSecond); }
  int RunOperator() override;
  void RequireDefinitionOfInputAndOutputObjects() override;
  // Just stored here; a vector shorter than the resolution makes the run fail.
  void SetNormPlaneRef(const ZorMathVector& iReference) override { _NormPlaneRef = iReference; }
  void GetPlaneNormal(ZorMathVector& oNormal) override { oNormal = _PlaneNormal; }

 private:
  // The inputs as geometry.
  struct Analysis {
    ZorMathPoint Origin;         // of the reference plane
    ZorMathDirection RefNormal;  // of its face
    ZorMathDirection LineDirection;
    // At the low and the high limit of the edge, in this order even when the orientation turns
    // LineDirection round.
    ZorMathPoint LineStart, LineEnd;
  };
  std::optional<Analysis> AnalyseInputs() const;
  ZorMathPlane ComputePlane(const Analysis& iInputs);
  ZorBody* CreatePlaneBody(const ZorMathPlane& iPlane);
  void ReportResult();

  ZorHandle<ZorBody> _RefPlaneBody;
  ZorHandle<ZorBody> _LineBody;
  double _AngleRad;
  short _BuildMode;
  // When empty, the normal stays as the angle gives it.
  std::optional<ZorMathVector> _NormPlaneRef;
  // Zero until a plane has been created.
  ZorMathVector _PlaneNormal{0, 0, 0};
};
}  // namespace

// The only cell of a body, or null.
static ZorCell* OnlyCell(const ZorBody* iBody, int iDimension, short& oOrientation) {
  if (!iBody || iBody->GetNumberOfDomains() != 1 || iBody->GetDomain(1)->GetNumberOfCells() != 1) return nullptr;
  // The orientation is written even when the dimension is then found to be wrong and null is
  // returned.
  ZorCell* cell = iBody->GetDomain(1)->GetCell(1, &oOrientation);
  return cell->GetDimension() == iDimension ? cell : nullptr;
}

std::optional<ZorTopPlaneOperatorVq3::Analysis> ZorTopPlaneOperatorVq3::AnalyseInputs() const {
  // After a failed run the mode is undefined, which ends the analysis here. An angle that is
  // infinite or no number is refused before anything is computed from it.
  if (_BuildMode != ZorTopPlaneTypeByLineAngularPlane || !std::isfinite(_AngleRad)) return std::nullopt;
  if (_NormPlaneRef && _NormPlaneRef->Norm() < GetFactory()->GetResolution()) return std::nullopt;
  short inShell = 1, onSurface = 1, inWire = 1, onCurve = 1;
  const auto* face = static_cast<const ZorFace*>(OnlyCell(_RefPlaneBody, 2, inShell));
  const auto* edge = static_cast<const ZorEdge*>(OnlyCell(_LineBody, 1, inWire));
  if (!face || !edge) return std::nullopt;
  // The cast gives null for a surface that is not a plane.
  const auto* plane = dynamic_cast<const ZorPlane*>(face->GetSurface(&onSurface)->GetBaseSurface());
  if (!plane) return std::nullopt;

  Analysis inputs;
  inputs.Origin = plane->GetMathPlane().GetOrigin();
  // A face turned round in its shell flips the normal, and one that also lies reversed on its
  // surface flips it back: -1 * -1 = 1.
  inputs.RefNormal = plane->GetMathPlane().GetNormal() * static_cast<double>(inShell * onSurface);
  ZorEdgeCurve* curve = edge->GetEdgeCurve(&onCurve);
  const ZorCrvLimits limits = edge->GetLimits();
  // Asks for the simple form of the curve, so an edge that is straight but not stored as a line is
  // accepted as well.
  const std::unique_ptr<ZorCurveToCanonic> recognition(ZorCreateCurveToCanonic(GetFactory(), nullptr, curve, limits, nullptr, 0));
  ZorCurve* canonic = nullptr;
  ZorCrvLimits canonicLimits;
  recognition->GetResult(canonic, canonicLimits);
  // Has to be settled before the curve is removed below.
  const bool isLine = dynamic_cast<const ZorLine*>(canonic) != nullptr;
  // A recognised curve stays when it is the edge's own curve or when that curve has an orientation
  // to it.
  if (canonic && canonic != curve && curve->GetOrientation(canonic) == 0) GetFactory()->Remove(canonic, 1);
  if (!isLine) return std::nullopt;
  inputs.LineStart = curve->Eval(limits.GetLow()).Point;
  inputs.LineEnd = curve->Eval(limits.GetHigh()).Point;
  // The sense matters, because a positive angle turns right-handed about this direction.
  inputs.LineDirection = (inputs.LineEnd - inputs.LineStart) * static_cast<double>(onCurve * inWire);
  return inputs;
}

// Once an angle beside a half turn counted as one.
static double SnapToHalfTurn(double iAngle, double iSlack) { return ZorPI - std::abs(iAngle) < iSlack ? ZorPI : iAngle; }

// The normal stands square to the line, and leans from the reference normal by the angle. Of the two that do, a positive angle
// turns the one nearest to the reference normal right-handed about the line.
ZorMathPlane ZorTopPlaneOperatorVq3::ComputePlane(const Analysis& iInputs) {
  // A resolution for angles, not for lengths.
  const double slack = GetFactory()->GetResolution(1);
  const double toNormal = iInputs.LineDirection.GetAngleTo(iInputs.RefNormal);
  // A line along the reference normal leaves nothing of it square to the line, so there would be
  // no direction to start turning from.
  if (toNormal < slack || ZorPI - toNormal < slack) ZorRaise(ZorErrors::TopOpInBasicBodyPlanar_ERR_6827);
  // An angle of 270 degrees becomes -90, the same plane reached from the other side.
  double angle = std::remainder(_AngleRad, Zor2PI);  // from -pi to pi
  // Older levels take an angle within the slack of a half turn as exactly pi, and also drop its
  // sign: just above -pi becomes +pi.
  if (GetQelLevel(GetTopData()->GetSoftwareConfiguration(), "SplitHelix") < ZorQelVersionLevel_Simplify_AutoIntersectingSurface)
    angle = SnapToHalfTurn(angle, slack);
  const double opening = std::abs(angle);
  // How far the line rises out of the reference plane, less the slack. A normal square to it
  // cannot lean less than that, nor more than a half turn less that: for a line rising 30 degrees,
  // 60 is possible and 20 raises the error. A line in the plane allows any angle.
  const double tilt = std::abs(ZorPIBY2 - toNormal) - slack;
  if (tilt > 0 && !(tilt < opening && opening < ZorPI - tilt)) ZorRaise(ZorErrors::TopOpInBasicBodyPlanar_ERR_6825);

  // The part of the reference normal that is square to the line. For a line in the reference plane
  // it is the whole normal, with length 1.
  const ZorMathVector across = iInputs.RefNormal - iInputs.LineDirection * (iInputs.RefNormal * iInputs.LineDirection);
  // Turning about a tilted line leans the normal by less than the turn, so the turn has to be
  // larger than the angle. For a line rising 30 degrees the length is 0.866, and an angle of 60
  // degrees needs acos(0.5 / 0.866), about 54.7 degrees from this part of the normal. The clamp
  // catches a ratio just beyond 1, which the slack above lets through.
  const double turn = std::acos(std::clamp(std::cos(opening) / across.Norm(), -1.0, 1.0));
  // An angle of -pi is the same as pi.
  const bool isNegative = angle < 0 && opening < ZorPI;
  // The axis may pass through the zero point, since a direction is turned and not a place.
  const ZorMathTransformation rotation(isNegative ? -turn : turn, ZorMathLine(ZorMathPoint(), iInputs.LineDirection));
  // The middle serves for an edge too short to carry a line. Otherwise the origin of the reference
  // plane is projected onto the line, so the new origin does not depend on where the edge ends.
  ZorMathPoint origin = iInputs.LineStart + (iInputs.LineEnd - iInputs.LineStart) / 2;
  if (iInputs.LineStart.DistanceTo(iInputs.LineEnd) > GetFactory()->GetResolution())
    ZorMathLine(iInputs.LineStart, iInputs.LineDirection).Project(iInputs.Origin, origin);
  const ZorMathDirection normal(rotation * across);
  if (!(normal.SquareNorm() > 0.5)) ZorRaise(ZorErrors::TopOpInBasicBodyPlanar_ERR_6826);  // also when it is no number
  return ZorMathPlane(origin, normal);
}

ZorBody* ZorTopPlaneOperatorVq3::CreatePlaneBody(const ZorMathPlane& iPlane) {
  // A vector exactly square to the normal does not turn it. Turning changes the normal but not the
  // origin, so the plane stays where it is.
  const bool isAgainst = _NormPlaneRef && iPlane.GetNormal() * *_NormPlaneRef < 0;
  const ZorMathPlane plane = isAgainst ? ZorMathPlane(iPlane.GetOrigin(), -iPlane.GetNormal()) : iPlane;
  const ZorTemporary<ZorPlane> surface(GetFactory()->CreatePlane(plane));
  if (!surface) ZorRaiseBasicTop<ZorBasicTopInternalError>(0x20014, {"internal error in plane creation", ""});
  // The skin runs on a silent copy; the journal entries for the result are made in ReportResult.
  ZorTopData silent = GetTopData()->GetSilentCopy();
  const ZorSurLimits limits = surface->GetLimits();
  const std::unique_ptr<ZorTopSkin> skin(ZorCreateTopSkin(GetFactory(), &silent, surface.get(), &limits));
  skin->Run();
  // Stored after the skin has run, so a failure there leaves the former normal.
  _PlaneNormal = plane.GetNormal();
  return skin->GetResult();
}

void ZorTopPlaneOperatorVq3::ReportResult() {
  if (!GetJournal()) return;
  // Cell 1 is the whole body in both cases, as the analysis refused bodies with more cells.
  ZorListPtrZorGeometry origins(_RefPlaneBody->GetDomain(1)->GetCell(1));
  origins.Append(_LineBody->GetDomain(1)->GetCell(1));
  auto* journal = new ZorQelJournalList(GetTopData()->GetSoftwareConfiguration());
  for (ZorCell* cell : _Result->GetCells(-1)) journal->ReportCreation(origins, cell);
  GetJournal()->InsertJournal(journal);
}

int ZorTopPlaneOperatorVq3::RunOperator() {
  try {
    const std::optional<Analysis> inputs = AnalyseInputs();
    if (!inputs) ZorRaise(ZorErrors::TopOpInBasicBodyPlanar_ERR_6824);
    SetResult(CreatePlaneBody(ComputePlane(*inputs)));
    ReportResult();
  } catch (ZorXHContext&) {
    // What was refused once is not run again.
    _RefPlaneBody = _LineBody = nullptr;
    // Makes AnalyseInputs give up at its first test.
    _BuildMode = Undefined;
    throw;
  }
  return 0;
}

void ZorTopPlaneOperatorVq3::RequireDefinitionOfInputAndOutputObjects() {
  // The reference plane is input 1 and the line input 2, the numbers by which loading fetches
  // them.
  AddInputBody(_RefPlaneBody, ZorPlainInput);
  AddInputBody(_LineBody, ZorPlainInput);
  ZorTopPlaneOperator::RequireDefinitionOfInputAndOutputObjects();
}

void ZorTopPlaneOperatorVq3::WriteInput(ZorQelStream& ioStream) {
  ZorTopPlaneOperator::WriteInput(ioStream);
  // Without a reference vector the flag is 0 and the zero vector given here is not written.
  ZorWriteRecord(ioStream,
                 PlaneRecord{_BuildMode, _AngleRad, _NormPlaneRef.has_value(), _NormPlaneRef.value_or(ZorMathVector())});
}

void ZorTopPlaneOperatorVq3::Dump(ZorQelOutput& ioOutput) {
  // True after a failed run, which drops both bodies; their tags are needed below.
  if (!_RefPlaneBody || !_LineBody) {
    ZorQelnull();
    return;
  }
  ZorTopPlaneOperator::Dump(ioOutput);
  ioOutput << "Topological operator that creates a plane";
  if (_BuildMode == ZorTopPlaneTypeByLineAngularPlane) {
    ioOutput << " ZorTopPlaneTypeByLineAngularPlane...\n from reference plane " << _RefPlaneBody->GetPersistentTag()
             << " throught line " << _LineBody->GetPersistentTag() << " angled (" << _AngleRad
             << " Radian = " << _AngleRad * ZorRadianToDegree << " Degree )";
    if (_NormPlaneRef)
      ioOutput << " and vector (" << _NormPlaneRef->X << ", " << _NormPlaneRef->Y << ", " << _NormPlaneRef->Z << ")";
  } else {
    ioOutput << "with undefined build mode...";
  }
  ioOutput << "\n";
}

ZorTopPlaneOperator* ZorCreateTopPlaneByLineAngularOperator(ZorGeoFactory* iFactory, ZorTopData* iTopData, ZorBody* iRefPlane,
                                                            ZorBody* iLine, double iAngleRad) {
  // The inputs are not tested here; wrong bodies or angles come to light when the operator runs.
  return new ZorTopPlaneOperatorVq3(iFactory, iTopData, iRefPlane, iLine, iAngleRad);
}

ZorTopPlaneOperator* ZorLoadTopPlaneOperator(ZorQelStream& ioStream) {
  ZorLoadedBase base(ioStream);
  if (!base.Factory) return nullptr;
  PlaneRecord record;
  const int version = ZorReadRecord(ioStream, record);
  ZorBody* plane = base.GetInputBody(1);
  ZorBody* line = base.GetInputBody(2);
  // Both bodies are needed as well as a readable record, since the operator itself would accept
  // null and fail only when run.
  if (!version || record.BuildMode != ZorTopPlaneTypeByLineAngularPlane || !plane || !line) {
    ZorQelnull();
    return nullptr;
  }
  ZorTopPlaneOperator* loaded = ZorCreateTopPlaneByLineAngularOperator(base.Factory, &base.TopData, plane, line, record.Angle);
  // Set before the operator is handed out, because the plane is turned towards this vector while
  // it is being created.
  if (record.HasReference) loaded->SetNormPlaneRef(record.Reference);
  base.Restore(loaded);
  return loaded;
}
