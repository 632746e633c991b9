#pragma once

#include <cstdint>
#include <mutex>

#include "ZorBrindleExport.h"
#include "ZorWallThicknessFrequencyDistribution.h"

class ZorWallThicknessPolyhedralBody;

// Figures over the thicknesses at all vertices of a body; a vertex that two of its faces share counts once for each. Vertices
// without thickness are left out. They follow every change of the body, which must outlive them.
class ZorBrindleAPI ZorWallThicknessStatistics {
 public:
  explicit ZorWallThicknessStatistics(const ZorWallThicknessPolyhedralBody* iBody) : _Body(iBody) {}
  ZorWallThicknessStatistics(const ZorWallThicknessStatistics& iOther) : _Body(iOther._Body) {}
  ZorWallThicknessStatistics& operator=(const ZorWallThicknessStatistics&) = delete;
  virtual ~ZorWallThicknessStatistics();

  std::uint32_t GetNbSamples() const;
  // ZorNoThickness, which is negative, when there are no samples.
  double GetMinThickness() const;
  double GetMaxThickness() const;
  double GetMeanThickness() const;

  // The caller deletes them. Faces close to a sharp edge, where the thickness runs down to 0, can be left out.
  //
  // Classes of equal width from the smallest to the largest thickness of the whole body, also when faces are left out. Null for
  // no classes or no samples.
  ZorWallThicknessOriginalFrequencyDistribution* ExtractFrequencyDistribution(std::uint32_t iClasses,
                                                                              unsigned char iSkipSharpEdges) const;
  // Classes of equal count, at most as many as asked for; the last one holds what remains. Null when it would be less than two.
  ZorWallThicknessModifiedFrequencyDistribution* ComputeEqualizedFrequencyDistribution(std::uint32_t iClasses,
                                                                                       unsigned char iSkipSharpEdges) const;

 private:
  struct Tendency {
    std::uint32_t Samples = 0;
    double Min, Max, Mean;
  };
  struct State {  // of the body
    int Faces = -1;
    std::uint64_t Changes = 0;
    friend bool operator==(const State&, const State&) = default;
  };
  Tendency ExtractTendency() const;

  const ZorWallThicknessPolyhedralBody* _Body;
  mutable std::mutex _Lock;
  mutable State _State;  // for which the tendency stands
  mutable Tendency _Tendency;
};
