#pragma once

#include <Eigen/Core>
#include <array>
#include <vector>

#include "math/ZorMathPoint.h"

using FlatPoint = Eigen::Vector2d;
using MeshTriangle = std::array<int, 3>;  // vertices, from 0

template <class T>
auto& At(T& ioVector, int iIndex) {
  return ioVector[static_cast<std::size_t>(iIndex)];
}

// Cholesky factors of a symmetric system with two unknowns at each vertex of a mesh that is a sum over its triangles. The mesh is
// cut in halves again and again, and the vertices on a cut are solved after both halves: so all work is done in small dense
// blocks, and the halves at once.
class HalvingSolver {
 public:
  using Form = Eigen::Matrix<double, 6, 6>;  // of a triangle, by its corners
  // Held vertices are no unknowns. Points and triangles must outlive the solver.
  HalvingSolver(const std::vector<ZorMathPoint>& iPoints, const std::vector<MeshTriangle>& iTriangles,
                const std::vector<bool>& iHeld);
  bool Factor(const std::vector<Form>& iForms);  // false unless the sum is positive
  void Solve(std::vector<FlatPoint>& ioRight) const;

 private:
  struct Part {
    std::vector<int> Own, Rim;  // vertices solved here, and those solved later that they touch
    int Halves[2] = {-1, -1};
    std::vector<int> Triangles, Corners, Above;  // places of the corners here, and of the rim in the part above
    Eigen::MatrixXd Inner, Outer, Rest;
  };
  int Divide(std::vector<int>& ioVertices);
  void FindPlaces(const std::vector<bool>& iHeld);
  bool Factor(std::size_t iPart, const std::vector<Form>& iForms, int iDepth);
  Eigen::MatrixXd Assemble(const Part& iPart, const std::vector<Form>& iForms);

  const std::vector<ZorMathPoint>& _Points;
  const std::vector<MeshTriangle>& _Triangles;
  std::vector<std::vector<int>> _Neighbours;
  std::vector<int> _Order;  // in which the vertices are solved
  std::vector<int> _Marks;  // which half a vertex is in, later its place in a part
  std::vector<Part> _Parts;
  int _Solved = 0, _LastMark = 0;
};
