/*
 * Merges a grid of surface pieces into one spline by describing them as a single formula over
 * common parameters and fitting that. The constructor lays out the two grid axes,
 * RunConcatenationCheck measures gaps and angles at the shared sides, and Run relies on these
 * measurements to close gaps and to budget the tolerance. So the check comes before Run. Inside a
 * cell, places are ratios from 0 to 1 that run with the grid, and RangeOf and PlaceIn turn them
 * into the surface's own u and v. Map goes the other way, from a cell's parameters to those of the
 * result.
 */
#include "curves/ZorSurfacesGridConcatenate.h"

#include <algorithm>
#include <cmath>

#include "engine/SurfaceFit.h"
#include "engine/ZorEngineAccess.h"

static constexpr int SamplesPerSide = 4;  // along a side

// The rows are counted before the cells are moved away, which holds because _Rows is declared
// before _Cells. Six cells in two columns give three rows. The count has to be a multiple of the
// columns, as At relies on full rows.
ZorSurfacesGridConcatenate::ZorSurfacesGridConcatenate(ZorGeoFactory* iFactory, int iColumns, std::vector<Cell> iCells)
    : _Factory(iFactory), _Columns(iColumns), _Rows(static_cast<int>(iCells.size()) / iColumns), _Cells(std::move(iCells)) {
  // Measure reads the cells, so it can only follow their initialization.
  _Across = Measure(true);
  _Along = Measure(false);
}

ZorSurfacesGridConcatenate::~ZorSurfacesGridConcatenate() {
  // A result that something else uses by now stays in the factory.
  if (_Result && !_Result->IsUsed()) _Factory->Remove(_Result, 1);
}

ZorSurfacesGridConcatenate::Range ZorSurfacesGridConcatenate::RangeOf(const Cell& iCell, bool iAcross) {
  double lowU, highU, lowV, highV;
  iCell.Part.GetExtremities(lowU, highU, lowV, highV);
  // The grid's across direction is u in a plain cell and v in a swapped one; for along it is the
  // reverse. The inequality covers all four cases.
  return iAcross != iCell.IsSwapped ? Range{lowU, highU, iCell.IsReversedU} : Range{lowV, highV, iCell.IsReversedV};
}

// Ratios run with the grid.
ZorSurParam ZorSurfacesGridConcatenate::PlaceIn(const Cell& iCell, double iAcross, double iAlong) {
  // With a reversed range from 2 to 6, the ratio 0.25 gives 6 - 0.25 * 4 = 5.
  const double across = RangeOf(iCell, true).At(iAcross), along = RangeOf(iCell, false).At(iAlong);
  return iCell.IsSwapped ? ZorSurParam{along, across} : ZorSurParam{across, along};
}

double ZorSurfacesGridConcatenate::SpeedAt(const Cell& iCell, bool iAcross, double iAcrossRatio, double iAlongRatio) {
  ZorSurEvalLocal local;
  iCell.Surface->Eval(PlaceIn(iCell, iAcrossRatio, iAlongRatio), ZorSurEvalCommand::First, local);
  // Length of the derivative by the surface's own parameter, not by the ratio. Measure needs it
  // so, since it multiplies by the width of the range.
  return (iAcross != iCell.IsSwapped ? local.U : local.V).Norm();
}

// Each row or column is as wide as it takes for the pace to go on over the side before it. The first one keeps its parameters.
ZorSurfacesGridConcatenate::Axis ZorSurfacesGridConcatenate::Measure(bool iAcross) const {
  const Range first = RangeOf(_Cells.front(), iAcross);
  // A reversed first cell counts with negated parameters, so that the axis still rises: a range
  // from 2 to 6 becomes -6 to -2.
  Axis axis{{first.IsReversed ? -first.High : first.Low}};
  double stretch = 1;
  for (int i = 0; i < (iAcross ? _Columns : _Rows); i++) {
    // Only the first row sets the widths of the columns, and only the first column those of the
    // rows. The other cells are stretched to the same widths, so every start is valid across the
    // whole grid.
    const Cell& cell = iAcross ? At(i, 0) : At(0, i);
    if (i > 0) {
      const Cell& before = iAcross ? At(i - 1, 0) : At(0, i - 1);
      double paceBefore = 0, pace = 0;
      for (int sample = 0; sample <= SamplesPerSide; sample++) {
        const double ratio = static_cast<double>(sample) / SamplesPerSide;
        paceBefore += iAcross ? SpeedAt(before, true, 1, ratio) : SpeedAt(before, false, ratio, 1);
        pace += iAcross ? SpeedAt(cell, true, 0, ratio) : SpeedAt(cell, false, ratio, 0);
      }
      // The factor builds up from cell to cell because the one before is stretched itself. If
      // points move 2 mm per unit before the side and 6 mm after it, the next cell is stretched by
      // 3, and a range of 4 becomes 12 wide. A side shrunk to a point has no pace and leaves the
      // factor as it is.
      if (paceBefore > 0 && pace > 0) stretch *= pace / paceBefore;
    }
    const Range range = RangeOf(cell, iAcross);
    axis.Starts.push_back(axis.Starts.back() + (range.High - range.Low) * stretch);
  }
  return axis;
}

int ZorSurfacesGridConcatenate::Axis::Find(double iParam) const {
  // The outer ends are left out of the search, so parameters beyond the grid fall into the first
  // or last cell. With starts 0, 4 and 10, the parameter 4 gives 1: a shared side belongs to the
  // later cell.
  const auto after = std::upper_bound(Starts.begin() + 1, Starts.end() - 1, iParam);
  return static_cast<int>(after - Starts.begin()) - 1;
}

int ZorSurfacesGridConcatenate::RunConcatenationCheck() {
  _Gap = _Angle = 0;
  const auto compare = [&](const Cell& first, const ZorSurParam& at, const Cell& second, const ZorSurParam& other) {
    _Gap = std::max(_Gap, first.Surface->EvalPoint(at).DistanceTo(second.Surface->EvalPoint(other)));
    ZorMathDirection normal, otherNormal;
    // Where a surface has no normal, the place still counts for the gap but not for the angle.
    if (!first.Surface->GetNormal(at, normal) || !second.Surface->GetNormal(other, otherNormal)) return;
    const double angle = normal.GetAngleTo(otherNormal);
    // Whether a surface's normal turns over with the grid.
    const auto isTurned = [](const Cell& cell) { return (cell.IsSwapped != cell.IsReversedU) != cell.IsReversedV; };
    // Swapping u and v turns the normal over, and so does reversing either one; two such changes
    // cancel out. If just one of the two cells is turned, normals at 179 degrees mean surfaces
    // that are 1 degree off tangency.
    _Angle = std::max(_Angle, isTurned(first) == isTurned(second) ? angle : ZorPI - angle);
  };
  for (int row = 0; row < _Rows; row++)
    for (int column = 0; column < _Columns; column++)
      for (int sample = 0; sample <= SamplesPerSide; sample++) {
        const double ratio = static_cast<double>(sample) / SamplesPerSide;
        const Cell& cell = At(column, row);
        // Comparing only with the cells before it in row and column meets each inner side once:
        // ratio 1 of the earlier cell against ratio 0 of this one.
        if (column > 0) compare(At(column - 1, row), PlaceIn(At(column - 1, row), 1, ratio), cell, PlaceIn(cell, 0, ratio));
        if (row > 0) compare(At(column, row - 1), PlaceIn(At(column, row - 1), ratio, 1), cell, PlaceIn(cell, ratio, 0));
      }
  // Gaps up to 100 times the resolution pass whatever the tolerance, also when it is negative. A
  // gap is reported ahead of an angle.
  if (_Gap > std::max(_Tolerance, 100 * _Factory->GetResolution())) return 1;
  return _Angle > (_LargestAngle > 0 ? _LargestAngle : ZorPIBY2) ? 2 : 0;
}

ZorMathPoint ZorSurfacesGridConcatenate::PointOf(int iColumn, int iRow, double iAcross, double iAlong) const {
  const Cell& cell = At(iColumn, iRow);
  return cell.Surface->EvalPoint(PlaceIn(cell, iAcross, iAlong));
}

// From a point on a side or corner of the cell to the middle of where it and its neighbours there have it. Steps lead to them.
ZorMathVector ZorSurfacesGridConcatenate::MoveToNeighbours(int iColumn, int iRow, int iStepAcross, int iStepAlong, double iAcross,
                                                           double iAlong) const {
  // The own point counts in the mean with a move of zero. Two cells 0.2 apart move 0.1 each and
  // meet; at an inner corner all four go to their common mean.
  const ZorMathPoint own = PointOf(iColumn, iRow, iAcross, iAlong);
  ZorMathVector sum;
  int count = 1;
  for (int i = 0; i <= std::abs(iStepAcross); i++)
    for (int j = 0; j <= std::abs(iStepAlong); j++) {
      const int column = iColumn + i * iStepAcross, row = iRow + j * iStepAlong;
      // Skips the cell itself and places outside the grid, so an outer side without neighbours
      // doesn't move.
      if (i + j == 0 || column < 0 || column >= _Columns || row < 0 || row >= _Rows) continue;
      // The neighbour has the shared side at its opposite end, hence 1 minus the ratio in the
      // direction of the step.
      sum += PointOf(column, row, i ? 1 - iAcross : iAcross, j ? 1 - iAlong : iAlong) - own;
      count++;
    }
  return sum / count;
}

// Closes the gaps: every cell meets its neighbours halfway, and moves less the further inside.
ZorMathVector ZorSurfacesGridConcatenate::MoveToClose(int iColumn, int iRow, double iAcross, double iAlong) const {
  const auto moveAt = [&](int stepAcross, int stepAlong, double across, double along) {
    return MoveToNeighbours(iColumn, iRow, stepAcross, stepAlong, across, along);
  };
  ZorMathVector move;
  for (const int side : {0, 1}) {
    const int step = 2 * side - 1;
    const double shareAcross = side ? iAcross : 1 - iAcross;
    // Each side's move fades linearly to zero at the opposite side: 0.1 at the side is 0.05 in the
    // middle of the cell.
    move += moveAt(step, 0, side, iAlong) * shareAcross + moveAt(0, step, iAcross, side) * (side ? iAlong : 1 - iAlong);
    for (const int end : {0, 1}) {  // both sides have moved the corner
      const int stepAlong = 2 * end - 1;
      // What the two sides add up to at the corner, less the move that all cells there agree on.
      // Taking it off leaves just the common move, so the cells around a corner end in one point.
      const ZorMathVector excess =
          moveAt(step, 0, side, end) + moveAt(0, stepAlong, side, end) - moveAt(step, stepAlong, side, end);
      move -= excess * shareAcross * (end ? iAlong : 1 - iAlong);
    }
  }
  return move;
}

int ZorSurfacesGridConcatenate::Run() {
  if (_Result) return 0;
  const double resolution = _Factory->GetResolution();
  // Gaps this small aren't worth the many extra evaluations of MoveToClose for each point.
  const bool hasGaps = _Gap > 0.01 * resolution;
  SurfaceFormula formula;
  formula.Value = [&](double across, double along) {
    const int column = _Across.Find(across), row = _Along.Find(along);
    const auto ratioIn = [](const Axis& axis, int place, double param) {
      const double start = axis.Starts[static_cast<std::size_t>(place)], end = axis.Starts[static_cast<std::size_t>(place) + 1];
      return (param - start) / (end - start);
    };
    const double ratioAcross = ratioIn(_Across, column, across), ratioAlong = ratioIn(_Along, row, along);
    const ZorMathPoint point = PointOf(column, row, ratioAcross, ratioAlong);
    return ToEngine(hasGaps ? point + MoveToClose(column, row, ratioAcross, ratioAlong) : point);
  };
  // Where any surface isn't smooth, and where they meet.
  const auto collect = [&](bool isAcross, int continuity) {
    const Axis& axis = isAcross ? _Across : _Along;
    SurfaceFormula::Side side;
    std::vector<std::pair<double, int>> breaks;
    // Across several cells the direction never counts as straight, even if each piece is.
    side.IsStraight = axis.Starts.size() == 2;
    for (const double start : axis.Starts) breaks.emplace_back(start, continuity);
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
      // The first and last break of a piece are its limits, which the starts of the axis already
      // cover.
      for (std::size_t j = 1; j + 1 < own.Breaks.size(); j++) {
        // Only the coordinate in question matters after mapping, so the other one is just put on
        // the edge of the part.
        const ZorSurParam place = isU ? ZorSurParam{own.Breaks[j] * scaleU, lowV} : ZorSurParam{lowU, own.Breaks[j] * scaleV};
        const ZorSurParam mapped = Map(i, place);
        breaks.emplace_back(isAcross ? mapped.U : mapped.V, own.Shared[j]);
      }
    }
    std::ranges::sort(breaks);
    // Breaks of different cells that should coincide differ by rounding. Those closer than this
    // share of the whole axis become one, which keeps the lowest continuity: 2 and 1 at the same
    // place give 1.
    const double same = 1e-7 * (axis.Starts.back() - axis.Starts.front());
    for (const auto& [param, shared] : breaks) {
      if (!side.Breaks.empty() && param - side.Breaks.back() <= same) {
        side.Shared.back() = std::min(side.Shared.back(), shared);
      } else {
        side.Breaks.push_back(param);
        side.Shared.push_back(shared);
      }
    }
    // Merging may have kept a break just short of the end; the fit has to reach the end exactly.
    side.Breaks.back() = axis.Starts.back();
    return side;
  };
  const ZorSurFittingToNurbsSur::Bounds bounds{std::clamp(_Continuity, 0, 2)};
  const auto fit = [&](int continuity) {
    formula.U = collect(true, continuity);
    formula.V = collect(false, continuity);
    const double size = formula.Value(_Across.Starts.front(), _Along.Starts.front())
                            .Distance(formula.Value(_Across.Starts.back(), _Along.Starts.back()));
    // Closing the gaps already uses up half the largest one: a tolerance of 0.1 with a gap of 0.06
    // leaves 0.07 for the fit. A negative tolerance tries up to 2 percent of the distance between
    // opposite corners.
    const double most = _Tolerance >= 0 ? std::max(_Tolerance, resolution) - _Gap / 2 : 0.02 * size;
    SurfaceFit found;
    // Starts at the resolution and takes four times as much after each failure, so the first
    // spline found is close to the least deformation possible. When the tolerance may be spent,
    // this is skipped and the whole of it goes into one fit below.
    if (_Tolerance < 0 || !_SpendsTolerance)
      for (double tolerance = resolution; found.Spline.IsNull() && tolerance < most; tolerance *= 4)
        found = FitSurface(formula, bounds, bounds, tolerance);
    if (found.Spline.IsNull() && _Tolerance >= 0 && most > 0) found = FitSurface(formula, bounds, bounds, most);
    return found;
  };
  CallEngine("joining of surfaces", [&] {
    SurfaceFit found = fit(bounds.Continuity);
    const bool isTangentEnough = _IsGeometric && bounds.Continuity == 1 && _Angle <= _Factory->GetResolution(1);
    // Equal tangent planes don't need equal derivatives, so with cells that are tangent already
    // the fit may drop the demand on derivatives at the sides.
    if (found.Spline.IsNull() && isTangentEnough) found = fit(0);
    if (found.Spline.IsNull()) return;
    _Deformation = found.Deviation + _Gap / 2;
    _Result = static_cast<ZorNurbsSurface*>(_Factory->CreateEngineSurface(MakeEngineRef(found.Spline)));
  });
  return _Result ? 0 : 1;
}

ZorSurParam ZorSurfacesGridConcatenate::Map(int iCell, const ZorSurParam& iPlace) const {
  const Cell& cell = _Cells[static_cast<std::size_t>(iCell)];
  const auto on = [](const Axis& axis, int place, double ratio) {
    const double start = axis.Starts[static_cast<std::size_t>(place)], end = axis.Starts[static_cast<std::size_t>(place) + 1];
    return start + ratio * (end - start);
  };
  // Run uses this mapping too, to carry breaks of the pieces to the common axes, so both must
  // agree with the ratios in PlaceIn.
  const double across = RangeOf(cell, true).RatioOf(cell.IsSwapped ? iPlace.V : iPlace.U);
  const double along = RangeOf(cell, false).RatioOf(cell.IsSwapped ? iPlace.U : iPlace.V);
  // Cells are numbered row by row: in a grid of three columns, cell 5 is in column 2 and row 1,
  // counted from 0.
  return {on(_Across, iCell % _Columns, across), on(_Along, iCell / _Columns, along)};
}
