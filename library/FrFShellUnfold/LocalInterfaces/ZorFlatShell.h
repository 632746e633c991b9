#pragma once

#include <vector>

#include "ZorConstraintManager.h"

// The flat shell of a skin: its faces, edges and vertices in the same order, with flat geometry. Faces keep their parameters.
struct ZorFlatShell {
  ZorTemporary<ZorBody> Body;
  std::vector<std::pair<ZorCell*, ZorCell*>> Images;  // of all cells: vertices, edges, faces
  ZorListPtrZorEdge Failed;  // edges of the skin whose faces lie farther apart than the tolerance; there is no body then
};
// By the places that the flattener gives to the mesh's vertices, in a plane from above which its triangles run counter-clockwise.
// Without constraints (null) nothing is exactly where it was put. Triangles with a weight hold the faces by their middles too.
ZorFlatShell ZorBuildFlatShell(const ZorBody* iSkin, const ZorSkinMesh& iMesh, ZorFlattener& ioFlattener,
                               const ZorMathPlane& iPlane, const ZorConstraintManager* iConstraints, double iTolerance,
                               const std::vector<double>& iWeights, bool iHasFinerGrids);
// How many triangles turn over somewhere on the faces of the shell. Raises their weights, and gives one to all others of such a
// face. The normal is that of the shell.
int ZorWeighTurnedTriangles(const ZorSkinMesh& iMesh, const ZorFlatShell& iShell, const ZorMathVector& iNormal,
                            std::vector<double>& ioWeights);

// Faces of a flat shell that turn over somewhere within their border. The normal is that of the shell.
ZorListPtrZorFace ZorFindTwistedFaces(const ZorBody* iShell, const ZorMathVector& iNormal);
// Whether the border of the flat mesh crosses itself: the skin then covers itself when it is flat.
bool ZorOverlaps(const ZorSkinMesh& iMesh, ZorFlattener& ioFlattener);
