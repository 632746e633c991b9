/*
 * Hollows bodies with ZorShellOperator and thickens skins with ZorThickSurface, then compares the
 * result with geometry worked out by hand. A shape is modelled with Open CASCADE and turned into a
 * body; the operator gets two offsets, and its openings, special offsets and levels before it
 * runs. The result is measured as a volume, or turned back into a shape whose points are
 * classified as wall or cavity. Where a journal is passed in, it must also lead from the border
 * cells of the result back to the input. Refusals are compared by their error text.
 */
#include <BRepAdaptor_Curve.hxx>
#include <BRepAdaptor_Curve2d.hxx>
#include <BRepAdaptor_Surface.hxx>
#include <BRepBuilderAPI_MakeEdge.hxx>
#include <BRepBuilderAPI_MakeFace.hxx>
#include <BRepBuilderAPI_MakePolygon.hxx>
#include <BRepBuilderAPI_MakeWire.hxx>
#include <BRepBuilderAPI_Transform.hxx>
#include <BRepClass3d_SolidClassifier.hxx>
#include <BRepFilletAPI_MakeChamfer.hxx>
#include <BRepFilletAPI_MakeFillet.hxx>
#include <BRepPrimAPI_MakeCone.hxx>
#include <BRepPrimAPI_MakeCylinder.hxx>
#include <BRepPrimAPI_MakePrism.hxx>
#include <BRepPrimAPI_MakeWedge.hxx>
#include <BRep_Builder.hxx>
#include <BRep_Tool.hxx>
#include <Geom_BezierCurve.hxx>
#include <TColgp_Array1OfPnt.hxx>
#include <TopExp.hxx>
#include <TopExp_Explorer.hxx>
#include <TopTools_IndexedDataMapOfShapeListOfShape.hxx>
#include <TopTools_IndexedMapOfShape.hxx>
#include <TopoDS.hxx>
#include <TopoDS_Compound.hxx>
#include <TopoDS_Edge.hxx>

#include "build/ZorTopSkin.h"
#include "offset/ZorShellOperator.h"
#include "offset/ZorThickSurface.h"
#include "search/ZorBodySearch.h"
#include "support/JournalCheck.h"
#include "support/Operators.h"
#include "support/Solids.h"
#include "topology/ZorBodyFigures.h"
#include "topology/ZorBodyTable.h"
#include "topology/ZorTopBuilder.h"

namespace {

// Adds static helpers only and no state, so the tests share nothing through it and can run in any
// order.
class Hollow : public Operators {
 protected:
  // Gives twice the middle height, as the sum isn't halved: the top of a box of height 10 has 20,
  // its sides 10, its floor 0. Callers therefore compare it with 2 * height. An upright face whose
  // middle lies at that height gives the same value, which a caller has to exclude by other means.
  static double High(const ZorCell* iCell) {
    ZorMathPoint low, high;
    iCell->GetBoundingBox().GetExtremities(low, high);
    return low.Z + high.Z;
  }
  // Ranks faces by the middle of their extent, so a flat top at 20 (value 40) wins over a round
  // edge from 17 to 20 (value 37). The body needs at least one face, since the iterator found is
  // dereferenced without a check.
  static ZorFace* TopOf(const ZorBody* iBody) {
    const ZorListPtr<ZorFace> faces = iBody->GetCells<ZorFace>();
    return *std::ranges::max_element(faces, {}, [](const ZorFace* iFace) { return High(iFace); });
  }
  // Edges that lie at that height.
  static std::vector<TopoDS_Edge> EdgesOf(const TopoDS_Shape& iSolid, double iHeight) {
    std::vector<TopoDS_Edge> edges;
    // The map takes an edge once, although two faces share it; a plain explorer would give it
    // twice and a fillet would be asked for the same edge again. Its indices start at 1.
    TopTools_IndexedMapOfShape all;
    TopExp::MapShapes(iSolid, TopAbs_EDGE, all);
    for (int i = 1; i <= all.Extent(); i++) {
      const TopoDS_Edge edge = TopoDS::Edge(all(i));
      // Heights are compared exactly, so this suits coordinates that were given as such and not
      // computed. Only the end points count: a full circle has one vertex for both ends and is
      // found too.
      if (BRep_Tool::Pnt(TopExp::FirstVertex(edge)).Z() == iHeight && BRep_Tool::Pnt(TopExp::LastVertex(edge)).Z() == iHeight)
        edges.push_back(edge);
    }
    return edges;
  }
  // What four round edges, mitred in the corners, take away from a square prism.
  static double VolumeOfRoundTop(double iSide, double iRadius) {
    // The section is what a quarter circle leaves of its square. Four edges of full length would
    // count too much in the corners, where the mitre shortens a strip the more, the farther it
    // lies from the side. This takes off r^3 * (5/6 - pi/4), the first moment of the section, at
    // each of the eight ends. For side 36 and radius 1: 30.90 - 0.38 = 30.52.
    const double section = iRadius * iRadius * (1 - M_PI / 4);
    return 4 * section * iSide - 8 * std::pow(iRadius, 3) * (5. / 6 - M_PI / 4);
  }
  // Follows the border cells of the result back through the journal to the objects they began
  // with, and expects at least one, which must belong to the input body. It needs the journal that
  // the operator itself wrote to. A failing ASSERT leaves only this helper, so the calling test
  // goes on.
  static void ExpectOrigins(const ZorQelJournalList* iJournal, const ZorBody* iBody, const ZorBody* iResult) {
    for (ZorCell* cell : BorderCells(iResult)) {
      ZorQelJournal::Objects firsts;
      iJournal->FindFirsts(cell, firsts);
      ASSERT_GT(firsts.Size(), 0);
      for (ZorGeometry* first : firsts) EXPECT_TRUE(iBody->Contains(static_cast<ZorCell*>(first)));
    }
  }
};

}  // namespace

TEST_F(Hollow, TheWallLiesBetweenBothOffsets) {
  const struct {
    const char* Name;
    TopoDS_Shape Solid;
    // A negative offset goes into the material, a positive one out of it, and 0 keeps the face in
    // place. An open face isn't moved: with -1 and 2 the outside becomes 14 by 14 by 12 and the
    // inside 8 by 8 by 9, since both end at the opening.
    double First, Second;
    bool IsOpen;
    double Volume;
  } cases[] = {
      {"closed box", MakeBox({0, 0, 0}, {10, 10, 10}), -1, 0, false, 1000 - 8 * 8 * 8},
      {"open box", MakeBox({0, 0, 0}, {10, 10, 10}), -1, 0, true, 1000 - 8 * 8 * 9},
      {"open box, both ways", MakeBox({0, 0, 0}, {10, 10, 10}), -1, 2, true, 14 * 14 * 12 - 8 * 8 * 9},
      {"cup", MakeCylinder({0, 0, 0}, 10, 20), -2, 0, true, M_PI * (100 * 20 - 64 * 18)},
  };
  for (const auto& [name, solid, first, second, isOpen, volume] : cases) {
    SCOPED_TRACE(name);
    ZorBody* const body = ZorCreateBodyFromShape(Factory, solid);
    const auto journal = MakeJournal();
    ZorTopData data(nullptr, journal);
    // The operator gets its journal through the data. Tests that pass nullptr here instead have no
    // journal and so leave the origins unchecked.
    ZorShellOperator hollow(body, &data, first, second);
    if (isOpen) hollow.AppendOpening(TopOf(body));
    ASSERT_EQ(hollow.Run(), 1);
    EXPECT_NEAR(ZorBodyFigures(*hollow.GetResult()).Volume, volume, 1e-5 * volume);
    ExpectOrigins(journal, body, hollow.GetResult());
  }
}

// The wall round a void grows together with the floor, or stands free in the cavity. Where both only touch it may be refused, or
// gets round edges and lies farther by less than the resolution.
TEST_F(Hollow, VoidsGetAWallOfTheirOwn) {
  // The void grown by the wall reaches down to height - 4, and the floor's inner side lies at 4.
  // So at 7 both overlap by 1, at 8 they just touch, and at 9 a gap of 1 sets the void's wall
  // free.
  for (const double height : {7., 8., 9.}) {
    SCOPED_TRACE(height);
    ZorBody* const body =
        ZorCreateBodyFromShape(Factory, Cut(MakeBox({0, 0, 0}, {40, 40, 20}), MakeBox({15, 15, height}, {25, 25, height + 5})));
    ZorShellOperator hollow(body, nullptr, -4, 0);
    hollow.AppendOpening(TopOf(body));
    // Only the touching case may be refused. At other heights an error fails the expectation, and
    // the loop still goes on to the next one, as there is no result to measure.
    if (const std::string error = ErrorOf([&] { hollow.Run(); }); !error.empty()) {
      EXPECT_EQ(height, 8) << error;
      continue;
    }
    // A wall that is free in the cavity forms a volume of its own beside the outer one, hence 2
    // from height 9 on.
    EXPECT_EQ(hollow.GetResult()->GetCells<ZorVolume>().Size(), height < 9 ? 1 : 2);
    const bool isRound = height == 8;
    // The mitred wall is a box of 18 by 18, cut off at the floor's inner side: for height 7 it
    // runs from 4 to 16. The round one is the void widened by a ball of radius 4: its volume, its
    // surface of 400 times 4, quarter cylinders along edges of 100 in sum, and one whole ball from
    // the eight corners. Both still hold the void of 500, which is taken off below.
    const double mitred = 18 * 18 * (height + 9 - std::max(4., height - 4)),  // within the cavity
        round = 500 + 400 * 4 + M_PI * 16 * 25 + M_PI * 64 * 4 / 3;
    EXPECT_NEAR(ZorBodyFigures(*hollow.GetResult()).Volume, 32000 - 32 * 32 * 16 + (isRound ? round : mitred) - 500,
                isRound ? 5 : 0.01);
  }
}

// Two cubes side by side make a block with ten faces, of which six go on from each other.
TEST_F(Hollow, FacesInOnePlaneAreJoinedOnDemand) {
  // Fusing leaves the seam between the cubes, so each long side stands as two faces and the block
  // has ten. Outside and inside together that makes 20; joined, both boxes have six faces, thus
  // 12. The volume is the same either way. Both levels run on the same body, with a new operator
  // and journal each.
  ZorBody* const body =
      ZorCreateBodyFromShape(Factory, Fuse(MakeBox({0, 0, 0}, {20, 20, 20}), MakeBox({20, 0, 0}, {40, 20, 20})));
  for (const short level : {0, 1}) {
    const auto journal = MakeJournal();
    ZorTopData data(nullptr, journal);
    ZorShellOperator hollow(body, &data, -2, 0);
    hollow.SetSimplificationLevel(level);
    ASSERT_EQ(hollow.Run(), 1);
    EXPECT_EQ(hollow.GetResult()->GetCells<ZorFace>().Size(), level > 0 ? 12 : 20);
    EXPECT_NEAR(ZorBodyFigures(*hollow.GetResult()).Volume, 16000 - 36 * 16 * 16, 0.01);
    ExpectOrigins(journal, body, hollow.GetResult());
  }
}

// Closed hollows round which details lie that are smaller than the wall: none of their faces is left on the inside, or some grow
// into each other there.
TEST_F(Hollow, WhatIsThinnerThanTheWallVanishesTogether) {
  const TopoDS_Shape plate = MakeBox({0, 0, 0}, {60, 40, 10});
  // Grown by the wall of 2, the pockets span x from 18 to 26 and from 23 to 31, which together is
  // 13, and 8 in y. Under them the ceiling of the cavity lies 0.5 lower, so 13 * 8 * 0.5 = 52 is
  // missing from it.
  const TopoDS_Shape pockets =
      Cut(Cut(plate, MakeBox({20, 18, 9.5}, {24, 22, 11})), MakeBox({25, 18, 9.5}, {29, 22, 11}));  // 1 apart
  // Ribs 2 and 1 wide have no room between two walls of 2, so they stay full and the cavity is
  // that of the bare plate.
  const TopoDS_Shape ribs = Fuse(Fuse(plate, MakeBox({10, 5, 10}, {12, 35, 14})), MakeBox({20, 5, 10}, {21, 35, 14}));
  // The cutter overshoots the plate by 1 above and below, so that no faces coincide in the cut.
  // The sides along y are 4 wide and stay full. The ends are 18 wide and keep a room of 57 by 14
  // by 16 each, and these two don't meet.
  const TopoDS_Shape frame = Cut(MakeBox({0, 0, 0}, {61, 100, 20}), MakeBox({4, 18, -1}, {57, 82, 21}));
  const struct {
    const char* Name;
    TopoDS_Shape Solid;
    double Cavity;
  } cases[] = {
      {"pockets side by side", pockets, 56 * 36 * 6 - (13 * 8) * 0.5},
      {"ribs", ribs, 56 * 36 * 6},
      {"a frame with sides of twice the wall", frame, 2. * 57 * 14 * 16},
  };
  for (const auto& [name, solid, cavity] : cases) {
    SCOPED_TRACE(name);
    ZorBody* const body = ZorCreateBodyFromShape(Factory, solid);
    const auto journal = MakeJournal();
    ZorTopData data(nullptr, journal);
    ZorShellOperator hollow(body, &data, -2, 0);
    ASSERT_EQ(hollow.Run(), 1);
    EXPECT_NEAR(ZorBodyFigures(*hollow.GetResult()).Volume, VolumeOf(solid) - cavity, 0.01);
    ExpectOrigins(journal, body, hollow.GetResult());
  }
}

// Between a boss and its plate. Both sides of the cavity in it come to lie on each other, and leave no line in the faces beside.
TEST_F(Hollow, AGussetOfTwiceTheWallStaysFullWithoutATrace) {
  constexpr double wall = 2, side = 60, height = 10, radius = 10, top = 30, foot = 15;
  const TopoDS_Shape plate =
      Fuse(MakeBox({-side / 2, -side / 2, 0}, {side / 2, side / 2, height}), MakeCylinder({0, 0, height}, radius, top - height));
  // The triangle starts at the axis of the boss, so its end is buried in the round wall and leaves
  // no gap there. It slopes by 45 degrees: from the plate at x = 25 it meets the boss at x = 10 at
  // a height of 25. The prism is 4 thick, exactly both walls.
  BRepBuilderAPI_MakePolygon outline(gp_Pnt(0, -wall, height), gp_Pnt(radius + foot, -wall, height),
                                     gp_Pnt(0, -wall, height + radius + foot), true);
  const TopoDS_Shape gusset = BRepPrimAPI_MakePrism(BRepBuilderAPI_MakeFace(outline.Wire()), gp_Vec(0, 2 * wall, 0));
  const TopoDS_Shape solid = Fuse(plate, gusset);
  ZorBody* const body = ZorCreateBodyFromShape(Factory, solid);
  const auto journal = MakeJournal();
  ZorTopData data(nullptr, journal);
  ZorShellOperator hollow(body, &data, -wall, 0);
  ASSERT_EQ(hollow.Run(), 1);
  ExpectOrigins(journal, body, hollow.GetResult());
  // The room in the boss begins at the ceiling of the plate's cavity, at 8, and ends at 28. Its
  // length is therefore the full 20 that the boss rises above the plate. The gusset adds nothing.
  const double cavity = std::pow(side - 2 * wall, 2) * (height - 2 * wall) + M_PI * std::pow(radius - wall, 2) * (top - height);
  EXPECT_NEAR(ZorBodyFigures(*hollow.GetResult()).Volume, VolumeOf(solid) - cavity, 0.01);
  TopTools_IndexedDataMapOfShapeListOfShape faces;
  TopExp::MapShapesAndAncestors(ZorGetShapeOfBody(hollow.GetResult()), TopAbs_EDGE, TopAbs_FACE, faces);
  // On a closed border an edge has two entries: its two faces, or the same face twice where a
  // cylinder closes on itself. Another count would show a loose border or more than two sheets
  // that meet in one edge.
  for (int edge = 1; edge <= faces.Extent(); edge++) EXPECT_EQ(faces(edge).Extent(), 2);
}

TEST_F(Hollow, AnOpeningOfAnotherBodyIsRefused) {
  // Both boxes are equal in place and size, so only the identity of the face tells them apart.
  // AppendOpening stands outside ErrorOf: it accepts the foreign face, and the refusal has to come
  // from Run.
  ZorBody *const body = ZorCreateBodyFromShape(Factory, MakeBox({0, 0, 0}, {10, 10, 10})), *const other = ZorCreateBodyFromShape(
                                                                                               Factory,
                                                                                               MakeBox({0, 0, 0}, {10, 10, 10}));
  ZorShellOperator hollow(body, nullptr, -1, 0);
  hollow.AppendOpening(TopOf(other));
  EXPECT_EQ(ErrorOf([&] { hollow.Run(); }), "TopOpInNotLyingOn");
}

// The floor alone is as thick as the wall: nothing would be taken away.
TEST_F(Hollow, APlateAsThickAsItsWallIsRefused) {
  // The floor's inner side would lie at 2, which is the very plane of the opening, so the cavity
  // has a height of 0.
  ZorBody* const plate = ZorCreateBodyFromShape(Factory, MakeBox({0, 0, 0}, {20, 20, 2}));
  ZorShellOperator hollow(plate, nullptr, -2, 0);
  hollow.AppendOpening(TopOf(plate));
  EXPECT_EQ(ErrorOf([&] { hollow.Run(); }), "TopOpInInvalidOperator");
}

// In its corner alone the plate is a little thicker than two walls: there is room for a grain.
TEST_F(Hollow, ACavityForAGrainIsRefused) {
  // The plate of 1.5 is thinner than two walls and has no room anywhere else. In the block of 2.2
  // the cavity would be a cube with sides of about 0.2.
  constexpr double wall = 1, block = 2 * wall + 0.2;
  const TopoDS_Shape plate = Fuse(MakeBox({0, 0, 0}, {40, 40, 1.5}), MakeBox({0, 0, 0}, {block, block, block}));
  ZorShellOperator hollow(ZorCreateBodyFromShape(Factory, plate), nullptr, -wall, 0);
  EXPECT_EQ(ErrorOf([&] { hollow.Run(); }), "TopOpInInvalidOperator");
}

// Round edges go on from the open face smoothly, where its wall steps; holes grow into each other within the wall.
TEST_F(Hollow, OpeningsMayHaveRoundEdgesAndHolesMayMeet) {
  const TopoDS_Shape box = MakeBox({0, 0, 0}, {40, 40, 20});
  BRepFilletAPI_MakeFillet round(box);
  for (const TopoDS_Edge& edge : EdgesOf(box, 20)) round.Add(3, edge);
  const TopoDS_Shape plate = MakeBox({0, 0, 0}, {60, 40, 20});
  const TopoDS_Shape drilled = Cut(Cut(plate, MakeCylinder({25, 20, -1}, 3, 30)), MakeCylinder({35, 20, -1}, 3, 30));  // 4 apart
  // The inner box has round edges of radius 1 up to its top, 2 below the open face. From there to the opening it keeps away from
  // the border of that: by sqrt(4 - h h) at a depth of h.
  const double cap = 36 * 36 * 16 - VolumeOfRoundTop(36, 1);
  // Sums the squares (34 - 2s)^2 over depths h from 0 to 2, with s = sqrt(4 - h h). The integral
  // of s is a quarter circle of radius 2, that is pi, and the integral of s squared is 8 - 8/3 =
  // 16/3. At h = 2 the square is 34 wide, as is the flat top of the inner box.
  const double opening = (34 * 34) * 2 - 4 * 34 * M_PI + 4 * 16 / 3.;
  // Two circles of radius 6, 10 apart, have this in common.
  const double half = std::acos(5. / 6), common = 2 * 36 * half - 10 * std::sqrt(36 - 25);
  // Of radius 5 and 9 apart.
  const double sidewards = 50 * std::acos(0.9) - 4.5 * std::sqrt(100 - 81);
  const auto makeBore = [](double iY) { return BRepPrimAPI_MakeCylinder(gp_Ax2({-1, iY, 9}, gp::DX()), 3, 50).Shape(); };
  // The bores run along x at height 9 and overshoot the block at both ends. Grown to radius 5 they
  // lie between 4 and 14, well within the cavity from 2 to 18, so along its whole length of 36
  // only their common part needs care.
  const TopoDS_Shape bored = Cut(Cut(round.Shape(), makeBore(15.5)), makeBore(24.5));
  const struct {
    const char* Name;
    TopoDS_Shape Solid;
    double Thickness, Cavity;
  } cases[] = {
      {"round edges", round.Shape(), 2, cap + opening},
      {"round edges above bores", bored, 2, cap + opening - (2 * M_PI * 25 - sidewards) * 36},
      {"holes", drilled, 3, (54 * 34 - (2 * M_PI * 36 - common)) * 17},
  };
  for (const auto& [name, solid, thickness, cavity] : cases) {
    SCOPED_TRACE(name);
    ZorBody* const body = ZorCreateBodyFromShape(Factory, solid);
    const auto journal = MakeJournal();
    ZorTopData data(nullptr, journal);
    ZorShellOperator hollow(body, &data, -thickness, 0);
    hollow.AppendOpening(TopOf(body));
    // With 0 the opening stays at the flat face alone. The round edges go on from it smoothly but
    // are expected to keep their wall, as the volumes above count it.
    hollow.SetOpeningFacesPropagation(0);
    ASSERT_EQ(hollow.Run(), 1);
    const double whole = ZorBodyFigures(*body).Volume;
    EXPECT_NEAR(ZorBodyFigures(*hollow.GetResult()).Volume, whole - cavity, 1e-4 * whole);
    ExpectOrigins(journal, body, hollow.GetResult());
  }
}

// One side of the opening is round, the other one bevelled, also by less than the wall is thick.
TEST_F(Hollow, TheWallKeepsItsThicknessUpToTheRim) {
  // Finds the edge at height 20 whose both ends lie at the given x. It must exist, for the
  // iterator is dereferenced at once. The x is compared with a tolerance, since the shape may
  // already carry the result of another edge operation.
  const auto edgeAt = [](const TopoDS_Shape& iSolid, double iX) {
    const std::vector<TopoDS_Edge> edges = EdgesOf(iSolid, 20);
    return *std::ranges::find_if(edges, [&](const TopoDS_Edge& iEdge) {
      return std::abs(BRep_Tool::Pnt(TopExp::FirstVertex(iEdge)).X() - iX) < 1e-6 &&
             std::abs(BRep_Tool::Pnt(TopExp::LastVertex(iEdge)).X() - iX) < 1e-6;
    });
  };
  const TopoDS_Shape box = MakeBox({0, 0, 0}, {40, 40, 20});
  for (const double size : {6., 1.2, 0.6}) {
    SCOPED_TRACE(size);
    BRepFilletAPI_MakeFillet round(box);
    round.Add(size, edgeAt(box, 0));
    const TopoDS_Shape rounded = round.Shape();
    // The edge for the bevel is looked up in the rounded solid and not in the box, because the
    // fillet builds a new shape and the bevel needs an edge of the shape that it works on.
    BRepFilletAPI_MakeChamfer bevel(rounded);
    bevel.Add(size, edgeAt(rounded, 40));
    ZorBody* const body = ZorCreateBodyFromShape(Factory, bevel.Shape());
    ZorShellOperator hollow(body, nullptr, -1, 0);
    hollow.AppendOpening(TopOf(body));
    hollow.SetOpeningFacesPropagation(0);
    ASSERT_EQ(hollow.Run(), 1);
    BRepClass3d_SolidClassifier inWall(ZorGetShapeOfBody(hollow.GetResult()));
    // Places are measured from the border of the opening, which lies at size on the round side and
    // at 40 - size on the bevelled one. They stand 0.01 below the opening, where a wall of 1 has
    // lost almost nothing of its width; 0.9 and 1.1 thus fall clearly on either side.
    for (const double fromBorder : {0.1, 0.5, 0.9, 1.1, 1.5})
      for (const double x : {size + fromBorder, 40 - size - fromBorder}) {
        inWall.Perform({x, 20, 19.99}, 1e-7);
        EXPECT_EQ(inWall.State(), fromBorder < 1 ? TopAbs_IN : TopAbs_OUT) << x;
      }
  }
}

TEST_F(Hollow, ThickerWallsStaySoBesideARoundRim) {
  const TopoDS_Shape box = MakeBox({0, 0, 0}, {40, 40, 20});
  BRepFilletAPI_MakeFillet round(box);
  // The sum of both x is 0 only for the edge at x = 0, since the solid has no negative
  // coordinates. The other three edges stay sharp.
  for (const TopoDS_Edge& edge : EdgesOf(box, 20))
    if (BRep_Tool::Pnt(TopExp::FirstVertex(edge)).X() + BRep_Tool::Pnt(TopExp::LastVertex(edge)).X() == 0) round.Add(6, edge);
  ZorBody* const body = ZorCreateBodyFromShape(Factory, round.Shape());
  ZorShellOperator hollow(body, nullptr, -1, 0);
  hollow.AppendOpening(TopOf(body));
  hollow.SetOpeningFacesPropagation(0);
  // The low x of a bounding box exceeds 39.9 only for the side at 40, whose own pair -3 and 0
  // replaces the -1 of the operator. Its wall must end at x = 37 just below the rim as well as at
  // half the height, hence the places 36.5 and 37.5 at both depths.
  for (ZorFace* face : body->GetCells<ZorFace>())
    if (face->GetBoundingBox().GetLow().X > 39.9) hollow.AppendSpecialOffset(face, -3, 0);
  ASSERT_EQ(hollow.Run(), 1);
  BRepClass3d_SolidClassifier inWall(ZorGetShapeOfBody(hollow.GetResult()));
  for (const double depth : {0.01, 10.})
    for (const double x : {36.5, 37.5}) {
      inWall.Perform({x, 20, 20 - depth}, 1e-7);
      EXPECT_EQ(inWall.State(), x > 37 ? TopAbs_IN : TopAbs_OUT) << x;
    }
}

// On the low half of a step the floor is as thick as the wall: the cavity lies within the high half alone.
TEST_F(Hollow, ACavityNeverComesBackInsideOut) {
  const TopoDS_Shape step = Fuse(MakeBox({0, 0, 0}, {40, 40, 4}), MakeBox({40, 0, 0}, {80, 40, 20}));
  for (const double wall : {4., 4.1}) {
    ZorBody* const body = ZorCreateBodyFromShape(Factory, step);
    ZorShellOperator hollow(body, nullptr, -wall, 0);
    // A value of 8 means the flat face at height 4, the top of the low half. With a wall of 4.1
    // the floor's inner side would lie above this opening, and a cavity there would have a height
    // of -0.1.
    for (ZorFace* const face : body->GetCells<ZorFace>())
      if (std::abs(High(face) - 8) < 0.01) hollow.AppendOpening(face);
    try {
      hollow.Run();
    } catch (ZorXHContext&) {
      continue;  // it may be refused
    }
    // Only the room in the high half counts: for a wall of 4 it is 32 by 32 by 12, or 12288 out of
    // 38400. A cavity turned inside out in the low half would shift this.
    EXPECT_NEAR(ZorBodyFigures(*hollow.GetResult()).Volume, 38400 - std::pow(40 - 2 * wall, 2) * (20 - 2 * wall), 1);
  }
}

// Faces that vanish within the wall, or grow through others, whatever they are: what is near the closed faces is wall, what is
// far from them isn't.
TEST_F(Hollow, TangledFacesLeaveTheWallWhereItBelongs) {
  for (const unsigned seed : {40001, 40007, 40013, 40025}) {
    SCOPED_TRACE(seed);
    const TopoDS_Shape solid = MakeRandomSolid(seed);
    ZorBody* const body = ZorCreateBodyFromShape(Factory, solid);
    const ZorMathBox box = body->GetBoundingBox();
    const ZorMathVector size = box.GetHigh() - box.GetLow();
    // The wall is tied to the size of the solid, 1 % of its diagonal, so the same limits suit
    // solids of different size.
    const double thickness = 0.01 * size.Norm();
    ZorListPtr<ZorFace> closed = body->GetCells<ZorFace>(), planes;
    for (ZorFace* face : closed)
      if (dynamic_cast<const ZorPlane*>(face->GetSurface())) planes.Append(face);
    // The largest plane becomes the opening, and the remaining faces form the closed ones. The
    // solid must have a plane, since the maximum is dereferenced at once.
    ZorFace* const open = *std::ranges::max_element(planes, {}, [](const ZorFace* iFace) { return iFace->GetArea(); });
    closed.Remove(open);
    const auto journal = MakeJournal();
    ZorTopData data(nullptr, journal);
    ZorShellOperator hollow(body, &data, -thickness, 0);
    hollow.AppendOpening(open);
    hollow.SetOpeningFacesPropagation(0);
    ASSERT_EQ(hollow.Run(), 1);
    ExpectOrigins(journal, body, hollow.GetResult());

    const TopoDS_Shape wall = ZorGetShapeOfBody(hollow.GetResult());
    BRepClass3d_SolidClassifier inSolid(solid), inWall(wall);
    // A skin of the closed faces alone. Distances are taken from it, because a place near the
    // opening has no wall unless a closed face is near as well.
    ZorBody* const border = ZorTopBuilder(Factory).CreateBody(closed);
    int near = 0, far = 0;
    for (int i = 0; i < 1000; i++) {
      // Fractional parts of the multiples of three rates spread the places over the box, the same
      // in each run. Number 1 lies at (0.755, 0.570, 0.439) of its size, number 2 at (0.510,
      // 0.140, 0.877).
      const auto part = [&](double iRate) { return std::fmod(i * iRate, 1); };
      const ZorMathPoint point =
          box.GetLow() + ZorMathVector(size.X * part(0.754878), size.Y * part(0.569840), size.Z * part(0.438579));
      const gp_Pnt place(point.X, point.Y, point.Z);
      inSolid.Perform(place, 1e-7);
      // Only places within the solid tell wall from cavity. Those outside or on its border would
      // be out of the wall for another reason.
      if (inSolid.State() != TopAbs_IN) continue;
      inWall.Perform(place, 1e-7);
      const double distance = ZorFindNearestOnBody(border, point).Distance;
      if (distance < 0.95 * thickness) {
        near++;
        EXPECT_EQ(inWall.State(), TopAbs_IN) << distance / thickness;
      } else if (distance > 2 * thickness) {
        far++;
        EXPECT_EQ(inWall.State(), TopAbs_OUT) << distance / thickness;
      }
    }
    // Without enough places of both kinds the loop would pass and have checked nothing.
    EXPECT_GT(near, 10);
    EXPECT_GT(far, 10);
  }
}

// Its own values may make the second offset of a face the inner one.
TEST_F(Hollow, EachFaceHasItsOwnInnerSide) {
  ZorBody* const body = ZorCreateBodyFromShape(Factory, MakeBox({0, 0, 0}, {10, 10, 10}));
  ZorShellOperator hollow(body, nullptr, -1, 0);
  // The pair is turned round here: for the top the first offset of 0 stays outside and the second
  // of -2 lies inside, while the other faces have their inner side first. The cavity runs from 1
  // to 8, hence the height of 7.
  hollow.AppendSpecialOffset(TopOf(body), 0, -2);
  ASSERT_EQ(hollow.Run(), 1);
  EXPECT_NEAR(ZorBodyFigures(*hollow.GetResult()).Volume, 1000 - 8 * 8 * 7, 1e-3);
}

TEST_F(Hollow, SolidsSideBySideAndVoidsAreHollowedEach) {
  const TopoDS_Shape box = MakeBox({0, 0, 0}, {20, 20, 20});
  TopoDS_Compound pair;
  BRep_Builder().MakeCompound(pair);
  BRep_Builder().Add(pair, box);
  BRep_Builder().Add(pair, MakeBox({30, 0, 0}, {40, 10, 10}));
  const double wall = 8000 - 18 * 18 * 18;
  const struct {
    const char* Name;
    TopoDS_Shape Solid;
    double Volume;
  } cases[] = {
      {"two solids", pair, wall + 1000 - 8 * 8 * 8},
      {"a void", Cut(box, MakeBox({8, 8, 8}, {12, 12, 12})), wall + 6 * 6 * 6 - 4 * 4 * 4},
  };
  for (const auto& [name, solid, volume] : cases) {
    SCOPED_TRACE(name);
    ZorShellOperator hollow(ZorCreateBodyFromShape(Factory, solid), nullptr, -1, 0);
    ASSERT_EQ(hollow.Run(), 1);
    EXPECT_EQ(hollow.GetResult()->GetNumberOfDomains(), 2);
    EXPECT_NEAR(ZorBodyFigures(*hollow.GetResult()).Volume, volume, 1e-3);
  }
}

TEST_F(Hollow, ASkinBecomesAVolume) {
  const ZorSurLimits limits({0, 0}, {10, 20});
  // A flat skin of 10 by 20 at height 0. Its offsets of -1 and 2 are measured from the plane, so
  // the volume is 3 thick and doesn't hold the skin as one of its faces.
  ZorBody* const skin = Run(ZorCreateTopSkin(Factory, nullptr, Factory->CreatePlane(LevelPlane({})), &limits));
  const auto journal = MakeJournal();
  ZorTopData data(nullptr, journal);
  const std::unique_ptr<ZorThickSurface> thick(ZorCreateThickSurface(&data, skin, -1, 2));
  ASSERT_EQ(thick->Run(), 1);
  EXPECT_NEAR(ZorBodyFigures(*thick->GetResult()).Volume, 10 * 20 * 3, 1e-3);
  ExpectOrigins(journal, skin, thick->GetResult());
  // The faces of each side say so.
  int faces[3] = {};
  // Walks the entries of the journal and looks at those that report a face. The number in the
  // associated info tells the side: 1 for the first offset, 2 for the second, and no info counts
  // as 0 for the faces between them.
  for (ZorQelJournal* entry = journal->Next(nullptr); entry; entry = journal->Next(entry)) {
    const ZorQelJournalItem* const item = entry->CastToReportItem();
    const auto* const cell = static_cast<ZorCell*>(item->GetConstructedObject());
    if (cell->GetDimension() != 2) continue;
    // The side indexes both arrays, so it has to be 0, 1 or 2.
    const int side = item->GetAssociatedInfo() ? item->GetAssociatedInfo()->GetNumber() : 0;
    faces[side]++;
    // High gives doubled heights: the side at -1 has -2 and the one at 2 has 4. For side 0 the
    // value is compared with itself, so the four border faces pass here and are only counted.
    const double heights[] = {High(cell), -2, 4};
    EXPECT_NEAR(High(cell), heights[side], 0.01);
  }
  EXPECT_EQ(faces[0], 4);
  EXPECT_EQ(faces[1], 1);
  EXPECT_EQ(faces[2], 1);
}

TEST_F(Hollow, AClosedSkinBecomesAVolumeWithACavity) {
  const TopoDS_Shape box = MakeBox({0, 0, 0}, {10, 10, 10});
  ZorBody* const skin = ZorCreateBodyFromShape(Factory, TopExp_Explorer(box, TopAbs_SHELL).Current());
  // Both orders name the same two offsets, so the same pair of volumes is expected whichever comes
  // first.
  for (const auto& [first, second] : {std::pair(-1., 2.), std::pair(2., -1.)}) {
    const auto journal = MakeJournal();
    ZorTopData data(nullptr, journal);
    const std::unique_ptr<ZorThickSurface> thick(ZorCreateThickSurface(&data, skin, first, second));
    ASSERT_EQ(thick->Run(), 1);
    // The skin's normals may look either way.
    const double volume = ZorBodyFigures(*thick->GetResult()).Volume;
    // With normals that look outwards, 2 gives a cube of 14 and -1 one of 8 inside it, thus 2232.
    // The other way round the cubes are 12 and 6, thus 1512. Either one will do.
    const double outwards = 14 * 14 * 14 - 8 * 8 * 8, inwards = 12 * 12 * 12 - 6 * 6 * 6;
    EXPECT_LT(std::min(std::abs(volume - outwards), std::abs(volume - inwards)), 1e-3);
    ExpectOrigins(journal, skin, thick->GetResult());
  }
}

// An open skin stands beside two closed ones.
TEST_F(Hollow, OpenAndClosedSkinsBecomeVolumesTogether) {
  const ZorSurLimits limits({0, 0}, {10, 20});
  ZorBody* const skin = Run(ZorCreateTopSkin(Factory, nullptr, Factory->CreatePlane(LevelPlane({50, 0, 0})), &limits));
  // The shells are added to the open skin as further domains. Grown by 1 they end at 11 and begin
  // at 19, and the plane stands at 50, so the volumes don't touch and three domains remain. Equal
  // offsets to both sides make the volumes independent of the way the normals look.
  for (const double place : {0., 20.})
    skin->AddDomain(
        ZorCreateBodyFromShape(Factory, TopExp_Explorer(MakeBox({place, 0, 0}, {place + 10, 10, 10}), TopAbs_SHELL).Current())
            ->GetDomain(1));
  const auto journal = MakeJournal();
  ZorTopData data(nullptr, journal);
  const std::unique_ptr<ZorThickSurface> thick(ZorCreateThickSurface(&data, skin, -1, 1));
  ASSERT_EQ(thick->Run(), 1);
  EXPECT_EQ(thick->GetResult()->GetNumberOfDomains(), 3);
  EXPECT_NEAR(ZorBodyFigures(*thick->GetResult()).Volume, 10 * 20 * 2 + 2 * (12 * 12 * 12 - 8 * 8 * 8), 1e-3);
  ExpectOrigins(journal, skin, thick->GetResult());
}

TEST_F(Hollow, ASkinWithoutThicknessIsRefused) {
  const ZorSurLimits limits({0, 0}, {10, 20});
  ZorBody* const skin = Run(ZorCreateTopSkin(Factory, nullptr, Factory->CreatePlane(LevelPlane({})), &limits));
  // Neither offset is 0, yet both are the same: the thickness is their difference, and that is
  // what must not vanish.
  const std::unique_ptr<ZorThickSurface> thick(ZorCreateThickSurface(nullptr, skin, 1, 1));
  EXPECT_EQ(ErrorOf([&] { thick->Run(); }), "TopOpInTooSmallLength");
}

// Five faces of a box, which stay on one side.
TEST_F(Hollow, ASkinMayBeASideOfItsVolume) {
  ZorBody* const box = ZorCreateBodyFromShape(Factory, MakeBox({0, 0, 0}, {10, 10, 10}));
  ZorListPtr<ZorCell> faces;
  std::vector<short> orientations;
  for (ZorFace* face : box->GetCells<ZorFace>())
    if (face != TopOf(box)) {
      faces.Append(face);
      // The sense that the face has in the box goes into the skin at the same position as the face
      // itself. Both lists must run in step, or single faces would look the other way and be
      // thickened to the wrong side.
      orientations.push_back(box->GetTable().SensesOf(box->GetTable().IndexOf(face)).front());
    }
  ZorBody* const skin = ZorTopBuilder(Factory).CreateBody(faces, orientations.data());
  for (const double thickness : {1., -1.}) {
    const std::unique_ptr<ZorThickSurface> thick(ZorCreateThickSurface(nullptr, skin, 0, thickness));
    ASSERT_EQ(thick->Run(), 1);
    const double volume = ZorBodyFigures(*thick->GetResult()).Volume;
    // The open top isn't moved, so the height changes by one thickness and the width by two: 12 by
    // 12 by 11 around the box, or 8 by 8 by 9 within it.
    const double outwards = 12 * 12 * 11 - 1000, inwards = 1000 - 8 * 8 * 9;
    EXPECT_LT(std::min(std::abs(volume - outwards), std::abs(volume - inwards)), 1e-3);
  }
}

// What lies within the wall below a square pocket, deeper than it does beside that.
static double MeasureWallBelow(double iSide, double iDepth, double iWall) {
  double volume = 0;
  constexpr int layers = 1000;
  for (int i = 0; i < layers; i++) {
    const double down = iWall - iDepth + iDepth * (i + 0.5) / layers, grown = std::sqrt(iWall * iWall - down * down);
    volume += (iSide * iSide + 4 * iSide * grown + M_PI * grown * grown) * iDepth / layers;
  }
  return volume;
}

// Below a shallow pocket the cavity would lose skin to faces that run on until they meet: a ball rolls there.
TEST_F(Hollow, ShallowPocketsTakeNoSkinFromTheFacesBeside) {
  constexpr double wall = 2, depth = 0.5, side = 10, radius = 15, height = 12;
  const TopoDS_Shape pocket = MakeBox({-side / 2, -side / 2, height - depth}, {side / 2, side / 2, height + 1});
  ZorBody* const body = ZorCreateBodyFromShape(Factory, Cut(MakeCylinder({0, 0, 0}, radius, height), pocket));
  ZorShellOperator hollow(body, nullptr, -wall, 0);
  ASSERT_EQ(hollow.Run(), 1);
  // The cavity without the pocket is a cylinder of radius 13 and height 8. The pocket's floor lies
  // at 11.5, so its wall hangs into that by at most 0.5.
  const double whole = M_PI * radius * radius * height - side * side * depth,
               cavity = M_PI * std::pow(radius - wall, 2) * (height - 2 * wall) - MeasureWallBelow(side, depth, wall);
  EXPECT_NEAR(ZorBodyFigures(*hollow.GetResult()).Volume, whole - cavity, 0.1);
}

// Where a step ends at the sides, the corner of the cavity would take skin from them, too.
TEST_F(Hollow, StepsTakeNoSkinFromTheSidesAtTheirEnds) {
  constexpr double wall = 2, width = 40, height = 15, stepWidth = 10, stepHeight = 5, side = 12, depth = 0.5, radius = 3;
  TopoDS_Shape solid = MakeBox({0, 0, 0}, {width, width, height});
  // The cutters overshoot the block, so that they go through its faces and don't end in them.
  solid = Cut(solid, MakeBox({width - stepWidth, -1, height - stepHeight}, {width + 1, width + 1, height + 1}));
  solid = Cut(solid, MakeBox({8, 6, -1}, {8 + side, 6 + side, depth}));
  solid = Cut(solid, MakeCylinder({12, 30, -1}, radius, height + 2));
  ZorBody* const body = ZorCreateBodyFromShape(Factory, solid);
  ZorShellOperator hollow(body, nullptr, -wall, 0);
  ASSERT_EQ(hollow.Run(), 1);
  // The edge in the step lies inside the angle of its two faces, and the cavity goes round it at a
  // distance of 2. A mitred wall would reach 2.83 from it; the difference, (1 - pi/4) * 4 = 0.86
  // of the section, belongs to the cavity. Apart from that, the step moves into the cavity with
  // its own size of 10 by 5. The grown hole and pocket lie apart from each other and from the
  // step, so each is taken off whole.
  const double corner = (1 - M_PI / 4) * wall * wall,  // that the wall round the step lacks
      section = (width - 2 * wall) * (height - 2 * wall) - stepWidth * stepHeight + corner,
               cavity = section * (width - 2 * wall) - M_PI * std::pow(radius + wall, 2) * (height - 2 * wall) -
                        MeasureWallBelow(side, depth, wall);
  EXPECT_NEAR(ZorBodyFigures(*hollow.GetResult()).Volume, ZorBodyFigures(*body).Volume - cavity, 0.1);
}

// The ridge of a flat groove is hardly farther from the floor than both walls are thick: a corner below it would reach the floor.
TEST_F(Hollow, GroovesTakeNoSkinFromTheFloorThatTheyAllButReach) {
  // The ridge lies at 4.04, so a room of 0.04 remains above the floor's inner side at 2. Were the
  // slopes' inner sides to run on to a corner, this would lie 2 * sqrt(1 + 1 / 1.8^2) = 2.29 below
  // the ridge, at 1.75, and so within the floor's wall.
  constexpr double wall = 2, room = 0.04, width = 40, height = 15, apex = 2 * wall + room, depth = height + 1 - apex,
                   side = depth * 1.8;
  const TopoDS_Wire section = BRepBuilderAPI_MakePolygon(gp_Pnt(20, -1, apex), gp_Pnt(20 + side, -1, apex + depth),
                                                         gp_Pnt(20 - side, -1, apex + depth), true);
  const TopoDS_Shape groove = BRepPrimAPI_MakePrism(BRepBuilderAPI_MakeFace(section).Face(), gp_Vec(0, width + 2, 0)).Shape();
  ZorBody* const body = ZorCreateBodyFromShape(
      Factory, Cut(Cut(MakeBox({0, 0, 0}, {width, width, height}), groove), MakeCylinder({6, 20, -1}, 2, 30)));
  ZorShellOperator hollow(body, nullptr, -wall, 0);
  ASSERT_EQ(hollow.Run(), 1);
  BRepClass3d_SolidClassifier inWall(ZorGetShapeOfBody(hollow.GetResult()));
  // The middle of the narrow room, at 2.02 right below the ridge, has to be free.
  inWall.Perform({20, 20, wall + room / 2}, 1e-7);
  EXPECT_EQ(inWall.State(), TopAbs_OUT);
}

// What stands on an opening is hollow down to it, also where its sides lean, and leaning walls end there.
TEST_F(Hollow, LeaningSidesEndAtAnOpening) {
  constexpr double wall = 1, width = 30, height = 8, side = 10, lean = 1. / 3, bossHeight = 6;
  constexpr double radius = 2, middle = 26.5;  // of a hole whose wall goes over into that of the plate
  const auto makePrism = [](const std::vector<gp_Pnt>& iCorners, double iLength) -> TopoDS_Shape {
    BRepBuilderAPI_MakePolygon section;
    for (const gp_Pnt& corner : iCorners) section.Add(corner);
    section.Close();
    return BRepPrimAPI_MakePrism(BRepBuilderAPI_MakeFace(section.Wire(), true).Face(), gp_Vec(0, iLength, 0));
  };
  const double over = lean * bossHeight, top = height + bossHeight;
  const TopoDS_Shape boss = makePrism({{10, 10, height}, {20, 10, height}, {20 - over, 10, top}, {10 + over, 10, top}}, side);
  const TopoDS_Shape plate = makePrism({{0, 0, 0}, {width, 0, 0}, {width, 0, height}, {lean * height, 0, height}}, width);
  ZorBody* const body =
      ZorCreateBodyFromShape(Factory, Fuse(Cut(plate, MakeCylinder({middle, 15, -1}, radius, height + 2)), boss));
  ZorShellOperator hollow(body, nullptr, -wall, 0);
  // Here the face goes in as a list of one, the other form that AppendOpening takes. The limit
  // tells the plane at 8 from the sides of the plate, with 8, and those of the boss, with 22.
  for (ZorFace* const face : body->GetCells<ZorFace>())
    if (std::abs(High(face) - 2 * height) < 1e-6) hollow.AppendOpening(ZorListPtr<ZorFace>(face));
  ASSERT_EQ(hollow.Run(), 1);
  // A leaning wall measured level is wider by sqrt(1 + lean^2), here 1.054. The hole grows to
  // radius 3 but lies only 2.5 from the inner side of the plate's wall, so just the part of the
  // circle on the cavity's side, 27.1 of 28.3, is taken off. The room of the plate goes up to the
  // opening at 8, that of the boss from there to 13, both with their width at half height.
  const double across = wall * std::sqrt(1 + lean * lean), high = bossHeight - wall, grown = radius + wall,
               off = width - wall - middle,
               round = grown * grown * (M_PI - std::acos(off / grown)) + off * std::sqrt(grown * grown - off * off),
               area = (width - wall - across - lean * (height + wall) / 2) * (width - 2 * wall) - round,
               cavity = area * (height - wall) + (side - 2 * across - lean * high) * high * (side - 2 * wall);
  EXPECT_NEAR(ZorBodyFigures(*hollow.GetResult()).Volume, ZorBodyFigures(*body).Volume - cavity, 0.01);
}

// A bore breaks out of the foot of a leaning boss. Under the boss the plane of the opening goes on to the bore's wall.
TEST_F(Hollow, ABoredBossMayStandOnAnOpening) {
  constexpr double wall = 1, width = 40, height = 10, side = 20, lean = 0.5, radius = 4, grown = radius + wall;
  constexpr int steps = 1000;
  // These axes turn the wedge upright: its y points up and its z towards smaller y. It stands on x
  // from 10 to 30 and ends at 25 on top, so only the side at 30 leans, right over the axis of the
  // bore.
  const gp_Ax2 upright({10, 30, height}, {0, -1, 0}, {1, 0, 0});
  const TopoDS_Shape boss = BRepPrimAPI_MakeWedge(upright, side, height, side, 0, 0, side - lean * height, side).Shape(),
                     solid = Fuse(MakeBox({0, 0, 0}, {width, width, height}), boss);
  ZorBody* const body = ZorCreateBodyFromShape(Factory, Cut(solid, MakeCylinder({30, 20, -1}, radius, 2 * height + 2)));
  ZorShellOperator hollow(body, nullptr, -wall, 0);
  for (ZorFace* const face : body->GetCells<ZorFace>())
    if (High(face) == 2 * height && face->GetBoundingBox().GetLow().Z > 0) hollow.AppendOpening(face);
  ASSERT_EQ(hollow.Run(), 1);
  double cavity = (height - wall) * (std::pow(width - 2 * wall, 2) - M_PI * grown * grown);
  for (int step = 0; step < steps; step++) {  // slices of the boss
    // The way from the bore's axis to the inner side of the leaning wall grows with the height,
    // from 1.12 to 5.62. Until it reaches 5, the bore's wall cuts a segment of a circle out of the
    // slice; from there on it stays clear of the boss.
    const double off = wall * std::sqrt(1 + lean * lean) + lean * (step + 0.5) / steps * (height - wall),
                 segment = off < grown ? grown * grown * std::acos(off / grown) - off * std::sqrt(grown * grown - off * off) : 0;
    cavity += ((side - wall - off) * (side - 2 * wall) - segment) * (height - wall) / steps;
  }
  EXPECT_NEAR(ZorBodyFigures(*hollow.GetResult()).Volume, ZorBodyFigures(*body).Volume - cavity, 0.01);
}

// Below the rest of the plane that holds the opening, two bores run into each other on their way.
TEST_F(Hollow, APlaneMayBeOpenInPart) {
  constexpr double radius = 2, apart = 5.5, depth = 5, grown = radius + 1;
  TopoDS_Shape block = MakeBox({25, 0, 0}, {40, 20, 20});
  for (const double y : {10 - apart / 2, 10 + apart / 2})
    block = Cut(block, BRepPrimAPI_MakeCylinder(gp_Ax2({32, y, 0}, {0, 0, 1}), radius, depth).Shape());
  const TopoDS_Shape step = Fuse(MakeBox({0, 0, 0}, {25, 20, 20}), MakeBox({0, 0, 20}, {10, 20, 30}));
  ZorBody* const body = ZorCreateBodyFromShape(Factory, Fuse(step, block));
  ZorShellOperator hollow(body, nullptr, -1, 0);
  for (ZorFace* face : body->GetCells<ZorFace>())
    if (High(face) == 40 && face->GetBoundingBox().GetHigh().X < 26) hollow.AppendOpening(face);
  hollow.SetOpeningFacesPropagation(0);
  ASSERT_EQ(hollow.Run(), 1);
  const double common =
                   2 * grown * grown * std::acos(apart / 2 / grown) - apart / 2 * std::sqrt(4 * grown * grown - apart * apart),
               bores = (2 * M_PI * grown * grown - common) * depth, cavity = 38 * 18 * 18 + 8 * 18 * 10 + 16 * 18 - bores;
  EXPECT_NEAR(ZorBodyFigures(*hollow.GetResult()).Volume, ZorBodyFigures(*body).Volume - cavity, 0.5);
}

// Below, free-form faces of a pocket meet at ridges so sharp that they don't run on until they meet.
TEST_F(Hollow, TheRimBesideARoundEdgeIsRoundWhateverLiesBelow) {
  constexpr double width = 40, height = 20, radius = 3, wall = 1;
  const TopoDS_Shape box = MakeBox({0, 0, 0}, {width, width, height});
  BRepFilletAPI_MakeFillet round(box);
  for (const TopoDS_Edge& edge : EdgesOf(box, height))
    if (BRep_Tool::Pnt(TopExp::FirstVertex(edge)).X() + BRep_Tool::Pnt(TopExp::LastVertex(edge)).X() == 0)
      round.Add(radius, edge);
  BRepBuilderAPI_MakeWire lens;
  for (const double side : {1., -1.}) {
    TColgp_Array1OfPnt poles(1, 4);
    const double ys[] = {0, 1.2, 2.6, 0};
    for (int i = 0; i < 4; i++) {
      // The second curve runs backwards over the same places, from x = 27 to 12, so that it begins
      // where the first one ends and the wire closes in two points.
      const int place = side > 0 ? i : 3 - i;
      poles(i + 1) = gp_Pnt(12 + 5 * place, 20 + side * ys[place], -1);
    }
    lens.Add(BRepBuilderAPI_MakeEdge(new Geom_BezierCurve(poles)).Edge());
  }
  const TopoDS_Shape pocket = BRepPrimAPI_MakePrism(BRepBuilderAPI_MakeFace(lens.Wire(), true).Face(), gp_Vec(0, 0, 9)).Shape();
  ZorBody* const body = ZorCreateBodyFromShape(Factory, Cut(round.Shape(), pocket));
  ZorShellOperator hollow(body, nullptr, -wall, 0);
  hollow.AppendOpening(TopOf(body));
  hollow.SetOpeningFacesPropagation(0);
  ASSERT_EQ(hollow.Run(), 1);
  BRepClass3d_SolidClassifier inWall(ZorGetShapeOfBody(hollow.GetResult()));
  for (const double angle : {0.1, 0.8, 1.4})
    for (const double far : {0.95, 1.05}) {
      // The places lie on circles round the border of the opening, in the section at y = 20. The
      // nearest closed place there is that border itself, so the wall must be a round rim: full at
      // 0.95 and empty at 1.05, from almost level to almost straight down.
      inWall.Perform({radius + far * std::cos(angle), 20, height - far * std::sin(angle)}, 1e-7);
      EXPECT_EQ(inWall.State(), far < wall ? TopAbs_IN : TopAbs_OUT) << angle;
    }
}

// Beside a round edge the wall steps, and on the opening stands a boss with a pointed notch. Below, a rib covers a groove beside
// its own window: what is left between both is narrower than the corners there.
TEST_F(Hollow, NotchesBesideAnOpeningGetAWallWhateverLiesBelow) {
  constexpr double width = 40, height = 20, wall = 1, depth = 4;
  const auto makePrism = [](const std::vector<gp_Pnt>& iCorners, const gp_Vec& iWay) -> TopoDS_Shape {
    BRepBuilderAPI_MakePolygon section;
    for (const gp_Pnt& corner : iCorners) section.Add(corner);
    section.Close();
    return BRepPrimAPI_MakePrism(BRepBuilderAPI_MakeFace(section.Wire(), true).Face(), iWay);
  };
  const TopoDS_Shape box = MakeBox({0, 0, 0}, {width, width, height});
  BRepFilletAPI_MakeFillet round(box);
  for (const TopoDS_Edge& edge : EdgesOf(box, height))
    if (BRep_Tool::Pnt(TopExp::FirstVertex(edge)).X() + BRep_Tool::Pnt(TopExp::LastVertex(edge)).X() == 0) round.Add(3, edge);
  const TopoDS_Shape groove = makePrism({{-1, 15 - depth, 0}, {-1, 15 + depth, 0}, {-1, 15, depth}}, {width + 2, 0, 0});
  // The window leaves 2.4 of the rib beside the groove, which is 0.4 more than two walls.
  const TopoDS_Shape rib = Cut(MakeBox({10, 5, -15}, {15, 35, 0}), MakeBox({9, 15 + depth + 2.4, -5}, {16, 30, 0}));
  const TopoDS_Shape notch = makePrism({{30, 30, height}, {36, 42, height}, {24, 42, height}}, {0, 0, 9});
  const TopoDS_Shape boss = Cut(MakeBox({24, 25, height}, {36, 36, height + 5}), notch);
  ZorBody* const body = ZorCreateBodyFromShape(Factory, Fuse(Fuse(Cut(round.Shape(), groove), rib), boss));
  ZorShellOperator hollow(body, nullptr, -wall, 0);
  for (ZorFace* const face : body->GetCells<ZorFace>())
    if (std::abs(High(face) - 2 * height) < 1e-6) hollow.AppendOpening(face);
  hollow.SetOpeningFacesPropagation(0);
  ASSERT_EQ(ErrorOf([&] { hollow.Run(); }), "");
  BRepClass3d_SolidClassifier inWall(ZorGetShapeOfBody(hollow.GetResult()));
  for (const double fromSide : {0.1, 0.9, 1.1, 2.})
    for (const gp_Pnt& place :
         {gp_Pnt(24 + fromSide, 27, height + 2), gp_Pnt(31.5 + fromSide * std::sqrt(1.25), 33, height + 2)}) {
      inWall.Perform(place, 1e-7);
      EXPECT_EQ(inWall.State(), fromSide < wall ? TopAbs_IN : TopAbs_OUT) << place.X() << ", " << fromSide;
    }
}

// Where the wall steps beside a round edge, since a boss on the opening keeps this from being raised, leaning walls go on to it.
// Round the sunk head of a hole that one meets the side wall only just below the opening.
TEST_F(Hollow, WallsBelowABevelStayAsThickBesideAStep) {
  constexpr double width = 40, height = 20, size = 3, wall = 1;
  constexpr double head = 3.5, sunk = 1.5, beside = 5.5;  // its radius, depth and way to the side
  const TopoDS_Shape box = MakeBox({0, 0, 0}, {width, width, height});
  const auto edgeAt = [&](const TopoDS_Shape& iSolid, double iX) {
    const std::vector<TopoDS_Edge> edges = EdgesOf(iSolid, height);
    return *std::ranges::find_if(edges, [&](const TopoDS_Edge& iEdge) {
      return std::abs(BRep_Tool::Pnt(TopExp::FirstVertex(iEdge)).X() - iX) < 1e-6 &&
             std::abs(BRep_Tool::Pnt(TopExp::LastVertex(iEdge)).X() - iX) < 1e-6;
    });
  };
  BRepFilletAPI_MakeFillet round(box);
  round.Add(size, edgeAt(box, 0));
  const TopoDS_Shape rounded = round.Shape();
  BRepFilletAPI_MakeChamfer bevel(rounded);
  bevel.Add(size, edgeAt(rounded, width));
  const TopoDS_Shape hole =
      Fuse(MakeCylinder({width / 2, beside, -1}, head - sunk, height),
           BRepPrimAPI_MakeCone(gp_Ax2({width / 2, beside, height - sunk}, gp::DZ()), head - sunk, head, sunk));
  // The boss starts 1 below the opening, so that the solids overlap and don't only touch before
  // the hole is cut.
  ZorBody* const body =
      ZorCreateBodyFromShape(Factory, Cut(Fuse(bevel.Shape(), MakeBox({15, 15, height - 1}, {25, 25, height + 5})), hole));
  ZorShellOperator hollow(body, nullptr, -wall, 0);
  for (ZorFace* const face : body->GetCells<ZorFace>())
    if (std::abs(High(face) - 2 * height) < 1e-6) hollow.AppendOpening(face);
  hollow.SetOpeningFacesPropagation(0);
  ASSERT_EQ(hollow.Run(), 1);
  BRepClass3d_SolidClassifier inWall(ZorGetShapeOfBody(hollow.GetResult()));
  for (const double depth : {0.01, 0.3})
    for (const double inside : {0.1, 0.5, 0.9, 1.1, 1.5}) {
      // Both surfaces lean by 45 degrees, so at a depth below the opening they lie that much
      // farther out, and a way across the wall is sqrt(2) times as long along x. Near the opening
      // the wall follows the prolonged plane of the bevel: at 0.9 and a depth of 0.01 the nearest
      // place of the bevel itself is 1.26 away, yet this must be wall.
      for (const gp_Pnt& place : {gp_Pnt(width - size + depth - M_SQRT2 * inside, 10, height - depth),
                                  gp_Pnt(width / 2 + head - depth + M_SQRT2 * inside, beside, height - depth)}) {
        inWall.Perform(place, 1e-7);
        EXPECT_EQ(inWall.State(), inside < wall ? TopAbs_IN : TopAbs_OUT) << place.X() << ", " << depth << ", " << inside;
      }
    }
}

// Below a round foot, a step ends at its smooth edge: the corner there misses one of its faces by a little. Cuts of free-form
// faces beside edges that are wider than that take minutes.
TEST_F(Hollow, EdgesAreAsWideAsWhatTheyMiss) {
  constexpr double radius = 16, foot = 1.2;
  const TopoDS_Shape disc = MakeCylinder({0, 0, 0}, radius, 10);
  BRepFilletAPI_MakeFillet round(disc);
  for (const TopoDS_Edge& edge : EdgesOf(disc, 0)) round.Add(foot, edge);
  const TopoDS_Shape step = Cut(MakeCylinder({0, 0, -0.4}, radius - foot, 1), MakeBox({2, 2, -1}, {20, 20, 0}));
  ZorBody* const body = ZorCreateBodyFromShape(Factory, Fuse(round.Shape(), step));
  ZorShellOperator hollow(body, nullptr, -0.1, 0);
  ASSERT_EQ(hollow.Run(), 1);
  double widest = 0;
  TopTools_IndexedDataMapOfShapeListOfShape faces;
  TopExp::MapShapesAndAncestors(ZorGetShapeOfBody(hollow.GetResult()), TopAbs_EDGE, TopAbs_FACE, faces);
  for (int i = 1; i <= faces.Extent(); i++) {
    const TopoDS_Edge& edge = TopoDS::Edge(faces.FindKey(i));
    // Degenerated edges have no curve in space to measure. Those with a tolerance below 1e-3 are
    // narrow enough and need no reason for it.
    if (BRep_Tool::Degenerated(edge) || BRep_Tool::Tolerance(edge) < 1e-3) continue;
    double gap = 0;
    const BRepAdaptor_Curve curve(edge);
    for (const TopoDS_Shape& face : faces(i)) {
      const BRepAdaptor_Curve2d trace(edge, TopoDS::Face(face));
      // Compares the curve in space with its trace on the face at the same parameters, at 101
      // places. The largest distance on either face is what the edge really misses, and its
      // tolerance may exceed that by at most a fifth.
      for (int k = 0; k <= 100; k++) {
        const double place = curve.FirstParameter() + k * (curve.LastParameter() - curve.FirstParameter()) / 100;
        const gp_Pnt2d onFace = trace.Value(place);
        gap = std::max(gap, BRepAdaptor_Surface(TopoDS::Face(face)).Value(onFace.X(), onFace.Y()).Distance(curve.Value(place)));
      }
    }
    widest = std::max(widest, gap);
    EXPECT_LT(BRep_Tool::Tolerance(edge), 1.2 * gap);
  }
  // If no edge were wide, the loop would have skipped them and proved nothing; this makes sure
  // that the corner in question still occurs.
  EXPECT_GT(widest, 1e-3);
}

// Walls of slanting pockets meet where they can't run on to a corner. The cavity is all that lies deeper than the wall, which is
// counted here place by place.
TEST_F(Hollow, BetweenSlantingPocketsTheCavityHasRoundRidges) {
  struct Pocket {
    gp_Pnt Low, High, Pivot;
    double Lean, Turn;  // degrees, about x and then z
  };
  const struct {
    Pocket Pockets[2];
    gp_Pnt Hole;
    double Radius;
  } cases[] = {
      {{{{26.5, 9.5, 11.5}, {35, 18.5, 40}, {30, 14, 20}, 0, 180}, {{15, 10, 13}, {24, 23, 40}, {19.5, 16.5, 20}, 20, 150}},
       {17, 28.5, 10},
       2},
      {{{{13.5, 9.5, 8.5}, {22, 20, 40}, {15.5, 12, 20}, 30, 90}, {{10, 21, 13.5}, {25.5, 31.5, 40}, {18, 27, 20}, -35, 60}},
       {20.5, 25.5, 12.5},
       6},
  };
  constexpr double wall = 2, step = 0.25;
  for (const auto& [pockets, hole, radius] : cases) {
    SCOPED_TRACE(radius);
    TopoDS_Shape solid = MakeBox({0, 0, 0}, {40, 40, 20});
    gp_Trsf back[2];
    for (const int i : {0, 1}) {
      gp_Trsf lean, turn;
      lean.SetRotation(gp_Ax1(pockets[i].Pivot, gp::DX()), pockets[i].Lean * M_PI / 180);
      turn.SetRotation(gp_Ax1(pockets[i].Pivot, gp::DZ()), pockets[i].Turn * M_PI / 180);
      // The solid is cut with the pocket leaned first and turned afterwards. The inverse takes a
      // place back to where the pocket is a box along the axes and its distance is easy to find.
      back[i] = (turn * lean).Inverted();
      solid = Cut(solid, BRepBuilderAPI_Transform(MakeBox(pockets[i].Low, pockets[i].High), turn * lean, true).Shape());
    }
    solid = Cut(solid, MakeCylinder(hole, radius, 30));
    const auto isDeep = [&](const gp_Pnt& iPoint) {
      for (const int i : {0, 1}) {
        const gp_Pnt point = iPoint.Transformed(back[i]);
        gp_XYZ away;
        // Per axis this is how far the place lies outside the box, or 0 within its range. The
        // length of the three is the true distance, also beside edges: 1.5 off on two axes gives
        // 2.12, which is deep enough for a wall of 2, while a mitred wall would still cover it.
        for (const int axis : {1, 2, 3})
          away.SetCoord(axis, std::max({0., pockets[i].Low.Coord(axis) - point.Coord(axis),
                                        point.Coord(axis) - pockets[i].High.Coord(axis)}));
        if (away.Modulus() < wall) return false;
      }
      // The hole goes from its centre up through the top, so only the ways beside it and below it
      // count. Both together give the distance from its lower rim.
      const double beside = std::hypot(iPoint.X() - hole.X(), iPoint.Y() - hole.Y()) - radius;
      return std::hypot(std::max(0., beside), std::max(0., hole.Z() - iPoint.Z())) >= wall;
    };
    for (const bool isOpen : {false, true}) {  // at the flat floor
      SCOPED_TRACE(isOpen);
      double cavity = 0;
      // Counts the middles of small cubes of 0.25, which stay at least a wall away from the flat
      // sides and the top. With the floor open there is no wall below, so the count starts at 0.
      // Steps and starts are binary fractions, so no error adds up in the loops.
      for (double x = wall + step / 2; x < 40 - wall; x += step)
        for (double y = wall + step / 2; y < 40 - wall; y += step)
          for (double z = (isOpen ? 0 : wall) + step / 2; z < 20 - wall; z += step)
            cavity += isDeep({x, y, z}) ? step * step * step : 0;

      ZorBody* const body = ZorCreateBodyFromShape(Factory, solid);
      ZorShellOperator hollow(body, nullptr, -wall, 0);
      const ZorListPtr<ZorFace> faces = body->GetCells<ZorFace>();
      const auto highest = [](const ZorFace* iFace) { return iFace->GetBoundingBox().GetHigh().Z; };
      // The floor is the face whose upper end lies lowest. The middle height wouldn't do as well
      // for faces that lean.
      if (isOpen) hollow.AppendOpening(*std::ranges::min_element(faces, {}, highest));
      ASSERT_EQ(ErrorOf([&] { hollow.Run(); }), "");
      EXPECT_TRUE(IsValid(ZorGetShapeOfBody(hollow.GetResult())));
      // The limit of 0.3 % leaves room for the cubes at the curved border, which are counted whole
      // or not at all.
      EXPECT_NEAR(ZorBodyFigures(*body).Volume - ZorBodyFigures(*hollow.GetResult()).Volume, cavity, 0.003 * cavity);
    }
  }
}
