#pragma once

#include "ZorDistanceCellTess.h"

// What of a cell's mesh lies next to a point.
class ZorDistanceMeshTriangleSearch {
 public:
  struct Foot {
    int Piece = -1;  // none nearer than the bound
    double Distance = ZorMathInfinite;
    ZorMathPoint Point;
  };
  explicit ZorDistanceMeshTriangleSearch(const ZorDistanceCellTess& iMesh) : _Mesh(iMesh) {}
  Foot FindClosestTriangle(const ZorMathPoint& iPoint, double iBound) const;

 private:
  const ZorDistanceCellTess& _Mesh;
};
