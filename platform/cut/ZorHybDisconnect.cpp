#include "cut/ZorHybDisconnect.h"

#include <algorithm>

#include "search/ZorBodySearch.h"
#include "topology/ZorQelJournal.h"
#include "topology/ZorTopBuilder.h"

namespace {

struct Cut : ZorPlaceOnEdge {
  ZorVertex* Vertex;
};

}  // namespace

int ZorHybDisconnect::RunOperator() {
  ZorTopCheckType::IsBodyOneDimensionValid(_Wire, 1, 1, 1);
  ZorTopCheckType::IsBodyOneDimensionValid(_Vertices, 0, 0, 1);
  SetResult(nullptr);
  _Images.clear();
  std::vector<Cut> cuts;
  for (ZorVertex* vertex : _Vertices->GetCells<ZorVertex>()) {
    const ZorBodyPlace place = ZorFindNearestOnBody(_Wire, vertex->GetMathPoint(), GetFactory()->GetResolution());
    if (!place.Cell) continue;
    if (place.Cell->GetDimension() == 0) {
      _Images.emplace_back(vertex, place.Cell);
      continue;
    }
    const auto known = std::ranges::find_if(cuts, [&](const Cut& cut) {
      return cut.Vertex->GetMathPoint().DistanceTo(vertex->GetMathPoint()) <= GetFactory()->GetResolution();
    });
    _Images.emplace_back(vertex, known == cuts.end() ? vertex : known->Vertex);
    if (known == cuts.end()) cuts.push_back({{static_cast<ZorEdge*>(place.Cell), place.CurveParam}, vertex});
  }
  if (_Images.empty()) return 0;
  std::ranges::stable_sort(cuts, {}, [](const Cut& cut) { return cut.Param.GetValue(); });

  ZorTopBuilder builder(GetFactory());
  ZorBody* const result = GetFactory()->CreateBody();
  for (int i = 1; i <= _Wire->GetNumberOfDomains(); i++) {
    std::vector<ZorCellUse> edges;
    for (const ZorDomain::Entry& entry : _Wire->GetDomain(i)->GetEntries()) {
      auto* const edge = static_cast<ZorEdge*>(entry.Cell.Get());
      short onCurve = 1;
      ZorEdgeCurve* const curve = edge->GetEdgeCurve(&onCurve);
      std::vector<Cut> stops{{{edge, edge->GetStartParam()}, edge->GetStartVertex()}};
      std::ranges::copy_if(cuts, std::back_inserter(stops), [&](const Cut& cut) { return cut.Edge == edge; });
      if (onCurve == -1) std::reverse(stops.begin() + 1, stops.end());
      stops.push_back({{edge, edge->GetEndParam()}, edge->GetEndVertex()});
      std::vector<ZorCellUse> pieces;
      for (std::size_t stop = 1; stop < stops.size() && stops.size() > 2; stop++) {
        ZorEdge* const piece = builder.CreateEdge(curve, onCurve, stops[stop - 1].Vertex, stops[stop - 1].Param,
                                                  stops[stop].Vertex, stops[stop].Param);
        piece->CopySupports(edge);
        pieces.push_back({piece, entry.Orientation, nullptr});
        if (GetJournal())
          GetJournal()->Report(ZorQelJournal::Modification, ZorListPtr<ZorGeometry>(edge), ZorListPtr<ZorGeometry>(piece));
      }
      if (pieces.empty()) pieces.push_back({edge, entry.Orientation, nullptr});
      if (entry.Orientation == -1) std::ranges::reverse(pieces);
      edges.insert(edges.end(), pieces.begin(), pieces.end());
    }
    result->AddDomain(builder.CreateWire(edges));
  }
  SetResult(result);
  return 0;
}

ZorCell* ZorHybDisconnect::GetCorrespondingCell(const ZorCell* iCutter) const {
  const auto found = std::ranges::find(_Images, iCutter, &std::pair<const ZorCell*, ZorCell*>::first);
  return found == _Images.end() ? nullptr : found->second;
}

ZorHybDisconnect* ZorCreateTopDisconnectWire(ZorGeoFactory* iFactory, ZorTopData* iTopData, ZorBody* iWire, ZorBody* iVertices) {
  return iFactory && iWire && iVertices ? new ZorHybDisconnect(iFactory, iTopData, iWire, iVertices) : nullptr;
}
