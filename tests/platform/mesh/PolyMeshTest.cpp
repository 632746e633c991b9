/*
 * Checks the neighbour table, the numbering and the clean-up of loose vertices while triangles
 * come and go. The neighbours are compared with a plain search over all pairs of triangles, which
 * is slow and therefore needs small meshes. Numbers start at 1, and 0 stands for no triangle or no
 * vertex.
 */
#include "mesh/ZorIPolyMesh.h"

#include <gtest/gtest.h>

#include "Shapes.h"

namespace {

// Each neighbour runs the common edge the other way and names this triangle there; a side is a border when no such triangle
// exists.
void ExpectSoundNeighbours(const ZorIPolyMesh& iMesh) {
  // The first counts sides that name no neighbour, the second sides for which the search finds no
  // partner. They agree only where at most two triangles share an edge.
  int borders = 0, open = 0;
  for (int number = 1; number <= iMesh.GetLargestTriangle(); number++) {
    if (!iMesh.IsTriangle(number)) continue;
    const ZorPolyTriangle& triangle = iMesh.GetTriangle(number);
    for (int side = 0; side < 3; side++) {
      const int start = triangle.Vertex[side], end = triangle.Vertex[(side + 1) % 3];
      int partners = 0;
      for (int other = 1; other <= iMesh.GetLargestTriangle(); other++)
        for (int otherSide = 0; otherSide < 3; otherSide++) {
          // Numbers of removed triangles are read here too, so their corners must not match those
          // of a live one.
          const ZorPolyTriangle& candidate = iMesh.GetTriangle(other);
          if (candidate.Vertex[otherSide] != end || candidate.Vertex[(otherSide + 1) % 3] != start) continue;
          partners++;
          EXPECT_EQ(triangle.Neighbour[side] == other, candidate.Neighbour[otherSide] == number);
        }
      borders += !triangle.Neighbour[side];
      open += !partners;
    }
  }
  EXPECT_EQ(borders, open);
}

TEST(PolyMesh, KeepsNeighboursRightWhileItChanges) {
  const auto mesh = SphereMesh(6, 9);
  EXPECT_EQ(mesh->GetNumberOfTriangles(), 2 * 6 * 9 - 2 * 9);
  EXPECT_EQ(mesh->GetNumberOfVertices() - mesh->GetNumberOfTriangles() / 2, 2) << "Euler's number of a sphere";
  ExpectSoundNeighbours(*mesh);

  // Splits every second triangle at its centre, from the highest number down as callers do.
  const int last = mesh->GetLargestTriangle();
  for (int number = last; number > 0; number -= 2) {
    // The corners are copied, because the triangle they come from is removed below while they are
    // still needed.
    const auto [a, b, c] = mesh->GetTriangle(number).Vertex;
    const ZorMathPoint corner = mesh->GetPoint(a);
    const int centre = mesh->AddVertex(corner + ((mesh->GetPoint(b) - corner) + (mesh->GetPoint(c) - corner)) / 3);
    // The first number removed is the largest, 90, and the next triangle must still become 91:
    // numbers are not given out again.
    const int numbersBefore = mesh->GetLargestTriangle();
    mesh->RemoveTriangle(number);
    EXPECT_FALSE(mesh->IsTriangle(number));
    EXPECT_EQ(mesh->AddTriangle(a, b, centre), numbersBefore + 1);
    mesh->AddTriangle(b, c, centre);
    mesh->AddTriangle(c, a, centre);
  }
  ExpectSoundNeighbours(*mesh);
  // Of 1, 4, 7 up to 88, the even ones went in the loop above. Removing them once more must change
  // nothing.
  for (int number = 1; number < last; number += 3) mesh->RemoveTriangle(number);
  ExpectSoundNeighbours(*mesh);
}

TEST(PolyMesh, PairsTrianglesWhereThreeMeet) {
  const auto mesh = NewMesh();
  for (const ZorMathPoint& point :
       {ZorMathPoint(0, 0, 0), ZorMathPoint(1, 0, 0), ZorMathPoint(0, 1, 0), ZorMathPoint(0, -1, 0), ZorMathPoint(0, 0, 1)})
    mesh->AddVertex(point);
  // All three share the edge from 1 to 2, their side 0. The first runs it forwards and the others
  // backwards, so one of these has to wait until its rival goes.
  const int first = mesh->AddTriangle(1, 2, 3), second = mesh->AddTriangle(2, 1, 4), third = mesh->AddTriangle(2, 1, 5);
  EXPECT_EQ(mesh->GetTriangle(first).Neighbour[0], second);
  EXPECT_EQ(mesh->GetTriangle(third).Neighbour[0], 0);
  mesh->RemoveTriangle(second);
  EXPECT_EQ(mesh->GetTriangle(first).Neighbour[0], third);
  EXPECT_EQ(mesh->GetTriangle(third).Neighbour[0], first);
}

TEST(PolyMesh, RefusesWhatIsNoTriangle) {
  const auto mesh = NewMesh();
  const int a = mesh->AddVertex({}), b = mesh->AddVertex({1, 0, 0}), c = mesh->AddVertex({0, 1, 0});
  EXPECT_EQ(mesh->AddTriangle(a, b, b), 0);
  EXPECT_EQ(mesh->AddTriangle(a, b, 4), 0);
  EXPECT_EQ(mesh->AddTriangle(0, b, c), 0);
  EXPECT_EQ(mesh->AddTriangle(a, b, c), 1);
  // Entry 0 of both lists is a filler. Triangles 1 and 3 are refused for a repeated and an
  // impossible corner, while the good one keeps its number 2.
  mesh->Assign({{}, {}, {1, 0, 0}, {0, 1, 0}}, {{}, {{1, 1, 2}, {}}, {{1, 2, 3}, {}}, {{1, 2, -7}, {}}});
  EXPECT_EQ(mesh->GetNumberOfTriangles(), 1);
  EXPECT_TRUE(mesh->IsTriangle(2));
}

TEST(PolyMesh, CompletionRetiresLooseVertices) {
  const auto mesh = SphereMesh(4, 6, 2);
  const int loose = mesh->AddVertex({100, 0, 0});
  EXPECT_TRUE(mesh->IsVertex(loose));
  mesh->Complete();
  EXPECT_FALSE(mesh->IsVertex(loose));
  EXPECT_NEAR(mesh->GetBoundingBox().GetHigh().Z, 2, 1e-15);
  EXPECT_LE(mesh->GetBoundingBox().GetHigh().X, 2);

  // SphereMesh adds the top first, so vertex 1 touches one vertex in each of the 6 slices.
  EXPECT_EQ(mesh->GetNeighbours(1).size(), 6u) << "a pole";
  int sum = 0, met = 0;
  auto* const vertices = new ZorIPolyMeshVertexIterator(mesh);
  for (; !vertices->IsDone(); vertices->Next(), met++)
    sum += static_cast<int>(mesh->GetNeighbours(vertices->GetCurrent()).size());
  vertices->Release();
  EXPECT_EQ(met, mesh->GetNumberOfVertices());
  // An edge is counted at both its ends and borders two triangles: 36 triangles have 54 edges,
  // which gives 108.
  EXPECT_EQ(sum, 3 * mesh->GetNumberOfTriangles()) << "twice the edges of a closed mesh";
}

}  // namespace
