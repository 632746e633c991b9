/*
 * Gives the tests of the geometry tools a ready set of tools, with configuration, journal and data
 * of their own. The constructor passes the tools the factory and the address of Data, so they must
 * not be used beyond the life of the fixture.
 */
#pragma once

#include "ZorUnFoldedAeroGeomTools.h"
#include "support/JournalCheck.h"
#include "support/Operators.h"
#include "support/Skins.h"

// The tools with all that they are given by an unfolding.
class AeroTools : public Operators {
 protected:
  AeroTools() { Tools.SetBuildParams(Factory, &Data); }
  ZorMathPoint PointOf(const ZorBody* iBody) const {
    ZorMathPoint point;
    // A failure is only recorded, and the test goes on with the default point.
    EXPECT_EQ(ZorUnFoldedAeroGeomTools::GetMathPoint(iBody, point), S_OK);
    return point;
  }
  static void Add(ZorMathSetOfPointsND& ioPoints, const std::vector<ZorMathPoint>& iPoints) {
    for (const ZorMathPoint& point : iPoints) ioPoints.AddPoint(point);
  }
  // A rectangle in the plane of its corner and sides.
  ZorBody* MakeRectangle(const ZorMathPoint& iCorner, const ZorMathVector& iFirst, const ZorMathVector& iSecond) const {
    // Corner and side ends define the plane, so the sides must not be parallel.
    const auto place = [=](double u, double v) {
      const ZorMathPoint point = iCorner + iFirst * u + iSecond * v;
      return gp_Pnt(point.X, point.Y, point.Z);
    };
    return ZorCreateBodyFromShape(Factory, MakePlanarFace(place(0, 0), place(1, 0), place(0, 1)));
  }

  // Members are initialised in this order: the journal needs the configuration, and Data needs
  // both.
  const ZorHandle<ZorSoftwareConfiguration> Configuration =
      ZorHandle<ZorSoftwareConfiguration>::Adopt(new ZorSoftwareConfiguration);
  const ZorHandle<ZorQelJournalList> Journal = ZorHandle<ZorQelJournalList>::Adopt(new ZorQelJournalList(Configuration));
  ZorTopData Data{Configuration, Journal};
  ZorUnFoldedAeroGeomTools Tools;
};
