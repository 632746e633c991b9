/*
 * Finds the piece of a mesh nearest to a point by visiting its tree together with a tree of one
 * box around the point, tightening the bound with each nearer piece.
 */
#include "ZorDistanceMeshTriangleSearch.h"

ZorDistanceMeshTriangleSearch::Foot ZorDistanceMeshTriangleSearch::FindClosestTriangle(const ZorMathPoint& iPoint,
                                                                                       double iBound) const {
  ZorMathBox box;
  box.AddInside(iPoint);
  const ZorDistancePlacement here;
  ZorDistanceBound bound;
  bound.SetLength(iBound);
  const ZorDistanceFacet point{{iPoint, {}, {}}, 1};
  Foot nearest;
  nearest.Distance = iBound;
  ZorVisitNearPairs(_Mesh.GetTree(), ZorDistanceTree({&box, 1}), here, bound, [&](int piece, int) {
    const ZorFacetGap gap = ZorMeasureFacets(_Mesh.GetFacet(_Mesh.GetPiece(piece)), point);
    const double distance = std::sqrt(gap.SquareDistance);
    // An equal distance changes nothing, so a piece exactly at iBound isn't reported.
    if (distance >= nearest.Distance) return;
    nearest = {piece, distance, gap.Points[0]};
    bound.SetLength(distance);
  });
  return nearest;
}
