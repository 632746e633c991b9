/*
 * Checks the curves and points where two bodies meet, and the borders that one body draws on
 * another. The fixture makes squares and skins as operands, and Cross intersects two of them while
 * recording the origins in a journal. The tests compare lengths, areas and numbers of cells with
 * values worked out by hand, or compare two ways to the same cut. A null result stands for bodies
 * that don't meet.
 */
#include "build/ZorTopSkin.h"
#include "cut/ZorHybIntersect.h"
#include "cut/ZorHybSplit.h"
#include "cut/ZorTopCompatible.h"
#include "support/JournalCheck.h"
#include "support/MachinedParts.h"
#include "support/Operators.h"
#include "support/Solids.h"
#include "topology/ZorDirectedEdge.h"
#include "topology/ZorDynMassProperties3D.h"
#include "topology/ZorTopTools.h"

namespace {

class Intersect : public Operators {
 protected:
  // The limits lie iHalf to both sides of the centre, so the square's sides are twice as long.
  ZorBody* MakeSquare(const ZorMathPoint& iCentre, const ZorMathVector& iNormal, double iHalf) const {
    const ZorSurLimits limits({-iHalf, -iHalf}, {iHalf, iHalf});
    return Run(ZorCreateTopSkin(Factory, nullptr, Factory->CreatePlane(ZorMathPlane(iCentre, iNormal)), &limits));
  }
  ZorBody* SkinOf(const TopoDS_Shape& iShape) const {
    ZorBody* const skin = Factory->CreateBody();
    // Takes over just the first domain of dimension 2, so that the operand is a skin and not a
    // solid.
    skin->AddDomain(ZorCreateBodyFromShape(Factory, iShape)->GetDomains(2, 2)[1]);
    return skin;
  }
  ZorBody* Cross(ZorBody* iFirst, ZorBody* iSecond) {
    // Each call starts a new journal, so origins must be looked up before the next call.
    Journal = MakeJournal();
    ZorTopData data(nullptr, Journal);
    return Run(ZorCreateTopIntersect(Factory, &data, iFirst, iSecond));
  }
  static double LengthOf(const ZorBody* iBody) { return ZorDynMassProperties3D(iBody).GetLength(); }
  static double AreaOf(const ZorBody* iBody) { return iBody ? ZorDynMassProperties3D(iBody).GetArea() : 0; }
  ZorHandle<ZorQelJournalList> Journal;
};

}  // namespace

// A plane through a box, and a tube through the ends of a thicker one.
TEST_F(Intersect, SkinsMeetInClosedWires) {
  ZorBody* const box = ZorCreateBodyFromShape(Factory, MakeBox({0, 0, 0}, {10, 20, 30}));
  ZorBody* const level = Cross(box, MakeSquare({0, 0, 7}, {0, 0, 1}, 50));
  ASSERT_TRUE(level);
  EXPECT_EQ(level->GetNumberOfDomains(), 1);
  // The section at height 7 is a rectangle of 10 x 20, with a border of 2 * (10 + 20).
  EXPECT_NEAR(LengthOf(level), 60, 1e-6);
  for (const ZorDirectedEdge& edge : ZorGetDirectedEdges(level->GetDomain(1))) {
    // The side that the plane's normal points to lies left, seen with the normal that points into the box.
    const ZorMathPoint start = edge.GetFirstVertex()->GetMathPoint(), end = edge.GetLastVertex()->GetMathPoint();
    const ZorMathVector inwards = ZorMathPoint(5, 10, 7) - (start + (end - start) * 0.5);
    // For the side at x = 0 the inward vector is (5, 0, 0), and the product has a positive z only
    // if the edge runs towards +y. The whole wire therefore goes clockwise seen from above.
    EXPECT_GT((inwards ^ (end - start)).Z, 0);
    ZorQelJournal::Objects origins;
    Journal->FindFirsts(edge.Edge, origins);
    EXPECT_EQ(origins.Size(), 2);
    ASSERT_EQ(edge.Edge->GetSupports(box).Size(), 1);
    // The plane meets the box between its horizontal edges, so the section's edges lie within
    // faces.
    EXPECT_EQ(edge.Edge->GetSupports(box)[1].Cell->GetDimension(), 2);
  }

  // The thin tube runs from -20 to 20 and pierces the thick one's flat ends at heights 0 and 5,
  // which gives two circles of radius 3.
  const ZorBody* const holes = Cross(SkinOf(MakeCylinder({0, 0, -20}, 3, 40)), SkinOf(MakeCylinder({0, 0, 0}, 8, 5)));
  ASSERT_TRUE(holes);
  EXPECT_EQ(holes->GetNumberOfDomains(), 2);
  for (const ZorDomain* hole : holes->GetDomains(1, 1)) EXPECT_TRUE(hole->IsClosed());
  EXPECT_NEAR(LengthOf(holes), 2 * Zor2PI * 3, 1e-4);
  // The box ends at height 30, so the plane at 31 misses it.
  EXPECT_EQ(Cross(box, MakeSquare({0, 0, 31}, {0, 0, 1}, 50)), nullptr);
}

// Cutting a skin by its section with another one keeps what cutting it by that one does.
TEST_F(Intersect, SectionsCutLikeTheSkin) {
  for (unsigned seed = 1; seed <= 8; seed++) {
    SCOPED_TRACE(seed);
    ZorBody* const skin = SkinOf(MakeMachinedPart(seed));
    const ZorMathPoint low = skin->GetBoundingBox().GetLow(), high = skin->GetBoundingBox().GetHigh();
    // Slanted, through a point at 37 percent of the bounding box's diagonal, and with a half side
    // of twice that diagonal, so that it reaches beyond the part on all sides.
    ZorBody* const plane = MakeSquare(low + (high - low) * 0.37, {1, 0.4, 0.2}, 2 * (high - low).Norm());
    ZorBody* const wire = Cross(skin, plane);
    ASSERT_TRUE(wire);
    for (const ZorDomain* loop : wire->GetDomains(1, 1)) EXPECT_TRUE(loop->IsClosed());
    double whole = 0;
    // The two modes keep opposite sides, so their areas add up to the whole skin.
    for (const int mode : {1, 4}) {
      const double area = AreaOf(Run(ZorCreateTopSplitShell(Factory, nullptr, skin, plane, mode)));
      EXPECT_NEAR(AreaOf(Run(ZorCreateTopSplitShell(Factory, nullptr, skin, wire, mode))), area, 1e-4 * area);
      whole += area;
    }
    EXPECT_NEAR(whole, AreaOf(skin), 1e-4 * whole);
  }
}

// Two crossings, one of them through a skin, and a stretch of 4 mm in common.
TEST_F(Intersect, WiresMeetInVerticesAndWires) {
  ZorBody* const straight = MakePolyline({{0, 0, 0}, {20, 0, 0}});
  // Crosses the straight wire at x = 5 and then runs along it from 10 to 14: one vertex and one
  // wire of 4 mm.
  ZorBody* const zigzag = MakePolyline({{5, -5, 0}, {5, 5, 0}, {10, 5, 0}, {10, 0, 0}, {14, 0, 0}, {14, -5, 0}});
  const ZorBody* const common = Cross(straight, zigzag);
  ASSERT_TRUE(common);
  EXPECT_EQ(common->GetDomains(0, 0).Size(), 1);
  EXPECT_EQ(common->GetDomains(1, 1).Size(), 1);
  EXPECT_NEAR(LengthOf(common), 4, 1e-6);
  ZorVertex* const crossing = static_cast<ZorVertex*>(common->GetDomains(0, 0)[1]->GetCell(1));
  ExpectNear(crossing->GetMathPoint(), {5, 0, 0}, 1e-6);
  for (ZorBody* wire : {straight, zigzag}) {
    const ZorEdge* const edge = CellOf<ZorEdge>(wire);
    EXPECT_EQ(crossing->GetSupports(wire)[1].Cell, edge);
    // The crossing knows its place on the curves of both wires; evaluating each at its own
    // parameter must lead back to the same point.
    const auto* const point = dynamic_cast<ZorPointOnCurve*>(crossing->GetPoint()->GetPointOn(edge->GetEdgeCurve()));
    ASSERT_TRUE(point);
    ExpectNear(edge->GetEdgeCurve()->Eval(point->GetParam()).Point, {5, 0, 0}, 1e-6);
  }
  const ZorBody* const pierced = Cross(MakeSquare({3, 0, 0}, {1, 0, 0}, 5), straight);
  ASSERT_TRUE(pierced);
  EXPECT_EQ(pierced->GetNumberOfDomains(), 1);
  ExpectNear(CellOf<ZorVertex>(pierced)->GetMathPoint(), {3, 0, 0}, 1e-6);
}

// Two squares that overlap in a quarter, and a line on one of them.
TEST_F(Intersect, DrawsBordersOnASkin) {
  ZorBody* const skin = MakeSquare({0, 0, 0}, {0, 0, 1}, 10);
  const struct {
    ZorBody* Other;
    int Faces, Merges;
  } cases[] = {{MakeSquare({10, 10, 0}, {0, 0, 1}, 10), 2, 1},
               {MakeSquare({0, 0, 0}, {0, 0, 1}, 10), 1, 1},
               {MakeSquare({0, 0, 5}, {0, 0, 1}, 10), 1, 0},
               {MakePolyline({{2, -10, 0}, {2, 10, 0}}), 2, 0}};
  for (const auto& test : cases) {
    SCOPED_TRACE(&test - cases);
    const std::unique_ptr<ZorTopCompatible> compatible(ZorCreateCompatibleForQel(Factory, nullptr, skin, test.Other));
    compatible->Run();
    ASSERT_EQ(compatible->GetNumberOfResults(), 1);
    const auto journal = MakeJournal();
    const ZorBody* const drawn = compatible->GetResult(journal);
    EXPECT_EQ(drawn->GetCells(2).Size(), test.Faces);
    // Drawing borders only divides the square of 20 x 20, whatever the other body is.
    EXPECT_NEAR(AreaOf(drawn), 400, 1e-6);
    int merges = 0;
    for (ZorQelJournal* entry = journal->Next(nullptr); entry; entry = journal->Next(entry)) {
      const auto* const item = entry->CastToReportItem();
      // Merged edges and vertices are in the journal as well; only entries that start from a face
      // count. Entries without first objects give null here and are skipped.
      const bool isFace = dynamic_cast<ZorFace*>(item->GetFirstObjs().GetOrNull(1)) != nullptr;
      if (item->GetType() != ZorQelJournal::Merge || !isFace) continue;
      merges++;
      // One face from either body.
      EXPECT_EQ(item->GetFirstObjs().Size(), 2);
    }
    EXPECT_EQ(merges, test.Merges);
  }
}
