#pragma once

#include <TopTools_DataMapOfShapeListOfShape.hxx>
#include <TopTools_MapOfShape.hxx>
#include <utility>
#include <vector>

#include "lean/DraftStrip.h"
#include "lean/MouldDraft.h"

// Without a parting a wall that reaches down to where nothing is any more leans over what sticks out of it alone: there wedges
// are added, whose sides go on from those of their ground, or taken away, with sides that lean, but not where these would make
// them much wider than their ground. One may reach over several features side by side, such as letters. Nothing may stand over
// wedges, nor may they be deeper than that, or than half the wall. Those that aren't judged right stay out. A level parting (the
// way's floor) is ground, too: above it a wall gets wedges beside what covers it, where matter is added only if they lean most of
// what is open. At sharp corners and upright bevels their sides go on from the next wall then, or meet its wedge in a mitre,
// letters and the like may stand over them, and what lies below a bevel or a round at the wall's foot is filled down to where the
// solid ends there. Rims that are lower than what is added, and holes in the wall, go on in it where boxes under the rims would
// lean much less.
// Walls round an axis along the pulling direction get parts of cones.
struct GroundWedges {
  TopoDS_Shape Shape;                                                // null when there is no such place
  TopTools_DataMapOfShapeListOfShape Images;                         // of the cells that have changed
  std::vector<std::pair<TopoDS_Face, TopTools_MapOfShape>> Leaning;  // the new faces at each wall
};
ZorPlatformAPI GroundWedges LeanOverGround(const TopoDS_Shape& iSolid, const std::vector<TopoDS_Face>& iWalls,
                                           const DraftWay& iWay, const JudgeDraft& iIsRight = nullptr);
