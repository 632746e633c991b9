/*
 * Checks how one wire is projected on another and how planes cut a wire into more edges. A
 * projection is run first; then its result, its journal and its lists of paired places are read
 * from the same object. Places are pairs of a parameter and an edge number, and the tests turn
 * them back into points to compare them with feet known from the geometry. Where nothing has to be
 * cut, the tests expect the very body that was given, not an equal one.
 */
#include "Fixture.h"
#include "ZorDisconnectWireFromSetOfPlane.h"
#include "ZorProjectionWireWire.h"
#include "ZorUnFoldedAeroReportLaw.h"

namespace {

// Project runs the operator and hands it over alive, because the correspondence and the evaluation
// on either wire are asked of it afterwards. It writes to the fixture's journal, which CountKept
// then walks through.
class Wires : public UnFoldedAero {
 protected:
  std::unique_ptr<ZorProjectionWireWire> Project(ZorBody* iFirst, ZorBody* iSecond) {
    std::unique_ptr<ZorProjectionWireWire> projection(ZorCreateProjectionWireWire(Factory, &Data, iFirst, iSecond));
    projection->Run();
    return projection;
  }
  // The three vectors run in parallel: entry i of Feet and of Passages belongs to entry i of
  // Points.
  struct Sets {
    std::vector<std::unique_ptr<ZorMathSetOfPointsND>> Points, Feet, Passages;
  };
  // The operator gives away both the lists and the sets in them. Each list is freed here, while
  // its sets move on to the unique pointers of the result.
  static Sets CorrespondenceOf(ZorProjectionWireWire& ioProjection) {
    ZorListPtr<ZorMathSetOfPointsND>* lists[3] = {};
    EXPECT_EQ(ioProjection.GetCorrespondence(lists[0], lists[1], lists[2]), S_OK);
    Sets sets;
    std::vector<std::unique_ptr<ZorMathSetOfPointsND>>* const all[] = {&sets.Points, &sets.Feet, &sets.Passages};
    for (const int i : {0, 1, 2}) {
      const std::unique_ptr<ZorListPtr<ZorMathSetOfPointsND>> owner(lists[i]);
      for (ZorMathSetOfPointsND* set : *owner) all[i]->emplace_back(set);
    }
    return sets;
  }
  // Cells that are told to stay, and that nothing else is told of.
  int CountKept() const {
    int kept = 0;
    for (ZorQelJournal* entry = Journal->Next(nullptr); entry; entry = Journal->Next(entry)) {
      const auto* const item = entry->CastToReportItem();
      // An entry of any other kind means that something was changed, so -1 is returned, which no
      // count can equal.
      if (!item || item->GetType() != ZorQelJournal::Alone) return -1;
      for (ZorGeometry* const cell : item->GetFirstObjs()) {
        ZorQelJournal::Objects lasts;
        Journal->FindLasts(cell, lasts);
        // A cell counts only if following it through the journal ends at that cell and nowhere
        // else.
        kept += lasts.Size() == 1 && lasts[1] == cell;
      }
    }
    return kept;
  }
};

}  // namespace

// Both arcs have their centre at the origin, so a foot is the point itself scaled by 100 / 50:
// (30, 40) goes to (60, 80). Every small point has a foot, hence the result is the small wire
// itself.
TEST_F(Wires, HalfCirclesOfOneCentrePairEqualAngles) {
  ZorBody *const small = Arc(gp::XOY(), 50, 0, M_PI), *const large = Arc(gp::XOY(), 100, 0, M_PI);
  const auto projection = Project(small, large);
  EXPECT_EQ(projection->GetResult(), small);
  EXPECT_EQ(CountKept(), 3) << "an edge and its ends";
  const Sets sets = CorrespondenceOf(*projection);
  ASSERT_EQ(sets.Points.size(), 1u);
  EXPECT_GE(sets.Points[0]->GetNumberOfPoints(), 10);
  for (int i = 0; i < sets.Points[0]->GetNumberOfPoints(); i++) {
    const double *const point = sets.Points[0]->GetPoint(i), *const foot = sets.Feet[0]->GetPoint(i);
    ZorMathPoint onSmall, onLarge;
    EXPECT_EQ(projection->EvalOnWire1(point[0], point[1], onSmall), S_OK);
    EXPECT_EQ(projection->EvalOnWire2(foot[0], foot[1], onLarge), S_OK);
    ExpectNear(onLarge, ZorMathPoint() + (onSmall - ZorMathPoint()) * 2, 1e-6);
  }
}

// Only the part over the second wire has feet there; their edges change at its joint.
TEST_F(Wires, APartOfAWireHasFeet) {
  // The edges of the wire meet at x = -5, 20 and 70, while the line runs from 0 to 50 with a joint
  // at 30. What remains is 0 to 20 of edge 2 and 20 to 50 of edge 3.
  ZorBody* const wire = MakePolyline({{-30, 5, 0}, {-5, 5, 0}, {20, 5, 0}, {70, 5, 0}, {90, 5, 0}});
  ZorBody* const line = MakePolyline({{0, 0, 0}, {30, 0, 0}, {50, 0, 0}});
  const auto projection = Project(wire, line);
  const ZorBody* const part = projection->GetResult();
  EXPECT_EQ(part->GetCells<ZorEdge>().Size(), 2);
  EXPECT_NEAR(LengthOf(part), 50, 3e-3);
  ExpectCompleteJournal(Journal, {wire}, part);
  const Sets sets = CorrespondenceOf(*projection);
  ASSERT_EQ(sets.Points.size(), 2u);
  EXPECT_EQ(sets.Points[0]->GetPoint(0)[1], 2);
  // Only on edge 3 do the feet pass from one edge of the line to the next. The passage is given as
  // the index of the point where that happens, which must lie at x = 30.
  ASSERT_EQ(sets.Passages[1]->GetNumberOfPoints(), 1);
  const int passage = static_cast<int>(sets.Passages[1]->GetPoint(0)[0]);
  ZorMathPoint joint;
  projection->EvalOnWire1(sets.Points[1]->GetPoint(passage)[0], 3, joint);
  ExpectNear(joint, {30, 5, 0}, 1e-6);

  ZorUnFoldedVertex place(Factory);
  place.EdgeNumber = 3;
  // Ten farther along edge 3 than the passage is x = 40, whose foot is (40, 0, 0).
  place.Parameter = sets.Points[1]->GetPoint(passage)[0] + 10;
  ZorUnFoldedVertex* found = nullptr;
  EXPECT_EQ(projection->MapPoint(&place, found), S_OK);
  const ZorOwnUnFoldedVertex foot(found);
  projection->EvalOnWire2(foot->Parameter, foot->EdgeNumber, joint);
  ExpectNear(joint, {40, 0, 0}, 1e-6);
}

TEST_F(Wires, AClosedWireIsPairedAllRound) {
  // The large circle starts a quarter turn after the small one, so its feet cross its own start in
  // the middle of the small circle. The pairs must still form one set whose parameters never go
  // back.
  ZorBody *const small = Arc(gp::XOY(), 50, 0, 2 * M_PI), *const large =
                                                              Arc(gp_Ax2(gp::Origin(), gp::DZ(), gp::DY()), 80, 0, 2 * M_PI);
  const auto projection = Project(small, large);
  EXPECT_EQ(projection->GetResult(), small);
  const Sets sets = CorrespondenceOf(*projection);
  ASSERT_EQ(sets.Points.size(), 1u);
  for (int i = 1; i < sets.Points[0]->GetNumberOfPoints(); i++)
    EXPECT_GE(sets.Points[0]->GetPoint(i)[0], sets.Points[0]->GetPoint(i - 1)[0]);
}

// Outside a corner of the second wire, even over a whole edge, nothing has a foot; beyond it feet go on.
TEST_F(Wires, FeetGoOnBeyondCorners) {
  ZorBody* const corner = MakePolyline({{0, 0, 0}, {50, 0, 0}, {50, 50, 0}});
  // The slanted edge lies wholly where x > 50 and y < 0, beyond the ends of both legs of the
  // corner. The result keeps that edge nevertheless.
  ZorBody* const round = MakePolyline({{0, -5, 0}, {51, -5, 0}, {55, -1, 0}, {55, 50, 0}});
  EXPECT_EQ(Project(round, corner)->GetResult(), round);
  ZorBody* const longer = MakePolyline({{-10, -5, 0}, {51, -5, 0}, {55, -1, 0}, {55, 70, 0}});
  const auto projection = Project(longer, corner);
  const double whole = LengthOf(longer);
  // This wire starts 10 before the corner wire and ends 20 after it, and just these 30 are cut
  // off.
  EXPECT_NEAR(LengthOf(projection->GetResult()), whole - 30, 3e-3);
  EXPECT_EQ(projection->GetResult()->GetCells<ZorEdge>().Size(), 3);
  for (const auto& points : CorrespondenceOf(*projection).Points) EXPECT_NE(points->GetPoint(0)[1], 2) << "no feet";
}

// Half-way along either wire nothing lies over the other. Older levels don't look any farther.
TEST_F(Wires, AShortOverlapIsFound) {
  // The wires lie over each other from x = 15 to 20 only. Their middles, at 57.5 and 10, are both
  // outside that stretch.
  ZorBody *const first = MakePolyline({{15, 5, 0}, {100, 5, 0}}), *const second = MakePolyline({{0, 0, 0}, {20, 0, 0}});
  const auto measure = [&](ZorSoftwareConfiguration* configuration) {
    // The data is made from the configuration alone, so these runs leave the fixture's journal
    // untouched. No result counts as length 0.
    ZorTopData data(configuration);
    const std::unique_ptr<ZorProjectionWireWire> projection(ZorCreateProjectionWireWire(Factory, &data, first, second));
    projection->Run();
    return projection->GetResult() ? LengthOf(projection->GetResult()) : 0;
  };
  const auto old = ZorHandle<ZorSoftwareConfiguration>::Adopt(
      new ZorSoftwareConfiguration(ZorQelVersionLevel_UnFoldedAero_ProjWireWireMethodsInits - 1));
  EXPECT_NEAR(measure(Newest), 5, 3e-3);
  EXPECT_EQ(measure(old), 0);
}

// An explicit solution has the points that a smooth curve takes; and none lie much farther apart than the others.
TEST_F(Wires, PairsFollowTheCurve) {
  ZorMathSetOfPointsND points(3);
  // The last span covers 98 of the 100 in a single unit of the parameter. Equal steps in the
  // parameter would leave the points there far apart, so more points are expected than on a
  // straight edge with the same ends.
  const double params[] = {0, 1, 2, 3};
  for (const double x : {0.0, 1.0, 2.0, 100.0}) points.AddPoint(ZorMathPoint(x, 5, 0));
  ZorBody *const uneven = MakeWire({Factory->CreateCurve(&points, params)}), *const line =
                                                                                 MakePolyline({{-10, 0, 0}, {200, 0, 0}});
  const auto count = [&](ZorBody* first, ZorBody* second, bool isExplicit) {
    const std::unique_ptr<ZorProjectionWireWire> projection(ZorCreateProjectionWireWire(Factory, &Data, first, second));
    projection->SetComputeExplicitSolution(isExplicit);
    projection->Run();
    // at() throws if there is no set, so a projection without pairs fails the test instead of
    // reading past the end.
    return CorrespondenceOf(*projection).Points.at(0)->GetNumberOfPoints();
  };
  EXPECT_GT(count(uneven, line, false), count(MakePolyline({{0, 5, 0}, {100, 5, 0}}), line, false));
  ZorBody *const small = Arc(gp::XOY(), 50, 0, M_PI), *const large = Arc(gp::XOY(), 100, 0, M_PI);
  EXPECT_GT(count(small, large, true), count(small, large, false));
}

// Each plane that crosses the wire once gives one edge more; others none.
TEST_F(Wires, PlanesCutAWire) {
  ZorBody *const shell = Rectangle(-10, 110, -10, 10), *const wire = MakePolyline({{0, 0, 0}, {60, 0, 0}, {100, 0, 0}});
  const auto cut = [&](const std::vector<double>& places) {
    ZorListPtr<ZorIQelObject> planes;
    // Each plane is a square face across the x axis, reaching 50 to either side, so it always
    // covers the wire in y and z.
    for (const double x : places)
      planes.Append(BodyOf(BRepBuilderAPI_MakeFace(gp_Pln(gp_Pnt(x, 0, 0), gp::DX()), -50, 50, -50, 50).Face()));
    return Run(ZorCreateDisconnectWireFromSetOfPlane(Factory, &Data, wire, shell, wire, &planes));
  };
  EXPECT_EQ(cut({}), wire);
  // Two is the number of the wire's edges; its three vertices are not counted here.
  EXPECT_EQ(CountKept(), 2);
  // The planes at 10, 25 and 90 each split an edge, and the one at 300 misses the wire: 2 edges
  // become 5.
  const ZorBody* const parts = cut({10, 25, 90, 300});
  EXPECT_EQ(parts->GetCells<ZorEdge>().Size(), 5);
  EXPECT_NEAR(LengthOf(parts), 100, 1e-9);
  ExpectCompleteJournal(Journal, {wire}, parts);

  // Where it runs in a plane that ends, it is cut at both ends of that plane.
  ZorListPtr<ZorIQelObject> along;
  // The face lies in the plane y = 0 and its own x starts at 30, so its range of -10 to 50 reaches
  // from x = 20 to 80. With the joint at 60 the wire falls into 0-20, 20-60, 60-80 and 80-100.
  along.Append(BodyOf(BRepBuilderAPI_MakeFace(gp_Pln(gp_Ax3(gp_Pnt(30, 0, 0), gp::DY(), gp::DX())), -10, 50, -5, 5).Face()));
  const ZorBody* const stretches = Run(ZorCreateDisconnectWireFromSetOfPlane(Factory, &Data, wire, shell, wire, &along));
  ASSERT_EQ(stretches->GetCells<ZorEdge>().Size(), 4);
  for (const double x : {20.0, 80.0})
    EXPECT_TRUE(std::ranges::any_of(stretches->GetCells<ZorVertex>(), [&](const ZorVertex* vertex) {
      return vertex->GetMathPoint().DistanceTo({x, 0, 0}) < 1e-6;
    }));
}
