#include "curves/ZorCurveAffineSupport.h"

#include "math/ZorMathSetOfPoints.h"

// Enough to tell a line or plane from any other curve of the degrees in use.
static constexpr int SamplesOfCurve = 33;

ZorAffineSupport ZorFindAffineSupport(std::span<const ZorLimitedCurve> iCurves, double iTolerance) {
  ZorMathSetOfPoints points;
  for (const ZorLimitedCurve& piece : iCurves)
    for (int sample = 0; sample < SamplesOfCurve; sample++) {
      const double ratio = sample / (SamplesOfCurve - 1.0);
      ZorCrvParam param;
      param.SetParam(piece.Orientation == -1 ? 1 - ratio : ratio, piece.Limits);
      points.push_back(piece.Curve->Eval(param).Point);
    }
  ZorAffineSupport support;
  if (points.empty()) return support;
  ZorMathPoint origin;
  ZorMathDirection directions[3];
  const int dimension = points.GetAffineSpace(origin, directions, iTolerance);

  // A best plane through the points isn't yet one that holds them.
  double farthest = 0;
  for (const ZorMathPoint& point : points) farthest = std::max(farthest, std::abs((point - origin) * directions[2]));
  if (dimension == 1) {
    const bool runsBack = (points.back() - points.front()) * directions[0] < 0;
    support.Kind = 1;
    support.Line = ZorMathLine(origin, runsBack ? -directions[0] : directions[0]);
  } else if (dimension == 2 && farthest <= iTolerance) {
    // Twice the area that the chain sweeps over, its ends joined; a chain that sweeps none keeps the sign of the plane found.
    ZorMathVector area;
    for (std::size_t point = 1; point < points.size(); point++)
      area += (points[point - 1] - points[0]) ^ (points[point] - points[0]);
    const bool turnsBack = area * directions[2] < 0;
    support.Kind = 2;
    support.Plane = ZorMathPlane(origin, directions[0], turnsBack ? -directions[1] : directions[1]);
  }
  return support;
}
