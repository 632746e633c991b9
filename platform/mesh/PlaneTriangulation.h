#pragma once

#include <cstdint>
#include <utility>
#include <vector>

// A constrained Delaunay triangulation of points with whole coordinates. Every decision is exact, so no input can make it
// inconsistent. It starts as a square that holds all points; places 0 to 3 are its corners.
class PlaneTriangulation {
 public:
  static constexpr std::int64_t Size = std::int64_t{1} << 30;  // coordinates lie strictly between 0 and this
  struct Point {
    std::int64_t X, Y;
    friend bool operator==(const Point&, const Point&) = default;
  };
  // Corners counter-clockwise; side i runs from corner i to the next one.
  struct Triangle {
    int Vertex[3];
    int Neighbour[3];      // -1 outside the square
    bool IsFixed[3];       // sides that must stay
    bool IsInside = true;  // of the region, see FindInside
    bool IsNew = true;     // since the caller last cleared it
  };

  explicit PlaneTriangulation(std::size_t iExpectedPoints);

  const std::vector<Point>& GetPoints() const { return _Points; }
  std::vector<Triangle>& GetTriangles() { return _Triangles; }

  // The triangle that holds the point, found by walking from a near one; and where in it the point lies: -1 inside, 0 to 2 on
  // that side, 3 to 5 at that corner.
  struct Location {
    int Triangle, Feature;
  };
  Location Locate(const Point& iPoint, int iNear) const;
  int GetTriangleAt(int iVertex) const { return _TriangleAt[static_cast<std::size_t>(iVertex)]; }
  int GetLastTriangle() const { return _Last; }

  // Answers the vertex; an older one when the point is there already.
  int Insert(const Point& iPoint) { return Insert(iPoint, Locate(iPoint, _Last)); }
  int Insert(const Point& iPoint, const Location& iLocation);

  // Makes the segment between two vertices a fixed side. When something is in its way, answers the ends of the fixed side that it
  // crosses, or twice the vertex that it runs through; else (-1, -1).
  std::pair<int, int> Fix(int iStart, int iEnd);

  // Tells the triangles inside the border from those outside: each fixed side has one of both, but for sides that stand in the
  // border twice and are listed here. False when the border is open.
  bool FindInside(const std::vector<std::pair<int, int>>& iTwice);
  // Whether the triangle left of a side is inside.
  bool IsInsideLeftOf(int iStart, int iEnd) const;

 private:
  struct Side {
    int Triangle, Place;
  };
  std::int64_t Orient(int iFirst, int iSecond, const Point& iThird) const;
  std::int64_t Orient(int iFirst, int iSecond, int iThird) const { return Orient(iFirst, iSecond, At(iThird)); }
  bool IsInCircle(const Triangle& iTriangle, int iVertex) const;
  const Point& At(int iVertex) const { return _Points[static_cast<std::size_t>(iVertex)]; }
  Triangle& TriangleAt(int iTriangle) { return _Triangles[static_cast<std::size_t>(iTriangle)]; }
  const Triangle& TriangleAt(int iTriangle) const { return _Triangles[static_cast<std::size_t>(iTriangle)]; }
  int PlaceOf(int iTriangle, int iNeighbour) const;
  int AddTriangle(const Triangle& iTriangle);
  void SetTriangle(int iTriangle, const Triangle& iNew);
  void Flip(int iTriangle, int iSide);
  bool IsConvexAt(int iTriangle, int iSide) const;
  void Legalise();  // the sides that wait, and those that come to need it
  bool FindSide(int iStart, int iEnd, Side& oSide) const;
  std::pair<int, int> FindCrossed(int iStart, int iEnd);

  std::vector<Point> _Points;
  std::vector<Triangle> _Triangles;
  std::vector<int> _TriangleAt;  // one for each vertex
  std::vector<Side> _Waiting;
  std::vector<std::pair<int, int>> _Crossed;  // by the segment that is being fixed
  int _Last = 0;
};
