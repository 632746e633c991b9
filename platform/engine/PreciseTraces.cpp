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
#include <GCPnts_QuasiUniformAbscissa.hxx>
#include <Geom2dAPI_Interpolate.hxx>
#include <Geom2dAdaptor_Curve.hxx>
#include <Geom2d_BSplineCurve.hxx>
#include <GeomAPI_Interpolate.hxx>
#include <Geom_BSplineCurve.hxx>
#include <Geom_Plane.hxx>
#include <Precision.hxx>
#include <TColStd_Array1OfReal.hxx>
#include <TColStd_HArray1OfReal.hxx>
#include <TColgp_HArray1OfPnt.hxx>
#include <TColgp_HArray1OfPnt2d.hxx>
#include <TopExp.hxx>
#include <TopTools_DataMapOfShapeInteger.hxx>
#include <TopTools_IndexedDataMapOfShapeListOfShape.hxx>
#include <TopTools_IndexedMapOfShape.hxx>
#include <TopTools_ListOfShape.hxx>
#include <TopTools_MapOfShape.hxx>
#include <TopoDS.hxx>
#include <algorithm>
#include <cmath>
#include <optional>
#include <utility>
#include <vector>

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

// The line in which two surfaces meet, with its traces on them.
struct MeetingLine {
  double Off = 0;  // of the surfaces, at most
  Handle(Geom_BSplineCurve) Curve;
  Handle(Geom2d_BSplineCurve) Traces[2];
};

// Finds that line beside an edge that follows it roughly.
class Meeting {
 public:
  Meeting(const TopoDS_Edge& iEdge, const TopoDS_Face& iFirst, const TopoDS_Face& iSecond) : _Edge(iEdge) {
    double from = 0, to = 0;
    for (int side = 0; side < 2; ++side) {
      const TopoDS_Face& face = side == 0 ? iFirst : iSecond;
      _Surfaces[side] = BRep_Tool::Surface(face);
      _Traces[side] = BRep_Tool::CurveOnSurface(iEdge, face, from, to);
    }
  }

  // Through ever more places until it lies on both surfaces between them, too, or at least within iMostOff. None where they
  // hardly cross, or cross farther than iMostWay from the edge.
  std::optional<MeetingLine> Draw(double iMostWay, double iMostOff) const {
    if (_Traces[0].IsNull() || _Traces[1].IsNull()) return {};
    constexpr int least = 8, most = 512;
    for (int number = least; number <= most; number *= 2) {
      const GCPnts_QuasiUniformAbscissa spread(_Edge, number + 1);
      if (!spread.IsDone() || spread.NbPoints() != number + 1) return {};
      std::vector<Place> places;
      for (int i = 1; i <= number + 1; ++i) {
        const std::optional<Place> place = Find(spread.Parameter(i));
        if (!place || place->Point.Distance(_Edge.Value(spread.Parameter(i))) > iMostWay) return {};
        places.push_back(*place);
      }
      const std::optional<MeetingLine> line = DrawThrough(places);
      if (!line || line->Off <= Precision::Confusion()) return line;
      if (number == most && line->Off < iMostOff) return line;
    }
    return {};
  }

 private:
  struct Place {
    gp_Pnt Point;
    gp_Vec Way;
    gp_Pnt2d On[2];
    gp_Vec2d WayOn[2];
  };

  // In the plane across the edge there.
  std::optional<Place> Find(double iParameter) const {
    gp_Pnt rough;
    gp_Vec along;
    _Edge.D1(iParameter, rough, along);
    if (along.Magnitude() < gp::Resolution()) return {};
    along.Normalize();
    Place place{rough, along, {_Traces[0]->Value(iParameter), _Traces[1]->Value(iParameter)}, {}};
    constexpr int mostSteps = 12;
    constexpr double leastAngle = 0.02, enough = 1e-10;
    for (int step = 0; step < mostSteps; ++step) {
      gp_Pnt on[2];
      gp_Vec byU[2], byV[2], normals[2];
      for (int side = 0; side < 2; ++side) {
        _Surfaces[side]->D1(place.On[side].X(), place.On[side].Y(), on[side], byU[side], byV[side]);
        normals[side] = byU[side] ^ byV[side];
        if (normals[side].Magnitude() < gp::Resolution()) return {};
        normals[side].Normalize();
      }
      const gp_Vec line = normals[0] ^ normals[1];
      const double crossing = line * along;
      if (std::abs(crossing) < leastAngle) return {};
      // There the planes that touch the surfaces meet.
      place.Point = rough.Translated(((normals[1] ^ along) * (gp_Vec(rough, on[0]) * normals[0]) +
                                      (along ^ normals[0]) * (gp_Vec(rough, on[1]) * normals[1])) /
                                     crossing);
      place.Way = line.Normalized() * (crossing < 0 ? -1 : 1);
      bool isThere = true;
      for (int side = 0; side < 2; ++side) {
        const gp_Vec across = byU[side] ^ byV[side], left(on[side], place.Point);
        const auto toSurface = [&](const gp_Vec& iWay) {
          return gp_Vec2d((iWay ^ byV[side]) * across, (byU[side] ^ iWay) * across) / across.SquareMagnitude();
        };
        isThere = isThere && left.Magnitude() < enough;
        place.On[side].Translate(toSurface(left));
        place.WayOn[side] = toSurface(place.Way);
      }
      if (isThere) return place;
    }
    return {};
  }

  std::optional<MeetingLine> DrawThrough(const std::vector<Place>& iPlaces) const {
    const int count = static_cast<int>(iPlaces.size());
    const Handle(TColStd_HArray1OfReal) lengths = new TColStd_HArray1OfReal(1, count);
    const Handle(TColgp_HArray1OfPnt) points = new TColgp_HArray1OfPnt(1, count);
    const Handle(TColgp_HArray1OfPnt2d) traced[2] = {new TColgp_HArray1OfPnt2d(1, count), new TColgp_HArray1OfPnt2d(1, count)};
    double length = 0;
    for (int i = 1; i <= count; ++i) {
      const Place& place = iPlaces[static_cast<std::size_t>(i) - 1];
      if (i > 1) length += place.Point.Distance(points->Value(i - 1));
      lengths->SetValue(i, length);
      points->SetValue(i, place.Point);
      for (int side = 0; side < 2; ++side) traced[side]->SetValue(i, place.On[side]);
    }
    MeetingLine line;
    GeomAPI_Interpolate through(points, lengths, false, gp::Resolution());
    through.Load(iPlaces.front().Way, iPlaces.back().Way, false);
    through.Perform();
    if (!through.IsDone()) return {};
    line.Curve = through.Curve();
    for (int side = 0; side < 2; ++side) {
      Geom2dAPI_Interpolate trace(traced[side], lengths, false, gp::Resolution());
      trace.Load(iPlaces.front().WayOn[side], iPlaces.back().WayOn[side], false);
      trace.Perform();
      if (!trace.IsDone()) return {};
      line.Traces[side] = trace.Curve();
      for (int i = 1; i < count; ++i) {
        const double between = (lengths->Value(i) + lengths->Value(i + 1)) / 2;
        const gp_Pnt2d on = line.Traces[side]->Value(between);
        line.Off = std::max(line.Off, line.Curve->Value(between).Distance(_Surfaces[side]->Value(on.X(), on.Y())));
      }
    }
    return line;
  }

  BRepAdaptor_Curve _Edge;
  Handle(Geom_Surface) _Surfaces[2];
  Handle(Geom2d_Curve) _Traces[2];
};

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

// An edge that can come back as it was.
struct OldEdge {
  explicit OldEdge(const TopoDS_Edge& iEdge) : Edge(iEdge), Tolerance(BRep_Tool::Tolerance(iEdge)) {
    for (const Handle(BRep_CurveRepresentation) & curve : Handle(BRep_TEdge)::DownCast(Edge.TShape())->Curves())
      Curves.Append(curve->Copy());
  }
  void BringBack() const {
    const Handle(BRep_TEdge) edge = Handle(BRep_TEdge)::DownCast(Edge.TShape());
    edge->ChangeCurves() = Curves;
    edge->Tolerance(Tolerance);
  }
  TopoDS_Edge Edge;
  double Tolerance;
  BRep_ListOfCurveRepresentation Curves;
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

void DrawMeetingsPrecisely(const TopoDS_Shape& ioNew, const TopoDS_Shape& iOld) {
  const double rough = 10 * Precision::Confusion();
  constexpr double mostWay = 10, slack = 1.5;
  TopTools_IndexedMapOfShape old;
  TopExp::MapShapes(iOld, old);
  TopTools_IndexedDataMapOfShapeListOfShape faces, edges;
  TopExp::MapShapesAndUniqueAncestors(ioNew, TopAbs_EDGE, TopAbs_FACE, faces);
  TopExp::MapShapesAndUniqueAncestors(ioNew, TopAbs_VERTEX, TopAbs_EDGE, edges);
  std::vector<OldEdge> drawn;
  for (int i = 1; i <= faces.Extent(); ++i) {
    const TopoDS_Edge edge = TopoDS::Edge(faces.FindKey(i).Oriented(TopAbs_FORWARD));
    const double tolerance = BRep_Tool::Tolerance(edge);
    if (tolerance <= rough || old.Contains(edge) || faces(i).Extent() != 2 || BRep_Tool::Degenerated(edge) ||
        !BRep_Tool::SameParameter(edge) || !BRep_Tool::SameRange(edge))
      continue;
    const TopoDS_Face &first = TopoDS::Face(faces(i).First()), &second = TopoDS::Face(faces(i).Last());
    const std::optional<MeetingLine> line = Meeting(edge, first, second).Draw(mostWay * tolerance, tolerance / mostWay);
    drawn.emplace_back(edge);
    if (!line) {
      if (!Redraw(edge, faces(i), Aim::Tolerance)) drawn.pop_back();
      continue;
    }
    const BRep_Builder make;
    make.UpdateEdge(edge, line->Curve, 0);
    make.UpdateEdge(edge, line->Traces[0], first, 0);
    make.UpdateEdge(edge, line->Traces[1], second, 0);
    make.Range(edge, line->Curve->FirstParameter(), line->Curve->LastParameter());
    Handle(BRep_TEdge)::DownCast(edge.TShape())->Tolerance(std::max(Precision::Confusion(), slack * line->Off));
  }
  // Old vertices stay as they are, too. So do edges that don't go with their neighbours.
  const auto fitEnds = [&](const TopoDS_Edge& iEdge) {
    bool fit = true;
    for (const TopoDS_Shape& end : PartsOfKind(iEdge, TopAbs_VERTEX)) {
      const TopoDS_Vertex& vertex = TopoDS::Vertex(end);
      const double need = FindNeed(vertex, edges.FindFromKey(vertex));
      if (!old.Contains(vertex))
        Handle(BRep_TVertex)::DownCast(vertex.TShape())->Tolerance(need);
      else
        fit = fit && need <= (1 + 2e-2) * BRep_Tool::Tolerance(vertex);
    }
    return fit;
  };
  while (!drawn.empty()) {
    TopTools_MapOfShape unfitting;
    for (const OldEdge& edge : drawn)
      if (!fitEnds(edge.Edge)) unfitting.Add(edge.Edge);
    TopTools_DataMapOfShapeInteger sound;  // a face may have many of the edges, and its check takes long
    const auto isSound = [&](const TopoDS_Shape& iFace) {
      if (!sound.IsBound(iFace)) sound.Bind(iFace, BRepCheck_Analyzer(iFace).IsValid());
      return sound.Find(iFace) != 0;
    };
    std::vector<OldEdge> fit, unfit;
    for (const OldEdge& edge : drawn) {
      const bool isFit = !unfitting.Contains(edge.Edge) && std::ranges::all_of(faces.FindFromKey(edge.Edge), isSound);
      (isFit ? fit : unfit).push_back(edge);
    }
    if (unfit.empty()) return;
    for (const OldEdge& edge : unfit) edge.BringBack();
    for (const OldEdge& edge : unfit) fitEnds(edge.Edge);
    drawn = std::move(fit);
  }
}
