#pragma once

#include <TopTools_MapOfShape.hxx>
#include <utility>

#include "offset/MovedFaces.h"

// Takes the whole as the result's shape. Faces that go on from each other on one surface become one, but not across kept edges.
// Pairs tell which old face a face of the whole comes from.
void TakeJoined(const TopoDS_Shape& iWhole, const TopTools_MapOfShape& iKept,
                const std::vector<std::pair<TopoDS_Shape, TopoDS_Face>>& iOrigins, MovedFacesResult& oResult);
