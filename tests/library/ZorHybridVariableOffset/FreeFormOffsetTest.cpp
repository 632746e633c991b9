/*
 * Tests offsets in which some faces of a skin keep a constant distance while others, appended with
 * a null value, vary. Each test picks faces of a solid or a sheet, appends them in groups as sub
 * bodies of one base, runs the operator and then checks what it left: soundness, journal, area,
 * distances or warnings. Tests that pick faces by bounding boxes assert how many they found before
 * the run, because a box that matches nothing just gives an empty list. Tests that read a part are
 * skipped when it can't be had.
 */
#include <BRepBuilderAPI_MakeFace.hxx>
#include <BRepBuilderAPI_Sewing.hxx>
#include <BRepFilletAPI_MakeFillet.hxx>
#include <BRepGProp.hxx>
#include <BRep_Tool.hxx>
#include <GProp_GProps.hxx>
#include <TopExp_Explorer.hxx>
#include <TopoDS.hxx>
#include <set>

#include "library/ZorHybridVariableOffset/Fixture.h"
#include "search/ZorTopPropagationFace.h"
#include "support/MachinedParts.h"
#include "support/Models.h"
#include "support/Skins.h"
#include "topology/ZorTopTools.h"

// A wavy sheet in three strips: the first and the last are offset by constant values, the one between them varies.
TEST_F(HybridVariableOffset, AFreeFormSkinVariesBetweenConstantOnes) {
  const TopoDS_Shape sheet =
      MakeSheet([](double iX, double iY) { return gp_Pnt(120 * iX, 50 * iY, 6 * std::sin(5 * iX) * std::cos(2 * iY)); });
  const Handle(Geom_Surface) surface = BRep_Tool::Surface(TopoDS::Face(TopExp_Explorer(sheet, TopAbs_FACE).Current()));
  double low[2] = {}, high[2] = {};
  surface->Bounds(low[0], high[0], low[1], high[1]);
  BRepBuilderAPI_Sewing sewing;
  // The parameter range is cut into thirds, so the strips meet near X = 40 and 80 and their
  // middles lie near 20, 60 and 100.
  for (const int strip : {0, 1, 2}) {
    const double width = (high[0] - low[0]) / 3, from = low[0] + strip * width;
    sewing.Add(BRepBuilderAPI_MakeFace(surface, from, from + width, low[1], high[1], 1e-6).Face());
  }
  // Sewing makes neighbouring strips share their edges. As loose faces they would not form the
  // single domain that is asserted below.
  sewing.Perform();
  ZorBody* const base = ZorCreateBodyFromShape(Factory, sewing.SewedShape());
  ASSERT_EQ(base->GetNumberOfDomains(), 1);
  const auto offset = MakeOffset(base);
  for (ZorFace* face : base->GetCells<ZorFace>()) {
    const double middle = (face->GetBoundingBox().GetLow().X + face->GetBoundingBox().GetHigh().X) / 2,
                 value = middle < 60 ? 1 : 2;
    // Only the strip around X = 60 passes. It gets a null value, whatever was worked out above,
    // while the strips near 20 and 100 get 1 and 2.
    const bool isVariable = std::abs(middle - 60) < 10;
    offset->AppendSubBody(ZorTopBuilder(Factory).CreateBody(ZorListPtrZorCell(face)), 1, {}, isVariable ? nullptr : &value);
  }
  EXPECT_EQ(ErrorOf([&] { offset->Run(); }), "");
  ExpectSmoothlyJoined(offset->GetResult(), base);
  for (const auto& [point, distance] : MeasureDistances(offset->GetResult(), base)) {
    // The limits 38 and 82 stay 2 clear of the borders between the strips, as offset points also
    // shift a little along X. In between, any distance from 1 to 2 will do: 1.4 is compared with
    // itself and passes, 2.1 is compared with 2 and fails.
    const double asked = point.X < 38 ? 1 : point.X > 82 ? 2 : std::clamp(distance, 1., 2.);
    ASSERT_NEAR(distance, asked, 2e-3) << point.X << " " << point.Y;
  }
}

// The flat faces of each smooth skin keep one of two values, what is between them varies.
TEST_F(HybridVariableOffset, SkinsOfAPartAreOffsetSideBySide) {
  const TopoDS_Shape part = ReadPart("part-3");
  if (part.IsNull()) GTEST_SKIP() << "no parts";
  ZorBody* const solid = ZorCreateBodyFromShape(Factory, part);
  std::set<const ZorFace*> seen;
  int count = 0;
  for (ZorFace* start : solid->GetCells<ZorFace>()) {
    // A propagation collects a whole smooth skin from one face. Its other faces turn up later in
    // this loop and would start the same skin again.
    if (seen.contains(start)) continue;
    ZorTopPropagationFace propagation(Factory, nullptr, solid, start);
    propagation.Run();
    ZorListPtrZorFace flat, rest;
    for (ZorFace* face : propagation.GetFaces()) {
      seen.insert(face);
      (face->GetSurface()->IsATypeOf(ZorType::Plane) ? flat : rest).Append(face);
    }
    // A skin needs both kinds: flat faces to hold the constant values and others to vary between
    // them.
    if (flat.Size() == 0 || rest.Size() == 0) continue;
    SCOPED_TRACE(count++);
    ZorBody* const base = SkinOf(propagation.GetFaces(), solid);
    const auto offset = MakeOffset(base);
    const double values[] = {0.5, 0.75};
    // Each flat face is a sub body of its own, so neighbours in the list differ: the first gets
    // 0.75, the second 0.5, the third 0.75 again.
    for (int i = 1; i <= flat.Size(); i++) offset->AppendSubBody(SkinOf(flat[i], solid), 1, {}, &values[i % 2]);
    offset->AppendSubBody(SkinOf(rest, solid), 1, {}, nullptr);
    EXPECT_EQ(ErrorOf([&] { offset->Run(); }), "");
    ExpectSmoothlyJoined(offset->GetResult(), base);
    // Clamping a distance to the two values leaves it alone when it lies between them, so only
    // points below 0.495 or above 0.755 fail. This doesn't tell which flat face got which value.
    for (const auto& [point, distance] : MeasureDistances(offset->GetResult(), base))
      ASSERT_NEAR(distance, std::clamp(distance, values[0], values[1]), 5e-3);
  }
  // Guards against a loop that skips skins: if the propagation or the split into flat and other
  // faces changes, fewer offsets would be tried without notice.
  EXPECT_EQ(count, 9);
}

// Two faces of a part meet sharply, and the cuts there leave edges that are shorter than the gaps which joins may bridge.
TEST_F(HybridVariableOffset, ShortEdgesDontSpoilTheResult) {
  const TopoDS_Shape part = ReadPart("part-5");
  if (part.IsNull()) GTEST_SKIP() << "no parts";
  const ZorBody* const solid = ZorCreateBodyFromShape(Factory, part);
  // Both faces end at the same high X, so it is the low corner that tells them apart. Corner and X
  // must each match within 0.05.
  const auto faceFrom = [&](const ZorMathPoint& iLow) {
    return FacesIn(solid, [&](const ZorMathBox& iBox) {
      return iBox.GetLow().DistanceTo(iLow) < 0.05 && std::abs(iBox.GetHigh().X - 263.53) < 0.05;
    });
  };
  const ZorListPtrZorFace flat = faceFrom({155.49, -32.03, -72.39}), leaning = faceFrom({141.47, -69.85, -82.23});
  ZorListPtrZorFace both = flat;
  both.Append(leaning);
  // The two picks together must give two faces, or the sharp edge between them would not be in the
  // base.
  ASSERT_EQ(both.Size(), 2);
  const auto offset = MakeOffset(SkinOf(both, solid));
  const double half = 0.5;
  offset->AppendSubBody(SkinOf(flat, solid), 1, {}, &half);
  offset->AppendSubBody(SkinOf(leaning, solid), 1, {}, nullptr);
  EXPECT_EQ(ErrorOf([&] { offset->Run(); }), "");
  ASSERT_TRUE(offset->GetResult()) << Output.Get();
  EXPECT_EQ(offset->GetResult()->GetNumberOfDomains(), 1);
  EXPECT_TRUE(ZorIsSoundBody(*offset->GetResult()));
}

// A plate with a rib: the end of the plate and a side of the rib are one skin in two pieces. What cuts one leaves the other.
TEST_F(HybridVariableOffset, PiecesOfASkinAreCutByThemselves) {
  const ZorBody* const solid =
      ZorCreateBodyFromShape(Factory, Fuse(MakeBox({0, 0, 0}, {100, 60, 10}), MakeBox({30, 20, 10}, {70, 30, 30})));
  // Keeps faces that are thin in X and lie beyond 69: the side of the rib at X = 70 and the end of
  // the plate at X = 100. Their counterparts at 30 and 0 drop out.
  const auto isUpright = [](const ZorMathBox& iBox) { return iBox.GetHigh().X - iBox.GetLow().X < 1 && iBox.GetLow().X > 69; };
  const ZorListPtrZorFace ends = FacesIn(solid, isUpright);
  // The top of the plate lies at Z = 10. The limits leave out its underside at 0 and the top of
  // the rib at 30.
  const ZorListPtrZorFace top =
      FacesIn(solid, [](const ZorMathBox& iBox) { return iBox.GetLow().Z > 9 && iBox.GetHigh().Z < 11; });
  ZorListPtrZorFace all = top;
  all.Append(ends);
  ASSERT_EQ(all.Size(), 3);
  ZorBody* const base = SkinOf(all, solid);
  const auto offset = MakeOffset(base);
  const double half = 0.5;
  // One sub body with two faces that don't touch. The rib's side meets the top at the inner border
  // around the rib, the plate's end meets it at the outer one.
  offset->AppendSubBody(SkinOf(ends, solid), 1, {}, &half);
  offset->AppendSubBody(SkinOf(top, solid), 1, {}, nullptr);
  EXPECT_EQ(ErrorOf([&] { offset->Run(); }), "");
  ASSERT_TRUE(offset->GetResult()) << Output.Get();
  EXPECT_EQ(offset->GetResult()->GetNumberOfDomains(), 1);
  EXPECT_TRUE(ZorIsSoundBody(*offset->GetResult()));
  ExpectCompleteJournal(Journal, {}, offset->GetResult(), base);
  ExpectImageOfEachFace(offset->GetResult(), base);
}

// A wall of a pocket varies. One rounded corner goes on smoothly from it and moves together with the top and the floor, which it
// meets sharply: these are cut along the wall and not right through.
TEST_F(HybridVariableOffset, ASkinMayMeetAnotherSmoothlyAndSharply) {
  const TopoDS_Shape pocket = MakeBox({30, 20, 10}, {70, 40, 20});
  BRepFilletAPI_MakeFillet rounded(pocket);
  // An explorer visits an edge once for each face that uses it, so the loop stops as soon as the
  // fillet has a contour. Otherwise the same edge would be added again.
  for (TopExp_Explorer edge(pocket, TopAbs_EDGE); edge.More() && rounded.NbContours() == 0; edge.Next()) {
    GProp_GProps line;
    BRepGProp::LinearProperties(edge.Current(), line);
    // The middle of the upright edge at X = 70, Y = 20 has Z = 15, halfway between 10 and 20. No
    // other edge of the box has its centre there.
    if (line.CentreOfMass().Distance({70, 20, 15}) < 0.1) rounded.Add(5, TopoDS::Edge(edge.Current()));
  }
  const ZorBody* const solid = ZorCreateBodyFromShape(Factory, Cut(MakeBox({0, 0, 0}, {100, 60, 20}), rounded.Shape()));
  // Finds the top at Z = 20 and the pocket's floor at Z = 10, but not the underside at 0.
  const auto isFlat = [](const ZorMathBox& iBox) { return iBox.GetHigh().Z - iBox.GetLow().Z < 1 && iBox.GetLow().Z > 9; };
  // With a radius of 5 the corner spans X from 65 to 70 and Y from 20 to 25. The wall at X = 70
  // runs on to Y = 40 and so is left out.
  const auto isCorner = [](const ZorMathBox& iBox) {
    return iBox.GetLow().X > 64 && iBox.GetLow().Y > 19 && iBox.GetHigh().Y < 26;
  };
  const auto isWall = [](const ZorMathBox& iBox) { return iBox.GetLow().Y > 19 && iBox.GetHigh().Y < 21; };
  ZorListPtrZorFace constant = FacesIn(solid, isFlat);
  constant.Append(FacesIn(solid, isCorner));
  const ZorListPtrZorFace wall = FacesIn(solid, isWall);
  ZorListPtrZorFace all = constant;
  all.Append(wall);
  ASSERT_EQ(all.Size(), 4);
  ZorBody* const base = SkinOf(all, solid);
  const auto offset = MakeOffset(base);
  const double half = 0.5;
  offset->AppendSubBody(SkinOf(constant, solid), 1, {}, &half);
  offset->AppendSubBody(SkinOf(wall, solid), 1, {}, nullptr);
  EXPECT_EQ(ErrorOf([&] { offset->Run(); }), "");
  ExpectSmoothlyJoined(offset->GetResult(), base);
  // The base measures about 6430, of which the floor is about 795. A tolerance of 100 allows for
  // trimming along the wall but not for the loss of the floor or of a large piece of the top.
  EXPECT_NEAR(ZorBodyFigures(*offset->GetResult()).Area, ZorBodyFigures(*base).Area, 100);
  EXPECT_FALSE(HasWarned(*offset, "TopOpInVarOffSplitPb_ERR_7700"));
}

// The top of a plate and one wall of its pocket move together, the rest of the pocket varies. The engine finds no end to the
// wall.
TEST_F(HybridVariableOffset, NoFaceIsEndless) {
  ZorBody* const solid = ZorCreateBodyFromShape(Factory, MakeMachinedPart(303));
  // Compares both corners of the box, so a face must match in place and in size.
  const auto faceAt = [&](const ZorMathPoint& iLow, const ZorMathPoint& iHigh) {
    return FacesIn(solid, [&](const ZorMathBox& iBox) {
      return iBox.GetLow().DistanceTo(iLow) < 0.05 && iBox.GetHigh().DistanceTo(iHigh) < 0.05;
    });
  };
  // The top of the plate lies at Z = 0 and the pocket's floor at -4.98. The walls appended below
  // span the height between them.
  ZorListPtrZorFace constant = faceAt({-35, -20, 0}, {35, 20, 0}), variable = faceAt({7.18, -7.29, -4.98}, {22.82, 7.29, -4.98});
  constant.Append(faceAt({19.37, 1.64, -4.98}, {22.41, 6.21, 0}));
  variable.Append(faceAt({16, 6.21, -4.98}, {19.37, 7.29, 0}));
  variable.Append(faceAt({8.26, 1.73, -4.98}, {16, 6.89, 0}));
  ZorListPtrZorFace all = constant;
  all.Append(variable);
  ASSERT_EQ(all.Size(), 5);
  const auto offset = MakeOffset(SkinOf(all, solid));
  const double half = 0.5;
  offset->AppendSubBody(SkinOf(constant, solid), 1, {}, &half);
  offset->AppendSubBody(SkinOf(variable, solid), 1, {}, nullptr);
  const std::string error = ErrorOf([&] { offset->Run(); });
  // Two outcomes pass: no result together with exactly this error, or a result of reasonable size.
  if (!offset->GetResult()) {
    EXPECT_EQ(error, "TopOpInVarOffUpdateFails_ERR_7648");
    return;
  }
  const ZorMathBox box = offset->GetResult()->GetBoundingBox();
  // The top measures 70 by 40, which gives a diagonal of about 80.6, and the depth of the pocket
  // hardly adds to it. An offset by 0.5 stays below 90, while a wall that runs on without an end
  // would not.
  EXPECT_LT(box.GetLow().DistanceTo(box.GetHigh()), 90);
}

// Of three walls that stand on a floor, the cut by the floor's offset misses one. It stays whole, and a warning tells.
TEST_F(HybridVariableOffset, WhatACutMissesStays) {
  const TopoDS_Shape part = ReadPart("part-1");
  if (part.IsNull()) GTEST_SKIP() << "no parts";
  const ZorBody* const solid = ZorCreateBodyFromShape(Factory, part);
  const auto faceAt = [&](const ZorMathPoint& iLow, const ZorMathPoint& iHigh) {
    return FacesIn(solid, [&](const ZorMathBox& iBox) {
      return iBox.GetLow().DistanceTo(iLow) < 0.05 && iBox.GetHigh().DistanceTo(iHigh) < 0.05;
    });
  };
  const ZorListPtrZorFace floor = faceAt({-400, -150, 50}, {400, 150, 50}), round = faceAt({-345, -20, 50}, {-325, 20, 100});
  ZorListPtrZorFace walls = faceAt({-325, -20, 50}, {-245, -20, 100});
  walls.Append(faceAt({245, -25, 50}, {325, -25, 100}));
  walls.Append(faceAt({138.87, -125, 50}, {225, -125, 100}));
  ZorListPtrZorFace all = walls;
  all.Append(floor);
  all.Append(round);
  ASSERT_EQ(all.Size(), 5);
  ZorBody* const base = SkinOf(all, solid);
  const auto offset = MakeOffset(base);
  const double low = 0.3, high = 0.5;
  // The sub bodies are turned against the base and come with -1. Elsewhere they look the same way
  // as their base and come with 1, so the flag and the sign must change together.
  offset->AppendSubBody(SkinOf(walls, solid, true), -1, {}, &low);
  offset->AppendSubBody(SkinOf(floor, solid, true), -1, {}, &high);
  offset->AppendSubBody(SkinOf(round, solid, true), -1, {}, nullptr);
  EXPECT_EQ(ErrorOf([&] { offset->Run(); }), "");
  ASSERT_TRUE(offset->GetResult()) << Output.Get();
  ExpectImageOfEachFace(offset->GetResult(), base);
  // Holds in both directions: a result in several domains must come with the warning, and a result
  // in one piece must come without it.
  EXPECT_EQ(HasWarned(*offset, "TopOpInVarOffSplitPb_ERR_7700"), offset->GetResult()->GetNumberOfDomains() > 1);
}

// Two faces on both sides of a sharp edge, one of them variable: cut back or prolonged there alone, also within pockets.
TEST_F(HybridVariableOffset, FacesThatMeetSharplyKeepWhatLiesBesideTheirEdge) {
  for (const int seed : {3, 10, 13}) {
    ZorBody* const solid = ZorCreateBodyFromShape(Factory, MakeMachinedPart(seed));
    const ZorVolume* const volume = solid->GetCells<ZorVolume>()[1];
    const auto* const shell = static_cast<const ZorShell*>(volume->GetOwnDomains()[1]);
    int count = 0;
    for (ZorEdge* edge : solid->GetCells<ZorEdge>()) {
      ZorListPtrZorFace faces;
      ZorTopTools::GetBnddFacesOnShell(edge, nullptr, solid, faces);
      ZorTopSharpness sharpness;
      // Leaves out edges that don't lie between two different faces. A seam, for instance, has the
      // same face on both sides.
      if (faces.Size() != 2 || faces[1] == faces[2]) continue;
      edge->GetSharpness(&Data, faces[1], faces[2], sharpness, nullptr, shell, 0.01);
      // Edges of kind 2 are passed over before the count goes up, so count numbers only the
      // remaining ones. Of these every fifth is tried: 5, 10, 15 and so on.
      if (sharpness.Kind == 2 || ++count % 5 != 0) continue;
      // The base and its sub bodies are turned together, so the sign passed along stays 1 and the
      // offset goes to the other side of the faces.
      for (const bool isTurned : {false, true}) {
        SCOPED_TRACE(std::to_string(seed) + " " + std::to_string(count) + (isTurned ? " turned" : ""));
        ZorBody *const base = SkinOf(faces, solid, isTurned), *const variable = SkinOf(faces[2], solid, isTurned);
        const double low = 0.05, high = 0.08;
        const auto offset = MakeOffset(base);
        offset->AppendSubBody(SkinOf(faces[1], solid, isTurned), 1, {}, &low);
        offset->AppendSubBody(variable, 1, {}, nullptr);
        double border = 0;
        for (ZorEdge* other : base->GetCells<ZorEdge>()) {
          border += other->GetLength();
          // Edges of the base that don't belong to the constant face get the higher value as
          // wires. The edge common to both faces gets none.
          if (other->GetSide(faces[1]) == 0) offset->AppendWireBody(WireOf(other), &high, nullptr);
        }
        EXPECT_EQ(ErrorOf([&] { offset->Run(); }), "");
        ASSERT_TRUE(offset->GetResult());
        EXPECT_EQ(offset->GetResult()->GetNumberOfDomains(), 1);
        EXPECT_TRUE(ZorIsSoundBody(*offset->GetResult()));
        // The area may change by a strip of twice the higher value along all edges of the base.
        // With edges of 100 in total that is 2 * 0.08 * 100 = 16, so losing a larger part of a
        // face shows.
        EXPECT_NEAR(ZorBodyFigures(*offset->GetResult()).Area, ZorBodyFigures(*base).Area, 2 * high * border);
      }
    }
    // More than 20 counted edges mean that at least four were tried for each part, numbers 5, 10,
    // 15 and 20, each in both senses.
    EXPECT_GT(count, 20);
  }
}
