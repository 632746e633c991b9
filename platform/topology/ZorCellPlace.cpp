/*
 * Makes a point on the surface of a face, on the edge curve of an edge, or at the bare coordinates
 * otherwise.
 */
#include "topology/ZorCellPlace.h"

#include "topology/ZorCell.h"

ZorPoint* ZorPlaceOnCell::CreatePoint(ZorGeoFactory* iFactory) const {
  if (const auto* face = dynamic_cast<const ZorFace*>(Cell)) return iFactory->CreatePoint(face->GetSurface(), SurfaceParam);
  if (const auto* edge = dynamic_cast<const ZorEdge*>(Cell)) return iFactory->CreatePoint(edge->GetEdgeCurve(), CurveParam);
  return iFactory->CreatePoint(Point);
}
