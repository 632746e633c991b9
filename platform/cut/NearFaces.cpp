/*
 * Sorts the faces of a body by whether their bounding boxes come within reach of any cell's box of
 * another body, and packs lists of shapes into one compound.
 */
#include "cut/NearFaces.h"

#include <BRep_Builder.hxx>
#include <algorithm>

#include "topology/ZorBody.h"

NearFaces::NearFaces(const ZorBody* iBody, const ZorBody* iOther, double iReach) {
  // A solid counts by its faces (3 becomes 2), a wire by its edges (1 stays 1).
  const ZorListPtr<ZorCell> others = iOther->GetCells(std::min(iOther->GetDimension(), 2));
  for (const ZorCell* face : iBody->GetCells(2)) {
    const ZorMathBox box = face->GetBoundingBox();
    const auto isNear = [&](const ZorCell* other) { return box.IsIntersecting(other->GetBoundingBox(), iReach) != 0; };
    (std::ranges::any_of(others, isNear) ? Near : Away).push_back(ShapeOf(face));
  }
}

TopoDS_Compound CompoundOf(const std::vector<TopoDS_Shape>& iShapes) {
  BRep_Builder builder;
  TopoDS_Compound all;
  builder.MakeCompound(all);
  for (const TopoDS_Shape& shape : iShapes) builder.Add(all, shape);
  return all;
}
