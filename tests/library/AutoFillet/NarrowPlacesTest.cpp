#include <map>

#include "../AutoBase/RecognitionFixture.h"
#include "AutoBase/ZorAutoBaseZone.h"
#include "AutoFillet/ZorAutoConstantFilletTool.h"
#include "AutoFillet/ZorAutoFilletBody.h"
#include "ZorTopAutoFillet.h"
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

// Where the fillets of both sides would run into each other or into something else.
TEST_F(NarrowPlaces, HaveZonesOfTheirOwnAndStayValid) {
  const TopoDS_Shape block = MakeBox({0, 0, 0}, {100, 100, 50});
  const struct {
    const char* Name;
    TopoDS_Shape Solid;
    const char* Zone;
  } cases[] = {{"flat strip", Cut(block, MakeBox({40, 0, 20}, {50.5, 100, 50})), "ZorAutoFilletBitangentLinearZone"},
               {"low step", Cut(block, MakeBox({50, 0, 48}, {100, 100, 50})), "ZorAutoFilletStepLinearZone"},
               {"thin wall", Fuse(block, MakeBox({40, 0, 50}, {46, 100, 80})), "ZorAutoFilletWallLinearZone"},
               {"narrow pocket", Cut(block, MakeBox({40, 20, 20}, {48, 80, 50})), "ZorAutoFilletWallLinearZone"},
               {"rim", Fuse(block, MakeCylinder({50, 50, 50}, 20, 30)), "ZorAutoFilletBitangentLinearZone"}};
  for (const auto& [name, solid, zone] : cases) {
    EXPECT_GT(FindZones(solid, 5)[zone], 0) << name;
    const TopoDS_Shape rounded = Round(solid, 5);
    ASSERT_FALSE(rounded.IsNull()) << name;
    EXPECT_TRUE(IsValid(rounded)) << name;
    EXPECT_LT(VolumeOf(rounded), VolumeOf(solid)) << name;
  }
}

}  // namespace
