/*
 * Checks boolean operations on solids in three ways: by the journal they write, by the volumes of
 * their results and by the number of objects left in the factory. The journal check compares cells
 * by address, so it relies on results sharing unchanged cells with their inputs. It is applied to
 * single cuts and then to two cuts whose journals were joined into one.
 */
#include <gtest/gtest.h>

#include <set>

#include "engine/ZorEngineBridge.h"
#include "operators/ZorTopologicalOperator.h"
#include "support/Models.h"
#include "support/Solids.h"

namespace {

using Journal = ZorHandle<ZorQelJournalList>;
Journal MakeJournal() { return Journal::Adopt(new ZorQelJournalList(nullptr)); }

// No body counts as volume 0, so the sums below also hold for two solids that don't meet and have
// no common part.
double VolumeOf(const ZorBody* iBody) { return iBody ? VolumeOf(ZorGetShapeOfBody(iBody)) : 0; }

// Volumes, of dimension 3, are left out: the journal check deals with faces, edges and vertices.
ZorListPtr<ZorCell> BorderCells(const ZorBody* iBody) {
  ZorListPtr<ZorCell> cells;
  for (const int dimension : {2, 1, 0}) cells.Append(iBody->GetCells(dimension));
  return cells;
}

// Every face, edge and vertex of the result is an input's or comes from one; inputs that are gone are reported, the others not.
void ExpectCompleteJournal(ZorQelJournalList* iJournal, const std::vector<ZorBody*>& iInputs, const ZorBody* iResult) {
  std::set<const ZorGeometry*> inputs, replaced;
  for (const ZorBody* input : iInputs)
    for (const ZorCell* cell : BorderCells(input)) inputs.insert(cell);
  for (const ZorQelJournal* entry = iJournal->Next(nullptr); entry; entry = iJournal->Next(entry)) {
    const auto* const item = const_cast<ZorQelJournal*>(entry)->CastToReportItem();
    ASSERT_TRUE(item);
    // A creation doesn't use up its origin: a face that gave rise to a new edge can still be in
    // the result, so it must not count as replaced.
    if (item->GetType() != ZorQelJournal::Creation)
      for (const ZorGeometry* first : item->GetFirstObjs()) replaced.insert(first);
    // An unchanged input cell may be named as an outcome by a merge alone, where it can be the
    // cell that took in the others.
    for (const ZorGeometry* last : item->GetLastObjs())
      EXPECT_FALSE(inputs.contains(last) && item->GetType() != ZorQelJournal::Merge) << "news of an unchanged cell";
  }
  int orphans = 0, kept = 0;
  for (ZorCell* cell : BorderCells(iResult)) {
    if (inputs.contains(cell)) {
      kept++;
      continue;
    }
    // A new cell may have several origins; one input among them is enough, and a cell without one
    // counts as a single orphan.
    ZorQelJournal::Objects origins;
    iJournal->FindFirsts(cell, origins);
    bool isReached = false;
    for (const ZorGeometry* origin : origins) isReached |= inputs.contains(origin);
    orphans += !isReached;
  }
  EXPECT_EQ(orphans, 0);
  // Without this, a result made wholly of new cells would pass, although an operation has to leave
  // untouched cells as they are.
  EXPECT_GT(kept, 0);
  // Exactly one of the two must hold for each input cell: it is still in the result, or an entry
  // other than a creation names it as a first. A cell that vanished without an entry fails, and so
  // does one reported as replaced but still there.
  for (const ZorBody* input : iInputs)
    for (const ZorCell* cell : BorderCells(input)) EXPECT_NE(iResult->Contains(cell) != 0, replaced.contains(cell));
}

}  // namespace

TEST(Boolean, CutsOfPartsKeepCellsAndTellTheOthers) {
  for (const PartModel& model : PartModels()) {
    SCOPED_TRACE(model.Name);
    const TopoDS_Shape part = ReadPart(model.Name);
    // The skip leaves the whole test, so one part that can't be read also ends the check of the
    // models after it.
    if (part.IsNull()) GTEST_SKIP() << "the machined parts are not there";
    const TestFactory factory = MakeFactory();
    ZorBody* const body = ZorCreateBodyFromShape(factory.get(), part);
    const gp_Pnt low(model.Low[0], model.Low[1], model.Low[2]), high(model.High[0], model.High[1], model.High[2]);
    // Maps ratios to the box of the part, 0 being its low and 1 its high end. From 0 to 200, a
    // ratio of 0.71 gives 142 and 1.1 gives 220; ratios outside 0 to 1 make the tools stick out of
    // that box.
    const auto inside = [&](double iRatioX, double iRatioY, double iRatioZ) {
      return gp_Pnt(low.X() + iRatioX * (high.X() - low.X()), low.Y() + iRatioY * (high.Y() - low.Y()),
                    low.Z() + iRatioZ * (high.Z() - low.Z()));
    };
    ZorBody* const corner = ZorCreateBodyFromShape(factory.get(), MakeBox(inside(0.71, 0.63, -0.1), inside(1.1, 1.1, 1.1)));
    ZorBody* const notch = ZorCreateBodyFromShape(factory.get(), MakeBox(inside(0.31, -0.1, 0.41), inside(0.43, 1.1, 1.1)));

    const Journal first = MakeJournal(), second = MakeJournal(), both = MakeJournal();
    ZorTopData firstData(nullptr, first), secondData(nullptr, second);
    ZorBody* const once = ZorTopologicalOperator(factory.get(), &firstData).Diff(body, corner);
    ASSERT_TRUE(once);
    ExpectCompleteJournal(first, {body, corner}, once);
    EXPECT_TRUE(IsValid(ZorGetShapeOfBody(once)));
    EXPECT_LT(VolumeOf(once), VolumeOf(body));

    ZorBody* const twice = ZorTopologicalOperator(factory.get(), &secondData).Diff(once, notch);
    ASSERT_TRUE(twice);
    ExpectCompleteJournal(second, {once, notch}, twice);

    for (const Journal& journal : {first, second}) {
      journal->AddRef();  // the outer journal takes it over
      both->InsertJournal(journal);
    }
    // The body between the two cuts is not among the inputs of the next check, so a cell of the
    // last body has to lead back past it to the part or one of the tools.
    both->Tass();
    ExpectCompleteJournal(both, {body, corner, notch}, twice);
  }
}

// |A + B| = |A| + |B| - |AB|, and A is its common part with B and what B leaves of it.
TEST(Boolean, VolumesAddUp) {
  int cases = 0;
  for (unsigned seed = 0; seed < 15; seed++) {
    SCOPED_TRACE(seed);
    const TestFactory factory = MakeFactory();
    ZorBody* const first = ZorCreateBodyFromShape(factory.get(), MakeRandomSolid(seed));
    ZorBody* const second = ZorCreateBodyFromShape(factory.get(), MakeRandomSolid(seed + 1000));
    ZorTopologicalOperator tool(factory.get(), nullptr);
    // The tolerance grows with the solids: volumes of 1000 and 500 allow a difference of 0.15.
    const double whole = VolumeOf(first) + VolumeOf(second), tolerance = 1e-4 * whole;
    const ZorBody *const sum = tool.Union(first, second), *const common = tool.Inter(first, second),
                         *const rest = tool.Diff(first, second);
    EXPECT_EQ(tool.IsIntersecting(first, second) != 0, common != nullptr);
    EXPECT_NEAR(VolumeOf(sum), whole - VolumeOf(common), tolerance);
    EXPECT_NEAR(VolumeOf(rest), VolumeOf(first) - VolumeOf(common), tolerance);
    cases += common != nullptr;
  }
  // At least 8 of the 15 pairs must really overlap; pairs that lie apart would satisfy the sums
  // with a common volume of 0.
  EXPECT_GT(cases, 7);
}

TEST(Boolean, LeavesNothingBehind) {
  const TestFactory factory = MakeFactory();
  // Counted before the first body is made, so that whatever a new factory holds by itself cancels
  // out at the end.
  const int before = factory->GetNumberOfObjects();
  ZorBody* const plate = ZorCreateBodyFromShape(factory.get(), MakeDrilledPlate(60, 20, 5, 3, 3));
  ZorBody* const bolt = ZorCreateBodyFromShape(factory.get(), MakeCylinder({20, 10, -5}, 5, 20));
  ZorTopologicalOperator tool(factory.get(), nullptr);
  const std::vector<ZorBody*> bodies = {plate, bolt, tool.Union(plate, bolt), tool.Inter(plate, bolt), tool.Diff(plate, bolt)};
  // The inputs are removed before the results, which may share cells with them; the count comes
  // back only if the shared cells go as well.
  for (ZorBody* body : bodies) factory->Remove(body, 1);
  EXPECT_EQ(factory->GetNumberOfObjects(), before);
}
