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
#include <stdexcept>
#include <string>

#include "StepFiles.h"
#include "ZorTopAutoFillet.h"
#include "stream/ZorQelOutput.h"
#include "system/ZorNamedErrors.h"
#include "topology/ZorDynMassProperties3D.h"

static TopoDS_Shape MakePlate() {
  const TopoDS_Shape boss = BRepPrimAPI_MakeCylinder(gp_Ax2(gp_Pnt(30, 30, 0), gp::DZ()), 15, 30).Shape(),
                     hole = BRepPrimAPI_MakeCylinder(gp_Ax2(gp_Pnt(75, 30, 0), gp::DZ()), 10, 30).Shape();
  return BRepAlgoAPI_Cut(BRepAlgoAPI_Fuse(BRepPrimAPI_MakeBox(100., 60., 12.).Shape(), boss).Shape(), hole).Shape();
}

static void Print(const char* iWhat, const ZorBody* iSolid) {
  std::printf("%-12s %4d faces, %10.2f mm3\n", iWhat, iSolid->GetCells(2).Size(), ZorDynMassProperties3D(iSolid).GetVolume());
}

static void RoundEdges(ZorGeoFactory* ioFactory, const TopoDS_Shape& iPart, double iRadius, const char* iResultFile) {
  ZorTopData data(ZorHandle<ZorSoftwareConfiguration>::Adopt(new ZorSoftwareConfiguration));
  ZorBody* const part = ZorCreateBodyFromShape(ioFactory, iPart);
  const ZorMathBox& box = part->GetBoundingBox();
  const double radius = iRadius > 0 ? iRadius : 0.01 * box.GetLow().DistanceTo(box.GetHigh());
  Print("The part:", part);

  // One radius for the edges that stick out, one for those that lead in.
  const std::unique_ptr<ZorTopAutoFillet> fillet(ZorCreateTopAutoFillet(ioFactory, &data, part, radius, radius));
  fillet->SetWarningMode(701);
  ZorQelOutput::GetOut().SetStream(nullptr);  // it would tell every step
  fillet->Run();
  std::printf("Rounded with %.2f mm", radius);
  if (ZorTopOpInError* const warning = fillet->GetWarning()) {
    std::printf(": %s", warning->GetMessage().GetText());
    warning->Flush();
  }
  std::printf("\n");
  Print("The result:", fillet->GetResult());
  if (!WriteStep(fillet->GetResult(), iResultFile)) throw std::runtime_error(std::string(iResultFile) + " can't be written.");
  std::printf("It is in %s\n", iResultFile);
}

int main(int iCount, char** iArguments) {
  const TopoDS_Shape part = iCount > 1 ? ReadStep(iArguments[1]) : MakePlate();
  if (part.IsNull()) {
    std::printf("%s can't be read.\n", iArguments[1]);
    return EXIT_FAILURE;
  }
  ZorGeoFactory* const factory = ZorCreateQelContainer();
  int status = EXIT_SUCCESS;
  try {
    RoundEdges(factory, part, iCount > 2 ? std::atof(iArguments[2]) : 0, iCount > 3 ? iArguments[3] : "round_edges.stp");
  } catch (const ZorXHContext& error) {
    std::printf("%s\n", error.Get()->GetMessage().GetText());
    // A part without sharp edges is round already.
    if (error.Get()->GetId() != ZorErrors::TopOpInAutoFilletNoFilletToBeDone_ERR_8053.Id) status = EXIT_FAILURE;
  } catch (const std::exception& error) {
    std::printf("%s\n", error.what());
    status = EXIT_FAILURE;
  }
  ZorCloseQelContainer(factory);
  return status;
}
