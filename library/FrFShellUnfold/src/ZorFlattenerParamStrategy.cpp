/*
 * Hands the mesh's arrays to the operator, then adds the normals of the triangle corners.
 */
#include "ZorFlattenerParamStrategy.h"

ZorFlattenerParamStrategy::ZorFlattenerParamStrategy(const ZorSkinMesh& iMesh)
    : _Operator(iMesh.GetTriangles().data(), nullptr, iMesh.GetPositions().data(), iMesh.GetNumberOfTriangles(),
                iMesh.GetNumberOfVertices(), -1) {
  _Operator.SetCornerNormals(iMesh.GetNormals().data());
}
