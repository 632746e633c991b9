#pragma once

#include <TopTools_DataMapOfShapeListOfShape.hxx>
#include <TopTools_ListOfShape.hxx>
#include <TopoDS_Shape.hxx>

#include "system/ZorExport.h"

// A solid to which small ones have been added, or from which they have been taken.
struct NearCombination {
  TopoDS_Shape Shape;                                // null where it isn't one sound solid
  TopTools_DataMapOfShapeListOfShape Images;         // of its faces, edges and vertices that have changed
  TopTools_DataMapOfShapeListOfShape ImagesOfSmall;  // the same of the small solids
};

// Only faces near the small solids take part, all others stay: of a large solid that takes a fraction of the time of the engine's
// own operations. What may come off when matter is taken goes up to some volume, and new voids are filled.
ZorPlatformAPI NearCombination CombineNear(const TopoDS_Shape& iSolid, const TopTools_ListOfShape& iSmall, bool iIsAdding,
                                           double iMostCrumbs = 0);
