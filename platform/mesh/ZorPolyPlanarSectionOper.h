#pragma once

#include <memory>

#include "math/ZorMathPlane.h"
#include "mesh/ZorIPolyMesh.h"

// Sections of one mesh by many planes.
//
// A plane through vertices of the mesh really passes them: what lies within the tolerance of the plane counts as on it, and the
// vertex itself is the section's point. Triangles in the plane give their outline alone.
class ZorPlatformAPI ZorPolyPlanarSectionOper {
 public:
  struct Point {
    ZorMathPoint Position;
    int Vertex = 0;  // of the mesh; 0 inside an edge
  };
  struct Wire {
    std::vector<Point> Points;  // in order; a closed one doesn't repeat the first
    bool IsClosed = false;
  };
  // The normal is that of all the planes; it makes each section quick to find.
  ZorPolyPlanarSectionOper(ZorIPolyMesh* iMesh, const ZorMathDirection& iNormal, double iTolerance);
  ~ZorPolyPlanarSectionOper();
  // Through that point. Single points where the plane only touches the mesh are wires of one point.
  std::vector<Wire> Run(const ZorMathPoint& iOrigin) const;

 private:
  struct Data;
  std::unique_ptr<Data> _Data;
};
