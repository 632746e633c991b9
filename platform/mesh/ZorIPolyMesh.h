#pragma once

#include <span>
#include <vector>

#include "math/ZorMathBox.h"
#include "system/ZorBaseUnknown.h"

// Neighbour i shares the edge from corner i to the next one and runs it the other way; 0 is a border.
struct ZorPolyTriangle {
  int Vertex[3] = {0, 0, 0};
  int Neighbour[3] = {0, 0, 0};
};

// A triangle mesh in plain arrays. Vertices and triangles have numbers from 1: a number is an index, place 0 stays empty. Numbers
// never move and are never used again, so loops may add and remove while they run. Several threads may read.
class ZorPlatformAPI ZorIPolyMesh final : public ZorBaseUnknown {
  ZorDeclareClass;
  ZorIPolyMesh();
  // Takes points and corners over, place 0 of both included, and finds the neighbours. Corners that are no triangle (two equal,
  // or beyond the points) go out of use.
  void Assign(std::vector<ZorMathPoint>&& iPoints, std::vector<ZorPolyTriangle>&& iTriangles);

  // Good until the next change. A triangle out of use has 0 for corners.
  std::span<const ZorMathPoint> GetPoints() const { return _Points; }
  std::span<const ZorPolyTriangle> GetTriangles() const { return _Triangles; }
  const ZorMathPoint& GetPoint(int iVertex) const { return _Points[static_cast<std::size_t>(iVertex)]; }
  const ZorPolyTriangle& GetTriangle(int iTriangle) const { return _Triangles[static_cast<std::size_t>(iTriangle)]; }

  int GetLargestVertex() const { return static_cast<int>(_Points.size()) - 1; }
  int GetLargestTriangle() const { return static_cast<int>(_Triangles.size()) - 1; }
  int GetNumberOfVertices() const { return _NumberOfVertices; }  // in use
  int GetNumberOfTriangles() const { return _NumberOfTriangles; }
  int IsVertex(int iVertex) const {
    return iVertex > 0 && iVertex <= GetLargestVertex() && _Corners[static_cast<std::size_t>(iVertex)] != Retired;
  }
  int IsTriangle(int iTriangle) const {
    return iTriangle > 0 && iTriangle <= GetLargestTriangle() && GetTriangle(iTriangle).Vertex[0] != 0;
  }

  // Neighbours are right after each change. Where more than two triangles meet at an edge, they pair up in the order they came.
  int AddVertex(const ZorMathPoint& iPoint);
  void SetPoint(int iVertex, const ZorMathPoint& iPoint);
  int AddTriangle(int iFirst, int iSecond, int iThird);  // 0 when two corners are equal or one is no vertex
  void RemoveTriangle(int iTriangle);
  int SetTriangle(int iTriangle, int iFirst, int iSecond, int iThird);  // other corners, the same number; 0 as above

  // To be called after building: retires vertices without a triangle and makes the table behind GetNeighbours.
  void Complete();
  // Vertices joined to this one by an edge, in rising order. Empty before Complete and after the next change.
  std::span<const int> GetNeighbours(int iVertex) const;

  ZorMathBox GetBoundingBox() const;  // of the vertices in use; kept once the mesh is complete

 private:
  static constexpr int None = -1, Retired = -2;

  void Link(int iTriangle);
  void Unlink(int iTriangle);
  void JoinNeighbours(int iTriangle);
  ZorMathBox ComputeBoundingBox() const;
  void ForgetNeighbours() {
    _NeighbourStarts.clear();
    _HasBox = false;
  }

  std::vector<ZorMathPoint> _Points;
  std::vector<ZorPolyTriangle> _Triangles;
  // The corners at each vertex as a chain: the first one here, the others through _NextCorners. Corner i of triangle t is 3 t +
  // i.
  std::vector<int> _Corners, _NextCorners;
  std::vector<int> _Neighbours, _NeighbourStarts;
  ZorMathBox _Box;
  bool _HasBox = false;
  int _NumberOfVertices = 0, _NumberOfTriangles = 0;
};
#define IID_ZorIPolyMesh ZorIPolyMesh::ClassId()

// Covers of the arrays for callers that walk them one by one. They skip what is out of use and hold the mesh.
template <int (ZorIPolyMesh::*Largest)() const, int (ZorIPolyMesh::*IsUsed)(int) const>
class ZorPolyMeshIterator : public ZorBaseUnknown {
 public:
  explicit ZorPolyMeshIterator(ZorIPolyMesh* iMesh) : _Mesh(iMesh) { Begin(); }
  void Begin() {
    _Current = 0;
    Next();
  }
  void Next() {
    do _Current++;
    while (!IsDone() && !(_Mesh->*IsUsed)(_Current));
  }
  int IsDone() const { return _Current > (_Mesh->*Largest)(); }
  int GetCurrent() const { return _Current; }

 private:
  ZorHandle<ZorIPolyMesh> _Mesh;
  int _Current = 0;
};
using ZorIPolyMeshVertexIterator = ZorPolyMeshIterator<&ZorIPolyMesh::GetLargestVertex, &ZorIPolyMesh::IsVertex>;
using ZorIPolyMeshTriangleIterator = ZorPolyMeshIterator<&ZorIPolyMesh::GetLargestTriangle, &ZorIPolyMesh::IsTriangle>;
using ZorPolyRefCounted = ZorBaseUnknown;

// Makes and removes meshes.
class ZorPlatformAPI ZorPolyFactory : public ZorBaseUnknown {
  ZorDeclareClass;
  ZorIPolyMesh* CreateMesh();              // one reference, the caller's
  void RemoveMesh(ZorIPolyMesh*& ioMesh);  // gives the reference back; null is harmless
};
struct ZorPlatformAPI ZorPolyFactoryRetriever {
  static ZorPolyFactory* GetPolyFactory();  // never null; the caller releases it
};
