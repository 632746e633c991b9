// Leans the walls of a solid, so that it leaves a mould upwards, and writes the result into a STEP file.
//
//   example-lean_walls [PART.stp [DEGREES [RESULT.stp]]]
//
// Without a part it takes a block with a pin; without an angle, 2 degrees.
#include <BRepAlgoAPI_Fuse.hxx>
#include <BRepBuilderAPI_MakeFace.hxx>
#include <BRepPrimAPI_MakeBox.hxx>
#include <BRepPrimAPI_MakeCylinder.hxx>
#include <gp_Pln.hxx>
#include <memory>

#include "ZorSession.h"
#include "ZorTopAutoDraft.h"
#include "topology/ZorDynMassProperties3D.h"

static TopoDS_Shape MakeBlock() {
  const TopoDS_Shape pin = BRepPrimAPI_MakeCylinder(gp_Ax2(gp_Pnt(50, 30, 20), gp::DZ()), 10, 25).Shape();
  return BRepAlgoAPI_Fuse(BRepPrimAPI_MakeBox(100., 60., 20.).Shape(), pin).Shape();
}

// The walls lean from a skin that parts the mould; here a plane under the part, larger than that.
static ZorBody* MakeParting(ZorGeoFactory* ioFactory, const ZorBody* iPart) {
  const ZorMathBox& box = iPart->GetBoundingBox();
  const ZorMathPoint low = box.GetLow();
  const double size = 2 * low.DistanceTo(box.GetHigh());
  return ZorCreateBodyFromShape(
      ioFactory, BRepBuilderAPI_MakeFace(gp_Pln(gp_Pnt(low.X, low.Y, low.Z), gp::DZ()), -size, size, -size, size).Face());
}

int main(int iCount, char** iArguments) {
  return ZorRunSession([&](ZorSession& session) {
    ZorBody* const part = iCount > 1 ? session.Read(iArguments[1]) : ZorCreateBodyFromShape(session.Factory(), MakeBlock());
    const double degrees = iCount > 2 ? std::atof(iArguments[2]) : 2;
    const std::unique_ptr<ZorTopAutoDraft> draft(
        ZorCreateTopAutoDraft(session.Factory(), session.Data(), part, degrees, ZorMathDirection(0, 0, 1), ZorTopAutoDraft::Add));
    draft->SetPartingBody(MakeParting(session.Factory(), part));
    session.Run(*draft);
    std::printf("Walls that lean by %g degrees add %.0f mm3 to %.0f.\n", degrees,
                ZorDynMassProperties3D(draft->GetResult()).GetVolume() - ZorDynMassProperties3D(part).GetVolume(),
                ZorDynMassProperties3D(part).GetVolume());
    session.Write(draft->GetResult(), iCount > 3 ? iArguments[3] : "lean_walls.stp");
  });
}
