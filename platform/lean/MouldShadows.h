#pragma once

#include <TopTools_DataMapOfShapeListOfShape.hxx>

#include "lean/MouldDraft.h"

// A boss on the side of a solid covers the wall below it, which then can't lean as a whole. With its shadow filled, down to the
// parting, the solid has walls alone.
struct FilledShadows {
  TopoDS_Shape Shape;                          // null where there is nothing to fill
  TopTools_DataMapOfShapeListOfShape Images;   // of the solid's cells that have changed
  TopTools_ListOfShape Gaps;                   // what was empty
  TopTools_DataMapOfShapeListOfShape Covered;  // of the solid's cells, those of the gaps that lie there
};

// Fills the shadows that lie on part of a wall. What is covered altogether, as the sides of a hole, stays hollow. Shadows that
// are to stay filled don't close hollows that open sideways, as they would in front of a bore. Feet are what turns
// away below walls, as rounds do: then only what lies between those and the parting is filled.
FilledShadows FillShadows(const TopoDS_Shape& iSolid, const gp_Dir& iPull, const TopoDS_Shape& iParting, bool iStayFilled,
                          bool iAreFeet);

// What the draft of the filled solid, by which matter was removed, leaves of the solid itself. Null where that isn't sound.
MouldDraft TakeFromSolid(const MouldDraft& iDraft, const TopoDS_Shape& iSolid, const FilledShadows& iFilled);
