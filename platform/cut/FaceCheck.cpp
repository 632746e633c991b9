#include "cut/FaceCheck.h"

#include <BRepCheck_Edge.hxx>
#include <BRepCheck_Face.hxx>
#include <BRepCheck_ListOfStatus.hxx>
#include <BRepCheck_Vertex.hxx>
#include <BRepCheck_Wire.hxx>
#include <BRep_Tool.hxx>
#include <Geom2d_Curve.hxx>
#include <Geom2d_Line.hxx>
#include <Geom_Plane.hxx>
#include <NCollection_DataMap.hxx>
#include <Standard_Failure.hxx>
#include <TopExp.hxx>
#include <TopExp_Explorer.hxx>
#include <TopTools_MapOfShape.hxx>
#include <TopTools_ShapeMapHasher.hxx>
#include <TopoDS.hxx>
#include <TopoDS_Iterator.hxx>
#include <algorithm>
#include <array>
#include <gp_Pln.hxx>

#include "cut/PlainOutlines.h"
#include "engine/ZorShapeParts.h"

namespace {

bool IsGood(const BRepCheck_ListOfStatus& iStates) {
  return std::all_of(iStates.begin(), iStates.end(), [](BRepCheck_Status iState) { return iState == BRepCheck_NoError; });
}

// In itself and where it is used.
bool IsGoodIn(const Handle(BRepCheck_Result) & iCell, const TopoDS_Shape& iUser) {
  iCell->InContext(iUser);
  if (!IsGood(iCell->Status())) return false;
  for (iCell->InitContextIterator(); iCell->MoreShapeInContext(); iCell->NextShapeInContext())
    if (!IsGood(iCell->StatusOnShape())) return false;
  return true;
}

// Edges of a loop stand in any order, so each gives the ends of its own pieces.
std::vector<gp_Pnt2d> PointsAlong(const std::vector<TopoDS_Shape>& iEdges, const TopoDS_Face& iForward) {
  std::vector<gp_Pnt2d> points;
  for (const TopoDS_Shape& edge : iEdges) {
    double from = 0, to = 0;
    const Handle(Geom2d_Curve) curve = BRep_Tool::CurveOnSurface(TopoDS::Edge(edge), iForward, from, to);
    if (curve.IsNull()) continue;
    const int count = Handle(Geom2d_Line)::DownCast(curve).IsNull() ? 20 : 1;
    for (int i = 0; i < count; ++i)
      for (const int end : {i, i + 1}) points.push_back(curve->Value(from + end * (to - from) / count));
  }
  return points;
}

// By the pieces that a ray from there crosses.
bool IsWithin(const gp_Pnt2d& iPlace, const std::vector<gp_Pnt2d>& iPieces) {
  bool isWithin = false;
  for (std::size_t i = 0; i + 1 < iPieces.size(); i += 2) {
    const gp_Vec2d from(iPlace, iPieces[i]), to(iPlace, iPieces[i + 1]);
    if ((from.Y() > 0) != (to.Y() > 0) && (from.Crossed(to) > 0) == (to.Y() > 0)) isWithin = !isWithin;
  }
  return isWithin;
}

// Whether edges follow each other once round, each vertex with one that comes and one that goes. That isn't all to be asked where
// the surface closes, or where an edge is wider than its corner, beside which it may end.
bool IsSimpleLoop(const TopoDS_Wire& iWire) {
  NCollection_DataMap<TopoDS_Shape, TopoDS_Shape, TopTools_ShapeMapHasher> next;  // the vertex to which an edge leads
  for (TopoDS_Iterator edge(iWire); edge.More(); edge.Next()) {
    TopoDS_Vertex ends[2];
    TopExp::Vertices(TopoDS::Edge(edge.Value()), ends[0], ends[1], true);
    if (edge.Value().Orientation() > TopAbs_REVERSED || ends[0].IsNull() || ends[1].IsNull() || !next.Bind(ends[0], ends[1]))
      return false;
    const double width = BRep_Tool::Tolerance(TopoDS::Edge(edge.Value()));
    if (width > BRep_Tool::Tolerance(ends[0]) || width > BRep_Tool::Tolerance(ends[1])) return false;
  }
  if (next.IsEmpty()) return false;
  const TopoDS_Shape start = decltype(next)::Iterator(next).Key();
  TopoDS_Shape at = start;
  for (int count = next.Extent(); count > 0; --count) {
    const TopoDS_Shape* const to = next.Seek(at);
    if (!to || (count > 1 && to->IsSame(start))) return false;
    at = *to;
  }
  return at.IsSame(start);
}

class FaceCheck {
 public:
  FaceCheck(const TopoDS_Face& iFace, const TopTools_IndexedMapOfShape& iOldEdges)
      : _Face(iFace),
        _OldEdges(iOldEdges),
        _Outlines(TopoDS::Face(iFace.Oriented(TopAbs_FORWARD)), iOldEdges),
        _IsClosed(BRep_Tool::Surface(iFace)->IsUClosed() || BRep_Tool::Surface(iFace)->IsVClosed()) {}

  std::vector<TopoDS_Shape> Run() {
    bool areOutlinesGood = true;
    int outline = 0;
    for (TopExp_Explorer wire(_Face, TopAbs_WIRE); wire.More(); wire.Next(), ++outline)
      if (HasNewEdge(wire.Current()))
        areOutlinesGood = IsOutlineGood(TopoDS::Wire(wire.Current()), _Outlines.IsPlain(outline)) && areOutlinesGood;
    if (!areOutlinesGood || !DoOutlinesFit()) _Invalid.insert(_Invalid.begin(), _Face);
    return std::move(_Invalid);
  }

 private:
  bool HasNewEdge(const TopoDS_Shape& iWire) const {
    for (TopoDS_Iterator edge(iWire); edge.More(); edge.Next())
      if (!_OldEdges.Contains(edge.Value())) return true;
    return false;
  }
  // An old edge that lay on this surface before: where it has no curve on a plane, it does so if it runs there.
  bool IsAsBefore(const TopoDS_Edge& iEdge) const {
    if (!_OldEdges.Contains(iEdge) || BRep_Tool::Degenerated(iEdge)) return false;
    double from = 0, to = 0;
    bool isStored = false;
    const Handle(Geom_Plane) plane = Handle(Geom_Plane)::DownCast(BRep_Tool::Surface(_Face));
    if (plane.IsNull()) return !BRep_Tool::CurveOnSurface(iEdge, _Face, from, to, &isStored).IsNull() && isStored;
    const Handle(Geom_Curve) curve = BRep_Tool::Curve(iEdge, from, to);
    const gp_Pln flat = plane->Pln();
    return !curve.IsNull() && std::ranges::all_of(std::array{0.0, 0.3, 0.7, 1.0}, [&](double iShare) {
      return flat.Distance(curve->Value(from + iShare * (to - from))) <= BRep_Tool::Tolerance(iEdge);
    });
  }
  bool IsOutlineGood(const TopoDS_Wire& iWire, bool iIsPlain) {
    bool areEdgesGood = true;
    for (TopoDS_Iterator part(iWire); part.More(); part.Next()) {
      if (!_Seen.Add(part.Value()) || IsAsBefore(TopoDS::Edge(part.Value()))) continue;
      const TopoDS_Edge& edge = TopoDS::Edge(part.Value());
      const Handle(BRepCheck_Edge) check = new BRepCheck_Edge(edge);
      check->GeometricControls(true);
      if (!IsGoodIn(check, _Face)) {
        areEdgesGood = false;
        _Invalid.push_back(edge);
      }
      for (TopoDS_Iterator end(edge); end.More(); end.Next()) {
        const Handle(BRepCheck_Vertex) corner = new BRepCheck_Vertex(TopoDS::Vertex(end.Value()));
        const bool isGood = IsGoodIn(corner, edge) && (!_Corners.Add(end.Value()) || IsGoodIn(corner, _Face));
        if (!isGood && _Seen.Add(end.Value())) _Invalid.push_back(end.Value());
      }
    }
    if (iIsPlain && !_IsClosed && IsSimpleLoop(iWire)) return areEdgesGood;
    const Handle(BRepCheck_Wire) check = new BRepCheck_Wire(iWire);
    check->GeometricControls(!iIsPlain);  // whether it crosses itself
    const bool isGood = IsGoodIn(check, _Face);
    if (!isGood) _Invalid.push_back(iWire);
    return areEdgesGood && isGood;
  }
  // One round all others, none across another one.
  bool DoOutlinesFit() const {
    const TopoDS_Face forward = TopoDS::Face(_Face.Oriented(TopAbs_FORWARD));
    std::vector<std::vector<gp_Pnt2d>> outer, holes;
    for (TopExp_Explorer wire(forward, TopAbs_WIRE); wire.More(); wire.Next()) {
      std::vector<TopoDS_Shape> edges;
      for (TopoDS_Iterator edge(wire.Current()); edge.More(); edge.Next()) edges.push_back(edge.Value());
      (AreaWithin(edges, forward) > 0 ? outer : holes).push_back(PointsAlong(edges, forward));
    }
    if (outer.size() != 1) return false;
    const auto isInside = [&](const std::vector<gp_Pnt2d>& iHole) {
      return std::ranges::any_of(iHole, [&](const gp_Pnt2d& iPlace) { return IsWithin(iPlace, outer[0]); });
    };
    // The engine takes longer to tell, but also knows what lies too near for points along it.
    if (!std::ranges::all_of(holes, isInside) && BRepCheck_Face(forward).OrientationOfWires() != BRepCheck_NoError) return false;
    return holes.empty() || _Outlines.AreApart() || BRepCheck_Face(forward).IntersectWires() == BRepCheck_NoError;
  }

  const TopoDS_Face& _Face;
  const TopTools_IndexedMapOfShape& _OldEdges;
  const PlainOutlines _Outlines;
  const bool _IsClosed;  // the surface, in one way at least
  TopTools_MapOfShape _Seen, _Corners;
  std::vector<TopoDS_Shape> _Invalid;
};

}  // namespace

std::vector<TopoDS_Shape> FindInvalidCellsOf(const TopoDS_Face& iFace, const TopTools_IndexedMapOfShape& iOldEdges) {
  try {
    return FaceCheck(iFace, iOldEdges).Run();
  } catch (const Standard_Failure&) {  // the engine stumbles over it
    return {iFace};
  }
}
