/*
 * Merges neighbouring faces and edges of a shape, then records which faces of the outcome stand
 * for the old ones. The merge is only an attempt: if it throws, leaves free edges or gives an
 * invalid shape, the whole goes on as it came in.
 */
#include "offset/JoinedFaces.h"

#include <BRepCheck_Analyzer.hxx>
#include <BRepTools_History.hxx>
#include <ShapeUpgrade_UnifySameDomain.hxx>
#include <TopExp.hxx>
#include <TopTools_IndexedMapOfShape.hxx>

#include "cut/AlignedSeams.h"
#include "cut/JoiningGuard.h"
#include "engine/ZorShapeParts.h"

void TakeJoined(const TopoDS_Shape& iWhole, const TopTools_MapOfShape& iKept,
                const std::vector<std::pair<TopoDS_Shape, TopoDS_Face>>& iOrigins, MovedFacesResult& oResult) {
  ShapeUpgrade_UnifySameDomain unifier(iWhole, true, true, false);
  TopTools_MapOfShape kept = iKept;
  KeepApartWhereSeamsDiffer(iWhole, kept);
  unifier.KeepShapes(kept);
  bool isUnified = false;
  try {
    {
      const JoiningGuard guard(iWhole);
      unifier.Build();
    }
    isUnified = !HasFreeEdges(unifier.Shape()) && BRepCheck_Analyzer(unifier.Shape()).IsValid();
  } catch (const Standard_Failure&) {  // then they stay apart
  }
  oResult.Shape = isUnified ? unifier.Shape() : iWhole;

  TopTools_IndexedMapOfShape left;
  TopExp::MapShapes(oResult.Shape, TopAbs_FACE, left);
  for (const auto& [face, old] : iOrigins) {
    TopTools_ListOfShape images;
    if (isUnified) images = unifier.History()->Modified(face);
    // The history lists what was modified, so a face without an entry stands for itself.
    if (images.IsEmpty()) images.Append(face);
    TopTools_ListOfShape* all = oResult.Images.ChangeSeek(old);
    if (!all) all = oResult.Images.Bound(old, {});
    // The face is appended as the result holds it, with its orientation there; images that are not
    // in the result drop out.
    for (const TopoDS_Shape& image : images)
      if (const int number = left.FindIndex(image); number > 0 && !all->Contains(left(number))) all->Append(left(number));
  }
}
