#pragma once

#include <BRepAdaptor_Surface.hxx>
#include <ShapeAnalysis_Surface.hxx>
#include <TopoDS_Edge.hxx>

#include "engine/ZorEngineAccess.h"
#include "topology/ZorBody.h"

// Normals of a face along an edge, also of an edge that the face doesn't have but that lies on its surface.
class SupportNormals {
 public:
  SupportNormals(const TopoDS_Edge& iEdge, const TopoDS_Face& iFace);
  gp_XYZ At(double iParam, const gp_Pnt& iPoint);  // unit, as the face is oriented; null where the surface has none

 private:
  BRepAdaptor_Surface _Surface;
  Handle(Geom2d_Curve) _PCurve;
  Handle(ShapeAnalysis_Surface) _Feet;
  gp_Pnt2d _Foot;
  double _Sign;
  bool _HasFoot = false;
};

// The face of the skin along which the edge runs, as the skin turns it.
TopoDS_Face FindSupport(const ZorEdge* iEdge, const ZorBody* iSkin);
