/*
 * Keeps an indexed triangle mesh together with the pairing of triangles across their edges while
 * triangles come and go. Every vertex heads a chain of the triangle corners that meet there.
 * Joining walks these chains to find the triangle that runs an edge the other way, so a triangle
 * has to be linked before it is joined and unlinked before its corners are cleared. Complete turns
 * the chains into one sorted table of neighbouring vertices and keeps the bounding box; later
 * changes drop what they make stale.
 */
#include "mesh/ZorIPolyMesh.h"

#include <algorithm>

#include "mesh/MeshIndex.h"
#include "system/ZorMetaClass.h"

ZorImplementClass(ZorIPolyMesh, 1, ZorBaseUnknown, "ZorNull");
ZorImplementClass(ZorPolyFactory, 1, ZorBaseUnknown, "ZorNull");

ZorIPolyMesh::ZorIPolyMesh() : _Points(1), _Triangles(1), _Corners(1, Retired), _NextCorners(3, None) {}

void ZorIPolyMesh::Assign(std::vector<ZorMathPoint>&& iPoints, std::vector<ZorPolyTriangle>&& iTriangles) {
  ForgetNeighbours();
  _Points = std::move(iPoints);
  _Triangles = std::move(iTriangles);
  if (_Points.empty()) _Points.resize(1);
  if (_Triangles.empty()) _Triangles.resize(1);
  _Corners.assign(_Points.size(), None);
  _Corners[0] = Retired;
  _NextCorners.assign(3 * _Triangles.size(), None);
  _NumberOfVertices = GetLargestVertex();
  _NumberOfTriangles = 0;
  _Triangles[0] = {};
  for (int triangle = 1; triangle <= GetLargestTriangle(); triangle++) {
    const auto [a, b, c] = _Triangles[At(triangle)].Vertex;
    // Emptied first, so refused corners leave the triangle out of use.
    _Triangles[At(triangle)] = {};
    if (a == b || b == c || c == a || !IsVertex(a) || !IsVertex(b) || !IsVertex(c)) continue;
    _Triangles[At(triangle)] = {{a, b, c}, {0, 0, 0}};
    Link(triangle);
  }
  // Starts after every triangle is linked, so that each search sees the full chains.
  for (int triangle = 1; triangle <= GetLargestTriangle(); triangle++)
    if (IsTriangle(triangle)) JoinNeighbours(triangle);
}

int ZorIPolyMesh::AddVertex(const ZorMathPoint& iPoint) {
  ForgetNeighbours();
  _Points.push_back(iPoint);
  _Corners.push_back(None);
  _NumberOfVertices++;
  return GetLargestVertex();
}

void ZorIPolyMesh::SetPoint(int iVertex, const ZorMathPoint& iPoint) {
  if (!IsVertex(iVertex)) return;
  _Points[At(iVertex)] = iPoint;
  // The neighbour table stays, since it depends on the corners and not on where the points lie.
  _HasBox = false;
}

int ZorIPolyMesh::AddTriangle(int iFirst, int iSecond, int iThird) {
  _Triangles.emplace_back();
  _NextCorners.resize(3 * _Triangles.size(), None);
  if (SetTriangle(GetLargestTriangle(), iFirst, iSecond, iThird)) return GetLargestTriangle();
  // The number has not been handed out yet, so it can be taken back.
  _Triangles.pop_back();
  _NextCorners.resize(3 * _Triangles.size());
  return 0;
}

int ZorIPolyMesh::SetTriangle(int iTriangle, int iFirst, int iSecond, int iThird) {
  // All checks come before the old triangle goes, so a refused call changes nothing.
  if (iTriangle < 1 || iTriangle > GetLargestTriangle() || iFirst == iSecond || iSecond == iThird || iThird == iFirst ||
      !IsVertex(iFirst) || !IsVertex(iSecond) || !IsVertex(iThird))
    return 0;
  RemoveTriangle(iTriangle);
  _Triangles[At(iTriangle)] = {{iFirst, iSecond, iThird}, {0, 0, 0}};
  Link(iTriangle);
  JoinNeighbours(iTriangle);
  return 1;
}

void ZorIPolyMesh::RemoveTriangle(int iTriangle) {
  if (!IsTriangle(iTriangle)) return;
  ForgetNeighbours();
  Unlink(iTriangle);
  ZorPolyTriangle& gone = _Triangles[At(iTriangle)];
  // Copied, because the partners are still needed after the triangle is cleared. A 0 among them
  // leads to place 0, whose neighbours are all 0 and match nothing.
  int left[3] = {gone.Neighbour[0], gone.Neighbour[1], gone.Neighbour[2]};
  for (const int neighbour : left)
    for (int& back : _Triangles[At(neighbour)].Neighbour)
      if (back == iTriangle) back = 0;
  gone = {};
  // At an edge of more than two triangles the one left alone may have found another partner.
  for (const int neighbour : left)
    if (neighbour) JoinNeighbours(neighbour);
}

void ZorIPolyMesh::Link(int iTriangle) {
  ForgetNeighbours();
  for (int corner = 0; corner < 3; corner++) {
    int& first = _Corners[At(_Triangles[At(iTriangle)].Vertex[corner])];
    _NextCorners[At(3 * iTriangle + corner)] = first;
    // New corners go to the head, so a chain runs from the newest to the oldest.
    first = 3 * iTriangle + corner;
  }
  _NumberOfTriangles++;
}

void ZorIPolyMesh::Unlink(int iTriangle) {
  for (int corner = 0; corner < 3; corner++) {
    // The place is the link that leads to the corner, be it the head or a later one, so the first
    // corner needs no case of its own. The walk relies on the corner being in the chain.
    int* place = &_Corners[At(_Triangles[At(iTriangle)].Vertex[corner])];
    while (*place != 3 * iTriangle + corner) place = &_NextCorners[At(*place)];
    *place = _NextCorners[At(*place)];
  }
  _NumberOfTriangles--;
}

// Gives every free side of the triangle the oldest triangle that runs the edge the other way and has that side free too.
void ZorIPolyMesh::JoinNeighbours(int iTriangle) {
  ZorPolyTriangle& triangle = _Triangles[At(iTriangle)];
  for (int side = 0; side < 3; side++) {
    if (triangle.Neighbour[side]) continue;
    const int start = triangle.Vertex[side], end = triangle.Vertex[(side + 1) % 3];
    int found = None;
    // With triangle 1 = (1, 2, 3) and a new triangle 2 = (2, 1, 4), side 0 runs from 2 to 1. The
    // chain at vertex 1 holds corners 7 and 3; corner 3 is followed by vertex 2, so triangle 3 / 3
    // = 1 is the partner, at its side 0. The last match is kept because it is the oldest.
    for (int corner = _Corners[At(end)]; corner != None; corner = _NextCorners[At(corner)]) {
      const ZorPolyTriangle& other = _Triangles[At(corner / 3)];
      if (other.Vertex[(corner % 3 + 1) % 3] == start && !other.Neighbour[corner % 3]) found = corner;
    }
    if (found == None) continue;
    triangle.Neighbour[side] = found / 3;
    _Triangles[At(found / 3)].Neighbour[found % 3] = iTriangle;
  }
}

void ZorIPolyMesh::Complete() {
  for (int vertex = 1; vertex <= GetLargestVertex(); vertex++)
    if (_Corners[At(vertex)] == None) {
      _Corners[At(vertex)] = Retired;
      _NumberOfVertices--;
    }
  _Neighbours.clear();
  _Neighbours.reserve(6 * At(_NumberOfVertices));
  _NeighbourStarts.assign(1, 0);
  _NeighbourStarts.reserve(_Points.size() + 1);
  for (std::size_t vertex = 0; vertex < _Points.size(); vertex++) {
    const auto first = static_cast<std::ptrdiff_t>(_Neighbours.size());
    for (int corner = _Corners[vertex]; corner >= 0; corner = _NextCorners[At(corner)]) {
      const int(&corners)[3] = _Triangles[At(corner / 3)].Vertex;
      _Neighbours.push_back(corners[(corner + 1) % 3]);
      _Neighbours.push_back(corners[(corner + 2) % 3]);
    }
    // An edge between two triangles puts its far vertex in twice, so equal numbers are brought
    // together and dropped.
    std::sort(_Neighbours.begin() + first, _Neighbours.end());
    _Neighbours.erase(std::unique(_Neighbours.begin() + first, _Neighbours.end()), _Neighbours.end());
    _NeighbourStarts.push_back(static_cast<int>(_Neighbours.size()));
  }
  _Box = ComputeBoundingBox();
  _HasBox = true;
}

std::span<const int> ZorIPolyMesh::GetNeighbours(int iVertex) const {
  if (_NeighbourStarts.empty() || !IsVertex(iVertex)) return {};
  return {_Neighbours.data() + _NeighbourStarts[At(iVertex)], _Neighbours.data() + _NeighbourStarts[At(iVertex) + 1]};
}

// A box computed here is not stored, so threads that only read write nothing.
ZorMathBox ZorIPolyMesh::GetBoundingBox() const { return _HasBox ? _Box : ComputeBoundingBox(); }

ZorMathBox ZorIPolyMesh::ComputeBoundingBox() const {
  ZorMathBox box;
  for (std::size_t vertex = 1; vertex < _Points.size(); vertex++)
    if (_Corners[vertex] != Retired) box.AddInside(_Points[vertex]);
  return box;
}

ZorIPolyMesh* ZorPolyFactory::CreateMesh() { return new ZorIPolyMesh; }

void ZorPolyFactory::RemoveMesh(ZorIPolyMesh*& ioMesh) {
  if (ioMesh) ioMesh->Release();
  ioMesh = nullptr;
}

ZorPolyFactory* ZorPolyFactoryRetriever::GetPolyFactory() { return new ZorPolyFactory; }
