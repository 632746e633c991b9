/*
 * Compares a surface's normals on a 51 by 51 grid and keeps the parameters of those that look the
 * other way. Run fills _Places afresh. The getters answer from it, so settings come before Run and
 * questions after it.
 */
#include "flatten/ZorTwistAnalysis.h"

#include <vector>

int ZorTwistAnalysis::Run() {
  constexpr int steps = 50;
  _Places.Empty();
  struct Sample {
    ZorSurParam Param;
    ZorMathVector Normal;
    bool IsTurned;  // against the first one
  };
  std::vector<Sample> samples;
  int turned = 0;
  for (int i = 0; i <= steps; i++)
    for (int j = 0; j <= steps; j++) {
      Sample sample{_Limits.GetParam(static_cast<double>(i) / steps, static_cast<double>(j) / steps), {}, false};
      ZorSurEvalLocal place;
      _Surface->Eval(sample.Param, ZorSurEvalCommand::First, place);
      sample.Normal = place.U ^ place.V;
      // Neighbours look the same way on any surface that is bent less sharply than the grid is fine.
      if (_Normal.Norm() > 0) {
        sample.IsTurned = sample.Normal * _Normal < 0;
      } else if (!samples.empty()) {
        // The sample before in the row, or for j = 0 the start of the previous row: at i = 1, 51
        // are stored and index 0 is taken.
        const Sample& before = samples[samples.size() - (j > 0 ? 1 : steps + 1)];
        sample.IsTurned = before.IsTurned != (sample.Normal * before.Normal < 0);
      }
      turned += sample.IsTurned;
      samples.push_back(sample);
    }
  // The first sample may itself lie in the minority: when 1301 or more of the 2601 are turned, the
  // unturned ones are reported.
  const bool isMostTurned = !(_Normal.Norm() > 0) && 2 * turned > static_cast<int>(samples.size());
  for (const Sample& sample : samples) {
    if (sample.IsTurned == isMostTurned) continue;
    _Places.Append(sample.Param.U);
    _Places.Append(sample.Param.V);
    if (!_FindsAll) break;
  }
  return 0;
}

void ZorTwistAnalysis::GetTwistUV(double& oU, double& oV) const {
  // Without a twist both arguments keep their values.
  if (!IsTwisted()) return;
  oU = _Places[1];
  oV = _Places[2];
}

void ZorTwistAnalysis::GetTwistUVs(bool& oFound, ZorRawColldouble& oUV) const {
  oFound = IsTwisted();
  oUV = _Places;
}

ZorTwistAnalysis* ZorCreateTwistAnalysis(ZorGeoFactory*, ZorSoftwareConfiguration*, ZorSurface* iSurface,
                                         const ZorSurLimits& iLimits) {
  return iSurface ? new ZorTwistAnalysis(iSurface, iLimits) : nullptr;
}
