#pragma once

#include <functional>
#include <optional>

#include "AutoBase/ZorAutoBasePolyLineSupportConnexion.h"
#include "AutoFillet/ZorAutoFilletCollision.h"
#include "mesh/ZorPolyMeshTree.h"

// The supports of a shell as obstacles for the balls that are laid on them: one mesh, made once.
class ZorBrindleTested ZorAutoFilletObstacles : public ZorOracleObject {
 public:
  // Those that can't be meshed are no obstacles. Sag and step are those of the mesh.
  ZorAutoFilletObstacles(ZorTopOracle* iOracle, const ZorListPtrZorAutoBasePolyLineSupport& iSupports, double iSag, double iStep);
  const char* GetClassNameW() const override;

  struct Triangle {
    ZorAutoBasePolyLineSupport* Support = nullptr;
    ZorFace* Face = nullptr;
    ZorMathPoint Corner;
    ZorMathVector Normal;                               // as the shell's
    bool IsBorderEdge[3] = {}, IsBorderCorner[3] = {};  // of the support; edges from each corner to the next
  };
  const Triangle& GetTriangle(int iTriangle) const { return _Triangles[static_cast<std::size_t>(iTriangle)]; }
  ZorMathPoint GetPoint(const ZorPolyFoot& iFoot) const;
  const ZorPolyMeshTree& GetTree() const { return *_Tree; }
  // The edges of a support across which balls may touch something, those to its neighbours and sharp ones inside. Only edges to
  // supports that are wanted count.
  using IsWanted = std::function<bool(const ZorAutoBasePolyLineSupport* iAcross)>;
  std::unique_ptr<ZorPolyMeshTree> MakeEdges(const ZorAutoBasePolyLineSupport* iSupport, const IsWanted& iIsWanted) const;
  // Where such edges to different neighbours meet.
  std::unique_ptr<ZorPolyMeshTree> MakeCorners(const ZorAutoBasePolyLineSupport* iSupport) const;

 private:
  struct Collector;
  ZorHandle<ZorIPolyMesh> _Mesh;
  std::vector<Triangle> _Triangles;
  std::unique_ptr<ZorPolyMeshTree> _Tree;
  struct Side {
    int Triangle, Place;
  };
  bool IsSharp(int iTriangle, int iNeighbour) const;
  std::vector<std::vector<Side>> _SharpSides;  // by the number of the support
};

// What the balls on one support may touch: its neighbours, and across a sharp edge inside of it the support itself.
class ZorBrindleTested ZorAutoFilletCollidablePolyhedron : public ZorAutoBaseCollidablePolyhedron {
 public:
  ZorAutoFilletCollidablePolyhedron(ZorTopOracle* iOracle, const ZorAutoFilletObstacles& iObstacles,
                                    ZorAutoBasePolyLineSupportConnexion* iConnexion, ZorAutoBasePolyLineSupport* iSupport);
  const char* GetClassNameW() const override;

  // The balls have the radii of the links between the supports. With all, the deepest contact of each obstacle and side is kept.
  bool Collide(ZorAutoBaseStructuringElement* iElement, ZorListPtrZorAutoBaseCollision& ioCollisions, short iAll) override;

  // On side +1 it lies where the normal points to, on side -1 beneath, on side 0 it has the point for its centre.
  struct BallKind {
    int Side;
    double Radius;
    friend bool operator==(const BallKind&, const BallKind&) = default;
  };
  // All that links to neighbours ask for.
  const std::vector<BallKind>& GetBallKinds() const { return _BallKinds; }

  // A ball laid on a point of the support.
  struct Ball {
    ZorMathPoint Point;
    ZorMathVector Normal;
    ZorFace* Face;
    BallKind Kind;
    double Margin = 0;     // it is larger by this
    bool SeesAll = false;  // also what lies on the other side of an obstacle

    double GetRadius() const { return Kind.Radius + Margin; }
    ZorMathPoint GetCentre() const { return Point + Kind.Side * GetRadius() * Normal; }
  };
  // Where it comes nearest to an obstacle.
  struct Contact {
    ZorAutoBasePolyLineSupport* Obstacle;
    ZorFace* Face;
    double Penetration;  // negative where it doesn't touch
    ZorPolyFoot Foot;
    bool IsInterior;  // not on the obstacle's border
  };
  // One for each obstacle within a distance of its centre that balls of this kind may touch.
  void FindContacts(const Ball& iBall, double iReach, std::vector<Contact>& oContacts) const;
  std::optional<Contact> FindContactWith(const ZorAutoBasePolyLineSupport* iObstacle, const Ball& iBall, double iReach) const;
  ZorMathPoint GetPoint(const Contact& iContact) const { return _Obstacles.GetPoint(iContact.Foot); }
  // The edges across which balls of one radius may touch something.
  struct RoundedEdges {
    double Radius;
    std::unique_ptr<ZorPolyMeshTree> Tree;
    double GetDistance(const ZorMathPoint& iPlace) const;
  };
  const std::vector<RoundedEdges>& GetEdges() const { return _Edges; }
  double GetDistanceToCorner(const ZorMathPoint& iPlace) const;  // where edges to different neighbours meet

 private:
  void CollectEdges();
  const ZorAutoFilletFaceLink* LinkTo(const ZorAutoBasePolyLineSupport* iObstacle) const;
  bool IsLinked(const ZorAutoBasePolyLineSupport* iObstacle, const BallKind& iKind) const;
  bool IsFaced(const ZorAutoFilletObstacles::Triangle& iTriangle, const Ball& iBall) const;
  Contact MakeContact(const Ball& iBall, const ZorPolyFoot& iFoot) const;

  const ZorAutoFilletObstacles& _Obstacles;
  ZorAutoBasePolyLineSupport* _Support;
  std::vector<const ZorAutoFilletFaceLink*> _Links;  // by the number of the obstacle
  bool _HasNeighbours = false;                       // beside the support itself
  std::vector<BallKind> _BallKinds;
  std::vector<RoundedEdges> _Edges;
  std::unique_ptr<ZorPolyMeshTree> _Corners;
};
