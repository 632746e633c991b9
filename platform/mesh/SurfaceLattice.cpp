#include "mesh/SurfaceLattice.h"

#include <algorithm>
#include <cmath>

#include "math/ZorMathConstants.h"
#include "mesh/MeshIndex.h"

namespace {

// A lattice planned to the very limits would fail some of its tests, and every point put into it would break them again beside
// it.
constexpr double PlannedSag = 0.95, PlannedStep = 0.85;
// Rows lie this many units apart in v, and every second one is moved by half a unit along u: equilateral triangles.
constexpr double RowHeight = ZorSQRT3 / 2;
constexpr double MostPoints = 3e7;
// Parts narrower than this share of the whole belong to their neighbours.
constexpr double NarrowestPart = 1e-4;

}  // namespace

SurfaceLattice::SurfaceLattice(const MeshSurface& iSurface, const MeshLimits& iLimits, const double (&iLow)[2],
                               const double (&iHigh)[2])
    : _Surface(iSurface), _Limits(iLimits) {
  for (const int axis : {0, 1}) ChoosePlaces(axis, iLow[axis], iHigh[axis]);
  Measure();
  ShareSag();
  Stretch();
}

double SurfaceLattice::Map(const std::vector<double>& iFrom, const std::vector<double>& iTo, double iValue) {
  std::size_t place = 1;
  while (place + 1 < iFrom.size() && iFrom[place] < iValue) place++;
  return iTo[place - 1] + (iTo[place] - iTo[place - 1]) * ((iValue - iFrom[place - 1]) / (iFrom[place] - iFrom[place - 1]));
}

void SurfaceLattice::ChoosePlaces(int iAxis, double iLow, double iHigh) {
  std::vector<double> breaks;
  if (!_Surface.IsFlat()) _Surface.FindBreaks(iAxis, iLow, iHigh, breaks);
  // Files have knots so near to each other that the surface turns between them at once: no lattice is fine enough for that.
  const double shortest = NarrowestPart * (iHigh - iLow);
  double last = iLow;
  std::erase_if(breaks, [&](double iBreak) {
    if (iBreak - last < shortest || iHigh - iBreak < shortest) return true;
    last = iBreak;
    return false;
  });
  constexpr std::size_t MostIntervals = 16;
  if (breaks.size() >= MostIntervals) {
    breaks.clear();
    for (std::size_t interval = 1; interval < MostIntervals; interval++)
      breaks.push_back(iLow + (iHigh - iLow) * static_cast<double>(interval) / MostIntervals);
  }
  const int perInterval = _Surface.IsFlat() ? 1 : breaks.empty() ? 4 : breaks.size() < 3 ? 3 : 2;
  breaks.push_back(iHigh);
  std::vector<double>& places = _Places[iAxis];
  places = {iLow};
  for (const double next : breaks) {
    const double from = places.back();
    for (int part = 1; part < perInterval; part++) places.push_back(from + (next - from) * part / perInterval);
    places.push_back(next);
  }
}

// Finds the bends of each part, and the sides that step and angle want there.
void SurfaceLattice::Measure() {
  // In the middle of each part, but at the outer ends of the first and last one: there curvature is often greatest. Not in a
  // narrow part that was left out there: an extended surface may go on straight in it.
  const auto choose = [&](int axis, std::size_t part) {
    const std::vector<double>& places = _Places[axis];
    if (places.size() > 2 && part == 0) return places.front() + NarrowestPart * ExtentAlong(axis);
    if (places.size() > 2 && part + 2 == places.size()) return places.back() - NarrowestPart * ExtentAlong(axis);
    return (places[part] + places[part + 1]) / 2;
  };
  for (std::size_t u = 0; u < PartsAlong(0); u++)
    for (std::size_t v = 0; v < PartsAlong(1); v++) {
      const SurfaceDerivatives local = _Surface.Derivatives(choose(0, u), choose(1, v));
      const double speed[2] = {std::max(local.U.Norm(), 1e-300), std::max(local.V.Norm(), 1e-300)};
      const ZorMathVector across = local.U ^ local.V;
      const double area = across.Norm(), fastest = std::max(speed[0], speed[1]);
      Bend bend;
      if (!_Surface.IsFlat() && area > 1e-12 * speed[0] * speed[1])
        bend = {std::abs(across * local.UU) / area, std::abs(across * local.UV) / area, std::abs(across * local.VV) / area};
      _Bends.push_back(bend);
      _Most = {std::max(_Most.U, bend.U), std::max(_Most.UV, bend.UV), std::max(_Most.V, bend.V)};

      // At a pole lengths vanish and turns of the normal lose their meaning: nothing is wanted for them.
      const bool isPole = area <= 1e-6 * fastest * fastest;
      const double turn[2] = {std::hypot(bend.U / speed[0], bend.UV / speed[1]),
                              std::hypot(bend.V / speed[1], bend.UV / speed[0])};
      std::array<double, 2>& wanted = _Wanted.emplace_back();
      for (const int axis : {0, 1}) {
        wanted[At(axis)] = std::max(speed[axis] / (PlannedStep * _Limits.Step), isPole ? 0 : turn[axis] / _Limits.Angle);
        _Length[axis] += speed[axis] * ExtentAlong(axis) / static_cast<double>(PartsAlong(0) * PartsAlong(1));
      }
    }
}

double SurfaceLattice::CountCells(int iAxis, double iUnits) {
  return iUnits <= 1 + 1e-6 ? 1 : std::ceil(iUnits / (iAxis == 1 ? RowHeight : 1) - 1e-6);
}

// With p = bend along u x cell^2 / (8 x sag) and q the same along v, an equal-sided triangle of the lattice lies (p / 4 + q)^2 /
// q sags off the surface; a low one, with q below p / 4, only as far as its long side, p. Answers the largest p for a q.
double SurfaceLattice::LargestAlongU(double iAlongV) { return iAlongV <= 0.25 ? 1 : 4 * (std::sqrt(iAlongV) - iAlongV); }

// The fewest equal cells that would do for the whole box.
void SurfaceLattice::ChooseCells(double (&oCells)[2]) const {
  double least[2];
  for (const int axis : {0, 1}) {
    double wanted = 0;
    for (const std::array<double, 2>& part : _Wanted) wanted = std::max(wanted, part[At(axis)]);
    least[axis] = std::max(CountCells(axis, wanted * ExtentAlong(axis)), _Limits.LeastLines[axis] - 1.0);
  }
  const double extent[2] = {ExtentAlong(0), ExtentAlong(1)}, sag = PlannedSag * _Limits.Sag;
  const double a = _Most.U * extent[0] * extent[0] / (8 * sag), b = _Most.UV * extent[0] * extent[1] / (4 * sag),
               c = _Most.V * extent[1] * extent[1] / (8 * sag);
  double best = 1e300;
  const double last = std::max(least[1], std::ceil(2 * std::sqrt(c) + b)) + 1;
  for (double v = least[1]; v <= last; v = std::max(v + 1, std::floor(v * 1.02))) {
    // A single row has no points inside: its triangles reach across whole cells.
    const double alongV = c / (v * v), left = v < 2 ? 1 - alongV : LargestAlongU(alongV);
    if (left <= 0) continue;
    const double half = b / v / (v < 2 ? 2 : 4);
    const double u = std::max(least[0], std::ceil((half + std::sqrt(half * half + left * a)) / left - 1e-9));
    if (u * v >= best) continue;
    best = u * v;
    oCells[0] = u;
    oCells[1] = v;
  }
}

// Gives each direction the share of the sag that it has in the best lattice of equal cells, then each part the sides it wants for
// it.
void SurfaceLattice::ShareSag() {
  double cells[2] = {1, 1};
  ChooseCells(cells);
  const double size[2] = {ExtentAlong(0) / cells[0], ExtentAlong(1) / cells[1] / (cells[1] > 1 ? RowHeight : 1)};
  const auto bendAlong = [&](const Bend& bend, int axis) {
    return (axis == 0 ? bend.U : bend.V) + bend.UV * size[1 - axis] / size[axis];
  };
  for (const int axis : {0, 1}) {
    const double sag = std::max(bendAlong(_Most, axis) * size[axis] * size[axis] / 8, 1e-3 * PlannedSag * _Limits.Sag);
    for (std::size_t part = 0; part < _Wanted.size(); part++) {
      double& wanted = _Wanted[part][At(axis)];
      wanted = std::max(wanted, std::sqrt(bendAlong(_Bends[part], axis) / (8 * sag)));
    }
  }
}

void SurfaceLattice::Stretch() {
  // Along each direction a part gets what its most demanding place across wants.
  std::vector<double> densities[2];
  double units[2] = {0, 0};
  for (const int axis : {0, 1})
    for (std::size_t along = 0; along < PartsAlong(axis); along++) {
      double density = 0;
      for (std::size_t across = 0; across < PartsAlong(1 - axis); across++)
        density = std::max(density, WantedAt(axis, along, across));
      densities[axis].push_back(density);
      units[axis] += density * (_Places[axis][along + 1] - _Places[axis][along]);
    }
  for (const int axis : {0, 1}) {
    // Without a limit a direction is one unit long; less when the sides along the other one are longer than the face is wide.
    double least = 1;
    if (_Limits.LeastLines[axis] > 2)
      least = _Limits.LeastLines[axis] - 1;
    else if (units[axis] < 1)
      least =
          std::max(_Length[axis] / std::max({_Length[axis], _Length[1 - axis] / std::max(units[1 - axis], 1.0), 1e-300}), 1e-6);
    const double missing = std::max(least - units[axis], 0.0) / ExtentAlong(axis);
    // Parts that are straight want nothing, but their places have to stay apart.
    const double lowest = 1e-3 * units[axis] / ExtentAlong(axis);
    _Units[axis] = {0};
    for (std::size_t along = 0; along < PartsAlong(axis); along++)
      _Units[axis].push_back(_Units[axis].back() + std::max(densities[axis][along] + missing, lowest) *
                                                       (_Places[axis][along + 1] - _Places[axis][along]));
  }
}

// Of the lattice's lines along a direction one in so many will do at this place across, a power of two: towards the poles of a
// sphere, say, where lines run together.
int SurfaceLattice::CoarseningAt(int iAxis, double iParamAcross) const {
  const std::vector<double>& places = _Places[1 - iAxis];
  std::size_t across = PartsAlong(1 - iAxis) - 1;
  while (across > 0 && places[across] > iParamAcross) across--;
  double largest = 0;
  for (std::size_t along = 0; along < PartsAlong(iAxis); along++) {
    double most = 0, local = 0;
    for (std::size_t other = 0; other < PartsAlong(1 - iAxis); other++) {
      const double wanted = WantedAt(iAxis, along, other);
      most = std::max(most, wanted);
      if (other + 1 >= across && other <= across + 1) local = std::max(local, wanted);
    }
    if (most > 0) largest = std::max(largest, local / most);
  }
  int lines = 1;
  while (lines < 64 && largest * lines * 2 <= 1) lines *= 2;
  return lines;
}

bool SurfaceLattice::IsTooFine() const { return CountCells(0, GetLength(0)) * CountCells(1, GetLength(1)) > MostPoints; }

std::array<int, 2> SurfaceLattice::GetCells() const {
  std::array<int, 2> cells;
  for (const int axis : {0, 1})
    cells[At(axis)] = static_cast<int>(std::max(CountCells(axis, GetLength(axis)), _Limits.LeastLines[axis] - 1.0));
  return cells;
}

// Parameters of the lattice's lines, and which of them are left out across each other.
struct SurfaceLattice::Lines {
  int Columns, Rows;
  std::vector<double> OnLines, Between, RowParams;
  std::vector<int> ColumnSteps, RowSteps;

  bool Has(int iColumn, int iRow) const { return !(iColumn % ColumnSteps[At(iRow)] || iRow % RowSteps[At(iColumn)]); }
  std::array<double, 2> PointAt(int iColumn, int iRow) const {
    return {iRow % 2 ? Between[At(iColumn)] : OnLines[At(iColumn)], RowParams[At(iRow)]};
  }
};

SurfaceLattice::Lines SurfaceLattice::MakeLines() const {
  const auto [columns, rows] = GetCells();
  const auto paramAt = [this](int axis, double line, int cells) { return ToParam(axis, GetLength(axis) * line / cells); };
  Lines lines{columns, rows, {}, {}, {}, {}, {}};
  for (int column = 0; column < columns; column++) {
    lines.OnLines.push_back(paramAt(0, column, columns));
    lines.Between.push_back(paramAt(0, column + 0.5, columns));
    lines.RowSteps.push_back(CoarseningAt(1, lines.OnLines.back()));
  }
  for (int row = 0; row < rows; row++) {
    lines.RowParams.push_back(paramAt(1, row, rows));
    lines.ColumnSteps.push_back(CoarseningAt(0, lines.RowParams.back()));
  }
  return lines;
}

std::vector<std::array<double, 2>> SurfaceLattice::ListPoints() const {
  const auto [columns, rows] = GetCells();
  if (columns < 2 || rows < 2) return {};
  const Lines lines = MakeLines();
  std::vector<std::array<double, 2>> points;
  int stride = 1;
  while (stride < std::max(columns, rows)) stride *= 2;
  for (; stride > 0; stride /= 2)
    for (int column = stride; column < columns; column += stride)
      for (int step = stride; step < rows; step += stride) {
        // Up and down in turn: the next point is always near.
        const int row = (column / stride) % 2 ? step : (rows - 1) / stride * stride + stride - step;
        if (column % (2 * stride) == 0 && row % (2 * stride) == 0) continue;
        if (lines.Has(column, row)) points.push_back(lines.PointAt(column, row));
      }
  return points;
}

std::vector<std::array<double, 2>> SurfaceLattice::ListPointsByPlace() const {
  const auto [columns, rows] = GetCells();
  std::vector<std::array<double, 2>> points;
  if (columns < 2 || rows < 2) return points;
  int size = 1;
  while (size < std::max(columns, rows)) size *= 2;
  ListPointsByPlace(MakeLines(), 0, 0, size, points);
  return points;
}

// Cuts a square of the lattice into four until it is small enough for its place: what needs no points costs nothing.
void SurfaceLattice::ListPointsByPlace(const Lines& iLines, int iColumn, int iRow, int iSize,
                                       std::vector<std::array<double, 2>>& ioPoints) const {
  const auto pointAt = [&](int column, int row) {
    const auto [u, v] = iLines.PointAt(std::min(column, iLines.Columns - 1), std::min(row, iLines.Rows - 1));
    return _Surface.Point(u, v);
  };
  const int half = iSize / 2;
  if (half == 0) return;
  const double length = pointAt(iColumn, iRow).DistanceTo(pointAt(iColumn + iSize, iRow + iSize)) / ZorSQRT2;
  if (length < _Limits.StepAt(pointAt(iColumn + half, iRow + half), length)) return;
  for (const int column : {iColumn, iColumn + half})
    for (const int row : {iRow, iRow + half}) {
      if (column >= iLines.Columns || row >= iLines.Rows) continue;
      if ((column != iColumn || row != iRow) && column > 0 && row > 0 && iLines.Has(column, row))
        ioPoints.push_back(iLines.PointAt(column, row));
      ListPointsByPlace(iLines, column, row, half, ioPoints);
    }
}
