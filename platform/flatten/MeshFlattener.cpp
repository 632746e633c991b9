/*
 * Lays a triangle mesh out in the plane with little stretch, each triangle measured against its
 * own flat shape. Run finds the borders, makes a conformal start, turns flipped triangles back by
 * rigid relaxation or else starts anew on a circle, fits the whole to imposed places and takes
 * Newton steps down a stretch energy. The stages hand on _Places, the present layout. The
 * conformal start and the Newton steps share one system: PrepareSystem sets it up, AddTriangle
 * fills _Forms and _Slopes, and FindSteps gets _Steps once the forms are factored.
 */
#include "flatten/MeshFlattener.h"

#include <Eigen/Dense>
#include <Eigen/SparseCholesky>
#include <algorithm>
#include <cmath>
#include <numeric>
#include <utility>

#include "math/ZorMathConstants.h"
#include "stream/ZorWatchedRun.h"

// To turn back triangles before the start is given up.
static constexpr int MostTries = 20;

namespace {

// Length of an arc over a chord, from the unit normals at its ends. Half the length of their
// difference is the sine of half the angle between them, and an arc is asin(s) / s times its
// chord. That factor applies just to the part of the chord along the turn, so a line along a
// cylinder keeps its length. Normals 60 degrees apart give s = 0.5 and a factor of 1.047. The
// chord itself is used where the division would lose its meaning or the normals are more than
// about 128 degrees apart.
double GetLengthOnSkin(const ZorMathVector& iChord, const ZorMathVector& iFirstNormal, const ZorMathVector& iLastNormal) {
  const ZorMathVector turn = iLastNormal - iFirstNormal;
  const double sine = turn.Norm() / 2;
  if (sine < 1e-9 || sine > 0.9) return iChord.Norm();
  const double across = iChord * turn / (2 * sine), stretch = std::asin(sine) / sine;
  return std::sqrt(iChord.SquareNorm() + across * across * (stretch * stretch - 1));
}

// From the lengths between the corners 0 and 1, 0 and 2, 1 and 2.
MeshToFlatten::Shape LayFlat(double iFirst, double iSecond, double iThird) {
  // Corner 0 lies at the origin, corner 1 at (a, 0) and corner 2 at (b, c), by the law of cosines:
  // lengths 4, 3 and 5 give b = 0 and c = 3. Lengths on a skin may break the triangle inequality,
  // which would make the root's argument negative. The first length must be above zero.
  const double b = (iFirst * iFirst + iSecond * iSecond - iThird * iThird) / (2 * iFirst);
  return {iFirst, b, std::sqrt(std::max(iSecond * iSecond - b * b, 0.0))};
}

double GetCross(const FlatPoint& iLeft, const FlatPoint& iRight) { return iLeft[0] * iRight[1] - iLeft[1] * iRight[0]; }

// (cosine, sine) of the turn that comes nearest to a sum of turned vectors.
FlatPoint GetTurn(const FlatPoint& iSum) { return iSum.norm() > 0 ? FlatPoint(iSum.normalized()) : FlatPoint(1, 0); }
Eigen::Matrix2d GetRotation(const FlatPoint& iTurn) {
  Eigen::Matrix2d rotation;
  rotation << iTurn[0], -iTurn[1], iTurn[1], iTurn[0];
  return rotation;
}

// Column by column. AddTriangle numbers the rows of its derivatives in the same way, so the two
// must change together.
Eigen::Vector4d GetEntries(const Eigen::Matrix2d& iMap) { return {iMap(0, 0), iMap(1, 0), iMap(0, 1), iMap(1, 1)}; }

}  // namespace

// Without normals the triangle keeps its straight sides. With them it gets the longer sides over
// the skin, unless that costs it more than half its height.
MeshToFlatten::Shape LayTriangleFlat(const ZorMathPoint (&iCorners)[3], const ZorMathVector* iNormals) {
  const auto getLength = [&](int from, int to, bool isChord) {
    const ZorMathVector chord = iCorners[to] - iCorners[from];
    return isChord ? chord.Norm() : GetLengthOnSkin(chord, iNormals[from], iNormals[to]);
  };
  MeshToFlatten::Shape shape = LayFlat(getLength(0, 1, true), getLength(0, 2, true), getLength(1, 2, true));
  if (iNormals) {
    const MeshToFlatten::Shape onSkin = LayFlat(getLength(0, 1, false), getLength(0, 2, false), getLength(1, 2, false));
    if (onSkin.C >= 0.5 * shape.C) shape = onSkin;  // else a sliver whose long side has grown too much
  }
  // A height of zero would make the gradients infinite, as they divide by it.
  shape.C = std::max(shape.C, 1e-6 * shape.A);
  return shape;
}

MeshFlattener::MeshFlattener(MeshToFlatten iMesh) : _Mesh(std::move(iMesh)), _Places(_Mesh.Points.size(), FlatPoint::Zero()) {
  for (const auto& [a, b, c] : _Mesh.Shapes) {
    Eigen::Matrix<double, 3, 2> gradients;
    // Row i is the gradient of the linear function that is 1 at corner i and 0 at the other two.
    // For a = 4, b = 0, c = 3 the rows are (-1/4, -1/3), (1/4, 0) and (0, 1/3). They add up to
    // zero, so shifting a triangle doesn't change its map.
    gradients << -1 / a, (b / a - 1) / c, 1 / a, -b / (a * c), 0, 1 / c;
    _Gradients.push_back(gradients);
    _Areas.push_back(a * c / 2);
  }
  _TotalArea = std::accumulate(_Areas.begin(), _Areas.end(), 0.0);
}

// The answer is true when a layout without flips was reached. iEnough is a length in the plane:
// steps with all coordinates below it count as none.
bool MeshFlattener::Run(double iEnough) {
  if (!(_TotalArea > 0 && std::isfinite(_TotalArea)) || !FindBorders() || !StartConformal()) return false;
  // What stays turned over while the rest takes its shape weighs more and more.
  std::vector<double> weights = _Areas;
  // A triangle that is still turned over after three tries weighs 64 times its area. The first try
  // has the most rounds, as it also has to even out the conformal start.
  for (int tries = 0; tries < MostTries && CountFlips(); tries++) {
    RelaxRigidly(weights, tries == 0 ? 100 : 20, iEnough);
    for (std::size_t triangle = 0; triangle < _Areas.size(); triangle++)
      if (GetStretch(triangle).Least <= 0) weights[triangle] *= 4;
  }
  // The circle replaces all places found so far, so it comes last.
  if (CountFlips() && !StartOnCircle()) return false;
  if (!_Targets.empty()) PlaceOnTargets();
  return StepToMinimum(100, iEnough) && CountFlips() == 0;
}

// Collects the border lines, the longest first, and refuses meshes that aren't one connected piece
// with a border and triangles of one orientation.
bool MeshFlattener::FindBorders() {
  // Each edge as its two triangles run it, which must be once in each sense.
  struct Side {
    int Low, High;
    bool Rises;
    auto operator<=>(const Side&) const = default;
  };
  std::vector<Side> sides;
  for (const MeshTriangle& triangle : _Mesh.Triangles)
    for (int i = 0; i < 3; i++) {
      const int from = triangle[static_cast<std::size_t>(i)], to = triangle[static_cast<std::size_t>((i + 1) % 3)];
      sides.push_back({std::min(from, to), std::max(from, to), from < to});
    }
  std::ranges::sort(sides);
  // Two equal sides mean that an edge has more than two triangles or that two neighbours are
  // oriented differently. After this test an edge has at most two entries, and they differ in
  // Rises.
  if (std::ranges::adjacent_find(sides) != sides.end()) return false;

  const int count = static_cast<int>(_Places.size());
  std::vector<int> pieces(_Places.size());
  std::iota(pieces.begin(), pieces.end(), 0);
  const auto getPiece = [&](int vertex) {
    while (At(pieces, vertex) != vertex) vertex = At(pieces, vertex) = At(pieces, At(pieces, vertex));
    // Each vertex points towards the root of its piece, and every look-up shortens the way there.
    return vertex;
  };
  std::multimap<int, int> next;
  for (std::size_t i = 0; i < sides.size(); i++) {
    const Side& side = sides[i];
    At(pieces, getPiece(side.Low)) = getPiece(side.High);
    // The two entries of an inner edge are neighbours after sorting and are skipped together. An
    // edge without a partner is on the border and is kept in the sense of its triangle.
    if (i + 1 < sides.size() && sides[i + 1].Low == side.Low && sides[i + 1].High == side.High) {
      i++;
      continue;
    }
    next.emplace(side.Rises ? side.Low : side.High, side.Rises ? side.High : side.Low);
  }
  // A vertex that no triangle uses also fails here. Separate pieces could move freely against each
  // other and leave the systems without a single solution.
  for (int vertex = 0; vertex < count; vertex++)
    if (getPiece(vertex) != getPiece(0)) return false;

  while (!next.empty()) {
    std::vector<int> line;
    for (auto at = next.begin(); at != next.end(); at = next.find(line.back())) {
      line.push_back(at->second);
      next.erase(at);
    }
    _Borders.push_back(std::move(line));
  }
  // StartOnCircle takes the first line for the outer border and the rest for holes.
  std::ranges::stable_sort(_Borders, std::greater(), [&](const std::vector<int>& line) { return GetLength(line); });
  return !_Borders.empty();
}

// The line is closed: the sum begins with the edge from the last vertex to the first.
double MeshFlattener::GetLength(const std::vector<int>& iLine) const {
  double length = 0;
  int last = iLine.back();
  for (const int vertex : iLine) length += At(_Mesh.Points, std::exchange(last, vertex)).DistanceTo(At(_Mesh.Points, vertex));
  return length;
}

// The 2 by 2 matrix that takes the triangle from its own flat shape to its places, without the
// shift. It is the identity where the shape is kept. Corner 0 needs no term because the gradients
// add up to zero.
MeshFlattener::Map MeshFlattener::GetMap(std::size_t iTriangle, const std::vector<FlatPoint>& iPlaces) const {
  const MeshTriangle& corners = _Mesh.Triangles[iTriangle];
  const Eigen::Matrix<double, 3, 2>& gradients = _Gradients[iTriangle];
  const FlatPoint& origin = At(iPlaces, corners[0]);
  return (At(iPlaces, corners[1]) - origin) * gradients.row(1) + (At(iPlaces, corners[2]) - origin) * gradients.row(2);
}

MeshFlattener::Stretch MeshFlattener::GetStretch(std::size_t iTriangle) const {
  const Map map = GetMap(iTriangle, _Places);
  // Half the sum and half the difference of the two stretches, which spares a full decomposition.
  // The lesser one is negative when the triangle is turned over: diag(2, 1) has the halves 1.5 and
  // 0.5 and gives 2 and 1, while diag(2, -1) gives 2 and -1.
  const double same = std::hypot(map(0, 0) + map(1, 1), map(1, 0) - map(0, 1)) / 2;
  const double mirrored = std::hypot(map(0, 0) - map(1, 1), map(1, 0) + map(0, 1)) / 2;
  return {same + mirrored, same - mirrored};
}

int MeshFlattener::CountFlips() const {
  int flips = 0;
  // Written so that a stretch that is not a number counts as a flip too.
  for (std::size_t triangle = 0; triangle < _Areas.size(); triangle++) flips += GetStretch(triangle).Least > 0 ? 0 : 1;
  return flips;
}

// The least-squares conformal map that holds two far vertices of the border, with the true area.
bool MeshFlattener::StartConformal() {
  std::vector<int> border;
  for (const std::vector<int>& line : _Borders) border.insert(border.end(), line.begin(), line.end());
  const auto findFarthest = [&](int from) {
    return *std::ranges::max_element(border, {},
                                     [&](int vertex) { return At(_Mesh.Points, vertex).DistanceTo(At(_Mesh.Points, from)); });
  };
  // Two vertices must be held, or the map that shrinks everything to one point would be the best.
  // Far ones fix turn and scale with the least effect of rounding.
  const int first = findFarthest(border[0]), last = findFarthest(first);
  std::vector<bool> held(_Places.size());
  held[static_cast<std::size_t>(first)] = held[static_cast<std::size_t>(last)] = true;
  At(_Places, last) = {At(_Mesh.Points, first).DistanceTo(At(_Mesh.Points, last)), 0};
  PrepareSystem(held);
  Eigen::Matrix4d form;  // of the squared map less twice its determinant
  form << 1, 0, 0, -1, 0, 1, 1, 0, 0, 1, 1, 0, -1, 0, 0, 1;
  // The energy is quadratic, so one step from any places reaches its minimum. The slope at the
  // present places carries the pull of the held vertices, whose own steps are zero.
  for (std::size_t triangle = 0; triangle < _Areas.size(); triangle++) {
    const Eigen::Matrix4d weighted = form * _Areas[triangle];
    AddTriangle(triangle, weighted, weighted * GetEntries(GetMap(triangle, _Places)), false);
  }
  if (!FactorFirmly()) return false;
  FindSteps();
  for (std::size_t vertex = 0; vertex < _Places.size(); vertex++) _Places[vertex] += _Steps[vertex];

  double area = 0;
  // Flipped triangles count as negative area. Area grows with the square of the scale, so a layout
  // with a quarter of the true area is doubled in size.
  for (std::size_t triangle = 0; triangle < _Areas.size(); triangle++)
    area += _Areas[triangle] * GetMap(triangle, _Places).determinant();
  if (area > 0)
    for (FlatPoint& place : _Places) place *= std::sqrt(_TotalArea / area);
  return true;
}

// The longest border on a circle and every other vertex in the middle of its neighbours, holes closed by a vertex each: no
// triangle can be turned over then.
bool MeshFlattener::StartOnCircle() {
  const int vertexCount = static_cast<int>(_Places.size()), count = vertexCount + static_cast<int>(_Borders.size()) - 1;
  std::vector<std::pair<int, int>> links;
  // An inner edge is met from both of its triangles and gets a double weight. It does so in both
  // directions, which keeps the matrix symmetric.
  for (const MeshTriangle& triangle : _Mesh.Triangles)
    for (std::size_t i = 0; i < 3; i++) links.emplace_back(triangle[i], triangle[(i + 1) % 3]);
  for (int hole = 1; hole < static_cast<int>(_Borders.size()); hole++)
    for (const int vertex : At(_Borders, hole)) links.emplace_back(vertexCount + hole - 1, vertex);

  constexpr int onCircle = -1;
  std::vector<int> unknowns(static_cast<std::size_t>(count));
  // The disc gets the area of the skin. Its border vertices are spaced by their distances along
  // the border, in the sense in which the triangles run.
  const double length = GetLength(_Borders[0]), radius = std::sqrt(_TotalArea / ZorPI);
  double run = 0;
  int last = _Borders[0].back();
  for (const int vertex : _Borders[0]) {
    run += At(_Mesh.Points, std::exchange(last, vertex)).DistanceTo(At(_Mesh.Points, vertex));
    const double angle = 2 * ZorPI * run / length;
    At(_Places, vertex) = radius * FlatPoint(std::cos(angle), std::sin(angle));
    At(unknowns, vertex) = onCircle;
  }
  int size = 0;
  for (int& unknown : unknowns)
    if (unknown != onCircle) unknown = size++;

  std::vector<Eigen::Triplet<double>> entries;
  Eigen::MatrixX2d right = Eigen::MatrixX2d::Zero(size, 2);
  // One equation for each free vertex: the number of its links times its place, less its free
  // neighbours, equals the sum of its neighbours on the circle. Places on the circle must be set
  // before this runs.
  const auto link = [&](int from, int to) {
    const int row = At(unknowns, from), column = At(unknowns, to);
    if (row == onCircle) return;
    entries.emplace_back(row, row, 1);
    if (column == onCircle)
      right.row(row) += At(_Places, to).transpose();
    else
      entries.emplace_back(row, column, -1);
  };
  for (const auto& [from, to] : links) {
    link(from, to);
    link(to, from);
  }
  Eigen::SparseMatrix<double> matrix(size, size);
  matrix.setFromTriplets(entries.begin(), entries.end());
  const Eigen::SimplicialLDLT<Eigen::SparseMatrix<double>> solver(matrix);
  if (solver.info() != Eigen::Success) return false;
  const Eigen::MatrixX2d solution = solver.solve(right);
  for (int vertex = 0; vertex < vertexCount; vertex++)
    if (At(unknowns, vertex) != onCircle) At(_Places, vertex) = solution.row(At(unknowns, vertex)).transpose();
  return true;
}

// In turn every triangle takes its own shape, turned as it lies now, and all are joined again by least squares.
void MeshFlattener::RelaxRigidly(const std::vector<double>& iWeights, int iMost, double iEnough) {
  const int size = static_cast<int>(_Places.size()) - 1;  // the first vertex is held
  std::vector<Eigen::Triplet<double>> entries;
  for (std::size_t triangle = 0; triangle < _Areas.size(); triangle++) {
    // The coordinates x and y don't mix in this energy, so one matrix with a row for each vertex
    // serves both, with two right sides.
    const Eigen::Matrix3d weights = iWeights[triangle] * _Gradients[triangle] * _Gradients[triangle].transpose();
    for (int i = 0; i < 3; i++)
      for (int j = 0; j < 3; j++) {
        // Vertex 1 has row 0, and the held vertex 0 gets -1 and drops out. The lower half is
        // enough for the solver.
        const int row = At(_Mesh.Triangles[triangle], i) - 1, column = At(_Mesh.Triangles[triangle], j) - 1;
        if (column >= 0 && row >= column) entries.emplace_back(row, column, weights(i, j));
      }
  }
  Eigen::SparseMatrix<double> matrix(size, size);
  matrix.setFromTriplets(entries.begin(), entries.end());
  // The weights stay fixed during the rounds, so the matrix is factored once and just the right
  // side changes.
  const Eigen::SimplicialLDLT<Eigen::SparseMatrix<double>> solver(matrix);
  if (solver.info() != Eigen::Success) return;
  for (int round = 0; round < iMost; round++) {
    Eigen::MatrixX2d right = Eigen::MatrixX2d::Zero(size, 2);
    for (std::size_t triangle = 0; triangle < _Areas.size(); triangle++) {
      const Map map = GetMap(triangle, _Places);
      // The nearest turn, without mirroring, even for a triangle that is turned over: that is what
      // pulls it back.
      const Map rotation = GetRotation(GetTurn({map(0, 0) + map(1, 1), map(1, 0) - map(0, 1)}));
      // Built from the difference to the present map, so the solution is a step from the present
      // places and tends to zero as the rounds settle.
      const Eigen::Matrix<double, 3, 2> pull = iWeights[triangle] * _Gradients[triangle] * (rotation - map).transpose();
      for (int i = 0; i < 3; i++)
        if (const int row = At(_Mesh.Triangles[triangle], i) - 1; row >= 0) right.row(row) += pull.row(i);
    }
    const Eigen::MatrixX2d steps = solver.solve(right);
    for (int row = 0; row < size; row++) At(_Places, row + 1) += steps.row(row).transpose();
    if (steps.cwiseAbs().maxCoeff() < iEnough) return;
  }
}

// Turns and moves the whole so that it fits the imposed places best.
void MeshFlattener::PlaceOnTargets() {
  FlatPoint from = FlatPoint::Zero(), to = FlatPoint::Zero();
  const auto count = static_cast<double>(_Targets.size());
  for (const auto& [vertex, target] : _Targets) {
    from += At(_Places, vertex) / count;
    to += target / count;
  }
  FlatPoint sum = FlatPoint::Zero();
  for (const auto& [vertex, target] : _Targets) {
    // The sums of dot and cross products are the cosine and sine of the best turn, up to a common
    // factor. For a start (1, 0) and an end (0, 1) they are 0 and 1, a quarter turn. A single
    // target has no direction from its centre, so GetTurn answers no turn and the whole is just
    // shifted.
    const FlatPoint start = At(_Places, vertex) - from, end = target - to;
    sum += FlatPoint(start.dot(end), GetCross(start, end));
  }
  const Eigen::Matrix2d rotation = GetRotation(GetTurn(sum));
  for (FlatPoint& place : _Places) place = to + rotation * (place - from);
}

// With stretches a and b a triangle adds its area times (a^2 + 1/a^2 + b^2 + 1/b^2) / 2. The least
// value is 2, where nothing is stretched, and 2 and 1 give 3.125. It grows without bound as a
// triangle collapses, and a flipped one makes the whole infinite.
double MeshFlattener::GetEnergy(const std::vector<FlatPoint>& iPlaces) const {
  double sum = 0;
  for (std::size_t triangle = 0; triangle < _Areas.size(); triangle++) {
    const Map map = GetMap(triangle, iPlaces);
    const double area = map.determinant();
    if (!(area > 0)) return HUGE_VAL;
    sum += _Areas[triangle] * map.squaredNorm() * (1 + 1 / (area * area)) / 2;
  }
  return sum;
}

void MeshFlattener::AddStretchEnergy(std::size_t iTriangle, bool iHeldOnesMove, double iShare) {
  // The map is a turn by `right`, stretches a and b along the axes, and a turn by `left`.
  const Map map = GetMap(iTriangle, _Places);
  const double same = std::hypot(map(0, 0) + map(1, 1), map(1, 0) - map(0, 1)) / 2;
  const double mirrored = std::hypot(map(0, 0) - map(1, 1), map(1, 0) + map(0, 1)) / 2;
  // The sum and the difference of the two turns. Where a equals b just the sum matters, and any
  // difference will do.
  const double sum = std::atan2(map(1, 0) - map(0, 1), map(0, 0) + map(1, 1));
  const double difference = std::atan2(map(1, 0) + map(0, 1), map(0, 0) - map(1, 1));
  const double left = (sum + difference) / 2, right = (sum - difference) / 2;
  const FlatPoint u0(std::cos(left), std::sin(left)), u1(-u0[1], u0[0]);
  const FlatPoint v0(std::cos(right), -std::sin(right)), v1(-v0[1], v0[0]);

  const double a = same + mirrored, b = same - mirrored, area = a * b;
  // Derivatives of the energy by a and b. They need stretches above zero, which StepToMinimum
  // keeps up.
  const double slopeA = a - 1 / (a * a * a), slopeB = b - 1 / (b * b * b);
  const Eigen::Vector4d first = GetEntries(u0 * v0.transpose()), second = GetEntries(u1 * v1.transpose());
  const Eigen::Vector4d twist = GetEntries(u1 * v0.transpose() - u0 * v1.transpose());
  const Eigen::Vector4d flip = GetEntries(u1 * v0.transpose() + u0 * v1.transpose());
  // The second derivatives split into four directions: a, b, a turn and a mirrored shear. Just the
  // turn can be negative: it is 0 for a = b = 1 and -15 for a = b = 0.5. A share of 0 removes that
  // and leaves the form without negative directions. Written by a, b and area, neither factor has
  // to divide by a - b.
  double twisting = 1 - (a * a - area + b * b) / (area * area * area);
  if (twisting < 0) twisting *= iShare;
  const double flipping = 1 + (a * a + area + b * b) / (area * area * area);
  const Eigen::Matrix4d form = (1 + 3 / (a * a * a * a)) * first * first.transpose() +
                               (1 + 3 / (b * b * b * b)) * second * second.transpose() +
                               twisting / 2 * twist * twist.transpose() + flipping / 2 * flip * flip.transpose();
  AddTriangle(iTriangle, form * _Areas[iTriangle], (slopeA * first + slopeB * second) * _Areas[iTriangle], iHeldOnesMove);
}

double MeshFlattener::GetFirstFlip() const {
  double first = HUGE_VAL;
  for (const MeshTriangle& corners : _Mesh.Triangles) {
    const FlatPoint p = At(_Places, corners[1]) - At(_Places, corners[0]), q = At(_Places, corners[2]) - At(_Places, corners[0]);
    const FlatPoint r = At(_Steps, corners[1]) - At(_Steps, corners[0]), s = At(_Steps, corners[2]) - At(_Steps, corners[0]);
    // Twice the area of the triangle after a fraction t of the step is k0 + k1 t + k2 t^2, and its
    // smallest positive root is where it collapses. For corners (0, 0), (1, 0), (0, 1), the last
    // moving by (0, -2), that is 1 - 2t, so t = 0.5.
    const double k0 = GetCross(p, q), k1 = GetCross(p, s) + GetCross(r, q), k2 = GetCross(r, s);
    const double root = k1 * k1 - 4 * k0 * k2;
    if (root < 0) continue;
    const double sum = -k1 + (k1 > 0 ? -1 : 1) * std::sqrt(root);  // loses no digits
    // The second form of the root also works when k2 is zero, as in that example: 2 * 1 / 4.
    if (k2 != 0 && sum / k2 > 0) first = std::min(first, sum / (2 * k2));
    if (sum != 0 && k0 / sum > 0) first = std::min(first, 2 * k0 / sum);
  }
  return first;
}

// Must come before AddTriangle and FindSteps whenever other vertices are held. The solver keeps
// references into _Mesh and divides it once here, so later rounds just factor anew.
void MeshFlattener::PrepareSystem(const std::vector<bool>& iHeld) {
  _Held = iHeld;
  _Hold = 0;
  _Solver = std::make_unique<HalvingSolver>(_Mesh.Points, _Mesh.Triangles, iHeld);
  _Steps.assign(_Places.size(), FlatPoint::Zero());
  _Forms.resize(_Areas.size());
  _Slopes.resize(_Areas.size());
}

void MeshFlattener::AddTriangle(std::size_t iTriangle, const Eigen::Matrix4d& iForm, const Eigen::Vector4d& iSlope,
                                bool iHeldOnesMove) {
  const Eigen::Matrix<double, 3, 2>& gradients = _Gradients[iTriangle];
  Eigen::Matrix<double, 4, 6> derivatives = Eigen::Matrix<double, 4, 6>::Zero();
  for (int corner = 0; corner < 3; corner++)
    for (int column = 0; column < 2; column++)
      for (int row = 0; row < 2; row++) derivatives(2 * column + row, 2 * corner + row) = gradients(corner, column);
  // Written over and not added to, so a pass over all triangles can be repeated with another
  // share.
  HalvingSolver::Form& form = _Forms[iTriangle];
  form = derivatives.transpose() * iForm * derivatives;
  form.diagonal().array() += _Hold;
  _Slopes[iTriangle] = derivatives.transpose() * iSlope;
  // The solver leaves out held vertices, so the effect of their given steps on the free corners
  // must go into the slope. Those steps have to be in _Steps before this call.
  if (!iHeldOnesMove) return;
  Eigen::Matrix<double, 6, 1> known = Eigen::Matrix<double, 6, 1>::Zero();
  for (int corner = 0; corner < 3; corner++) {
    const auto vertex = static_cast<std::size_t>(At(_Mesh.Triangles[iTriangle], corner));
    if (_Held[vertex]) known.segment<2>(2 * corner) = _Steps[vertex];
  }
  _Slopes[iTriangle] += form * known;
}

// Rounding can make the system lose its sense: it is held more firmly then.
bool MeshFlattener::FactorFirmly() {
  for (int tries = 0; !_Solver->Factor(_Forms); tries++) {
    if (tries == 6) return false;
    // Adds 99 times the hold, which makes it 100 times as strong: 1e-10 becomes 1e-8, and so on
    // for up to six times. _Hold keeps the new value for the triangles added in later rounds.
    const double more = std::max(_Hold, 1e-12) * 99;
    for (HalvingSolver::Form& form : _Forms) form.diagonal().array() += more;
    _Hold += more;
  }
  return true;
}

void MeshFlattener::FindSteps() {
  std::vector<FlatPoint> right(_Places.size(), FlatPoint::Zero());
  for (std::size_t triangle = 0; triangle < _Areas.size(); triangle++)
    for (int corner = 0; corner < 3; corner++)
      At(right, At(_Mesh.Triangles[triangle], corner)) -= _Slopes[triangle].segment<2>(2 * corner);
  _Solver->Solve(right);
  // Held vertices keep the steps given to them, as the solver doesn't work out their entries.
  for (std::size_t vertex = 0; vertex < right.size(); vertex++)
    if (!_Held[vertex]) _Steps[vertex] = right[vertex];
}

// The share is that of the negative second derivatives which is kept. With all of them few steps reach the end, but only near it
// do they lead downhill.
bool MeshFlattener::SolveStep(bool iHeldOnesMove, double& ioShare) {
  const auto add = [&] {
    for (std::size_t triangle = 0; triangle < _Areas.size(); triangle++) AddStretchEnergy(triangle, iHeldOnesMove, ioShare);
  };
  add();
  // A failed factoring means the full second derivatives aren't positive here. The caller's share
  // is then set to 0 as well and stays so until StepToMinimum raises it again.
  if (ioShare > 0 && !_Solver->Factor(_Forms)) {
    ioShare = 0;
    add();
  }
  if (ioShare == 0 && !FactorFirmly()) return false;
  FindSteps();
  return true;
}

// Needs a start without flips. Imposed vertices go to their places as far as each step can, all in the same proportion.
bool MeshFlattener::StepToMinimum(int iMost, double iEnough) {
  std::vector<bool> held(_Places.size());
  for (const auto& [vertex, target] : _Targets) held[static_cast<std::size_t>(vertex)] = true;
  PrepareSystem(held);
  // With no target the whole can shift and turn at no cost, with one it can still turn. The small
  // hold makes such a system solvable.
  if (_Targets.size() < 2) _Hold = 1e-10;
  bool hasArrived = _Targets.empty();
  int slowRounds = 0;
  double share = 0;
  for (int round = 1; round <= iMost; round++) {
    ZorGoOn();
    // The rest of the way to the targets, set anew each round because a step may be cut short.
    // After arrival it is zero.
    for (const auto& [vertex, target] : _Targets) At(_Steps, vertex) = target - At(_Places, vertex);
    if (!SolveStep(!hasArrived, share)) return false;
    // Takes effect in the next round: the full second derivatives are tried in rounds 4, 8 and so
    // on, and stay in use until factoring fails.
    if (hasArrived && round % 4 == 3) share = 1;

    double longest = 0;
    for (const FlatPoint& step : _Steps) longest = std::max(longest, step.cwiseAbs().maxCoeff());
    const double before = GetEnergy(_Places);
    const std::vector<FlatPoint> start = _Places;
    // Stops short of the first collapse: if that comes at half the step, the ratio is 0.45.
    double ratio = std::min(1.0, 0.9 * GetFirstFlip()), after = 0;
    for (int tries = 0;; tries++) {
      for (std::size_t vertex = 0; vertex < start.size(); vertex++) _Places[vertex] = start[vertex] + ratio * _Steps[vertex];
      after = GetEnergy(_Places);
      // After arrival the energy may not rise beyond rounding. On the way it may grow up to
      // fourfold, as pulling vertices to their targets can cost stretch.
      if (std::isfinite(after) && (after <= before * (1 + 1e-12) || (!hasArrived && after < 4 * before))) break;
      // No fraction of the step helps. The places go back, and they are good enough only if the
      // step was already small.
      if (tries > 30) {
        _Places = start;
        return hasArrived && longest < 1e3 * iEnough;
      }
      ratio /= 2;
    }
    // Only a whole step brings the vertices to their targets. Setting them exactly removes the
    // rounding and makes their later steps zero.
    if (ratio == 1 && !hasArrived) {
      hasArrived = true;
      for (const auto& [vertex, target] : _Targets) At(_Places, vertex) = target;
    }
    // A shortened step says nothing about how near the minimum is, so the whole one is asked for.
    if (hasArrived && ratio == 1 && longest < iEnough) return true;
    // On the way to places that can't be reached triangles are stretched without end.
    if (!hasArrived && after > 1e6 * _TotalArea) return false;
    // Strongly stretched skins creep on for long where nothing is left to win.
    slowRounds = hasArrived && before - after < 1e-4 * (after - 2 * _TotalArea) ? slowRounds + 1 : 0;
    // A round is slow when it wins less than a ten-thousandth of the energy above the least
    // possible, twice the total area. Five in a row are needed, and any better round starts the
    // count again.
    if (slowRounds == 5) return true;
  }
  // Running out of rounds still leaves a usable layout once the targets are reached, as each
  // accepted step had finite energy.
  return hasArrived;
}
