// How long it takes to learn which faces meet at every edge of a solid: by the body's table, and by the B-rep library.
//
//   benchmark-neighbours [PART.stp]
//
// Without a part it takes a plate with many holes.
#include <BRepAlgoAPI_Cut.hxx>
#include <BRepPrimAPI_MakeBox.hxx>
#include <BRepPrimAPI_MakeCylinder.hxx>
#include <STEPControl_Reader.hxx>
#include <TopExp.hxx>
#include <TopTools_IndexedDataMapOfShapeListOfShape.hxx>
#include <algorithm>
#include <chrono>
#include <cstdio>
#include <vector>

#include "engine/ZorEngineBridge.h"
#include "topology/ZorBodyTable.h"

static TopoDS_Shape MakeDrilledPlate() {
  TopoDS_Shape plate = BRepPrimAPI_MakeBox(100., 100., 5.).Shape();
  for (int hole = 0; hole < 100; hole++) {
    const gp_Ax2 axis(gp_Pnt(5 + hole % 10 * 10, 5 + hole / 10 * 10, 0), gp::DZ());
    plate = BRepAlgoAPI_Cut(plate, BRepPrimAPI_MakeCylinder(axis, 3, 5).Shape()).Shape();
  }
  return plate;
}

static TopoDS_Shape ReadStep(const char* iFile) {
  STEPControl_Reader reader;
  if (reader.ReadFile(iFile) != IFSelect_RetDone) return {};
  reader.TransferRoots();
  return reader.OneShape();
}

// The middle one of many runs, in microseconds.
template <class Work>
static double Measure(const Work& iWork) {
  std::vector<double> times;
  for (int run = 0; run < 301; run++) {
    const auto start = std::chrono::steady_clock::now();
    iWork();
    times.push_back(std::chrono::duration<double, std::micro>(std::chrono::steady_clock::now() - start).count());
  }
  std::ranges::nth_element(times, times.begin() + 150);
  return times[150];
}

int main(int iCount, char** iArguments) {
  const TopoDS_Shape part = iCount > 1 ? ReadStep(iArguments[1]) : MakeDrilledPlate();
  if (part.IsNull()) return std::fprintf(stderr, "can't read %s\n", iArguments[1]), 1;
  ZorGeoFactory* const factory = ZorCreateQelContainer();
  ZorBody* const body = ZorCreateBodyFromShape(factory, part);
  const TopoDS_Shape shape = ZorGetShapeOfBody(body);

  long shares = 0, others = 0;
  const double byTable = Measure([&] {
    body->Touch();  // forgets the table
    const ZorBodyTable& table = body->GetTable();
    shares = 0;
    for (int edge = 0; edge < static_cast<int>(table.Edges().size()); edge++)
      for (const ZorBodyTable::FaceUse& use : table.FacesOf(edge))
        shares += table.Faces()[static_cast<std::size_t>(use.Face)] != nullptr;
  });
  const double byLibrary = Measure([&] {
    TopTools_IndexedDataMapOfShapeListOfShape faces;
    TopExp::MapShapesAndAncestors(shape, TopAbs_EDGE, TopAbs_FACE, faces);
    others = 0;
    for (int edge = 1; edge <= faces.Extent(); edge++)
      for (const TopoDS_Shape& face : faces(edge)) others += !face.IsNull();
  });
  std::printf("%ld faces at edges, table %.1f us; %ld, B-rep library %.1f us; ratio %.1f\n", shares, byTable, others, byLibrary,
              byLibrary / byTable);
  ZorCloseQelContainer(factory);
}
