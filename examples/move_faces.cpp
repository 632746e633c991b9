// Moves all faces of a solid outwards, the largest flat one by a way of its own, and writes the result into a STEP file.
//
//   example-move_faces [PART.stp [WAY [WAY_OF_LARGEST [RESULT.stp]]]]
//
// Negative ways lead inwards. Without a part it takes a plate with a boss, whose faces move by 1 mm and its underside by 3.
#include <BRepAlgoAPI_Fuse.hxx>
#include <BRepPrimAPI_MakeBox.hxx>
#include <BRepPrimAPI_MakeCylinder.hxx>
#include <memory>

#include "ZorSession.h"
#include "ZorThickPlus.h"
#include "topology/ZorDynMassProperties3D.h"

static TopoDS_Shape MakePlate() {
  const TopoDS_Shape boss = BRepPrimAPI_MakeCylinder(gp_Ax2(gp_Pnt(50, 30, 5), gp::DZ()), 15, 20).Shape();
  return BRepAlgoAPI_Fuse(BRepPrimAPI_MakeBox(100., 60., 10.).Shape(), boss).Shape();
}

int main(int iCount, char** iArguments) {
  return ZorRunSession([&](ZorSession& session) {
    ZorBody* const part = iCount > 1 ? session.Read(iArguments[1]) : ZorCreateBodyFromShape(session.Factory(), MakePlate());
    const double way = iCount > 2 ? std::atof(iArguments[2]) : 1;
    const double wayOfLargest = iCount > 3 ? std::atof(iArguments[3]) : iCount > 2 ? way : 3;

    ZorThickPlus thick(session.Data(), part);
    thick.SetDefaultOffsetValue(way);
    if (ZorFace* const largest = ZorFindLargestFace(part, true)) thick.Append(largest, wayOfLargest);
    session.Run(thick);
    std::printf("%.0f mm3 became %.0f.\n", ZorDynMassProperties3D(part).GetVolume(),
                ZorDynMassProperties3D(thick.GetResult()).GetVolume());
    session.Write(thick.GetResult(), iCount > 4 ? iArguments[4] : "move_faces.stp");
  });
}
