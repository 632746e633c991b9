// Rounds all sharp edges of a solid in one call, and writes the result into a STEP file.
//
//   example-round_edges [PART.stp [RADIUS [RESULT.stp]]]
//
// Without a part it takes a plate with a boss and a hole; without a radius, a hundredth of the part's diagonal.
#include <BRepAlgoAPI_Cut.hxx>
#include <BRepAlgoAPI_Fuse.hxx>
#include <BRepPrimAPI_MakeBox.hxx>
#include <BRepPrimAPI_MakeCylinder.hxx>
#include <cstdio>
#include <cstdlib>
#include <memory>

#include "ZorSession.h"
#include "ZorTopAutoFillet.h"
#include "topology/ZorDynMassProperties3D.h"

static TopoDS_Shape MakePlate() {
  const TopoDS_Shape boss = BRepPrimAPI_MakeCylinder(gp_Ax2(gp_Pnt(30, 30, 0), gp::DZ()), 15, 30).Shape(),
                     hole = BRepPrimAPI_MakeCylinder(gp_Ax2(gp_Pnt(75, 30, 0), gp::DZ()), 10, 30).Shape();
  return BRepAlgoAPI_Cut(BRepAlgoAPI_Fuse(BRepPrimAPI_MakeBox(100., 60., 12.).Shape(), boss).Shape(), hole).Shape();
}

static void Print(const char* iWhat, const ZorBody* iSolid) {
  std::printf("%-12s %4d faces, %10.2f mm3\n", iWhat, iSolid->GetCells(2).Size(), ZorDynMassProperties3D(iSolid).GetVolume());
}

static void RoundEdges(ZorSession& ioSession, ZorBody* iPart, double iRadius, const char* iResultFile) {
  const ZorMathBox& box = iPart->GetBoundingBox();
  const double radius = iRadius > 0 ? iRadius : 0.01 * box.GetLow().DistanceTo(box.GetHigh());
  Print("The part:", iPart);

  // One radius for the edges that stick out, one for those that lead in.
  const std::unique_ptr<ZorTopAutoFillet> fillet(
      ZorCreateTopAutoFillet(ioSession.Factory(), ioSession.Data(), iPart, radius, radius));
  try {
    ioSession.Run(*fillet);
  } catch (const ZorXHContext& error) {
    if (error.Get()->GetId() != ZorErrors::TopOpInAutoFilletNoFilletToBeDone_ERR_8053.Id) throw;
    std::printf("%s\n", error.Get()->GetMessage().GetText());  // it is round already
    return;
  }
  std::printf("Rounded with %.2f mm\n", radius);
  Print("The result:", fillet->GetResult());
  ioSession.Write(fillet->GetResult(), iResultFile);
}

int main(int iCount, char** iArguments) {
  return ZorRunSession([&](ZorSession& session) {
    ZorBody* const part = iCount > 1 ? session.Read(iArguments[1]) : ZorCreateBodyFromShape(session.Factory(), MakePlate());
    RoundEdges(session, part, iCount > 2 ? std::atof(iArguments[2]) : 0, iCount > 3 ? iArguments[3] : "round_edges.stp");
  });
}
