/*
 * Joins wires or skins into one body and keeps a journal of the run in _Report. RunOperator checks
 * the bodies, joins them, simplifies the outcome if asked to, and copies the report to the
 * caller's journal if there is one. GetAllMergedEdges and GetImages read the result together with
 * that report, so they have nothing to give before a run.
 */
#include "cut/ZorHybAssemble.h"

#include <map>

#include "build/ZorTopDomains.h"
#include "cut/SkinJoin.h"
#include "cut/WireJoin.h"
#include "cut/ZorTopSimplify.h"
#include "geometry/ZorFootPoints.h"
#include "system/ZorNamedErrors.h"
#include "topology/ZorQelJournal.h"

ZorHybAssemble::ZorHybAssemble(ZorGeoFactory* iFactory, ZorTopData* iTopData, const ZorListPtr<ZorBody>& iBodies)
    : ZorTopOperator(iFactory, iTopData), _Bodies(iBodies), _Tolerance(iFactory->GetResolution()) {}

int ZorHybAssemble::RunOperator() {
  if (_Bodies.Size() == 0) ZorRaise(ZorErrors::TopOpInNull);
  // The first body must have dimension 1 or 2, and the loop below holds the others to that same
  // dimension, so wires and skins can't be mixed.
  ZorTopCheckType::IsBodyOneDimensionValid(_Bodies[1], 1, 2, 0);
  const int dimension = _Bodies[1]->GetDimension();
  for (ZorBody* body : _Bodies) ZorTopCheckType::IsBodyOneDimensionValid(body, dimension, dimension, 0);
  ZorSoftwareConfiguration* const configuration = GetTopData()->GetSoftwareConfiguration();
  _Report = ZorHandle<ZorQelJournalList>::Adopt(new ZorQelJournalList(configuration));
  ZorTopData data(configuration, _Report);
  ZorBody* joined = _Bodies[1];
  if (_Bodies.Size() > 1)
    joined = dimension == 1 ? ZorJoinWires(_Bodies, _Tolerance, data) : ZorJoinSkins(_Bodies, _Tolerance, data);
  if (_Simplifies) {
    ZorTopSimplify simplification(GetFactory(), &data, joined);
    simplification.Run();
    // Once simplification has made another body, the joined one is a mere step between and goes.
    // With a single input, joined is that input itself, which belongs to the caller and has to
    // stay.
    if (simplification.GetResult() != joined && joined != _Bodies[1]) GetFactory()->Remove(joined, 1);
    joined = simplification.GetResult();
    _Report->Tass();
  }
  SetResult(joined);
  if (GetJournal()) _Report->Duplicate(GetJournal(), 1);
  return 0;
}

ZorBody* ZorHybAssemble::GetAllMergedEdges() const {
  if (!_Result || !_Report) return nullptr;
  ZorListPtr<ZorCell> merged;
  for (ZorCell* edge : _Result->GetCells(1)) {
    ZorQelJournal::Objects origins;
    _Report->FindFirsts(edge, origins);
    // An input edge that lives on in the result is an origin of itself. If A was kept and B merged
    // into it, origins {B} become {A, B}, which counts as merged. Duplicates go before the count,
    // or one origin listed twice would pass for two.
    if (std::ranges::any_of(_Bodies, [&](const ZorBody* body) { return body->Contains(edge) != 0; })) origins.Append(edge);
    origins.RemoveDuplicates();
    if (std::ranges::count_if(origins, [](ZorGeometry* origin) { return dynamic_cast<ZorEdge*>(origin) != nullptr; }) > 1)
      merged.Append(edge);
  }
  if (merged.Size() == 0) return nullptr;
  ZorBody* const edges = GetFactory()->CreateBody();
  ZorCreateTopCreateDomains(edges, merged, nullptr, nullptr, nullptr);
  return edges;
}

ZorListPtr<ZorEdge> ZorHybAssemble::GetImages(ZorEdge* iEdge) const {
  ZorListPtr<ZorEdge> images;
  if (!iEdge || !_Result || !_Report) return images;
  if (_Result->Contains(iEdge)) return iEdge;
  ZorQelJournal::Objects lasts;
  _Report->FindLasts(iEdge, lasts);
  const ZorCrvLimits limits = iEdge->GetLimits();
  ZorCurveFeet feet(iEdge->GetEdgeCurve(), {limits.GetLow().GetValue(), limits.GetHigh().GetValue()},
                    GetFactory()->GetResolution());
  std::multimap<double, ZorEdge*> places;  // of their middles along the edge
  short onCurve = 1;
  iEdge->GetEdgeCurve(&onCurve);
  for (ZorGeometry* last : lasts)
    if (auto* const image = dynamic_cast<ZorEdge*>(last)) {
      ZorCrvParam middle;
      middle.SetParam(0.5, image->GetLimits());
      // The sign makes the order follow the edge instead of its curve. With onCurve -1, middles at
      // 2 and 5 are filed under -2 and -5, so the image at 5 comes first.
      places.emplace(onCurve * feet.FindNearest(image->GetEdgeCurve()->Eval(middle).Point).Param, image);
    }
  for (const auto& [place, image] : places) images.Append(image);
  return images;
}

ZorHybAssemble* ZorCreateTopAssemble(ZorGeoFactory* iFactory, ZorTopData* iTopData, const ZorListPtr<ZorBody>& iBodies) {
  return iFactory && iBodies.Size() > 0 ? new ZorHybAssemble(iFactory, iTopData, iBodies) : nullptr;
}

void GetImageEdgesFromInitialEdge(const ZorHybAssemble* iAssembly, ZorEdge* iEdge, const ZorBody*, const ZorFace*,
                                  ZorListPtr<ZorEdge>& oEdges) {
  oEdges = iAssembly ? iAssembly->GetImages(iEdge) : ZorListPtr<ZorEdge>();
}
