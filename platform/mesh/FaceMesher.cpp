#include "mesh/FaceMesher.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "math/ZorMathConstants.h"
#include "mesh/MeshIndex.h"
#include "stream/ZorWatchedRun.h"

namespace {

constexpr std::int64_t GridMargin = PlaneTriangulation::Size / 64;
constexpr double LeastGap = 0.45;  // between the lattice and the border, in units
constexpr int MostPasses = 60;
constexpr double LeastMiss = 1e-7;  // between a point in space and its parameters on the surface, worth mending

double SquareDistance(const double (&iFirst)[2], const double (&iSecond)[2]) {
  const double x = iSecond[0] - iFirst[0], y = iSecond[1] - iFirst[1];
  return x * x + y * y;
}

double SquareDistanceToSegment(const double (&iPoint)[2], const double (&iStart)[2], const double (&iEnd)[2]) {
  const double x = iEnd[0] - iStart[0], y = iEnd[1] - iStart[1];
  const double share =
      std::clamp(((iPoint[0] - iStart[0]) * x + (iPoint[1] - iStart[1]) * y) / std::max(x * x + y * y, 1e-300), 0.0, 1.0);
  return SquareDistance(iPoint, {iStart[0] + share * x, iStart[1] + share * y});
}

// The farthest that a triangle lies off a surface of constant bends, from the sags in the middles of its sides. Where all three
// bend the same way that is inside it, up to a third farther than at the sides.
double LargestSag(const double (&iSags)[3]) {
  const double a = std::abs(iSags[0]), b = std::abs(iSags[1]), c = std::abs(iSags[2]);
  const bool isOneWay = (iSags[0] > 0) == (iSags[1] > 0) && (iSags[1] > 0) == (iSags[2] > 0);
  if (!isOneWay || a + b <= c || b + c <= a || c + a <= b) return std::max({a, b, c});
  return 4 * a * b * c / (2 * (a * b + b * c + c * a) - (a * a + b * b + c * c));
}

}  // namespace

FaceMesher::FaceMesher(const MeshSurface& iSurface, const MeshLimits& iLimits, const std::vector<ZorMathPoint>& iVertices)
    : _Surface(iSurface),
      _Limits(iLimits),
      _Vertices(iVertices),
      _LeastCosine(std::cos(std::min(iLimits.Angle * (1 + 1e-6), ZorPI))) {}

bool FaceMesher::Run(const std::vector<FaceBorderLine>& iBorder, bool iTestsSides, bool iIsRough) {
  ZorGoOn();
  _IsRough = iIsRough;
  MeasureBox(iBorder);
  if (!(_Low[0] < _High[0]) || !(_Low[1] < _High[1])) return false;
  _Lattice.emplace(_Surface, _Limits, _Low, _High);
  if (!_Limits.StepAt && _Lattice->IsTooFine()) return false;
  _GridPerUnit =
      static_cast<double>(PlaneTriangulation::Size - 2 * GridMargin) / std::max(_Lattice->GetLength(0), _Lattice->GetLength(1));
  MakeBorder(iBorder);
  // Where a surface winds too much, borders may lie nowhere on it.
  if (!std::ranges::all_of(_Nodes, [](const Node& node) { return std::isfinite(node.Units[0]) && std::isfinite(node.Units[1]); }))
    return false;
  InsertBorder();
  FixBorder();
  if (!_Divisions.empty()) return true;
  if (!_Plane->FindInside(FindTwice())) return false;
  if (iTestsSides) TestSides();
  if (!_Divisions.empty()) return true;
  TestBorder();
  if (!_Divisions.empty()) return true;
  AddLattice();
  Refine();
  if (!_Divisions.empty()) return true;
  CollectTriangles();
  return !_Triangles.empty();
}

// Where the step changes from place to place, sag and angle have a lattice of their own.
void FaceMesher::AddLattice() {
  if (!_Limits.StepAt) {
    for (const auto& [u, v] : _Lattice->ListPoints()) AddInnerNode({u, v}, true, _Plane->GetLastTriangle());
    return;
  }
  if (!_Surface.IsFlat()) {
    MeshLimits withoutStep = _Limits;
    withoutStep.Step = ZorMathInfinite;
    for (const auto& [u, v] : SurfaceLattice(_Surface, withoutStep, _Low, _High).ListPoints())
      if (_Limits.StepAt(_Surface.Point(u, v), 3 * _Limits.Step) > 3 * _Limits.Step)
        AddInnerNode({u, v}, true, _Plane->GetLastTriangle());
  }
  for (const auto& [u, v] : _Lattice->ListPointsByPlace()) AddInnerNode({u, v}, true, _Plane->GetLastTriangle());
}

bool FaceMesher::IsNarrow(double iArea, double iBorderLength) {
  constexpr double leastWidth = 4.0 / PlaneTriangulation::Size;  // of the length: neighbours may move apart by a step each
  return 2 * iArea < leastWidth * iBorderLength * iBorderLength;
}

// The nodes of each loop of the border in the order that has the face on the left; nothing when they meet.
std::vector<std::vector<int>> FaceMesher::ChainBorder() const {
  std::vector<int> next(_Nodes.size(), -1);
  for (const Piece& piece : _Pieces) {
    const auto [from, to] = piece.IsReversed ? std::pair(piece.To, piece.From) : std::pair(piece.From, piece.To);
    if (piece.Edge < 0 || next[At(from)] >= 0) return {};
    next[At(from)] = to;
  }
  std::vector<std::vector<int>> loops;
  for (std::size_t first = 0; first < next.size(); first++) {
    if (next[first] < 0) continue;
    std::vector<int>& loop = loops.emplace_back();
    auto node = static_cast<int>(first);
    for (int following; (following = std::exchange(next[At(node)], -1)) >= 0; node = following) loop.push_back(node);
    if (node != static_cast<int>(first)) return {};
  }
  return loops;
}

bool FaceMesher::RunNarrow(const std::vector<FaceBorderLine>& iBorder) {
  MeasureBox(iBorder);
  if (!(_Low[0] < _High[0]) || !(_Low[1] < _High[1])) return false;
  _Lattice.emplace(_Surface, _Limits, _Low, _High);
  MakeBorder(iBorder);
  const std::vector<std::vector<int>> loops = ChainBorder();
  if (loops.empty() || loops.size() > 2) return false;
  std::vector<int> round = loops[0];
  const auto distance = [&](int first, int second) { return _Nodes[At(first)].Point.DistanceTo(_Nodes[At(second)].Point); };
  const auto nodeAt = [&](std::size_t place) { return round[place % round.size()]; };

  // From the shortest way across the face, both sides are followed to its other end; round a ring, back to that way.
  std::size_t left = 0, right = 1;
  if (loops.size() == 2) {
    std::vector<int> other = loops[1];
    std::ranges::rotate(other, std::ranges::min_element(other, {}, [&](int node) { return distance(round[0], node); }));
    round.push_back(round[0]);
    round.insert(round.end(), other.begin(), other.end());
    round.push_back(other[0]);
    left = round.size() - 1;
    right = round.size();
    _Chords.push_back({nodeAt(left), nodeAt(right), -1});
  } else {
    double shortest = 1e300;
    for (std::size_t place = 0; place < round.size(); place++)
      for (const std::size_t step : {1, 2})
        if (const double length = distance(nodeAt(place), nodeAt(place + step)); length < shortest) {
          shortest = length;
          left = place;
          right = place + step;
        }
    if (right == left + 2) _Triangles.push_back({nodeAt(left), nodeAt(left + 1), nodeAt(right)});
  }
  for (left += round.size(), right += round.size(); _Triangles.size() + 2 < round.size();) {
    if (!_Triangles.empty()) _Chords.push_back({nodeAt(left), nodeAt(right), -1});
    const bool isLeft = distance(nodeAt(left - 1), nodeAt(right)) < distance(nodeAt(left), nodeAt(right + 1));
    _Triangles.push_back({nodeAt(left), nodeAt(right), nodeAt(isLeft ? left - 1 : right + 1)});
    isLeft ? left-- : right++;
  }
  return !_Triangles.empty();
}

void FaceMesher::MeasureBox(const std::vector<FaceBorderLine>& iBorder) {
  for (int axis = 0; axis < 2; axis++) {
    _Low[axis] = 1e300;
    _High[axis] = -1e300;
    for (const FaceBorderLine& line : iBorder)
      for (const FaceBorderLine::Point& point : line.Points) {
        _Low[axis] = std::min(_Low[axis], point.Param[axis]);
        _High[axis] = std::max(_High[axis], point.Param[axis]);
      }
  }
}

void FaceMesher::SetUnits(Node& ioNode) const {
  for (int axis = 0; axis < 2; axis++) ioNode.Units[axis] = _Lattice->ToUnits(axis, ioNode.Param[axis]);
}

PlaneTriangulation::Point FaceMesher::ToGrid(const double (&iUnits)[2]) const {
  return {GridMargin + std::llround(iUnits[0] * _GridPerUnit), GridMargin + std::llround(iUnits[1] * _GridPerUnit)};
}

int FaceMesher::AddBorderNode(const FaceBorderLine::Point& iPoint) {
  Node node;
  node.Vertex = iPoint.Vertex;
  std::copy_n(iPoint.Param, 2, node.Param);
  SetUnits(node);
  _Nodes.push_back(node);
  return static_cast<int>(_Nodes.size()) - 1;
}

// The node at which another line already came to this vertex. Two lines may miss each other by their tolerance; but at a seam or
// a pole one vertex has several places far apart in the parameters, which must stay several nodes.
int FaceMesher::FindBorderNode(const FaceBorderLine::Point& iPoint) const {
  const ZorMathPoint& vertex = _Vertices[At(iPoint.Vertex)];
  const auto missOf = [&](double u, double v) { return (_Surface.Point(u, v) - vertex).Norm(); };
  int nearest = -1;
  double least = 1e300;
  for (std::size_t known = 0; known < _Nodes.size(); known++) {
    const Node& node = _Nodes[known];
    if (node.Vertex != iPoint.Vertex) continue;
    const double square = SquareDistance(node.Param, iPoint.Param);
    if (square >= least) continue;
    const double u = (node.Param[0] + iPoint.Param[0]) / 2, v = (node.Param[1] + iPoint.Param[1]) / 2;
    const double miss = missOf(node.Param[0], node.Param[1]) + missOf(iPoint.Param[0], iPoint.Param[1]);
    if (square > 0 && missOf(u, v) > 2 * miss + LeastMiss) continue;
    least = square;
    nearest = static_cast<int>(known);
  }
  return nearest;
}

void FaceMesher::MakeBorder(const std::vector<FaceBorderLine>& iBorder) {
  // Both ends of a pole first: they are one point in space and two here.
  std::vector<std::array<int, 2>> ends(iBorder.size());
  for (std::size_t number = 0; number < iBorder.size(); number++) {
    const FaceBorderLine& line = iBorder[number];
    if (line.Edge >= 0) continue;
    ends[number] = {AddBorderNode(line.Points.front()), AddBorderNode(line.Points.back())};
    const auto extent = [&](int axis) { return std::abs(line.Points.back().Param[axis] - line.Points.front().Param[axis]); };
    for (const int node : ends[number]) _Nodes[At(node)].FreeAxis = extent(0) > extent(1) ? 0 : 1;
  }
  for (std::size_t number = 0; number < iBorder.size(); number++) {
    const FaceBorderLine& line = iBorder[number];
    if (line.Edge < 0) continue;
    for (const std::size_t end : {0, 1}) {
      const FaceBorderLine::Point& point = end ? line.Points.back() : line.Points.front();
      const int known = FindBorderNode(point);
      ends[number][end] = known >= 0 ? known : AddBorderNode(point);
    }
  }
  for (std::size_t number = 0; number < iBorder.size(); number++) {
    const FaceBorderLine& line = iBorder[number];
    // An edge that the border runs twice on one curve, into the face and back, has its points once.
    const bool isAgain = line.Edge >= 0 && std::any_of(iBorder.begin(), iBorder.begin() + static_cast<std::ptrdiff_t>(number),
                                                       [&](const FaceBorderLine& earlier) { return earlier.Edge == line.Edge; });
    int from = ends[number][0];
    for (std::size_t point = 1; point < line.Points.size(); point++) {
      int to = ends[number][1];
      if (point + 1 < line.Points.size()) {
        to = isAgain ? FindBorderNode(line.Points[point]) : -1;
        if (to < 0) to = AddBorderNode(line.Points[point]);
      }
      _Pieces.push_back({from, to, line.Edge, static_cast<int>(point) - 1, line.IsReversed});
      from = to;
    }
  }
  _BorderNodes = _Nodes.size();

  for (Node& node : _Nodes) SettleOnSurface(node);
}

// Finds the normal, and better parameters where the curve on the surface runs beside the one in space.
void FaceMesher::SettleOnSurface(Node& ioNode) const {
  ioNode.Point = _Vertices[At(ioNode.Vertex)];
  ZorMathPoint onSurface;
  const bool hasNormal =
      ioNode.FreeAxis < 0 && _Surface.PointAndNormal(ioNode.Param[0], ioNode.Param[1], onSurface, ioNode.Normal);
  if (!hasNormal) {
    // Near a pole the normal tells where it tends to.
    double place[2];
    for (int axis = 0; axis < 2; axis++)
      place[axis] =
          ioNode.Param[axis] + (axis == ioNode.FreeAxis ? 0 : 1e-4 * ((_Low[axis] + _High[axis]) / 2 - ioNode.Param[axis]));
    if (!_Surface.PointAndNormal(place[0], place[1], onSurface, ioNode.Normal)) ioNode.Normal = {};
    ioNode.Miss = ioNode.Point - _Surface.Point(ioNode.Param[0], ioNode.Param[1]);
    return;
  }
  for (int step = 0; step < 3 && (ioNode.Point - onSurface).SquareNorm() > LeastMiss * LeastMiss; step++) {
    const SurfaceDerivatives local = _Surface.Derivatives(ioNode.Param[0], ioNode.Param[1]);
    const ZorMathVector miss = ioNode.Point - onSurface;
    const double uu = local.U.SquareNorm(), uv = local.U * local.V, vv = local.V.SquareNorm(), determinant = uu * vv - uv * uv;
    if (determinant <= 1e-12 * uu * vv) break;
    ioNode.Param[0] += (vv * (local.U * miss) - uv * (local.V * miss)) / determinant;
    ioNode.Param[1] += (uu * (local.V * miss) - uv * (local.U * miss)) / determinant;
    _Surface.PointAndNormal(ioNode.Param[0], ioNode.Param[1], onSurface, ioNode.Normal);
    if ((ioNode.Point - onSurface).SquareNorm() > 0.25 * miss.SquareNorm()) break;  // it lies off the surface itself
  }
  ioNode.Miss = ioNode.Point - onSurface;
}

void FaceMesher::InsertBorder() {
  _Plane = std::make_unique<PlaneTriangulation>(4 * _Nodes.size());
  _NodeOf.assign(4, -1);
  _PointOf.assign(_Nodes.size(), -1);
  // Every 64th point first, then those between: neighbours on a line in a row would make needles that have to be turned again.
  std::size_t stride = 64;
  const auto insert = [&](std::size_t number) {
    const PlaneTriangulation::Point place = ToGrid(_Nodes[number].Units);
    int vertex = _Plane->Insert(place);
    // Different vertices at one place of the grid are moved apart by its smallest step, each to its own side: lines that run
    // beside each other, as those of a slit do, must not cross.
    if (At(vertex) < _NodeOf.size()) {
      constexpr PlaneTriangulation::Point steps[8] = {{1, 0}, {1, 1}, {0, 1}, {-1, 1}, {-1, 0}, {-1, -1}, {0, -1}, {1, -1}};
      const int known = _NodeOf[At(vertex)];
      const double(&own)[2] = _Nodes[number].Units;
      const double(&other)[2] = known < 0 ? own : _Nodes[At(known)].Units;
      const auto way = static_cast<int>(std::lround(4 / ZorPI * std::atan2(own[1] - other[1], own[0] - other[0])));
      for (int attempt = 0; attempt < 8 && At(vertex) < _NodeOf.size(); attempt++) {
        const PlaneTriangulation::Point& step = steps[At((way + 8 + (attempt % 2 ? 1 : -1) * ((attempt + 1) / 2)) % 8)];
        vertex = _Plane->Insert({place.X + step.X, place.Y + step.Y});
      }
      if (At(vertex) < _NodeOf.size()) return;
    }
    _NodeOf.push_back(static_cast<int>(number));
    _PointOf[number] = vertex;
  };
  for (std::size_t number = 0; number < _Nodes.size(); number += stride) insert(number);
  for (; stride > 1; stride /= 2)
    for (std::size_t number = stride / 2; number < _Nodes.size(); number += stride) insert(number);
}

void FaceMesher::DivideBorder(int iFrom, int iTo, bool iIsCrossing) {
  for (const Piece& piece : _Pieces)
    if (piece.Edge >= 0 && ((piece.From == iFrom && piece.To == iTo) || (piece.From == iTo && piece.To == iFrom) ||
                            (iFrom == iTo && (piece.From == iFrom || piece.To == iFrom))))
      _Divisions.push_back({piece.Edge, piece.Number, iIsCrossing});
}

void FaceMesher::FixBorder() {
  for (const Piece& piece : _Pieces) {
    const int from = _PointOf[At(piece.From)], to = _PointOf[At(piece.To)];
    if (from == to || from < 0 || to < 0) {
      if (piece.Edge >= 0) _Divisions.push_back({piece.Edge, piece.Number, true});
      continue;
    }
    const auto [first, second] = _Plane->Fix(from, to);
    if (first < 0) continue;
    // Lines that cross are too coarse: the true ones don't.
    if (piece.Edge >= 0) _Divisions.push_back({piece.Edge, piece.Number, true});
    DivideBorder(_NodeOf[At(first)], _NodeOf[At(second)], true);
  }
}

// Pieces that the border runs there and back, as points of the triangulation.
std::vector<std::pair<int, int>> FaceMesher::FindTwice() const {
  std::vector<std::pair<int, int>> ends, twice;
  for (const Piece& piece : _Pieces) ends.push_back(std::minmax(_PointOf[At(piece.From)], _PointOf[At(piece.To)]));
  std::sort(ends.begin(), ends.end());
  for (std::size_t place = 1; place < ends.size(); place++)
    if (ends[place] == ends[place - 1]) twice.push_back(ends[place]);
  return twice;
}

// A crescent between two arcs turns inside out when its lines are too coarse: then the face lies on the wrong side of them.
void FaceMesher::TestSides() {
  for (const Piece& piece : _Pieces) {
    if (piece.Edge < 0) continue;
    const int from = _PointOf[At(piece.From)], to = _PointOf[At(piece.To)];
    const bool isRight = piece.IsReversed ? _Plane->IsInsideLeftOf(to, from) : _Plane->IsInsideLeftOf(from, to);
    if (!isRight) _Divisions.push_back({piece.Edge, piece.Number, true});
  }
}

// Along the border the curves were divided for themselves; the normals of this face may turn faster than they do.
void FaceMesher::TestBorder() {
  if (_Surface.IsFlat()) return;
  for (const Piece& piece : _Pieces) {
    double sag;
    if (piece.Edge >= 0 && Excess(piece.From, piece.To, true, sag) > 1) _Divisions.push_back({piece.Edge, piece.Number, false});
  }
}

bool FaceMesher::IsNearBorder(const double (&iUnits)[2], const PlaneTriangulation::Triangle& iTriangle) const {
  for (int side = 0; side < 3; side++) {
    const int from = _NodeOf[At(iTriangle.Vertex[side])], to = _NodeOf[At(iTriangle.Vertex[(side + 1) % 3])];
    if (At(from) < _BorderNodes && SquareDistance(iUnits, _Nodes[At(from)].Units) < LeastGap * LeastGap) return true;
    if (iTriangle.IsFixed[side] &&
        SquareDistanceToSegment(iUnits, _Nodes[At(from)].Units, _Nodes[At(to)].Units) < LeastGap * LeastGap)
      return true;
  }
  return false;
}

void FaceMesher::AddInnerNode(const double (&iParam)[2], bool iKeepsAway, int iNear) {
  Node node;
  std::copy_n(iParam, 2, node.Param);
  SetUnits(node);
  const PlaneTriangulation::Point place = ToGrid(node.Units);
  const PlaneTriangulation::Location location = _Plane->Locate(place, iNear);
  const PlaneTriangulation::Triangle& triangle = _Plane->GetTriangles()[At(location.Triangle)];
  if (!triangle.IsInside || location.Feature >= 3 || (location.Feature >= 0 && triangle.IsFixed[location.Feature])) return;
  if (iKeepsAway && IsNearBorder(node.Units, triangle)) return;
  if (!_Surface.PointAndNormal(node.Param[0], node.Param[1], node.Point, node.Normal)) node.Normal = {};
  _Plane->Insert(place, location);
  _Nodes.push_back(node);
  _NodeOf.push_back(static_cast<int>(_Nodes.size()) - 1);
}

// The middle of the line between two nodes as the triangulation sees it. From a pole it runs along the other node's parameter
// line.
void FaceMesher::FindMiddle(const Node& iFrom, const Node& iTo, double (&oParam)[2]) const {
  for (int axis = 0; axis < 2; axis++)
    oParam[axis] = _Lattice->ToParam(axis, iFrom.FreeAxis == axis ? iTo.Units[axis]
                                           : iTo.FreeAxis == axis ? iFrom.Units[axis]
                                                                  : (iFrom.Units[axis] + iTo.Units[axis]) / 2);
}

// By how many times a side breaks the limits; up to 1 it keeps them. The sag is signed.
double FaceMesher::Excess(int iFrom, int iTo, bool iIsOnBorder, double& oSag) const {
  const Node &from = _Nodes[At(iFrom)], &to = _Nodes[At(iTo)];
  oSag = 0;
  const double length = from.Point.DistanceTo(to.Point);
  if (length <= _Limits.LeastLength) return 0;
  double excess = length / _Limits.Step * (1 - 1e-9);
  if (excess > 1 && _Limits.StepAt)
    excess = length / std::max(_Limits.Step, _Limits.StepAt(from.Point + 0.5 * (to.Point - from.Point), length));
  // Where the border misses the surface by more than a step, no point on the surface is near enough to it.
  if (excess > 1 && 2 * (from.Point - from.Miss).DistanceTo(to.Point - to.Miss) < length) excess = 1;
  if (_Surface.IsFlat() || (_IsRough && iIsOnBorder)) return excess;

  const bool touchesPole = from.FreeAxis >= 0 || to.FreeAxis >= 0;
  const double square = SquareDistance(from.Units, to.Units);
  if (!touchesPole && square > 1e-3 && from.Normal * to.Normal < _LeastCosine)
    excess = std::max(excess, from.Normal.GetAngleTo(to.Normal) / _Limits.Angle);

  // Between the places on the surface: what border points miss it by is no sag. At a pole that is where the other node's
  // parameter line ends.
  const auto onSurface = [&](const Node& node, const Node& other) {
    if (node.FreeAxis < 0) return node.Point - node.Miss;
    return node.FreeAxis == 0 ? _Surface.Point(other.Param[0], node.Param[1]) : _Surface.Point(node.Param[0], other.Param[1]);
  };
  const ZorMathPoint start = onSurface(from, to);
  const ZorMathVector chord = onSurface(to, from) - start;
  // A surface of constant bend lies this far off; short sides need no closer look.
  oSag = chord * (to.Normal - from.Normal) / 8;
  if (touchesPole || square > 2.5 || std::abs(oSag) > 0.8 * _Limits.Sag) {
    double middle[2];
    FindMiddle(from, to, middle);
    const ZorMathVector offset = _Surface.Point(middle[0], middle[1]) - (start + 0.5 * chord);
    const ZorMathVector normal = touchesPole ? (from.FreeAxis >= 0 ? to.Normal : from.Normal) : from.Normal + to.Normal;
    const double size = normal.Norm();
    oSag = size > 1e-3 ? offset * normal / size : offset.Norm();
  }
  return std::max(excess, std::abs(oSag) / _Limits.Sag * (1 - 1e-9));
}

// The side to divide where a triangle breaks the limits, else -1.
int FaceMesher::FindFailingSide(const PlaneTriangulation::Triangle& iTriangle) const {
  double worst = 1, sags[3] = {0, 0, 0}, largest = -1;
  int failing = -1, bentMost = -1;  // that one among the sides that may be divided here
  for (int side = 0; side < 3; side++) {
    if (IsAlongPole(iTriangle, side)) continue;
    const double excess = Excess(_NodeOf[At(iTriangle.Vertex[side])], _NodeOf[At(iTriangle.Vertex[(side + 1) % 3])],
                                 iTriangle.IsFixed[side], sags[side]);
    if (excess > worst) {
      worst = excess;
      failing = side;
    }
    if (!iTriangle.IsFixed[side] && std::abs(sags[side]) > largest) {
      largest = std::abs(sags[side]);
      bentMost = side;
    }
  }
  return failing < 0 && LargestSag(sags) > _Limits.Sag ? bentMost : failing;
}

// Tests every triangle once, then those that changed, until all are good or the border has to be divided first.
void FaceMesher::Refine() {
  struct Wanted {
    double Param[2];
    int Triangle;
  };
  std::vector<Wanted> wanted;
  for (int pass = 0; pass < MostPasses; pass++) {
    wanted.clear();
    std::vector<PlaneTriangulation::Triangle>& triangles = _Plane->GetTriangles();
    for (std::size_t number = 0; number < triangles.size(); number++) {
      PlaneTriangulation::Triangle& triangle = triangles[number];
      if (!std::exchange(triangle.IsNew, false) || !triangle.IsInside) continue;
      const int side = FindFailingSide(triangle);
      if (side < 0) continue;
      const int from = _NodeOf[At(triangle.Vertex[side])], to = _NodeOf[At(triangle.Vertex[(side + 1) % 3])];
      if (triangle.IsFixed[side]) {
        DivideBorder(from, to, false);
        continue;
      }
      Wanted& middle = wanted.emplace_back(Wanted{{}, static_cast<int>(number)});
      FindMiddle(_Nodes[At(from)], _Nodes[At(to)], middle.Param);
    }
    if (!_Divisions.empty() || wanted.empty()) return;
    for (const Wanted& middle : wanted) AddInnerNode(middle.Param, false, middle.Triangle);
  }
}

bool FaceMesher::IsAlongPole(const PlaneTriangulation::Triangle& iTriangle, int iSide) const {
  const int vertex = _Nodes[At(_NodeOf[At(iTriangle.Vertex[iSide])])].Vertex;
  return vertex >= 0 && vertex == _Nodes[At(_NodeOf[At(iTriangle.Vertex[(iSide + 1) % 3])])].Vertex;
}

// Triangles with two corners at one pole have no area and are left out: their neighbours on both sides meet.
void FaceMesher::CollectTriangles() {
  const std::vector<PlaneTriangulation::Triangle>& all = _Plane->GetTriangles();
  const auto poleSide = [&](const PlaneTriangulation::Triangle& triangle) {
    for (int side = 0; side < 3; side++)
      if (IsAlongPole(triangle, side)) return side;
    return -1;
  };
  // Two poles at the ends of one edge may leave several such triangles in a row beside it.
  const auto leadsToBorder = [&](std::size_t number, int side) {
    while (!all[number].IsFixed[side]) {
      const auto next = At(all[number].Neighbour[side]);
      const int omitted = poleSide(all[next]);
      if (omitted < 0) return false;
      const int back = static_cast<int>(std::ranges::find(all[next].Neighbour, static_cast<int>(number)) - all[next].Neighbour);
      side = 3 - omitted - back;
      number = next;
    }
    return true;
  };
  for (std::size_t number = 0; number < all.size(); number++) {
    const PlaneTriangulation::Triangle& triangle = all[number];
    if (!triangle.IsInside) continue;
    std::array<int, 3> nodes;
    for (std::size_t corner = 0; corner < 3; corner++) nodes[corner] = _NodeOf[At(triangle.Vertex[corner])];
    const auto addChord = [&](int from, int to, int twin) {
      if ((At(from) < _BorderNodes && At(to) < _BorderNodes) || _Nodes[At(from)].FreeAxis >= 0 || _Nodes[At(to)].FreeAxis >= 0)
        _Chords.push_back({from, to, twin});
    };
    if (const int omitted = poleSide(triangle); omitted >= 0) {
      if (!leadsToBorder(number, (omitted + 1) % 3) && !leadsToBorder(number, (omitted + 2) % 3))
        addChord(nodes[At(omitted)], nodes[At((omitted + 2) % 3)], nodes[At((omitted + 1) % 3)]);
      continue;
    }
    _Triangles.push_back(nodes);
    for (int side = 0; side < 3; side++) {
      const int across = triangle.Neighbour[side];
      if (!triangle.IsFixed[side] && At(across) > number && poleSide(all[At(across)]) < 0)
        addChord(nodes[At(side)], nodes[At((side + 1) % 3)], -1);
    }
  }
}
