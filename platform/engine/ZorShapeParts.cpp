/*
 * Takes engine shapes apart and answers simple questions about them: which parts they hold,
 * whether faces leave an edge open, which wire is the outer one. The lists by kind all come from
 * Collect, which gives each shape once, while PartsOf gives a part as often as it is met.
 * OuterWireOf relies on AreaWithin and the direction in which wires run.
 */
#include "engine/ZorShapeParts.h"

#include <BRepCheck_Analyzer.hxx>
#include <BRep_Builder.hxx>
#include <BRep_Tool.hxx>
#include <Geom2d_Line.hxx>
#include <TopExp.hxx>
#include <TopExp_Explorer.hxx>
#include <TopTools_DataMapOfShapeInteger.hxx>
#include <TopTools_IndexedMapOfShape.hxx>
#include <TopoDS.hxx>
#include <TopoDS_Iterator.hxx>
#include <algorithm>

static void AddParts(const TopoDS_Shape& iShape, std::vector<TopoDS_Shape>& ioParts) {
  if (iShape.IsNull()) return;
  // The kinds are numbered from compound down to vertex, so this holds for solids and everything
  // smaller. Just compounds and compsolids are opened.
  if (iShape.ShapeType() > TopAbs_COMPSOLID) return ioParts.push_back(iShape);
  for (TopoDS_Iterator part(iShape); part.More(); part.Next()) AddParts(part.Value(), ioParts);
}

std::vector<TopoDS_Shape> PartsOf(const TopoDS_Shape& iShape) {
  std::vector<TopoDS_Shape> parts;
  AddParts(iShape, parts);
  return parts;
}

TopoDS_Shape WithoutLooseEdges(const TopoDS_Shape& iShape) {
  const BRep_Builder make;
  TopoDS_Shape cleaned = iShape.EmptyCopied();
  bool isChanged = false;
  // Children are read without the orientation and place of the parent. The empty copy has both
  // already, and they would be applied twice.
  for (TopoDS_Iterator part(iShape, false, false); part.More(); part.Next()) {
    // Edges and vertices directly in a solid are loose; those in its shells are not looked at.
    const bool isLoose = iShape.ShapeType() == TopAbs_SOLID && part.Value().ShapeType() >= TopAbs_EDGE;
    const TopoDS_Shape own = part.Value().ShapeType() <= TopAbs_SOLID ? WithoutLooseEdges(part.Value()) : part.Value();
    isChanged = isChanged || isLoose || !own.IsSame(part.Value());
    if (!isLoose) make.Add(cleaned, own);
  }
  // An unchanged shape is returned itself, so callers and the level above can still tell it by
  // IsSame.
  return isChanged ? cleaned : iShape;
}

template <class Kind, class Cast>
static std::vector<Kind> Collect(const TopoDS_Shape& iShape, TopAbs_ShapeEnum iKind, const Cast& iCast) {
  // The map drops repeats whatever their orientation and keeps the order in which shapes are first
  // met. Its indices start at 1.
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

// The check must have been made on a shape that contains these faces.
TopTools_MapOfShape FindFaultyFaces(const BRepCheck_Analyzer& iCheck, const TopoDS_Shape& iShape) {
  TopTools_MapOfShape faulty;
  for (const TopoDS_Face& face : FacesIn(iShape))
    if (!iCheck.IsValid(face)) faulty.Add(face);
  return faulty;
}

bool HasFreeEdges(const TopoDS_Shape& iShape) {
  // Counts every occurrence of an edge, so a seam used twice by one face is not free. A box has
  // all 12 edges at 2; without one face, four of them drop to 1.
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

// Gives twice the signed area, as a sum of triangles from one fixed point. Each edge adds its own
// share, so the edges of a closed wire may come in any order. A unit square gives 2.
double AreaWithin(const std::vector<TopoDS_Shape>& iEdges, const TopoDS_Face& iForward) {
  double area = 0;
  gp_Pnt2d centre;
  bool isFirst = true;
  for (const TopoDS_Shape& edge : iEdges) {
    double from = 0, to = 0;
    const Handle(Geom2d_Curve) curve = BRep_Tool::CurveOnSurface(TopoDS::Edge(edge), iForward, from, to);
    if (curve.IsNull() || edge.Orientation() == TopAbs_INTERNAL) continue;
    if (edge.Orientation() == TopAbs_REVERSED) std::swap(from, to);
    gp_Pnt2d last = curve->Value(from);
    if (isFirst) centre = last;
    isFirst = false;
    // A line is exact in one step; any other curve is replaced by 20 chords.
    const int count = Handle(Geom2d_Line)::DownCast(curve).IsNull() ? 20 : 1;
    for (int i = 1; i <= count; i++) {
      const gp_Pnt2d next = curve->Value(from + i * (to - from) / count);
      area += gp_Vec2d(centre, last).Crossed(gp_Vec2d(centre, next));
      last = next;
    }
  }
  return area;
}

TopoDS_Wire OuterWireOf(const TopoDS_Face& iFace) {
  // Seen forward, the outer wire has a positive area and holes a negative one, so the largest
  // value marks the outer wire.
  const TopoDS_Face forward = TopoDS::Face(iFace.Oriented(TopAbs_FORWARD));
  const std::vector<TopoDS_Shape> wires = PartsOfKind(forward, TopAbs_WIRE);
  // A face without wires gives a null wire.
  if (wires.size() < 2) return wires.empty() ? TopoDS_Wire() : TopoDS::Wire(wires[0]);
  std::vector<double> areas;
  for (const TopoDS_Shape& wire : wires) {
    std::vector<TopoDS_Shape> edges;
    for (TopoDS_Iterator edge(wire); edge.More(); edge.Next()) edges.push_back(edge.Value());
    areas.push_back(AreaWithin(edges, forward));
  }
  return TopoDS::Wire(wires[static_cast<std::size_t>(std::ranges::max_element(areas) - areas.begin())]);
}
