/*
 * Finds the triangle nearest to a point in one of two ways: through a tree built beforehand, or by
 * testing one triangle after another from an iterator. Both report failure without an input they
 * need.
 */
#include "mesh/ZorPolyPointMeshDistance.h"

ZorPolyPointMeshDistanceAccelerator* ZorPolyPointMeshDistanceAccelerator::New(ZorIPolyMesh* iMesh,
                                                                              ZorIPolyMeshTriangleIterator*) {
  return iMesh ? new ZorPolyPointMeshDistanceAccelerator(*iMesh) : nullptr;
}

HRESULT ZorPolyPointMeshDistance::Run(const ZorMathPoint& iPoint, const ZorPolyPointMeshDistanceAccelerator* iAccelerator,
                                      ZorPolyFoot& oFoot) const {
  return iAccelerator && iAccelerator->GetTree().FindClosest(iPoint, ZordoubleMax, oFoot) ? S_OK : E_FAIL;
}

HRESULT ZorPolyPointMeshDistance::Run(const ZorMathPoint& iPoint, const ZorIPolyMesh* iMesh,
                                      ZorIPolyMeshTriangleIterator* ioTriangles, ZorPolyFoot& oFoot) const {
  if (!iMesh || !ioTriangles) return E_FAIL;
  ZorPolyFoot best;
  for (ioTriangles->Begin(); !ioTriangles->IsDone(); ioTriangles->Next()) {
    const auto [a, b, c] = iMesh->GetTriangle(ioTriangles->GetCurrent()).Vertex;
    ZorPolyTriangleFoot foot;
    // Degenerate triangles are passed over and don't end the search.
    if (_Test.Run(iPoint, iMesh->GetPoint(a), iMesh->GetPoint(b), iMesh->GetPoint(c), foot) != S_OK) continue;
    // Only a strictly smaller distance replaces the best, so of equals the first one visited
    // stays.
    if (best.Triangle && foot.SquareDistance >= best.SquareDistance) continue;
    static_cast<ZorPolyTriangleFoot&>(best) = foot;
    best.Triangle = ioTriangles->GetCurrent();
  }
  if (!best.Triangle) return E_FAIL;
  // Written only now, so that a failed search leaves the caller's result alone.
  oFoot = best;
  return S_OK;
}
