/*
 * Gives geometry tests a factory and repeatable random numbers, together with the comparisons they
 * share. The comparisons hold points, vectors, boxes and outlines found by the code under test
 * against expected values or against dense samples of the same shape. The box and reach checks
 * work from two sides: a result must cover the samples, and it must not be much larger than they
 * are.
 */
#pragma once

#include <gtest/gtest.h>

#include <functional>
#include <random>

#include "engine/ZorEngineAccess.h"
#include "geometry/ZorGeoFactory.h"
#include "geometry/ZorOutline.h"

// A factory of its own for each test.
class GeometryTest : public testing::Test {
 protected:
  ~GeometryTest() override { ZorCloseQelContainer(Factory); }

  double Between(double iLow, double iHigh) { return std::uniform_real_distribution(iLow, iHigh)(_Random); }

  ZorGeoFactory* const Factory = ZorCreateQelContainer();

 private:
  // The fixed seed gives a test the same numbers in each run, since googletest builds a new
  // fixture for each test.
  std::mt19937 _Random{11};
};

inline void ExpectNear(const ZorMathVector& iFound, const ZorMathVector& iExpected, double iTolerance) {
  EXPECT_NEAR((iFound - iExpected).Norm(), 0, iTolerance)
      << "found " << iFound.X << " " << iFound.Y << " " << iFound.Z << ", expected " << iExpected.X << " " << iExpected.Y << " "
      << iExpected.Z;
}
inline void ExpectNear(const ZorMathPoint& iFound, const ZorMathPoint& iExpected, double iTolerance) {
  ExpectNear(iFound - ZorMathPoint(), iExpected - ZorMathPoint(), iTolerance);
}

// The box holds all samples and is hardly wider than they are.
inline void ExpectTightBox(const ZorMathBox& iBox, const ZorMathBox& iSamples, double iSlack) {
  ZorMathBox wide = iSamples;
  // The 1e-6 leaves room where the samples shrink to a point and the diagonal is 0. With a
  // diagonal of 5 and a slack of 0.001 the amount is 0.005001.
  wide.Inflate(iSlack * (iSamples.GetHigh() - iSamples.GetLow()).Norm() + 1e-6);
  EXPECT_TRUE(iBox.IsContaining(iSamples, 1e-9));
  EXPECT_TRUE(wide.IsContaining(iBox, 0)) << "too wide by "
                                          << std::max({wide.GetLow().X - iBox.GetLow().X, wide.GetLow().Y - iBox.GetLow().Y,
                                                       wide.GetLow().Z - iBox.GetLow().Z, iBox.GetHigh().X - wide.GetHigh().X,
                                                       iBox.GetHigh().Y - wide.GetHigh().Y, iBox.GetHigh().Z - wide.GetHigh().Z});
}

// In no direction do the samples reach farther than the outline, or than the border where there is no outline.
inline void ExpectReach(const std::vector<ZorMathPoint>& iSamples, const ZorOutline& iOutline,
                        const std::vector<ZorMathPoint>& iBorder) {
  std::vector<ZorMathPoint> places = iOutline.Places.empty() ? iBorder : std::vector<ZorMathPoint>();
  for (const ZorOutline::Place& place : iOutline.Places) places.push_back(place.Point);
  for (int x = -3; x <= 3; x++)
    for (int y = -3; y <= 3; y++)
      for (int z = -3; z <= 3; z++) {
        const ZorMathDirection direction(x, y, z);
        const auto reachOf = [&](const std::vector<ZorMathPoint>& points) {
          double highest = -ZordoubleMax;
          for (const ZorMathPoint& point : points) highest = std::max(highest, (point - ZorMathPoint()) * direction);
          return highest;
        };
        // A failed ASSERT leaves this helper but not the test that called it, so the check of the
        // slack below is then skipped.
        ASSERT_LE(reachOf(iSamples), reachOf(places) + iOutline.Slack + 1e-9) << x << " " << y << " " << z;
      }
  ZorMathBox box;
  for (const ZorMathPoint& sample : iSamples) box.AddInside(sample);
  // Without this bound an outline with a huge slack would pass the loop above, wherever its places
  // are.
  EXPECT_LE(iOutline.Slack, 0.1 * (box.GetHigh() - box.GetLow()).Norm());
}
