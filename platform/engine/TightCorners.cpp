/*
 * Measures how far the ends of edges, in space and on their faces, lie from the vertex they share,
 * and moves or resizes vertices and edges accordingly. TightenCorners, WidenToCorners and
 * KeptCorners write straight into the shape they are given, so other shapes that share those
 * vertices change too, while MeetInCorners works on a copy and returns its input if the copy fails
 * the check. TightenCorners first makes its changes and then takes back those beside faces that
 * are unsound afterwards. KeptCorners notes places and tolerances when it is made and writes them
 * back when it is destroyed.
 */
#include "engine/TightCorners.h"

#include <BRepAdaptor_Curve.hxx>
#include <BRepAdaptor_Surface.hxx>
#include <BRepBuilderAPI_Copy.hxx>
#include <BRepCheck_Analyzer.hxx>
#include <BRep_Builder.hxx>
#include <BRep_Tool.hxx>
#include <ElCLib.hxx>
#include <Geom2d_Curve.hxx>
#include <Geom_Curve.hxx>
#include <Precision.hxx>
#include <TopExp.hxx>
#include <TopTools_DataMapOfShapeInteger.hxx>
#include <TopTools_IndexedDataMapOfShapeListOfShape.hxx>
#include <TopTools_IndexedMapOfShape.hxx>
#include <TopTools_ListOfShape.hxx>
#include <TopoDS.hxx>
#include <TopoDS_Edge.hxx>
#include <algorithm>
#include <numeric>
#include <vector>

#include "engine/ZorShapeParts.h"

namespace {

constexpr double Wide = 1e-5;  // less than that disturbs nobody

// In space, and on each surface beside the edge.
void AppendEnds(const TopoDS_Vertex& iCorner, const TopoDS_Edge& iEdge, const TopTools_ListOfShape* iFaces,
                std::vector<gp_XYZ>& ioEnds) {
  double first, last;
  // One parameter serves the curve in space and the traces alike, so the points differ by as much
  // as those curves stray from each other at this end.
  const double place = BRep_Tool::Parameter(iCorner, iEdge);
  if (const Handle(Geom_Curve) curve = BRep_Tool::Curve(iEdge, first, last); !curve.IsNull())
    ioEnds.push_back(curve->Value(place).XYZ());
  if (!iFaces) return;
  for (const TopoDS_Shape& face : *iFaces)
    if (const Handle(Geom2d_Curve) trace = BRep_Tool::CurveOnSurface(iEdge, TopoDS::Face(face), first, last); !trace.IsNull()) {
      const gp_Pnt2d end = trace->Value(place);
      // The adaptor applies the face's location. False spares it working out the face's bounds,
      // which a single point doesn't need.
      ioEnds.push_back(BRepAdaptor_Surface(TopoDS::Face(face), false).Value(end.X(), end.Y()).XYZ());
    }
}

// Works in two passes: Run changes vertices one by one, then Restore judges the faces with all
// changes in place. The maps are filled once, as only places and tolerances change, not the
// topology.
class CornerTightener {
 public:
  explicit CornerTightener(const TopoDS_Shape& iShape) {
    // An edge that several faces share may be listed more than once for a corner; its ends then
    // weigh more in the mean that Tighten takes.
    TopExp::MapShapesAndAncestors(iShape, TopAbs_VERTEX, TopAbs_EDGE, _Edges);
    TopExp::MapShapesAndAncestors(iShape, TopAbs_EDGE, TopAbs_FACE, _Faces);
  }

  void Run(const std::function<bool(const TopoDS_Vertex&)>& iIsKept) {
    for (int k = 1; k <= _Edges.Extent(); ++k)
      if (const TopoDS_Vertex& corner = TopoDS::Vertex(_Edges.FindKey(k));
          BRep_Tool::Tolerance(corner) > Wide && !iIsKept(corner))
        Tighten(corner, _Edges(k));
    Restore();
  }

 private:
  // What Restore needs to undo one change. Place is in the vertex's own frame, as the engine
  // stores it, and Edges points into _Edges, which must not be altered while changes are held.
  struct Change {
    Handle(BRep_TVertex) Corner;
    gp_Pnt Place;
    double Tolerance;
    const TopTools_ListOfShape* Edges;
  };

  // Where two edges leave a corner side by side, they may cross beside it, and a face needs the wide one.
  void Restore() const {
    // Verdicts are kept from the first check of a face. So an unsound face sends back each changed
    // corner on it, even after one of them has already gone back, and no face is checked twice.
    TopTools_DataMapOfShapeInteger known;
    const auto isSound = [&](const TopoDS_Shape& iFace) {
      if (!known.IsBound(iFace)) known.Bind(iFace, BRepCheck_Analyzer(iFace).IsValid());
      return known.Find(iFace) != 0;
    };
    // One unsound face beside one of its edges is enough to send a corner back. Edges without
    // faces raise no objection.
    for (const Change& change : _Changes)
      if (!std::ranges::all_of(*change.Edges, [&](const TopoDS_Shape& iEdge) {
            const TopTools_ListOfShape* const faces = _Faces.Seek(iEdge);
            return !faces || std::ranges::all_of(*faces, isSound);
          })) {
        change.Corner->Pnt(change.Place);
        change.Corner->Tolerance(change.Tolerance);
      }
  }

  // The mean of the edges' ends becomes the new place, and the tolerance grows from there until it
  // covers the widest edge and the farthest end. With edges of 1e-7 and ends up to 2e-6 from the
  // mean, a corner of 1e-3 shrinks to 2.02e-6.
  void Tighten(const TopoDS_Vertex& ioCorner, const TopTools_ListOfShape& iEdges) {
    constexpr double slack = 1.01, least = 0.5;  // less gain isn't worth a change
    double tolerance = Precision::Confusion();
    std::vector<gp_XYZ> precise, rough;
    for (const TopoDS_Shape& edge : iEdges) {
      const double width = BRep_Tool::Tolerance(TopoDS::Edge(edge));
      tolerance = std::max(tolerance, width);
      AppendEnds(ioCorner, TopoDS::Edge(edge), _Faces.Seek(edge), width > Wide ? rough : precise);
    }
    // An edge that misses its faces must not pull the corner away from where others meet exactly.
    const std::vector<gp_XYZ>& meeting = precise.empty() ? rough : precise;
    if (meeting.empty()) return;
    const gp_XYZ middle = std::accumulate(meeting.begin(), meeting.end(), gp_XYZ()) / static_cast<double>(meeting.size());
    // Rough ends may have had no say in the place, but the corner must still reach them, or their
    // edges would end outside it.
    for (const std::vector<gp_XYZ>& ends : {precise, rough})
      for (const gp_XYZ& end : ends) tolerance = std::max(tolerance, slack * (end - middle).Modulus());
    // A corner of 1e-4 stays as it is if it would still need 6e-5, and changes if 4e-5 is enough.
    if (tolerance > least * BRep_Tool::Tolerance(ioCorner)) return;
    const Handle(BRep_TVertex) vertex = Handle(BRep_TVertex)::DownCast(ioCorner.TShape());
    _Changes.push_back({vertex, vertex->Pnt(), vertex->Tolerance(), &iEdges});
    // The ends were measured in the shape's frame, but the vertex stores its point without its
    // location, so that is taken off first.
    vertex->Pnt(gp_Pnt(middle).Transformed(ioCorner.Location().Transformation().Inverted()));
    vertex->Tolerance(tolerance);
  }

  TopTools_IndexedDataMapOfShapeListOfShape _Edges, _Faces;
  std::vector<Change> _Changes;
};

// On a circle the parameter is taken within half a turn of iNear, so that an edge's range doesn't
// jump by a whole turn: near 6.2, a foot at 0.1 comes back as 6.383.
double FootOn(const BRepAdaptor_Curve& iCurve, const gp_Pnt& iPoint, double iNear) {
  if (iCurve.GetType() == GeomAbs_Line) return ElCLib::Parameter(iCurve.Line(), iPoint);
  return ElCLib::InPeriod(ElCLib::Parameter(iCurve.Circle(), iPoint), iNear - M_PI, iNear + M_PI);
}

// Lines and circles that end at a wide corner, not all the same way, and the one place where they all pass, if there is such.
class CommonPlace {
 public:
  // Each early return leaves _IsFound false, so a single edge of another kind rules out the whole
  // corner. A closed edge does so too, since both its ends are here and IsLast couldn't tell them
  // apart.
  CommonPlace(const TopoDS_Vertex& iCorner, const TopTools_ListOfShape& iEdges) {
    for (const TopoDS_Shape& shape : iEdges) {
      const TopoDS_Edge edge = TopoDS::Edge(shape.Oriented(TopAbs_FORWARD));
      if (BRep_Tool::Degenerated(edge) || !BRep_Tool::SameRange(edge) || BRep_Tool::IsClosed(edge)) return;
      const BRepAdaptor_Curve curve(edge);
      // Lines and circles come first in the engine's list of curve types, so this turns away all
      // others, which FootOn can't handle.
      if (curve.GetType() > GeomAbs_Circle) return;
      const bool isLast = TopExp::LastVertex(edge).IsSame(iCorner);
      _Ends.push_back({edge, curve, isLast, isLast ? curve.LastParameter() : curve.FirstParameter()});
    }
    constexpr int rounds = 10;
    constexpr double exact = 1e-10, across = 0.1;
    const auto wayOf = [](const End& iEnd) { return iEnd.Curve.DN(iEnd.Parameter, 1); };
    // Edges that run nearly parallel have no well-defined crossing, so at least one must leave the
    // first by a sine of more than 0.1, about 6 degrees. Without ends the test is true at once and
    // _Ends[0] isn't read.
    if (std::ranges::none_of(_Ends, [&](const End& iEnd) {
          return wayOf(iEnd).Crossed(wayOf(_Ends[0])).Magnitude() >
                 across * wayOf(iEnd).Magnitude() * wayOf(_Ends[0]).Magnitude();
        }))
      return;
    _Point = BRep_Tool::Pnt(iCorner);
    // The point is dropped onto one curve after the other until a whole round moves it by less
    // than 1e-10 at each step. Two lines at right angles get there in the first round and the
    // second confirms it; flatter crossings need more, and what hasn't settled after ten rounds
    // counts as not found.
    for (int round = 0; round < rounds && !_IsFound; ++round) {
      _IsFound = true;
      for (const End& end : _Ends) {
        const gp_Pnt foot = end.Curve.Value(FootOn(end.Curve, _Point, end.Parameter));
        _IsFound = _IsFound && foot.Distance(_Point) < exact;
        _Point = foot;
      }
    }
    // Wider gaps are no rounding errors, and without any a corner is as wide as someone wants it.
    constexpr double least = 1e-6, most = 1e-4;
    double gap = 0;
    // Measured from the ends as they are now: edges that stop 2e-5 short of the common place
    // qualify, those 2e-4 short don't. The place must also lie within the corner's present
    // tolerance.
    for (const End& end : _Ends) gap = std::max(gap, _Point.Distance(end.Curve.Value(end.Parameter)));
    _IsFound = _IsFound && gap > least && gap < most && _Point.Distance(BRep_Tool::Pnt(iCorner)) < BRep_Tool::Tolerance(iCorner);
  }
  bool IsFound() const { return _IsFound; }

  // Needs IsFound(), as otherwise _Point and _Ends may be unset or incomplete.
  void MoveTo(const TopoDS_Vertex& ioCorner) const {
    const BRep_Builder make;
    double tolerance = Precision::Confusion();
    for (const End& end : _Ends) {
      double range[2] = {end.Curve.FirstParameter(), end.Curve.LastParameter()};
      // IsLast serves as the index, so only the end at this corner moves and the other keeps its
      // parameter. Range sets all curves of the edge at once, which is why the constructor asks
      // for SameRange.
      range[end.IsLast] = FootOn(end.Curve, _Point, end.Parameter);
      make.Range(end.Edge, range[0], range[1]);
      tolerance = std::max(tolerance, BRep_Tool::Tolerance(end.Edge));
    }
    const Handle(BRep_TVertex) vertex = Handle(BRep_TVertex)::DownCast(ioCorner.TShape());
    vertex->Pnt(_Point);
    vertex->Tolerance(tolerance);
  }

 private:
  struct End {
    TopoDS_Edge Edge;
    BRepAdaptor_Curve Curve;
    bool IsLast;
    double Parameter;
  };
  std::vector<End> _Ends;
  gp_Pnt _Point;
  bool _IsFound = false;
};

}  // namespace

TopoDS_Shape MeetInCorners(const TopoDS_Shape& iShape) {
  const auto findEdges = [](const TopoDS_Shape& iOf) {
    TopTools_IndexedDataMapOfShapeListOfShape edges;
    TopExp::MapShapesAndUniqueAncestors(iOf, TopAbs_VERTEX, TopAbs_EDGE, edges);
    return edges;
  };
  const TopTools_IndexedDataMapOfShapeListOfShape edges = findEdges(iShape);
  std::vector<int> wide;
  for (int k = 1; k <= edges.Extent(); ++k)
    if (const TopoDS_Vertex& corner = TopoDS::Vertex(edges.FindKey(k));
        BRep_Tool::Tolerance(corner) > Wide && CommonPlace(corner, edges(k)).IsFound())
      wide.push_back(k);
  if (wide.empty()) return iShape;
  // MoveTo writes into edges and vertices, so the topology is copied, while curves and surfaces
  // stay shared.
  const TopoDS_Shape copy = BRepBuilderAPI_Copy(iShape, false, false).Shape();  // all in the same order
  const TopTools_IndexedDataMapOfShapeListOfShape copied = findEdges(copy);
  // Found anew on the copy, one corner after the other: an edge with two such corners then has the
  // range that the first move gave it when the second reads it.
  for (const int k : wide) CommonPlace(TopoDS::Vertex(copied.FindKey(k)), copied(k)).MoveTo(TopoDS::Vertex(copied.FindKey(k)));
  return BRepCheck_Analyzer(copy).IsValid() ? copy : iShape;
}

void TightenCorners(const TopoDS_Shape& ioShape, const std::function<bool(const TopoDS_Vertex&)>& iIsKept) {
  CornerTightener(ioShape).Run(iIsKept);
}

bool HasMeltedCorners(const TopoDS_Shape& iShape, const std::vector<TopoDS_Shape>& iOld,
                      const TopTools_DataMapOfShapeListOfShape& iMoved) {
  constexpr double most = 2e-3;
  TopTools_IndexedDataMapOfShapeListOfShape edges, faces;
  TopExp::MapShapesAndAncestors(iShape, TopAbs_VERTEX, TopAbs_EDGE, edges);
  TopExp::MapShapesAndAncestors(iShape, TopAbs_EDGE, TopAbs_FACE, faces);
  for (int k = 1; k <= edges.Extent(); ++k) {
    const TopoDS_Vertex& corner = TopoDS::Vertex(edges.FindKey(k));
    if (BRep_Tool::Tolerance(corner) < most) continue;
    const gp_Pnt point = BRep_Tool::Pnt(corner);
    std::vector<gp_XYZ> ends;
    for (const TopoDS_Shape& edge : edges(k)) AppendEnds(corner, TopoDS::Edge(edge), faces.Seek(edge), ends);
    double gap = 0;
    for (const gp_XYZ& end : ends) gap = std::max(gap, point.Distance(end));
    // An old corner accounts for the gap if it reached about as far. With a gap of 0.01, one of
    // tolerance 0.0085 that lies 0.0004 away does, since 0.0104 is less than 0.0105. For one that
    // has become this corner the distance doesn't count.
    const auto isAsWide = [&](const TopoDS_Shape& iPlace) {
      const TopoDS_Vertex& place = TopoDS::Vertex(iPlace);
      const TopTools_ListOfShape* const images = iMoved.Seek(place);
      const bool hasMoved =
          images && std::ranges::any_of(*images, [&](const TopoDS_Shape& iImage) { return iImage.IsSame(corner); });
      return (hasMoved ? 0 : point.Distance(BRep_Tool::Pnt(place))) + gap < BRep_Tool::Tolerance(place) + most;
    };
    if (gap > most && std::ranges::none_of(iOld, [&](const TopoDS_Shape& iBefore) {
          return std::ranges::any_of(PartsOfKind(iBefore, TopAbs_VERTEX), isAsWide);
        }))
      return true;
  }
  return false;
}

void WidenToCorners(const TopoDS_Shape& ioShape, const TopoDS_Shape& iOld) {
  constexpr double slack = 1.01;
  TopTools_IndexedMapOfShape edges, old;
  TopExp::MapShapes(ioShape, TopAbs_EDGE, edges);
  TopExp::MapShapes(iOld, old);
  for (int k = 1; k <= edges.Extent(); ++k) {
    // Seen forward, the first vertex belongs to range[0] and the last to range[1].
    const TopoDS_Edge edge = TopoDS::Edge(edges(k).Oriented(TopAbs_FORWARD));
    double range[2] = {0, 0}, gap = 0;
    const Handle(Geom_Curve) curve = BRep_Tool::Curve(edge, range[0], range[1]);
    const TopoDS_Vertex ends[2] = {TopExp::FirstVertex(edge), TopExp::LastVertex(edge)};
    if (old.Contains(edge) || curve.IsNull() || ends[0].IsNull() || ends[1].IsNull()) continue;
    for (const int end : {0, 1}) gap = std::max(gap, slack * BRep_Tool::Pnt(ends[end]).Distance(curve->Value(range[end])));
    // An old corner is left alone: if it isn't wide enough already, the edge isn't widened either.
    // New ones may grow.
    const auto mayCover = [&](const TopoDS_Vertex& iCorner) {
      return BRep_Tool::Tolerance(iCorner) >= gap || !old.Contains(iCorner);
    };
    if (gap < Wide || gap <= BRep_Tool::Tolerance(edge) || !std::ranges::all_of(ends, mayCover)) continue;
    const BRep_Builder make;
    // Both updates only ever raise a tolerance. The vertices follow the edge because the engine
    // wants them at least as wide as the edges they end.
    make.UpdateEdge(edge, gap);
    for (const TopoDS_Vertex& corner : ends) make.UpdateVertex(corner, gap);
  }
}

// The handles keep the vertices alive even if the shape goes first, so the destructor can write to
// them.
KeptCorners::KeptCorners(const TopoDS_Shape& iShape, Which iWhich) {
  for (const TopoDS_Shape& corner : PartsOfKind(iShape, TopAbs_VERTEX))
    if (const Handle(BRep_TVertex) vertex = Handle(BRep_TVertex)::DownCast(corner.TShape());
        iWhich == Which::All || vertex->Tolerance() > Wide)
      _Corners.push_back({vertex, vertex->Pnt(), vertex->Tolerance()});
}
KeptCorners::~KeptCorners() {
  for (const Corner& corner : _Corners) {
    corner.Vertex->Pnt(corner.Point);
    corner.Vertex->Tolerance(corner.Tolerance);
  }
}
