// How long it takes to learn which faces meet at every edge of a solid: by the body's table, and by the B-rep library.
//
//   benchmark-neighbours [PART.stp]
//
// Without a part it takes a plate with many holes.
#include <TopExp.hxx>
#include <TopTools_IndexedDataMapOfShapeListOfShape.hxx>

#include "Support.h"
#include "engine/ZorEngineBridge.h"
#include "topology/ZorBodyTable.h"

int main(int iCount, char** iArguments) {
  const TopoDS_Shape part = iCount > 1 ? ReadStep(iArguments[1]) : DrilledPlate(10);
  if (part.IsNull()) return 1;
  ZorGeoFactory* const factory = ZorCreateQelContainer();
  ZorBody* const body = ZorCreateBodyFromShape(factory, part);
  const TopoDS_Shape shape = ZorGetShapeOfBody(body);

  long shares = 0, others = 0;
  const double byTable = 1000 * TimeOf(300, [&] {
                           body->Touch();  // forgets the table
                           const ZorBodyTable& table = body->GetTable();
                           shares = 0;
                           for (int edge = 0; edge < static_cast<int>(table.Edges().size()); edge++)
                             for (const ZorBodyTable::FaceUse& use : table.FacesOf(edge))
                               shares += table.Faces()[static_cast<std::size_t>(use.Face)] != nullptr;
                         });
  const double byLibrary = 1000 * TimeOf(300, [&] {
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
