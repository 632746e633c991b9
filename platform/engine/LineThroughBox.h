/*
 * Cuts the stretch of a line down to what lies between both sides of the box, axis by axis;
 * touching counts as passing.
 */
#pragma once

#include <algorithm>
#include <cmath>
#include <gp_Lin.hxx>

// Whether a line comes through a box between two of its places.
inline bool PassesThroughBox(const gp_Lin& iLine, double iFrom, double iTo, const gp_XYZ& iLow, const gp_XYZ& iHigh) {
  for (int k = 1; k <= 3; ++k) {
    const double start = iLine.Location().Coord(k), way = iLine.Direction().Coord(k), low = iLow.Coord(k) - start,
                 high = iHigh.Coord(k) - start;
    // Too nearly parallel to divide by: its start alone decides.
    if (std::abs(way) < 1e-12) {
      if (low > 0 || high < 0) return false;
      continue;
    }
    iFrom = std::max(iFrom, std::min(low / way, high / way));
    iTo = std::min(iTo, std::max(low / way, high / way));
  }
  return iFrom <= iTo;
}
