/*
 * Checks operations that change bodies where they stand: splitting a cell by a vertex, merging two
 * vertices, putting an edge on a merged curve and clearing out leftovers. The fixture's Split runs
 * one vertex split and hands back its status, where the tests expect 0 for a cut and 1 for a
 * vertex that misses the cell. As the bodies themselves change, the tests keep pointers, tangents
 * or tags from before an operation and look at the same objects afterwards.
 */
#include <BRepBuilderAPI_MakeFace.hxx>
#include <BRepPrimAPI_MakeBox.hxx>
#include <gp_Pln.hxx>

#include "cut/ZorTopologicalOperator.h"
#include "support/Operators.h"

namespace {

class InPlace : public Operators {
 protected:
  short Split(ZorBody* ioBody, ZorCell* ioCell, ZorVertex* iVertex) const {
    // Neither of the two statuses that the tests expect, so a call that leaves it untouched fails
    // them.
    short status = -1;
    ZorTopologicalOperator(Factory, nullptr).SplitVertex(ioBody, ioCell, iVertex, iVertex->GetPoint(), status);
    return status;
  }
};

TEST_F(InPlace, VertexSplitsTheEdgeInEveryBody) {
  ZorBody* solid = ZorCreateBodyFromShape(Factory, BRepPrimAPI_MakeBox(10, 10, 10).Shape());
  ZorBody* other = Factory->CreateBody();
  // The second body takes over the solid's own domain, so a split asked for on the solid alone has
  // to show up here too.
  other->AddDomain(solid->GetDomain(1));
  auto* edge = CellOf<ZorEdge>(solid);
  const ZorMathPoint start = edge->GetStartVertex()->GetMathPoint(), end = edge->GetEndVertex()->GetMathPoint();
  const ZorListPtr<ZorFace> faces = solid->GetCells<ZorFace>();
  // At 0.3 of an edge of 10 mm, which gives the pieces of 3 and 7 mm below.
  auto* vertex = CellOf<ZorVertex>(MakeVertex(start + (end - start) * 0.3));

  EXPECT_EQ(Split(solid, edge, CellOf<ZorVertex>(MakeVertex(start + (end - start) * 1.2))), 1);  // beyond the edge
  EXPECT_EQ(solid->GetCells<ZorEdge>().Size(), 12);

  EXPECT_EQ(Split(solid, edge, vertex), 0);
  for (const ZorBody* body : {solid, other}) {
    // A box has 12 edges and 8 vertices; the cut adds one of each.
    EXPECT_EQ(body->GetCells<ZorEdge>().Size(), 13);
    EXPECT_EQ(body->GetCells<ZorVertex>().Size(), 9);
    const ZorListVal<ZorCellUse> around = vertex->GetBounded(body);  // two edges, then the two faces between which they run
    ASSERT_EQ(around.Size(), 4);
    // Entries count from 1, and the casts hold only because the two edges come first. The lengths
    // are sorted since either piece may lead.
    std::vector<double> lengths{static_cast<ZorEdge*>(around[1].Cell)->GetLength(),
                                static_cast<ZorEdge*>(around[2].Cell)->GetLength()};
    std::sort(lengths.begin(), lengths.end());
    EXPECT_NEAR(lengths[0], 3, 1e-9);
    EXPECT_NEAR(lengths[1], 7, 1e-9);
  }
  const ZorListPtr<ZorFace> after = solid->GetCells<ZorFace>();
  // Compares pointers and their order: the faces stay the same objects, and only their borders
  // gain a vertex.
  EXPECT_TRUE(std::equal(faces.begin(), faces.end(), after.begin(), after.end()));
  for (const ZorFace* face : after) EXPECT_NEAR(face->GetArea(), 100, 1e-6);
}

TEST_F(InPlace, VertexIsBoundInsideAFace) {
  ZorBody* solid = ZorCreateBodyFromShape(Factory, BRepPrimAPI_MakeBox(10, 10, 10).Shape());
  auto* face = CellOf<ZorFace>(solid);
  auto* inside = CellOf<ZorVertex>(MakeVertex(face->GetSurface()->EvalPoint(face->GetInsideParam())));
  // The middle of the box is 5 mm away from its faces, so this vertex can't lie on one.
  EXPECT_EQ(Split(solid, face, CellOf<ZorVertex>(MakeVertex({5, 5, 5}))), 1);
  EXPECT_EQ(Split(solid, face, inside), 0);
  EXPECT_TRUE(solid->Contains(inside));
  const ZorListVal<ZorCellUse> around = inside->GetBounded(solid);
  ASSERT_EQ(around.Size(), 1);
  EXPECT_EQ(around[1].Cell, face);
}

TEST_F(InPlace, MergedVertexJoinsTwoWires) {
  ZorBody *first = MakePolyline({{0, 0, 0}, {10, 0, 0}}), *second = MakePolyline({{10, 0, 0}, {10, 10, 0}});
  ZorVertex *kept = CellOf<ZorEdge>(first)->GetEndVertex(), *gone = CellOf<ZorEdge>(second)->GetStartVertex();
  // The first argument survives. The second wire's edge has to start at it afterwards, which
  // leaves one vertex with two edges.
  ZorTopologicalOperator(Factory, nullptr).MergeVertices(kept, gone);
  EXPECT_EQ(CellOf<ZorEdge>(second)->GetStartVertex(), kept);
  EXPECT_EQ(kept->GetEdges().size(), 2u);
}

// Two plates side by side, a bit apart; the edge of one comes to lie on the other's surface too.
TEST_F(InPlace, EdgesOfTwoPlatesShareAnEdgeCurve) {
  const double gap = 5e-3;
  ZorBody* far = ZorCreateBodyFromShape(Factory, BRepBuilderAPI_MakeFace(gp_Pln(), 0, 10, 20, 30).Shape());
  ZorBody* other =
      ZorCreateBodyFromShape(Factory, BRepBuilderAPI_MakeFace(gp_Pln(gp_Pnt(0, 0, gap), gp::DZ()), 0, 10, -10, 0).Shape());
  // Finds the edge along x whose two ends lie exactly at this y. The plain comparison works
  // because the plates are built from whole numbers; null means there is no such edge.
  const auto edgeAt = [](const ZorBody* body, double y) {
    for (ZorEdge* edge : body->GetCells<ZorEdge>())
      if (edge->GetStartVertex()->GetMathPoint().Y == y && edge->GetEndVertex()->GetMathPoint().Y == y) return edge;
    return static_cast<ZorEdge*>(nullptr);
  };
  ZorTopologicalOperator operation(Factory, nullptr);
  // These edges are 20 mm apart, far beyond the tolerance of 0.01, so there is no curve to share.
  EXPECT_EQ(operation.ComputeMerge(edgeAt(far, 20), edgeAt(other, 0), 1e-2, 0), nullptr);

  for (const double direction : {1, -1})  // of the plate's axes: its edges run the other way
    for (const int isReversed : {0, 1}) {
      // With -1 both axes of the plane turn round. The ranges then go from -10 to 0, so the plate
      // still covers 0 to 10 in x and y.
      const gp_Ax3 frame(gp::Origin(), gp::DZ(), gp_Dir(direction, 0, 0));
      ZorBody* plate = ZorCreateBodyFromShape(
          Factory, BRepBuilderAPI_MakeFace(gp_Pln(frame), std::min(0., 10 * direction), std::max(0., 10 * direction),
                                           std::min(0., 10 * direction), std::max(0., 10 * direction))
                       .Shape());
      ZorEdge *const edge = edgeAt(plate, 0), *const beside = edgeAt(other, 0);
      // The tolerance decides: 0.0025 is less than the gap of 0.005 and gives nothing, 0.01 covers
      // it.
      EXPECT_EQ(operation.ComputeMerge(edge, beside, gap / 2, isReversed), nullptr);
      ZorEdgeCurve* const merged = operation.ComputeMerge(edge, beside, 1e-2, isReversed);
      ASSERT_NE(merged, nullptr);
      // Has to be taken before the edge gets its new curve. The product with the later tangent is
      // 1 only if the edge still runs the same way, which the orientation of -1 ensures for a
      // reversed curve.
      const ZorMathVector tangent = edge->GetTangent(edge->GetStartParam());
      edge->SetEdgeCurve(merged, isReversed ? -1 : 1);
      EXPECT_NEAR(edge->GetTangent(edge->GetStartParam()) * tangent, 1, 1e-12);
      EXPECT_NEAR(edge->GetLength(), 10, 1e-9);
      EXPECT_NEAR(CellOf<ZorFace>(plate)->GetArea(), 100, 1e-6);
      const ZorSurface* const surface = CellOf<ZorFace>(other)->GetSurface();
      const ZorPCurve* const onOther = merged->GetPCurve(surface);
      ASSERT_NE(onOther, nullptr);
      // Goes from the edge's parameter to that of the curve on the other plate's surface, and from
      // there to a point in space. It lies straight above the edge's start, so the distance is the
      // gap itself.
      const ZorMathPoint place = surface->EvalPoint(onOther->EvalSurParam(merged->Convert(edge->GetStartParam(), onOther)));
      EXPECT_NEAR(place.DistanceTo(edge->GetStartVertex()->GetMathPoint()), gap, 1e-9);
    }
}

TEST_F(InPlace, CleaningSparesBodiesAndWhatIsOlder) {
  ZorLine* older = MakeLine({0, 0, 0}, {10, 0, 0});
  // The order of creation matters here: the marker's tag parts the line made before it from the
  // wire, the curve and the point made after it.
  ZorBody* marker = Factory->CreateBody();
  ZorBody* result = MakePolyline({{0, 0, 0}, {0, 10, 0}});
  ZorGeoFactoryProtected::GetFactoryProtectedInterface(Factory)->CreateSimCurve(older);  // left over, and uses the older line
  Factory->CreatePoint({1, 2, 3});
  // Read before the cleaning, so that the lookup doesn't depend on the line still being there.
  const auto olderTag = static_cast<long>(older->GetPersistentTag());
  ZorTopologicalOperator::CleanNewerUnused(marker);
  EXPECT_EQ(Factory->FindObject(olderTag), older);
  EXPECT_NEAR(CellOf<ZorEdge>(result)->GetLength(), 10, 1e-9);
  const int count = Factory->GetNumberOfObjects();
  // A second run has to find nothing more to remove.
  ZorTopologicalOperator::CleanNewerUnused(marker);
  EXPECT_EQ(Factory->GetNumberOfObjects(), count);
  // Tags without an object are skipped. What is left after the marker must be in use or be the
  // wire's body, which nothing else uses.
  for (std::uint32_t tag = marker->GetPersistentTag() + 1; tag < marker->GetPersistentTag() + 100; tag++)
    if (const ZorIQelObject* object = Factory->FindObject(tag)) {
      EXPECT_TRUE(object->IsUsed() || object == result);
    }
}

}  // namespace
