#pragma once

#include "ZorWallThicknessPatches.h"
#include "ZorWallThicknessPolyhedralFace.h"
#include "ZorWallThicknessPolyhedron.h"

// What was found on the other side of a point.
struct ZorWallThicknessMeasure {
  double Thickness = ZorNoThickness;
  int Wall = -1;  // the face there, by its place in the body's table
};

// Spheres touch walls at a flat angle: theirs keep to the faces as exactly as that takes. Those for rays have no gaps.
enum class ZorWallThicknessWallKind { Exact, Closed };

// What was found at a point close by, which makes the next search shorter: most radii change little, and in a solid ball all
// points have the same sphere, which each would otherwise have to compare with all walls.
struct ZorWallThicknessNeighbour {
  double Radius = 0;  // none yet
  struct Sphere {
    ZorMathPoint Centre;
    double Radius;
  };
  std::vector<Sphere> Empty;  // no wall enters them; the last one is the nearest
  // Some of the points that were measured last. In a round wall they lie on the sphere that is looked for.
  static constexpr int MostPoints = 16, PointStride = 4;
  std::vector<const ZorWallThicknessPolyhedron::Vertex*> Points;
  int Measured = 0;
};

// The faces of a volume as walls that spheres and rays meet. The volume must outlive it. Several threads may ask.
class ZorWallThicknessCollidablePolyhedron {
 public:
  // The mesh of the whole body with its layer, as coarse as the sag allows.
  ZorWallThicknessCollidablePolyhedron(const ZorWallThicknessVolume& iVolume, const ZorIPolyMesh& iMesh,
                                       const ZorTessPolyMeshVertexAttributeLayer& iLayer, double iSag,
                                       ZorWallThicknessWallKind iKind)
      : _Volume(iVolume),
        _Patches(iVolume, iMesh, iLayer, iKind == ZorWallThicknessWallKind::Exact ? 0.01 * iSag : ZorMathInfinite),
        _Tree(_Patches.GetMesh()),
        _Sag(iSag) {}

  // The diameter of the largest sphere in the matter that touches the face at the vertex.
  ZorWallThicknessMeasure FitSphere(const ZorWallThicknessPolyhedron::Vertex& iVertex,
                                    ZorWallThicknessNeighbour& ioNeighbour) const;
  // The way along the normal at the vertex to where it leaves the matter.
  ZorWallThicknessMeasure CastRay(const ZorWallThicknessPolyhedron::Vertex& iVertex) const;

 private:
  ZorWallThicknessPatches::Point Touch(const ZorMathPoint& iPoint, const ZorMathVector& iNormal,
                                       ZorPolySphereContact& ioContact) const;
  bool IsOpposite(const ZorWallThicknessPolyhedron::Vertex& iVertex, const ZorMathVector& iPlace, const ZorMathVector& iNormal,
                  int iFace) const;
  double MeetWall(const ZorWallThicknessPolyhedron::Vertex& iVertex, double iBest, ZorPolySphereContact& ioContact) const;
  ZorWallThicknessMeasure FindExit(const ZorMathPoint& iFrom, const ZorMathDirection& iNormal, const ZorMathPoint& iBeside,
                                   int iFace, ZorWallThicknessMeasure& ioAtEdge) const;

  const ZorWallThicknessVolume& _Volume;
  ZorWallThicknessPatches _Patches;
  ZorPolyMeshTree _Tree;
  double _Sag;
};
