#pragma once

#include <TopTools_IndexedDataMapOfShapeListOfShape.hxx>
#include <TopTools_IndexedMapOfShape.hxx>
#include <TopoDS_Edge.hxx>
#include <TopoDS_Face.hxx>
#include <functional>
#include <gp_Pnt2d.hxx>
#include <optional>
#include <vector>

// A place inside of a face, seen from another one that is there too.
struct PlaceOnFace {
  gp_Pnt2d Params;
  bool IsReversed;  // the faces look in opposite ways
};
// For faces with the same border. One may miss the other by a hair's breadth, as a spline may have become the round surface that
// it stands for, or a part of itself.
std::optional<PlaceOnFace> FindPlaceOn(const TopoDS_Face& iFace, const TopoDS_Face& iOther);

// Well within the edge's tolerance. Planes need no curve of an edge, but may lie a hair's breadth beside it, as may what the
// engine draws there instead.
bool LiesOnPlane(const TopoDS_Edge& iEdge, const TopoDS_Face& iPlane);

// A cell that isn't in a shape, but lies there in pieces with nothing between them.
struct RejoinedCell {
  TopoDS_Shape Known;
  std::vector<TopoDS_Shape> Pieces;
  bool IsReversed;  // as against the first piece
};
// Edges and faces. What the shape has of the known cells already, or cells that stand for them, is told by iImageOf.
std::vector<RejoinedCell> FindRejoinedCells(const TopoDS_Shape& iShape, const TopTools_IndexedMapOfShape& iKnown,
                                            const std::function<TopoDS_Shape(const TopoDS_Shape&)>& iImageOf);
