/*
 * Checks the numeric solvers: roots of a function over an interval, curvature from two
 * derivatives, the circle through three points, and linear systems. Each gets problems whose
 * answer is known beforehand, and some at the edge of what can be solved. There the solver has to
 * say so in its own way: no roots, a zero vector, an invalid circle or a singular diagnostic.
 */
#include <gtest/gtest.h>

#include "math/ZorMathCircleArc2D.h"
#include "math/ZorMathConstants.h"
#include "math/ZorMathCurvature.h"
#include "math/ZorMathNxNMatrix.h"
#include "math/ZorMathRoots.h"

namespace {

// A change of sign alone doesn't prove a root, nor does its absence disprove one: tan jumps from
// plus to minus at its pole near 1.57, while the squared function never goes below zero. The
// square root gives NaN for negative x, which must not hide the root at 1.
TEST(Roots, AllOfAFunctionInOrder) {
  const struct {
    const char* Name;
    std::function<double(double)> Function;
    ZorMathInterval Interval;
    std::vector<double> Roots;
    // How closely a root can be told depends on how flat the function is there. At 1e-7 from its
    // root the square is only 1e-14, and at 1e-2 the ninth power is only 1e-18.
    double Tolerance;
  } cases[] = {
      {"sine, roots at both ends", [](double x) { return std::sin(x); }, {0, 3 * ZorPI}, {0, ZorPI, 2 * ZorPI, 3 * ZorPI}, 1e-14},
      {"none", [](double x) { return x * x + 1; }, {-1, 2}, {}, 0},
      {"touches zero", [](double x) { return (x - 0.3) * (x - 0.3); }, {0, 1}, {0.3}, 1e-7},
      {"a pair within one step", [](double x) { return (x - 0.5001) * (x - 0.5003); }, {0, 1}, {0.5001, 0.5003}, 1e-11},
      {"flat at its root", [](double x) { return std::pow(x - 0.3, 9); }, {0, 1}, {0.3}, 1e-2},
      {"steep", [](double x) { return std::exp(50 * x) - 1e10; }, {-1, 1}, {std::log(1e10) / 50}, 1e-14},
      {"a pole is no root", [](double x) { return std::tan(x); }, {1, 4}, {ZorPI}, 1e-14},
      {"not defined below zero", [](double x) { return std::sqrt(x) - 1; }, {-3, 3}, {1}, 1e-14},
      {"tiny parameters", [](double x) { return x - 3e-12; }, {0, 1e-11}, {3e-12}, 1e-26},
  };
  for (const auto& [name, function, interval, expected, tolerance] : cases) {
    const std::vector<double> roots = ZorMathFindRoots(function, interval);
    // Stops here on a wrong count, because the loop below reads both lists by the same index.
    ASSERT_EQ(roots.size(), expected.size()) << name;
    for (std::size_t index = 0; index < roots.size(); index++) EXPECT_NEAR(roots[index], expected[index], tolerance) << name;
  }
}

TEST(Roots, NearTouchCountsWithinTheValueTolerance) {
  const auto function = [](double x) { return x * x + 1e-6; };
  // The lowest value, 1e-6 at x = 0, is not taken for zero by default.
  EXPECT_EQ(ZorMathFindRoots(function, {-1, 1.1}).size(), 0u);
  // With 1e-5 allowed, every x up to 0.003 from zero has a small enough value, and yet this whole
  // stretch has to count as one root.
  EXPECT_EQ(ZorMathFindRoots(function, {-1, 1.1}, {.ValueTolerance = 1e-5}).size(), 1u);
}

TEST(Roots, FewEvaluations) {
  int count = 0;
  // The comma counts the call first and then hands back cos(x) - x.
  ZorMathFindRoots([&](double x) { return count++, std::cos(x) - x; }, {0, 1}, {.Steps = 4});
  EXPECT_LT(count, 15);  // halving alone would take fifty
}

TEST(Curvature, OfACircleWhateverItsParameter) {
  const double radius = 40, angle = 0.7;
  const ZorMathVector out(std::cos(angle), std::sin(angle), 0), along(-std::sin(angle), std::cos(angle), 0);
  // The angle is t * t at t = sqrt(angle): derivatives by the chain rule.
  const double speed = 2 * std::sqrt(angle);
  // The first term, 80 along the circle, comes only from the growing speed and must not reach the
  // curvature.
  const ZorMathVector second = along * (2 * radius) - out * (radius * speed * speed);
  // The curvature vector points to the centre and has the length 1 / 40, so adding out / radius
  // leaves nothing but rounding.
  EXPECT_LT((ComputeCurvatureFromSecondDerivative(second, along * (radius * speed)) + out / radius).Norm(), 1e-16);
}

// Asks for exactly zero, not for something small. The sideways 1e-12 over the squared speed of
// 2500 would give a curvature of 4e-16, which has to be cut off. Without a tangent there is no
// direction to measure against, and the result is zero as well.
TEST(Curvature, ZeroOnStraightParts) {
  const ZorMathVector tangent(30, 40, 0), rounding(0, 0, 1e-12);
  for (const ZorMathVector& second : {ZorMathVector(), rounding, tangent * 7, tangent * -1e5 + rounding})
    EXPECT_EQ(ComputeCurvatureFromSecondDerivative(second, tangent), ZorMathVector());
  EXPECT_EQ(ComputeCurvatureFromSecondDerivative({0, 1, 0}, ZorMathVector()), ZorMathVector());
}

TEST(Circle, ThroughThreePoints) {
  const ZorMathPoint2D centre(1000, -2000);
  const auto point = [&](double angle) { return centre + ZorMathVector2D(std::cos(angle), std::sin(angle)) * 25; };
  // Both senses of rotation, then three points only 0.25 apart, where the middle one lies a mere
  // 0.00125 off the chord.
  const double cases[][3] = {{0, 2, 4}, {4, 2, 0}, {1, 1.01, 1.02}};
  for (const auto& [first, second, third] : cases) {
    const ZorMathCircleArc2D circle(point(first), point(second), point(third));
    ASSERT_TRUE(circle.IsValid());
    EXPECT_LT(circle.GetCenter().DistanceTo(centre), 1e-6);
    EXPECT_NEAR(circle.GetRadius(), 25, 1e-6);
  }
  // No circle passes through three points on one line, and with two of them equal there is no
  // single one.
  EXPECT_FALSE(ZorMathCircleArc2D({0, 0}, {1, 1}, {3, 3}).IsValid());
  EXPECT_FALSE(ZorMathCircleArc2D({0, 0}, {1, 1}, {0, 0}).IsValid());
  EXPECT_FALSE(ZorMathCircleArc2D({0, 0}, {1, 1}, {1, 1}).IsValid());
}

// Takes the size from the number of rows, so every row needs at least as many numbers as there are
// rows: the columns are read without a check.
ZorMathNxNMatrix MatrixOf(const std::vector<std::vector<double>>& iRows) {
  ZorMathNxNMatrix matrix(static_cast<int>(iRows.size()));
  for (int row = 0; row < matrix.GetSize(); row++)
    for (int column = 0; column < matrix.GetSize(); column++)
      matrix.SetCoef(row, column, iRows[static_cast<std::size_t>(row)][static_cast<std::size_t>(column)]);
  return matrix;
}

// Each unknown and each equation has a unit of its own: only what depends on the others is singular.
TEST(Systems, TellSingularOnesWhateverTheUnits) {
  const struct {
    const char* Name;
    // A zero in the first place forces the equations into another order. In the singular rows the
    // third equation is the sum of the others, or the second unknown has no coefficient but zero.
    std::vector<std::vector<double>> Rows;
    std::vector<double> Right, Solution;  // none for singular ones
  } cases[] = {
      {"needs another order", {{0, 2, 1}, {1, 0, 0}, {3, 0, 1}}, {7, 1, 6}, {1, 2, 3}},
      {"tiny and huge", {{1e-14, 10}, {0.1, -1e14}}, {3e-8, -1e5}, {1e6, 2e-9}},
      {"one equation twice", {{1, 2, 3}, {4, 5, 6}, {5, 7, 9}}, {1, 2, 3}, {}},
      {"nothing about one unknown", {{1, 0}, {1, 0}}, {1, 1}, {}},
  };
  for (const auto& [name, rows, right, solution] : cases) {
    std::vector<double> values = right;
    // Solves in place: the right side goes in and the solution comes out in the same array.
    const ZorMathDiagnostic diagnostic = MatrixOf(rows).Solve(values.data());
    EXPECT_EQ(diagnostic, solution.empty() ? ZorMathSingularSystem : ZorMathOK) << name;
    // A singular system has to leave the right side as it was. The ratio makes the tolerance
    // relative, since one solution holds both 1e6 and 2e-9; it needs expected values other than
    // zero.
    for (std::size_t row = 0; row < values.size(); row++)
      EXPECT_NEAR(values[row] / (solution.empty() ? right : solution)[row], 1, 1e-12) << name;
  }
}

// x + y = 2 and z = 5, told by three equations.
TEST(Systems, HaveAShortestSolutionWhereThereAreMany) {
  double values[] = {2, 2, 5};
  // (2, 0, 5) solves the equations too, but (1, 1, 5) is shorter.
  EXPECT_EQ(MatrixOf({{1, 1, 0}, {1, 1, 0}, {0, 0, 1}}).SolveShortest(values), ZorMathOK);
  EXPECT_NEAR(values[0], 1, 1e-9);
  EXPECT_NEAR(values[1], 1, 1e-9);
  EXPECT_NEAR(values[2], 5, 1e-9);
}

}  // namespace
