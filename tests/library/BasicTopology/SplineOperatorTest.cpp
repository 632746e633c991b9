/*
 * Tests the operator that lays a spline through point bodies, in space or on a skin, with tangents
 * and curvatures imposed by a code for each point. The fixtures make the points and the operator;
 * a test sets support, closure or mode, calls Run and measures the resulting wire by nearest-point
 * searches instead of trusting parameters. The fixture for skins adds Build, which runs and
 * measures, and ExpectReported, which reads the journal and then clears it. Further tests cover
 * errors by name, behaviour at older levels, the text dump, stored records and a replay in another
 * process.
 */
#include "ZorTopSplineOperator.h"

#include <BRepFilletAPI_MakeFillet.hxx>
#include <BRepPrimAPI_MakeBox.hxx>
#include <BRepPrimAPI_MakeCone.hxx>
#include <BRepPrimAPI_MakeCylinder.hxx>
#include <TopExp.hxx>
#include <TopTools_IndexedMapOfShape.hxx>
#include <TopoDS.hxx>
#include <sstream>

#include "Fixture.h"
#include "TopologyTools/ZorMeasuredWire.h"
#include "ZorIBasicBodyFactory.h"
#include "curves/ZorWireContinuity.h"
#include "search/ZorBodySearch.h"
#include "search/ZorPointSolutions.h"
#include "stream/ZorQelVersionLevel.h"
#include "support/Models.h"
#include "support/Replay.h"
#include "support/Solids.h"
#include "topology/ZorTopTools.h"

// Common ground for splines in space: it turns places into point bodies, creates the operator on
// them and evaluates the resulting curve at a place. Operators from Make report to the journal
// through Reported.
class Spline : public BasicTopology {
 protected:
  std::vector<ZorBody*> Points(const std::vector<ZorMathPoint>& iPlaces) {
    std::vector<ZorBody*> points;
    for (const ZorMathPoint& place : iPlaces) points.push_back(Point(place));
    return points;
  }
  // The arrays left out stay null, which imposes nothing. Those given hold one entry for each
  // point, in the order of iPoints.
  std::unique_ptr<ZorTopSplineOperator> Make(const std::vector<ZorBody*>& iPoints, const ZorMathVector* iTangents = nullptr,
                                             const ZorMathVector* iCurvatures = nullptr, const int* iImpositions = nullptr) {
    return std::unique_ptr<ZorTopSplineOperator>(ZorCreateTopSplineOperator(
        Factory, &Reported, static_cast<int>(iPoints.size()), iPoints.data(), iTangents, iCurvatures, iImpositions));
  }
  // For results that must be a single edge. Lists of cells count from 1, so [1] is the first.
  static const ZorEdge* EdgeOf(const ZorBody* iWire) {
    EXPECT_TRUE(iWire);
    EXPECT_EQ(iWire->GetCells<ZorEdge>().Size(), 1);
    return iWire->GetCells<ZorEdge>()[1];
  }
  // Where the edge's curve passes the point.
  static ZorCrvEvalLocal EvalAt(const ZorEdge* iEdge, const ZorMathPoint& iPoint, double* oParam = nullptr) {
    // The parameter at which the curve passes a point isn't known beforehand, so the nearest place
    // on the curve is searched. Callers compare the returned Point with the one asked for where it
    // matters that the curve really meets it.
    ZorDistanceMinPtCrv search(iEdge->GetFactory(), iPoint, iEdge->GetEdgeCurve(), ZorPointSearch::Nearest);
    search.Run();
    if (oParam) *oParam = search.GetParam().GetValue();
    return iEdge->GetEdgeCurve()->Eval(search.GetParam(), ZorCrvEvalCommand::EvalUpToSecondDerivative);
  }
  // The curvature vector, whatever the speed of the parameter: the part of the second derivative
  // along the tangent is taken off and the rest divided by the squared speed. On a circle of
  // radius 10 passed at speed 2 the second derivative is 0.4 long, and 0.4 / 4 gives 0.1.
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
  // Below any parameter of the curve that is expected here, so that the first point passes the
  // comparison too; from then on the parameters must grow strictly.
  double before = -1;
  for (std::size_t i = 0; i < Places.size(); i++) {
    double param = 0;
    const ZorCrvEvalLocal place = EvalAt(edge, Places[i], &param);
    ExpectNear(place.Point, Places[i]);
    // Compares whole vectors: the computed tangents are the curve's first derivatives, length
    // included, and not just directions.
    ExpectNear(place.First, computed[i], 1e-6);
    EXPECT_GT(param, before);
    before = param;
  }

  // The edge and its ends, numbered 1 and 2, have no source when there is no support. After them
  // each point body is reported as copied into the wire, in the order of the input.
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
  // What the codes impose can be read from the checks below: 1 the tangent's direction, 2 its
  // length as well, 4 also the curvature's direction, 6 also its size, 0 nothing. Thus the
  // curvature given with code 1 has no say, and of the one with length 7 at code 4 just the
  // direction counts.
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
  // Closure 1 just closes the wire and 2 closes it smoothly. Point is the index given, counted
  // from 1, with -1 for none; Found is the index told after Run. Without a choice it is 13, be it
  // one past twelve points or the repeated thirteenth. Just closed at point 5, the wire has a
  // second edge, as both that point and the first become vertices.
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
    // Run writes the index it found back into the operator, so the second run starts from Found
    // instead of Point and must still give the same wire.
    for (int run = 0; run < 2; run++) {
      spline->Run();
      EXPECT_EQ(spline->GetClosingPointIndex(), one.Found);
      const ZorBody* const wire = spline->GetResult();
      EXPECT_TRUE(wire->GetDomain(1)->IsClosed());
      EXPECT_EQ(wire->GetCells<ZorEdge>().Size(), one.Edges);
      const auto* const edge = wire->GetCells<ZorEdge>()[1];
      // Index 5 means places[4], at 120 degrees on the circle. The index 12 of the repeated list
      // still lies within the twelve original places.
      const ZorMathPoint& vertex = places[one.Point > 0 ? static_cast<std::size_t>(one.Point) - 1 : 0];
      ExpectNear(edge->GetStartVertex()->GetMathPoint(), vertex);
      double length = 0;
      for (const ZorEdge* piece : wire->GetCells<ZorEdge>()) length += piece->GetLength();
      // The circumference is about 62.83. A wire closed with a corner strays from the circle near
      // that corner, hence the wider tolerance.
      EXPECT_NEAR(length, 20 * ZorPI, one.Closure == 2 ? 1e-4 : 0.1);
      // The first edge's direction at its beginning against that at its end. It tells of a corner
      // only where one edge makes up the whole wire, as in the cases closed smoothly.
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
  // The worst values found on one wire: how far its edges leave the skin, how far the given points
  // lie from the wire, and the greatest bend at a vertex.
  struct Result {
    ZorBody* Wire;
    double OffSupport = 0, OffPoints = 0, Corner = 0;  // mm, mm, degrees
  };
  // Sets the support, runs the operator, which must raise no error, and measures the wire from
  // both sides: from the curve to the skin and from the points to the wire. Either alone would
  // miss something, for a wire may lie on the skin and still pass beside a point. Closure and mode
  // have to be set before the call.
  Result Build(ZorTopSplineOperator& ioSpline, ZorBody* iSkin, const std::vector<ZorMathPoint>& iPlaces) {
    ioSpline.SetSupport(iSkin);
    EXPECT_EQ(ErrorOf([&] { ioSpline.Run(); }), "");
    Result result{ioSpline.GetResult()};
    EXPECT_TRUE(result.Wire);
    if (!result.Wire) return result;
    for (const ZorEdge* edge : result.Wire->GetCells<ZorEdge>())
      for (int i = 0; i <= 300; i++) {
        ZorCrvParam param;
        // Takes a fraction of the edge's own limits, so that 0 and 300 are its two ends whatever
        // the range of its parameter.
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
    // Starts at -1 to show that the check really writes the count, also when it finds nothing.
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
    // For a wire without extremities both stay null, and there are no numbers to look for.
    ZorVertex *start = nullptr, *end = nullptr;
    static_cast<const ZorWire*>(iWire->GetDomain(1))->GetExtremities(start, end);
    if (start) {
      EXPECT_EQ(std::ranges::find(items, start, &Item::Last)->Info, 1);
      EXPECT_EQ(std::ranges::find(items, end, &Item::Last)->Info, 2);
    }
    // One copy entry for each point leads to the wire. Edges and vertices are other objects and
    // don't count here.
    EXPECT_EQ(std::ranges::count(items, iWire, &Item::Last), static_cast<int>(iPoints));
    // Loops report one spline after another into the same journal. Cleared here, it shows the next
    // spline its own entries alone; whoever needs these entries has to read them before this call.
    Journal->ClearFrom(Journal->Next(nullptr));
  }
  static TopoDS_Shape Rounded(double iRadius) {
    const TopoDS_Shape box = BRepPrimAPI_MakeBox(20., 20., 20.).Shape();
    BRepFilletAPI_MakeFillet rounding(box);
    // The map holds an edge shared by two faces once, so that each of the box's edges is handed to
    // the rounding a single time.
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
  // The first row goes from the top over the edge at x = 20 down that side. The second visits the
  // top, the side x = 20, the bottom and the side x = 0, so that closing it leads once round the
  // box.
  const std::vector<ZorMathPoint> across = {{5, 5, 20}, {12, 8, 20}, {20, 12, 12}, {20, 15, 5}},
                                  around = {{10, 5, 20}, {20, 8, 10}, {10, 12, 0}, {0, 15, 10}};
  // The corner allowed depends on the skin: none on a plane, a trace where the skin is smooth, and
  // 100 degrees where a wire has to cross the right angle of a sharp box.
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
               {"to a sharp edge and back", sharp, {{10, 0, 17}, {8.4, 0, 20}, {8.8, 0, 17}}, 0, 100},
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
      // Parameters of different edges can't be compared. The place is therefore looked up on its
      // edge and turned into a position along the whole wire, which must grow from point to point.
      // A wire that visits the points in another order fails here.
      const ZorBodyPlace place = ZorFindNearestOnBody(result.Wire, one.Places[i]);
      const auto piece = std::ranges::find(way.GetPieces(), place.Carrier, &ZorMeasuredWire::Piece::Edge);
      const double position = way.GetPosition(*piece, place.CurveParam);
      EXPECT_GT(position, before);
      before = position;
    }
  }
}

// A helix of 30 degrees on a cylinder of radius 10 bends by cos2(30) / 10 towards the axis, and its own tangents and curvatures
// lead the spline along it: a quarter turn lies between the points.
TEST_F(SplineOnSupport, KeepsWhatIsImposed) {
  ZorBody* const cylinder = SkinOf(BRepPrimAPI_MakeCylinder(10, 40).Shape());
  // The slope of 30 degrees gives bend = 0.75 / 10 = 0.075.
  const double slope = ZorPI / 6, bend = std::cos(slope) * std::cos(slope) / 10;
  // The helix climbs by 10 * tan(30), about 5.77, for each radian: at angle 0.2 it is at height
  // 6.15.
  const auto helix = [&](double angle) {
    return ZorMathPoint(10 * std::cos(angle), 10 * std::sin(angle), 5 + 10 * angle * std::tan(slope));
  };
  std::vector<ZorMathPoint> places;
  std::vector<ZorMathVector> tangents, curvatures;
  // From the weakest condition to the strongest. The vectors fit the helix at all four points, so
  // the codes decide how much of them is binding, not whether they can be met.
  const std::vector<int> codes = {1, 2, 4, 6};
  for (int i = 0; i < 4; i++) {
    const double angle = 0.2 + i * ZorPIBY4;
    places.push_back(helix(angle));
    // These have length 1, with the cosine of the slope going round and its sine going up. The
    // curvatures below have no height, as they point straight at the axis.
    tangents.emplace_back(-std::sin(angle) * std::cos(slope), std::cos(angle) * std::cos(slope), std::sin(slope));
    curvatures.emplace_back(-bend * std::cos(angle), -bend * std::sin(angle), 0);
  }
  const auto spline = Make(Points(places), tangents.data(), curvatures.data(), codes.data());
  const Result result = Build(*spline, cylinder, places);
  EXPECT_LE(result.OffSupport, 1e-4);
  EXPECT_LE(result.OffPoints, 1e-4);
  for (std::size_t i = 0; i < 4; i++) {
    const ZorBodyPlace place = ZorFindNearestOnBody(result.Wire, places[i]);
    const ZorCrvEvalLocal local =
        static_cast<ZorEdge*>(place.Carrier)->GetEdgeCurve()->Eval(place.CurveParam, ZorCrvEvalCommand::EvalUpToSecondDerivative);
    EXPECT_LE(local.First.GetAngleTo(tangents[i]), 1e-3);
    if (codes[i] > 4) {
      // Compares the vectors as a whole, which covers direction and size at once.
      EXPECT_LE((CurvatureOf(local) - curvatures[i]).Norm(), 1e-3);
    }
  }
  for (const ZorEdge* edge : result.Wire->GetCells<ZorEdge>())
    for (int i = 0; i <= 20; i++) {
      ZorCrvParam param;
      param.SetParam(i / 20.0, edge->GetLimits());
      const ZorMathPoint point = edge->GetEdgeCurve()->Eval(param).Point;
      // The height alone gives the angle at which the helix would be there: height 10.77 belongs
      // to angle 1. The sample is then compared with the helix at that angle, so no parameter of
      // the spline is needed.
      const double angle = (point.Z - 5) / (10 * std::tan(slope));
      EXPECT_LE(point.DistanceTo(helix(angle)), 0.1);
    }
}

// Across the smooth edges of a part, from inside one face to inside the next.
class SplineOnPart : public SplineOnSupport, public testing::WithParamInterface<const char*> {};
INSTANTIATE_TEST_SUITE_P(Parts, SplineOnPart, testing::Values("part-1", "part-3", "part-5"));

TEST_P(SplineOnPart, LeadsOverSmoothEdges) {
  const TopoDS_Shape part = ReadPart(GetParam());
  // The parts are optional data. Without the file the test is skipped, not failed.
  if (part.IsNull()) GTEST_SKIP() << "no such part beside the project";
  ZorBody* const skin = SkinOf(part);
  int count = 0;
  for (const ZorEdge* edge : skin->GetCells<ZorEdge>()) {
    const ZorListPtrZorFace faces = ZorTopTools::GetBorderedFaces(edge, skin);
    ZorTopSharpness sharpness;
    if (faces.Size() == 2) TopologicalBasic::GetGlobalSharpness(nullptr, edge, faces[1], faces[2], sharpness, nullptr, nullptr);
    // The points are set off in proportion to the edge's length, so short edges would put them
    // very close together.
    if (sharpness.Kind != 2 || edge->GetLength() < 5) continue;
    // From its middle a tenth of its length into either face.
    ZorCrvParam middle;
    middle.SetParam(0.5, edge->GetLimits());
    const ZorMathPoint point = edge->GetEdgeCurve()->Eval(middle).Point;
    const ZorMathVector along = edge->GetTangent(middle);
    std::vector<ZorMathPoint> places{point, point, point};
    // Turns false when one of the two steps misses the inside of its face; the edge is then passed
    // over.
    bool isOnFaces = true;
    for (const int side : {1, 2}) {
      ZorFace* const face = faces[side];
      // The normal is asked for in the face's own parameters: the middle is converted from the
      // edge's curve to its curve on the face, and from there to the surface.
      const ZorPCurve* const onFace = edge->GetPCurve(face);
      ZorMathDirection normal;
      face->GetNormal(onFace->EvalSurParam(edge->GetEdgeCurve()->Convert(middle, onFace)), normal);
      // The cross product lies in the surface and square to the edge, and GetSide gives it the
      // sign that leads into the face. Opposite halves of the edge's direction are added on the
      // two sides, so that the spline crosses the edge aslant.
      const ZorMathVector way = (normal ^ along) * static_cast<double>(edge->GetSide(face)) + along * (side == 1 ? -0.5 : 0.5);
      // A straight step leaves a curved face, so the point is brought back to the nearest place on
      // that face alone. If this place belongs to a cell other than the face, such as its border,
      // the step has gone beyond it.
      const ZorBodyPlace place = ZorFindNearestOnBody(BodyOf(ZorListPtrZorCell(face)), point + way * (edge->GetLength() / 10));
      isOnFaces = isOnFaces && place.Cell == face;
      // The order is first face, edge, second face, whichever side is worked out first.
      places[side == 1 ? 0 : 2] = place.Point;
    }
    // One usable edge in ten is tried, beginning with the first: numbers 0, 10, 20 and so on.
    // Edges whose steps miss a face aren't counted.
    if (!isOnFaces || count++ % 10) continue;
    SCOPED_TRACE("edge " + std::to_string(edge->GetPersistentTag()));
    const auto spline = Make(Points(places));
    const Result result = Build(*spline, skin, places);
    EXPECT_EQ(result.Wire->GetNumberOfDomains(), 1);
    EXPECT_LE(result.OffSupport, 5e-4);
    EXPECT_LE(result.OffPoints, 2e-3);  // the part's own edges lie that far from its faces
    EXPECT_LE(result.Corner, 0.1);
    ExpectReported(result.Wire, skin, places.size());
  }
  // Without this a part in which no edge qualifies would pass untested.
  EXPECT_GT(count, 0);
}

TEST_F(Spline, RefusesBadInputByName) {
  ZorBody *const point = Point(0, 0, 0), *const next = Point(10, 0, 0), *const wire = Polyline({{0, 0, 0}, {1, 0, 0}});
  // One body with two separate points, where a point body must have a single domain.
  ZorBody* const twoPoints = Factory->CreateBody();
  for (const ZorBody* one : {point, next}) twoPoints->AddDomain(one->GetDomain(1));
  const auto create = [&](int count, ZorBody* const* points) {
    return ErrorOf([&] { delete ZorCreateTopSplineOperator(Factory, &Data, count, points); });
  };
  // The first point is sound throughout, so the second alone decides. Both ways in, the operator
  // and the plain function, have to give the same error.
  const struct {
    ZorBody* Second;
    std::string Expected;
  } creations[] = {{nullptr, "TopOpInNull"},
                   {twoPoints, "TopOpInNonManifold"},
                   {Factory->CreateBody(), "TopOpInNonManifold"},
                   {wire, "TopOpInInvalidDimension 0"},
                   {next, ""}};
  for (const auto& one : creations) {
    ZorBody* const points[] = {point, one.Second};
    EXPECT_EQ(create(2, points), one.Expected);
    EXPECT_EQ(ErrorOf([&] { ZorCreateTopSpline(Factory, &Data, 2, points); }), one.Expected);
  }
  EXPECT_EQ(create(1, &point), "TopOpInNbPoints");
  // What a division by nothing left in a vector.
  const ZorMathVector sound[] = {{1, 0, 0}, {1, 0, 0}}, broken[] = {{1, 0, 0}, {std::nan(""), 0, 0}};
  const int codes[] = {6, 6};
  for (const bool isTangent : {true, false}) {
    const auto spline = Make({point, next}, isTangent ? broken : sound, isTangent ? sound : broken, codes);
    // Such numbers aren't refused at creation: the operator exists, and the error comes from Run,
    // which leaves no result.
    EXPECT_EQ(ErrorOf([&] { spline->Run(); }),
              "TopOpInInvalidOperator a tangent or curvature is longer than the model, or no number");
    EXPECT_FALSE(spline->GetResult());
  }
  EXPECT_EQ(create(2, nullptr), "TopOpInNull");
}

// Codes as they are stored, and as they are given to a setter.
TEST_F(Spline, ImpositionCodes) {
  const ZorMathVector vectors[2] = {{1, 0, 0}, {0, 1, 0}};
  // Stored is the second point's code at creation and Given the one handed to the setter. 3, 5, 7
  // and -1 are no codes at all. Others are refused by what is stored: SetTangents takes 4 over 6
  // but not over 2, and SetCurvatures takes 6 over 2 but not over 1. The number in the tangency
  // error is the point's index, counted from 0.
  const struct {
    int Stored;
    bool SetsCurvatures;
    int Given;
    std::string Error;
  } cases[] = {{0, false, 2, ""},
               {2, false, 4, "TopOpInTangency 1"},
               {6, false, 4, ""},
               {0, false, 3, "TopOpInImposition"},
               {0, false, -1, "TopOpInImposition"},
               {0, false, 7, "TopOpInImposition"},
               {0, true, 1, "TopOpInTangency 1"},
               {1, true, 1, ""},
               {1, true, 6, "TopOpInTangency 1"},
               {2, true, 6, ""},
               {2, true, 5, "TopOpInImposition"}};
  for (const auto& one : cases) {
    SCOPED_TRACE(std::to_string(one.Stored) + " -> " + std::to_string(one.Given));
    // The first point keeps the sound code 2, so that an error can come from the second alone.
    const int stored[] = {2, one.Stored}, given[] = {2, one.Given};
    const auto spline = Make(Points({{0, 0, 0}, {10, 0, 0}}), vectors, vectors, stored);
    EXPECT_EQ(ErrorOf([&] { one.SetsCurvatures ? spline->SetCurvatures(vectors, given) : spline->SetTangents(vectors, given); }),
              one.Error);
    ZorMathVector* tangents = nullptr;
    int* codes = nullptr;
    spline->GetTangents(tangents, codes);
    // A refused setter leaves the codes as they were.
    EXPECT_EQ(codes[1], one.Error.empty() ? one.Given : one.Stored);
    // A refused SetCurvatures does change something, however: the operator has no curvatures
    // afterwards. A refused SetTangents leaves them in place.
    EXPECT_EQ(spline->HasNoCurvatures(), one.SetsCurvatures && !one.Error.empty());
  }

  const int codes[] = {2, 2};
  const auto spline = Make(Points({{0, 0, 0}, {10, 0, 0}}), vectors, vectors, codes);
  ZorMathVector* tangents = nullptr;
  int* stored = nullptr;
  // Takes the tangents away, which GetTangents tells by returning 1, but the codes stay.
  spline->SetTangents(nullptr, nullptr);
  EXPECT_EQ(spline->GetTangents(tangents, stored), 1);
  EXPECT_TRUE(stored);
  // Without codes the curvatures given along with them don't count either, and the stored codes
  // are gone.
  spline->SetCurvatures(vectors, nullptr);
  spline->GetTangents(tangents, stored);
  EXPECT_FALSE(stored);
  EXPECT_TRUE(spline->HasNoCurvatures());
  spline->Run();
  EXPECT_EQ(spline->GetComputedTangents(tangents), 0);
  // Setting the mode, even without another run, discards the tangents computed before.
  spline->SetSplineMode(0);
  EXPECT_EQ(spline->GetComputedTangents(tangents), 1);
}

TEST_F(SplineOnSupport, FailuresByName) {
  ZorBody* const cylinder = SkinOf(BRepPrimAPI_MakeCylinder(10, 40).Shape());
  // The faces on a quadric are the cylinder's side without its flat caps. That makes a support
  // with one kind of surface, where errors differ from those on the whole skin.
  ZorListPtrZorCell sides;
  for (ZorFace* face : cylinder->GetCells<ZorFace>())
    if (dynamic_cast<ZorQuadric*>(face->GetSurface())) sides.Append(face);
  ZorBody* const mantle = BodyOf(sides);
  // At (10, 0, 5) the first vector of away points straight out of the cylinder, while along
  // follows the side at both points.
  const ZorMathVector along[] = {{0, 0, 1}, {0, 0, 1}}, away[] = {{1, 0, 0}, {0, 0, 1}};
  const int codes[] = {2, 2};
  constexpr int newest = ZorQelVersionLevel_Newest;
  // Each limit is approached from both sides: 0.002 off the surface is refused and 0.0005 is
  // taken. A level written as a name minus 1 lies just below a change, and there near neighbours
  // are still accepted or the error has another text.
  const struct {
    const char* Name;
    std::vector<ZorMathPoint> Places;
    ZorBody* Support;
    const ZorMathVector* Tangents;
    int Closure, Level;
    std::string Expected;
  } cases[] = {
      {"equal neighbours",
       {{0, 0, 0}, {5, 0, 0}, {5, 0, 0}},
       nullptr,
       nullptr,
       0,
       newest,
       "TopOpInSplineInvalidConfusedBodies_ERR_6752 2"},
      {"near neighbours",
       {{0, 0, 0}, {0.0005, 0, 0}, {5, 0, 0}},
       nullptr,
       nullptr,
       0,
       newest,
       "TopOpInSplineInvalidConfusedBodies_ERR_6752 1"},
      {"near neighbours of old",
       {{0, 0, 0}, {0.0005, 0, 0}, {5, 0, 0}},
       nullptr,
       nullptr,
       0,
       ZorQelVersionLevel_Spline_NearPoints - 1,
       ""},
      {"two points closed smoothly", {{0, 0, 0}, {5, 0, 0}}, nullptr, nullptr, 2, newest, "TopOpInNull"},
      {"beside one surface", {{10, 0, 5}, {0, 10.002, 5}}, mantle, nullptr, 0, newest, "TopOpInPtNotLyingOnShell_ERR_7042 0"},
      {"beside one surface of old",
       {{10, 0, 5}, {0, 10.002, 5}},
       mantle,
       nullptr,
       0,
       ZorQelVersionLevel_Spline_Error_NLS - 1,
       "PointNotOnSurface 0"},
      {"within the resolution", {{10, 0, 5}, {0, 10.0005, 5}}, mantle, nullptr, 0, newest, ""},
      {"beside several surfaces", {{12, 0, 5}, {0, 12, 5}}, cylinder, nullptr, 0, newest, "TopOpInPtNotLyingOnShell_ERR_7042 12"},
      {"tangent leaves the surface",
       {{10, 0, 5}, {0, 10, 15}},
       mantle,
       away,
       0,
       newest,
       "TopOpInSplineInvalidTangentNotInTangentPlane_ERR_6750"},
      {"tangents in the surface", {{10, 0, 5}, {0, 10, 15}}, mantle, along, 0, newest, ""},
  };
  for (const auto& one : cases) {
    SCOPED_TRACE(one.Name);
    ZorTopData data = DataOfLevel(one.Level);
    const std::vector<ZorBody*> points = Points(one.Places);
    // Counted after the points exist and before the operator does, so that whatever a failing run
    // creates would show up as a difference.
    const int objects = Factory->GetNumberOfObjects();
    const std::unique_ptr<ZorTopSplineOperator> spline(ZorCreateTopSplineOperator(
        Factory, &data, static_cast<int>(points.size()), points.data(), one.Tangents, nullptr, one.Tangents ? codes : nullptr));
    // Both are set outside the guarded call: the errors expected below come from Run and not from
    // the setters.
    spline->SetSupport(one.Support);
    spline->SetClosure(one.Closure);
    EXPECT_EQ(ErrorOf([&] { spline->Run(); }), one.Expected);
    EXPECT_EQ(spline->GetResult() != nullptr, one.Expected.empty());
    if (!one.Expected.empty()) {
      EXPECT_EQ(Factory->GetNumberOfObjects(), objects);  // nothing half made is left
    }
  }

  // A body with one domain of dimension 0 that holds no vertex. It differs from the empty body
  // refused as non-manifold above and gets an error of its own.
  ZorBody* const hollow = Factory->CreateBody();
  hollow->AddDomain(hollow->CreateDomain(0));
  EXPECT_EQ(ErrorOf([&] { Make({Point(0, 0, 0), hollow})->Run(); }), "TopOpInSplineInvalidConfusedBodies_ERR_6751");
}

// The third point lies off the skin: the wire ends below the others, and both the diagnosis and the check tell which one is
// missing.
TEST_F(SplineOnSupport, KeepsThePartThatItReaches) {
  ZorBody* const box = SkinOf(BRepPrimAPI_MakeBox(20., 20., 20.).Shape());
  const std::vector<ZorBody*> points = Points({{5, 5, 20}, {10, 10, 20}, {15, 12, 25}});
  const auto spline = Make(points);
  spline->SetSupport(box);
  spline->SetWarningMode(701);
  // The third point is 5 above the box. That is no failure of the run: it returns 0 with a wire,
  // and the missed point is told by the warning.
  EXPECT_EQ(spline->Run(), 0);
  ASSERT_TRUE(spline->GetResult());
  ZorTopOpInError* const warning = spline->GetWarning();
  ASSERT_TRUE(warning);
  ZorListPtr<ZorQelDiagnosis> diagnoses;
  warning->GetDiagnosisList(diagnoses, 1);
  ASSERT_EQ(diagnoses.Size(), 1);
  ZorListPtrZorBody missed, skins;
  // The first list holds the very body that was given as input, not a copy, so that a caller can
  // find it among his points.
  diagnoses[1]->GetLocation(missed, skins, 0);
  EXPECT_EQ(missed.Size(), 1);
  EXPECT_EQ(missed[1], points[2]);
  warning->Flush();

  int count = 0;
  ZorError** errors = nullptr;
  EXPECT_FALSE(spline->HasConsistentResult(count, errors));
  ASSERT_EQ(count, 1);
  EXPECT_STREQ(errors[0]->GetMsgId(), "TopOpInPtNotLyingOnShell_ERR_7042");
  // The error's parameters count from 1: the three coordinates of the missed point, then its tag.
  const std::string expected[] = {"15", "12", "25", std::to_string(points[2]->GetPersistentTag())};
  for (int i = 0; i < 4; i++) EXPECT_EQ(errors[0]->GetParameter(i + 1), expected[i]);
  errors[0]->Flush();
  // The caller owns the array and frees it once the errors in it have been flushed.
  delete[] errors;
}

// Straight through a cone its side is nearest in two places that don't meet. The skin has no border, so there is a way.
TEST_F(SplineOnSupport, FindsAWayRoundASolid) {
  ZorBody* const cone = SkinOf(BRepPrimAPI_MakeCone(10, 3, 20).Shape());
  const auto onSide = [](double angle, double height) {
    // The radius falls from 10 to 3 over a height of 20, which is 0.35 for each unit. At height
    // 14.914 it is about 4.78.
    const double radius = 10 - 0.35 * height;
    return ZorMathPoint(radius * std::cos(angle), radius * std::sin(angle), height);
  };
  // The second place is on the upper rim, at radius 3, and almost opposite the first: about 184
  // degrees lie between them.
  const std::vector<ZorMathPoint> places = {onSide(2.236, 14.914), {1.6594, -2.4993, 20}};
  const auto spline = Make(Points(places));
  const Result result = Build(*spline, cone, places);
  EXPECT_EQ(result.Wire->GetNumberOfDomains(), 1);
  EXPECT_LE(result.OffSupport, 1e-4);
  EXPECT_LE(result.OffPoints, 1e-4);
}

// From the top of a thin plate to its bottom: halfway the normals of both sides cancel each other.
TEST_F(SplineOnSupport, BetweenSidesThatTurnTheirBacks) {
  ZorBody* const plate = SkinOf(MakeBox({0, 0, 0}, {20, 20, 0.5}));
  // In the middle of the plate, near its border, and on the border itself. What counts is that a
  // wire comes out without an error; its course isn't prescribed.
  for (const double x : {10., 18., 20.}) {
    const auto spline = Make(Points({{x, 10, 0.5}, {x, 12, 0}}));
    spline->SetSupport(plate);
    EXPECT_EQ(ErrorOf([&] { spline->Run(); }), "");
    EXPECT_TRUE(spline->GetResult());
  }
}

// A wire in pieces is told.
TEST_F(SplineOnSupport, TellsWhereTheSupportIsMissing) {
  const ZorBody* const box = SkinOf(MakeBox({0, 0, 0}, {20, 20, 20}));
  ZorListPtrZorCell walls;  // the top and the bottom
  for (const double height : {0., 20.})
    for (ZorFace* face : CellsAtHeight<ZorFace>(box, height)) walls.Append(face);
  // The step from (15, 10, 0) to (15, 12, 20) would have to climb a side that this support doesn't
  // have. The two points before it and the two after it can each be joined on their own face.
  const auto spline = Make(Points({{5, 5, 0}, {15, 10, 0}, {15, 12, 20}, {5, 15, 20}}));
  spline->SetSupport(BodyOf(walls));
  spline->SetWarningMode(701);
  spline->Run();
  ASSERT_TRUE(spline->GetResult());
  EXPECT_GT(spline->GetResult()->GetNumberOfDomains(), 1);
  ZorTopOpInError* const warning = spline->GetWarning();
  ASSERT_TRUE(warning);
  ZorListPtr<ZorQelDiagnosis> diagnoses;
  warning->GetDiagnosisList(diagnoses, 1);
  ASSERT_EQ(diagnoses.Size(), 1);
  EXPECT_STREQ(diagnoses[1]->GetMsgId(), "TopOpInNonConnectedBody");
  warning->Flush();
}

// Some fifty turns round a rod: none is skipped.
TEST_F(SplineOnSupport, ManyTurnsOfAHelix) {
  ZorBody* const rod = SkinOf(BRepPrimAPI_MakeCylinder(10, 1000).Shape());
  constexpr int count = 1000;
  std::vector<ZorBody*> points;
  // Each step turns by 0.3, an arc of 3 on the radius 10, and climbs 0.9. The last point is at
  // height 900.1, so the helix stays clear of both ends of the rod.
  for (int i = 0; i < count; i++) points.push_back(Point(10 * std::cos(0.3 * i), 10 * std::sin(0.3 * i), 1 + 0.9 * i));
  const auto spline = Make(points);
  spline->SetSupport(rod);
  spline->Run();
  const ZorBody* const wire = spline->GetResult();
  EXPECT_EQ(wire->GetNumberOfDomains(), 1);
  double length = 0;
  for (const ZorEdge* edge : wire->GetCells<ZorEdge>()) length += edge->GetLength();
  // Unrolled, the helix is straight and each of its 999 steps measures hypot(3, 0.9), about 3.13.
  // A skipped turn would shorten the sum of about 3129 by far more than the tolerance.
  EXPECT_NEAR(length, (count - 1) * std::hypot(3, 0.9), 1e-2);
}

// Long ways on large surfaces take as many pieces as they need.
TEST_F(SplineOnSupport, RoundALargeSphere) {
  constexpr double radius = 5000;
  ZorBody* const sphere = SkinOf(MakeSphere({0, 0, 0}, radius));
  std::vector<ZorMathPoint> places;
  // The coordinates are rounded to whole numbers and may miss the sphere by a tenth, so just their
  // direction is used and stretched to the radius. Closing leads from near the pole back to the y
  // axis, an arc of more than 7700.
  for (const ZorMathVector& way :
       {ZorMathVector(0, 5000, 0), {-1677, 4007, 2476}, {-2065, 2221, 3975}, {-1136, 945, 4777}, {11, 128, 4998}})
    places.push_back(ZorMathPoint() + ZorMathDirection(way) * radius);
  const auto spline = Make(Points(places));
  spline->SetClosure(2);
  const Result result = Build(*spline, sphere, places);
  EXPECT_LE(result.OffSupport, 5e-4);
  EXPECT_LE(result.OffPoints, 5e-4);
}

// What is imposed can contradict itself: a curvature along the tangent is none.
TEST_F(Spline, CheckNamesWhatIsNotKept) {
  // The second curvature has a part of 0.1 along the tangent (1, 0, 0), which no curve can have.
  // The most that can be kept of it is (0, 0.1, 0), so the check has to find a difference there.
  const ZorMathVector tangents[] = {{1, 0, 0}, {1, 0, 0}, {0, 0, 0}}, curvatures[] = {{0, 0.1, 0}, {0.1, 0.1, 0}, {0, 0, 0}};
  const int codes[] = {6, 6, 2};
  const auto spline = Make(Points({{0, 0, 0}, {10, 0, 0}, {20, 5, 0}}), tangents, curvatures, codes);
  int count = -1;
  ZorError** errors = nullptr;
  EXPECT_TRUE(spline->HasConsistentResult(count, errors));  // nothing has been built
  EXPECT_EQ(count, 0);
  spline->Run();
  EXPECT_FALSE(spline->HasConsistentResult(count, errors));
  // Each error is reduced to its name and first parameter, and the order in which they are told is
  // part of the expectation.
  std::vector<std::string> found;
  for (int i = 0; i < count; i++) {
    found.push_back(errors[i]->GetMsgId() + (" " + errors[i]->GetParameter(1)));
    errors[i]->Flush();
  }
  delete[] errors;
  const std::vector<std::string> expected = {"GBIntECurveNotC2 2", "GeoObIntCurvatureTooLarge 1", "GeoObIntArcOfCurveToSmall 1"};
  EXPECT_EQ(found, expected);

  // Without anything computed there is nothing to compare.
  spline->SetSplineMode(1);
  spline->Run();
  ZorMathVector* computed = nullptr;
  EXPECT_EQ(spline->GetComputedTangents(computed), 1);
  EXPECT_TRUE(spline->HasConsistentResult(count, errors));
}

// Pieces of cubics, also on a skin; and what callers of older levels get. All pass their points on the skin.
TEST_F(SplineOnSupport, ModesAndOlderLevels) {
  ZorBody* const rounded = SkinOf(Rounded(4));
  const std::vector<ZorMathPoint> places = {{5, 5, 20}, {12, 8, 20}, {20, 12, 12}, {20, 15, 5}};
  for (const int mode : {0, 1})
    for (const int level : {int{ZorQelVersionLevel_Newest}, ZorQelVersionLevel_Clean_SplineOnSupport - 1,
                            ZorQelVersionLevel_SupportSpline_JournalOK - 1, ZorQelVersionLevel_ProjectWithInit - 1,
                            ZorQelVersionLevel_Spline_KeepConnectionCurve - 1}) {
      SCOPED_TRACE("mode " + std::to_string(mode) + ", level " + std::to_string(level));
      const std::vector<ZorBody*> points = Points(places);
      // The configuration of the older level is joined with the fixture's journal, as Items and
      // ExpectReported read from there.
      ZorTopData data(DataOfLevel(level).GetSoftwareConfiguration(), Journal);
      const std::unique_ptr<ZorTopSplineOperator> spline(ZorCreateTopSplineOperator(Factory, &data, 4, points.data()));
      spline->SetSplineMode(mode);
      const Result result = Build(*spline, rounded, places);
      EXPECT_LE(result.OffSupport, 1e-4);
      EXPECT_LE(result.OffPoints, 1e-4);
      // In mode 0 the newest level alone must be smooth; at each older one the corner has to show.
      if (mode == 0) {
        // Laid down once, it has corners where the skin begins to bend.
        EXPECT_EQ(result.Corner <= 0.1, level == ZorQelVersionLevel_Newest);
      }
      const std::vector<Item> items = Items();
      // Info 1 marks the entry of the wire's start. Older levels give it a source, newer ones
      // none. This must be read before ExpectReported, which clears the journal.
      EXPECT_EQ(std::ranges::find(items, 1, &Item::Info)->First != nullptr, level < ZorQelVersionLevel_SupportSpline_JournalOK);
      ExpectReported(result.Wire, rounded, places.size());
    }
}

TEST_F(Spline, Dump) {
  const ZorMathVector tangents[] = {{1, 0, 0}, {1, 0, 0}, {1, 2, 3}, {0, 1, 0}},
                      curvatures[] = {{0, 0, 0}, {0, 1, 0}, {0, 0, 0.5}, {0, 0, 0}};
  // One point for each wording: code 1 prints a tangent direction, 4 a tangent with a curvature
  // direction, 6 both as full vectors, and 0 no constraint, although vectors are given for that
  // point too.
  const int codes[] = {1, 4, 6, 0};
  const std::vector<ZorBody*> points = Points({{0, 0, 0}, {10, 0, 0}, {20, 5, 0}, {30, 5, 0}});
  // Cuts off what is printed before the operator's own text, so that the comparison doesn't depend
  // on it.
  const auto dump = [](ZorTopSplineOperator& spline) {
    std::ostringstream text;
    ZorQelOutput output(&text);
    spline.Dump(output);
    const std::string whole = text.str();
    return whole.substr(whole.find("Topological operator that"));
  };
  const auto tag = [&](std::size_t point) { return "- Vertex " + std::to_string(points[point]->GetPersistentTag()); };
  const auto spline = Make(points, tangents, curvatures, codes);
  EXPECT_EQ(dump(*spline), "Topological operator that creates a standard spline.\nList of interpolated vertex :\n" + tag(0) +
                               ", Tangent direction : (1, 0, 0)\n" + tag(1) +
                               ", Tangent : (1, 0, 0), Curvature direction : (0, 1, 0)\n" + tag(2) +
                               ", Tangent : (1, 2, 3), Curvature : (0, 0, 0.5)\n" + tag(3) + ", No Constraint\n");
  const auto plain = Make({points[0], points[1]});
  plain->SetSplineMode(1);
  EXPECT_EQ(dump(*plain), "Topological operator that creates a Wilson fohler spline.\nList of interpolated vertex :\n" + tag(0) +
                              ", No Constraint\n" + tag(1) + ", No Constraint\n");
}

TEST_F(SplineOnSupport, AnotherProcessGetsTheSame) {
  ZorBody* const cylinder = SkinOf(BRepPrimAPI_MakeCylinder(10, 40).Shape());
  const ZorMathVector tangents[] = {{0, 1, 0}, {0, 0, 1}, {0, 0, 0}}, curvatures[] = {{-0.1, 0, 0}, {0, 0, 0}, {0, 0, 0}};
  const int codes[] = {6, 1, 0};
  const std::vector<ZorBody*> points = Points({{10, 0, 5}, {0, 10, 15}, {-10, 0, 20}});
  // Five variants in one replay: plain, with imposed vectors, closed smoothly over a repeated
  // first point, in mode 1, and the stable operator on a cylinder. All have to exist before the
  // callback, which does nothing but run them.
  std::vector<std::unique_ptr<ZorTopSplineOperator>> splines;
  splines.push_back(Make(points));
  splines.push_back(Make(points, tangents, curvatures, codes));
  splines.push_back(Make({points[0], points[1], points[2], points[0]}));
  splines.back()->SetClosure(2);
  splines.push_back(Make(points));
  splines.back()->SetSplineMode(1);
  splines.emplace_back(ZorCreateTopStableSplineOperator(Factory, &Data, 3, points.data(), tangents, nullptr, codes));
  splines.back()->SetSupport(cylinder);
  const std::string report = ReplayElsewhere([&] {
    for (const auto& spline : splines) spline->Run();
  });
  if (report.empty()) GTEST_SKIP() << "the replay program is not built";
  EXPECT_EQ(report, "5 the same, 0 different, 0 refused");
}

// Versions 1 and 2 are alike. A record that claims points it doesn't have is refused like missing points.
TEST_F(Spline, Records) {
  const std::vector<ZorBody*> points = Points({{0, 0, 0}, {10, 0, 0}});
  const auto spline = Make(points);
  // Count is what the record claims, while two points are really attached. Version 3 gives no
  // operator and no error, whereas a wrong count raises one.
  const struct {
    short Version;
    std::int32_t Count;
    std::string Error;
    bool IsLoaded;
  } cases[] = {{1, 2, "", true},
               {2, 2, "", true},
               {3, 2, "", false},
               {1, 1000000000, "TopOpInNull", false},
               {1, -5, "TopOpInNbPoints", false}};
  for (const auto& one : cases) {
    SCOPED_TRACE(std::to_string(one.Version) + ", " + std::to_string(one.Count));
    // Its own head, then a block of our own.
    struct Head : ZorTopCurveOperator {
      using ZorTopCurveOperator::ZorTopCurveOperator;
      // Has to be filled before WriteInput is called on the head, as these are the bodies that it
      // declares as input.
      std::vector<ZorBody*> Points;
      void RequireDefinitionOfInputAndOutputObjects() override {
        for (ZorBody* point : Points) AddInputBody(point, 32);
        RequireDefinitionOfIOObjectsTopCurve();
      }
      void WriteInput(ZorQelStream& ioStream) override { WriteInputTopCurve(ioStream); }
    } head(Factory, &Data);
    head.Points = points;
    ZorQelStream record(Factory);
    head.WriteInput(record);
    // The operator's own block follows the part common to curve operators. Its fields go in one
    // after the other, and the three flags of 0 say that no tangents, curvatures or codes follow.
    record.OpenWriteStreamHeader(1);
    record.WriteShort("iVersion", one.Version);
    record.WriteLong("NbPts", one.Count);
    record.WriteShort("SplMode", 0);
    record.WriteLong("Stable", 1);
    for (const char* flag : {"TangentsNotNull", "CourburesNotNull", "ImpositionNotNull"}) record.WriteShort(flag, 0);
    record.CloseWriteStreamHeader();
    // Reads from the bytes alone but with the same factory, in which the points of the record
    // exist.
    ZorQelStream reader(record.GetBytes(), Factory);
    std::unique_ptr<ZorTopSplineOperator> loaded;
    EXPECT_EQ(ErrorOf([&] { loaded.reset(ZorLoadTopSplineOperator(reader)); }), one.Error);
    // A mismatch ends the test here, before a loaded operator is used.
    ASSERT_EQ(loaded != nullptr, one.IsLoaded);
    if (loaded) {
      EXPECT_EQ(loaded->GetNbPoints(), 2);
      EXPECT_EQ(loaded->Run(), 0);
    }
  }
}

// The basic body factory's spline: both subtypes alike, two vectors for the ends, of which a short one counts for nothing.
TEST_F(SplineOnSupport, OfTheBasicBodyFactory) {
  using F = ZorIBasicBodyFactory;
  const ZorIBasicBodyFactory_var bodies = Factory;
  ZorListPtrZorBody points;
  for (ZorBody* point : Points({{2, 2, 20}, {8, 15, 20}, {15, 4, 20}})) points.Append(point);
  ZorBody* const box = SkinOf(BRepPrimAPI_MakeBox(20., 20., 20.).Shape());
  // The first vector is for the start and the second for the end. With a length of 0.0001 the
  // second is too short to count, so the end must not follow the x axis.
  const ZorMathSetOfVectors vectors = {{0, 1, 0}, {0.0001, 0, 0}};
  for (const F::ZorIBasicBodySubType subType : {F::SubTypeMultiPoints, F::SubTypeStandardSpline})
    for (ZorBody* const support : {static_cast<ZorBody*>(nullptr), box}) {
      const ZorBody* const spline =
          bodies->CreateBasicBody(&Data, F::TypeSpline, subType, &points, &vectors, support, F::GeoEuclidean, nullptr);
      // A single edge is expected on the box as well, since all three points lie on its top.
      const ZorEdge* const edge = EdgeOf(spline);
      ExpectNear(edge->GetStartVertex()->GetMathPoint(), {2, 2, 20});
      ExpectNear(edge->GetEndVertex()->GetMathPoint(), {15, 4, 20});
      ExpectNear(EvalAt(edge, {8, 15, 20}).Point, {8, 15, 20}, 1e-4);
      EXPECT_LE(edge->GetTangent(edge->GetStartParam()).GetAngleTo({0, 1, 0}), 1e-4);
      EXPECT_GT(edge->GetTangent(edge->GetEndParam()).GetAngleTo({1, 0, 0}), 0.1);
      // The edge knows the box as its support just when the box was handed in.
      EXPECT_EQ(edge->GetSupports(box).Size(), support ? 1 : 0);
    }
  // Without a list of points the factory answers with its own general error instead of one of the
  // spline operator's.
  EXPECT_EQ(ErrorOf([&] {
              bodies->CreateBasicBody(&Data, F::TypeSpline, F::SubTypeStandardSpline, static_cast<ZorListPtrZorBody*>(nullptr),
                                      nullptr, static_cast<ZorBody*>(nullptr), F::GeoEuclidean, nullptr);
            }),
            "UnSuccessfulCreation basic");
}
