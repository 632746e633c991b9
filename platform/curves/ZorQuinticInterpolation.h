#pragma once

#include <vector>

#include "geometry/ZorGeoFactory.h"
#include "math/ZorMathSetOfPointsND.h"
#include "stream/ZorSoftwareConfiguration.h"
#include "system/ZorQelVirtual.h"

// The smoothest curve of quintic pieces through points, one piece for each interval, continuous to the second derivative. What
// the points leave open is chosen so that the third derivative stays as small as it can, on long pieces above all; free points
// between pieces of one length then join to the fourth one.
//
// Points are those of space or of a surface's parameter plane. Without parameters they get their chord lengths from 0, so that a
// natural first derivative is a unit vector. Derivatives are by parameter, points count from 0.
class ZorPlatformAPI ZorQuinticInterpolation : public ZorQelVirtual {
 public:
  enum Kind : int { Free = 0, Tangent = 1, TangentAndCurvature = 3 };  // what is imposed at a point

  // Every array but the points may be null; what a set doesn't hold is free.
  ZorQuinticInterpolation(const ZorMathSetOfPointsND& iPoints, const double* iParameters, const ZorMathSetOfPointsND* iTangents,
                          const ZorMathSetOfPointsND* iSecondDerivatives, const int* iKinds);

  // For each point 1 to keep the length of the imposed vector, as without the call, or 0 to keep its direction alone.
  void SetTangentNorms(const int* iFlags);
  void SetCurvatureNorms(const int* iFlags);
  // Lets the curve go on smoothly where it closes. 0 when it is refused: the last point isn't the first one again, or there are
  // fewer than three different ones.
  int SetPeriodic();

  // 0. Raises "TopOpInInvalidOperator" when neighbours coincide, parameters don't rise or an imposed vector isn't finite.
  int Run();

  const ZorMathSetOfPointsND& GetPoints() const { return _Points; }
  const std::vector<double>& GetParameters() const { return _Parameters; }
  const ZorMathSetOfPointsND& GetTangents() const { return _Tangents; }
  const ZorMathSetOfPointsND& GetSecondDerivatives() const { return _Seconds; }

  // The caller's. Null for points of another dimension.
  ZorCurve* CreateCurve(ZorGeoFactory* iFactory) const;
  ZorPCurve* CreatePCurve(ZorSurface* iSurface) const;

 private:
  int Count() const { return _Points.GetNumberOfPoints(); }
  double EstimateSpeed(int iPoint) const;
  void Solve(const std::vector<int>& iKinds);

  ZorMathSetOfPointsND _Points, _Tangents, _Seconds;
  std::vector<double> _Parameters;
  std::vector<int> _Kinds;
  std::vector<bool> _IsTangentDirection, _IsCurvatureDirection;
  bool _IsPeriodic = false;
};

// Null when there are less than two points. With skill 0 it has run. The factory and configuration make no difference.
ZorPlatformAPI ZorQuinticInterpolation* ZorCreateCrvQuinticInterpolation(
    ZorSoftwareConfiguration* iConfiguration, const ZorMathSetOfPointsND* iPoints, const double* iParameters,
    const ZorMathSetOfPointsND* iTangents, const ZorMathSetOfPointsND* iSecondDerivatives, const int* iKinds, int iSkill);
inline ZorQuinticInterpolation* ZorCreateCrvQuinticInterpolation(ZorGeoFactory*, ZorSoftwareConfiguration* iConfiguration,
                                                                 const ZorMathSetOfPointsND* iPoints, const double* iParameters,
                                                                 const ZorMathSetOfPointsND* iTangents,
                                                                 const ZorMathSetOfPointsND* iSecondDerivatives,
                                                                 const int* iKinds, int iSkill) {
  return ZorCreateCrvQuinticInterpolation(iConfiguration, iPoints, iParameters, iTangents, iSecondDerivatives, iKinds, iSkill);
}
// Older doors to the same.
inline ZorQuinticInterpolation* OldDeprecatedCreateCrvQuinticInterpolation(ZorGeoFactory*, const ZorMathSetOfPointsND* iPoints,
                                                                           const double* iParameters,
                                                                           const ZorMathSetOfPointsND* iTangents,
                                                                           const ZorMathSetOfPointsND* iSecondDerivatives,
                                                                           const int* iKinds, int iSkill) {
  return ZorCreateCrvQuinticInterpolation(nullptr, iPoints, iParameters, iTangents, iSecondDerivatives, iKinds, iSkill);
}
inline ZorQuinticInterpolation* OldDeprecatedZorCreateCrvQuinticInterpolation(ZorGeoFactory*, const ZorMathSetOfPointsND* iPoints,
                                                                              const double* iParameters,
                                                                              const ZorMathSetOfPointsND* iTangents,
                                                                              const ZorMathSetOfPointsND* iSecondDerivatives,
                                                                              const int* iKinds, int iSkill) {
  return ZorCreateCrvQuinticInterpolation(nullptr, iPoints, iParameters, iTangents, iSecondDerivatives, iKinds, iSkill);
}
