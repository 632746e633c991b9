#pragma once

#include <cstdint>
#include <functional>
#include <vector>

#include "mesh/ZorIPolyMesh.h"
#include "mesh/ZorPolyTriangleTests.h"

struct ZorPolyFoot : ZorPolyTriangleFoot {
  int Triangle = 0;
};
struct ZorPolyHit {
  int Triangle = 0;
  double Parameter = 0;
};
// Where a sphere that touches a plane at a point, and grows from there, meets a triangle.
struct ZorPolySphereContact {
  int Triangle = 0;
  double Radius = 0;
  double Weight[3] = {2, 2, 2};  // of the corners
};

// The triangles of a mesh sorted for questions in space. It copies what it needs: the mesh may change or go afterwards. Asking
// allocates nothing and may be done from any thread. A triangle without height is never the nearest one.
class ZorPlatformAPI ZorPolyMeshTree {
 public:
  // With a region, only triangles whose boxes touch it.
  explicit ZorPolyMeshTree(const ZorIPolyMesh& iMesh, const ZorMathBox* iRegion = nullptr);

  int GetNumberOfTriangles() const { return _NumberOfTriangles; }
  const ZorMathBox& GetBox() const { return _Box; }  // of the triangles kept

  // The nearest triangle whose squared distance is not above the bound; of equals the lowest number. 0 when there is none, the
  // foot then stays as it was.
  int FindClosest(const ZorMathPoint& iPoint, double iSquareBound, ZorPolyFoot& oFoot) const;
  // Of those triangles alone whose numbers are accepted.
  int FindClosest(const ZorMathPoint& iPoint, double iSquareBound, const std::function<bool(int)>& iAccept,
                  ZorPolyFoot& oFoot) const;
  // Any triangle within the bound, which is found sooner; 0 when there is none.
  int FindNear(const ZorMathPoint& iPoint, double iSquareBound) const;
  // Calls the visitor for every accepted triangle whose squared distance is not above the bound, in no particular order.
  void VisitNear(const ZorMathPoint& iPoint, double iSquareBound, const std::function<bool(int)>& iAccept,
                 const std::function<void(const ZorPolyFoot&)>& iVisit) const;
  // Appends every crossing with a parameter from iFrom to iTo, in no particular order. No ray slips through a common edge; one
  // that runs exactly through it may hit both triangles. The direction need not be unit. When only the nearest counts, those
  // farther than the nearest one may be missing.
  void FindHits(const ZorMathPoint& iOrigin, const ZorMathVector& iDirection, double iFrom, double iTo,
                std::vector<ZorPolyHit>& ioHits, bool iOnlyNearest = false) const;
  // The smallest sphere through the point, with its centre in the unit direction from it, that meets a triangle. The judge sees
  // the triangles that the smallest sphere so far comes nearer to than the margin, and answers the radius that counts: that of
  // the contact, that of a finer shape it knows behind the triangle (and then moves the weights), or ZorMathInfinite to leave the
  // triangle out. Ends early with a sphere that is small enough. 0 when there is none below the bound, the contact then stays as
  // it was.
  using SphereJudge = std::function<double(ZorPolySphereContact& ioContact, double iBest)>;
  struct SphereLimits {
    double Bound = ZorMathInfinite, Enough = 0;
    double Margin = 0;
  };
  int FindTangentSphere(const ZorMathPoint& iPoint, const ZorMathDirection& iDirection, const SphereLimits& iLimits,
                        const SphereJudge& iJudge, ZorPolySphereContact& oContact) const;

 private:
  static constexpr int Width = 4;  // boxes that one step of the processor compares
  // What lies in a box: a node, or triangles, which go by four. Below 0 it is the complement of the last triangle's place.
  using Part = std::int32_t;
  struct alignas(64) Node {
    float Low[3][Width], High[3][Width];  // no box: infinity and minus infinity
    Part Parts[Width];
  };
  struct alignas(16) Leaf {     // with as many places for triangles
    float Corner[3][3][Width];  // each coordinate of each corner, relative to the centre
  };
  struct Triangle {
    ZorMathPoint Corner[3];
    int Number;
  };
  struct Item;
  class Waiting;
  int Build(Item* iFirst, Item* iLast, int iDepth);
  // Calls iTest(foot) for triangles within the bound that iAccept(number) takes, near ones first; it answers the bound from then
  // on.
  template <class Accept, class Test>
  void Approach(const ZorMathPoint& iPoint, double iSquareBound, const Accept& iAccept, const Test& iTest) const;
  template <class Accept>
  int FindClosestOf(const ZorMathPoint& iPoint, double iSquareBound, const Accept& iAccept, ZorPolyFoot& oFoot) const;

  std::vector<Node> _Nodes;          // the first one is the root
  std::vector<Triangle> _Triangles;  // those of leaf n from place 4n on, with gaps
  std::vector<Leaf> _Leaves;
  int _NumberOfTriangles = 0;
  ZorMathBox _Box;
  ZorMathPoint _Centre;  // boxes are relative to it
  double _Size = 0;
};
