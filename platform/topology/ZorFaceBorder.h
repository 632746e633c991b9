#pragma once

#include <vector>

#include "topology/ZorCell.h"

// One edge of a face's border in the parameter plane of the surface, in the sense of its loop.
struct ZorBorderCurve {
  const ZorPCurve* Curve;
  double From, To;  // on it; the first may be the higher one
  int Loop;         // from 0

  ZorSurParam EvalAt(double iRatio) const {
    return Curve->EvalSurParam(Curve->CreateParam(iRatio == 1 ? To : From + (To - From) * iRatio));
  }
};

// In the order of the loops. Edges without a curve on the surface are left out.
ZorPlatformAPI std::vector<ZorBorderCurve> ZorGetBorderCurves(const ZorFace& iFace);
// The box of each of them.
ZorPlatformAPI std::vector<ZorSurLimits> ZorGetBorderLimits(const ZorFace& iFace);
