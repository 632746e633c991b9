#pragma once

#include <Eigen/Core>
#include <span>
#include <vector>

#include "flatten/SplineKnots.h"
#include "geometry/ZorSurface.h"

// Splines over two parameters that may change quickly in some places. Each grid halves the spans of the one before, but only
// there functions of its own count; elsewhere those of coarser grids do.
class NestedSplines {
 public:
  static constexpr int Degree = SplineKnots::Degree, MostDepth = 6;
  struct Detail {
    ZorSurParam Param;
    int Depth;  // how often spans are halved there
  };
  NestedSplines() = default;
  NestedSplines(const SplineKnots& iU, const SplineKnots& iV, std::span<const Detail> iDetails);

  int GetCount() const { return _Count; }                      // of the functions
  const SplineKnots& GetU() const { return _Grids.back().U; }  // of the finest grid
  const SplineKnots& GetV() const { return _Grids.back().V; }

  // A span that isn't halved, with the functions that count there.
  struct Span {
    double LowU, HighU, LowV, HighV;
    int Depth;  // of its grid
    std::vector<int> Functions;
  };
  const std::vector<Span>& GetSpans() const { return _Spans; }
  // Of those functions, in their order: the value, derivatives by u and v, second ones by uu, uv and vv.
  using Values = Eigen::Matrix<double, Eigen::Dynamic, 6, Eigen::ColMajor, (Degree + 1) * (Degree + 1) * (MostDepth + 1), 6>;
  int Eval(const ZorSurParam& iParam, Values& oValues) const;  // the span

  // The control points on the finest grid, where v counts fastest, of a sum of all functions.
  Eigen::MatrixX2d GetPoints(const Eigen::MatrixX2d& iFactors) const;

 private:
  struct Grid {
    SplineKnots U, V;
    std::vector<char> IsHalved;  // spans
    std::vector<int> Spans;      // -1 where there is a finer or a coarser one
    std::vector<int> Functions;  // -1 for those that don't count
    int PlaceOf(int iU, int iV) const { return iU * V.GetNumberOfSpans() + iV; }
  };
  void HalveSpans(std::span<const Detail> iDetails);
  void ChooseFunctions();
  bool IsThere(std::size_t iGrid, int iU, int iV) const;
  template <class Action>
  void ForFunctions(const Grid& iGrid, const SplineKnots::Basis& iU, const SplineKnots::Basis& iV, const Action& iAction) const;

  std::vector<Grid> _Grids;
  std::vector<Span> _Spans;
  int _Count = 0;
};
