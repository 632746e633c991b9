#include "mesh/FaceMesher.h"

#include <algorithm>
#include <cmath>

#include "math/ZorMathConstants.h"

namespace {

// A lattice planned to the very limits would fail some of its tests, and every point put into it would break them again beside
// it.
constexpr double PlannedSag = 0.95, PlannedStep = 0.85;
constexpr std::int64_t GridMargin = PlaneTriangulation::Size / 64;
constexpr double LeastGap = 0.45;  // between the lattice and the border, in units
constexpr int MostPasses = 60;
constexpr double LeastMiss = 1e-7;  // between a point in space and its parameters on the surface, worth mending

std::size_t At(int iNumber) { return static_cast<std::size_t>(iNumber); }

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

// How far the surface bends away from a cell of the parameters, by its second derivatives along the normal.
struct Bend {
  double U = 0, UV = 0, V = 0;
};

// Rows of the lattice lie this many units apart in v, and every second one is moved by half a unit along u: equilateral
// triangles.
constexpr double RowHeight = ZorSQRT3 / 2;

double CountCells(int iAxis, double iUnits) {
  return iUnits <= 1 + 1e-6 ? 1 : std::ceil(iUnits / (iAxis == 1 ? RowHeight : 1) - 1e-6);
}

// With p = bend along u x cell^2 / (8 x sag) and q the same along v, such a triangle lies (p / 4 + q)^2 / q sags off the surface;
// a low one, with q below p / 4, only as far as its long side, p. Answers the largest p for a q.
double LargestAlongU(double iAlongV) { return iAlongV <= 0.25 ? 1 : 4 * (std::sqrt(iAlongV) - iAlongV); }

// The number of cells in both directions that keeps the sag with the fewest cells, from the least numbers on.
void ChooseCells(const Bend& iWholeFace, double iSag, const double (&iLeast)[2], double (&oCells)[2]) {
  const double a = iWholeFace.U / 8 / iSag, b = iWholeFace.UV / 4 / iSag, c = iWholeFace.V / 8 / iSag;
  double best = 1e300;
  const double last = std::max(iLeast[1], std::ceil(2 * std::sqrt(c) + b)) + 1;
  for (double v = iLeast[1]; v <= last; v = std::max(v + 1, std::floor(v * 1.02))) {
    // A single row has no points inside: its triangles reach across whole cells.
    const double alongV = c / (v * v), left = v < 2 ? 1 - alongV : LargestAlongU(alongV);
    if (left <= 0) continue;
    const double half = b / v / (v < 2 ? 2 : 4);
    const double u = std::max(iLeast[0], std::ceil((half + std::sqrt(half * half + left * a)) / left - 1e-9));
    if (u * v >= best) continue;
    best = u * v;
    oCells[0] = u;
    oCells[1] = v;
  }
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

void StretchedParameter::Assign(std::vector<double>&& iPlaces, const std::vector<double>& iDensities) {
  _Params = std::move(iPlaces);
  _Units.assign(1, 0);
  for (std::size_t place = 1; place < _Params.size(); place++)
    _Units.push_back(_Units.back() + (_Params[place] - _Params[place - 1]) * iDensities[place - 1]);
}

double StretchedParameter::Map(const std::vector<double>& iFrom, const std::vector<double>& iTo, double iValue) {
  std::size_t place = 1;
  while (place + 1 < iFrom.size() && iFrom[place] < iValue) place++;
  return iTo[place - 1] + (iTo[place] - iTo[place - 1]) * ((iValue - iFrom[place - 1]) / (iFrom[place] - iFrom[place - 1]));
}

FaceMesher::FaceMesher(const MeshSurface& iSurface, const MeshLimits& iLimits, const std::vector<ZorMathPoint>& iVertices)
    : _Surface(iSurface),
      _Limits(iLimits),
      _Vertices(iVertices),
      _LeastCosine(std::cos(std::min(iLimits.Angle * (1 + 1e-6), ZorPI))) {}

bool FaceMesher::Run(const std::vector<FaceBorderLine>& iBorder, bool iTestsSides, bool iIsRough) {
  _IsRough = iIsRough;
  MeasureBox(iBorder);
  if (!(_Low[0] < _High[0]) || !(_Low[1] < _High[1])) return false;
  MakeScales();
  MakeBorder(iBorder);
  InsertBorder();
  FixBorder();
  if (!_Divisions.empty()) return true;
  std::vector<std::pair<int, int>> ends, twice;
  for (const Piece& piece : _Pieces) ends.push_back(std::minmax(piece.From, piece.To));
  std::sort(ends.begin(), ends.end());
  for (std::size_t place = 1; place < ends.size(); place++)
    if (ends[place] == ends[place - 1]) twice.push_back(ends[place]);
  for (auto& [from, to] : twice) {
    // The triangulation has numbers of its own.
    from = static_cast<int>(std::find(_NodeOf.begin(), _NodeOf.end(), from) - _NodeOf.begin());
    to = static_cast<int>(std::find(_NodeOf.begin(), _NodeOf.end(), to) - _NodeOf.begin());
  }
  if (!_Plane->FindInside(twice)) return false;
  if (iTestsSides) TestSides();
  if (!_Divisions.empty()) return true;
  TestBorder();
  if (!_Divisions.empty()) return true;
  InsertLattice();
  Refine();
  if (!_Divisions.empty()) return true;
  CollectTriangles();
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

std::vector<double> FaceMesher::ChoosePlaces(int iDirection) const {
  const double low = _Low[iDirection], high = _High[iDirection];
  std::vector<double> breaks;
  if (!_Surface.IsFlat()) _Surface.FindBreaks(iDirection, low, high, breaks);
  constexpr std::size_t MostIntervals = 16;
  if (breaks.size() >= MostIntervals) {
    breaks.clear();
    for (std::size_t interval = 1; interval < MostIntervals; interval++)
      breaks.push_back(low + (high - low) * static_cast<double>(interval) / MostIntervals);
  }
  breaks.insert(breaks.begin(), low);
  breaks.push_back(high);
  const int perInterval = _Surface.IsFlat() ? 1 : breaks.size() == 2 ? 4 : breaks.size() < 5 ? 3 : 2;
  std::vector<double> places = {low};
  for (std::size_t interval = 1; interval < breaks.size(); interval++)
    for (int part = 1; part <= perInterval; part++)
      places.push_back(breaks[interval - 1] + (breaks[interval] - breaks[interval - 1]) * part / perInterval);
  places.back() = high;
  return places;
}

// Finds how long triangles may be in both directions all over the face, and stretches the parameters by it.
void FaceMesher::MakeScales() {
  std::vector<double> places[2] = {ChoosePlaces(0), ChoosePlaces(1)};
  const std::size_t count[2] = {places[0].size() - 1, places[1].size() - 1};
  const double extent[2] = {_High[0] - _Low[0], _High[1] - _Low[1]};

  std::vector<Bend> bends;
  std::vector<std::array<double, 2>> least;  // densities for step and angle
  Bend most;
  double mean[2] = {0, 0};  // speed
  for (std::size_t u = 0; u < count[0]; u++)
    for (std::size_t v = 0; v < count[1]; v++) {
      // In the middle of each part, but at the outer ends of the first and last one: there curvature is often greatest.
      const auto choose = [&](int axis, std::size_t part) {
        if (count[axis] > 1 && part == 0) return places[axis].front() + 1e-6 * extent[axis];
        if (count[axis] > 1 && part + 1 == count[axis]) return places[axis].back() - 1e-6 * extent[axis];
        return (places[axis][part] + places[axis][part + 1]) / 2;
      };
      const SurfaceDerivatives local = _Surface.Derivatives(choose(0, u), choose(1, v));
      const double speed[2] = {local.U.Norm(), local.V.Norm()};
      const ZorMathVector across = local.U ^ local.V;
      const double area = across.Norm();
      Bend bend;
      if (!_Surface.IsFlat() && area > 1e-12 * speed[0] * speed[1] && area > 0)
        bend = {std::abs(across * local.UU) / area, std::abs(across * local.UV) / area, std::abs(across * local.VV) / area};
      bends.push_back(bend);
      most.U = std::max(most.U, bend.U);
      most.UV = std::max(most.UV, bend.UV);
      most.V = std::max(most.V, bend.V);
      const double turn[2] = {std::hypot(bend.U / std::max(speed[0], 1e-300), bend.UV / std::max(speed[1], 1e-300)),
                              std::hypot(bend.V / std::max(speed[1], 1e-300), bend.UV / std::max(speed[0], 1e-300))};
      std::array<double, 2> density;
      for (std::size_t axis = 0; axis < 2; axis++) {
        // At a pole lengths vanish and turns lose their meaning: no piece is wanted for them.
        const bool isPole = area <= 1e-6 * std::max(speed[0], speed[1]) * std::max(speed[0], speed[1]);
        density[axis] = std::max(speed[axis] / (PlannedStep * _Limits.Step), isPole ? 0 : turn[axis] / _Limits.Angle);
        mean[axis] += speed[axis] / static_cast<double>(count[0] * count[1]);
      }
      least.push_back(density);
    }

  // Shares of the sag for both directions, from the lattice of equal cells that would do for the whole face.
  double leastCells[2], cells[2] = {1, 1};
  for (std::size_t axis = 0; axis < 2; axis++) {
    double density = 0;
    for (const std::array<double, 2>& wanted : least) density = std::max(density, wanted[axis]);
    leastCells[axis] = std::max({1.0, _Limits.LeastLines[axis] - 1.0, CountCells(axis, density * extent[axis])});
  }
  const double sag = PlannedSag * _Limits.Sag;
  ChooseCells({most.U * extent[0] * extent[0], most.UV * extent[0] * extent[1], most.V * extent[1] * extent[1]}, sag, leastCells,
              cells);
  const double size[2] = {extent[0] / cells[0], extent[1] / cells[1] / (cells[1] > 1 ? RowHeight : 1)};
  const double partU = most.U * size[0] * size[0] + most.UV * size[0] * size[1],
               partV = most.V * size[1] * size[1] + most.UV * size[0] * size[1];
  const double share[2] = {std::max(partU / (8 * sag), 1e-3), std::max(partV / (8 * sag), 1e-3)};

  for (std::size_t axis = 0; axis < 2; axis++) {
    _Demand.Densities[axis].clear();
    for (std::size_t place = 0; place < bends.size(); place++) {
      const Bend& bend = bends[place];
      const double along = (axis == 0 ? bend.U : bend.V) + bend.UV * size[1 - axis] / size[axis];
      _Demand.Densities[axis].push_back(std::max(std::sqrt(along / (8 * sag * share[axis])), least[place][axis]));
    }
    _Demand.Places[axis].assign(places[axis].begin(), places[axis].end() - 1);
  }

  // Each part of a direction gets what its most demanding place wants.
  std::vector<double> densities[2];
  double units[2] = {0, 0};
  for (int axis = 0; axis < 2; axis++) {
    for (std::size_t part = 0; part < count[axis]; part++) {
      double density = 0;
      for (std::size_t other = 0; other < count[1 - axis]; other++)
        density = std::max(density, axis == 0 ? _Demand.At(0, part, other) : _Demand.At(1, other, part));
      densities[axis].push_back(density);
      units[axis] += density * (places[axis][part + 1] - places[axis][part]);
    }
    units[axis] = std::max(units[axis], _Limits.LeastLines[axis] > 2 ? _Limits.LeastLines[axis] - 1.0 : 0.0);
  }
  // A direction without a limit is one unit long, or shorter when the pieces along the other one are longer than the face is
  // wide.
  const double length[2] = {mean[0] * extent[0], mean[1] * extent[1]};
  double wanted[2];
  for (int axis = 0; axis < 2; axis++) {
    const int other = 1 - axis;
    const double otherPiece = length[other] / std::max(units[other], 1.0);
    wanted[axis] = units[axis] >= 1 ? units[axis] : std::max(length[axis] / std::max({length[axis], otherPiece, 1e-300}), 1e-6);
  }
  for (int axis = 0; axis < 2; axis++) {
    double sum = 0;
    for (std::size_t part = 0; part < count[axis]; part++)
      sum += densities[axis][part] * (places[axis][part + 1] - places[axis][part]);
    for (double& density : densities[axis]) density += std::max(wanted[axis] - sum, 0.0) / extent[axis];
    _Scales[axis].Assign(std::move(places[axis]), densities[axis]);
  }
  _GridPerUnit =
      static_cast<double>(PlaneTriangulation::Size - 2 * GridMargin) / std::max(_Scales[0].GetLength(), _Scales[1].GetLength());
}

// Lines of the lattice along a direction that one of them may stand for, where the surface needs fewer than at its most demanding
// place: towards the poles of a sphere, say. `iParamAcross` is the other parameter. A power of two.
int FaceMesher::CoarseningAt(int iDirection, double iParamAcross) const {
  const std::vector<double>& across = _Demand.Places[1 - iDirection];
  std::size_t place = across.size() - 1;
  while (place > 0 && across[place] > iParamAcross) place--;
  double largest = 0;
  for (std::size_t along = 0; along < _Demand.Places[iDirection].size(); along++) {
    const auto wantedAt = [&](std::size_t other) {
      return iDirection == 0 ? _Demand.At(0, along, other) : _Demand.At(1, other, along);
    };
    double most = 0;
    for (std::size_t other = 0; other < across.size(); other++) most = std::max(most, wantedAt(other));
    double local = wantedAt(place);
    if (place > 0) local = std::max(local, wantedAt(place - 1));
    if (place + 1 < across.size()) local = std::max(local, wantedAt(place + 1));
    if (most > 0) largest = std::max(largest, local / most);
  }
  int lines = 1;
  while (lines < 64 && largest * lines * 2 <= 1) lines *= 2;
  return lines;
}

void FaceMesher::SetUnits(Node& ioNode) const {
  for (int axis = 0; axis < 2; axis++) ioNode.Units[axis] = _Scales[axis].ToUnits(ioNode.Param[axis]);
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
  // Every 64th point first, then those between: neighbours on a line in a row would make needles that have to be turned again.
  std::size_t stride = 64;
  const auto insert = [&](std::size_t number) {
    PlaneTriangulation::Point place = ToGrid(_Nodes[number].Units);
    // Different vertices at one place of the grid are moved apart by its smallest step.
    for (int attempt = 0; attempt < 9; attempt++) {
      const int vertex = _Plane->Insert({place.X + attempt % 3, place.Y + attempt / 3});
      if (At(vertex) < _NodeOf.size()) continue;
      _NodeOf.push_back(static_cast<int>(number));
      return;
    }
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
  std::vector<int> pointOf(_Nodes.size(), -1);
  for (std::size_t point = 4; point < _NodeOf.size(); point++) pointOf[At(_NodeOf[point])] = static_cast<int>(point);
  for (const Piece& piece : _Pieces) {
    const int from = pointOf[At(piece.From)], to = pointOf[At(piece.To)];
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

// A crescent between two arcs turns inside out when its lines are too coarse: then the face lies on the wrong side of them.
void FaceMesher::TestSides() {
  std::vector<int> pointOf(_Nodes.size(), -1);
  for (std::size_t point = 4; point < _NodeOf.size(); point++) pointOf[At(_NodeOf[point])] = static_cast<int>(point);
  for (const Piece& piece : _Pieces) {
    if (piece.Edge < 0) continue;
    const int from = pointOf[At(piece.From)], to = pointOf[At(piece.To)];
    const bool isRight = piece.IsReversed ? _Plane->IsInsideLeftOf(to, from) : _Plane->IsInsideLeftOf(from, to);
    if (!isRight) _Divisions.push_back({piece.Edge, piece.Number, true});
  }
}

// Along the border the curves were divided for themselves; the normals of this face may turn faster than they do.
void FaceMesher::TestBorder() {
  if (_Surface.IsFlat()) return;
  for (const Piece& piece : _Pieces) {
    double sag;
    if (piece.Edge >= 0 && Excess(piece.From, piece.To, sag) > 1) _Divisions.push_back({piece.Edge, piece.Number, false});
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

int FaceMesher::AddInnerNode(const double (&iParam)[2], bool iKeepsAway) {
  Node node;
  std::copy_n(iParam, 2, node.Param);
  SetUnits(node);
  const PlaneTriangulation::Point place = ToGrid(node.Units);
  const PlaneTriangulation::Location location = _Plane->Locate(place, _Plane->GetLastTriangle());
  const PlaneTriangulation::Triangle& triangle = _Plane->GetTriangles()[At(location.Triangle)];
  if (!triangle.IsInside || location.Feature >= 3 || (location.Feature >= 0 && triangle.IsFixed[location.Feature])) return -1;
  if (iKeepsAway && IsNearBorder(node.Units, triangle)) return -1;
  if (!_Surface.PointAndNormal(node.Param[0], node.Param[1], node.Point, node.Normal)) node.Normal = {};
  _Plane->Insert(place, location);
  _Nodes.push_back(node);
  _NodeOf.push_back(static_cast<int>(_Nodes.size()) - 1);
  return _NodeOf.back();
}

void FaceMesher::InsertLattice() {
  int cells[2];
  std::vector<double> params[2], between;
  for (int axis = 0; axis < 2; axis++) {
    const double length = _Scales[axis].GetLength();
    cells[axis] = static_cast<int>(std::max(CountCells(axis, length), _Limits.LeastLines[axis] - 1.0));
    for (int line = 0; line <= cells[axis]; line++) params[axis].push_back(_Scales[axis].ToParam(length * line / cells[axis]));
    if (axis == 0)
      for (int line = 0; line < cells[axis]; line++)
        between.push_back(_Scales[axis].ToParam(length * (line + 0.5) / cells[axis]));
  }
  if (cells[0] < 2 || cells[1] < 2) return;
  std::vector<int> coarsening[2];  // along u for each line of v, and the other way
  for (int axis = 0; axis < 2; axis++)
    for (const double param : params[1 - axis]) coarsening[axis].push_back(CoarseningAt(axis, param));

  // From a coarse lattice to the fine one, so that points come into triangles of about their own size.
  int stride = 1;
  while (stride < std::max(cells[0], cells[1])) stride *= 2;
  for (; stride > 0; stride /= 2)
    for (int u = stride; u < cells[0]; u += stride)
      for (int step = stride; step < cells[1]; step += stride) {
        const int v = (u / stride) % 2 ? step : (cells[1] - 1) / stride * stride + stride - step;
        if (u % (2 * stride) == 0 && v % (2 * stride) == 0) continue;
        if (u % coarsening[0][At(v)] || v % coarsening[1][At(u)]) continue;
        AddInnerNode({v % 2 ? between[At(u)] : params[0][At(u)], params[1][At(v)]}, true);
      }
}

// The middle of the line between two nodes as the triangulation sees it. From a pole it runs along the other node's parameter
// line.
void FaceMesher::FindMiddle(const Node& iFrom, const Node& iTo, double (&oParam)[2]) const {
  for (int axis = 0; axis < 2; axis++)
    oParam[axis] = _Scales[axis].ToParam(iFrom.FreeAxis == axis ? iTo.Units[axis]
                                         : iTo.FreeAxis == axis ? iFrom.Units[axis]
                                                                : (iFrom.Units[axis] + iTo.Units[axis]) / 2);
}

// By how many times a side breaks the limits; up to 1 it keeps them. The sag is signed.
double FaceMesher::Excess(int iFrom, int iTo, double& oSag) const {
  const Node &from = _Nodes[At(iFrom)], &to = _Nodes[At(iTo)];
  oSag = 0;
  const double length = from.Point.DistanceTo(to.Point);
  if (length <= _Limits.LeastLength) return 0;
  double excess = length / _Limits.Step * (1 - 1e-9);
  if (_Surface.IsFlat() || _IsRough) return excess;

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

void FaceMesher::Refine() {
  std::vector<std::array<double, 2>> wanted;
  for (int pass = 0; pass < MostPasses; pass++) {
    wanted.clear();
    for (PlaneTriangulation::Triangle& triangle : _Plane->GetTriangles()) {
      if (!triangle.IsNew) continue;
      triangle.IsNew = false;
      if (!triangle.IsInside) continue;
      int node[3];
      for (int corner = 0; corner < 3; corner++) node[corner] = _NodeOf[At(triangle.Vertex[corner])];
      double worst = 1, sags[3] = {0, 0, 0}, largest = -1;
      int side = -1, largestSide = -1;
      for (int tested = 0; tested < 3; tested++) {
        const Node &from = _Nodes[At(node[tested])], &to = _Nodes[At(node[(tested + 1) % 3])];
        if (from.Vertex >= 0 && from.Vertex == to.Vertex) continue;  // along a pole
        const double excess = Excess(node[tested], node[(tested + 1) % 3], sags[tested]);
        if (excess > worst) {
          worst = excess;
          side = tested;
        }
        if (!triangle.IsFixed[tested] && std::abs(sags[tested]) > largest) {
          largest = std::abs(sags[tested]);
          largestSide = tested;
        }
      }
      if (side < 0 && LargestSag(sags) > _Limits.Sag) side = largestSide;
      if (side < 0) continue;
      const int from = node[side], to = node[(side + 1) % 3];
      if (triangle.IsFixed[side]) {
        DivideBorder(from, to, false);
        continue;
      }
      double middle[2];
      FindMiddle(_Nodes[At(from)], _Nodes[At(to)], middle);
      wanted.push_back({middle[0], middle[1]});
    }
    if (!_Divisions.empty() || wanted.empty()) return;
    for (const auto& [u, v] : wanted) AddInnerNode({u, v}, false);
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
      if (!triangle.IsFixed[(omitted + 1) % 3] && !triangle.IsFixed[(omitted + 2) % 3])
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
