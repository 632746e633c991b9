/*
 * Cuts a single wire at one or two vertices and builds a new body from the stretches that are
 * wanted. Each vertex is first located on the wire and noted as a cut; the cuts are then sorted in
 * travel order, and the stretches between them are covered with whole edges or new pieces of
 * edges. The pieces made on the way are remembered, because the journal needs them once the result
 * body is filled.
 */
#include "cut/WireSplit.h"

#include <algorithm>

#include "search/ZorBodySearch.h"
#include "system/ZorError.h"
#include "system/ZorNamedErrors.h"
#include "topology/ZorDirectedEdge.h"
#include "topology/ZorQelJournal.h"
#include "topology/ZorTopBuilder.h"

namespace {

// A place on a wire: its edge, in travel order from 0, and the parameter there. The start of an edge stands for the joint before
// it.
struct CutOfWire {
  // One past the last edge stands for the end of the wire.
  int Edge;
  bool IsAtStart;
  ZorCrvParam Param;
  // The cutting vertex for a cut inside an edge, the wire's own vertex at a joint.
  ZorVertex* Vertex;
};

// Cuts are added first, then Split is called, and Report last, since it reads the pieces that
// Split has made. Split reads up to two cuts and needs at least one.
class WireSplitter {
 public:
  explicit WireSplitter(const ZorDomain* iWire) : _Factory(iWire->GetFactory()), _Edges(ZorGetDirectedEdges(iWire)) {}

  bool AddCut(ZorVertex* iVertex, const ZorBodyPlace& iPlace) {
    const int count = static_cast<int>(_Edges.size());
    for (int i = 0; i < count; i++) {
      const ZorDirectedEdge& edge = _Edges[static_cast<std::size_t>(i)];
      // Joints are tested before the inside of the edge, and there the wire's own vertex is used
      // instead of iVertex. On a closed wire the shared vertex is thus found as the start of edge
      // 0.
      if (edge.GetFirstVertex() == iPlace.Cell) {
        _Cuts.push_back({i, true, edge.GetFirstParam(), edge.GetFirstVertex()});
        return true;
      }
      if (edge.Edge == iPlace.Cell) {
        _Cuts.push_back({i, false, iPlace.CurveParam, iVertex});
        return true;
      }
    }
    // The last vertex of an open wire starts no edge, so the loop cannot find it.
    if (count == 0 || _Edges.back().GetLastVertex() != iPlace.Cell) return false;
    _Cuts.push_back(GetEnd());
    return true;
  }

  // One domain for each stretch that is left.
  std::vector<ZorDomain*> Split(bool iKeepsLater) {
    const CutOfWire start{0, true, _Edges.front().GetFirstParam(), _Edges.front().GetFirstVertex()}, end = GetEnd();
    std::ranges::stable_sort(_Cuts, [&](const CutOfWire& a, const CutOfWire& b) { return IsBefore(a, b); });
    // On a closed wire the stretch after the second cut comes first. With four edges and cuts at
    // the starts of edges 1 and 3, the rest is edge 3 and then edge 0, which become one domain.
    std::vector<std::pair<CutOfWire, CutOfWire>> stretches;
    if (_Cuts.size() == 1)
      stretches = {iKeepsLater ? std::pair(_Cuts[0], end) : std::pair(start, _Cuts[0])};
    else if (iKeepsLater)
      stretches = {{_Cuts[0], _Cuts[1]}};
    else if (start.Vertex == end.Vertex)
      stretches = {{_Cuts[1], end}, {start, _Cuts[0]}};
    else
      stretches = {{start, _Cuts[0]}, {_Cuts[1], end}};

    std::vector<std::vector<ZorCellUse>> chains;
    for (const auto& [from, to] : stretches) {
      std::vector<ZorCellUse> chain = Cover(from, to);
      if (chain.empty()) continue;
      // On a closed wire the rest goes on through the start.
      if (!chains.empty() && start.Vertex == end.Vertex)
        chains.back().insert(chains.back().end(), chain.begin(), chain.end());
      else
        chains.push_back(chain);
    }
    std::vector<ZorDomain*> domains;
    for (const std::vector<ZorCellUse>& chain : chains) domains.push_back(ZorTopBuilder(_Factory).CreateWire(chain));
    return domains;
  }

  void Report(const ZorBody* iWire, const ZorBody* iResult, ZorQelJournalList* ioJournal) const {
    for (const auto& [old, piece] : _Pieces)
      ioJournal->Report(ZorQelJournal::Modification, ZorListPtr<ZorGeometry>(old), ZorListPtr<ZorGeometry>(piece));
    // A cell counts as deleted if the result lacks it and no piece came from it. An edge cut twice
    // may have two pieces and is then reported as modified for each.
    for (const int dimension : {1, 0})
      for (ZorCell* cell : iWire->GetCells(dimension))
        if (!iResult->Contains(cell) && std::ranges::none_of(_Pieces, [&](const auto& piece) { return piece.first == cell; }))
          ioJournal->ReportDeletion(ZorListPtr<ZorGeometry>(cell));
  }

 private:
  CutOfWire GetEnd() const {
    return {static_cast<int>(_Edges.size()), true, _Edges.back().GetLastParam(), _Edges.back().GetLastVertex()};
  }

  bool IsBefore(const CutOfWire& iFirst, const CutOfWire& iSecond) const {
    if (iFirst.Edge != iSecond.Edge) return iFirst.Edge < iSecond.Edge;
    // The start of an edge lies before any place inside it.
    if (iFirst.IsAtStart || iSecond.IsAtStart) return iFirst.IsAtStart && !iSecond.IsAtStart;
    // On an edge that is travelled against its curve the parameters fall: from 5 to 2, a cut at 4
    // comes before one at 3.
    const bool runsAlongCurve = _Edges[static_cast<std::size_t>(iFirst.Edge)].GetFirstParam() <
                                _Edges[static_cast<std::size_t>(iFirst.Edge)].GetLastParam();
    return runsAlongCurve ? iFirst.Param < iSecond.Param : iSecond.Param < iFirst.Param;
  }

  std::vector<ZorCellUse> Cover(const CutOfWire& iFrom, const CutOfWire& iTo) {
    std::vector<ZorCellUse> chain;
    // The second bound is needed because the wire's end carries an index one past the last edge.
    for (int i = iFrom.Edge; i <= iTo.Edge && i < static_cast<int>(_Edges.size()); i++) {
      const ZorDirectedEdge& edge = _Edges[static_cast<std::size_t>(i)];
      const bool startsHere = i == iFrom.Edge && !iFrom.IsAtStart, endsHere = i == iTo.Edge;
      // A stretch that ends at a joint leaves out the edge behind it. If it also begins there, the
      // chain stays empty and Split skips it.
      if (endsHere && iTo.IsAtStart) break;
      ZorEdge* piece = edge.Edge;
      if (startsHere || endsHere) {
        std::pair first(startsHere ? iFrom.Vertex : edge.GetFirstVertex(), startsHere ? iFrom.Param : edge.GetFirstParam());
        std::pair last(endsHere ? iTo.Vertex : edge.GetLastVertex(), endsHere ? iTo.Param : edge.GetLastParam());
        // The piece is made in the sense of the old edge, so its ends are swapped when travel goes
        // the other way. Travelled from 10 to 0 with the cut at 4, the stretch runs from 4 to 0
        // and the piece from 0 to 4.
        if (edge.Orientation == -1) std::swap(first, last);
        short onCurve = 1;
        ZorEdgeCurve* const curve = edge.Edge->GetEdgeCurve(&onCurve);
        piece = ZorTopBuilder(_Factory).CreateEdge(curve, onCurve, first.first, first.second, last.first, last.second);
        piece->CopySupports(edge.Edge);
        _Pieces.emplace_back(edge.Edge, piece);
      }
      chain.push_back({piece, edge.Orientation, nullptr});
    }
    return chain;
  }

  ZorGeoFactory* _Factory;
  std::vector<ZorDirectedEdge> _Edges;
  std::vector<CutOfWire> _Cuts;
  std::vector<std::pair<ZorEdge*, ZorEdge*>> _Pieces;  // old and new
};

}  // namespace

ZorBody* ZorSplitWire(ZorBody* iWire, ZorBody* iVertices, bool iKeepsLater, const ZorTopData& iTopData) {
  const ZorListPtr<ZorVertex> vertices = iVertices->GetCells<ZorVertex>();
  if (vertices.Size() < 1 || vertices.Size() > 2) ZorRaise(ZorErrors::TopOpInInvalidBodySize);
  if (iWire->GetNumberOfDomains() != 1) ZorRaise(ZorErrors::TopOpInNonConnectedBody);
  ZorGeoFactory* const factory = iWire->GetFactory();
  WireSplitter splitter(iWire->GetDomain(1));
  for (ZorVertex* vertex : vertices) {
    const ZorBodyPlace place = ZorFindNearestOnBody(iWire, vertex->GetMathPoint(), factory->GetResolution());
    // One vertex off the wire is enough to give up, before any piece has been made.
    if (!place.Cell || !splitter.AddCut(vertex, place)) return nullptr;
  }
  const std::vector<ZorDomain*> stretches = splitter.Split(iKeepsLater);
  if (stretches.empty()) return nullptr;
  ZorBody* const result = factory->CreateBody();
  for (ZorDomain* stretch : stretches) result->AddDomain(stretch);
  // The report asks what the result contains, so all stretches must have been added by now.
  if (iTopData.GetJournal()) splitter.Report(iWire, result, iTopData.GetJournal());
  return result;
}
