/*
 * Replaces the surface of a swept face by a plane wherever FindSweptPlane finds one. The faces are
 * changed in place, so the shape handed in is altered although it is const, and each face keeps
 * its tolerance.
 */
#include "lean/SweptLines.h"

#include <BRepTools.hxx>
#include <BRep_Builder.hxx>
#include <BRep_Tool.hxx>
#include <Geom_Plane.hxx>
#include <Geom_SurfaceOfLinearExtrusion.hxx>
#include <Precision.hxx>
#include <TopExp_Explorer.hxx>
#include <TopoDS.hxx>
#include <gp_Pln.hxx>

#include "offset/MovedSheet.h"

// Null where the curve bends out of a plane along the sweep, or turns back there.
static Handle(Geom_Plane) FindSweptPlane(const TopoDS_Face& iFace) {
  constexpr int steps = 16;
  const auto swept = Handle(Geom_SurfaceOfLinearExtrusion)::DownCast(BRep_Tool::Surface(iFace));
  if (swept.IsNull()) return {};
  ParamBox box{};
  BRepTools::UVBounds(iFace, box.LowU, box.HighU, box.LowV, box.HighV);
  const Handle(Geom_Curve) curve = swept->BasisCurve();
  const gp_Pnt first = curve->Value(box.LowU);
  const gp_Vec along(first, curve->Value(box.HighU)), normal = along ^ gp_Vec(swept->Direction());
  // A curve that closes, or whose ends lie along the sweep from each other, gives no normal.
  if (normal.Magnitude() < Precision::Confusion()) return {};
  const gp_Pln plane(gp_Ax3(first, normal, along));
  const gp_Vec across = gp_Vec(swept->Direction()) ^ normal;
  gp_Pnt last = first;
  for (int k = 1; k <= steps; ++k) {
    const gp_Pnt next = curve->Value(box.LowU + (box.HighU - box.LowU) * k / steps);
    // Each of the 16 steps has to stay within 1e-7 of the plane and lead forwards across the
    // sweep, or the swept face would fold back over itself there.
    if (plane.Distance(next) > Precision::Confusion() || gp_Vec(last, next) * across <= 0) return {};
    last = next;
  }
  return new Geom_Plane(plane);
}

void FlattenSweptLines(const TopoDS_Shape& iPrism) {
  for (TopExp_Explorer each(iPrism, TopAbs_FACE); each.More(); each.Next()) {
    const TopoDS_Face& face = TopoDS::Face(each.Current());
    if (const Handle(Geom_Plane) plane = FindSweptPlane(face); !plane.IsNull())
      BRep_Builder().UpdateFace(face, plane, {}, BRep_Tool::Tolerance(face));
  }
}
