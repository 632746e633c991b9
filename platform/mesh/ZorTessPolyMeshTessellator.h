#pragma once

#include "mesh/ZorIPolyMesh.h"
#include "mesh/ZorTessPolyMeshVertexAttribute.h"
#include "mesh/ZorTessSettings.h"

class ZorBody;
class ZorSoftwareConfiguration;

// One conforming mesh for all faces of a body: a vertex on an edge is one vertex for all faces around it, and every edge inside
// the skin has exactly two triangles. Corners run counter-clockwise seen from outside the matter; the oriented normals of the
// body's shells point to the other side. Vertices come first, then the points along edges, then those inside faces, each in the
// body's order; triangles follow the order of the faces. The same body and settings give the same mesh, on any number of threads.
class ZorPlatformAPI ZorTessPolyMeshTessellator {
 public:
  // Replaces what the mesh and the layer (or null) held. 0 when done; a body without faces gives an empty mesh. 1 when a face
  // can't be meshed, because its border is open or the settings ask for tens of millions of points on it; the mesh is then empty.
  // The mode, 1 or 6, makes no difference.
  static int Compute(const ZorBody* iBody, const ZorTessSettings& iSettings, int iMode, ZorIPolyMesh* ioMesh,
                     ZorTessPolyMeshVertexAttributeLayer* ioLayer, ZorSoftwareConfiguration* iConfiguration = nullptr,
                     const char* iCaller = "");
};
