#pragma once

#include "topology/ZorTopOperator.h"

// Points with the parameters that they have on the surface to be. They count from 0.
class ZorPlatformAPI ZorPowerCldPolygon : public ZorBaseUnknown {
 public:
  struct Point {
    ZorMathPoint Position;
    ZorSurParam Param;
    double Weight = 1;  // points that the surface must meet weigh some hundred times as much as others
  };
  std::vector<Point>& GetPoints() { return _Points; }

 private:
  std::vector<Point> _Points;
};
// Null without points. Their parameters are still to be set.
ZorPlatformAPI ZorPowerCldPolygon* CreatePowerCloudOfPoints(int iCount, const double* iXYZ, double iTolerance);

// One face on a spline surface that runs through the points at their parameters, as smooth as they let it be. It covers the
// parameters of the face given, with the breaks of that one's surface, so that curves in its parameters fit the new one too.
class ZorPlatformAPI ZorPolygon2Surface : public ZorTopOperator {
 public:
  ZorPolygon2Surface(ZorGeoFactory* iFactory, ZorTopData* iTopData, ZorPowerCldPolygon* iPoints);
  void SetTolerance(double iTolerance) { _Tolerance = iTolerance; }  // of points with a weight above 1; the resolution by default
  void SetFace(ZorFace* iFace) { _Face = iFace; }
  int RunOperator() override;                         // 0; 1 when no surface could be made
  double GetDeviation() const { return _Deviation; }  // largest of the heavy points, also beyond the tolerance

 private:
  ZorHandle<ZorPowerCldPolygon> _Points;
  ZorHandle<ZorFace> _Face;
  double _Tolerance;
  double _Deviation = 0;
};
// Null without points. The mode makes no difference.
ZorPlatformAPI ZorPolygon2Surface* ZorCreatePolygon2Surface(ZorGeoFactory* iFactory, ZorTopData* iTopData,
                                                            ZorPowerCldPolygon* iPoints, short iMode);
