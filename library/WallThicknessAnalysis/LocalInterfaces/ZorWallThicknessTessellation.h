#pragma once

#include "ZorWallThicknessVolume.h"
#include "mesh/ZorIPolyMesh.h"
#include "mesh/ZorTessPolyMeshVertexAttribute.h"

// What both meshes of a volume read out of a tessellation of its body.

// Calls iCall(triangle, face) for each triangle of the volume's faces, running counter-clockwise seen from outside of this
// volume: a face between two volumes is meshed as the first one sees it.
template <class Call>
void ZorForEachWallTriangle(const ZorWallThicknessVolume& iVolume, const ZorIPolyMesh& iMesh,
                            const ZorTessPolyMeshVertexAttributeLayer& iLayer, const Call& iCall) {
  const ZorFace* lastFace = nullptr;
  int face = -1;
  bool isTurned = false;
  for (int number = 1; number <= iMesh.GetLargestTriangle(); ++number) {
    if (!iMesh.IsTriangle(number)) continue;
    if (iLayer.GetFace(number) != lastFace) {
      lastFace = iLayer.GetFace(number);
      face = iVolume.GetTable().IndexOf(lastFace);
      if (face >= 0 && !iVolume.GetSide(face)) face = -1;
      if (face >= 0) {
        const auto shells = iVolume.GetTable().ShellsOf(face);
        const short meshed = shells.empty() ? short{1} : shells.front()->GetOrientation(lastFace);
        isTurned = (meshed > 0) != (iVolume.GetSide(face) > 0);
      }
    }
    if (face < 0) continue;
    ZorPolyTriangle triangle{
        {iMesh.GetTriangle(number).Vertex[0], iMesh.GetTriangle(number).Vertex[1], iMesh.GetTriangle(number).Vertex[2]}, {}};
    if (isTurned) std::swap(triangle.Vertex[1], triangle.Vertex[2]);
    iCall(triangle, face);
  }
}

// Of one face at a vertex, into the matter; zero when the vertex isn't on it.
inline ZorMathVector ZorGetWallNormal(const ZorWallThicknessVolume& iVolume, const ZorTessPolyMeshVertexAttribute& iContexts,
                                      int iFace) {
  const ZorFace* const face = iVolume.GetTable().Faces()[static_cast<std::size_t>(iFace)];
  for (const ZorTessPolyMeshVertexUV& context : iContexts.GetUVContexts())
    if (context.GetFace() == face) return context.EvalNormal() * static_cast<double>(iVolume.GetSide(iFace));
  return {};
}

// Triangles don't turn further than this from the normals at their corners, but at the tip of a cone, where there is no normal.
inline bool ZorIsNormalUseful(const ZorMathVector& iNormal, const ZorMathVector& iOfTriangle) {
  constexpr double LeastAgreement = 0.8;
  return iNormal * iOfTriangle >= LeastAgreement;
}
