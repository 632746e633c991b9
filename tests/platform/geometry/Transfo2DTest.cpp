/*
 * Checks a numeric inverse by a round trip: Bend supplies only Eval, and ReverseEval, inherited
 * from the base class, has to bring a point and a direction back from their images alone.
 */
#include "geometry/ZorQelTransfo2D.h"

#include <gtest/gtest.h>

#include <cmath>

namespace {

// (u, v) -> (u + sin(v) / 2, v + 0.3 u^2) up to u = 2.5, where no two points have one image.
class Bend : public ZorQelTransfo2D {
 public:
  Bend() : ZorQelTransfo2D(ZorGetDefaultTolerance()) {}
  int Eval(double iU, double iV, int iOrder, double iDU, double iDV, double& oU, double& oV, double& oDU,
           double& oDV) const override {
    // The Jacobian is 1 - 0.3 u cos(v), at least 0.25 up to u = 2.5, so the derivative can be
    // inverted everywhere in range.
    if (std::abs(iU) > 2.5) return 1;
    if (iOrder == 1) {
      oU = iU + std::sin(iV) / 2;
      oV = iV + 0.3 * iU * iU;
    } else {
      oDU = iDU + std::cos(iV) / 2 * iDV;
      oDV = 0.6 * iU * iDU + iDV;
    }
    return 0;
  }
};

}  // namespace

TEST(Transfo2D, FindsTheWayBack) {
  const Bend bend;
  for (const double u : {-1.9, 0.3, 1.9})
    for (const double v : {-1.0, 0.2, 2.0}) {
      double imageU = 0, imageV = 0, imageDU = 0, imageDV = 0, unused = 0;
      bend.Eval(u, v, 1, 0, 0, imageU, imageV, unused, unused);
      bend.Eval(u, v, 2, 0.6, -0.8, unused, unused, imageDU, imageDV);
      double backU = 0, backV = 0, backDU = 0, backDV = 0;
      ASSERT_EQ(bend.ReverseEval(imageU, imageV, 1, imageDU, imageDV, backU, backV, backDU, backDV), 0) << u << " " << v;
      EXPECT_NEAR(backU, u, 1e-8);
      EXPECT_NEAR(backV, v, 1e-8);
      EXPECT_NEAR(backDU, 0.6, 1e-7);
      EXPECT_NEAR(backDV, -0.8, 1e-7);
    }
  double u = 7, v = 8;
  // Images reach at most u = 2.5 + 0.5 = 3, so 40 has no source, and failure must leave u as it
  // was.
  EXPECT_EQ(bend.ReverseEvalPoint(40, 0, u, v), 1);
  EXPECT_EQ(u, 7);
}
