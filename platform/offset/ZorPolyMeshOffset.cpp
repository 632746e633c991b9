/*
 * Moves the vertices of a mesh by a distance and hands the points, with the old triangles, to
 * another mesh. Without an origin each vertex goes along its normal and is then pushed on until
 * the old mesh is far enough away. With an origin it goes back towards the vertex of the same
 * number there. Both ways work on a copy of the points, so a failure leaves the target as it was.
 */
#include "offset/ZorPolyMeshOffset.h"

#include <cmath>
#include <memory>

#include "mesh/ZorPolyPointMeshDistance.h"

namespace {

constexpr int MostSteps = 200;
// With a distance of 10, a vertex counts as free from 9.999 on.
constexpr double PrecisionOfMove = 1e-4;  // of the distance

// Sums the cross products of the triangles at each vertex, so larger triangles weigh more. The
// sums aren't unit vectors, and stay zero where no triangle contributes.
std::vector<ZorMathVector> FindNormals(const ZorIPolyMesh& iMesh) {
  std::vector<ZorMathVector> normals(iMesh.GetPoints().size(), ZorMathVector(0, 0, 0));
  for (int number = 1; number <= iMesh.GetLargestTriangle(); number++) {
    if (!iMesh.IsTriangle(number)) continue;
    const int* const corners = iMesh.GetTriangle(number).Vertex;
    const ZorMathPoint& first = iMesh.GetPoint(corners[0]);
    const ZorMathVector area = (iMesh.GetPoint(corners[1]) - first) ^ (iMesh.GetPoint(corners[2]) - first);
    for (int i = 0; i < 3; i++) normals[static_cast<std::size_t>(corners[i])] += area;
  }
  return normals;
}

}  // namespace

ZorPolyMeshOffset::ZorPolyMeshOffset(ZorSoftwareConfiguration*, ZorPolyFactory*, const ZorIPolyMesh* iMesh, ZorIPolyMesh* ioMoved,
                                     double iDistance, double, double)
    : _Mesh(const_cast<ZorIPolyMesh*>(iMesh)), _Moved(ioMoved), _Distance(iDistance) {}

void ZorPolyMeshOffset::SetActiveBox(const ZorMathPoint& iLow, const ZorMathPoint& iHigh) {
  _Box = {};
  _Box.AddInside(iLow);
  _Box.AddInside(iHigh);
}

int ZorPolyMeshOffset::Run() {
  if (!_Mesh || !_Moved) return -1;
  std::vector<ZorMathPoint> points(_Mesh->GetPoints().begin(), _Mesh->GetPoints().end());
  if (_Origin ? !MoveBack(points) : !MoveOut(points)) return -1;
  _Moved->Assign(std::move(points), std::vector<ZorPolyTriangle>(_Mesh->GetTriangles().begin(), _Mesh->GetTriangles().end()));
  _Moved->Complete();
  return 0;
}

// What ends too near to some other part of the mesh is pushed away from there, until it is far enough from all.
bool ZorPolyMeshOffset::MoveOut(std::vector<ZorMathPoint>& ioPoints) const {
  const double distance = std::abs(_Distance);
  const std::unique_ptr<ZorPolyPointMeshDistanceAccelerator> accelerator(ZorPolyPointMeshDistanceAccelerator::New(_Mesh));
  const ZorPolyPointMeshDistance search;
  const std::vector<ZorMathVector> normals = FindNormals(*_Mesh);
  for (int vertex = 1; vertex <= _Mesh->GetLargestVertex(); vertex++) {
    const auto number = static_cast<std::size_t>(vertex);
    ZorMathPoint& point = ioPoints[number];
    // A zero normal gives no direction and would divide by zero below; an empty box sets no limit.
    if (!_Mesh->IsVertex(vertex) || normals[number].Norm() == 0 || (!_Box.IsEmpty() && !_Box.IsContaining(point, 0))) continue;
    const ZorMathVector way = normals[number] * (_Distance / normals[number].Norm());
    point = point + way;
    bool isFree = false;
    for (int step = 0; step < MostSteps && !isFree; step++) {
      ZorPolyFoot foot;
      if (search.Run(point, accelerator.get(), foot) != S_OK) return false;
      const int* const corners = _Mesh->GetTriangle(foot.Triangle).Vertex;
      ZorMathVector from(0, 0, 0);
      // The weighted corners make up the foot, so this sum leads from the foot to the point.
      for (int i = 0; i < 3; i++) from += (point - _Mesh->GetPoint(corners[i])) * foot.Weight[i];
      const double length = from.Norm();
      isFree = length >= (1 - PrecisionOfMove) * distance;
      // Stretches that vector to the full distance: at 1.5 of 2 it adds a third of it. On the mesh
      // itself it has no direction, so the first way is taken again.
      if (!isFree) point = point + (length > 0 ? from * (distance / length - 1) : way);
    }
    if (!isFree) return false;
  }
  return true;
}

// Onto the ball round the moved vertex, where the old one lies. Outside of valleys that is the old one.
bool ZorPolyMeshOffset::MoveBack(std::vector<ZorMathPoint>& ioPoints) const {
  if (_Origin->GetLargestVertex() != _Mesh->GetLargestVertex()) return false;
  for (int vertex = 1; vertex <= _Mesh->GetLargestVertex(); vertex++) {
    ZorMathPoint& point = ioPoints[static_cast<std::size_t>(vertex)];
    const ZorMathVector back = _Origin->GetPoint(vertex) - point;
    // The sign of the distance doesn't matter here. A vertex pushed out by 3 for a distance of 2
    // ends 1 short of its origin.
    if (const double length = back.Norm(); length > 0) point = point + back * (std::abs(_Distance) / length);
  }
  return true;
}

bool ZorFuzzyOffsetOper::Run(int iMode) {
  ZorPolyMeshOffset offset(nullptr, nullptr, _Mesh, _Moved, iMode == 0 ? -_Size : _Size, _Step);
  if (_HasBox) offset.SetActiveBox(_Low, _High);
  // Without an origin, mode 0 moves along the normals by the negative size instead.
  if (iMode == 0) offset.SetOrigin(_Origin);
  return offset.Run() >= 0;
}
