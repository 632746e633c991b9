#pragma once

#include "fillet/DraftStrip.h"
#include "fillet/MouldDraft.h"

// Drafts planes, and faces round the pulling direction, that hang from level rims. Their borders move and nothing is cut, which
// takes a small part of the time. Null where a wall is of another kind, or where borders would meet.
MouldDraft DraftPlainWalls(const TopoDS_Shape& iSolid, const std::vector<TopoDS_Face>& iWalls, const DraftWay& iWay);
