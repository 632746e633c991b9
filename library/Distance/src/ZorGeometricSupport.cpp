/*
 * Turns a point near a body into a support: a face with its surface parameter and, where the point
 * lies on a border, the edge with its curve on that face. The searches return places on the body,
 * from which one is chosen and put in through TakeFace and then TakeEdge. This order is needed
 * because TakeFace clears the whole support and TakeEdge reads the face. If no face is found, the
 * support has none, which callers must expect.
 */
#include "ZorGeometricSupport.h"

#include <algorithm>

#include "search/ZorBodySearch.h"

void ZorGeometricSupport::TakeFace(ZorFace* iFace, const ZorSurParam& iParam) {
  *this = {};
  Cell = Face = iFace;
  Surface = iFace->GetSurface();
  SurParam = iParam;
}

void ZorGeometricSupport::TakeEdge(ZorEdge* iEdge, const ZorCrvParam& iParam) {
  ZorPCurve* const curve = iEdge->GetPCurve(Face);
  // An edge without a curve on this face leaves the support as a pure face support.
  if (!curve) return;
  Edge = iEdge;
  PCurve = curve;
  CrvParam = iEdge->GetEdgeCurve()->Convert(iParam, curve);
}

static ZorGeometricSupport TakeFootNearTo(const std::vector<ZorBodyPlace>& iFeet, const ZorMathPoint& iNear) {
  ZorGeometricSupport support;
  const auto foot = std::ranges::min_element(iFeet, {}, [&](const ZorBodyPlace& place) { return place.Point.DistanceTo(iNear); });
  // No feet at all, or a carrier that is not a face, yields an empty support.
  auto* const face = foot != iFeet.end() ? dynamic_cast<ZorFace*>(foot->Carrier) : nullptr;
  if (!face) return support;
  support.TakeFace(face, foot->SurfaceParam);
  support.Point = foot->Point;
  const ZorFacePosition position = ZorFindPosition(face, foot->SurfaceParam);
  if (position.Edge) support.TakeEdge(position.Edge, position.Param);
  return support;
}

ZorGeometricSupport ZorGeometricSupport::FindGeometricSupportFromPoint(const ZorBody* iBody, const ZorMathPoint& iPoint) {
  // Mostly the nearest point of all is one: only where it lies on a sharp edge or corner does every face have to be asked.
  const double reach = ZorFindNearestOnBody(iBody, iPoint).Distance + iBody->GetFactory()->GetResolution();
  std::vector<ZorBodyPlace> feet = ZorFindFeetOnBody(iBody, iPoint, nullptr, reach);
  // If no foot lies within the reach, the search is repeated without one.
  if (feet.empty()) feet = ZorFindFeetOnBody(iBody, iPoint, nullptr);
  return TakeFootNearTo(feet, iPoint);
}

ZorGeometricSupport ZorGeometricSupport::FindGeometricSupportFromPoint(const ZorBody* iBody, const ZorMathPoint& iPoint,
                                                                       const ZorMathVector& iDirection,
                                                                       const ZorMathPoint& iNear) {
  return TakeFootNearTo(ZorFindFeetOnBody(iBody, iPoint, &iDirection), iNear);
}

ZorGeometricSupport ZorGeometricSupport::FindMinDistGeometricSupportFromPoint(const ZorBody* iBody, const ZorMathPoint& iPoint) {
  ZorGeometricSupport support;
  constexpr double Farthest = 10000;
  const ZorBodyPlace place = ZorFindNearestOnBody(iBody, iPoint, Farthest);
  auto* const face = dynamic_cast<ZorFace*>(place.Carrier);
  // Set before the test, so that the cell is known even if no face carries the place.
  support.Cell = place.Cell;
  if (!face) return support;
  support.TakeFace(face, place.SurfaceParam);
  support.Point = place.Point;
  if (auto* const edge = dynamic_cast<ZorEdge*>(place.Cell)) {
    support.TakeEdge(edge, place.CurveParam);
    // TakeFace has put the face here and TakeEdge leaves it alone, so the edge is entered again.
    support.Cell = edge;
  }
  return support;
}
