/*
 * Checks the bookkeeping round the parting of a fillet operation: which vertices lie on a cut,
 * which edges lead away from it and which contacts have cells. Questions about vertices make sense
 * only between ComputeVerticesOnParting and Clean. The remaining tests cover the wrapper that
 * hands a parting over to its caller, the lengths derived from the size of a body, and a radius
 * manager that has no data.
 */
#include "../AutoBase/RecognitionFixture.h"
#include "AutoFillet/ZorAutoFilletParting.h"
#include "AutoFillet/ZorAutoFilletRadiusBounds.h"
#include "ZorAutoFilletRadiusManager.h"
#include "ZorTopAutoFilletParting.h"

namespace {

class Parting : public Recognition {
 protected:
  ZorBody* MakeBody(const gp_Pnt& iHigh) { return ZorCreateBodyFromShape(Factory.get(), MakeBox({0, 0, 0}, iHigh)); }
  // Creating the body and creating its cells are two steps; the tests need both, as they ask for
  // its faces and edges.
  ZorPersistentBody* MakePersistent(ZorBody* iBody) {
    ZorPersistentBody* const body = Cells.CreatePersistentBody(&Context, iBody);
    body->CreateCellsFromZorBody(&Context);
    return body;
  }
};

// Round one face of a box: at each of its corners one edge leads away.
TEST_F(Parting, KnowsTheEdgesThatLeaveItsCut) {
  ZorAutoFilletParting parting(MakeBody({1, 1, 1}));
  ASSERT_NE(parting.GetPersistentBody(&Context, &Cells), nullptr);
  ZorBody* const box = MakeBody({10, 20, 30});
  ZorPersistentBody* const kept = MakePersistent(box);
  const ZorFace* const face = box->GetCells<ZorFace>()[1];
  ZorListPtrZorEdge cut;
  // The argument of GetBoundary is a dimension: 1 gives the edges of the face, which makes the
  // cast valid, and 0 further down gives its vertices.
  for (ZorCell* const edge : face->GetBoundary(1)) cut.Append(static_cast<ZorEdge*>(edge));
  parting.ComputeVerticesOnParting(&Context, &Oracle, kept, cut);

  for (ZorVertex* const vertex : box->GetCells<ZorVertex>()) {
    const bool isOnCut = face->GetBoundary(0).Locate(vertex) > 0;
    EXPECT_EQ(parting.IsVertexOnParting(&Context, &Oracle, vertex), isOnCut);
    ZorListPtrZorPersistentEdge edges;
    parting.GetEdgesOfVertexOnParting(kept->AddZorVertex(&Context, vertex), edges);
    // Three edges meet at each corner of a box. On the cut two of them belong to it and one is
    // left; the four vertices off the cut must give an empty list.
    ASSERT_EQ(edges.Size(), isOnCut ? 1 : 0);
    for (const ZorPersistentEdge* const edge : edges) EXPECT_EQ(cut.Locate(edge->GetEdgeRepresentation(&Context)), 0);
  }
  parting.Clean();
  // This vertex was on the cut before, so the answer shows that Clean has forgotten it.
  EXPECT_FALSE(parting.IsVertexOnParting(&Context, &Oracle, cut[1]->GetStartVertex()));
  EXPECT_NE(parting.GetPersistentBody(&Context, &Cells), nullptr);  // the next run can begin
}

TEST_F(Parting, ListsContactsThatHaveCells) {
  ZorAutoFilletParting parting(MakeBody({1, 1, 1}));
  ZorPersistentBody* const body = MakePersistent(MakeBody({2, 2, 2}));
  ZorListPtrZorPersistentFace faces;
  body->GetAllFaces(faces);
  parting.CreatePartingContact(&Oracle);  // nothing touches there
  ZorAutoBasePartingContact* const contact = parting.CreatePartingContact(&Oracle);
  contact->SetContactCells(faces, body);

  ZorListPtrZorPersistentCell cells;
  ZorListPtrZorPersistentBody bodies;
  parting.GetContactCellsAndBodies(cells, bodies);
  // All six faces come from the second contact. Their body is listed once, not once for each face,
  // and the empty contact adds nothing.
  EXPECT_EQ(cells.Size(), 6);
  ASSERT_EQ(bodies.Size(), 1);
  EXPECT_EQ(bodies[1], body);
  EXPECT_EQ(parting.FindContactOfCell(faces[3]), contact);
}

// Two operators may get one each, and delete it.
TEST_F(Parting, LeavesItsWrapperOnce) {
  const std::unique_ptr<ZorTopAutoFilletParting> wrapper(ZorCreateTopAutoFilletCrossParting(MakeBody({1, 1, 1})));
  ZorTopAutoFilletParting copy(*wrapper), assigned;
  assigned = copy;
  // Stealing passes ownership to the caller and leaves the wrapper empty, so a second call returns
  // null. Both copies were made before that and still have a parting to give.
  const std::unique_ptr<ZorAutoFilletParting> parting(wrapper->StealAutoFilletPartingImpl());
  EXPECT_NE(parting, nullptr);
  EXPECT_EQ(wrapper->StealAutoFilletPartingImpl(), nullptr);
  for (ZorTopAutoFilletParting* const other : {&copy, &assigned}) {
    const std::unique_ptr<ZorAutoFilletParting> own(other->StealAutoFilletPartingImpl());
    ASSERT_NE(own, nullptr);
    EXPECT_NE(own, parting);
    // Each copy owns a parting of its own, but all of them refer to the same body.
    EXPECT_EQ(own->GetPartingBody(), parting->GetPartingBody());
  }
}

TEST_F(Parting, LengthsFollowTheSizeOfABody) {
  const ZorAutoFilletRadiusBounds bounds(&Oracle);
  EXPECT_NEAR(bounds.GetBodyLength(MakeBody({10, 20, 30})), std::cbrt(6000 / 2e6), 1e-4);
  ZorMathBox flat;
  flat.AddInside({0, 0, 0});
  flat.AddInside({1000, 0, 2000});
  // A flat box has no volume, so the measure falls back on its area instead of becoming zero.
  EXPECT_DOUBLE_EQ(bounds.GetBoxLength(flat), 1);  // the root of 1000 times 2000 over two millions
  EXPECT_DOUBLE_EQ(bounds.GetLengthTwoThirds(3.0), 2);
}

TEST(RadiusManager, HasNothingToReadItself) {
  ZorAutoFilletRadiusManager manager;
  EXPECT_EQ(manager.ReadRadiusData(), E_FAIL);
  ZorAutoFilletRadiusData radius;
  // The list goes in with one entry and must come back empty: the manager replaces what it is
  // given and doesn't append.
  ZorListPtrZorAutoFilletRadiusData radii(&radius);
  manager.GetFilletRadiusData(radii);
  EXPECT_EQ(radii.Size(), 0);
}

}  // namespace
