/*
 * Solves small systems by scaling the entries, eliminating with row exchanges and scaling the
 * answer back. Solve works on the matrix itself and reports a singular one, while SolveShortest
 * goes through the normal equations, which have an answer then too. Both work on copies and write
 * to the caller's values only when the diagnostic is ZorMathOK.
 */
#include "math/ZorMathNxNMatrix.h"

#include <algorithm>
#include <cmath>

ZorMathNxNMatrix::ZorMathNxNMatrix(int iSize) : _Size(iSize), _Coefs(static_cast<std::size_t>(iSize * iSize)) {}

namespace {

// Factors for rows and columns that bring the largest entry of each to 1: sizes then tell what is nothing.
struct Scales {
  std::vector<double> Rows, Columns;
  explicit Scales(const ZorMathNxNMatrix& iMatrix) {
    const int size = iMatrix.GetSize();
    for (int row = 0; row < size; row++) {
      double largest = 0;
      for (int column = 0; column < size; column++) largest = std::max(largest, std::abs(iMatrix.GetCoef(row, column)));
      // A row of zeros keeps the factor 1 instead of dividing by zero; elimination then meets the
      // missing pivot.
      Rows.push_back(largest > 0 ? 1 / largest : 1);
    }
    for (int column = 0; column < size; column++) {
      double largest = 0;
      for (int row = 0; row < size; row++)
        largest = std::max(largest, std::abs(iMatrix.GetCoef(row, column)) * Rows[static_cast<std::size_t>(row)]);
      // Measured after the row factors, so no entry ends above 1. Rows (1000, 1) and (1000, 2)
      // become (1, 0.001) and (1, 0.002); the column factors 1 and 500 then make them (1, 0.5) and
      // (1, 1).
      Columns.push_back(largest > 0 ? 1 / largest : 1);
    }
  }
  ZorMathNxNMatrix Apply(const ZorMathNxNMatrix& iMatrix) const {
    ZorMathNxNMatrix scaled = iMatrix;
    for (int row = 0; row < iMatrix.GetSize(); row++)
      for (int column = 0; column < iMatrix.GetSize(); column++)
        scaled.SetCoef(
            row, column,
            iMatrix.GetCoef(row, column) * Rows[static_cast<std::size_t>(row)] * Columns[static_cast<std::size_t>(column)]);
    return scaled;
  }
};

constexpr double Nothing = 1e-12;  // a pivot, where the largest entries are 1

// By elimination, largest pivots first.
ZorMathDiagnostic Eliminate(ZorMathNxNMatrix& ioMatrix, std::vector<double>& ioValues, double iSmallestPivot) {
  // Overwrites both arguments: the matrix becomes upper triangular and the values become the
  // solution, unless it returns early.
  const int size = ioMatrix.GetSize();
  const auto value = [&](int row) -> double& { return ioValues[static_cast<std::size_t>(row)]; };
  for (int step = 0; step < size; step++) {
    int pivot = step;
    for (int row = step + 1; row < size; row++)
      if (std::abs(ioMatrix.GetCoef(row, step)) > std::abs(ioMatrix.GetCoef(pivot, step))) pivot = row;
    const double largest = ioMatrix.GetCoef(pivot, step);
    if (!std::isfinite(largest)) return ZorMathFailure;
    // Not above the limit means that the remaining rows don't determine this unknown. With a limit
    // of 0 only an exact zero stops here.
    if (std::abs(largest) <= iSmallestPivot) return ZorMathSingularSystem;
    // Columns left of the step are finished and not read again, so they needn't be exchanged.
    for (int column = step; column < size && pivot != step; column++) {
      const double other = ioMatrix.GetCoef(step, column);
      ioMatrix.SetCoef(step, column, ioMatrix.GetCoef(pivot, column));
      ioMatrix.SetCoef(pivot, column, other);
    }
    std::swap(value(step), value(pivot));
    for (int row = step + 1; row < size; row++) {
      // Taken before the loop below changes the entry it comes from. The pivot is the largest in
      // its column, so the factor is at most 1 in size and rounding errors grow little.
      const double factor = ioMatrix.GetCoef(row, step) / largest;
      for (int column = step; column < size; column++)
        ioMatrix.SetCoef(row, column, ioMatrix.GetCoef(row, column) - factor * ioMatrix.GetCoef(step, column));
      value(row) -= factor * value(step);
    }
  }
  // From the last row up, since each row needs the unknowns to its right already solved.
  for (int row = size - 1; row >= 0; row--) {
    for (int column = row + 1; column < size; column++) value(row) -= ioMatrix.GetCoef(row, column) * value(column);
    value(row) /= ioMatrix.GetCoef(row, row);
  }
  // Catches overflow, and NaN that the pivot comparisons passed over.
  return std::ranges::all_of(ioValues, [](double each) { return std::isfinite(each); }) ? ZorMathOK : ZorMathFailure;
}

}  // namespace

ZorMathDiagnostic ZorMathNxNMatrix::Solve(double* ioValues) const {
  const Scales scales(*this);
  ZorMathNxNMatrix matrix = scales.Apply(*this);
  std::vector<double> values(ioValues, ioValues + _Size);
  // The right-hand side must get the row factors too, or the equations would change.
  for (std::size_t row = 0; row < values.size(); row++) values[row] *= scales.Rows[row];
  const ZorMathDiagnostic diagnostic = Eliminate(matrix, values, Nothing);
  // The scaled unknowns are the real ones divided by the column factors, hence the product: 4x = 8
  // becomes x = 2 with row factor 0.25 and column factor 1.
  for (std::size_t row = 0; row < values.size() && diagnostic == ZorMathOK; row++)
    ioValues[row] = values[row] * scales.Columns[row];
  return diagnostic;
}

// Least squares, with a price on the length that only counts where nothing else decides.
ZorMathDiagnostic ZorMathNxNMatrix::SolveShortest(double* ioValues) const {
  // Nearness and length are both measured in scaled equations and unknowns, so that different
  // units can be compared.
  const Scales scales(*this);
  const ZorMathNxNMatrix matrix = scales.Apply(*this);
  ZorMathNxNMatrix normal(_Size);
  std::vector<double> values(static_cast<std::size_t>(_Size));
  for (int row = 0; row < _Size; row++) {
    for (int column = 0; column < _Size; column++) {
      // This adds the price to the diagonal. For x + y = 2 given twice, the normal rows are about
      // (2, 2) with value 4; the price makes them solvable and gives very nearly x = y = 1.
      double sum = row == column ? Nothing : 0;
      for (int k = 0; k < _Size; k++) sum += matrix.GetCoef(k, row) * matrix.GetCoef(k, column);
      normal.SetCoef(row, column, sum);
    }
    for (int k = 0; k < _Size; k++)
      values[static_cast<std::size_t>(row)] += matrix.GetCoef(k, row) * scales.Rows[static_cast<std::size_t>(k)] * ioValues[k];
  }
  // The limit is 0 because in a singular system a pivot may be as small as the price itself, which
  // the limit used by Solve would refuse.
  const ZorMathDiagnostic diagnostic = Eliminate(normal, values, 0);
  for (std::size_t row = 0; row < values.size() && diagnostic == ZorMathOK; row++)
    ioValues[row] = values[row] * scales.Columns[row];
  return diagnostic;
}
