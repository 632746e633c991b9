#include "ZorGeometricSupport.h"

#include <algorithm>

#include "operators/ZorBodySearch.h"

void ZorGeometricSupport::TakeFace(ZorFace* iFace, const ZorSurParam& iParam) {
  *this = {};
  Cell = Face = iFace;
  Surface = iFace->GetSurface();
  SurParam = iParam;
}

void ZorGeometricSupport::TakeEdge(ZorEdge* iEdge, const ZorCrvParam& iParam) {
  ZorPCurve* const curve = iEdge->GetPCurve(Face);
  if (!curve) return;
  Edge = iEdge;
  PCurve = curve;
  CrvParam = iEdge->GetEdgeCurve()->Convert(iParam, curve);
}

ZorGeometricSupport ZorGeometricSupport::FindGeometricSupportFromPoint(const ZorBody* iBody, const ZorMathPoint& iPoint,
                                                                       const ZorMathVector* iDirection,
                                                                       const ZorMathPoint* iNear) {
  ZorGeometricSupport support;
  const std::vector<ZorBodyPlace> feet = ZorFindFeetOnBody(iBody, iPoint, iDirection);
  const ZorMathPoint& near = iNear ? *iNear : iPoint;
  const auto foot = std::ranges::min_element(feet, {}, [&](const ZorBodyPlace& place) { return place.Point.DistanceTo(near); });
  auto* const face = foot != feet.end() ? dynamic_cast<ZorFace*>(foot->Carrier) : nullptr;
  if (!face) return support;
  support.TakeFace(face, foot->SurfaceParam);
  support.Point = foot->Point;
  const ZorFacePosition position = ZorFindPosition(face, foot->SurfaceParam);
  if (position.Edge) support.TakeEdge(position.Edge, position.Param);
  return support;
}

ZorGeometricSupport ZorGeometricSupport::FindMinDistGeometricSupportFromPoint(const ZorBody* iBody, const ZorMathPoint& iPoint) {
  ZorGeometricSupport support;
  constexpr double Farthest = 10000;
  const ZorBodyPlace place = ZorFindNearestOnBody(iBody, iPoint, Farthest);
  auto* const face = dynamic_cast<ZorFace*>(place.Carrier);
  support.Cell = place.Cell;
  if (!face) return support;
  support.TakeFace(face, place.SurfaceParam);
  support.Point = place.Point;
  if (auto* const edge = dynamic_cast<ZorEdge*>(place.Cell)) {
    support.TakeEdge(edge, place.CurveParam);
    support.Cell = edge;
  }
  return support;
}
