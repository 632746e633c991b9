/*
 * Exercises the whole operator and the parts it works with: the engine, its data, the laws that
 * share out lengths, compensation by angles, records and replay. A quarter of a cylinder and its
 * flat sheet serve nearly throughout, with coordinates along the spine and across it, so that
 * expected images can be read off directly. An operator is set up by Prepare, adjusted, run, and
 * only then asked for its result and the relimited wire; several cases change its inputs and run
 * it again. The engine tests fill a data object instead, which has to be initialized before it is
 * used. Older levels are chosen by assigning Data before Prepare.
 */
#include <Geom_CylindricalSurface.hxx>
#include <Geom_Ellipse.hxx>
#include <Geom_SurfaceOfLinearExtrusion.hxx>
#include <sstream>

#include "Fixture.h"
#include "ZorProjectionWireWire.h"
#include "ZorTopCompensation.h"
#include "ZorUnFoldedAeroAttributes.h"
#include "ZorUnFoldedAeroOperator.h"
#include "ZorUnFoldedAeroReportLaw.h"
#include "ZorUnFoldedAeroStreamFactory.h"
#include "support/Replay.h"
#include "topology/ZorTopBuilder.h"

namespace {

// A quarter of a cylinder over a line along x; the flat form on one side of the same line.
class UnFoldingOperator : public UnFoldedAero {
 protected:
  // The cylinder's axis is x, and angles start at y and grow towards z. Angle 0 is therefore the
  // line y = 100, z = 0, on which the spine lies.
  const gp_Ax3 Axes{gp::Origin(), gp::DX(), gp::DY()};
  ZorBody* const Skin = Patch(new Geom_CylindricalSurface(Axes, 100), 0, M_PI / 2, 0, 200);
  // A quarter of the circumference, 50 pi or about 157.08, becomes the width of the sheet.
  ZorBody* const Sheet = Rectangle(0, 200, 0, 50 * M_PI);
  ZorBody* const Spine = MakePolyline({{0, 100, 0}, {200, 100, 0}});
  ZorBody* const FlatSpine = MakePolyline({{0, 0, 0}, {200, 0, 0}});
  // These copy the pointers above, so they have to be declared after the bodies.
  const State Folded{Skin, Spine}, Flat{Sheet, FlatSpine};
  // The second argument is an arc length, not an angle: 50 means 0.5 radians, and the flat image
  // of OnSkin(50, 50) is (50, 50, 0).
  ZorMathPoint OnSkin(double iAlong, double iAcross) const {
    return {iAlong, 100 * std::cos(iAcross / 100), 100 * std::sin(iAcross / 100)};
  }
};

}  // namespace

TEST_F(UnFoldingOperator, RefusesByKey) {
  ZorBody* const point = MakeVertex(OnSkin(50, 50));
  ZorBody* const corner = MakePolyline({{0, 100, 0}, {50, 100, 0}, {200, 80, 0}});
  // These two edges are in line, so there is no corner to complain about; only their number
  // differs from that of the folded spine.
  ZorBody* const halves = MakePolyline({{0, 0, 0}, {90, 0, 0}, {200, 0, 0}});
  ZorBody* const shortSpine = MakePolyline({{0, 100, 0}, {40, 100, 0}});
  ZorBody* const two = Factory->CreateBody();
  two->AddDomain(Spine->GetDomain(1));
  two->AddDomain(corner->GetDomain(1));
  struct Case {
    std::string Key;
    State From, To;
    ZorBody* Body;
  };
  // In order: a reference that is missing or a mere vertex, one of two domains, one with a corner,
  // curves with unequal numbers of edges, a point at 50 past a spine that ends at 40, and a point
  // away from the skin. The last three are a body of the wrong kind, no body, and no skin.
  const std::vector<Case> cases{
      {"6904", {Skin, nullptr}, Flat, point},
      {"6904", {Skin, point}, Flat, point},
      {"6902", {Skin, two}, Flat, point},
      {"6907", {Skin, corner}, Flat, point},
      {"6903", Folded, {Sheet, halves}, point},
      {"6909", {Skin, Spine, shortSpine}, {Sheet, FlatSpine, MakePolyline({{0, 0, 0}, {40, 0, 0}})}, point},
      {"6910", Folded, Flat, MakeVertex({-300, 50, 50})},
      {"6900", Folded, Flat, Skin},
      {"6900", Folded, Flat, nullptr},
      {"6900", {nullptr, Spine}, Flat, point},
  };
  for (const Case& one : cases)
    EXPECT_EQ(ErrorOf([&] { Map(one.From, one.To, one.Body); }), "TopOpInUnFoldedAero_ERR_" + one.Key);
}

TEST_F(UnFoldingOperator, SpinesMayHaveCornersWhenAsked) {
  // The bend is slight, 0.5 over a length of 150, but it is a corner all the same. The flat curve
  // is straight and still needs two edges, because the numbers have to agree.
  const State folded{Skin, MakePolyline({{0, 100, 0}, {50, 100, 0}, {200, 99.5, 0}})};
  const State flat{Sheet, MakePolyline({{0, 0, 0}, {50, 0, 0}, {200, 0, 0}})};
  const auto unfolding = Prepare(folded, flat, MakeVertex(OnSkin(20, 50)));
  // Without this call the corner would end the run with an error, as the refused cases show.
  unfolding->SetActivateC1Check(0);
  unfolding->Run();
  ExpectNear(CellOf<ZorVertex>(unfolding->GetResult())->GetMathPoint(), {20, 50, 0}, 1e-3);
}

TEST_F(UnFoldingOperator, BodiesMayLieNearTheSkin) {
  // The offset is the normal of the skin at angle 0.5, which fits only because the points lie 50
  // across. Each point is thus exactly 5 away from the skin.
  const auto above = [&](double along) { return OnSkin(along, 50) + ZorMathVector(0, std::cos(0.5), std::sin(0.5)) * 5; };
  for (ZorBody* body : {MakeVertex(above(20)), MakePolyline({above(20), above(120)})}) {
    const auto unfolding = Prepare(Folded, Flat, body);
    unfolding->SetDistanceToProject(4);
    EXPECT_EQ(ErrorOf([&] { unfolding->Run(); }), "TopOpInUnFoldedAero_ERR_6910");
    // A limit of 5 just admits a body at that distance, and -1 admits it as well. The same
    // operator has to work again after the refusal above.
    for (const double distance : {5.0, -1.0}) {
      unfolding->SetDistanceToProject(distance);
      unfolding->Run();
      // Of the line's image the first vertex is taken, so both bodies share one expected point.
      ExpectNear(CellOf<ZorVertex>(unfolding->GetResult())->GetMathPoint(), {20, 50, 0}, 1e-4);
    }
  }
}

// Past the ends of the reference curve points keep their distance from the section there.
TEST_F(UnFoldingOperator, PointsPastTheSpine) {
  // The reference covers x from 60 to 140 only. A point at 5 lies 55 before the section at 60, and
  // its image lies as far before the flat one, again at x = 5.
  const State folded{Skin, MakePolyline({{60, 100, 0}, {140, 100, 0}})}, flat{Sheet, MakePolyline({{60, 0, 0}, {140, 0, 0}})};
  for (const double along : {5.0, 59.0, 150.0, 199.0})
    for (const double across : {0.0, 30.0, 150.0}) {
      ExpectNear(MapPoint(folded, flat, OnSkin(along, across)), {along, across, 0}, 1e-6);
      ExpectNear(MapPoint(flat, folded, {along, across, 0}), OnSkin(along, across), 1e-6);
    }
}

// Of a wire only what lies over the spine is carried; the caller learns which part that is.
TEST_F(UnFoldingOperator, WiresEndWhereTheSpineDoes) {
  const State folded{Skin, MakePolyline({{60, 100, 0}, {140, 100, 0}})}, flat{Sheet, MakePolyline({{60, 0, 0}, {140, 0, 0}})};
  // The wire reaches 50 past the spine on either side, so 80 of its 180 remain.
  ZorBody* const wire = MakePolyline({OnSkin(10, 50), OnSkin(190, 50)});
  const auto unfolding = Prepare(folded, flat, wire);
  unfolding->Run();
  EXPECT_NEAR(LengthOf(unfolding->GetResult()), 80, 3e-3);
  ExpectCompleteJournal(Journal, {wire}, unfolding->GetResult());
  ZorBody* part = nullptr;
  // The relimited wire is the carried part on the start side, before mapping. It stays in the
  // factory beside the wire that was given, which isn't used up by the cut.
  unfolding->GetRelimitedWire(part);
  ASSERT_TRUE(part);
  EXPECT_NEAR(LengthOf(part), 80, 3e-3);
  EXPECT_TRUE(Factory->Contains(part));
  EXPECT_TRUE(Factory->Contains(wire));
}

// Of a border that turns away from the spine at its end, as good as nothing lies over it.
TEST_F(UnFoldingOperator, ShortPartsAreCarriedToo) {
  const ZorMathPoint end = OnSkin(60, 0);
  const State folded{Skin, MakePolyline({end, {140, 100, 0}})}, flat{Sheet, MakePolyline({{60, 0, 0}, {140, 0, 0}})};
  // On the flat form the wires leave the spine's end at x = 60 and move outwards by 0.025, 0.1 and
  // 50 over their height of 100. Only their first point is sure to lie over the spine.
  for (const double slope : {2.5e-4, 1e-3, 0.5}) {
    ZorBody* const wire = Map(Flat, Folded, MakePolyline({{60, 0, 0}, {60 - 100 * slope, 100, 0}}));
    // Both outcomes are accepted: a tiny image, or the refusal 6900 when too little is left to
    // make a wire. Any other error is a failure.
    const std::string error = ErrorOf([&] { EXPECT_LT(LengthOf(Map(folded, flat, wire)), 5); });
    EXPECT_TRUE(error.empty() || error == "TopOpInUnFoldedAero_ERR_6900") << error;
  }
}

// Lengths count from the reference curve, positions along another wire.
TEST_F(UnFoldingOperator, ASpineOfItsOwn) {
  // The reference runs 20 across and its flat partner at y = 50, while the spines stay on the
  // border. The vectors are needed because the reference now has skin on both sides.
  const State folded{Skin, MakePolyline({OnSkin(0, 20), OnSkin(200, 20)}), Spine, ZorMathDirection(0, 0, 1)};
  const State flat{Sheet, MakePolyline({{0, 50, 0}, {200, 50, 0}}), FlatSpine, ZorMathDirection(0, 1, 0)};
  // The point at 60 is 40 beyond the reference, so its image lies at 50 + 40 = 90. The one at 5 is
  // 15 short of it and lands at 35. In both cases x comes from the spine.
  ExpectNear(MapPoint(folded, flat, OnSkin(70, 60)), {70, 90, 0}, 1e-6);
  ExpectNear(MapPoint(folded, flat, OnSkin(70, 5)), {70, 35, 0}, 1e-6);
}

// The second run has other inputs, and lays all of them anew.
TEST_F(UnFoldingOperator, RunsAgainWithOtherInputs) {
  const auto unfolding = Prepare(Folded, Flat, MakeVertex(OnSkin(50, 30)));
  ZorRawColldouble angles, abscissae;
  angles.Append(M_PI / 6);
  unfolding->SetCompensation(1, angles, abscissae);
  // The last input has the same place as the one before, so a run with nothing new is covered too.
  for (const double across : {30.0, 60.0, 60.0}) {
    unfolding->SetBodyToTransform(MakeVertex(OnSkin(50, across)));
    unfolding->Run();
    const ZorMathPoint image = CellOf<ZorVertex>(unfolding->GetResult())->GetMathPoint();
    EXPECT_NEAR(image.Y, across, 1e-6);
    // Points slide along the spine by the sine of the angle, here one half: 30 across gives 15,
    // and 60 gives 30. The distance from the spine stays as it is, and the direction of the slide
    // is left open.
    EXPECT_NEAR(std::abs(image.X - 50), across / 2, 1e-6);
  }
  // The body is still the last of the loop, 60 across. With compensation off and the flat
  // reference moved to y = 10 its image must be (50, 70, 0); a slide or a curve kept from an
  // earlier run would show.
  unfolding->SetCompensation(0, angles, abscissae);
  unfolding->SetRefCurves(Spine, MakePolyline({{0, 10, 0}, {200, 10, 0}}));
  unfolding->SetMAPVectors({0, 1, 0}, {0, 0, 1});
  unfolding->Run();
  ExpectNear(CellOf<ZorVertex>(unfolding->GetResult())->GetMathPoint(), {50, 70, 0}, 1e-6);
}

// A compensated wire comes back as it was.
TEST_F(UnFoldingOperator, CompensatesThereAndBack) {
  ZorRawColldouble angles, abscissae;
  for (const double angle : {0.2, 0.5}) angles.Append(angle);
  const auto map = [&](const State& from, const State& to, ZorBody* wire, int sense) {
    const auto unfolding = Prepare(from, to, wire);
    // The sense tells the compensation which way the mapping goes: 1 from folded to flat, 2 back.
    // It has to agree with the order of the two states.
    unfolding->SetWhichSens(sense);
    unfolding->SetCompensation(1, angles, abscissae);
    unfolding->Run();
    ZorBody* part = nullptr;
    unfolding->GetRelimitedWire(part);
    EXPECT_TRUE(Factory->Contains(part));
    return unfolding->GetResult();
  };
  // Mapping a flat line first gives a wire that truly lies on the skin, so that nothing is lost by
  // projection when it is carried.
  ZorBody* const wire = Map(Flat, Folded, MakePolyline({{80, 10, 0}, {120, 60, 0}}));
  const ZorBody* const back = map(Flat, Folded, map(Folded, Flat, wire, 1), 2);
  const std::vector<ZorMathPoint> expected = PointsOf(wire, 20), found = PointsOf(back, 20);
  // Each edge gives 21 points, so equal counts mean that the wire has come back with as many edges
  // as before.
  ASSERT_EQ(found.size(), expected.size());
  ExpectNear(found.front(), expected.front(), 1e-4);
  ExpectNear(found.back(), expected.back(), 1e-4);
  EXPECT_NEAR(LengthOf(back), LengthOf(wire), 1e-3);
}

// Once sections were turned by the angle: points slide by its tangent.
TEST_F(UnFoldingOperator, OlderLevelsSlideByTheTangent) {
  Data = ZorTopData(
      ZorHandle<ZorSoftwareConfiguration>::Adopt(new ZorSoftwareConfiguration(ZorQelVersionLevel_UnFoldedAero_Compensation - 1)),
      Journal);
  ZorRawColldouble angles, abscissae;
  angles.Append(0.4);
  const auto map = [&](const State& from, const State& to, const ZorMathPoint& point, int sense) {
    const auto unfolding = Prepare(from, to, MakeVertex(point));
    unfolding->SetWhichSens(sense);
    unfolding->SetCompensation(1, angles, abscissae);
    unfolding->Run();
    return CellOf<ZorVertex>(unfolding->GetResult())->GetMathPoint();
  };
  // At 30 across, an angle of 0.4 moves the point by 30 tan(0.4), about 12.68, along the spine and
  // leaves its y alone.
  const ZorMathPoint there = map(Folded, Flat, OnSkin(100, 30), 1);
  EXPECT_NEAR(std::abs(there.X - 100), 30 * std::tan(0.4), 1e-6);
  EXPECT_NEAR(there.Y, 30, 1e-6);
  ExpectNear(map(Flat, Folded, there, 2), OnSkin(100, 30), 1e-6);
  // Lists count from 1, so this replaces the only angle, which the lambda sees by reference. A
  // right angle has no finite tangent and must be refused.
  angles[1] = M_PI / 2;
  EXPECT_EQ(ErrorOf([&] { map(Folded, Flat, OnSkin(100, 30), 1); }), "TopOpInUnFoldedAero_ERR_6900");
}

// What a caller of the engine may ask beside whole bodies.
TEST_F(UnFoldingOperator, EngineStepByStep) {
  ZorUnFoldedAeroDataTransfo data(&Data);
  SetStates(data, Folded, Flat);
  // The data have to be initialized before the engine can use them; 1 means that they are ready.
  ASSERT_EQ(data.InitTransfo(), 1);
  ZorUnFoldedAeroOperator engine(Factory, &Data);
  const ZorMathPoint point = OnSkin(70, 40);
  const double from[] = {point.X, point.Y, point.Z};
  double to[3];
  ZorUnFoldedVertex* foot = nullptr;
  // The vectors pair z on the skin with minus y on the flat form. A point 40 across therefore
  // lands at y = -40, which is accepted though the sheet itself has only positive y.
  ZorMathVector flatSide(0, -1, 0), side(0, 0, 1), *flatVector = &flatSide, *vector = &side;
  EXPECT_EQ(engine.MAPPoint(from, to, foot, data, flatVector, vector), RC_MapPointOK);
  ExpectNear({to[0], to[1], to[2]}, {70, -40, 0}, 1e-6);  // the vectors pair the other side

  ZorBody *const wire = MakePolyline({OnSkin(10, 20), OnSkin(100, 20), OnSkin(190, 20)}), *image = nullptr;
  EXPECT_EQ(engine.MAPBody(wire, image, data), S_OK);
  ASSERT_TRUE(image);
  ZorMathSetOfPointsND *points = nullptr, *feet = nullptr, *passages = nullptr;
  ZorCurve* const curve = CellOf<ZorEdge>(wire, 2)->GetEdgeCurve()->GetReferenceCurve();
  // The wire has two edges, counted from 1, so number 3 has to fail while number 2 delivers its
  // points.
  EXPECT_EQ(data.GetMarchOf3DPointsFromEdgeNumber(3, curve, points, feet, passages, 1), E_FAIL);
  ASSERT_EQ(data.GetMarchOf3DPointsFromEdgeNumber(2, curve, points, feet, passages, 1), S_OK);
  ASSERT_EQ(points->GetNumberOfPoints(), feet->GetNumberOfPoints());
  ZorMathSetOfPointsNDTwoTangents images(3);
  // Without the skin's vector the images lie on the sheet's own side, at y = 20 and not mirrored.
  vector = nullptr;
  EXPECT_EQ(engine.MAPPointS(*points, curve, feet, images, data, flatVector, vector), S_OK);
  ASSERT_EQ(images.GetNumberOfPoints(), points->GetNumberOfPoints());
  for (int i = 0; i < images.GetNumberOfPoints(); i++) EXPECT_NEAR(images.GetPoint(i)[1], 20, 1e-6);
}

// Points beyond the reference curves count from sections at their ends, or from the caller's wires.
TEST_F(UnFoldingOperator, WiresAtTheEnds) {
  ZorUnFoldedAeroDataTransfo data(&Data);
  SetStates(data, {Skin, MakePolyline({{60, 100, 0}, {140, 100, 0}})}, {Sheet, MakePolyline({{60, 0, 0}, {140, 0, 0}})});
  // With 0 the data make no wires at the ends, and the engine has to work from sections there.
  // With 1 further down they make them, and the images must not change.
  ASSERT_EQ(data.InitTransfo(0), 1);
  EXPECT_FALSE(data.GetC1_FD() || data.GetC2_FP());
  const ZorUnFoldedAeroOperator engine(Factory, &Data);
  const auto carry = [&](double along) {
    const ZorMathPoint point = OnSkin(along, 40);
    const double from[] = {point.X, point.Y, point.Z};
    double to[] = {0, 0, 0};
    ZorMathVector *flatVector = nullptr, *vector = nullptr;
    EXPECT_EQ(engine.MAPPointFromCi_FD(from, to, data, flatVector, vector), S_OK);
    return ZorMathPoint(to[0], to[1], to[2]);
  };
  ExpectNear(carry(20), {20, 40, 0}, 1e-6);
  ASSERT_EQ(data.InitTransfo(1), 1);
  ASSERT_TRUE(data.GetC1_FD() && data.GetC2_FD() && data.GetC1_FP() && data.GetC2_FP());
  // The first wire is the section at x = 60 over the whole quarter, 50 pi long. The last one on
  // the flat form stands at x = 140.
  EXPECT_NEAR(LengthOf(data.GetC1_FD()), 50 * M_PI, 1e-3);
  EXPECT_NEAR(data.GetC2_FP()->GetBoundingBox().GetLow().X, 140, 1e-6);
  ExpectNear(carry(20), {20, 40, 0}, 1e-6);
  ExpectNear(carry(175), {175, 40, 0}, 1e-6);
  // The caller's wire stands at 50 instead of 60 and runs the other way. A point at 20 is 40
  // before the folded section, so its image moves to 50 - 40 = 10, while y stays 40 whatever the
  // sense of the wire.
  data.SetC1_FP(MakePolyline({{50, 50 * M_PI, 0}, {50, 0, 0}}));
  ExpectNear(carry(20), {10, 40, 0}, 1e-6);

  ZorBody *first = nullptr, *last = nullptr;
  EXPECT_EQ(data.Ci_FDFP(Factory, Arc(gp::XOY(), 20, 0, 2 * M_PI), Sheet, first, last), S_OK);
  EXPECT_FALSE(first || last) << "a closed wire has no ends";
}

// Lengths count on the extended skin, and what the caller says of curves and vectors is looked at.
TEST_F(UnFoldingOperator, WhatTheDataKnow) {
  // The skin reaches only 30 across, while the point below lies at 140. It can be measured only on
  // the wider skin that is set later, which reaches 150.
  ZorBody* const part = Patch(new Geom_CylindricalSurface(Axes, 100), 0, 0.3, 0, 200);
  ZorUnFoldedAeroDataTransfo data(&Data);
  // The flat reference floats 5 above its sheet, so the claim made for it below is untrue, while
  // the one for the folded curve holds.
  SetStates(data, {part, Spine}, {Sheet, MakePolyline({{0, 0, 5}, {200, 0, 5}})});
  data.SetBTL_FD_LyingOn_Sur_FD(1);
  data.SetBTL_FP_LyingOn_Sur_FP(1);
  ASSERT_EQ(data.InitTransfo(), 1);
  // Until a caller sets an extended skin, the skin itself stands in for it.
  EXPECT_EQ(data.GetSur_FDX(), part);
  data.SetSur_FDX(Patch(new Geom_CylindricalSurface(Axes, 100), 0, 1.5, 0, 200));
  ZorUnFoldedAeroOperator engine(Factory, &Data);
  engine.SetQIntersection(1);
  const ZorMathPoint point = OnSkin(70, 140);
  const double from[] = {point.X, point.Y, point.Z};
  double to[] = {0, 0, 0};
  ZorUnFoldedVertex* foot = nullptr;
  ZorMathVector *flatVector = nullptr, *vector = nullptr;
  EXPECT_EQ(engine.MAPPoint(from, to, foot, data, flatVector, vector), RC_MapPointOK);
  ExpectNear({to[0], to[1], to[2]}, {70, 140, 0}, 1e-6);
  // What the caller claims is checked: the true statement is kept and the untrue one is withdrawn.
  EXPECT_TRUE(data.IsBTL_FD_LyingOn_Sur_FD());
  EXPECT_FALSE(data.IsBTL_FP_LyingOn_Sur_FP());

  // A vector along the spine can't tell one side from the other, so it isn't stable; one across
  // the spine is.
  for (const bool isAcross : {false, true}) {
    const auto unfolding = Prepare({Skin, Spine, nullptr, isAcross ? ZorMathDirection(0, 0, 1) : ZorMathDirection(1, 0, 0)},
                                   {Sheet, FlatSpine, nullptr, ZorMathDirection(0, 1, 0)}, MakeVertex(OnSkin(70, 40)));
    unfolding->Run();
    ZorUnFoldedAeroDataTransfo* used = nullptr;
    unfolding->GetDataTransfo(used);
    EXPECT_EQ(used->GetMAPVectorStable() != 0, isAcross);
  }
}

// An edge gives way to what lies there on the target shell.
TEST_F(UnFoldingOperator, CellsOfTheOtherShell) {
  ZorUnFoldedAeroDataTransfo data(&Data);
  const ZorUnFoldedAeroOperator engine(Factory, &Data);
  ZorEdge* border = nullptr;
  for (ZorEdge* const edge : Skin->GetCells<ZorEdge>())
    if (edge->GetBoundingBox().GetHigh().Y < 1) border = edge;  // along x, at the end of the quarter
  ASSERT_TRUE(border);
  ZorBody *const wire = ZorTopBuilder(Factory).CreateBody(ZorListPtr<ZorCell>(border)), *const image =
                                                                                            MakePolyline({{150, 50 * M_PI, 0},
                                                                                                          {20, 50 * M_PI, 0}});
  ZorMathSetOfPointsNDTwoTangents points(3);
  for (const double x : {150.0, 100.0, 20.0}) points.AddPoint(ZorMathPoint(x, 50 * M_PI, 0));
  // The border is an edge of Skin but not of Sheet, so only a start at Skin finds an equivalent.
  // Otherwise the call fails and leaves the cell as it was.
  for (ZorBody* const start : {Sheet, Skin}) {
    ZorCell* cell = CellOf<ZorEdge>(image);
    short orientation = 1;
    EXPECT_EQ(engine.FindEquivalentCellBetweenTwoShell(cell, 1, &points, orientation, data, wire, start, Sheet),
              start == Skin ? S_OK : E_FAIL);
    const auto* const edge = static_cast<const ZorEdge*>(cell);
    // Even when it is replaced, the edge is only as long as the image, 150 - 20 = 130, and not the
    // whole 200 of the sheet's border.
    EXPECT_NEAR(edge->GetLength(), 130, 1e-6);
    EXPECT_EQ(cell != CellOf<ZorEdge>(image), start == Skin);
    // The edge that was found may run against the image. The orientation tells: with 1 it starts
    // at x = 150, otherwise at 20.
    EXPECT_EQ(edge->GetStartVertex()->GetMathPoint().X > 100, orientation == 1);
  }
}

// At the centre of the spine's bend all sections meet: what touches it comes back the way it went there.
TEST_F(UnFoldingOperator, WiresThatRunBack) {
  // The straight spine is 25 pi long, like the quarter circle of radius 50 in the bent state. The
  // side there points to the centre, so y = 50 on the flat form is the centre itself.
  const State straight{Rectangle(-10, 90, -10, 100), MakePolyline({{0, 0, 0}, {25 * M_PI, 0, 0}}), nullptr,
                       ZorMathDirection(0, 1, 0)};
  const State bent{Rectangle(-100, 100, -100, 100), Arc(gp::XOY(), 50, 0, M_PI / 2), nullptr, ZorMathDirection(-1, -1, 0)};
  // The wire is an arc of radius 40 with its highest point at the given top, above the middle of
  // the spine. A top of 40 keeps 10 away from the centre, and one of 50 touches it.
  const auto run = [&](double top, double to, short level = ZorQelVersionLevel_UnFoldedAero_Twist) {
    Data = ZorTopData(ZorHandle<ZorSoftwareConfiguration>::Adopt(new ZorSoftwareConfiguration(level)), Journal);
    const auto unfolding =
        Prepare(straight, bent, Arc(gp_Ax2(gp_Pnt(12.5 * M_PI, top - 40, 0), gp::DZ()), 40, M_PI / 2 - 0.6, M_PI / 2 + to));
    unfolding->SetWarningMode(701);
    unfolding->Run();
    ZorTopOpInError* const warning = unfolding->GetWarning();
    if (!warning) return std::string();
    ZorListPtr<ZorQelDiagnosis> diagnoses;
    warning->GetDiagnosisList(diagnoses, 1);
    // The key is copied into a string before the warning is flushed.
    const std::string key = diagnoses[1]->GetMsgId();
    warning->Flush();
    return key;
  };
  EXPECT_EQ(run(40, 0.6), "");
  // This arc ends about 0.8 after its highest point, so it touches the centre near its end and
  // only a warning comes. Where it runs on for a longer stretch on both sides, the run fails.
  EXPECT_EQ(run(50, 0.02), "TopOpInUnFoldedAero_ERR_6912");
  EXPECT_EQ(ErrorOf([&] { run(50, 0.6); }), "TopOpInUnFoldedAero_ERR_6911");
  EXPECT_EQ(run(50, 0.6, ZorQelVersionLevel_UnFoldedAero_Twist - 1), "") << "nobody looked once";
}

// Once a wire was carried whole when nothing was told about its feet.
TEST_F(UnFoldingOperator, OlderLevelsCarryWholeWires) {
  const State folded{Skin, MakePolyline({{60, 100, 0}, {140, 100, 0}})}, flat{Sheet, MakePolyline({{60, 0, 0}, {140, 0, 0}})};
  Data = ZorTopData(
      ZorHandle<ZorSoftwareConfiguration>::Adopt(new ZorSoftwareConfiguration(ZorQelVersionLevel_UnFoldedAero_Iteratif - 1)),
      Journal);
  const auto unfolding = Prepare(folded, flat, MakePolyline({OnSkin(10, 50), OnSkin(190, 50)}));
  unfolding->Run();
  EXPECT_NEAR(LengthOf(unfolding->GetResult()), 180, 1e-3);
  // The pair names a place on the wire and its foot on the reference, both at x = 100. Once the
  // foot is known, the older level too cuts the wire to the 80 over the spine.
  unfolding->SetInitPoint(MakeVertex(OnSkin(100, 50)), MakeVertex({100, 100, 0}));
  unfolding->Run();
  EXPECT_NEAR(LengthOf(unfolding->GetResult()), 80, 3e-3);
}

// They are read while the library is loaded, so each case needs a process of its own.
TEST_F(UnFoldingOperator, DebugSwitches) {
  // In this style the child process starts the test program anew, so the library is loaded again
  // and reads the variables that were set before.
  GTEST_FLAG_SET(death_test_style, "threadsafe");
  constexpr short old = ZorQelVersionLevel_UnFoldedAero_Iteratif - 1, newest = ZorQelVersionLevel_UnFoldedAero_MapPointFix;
  // The values are single bits, so one exit code can carry any mixture of the three findings.
  enum Answer { HasEnds = 1, FollowsSpine = 2, IsDense = 4 };
  const auto run = [&](short level) {
    Data = ZorTopData(ZorHandle<ZorSoftwareConfiguration>::Adopt(new ZorSoftwareConfiguration(level)), Journal);
    // The spines have the same shape as the references but are given separately, and the wire runs
    // right along the reference.
    const auto unfolding =
        Prepare({Skin, MakePolyline({{0, 100, 0}, {200, 100, 0}}), Spine},
                {Sheet, MakePolyline({{0, 0, 0}, {200, 0, 0}}), FlatSpine}, MakePolyline({{50, 100, 0}, {90, 100, 0}}));
    unfolding->Run();
    ZorUnFoldedAeroDataTransfo* data = nullptr;
    unfolding->GetDataTransfo(data);
    const auto* const points = data->GetListOfMarchOf3DPointsFD();
    // The count of points is looked at only if the list exists, and then on the first edge alone.
    return (data->GetC1_FD() ? HasEnds : 0) + (points ? FollowsSpine : 0) +
           (points && (*points)[1]->GetNumberOfPoints() > 50 ? IsDense : 0);
  };
  // Answers are sums of bits: points along the spine that are dense as well give 2 + 4 = 6. The
  // switch that turns the improvement off wins when both are set, which leaves only the ends.
  const struct {
    short Level;
    std::vector<const char*> Names;
    int Answer;
  } cases[] = {
      {newest, {}, FollowsSpine},
      {newest, {"ForceUnQuickComputation"}, FollowsSpine + HasEnds},
      {old, {}, HasEnds},
      {old, {"ForceQuickComputation"}, FollowsSpine},
      {old, {"UnFoldedAero_ForceQualityImprovement"}, FollowsSpine + HasEnds},
      {old, {"UnFoldedAero_QualityImprovementMarching"}, FollowsSpine + HasEnds},
      {old, {"UnFoldedAero_QualityImprovementMarching", "UnFoldedAero_DesactivateQualityImprovement"}, HasEnds},
      {old, {"ForceQuickComputation", "UnFoldedAero_ForceBestPreciseMode"}, FollowsSpine + IsDense},
  };
  // This one is set for all the cases, also for those that name no switch.
  setenv("ZorMathDebugMode", "1", 1);
  for (const auto& one : cases) {
    for (const char* const name : one.Names) setenv(name, "1", 1);
    // Leaving by _Exit hands over the answer at once, without running destructors or handlers in
    // the child.
    EXPECT_EXIT(std::_Exit(run(one.Level)), testing::ExitedWithCode(one.Answer), "");
    // A switch left set would reach the processes of the cases that follow.
    for (const char* const name : one.Names) unsetenv(name);
  }
  unsetenv("ZorMathDebugMode");
}

// A wire that was made on the way isn't handed out when the run fails after that.
TEST_F(UnFoldingOperator, FailedRunsNameNoWire) {
  // The flat spine has a right-angled corner while the folded one is straight. Their edges agree
  // in number and length, 10 and 20, so the curves are accepted, but some lines can't be carried
  // across the corner.
  const State flat{Sheet, MakePolyline({{0, 0, 0}, {200, 0, 0}}), MakePolyline({{80, 0, 0}, {90, 0, 0}, {90, 20, 0}})};
  const State folded{Skin, Spine, MakePolyline({{80, 100, 0}, {90, 100, 0}, {110, 100, 0}})};
  ZorRawColldouble angles, abscissae;
  angles.Append(0.4);
  int failed = 0;
  for (const double across : {5.0, 30.0, 80.0, 140.0}) {
    const auto unfolding = Prepare(flat, folded, MakePolyline({{20, across, 0}, {180, across, 0}}));
    unfolding->SetActivateC1Check(0);
    unfolding->SetWhichSens(2);
    unfolding->SetCompensation(1, angles, abscissae);
    const bool hasFailed = !ErrorOf([&] { unfolding->Run(); }).empty();
    ZorBody* wire = nullptr;
    unfolding->GetRelimitedWire(wire);
    // Either the run succeeds and names its wire, or it fails and names none, even if it had
    // already made one.
    EXPECT_EQ(wire == nullptr, hasFailed);
    EXPECT_TRUE(!wire || Factory->Contains(wire));
    failed += hasFailed;
  }
  // At least one of the lines has to fail, or the check above would never have seen the case it is
  // meant for.
  EXPECT_GT(failed, 0);
}

// Laws share out lengths: over the whole wire, edge by edge, or by places that a mapping has left.
TEST_F(UnFoldingOperator, ReportLaws) {
  // The folded edges are 10 and 30 long, the flat ones 60 and 20. The shares differ so much that
  // each law gives an answer of its own.
  ZorBody *const folded = MakePolyline({{0, 0, 0}, {10, 0, 0}, {40, 0, 0}}), *const flat = MakePolyline(
                                                                                 {{0, 0, 0}, {60, 0, 0}, {80, 0, 0}});
  const auto carry = [&](ZorUnFoldedAeroReportLaw* law, double x, bool back = false) {
    // The law is taken over here and deleted after one use, which is why each call makes a new
    // one.
    const std::unique_ptr<ZorUnFoldedAeroReportLaw> owner(law);
    ZorUnFoldedVertex place(Factory);
    place.PointBody = MakeVertex({x, 0, 0});
    ZorUnFoldedVertex* found = nullptr;
    back ? law->ReportFPToFD(&place, found) : law->ReportFDToFP(&place, found);
    place.Reset();
    const ZorOwnUnFoldedVertex carried(found);
    // When no place is found the answer is -1, which none of the wires can yield, as their x
    // starts at 0.
    return carried ? CellOf<ZorVertex>(carried->PointBody)->GetMathPoint().X : -1;
  };
  const auto make = [&](auto create) { return create(Factory, Newest, folded, flat); };
  // Over the whole wire, 10 of 40 is a quarter, and a quarter of 80 is 20.
  EXPECT_NEAR(carry(make(ZorCreateUnFoldedAeroGlobalReportLaw), 10), 20, 1e-9);
  // Edge by edge, 5 is the middle of the first edge and goes to 30, the middle of its partner. In
  // the same way 25 is halfway along the second edge and goes to 70.
  EXPECT_NEAR(carry(make(ZorCreateUnFoldedAeroIsotopologicalReportLaw), 5), 30, 1e-9);
  EXPECT_NEAR(carry(make(ZorCreateUnFoldedAeroIsotopologicalReportLaw), 25), 70, 1e-9);
  EXPECT_NEAR(carry(make(ZorCreateUnFoldedAeroIsotopologicalReportLaw), 70, true), 25, 1e-9);
  // No places have been left on the edges yet, so this law finds nothing. The global law finds
  // nothing either when one of its wires is missing.
  EXPECT_EQ(carry(make(ZorCreateUnFoldedAeroCCVMapping3DReportLaw), 5), -1);
  EXPECT_EQ(carry(ZorCreateUnFoldedAeroGlobalReportLaw(Factory, Newest, nullptr, flat), 5), -1);

  // Points on both edges of a pair, spaced unevenly.
  const auto leave = [](const ZorBody* wire, int edge, const std::vector<double>& places) {
    ZorMathSetOfPointsND points(3);
    for (const double x : places) points.AddPoint(ZorMathPoint(x, 0, 0));
    ZorUnFoldedAeroArrayUtilities::CreateArrayAttribute(CellOf<ZorEdge>(wire, edge), points);
  };
  leave(folded, 1, {0, 5, 10});
  leave(flat, 1, {0, 10, 60});
  // The place at 5 lies on the first edge, which has its points, and still nothing is found: the
  // second pair has none so far.
  EXPECT_EQ(carry(make(ZorCreateUnFoldedAeroMapping3DReportLaw), 5), -1);
  leave(folded, 2, {10, 40});
  leave(flat, 2, {60, 80});
  // The place at 5 is listed and goes to its partner at 10. Between listed places the law
  // interpolates: 7.5 is halfway from 5 to 10 and goes to 35, halfway from 10 to 60.
  EXPECT_NEAR(carry(make(ZorCreateUnFoldedAeroMapping3DReportLaw), 5), 10, 1e-9);
  EXPECT_NEAR(carry(make(ZorCreateUnFoldedAeroMapping3DReportLaw), 7.5), 35, 1e-9);
  EXPECT_NEAR(carry(make(ZorCreateUnFoldedAeroMapping3DReportLaw), 35, true), 7.5, 1e-9);
  leave(folded, 2, {40, 20, 10});  // in the sense of an edge that runs against the wire
  leave(flat, 2, {80, 65, 60});
  // Both lists run backwards now, so 20 has to be found between falling values; its partner is 65.
  EXPECT_NEAR(carry(make(ZorCreateUnFoldedAeroMapping3DReportLaw), 20), 65, 1e-9);
}

// A wire and its image know which of their places belong together: later they are spines whose lengths run differently.
TEST_F(UnFoldingOperator, MappedWiresAreSpines) {
  const auto mapping = Prepare(Folded, Flat, MakePolyline({OnSkin(10, 20), OnSkin(190, 20)}));
  // With mapping switched on, the run leaves the matching places on the relimited wire and on its
  // image, where the law below picks them up.
  mapping->SetActivateMapping(1);
  mapping->Run();
  ZorBody* wire = nullptr;
  mapping->GetRelimitedWire(wire);
  ZorBody* const image = mapping->GetResult();
  const auto carry = [&](double x) {
    const std::unique_ptr<ZorUnFoldedAeroReportLaw> law(ZorCreateUnFoldedAeroCCVMapping3DReportLaw(Factory, Newest, wire, image));
    ZorUnFoldedVertex place(Factory);
    place.PointBody = MakeVertex(OnSkin(x, 20));
    ZorUnFoldedVertex* found = nullptr;
    EXPECT_EQ(law->ReportFDToFP(&place, found), S_OK);
    place.Reset();
    const ZorOwnUnFoldedVertex carried(found);
    return carried ? CellOf<ZorVertex>(carried->PointBody)->GetMathPoint() : ZorMathPoint();
  };
  ExpectNear(carry(70), {70, 20, 0}, 1e-6);
  // As reference curves the two lie 20 across. The point at 60 is 40 beyond, and 20 + 40 gives 60
  // again on the flat form.
  ExpectNear(MapPoint({Skin, wire, nullptr, ZorMathDirection(0, 0, 1)}, {Sheet, image, nullptr, ZorMathDirection(0, 1, 0)},
                      OnSkin(70, 60)),
             {70, 60, 0}, 1e-6);
  // A curve that carries such places can't be paired with a plain one that has none.
  EXPECT_EQ(ErrorOf([&] { Map({Skin, wire}, {Sheet, FlatSpine}, MakeVertex(OnSkin(70, 60))); }), "TopOpInUnFoldedAero_ERR_6905");
}

// What runs on an edge of one shell gets on that of the other.
TEST_F(UnFoldingOperator, FollowsEdgesOfShells) {
  // Edges are told apart by the point in the middle of their range, since their order in the body
  // isn't something to rely on.
  const auto edgeAt = [](const ZorBody* shell, const ZorMathPoint& middle) {
    ZorEdge* found = nullptr;
    for (ZorEdge* edge : shell->GetCells<ZorEdge>()) {
      ZorCrvParam param;
      param.SetParam(0.5, edge->GetLimits());
      if (edge->GetEdgeCurve()->Eval(param).Point.DistanceTo(middle) < 1e-3) found = edge;
    }
    return found;
  };
  // This is the far border of the quarter, at angle pi / 2, and its partner at y = 50 pi on the
  // sheet.
  ZorEdge *const top = edgeAt(Skin, {100, 0, 100}), *const flatTop = edgeAt(Sheet, {100, 50 * M_PI, 0});
  ASSERT_TRUE(top && flatTop);
  const auto unfolding = Prepare(Folded, Flat, ZorTopBuilder(Factory).CreateBody(ZorListPtr<ZorCell>(top)));
  unfolding->SetShellStart(Skin);
  unfolding->SetShellTarget(Sheet);
  unfolding->Run();
  // The image has to use the very curve of the sheet's edge, so the pointers are compared and not
  // just positions.
  EXPECT_EQ(CellOf<ZorEdge>(unfolding->GetResult())->GetEdgeCurve(), flatTop->GetEdgeCurve());
  unfolding->SetBodyToTransform(ZorTopBuilder(Factory).CreateBody(ZorListPtr<ZorCell>(top->GetStartVertex())));
  unfolding->Run();
  ExpectNear(CellOf<ZorVertex>(unfolding->GetResult())->GetMathPoint(), {top->GetStartVertex()->GetMathPoint().X, 50 * M_PI, 0},
             1e-6);
}

// Replayed in another process, with the law that the caller gave.
TEST_F(UnFoldingOperator, Replays) {
  const std::unique_ptr<ZorUnFoldedAeroReportLaw> law(ZorCreateUnFoldedAeroGlobalReportLaw(Factory, Newest, Spine, FlatSpine));
  const auto mapped = Prepare(Folded, Flat, MakePolyline({OnSkin(10, 20), OnSkin(190, 20)}));
  // The operator gets a plain pointer; the law still belongs to the test and has to live until the
  // run is over.
  mapped->SetReportLaw(law.get());
  const auto compensated = Prepare(Folded, Flat, MakeVertex(OnSkin(50, 30)));
  ZorRawColldouble angles, abscissae;
  angles.Append(0.5);
  compensated->SetCompensation(1, angles, abscissae);
  const std::unique_ptr<ZorTopOperator> projection(
      ZorCreateProjectionWireWire(Factory, &Data, MakePolyline({{50, 90, 0}, {250, 90, 0}}), Spine));
  const std::unique_ptr<ZorTopCompensation> shear(ZorCreateTopCompensation(Factory, &Data, Sheet, FlatSpine));
  shear->SetAngleCompensation(angles, abscissae);
  shear->SetBodyToCompensate(MakePolyline({{10, 20, 0}, {60, 70, 0}, {90, 20, 0}}));
  shear->SetApplyMode(2);
  // The four operators run inside the recorder, so the report has to account for exactly four.
  const std::string report = ReplayElsewhere([&] {
    mapped->Run();
    compensated->Run();
    projection->Run();
    shear->Run();
  });
  if (report.empty()) GTEST_SKIP() << "the replay program is not built";
  EXPECT_EQ(report, "4 the same, 0 different, 0 refused");
}

// An input that has a name, as from an earlier record, keeps it.
TEST_F(UnFoldingOperator, RecordsNameTheirInputs) {
  ZorBody *const point = MakeVertex(OnSkin(50, 30)), *const flatPoint = MakeVertex({10, 20, 0});
  // The operator is gone at the end of this statement without having run. The names stay with the
  // bodies, where they are read below.
  Prepare(Folded, Flat, point)->RequireDefinitionOfInputAndOutputObjects();
  const std::unique_ptr<ZorTopCompensation> shear(ZorCreateTopCompensation(Factory, &Data, Flat.Skin, Flat.Reference));
  shear->SetBodyToCompensate(flatPoint);
  shear->RequireDefinitionOfInputAndOutputObjects();
  const std::pair<const ZorBody*, const char*> names[] = {{point, "iBodyToTransform"},
                                                          {Folded.Skin, "iBodyFDSurfSupport"},
                                                          {Flat.Reference, "iBodyFPRefCurve"},
                                                          {flatPoint, "pBodyToCompensate"}};
  for (const auto& [body, name] : names) EXPECT_STREQ(body->GetName(), name);
}

// Records of every version that there was: each has some fields and bodies more than the one before.
TEST_F(UnFoldingOperator, ReadsOlderRecords) {
  // Version 7 is newer than the reader knows, so loading must give null; 1 to 6 have to load and
  // run.
  for (const short version : {1, 2, 3, 4, 5, 6, 7}) {
    SCOPED_TRACE(version);
    const auto written = Prepare(Folded, Flat, MakePolyline({OnSkin(10, 20), OnSkin(190, 20)}));
    written->SetShellStart(Skin);
    written->SetShellTarget(Sheet);
    // Older versions have no place for spines or starting points, so these are set only from the
    // version that can tell of them.
    if (version >= 3) written->SetSpnCurves(Spine, FlatSpine);
    if (version >= 4) written->SetInitPoint(MakeVertex(OnSkin(10, 20)), MakeVertex({10, 100, 0}));
    written->Run();
    ZorQelStream record(Factory);
    // The qualified call writes only the part of the base class. The operator's own fields follow
    // by hand, in the layout of the version under test.
    written->ZorTopOperator::WriteInput(record);
    record.OpenWriteStreamHeader(1);
    record.WriteShort("iVersion", version);
    record.WriteBoolean("IsMAPVector", false);
    for (int i = 0; i < 3; i++) record.WriteLong("", 0);  // no compensation
    record.WriteBoolean("", false);
    if (version >= 2) record.WriteBoolean("", true);
    for (int i = 0; i < 3 && version >= 3; i++) record.WriteBoolean("", true);  // spines and shells
    record.WriteShort("", 1);
    record.WriteBoolean("", false);
    record.WriteDouble("", -1);
    if (version >= 4) record.WriteBoolean("", true);
    if (version >= 5) record.WriteBoolean("", true);
    for (int i = 0; i < 2 && version >= 6; i++) record.WriteLong("", 0);  // a law that isn't known
    record.CloseWriteStreamHeader();
    ZorQelStream reader(record.GetBytes(), Factory);
    const std::unique_ptr<ZorTopUnFoldedAeroOperator> read(ZorLoadUnFoldedAeroOperator(reader));
    EXPECT_EQ(read != nullptr, version <= 6);
    if (!read) continue;
    std::ostringstream text;
    ZorQelOutput output(&text);
    read->Dump(output);
    const auto says = [&](const char* option) { return text.str().find(option) != std::string::npos; };
    // Each option may show up only from the version that brought its field; before that it keeps
    // its default.
    EXPECT_EQ(says("ActivateC1Check\t\t:TRUE"), version >= 2);
    EXPECT_EQ(says("SpineMode\t\t:TRUE"), version >= 3);
    EXPECT_EQ(says("Cheminement\t\t:TRUE"), version >= 4);
    EXPECT_EQ(says("ReportLaw\t\t:TRUE"), version >= 5);
    ZorBody* shell = nullptr;
    read->GetShellTarget(shell);
    // The target shell must be found for every version that loads, even for the first two, whose
    // fields say nothing of shells.
    EXPECT_EQ(shell, Sheet);
    read->Run();
    ExpectNear(CellOf<ZorVertex>(read->GetResult())->GetMathPoint(), {10, 20, 0}, 1e-4);
  }
}

// A replay tells how the wire was made, and how far it lies from the recorded one.
TEST_F(UnFoldingOperator, ReportsOnReplay) {
  const auto unfolding = Prepare(Flat, Folded, MakePolyline({{10, 20, 0}, {190, 120, 0}}));
  unfolding->Run();
  const auto reportOn = [&](ZorBody* recorded) {
    std::ostringstream text;
    ZorQelOutput report(&text);
    ZorTopCheckJournal journal(recorded);
    // Validation succeeds only when the recorded body is the result itself.
    EXPECT_EQ(unfolding->ValidateTopOutput(&journal, report), recorded == unfolding->GetResult());
    return text.str();
  };
  const std::string same = reportOn(unfolding->GetResult());
  const auto figureOf = [&](const std::string& name) {
    const std::size_t at = same.find("** " + name + " : ");
    // The six characters beside the name are the three of the stars and space before it and the
    // three of the colon with its spaces after it.
    return at == std::string::npos ? -1 : std::stod(same.substr(at + name.size() + 6));
  };
  EXPECT_NEAR(figureOf("Max Gap entre la Ref"), 0, 1e-6);
  EXPECT_EQ(figureOf("Nombre de Points Initial"), 5);
  const double made = figureOf("Nombre de Points avec Quintic");
  EXPECT_GT(made, 5);
  // The share of added points counts from the 5 initial ones: 8 points would be 3 more, or 60 per
  // cent, which is 8 * 20 - 100.
  EXPECT_EQ(figureOf("Pourcentage ajout"), made * 20 - 100);
  EXPECT_GT(figureOf("MaxGapPolyline"), 0.01);
  // This recorded wire has two edges and can't be measured against the result, so the distance is
  // given as -1.
  EXPECT_NE(reportOn(MakePolyline({OnSkin(10, 20), OnSkin(50, 20), OnSkin(190, 20)})).find("Ref : -1 mm"), std::string::npos);
  // Sections of a cylinder are arcs, those of an elliptic one aren't.
  EXPECT_NE(same.find("echec : OK."), std::string::npos);
  // The ellipse starts at y = 100 like the circle, so the spine still lies on the skin. Its
  // quarter is about 128 long, enough for a wire that goes up to 100 across.
  const Handle(Geom_Ellipse) ellipse = new Geom_Ellipse(Axes.Ax2(), 100, 60);
  unfolding->SetSurfSupports(Sheet, Patch(new Geom_SurfaceOfLinearExtrusion(ellipse, gp::DX()), 0, M_PI / 2, 0, 200));
  unfolding->SetBodyToTransform(MakePolyline({{10, 20, 0}, {190, 100, 0}}));
  unfolding->Run();
  EXPECT_NE(reportOn(unfolding->GetResult()).find("echec : KO."), std::string::npos);
}

// A replay tool finds the factory by its name, and it the library.
TEST_F(UnFoldingOperator, StreamFactory) {
  // The instance comes as a plain pointer, and Adopt takes over its reference so that it is
  // released at the end.
  const auto creation = ZorHandle<ZorICreateInstance>::Adopt(
      static_cast<ZorICreateInstance*>(ZorInstantiateInterface("ZorUnFoldedAeroStreamFactory", ZorICreateInstance::ClassId())));
  ASSERT_TRUE(creation);
  void* made = nullptr;
  EXPECT_EQ(creation->CreateInstance(&made), S_OK);
  const auto factory = ZorHandle<ZorUnFoldedAeroStreamFactory>::Adopt(static_cast<ZorUnFoldedAeroStreamFactory*>(made));
  ZorListVal<ZorString> ids;
  EXPECT_EQ(factory->GetAvailableOperators(ids), 0);
  ASSERT_EQ(ids.Size(), 3);
  EXPECT_STREQ(ids[1].GetText(), "UnFoldedAeroOperator");
  char* library = nullptr;
  factory->GetSharedlibOfOperator("CompensationOperator", library);
  // The name comes as an array that the caller has to delete, hence the owner.
  const std::unique_ptr<char[]> name(library);
  EXPECT_STREQ(library, "ZorBrindle");
}

// Whatever a run makes on its way goes.
TEST_F(UnFoldingOperator, LeavesNothingBehind) {
  Data = ZorTopData(Newest);
  ZorRawColldouble angles, abscissae;
  angles.Append(0.3);
  // The first line lies off the skin and runs on past its end at x = 200, so it has to be
  // projected and cut as well; the second lies on the skin already.
  ZorBody *const above = MakePolyline({{20, 90, 70}, {230, 60, 90}}), *const on = MakePolyline({OnSkin(10, 20), OnSkin(190, 20)});
  const auto run = [&](ZorBody* body, int compensation) {
    const auto unfolding = Prepare(Folded, Flat, body);
    unfolding->SetCompensation(compensation, angles, abscissae);
    unfolding->Run();
    // The result is taken away by hand, so whatever is still counted was left by the run,
    // including a relimited wire that nobody asked for.
    Factory->Remove(unfolding->GetResult(), 1);
  };
  for (ZorBody* body : {above, on, MakeVertex(OnSkin(50, 60)), MakeVertex({50, 70, 80})})
    for (const int compensation : {0, 1}) {
      run(body, compensation);  // faces keep what they learn
      // The count is taken after a first run with the same input, so that what is kept once
      // doesn't look like a leftover. A second run must add nothing.
      const int before = Factory->GetNumberOfObjects();
      run(body, compensation);
      EXPECT_EQ(Factory->GetNumberOfObjects(), before) << compensation;
    }
}
