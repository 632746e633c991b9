// Offsets the largest face of a part by a value that grows from one of its edges to the farthest other one, and writes the new
// skin into a STEP file.
//
//   example-vary_offset [PART.stp [FIRST [LAST [RESULT.stp]]]]
//
// Without a part it takes a block with a round top, offset by 1 to 4 mm.
#include <BRepBuilderAPI_MakeFace.hxx>
#include <BRepPrimAPI_MakeCylinder.hxx>
#include <algorithm>
#include <memory>

#include "ZorHybridVariableOffsetOpe.h"
#include "ZorSession.h"
#include "topology/ZorTopBuilder.h"
#include "topology/ZorTopTools.h"

// A quarter of a round wall.
static TopoDS_Shape MakeWall() { return BRepPrimAPI_MakeCylinder(50, 80, M_PI / 2).Shape(); }

static ZorMathPoint GetMiddle(const ZorEdge* iEdge) {
  const ZorMathBox& box = iEdge->GetBoundingBox();
  return box.GetLow() + (box.GetHigh() - box.GetLow()) * 0.5;
}

int main(int iCount, char** iArguments) {
  return ZorRunSession([&](ZorSession& session) {
    ZorBody* const part = iCount > 1 ? session.Read(iArguments[1]) : ZorCreateBodyFromShape(session.Factory(), MakeWall());
    const double first = iCount > 2 ? std::atof(iArguments[2]) : 1, last = iCount > 3 ? std::atof(iArguments[3]) : 4;

    // Normals of a solid lead into it, those of this skin out of it.
    ZorTopBuilder builder(session.Factory());
    short sense = 1;
    ZorFace* const largest = ZorFindLargestFace(part);
    if (!largest) throw std::runtime_error("The part has no face.");
    ZorTopTools::GetShell(part, largest, &sense);
    sense = static_cast<short>(-sense);
    ZorBody* const skin = builder.CreateBody(ZorListPtrZorFace(largest), &sense);

    const ZorListPtrZorEdge edges = skin->GetCells<ZorEdge>();
    ZorEdge* const start = edges[1];
    ZorEdge* const end =
        *std::ranges::max_element(edges, {}, [&](const ZorEdge* edge) { return GetMiddle(edge).DistanceTo(GetMiddle(start)); });

    const std::unique_ptr<ZorHybridVariableOffsetOpe> offset(ZorCreateTopHybridVariableOffset(session.Data(), skin));
    offset->AppendSubBody(skin, 1, {}, nullptr);  // without a value of its own it varies
    offset->AppendWireBody(builder.CreateBody(ZorListPtrZorEdge(start)), &first, nullptr);
    offset->AppendWireBody(builder.CreateBody(ZorListPtrZorEdge(end)), &last, nullptr);
    session.Run(*offset);
    std::printf("The face is offset by %g to %g mm.\n", first, last);
    session.Write(offset->GetResult(), iCount > 4 ? iArguments[4] : "vary_offset.stp");
  });
}
