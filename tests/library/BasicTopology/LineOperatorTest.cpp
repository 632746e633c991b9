/*
 * Builds straight wires from points, directions, tangents and normals and compares their ends with
 * positions known from the geometry. A creation call gives the wire at once, while an operator is
 * run first and then asked for its result. EndsOf turns either wire into two points, and
 * ExpectLine compares those with the expected ones. Refusals are compared as the text that ErrorOf
 * brings back. The parameterised suite at the end takes its expected tangents and normals from
 * Open CASCADE curves and faces instead of formulas.
 */
#include <BRepAdaptor_Curve.hxx>
#include <BRepPrimAPI_MakeBox.hxx>
#include <BRepPrimAPI_MakeCylinder.hxx>
#include <BRepPrimAPI_MakeSphere.hxx>
#include <TopExp.hxx>
#include <TopTools_IndexedMapOfShape.hxx>
#include <TopoDS.hxx>
#include <numbers>
#include <sstream>

#include "Fixture.h"
#include "build/ZorTopDomains.h"
#include "stream/ZorQelVersionLevel.h"
#include "support/Models.h"
#include "support/Solids.h"

class Line : public BasicTopology {
 protected:
  struct Ends {
    ZorMathPoint Start, End;
  };
  // A null wire is a failure that yields default ends, so the caller can go on without touching
  // it. The checks for one edge and for a ZorLine beneath it do not stop the function either, so
  // the ends are still read and compared after a failure there. Cell lists count from 1.
  static Ends EndsOf(const ZorBody* iWire) {
    Ends ends;
    EXPECT_TRUE(iWire);
    if (!iWire) return ends;
    EXPECT_EQ(iWire->GetCells<ZorEdge>().Size(), 1);
    EXPECT_TRUE(dynamic_cast<ZorLine*>(ZorTopBasicTools::GetBaseCurveOfEdge(iWire->GetCells<ZorEdge>()[1])));
    ZorTopBasicTools::GetWireEndPoints(iWire, ends.Start, ends.End);
    return ends;
  }
  static void ExpectLine(const ZorBody* iWire, const ZorMathPoint& iStart, const ZorMathPoint& iEnd) {
    const Ends ends = EndsOf(iWire);
    ExpectNear(ends.Start, iStart);
    ExpectNear(ends.End, iEnd);
  }
};

// On a cylinder of radius 5 about z: the tangent of its rim and its normal are known everywhere.
TEST_F(Line, ModesOnACylinder) {
  ZorBody* const skin = SkinOf(BRepPrimAPI_MakeCylinder(5, 20).Shape());
  const double angle = 0.3;
  const ZorMathVector outwards(std::cos(angle), std::sin(angle), 0), around(-std::sin(angle), std::cos(angle), 0), up(0, 0, 1);
  const ZorMathPoint onRim = ZorMathPoint() + outwards * 5;
  ZorBody* const point = Point(onRim);
  // The bottom rim. It passes through onRim, which has z = 0 and lies 5 from the axis, so the
  // tangent modes accept the point as lying on the wire.
  ZorBody* const wire = BodyOf(CellsAtHeight<ZorEdge>(skin, 0));

  ExpectLine(ZorCreateTopLineFromPoints(Factory, &Data, point, Point(1, 2, 3)), onRim, {1, 2, 3});
  // Of the vector only the direction counts: (0, 0, 4) with length 7 ends 7 above the point, not
  // 28.
  ExpectLine(ZorCreateTopLineFromDirection(Factory, &Data, point, {0, 0, 4}, 7), onRim, onRim + up * 7);

  // Kept with its sign, because the turned line further down is measured from this same vector.
  const ZorMathVector tangent = EndsOf(ZorCreateTopLineTangentToWire(Factory, &Data, point, wire, 7)).End - onRim;
  // The rim may run either way round, hence the absolute value. A line of length 7 reaches 7 along
  // the unit vector around only when it is parallel to it.
  EXPECT_NEAR(std::abs(tangent * around), 7, 1e-9);

  // Half way up the side, well clear of both rims. The normals of the skin point into the solid,
  // so a length of 2 leads from radius 5 to radius 3.
  const ZorMathPoint onSide = onRim + up * 10;
  ExpectLine(ZorCreateTopLineNormalToShell(Factory, &Data, Point(onSide), skin, 2), onSide, onSide - outwards * 2);

  // The sides alone: at the rim the cap has another normal.
  ZorListPtrZorCell sides;
  // The cast tells the curved side from the flat caps, which do not lie on a ZorQuadric.
  for (ZorFace* face : skin->GetCells<ZorFace>())
    if (dynamic_cast<ZorQuadric*>(face->GetSurface())) sides.Append(face);
  // The side keeps the orientation it has in the skin. With the other sign the normal of the
  // mantle would point outwards and the expected turn would go the other way.
  std::vector<short> signs;
  for (const ZorCell* side : sides) signs.push_back(skin->GetDomain(1)->GetOrientation(side));
  ZorBody* const mantle = BodyOf(sides, signs);
  const double turn = std::numbers::pi / 6;
  // With 30 degrees and length 7 the line goes 7 * 0.866 = 6.06 along the tangent and 7 * 0.5 =
  // 3.5 along the cross product of normal and tangent. That product is parallel to the axis, so
  // the line climbs or falls by 3.5 depending on the sense of the rim.
  const ZorMathVector turned =
      EndsOf(ZorCreateTopLineAngledTangentToWire(Factory, &Data, point, wire, mantle, 7, turn)).End - onRim;
  // A right-handed turn about the normal, which points inwards.
  ExpectNear(turned, tangent * std::cos(turn) + (-outwards ^ tangent) * std::sin(turn));
}

TEST_F(Line, TangentFollowsTheSenseOfTheWire) {
  ZorBody* const forward = Polyline({{0, 0, 0}, {10, 0, 0}});
  // The same edge in a second body, taken with orientation -1. The edge itself is unchanged, so a
  // different tangent can come only from its sense in the wire.
  ZorBody* const backward = BodyOf(forward->GetDomain(1)->GetCell(1), {-1});
  ExpectLine(ZorCreateTopLineTangentToWire(Factory, &Data, Point(4, 0, 0), forward, 1), {4, 0, 0}, {5, 0, 0});
  ExpectLine(ZorCreateTopLineTangentToWire(Factory, &Data, Point(4, 0, 0), backward, 1), {4, 0, 0}, {3, 0, 0});
}

TEST_F(Line, LimitsAreLengthsAlongTheDirection) {
  // The direction (3, 0, 4) has length 5, so a limit of 10 is twice the vector: (1, 1, 1) + (6, 0,
  // 8) = (7, 1, 9). The one operator serves the whole test, and each new start limit takes effect
  // at the next run while the end stays at 10.
  const std::unique_ptr<ZorTopLineOperator> line(
      ZorCreateTopLineOperatorFromDirection(Factory, &Data, Point(1, 1, 1), {3, 0, 4}, 10));
  EXPECT_EQ(line->Run(), 0);
  ExpectLine(line->GetResult(), {1, 1, 1}, {7, 1, 9});
  // Negative limits lie behind the point: minus twice the vector gives (-5, 1, -7), and the line
  // is now 20 long.
  line->SetStartLimit(-10);
  EXPECT_EQ(line->Run(), 0);
  ExpectLine(line->GetResult(), {-5, 1, -7}, {7, 1, 9});
  // The start at 20 lies past the end at 10, so the result runs from 10 to 20, still along the
  // direction, and not backwards.
  line->SetStartLimit(20);  // the higher one is the end
  EXPECT_EQ(line->Run(), 0);
  ExpectLine(line->GetResult(), {7, 1, 9}, {13, 1, 17});
  // Both limits are 10 now, which leaves no length.
  line->SetStartLimit(10);
  EXPECT_EQ(ErrorOf([&] { line->Run(); }), "TopOpInTooCloseLimits");
  // NaN compares false with everything, so a plain "too close" comparison would let it through. It
  // has to be refused like equal limits.
  line->SetStartLimit(std::nan(""));
  EXPECT_EQ(ErrorOf([&] { line->Run(); }), "TopOpInTooCloseLimits");
  // Limits too far out fail with another error than those too close together.
  for (const double outside : {1e12, -HUGE_VAL}) {
    line->SetStartLimit(outside);
    EXPECT_EQ(ErrorOf([&] { line->Run(); }), "OperationError GetParam") << outside;
  }
}

TEST_F(Line, InfiniteLines) {
  const double size = Factory->GetModelSize();
  // The level just below the change and the change itself, so both rules for the length are run.
  // The braces turn the second value into an int, as the list needs a single type.
  for (const int level : {ZorQelVersionLevel_Line_NewInfiniteLimits - 1, int{ZorQelVersionLevel_Line_NewInfiniteLimits}}) {
    ZorTopData data = DataOfLevel(level);
    // The last argument chooses the open ends: 0 leaves the line open both ways, 1 starts it at
    // the point.
    const Ends whole = EndsOf(ZorCreateTopInfiniteLineFromDirection(Factory, &data, Point(0, 0, 5), {1, 0, 0}, 0));
    const Ends half = EndsOf(ZorCreateTopInfiniteLineFromDirection(Factory, &data, Point(0, 0, 5), {1, 0, 0}, 1));
    ExpectNear(half.Start, {0, 0, 5});
    ExpectNear(half.End, whole.End);
    // The point has x = 0, so a line open both ways must reach equally far to each side.
    ExpectNear(ZorMathPoint(-whole.Start.X, 0, 5), whole.End);
    // Below that level the end lies somewhere beyond the model size, and from that level on
    // exactly at it.
    if (level < ZorQelVersionLevel_Line_NewInfiniteLimits)
      EXPECT_GT(whole.End.X, size);
    else
      EXPECT_NEAR(whole.End.X, size, 1e-6);
  }
}

TEST_F(Line, RefusesBadInputByName) {
  ZorBody* const point = Point(0, 0, 0);
  ZorBody* const wire = Polyline({{0, 0, 0}, {10, 0, 0}, {10, 10, 0}});
  ZorBody* const skin = SkinOf(BRepPrimAPI_MakeBox(10., 10., 10.).Shape());
  // Two kinds of emptiness: this body has no domain at all, while hollow gets a domain of
  // dimension 0 without a cell in it. A check that looks only for the domain would accept the
  // second.
  ZorBody* const nothing = Factory->CreateBody();
  ZorBody* const hollow = Factory->CreateBody();
  hollow->AddDomain(hollow->CreateDomain(0));
  const ZorMathVector x(1, 0, 0);
  const std::string tooSmall = "TopOpInLineTooSmallLength_ERR_6005";
  const auto direction = [&](ZorBody* from, const ZorMathVector& vector, double length) {
    return ErrorOf([&] { ZorCreateTopLineFromDirection(Factory, &Data, from, vector, length); });
  };
  const auto tangent = [&](ZorBody* from, ZorBody* to, double length = 1) {
    return ErrorOf([&] { ZorCreateTopLineTangentToWire(Factory, &Data, from, to, length); });
  };
  const auto normal = [&](ZorBody* from, ZorBody* to, double length = 1) {
    return ErrorOf([&] { ZorCreateTopLineNormalToShell(Factory, &Data, from, to, length); });
  };
  const auto angled = [&](ZorBody* from, ZorBody* to, ZorBody* in) {
    return ErrorOf([&] { ZorCreateTopLineAngledTangentToWire(Factory, &Data, from, to, in, 1, 1); });
  };
  // The calls run while this table is being filled, and the loop below merely compares texts. The
  // number in a dimension error is the dimension that was wanted: 0 for the start point, 1 for the
  // wire, 2 for the shell. A zero vector, a length of 0 or 0.0005 and NaN all count as too small.
  const struct {
    std::string Actual, Expected;
  } cases[] = {
      {direction(nullptr, x, 1), "TopOpInNull"},
      {direction(wire, x, 1), "TopOpInInvalidDimension 0"},
      {direction(nothing, x, 1), "TopOpInInvalidDimension 0"},
      {direction(hollow, x, 1), "TopOpInInvalidDimension 0"},
      {direction(point, {}, 1), tooSmall},
      {direction(point, x, 0.0005), tooSmall},
      {direction(point, x, std::nan("")), tooSmall},
      {tangent(point, nullptr), "TopOpInNull"},
      {tangent(point, skin), "TopOpInInvalidDimension 1"},
      {tangent(point, nothing), "TopOpInInvalidDimension 1"},
      {tangent(point, wire, 0), tooSmall},
      {tangent(Point(5, 1, 0), wire), "TopOpInPtNotLyingOnWire"},
      {tangent(Point(5, 1, 0), Polyline({{0, 0, 0}, {10, 0, 0}})), "TopOpInPtNotLyingOnWire"},
      {normal(point, wire), "TopOpInInvalidDimension 2"},
      {normal(Point(5, 5, 11), skin), "TopOpInNotLyingOn"},
      {angled(point, wire, nullptr), "TopOpInNull"},
      {angled(point, wire, nothing), "TopOpInInvalidDimension 2"},
  };
  for (const auto& one : cases) EXPECT_EQ(one.Actual, one.Expected);

  // This one answers null instead.
  for (ZorBody* const to : {static_cast<ZorBody*>(nullptr), wire, nothing, hollow, Point(0, 0, 0.0005)}) {
    // The second input is in turn null, a wire, two empty bodies and a point only 0.0005 from the
    // first. The operator and the direct call must both return null without raising an error.
    EXPECT_FALSE(ZorCreateTopLineOperatorFromPoints(Factory, &Data, point, to));
    EXPECT_FALSE(ZorCreateTopLineFromPoints(Factory, &Data, point, to));
  }
}

TEST_F(Line, NeedsATangentAcrossTheNormal) {
  // The upright edge of a box stands on the normal of its floor.
  ZorBody* const upright = Polyline({{0, 0, 0}, {0, 0, 10}});
  const ZorBody* const skin = SkinOf(BRepPrimAPI_MakeBox(10., 10., 10.).Shape());
  ZorBody* const floor = BodyOf(CellsAtHeight<ZorFace>(skin, 0));
  // The angle is measured in the plane tangent to the shell, starting from the wire's tangent.
  // Here the tangent is (0, 0, 1) and the plane is z = 0, so nothing of it is left in the plane to
  // start from.
  EXPECT_EQ(ErrorOf([&] { ZorCreateTopLineAngledTangentToWire(Factory, &Data, Point(0, 0, 0), upright, floor, 1, 1); }),
            "Internal ZorTopLine AngledTangentToWire : wire tangent and shell normal are parallel");
}

TEST_F(Line, JournalTellsEdgeEndsAndInputs) {
  ZorBody *const from = Point(0, 0, 0), *const to = Point(1, 0, 0);
  const ZorBody* const wire = ZorCreateTopLineFromPoints(Factory, &Reported, from, to);
  ZorVertex *start = nullptr, *end = nullptr;
  ZorListPtrZorGeometry cells;
  // Fetches the edge as cells[1] and the vertices in the order of the wire, so that start and end
  // can be matched with their numbers 1 and 2 in the journal.
  ZorTopBasicTools::GetWireCells(wire, cells, start, end);
  // The order counts as well: the created edge, its start, its end, and then both input points,
  // each recorded as copied into the wire.
  const std::vector<Item> expected = {{ZorQelJournal::Creation, nullptr, cells[1]},
                                      {ZorQelJournal::Creation, nullptr, start, 1},
                                      {ZorQelJournal::Creation, nullptr, end, 2},
                                      {ZorQelJournal::Copy, from, wire},
                                      {ZorQelJournal::Copy, to, wire}};
  EXPECT_EQ(Items(), expected);
}

TEST_F(Line, Dump) {
  ZorBody* const point = Point(0, 0, 0);
  ZorBody* const wire = Polyline({{0, 0, 0}, {1, 0, 0}});
  ZorBody* const shell = SkinOf(BRepPrimAPI_MakeBox(10., 10., 10.).Shape());
  const auto tag = [](const ZorBody* body) { return std::to_string(body->GetPersistentTag()); };
  const std::string head = "Topological operator that creates a line";
  // The table holds plain pointers. The loop below takes each one over and deletes it at the end
  // of its pass.
  const struct {
    ZorTopLineOperator* Line;
    std::string Phrase;
  } cases[] = {
      {ZorCreateTopLineOperatorFromDirection(Factory, &Data, point, {1, 2, 3}, 5),
       " from point " + tag(point) + " and vector (1, 2, 3)"},
      {ZorCreateTopLineOperatorTangentToWire(Factory, &Data, point, wire, 5),
       " tangent to wire " + tag(wire) + " at point " + tag(point)},
      {ZorCreateTopLineOperatorAngledTangentToWire(Factory, &Data, point, wire, shell, 5, 0.5),
       " angled (0.5) to the tangent to wire " + tag(wire) + " at point " + tag(point) + " lying on the plane tangent to shell " +
           tag(shell)},
      // An angle below the factory's tolerance is none.
      {ZorCreateTopLineOperatorAngledTangentToWire(Factory, &Data, point, wire, shell, 5, 0.001),
       " tangent to wire " + tag(wire) + " at point " + tag(point)},
      {ZorCreateTopLineOperatorNormalToShell(Factory, &Data, point, shell, 5),
       " normal to shell " + tag(shell) + " at point " + tag(point)},
      {ZorCreateTopLineInfiniteOperatorFromDirection(Factory, &Data, point, {1, 2, 3}, 1),
       " infinite , from point " + tag(point) + " and vector (1, 2, 3)"},
  };
  for (const auto& one : cases) {
    const std::unique_ptr<ZorTopLineOperator> line(one.Line);
    // Closure and support are set to recognisable values because the part of the dump common to
    // all curves prints them ahead of the line's own sentence. The operators are dumped without
    // having been run.
    line->SetClosure(7);
    line->SetSupport(shell);
    std::ostringstream text;
    ZorQelOutput output(&text);
    line->Dump(output);
    // Only the end is compared, and what the dump prints ahead of it is left open.
    EXPECT_TRUE(
        text.str().ends_with("Topological Curve Operator\nClosed : 7\nSupport : " + tag(shell) + "\n" + head + one.Phrase + "\n"))
        << text.str();
  }
}

// The engine tells tangents and normals of the part as it was read, from its own edges and faces.
class LineOnPart : public Line, public testing::WithParamInterface<const char*> {};
INSTANTIATE_TEST_SUITE_P(Parts, LineOnPart, testing::Values("part-1", "part-3", "part-5", "part-11"));

TEST_P(LineOnPart, AgreesWithTheEngine) {
  const TopoDS_Shape part = ReadPart(GetParam());
  if (part.IsNull()) GTEST_SKIP() << "no such part beside the project";
  ZorBody* const skin = SkinOf(part);
  ZorBody* const wires = Factory->CreateBody();
  // All edges of the skin go into one body that serves as the wire for every sample, so the
  // operator has to find the edge under the point by itself.
  ZorCreateTopCreateDomains(wires, skin->GetCells(1), nullptr, nullptr, &Data);
  TopTools_IndexedMapOfShape edges, faces;
  TopExp::MapShapes(part, TopAbs_EDGE, edges);
  TopExp::MapShapes(part, TopAbs_FACE, faces);
  static constexpr int samples = 12;

  // The step spreads at most 12 samples over the part: 100 edges give a step of 9 and the indices
  // 1, 10 and so on up to 100. Below 12 edges the step is 1 and each edge is taken.
  for (int i = 1; i <= edges.Size(); i += 1 + edges.Size() / samples) {
    const BRepAdaptor_Curve curve(TopoDS::Edge(edges(i)));
    gp_Pnt point;
    gp_Vec tangent;
    // Sixty percent along the parameter range, so a range from 0 to 10 is read at 6. That stays
    // away from the vertices, where edges meet and the tangent would be ambiguous.
    curve.D1(0.4 * curve.FirstParameter() + 0.6 * curve.LastParameter(), point, tangent);
    const Ends line = EndsOf(ZorCreateTopLineTangentToWire(Factory, &Data, Point(point.X(), point.Y(), point.Z()), wires, 10));
    const gp_Vec found(line.End.X - line.Start.X, line.End.Y - line.Start.Y, line.End.Z - line.Start.Z);
    // The sense of the edge in the body may differ from that of the curve, hence the absolute
    // value. The derivative from D1 is not of unit length and has to be normalised first.
    EXPECT_NEAR(std::abs(found * tangent.Normalized()), 10, 1e-4) << "edge " << i;
  }
  int compared = 0;
  for (int i = 1; i <= faces.Size(); i += 1 + faces.Size() / samples) {
    const std::optional<FacePoint> at = FindPointInside(TopoDS::Face(faces(i)));
    // A face for which no inner point was found is left out and does not count as compared.
    if (!at) continue;
    const Ends line =
        EndsOf(ZorCreateTopLineNormalToShell(Factory, &Data, Point(at->Point.X(), at->Point.Y(), at->Point.Z()), skin, 10));
    const gp_Vec found(line.End.X - line.Start.X, line.End.Y - line.Start.Y, line.End.Z - line.Start.Z);
    // Here the sign is checked too: normals of the skin point inwards, so a line of length 10
    // gives -10 against the outward normal.
    EXPECT_NEAR(found * at->Outwards, -10, 1e-4) << "face " << i;
    compared++;
  }
  // Guards against a test that passes because nearly all faces were left out. With 12 faces the
  // step is 2, so six are tried and all six must have been compared; with 24 the step is 3, and
  // six of eight are enough.
  EXPECT_GE(compared, std::min(faces.Size(), samples) / 2);
}
