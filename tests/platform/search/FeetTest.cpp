/*
 * Finds the places on curves, surfaces and a face that belong to a point: feet of perpendiculars,
 * hits along a direction, places within a tolerance, and the nearest place. Simple shapes are
 * checked against values worked out by hand, splines and real surfaces against dense samples. A
 * sample can never be nearer than the true nearest place, so a search that reports more than the
 * least sample has missed it. Searches created with a last argument of 1 get their point or limits
 * first, then Run, and only then are read. Many of them are reused for a series of points.
 */
#include <BRepAdaptor_Surface.hxx>
#include <BRepBuilderAPI_MakeEdge.hxx>
#include <BRepBuilderAPI_MakeFace.hxx>
#include <BRepBuilderAPI_MakeWire.hxx>
#include <BRepTools.hxx>
#include <BRep_Tool.hxx>
#include <Geom_BSplineCurve.hxx>
#include <Geom_BSplineSurface.hxx>
#include <Geom_BezierSurface.hxx>
#include <TColStd_Array1OfInteger.hxx>
#include <TColStd_Array1OfReal.hxx>
#include <TColgp_Array1OfPnt.hxx>
#include <TColgp_Array2OfPnt.hxx>
#include <random>

#include "engine/ZorEngineAccess.h"
#include "search/ZorBodySearch.h"
#include "search/ZorPointSolutions.h"
#include "support/Models.h"
#include "support/Operators.h"

namespace {

class Feet : public Operators {
 protected:
  // The decltype picks the overload of ZorCreateProjection for the target, so a curve and a
  // surface each give their own result type; the call inside it is not evaluated. Without a
  // direction the feet are perpendicular, with one the point is moved along it. The caller owns
  // the result.
  template <class Target>
  auto Project(const ZorMathPoint& iPoint, Target* iTarget, const ZorMathVector* iDirection = nullptr) const {
    return std::unique_ptr<std::remove_pointer_t<decltype(ZorCreateProjection(Factory, nullptr, nullptr, iTarget, nullptr, 0))>>(
        ZorCreateProjection(Factory, nullptr, Factory->CreatePoint(iPoint), iTarget, iDirection, 0));
  }
};

// One side of this triangle stands still at (5, 0) for a third of its parameter. Above that place a search that halves the side
// gets no nearer to an end.
TEST_F(Feet, AboveABorderThatStandsStill) {
  const gp_Pnt corners[] = {{0, 0, 0}, {10, 0, 0}, {0, 10, 0}};
  TColgp_Array1OfPnt poles(1, 4);
  TColStd_Array1OfReal knots(1, 4);
  TColStd_Array1OfInteger times(1, 4);
  times.Init(1);
  // Ends of multiplicity 2 make the curve of degree 1 start and end at its outer poles. The
  // multiplicities add up to 6, which is 4 poles + degree 1 + 1 as the engine demands.
  times(1) = times(4) = 2;
  for (const int k : {0, 1, 2, 3}) {
    // The poles are at x = 0, 5, 5 and 10, so between the knots 1 and 2 the curve stays at 5.
    poles(k + 1) = gp_Pnt(k == 0 ? 0 : k == 3 ? 10 : 5, 0, 0);
    knots(k + 1) = k;
  }
  BRepBuilderAPI_MakeWire border(BRepBuilderAPI_MakeEdge(new Geom_BSplineCurve(poles, knots, times, 1)));
  border.Add(BRepBuilderAPI_MakeEdge(corners[1], corners[2]));
  border.Add(BRepBuilderAPI_MakeEdge(corners[2], corners[0]));
  const TopoDS_Shape face = BRepBuilderAPI_MakeFace(gp_Pln(gp::XOY()), border.Wire());
  // The point is straight above the place that stands still, so its height of 3 is the distance.
  EXPECT_NEAR(ZorFindNearestOnBody(ZorCreateBodyFromShape(Factory, face), {5, 0, 3}).Distance, 3, 1e-9);
}

TEST_F(Feet, OnLine) {
  ZorLine* line = MakeLine({0, 0, 0}, {10, 0, 0});
  // Each point is tried in three ways: projection, inclusion within 0.001, and least distance. For
  // (13, 4, 0) there is no foot, but the end (10, 0, 0) is nearest, at hypot(3, 4) = 5. For
  // (10.0008, 4, 0) the end counts as a foot, yet the point is 4 away and so not included.
  const struct {
    ZorMathPoint Point;
    int Feet, Included;
    double Nearest;
  } cases[] = {{{4, 3, 0}, 1, 0, 3},
               {{13, 4, 0}, 0, 0, 5},       // beyond the end
               {{10.0008, 4, 0}, 1, 0, 4},  // at the end within the resolution
               {{10.0008, 0, 0}, 1, 1, 0.0008},
               {{-0.0008, 0, 0}, 1, 1, 0.0008},
               {{5, 0.0008, 0}, 1, 1, 0.0008}};
  for (const auto& [point, feet, included, nearest] : cases) {
    SCOPED_TRACE(point.X);
    EXPECT_EQ(Project(point, line)->GetNumberOfPoints(), feet);
    const std::unique_ptr<ZorInclusionPtCrv> inclusion(CreateInclusion(Factory, point, nullptr, line, 0.001, 0));
    EXPECT_EQ(inclusion->GetNumberOfPoints(), included);
    const std::unique_ptr<ZorDistanceMinPtCrv> distance(
        ZorCreateDistanceMin(Factory, nullptr, Factory->CreatePoint(point), line, 0));
    // The least distance has a place even where the projection finds no foot, because the ends of
    // the line count.
    ASSERT_EQ(distance->GetNumberOfPoints(), 1);
    EXPECT_NEAR(distance->GetDistance(), nearest, 1e-6);
  }
}

TEST_F(Feet, OnCircle) {
  ZorCircle* circle = Factory->CreateCircle(LevelPlane({0, 0, 0}), 10);
  const auto beside = Project({3, 4, 0}, circle);
  // The opposite side of the circle is perpendicular too, but there the distance is greatest, and
  // it is not reported.
  ASSERT_EQ(beside->GetNumberOfPoints(), 1);
  EXPECT_NEAR(beside->GetParam().GetValue(), std::atan2(4, 3), 1e-12);
  EXPECT_NEAR(beside->GetDistance(), 5, 1e-12);

  const auto centre = Project({0, 0, 0}, circle);  // all of it is as near
  // No single point stands out, so the answer is one interval that covers a full turn.
  EXPECT_EQ(centre->GetNumberOfPoints(), 0);
  ASSERT_EQ(centre->GetNumberOfIntervals(), 1);
  EXPECT_NEAR(centre->GetInterval(1).GetHigh().GetValue() - centre->GetInterval(1).GetLow().GetValue(), Zor2PI, 1e-9);

  // This point is at the parameters 0 and 2 pi at once, the start and the end of the circle, and
  // must be counted once.
  const std::unique_ptr<ZorInclusionPtCrv> seam(CreateInclusion(Factory, {10, 0, 0}, nullptr, circle, 0.001, 0));
  EXPECT_EQ(seam->GetNumberOfPoints(), 1);

  // Of a quarter both ends are minima for a point on the far side; the nearer one wins.
  const std::unique_ptr<ZorDistanceMinPtCrv> quarter(
      ZorCreateDistanceMin(Factory, nullptr, Factory->CreatePoint(ZorMathPoint(-20, -1, 0)), circle, 1));
  // The nearest place on the full circle lies outside these limits, so only the ends remain. The
  // end (0, 10) is hypot(20, 11) = 22.8 away, the end (10, 0) is hypot(30, 1) = 30.0 away.
  quarter->SetLimits(ZorCrvLimits(circle->CreateParam(0), circle->CreateParam(ZorPIBY2)));
  quarter->Run();
  EXPECT_NEAR(quarter->GetParam().GetValue(), ZorPIBY2, 1e-12);
  EXPECT_NEAR(quarter->GetDistance(), std::hypot(20, 11), 1e-12);
}

// Every place where the distance is locally least, told by dense sampling.
TEST_F(Feet, OfSplinesMissNoMinimum) {
  std::mt19937 random(7);
  std::uniform_real_distribution<double> inside(0, 100), around(-50, 150);
  constexpr int sampleCount = 4000;
  int found = 0;
  for (int poles = 4; poles <= 12; poles++) {
    TColgp_Array1OfPnt points(1, poles);
    for (int i = 1; i <= poles; i++) points(i) = gp_Pnt(inside(random), inside(random), inside(random));
    // A cubic with simple inner knots needs poles - 2 distinct knots: 4 + 4 at the ends and poles
    // - 4 between them add up to poles + 4. The parameter therefore runs from 1 to poles - 2.
    TColStd_Array1OfReal knots(1, poles - 2);
    TColStd_Array1OfInteger multiplicities(1, poles - 2);
    for (int i = 1; i <= poles - 2; i++) knots(i) = i, multiplicities(i) = i == 1 || i == poles - 2 ? 4 : 1;
    const Handle(Geom_BSplineCurve) spline = new Geom_BSplineCurve(points, knots, multiplicities, 3);
    ZorCurve* curve = Factory->CreateEngineCurve(ZorEngineRef(spline.get()), {1.0, poles - 2.0});
    const double step = (poles - 3.0) / sampleCount;
    for (int k = 0; k < 10; k++) {
      const ZorMathPoint point(around(random), around(random), around(random));
      std::vector<double> distances;
      for (int i = 0; i <= sampleCount; i++)
        distances.push_back(spline->Value(1 + i * step).Distance(gp_Pnt(point.X, point.Y, point.Z)));
      const auto feet = Project(point, curve);
      int number = 0;
      // The first and last samples are left out, as each sample is compared with both neighbours.
      for (std::size_t i = 1; i < sampleCount; i++) {
        // The comparison is strict on one side only, so two equal samples at the bottom of a dip
        // count as one minimum.
        if (distances[i] >= distances[i - 1] || distances[i] > distances[i + 1]) continue;
        number++;
        // This stops the test before a missing foot would be read by its number.
        ASSERT_LE(number, feet->GetNumberOfPoints());
        // The true minimum lies between the two neighbours of the sample, so two steps are enough.
        // Numbering both from low to high also checks that the feet come in order of parameter.
        EXPECT_NEAR(feet->GetParam(number).GetValue(), 1 + static_cast<double>(i) * step, 2 * step);
        EXPECT_LE(feet->GetDistance(number), distances[i]);
      }
      // Beyond the minima there must be no further feet, such as places of greatest distance.
      EXPECT_EQ(feet->GetNumberOfPoints(), number);
      found += number;
    }
  }
  // Without enough minima the comparisons above would prove little.
  EXPECT_GT(found, 100);
}

// Poles thrown at random leave cusps that are a thousandth of a span.
TEST_F(Feet, NearestOnTightTurns) {
  std::mt19937 random(7);
  std::uniform_real_distribution<double> inside(0, 100), beside(-5, 5), early(-0.4, 0.4);
  constexpr std::size_t sampleCount = 4000;
  for (int i = 0; i < 200; i++) {
    // The degree runs from 3 to 5 and the poles from degree + 1 to degree + 9. With ends of
    // multiplicity degree + 1 and simple inner knots this leaves poles - degree + 1 distinct
    // knots, so 2 to 10.
    const int degree = 3 + i % 3, poles = degree + 1 + i % 9, knotCount = poles - degree + 1;
    TColgp_Array1OfPnt points(1, poles);
    // Every other curve is flat, in the plane z = 0.
    for (gp_Pnt& point : points) point = gp_Pnt(inside(random), inside(random), i % 2 ? 0 : inside(random));
    TColStd_Array1OfReal knots(1, knotCount);
    TColStd_Array1OfInteger multiplicities(1, knotCount);
    for (int k = 1; k <= knotCount; k++) {
      const bool isEnd = k == 1 || k == knotCount;
      // Inner knots move by up to 0.4 either way, so neighbours stay at least 0.2 apart and the
      // knots keep rising. The ends stay put, because the curve below is made for the range from 1
      // to knotCount.
      knots(k) = isEnd ? k : k + early(random);
      multiplicities(k) = isEnd ? degree + 1 : 1;
    }
    const Handle(Geom_BSplineCurve) spline = new Geom_BSplineCurve(points, knots, multiplicities, degree);
    const std::unique_ptr<ZorDistanceMinPtCrv> nearest(
        ZorCreateDistanceMin(Factory, nullptr, Factory->CreatePoint(ZorMathPoint()),
                             Factory->CreateEngineCurve(ZorEngineRef(spline.get()), {1, static_cast<double>(knotCount)}), 1));
    std::vector<ZorMathPoint> samples;
    for (std::size_t k = 0; k <= sampleCount; k++)
      samples.push_back(FromEngine(spline->Value(1 + (knotCount - 1) * static_cast<double>(k) / sampleCount)));
    for (int k = 0; k < 20; k++) {
      // The point is at most 5 off a sample in each coordinate, near enough to the curve for its
      // tight turns to matter.
      const ZorMathPoint point =
          samples[random() % samples.size()] + ZorMathVector(beside(random), beside(random), beside(random));
      double least = ZorMathInfinite;
      for (const ZorMathPoint& sample : samples) least = std::min(least, sample.DistanceTo(point));
      nearest->SetPoint(point);
      nearest->Run();
      // The samples only bound the distance from above. A smaller result is expected between
      // samples, a larger one means that a nearer place was missed.
      EXPECT_LE(nearest->GetDistance(), least + 1e-9);
    }
  }
}

// The profile x = (2t - 1) (10 - 100 t (1 - t)), z = 90 t (1 - t) crosses itself at (0, 9).
TEST_F(Feet, OnSurfaceThatCrossesItself) {
  TColgp_Array2OfPnt poles(1, 4, 1, 2);
  const gp_Pnt profile[] = {{-10, 0, 0}, {30, 0, 30}, {-30, 0, 30}, {10, 0, 0}};
  // The two rows are copies of the profile 20 apart in y, so U follows the profile and V runs
  // across it.
  for (int i = 0; i < 4; i++)
    for (int j = 0; j < 2; j++) poles(i + 1, j + 1) = profile[i].Translated(gp_Vec(0, 20 * j, 0));
  const Handle(Geom_BezierSurface) strip = new Geom_BezierSurface(poles);
  const std::unique_ptr<ZorInclusionPtSur> places(
      CreateInclusion(Factory, {0, 5, 9}, Factory->CreateEngineSurface(ZorEngineRef(strip.get())), 0.001, 0, 0));
  // At the crossing t (1 - t) = 0.1, which makes x = 0 and z = 9. Both solutions, t = 0.113 and t
  // = 0.887, must be found, with the lower U first.
  ASSERT_EQ(places->GetNumberOfPoints(), 2);
  EXPECT_NEAR(places->GetParam(1).U, (1 - std::sqrt(0.6)) / 2, 1e-6);
  EXPECT_NEAR(places->GetParam(2).U, (1 + std::sqrt(0.6)) / 2, 1e-6);
}

// Of a thousand hilly surfaces these have places whose nearest point is the hardest to find.
TEST_F(Feet, NearestOnHillySurfaces) {
  constexpr int steps = 100;
  for (const unsigned seed : {255U, 429U, 460U, 1087U}) {
    std::mt19937 random(seed);
    std::uniform_real_distribution<double> off(-10, 10), height(0, 40), beside(-15, 15);
    TColgp_Array2OfPnt poles(1, 6, 1, 6);
    for (int i = 1; i <= 6; i++)
      for (int j = 1; j <= 6; j++) {
        // The numbers are drawn one after another in declarations, as C++ leaves the order of
        // evaluation of function arguments open. The seeds were picked for the surfaces they give,
        // so the order of drawing matters.
        const double x = 20 * i + off(random), y = 20 * j + off(random);
        poles(i, j) = gp_Pnt(x, y, height(random));
      }
    TColStd_Array1OfReal knots(1, 4);
    TColStd_Array1OfInteger multiplicities(1, 4);
    // Multiplicities of 4, 1, 1 and 4 add up to 10, which is 6 poles + degree 3 + 1. Both
    // directions use the same knots, from 1 to 4.
    for (int k = 1; k <= 4; k++) knots(k) = k, multiplicities(k) = k == 1 || k == 4 ? 4 : 1;
    const Handle(Geom_BSplineSurface) hills = new Geom_BSplineSurface(poles, knots, knots, multiplicities, multiplicities, 3, 3);
    const std::unique_ptr<ZorDistanceMinPtSur> nearest(ZorCreateDistanceMin(
        Factory, nullptr, Factory->CreatePoint(ZorMathPoint()), Factory->CreateEngineSurface(ZorEngineRef(hills.get())), 1, 1));
    std::vector<ZorMathPoint> samples;
    // The grid has 101 x 101 samples over the whole surface, borders included.
    for (int i = 0; i <= steps; i++)
      for (int j = 0; j <= steps; j++) samples.push_back(FromEngine(hills->Value(1 + 3.0 * i / steps, 1 + 3.0 * j / steps)));
    for (int k = 0; k < 30; k++) {
      const ZorMathPoint& from = samples[random() % samples.size()];
      const double x = beside(random), y = beside(random), z = beside(random);
      const ZorMathPoint point = from + ZorMathVector(x, y, z);
      double least = ZorMathInfinite;
      for (const ZorMathPoint& sample : samples) least = std::min(least, sample.DistanceTo(point));
      nearest->SetPoint(point);
      nearest->Run();
      EXPECT_LE(nearest->GetDistance(), least + 1e-9);
    }
  }
}

TEST_F(Feet, OnPlane) {
  ZorPlane* plane = Factory->CreatePlane(LevelPlane({1, 2, 3}));
  const auto feet = Project({4, 6, 8}, plane);
  ASSERT_EQ(feet->GetNumberOfPoints(), 1);
  // The parameters count from the plane's origin (1, 2, 3): 4 - 1 = 3 and 6 - 2 = 4. The height
  // above it is 8 - 3 = 5.
  EXPECT_NEAR(feet->GetParam().U, 3, 1e-12);
  EXPECT_NEAR(feet->GetParam().V, 4, 1e-12);
  EXPECT_NEAR(feet->GetDistance(), 5, 1e-12);

  const ZorMathVector slanted(1, 0, 1);
  const auto hit = Project({4, 6, 8}, plane, &slanted);
  ASSERT_EQ(hit->GetNumberOfPoints(), 1);
  // To come down by 5 the point goes against the direction, to (-1, 6, 3), so a hit behind it
  // counts. U is -1 - 1 = -2, and the distance is measured along the slant.
  EXPECT_NEAR(hit->GetParam().U, -2, 1e-9);
  EXPECT_NEAR(hit->GetDistance(), 5 * ZorSQRT2, 1e-9);

  const std::unique_ptr<ZorDistanceMinPtSur> nearest(
      ZorCreateDistanceMin(Factory, nullptr, Factory->CreatePoint(ZorMathPoint(4, 6, 8)), plane, 1, 1));
  nearest->SetLimits(ZorSurLimits({0, 0}, {1, 4}));
  EXPECT_EQ(nearest->Run(), 1);
  // The foot at U = 3 is outside the limits. The nearest place within them is U = 1, V = 4, off by
  // 2 in the plane and by 5 in height.
  EXPECT_NEAR(nearest->GetDistance(), std::hypot(2, 5), 1e-12);
  // The distance of about 5.39 is over this maximum, so Run returns 0 and leaves no point from the
  // run before.
  nearest->SetDistanceMax(5);
  EXPECT_EQ(nearest->Run(), 0);
  EXPECT_EQ(nearest->GetNumberOfPoints(), 0);
  // This point lies in the plane at U = 0.5, V = 1, within the limits, and a run without a result
  // does not hinder the next.
  nearest->SetPoint({1.5, 3, 3});
  EXPECT_EQ(nearest->Run(), 1);
  EXPECT_NEAR(nearest->GetDistance(), 0, 1e-12);
}

// The surfaces of real parts, against the nearest of a dense grid: never farther, and where they say.
TEST_F(Feet, OnSurfacesOfParts) {
  const TopoDS_Shape part = ReadPart("part-11");
  if (part.IsNull()) GTEST_SKIP() << "no shared models";
  std::mt19937 random(3);
  std::uniform_real_distribution<double> around(-20, 20);
  constexpr int gridSize = 60;
  for (ZorFace* face : ZorCreateBodyFromShape(Factory, part)->GetCells<ZorFace>()) {
    ZorSurface* surface = face->GetSurface();
    const ZorSurLimits& limits = *face->GetLimits();
    const ZorMathPoint middle = surface->EvalPoint(limits.GetParam(0.5, 0.5));
    const std::unique_ptr<ZorDistanceMinPtSur> nearest(
        ZorCreateDistanceMin(Factory, nullptr, Factory->CreatePoint(middle), surface, 1, 1));
    // The samples below cover just the limits of the face, so the search is held to the same
    // range.
    nearest->SetLimits(limits);
    for (int k = 0; k < 20; k++) {
      const ZorMathPoint point = middle + ZorMathVector(around(random), around(random), around(random));
      double least = ZorMathInfinite;
      for (int i = 0; i <= gridSize; i++)
        for (int j = 0; j <= gridSize; j++)
          least = std::min(least, surface->EvalPoint(limits.GetParam(i * 1.0 / gridSize, j * 1.0 / gridSize)).DistanceTo(point));
      nearest->SetPoint(point);
      ASSERT_EQ(nearest->Run(), 1);
      EXPECT_LE(nearest->GetDistance(), least + 1e-9);
      // The place that is reported must really be at the distance that is reported.
      EXPECT_NEAR(surface->EvalPoint(nearest->GetParam()).DistanceTo(point), nearest->GetDistance(), 1e-9);
    }
  }
}

}  // namespace
