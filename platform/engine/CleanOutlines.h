#pragma once

#include <ShapeBuild_ReShape.hxx>
#include <TopTools_DataMapOfShapeListOfShape.hxx>
#include <TopoDS_Edge.hxx>
#include <TopoDS_Shape.hxx>
#include <vector>

// Outlines from files hold edges without length, and slits: they run along a line and back again, round nothing or round a sliver
// that is narrower than the tolerances of the two edges beside it. Faces come back without these, their neighbours at a slit with
// one edge in common.
TopoDS_Shape CleanOutlines(const TopoDS_Shape& iShape);

// Whether two edges with the same ends run within their tolerances of each other.
bool RunTogether(const TopoDS_Edge& iOne, const TopoDS_Edge& iOther);
// Of an edge that is no longer than gaps are, be it from one vertex to another or back to the same.
bool HasNoLength(const TopoDS_Edge& iEdge);
// Takes such edges out; their ends become one vertex.
void DrawTogether(const std::vector<TopoDS_Edge>& iEdges, ShapeBuild_ReShape& ioContext);
// What came from cells, without what was taken out.
void ExchangeImages(ShapeBuild_ReShape& ioContext, TopTools_DataMapOfShapeListOfShape& ioImages);
