/*
 * Takes faces out of a solid and keeps, for each face, edge and vertex left, the shapes it became.
 * The constructor does all the work; ImagesOf and Follow only read that map, whose keys are shapes
 * of the solid passed in, not of the copy. With nothing to remove, and after a failure too, _Made
 * stays empty: ImagesOf then answers the cell itself and Follow does nothing, so look at Body
 * first.
 */
#include "offset/FewerFaces.h"

#include <BRepBuilderAPI_Copy.hxx>
#include <BRepCheck_Analyzer.hxx>

#include "cut/FeatureRemoval.h"
#include "engine/EngineProgress.h"
#include "engine/ZorEngineAccess.h"
#include "engine/ZorShapeParts.h"
#include "system/ZorNamedErrors.h"

FewerFaces::FewerFaces(ZorBody* iSolid, const ZorListPtr<ZorFace>& iRemoved) {
  if (iRemoved.Size() == 0) {
    Body = iSolid;
    return;
  }
  if (iSolid->GetDimension() != 3) ZorRaise(ZorErrors::TopOpInInvalidDimension);
  CallEngine("remove faces", [&] {
    // The class changes the edges of its input.
    BRepBuilderAPI_Copy copy(ShapeOf(iSolid), false, false);
    FeatureRemoval removal;
    removal.SetShape(copy.Shape());
    for (const ZorFace* face : iRemoved) removal.AddFaceToRemove(copy.ModifiedShape(ShapeOf(face)));
    removal.Perform(EngineProgress());
    if (removal.HasErrors() || PartsOfKind(removal.Shape(), TopAbs_SOLID).empty() ||
        !BRepCheck_Analyzer(removal.Shape()).IsValid())
      return;
    // Even a valid solid is refused while one of the faces to remove is still there; Body then
    // stays null.
    if (std::ranges::any_of(iRemoved,
                            [&](const ZorFace* iFace) { return !removal.IsDeleted(copy.ModifiedShape(ShapeOf(iFace))); }))
      return;
    const DividedShape divided = DivideClosed(removal.Shape());
    if (divided.Shape.IsNull()) return;
    for (const int dimension : {2, 1, 0})
      for (const ZorCell* cell : iSolid->GetCells(dimension)) {
        const TopoDS_Shape copied = copy.ModifiedShape(ShapeOf(cell));
        if (removal.IsDeleted(copied)) continue;
        const TopTools_ListOfShape& modified = removal.Modified(copied);
        TopTools_ListOfShape& images = *_Images.Bound(ShapeOf(cell), {});
        if (modified.IsEmpty()) divided.Pieces(copied, images);
        for (const TopoDS_Shape& image : modified) divided.Pieces(image, images);
      }
    _Made.reset(ZorCreateBodyFromShape(iSolid->GetFactory(), divided.Shape));
    Body = _Made.get();
  });
}

TopTools_ListOfShape FewerFaces::ImagesOf(const TopoDS_Shape& iCell) const {
  TopTools_ListOfShape images;
  if (!_Made)
    images.Append(iCell);
  else if (const TopTools_ListOfShape* const found = _Images.Seek(iCell))
    images = *found;
  return images;
}

void FewerFaces::Follow(const ZorBody* iSolid, MovedFacesResult& ioMade) const {
  if (!_Made) return;
  TopTools_DataMapOfShapeListOfShape images;
  for (const int dimension : {2, 1, 0})
    for (const ZorCell* cell : iSolid->GetCells(dimension)) {
      // Chains two steps, from the solid's cell over its image in Body to what was made of that,
      // so that the solid's own shapes become the keys.
      TopTools_ListOfShape made;
      for (const TopoDS_Shape& between : ImagesOf(ShapeOf(cell)))
        if (const TopTools_ListOfShape* const found = ioMade.Images.Seek(between))
          for (const TopoDS_Shape& image : *found) made.Append(image);
      if (!made.IsEmpty()) images.Bind(ShapeOf(cell), made);
    }
  ioMade.Images = images;
}
