#pragma once

#include "mesh/ZorIPolyMesh.h"
#include "mesh/ZorTessPolyMeshVertexAttribute.h"
#include "mesh/ZorTessSettings.h"

class ZorBody;
class ZorSoftwareConfiguration;
class ZorTopOperator;
struct SkinMemory;

// One conforming mesh for all faces of a body: a vertex on an edge is one vertex for all faces around it, and every edge inside
// the skin has exactly two triangles. Corners run counter-clockwise seen from outside the matter; the oriented normals of the
// body's shells point to the other side. Vertices come first, then the points along edges, then those inside faces, each in the
// body's order; triangles follow the order of the faces. The same body and settings give the same mesh, on any number of threads.
class ZorPlatformAPI ZorTessPolyMeshTessellator {
 public:
  // Replaces what the mesh and the layer (or null) held. 0 when done; a body without faces gives an empty mesh. A face can't be
  // meshed when its border is open or crosses itself, or when the settings ask for tens of millions of points on it: 2 when such
  // faces are missing, which the layer tells, and 1 with an empty mesh when there is nothing else. The mode, 1 or 6, makes no
  // difference.
  static int Compute(const ZorBody* iBody, const ZorTessSettings& iSettings, int iMode, ZorIPolyMesh* ioMesh,
                     ZorTessPolyMeshVertexAttributeLayer* ioLayer, ZorSoftwareConfiguration* iConfiguration = nullptr,
                     const char* iCaller = "");
  // The same for bodies that come one after the other: shapes that one before had aren't meshed again. All have the same
  // settings.
  static int Compute(const ZorBody* iBody, const ZorTessSettings& iSettings, ZorIPolyMesh* ioMesh,
                     ZorTessPolyMeshVertexAttributeLayer* ioLayer, SkinMemory* ioMemory);
};

// Tells that an operator had to do without these faces: in the trace, and as a warning with a body of them, which stays in their
// factory.
ZorPlatformAPI void ZorWarnOfMissingFaces(std::span<ZorFace* const> iFaces, ZorTopOperator& ioOperator);
