#pragma once

#include "Distance/ZorDistancePointOnCell.h"
#include "math/ZorMathLine.h"

// What operators, drivers, kernels and closed forms of distances share.
class ZorDistanceUtilities {
 public:
  static bool IsInModel(const ZorGeoFactory* iFactory, const ZorMathPoint& iPoint);
  static bool IsUnbounded(const ZorCell* iCell);  // reaches beyond every model, as endless lines and planes do
  static bool IsPlanar(const ZorBody* iBody);     // all its faces are planes
  static ZorListPtrZorCell CellsOf(ZorCell* iCell) { return iCell; }
  static ZorListPtrZorCell CellsOf(const ZorDomain* iDomain);
  // A point of the factory on the site's own curve or surface.
  static ZorPoint* CreatePoint(ZorGeoFactory* iFactory, const ZorDistancePointOnCell& iSite);

  // The angle that spans the resolution across the whole model: below it all is parallel.
  static double GetAngleTolerance(const ZorGeoFactory* iFactory);
  // The nearest points of two lines, as lengths along them. False when they are parallel.
  static bool LineLineDistance(const ZorMathLine& iFirst, const ZorMathLine& iSecond, double iAngle, double& oFirst,
                               double& oSecond);
  // Where the line runs through the plane; false when it runs along it.
  static bool PlaneLineRelation(const ZorMathPlane& iPlane, const ZorMathLine& iLine, double iAngle, double& oParam);
  // The common line; false when there is none.
  static bool PlanePlaneIntersection(const ZorMathPlane& iFirst, const ZorMathPlane& iSecond, double iAngle, ZorMathLine& oLine);
};
