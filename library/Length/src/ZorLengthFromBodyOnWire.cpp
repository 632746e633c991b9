/*
 * Measures the length along a wire from one vertex to another, or the straight distance when there
 * is no wire. Constructors and setters reduce bodies to vertices and a ZorMeasuredWire.
 * RunOperator then finds the place of each vertex on the wire and subtracts their positions. On a
 * closed wire, the level in the software configuration decides how a way across the closing point
 * is counted. The outcome is stored for GetDistance.
 */
#include "ZorLengthFromBodyOnWire.h"

#include <cmath>

#include "TopologyTools/ZorBasicBodyVertexEdges.h"
#include "TopologyTools/ZorMeasuredWire.h"
#include "TopologyTools/ZorTopBasicTools.h"
#include "ZorBasicTopErrors.h"
#include "stream/ZorQelVersionLevel.h"
#include "topology/ZorOperatorDoor.h"

ZorLengthFromBodyOnWire::ZorLengthFromBodyOnWire(ZorGeoFactory* iFactory, ZorTopData* iTopData, ZorVertex* iStart,
                                                 ZorVertex* iEnd, ZorWire* iWire, ZorSkillValue iSkill)
    : ZorTopOperator(iFactory, iTopData), _Start(iStart), _End(iEnd) {
  SetWire(iWire);
  // Named with its class because a constructor can't reach the Run of a derived class.
  if (iSkill == 0) ZorLengthFromBodyOnWire::Run();
}
ZorLengthFromBodyOnWire::ZorLengthFromBodyOnWire(ZorGeoFactory* iFactory, ZorVertex* iStart, ZorVertex* iEnd, ZorWire* iWire,
                                                 ZorSkillValue iSkill)
    : ZorLengthFromBodyOnWire(iFactory, nullptr, iStart, iEnd, iWire, iSkill) {}

static ZorVertex* VertexOf(const ZorBody* iBody) {
  ZorVertex* vertex = nullptr;
  ZorTopBasicTools::GetVertexOfBody(iBody, vertex);
  return vertex;
}
static ZorWire* WireOf(const ZorBody* iBody) {
  return iBody && iBody->GetNumberOfDomains() > 0 ? dynamic_cast<ZorWire*>(iBody->GetDomain(1)) : nullptr;
}
// A body without a vertex ends as a null vertex, for which Run returns 0. A body without a wire
// leads to the straight distance, whereas SetEdge raises an error for it.
ZorLengthFromBodyOnWire::ZorLengthFromBodyOnWire(ZorGeoFactory* iFactory, ZorTopData* iTopData, ZorBody* iStartBody,
                                                 ZorBody* iEndBody, ZorBody* iWireBody, ZorSkillValue iSkill)
    : ZorLengthFromBodyOnWire(iFactory, iTopData, VertexOf(iStartBody), VertexOf(iEndBody), WireOf(iWireBody), iSkill) {}
ZorLengthFromBodyOnWire::ZorLengthFromBodyOnWire(ZorGeoFactory* iFactory, ZorBody* iStartBody, ZorBody* iEndBody,
                                                 ZorBody* iWireBody, ZorSkillValue iSkill)
    : ZorLengthFromBodyOnWire(iFactory, nullptr, iStartBody, iEndBody, iWireBody, iSkill) {}

ZorLengthFromBodyOnWire::~ZorLengthFromBodyOnWire() = default;

// A null or empty wire drops the one held before, so the next run measures the straight distance.
void ZorLengthFromBodyOnWire::SetWire(const ZorDomain* iWire) {
  _Wire = iWire && iWire->GetNumberOfCells() > 0 ? std::make_unique<ZorMeasuredWire>(iWire) : nullptr;
}

void ZorLengthFromBodyOnWire::SetVertices(ZorVertex* iStart, ZorVertex* iEnd) {
  if (!iStart || !iEnd) return;
  _Start = iStart;
  _End = iEnd;
}
void ZorLengthFromBodyOnWire::SetVertices(ZorBody* iStart, ZorBody* iEnd) {
  if (!iStart || !iEnd) return;
  // Both vertices are looked up before a member changes, so a raised error leaves the former pair
  // in place.
  ZorVertex* const vertices[] = {VertexOf(iStart), VertexOf(iEnd)};
  if (!vertices[0] || !vertices[1])
    ZorRaiseBasicTop<ZorBasicTopInternalError>(ZorBasicTopInternalError::NoVertex, {"The Vertex is NULL"});
  SetVertices(vertices[0], vertices[1]);
}

void ZorLengthFromBodyOnWire::SetEdge(ZorEdge* iEdge) {
  if (!iEdge) return;
  ZorOrientedCells<ZorEdge> edges;
  edges.Append(iEdge, 1);
  // A single edge counts as closed when it starts and ends at the same vertex.
  _Wire = std::make_unique<ZorMeasuredWire>(edges, iEdge->GetStartVertex() == iEdge->GetEndVertex());
}
void ZorLengthFromBodyOnWire::SetEdge(ZorBody* iWireBody) {
  if (!iWireBody) {
    ZorQelnull();
    return;
  }
  const ZorWire* const wire = WireOf(iWireBody);
  if (!wire) ZorRaiseBasicTop<ZorBasicTopInternalError>(ZorBasicTopInternalError::NoWire, {"The first domain is not a wire"});
  SetWire(wire);
}

double ZorLengthFromBodyOnWire::GetDistance(ZorMathPoint* oStart, ZorMathPoint* oEnd) const {
  if (oStart) *oStart = _StartPoint;
  if (oEnd) *oEnd = _EndPoint;
  return _Length;
}

// On points into the pieces of _Wire, so a place is of no use once the wire is replaced. Position
// is measured from the start of the wire, not of the piece.
struct ZorLengthFromBodyOnWire::Place {
  const ZorMeasuredWire::Piece* On;
  double Position;
  ZorMathPoint Point;
};

ZorLengthFromBodyOnWire::Place ZorLengthFromBodyOnWire::FindPlace(const ZorVertex* iVertex) {
  ZorListPtrZorEdge edges;
  std::vector<short> orientations;
  // Edges and orientations are listed in the order of the pieces, because the index found by the
  // locator is used to get back to the piece.
  for (const ZorMeasuredWire::Piece& piece : _Wire->GetPieces()) {
    edges.Append(piece.Edge);
    orientations.push_back(piece.Orientation);
  }
  const ZorBasicBodyVertexEdges locator(GetFactory(), GetTopData(), iVertex, &edges, orientations.data());
  ZorMathPoint point;
  ZorCrvParam param;
  if (locator.GetMathPoint(point, param) == ZorIBasicBodyFactory::ResultNone)
    ZorRaiseBasicTop<ZorBasicTopInternalError>(
        ZorBasicTopInternalError::Internal,
        {"The ZorBasicBodyVertexEdges operator returned no solution for its method GetMathPoint( ... ) "});
  // The locator counts edges from 1, so index 3 is the piece at 2.
  const ZorMeasuredWire::Piece& piece = _Wire->GetPieces()[static_cast<std::size_t>(locator.GetEdgeIndex()) - 1];
  return {&piece, _Wire->GetPosition(piece, param), point};
}

double ZorLengthFromBodyOnWire::GetLengthForward(const Place& iStart, const Place& iEnd) const {
  const double length = iEnd.Position - iStart.Position;
  // On a closed wire of length 100, going from 80 to 30 gives -50, which becomes 50 across the
  // closing point. The tolerance keeps a tiny negative difference from turning into a whole turn.
  return length < -ZorGetTolerance(GetFactory()).Parameter() ? length + _Wire->GetLength() : length;
}

// Before edges were measured along the way: where the way leaves or enters a reversed edge, the other part of that edge counts.
double ZorLengthFromBodyOnWire::GetLengthForwardUnoriented(const Place& iStart, const Place& iEnd) const {
  if (iStart.On == iEnd.On && iStart.Position <= iEnd.Position) return iEnd.Position - iStart.Position;
  // Mirrors a position within its own edge if that edge is reversed. For a piece that starts at 10
  // and is 20 long, position 15 becomes 2 * 10 + 20 - 15 = 25.
  const auto counted = [](const Place& place) {
    return place.On->Orientation == 1 ? place.Position : 2 * place.On->Start + place.On->Length - place.Position;
  };
  // Both pointers lead into the same list of pieces, so comparing them gives the order along the
  // wire. Without a later piece to go to, the way crosses the closing point and a full length is
  // added.
  return counted(iEnd) - counted(iStart) + (iStart.On < iEnd.On ? 0 : _Wire->GetLength());
}

int ZorLengthFromBodyOnWire::Run() {
  return ZorCallOperator([this] { return RunOperator(); });
}

int ZorLengthFromBodyOnWire::RunOperator() {
  // Returns 0 and leaves the former results untouched, while 1 says that a length was measured.
  if (!_Start || !_End || !GetFactory()) return 0;
  _Length = 0;
  if (!_Wire) {
    _StartPoint = _Start->GetMathPoint();
    _EndPoint = _End->GetMathPoint();
    _Length = _StartPoint.DistanceTo(_EndPoint);
    return 1;
  }
  const Place start = FindPlace(_Start), end = FindPlace(_End);
  _StartPoint = start.Point;
  _EndPoint = end.Point;
  const int level = GetQelLevel(GetTopData()->GetSoftwareConfiguration(), "LengthOnClosedWire");
  // Below the first level, a closed wire is measured like an open one, so 80 to 30 stays -50.
  const double length = !_Wire->IsClosed() || level < ZorQelVersionLevel_LengthOnClosedWire ? end.Position - start.Position
                        : level < ZorQelVersionLevel_LengthOnWire_Orientation ? GetLengthForwardUnoriented(start, end)
                                                                              : GetLengthForward(start, end);
  const double nothing = ZorGetTolerance(GetFactory()).Parameter();
  // The closing point is the start and the end of the way.
  const bool isWholeTurn = _Wire->IsClosed() && std::abs(std::abs(length) - _Wire->GetLength()) < nothing;
  // The sign is kept otherwise: on an open wire the length is negative if the end vertex lies
  // before the start vertex.
  _Length = std::abs(length) < nothing || isWholeTurn ? 0 : length;
  return 1;
}
