/*
 * Fits a spline surface to weighted points by solving the normal equations of least squares. The
 * constructor lays the knots of both sides, which stay fixed from then on. Fit finds the control
 * points and keeps them in _Poles, which Eval and CreateSurface read, so Fit must have succeeded
 * before either is called. GetBasis gives Fit and Eval the six functions of a side that can differ
 * from zero at a parameter.
 */
#include "flatten/SplineGrid.h"

#include <Eigen/SparseCholesky>
#include <algorithm>
#include <cmath>
#include <numeric>

SplineGrid::SplineGrid(const Side& iU, int iSpansU, const Side& iV, int iSpansV)
    : _Sides{MakeKnots(iU, iSpansU), MakeKnots(iV, iSpansV)} {}

SplineGrid::Knots SplineGrid::MakeKnots(const Side& iSide, int iSpans) {
  std::vector<double> values{iSide.Low};
  std::vector<int> multiplicities{Degree + 1};
  std::vector<Break> ends = iSide.Breaks;
  // The high end counts as a break with -1 shared derivatives, which gives it the multiplicity
  // Degree + 1, like the low end.
  ends.push_back({iSide.High, -1});
  for (const Break& end : ends) {
    const double start = values.back(), length = end.Param - start;
    // Each stretch between breaks gets its share of the spans, rounded up. From 0 to 10 with 4
    // spans and a break at 3, the shares 1.2 and 2.8 give 2 and 3 parts. The small subtraction
    // keeps a rounding error from adding a part.
    const int parts = std::max(1, static_cast<int>(std::ceil(iSpans * length / (iSide.High - iSide.Low) - 1e-9)));
    for (int i = 1; i < parts; i++) {
      values.push_back(start + i * length / parts);
      multiplicities.push_back(1);
    }
    values.push_back(end.Param);
    // A break with 2 shared derivatives becomes a knot repeated 3 times.
    multiplicities.push_back(Degree - end.Shared);
  }
  Knots knots;
  for (std::size_t i = 0; i < values.size(); i++)
    knots.Flat.insert(knots.Flat.end(), static_cast<std::size_t>(multiplicities[i]), values[i]);
  // Each control point takes the mean of the Degree knots inside its support. Four spans without
  // breaks give 15 flat knots and 9 middles.
  for (auto first = knots.Flat.begin() + 1; first + Degree < knots.Flat.end(); ++first)
    knots.Middles.push_back(std::accumulate(first, first + Degree, 0.0) / Degree);
  // Moves the lists away, so it has to come after the loops that read them.
  knots.Vector = ZorKnotVector(Degree, std::move(values), std::move(multiplicities));
  return knots;
}

SplineGrid::Basis SplineGrid::GetBasis(const Knots& iKnots, double iParam) {
  const std::vector<double>& flat = iKnots.Flat;
  const double param = std::clamp(iParam, flat.front(), flat.back());
  // The search leaves out the repeated end knots, so the high end falls into the last span instead
  // of behind it. A parameter on an inner knot belongs to the span on its right.
  const auto next = std::upper_bound(flat.begin() + Degree + 1, flat.end() - Degree - 1, param);
  const auto span = static_cast<std::size_t>(next - flat.begin()) - 1;
  Basis basis{static_cast<int>(span) - Degree, {1}};
  std::array<double, Degree + 1> before{}, after{};
  for (std::size_t degree = 1; degree <= Degree; degree++) {
    before[degree] = param - flat[span + 1 - degree];
    after[degree] = flat[span + degree] - param;
    double carried = 0;
    for (std::size_t i = 0; i < degree; i++) {
      // The two distances together cover at least the span around the parameter, so the divisor is
      // above zero. A quarter into a span, degree 1 gives 0.75 and 0.25.
      const double part = basis.Values[i] / (after[i + 1] + before[degree - i]);
      basis.Values[i] = carried + after[i + 1] * part;
      carried = before[degree - i] * part;
    }
    basis.Values[degree] = carried;
  }
  return basis;
}

bool SplineGrid::Fit(const std::vector<ZorPowerCldPolygon::Point>& iPoints) {
  const int rows = _Sides[0].GetCount(), columns = _Sides[1].GetCount(), size = rows * columns;
  // Only control points that share a span meet: a row of the system is a window of the grid around its point.
  constexpr int reach = 2 * Degree + 1;
  // Each control point has 11 by 11 entries, for offsets from -5 to 5 in both directions.
  std::vector<double> windows(static_cast<std::size_t>(size) * reach * reach);
  const auto at = [&](int row, int column, int rowsOn, int columnsOn) -> double& {
    return windows[static_cast<std::size_t>(((row * columns + column) * reach + rowsOn + Degree) * reach + columnsOn + Degree)];
  };
  Eigen::MatrixX3d right = Eigen::MatrixX3d::Zero(size, 3);
  double total = 0;
  for (const ZorPowerCldPolygon::Point& point : iPoints) {
    const Basis u = GetBasis(_Sides[0], point.Param.U), v = GetBasis(_Sides[1], point.Param.V);
    const Eigen::RowVector3d position(point.Position.X, point.Position.Y, point.Position.Z);
    for (int i = 0; i <= Degree; i++)
      for (int j = 0; j <= Degree; j++) {
        const double weight = point.Weight * u.Values[static_cast<std::size_t>(i)] * v.Values[static_cast<std::size_t>(j)];
        right.row((u.First + i) * columns + v.First + j) += weight * position;
        for (int k = 0; k <= Degree; k++) {
          // Entries with neighbouring column offsets lie side by side, so row[l] is the one for
          // the offset l - j.
          double* const row = &at(u.First + i, v.First + j, k - i, -j);
          for (int l = 0; l <= Degree; l++)
            row[l] += weight * u.Values[static_cast<std::size_t>(k)] * v.Values[static_cast<std::size_t>(l)];
        }
      }
    total += point.Weight;
  }
  // A little stiffness along each line of control points.
  const double stiffness = 1e-7 * total / size;
  for (int direction = 0; direction < 2; direction++) {
    const std::vector<double>& middles = _Sides[direction].Middles;
    for (int i = 0; i < rows; i++)
      for (int j = 0; j < columns; j++) {
        const auto place = static_cast<std::size_t>(direction == 0 ? i : j);
        // The outermost control points have a neighbour on one side only, so no bend is defined
        // there.
        if (place == 0 || place + 1 == middles.size()) continue;
        const double before = middles[place] - middles[place - 1], after = middles[place + 1] - middles[place];
        // Factors of a second difference that is zero where control points go on straight. Gaps of
        // 1 and 3 give 0.75, -1 and 0.25; at the positions 0, 1 and 4 they add up to 0 - 1 + 1 =
        // 0.
        const double bend[] = {after / (before + after), -1, before / (before + after)};
        for (int p = 0; p < 3; p++)
          for (int q = 0; q < 3; q++)
            (direction == 0 ? at(i + p - 1, j, q - p, 0) : at(i, j + p - 1, 0, q - p)) += stiffness * bend[p] * bend[q];
      }
  }
  Eigen::SparseMatrix<double> matrix(size, size);
  matrix.reserve(Eigen::VectorXi::Constant(size, reach * (Degree + 1)));
  // SimplicialLDLT reads the lower triangle by default, so only that is filled. Rows rise within
  // each column, which keeps inserting cheap, and the at most 61 entries fit the 66 reserved.
  for (int i = 0; i < rows; i++)
    for (int j = 0; j < columns; j++)
      for (int k = 0; k <= Degree && i + k < rows; k++)
        for (int l = k == 0 ? 0 : -std::min(Degree, j); l <= Degree && j + l < columns; l++)
          matrix.insert((i + k) * columns + j + l, i * columns + j) = at(i, j, k, l);
  matrix.makeCompressed();
  const Eigen::SimplicialLDLT<Eigen::SparseMatrix<double>> solver(matrix);
  if (solver.info() != Eigen::Success) return false;
  _Poles = solver.solve(right);
  // Control points that are linear in the middles of each direction cost no stiffness, so the
  // fitted points alone must settle that part.
  return _Poles.allFinite();
}

ZorMathPoint SplineGrid::Eval(const ZorSurParam& iParam) const {
  const Basis u = GetBasis(_Sides[0], iParam.U), v = GetBasis(_Sides[1], iParam.V);
  Eigen::RowVector3d point = Eigen::RowVector3d::Zero();
  for (int i = 0; i <= Degree; i++)
    for (int j = 0; j <= Degree; j++)
      point += u.Values[static_cast<std::size_t>(i)] * v.Values[static_cast<std::size_t>(j)] *
               _Poles.row((u.First + i) * _Sides[1].GetCount() + v.First + j);
  return {point[0], point[1], point[2]};
}

ZorNurbsSurface* SplineGrid::CreateSurface(ZorGeoFactory* iFactory) const {
  const int rows = _Sides[0].GetCount(), columns = _Sides[1].GetCount();
  ZorMathGridOfPoints points(rows, columns);
  for (int i = 0; i < rows; i++)
    for (int j = 0; j < columns; j++) {
      const auto pole = _Poles.row(i * columns + j);
      points.SetPoint(i, j, {pole[0], pole[1], pole[2]});
    }
  return iFactory->CreateNurbsSurface(_Sides[0].Vector, _Sides[1].Vector, points);
}
