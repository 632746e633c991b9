#pragma once

#include "topology/ZorBody.h"
#include "topology/ZorTopData.h"

// Questions about the neighbourhood of a cell in a body. They read the body's table; inner code that asks often walks it
// directly. An edge that a face has on both sides counts as two faces, so that one face always means a free border.
class ZorPlatformAPI ZorTopTools {
 public:
  // The first shell that holds the face, or a face round the edge or vertex. Orientation of the face there: 1 or -1; 2 when it
  // has both or the cell is no face, 0 without a shell.
  static ZorShell* GetShell(const ZorBody* iBody, const ZorCell* iCell, short* oOrientation = nullptr);
  static ZorShell* GetShell(const ZorBody* iBody, const ZorCell* iCell, int iDimension);  // dimension 2; null for any other
  // How many faces of the shell (null: of the body) meet at the edge. At most `iMax` of them are listed, 0 lists all.
  static int GetBnddFacesOnShell(const ZorEdge* iEdge, const ZorShell* iShell, const ZorBody* iBody, ZorListPtr<ZorFace>& oFaces,
                                 int iMax = 0);
  static ZorListPtr<ZorFace> GetBorderedFaces(const ZorCell* iCell, const ZorBody* iBody);  // round an edge or vertex, each once
  static ZorListPtr<ZorEdge> GetAllEdges(const ZorFace* iFace);
  static void Get2DExactBoundingBox(const ZorFace* iFace, ZorSurLimits& oLimits);
};

// Codes of continuity: 1 a corner, 2 smooth within the angular resolution, 0 can't be told.
class ZorPlatformAPI TopologicalBasic {
 public:
  static void GetBnddFaces(const ZorEdge* iEdge, const ZorBody* iBody, ZorListPtr<ZorFace>& oFaces);
  // The cells of the next dimension that it bounds: edges of a vertex, faces of an edge.
  static void GetBnddCells(const ZorCell* iCell, const ZorBody* iBody, ZorListPtr<ZorCell>& oCells);
  // The point of a vertex on an edge or face, the curve of an edge on a face. Null when it has none there.
  static ZorGeometry* GetGeometryOn(const ZorCell* iCell, const ZorCell* iSupport,
                                    ZorSoftwareConfiguration* iConfiguration = nullptr);

  // All along the edge, see ZorEdge::GetSharpness. `oConvexity` may be null.
  static void GetGlobalSharpness(ZorSoftwareConfiguration* iConfiguration, const ZorEdge* iEdge, const ZorFace* iFirst,
                                 const ZorFace* iSecond, ZorTopSharpness& oSharpness, short* oConvexity, const ZorShell* iShell);
  // 2 when one edge goes on where the other one ends.
  static int CheckTangencyContinuity(const ZorEdge* iFirst, const ZorEdge* iSecond, const ZorVertex* iVertex);
  // 2 when the faces have one normal at the vertex; up to its sign unless one shell holds both.
  static int CheckNormalContinuity(ZorSoftwareConfiguration* iConfiguration, const ZorFace* iFirst, const ZorFace* iSecond,
                                   const ZorVertex* iVertex);
};
