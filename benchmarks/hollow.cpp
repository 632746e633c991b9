// Hollowing of whole parts with their largest plane open, beside the engine's: how many are right, and the time that each takes.
//
//   benchmark-hollow PART.stp...
#include <BRepBndLib.hxx>
#include <BRepCheck_Analyzer.hxx>
#include <BRepOffsetAPI_MakeThickSolid.hxx>
#include <Bnd_Box.hxx>
#include <TopExp.hxx>
#include <TopTools_IndexedMapOfShape.hxx>

#include "Support.h"
#include "Trials.h"
#include "engine/ZorEngineBridge.h"
#include "offset/ZorShellOperator.h"
#include "offset/ZorThick.h"
#include "topology/ZorBodyFigures.h"
#include "topology/ZorQelJournal.h"

namespace {

// Hollows each part at two thicknesses, with ZorShellOperator and with the engine, and judges both
// by volume: wall and cavity together must give the whole part. The cavity comes from ZorThick and
// not from the shell being judged. The engine's result is turned into a body first, so that the
// same VolumeOf measures both. The library's own result must also account for every face in its
// journal.
double VolumeOf(const ZorBody* iBody) { return ZorBodyFigures(*iBody).Volume; }

// Its number among the faces, 0 when there is none.
int FindLargestPlane(const ZorListPtr<ZorFace>& iFaces) {
  int largest = 0;
  double area = 0;
  for (int number = 1; number <= iFaces.Size(); number++)
    if (dynamic_cast<const ZorPlane*>(iFaces[number]->GetSurface()))
      if (const double own = iFaces[number]->GetArea(); own > area) {
        largest = number;
        area = own;
      }
  return largest;
}

// The cavity is what is left when every face but the open one moves in.
double VolumeOfCavity(ZorBody* iBody, ZorFace* iOpen, double iThickness) {
  ZorThick thick(nullptr, iBody);
  thick.SetPropagationOff();
  // The negative default moves the faces inwards, while the open face gets an offset of its own,
  // 0, and stays in its plane.
  thick.SetDefaultOffsetValue(-iThickness);
  ZorListPtr<ZorFace> open;
  open.Append(iOpen);
  thick.Append(open, 0);
  thick.Run();
  return VolumeOf(thick.GetResult());
}

// Each face has an image, or is reported as gone.
bool IsComplete(const ZorQelJournalList& iJournal, const ZorBody* iBody) {
  // For each face the journal is walked from its start, Next(nullptr), until an entry names the
  // face among its first objects. One face without an entry makes the whole answer false.
  return std::ranges::all_of(iBody->GetCells<ZorFace>(), [&](const ZorFace* iFace) {
    for (ZorQelJournal* entry = iJournal.Next(nullptr); entry; entry = iJournal.Next(entry))
      if (entry->CastToReportItem()->GetFirstObjs().Locate(const_cast<ZorFace*>(iFace)) > 0) return true;
    return false;
  });
}

bool Hollow(ZorBody* iBody, ZorFace* iOpen, double iThickness, double& oTime) {
  // Handed to the operator through the data, so that IsComplete can read afterwards what the run
  // recorded.
  const auto journal = ZorHandle<ZorQelJournalList>::Adopt(new ZorQelJournalList(nullptr));
  ZorTopData data(nullptr, journal);
  ZorShellOperator shell(iBody, &data, -iThickness, 0);
  ZorListPtr<ZorFace> open;
  open.Append(iOpen);
  shell.AppendOpening(open);
  shell.SetOpeningFacesPropagation(0);
  // Tells the handler below which stage threw, as a failing cavity also makes the trial a miss.
  const char* step = "hollow";
  try {
    oTime = TimeOf(1, [&] { shell.Run(); });
    step = "cavity";
    const double whole = VolumeOf(iBody), wall = VolumeOf(shell.GetResult()), cavity = VolumeOfCavity(iBody, iOpen, iThickness);
    // The tolerance is a thousandth of the whole: for a part of 1000, wall 300 and cavity 699.5
    // pass, but 300 and 698 do not.
    if (std::abs(wall + cavity - whole) > 1e-3 * whole)
      return std::printf("    %g: volumes %g + %g are not %g\n", iThickness, wall, cavity, whole), false;
    if (IsComplete(*journal, iBody)) return true;
    return std::printf("    %g: faces without a word\n", iThickness), false;
  } catch (ZorXHContext& caught) {
    std::printf("    %g: %s: %s\n", iThickness, step, caught.what());
  }
  return false;
}

bool HollowByEngine(const TopoDS_Shape& iPart, const TopoDS_Shape& iOpen, double iThickness, double iCavity, double& oTime) {
  TopTools_ListOfShape open;
  open.Append(iOpen);
  BRepOffsetAPI_MakeThickSolid maker;
  oTime = TimeOf(1, [&] {
    // Caught inside the timed call, so that a failure also yields a time; IsDone then tells that
    // there is no result.
    try {
      maker.MakeThickSolidByJoin(iPart, open, -iThickness, 1e-5, BRepOffset_Skin, false, false, GeomAbs_Intersection);
    } catch (const Standard_Failure&) {
    }
  });
  // A shape can be done and still be invalid, so it is checked before its volume is taken.
  if (!maker.IsDone() || !BRepCheck_Analyzer(maker.Shape()).IsValid()) return false;
  ZorGeoFactory* const factory = ZorCreateQelContainer();
  const double whole = VolumeOf(ZorCreateBodyFromShape(factory, iPart));
  return std::abs(VolumeOf(ZorCreateBodyFromShape(factory, maker.Shape())) + iCavity - whole) <= 1e-3 * whole;
}

void Measure(const char* iName, const TopoDS_Shape& iPart) {
  ZorGeoFactory* const factory = ZorCreateQelContainer();
  ZorBody* const body = ZorCreateBodyFromShape(factory, iPart);
  // The shape is taken from the body rather than from iPart, because the number of the open face
  // in the body's list is used below as its index in the shape's map. Both must list the faces in
  // the same order.
  const TopoDS_Shape shape = ZorGetShapeOfBody(body);
  Bnd_Box box;
  BRepBndLib::Add(shape, box);
  const double diagonal = std::sqrt(box.SquareExtent());
  const ZorListPtr<ZorFace> faces = body->GetCells<ZorFace>();
  const int number = FindLargestPlane(faces);
  if (number == 0) return;
  ZorFace* const open = faces[number];
  TopTools_IndexedMapOfShape shapes;
  TopExp::MapShapes(shape, TopAbs_FACE, shapes);
  std::printf("%s, %d faces\n", iName, faces.Size());
  Score own, engine;
  // Thickness follows the size of the part: a diagonal of 200 gives walls of 1 and 2.
  for (const double ratio : {0.005, 0.01}) {
    Try(own, [&](double& oTime) { return Hollow(body, open, ratio * diagonal, oTime); });
    Try(engine, [&](double& oTime) {
      try {
        // Computed outside the engine's time. If it throws, the engine's trial counts as failed
        // too, since its volume could not be judged.
        const double cavity = VolumeOfCavity(body, open, ratio * diagonal);
        return HollowByEngine(shape, shapes(number), ratio * diagonal, cavity, oTime);
      } catch (ZorXHContext&) {
        return false;
      }
    });
  }
  own.Print("hollowed");
  engine.Print("hollowed by the engine");
  ZorCloseQelContainer(factory);
}

}  // namespace

int main(int iCount, char** iFiles) {
  if (iCount < 2) return std::fprintf(stderr, "usage: benchmark-hollow PART.stp...\n"), 1;
  return MeasureFiles(iCount, iFiles, Measure);
}
