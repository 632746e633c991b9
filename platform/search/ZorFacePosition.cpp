/*
 * Tells where parameters and vertices lie in faces, mostly by asking the ZorFaceSearch that is
 * kept for each face. The exit of a straight way is found by cutting it at rough border crossings
 * and then halving with exact position tests. The search for a vertex tries the links of each face
 * before its geometry and stops at the first face that fits.
 */
#include "search/ZorFacePosition.h"

#include <cmath>
#include <numeric>

#include "search/ZorFaceSearch.h"

ZorFacePosition ZorFindPosition(const ZorFace* iFace, const ZorSurParam& iParam, const double* iTolerance) {
  return ZorFaceSearch::Of(iFace)->FindPosition(iParam, iTolerance ? *iTolerance : iFace->GetFactory()->GetResolution());
}

// A parameter already within the limits comes back untouched, without the rounding of a
// conversion.
ZorSurParam ZorTurnIntoFace(const ZorFace* iFace, const ZorSurParam& iParam) {
  return iFace->GetLimits()->IsContaining(iParam) ? iParam : ZorFaceSearch::Of(iFace)->TurnIntoFace(iParam);
}

double ZorFindExit(const ZorFace* iFace, const ZorSurParam& iFrom, const ZorSurParam& iTo) {
  const std::shared_ptr<ZorFaceSearch> search = ZorFaceSearch::Of(iFace);
  const auto isOutside = [&](double ratio) {
    return search->FindPosition({std::lerp(iFrom.U, iTo.U, ratio), std::lerp(iFrom.V, iTo.V, ratio)}, 0).Side > 0;
  };
  // The crossings are near enough to tell the stretches apart. The first one outside is then closed in on.
  std::vector<double> crossings = search->FindCrossings(iFrom, iTo);
  // The end closes the last stretch. With a crossing at 0.4 the middles 0.2 and 0.7 are tested; if
  // only 0.7 is outside, halving between them ends near 0.4.
  crossings.push_back(1);
  double inside = 0, outside = 1, last = 0;
  bool isFound = false;
  for (const double crossing : crossings) {
    const double middle = std::midpoint(last, crossing);
    isFound = isOutside(middle);
    if (isFound) outside = middle;
    if (isFound) break;
    inside = middle;
    last = crossing;
  }
  // No middle was outside, but the end itself may be; then the halving runs from the last inside
  // middle to 1.
  if (!isFound && !isOutside(1)) return 1;
  while (outside - inside > 1e-15) {
    const double middle = std::midpoint(inside, outside);
    // No number lies between the two any more, so halving would never end.
    if (middle <= inside || middle >= outside) break;
    (isOutside(middle) ? outside : inside) = middle;
  }
  return inside;
}

int ZorFindFaceOfPoint(const ZorListPtr<ZorFace>& iFaces, const ZorVertex* iVertex, ZorSurParam& oParam, ZorEdge*& oBorder,
                       ZorCrvParam& oBorderParam, const double* iTolerance) {
  // When no face is found, only oBorder is reset; oParam and oBorderParam keep what the caller put
  // there.
  oBorder = nullptr;
  if (!iVertex || !iVertex->GetPoint()) return 0;
  const ZorMathPoint& point = iVertex->GetMathPoint();
  for (int i = 1; i <= iFaces.Size(); i++) {
    const ZorFace* face = iFaces[i];
    if (!face) continue;
    for (ZorCell* cell : face->GetBoundary(1)) {  // a vertex of the face itself, wherever the tolerances have put it
      auto* edge = static_cast<ZorEdge*>(cell);
      if (edge->GetStartVertex() != iVertex && edge->GetEndVertex() != iVertex) continue;
      oBorder = edge;
      oBorderParam = edge->GetParam(iVertex);
      oParam = ZorEvalOnFace(edge, oBorderParam, face);
      return i;
    }
    const double tolerance = iTolerance ? *iTolerance : face->GetFactory()->GetResolution();
    // The box rules out most faces before the costlier search on the surface.
    if (!face->GetBoundingBox().IsContaining(point, tolerance)) continue;
    const ZorFaceFoot place = ZorFaceSearch::Of(face)->FindNearest(point, tolerance);
    if (place.Distance > tolerance) continue;
    oParam = place.Param;
    // Beside an edge by less than the tolerance is on it.
    const ZorFacePosition position = ZorFindPosition(face, place.Param, &tolerance);
    // Null when the vertex lies inside the face; oBorderParam then means nothing.
    oBorder = position.Edge;
    oBorderParam = position.Param;
    return i;
  }
  return 0;
}

void ZorSearchPointOnFaces(ZorGeoFactory*, ZorTopData*, const ZorListPtr<ZorFace>& iFaces, const ZorVertex* iVertex,
                           ZorSurParam& oParam, int& oRank, ZorCrvParam& oBorderParam, ZorEdge*& oBorder,
                           const double* iTolerance) {
  oRank = ZorFindFaceOfPoint(iFaces, iVertex, oParam, oBorder, oBorderParam, iTolerance);
}
