#pragma once

#include <map>
#include <memory>

#include "flatten/HalvingSolver.h"

// A skin as the flattening needs it. Everything counts from 0.
struct MeshToFlatten {
  std::vector<ZorMathPoint> Points;
  std::vector<MeshTriangle> Triangles;
  // Each triangle laid flat for itself: its corners are (0, 0), (a, 0) and (b, c), with a and c above 0.
  struct Shape {
    double A, B, C;
  };
  std::vector<Shape> Shapes;
};
// With the normals of the surface, lengths count over the skin instead of along chords: exactly on planes, cylinders and spheres,
// else up to the fourth order of the angle between the normals.
MeshToFlatten::Shape LayTriangleFlat(const ZorMathPoint (&iCorners)[3], const ZorMathVector* iNormals);

// Lays a mesh flat. It begins with a conformal map and then takes Newton steps on the sum of all squared stretches and their
// inverses, which grows beyond bounds before a triangle turns over.
class MeshFlattener {
 public:
  explicit MeshFlattener(MeshToFlatten iMesh);
  void Impose(int iVertex, const FlatPoint& iPlace) { _Targets[iVertex] = iPlace; }
  // Until no vertex moves by more than that. False when the mesh is closed, in several pieces or no surface, or when the imposed
  // places can't be reached without turning a triangle over.
  bool Run(double iEnough);
  const MeshToFlatten& GetMesh() const { return _Mesh; }
  const std::vector<FlatPoint>& GetPlaces() const { return _Places; }

  // The largest and the smallest factor of a length in the triangle; the smallest is negative when it is turned over.
  struct Stretch {
    double Most, Least;
  };
  Stretch GetStretch(std::size_t iTriangle) const;
  double GetArea(std::size_t iTriangle) const { return _Areas[iTriangle]; }  // on the skin
  int CountFlips() const;

 private:
  using Map = Eigen::Matrix2d;  // from a triangle's own flat shape to where it lies now
  bool FindBorders();           // false when there are none, or the mesh is no surface in one piece
  bool StartConformal();
  bool StartOnCircle();
  void RelaxRigidly(const std::vector<double>& iWeights, int iMost, double iEnough);
  void PlaceOnTargets();
  bool StepToMinimum(int iMost, double iEnough);

  Map GetMap(std::size_t iTriangle, const std::vector<FlatPoint>& iPlaces) const;
  double GetEnergy(const std::vector<FlatPoint>& iPlaces) const;
  double GetFirstFlip() const;  // the part of the steps after which a triangle has lost its area
  double GetLength(const std::vector<int>& iLine) const;

  // The system whose solution are the steps: second and first derivatives by the entries of each triangle's map.
  void PrepareSystem(const std::vector<bool>& iHeld);
  void AddTriangle(std::size_t iTriangle, const Eigen::Matrix4d& iForm, const Eigen::Vector4d& iSlope, bool iHeldOnesMove);
  void AddStretchEnergy(std::size_t iTriangle, bool iHeldOnesMove, double iShare);
  bool FactorFirmly();
  void FindSteps();
  bool SolveStep(bool iHeldOnesMove, double& ioShare);

  MeshToFlatten _Mesh;
  std::vector<Eigen::Matrix<double, 3, 2>> _Gradients;  // of the functions that are 1 at a corner and 0 at the others
  std::vector<double> _Areas;
  double _TotalArea = 0;
  std::vector<std::vector<int>> _Borders;  // the longest first
  std::map<int, FlatPoint> _Targets;
  std::vector<FlatPoint> _Places, _Steps;
  std::vector<bool> _Held;
  double _Hold = 0;  // on the diagonal: keeps the whole from sliding and turning
  std::vector<HalvingSolver::Form> _Forms;
  std::vector<Eigen::Matrix<double, 6, 1>> _Slopes;
  std::unique_ptr<HalvingSolver> _Solver;
};
