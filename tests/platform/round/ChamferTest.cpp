/*
 * Solids with known measures get chamfers, and the change of their volume is held against closed
 * forms, along with validity and the number of faces. Each test imports a shape as a body, picks
 * edges by their middle points, puts them into ribbons with their sizes, appends these to an
 * operator and runs it before asking for the result. Ribbons are appended by address and declared
 * ahead of their operator, so they outlive it. The last test expects named errors and no result.
 */
#include <BRepAdaptor_Curve.hxx>
#include <BRepBuilderAPI_MakePolygon.hxx>
#include <BRepFilletAPI_MakeFillet.hxx>
#include <BRepOffsetAPI_ThruSections.hxx>
#include <BRepPrimAPI_MakeCylinder.hxx>
#include <TopExp_Explorer.hxx>
#include <TopoDS.hxx>

#include <functional>

#include "round/ZorDynChamfer.h"
#include "support/CellShapes.h"
#include "support/JournalCheck.h"
#include "support/Operators.h"
#include "support/Solids.h"

// Tests name edges by where they are, so they don't depend on the order in which a body lists its
// cells.
class Chamfers : public Operators {
 protected:
  using Choice = std::function<bool(const ZorMathPoint& iMiddle)>;
  // Gives the edges whose point at the middle parameter meets the choice, in the order of the
  // body. The list is empty if none does, which a chamfer refuses with TopOpInNull.
  static ZorListPtr<ZorEdge> EdgesOf(const ZorBody* iBody, const Choice& iIsAsked) {
    ZorListPtr<ZorEdge> edges;
    for (ZorEdge* edge : iBody->GetCells<ZorEdge>()) {
      const BRepAdaptor_Curve curve(TopoDS::Edge(TopExp_Explorer(ShapeAlone(edge), TopAbs_EDGE).Current()));
      const gp_Pnt middle = curve.Value((curve.FirstParameter() + curve.LastParameter()) / 2);
      if (iIsAsked({middle.X(), middle.Y(), middle.Z()})) edges.Append(edge);
    }
    return edges;
  }
  // The journal is optional; only the test of closed forms hands one in.
  std::unique_ptr<ZorDynChamfer> MakeChamfer(ZorBody* iBody, ZorQelJournalList* iJournal = nullptr) const {
    ZorTopData topData(nullptr, iJournal);
    return std::make_unique<ZorDynChamfer>(Factory, &topData, new ZorDynSolidChamferQel(Factory, &topData, iBody));
  }
  ZorBody* Import(const TopoDS_Shape& iShape) const { return ZorCreateBodyFromShape(Factory, iShape); }
};

// What goes is the triangle along the edge; round an axis, its area times the way of its centre of gravity.
TEST_F(Chamfers, GiveClosedFormsTheirVolume) {
  const TopoDS_Shape cube = MakeBox({0, 0, 0}, {100, 100, 100});
  const TopoDS_Shape boss = Fuse(MakeBox({-50, -50, -10}, {50, 50, 0}), MakeCylinder({0, 0, 0}, 20, 40));
  const TopoDS_Shape pocket = Cut(MakeBox({-50, -50, -30}, {50, 50, 0}), MakeBox({-20, -20, -20}, {20, 20, 10}));
  BRepFilletAPI_MakeFillet rounded(cube);
  for (TopExp_Explorer edge(cube, TopAbs_EDGE); edge.More(); edge.Next()) {
    const BRepAdaptor_Curve curve(TopoDS::Edge(edge.Current()));
    // Only the upright edges have ends at different heights. Rounding them by 10 leaves a top rim
    // of four lines of 80 and four quarter circles.
    if (std::abs(curve.Value(curve.FirstParameter()).Z() - curve.Value(curve.LastParameter()).Z()) > 1)
      rounded.Add(10, TopoDS::Edge(edge.Current()));
  }
  const Choice all = [](const ZorMathPoint&) { return true; };
  const auto isOneOf = [](const std::vector<ZorMathPoint>& iPoints) {
    // Copies the points, as the choice is used after the call that made it has ended.
    return [=](const ZorMathPoint& iMiddle) {
      return std::ranges::any_of(iPoints, [&](const ZorMathPoint& iPoint) { return iMiddle.DistanceTo(iPoint) < 1e-6; });
    };
  };
  const auto isRound = [](double iHeight) {
    return [iHeight](const ZorMathPoint& iMiddle) {
      // The boss has a radius of 20, so 21 takes its circles and leaves out the plate's borders.
      // The height leaves out lines along its wall, whose middles are far from both circles.
      return std::hypot(iMiddle.X, iMiddle.Y) < 21 && std::abs(iMiddle.Z - iHeight) < 1;
    };
  };
  const auto isAtHeight = [](double iHeight) {
    return [iHeight](const ZorMathPoint& iMiddle) { return std::abs(iMiddle.Z - iHeight) < 1e-6; };
  };
  const auto isInPocket = [](const ZorMathPoint& iMiddle) {
    // Takes the four upright edges, with middles at z = -10, and the four round the floor at -20,
    // but not the rim at 0.
    return std::max(std::abs(iMiddle.X), std::abs(iMiddle.Y)) < 21 && iMiddle.Z < -1;
  };
  // Of three strips at a corner each two share a third of the cube and all three a quarter; the plane takes a twelfth more.
  const auto corner = [](double iLength) { return iLength * iLength * iLength * (1 - 1.0 / 4 - 1.0 / 12); };
  // The centre of gravity of the triangle is a third of iAcross from the edge. A negative iAcross
  // goes towards the axis: round(20, -3, 5) is 2 pi * 19 * 7.5, about 895.
  const auto round = [](double iRadius, double iAcross, double iDown) {
    return 2 * M_PI * (iRadius + iAcross / 3) * std::abs(iAcross) * iDown / 2;
  };
  using Mode = ZorDynChamferRibbon::Mode;
  // Length is measured on the face at OnFirst; Second is the length on the other face or, by How,
  // an angle in degrees. Change is negative where material goes and positive at the foot and in
  // the pocket, where it is filled in. In "top", strips of 4 by 8 share 4 * 4 * 8 / 3 at each
  // corner. Faces counts strips and corner planes: the whole cube gets 12 + 8.
  struct {
    const char* Name;
    TopoDS_Shape Solid;
    Choice IsAsked;
    Mode How;
    double Length, Second, Change;
    int Faces;       // more than before
    gp_Pnt OnFirst;  // support
  } const cases[] = {
      {"edge", cube, isOneOf({{50, 0, 100}}), Mode::Lengths, 1, 2, -100, 1, {50, 50, 100}},
      {"edge, angle",
       cube,
       isOneOf({{50, 0, 100}}),
       Mode::LengthAndAngle,
       3,
       30,
       -100 * 4.5 * std::tan(M_PI / 6),
       1,
       {50, 50, 100}},
      {"cube", cube, all, Mode::Lengths, 10, 10, -12 * 5000 + 8 * corner(10), 20, {}},
      {"mitre", cube, isOneOf({{50, 0, 100}, {0, 50, 100}}), Mode::Lengths, 10, 10, -2 * 5000 + 1000.0 / 3, 2, {}},
      {"top", cube, isAtHeight(100), Mode::Lengths, 4, 8, -4 * 100 * 16 + 4 * 16 * 8 / 3.0, 4, {50, 50, 100}},
      {"rim of a boss", boss, isRound(40), Mode::Lengths, 3, 5, -round(20, -3, 5), 2, {1, 1, 40}},
      {"foot of a boss", boss, isRound(0), Mode::Lengths, 5, 5, round(20, 5, 5), 2, {}},
      {"pocket", pocket, isInPocket, Mode::Lengths, 4, 4, (4 * 20 + 4 * 40) * 8 - 4 * corner(4), 12, {}},
      {"rounded top",
       rounded.Shape(),
       isAtHeight(100),
       Mode::LengthAndAngle,
       3,
       60,
       -4 * 80 * 4.5 * std::sqrt(3.0) - round(10, -3, 3 * std::sqrt(3.0)),
       8,
       {50, 50, 100}},
  };
  for (const auto& each : cases) {
    SCOPED_TRACE(each.Name);
    ZorBody* const body = Import(each.Solid);
    // Equal lengths need no first face, so those cases may leave OnFirst empty: FacesAt is not
    // called for them.
    const bool isEven = each.How == Mode::Lengths && each.Length == each.Second;
    const ZorListPtr<ZorEdge> edges = EdgesOf(body, each.IsAsked);
    ZorDynChamferRibbon ribbon =
        isEven ? ZorDynChamferRibbon(edges, each.Length)
               : ZorDynChamferRibbon(edges, each.How, each.Length, each.Second, FacesAt(body, {each.OnFirst})[1]);
    const ZorHandle<ZorQelJournalList> journal = MakeJournal();
    const std::unique_ptr<ZorDynChamfer> chamfer = MakeChamfer(body, journal);
    chamfer->Append(&ribbon);
    EXPECT_EQ(ErrorOf([&] { EXPECT_EQ(chamfer->Run(), 0); }), "");
    ZorBody* const result = chamfer->GetResult();
    if (!result) continue;
    EXPECT_TRUE(IsValid(ZorGetShapeOfBody(result)));
    // The tolerance goes with the change and not with the volume, against which a small chamfer
    // would hardly count.
    EXPECT_NEAR(VolumeOf(ZorGetShapeOfBody(result)) - VolumeOf(each.Solid), each.Change, 1e-6 * std::abs(each.Change));
    EXPECT_EQ(result->GetCells(2).Size(), body->GetCells(2).Size() + each.Faces);
    ExpectCompleteJournal(journal, {body}, result);
  }
}

// Two walls that are nearly one meet at a crease, which may lean: the tracks on them then meet beside the ends of their edges.
TEST_F(Chamfers, RunOverCreasesOfWalls) {
  // The walls differ by 0.3 degrees.
  constexpr double turn = 0.3 * M_PI / 180, length = 50, depth = 30, height = 20, size = 2;
  // The direction of the second wall, and the one square to it into the solid.
  const gp_Vec along(std::cos(turn), std::sin(turn), 0), inward(-std::sin(turn), std::cos(turn), 0);
  for (const double lean : {0.0, 1.0, -1.0}) {
    SCOPED_TRACE(lean);
    // A solid with ruled sides. Both outlines list their corners in the same order, so that each
    // side joins matching ones.
    BRepOffsetAPI_ThruSections skin(true, true);
    for (const double down : {0.0, height}) {
      // With a lean of 1 the crease is 20 farther along x at the bottom than at the top, which is
      // 45 degrees.
      const gp_Pnt crease(lean * down, 0, -down);
      BRepBuilderAPI_MakePolygon outline;
      outline.Add({-length, 0, -down});
      outline.Add(crease);
      // The crease has already gone lean * down * cos(turn) along the second wall. Taking that off
      // ends the wall at the same length on both outlines, so the end face stays flat and square
      // to it.
      outline.Add(crease.Translated(along * (length - lean * down * along.X())));
      outline.Add(gp_Pnt(0, 0, -down).Translated(along * length + inward * depth));
      outline.Add({-length, depth, -down});
      outline.Close();
      skin.AddWire(outline.Wire());
    }
    ZorBody* const body = Import(skin.Shape());
    // The middles of the two top edges have y = 0 and 25 * sin(0.3 degrees), about 0.13; the ends
    // and the back of the outline lie well beyond 1.
    const ZorListPtr<ZorEdge> edges =
        EdgesOf(body, [](const ZorMathPoint& iMiddle) { return std::abs(iMiddle.Z) < 1e-6 && iMiddle.Y < 1; });
    ASSERT_EQ(edges.Size(), 2);
    ZorDynChamferRibbon ribbon(edges, size);
    const std::unique_ptr<ZorDynChamfer> chamfer = MakeChamfer(body);
    chamfer->Append(&ribbon);
    EXPECT_EQ(ErrorOf([&] { chamfer->Run(); }), "");
    if (!chamfer->GetResult()) continue;
    const TopoDS_Shape result = ZorGetShapeOfBody(chamfer->GetResult());
    EXPECT_TRUE(IsValid(result));
    // One strip for each edge, and no extra face at the crease.
    EXPECT_EQ(chamfer->GetResult()->GetCells(2).Size(), body->GetCells(2).Size() + 2);
    const double change = 2 * length * size * size / 2;  // but for what the corner adds or takes
    // The room for the corner shrinks with the angle between the walls: 0.0052 * 8, about 0.04
    // beside a change of 200.
    EXPECT_NEAR(VolumeOf(skin.Shape()) - VolumeOf(result), change, turn * size * size * size);
  }
}

// The rims of a hole across a shaft are nearly flat circles.
TEST_F(Chamfers, FollowRimsOnRoundFaces) {
  // The hole of radius 2 runs along x at half height and is longer than the shaft is thick, so it
  // leaves a rim on either side.
  BRepPrimAPI_MakeCylinder hole(gp_Ax2({-20, 0, 20}, gp_Dir(1, 0, 0)), 2, 40);
  const TopoDS_Shape solid = Cut(MakeCylinder({0, 0, 0}, 11, 40), hole.Shape());
  for (const double length : {0.2, 0.3, 0.34, 0.5}) {
    SCOPED_TRACE(length);
    ZorBody* const body = Import(solid);
    // The rims are 2 from the axis of the hole, while the ends of the shaft are at least 20 away.
    ZorDynChamferRibbon ribbon(
        EdgesOf(body, [](const ZorMathPoint& iMiddle) { return std::hypot(iMiddle.Y, iMiddle.Z - 20) < 2.1; }), length);
    const std::unique_ptr<ZorDynChamfer> chamfer = MakeChamfer(body);
    chamfer->Append(&ribbon);
    EXPECT_EQ(ErrorOf([&] { chamfer->Run(); }), "");
    if (!chamfer->GetResult()) continue;
    // Two rims, each taken as a flat circle with the triangle outside the hole. For 0.3 that is 2
    // * 2 pi * 2.1 * 0.045, about 1.19. The real rims bend with the shaft, between x = 10.82 and
    // 11, hence the 5 percent.
    const double change = 2 * 2 * M_PI * (2 + length / 3) * length * length / 2;
    EXPECT_NEAR(VolumeOf(ZorGetShapeOfBody(chamfer->GetResult())), VolumeOf(solid) - change, 0.05 * change);
  }
}

// Two chamfers of different depth on one face: the deeper one goes through, the other ends on it.
TEST_F(Chamfers, EndOnDeeperOnes) {
  ZorBody* const body = Import(MakeBox({0, 0, 0}, {100, 100, 100}));
  const auto edgeAt = [&](const ZorMathPoint& iPoint) {
    return EdgesOf(body, [&](const ZorMathPoint& iMiddle) { return iMiddle.DistanceTo(iPoint) < 1e-6; });
  };
  // One ribbon has one size for all its edges, so two depths take two ribbons. The edges meet at
  // the corner (0, 0, 100).
  ZorDynChamferRibbon small(edgeAt({50, 0, 100}), 5), large(edgeAt({0, 50, 100}), 10);
  const std::unique_ptr<ZorDynChamfer> chamfer = MakeChamfer(body);
  chamfer->Append(&small);
  chamfer->Append(&large);
  EXPECT_EQ(chamfer->Run(), 0);
  ASSERT_TRUE(chamfer->GetResult());
  // Both take away (5 - z) (10 - z) at each depth.
  const double common = 5 * 5 * 10 - 15 * 25 / 2.0 + 125 / 3.0;
  EXPECT_NEAR(VolumeOf(ZorGetShapeOfBody(chamfer->GetResult())), 1e6 - 1250 - 5000 + common, 1e-3);
}

TEST_F(Chamfers, RefuseWhatCannotBe) {
  // Only 4 high, so that a chamfer of 5 finds no room on the side.
  ZorBody* const body = Import(MakeBox({0, 0, 0}, {100, 100, 4}));
  const auto edgeAt = [&](const ZorMathPoint& iPoint) {
    return EdgesOf(body, [&](const ZorMathPoint& iMiddle) { return iMiddle.DistanceTo(iPoint) < 1e-6; });
  };
  const ZorListPtr<ZorEdge> top = edgeAt({50, 0, 4}), bottom = edgeAt({50, 0, 0});
  // The top, which holds the first of the two edges but not the second.
  ZorFace* const face = FacesAt(body, {{50, 50, 4}})[1];
  using Mode = ZorDynChamferRibbon::Mode;
  // The first six are refused for what they ask, the last two for what the geometry does not
  // allow. A second length counts as too small just as the first does.
  const struct {
    ZorDynChamferRibbon Ribbon;
    const char* Error;
  } cases[] = {
      {{{}, 1}, "TopOpInNull"},
      {{top, 0}, "TopOpInTooSmallLength"},
      {{top, Mode::Lengths, 1, -1, face}, "TopOpInTooSmallLength"},
      {{top, Mode::Lengths, 1, 2, nullptr}, "TopOpInNull"},
      {{top, Mode::LengthAndAngle, 1, 180, face}, "TopOpInInvalidOperator"},
      {{bottom, Mode::Lengths, 1, 2, face}, "TopOpInNotLyingOn"},
      {{top, Mode::LengthAndAngle, 1, 95, face}, "TopOpIntAllGeo"},  // never meets the other support
      {{top, 5}, "TopOpIntAllGeo"},                                  // deeper than the side
  };
  for (const auto& each : cases) {
    // A copy, as the cases are constant and Append takes a pointer to a ribbon that may change.
    ZorDynChamferRibbon ribbon = each.Ribbon;
    const std::unique_ptr<ZorDynChamfer> chamfer = MakeChamfer(body);
    chamfer->Append(&ribbon);
    EXPECT_EQ(ErrorOf([&] { chamfer->Run(); }), each.Error);
    EXPECT_FALSE(chamfer->GetResult());
  }
  // Without a ribbon there is nothing to do, and that is an error too.
  EXPECT_EQ(ErrorOf([&] { MakeChamfer(body)->Run(); }), "TopOpInNull");
  const std::unique_ptr<ZorDynChamfer> chamfer = MakeChamfer(body);
  // Appending null goes through; the error comes only with Run.
  chamfer->Append(nullptr);
  EXPECT_EQ(ErrorOf([&] { chamfer->Run(); }), "TopOpInNull");

  ZorBody* const round = Import(MakeCylinder({0, 0, 0}, 20, 40));
  // The edges along the wall, with their middles at half the height of 40. The wall goes on
  // smoothly across them, so there is no corner to take off.
  ZorDynChamferRibbon smooth(EdgesOf(round, [](const ZorMathPoint& iMiddle) { return std::abs(iMiddle.Z - 20) < 1e-6; }), 1);
  const std::unique_ptr<ZorDynChamfer> ofSmooth = MakeChamfer(round);
  ofSmooth->Append(&smooth);
  EXPECT_EQ(ErrorOf([&] { ofSmooth->Run(); }), "TopOpIntAllGeo");
}
