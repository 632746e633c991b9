/*
 * Checks how skins and wires are cut into parts and which parts stay. Most tests run an operation
 * that builds a new body, with the parts chosen by a mode or by cells to remove and to keep; two
 * tests cut a shell in place through ZorTopologicalOperator. The expected areas, lengths and
 * centres follow from the simple shapes, and journals are checked for where the parts came from.
 */
#include "build/ZorTopBoundary.h"
#include "build/ZorTopSkin.h"
#include "cut/ZorHybDisconnect.h"
#include "cut/ZorHybSplit.h"
#include "cut/ZorTopologicalOperator.h"
#include "support/JournalCheck.h"
#include "support/Operators.h"
#include "support/Solids.h"
#include "topology/ZorDynMassProperties3D.h"
#include "topology/ZorTopBuilder.h"
#include "topology/ZorTopTools.h"

namespace {

class Parts : public Operators {
 protected:
  ZorBody* MakeSquare(const ZorMathPoint& iCentre, const ZorMathVector& iNormal, double iHalf) const {
    const ZorSurLimits limits({-iHalf, -iHalf}, {iHalf, iHalf});
    return Run(ZorCreateTopSkin(Factory, nullptr, Factory->CreatePlane(ZorMathPlane(iCentre, iNormal)), &limits));
  }
  static double AreaOf(const ZorBody* iBody) { return iBody ? ZorDynMassProperties3D(iBody).GetArea() : 0; }
  // Lets a test name a part by one of its corners. The result is null if no vertex lies within
  // 1e-6 of the point.
  static ZorVertex* VertexAt(const ZorBody* iBody, const ZorMathPoint& iPoint) {
    for (ZorVertex* vertex : iBody->GetCells<ZorVertex>())
      if (vertex->GetMathPoint().DistanceTo(iPoint) < 1e-6) return vertex;
    return nullptr;
  }
};

}  // namespace

// A tube of radius 5, cut at height 4 of 10 and by a round line: side and number of each part.
TEST_F(Parts, SkinsFallApartWhole) {
  ZorBody* const solid = ZorCreateBodyFromShape(Factory, MakeCylinder({0, 0, 0}, 5, 10));
  ZorListPtrZorCell sides;
  for (ZorFace* face : solid->GetCells<ZorFace>())
    if (face->GetSurface()->GetTypeCode() != ZorType::Plane) sides.Append(face);
  ZorBody* const tube = ZorTopBuilder(Factory).CreateBody(sides);
  const auto journal = MakeJournal();
  ZorTopData data(nullptr, journal);
  ZorBody* const cutter = MakeSquare({0, 0, 4}, {0, 0, 1}, 20);
  const std::unique_ptr<ZorHybDisconnect> cut(ZorCreateTopDisconnectShell(Factory, &data, tube, cutter));
  cut->Run();
  const ZorBody* const whole = cut->GetResult();
  ASSERT_TRUE(whole);
  ExpectCompleteJournal(journal, {tube}, whole, cutter);
  // The result holds both parts, yet in a single domain. Only side and pack number tell them
  // apart.
  EXPECT_EQ(whole->GetNumberOfDomains(), 1);
  double areas[3] = {0, 0, 0};
  for (const ZorFace* face : whole->GetCells<ZorFace>()) {
    // The lower part ends at 4 and the upper one at 10, so a limit of 5 separates them.
    const bool isHigh = face->GetBoundingBox().GetHigh().Z > 5;
    EXPECT_EQ(cut->GetCorrespondingSide(face), isHigh ? 1 : -1);
    // Pack numbers are expected to be 1 and 2, so the first place stays empty. Which part gets
    // which number is left open, hence the larger and the smaller area below.
    areas[cut->GetCorrespondingPackNumber(face)] += face->GetArea();
  }
  EXPECT_NEAR(std::max(areas[1], areas[2]), Zor2PI * 5 * 6, 1e-4);
  EXPECT_NEAR(std::min(areas[1], areas[2]), Zor2PI * 5 * 4, 1e-4);
  // The tube's own face isn't part of the result and so has no side.
  EXPECT_EQ(cut->GetCorrespondingSide(tube->GetCells<ZorFace>()[1]), 0);
  // A cut that ends on the way parts nothing.
  EXPECT_EQ(Run(ZorCreateTopDisconnectShell(Factory, nullptr, tube, MakeSquare({5, 0, 4}, {0, 0, 1}, 2))), nullptr);
}

// A strip of 30 x 10, cut twice, falls into three; the cutters' normals have no say.
TEST_F(Parts, AreChosenByCells) {
  const ZorSurLimits limits({0, 0}, {30, 10});
  ZorBody* const strip = Run(ZorCreateTopSkin(Factory, nullptr, Factory->CreatePlane(ZorMathPlane()), &limits));
  ZorBody* const cutters = Factory->CreateBody();
  // Both squares go into one body, so that one operation makes both cuts.
  for (const double x : {7.0, 19.0}) cutters->AddDomain(MakeSquare({x, 0, 0}, {1, 0, 0}, 20)->GetDomain(1));
  const ZorListPtrZorCell left = VertexAt(strip, {0, 0, 0}), right = VertexAt(strip, {30, 10, 0});
  const struct {
    ZorListPtrZorCell Removed, Kept;
    double Area;
  } cases[] = {{left, {}, 230}, {{}, left, 70}, {right, {}, 190}, {{}, right, 110}, {left, right, 110}};
  for (const auto& test : cases) {
    const auto journal = MakeJournal();
    ZorTopData data(nullptr, journal);
    ZorHybSplit* const split = ZorCreateTopSplitShellWithKeepRemove(Factory, &data, strip, cutters);
    // Must come before the run. Without a choice of cells the operation ends in an error, as the
    // last check shows.
    split->SetSelectedCells(test.Removed, test.Kept);
    const ZorBody* const kept = Run(split);
    EXPECT_NEAR(AreaOf(kept), test.Area, 1e-6);
    ExpectCompleteJournal(journal, {strip}, kept, cutters);
  }
  EXPECT_EQ(ErrorOf([&] { Run(ZorCreateTopSplitShellWithKeepRemove(Factory, nullptr, strip, cutters)); }), "TopOpInNull");
}

// A closed square of 10 mm sides and an open path, cut by points or by a wire across.
TEST_F(Parts, OfWiresAreChosenByCells) {
  ZorBody* const square = MakePolyline({{0, 0, 0}, {10, 0, 0}, {10, 10, 0}, {0, 10, 0}, {0, 0, 0}});
  ZorBody* const path = MakePolyline({{0, 0, 0}, {10, 0, 0}, {10, 10, 0}});
  ZorBody* const points = Factory->CreateBody();
  for (const ZorMathPoint& point : {ZorMathPoint(4, 0, 0), ZorMathPoint(10, 7, 0)})
    points->AddDomain(MakeVertex(point)->GetDomain(1));
  ZorBody* const across = MakePolyline({{4, -1, 0}, {4, 1, 0}, {11, 1, 0}});  // meets the first at 4 and 11 mm
  const struct {
    ZorBody *Wire, *Cutter;
    ZorMathPoint Removed;
    // The points lie 4 and 17 mm along the wires. The square falls into 13 and 27 mm, as its start
    // isn't a cut; the path of 20 mm falls into 4, 13 and 3. The wire across cuts the path into 4,
    // 7 and 9, so without the middle 13 remain.
    double Length;
  } cases[] = {{square, points, {0, 0, 0}, 13}, {square, points, {10, 0, 0}, 27}, {path, points, {0, 0, 0}, 16},
               {path, points, {10, 0, 0}, 7},   {path, across, {0, 0, 0}, 16},    {path, across, {10, 0, 0}, 13}};
  for (const auto& test : cases) {
    SCOPED_TRACE(&test - cases);
    const auto journal = MakeJournal();
    ZorTopData data(nullptr, journal);
    ZorHybSplit* const split = ZorCreateTopSplitWireWithKeepRemove(Factory, &data, test.Wire, test.Cutter);
    split->SetSelectedCells(VertexAt(test.Wire, test.Removed), {});
    const ZorBody* const kept = Run(split);
    ASSERT_TRUE(kept);
    EXPECT_NEAR(ZorDynMassProperties3D(kept).GetLength(), test.Length, 1e-6);
  }
  // Nothing else is left in the model.
  const int before = Factory->GetNumberOfObjects();
  ZorHybSplit* const split = ZorCreateTopSplitWireWithKeepRemove(Factory, nullptr, square, points);
  split->SetSelectedCells(VertexAt(square, {0, 0, 0}), {});
  // With the result removed, the count is the old one only if the operation left no helpers
  // behind.
  Factory->Remove(Run(split), 1);
  EXPECT_EQ(Factory->GetNumberOfObjects(), before);
}

// Two squares of 20 mm through each other's middle. Of four ways to keep a half of each, those with equal modes have normals that
// go on over the edge.
TEST_F(Parts, SkinsTrimEachOther) {
  ZorBody* const level = MakeSquare({0, 0, 0}, {0, 0, 1}, 10);
  ZorBody* const upright = MakeSquare({0, 0, 0}, {1, 0, 0}, 10);
  // Any choice keeps two halves of 20 x 10, so the area is the same for all four. Only the centre
  // tells which halves they are: (5, 0, 0) and (0, 0, 5) have their middle at (2.5, 0, 2.5).
  const auto check = [&](ZorHybTrim* trim, const ZorMathPoint& iCentre) {
    const ZorBody* const kept = Run(trim);
    ASSERT_TRUE(kept);
    EXPECT_EQ(kept->GetNumberOfDomains(), 1);
    EXPECT_NEAR(AreaOf(kept), 400, 1e-6);
    ExpectNear(ZorDynMassProperties3D(kept).GetCenter(), iCentre, 1e-6);
    const ZorBody* const border = ZorGetBoundingWires(Factory, nullptr, const_cast<ZorBody*>(kept));
    EXPECT_EQ(border->GetNumberOfDomains(), 1);
    // Each half brings three free sides; the fourth is the edge they share.
    EXPECT_EQ(border->GetCells(1).Size(), 6);
  };
  const auto journal = MakeJournal();
  ZorTopData data(nullptr, journal);
  check(ZorCreateTopTrimShell(Factory, &data, level, upright, 1), {2.5, 0, 2.5});
  check(ZorCreateTopTrimShell(Factory, nullptr, level, upright, 4), {-2.5, 0, -2.5});
  ZorHybTrim* trim = ZorCreateTopTrimShellWithKeepRemove(Factory, nullptr, level, upright);
  ZorListPtrZorCell removed = VertexAt(level, {10, 10, 0});
  // This corner belongs to the lower half of the upright square, the one before to the half of the
  // level square at positive x. The opposite halves stay, a pair that neither mode gives.
  removed.Append(VertexAt(upright, {0, 10, -10}));
  trim->SetSelectedCells(removed, {});
  check(trim, {-2.5, 0, 2.5});
  // With cells of one skin alone the other one follows.
  trim = ZorCreateTopTrimShellWithKeepRemove(Factory, nullptr, level, upright);
  trim->SetSelectedCells(VertexAt(level, {10, 10, 0}), {});
  // The same halves as with mode 4: the upright square keeps the one whose normal goes on from
  // what is left of the level one.
  check(trim, {-2.5, 0, -2.5});
}

TEST_F(Parts, ShellsAreCutInPlace) {
  ZorBody* const solid = ZorCreateBodyFromShape(Factory, MakeBox({0, 0, 0}, {10, 10, 10}));
  ZorListPtrZorCell sides;
  for (ZorFace* face : solid->GetCells<ZorFace>())
    if (face->GetBoundingBox().GetHigh().Z - face->GetBoundingBox().GetLow().Z > 5) sides.Append(face);
  ZorBody* const body = Factory->CreateBody();
  std::vector<ZorCellUse> uses;
  // The faces keep the orientation they had in the solid's shell, so that the normals of the new
  // one agree.
  for (ZorCell* face : sides) uses.push_back({face, solid->GetDomains(2, 2)[1]->GetOrientation(face), nullptr});
  body->AddDomain(ZorTopBuilder(Factory).CreateShell(uses));
  auto* const shell = static_cast<ZorShell*>(body->GetDomain(1));
  ZorBody* const disk = MakeSquare({5, 5, 3}, {0, 0, 1}, 20);

  const auto journal = MakeJournal();
  ZorTopData data(nullptr, journal);
  // One operator serves all the steps below, as the later calls ask for what the earlier ones
  // found.
  ZorTopologicalOperator cutting(Factory, &data, body);
  ZorBody* wires = nullptr;
  std::vector<ZorListPtrZorEdge> edges;
  ASSERT_EQ(cutting.IntersectShells(shell, static_cast<ZorShell*>(disk->GetDomain(1)), body, disk, 0, 1, wires, edges), 1);
  EXPECT_EQ(edges[0].Size(), 4);
  // Intersecting only finds the edges, one for each wall. The shell has its four faces until
  // DisconnectShell divides them.
  EXPECT_EQ(shell->GetNumberOfCells(), 4);
  cutting.DisconnectShell(shell, 1, body, disk);
  EXPECT_EQ(body->GetCells(2).Size(), 8);
  std::vector<ZorListPtrZorFace> parts;
  ZorRawCollint partSides;
  cutting.GetDisconnectedShellPartition(shell, 1, parts, partSides);
  ASSERT_EQ(parts.size(), 2u);
  for (std::size_t part = 0; part < 2; part++)
    for (ZorFace* face : parts[part]) {
      // The parts count from 0 but their sides from 1. Here 1 stands for the strip below the cut,
      // whereas GetCorrespondingSide gave 1 to the upper part of the tube.
      EXPECT_EQ(partSides[static_cast<int>(part) + 1], face->GetBoundingBox().GetHigh().Z < 4 ? 1 : -1);
      if (partSides[static_cast<int>(part) + 1] == 1) shell->RemoveCell(face);
    }
  // Comes last, once the parts have been read and the unwanted faces taken out.
  cutting.CleanDisconnectInfo(shell);
  // The cut at height 3 leaves four walls of 10 x 7.
  EXPECT_NEAR(AreaOf(body), 4 * 10 * 7, 1e-6);
  for (const ZorEdge* edge : edges[0]) EXPECT_EQ(edge->GetBounded(body).Size(), 1);  // its own border now
  for (ZorCell* face : sides) {
    ZorQelJournal::Objects pieces;
    journal->FindLasts(face, pieces);
    // The journal still leads from a wall to both of its pieces, although the lower one has left
    // the shell.
    EXPECT_EQ(std::ranges::count_if(pieces, [](ZorGeometry* piece) { return dynamic_cast<ZorFace*>(piece) != nullptr; }), 2);
  }
}

// Also by all skins of a body at once, without asking for the wires first.
TEST_F(Parts, ShellsAreCutByWholeBodies) {
  ZorBody* const sheet = MakeSquare({0, 0, 0}, {0, 0, 1}, 10);
  ZorBody* const cutters = MakeSquare({-4, 0, 0}, {1, 0, 0}, 20);
  cutters->AddDomain(MakeSquare({6, 0, 0}, {1, 0, 0}, 20)->GetDomain(1));
  ZorTopologicalOperator(Factory, nullptr, sheet).DisconnectShell(static_cast<ZorShell*>(sheet->GetDomain(1)), 1, sheet, cutters);
  // Cuts at -4 and 6 divide the width of 20 into strips of 6, 10 and 4.
  EXPECT_EQ(sheet->GetCells(2).Size(), 3);
  EXPECT_NEAR(AreaOf(sheet), 400, 1e-6);
}

// Cutters that end 2 mm before the border: a square that stands on a sheet, a line on it, and two sheets that don't reach each
// other.
TEST_F(Parts, ShortCuttersAreProlonged) {
  ZorBody* const sheet = MakeSquare({0, 0, 0}, {0, 0, 1}, 10);
  // The line runs from y = 8 down to -8. With that direction the modes keep the same sides as with
  // the square, whose normal points to +x.
  for (ZorBody* cutter : {MakeSquare({4, 0, 0}, {1, 0, 0}, 8), MakePolyline({{4, 8, 0}, {4, -8, 0}})}) {
    // The last argument turns the prolonging on. Without it the cut ends inside the sheet and
    // parts nothing.
    EXPECT_EQ(Run(ZorCreateTopSplitShell(Factory, nullptr, sheet, cutter, 1, 0)), nullptr);
    // The cut at x = 4 leaves 6 mm up to the border at 10 and 14 mm down to the one at -10.
    EXPECT_NEAR(AreaOf(Run(ZorCreateTopSplitShell(Factory, nullptr, sheet, cutter, 1, 1))), 6 * 20, 1e-5);
    EXPECT_NEAR(AreaOf(Run(ZorCreateTopSplitShell(Factory, nullptr, sheet, cutter, 4, 1))), 14 * 20, 1e-5);
  }
  ZorBody* const upright = MakeSquare({4, 0, 0}, {1, 0, 0}, 8);
  // The sheet gives 6 x 20 and the upright square 8 x 16. Its half keeps the width of 16, so what
  // is added to reach the border isn't in the result.
  EXPECT_NEAR(AreaOf(Run(ZorCreateTopTrimShell(Factory, nullptr, sheet, upright, 1, 1))), 6 * 20 + 8 * 16, 1e-5);
}
