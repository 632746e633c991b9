/*
 * Moves the faces of a shape through a MovedSkin and turns the outcome into a result. On success
 * that holds the shape and a map from old cells to new ones, otherwise the reason and the old
 * faces to blame.
 */
#include "offset/MovedFaces.h"

#include <TopTools_ListOfShape.hxx>
#include <TopoDS.hxx>

#include "engine/LiftedTori.h"
#include "offset/MovedSkin.h"

void AddImage(const TopoDS_Shape& iOld, const TopoDS_Shape& iNew, MovedFacesResult& ioResult) {
  if (iOld.IsNull() || iNew.IsNull()) return;
  TopTools_ListOfShape* images = ioResult.Images.ChangeSeek(iOld);
  if (!images) images = ioResult.Images.Bound(iOld, {});
  if (!images->Contains(iNew)) images->Append(iNew);
}

namespace {

void AddImages(const MovedSkin& iSkin, MovedFacesResult& ioResult) {
  for (const MovedFace& face : iSkin.Faces)
    if (!face.IsDead) AddImage(face.Old, face.New, ioResult);
  // A new edge or vertex may stand for several old ones, so it is entered under each of them.
  for (const MovedEdge& edge : iSkin.Edges)
    if (!edge.IsDead)
      for (const TopoDS_Shape& old : edge.Old) AddImage(old, edge.New, ioResult);
  for (const MovedVertex& vertex : iSkin.Vertices)
    if (!vertex.IsDead)
      for (const TopoDS_Shape& old : vertex.Origins) AddImage(old, vertex.New, ioResult);
}

}  // namespace

MovedFacesResult MoveFaces(const TopoDS_Shape& iSkin, const FaceMoves& iMoves) {
  MovedFacesResult result;
  // Shared, because the result may keep the skin beyond this call, even when no shape came of it.
  const auto settled = std::make_shared<MovedSkin>(iSkin, iMoves);
  MovedSkin& skin = *settled;
  result.Shape = skin.Run();
  if (skin.IsSettled()) result.Skin = settled;
  if (!result.Shape.IsNull()) {
    LiftTori(result.Shape, iSkin);
    AddImages(skin, result);
    return result;
  }
  result.Reason = skin.Reason;
  result.Refusal = skin.Refusal;
  // The map drops repeated faces and keeps the order in which they were first blamed; its numbers
  // start at 1.
  TopTools_IndexedMapOfShape refused;
  for (const int face : skin.Blamed) refused.Add(skin.Faces[face].Old);
  for (int i = 1; i <= refused.Extent(); i++) result.Refused.push_back(TopoDS::Face(refused(i)));
  return result;
}
