#include "ZorTopSplineOperator.h"

#include <BRepFilletAPI_MakeFillet.hxx>
#include <BRepPrimAPI_MakeBox.hxx>
#include <BRepPrimAPI_MakeCylinder.hxx>
#include <TopExp.hxx>
#include <TopTools_IndexedMapOfShape.hxx>
#include <TopoDS.hxx>

#include "Fixture.h"
#include "ZorIBasicBodyFactory.h"
#include "ZorMeasuredWire.h"
#include "operators/ZorBodySearch.h"
#include "operators/ZorPointSolutions.h"
#include "operators/ZorWireContinuity.h"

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

// Splines on skins. The distance to the skin is asked at 300 places of each edge, not at the points alone.
class SplineOnSupport : public Spline {
 protected:
  struct Result {
    ZorBody* Wire;
    double OffSupport = 0, OffPoints = 0, Corner = 0;  // mm, mm, degrees
  };
  Result Build(ZorTopSplineOperator& ioSpline, ZorBody* iSkin, const std::vector<ZorMathPoint>& iPlaces) {
    ioSpline.SetSupport(iSkin);
    EXPECT_EQ(ErrorOf([&] { ioSpline.Run(); }), "");
    Result result{ioSpline.GetResult()};
    EXPECT_TRUE(result.Wire);
    if (!result.Wire) return result;
    for (const ZorEdge* edge : result.Wire->GetCells<ZorEdge>())
      for (int i = 0; i <= 300; i++) {
        ZorCrvParam param;
        param.SetParam(i / 300.0, edge->GetLimits());
        const ZorMathPoint point = edge->GetEdgeCurve()->Eval(param).Point;
        result.OffSupport = std::max(result.OffSupport, ZorFindNearestOnBody(iSkin, point).Distance);
      }
    for (const ZorMathPoint& place : iPlaces)
      result.OffPoints = std::max(result.OffPoints, ZorFindNearestOnBody(result.Wire, place).Distance);
    const std::unique_ptr<ZorTopWireContinuity> continuity(ZorCreateTopWireContinuity(Factory, &Data, result.Wire));
    continuity->Run();
    for (int i = 1; i <= continuity->GetNumberOfVertices(); i++)
      result.Corner = std::max(result.Corner, continuity->GetDeviation(i));
    int count = -1;
    ZorError** errors = nullptr;
    EXPECT_TRUE(ioSpline.HasConsistentResult(count, errors));
    EXPECT_EQ(count, 0);
    return result;
  }
  // Every edge comes from the face that it lies on, ends carry their numbers, points are copied.
  void ExpectReported(const ZorBody* iWire, const ZorBody* iSkin, std::size_t iPoints) {
    const std::vector<Item> items = Items();
    for (const ZorEdge* edge : iWire->GetCells<ZorEdge>()) {
      const auto item = std::ranges::find(items, edge, &Item::Last);
      ASSERT_NE(item, items.end());
      EXPECT_EQ(item->Type, ZorQelJournal::Creation);
      EXPECT_TRUE(iSkin->Contains(static_cast<const ZorCell*>(item->First)));
    }
    ZorVertex *start = nullptr, *end = nullptr;
    static_cast<const ZorWire*>(iWire->GetDomain(1))->GetExtremities(start, end);
    if (start) {
      EXPECT_EQ(std::ranges::find(items, start, &Item::Last)->Info, 1);
      EXPECT_EQ(std::ranges::find(items, end, &Item::Last)->Info, 2);
    }
    EXPECT_EQ(std::ranges::count(items, iWire, &Item::Last), static_cast<int>(iPoints));
    Journal->ClearFrom(Journal->Next(nullptr));
  }
  static TopoDS_Shape Rounded(double iRadius) {
    const TopoDS_Shape box = BRepPrimAPI_MakeBox(20., 20., 20.).Shape();
    BRepFilletAPI_MakeFillet rounding(box);
    TopTools_IndexedMapOfShape edges;
    TopExp::MapShapes(box, TopAbs_EDGE, edges);
    for (int i = 1; i <= edges.Size(); i++) rounding.Add(iRadius, TopoDS::Edge(edges(i)));
    return rounding.Shape();
  }
};

TEST_F(SplineOnSupport, LiesOnItThroughItsPoints) {
  const auto onCylinder = [](double angle, double height) {
    return ZorMathPoint(10 * std::cos(angle), 10 * std::sin(angle), height);
  };
  ZorBody* const plane = BodyOf(CellsAtHeight<ZorFace>(SkinOf(BRepPrimAPI_MakeBox(20., 20., 20.).Shape()), 20));
  ZorBody* const cylinder = SkinOf(BRepPrimAPI_MakeCylinder(10, 40).Shape());
  ZorBody* const rounded = SkinOf(Rounded(4));
  ZorBody* const sharp = SkinOf(BRepPrimAPI_MakeBox(20., 20., 20.).Shape());
  const std::vector<ZorMathPoint> across = {{5, 5, 20}, {12, 8, 20}, {20, 12, 12}, {20, 15, 5}},
                                  around = {{10, 5, 20}, {20, 8, 10}, {10, 12, 0}, {0, 15, 10}};
  const struct {
    const char* Name;
    ZorBody* Skin;
    std::vector<ZorMathPoint> Places;
    int Closure;
    double Corner;  // the largest, degrees
  } cases[] = {{"plane", plane, {{2, 2, 20}, {8, 15, 20}, {15, 4, 20}, {18, 18, 20}}, 0, 0},
               {"cylinder", cylinder, {onCylinder(0, 5), onCylinder(1, 15), onCylinder(2, 20), onCylinder(4, 30)}, 0, 0.01},
               {"round a cylinder", cylinder, {onCylinder(0.3, 5), onCylinder(2, 15), onCylinder(4, 20)}, 2, 0.1},
               {"over a rounded edge", rounded, across, 0, 0.1},
               {"round a rounded box", rounded, around, 2, 0.1},
               {"over a sharp edge", sharp, across, 0, 100},
               {"round a box", sharp, around, 2, 100}};
  for (const auto& one : cases) {
    SCOPED_TRACE(one.Name);
    const auto spline = Make(Points(one.Places));
    spline->SetClosure(one.Closure);
    const Result result = Build(*spline, one.Skin, one.Places);
    EXPECT_EQ(result.Wire->GetNumberOfDomains(), 1);
    EXPECT_EQ(result.Wire->GetDomain(1)->IsClosed(), one.Closure != 0);
    EXPECT_LE(result.OffSupport, 1e-4);
    EXPECT_LE(result.OffPoints, 1e-4);
    EXPECT_LE(result.Corner, one.Corner);
    ExpectReported(result.Wire, one.Skin, one.Places.size());

    // The wire begins at the first point and meets the others in order.
    const ZorMeasuredWire way(result.Wire->GetDomain(1));
    ExpectNear(way.GetPieces().front().GetFirstVertex()->GetMathPoint(), one.Places[0], 1e-4);
    double before = 0;
    for (std::size_t i = 1; i < one.Places.size(); i++) {
      const ZorBodyPlace place = ZorFindNearestOnBody(result.Wire, one.Places[i]);
      const auto piece = std::ranges::find(way.GetPieces(), place.Carrier, &ZorMeasuredWire::Piece::Edge);
      const double position = way.GetPosition(*piece, place.CurveParam);
      EXPECT_GT(position, before);
      before = position;
    }
  }
}
