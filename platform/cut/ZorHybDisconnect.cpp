/*
 * Cuts a wire at vertices, or a skin by another body, and keeps all the pieces. RunOperator clears
 * what an earlier run left and chooses by the body's dimension: RunOnWire rebuilds the wires from
 * cut edges and fills _Images, while RunOnSkin leaves the cutting to ZorCutSkinApart and fills
 * _Parts. The queries search these two lists, so they answer for the latest run.
 */
#include "cut/ZorHybDisconnect.h"

#include <algorithm>
#include <map>

#include "cut/ZorSkinSplit.h"
#include "search/ZorBodySearch.h"
#include "topology/ZorQelJournal.h"
#include "topology/ZorTopBuilder.h"
#include "topology/ZorTopTools.h"

namespace {

struct CutOnEdge : ZorPlaceOnEdge {
  ZorVertex* Vertex;
};

}  // namespace

int ZorHybDisconnect::RunOperator() {
  ZorTopCheckType::IsBodyOneDimensionValid(_Body, 1, 2, 1);
  SetResult(nullptr);
  _Images.clear();
  _Parts.clear();
  _Body->GetDimension() == 1 ? RunOnWire() : RunOnSkin();
  return 0;
}

void ZorHybDisconnect::RunOnSkin() {
  ZorTopCheckType::IsBodyOneDimensionValid(_Cutter, 1, 3, 1);
  const ZorCutSkin cut = ZorCutSkinApart(_Body, _Cutter, GetFactory()->GetResolution(), *GetTopData());
  // A cut that doesn't lead through still comes with a body, which is removed here. The result
  // stays null, as RunOperator has set it.
  if (!cut.IsCut) return GetFactory()->Remove(cut.Body, 1);
  for (const ZorCutSkin::Face& face : cut.Faces) _Parts.push_back({face.Cell, {face.Part, face.Side}});
  SetResult(cut.Body);
}

ZorHybDisconnect::Part ZorHybDisconnect::FindPart(const ZorCell* iCell) const {
  if (!iCell || !_Result) return {};
  // _Parts lists faces, so an edge or vertex takes the part of the first face that it borders,
  // even where its other faces belong to another part. Without such a face the second call gets
  // null and returns zeros.
  if (iCell->GetDimension() < 2) {
    const ZorListPtr<ZorFace> faces = ZorTopTools::GetBorderedFaces(iCell, _Result);
    return FindPart(faces.GetOrNull(1));
  }
  const auto found = std::ranges::find(_Parts, iCell, &std::pair<const ZorCell*, Part>::first);
  return found == _Parts.end() ? Part() : found->second;
}
int ZorHybDisconnect::GetCorrespondingPackNumber(const ZorCell* iCell) const { return FindPart(iCell).Number; }
int ZorHybDisconnect::GetCorrespondingSide(const ZorCell* iCell) const { return FindPart(iCell).Side; }

void ZorHybDisconnect::RunOnWire() {
  ZorTopCheckType::IsBodyOneDimensionValid(_Cutter, 0, 0, 1);
  std::vector<CutOnEdge> cuts;
  for (ZorVertex* vertex : _Cutter->GetCells<ZorVertex>()) {
    const ZorBodyPlace place = ZorFindNearestOnBody(_Body, vertex->GetMathPoint(), GetFactory()->GetResolution());
    if (!place.Cell) continue;
    // The wire has a vertex here already and needs no cut. The image is noted all the same, and
    // that is enough for a result that isn't null.
    if (place.Cell->GetDimension() == 0) {
      _Images.emplace_back(vertex, place.Cell);
      continue;
    }
    // Cutting vertices within the resolution of each other share one cut, or a tiny edge would
    // arise between them. The later vertex gets the first one as its image.
    const auto known = std::ranges::find_if(cuts, [&](const CutOnEdge& cut) {
      return cut.Vertex->GetMathPoint().DistanceTo(vertex->GetMathPoint()) <= GetFactory()->GetResolution();
    });
    _Images.emplace_back(vertex, known == cuts.end() ? vertex : known->Vertex);
    if (known == cuts.end()) cuts.push_back({{static_cast<ZorEdge*>(place.Cell), place.CurveParam}, vertex});
  }
  if (_Images.empty()) return;
  std::ranges::stable_sort(cuts, {}, [](const CutOnEdge& cut) { return cut.Param.GetValue(); });

  ZorTopBuilder builder(GetFactory());
  std::map<const ZorEdge*, std::vector<ZorEdge*>> cutEdges;  // wires may share an edge: they then share its pieces
  const auto cutEdge = [&](ZorEdge* edge) {
    short onCurve = 1;
    ZorEdgeCurve* const curve = edge->GetEdgeCurve(&onCurve);
    std::vector<CutOnEdge> stops{{{edge, edge->GetStartParam()}, edge->GetStartVertex()}};
    std::ranges::copy_if(cuts, std::back_inserter(stops), [&](const CutOnEdge& cut) { return cut.Edge == edge; });
    // The cuts come sorted by curve parameter, but the stops must follow the edge. On an edge that
    // runs against its curve from 10 to 0, cuts at 3 and 7 are turned round behind the start: 10,
    // 7, 3, 0.
    if (onCurve == -1) std::reverse(stops.begin() + 1, stops.end());
    // An edge without cuts goes into the new wire itself, and nothing is reported for it.
    if (stops.size() == 1) return std::vector{edge};
    stops.push_back({{edge, edge->GetEndParam()}, edge->GetEndVertex()});
    std::vector<ZorEdge*> pieces;
    for (std::size_t stop = 1; stop < stops.size(); stop++) {
      ZorEdge* const piece = builder.CreateEdge(curve, onCurve, stops[stop - 1].Vertex, stops[stop - 1].Param, stops[stop].Vertex,
                                                stops[stop].Param);
      piece->CopySupports(edge);
      pieces.push_back(piece);
      if (GetJournal())
        GetJournal()->Report(ZorQelJournal::Modification, ZorListPtr<ZorGeometry>(edge), ZorListPtr<ZorGeometry>(piece));
    }
    return pieces;
  };
  ZorBody* const result = GetFactory()->CreateBody();
  for (int i = 1; i <= _Body->GetNumberOfDomains(); i++) {
    std::vector<ZorCellUse> edges;
    for (const ZorDomain::Entry& entry : _Body->GetDomain(i)->GetEntries()) {
      auto* const edge = static_cast<ZorEdge*>(entry.Cell.Get());
      std::vector<ZorEdge*>& known = cutEdges[edge];
      if (known.empty()) known = cutEdge(edge);
      std::vector<ZorCellUse> pieces;
      for (ZorEdge* piece : known) pieces.push_back({piece, entry.Orientation, nullptr});
      // Pieces are stored in the edge's own order. A wire that passes the edge backwards meets the
      // last piece first, so pieces a, b, c go in as c, b, a, each with orientation -1.
      if (entry.Orientation == -1) std::ranges::reverse(pieces);
      edges.insert(edges.end(), pieces.begin(), pieces.end());
    }
    result->AddDomain(builder.CreateWire(edges));
  }
  SetResult(result);
}

ZorCell* ZorHybDisconnect::GetCorrespondingCell(const ZorCell* iCutter) const {
  const auto found = std::ranges::find(_Images, iCutter, &std::pair<const ZorCell*, ZorCell*>::first);
  return found == _Images.end() ? nullptr : found->second;
}

ZorHybDisconnect* ZorCreateTopDisconnectWire(ZorGeoFactory* iFactory, ZorTopData* iTopData, ZorBody* iWire, ZorBody* iVertices) {
  return iFactory && iWire && iVertices ? new ZorHybDisconnect(iFactory, iTopData, iWire, iVertices) : nullptr;
}
ZorHybDisconnect* ZorCreateTopDisconnectShell(ZorGeoFactory* iFactory, ZorTopData* iTopData, ZorBody* iSkin, ZorBody* iWire) {
  return iFactory && iSkin && iWire ? new ZorHybDisconnect(iFactory, iTopData, iSkin, iWire) : nullptr;
}
