#pragma once

#include "ZorWallThicknessVolume.h"
#include "mesh/ZorPolyMeshTree.h"

class ZorTessPolyMeshVertexAttributeLayer;

// The faces of a volume as curved triangles. Flat ones lie up to the sag away from the faces, which close to a point of the same
// face passes for a thin wall. These have their corners and the middles of their sides on the face, bend evenly in between, and
// stay within the tolerance. An infinite one leaves the triangles of the mesh as they are: others may have
// gaps between them. Places on a triangle are the weights u and v of its second and third corner.
class ZorWallThicknessPatches {
 public:
  // The mesh of the whole body with its layer.
  ZorWallThicknessPatches(const ZorWallThicknessVolume& iVolume, const ZorIPolyMesh& iMesh,
                          const ZorTessPolyMeshVertexAttributeLayer& iLayer, double iTolerance);

  const ZorIPolyMesh& GetMesh() const { return *_Mesh; }
  int GetFace(int iTriangle) const { return At(iTriangle).Face; }  // by its place in the body's table
  bool IsFlat(int iTriangle) const { return At(iTriangle).IsFlat; }
  const ZorMathDirection& GetNormal(int iTriangle) const {
    return At(iTriangle).Normal;
  }                                                                   // of the flat triangle, into the matter
  double GetBend(int iTriangle) const { return At(iTriangle).Bend; }  // largest angle between that and the face's own normals
  double GetReach() const { return _Reach; }  // how far any of them lies further in the matter than if flat

  // A point seen from another one, and how it moves with u and v.
  struct Point {
    ZorMathVector Place, AlongU, AlongV;
    ZorMathDirection GetNormal() const { return AlongV ^ AlongU; }  // into the matter
  };
  Point Evaluate(int iTriangle, const ZorMathPoint& iFrom, double iU, double iV) const;
  // Behind a point of the flat triangle.
  Point EvaluateBehind(int iTriangle, const ZorMathPoint& iFrom, const ZorMathPoint& iOnTriangle) const;

  // Moves u and v towards the point that is nearest to the other end of the vector. Answers how far.
  double Approach(int iTriangle, const Point& iFrom, const ZorMathVector& iWay, double& ioU, double& ioV) const;
  // The parameter of the ray's hit, from that of its hit of the flat triangle.
  double Hit(const ZorMathPoint& iOrigin, const ZorMathVector& iDirection, const ZorPolyHit& iFlatHit) const;
  bool MayRunAlong(int iTriangle, const ZorMathVector& iDirection) const;  // the direction is parallel to all of it

 private:
  struct Patch {
    ZorMathVector Bulge[3];  // of each side: how far its middle leaves the chord, times four
    ZorMathDirection Normal;
    double Bend = 0;
    int Face = -1;
    bool IsFlat = true;
  };
  class Builder;
  const Patch& At(int iTriangle) const { return _Patches[static_cast<std::size_t>(iTriangle)]; }

  ZorHandle<ZorIPolyMesh> _Mesh;
  std::vector<Patch> _Patches;
  double _Reach = 0;
};
