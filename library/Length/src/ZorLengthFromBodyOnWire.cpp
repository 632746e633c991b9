#include "ZorLengthFromBodyOnWire.h"

#include <cmath>

#include "TopologyTools/ZorBasicBodyVertexEdges.h"
#include "TopologyTools/ZorMeasuredWire.h"
#include "TopologyTools/ZorTopBasicTools.h"
#include "ZorBasicTopErrors.h"

ZorLengthFromBodyOnWire::ZorLengthFromBodyOnWire(ZorGeoFactory* iFactory, ZorTopData* iTopData, ZorVertex* iStart,
                                                 ZorVertex* iEnd, ZorWire* iWire, ZorSkillValue iSkill)
    : ZorTopOperator(iFactory, iTopData), _Start(iStart), _End(iEnd) {
  SetWire(iWire);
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
ZorLengthFromBodyOnWire::ZorLengthFromBodyOnWire(ZorGeoFactory* iFactory, ZorTopData* iTopData, ZorBody* iStartBody,
                                                 ZorBody* iEndBody, ZorBody* iWireBody, ZorSkillValue iSkill)
    : ZorLengthFromBodyOnWire(iFactory, iTopData, VertexOf(iStartBody), VertexOf(iEndBody), WireOf(iWireBody), iSkill) {}
ZorLengthFromBodyOnWire::ZorLengthFromBodyOnWire(ZorGeoFactory* iFactory, ZorBody* iStartBody, ZorBody* iEndBody,
                                                 ZorBody* iWireBody, ZorSkillValue iSkill)
    : ZorLengthFromBodyOnWire(iFactory, nullptr, iStartBody, iEndBody, iWireBody, iSkill) {}

ZorLengthFromBodyOnWire::~ZorLengthFromBodyOnWire() = default;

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
  ZorVertex* const vertices[] = {VertexOf(iStart), VertexOf(iEnd)};
  if (!vertices[0] || !vertices[1])
    ZorRaiseBasicTop<ZorBasicTopInternalError>(ZorBasicTopInternalError::NoVertex, {"The Vertex is NULL"});
  SetVertices(vertices[0], vertices[1]);
}

void ZorLengthFromBodyOnWire::SetEdge(ZorEdge* iEdge) {
  if (!iEdge) return;
  ZorOrientedCells<ZorEdge> edges;
  edges.Append(iEdge, 1);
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

double ZorLengthFromBodyOnWire::FindPosition(const ZorVertex* iVertex) {
  ZorListPtrZorEdge edges;
  std::vector<short> orientations;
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
  return _Wire->GetPosition(_Wire->GetPieces()[static_cast<std::size_t>(locator.GetEdgeIndex()) - 1], param);
}

int ZorLengthFromBodyOnWire::Run() { return RunOperator(); }

int ZorLengthFromBodyOnWire::RunOperator() {
  if (!_Start || !_End || !GetFactory()) return 0;
  _Length = 0;
  _StartPoint = _Start->GetMathPoint();
  _EndPoint = _End->GetMathPoint();
  if (!_Wire) {
    _Length = _StartPoint.DistanceTo(_EndPoint);
    return 1;
  }
  double length = FindPosition(_End) - FindPosition(_Start);
  const double nothing = ZorGetTolerance(GetFactory()).Parameter();
  const bool goesForward =
      GetQelLevel(GetTopData()->GetSoftwareConfiguration(), "LengthOnClosedWire") >= ZorQelVersionLevel_LengthOnClosedWire;
  if (_Wire->IsClosed() && goesForward && length < -nothing) length += _Wire->GetLength();
  // The closing point is the start and the end of the way.
  const bool isWholeTurn = _Wire->IsClosed() && std::abs(std::abs(length) - _Wire->GetLength()) < nothing;
  _Length = std::abs(length) < nothing || isWholeTurn ? 0 : length;
  return 1;
}
