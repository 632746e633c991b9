#include <BRepBuilderAPI_MakeFace.hxx>
#include <BRepBuilderAPI_MakePolygon.hxx>
#include <BRepPrimAPI_MakePrism.hxx>
#include <map>

#include "../AutoBase/RecognitionFixture.h"
#include "AutoBase/ZorAutoBaseZone.h"
#include "AutoFillet/ZorAutoConstantFilletTool.h"
#include "AutoFillet/ZorAutoFilletBody.h"
#include "ZorTopAutoFillet.h"
#include "fillet/FaceNet.h"
#include "support/Solids.h"

namespace {

class NarrowPlaces : public Recognition {
 protected:
  // How many zones of each class the solid gets.
  std::map<std::string, int> FindZones(const TopoDS_Shape& iSolid, double iRadius) {
    ZorAutoConstantFilletTool tool(&Oracle);
    ZorAutoFilletBody run(&Oracle);
    tool.SetRadii(iRadius, iRadius, 1e-4);
    tool.SetRadiusData({});
    const bool fits = true;  // as the operator asks for
    tool.FitTrimRibbon(&fits);
    run.SetTool(&tool);
    ZorListPtrZorAutoBaseAtomicOperation shells;
    run.Init(Cells.CreatePersistentBodyHelper(ZorCreateBodyFromShape(Factory.get(), iSolid), true, true, false, false), shells);
    run.AddAtomicOperations(shells);
    run.CreatePolyLines();
    run.GenerateBuildableObjects();
    std::map<std::string, int> zones;
    for (const ZorAutoBaseZone* const zone : run.GetZones()) zones[zone->GetClassNameW()]++;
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

// Between y = 0 and 100 from 6 to 20 wide, above the height 30.
TopoDS_Shape MakeWedge() {
  BRepBuilderAPI_MakePolygon floor({47, 0, 30}, {53, 0, 30}, {60, 100, 30}, {40, 100, 30}, true);
  return BRepPrimAPI_MakePrism(BRepBuilderAPI_MakeFace(floor.Wire()), gp_Vec(0, 0, 40)).Shape();
}

int CountSharpEdges(const TopoDS_Shape& iSolid) {
  const FaceNet net(iSolid, 1e-3);
  int sharp = 0;
  for (int edge = 0; edge < net.GetEdgeCount(); ++edge)
    if (net.BordersOf(edge).size() == 2) sharp += !net.IsSmooth(net.BordersOf(edge)[0]);
  return sharp;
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
    EXPECT_EQ(CountSharpEdges(rounded), 0) << name;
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

}  // namespace
