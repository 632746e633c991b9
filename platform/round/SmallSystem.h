#pragma once

#include <algorithm>
#include <cmath>

// Solves a few linear equations, right-hand sides in the last column, without a heap: for the innermost loops. The unknowns must
// be of one scale. False for a singular system.
template <int Size>
bool SolveSmallSystem(double (&ioRows)[Size][Size + 1], double (&oValues)[Size]) {
  for (int column = 0; column < Size; ++column) {
    int pivot = column;
    for (int row = column + 1; row < Size; ++row)
      if (std::abs(ioRows[row][column]) > std::abs(ioRows[pivot][column])) pivot = row;
    if (!(std::abs(ioRows[pivot][column]) > 1e-13)) return false;
    if (pivot != column) std::swap(ioRows[pivot], ioRows[column]);
    for (int row = column + 1; row < Size; ++row) {
      const double factor = ioRows[row][column] / ioRows[column][column];
      for (int k = column; k <= Size; ++k) ioRows[row][k] -= factor * ioRows[column][k];
    }
  }
  for (int row = Size - 1; row >= 0; --row) {
    oValues[row] = ioRows[row][Size];
    for (int k = row + 1; k < Size; ++k) oValues[row] -= ioRows[row][k] * oValues[k];
    oValues[row] /= ioRows[row][row];
  }
  return true;
}
