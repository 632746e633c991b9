#include "ZorWoundWire.h"

#include <algorithm>
#include <cmath>

// Samples for each turn: between two of them lengths across change by far less than half a turn.
static constexpr double SamplesOfTurn = 12;
static constexpr int FewestSamples = 8, MostSamples = 20000;
// In resolutions: how far a section may miss its start after a turn.
static constexpr double MostPitch = 3;

// The length across that differs by whole turns and comes nearest to another one.
static double BringNear(double iAcross, double iNear, double iGirth) {
  return iAcross + std::round((iNear - iAcross) / iGirth) * iGirth;
}

ZorWoundWire::ZorWoundWire(const ZorUnFoldedAeroWireMapping& iWire, const ZorSkinMapping& iMapping)
    : _Wire(iWire), _Mapping(iMapping) {
  const double length = _Wire.GetMapping().GetLength();
  std::vector<Sample> samples;
  std::vector<double> girths;
  std::optional<Place> foot;
  double nearest = ZorMathInfinite, turns = 0;  // that don't count
  for (double part = 0;;) {
    const std::optional<double> across = _Mapping.Measure(_Wire.GetMapping().EvalPoint(part), foot);
    const std::optional<double> girth = across ? _Mapping.GetFrom().GetGirth(*foot) : std::nullopt;
    if (!girth || samples.size() > MostSamples) return;
    samples.push_back({part, samples.empty() ? *across : BringNear(*across, samples.back().Across, *girth)});
    girths.push_back(*girth);
    if (std::abs(*across) < nearest) {
      nearest = std::abs(*across);
      turns = std::round((samples.back().Across - *across) / *girth);
    }
    if (part >= 1) break;
    part = std::min(1.0, part + std::min(*girth / SamplesOfTurn / length, 1.0 / FewestSamples));
  }
  for (std::size_t i = 0; i < samples.size(); i++) samples[i].Across -= turns * girths[i];
  _Samples = std::move(samples);
}

double ZorWoundWire::GetNear(double iPart) const {
  const auto next = std::ranges::lower_bound(_Samples, iPart, {}, &Sample::Part);
  if (next == _Samples.begin()) return next->Across;
  if (next == _Samples.end()) return _Samples.back().Across;
  const Sample& before = *std::prev(next);
  return std::lerp(before.Across, next->Across, (iPart - before.Part) / (next->Part - before.Part));
}

std::optional<ZorMathPoint> ZorWoundWire::Map(const ZorMathPoint& iPoint, const Place& iPlace) const {
  std::optional<Place> foot;
  const std::optional<double> across = _Mapping.Measure(iPoint, foot);
  const std::optional<double> girth = across ? _Mapping.GetFrom().GetGirth(*foot) : std::nullopt;
  if (!girth) return std::nullopt;
  const double wound = BringNear(*across, GetNear(_Wire.GetMapping().GetGlobalParam(iPlace)), *girth);
  // A section that winds like a thread comes back beside its start, not to it.
  const double farthest = MostPitch * _Wire.GetWire()->GetFactory()->GetResolution() * (1 + std::abs(wound - *across) / *girth);
  const std::optional<ZorMathPoint> again = wound != *across ? _Mapping.GetFrom().FindPoint(*foot, wound) : iPoint;
  return again && again->DistanceTo(iPoint) <= farthest ? _Mapping.FindImage(*foot, wound) : std::nullopt;
}
