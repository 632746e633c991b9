#pragma once

#include <array>
#include <map>
#include <memory>

#include "mesh/ZorPolyMeshTree.h"
#include "topology/ZorBody.h"

// Shortest ways over a coarse mesh of a body's faces: about how long the true ones are, and where they set out.
class ZorSkinWays {
 public:
  explicit ZorSkinWays(const ZorBody* iBody);
  // Kept for the next call of the thread, until that asks for another body or this one has changed.
  static std::shared_ptr<const ZorSkinWays> Of(const ZorBody* iBody);
  struct Way {
    double Length = ZorMathInfinite;
    ZorMathVector Start;                         // direction
    std::vector<const ZorVertex*> Corners = {};  // of the body, where the way turns
  };
  Way Find(const ZorMathPoint& iFrom, const ZorMathPoint& iTo) const;  // infinitely long when the faces don't hang together

 private:
  // Points laid on every side of the triangles: ways cross a side at one of them, until they are pulled straight.
  static constexpr int PointsOfSide = 3;
  struct Side {
    ZorMathPoint From, To;
    int Ends[2];  // vertices of the mesh
    int Triangles[2] = {0, 0};
  };
  // Pulled round a vertex a way comes to it ever more slowly: it goes there where that is longer by no more than the slack.
  static void RestAtVertices(const std::vector<const Side*>& iCrossed, double iSlack, std::vector<ZorMathPoint>& ioWay);
  int FindSide(int iTriangle, int iSide, std::map<std::pair<int, int>, int>& ioKnown);
  ZorMathPoint PositionOf(int iPoint) const;

  ZorListPtr<ZorVertex> _Vertices;  // the first ones of the mesh
  ZorIPolyMesh _Mesh;
  std::unique_ptr<ZorPolyMeshTree> _Tree;
  std::vector<Side> _Sides;
  std::vector<std::array<int, 3>> _SidesOf;  // of each triangle
};
