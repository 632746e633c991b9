#pragma once

#include <Geom_Surface.hxx>
#include <TopoDS_Edge.hxx>
#include <TopoDS_Face.hxx>
#include <TopoDS_Shape.hxx>
#include <vector>

// Lofts between lines, extruded splines that are circles and the like often lie on planes, cylinders or cones. On these the
// engine is exact and quick, where it integrates and meshes the others roughly.

// A face on the surface that another one's stands for, with the same edges. These have curves on both surfaces then.
struct PlainFace {
  struct Trace {
    TopoDS_Edge Edge;
    Handle(Geom_Surface) Surface;
  };
  TopoDS_Face Face;         // looks forward; null where there is none that near
  bool IsReversed = false;  // its normals point the other way
  std::vector<Trace> Traces;
};
PlainFace FindPlainFace(const TopoDS_Face& iForward, double iDeviation);

// The shape with all such faces that deviate no more than neighbours do. It has no closed faces.
TopoDS_Shape MakeFacesPlain(const TopoDS_Shape& iShape);
