/*
 * Builds small bodies and asks their cells about neighbours, sides, ownership, sharpness and
 * continuity. The expected values follow from plain geometry, such as the angle between two pages
 * or the corner count of a box. Other tests follow the life of cells: what goes when a body is
 * removed, what stays because another body uses it, and what becomes of links to supports. Lists
 * of cells count from 1 throughout.
 */
#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <random>

#include "engine/ZorEngineBridge.h"
#include "support/Bodies.h"
#include "support/Solids.h"
#include "topology/ZorTopTools.h"

namespace {

class Cells : public testing::Test {
 protected:
  ZorWire* MakeChain(const std::vector<ZorVertex*>& iVertices) const {
    std::vector<ZorCellUse> edges;
    for (std::size_t i = 1; i < iVertices.size(); i++)
      edges.push_back({MakeEdge(Factory.get(), iVertices[i - 1], iVertices[i]), 1, nullptr});
    return Builder.CreateWire(edges);
  }
  ZorVertex* MakeVertex(double iX, double iY) const { return Builder.CreateVertex(ZorMathPoint(iX, iY, 0)); }

  // Must stand before the builder, because members are initialised in the order of their
  // declaration and the builder takes this factory's pointer.
  const TestFactory Factory = MakeFactory();
  // Mutable because the const helpers of the fixture create cells through it.
  mutable ZorTopBuilder Builder{Factory.get()};
};

TEST_F(Cells, BoxHasItsNeighbours) {
  const ZorBody* box = MakeBox(Factory.get(), {0, 0, 0}, {10, 20, 30});
  const int counts[] = {8, 12, 6, 1};
  for (const int dimension : {0, 1, 2, 3}) EXPECT_EQ(box->GetCells(dimension).Size(), counts[dimension]);
  // Three edges and three faces meet at a corner of a box. The volume is not counted among them.
  for (const ZorVertex* vertex : box->GetCells<ZorVertex>()) EXPECT_EQ(vertex->GetBounded(box).Size(), 3 + 3);
  for (const ZorEdge* edge : box->GetCells<ZorEdge>()) {
    const ZorListVal<ZorCellUse> faces = edge->GetBounded(box);
    ASSERT_EQ(faces.Size(), 2);
    // The two faces run along their common edge in opposite directions, as in any closed shell
    // with consistent sides.
    EXPECT_EQ(faces[1].Orientation, -faces[2].Orientation);
  }
  const ZorShell* shell = ZorTopTools::GetShell(box, box->GetCells<ZorFace>()[1]);
  ASSERT_TRUE(shell);
  EXPECT_TRUE(shell->IsClosed());
  EXPECT_EQ(shell->GetOwner(box), box->GetCells<ZorVolume>()[1]);
  EXPECT_EQ(box->GetBoundingBox().GetHigh(), ZorMathPoint(10, 20, 30));

  // Matter lies where the oriented normals point.
  for (ZorFace* face : box->GetCells<ZorFace>()) {
    ZorMathDirection normal;
    const ZorSurParam inside = face->GetInsideParam();
    ASSERT_TRUE(face->GetNormal(inside, normal));
    short side = 0;
    ZorTopTools::GetShell(box, face, &side);
    // On the face at x = 10 this vector has x = -5. A normal of (1, 0, 0) then needs side -1 to
    // make the product positive, and a normal of (-1, 0, 0) needs side 1.
    const ZorMathVector toCentre = ZorMathPoint(5, 10, 15) - face->GetSurface()->EvalPoint(inside);
    EXPECT_GT(normal * toCentre * static_cast<double>(side), 0);
  }
}

TEST_F(Cells, RemovalTakesWhatNothingElseUses) {
  // Taken before anything is made, so that the last check shows whether both removals together
  // gave back all that the test created.
  const int before = Factory->GetNumberOfObjects();
  ZorBody* box = MakeBox(Factory.get(), {0, 0, 0}, {10, 10, 10});
  for (const ZorEdge* edge : box->GetCells<ZorEdge>()) EXPECT_TRUE(edge->GetStartPoint());  // made on demand, goes along

  ZorBody* other = Factory->CreateBody();
  other->AddDomain(box->GetDomains(2, 3)[2]);  // the shell, out of the solid
  const ZorListPtr<ZorFace> faces = box->GetCells<ZorFace>();
  short side = 0;
  EXPECT_EQ(ZorTopTools::GetShell(other, faces[1], &side), other->GetDomain(1));
  EXPECT_EQ(side, -1);
  EXPECT_EQ(faces[1]->GetDomains(other)[1], other->GetDomain(1));
  EXPECT_EQ(faces[1]->GetBounded(other).Size(), 0);  // the volume is not in that body
  // The shell is still a domain of the other body, so its faces must outlive the box and its
  // volume.
  Factory->Remove(box, 1);

  const ZorListPtr<ZorFace> left = other->GetCells<ZorFace>();
  // Compares pointers in order: these have to be the very same faces, not equal ones. The area
  // below shows that their geometry has stayed too.
  EXPECT_TRUE(std::equal(faces.begin(), faces.end(), left.begin(), left.end()));
  EXPECT_NEAR(left[1]->GetArea(), 100, 1e-6);
  Factory->Remove(other, 1);
  EXPECT_EQ(Factory->GetNumberOfObjects(), before);
}

// Two pages with matter between them, from the first one counter-clockwise to the second.
TEST_F(Cells, SharpnessFollowsTheAngleThroughTheMatter) {
  // An edge counts as smooth, kind 2, at 0.4 degrees from flat and as sharp, kind 1, at 0.6
  // degrees. Convexity keeps its sign within the smooth range, so 179.6 gives 1 and 180.4 gives
  // -1, and of these cases only 180 gives 0.
  const struct {
    double Degrees;
    int Kind;
    short Convexity;
  } cases[] = {{20, 1, 1},     {90, 1, 1},     {179.4, 1, 1}, {179.6, 2, 1}, {180, 2, 0},
               {180.4, 2, -1}, {180.6, 1, -1}, {270, 1, -1},  {340, 1, -1}};
  for (const auto& test : cases) {
    const ZorBody* pages = MakePages(Factory.get(), {0, test.Degrees * ZorDegreeToRadian}, {1, -1});
    const ZorListPtr<ZorFace> faces = pages->GetCells<ZorFace>();
    const ZorEdge* spine = pages->GetCells<ZorEdge>()[1];
    // Both orders of the two faces are tried, since the answer must not depend on which is named
    // first.
    for (const int first : {1, 2}) {
      ZorTopSharpness sharpness;
      TopologicalBasic::GetGlobalSharpness(nullptr, spine, faces[first], faces[3 - first], sharpness, nullptr, nullptr);
      EXPECT_EQ(sharpness.Kind, test.Kind) << test.Degrees;
      EXPECT_EQ(sharpness.Convexity, test.Convexity) << test.Degrees;
    }
  }
}

TEST_F(Cells, AllEdgesOfABoxAreConvex) {
  const ZorBody* box = MakeBox(Factory.get(), {0, 0, 0}, {1, 2, 3});
  for (const ZorEdge* edge : box->GetCells<ZorEdge>()) {
    ZorListPtr<ZorFace> faces;
    ASSERT_EQ(ZorTopTools::GetBnddFacesOnShell(edge, nullptr, box, faces, 2), 2);
    ZorTopSharpness sharpness;
    // Here the shell is passed along, while the other sharpness tests pass null in its place.
    TopologicalBasic::GetGlobalSharpness(nullptr, edge, faces[1], faces[2], sharpness, nullptr, ZorTopTools::GetShell(box, edge));
    EXPECT_EQ(sharpness.Kind, 1);
    EXPECT_EQ(sharpness.Convexity, 1);
  }
}

// The rims of a cylinder are sharp, the lines at which its round face is cut are smooth.
TEST_F(Cells, HalvesOfACylinderMeetSmoothly) {
  const ZorBody* cylinder = ZorCreateBodyFromShape(Factory.get(), MakeCylinder({0, 0, 0}, 5, 8));
  // Two rims, each cut into two arcs, make four sharp edges. The two straight lines between the
  // round faces are the smooth ones.
  int smooth = 0, sharp = 0;
  for (const ZorEdge* edge : cylinder->GetCells<ZorEdge>()) {
    ZorListPtr<ZorFace> faces;
    TopologicalBasic::GetBnddFaces(edge, cylinder, faces);
    ASSERT_EQ(faces.Size(), 2);
    ZorTopSharpness sharpness;
    TopologicalBasic::GetGlobalSharpness(nullptr, edge, faces[1], faces[2], sharpness, nullptr, nullptr);
    (sharpness.Kind == 2 ? smooth : sharp)++;
    EXPECT_EQ(sharpness.Convexity, sharpness.Kind == 1 ? 1 : 0);
  }
  EXPECT_EQ(smooth, 2);
  EXPECT_EQ(sharp, 4);
}

// Their faces fold back on each other there.
TEST_F(Cells, EdgesOfBladesAreConvexAndThoseOfSlitsConcave) {
  for (const double angle : {0.0, 0.7, 1.4, 2.1, 2.8})
    for (const bool isSlit : {false, true}) {
      SCOPED_TRACE(testing::Message() << angle << (isSlit ? " slit" : " blade"));
      const ZorBody* const solid = ZorCreateBodyFromShape(Factory.get(), MakeBlade(angle, isSlit));
      int found = 0;
      for (const ZorEdge* edge : solid->GetCells<ZorEdge>()) {
        // Picks the edge from the origin to (0, 0, 10) by the corners of its box. Any other edge
        // has a corner of its box further off than 0.01 and is skipped.
        if (edge->GetBoundingBox().GetLow().DistanceTo({0, 0, 0}) > 0.01 ||
            edge->GetBoundingBox().GetHigh().DistanceTo({0, 0, 10}) > 0.01)
          continue;
        found++;
        const ZorListVal<ZorCellUse> faces = edge->GetBounded(solid);
        ZorTopSharpness sharpness;
        edge->GetSharpness(nullptr, static_cast<ZorFace*>(faces[1].Cell), static_cast<ZorFace*>(faces[2].Cell), sharpness,
                           nullptr, nullptr, 0.01);
        EXPECT_EQ(sharpness.Kind, 1);
        EXPECT_EQ(sharpness.Convexity, isSlit ? -1 : 1);
      }
      // Without this count the test would also pass if no edge had matched and nothing had been
      // compared.
      EXPECT_EQ(found, 1);
    }
}

TEST_F(Cells, ThreeFacesMeetAtOneEdge) {
  const ZorBody* pages = MakePages(Factory.get(), {0, 2, 4}, {1, 1, 1});
  const ZorEdge* spine = pages->GetCells<ZorEdge>()[1];
  ZorListPtr<ZorFace> faces;
  EXPECT_EQ(ZorTopTools::GetBnddFacesOnShell(spine, nullptr, pages, faces, 2), 3);
  EXPECT_EQ(faces.Size(), 2);  // the true count is above what was asked for
  EXPECT_FALSE(pages->GetDomain(1)->IsClosed());
}

TEST_F(Cells, WireComesIntoTravelOrder) {
  std::vector<ZorVertex*> vertices;
  // A zigzag: (0, 0), (1, 1), (2, 0) and so on up to (8, 0).
  for (int i = 0; i < 9; i++) vertices.push_back(MakeVertex(i, i % 2));
  std::mt19937 random(7);
  for (const bool isClosed : {false, true}) {
    std::vector<ZorCellUse> edges;
    // Eight edges join the nine vertices in an open chain. The ninth leads from the last vertex
    // back to the first, which the remainder by 9 turns into index 0.
    for (std::size_t i = 0; i < (isClosed ? 9u : 8u); i++) {
      // Every other edge is held against its own sense.
      ZorVertex *const from = vertices[i], *const to = vertices[(i + 1) % 9];
      if (i % 2)
        edges.push_back({MakeEdge(Factory.get(), to, from), -1, nullptr});
      else
        edges.push_back({MakeEdge(Factory.get(), from, to), 1, nullptr});
    }
    std::ranges::shuffle(edges, random);
    ZorWire* wire = Builder.CreateWire(edges);
    // Kept to show that ordering a closed wire leaves its first edge in place, since a ring has no
    // other natural start.
    const ZorCell* first = wire->GetCell(1);
    wire->Complete();
    EXPECT_EQ(wire->IsClosed(), isClosed);
    ZorVertex *start = nullptr, *end = nullptr;
    ZorMathVector leaving, coming;
    wire->GetExtremities(start, end, &leaving, &coming);
    // A closed wire has no ends, so both pointers must come back as null.
    EXPECT_EQ(start, isClosed ? nullptr : vertices.front());
    EXPECT_EQ(end, isClosed ? nullptr : vertices.back());
    if (isClosed) {
      EXPECT_EQ(wire->GetCell(1), first);
      continue;
    }
    // Positions count from 0 at the start of the wire, unlike the cells, which count from 1.
    for (std::size_t i = 0; i < vertices.size(); i++) EXPECT_EQ(wire->GetPosition(vertices[i]), static_cast<int>(i));
    // The first edge runs along (1, 1), whose unit vector times (1, 1, 0) gives the root of 2. The
    // last one runs from (7, 1) to (8, 0), so the same holds with (1, -1, 0). That last edge is
    // held against its own sense, which shows that both vectors follow the travel and not the
    // edge.
    EXPECT_NEAR(leaving * ZorMathVector(1, 1, 0), std::sqrt(2), 1e-12);
    EXPECT_NEAR(coming * ZorMathVector(1, -1, 0), std::sqrt(2), 1e-12);
    wire->Invert();
    EXPECT_EQ(wire->GetPosition(vertices.back()), 0);
  }
}

TEST_F(Cells, OneEdgeMayClose) {
  const ZorTemporary<ZorCircle> circle(
      Factory->CreateCircle(ZorMathPlane(ZorMathPoint(), ZorMathVector(1, 0, 0), ZorMathVector(0, 1, 0)), 3));
  ZorEdgeCurve* curve = ZorGeoFactoryProtected::GetFactoryProtectedInterface(Factory.get())->CreateSimCurve(circle.get());
  ZorVertex* vertex = MakeVertex(3, 0);
  // One vertex serves both ends, with the low and the high limit of the full circle as its two
  // parameters.
  ZorEdge* edge = Builder.CreateEdge(curve, 1, vertex, curve->GetLimits().GetLow(), vertex, curve->GetLimits().GetHigh());
  const ZorBody* body = Builder.CreateBody(edge);
  const auto* wire = static_cast<const ZorWire*>(body->GetDomain(1));
  EXPECT_TRUE(wire->IsClosed());
  EXPECT_EQ(body->GetCells(0).Size(), 1);
  // Counted once, although the edge touches the vertex with both ends.
  EXPECT_EQ(vertex->GetBounded(body).Size(), 1);
  // Of the two parameters that fit the vertex, the one at the end is given.
  EXPECT_EQ(edge->GetParam(vertex), edge->GetEndParam());
  EXPECT_NEAR(edge->GetLength(), 6 * ZorPI, 1e-9);
  EXPECT_EQ(TopologicalBasic::CheckTangencyContinuity(edge, edge, vertex), 2);
}

TEST_F(Cells, EdgesGoOnSmoothlyOrTurn) {
  ZorVertex* corner = MakeVertex(0, 0);
  const ZorEdge* west = MakeEdge(Factory.get(), MakeVertex(-5, 0), corner);
  // The slope 0.04 / 5 is about 0.46 degrees and still smooth, while 0.05 / 5 in the next line is
  // about 0.57 degrees and a turn. Both edges end at the corner, so the direction in which an edge
  // was made must not matter.
  EXPECT_EQ(TopologicalBasic::CheckTangencyContinuity(west, MakeEdge(Factory.get(), MakeVertex(5, 0.04), corner), corner), 2);
  EXPECT_EQ(TopologicalBasic::CheckTangencyContinuity(west, MakeEdge(Factory.get(), MakeVertex(5, 0.05), corner), corner), 1);
  // Nearly covers the first edge. Going back the way one came is a turn, however small the angle
  // between the two lines.
  EXPECT_EQ(TopologicalBasic::CheckTangencyContinuity(west, MakeEdge(Factory.get(), corner, MakeVertex(-5, 0.01)), corner), 1);
}

TEST_F(Cells, LinksToSupportsOutliveThem) {
  const ZorBody* box = MakeBox(Factory.get(), {0, 0, 0}, {10, 10, 10});
  ZorVertex* vertex = MakeVertex(5, 5);
  ZorFace* face = box->GetCells<ZorFace>()[5];
  vertex->AddSupport(face);
  ASSERT_EQ(vertex->GetBounded(box).Size(), 1);  // not a cell of the box: it lies on one
  EXPECT_EQ(vertex->GetBounded(box)[1].Cell, face);
  ZorVertex* copy = MakeVertex(5, 5);
  copy->CopySupports(vertex);
  EXPECT_EQ(copy->GetSupports(box).Size(), 1);
  Factory->Remove(const_cast<ZorBody*>(box), 1);
  // Same size and place as the removed box, yet the vertex must find no support in it: a link
  // belongs to one face and does not pass to another that looks alike.
  const ZorBody* next = MakeBox(Factory.get(), {0, 0, 0}, {10, 10, 10});
  EXPECT_EQ(vertex->GetSupports(next).Size(), 0);
}

}  // namespace
