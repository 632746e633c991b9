/*
 * Checks tools for wires, sections, projections, mapping, journals and attributes on polylines,
 * rectangles, a half cylinder and a box, whose results can be worked out by hand. Shapes are built
 * in the fixture's Factory, and what an operation reports through Data is read back from Journal.
 * The tools return a status and write their results into arguments, so a test asserts the status
 * before it reads a result. Variables are often reused from one call to the next, and some start
 * with a wrong value to show that the call has written them.
 */
#include <BRepPrimAPI_MakeBox.hxx>
#include <cmath>

#include "Fixture.h"
#include "ZorUnFoldedAeroAttributes.h"
#include "ZorUnFoldedAeroJournalTools.h"
#include "ZorUnFoldedAeroToolkitUtilities.h"
#include "ZorUnFoldedAeroTopoTools.h"
#include "geometry/ZorIQelDomainBinder.h"
#include "support/Solids.h"
#include "system/ZorMetaClass.h"
#include "topology/ZorModelStream.h"

using TopoTools = ZorUnFoldedAeroTopoTools;
using TopoEval = ZorUnFoldedAeroTopoEval;
using Utilities = ZorUnFoldedAeroToolkitUtilities;

namespace {
// The angle is in radians on a radius of 100 about the Z axis, so an arc of length 50 spans an
// angle of 0.5.
ZorMathPoint OnCylinder(double iAngle, double iHeight) { return {100 * std::cos(iAngle), 100 * std::sin(iAngle), iHeight}; }
}  // namespace

// The wire is an L with legs of 30 and 40, 70 in all. Going 50 from its start uses up the first
// leg and 20 of the second, which gives (30, 20, 0).
TEST_F(AeroTools, MeasuresAndPlacesPointsOnWires) {
  ZorBody* const wire = MakePolyline({{0, 0, 0}, {30, 0, 0}, {30, 40, 0}});
  const ZorBody_var start = MakeVertex({0, 0, 0});
  ZorBody_var point;
  ASSERT_EQ(ZorUnFoldedAeroGeomTools::CreatePointOnWire(Factory, wire, start, point, 50, &Data), S_OK);
  ExpectNear(PointOf(point), {30, 20, 0}, 1e-6);
  // The length has no sign: swapping the two points must give 50 again, not -50 or the remaining
  // 20.
  for (const auto& [from, to] : {std::pair(start, point), std::pair(point, start)}) {
    double length = 0;
    ASSERT_EQ(ZorUnFoldedAeroGeomTools::LengthPtPtAlongWire(Factory, from, to, wire, length, &Data), S_OK);
    EXPECT_NEAR(length, 50, 1e-6);
  }
  ZorMathVector tangent;
  ASSERT_EQ(TopoEval::TangentFromWirePt(Factory, wire, point, tangent, &Data), S_OK);
  // The point lies on the second leg, so the tangent there is that of the leg, +Y.
  EXPECT_NEAR(ZorMathDirection(tangent).Y, 1, 1e-9);
  // The result replaces the point that was used so far. Half of 70 is 35, which is 5 beyond the
  // corner.
  ASSERT_EQ(TopoTools::MiddlePointOnWire(Factory, &Data, wire, point), S_OK);
  ExpectNear(PointOf(point), {30, 5, 0}, 1e-6);

  // By the number of an edge, the nearest whole one.
  ZorUnFoldedVertex record(Factory);
  record.Wire = static_cast<ZorWire*>(wire->GetDomain(1));
  record.Parameter = 12;
  ZorEdge* edge = nullptr;
  ZorCurve* curve = nullptr;
  ZorCrvParam param;
  // 2.4 rounds to edge 2, while 3.2 rounds to 3, which this wire of two edges doesn't have. The
  // good number has to come first, as the checks after the loop read what that pass has left in
  // edge, curve and param.
  for (const double number : {2.4, 3.2}) {
    record.EdgeNumber = number;
    const long status = ZorUnFoldedAeroGeomTools::EvalPointLyingOnWire(Factory, &record, wire, edge, curve, param, &Data);
    EXPECT_EQ(status, number < 3 ? S_OK : E_FAIL);
  }
  EXPECT_EQ(edge, CellOf<ZorEdge>(wire, 2));
  // Parameter 12 counts from the start of edge 2 at (30, 0, 0), not from the start of the wire.
  ExpectNear(curve->Eval(param).Point, {30, 12, 0}, 1e-6);

  // The starting values matter: the first overload adds to what length holds, 5 + 70 = 75, while
  // the second one overwrites it with 70. The curvature of 1 must fall to 0, since corners between
  // straight edges don't count.
  double length = 5, curvature = 1;
  EXPECT_EQ(Utilities::CalcWireLength(wire, length), S_OK);
  EXPECT_NEAR(length, 75, 1e-9);
  EXPECT_EQ(Utilities::CalcWireLength(Factory, &Data, wire, length), S_OK);
  EXPECT_NEAR(length, 70, 1e-9);
  Utilities::MaxWireCurvature(wire, curvature, &Data);
  EXPECT_EQ(curvature, 0);
  Utilities::MaxWireCurvature(MakeWire({Factory->CreateCircle(LevelPlane({0, 0, 0}), 25)}), curvature, &Data);
  EXPECT_NEAR(curvature, 1 / 25.0, 1e-9);
}

// From a generator of a cylinder along the section across it: the angle is the length over the radius.
TEST_F(AeroTools, WalksAlongSections) {
  // The generator lies at angle 0 of this skin and the start at height 20 on it. The section
  // across it is therefore the level half circle at height 20.
  ZorBody* const skin = ZorCreateBodyFromShape(Factory, MakeHalfCylinder(100, 60));
  ZorBody* const generator = MakePolyline({{100, 0, 0}, {100, 0, 60}});
  const ZorBody_var start = MakeVertex({100, 0, 20});
  ZorMathVector direction(0, 1, 0), backwards(0, -1, 0);
  // Without a direction the walk must choose the same way by itself, here the one into the skin,
  // so both passes expect the same point.
  for (ZorMathVector* const given : {&direction, static_cast<ZorMathVector*>(nullptr)}) {
    ZorBody_var point;
    ASSERT_EQ(Tools.CreatePtAtLengthFromWire(skin, generator, start, given, ZorUnFoldedAeroGeomTools::ToFlat, 50, point, &Data),
              S_OK);
    ASSERT_TRUE(point);
    // 50 / 100 gives an angle of 0.5, and the height stays at 20 because the section is level.
    ExpectNear(PointOf(point), OnCylinder(0.5, 20), 1e-3);
    // This static variant takes the generator twice and has to agree with the member function
    // above.
    ASSERT_EQ(ZorUnFoldedAeroGeomTools::CreatePointOnWireWithVector(Factory, skin, generator, generator, start, given, 50, point,
                                                                    &Data),
              S_OK);
    ExpectNear(PointOf(point), OnCylinder(0.5, 20), 1e-3);
  }
  EXPECT_NEAR(ZorMathDirection(direction).Y, 1, 1e-6) << "the section's own tangent";
  ZorBody_var plane, section, point;
  // The same walk in single steps: a plane across the generator at the start, then its section
  // with the skin, a half circle of length 100 pi.
  ASSERT_EQ(ZorUnFoldedAeroGeomTools::CreatePlaneNrmlToCrvPnt(Factory, generator, start, plane, &Data), S_OK);
  ASSERT_EQ(ZorUnFoldedAeroGeomTools::IntersectPlaneShell(Factory, plane, skin, section, &Data), S_OK);
  EXPECT_NEAR(CellOf<ZorEdge>(section)->GetLength(), M_PI * 100, 1e-3);
  // This wire crosses the height of 20 twice, at (0, 0, 20) and at (2.5, 0, 20). Seen from the
  // start at (100, 0, 20) these are 100 and 97.5 away, so the second one wins.
  ASSERT_EQ(ZorUnFoldedAeroGeomTools::IntersectPlaneWire(Factory, plane, MakePolyline({{0, 0, 0}, {0, 0, 40}, {5, 0, 0}}), point,
                                                         &Data),
            S_OK);
  ExpectNear(PointOf(point), {2.5, 0, 20}, 1e-6);  // the one next to the plane's origin
}

// From an edge of a block along either face, where the tangent of the section on the other face tells nothing.
TEST_F(AeroTools, WalksEitherWayFromSharpEdges) {
  ZorBody* const block = ZorCreateBodyFromShape(Factory, BRepPrimAPI_MakeBox(100, 80, 60).Solid());
  // The skin takes the boundary shell of the block's volume, so the tools get a closed shell and
  // not a solid.
  ZorBody* const skin = Factory->CreateBody();
  skin->AddDomain(CellOf<ZorVolume>(block)->GetOwnDomains()[1]);
  // Each edge comes with the two directions that lead from it into its two faces. For the first
  // edge, +Y runs in the bottom face and +Z in the face at y = 0.
  const struct {
    ZorMathPoint From, To;  // along an edge
    ZorMathVector Ways[2];
  } edges[] = {{{0, 0, 0}, {100, 0, 0}, {{0, 1, 0}, {0, 0, 1}}},
               {{0, 80, 60}, {100, 80, 60}, {{0, -1, 0}, {0, 0, -1}}},
               {{100, 0, 60}, {100, 80, 60}, {{-1, 0, 0}, {0, 0, -1}}}};
  for (const auto& [from, to, ways] : edges)
    for (const ZorMathVector& way : ways) {
      const ZorMathPoint middle = from + (to - from) / 2;
      // The tool gets a pointer it may write through, so it works on a copy and the table's
      // direction stays intact for the check.
      ZorMathVector direction = way;
      ZorBody_var point;
      ASSERT_EQ(Tools.CreatePtAtLengthFromWire(skin, MakePolyline({from, to}), MakeVertex(middle), &direction,
                                               ZorUnFoldedAeroGeomTools::ToFlat, 20, point, &Data),
                S_OK);
      // For the first edge and +Y this is (50, 0, 0) moved by 20, so (50, 20, 0). A walk into the
      // wrong face would end at (50, 0, 20).
      ExpectNear(PointOf(point), middle + way * 20, 1e-6);

      // The same direction given at another place, a fifth along the edge, must come back as a
      // unit vector on the same face: its product with the way is 1.
      ZorMathVector vector = way;
      unsigned char isTangent = 0;
      ASSERT_EQ(ZorUnFoldedAeroGeomTools::EvalVectorialProductOnNewPoint(
                    Factory, MakePolyline({from, to}), skin, MakeVertex(from + (to - from) * 0.2), vector, isTangent, &Data),
                S_OK);
      EXPECT_TRUE(isTangent);
      EXPECT_NEAR(vector * way, 1, 1e-9);
    }
}

// A section turned by 30 degrees is walked until it is as far away as before: a shear.
TEST_F(AeroTools, CompensatesByAnAngle) {
  // The sheet spans x from -100 to 200 and y from 0 to 100, so both sheared walks end well inside.
  // The reference has a vertex at x = 20, and the walk starts on its second edge.
  ZorBody* const sheet = MakeRectangle({-100, 0, 0}, {300, 0, 0}, {0, 100, 0});
  ZorBody* const reference = MakePolyline({{-100, 0, 0}, {20, 0, 0}, {200, 0, 0}});
  const double shift = 50 * std::tan(M_PI / 6);
  for (const double angle : {M_PI / 6, -M_PI / 6}) {
    // The angle law stays in the object between calls, so each angle gets tools of its own.
    ZorUnFoldedAeroGeomTools tools;
    tools.SetBuildParams(Factory, &Data);
    ZorRawColldouble abscissas, angles;
    // One angle without an abscissa makes a law that is constant along the reference.
    angles.Append(angle);
    ASSERT_EQ(tools.CreateAngleLawOnWire(abscissas, angles, reference, {0, 0, 1}), S_OK);
    ZorMathVector direction(0, 1, 0);
    ZorBody_var point, back;
    ASSERT_EQ(tools.CreatePtAtLengthFromWire(sheet, reference, MakeVertex({50, 0, 0}), &direction,
                                             ZorUnFoldedAeroGeomTools::ToFlat, 50, point, &Data),
              S_OK);
    // The distance of 50 is measured across the reference, not along the turned section, which is
    // 50 / cos 30 = 57.7 long. With a shift of 50 tan 30 = 28.87, x becomes 21.13 for the positive
    // angle and 78.87 for the negative one.
    ExpectNear(PointOf(point), {50 + (angle > 0 ? -shift : shift), 50, 0}, 1e-3);
    // Three angles with one abscissa would be a law that varies along the wire, and that has to be
    // refused with a status of its own.
    angles.Append(0);
    angles.Append(0);
    abscissas.Append(0);
    EXPECT_EQ(tools.CreateAngleLawOnWire(abscissas, angles, reference, {0, 0, 1}), E_NOTIMPL);
  }
  ZorRawColldouble none, quarter;
  // Turned by a quarter, the section runs along the reference and doesn't get 50 away from it, so
  // the walk must fail instead of returning some point.
  quarter.Append(M_PI / 2);
  ASSERT_EQ(Tools.CreateAngleLawOnWire(none, quarter, reference, {0, 0, 1}), S_OK);
  ZorBody_var point;
  EXPECT_EQ(Tools.CreatePtAtLengthFromWire(sheet, reference, MakeVertex({50, 0, 0}), nullptr, ZorUnFoldedAeroGeomTools::ToFlat,
                                           50, point, &Data),
            E_FAIL)
      << "along the reference";
}

TEST_F(AeroTools, CarriesMappingVectors) {
  ZorBody* const skin = ZorCreateBodyFromShape(Factory, MakeHalfCylinder(100, 60));
  // The circle is limited to the half from 0 to pi, which is the part that the half cylinder
  // covers at height 30.
  ZorBody* const arc = MakeWire({[&] {
    ZorCircle* const circle = Factory->CreateCircle(LevelPlane({0, 0, 30}), 100);
    circle->SetLimits(ZorCrvLimits(circle->CreateParam(0), circle->CreateParam(M_PI)));
    return circle;
  }()});
  const ZorBody_var place = MakeVertex(OnCylinder(0.4, 30));
  // On this skin the directions across the arc are +Z and -Z, and the given vector picks one of
  // them. The third vector is slightly off: normalizing it alone would give Z = 0.99995, so the
  // expected 1 shows that it is turned onto the skin's direction, with IsTangent 0 to tell so. The
  // last one has no part along Z, hence no side to pick.
  const struct {
    ZorMathVector Vector;
    long Status;
    int IsTangent;
    double Z;
  } cases[] = {{{0, 0, 2}, S_OK, 1, 1}, {{0, 0, -1}, S_OK, 1, -1}, {{0, 0.01, 1}, S_OK, 0, 1}, {{1, 0, 0}, E_FAIL, 0, 0}};
  for (const auto& test : cases) {
    ZorMathVector vector = test.Vector;
    // 9 is neither of the two answers, so the check shows that the flag is written on failure as
    // well.
    unsigned char isTangent = 9;
    EXPECT_EQ(ZorUnFoldedAeroGeomTools::EvalVectorialProductOnNewPoint(Factory, arc, skin, place, vector, isTangent, &Data),
              test.Status);
    EXPECT_EQ(isTangent, test.IsTangent);
    EXPECT_NEAR(vector.Z, test.Z, 1e-6);
  }
}

// Of two sheets the nearer one; a point between them gets one foot.
TEST_F(AeroTools, ProjectsOnTheNearestPart) {
  const ZorBody* const low = MakeRectangle({0, 0, 0}, {100, 0, 0}, {0, 100, 0});
  const ZorBody* const high = MakeRectangle({0, 0, 30}, {100, 0, 0}, {0, 100, 0});
  ZorBody* const sheets = Factory->CreateBody();
  for (const ZorBody* const sheet : {low, high}) sheets->AddDomain(sheet->GetDomain(1));
  // At height 10 the wire is 10 from the low sheet and 20 from the high one.
  ZorBody* const wire = MakePolyline({{10, 10, 10}, {90, 10, 10}});
  ZorBody_var result;
  // The last argument limits the distance. A negative value sets no limit, while the 5 used
  // further down is less than the 10 to the nearer sheet.
  ASSERT_EQ(TopoTools::GetClosestProjection(Factory, wire, sheets, result, &Data, -1), S_OK);
  ASSERT_EQ(result->GetNumberOfDomains(), 1);
  EXPECT_NEAR(result->GetBoundingBox().GetHigh().Z, 0, 1e-3);
  // The projected edge must lead back to the wire's edge in the journal. Locate gives a position
  // counted from 1, and 0 for what isn't in the list.
  ZorQelJournal::Objects origins;
  Journal->FindFirsts(CellOf<ZorEdge>(result), origins, 1);
  EXPECT_EQ(origins.Locate(CellOf<ZorEdge>(wire)), 1);
  EXPECT_EQ(TopoTools::GetClosestProjection(Factory, wire, sheets, result, &Data, 5), E_FAIL) << "too far";

  // As near to both: each sheet has a part, unless both are too far.
  ZorBody* const between = MakePolyline({{10, 10, 15}, {90, 10, 15}});
  // Both sheets are 15 away now. That is a tie, so both parts stay, and a limit of 14 drops both.
  ASSERT_EQ(TopoTools::GetClosestProjection(Factory, between, sheets, result, &Data, -1), S_OK);
  EXPECT_EQ(result->GetNumberOfDomains(), 2);
  EXPECT_EQ(TopoTools::GetClosestProjection(Factory, between, sheets, result, &Data, 14), E_FAIL);
  ASSERT_EQ(TopoTools::GetClosestProjection(Factory, MakeVertex({50, 50, 15}), sheets, result, nullptr, -1), S_OK);
  EXPECT_EQ(result->GetCells<ZorVertex>().Size(), 1);
  // The silent copy has no journal, and projecting the wire needs one. The vertex above got by
  // with no data at all.
  ZorTopData silent = Data.GetSilentCopy();
  EXPECT_EQ(TopoTools::GetClosestProjection(Factory, wire, sheets, result, &silent, -1), E_FAIL) << "nowhere to report to";
  // The wire is split at x = 40, where both edges project onto the same sheet. One edge in the
  // result shows that this inner vertex isn't carried over.
  ASSERT_EQ(TopoTools::ClosestProjectionWithOutAddingCells(Factory, MakePolyline({{10, 10, 10}, {40, 10, 10}, {90, 10, 10}}),
                                                           sheets, result, &Data, -1, 1),
            S_OK);
  EXPECT_EQ(result->GetCells<ZorEdge>().Size(), 1);
}

TEST_F(AeroTools, KnowsPlanesAndNormals) {
  ZorBody* const floor = MakeRectangle({0, 0, 0}, {100, 0, 0}, {0, 100, 0});
  // Two level faces at heights 0 and 10: their normals agree, but they don't lie in one plane, so
  // comparing normals alone would give the wrong answer.
  ZorBody* const stairs = Factory->CreateBody();
  ZorShell* const shell = static_cast<ZorShell*>(stairs->CreateDomain(2));
  shell->AddCell(CellOf<ZorFace>(floor), 1);
  shell->AddCell(CellOf<ZorFace>(MakeRectangle({0, 100, 10}, {100, 0, 0}, {0, 100, 0})), 1);
  stairs->AddDomain(shell);
  ZorBody* const bent = ZorCreateBodyFromShape(Factory, MakeHalfCylinder(100, 60));
  // Not being a plane is an answer and no failure: the status is S_OK for all three, and the
  // plane's body is set for the floor alone.
  for (const auto& [body, expected] : {std::pair(floor, 1), std::pair(stairs, 0), std::pair(bent, 0)}) {
    ZorBody_var planeBody;
    ZorMathPlane plane;
    unsigned char isPlane = 9;
    EXPECT_EQ(TopoTools::IsPlane(Factory, body, planeBody, plane, isPlane, &Data), S_OK);
    EXPECT_EQ(isPlane, expected);
    EXPECT_EQ(planeBody != nullptr, expected != 0);
  }
  // The shell's sense turns the normal.
  ZorMathDirection first, second;
  ASSERT_EQ(TopoTools::GetShellMathNormal(floor, first), S_OK);
  // This changes the floor itself, so it has to come after the loop above. The face stays as it is
  // and the shell's orientation alone turns, which must flip the normal.
  floor->GetDomain(1)->Invert();
  ASSERT_EQ(TopoTools::GetShellMathNormal(floor, second), S_OK);
  EXPECT_NEAR(first * second, -1, 1e-12);
  ZorPoint_var onShell;
  // (60, 80, 30) lies on the cylinder, since 60 and 80 make a radius of 100, and its normal is
  // (0.6, 0.8, 0) up to the sign. The absolute value below leaves the sign open.
  ASSERT_EQ(TopoTools::GetShellMathNormalAtVertex(Factory, bent, Factory->CreatePoint({60, 80, 30}), first, onShell), S_OK);
  EXPECT_NEAR(std::abs(first.X * 0.6 + first.Y * 0.8), 1, 1e-9);

  // A wire that leaves over a border lets the skin grow there.
  ZorBody_var grown;
  // The wire ends on the upper border at height 60, so the grown skin has to reach clearly beyond
  // it.
  ASSERT_EQ(TopoTools::ShellExtrapolation(Factory, bent, MakePolyline({{100, 0, 10}, {100, 0, 60}}), grown, &Data), S_OK);
  EXPECT_GT(grown->GetBoundingBox().GetHigh().Z, 65);
}

// On two wires of edges in another proportion.
TEST_F(AeroTools, FindsEquivalentPoints) {
  // The source has edges of 10 and 20, the target edges of 40 and 50. The point at 18 is 8 / 20 =
  // 0.4 along its edge, so it goes to 40 + 0.4 * 50 = 60. The share of the whole wire, 18 / 30 of
  // 90, would give 54.
  ZorBody* const source = MakePolyline({{0, 0, 0}, {10, 0, 0}, {30, 0, 0}});
  ZorBody* const target = MakePolyline({{0, 50, 0}, {40, 50, 0}, {90, 50, 0}});
  ZorUnFoldedVertex record(Factory);
  record.PointBody = MakeVertex({18, 0, 0});
  ZorBody_var plane;
  ZorUnFoldedVertex* found = nullptr;
  ASSERT_EQ(Utilities::FindEquivalentPointOnWire(Factory, source, nullptr, target, nullptr, &record, plane, found, &Data), S_OK);
  // A point that the tool has made belongs to the caller, so it is wrapped in an owner that frees
  // it.
  ExpectNear(PointOf(ZorOwnUnFoldedVertex(found)->PointBody), {60, 50, 0}, 1e-6);

  // Point sets refine the mapping within an edge. 18 lies 0.6 of the way from 15 to 20, and the
  // matching target points are 50 and 60, which gives 56 instead of 60. Both sets of a pair need
  // the same number of points.
  ZorMathSetOfPointsND points[4] = {ZorMathSetOfPointsND(3), ZorMathSetOfPointsND(3), ZorMathSetOfPointsND(3),
                                    ZorMathSetOfPointsND(3)};
  Add(points[0], {{0, 0, 0}, {5, 0, 0}, {10, 0, 0}});
  Add(points[1], {{10, 0, 0}, {15, 0, 0}, {20, 0, 0}, {30, 0, 0}});
  Add(points[2], {{0, 50, 0}, {20, 50, 0}, {40, 50, 0}});
  Add(points[3], {{40, 50, 0}, {50, 50, 0}, {60, 50, 0}, {90, 50, 0}});
  // The lists hold pointers into the array above, which must outlive them. Set i of the source
  // belongs to set i + 2, one pair for each edge.
  ZorListPtrZorMathSetOfPointsND sources, targets;
  for (int i = 0; i < 2; i++) {
    sources.Append(&points[i]);
    targets.Append(&points[i + 2]);
  }
  ASSERT_EQ(Utilities::FindEquivalentPointOnWire(Factory, source, &sources, target, &targets, &record, plane, found, &Data),
            S_OK);
  ExpectNear(PointOf(ZorOwnUnFoldedVertex(found)->PointBody), {56, 50, 0}, 1e-6);
  // With the same wire on both sides the caller's own record comes back. It lives on the stack
  // here, so it must not be given to an owner as the results above are.
  ASSERT_EQ(Utilities::FindEquivalentPointOnWire(Factory, source, nullptr, source, nullptr, &record, plane, found, &Data), S_OK);
  EXPECT_EQ(found, &record);
}

// The end of a mapped set goes to the border when it nearly lies there.
TEST_F(AeroTools, PullsEndsToTheBorder) {
  ZorBody* const support = MakeRectangle({0, 0, 0}, {100, 0, 0}, {0, 100, 0});
  // One gap within the tolerance and one far beyond it: the first point moves from y = 0.0015 to
  // 0, but stays at 0.5.
  for (const double gap : {0.0015, 0.5}) {
    ZorMathSetOfPointsND points(3);
    Add(points, {{50, gap, 0}, {50, 20, 0}, {50, 40, 0}});
    ZorRawCollint sides;
    sides.Append(1);
    ASSERT_EQ(Utilities::FollowTopologicalInformations(Factory, MakePolyline({{50, 0, 0}, {50, 40, 0}}), support, support,
                                                       support, &points, sides, 1, &Data),
              S_OK);
    EXPECT_NEAR(points.GetPoint(0)[1], gap < 0.01 ? 0 : gap, 1e-9);
    EXPECT_EQ(points.GetPoint(2)[1], 40) << "that end lies inside";
  }
}

TEST_F(AeroTools, WeldsWiresToPoints) {
  // A null first tangent makes the edge straight, whatever the second one says: its length is the
  // distance of 100.
  ZorBody_var first = MakeVertex({0, 0, 0}), second = MakeVertex({100, 0, 0}), made;
  ZorBody* const target = Factory->CreateBody();
  ASSERT_EQ(TopoEval::CreateEdgesOnSupportFromTowPointsAndTangents(Factory, first, second, {0, 0, 0}, {0, -1, 0}, nullptr, made,
                                                                   &Data, target),
            S_OK);
  const ZorEdge* const edge = CellOf<ZorEdge>(target);
  EXPECT_NEAR(edge->GetLength(), 100, 1e-6);
  // The edge has to use the very vertices of the given points. Equal copies at the same places
  // would leave the target unconnected.
  EXPECT_TRUE(edge->GetStartVertex() == CellOf<ZorVertex>(first) && edge->GetEndVertex() == CellOf<ZorVertex>(second));
  // The wire runs from the second point to the first, so its ends have to be matched by place and
  // not by order.
  ZorBody_var wire = MakePolyline({{100, 0, 0}, {50, 30, 0}, {0, 0, 0}});
  // This handle keeps the old body alive. Otherwise a new body could get the same address and the
  // comparison would say nothing.
  const ZorBody_var old = wire;
  ASSERT_EQ(TopoEval::ExtremitiesWireMerger(Factory, wire, first, second, target, &Data), S_OK);
  EXPECT_NE(wire, old);
  // The two shared ends and the peak at (50, 30, 0). Ends that weren't merged would make it 5.
  EXPECT_EQ(target->GetCells<ZorVertex>().Size(), 3);

  // Mirrored directions aren't the same: the curve doesn't go straight.
  ZorBody* const bent = Factory->CreateBody();
  // The chord is 100 long and the first tangent runs along it, while the second is its mirror
  // image about the X axis. A straight edge would be 100 long.
  ASSERT_EQ(TopoEval::CreateEdgesOnSupportFromTowPointsAndTangents(Factory, MakeVertex({0, 0, 0}), MakeVertex({80, 60, 0}),
                                                                   {0.8, 0.6, 0}, {0.8, -0.6, 0}, nullptr, made, &Data, bent),
            S_OK);
  EXPECT_GT(CellOf<ZorEdge>(bent)->GetLength(), 101);
}

TEST_F(AeroTools, RewritesJournals) {
  ZorBody* const input = MakePolyline({{0, 0, 0}, {10, 0, 0}});
  ZorBody* const result = MakePolyline({{0, 5, 0}, {10, 5, 0}});
  ZorEdge *const from = CellOf<ZorEdge>(input), *const to = CellOf<ZorEdge>(result);
  // The input edge is named as origin of both the new edge and its start vertex. Homogenization
  // must keep the first entry and drop the second, which crosses dimensions.
  Journal->Report(ZorQelJournal::Creation, from, to);
  Journal->Report(ZorQelJournal::Creation, from, to->GetStartVertex());
  ZorQelJournalList* journal = Journal;
  // The local pointer gets a reference of its own, which the handle adopts after the call. Without
  // it the handle would release the fixture's reference.
  journal->AddRef();
  ASSERT_EQ(ZorUnFoldedAeroJournalTools::FormatJournalByHomogenization(input, result, journal, Configuration,
                                                                       ZorQelJournal::Modification),
            S_OK);
  const auto owner = ZorHandle<ZorQelJournalList>::Adopt(journal);
  ZorQelJournal::Objects origins;
  journal->FindFirsts(to, origins);
  EXPECT_EQ(origins.Locate(from), 1);
  journal->FindFirsts(to->GetStartVertex(), origins);
  EXPECT_EQ(origins.Locate(from), 0) << "a vertex that an edge has made";
  // This adds what the journal lacks for vertices: the end of the result's edge now comes from the
  // end of the input's edge.
  ASSERT_EQ(ZorUnFoldedAeroJournalTools::FormatProjectJournal(input, result, nullptr, journal), S_OK);
  journal->FindFirsts(to->GetEndVertex(), origins);
  EXPECT_EQ(origins.Locate(from->GetEndVertex()), 1);
  ZorUnFoldedAeroJournalTools::SuppresGeometricTypeFromJournalItem(journal, ZorType::Vertex);
  journal->FindFirsts(to->GetEndVertex(), origins);
  EXPECT_EQ(origins.Size(), 0);
  // A lone vertex can't be matched with the edge of the input.
  EXPECT_EQ(ZorUnFoldedAeroJournalTools::FormatProjectJournal(input, MakeVertex({0, 0, 0}), nullptr, journal), E_FAIL);
}

TEST_F(AeroTools, SavesAttributesWithTheModel) {
  ZorBody* const wire = MakePolyline({{0, 0, 0}, {10, 0, 0}, {20, 5, 0}});
  ZorEdge* const edge = CellOf<ZorEdge>(wire);
  ZorMathSetOfPointsND points(3), found(3);
  EXPECT_EQ(ZorUnFoldedAeroArrayUtilities::GetArrayAttribute(edge, found), E_FAIL);
  Add(points, {{1, 2, 3}, {4, 5, 6}});
  ASSERT_EQ(ZorUnFoldedAeroArrayUtilities::CreateArrayAttribute(edge, points), S_OK);
  // The attribute refers to the wire's three vertices as objects, so saving it means saving
  // references and not just numbers.
  const ZorListPtrZorIQelObject zones(wire->GetCells<ZorVertex>());
  ASSERT_EQ(ZorUnFoldedAeroTwistedZoneAttrUtilities::CreateTwistedZoneAttribute(wire, zones), S_OK);

  ZorQelStream written(Factory);
  ZorModelWriter writer;
  writer.Add(wire);
  writer.Write(written);
  // Reading into a second factory makes sure that what is found comes from the stream and not from
  // the objects still in memory.
  const TestFactory other = MakeFactory();
  ZorQelStream read(written.GetBytes(), other.get());
  ZorModelReader(other.get()).Read(read);
  // A copy keeps the persistent tag of its original, which is how it is found in the other
  // factory. The result is null if there is no such object.
  const auto getCopy = [&](const ZorIQelObject* object) {
    return dynamic_cast<ZorGeometry*>(other->FindObject(object->GetPersistentTag()));
  };
  // A leftover point: the call has to replace the contents, as appending would give 3 points
  // instead of 2.
  Add(found, {{9, 9, 9}});
  ASSERT_EQ(ZorUnFoldedAeroArrayUtilities::GetArrayAttribute(getCopy(edge), found), S_OK);
  ASSERT_EQ(found.GetNumberOfPoints(), 2);
  EXPECT_EQ(found.GetPoint(1)[2], 6);
  ZorListPtrZorIQelObject copies;
  ASSERT_EQ(ZorUnFoldedAeroTwistedZoneAttrUtilities::GetTwistedZoneAttribute(getCopy(wire), copies), S_OK);
  ASSERT_EQ(copies.Size(), 3);
  // The references must lead to the vertices of the other factory, in the same order, and not back
  // to the originals.
  for (int i = 1; i <= 3; i++) EXPECT_EQ(copies[i], getCopy(zones[i]));

  // The binder is asked for by the name of its class alone, as the handle takes over the reference
  // that comes with the new object.
  const auto binder = ZorHandle<ZorIQelDomainBinder>::Adopt(
      static_cast<ZorIQelDomainBinder*>(ZorInstantiateInterface("ZorWYBArray", ZorIQelDomainBinder::ClassId())));
  ASSERT_TRUE(binder);
  EXPECT_STREQ(binder->GetDomainName(), "ZorWYBArray");
}
