/*
 * Joins a grid of surface parts into one spline surface. Construction lays out two axes of grid
 * parameters, one across the columns and one along the rows, giving each cell an interval on both.
 * Run presents the cells as a single formula over these axes, collects the places where smoothness
 * drops and has a spline fitted to it; Map takes a cell's own parameters to the grid's. Cells may
 * be swapped or reversed against the grid, so access to them goes through ratios from 0 to 1 in
 * grid direction. RunConcatenationCheck measures how well neighbours meet, but Run doesn't consult
 * it.
 */
#include "operators/ZorSurfacesGridConcatenate.h"

#include <algorithm>
#include <cmath>

#include "engine/SurfaceFit.h"
#include "engine/ZorEngineAccess.h"

static constexpr int Samples = 4;  // along a side

// Cells come row by row and there has to be at least one, as Measure reads the first. _Rows must
// be declared before _Cells, since members are initialised in order of declaration and the move
// empties iCells.
ZorSurfacesGridConcatenate::ZorSurfacesGridConcatenate(ZorGeoFactory* iFactory, int iColumns, std::vector<Cell> iCells)
    : _Factory(iFactory), _Columns(iColumns), _Rows(static_cast<int>(iCells.size()) / iColumns), _Cells(std::move(iCells)) {
  _Across = Measure(true);
  _Along = Measure(false);
}

ZorSurfacesGridConcatenate::~ZorSurfacesGridConcatenate() {
  // A result that nothing uses by now goes away with this object.
  if (_Result && !_Result->IsUsed()) _Factory->Remove(_Result, 1);
}

ZorSurfacesGridConcatenate::Range ZorSurfacesGridConcatenate::RangeOf(const Cell& iCell, bool iAcross) {
  // The reversal flags belong to the surface's own U and V. For a swapped cell, the range across
  // the grid is therefore V's, with V's flag.
  double lowU, highU, lowV, highV;
  iCell.Part.GetExtremities(lowU, highU, lowV, highV);
  return iAcross != iCell.IsSwapped ? Range{lowU, highU, iCell.IsReversedU} : Range{lowV, highV, iCell.IsReversedV};
}

// Ratios run with the grid.
ZorSurParam ZorSurfacesGridConcatenate::PlaceIn(const Cell& iCell, double iAcross, double iAlong) {
  const double across = RangeOf(iCell, true).At(iAcross), along = RangeOf(iCell, false).At(iAlong);
  return iCell.IsSwapped ? ZorSurParam{along, across} : ZorSurParam{across, along};
}

double ZorSurfacesGridConcatenate::SpeedAt(const Cell& iCell, bool iAcross, double iAcrossRatio, double iAlongRatio) {
  ZorSurEvalLocal local;
  iCell.Surface->Eval(PlaceIn(iCell, iAcrossRatio, iAlongRatio), ZorSurEvalCommand::First, local);
  // Length of the derivative by the cell's own parameter, before any stretch of the axis.
  return (iAcross != iCell.IsSwapped ? local.U : local.V).Norm();
}

// Each row or column is as wide as it takes for the pace to go on over the side before it. The first one keeps its parameters.
ZorSurfacesGridConcatenate::Axis ZorSurfacesGridConcatenate::Measure(bool iAcross) const {
  const Range first = RangeOf(_Cells.front(), iAcross);
  // A reversed first cell with the range 2 to 5 starts at -5 and ends at -2, so that grid
  // parameters rise while its own fall.
  Axis axis{{first.IsReversed ? -first.High : first.Low}};
  double stretch = 1;
  for (int i = 0; i < (iAcross ? _Columns : _Rows); i++) {
    // Widths come from the first row or column alone and hold for all the others.
    const Cell& cell = iAcross ? At(i, 0) : At(0, i);
    if (i > 0) {
      const Cell& before = iAcross ? At(i - 1, 0) : At(0, i - 1);
      double paceBefore = 0, pace = 0;
      for (int sample = 0; sample <= Samples; sample++) {
        const double ratio = static_cast<double>(sample) / Samples;
        paceBefore += iAcross ? SpeedAt(before, true, 1, ratio) : SpeedAt(before, false, ratio, 1);
        pace += iAcross ? SpeedAt(cell, true, 0, ratio) : SpeedAt(cell, false, ratio, 0);
      }
      // If points move at 2 per parameter before the side and at 6 after it, the cell gets three
      // times its width, and 6 / 3 is 2 again. Factors multiply up because the cell before is
      // stretched too. At a side without speed, such as one shrunk to a point, the stretch stays
      // as it was.
      if (paceBefore > 0 && pace > 0) stretch *= pace / paceBefore;
    }
    const Range range = RangeOf(cell, iAcross);
    axis.Starts.push_back(axis.Starts.back() + (range.High - range.Low) * stretch);
  }
  return axis;
}

int ZorSurfacesGridConcatenate::Axis::Find(double iParam) const {
  // Only inner borders are searched, which sends parameters outside the axis to the first or last
  // cell. With starts 0, 2 and 5, both -1 and 1.9 give 0, while 2 and 9 give 1: a border belongs
  // to the cell after it.
  const auto after = std::upper_bound(Starts.begin() + 1, Starts.end() - 1, iParam);
  return static_cast<int>(after - Starts.begin()) - 1;
}

int ZorSurfacesGridConcatenate::RunConcatenationCheck() {
  _Gap = _Angle = 0;
  const auto compare = [&](const Cell& first, const ZorSurParam& at, const Cell& second, const ZorSurParam& other) {
    _Gap = std::max(_Gap, first.Surface->EvalPoint(at).DistanceTo(second.Surface->EvalPoint(other)));
    ZorMathDirection normal, otherNormal;
    // Without a normal on both sides, the point counts for the gap only.
    if (!first.Surface->GetNormal(at, normal) || !second.Surface->GetNormal(other, otherNormal)) return;
    const double angle = normal.GetAngleTo(otherNormal);
    // Whether a surface's normal turns over with the grid.
    const auto isTurned = [](const Cell& cell) { return (cell.IsSwapped != cell.IsReversedU) != cell.IsReversedV; };
    _Angle = std::max(_Angle, isTurned(first) == isTurned(second) ? angle : ZorPI - angle);
  };
  for (int row = 0; row < _Rows; row++)
    for (int column = 0; column < _Columns; column++)
      for (int sample = 0; sample <= Samples; sample++) {
        const double ratio = static_cast<double>(sample) / Samples;
        const Cell& cell = At(column, row);
        if (column > 0) compare(At(column - 1, row), PlaceIn(At(column - 1, row), 1, ratio), cell, PlaceIn(cell, 0, ratio));
        if (row > 0) compare(At(column, row - 1), PlaceIn(At(column, row - 1), ratio, 1), cell, PlaceIn(cell, ratio, 0));
      }
  // The gap goes first: 1 stands for a gap too wide, 2 for an angle too large. With a resolution
  // of 0.001, gaps up to 0.1 pass whatever the tolerance.
  if (_Gap > std::max(_Tolerance, 100 * _Factory->GetResolution())) return 1;
  return _Angle > (_LargestAngle > 0 ? _LargestAngle : ZorPIBY2) ? 2 : 0;
}

int ZorSurfacesGridConcatenate::Run() {
  // Once there is a result, later changes to the settings have no effect.
  if (_Result) return 0;
  SurfaceFormula formula;
  formula.Value = [&](double across, double along) {
    const int column = _Across.Find(across), row = _Along.Find(along);
    const auto ratioIn = [](const Axis& axis, int place, double param) {
      const double start = axis.Starts[static_cast<std::size_t>(place)], end = axis.Starts[static_cast<std::size_t>(place) + 1];
      return (param - start) / (end - start);
    };
    const Cell& cell = At(column, row);
    return ToEngine(cell.Surface->EvalPoint(PlaceIn(cell, ratioIn(_Across, column, across), ratioIn(_Along, row, along))));
  };
  // Where any surface isn't smooth, and where they meet.
  const auto collect = [&](bool isAcross) {
    const Axis& axis = isAcross ? _Across : _Along;
    SurfaceFormula::Side side;
    std::vector<std::pair<double, int>> breaks;
    // More than one cell on this axis rules out straightness, even if every cell is straight.
    side.IsStraight = axis.Starts.size() == 2;
    for (const double start : axis.Starts) breaks.emplace_back(start, std::clamp(_Continuity, 0, 2));
    for (int i = 0; i < static_cast<int>(_Cells.size()); i++) {
      const Cell& cell = _Cells[static_cast<std::size_t>(i)];
      double lowU, highU, lowV, highV;
      cell.Part.GetExtremities(lowU, highU, lowV, highV);
      const double scaleU = cell.Surface->GetScaleU(), scaleV = cell.Surface->GetScaleV();
      const GeomAdaptor_Surface surface(EngineSurfaceOf(cell.Surface), lowU / scaleU, highU / scaleU, lowV / scaleV,
                                        highV / scaleV);
      const bool isU = isAcross != cell.IsSwapped;
      const SurfaceFormula::Side own = SideOf(surface, isU);
      side.IsStraight = side.IsStraight && own.IsStraight;
      // The first and last break are the ends of the part, which the axis starts cover already.
      for (std::size_t j = 1; j + 1 < own.Breaks.size(); j++) {
        // Only the coordinate in the direction of isU counts; the other just fills the place for
        // Map.
        const ZorSurParam place = isU ? ZorSurParam{own.Breaks[j] * scaleU, lowV} : ZorSurParam{lowU, own.Breaks[j] * scaleV};
        const ZorSurParam mapped = Map(i, place);
        breaks.emplace_back(isAcross ? mapped.U : mapped.V, own.Shared[j]);
      }
    }
    std::ranges::sort(breaks);
    const double same = 1e-7 * (axis.Starts.back() - axis.Starts.front());
    for (const auto& [param, shared] : breaks) {
      // Breaks closer than a ten-millionth of the axis become one with the lowest continuity of
      // them, so no sliver spans arise where cells' breaks differ by rounding.
      if (!side.Breaks.empty() && param - side.Breaks.back() <= same) {
        side.Shared.back() = std::min(side.Shared.back(), shared);
      } else {
        side.Breaks.push_back(param);
        side.Shared.push_back(shared);
      }
    }
    // Merging may have kept a break just short of the end.
    side.Breaks.back() = axis.Starts.back();
    return side;
  };
  CallEngine("joining of surfaces", [&] {
    formula.U = collect(true);
    formula.V = collect(false);
    const ZorSurFittingToNurbsSur::Bounds bounds{std::clamp(_Continuity, 0, 2)};
    SurfaceFit fit;
    if (_Tolerance >= 0) {
      fit = FitSurface(formula, bounds, bounds, std::max(_Tolerance, _Factory->GetResolution()));
    } else {
      const auto size = [&] {
        return formula.Value(_Across.Starts.front(), _Along.Starts.front())
            .Distance(formula.Value(_Across.Starts.back(), _Along.Starts.back()));
      }();
      // A negative tolerance means the tightest fit that succeeds. With a resolution of 0.001 and
      // a size of 10, it tries 0.001, 0.004, 0.016 and 0.064, then gives up, as 0.256 exceeds the
      // limit of 0.2.
      for (double tolerance = _Factory->GetResolution(); fit.Spline.IsNull() && tolerance < 0.02 * size; tolerance *= 4)
        fit = FitSurface(formula, bounds, bounds, tolerance);
    }
    _Deformation = fit.Deviation;
    if (!fit.Spline.IsNull()) _Result = static_cast<ZorNurbsSurface*>(_Factory->CreateEngineSurface(MakeEngineRef(fit.Spline)));
  });
  return _Result ? 0 : 1;
}

// The way back from PlaceIn: halfway through a cell between the starts 2 and 5 gives 3.5. U of the
// outcome runs across the grid and V along it, even for swapped cells. It needs only the axes, so
// it works before Run, which itself relies on it.
ZorSurParam ZorSurfacesGridConcatenate::Map(int iCell, const ZorSurParam& iPlace) const {
  const Cell& cell = _Cells[static_cast<std::size_t>(iCell)];
  const auto on = [](const Axis& axis, int place, double ratio) {
    const double start = axis.Starts[static_cast<std::size_t>(place)], end = axis.Starts[static_cast<std::size_t>(place) + 1];
    return start + ratio * (end - start);
  };
  const double across = RangeOf(cell, true).RatioOf(cell.IsSwapped ? iPlace.V : iPlace.U);
  const double along = RangeOf(cell, false).RatioOf(cell.IsSwapped ? iPlace.U : iPlace.V);
  return {on(_Across, iCell % _Columns, across), on(_Along, iCell / _Columns, along)};
}
