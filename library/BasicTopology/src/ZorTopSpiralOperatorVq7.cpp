/*
 * Builds a flat spiral wire around an origin vertex in the plane of a support shell. The support
 * and then the origin with its axis are checked when they are set, which yields the frame _Axis;
 * one of three setters then fixes the end and records its choice in _BuildMode. RunOperator has
 * BuildWire compute the curve in that frame and make a wire of it, then reports the wire to the
 * journal. _BuildMode also decides which of the end values are read, since the others may be left
 * from an earlier setter.
 */
#include "ZorTopSpiralOperatorVq7.h"

#include "Registration/ZorOperatorIds.h"
#include "TopologyTools/ZorReplayTools.h"
#include "TopologyTools/ZorTopBasicTools.h"
#include "curves/ZorSpiralOperator.h"
#include "system/ZorNamedErrors.h"
#include "topology/ZorQelJournal.h"

// The default argument is evaluated where the function is called, so the error names the failing
// caller and not this helper.
[[noreturn]] static void RaiseInternal(const std::source_location& iPlace = std::source_location::current()) {
  ZorRaise<ZorTopOpIntError>({ZorErrors::TopOpIntSpiralInternalError_ERR_6700, iPlace});
}

ZorTopSpiralOperatorVq7::ZorTopSpiralOperatorVq7(ZorGeoFactory* iFactory, ZorTopData* iTopData, double iStartRadius,
                                                 int iOrientation)
    : ZorTopSpiralOperator(iFactory, iTopData), _StartRadius(iStartRadius), _Orientation(iOrientation) {}

// The check also fills _SupportSurface, on which SetOriginAndAxis projects the origin. The shell
// itself is kept only once the check has passed.
void ZorTopSpiralOperatorVq7::SetSupportShell(ZorBody* iSupport) {
  if (!ZorTopBasicTools::CheckPlanarShell(GetTopData(), iSupport, nullptr, &_SupportSurface)) RaiseInternal();
  _SupportShell = iSupport;
}

void ZorTopSpiralOperatorVq7::SetOriginAndAxis(ZorBody* iOrigin, const ZorMathVector& iAngleAxis) {
  _Origin = iOrigin;
  _AngleAxis = iAngleAxis;
  if (!_Origin || !_SupportShell) ZorRaise(ZorErrors::TopOpInSpiralNullInputBody_ERR_6704);
  ZorPoint* point = nullptr;
  if (!ZorTopBasicTools::GetPointOfVertexBody(iOrigin, &point)) RaiseInternal();
  const ZorMathPoint& centre = point->GetMathPoint();
  const double resolution = GetFactory()->GetResolution();
  // The foot is the (u, v) of the origin projected on the plane. Evaluated again, it has to fall
  // on the origin within the resolution: an origin 0.5 above the plane gives a distance of 0.5 and
  // is refused.
  double foot[2] = {};
  if (ZorTopBasicTools::ProjectPointOnSurface(GetFactory(), GetTopData()->GetSoftwareConfiguration(), point, _SupportSurface,
                                              nullptr, foot) != 0 ||
      _SupportSurface->EvalPoint({foot[0], foot[1]}).DistanceTo(centre) > resolution)
    ZorRaise(ZorErrors::TopOpInSpiralInvalidOriginNotInPlane_ERR_6701);
  ZorMathDirection normal;
  if (ZorTopBasicTools::GetShellNormalAtPoint(GetFactory(), GetTopData(), _SupportShell, _Origin, normal) != 0) RaiseInternal();
  // Written as a negation so that a norm that is no number is refused as well. It has to precede
  // the conversion to a direction, as a zero vector has none.
  if (!(iAngleAxis.Norm() > resolution)) ZorRaise(ZorErrors::TopOpInSpiralTooSmallAxis_ERR_6702);
  const ZorMathDirection axis = iAngleAxis;
  // The product of two unit vectors is the sine of the angle by which the axis leaves the plane. A
  // lean of 0.0005 passes at a resolution of 0.001, yet at a radius of 10000 it would put the
  // curve 5 off the plane.
  const double lean = axis * normal;
  if (std::abs(lean) >= resolution) ZorRaise(ZorErrors::TopOpInSpiralInvalidAxisNotInPlane_ERR_6703);
  // A large spiral would leave the plane even with a small lean.
  const ZorMathDirection first = axis - normal * lean;
  // With a normal of (0, 0, 1) and a first direction of (1, 0, 0), the second is (0, 1, 0), so the
  // three form a right-handed frame centred on the origin vertex.
  _Axis = {centre, first, normal ^ first, normal};
}

// The last of the three end setters to be called wins, because each overwrites _BuildMode. The
// value that the chosen pair leaves out, here the pitch, is neither cleared nor used.
int ZorTopSpiralOperatorVq7::SetEndAngleAndEndRadius(double iEndAngle, double iEndRadius) {
  _EndAngle = iEndAngle;
  _EndRadius = iEndRadius;
  _BuildMode = EndAngleAndEndRadius;
  return 0;
}
int ZorTopSpiralOperatorVq7::SetEndAngleAndPitch(double iEndAngle, double iPitch) {
  _EndAngle = iEndAngle;
  _Pitch = iPitch;
  _BuildMode = EndAngleAndPitch;
  return 0;
}
int ZorTopSpiralOperatorVq7::SetEndRadiusAndPitch(double iEndRadius, double iPitch) {
  _EndRadius = iEndRadius;
  _Pitch = iPitch;
  _BuildMode = EndRadiusAndPitch;
  return 0;
}

const ZorString& ZorTopSpiralOperatorVq7::GetOperatorId() const { return ZorOperatorIds::TopSpiralOperator; }

ZorExtQelReplay* ZorTopSpiralOperatorVq7::IsRecordable(short& oFirst, short& oSecond) {
  return ZorCreateStreamFactory(oFirst, oSecond);
}

void ZorTopSpiralOperatorVq7::RequireDefinitionOfInputAndOutputObjects() {
  // The loader fetches these bodies by number, support as 1 and origin as 2, so the order of the
  // two calls is part of the stored form.
  AddInputBody(_SupportShell, ZorPlainInput);
  AddInputBody(_Origin, ZorPlainInput);
  RequireDefinitionOfIOObjectsTopCurve();
}

void ZorTopSpiralOperatorVq7::WriteInput(ZorQelStream& ioStream) {
  WriteInputTopCurve(ioStream);
  // The end values are written whatever the mode; the loader hands on just the pair that the
  // recorded mode names.
  ZorWriteRecord(ioStream, Record{_AngleAxis, _StartRadius, _Orientation, _BuildMode, _EndAngle, _EndRadius, _Pitch});
}

void ZorTopSpiralOperatorVq7::Dump(ZorQelOutput& ioOutput) {
  DumpTopCurve(ioOutput);
  ioOutput << "Operator that create a topological spiral :\n";
  if (_SupportShell) ioOutput << "- support shell : " << _SupportShell->GetPersistentTag() << "\n";
  if (_Origin) ioOutput << "- origin vertex : " << _Origin->GetPersistentTag() << "\n";
  ioOutput << "- angle axis : (" << _AngleAxis.X << ", " << _AngleAxis.Y << ", " << _AngleAxis.Z << ")\n"
           << "- starting radius : " << _StartRadius << "\n"
           << "- orientation : " << (_Orientation > 0 ? "counterclockwise\n" : "clockwise\n");
  if (_BuildMode == Unlimited) ioOutput << "Limitation parameters are not set !\n";
  if (_BuildMode == EndAngleAndEndRadius || _BuildMode == EndAngleAndPitch) ioOutput << "- end angle : " << _EndAngle << "\n";
  if (_BuildMode == EndAngleAndEndRadius || _BuildMode == EndRadiusAndPitch) ioOutput << "- end radius : " << _EndRadius << "\n";
  if (_BuildMode == EndAngleAndPitch || _BuildMode == EndRadiusAndPitch) ioOutput << "- pitch : " << _Pitch << "\n";
}

int ZorTopSpiralOperatorVq7::RunOperator() {
  // The body of an earlier run is removed while _Result still points to it. Clearing the result
  // right after keeps a failed build from leaving a pointer to the removed body.
  GetFactory()->Remove(_Result, 1);
  SetResult(nullptr);
  ZorBody* spiral = nullptr;
  try {
    spiral = BuildWire();
  } catch (ZorXHContext& caught) {
    // The converter takes over the caught error and throws the one it makes from it.
    ZorTopOpErrorConverter(caught.Take())->Throw();
  }
  if (!spiral) return 1;
  SetResult(spiral);
  ReportJournal(spiral);
  return 0;
}

ZorBody* ZorTopSpiralOperatorVq7::BuildWire() {
  const std::unique_ptr<ZorSpiralOperator> spiral(ZorCreateSpiralOperator(GetFactory(), _Axis, _StartRadius, _Orientation > 0));
  switch (_BuildMode) {
    case Unlimited:
      // Without end values there is nothing to build, and RunOperator turns this null into a
      // return of 1.
      return nullptr;
    case EndAngleAndEndRadius:
      spiral->SetEndAngleAndEndRadius(_EndAngle, _EndRadius);
      break;
    case EndAngleAndPitch:
      spiral->SetEndAngleAndPitch(_EndAngle, _Pitch);
      break;
    case EndRadiusAndPitch:
      spiral->SetEndRadiusAndPitch(_EndRadius, _Pitch);
      break;
  }
  if (spiral->Run() != 0) return nullptr;
  return ZorTopBasicTools::CreateWireFromCurve(GetFactory(), GetTopData(), spiral->GetResult(), nullptr, 1);
}

void ZorTopSpiralOperatorVq7::ReportJournal(ZorBody* iResult) {
  ZorQelJournalList* const journal = GetJournal();
  if (!journal) return;
  // These stay null where the tools find no vertex, which is why the ends are tested before they
  // are reported.
  ZorVertex *origin = nullptr, *ends[2] = {};
  ZorListPtrZorGeometry edges;
  ZorTopBasicTools::GetVertexOfBody(_Origin, origin);
  ZorTopBasicTools::GetWireCells(iResult, edges, ends[0], ends[1]);
  const ZorListPtrZorGeometry centre(origin);
  for (ZorGeometry* edge : edges) journal->ReportCreation(centre, edge);
  for (const int end : {0, 1})
    if (ends[end]) {
      // Both ends have the origin vertex as parent, so the number is what tells them apart: 1 for
      // the first and 2 for the second.
      const auto info = ZorHandle<ZorQelJournalInfo>::Adopt(new ZorQelJournalInfo(end + 1));
      journal->ReportCreation(centre, ends[end], info);
    }
  journal->ReportCopy(ZorQelJournal::Copy, _Origin, iResult);
}
