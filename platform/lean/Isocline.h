#pragma once

#include <TopTools_DataMapOfShapeListOfShape.hxx>
#include <TopoDS_Edge.hxx>
#include <TopoDS_Face.hxx>
#include <gp_Vec.hxx>
#include <vector>

#include "system/ZorExport.h"

// The lines of a face where its outward normal rises by the angle over the plane across the direction: lines and circles where
// that is exact, else splines. They may run on beyond the face's border, as far as its box in the parameters reaches.
ZorPlatformAPI std::vector<TopoDS_Edge> FindIsoclines(const TopoDS_Face& iFace, const gp_Vec& iDirection, double iAngle);

// Sine of that rise at a place of the face, and how it changes with the parameters. False at poles.
struct FaceSlope {
  double Sine;
  gp_Vec2d Gradient;
  gp_Vec U, V;  // derivatives of the place
};
class BRepAdaptor_Surface;
bool SlopeAt(const BRepAdaptor_Surface& iFace, const gp_Pnt2d& iParams, const gp_Vec& iDirection, FaceSlope& oSlope);

// Cuts faces of a shape along lines on them.
struct IsoclineCut {
  TopoDS_Shape Shape;  // the given one when there is nothing to cut
  struct Line {
    TopoDS_Edge Edge;  // of the shape as it is now
    TopoDS_Face Face;  // as it was
  };
  std::vector<Line> Lines;
  TopTools_DataMapOfShapeListOfShape Images;  // of the faces, edges and vertices that have changed
};
ZorPlatformAPI IsoclineCut CutAlongLines(const TopoDS_Shape& iShape, const std::vector<IsoclineCut::Line>& iLines);
// There, so that each piece lies on one side.
ZorPlatformAPI IsoclineCut CutAtIsoclines(const TopoDS_Shape& iShape, const std::vector<TopoDS_Face>& iFaces,
                                          const gp_Vec& iDirection, double iAngle);
