#pragma once

#include <cstdint>
#include <vector>

#include "ZorBrindleExport.h"

// How many thicknesses fall into each class. Classes have numbers from 1, in rising order.
class ZorBrindleAPI ZorWallThicknessFrequencyDistribution {
 public:
  virtual ~ZorWallThicknessFrequencyDistribution();
  virtual std::uint32_t GetNbClasses() const = 0;
  virtual std::uint32_t GetClass(double iThickness) const = 0;  // the first or last one for a thickness beyond them
  // What stands for the class: see below. Value and count are 0 for a number that is no class.
  virtual double GetClassValue(std::uint32_t iClass) const = 0;
  virtual std::uint32_t GetClassCount(std::uint32_t iClass) const = 0;
};

// Classes of equal width; their value is the centre.
class ZorBrindleAPI ZorWallThicknessOriginalFrequencyDistribution : public ZorWallThicknessFrequencyDistribution {
 public:
  ZorWallThicknessOriginalFrequencyDistribution(double iMin, double iWidth, std::uint32_t iClasses)
      : _Min(iMin), _Width(iWidth), _Counts(iClasses, 0) {}
  std::uint32_t GetNbClasses() const override { return static_cast<std::uint32_t>(_Counts.size()); }
  std::uint32_t GetClass(double iThickness) const override;
  double GetClassValue(std::uint32_t iClass) const override;
  std::uint32_t GetClassCount(std::uint32_t iClass) const override;
  void Count(double iThickness) { _Counts[GetClass(iThickness) - 1]++; }

 private:
  double _Min, _Width;
  std::vector<std::uint32_t> _Counts;
};

// Classes of equal count; their value is the smallest thickness in them.
class ZorBrindleAPI ZorWallThicknessModifiedFrequencyDistribution : public ZorWallThicknessFrequencyDistribution {
 public:
  // The thicknesses in rising order, and how many make a class.
  ZorWallThicknessModifiedFrequencyDistribution(const std::vector<double>& iThicknesses, std::uint32_t iClassSize);
  std::uint32_t GetNbClasses() const override { return static_cast<std::uint32_t>(_LowerBounds.size()); }
  std::uint32_t GetClass(double iThickness) const override;
  double GetClassValue(std::uint32_t iClass) const override;
  std::uint32_t GetClassCount(std::uint32_t iClass) const override;

 private:
  std::vector<double> _LowerBounds;
  std::vector<std::uint32_t> _Counts;
};
