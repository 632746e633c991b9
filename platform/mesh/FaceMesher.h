#pragma once

#include <array>
#include <compare>
#include <memory>
#include <optional>

#include "mesh/MeshGeometry.h"
#include "mesh/PlaneTriangulation.h"
#include "mesh/SurfaceLattice.h"

// One edge as a face runs it, in the parameters of its surface.
struct FaceBorderLine {
  struct Point {
    int Vertex;  // of the whole mesh
    double Param[2];
  };
  int Edge;         // of the body, -1 where a side of the surface shrinks to a point
  bool IsReversed;  // the face lies right of the line in (u, v), not left
  std::vector<Point> Points;
};

// The triangles of one face between given border points; points inside it are chosen here. The border is triangulated in the
// stretched parameters, where the limits are the same in all directions, and a lattice of one unit is laid into it. Then every
// triangle is tested on the surface itself and divided where it fails.
class FaceMesher {
 public:
  struct Node {
    int Vertex = -1;    // of the whole mesh; -1 inside the face
    int FreeAxis = -1;  // at a pole: the parameter that means nothing there
    double Param[2] = {0, 0};
    double Units[2] = {0, 0};
    ZorMathPoint Point;
    ZorMathVector Normal;  // U x V, unit; zero where there is none
    ZorMathVector Miss;    // from the surface to the point: borders lie on it within a tolerance only
  };
  // A piece of a border line that has to be divided before the face can be meshed.
  struct Division {
    int Edge, Piece;
    bool IsCrossing;  // it cuts another piece; else it is only too long
    auto operator<=>(const Division&) const = default;
  };

  struct Chord {
    int From, To;
    int Twin;  // the pole's other node, when this side is one with that from there; else -1
  };

  // `iVertices` holds the points of the whole mesh.
  FaceMesher(const MeshSurface& iSurface, const MeshLimits& iLimits, const std::vector<ZorMathPoint>& iVertices);

  // False when the border is no closed line or there would be too many points. Otherwise either the triangles are there, or
  // divisions that have to come first. Rough means that lines of the border were straightened: along it only lengths
  // are kept then, for sags and angles there is nothing to go by.
  bool Run(const std::vector<FaceBorderLine>& iBorder, bool iTestsSides, bool iIsRough);
  // For a face so narrow that the triangulation can't tell its two sides apart: joins them as they are, without points inside.
  // False when the border isn't one plain loop or a ring.
  bool RunNarrow(const std::vector<FaceBorderLine>& iBorder);
  // Whether a face with this area and length of its border is that narrow.
  static bool IsNarrow(double iArea, double iBorderLength);

  const std::vector<Node>& GetNodes() const { return _Nodes; }
  const std::vector<std::array<int, 3>>& GetTriangles() const { return _Triangles; }  // of nodes, counter-clockwise in (u, v)
  const std::vector<Division>& GetDivisions() const { return _Divisions; }
  // Sides inside the face that join two points of its border, or any point to a pole, by nodes. Elsewhere the same two points may
  // be joined again.
  const std::vector<Chord>& GetChords() const { return _Chords; }

 private:
  struct Piece {
    int From, To, Edge, Number;
    bool IsReversed;
  };

  void MeasureBox(const std::vector<FaceBorderLine>& iBorder);
  void MakeBorder(const std::vector<FaceBorderLine>& iBorder);
  int AddBorderNode(const FaceBorderLine::Point& iPoint);
  int FindBorderNode(const FaceBorderLine::Point& iPoint) const;
  void SettleOnSurface(Node& ioNode) const;
  void InsertBorder();
  void FixBorder();
  std::vector<std::vector<int>> ChainBorder() const;
  std::vector<std::pair<int, int>> FindTwice() const;
  void TestSides();
  void TestBorder();

  void Refine();
  int FindFailingSide(const PlaneTriangulation::Triangle& iTriangle) const;
  void AddInnerNode(const double (&iParam)[2], bool iKeepsAway, int iNear);  // the triangle that the search begins at
  void AddLattice();
  bool IsNearBorder(const double (&iUnits)[2], const PlaneTriangulation::Triangle& iTriangle) const;
  void DivideBorder(int iFrom, int iTo, bool iIsCrossing);
  double Excess(int iFrom, int iTo, bool iIsOnBorder, double& oSag) const;
  void FindMiddle(const Node& iFrom, const Node& iTo, double (&oParam)[2]) const;
  void SetUnits(Node& ioNode) const;
  PlaneTriangulation::Point ToGrid(const double (&iUnits)[2]) const;
  bool IsAlongPole(const PlaneTriangulation::Triangle& iTriangle, int iSide) const;
  void CollectTriangles();

  const MeshSurface& _Surface;
  const MeshLimits& _Limits;
  const std::vector<ZorMathPoint>& _Vertices;
  const double _LeastCosine;
  bool _IsRough = false;
  double _Low[2], _High[2];
  std::optional<SurfaceLattice> _Lattice;
  double _GridPerUnit = 1;
  std::unique_ptr<PlaneTriangulation> _Plane;
  std::vector<Node> _Nodes;  // of the border first
  std::size_t _BorderNodes = 0;
  std::vector<int> _NodeOf;   // of each point of the triangulation
  std::vector<int> _PointOf;  // of each node of the border
  std::vector<Piece> _Pieces;
  std::vector<std::array<int, 3>> _Triangles;
  std::vector<Chord> _Chords;
  std::vector<Division> _Divisions;
};
