#pragma once

#include <NCollection_DataMap.hxx>
#include <TopTools_ShapeMapHasher.hxx>
#include <vector>

#include "cut/TrimSew.h"

// Edges of a solid divided at some of their parameters, and put together again. The result tells what became of edges and faces.

using EdgeParams = NCollection_DataMap<TopoDS_Shape, std::vector<double>, TopTools_ShapeMapHasher>;  // rising, between its ends

TrimSewResult DivideEdges(const TopoDS_Shape& iSolid, const EdgeParams& iParams);

// Neighbours on one curve that meet at one of these points alone.
TrimSewResult RejoinEdges(const TopoDS_Shape& iSolid, const std::vector<gp_Pnt>& iPoints);

// Faces that have an edge on both of its sides, as a loop does that runs to a hole and back, or a line inside, lose these slits.
TrimSewResult CloseSlits(const TopoDS_Shape& iSolid, const std::vector<TopoDS_Face>& iFaces);

// Edges whose middle lies on another outline of one of the faces, as where two fillets just touch, are divided there: by middles
// the engine tells which outline lies within which.
ZorPlatformAPI TrimSewResult DivideTouchingEdges(const TopoDS_Shape& iSolid, const std::vector<TopoDS_Shape>& iFaces);

// Outlines that touch in a point on one of the faces get one vertex there: with two, the solid's file would be read as an invalid
// solid.
ZorPlatformAPI TrimSewResult JoinTouchingVertices(const TopoDS_Shape& iSolid, const std::vector<TopoDS_Shape>& iFaces);
