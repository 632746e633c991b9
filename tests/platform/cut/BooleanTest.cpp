/*
 * Adds, subtracts and intersects solids, and checks the results by volume, validity and journal.
 * Simple solids are taken in pairs, and the machined parts are cut by boxes or by a turned copy of
 * themselves. One test feeds results straight into the import, to see that it tells good from bad.
 * The last one counts the objects of the factory, which must be as many as before once all bodies
 * are removed.
 */
#include <gtest/gtest.h>

#include <BRep_Builder.hxx>
#include <TopExp_Explorer.hxx>
#include <TopoDS_Shell.hxx>
#include <TopoDS_Solid.hxx>
#include <gp_Ax1.hxx>
#include <gp_Trsf.hxx>

#include "cut/ZorTopologicalOperator.h"
#include "engine/ZorEngineAccess.h"
#include "support/JournalCheck.h"
#include "support/Models.h"
#include "support/Operators.h"
#include "support/Solids.h"

namespace {

// No body counts as volume 0, so the sums below also hold for solids with nothing in common.
double VolumeOfResult(const ZorBody* iBody) { return iBody ? VolumeOf(ZorGetShapeOfBody(iBody)) : 0; }

}  // namespace

TEST(Boolean, CutsOfPartsKeepCellsAndTellTheOthers) {
  for (const PartModel& model : PartModels()) {
    SCOPED_TRACE(model.Name);
    const TopoDS_Shape part = ReadPart(model.Name);
    if (part.IsNull()) GTEST_SKIP() << "the machined parts are not there";
    const TestFactory factory = MakeFactory();
    ZorBody* const body = ZorCreateBodyFromShape(factory.get(), part);
    const gp_Pnt low(model.Low[0], model.Low[1], model.Low[2]), high(model.High[0], model.High[1], model.High[2]);
    // Ratios from 0 to 1 lie in the bounding box of the part, others outside it.
    const auto inside = [&](double iRatioX, double iRatioY, double iRatioZ) {
      return gp_Pnt(low.X() + iRatioX * (high.X() - low.X()), low.Y() + iRatioY * (high.Y() - low.Y()),
                    low.Z() + iRatioZ * (high.Z() - low.Z()));
    };
    // The boxes stick out of the part by a tenth of its size, so that their outer faces do not
    // fall on its own. The first takes a corner off over the full height, the second cuts a slot
    // right through in Y, open at the top.
    ZorBody* const corner = ZorCreateBodyFromShape(factory.get(), MakeBox(inside(0.71, 0.63, -0.1), inside(1.1, 1.1, 1.1)));
    ZorBody* const notch = ZorCreateBodyFromShape(factory.get(), MakeBox(inside(0.31, -0.1, 0.41), inside(0.43, 1.1, 1.1)));

    const auto first = MakeJournal(), second = MakeJournal(), both = MakeJournal();
    ZorTopData firstData(nullptr, first), secondData(nullptr, second);
    ZorBody* const once = ZorTopologicalOperator(factory.get(), &firstData).Diff(body, corner);
    ASSERT_TRUE(once);
    ExpectCompleteJournal(first, {body, corner}, once);
    EXPECT_TRUE(IsValid(ZorGetShapeOfBody(once)));
    EXPECT_LT(VolumeOfResult(once), VolumeOfResult(body));

    ZorBody* const twice = ZorTopologicalOperator(factory.get(), &secondData).Diff(once, notch);
    ASSERT_TRUE(twice);
    ExpectCompleteJournal(second, {once, notch}, twice);

    for (const auto& journal : {first, second}) {
      journal->AddRef();  // the outer journal takes it over
      both->InsertJournal(journal);
    }
    // The joined journal must lead from the three first bodies straight to the last one. The body
    // between the two cuts is neither an input nor a result there, so the two steps have to be
    // drawn together.
    both->Tass();
    ExpectCompleteJournal(both, {body, corner, notch}, twice);
  }
}

// |A + B| = |A| + |B| - |AB|, and A is its common part with B and what B leaves of it.
TEST(Boolean, VolumesAddUp) {
  const std::vector<SolidModel> models = ClosedFaceModels();
  int overlaps = 0;
  for (std::size_t i = 0; i < models.size(); i++) {
    // Each solid comes first once, paired with the one four places on, counted round the end of
    // the list.
    const SolidModel &one = models[i], &other = models[(i + 4) % models.size()];
    SCOPED_TRACE(one.Name + ", " + other.Name);
    const TestFactory factory = MakeFactory();
    ZorBody* const first = ZorCreateBodyFromShape(factory.get(), one.Shape);
    ZorBody* const second = ZorCreateBodyFromShape(factory.get(), other.Shape);
    ZorTopologicalOperator tool(factory.get(), nullptr);
    const double both = VolumeOfResult(first) + VolumeOfResult(second), tolerance = 1e-4 * both;
    const ZorBody* const common = tool.Inter(first, second);
    // The quick question must agree with the real operation, which gives no body where nothing is
    // in common.
    EXPECT_EQ(tool.IsIntersecting(first, second) != 0, common != nullptr);
    EXPECT_NEAR(VolumeOfResult(tool.Union(first, second)), both - VolumeOfResult(common), tolerance);
    EXPECT_NEAR(VolumeOfResult(tool.Diff(first, second)), VolumeOfResult(first) - VolumeOfResult(common), tolerance);
    overlaps += common != nullptr;
  }
  // Keeps the test from passing with solids that hardly ever meet, where the sums would be
  // trivial.
  EXPECT_GT(overlaps, 8);
}

// What the engine calls a result is measured first.
class BooleanCheck : public Operators {};
TEST_F(BooleanCheck, WrongResultsAreRefused) {
  const TopoDS_Shape box = MakeBox({0, 0, 0}, {10, 10, 10}), half = MakeBox({0, 0, 0}, {10, 10, 5}),
                     rest = MakeBox({0, 0, 5}, {10, 10, 10});
  BRep_Builder builder;
  TopoDS_Shell open;
  builder.MakeShell(open);
  TopExp_Explorer face(box, TopAbs_FACE);
  // The first face is stepped over before the loop begins, so the shell has five of the six sides.
  for (face.Next(); face.More(); face.Next()) builder.Add(open, face.Current());
  TopoDS_Solid leaky;
  // The same open shell again, this time inside a solid.
  builder.MakeSolid(leaky);
  builder.Add(leaky, open);
  const struct {
    const char* Name;
    TopoDS_Shape Result;
    bool IsGood;
  } cases[] = {{"half", half, true},
               {"whole", box, false},
               {"too little", MakeBox({0, 0, 0}, {10, 10, 4}), false},
               {"open solid", leaky, false},
               {"open shell", open, false}};
  for (const auto& [name, result, isGood] : cases) {
    ResultExpectation expectation;
    expectation.Dimension = 3;
    expectation.ClosedShells = true;
    // The result and the rest, less the box, must come to nothing. For the half that is 500 + 500
    // - 1000 = 0, for the whole box 500 is left over, and for the one of height 4 it is 100 short.
    expectation.Rest = {{rest, 1}, {box, -1}};
    EXPECT_EQ(ErrorOf([&] { ImportResult(Factory, result, {}, {}, expectation, nullptr); }), isGood ? "" : "TopOpIntAllTopo")
        << name;
  }
}

// A machined part less itself, turned about its height. By default the engine finds nothing in common and leaves it whole.
TEST(Boolean, AnotherWayGivesTheRightResult) {
  const TopoDS_Shape part = ReadPart("part-1");
  if (part.IsNull()) GTEST_SKIP() << "the machined parts are not there";
  gp_Trsf turn;
  // A twelfth of a full turn, 30 degrees, about the Z axis.
  turn.SetRotation(gp_Ax1({0, 0, 75}, gp::DZ()), ZorPI / 6);
  const TestFactory factory = MakeFactory();
  ZorBody* const first = ZorCreateBodyFromShape(factory.get(), part);
  ZorBody* const second = ZorCreateBodyFromShape(factory.get(), part.Moved(turn));
  const double left = VolumeOfResult(ZorTopologicalOperator(factory.get(), nullptr).Diff(first, second));
  EXPECT_GT(left, 0);
  // Had nothing been found in common, the whole volume would be left and the ratio would be 1.
  EXPECT_LT(left, 0.7 * VolumeOfResult(first)) << left;
}

TEST(Boolean, LeavesNothingBehind) {
  const TestFactory factory = MakeFactory();
  // Counted before the first body is made, so that the inputs have to go as well.
  const int before = factory->GetNumberOfObjects();
  ZorBody* const plate = ZorCreateBodyFromShape(factory.get(), MakeDrilledPlate(60, 20, 5, 3, 3));
  ZorBody* const bolt = ZorCreateBodyFromShape(factory.get(), MakeCylinder({20, 10, -5}, 5, 20));
  ZorTopologicalOperator tool(factory.get(), nullptr);
  const std::vector<ZorBody*> bodies = {plate, bolt, tool.Union(plate, bolt), tool.Inter(plate, bolt), tool.Diff(plate, bolt)};
  // Results may share cells with the bodies they were made from, so the count is compared only
  // after all five are removed.
  for (ZorBody* body : bodies) factory->Remove(body, 1);
  EXPECT_EQ(factory->GetNumberOfObjects(), before);
}
