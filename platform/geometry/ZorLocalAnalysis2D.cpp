/*
 * Evaluates a surface once, at one parameter, and derives from the two fundamental forms how it
 * curves there and how vectors lie along it. The constructor decides whether the place is regular;
 * the methods only read what it stored and give 0 where it is not.
 */
#include "geometry/ZorLocalAnalysis2D.h"

#include <algorithm>
#include <cmath>

ZorLocalAnalysis2D::ZorLocalAnalysis2D(const ZorSurface* iSurface, const ZorSurParam& iParam) {
  constexpr int all = ZorSurEvalCommand::Point | ZorSurEvalCommand::First | ZorSurEvalCommand::Normal | ZorSurEvalCommand::Second;
  _IsRegular = iSurface->Eval(iParam, all, _Place) != 0;
  const ZorMathVector &u = _Place.U, &v = _Place.V;
  _First[0] = u * u;
  _First[1] = u * v;
  _First[2] = v * v;
  const double size = _First[0] * _First[2];
  // The difference divided by size is the squared sine of the angle between U and V, so
  // derivatives closer than about 1e-9 radians to parallel are refused. A vanishing derivative
  // fails too, as 0 > 0 is false.
  _IsRegular = _IsRegular && size - _First[1] * _First[1] > 1e-18 * size;
  if (!_IsRegular) return;
  _Second[0] = _Place.UU * _Place.Normal;
  _Second[1] = _Place.UV * _Place.Normal;
  _Second[2] = _Place.VV * _Place.Normal;
}

int ZorLocalAnalysis2D::GetCurvatures(double& oLow, double& oHigh) const {
  if (!_IsRegular) return 0;
  const double size = _First[0] * _First[2] - _First[1] * _First[1];
  const double mean = (_First[0] * _Second[2] - 2 * _First[1] * _Second[1] + _First[2] * _Second[0]) / (2 * size);
  const double product = (_Second[0] * _Second[2] - _Second[1] * _Second[1]) / size;
  // Where both curvatures are equal, as on a sphere, rounding can push the difference just below
  // 0, and the root would be NaN.
  const double spread = std::sqrt(std::max(0.0, mean * mean - product));
  oLow = mean - spread;
  oHigh = mean + spread;
  return 1;
}

int ZorLocalAnalysis2D::ProjectVector(const ZorMathVector& iVector, ZorMathVector2D& oDirection) const {
  if (!_IsRegular) return 0;
  const double alongU = iVector * _Place.U, alongV = iVector * _Place.V;
  const double size = _First[0] * _First[2] - _First[1] * _First[1];
  // Solves for the combination of U and V whose products with U and V equal those of the vector.
  const ZorMathVector2D direction{(alongU * _First[2] - alongV * _First[1]) / size,
                                  (alongV * _First[0] - alongU * _First[1]) / size};
  const ZorMathVector touching = _Place.U * direction.X + _Place.V * direction.Y;
  // A zero vector ends here as well; oDirection stays untouched.
  if (!(touching.Norm() > 1e-9 * iVector.Norm())) return 0;
  oDirection = direction;
  return 1;
}

double ZorLocalAnalysis2D::GetCurvatureAlongDirection(const ZorMathVector2D& iDirection) const {
  const auto apply = [&](const double(&form)[3]) {
    return form[0] * iDirection.X * iDirection.X + 2 * form[1] * iDirection.X * iDirection.Y +
           form[2] * iDirection.Y * iDirection.Y;
  };
  // Length cancels out: direction (2, 0) gives 4 / 4 times the result of (1, 0).
  const double square = apply(_First);
  return _IsRegular && square > 0 ? apply(_Second) / square : 0;
}
