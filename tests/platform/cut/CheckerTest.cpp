/*
 * Builds small bodies with known geometry and compares what the checkers report with expected
 * verdicts, counts or kinds. Crossing faces, tight bends, meeting edges and twisted skins are
 * tested both with and without the fault, so a checker that reports everything or nothing fails.
 * The checkers are run first and asked for their findings afterwards.
 */
#include "build/ZorBodyOfCells.h"
#include "build/ZorTopSkin.h"
#include "cut/ZorBodyChecker.h"
#include "support/Operators.h"
#include "support/Solids.h"

using Checker = Operators;

TEST_F(Checker, FindsFacesThatCross) {
  const auto square = [&](const ZorMathPoint& origin, const ZorMathVector& normal) {
    const ZorSurLimits limits({-5, -5}, {5, 5});
    return Run(ZorCreateTopSkin(Factory, nullptr, Factory->CreatePlane(ZorMathPlane(origin, normal)), &limits));
  };
  // The partner of the square at z = 0 lies parallel at a distance of 1, then stands upright
  // through it, then lies in the same plane shifted by 3, where the two overlap.
  const struct {
    ZorMathPoint Origin;
    ZorMathVector Normal;
    bool IsGood;
  } cases[] = {{{0, 0, 1}, {0, 0, 1}, true}, {{0, 0, 0}, {1, 0, 0}, false}, {{3, 3, 0}, {0, 0, 1}, false}};
  for (const auto& test : cases) {
    ZorBody* const both = Factory->CreateBody();
    // Both faces have to stand in one body, since the checkers look at the faces of a single one.
    for (ZorBody* body : {square({0, 0, 0}, {0, 0, 1}), square(test.Origin, test.Normal)}) both->AddDomain(body->GetDomain(1));
    const std::unique_ptr<ZorChecker> checker(ZorCreateBodyChecker(Factory, nullptr, both));
    checker->Run();
    EXPECT_EQ(checker->GetLogicalResult(), test.IsGood);
    ZorBodyChecker* rules = ZorBodyChecker::Create(Factory, nullptr, both);
    EXPECT_EQ(rules->Run(), test.IsGood ? 0 : 1);
    // One crossing counts for both partners, hence two faces.
    EXPECT_EQ(rules->GetInvalidFaces().Size(), test.IsGood ? 0 : 2);
    ZorBodyChecker::Remove(rules);
  }
}

TEST_F(Checker, FindsSharpBends) {
  ZorBody* const solid = ZorCreateBodyFromShape(Factory, Fuse(MakeBox({0, 0, 0}, {30, 30, 5}), MakeCylinder({15, 15, 0}, 4, 20)));
  // The boss has a radius of 4: a limit of 3.9 lets it pass, one of 4.1 doesn't.
  for (const auto& [radius, count] : {std::pair(3.9, 0), {4.1, 2}}) {
    ZorBodyChecker* checker = ZorBodyChecker::Create(Factory, nullptr, solid);
    ZorRawCollint rules;
    rules.Append(2);
    checker->SetRules(rules);
    static_cast<ZorBodyChecker2*>(checker)->SetParam({radius});
    checker->Run();
    EXPECT_EQ(checker->GetInvalidFaces().Size(), count);
    ZorBodyChecker::Remove(checker);
  }
}

TEST_F(Checker, FindsEdgesThatMeet) {
  // Against the line from x = 0 to 10: a crossing in its middle and an end that touches its middle
  // are both kind 1, a common end point is 5, an overlap from x = 4 to 10 is 2, and a parallel at
  // a distance of 1 gives nothing.
  const struct {
    ZorMathPoint From, To;
    std::vector<int> Kinds;
  } cases[] = {{{5, -5, 0}, {5, 5, 0}, {1}},
               {{10, 0, 0}, {15, 5, 0}, {5}},
               {{5, 0, 0}, {5, 5, 0}, {1}},
               {{4, 0, 0}, {20, 0, 0}, {2}},
               {{0, 1, 0}, {10, 1, 0}, {}}};
  for (const auto& test : cases) {
    SCOPED_TRACE(&test - cases);
    ZorListPtrZorEdge edges = CellOf<ZorEdge>(MakePolyline({{0, 0, 0}, {10, 0, 0}}));
    edges.Append(CellOf<ZorEdge>(MakePolyline({test.From, test.To})));
    const std::unique_ptr<ZorWireIntersectionChecker> checker(
        ZorCreateWireIntersectionChecker(Factory, nullptr, CreateBodyFromEdges(edges, Factory)));
    checker->Run();
    std::vector<int> kinds;
    for (const ZorWireIntersection& intersection : checker->GetDiagnoses()) kinds.push_back(intersection.Kind);
    EXPECT_EQ(kinds, test.Kinds);
  }
}

// A ruled surface between two lines that run the same way, and between two that run against each other.
TEST_F(Checker, FindsTwistedFaces) {
  for (const bool isTwisted : {false, true}) {
    ZorMathGridOfPoints points(2, 2);
    const double far = isTwisted ? -1 : 1;
    // With far = -1 the last two corners change places in x, so the second line runs from 10 to 0.
    // The lift of 0.1 keeps the four corners out of one plane.
    const ZorMathPoint corners[] = {{0, 0, 0}, {10, 0, 0}, {5 - 5 * far, 10, 0.1}, {5 + 5 * far, 10, 0}};
    for (int i = 0; i < 4; i++) points.SetPoint(i % 2, i / 2, corners[i]);
    const ZorKnotVector knots(1, 0, 1);
    ZorBody* const skin = Run(ZorCreateTopSkin(Factory, nullptr, Factory->CreateNurbsSurface(knots, knots, points), nullptr));
    EXPECT_EQ(CheckTwistedSkin(static_cast<ZorShell*>(skin->GetDomain(1)), nullptr), isTwisted);
  }
}
