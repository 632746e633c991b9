#include "lean/SweptLines.h"

#include <BRepTools.hxx>
#include <BRep_Builder.hxx>
#include <BRep_Tool.hxx>
#include <Geom_Plane.hxx>
#include <Geom_SurfaceOfLinearExtrusion.hxx>
#include <Precision.hxx>
#include <TopExp_Explorer.hxx>
#include <TopoDS.hxx>
#include <gp_Lin.hxx>

#include "offset/MovedSheet.h"

// Null where the curve bends.
static Handle(Geom_Plane) FindSweptPlane(const TopoDS_Face& iFace) {
  constexpr int steps = 16;
  const auto swept = Handle(Geom_SurfaceOfLinearExtrusion)::DownCast(BRep_Tool::Surface(iFace));
  if (swept.IsNull()) return {};
  ParamBox box{};
  BRepTools::UVBounds(iFace, box.LowU, box.HighU, box.LowV, box.HighV);
  const Handle(Geom_Curve) curve = swept->BasisCurve();
  const gp_Pnt first = curve->Value(box.LowU);
  const gp_Vec along(first, curve->Value(box.HighU)), normal = along ^ gp_Vec(swept->Direction());
  if (normal.Magnitude() < Precision::Confusion()) return {};
  const gp_Lin line(first, along);
  for (int k = 1; k < steps; ++k)
    if (line.Distance(curve->Value(box.LowU + (box.HighU - box.LowU) * k / steps)) > Precision::Confusion()) return {};
  return new Geom_Plane(gp_Ax3(first, normal, along));
}

void FlattenSweptLines(const TopoDS_Shape& iPrism) {
  for (TopExp_Explorer each(iPrism, TopAbs_FACE); each.More(); each.Next()) {
    const TopoDS_Face& face = TopoDS::Face(each.Current());
    if (const Handle(Geom_Plane) plane = FindSweptPlane(face); !plane.IsNull())
      BRep_Builder().UpdateFace(face, plane, {}, BRep_Tool::Tolerance(face));
  }
}
