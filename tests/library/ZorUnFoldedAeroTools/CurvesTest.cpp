/*
 * Checks the geometry tools on shapes whose answers are known beforehand: points on circles, on
 * straight lines and on a spline that can be measured again. The tests follow a set of points from
 * the search for folds through smoothing and interpolation to an edge, and back from an edge to
 * samples. They share the tools and data of the fixture, but each builds its own point sets. Many
 * calls return new objects through their arguments, or change the sets they are given.
 */
#include <cmath>

#include "Fixture.h"
#include "ZorUnFoldedAeroDataTransfo.h"
#include "ZorUnFoldedAeroTools/ZorUnFoldedAeroQuinticSampler.h"
#include "ZorUnFoldedAeroTools/ZorUnFoldedAeroStatistics.h"

namespace {

ZorMathPoint OnCircle(double iRadius, double iAngle) { return {iRadius * std::cos(iAngle), iRadius * std::sin(iAngle), 0}; }

}  // namespace

// Points that fold back: where, or the error.
TEST_F(AeroTools, FindsFoldsOfAPolyline) {
  // Twisted holds the indices, from zero, of the points where the direction turns and of those
  // between. In 0, 1, 0.98, 0.95, 2, 3 the turns are at 1 and 3, so 1, 2 and 3 are listed. A step
  // back of 0.05 is accepted, one of 0.5 is an error.
  const struct {
    std::vector<double> Places;  // along x
    std::vector<int> Twisted;
    const char* Error;
  } cases[] = {
      {{0, 1, 2, 3}, {}, ""},
      {{}, {}, ""},
      {{0}, {}, ""},
      {{0.05, 0, 1, 2}, {1}, ""},                                    // back at once
      {{0, 1, 2, 1.95}, {2}, ""},                                    // at the end
      {{0, 1, 0.98, 0.95, 2, 3}, {1, 2, 3}, ""},                     // there and back again
      {{0, 1, 0.5, 2, 3}, {1, 2}, "TopOpInUnFoldedAero_ERR_6911"},   // too far
      {{0, 1, 2, 1.9, 1.8}, {}, "TopOpInUnFoldedAero_ERR_6911"},     // goes on backwards
      {{0, 1, 0.9, 2, 1.9, 3}, {}, "TopOpInUnFoldedAero_ERR_6911"},  // twice
  };
  for (const auto& test : cases) {
    ZorMathSetOfPointsND points(3);
    for (const double place : test.Places) points.AddPoint(ZorMathPoint(place, 0, 0));
    ZorRawCollint twisted;
    EXPECT_EQ(ErrorOf([&] { ZorUnFoldedAeroGeomTools::IsSetOfPointTwisted(Factory, &points, &twisted); }), test.Error);
    // The indices are compared after an error too: the fold that goes too far is still expected to
    // be listed.
    EXPECT_EQ(std::vector<int>(twisted.begin(), twisted.end()), test.Twisted);
  }
}

TEST_F(AeroTools, SmoothsAndMeasuresTheGap) {
  ZorMathSetOfPointsNDTwoTangents points(3);
  constexpr int count = 13;
  // Thirteen points share a half circle, 15 degrees apart. The extra point lies only 0.001 from
  // the first one.
  for (int i = 0; i < count; i++) {
    points.AddPoint(OnCircle(100, M_PI * i / (count - 1)));
    if (i == 0) points.AddPoint(OnCircle(100, 1e-5));  // as good as the same; the end itself stays
  }
  // The arc runs anticlockwise, so it leaves (100, 0) upwards and reaches (-100, 0) downwards.
  const double tangents[][3] = {{0, 1, 0}, {0, -1, 0}};
  points.SetFirstTangent(tangents[0]);
  points.SetLastTangent(tangents[1]);
  short orientation = 0;
  ZorCurve* curve = nullptr;
  ZorEdge_var edge;
  ZorRawCollint twisted;
  double gap = 0;
  const ZorUnFoldedAeroDataTransfo none;
  ZorMathSetOfPointsNDTwoTangents empty(3);
  // An empty set is no error; it just gives no edge.
  EXPECT_EQ(Tools.LissageNew(&empty, nullptr, nullptr, orientation, curve, edge, twisted, gap, 0, none), S_OK);
  EXPECT_FALSE(edge);
  ASSERT_EQ(Tools.LissageNew(&points, nullptr, nullptr, orientation, curve, edge, twisted, gap, 0, none), S_OK);
  ASSERT_TRUE(edge);
  EXPECT_EQ(orientation, 1);
  EXPECT_NEAR(edge->GetLength(), M_PI * 100, 0.01);
  ExpectNear(edge->GetStartVertex()->GetMathPoint(), OnCircle(100, 0), 1e-9);
  // The gap is measured against the polyline. Half of 15 degrees gives 100 * (1 - cos 7.5°), about
  // 0.86.
  EXPECT_NEAR(gap, 100 * (1 - std::cos(M_PI / 24)), 0.01);  // the sag of an arc of 15 degrees
  // The statistics are kept outside the fixture, and their maximum may come from another call, so
  // it need not equal this gap.
  EXPECT_GE(ZorGetUnFoldedAeroStatistics().MaxGapPolyline, gap);

  // All is flat: a straight curve is a line.
  ZorUnFoldedAeroDataTransfo flat;
  // The same sheet and the same border stand for both states, so the mapping changes nothing.
  ZorBody* const sheet = MakeRectangle({0, 0, 0}, {100, 0, 0}, {0, 100, 0});
  flat.SetSur_FD(sheet);
  flat.SetSur_FP(sheet);
  ZorBody* const border = MakePolyline({{0, 0, 0}, {100, 0, 0}});
  flat.SetBTL_FD(border);
  flat.SetBTL_FP(border);
  ZorMathSetOfPointsNDTwoTangents straight(3);
  Add(straight, {{0, 0, 0}, {10, 20, 0}, {20, 40, 0}});
  ASSERT_EQ(Tools.LissageNew(&straight, sheet, nullptr, orientation, curve, edge, twisted, gap, 0, flat), S_OK);
  // The three points lie on y = 2x, and the curve must come out as a true line, not as a spline
  // that happens to be straight.
  EXPECT_EQ(curve->GetTypeCode(), ZorType::Line);
  EXPECT_NEAR(edge->GetLength(), std::hypot(20, 40), 1e-6);
}

// A straight run between two bent ones stays straight through the interpolation.
TEST_F(AeroTools, KeepsStraightRunsStraight) {
  // A quarter circle of radius 20 ends at the origin, a line goes on to x = 60 and another quarter
  // circle follows. All join without a corner. The 19 points have the line at indices 6 to 12,
  // which the breaks name.
  ZorMathSetOfPointsND points(3), breaks(1);
  for (int i = 0; i <= 6; i++)
    points.AddPoint(ZorMathPoint(-20 * std::sin(M_PI / 12 * (6 - i)), 20 - 20 * std::cos(M_PI / 12 * (6 - i)), 0));
  for (int i = 1; i <= 6; i++) points.AddPoint(ZorMathPoint(10 * i, 0, 0));
  for (int i = 1; i <= 6; i++)
    points.AddPoint(ZorMathPoint(60 + 20 * std::sin(M_PI / 12 * i), 20 - 20 * std::cos(M_PI / 12 * i), 0));
  for (const double at : {6.0, 12.0}) breaks.AddPoint(&at);
  ZorMathSetOfPointsND *first = nullptr, *second = nullptr, *codes = nullptr;
  ASSERT_EQ(Tools.RecognizeLineAndFixFirstAndSecondDerivatives(&points, &breaks, first, second, codes, 100), S_OK);
  // The three sets are created by the call and belong to the caller.
  const std::unique_ptr<ZorMathSetOfPointsND> owners[] = {std::unique_ptr<ZorMathSetOfPointsND>(first),
                                                          std::unique_ptr<ZorMathSetOfPointsND>(second),
                                                          std::unique_ptr<ZorMathSetOfPointsND>(codes)};
  for (const auto& set : owners) ASSERT_EQ(set->GetNumberOfPoints(), points.GetNumberOfPoints());
  // The straight run has code 3 at all its points, including the two it shares with the arcs; the
  // bent points have 0.
  for (int i = 0; i < points.GetNumberOfPoints(); i++) EXPECT_EQ(*codes->GetPoint(i), i >= 6 && i <= 12 ? 3 : 0) << i;
  // The call has added the index of the last point, 18, to the breaks. It is taken out again
  // further down, before they are used for another call.
  EXPECT_EQ(*breaks.GetPoint(2), 18);
  ZorCurve_var curve;
  ASSERT_EQ(Tools.Interpolation(&points, first, second, codes, curve), S_OK);
  for (double x = 1; x < 60; x++) {
    // GetParam succeeds only for a point on the curve, so this would notice an interpolation that
    // swings out between the points.
    ZorCrvParam param;
    EXPECT_TRUE(curve->GetParam({x, 0, 0}, param)) << x;
  }
  ZorCurve* other = nullptr;
  ZorMathSetOfPointsNDTwoTangents same(3);
  for (int i = 0; i < points.GetNumberOfPoints(); i++) same.AddPoint(points.GetPoint(i));
  breaks.RemovePoint(2);
  EXPECT_EQ(Tools.NewInterpolateSetOfPoints(&same, &breaks, other), S_OK);
  EXPECT_TRUE(other);
}

// An arc and the angle that belongs to a point near it, on another arc.
TEST_F(AeroTools, ThreePointsMakeACircle) {
  const ZorMathPoint arc[] = {OnCircle(50, -M_PI / 4), OnCircle(50, 0), OnCircle(50, M_PI / 4)};
  ZorMathPoint center;
  double places[4];
  // No fourth point is given, so the last of the four values is not looked at. The others are
  // angles from the middle point, and they fall from pi / 4 to -pi / 4 as the points go round.
  ASSERT_EQ(Tools.EvalInterpolation(&arc[0], &arc[1], &arc[2], nullptr, &center, places[0], places[1], places[2], places[3]),
            S_OK);
  ExpectNear(center, {0, 0, 0}, 1e-9);
  EXPECT_NEAR(places[0], M_PI / 4, 1e-12);
  EXPECT_EQ(places[1], 0);
  EXPECT_NEAR(places[2], -M_PI / 4, 1e-12);

  const ZorMathPoint larger[] = {OnCircle(80, -M_PI / 4), OnCircle(80, 0), OnCircle(80, M_PI / 4)},
                     line[] = {{0, 0, 0}, {10, 0, 0}, {20, 0, 0}};
  const ZorMathPoint point = OnCircle(50, 0.2);
  ZorMathPoint image;
  ASSERT_EQ(Tools.InterpolationFunction(&arc[0], &arc[1], &arc[2], &point, &larger[0], &larger[1], &larger[2], &image), S_OK);
  // The image keeps the angle of 0.2 and takes the radius of the second arc.
  ExpectNear(image, OnCircle(80, 0.2), 1e-9);
  ASSERT_EQ(Tools.InterpolationFunction(&arc[0], &arc[1], &arc[2], &point, &line[0], &line[1], &line[2], &image), S_OK);
  // On a line the angle becomes a share of the distance: 0.2 of pi / 4 is about 0.255, which puts
  // the image at x = 12.55.
  ExpectNear(image, {10 + 10 * 0.2 / (M_PI / 4), 0, 0}, 1e-9);
  EXPECT_EQ(Tools.InterpolationFunction(&arc[0], &arc[0], &arc[2], &point, &line[0], &line[1], &line[2], &image), E_FAIL)
      << "two points are one";

  ZorMathDirection tangent;
  ASSERT_EQ(ZorUnFoldedAeroGeomTools::EvalDirectionFromPoints(Factory, &arc[0], &arc[1], &arc[2], tangent), S_OK);
  // At either end of this chord the tangent is 22.5 degrees away from it, a cosine of about 0.92.
  // The limit of 0.8 leaves room for that and still rejects a wrong sense.
  EXPECT_GT(tangent * ZorMathDirection(arc[1] - arc[0]), 0.8);
  // The points are given backwards, so the direction must turn round as well.
  ASSERT_EQ(ZorUnFoldedAeroGeomTools::EvalDirectionFromPoints(Factory, &line[2], &line[1], &line[0], tangent), S_OK);
  EXPECT_NEAR(tangent.X, -1, 1e-12);
}

TEST_F(AeroTools, PairsPointsOfTwoPolylines) {
  ZorMathSetOfPointsND source(3), target(3), twice(3);
  for (int i = 0; i < 9; i++) {
    source.AddPoint(OnCircle(50, 0.1 * i));
    target.AddPoint(OnCircle(100, 0.1 * i));
  }
  Add(twice, {{0, 0, 0}, {0, 0, 0}});
  const ZorListPtrZorMathSetOfPointsND sources(&source), targets(&target), doubles(&twice);
  ZorMathPoint image;
  for (const double angle : {0.03, 0.33, 0.77}) {
    // The indices are those of the neighbours on both sides: 0.33 lies between points 3 and 4.
    int first = static_cast<int>(angle * 10), second = first + 1;
    ASSERT_EQ(Tools.FindEquivalentPointByInterpolation(1, &sources, &targets, first, second, OnCircle(50, angle), image), S_OK);
    ExpectNear(image, OnCircle(100, angle), 1e-6);
  }
  int first = 0, second = 1;
  // The two source points coincide, so their distance is zero and there is no share to compute
  // from it. The call must still give a finite point.
  ASSERT_EQ(Tools.FindEquivalentPointByInterpolation(1, &doubles, &targets, first, second, {5, 0, 0}, image), S_OK);
  EXPECT_TRUE(std::isfinite(image.X));

  // The values are 0 to 4 and the answer is the lower index of the span. The last value, 4,
  // therefore belongs to span 3, as no span starts at 4. A value of -0.0005 is within the
  // tolerance of 0.001 and counts as 0.
  const struct {
    double Value;
    long Status;
    int Index;
  } cases[] = {{0, S_OK, 0}, {-0.0005, S_OK, 0}, {2.5, S_OK, 2}, {4, S_OK, 3}, {-1, E_FAIL, 0}, {5, E_FAIL, 0}};
  // The same cases are run with falling values, where the comparisons must be turned round.
  for (const double sense : {1.0, -1.0})
    for (const auto& test : cases) {
      ZorMathSetOfPointsND values(1);
      for (int i = 0; i < 5; i++) {
        const double value = sense * i;
        values.AddPoint(&value);
      }
      int index = 0;
      EXPECT_EQ(ZorUnFoldedAeroGeomTools::Bracket(&values, 0, sense * test.Value, index, 1e-3), test.Status);
      EXPECT_EQ(index, test.Index) << test.Value;
    }
}

// A quintic through the samples keeps to the edge within the resolution; that of all points needs no more of them.
TEST_F(AeroTools, SamplesEdgesFinely) {
  ZorCurve* const spline = [&] {
    ZorMathSetOfPointsND points(3);
    for (int i = 0; i <= 10; i++) points.AddPoint(ZorMathPoint(10 * i, 15 * std::sin(i), 5 * std::cos(0.7 * i)));
    return Factory->CreateCurve(&points, nullptr);
  }();
  const ZorEdge_var edge = CellOf<ZorEdge>(MakeWire({spline}));
  ZorMathSetOfPointsND points(3), parameters(1);
  ASSERT_EQ(ZorUnFoldedAeroGeomTools::ExtractPointFromEdge(Factory, edge, points, parameters, &Data, 1, 1), S_OK);
  ASSERT_EQ(points.GetNumberOfPoints(), parameters.GetNumberOfPoints());
  // Builds a quintic through the samples and returns the greatest distance of the spline from it,
  // measured at 501 places.
  const auto measure = [&](ZorMathSetOfPointsND& samples) {
    ZorMathSetOfPointsND zero(3), codes(1);
    const double none[] = {0, 0, 0};
    for (int i = 0; i < samples.GetNumberOfPoints(); i++) {
      zero.AddPoint(none);
      // This set has one dimension, so only the first of the three zeros is used.
      codes.AddPoint(none);
    }
    ZorCurve_var curve;
    EXPECT_EQ(Tools.Interpolation(&samples, &zero, &zero, &codes, curve), S_OK);
    const ZorCrvLimits limits = spline->GetLimits();
    double worst = 0;
    for (int i = 0; i <= 500; i++) {
      const ZorMathPoint point = spline->EvalPoint(std::lerp(limits.GetLow().GetValue(), limits.GetHigh().GetValue(), i / 500.0));
      const ZorMathInterval whole{curve->GetLimits().GetLow().GetValue(), curve->GetLimits().GetHigh().GetValue()};
      // Both curves run the same way, so the search for the foot starts at the same share of the
      // range. A start far off could end at another part of the curve.
      const double foot = curve->FindFootNear(point, std::lerp(whole.Low, whole.High, i / 500.0), whole);
      worst = std::max(worst, curve->EvalPoint(foot).DistanceTo(point));
    }
    return worst;
  };
  EXPECT_LT(measure(points), 2e-3);

  // The sampler works on the sets it is given, so it gets copies and the first samples stay as
  // they are for comparison.
  ZorMathSetOfPointsND fewer = points, fewerParameters = parameters;
  ZorUnFoldedAeroQuinticSampler sampler(Factory, Configuration, spline, spline->GetLimits(), 0.001);
  // The sets and the refinement have to be in place before Run, which returns 0 on success.
  sampler.SetPointSets(&fewer, &fewerParameters);
  sampler.SetExtraRefinement(1);
  EXPECT_EQ(sampler.Run(), 0);
  EXPECT_LE(fewer.GetNumberOfPoints(), points.GetNumberOfPoints());
  EXPECT_LT(measure(fewer), 5e-3);
}
