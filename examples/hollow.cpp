// Hollows a solid to walls of one thickness, open at its largest flat face, and writes the result into a STEP file.
//
//   example-hollow [PART.stp [WALL [RESULT.stp]]]
//
// Without a part it takes a block with a boss; without a wall, a fiftieth of the part's diagonal.
#include <BRepAlgoAPI_Fuse.hxx>
#include <BRepPrimAPI_MakeBox.hxx>
#include <BRepPrimAPI_MakeCylinder.hxx>
#include <memory>

#include "ZorSession.h"
#include "ZorShellOperatorPlus.h"
#include "topology/ZorDynMassProperties3D.h"

static TopoDS_Shape MakeBlock() {
  const TopoDS_Shape boss = BRepPrimAPI_MakeCylinder(gp_Ax2(gp_Pnt(50, 30, 20), gp::DZ()), 15, 20).Shape();
  return BRepAlgoAPI_Fuse(BRepPrimAPI_MakeBox(100., 60., 30.).Shape(), boss).Shape();
}

int main(int iCount, char** iArguments) {
  return ZorRunSession([&](ZorSession& session) {
    ZorBody* const part = iCount > 1 ? session.Read(iArguments[1]) : ZorCreateBodyFromShape(session.Factory(), MakeBlock());
    const ZorMathBox& box = part->GetBoundingBox();
    const double wall = iCount > 2 ? std::atof(iArguments[2]) : 0.02 * box.GetLow().DistanceTo(box.GetHigh());

    // What stays lies between two offsets of the faces, counted outwards.
    const std::unique_ptr<ZorShellOperatorPlus> hollow(ZorCreateDynShellPlus(session.Data(), part, -wall, 0));
    hollow->SetOpeningFacesPropagation(0);  // faces that continue the opening smoothly keep their walls
    if (ZorFace* const opening = ZorFindLargestFace(part, true)) hollow->AppendOpening(ZorListPtrZorFace(opening));
    session.Run(*hollow);
    std::printf("Walls of %.2f mm: %.0f of %.0f mm3 stay.\n", wall, ZorDynMassProperties3D(hollow->GetResult()).GetVolume(),
                ZorDynMassProperties3D(part).GetVolume());
    session.Write(hollow->GetResult(), iCount > 3 ? iArguments[3] : "hollow.stp");
  });
}
