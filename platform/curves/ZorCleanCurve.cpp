/*
 * Rebuilds a wire with fewer edges by walking each domain in travel order and folding every edge
 * into the piece before it where Join allows. Join decides, builds the merged edge and lengthens
 * the list of origins. That list has two uses: it tells edges made on the way from those of the
 * given wire, and it is what the journal reports at the end. When no join took place, the given
 * wire itself is the result and nothing is built.
 */
#include "curves/ZorCleanCurve.h"

#include "curves/ZorCurveJoin.h"
#include "curves/ZorSpaceImage.h"
#include "topology/ZorQelJournal.h"
#include "topology/ZorTopBuilder.h"

// An edge of the new wire with those of the old one that it stands for.
struct ZorTopCleanCrvOperator::Piece : ZorDirectedEdge {
  ZorListPtr<ZorGeometry> Origins;
};

ZorTopCleanCrvOperator::ZorTopCleanCrvOperator(ZorGeoFactory* iFactory, ZorTopData* iTopData, ZorBody* iWire)
    : ZorTopOperator(iFactory, iTopData),
      _Wire(iWire),
      _Angle(iFactory->GetResolution(1)),
      _MinimumLength(iFactory->GetResolution()) {}

// Both become the first one.
bool ZorTopCleanCrvOperator::Join(Piece& ioFirst, const Piece& iSecond) const {
  // The vertex between the two would vanish in the join, so a kept one forbids it, even beside a
  // short edge.
  if (_Kept.Locate(iSecond.GetFirstVertex()) != 0) return false;
  const auto getCarrier = [&](const Piece& piece) {
    const ZorListVal<ZorCellUse> supports = piece.Edge->GetSupports(_Support);
    return supports.Size() > 0 ? supports[1].Cell : nullptr;
  };
  ZorTopBuilder builder(GetFactory());
  ZorEdge* joined = nullptr;
  const bool isFirstShort = ioFirst.Edge->GetLength() <= _MinimumLength;
  // A short edge gives way whatever its angle or support, since those tests stand in the other
  // branch alone.
  if (isFirstShort || iSecond.Edge->GetLength() <= _MinimumLength) {
    const Piece& longer = isFirstShort ? iSecond : ioFirst;
    short onCurve = 1;
    ZorEdgeCurve* const curve = longer.Edge->GetEdgeCurve(&onCurve);
    ZorVertex *start = ioFirst.GetFirstVertex(), *end = iSecond.GetLastVertex();
    // The vertices were taken in the direction of travel, but the parameters follow the edge's own
    // direction. They are swapped where the longer edge is run backwards, so that each vertex
    // meets its parameter.
    if (longer.Orientation == -1) std::swap(start, end);
    joined = builder.CreateEdge(curve, onCurve, start, longer.Edge->GetStartParam(), end, longer.Edge->GetEndParam());
    joined->CopySupports(longer.Edge);
    ioFirst.Orientation = longer.Orientation;
  } else {
    // Two edges without a cell on the support compare as equal and may still join.
    if (_Support && getCarrier(ioFirst) != getCarrier(iSecond)) return false;
    ZorCurve* const curve = ZorJoinCurves(ioFirst, iSecond, _Angle);
    if (!curve) return false;
    ZorEdgeCurve* const edgeCurve = ZorMakeEdgeCurve(GetFactory(), curve, curve->GetLimits());
    joined =
        builder.CreateEdge(edgeCurve, 1, ioFirst.GetFirstVertex(), edgeCurve->Convert(curve->GetLimits().GetLow(), edgeCurve),
                           iSecond.GetLastVertex(), edgeCurve->Convert(curve->GetLimits().GetHigh(), edgeCurve));
    joined->CopySupports(ioFirst.Edge);
    ioFirst.Orientation = 1;
  }
  // More than one origin marks an edge that an earlier join made. Edges of the given wire have one
  // and stay. This must follow the copying of supports and precede the change of the edge and its
  // origins.
  for (const Piece* piece : {static_cast<const Piece*>(&ioFirst), &iSecond})
    if (piece->Origins.Size() > 1) GetFactory()->Remove(piece->Edge, 1);  // a step on the way
  ioFirst.Edge = joined;
  ioFirst.Origins.Append(iSecond.Origins);
  return true;
}

int ZorTopCleanCrvOperator::RunOperator() {
  ZorTopCheckType::IsBodyOneDimensionValid(_Wire, 1, 1, 1);
  std::vector<std::vector<Piece>> wires;
  bool isClean = true;
  for (int i = 1; i <= _Wire->GetNumberOfDomains(); i++) {
    const ZorDomain* const wire = _Wire->GetDomain(i);
    std::vector<Piece>& pieces = wires.emplace_back();
    for (const ZorDirectedEdge& edge : ZorGetDirectedEdges(wire)) {
      const Piece next{edge, ZorListPtr<ZorGeometry>(edge.Edge)};
      if (pieces.empty() || !Join(pieces.back(), next)) pieces.push_back(next);
    }
    // The loop never tests the vertex where a closed wire begins. The last piece takes in the
    // first, which is then dropped. The test of the size keeps a lone edge from being joined to
    // itself.
    if (wire->IsClosed() && pieces.size() > 1 && Join(pieces.back(), pieces.front())) pieces.erase(pieces.begin());
    // Each join lowers the count by one: five edges with one join leave four pieces.
    isClean = isClean && static_cast<int>(pieces.size()) == wire->GetNumberOfCells();
  }
  if (isClean) {
    SetResult(_Wire);
    return 0;
  }
  ZorBody* const result = GetFactory()->CreateBody();
  for (const std::vector<Piece>& pieces : wires) {
    result->AddDomain(ZorTopBuilder(GetFactory()).CreateWire(std::vector<ZorCellUse>(pieces.begin(), pieces.end())));
    for (const Piece& piece : pieces)
      if (GetJournal() && piece.Origins.Size() > 1)
        GetJournal()->Report(ZorQelJournal::Merge, piece.Origins, ZorListPtr<ZorGeometry>(piece.Edge));
  }
  // Merged edges are reported above, so only the vertices that went with the joins are left to
  // report.
  if (GetJournal())
    for (ZorVertex* vertex : _Wire->GetCells<ZorVertex>())
      if (!result->Contains(vertex)) GetJournal()->ReportDeletion(ZorListPtr<ZorGeometry>(vertex));
  SetResult(result);
  return 0;
}

ZorTopCleanCrvOperator* ZorCreateTopCleanCrvOperator(ZorGeoFactory* iFactory, ZorTopData* iTopData, ZorBody* iWire) {
  return iFactory && iWire ? new ZorTopCleanCrvOperator(iFactory, iTopData, iWire) : nullptr;
}
