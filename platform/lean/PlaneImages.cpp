/*
 * The constructor stores missing curves on the edges of planar faces and records each pair, from
 * which the destructor strips them again.
 */
#include "lean/PlaneImages.h"

#include <BRepAdaptor_Surface.hxx>
#include <BRepLib.hxx>
#include <BRep_Builder.hxx>
#include <BRep_Tool.hxx>
#include <Geom2d_Curve.hxx>
#include <TopExp_Explorer.hxx>
#include <TopoDS.hxx>

PlaneImages::PlaneImages(const TopoDS_Shape& ioShape) {
  for (TopExp_Explorer each(ioShape, TopAbs_FACE); each.More(); each.Next()) {
    const TopoDS_Face& face = TopoDS::Face(each.Current());
    if (BRepAdaptor_Surface(face, false).GetType() != GeomAbs_Plane) continue;
    for (TopExp_Explorer edge(face, TopAbs_EDGE); edge.More(); edge.Next()) {
      bool isStored = false;
      double first, last;
      // A curve stored already belongs to the shape, so it isn't recorded, or the destructor would
      // remove it too.
      if (BRep_Tool::CurveOnSurface(TopoDS::Edge(edge.Current()), face, first, last, &isStored).IsNull() || isStored) continue;
      BRepLib::BuildPCurveForEdgeOnPlane(TopoDS::Edge(edge.Current()), face);
      _Added.emplace_back(TopoDS::Edge(edge.Current()), face);
    }
  }
}

PlaneImages::~PlaneImages() {
  // A null curve removes the stored one, and the edge's own tolerance keeps that as it is.
  for (const auto& [edge, face] : _Added)
    BRep_Builder().UpdateEdge(edge, Handle(Geom2d_Curve)(), face, BRep_Tool::Tolerance(edge));
}
