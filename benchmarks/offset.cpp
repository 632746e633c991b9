// Offsets of whole parts, outwards and inwards, beside the engine's: how many are right, and the time that each takes. Then faces
// that grow over all their borders, alone and with their neighbours, which the engine can't.
//
//   benchmark-offset PART.stp...
#include <BRepBndLib.hxx>
#include <BRep_Builder.hxx>
#include <BRep_Tool.hxx>
#include <Bnd_Box.hxx>
#include <TopExp.hxx>
#include <TopTools_IndexedDataMapOfShapeListOfShape.hxx>
#include <TopTools_IndexedMapOfShape.hxx>
#include <TopoDS.hxx>
#include <TopoDS_Shell.hxx>

#include "Support.h"
#include "Trials.h"
#include "engine/ZorEngineAccess.h"
#include "offset/OffsetBody.h"

namespace {

// A face, or one with its neighbours.
TopoDS_Shell MakePatch(const TopoDS_Shape& iFace, bool iIsWide, const TopTools_IndexedDataMapOfShapeListOfShape& iNeighbours) {
  BRep_Builder builder;
  TopoDS_Shell patch;
  builder.MakeShell(patch);
  TopTools_IndexedMapOfShape faces, edges;
  faces.Add(iFace);
  TopExp::MapShapes(iFace, TopAbs_EDGE, edges);
  // The map refuses a face that it already holds, so iFace, which its own edges list as well, and
  // a face that touches it along several edges enter the shell once. Each edge must be a key of
  // iNeighbours, so that map has to come from the shape that iFace belongs to.
  for (int edge = 1; iIsWide && edge <= edges.Extent(); edge++)
    for (const TopoDS_Shape& face : iNeighbours.FindFromKey(edges(edge))) faces.Add(face);
  for (int face = 1; face <= faces.Extent(); face++) builder.Add(patch, faces(face));
  return patch;
}

void Measure(const char* iName, const TopoDS_Shape& iPart) {
  ZorGeoFactory* const factory = ZorCreateQelContainer();
  const ZorBody* const body = ZorCreateBodyFromShape(factory, iPart);
  const TopoDS_Shape shape = ZorGetShapeOfBody(body);
  Bnd_Box box;
  BRepBndLib::Add(shape, box);
  // Moves are shares of the box's diagonal, which makes parts of unlike size comparable: a
  // diagonal of 200 gives moves of 0.2, 1 and 2, each in both directions.
  const double diagonal = std::sqrt(box.SquareExtent());
  Score own, engine, alone, patches;
  for (const double ratio : {0.001, -0.001, 0.005, -0.005, 0.01, -0.01}) {
    const FaceMoves moves{[=](const TopoDS_Face&) { return ratio * diagonal; }};
    for (const auto& [score, way] : {std::pair(&own, &MoveFaces), std::pair(&engine, &OffsetByEngine)})
      Try(*score, [&, offset = way](double& oTime) {
        MovedFacesResult result;
        // The judgement follows outside the timed call and doesn't count towards the time.
        oTime = TimeOf(1, [&] { result = offset(shape, moves); });
        JudgeOffset(body, moves, result);
        return !result.Shape.IsNull();
      });
  }
  TopTools_IndexedMapOfShape faces;
  TopTools_IndexedDataMapOfShapeListOfShape neighbours;
  TopExp::MapShapes(shape, TopAbs_FACE, faces);
  TopExp::MapShapesAndAncestors(shape, TopAbs_EDGE, TopAbs_FACE, neighbours);
  // A sample spread over the part: 100 faces give a step of 8 and so 13 faces, from 1 to 97. Below
  // 12 faces the quotient is 0, and the lower bound of 1 keeps the loop moving.
  for (int face = 1; face <= faces.Extent(); face += std::max(1, faces.Extent() / 12))
    for (Score* score : {&alone, &patches})
      Try(*score, [&](double& oTime) {
        const TopoDS_Shell patch = MakePatch(faces(face), score == &patches, neighbours);
        // The faces themselves stay in place; what is asked for is a move of the edges by a
        // hundredth of the diagonal.
        const FaceMoves moves{[](const TopoDS_Face&) { return 0.; }, [=](const TopoDS_Edge&) { return 0.01 * diagonal; }};
        MovedFacesResult result;
        oTime = TimeOf(1, [&] { result = MoveFaces(patch, moves); });
        JudgeGrowth(patch, result);
        return !result.Shape.IsNull();
      });
  std::printf("%s, %d faces\n", iName, faces.Extent());
  own.Print("offset");
  engine.Print("offset by the engine");
  alone.Print("grown faces");
  patches.Print("grown faces with their neighbours");
  ZorCloseQelContainer(factory);
}

}  // namespace

int main(int iCount, char** iFiles) {
  if (iCount < 2) return std::fprintf(stderr, "usage: benchmark-offset PART.stp...\n"), 1;
  return MeasureFiles(iCount, iFiles, Measure);
}
