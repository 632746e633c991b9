/*
 * Offsets skins taken from boxes, cones and sewn patches and compares the area, distances, joins
 * and warnings of the results with figures that follow from the shapes. A test builds a solid,
 * picks faces of it by their bounding boxes and makes one body of them as the base, then gives the
 * operator the skins that lie on it. A skin with a pointer to a number is constant. With a null
 * pointer it is variable and takes its values from wires, curves, vertices or neighbours. Input
 * has to be complete before Run, and the result and the warnings are read after it.
 */
#include <BRepBuilderAPI_MakeEdge.hxx>
#include <BRepBuilderAPI_Sewing.hxx>
#include <BRepFill.hxx>
#include <BRepFilletAPI_MakeFillet.hxx>
#include <BRepPrimAPI_MakeCone.hxx>
#include <BRep_Tool.hxx>
#include <TopExp_Explorer.hxx>
#include <TopoDS.hxx>

#include "library/ZorHybridVariableOffset/Fixture.h"
#include "stream/ZorQelVersionLevel.h"

namespace {

// A box, 100 x 50 x 80, whose edge between the top and the end at x = 100 is rounded.
TopoDS_Shape MakeRoundedBox(double iRadius) {
  // The top lies at z = 0, so the heights of the faces below it are negative in the selections
  // that use this box.
  const TopoDS_Shape box = MakeBox({0, 0, -80}, {100, 50, 0});
  BRepFilletAPI_MakeFillet fillet(box);
  // The explorer reaches an edge once through each face that it bounds, so an edge of the box
  // turns up twice.
  for (TopExp_Explorer edge(box, TopAbs_EDGE); edge.More(); edge.Next()) {
    double first = 0, last = 0;
    const Handle(Geom_Curve) curve = BRep_Tool::Curve(TopoDS::Edge(edge.Current()), first, last);
    const gp_Pnt middle = curve->Value((first + last) / 2);
    // Only the edge along y at x = 100 and z = 0 has its middle, (100, 25, 0), within both limits.
    // The upright edges there have theirs at z = -40, the long edges of the top at x = 50. The
    // count of contours keeps the second visit from adding the edge again.
    if (middle.X() > 99 && middle.Z() > -1 && fillet.NbContours() == 0) fillet.Add(iRadius, TopoDS::Edge(edge.Current()));
  }
  return fillet.Shape();
}

}  // namespace

TEST_F(HybridVariableOffset, AConstantSkinGrowsWhereItIsRound) {
  const ZorBody* const solid = ZorCreateBodyFromShape(Factory, MakeRoundedBox(10));
  ZorBody* const base =
      SkinOf(FacesIn(solid,
                     [](const ZorMathBox& iBox) {
                       // The top, the rounding and the end pass. Rounding by 10 leaves the end
                       // reaching up to z = -10, so the limit of -11 lets it in, while the bottom
                       // at -80 stays out. The face at x = 0 fails on X, and the sides at y = 0
                       // and y = 50 fail on their width.
                       return iBox.GetHigh().Z > -11 && iBox.GetHigh().X > 1 && iBox.GetHigh().Y - iBox.GetLow().Y > 49;
                     }),
             solid);
  ASSERT_EQ(base->GetCells(2).Size(), 3);
  const double value = 4;
  const std::unique_ptr<ZorHybridVariableOffsetOpe> offset(ZorCreateTopHybridVariableOffset(&Data, base));
  offset->AppendSubBody(base, 1, {}, &value);
  EXPECT_EQ(offset->Run(), 1);
  ExpectSmoothlyJoined(offset->GetResult(), base);
  // The flat parts keep their lengths, 100 - 10 = 90 and 80 - 10 = 70. The quarter arc grows from
  // radius 10 to 10 + 4 = 14, and all three are 50 wide.
  EXPECT_NEAR(ZorBodyFigures(*offset->GetResult()).Area, 50 * (90 + 70 + M_PI / 2 * 14), 1e-3);
}

namespace {

// One row of the table below. IsVariable lets the second skin take its 3 from wires instead of a
// constant, and IsTurned builds both skins the other way round from the base. Rows that name no
// Level get the default.
struct Corner {
  const char* Name;
  bool IsRidge, IsVariable, IsTurned;
  int Level = ZorQelVersionLevel_HybridVarOffset_BiOffsetFaceJournal;
};

}  // namespace

// Walls of 100 x 50 and 80 x 50 at a right angle, offset by 2 and 3. Before skins could be cut wire by wire, whole cutters had to
// do.
TEST_F(HybridVariableOffset, WallsMeetOnRidgesAndInValleys) {
  // One less than the level of RobustSplit, so the rows that use it run at the highest level still
  // below that one.
  constexpr int plain = ZorQelVersionLevel_HybridVarOffset_RobustSplit - 1;
  for (const Corner& corner :
       {Corner{"ridge", true, false, false}, Corner{"valley", false, false, false}, Corner{"variable ridge", true, true, false},
        Corner{"variable valley", false, true, false}, Corner{"turned ridge", true, true, true},
        Corner{"turned valley", false, true, true}, Corner{"plainly cut ridge", true, true, false, plain},
        Corner{"plainly cut valley", false, true, false, plain}}) {
    SCOPED_TRACE(corner.Name);
    const ZorBody* const box = ZorCreateBodyFromShape(Factory, MakeBox({0, 0, -80}, {100, 50, 0}));
    const ZorListPtrZorFace top = FacesIn(box, [](const ZorMathBox& iBox) { return iBox.GetLow().Z > -1; });
    const ZorListPtrZorFace end = FacesIn(box, [](const ZorMathBox& iBox) { return iBox.GetLow().X > 99; });
    ZorListPtrZorFace both = top;
    both.Append(end);
    ZorBody* const base = SkinOf(both, box, !corner.IsRidge);
    // Without a turn the last argument equals the one given for the base: false on a ridge, true
    // in a valley. With a turn it is the opposite, and the sign of -1 passed along with the skin
    // makes up for that. The expected area is therefore the same for turned and unturned rows.
    ZorBody* const first = SkinOf(top, box, corner.IsRidge == corner.IsTurned);
    ZorBody* const second = SkinOf(end, box, corner.IsRidge == corner.IsTurned);
    const short turn = corner.IsTurned ? -1 : 1;
    const double two = 2, three = 3;
    // The level belongs to the configuration, so each row needs data of its own instead of the
    // fixture's Data.
    ZorTopData data(ZorHandle<ZorSoftwareConfiguration>::Adopt(new ZorSoftwareConfiguration(corner.Level)));
    const std::unique_ptr<ZorHybridVariableOffsetOpe> offset(ZorCreateTopHybridVariableOffset(&data, base));
    offset->AppendSubBody(first, turn, {}, &two);
    offset->AppendSubBody(second, turn, {}, corner.IsVariable ? nullptr : &three);
    // The edge shared with the top is passed over, as the wires would otherwise fix the value 3 at
    // the very place where the skins meet. The other edges of the end each become a wire with 3,
    // which must come to the same as a constant 3.
    if (corner.IsVariable)
      for (ZorEdge* edge : second->GetCells<ZorEdge>())
        if (edge->GetSide(top[1]) == 0) offset->AppendWireBody(WireOf(edge), &three, nullptr);
    EXPECT_EQ(ErrorOf([&] { offset->Run(); }), "");
    ASSERT_TRUE(offset->GetResult()) << Output.Get();
    // Each wall is lengthened or shortened by the offset of the other one. On a ridge the top
    // reaches 100 + 3 = 103 and the end 80 + 2 = 82, in a valley they shrink to 100 - 3 = 97 and
    // 80 - 2 = 78.
    EXPECT_NEAR(ZorBodyFigures(*offset->GetResult()).Area, corner.IsRidge ? 50 * (103 + 82) : 50 * (97 + 78), 1e-3)
        << Output.Get();
    EXPECT_EQ(offset->GetResult()->GetNumberOfDomains(), 1);
    const auto warning = ZorHandle<ZorTopOpInError>::Adopt(offset->GetWarning());
    // The text after the check is evaluated only when the check fails, so GetMsgId isn't called on
    // an empty handle.
    EXPECT_FALSE(warning) << warning->GetMsgId();
  }
}

// The rounding between two flat skins takes them smoothly from one value to the other.
TEST_F(HybridVariableOffset, AVariableSkinJoinsConstantOnes) {
  const ZorBody* const solid = ZorCreateBodyFromShape(Factory, MakeRoundedBox(20));
  const auto isWide = [](const ZorMathBox& iBox) { return iBox.GetHigh().Y - iBox.GetLow().Y > 49; };
  const ZorListPtrZorFace top = FacesIn(solid, [&](const ZorMathBox& iBox) { return isWide(iBox) && iBox.GetLow().Z > -1; });
  const ZorListPtrZorFace end = FacesIn(solid, [&](const ZorMathBox& iBox) { return isWide(iBox) && iBox.GetLow().X > 99; });
  // Rounding by 20 puts this face between x = 80 and 100 and between z = -20 and 0. The top fails
  // here since it starts at x = 0, the end since it goes down to z = -80.
  const ZorListPtrZorFace rounding =
      FacesIn(solid, [&](const ZorMathBox& iBox) { return isWide(iBox) && iBox.GetLow().X > 79 && iBox.GetLow().Z > -21; });
  ASSERT_EQ(rounding.Size(), 1);
  ZorListPtrZorFace all = top;
  all.Append(rounding);
  all.Append(end);
  ZorBody* const base = SkinOf(all, solid);
  const double two = 2, four = 4;
  std::unique_ptr<ZorHybridVariableOffsetOpe> offset(ZorCreateTopHybridVariableOffset(&Data, base));
  offset->AppendSubBody(SkinOf(top, solid), 1, {}, &two);
  offset->AppendSubBody(SkinOf(rounding, solid), 1, {}, nullptr);
  offset->AppendSubBody(SkinOf(end, solid), 1, {}, &four);
  // Counted after the skins are made and just before the run, so that only what the run itself
  // adds can make a difference at the end.
  const int before = Factory->GetNumberOfObjects();
  EXPECT_EQ(ErrorOf([&] { offset->Run(); }), "");
  ASSERT_TRUE(offset->GetResult()) << Output.Get();
  ExpectSmoothlyJoined(offset->GetResult(), base);
  for (const auto& [point, distance] : MeasureDistances(offset->GetResult(), base)) {
    EXPECT_GT(distance, 2 - 2e-3);
    EXPECT_LT(distance, 4 + 2e-3);
    // The rounding begins at x = 80 and ends at z = -20. Points before the one or below the other
    // belong to the flat skins and must keep exactly 2 or 4, while those between may have any
    // value from 2 to 4.
    if (point.X < 80) {
      EXPECT_NEAR(distance, 2, 2e-3);
    }
    if (point.Z < -20) {
      EXPECT_NEAR(distance, 4, 2e-3);
    }
  }
  // The result has to go first, while the operator can still tell which body it is. Then the
  // operator and the entries of the journal go, and the count must be back where it was before the
  // run.
  Factory->Remove(offset->GetResult(), 1);
  offset.reset();
  Journal->ClearFrom(Journal->Next(nullptr));
  EXPECT_EQ(Factory->GetNumberOfObjects(), before);
}

// The top is told its value at one end alone. At the other it follows the wall, however far that moves.
TEST_F(HybridVariableOffset, AVariableSkinStaysWithItsWall) {
  const ZorBody* const box = ZorCreateBodyFromShape(Factory, MakeBox({0, 0, 0}, {30, 20, 10}));
  const ZorListPtrZorFace top = FacesIn(box, [](const ZorMathBox& iBox) { return iBox.GetLow().Z > 9; });
  const ZorListPtrZorFace wall = FacesIn(box, [](const ZorMathBox& iBox) { return iBox.GetLow().X > 29; });
  ZorListPtrZorFace both = top;
  both.Append(wall);
  const double two = 2;
  // The last distance equals the length of the top, so the top has to climb from 2 to 30 while it
  // doubles in length.
  for (const double far : {3., 10., 30.}) {
    const auto offset = MakeOffset(SkinOf(both, box));
    offset->SetWarningMode(701);
    offset->AppendSubBody(SkinOf(top, box), 1, {}, nullptr);
    offset->AppendSubBody(SkinOf(wall, box), 1, {}, &far);
    offset->AppendWireBody(
        WireOf(EdgeIn(box, [](const ZorMathBox& iBox) { return iBox.GetHigh().X < 1 && iBox.GetLow().Z > 9; })), &two, nullptr);
    EXPECT_EQ(ErrorOf([&] { offset->Run(); }), "");
    ASSERT_TRUE(offset->GetResult()) << Output.Get();
    EXPECT_FALSE(HasWarned(*offset, "TopOpInVarOffSplitPb_ERR_7700")) << far;
    EXPECT_EQ(offset->GetResult()->GetNumberOfDomains(), 1) << far;
    EXPECT_TRUE(ZorIsSoundBody(*offset->GetResult())) << far;
    for (const double y : {0., 20.}) {
      // The wall moves to x = 30 + far, and the top has risen by the same amount where it meets
      // the wall. For far = 10 the corners are at x = 40 and z = 20. The tolerance grows with the
      // distance, here to 0.5.
      const ZorMathPoint corner(30 + far, y, 10 + far);
      EXPECT_LT(ZorFindNearestOnBody(offset->GetResult(), corner).Distance, 0.05 * far) << far;
    }
  }
}

// A value at each of two opposite edges, one on a curve between them and one at a corner that no wire reaches.
TEST_F(HybridVariableOffset, WiresCurvesAndVerticesGiveTheirValues) {
  const ZorBody* const box = ZorCreateBodyFromShape(Factory, MakeBox({0, 0, 0}, {100, 60, 10}));
  ZorBody* const base = SkinOf(FacesIn(box, [](const ZorMathBox& iBox) { return iBox.GetLow().Z > 9; }), box);
  const double one = 1, three = 3;
  const std::unique_ptr<ZorHybridVariableOffsetOpe> offset(ZorCreateTopHybridVariableOffset(&Data, base));
  offset->AppendSubBody(base, 1, {}, nullptr);
  offset->AppendWireBody(WireOf(EdgeIn(base, [](const ZorMathBox& iBox) { return iBox.GetHigh().X < 1; })), &one, nullptr);
  offset->AppendWireBody(WireOf(EdgeIn(base, [](const ZorMathBox& iBox) { return iBox.GetLow().X > 99; })), &three, nullptr);
  // Half way between the edges an even rise from 1 to 3 would give 2. The value of 2.5 differs
  // from that, so the check at the end fails if the curve is ignored.
  offset->AppendMediumWireBody(MakePolyline({{50, 20, 10}, {50, 40, 10}}), 2.5);
  EXPECT_EQ(ErrorOf([&] { offset->Run(); }), "");
  ASSERT_TRUE(offset->GetResult()) << Output.Get();
  ExpectSmoothlyJoined(offset->GetResult(), base);
  for (const auto& [point, distance] : MeasureDistances(offset->GetResult(), base)) {
    const double height = point.Z - 10;
    EXPECT_GT(height, 1 - 1e-3);
    EXPECT_LT(height, 3 + 1e-3);
    if (point.X < 0.01) {
      EXPECT_NEAR(height, 1, 1e-3);
    }
    if (point.X > 99.99) {
      EXPECT_NEAR(height, 3, 1e-3);
    }
  }
  // Both ends of the curve and a point between them, at the height 10 + 2.5.
  for (const double y : {20., 27., 40.}) EXPECT_NEAR(ZorFindNearestOnBody(offset->GetResult(), {50, y, 12.5}).Distance, 0, 1e-3);
}

// Strips of a flat top go on smoothly into each other, and nothing but the walls around them has a value.
TEST_F(HybridVariableOffset, VariableSkinsSideBySideTakeTheValueOfTheWallsAround) {
  const ZorBody* const box = ZorCreateBodyFromShape(Factory, MakeBox({0, 0, -30}, {90, 50, 0}));
  const auto isTop = [](const ZorMathBox& iBox) { return iBox.GetLow().Z > -1; };
  const ZorListPtrZorFace walls = FacesIn(box, [](const ZorMathBox& iBox) { return iBox.GetHigh().Z - iBox.GetLow().Z > 29; });
  ZorListPtrZorFace all = walls;
  all.Append(FacesIn(box, isTop));
  const auto offset = MakeOffset(SkinOf(all, box));
  // The middle strip comes last, so skins that are neighbours in the list needn't touch. It meets
  // the walls only at its two short ends, the others along three sides.
  for (const double x : {0., 60., 30.}) {
    // Each strip comes from a box of its own. Its face is none of the faces of the base and has to
    // be found on it by its place.
    const ZorBody* const part = ZorCreateBodyFromShape(Factory, MakeBox({x, 0, -30}, {x + 30, 50, 0}));
    offset->AppendSubBody(SkinOf(FacesIn(part, isTop), part), 1, {}, nullptr);
  }
  const double two = 2;
  offset->AppendSubBody(SkinOf(walls, box), 1, {}, &two);
  EXPECT_EQ(ErrorOf([&] { offset->Run(); }), "");
  ASSERT_TRUE(offset->GetResult()) << Output.Get();
  // Walls moved out by 2 on all sides make the top 94 x 54, and the top raised by 2 makes the
  // walls 30 + 2 = 32 high. That is 5076 for the top and 9472 for the walls.
  EXPECT_NEAR(ZorBodyFigures(*offset->GetResult()).Area, 94 * 54 + 2 * (94 + 54) * 32, 1e-3);
}

// A skin over the top and one end of a box. At the sharp edge between them it needs a value, however that is given.
TEST_F(HybridVariableOffset, AVariableSkinMayTurnSharply) {
  const ZorBody* const box = ZorCreateBodyFromShape(Factory, MakeBox({0, 0, -80}, {100, 50, 0}));
  // Finds the edge along y by the middle of its box, at y = 25. (0, 0) is the far edge of the top,
  // (100, 0) the sharp one and (100, -80) the foot of the end.
  const auto edgeAt = [&](double iX, double iZ) {
    return WireOf(EdgeIn(box, [&](const ZorMathBox& iBox) {
      return ZorMathPoint(iX, 25, iZ).DistanceTo(iBox.GetLow() + (iBox.GetHigh() - iBox.GetLow()) * 0.5) < 1;
    }));
  };
  const double two = 2, three = 3, between = 2.5;
  const struct {
    const char* Name;
    std::function<void(ZorHybridVariableOffsetOpe&)> Give;
    const char* Error = "";
  } cases[] = {
      {"wire", [&](ZorHybridVariableOffsetOpe& ioOffset) { ioOffset.AppendWireBody(edgeAt(100, 0), &between, nullptr); }},
      {"medium curve", [&](ZorHybridVariableOffsetOpe& ioOffset) { ioOffset.AppendMediumWireBody(edgeAt(100, 0), between); }},
      {"vertices",
       [&](ZorHybridVariableOffsetOpe& ioOffset) {
         // One vertex at each end of the sharp edge, both with the same value, must do as well as
         // a wire along it.
         for (const double y : {0., 50.}) ioOffset.AppendVertexBody(MakeVertex({100, y, 0}), between);
       }},
      {"nothing", [](ZorHybridVariableOffsetOpe&) {}, "TopOpInVarOffUnderDefined_ERR_7630"},
  };
  for (const auto& [name, give, error] : cases) {
    SCOPED_TRACE(name);
    ZorBody* const base =
        SkinOf(FacesIn(box, [](const ZorMathBox& iBox) { return iBox.GetLow().Z > -1 || iBox.GetLow().X > 99; }), box);
    const auto offset = MakeOffset(base);
    offset->AppendSubBody(base, 1, {}, nullptr);
    offset->AppendWireBody(edgeAt(0, 0), &two, nullptr);
    offset->AppendWireBody(edgeAt(100, -80), &three, nullptr);
    give(*offset);
    EXPECT_EQ(ErrorOf([&] { offset->Run(); }), error);
    // The case that gives nothing is refused, so there is no result to measure.
    if (*error) continue;
    ExpectSmoothlyJoined(offset->GetResult(), base);
    // The far edge has risen by 2 and the foot has moved out by 3. At the sharp edge 2.5 counts
    // for both faces, which puts the corner at x = 102.5 and z = 2.5.
    for (const ZorMathPoint& point : {ZorMathPoint(0, 25, 2), ZorMathPoint(102.5, 25, 2.5), ZorMathPoint(103, 25, -80)})
      EXPECT_NEAR(ZorFindNearestOnBody(offset->GetResult(), point).Distance, 0, 1e-3);
  }
}

// The top goes on as far as the moved wall would be. Where that is left out nothing cuts it back.
TEST_F(HybridVariableOffset, WhatSticksOutIsTold) {
  const ZorBody* const box = ZorCreateBodyFromShape(Factory, MakeBox({0, 0, -80}, {100, 50, 0}));
  const ZorListPtrZorFace top = FacesIn(box, [](const ZorMathBox& iBox) { return iBox.GetLow().Z > -1; });
  const ZorListPtrZorFace wall = FacesIn(box, [](const ZorMathBox& iBox) { return iBox.GetLow().X > 99; });
  ZorListPtrZorFace both = top;
  both.Append(wall);
  const double two = 2;
  for (const bool isLeftOut : {false, true}) {
    const auto offset = MakeOffset(SkinOf(both, box));
    offset->AppendSubBody(SkinOf(top, box), 1, {}, &two);
    // The third argument lists faces to be left out of the result. The wall still takes part as a
    // skin in both rounds, but in the second one its only face is on that list.
    offset->AppendSubBody(SkinOf(wall, box), 1, isLeftOut ? wall : ZorListPtrZorFace(), nullptr);
    offset->AppendWireBody(
        WireOf(EdgeIn(box, [](const ZorMathBox& iBox) { return iBox.GetLow().X > 99 && iBox.GetHigh().Z < -79; })), &two,
        nullptr);
    EXPECT_EQ(ErrorOf([&] { offset->Run(); }), "");
    ASSERT_TRUE(offset->GetResult()) << Output.Get();
    EXPECT_EQ(HasWarned(*offset, "TopOpInVarOffSplitPb_ERR_7700"), isLeftOut);
  }
}

// Skins may stand apart by more than the width of one of them.
TEST_F(HybridVariableOffset, NarrowSkinsKeepTheirPlace) {
  const auto isTop = [](const ZorMathBox& iBox) { return iBox.GetLow().Z > -1; };
  const double two = 2, width = 0.05;
  const ZorBody* const box = ZorCreateBodyFromShape(Factory, MakeBox({0, 0, -30}, {60 + width, 50, 0}));
  // First all three skins are constant, then the narrow one is variable between two constants. The
  // cast is needed because a pointer and a bare nullptr in one braced list have no common type to
  // deduce.
  for (const double* const value : {&two, static_cast<const double*>(nullptr)}) {
    const auto offset = MakeOffset(SkinOf(FacesIn(box, isTop), box));
    for (const auto& [from, to] : {std::pair(0., 30.), {30., 30 + width}, {30 + width, 60 + width}}) {
      const ZorBody* const part = ZorCreateBodyFromShape(Factory, MakeBox({from, 0, -30}, {to, 50, 0}));
      // Only the strip of 0.05 is shorter than 1, so it alone gets the value under test and the
      // others keep 2.
      offset->AppendSubBody(SkinOf(FacesIn(part, isTop), part), 1, {}, to - from < 1 ? value : &two);
    }
    EXPECT_EQ(ErrorOf([&] { offset->Run(); }), "");
    ASSERT_TRUE(offset->GetResult()) << Output.Get();
    EXPECT_EQ(offset->GetResult()->GetNumberOfDomains(), 1);
    EXPECT_EQ(offset->GetResult()->GetCells(2).Size(), 3);
    // Only the top is offset, so nothing lengthens it and the whole length of 60.05 remains.
    // Together with the count of three faces this shows that the narrow strip is neither lost nor
    // widened.
    EXPECT_NEAR(ZorBodyFigures(*offset->GetResult()).Area, 50 * (60 + width), 1e-3);
  }
}

// A plane and a ramp that rises from nothing along their common edge.
TEST_F(HybridVariableOffset, EdgesThatFadeDontPartConstantValues) {
  const auto line = [](const gp_Pnt& iFirst, const gp_Pnt& iLast) { return BRepBuilderAPI_MakeEdge(iFirst, iLast).Edge(); };
  BRepBuilderAPI_Sewing sewing;
  sewing.Add(BRepFill::Face(line({0, 0, 0}, {0, 50, 0}), line({40, 0, 0}, {40, 50, 0})));
  // At x = 80 the ramp is at height 0 for y = 0 and at 20 for y = 50. Along the common edge its
  // slope thus goes from 0 to 20 / 40 = 0.5, which makes the edge smooth at one end and sharp at
  // the other.
  sewing.Add(BRepFill::Face(line({40, 0, 0}, {40, 50, 0}), line({80, 0, 0}, {80, 50, 20})));
  sewing.Perform();
  ZorBody* const base = ZorCreateBodyFromShape(Factory, sewing.SewedShape());
  const auto offset = MakeOffset(base);
  double value = 0;
  for (ZorFace* face : base->GetCells<ZorFace>()) {
    // The faces get 1 and 2. Both calls receive the address of the same variable, so the test
    // counts on the number being read during the call.
    value++;
    offset->AppendSubBody(ZorTopBuilder(Factory).CreateBody(ZorListPtrZorCell(face)), 1, {}, &value);
  }
  EXPECT_EQ(ErrorOf([&] { offset->Run(); }), "TopOpInVarOffFadingBetweenConstantAreas_ERR_7639");
}

// The flat top of a cone rises by 3: a blunt one can follow, a sharp one ends in its tip before.
TEST_F(HybridVariableOffset, SkinsThatCantBeExtendedStayApart) {
  const double three = 3, one = 1;
  // The height of 20 - top gives both cones a slope of 45 degrees, so the mantle would close at a
  // tip as far above the flat top as its radius: 8 for the blunt one and 0.5 for the sharp one. A
  // rise of 3 stays below the first and passes the second.
  for (const double top : {8., 0.5}) {
    SCOPED_TRACE(top);
    const ZorBody* const cone = ZorCreateBodyFromShape(Factory, BRepPrimAPI_MakeCone(20, top, 20 - top).Shape());
    const ZorListPtrZorFace flat = FacesIn(cone, [&](const ZorMathBox& iBox) { return iBox.GetLow().Z > 19 - top; });
    const ZorListPtrZorFace round = FacesIn(cone, [](const ZorMathBox& iBox) { return iBox.GetHigh().Z - iBox.GetLow().Z > 1; });
    ZorListPtrZorFace both = flat;
    both.Append(round);
    const auto offset = MakeOffset(SkinOf(both, cone));
    ZorBody* const mantle = SkinOf(round, cone);
    offset->AppendSubBody(SkinOf(flat, cone), 1, {}, &three);
    offset->AppendSubBody(mantle, 1, {}, nullptr);
    offset->AppendWireBody(WireOf(EdgeIn(mantle, [](const ZorMathBox& iBox) { return iBox.GetHigh().Z < 1; })), &one, nullptr);
    EXPECT_EQ(ErrorOf([&] { offset->Run(); }), "");
    ASSERT_TRUE(offset->GetResult());
    const bool isSharp = top < 1;
    // When the mantle can't reach the raised top the two stay separate, which shows as two domains
    // and as both warnings. The blunt cone must give one domain and neither warning.
    EXPECT_EQ(offset->GetResult()->GetNumberOfDomains(), isSharp ? 2 : 1);
    EXPECT_EQ(HasWarned(*offset, "TopOpInVarOffExtrapolationPb_ERR_7659"), isSharp);
    EXPECT_EQ(HasWarned(*offset, "TopOpInVarOffSplitPb_ERR_7700"), isSharp);
  }
}

// A cone up to its tip can't be extended towards the plate that it stands on, which sinks. The plate is cut by it all the same.
TEST_F(HybridVariableOffset, WhatOnlyCutsOthersKeepsItsOrigin) {
  // The radius goes from 9 at z = 10 to 0 at z = 18, so the mantle ends in a point.
  const TopoDS_Shape cone = BRepPrimAPI_MakeCone(gp_Ax2({50, 30, 10}, gp::DZ()), 9, 0, 8).Shape();
  const ZorBody* const solid = ZorCreateBodyFromShape(Factory, Fuse(MakeBox({0, 0, 0}, {100, 60, 10}), cone));
  const ZorListPtrZorFace plate =
      FacesIn(solid, [](const ZorMathBox& iBox) { return iBox.GetLow().Z > 9 && iBox.GetHigh().Z < 11; });
  const ZorListPtrZorFace round = FacesIn(solid, [](const ZorMathBox& iBox) { return iBox.GetHigh().Z > 17; });
  ZorListPtrZorFace all = plate;
  all.Append(round);
  ZorBody* const base = SkinOf(all, solid);
  const auto offset = MakeOffset(base);
  // The plate goes down to z = 9.5, below the foot of the cone at z = 10. To cut it the mantle
  // would have to reach 0.5 further down than it does.
  const double down = -0.5;
  offset->AppendSubBody(SkinOf(plate, solid), 1, {}, &down);
  offset->AppendSubBody(SkinOf(round, solid), 1, {}, nullptr);
  EXPECT_EQ(ErrorOf([&] { offset->Run(); }), "");
  ASSERT_TRUE(offset->GetResult()) << Output.Get();
  ExpectImageOfEachFace(offset->GetResult(), base);
}
