/*
 * Tells where a parameter lies with respect to a face, and which face of a list carries a vertex.
 * The search takes the faces in their order and answers the number of the first that fits, counted
 * from 1, or 0. On each face it looks for the vertex in the boundary before it measures distances.
 */
#include "operators/ZorFacePosition.h"

#include "operators/ZorFaceSearch.h"

ZorFacePosition ZorFindPosition(const ZorFace* iFace, const ZorSurParam& iParam, const double* iTolerance) {
  return ZorFaceSearch::Of(iFace)->FindPosition(iParam, iTolerance ? *iTolerance : iFace->GetFactory()->GetResolution());
}

int ZorFindFaceOfPoint(const ZorListPtr<ZorFace>& iFaces, const ZorVertex* iVertex, ZorSurParam& oParam, ZorEdge*& oBorder,
                       ZorCrvParam& oBorderParam, const double* iTolerance) {
  // Stays null when the vertex lies inside a face or on none.
  oBorder = nullptr;
  if (!iVertex || !iVertex->GetPoint()) return 0;
  const ZorMathPoint& point = iVertex->GetMathPoint();
  for (int i = 1; i <= iFaces.Size(); i++) {
    const ZorFace* face = iFaces[i];
    // An empty entry is passed over but still counts in the answered number.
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
    // The box spares the costlier search on faces that are clearly too far away.
    if (!face->GetBoundingBox().IsContaining(point, tolerance)) continue;
    const ZorFacePlace place = ZorFaceSearch::Of(face)->FindNearest(point, tolerance);
    if (place.Distance > tolerance) continue;
    oParam = place.Param;
    // Beside an edge by less than the tolerance is on it.
    const ZorFacePosition position = ZorFindPosition(face, place.Param, &tolerance);
    oBorder = position.Edge;
    oBorderParam = position.Param;
    return i;
  }
  return 0;
}

void ZorSearchPointOnFaces(ZorGeoFactory*, ZorTopData*, const ZorListPtr<ZorFace>& iFaces, const ZorVertex* iVertex,
                           ZorSurParam& oParam, int& oRank, ZorCrvParam& oBorderParam, ZorEdge*& oBorder,
                           const double* iTolerance) {
  // A rank of 0 means that no face was found; the surface parameter is then left unset.
  oRank = ZorFindFaceOfPoint(iFaces, iVertex, oParam, oBorder, oBorderParam, iTolerance);
}
