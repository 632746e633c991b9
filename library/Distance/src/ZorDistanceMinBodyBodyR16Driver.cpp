/*
 * Measures two bodies with the topological minimum distance operator and turns its answer into a
 * distance with one site on each. The result stays empty when the operator returns an error or a
 * point is missing.
 */
#include "ZorDistanceMinBodyBodyR16Driver.h"

#include "search/ZorDistanceMinBodyBody.h"

static ZorDistancePointOnCell MakeSite(ZorCell* iCell, const ZorPoint* iPoint) {
  ZorDistancePointOnCell site;
  // The class of the point decides the kind of site, and the cell is cast to match without a
  // check, so point and cell must come from the same solution.
  if (const auto* const onSurface = dynamic_cast<const ZorPointOnSurface*>(iPoint))
    site = ZorDistancePointOnCell::OnFace(static_cast<ZorFace*>(iCell), onSurface->GetParam());
  else if (const auto* const onCurve = dynamic_cast<const ZorPointOnCurve*>(iPoint))
    site = ZorDistancePointOnCell::OnEdge(static_cast<ZorEdge*>(iCell), onCurve->GetParam().GetValue());
  else
    site = ZorDistancePointOnCell::OnVertex(static_cast<ZorVertex*>(iCell));
  site.Point = iPoint->GetMathPoint();
  return site;
}

ZorDistanceBodyBodyResult ZorDistanceMinBodyBodyR16Driver::Run() {
  const std::unique_ptr<ZorDistanceMinBodyBody> distance(
      ZorCreateDistanceMinTopo(_Bodies[0]->GetFactory(), &_TopData, _Bodies[0], _Bodies[1], 1));
  distance->SetPointComputationMode(1);
  if (distance->Run()) return {};
  ZorPoint* points[2];
  distance->GetPoints(points[0], points[1]);
  const ZorTemporary<ZorPoint> first(points[0]), second(points[1]);
  if (!first || !second) return {};
  ZorCell* cells[2];
  distance->GetSupportCells(cells[0], cells[1]);
  return {distance->GetDistance(), {MakeSite(cells[0], first.get()), MakeSite(cells[1], second.get())}};
}
