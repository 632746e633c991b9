#pragma once

#include <BRepTopAdaptor_FClass2d.hxx>
#include <TopoDS_Face.hxx>
#include <gp_Pln.hxx>
#include <memory>
#include <vector>

#include "system/ZorExport.h"

// The border of a face on a plane, to ask for many points whether they lie inside. Beside curved edges the engine answers, which
// takes much longer.
class ZorPlatformAPI FlatBorder {
 public:
  explicit FlatBorder(const TopoDS_Face& iFace);
  const gp_Pln& GetPlane() const { return _Plane; }
  bool IsInside(const gp_XY& iPlace);  // in the plane's parameters; what lies on the border doesn't

 private:
  struct Segment {
    gp_XY From, To;
    double Bulge;  // how far the edge may leave it
  };
  TopoDS_Face _Face;
  gp_Pln _Plane;
  std::vector<Segment> _Segments;
  std::unique_ptr<BRepTopAdaptor_FClass2d> _Exact;
};
