/*
 * Tests edits made to cells while bodies go on using them: splitting an edge, merging vertices,
 * binding a vertex into a face, moving a point. The tests build cells through the fixture's
 * factory and builder, apply the edit, then ask the bodies what they hold now. Bodies share cells,
 * so one edit has to show in the loops of both faces at an edge, and in a wire that uses the same
 * edge.
 */
#include "topology/ZorInPlace.h"

#include <gtest/gtest.h>

#include "support/Bodies.h"
#include "support/Solids.h"

namespace {

class LivingCells : public testing::Test {
 protected:
  // In every loop the edges go on from each other.
  static void ExpectClosedLoops(const ZorBody* iBody) {
    for (const ZorFace* face : iBody->GetCells<ZorFace>())
      for (const ZorDomain* loop : face->GetOwnDomains()) {
        EXPECT_TRUE(loop->IsClosed());
        // With which = 1 this is the vertex where the walk leaves the cell, with -1 the one where
        // it enters. An edge held with sense -1 is left at its start vertex and entered at its end
        // vertex.
        const auto end = [&](int place, short which) {
          short sense = 1;
          const auto* edge = static_cast<const ZorEdge*>(loop->GetCell(place, &sense));
          return sense == which ? edge->GetEndVertex() : edge->GetStartVertex();
        };
        const int count = loop->GetNumberOfCells();
        // Places count from 1, so the modulo wraps the last cell to the first: with four cells,
        // place 4 is compared with 4 % 4 + 1 = 1.
        for (int place = 1; place <= count; place++) EXPECT_EQ(end(place, 1), end(place % count + 1, -1));
      }
  }

  const TestFactory Factory = MakeFactory();
  ZorTopBuilder Builder{Factory.get()};
};

TEST_F(LivingCells, EdgeIsSplitWhereverItStands) {
  const int before = Factory->GetNumberOfObjects();
  ZorBody* box = MakeBox(Factory.get(), {0, 0, 0}, {10, 10, 10});
  // Taken before any split, so the loop below visits the 12 original edges and not the pieces it
  // makes.
  const ZorListPtr<ZorEdge> edges = box->GetCells<ZorEdge>();
  ZorListPtr<ZorCell> chain;
  for (const int edge : {1, 2}) chain.Append(edges[edge]);
  const short against[] = {-1, -1};
  ZorBody* wire = Builder.CreateBody(chain, against);
  const std::uint64_t mark = box->GetChangeMark();

  for (ZorEdge* edge : edges) {
    const ZorVertex *start = edge->GetStartVertex(), *end = edge->GetEndVertex();
    const ZorMathPoint place = start->GetMathPoint() + (end->GetMathPoint() - start->GetMathPoint()) * 0.25;
    const ZorSplitPieces pieces = SplitEdge(edge, Builder.CreateVertex(place));
    ASSERT_TRUE(pieces);
    EXPECT_EQ(pieces.First, edge);
    EXPECT_EQ(edge->GetStartVertex(), start);
    EXPECT_EQ(pieces.Second->GetEndVertex(), end);
    EXPECT_NEAR(edge->GetLength(), 2.5, 1e-9);
    EXPECT_NEAR(pieces.Second->GetLength(), 7.5, 1e-9);
  }
  // Each of the 12 edges became two, and each split added one vertex to the 8 corners.
  EXPECT_EQ(box->GetCells(1).Size(), 24);
  EXPECT_EQ(box->GetCells(0).Size(), 20);
  EXPECT_NE(box->GetChangeMark(), mark);
  ExpectClosedLoops(box);
  // Held against its sense, an edge is followed backwards: the far piece first.
  ASSERT_EQ(wire->GetDomain(1)->GetNumberOfCells(), 4);
  // The kept pieces stand at 2 and 4 because both edges were put into the wire with sense -1.
  EXPECT_EQ(wire->GetDomain(1)->GetCell(2), edges[1]);
  EXPECT_EQ(wire->GetDomain(1)->GetCell(4), edges[2]);

  Factory->Remove(wire, 1);
  Factory->Remove(box, 1);
  // The pieces and the new vertices must go with their bodies, or the count would stay above its
  // first value.
  EXPECT_EQ(Factory->GetNumberOfObjects(), before);
}

TEST_F(LivingCells, SplitIsRefusedOffTheEdge) {
  ZorVertex *from = Builder.CreateVertex(ZorMathPoint(0, 0, 0)), *to = Builder.CreateVertex(ZorMathPoint(10, 0, 0));
  ZorEdge* edge = MakeEdge(Factory.get(), from, to);
  // One place is too far sideways, two lie beyond the ends and one falls on the start vertex. The
  // last split of this test shows that 0.0005 sideways is still accepted.
  for (const ZorMathPoint& place : {ZorMathPoint(5, 0.01, 0), {-1, 0, 0}, {11, 0, 0}, {0, 0, 0}})
    EXPECT_FALSE(SplitEdge(edge, Builder.CreateVertex(place))) << place.X << ", " << place.Y;
  EXPECT_FALSE(SplitEdge(edge, to));
  EXPECT_NEAR(edge->GetLength(), 10, 1e-12);
  EXPECT_TRUE(SplitEdge(edge, Builder.CreateVertex(ZorMathPoint(5, 0.0005, 0))));
}

TEST_F(LivingCells, VertexTakesAnothersPlace) {
  // Two boxes with a gap below the resolution.
  ZorBody *left = MakeBox(Factory.get(), {0, 0, 0}, {10, 10, 10}), *right = MakeBox(Factory.get(), {10.0005, 0, 0}, {20, 10, 10});
  int merged = 0;
  for (ZorVertex* kept : left->GetCells<ZorVertex>())
    for (ZorVertex* gone : right->GetCells<ZorVertex>()) {
      if (kept->GetMathPoint().DistanceTo(gone->GetMathPoint()) > 0.001) continue;
      // The three edges of the lost corner move over, so the kept vertex ends with 3 + 3 = 6.
      EXPECT_EQ(MergeVertices(kept, gone).Moved.Size(), 3);
      EXPECT_FALSE(gone->IsUsed());
      EXPECT_TRUE(right->Contains(kept));
      EXPECT_EQ(kept->GetEdges().size(), 6u);
      merged++;
    }
  EXPECT_EQ(merged, 4);
  EXPECT_EQ(right->GetCells(0).Size(), 8);
  ExpectClosedLoops(right);

  const ZorListPtr<ZorVertex> corners = left->GetCells<ZorVertex>();
  const ZorEdge* between = corners[1]->GetEdges()[0];
  // Merging both ends of one edge leaves it with a single vertex, so it is reported as closed.
  const ZorMergedVertices closed = MergeVertices(between->GetStartVertex(), between->GetEndVertex());
  EXPECT_EQ(closed.Closed.Size(), 1);
  EXPECT_EQ(closed.Closed[1], between);
}

TEST_F(LivingCells, VertexIsBoundInsideAFaceUntilItComesToTheBorder) {
  ZorBody* box = MakeBox(Factory.get(), {0, 0, 0}, {10, 10, 10});
  auto* face = box->GetCells<ZorFace>()[5];  // z = 0
  ZorVertex* vertex = Builder.CreateVertex(ZorMathPoint(5, 0, 0));
  EXPECT_TRUE(BindVertex(face, vertex));
  EXPECT_TRUE(box->Contains(vertex));
  EXPECT_EQ(vertex->GetBounded(box)[1].Cell, face);
  // Only the edge through (5, 0, 0) can be split there. The other three refuse, which is why the
  // result isn't checked.
  for (ZorCell* edge : face->GetBoundary(1)) SplitEdge(static_cast<ZorEdge*>(edge), vertex);
  EXPECT_EQ(face->GetInnerVertices().size(), 0u);
  EXPECT_EQ(vertex->GetBounded(box).Size(), 4);  // two edges between two faces
  EXPECT_FALSE(BindVertex(face, vertex));
}

// A point may move under living cells; whoever moves it says so.
TEST_F(LivingCells, BoxesFollowAPointThatMoved) {
  ZorBody* box = MakeBox(Factory.get(), {0, 0, 0}, {10, 10, 10});
  // Asking before the move matters: a box remembered from this call would be out of date
  // afterwards.
  EXPECT_EQ(box->GetBoundingBox().GetLow(), ZorMathPoint(0, 0, 0));
  box->GetCells<ZorVertex>()[1]->GetPoint()->Set(ZorMathPoint(-2, 0, 0));
  for (const ZorDomain* shell : box->GetDomains(2, 2)) TouchCells(shell);
  EXPECT_EQ(box->GetBoundingBox().GetLow(), ZorMathPoint(-2, 0, 0));
}

}  // namespace
