#pragma once

#include <TopTools_MapOfShape.hxx>
#include <TopoDS_Edge.hxx>
#include <TopoDS_Face.hxx>
#include <TopoDS_Shape.hxx>
#include <TopoDS_Wire.hxx>
#include <vector>

class BRepCheck_Analyzer;

// Walks over engine shapes, for the bridge alone. The order is that of the shape, so it is the same on every run.

// 1, or -1 for one that is reversed.
inline int SignOf(const TopoDS_Shape& iShape) { return iShape.Orientation() == TopAbs_REVERSED ? -1 : 1; }

// What lies side by side in a shape: compounds opened at every depth, everything else whole.
std::vector<TopoDS_Shape> PartsOf(const TopoDS_Shape& iShape);

// Each once, as met first.
std::vector<TopoDS_Face> FacesIn(const TopoDS_Shape& iShape);
std::vector<TopoDS_Edge> EdgesIn(const TopoDS_Shape& iShape);
std::vector<TopoDS_Shape> PartsOfKind(const TopoDS_Shape& iShape, TopAbs_ShapeEnum iKind);

// Lines that cut a solid stay in it as loose edges where they come to lie on no face. They go from each solid here.
TopoDS_Shape WithoutLooseEdges(const TopoDS_Shape& iShape);

// Those that a check of the whole shape finds fault with. It knows faces only the way they look there, and raises for others.
TopTools_MapOfShape FindFaultyFaces(const BRepCheck_Analyzer& iCheck, const TopoDS_Shape& iShape);

// Whether some edge stands in one loop only. A seam, met twice in its face, is no free edge, nor is a pole.
bool HasFreeEdges(const TopoDS_Shape& iShape);

// Twice what the edges enclose in the parameters of a face that looks forward: positive where they surround it.
double AreaWithin(const std::vector<TopoDS_Shape>& iEdges, const TopoDS_Face& iForward);

// The outline that surrounds the face. The engine's own function compares boxes round the poles of splines, and may answer a hole
// near the border.
TopoDS_Wire OuterWireOf(const TopoDS_Face& iFace);
