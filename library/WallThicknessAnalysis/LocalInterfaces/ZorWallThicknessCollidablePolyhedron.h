#pragma once

#include <memory>

#include "ZorWallThicknessPolyhedralFace.h"
#include "ZorWallThicknessPolyhedron.h"
#include "mesh/ZorPolyMeshTree.h"

// What was found on the other side of a point.
struct ZorWallThicknessMeasure {
  double Thickness = ZorNoThickness;
  int Wall = -1;  // the face there, by its place in the body's table
};

// What was found at a point close by, which makes the next search shorter: most radii change little, and in a solid ball all
// points have the same sphere, which each would otherwise have to compare with all walls.
struct ZorWallThicknessNeighbour {
  double Radius = 0;         // none yet
  ZorMathPoint EmptyCentre;  // of a sphere that no wall enters
  double EmptyRadius = 0;
};

// The faces of a volume as walls that spheres and rays meet. Their triangles lie up to the sag away from the faces, which close
// to a point of the same face would pass for a thin wall. So a curved patch stands behind each triangle: it keeps to the normals
// of the face at its corners, and along an edge to those of both faces. Patches are what is measured. Several threads may ask.
class ZorWallThicknessCollidablePolyhedron {
 public:
  // The mesh of the whole body with its layer, as coarse as the sag allows.
  ZorWallThicknessCollidablePolyhedron(const ZorWallThicknessVolume& iVolume, const ZorIPolyMesh& iMesh,
                                       const ZorTessPolyMeshVertexAttributeLayer& iLayer, double iSag);

  // The diameter of the largest sphere in the matter that touches the face at this point, with the normal into the matter there.
  ZorWallThicknessMeasure FitSphere(const ZorMathPoint& iPoint, const ZorMathDirection& iNormal,
                                    ZorWallThicknessNeighbour& ioNeighbour) const;
  // The way along the normal to where it leaves the matter. For a point on the border of its skin the second vector leads into
  // the skin.
  ZorWallThicknessMeasure CastRay(const ZorMathPoint& iPoint, const ZorMathDirection& iNormal,
                                  const ZorMathVector& iWayInside) const;

 private:
  // A side bulges by its offset times the weights of its ends. All zero: flat.
  struct Patch {
    ZorMathVector Bulge[3];
    ZorMathDirection Inwards;
    double BesideFrom = 2;  // cosine of the angle to a normal within which the whole patch goes on beside the point
    int Face = -1;
    bool IsFlat = true;
  };
  // A point of a patch seen from another one, with the ways in which it moves with the second and the third weight.
  struct PatchPoint {
    ZorMathVector Place, AlongU, AlongV;
    ZorMathDirection GetInwardNormal() const { return AlongV ^ AlongU; }
  };

  void BendPatches(const ZorWallThicknessVolume& iVolume, const ZorTessPolyMeshVertexAttributeLayer& iLayer);
  PatchPoint Evaluate(int iTriangle, const ZorMathPoint& iFrom, double iU, double iV) const;
  PatchPoint EvaluateBehind(int iTriangle, const ZorMathPoint& iFrom, const ZorMathPoint& iOnTriangle) const;
  double Approach(int iTriangle, const PatchPoint& iFrom, const ZorMathVector& iWay, double& ioU, double& ioV) const;
  PatchPoint TouchPatch(const ZorMathPoint& iPoint, const ZorMathVector& iNormal, ZorPolySphereContact& ioContact) const;
  double MeetWall(const ZorMathPoint& iPoint, const ZorMathVector& iNormal, double iBest, ZorPolySphereContact& ioContact) const;
  bool IsAlong(int iTriangle, const ZorMathVector& iDirection) const;
  double HitPatch(const ZorMathPoint& iFrom, const ZorMathVector& iDirection, const ZorPolyHit& iHit) const;
  ZorWallThicknessMeasure FindExit(const ZorMathPoint& iFrom, const ZorMathDirection& iNormal) const;

  ZorHandle<ZorIPolyMesh> _Mesh;
  std::vector<Patch> _Patches;  // of each triangle
  std::unique_ptr<ZorPolyMeshTree> _Tree;
  double _Sag, _Margin = 0;  // how far patches reach beyond their triangles into the matter
};
