#include "engine/PreciseTraces.h"

#include <BRepAdaptor_Curve.hxx>
#include <BRepAdaptor_Surface.hxx>
#include <BRepBuilderAPI_Copy.hxx>
#include <BRepCheck_Analyzer.hxx>
#include <BRep_Builder.hxx>
#include <BRep_CurveRepresentation.hxx>
#include <BRep_ListOfCurveRepresentation.hxx>
#include <BRep_TEdge.hxx>
#include <BRep_TVertex.hxx>
#include <BRep_Tool.hxx>
#include <Geom2dAdaptor_Curve.hxx>
#include <Geom_Plane.hxx>
#include <Precision.hxx>
#include <TColStd_Array1OfReal.hxx>
#include <TopExp.hxx>
#include <TopTools_IndexedDataMapOfShapeListOfShape.hxx>
#include <TopTools_IndexedMapOfShape.hxx>
#include <TopTools_ListOfShape.hxx>
#include <TopTools_MapOfShape.hxx>
#include <TopoDS.hxx>
#include <algorithm>
#include <array>
#include <cmath>
#include <optional>
#include <utility>
#include <vector>

#include "engine/SurfaceMeeting.h"
#include "engine/SurfaceTrace.h"
#include "engine/ZorShapeParts.h"

namespace {

// Also between the places through which a trace was drawn: readers of files, and the engine's checks, may look at these alone.
double MeasureGap(const TopoDS_Edge& iEdge, const TopoDS_Face& iFace, const Handle(Geom2d_Curve) & iTrace) {
  const BRepAdaptor_Curve inSpace(iEdge);
  const Geom2dAdaptor_Curve inPlane(iTrace, inSpace.FirstParameter(), inSpace.LastParameter());
  const Handle(Geom_Surface) surface = BRep_Tool::Surface(iFace);
  TColStd_Array1OfReal bends(1, inPlane.NbIntervals(GeomAbs_C3) + 1);
  inPlane.Intervals(bends, GeomAbs_C3);
  constexpr int fewest = 4, least = 32;
  const int pieces = std::max(fewest, least / (bends.Length() - 1));
  double gap = 0;
  for (int bend = 1; bend < bends.Length(); ++bend)
    for (int i = 0; i <= pieces; ++i) {
      const double parameter = bends(bend) + (bends(bend + 1) - bends(bend)) * i / pieces;
      const gp_Pnt2d place = inPlane.Value(parameter);
      gap = std::max(gap, surface->Value(place.X(), place.Y()).Distance(inSpace.Value(parameter)));
    }
  return gap;
}

// On periodic surfaces in the same turn as the old one.
Handle(Geom2d_Curve) DrawTrace(const TopoDS_Edge& iEdge, const TopoDS_Face& iFace, const Handle(Geom2d_Curve) & iOld) {
  const Handle(Geom_Surface) surface = BRep_Tool::Surface(iFace);
  double from = 0, to = 0;
  const Handle(Geom_Curve) curve = BRep_Tool::Curve(iEdge, from, to);
  const Handle(Geom2d_Curve) trace = TraceOnSurface(new ShapeAnalysis_Surface(surface), curve, from, to);
  if (trace.IsNull()) return {};
  const gp_Vec2d way(trace->Value((from + to) / 2), iOld->Value((from + to) / 2));
  const auto turnsOf = [](double iWay, double iPeriod) { return iPeriod * std::round(iWay / iPeriod); };
  const gp_Vec2d turn(surface->IsUPeriodic() ? turnsOf(way.X(), surface->UPeriod()) : 0,
                      surface->IsVPeriodic() ? turnsOf(way.Y(), surface->VPeriod()) : 0);
  if (turn.Magnitude() > 0) trace->Translate(turn);
  return trace;
}

// Whether an edge tells a tolerance beyond the finest one, or would need it.
bool IsRough(const TopoDS_Edge& iEdge, const TopTools_ListOfShape& iFaces) {
  if (BRep_Tool::Degenerated(iEdge) || !BRep_Tool::SameParameter(iEdge) || !BRep_Tool::SameRange(iEdge)) return false;
  if (BRep_Tool::Tolerance(iEdge) > 1.5 * Precision::Confusion()) return true;
  return std::ranges::any_of(iFaces, [&](const TopoDS_Shape& iFace) {
    const TopoDS_Face& face = TopoDS::Face(iFace);
    if (BRep_Tool::Surface(face)->IsKind(STANDARD_TYPE(Geom_Plane))) return false;
    double from = 0, to = 0;
    const Handle(Geom2d_Curve) trace = BRep_Tool::CurveOnSurface(iEdge, face, from, to);
    return !trace.IsNull() && MeasureGap(iEdge, face, trace) > 10 * Precision::Confusion();
  });
}

// Asked to draw every trace that can be better, or to settle for the tolerance that it needs. True when something has changed.
enum class Aim { Traces, Tolerance };
bool Redraw(const TopoDS_Edge& ioEdge, const TopTools_ListOfShape& iFaces, Aim iAim) {
  constexpr double slack = 1.5;  // the engine measures at other places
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
    need = std::max(need, slack * gap);
  }
  isBetter = isBetter || (iAim == Aim::Tolerance && need < BRep_Tool::Tolerance(ioEdge));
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

// Lets new edges lie on both surfaces beside them, and begin and end where these meet the next ones.
class MeetingDrawer {
 public:
  MeetingDrawer(const TopoDS_Shape& ioNew, const TopoDS_Shape& iOld) {
    TopExp::MapShapes(iOld, _Old);
    TopExp::MapShapesAndUniqueAncestors(ioNew, TopAbs_EDGE, TopAbs_FACE, _Faces);
    TopExp::MapShapesAndUniqueAncestors(ioNew, TopAbs_VERTEX, TopAbs_EDGE, _Edges);
    for (int i = 1; i <= _Edges.Extent(); ++i) {
      const TopoDS_Vertex& corner = TopoDS::Vertex(_Edges.FindKey(i));
      _Before.push_back({BRep_Tool::Tolerance(corner), FindNeed(corner, _Edges(i))});
    }
  }

  void Run() {
    for (int i = 1; i <= _Edges.Extent(); ++i) MoveCorner(TopoDS::Vertex(_Edges.FindKey(i)), _Edges(i));
    for (int i = 1; i <= _Faces.Extent(); ++i) Draw(TopoDS::Edge(_Faces.FindKey(i).Oriented(TopAbs_FORWARD)), _Faces(i));
    while (TakeBack(FindFaulty())) continue;
  }

 private:
  static constexpr double Rough = 1e-6;

  // As it was.
  struct OldEdge {
    TopoDS_Edge Edge;
    double Tolerance;
    BRep_ListOfCurveRepresentation Curves;
  };
  struct OldCorner {
    TopoDS_Vertex Vertex;
    gp_Pnt Point;
  };

  void MoveCorner(const TopoDS_Vertex& ioCorner, const TopTools_ListOfShape& iEdges) {
    const double need = Before(ioCorner).Need;
    if (_Old.Contains(ioCorner) || need <= Rough) return;
    const gp_Pnt old = BRep_Tool::Pnt(ioCorner);
    double gap = 0;
    std::vector<SurfacePlace> surfaces;
    TopTools_MapOfShape met;
    for (const TopoDS_Shape& shape : iEdges) {
      const TopoDS_Edge& edge = TopoDS::Edge(shape);
      const TopTools_ListOfShape* const faces = _Faces.Seek(edge);
      if (!faces || BRep_Tool::Degenerated(edge)) return;
      gap = std::max(gap, BRepAdaptor_Curve(edge).Value(BRep_Tool::Parameter(ioCorner, edge)).Distance(old));
      double from = 0, to = 0;
      for (const TopoDS_Shape& face : *faces)
        if (const Handle(Geom2d_Curve) trace = BRep_Tool::CurveOnSurface(edge, TopoDS::Face(face), from, to);
            !trace.IsNull() && met.Add(face))
          surfaces.push_back({BRep_Tool::Surface(TopoDS::Face(face)), trace->Value(BRep_Tool::Parameter(ioCorner, edge))});
    }
    const std::optional<MeetingPoint> meeting = FindMeetingPoint(surfaces, old);
    // Where surfaces miss each other, edges that end in one place tell more.
    if (!meeting || meeting->Point.Distance(old) > 10 * need || (meeting->Off > Rough && gap <= Rough)) return;
    _Corners.push_back({ioCorner, old});
    Move(ioCorner, meeting->Point);
  }

  void Draw(const TopoDS_Edge& ioEdge, const TopTools_ListOfShape& iFaces) {
    if (_Old.Contains(ioEdge) || iFaces.Extent() != 2 || BRep_Tool::Degenerated(ioEdge) || !BRep_Tool::SameParameter(ioEdge) ||
        !BRep_Tool::SameRange(ioEdge))
      return;
    const TopoDS_Vertex corners[2] = {TopExp::FirstVertex(ioEdge), TopExp::LastVertex(ioEdge)};
    if (corners[0].IsNull() || corners[1].IsNull()) return;
    const std::array<gp_Pnt, 2> ends = {BRep_Tool::Pnt(corners[0]), BRep_Tool::Pnt(corners[1])};
    const OldEdge old{ioEdge, BRep_Tool::Tolerance(ioEdge), CopyCurves(ioEdge)};
    if (old.Tolerance <= Rough) {
      if (FindGap(ioEdge, ends) <= Rough) return;
      _Drawn.push_back(old);
      if (Trim(ioEdge, ends) && FindGap(ioEdge, ends) <= Rough) return;
    }
    const TopoDS_Face &first = TopoDS::Face(iFaces.First()), &second = TopoDS::Face(iFaces.Last());
    if (const std::optional<MeetingLine> line = FindMeetingLine(ioEdge, first, second, ends)) {
      constexpr double slack = 1.05;
      const BRep_Builder make;
      make.UpdateEdge(ioEdge, line->Curve, 0);
      make.UpdateEdge(ioEdge, line->Traces[0], first, 0);
      make.UpdateEdge(ioEdge, line->Traces[1], second, 0);
      make.Range(ioEdge, 0, line->Length);
      Handle(BRep_TEdge)::DownCast(ioEdge.TShape())
          ->Tolerance(std::max({Precision::Confusion(), slack * MeasureGap(ioEdge, first, line->Traces[0]),
                                slack * MeasureGap(ioEdge, second, line->Traces[1])}));
    } else {
      Trim(ioEdge, ends);
      Redraw(ioEdge, iFaces, Aim::Tolerance);
    }
    _Drawn.push_back(old);
  }

  static double FindGap(const TopoDS_Edge& iEdge, const std::array<gp_Pnt, 2>& iEnds) {
    const BRepAdaptor_Curve curve(iEdge);
    return std::max(curve.Value(curve.FirstParameter()).Distance(iEnds[0]),
                    curve.Value(curve.LastParameter()).Distance(iEnds[1]));
  }

  // To beside its corners, as the readers of files do.
  static bool Trim(const TopoDS_Edge& ioEdge, const std::array<gp_Pnt, 2>& iEnds) {
    double range[2], least = -Precision::Infinite(), most = Precision::Infinite();
    BRep_Tool::Range(ioEdge, range[0], range[1]);
    const double old[2] = {range[0], range[1]};
    const auto fitCurve = [&](const auto& iCurve) {
      if (iCurve.IsNull() || iCurve->IsPeriodic()) return;
      least = std::max(least, iCurve->FirstParameter());
      most = std::min(most, iCurve->LastParameter());
    };
    for (const Handle(BRep_CurveRepresentation) & curve : Handle(BRep_TEdge)::DownCast(ioEdge.TShape())->Curves()) {
      if (curve->IsCurve3D()) fitCurve(curve->Curve3D());
      if (curve->IsCurveOnSurface()) fitCurve(curve->PCurve());
    }
    const BRepAdaptor_Curve curve(ioEdge);
    constexpr int steps = 5;
    for (const int end : {0, 1})
      for (int step = 0; step < steps; ++step) {
        gp_Pnt point;
        gp_Vec way;
        curve.D1(range[end], point, way);
        if (way.SquareMagnitude() < gp::Resolution()) return false;
        range[end] = std::clamp(range[end] + gp_Vec(point, iEnds[end]) * way / way.SquareMagnitude(), least, most);
      }
    if (range[1] - range[0] < (old[1] - old[0]) / 2 || (range[0] == old[0] && range[1] == old[1])) return false;
    BRep_Builder().Range(ioEdge, range[0], range[1]);
    return true;
  }

  // Corners that have become rougher, and faces that aren't sound.
  TopTools_MapOfShape FindFaulty() const {
    TopTools_MapOfShape faulty, met;
    const auto check = [&](const TopoDS_Shape& iEdge) {
      for (const TopoDS_Shape& corner : PartsOfKind(iEdge, TopAbs_VERTEX))
        if (met.Add(corner) && !FitCorner(TopoDS::Vertex(corner))) faulty.Add(corner);
    };
    const auto checkFaces = [&](const TopoDS_Shape& iEdge) {
      for (const TopoDS_Shape& face : _Faces.FindFromKey(iEdge))
        if (met.Add(face) && !BRepCheck_Analyzer(face).IsValid()) faulty.Add(face);
    };
    for (const OldEdge& old : _Drawn) check(old.Edge);
    for (const OldCorner& old : _Corners) std::ranges::for_each(_Edges.FindFromKey(old.Vertex), check);
    for (const OldEdge& old : _Drawn) checkFaces(old.Edge);
    for (const OldCorner& old : _Corners) std::ranges::for_each(_Edges.FindFromKey(old.Vertex), checkFaces);
    return faulty;
  }

  // Corners first: edges are drawn anew to their old places. False when nothing is left to take back.
  bool TakeBack(const TopTools_MapOfShape& iFaulty) {
    const auto isFaulty = [&](const TopoDS_Shape& iCell) { return iFaulty.Contains(iCell); };
    const auto hasFaultyFace = [&](const TopoDS_Shape& iEdge) {
      return std::ranges::any_of(_Faces.FindFromKey(iEdge), isFaulty);
    };
    const auto corners = std::ranges::stable_partition(_Corners, [&](const OldCorner& iOld) {
      return !isFaulty(iOld.Vertex) && std::ranges::none_of(_Edges.FindFromKey(iOld.Vertex), hasFaultyFace);
    });
    TopTools_MapOfShape moved;
    for (const OldCorner& old : corners) {
      Move(old.Vertex, old.Point);
      moved.Add(old.Vertex);
    }
    _Corners.erase(corners.begin(), corners.end());
    const auto hasMoved = [&](const TopoDS_Shape& iEdge) {
      return std::ranges::any_of(PartsOfKind(iEdge, TopAbs_VERTEX),
                                 [&](const TopoDS_Shape& iEnd) { return moved.Contains(iEnd); });
    };
    const auto edges = std::ranges::stable_partition(_Drawn, [&](const OldEdge& iOld) {
      return !hasFaultyFace(iOld.Edge) && !hasMoved(iOld.Edge) &&
             std::ranges::none_of(PartsOfKind(iOld.Edge, TopAbs_VERTEX), isFaulty);
    });
    const std::vector<OldEdge> back(edges.begin(), edges.end());
    _Drawn.erase(edges.begin(), edges.end());
    for (const auto& [shape, tolerance, curves] : back) {
      const Handle(BRep_TEdge) edge = Handle(BRep_TEdge)::DownCast(shape.TShape());
      edge->ChangeCurves() = curves;
      edge->Tolerance(tolerance);
      if (hasMoved(shape)) Draw(shape, _Faces.FindFromKey(shape));
    }
    for (const OldEdge& old : back)
      for (const TopoDS_Shape& corner : PartsOfKind(old.Edge, TopAbs_VERTEX)) FitCorner(TopoDS::Vertex(corner));
    return !back.empty() || !moved.IsEmpty();
  }

  // False for one that now needs more than before. Where edges don't quite meet they may cross beside it, and faces need a wide
  // one.
  bool FitCorner(const TopoDS_Vertex& ioCorner) const {
    constexpr double slack = 1.1;
    const double need = FindNeed(ioCorner, _Edges.FindFromKey(ioCorner));
    const auto& [tolerance, needed] = Before(ioCorner);
    if (_Old.Contains(ioCorner)) return need <= slack * std::max(needed, tolerance);
    Handle(BRep_TVertex)::DownCast(ioCorner.TShape())->Tolerance(need <= Rough ? need : std::max(need, tolerance));
    return need <= std::max(Rough, slack * needed);
  }

  struct Width {
    double Tolerance, Need;
  };
  const Width& Before(const TopoDS_Vertex& iCorner) const {
    return _Before[static_cast<std::size_t>(_Edges.FindIndex(iCorner)) - 1];
  }
  static void Move(const TopoDS_Vertex& ioCorner, const gp_Pnt& iPoint) {
    Handle(BRep_TVertex)::DownCast(ioCorner.TShape())->Pnt(iPoint.Transformed(ioCorner.Location().Transformation().Inverted()));
  }
  static BRep_ListOfCurveRepresentation CopyCurves(const TopoDS_Edge& iEdge) {
    BRep_ListOfCurveRepresentation curves;
    for (const Handle(BRep_CurveRepresentation) & curve : Handle(BRep_TEdge)::DownCast(iEdge.TShape())->Curves())
      curves.Append(curve->Copy());
    return curves;
  }

  TopTools_IndexedMapOfShape _Old;
  TopTools_IndexedDataMapOfShapeListOfShape _Faces, _Edges;  // of edges, of corners
  std::vector<Width> _Before;                                // of the corners
  std::vector<OldEdge> _Drawn;
  std::vector<OldCorner> _Corners;
};

}  // namespace

TopoDS_Shape DrawTracesPrecisely(const TopoDS_Shape& iShape) {
  TopTools_IndexedDataMapOfShapeListOfShape faces, edges;
  TopExp::MapShapesAndUniqueAncestors(iShape, TopAbs_EDGE, TopAbs_FACE, faces);
  std::vector<int> rough;
  for (int i = 1; i <= faces.Extent(); ++i)
    if (IsRough(TopoDS::Edge(faces.FindKey(i)), faces(i))) rough.push_back(i);
  if (rough.empty()) return iShape;
  const TopoDS_Shape copy = BRepBuilderAPI_Copy(iShape, false, false).Shape();  // all in the same order
  faces.Clear();
  TopExp::MapShapesAndUniqueAncestors(copy, TopAbs_EDGE, TopAbs_FACE, faces);
  TopExp::MapShapesAndUniqueAncestors(copy, TopAbs_VERTEX, TopAbs_EDGE, edges);
  TopTools_MapOfShape ends;
  for (const int i : rough)
    if (const TopoDS_Edge& edge = TopoDS::Edge(faces.FindKey(i)); Redraw(edge, faces(i), Aim::Traces))
      for (const TopoDS_Shape& end : PartsOfKind(edge, TopAbs_VERTEX)) ends.Add(end);
  if (ends.IsEmpty()) return iShape;
  for (TopTools_MapOfShape::Iterator end(ends); end.More(); end.Next()) {
    const TopoDS_Vertex& vertex = TopoDS::Vertex(end.Value());
    const double need = FindNeed(vertex, edges.FindFromKey(vertex));
    if (need < BRep_Tool::Tolerance(vertex)) Handle(BRep_TVertex)::DownCast(vertex.TShape())->Tolerance(need);
  }
  return BRepCheck_Analyzer(copy).IsValid() ? copy : iShape;
}

void DrawMeetingsPrecisely(const TopoDS_Shape& ioNew, const TopoDS_Shape& iOld) { MeetingDrawer(ioNew, iOld).Run(); }
