#include "cut/ZorSliverFaces.h"

#include <BRepAdaptor_Curve.hxx>
#include <BRepBuilderAPI_Sewing.hxx>
#include <BRepCheck_Analyzer.hxx>
#include <BRepGProp.hxx>
#include <BRepTools_ReShape.hxx>
#include <BRep_Tool.hxx>
#include <GProp_GProps.hxx>
#include <TopExp.hxx>
#include <TopExp_Explorer.hxx>
#include <TopTools_IndexedDataMapOfShapeListOfShape.hxx>
#include <TopTools_IndexedMapOfShape.hxx>
#include <TopoDS.hxx>
#include <algorithm>
#include <cmath>
#include <utility>

#include "engine/ZorEngineAccess.h"
#include "engine/ZorShapeParts.h"

namespace {

// Most faces are wide by their border alone; of the others, strips round a bar say, the area tells.
bool IsSliver(const TopoDS_Face& iFace, double iWidth) {
  constexpr int pieces = 4;  // of an edge
  gp_XYZ across;
  double length = 0;
  gp_Pnt origin;
  bool isFirst = true;
  for (TopExp_Explorer each(iFace, TopAbs_EDGE); each.More(); each.Next()) {
    const TopoDS_Edge& edge = TopoDS::Edge(each.Current());
    if (BRep_Tool::Degenerated(edge)) continue;
    const BRepAdaptor_Curve curve(edge);
    const double low = curve.FirstParameter(), step = (curve.LastParameter() - low) / pieces;
    gp_Pnt last = curve.Value(low);
    if (std::exchange(isFirst, false)) origin = last;
    for (int piece = 1; piece <= pieces; piece++) {
      const gp_Pnt next = curve.Value(low + piece * step);
      across += SignOf(edge) * (last.XYZ() - origin.XYZ()).Crossed(next.XYZ() - origin.XYZ());
      length += last.Distance(next);
      last = next;
    }
  }
  if (across.Modulus() >= iWidth * length) return false;
  GProp_GProps area;
  BRepGProp::SurfaceProperties(iFace, area);
  return 2 * std::abs(area.Mass()) < iWidth * length;
}

}  // namespace

ZorBody* ZorCloseSlivers(ZorTopData* iTopData, ZorBody* iSolid, const ZorBody* iOrigin) {
  const double width = iSolid->GetFactory()->GetResolution();
  ZorBody* result = nullptr;
  CallEngine("slivers", [&] {
    std::vector<TopoDS_Shape> slivers;
    for (const ZorFace* const face : iSolid->GetCells<ZorFace>())
      if (!iOrigin->Contains(face) && IsSliver(TopoDS::Face(ShapeOf(face)), width)) slivers.push_back(ShapeOf(face));
    if (slivers.empty()) return;
    const TopoDS_Shape& solid = ShapeOf(iSolid);
    TopTools_IndexedDataMapOfShapeListOfShape facesOfVertices;
    TopExp::MapShapesAndAncestors(solid, TopAbs_VERTEX, TopAbs_FACE, facesOfVertices);
    TopTools_IndexedMapOfShape beside;
    for (const TopoDS_Shape& sliver : slivers)
      for (TopExp_Explorer vertex(sliver, TopAbs_VERTEX); vertex.More(); vertex.Next())
        for (const TopoDS_Shape& face : facesOfVertices.FindFromKey(vertex.Current()))
          if (std::ranges::none_of(slivers, [&](const TopoDS_Shape& other) { return other.IsSame(face); })) beside.Add(face);
    const std::vector<TopoDS_Shape> around(beside.cbegin(), beside.cend());

    BRepBuilderAPI_Sewing sewing(2 * width);  // a triangle is twice as wide at its foot
    for (const TopoDS_Shape& face : around) sewing.Add(face);
    sewing.Perform();
    const Handle(BRepTools_ReShape) exchange = new BRepTools_ReShape;
    for (const TopoDS_Shape& face : around)
      if (sewing.IsModified(face)) exchange->Replace(face, sewing.Modified(face).Oriented(face.Orientation()));
    for (const TopoDS_Shape& sliver : slivers) exchange->Remove(sliver);
    // Sewing leaves poles in the place of edges that it has closed. No surface has one there, and no mesh covers the face then.
    TopTools_IndexedMapOfShape known;
    for (const TopoDS_Shape& face : around) TopExp::MapShapes(face, TopAbs_EDGE, known);
    for (const TopoDS_Shape& face : around)
      for (const TopoDS_Edge& edge : EdgesIn(sewing.Modified(face)))
        if (BRep_Tool::Degenerated(edge) && !known.Contains(edge)) exchange->Remove(edge);
    const TopoDS_Shape closed = exchange->Apply(solid);
    if (closed.IsNull() || HasFreeEdges(closed)) return;
    const auto image = [&](const TopoDS_Shape& old, TopTools_ListOfShape& images) {
      const TopoDS_Shape now = exchange->Value(sewing.ModifiedSubShape(old));
      if (!now.IsNull() && !now.IsSame(old)) images.Append(now);
    };
    ZorTemporary<ZorBody> made(ImportResult(iSolid->GetFactory(), closed, {iSolid}, {image, {}}, {}, iTopData->GetJournal()));
    // Asked of our own cells: what sewing has bent by its tolerance the engine takes as it is, but not always what these make of
    // it.
    if (BRepCheck_Analyzer(ShapeOf(made.get())).IsValid()) result = made.release();
  });
  return result;
}
