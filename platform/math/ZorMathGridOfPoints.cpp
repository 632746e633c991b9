/*
 * Keeps the grid in one array, row after row, with a single function that turns positions into
 * places.
 */
#include "math/ZorMathGridOfPoints.h"

#include <algorithm>
#include <cassert>

void ZorMathGridOfPoints::SetSize(int iNumberU, int iNumberV) {
  // Negative counts give an empty grid.
  _NumberU = std::max(iNumberU, 0);
  _NumberV = std::max(iNumberV, 0);
  _Points.assign(static_cast<std::size_t>(_NumberU) * static_cast<std::size_t>(_NumberV), {});
}
std::size_t ZorMathGridOfPoints::PlaceOf(int iU, int iV) const {
  assert(iU >= 0 && iU < _NumberU && iV >= 0 && iV < _NumberV);
  // With 4 points along u, position (1, 2) is place 2 * 4 + 1 = 9.
  return static_cast<std::size_t>(iV) * static_cast<std::size_t>(_NumberU) + static_cast<std::size_t>(iU);
}
