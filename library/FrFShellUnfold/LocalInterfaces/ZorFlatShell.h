#pragma once

#include <vector>

#include "ZorConstraintManager.h"

// The flat shell of a skin: its faces, edges and vertices in the same order, with flat geometry. Faces keep their parameters.
struct ZorFlatShell {
  ZorTemporary<ZorBody> Body;
  std::vector<std::pair<ZorCell*, ZorCell*>> Images;  // of all cells: vertices, edges, faces
  // What keeps the skin from having one: edges whose faces lie farther apart than the tolerance, or faces without a surface.
  ZorListPtrZorCell Failed, Missing;
};
// How the faces follow the mesh.
struct ZorFlatFit {
  std::vector<double> Weights;  // triangles with one hold their faces by their middles too
  bool HasFinerGrids = false;
  bool MeetsClosely = false;  // along edges: to a tenth of the resolution where they can
};
// By the places that the flattener gives to the mesh's vertices, in a plane from above which its triangles run counter-clockwise.
// Without constraints (null) nothing is exactly where it was put.
ZorFlatShell ZorBuildFlatShell(const ZorBody* iSkin, const ZorSkinMesh& iMesh, ZorFlattener& ioFlattener,
                               const ZorMathPlane& iPlane, const ZorConstraintManager* iConstraints, double iTolerance,
                               const ZorFlatFit& iFit);
// How many triangles turn over somewhere on the faces of the shell. Raises their weights, and gives one to all others of such a
// face. The normal is that of the shell.
int ZorWeighTurnedTriangles(const ZorSkinMesh& iMesh, const ZorFlatShell& iShell, const ZorMathVector& iNormal,
                            std::vector<double>& ioWeights);

// Faces of a flat shell that turn over somewhere within their border, or as far as their parameters go. The normal is that of the
// shell.
ZorListPtrZorFace ZorFindTwistedFaces(const ZorBody* iShell, const ZorMathVector& iNormal, bool iIsWithinBorder);
// Whether the border of the flat mesh crosses itself: the skin then covers itself when it is flat.
bool ZorOverlaps(const ZorSkinMesh& iMesh, ZorFlattener& ioFlattener);
