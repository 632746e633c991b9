#include "ZorTopSplineOperator.h"

#include <sstream>

#include "Fixture.h"
#include "ZorIBasicBodyFactory.h"
#include "operators/ZorPointSolutions.h"

class Spline : public BasicTopology {
 protected:
  std::vector<ZorBody*> Points(const std::vector<ZorMathPoint>& iPlaces) {
    std::vector<ZorBody*> points;
    for (const ZorMathPoint& place : iPlaces) points.push_back(Point(place));
    return points;
  }
  std::unique_ptr<ZorTopSplineOperator> Make(const std::vector<ZorBody*>& iPoints, const ZorMathVector* iTangents = nullptr,
                                             const ZorMathVector* iCurvatures = nullptr, const int* iImpositions = nullptr) {
    return std::unique_ptr<ZorTopSplineOperator>(ZorCreateTopSplineOperator(
        Factory, &Reported, static_cast<int>(iPoints.size()), iPoints.data(), iTangents, iCurvatures, iImpositions));
  }
  static const ZorEdge* EdgeOf(const ZorBody* iWire) {
    EXPECT_TRUE(iWire);
    EXPECT_EQ(iWire->GetCells<ZorEdge>().Size(), 1);
    return iWire->GetCells<ZorEdge>()[1];
  }
  // Where the edge's curve passes the point.
  static ZorCrvEvalLocal EvalAt(const ZorEdge* iEdge, const ZorMathPoint& iPoint, double* oParam = nullptr) {
    ZorDistanceMinPtCrv search(iEdge->GetFactory(), iPoint, iEdge->GetEdgeCurve(), ZorPointSearch::Nearest);
    search.Run();
    if (oParam) *oParam = search.GetParam().GetValue();
    return iEdge->GetEdgeCurve()->Eval(search.GetParam(), ZorCrvEvalCommand::EvalUpToSecondDerivative);
  }
  static ZorMathVector CurvatureOf(const ZorCrvEvalLocal& iPlace) {
    const double speed = iPlace.First.Norm();
    const ZorMathVector tangent = iPlace.First / speed;
    return (iPlace.Second - tangent * (iPlace.Second * tangent)) / (speed * speed);
  }
  const std::vector<ZorMathPoint> Places = {{0, 0, 0}, {10, 3, 0}, {12, 20, 5}, {30, 20, 5}, {40, 10, 30}};
};

TEST_F(Spline, PassesItsPointsInOrder) {
  const std::vector<ZorBody*> points = Points(Places);
  const auto spline = Make(points);
  EXPECT_EQ(spline->Run(), 0);
  const ZorEdge* const edge = EdgeOf(spline->GetResult());
  ExpectNear(edge->GetStartVertex()->GetMathPoint(), Places.front());
  ExpectNear(edge->GetEndVertex()->GetMathPoint(), Places.back());
  ZorMathVector* computed = nullptr;
  EXPECT_EQ(spline->GetComputedTangents(computed), 0);
  EXPECT_EQ(spline->HasNoComputedCurvatures(), 0);
  double before = -1;
  for (std::size_t i = 0; i < Places.size(); i++) {
    double param = 0;
    const ZorCrvEvalLocal place = EvalAt(edge, Places[i], &param);
    ExpectNear(place.Point, Places[i]);
    ExpectNear(place.First, computed[i], 1e-6);
    EXPECT_GT(param, before);
    before = param;
  }

  const std::vector<Item> expected = {{ZorQelJournal::Creation, nullptr, edge},
                                      {ZorQelJournal::Creation, nullptr, edge->GetStartVertex(), 1},
                                      {ZorQelJournal::Creation, nullptr, edge->GetEndVertex(), 2},
                                      {ZorQelJournal::Copy, points[0], spline->GetResult()},
                                      {ZorQelJournal::Copy, points[1], spline->GetResult()},
                                      {ZorQelJournal::Copy, points[2], spline->GetResult()},
                                      {ZorQelJournal::Copy, points[3], spline->GetResult()},
                                      {ZorQelJournal::Copy, points[4], spline->GetResult()}};
  EXPECT_EQ(Items(), expected);
}

TEST_F(Spline, KeepsWhatIsImposed) {
  const ZorMathVector tangents[] = {{0, 0, 3}, {0, 1.5, 0}, {}, {2, 0, 0}, {0, -0.5, 0.5}};
  const ZorMathVector curvatures[] = {{0.05, 0, 0}, {-0.1, 0, 0.02}, {}, {0, 0, 7}, {}};
  const int codes[] = {1, 6, 0, 4, 2};
  const auto spline = Make(Points(Places), tangents, curvatures, codes);
  spline->Run();
  const ZorEdge* const edge = EdgeOf(spline->GetResult());
  for (std::size_t i = 0; i < Places.size(); i++) {
    if (codes[i] == 0) continue;
    const ZorCrvEvalLocal place = EvalAt(edge, Places[i]);
    EXPECT_LE(place.First.GetAngleTo(tangents[i]), 1e-6);
    if (codes[i] > 1) {
      EXPECT_NEAR(place.First.Norm(), tangents[i].Norm(), 1e-6);
    }
    if (codes[i] > 2) {
      EXPECT_LE(CurvatureOf(place).GetAngleTo(curvatures[i]), 1e-4);
    }
    if (codes[i] > 4) {
      EXPECT_NEAR(CurvatureOf(place).Norm(), curvatures[i].Norm(), 1e-6);
    }
  }
}

// Twelve points of a circle of radius 10. A smoothly closed spline is nearly that circle all round, wherever it begins; one that
// is just closed has a corner at the first point.
TEST_F(Spline, Closures) {
  std::vector<ZorMathPoint> places;
  for (int i = 0; i < 12; i++) places.emplace_back(10 * std::cos(i * ZorPI / 6), 10 * std::sin(i * ZorPI / 6), 0);
  std::vector<ZorMathPoint> repeated = places;
  repeated.push_back(places[0]);
  const struct {
    std::vector<ZorMathPoint> Places;
    int Closure, Point, Found, Edges;
  } cases[] = {{places, 2, -1, 13, 1},   {places, 2, 5, 5, 1},     {places, 1, -1, 13, 1},  {places, 1, 5, 5, 2},
               {repeated, 2, -1, 13, 1}, {repeated, 2, 12, 12, 1}, {repeated, 1, -1, 13, 1}};
  for (const auto& one : cases) {
    SCOPED_TRACE(std::to_string(one.Places.size()) + " points, closure " + std::to_string(one.Closure) + " at " +
                 std::to_string(one.Point));
    const auto spline = Make(Points(one.Places));
    spline->SetClosure(one.Closure);
    spline->SetClosingPointIndex(one.Point);
    EXPECT_EQ(spline->GetClosingPointIndex(), one.Point);
    for (int run = 0; run < 2; run++) {
      spline->Run();
      EXPECT_EQ(spline->GetClosingPointIndex(), one.Found);
      const ZorBody* const wire = spline->GetResult();
      EXPECT_TRUE(wire->GetDomain(1)->IsClosed());
      EXPECT_EQ(wire->GetCells<ZorEdge>().Size(), one.Edges);
      const auto* const edge = wire->GetCells<ZorEdge>()[1];
      const ZorMathPoint& vertex = places[one.Point > 0 ? static_cast<std::size_t>(one.Point) - 1 : 0];
      ExpectNear(edge->GetStartVertex()->GetMathPoint(), vertex);
      double length = 0;
      for (const ZorEdge* piece : wire->GetCells<ZorEdge>()) length += piece->GetLength();
      EXPECT_NEAR(length, 20 * ZorPI, one.Closure == 2 ? 1e-4 : 0.1);
      const double corner = edge->GetTangent(edge->GetStartParam()).GetAngleTo(edge->GetTangent(edge->GetEndParam()));
      if (one.Closure == 2) {
        EXPECT_LE(corner, 1e-9);
      }
    }
  }
}
