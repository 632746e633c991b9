/*
 * Sets up sums of spline functions over nested, ever finer grids and evaluates them. The
 * constructor depends on its order: spans are halved first, since the choice of functions reads
 * which ones were, and the remaining spans then collect the numbers of the chosen functions. The
 * constructor and Eval visit grids and functions in the same order through ForFunctions, so row k
 * of the values belongs to entry k of the span's Functions. GetPoints turns factors for these
 * functions into the control points of one plain spline on the finest grid.
 */
#include "flatten/NestedSplines.h"

#include <Eigen/LU>
#include <algorithm>

NestedSplines::NestedSplines(const SplineKnots& iU, const SplineKnots& iV, std::span<const Detail> iDetails) {
  _Grids.push_back({iU, iV, {}, {}, {}});
  HalveSpans(iDetails);
  ChooseFunctions();
  // The functions of a span are those that its middle sees.
  for (std::size_t depth = 0; depth < _Grids.size(); depth++) {
    Grid& grid = _Grids[depth];
    const std::vector<double>&knotsU = grid.U.GetKnots(), &knotsV = grid.V.GetKnots();
    // An entry stays -1 when its span was halved or its parent wasn't, so over all grids just one
    // span covers a place.
    grid.Spans.assign(grid.IsHalved.size(), -1);
    for (int u = 0; u < grid.U.GetNumberOfSpans(); u++)
      for (int v = 0; v < grid.V.GetNumberOfSpans(); v++) {
        const auto place = static_cast<std::size_t>(grid.PlaceOf(u, v));
        if (grid.IsHalved[place] || !IsThere(depth, u, v)) continue;
        grid.Spans[place] = static_cast<int>(_Spans.size());
        const auto atU = static_cast<std::size_t>(u), atV = static_cast<std::size_t>(v);
        Span& span =
            _Spans.emplace_back(Span{knotsU[atU], knotsU[atU + 1], knotsV[atV], knotsV[atV + 1], static_cast<int>(depth), {}});
        // The middle never lies on a knot, neither of its own grid nor of a coarser one, so the
        // functions found there are those of the whole span.
        for (std::size_t coarser = 0; coarser <= depth; coarser++)
          ForFunctions(_Grids[coarser], _Grids[coarser].U.GetBasis((span.LowU + span.HighU) / 2),
                       _Grids[coarser].V.GetBasis((span.LowV + span.HighV) / 2),
                       [&](int function, std::size_t, std::size_t) { span.Functions.push_back(function); });
      }
  }
}

// Halving turns span s into 2s and 2s + 1, so dividing by 2 finds the parent: 6 and 7 come from 3.
// One look at the parent is enough, since HalveSpans marks only spans that are there themselves.
bool NestedSplines::IsThere(std::size_t iGrid, int iU, int iV) const {
  return iGrid == 0 || _Grids[iGrid - 1].IsHalved[static_cast<std::size_t>(_Grids[iGrid - 1].PlaceOf(iU / 2, iV / 2))];
}

// With so many neighbours that functions of the next grid find room.
void NestedSplines::HalveSpans(std::span<const Detail> iDetails) {
  // Around span 10, spans 8 to 12 are halved and become 16 to 25. The detail then lies in 20 or
  // 21, and its neighbours there, 18 to 23 at most, all exist.
  constexpr int margin = 2;
  for (int depth = 0;; depth++) {
    Grid& grid = _Grids.back();
    const int spansU = grid.U.GetNumberOfSpans(), spansV = grid.V.GetNumberOfSpans();
    grid.IsHalved.assign(static_cast<std::size_t>(spansU * spansV), 0);
    bool isHalved = false;
    for (const Detail& detail : iDetails) {
      // A detail of depth 3 marks spans in grids 0, 1 and 2. Nothing is halved in grid MostDepth,
      // so there are at most MostDepth + 1 grids, which is what Values has room for.
      if (detail.Depth <= depth || depth == MostDepth) continue;
      const int atU = grid.U.FindSpan(detail.Param.U), atV = grid.V.FindSpan(detail.Param.V);
      for (int u = std::max(0, atU - margin); u <= std::min(spansU - 1, atU + margin); u++)
        for (int v = std::max(0, atV - margin); v <= std::min(spansV - 1, atV + margin); v++)
          if (IsThere(_Grids.size() - 1, u, v)) grid.IsHalved[static_cast<std::size_t>(grid.PlaceOf(u, v))] = isHalved = true;
    }
    // So the last grid has no halved span, and the search in Eval ends there at the latest.
    if (!isHalved) return;
    // Copies the knots before the push, which may move the grids and leave the reference dangling.
    Grid next{grid.U, grid.V, {}, {}, {}};
    next.U.Halve();
    next.V.Halve();
    _Grids.push_back(std::move(next));
  }
}

// Those whose spans are all there, unless all are halved: so no two sums are the same.
void NestedSplines::ChooseFunctions() {
  for (std::size_t depth = 0; depth < _Grids.size(); depth++) {
    Grid& grid = _Grids[depth];
    for (int i = 0; i < grid.U.GetCount(); i++)
      for (int j = 0; j < grid.V.GetCount(); j++) {
        const auto [firstU, lastU] = grid.U.GetSupport(i);
        const auto [firstV, lastV] = grid.V.GetSupport(j);
        bool isThere = true, isHalved = true;
        for (int u = firstU; u < lastU && isThere; u++)
          for (int v = firstV; v < lastV && isThere; v++) {
            isThere = IsThere(depth, u, v);
            isHalved = isHalved && grid.IsHalved[static_cast<std::size_t>(grid.PlaceOf(u, v))];
          }
        // Numbers run from coarse to fine, within a grid with v fastest. A function with only some
        // of its spans halved stays, while finer ones that would reach beyond the halved part get
        // -1.
        grid.Functions.push_back(isThere && !isHalved ? _Count++ : -1);
      }
  }
}

template <class Action>
void NestedSplines::ForFunctions(const Grid& iGrid, const SplineKnots::Basis& iU, const SplineKnots::Basis& iV,
                                 const Action& iAction) const {
  for (std::size_t i = 0; i <= Degree; i++)
    for (std::size_t j = 0; j <= Degree; j++) {
      const int function =
          iGrid.Functions[(static_cast<std::size_t>(iU.First) + i) * static_cast<std::size_t>(iGrid.V.GetCount()) +
                          static_cast<std::size_t>(iV.First) + j];
      if (function >= 0) iAction(function, i, j);
    }
}

int NestedSplines::Eval(const ZorSurParam& iParam, Values& oValues) const {
  int span = -1, count = 0;
  // Goes down from the coarsest grid through halved spans to the first that isn't. A parameter
  // outside the range falls into the first or last span, for FindSpan as for GetBasis.
  for (std::size_t depth = 0; span < 0; depth++) {
    const Grid& grid = _Grids[depth];
    span = grid.Spans[static_cast<std::size_t>(grid.PlaceOf(grid.U.FindSpan(iParam.U), grid.V.FindSpan(iParam.V)))];
  }
  oValues.resize(static_cast<long>(_Spans[static_cast<std::size_t>(span)].Functions.size()), 6);
  for (const Grid& grid : _Grids) {
    // Once all functions of the span have their row, the remaining grids have none for it;
    // stopping spares their evaluation.
    if (count == oValues.rows()) break;
    const SplineKnots::Basis u = grid.U.GetBasis(iParam.U), v = grid.V.GetBasis(iParam.V);
    ForFunctions(grid, u, v, [&](int, std::size_t i, std::size_t j) {
      oValues.row(count++) << u.Values0[i] * v.Values0[j], u.Values1[i] * v.Values0[j], u.Values0[i] * v.Values1[j],
          u.Values2[i] * v.Values0[j], u.Values1[i] * v.Values1[j], u.Values0[i] * v.Values2[j];
    });
  }
  return span;
}

// A spline is known by as many of its values as it has control points, one at the middle of each one's knots.
Eigen::MatrixX2d NestedSplines::GetPoints(const Eigen::MatrixX2d& iFactors) const {
  // With a single grid all functions count and are numbered with v fastest, so the factors are the
  // control points already.
  if (_Grids.size() == 1) return iFactors;
  const std::vector<double> paramsU = GetU().GetMiddles(), paramsV = GetV().GetMiddles();
  const auto rows = static_cast<long>(paramsU.size()), columns = static_cast<long>(paramsV.size());
  Eigen::MatrixXd values[] = {Eigen::MatrixXd::Zero(rows, columns), Eigen::MatrixXd::Zero(rows, columns)};
  const auto evalAll = [](const SplineKnots& knots, const std::vector<double>& params) {
    std::vector<SplineKnots::Basis> all;
    for (const double param : params) all.push_back(knots.GetBasis(param));
    return all;
  };
  // Adds up the values of all grids at the middles. Halving keeps every older knot, so the
  // functions of the finest grid can express the whole sum exactly.
  for (const Grid& grid : _Grids) {
    const std::vector<SplineKnots::Basis> alongU = evalAll(grid.U, paramsU), alongV = evalAll(grid.V, paramsV);
    for (long row = 0; row < rows; row++)
      for (long column = 0; column < columns; column++) {
        const SplineKnots::Basis &u = alongU[static_cast<std::size_t>(row)], &v = alongV[static_cast<std::size_t>(column)];
        ForFunctions(grid, u, v, [&](int function, std::size_t i, std::size_t j) {
          for (const long k : {0L, 1L}) values[k](row, column) += u.Values0[i] * v.Values0[j] * iFactors(function, k);
        });
      }
  }
  const auto makeMatrix = [](const std::vector<SplineKnots::Basis>& all) {
    const auto size = static_cast<long>(all.size());
    Eigen::MatrixXd matrix = Eigen::MatrixXd::Zero(size, size);
    for (long row = 0; row < size; row++)
      for (int i = 0; i <= Degree; i++)
        matrix(row, all[static_cast<std::size_t>(row)].First + i) =
            all[static_cast<std::size_t>(row)].Values0[static_cast<std::size_t>(i)];
    return Eigen::PartialPivLU<Eigen::MatrixXd>(matrix);
  };
  // The interpolation separates by direction: 20 by 30 control points take one system of 20 and
  // one of 30 unknowns instead of one of 600.
  const Eigen::PartialPivLU<Eigen::MatrixXd> byU = makeMatrix(evalAll(GetU(), paramsU)),
                                             byV = makeMatrix(evalAll(GetV(), paramsV));
  Eigen::MatrixX2d points(rows * columns, 2);
  for (const long k : {0L, 1L}) {
    // The second solve leaves v running down the columns. Eigen stores these one after another, so
    // the flat copy has v counting fastest.
    const Eigen::MatrixXd across = byU.solve(values[k]), solved = byV.solve(across.transpose());  // v by u
    points.col(k) = Eigen::Map<const Eigen::VectorXd>(solved.data(), solved.size());
  }
  return points;
}
