/*
 * Summarises the wall thicknesses stored at the mesh vertices of a body's faces, as count,
 * extremes and mean or as frequency distributions. One template walks the faces and hands each
 * stored value to a visitor, and every result is built from such a walk. The getters and the plain
 * distribution share a tendency kept under a lock, which is computed anew when the number of faces
 * or the sum of their change counts differs. Distributions are handed over to the caller, or null
 * when there is nothing to distribute.
 */
#include "ZorWallThicknessStatistics.h"

#include <algorithm>
#include <new>

#include "ZorWallThicknessPolyhedralBody.h"

namespace {

template <class Visit>
void VisitThicknesses(const ZorWallThicknessPolyhedralBody& iBody, bool iSkipSharpEdges, const Visit& iVisit) {
  for (int i = 1; i <= iBody.GetNbFaces(); ++i) {
    const ZorWallThicknessPolyhedralFace* const face = iBody.GetFace(i);
    const ZorIPolyMesh* const mesh = face->GetMesh();
    if (!mesh || (iSkipSharpEdges && face->IsCloseToSharpEdge())) continue;
    for (int vertex = 1; vertex <= mesh->GetLargestVertex(); ++vertex) {
      const auto* const attribute = mesh->IsVertex(vertex) ? face->GetVertexAttribute(vertex) : nullptr;
      // Numbers without a vertex, vertices without an attribute and negative thicknesses are left
      // out; zero counts as a sample.
      if (attribute && attribute->Thickness >= 0) iVisit(attribute->Thickness);
    }
  }
}

}  // namespace

ZorWallThicknessStatistics::~ZorWallThicknessStatistics() = default;

ZorWallThicknessStatistics::Tendency ZorWallThicknessStatistics::ExtractTendency() const {
  State state{_Body->GetNbFaces()};
  for (int i = 1; i <= state.Faces; ++i) state.Changes += _Body->GetFace(i)->GetChangeCount();
  const std::lock_guard lock(_Lock);
  if (state == _State) return _Tendency;

  Tendency tendency{0, ZorMathInfinite, 0, ZorNoThickness};
  double sum = 0;
  VisitThicknesses(*_Body, false, [&](double thickness) {
    tendency.Samples++;
    tendency.Min = std::min(tendency.Min, thickness);
    tendency.Max = std::max(tendency.Max, thickness);
    sum += thickness;
  });
  // Without samples the starting extremes, infinity and 0, must not get out.
  if (tendency.Samples)
    tendency.Mean = sum / tendency.Samples;
  else
    tendency.Min = tendency.Max = ZorNoThickness;
  _State = state;
  return _Tendency = tendency;
}

std::uint32_t ZorWallThicknessStatistics::GetNbSamples() const { return ExtractTendency().Samples; }
double ZorWallThicknessStatistics::GetMinThickness() const { return ExtractTendency().Min; }
double ZorWallThicknessStatistics::GetMaxThickness() const { return ExtractTendency().Max; }
double ZorWallThicknessStatistics::GetMeanThickness() const { return ExtractTendency().Mean; }

ZorWallThicknessOriginalFrequencyDistribution* ZorWallThicknessStatistics::ExtractFrequencyDistribution(
    std::uint32_t iClasses, unsigned char iSkipSharpEdges) const {
  const Tendency tendency = ExtractTendency();
  if (!iClasses || !tendency.Samples) return nullptr;
  try {
    // Thicknesses from 2 to 10 in 4 classes give a width of 2. The range covers the samples near
    // sharp edges even when these aren't counted.
    auto distribution = std::make_unique<ZorWallThicknessOriginalFrequencyDistribution>(
        tendency.Min, (tendency.Max - tendency.Min) / iClasses, iClasses);
    VisitThicknesses(*_Body, iSkipSharpEdges, [&](double thickness) { distribution->Count(thickness); });
    return distribution.release();
  } catch (const std::bad_alloc&) {  // for so many classes
    return nullptr;
  }
}

ZorWallThicknessModifiedFrequencyDistribution* ZorWallThicknessStatistics::ComputeEqualizedFrequencyDistribution(
    std::uint32_t iClasses, unsigned char iSkipSharpEdges) const {
  if (!iClasses) return nullptr;
  std::vector<double> thicknesses;
  VisitThicknesses(*_Body, iSkipSharpEdges, [&](double thickness) { thicknesses.push_back(thickness); });
  // Rounded up so that no more than iClasses come out: 10 samples for 4 classes give 3 in each.
  const std::size_t classSize = thicknesses.size() / iClasses + 1;
  // At least two classes must come out. A single requested class always ends here, since 5 samples
  // give a size of 6.
  if (thicknesses.size() <= classSize) return nullptr;
  std::sort(thicknesses.begin(), thicknesses.end());
  return new ZorWallThicknessModifiedFrequencyDistribution(thicknesses, static_cast<std::uint32_t>(classSize));
}
