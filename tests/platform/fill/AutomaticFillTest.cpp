/*
 * Closes rings of edges with a face, with or without the faces beyond as supports, and checks its
 * shape, its deviations and its entries in the journal. The tests fill the two lists of the
 * fixture and hand them to a new operator, which has to run before its result and deviations are
 * read. Continuity is set per boundary, before the run. Rings that are open or cross themselves
 * end in an error.
 */
#include "fill/ZorTopologicalAutomaticFill.h"

#include <BRepFilletAPI_MakeFillet.hxx>
#include <TopExp.hxx>
#include <TopExp_Explorer.hxx>
#include <TopTools_IndexedDataMapOfShapeListOfShape.hxx>
#include <TopoDS.hxx>

#include "support/Bodies.h"
#include "support/JournalCheck.h"
#include "support/Operators.h"
#include "support/Solids.h"
#include "topology/ZorTopTools.h"

namespace {

// The lists start empty for each test, as the fixture is made anew for it.
class AutomaticFill : public Operators {
 protected:
  // Edges of a box from (0, 0, 0) to (30, 20, 10) around its upper face, each in a body of its own, with the wall beyond.
  void AddRim(int iSides) {
    const ZorMathPoint corners[] = {{0, 0, 10}, {30, 0, 10}, {30, 20, 10}, {0, 20, 10}};
    // The remainder leads the fourth side back to the first corner. With three sides the chain
    // stays open.
    for (int i = 0; i < iSides; i++) Boundaries.Append(MakePolyline({corners[i], corners[(i + 1) % 4]}));
  }
  ZorListPtr<ZorBody> Boundaries, Supports;
  ZorTopData Data{ZorHandle<ZorSoftwareConfiguration>::Adopt(new ZorSoftwareConfiguration)};
};

TEST_F(AutomaticFill, FlatRing) {
  AddRim(4);
  const auto journal = MakeJournal();
  Data.SetJournal(journal);
  const std::unique_ptr<ZorTopologicalAutomaticFill> fill(
      ZorCreateTopologicalAutomaticFill(Factory, &Data, Boundaries, Supports, 1));
  EXPECT_EQ(fill->Run(), 0);
  ZorBody* const result = fill->GetResult();
  EXPECT_NEAR(AreaOf(ZorGetShapeOfBody(result)), 600, 1e-9);
  EXPECT_LT(fill->GetDeviation(), 1e-9);

  // Each edge of the face comes from the one edge that it lies on, the face from all, each corner from the two ends there.
  const ZorFace* const face = CellOf<ZorFace>(result);
  for (ZorBody* boundary : Boundaries) {
    ZorQelJournal::Objects made;
    journal->FindLasts(CellOf<ZorEdge>(boundary), made);
    // One is the edge of the new face, the other the face itself.
    EXPECT_EQ(made.Size(), 2);
  }
  ZorQelJournal::Objects origins;
  journal->FindFirsts(const_cast<ZorFace*>(face), origins);
  EXPECT_EQ(origins.Size(), 4);
  for (ZorVertex* corner : result->GetCells<ZorVertex>()) {
    journal->FindFirsts(corner, origins);
    // The sides are bodies of their own, so two separate vertices lie at a corner and both are its
    // origins.
    EXPECT_EQ(origins.Size(), 2);
    for (const ZorGeometry* end : origins)
      EXPECT_LT((static_cast<const ZorVertex*>(end)->GetMathPoint() - corner->GetMathPoint()).Norm(), 1e-9);
  }
}

// The corner face of a rounded box is taken out and closed again from the edges and faces around it.
TEST_F(AutomaticFill, ContinuesTheFacesAroundACorner) {
  const TopoDS_Shape box = MakeBox({0, 0, 0}, {20, 20, 20});
  TopTools_IndexedDataMapOfShapeListOfShape edges;
  TopExp::MapShapesAndAncestors(box, TopAbs_VERTEX, TopAbs_EDGE, edges);
  BRepFilletAPI_MakeFillet rounding(box);
  // One edge gets radius 3, the other two get 2, so that the corner is no piece of a ball.
  for (const TopoDS_Shape& edge : edges(1)) rounding.Add(2 + edges(1).First().IsSame(edge), TopoDS::Edge(edge));
  ZorBody* const solid = ZorCreateBodyFromShape(Factory, rounding.Shape());
  const auto faces = solid->GetCells<ZorFace>();
  // The patch in the corner is the smallest face of the rounded box.
  ZorFace* const corner = *std::ranges::min_element(faces, {}, [](const ZorFace* face) { return face->GetArea(); });

  for (ZorCell* edge : corner->GetBoundary(1)) {
    Boundaries.Append(ZorTopBuilder(Factory).CreateBody(edge));
    // An edge of the solid has the corner on one side and one more face on the other, so supports
    // come in the same order as boundaries, one for one.
    for (const ZorCellUse& use : edge->GetBounded(solid))
      if (use.Cell != corner) {
        // The body of the support takes over the side that the face has in the solid, which tells
        // the fill where the outside is.
        short side = 0;
        ZorTopTools::GetShell(solid, use.Cell, &side);
        Supports.Append(ZorTopBuilder(Factory).CreateBody(use.Cell, &side));
      }
  }
  for (const int continuity : {1, 0}) {
    const std::unique_ptr<ZorTopologicalAutomaticFill> fill(
        ZorCreateTopologicalAutomaticFill(Factory, &Data, Boundaries, Supports, 3));
    // Boundaries are counted from 1.
    for (int i = 1; i <= Boundaries.Size(); i++) fill->SetContinuity(i, continuity);
    EXPECT_EQ(fill->Run(), 0);
    const TopoDS_Shape result = ZorGetShapeOfBody(fill->GetResult());
    EXPECT_LT(fill->GetDeviation(), 1e-4);
    if (continuity == 0) continue;
    EXPECT_LT(fill->GetAngularDeviation(), 0.1 * M_PI / 180);
    EXPECT_NEAR(AreaOf(result), corner->GetArea(), 0.03 * corner->GetArea());  // the engine's own face there
    const std::optional<FacePoint> inside = FindPointInside(TopoDS::Face(TopExp_Explorer(result, TopAbs_FACE).Current()));
    ASSERT_TRUE(inside);
    // Seen from the middle of the box the normal has to lead away, as the old corner's did.
    EXPECT_GT(inside->Outwards * gp_Vec(gp_Pnt(10, 10, 10), inside->Point), 0);
  }
}

TEST_F(AutomaticFill, RefusesARingThatCrossesItself) {
  // The first and the third side are the diagonals of a square and cross at (5, 5, 0).
  Boundaries.Append(MakePolyline({{0, 0, 0}, {10, 10, 0}, {10, 0, 0}, {0, 10, 0}, {0, 0, 0}}));
  EXPECT_EQ(ErrorOf([&] { Run(ZorCreateTopologicalAutomaticFill(Factory, &Data, Boundaries, Supports, 3)); }), "TopOpIntAllGeo");
}

TEST_F(AutomaticFill, RefusesAnOpenChain) {
  AddRim(3);
  EXPECT_EQ(ErrorOf([&] { Run(ZorCreateTopologicalAutomaticFill(Factory, &Data, Boundaries, Supports, 3)); }), "TopOpIntAllGeo");
  // Without boundaries there is no operator at all, rather than an error when it runs.
  EXPECT_EQ(ZorCreateTopologicalAutomaticFill(Factory, &Data, {}, {}, 3), nullptr);
}

}  // namespace
