#include "engine/ZorShapeParts.h"

#include <BRep_Tool.hxx>
#include <TopExp.hxx>
#include <TopExp_Explorer.hxx>
#include <TopTools_DataMapOfShapeInteger.hxx>
#include <TopTools_IndexedMapOfShape.hxx>
#include <TopoDS.hxx>
#include <TopoDS_Iterator.hxx>

static void AddParts(const TopoDS_Shape& iShape, std::vector<TopoDS_Shape>& ioParts) {
  if (iShape.IsNull()) return;
  if (iShape.ShapeType() > TopAbs_COMPSOLID) return ioParts.push_back(iShape);
  for (TopoDS_Iterator part(iShape); part.More(); part.Next()) AddParts(part.Value(), ioParts);
}

std::vector<TopoDS_Shape> PartsOf(const TopoDS_Shape& iShape) {
  std::vector<TopoDS_Shape> parts;
  AddParts(iShape, parts);
  return parts;
}

template <class Kind, class Cast>
static std::vector<Kind> Collect(const TopoDS_Shape& iShape, TopAbs_ShapeEnum iKind, const Cast& iCast) {
  TopTools_IndexedMapOfShape found;
  if (!iShape.IsNull()) TopExp::MapShapes(iShape, iKind, found);
  std::vector<Kind> kept;
  kept.reserve(static_cast<std::size_t>(found.Size()));
  for (int i = 1; i <= found.Size(); i++) kept.push_back(iCast(found(i)));
  return kept;
}

std::vector<TopoDS_Face> FacesIn(const TopoDS_Shape& iShape) {
  return Collect<TopoDS_Face>(iShape, TopAbs_FACE, [](const TopoDS_Shape& iFace) { return TopoDS::Face(iFace); });
}

std::vector<TopoDS_Edge> EdgesIn(const TopoDS_Shape& iShape) {
  return Collect<TopoDS_Edge>(iShape, TopAbs_EDGE, [](const TopoDS_Shape& iEdge) { return TopoDS::Edge(iEdge); });
}

std::vector<TopoDS_Shape> PartsOfKind(const TopoDS_Shape& iShape, TopAbs_ShapeEnum iKind) {
  return Collect<TopoDS_Shape>(iShape, iKind, [](const TopoDS_Shape& iPart) { return iPart; });
}

bool HasFreeEdges(const TopoDS_Shape& iShape) {
  TopTools_DataMapOfShapeInteger uses;
  for (const TopoDS_Face& face : FacesIn(iShape))
    for (TopExp_Explorer edge(face, TopAbs_EDGE); edge.More(); edge.Next()) {
      if (edge.Current().Orientation() == TopAbs_INTERNAL) continue;  // a line inside a face
      if (BRep_Tool::Degenerated(TopoDS::Edge(edge.Current()))) continue;
      if (int* const count = uses.ChangeSeek(edge.Current()))
        ++*count;
      else
        uses.Bind(edge.Current(), 1);
    }
  for (TopTools_DataMapOfShapeInteger::Iterator use(uses); use.More(); use.Next())
    if (use.Value() == 1) return true;
  return false;
}
