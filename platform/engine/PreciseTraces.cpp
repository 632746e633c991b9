#include "engine/PreciseTraces.h"

#include <Adaptor3d_CurveOnSurface.hxx>
#include <BRepAdaptor_Curve.hxx>
#include <BRepAdaptor_Surface.hxx>
#include <BRepBuilderAPI_Copy.hxx>
#include <BRepCheck_Analyzer.hxx>
#include <BRepLib_ValidateEdge.hxx>
#include <BRep_Builder.hxx>
#include <BRep_TEdge.hxx>
#include <BRep_TVertex.hxx>
#include <BRep_Tool.hxx>
#include <Geom2dAdaptor_Curve.hxx>
#include <Geom_Plane.hxx>
#include <Precision.hxx>
#include <ShapeConstruct_ProjectCurveOnSurface.hxx>
#include <TopExp.hxx>
#include <TopTools_IndexedDataMapOfShapeListOfShape.hxx>
#include <TopTools_ListOfShape.hxx>
#include <TopTools_MapOfShape.hxx>
#include <TopoDS.hxx>
#include <algorithm>
#include <cmath>

#include "engine/ZorShapeParts.h"

namespace {

double MeasureGap(const TopoDS_Edge& iEdge, const TopoDS_Face& iFace, const Handle(Geom2d_Curve) & iTrace) {
  const Handle(Adaptor3d_Curve) inSpace = new BRepAdaptor_Curve(iEdge);
  const Handle(Adaptor2d_Curve2d) inPlane = new Geom2dAdaptor_Curve(iTrace, inSpace->FirstParameter(), inSpace->LastParameter());
  BRepLib_ValidateEdge check(inSpace, new Adaptor3d_CurveOnSurface(inPlane, new BRepAdaptor_Surface(iFace, false)), true);
  check.Process();
  double gap = 0;
  check.UpdateTolerance(gap);
  return gap;
}

// On periodic surfaces in the same turn as the old one.
Handle(Geom2d_Curve) DrawTrace(const TopoDS_Edge& iEdge, const TopoDS_Face& iFace, const Handle(Geom2d_Curve) & iOld) {
  const Handle(Geom_Surface) surface = BRep_Tool::Surface(iFace);
  ShapeConstruct_ProjectCurveOnSurface projector;
  projector.Init(surface, Precision::Confusion());
  double from = 0, to = 0;
  Handle(Geom_Curve) curve = BRep_Tool::Curve(iEdge, from, to);
  Handle(Geom2d_Curve) trace;
  if (!projector.Perform(curve, from, to, trace) || trace.IsNull()) return {};
  const gp_Vec2d way(trace->Value((from + to) / 2), iOld->Value((from + to) / 2));
  const auto turnsOf = [](double iWay, double iPeriod) { return iPeriod * std::round(iWay / iPeriod); };
  const gp_Vec2d turn(surface->IsUPeriodic() ? turnsOf(way.X(), surface->UPeriod()) : 0,
                      surface->IsVPeriodic() ? turnsOf(way.Y(), surface->VPeriod()) : 0);
  if (turn.Magnitude() > 0) trace->Translate(turn);
  return trace;
}

// True when one of its curves on surfaces is better now. The edge then has the tolerance that it needs.
bool Redraw(const TopoDS_Edge& ioEdge, const TopTools_ListOfShape& iFaces) {
  double from = 0, to = 0, need = Precision::Confusion();
  bool isBetter = false;
  for (const TopoDS_Shape& shape : iFaces) {
    const TopoDS_Face& face = TopoDS::Face(shape);
    if (BRep_Tool::IsClosed(ioEdge, face)) return false;
  }
  for (const TopoDS_Shape& shape : iFaces) {
    const TopoDS_Face& face = TopoDS::Face(shape);
    const Handle(Geom2d_Curve) old = BRep_Tool::CurveOnSurface(ioEdge, face, from, to);
    if (old.IsNull()) return false;
    double gap = MeasureGap(ioEdge, face, old);
    if (gap > Precision::Confusion() && !BRep_Tool::Surface(face)->IsKind(STANDARD_TYPE(Geom_Plane)))
      if (const Handle(Geom2d_Curve) trace = DrawTrace(ioEdge, face, old); !trace.IsNull())
        if (const double left = MeasureGap(ioEdge, face, trace); left < gap / 2) {
          BRep_Builder().UpdateEdge(ioEdge, trace, face, 0);
          BRep_Builder().Range(ioEdge, face, from, to);
          gap = left;
          isBetter = true;
        }
    need = std::max(need, gap);
  }
  if (isBetter) Handle(BRep_TEdge)::DownCast(ioEdge.TShape())->Tolerance(need);
  return isBetter;
}

// A vertex covers the ends of its edges.
double FindNeed(const TopoDS_Vertex& iVertex, const TopTools_ListOfShape& iEdges) {
  constexpr double slack = 1.01;
  const gp_Pnt point = BRep_Tool::Pnt(iVertex);
  double need = Precision::Confusion();
  for (const TopoDS_Shape& shape : iEdges) {
    const TopoDS_Edge edge = TopoDS::Edge(shape.Oriented(TopAbs_FORWARD));
    if (BRep_Tool::Degenerated(edge)) return BRep_Tool::Tolerance(iVertex);
    const BRepAdaptor_Curve curve(edge);
    double gap = 0;
    if (TopExp::FirstVertex(edge).IsSame(iVertex)) gap = point.Distance(curve.Value(curve.FirstParameter()));
    if (TopExp::LastVertex(edge).IsSame(iVertex)) gap = std::max(gap, point.Distance(curve.Value(curve.LastParameter())));
    need = std::max(need, slack * (gap + BRep_Tool::Tolerance(edge)));
  }
  return need;
}

}  // namespace

TopoDS_Shape DrawTracesPrecisely(const TopoDS_Shape& iShape) {
  const auto isRough = [](const TopoDS_Edge& iEdge) {
    return BRep_Tool::Tolerance(iEdge) > 1.5 * Precision::Confusion() && !BRep_Tool::Degenerated(iEdge) &&
           BRep_Tool::SameParameter(iEdge) && BRep_Tool::SameRange(iEdge);
  };
  if (std::ranges::none_of(EdgesIn(iShape), isRough)) return iShape;
  const TopoDS_Shape copy = BRepBuilderAPI_Copy(iShape, false, false).Shape();
  TopTools_IndexedDataMapOfShapeListOfShape faces, edges;
  TopExp::MapShapesAndUniqueAncestors(copy, TopAbs_EDGE, TopAbs_FACE, faces);
  TopExp::MapShapesAndUniqueAncestors(copy, TopAbs_VERTEX, TopAbs_EDGE, edges);
  TopTools_MapOfShape ends;
  for (const TopoDS_Edge& edge : EdgesIn(copy))
    if (isRough(edge) && faces.Contains(edge) && Redraw(edge, faces.FindFromKey(edge)))
      for (const TopoDS_Shape& end : PartsOfKind(edge, TopAbs_VERTEX)) ends.Add(end);
  if (ends.IsEmpty()) return iShape;
  for (TopTools_MapOfShape::Iterator end(ends); end.More(); end.Next()) {
    const TopoDS_Vertex& vertex = TopoDS::Vertex(end.Value());
    const double need = FindNeed(vertex, edges.FindFromKey(vertex));
    if (need < BRep_Tool::Tolerance(vertex)) Handle(BRep_TVertex)::DownCast(vertex.TShape())->Tolerance(need);
  }
  return BRepCheck_Analyzer(copy).IsValid() ? copy : iShape;
}
