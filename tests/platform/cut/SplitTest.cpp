/*
 * Checks splitting and disconnecting of skins and wires on small shapes whose areas, lengths and
 * edge counts can be worked out by hand, and on skins of real parts. A test builds a body and a
 * cutter, lets the Split fixture run the operator, and measures what is left. Mode 1 keeps the
 * side the cutter points to and mode 4 the opposite one, so the two results must add up to the
 * whole. Where nothing is kept or the cutter misses, the operator gives a null body. Several tests
 * also hand in a journal and check it against the bodies that went in and came out.
 */
#include "build/ZorTopSkin.h"
#include "cut/ZorHybDisconnect.h"
#include "cut/ZorHybSplit.h"
#include "support/JournalCheck.h"
#include "support/Models.h"
#include "support/Operators.h"
#include "support/Solids.h"
#include "topology/ZorTopBuilder.h"

namespace {

// Shared steps of the tests: MakeSquare builds skins and cutters, Keep splits one by the other,
// and AreaOf measures the result.
class Split : public Operators {
 protected:
  // A square round the point; its oriented normal is the plane's, or the opposite.
  ZorBody* MakeSquare(const ZorMathPoint& iCentre, const ZorMathVector& iNormal, double iHalf, bool iIsTurned = false) const {
    // The limits run from -iHalf to iHalf both ways, so the side is twice iHalf: 10 gives a square
    // of 20 x 20 with an area of 400.
    const ZorSurLimits limits({-iHalf, -iHalf}, {iHalf, iHalf});
    ZorPlane* const plane = Factory->CreatePlane(ZorMathPlane(iCentre, iNormal));
    ZorBody* const square = Run(ZorCreateTopSkin(Factory, nullptr, plane, &limits));
    // Inverting the domain turns the oriented normal while the plane below keeps its own. Tests
    // must therefore multiply the face's normal by its orientation in the domain.
    if (iIsTurned) square->GetDomain(1)->Invert();
    return square;
  }
  // Gives null when nothing is kept. The journal is optional, as most callers look only at the
  // shape.
  ZorBody* Keep(ZorBody* iSkin, ZorBody* iCutter, int iMode, ZorQelJournalList* ioJournal = nullptr) {
    ZorTopData data(nullptr, ioJournal);
    return Run(ZorCreateTopSplitShell(Factory, &data, iSkin, iCutter, iMode));
  }
  // A null body counts as area 0, so a side that is wrongly empty shows up as a failed comparison
  // of areas.
  static double AreaOf(const ZorBody* iBody) { return iBody ? ::AreaOf(ZorGetShapeOfBody(iBody)) : 0; }
};

}  // namespace

// The skin lies in the plane z = 0 and is cut at x = 2: 8 x 10 on the high side, 12 x 10 ... of 100 x 4 in all.
TEST_F(Split, KeepsTheSideOfTheCuttersNormal) {
  for (const bool isSkinTurned : {false, true})
    for (const bool isCutterTurned : {false, true}) {
      // Prints the two flags, so that a failure tells which of the four combinations it belongs
      // to.
      SCOPED_TRACE(testing::Message() << isSkinTurned << isCutterTurned);
      ZorBody* const skin = MakeSquare({0, 0, 0}, {0, 0, 1}, 10, isSkinTurned);
      ZorBody* const cutter = MakeSquare({2, 0, 0}, {1, 0, 0}, 30, isCutterTurned);
      // The skin reaches from x = -10 to x = 10 and is 20 wide along y. The cut at x = 2 leaves 10
      // - 2 = 8 above and 2 + 10 = 12 below: 160 and 240.
      const double high = 8 * 20, low = 12 * 20;
      EXPECT_NEAR(AreaOf(Keep(skin, cutter, 1)), isCutterTurned ? low : high, 1e-6);
      EXPECT_NEAR(AreaOf(Keep(skin, cutter, 4)), isCutterTurned ? high : low, 1e-6);
      // With a skin as cutter, mode 2 is expected to keep the same side as mode 4.
      EXPECT_NEAR(AreaOf(Keep(skin, cutter, 2)), isCutterTurned ? high : low, 1e-6);
      const ZorBody* const kept = Keep(skin, cutter, 1);
      EXPECT_EQ(kept->GetNumberOfDomains(), 1);
      // The skin's own orientation stays.
      ZorMathDirection normal;
      short orientation = 0;
      // The cell comes with its orientation in the domain. The face's own normal doesn't show
      // whether the domain was inverted; only the product of both does.
      const auto* const face = static_cast<ZorFace*>(kept->GetDomain(1)->GetCell(1, &orientation));
      face->GetNormal(face->GetInsideParam(), normal);
      EXPECT_NEAR(normal.Z * orientation, isSkinTurned ? -1 : 1, 1e-9);
    }
}

// Left of a line along y, seen from above, is where x is lower.
TEST_F(Split, KeepsTheLeftOfAWire) {
  for (const bool isSkinTurned : {false, true})
    for (const bool isWireTurned : {false, true}) {
      SCOPED_TRACE(testing::Message() << isSkinTurned << isWireTurned);
      ZorBody* const skin = MakeSquare({0, 0, 0}, {0, 0, 1}, 10, isSkinTurned);
      ZorBody* const wire = isWireTurned ? MakePolyline({{2, 10, 0}, {2, -10, 0}}) : MakePolyline({{2, -10, 0}, {2, 10, 0}});
      // The wire up along y has x < 2 on its left: 12 * 20 = 240. Turning either the wire or the
      // skin swaps the sides, and turning both swaps them back, so only equality of the flags
      // counts.
      const double left = isSkinTurned == isWireTurned ? 12 * 20 : 8 * 20;
      EXPECT_NEAR(AreaOf(Keep(skin, wire, 1)), left, 1e-6);
      EXPECT_NEAR(AreaOf(Keep(skin, wire, 4)), 400 - left, 1e-6);
    }
}

TEST_F(Split, AnswersNothingWhenTheCutterMisses) {
  ZorBody* const skin = MakeSquare({0, 0, 0}, {0, 0, 1}, 10);
  // Three ways to miss: a plane at x = 12 beyond the skin's end at 10, a square that cuts only
  // from y = -3 to 3 and so separates nothing, and a line that floats 5 above the skin.
  for (ZorBody* cutter :
       {MakeSquare({12, 0, 0}, {1, 0, 0}, 30), MakeSquare({2, 0, 0}, {1, 0, 0}, 3), MakePolyline({{2, -10, 5}, {2, 10, 5}})})
    for (const int mode : {1, 4}) EXPECT_EQ(Keep(skin, cutter, mode), nullptr);
}

// The skins of whole parts, cut by a slanted plane: each side holds what lies there, and together they are the skin.
TEST_F(Split, SkinsOfPartsLoseNothing) {
  for (const PartModel& model : PartModels()) {
    SCOPED_TRACE(model.Name);
    const TopoDS_Shape part = ReadPart(model.Name);
    // Skipping leaves the whole test, not just this model.
    if (part.IsNull()) GTEST_SKIP() << "the machined parts are not there";
    const ZorBody* const solid = ZorCreateBodyFromShape(Factory, part);
    ZorBody* const skin = Factory->CreateBody();
    skin->AddDomain(solid->GetDomains(2, 2)[1]);
    const ZorMathPoint low = skin->GetBoundingBox().GetLow(), high = skin->GetBoundingBox().GetHigh();
    const ZorMathPoint centre = low + (high - low) * 0.43;
    const ZorMathDirection normal(ZorMathVector{1, 0.3, 0.1});
    // The centre lies inside the bounding box, and the square reaches two box diagonals from it to
    // each side, so its border can't end within the skin.
    ZorBody* const cutter = MakeSquare(centre, normal, 2 * (high - low).Norm());
    double area = 0;
    for (const int mode : {1, 4}) {
      const auto journal = MakeJournal();
      const ZorBody* const kept = Keep(skin, cutter, mode, journal);
      ASSERT_TRUE(kept);
      ExpectCompleteJournal(journal, {skin}, kept, cutter);
      area += AreaOf(kept);
      // The product grows on the side of the normal, and mode 4 turns its sign. Vertices on the
      // cut itself give about 0, hence the small negative bound.
      for (const ZorVertex* vertex : kept->GetCells<ZorVertex>())
        EXPECT_GT((vertex->GetMathPoint() - centre) * normal * (mode == 1 ? 1.0 : -1.0), -1e-3);
    }
    // The area of both sides together must be that of the uncut skin: a lost or doubled face would
    // break the sum.
    EXPECT_NEAR(area, AreaOf(skin), 1e-3 * area);
  }
}

// A path of three sides of a square, 10 mm each, and the square closed. Cuts are given by their way along the wire.
TEST_F(Split, KeepsAPartOfAWire) {
  const ZorMathPoint corners[] = {{0, 0, 0}, {10, 0, 0}, {10, 10, 0}, {0, 10, 0}};
  // Way 13 gives side 1 and the fraction 0.3, thus the point (10, 3, 0). The remainder by 4 lets
  // way 30 fall on the last corner and closes the square.
  const auto pointAt = [&](double iWay) {
    const auto side = static_cast<std::size_t>(iWay / 10);
    return corners[side % 4] + (corners[(side + 1) % 4] - corners[side % 4]) * (iWay / 10 - static_cast<double>(side));
  };
  // Mode 1 keeps what follows a single cut, or what lies between two; mode 4 keeps the rest. Open,
  // cut at 4 and 13, mode 4 leaves 4 + 17 = 21 in two domains; on the closed square the rest runs
  // through the start as one piece of 31 that begins at 13. The order of the cuts doesn't matter,
  // and a single cut of a closed wire pairs with the wire's start.
  const struct {
    bool IsClosed;
    std::vector<double> Cuts;
    int Mode;
    double Length;
    int Domains, Edges;
    double Start;  // of the first domain
  } cases[] = {
      {false, {13}, 1, 17, 1, 2, 13},   {false, {13}, 4, 13, 1, 2, 0},   {false, {10}, 1, 20, 1, 2, 10},
      {false, {10}, 4, 10, 1, 1, 0},    {false, {0}, 1, 30, 1, 3, 0},    {false, {0}, 4, 0, 0, 0, 0},
      {false, {4, 13}, 1, 9, 1, 2, 4},  {false, {13, 4}, 1, 9, 1, 2, 4}, {false, {4, 13}, 4, 21, 2, 3, 0},
      {false, {4, 7}, 1, 3, 1, 1, 4},   {false, {4, 7}, 4, 27, 2, 4, 0}, {false, {0, 30}, 1, 30, 1, 3, 0},
      {true, {4, 13}, 4, 31, 1, 4, 13}, {true, {4, 13}, 1, 9, 1, 2, 4},  {true, {13}, 1, 27, 1, 3, 13},
      {true, {13}, 4, 13, 1, 2, 0},
  };
  for (const auto& test : cases) {
    SCOPED_TRACE(testing::Message() << test.IsClosed << " mode " << test.Mode << " at " << test.Cuts.front() << ", "
                                    << test.Cuts.back());
    std::vector<ZorMathPoint> path(corners, corners + 4);
    if (test.IsClosed) path.push_back(corners[0]);
    ZorBody *const wire = MakePolyline(path), *const vertices = Factory->CreateBody();
    for (const double cut : test.Cuts) vertices->AddDomain(MakeVertex(pointAt(cut))->GetDomain(1));
    const auto journal = MakeJournal();
    ZorTopData data(nullptr, journal);
    const ZorBody* const kept = Run(ZorCreateTopSplitWire(Factory, &data, wire, vertices, test.Mode));
    // A length of 0 in the table stands for a null result, as for a cut at the very start in mode
    // 4.
    ASSERT_EQ(kept != nullptr, test.Length > 0);
    if (!kept) continue;
    ExpectCompleteJournal(journal, {wire}, kept, vertices);
    double length = 0;
    for (const ZorEdge* edge : kept->GetCells<ZorEdge>()) length += edge->GetLength();
    EXPECT_NEAR(length, test.Length, 1e-6);
    EXPECT_EQ(kept->GetNumberOfDomains(), test.Domains);
    EXPECT_EQ(kept->GetCells<ZorEdge>().Size(), test.Edges);
    ZorVertex *start = nullptr, *end = nullptr;
    static_cast<ZorWire*>(kept->GetDomain(1))->GetExtremities(start, end);
    EXPECT_LT(start->GetMathPoint().DistanceTo(pointAt(test.Start)), 1e-6);
  }
}

// A square of 10 mm sides, cut inside two sides (one twice) and at a corner.
TEST_F(Split, DisconnectKeepsAllOfAWire) {
  ZorBody* const wire = MakePolyline({{0, 0, 0}, {10, 0, 0}, {10, 10, 0}, {0, 10, 0}, {0, 0, 0}});
  ZorBody* const vertices = Factory->CreateBody();
  // Two cuts on the third side, one on the second, one at a corner and one in the middle of the
  // square, off the wire.
  const ZorMathPoint cuts[] = {{3, 10, 0}, {7, 10, 0}, {10, 4, 0}, {10, 0, 0}, {5, 5, 0}};
  std::vector<const ZorVertex*> cutters;
  for (const ZorMathPoint& cut : cuts) {
    ZorBody* const vertex = MakeVertex(cut);
    vertices->AddDomain(vertex->GetDomain(1));
    cutters.push_back(CellOf<ZorVertex>(vertex));
  }
  const auto journal = MakeJournal();
  ZorTopData data(nullptr, journal);
  const std::unique_ptr<ZorHybDisconnect> operation(ZorCreateTopDisconnectWire(Factory, &data, wire, vertices));
  operation->Run();
  const ZorBody* const cut = operation->GetResult();
  ASSERT_TRUE(cut);
  ExpectCompleteJournal(journal, {wire}, cut, vertices);
  EXPECT_TRUE(cut->GetDomain(1)->IsClosed());
  // In the wire's direction: the first side stays whole, the second falls into 4 and 6, the third
  // into 3, 4 and 3, the last stays whole. The cut at the corner adds no edge.
  const double lengths[] = {10, 4, 6, 3, 4, 3, 10};
  ASSERT_EQ(cut->GetDomain(1)->GetNumberOfCells(), 7);
  for (int i = 1; i <= 7; i++)
    EXPECT_NEAR(static_cast<ZorEdge*>(cut->GetDomain(1)->GetCell(i))->GetLength(), lengths[i - 1], 1e-9);
  for (std::size_t i = 0; i < 4; i++) {
    // The image of a cutting vertex must be a cell of the result itself, at the place of the cut.
    // The corner has one too, though no edge was divided there.
    const auto* const image = dynamic_cast<const ZorVertex*>(operation->GetCorrespondingCell(cutters[i]));
    ASSERT_TRUE(image && cut->Contains(image));
    ExpectNear(image->GetMathPoint(), cuts[i], 1e-9);
  }
  // The vertex off the wire has no image, and when it is the only cutter there is no result at
  // all.
  EXPECT_FALSE(operation->GetCorrespondingCell(cutters[4]));
  EXPECT_FALSE(Run(ZorCreateTopDisconnectWire(Factory, nullptr, wire, MakeVertex({5, 5, 0}))));

  // Wires with a common edge keep it in common.
  ZorListPtrZorCell side(wire->GetCells<ZorEdge>()[3]);
  // The second domain is built on an edge that the first one owns. The count stays at 7 only if
  // both domains get the same pieces; separate pieces would raise it.
  wire->AddDomain(ZorTopBuilder(Factory).CreateBody(side)->GetDomain(1));
  EXPECT_EQ(Run(ZorCreateTopDisconnectWire(Factory, nullptr, wire, vertices))->GetCells(1).Size(), 7);
}
