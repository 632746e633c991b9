#pragma once

#include "offset/MovedFaces.h"

// Moves holes and pockets of a solid by themselves, as solids of air that grow while the matter shrinks, and takes them away from
// the rest. So they may run into each other or into a border, where the cell graph can't stay. Only those are moved apart that
// touch one of the given faces; without any the answer has no shape.
MovedFacesResult MoveHolesApart(const TopoDS_Shape& iSolid, const FaceMoves& iMoves, const std::vector<TopoDS_Face>& iFaces);
