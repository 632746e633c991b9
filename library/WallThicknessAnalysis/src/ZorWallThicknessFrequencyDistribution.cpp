/*
 * Sorts thicknesses into classes numbered from 1, either of equal width or of an equal number of
 * values. Class numbers out of range give 0 as value and as count.
 */
#include "ZorWallThicknessFrequencyDistribution.h"

#include <algorithm>

ZorWallThicknessFrequencyDistribution::~ZorWallThicknessFrequencyDistribution() = default;

// With a minimum of 2, a width of 0.5 and 4 classes, 3.2 has place 2.4 and falls into class 3. The
// upper end, 4.0, has place 4 and is kept in class 4.
std::uint32_t ZorWallThicknessOriginalFrequencyDistribution::GetClass(double iThickness) const {
  const double place = (iThickness - _Min) / _Width;  // not a number, or infinite, when all thicknesses are equal
  if (!(place >= 1) || _Width == 0) return 1;
  return place >= GetNbClasses() ? GetNbClasses() : static_cast<std::uint32_t>(place) + 1;
}

double ZorWallThicknessOriginalFrequencyDistribution::GetClassValue(std::uint32_t iClass) const {
  return iClass < 1 || iClass > GetNbClasses() ? 0 : _Min + (iClass - 0.5) * _Width;
}

std::uint32_t ZorWallThicknessOriginalFrequencyDistribution::GetClassCount(std::uint32_t iClass) const {
  return iClass < 1 || iClass > GetNbClasses() ? 0 : _Counts[iClass - 1];
}

// Needs thicknesses in ascending order and a class size above 0, or the loop wouldn't advance. Ten
// values in classes of 4 give counts of 4, 4 and 2.
ZorWallThicknessModifiedFrequencyDistribution::ZorWallThicknessModifiedFrequencyDistribution(
    const std::vector<double>& iThicknesses, std::uint32_t iClassSize) {
  for (std::size_t first = 0; first < iThicknesses.size(); first += iClassSize) {
    _LowerBounds.push_back(iThicknesses[first]);
    _Counts.push_back(static_cast<std::uint32_t>(std::min<std::size_t>(iClassSize, iThicknesses.size() - first)));
  }
}

std::uint32_t ZorWallThicknessModifiedFrequencyDistribution::GetClass(double iThickness) const {
  // A thickness equal to a bound belongs to the class that starts there. One below the first bound
  // gives 0, raised to class 1.
  const auto above = std::upper_bound(_LowerBounds.begin(), _LowerBounds.end(), iThickness);
  return std::max(1u, static_cast<std::uint32_t>(above - _LowerBounds.begin()));
}

double ZorWallThicknessModifiedFrequencyDistribution::GetClassValue(std::uint32_t iClass) const {
  return iClass < 1 || iClass > GetNbClasses() ? 0 : _LowerBounds[iClass - 1];
}

std::uint32_t ZorWallThicknessModifiedFrequencyDistribution::GetClassCount(std::uint32_t iClass) const {
  return iClass < 1 || iClass > GetNbClasses() ? 0 : _Counts[iClass - 1];
}
