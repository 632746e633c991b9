/*
 * Computes a point body from coordinates, from (u, v) on a face, at a length along a wire or over
 * a shell, or where a wire runs along a direction. The setters store inputs and flags. Run leads
 * to RunOperator, where ResolveBuildMode picks the mode from what is set, Compute dispatches on it
 * and the inputs are then reported to the journal. Callers that know the mode can call Compute
 * directly, which skips both the choice and those reports, so the compute methods can't rely on
 * checks made in ResolveBuildMode.
 */
#include "ZorTopPointOperatorVq3.h"

#include "Registration/ZorOperatorIds.h"
#include "TopologyTools/ZorReplayTools.h"
#include "ZorBasicBodyPointTangent.h"
#include "ZorBodyFromLengthOnShell.h"
#include "ZorBodyFromLengthOnWire.h"
#include "search/ZorSameTangentPoints.h"
#include "system/ZorNamedErrors.h"
#include "topology/ZorQelJournal.h"
#include "topology/ZorTopBuilder.h"

namespace {

// The first cell of a body, which must be of that dimension.
ZorCell* RequireCell(const ZorBody* iBody, int iDimension) {
  // Domains and cells are numbered from 1. A null body and a body without domains both give a null
  // domain here, and so end in the same error as a wrong dimension.
  const ZorDomain* const domain = iBody && iBody->GetNumberOfDomains() > 0 ? iBody->GetDomain(1) : nullptr;
  if (!domain || domain->GetNumberOfCells() == 0 || domain->GetDimension() != iDimension)
    ZorRaise<ZorTopOpIntError>(ZorErrors::TopOpInInvalidDimension, std::to_string(iDimension).c_str());
  return domain->GetCell(1);
}

ZorBody* RequireBody(ZorBody* iBody) {
  if (!iBody) ZorRaise(ZorErrors::TopOpInNull);
  return iBody;
}

}  // namespace

int ZorTopPointOperatorVq3::SetDirection(const ZorMathVector& iDirection) {
  _Direction = iDirection;
  _IsSetDirection = true;
  return 0;
}
int ZorTopPointOperatorVq3::SetLength(double iLength) {
  _Length = iLength;
  _IsSetLength = true;
  return 0;
}
int ZorTopPointOperatorVq3::SetLengthMode(ZocTopPointLMode iMode) {
  _LengthMode = iMode;
  return 0;
}
int ZorTopPointOperatorVq3::SetOrigin(ZorBody* iOrigin) {
  _OriginBody = RequireBody(iOrigin);
  return 0;
}
int ZorTopPointOperatorVq3::SetSupportBody(ZorBody* iSupport) {
  _SupportBody = RequireBody(iSupport);
  return 0;
}
// The pair shares _Coordinates with SetXYZ: u is kept in X and v in Y, and ComputeOnSurface reads
// them back from there.
int ZorTopPointOperatorVq3::SetUV(double iU, double iV) {
  _Coordinates = {iU, iV, 0};
  _IsSetUV = true;
  return 0;
}
int ZorTopPointOperatorVq3::SetXYZ(double iX, double iY, double iZ) {
  _Coordinates = {iX, iY, iZ};
  _IsSetXYZ = true;
  return 0;
}

int ZorTopPointOperatorVq3::Run() { return ZorTopPointOperator::Run(); }

const ZorString& ZorTopPointOperatorVq3::GetOperatorId() const { return ZorOperatorIds::TopPointOperator; }

ZorExtQelReplay* ZorTopPointOperatorVq3::IsRecordable(short& oFirst, short& oSecond) {
  return ZorCreateStreamFactory(oFirst, oSecond);
}

void ZorTopPointOperatorVq3::WriteInput(ZorQelStream& ioStream) {
  // Checked before the base writes its part, so an operator that can't be replayed puts nothing
  // into the stream.
  if (!_IsSetXYZ) ZorRaiseNotImplemented("record of a point that is not given by coordinates");
  ZorTopPointOperator::WriteInput(ioStream);
  ZorWriteRecord(ioStream, Record{1, _Coordinates});
}

void ZorTopPointOperatorVq3::Dump(ZorQelOutput& ioOutput) {
  ZorTopPointOperator::Dump(ioOutput);
  ioOutput << "Vertex Creation : ";
  if (_IsSetXYZ)
    ioOutput << "from point " << _Coordinates.X << ", " << _Coordinates.Y << ", " << _Coordinates.Z;
  else
    ioOutput << "replay not implemented";
  ioOutput << "\n";
}

int ZorTopPointOperatorVq3::RunOperator() {
  const int code = Compute(ResolveBuildMode());
  ZorQelJournalList* const journal = GetJournal();
  // A point from coordinates alone has neither body, so its only journal entry is the creation
  // reported in ComputeAtCoordinates.
  if (ZorBody* const result = GetResult(); journal && result)
    for (ZorBody* input : {_SupportBody, _OriginBody})
      if (input) journal->ReportCopy(ZorQelJournal::Copy, input, result);
  return code;
}

// Tools that follow the operator read the number written here.
ZorTopPointOperatorVq3::BuildMode ZorTopPointOperatorVq3::ResolveBuildMode() const {
  ZorQelOutput& output = ZorQelOutput::GetOut();
  // The length needs a flag of its own, because a value such as 0 doesn't tell whether it was set.
  const bool isAtLength = _SupportBody && _OriginBody && _IsSetLength;
  if (_IsSetXYZ) {
    output << "2\n";
    return AtCoordinates;
  }
  // The fuller set of inputs is tested first. Support, origin, length and direction together mean
  // a shell; with the next test ahead of this one, they would be taken for a wire and the shell
  // refused for its dimension.
  if (isAtLength && _IsSetDirection) {
    output << "3\n";
    RequireCell(_SupportBody, 2);
    RequireCell(_OriginBody, 0);
    return OnShell;
  }
  if (isAtLength) {
    output << "4\n";
    RequireCell(_SupportBody, 1);
    RequireCell(_OriginBody, 0);
    return OnWire;
  }
  if (_SupportBody && _IsSetDirection) {
    output << "5\n";
    RequireCell(_SupportBody, 1);
    return TangentOnWire;
  }
  if (!_SupportBody || !_IsSetUV) {
    output << "1\n";
    ZorRaise(ZorErrors::TopOpInInvalidOperator, "nothing tells where the point lies");
  }
  output << "6\n";
  return OnSurface;
}

int ZorTopPointOperatorVq3::Compute(BuildMode iMode) {
  // Cleared first, so that a failed computation leaves a null result and not the one from an
  // earlier call.
  SetResult(nullptr);
  if (!GetFactory()) {
    ZorQelnull();
    return 1;
  }
  try {
    switch (iMode) {
      case AtCoordinates:
        return ComputeAtCoordinates(_Coordinates);
      case OnSurface:
        return ComputeOnSurface();
      case OnWire:
        return ComputeOnWire();
      case TangentOnWire:
        return ComputeTangentOnWire();
      case OnShell:
        return ComputeOnShell();
      case Unresolved:
        break;
    }
    ZorRaiseNotImplemented("build mode of a point");
  } catch (const ZorXHContext&) {
    // After an error the support and origin have to be set again before another run; the other
    // inputs keep their values.
    _SupportBody = _OriginBody = nullptr;
    throw;
  }
}

// ComputeOnSurface ends here too, once it has turned (u, v) into a place in space. Vertex and body
// are made in the work factory, and the vertex is reported as created from no parent.
int ZorTopPointOperatorVq3::ComputeAtCoordinates(const ZorMathPoint& iPoint) {
  ZorGeoFactory* const factory = GetFactory()->GetWorkFactory();
  if (!factory) {
    ZorQelnull();
    return 1;
  }
  ZorTopBuilder builder(factory);
  ZorVertex* const vertex = builder.CreateVertex(iPoint);
  SetResult(builder.CreateBody(ZorListPtrZorCell(vertex)));
  if (GetJournal()) GetJournal()->ReportCreation({}, vertex);
  return 0;
}

// Turns a null from one of the tools into an error, so a return of 0 comes with a body.
int ZorTopPointOperatorVq3::TakeResult(ZorBody* iResult) {
  if (!iResult) ZorRaise<ZorTopOpIntError>(ZorErrors::TopOpInNull);
  SetResult(iResult);
  return 0;
}

int ZorTopPointOperatorVq3::ComputeOnWire() {
  ZorTopData silent = GetTopData()->GetSilentCopy();
  const auto type =
      _LengthMode == ZocTopPointRatio ? ZorBodyFromLengthOnWire::LengthRatio : ZorBodyFromLengthOnWire::LengthAbsolute;
  // ZorCreateTopPointOnWire gets here without ResolveBuildMode, so the dimensions are checked
  // again. The static_casts below have no check of their own and depend on it.
  RequireCell(_SupportBody, 1);
  auto* const wire = static_cast<ZorWire*>(_SupportBody->GetDomain(1));
  auto* const origin = static_cast<ZorVertex*>(RequireCell(_OriginBody, 0));
  return TakeResult(ZorBodyFromLengthOnWire(GetFactory(), &silent, wire, origin, _Length, type, 0).GetResult());
}

int ZorTopPointOperatorVq3::ComputeTangentOnWire() {
  std::vector<ZorPointOfWire> found;
  // Points of different edges are gathered in one list, each with the edge it lies on, and made
  // into a single body at the end.
  for (ZorEdge* edge : ZorOrientedCells<ZorEdge>(_SupportBody).Cells) {
    const ZorCurve* const curve = edge->GetEdgeCurve();
    try {
      for (const ZorCrvParam& param : ZorFindSameTangentPoints(curve, edge->GetLimits(), _Direction))
        found.push_back({curve->Eval(param).Point, edge});
    } catch (ZorXHContext& caught) {
      // An edge that runs along the direction all the way has no single point to give.
      if (!dynamic_cast<ZorGeoOpeInputError*>(caught.Get())) throw;
    }
  }
  return TakeResult(ZorCreateVerticesOnWire(GetFactory(), GetTopData(), found));
}

// The length is taken as absolute whatever _LengthMode says; that mode counts on a wire only.
int ZorTopPointOperatorVq3::ComputeOnShell() {
  ZorTopData silent = GetTopData()->GetSilentCopy();
  return TakeResult(ZorBodyFromLengthOnShell(GetFactory(), &silent, _SupportBody, _OriginBody, _Direction, _Length,
                                             ZorBodyFromLengthOnShell::LengthAbsolute, 0)
                        .GetResult());
}

// Uses the first face of the support. A place is refused only when it is outside both sets of
// limits: with u from 0 to 6.28 on the surface and from 6 to 7 on the face, and v within both, u =
// 6.5 is accepted through the face, while u = 8 returns 1 and leaves the result null.
int ZorTopPointOperatorVq3::ComputeOnSurface() {
  const auto* const face = static_cast<ZorFace*>(RequireCell(_SupportBody, 2));
  const ZorSurface* const surface = face->GetSurface();
  const ZorSurParam param{_Coordinates.X, _Coordinates.Y};
  // A face of a round surface may lie beyond the turn that the surface's own limits cover.
  if (!surface->GetLimits().IsContaining(param) && !face->GetLimits()->IsContaining(param)) return 1;
  return ComputeAtCoordinates(surface->EvalPoint(param));
}
