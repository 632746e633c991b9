/*
 * Checks the search tree over the triangles of a mesh: the closest triangle, those within a
 * distance, the largest sphere that fits, and the hits of a ray. First the distance from a point
 * to a single triangle is proved against known values and a plain search. The tree tests then
 * build on that: they go through all triangles one by one and expect the tree to give the same
 * answer. Random points come from fixed seeds, and the counts at the end make sure that enough
 * trials found something.
 */
#include "mesh/ZorPolyMeshTree.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <thread>

#include "Shapes.h"
#include "mesh/ZorPolyPointMeshDistance.h"

namespace {

// The nearest point found by halving a grid of weights: slow, but it knows nothing of corners and edges.
double SquareDistanceBySearch(const ZorMathPoint& iPoint, const ZorMathPoint (&iCorners)[3]) {
  // The two weights belong to the second and third corner, and the search starts in the middle of
  // the triangle.
  double centre[2] = {1 / 3.0, 1 / 3.0}, best = 1e300;
  // Each round looks 4 steps to every side, and the next grid still reaches 0.7 of the way. That
  // is far more than one step, a quarter of the size, so a nearest place between two samples stays
  // within reach. About 57 rounds bring the size down to 1e-9.
  for (double size = 0.5; size > 1e-9; size *= 0.7) {
    // Kept apart from the centre until the round is over, because the whole grid has to stay
    // around the old one. Without an improvement the centre stays where it is.
    double next[2] = {centre[0], centre[1]};
    for (int i = -4; i <= 4; i++)
      for (int j = -4; j <= 4; j++) {
        const double v = std::clamp(centre[0] + size * i / 4, 0.0, 1.0);
        // Limits the second weight by what the first leaves, so that samples beyond the triangle
        // land on its border. With v = 0.75, w can reach 0.25 at most.
        const double w = std::clamp(centre[1] + size * j / 4, 0.0, 1 - v);
        const ZorMathPoint foot = iCorners[0] + (v * (iCorners[1] - iCorners[0]) + w * (iCorners[2] - iCorners[0]));
        if ((foot - iPoint).SquareNorm() >= best) continue;
        best = (foot - iPoint).SquareNorm();
        next[0] = v;
        next[1] = w;
      }
    std::copy_n(next, 2, centre);
  }
  return best;
}

// Wraps the array so that a function can return it and the caller can unpack it into three names.
struct Corners {
  ZorMathPoint Corner[3];
};
// Triangles are numbered from 1 in these tests, and their vertices are the numbers of mesh points.
Corners CornersOf(const ZorIPolyMesh& iMesh, int iTriangle) {
  const auto [a, b, c] = iMesh.GetTriangle(iTriangle).Vertex;
  return {{iMesh.GetPoint(a), iMesh.GetPoint(b), iMesh.GetPoint(c)}};
}

// A point in a cube around the origin that reaches iSize to each side. The braces fix the order of
// the three draws, so a seed gives the coordinates in the same order everywhere.
ZorMathPoint RandomPoint(std::mt19937& ioRandom, double iSize) {
  std::uniform_real_distribution<double> place(-iSize, iSize);
  return {place(ioRandom), place(ioRandom), place(ioRandom)};
}

TEST(PointTriangleDistance, NamesTheFeatureAndItsWeights) {
  const ZorMathPoint a(0, 0, 0), b(4, 0, 0), c(0, 4, 0);
  const struct {
    ZorMathPoint Point;
    double SquareDistance;
    // Where the foot lies: 0 inside, 1 to 3 on the edges ab, bc and ca, 4 to 6 at the corners a, b
    // and c. For (3, 3, 1) the foot is (2, 2, 0), the middle of bc, and the squared distance is 1
    // + 1 + 1.
    int Feature;
    double Weight[3];
  } cases[] = {
      {{1, 1, 3}, 9, 0, {0.5, 0.25, 0.25}}, {{1, -2, 0}, 4, 1, {0.75, 0.25, 0}}, {{3, 3, 1}, 3, 2, {0, 0.5, 0.5}},
      {{-1, 3, 0}, 1, 3, {0.25, 0, 0.75}},  {{-1, -1, 1}, 3, 4, {1, 0, 0}},      {{9, -1, 0}, 26, 5, {0, 1, 0}},
      {{-0.5, 5, 0}, 1.25, 6, {0, 0, 1}},
  };
  for (const auto& [point, squareDistance, feature, weight] : cases) {
    ZorPolyTriangleFoot foot;
    ASSERT_EQ(ZorPolyPointTriangleDistance(0.001, 0.001).Run(point, a, b, c, foot), S_OK);
    EXPECT_NEAR(foot.SquareDistance, squareDistance, 1e-14);
    EXPECT_EQ(foot.Feature, feature);
    for (int corner = 0; corner < 3; corner++) EXPECT_NEAR(foot.Weight[corner], weight[corner], 1e-15);
  }
  ZorPolyTriangleFoot foot;
  EXPECT_LT(ZorPolyPointTriangleDistance().Run({1, 1, 1}, a, b, {2, 0, 0}, foot), 0) << "corners on one line";
  // The third corner lies only 0.05 above the line through the others, less than the 0.1 given.
  EXPECT_LT(ZorPolyPointTriangleDistance(0.1).Run({1, 1, 1}, a, b, {2, 0.05, 0}, foot), 0) << "lower than the tolerance";
  // After a failure the feature is 7, which is none of the real ones.
  EXPECT_EQ(foot.Feature, 7);
}

TEST(PointTriangleDistance, AgreesWithASearch) {
  std::mt19937 random(3);
  for (int trial = 0; trial < 300; trial++) {
    const ZorMathPoint corners[3] = {RandomPoint(random, 1), RandomPoint(random, 1), RandomPoint(random, 1)};
    // Drawn from a cube twice as wide as that of the corners, so the foot falls on edges and
    // corners as well as inside.
    const ZorMathPoint point = RandomPoint(random, 2);
    ZorPolyTriangleFoot foot;
    ASSERT_EQ(ZorPolyPointTriangleDistance().Run(point, corners[0], corners[1], corners[2], foot), S_OK);
    EXPECT_NEAR(foot.SquareDistance, SquareDistanceBySearch(point, corners), 1e-7);
    // Rebuilds the foot from the weights alone: they have to describe the very place whose
    // distance is reported.
    const ZorMathPoint reached(foot.Weight[0] * corners[0].X + foot.Weight[1] * corners[1].X + foot.Weight[2] * corners[2].X,
                               foot.Weight[0] * corners[0].Y + foot.Weight[1] * corners[1].Y + foot.Weight[2] * corners[2].Y,
                               foot.Weight[0] * corners[0].Z + foot.Weight[1] * corners[1].Z + foot.Weight[2] * corners[2].Z);
    EXPECT_NEAR((reached - point).SquareNorm(), foot.SquareDistance, 1e-13);
  }
}

TEST(MeshTree, FindsTheClosestTriangleOfAll) {
  // Many loose triangles, a closed surface whose neighbours share edges, and a mesh of a single
  // triangle.
  for (const auto& mesh : {TriangleSoup(3000, 1), SphereMesh(20, 30, 5, {3, 0, 0}), TriangleSoup(1, 2)}) {
    const ZorPolyMeshTree tree(*mesh);
    ASSERT_EQ(tree.GetNumberOfTriangles(), mesh->GetNumberOfTriangles());
    std::mt19937 random(5);
    for (int trial = 0; trial < 1000; trial++) {
      // Near, far, exactly at a vertex and exactly in the middle of an edge, where several triangles are equally near.
      const auto& triangle = mesh->GetTriangle(1 + trial % mesh->GetLargestTriangle());
      const ZorMathPoint corner = mesh->GetPoint(triangle.Vertex[0]);
      // A shared vertex or edge gives several triangles at the same distance, which puts the
      // choice among equals to the test. The points up to 1e5 away check the search from far
      // outside the mesh.
      const ZorMathPoint point = trial % 4 == 0   ? RandomPoint(random, 12)
                                 : trial % 4 == 1 ? RandomPoint(random, 1e5)
                                 : trial % 4 == 2 ? corner
                                                  : corner + 0.5 * (mesh->GetPoint(triangle.Vertex[1]) - corner);
      ZorPolyFoot best;
      for (int number = 1; number <= mesh->GetLargestTriangle(); number++) {
        const auto [a, b, c] = CornersOf(*mesh, number).Corner;
        ZorPolyTriangleFoot foot;
        // Triangles without a proper area have no foot and can't be the closest.
        if (ZorPolyPointTriangleDistance().Run(point, a, b, c, foot) != S_OK) continue;
        // An equal distance doesn't replace the one found, so the lowest number wins; the tree has
        // to settle ties the same way. Number 0 means none so far.
        if (best.Triangle && foot.SquareDistance >= best.SquareDistance) continue;
        // Copies only the part that describes the foot; the triangle's number is set after it.
        static_cast<ZorPolyTriangleFoot&>(best) = foot;
        best.Triangle = number;
      }
      ZorPolyFoot found;
      ASSERT_TRUE(tree.FindClosest(point, ZordoubleMax, found));
      EXPECT_EQ(found.Triangle, best.Triangle);
      // Compared exactly, so that the bounds below can be set right at this distance and just
      // under it.
      EXPECT_EQ(found.SquareDistance, best.SquareDistance);
      EXPECT_TRUE(tree.FindClosest(point, best.SquareDistance, found)) << "the bound itself is allowed";
      // A distance of zero can't be undercut: the lowered bound would be zero again and still find
      // the triangle.
      EXPECT_TRUE(best.SquareDistance == 0 || !tree.FindClosest(point, best.SquareDistance * (1 - 1e-12), found));
      EXPECT_GT(tree.FindNear(point, best.SquareDistance), 0);
      EXPECT_EQ(tree.FindNear(point, best.SquareDistance * (1 - 1e-12)) > 0, best.SquareDistance == 0);
    }
  }
}

TEST(MeshTree, FindsThoseNearAPoint) {
  const auto mesh = TriangleSoup(3000, 1);
  const ZorPolyMeshTree tree(*mesh);
  std::mt19937 random(5);
  // The filter the tree has to apply during its search. The closest triangle of all may be an even
  // one, so filtering the result afterwards wouldn't do.
  const auto isOdd = [](int number) { return number % 2 == 1; };
  for (int trial = 0; trial < 100; trial++) {
    const ZorMathPoint point = RandomPoint(random, 12);
    // A squared distance from 0 to 9, as it is compared with the squared distance of the foot.
    const double bound = trial % 10;
    std::set<int> near, found;
    ZorPolyFoot best, odd;
    for (int number = 1; number <= mesh->GetLargestTriangle(); number++) {
      const auto [a, b, c] = CornersOf(*mesh, number).Corner;
      ZorPolyTriangleFoot foot;
      if (ZorPolyPointTriangleDistance().Run(point, a, b, c, foot) != S_OK) continue;
      if (!isOdd(number)) continue;
      // Has to come before the test for the best, which skips the rest of the loop for triangles
      // that are near but not nearest.
      if (foot.SquareDistance <= bound) near.insert(number);
      if (best.Triangle && foot.SquareDistance >= best.SquareDistance) continue;
      static_cast<ZorPolyTriangleFoot&>(best) = foot;
      best.Triangle = number;
    }
    // A second visit to the same triangle makes the insertion fail, so this also proves that none
    // is reported twice.
    tree.VisitNear(point, bound, isOdd, [&](const ZorPolyFoot& foot) { EXPECT_TRUE(found.insert(foot.Triangle).second); });
    EXPECT_EQ(found, near);
    ASSERT_TRUE(tree.FindClosest(point, ZordoubleMax, isOdd, odd));
    EXPECT_EQ(odd.Triangle, best.Triangle);
  }
}

// The sphere touches the given point and has its centre in the given direction from it, at a
// distance equal to its radius. It grows until it meets a triangle that the judge accepts, or
// until it reaches the bound.
TEST(MeshTree, FitsTheLargestSphereBetweenTriangles) {
  for (const auto& mesh : {TriangleSoup(300, 4), SphereMesh(20, 30, 5, {3, 0, 0})}) {
    const ZorPolyMeshTree tree(*mesh);
    std::mt19937 random(6);
    int found = 0;
    for (int trial = 0; trial < 1000; trial++) {
      const ZorMathPoint point = RandomPoint(random, 8);
      const ZorMathDirection direction = RandomPoint(random, 1) - ZorMathPoint();
      // One triangle is turned down by the judge in each trial, and the sphere may grow through
      // it.
      const int leftOut = 1 + trial % mesh->GetLargestTriangle();
      const ZorPolyMeshTree::SphereLimits limits{.Bound = 6, .Enough = 0, .Margin = trial % 2 ? 0.3 : 0};
      std::vector<int> judged;
      // Notes each triangle offered and answers with the radius at which it counts. An infinite
      // answer takes it out of the running.
      const auto judge = [&](ZorPolySphereContact& contact, double) {
        judged.push_back(contact.Triangle);
        return contact.Triangle == leftOut ? ZorMathInfinite : contact.Radius;
      };
      ZorPolySphereContact contact;
      const bool isFound = tree.FindTangentSphere(point, direction, limits, judge, contact);
      // Without a contact the sphere of the largest radius allowed has to be free as well.
      const double radius = isFound ? contact.Radius : limits.Bound;
      const ZorMathPoint centre = point + radius * direction;
      for (int number = 1; number <= mesh->GetLargestTriangle(); number++) {
        const auto [a, b, c] = CornersOf(*mesh, number).Corner;
        ZorPolyTriangleFoot foot;
        ZorPolyPointTriangleDistance().Run(centre, a, b, c, foot);
        const double distance = std::sqrt(foot.SquareDistance);
        // No triangle but the one left out may come closer to the centre than the radius.
        EXPECT_TRUE(number == leftOut || distance >= radius * (1 - 1e-9)) << "it enters a triangle";
        const ZorMathPoint nearest = a + foot.Weight[1] * (b - a) + foot.Weight[2] * (c - a);
        // Triangles a little outside the sphere have to be offered to the judge too, up to the
        // margin. Those with their nearest place behind the plane through the point are not asked
        // for, since the sphere lies wholly ahead of it. With a margin of 0 only triangles inside
        // the sphere count. The factor 0.99 keeps cases right at the limit out.
        const bool isWithinMargin = distance < radius - 1e-9 + 0.99 * limits.Margin && (nearest - point) * direction > 1e-9;
        EXPECT_TRUE(!isWithinMargin || std::find(judged.begin(), judged.end(), number) != judged.end());
      }
      if (!isFound) continue;
      found++;
      const auto [a, b, c] = CornersOf(*mesh, contact.Triangle).Corner;
      const ZorMathPoint touched = a + contact.Weight[1] * (b - a) + contact.Weight[2] * (c - a);
      // The weights of the contact have to lead to a place on the surface of the sphere.
      EXPECT_NEAR(centre.DistanceTo(touched), radius, 1e-9 * (1 + radius));
    }
    EXPECT_GT(found, 500);
  }
}

TEST(MeshTree, FindsEveryHit) {
  for (const auto& mesh : {TriangleSoup(3000, 7), SphereMesh(20, 30, 5, {3, 0, 0})}) {
    const ZorPolyMeshTree tree(*mesh);
    std::mt19937 random(11);
    int total = 0;
    for (int trial = 0; trial < 1000; trial++) {
      const ZorMathPoint origin = RandomPoint(random, trial % 2 ? 12 : 1e4);
      // The random target lies at parameter 1/3, so the range from -0.1 to 0.4 reaches past it and
      // also a little behind the origin.
      ZorMathVector direction = 3 * (RandomPoint(random, 8) - origin);
      // Every tenth line runs along the x axis, where two components of the direction are exactly
      // zero.
      if (trial % 10 == 0) direction.Y = direction.Z = 0;
      std::vector<ZorPolyHit> hits;
      tree.FindHits(origin, direction, -0.1, 0.4, hits);
      std::vector<int> found, expected;
      for (const ZorPolyHit& hit : hits) {
        found.push_back(hit.Triangle);
        const auto [a, b, c] = CornersOf(*mesh, hit.Triangle).Corner;
        const ZorMathVector normal = ZorMathDirection((b - a) ^ (c - a));
        // The normal has unit length, so this is the distance of the hit from the triangle's
        // plane. Its tolerance grows with the direction, which is some 1e4 long when the origin is
        // far away.
        EXPECT_NEAR((origin + hit.Parameter * direction - a) * normal, 0, 1e-11 * (1 + direction.Norm()));
      }
      // Whether the line passes on one side of all three edges, by the volumes it spans with them.
      for (int number = 1; number <= mesh->GetLargestTriangle(); number++) {
        const auto [a, b, c] = CornersOf(*mesh, number).Corner;
        const double first = ((a - origin) ^ (b - origin)) * direction, second = ((b - origin) ^ (c - origin)) * direction,
                     third = ((c - origin) ^ (a - origin)) * direction;
        // All three volumes have the same sign when the line passes through the triangle,
        // whichever side it comes from.
        if (!((first > 0 && second > 0 && third > 0) || (first < 0 && second < 0 && third < 0))) continue;
        const ZorMathVector normal = (b - a) ^ (c - a);
        // Where the line meets the plane, in lengths of the direction, as the tree counts it.
        const double parameter = ((a - origin) * normal) / (direction * normal);
        if (parameter >= -0.1 && parameter <= 0.4) expected.push_back(number);
      }
      // The tree may report hits in another order, while the expected numbers rise.
      std::sort(found.begin(), found.end());
      EXPECT_EQ(found, expected);
      total += static_cast<int>(found.size());
    }
    EXPECT_GT(total, 500);
  }
}

// From inside a closed mesh every ray meets it, also one aimed at a vertex or along the plane of an edge.
TEST(MeshTree, NoRaySlipsThroughAnEdge) {
  const ZorMathPoint centre(0.1, 0.2, 0.3);
  const auto mesh = SphereMesh(24, 48, 7, centre);
  const ZorPolyMeshTree tree(*mesh);
  std::mt19937 random(13);
  std::uniform_real_distribution<double> share(0, 1);
  for (int trial = 0; trial < 200000; trial++) {
    const ZorPolyTriangle& triangle = mesh->GetTriangle(1 + trial % mesh->GetLargestTriangle());
    const ZorMathPoint start = mesh->GetPoint(triangle.Vertex[trial % 3]), end = mesh->GetPoint(triangle.Vertex[(trial + 1) % 3]);
    // Every fifth ray aims exactly at a vertex, the others at a random place on an edge.
    const ZorMathPoint aim = trial % 5 ? start + share(random) * (end - start) : start;
    // At most 3 times the square root of 3, about 5.2, from the centre, which is still inside the
    // mesh.
    const ZorMathPoint origin = trial % 7 ? centre + 3 * (RandomPoint(random, 1) - ZorMathPoint()) : centre;
    std::vector<ZorPolyHit> hits;
    tree.FindHits(origin, aim - origin, 0, 2, hits);
    ASSERT_FALSE(hits.empty()) << trial;
    // The direction reaches from the origin to the aim, so the surface is met at parameter 1. A
    // ray that slipped through would have no hit there.
    EXPECT_NEAR(hits.front().Parameter, 1, 1e-12);
  }
}

TEST(MeshTree, KeepsTheTrianglesOfARegion) {
  const auto mesh = SphereMesh(20, 30, 5);
  ZorMathBox region;
  region.AddInside(ZorMathPoint(4, -1, -1));
  region.AddInside(ZorMathPoint(9, 1, 1));
  // Only triangles that have to do with the region enter the tree, a small cap around x = 5.
  const ZorPolyMeshTree tree(*mesh, &region);
  EXPECT_GT(tree.GetNumberOfTriangles(), 10);
  EXPECT_LT(tree.GetNumberOfTriangles(), 100);
  ZorPolyFoot foot;
  ASSERT_TRUE(tree.FindClosest({-5, 0, 0}, ZordoubleMax, foot));
  // The whole sphere would have a triangle right beside this point. The cap on the other side is
  // more than 8 away.
  EXPECT_GT(foot.SquareDistance, 64);

  region = {};
  region.AddInside(ZorMathPoint(0, 0, 0));
  // The region is a single point at the centre, where no triangle is. A tree without triangles has
  // to answer every search with nothing found.
  const ZorPolyMeshTree empty(*mesh, &region);
  std::vector<ZorPolyHit> hits;
  empty.FindHits({}, {1, 0, 0}, 0, 100, hits);
  EXPECT_TRUE(hits.empty());
  EXPECT_FALSE(empty.FindClosest({}, ZordoubleMax, foot));
}

TEST(RayBox, EntersWhereItShould) {
  ZorMathBox box;
  box.AddInside(ZorMathPoint(2, -1, -1));
  box.AddInside(ZorMathPoint(3, 1, 1));
  const struct {
    ZorMathPoint Origin;
    ZorMathVector Direction;
    bool IsHit;
    // Counted in lengths of the direction: the box begins at x = 2, so a direction of length 2
    // enters it at 1. An origin inside the box gives 0.
    double Parameter;
  } cases[] = {
      {{0, 0, 0}, {1, 0, 0}, true, 2},   {{0, 0, 0}, {2, 0, 0}, true, 1},    {{2.5, 0, 0}, {0, 1, 0}, true, 0},
      {{0, 0, 0}, {-1, 0, 0}, false, 0}, {{0, 1.5, 0}, {1, 0, 0}, false, 0}, {{0, 1.05, 0}, {1, 0, 0}, true, 1.9},
  };
  for (const auto& [origin, direction, isHit, parameter] : cases) {
    ZorPolyRayBoxEntry entry;
    // Only the last row has a tolerance. It widens the box by 0.1 on every side, so the ray at y =
    // 1.05 hits, and enters at 1.9 instead of 2.
    EXPECT_EQ(ZorPolyRayAABBIntersector(isHit && origin.Y > 0 ? 0.1 : 0, 0).Run(origin, direction, box, entry), S_OK);
    EXPECT_EQ(entry.IsHit, isHit);
    // A miss is no error: the call still succeeds, and the parameter is -1.
    EXPECT_NEAR(entry.Parameter, isHit ? parameter : -1, 1e-15);
  }
  ZorPolyRayBoxEntry entry;
  // Without a direction, or with a box that holds nothing, there is no question to answer, and the
  // call fails.
  EXPECT_LT(ZorPolyRayAABBIntersector().Run({}, {}, box, entry), 0);
  EXPECT_LT(ZorPolyRayAABBIntersector().Run({}, {1, 0, 0}, {}, entry), 0);
}

}  // namespace
