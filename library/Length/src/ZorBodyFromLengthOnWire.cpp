/*
 * Makes a body of one vertex at a given length along a wire, counted from a start vertex.
 * RunOperator measures the wire, adds the length to the position of the start and looks up the
 * place, which becomes a vertex of the wire, a new vertex on an edge or, past the ends, a vertex
 * off the wire, with the distance kept in _Beyond. The body belongs to the operator until
 * GetResult hands it out; before that, a new run or the destructor removes it. How near counts as
 * a vertex, and where points off the wire lie, depends on the version level.
 */
#include "ZorBodyFromLengthOnWire.h"

#include <cmath>

#include "TopologyTools/ZorBasicBodyVertexEdges.h"
#include "TopologyTools/ZorMeasuredWire.h"
#include "ZorBasicTopErrors.h"
#include "cut/ZorTopologicalOperator.h"
#include "stream/ZorQelVersionLevel.h"
#include "topology/ZorOperatorDoor.h"
#include "topology/ZorQelJournal.h"
#include "topology/ZorTopBuilder.h"

ZorBodyFromLengthOnWire::ZorBodyFromLengthOnWire(ZorGeoFactory* iFactory, ZorTopData* iTopData, ZorWire* iWire,
                                                 ZorVertex* iVertex, double iLength, ZorLengthType iType, ZorSkillValue iSkill)
    : ZorTopOperator(iFactory, iTopData), _Wire(iWire), _Vertex(iVertex) {
  SetLength(iLength, iType);
  if (iSkill == 0) ZorBodyFromLengthOnWire::Run();
}

ZorBodyFromLengthOnWire::ZorBodyFromLengthOnWire(ZorGeoFactory* iFactory, ZorWire* iWire, ZorVertex* iVertex, double iLength,
                                                 ZorLengthType iType, ZorSkillValue iSkill, ZorQelJournalList* iJournal)
    : ZorTopOperator(iFactory, iJournal), _Wire(iWire), _Vertex(iVertex) {
  SetLength(iLength, iType);
  if (iSkill == 0) ZorBodyFromLengthOnWire::Run();
}

ZorBodyFromLengthOnWire::~ZorBodyFromLengthOnWire() { ForgetResult(); }

// Removes the body from the factory unless a caller has fetched it. It leaves no result behind, so
// it can be called again without harm, as at the start of a run and after an error.
void ZorBodyFromLengthOnWire::ForgetResult() {
  if (!_IsResultTaken && _Result) GetFactory()->Remove(_Result, 1);
  _Result = nullptr;
  _IsResultTaken = true;
}

void ZorBodyFromLengthOnWire::SetLength(double iLength, ZorLengthType iType) {
  _Length = iLength;
  _Type = iType;
}

// Whole turns of a closed wire count for nothing, but for exactly one.
static double GetLengthOfRatio(const ZorMeasuredWire& iWire, double iRatio) {
  // On a closed wire of length 100 a ratio of 2.25 gives 25, -1.5 gives -50, 2 gives 0 and 1 gives
  // 100. On an open one 2.25 stays 225.
  return iWire.GetLength() * (iWire.IsClosed() && std::abs(iRatio) > 1 ? iRatio - std::trunc(iRatio) : iRatio);
}
double ZorBodyFromLengthOnWire::ComputeAbsoluteDistance(double iRatio) const {
  return _Wire ? GetLengthOfRatio(ZorMeasuredWire(_Wire), iRatio) : 0;
}

void ZorBodyFromLengthOnWire::SetWire(ZorWire* iWire) {
  if (!iWire) ZorRaiseBasicTop<ZorBasicTopInputError>(ZorBasicTopInputError::NullPointer, {" --- THE WIRE --- "});
  _Wire = iWire;
}
void ZorBodyFromLengthOnWire::SetVertex(ZorVertex* iVertex) {
  if (!iVertex) ZorRaiseBasicTop<ZorBasicTopInputError>(ZorBasicTopInputError::NullPointer, {" --- THE VERTEX --- "});
  _Vertex = iVertex;
}
// Mode 0 drops the support whatever iSupport is, and mode 1 sets it. Other modes leave it as it
// was.
void ZorBodyFromLengthOnWire::SetLayDown(ZorBody* iSupport, int iMode) {
  if (iMode == 0)
    _Support = nullptr;
  else if (iMode == 1)
    _Support = iSupport;
  else
    ZorQelnull();
}

unsigned char ZorBodyFromLengthOnWire::IsOnWire(double& oDistance) const {
  oDistance = _Beyond;
  // The exact comparison holds because RunOperator sets 0 and replaces it just for a place off the
  // wire, beyond the snap.
  return _Beyond == 0;
}

ZorBody* ZorBodyFromLengthOnWire::GetResult() {
  // From here on the body is the caller's. GetVertex does not do this: a vertex read through it
  // goes with the body if that is not fetched.
  _IsResultTaken = true;
  return ZorTopOperator::GetResult(nullptr);
}
ZorVertex* ZorBodyFromLengthOnWire::GetVertex() const {
  return _Result ? static_cast<ZorVertex*>(_Result->GetDomain(1)->GetCell(1)) : nullptr;
}

int ZorBodyFromLengthOnWire::Run() {
  try {
    return ZorCallOperator([this] { return RunOperator(); });
  } catch (ZorXHContext& caught) {
    // Laying down can still fail after the body has been made, so the body is removed before the
    // error is converted and raised again.
    ForgetResult();
    ZorTopOpErrorConverter(caught.Take())->Throw();
    throw;
  }
}

// Gives the position of the start vertex as a length along the wire. Edges and orientations are
// listed in the order of the pieces, because the rank found, which counts from 1, is turned back
// into an index: rank 3 is piece 2. Rank 0 means that no edge was found.
double ZorBodyFromLengthOnWire::FindStart(const ZorMeasuredWire& iWire) {
  ZorListPtrZorEdge edges;
  std::vector<short> orientations;
  for (const ZorMeasuredWire::Piece& piece : iWire.GetPieces()) {
    edges.Append(piece.Edge);
    orientations.push_back(piece.Orientation);
  }
  const ZorBasicBodyVertexEdges locator(GetFactory(), GetTopData(), _Vertex, &edges, orientations.data());
  ZorMathPoint point;
  ZorCrvParam param;
  locator.GetMathPoint(point, param);
  const int rank = locator.GetEdgeIndex();
  if (rank == 0)
    ZorRaiseBasicTop<ZorBasicTopInternalError>(ZorBasicTopInternalError::RankOfEdge,
                                               {std::to_string(edges.Size()).c_str(), std::to_string(rank).c_str()});
  return iWire.GetPosition(iWire.GetPieces()[static_cast<std::size_t>(rank) - 1], param);
}

// Up to how far from a vertex of the wire a place is that vertex.
static double GetSnap(double iTolerance, double iLength) { return iTolerance * std::max(std::abs(iLength), 1.0); }
// Before extremities were stable: against the wire, or without a length, a new vertex comes at any place.
static double GetUnstableSnap(double iTolerance, double iLength) { return iLength > 0 ? iTolerance * iLength : -1; }

// Off the wire, where the length counts in the curve's own parameters: the raw derivative carries the point.
static ZorMathPoint GetPointByDerivative(const ZorMeasuredWire::Place& iPlace) {
  short onCurve = 1;
  const ZorEdgeCurve* const curve = iPlace.On->Edge->GetEdgeCurve(&onCurve);
  const auto end = curve->Eval(iPlace.Param, ZorCrvEvalCommand::EvalPoint | ZorCrvEvalCommand::EvalFirstDerivative);
  // The two orientations decide the sign. The derivative is not normalised: where it is 2 long, a
  // Beyond of 3 moves the point by 6.
  return end.Point + end.First * (onCurve * iPlace.On->Orientation * iPlace.Beyond);
}

int ZorBodyFromLengthOnWire::RunOperator() {
  ForgetResult();
  _Beyond = 0;
  if (!_Wire || !_Vertex || !GetFactory() || _Wire->GetNumberOfCells() == 0) {
    ZorQelnull();
    return 1;
  }
  const ZorMeasuredWire wire(_Wire);
  // Negated so that a NaN length raises as well.
  if (!(wire.GetLength() > 0))
    ZorRaiseBasicTop<ZorBasicTopInternalError>(ZorBasicTopInternalError::InvalidInput, {"The Wire has no length"});
  const double length = _Type == LengthRatio ? GetLengthOfRatio(wire, _Length) : _Length;
  // Tested after a ratio has been turned into a length, as the ratio itself says nothing about the
  // size of the model.
  if (!ZorIsWithinModel(GetFactory(), {length}))
    ZorRaiseBasicTop<ZorBasicTopInternalError>(ZorBasicTopInternalError::InvalidInput, {"The length lies outside the model"});
  // The sum may lie outside the wire: from a start at 30 on an open wire of 100, a length of 90
  // asks for 120, which is 20 past the end.
  const ZorMeasuredWire::Place place = wire.FindPlace(FindStart(wire) + length);
  const ZorMeasuredWire::Piece& piece = *place.On;

  const int level = GetQelLevel(GetTopData()->GetSoftwareConfiguration(), "Off-Curve Point");
  const double tolerance = ZorGetTolerance(GetFactory()).Parameter();
  const double snap = level >= ZorQelVersionLevel_BodyFromLengthOnWire_StabilizeExtremity ? GetSnap(tolerance, length)
                                                                                          : GetUnstableSnap(tolerance, length);
  const double along = wire.GetPosition(piece, place.Param) - piece.Start;
  ZorTopBuilder builder(GetFactory());
  ZorVertex* vertex = nullptr;
  // Tested first, because along describes just the part of the place that is on the piece. GetSnap
  // is used here at each level, so a tiny overshoot goes on to the tests for the ends and does not
  // count as off the wire.
  if (std::abs(place.Beyond) > GetSnap(tolerance, length)) {
    _Beyond = place.Beyond;
    vertex = builder.CreateVertex(level >= ZorQelVersionLevel_PointOnCurve_Off_Curve ? wire.GetPoint(place)
                                                                                     : GetPointByDerivative(place));
  } else if (along <= snap) {
    vertex = piece.GetFirstVertex();
  } else if (piece.Length - along <= snap) {
    vertex = piece.GetLastVertex();
  } else {
    const ZorTemporary<ZorPoint> point(GetFactory()->CreatePoint(piece.Edge->GetEdgeCurve(), place.Param));
    vertex = builder.CreateVertex(point.get());
  }
  _Result = builder.CreateBody(ZorListPtrZorCell(vertex));
  // The operator owns the body from here on. This has to be set before LayDown, or an error there
  // would leave the body in the factory.
  _IsResultTaken = false;
  // Off the wire there is no place on the edge to split.
  if (_Support && _Beyond == 0) LayDown(piece.Edge);

  if (ZorQelJournalList* const journal = GetJournal()) {
    journal->ReportCreation({}, vertex);
    journal->ReportCopy(ZorQelJournal::Copy, _Wire, _Result);
    journal->ReportCopy(ZorQelJournal::Copy, _Vertex, _Result);
  }
  return 0;
}

// Splits the edge within the support at the new vertex, with a silent copy of the top data.
// Nothing is done if the edge lacks an end or if the vertex is nearer to one than the resolution,
// since the edge already stops there.
void ZorBodyFromLengthOnWire::LayDown(const ZorEdge* iEdge) {
  ZorVertex* const vertex = GetVertex();
  for (const ZorVertex* end : {iEdge->GetStartVertex(), iEdge->GetEndVertex()})
    if (!end || vertex->GetMathPoint().DistanceTo(end->GetMathPoint()) < GetFactory()->GetResolution()) return;
  ZorTopData silent = GetTopData()->GetSilentCopy();
  ZorTopologicalOperator cells(GetFactory(), &silent, _Result);
  short status = 0;
  cells.SplitVertex(_Support, const_cast<ZorEdge*>(iEdge), vertex, vertex->GetPoint(), status);
}
