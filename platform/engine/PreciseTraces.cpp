#include "engine/PreciseTraces.h"

#include <BRepAdaptor_Curve.hxx>
#include <BRepAdaptor_Surface.hxx>
#include <BRepBuilderAPI_Copy.hxx>
#include <BRepCheck_Analyzer.hxx>
#include <BRepCheck_ListOfStatus.hxx>
#include <BRepCheck_Result.hxx>
#include <BRep_Builder.hxx>
#include <BRep_CurveRepresentation.hxx>
#include <BRep_ListOfCurveRepresentation.hxx>
#include <BRep_TEdge.hxx>
#include <BRep_TVertex.hxx>
#include <BRep_Tool.hxx>
#include <ElCLib.hxx>
#include <GCPnts_AbscissaPoint.hxx>
#include <GCPnts_QuasiUniformAbscissa.hxx>
#include <Geom2dAPI_Interpolate.hxx>
#include <Geom2dAdaptor_Curve.hxx>
#include <Geom2d_BSplineCurve.hxx>
#include <GeomAPI_Interpolate.hxx>
#include <GeomAPI_ProjectPointOnCurve.hxx>
#include <Geom_BSplineCurve.hxx>
#include <Geom_Circle.hxx>
#include <Geom_Ellipse.hxx>
#include <Geom_Line.hxx>
#include <Geom_Plane.hxx>
#include <IntAna_QuadQuadGeo.hxx>
#include <NCollection_DataMap.hxx>
#include <Precision.hxx>
#include <TColStd_Array1OfReal.hxx>
#include <TColStd_HArray1OfReal.hxx>
#include <TColgp_HArray1OfPnt.hxx>
#include <TColgp_HArray1OfPnt2d.hxx>
#include <TopExp.hxx>
#include <TopTools_DataMapOfShapeInteger.hxx>
#include <TopTools_DataMapOfShapeReal.hxx>
#include <TopTools_IndexedDataMapOfShapeListOfShape.hxx>
#include <TopTools_IndexedMapOfShape.hxx>
#include <TopTools_ListOfShape.hxx>
#include <TopTools_MapOfShape.hxx>
#include <TopTools_ShapeMapHasher.hxx>
#include <TopoDS.hxx>
#include <algorithm>
#include <array>
#include <cmath>
#include <initializer_list>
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
Handle(Geom2d_Curve) DrawTrace(const TopoDS_Edge& iEdge, const TopoDS_Face& iFace, const gp_Pnt2d& iOldMiddle) {
  const Handle(Geom_Surface) surface = BRep_Tool::Surface(iFace);
  double from = 0, to = 0;
  const Handle(Geom_Curve) curve = BRep_Tool::Curve(iEdge, from, to);
  const Handle(Geom2d_Curve) trace = TraceOnSurface(new ShapeAnalysis_Surface(surface), curve, from, to);
  if (trace.IsNull()) return {};
  const gp_Vec2d way(trace->Value((from + to) / 2), iOldMiddle);
  const auto turnsOf = [](double iWay, double iPeriod) { return iPeriod * std::round(iWay / iPeriod); };
  const gp_Vec2d turn(surface->IsUPeriodic() ? turnsOf(way.X(), surface->UPeriod()) : 0,
                      surface->IsVPeriodic() ? turnsOf(way.Y(), surface->VPeriod()) : 0);
  if (turn.Magnitude() > 0) trace->Translate(turn);
  return trace;
}

bool MissesItsFaces(const TopoDS_Edge& iEdge, const TopTools_ListOfShape& iFaces) {
  return std::ranges::any_of(iFaces, [&](const TopoDS_Shape& iFace) {
    const TopoDS_Face& face = TopoDS::Face(iFace);
    if (BRep_Tool::Surface(face)->IsKind(STANDARD_TYPE(Geom_Plane))) return false;
    double from = 0, to = 0;
    const Handle(Geom2d_Curve) trace = BRep_Tool::CurveOnSurface(iEdge, face, from, to);
    return !trace.IsNull() && MeasureGap(iEdge, face, trace) > 10 * Precision::Confusion();
  });
}

// Whether an edge tells a tolerance beyond the finest one, or would need it.
bool IsRough(const TopoDS_Edge& iEdge, const TopTools_ListOfShape& iFaces) {
  if (BRep_Tool::Degenerated(iEdge) || !BRep_Tool::SameParameter(iEdge) || !BRep_Tool::SameRange(iEdge)) return false;
  return BRep_Tool::Tolerance(iEdge) > 1.5 * Precision::Confusion() || MissesItsFaces(iEdge, iFaces);
}

// Traces then run ahead of the edge or lag behind it, though both run along the same line.
bool LeapsInSpeed(const TopoDS_Edge& iEdge) {
  constexpr int pieces = 64;
  constexpr double most = 4;  // of the mean, in one piece
  const BRepAdaptor_Curve curve(iEdge);
  if (curve.NbIntervals(GeomAbs_C1) > 1) return true;
  const double from = curve.FirstParameter(), step = (curve.LastParameter() - from) / pieces;
  double longest = 0, length = 0;
  for (int i = 0; i < pieces; ++i) {
    const double way = curve.Value(from + i * step).Distance(curve.Value(from + (i + 1) * step));
    longest = std::max(longest, way);
    length += way;
  }
  return longest > most * length / pieces;
}

// Whether an edge turns within few of its parameters, as over the tip of a flute in a cone: quick integrals over its faces look
// at few places, and miss such a bend.
bool BendsTightly(const TopoDS_Edge& iEdge) {
  constexpr int pieces = 64;
  constexpr double most = 0.3;  // radians from one piece to the next; a full circle turns by a third of that
  const BRepAdaptor_Curve curve(iEdge);
  const double from = curve.FirstParameter(), step = (curve.LastParameter() - from) / pieces;
  const auto chord = [&](int iPiece) {
    return gp_Vec(curve.Value(from + iPiece * step), curve.Value(from + (iPiece + 1) * step));
  };
  gp_Vec last = chord(0);
  for (int i = 1; i < pieces; ++i) {
    const gp_Vec next = chord(i);
    if (last * next < std::cos(most) * last.Magnitude() * next.Magnitude()) return true;
    last = next;
  }
  return false;
}

// Asked to draw every trace that can be better, or to settle for the tolerance that it needs. True when something has changed.
enum class Aim { Traces, Tolerance };
bool Redraw(const TopoDS_Edge& ioEdge, const TopTools_ListOfShape& iFaces, Aim iAim) {
  constexpr double slack = 1.5;      // the engine measures at other places
  constexpr double farthest = 1e-2;  // feet of an edge that lies farther off run anywhere, also away from its corners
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
      if (const Handle(Geom2d_Curve) trace = DrawTrace(ioEdge, face, old->Value((from + to) / 2)); !trace.IsNull())
        if (const double left = MeasureGap(ioEdge, face, trace); left < std::min(gap / 2, farthest)) {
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

// The line in which two surfaces meet, or between them where they touch, with its traces on them.
struct MeetingLine {
  double Off = 0;  // what it passes by the places that it should meet, at most
  double Gap = 0;  // between these and the surfaces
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

  // Where surfaces touch, any line between them is as good as another, and the edge itself stays. So do the parameters of fixed
  // ones, which may be straight on one surface, as along a fillet.
  enum class Kind { Crossing, Touching, Fixed };

  // Through ever more places, where it bends, until it keeps to them between them, too, or at least within iMostOff. None where
  // the surfaces meet in another way, or cross farther than iMostWay from the edge.
  std::optional<MeetingLine> Draw(Kind iKind, double iMostWay, double iMostOff) const {
    if (_Traces[0].IsNull() || _Traces[1].IsNull() || GCPnts_AbscissaPoint::Length(_Edge) < Precision::Confusion()) return {};
    constexpr int least = 16;  // each other one is for checking alone
    constexpr std::size_t most = 1025;
    constexpr double finest = 1e-5;
    const double fit = Precision::Confusion() / 2;
    const double shortest = finest * (_Edge.LastParameter() - _Edge.FirstParameter());
    const GCPnts_QuasiUniformAbscissa spread(_Edge, least + 1);
    if (!spread.IsDone() || spread.NbPoints() != least + 1) return {};
    std::vector<Place> places, more;
    const auto add = [&](double iParameter) {
      const std::optional<Place> place = Find(iParameter, iKind);
      if (!place || place->Point.Distance(_Edge.Value(iParameter)) > iMostWay) return false;
      more.push_back(*place);
      return true;
    };
    for (int i = 1; i <= least + 1; ++i)
      if (!add(spread.Parameter(i))) return {};
    for (;;) {
      if (more.size() > most || RunsBack(more)) return {};
      places = std::move(more);
      std::optional<MeetingLine> line = DrawThrough(places, iKind != Kind::Fixed);
      if (!line) return {};
      more = {places.front()};
      for (std::size_t i = 1; i < places.size(); i += 2) {
        const Place &middle = places[i], &end = places[i + 1];
        const double off = MeasureOff(*line, static_cast<int>(i / 2) + 1, middle);
        if (off <= fit || end.Parameter - middle.Parameter < shortest) {
          line->Off = std::max(line->Off, off);
          line->Gap = std::max(line->Gap, middle.Gap);
          more.push_back(middle);
        } else {
          if (!add((places[i - 1].Parameter + middle.Parameter) / 2)) return {};
          more.push_back(middle);
          if (!add((middle.Parameter + end.Parameter) / 2)) return {};
        }
        more.push_back(end);
      }
      if (more.size() == places.size()) return line->Off <= std::max(Precision::Confusion(), iMostOff) ? line : std::nullopt;
    }
  }

 private:
  struct Place {
    double Parameter;  // of the edge
    gp_Pnt Point;
    gp_Vec Way;
    gp_Pnt2d On[2];
    gp_Pnt Feet[2];
    double Gap;  // to these
  };

  // In the plane across the edge there. None at poles, where some surfaces have no derivatives and say so by an exception.
  std::optional<Place> Find(double iParameter, Kind iKind) const {
    try {
      return FindCrossing(iParameter, iKind);
    } catch (const Standard_Failure&) {
      return {};
    }
  }
  std::optional<Place> FindCrossing(double iParameter, Kind iKind) const {
    gp_Pnt rough;
    gp_Vec along;
    _Edge.D1(iParameter, rough, along);
    if (along.Magnitude() < gp::Resolution()) return {};
    along.Normalize();
    Place place{iParameter, rough, along, {_Traces[0]->Value(iParameter), _Traces[1]->Value(iParameter)}, {}, 0};
    constexpr int mostSteps = 12;
    constexpr double leastAngle = 0.02, enough = 1e-10;
    for (int step = 0; step < mostSteps; ++step) {
      gp_Vec byU[2], byV[2], normals[2];
      for (int side = 0; side < 2; ++side) {
        _Surfaces[side]->D1(place.On[side].X(), place.On[side].Y(), place.Feet[side], byU[side], byV[side]);
        normals[side] = byU[side] ^ byV[side];
        if (normals[side].Magnitude() < gp::Resolution()) return {};
        normals[side].Normalize();
      }
      if (iKind == Kind::Crossing) {
        const gp_Vec line = normals[0] ^ normals[1];
        const double crossing = line * along;
        if (std::abs(crossing) < leastAngle) return {};
        // There the planes that touch the surfaces meet.
        place.Point = rough.Translated(((normals[1] ^ along) * (gp_Vec(rough, place.Feet[0]) * normals[0]) +
                                        (along ^ normals[0]) * (gp_Vec(rough, place.Feet[1]) * normals[1])) /
                                       crossing);
        place.Way = line.Normalized() * (crossing < 0 ? -1 : 1);
      }
      bool isThere = true;
      place.Gap = 0;
      for (int side = 0; side < 2; ++side) {
        const gp_Vec across = byU[side] ^ byV[side], left(place.Feet[side], place.Point);
        const gp_Vec beside = left - normals[side] * (left * normals[side]);
        isThere = isThere && beside.Magnitude() < enough;
        place.Gap = std::max(place.Gap, left.Magnitude());
        place.On[side].Translate(gp_Vec2d((beside ^ byV[side]) * across, (byU[side] ^ beside) * across) /
                                 across.SquareMagnitude());
      }
      if (isThere) return place;
    }
    return {};
  }

  // As it may beside a corner that lies off both surfaces.
  static bool RunsBack(const std::vector<Place>& iPlaces) {
    for (std::size_t i = 1; i < iPlaces.size(); ++i)
      if (gp_Vec(iPlaces[i - 1].Point, iPlaces[i].Point) * (iPlaces[i - 1].Way + iPlaces[i].Way) < 0) return true;
    return false;
  }

  // Tight bends get their share of the parameters, so that integrals and others that sample them see them. Without any, an even
  // speed serves these best.
  static std::vector<double> SpreadParameters(const std::vector<Place>& iPlaces) {
    constexpr double shortPart = 1. / 64, mostTurn = 0.3;
    std::vector<double> lengths{0}, turns{0};
    for (std::size_t i = 1; i < iPlaces.size(); ++i) {
      lengths.push_back(lengths.back() + iPlaces[i].Point.Distance(iPlaces[i - 1].Point));
      turns.push_back(turns.back() + iPlaces[i].Way.Angle(iPlaces[i - 1].Way));
    }
    bool isTight = false;
    for (std::size_t from = 0, to = 0; to < lengths.size() && !isTight; ++to) {
      while (lengths[to] - lengths[from] > shortPart * lengths.back()) ++from;
      isTight = turns[to] - turns[from] > mostTurn;
    }
    if (!isTight) return lengths;
    const double turnLength = lengths.back() / std::max(turns.back(), M_PI);
    for (std::size_t i = 0; i < iPlaces.size(); ++i) lengths[i] += turnLength * turns[i];
    return lengths;
  }

  // Through each other place.
  static std::optional<MeetingLine> DrawThrough(const std::vector<Place>& iPlaces, bool iSpreads) {
    const int count = static_cast<int>(iPlaces.size() / 2) + 1;
    const Handle(TColStd_HArray1OfReal) parameters = new TColStd_HArray1OfReal(1, count);
    const Handle(TColgp_HArray1OfPnt) points = new TColgp_HArray1OfPnt(1, count);
    const Handle(TColgp_HArray1OfPnt2d) traced[2] = {new TColgp_HArray1OfPnt2d(1, count), new TColgp_HArray1OfPnt2d(1, count)};
    const std::vector<double> spread = SpreadParameters(iPlaces);
    for (int i = 1; i <= count; ++i) {
      const std::size_t index = 2 * static_cast<std::size_t>(i - 1);
      parameters->SetValue(i, iSpreads ? spread[index] : iPlaces[index].Parameter);
      points->SetValue(i, iPlaces[index].Point);
      for (int side = 0; side < 2; ++side) traced[side]->SetValue(i, iPlaces[index].On[side]);
    }
    MeetingLine line;
    GeomAPI_Interpolate through(points, parameters, false, gp::Resolution());
    through.Perform();
    if (!through.IsDone()) return {};
    line.Curve = through.Curve();
    for (int side = 0; side < 2; ++side) {
      Geom2dAPI_Interpolate trace(traced[side], parameters, false, gp::Resolution());
      trace.Perform();
      if (!trace.IsDone()) return {};
      line.Traces[side] = trace.Curve();
    }
    return line;
  }

  // How far a line and its traces pass by a place in one of its pieces.
  double MeasureOff(const MeetingLine& iLine, int iPiece, const Place& iPlace) const {
    const double from = iLine.Curve->Knot(iPiece), to = iLine.Curve->Knot(iPiece + 1);
    double beside = (from + to) / 2;
    constexpr int steps = 4;
    for (int step = 0; step < steps; ++step) {
      gp_Pnt point;
      gp_Vec way;
      iLine.Curve->D1(beside, point, way);
      if (way.SquareMagnitude() < gp::Resolution()) break;
      beside = std::clamp(beside + gp_Vec(point, iPlace.Point) * way / way.SquareMagnitude(), from, to);
    }
    double off = iLine.Curve->Value(beside).Distance(iPlace.Point);
    for (int side = 0; side < 2; ++side) {
      const gp_Pnt2d on = iLine.Traces[side]->Value(beside);
      off = std::max(off, _Surfaces[side]->Value(on.X(), on.Y()).Distance(iPlace.Feet[side]));
    }
    return off;
  }

  BRepAdaptor_Curve _Edge;
  Handle(Geom_Surface) _Surfaces[2];
  Handle(Geom2d_Curve) _Traces[2];
};

bool IsStraight(const TopoDS_Edge& iEdge, const TopoDS_Face& iFace) {
  double from = 0, to = 0;
  const Handle(Geom2d_Curve) trace = BRep_Tool::CurveOnSurface(iEdge, iFace, from, to);
  return !trace.IsNull() && Geom2dAdaptor_Curve(trace).GetType() == GeomAbs_Line;
}

// Whether free curves alone draw an edge, in space and on its faces.
bool IsFree(const TopoDS_Edge& iEdge, const TopTools_ListOfShape& iFaces) {
  return BRepAdaptor_Curve(iEdge).GetType() == GeomAbs_BSplineCurve &&
         std::ranges::none_of(iFaces, [&](const TopoDS_Shape& iFace) { return IsStraight(iEdge, TopoDS::Face(iFace)); });
}

// Whether a line still ends within the corners of an edge, or next to them. Readers of files close wider gaps as they like.
bool EndsInCorners(const Geom_Curve& iLine, double iFrom, double iTo, const TopoDS_Edge& iEdge,
                   const std::optional<double>& iMost) {
  const auto isWithin = [&](const gp_Pnt& iEnd, const TopoDS_Vertex& iCorner) {
    constexpr double near = 2e-3;
    if (iCorner.IsNull()) return true;
    return iEnd.Distance(BRep_Tool::Pnt(iCorner)) <= (iMost ? *iMost : std::max(near, BRep_Tool::Tolerance(iCorner)));
  };
  return isWithin(iLine.Value(iFrom), TopExp::FirstVertex(iEdge)) && isWithin(iLine.Value(iTo), TopExp::LastVertex(iEdge));
}

// Lets an edge run where both faces meet in one of those ways, if that isn't farther than iMostWay from it.
bool DrawMeeting(const TopoDS_Edge& ioEdge, const TopTools_ListOfShape& iFaces, std::initializer_list<Meeting::Kind> iKinds,
                 double iMostWay, double iMostOff, const std::optional<double>& iFromCorners = {}) {
  constexpr double slack = 1.5;
  const TopoDS_Face faces[] = {TopoDS::Face(iFaces.First()), TopoDS::Face(iFaces.Last())};
  const Meeting meeting(ioEdge, faces[0], faces[1]);
  for (const Meeting::Kind kind : iKinds) {
    const std::optional<MeetingLine> line = meeting.Draw(kind, iMostWay, iMostOff);
    if (!line || !EndsInCorners(*line->Curve, line->Curve->FirstParameter(), line->Curve->LastParameter(), ioEdge, iFromCorners))
      continue;
    const BRep_Builder make;
    make.UpdateEdge(ioEdge, line->Curve, 0);
    for (const int side : {0, 1})
      if (kind != Meeting::Kind::Fixed || !IsStraight(ioEdge, faces[side]))
        make.UpdateEdge(ioEdge, line->Traces[side], faces[side], 0);
    make.Range(ioEdge, line->Curve->FirstParameter(), line->Curve->LastParameter());
    Handle(BRep_TEdge)::DownCast(ioEdge.TShape())->Tolerance(std::max(Precision::Confusion(), slack * (line->Off + line->Gap)));
    return true;
  }
  return false;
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

std::vector<Handle(Geom_Curve)> FindConics(const TopoDS_Face& iFlat, const TopoDS_Face& iRound) {
  const double angle = Precision::Angular(), near = Precision::Confusion();
  const BRepAdaptor_Surface flat(iFlat, false), round(iRound, false);
  if (flat.GetType() != GeomAbs_Plane) return {};
  IntAna_QuadQuadGeo cut;
  if (round.GetType() == GeomAbs_Cylinder) cut = IntAna_QuadQuadGeo(flat.Plane(), round.Cylinder(), angle, near);
  if (round.GetType() == GeomAbs_Cone) cut = IntAna_QuadQuadGeo(flat.Plane(), round.Cone(), angle, near);
  if (round.GetType() == GeomAbs_Sphere) cut = IntAna_QuadQuadGeo(flat.Plane(), round.Sphere());
  std::vector<Handle(Geom_Curve)> conics;
  for (int i = 1; cut.IsDone() && i <= cut.NbSolutions(); ++i)
    if (cut.TypeInter() == IntAna_Ellipse)
      conics.push_back(new Geom_Ellipse(cut.Ellipse(i)));
    else if (cut.TypeInter() == IntAna_Circle)
      conics.push_back(new Geom_Circle(cut.Circle(i)));
  return conics;
}

// Lets an edge run along the ellipse or circle in which a plane cuts its other face. No free curve comes to rest near a tip where
// the plane all but touches that one.
bool DrawConic(const TopoDS_Edge& ioEdge, const TopoDS_Face& iFlat, const TopoDS_Face& iRound, double iMostWay,
               const std::optional<double>& iFromCorners) {
  constexpr double slack = 1.5, whole = 2 * M_PI;
  double first = 0, last = 0;
  const Handle(Geom2d_Curve) trace = BRep_Tool::CurveOnSurface(ioEdge, iRound, first, last);
  if (trace.IsNull()) return false;
  const BRepAdaptor_Curve old(ioEdge);
  for (const Handle(Geom_Curve) & conic : FindConics(iFlat, iRound)) {
    double way = 0;
    const auto placeOf = [&](double iRatio) {
      const GeomAPI_ProjectPointOnCurve foot(old.Value(first + iRatio * (last - first)), conic);
      way = foot.NbPoints() > 0 ? std::max(way, foot.LowerDistance()) : Precision::Infinite();
      return foot.NbPoints() > 0 ? foot.LowerDistanceParameter() : 0;
    };
    gp_Pnt point;
    gp_Vec along, alongOld;
    conic->D1(placeOf(0.5), point, along);
    old.D1((first + last) / 2, point, alongOld);
    if (along * alongOld < 0) conic->Reverse();
    const double from = placeOf(0);
    double to = from;
    for (const double ratio : {0.25, 0.5, 0.75, 1.}) to = ElCLib::InPeriod(placeOf(ratio), to, to + whole);
    if (way > iMostWay || to - from > whole || !EndsInCorners(*conic, from, to, ioEdge, iFromCorners)) continue;
    const OldEdge before(ioEdge);
    const BRep_Builder make;
    make.UpdateEdge(ioEdge, conic, 0);
    make.UpdateEdge(ioEdge, Handle(Geom2d_Curve)(), iFlat, 0);
    make.Range(ioEdge, from, to);
    if (const Handle(Geom2d_Curve) onRound = DrawTrace(ioEdge, iRound, trace->Value((first + last) / 2)); !onRound.IsNull())
      if (const double gap = slack * MeasureGap(ioEdge, iRound, onRound); gap < Precision::Confusion()) {
        make.UpdateEdge(ioEdge, onRound, iRound, 0);
        make.Range(ioEdge, iRound, from, to);
        Handle(BRep_TEdge)::DownCast(ioEdge.TShape())->Tolerance(Precision::Confusion());
        return true;
      }
    before.BringBack();
  }
  return false;
}

// An edge that runs on beyond a corner, or ends before it, by what tolerances hide, ends beside it: there readers of a file let
// it end, too. False where it does so already.
bool EndBesideCorners(const TopoDS_Edge& ioEdge) {
  constexpr double rough = 1e-5;
  double ends[2];
  const Handle(Geom_Curve) curve = BRep_Tool::Curve(ioEdge, ends[0], ends[1]);
  if (curve.IsNull() || BRep_Tool::IsClosed(ioEdge)) return false;
  const bool isLine = curve->IsKind(STANDARD_TYPE(Geom_Line));
  const double from = isLine ? -Precision::Infinite() : ends[0], to = isLine ? Precision::Infinite() : ends[1];
  bool isMoved = false;
  for (const int end : {0, 1}) {
    const TopoDS_Vertex corner = end == 0 ? TopExp::FirstVertex(ioEdge) : TopExp::LastVertex(ioEdge);
    if (corner.IsNull()) return false;
    const gp_Pnt point = BRep_Tool::Pnt(corner);
    const double away = point.Distance(curve->Value(ends[end]));
    if (away < rough) continue;
    const GeomAPI_ProjectPointOnCurve foot(point, curve, from, to);
    if (foot.NbPoints() == 0 || foot.LowerDistance() > away / 2) continue;
    ends[end] = foot.LowerDistanceParameter();
    isMoved = true;
  }
  if (!isMoved || !(ends[0] < ends[1])) return false;
  BRep_Builder().Range(ioEdge, ends[0], ends[1]);
  return true;
}

// Whether faces lie on one surface. A spline may have grown beyond its ends.
bool ShareSurface(const TopoDS_Face& iFace, const TopoDS_Face& iOther) {
  const Handle(Geom_Surface) surface = BRep_Tool::Surface(iFace), other = BRep_Tool::Surface(iOther);
  if (surface == other) return true;
  const BRepAdaptor_Surface one(iFace, false), two(iOther, false);
  if (one.GetType() != two.GetType()) return false;
  if (one.GetType() == GeomAbs_Plane)
    return one.Plane().Axis().IsParallel(two.Plane().Axis(), Precision::Angular()) &&
           one.Plane().Distance(two.Plane().Location()) < Precision::Confusion();
  if (one.GetType() != GeomAbs_BSplineSurface) return false;
  const auto isCommon = [&](double iU, double iV) {
    const double lowU = std::max(one.FirstUParameter(), two.FirstUParameter()),
                 highU = std::min(one.LastUParameter(), two.LastUParameter()),
                 lowV = std::max(one.FirstVParameter(), two.FirstVParameter()),
                 highV = std::min(one.LastVParameter(), two.LastVParameter());
    const double u = lowU + iU * (highU - lowU), v = lowV + iV * (highV - lowV);
    return one.Value(u, v).Distance(two.Value(u, v)) < Precision::Confusion();
  };
  return isCommon(0.2, 0.2) && isCommon(0.3, 0.8) && isCommon(0.5, 0.5) && isCommon(0.8, 0.4);
}

// Edges of a solid whose surfaces don't quite meet in them, as round the free-form corner between chamfers. Where these surfaces
// meet again, that line is as right as it was, while the crossing of surfaces that all but touch winds about it.
class RoughMeetings {
 public:
  // iEdges: by the corners of the new solid.
  RoughMeetings(const TopoDS_Shape& iOld, const TopTools_IndexedMapOfShape& iOldCells,
                const TopTools_IndexedDataMapOfShapeListOfShape& iEdges)
      : _OldCells(iOldCells), _Edges(iEdges) {
    TopExp::MapShapesAndUniqueAncestors(iOld, TopAbs_EDGE, TopAbs_FACE, _Faces);
    for (int i = 1; i <= _Faces.Extent(); ++i) {
      const TopoDS_Edge& edge = TopoDS::Edge(_Faces.FindKey(i));
      if (_Faces(i).Extent() == 2 && !BRep_Tool::Degenerated(edge) && BRep_Tool::Tolerance(edge) > 10 * Precision::Confusion())
        _Rough.push_back(i);
    }
  }

  // Lets a new edge that winds run along such an old one, also beyond its end.
  bool Draw(const TopoDS_Edge& ioEdge, const TopoDS_Face& iFirst, const TopoDS_Face& iSecond) const {
    if (BRepAdaptor_Curve(ioEdge).GetType() != GeomAbs_BSplineCurve || BRep_Tool::IsClosed(ioEdge)) return false;
    if (TopExp::FirstVertex(ioEdge).IsNull() || TopExp::LastVertex(ioEdge).IsNull()) return false;
    return std::ranges::any_of(_Rough, [&](int old) {
      const TopoDS_Face &one = TopoDS::Face(_Faces(old).First()), &other = TopoDS::Face(_Faces(old).Last());
      return ((ShareSurface(one, iFirst) && ShareSurface(other, iSecond)) ||
              (ShareSurface(one, iSecond) && ShareSurface(other, iFirst))) &&
             DrawAlong(ioEdge, TopoDS::Edge(_Faces.FindKey(old)), {iFirst, iSecond});
    });
  }

 private:
  struct Line {
    Handle(Geom_Curve) Curve;
    double First, Last;
    GeomAPI_ProjectPointOnCurve FootOf(const gp_Pnt& iPoint) const { return {iPoint, Curve, First, Last}; }
  };
  struct End {
    TopoDS_Vertex Corner;
    gp_Pnt Place;
    double Parameter;
  };

  // Beyond their ends where they are straight.
  static Line LineOf(const TopoDS_Edge& iEdge) {
    Line line{};
    line.Curve = BRep_Tool::Curve(iEdge, line.First, line.Last);
    if (!line.Curve->IsKind(STANDARD_TYPE(Geom_Line))) return line;
    return {line.Curve, -Precision::Infinite(), Precision::Infinite()};
  }

  // A new corner follows the edge to where its other edges pass that line. None where the corner lies beyond the line's end.
  std::optional<End> FindEnd(const TopoDS_Edge& iEdge, const TopoDS_Vertex& iCorner, const Line& iLine) const {
    constexpr int steps = 4;
    const gp_Pnt old = BRep_Tool::Pnt(iCorner);
    GeomAPI_ProjectPointOnCurve foot = iLine.FootOf(old);
    if (foot.NbPoints() == 0) return {};
    const End stays{iCorner, old, foot.LowerDistanceParameter()};
    if (_OldCells.Contains(iCorner)) return stays;
    const double way = foot.LowerDistance();
    const TopTools_ListOfShape& edges = _Edges.FindFromKey(iCorner);
    double off = 0;
    for (int step = 0; step < steps; ++step) {
      const gp_Pnt place = foot.NearestPoint();
      gp_XYZ sum;
      off = 0;
      for (const TopoDS_Shape& edge : edges) {
        if (edge.IsSame(iEdge)) continue;
        if (BRep_Tool::Degenerated(TopoDS::Edge(edge))) return stays;
        const GeomAPI_ProjectPointOnCurve beside = LineOf(TopoDS::Edge(edge)).FootOf(place);
        if (beside.NbPoints() == 0) return stays;
        sum += beside.NearestPoint().XYZ();
        off = std::max(off, beside.LowerDistance());
      }
      foot = iLine.FootOf(sum / (edges.Extent() - 1));
      if (foot.NbPoints() == 0) return stays;
    }
    if (off > way / 2 || foot.NearestPoint().Distance(old) > 2 * way) return stays;
    return End{iCorner, foot.NearestPoint(), foot.LowerDistanceParameter()};
  }

  bool DrawAlong(const TopoDS_Edge& ioEdge, const TopoDS_Edge& iOld, const std::array<TopoDS_Face, 2>& iFaces) const {
    constexpr double slack = 1.5, mostOff = 3, mostWay = 10;  // in tolerances
    constexpr int pieces = 8;
    const double tolerance = std::max(BRep_Tool::Tolerance(iOld), BRep_Tool::Tolerance(ioEdge));
    const BRepAdaptor_Curve winding(ioEdge);
    const double start = winding.FirstParameter(), length = winding.LastParameter() - start;
    Line line = LineOf(iOld);
    double feet[pieces + 1];
    for (int i = 0; i <= pieces; ++i) {
      const GeomAPI_ProjectPointOnCurve foot = line.FootOf(winding.Value(start + length * i / pieces));
      if (foot.NbPoints() == 0 || foot.LowerDistance() > mostWay * tolerance) return false;
      feet[i] = foot.LowerDistanceParameter();
    }
    if (feet[0] > feet[pieces])
      line = {line.Curve->Reversed(), line.Curve->ReversedParameter(line.Last), line.Curve->ReversedParameter(line.First)};
    const std::optional<End> first = FindEnd(ioEdge, TopExp::FirstVertex(ioEdge), line),
                             last = FindEnd(ioEdge, TopExp::LastVertex(ioEdge), line);
    if (!first || !last || first->Parameter >= last->Parameter) return false;
    const End ends[] = {*first, *last};

    std::array<gp_Pnt2d, 2> middles;
    for (const int side : {0, 1}) {
      double from = 0, to = 0;
      const Handle(Geom2d_Curve) trace = BRep_Tool::CurveOnSurface(ioEdge, iFaces[side], from, to);
      if (trace.IsNull()) return false;
      middles[side] = trace->Value(start + length / 2);
    }
    const OldEdge before(ioEdge);
    const BRep_Builder make;
    for (const TopoDS_Face& face : iFaces) make.UpdateEdge(ioEdge, Handle(Geom2d_Curve)(), face, 0);
    make.UpdateEdge(ioEdge, line.Curve, 0);
    make.Range(ioEdge, ends[0].Parameter, ends[1].Parameter);
    double gap = 0;
    for (const int side : {0, 1}) {
      double from = 0, to = 0;
      const bool isFlat = BRep_Tool::Surface(iFaces[side])->IsKind(STANDARD_TYPE(Geom_Plane));
      const Handle(Geom2d_Curve) trace =
          isFlat ? BRep_Tool::CurveOnSurface(ioEdge, iFaces[side], from, to) : DrawTrace(ioEdge, iFaces[side], middles[side]);
      gap = trace.IsNull() ? Precision::Infinite() : std::max(gap, MeasureGap(ioEdge, iFaces[side], trace));
      if (!isFlat && !trace.IsNull()) make.UpdateEdge(ioEdge, trace, iFaces[side], 0);
    }
    if (gap > mostOff * tolerance) {
      before.BringBack();
      return false;
    }
    make.Range(ioEdge, ends[0].Parameter, ends[1].Parameter);
    Handle(BRep_TEdge)::DownCast(ioEdge.TShape())->Tolerance(std::max(Precision::Confusion(), slack * gap));
    for (const End& end : ends) {
      if (_OldCells.Contains(end.Corner)) continue;
      Handle(BRep_TVertex)::DownCast(end.Corner.TShape())->Pnt(end.Place);
      for (const TopoDS_Shape& edge : _Edges.FindFromKey(end.Corner))
        if (!edge.IsSame(ioEdge)) EndBesideCorners(TopoDS::Edge(edge.Oriented(TopAbs_FORWARD)));
    }
    return true;
  }

  const TopTools_IndexedMapOfShape& _OldCells;
  const TopTools_IndexedDataMapOfShapeListOfShape& _Edges;
  TopTools_IndexedDataMapOfShapeListOfShape _Faces;
  std::vector<int> _Rough;
};

// The edges that make a face invalid: those of the drawn ones that don't lie on it, or else all.
TopTools_MapOfShape FindUnsound(const TopoDS_Shape& iFace, const TopTools_MapOfShape& iDrawn) {
  const BRepCheck_Analyzer check(iFace);
  TopTools_MapOfShape unsound;
  if (check.IsValid()) return unsound;
  const std::vector<TopoDS_Shape> edges = PartsOfKind(iFace, TopAbs_EDGE);
  for (const TopoDS_Shape& edge : edges) {
    if (!iDrawn.Contains(edge)) continue;
    const Handle(BRepCheck_Result)& result = check.Result(edge);
    for (result->InitContextIterator(); result->MoreShapeInContext(); result->NextShapeInContext())
      if (result->ContextualShape().IsSame(iFace) && result->StatusOnShape().First() != BRepCheck_NoError) unsound.Add(edge);
  }
  if (unsound.IsEmpty())
    for (const TopoDS_Shape& edge : edges) unsound.Add(edge);
  return unsound;
}

// Other faces may need a corner as wide as it was, as where borders leave it side by side and cross a little beyond.
void WidenForOthers(const TopTools_DataMapOfShapeReal& iFormer, const TopTools_IndexedMapOfShape& iOld,
                    const TopTools_IndexedDataMapOfShapeListOfShape& iFaces,
                    const TopTools_IndexedDataMapOfShapeListOfShape& iEdges) {
  TopTools_DataMapOfShapeInteger known;
  const auto isSound = [&](const TopoDS_Shape& iFace) {
    if (!known.IsBound(iFace)) known.Bind(iFace, BRepCheck_Analyzer(iFace).IsValid());
    return known.Find(iFace) != 0;
  };
  for (TopTools_DataMapOfShapeReal::Iterator end(iFormer); end.More(); end.Next()) {
    const Handle(BRep_TVertex) vertex = Handle(BRep_TVertex)::DownCast(end.Key().TShape());
    if (iOld.Contains(end.Key()) || vertex->Tolerance() >= end.Value()) continue;
    if (!std::ranges::all_of(iEdges.FindFromKey(end.Key()),
                             [&](const TopoDS_Shape& iEdge) { return std::ranges::all_of(iFaces.FindFromKey(iEdge), isSound); }))
      vertex->Tolerance(end.Value());
  }
}

// Edges that don't go with their neighbours come back, and their ends become as wide again as faces may need them. Old vertices
// stay as they are.
void TakeBackUnfit(std::vector<OldEdge> iDrawn, const TopTools_IndexedMapOfShape& iOld,
                   const TopTools_IndexedDataMapOfShapeListOfShape& iFaces,
                   const TopTools_IndexedDataMapOfShapeListOfShape& iEdges) {
  TopTools_DataMapOfShapeReal former, least;  // tolerances of ends; the latter grow where edges come back
  for (const OldEdge& edge : iDrawn)
    for (const TopoDS_Shape& end : PartsOfKind(edge.Edge, TopAbs_VERTEX)) {
      former.Bind(end, BRep_Tool::Tolerance(TopoDS::Vertex(end)));
      least.Bind(end, 0);
    }
  const auto fitEnds = [&](const TopoDS_Edge& iEdge) {
    bool fit = true;
    for (const TopoDS_Shape& end : PartsOfKind(iEdge, TopAbs_VERTEX)) {
      const TopoDS_Vertex& vertex = TopoDS::Vertex(end);
      const double need = FindNeed(vertex, iEdges.FindFromKey(vertex));
      if (!iOld.Contains(vertex))
        Handle(BRep_TVertex)::DownCast(vertex.TShape())->Tolerance(std::max(need, least(vertex)));
      else
        fit = fit && need <= (1 + 2e-2) * BRep_Tool::Tolerance(vertex);
    }
    return fit;
  };
  while (!iDrawn.empty()) {
    TopTools_MapOfShape drawn, unfitting;
    for (const OldEdge& edge : iDrawn) {
      drawn.Add(edge.Edge);
      if (!fitEnds(edge.Edge)) unfitting.Add(edge.Edge);
    }
    TopTools_MapOfShape checked;  // a face may have many of the edges, and its check takes long
    for (const OldEdge& edge : iDrawn)
      if (!unfitting.Contains(edge.Edge))
        for (const TopoDS_Shape& face : iFaces.FindFromKey(edge.Edge))
          if (checked.Add(face)) unfitting.Unite(FindUnsound(face, drawn));
    std::vector<OldEdge> fit, unfit;
    for (const OldEdge& edge : iDrawn) (unfitting.Contains(edge.Edge) ? unfit : fit).push_back(edge);
    if (unfit.empty()) break;
    for (const OldEdge& edge : unfit) {
      edge.BringBack();
      for (const TopoDS_Shape& end : PartsOfKind(edge.Edge, TopAbs_VERTEX)) least.Bind(end, former(end));
    }
    for (const OldEdge& edge : unfit) fitEnds(edge.Edge);
    iDrawn = std::move(fit);
  }
  WidenForOthers(former, iOld, iFaces, iEdges);
}

// New edges, but for those of faces that have no closed outline then: the corners of a sliver may cover most of its short sides.
void EndNewBesideCorners(const TopTools_IndexedMapOfShape& iOld, const TopTools_IndexedDataMapOfShapeListOfShape& iFaces) {
  struct Range {
    double From, To;
  };
  NCollection_DataMap<TopoDS_Shape, Range, TopTools_ShapeMapHasher> moved;
  for (int i = 1; i <= iFaces.Extent(); ++i) {
    const TopoDS_Edge edge = TopoDS::Edge(iFaces.FindKey(i).Oriented(TopAbs_FORWARD));
    if (iOld.Contains(edge) || !BRep_Tool::SameRange(edge)) continue;
    Range former{};
    BRep_Tool::Range(edge, former.From, former.To);
    if (EndBesideCorners(edge)) moved.Bind(edge, former);
  }
  std::vector<TopoDS_Shape> changed;
  for (decltype(moved)::Iterator edge(moved); edge.More(); edge.Next()) changed.push_back(edge.Key());
  while (!changed.empty()) {
    TopTools_MapOfShape checked;
    std::vector<TopoDS_Shape> unfit;
    for (const TopoDS_Shape& edge : changed)
      for (const TopoDS_Shape& face : iFaces.FindFromKey(edge))
        if (checked.Add(face) && !BRepCheck_Analyzer(face).IsValid())
          for (const TopoDS_Shape& side : PartsOfKind(face, TopAbs_EDGE))
            if (const Range* const former = moved.Seek(side)) {
              BRep_Builder().Range(TopoDS::Edge(side), former->From, former->To);
              moved.UnBind(side);
              unfit.push_back(side);
            }
    changed = std::move(unfit);
  }
}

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
  std::vector<OldEdge> drawn;
  constexpr double mostWay = 1e-5, mostOff = 1e-6;  // farther off, edges would leave their corners
  const auto drawMeeting = [&](const TopoDS_Edge& iEdge, const TopTools_ListOfShape& iFaces) {
    if (iFaces.Extent() != 2 || BRep_Tool::IsClosed(iEdge) || BRepAdaptor_Curve(iEdge).GetType() != GeomAbs_BSplineCurve)
      return false;
    drawn.emplace_back(iEdge);
    const bool isMeeting = IsFree(iEdge, iFaces)
                               ? DrawMeeting(iEdge, iFaces, {Meeting::Kind::Crossing, Meeting::Kind::Touching}, mostWay, mostOff)
                               : DrawMeeting(iEdge, iFaces, {Meeting::Kind::Fixed}, mostWay, mostOff);
    if (!isMeeting) drawn.pop_back();
    return isMeeting;
  };
  for (const int i : rough) {
    const TopoDS_Edge edge = TopoDS::Edge(faces.FindKey(i).Oriented(TopAbs_FORWARD));
    const bool isRedrawn = Redraw(edge, faces(i), Aim::Traces);
    // No trace follows an edge whose speed leaps, or one that turns round within few of its parameters: these need others. What
    // else still misses its faces lies off them, and new curves through many more places would lie no better.
    const bool needsCurve = isRedrawn || ((LeapsInSpeed(edge) || BendsTightly(edge)) && MissesItsFaces(edge, faces(i)));
    const bool isMeeting = needsCurve && drawMeeting(edge, faces(i));
    if (isRedrawn || isMeeting)
      for (const TopoDS_Shape& end : PartsOfKind(edge, TopAbs_VERTEX)) ends.Add(end);
  }
  if (ends.IsEmpty()) return iShape;
  const auto isValid = [&] {
    constexpr double slack = 2;  // where the engine looks for ends among the parameters of a surface, a corner covers less
    for (TopTools_MapOfShape::Iterator end(ends); end.More(); end.Next()) {
      const TopoDS_Vertex& vertex = TopoDS::Vertex(end.Value());
      Handle(BRep_TVertex)::DownCast(vertex.TShape())->Tolerance(slack * FindNeed(vertex, edges.FindFromKey(vertex)));
    }
    return BRepCheck_Analyzer(copy).IsValid();
  };
  if (isValid()) return copy;
  if (drawn.empty()) return iShape;
  TakeBackUnfit(std::move(drawn), {}, faces, edges);
  return isValid() ? copy : iShape;
}

void DrawMeetingsPrecisely(const TopoDS_Shape& ioNew, const TopoDS_Shape& iOld, const MeetingLimits& iLimits) {
  constexpr double way = 10;  // in tolerances
  TopTools_IndexedMapOfShape old;
  TopExp::MapShapes(iOld, old);
  TopTools_IndexedDataMapOfShapeListOfShape faces, edges;
  TopExp::MapShapesAndUniqueAncestors(ioNew, TopAbs_EDGE, TopAbs_FACE, faces);
  TopExp::MapShapesAndUniqueAncestors(ioNew, TopAbs_VERTEX, TopAbs_EDGE, edges);
  std::vector<OldEdge> drawn;
  const RoughMeetings former(iOld, old, edges);
  for (int i = 1; i <= faces.Extent(); ++i) {
    const TopoDS_Edge edge = TopoDS::Edge(faces.FindKey(i).Oriented(TopAbs_FORWARD));
    if (old.Contains(edge) || faces(i).Extent() != 2 || BRep_Tool::Degenerated(edge) || !BRep_Tool::SameParameter(edge) ||
        !BRep_Tool::SameRange(edge))
      continue;
    const bool isRough = BRep_Tool::Tolerance(edge) > iLimits.Rough;
    if (!isRough && !(IsFree(edge, faces(i)) && BendsTightly(edge))) continue;
    const double tolerance = std::max(BRep_Tool::Tolerance(edge), iLimits.Rough);
    drawn.emplace_back(edge);
    const TopoDS_Face &one = TopoDS::Face(faces(i).First()), &other = TopoDS::Face(faces(i).Last());
    const auto drawConic = [&](const TopoDS_Face& iFlat, const TopoDS_Face& iRound) {
      return DrawConic(edge, iFlat, iRound, way * tolerance, iLimits.FromCorners);
    };
    if (isRough && (drawConic(one, other) || drawConic(other, one))) continue;
    const auto draw = [&](Meeting::Kind iKind) {
      return DrawMeeting(edge, faces(i), {iKind}, way * tolerance, tolerance / way, iLimits.FromCorners);
    };
    if (!draw(Meeting::Kind::Crossing) && !(isRough && former.Draw(edge, one, other)) &&
        !(IsFree(edge, faces(i)) && draw(Meeting::Kind::Touching)) && !Redraw(edge, faces(i), Aim::Tolerance))
      drawn.pop_back();
  }
  TakeBackUnfit(std::move(drawn), old, faces, edges);
  EndNewBesideCorners(old, faces);
}

FormerCells::FormerCells(const TopoDS_Shape& iShape, const TopoDS_Shape& iOther) {
  TopTools_IndexedMapOfShape cells, others;
  TopExp::MapShapes(iShape, cells);
  TopExp::MapShapes(iOther, others);
  for (int i = 1; i <= cells.Extent(); ++i) {
    if (others.Contains(cells(i))) continue;
    if (const auto edge = Handle(BRep_TEdge)::DownCast(cells(i).TShape()); !edge.IsNull()) {
      Edge& former = _Edges.emplace_back(Edge{edge, {}, edge->Tolerance()});
      for (const Handle(BRep_CurveRepresentation) & curve : edge->Curves()) former.Curves.Append(curve->Copy());
    } else if (const auto vertex = Handle(BRep_TVertex)::DownCast(cells(i).TShape()); !vertex.IsNull()) {
      _Vertices.push_back({vertex, vertex->Pnt(), vertex->Tolerance()});
    }
  }
}

void FormerCells::BringBack() const {
  for (const Edge& edge : _Edges) {
    edge.Cell->ChangeCurves() = edge.Curves;
    edge.Cell->Tolerance(edge.Tolerance);
  }
  for (const Vertex& vertex : _Vertices) {
    vertex.Cell->Pnt(vertex.Point);
    vertex.Cell->Tolerance(vertex.Tolerance);
  }
}
