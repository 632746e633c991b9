/*
 * Checks two things about the spiral, helix, conic and corner operators: the text they dump and
 * what they leave in the factory. The first test defines operators without running them, pairs
 * each with the text it should print, and compares them in one loop. The second takes each
 * operator through its whole life: make, run, delete, then remove the result and count the objects
 * again. The input bodies come from the fixture and live in its factory, while the operators are
 * held by unique pointers in the tests.
 */
#include <functional>
#include <sstream>

#include "Fixture.h"
#include "ZorCreateTop3DCorner.h"
#include "ZorTopHelixOperator.h"
#include "ZorTopPConicOperator.h"
#include "ZorTopSpiralOperator.h"
#include "geometry/ZorLaw.h"
#include "support/Solids.h"

using CurveOperators = BasicTopology;

TEST_F(CurveOperators, DumpsTellTheDefinition) {
  // Dumps name bodies and laws by their persistent tags, so the expected texts are put together at
  // run time from the tags of the inputs.
  const auto tag = [](const ZorIQelObject* object) { return std::to_string(object->GetPersistentTag()); };
  // The box reaches from z = 0 to z = 9 and only its bottom face has all its vertices at 0, so
  // this is a shell of one plane face.
  ZorBody* const floor = BodyOf(CellsAtHeight<ZorFace>(SkinOf(MakeBox(gp_Pnt(-99, -99, 0), gp_Pnt(99, 99, 9))), 0));
  ZorBody *const origin = Point(0, 0, 0), *const aside = Point(10, 0, 0), *const third = Point(5, 5, 0),
                 *const last = Point(7, 4, 0);
  ZorBody *const axis = Polyline({{0, 0, 0}, {0, 0, 9}}), *const line = Polyline({{0, 0, 0}, {9, 0, 0}});

  std::vector<std::pair<std::unique_ptr<ZorTopOperator>, std::string>> cases;
  // Takes ownership of the operator. The pair is built in place, which lets a bare pointer reach
  // the explicit constructor of unique_ptr.
  const auto add = [&](ZorTopOperator* operation, const std::string& text) { cases.emplace_back(operation, text); };

  const auto spiral = [&](unsigned char flag) {
    return ZorCreateTopSpiralOperator(Factory, &Data, floor, origin, {1, 0, 0}, 3, flag);
  };
  const std::string spiralHead = "Operator that create a topological spiral :\n- support shell : " + tag(floor) +
                                 "\n- origin vertex : " + tag(origin) + "\n- angle axis : (1, 0, 0)\n- starting radius : 3\n";
  add(spiral(1), spiralHead + "- orientation : counterclockwise\nLimitation parameters are not set !\n");
  ZorTopSpiralOperator* const limited = spiral(0);
  // The later limits replace the earlier ones: the text has end radius 21 and pitch 4, and neither
  // the angle 7 nor the radius 20.
  limited->SetEndAngleAndEndRadius(7, 20);
  limited->SetEndRadiusAndPitch(21, 4);
  add(limited, spiralHead + "- orientation : clockwise\n- end radius : 21\n- pitch : 4\n");

  // Orientations are printed as signs: the -5 comes out as -1 and the closing 0 as 1.
  ZorTopHelixOperator* const helix = ZorCreateTopHelixOperator(Factory, &Data, axis, -5, aside, 1, 9, 5, 0);
  helix->SetTaperAngle(0.25);
  ZorListVal<ZorMathPoint2D> pairs;
  // One pair is enough, since the helix is never run and the law only appears by its tag.
  pairs.Append({0, 0});
  ZorLaw* const law = Factory->CreateLaw(pairs);
  helix->SetPitchLaw(law);
  add(helix, "Topological operator that creates a helix\nOrigin : " + tag(aside) + "\nAxis : " + tag(axis) +
                 "\nAxis Orientation : -1\nAngle range : [1, 9]\nPitch : 5\nTrigo Orientation : 1\nTaper Angle : 0.25\n"
                 "Taper Orientation : 1\nPitch Law : " +
                 tag(law) + "\n");

  const auto conic = [&] { return ZorCreateTopPConicOperator(Factory, &Data, floor, origin, aside); };
  const std::string conicHead = "Operator that creates a topological PConic :\n- shell : " + tag(floor) +
                                "\n- start vertex : " + tag(origin) + "\n- end vertex : " + tag(aside) + "\n";
  const std::string conicTail = "- Resolution : 0.001\n- Relimitation mode : 1\n";
  // Without any definition the text still ends with the resolution and the relimitation mode,
  // which nothing here sets.
  add(conic(), conicHead + conicTail);
  ZorTopPConicOperator* defined = conic();
  defined->SetTangentsAndParameter({1, 2, 0}, {1, -1, 0}, 0.4);
  add(defined, conicHead + "- start tangent : (1, 2, 0)\n- end tangent : (1, -1, 0)\n- parameter : 0.4\n" + conicTail);
  defined = conic();
  defined->SetTangentIntersectionAndPassingPoint(third, last);
  add(defined, conicHead + "- tangents intersection : " + tag(third) + "\n- passing point : " + tag(last) + "\n" + conicTail);
  defined = conic();
  defined->SetPassingPointsAndTangent(third, last, {1, 0, 0}, 4);
  add(defined, conicHead + "- passing point 1 : " + tag(third) + "\n- passing point 2 : " + tag(last) +
                   "\n- tangent at point 1 : (1, 0, 0)\n" + conicTail);

  ZorTopCorner* const corner = CreateTop3DCorner(Factory, &Data, line, axis, 2);
  // The 5 is printed as 0, while -1 stays as it is.
  corner->SetCurvatureOrientations(5, -1, 0);
  corner->SetCircleMode(ZorCircleComplete, 0, 0);
  const std::string cornerText = "Topological 3D Corner\n- Radius : 2\n- Curve body : " + tag(line) + "    " + tag(axis) +
                                 "\n- Curvature Orientation  : 0    -1\n- Tangent Orientation    : 0    0\n"
                                 "- Begin of corner : 0\n- Circle Mode : Complete\n- Trim mode : 0\n- Tension[0] : 1\n"
                                 "- Tension[1] : 1\n- Automatic Direction\n";
  add(corner, cornerText);

  for (const auto& [operation, expected] : cases) {
    std::ostringstream text;
    ZorQelOutput output(&text);
    operation->Dump(output);
    // Only the end is compared, so whatever a dump prints ahead of the definition doesn't matter.
    EXPECT_TRUE(text.str().ends_with(expected)) << text.str() << "instead of\n" << expected;
  }
}

// With their results gone, nothing else of theirs is left in the factory.
TEST_F(CurveOperators, LeaveNothingBehind) {
  ZorBody* const floor = BodyOf(CellsAtHeight<ZorFace>(SkinOf(MakeBox(gp_Pnt(-99, -99, 0), gp_Pnt(99, 99, 9))), 0));
  ZorBody *const origin = Point(0, 0, 0), *const aside = Point(10, 0, 0), *const third = Point(5, 5, 0);
  ZorBody *const axis = Polyline({{0, 0, 0}, {0, 0, 9}}), *const inPlane = Polyline({{0, 0, 0}, {0, 9, 0}});
  // The profile lies in the plane z = 0 together with the axis inPlane and begins at aside.
  // SetProfile raises an error for a profile that isn't coplanar with the axis or doesn't start at
  // the origin point.
  ZorBody *const line = Polyline({{0, 0, 0}, {9, 0, 0}}), *const profile = Polyline({{10, 0, 0}, {8, 4, 0}, {8, 40, 0}});
  ZorListVal<ZorMathPoint2D> pairs;
  pairs.Append({0, 0});
  pairs.Append({20, 30});
  ZorLaw* const law = Factory->CreateLaw(pairs);

  // Functions rather than finished operators, so that each operator is made, run and deleted
  // before the next one exists. They capture the inputs by reference and so must not outlive this
  // test. The plain helix turns by 400 radians, about 63.7 turns, the one with the law by only 9.
  const std::function<std::unique_ptr<ZorTopOperator>()> makers[] = {
      [&] {
        std::unique_ptr<ZorTopSpiralOperator> spiral(ZorCreateTopSpiralOperator(Factory, &Data, floor, origin, {1, 0, 0}, 3, 1));
        spiral->SetEndAngleAndEndRadius(7, 20);
        return spiral;
      },
      [&] { return std::unique_ptr<ZorTopOperator>(ZorCreateTopHelixOperator(Factory, &Data, axis, 1, aside, 0, 400, 5, 1)); },
      [&] {
        std::unique_ptr<ZorTopHelixOperator> helix(ZorCreateTopHelixOperator(Factory, &Data, axis, 1, aside, 0, 9, 5, 1));
        helix->SetPitchLaw(law);
        return helix;
      },
      [&] {
        std::unique_ptr<ZorTopHelixOperator> helix(ZorCreateTopHelixOperator(Factory, &Data, inPlane, 1, aside, 1, 9, 5, 1));
        helix->SetProfile(profile, floor);
        return helix;
      },
      [&] {
        std::unique_ptr<ZorTopPConicOperator> conic(ZorCreateTopPConicOperator(Factory, &Data, floor, origin, aside));
        conic->SetTangentIntersectionAndParameter(third, 0.4);
        return conic;
      },
      [&] { return std::unique_ptr<ZorTopOperator>(CreateTop3DCorner(Factory, &Data, line, inPlane, 2)); },
      [&] {
        // This second line lies at z = 1, so the two curves pass each other at a distance of 1
        // instead of meeting as in the maker before.
        return std::unique_ptr<ZorTopOperator>(CreateTop3DCorner(Factory, &Data, line, Polyline({{0, 0, 1}, {0, 9, 1}}), 2));
      },
  };
  for (const auto& make : makers) {
    std::unique_ptr<ZorTopOperator> operation = make();
    // Counted after the maker has run, because a maker may add inputs of its own, like the
    // polyline of the last one, and these stay.
    const int before = Factory->GetNumberOfObjects();
    ASSERT_EQ(operation->Run(), 0);
    ZorBody* const result = operation->GetResult();
    ASSERT_TRUE(result);
    // The operator goes first, the result after it: the body outlives its operator and has to be
    // removed on its own.
    operation.reset();
    Factory->Remove(result, 1);
    // Equality works both ways: a higher count means leftovers, a lower one that an input was
    // removed too. The address difference is the index of the maker.
    EXPECT_EQ(Factory->GetNumberOfObjects(), before) << "operator " << &make - makers;
  }
}
