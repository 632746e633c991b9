#include "judge/FileCheck.h"

#include <BRepAdaptor_Surface.hxx>
#include <BRepBuilderAPI_Copy.hxx>
#include <BRepCheck_Analyzer.hxx>
#include <BRep_Tool.hxx>
#include <Precision.hxx>
#include <ShapeBuild_Edge.hxx>
#include <ShapeFix_Shape.hxx>
#include <ShapeFix_ShapeTolerance.hxx>
#include <TopoDS.hxx>
#include <TopoDS_Face.hxx>
#include <algorithm>

#include "engine/ZorShapeParts.h"

bool StaysInFile(const TopoDS_Shape& iFace) {
  constexpr double precise = 1e-5;
  const auto countEdges = [](const TopoDS_Shape& iShape) { return EdgesIn(iShape).size(); };
  const TopoDS_Shape copy = BRepBuilderAPI_Copy(iFace, true, false);  // healing moves curves by whole turns
  // A file tells neither tolerances nor how edges run on a plane. On other faces they are drawn anew where they miss the edge.
  const TopoDS_Face& face = TopoDS::Face(copy);
  const bool isPlane = BRepAdaptor_Surface(face, false).GetType() == GeomAbs_Plane;
  for (const TopoDS_Edge& edge : EdgesIn(face))
    if (isPlane || BRep_Tool::Tolerance(edge) > precise) ShapeBuild_Edge().RemovePCurve(edge, face);
  ShapeFix_ShapeTolerance().SetTolerance(copy, Precision::Confusion());
  ShapeFix_Shape healing(copy);
  healing.SetPrecision(Precision::Confusion());
  healing.SetMaxTolerance(1);
  healing.Perform();
  return countEdges(healing.Shape()) == countEdges(iFace) && BRepCheck_Analyzer(healing.Shape()).IsValid();
}

bool HidesGapsFromFile(const TopoDS_Shape& iFace, double iWidth, const std::function<bool(const TopoDS_Edge&)>& iIsOld) {
  const auto isWide = [&](const TopoDS_Edge& iEdge) { return BRep_Tool::Tolerance(iEdge) > iWidth && !iIsOld(iEdge); };
  const bool isTurned = BRepAdaptor_Surface(TopoDS::Face(iFace), false).GetType() == GeomAbs_SurfaceOfRevolution;
  return (isTurned || std::ranges::any_of(EdgesIn(iFace), isWide)) && !StaysInFile(iFace);
}
