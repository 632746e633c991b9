#pragma once

#include "AutoBase/ZorAutoBasePolyhedronInGrid.h"
#include "AutoFillet/ZorAutoFilletCollision.h"

class ZorAutoBasePolyLineSupportConnexion;
class ZorAutoFilletPolyLineSupport;
struct ZorPolyTriangleFoot;

// A support as an obstacle for the balls of its neighbours.
class ZorBrindleTested ZorAutoFilletPolyhedronInRegularGrid : public ZorAutoBaseCollidablePolyhedron {
 public:
  static std::unique_ptr<ZorAutoFilletPolyhedronInRegularGrid> New(ZorTopOracle* iOracle,
                                                                   ZorAutoBasePolyLineSupportConnexion* iConnexion,
                                                                   ZorAutoBasePolyLineSupport* iSupport, double iCellSize);
  ~ZorAutoFilletPolyhedronInRegularGrid() override;
  const char* GetClassNameW() const override;
  ZorAutoFilletPolyhedronInRegularGrid* AsFilletPolyhedronInRegularGrid() override;
  ZorAutoBasePolyLineSupport* GetSupport() const { return _Support; }

  // The balls have the radii of the link between the two supports. With all, the deepest contact of each side is kept.
  bool Collide(ZorAutoBaseStructuringElement* iElement, ZorListPtrZorAutoBaseCollision& ioCollisions, short iAll) override;

  // A ball laid on a point.
  struct Ball {
    ZorMathPoint Point;
    ZorMathVector Normal;
    double Radius;
    int Side;
    bool ChecksSide;  // only triangles that are seen from there count
    ZorFace* Face;    // null, or the point's face: only triangles of faces that confront it count

    ZorMathPoint GetCentre() const { return Point + Side * Radius * Normal; }
  };
  struct ClosestPoint {
    double SquareDistance;  // from the ball's centre
    ZorMathPoint Point;
    bool IsInterior;
    ZorFace* Face;
  };
  // None within two radii: false.
  bool FindClosestPoint(const Ball& iBall, ClosestPoint& oClosest) const;

 private:
  ZorAutoFilletPolyhedronInRegularGrid(ZorTopOracle* iOracle, ZorAutoBasePolyLineSupportConnexion* iConnexion,
                                       ZorAutoBasePolyLineSupport* iSupport, std::unique_ptr<ZorAutoBasePolyhedronInGrid> iGrid);
  bool CollideBall(const Ball& iBall, const ZorAutoFilletStructuringElement& iElement,
                   ZorListPtrZorAutoBaseCollision& ioCollisions, bool iAll) const;
  // Calls iVisit(triangle) for each triangle near the ball's centre, once, until it answers false.
  template <class Visit>
  void VisitTriangles(const ZorMathPoint& iCentre, double iReach, const Visit& iVisit) const;
  bool IsSeen(int iTriangle, const Ball& iBall) const;
  bool MayTouch(int iTriangle, const Ball& iBall) const;
  bool FindFoot(const ZorMathPoint& iPoint, int iTriangle, ZorPolyTriangleFoot& oFoot, ZorMathPoint& oContact) const;
  bool IsInterior(int iTriangle, const ZorPolyTriangleFoot& iFoot) const;

  ZorAutoBasePolyLineSupportConnexion* _Connexion;
  ZorAutoBasePolyLineSupport* _Support;
  std::unique_ptr<ZorAutoBasePolyhedronInGrid> _Grid;
  mutable std::vector<int> _LastVisits;  // of each triangle
  mutable int _Visits = 0;
};

// All neighbours of a support.
class ZorBrindleTested ZorAutoFilletCollidablePolyhedron : public ZorAutoBaseCollidablePolyhedron {
 public:
  // Neighbours keep their images for the next one that asks.
  static std::unique_ptr<ZorAutoFilletCollidablePolyhedron> New(ZorTopOracle* iOracle,
                                                                ZorAutoBasePolyLineSupportConnexion* iConnexion,
                                                                ZorAutoBasePolyLineSupport* iSupport, double iCellSize);
  const char* GetClassNameW() const override;

  bool Collide(ZorAutoBaseStructuringElement* iElement, ZorListPtrZorAutoBaseCollision& ioCollisions, short iAll) override;
  const ZorListPtr<ZorAutoFilletPolyhedronInRegularGrid>& GetPolyhedra() const { return _Polyhedra; }

 private:
  using ZorAutoBaseCollidablePolyhedron::ZorAutoBaseCollidablePolyhedron;

  ZorListPtr<ZorAutoFilletPolyhedronInRegularGrid> _Polyhedra;
};
