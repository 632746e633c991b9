/*
 * Checks the numbered table of a body's faces, edges and vertices against the same facts gathered
 * by brute force from its shells and loops. Random solids and part models supply the bodies.
 * Further tests ask several bodies that share faces for their numbers from parallel threads, and
 * look at a face whose border uses one edge twice. Tables count from 0 while cell lists count from
 * 1, which the comparisons have to allow for.
 */
#include "topology/ZorBodyTable.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <map>
#include <thread>

#include "engine/ZorEngineBridge.h"
#include "support/Bodies.h"
#include "support/Models.h"
#include "support/Solids.h"

namespace {

// What a table must say, found by walking all loops of all faces.
void ExpectTrueTable(const ZorBody& iBody) {
  const ZorBodyTable& table = iBody.GetTable();
  // Holds one entry per use of an edge, not per face, so an edge that a loop runs along twice must
  // also stand twice in the table.
  std::map<const ZorCell*, std::vector<std::pair<const ZorFace*, int>>> sides;
  std::map<const ZorCell*, std::vector<const ZorCell*>> edgesAt;
  // The dimension test sits in the inner loop's condition, so a domain that is not of dimension 2
  // is passed over without a single step.
  for (ZorDomain* shell : iBody.GetDomains(2, 3))
    for (int i = 1; shell->GetDimension() == 2 && i <= shell->GetNumberOfCells(); i++) {
      auto* const face = static_cast<ZorFace*>(shell->GetCell(i));
      const int index = table.IndexOf(face);
      // A negative number must not reach the lookups below. The assertion leaves this function
      // only, so the calling test goes on with its next body.
      ASSERT_GE(index, 0);
      const auto shells = table.ShellsOf(index);
      EXPECT_NE(std::ranges::find(shells, shell), shells.end());
      EXPECT_EQ(table.SensesOf(index)[static_cast<std::size_t>(std::ranges::find(shells, shell) - shells.begin())],
                shell->GetOrientation(face));
      for (const ZorDomain* loop : face->GetOwnDomains())
        for (int place = 1; place <= loop->GetNumberOfCells(); place++) {
          short side = 0;
          const ZorCell* edge = loop->GetCell(place, &side);
          sides[edge].emplace_back(face, side);
          // Neighbouring faces lead to the same edge again, hence the search before it is added: a
          // vertex must list an edge once.
          for (const ZorCell* vertex : edge->GetBoundary(0))
            if (std::ranges::find(edgesAt[vertex], edge) == edgesAt[vertex].end()) edgesAt[vertex].push_back(edge);
        }
    }
  // Equal sizes, together with the comparison of each entry below, rule out both missing and
  // surplus edges.
  ASSERT_EQ(table.Edges().size(), sides.size());
  for (int edge = 0; edge < static_cast<int>(table.Edges().size()); edge++) {
    const ZorCell* cell = table.Edges()[static_cast<std::size_t>(edge)];
    EXPECT_EQ(table.IndexOf(cell), edge);
    std::vector<std::pair<const ZorFace*, int>> found;
    for (const ZorBodyTable::FaceUse& use : table.FacesOf(edge))
      found.emplace_back(table.Faces()[static_cast<std::size_t>(use.Face)], use.Side);
    EXPECT_TRUE(std::ranges::is_permutation(found, sides[cell]));
  }
  ASSERT_EQ(table.Vertices().size(), edgesAt.size());
  for (int vertex = 0; vertex < static_cast<int>(table.Vertices().size()); vertex++) {
    std::vector<const ZorCell*> found;
    for (const std::int32_t edge : table.EdgesOf(vertex)) found.push_back(table.Edges()[static_cast<std::size_t>(edge)]);
    EXPECT_TRUE(std::ranges::is_permutation(found, edgesAt[table.Vertices()[static_cast<std::size_t>(vertex)]]));
  }
}

TEST(BodyTable, AgreesWithTheLoops) {
  const TestFactory factory = MakeFactory();
  for (unsigned seed = 1; seed <= 12; seed++) ExpectTrueTable(*ZorCreateBodyFromShape(factory.get(), MakeRandomSolid(seed)));
  for (const PartModel& model : PartModels()) {
    const TopoDS_Shape part = ReadPart(model.Name);
    // The first missing model ends the test here, after the random solids have been checked.
    if (part.IsNull()) GTEST_SKIP() << "no " << model.Name;
    ExpectTrueTable(*ZorCreateBodyFromShape(factory.get(), part));
  }
}

// Cells stand at other places in each body that holds them.
TEST(BodyTable, BodiesShareCells) {
  const TestFactory factory = MakeFactory();
  const ZorBody* box = MakeBox(factory.get(), {0, 0, 0}, {1, 1, 1});
  const ZorListPtr<ZorFace> faces = box->GetCells<ZorFace>();
  std::vector<const ZorBody*> parts{box};
  for (int first = 1; first <= 4; first++) {
    ZorListPtr<ZorCell> some;
    // Handed over in falling order, so that a shared face changes its place: face 3 comes first in
    // {3, 2, 1}, second in {4, 3, 2} and third in {5, 4, 3}.
    for (const int face : {first + 2, first + 1, first}) some.Append(faces[face]);
    parts.push_back(ZorTopBuilder(factory.get()).CreateBody(some));
  }
  const auto check = [&] {
    for (int round = 0; round < 50; round++)
      for (const ZorBody* part : parts) {
        const_cast<ZorBody*>(part)->GetTable();
        const ZorBodyTable table(*part);
        for (const int dimension : {0, 1, 2}) {
          const ZorListPtr<ZorCell> cells = part->GetCells(dimension);
          for (int i = 1; i <= cells.Size(); i++)
            if (table.IndexOf(cells[i]) != i - 1 || part->GetTable().IndexOf(cells[i]) != i - 1) return false;
        }
        // Counts the box faces that the part admits to. A part of three faces must reach exactly
        // 3, so it also has to deny the other three.
        int held = 0;
        for (const ZorFace* face : faces) held += part->Contains(face);
        if (held != part->GetCells(2).Size()) return false;
      }
    return true;
  };
  // Readers may make tables at the same time.
  bool isGood[4] = {};
  std::vector<std::thread> readers;
  // Each thread writes to its own element, which starts as false, and the results are read only
  // after all have been joined.
  for (bool& good : isGood) readers.emplace_back([&] { good = check(); });
  for (std::thread& reader : readers) reader.join();
  for (const bool good : isGood) EXPECT_TRUE(good);
}

TEST(BodyTable, FaceWithBothSidesOfAnEdge) {
  const TestFactory factory = MakeFactory();
  ZorTopBuilder builder(factory.get());
  std::vector<ZorVertex*> corners;
  for (const ZorMathPoint& corner : {ZorMathPoint(0, 0, 0), {10, 0, 0}, {10, 10, 0}, {0, 10, 0}, {5, 5, 0}})
    corners.push_back(builder.CreateVertex(corner));
  std::vector<ZorEdge*> edges;
  // A slit from the first corner to the middle: the border runs there and back.
  const ZorFace* face =
      MakePolygon(factory.get(), {corners[0], corners[1], corners[2], corners[3], corners[0], corners[4]}, edges);
  const ZorBody* body = builder.CreateBody(const_cast<ZorFace*>(face));
  // Six corners give six steps, but the steps from the first corner to the middle and back share
  // one edge. That leaves five edges, with the slit as the last.
  const ZorEdge* slit = edges.back();
  EXPECT_EQ(body->GetCells(1).Size(), 5);
  EXPECT_EQ(slit->GetSide(face), 2);
  const ZorListVal<ZorCellUse> sides = slit->GetBounded(body);
  ASSERT_EQ(sides.Size(), 2);
  EXPECT_EQ(sides[1].Orientation, -sides[2].Orientation);
}

}  // namespace
