/*
 * Joins several skins into one body by sewing their borders together and then turning the faces so
 * that neighbours agree. The sewn shape itself isn't the result: its history leads from each input
 * face to its image, so the faces keep the number and order of the inputs. OrientTogether has to
 * run on these images, as it finds neighbours by the edges that sewing made common. The faces then
 * go to ImportResult as a loose compound, together with the merged history.
 */
#include "cut/SkinJoin.h"

#include <BRepBuilderAPI_Sewing.hxx>
#include <BRepTools_History.hxx>
#include <BRepTools_ReShape.hxx>
#include <BRep_Builder.hxx>
#include <BRep_Tool.hxx>
#include <TopExp_Explorer.hxx>
#include <TopTools_DataMapOfShapeInteger.hxx>
#include <TopoDS.hxx>
#include <TopoDS_Compound.hxx>
#include <algorithm>

#include "engine/EngineProgress.h"
#include "engine/ZorEngineAccess.h"
#include "engine/ZorShapeParts.h"
#include "system/ZorNamedErrors.h"

// Neighbours run through their common edge in opposite senses.
void OrientTogether(std::vector<TopoDS_Shape>& ioFaces) {
  struct Use {
    std::size_t Face;
    TopAbs_Orientation Orientation;  // of the edge when the face stands forward
  };
  // Keys ignore orientation, so both faces find the same place though they run through the edge in
  // opposite senses.
  TopTools_DataMapOfShapeInteger places;
  std::vector<std::vector<Use>> uses;
  std::vector<std::vector<int>> edgesOf(ioFaces.size());
  for (std::size_t face = 0; face < ioFaces.size(); face++)
    for (TopExp_Explorer edge(ioFaces[face].Oriented(TopAbs_FORWARD), TopAbs_EDGE); edge.More(); edge.Next()) {
      if (!places.IsBound(edge.Current())) {
        places.Bind(edge.Current(), static_cast<int>(uses.size()));
        uses.emplace_back();
      }
      const int place = places.Find(edge.Current());
      uses[static_cast<std::size_t>(place)].push_back({face, edge.Current().Orientation()});
      edgesOf[face].push_back(place);
    }

  std::vector<bool> isSettled(ioFaces.size(), false);
  for (std::size_t first = 0; first < ioFaces.size(); first++) {
    if (isSettled[first]) continue;
    isSettled[first] = true;
    std::vector<std::size_t> settled = {first};
    // The list grows while it is walked, so each face hands its sense on until the connected part
    // is done; hence an index and no iterator.
    for (std::size_t i = 0; i < settled.size(); i++)
      for (const int edge : edgesOf[settled[i]]) {
        const std::vector<Use>& sides = uses[static_cast<std::size_t>(edge)];
        if (sides.size() != 2) continue;  // where more faces meet none follows another
        // For a seam both sides are the same face, which is settled already and passed over below.
        const Use &own = sides[sides[0].Face == settled[i] ? 0 : 1], &other = sides[sides[0].Face == settled[i] ? 1 : 0];
        if (isSettled[other.Face]) continue;
        isSettled[other.Face] = true;
        settled.push_back(other.Face);
        const TopAbs_Orientation orientation = ioFaces[own.Face].Orientation();
        // Equal senses on forward faces mean that the surfaces look opposite ways. With the edge
        // FORWARD in both and own REVERSED, other becomes FORWARD.
        ioFaces[other.Face].Orientation(own.Orientation == other.Orientation ? TopAbs::Reverse(orientation) : orientation);
      }
  }
}

// Borders that run together within the tolerance become one.
static void Sew(TopTools_ListOfShape& ioShapes, double iTolerance, BRepTools_History& ioHistory) {
  constexpr bool sews = true, analyses = true, cutsOverlaps = true, allowsThirdFaces = true;
  BRepBuilderAPI_Sewing sewing(iTolerance, sews, analyses, cutsOverlaps, allowsThirdFaces);
  for (const TopoDS_Shape& shape : ioShapes) sewing.Add(shape);
  sewing.Perform(EngineProgress());
  // Merging chains the passes: after the second one the history leads from the input faces
  // straight to the last images. That needs each pass to start from the shape that the one before
  // it made.
  ioHistory.Merge(sewing.GetContext()->History());
  ioShapes.Clear();
  ioShapes.Append(sewing.SewedShape());
}

ZorBody* ZorJoinSkins(const ZorListPtr<ZorBody>& iBodies, double iTolerance, const ZorTopData& iTopData) {
  ZorBody* joined = nullptr;
  CallEngine("assembly of skins", [&] {
    // At least one body is needed, as the first gives the resolution and the factory.
    const std::vector<ZorBody*> bodies(iBodies.begin(), iBodies.end());
    TopTools_ListOfShape shapes;
    for (const ZorBody* body : bodies) shapes.Append(ShapeOf(body));
    const Handle(BRepTools_History) kept = new BRepTools_History;
    // What touches comes first: where a gap may be wider than a face, all of its borders would become one.
    const double resolution = bodies.front()->GetFactory()->GetResolution();
    if (iTolerance > resolution) Sew(shapes, resolution, *kept);
    Sew(shapes, iTolerance, *kept);

    // One to one, in the order of the inputs; the engine's own order and senses change with the borders.
    std::vector<TopoDS_Shape> faces;
    for (const ZorBody* body : bodies)
      for (const TopoDS_Shape& part : PartsOf(ShapeOf(body)))
        for (TopExp_Explorer face(part, TopAbs_FACE); face.More(); face.Next()) {
          const TopTools_ListOfShape& images = kept->Modified(face.Current());
          // A face that falls into several or vanishes would break the one to one order.
          if (images.Size() > 1 || kept->IsRemoved(face.Current())) ZorRaise<ZorTopOpIntError>(ZorErrors::TopOpIntAllTopo);
          const TopoDS_Shape image = images.IsEmpty() ? face.Current() : images.First();
          // Sewing may have turned the image. The input's sense is put back, so that the first
          // face of each part hands on its own.
          faces.push_back(image.Oriented(face.Current().Orientation()));
        }
    OrientTogether(faces);
    BRep_Builder builder;
    TopoDS_Compound all;
    builder.MakeCompound(all);
    for (const TopoDS_Shape& face : faces) builder.Add(all, face);
    ResultExpectation expectation;
    expectation.Dimension = 2;
    joined = ImportResult(bodies.front()->GetFactory(), all, bodies, HistoryOf(*kept), expectation, iTopData.GetJournal());
  });
  return joined;
}
