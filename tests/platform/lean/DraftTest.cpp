#include <gtest/gtest.h>
#include <BOPDS_DS.hxx>
#include <BRepAdaptor_Curve.hxx>
#include <BRepAdaptor_Surface.hxx>
#include <BRepAlgoAPI_Common.hxx>
#include <BRepAlgoAPI_Splitter.hxx>
#include <BRepBndLib.hxx>
#include <BRepBuilderAPI_Copy.hxx>
#include <BRepBuilderAPI_MakeEdge.hxx>
#include <BRepBuilderAPI_MakeFace.hxx>
#include <BRepBuilderAPI_MakePolygon.hxx>
#include <BRepBuilderAPI_MakeSolid.hxx>
#include <BRepBuilderAPI_MakeVertex.hxx>
#include <BRepBuilderAPI_MakeWire.hxx>
#include <BRepBuilderAPI_NurbsConvert.hxx>
#include <BRepBuilderAPI_Transform.hxx>
#include <BRepCheck_Analyzer.hxx>
#include <BRepExtrema_DistShapeShape.hxx>
#include <BRepFilletAPI_MakeChamfer.hxx>
#include <BRepFilletAPI_MakeFillet.hxx>
#include <BRepOffsetAPI_ThruSections.hxx>
#include <BRepPrimAPI_MakeBox.hxx>
#include <BRepPrimAPI_MakeCone.hxx>
#include <BRepPrimAPI_MakeCylinder.hxx>
#include <BRepPrimAPI_MakeHalfSpace.hxx>
#include <BRepPrimAPI_MakePrism.hxx>
#include <BRepPrimAPI_MakeRevol.hxx>
#include <BRepPrimAPI_MakeSphere.hxx>
#include <BRepPrimAPI_MakeTorus.hxx>
#include <BRepPrimAPI_MakeWedge.hxx>
#include <BRepTools.hxx>
#include <BRep_Builder.hxx>
#include <BRep_Tool.hxx>
#include <Bnd_Box.hxx>
#include <GCPnts_AbscissaPoint.hxx>
#include <GeomAPI_Interpolate.hxx>
#include <GeomAPI_PointsToBSplineSurface.hxx>
#include <GeomConvert.hxx>
#include <Geom_BSplineCurve.hxx>
#include <Geom_BSplineSurface.hxx>
#include <Geom_BezierCurve.hxx>
#include <Geom_Circle.hxx>
#include <Geom_ConicalSurface.hxx>
#include <Geom_Plane.hxx>
#include <Geom_TrimmedCurve.hxx>
#include <IntCurvesFace_ShapeIntersector.hxx>
#include <ShapeCustom.hxx>
#include <ShapeCustom_RestrictionParameters.hxx>
#include <ShapeUpgrade_UnifySameDomain.hxx>
#include <TColgp_Array2OfPnt.hxx>
#include <TColgp_HArray1OfPnt.hxx>
#include <TopExp.hxx>
#include <TopExp_Explorer.hxx>
#include <TopTools_IndexedMapOfShape.hxx>
#include <TopoDS.hxx>
#include <TopoDS_Compound.hxx>
#include <TopoDS_Vertex.hxx>
#include <TopoDS_Wire.hxx>
#include <gp_Elips.hxx>
#include <gp_Pln.hxx>

#include <ctime>
#include <functional>
#include <limits>
#include <optional>
#include <vector>

#include "engine/ZorEngineAccess.h"
#include "engine/ZorEngineBridge.h"
#include "judge/ZorSkinJudge.h"
#include "lean/BareWalls.h"
#include "lean/FollowingRounds.h"
#include "lean/GroundWedges.h"
#include "lean/Isocline.h"
#include "lean/MouldDraft.h"
#include "lean/MouldSkin.h"
#include "lean/SolidDrafter.h"
#include "lean/StraightWedge.h"
#include "lean/SweptLines.h"
#include "lean/TouchingFiller.h"
#include "lean/WallWedges.h"
#include "lean/ZorMouldDraft.h"
#include "round/CurvesThrough.h"
#include "support/CellShapes.h"
#include "support/LostMemory.h"
#include "support/MachinedParts.h"
#include "support/Models.h"

static const gp_Dir Up(0, 0, 1);
static const double Angle = 5 * M_PI / 180, Lean = std::tan(Angle);

// Faces across the plane, chosen by a point inside.
static std::vector<TopoDS_Face> FindWalls(const TopoDS_Shape& iSolid, const std::function<bool(const gp_Pnt&)>& iIsAsked) {
  TopTools_IndexedMapOfShape faces;
  TopExp::MapShapes(iSolid, TopAbs_FACE, faces);
  std::vector<TopoDS_Face> walls;
  for (int k = 1; k <= faces.Extent(); ++k) {
    const auto inside = FindPointInside(TopoDS::Face(faces(k)));
    if (inside && std::abs(inside->Outwards.Z()) < 0.9 && iIsAsked(inside->Point)) walls.push_back(TopoDS::Face(faces(k)));
  }
  return walls;
}

static bool IsDraftOf(const TopoDS_Shape& iDrafted, const TopoDS_Shape& iSolid, const MouldDraftRequest& iRequest) {
  const TestFactory factory = MakeFactory();
  const ZorBody* const parting = iRequest.Parting.IsNull() ? nullptr : ZorCreateBodyFromShape(factory.get(), iRequest.Parting);
  const ZorAskedDraft asked{FromEngine(iRequest.Pull), iRequest.Angle, iRequest.IsAdding, parting};
  return ZorSkinJudge(*ZorCreateBodyFromShape(factory.get(), iSolid), asked)
      .IsSound(*ZorCreateBodyFromShape(factory.get(), iDrafted));
}

static void ExpectLeaning(const DraftedSolid& iDrafted) {
  EXPECT_FALSE(iDrafted.Leaning.IsEmpty());
  for (const TopoDS_Shape& face : iDrafted.Leaning) {
    const auto inside = FindPointInside(TopoDS::Face(face));
    ASSERT_TRUE(inside);
    EXPECT_NEAR(inside->Outwards.Z(), std::sin(Angle), 1e-6);
  }
}

TEST(SolidDrafter, GivesClosedFormsTheirVolume) {
  const auto isAbove = [](const gp_Pnt& iPoint) { return iPoint.Z() > 0; };
  const auto isFront = [](const gp_Pnt& iPoint) { return iPoint.Z() > 0 && iPoint.Y() < -19.99; };
  const TopoDS_Shape plate = MakeBox({-50, -50, -10}, {50, 50, 0});
  const TopoDS_Shape box = Divide(Fuse(plate, MakeBox({-20, -20, -5}, {20, 20, 20})));
  const TopoDS_Shape boss = Divide(Fuse(plate, MakeCylinder({0, 0, -5}, 10, 25)));
  ShapeUpgrade_UnifySameDomain step(Fuse(plate, Fuse(MakeBox({-20, -20, -5}, {0, 20, 20}), MakeBox({0, -20, -5}, {20, 20, 10}))));
  step.Build();
  const TopoDS_Shape alone = MakeBox({-20, -20, 0}, {20, 20, 20});
  const TopoDS_Shape parting = BRepBuilderAPI_MakeFace(gp_Pln(gp_Pnt(0, 0, 0), Up), -200, 200, -200, 200).Face();
  const auto frustum = [](double iTop, double iFoot) { return 20. / 3 * (iTop * iTop + iTop * iFoot + iFoot * iFoot); };
  const double wide = 40 + 40 * Lean, narrow = 40 - 40 * Lean, more = 10 + 20 * Lean, less = 10 - 20 * Lean;
  struct {
    const char* Name;
    TopoDS_Shape Solid;
    std::function<bool(const gp_Pnt&)> IsWall;
    bool IsAdding;
    double Change;
    std::vector<TopoDS_Shape> Closing;
  } const cases[] = {
      {"box, added", box, isAbove, true, frustum(40, wide) - 32000, {}},
      {"box, removed", box, isAbove, false, frustum(40, narrow) - 32000, {}},
      {"cylinder, added", boss, isAbove, true, M_PI * (frustum(10, more) - 2000), {}},
      {"cylinder, removed", boss, isAbove, false, M_PI * (frustum(10, less) - 2000), {}},
      {"one wall, added", box, isFront, true, 40 * 20 * 20 * Lean / 2, {}},
      {"one wall, removed", box, isFront, false, -40 * 20 * 20 * Lean / 2, {}},
      // The higher strip passes outside the lower one.
      {"rim with a step, added", step.Shape(), isFront, true, Lean / 2 * 20 * (400 + 100), {}},
      {"box alone on a parting", alone, isAbove, true, frustum(40, wide) - 32000, {parting}},
  };
  for (const auto& each : cases) {
    SCOPED_TRACE(each.Name);
    const DraftedSolid drafted =
        DraftSolid(each.Solid, {Up, Angle, each.IsAdding, FindWalls(each.Solid, each.IsWall), each.Closing});
    ASSERT_FALSE(drafted.Shape.IsNull()) << drafted.Reason;
    EXPECT_TRUE(IsValid(drafted.Shape));
    EXPECT_NEAR(drafted.Change, each.Change, 1e-4 * std::abs(each.Change));
    EXPECT_NEAR(VolumeOf(drafted.Shape) - VolumeOf(each.Solid), each.Change, 1e-3 * std::abs(each.Change));
    ExpectLeaning(drafted);
  }
  EXPECT_TRUE(DraftSolid(alone, {Up, Angle, true, FindWalls(alone, isAbove)}).Shape.IsNull()) << "without ground";
}

// Between two places along the second axis.
static TopoDS_Shape MakeDisc(double iRadius, double iFrom, double iTo, double iHeight = 0) {
  return BRepPrimAPI_MakeCylinder(gp_Ax2(gp_Pnt(0, iFrom, iHeight), gp::DY()), iRadius, iTo - iFrom).Shape();
}

// A wall that reaches down to where nothing is leans over a boss alone, one above a parting beside a roof. Under that it stays.
TEST(GroundWedges, LeanOverBossesAlone) {
  const TopoDS_Shape block = MakeBox({-20, 0, 0}, {20, 20, 30}), boss = MakeBox({-6, -8, 5}, {6, 1, 15}),
                     letter = MakeBox({-6, -0.5, 5}, {6, 1, 15}), roof = MakeBox({-20, -8, 25}, {20, 1, 30});
  BRepBuilderAPI_MakePolygon front({-6, 1, 5}, {6, 1, 5}, {6, 1, 8}, {-6, 1, 12}, true);
  const TopoDS_Shape sloping = BRepPrimAPI_MakePrism(BRepBuilderAPI_MakeFace(front.Wire()).Face(), gp_Vec(0, -9, 0)).Shape();
  // Of a wedge as wide as the boss, with sides that go apart upwards when it is taken.
  const auto added = [](double iHeight) { return Lean * iHeight * iHeight * 12. / 2; };
  const auto takenBetween = [](double iWidth, double iHeight, int iSides) {  // that lean; others end with the block
    return Lean * iHeight * iHeight * (iWidth / 2 + iSides * Lean * iHeight / 3);
  };
  const TopoDS_Shape letters =
      Fuse(Fuse(Fuse(block, MakeBox({-1.8, -0.5, 20}, {-0.8, 1, 25})), MakeBox({-0.5, -0.5, 20}, {0.5, 1, 25})),
           MakeBox({0.8, -0.5, 20}, {1.8, 1, 25}));
  const TopoDS_Shape higher = MakeBox({4, -8, 18}, {14, 1, 22});  // than the boss, which it covers in part
  const auto besideOther = [](double iHeight) { return Lean * iHeight * iHeight * (10. / 2 - Lean * iHeight / 3); };
  // Of a wall that leans from the slope's lower end, and of the side over the higher one, which leans from there.
  const double behindSlope = Lean * 12. / 2 * 4 * 4 / 3 + Lean * Lean * ((std::pow(22, 3) - std::pow(18, 3)) / 3 - 2 * 18 * 18);
  // Of a wedge from the parting up to the rim, with a side that leans inwards, and one that goes on from the next wall.
  const double besideRoof = Lean * 30 * 30 * (25. / 2 - Lean * 30 / 6);
  const TopoDS_Face parting = BRepBuilderAPI_MakeFace(gp_Pln(gp::Origin(), Up), -100, 100, -100, 100);
  // Between a disc's rim and a boss on it, from the top of the disc.
  const TopoDS_Shape onDisc = Fuse(MakeDisc(13, 0, 5), MakeDisc(9, -8, 1));
  const double half = std::sqrt(13 * 13 - 9 * 9), ring = 9 * half + 13 * 13 * std::asin(9 / 13.) - M_PI * 9 * 9 / 2,
               underRim = Lean * (13 * ring - 9 * half * half);
  const auto prismAlongX = [](const std::vector<gp_Pnt>& iCorners, double iWidth) {
    BRepBuilderAPI_MakePolygon border;
    for (const gp_Pnt& corner : iCorners) border.Add(corner);
    border.Close();
    return BRepPrimAPI_MakePrism(BRepBuilderAPI_MakeFace(border.Wire()).Face(), gp_Vec(iWidth, 0, 0)).Shape();
  };
  const TopoDS_Shape bevelled = Cut(MakeBox({-2, 0, 0}, {2, 20, 30}), prismAlongX({{-3, -1, -1}, {-3, 2, -1}, {-3, -1, 2}}, 6));
  // A bevel that leans goes on past the wall, which ends there.
  const gp_Vec ofBevel = gp_Vec(1, -1, 0).Normalized() * std::cos(Angle) + gp_Vec(0, 0, std::sin(Angle));
  const TopoDS_Face bevel = BRepBuilderAPI_MakeFace(gp_Pln(gp_Pnt(15, 0, 30), gp_Dir(ofBevel)));
  const TopoDS_Shape besideBevel = Cut(block, BRepPrimAPI_MakeHalfSpace(bevel, gp_Pnt(100, -100, 30)).Solid());
  const double upToBevel = Lean * 35 * 450 + Lean * Lean * (M_SQRT2 - 0.5) * 9000;
  // Between upright ones a wall leans all over, however narrow it is.
  BRepBuilderAPI_MakePolygon outline;
  for (const auto& [x, y] : {std::pair(-2., 0.), {2., 0.}, {4., 6.}, {4., 20.}, {-4., 20.}, {-4., 6.}})
    outline.Add(gp_Pnt(x, y, 0));
  outline.Close();
  const TopoDS_Shape nose = BRepPrimAPI_MakePrism(BRepBuilderAPI_MakeFace(outline.Wire()).Face(), gp_Vec(0, 0, 30)).Shape();
  const double betweenBevels = Lean * 450 * 4 - Lean * Lean * 9000 / 3;
  // The ledge rises out of the wall, past the lower end of the hole.
  const TopoDS_Shape ledge = prismAlongX({{-20, 1, 0}, {-20, 1, 5}, {-20, 0, 5}, {-20, -0.3, 6}, {-20, -8, 6}, {-20, -8, 0}}, 40);
  const double overLedge = Lean * (24 * 24 * 40. / 2 - M_PI * 1.5 * 1.5 * 23);
  const TopoDS_Shape holed = Cut(MakeBox({-10, 0, 0}, {10, 20, 30}), MakeDisc(4, -1, 21, 15));
  const double roundHole = Lean * (30 * 30 * 20. / 2 - M_PI * 16 * 15);
  BRepAlgoAPI_Splitter inPieces;
  TopTools_ListOfShape whole, line;
  whole.Append(holed);
  line.Append(BRepBuilderAPI_MakeEdge(gp_Pnt(6, 0, 0), gp_Pnt(6, 0, 30)).Edge());
  inPieces.SetArguments(whole);
  inPieces.SetTools(line);
  inPieces.Build();
  // The ground of a wall with a hole goes on farther down at one side, which leans.
  const TopoDS_Shape onSteps =
      Fuse(Fuse(Cut(MakeBox({-4, 0, -5}, {4, 20, 30}), MakeDisc(2, -1, 21, 15)), MakeBox({-4, -8, -3}, {4, 1, 0})),
           MakeBox({4, -8, -3}, {10, 1, -2}));
  const double overStep = Lean * (30 * 30 * 8. / 2 - M_PI * 4 * 15) - Lean * Lean * 30 * 30 * 30 / 6;
  const struct {
    const char* Name;
    TopoDS_Shape Solid;
    bool IsAdding;
    double Change;
    TopoDS_Shape Parting = {};
  } cases[] = {
      {"beside lower ground, added", onSteps, true, overStep},
      {"round a hole, added on a parting", holed, true, roundHole, parting},
      {"in pieces, added on a parting", TopExp_Explorer(inPieces.Shape(), TopAbs_SOLID).Current(), true, roundHole, parting},
      {"past a bevel at the foot, added on a parting", bevelled, true, Lean * 30 * 30 * 4. / 2 + 1 * 1 * 4. / 2, parting},
      {"between upright bevels, added on a parting", nose, true, betweenBevels, parting},
      {"up to a bevel, added on a parting", besideBevel, true, upToBevel, parting},
      {"round a hole at a ledge, added", Fuse(Cut(block, MakeDisc(1.5, -1, 21, 7)), ledge), true, overLedge},
      {"under a round rim, added", onDisc, true, underRim},
      {"beside a roof, added on a parting", Fuse(block, MakeBox({5, -8, 25}, {20, 1, 30})), true, besideRoof, parting},
      {"between sharp corners, added on a parting", MakeBox({-2, 0, 0}, {2, 20, 30}), true, Lean * 30 * 30 * 4. / 2, parting},
      {"boss, added", Fuse(block, boss), true, added(15)},
      {"bosses like steps, added", Fuse(Fuse(block, boss), higher), true, besideOther(15) + besideOther(8)},
      {"letter, added", Fuse(block, letter), true, added(0.5 / Lean)},
      {"boss, removed", Fuse(block, boss), false, -takenBetween(12, 15, 2)},
      {"boss beside a higher one, removed", Fuse(Fuse(block, boss), MakeBox({6.5, -8, 5}, {8, 1, 25})), false,
       -takenBetween(12, 15, 2)},
      {"sloping boss, removed", Fuse(block, sloping), false, behindSlope - takenBetween(12, 22, 2)},
      {"narrow boss, removed", Fuse(block, MakeBox({-2, -8, 5}, {2, 1, 15})), false, 0},
      {"narrow boss at a corner, removed", Fuse(block, MakeBox({16, -8, 5}, {20, 1, 15})), false, -takenBetween(4, 15, 1)},
      {"letters, removed", letters, false, -takenBetween(3.6, 5, 2)},
      {"beside a roof, removed above a parting", Fuse(block, MakeBox({5, -8, 25}, {20, 1, 30})), false,
       -takenBetween(25 - Lean * 25, 30, 1), parting},
      {"under a roof, added", Fuse(Fuse(block, boss), roof), true, 0},
      {"under a roof, removed", Fuse(Fuse(block, boss), roof), false, 0},
      {"nothing sticks out", block, true, 0},
  };
  for (const auto& each : cases) {
    SCOPED_TRACE(each.Name);
    const std::vector<TopoDS_Face> walls =
        FindWalls(each.Solid, [](const gp_Pnt& iPoint) { return std::abs(iPoint.Y()) < 1e-6; });
    DraftWay way(Up, Angle, each.IsAdding);
    if (!each.Parting.IsNull()) way.Floor = 0;
    const GroundWedges wedges = LeanOverGround(each.Solid, walls, way);
    ASSERT_EQ(wedges.Shape.IsNull(), each.Change == 0);
    if (wedges.Shape.IsNull()) continue;
    EXPECT_NEAR(VolumeOf(wedges.Shape) - VolumeOf(each.Solid), each.Change,
                0.09 * std::abs(each.Change));  // it stays a little within its ground, and begins over the end of a slope
    EXPECT_TRUE(IsDraftOf(wedges.Shape, each.Solid, {Up, Angle, each.IsAdding, each.Parting}));
    for (const auto& [wall, faces] : wedges.Leaning)
      for (TopTools_MapOfShape::Iterator face(faces); face.More(); face.Next())
        EXPECT_NEAR(FindPointInside(TopoDS::Face(face.Value()))->Outwards.Z(), std::sin(Angle), 1e-6);
    const auto isWrong = [](const TopoDS_Shape&, const TopoDS_Shape&) { return false; };
    EXPECT_TRUE(LeanOverGround(each.Solid, walls, way, isWrong).Shape.IsNull());
  }
}

TEST(GroundWedges, LeanRoundWalls) {
  const auto inFrustum = [](double iTop, double iGrowth) {  // over 20
    const double foot = iTop + iGrowth;
    return M_PI * 20 / 3 * (iTop * iTop + iTop * foot + foot * foot);
  };
  const double way = 20 * Lean;
  const TopoDS_Shape parting = BRepBuilderAPI_MakeFace(gp_Pln(gp::Origin(), Up), -99, 99, -99, 99);
  const TopoDS_Shape boss = BRepPrimAPI_MakeCylinder(8, 20), plate = MakeBox({-30, -30, -5}, {30, 30, 0}),
                     holed = Cut(MakeBox({-20, -20, 0}, {20, 20, 20}), BRepPrimAPI_MakeCylinder(6, 20));
  const TopoDS_Shape bevelled = Cut(boss, Cut(BRepPrimAPI_MakeCylinder(9, 1), BRepPrimAPI_MakeCone(7, 8, 1)));
  // It runs out on the slanting side of a knob.
  const auto inKnob = [](const TopoDS_Shape& iTool) {
    return BRepAlgoAPI_Common(BRepPrimAPI_MakeCone(20, 15, 20).Shape(), iTool).Shape();
  };
  const gp_Ax2 besideKnob(gp_Pnt(20, 0, 0), Up);
  const TopoDS_Shape flute = BRepPrimAPI_MakeCylinder(besideKnob, 3, 20),
                     wider = BRepPrimAPI_MakeCone(besideKnob, 3, 3 + way, 20);
  const TopoDS_Shape fluted = Cut(inKnob(MakeBox({-20, -20, 0}, {20, 20, 20})), flute);
  const double takenInFlute = VolumeOf(inKnob(wider)) - VolumeOf(inKnob(flute));
  const double inHole = M_PI * 36 * 20 - inFrustum(6, -way);
  const gp_Ax2 overParting(gp_Pnt(0, 0, 10), Up);
  const TopoDS_Shape cap = BRepPrimAPI_MakeCylinder(overParting, 8, 10), onStem = Fuse(BRepPrimAPI_MakeCylinder(4, 20), cap);
  const double inCap = VolumeOf(BRepPrimAPI_MakeCone(overParting, 8 + way / 2, 8, 10)) - VolumeOf(cap);
  // A round of 5 between two sides that lean already, one of them from 10 below the other.
  const auto makeSide = [&](double iBack, const gp_Vec& iAlong, bool iIsAlongX) {
    BRepBuilderAPI_MakePolygon outline;
    for (const auto& [out, up] : {std::pair(iBack, 0.), {20., 0.}, {20., 20.}, {iBack + way, 20.}})
      outline.Add(iIsAlongX ? gp_Pnt(0, out, up) : gp_Pnt(out, 0, up));
    outline.Close();
    return BRepPrimAPI_MakePrism(BRepBuilderAPI_MakeFace(outline.Wire(), true).Face(), iAlong * 20).Shape();
  };
  const TopoDS_Shape sides =
      BRepAlgoAPI_Common(makeSide(0, gp_Vec(0, 1, 0), false), makeSide(10 * Lean, gp_Vec(1, 0, 0), true)).Shape();
  const TopoDS_Shape corner =
      Cut(sides, Cut(MakeBox({-1, -1, 0}, {5, 5, 20}), BRepPrimAPI_MakeCylinder(gp_Ax2(gp_Pnt(5, 5, 0), Up), 5, 20)));
  const double outsideRound = (1 - M_PI / 4) * (125 - std::pow(5 - way, 3)) / (3 * Lean);
  const struct {
    const char* Name;
    TopoDS_Shape Solid;
    double Change;
    TopoDS_Shape Parting = {};
    bool IsAdding = true;
  } cases[] = {
      {"boss on a plate, removed", Fuse(plate, boss), inFrustum(8, -way) - M_PI * 64 * 20, {}, false},
      {"hole, removed", holed, M_PI * 36 * 20 - inFrustum(6, way), parting, false},
      {"flute, removed", fluted, -takenInFlute, parting, false},
      {"corner between leaning sides, removed", corner, VolumeOf(sides) - outsideRound - VolumeOf(corner), parting, false},
      {"boss on a plate", Fuse(plate, boss), inFrustum(8, way) - M_PI * 64 * 20},
      {"boss with a bevel at its foot", bevelled, inFrustum(8, way) - VolumeOf(bevelled), parting},
      {"hole", holed, inHole, parting},
      {"hole with a bore from the side", Cut(holed, MakeDisc(2, 0, 21, 10)), inHole - M_PI * 4 * 10 * Lean, parting},
      {"boss that ends over the parting", onStem, inCap, parting},
      {"corner", BRepPrimAPI_MakeCylinder(20, 20, M_PI / 2), (inFrustum(20, way) - M_PI * 400 * 20) / 4, parting},
      {"narrow corner", BRepPrimAPI_MakeCylinder(2, 20, M_PI / 2), 0, parting},
      {"boss under a roof", Fuse(Fuse(plate, boss), MakeBox({-30, -30, 20}, {30, 30, 25})), 0},
      {"boss with nothing below", boss, 0},
  };
  for (const auto& each : cases) {
    SCOPED_TRACE(each.Name);
    DraftWay upwards(Up, Angle, each.IsAdding);
    if (!each.Parting.IsNull()) upwards.Floor = 0;
    std::vector<TopoDS_Face> walls = FindWalls(each.Solid, [](const gp_Pnt& iPoint) { return iPoint.Z() > 1; });
    std::erase_if(walls, [](const TopoDS_Face& iFace) { return BRepAdaptor_Surface(iFace).GetType() != GeomAbs_Cylinder; });
    const GroundWedges wedges = LeanOverGround(each.Solid, walls, upwards);
    ASSERT_EQ(wedges.Shape.IsNull(), each.Change == 0);
    if (wedges.Shape.IsNull()) continue;
    EXPECT_NEAR(VolumeOf(wedges.Shape) - VolumeOf(each.Solid), each.Change, 0.01 * std::abs(each.Change));
    EXPECT_TRUE(IsDraftOf(wedges.Shape, each.Solid, {Up, Angle, each.IsAdding, each.Parting}));
  }
}

TEST(GroundWedges, MeetInMitres) {
  const TopoDS_Shape solid = MakeBox({0, 0, 0}, {20, 20, 30});
  DraftWay way(Up, Angle, true);
  way.Floor = 0;
  const GroundWedges wedges =
      LeanOverGround(solid, FindWalls(solid, [](const gp_Pnt& iPoint) { return iPoint.Z() > 1 && iPoint.Z() < 29; }), way);
  ASSERT_FALSE(wedges.Shape.IsNull());
  const double foot = 20 + 2 * 30 * Lean;
  EXPECT_NEAR(VolumeOf(wedges.Shape), 10 * (20 * 20 + 20 * foot + foot * foot), 1);
}

// A round in an inner corner that would be used up on the way down keeps its radius, and the rim stays where it is.
TEST(MouldDraft, SmallInnerRoundsKeepTheirRadius) {
  constexpr double radius = 0.8, height = 20;
  const TopoDS_Shape sharp = Cut(MakeBox({0, 0, 0}, {40, 40, height}), MakeBox({20, 20, -1}, {41, 41, height + 1}));
  BRepFilletAPI_MakeFillet rounding(sharp);
  for (TopExp_Explorer edge(sharp, TopAbs_EDGE); edge.More(); edge.Next()) {
    const BRepAdaptor_Curve curve(TopoDS::Edge(edge.Current()));
    const gp_Pnt middle = curve.Value((curve.FirstParameter() + curve.LastParameter()) / 2);
    if (middle.Distance({20, 20, height / 2}) < 1e-6) rounding.Add(radius, TopoDS::Edge(edge.Current()));
  }
  const TopoDS_Shape solid = rounding.Shape(), parting = BRepBuilderAPI_MakeFace(gp_Pln(gp::Origin(), Up), -99, 99, -99, 99);
  const MouldDraft drafted = DraftForMould(solid, {Up, Angle, true, parting});
  ASSERT_FALSE(drafted.Shape.IsNull());
  const auto areaAt = [](const TopoDS_Shape& iSolid, double iHeight) {
    return AreaOf(
        BRepAlgoAPI_Common(iSolid, BRepBuilderAPI_MakeFace(gp_Pln(gp_Pnt(0, 0, iHeight), Up), -99, 99, -99, 99)).Shape());
  };
  EXPECT_NEAR(areaAt(drafted.Shape, height - 1e-3), areaAt(solid, height - 1e-3), 0.02);
  EXPECT_TRUE(IsDraftOf(drafted.Shape, solid, {Up, Angle, true, parting}));
}

static void ExpectAllLean(const TopoDS_Shape& iDrafted, const std::function<bool(const gp_Pnt&)>& iIsAsked) {
  for (const TopoDS_Face& side : FindWalls(iDrafted, iIsAsked))
    EXPECT_NEAR(FindPointInside(side)->Outwards.Z(), std::sin(Angle), 1e-4) << FindPointInside(side)->Point.X();
}

static TopoDS_Shape MakeTiltedRing() {
  return BRepPrimAPI_MakeTorus(gp_Ax2(gp::Origin(), gp_Dir(0.3, 0.8, 0.5)), 8, 2.5).Shape();
}

// Below the line where a ball leans by the angle a cone takes over.
TEST(SolidDrafter, GoesOnFromTheIsocline) {
  const TopoDS_Shape ball = Divide(Fuse(MakeBox({-50, -50, -15}, {50, 50, -5}), MakeSphere({0, 0, 0}, 10)));
  TopTools_IndexedMapOfShape faces;
  TopExp::MapShapes(ball, TopAbs_FACE, faces);
  std::vector<TopoDS_Face> round;
  for (int k = 1; k <= faces.Extent(); ++k)
    if (BRepAdaptor_Surface(TopoDS::Face(faces(k))).GetType() == GeomAbs_Sphere) round.push_back(TopoDS::Face(faces(k)));
  const IsoclineCut cut = CutAtIsoclines(ball, round, gp_Vec(Up), Angle);
  const double height = 10 * std::sin(Angle), radius = 10 * std::cos(Angle), foot = radius + (height + 5) * Lean;
  for (const IsoclineCut::Line& line : cut.Lines) EXPECT_NEAR(BRep_Tool::Pnt(TopExp::FirstVertex(line.Edge)).Z(), height, 1e-9);
  const DraftedSolid drafted = DraftSolid(
      cut.Shape,
      {Up, Angle, true, FindWalls(cut.Shape, [&](const gp_Pnt& iPoint) { return iPoint.Z() > -5 && iPoint.Z() < height; })});
  ASSERT_FALSE(drafted.Shape.IsNull()) << drafted.Reason;
  const double segment = M_PI * (100 * (height + 5) - (std::pow(height, 3) + 125) / 3);
  EXPECT_NEAR(drafted.Change, M_PI * (height + 5) / 3 * (radius * radius + radius * foot + foot * foot) - segment, 0.01);
  ExpectLeaning(drafted);
}

// Strips would wind up where the border of a disc on edge gets steep, so that its flat sides turn round the highest place. So do
// they when all vertices of the upper half lie on the parting.
TEST(MouldDraft, TurnsPlanesWithRoundBorders) {
  constexpr double radius = 30;
  const TopoDS_Face parting = BRepBuilderAPI_MakeFace(gp_Pln(gp::Origin(), Up), -100, 100, -100, 100);
  for (const gp_Dir& seam : {Up, gp::DY()}) {
    const TopoDS_Shape disc = Divide(BRepPrimAPI_MakeCylinder(gp_Ax2(gp::Origin(), gp::DX(), seam), radius, 10).Shape());
    const MouldDraft drafted = DraftForMould(disc, {Up, Angle, true, parting});
    ASSERT_FALSE(drafted.Shape.IsNull());
    EXPECT_TRUE(IsValid(drafted.Shape));
    // The sides lie half a disc's area and its moment apart from where they were.
    const double added = 2 * Lean * (radius * M_PI * radius * radius / 2 - 2 * std::pow(radius, 3) / 3);
    EXPECT_NEAR(VolumeOf(drafted.Shape) - VolumeOf(disc), added, 0.005 * added);
    for (TopExp_Explorer face(drafted.Shape, TopAbs_FACE); face.More(); face.Next())
      if (const auto inside = FindPointInside(TopoDS::Face(face.Current())); inside && inside->Point.Z() > 1e-3) {
        EXPECT_GT(inside->Outwards.Z(), std::sin(Angle) - 1e-4);
      }
  }
}

// To remove matter, the flat sides of a ring go on below the bevels round them.
TEST(MouldDraft, PlanesTurnUnderBevels) {
  const auto cylinder = [](double iRadius) {  // with its seams on the parting
    return BRepPrimAPI_MakeCylinder(gp_Ax2(gp::Origin(), gp::DX(), gp::DY()), iRadius, 10).Shape();
  };
  const TopoDS_Shape disc = cylinder(30);
  BRepFilletAPI_MakeChamfer bevelling(disc);
  TopTools_IndexedMapOfShape edges;
  TopExp::MapShapes(disc, TopAbs_EDGE, edges);
  for (int k = 1; k <= edges.Extent(); ++k)
    if (BRepAdaptor_Curve(TopoDS::Edge(edges(k))).GetType() == GeomAbs_Circle) bevelling.Add(1, TopoDS::Edge(edges(k)));
  const TopoDS_Shape ring = Divide(Cut(bevelling.Shape(), cylinder(12)));
  const TopoDS_Face parting = BRepBuilderAPI_MakeFace(gp_Pln(gp::Origin(), Up), -100, 100, -100, 100);
  const MouldDraft drafted = DraftForMould(ring, {Up, Angle, false, parting});
  ASSERT_FALSE(drafted.Shape.IsNull());
  EXPECT_TRUE(IsValid(drafted.Shape));
  for (TopExp_Explorer face(drafted.Shape, TopAbs_FACE); face.More(); face.Next())
    if (const auto inside = FindPointInside(TopoDS::Face(face.Current())); inside && std::abs(inside->Outwards.X()) > 0.9) {
      EXPECT_NEAR(inside->Outwards.Z(), inside->Point.Z() > 0 ? std::sin(Angle) : 0, 1e-6);
    }
}

// Whether something stands over a plane above the origin whose normal rises by no less and no more.
static bool IsAnyCovered(const TopoDS_Shape& iSolid, const gp_Dir& iPull, double iLeast, double iMost) {
  IntCurvesFace_ShapeIntersector rays;
  rays.Load(iSolid, 1e-6);
  for (TopExp_Explorer face(iSolid, TopAbs_FACE); face.More(); face.Next())
    if (BRepAdaptor_Surface(TopoDS::Face(face.Current())).GetType() == GeomAbs_Plane &&
        AnyPlace(TopoDS::Face(face.Current()), [&](const gp_Pnt& iPoint, const gp_Vec& iNormal) {
          const double rise = iNormal * gp_Vec(iPull);
          if (rise < iLeast || rise > iMost || gp_Vec(iPoint.XYZ()) * gp_Vec(iPull) < 1e-3) return false;
          rays.Perform(gp_Lin(iPoint.Translated((iNormal + gp_Vec(iPull)) * 1e-3), iPull), 0, 100);
          return rays.NbPnt() > 0;
        }))
      return true;
  return false;
}

// The sides of a slit have no room to lean. The others do so together nevertheless: one after the other, the bevel would cover
// the narrow rim of the pocket beside it.
TEST(MouldDraft, WallsLeanTogetherBesideSlits) {
  const gp_Dir pull = gp::DY();
  const TopoDS_Shape bar = BRepPrimAPI_MakeBox(gp_Ax2(gp_Pnt(19.4, -1, 0), pull, gp_Dir(1, 0, 1)), 5, 5, 42).Shape();
  const TopoDS_Shape tray = Cut(Cut(MakeBox({0, 0, 0}, {20, 40, 20}), MakeBox({2, -1, -1}, {18.9, 35, 1})), bar);
  const TopoDS_Shape slotted = Cut(tray, MakeBox({9.5, -1, 12}, {10.5, 41, 21})), top = MakeBox({-50, -50, 10}, {50, 90, 50});
  const TopoDS_Face parting = BRepBuilderAPI_MakeFace(gp_Pln(gp::Origin(), pull), -100, 100, -100, 100);
  const MouldDraft plain = DraftForMould(Divide(tray), {pull, Angle, true, parting}),
                   drafted = DraftForMould(Divide(slotted), {pull, Angle, true, parting});
  ASSERT_FALSE(plain.Shape.IsNull() || drafted.Shape.IsNull());
  EXPECT_TRUE(IsValid(drafted.Shape));
  EXPECT_NEAR(VolumeOf(Cut(drafted.Shape, top)), VolumeOf(Cut(plain.Shape, top)), 1e-3);
}

// A bore divides the sides of a slot that is too narrow for all of them. No upper part may come to stand over the lower one.
TEST(MouldDraft, DividedWallsLeanInLine) {
  const gp_Dir pull = gp::DY();
  const TopoDS_Shape slotted = Cut(MakeBox({0, 0, 0}, {20, 40, 20}), MakeBox({8.5, -1, 5}, {11.5, 41, 21}));
  const TopoDS_Shape solid = Divide(Cut(slotted, MakeCylinder({10, 30, -1}, 2.5, 30)));
  const TopoDS_Face parting = BRepBuilderAPI_MakeFace(gp_Pln(gp::Origin(), pull), -100, 100, -100, 100);
  const MouldDraft drafted = DraftForMould(solid, {pull, Angle, true, parting});
  ASSERT_FALSE(drafted.Shape.IsNull());
  EXPECT_TRUE(IsValid(drafted.Shape));
  EXPECT_FALSE(IsAnyCovered(drafted.Shape, pull, -0.5, 0.5));
}

// The side beside the foot of a tray grows under the pocket as the foot's own sides lean.
TEST(MouldDraft, WallsStayOpenAsTheyGrow) {
  if (IsLostMemoryCounted) GTEST_SKIP() << "the engine's booleans lose some where a face stands twice in a piece";
  const gp_Dir pull = gp::DX();
  const TopoDS_Shape tray = Cut(MakeBox({-30, 0, 0}, {30, 40, 15}), MakeBox({-27, 4, 2}, {27, 36, 16}));
  const TopoDS_Shape solid = Divide(Fuse(tray, MakeBox({-25, 5, -3}, {25, 35, 1})));
  const TopoDS_Face parting = BRepBuilderAPI_MakeFace(gp_Pln(gp::Origin(), pull), -100, 100, -100, 100);
  const MouldDraft drafted = DraftForMould(solid, {pull, Angle, false, parting});
  ASSERT_FALSE(drafted.Shape.IsNull());
  EXPECT_TRUE(IsValid(drafted.Shape));
  EXPECT_FALSE(IsAnyCovered(drafted.Shape, pull, std::sin(Angle) - 1e-4, std::sin(Angle) + 1e-4));
}

// At its upright edges up to there.
static TopoDS_Shape MakeRoundedBox(const gp_Pnt& iLow, const gp_Pnt& iHigh, double iRadius, double iMostX = 1e3) {
  const TopoDS_Shape box = MakeBox(iLow, iHigh);
  BRepFilletAPI_MakeFillet rounding(box);
  TopTools_IndexedMapOfShape edges;
  TopExp::MapShapes(box, TopAbs_EDGE, edges);
  for (int k = 1; k <= edges.Extent(); ++k)
    if (const gp_Lin line = BRepAdaptor_Curve(TopoDS::Edge(edges(k))).Line();
        std::abs(line.Direction().Z()) > 0.5 && line.Location().X() < iMostX)
      rounding.Add(iRadius, TopoDS::Edge(edges(k)));
  return rounding.Shape();
}

// The top of a rib lies nearly in the parting, where the engine may lose one half of the solid.
TEST(MouldDraft, RibsMayEndAtTheParting) {
  const TopoDS_Shape housing =
      Cut(MakeRoundedBox({0, 0, 0}, {40, 30, 20}, 5, 6), MakeRoundedBox({2, 2, 2}, {38, 28, 30}, 3.8, 6));
  gp_Trsf tilt;
  tilt.SetRotation(gp_Ax1(gp_Pnt(3, 4, 5), gp_Dir(1, 2, 3)), 1e-3);
  const TopoDS_Shape solid =
      Divide(BRepBuilderAPI_Transform(Fuse(housing, MakeBox({18, 1, 1}, {20, 29, 10})), tilt, true).Shape());
  Bnd_Box box;
  BRepBndLib::AddOptimal(solid, box, false, false);
  const gp_Pln middle(gp_Pnt((box.CornerMin().XYZ() + box.CornerMax().XYZ()) / 2), Up);
  const TopoDS_Face parting = BRepBuilderAPI_MakeFace(middle, -100, 100, -100, 100);
  const MouldDraft drafted = DraftForMould(solid, {Up, M_PI / 180, true, parting});
  ASSERT_FALSE(drafted.Shape.IsNull());
  EXPECT_TRUE(IsValid(drafted.Shape));
  EXPECT_GT(VolumeOf(drafted.Shape), VolumeOf(solid));
}

// The cone goes on beyond its end, where it gets wider than the place that touches the parting.
TEST(MouldDraft, ConesDoNotGrowThroughThePartingTheyTouch) {
  constexpr double wide = 20, narrow = 12, length = 30;
  const TopoDS_Shape solid = Divide(BRepPrimAPI_MakeCone(gp_Ax2(gp::Origin(), gp::DX()), wide, narrow, length));
  const TopoDS_Face parting = BRepBuilderAPI_MakeFace(gp_Pln(gp_Pnt(0, 0, -wide), Up), -100, 100, -100, 100);
  const MouldDraft drafted = DraftForMould(solid, {Up, Angle, true, parting});
  ASSERT_FALSE(drafted.Shape.IsNull());
  EXPECT_TRUE(IsValid(drafted.Shape));
  EXPECT_EQ(FindWalls(drafted.Shape, [](const gp_Pnt& iPoint) { return std::abs(iPoint.X()) < 1e-6; }).size(), 0);
  Bnd_Box box;
  BRepBndLib::AddOptimal(drafted.Shape, box, false, false);
  EXPECT_NEAR(box.CornerMin().Z(), -wide, 1e-4);
  EXPECT_LT(box.CornerMin().X(), -1.9 * wide * Lean);
}

// Its corners become cones, and a bore across goes on to the new places of the walls.
TEST(MouldDraft, RoundedWallsLeanTogether) {
  constexpr double side = 40, height = 20, round = 5, bore = 3;
  const TopoDS_Shape box = MakeRoundedBox({-side / 2, -side / 2, 0}, {side / 2, side / 2, height}, round);
  const gp_Ax2 across(gp_Pnt(-side, 0, height / 2), gp::DX());
  const TopoDS_Shape solid = Divide(Cut(box, BRepPrimAPI_MakeCylinder(across, bore, 2 * side).Shape()));
  const TopoDS_Face parting = BRepBuilderAPI_MakeFace(gp_Pln(gp::Origin(), Up), -100, 100, -100, 100);
  // A section that moves by t grows by its length times t and a circle of t, or shrinks.
  const double length = 4 * (side - 2 * round) + 2 * M_PI * round;
  for (const bool isAdding : {true, false}) {
    const MouldDraft drafted = DraftForMould(solid, {Up, Angle, isAdding, parting});
    ASSERT_FALSE(drafted.Shape.IsNull());
    EXPECT_TRUE(IsValid(drafted.Shape));
    const double sign = isAdding ? 1 : -1, inBore = 2 * M_PI * bore * bore * height / 2 * Lean;
    const double change = sign * (length * Lean * height * height / 2 - inBore) + M_PI * Lean * Lean * std::pow(height, 3) / 3;
    EXPECT_NEAR(VolumeOf(drafted.Shape) - VolumeOf(solid), change, 1e-3 * std::abs(change)) << isAdding;
    EXPECT_EQ(drafted.Leaning.Extent(), 8);
  }
}

// A groove at a corner makes all flat walls lean on wedges. The round ones at other corners follow, though rounds go on smoothly
// from their rims. Where corners are hardly rounder than those, what lies between is nearly a ball.
TEST(MouldDraft, RoundWallsLeanUnderRounds) {
  constexpr double side = 40, height = 20, round = 5, groove = 1.5, angle = M_PI / 180;
  const TopoDS_Shape box = MakeRoundedBox({-side / 2, -side / 2, 0}, {side / 2, side / 2, height}, round);
  for (const double radius : {3., 4.9}) {
    BRepFilletAPI_MakeFillet rounding(box);
    for (TopExp_Explorer edge(box, TopAbs_EDGE); edge.More() && rounding.NbContours() == 0; edge.Next())
      if (const BRepAdaptor_Curve curve(TopoDS::Edge(edge.Current()));
          curve.Value(curve.FirstParameter()).Z() + curve.Value(curve.LastParameter()).Z() > 2 * height - 1e-3)
        rounding.Add(radius, TopoDS::Edge(edge.Current()));
    const gp_Ax2 along(gp_Pnt(round - side / 2 - groove, -side, 0), gp::DY());
    const TopoDS_Shape solid = Divide(Cut(rounding.Shape(), BRepPrimAPI_MakeCylinder(along, groove, side).Shape()));
    const TopoDS_Face parting = BRepBuilderAPI_MakeFace(gp_Pln(gp::Origin(), Up), -100, 100, -100, 100);
    const MouldDraft drafted = DraftForMould(solid, {Up, angle, true, parting});
    ASSERT_FALSE(drafted.Shape.IsNull());
    EXPECT_TRUE(IsValid(drafted.Shape));
    const std::vector<TopoDS_Face> walls = FindWalls(drafted.Shape, [&](const gp_Pnt& iPoint) {
      return std::min(iPoint.X(), std::abs(iPoint.Y())) > side / 2 - round && iPoint.Z() < height - radius;
    });
    EXPECT_EQ(walls.size(), 2U) << radius;
    EXPECT_EQ(drafted.Leaning.Extent(), 8) << radius;
    for (const TopoDS_Face& wall : walls) EXPECT_NEAR(FindPointInside(wall)->Outwards.Z(), std::sin(angle), 1e-6);
  }
}

// As where a solid was made of two, of which one may be a mirror image. Their seam runs round all walls, flat and round ones.
TEST(MouldDraft, WallsInPiecesLeanWhole) {
  constexpr double side = 40, height = 20, round = 5, radius = 3, seam = 8, low = seam - 0.5;
  const auto slice = [](double iLow, double iHigh) {
    return MakeRoundedBox({-side / 2, -side / 2, iLow}, {side / 2, side / 2, iHigh}, round);
  };
  const TopoDS_Shape upper = slice(seam, height);
  BRepFilletAPI_MakeFillet rounding(upper);
  for (TopExp_Explorer edge(upper, TopAbs_EDGE); edge.More() && rounding.NbContours() == 0; edge.Next())
    if (const BRepAdaptor_Curve curve(TopoDS::Edge(edge.Current()));
        curve.Value(curve.FirstParameter()).Z() + curve.Value(curve.LastParameter()).Z() > 2 * height - 1e-3)
      rounding.Add(radius, TopoDS::Edge(edge.Current()));
  const TopoDS_Shape panel = MakeBox({-side / 2 - 0.5, -10, 1}, {0, 10, height - 5});
  const TopoDS_Face parting = BRepBuilderAPI_MakeFace(gp_Pln(gp_Pnt(0, 0, low), Up), -100, 100, -100, 100);
  gp_Trsf mirror;
  mirror.SetMirror(gp_Ax2({0, 0, seam / 2}, Up));
  for (const TopoDS_Shape& lower : {slice(0, seam), BRepBuilderAPI_Transform(slice(0, seam), mirror, true).Shape()}) {
    const TopoDS_Shape solid = Fuse(Fuse(lower, rounding.Shape()), panel);
    const MouldDraft drafted = DraftForMould(solid, {Up, Angle, true, parting});
    ASSERT_FALSE(drafted.Shape.IsNull());
    EXPECT_TRUE(IsValid(drafted.Shape));
    // Each as one, and the panel, but for its narrow sides.
    std::vector<TopoDS_Face> walls = FindWalls(
        drafted.Shape, [](const gp_Pnt& iPoint) { return iPoint.Z() > low + 1e-3 && iPoint.Z() < height - radius - 1; });
    std::erase_if(walls, [](const TopoDS_Face& iWall) { return AreaOf(iWall) < 5; });
    EXPECT_EQ(walls.size(), 8U);
    for (const TopoDS_Face& wall : walls) EXPECT_NEAR(FindPointInside(wall)->Outwards.Z(), std::sin(Angle), 1e-6);
  }
}

// Planes of real data aren't quite one.
TEST(MouldDraft, WallsInPiecesMayDifferALittle) {
  BRepBuilderAPI_MakePolygon outline;
  for (const gp_Pnt& corner : {gp_Pnt(0, 0, 0), gp_Pnt(20, 2e-5, 0), gp_Pnt(40, 0, 0), gp_Pnt(40, 30, 0), gp_Pnt(0, 30, 0)})
    outline.Add(corner);
  outline.Close();
  const TopoDS_Shape block = BRepPrimAPI_MakePrism(BRepBuilderAPI_MakeFace(outline.Wire()).Face(), gp_Vec(0, 0, 20)).Shape();
  const TopoDS_Face parting = BRepBuilderAPI_MakeFace(gp_Pln(gp::Origin(), Up), -100, 100, -100, 100);
  const MouldDraft drafted = DraftForMould(block, {Up, Angle, false, parting});
  ASSERT_FALSE(drafted.Shape.IsNull());
  EXPECT_TRUE(IsValid(drafted.Shape));
  EXPECT_EQ(FindWalls(drafted.Shape, [](const gp_Pnt& iPoint) { return iPoint.Z() > 1 && iPoint.Z() < 19; }).size(), 4U);
}

// An engraving ends where the wall has come back to its ground, and doesn't turn the wall.
TEST(MouldDraft, RoundedWallsLeanPastEngravings) {
  constexpr double side = 40, height = 20, round = 5, depth = 0.6;
  const TopoDS_Face parting = BRepBuilderAPI_MakeFace(gp_Pln(gp::Origin(), Up), -100, 100, -100, 100);
  const TopoDS_Shape box = MakeRoundedBox({-side / 2, -side / 2, 0}, {side / 2, side / 2, height}, round);
  BRepBuilderAPI_MakePolygon outline;
  for (const gp_Pnt& corner : {gp_Pnt(-8, 0, 3), gp_Pnt(6, 0, 5), gp_Pnt(9, 0, 17), gp_Pnt(2, 0, 8), gp_Pnt(-5, 0, 15)})
    outline.Add(corner.Translated({0, side / 2 - depth, 0}));
  outline.Close();
  const TopoDS_Shape letter =
      BRepPrimAPI_MakePrism(BRepBuilderAPI_MakeFace(outline.Wire()).Face(), gp_Vec(0, 2 * depth, 0)).Shape();
  const MouldDraftRequest request{Up, Angle, false, parting};
  const MouldDraft plain = DraftForMould(box, request), drafted = DraftForMould(Cut(box, letter), request);
  ASSERT_FALSE(drafted.Shape.IsNull());
  EXPECT_TRUE(IsValid(drafted.Shape));
  EXPECT_NEAR(VolumeOf(drafted.Shape), VolumeOf(Cut(plain.Shape, letter)), 1e-3);
}

// Those of a rounded box round the pulling direction, as they lean from a height.
static std::vector<NewSurface> LeanRoundedBox(const TopoDS_Shape& iSolid, double iHalf, double iRound, double iPivot) {
  const auto isOfBox = [&](const gp_Pnt& iPoint) {
    const auto beyond = [&](double iPlace) { return std::max(std::abs(iPlace) - iHalf + iRound, 0.); };
    return std::abs(std::hypot(beyond(iPoint.X()), beyond(iPoint.Y())) - iRound) < 1e-6;
  };
  std::vector<NewSurface> walls;
  for (const TopoDS_Face& wall : FindWalls(iSolid, isOfBox)) {
    const auto inside = FindPointInside(wall);
    const gp_Vec out(inside->Outwards.X(), inside->Outwards.Y(), 0);
    Handle(Geom_Surface) surface = new Geom_Plane(gp_Pnt((out * iHalf).XYZ() + gp_XYZ(0, 0, iPivot)), out + gp_Vec(0, 0, Lean));
    if (const gp_Pnt centre(std::copysign(iHalf - iRound, out.X()), std::copysign(iHalf - iRound, out.Y()), iPivot);
        BRepAdaptor_Surface(wall).GetType() == GeomAbs_Cylinder)
      surface = new Geom_ConicalSurface(gp_Ax3(centre, -Up), Angle, iRound);
    walls.push_back({wall, surface});
  }
  return walls;
}

// Wedges at planes and at the rounds between them meet without a step, outside the matter and within it. A bore stays open that
// goes through a boss into the wall.
TEST(WallWedges, FlatAndRoundWallsMeet) {
  constexpr double half = 20, height = 20, round = 5, middle = 8, radius = 4;
  const TopoDS_Shape box = MakeRoundedBox({-half, -half, 0}, {half, half, height}, round);
  const auto bar = [&](double iFrom, double iTo, double iRadius) {
    return BRepPrimAPI_MakeCylinder(gp_Ax2(gp_Pnt(iFrom, 0, middle), gp::DX()), iRadius, iTo - iFrom).Shape();
  };
  const double length = 8 * (half - round) + 2 * M_PI * round, boss = M_PI * radius * radius * Lean * (height - middle);
  const struct {
    TopoDS_Shape Part;
    bool IsAdding;
    double Covered;
  } cases[] = {{box, true, 0}, {box, false, 0}, {Cut(Fuse(box, bar(10, 26, radius)), bar(16, 27, 2)), true, boss}};
  for (const auto& [part, isAdding, covered] : cases) {
    const TopoDS_Shape solid = Divide(part);
    const double sign = isAdding ? 1 : -1;
    const std::vector<NewSurface> walls = LeanRoundedBox(solid, half, round, isAdding ? height : 0);
    const Resurfaced leaning = PutOnWedges(solid, FaceMaps(solid), walls, DraftWay(Up, Angle, isAdding), 1e-6);
    ASSERT_FALSE(leaning.Shape.IsNull()) << isAdding << covered;
    EXPECT_TRUE(IsValid(leaning.Shape)) << isAdding << covered;
    const double change = sign * length * Lean * height * height / 2 + M_PI * Lean * Lean * std::pow(height, 3) / 3 - covered;
    EXPECT_NEAR(VolumeOf(leaning.Shape) - VolumeOf(solid), change, 1e-4 * std::abs(change)) << isAdding << covered;
  }
}

// A boss as wide as a flat wall parts it. The rounds beside it go down past the boss, and its lower part may stay.
TEST(WallWedges, RoundsGoOnBesideBosses) {
  constexpr double half = 20, height = 20, round = 5, low = 12, high = 16, width = 2 * (half - round);
  const TopoDS_Shape box = MakeRoundedBox({-half, -half, 0}, {half, half, height}, round),
                     boss = MakeBox({half - 1, -width / 2, low}, {half + 10, width / 2, high}), solid = Divide(Fuse(box, boss));
  std::vector<NewSurface> walls = LeanRoundedBox(solid, half, round, height);
  std::erase_if(walls, [](const NewSurface& iWall) {
    const gp_Pnt place = FindPointInside(TopoDS::Face(iWall.Face))->Point;
    return place.X() > half - 1e-3 && place.Z() < low;
  });
  ASSERT_EQ(walls.size(), 8);
  const Resurfaced leaning = PutOnWedges(solid, FaceMaps(solid), walls, DraftWay(Up, Angle, true), WidestSteps);
  ASSERT_FALSE(leaning.Shape.IsNull());
  EXPECT_TRUE(IsValid(leaning.Shape));
  const double length = 8 * (half - round) + 2 * M_PI * round, standing = width * Lean * (height * height - 16) / 2;
  const double change = length * Lean * height * height / 2 + M_PI * Lean * Lean * std::pow(height, 3) / 3 - standing;
  EXPECT_NEAR(VolumeOf(leaning.Shape) - VolumeOf(solid), change, 1e-3 * change);
}

// Of the wedge before the wall a bore takes the length at its axis, and the countersink a piece of an oblique cone.
TEST(WallWedges, BoresAndCountersinksGoOn) {
  constexpr double half = 20, height = 20, middle = 10, radius = 3, mouth = 4;
  const gp_Dir inwards(0, 1, 0);
  const TopoDS_Shape
      bore = BRepPrimAPI_MakeCylinder(gp_Ax2(gp_Pnt(-8, -1, middle), inwards, gp_Dir(1, 0, 1)), radius, 30).Shape(),
      sink = BRepPrimAPI_MakeCone(gp_Ax2(gp_Pnt(8, 0, middle), inwards, gp_Dir(1, 0, 1)), mouth, mouth / 2, mouth / 2).Shape(),
      solid = Divide(Cut(Cut(MakeBox({-half, 0, 0}, {half, height, height}), bore), sink));
  const double depth = mouth + Lean * (height - middle),
               more = Lean * (half * height * height - M_PI * radius * radius * (height - middle)) -
                      M_PI / 3 * (std::pow(depth, 3) / std::pow(1 - Lean * Lean, 1.5) - std::pow(mouth, 3));
  const std::vector<TopoDS_Face> walls = FindWalls(solid, [](const gp_Pnt& iPoint) { return std::abs(iPoint.Y()) < 1e-6; });
  ASSERT_EQ(walls.size(), 1);
  const Handle(Geom_Surface) surface = new Geom_Plane(gp_Pnt(0, 0, height), gp_Vec(0, -1, Lean));
  const Resurfaced leaning = PutOnWedges(solid, FaceMaps(solid), {{walls[0], surface}}, DraftWay(Up, Angle, true), 1e-6);
  ASSERT_FALSE(leaning.Shape.IsNull());
  EXPECT_TRUE(IsValid(leaning.Shape));
  EXPECT_NEAR(VolumeOf(leaning.Shape) - VolumeOf(solid), more, 1e-4 * more);
}

// Along the axis, from the ground to the top of a block. With matter added it narrows downwards, all round.
static void ExpectBoreNarrows(const TopoDS_Shape& iBlock, double iRadius, double iHeight) {
  const TopoDS_Shape solid = Divide(Cut(iBlock, BRepPrimAPI_MakeCylinder(iRadius, iHeight).Shape())),
                     narrower = BRepPrimAPI_MakeCone(iRadius - Lean * iHeight, iRadius, iHeight).Shape();
  std::vector<NewSurface> walls;
  for (const TopoDS_Face& wall :
       FindWalls(solid, [&](const gp_Pnt& iPoint) { return std::abs(std::hypot(iPoint.X(), iPoint.Y()) - iRadius) < 1e-6; }))
    walls.push_back({wall, new Geom_ConicalSurface(gp_Ax3(gp_Pnt(0, 0, iHeight), Up), Angle, iRadius)});
  const Resurfaced leaning = PutOnWedges(solid, FaceMaps(solid), walls, DraftWay(Up, Angle, true), FewSteps);
  ASSERT_FALSE(leaning.Shape.IsNull());
  EXPECT_TRUE(IsValid(leaning.Shape));
  EXPECT_NEAR(VolumeOf(leaning.Shape), VolumeOf(Cut(iBlock, narrower)), 1e-3);
}

// Also where another one crosses it on one side. That goes on up to it.
TEST(WallWedges, CrossedBoresLeanAllRound) {
  if (IsLostMemoryCounted) GTEST_SKIP() << "the engine's intersection of faces loses some where bores cross";
  constexpr double half = 10, height = 20;
  const TopoDS_Shape crossing = BRepPrimAPI_MakeCylinder(gp_Ax2(gp_Pnt(-20, 2, 8), gp::DX()), 3, 40).Shape();
  ExpectBoreNarrows(Cut(MakeBox({-half, -half, 0}, {half, half, height}), crossing), 2.5, height);
}

// Another bore only grazes one that has a keyway. The new wall covers a part of the narrow opening between them.
TEST(WallWedges, GrazedBoresLeanAllRound) {
  if (IsLostMemoryCounted) GTEST_SKIP() << "the engine's intersection of faces loses some where bores cross";
  constexpr double half = 12, height = 10;
  const TopoDS_Shape grazing = BRepPrimAPI_MakeCylinder(gp_Ax2(gp_Pnt(-7.55, -20, 6), gp::DY()), 1.568, 40).Shape(),
                     keyway = MakeBox({0, -1, 0}, {8, 1, height});
  ExpectBoreNarrows(Cut(Cut(MakeBox({-half, -half, 0}, {half, half, height}), grazing), keyway), 6.1, height);
}

// Between sides that slant a wall comes forward past the round at its foot. It ends on the ground before that.
TEST(WallWedges, WallsEndBeyondNarrowFillets) {
  constexpr double top = 20, ground = 3, half = 8, slant = 0.5, radius = 0.8;
  const auto extrude = [](std::initializer_list<gp_Pnt> iCorners, const gp_Vec& iWay) {
    BRepBuilderAPI_MakePolygon outline;
    for (const gp_Pnt& corner : iCorners) outline.Add(corner);
    outline.Close();
    return BRepPrimAPI_MakePrism(BRepBuilderAPI_MakeFace(outline.Wire()), iWay).Shape();
  };
  const double widest = half + 10 * slant, narrowest = half - 10 * slant;
  const TopoDS_Shape between =
      extrude({{-10, -narrowest, 0}, {10, -widest, 0}, {10, widest, 0}, {-10, narrowest, 0}}, gp_Vec(0, 0, top));
  const TopoDS_Shape bracket = Fuse(MakeBox({-10, -20, 0}, {10, 20, ground}), MakeBox({0, -20, 0}, {10, 20, top}));
  const gp_Ax2 axis(gp_Pnt(-radius, -20, ground + radius), gp::DY());
  const TopoDS_Shape fillet =
      Cut(MakeBox({-radius, -20, ground}, {0, 20, ground + radius}), BRepPrimAPI_MakeCylinder(axis, radius, 40));
  const TopoDS_Shape solid = BRepAlgoAPI_Common(Fuse(bracket, fillet), between).Shape();
  const std::vector<TopoDS_Face> walls =
      FindWalls(solid, [](const gp_Pnt& iPoint) { return std::abs(iPoint.X()) < 1e-6 && iPoint.Z() > 4; });
  ASSERT_EQ(walls.size(), 1);
  const Handle(Geom_Surface) surface = new Geom_Plane(gp_Pnt(0, 0, top), gp_Vec(-1, 0, Lean));
  const Resurfaced leaning = PutOnWedges(solid, FaceMaps(solid), {{walls[0], surface}}, DraftWay(Up, Angle, true), FewSteps);
  ASSERT_FALSE(leaning.Shape.IsNull());
  EXPECT_TRUE(IsValid(leaning.Shape));
  const TopoDS_Shape wedge = extrude({{0, -20, top}, {-Lean * (top - ground), -20, ground}, {0, -20, ground}}, gp_Vec(0, 40, 0));
  EXPECT_NEAR(VolumeOf(leaning.Shape), VolumeOf(Fuse(solid, BRepAlgoAPI_Common(wedge, between).Shape())), 1e-3);
}

// About its top, the wall in the plane of x and z. Null where it has none, or several.
static TopoDS_Shape LeanFrontOnWedge(const TopoDS_Shape& iSolid, double iTop) {
  const std::vector<TopoDS_Face> walls = FindWalls(iSolid, [](const gp_Pnt& iPoint) { return std::abs(iPoint.Y()) < 1e-6; });
  if (walls.size() != 1) return {};
  const Handle(Geom_Surface) surface = new Geom_Plane(gp_Pnt(0, 0, iTop), gp_Vec(0, -1, Lean));
  return PutOnWedges(iSolid, FaceMaps(iSolid), {{walls[0], surface}}, DraftWay(Up, Angle, true), FewSteps).Shape;
}

// A square bore has an edge in the slope beside the wall. The new wall passes that, and no gap is left beyond it.
TEST(WallWedges, BoresEndBesideTheirWalls) {
  constexpr double height = 20, middle = 8, half = 3, beside = 0.3;
  const auto extrude = [](std::initializer_list<gp_Pnt> iCorners, const gp_Vec& iWay) {
    BRepBuilderAPI_MakePolygon outline;
    for (const gp_Pnt& corner : iCorners) outline.Add(corner);
    outline.Close();
    return BRepPrimAPI_MakePrism(BRepBuilderAPI_MakeFace(outline.Wire()), iWay).Shape();
  };
  const TopoDS_Shape block = extrude({{-20, 0, 0}, {0, 0, 0}, {4, -4, 0}, {10, -4, 0}, {10, 10, 0}, {-20, 10, 0}},
                                     height * gp_Vec(Up)),
                     bore = extrude({{beside, -9, middle},
                                     {beside - half, -9, middle + half},
                                     {beside - 2 * half, -9, middle},
                                     {beside - half, -9, middle - half}},
                                    gp_Vec(0, 30, 0)),
                     wedge = extrude({{-20, 0, height}, {-20, -Lean * height, 0}, {-20, 0, 0}}, gp_Vec(24, 0, 0)),
                     solid = Cut(block, bore);
  const TopoDS_Shape leaning = LeanFrontOnWedge(solid, height);
  ASSERT_FALSE(leaning.IsNull());
  EXPECT_TRUE(IsValid(leaning));
  EXPECT_NEAR(VolumeOf(leaning), VolumeOf(Cut(Fuse(block, wedge), bore)), 1e-4);
}

// Between bevels a wedge can't go straight out of the wall. It doesn't pass a boss there either, which may be hollow.
TEST(WallWedges, BoresInBossesStayOpen) {
  constexpr double half = 20, bevel = 5, height = 20, middle = 10, radius = 4, inner = 2;
  BRepBuilderAPI_MakePolygon outline({-half, 0, 0}, {half, 0, 0}, {half + bevel, bevel, 0});
  for (const gp_Pnt& corner : {gp_Pnt(half + bevel, 30, 0), gp_Pnt(-half - bevel, 30, 0), gp_Pnt(-half - bevel, bevel, 0)})
    outline.Add(corner);
  outline.Close();
  const auto bar = [](double iRadius, double iEnd) {
    return BRepPrimAPI_MakeCylinder(gp_Ax2(gp_Pnt(0, -10, middle), gp::DY()), iRadius, iEnd + 10).Shape();
  };
  const TopoDS_Shape block = BRepPrimAPI_MakePrism(BRepBuilderAPI_MakeFace(outline.Wire()).Face(), gp_Vec(0, 0, height)).Shape(),
                     solid = Divide(Cut(Fuse(block, bar(radius, 5)), bar(inner, 10)));
  const TopoDS_Shape leaning = LeanFrontOnWedge(solid, height);
  ASSERT_FALSE(leaning.IsNull());
  EXPECT_TRUE(IsValid(leaning));
  const double more =
      Lean * half * height * height - Lean * Lean * std::pow(height, 3) / 3 - M_PI * radius * radius * Lean * (height - middle);
  EXPECT_NEAR(VolumeOf(leaning) - VolumeOf(solid), more, 1e-4 * more);
}

// Wedges of other solids may come from the same cuts, but not where they end otherwise: beside a wall that gets narrower behind.
TEST(WallWedges, CutsAreSharedWhereEndsAreAlike) {
  constexpr double length = 40, width = 20, height = 30;
  const auto cuts = CreateWedgeCuts();
  for (const double slant : {0., 0.2, 0., 0.2}) {
    BRepBuilderAPI_MakePolygon outline(gp_Pnt(0, 0, 0), gp_Pnt(length, 0, 0), gp_Pnt(length - slant * width, width, 0),
                                       gp_Pnt(slant * width, width, 0), true);
    const TopoDS_Shape solid = BRepPrimAPI_MakePrism(BRepBuilderAPI_MakeFace(outline.Wire()), gp_Vec(0, 0, height)).Shape();
    const std::vector<TopoDS_Face> walls = FindWalls(solid, [](const gp_Pnt& iPoint) { return std::abs(iPoint.Y()) < 1e-6; });
    ASSERT_EQ(walls.size(), 1);
    const std::vector<NewSurface> leaning{{walls[0], new Geom_Plane(gp::Origin(), gp_Vec(0, -1, Lean))}};
    const Resurfaced moved =
        PutOnWedges(solid, FaceMaps(solid), leaning, DraftWay(Up, Angle, false), FewSteps, *CreateWedgeTries(cuts));
    ASSERT_FALSE(moved.Shape.IsNull()) << slant;
    const double less = Lean * height * height * (length / 2 - slant * Lean * height / 3);
    EXPECT_NEAR(VolumeOf(solid) - VolumeOf(moved.Shape), less, 1e-4) << slant;
  }
}

// As it leans, a flute runs out in a steep face far above its former end.
TEST(WallWedges, FlutesHaveNoRoofs) {
  constexpr double radius = 2.4, foot = 2.5, height = 20, angle = M_PI / 180;
  const gp_Ax2 axis(gp_Pnt(0, 14.1, foot), Up);
  const TopoDS_Shape knob = BRepPrimAPI_MakeCone(13.5, 9.5, height).Shape(),
                     solid = Divide(Cut(knob, BRepPrimAPI_MakeCylinder(axis, radius, height).Shape())),
                     wider = BRepPrimAPI_MakeCone(axis, radius, radius + height * std::tan(angle), height).Shape();
  const auto isInFlute = [](const gp_Pnt& iPoint) { return std::hypot(iPoint.X(), iPoint.Y() - 14.1) < radius + 1e-6; };
  std::vector<NewSurface> walls;
  for (const TopoDS_Face& wall : FindWalls(solid, isInFlute))
    walls.push_back({wall, new Geom_ConicalSurface(axis, angle, radius)});
  const Resurfaced leaning = PutOnWedges(solid, FaceMaps(solid), walls, DraftWay(Up, angle, false), FewSteps);
  ASSERT_FALSE(leaning.Shape.IsNull());
  EXPECT_NEAR(VolumeOf(leaning.Shape), VolumeOf(Cut(knob, wider)), 5e-4);
}

// A high wall goes on below the edge of a lower plate. Over a round one it would leave a ledge in the air.
TEST(WallWedges, RoundEdgesGetNoLedges) {
  constexpr double length = 40, width = 20, height = 30, plate = 6, radius = 2, from = 15;
  const TopoDS_Shape high = MakeBox({0, -width, 0}, {from, 0, height}), low = MakeBox({0, -width, 0}, {length, 0, plate}),
                     bar = BRepPrimAPI_MakeCylinder(gp_Ax2(gp_Pnt(0, -radius, plate - radius), gp::DX()), radius, length + 2),
                     edge = Cut(MakeBox({from, -radius, plate - radius}, {length + 1, 1, plate + 1}), bar);
  for (const bool isRound : {false, true}) {
    ShapeUpgrade_UnifySameDomain whole(Fuse(high, isRound ? Cut(low, edge) : low));
    whole.Build();
    const TopoDS_Shape& solid = whole.Shape();
    const std::vector<TopoDS_Face> walls = FindWalls(solid, [](const gp_Pnt& iPoint) { return std::abs(iPoint.Y()) < 1e-6; });
    ASSERT_EQ(walls.size(), 1);
    const Handle(Geom_Surface) surface = new Geom_Plane(gp_Pnt(0, 0, height), gp_Vec(0, 1, Lean));
    const auto tries = CreateWedgeTries();
    const DraftWay way(Up, Angle, true);
    const Resurfaced leaning = PutOnStraightWedges(solid, FaceMaps(solid), {{walls[0], surface}}, way, WidestSteps, *tries);
    EXPECT_EQ(leaning.Shape.IsNull(), isRound);
  }
}

// A bevel comes down to a wall where that is low, or a slope begins at its foot. Both go on to the wedge's new plane. The halves
// of a bore stay halves.
TEST(WallWedges, StraightOnesEndOnSlopes) {
  constexpr double length = 40, width = 20, height = 30, low = 10, from = 15, slope = 3, radius = 2, middle = 20;
  const auto makeBar = [&](double iFrom, const std::array<gp_Pnt, 3>& iSection) {
    BRepBuilderAPI_MakePolygon section(iSection[0], iSection[1], iSection[2], true);
    return BRepPrimAPI_MakePrism(BRepBuilderAPI_MakeFace(section.Wire()).Face(), gp_Vec(length - iFrom, 0, 0)).Shape();
  };
  const TopoDS_Shape high = MakeBox({0, -width, 0}, {from, 0, height}),
                     step = Fuse(
                         high,
                         Cut(MakeBox({0, -width, 0}, {length, 0, low}),
                             makeBar(from, {{{from, -slope - 1, low + 1}, {from, 1, low - slope - 1}, {from, 1, low + 1}}}))),
                     plate = Fuse(MakeBox({0, -width, 0}, {length, 0, height}),
                                  Fuse(MakeBox({0, -width, -5}, {length, width, 0}),
                                       makeBar(0, {{{0, -1, slope + 1}, {0, slope + 1, -1}, {0, -1, -1}}})));
  const auto areaAbove = [&](double iHeight) { return Lean * std::pow(height - iHeight, 2) / 2; };
  const auto areaAtSlope = [&](double iHeight) { return std::pow(Lean * (height - iHeight), 2) / (1 - Lean) / 2; };
  const TopoDS_Shape bore =
      BRepPrimAPI_MakeCylinder(gp_Ax2(gp_Pnt(from / 2, -width - 1, middle), gp::DY()), radius, width + 2).Shape();
  const double border = low - slope, inBore = M_PI * radius * radius * Lean * (height - middle);
  for (const auto& [shape, added] :
       {std::pair(step, length * areaAbove(0) - (length - from) * (areaAbove(border) + areaAtSlope(border))),
        std::pair(plate, length * (areaAbove(slope) + areaAtSlope(slope)))}) {
    ShapeUpgrade_UnifySameDomain whole(shape);
    whole.Build();
    const TopoDS_Shape solid = Divide(Cut(whole.Shape(), bore));
    const std::vector<TopoDS_Face> walls =
        FindWalls(solid, [](const gp_Pnt& iPoint) { return std::abs(iPoint.Y()) < 1e-6 && iPoint.Z() > 0; });
    ASSERT_EQ(walls.size(), 1);
    const Handle(Geom_Surface) surface = new Geom_Plane(gp_Pnt(0, 0, height), gp_Vec(0, 1, Lean));
    const Resurfaced leaning = PutOnStraightWedges(solid, FaceMaps(solid), {{walls[0], surface}}, DraftWay(Up, Angle, true),
                                                   WidestSteps, *CreateWedgeTries());
    ASSERT_FALSE(leaning.Shape.IsNull());
    EXPECT_TRUE(IsValid(leaning.Shape));
    EXPECT_NEAR(VolumeOf(leaning.Shape) - VolumeOf(solid), added - inBore, 1e-4);
    EXPECT_TRUE(Divide(leaning.Shape).IsSame(leaning.Shape));
  }
}

// The round at the foot of a wall is narrower than its way, and a pipe stands on the wall: neither keeps a wedge from going
// straight out of it.
TEST(WallWedges, StraightOnesCoverRoundFeet) {
  constexpr double top = 20, length = 30, radius = 3, bore = 1.5, middle = 12;
  const auto bar = [](double iRadius, double iFrom, double iTo) {
    return BRepPrimAPI_MakeCylinder(gp_Ax2(gp_Pnt(length / 2, iFrom, middle), gp::DY()), iRadius, iTo - iFrom).Shape();
  };
  const TopoDS_Shape round = Cut(MakeBox({0, -1, 0}, {length, 1, 1}),
                                 BRepPrimAPI_MakeCylinder(gp_Ax2(gp_Pnt(-1, -1, 1), gp::DX()), 1, length + 2).Shape());
  ShapeUpgrade_UnifySameDomain whole(
      Fuse(Fuse(MakeBox({0, 0, -5}, {length, 8, top}), MakeBox({0, -10, -5}, {length, 1, 0})), round));
  whole.Build();
  const TopoDS_Shape solid = Divide(Cut(Fuse(whole.Shape(), bar(radius, -4, 1)), bar(bore, -5, 9)));
  const std::vector<TopoDS_Face> walls =
      FindWalls(solid, [](const gp_Pnt& iPoint) { return std::abs(iPoint.Y()) < 1e-6 && iPoint.Z() > 0; });
  ASSERT_EQ(walls.size(), 1);
  const Handle(Geom_Surface) surface = new Geom_Plane(gp_Pnt(0, 0, top), gp_Vec(0, -1, Lean));
  const Resurfaced leaning = PutOnStraightWedges(solid, FaceMaps(solid), {{walls[0], surface}}, DraftWay(Up, Angle, true),
                                                 WidestSteps, *CreateWedgeTries());
  ASSERT_FALSE(leaning.Shape.IsNull());
  EXPECT_TRUE(IsValid(leaning.Shape));
  const double more = length * (Lean * top * top / 2 - (1 - M_PI / 4)) - M_PI * radius * radius * Lean * (top - middle);
  EXPECT_NEAR(VolumeOf(leaning.Shape) - VolumeOf(solid), more, 1e-3);
}

// A low boss goes round the edge of its wall. A wedge that ends beside it would leave a pit over it.
TEST(WallWedges, BossesAtEdgesGetNoPits) {
  constexpr double length = 40, width = 20, height = 30, thick = 0.5, from = 30;
  for (const bool hasBoss : {false, true}) {
    const TopoDS_Shape block = MakeBox({0, 0, 0}, {length, width, height}), boss = MakeBox({from, -thick, 10}, {length, 1, 20});
    ShapeUpgrade_UnifySameDomain whole(hasBoss ? Fuse(block, boss) : block);
    whole.Build();
    const TopoDS_Shape& solid = whole.Shape();
    const std::vector<TopoDS_Face> walls = FindWalls(solid, [](const gp_Pnt& iPoint) { return std::abs(iPoint.Y()) < 1e-6; });
    ASSERT_EQ(walls.size(), 1);
    const Handle(Geom_Surface) surface = new Geom_Plane(gp_Pnt(0, 0, height), gp_Vec(0, -1, Lean));
    const auto tries = CreateWedgeTries();
    const DraftWay way(Up, Angle, true);
    const Resurfaced leaning = PutOnStraightWedges(solid, FaceMaps(solid), {{walls[0], surface}}, way, WidestSteps, *tries);
    EXPECT_EQ(leaning.Shape.IsNull(), hasBoss);
  }
}

// Raised letters on a wall that comes forward are covered where they are low, and stick out of it elsewhere.
TEST(WallWedges, StraightOnesGoThroughLetters) {
  constexpr double length = 30, height = 20, wide = 4, thick = 0.5;
  const auto makeLetter = [](double iFrom, double iTo) { return MakeBox({10, -thick, iFrom}, {10 + wide, 1, iTo}); };
  const TopoDS_Shape solid = Fuse(MakeBox({0, 0, 0}, {length, 20, height}), Fuse(makeLetter(2, 6), makeLetter(17, 19)));
  const std::vector<TopoDS_Face> walls = FindWalls(solid, [](const gp_Pnt& iPoint) { return std::abs(iPoint.Y()) < 1e-6; });
  ASSERT_EQ(walls.size(), 1);
  const Handle(Geom_Surface) surface = new Geom_Plane(gp_Pnt(0, 0, height), gp_Vec(0, -1, Lean));
  const auto tries = CreateWedgeTries();
  const Resurfaced leaning =
      PutOnStraightWedges(solid, FaceMaps(solid), {{walls[0], surface}}, DraftWay(Up, Angle, true), WidestSteps, *tries);
  ASSERT_FALSE(leaning.Shape.IsNull());
  EXPECT_TRUE(IsValid(leaning.Shape));
  const double covered = 4 * thick, behind = Lean * (3 * 3 - 1 * 1) / 2;  // sections of the letters
  EXPECT_NEAR(VolumeOf(leaning.Shape) - VolumeOf(solid), Lean * length * height * height / 2 - wide * (covered + behind), 1e-4);
}

// A free-form pin or bore in a round wall goes on from itself, which some ways to end a wedge can't do. Others end with steps
// beside the flat walls.
TEST(WallWedges, StepsAreLeftWhereOtherEndsFail) {
  constexpr double radius = 20, height = 10;
  const gp_Ax2 across(gp_Pnt(10, 10, height / 2), gp_Dir(-1, -1, 0), Up);
  const gp_Elips ellipse(across, 1.5, 1);
  const TopoDS_Wire halves = BRepBuilderAPI_MakeWire(BRepBuilderAPI_MakeEdge(ellipse, 0, M_PI).Edge(),
                                                     BRepBuilderAPI_MakeEdge(ellipse, M_PI, 2 * M_PI).Edge());
  const TopoDS_Shape pin = BRepPrimAPI_MakePrism(BRepBuilderAPI_MakeFace(halves).Face(), gp_Vec(across.Direction()) * 10).Shape(),
                     round = BRepPrimAPI_MakeCylinder(gp_Ax2(gp_Pnt(radius, radius, 0), Up, -gp::DX()), radius, height, M_PI / 2),
                     block =
                         Fuse(round, Fuse(MakeBox({radius, 0, 0}, {60, 60, height}), MakeBox({0, radius, 0}, {60, 60, height}))),
                     solid = Fuse(MakeBox({-30, -30, -5}, {90, 90, 0}), block);
  for (const bool isAdding : {true, false}) {
    const TopoDS_Shape part = isAdding ? Fuse(solid, pin) : Cut(solid, pin);
    const std::vector<TopoDS_Face> walls = FindWalls(part, [](const gp_Pnt& iPoint) {
      return iPoint.Z() > 0 && std::abs(std::hypot(iPoint.X() - radius, iPoint.Y() - radius) - radius) < 1e-6 &&
             std::max(iPoint.X(), iPoint.Y()) < radius;
    });
    ASSERT_EQ(walls.size(), 1);
    const gp_Ax3 axes(gp_Pnt(radius, radius, isAdding ? height : 0), Up);
    const std::vector<NewSurface> leaning{{walls[0], new Geom_ConicalSurface(axes, -Angle, radius)}};
    const auto tries = CreateWedgeTries();  // which wider steps begin with
    const FaceMaps maps(part);
    const DraftWay way(Up, Angle, isAdding);
    const Resurfaced narrow = PutOnWedges(part, maps, leaning, way, FewSteps, *tries);
    EXPECT_TRUE(narrow.Shape.IsNull() && narrow.HasWideSteps) << isAdding;
    const Resurfaced moved = PutOnWedges(part, maps, leaning, way, WidestSteps, *tries);
    ASSERT_FALSE(moved.Shape.IsNull()) << isAdding;
    EXPECT_TRUE(IsValid(moved.Shape)) << isAdding;
    EXPECT_GT(moved.Steps, FewSteps) << isAdding;
  }
}

// The foot of a boss comes to stand beyond the edge of a block. There its wall goes on down to what the block stands on, or with
// it to where that ends.
TEST(MouldDraft, BossesLeanPastTheEdgeOfTheirGround) {
  constexpr double width = 10, from = 20, top = 40;
  const TopoDS_Shape ground = MakeBox({-60, -40, -5}, {60, 40, 0}), block = MakeBox({-30, 0, 0}, {30, 20, from});
  const auto frustum = [](double iLength, double iNear, double iFar, double iTop) {
    const double more = Lean * iTop, wide = iLength + 2 * more, deep = iFar - iNear + 2 * more;
    const gp_Ax2 axes(gp_Pnt(-wide / 2, iFar + more, 0), -gp::DY(), gp::DX());
    return BRepPrimAPI_MakeWedge(axes, wide, iTop, deep, more, more, wide - more, deep - more).Shape();
  };
  for (const double ledge : {0.5, 3.}) {  // the second one is wide enough
    const TopoDS_Shape boss = MakeBox({-width / 2, ledge, from}, {width / 2, 12, top}), leaning = frustum(width, ledge, 12, top);
    const std::pair<TopoDS_Shape, TopoDS_Shape> cases[] = {
        {Fuse(Fuse(ground, block), boss), Fuse(Fuse(ground, frustum(60, 0, 20, from)), leaning)},
        {Fuse(block, boss), Fuse(block, ledge < 1 ? leaning : Cut(leaning, MakeBox({-30, -10, 0}, {30, 20, from})))}};
    for (const auto& [solid, wanted] : cases) {
      const MouldDraft drafted = DraftForMould(solid, {Up, Angle, true});
      ASSERT_FALSE(drafted.Shape.IsNull()) << ledge;
      EXPECT_TRUE(IsDraftOf(drafted.Shape, solid, {Up, Angle, true})) << ledge;
      const double gain = VolumeOf(wanted) - VolumeOf(solid);
      EXPECT_NEAR(VolumeOf(drafted.Shape) - VolumeOf(solid), gain, 1e-5 * gain) << ledge;
    }
  }
}

// What is hollow right under the floor before a wall stays so.
TEST(WallWedges, FloorsEndWedgesOverTunnels) {
  constexpr double half = 20, height = 20;
  const TopoDS_Shape tunnel = BRepPrimAPI_MakeCylinder(gp_Ax2(gp_Pnt(-30, -1, -3), gp::DX()), 1.5, 60).Shape(),
                     floor = MakeBox({-half, -half, -10}, {half, 10, 0}), wall = MakeBox({-half, 0, -10}, {half, 10, height}),
                     solid = Divide(Cut(Fuse(floor, wall), tunnel));
  const std::vector<TopoDS_Face> walls =
      FindWalls(solid, [](const gp_Pnt& iPoint) { return iPoint.Z() > 0 && std::abs(iPoint.Y()) < 1e-6; });
  ASSERT_EQ(walls.size(), 1);
  const Handle(Geom_Surface) surface = new Geom_Plane(gp_Pnt(0, 0, height), gp_Vec(0, -1, Lean));
  const Resurfaced leaning = PutOnWedges(solid, FaceMaps(solid), {{walls[0], surface}}, DraftWay(Up, Angle, true), FewSteps);
  ASSERT_FALSE(leaning.Shape.IsNull());
  EXPECT_TRUE(IsValid(leaning.Shape));
  const double more = Lean * half * height * height;
  EXPECT_NEAR(VolumeOf(leaning.Shape) - VolumeOf(solid), more, 1e-4 * more);
}

// A wall comes forward over a hole in the plate on which it stands, and goes on down through that. Below the plate it ends.
TEST(WallWedges, HolesBesideWallsAreFilledToTheirEnd) {
  constexpr double bottom = 2, ground = 5, top = 25, width = 30, radius = 2, middle = 2.5;
  const TopoDS_Shape plate = MakeBox({-20, 0, bottom}, {40, width, ground}), wall = MakeBox({-20, 0, bottom}, {0, width, top}),
                     foot = MakeBox({35, 0, 0}, {40, width, bottom}),
                     solid = Cut(Fuse(Fuse(plate, wall), foot), MakeCylinder({middle, width / 2, 0}, radius, 10));
  const std::vector<TopoDS_Face> walls = FindWalls(solid, [](const gp_Pnt& iPoint) { return std::abs(iPoint.X()) < 1e-6; });
  ASSERT_EQ(walls.size(), 1);
  const Handle(Geom_Surface) surface = new Geom_Plane(gp_Pnt(0, 0, top), gp_Vec(1, 0, Lean));
  DraftWay way(Up, Angle, true);
  way.Floor = 0;
  const Resurfaced leaning = PutOnWedgesToFloor(solid, FaceMaps(solid), {{walls[0], surface}}, way, FewSteps);
  ASSERT_FALSE(leaning.Shape.IsNull());
  EXPECT_TRUE(IsValid(leaning.Shape));
  double more = Lean * width * std::pow(top - ground, 2) / 2;
  constexpr int steps = 100;
  for (int k = 0; k < steps; ++k) {  // segments of the hole
    const double far = Lean * (top - bottom - (ground - bottom) * (k + 0.5) / steps) - middle;
    const double segment = radius * radius * std::acos(-far / radius) + far * std::sqrt(radius * radius - far * far);
    more += segment * (ground - bottom) / steps;
  }
  EXPECT_NEAR(VolumeOf(leaning.Shape) - VolumeOf(solid), more, 1e-3);
}

// Flat faces may stand for the round at the foot of a wall. Where they are narrower than its way it covers them all, however
// steep they are.
TEST(WallWedges, BevelsAtTheFootAreCovered) {
  constexpr double top = 20, length = 30, back = 10, bottom = -5;
  BRepBuilderAPI_MakePolygon outline;
  for (const auto& [out, height] :
       {std::pair(-back, bottom), {back, bottom}, {back, 0.}, {0.7, 0.}, {0.5, 0.2}, {0., 1.4}, {0., top}, {-back, top}})
    outline.Add(gp_Pnt(0, -out, height));
  outline.Close();
  const TopoDS_Shape solid = BRepPrimAPI_MakePrism(BRepBuilderAPI_MakeFace(outline.Wire()).Face(), gp_Vec(length, 0, 0)).Shape();
  const std::vector<TopoDS_Face> walls =
      FindWalls(solid, [](const gp_Pnt& iPoint) { return std::abs(iPoint.Y()) < 1e-6 && iPoint.Z() > 0; });
  ASSERT_EQ(walls.size(), 1);
  const Handle(Geom_Surface) surface = new Geom_Plane(gp_Pnt(0, 0, top), gp_Vec(0, -1, Lean));
  DraftWay way(Up, Angle, true);
  way.Floor = bottom;
  const Resurfaced leaning = PutOnWedgesToFloor(solid, FaceMaps(solid), {{walls[0], surface}}, way, FewSteps);
  ASSERT_FALSE(leaning.Shape.IsNull());
  EXPECT_TRUE(IsValid(leaning.Shape));
  const double bevels = (0.5 * 1.2) / 2 + 0.5 * 0.2 + 0.2 * 0.2 / 2;
  EXPECT_NEAR(VolumeOf(leaning.Shape) - VolumeOf(solid), length * (Lean * top * top / 2 - bevels), 1e-4);
}

// A steep cone below recedes so slowly that the wall's new place meets it far below the rim, whatever surfaces and lines stand
// for round ones.
TEST(WallWedges, RoundWallsGoOnOverSteepCones) {
  constexpr double radius = 8, height = 10, slope = 0.12, least = M_PI / 180;
  const double lean = std::tan(least), below = lean * height / (slope - lean), foot = radius + slope * below;
  const TopoDS_Shape cone = BRepPrimAPI_MakeCone(gp_Ax2(gp_Pnt(0, 0, -height), Up), radius + slope * height, radius, height);
  const TopoDS_Shape plain = Divide(Fuse(cone, MakeCylinder({0, 0, 0}, radius, height)));
  for (const TopoDS_Shape& solid : {plain, BRepBuilderAPI_NurbsConvert(plain, true).Shape()}) {
    std::vector<NewSurface> walls;
    for (const TopoDS_Face& wall : FindWalls(solid, [](const gp_Pnt& iPoint) { return iPoint.Z() > 0; }))
      walls.push_back({wall, new Geom_ConicalSurface(gp_Ax3(gp_Pnt(0, 0, height), -Up), least, radius)});
    ASSERT_EQ(walls.size(), 2);
    const Resurfaced leaning = PutOnWedges(solid, FaceMaps(solid), walls, DraftWay(Up, least, true), 1e-6);
    ASSERT_FALSE(leaning.Shape.IsNull());
    EXPECT_TRUE(IsValid(leaning.Shape));
    const auto frustum = [foot](double iHeight) { return M_PI * iHeight * (foot * foot + foot * radius + radius * radius) / 3; };
    const double change = frustum(height + below) - frustum(below) - M_PI * radius * radius * height;
    EXPECT_NEAR(VolumeOf(leaning.Shape) - VolumeOf(solid), change, 1e-3 * change);
  }
}

// A level round meets an upright one in a mitre that ends smoothly, and so doesn't part the space before them. There the upright
// one leans, but must not go on over the other.
TEST(WallWedges, RoundWallsEndAtMitres) {
  constexpr double side = 40, height = 22, radius = 4.6;
  const TopoDS_Shape upright = Cut(MakeBox({-1, -1, -1}, {radius, radius, height + 1}),
                                   MakeCylinder({radius, radius, -2}, radius, height + 4)),
                     above =
                         Cut(MakeBox({-1, -1, height - radius}, {side + 1, radius, height + 1}),
                             BRepPrimAPI_MakeCylinder(gp_Ax2(gp_Pnt(-2, radius, height - radius), gp::DX()), radius, side + 4)),
                     solid = Divide(Cut(Cut(MakeBox({0, 0, 0}, {side, side, height}), upright), above));
  const std::vector<TopoDS_Face> walls = FindWalls(solid, [](const gp_Pnt& iPoint) {
    return std::abs(std::hypot(iPoint.X() - radius, iPoint.Y() - radius) - radius) < 1e-6 && iPoint.X() < radius - 1e-3 &&
           iPoint.Y() < radius - 1e-3;
  });
  ASSERT_EQ(walls.size(), 1);
  const Handle(Geom_Surface) surface = new Geom_ConicalSurface(gp_Ax3(gp_Pnt(radius, radius, height), -Up), Angle, radius);
  const Resurfaced leaning = PutOnWedges(solid, FaceMaps(solid), {{walls[0], surface}}, DraftWay(Up, Angle, true), WidestSteps);
  ASSERT_FALSE(leaning.Shape.IsNull());
  EXPECT_TRUE(IsValid(leaning.Shape));
  EXPECT_LT(VolumeOf(leaning.Shape) - VolumeOf(Cut(leaning.Shape, above)), 1e-3);
  // Round the axis and down: from the old walls to the new one, which goes on to the flat walls, or to the round above.
  constexpr int steps = 400;
  constexpr double turn = 1.5 * M_PI / steps, depth = height / steps;
  double change = 0;
  for (int i = 0; i < steps; ++i)
    for (int k = 0; k < steps; ++k) {
      const double around = (i + 0.5) * turn - M_PI / 2, below = (k + 0.5) * depth, missing = std::max(radius - below, 0.),
                   reach = std::sqrt(radius * radius - missing * missing), sine = std::sin(around);
      const double old = radius / std::cos(std::max({0., -around, around - M_PI / 2}));
      const double most = std::min(radius + below * Lean, sine > 0 && missing > 0 ? reach / sine : 1e300);
      change += std::max(most * most - old * old, 0.) / 2 * turn * depth;
    }
  EXPECT_NEAR(VolumeOf(leaning.Shape) - VolumeOf(solid), change, 1e-3 * change);
}

// A round above a ledge touches a plane that goes on down beside that. It leans up to the plane, as there is no ground before it.
TEST(WallWedges, RoundWallsEndOnPlanesWithoutGround) {
  constexpr double side = 20, ledge = 10, top = 25, radius = 3;
  const TopoDS_Shape square = MakeBox({side - radius, -1, ledge}, {side + 1, radius, top + 1}),
                     corner = Cut(square, MakeCylinder({side - radius, radius, 0}, radius, top + 2)),
                     step = Fuse(MakeBox({0, 0, 0}, {2 * side, side, ledge}), MakeBox({0, 0, 0}, {side, side, top})),
                     solid = Cut(step, corner);
  const std::vector<TopoDS_Face> walls = FindWalls(solid, [](const gp_Pnt& iPoint) {
    return std::abs(std::hypot(iPoint.X() - side + radius, iPoint.Y() - radius) - radius) < 1e-6 && iPoint.Y() < radius - 1e-3 &&
           iPoint.X() > side - radius + 1e-3;
  });
  ASSERT_EQ(walls.size(), 1);
  const Handle(Geom_Surface) surface = new Geom_ConicalSurface(gp_Ax3(gp_Pnt(side - radius, radius, top), -Up), Angle, radius);
  const Resurfaced leaning = PutOnWedges(solid, FaceMaps(solid), {{walls[0], surface}}, DraftWay(Up, Angle, true), FewSteps);
  ASSERT_FALSE(leaning.Shape.IsNull());
  EXPECT_TRUE(IsValid(leaning.Shape));
  const TopoDS_Shape cone =
      BRepPrimAPI_MakeCone(gp_Ax2(gp_Pnt(side - radius, radius, ledge), Up), radius + (top - ledge) * Lean, radius, top - ledge)
          .Shape();
  EXPECT_NEAR(VolumeOf(leaning.Shape), VolumeOf(Fuse(solid, BRepAlgoAPI_Common(cone, step).Shape())), 1e-3);
}

// The sides of lofted solids bulge as round walls do, but aren't exactly round.
TEST(WallWedges, RoundWallsMayBeApproximate) {
  constexpr double half = 30, height = 20, radius = 100;
  constexpr int count = 6;
  const auto yAt = [](double iX, double iRadius) { return -std::sqrt(iRadius * iRadius - iX * iX); };
  const Handle(TColgp_HArray1OfPnt) points = new TColgp_HArray1OfPnt(1, count);
  for (int k = 0; k < count; ++k) {
    const double x = half * (2. * k / (count - 1) - 1);
    points->SetValue(k + 1, gp_Pnt(x, yAt(x, radius), 0));
  }
  GeomAPI_Interpolate bulge(points, false, 1e-7);
  bulge.Perform();
  const gp_Pnt &left = points->First(), &right = points->Last(), farRight(half, 0, 0), farLeft(-half, 0, 0);
  BRepBuilderAPI_MakeWire outline(BRepBuilderAPI_MakeEdge(bulge.Curve()), BRepBuilderAPI_MakeEdge(right, farRight),
                                  BRepBuilderAPI_MakeEdge(farRight, farLeft), BRepBuilderAPI_MakeEdge(farLeft, left));
  const TopoDS_Shape block = BRepPrimAPI_MakePrism(BRepBuilderAPI_MakeFace(outline.Wire()).Face(), gp_Vec(0, 0, height)).Shape(),
                     solid = Fuse(block, MakeBox({-60, -130, -5}, {60, 30, 0}));
  const std::vector<TopoDS_Face> walls = FindWalls(solid, [&](const gp_Pnt& iPoint) {
    return iPoint.Z() > 0 && std::abs(std::hypot(iPoint.X(), iPoint.Y()) - radius) < 1e-2;
  });
  ASSERT_EQ(walls.size(), 1);
  const Handle(Geom_Surface) surface = new Geom_ConicalSurface(gp_Ax3(gp_Pnt(0, 0, height), -Up), Angle, radius);
  const Resurfaced leaning = PutOnWedges(solid, FaceMaps(solid), {{walls[0], surface}}, DraftWay(Up, Angle, true), FewSteps);
  ASSERT_FALSE(leaning.Shape.IsNull());
  EXPECT_TRUE(IsValid(leaning.Shape));
  constexpr int steps = 400;
  double change = 0;
  for (int i = 0; i < steps; ++i)
    for (int k = 0; k < steps; ++k) {
      const double x = half * (2 * (i + 0.5) / steps - 1), below = height * (k + 0.5) / steps;
      change += (yAt(x, radius) - yAt(x, radius + below * Lean)) * (2 * half / steps) * (height / steps);
    }
  EXPECT_NEAR(VolumeOf(leaning.Shape) - VolumeOf(solid), change, 1e-2 * change);
}

// Where a round wall goes on smoothly above its rim, and leans from a little higher up, a narrow ledge is left.
TEST(WallWedges, RoundWallsMayHaveNarrowLedges) {
  constexpr double radius = 8, height = 10, more = 0.5, slope = 0.01;
  const TopoDS_Shape above = BRepPrimAPI_MakeCone(gp_Ax2(gp_Pnt(0, 0, height), Up), radius, radius - slope * height, height);
  const TopoDS_Shape solid =
      Divide(Fuse(Fuse(MakeBox({-20, -20, -5}, {20, 20, 0}), MakeCylinder({0, 0, 0}, radius, height)), above));
  std::vector<NewSurface> walls;
  for (const TopoDS_Face& wall : FindWalls(solid, [](const gp_Pnt& iPoint) {
         return iPoint.Z() > 0 && iPoint.Z() < height && std::hypot(iPoint.X(), iPoint.Y()) < radius + 1e-3;
       }))
    walls.push_back({wall, new Geom_ConicalSurface(gp_Ax3(gp_Pnt(0, 0, height + more), -Up), Angle, radius)});
  ASSERT_EQ(walls.size(), 2);
  const Resurfaced leaning = PutOnWedges(solid, FaceMaps(solid), walls, DraftWay(Up, Angle, true), WidestSteps);
  ASSERT_FALSE(leaning.Shape.IsNull());
  EXPECT_TRUE(IsValid(leaning.Shape));
  const double rim = radius + more * Lean, foot = rim + height * Lean;
  const double change = M_PI * height * ((foot * foot + foot * rim + rim * rim) / 3 - radius * radius);
  EXPECT_NEAR(VolumeOf(leaning.Shape) - VolumeOf(solid), change, 1e-3 * change);
}

// Over a wall with a large round a wedge reaches far up, and what the wall ends at has to reach as far.
TEST(WallWedges, EndsGoOnBesideLargeRounds) {
  constexpr double length = 30, height = 8, radius = 6, slant = 0.2;
  BRepBuilderAPI_MakePolygon outline({0, 0, 0}, {length, length * slant, 0}, {length, 30, 0}, {0, 30, 0}, true);
  const TopoDS_Shape sharp =
      BRepPrimAPI_MakePrism(BRepBuilderAPI_MakeFace(outline.Wire()).Face(), gp_Vec(0, 0, height + radius)).Shape();
  BRepFilletAPI_MakeFillet rounding(sharp);
  for (TopExp_Explorer each(sharp, TopAbs_EDGE); each.More(); each.Next()) {
    const BRepAdaptor_Curve edge(TopoDS::Edge(each.Current()));
    const gp_Pnt middle = edge.Value((edge.FirstParameter() + edge.LastParameter()) / 2);
    if (middle.Z() < height + 1 || std::abs(middle.Y() - middle.X() * slant) > 1e-6) continue;
    rounding.Add(radius, TopoDS::Edge(each.Current()));
    break;
  }
  const TopoDS_Shape solid = Fuse(rounding.Shape(), MakeBox({-10, -20, 0}, {0, 30, 30}));
  const gp_Vec out = gp_Vec(slant, -1, 0).Normalized();
  const std::vector<TopoDS_Face> walls = FindWalls(solid, [&](const gp_Pnt& iPoint) {
    return iPoint.X() > 1e-3 && iPoint.Z() < height && std::abs(gp_Vec(iPoint.XYZ()) * out) < 1e-6;
  });
  ASSERT_EQ(walls.size(), 1U);
  const gp_Pln leaning(gp::Origin(), out + gp_Vec(0, 0, Lean));
  const Resurfaced moved =
      PutOnWedges(solid, FaceMaps(solid), {{walls[0], new Geom_Plane(leaning)}}, DraftWay(Up, Angle, false), FewSteps);
  ASSERT_FALSE(moved.Shape.IsNull());
  EXPECT_TRUE(IsValid(moved.Shape));
  const TopoDS_Face side = BRepBuilderAPI_MakeFace(leaning, -100, 100, -100, 100);
  const TopoDS_Shape before = BRepPrimAPI_MakePrism(side, gp_Vec(leaning.Axis().Direction()) * 100).Shape(),
                     taken = BRepAlgoAPI_Common(before, MakeBox({0, -50, 0}, {100, 50, 50})).Shape();
  EXPECT_NEAR(VolumeOf(moved.Shape), VolumeOf(Cut(solid, taken)), 1e-3);
}

// A bevel between walls that lean already ends in a tip. As it leans, too, it goes on along the edge above.
TEST(WallWedges, BevelsGoOnBeyondTheirTips) {
  constexpr double side = 40, height = 40, slope = 0.07;
  const double width = slope * height, far = side - slope * height;
  const TopoDS_Shape frustum =
      BRepPrimAPI_MakeWedge(gp_Ax2(gp::Origin(), -gp::DY(), gp::DX()), side, height, side, width, width, far, far).Solid();
  Bnd_Box box;
  BRepBndLib::AddOptimal(frustum, box, false, false);
  const gp_Pnt corner(box.CornerMin().X(), box.CornerMin().Y(), 0);
  BRepBuilderAPI_MakePolygon outline(corner, corner.Translated({width, 0, 0}), corner.Translated({0, width, 0}), true);
  const TopoDS_Shape tool = BRepPrimAPI_MakePrism(BRepBuilderAPI_MakeFace(outline.Wire()).Face(), gp_Vec(0, 0, height)).Shape();
  const TopoDS_Shape solid = Cut(frustum, tool);
  const std::vector<TopoDS_Face> bevel =
      FindWalls(solid, [&](const gp_Pnt& iPoint) { return std::abs(gp_Vec(corner, iPoint) * gp_Vec(1, 1, 0) - width) < 1e-6; });
  ASSERT_EQ(bevel.size(), 1);
  const gp_Dir normal(gp_Vec(-1, -1, 0).Normalized() + gp_Vec(0, 0, Lean));
  const Resurfaced leaning =
      PutOnWedges(solid, FaceMaps(solid), {{bevel[0], new Geom_Plane(corner.Translated({width, 0, 0}), normal)}},
                  DraftWay(Up, Angle, false), 1e-6);
  ASSERT_FALSE(leaning.Shape.IsNull());
  EXPECT_TRUE(IsValid(leaning.Shape));
  // Of a corner a section takes the square of its depth.
  const double depth = width / std::sqrt(2), growth = Lean - std::sqrt(2) * slope;
  const double before = std::pow(depth, 3) / (3 * std::sqrt(2) * slope),
               after = (std::pow(depth + growth * height, 3) - std::pow(depth, 3)) / (3 * growth);
  EXPECT_NEAR(VolumeOf(solid) - VolumeOf(leaning.Shape), after - before, 1e-4 * (after - before));
}

// Whose rim touches the top in a corner, and no longer does at the new place.
TEST(WallWedges, WallsLeaveCornersOfPitsBehind) {
  constexpr double side = 20, deep = 3;
  BRepBuilderAPI_MakePolygon rim(gp_Pnt(side / 2, 0, side), gp_Pnt(side / 2 + 4, 0, side - 4), gp_Pnt(side / 2, 0, side - 8),
                                 gp_Pnt(side / 2 - 4, 0, side - 4), true);
  const TopoDS_Shape pit = BRepPrimAPI_MakePrism(BRepBuilderAPI_MakeFace(rim.Wire()).Face(), gp_Vec(0, deep, -deep)).Shape();
  const TopoDS_Shape solid = Cut(MakeBox({0, 0, 0}, {side, side, side}), pit);
  const std::vector<TopoDS_Face> walls = FindWalls(solid, [](const gp_Pnt& iPoint) { return iPoint.Y() < 1e-6; });
  ASSERT_EQ(walls.size(), 1u);
  const gp_Dir normal(0, -std::cos(Angle), std::sin(Angle));
  const Resurfaced leaning = PutOnWedges(solid, FaceMaps(solid), {{walls[0], new Geom_Plane(gp::Origin(), normal)}},
                                         DraftWay(Up, Angle, false), FewSteps);
  ASSERT_FALSE(leaning.Shape.IsNull());
  EXPECT_TRUE(IsValid(leaning.Shape));
  const TopoDS_Shape before = MakeBox({-1, -5, -1}, {side + 1, 0, 2 * side});
  gp_Trsf turn;
  turn.SetRotation(gp::OX(), -Angle);
  EXPECT_NEAR(VolumeOf(leaning.Shape), VolumeOf(Cut(solid, BRepBuilderAPI_Transform(before, turn).Shape())), 1e-3);
}

// Their new places end beside the lid on which they stand, by little or by more. There they go on down to the parting, and the
// lid stays hollow.
TEST(MouldDraft, BossesAndRibsLeanPastTheBorderOfTheirGround) {
  constexpr double side = 30, thick = 6;
  const TopoDS_Face parting = BRepBuilderAPI_MakeFace(gp_Pln(gp::Origin(), Up), -100, 100, -100, 100);
  const auto draft = [&](const TopoDS_Shape& iSolid) { return DraftForMould(Divide(iSolid), {Up, Angle, true, parting}).Shape; };
  const struct { double Radius, Height, Gap; } cases[] = {{3, 12, 0.3}, {7, 6, 0.2}};
  for (const auto& [radius, height, gap] : cases) {
    SCOPED_TRACE(radius);
    const TopoDS_Shape plate = MakeBox({0, 0, 0}, {side, side, thick}),
                       boss = MakeCylinder({gap + radius, side / 2, 0}, radius, thick + height),
                       rib = MakeBox({side / 2, gap, 0}, {side - 5, 2, thick + height}),
                       hollow = MakeBox({3, 3, -1}, {side - 3, side - 3, thick - 2});
    const TopoDS_Shape drafted = draft(Cut(Fuse(Fuse(plate, boss), rib), hollow));
    ASSERT_FALSE(drafted.IsNull());
    EXPECT_TRUE(IsValid(drafted));
    EXPECT_NEAR(VolumeOf(drafted), VolumeOf(Cut(Fuse(Fuse(draft(plate), draft(boss)), draft(rib)), hollow)), 1e-2);
  }
}

// A hook stands close to a corner of its plate, over which its nose comes with the sides.
TEST(MouldDraft, HooksLeanBesideCornersOfTheirGround) {
  constexpr double side = 30, thick = 4, gap = 0.1, width = 2.8;
  const TopoDS_Shape plate = MakeBox({0, 0, 0}, {side, side, thick});
  BRepFilletAPI_MakeFillet rounding(plate);
  for (TopExp_Explorer edge(plate, TopAbs_EDGE); edge.More(); edge.Next())
    if (const BRepAdaptor_Curve curve(TopoDS::Edge(edge.Current())); std::abs(curve.Line().Direction().Z()) > 0.5)
      rounding.Add(2, TopoDS::Edge(edge.Current()));
  BRepBuilderAPI_MakePolygon outline;
  for (const gp_XY& at :
       {gp_XY(0, 0), gp_XY(1.4, 0), gp_XY(1.4, 4.1), gp_XY(2.2, 4.3), gp_XY(2.2, 4.7), gp_XY(0.84, 6.3), gp_XY(0, 6.3)})
    outline.Add(gp_Pnt(side - gap - width, side - 3.5 + at.X(), thick + at.Y()));
  outline.Close();
  const TopoDS_Shape hook = BRepPrimAPI_MakePrism(BRepBuilderAPI_MakeFace(outline.Wire()).Face(), gp_Vec(width, 0, 0)).Shape();
  const TopoDS_Face parting = BRepBuilderAPI_MakeFace(gp_Pln(gp::Origin(), Up), -100, 100, -100, 100);
  const TopoDS_Shape solid = Fuse(rounding.Shape(), hook);
  const MouldDraftRequest request{Up, Angle, true, parting};
  const MouldDraft drafted = DraftForMould(solid, request);
  ASSERT_FALSE(drafted.Shape.IsNull());
  EXPECT_TRUE(IsValid(drafted.Shape));
  EXPECT_TRUE(IsDraftOf(drafted.Shape, solid, request));
  for (const TopoDS_Face& wall : FindWalls(drafted.Shape, [](const gp_Pnt&) { return true; }))  // also under the nose
    EXPECT_GT(FindPointInside(wall)->Outwards.Z(), std::sin(Angle) - 1e-4);
}

// Beside its bevel the rim of a tray is narrower than the walls go back.
TEST(MouldDraft, WallsGoBackPastNarrowRims) {
  constexpr double height = 15, thick = 4, land = 0.1, inner = 3;
  const auto round = [](const TopoDS_Shape& iBox, double iRadius) {
    BRepFilletAPI_MakeFillet rounding(iBox);
    for (TopExp_Explorer edge(iBox, TopAbs_EDGE); edge.More(); edge.Next())
      if (std::abs(BRepAdaptor_Curve(TopoDS::Edge(edge.Current())).Line().Direction().Z()) > 0.5)
        rounding.Add(iRadius, TopoDS::Edge(edge.Current()));
    return rounding.Shape();
  };
  const TopoDS_Shape block = round(MakeBox({-20, -15, 0}, {20, 15, height}), inner + thick),
                     cavity = round(MakeBox({thick - 20, thick - 15, 2}, {20 - thick, 15 - thick, height + 1}), inner);
  BRepFilletAPI_MakeChamfer bevel(block);
  for (TopExp_Explorer each(block, TopAbs_EDGE); each.More(); each.Next())
    if (const BRepAdaptor_Curve edge(TopoDS::Edge(each.Current()));
        edge.GetType() == GeomAbs_Line &&
        edge.Value(edge.FirstParameter()).Z() + edge.Value(edge.LastParameter()).Z() > 2 * height - 1) {
      bevel.Add(thick - land, TopoDS::Edge(each.Current()));
      break;
    }
  const TopoDS_Face parting = BRepBuilderAPI_MakeFace(gp_Pln(gp::Origin(), Up), -100, 100, -100, 100);
  const MouldDraft drafted = DraftForMould(Cut(bevel.Shape(), cavity), {Up, Angle, false, parting});
  ASSERT_FALSE(drafted.Shape.IsNull());
  EXPECT_TRUE(IsValid(drafted.Shape));
  for (const TopoDS_Face& wall : FindWalls(drafted.Shape, [](const gp_Pnt&) { return true; }))
    EXPECT_GT(FindPointInside(wall)->Outwards.Z(), std::sin(Angle) - 1e-6);
  constexpr int around = 8;  // walls outside and inside, and bevels
  TopTools_IndexedMapOfShape faces;
  TopExp::MapShapes(drafted.Shape, TopAbs_FACE, faces);
  EXPECT_EQ(faces.Extent(), 3 * around + 2);
}

// The new plane touches the round rim of half a disc between its ends, and there is a hole.
TEST(StraightWedge, NarrowsToAPoint) {
  constexpr double radius = 10, hole = 2, height = 5;
  const TopoDS_Shape disc =
      Cut(BRepPrimAPI_MakeCylinder(gp_Ax2(gp::Origin(), gp::DY()), radius, 3),
          Fuse(MakeBox({-20, -20, -20}, {20, 20, 0}), BRepPrimAPI_MakeCylinder(gp_Ax2({0, -5, height}, gp::DY()), hole, 20)));
  const std::vector<TopoDS_Face> wall = FindWalls(Divide(disc), [](const gp_Pnt& iPoint) { return std::abs(iPoint.Y()) < 1e-6; });
  ASSERT_EQ(wall.size(), 1);
  const TopoDS_Shape wedge =
      MakeStraightWedge(wall[0], gp_Pln(gp_Pnt(0, 0, radius), gp_Dir(0, -std::cos(Angle), std::sin(Angle))));
  EXPECT_TRUE(IsValid(wedge));
  const double whole = M_PI * std::pow(radius, 3) / 2 - 2 * std::pow(radius, 3) / 3;
  EXPECT_NEAR(VolumeOf(wedge), Lean * (whole - M_PI * hole * hole * (radius - height)), 1e-4);
}

// A hole through a plate stays without a parting, unless something crosses it below. Then it gets wider upwards, but not there.
TEST(MouldDraft, HolesLeanOverWhatCrossesThem) {
  const TopoDS_Shape plate =
      Cut(MakeBox({-20, -20, 0}, {20, 20, 10}), BRepPrimAPI_MakeCylinder(gp_Ax2(gp_Pnt(0, 0, -1), Up), 5, 12).Shape());
  EXPECT_TRUE(DraftForMould(Divide(plate), {Up, Angle, false}).Shape.IsNull());
  const TopoDS_Shape crossed = Divide(Fuse(plate, MakeBox({-6, -1.5, 0}, {6, 1.5, 3})));
  const MouldDraft drafted = DraftForMould(crossed, {Up, Angle, false});
  ASSERT_FALSE(drafted.Shape.IsNull());
  EXPECT_TRUE(IsValid(drafted.Shape));
  const double taken = M_PI * Lean * 100 * (5 + Lean * 10 / 3), left = 2 * 3 * Lean * 3 * 3 / 2;
  EXPECT_NEAR(VolumeOf(crossed) - VolumeOf(drafted.Shape), taken - left, 0.01 * taken);
}

// The sides of a groove lean over its ground by half a degree. That keeps the ground from nothing.
TEST(MouldDraft, WallsLeanBesideSlightUndercuts) {
  constexpr double width = 15, height = 7, depth = 3, over = 0.01;
  BRepBuilderAPI_MakePolygon section(gp_Pnt(0, -width / 2, 0), gp_Pnt(0, width / 2, 0),
                                     gp_Pnt(0, width / 2 - over * height, height), gp_Pnt(0, over * height - width / 2, height),
                                     true);
  const TopoDS_Shape groove = BRepPrimAPI_MakePrism(BRepBuilderAPI_MakeFace(section.Wire()).Face(), gp_Vec(depth, 0, 0)).Shape();
  const TopoDS_Shape solid = Cut(MakeBox({-20, -20, 0}, {depth, 20, height}), groove);
  const TopoDS_Face parting = BRepBuilderAPI_MakeFace(gp_Pln(gp::Origin(), Up), -100, 100, -100, 100);
  const MouldDraft drafted = DraftForMould(solid, {Up, Angle, true, parting});
  ASSERT_FALSE(drafted.Shape.IsNull());
  EXPECT_TRUE(IsValid(drafted.Shape));
  const std::vector<TopoDS_Face> ground =
      FindWalls(solid, [](const gp_Pnt& iPoint) { return std::abs(iPoint.X()) < 1e-6 && std::abs(iPoint.Y()) < width / 2; });
  ASSERT_EQ(ground.size(), 1);
  EXPECT_TRUE(drafted.Leaning.IsBound(ground[0]));
  TopTools_IndexedMapOfShape before, after;
  TopExp::MapShapes(solid, TopAbs_FACE, before);
  TopExp::MapShapes(drafted.Shape, TopAbs_FACE, after);
  EXPECT_EQ(after.Extent(), before.Extent());
}

// The round over a wall isn't quite tangent and bulges out over it, by far less than the wall comes out.
TEST(MouldDraft, WallsLeanUnderSlightBulges) {
  constexpr double length = 20, height = 15, radius = 9, bulge = 0.02, over = 0.6;  // the last one of the round's axis
  const double axis = radius - bulge;
  const TopoDS_Shape barrel = BRepPrimAPI_MakeCylinder(gp_Ax2(gp_Pnt(0, axis, height + over), gp::DX()), radius, length).Shape();
  const TopoDS_Shape solid =
      Fuse(MakeBox({0, 0, 0}, {length, 30, height}), Cut(barrel, MakeBox({-1, -1, 0}, {length + 1, 30, height})));
  const TopoDS_Face parting = BRepBuilderAPI_MakeFace(gp_Pln(gp::Origin(), Up), -100, 100, -100, 100);
  const MouldDraft drafted = DraftForMould(Divide(solid), {Up, Angle, true, parting});
  ASSERT_FALSE(drafted.Shape.IsNull());
  EXPECT_TRUE(IsValid(drafted.Shape));
  const std::vector<TopoDS_Face> walls =
      FindWalls(drafted.Shape, [&](const gp_Pnt& iPoint) { return iPoint.Z() < height && iPoint.Y() < 0.1; });
  ASSERT_FALSE(walls.empty());
  for (const TopoDS_Face& wall : walls) EXPECT_NEAR(FindPointInside(wall)->Outwards.Z(), std::sin(Angle), 1e-6);
}

// The top of a step slopes up to a sharp edge at a wall. As that leans both would go on until they met far above.
TEST(MouldDraft, WallsLeanBesideSharpEdges) {
  constexpr double height = 30, edge = 10;
  BRepBuilderAPI_MakePolygon section;
  for (const gp_Pnt& corner :
       {gp_Pnt(0, 20, edge), gp_Pnt(0, 18.8, 4), gp_Pnt(0, -21, 4), gp_Pnt(0, -21, height + 1), gp_Pnt(0, 20, height + 1)})
    section.Add(corner);
  section.Close();
  const TopoDS_Shape above = BRepPrimAPI_MakePrism(BRepBuilderAPI_MakeFace(section.Wire()).Face(), gp_Vec(30, 0, 0)).Shape();
  const TopoDS_Face parting = BRepBuilderAPI_MakeFace(gp_Pln(gp::Origin(), Up), -100, 100, -100, 100);
  const MouldDraft drafted = DraftForMould(Cut(MakeBox({-20, -20, 0}, {20, 20, height}), above), {Up, Angle, true, parting});
  ASSERT_FALSE(drafted.Shape.IsNull());
  EXPECT_TRUE(IsValid(drafted.Shape));
  EXPECT_TRUE(FindWalls(drafted.Shape, [](const gp_Pnt& iPoint) { return std::abs(iPoint.Y() - 20) < 1e-6; }).empty());
  for (TopExp_Explorer vertex(drafted.Shape, TopAbs_VERTEX); vertex.More(); vertex.Next()) {
    const gp_Pnt point = BRep_Tool::Pnt(TopoDS::Vertex(vertex.Current()));
    EXPECT_TRUE(point.X() < 2 * height * Lean || point.Z() < edge + 1e-6);
  }
}

// The corner moves three times as far as the wall, along the face that stays.
TEST(MouldDraft, WallsLeanToSharpCorners) {
  constexpr double height = 10, length = 40, turn = 20 * M_PI / 180;
  const double way = height * Lean;
  BRepBuilderAPI_MakePolygon outline({0, 0, 0}, {length, 0, 0}, {length, length * std::tan(turn), 0}, true);
  const TopoDS_Shape solid = BRepPrimAPI_MakePrism(BRepBuilderAPI_MakeFace(outline.Wire()).Face(), gp_Vec(0, 0, height)).Shape();
  const std::vector<TopoDS_Face> kept = FindWalls(solid, [](const gp_Pnt& iPoint) { return iPoint.Y() > 1e-6; });
  ASSERT_EQ(kept.size(), 2U);
  const TopoDS_Face parting = BRepBuilderAPI_MakeFace(gp_Pln(gp::Origin(), Up), -100, 100, -100, 100);
  const MouldDraft drafted = DraftForMould(solid, {Up, Angle, true, parting, kept});
  ASSERT_FALSE(drafted.Shape.IsNull());
  EXPECT_TRUE(IsValid(drafted.Shape));
  const double more = height * way * length / 2 + height * way * way / std::tan(turn) / 6;
  EXPECT_NEAR(VolumeOf(drafted.Shape) - VolumeOf(solid), more, 1e-6 * more);
}

// The mouth of a round channel is narrower than the channel: both pieces of the wall end at an acute edge there.
TEST(MouldDraft, WallsLeanBesideNarrowMouths) {
  const gp_Ax2 inside(gp_Pnt(8.5, -16.5, -20), Up);
  const TopoDS_Shape solid = Divide(Cut(MakeBox({-20, -20, -10}, {20, 20, 20}), BRepPrimAPI_MakeCylinder(inside, 4.5, 60)));
  const TopoDS_Face parting = BRepBuilderAPI_MakeFace(gp_Pln(gp::Origin(), Up), -100, 100, -100, 100);
  const MouldDraft drafted = DraftForMould(solid, {Up, Angle, true, parting});
  ASSERT_FALSE(drafted.Shape.IsNull());
  EXPECT_TRUE(IsValid(drafted.Shape));
  const auto isUpright = [](const gp_Pnt& iPoint) { return iPoint.Z() > 0 && std::abs(iPoint.Y() + 20) < 1e-6; };
  EXPECT_EQ(FindWalls(solid, isUpright).size(), 2);
  EXPECT_EQ(FindWalls(drafted.Shape, isUpright).size(), 0);
}

// Above the parting the solid then touches itself along a line.
TEST(MouldDraft, BoresMayTouchThePartingPlane) {
  constexpr double side = 40, height = 20, bore = 3;
  const gp_Ax2 across(gp_Pnt(-side, 0, bore), gp::DX());
  const TopoDS_Shape solid = Divide(Cut(MakeBox({-side / 2, -side / 2, -height}, {side / 2, side / 2, height}),
                                        BRepPrimAPI_MakeCylinder(across, bore, 2 * side)));
  const TopoDS_Face parting = BRepBuilderAPI_MakeFace(gp_Pln(gp::Origin(), Up), -100, 100, -100, 100);
  for (const bool isAdding : {true, false}) {
    const MouldDraft drafted = DraftForMould(solid, {Up, Angle, isAdding, parting});
    ASSERT_FALSE(drafted.Shape.IsNull());
    EXPECT_TRUE(IsValid(drafted.Shape));
    const double sign = isAdding ? 1 : -1, inBore = 2 * M_PI * bore * bore * (isAdding ? height - bore : bore) * Lean;
    const double change = sign * (2 * side * Lean * height * height - inBore) + 4 * Lean * Lean * std::pow(height, 3) / 3;
    EXPECT_NEAR(VolumeOf(drafted.Shape) - VolumeOf(solid), change, 1e-5 * std::abs(change)) << isAdding;
  }
}

// As those of real data do: nothing is cut there.
TEST(MouldDraft, FeetMayCrossThePartingByAHair) {
  constexpr double side = 40, height = 20, hair = 1e-5;
  const double top = side - 2 * height * Lean;
  gp_Trsf tilt;
  tilt.SetRotation(gp::OY(), 2 * hair / side);
  const TopoDS_Shape solid =
      BRepBuilderAPI_Transform(MakeBox({-side / 2, -side / 2, 0}, {side / 2, side / 2, height}), tilt, true).Shape();
  const TopoDS_Face parting = BRepBuilderAPI_MakeFace(gp_Pln(gp::Origin(), Up), -100, 100, -100, 100);
  const MouldDraft drafted = DraftForMould(solid, {Up, Angle, false, parting});
  ASSERT_FALSE(drafted.Shape.IsNull());
  TopTools_IndexedMapOfShape faces;
  TopExp::MapShapes(drafted.Shape, TopAbs_FACE, faces);
  EXPECT_EQ(faces.Extent(), 6);
  EXPECT_NEAR(VolumeOf(drafted.Shape), height / 3 * (side * side + side * top + top * top), 0.01);
}

// Real parts stand a hair askew to the parting. At the foot of a boss and its rib old and new borders then nearly fall together.
TEST(MouldDraft, PartsMayStandAHairAskew) {
  constexpr double hair = 1e-6, radius = 3.2, height = 3.5, turn = M_PI / 6, angle = M_PI / 60;
  const gp_Pnt axis(2.2, -8.1187, 0);
  const gp_Dir along(-std::sin(turn), std::cos(turn), 0), across(std::cos(turn), std::sin(turn), 0);
  const Handle(Geom_Curve) circle = GeomConvert::CurveToBSplineCurve(
      new Geom_Circle(gp_Ax2(axis.Translated(gp_Vec(0, 0, -height)), Up, gp_Dir(-std::cos(0.3), -std::sin(0.3), 0)), radius),
      Convert_QuasiAngular);
  BRepBuilderAPI_MakeWire round(BRepBuilderAPI_MakeEdge(circle).Edge());
  BRepBuilderAPI_MakePolygon outline;
  for (const gp_XY& at : {gp_XY(1, 1), gp_XY(4.6, 1), gp_XY(4.6, -0.4), gp_XY(2.5, -3.33), gp_XY(1, -3.33)})
    outline.Add(axis.Translated(gp_Vec(along) * at.X() - gp_Vec(across) * 0.7 + gp_Vec(0, 0, at.Y())));
  outline.Close();
  const TopoDS_Shape block = Fuse(MakeBox({-17, -12, 0}, {23, 0, 5}), MakeBox({0, -12, 0}, {23, 0, 6})),
                     rib = BRepPrimAPI_MakePrism(BRepBuilderAPI_MakeFace(outline.Wire()).Face(), gp_Vec(across) * 1.4).Shape(),
                     boss = BRepPrimAPI_MakePrism(
                                BRepBuilderAPI_MakeFace(gp_Pln(axis.Translated(gp_Vec(0, 0, -height)), Up), round.Wire()).Face(),
                                gp_Vec(0, 0, height + 0.5))
                                .Shape(),
                     solid = Fuse(Fuse(block, rib), boss);
  const gp_Dir pull = gp::DX();
  const TopoDS_Face parting = BRepBuilderAPI_MakeFace(gp_Pln(gp::Origin(), pull), -100, 100, -100, 100);
  const auto findAdded = [&](double iTilt) {
    gp_Trsf tilt;
    tilt.SetRotation(gp::OY(), iTilt);
    MouldDraftRequest request{pull, angle, true, parting};
    request.FillsShadows = false;
    const TopExp_Explorer tilted(BRepBuilderAPI_Transform(solid, tilt, true).Shape(), TopAbs_SOLID);
    const TopoDS_Shape drafted = DraftForMould(tilted.Current(), request).Shape;
    EXPECT_TRUE(!drafted.IsNull() && IsValid(drafted));
    return drafted.IsNull() ? 0 : VolumeOf(drafted) - VolumeOf(solid);
  };
  const double added = findAdded(0);
  EXPECT_NEAR(findAdded(-hair), added, 1e-3 * added);
}

// Where the line ends at a round wall, the bore and the floor tell only roughly how it goes on to the new place of that: real
// bores miss the plane by a hair.
TEST(MouldDraft, BoresMayTouchThePartingPlaneBesideRoundWalls) {
  constexpr double outer = 20, inner = 6, height = 10, bore = 1.5, miss = 1e-6;
  const gp_Ax2 upwards(gp::Origin(), Up), across(gp_Pnt(-inner / 2, -2 * outer, bore - miss), gp::DY(), gp::DX());
  const TopoDS_Shape hole = BRepPrimAPI_MakeCylinder(across, bore, 4 * outer),
                     tube =
                         Cut(MakeCylinder({0, 0, -height}, outer, 2 * height), MakeCylinder({0, 0, -height}, inner, 2 * height));
  const TopoDS_Face parting = BRepBuilderAPI_MakeFace(gp_Pln(gp::Origin(), Up), -100, 100, -100, 100);
  const MouldDraft drafted = DraftForMould(Divide(Cut(tube, hole)), {Up, Angle, true, parting});
  ASSERT_FALSE(drafted.Shape.IsNull());
  EXPECT_TRUE(IsValid(drafted.Shape));
  const TopoDS_Shape above = Cut(BRepPrimAPI_MakeCone(upwards, outer + height * Lean, outer, height),
                                 BRepPrimAPI_MakeCone(upwards, inner - height * Lean, inner, height));
  EXPECT_NEAR(VolumeOf(drafted.Shape), VolumeOf(Cut(above, hole)) + VolumeOf(tube) / 2, 0.01);
}

// A groove from below reaches up to the floor of a pocket. Which faces belong together there doesn't follow from their order.
TEST(MouldDraft, SolidsMayTouchThemselves) {
  constexpr double length = 40, width = 30, height = 20, deep = 12, floor = height - deep;
  const TopoDS_Shape groove = BRepPrimAPI_MakePrism(
      BRepBuilderAPI_MakeFace(BRepBuilderAPI_MakePolygon({20, -1, floor}, {12, -1, 0}, {28, -1, 0}, true).Wire()).Face(),
      gp_Vec(0, width + 2, 0));
  const TopoDS_Shape solid = Cut(Cut(MakeBox({0, 0, 0}, {length, width, height}), MakeBox({10, 8, floor}, {30, 22, 30})), groove);
  std::vector<TopoDS_Face> faces;
  for (TopExp_Explorer face(solid, TopAbs_FACE); face.More(); face.Next()) faces.push_back(TopoDS::Face(face.Current()));
  std::ranges::stable_partition(faces, [](const TopoDS_Face& iFace) {
    const auto inside = FindPointInside(iFace);
    return (inside->Point.X() < 20) == (inside->Outwards.Z() > 0);
  });
  const BRep_Builder make;
  TopoDS_Shell shell;
  make.MakeShell(shell);
  for (const TopoDS_Face& face : faces) make.Add(shell, face);
  shell.Closed(true);
  const TopoDS_Face parting = BRepBuilderAPI_MakeFace(gp_Pln(gp::Origin(), Up), -100, 100, -100, 100);
  const MouldDraft drafted = DraftForMould(BRepBuilderAPI_MakeSolid(shell).Solid(), {Up, Angle, true, parting});
  ASSERT_FALSE(drafted.Shape.IsNull());
  EXPECT_TRUE(IsValid(drafted.Shape));
  const auto frustum = [](double iLength, double iWidth, double iHeight, double iLean) {
    return iHeight * (iLength * iWidth + iHeight * iLean * (iLength + iWidth) + 4 * std::pow(iHeight * iLean, 2) / 3);
  };
  const double longer = 2 * Lean * (height - floor / 3);  // the groove at its centre of mass
  EXPECT_NEAR(VolumeOf(drafted.Shape),
              frustum(length, width, height, Lean) - frustum(20, 14, deep, -Lean) - floor * floor * (width + longer), 1e-3);
}

// A shaft leans from the rim of its level end, which stays, and so does a bore across it.
TEST(MouldDraft, RoundWallsLeanRoundBores) {
  constexpr double radius = 20, height = 40, below = 10;
  const TopoDS_Shape bore = BRepPrimAPI_MakeCylinder(gp_Ax2(gp_Pnt(-50, 0, height / 2), gp::DX()), 3, 100);
  const TopoDS_Shape solid = Divide(Cut(MakeCylinder({0, 0, -below}, radius, below + height), bore));
  const TopoDS_Face parting = BRepBuilderAPI_MakeFace(gp_Pln(gp::Origin(), Up), -100, 100, -100, 100);
  for (const bool isAdding : {true, false}) {
    const MouldDraft drafted = DraftForMould(solid, {Up, Angle, isAdding, parting});
    ASSERT_FALSE(drafted.Shape.IsNull());
    EXPECT_TRUE(IsValid(drafted.Shape));
    const double foot = radius + isAdding * height * Lean, top = foot - height * Lean;
    const double leaning = VolumeOf(Cut(BRepPrimAPI_MakeCone(gp_Ax2(gp::Origin(), Up), foot, top, height), bore));
    EXPECT_NEAR(VolumeOf(drafted.Shape), leaning + M_PI * radius * radius * below, 0.1) << isAdding;
  }
}

// The upper collar stands over the lower one until that leans, too. The gap between them stays, whatever the rim is like.
TEST(MouldDraft, CollarsLeanRoundGaps) {
  constexpr double radius = 20, neck = 17, low = 12, high = 16, top = 60;
  const TopoDS_Shape gap = Cut(MakeCylinder({0, 0, low}, radius, high - low), MakeCylinder({0, 0, 0}, neck, top));
  const TopoDS_Shape shaft = Cut(MakeCylinder({0, 0, -10}, radius, top + 10), gap);
  BRepFilletAPI_MakeFillet rounding(shaft);
  for (TopExp_Explorer edge(shaft, TopAbs_EDGE); edge.More(); edge.Next())
    if (const BRepAdaptor_Curve curve(TopoDS::Edge(edge.Current()));
        curve.GetType() == GeomAbs_Circle && curve.Circle().Location().Z() > top - 1e-6)
      rounding.Add(2, TopoDS::Edge(edge.Current()));
  const TopoDS_Face parting = BRepBuilderAPI_MakeFace(gp_Pln(gp::Origin(), Up), -100, 100, -100, 100);
  const MouldDraft drafted = DraftForMould(Divide(rounding.Shape()), {Up, Angle, true, parting});
  ASSERT_FALSE(drafted.Shape.IsNull());
  EXPECT_TRUE(IsValid(drafted.Shape));
  EXPECT_NEAR(VolumeOf(Fuse(drafted.Shape, gap)) - VolumeOf(drafted.Shape), VolumeOf(gap), 1e-3);
  for (const TopoDS_Face& wall : FindWalls(drafted.Shape, [](const gp_Pnt& iPoint) {
         return iPoint.Z() > 1e-3 && std::hypot(iPoint.X(), iPoint.Y()) > neck + 0.1;
       }))
    EXPECT_GT(FindPointInside(wall)->Outwards.Z(), std::sin(Angle) - 1e-4);
}

// Countersinks that went on with the wall would grow into each other. It covers them, and the bores go on.
TEST(MouldDraft, WallsCoverCountersinks) {
  constexpr double side = 40, height = 100, bore = 3, depth = 4;
  const double foot = side + 2 * height * Lean;
  TopoDS_Shape solid = MakeBox({-side / 2, -side / 2, 0}, {side / 2, side / 2, height});
  double expected = height / 3 * (side * side + side * foot + foot * foot);
  for (const double level : {15., 33.}) {
    const gp_Dir toSeam = level < 20 ? gp::DY() : gp::DZ();  // wherever a bore is cut in two
    solid = Cut(solid, BRepPrimAPI_MakeCylinder(gp_Ax2(gp_Pnt(-side, 0, level), gp::DX(), toSeam), bore, 2 * side).Shape());
    const gp_Ax2 sink(gp_Pnt(side / 2 - depth, 0, level), gp::DX(), toSeam);
    solid = Cut(solid, BRepPrimAPI_MakeCone(sink, bore, bore + 2 * depth, 2 * depth).Shape());
    expected -= M_PI * bore * bore * (side + 2 * (height - level) * Lean);
  }
  const TopoDS_Face parting = BRepBuilderAPI_MakeFace(gp_Pln(gp::Origin(), Up), -100, 100, -100, 100);
  const MouldDraft drafted = DraftForMould(Divide(solid), {Up, Angle, true, parting});
  ASSERT_FALSE(drafted.Shape.IsNull());
  EXPECT_TRUE(IsValid(drafted.Shape));
  EXPECT_NEAR(VolumeOf(drafted.Shape), expected, 1e-5 * expected);
}

// One that would grow across the parting stays as it is, with a round rim up to the wall, which is lower than itself.
TEST(MouldDraft, CountersinksStayBehindNearWalls) {
  constexpr double side = 40, height = 20, bore = 3, depth = 4, level = 7.1, wide = bore + depth;
  const double foot = side + 2 * height * Lean, ahead = (height - level) * Lean;
  const gp_Ax2 sink(gp_Pnt(side / 2 - depth, 0, level), gp::DX());
  const TopoDS_Shape block = MakeBox({-side / 2, -side / 2, 0}, {side / 2, side / 2, height}),
                     drilled =
                         Cut(block, BRepPrimAPI_MakeCylinder(gp_Ax2(gp_Pnt(-side, 0, level), gp::DX()), bore, 2 * side).Shape()),
                     solid = Cut(drilled, BRepPrimAPI_MakeCone(sink, bore, bore + 2 * depth, 2 * depth).Shape());
  const double frustum = height / 3 * (side * side + side * foot + foot * foot),
               hole = M_PI * (bore * bore * (side - depth + ahead) + (bore * bore + bore * wide + wide * wide) * depth / 3 +
                              wide * wide * ahead);
  const TopoDS_Face parting = BRepBuilderAPI_MakeFace(gp_Pln(gp::Origin(), Up), -100, 100, -100, 100);
  const MouldDraft drafted = DraftForMould(Divide(solid), {Up, Angle, true, parting});
  ASSERT_FALSE(drafted.Shape.IsNull());
  EXPECT_TRUE(IsValid(drafted.Shape));
  EXPECT_NEAR(VolumeOf(drafted.Shape), frustum - hole, 1e-5 * frustum);
}

// A wall that covers the low steps at the side of a letter goes on within that, far from its border.
TEST(MouldDraft, WallsGoOnWithinLetters) {
  constexpr double side = 40, height = 20, level = height / 2, within = 2, wide = 9, high = 5;
  const gp_Ax2 letter(gp_Pnt(side / 2, 0, level), gp::DX());
  const auto ring = [&](double iRadius, double iHeight) {
    return Cut(BRepPrimAPI_MakeCylinder(letter, iRadius, iHeight).Shape(),
               BRepPrimAPI_MakeCylinder(letter, within, iHeight).Shape());
  };
  const TopoDS_Shape open = Cut(ring(wide, high), MakeBox({side / 2, 0, level - 1}, {side, side, level + 1}));
  TopoDS_Shape solid = MakeBox({-side / 2, -side / 2, 0}, {side / 2, side / 2, height});
  for (const TopoDS_Shape& part : {ring(wide, 0.2), ring(6, 0.4), open}) solid = Fuse(solid, part);
  const TopoDS_Face parting = BRepBuilderAPI_MakeFace(gp_Pln(gp::Origin(), Up), -100, 100, -100, 100);
  const MouldDraft drafted = DraftForMould(Divide(solid), {Up, Angle, true, parting, {}, false});
  ASSERT_FALSE(drafted.Shape.IsNull());
  EXPECT_TRUE(IsValid(drafted.Shape));
  const auto slot = [](double iRadius) { return std::sqrt(iRadius * iRadius - 1) + iRadius * iRadius * std::asin(1 / iRadius); };
  // The letter's end leans from its own top.
  const double foot = side + 2 * height * Lean, area = M_PI * (wide * wide - within * within) - slot(wide) + slot(within),
               expected = height / 3 * (side * side + side * foot + foot * foot) + area * (high + (level + wide - height) * Lean);
  EXPECT_NEAR(VolumeOf(drafted.Shape), expected, 1e-5 * expected);
}

// Where walls lean already, rounds of one radius between them don't stand upright; and data from elsewhere approximate them.
TEST(MouldDraft, RoundsFollowTheirWalls) {
  constexpr double foot = 40, height = 30, round = 5, slope = 0.035, parallel = 1e-3;
  const double top = foot - 2 * slope * height;
  const TopoDS_Shape frustum = BRepPrimAPI_MakeWedge(gp_Ax2(gp::Origin(), -gp::DY(), gp::DX()), foot, height, foot,
                                                     slope * height, slope * height, foot - slope * height, foot - slope * height)
                                   .Solid();
  BRepFilletAPI_MakeFillet rounding(frustum);
  TopTools_IndexedMapOfShape edges;
  TopExp::MapShapes(frustum, TopAbs_EDGE, edges);
  for (int k = 1; k <= edges.Extent(); ++k)
    if (const BRepAdaptor_Curve curve(TopoDS::Edge(edges(k))); std::abs(curve.Line().Direction().Z()) > 0.5)
      rounding.Add(round, TopoDS::Edge(edges(k)));
  const TopoDS_Shape exact = rounding.Shape(), splines = BRepBuilderAPI_NurbsConvert(exact).Shape(),
                     inexact = ShapeCustom::BSplineRestriction(splines, 3e-3, 3e-3, 3, 20, GeomAbs_C1, GeomAbs_C1, true, true,
                                                               new ShapeCustom_RestrictionParameters);
  const TopoDS_Face parting = BRepBuilderAPI_MakeFace(gp_Pln(gp::Origin(), Up), -100, 100, -100, 100);
  const double area = top * top - (4 - M_PI) * round * round, length = 4 * top - (8 - 2 * M_PI) * round;
  const double volume = area * height + length * Lean * height * height / 2 + M_PI * Lean * Lean * std::pow(height, 3) / 3;
  for (const TopoDS_Shape& solid : {exact, splines, inexact}) {
    const MouldDraft drafted = DraftForMould(Divide(solid), {Up, Angle, true, parting});
    ASSERT_FALSE(drafted.Shape.IsNull());
    EXPECT_TRUE(IsValid(drafted.Shape));
    EXPECT_EQ(drafted.Leaning.Extent(), 8);
    EXPECT_NEAR(VolumeOf(drafted.Shape), volume, parallel * volume);
  }
}

// Its faces are narrow where they lean too little, and lie askew. A cone touches the ball to add matter; to remove it one cuts it
// at twice the height.
TEST(MouldDraft, BallsLean) {
  constexpr double radius = 10;
  const TopoDS_Face parting = BRepBuilderAPI_MakeFace(gp_Pln(gp::Origin(), Up), -100, 100, -100, 100);
  struct {
    const char* Name;
    gp_Ax2 Axes;
  } const cases[] = {{"aslant", gp_Ax2(gp::Origin(), gp_Dir(1, 2, 1))},
                     {"poles on the parting", gp_Ax2(gp::Origin(), gp::DX(), gp::DZ())},
                     {"all edges on the parting", gp_Ax2(gp::Origin(), gp::DX(), gp::DY())}};
  for (const auto& [name, axes] : cases)
    for (const bool isAdding : {true, false}) {
      SCOPED_TRACE(std::string(name) + (isAdding ? ", added" : ", removed"));
      const TopoDS_Shape ball = Divide(BRepPrimAPI_MakeSphere(axes, radius).Shape());
      const MouldDraft drafted = DraftForMould(ball, {Up, Angle, isAdding, parting});
      ASSERT_FALSE(drafted.Shape.IsNull());
      EXPECT_TRUE(IsValid(drafted.Shape));
      const double turn = isAdding ? Angle : 2 * Angle, height = radius * std::sin(turn), upper = radius * std::cos(turn);
      const double lower = isAdding ? radius / std::cos(Angle) : radius;
      const double cone = M_PI * height / 3 * (upper * upper + upper * lower + lower * lower);
      const double before = M_PI * height * (radius * radius - height * height / 3);
      EXPECT_NEAR(VolumeOf(drafted.Shape) - VolumeOf(ball), cone - before, 1e-3 * std::abs(cone - before));
    }
}

// The strips of its wall don't cut it together, but some do.
TEST(MouldDraft, StripsMayHangAlone) {
  const TopoDS_Shape solid = Divide(TopExp_Explorer(MakeRandomSolid(97008), TopAbs_SOLID).Current());
  Bnd_Box box;
  BRepBndLib::Add(solid, box, false);
  const gp_Pnt middle((box.CornerMin().XYZ() + box.CornerMax().XYZ()) / 2);
  const TopoDS_Face parting = BRepBuilderAPI_MakeFace(gp_Pln(middle, gp::DY()), -100, 100, -100, 100);
  MouldDraftRequest request{gp::DY(), Angle, false, parting};
  request.IsRight = [&](const TopoDS_Shape& iDrafted, const TopoDS_Shape& iSolid) {
    return IsDraftOf(iDrafted, iSolid, request);
  };
  const MouldDraft drafted = DraftForMould(solid, request);
  ASSERT_FALSE(drafted.Shape.IsNull());
  EXPECT_TRUE(IsValid(drafted.Shape));
  EXPECT_TRUE(IsDraftOf(drafted.Shape, solid, request));
  EXPECT_LT(VolumeOf(drafted.Shape), VolumeOf(solid));
}

// Its faces lie on those of the solid, also where that is swept along a spline. What has leaned by the angle before may be
// covered, as in a hollow below.
TEST(MouldDraft, CopiesAreDrafts) {
  constexpr int count = 6;
  const Handle(TColgp_HArray1OfPnt) points = new TColgp_HArray1OfPnt(1, count);
  for (int k = 0; k < count; ++k)
    points->SetValue(k + 1,
                     gp_Pnt((8 - k % 2) * std::cos(2 * M_PI * k / count), (8 - k % 2) * std::sin(2 * M_PI * k / count), -5));
  GeomAPI_Interpolate outline(points, true, 1e-6);
  outline.Perform();
  const TopoDS_Wire wire = BRepBuilderAPI_MakeWire(BRepBuilderAPI_MakeEdge(outline.Curve()).Edge());
  const TopoDS_Shape boss = BRepPrimAPI_MakePrism(BRepBuilderAPI_MakeFace(wire).Face(), gp_Vec(0, 0, 15)).Shape();
  const TopoDS_Shape hollow = BRepPrimAPI_MakeCone(gp_Ax2(gp_Pnt(20, 10, -11), Up), 3, 3 + 9 * Lean, 9);
  const TopoDS_Shape solid = Cut(Fuse(MakeBox({-30, -20, -10}, {30, 20, 0}), boss), hollow);
  EXPECT_TRUE(IsDraftOf(BRepBuilderAPI_Copy(solid).Shape(), solid, {Up, Angle, true}));
}

// The block gets narrower under its walls: they end in the air there.
TEST(MouldDraft, SteepBevelsAreNoGround) {
  constexpr double half = 20, less = 2, height = 5;
  const gp_Ax2 downwards(gp_Pnt(-half, -half, 0), gp::DY(), gp::DX());
  const TopoDS_Shape foot =
      BRepPrimAPI_MakeWedge(downwards, 2 * half, height, 2 * half, less, less, 2 * half - less, 2 * half - less).Shape();
  const TopoDS_Shape solid = Fuse(MakeBox({-half, -half, 0}, {half, half, 20}), foot);
  EXPECT_TRUE(DraftForMould(solid, {Up, Angle, false}).Shape.IsNull());
}

// All round a panel on a thin plate there is a rim of the plate, with nothing below but over the panel. Were it to lean from its
// lowest place on, the plate would lose its upper part.
TEST(MouldDraft, RimsRoundPanelsLeanOverThemAlone) {
  constexpr double rim = 1, width = 60;
  const TopoDS_Shape solid =
      Fuse(MakeBox({-width / 2, 0, 0}, {width / 2, 2, 30}), MakeBox({-width / 2 + rim, -2, rim}, {width / 2 - rim, 1, 30 - rim}));
  const MouldDraft drafted = DraftForMould(solid, {Up, Angle, false});
  const double loss = drafted.Shape.IsNull() ? 0 : VolumeOf(solid) - VolumeOf(drafted.Shape);
  EXPECT_LT(loss, Lean * rim * rim * width / 2);
}

// The slab has no ground, but a ledge on one side. So that side leans, and no other one. Of a thin slab it has room to do so over
// the ledge alone; then both ends of what goes lean, too: with the way up, the section grows on three sides by the slope.
TEST(MouldDraft, WallsLeanOverLedges) {
  const double height = 10, width = 20;
  const auto wedgeOver = [&](double iNarrow) {
    return Lean * iNarrow * height * height / 2 + 2 * Lean * Lean * std::pow(height, 3) / 3;
  };
  const double whole = Lean * (60 * 30 * 30 - width * (20 * 20 - 10 * 10)) / 2;  // but for where the ledge is
  const TopoDS_Shape ledge = MakeBox({-width / 2, -10, 10}, {width / 2, 1, 30 - height});
  for (const double thickness : {20., 2.}) {
    const TopoDS_Shape solid = Fuse(MakeBox({-30, 0, 0}, {30, thickness, 30}), ledge);
    const MouldDraft less = DraftForMould(solid, {Up, Angle, false}), more = DraftForMould(solid, {Up, Angle, true});
    ASSERT_FALSE(less.Shape.IsNull() || more.Shape.IsNull()) << thickness;
    EXPECT_TRUE(IsValid(less.Shape) && IsValid(more.Shape)) << thickness;
    EXPECT_NEAR(VolumeOf(solid) - VolumeOf(less.Shape), thickness > 10 ? whole : wedgeOver(width), 1e-3) << thickness;
    EXPECT_NEAR(VolumeOf(more.Shape) - VolumeOf(solid), whole, 1e-3) << thickness;
  }
  const TopoDS_Shape slab = MakeBox({-30, 0, 0}, {30, 20, 30});
  EXPECT_TRUE(DraftForMould(slab, {Up, Angle, true}).Shape.IsNull()) << "without a ledge";
  // There is ground further down, beside these ledges or under them, whose own sides lean enough.
  const auto makeLedge = [](double iWidth, double iLow, double iHigh) {
    const gp_Ax2 axes(gp_Pnt(-iWidth / 2 - 2, 1, iLow), -gp::DY(), gp::DX());
    return BRepPrimAPI_MakeWedge(axes, iWidth + 4, iHigh - iLow, 11, 2, 0, iWidth + 2, 8).Shape();
  };
  const TopoDS_Shape upper = Fuse(slab, makeLedge(width, 10, 30 - height));
  for (const TopoDS_Shape& lower : {MakeBox({width / 2 + 2, -10, 2}, {25, 1, 5}), makeLedge(40, 2, 5)}) {
    const TopoDS_Shape stepped = Fuse(upper, lower);
    const MouldDraft over = DraftForMould(stepped, {Up, Angle, true});
    ASSERT_FALSE(over.Shape.IsNull());
    EXPECT_GT(VolumeOf(over.Shape) - VolumeOf(stepped), wedgeOver(width - 3 * height * Lean));
  }
  // The ledge ends with the slab, so that the draft must begin a little before that.
  const TopoDS_Shape flush = Fuse(MakeBox({-100, 0, 0}, {100, 20, 30}), MakeBox({-100, -10, 10}, {80, 1, 20}));
  const MouldDraft before = DraftForMould(flush, {Up, Angle, true});
  ASSERT_FALSE(before.Shape.IsNull());
  EXPECT_GT(VolumeOf(before.Shape) - VolumeOf(flush), wedgeOver(180 - 3 * height * Lean));
}

// Most of the rim slants, but not up to the wall's end: a plane about that line would come out farther than from the top.
TEST(MouldDraft, WallsComeOutNoFartherThanFromTheirTops) {
  constexpr double height = 30;
  BRepBuilderAPI_MakePolygon side;
  for (const gp_Pnt& corner : {gp_Pnt(0, 0, 0), gp_Pnt(50, 0, 0), gp_Pnt(50, 0, 10), gp_Pnt(20, 0, height), gp_Pnt(0, 0, height)})
    side.Add(corner);
  side.Close();
  const TopoDS_Shape solid = BRepPrimAPI_MakePrism(BRepBuilderAPI_MakeFace(side.Wire()).Face(), gp_Vec(0, 40, 0)).Shape();
  const TopoDS_Shape parting = BRepBuilderAPI_MakeFace(gp_Pln(gp_Pnt(0, 0, 0), Up), -200, 200, -200, 200).Face();
  const MouldDraft drafted = DraftForMould(solid, {Up, Angle, true, parting});
  ASSERT_FALSE(drafted.Shape.IsNull());
  Bnd_Box box;
  BRepBndLib::AddOptimal(drafted.Shape, box, false, false);
  EXPECT_NEAR(box.CornerMin().Y(), -height * Lean, 1e-3);
}

// Standing at height 0.
static TopoDS_Shape MakeTriangle(const gp_Pnt& iFirst, const gp_Pnt& iSecond, const gp_Pnt& iThird, double iHeight) {
  BRepBuilderAPI_MakePolygon outline(iFirst, iSecond, iThird, true);
  return BRepPrimAPI_MakePrism(BRepBuilderAPI_MakeFace(outline.Wire()).Face(), gp_Vec(0, 0, iHeight)).Shape();
}

// Two blocks on a plate become frusta that run into each other. In one case the walls lean at one go: one after the other they
// would pass corners that move on later. In the other most lean in their places, one turns after them, and the last gets a strip.
TEST(MouldDraft, WallsOfCrossingBlocksLean) {
  const struct {
    TopoDS_Shape First, Second;
    double Added;
  } cases[] = {
      {MakeTriangle({-33, -4, 0}, {-12, -26, 0}, {-4, 3, 0}, 6), MakeTriangle({-7, -17, 0}, {6, -3, 0}, {-13, 1, 0}, 8), 229.472},
      {MakeBox({-4, -22, 0}, {18, -12, 15}), MakeTriangle({-10, 13, 0}, {-29, -3, 0}, {-5, -12, 0}, 9), 936.906}};
  for (const auto& [first, second, added] : cases) {
    const TopoDS_Shape solid = Fuse(Fuse(MakeBox({-70, -60, -8}, {70, 60, 0}), first), second);
    const MouldDraft drafted = DraftForMould(solid, {Up, Angle, true});
    ASSERT_FALSE(drafted.Shape.IsNull());
    EXPECT_TRUE(IsValid(drafted.Shape));
    EXPECT_NEAR(VolumeOf(drafted.Shape) - VolumeOf(solid), added, 0.01);
  }
}

// Where a boss stands on a plate the engine's line between them has many more poles than the outline that it comes from.
TEST(MouldDraft, SplineBossesLean) {
  constexpr double height = 3, lean = 0.0174550649;  // by 1 degree
  const gp_Pnt places[] = {{12.4, 10.6, -1}, {7, 6.5, -1}, {3.5, 9, -1}, {4, 13, -1}, {8.5, 14.5, -1}};
  const Handle(TColgp_HArray1OfPnt) points = new TColgp_HArray1OfPnt(1, int(std::size(places)));
  for (int k = 1; k <= points->Length(); ++k) points->SetValue(k, places[k - 1]);
  GeomAPI_Interpolate outline(points, true, 1e-6);
  outline.Perform();
  const TopoDS_Edge edge = BRepBuilderAPI_MakeEdge(outline.Curve());
  const TopoDS_Face section = BRepBuilderAPI_MakeFace(BRepBuilderAPI_MakeWire(edge).Wire());
  const TopoDS_Shape boss = BRepPrimAPI_MakePrism(section, gp_Vec(0, 0, height + 1)).Shape();
  const TopoDS_Shape solid = Divide(Fuse(MakeBox({-20, -20, -5}, {20, 20, 0}), boss));
  // Each section is the outline moved by its distance from the one that stays.
  const double wedge = GCPnts_AbscissaPoint::Length(BRepAdaptor_Curve(edge)) * height * height * lean / 2,
               corner = M_PI * std::pow(height, 3) * lean * lean / 3;
  for (const bool isAdding : {false, true}) {
    const MouldDraft drafted = DraftForMould(solid, {Up, M_PI / 180, isAdding});
    ASSERT_FALSE(drafted.Shape.IsNull()) << isAdding;
    EXPECT_TRUE(IsValid(drafted.Shape)) << isAdding;
    EXPECT_NEAR(VolumeOf(drafted.Shape) - VolumeOf(solid), isAdding ? wedge + corner : corner - wedge, 1e-3) << isAdding;
  }
}

// The engine draws the parting across a face wrongly where that passes the seam of what it is swept along. The others lean.
TEST(MouldDraft, WallsLeanBesideSweptKeyholes) {
  constexpr double side = 20, height = 10, radius = 5, slot = 12;
  const Handle(Geom_BSplineCurve) circle = GeomConvert::CurveToBSplineCurve(new Geom_Circle(gp_Ax2({0, 0, -height}, Up), radius));
  const double first = 7 * M_PI / 4, last = first + 3 * M_PI / 2;
  const gp_Pnt right = circle->Value(first), left = circle->Value(last);
  BRepBuilderAPI_MakeWire outline(BRepBuilderAPI_MakeEdge(circle, first, last).Edge());
  const gp_Pnt corners[] = {left, {left.X(), -slot, -height}, {right.X(), -slot, -height}, right};
  for (int k = 0; k < 3; ++k) outline.Add(BRepBuilderAPI_MakeEdge(corners[k], corners[k + 1]).Edge());
  const TopoDS_Shape hole =
      BRepPrimAPI_MakePrism(BRepBuilderAPI_MakeFace(outline.Wire()).Face(), gp_Vec(0, 0, 2 * height)).Shape();
  const TopoDS_Shape solid = Cut(MakeBox({-side, -side, -height}, {side, side, height}), hole);
  const TopoDS_Face parting = BRepBuilderAPI_MakeFace(gp_Pln(gp::Origin(), Up), -100, 100, -100, 100);
  const MouldDraft drafted = DraftForMould(solid, {Up, Angle, true, parting});
  ASSERT_FALSE(drafted.Shape.IsNull());
  EXPECT_TRUE(IsValid(drafted.Shape));
  ExpectAllLean(drafted.Shape, [&](const gp_Pnt& iPoint) {
    return iPoint.Z() > 0 && std::max(std::abs(iPoint.X()), std::abs(iPoint.Y())) > side - 1;
  });
}

// The shaft of a turned part. Its rim at the parting goes on across a bore, which the strips would else end at.
TEST(MouldDraft, LeansShaftsOverBores) {
  constexpr double radius = 11.66, top = 28.39, level = 18.5;  // of the shaft, and of the parting above the bore's axis
  const TopoDS_Shape part = Divide(MakeMachinedPart(40007));
  const TopoDS_Face parting = BRepBuilderAPI_MakeFace(gp_Pln({0, 0, level}, Up), -100, 100, -100, 100);
  const MouldDraft drafted = DraftForMould(part, {Up, Angle, false, parting});
  ASSERT_FALSE(drafted.Shape.IsNull());
  EXPECT_TRUE(IsValid(drafted.Shape));
  const double upper = radius - (top - level) * Lean;
  const double removed = M_PI * (top - level) * (radius * radius - (radius * radius + radius * upper + upper * upper) / 3);
  EXPECT_NEAR(VolumeOf(part) - VolumeOf(drafted.Shape), removed, 0.01 * removed);
}

// One of its walls would leave a step when it turns. It stays, and the others lean nevertheless.
TEST(MouldDraft, WallsThatStayHinderNoOthers) {
  const TopoDS_Shape part = Divide(MakeMachinedPart(40006));
  const gp_Dir pull = gp::DX();
  const TopoDS_Face parting = BRepBuilderAPI_MakeFace(gp_Pln(gp::Origin(), pull), -100, 100, -100, 100);
  const MouldDraft drafted = DraftForMould(part, {pull, M_PI / 180, false, parting});
  ASSERT_FALSE(drafted.Shape.IsNull());
  EXPECT_TRUE(IsValid(drafted.Shape));
  double leaning = 0, standing = 0;
  for (TopExp_Explorer face(drafted.Shape, TopAbs_FACE); face.More(); face.Next())
    if (const auto inside = FindPointInside(TopoDS::Face(face.Current())); inside && inside->Point.X() > 1e-3) {
      const double rise = inside->Outwards.X();
      if (std::abs(rise) < 1e-3) standing += AreaOf(face.Current());
      if (std::abs(rise - std::sin(M_PI / 180)) < 1e-4) leaning += AreaOf(face.Current());
    }
  EXPECT_LT(standing, 0.1 * leaning);
}

// The wall below a boss leans when the boss goes down to the parting. To remove matter, what it covers stays.
TEST(MouldDraft, WallsLeanUnderBosses) {
  const TopoDS_Shape solid = Divide(Fuse(MakeBox({-20, -20, 0}, {20, 20, 30}), MakeBox({10, -5, 10}, {30, 5, 20})));
  const TopoDS_Face parting = BRepBuilderAPI_MakeFace(gp_Pln(gp::Origin(), Up), -100, 100, -100, 100);
  const auto frustum = [](double iHeight, double iTop, double iFoot) {
    return iHeight / 3 * (iTop * iTop + iTop * iFoot + iFoot * iFoot);
  };
  const double added = frustum(30, 40, 40 + 60 * Lean) + (10 - 10 * Lean) * 2 * (5 * 20 + Lean * 200);
  const double covered = 2 * Lean * (5 * 50 - Lean * 1000. / 3), boss = 10 * 2 * (5 * 10 - Lean * 150);
  const double removed = frustum(30, 40 - 60 * Lean, 40) + covered + boss;
  for (const bool isAdding : {true, false}) {
    const MouldDraft drafted = DraftForMould(solid, {Up, Angle, isAdding, parting});
    ASSERT_FALSE(drafted.Shape.IsNull());
    EXPECT_TRUE(IsValid(drafted.Shape));
    EXPECT_NEAR(VolumeOf(drafted.Shape), isAdding ? added : removed, 1e-3 * added) << isAdding;
  }
}

// Rounds about one side meet in mitres, above and at the foot. They turn away from the parting there, as a bevel across them
// does. A boss may reach farther down.
TEST(MouldDraft, WallsLeanOverRoundedFeet) {
  const TopoDS_Shape block = MakeBox({-20, -15, 0}, {20, 15, 40});
  BRepFilletAPI_MakeFillet rounds(block);
  for (TopExp_Explorer edge(block, TopAbs_EDGE); edge.More(); edge.Next()) {
    const BRepAdaptor_Curve curve(TopoDS::Edge(edge.Current()));
    if (curve.Value(curve.FirstParameter()).Y() < 0 && curve.Value(curve.LastParameter()).Y() < 0)
      rounds.Add(2, TopoDS::Edge(edge.Current()));
  }
  BRepBuilderAPI_MakePolygon side({-8, -30, 3.26}, {-8, -11, 0}, {-8, -30, 0}, true);
  const TopoDS_Shape bevel = BRepPrimAPI_MakePrism(BRepBuilderAPI_MakeFace(side.Wire()).Face(), gp_Vec(16, 0, 0)).Shape();
  const TopoDS_Shape pad = MakeBox({-9, -5, -1}, {9, 5, 1});
  for (const auto& [part, foot] :
       {std::pair(rounds.Shape(), 0.), {Cut(rounds.Shape(), bevel), 0}, {Fuse(rounds.Shape(), pad), -1}}) {
    const TopoDS_Shape solid = Divide(part);
    const MouldDraftRequest request{Up, Angle, true,
                                    BRepBuilderAPI_MakeFace(gp_Pln(gp_Pnt(0, 0, foot), Up), -100, 100, -100, 100)};
    const MouldDraft drafted = DraftForMould(solid, request);
    ASSERT_FALSE(drafted.Shape.IsNull());
    EXPECT_TRUE(IsDraftOf(drafted.Shape, solid, request));
    const auto walls = FindWalls(drafted.Shape, [](const gp_Pnt& iPoint) { return iPoint.Z() > 0 && iPoint.Z() < 38; });
    EXPECT_GT(walls.size(), 4);
    for (const TopoDS_Face& wall : walls) EXPECT_GT(FindPointInside(wall)->Outwards.Z(), std::sin(Angle) - 1e-6);
  }
}

// An arc that goes on across the sweep leaves a part of a plane behind it. Where it turns back, or leaves the plane, it doesn't.
TEST(SweptLines, LieOnPlanesWhereTheyCan) {
  for (const auto& [turn, way, kind] : {std::tuple(M_PI / 2, gp_Vec(-9, 0, 0), GeomAbs_Plane),
                                        {M_PI, gp_Vec(0, 0, 9), GeomAbs_Plane},
                                        {M_PI, gp_Vec(-9, 0, 0), GeomAbs_SurfaceOfExtrusion},
                                        {M_PI / 2, gp_Vec(0, 9, 0), GeomAbs_SurfaceOfExtrusion}}) {
    const Handle(Geom_Curve) arc = new Geom_Circle(gp_Ax2(gp::Origin(), -gp::DY(), gp::DX()), 5);
    const Handle(Geom_Curve) spline = GeomConvert::CurveToBSplineCurve(new Geom_TrimmedCurve(arc, 0, turn));
    const TopoDS_Shape swept = BRepPrimAPI_MakePrism(BRepBuilderAPI_MakeEdge(spline).Edge(), way).Shape();
    FlattenSweptLines(swept);
    EXPECT_TRUE(IsValid(swept));
    EXPECT_EQ(BRepAdaptor_Surface(TopoDS::Face(swept)).GetType(), kind) << turn;
  }
}

// What one draft has tried another one of the same solid doesn't try again, also where a wall has to stay this time.
TEST(MouldDraft, DraftsGoOnFromFormerOnes) {
  const TopoDS_Shape solid = Divide(Fuse(MakeBox({-20, -20, -10}, {20, 20, 30}), MakeBox({10, -5, 10}, {30, 5, 20})));
  const std::vector<TopoDS_Face> back = FindWalls(solid, [](const gp_Pnt& iPoint) { return iPoint.X() < -20 + 1e-6; });
  const auto measure = [&](const std::shared_ptr<DraftMemory>& iMemory, const std::vector<TopoDS_Face>& iKept) {
    MouldDraftRequest request{Up, Angle, true, BRepBuilderAPI_MakeFace(gp_Pln(gp::Origin(), Up), -100, 100, -100, 100), iKept};
    request.FillsShadows = false;
    request.Memory = iMemory;
    const std::clock_t start = std::clock();
    const MouldDraft drafted = DraftForMould(solid, request);
    return std::pair(VolumeOf(drafted.Shape), double(std::clock() - start));
  };
  const std::shared_ptr<DraftMemory> memory = ZorCreateDraftMemory();
  for (const std::vector<TopoDS_Face>& kept : {std::vector<TopoDS_Face>(), back}) {
    measure(memory, kept);
    const auto [volume, time] = measure(memory, kept);
    const auto [expected, whole] = measure(nullptr, kept);
    EXPECT_NEAR(volume, expected, 1e-6);
    EXPECT_LT(1.5 * time, whole);
  }
}

// Nor does one that may open no hollows, where none has opened before.
TEST(MouldDraft, DraftsThatOpenNothingGoOnFromOthers) {
  const TopoDS_Shape solid = Divide(Fuse(MakeBox({-20, -20, 0}, {20, 20, 30}), MakeBox({10, -20, 10}, {30, 5, 20})));
  MouldDraftRequest request{Up, Angle, false, BRepBuilderAPI_MakeFace(gp_Pln(gp::Origin(), Up), -100, 100, -100, 100)};
  request.FillsShadows = false;
  request.Memory = ZorCreateDraftMemory();
  const TopoDS_Shape first = DraftForMould(solid, request).Shape;
  request.OpensHollows = false;
  ASSERT_FALSE(first.IsNull());
  EXPECT_TRUE(DraftForMould(solid, request).Shape.IsSame(first));
}

// Where their shadows aren't filled a wall still leans with what it passes on its way, which lies under a boss, too.
TEST(MouldDraft, WallsUnderBossesLeanWithWhatTheyPass) {
  const TopoDS_Shape block = Fuse(MakeBox({0, 0, 0}, {40, 30, 25}), MakeBox({26, 24, 19}, {40, 35, 33})),
                     bosses = Fuse(MakeBox({-4, 20, 16}, {13, 32, 25}), MakeBox({6, 22, -4}, {20, 31, 3}));
  const gp_Dir pull = gp::DX();
  const TopoDS_Face parting = BRepBuilderAPI_MakeFace(gp_Pln(gp_Pnt(-4, 0, 0), pull), -100, 100, -100, 100);
  const MouldDraft drafted = DraftForMould(Divide(Fuse(block, bosses)), {pull, Angle, true, parting, {}, false});
  ASSERT_FALSE(drafted.Shape.IsNull());
  EXPECT_TRUE(IsValid(drafted.Shape));
  double leaning = 0, standing = 0;
  for (TopExp_Explorer face(drafted.Shape, TopAbs_FACE); face.More(); face.Next())
    if (const auto inside = FindPointInside(TopoDS::Face(face.Current()))) {
      if (std::abs(inside->Outwards.X()) < 1e-3) standing += AreaOf(face.Current());
      if (std::abs(inside->Outwards.X() - std::sin(Angle)) < 1e-4) leaning += AreaOf(face.Current());
    }
  EXPECT_LT(standing, 0.1 * leaning);
}

// Without a parting, too: a pin that stands on a side covers little of it. Beside it the side may lean back into a bore.
TEST(MouldDraft, WallsLeanWithWhatTheyCarry) {
  const TopoDS_Shape block = Fuse(MakeBox({-100, -100, -10}, {100, 100, 0}), MakeBox({-20, -10, 0}, {20, 10, 30}));
  for (const double height : {5., 15., 24.}) {
    const TopoDS_Shape pin = BRepPrimAPI_MakeCylinder(gp_Ax2(gp_Pnt(10, 5, height), gp::DY()), 3, 12).Shape();
    const TopoDS_Shape solid = Fuse(block, pin),
                       bored = Cut(solid, BRepPrimAPI_MakeCylinder(gp_Ax2(gp_Pnt(-10, 7, 25), gp::DZ()), 2, 10).Shape());
    for (const auto& [part, isAdding] : {std::pair(solid, true), {solid, false}, {bored, false}}) {
      const MouldDraft drafted = DraftForMould(Divide(part), {Up, Angle, isAdding});
      ASSERT_FALSE(drafted.Shape.IsNull());
      EXPECT_TRUE(IsValid(drafted.Shape));
      const std::vector<TopoDS_Face> sides =
          FindWalls(drafted.Shape, [](const gp_Pnt& iPoint) { return iPoint.Z() > 0 && iPoint.Y() > 5 && iPoint.Y() < 14; });
      EXPECT_TRUE(std::ranges::any_of(sides,
                                      [](const TopoDS_Face& iSide) {
                                        return AreaOf(iSide) > 1000 &&
                                               std::abs(FindPointInside(iSide)->Outwards.Z() - std::sin(Angle)) < 1e-6;
                                      }))
          << height << isAdding;
    }
  }
}

// Where a strip beside the pin is wrong the block's sides lean without it.
TEST(MouldDraft, WallsLeanWithoutStripsThatAreWrong) {
  const TopoDS_Shape block = Fuse(MakeBox({-100, -100, -10}, {100, 100, 0}), MakeBox({-20, -10, 0}, {20, 10, 30})),
                     pin = BRepPrimAPI_MakeCylinder(gp_Ax2(gp_Pnt(10, 5, 5), gp::DY()), 3, 12).Shape(),
                     solid = Divide(Fuse(block, pin));
  MouldDraftRequest request{Up, Angle, false};
  const MouldDraft whole = DraftForMould(solid, request);
  std::vector<TopoDS_Shape> refused;
  request.IsRight = [&](const TopoDS_Shape& iDrafted, const TopoDS_Shape&) {
    refused.push_back(iDrafted);
    return false;
  };
  const MouldDraft bare = DraftForMould(solid, request);
  ASSERT_FALSE(whole.Shape.IsNull());
  ASSERT_FALSE(bare.Shape.IsNull());
  ASSERT_FALSE(refused.empty());
  const double removed = VolumeOf(solid) - VolumeOf(whole.Shape), byWalls = VolumeOf(solid) - VolumeOf(bare.Shape);
  EXPECT_GT(byWalls, 0.9 * removed);
  EXPECT_LT(byWalls, VolumeOf(solid) - VolumeOf(refused.front()) - 1e-3);
}

// A pin stands over a little of its side.
TEST(MouldDraft, TubesLeanUnderWhatTheyCarry) {
  const TopoDS_Shape plate = MakeBox({-30, -30, -5}, {30, 30, 0}), tube = Fuse(plate, BRepPrimAPI_MakeCylinder(10, 30).Shape()),
                     pin = BRepPrimAPI_MakeCylinder(gp_Ax2(gp_Pnt(2, 8, 24), gp::DY()), 2, 12).Shape(),
                     bored = Cut(Fuse(tube, pin), BRepPrimAPI_MakeCylinder(gp_Ax2({0, 0, 10}, Up), 6, 40).Shape());
  for (const bool isAdding : {true, false}) {
    const MouldDraft drafted = DraftForMould(Divide(bored), {Up, Angle, isAdding});
    ASSERT_FALSE(drafted.Shape.IsNull());
    EXPECT_TRUE(IsValid(drafted.Shape));
    ExpectAllLean(drafted.Shape, [](const gp_Pnt& iPoint) { return iPoint.Z() > 0 && std::hypot(iPoint.X(), iPoint.Y()) < 13; });
  }
}

// As a wall comes forward over a bore that grazes the ground, borders of the bore go and others come.
TEST(MouldDraft, WallsLeanOverBoresAtTheirFoot) {
  const TopoDS_Shape block = Fuse(MakeBox({-100, -100, -10}, {100, 100, 0}), MakeBox({-20, -10, 0}, {20, 10, 30}));
  const TopoDS_Shape bore = BRepPrimAPI_MakeCylinder(gp_Ax2(gp_Pnt(5, -11, 1.2), gp::DY()), 1.3, 22).Shape();
  const MouldDraft drafted = DraftForMould(Divide(Cut(block, bore)), {Up, Angle, true});
  ASSERT_FALSE(drafted.Shape.IsNull());
  EXPECT_TRUE(IsValid(drafted.Shape));
  for (const TopoDS_Face& side : FindWalls(drafted.Shape, [](const gp_Pnt& iPoint) { return iPoint.Z() > 3; }))
    EXPECT_NEAR(FindPointInside(side)->Outwards.Z(), std::sin(Angle), 1e-6);
}

// Their new feet would cut the mouth of a bore in the floor. So they lean without it, and it goes on through them, as do letters
// and bosses with bores of their own.
TEST(MouldDraft, WallsLeanPastWhatIsInTheirWay) {
  const TopoDS_Shape housing = Cut(MakeBox({-24, -19, 0}, {24, 19, 20}), MakeRoundedBox({-20, -15, 2}, {20, 15, 30}, 4));
  const auto cylinder = [](const gp_Pnt& iFoot, const gp_Dir& iWay, double iRadius, double iLength) {
    return BRepPrimAPI_MakeCylinder(gp_Ax2(iFoot, iWay), iRadius, iLength).Shape();
  };
  const TopoDS_Shape bore = cylinder({16.5, 11.5, -1}, Up, 3, 40), boss = cylinder({0, -17, 12}, gp::DY(), 3, 6),
                     eye = cylinder({0, -30, 12}, gp::DY(), 1.5, 30);
  const MouldDraftRequest request{Up, Angle, true};
  const MouldDraft plain = DraftForMould(Divide(housing), request),
                   drafted = DraftForMould(Divide(Cut(Cut(Fuse(housing, boss), eye), bore)), request);
  ASSERT_FALSE(drafted.Shape.IsNull());
  EXPECT_TRUE(IsValid(drafted.Shape));
  const double atFront = M_PI * (3 * 3 - 1.5 * 1.5) * 3 * Lean;  // that of the boss leans, too
  EXPECT_NEAR(VolumeOf(drafted.Shape), VolumeOf(Cut(Cut(Fuse(plain.Shape, boss), eye), bore)) + atFront, 1e-2);
}

// A slot in the floor goes on through the wall that comes over it, but not through the arm above.
TEST(MouldDraft, HollowsGoOnRoundWhatIsOverThem) {
  const TopoDS_Shape corner = Fuse(MakeBox({-20, -20, 0}, {20, 15, 2}), MakeBox({-20, 10, 0}, {20, 15, 20})),
                     arm = Fuse(MakeBox({0, -5, 8}, {6, 12, 13}), MakeBox({0, -5, 1}, {6, 0, 9}));
  const TopoDS_Shape solid = Fuse(Cut(corner, MakeBox({-8, 7, -1}, {1, 9.5, 3})), arm);
  const TopoDS_Face parting = BRepBuilderAPI_MakeFace(gp_Pln(gp::Origin(), Up), -100, 100, -100, 100);
  const MouldDraft drafted = DraftForMould(Divide(solid), {Up, Angle, true, parting, {}, false});
  ASSERT_FALSE(drafted.Shape.IsNull());
  EXPECT_TRUE(IsValid(drafted.Shape));
  EXPECT_NEAR(VolumeOf(Fuse(solid, drafted.Shape)), VolumeOf(drafted.Shape), 1e-3);
  const auto isInner = [](const gp_Pnt& iPoint) { return iPoint.Y() > 8 && iPoint.Y() < 10.1 && iPoint.Z() > 14; };
  for (const TopoDS_Face& wall : FindWalls(drafted.Shape, isInner))
    EXPECT_NEAR(FindPointInside(wall)->Outwards.Z(), std::sin(Angle), 1e-6);
}

// An arm hangs before a round wall. As that comes forward it reaches the space below, which was closed to the mould before.
TEST(MouldDraft, WallsLeanBehindArms) {
  const TopoDS_Shape wall = Fuse(MakeBox({-20, -20, 0}, {20, 20, 2}), BRepPrimAPI_MakeCylinder(10, 30).Shape()),
                     arm = Fuse(MakeBox({-2, -18, 1}, {2, -14, 18}), MakeBox({-2, -18, 16}, {2, -10.7, 18}));
  const TopoDS_Face parting = BRepBuilderAPI_MakeFace(gp_Pln(gp::Origin(), Up), -100, 100, -100, 100);
  const MouldDraft drafted = DraftForMould(Divide(Fuse(wall, arm)), {Up, Angle, true, parting, {}, false});
  ASSERT_FALSE(drafted.Shape.IsNull());
  EXPECT_TRUE(IsValid(drafted.Shape));
  double leaning = 0;
  for (const TopoDS_Face& side : FindWalls(drafted.Shape, [](const gp_Pnt& iPoint) { return iPoint.Z() > 2; }))
    if (std::abs(FindPointInside(side)->Outwards.Z() - std::sin(Angle)) < 1e-4) leaning += AreaOf(side);
  EXPECT_GT(leaning, 2 * M_PI * 10 * 28);
}

// Air goes from a wide opening to a narrow one. The walls curve over their rims, which aren't level, into the rounds at the
// corners.
TEST(MouldDraft, WallsLeanBelowRimsThatRise) {
  const auto section = [](double iWidth, double iDepth, double iHeight) {
    const TopoDS_Shape box = MakeRoundedBox({-iWidth, -iDepth, iHeight}, {iWidth, iDepth, iHeight + 1}, 2);
    TopoDS_Wire foot;
    for (TopExp_Explorer face(box, TopAbs_FACE); face.More(); face.Next())
      if (FindPointInside(TopoDS::Face(face.Current()))->Outwards.Z() < -0.9)
        foot = BRepTools::OuterWire(TopoDS::Face(face.Current()));
    return foot;
  };
  BRepOffsetAPI_ThruSections sections(true, false);
  sections.AddWire(section(12, 12, 0));
  sections.AddWire(section(11, 8, 12));
  sections.AddWire(section(10, 4, 24));
  const TopoDS_Face parting = BRepBuilderAPI_MakeFace(gp_Pln(gp::Origin(), gp::DX()), -100, 100, -100, 100);
  const MouldDraft drafted = DraftForMould(Divide(sections.Shape()), {gp::DX(), Angle / 5, true, parting, {}, false});
  ASSERT_FALSE(drafted.Shape.IsNull());
  EXPECT_TRUE(IsValid(drafted.Shape));
  double upright = 0;
  for (TopExp_Explorer face(drafted.Shape, TopAbs_FACE); face.More(); face.Next())
    if (const auto inside = FindPointInside(TopoDS::Face(face.Current()));
        inside && inside->Point.X() > 0.1 && std::abs(inside->Outwards.X()) < 1e-3)
      upright += AreaOf(face.Current());
  EXPECT_LT(upright, 1);
}

// Towers above the parting come so far forward that they meet over it.
TEST(MouldDraft, TowersLeanIntoEachOther) {
  const auto tower = [](double iPlace) { return BRepPrimAPI_MakeCylinder(gp_Ax2(gp_Pnt(iPlace, 0, 0), Up), 10, 40).Shape(); };
  const TopoDS_Shape base = MakeBox({-12, -12, 0}, {33, 12, 15}), one = Fuse(base, tower(0)), other = Fuse(base, tower(21));
  const TopoDS_Face parting = BRepBuilderAPI_MakeFace(gp_Pln(gp_Pnt(0, 0, 20), Up), -100, 100, -100, 100);
  const MouldDraftRequest request{Up, Angle, true, parting};
  const MouldDraft drafted = DraftForMould(Divide(Fuse(one, other)), request);
  ASSERT_FALSE(drafted.Shape.IsNull());
  EXPECT_TRUE(IsValid(drafted.Shape));
  const TopoDS_Shape alone = Fuse(DraftForMould(Divide(one), request).Shape, DraftForMould(Divide(other), request).Shape);
  EXPECT_NEAR(VolumeOf(drafted.Shape), VolumeOf(alone), 1e-2);
}

// A pocket has left parts of a boss flush with its sides. As these lean the cone beside them goes on to their new places.
TEST(MouldDraft, RoundWallsGoOnBesideFlatOnes) {
  if (IsLostMemoryCounted) GTEST_SKIP() << "the engine's booleans lose some where a face stands twice in a piece";
  const TopoDS_Shape part = Divide(Cut(Fuse(MakeBox({0, 0, 0}, {45, 35, 22}), MakeCylinder({28.8, 19.4, 10}, 7.7, 21)),
                                       MakeBox({11, 11, 18}, {36, 22.5, 40})));
  const TopoDS_Face parting = BRepBuilderAPI_MakeFace(gp_Pln({0, 0, 16}, Up), -100, 100, -100, 100);
  const MouldDraft drafted = DraftForMould(part, {Up, Angle, true, parting});
  ASSERT_FALSE(drafted.Shape.IsNull());
  EXPECT_TRUE(IsValid(drafted.Shape));
  for (TopExp_Explorer face(drafted.Shape, TopAbs_FACE); face.More(); face.Next())
    AnyPlace(TopoDS::Face(face.Current()), [&](const gp_Pnt&, const gp_Vec& iNormal) {
      const double rise = std::abs(iNormal.Z());
      EXPECT_TRUE(rise < LeastRise || std::abs(rise - std::sin(Angle)) < LeastRise || rise > 1 - LeastRise) << rise;
      return rise > LeastRise;
    });
}

// The foot of the wall rises along a ramp. As it leans away from there the fillet between both has to follow.
TEST(MouldDraft, FilletsFollowWalls) {
  constexpr double radius = 3;
  BRepBuilderAPI_MakePolygon ramp(gp_Pnt(0, 20, 0), gp_Pnt(100, 20, 0), gp_Pnt(100, 20, 15), gp_Pnt(0, 20, 5), true);
  const TopoDS_Shape sharp = Fuse(MakeBox({0, 0, 0}, {100, 40, 40}),
                                  BRepPrimAPI_MakePrism(BRepBuilderAPI_MakeFace(ramp.Wire()).Face(), gp_Vec(0, 50, 0)));
  BRepFilletAPI_MakeFillet rounds(sharp);
  for (TopExp_Explorer each(sharp, TopAbs_EDGE); each.More() && rounds.NbContours() == 0; each.Next()) {
    const BRepAdaptor_Curve edge(TopoDS::Edge(each.Current()));
    if (edge.Value((edge.FirstParameter() + edge.LastParameter()) / 2).Distance({50, 40, 10}) < 1e-3)
      rounds.Add(radius, TopoDS::Edge(each.Current()));
  }
  const TopoDS_Shape solid = Divide(rounds.Shape());
  const TopoDS_Face parting = BRepBuilderAPI_MakeFace(gp_Pln(gp::Origin(), Up), -200, 200, -200, 200);
  const MouldDraft drafted = DraftForMould(solid, {Up, Angle, false, parting});
  ASSERT_FALSE(drafted.Shape.IsNull());
  EXPECT_TRUE(IsValid(drafted.Shape));
  std::optional<gp_Pln> wall;
  std::optional<gp_Cylinder> fillet;
  for (TopExp_Explorer face(drafted.Shape, TopAbs_FACE); face.More(); face.Next()) {
    const BRepAdaptor_Surface surface(TopoDS::Face(face.Current()));
    const auto inside = FindPointInside(TopoDS::Face(face.Current()));
    if (surface.GetType() == GeomAbs_Cylinder) fillet = surface.Cylinder();
    if (inside && inside->Outwards.Y() > 0.9 && inside->Point.Z() > 20) wall = surface.Plane();
  }
  ASSERT_TRUE(wall && fillet);
  EXPECT_NEAR(std::abs(wall->Axis().Direction() * gp_Dir(Up)), std::sin(Angle), 1e-9);
  EXPECT_NEAR(fillet->Radius(), radius, 1e-6);
  for (const double place : {0., 100.})
    EXPECT_NEAR(wall->Distance(fillet->Location().Translated(gp_Vec(fillet->Axis().Direction()) * place)), radius, 1e-5);
}

// One end of the block is lower than the other, so that its walls lean from two heights and the rounds between them follow. They
// do so also where letters stand on a wall, low enough for it to cover them.
TEST(MouldDraft, RoundsFollowWallsPastLetters) {
  constexpr double radius = 2, high = 20, low = 14;
  const TopoDS_Shape sharp = Fuse(MakeBox({0, 0, 0}, {10, 20, high}), MakeBox({0, 0, 0}, {30, 20, low}));
  BRepFilletAPI_MakeFillet rounds(sharp);
  TopTools_IndexedMapOfShape edges;
  TopExp::MapShapes(sharp, TopAbs_EDGE, edges);
  for (int k = 1; k <= edges.Extent(); ++k) {
    const BRepAdaptor_Curve edge(TopoDS::Edge(edges(k)));
    const gp_Pnt middle = edge.Value((edge.FirstParameter() + edge.LastParameter()) / 2);
    if (middle.X() > 30 - 1e-6 && middle.Z() > 1) rounds.Add(radius, TopoDS::Edge(edges(k)));
  }
  const TopoDS_Shape plain = rounds.Shape(), letter = MakeBox({13, -0.3, 2}, {19, 1, 6});
  const TopoDS_Face parting = BRepBuilderAPI_MakeFace(gp_Pln(gp::Origin(), Up), -100, 100, -100, 100);
  const MouldDraftRequest request{Up, Angle, true, parting};
  const MouldDraft wanted = DraftForMould(plain, request), drafted = DraftForMould(Fuse(plain, letter), request);
  ASSERT_FALSE(drafted.Shape.IsNull());
  EXPECT_TRUE(IsValid(drafted.Shape));
  for (const TopoDS_Shape& shape : {wanted.Shape, drafted.Shape})
    for (const TopoDS_Face& wall : FindWalls(shape, [](const gp_Pnt& iPoint) { return iPoint.Z() > 0; }))
      EXPECT_GT(FindPointInside(wall)->Outwards.Z(), std::sin(Angle) - 1e-3);
  EXPECT_NEAR(VolumeOf(drafted.Shape), VolumeOf(wanted.Shape), 1e-3);
}

// A round that is narrower than its walls move leans with them, also where its border has come in two edges.
TEST(MouldDraft, NarrowRoundsLeanWhateverEdgesTheyHave) {
  constexpr double radius = 1;
  const TopoDS_Shape box = MakeBox({0, 0, 0}, {40, 40, 20});
  BRepFilletAPI_MakeFillet rounding(box);
  for (TopExp_Explorer each(box, TopAbs_EDGE); each.More() && rounding.NbContours() == 0; each.Next()) {
    const BRepAdaptor_Curve edge(TopoDS::Edge(each.Current()));
    if (edge.Value((edge.FirstParameter() + edge.LastParameter()) / 2).Distance({0, 0, 10}) < 1e-6)
      rounding.Add(radius, TopoDS::Edge(each.Current()));
  }
  TopTools_ListOfShape solid, place;
  solid.Append(rounding.Shape());
  place.Append(BRepBuilderAPI_MakeVertex(gp_Pnt(0, radius, 8)).Vertex());
  BRepAlgoAPI_Splitter cut;
  cut.SetArguments(solid);
  cut.SetTools(place);
  cut.Build();
  const TopoDS_Face parting = BRepBuilderAPI_MakeFace(gp_Pln(gp::Origin(), Up), -200, 200, -200, 200);
  const auto draft = [&](const TopoDS_Shape& iShape) {
    return DraftForMould(Divide(TopExp_Explorer(iShape, TopAbs_SOLID).Current()), {Up, Angle, false, parting}).Shape;
  };
  const TopoDS_Shape whole = draft(rounding.Shape()), divided = draft(cut.Shape());
  ASSERT_FALSE(whole.IsNull() || divided.IsNull());
  EXPECT_TRUE(IsValid(divided));
  EXPECT_NEAR(VolumeOf(divided), VolumeOf(whole), 1e-4);
}

// They keep their width where the walls beside them begin to lean, in pockets as on bosses.
TEST(FollowingRounds, LeanFromTheRimsOfTheirWalls) {
  constexpr double radius = 3, height = 20, width = 40, floor = 5;
  const auto makeFrustum = [](double iInset) {
    return BRepPrimAPI_MakeWedge(gp_Ax2(gp::Origin(), gp::DX(), gp::DY()), width, height, width, iInset, iInset, width - iInset,
                                 width - iInset)
        .Solid();
  };
  const TopoDS_Shape boss = makeFrustum(height * Lean),
                     pocket = Cut(MakeBox({-10, -10, -floor}, {50, 50, height}), makeFrustum(-height * Lean));
  for (const TopoDS_Shape& sharp : {boss, pocket}) {
    BRepFilletAPI_MakeFillet rounds(sharp);
    for (TopExp_Explorer each(sharp, TopAbs_EDGE); each.More() && rounds.NbContours() == 0; each.Next()) {
      const BRepAdaptor_Curve edge(TopoDS::Edge(each.Current()));
      if (std::abs(edge.Value((edge.FirstParameter() + edge.LastParameter()) / 2).Z() - height / 2) < 1e-6)
        rounds.Add(radius, TopoDS::Edge(each.Current()));
    }
    const TopoDS_Shape solid = rounds.Shape();
    TopExp_Explorer round(solid, TopAbs_FACE);
    while (BRepAdaptor_Surface(TopoDS::Face(round.Current())).GetType() == GeomAbs_Plane) round.Next();
    for (const bool isAdding : {true, false}) {
      const std::vector<NewSurface> leaning =
          LeanBetweenPlanes(FaceMaps(solid), TopoDS::Face(round.Current()), DraftWay(Up, Angle, isAdding)).Rounds;
      ASSERT_EQ(leaning.size(), 1);
      const double apex = GeomAdaptor_Surface(leaning[0].Surface).Cone().Apex().Z();
      EXPECT_NEAR(std::abs(apex - (isAdding ? height : 0)) * Lean, radius, 1e-6);
    }
  }
}

// A round between a wall and a face that leans more than by the angle has been a wall in part. Where it leans enough it stays,
// and the rest leans by the angle.
TEST(MouldDraft, RoundsBesideLeaningFacesLeanExactly) {
  constexpr double radius = 3, slope = 10 * M_PI / 180;
  const double back = 40 * std::tan(slope);
  BRepBuilderAPI_MakePolygon profile(gp_Pnt(0, 0, 0), gp_Pnt(0, 50, 0), gp_Pnt(0, 50 - back, 40), gp_Pnt(0, 0, 40), true);
  const TopoDS_Shape sharp = BRepPrimAPI_MakePrism(BRepBuilderAPI_MakeFace(profile.Wire()).Face(), gp_Vec(60, 0, 0)).Shape();
  BRepFilletAPI_MakeFillet rounds(sharp);
  for (TopExp_Explorer each(sharp, TopAbs_EDGE); each.More() && rounds.NbContours() == 0; each.Next()) {
    const BRepAdaptor_Curve edge(TopoDS::Edge(each.Current()));
    if (edge.Value((edge.FirstParameter() + edge.LastParameter()) / 2).Distance({60, 50 - back / 2, 20}) < 1e-3)
      rounds.Add(radius, TopoDS::Edge(each.Current()));
  }
  const TopoDS_Shape solid = Divide(rounds.Shape());
  const gp_Dir along(0, -std::sin(slope), std::cos(slope));
  const TopoDS_Face parting = BRepBuilderAPI_MakeFace(gp_Pln(gp::Origin(), Up), -200, 200, -200, 200);
  const MouldDraft drafted = DraftForMould(solid, {Up, Angle, true, parting});
  ASSERT_FALSE(drafted.Shape.IsNull());
  EXPECT_TRUE(IsValid(drafted.Shape));
  double leaning = 0;
  for (TopExp_Explorer each(drafted.Shape, TopAbs_FACE); each.More(); each.Next()) {
    const TopoDS_Face& face = TopoDS::Face(each.Current());
    const auto inside = FindPointInside(face);
    ASSERT_TRUE(inside);
    const double rise = inside->Outwards * gp_Vec(Up);
    if (std::abs(rise) > 0.5) continue;
    const BRepAdaptor_Surface surface(face);
    if (std::abs(rise - std::sin(Angle)) < 1e-5)
      leaning += AreaOf(face);
    else if (surface.GetType() == GeomAbs_Cylinder)
      EXPECT_TRUE(surface.Cylinder().Axis().Direction().IsParallel(along, 1e-9));
    else
      EXPECT_NEAR(rise, std::sin(slope), 1e-9);
  }
  EXPECT_GT(leaning, 40 * (60 + 2 * 40));
}

// Both its large sides would meet before the top, if only a little: one leans with the ends.
TEST(MouldDraft, OneSideOfThinWallsLeans) {
  constexpr double length = 40, height = 60;
  const TopoDS_Face parting = BRepBuilderAPI_MakeFace(gp_Pln(gp::Origin(), Up), -100, 100, -100, 100);
  for (const double width : {8., 10.}) {
    SCOPED_TRACE(width);
    const TopoDS_Shape solid = MakeBox({0, 0, 0}, {length, width, height});
    const MouldDraft drafted = DraftForMould(solid, {Up, Angle, false, parting});
    ASSERT_FALSE(drafted.Shape.IsNull());
    EXPECT_TRUE(IsValid(drafted.Shape));
    const double volume =
        length * width * height - (length + 2 * width) * Lean * height * height / 2 + 2 * Lean * Lean * std::pow(height, 3) / 3;
    EXPECT_NEAR(VolumeOf(drafted.Shape), volume, 1e-6 * volume);
  }
}

// So do all sides of a pocket right before a wall that has no ground itself.
TEST(MouldDraft, PocketsLeanBeforeWallsThatStay) {
  constexpr double depth = 3;
  const TopoDS_Shape solid = Cut(MakeBox({0, 0, 0}, {40, 20, 20}), MakeBox({10, 0.4, 20 - depth}, {20, 10.4, 21}));
  const MouldDraft drafted = DraftForMould(solid, {Up, Angle, false});
  ASSERT_FALSE(drafted.Shape.IsNull());
  const double loss = 4 * Lean * depth * depth / 2 * 10 + 4 * Lean * Lean * std::pow(depth, 3) / 3;
  EXPECT_NEAR(VolumeOf(solid) - VolumeOf(drafted.Shape), loss, 1e-6 * loss);
}

// One side goes on before thicker matter and leans, the other begins higher on a step, but not high enough.
TEST(MouldDraft, TopsOfThinWallsStay) {
  const TopoDS_Face parting = BRepBuilderAPI_MakeFace(gp_Pln(gp::Origin(), Up), -100, 100, -100, 100);
  const TopoDS_Shape stepped = Fuse(MakeBox({0, 0, 0}, {16, 8, 60}), MakeBox({0, 8, 0}, {16, 40, 20})),
                     solid = Divide(Fuse(stepped, MakeBox({16, 0, 0}, {40, 30, 60})));
  const MouldDraft drafted = DraftForMould(solid, {Up, Angle, false, parting});
  ASSERT_FALSE(drafted.Shape.IsNull());
  const TopoDS_Vertex top = BRepBuilderAPI_MakeVertex(gp_Pnt(10, 6.6, 60));
  EXPECT_LT(BRepExtrema_DistShapeShape(top, drafted.Shape).Value(), 1e-6);
}

// The wall of a cavity goes back through the floor of a pocket on the other side, which opens.
TEST(MouldDraft, PocketsBehindWallsOpen) {
  constexpr double foot = 2, top = 32, thick = 4;
  const TopoDS_Shape tray = Cut(MakeBox({0, 0, 0}, {60, 30, top}), MakeBox({5, thick, foot}, {55, 25, top + 1})),
                     solid = Cut(tray, MakeBox({20, -1, 20}, {40, 2, 28}));
  const auto isWall = [](const gp_Pnt& iPoint) { return std::abs(iPoint.Y() - thick) < 1e-6; };
  MouldDraftRequest request{Up, Angle, false, BRepBuilderAPI_MakeFace(gp_Pln(gp::Origin(), Up), -100, 100, -100, 100).Face()};
  request.Kept = FindWalls(solid, std::not_fn(isWall));
  const MouldDraft drafted = DraftForMould(solid, request);
  ASSERT_FALSE(drafted.Shape.IsNull());
  EXPECT_TRUE(IsValid(drafted.Shape));
  BRepBuilderAPI_MakePolygon section({5, thick, foot}, {5, thick, top}, {5, thick - (top - foot) * Lean, top}, true);
  const TopoDS_Shape wedge = BRepPrimAPI_MakePrism(BRepBuilderAPI_MakeFace(section.Wire()).Face(), gp_Vec(50, 0, 0)).Shape();
  EXPECT_NEAR(VolumeOf(drafted.Shape), VolumeOf(Cut(solid, wedge)), 1e-3);
}

// The end of a lying drum goes back farther than its boss stands out. Both lean together, also where they have to be cut, as they
// open a pocket in the rim.
TEST(MouldDraft, LowBossesLeanWithTheirWalls) {
  constexpr double radius = 12, low = 0.6;
  const auto disc = [](double iRadius, double iFrom, double iTo) {
    return BRepPrimAPI_MakeCylinder(gp_Ax2(gp_Pnt(0, iFrom, 0), gp::DY()), iRadius, iTo - iFrom).Shape();
  };
  const TopoDS_Shape drum = Fuse(disc(radius, 0, 14), disc(radius - 1, -low, 1)),
                     solid = Cut(drum, MakeBox({-2, 0.8, 10}, {2, 5, 20}));
  const TopoDS_Face parting = BRepBuilderAPI_MakeFace(gp_Pln(gp::Origin(), Up), -100, 100, -100, 100);
  const MouldDraft drafted = DraftForMould(Divide(solid), {Up, Angle, false, parting});
  ASSERT_FALSE(drafted.Shape.IsNull());
  EXPECT_TRUE(IsValid(drafted.Shape));
  for (const TopoDS_Face& wall :
       FindWalls(drafted.Shape, [](const gp_Pnt& iPoint) { return iPoint.Y() < 0.7 && iPoint.Z() > 1e-3; }))
    EXPECT_GT(FindPointInside(wall)->Outwards.Z(), std::sin(Angle) - 1e-6);
}

// They do where each begins at a foot of its own, so that they don't meet. A hollow that begins in a wall gets a wider mouth.
TEST(MouldDraft, BothSidesLeanWhereThereIsRoom) {
  const TopoDS_Face parting = BRepBuilderAPI_MakeFace(gp_Pln(gp::Origin(), Up), -100, 100, -100, 100);
  const TopoDS_Shape stepped = Fuse(MakeBox({0, 0, 0}, {40, 8, 60}), MakeBox({0, 8, 0}, {40, 40, 40})),
                     block = MakeBox({0, 0, 0}, {40, 40, 60}),
                     grooved = Cut(block, BRepPrimAPI_MakeCylinder(gp_Ax2(gp_Pnt(20, 2.9, -10), Up), 3, 80).Shape());
  for (const TopoDS_Shape& solid : {stepped, grooved}) {
    const MouldDraft drafted = DraftForMould(Divide(solid), {Up, Angle, false, parting});
    ASSERT_FALSE(drafted.Shape.IsNull());
    EXPECT_TRUE(IsValid(drafted.Shape));
    ExpectAllLean(drafted.Shape, [](const gp_Pnt& iPoint) { return std::abs(iPoint.X() - 20) > 8; });
  }
}

// It gets narrower towards the wall, and would end before that. So it goes on straight.
TEST(MouldDraft, WallsLeanBehindEyes) {
  const TopoDS_Face parting = BRepBuilderAPI_MakeFace(gp_Pln(gp::Origin(), Up), -100, 100, -100, 100);
  for (const gp_Dir& along : {Up, gp::DY(), gp_Dir(0, 0.25, 1)}) {
    SCOPED_TRACE(along.Y());
    const gp_Ax2 axis(gp_Pnt(23, 0, 20), along);
    const TopoDS_Shape eye = Cut(BRepPrimAPI_MakeCylinder(axis, 4, 5).Shape(), BRepPrimAPI_MakeCylinder(axis, 2, 5).Shape());
    const TopoDS_Shape solid = Fuse(MakeBox({-20, -20, 0}, {20, 20, 40}), eye);
    const MouldDraft drafted = DraftForMould(Divide(solid), {Up, Angle, false, parting, {}, false});
    ASSERT_FALSE(drafted.Shape.IsNull());
    EXPECT_TRUE(IsValid(drafted.Shape));
    for (const TopoDS_Face& side : FindWalls(drafted.Shape, [](const gp_Pnt&) { return true; })) {
      if (AreaOf(side) < 1000) continue;  // of the eye
      EXPECT_NEAR(FindPointInside(side)->Outwards.Z(), std::sin(Angle), 1e-4);
    }
    Bnd_Box box;
    BRepBndLib::AddOptimal(drafted.Shape, box, false);
    EXPECT_NEAR(box.CornerMax().X(), 27, 0.5);
  }
}

// Through two arms, one above the other: alone the lower one would widen under the upper arm.
TEST(MouldDraft, BoresInLineMayDifferALittle) {
  constexpr double radius = 2, top = 24;
  const TopoDS_Face parting = BRepBuilderAPI_MakeFace(gp_Pln(gp::Origin(), Up), -100, 100, -100, 100);
  const TopoDS_Shape arms = Cut(MakeBox({-10, -20, 0}, {10, 20, top}), MakeBox({-20, -10, 11}, {20, 30, 13}));
  const auto measureChange = [&](double iMiss) {
    const TopoDS_Shape lower = BRepPrimAPI_MakeCylinder(gp_Ax2(gp_Pnt(0, 5, -1), Up), radius, 13),
                       upper = BRepPrimAPI_MakeCylinder(gp_Ax2(gp_Pnt(iMiss, 5, 12), Up), radius, 13),
                       solid = Cut(Cut(arms, lower), upper);
    const MouldDraft drafted = DraftForMould(solid, {Up, Angle / 5, false, parting});
    EXPECT_TRUE(!drafted.Shape.IsNull() && IsValid(drafted.Shape)) << iMiss;
    return drafted.Shape.IsNull() ? 0 : VolumeOf(drafted.Shape) - VolumeOf(solid);
  };
  EXPECT_NEAR(measureChange(1e-5), measureChange(0), 0.1);
}

// From the top of a long row the lowest bore would close on its way. It leans from its own rim, also where another one crosses
// it.
TEST(MouldDraft, LowBoresLeanInLongRows) {
  constexpr double radius = 1.5, top = 30, rim = 8;
  const TopoDS_Face parting = BRepBuilderAPI_MakeFace(gp_Pln(gp::Origin(), Up), -100, 100, -100, 100);
  const TopoDS_Shape arms = Cut(MakeBox({-10, -20, 0}, {10, 20, top}), MakeBox({-20, -10, rim}, {20, 30, top - 0.3})),
                     bore = BRepPrimAPI_MakeCylinder(gp_Ax2(gp_Pnt(0, 5, -1), Up), radius, top + 2),
                     crossing = BRepPrimAPI_MakeCylinder(gp_Ax2(gp_Pnt(-20, 6, 4), gp::DX()), 1.7, 40);
  const MouldDraft drafted = DraftForMould(Divide(Cut(Cut(arms, crossing), bore)), {Up, Angle, true, parting});
  ASSERT_FALSE(drafted.Shape.IsNull());
  EXPECT_TRUE(IsValid(drafted.Shape));
  ExpectAllLean(drafted.Shape,
                [](const gp_Pnt& iPoint) { return iPoint.Z() < rim && std::hypot(iPoint.X(), iPoint.Y() - 5) < radius + 1e-3; });
}

// Above a parting the bore just behind a wall becomes a groove.
TEST(MouldDraft, WallsLeanIntoBores) {
  const TopoDS_Face parting = BRepBuilderAPI_MakeFace(gp_Pln(gp::Origin(), Up), -100, 100, -100, 100);
  const gp_Ax2 axis(gp_Pnt(18, -30, 30), gp::DY());
  const TopoDS_Shape solid = Cut(MakeBox({-20, -20, 0}, {20, 20, 40}), BRepPrimAPI_MakeCylinder(axis, 1.5, 60).Shape());
  const MouldDraft drafted = DraftForMould(Divide(solid), {Up, Angle, false, parting});
  ASSERT_FALSE(drafted.Shape.IsNull());
  EXPECT_TRUE(IsValid(drafted.Shape));
  ExpectAllLean(drafted.Shape, [](const gp_Pnt&) { return true; });
}

static TopoDS_Edge MakeCurve(const std::vector<gp_Pnt>& iPoints) {
  const Handle(TColgp_HArray1OfPnt) points = new TColgp_HArray1OfPnt(1, static_cast<int>(iPoints.size()));
  for (int k = 1; k <= points->Upper(); ++k) points->SetValue(k, iPoints[k - 1]);
  GeomAPI_Interpolate curve(points, false, 1e-6);
  curve.Perform();
  return BRepBuilderAPI_MakeEdge(curve.Curve()).Edge();
}

// Its strokes bend either way, and a little where they go on into each other.
TEST(MouldDraft, WallsOfCurvedLettersLean) {
  const gp_Pnt foot(0, 0, 10), bend(7, 4, 10), top(0, 9, 10), innerTop(0, 7.5, 10), innerFoot(0, 1.5, 10);
  BRepBuilderAPI_MakeWire letter(MakeCurve({foot, {4, 0.5, 10}, bend}), MakeCurve({bend, {5.5, 8, 10}, top}),
                                 BRepBuilderAPI_MakeEdge(top, innerTop));
  letter.Add(MakeCurve({innerTop, {4, 6.5, 10}, {5.3, 4, 10}, {3.2, 2, 10}, innerFoot}));
  letter.Add(BRepBuilderAPI_MakeEdge(innerFoot, foot));
  const TopoDS_Shape pocket = BRepPrimAPI_MakePrism(BRepBuilderAPI_MakeFace(letter.Wire()).Face(), gp_Vec(0, 0, 5)).Shape();
  const TopoDS_Face parting = BRepBuilderAPI_MakeFace(gp_Pln(gp_Pnt(0, 0, 5), Up), -100, 100, -100, 100);
  for (const bool isAdding : {false, true}) {
    const MouldDraft drafted =
        DraftForMould(Divide(Cut(MakeBox({-20, -20, 0}, {20, 20, 12}), pocket)), {Up, Angle, isAdding, parting});
    ASSERT_FALSE(drafted.Shape.IsNull());
    EXPECT_TRUE(IsValid(drafted.Shape));
    ExpectAllLean(drafted.Shape, [](const gp_Pnt& iPoint) { return iPoint.Z() > 5; });
  }
}

// A hook stands beside the edge of a wall and hangs over that. The wall comes forward past it, also in one of several solids.
TEST(BareWalls, PassHooksOverTheirEdges) {
  constexpr double length = 30, height = 20;
  const TopoDS_Shape block = MakeBox({0, 0, 0}, {length, 10, height}), hook = MakeBox({length, -0.3, 5}, {length + 6, 1, 7}),
                     solid = Fuse(block, hook);
  const std::vector<TopoDS_Face> wall =
      FindWalls(solid, [](const gp_Pnt& iPoint) { return std::abs(iPoint.Y()) < 1e-6 && iPoint.Z() > 0; });
  ASSERT_EQ(wall.size(), 1U);
  const Handle(Geom_Surface) leaning = new Geom_Plane(gp_Pnt(0, 0, height), gp_Dir(0, -1, Lean));
  const BRep_Builder make;
  TopoDS_Compound solids;
  make.MakeCompound(solids);
  make.Add(solids, solid);
  make.Add(solids, MakeBox({0, 20, 0}, {length, 30, height}));
  const auto move = [&](const TopoDS_Shape& iBare, const FaceMaps& iMaps, const std::vector<NewSurface>& iWalls) {
    return PutOnWedges(iBare, iMaps, iWalls, DraftWay(Up, Angle, true), FewSteps);
  };
  const Resurfaced moved = MoveBare(solids, FaceMaps(solids), {{wall[0], leaning}}, Up, move);
  ASSERT_FALSE(moved.Shape.IsNull());
  EXPECT_TRUE(IsValid(moved.Shape));
  EXPECT_NEAR(VolumeOf(moved.Shape) - VolumeOf(solids), length * height * height * Lean / 2, 1e-6);
  // With the wall round the edge, which the hook stands on, that is found from both sides.
  const std::vector<TopoDS_Face> side =
      FindWalls(solid, [&](const gp_Pnt& iPoint) { return std::abs(iPoint.X() - length) < 1e-6 && iPoint.Y() > 0; });
  ASSERT_EQ(side.size(), 1U);
  const Handle(Geom_Surface) other = new Geom_Plane(gp_Pnt(length, 0, height), gp_Dir(1, 0, Lean));
  MoveBare(solid, FaceMaps(solid), {{wall[0], leaning}, {side[0], other}}, Up,
           [&](const TopoDS_Shape& iBare, const FaceMaps&, const std::vector<NewSurface>&) {
             EXPECT_TRUE(IsValid(iBare));
             EXPECT_NEAR(VolumeOf(iBare), VolumeOf(block), 1e-6);
             return Resurfaced();
           });
}

// A sign hangs over the bevel below a wall. What holds it there ends on the bevel still, without a level face.
TEST(BareWalls, SignsStandOnWhatLiesBelowTheirEdges) {
  constexpr double edge = 5, high = 20, low = 3;
  BRepBuilderAPI_MakePolygon section;
  for (const gp_Pnt& corner : {gp_Pnt(0, edge, 0), gp_Pnt(0, 0, edge), gp_Pnt(0, 0, high), gp_Pnt(0, 20, high), gp_Pnt(0, 20, 0)})
    section.Add(corner);
  section.Close();
  const TopoDS_Shape block = BRepPrimAPI_MakePrism(BRepBuilderAPI_MakeFace(section.Wire()).Face(), gp_Vec(30, 0, 0)).Shape(),
                     solid = Fuse(block, MakeBox({10, -1, low}, {14, 0, 12}));
  const std::vector<TopoDS_Face> wall =
      FindWalls(solid, [](const gp_Pnt& iPoint) { return std::abs(iPoint.Y()) < 1e-6 && iPoint.Z() > edge; });
  ASSERT_EQ(wall.size(), 1U);
  const auto move = [&](const TopoDS_Shape& iBare, const FaceMaps& iMaps, const std::vector<NewSurface>& iWalls) {
    return PutOnWedges(iBare, iMaps, iWalls, DraftWay(Up, Angle, false), FewSteps);
  };
  const Resurfaced moved =
      MoveBare(solid, FaceMaps(solid), {{wall[0], new Geom_Plane(gp::Origin(), gp_Dir(0, -1, Lean))}}, Up, move);
  ASSERT_FALSE(moved.Shape.IsNull());
  EXPECT_TRUE(IsValid(moved.Shape));
  for (TopExp_Explorer face(moved.Shape, TopAbs_FACE); face.More(); face.Next()) {
    const auto inside = FindPointInside(TopoDS::Face(face.Current()));
    ASSERT_TRUE(inside);
    EXPECT_FALSE(inside->Outwards.Z() < -0.99 && inside->Point.Z() > low + 1e-6);
  }
}

// A plate loses so much that it ends below the top of a boss on it. The boss goes on where the plate was, but not out of its
// back.
TEST(BareWalls, LeaveBossesWithinThePlate) {
  constexpr double thickness = 2, length = 30, lean = 0.15, low = 11, high = 15, edge = thickness / lean;
  const TopoDS_Shape solid = Fuse(MakeBox({0, 0, 0}, {length, thickness, 20}), MakeBox({10, -3, low}, {14, 0, high}));
  const std::vector<TopoDS_Face> wall =
      FindWalls(solid, [](const gp_Pnt& iPoint) { return std::abs(iPoint.Y()) < 1e-6 && iPoint.Z() > 0; });
  ASSERT_EQ(wall.size(), 1U);
  const Handle(Geom_Surface) leaning = new Geom_Plane(gp_Pnt(0, 0, 0), gp_Dir(0, -1, lean));
  const Resurfaced moved = MoveBare(solid, FaceMaps(solid), {{wall[0], leaning}}, Up,
                                    [&](const TopoDS_Shape& iBare, const FaceMaps& iMaps, const std::vector<NewSurface>& iWalls) {
                                      return PutOnWedges(iBare, iMaps, iWalls, DraftWay(Up, std::atan(lean), false), FewSteps);
                                    });
  ASSERT_FALSE(moved.Shape.IsNull());
  EXPECT_TRUE(IsValid(moved.Shape));
  const double behind = lean * (edge * edge - low * low) / 2 + thickness * (high - edge);
  EXPECT_NEAR(VolumeOf(moved.Shape), length * thickness * edge / 2 + 4 * (3 * (high - low) + behind), 1e-4);
}

// Half a pin stands upright on a wall that goes back. Its sides don't go straight into the wall, but what comes between is
// upright.
TEST(BareWalls, KeepPinsOnWalls) {
  constexpr double length = 30, width = 20, height = 20, radius = 3, out = 2, low = 10, high = 16;
  const TopoDS_Shape block = MakeBox({0, 0, 0}, {length, width, height}),
                     pin = BRepPrimAPI_MakeCylinder(gp_Ax2({length / 2, -out, low}, Up), radius, high - low),
                     solid = Fuse(block, pin);
  const std::vector<TopoDS_Face> wall = FindWalls(solid, [](const gp_Pnt& iPoint) { return std::abs(iPoint.Y()) < 1e-6; });
  ASSERT_EQ(wall.size(), 1U);
  const Handle(Geom_Surface) leaning = new Geom_Plane(gp::Origin(), gp_Dir(0, -1, Lean));
  const Resurfaced moved = MoveBare(solid, FaceMaps(solid), {{wall[0], leaning}}, Up,
                                    [&](const TopoDS_Shape& iBare, const FaceMaps& iMaps, const std::vector<NewSurface>& iWalls) {
                                      return PutOnWedges(iBare, iMaps, iWalls, DraftWay(Up, Angle, false), FewSteps);
                                    });
  ASSERT_FALSE(moved.Shape.IsNull());
  EXPECT_TRUE(IsValid(moved.Shape));
  const double mouth = 2 * std::sqrt(radius * radius - out * out);
  EXPECT_NEAR(VolumeOf(solid) - VolumeOf(moved.Shape), Lean / 2 * (length * height * height - mouth * (high * high - low * low)),
              1e-4);
}

// Leaning ones meet beyond the ends of a hollow one.
TEST(MouldDraft, CurvedWallsLeanBesideFlatOnes) {
  const gp_Pnt foot(0, 0, -8), bend(0, 5, -8), top(0, 15, -8), back(20, 15, -8), corner(20, 0, -8);
  BRepBuilderAPI_MakeWire outline(BRepBuilderAPI_MakeEdge(foot, bend), MakeCurve({bend, {2, 10, -8}, top}));
  for (const auto& [from, to] : {std::pair(top, back), std::pair(back, corner), std::pair(corner, foot)})
    outline.Add(BRepBuilderAPI_MakeEdge(from, to));
  const TopoDS_Shape solid =
      Divide(BRepPrimAPI_MakePrism(BRepBuilderAPI_MakeFace(outline.Wire()).Face(), gp_Vec(0, 0, 16)).Shape());
  const TopoDS_Face parting = BRepBuilderAPI_MakeFace(gp_Pln(gp::Origin(), Up), -100, 100, -100, 100);
  const MouldDraft drafted = DraftForMould(solid, {Up, Angle, true, parting});
  ASSERT_FALSE(drafted.Shape.IsNull());
  EXPECT_TRUE(IsValid(drafted.Shape));
  ExpectAllLean(drafted.Shape, [](const gp_Pnt& iPoint) { return iPoint.Z() > 0; });
}

// Below the parting the wall is wider. That is no round at its foot, beyond which it would have to begin.
TEST(MouldDraft, CurvedWallsLeanFromTheParting) {
  const gp_Pnt start(0, 0, -8), end(-3, 15, -8), back(20, 15, -8), corner(20, 0, -8);
  BRepBuilderAPI_MakeWire outline(MakeCurve({start, {3, 8, -8}, {3, 11, -8}, end}));
  for (const auto& [from, to] : {std::pair(end, back), std::pair(back, corner), std::pair(corner, start)})
    outline.Add(BRepBuilderAPI_MakeEdge(from, to));
  const TopoDS_Shape whole = BRepPrimAPI_MakePrism(BRepBuilderAPI_MakeFace(outline.Wire()).Face(), gp_Vec(0, 0, 16)).Shape(),
                     solid = Cut(whole, Fuse(MakeBox({-5, 11, -0.5}, {25, 20, 10}), MakeBox({-5, 8, -1}, {6, 20, 4})));
  const TopoDS_Face parting = BRepBuilderAPI_MakeFace(gp_Pln(gp::Origin(), Up), -100, 100, -100, 100);
  const MouldDraft drafted = DraftForMould(solid, {Up, Angle, false, parting});
  ASSERT_FALSE(drafted.Shape.IsNull());
  EXPECT_TRUE(IsValid(drafted.Shape));
  ExpectAllLean(drafted.Shape, [](const gp_Pnt& iPoint) { return iPoint.Z() > 0 && iPoint.X() < 3; });
}

// A pad below half a barrel, whose side goes on smoothly into that. What leans ends on the barrel.
TEST(MouldDraft, CurvedWallsLeanBelowDomes) {
  constexpr double angle = M_PI / 180, thickness = 2;
  const gp_Pnt low(8.7, 0, 0), high(6.4, 0, 20);
  BRepBuilderAPI_MakeWire section(MakeCurve({low, {9, 0, 7}, {8.3, 0, 14}, high}),
                                  BRepBuilderAPI_MakeEdge(high, gp_Pnt(0, 0, 20)),
                                  BRepBuilderAPI_MakeEdge(gp_Pnt(0, 0, 20), gp::Origin()));
  section.Add(BRepBuilderAPI_MakeEdge(gp::Origin(), low));
  const TopoDS_Face half = BRepBuilderAPI_MakeFace(section.Wire());
  const TopoDS_Shape barrel = BRepPrimAPI_MakeRevol(half, gp::OZ(), M_PI).Shape(),
                     below = BRepPrimAPI_MakePrism(half, gp_Vec(0, -thickness, 0)).Shape(),
                     pad = Cut(below, Fuse(MakeBox({-1, -5, -1}, {10, 1, 6}), MakeBox({-1, -5, 15}, {10, 1, 21})));
  const TopoDS_Shape solid = Divide(Fuse(barrel, pad));
  const TopoDS_Face parting = BRepBuilderAPI_MakeFace(gp_Pln(gp_Pnt(0, -thickness, 0), gp::DY()), -100, 100, -100, 100);
  const MouldDraft drafted = DraftForMould(solid, {gp::DY(), angle, false, parting});
  ASSERT_FALSE(drafted.Shape.IsNull());
  EXPECT_TRUE(IsValid(drafted.Shape));
  const std::vector<TopoDS_Face> side =
      FindWalls(drafted.Shape, [](const gp_Pnt& iPoint) { return iPoint.Y() < 0 && iPoint.X() > 6; });
  ASSERT_EQ(side.size(), 1U);
  EXPECT_NEAR(FindPointInside(side[0])->Outwards.Y(), std::sin(angle), 1e-6);
}

// As those of real parts are.
TEST(MouldDraft, BoresMayBeTilted) {
  const TopoDS_Face parting = BRepBuilderAPI_MakeFace(gp_Pln(gp::Origin(), Up), -100, 100, -100, 100);
  for (const double tilt : {2.5e-6, 0.02}) {
    const TopoDS_Shape bore = BRepPrimAPI_MakeCylinder(gp_Ax2(gp_Pnt(0, 0, 5), gp_Dir(tilt, 0, 1)), 4, 50).Shape();
    const MouldDraft drafted =
        DraftForMould(Divide(Cut(MakeBox({-20, -20, -20}, {20, 20, 20}), bore)), {Up, Angle, false, parting});
    ASSERT_FALSE(drafted.Shape.IsNull());
    EXPECT_TRUE(IsValid(drafted.Shape));
    ExpectAllLean(drafted.Shape, [](const gp_Pnt& iPoint) { return iPoint.Z() > 0; });
  }
}

// A shelf in a corner, with a fillet below it, which the wall passes as it goes back.
TEST(MouldDraft, WallsLeanPastFilletsBelowShelves) {
  const TopoDS_Shape corner = Cut(MakeBox({-20, -20, -2}, {4, 12, 20}), MakeBox({-30, -30, 0}, {0, 8, 30})),
                     fillet = Cut(MakeBox({-0.5, 0, 2.5}, {1, 9, 3.5}),
                                  BRepPrimAPI_MakeCylinder(gp_Ax2(gp_Pnt(-0.5, -1, 2.5), gp::DY()), 0.5, 20).Shape());
  const TopoDS_Shape solid = Fuse(Fuse(corner, MakeBox({-6, 0, 3}, {1, 9, 5})), fillet);
  const TopoDS_Face parting = BRepBuilderAPI_MakeFace(gp_Pln(gp::Origin(), Up), -100, 100, -100, 100);
  const MouldDraft drafted = DraftForMould(Divide(solid), {Up, Angle, false, parting, {}, false});
  ASSERT_FALSE(drafted.Shape.IsNull());
  EXPECT_TRUE(IsValid(drafted.Shape));
  ExpectAllLean(drafted.Shape, [](const gp_Pnt& iPoint) { return iPoint.Z() > 0 && iPoint.X() > -0.1; });
}

// It gets wider at its top up to there.
TEST(MouldDraft, BoresLeanUnderArmsBesideThem) {
  const TopoDS_Shape ground = Cut(MakeBox({-10, -10, 0}, {10, 10, 7}), MakeCylinder({0, 0, 2}, 2, 10)),
                     arm = Fuse(MakeBox({-0.5, 2.1, 10}, {0.5, 9, 12}), MakeBox({-0.5, 6, 5}, {0.5, 9, 12}));
  const MouldDraft drafted = DraftForMould(Divide(Fuse(ground, arm)), {Up, Angle, false});
  ASSERT_FALSE(drafted.Shape.IsNull());
  EXPECT_TRUE(IsValid(drafted.Shape));
  ExpectAllLean(drafted.Shape, [](const gp_Pnt& iPoint) { return std::hypot(iPoint.X(), iPoint.Y()) < 3 && iPoint.Z() < 7; });
}

// Round the opening in the side of a box, under its upper part: as that side comes forward its sides grow into the open.
TEST(MouldDraft, SidesOfGroovesLeanWhereTheyGrow) {
  const TopoDS_Face parting = BRepBuilderAPI_MakeFace(gp_Pln(gp::Origin(), Up), -100, 100, -100, 100);
  const TopoDS_Shape box = Cut(MakeBox({0, 0, 0}, {20, 20, 30}), MakeBox({5, 4, 4}, {21, 16, 26})),
                     grooved = Cut(box, MakeBox({19.5, 2, 2}, {21, 18, 28}));
  const MouldDraft drafted = DraftForMould(Divide(grooved), {Up, Angle, true, parting});
  ASSERT_FALSE(drafted.Shape.IsNull());
  EXPECT_TRUE(IsValid(drafted.Shape));
  ExpectAllLean(drafted.Shape, [](const gp_Pnt& iPoint) { return iPoint.X() > 19.5; });
}

// Under a top that slopes the balls at its corners stand at several heights, and the rounds between walls lean to each.
TEST(MouldDraft, RoundedWallsLeanUnderSlopes) {
  constexpr double radius = 4, foot = 1;
  BRepBuilderAPI_MakePolygon profile(gp_Pnt(0, 0, 0), gp_Pnt(60, 0, 0), gp_Pnt(60, 0, 40), gp_Pnt(0, 0, 44), true);
  const TopoDS_Shape sharp = BRepPrimAPI_MakePrism(BRepBuilderAPI_MakeFace(profile.Wire()).Face(), gp_Vec(0, 50, 0)).Shape();
  BRepFilletAPI_MakeFillet rounds(sharp);
  TopTools_IndexedMapOfShape edges;
  TopExp::MapShapes(sharp, TopAbs_EDGE, edges);
  for (int k = 1; k <= edges.Extent(); ++k) {
    const BRepAdaptor_Curve edge(TopoDS::Edge(edges(k)));
    if (edge.Value((edge.FirstParameter() + edge.LastParameter()) / 2).Z() > foot) rounds.Add(radius, TopoDS::Edge(edges(k)));
  }
  const TopoDS_Shape solid = Divide(rounds.Shape());
  const TopoDS_Face parting = BRepBuilderAPI_MakeFace(gp_Pln(gp::Origin(), Up), -200, 200, -200, 200);
  for (const bool isAdding : {true, false}) {
    const MouldDraft drafted = DraftForMould(solid, {Up, Angle, isAdding, parting});
    ASSERT_FALSE(drafted.Shape.IsNull());
    EXPECT_TRUE(IsValid(drafted.Shape));
    int leaning = 0, more = 0, all = 0;
    for (TopExp_Explorer face(drafted.Shape, TopAbs_FACE); face.More(); face.Next(), ++all) {
      const auto inside = FindPointInside(TopoDS::Face(face.Current()));
      ASSERT_TRUE(inside);
      const double rise = inside->Outwards.Z() - std::sin(Angle);
      leaning += std::abs(rise) < 1e-6;
      more += rise > 0.1;
    }
    EXPECT_EQ(leaning, 8) << "four walls and the rounds between them";
    EXPECT_EQ(more, 9) << "the top with its rounds";
    EXPECT_EQ(all, 18);
  }
}

// Beside the parting a sliver under the cone stays as steep as it was. The sides and both large faces of the plate lean all the
// same.
TEST(MouldDraft, SliversCostNoWalls) {
  const double thickness = 8.796, angle = 3 * M_PI / 180;
  const TopoDS_Shape cone = BRepPrimAPI_MakeCone(gp_Ax2(gp_Pnt(0, 0, thickness), Up), 17.839, 14.115, 12.422).Shape();
  const TopoDS_Shape boss = BRepPrimAPI_MakeCylinder(gp_Ax2(gp_Pnt(-11, 4.6, -3), Up), 6, 13.6).Shape();
  const TopoDS_Shape solid = Fuse(Fuse(MakeBox({-30, -30, 0}, {30, 30, thickness}), cone), boss);
  const gp_Dir pull = -gp::DX();
  const TopoDS_Face parting = BRepBuilderAPI_MakeFace(gp_Pln(gp::Origin(), gp::DX()), -100, 100, -100, 100);
  const MouldDraft drafted = DraftForMould(Divide(solid), {pull, angle, false, parting});
  ASSERT_FALSE(drafted.Shape.IsNull());
  EXPECT_TRUE(IsValid(drafted.Shape));
  double leaning = 0;
  for (TopExp_Explorer face(drafted.Shape, TopAbs_FACE); face.More(); face.Next())
    if (const auto inside = FindPointInside(TopoDS::Face(face.Current()));
        inside && std::abs(inside->Outwards * gp_Vec(pull) - std::sin(angle)) < 1e-5)
      leaning += AreaOf(face.Current());
  EXPECT_GT(leaning, 3500);
}

// Bosses stand on the walls of this part, in whose shadow nothing leans, and rounds with several radii.
TEST(MouldDraft, WallsOfRealPartsLean) {
  const TopoDS_Shape part = ReadPart("part-1");
  if (part.IsNull()) GTEST_SKIP() << "the shared models are not there";
  const gp_Dir pull = gp::DX();
  const TopoDS_Face parting = BRepBuilderAPI_MakeFace(gp_Pln(gp::Origin(), pull), -1000, 1000, -1000, 1000);
  const MouldDraft drafted = DraftForMould(Divide(part), {pull, M_PI / 180, false, parting});
  ASSERT_FALSE(drafted.Shape.IsNull());
  EXPECT_TRUE(IsValid(drafted.Shape));
  double leaning = 0;
  for (TopExp_Explorer face(drafted.Shape, TopAbs_FACE); face.More(); face.Next())
    if (const auto inside = FindPointInside(TopoDS::Face(face.Current()));
        inside && std::abs(inside->Outwards * gp_Vec(pull) - std::sin(M_PI / 180)) < 1e-5)
      leaning += AreaOf(face.Current());
  EXPECT_GT(leaning, 250000);
}

// Lines through the tips of its countersinks spoil what they cut.
TEST(Isoclines, LeaveSolidsSound) {
  const TopoDS_Shape part = ReadPart("part-11");
  if (part.IsNull()) GTEST_SKIP() << "the shared models are not there";
  const TopoDS_Shape solid = Divide(part);
  std::vector<TopoDS_Face> faces;
  for (TopExp_Explorer face(solid, TopAbs_FACE); face.More(); face.Next()) faces.push_back(TopoDS::Face(face.Current()));
  const IsoclineCut cut = CutAtIsoclines(solid, faces, gp_Vec(gp::DX()), M_PI / 180);
  EXPECT_GT(cut.Lines.size(), 10U);
  EXPECT_TRUE(BRepCheck_Analyzer(cut.Shape).IsValid());
}

// The rounds of this part go on from each other, but aren't quite tangent, and some run out into its ground all along their
// borders.
TEST(Isoclines, GoOnOverRealRounds) {
  const TopoDS_Shape part = ReadPart("part-4");
  if (part.IsNull()) GTEST_SKIP() << "the shared models are not there";
  const TopoDS_Shape solid = Divide(part);
  const auto findEnds = [](const IsoclineCut& iCut, const gp_Pnt& iPlace, double iNear) {
    TopTools_IndexedMapOfShape corners;
    int count = 0;
    for (const IsoclineCut::Line& line : iCut.Lines)
      for (const TopoDS_Vertex& end : {TopExp::FirstVertex(line.Edge), TopExp::LastVertex(line.Edge)})
        if (BRep_Tool::Pnt(end).Distance(iPlace) < iNear) {
          corners.Add(end);
          count++;
        }
    return std::pair(count, corners.Extent());
  };
  const auto cutNear = [&](const gp_Pnt& iPlace, double iAngle) {
    std::vector<TopoDS_Face> faces;
    for (TopExp_Explorer face(solid, TopAbs_FACE); face.More(); face.Next()) {
      Bnd_Box box;
      BRepBndLib::AddOptimal(face.Current(), box, false, false);
      box.Enlarge(0.1);
      if (!box.IsOut(iPlace)) faces.push_back(TopoDS::Face(face.Current()));
    }
    return CutAtIsoclines(solid, faces, gp_Vec(gp::DY()), iAngle);
  };
  for (const gp_Pnt& joint : {gp_Pnt(156.401, 111.999, -39.993), gp_Pnt(13.108, 198.062, -0.007)}) {
    const IsoclineCut cut = cutNear(joint, 3 * M_PI / 180);
    EXPECT_TRUE(BRepCheck_Analyzer(cut.Shape).IsValid());
    EXPECT_EQ(findEnds(cut, joint, 0.05), std::pair(2, 1)) << joint.X();
  }
  const gp_Pnt border(-295.58, -95, -40);
  EXPECT_EQ(findEnds(cutNear(border, 0), border, 1), std::pair(1, 1));
}

// On the rounded rim of a splined hole the engine loses a face at one of them.
TEST(Isoclines, LeaveSolidsClosed) {
  const gp_Pnt places[] = {{1.5, 5, -3}, {-2.5, 2, -3}, {-5, -3.5, -3}, {1, -3.5, -3}, {5.5, 0, -3}};
  const Handle(TColgp_HArray1OfPnt) points = new TColgp_HArray1OfPnt(1, int(std::size(places)));
  for (int k = 1; k <= points->Length(); ++k) points->SetValue(k, places[k - 1]);
  GeomAPI_Interpolate outline(points, true, 1e-6);
  outline.Perform();
  const TopoDS_Face section = BRepBuilderAPI_MakeFace(BRepBuilderAPI_MakeWire(BRepBuilderAPI_MakeEdge(outline.Curve())).Wire());
  const TopoDS_Shape hollow = Cut(MakeBox({-10, -10, -6}, {10, 10, 0}), BRepPrimAPI_MakePrism(section, gp_Vec(0, 0, 10)).Shape());
  BRepFilletAPI_MakeFillet rounding(hollow);
  TopTools_IndexedMapOfShape edges;
  TopExp::MapShapes(hollow, TopAbs_EDGE, edges);
  for (int k = 1; k <= edges.Extent(); ++k)
    if (const BRepAdaptor_Curve curve(TopoDS::Edge(edges(k)));
        curve.GetType() == GeomAbs_BSplineCurve && std::abs(curve.Value(curve.FirstParameter()).Z()) < 1e-6)
      rounding.Add(1, TopoDS::Edge(edges(k)));
  const TopoDS_Shape solid = TopExp_Explorer(rounding.Shape(), TopAbs_SOLID).Current();
  std::vector<TopoDS_Face> rounds;
  for (TopExp_Explorer face(solid, TopAbs_FACE); face.More(); face.Next())
    if (BRepAdaptor_Surface(TopoDS::Face(face.Current())).GetType() == GeomAbs_BSplineSurface)
      rounds.push_back(TopoDS::Face(face.Current()));
  ASSERT_EQ(rounds.size(), 1U);
  const IsoclineCut cut = CutAtIsoclines(solid, rounds, gp_Vec(gp::DX()), M_PI / 90);
  EXPECT_TRUE(BRepCheck_Analyzer(cut.Shape).IsValid());
}

// One that comes to lie on no face, but within the solid, cuts nothing.
TEST(Isoclines, LeaveNoLooseEdges) {
  const TopoDS_Shape box = MakeBox({0, 0, 0}, {20, 20, 20});
  const TopoDS_Face face = TopoDS::Face(TopExp_Explorer(box, TopAbs_FACE).Current());
  const TopoDS_Edge within = BRepBuilderAPI_MakeEdge(gp_Pnt(5, 10, 10), gp_Pnt(15, 10, 10));
  const IsoclineCut cut = CutAlongLines(box, {{within, face}});
  EXPECT_EQ(cut.Shape.NbChildren(), 1);
  EXPECT_TRUE(cut.Lines.empty());
}

TEST(Isoclines, DivideNothingWhereTheyEndWithinFaces) {
  const TopoDS_Shape box = MakeBox({0, 0, 0}, {20, 20, 20});
  const TopoDS_Edge tail = BRepBuilderAPI_MakeEdge(gp_Pnt(0, 10, 0), gp_Pnt(0, 10, 10));
  const IsoclineCut cut = CutAlongLines(box, {{tail, {}}});
  EXPECT_TRUE(cut.Lines.empty());
  for (TopExp_Explorer edge(cut.Shape, TopAbs_EDGE); edge.More(); edge.Next())
    EXPECT_LE(edge.Current().Orientation(), TopAbs_REVERSED);
}

// Strips hang from them, and the engine takes long for those with many. These lines have sharp turns.
TEST(Isoclines, HaveFewPoles) {
  const TopoDS_Shape ring = BRepPrimAPI_MakeTorus(8, 2).Shape();
  int lines = 0;
  for (const double tilt : {0.5, 0.8, 1.1})
    for (TopExp_Explorer face(ring, TopAbs_FACE); face.More(); face.Next())
      for (const TopoDS_Edge& line :
           FindIsoclines(TopoDS::Face(face.Current()), {std::sin(tilt), 0, std::cos(tilt)}, 2 * Angle)) {
        ++lines;
        EXPECT_LT(BRepAdaptor_Curve(line).NbPoles(), 120) << tilt;
      }
  EXPECT_GT(lines, 0);
}

// A line may run into places where its surface has no slope.
TEST(Isoclines, AreNotFittedForEverWherePlacesAreLost) {
  for (const double lost : {std::numeric_limits<double>::infinity(), std::numeric_limits<double>::quiet_NaN()})
    EXPECT_GT(FitSpline([&](double iParam) { return gp_Pnt(iParam, iParam < 0.7 ? 0 : lost, 0); }, 0, 1).Gap, 1);
}

// Two of them lie close beside each other round a bend to one side and one to the other, where a step may lead from line to line.
TEST(Isoclines, StayApartFromTheirNeighbours) {
  // The slope along x is greatest where x is the cube of y, and hardly passes the angle there.
  constexpr double slope = 1e-3, passed = 3e-6;
  constexpr int count = 41;
  for (const double size : {0.1, 0.3}) {
    TColgp_Array2OfPnt points(1, count, 1, count);
    for (int i = 0; i < count; ++i)
      for (int j = 0; j < count; ++j) {
        const double x = 2. * i / (count - 1) - 1, y = 2. * j / (count - 1) - 1, bend = y * y * y;
        points(i + 1, j + 1) = gp_Pnt(x, y, -slope * (x - x * x * x / 3 + x * x * bend - x * bend * bend)).XYZ() * size;
      }
    const GeomAPI_PointsToBSplineSurface through(points, 5, 8, GeomAbs_C3, 1e-12);
    const TopoDS_Face face = BRepBuilderAPI_MakeFace(through.Surface(), 1e-7);
    const std::vector<TopoDS_Edge> lines = FindIsoclines(face, gp_Vec(gp::DX()), slope * (1 - passed));
    EXPECT_EQ(lines.size(), 2U) << size;
    for (const TopoDS_Edge& line : lines) EXPECT_LT(GCPnts_AbscissaPoint::Length(BRepAdaptor_Curve(line)), 3.3 * size);
  }
}

// They go on across the seams of a tilted ring, so that each piece lies on one side of them.
TEST(Isoclines, DivideTiltedRings) {
  const TopoDS_Shape ring = Divide(MakeTiltedRing());
  std::vector<TopoDS_Face> faces;
  for (TopExp_Explorer face(ring, TopAbs_FACE); face.More(); face.Next()) faces.push_back(TopoDS::Face(face.Current()));
  const IsoclineCut cut = CutAtIsoclines(ring, faces, gp_Vec(Up), Angle);
  EXPECT_TRUE(BRepCheck_Analyzer(cut.Shape).IsValid());
  int pieces = 0;
  for (TopExp_Explorer piece(cut.Shape, TopAbs_FACE); piece.More(); piece.Next(), ++pieces) {
    double least = 1, most = -1;
    AnyPlace(TopoDS::Face(piece.Current()), [&](const gp_Pnt&, const gp_Vec& iNormal) {
      least = std::min(least, iNormal * gp_Vec(Up) - std::sin(Angle));
      most = std::max(most, iNormal * gp_Vec(Up) - std::sin(Angle));
      return false;
    });
    EXPECT_TRUE(least > -1e-6 || most < 1e-6) << least << " to " << most;
  }
  EXPECT_GT(pieces, int(faces.size()));
}

// Its rims arch over the parting.
TEST(MouldDraft, TiltedRingsLean) {
  const TopoDS_Shape ring = Divide(MakeTiltedRing());
  const gp_Dir pull = gp::DY();
  const TopoDS_Face parting = BRepBuilderAPI_MakeFace(gp_Pln(gp::Origin(), pull), -100, 100, -100, 100);
  const MouldDraft drafted = DraftForMould(ring, {pull, Angle, true, parting});
  ASSERT_FALSE(drafted.Shape.IsNull());
  EXPECT_TRUE(IsValid(drafted.Shape));
  EXPECT_GT(VolumeOf(drafted.Shape), VolumeOf(ring) + 0.1);
  for (TopExp_Explorer face(drafted.Shape, TopAbs_FACE); face.More(); face.Next())
    EXPECT_FALSE(AnyPlace(TopoDS::Face(face.Current()), [&](const gp_Pnt& iPoint, const gp_Vec& iNormal) {
      return iPoint.Y() > 1e-3 && iNormal * gp_Vec(pull) < std::sin(Angle) - LeastRise;
    }));
}

// Their rims become too steep for strips, which end there.
TEST(MouldDraft, LyingRingsLean) {
  const TopoDS_Shape ring = Divide(BRepPrimAPI_MakeTorus(gp_Ax2(gp::Origin(), Up, -gp::DY()), 8, 2, M_PI).Shape());
  const gp_Dir pull = gp::DX();
  const TopoDS_Face parting = BRepBuilderAPI_MakeFace(gp_Pln(gp::Origin(), pull), -100, 100, -100, 100);
  const MouldDraft drafted = DraftForMould(ring, {pull, Angle, false, parting});
  ASSERT_FALSE(drafted.Shape.IsNull());
  EXPECT_TRUE(IsValid(drafted.Shape));
  double area = 0;
  for (TopTools_DataMapOfShapeListOfShape::Iterator wall(drafted.Leaning); wall.More(); wall.Next())
    for (const TopoDS_Shape& face : wall.Value()) {
      EXPECT_FALSE(AnyPlace(TopoDS::Face(face), [&](const gp_Pnt&, const gp_Vec& iNormal) {
        return std::abs(iNormal * gp_Vec(pull) - std::sin(Angle)) > LeastRise;
      }));
      area += AreaOf(face);
    }
  EXPECT_GT(area, 5);
}

// The edge whose middle lies there.
static TopoDS_Shape ReshapeEdge(auto&& ioMaker, const TopoDS_Shape& iSolid, double iSize, const gp_Pnt& iMiddle) {
  constexpr double near = 0.4;
  for (TopExp_Explorer each(iSolid, TopAbs_EDGE); each.More() && ioMaker.NbContours() == 0; each.Next()) {
    const BRepAdaptor_Curve edge(TopoDS::Edge(each.Current()));
    if (edge.Value((edge.FirstParameter() + edge.LastParameter()) / 2).Distance(iMiddle) < near)
      ioMaker.Add(iSize, TopoDS::Edge(each.Current()));
  }
  return ioMaker.Shape();
}

// Hubs with a fillet at their foot. Under a plate whose corner sticks out over the bevel at the top the wall passes this, and
// beside a notch with a bevel four faces meet on the fillet.
TEST(MouldDraft, HubsLeanBesideTheirBevels) {
  constexpr double radius = 13.2, height = 9.6, fillet = 1.5, bevel = 0.4, apart = 12.8, notch = 2.5, angle = 3 * M_PI / 180;
  const TopoDS_Shape sharp = Fuse(MakeCylinder({0, 0, -4}, 18, 4), MakeCylinder({0, 0, 0}, radius, height));
  const TopoDS_Shape hub = ReshapeEdge(BRepFilletAPI_MakeFillet(sharp), sharp, fillet, {-radius, 0, 0});
  const TopoDS_Shape open = Cut(hub, MakeCylinder({apart, 0, 0}, notch, height));
  const double in = (apart * apart + radius * radius - notch * notch) / (2 * apart), aside = std::sqrt(radius * radius - in * in);
  const TopoDS_Shape notched = ReshapeEdge(BRepFilletAPI_MakeChamfer(open), open, bevel, {in, aside, (height + fillet) / 2});
  for (const TopoDS_Shape& each : {hub, notched}) {
    SCOPED_TRACE(each.IsSame(hub) ? "whole" : "notched");
    const TopoDS_Shape bevelled = ReshapeEdge(BRepFilletAPI_MakeChamfer(each), each, 0.5, {-radius, 0, height});
    const TopoDS_Shape solid = Fuse(bevelled, MakeBox({-10.1, 6.5, height}, {-2.4, 8.4, height + 5}));
    const MouldDraft drafted = DraftForMould(Divide(solid), {Up, angle, false});
    ASSERT_FALSE(drafted.Shape.IsNull());
    EXPECT_TRUE(IsValid(drafted.Shape));
    double area = 0;
    for (TopTools_DataMapOfShapeListOfShape::Iterator wall(drafted.Leaning); wall.More(); wall.Next())
      for (const TopoDS_Shape& face : wall.Value()) area += AreaOf(face);
    EXPECT_GT(area, 0.8 * 2 * M_PI * radius * height);
  }
}

// Whose rims end on the parting, run through the tips of cones, or border on what looks down.
TEST(MouldDraft, SolidsInAnyPlaceLean) {
  struct Case {
    unsigned Seed;
    gp_Dir Pull;
    bool IsAdding;
  };
  const Case cases[] = {{62001, gp::DY(), false}, {61037, gp::DX(), false}, {62049, Up, false}, {62001, Up, true}};
  for (const auto& [seed, pull, isAdding] : cases) {
    const TopoDS_Shape solid = Divide(TopExp_Explorer(MakeRandomSolid(seed), TopAbs_SOLID).Current());
    Bnd_Box box;
    BRepBndLib::Add(solid, box, false);
    const gp_Pln middle(gp_Pnt((box.CornerMin().XYZ() + box.CornerMax().XYZ()) / 2), pull);
    const TopoDS_Face parting = BRepBuilderAPI_MakeFace(middle, -100, 100, -100, 100);
    const MouldDraft drafted = DraftForMould(solid, {pull, Angle, isAdding, parting});
    ASSERT_FALSE(drafted.Shape.IsNull()) << seed;
    EXPECT_TRUE(IsValid(drafted.Shape)) << seed;
    EXPECT_GT((VolumeOf(drafted.Shape) - VolumeOf(solid)) * (isAdding ? 1 : -1), 1e-3) << seed;
    EXPECT_FALSE(drafted.Leaning.IsEmpty()) << seed;
  }
}

// The engine may look without an end for a line where skins touch. A swept wave touches a plane at its start, along an edge or at
// a corner; it crosses that again or not.
TEST(TouchingFiller, FindsWhereElseSkinsCross) {
  for (const bool isCorner : {false, true})
    for (const bool isCrossing : {false, true}) {
      TColgp_Array1OfPnt poles(1, 4);
      poles(2) = {4, 0, 0};
      poles(3) = {7, 0, 3};
      poles(4) = {10, 0, isCrossing ? -6. : 4.};
      const TopoDS_Vertex start = BRepBuilderAPI_MakeVertex(poles(1)), end = BRepBuilderAPI_MakeVertex(poles(4)),
                          side = BRepBuilderAPI_MakeVertex(gp_Pnt(12, 0, 0)), first = BRepBuilderAPI_MakeVertex(gp_Pnt(12, 1, 0)),
                          second = BRepBuilderAPI_MakeVertex(gp_Pnt(12, 7, 0));
      const TopoDS_Wire profile = BRepBuilderAPI_MakeWire(BRepBuilderAPI_MakeEdge(new Geom_BezierCurve(poles), start, end),
                                                          BRepBuilderAPI_MakeEdge(start, side));
      TopExp_Explorer face(BRepPrimAPI_MakePrism(profile, gp_Vec(0, 8, 0)), TopAbs_FACE);
      TouchingFiller filler;
      filler.AddArgument(face.Current());
      face.Next();
      filler.AddArgument(isCorner ? BRepBuilderAPI_MakeFace(BRepBuilderAPI_MakePolygon(start, first, second, true).Wire()).Face()
                                  : TopoDS::Face(face.Current()));
      filler.Perform();
      ASSERT_FALSE(filler.HasErrors());
      int lines = 0;
      for (const BOPDS_InterfFF& pair : filler.PDS()->InterfFF()) lines += pair.Curves().Length();
      EXPECT_EQ(lines > 0, isCrossing) << isCorner;
    }
}

// One that ends in a wide vertex, as intersections may, would draw the corners of two pockets together.
TEST(Isoclines, LeaveCornersApart) {
  constexpr double gap = 0.2;
  const TopoDS_Shape part =
      Cut(Cut(MakeBox({-10, -10, 0}, {10, 10, 10}), MakeBox({-2, -2, 8}, {0, 0, 11})), MakeBox({gap, gap, 8}, {2, 2, 11}));
  const TopoDS_Vertex rough = BRepBuilderAPI_MakeVertex(gp_Pnt(gap / 2, gap / 2, 10));
  BRep_Builder().UpdateVertex(rough, gap);
  const TopoDS_Edge line = BRepBuilderAPI_MakeEdge(BRepBuilderAPI_MakeVertex(gp_Pnt(10, -10, 10)).Vertex(), rough);
  const IsoclineCut cut = CutAlongLines(part, {{line, {}}});
  EXPECT_TRUE(IsValid(cut.Shape));
  for (TopExp_Explorer vertex(cut.Shape, TopAbs_VERTEX); vertex.More(); vertex.Next())
    EXPECT_LT(BRep_Tool::Tolerance(TopoDS::Vertex(vertex.Current())), gap / 10);
}

// The bevel goes on round the upper corners as a cone.
TEST(MouldDraft, BevelsLeanBesideConesRoundCorners) {
  constexpr double height = 40, radius = 5, bevel = 1;
  const TopoDS_Shape block = MakeBox({-15, 0, 0}, {15, 10, height});
  const auto visitLines = [](const TopoDS_Shape& iShape, const auto& iVisit) {
    for (TopExp_Explorer each(iShape, TopAbs_EDGE); each.More(); each.Next())
      if (const BRepAdaptor_Curve edge(TopoDS::Edge(each.Current())); edge.GetType() == GeomAbs_Line)
        iVisit(TopoDS::Edge(each.Current()), edge.Value((edge.FirstParameter() + edge.LastParameter()) / 2));
  };
  BRepFilletAPI_MakeFillet rounding(block);
  visitLines(block, [&](const TopoDS_Edge& iEdge, const gp_Pnt& iMiddle) {
    if (iMiddle.Z() > height - 1 && std::abs(iMiddle.X()) > 14) rounding.Add(radius, iEdge);
  });
  const TopoDS_Shape rounded = rounding.Shape();
  BRepFilletAPI_MakeChamfer bevelling(rounded);
  visitLines(rounded, [&](const TopoDS_Edge& iEdge, const gp_Pnt& iMiddle) {
    if (iMiddle.Y() < 1e-6 && iMiddle.Z() > 1 && bevelling.Contour(iEdge) == 0) bevelling.Add(bevel, iEdge);
  });
  const TopoDS_Shape solid = bevelling.Shape();
  const TopoDS_Face parting = BRepBuilderAPI_MakeFace(gp_Pln(gp::Origin(), Up), -100, 100, -100, 100);
  const MouldDraftRequest request{Up, Angle, true, parting};
  const MouldDraft drafted = DraftForMould(solid, request);
  ASSERT_FALSE(drafted.Shape.IsNull());
  EXPECT_TRUE(IsValid(drafted.Shape));
  EXPECT_TRUE(IsDraftOf(drafted.Shape, solid, request));
  for (const TopoDS_Face& wall : FindWalls(drafted.Shape, [](const gp_Pnt& iPoint) { return iPoint.Z() < height - radius; }))
    EXPECT_NEAR(FindPointInside(wall)->Outwards.Z(), std::sin(Angle), 1e-6);
  TopTools_IndexedMapOfShape before, after;
  TopExp::MapShapes(solid, TopAbs_FACE, before);
  TopExp::MapShapes(drafted.Shape, TopAbs_FACE, after);
  EXPECT_EQ(after.Extent(), before.Extent());  // no wedges beside them
}

// Another one from below opens a part of its ground, in one case more than half of that below one side.
TEST(MouldDraft, BoresLeanOverPartOfTheirGround) {
  constexpr double radius = 3, foot = 6, height = 14;
  for (const double aside : {1., 4.}) {
    SCOPED_TRACE(aside);
    const TopoDS_Shape block = Cut(MakeBox({-10, -10, 0}, {10, 10, foot + height}), MakeCylinder({0, aside, -1}, radius, 9)),
                       solid = Divide(Cut(block, MakeCylinder({0, 0, foot}, radius, height))),
                       narrower =
                           BRepPrimAPI_MakeCone(gp_Ax2(gp_Pnt(0, 0, foot), Up), radius - height * Lean, radius, height).Shape();
    const MouldDraft drafted = DraftForMould(solid, {Up, Angle, true});
    ASSERT_FALSE(drafted.Shape.IsNull());
    EXPECT_TRUE(IsValid(drafted.Shape));
    EXPECT_NEAR(VolumeOf(drafted.Shape), VolumeOf(Cut(block, narrower)), 1e-3);
  }
}
