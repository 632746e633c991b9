/*
 * Flattens a triangle mesh and then answers questions about the flat copy. Run checks the caller's
 * arrays, hands the triangles' flat shapes and the imposed places to a MeshFlattener, and keeps
 * that if it succeeds; without it the queries answer 0 or write nothing. The flattener's own
 * places stay as they came: one scale, reset by Run and set by DistributeDistortion, is multiplied
 * in when figures go out and divided out when a place comes in. Later queries read the caller's
 * triangles and positions again, so the arrays must outlive the run unchanged.
 */
#include "flatten/ZorParamOperator.h"

#include <Eigen/LU>
#include <algorithm>
#include <cmath>

#include "flatten/MeshFlattener.h"
#include "math/ZorMathBox.h"

ZorParamOperator::ZorParamOperator(const int* iTriangles, const int*, const double* iPositions, int iNbTriangles, int iNbVertices,
                                   int)
    : _Triangles(iTriangles), _Positions(iPositions), _TriangleCount(iNbTriangles), _VertexCount(iNbVertices) {}
ZorParamOperator::~ZorParamOperator() = default;

// The lists count from 1: entry 2 takes its u and v from 3 and 4. The new places are gathered
// aside, so a bad one leaves the earlier set as it was; two empty lists clear it. The flattener
// gets them with the next Run.
int ZorParamOperator::SetConstrainedUV(const ZorRawCollint* iVertices, const ZorRawColldouble* iUV, const ZorRawColldouble*) {
  if (!iVertices || !iUV || iUV->Size() != 2 * iVertices->Size()) return 1;
  std::vector<std::pair<int, ZorMathPoint2D>> imposed;
  for (int i = 1; i <= iVertices->Size(); i++) {
    const int vertex = (*iVertices)[i];
    const ZorMathPoint2D place((*iUV)[2 * i - 1], (*iUV)[2 * i]);
    if (vertex < 0 || vertex >= _VertexCount || !std::isfinite(place.X) || !std::isfinite(place.Y)) return 1;
    imposed.emplace_back(vertex, place);
  }
  _Imposed = std::move(imposed);
  return 0;
}

int ZorParamOperator::Run(double*) {
  // Dropped first, so that a run that fails leaves no answers from the one before.
  _Flattener.reset();
  _Scale = 1;
  if (!_Triangles || !_Positions || _TriangleCount < 1 || _VertexCount < 3) return 1;
  MeshToFlatten mesh;
  ZorMathBox box;
  for (const double* at = _Positions; at != _Positions + 3 * _VertexCount; at += 3) {
    mesh.Points.emplace_back(at[0], at[1], at[2]);
    box.AddInside(mesh.Points.back());
  }
  for (int triangle = 0; triangle < _TriangleCount; triangle++) {
    const int* const vertices = _Triangles + 3 * triangle;
    const double* const normals = _Normals ? _Normals + 9 * triangle : nullptr;
    ZorMathPoint corners[3];
    ZorMathVector cornerNormals[3];
    for (int i = 0; i < 3; i++) {
      if (vertices[i] < 0 || vertices[i] >= _VertexCount) return 1;
      corners[i] = mesh.Points[static_cast<std::size_t>(vertices[i])];
      if (normals) cornerNormals[i] = {normals[3 * i], normals[3 * i + 1], normals[3 * i + 2]};
    }
    mesh.Triangles.push_back({vertices[0], vertices[1], vertices[2]});
    mesh.Shapes.push_back(LayTriangleFlat(corners, normals ? cornerNormals : nullptr));
    // Negated, so that NaN is turned away as well.
    if (!(mesh.Shapes.back().A > 0)) return 1;
  }
  auto flattener = std::make_unique<MeshFlattener>(std::move(mesh));
  for (const auto& [vertex, place] : _Imposed) flattener->Impose(vertex, {place.X, place.Y});
  if (!flattener->Run(1e-7 * box.GetLow().DistanceTo(box.GetHigh()))) return 1;
  _Flattener = std::move(flattener);

  _Stretches.assign(static_cast<std::size_t>(_VertexCount), {});
  std::vector<double> areas(_Stretches.size());
  for (std::size_t triangle = 0; triangle < _Flattener->GetMesh().Triangles.size(); triangle++) {
    const MeshFlattener::Stretch stretch = _Flattener->GetStretch(triangle);
    const double area = _Flattener->GetArea(triangle);
    // Each triangle adds its stretch to its corners by area, and the division below makes means of
    // the sums: areas 1 and 3 with Most 1.2 and 1 give (1.2 + 3) / 4 = 1.05.
    for (const int vertex : _Flattener->GetMesh().Triangles[triangle]) {
      const auto place = static_cast<std::size_t>(vertex);
      areas[place] += area;
      _Stretches[place].Most += area * stretch.Most;
      _Stretches[place].Least += area * stretch.Least;
    }
  }
  for (std::size_t vertex = 0; vertex < areas.size(); vertex++) {
    _Stretches[vertex].Most /= areas[vertex];
    _Stretches[vertex].Least /= areas[vertex];
  }
  return 0;
}

void ZorParamOperator::GetUVLimits(double* oLimits) const {
  if (!_Flattener || !oLimits) return;
  const auto [lowU, highU] = std::ranges::minmax(_Flattener->GetPlaces(), {}, [](const FlatPoint& place) { return place[0]; });
  const auto [lowV, highV] = std::ranges::minmax(_Flattener->GetPlaces(), {}, [](const FlatPoint& place) { return place[1]; });
  const double limits[] = {lowU[0], highU[0], lowV[1], highV[1]};
  std::ranges::transform(limits, oLimits, [&](double limit) { return _Scale * limit; });
}

int ZorParamOperator::GetUVforVertex(int iVertex, double& oU, double& oV) const {
  if (!_Flattener || iVertex < 0 || iVertex >= _VertexCount) return 0;
  const FlatPoint& place = _Flattener->GetPlaces()[static_cast<std::size_t>(iVertex)];
  oU = _Scale * place[0];
  oV = _Scale * place[1];
  return 1;
}

// Tries the triangles in order and takes the first that holds the place, so one on a shared side
// goes to the lower index. Triangle stays -1 when none does.
ZorParamOperator::Place ZorParamOperator::FindPlace(double iU, double iV) const {
  constexpr double tolerance = 1e-9;  // on the weights, for places on the border
  if (!_Flattener) return {};
  const FlatPoint place = FlatPoint(iU, iV) / _Scale;
  const std::vector<FlatPoint>& places = _Flattener->GetPlaces();
  for (int triangle = 0; triangle < _TriangleCount; triangle++) {
    const int* const vertices = _Triangles + 3 * triangle;
    const FlatPoint& origin = places[static_cast<std::size_t>(vertices[0])];
    Eigen::Matrix2d sides;
    for (int i = 0; i < 2; i++) sides.col(i) = places[static_cast<std::size_t>(vertices[i + 1])] - origin;
    // Solves for the weights of the second and third corner; the first gets what is left of 1. In
    // a triangle (0,0), (2,0), (0,2) the place (0.5, 0.5) has the weights 0.5, 0.25, 0.25.
    const FlatPoint weights = sides.inverse() * (place - origin);
    if (weights.minCoeff() >= -tolerance && weights.sum() <= 1 + tolerance)
      return {triangle, {1 - weights.sum(), weights[0], weights[1]}};
  }
  return {};
}

int ZorParamOperator::GetXYZforUV(double iU, double iV, double& oX, double& oY, double& oZ) const {
  const Place place = FindPlace(iU, iV);
  if (place.Triangle < 0) return 0;
  // The weights are applied to the corners in space, so the answer lies on the plane triangle,
  // even when corner normals were given.
  double position[3] = {0, 0, 0};
  for (int corner = 0; corner < 3; corner++)
    for (int axis = 0; axis < 3; axis++)
      position[axis] += place.Weights[corner] * _Positions[3 * _Triangles[3 * place.Triangle + corner] + axis];
  oX = position[0];
  oY = position[1];
  oZ = position[2];
  return 1;
}

double ZorParamOperator::GetFarther(const Stretch& iStretch) const {
  // Scaled before the choice, as the scale can change it: 1.1 and 0.95 give 1.1, but at scale 0.9
  // they are 0.99 and 0.855, and 0.855 is farther from 1.
  const double most = _Scale * iStretch.Most, least = _Scale * iStretch.Least;
  return most - 1 >= 1 - least ? most : least;
}

int ZorParamOperator::ComputeDistortion(int iVertex, double& oSmallest, double& oLargest, double& oMean) const {
  if (!_Flattener || iVertex >= _VertexCount) return 0;
  oSmallest = HUGE_VAL;
  oLargest = 0;
  double sum = 0, whole = 0;
  for (std::size_t triangle = 0; triangle < _Flattener->GetMesh().Triangles.size(); triangle++) {
    const MeshFlattener::Stretch stretch = _Flattener->GetStretch(triangle);
    const double most = _Scale * stretch.Most, least = _Scale * stretch.Least, area = _Flattener->GetArea(triangle);
    oSmallest = std::min(oSmallest, least);
    oLargest = std::max(oLargest, most);
    // A lone triangle with 1.1 and 0.9 adds 0.01 of its area, so the mean comes to 1 + 0.1 = 1.1.
    sum += area * ((most - 1) * (most - 1) + (least - 1) * (least - 1)) / 2;
    whole += area;
  }
  oMean = 1 + std::sqrt(sum / whole);
  return 1;
}

int ZorParamOperator::GetDistortionforVertex(int iVertex, double& oDistortion) const {
  if (!_Flattener || iVertex < 0 || iVertex >= _VertexCount) return 0;
  oDistortion = GetFarther(_Stretches[static_cast<std::size_t>(iVertex)]);
  return 1;
}

int ZorParamOperator::GetDistortionforUV(double iU, double iV, double& oDistortion) const {
  const Place place = FindPlace(iU, iV);
  if (place.Triangle < 0) return 0;
  Stretch stretch;
  for (int corner = 0; corner < 3; corner++) {
    const Stretch& there = _Stretches[static_cast<std::size_t>(_Triangles[3 * place.Triangle + corner])];
    stretch.Most += place.Weights[corner] * there.Most;
    stretch.Least += place.Weights[corner] * there.Least;
  }
  oDistortion = GetFarther(stretch);
  return 1;
}

int ZorParamOperator::DistributeDistortion(double iRatio, double& oSmallest, double& oLargest, double& oMean) {
  if (!_Flattener || !_Imposed.empty() || !(iRatio >= 0 && iRatio <= 1)) return 0;
  double lengths = 0, squares = 0;
  for (std::size_t triangle = 0; triangle < _Flattener->GetMesh().Triangles.size(); triangle++) {
    const MeshFlattener::Stretch stretch = _Flattener->GetStretch(triangle);
    lengths += _Flattener->GetArea(triangle) * (stretch.Most + stretch.Least);
    squares += _Flattener->GetArea(triangle) * (stretch.Most * stretch.Most + stretch.Least * stretch.Least);
  }
  // The area-weighted sum of (s * Most - 1)² + (s * Least - 1)² is smallest at s = lengths /
  // squares. With both stretches 1.25 throughout, s is 2.5 / 3.125 = 0.8, and ratio 0.5 gives 0.9.
  // The sums use unscaled stretches, so a second call replaces the first one's scale and doesn't
  // multiply it.
  _Scale = 1 + iRatio * (lengths / squares - 1);
  return ComputeDistortion(0, oSmallest, oLargest, oMean);
}
