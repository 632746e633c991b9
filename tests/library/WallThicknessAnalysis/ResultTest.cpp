/*
 * Builds small bodies of triangles with a wall thickness at each vertex and checks what the body
 * makes of them: mean and extremes, classes of equal width or count, interpolation at a point, the
 * nearest place, copies and ownership. Expected values are worked out by hand, except that the
 * nearest place is compared with a search through all triangles. Faces, vertices, triangles and
 * classes count from 1. A body takes over the faces that it accepts, and its statistics follow
 * later changes of them.
 */
#include <gtest/gtest.h>

#include <algorithm>
#include <numeric>
#include <random>

#include "ZorWallThicknessPolyhedralBody.h"
#include "mesh/ZorPolyTriangleTests.h"

namespace {

using Face = ZorWallThicknessPolyhedralFace;
using Body = ZorWallThicknessPolyhedralBody;

// A square lattice of points in the plane of height z, 1 mm apart, with a thickness at each; rows of iColumns values.
Face* MakeFace(const std::vector<double>& iThicknesses, int iColumns, double iHeight = 0) {
  // Nobody owns the new face yet: the caller passes it to a body, which takes it over, or holds it
  // in a unique_ptr.
  const auto mesh = ZorHandle<ZorIPolyMesh>::Adopt(new ZorIPolyMesh);
  const int count = static_cast<int>(iThicknesses.size());
  for (int i = 0; i < count; ++i) mesh->AddVertex(ZorMathPoint(i % iColumns, i / iColumns, iHeight));
  // i is the first corner of a cell, counted from 1; the last column is skipped since no cell
  // starts there. Four values in two columns give the triangles 1 2 3 and 2 4 3. A single row
  // gives none, but its samples still count.
  for (int i = 1; i + iColumns < count; ++i)
    if (i % iColumns) {
      mesh->AddTriangle(i, i + 1, i + iColumns);
      mesh->AddTriangle(i + 1, i + iColumns + 1, i + iColumns);
    }
  auto* const face = new Face(mesh);
  for (int i = 0; i < count; ++i)
    face->SetVertexAttribute(i + 1, new Face::VertexAttribute{{0, 0, 1}, iThicknesses[static_cast<std::size_t>(i)]});
  return face;
}

std::vector<std::uint32_t> Counts(const ZorWallThicknessFrequencyDistribution& iDistribution) {
  std::vector<std::uint32_t> counts;
  for (std::uint32_t i = 1; i <= iDistribution.GetNbClasses(); ++i) counts.push_back(iDistribution.GetClassCount(i));
  return counts;
}

TEST(WallThicknessStatistics, FollowTheBodyAndLeaveOutWhatIsNotMeasured) {
  Body body;
  // Taken once and kept: it has to show later changes of the body without being fetched again.
  const ZorWallThicknessStatistics& statistics = body.GetStatistics();
  const auto expect = [&](std::uint32_t samples, double low, double high, double mean) {
    EXPECT_EQ(statistics.GetNbSamples(), samples);
    EXPECT_DOUBLE_EQ(body.GetMinThickness(), low);
    EXPECT_DOUBLE_EQ(body.GetMaxThickness(), high);
    EXPECT_DOUBLE_EQ(statistics.GetMeanThickness(), mean);
  };
  expect(0, ZorNoThickness, ZorNoThickness, ZorNoThickness);
  body.AddFace(MakeFace({ZorNoThickness, ZorNoThickness}, 2));
  expect(0, ZorNoThickness, ZorNoThickness, ZorNoThickness);
  EXPECT_EQ(statistics.ExtractFrequencyDistribution(3, 0), nullptr);
  body.AddFace(MakeFace({3, ZorNoThickness, 5, 1}, 2));
  expect(3, 1, 5, 3);
  // The mean goes from (3 + 5 + 1) / 3 = 3 to (3 + 11 + 5 + 1) / 4 = 5.
  body.GetFace(2)->SetVertexAttribute(2, new Face::VertexAttribute{{0, 0, 1}, 11});  // takes the old one's place
  expect(4, 1, 11, 5);
  Body other;
  other.AddFace(MakeFace({0, 10}, 2));
  // 0 is a measured thickness and becomes the minimum, unlike ZorNoThickness. The mean stays at
  // (20 + 10) / 6 = 5, and the other body is left empty.
  EXPECT_EQ(body.Absorb(other), 0);
  expect(6, 0, 11, 5);
  EXPECT_EQ(other.GetNbFaces(), 0);
}

struct EqualWidth {
  std::vector<double> Thicknesses;
  std::uint32_t Classes;
  std::vector<std::uint32_t> Counts;
  double FirstValue;
  std::uint32_t LastClass;
};

TEST(WallThicknessDistribution, ClassesOfEqualWidth) {
  // The range from the smallest to the largest sample is parted evenly: 1 to 4 in two classes
  // makes them 1.5 wide, with 1.75 in the middle of the first. Equal samples fall into class 1. A
  // class holds its lower bound, as 1 goes to class 2 of ten, but the maximum 10 stays in the
  // last.
  for (const EqualWidth& given : std::vector<EqualWidth>{{{1, 2, 3, 4}, 2, {2, 2}, 1.75, 2},
                                                         {{2, 2, 2, 2}, 3, {4, 0, 0}, 2, 1},
                                                         {{ZorNoThickness, 0, 10, 5}, 1, {3}, 5, 1},
                                                         {{0, 0.9, 1, 5, 8, 10}, 10, {2, 1, 0, 0, 0, 1, 0, 0, 1, 1}, 0.5, 10}}) {
    Body body;
    body.AddFace(MakeFace(given.Thicknesses, 2));
    const std::unique_ptr<ZorWallThicknessFrequencyDistribution> distribution(
        body.GetStatistics().ExtractFrequencyDistribution(given.Classes, 0));
    ASSERT_NE(distribution, nullptr);
    EXPECT_EQ(Counts(*distribution), given.Counts);
    EXPECT_DOUBLE_EQ(distribution->GetClassValue(1), given.FirstValue);
    // Values beyond the range go to the class at that end; with equal samples it is class 1 both
    // ways.
    EXPECT_EQ(distribution->GetClass(-1e300), 1u);
    EXPECT_EQ(distribution->GetClass(1e300), given.LastClass);
    EXPECT_EQ(distribution->GetClassCount(0) + distribution->GetClassCount(given.Classes + 1), 0u);
  }
}

TEST(WallThicknessDistribution, ClassesOfEqualCountHoldWhatIsThere) {
  std::vector<double> ten(10);
  std::iota(ten.begin(), ten.end(), 1);
  std::shuffle(ten.begin(), ten.end(), std::mt19937(1));
  Body body;
  body.AddFace(MakeFace(ten, 5));
  const auto counts = [&](std::uint32_t classes) {
    const std::unique_ptr<ZorWallThicknessFrequencyDistribution> distribution(
        body.GetStatistics().ComputeEqualizedFrequencyDistribution(classes, 0));
    return distribution ? Counts(*distribution) : std::vector<std::uint32_t>();
  };
  // The counts fit classes of 10 / n + 1 samples, divided as integers, with the rest in the last:
  // 10 / 3 + 1 = 4 and 10 / 5 + 1 = 3. So five classes asked for come out as four.
  EXPECT_EQ(counts(3), (std::vector<std::uint32_t>{4, 4, 2}));
  EXPECT_EQ(counts(5), (std::vector<std::uint32_t>{3, 3, 3, 1}));
  EXPECT_EQ(counts(1), std::vector<std::uint32_t>());
  EXPECT_EQ(counts(0), std::vector<std::uint32_t>());
  const std::unique_ptr<ZorWallThicknessFrequencyDistribution> distribution(
      body.GetStatistics().ComputeEqualizedFrequencyDistribution(3, 0));
  // The classes hold 1 to 4, 5 to 8 and 9 to 10. A thickness between two of them, such as 4.9 or
  // 8.5, belongs to the lower one.
  const std::vector<std::pair<double, std::uint32_t>> classes = {{0, 1}, {1, 1}, {4.9, 1}, {5, 2}, {8.5, 2}, {9, 3}, {99, 3}};
  for (const auto& [thickness, expected] : classes) EXPECT_EQ(distribution->GetClass(thickness), expected) << thickness;
  // The value here is the smallest sample of the class, not its middle of 6.5.
  EXPECT_DOUBLE_EQ(distribution->GetClassValue(2), 5);
}

TEST(WallThicknessDistribution, CanLeaveOutSharpEdges) {
  Body body;
  body.AddFace(MakeFace({0, 0, 8, 8}, 2));
  body.AddFace(MakeFace({2, 6, 6, 10}, 2));
  // Marks the whole face, not its first vertex: the four samples 0, 0, 8 and 8 drop out below.
  body.GetFace(1)->SetCloseToSharpEdge(1);
  const ZorWallThicknessStatistics& statistics = body.GetStatistics();
  const std::unique_ptr<ZorWallThicknessFrequencyDistribution> all(statistics.ExtractFrequencyDistribution(2, 0)),
      without(statistics.ExtractFrequencyDistribution(2, 1));
  EXPECT_EQ(Counts(*all), (std::vector<std::uint32_t>{3, 5}));
  EXPECT_EQ(Counts(*without), (std::vector<std::uint32_t>{1, 3}));
  body.GetFace(2)->SetCloseToSharpEdge(1);
  // With the samples left out, equal widths still give a distribution, of empty classes, while
  // equal counts give none. A body without a single measured thickness gets null for equal widths
  // too, as the first test expects.
  const std::unique_ptr<ZorWallThicknessFrequencyDistribution> none(statistics.ExtractFrequencyDistribution(2, 1));
  EXPECT_EQ(Counts(*none), (std::vector<std::uint32_t>{0, 0}));
  EXPECT_EQ(statistics.ComputeEqualizedFrequencyDistribution(2, 1), nullptr);
}

TEST(WallThicknessBody, ThicknessRunsEvenlyBetweenVertices) {
  Body body;
  EXPECT_EQ(body.GetThicknessNearPoint({0, 0, 0}), ZorNoThickness);
  // thickness = 2 + 2 x + 3 y: linear, so every interpolation on flat triangles gives it exactly.
  body.AddFace(MakeFace({2, 4, 6, 5, 7, 9, 8, 10, 12}, 3));
  for (const ZorMathPoint& point : std::vector<ZorMathPoint>{
           {0, 0, 0}, {1, 1, 0}, {0.5, 0, 0.3}, {0.25, 0.25, -1}, {1.5, 0.5, 0}, {1.7, 1.9, 0}, {2, 1.5, 0}, {0, 0.5, 0}})
    EXPECT_NEAR(body.GetThicknessNearPoint(point), 2 + 2 * point.X + 3 * point.Y, 1e-12);
  // The nearest point is the vertex at x = 2, 0.9 away, with a thickness of 2 + 2 * 2 = 6.
  EXPECT_DOUBLE_EQ(body.GetThicknessNearPoint({2.9, 0, 0}), 6);
  EXPECT_EQ(body.GetThicknessNearPoint({3.1, 0, 0}), ZorNoThickness);  // farther than 1 mm from the box
  body.GetFace(1)->SetVertexAttribute(1, new Face::VertexAttribute{{0, 0, 1}, ZorNoThickness});
  // Lies in the triangle 1 2 4, where vertex 1 has a share but no thickness.
  EXPECT_EQ(body.GetThicknessNearPoint({0.2, 0.2, 0}), ZorNoThickness);
  EXPECT_DOUBLE_EQ(body.GetThicknessNearPoint({1, 0, 0}), 4);  // also where a triangle beside it has a corner without
  Body::FaceTrianglePoint place;
  ZorMathVector normal;
  EXPECT_EQ(body.GetNormal(place, normal), E_FAIL);
  ASSERT_EQ(body.Project({1.2, 0.3, 0}, 0, place), S_OK);
  EXPECT_EQ(body.GetNormal(place, normal), S_OK);
  EXPECT_EQ(normal, ZorMathVector(0, 0, 1));
}

TEST(WallThicknessBody, TheNearestPlaceIsThatOfBruteForce) {
  std::mt19937 random(7);
  std::uniform_real_distribution<double> coordinate(0, 10), thickness(0, 5);
  Body body;
  for (int i = 0; i < 4; ++i) {
    const auto mesh = ZorHandle<ZorIPolyMesh>::Adopt(new ZorIPolyMesh);
    for (int vertex = 0; vertex < 60; ++vertex) mesh->AddVertex({coordinate(random), coordinate(random), coordinate(random)});
    // Steps by two, so that neighbours share one vertex: 1 2 3, then 3 4 5, up to 57 58 59.
    for (int vertex = 1; vertex + 2 <= 60; vertex += 2) mesh->AddTriangle(vertex, vertex + 1, vertex + 2);
    body.AddFace(new Face(mesh));
  }
  for (int i = 0; i < 300; ++i) {
    const ZorMathPoint point(coordinate(random), coordinate(random), coordinate(random));
    double nearest = ZorMathInfinite;
    ZorPolyTriangleFoot foot;
    for (int face = 1; face <= 4; ++face) {
      const ZorIPolyMesh& mesh = *body.GetFace(face)->GetMesh();
      for (int triangle = 1; triangle <= mesh.GetLargestTriangle(); ++triangle) {
        const auto& corners = mesh.GetTriangle(triangle).Vertex;
        ZorPolyPointTriangleDistance().Run(point, mesh.GetPoint(corners[0]), mesh.GetPoint(corners[1]), mesh.GetPoint(corners[2]),
                                           foot);
        nearest = std::min(nearest, std::sqrt(foot.SquareDistance));
      }
    }
    Body::FaceTrianglePoint place;
    ASSERT_EQ(body.Project(point, 0, place), S_OK);
    const auto& corners = place.Face->GetMesh()->GetTriangle(place.Triangle).Vertex;
    const auto corner = [&](int number) { return place.Face->GetMesh()->GetPoint(corners[number]); };
    // U and V are the shares of the second and third corner. Distances are compared rather than
    // triangles, since neighbours are equally near at a vertex that they share.
    const ZorMathPoint found = corner(0) + (corner(1) - corner(0)) * place.U + (corner(2) - corner(0)) * place.V;
    EXPECT_NEAR(found.DistanceTo(point), nearest, 1e-9);
  }
}

TEST(WallThicknessBody, CopiesAreIndependent) {
  auto first = std::make_unique<Body>();
  first->AddFace(MakeFace({1, 2, 3, 4}, 2));
  Body copy(*first);
  // Both an attribute and a mesh point of the original change, so a copy that shared either would
  // give another answer at the origin.
  first->GetFace(1)->SetVertexAttribute(1, new Face::VertexAttribute{{0, 0, 1}, 9});
  first->GetFace(1)->GetPolyMesh()->SetPoint(1, {0, 0, 50});
  EXPECT_DOUBLE_EQ(copy.GetThicknessNearPoint({0, 0, 0}), 1);
  first.reset();
  EXPECT_EQ(copy.GetStatistics().GetNbSamples(), 4u);
  EXPECT_DOUBLE_EQ(copy.GetMaxThickness(), 4);
  const std::unique_ptr<Face> other(MakeFace({7, 8, 9, 10}, 2));
  *copy.GetFace(1) = *other;
  // Assigning to a face inside the body has to reach the body's figures too: the maximum goes from
  // 4 to 10.
  EXPECT_DOUBLE_EQ(copy.GetMaxThickness(), 10);
}

TEST(WallThicknessBody, RefusesFacesThatItCannotOwn) {
  Body body;
  // Lives on the stack, so a body that took it over could not delete it.
  Face noMesh(nullptr);
  body.AddFace(&noMesh);
  body.AddFace(nullptr);
  Face* const face = MakeFace({1, 2}, 2);
  body.AddFace(face);
  // The second time must change nothing; owned twice, the face would be deleted twice.
  body.AddFace(face);
  EXPECT_EQ(body.GetNbFaces(), 1);
  EXPECT_EQ(body.GetFace(0), nullptr);
  EXPECT_EQ(body.GetFace(2), nullptr);
}

}  // namespace
