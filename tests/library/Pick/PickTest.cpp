/*
 * Shoots rays at bodies through a pick operator and checks what they hit, how far away and in
 * which part. Bodies are added with a placement, mesh settings and a part number; then Cast picks
 * and copies the results into plain records for the tests to compare. Further tests cover repeated
 * rays, bodies changed between picks, recording for another process, and agreement with
 * OpenCASCADE's exact intersections. Depth level and aperture radius stay set on an operator, so
 * the order of the setters and casts within a test matters.
 */
#include <unistd.h>
#include <BRepPrimAPI_MakeBox.hxx>
#include <BRepPrimAPI_MakeSphere.hxx>
#include <IntCurvesFace_ShapeIntersector.hxx>

#include <cmath>
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <random>

#include "ZorPickOperator.h"
#include "library/BasicTopology/Fixture.h"
#include "support/Models.h"
#include "support/Replay.h"
#include "topology/ZorReplayReader.h"
#include "topology/ZorReplayRecorder.h"

class Pick : public BasicTopology {
 protected:
  struct Found {
    ZorGeometry* Geometry;
    double Distance, FromRay, Orthogonality;
    std::uint64_t Part;
  };
  static std::vector<Found> Cast(ZorPickOperator& ioPick, const ZorMathPoint& iFrom, const ZorMathVector& iDirection) {
    // A ray that hits nothing also returns 0 and then gives an empty list. Tests that expect
    // another code call Pick directly.
    EXPECT_EQ(ioPick.Pick(iFrom, iDirection), 0);
    ZorPickResultIterator* results = nullptr;
    ioPick.GetResultIterator(&results);
    // The iterator belongs to the caller, and this deletes it on return. The loop below also copes
    // with a pointer that stayed null.
    const std::unique_ptr<ZorPickResultIterator> owned(results);
    std::vector<Found> all;
    for (; results && !results->IsDone(); results->Next()) {
      Found found{};
      results->GetCurrent()->GetGeometry(found.Geometry);
      results->GetCurrent()->GetDistanceFromViewPoint(found.Distance);
      results->GetCurrent()->GetDistanceFromRay(found.FromRay);
      results->GetCurrent()->GetOrthogonalityIndex(found.Orthogonality);
      results->GetCurrent()->GetPartId(found.Part);
      all.push_back(found);
    }
    return all;
  }
  // Keeps the order of the results, so the distances can be compared one by one, nearest first.
  static std::vector<double> DistancesOf(const std::vector<Found>& iFound, int iType) {
    std::vector<double> distances;
    for (const Found& found : iFound)
      if (found.Geometry->IsATypeOf(iType)) distances.push_back(found.Distance);
    return distances;
  }
  static void ExpectDistances(const std::vector<Found>& iFound, int iType, const std::vector<double>& iExpected) {
    const std::vector<double> distances = DistancesOf(iFound, iType);
    // A different count ends this helper before the loop could read past the shorter list, but the
    // calling test goes on.
    ASSERT_EQ(distances.size(), iExpected.size());
    for (std::size_t i = 0; i < distances.size(); i++) EXPECT_NEAR(distances[i], iExpected[i], 1e-9);
  }
  std::unique_ptr<ZorPickOperator> NewPick() { return std::unique_ptr<ZorPickOperator>(ZorCreatePickOperator(*Newest)); }
  const ZorTessSettings Fine{0.01f, 1e30f, 0.3f};
  const ZorMathTransformation Here;
};

TEST_F(Pick, NearestFirst) {
  const ZorBody* const ball = ZorCreateBodyFromShape(Factory, BRepPrimAPI_MakeSphere(10).Shape());
  const ZorBody* const cube = ZorCreateBodyFromShape(Factory, BRepPrimAPI_MakeBox(1, 1, 1).Shape());
  const std::unique_ptr<ZorPickOperator> balls = NewPick(), cubes = NewPick();
  EXPECT_EQ(cubes->Pick({0, 0, 0}, {1, 0, 0}), 1);
  // An instance places a body added earlier, so it fails while there is none.
  EXPECT_EQ(cubes->AddBodyInstance(&Here, 1), E_FAIL);
  EXPECT_EQ(balls->AddBody(ball, &Here, &Fine, 7), S_OK);
  EXPECT_EQ(cubes->AddBody(cube, &Here, &Fine, 7), S_OK);

  const std::vector<Found> onBall = Cast(*balls, {15, 0.1, 0.2}, {-1, 0, 0});
  ASSERT_FALSE(onBall.empty());
  // Flat triangles between points of the sphere lie inside it, so the mesh cannot be nearer than
  // 5. The exact sphere would be met at about 5.0025, and the upper bound leaves room for the sag.
  EXPECT_GE(onBall[0].Distance, 5 - 1e-9);
  EXPECT_LE(onBall[0].Distance, 5.02);
  EXPECT_EQ(onBall[0].Part, 7u);

  // Without a depth level set, the nearest face alone is reported. Level 0 below gives the far
  // side at 6 as well, and the refused 2 changes nothing.
  ExpectDistances(Cast(*cubes, {-5, 0.5, 0.4}, {1, 0, 0}), ZorType::Face, {5});
  EXPECT_EQ(cubes->SetMaxDepthLevel(2), E_FAIL);
  EXPECT_EQ(cubes->SetMaxDepthLevel(0), S_OK);
  const std::vector<Found> through = Cast(*cubes, {-5, 0.5, 0.4}, {1, 0, 0});
  ExpectDistances(through, ZorType::Face, {5, 6});
  // What lies above the face comes with it.
  for (const int type : {ZorType::Shell, ZorType::Volume, ZorType::Body}) ExpectDistances(through, type, {5, 6});
  EXPECT_TRUE(Cast(*cubes, {-5, 2, 0.5}, {1, 0, 0}).empty());
  // Not a unit vector: distances stay lengths.
  ExpectDistances(Cast(*cubes, {-5, 0.5, 0.4}, {20, 0, 0}), ZorType::Face, {5, 6});
}

TEST_F(Pick, PlacedAndScaled) {
  const ZorBody* const cube = ZorCreateBodyFromShape(Factory, BRepPrimAPI_MakeBox(1, 1, 1).Shape());
  const std::unique_ptr<ZorPickOperator> pick = NewPick();
  // Twice as large from x = 10 on; a plain one behind it, from x = 20 on.
  const ZorMathTransformation large({{2, 0, 0}, {0, 2, 0}, {0, 0, 2}}, {10, 0, 0}),
      behind({{1, 0, 0}, {0, 1, 0}, {0, 0, 1}}, {20, 0, 0});
  pick->SetMaxDepthLevel(0);
  pick->AddBody(cube, &large, &Fine, 1);
  // The doubled cube reaches from x = 10 to 12. Distances are measured in the space of the ray and
  // not in that of the unscaled cube.
  ExpectDistances(Cast(*pick, {0, 0.6, 0.3}, {1, 0, 0}), ZorType::Face, {10, 12});
  // Added after a pick, and hit by the next one. Both placements keep their part, also within one aperture.
  pick->AddBodyInstance(&behind, 2);
  pick->SetApertureRadius(0.25);
  const std::vector<Found> found = Cast(*pick, {0, 0.6, 0.4}, {1, 0, 0});
  ExpectDistances(found, ZorType::Face, {10, 12, 20, 21});
  // The first placement ends at 12 and the second begins at 20, so 15 tells them apart.
  for (const Found& one : found) EXPECT_EQ(one.Part, one.Distance < 15 ? 1u : 2u);
}

TEST_F(Pick, EdgesAndVerticesWithinTheAperture) {
  const std::unique_ptr<ZorPickOperator> pick = NewPick();
  pick->AddBody(Polyline({{5, 0, -3}, {5, 0, 3}}), &Here, &Fine, 1);
  struct Case {
    double Offset, Radius, FromRay;  // -1: no hit
  };
  // The radius is an open bound: an offset of 0.3 is found within 0.5 but not within 0.3. With
  // radius 0 even a ray straight through the edge finds nothing.
  for (const Case& test : {Case{0.3, 0.5, 0.3}, Case{0.3, 0.3, -1}, Case{0, 0, -1}}) {
    pick->SetApertureRadius(test.Radius);
    const std::vector<Found> found = Cast(*pick, {0, test.Offset, 0}, {1, 0, 0});
    ASSERT_EQ(found.empty(), test.FromRay < 0);
    if (found.empty()) continue;
    EXPECT_TRUE(found[0].Geometry->IsATypeOf(ZorType::Edge));
    EXPECT_NEAR(found[0].Distance, 5, 1e-12);
    EXPECT_NEAR(found[0].FromRay, test.FromRay, 1e-12);
    EXPECT_NEAR(found[0].Orthogonality, 1, 1e-12);
  }
  // Beside the view point the segment is nearest to that, not where the lines meet.
  const std::unique_ptr<ZorPickOperator> beside = NewPick();
  beside->SetApertureRadius(0.25);
  beside->AddBody(Polyline({{-1, 0.1, 0}, {1, 0.3, 0}}), &Here, &Fine, 1);
  const std::vector<Found> found = Cast(*beside, {0, 0, 0}, {1, 0, 0});
  ASSERT_FALSE(found.empty());
  EXPECT_NEAR(found[0].Distance, 0, 1e-12);
  // The segment lies on y = 0.2 + 0.1 x, which is 0.2 / sqrt(1.01) from the origin, about 0.199
  // and so within the aperture. Its nearest point has x of about -0.02, just behind the view
  // point, hence the distance 0. The lines themselves would meet at x = -2, off the segment.
  EXPECT_NEAR(found[0].FromRay, 0.2 / std::sqrt(1.01), 1e-12);

  // The corner of a cube before the faces behind it.
  const std::unique_ptr<ZorPickOperator> corner = NewPick();
  corner->SetApertureRadius(0.1);
  corner->AddBody(ZorCreateBodyFromShape(Factory, BRepPrimAPI_MakeBox(1, 1, 1).Shape()), &Here, &Fine, 1);
  // The ray passes about 0.036 from the corner at the origin, well within the aperture, and also
  // meets the face at x = 0.
  const std::vector<Found> near = Cast(*corner, {-5, 0.02, 0.03}, {1, 0, 0});
  ASSERT_FALSE(near.empty());
  EXPECT_EQ(DistancesOf(near, ZorType::Face).size(), 1u);
  EXPECT_GT(DistancesOf(near, ZorType::Edge).size(), 0u);
}

// After some rays all faces are searched as one: rays through corners, along edges and along faces must find the same as before.
TEST_F(Pick, ManyRaysChangeNoAnswer) {
  const std::unique_ptr<ZorPickOperator> pick = NewPick();
  pick->AddBody(ZorCreateBodyFromShape(Factory, BRepPrimAPI_MakeBox(1, 1, 1).Shape()), &Here, &Fine, 1);
  std::vector<std::vector<Found>> first;
  for (int round = 0; round < 3; round++) {
    std::size_t ray = 0;
    for (const double y : {0.0, 0.3, 1.0, 1.1})
      for (const double z : {0.0, 0.5, 1.0})
        for (const ZorMathVector& direction : {ZorMathVector(1, 0, 0), ZorMathVector(4, -1, 0), ZorMathVector(-4, 2, 1)}) {
          // Starting two direction vectors back leads each ray through (1, y, z). That is a corner
          // for y = z = 0, a point on an edge for y = 0.3 and z = 0, and outside the cube for y =
          // 1.1.
          const std::vector<Found> found = Cast(*pick, ZorMathPoint(1, y, z) - 2 * direction, direction);
          if (round == 0) first.push_back(found);
          // Each round shoots its 36 rays in the same order, so a running index finds the earlier
          // answer. The first round has just stored its own, which must happen before the
          // reference is taken, as push_back may move the elements.
          const std::vector<Found>& expected = first[ray++];
          ASSERT_EQ(found.size(), expected.size());
          for (std::size_t i = 0; i < found.size(); i++) {
            EXPECT_EQ(found[i].Geometry, expected[i].Geometry);
            EXPECT_NEAR(found[i].Distance, expected[i].Distance, 1e-12);
            EXPECT_NEAR(found[i].Orthogonality, expected[i].Orthogonality, 1e-12);
          }
        }
    // The answers do not matter here: these rays raise the count between rounds, so that later
    // rounds meet the operator after many picks.
    for (int i = 0; i < 100; i++) pick->Pick({-1, 0.4, 0.4}, {1, 0, 0});
  }
}

TEST_F(Pick, ChangedBodiesAreSeenAnew) {
  ZorBody* const body = Polyline({{5, 0, -3}, {5, 0, 3}});
  const std::unique_ptr<ZorPickOperator> pick = NewPick();
  pick->SetApertureRadius(0.1);
  pick->AddBody(body, &Here, &Fine, 1);
  EXPECT_FALSE(Cast(*pick, {0, 0, 0}, {1, 0, 0}).empty());
  // The body changes after a pick and is not added again. The new line at y = 9 is far outside the
  // aperture of the old one, so a hit must come from the changed body.
  body->AddDomain(Polyline({{2, 9, -3}, {2, 9, 3}})->GetDomain(1));
  EXPECT_FALSE(Cast(*pick, {0, 9, 0}, {1, 0, 0}).empty());
}

// In debug mode a pick operator can be told to keep copies of its bodies and to record itself when it goes.
TEST_F(Pick, TellsWhenAFaceIsMissing) {
  const ZorBody* const near = ZorCreateBodyFromShape(Factory, BRepPrimAPI_MakeBox(1000, 1000, 1000).Shape());
  const ZorBody* const far = ZorCreateBodyFromShape(Factory, BRepPrimAPI_MakeBox(gp_Pnt(0, 0, 2000), 10, 10, 10).Shape());
  const std::unique_ptr<ZorPickOperator> pick = NewPick();
  const ZorTessSettings tooFine(0.1f, 0.01f, 1);
  pick->AddBody(near, &Here, &tooFine, 1);
  pick->AddBody(far, &Here, &Fine, 2);
  // The near cube stands in the way, but its settings are too fine for its size. The return of 1
  // tells that something is missing, while the far cube is still reported, at 10 + 2000.
  EXPECT_EQ(pick->Pick({4, 5, -10}, {0, 0, 1}), 1);
  ZorPickResultIterator* results = nullptr;
  ASSERT_EQ(pick->GetResultIterator(&results), S_OK);
  const std::unique_ptr<ZorPickResultIterator> owned(results);
  double distance = 0;
  results->GetCurrent()->GetDistanceFromViewPoint(distance);
  EXPECT_NEAR(distance, 2010, 1e-9);
  // The missing mesh matters just to rays that could meet it: this one starts above both cubes and
  // returns 0.
  EXPECT_EQ(pick->Pick({4, 5, 3000}, {0, 0, 1}), 0) << "away from both";
}

TEST_F(Pick, RecordedRaysGiveTheSameElsewhere) {
  const ZorBody* const cube = ZorCreateBodyFromShape(Factory, BRepPrimAPI_MakeBox(1, 1, 1).Shape());
  const ZorBody* const ball = ZorCreateBodyFromShape(Factory, BRepPrimAPI_MakeSphere(10).Shape());
  const ZorMathTransformation there({{1, 0, 0}, {0, 1, 0}, {0, 0, 1}}, {30, 0, 0});
  constexpr const char* switches[] = {"ZorMathDebugMode", "ZorPickOperatorRecordMode"};
  // Set before the operator is made, and removed before the test can skip, so that later tests do
  // not record.
  for (const char* one : switches) setenv(one, "1", 1);
  const std::string report = ReplayElsewhere([&] {
    // The operator lives inside the callback because it records itself when it is destroyed.
    const std::unique_ptr<ZorPickOperator> pick = NewPick();
    EXPECT_EQ(pick->AddBody(cube, &Here, &Fine, 7), S_OK);
    EXPECT_EQ(pick->AddBodyInstance(&there, 8), S_OK);
    EXPECT_EQ(pick->AddBody(ball, &there, &Fine, 9), S_OK);
    pick->SetMaxDepthLevel(0);
    pick->SetApertureRadius(0.1);
    // Two faces each from the cube at 0 to 1, its instance at 30 to 31, and the ball from 20 to
    // 40.
    EXPECT_EQ(DistancesOf(Cast(*pick, {-5, 0.5, 0.5}, {1, 0, 0}), ZorType::Face).size(), 6U);
    // Passes 0.05 beside the cube, so the aperture of 0.1 is what finds it.
    EXPECT_FALSE(Cast(*pick, {-5, 1.05, 0.5}, {1, 0, 0}).empty());
    EXPECT_TRUE(Cast(*pick, {-5, 50, 0.5}, {1, 0, 0}).empty());
  });
  for (const char* one : switches) unsetenv(one);
  if (report.empty()) GTEST_SKIP() << "the replay program is not built";
  // All three rays belong to one operator, which counts as one record.
  EXPECT_EQ(report, "1 the same, 0 different, 0 refused");
}

TEST_F(Pick, RecordsThatAskForAnEndlessMeshAreRefused) {
  const ZorBody* const cube = ZorCreateBodyFromShape(Factory, BRepPrimAPI_MakeBox(1, 1, 1).Shape());
  constexpr const char* switches[] = {"ZorMathDebugMode", "ZorPickOperatorRecordMode"};
  // The process id keeps test processes that run side by side from writing to the same file.
  const std::string file = testing::TempDir() + "Pick." + std::to_string(getpid());
  const float infinite = static_cast<float>(ZorMathInfinite);
  // An empty text stands for a record that is accepted.
  const std::pair<ZorTessSettings, const char*> cases[] = {
      {{0.1f, infinite, 0.5f}, ""},
      {{0.1f, 1e-37f, 0.5f}, "mesh settings too fine for the body"},
      {{0.1f, infinite, 0}, "mesh settings too fine for the body"},
  };
  for (const auto& [settings, refusal] : cases) {
    for (const char* one : switches) setenv(one, "1", 1);
    ASSERT_TRUE(ZorReplayRecorder::Start(file.c_str()));
    // The temporary operator is destroyed at the end of this statement, so its record is written
    // before Stop. Adding the body succeeds with any of these settings; the refusal comes on
    // reading.
    EXPECT_EQ(NewPick()->AddBody(cube, &Here, &settings, 7), S_OK);
    ASSERT_TRUE(ZorReplayRecorder::Stop());
    for (const char* one : switches) unsetenv(one);
    std::ifstream stream(file, std::ios::binary);
    ZorReplayReader reader(stream);
    ASSERT_TRUE(reader.Next());
    EXPECT_STREQ(reader.GetRefusal(), refusal);
    EXPECT_EQ(reader.GetOperator() != nullptr, *refusal == 0);
  }
  std::filesystem::remove(file);
}

// The engine meets the exact faces. Rays that graze a face or its border may differ, and are counted.
TEST_F(Pick, AgreesWithTheExactFacesOfParts) {
  std::mt19937 random(3);
  const double sag = 0.05;
  for (const PartModel& part : PartModels()) {
    const TopoDS_Shape shape = ReadPart(part.Name);
    if (shape.IsNull()) GTEST_SKIP() << "no parts here";
    SCOPED_TRACE(part.Name);
    const ZorBody* const body = ZorCreateBodyFromShape(Factory, shape);
    const std::unique_ptr<ZorPickOperator> pick = NewPick();
    const ZorTessSettings settings(static_cast<float>(sag), 1e30f, 0.3f);
    pick->AddBody(body, &Here, &settings, 1);
    IntCurvesFace_ShapeIntersector exact;
    exact.Load(shape, 1e-7);
    const ZorMathPoint low = body->GetBoundingBox().GetLow(), high = body->GetBoundingBox().GetHigh();
    std::uniform_real_distribution<double> any(0, 1);
    const auto inside = [&] {
      return ZorMathPoint(low.X + any(random) * (high.X - low.X), low.Y + any(random) * (high.Y - low.Y),
                          low.Z + any(random) * (high.Z - low.Z));
    };
    int grazing = 0, hits = 0;
    constexpr int rays = 300;
    for (int ray = 0; ray < rays; ray++) {
      const ZorMathPoint target = inside();
      const ZorMathDirection direction = inside() - target;
      // The target lies in the bounding box, so three diagonals back is outside the part and no
      // face is left behind the start.
      const ZorMathPoint from = target - direction * (3 * (high - low).Norm());
      const std::vector<Found> found = Cast(*pick, from, direction);
      exact.PerformNearest(gp_Lin(gp_Pnt(from.X, from.Y, from.Z), gp_Dir(direction.X, direction.Y, direction.Z)), 0, 1e6);
      const bool isHit = exact.IsDone() && exact.NbPnt() > 0;
      hits += isHit;
      // Across a face that the ray meets at a flat angle the sag counts for more.
      const double slack = found.empty() ? 0 : 2 * sag / std::max(std::abs(found[0].Orthogonality), 0.02) + 1e-6;
      // Counts a ray when one side hits and the other does not, or when the distances differ by
      // more than the slack. Met head-on, the slack is 2 * 0.05 = 0.1; it grows to 5 at an index
      // of 0.02 and no further. The order of the tests ensures that found[0] and WParameter(1) are
      // read when both sides have a hit.
      grazing += isHit == found.empty() || (isHit && std::abs(found[0].Distance - exact.WParameter(1)) > slack);
    }
    // More than 75 of the 300 rays must hit, or agreement on misses could carry the test. At most
    // 3 may differ.
    EXPECT_GT(hits, rays / 4);
    EXPECT_LE(grazing, rays / 100);
  }
}
