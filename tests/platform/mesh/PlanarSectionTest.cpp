/*
 * Cuts a flat sheet with a hole by planes across it and by its own plane, and checks the number,
 * lengths and points of the wires that come out. Lengths are compared exactly, since the crossings
 * fall on multiples of 5 mm.
 */
#include "mesh/ZorPolyPlanarSectionOper.h"

#include <gtest/gtest.h>

namespace {

// A sheet of n x n squares of 10 mm in the plane z = 0, with an opening of one square from (30, 30) on.
ZorHandle<ZorIPolyMesh> MakeSheet(int iCount) {
  auto mesh = ZorHandle<ZorIPolyMesh>::Adopt(new ZorIPolyMesh);
  std::vector<int> vertices;
  for (int i = 0; i <= iCount; i++)
    for (int j = 0; j <= iCount; j++) vertices.push_back(mesh->AddVertex({10.0 * i, 10.0 * j, 0}));
  // Row i holds iCount + 1 vertices, so with 8 squares (3, 3) is found at 3 * 9 + 3 = 30.
  const auto at = [&](int i, int j) { return vertices[static_cast<std::size_t>(i * (iCount + 1) + j)]; };
  for (int i = 0; i < iCount; i++)
    for (int j = 0; j < iCount; j++) {
      // The squares around still use these four corners, so the gap leaves no loose vertices.
      if (i == 3 && j == 3) continue;
      mesh->AddTriangle(at(i, j), at(i + 1, j), at(i + 1, j + 1));
      mesh->AddTriangle(at(i, j), at(i + 1, j + 1), at(i, j + 1));
    }
  mesh->Complete();
  return mesh;
}

}  // namespace

TEST(PlanarSection, PassesThroughVerticesAndOpenings) {
  const auto sheet = MakeSheet(8);
  const ZorPolyPlanarSectionOper sections(sheet, {1, 0, 0}, 1e-6);
  // At 35 the hole parts the line into 30 and 40. At 0, and at 30 beside the hole, edges in the
  // plane have a triangle on one side only, yet one whole wire is due. 81 lies past the end at 80.
  const struct {
    double X;
    std::vector<double> Lengths;
    int Vertices;  // on the way
  } cases[] = {{5, {80}, 0}, {20, {80}, 9}, {35, {30, 40}, 0}, {30, {80}, 9}, {0, {80}, 9}, {81, {}, 0}};
  for (const auto& test : cases) {
    const std::vector<ZorPolyPlanarSectionOper::Wire> wires = sections.Run({test.X, 3, 7});
    std::vector<double> lengths;
    int vertices = 0;
    for (const ZorPolyPlanarSectionOper::Wire& wire : wires) {
      EXPECT_FALSE(wire.IsClosed);
      double length = 0;
      for (std::size_t i = 0; i < wire.Points.size(); i++) {
        EXPECT_EQ(wire.Points[i].Position.X, test.X);
        if (i > 0) length += wire.Points[i].Position.DistanceTo(wire.Points[i - 1].Position);
        vertices += wire.Points[i].Vertex > 0;
      }
      lengths.push_back(length);
    }
    std::ranges::sort(lengths);
    EXPECT_EQ(lengths, test.Lengths) << test.X;
    EXPECT_EQ(vertices, test.Vertices) << test.X;
  }
  // The plane of the sheet itself shows its outline and that of the opening.
  const std::vector<ZorPolyPlanarSectionOper::Wire> outline = ZorPolyPlanarSectionOper(sheet, {0, 0, 1}, 1e-6).Run({0, 0, 0});
  ASSERT_EQ(outline.size(), 2u);
  EXPECT_TRUE(outline[0].IsClosed && outline[1].IsClosed);
  // The sheet has 32 sides and the hole 4: a closed wire does not repeat its first point.
  EXPECT_EQ(outline[0].Points.size() + outline[1].Points.size(), 32u + 4u);
}
