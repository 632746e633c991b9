/*
 * Checks skeletons, where a bone stands for a run of coupled points and a joint for the place
 * where bones meet, and the steps that lead to them. Polyhedra, a ring and an open chain go
 * through the skeleton builder as a whole. The later tests take single stages: index pairs that
 * grow into runs, runs that compete for the same points, runs that merge, and couples at a corner
 * of a line.
 */
#include <cmath>
#include <set>

#include "SkeletonFixture.h"

namespace {

struct Polyhedron {
  const char* Name;
  std::vector<std::vector<int>> Faces;  // vertices, counter-clockwise from outside
};
class PolyhedronSkeletons : public Skeletons, public testing::WithParamInterface<Polyhedron> {};

TEST_P(PolyhedronSkeletons, HaveABoneForEachEdgeAndAJointForEachVertex) {
  BuildPolyhedron(GetParam().Faces);
  std::map<int, std::size_t> degrees;
  std::size_t sides = 0;
  for (const std::vector<int>& ring : GetParam().Faces)
    for (const int vertex : ring) {
      // A vertex is in as many faces as it has edges, so this count is also the number of bones to
      // expect at its joint.
      ++degrees[vertex];
      ++sides;
    }

  // Each edge is a side of two faces: a cube has 24 sides and so 12 bones.
  ASSERT_EQ(Skeleton.GetBones().size(), sides / 2);
  ASSERT_EQ(Skeleton.GetJoints().size(), degrees.size());
  // The vertex where the extract of that side ends.
  const auto vertexAt = [&](const ZorAutoBaseSkeletonCartilage& end) {
    // The number of a bone end is also the number of a side of its couple. The two sides run in
    // opposite directions, so each has its last point at a different end.
    const ZorAutoBasePolyLineExtract* const extract = end.GetBone()->GetExtractCouple()->GetExtract(end.GetBoneEnd());
    int first = 0, last = 0;
    extract->GetIndexRange(first, last);
    EXPECT_EQ(last - first, PerEdge - 1);
    std::size_t face = 0;
    while (Lines[face].get() != extract->GetPolyLine()) ++face;
    const std::vector<int>& ring = GetParam().Faces[face];
    // Side i of a ring covers the points 4i + 1 to 4i + 4 and ends at vertex i + 1. A last point
    // of 8 gives place 2, and 12 in a triangle gives 3, which wraps to 0.
    return ring[static_cast<std::size_t>(last / PerEdge) % ring.size()];
  };
  std::set<int> met;
  for (const auto& joint : Skeleton.GetJoints()) {
    std::set<int> vertices;
    std::size_t ends = 0, gaps = 0;
    for (const auto& cartilage : joint->GetCartilages()) {
      // One step forward and one back around the joint must lead to the same cartilage.
      EXPECT_EQ(joint->GetNeighbourCartilage(joint->GetNeighbourCartilage(cartilage.get(), 1), -1), cartilage.get());
      // A cartilage with a free extract fills the gap between two bones along one face and has no
      // bone to look at.
      if (cartilage->GetFreeExtract()) {
        ++gaps;
        continue;
      }
      ASSERT_NE(cartilage->GetBone(), nullptr);
      EXPECT_EQ(cartilage->GetBone()->GetCartilage(cartilage->GetBoneEnd()), cartilage.get());
      vertices.insert(vertexAt(*cartilage));
      ++ends;
    }
    // All bone ends at a joint must name the same vertex.
    ASSERT_EQ(vertices.size(), 1U);
    // No vertex may have two joints. As the numbers are equal, each vertex then has exactly one.
    EXPECT_TRUE(met.insert(*vertices.begin()).second);
    EXPECT_EQ(ends, degrees[*vertices.begin()]);
    EXPECT_EQ(gaps, ends);
  }
}
// The names become part of the test names, so they must be unique and free of blanks.
INSTANTIATE_TEST_SUITE_P(
    Convex, PolyhedronSkeletons,
    testing::Values(Polyhedron{"Tetrahedron", {{0, 1, 2}, {0, 3, 1}, {1, 3, 2}, {2, 3, 0}}},
                    Polyhedron{"Cube", {{0, 3, 2, 1}, {4, 5, 6, 7}, {0, 1, 5, 4}, {1, 2, 6, 5}, {2, 3, 7, 6}, {3, 0, 4, 7}}},
                    Polyhedron{"Prism", {{0, 2, 1}, {3, 4, 5}, {0, 1, 4, 3}, {1, 2, 5, 4}, {2, 0, 3, 5}}},
                    Polyhedron{"Octahedron",
                               {{0, 1, 4}, {1, 2, 4}, {2, 3, 4}, {3, 0, 4}, {1, 0, 5}, {2, 1, 5}, {3, 2, 5}, {0, 3, 5}}}),
    [](const auto& polyhedron) { return polyhedron.param.Name; });

TEST_F(Skeletons, ARingAroundAHoleHasNoJoint) {
  AddPolyLine(12, true);
  AddPolyLine(12, true);
  // The lines run against each other: point 1 meets 12, and 12 meets 1.
  for (int i = 1; i <= 12; ++i) Join(0, i, 1, 13 - i);
  Build();
  ASSERT_EQ(Skeleton.GetBones().size(), 1U);
  EXPECT_TRUE(Skeleton.GetBones()[0]->GetExtractCouple()->IsClosed());
  EXPECT_TRUE(Skeleton.GetJoints().empty());
}

TEST_F(Skeletons, AnOpenChainNeedsLongGapsAtItsEnds) {
  // With 1 the extracts reach the outer ends of the short lines, 1 to 3 and 8 to 10. With 3 they
  // are 3 to 5 and 6 to 8, which leaves two free points beyond each.
  for (const int free : {1, 3}) {
    ZorAutoBaseSkeleton skeleton(&Oracle);
    const auto along = MakePolyLine(std::vector<int>(20, 0), false), first = MakePolyLine(std::vector<int>(10, 0), false),
               second = MakePolyLine(std::vector<int>(10, 0), false);
    ExtractCouple ofFirst(&Oracle, 1), ofSecond(&Oracle, 1);
    const auto add = [](ExtractCouple& couple, int side, const ZorAutoBasePolyLine& line, int from, int to) {
      auto extract = line.GetExtractContainer()->CreateExtract(from, to);
      // The bare pointer is taken before the move, which leaves the local one empty.
      couple.SetExtract(side, extract.get());
      line.GetExtractContainer()->AddExtract(std::move(extract));
    };
    add(ofFirst, 1, *along, 5, 8);
    add(ofFirst, 2, *first, free, free + 2);
    add(ofSecond, 1, *along, 12, 15);
    add(ofSecond, 2, *second, 9 - free, 11 - free);
    ZorListPtr<ExtractCouple> couples(&ofFirst);
    couples.Append(&ofSecond);
    ZorListPtr<ZorAutoBasePolyLineExtractContainer> containers;
    for (const auto* const line : {&along, &first, &second}) containers.Append((*line)->GetExtractContainer());
    ZorAutoBaseSkeletonBuilder(&Oracle).CreateSkeleton(containers, couples, skeleton);
    // On the long line the points 9 to 11 are free in both passes, so that gap alone makes no
    // joint.
    ASSERT_EQ(skeleton.GetJoints().size(), free < 3 ? 0U : 1U);
    if (free < 3) continue;
    const auto& cartilages = skeleton.GetJoints()[0]->GetCartilages();
    ASSERT_EQ(cartilages.size(), 6U);
    EXPECT_EQ(cartilages[1]->GetBone(), ofFirst.GetBone());
    EXPECT_EQ(cartilages[3]->GetBone(), ofSecond.GetBone());
    // The chain is open here: this cartilage closes the circle around the joint with neither a
    // bone nor free points.
    EXPECT_EQ(cartilages[5]->GetBone(), nullptr);
    EXPECT_EQ(cartilages[5]->GetFreeExtract(), nullptr);
  }
}

TEST_F(Skeletons, PairsOfIndicesGrowRuns) {
  const ZorAutoBaseSubInterval start(&Oracle, 1, 30, false);
  // The interval only tells the set how long and how open both lines are. It is no run yet, as the
  // first pair below makes the count 1.
  ZorAutoBaseSubIntervalCoupleSet set(start, start);
  struct Case {
    int First, Second, NbCouples;
    std::array<int, 4> Runs;  // of the first couple, from and to on each side
  };
  // The second side may grow at either end: 11 goes before 12, and later 13 goes after it. A
  // repeated pair changes nothing, and 9 with 20 touches no run and starts another.
  for (const Case& now : {Case{5, 12, 1, {5, 5, 12, 12}},
                          {6, 11, 1, {5, 6, 11, 12}},
                          {6, 11, 1, {5, 6, 11, 12}},
                          {9, 20, 2, {5, 6, 11, 12}},
                          {7, 13, 2, {5, 7, 11, 13}}}) {
    set.AddPointCouple(now.First, now.Second);
    ASSERT_EQ(static_cast<int>(set.GetCouples().size()), now.NbCouples);
    const ZorAutoBaseSubInterval &one = set.GetCouples()[0]->GetSubInterval(1), &two = set.GetCouples()[0]->GetSubInterval(2);
    EXPECT_EQ((std::array{one.GetStart(), one.GetLast(), two.GetStart(), two.GetLast()}), now.Runs);
  }
}

TEST_F(Skeletons, RunsInConflictShareOutOrOneGoes) {
  using Ends = std::array<int, 4>;  // from and to on each side
  const auto make = [&](const Ends& iEnds) {
    ZorAutoBaseSubInterval sides[2] = {{&Oracle, iEnds[0], 20, false}, {&Oracle, iEnds[2], 20, false}};
    // The ends of side 0 are at 0 and 1 in the array, those of side 1 at 2 and 3.
    for (const std::size_t side : {0U, 1U}) sides[side].ExtendTo(iEnds[2 * side + 1], 1);
    return ZorAutoBaseSubIntervalCouple(sides[0], sides[1]);
  };
  const auto endsOf = [](const ZorAutoBaseSubIntervalCouple& iCouple) {
    const ZorAutoBaseSubInterval &one = iCouple.GetSubInterval(1), &two = iCouple.GetSubInterval(2);
    return Ends{one.GetStart(), one.GetLast(), two.GetStart(), two.GetLast()};
  };
  struct Case {
    const char* Name;
    Ends First, Second;
    bool FirstGoes, SecondGoes;
    Ends FirstAfter, SecondAfter;
  };
  // For equal runs the other side decides: 11 to 13 is shorter than 1 to 5 and loses, 11 to 18 is
  // longer and wins. A run inside another goes even if its other side is longer, here 9 points
  // against 4. Where 1 to 5 and 4 to 8 overlap, each keeps one of the shared points 4 and 5. A run
  // that goes keeps its ends, and only the flag tells.
  for (const Case& now : {Case{"equal", {1, 5, 1, 5}, {1, 5, 11, 13}, false, true, {1, 5, 1, 5}, {1, 5, 11, 13}},
                          {"equal, the second longer", {1, 5, 1, 5}, {1, 5, 11, 18}, true, false, {1, 5, 1, 5}, {1, 5, 11, 18}},
                          {"inside", {2, 4, 1, 9}, {1, 6, 12, 15}, true, false, {2, 4, 1, 9}, {1, 6, 12, 15}},
                          {"overlap", {1, 5, 1, 5}, {4, 8, 11, 15}, false, false, {1, 4, 1, 5}, {5, 8, 11, 15}}}) {
    SCOPED_TRACE(now.Name);
    ZorAutoBaseSubIntervalCouple first = make(now.First), second = make(now.Second);
    bool firstGoes = false, secondGoes = false;
    EXPECT_TRUE(first.ResolveConflict(second, {{1, 1}, {2, 2}}, firstGoes, secondGoes));
    EXPECT_EQ(std::pair(firstGoes, secondGoes), std::pair(now.FirstGoes, now.SecondGoes));
    EXPECT_EQ(endsOf(first), now.FirstAfter);
    EXPECT_EQ(endsOf(second), now.SecondAfter);
  }
}

// Between the runs two points of the second poly-line have no partner, or one of them has it elsewhere.
TEST_F(Skeletons, RunsBesideEachOtherAreOneUnlessSomethingElseComesBetween) {
  for (int i = 0; i < 3; ++i) AddPolyLine(20, false);
  // Points 1 to 3 meet 11 to 13 and points 4 to 6 meet 16 to 18, so 14 and 15 are left between the
  // runs.
  for (int i = 1; i <= 6; ++i) Join(0, i, 1, i <= 3 ? 10 + i : 12 + i);
  for (const std::size_t expected : {1U, 2U}) {
    // The second pass gives point 14 a partner on the third line, which must keep the runs apart.
    if (expected == 2) Join(1, 14, 2, 5);
    const auto unified = ZorAutoBaseUnifiedPointCouples::New(PointCouples[0].get());
    // The couple with the third line is offered as well, but it must not add a run between the
    // first two.
    for (const auto& couple : PointCouples) unified->AddCouple(couple.get());
    EXPECT_EQ(unified->GetRuns().GetCouples().size(), 2U);
    unified->ResolveSelfConflicts();
    ASSERT_EQ(unified->GetRuns().GetCouples().size(), expected);
    // A merged run ends at 18, while the first of two separate runs still ends at 13.
    EXPECT_EQ(unified->GetRuns().GetCouples()[0]->GetSubInterval(2).GetLast(), expected == 1 ? 18 : 13);
  }
}

TEST_F(Skeletons, CouplesKnowWhereTheirLinesTurn) {
  // One angle on each side of the limit of 45 degrees.
  for (const double turn : {40., 50.}) {  // degrees
    const ZorMathVector on(std::cos(turn * M_PI / 180), std::sin(turn * M_PI / 180), 0);
    const ZorMathPoint corner(2, 0, 0);
    ZorAutoBaseFrontier frontier = MakeFrontier({{0, 0, 0}, {1, 0, 0}, corner, corner + on, corner + 2 * on}, false);
    ZorAutoBasePolyLine line(&Oracle, nullptr);
    line.InitFromFrontier(&frontier, nullptr, false, nullptr);
    const auto other = MakePolyLine(std::vector<int>(5, 0), false);
    std::vector<std::unique_ptr<PointCouple>> couples;
    for (int i = 1; i <= 5; ++i) {
      couples.push_back(std::make_unique<PointCouple>(&Oracle, 2));
      couples.back()->SetPoint(1, line.GetPolyPoint(i), nullptr);
      couples.back()->SetPoint(2, other->GetPolyPoint(i), nullptr);
      for (const int side : {1, 2}) couples.back()->GetPoint(side)->AddCouple(couples.back().get());
    }
    // The couple at point 2 is beside the corner, not on it, and sees no turn.
    EXPECT_FALSE(couples[1]->HasSharpTurnNearPoints());
    EXPECT_EQ(couples[2]->HasSharpTurnNearPoints(), turn > 45);
    // Destroying the couple must also take it off its points, as the couple at the corner looks at
    // its neighbours next.
    couples[1].reset();
    EXPECT_FALSE(couples[2]->HasSharpTurnNearPoints()) << "one neighbour has no couple";
  }
}

}  // namespace
