#include <BRepBuilderAPI_MakeFace.hxx>
#include <BRepBuilderAPI_MakePolygon.hxx>
#include <BRepBuilderAPI_MakeSolid.hxx>
#include <BRepBuilderAPI_Sewing.hxx>
#include <BRepLib.hxx>
#include <BRepPrimAPI_MakeCylinder.hxx>
#include <BRepPrimAPI_MakePrism.hxx>
#include <Geom_BezierSurface.hxx>
#include <ShapeFix_Face.hxx>
#include <TopExp.hxx>
#include <TopExp_Explorer.hxx>
#include <map>
#include <typeindex>

#include "../AutoBase/RecognitionFixture.h"
#include "AutoBase/ZorAutoBaseHardZoneConstructor.h"
#include "AutoBase/ZorAutoBaseZone.h"
#include "AutoFillet/ZorAutoBaseDegeneratedHardZoneConstructor.h"
#include "AutoFillet/ZorAutoConstantFilletTool.h"
#include "AutoFillet/ZorAutoFilletBody.h"
#include "AutoFillet/ZorAutoFilletPointedHardZoneConstructor.h"
#include "AutoFillet/ZorAutoFilletTritangentFilletLinearZoneConstructor.h"
#include "ZorTopAutoFillet.h"
#include "persistent/ZorPersistentCellsJournal.h"
#include "round/SolidRounder.h"
#include "search/ZorBodySearch.h"
#include "support/OpenSkin.h"
#include "support/SharpEdges.h"
#include "support/Solids.h"

namespace {

class NarrowPlaces : public Recognition {
 protected:
  struct ZonesAlone : ZorAutoFilletBody {  // without balls for what these leave
    using ZorAutoFilletBody::ZorAutoFilletBody;
    bool CanTreatRest() const override { return false; }
  };
  // Recognises the zones of a shape, as the operator does.
  struct Run {
    Run(NarrowPlaces& ioTest, const TopoDS_Shape& iShape, double iRadius) : Tool(&ioTest.Oracle), Body(&ioTest.Oracle) {
      Tool.SetRadii(iRadius, iRadius, 1e-4);
      Tool.SetRadiusData({});
      const bool fits = true;
      Tool.FitTrimRibbon(&fits);
      Body.SetTool(&Tool);
      ZorListPtrZorAutoBaseAtomicOperation shells;
      ZorBody* const body = ZorCreateBodyFromShape(ioTest.Factory.get(), iShape);
      Body.Init(ioTest.Cells.CreatePersistentBodyHelper(body, true, true, false, false), shells);
      Body.AddAtomicOperations(shells);
      Body.CreatePolyLines();
      Body.GenerateBuildableObjects();
    }
    ZorAutoConstantFilletTool Tool;
    ZonesAlone Body;
  };
  // How many zones of each class the solid gets.
  std::map<std::string, int> FindZones(const TopoDS_Shape& iSolid, double iRadius) {
    Run run(*this, iSolid, iRadius);
    std::map<std::string, int> zones;
    for (const ZorAutoBaseZone* const zone : run.Body.GetZones()) zones[zone->GetClassNameW()]++;
    return zones;
  }
  TopoDS_Shape Round(const TopoDS_Shape& iSolid, double iRadius) {
    ZorTopData data(Configuration);
    const std::unique_ptr<ZorTopAutoFillet> fillet(
        ZorCreateTopAutoFillet(Factory.get(), &data, ZorCreateBodyFromShape(Factory.get(), iSolid), iRadius, iRadius));
    try {
      fillet->Run();
    } catch (ZorXHContext& caught) {
      ADD_FAILURE() << caught.Get()->GetMsgId();
    }
    return fillet->GetResult() ? ZorGetShapeOfBody(fillet->GetResult()) : TopoDS_Shape();
  }
};

// Between y = 0 and 100, above the height 30.
TopoDS_Shape MakeWedge(double iFirstWidth = 6, double iLastWidth = 20) {
  const double first = iFirstWidth / 2, last = iLastWidth / 2;
  BRepBuilderAPI_MakePolygon floor({50 - first, 0, 30}, {50 + first, 0, 30}, {50 + last, 100, 30}, {50 - last, 100, 30}, true);
  return BRepPrimAPI_MakePrism(BRepBuilderAPI_MakeFace(floor.Wire()), gp_Vec(0, 0, 40)).Shape();
}

// The skin of a solid that stands on the height 0, without what it stands on.
TopoDS_Shape RemoveBase(const TopoDS_Shape& iSolid) {
  return OpenSkin(iSolid, [](const TopoDS_Face& iFace) { return FindPointInside(iFace)->Point.Z() <= 1e-6; });
}

// A block under two plates that share the line y = 0 of their tops: the second one is twisted round it, from 15 below the first
// one to 15 above. In the middle both are flush, and the edge turns from a convex to a concave one.
TopoDS_Shape MakeTwistedPlates() {
  const gp_Pnt a(-50, -50, 0), b(50, -50, 0), c(50, 0, 0), middle(0, 0, 0), d(-50, 0, 0), e(50, 50, 15), f(-50, 50, -15);
  const gp_Pnt below[] = {{-50, -50, -40}, {50, -50, -40}, {50, 50, -40}, {-50, 50, -40}};
  const auto makeWire = [](std::initializer_list<gp_Pnt> iPoints) {
    BRepBuilderAPI_MakePolygon wire;
    for (const gp_Pnt& point : iPoints) wire.Add(point);
    wire.Close();
    return wire.Wire();
  };
  TColgp_Array2OfPnt poles(1, 2, 1, 2);
  poles(1, 1) = d;
  poles(2, 1) = c;
  poles(1, 2) = f;
  poles(2, 2) = e;
  ShapeFix_Face twisted(BRepBuilderAPI_MakeFace(new Geom_BezierSurface(poles), makeWire({d, middle, c, e, f}), false));
  twisted.Perform();
  BRepBuilderAPI_Sewing sewing(1e-5);
  sewing.Add(twisted.Face());
  for (const TopoDS_Wire& wire : {makeWire({a, b, c, middle, d}), makeWire({a, b, below[1], below[0]}),
                                  makeWire({b, c, e, below[2], below[1]}), makeWire({e, f, below[3], below[2]}),
                                  makeWire({f, d, a, below[0], below[3]}), makeWire({below[0], below[1], below[2], below[3]})})
    sewing.Add(BRepBuilderAPI_MakeFace(wire).Face());
  sewing.Perform();
  TopoDS_Solid solid = BRepBuilderAPI_MakeSolid(TopoDS::Shell(sewing.SewedShape()));
  BRepLib::OrientClosedSolid(solid);
  return solid;
}

// One strip that isn't wanted costs its own edge: of the twelve of a cube the others are rounded, each longer than 18.
TEST_F(NarrowPlaces, CostNoMoreThanTheStripThatSpoilsTheSkin) {
  Run run(*this, MakeBox({0, 0, 0}, {20, 20, 20}), 1);
  const ZorMathPoint place(10, 0, 20);
  run.Tool.SetResultCheck([&](const ZorBody& iBody) {
    std::vector<ZorSkinFault> faults;
    if (ZorFindNearestOnBody(&iBody, place).Distance > 0.01) faults.push_back({"spoilt", {place}, 0.4, place});
    return faults;
  });
  ZorPersistentCellsJournal journal(&Cells, Configuration, &Context);
  run.Body.TreatRest(&journal);
  ASSERT_TRUE(run.Body.GetResultBody());
  const ZorBody* const rounded = run.Body.GetResultBody()->GetBody(&Context);
  EXPECT_LT(ZorFindNearestOnBody(rounded, place).Distance, 0.01);
  EXPECT_LT(VolumeOf(ZorGetShapeOfBody(rounded)), 20 * 20 * 20 - 11 * 18 * (1 - M_PI / 4));
}

// An L of two halves, thinner than the ball. Round its rim the halves' upper faces become one: edges in the middle of that are
// still to be rounded.
TEST_F(NarrowPlaces, DoNotHideEdgesBesideFacesThatTheyJoin) {
  const TopoDS_Shape plate = Fuse(MakeBox({0, 0, 0}, {60, 20, 2}), MakeBox({0, 20, 0}, {20, 60, 2}));
  Run run(*this, Fuse(plate, MakeCylinder({40, 10, 0}, 4, 12)), 2);
  ZorPersistentCellsJournal journal(&Cells, Configuration, &Context);
  run.Body.TreatRest(&journal);
  ASSERT_TRUE(run.Body.GetResultBody());
  EXPECT_EQ(CountSharpEdges(ZorGetShapeOfBody(run.Body.GetResultBody()->GetBody(&Context)), 2e-3), 0);
}

// Where the fillets of both sides would run into each other or into something else.
TEST_F(NarrowPlaces, HaveZonesOfTheirOwn) {
  const TopoDS_Shape block = MakeBox({0, 0, 0}, {100, 100, 50});
  const struct {
    const char* Name;
    TopoDS_Shape Solid;
    const char* Zone;
  } cases[] = {{"flat strip", Cut(block, MakeBox({40, 0, 20}, {50.5, 100, 50})), "ZorAutoFilletBitangentLinearZone"},
               {"low step", Cut(block, MakeBox({50, 0, 48}, {100, 100, 50})), "ZorAutoFilletStepLinearZone"},
               {"thin wall", Fuse(block, MakeBox({40, 20, 50}, {46, 80, 80})), "ZorAutoFilletWallLinearZone"},
               {"thin wall in the front", Fuse(block, MakeBox({40, 0, 50}, {46, 100, 80})), "ZorAutoFilletWallLinearZone"},
               {"thin ring", Fuse(block, Cut(MakeCylinder({50, 50, 50}, 30, 30), MakeCylinder({50, 50, 50}, 24, 30))),
                "ZorAutoFilletWallLinearZone"},
               {"narrow pocket", Cut(block, MakeBox({40, 20, 20}, {48, 80, 50})), "ZorAutoFilletWallLinearZone"},
               {"slot that widens", Cut(block, MakeWedge()), "ZorAutoFilletWallLinearZone"},
               {"rim", Fuse(block, MakeCylinder({50, 50, 50}, 20, 30)), "ZorAutoFilletBitangentLinearZone"}};
  for (const auto& [name, solid, zone] : cases) {
    EXPECT_GT(FindZones(solid, 5)[zone], 0) << name;
    const TopoDS_Shape rounded = Round(solid, 5);
    ASSERT_FALSE(rounded.IsNull()) << name;
    EXPECT_TRUE(IsValid(rounded)) << name;
    EXPECT_LT(VolumeOf(rounded), VolumeOf(solid)) << name;
    EXPECT_EQ(CountSharpEdges(rounded, 1e-3), 0) << name;
  }
}

// One full round over top and ends, then one fillet round the foot. The ball there rolls on the wall, exactly to its end, or on
// the full round.
TEST_F(NarrowPlaces, LowRibsHaveFullRounds) {
  const TopoDS_Shape block = MakeBox({0, 0, 0}, {60, 40, 20});
  const struct { double Width, Height; } ribs[] = {{2, 5}, {4, 5}, {5.5, 4}, {5.9, 7}};
  for (const auto& [width, height] : ribs) {
    const TopoDS_Shape solid = Fuse(block, MakeBox({18, 20 - width / 2, 20}, {42, 20 + width / 2, 20 + height}));
    const TopoDS_Shape rounded = Round(solid, 3);
    ASSERT_FALSE(rounded.IsNull()) << width;
    EXPECT_TRUE(IsValid(rounded)) << width;
    EXPECT_EQ(CountSharpEdges(rounded, 1e-3), 0) << width;
  }
}

// The full rounds of a square pin leave nothing of its walls, and its foot gets its fillet all the same.
TEST_F(NarrowPlaces, SquarePinsHaveARoundFoot) {
  const TopoDS_Shape block = MakeBox({0, 0, 0}, {60, 40, 20});
  for (const double width : {2.0, 4.0, 5.5}) {
    const TopoDS_Shape rounded = Round(Fuse(block, MakeBox({20, 15, 20}, {20 + width, 15 + width, 35})), 3);
    ASSERT_FALSE(rounded.IsNull()) << width;
    EXPECT_TRUE(IsValid(rounded)) << width;
    EXPECT_EQ(CountSharpEdges(rounded, 1e-3), 2) << width;  // at its top, where the ball is too large
  }
}

// The ball finds no way through corners that are a little tighter than itself: they are widened before any rim is rounded.
TEST_F(NarrowPlaces, TightCornersAreWidened) {
  const TopoDS_Shape block = MakeBox({0, 0, 0}, {60, 40, 20});
  for (const TopoDS_Shape& solid :
       {Cut(block, MakeBox({18, 12, 8}, {42, 28, 20})), Fuse(block, MakeBox({18, 12, 20}, {42, 28, 32}))}) {
    std::vector<EdgeToRound> corners;
    for (TopExp_Explorer edge(solid, TopAbs_EDGE); edge.More(); edge.Next()) {
      const gp_Pnt first = BRep_Tool::Pnt(TopExp::FirstVertex(TopoDS::Edge(edge.Current()))),
                   last = BRep_Tool::Pnt(TopExp::LastVertex(TopoDS::Edge(edge.Current())));
      if (std::abs(last.Z() - first.Z()) > 1 && first.X() > 1 && first.X() < 59)
        corners.push_back({TopoDS::Edge(edge.Current()), 2.9});
    }
    const TopoDS_Shape rounded = Round(RoundEdges(solid, corners).Shape, 3);
    ASSERT_FALSE(rounded.IsNull());
    EXPECT_TRUE(IsValid(rounded));
    EXPECT_EQ(CountSharpEdges(rounded, 1e-3), 0);
  }
}

// Both fillets run out into one point, with nothing between them.
TEST_F(NarrowPlaces, EndWhereAnEdgeTurnsOver) {
  const TopoDS_Shape plates = MakeTwistedPlates();
  ASSERT_TRUE(IsValid(plates));
  for (const double radius : {0.5, 2.5, 3.0, 5.0, 9.0}) {
    Run run(*this, plates, radius);
    const auto isPointed = [](ZorAutoBaseZone* iZone) {
      return dynamic_cast<ZorAutoFilletPointedHardZoneConstructor*>(iZone->GetConstructor()) != nullptr;
    };
    EXPECT_EQ(std::ranges::count_if(run.Body.GetZones(), isPointed), 1) << radius;
    const TopoDS_Shape rounded = Round(plates, radius);
    ASSERT_FALSE(rounded.IsNull()) << radius;
    EXPECT_TRUE(IsValid(rounded)) << radius;
    EXPECT_LT(VolumeOf(rounded), VolumeOf(plates)) << radius;
    EXPECT_EQ(CountSharpEdges(rounded, 1e-3), 0) << radius;
    double nearest = 1e300;
    for (TopExp_Explorer vertex(rounded, TopAbs_VERTEX); vertex.More(); vertex.Next())
      nearest = std::min(nearest, BRep_Tool::Pnt(TopoDS::Vertex(vertex.Current())).Distance(gp_Pnt(0, 0, 0)));
    EXPECT_LT(nearest, 1e-6) << radius;
  }
}

// Near that point the edge isn't sharp yet. Fillets end where it is.
TEST_F(NarrowPlaces, EndWhereTheEdgeIsSharp) {
  for (const double radius : {2.5, 3.0, 5.0}) {
    Run run(*this, MakeTwistedPlates(), radius);
    ZorPersistentCellsJournal journal(&Cells, Configuration, &Context);
    run.Body.BuildAndSew(&journal);
    for (const ZorAutoBaseZone* const zone : run.Body.GetZones()) EXPECT_TRUE(zone->IsSewn()) << radius << zone->GetClassNameW();
    ASSERT_TRUE(run.Body.GetResultBody()) << radius;
    EXPECT_EQ(CountSharpEdges(ZorGetShapeOfBody(run.Body.GetResultBody()->GetBody(&Context)), 1e-3), 0) << radius;
  }
}

// Where a slot becomes as wide as the ball, the fillet over its floor goes on as two. Only where these run nearly side by side do
// all three end on one section, and need no face between them.
TEST_F(NarrowPlaces, EndWhereTheBallTouchesTheFloor) {
  const TopoDS_Shape block = MakeBox({0, 0, 0}, {100, 100, 50});
  const struct {
    double FirstWidth, LastWidth;
    bool IsFirstVersion;
    std::type_index OfFloor, OfCorner;
  } cases[] = {
      {6, 20, true, typeid(ZorAutoFilletTritangentFilletLinearZoneConstructor), typeid(ZorAutoBaseFillZoneConstructor)},
      {6, 20, false, typeid(ZorAutoFilletTritangentFilletLinearZoneConstructor3), typeid(ZorAutoBaseFillZoneConstructor)},
      {9.6, 10.6, false, typeid(ZorAutoFilletTritangentFilletLinearZoneConstructor3),
       typeid(ZorAutoBaseDegeneratedHardZoneConstructor)},
  };
  for (const auto& [first, last, isFirstVersion, ofFloor, ofCorner] : cases) {
    if (!isFirstVersion) Oracle.ActivateOracleSwitch(1);
    Run run(*this, RemoveBase(Cut(block, MakeWedge(first, last))), 5);
    ZorPersistentCellsJournal journal(&Cells, Configuration, &Context);
    run.Body.BuildAndSew(&journal);
    std::map<std::type_index, int> sewn;
    for (const ZorAutoBaseZone* const zone : run.Body.GetZones()) {
      EXPECT_TRUE(zone->IsSewn()) << zone->GetClassNameW() << " " << last;
      if (zone->IsSewn()) ++sewn[typeid(*zone->GetConstructor())];
      ZorListPtrZorPersistentFace pieces;  // that may meet at an angle
      zone->GetFacesToHeal(pieces);
      EXPECT_EQ(pieces.Size() > 0,
                dynamic_cast<ZorAutoFilletTritangentFilletLinearZoneConstructor3*>(zone->GetConstructor()) != nullptr);
    }
    EXPECT_EQ(sewn[ofFloor], 1) << last;
    EXPECT_GT(sewn[ofCorner], 0) << last;
    ASSERT_TRUE(run.Body.GetResultBody()) << last;
    const TopoDS_Shape rounded = ZorGetShapeOfBody(run.Body.GetResultBody()->GetBody(&Context));
    EXPECT_TRUE(IsValid(rounded)) << last;
    EXPECT_EQ(CountSharpEdges(rounded, 1e-3), 0) << last;
  }
}

// The floor of a groove of 8 goes for a half cylinder. At both ends the section is drawn in by r - sqrt(r^2 - (r - d)^2) at the
// depth d.
TEST_F(NarrowPlaces, AGrooveHasOneRoundFloor) {
  const double r = 5, length = 100, depth = 30, width = 8, rest = 1 - M_PI / 4;
  const TopoDS_Shape rounded = Round(Cut(MakeBox({0, 0, 0}, {100, length, 50}), MakeBox({40, 0, 20}, {48, length, 50})), r);
  ASSERT_FALSE(rounded.IsNull());
  const double area = 100 * 50 - depth * width + width * width / 2 * rest - 6 * rest * r * r;
  const double outline = 300 + 2 * depth - 6 * (2 - M_PI / 2) * r - (2 - M_PI / 2) * width;
  EXPECT_NEAR(VolumeOf(rounded), area * length - 2 * outline * rest * r * r + 2 * M_PI * r * r * r * (5.0 / 3 - M_PI / 2), 1);
}

// Strips along the foot of a thin wall pass a hole in it. The full round of its rim would hold them up if it came first.
TEST_F(NarrowPlaces, WaitForStripsThatPassThem) {
  const double wall = 0.2, floor = 5, hole = 1.6, radius = 2;
  const TopoDS_Shape box = Cut(MakeBox({-wall, -wall, 0}, {20 + wall, 10 + wall, 12}), MakeBox({0, 0, floor}, {20, 10, 20}));
  const TopoDS_Shape bore = BRepPrimAPI_MakeCylinder(gp_Ax2({10, -1, floor + 0.2 + hole}, {0, 1, 0}), hole, 2).Shape();
  const TopoDS_Shape rounded = Round(Cut(box, bore), radius);
  ASSERT_FALSE(rounded.IsNull());
  EXPECT_TRUE(IsValid(rounded));
  const ZorBody* const body = ZorCreateBodyFromShape(Factory.get(), rounded);
  for (const double x : {4, 7, 10, 13, 16}) EXPECT_GT(ZorFindNearestOnBody(body, {x, 0, floor}).Distance, wall / 2) << x;
}

}  // namespace
