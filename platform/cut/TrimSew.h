#pragma once

#include <Geom2d_Curve.hxx>
#include <IntTools_Context.hxx>
#include <NCollection_DataMap.hxx>
#include <ShapeAnalysis_Surface.hxx>
#include <TColStd_MapTransientHasher.hxx>
#include <TopTools_DataMapOfShapeListOfShape.hxx>
#include <TopTools_ShapeMapHasher.hxx>
#include <TopoDS_Edge.hxx>
#include <TopoDS_Face.hxx>
#include <TopoDS_Shape.hxx>
#include <gp_Pnt.hxx>
#include <string>
#include <vector>

#include "system/ZorExport.h"

// Where border edges of tools meet the edges of a target, by their parameters.
using TrimSewCuts = NCollection_DataMap<TopoDS_Shape, std::vector<double>, TopTools_ShapeMapHasher>;
// What finds places on surfaces, and tells which lie within a face of the target. On splines, and for faces with many holes, it
// takes long to make.
struct TrimSewSurfaces {
  NCollection_DataMap<Handle(Standard_Transient), Handle(ShapeAnalysis_Surface), TColStd_MapTransientHasher> Finders;
  Handle(IntTools_Context) Insides = new IntTools_Context;
};

// What a caller knows beforehand.
struct TrimSewOptions {
  struct BorderCurve {  // of a border edge of the tool, in the parameters of the target's face that it lies on
    TopoDS_Edge Edge;
    TopoDS_Face Face;
    Handle(Geom2d_Curve) Curve;
    double Tolerance;
  };
  std::vector<BorderCurve> Curves;
  // Faces of the target that the border lies on rather than on others that fit as well. Where the tool takes the place of whole
  // ones, they tell which way it looks.
  std::vector<TopoDS_Shape> Replaced;
  std::vector<TopoDS_Shape> Sewn;       // those of them that it never takes the place of as a whole
  std::vector<TopoDS_Shape> Kept;       // faces of the target that may be trimmed, but not go
  bool IsExact = false;                 // the tool is sewn with the border that it has, or not at all
  TrimSewCuts* Cuts = nullptr;          // kept for tools that come again in other company, with the same target and tolerance
  TrimSewSurfaces* Surfaces = nullptr;  // kept for runs on targets that are made from each other
  // Else it may reach beyond its final border: lines on it that it shall lie left of, as it does of its own border, and faces of
  // it that end where they meet the target.
  std::vector<TopoDS_Edge> Outline;
  std::vector<TopoDS_Shape> Caps;
  std::vector<TopoDS_Shape>
      Corners;  // vertices of the tool known to lie on the target: they and the border between may miss it more
};

struct TrimSewResult {
  TopoDS_Shape Shape;                 // null on failure
  std::vector<TopoDS_Shape> Refused;  // cells of the tool that could not be placed
  std::vector<gp_Pnt> Places;         // where that was, if it is known better than by whole cells
  std::string Reason;                 // of the failure, for traces
  // Faces and edges of the target that were cut or went, and all cells of the tool, to what stands for them.
  TopTools_DataMapOfShapeListOfShape Images;
};

// A skin whose border runs on the faces of a solid takes the place of the part behind that border. The tool's faces are oriented
// as in the wanted solid. Only faces that the border touches are rebuilt, all others stay the same objects. Neither input is
// altered; both must be free of closed faces (DivideClosed) and locations.
ZorPlatformAPI TrimSewResult TrimAndSew(const TopoDS_Shape& iTarget, const TopoDS_Shape& iTool, double iTolerance,
                                        const TrimSewOptions& iOptions = {});
