/*
 * Integrates volume, centre and inertia over the faces of closed shells, each face adding the
 * signed cone between itself and one common apex. Both entry points go through Integrate, which
 * picks the apex from the bounding box and, for each face, the integration that suits its kind of
 * surface.
 */
#include "engine/VolumeProperties.h"

#include <BRepAdaptor_Surface.hxx>
#include <BRepBndLib.hxx>
#include <BRepGProp_Domain.hxx>
#include <BRepGProp_Face.hxx>
#include <BRepGProp_Vinert.hxx>
#include <BRepGProp_VinertGK.hxx>
#include <BRep_Tool.hxx>
#include <Bnd_Box.hxx>
#include <TopExp_Explorer.hxx>
#include <TopoDS.hxx>

// An offset surface is judged by the one it is offset from, at whatever depth. Bezier curves and
// all types after them in the engine's list count as splines.
static bool IsSweptFromSpline(const Adaptor3d_Surface& iSurface) {
  const GeomAbs_SurfaceType type = iSurface.GetType();
  if (type == GeomAbs_OffsetSurface) return IsSweptFromSpline(*iSurface.BasisSurface());
  return (type == GeomAbs_SurfaceOfExtrusion || type == GeomAbs_SurfaceOfRevolution) &&
         iSurface.BasisCurve()->GetType() >= GeomAbs_BezierCurve;
}
static bool IsSweptFromSpline(const TopoDS_Face& iFace) { return IsSweptFromSpline(BRepAdaptor_Surface(iFace, false)); }

static GProp_GProps Integrate(const TopoDS_Shape& iShape, double iPrecision, bool iIsVolumeAlone) {
  Bnd_Box box;
  BRepBndLib::Add(iShape, box, false);
  // A shape without geometry has no box to place the apex in, and gets empty properties.
  if (box.IsVoid()) return {};
  bool hasSwept = false;
  for (TopExp_Explorer face(iShape, TopAbs_FACE); face.More() && !hasSwept; face.Next())
    hasSwept = IsSweptFromSpline(TopoDS::Face(face.Current()));
  // Each face counts with the cone from a point to it. The middle makes the least errors, but where a cone is empty the
  // integration over swept faces may never end.
  const gp_Pnt apex = box.CornerMin().Translated(gp_Vec(box.CornerMin(), box.CornerMax()) * (hasSwept ? 1.31 : 0.5));
  // For a box from 0 to 10 the apex lies at 5 each way or, with swept faces, at 13.1, outside the
  // box.
  GProp_GProps whole(apex);
  for (TopExp_Explorer shell(iShape, TopAbs_SHELL); shell.More(); shell.Next()) {
    if (!BRep_Tool::IsClosed(shell.Current())) continue;
    for (TopExp_Explorer each(shell.Current(), TopAbs_FACE); each.More(); each.Next()) {
      const TopoDS_Face& face = TopoDS::Face(each.Current());
      // Internal and external faces bound nothing.
      if (face.Orientation() != TopAbs_FORWARD && face.Orientation() != TopAbs_REVERSED) continue;
      BRepGProp_Face integrand(face);
      BRepGProp_Domain border(face);
      // The adaptive integration can leave out centre and inertia, which is what makes FindVolume
      // quicker.
      if (IsSweptFromSpline(face))
        whole.Add(BRepGProp_VinertGK(integrand, border, apex, iPrecision, !iIsVolumeAlone, !iIsVolumeAlone));
      else
        whole.Add(BRepGProp_Vinert(integrand, border, apex, iPrecision));
    }
  }
  return whole;
}

GProp_GProps FindVolumeProperties(const TopoDS_Shape& iShape, double iPrecision) { return Integrate(iShape, iPrecision, false); }

double FindVolume(const TopoDS_Shape& iShape, double iPrecision) { return Integrate(iShape, iPrecision, true).Mass(); }
