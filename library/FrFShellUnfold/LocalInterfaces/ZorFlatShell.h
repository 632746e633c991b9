#pragma once

#include <array>
#include <optional>
#include <vector>

#include "ZorConstraintManager.h"
#include "flatten/ZorSkinFit.h"

// The flat shell of a skin: its faces, edges and vertices in the same order, with flat geometry. Faces keep their parameters.
struct ZorFlatShell {
  ZorTemporary<ZorBody> Body;
  std::vector<std::pair<ZorCell*, ZorCell*>> Images;  // of all cells: vertices, edges, faces
  // What keeps the skin from having one: edges whose faces lie farther apart than the tolerance, or faces without a surface.
  ZorListPtrZorCell Failed, Missing;
};

// Fits faces to the places that the flattener gives to the mesh's vertices, in a plane from above which its triangles run
// counter-clockwise. All that it is made from must outlive it.
class ZorFlatFit {
 public:
  // Without constraints (null) nothing is exactly where it was put.
  ZorFlatFit(const ZorBody* iSkin, const ZorSkinMesh& iMesh, ZorFlattener& ioFlattener, const ZorMathPlane& iPlane,
             const ZorConstraintManager* iConstraints);
  void MeetClosely();  // along edges: to a tenth of the resolution where the faces can
  ZorFlatShell CreateShell(double iTolerance);
  // How many triangles turn over somewhere on the faces of the shell, whose normal is given. The next shell follows the mesh more
  // closely there, and on the twisted faces.
  int Improve(const ZorFlatShell& iShell, const ZorMathVector& iNormal, const ZorListPtrZorFace& iTwisted);

 private:
  using Corners = std::array<ZorSurParam, 3>;  // of a triangle on its face
  void Hold(std::size_t iTriangle, double iWeight);
  const ZorBody* _Skin;
  const ZorSkinMesh& _Mesh;
  ZorFlattener& _Flattener;
  ZorMathPlane _Plane;
  ZorSkinFit _Fit;
  std::vector<std::optional<Corners>> _Corners;  // none where the middle between them is no place of the triangle
  std::vector<double> _Weights;
};

// Faces of a flat shell that turn over somewhere within their border, or as far as their parameters go. The normal is that of the
// shell.
ZorListPtrZorFace ZorFindTwistedFaces(const ZorBody* iShell, const ZorMathVector& iNormal, bool iIsWithinBorder);
// Whether the flat mesh covers itself, by more than a strip as wide as the tolerance.
bool ZorOverlaps(const ZorSkinMesh& iMesh, ZorFlattener& ioFlattener, double iTolerance);
