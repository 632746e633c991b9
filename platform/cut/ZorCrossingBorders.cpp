#include "cut/ZorCrossingBorders.h"

#include <BRepAdaptor_Curve.hxx>
#include <BRepAdaptor_Surface.hxx>
#include <BRepTools_ReShape.hxx>
#include <BRep_Builder.hxx>
#include <BRep_Tool.hxx>
#include <TopExp.hxx>
#include <TopExp_Explorer.hxx>
#include <TopTools_IndexedDataMapOfShapeListOfShape.hxx>
#include <TopTools_ListOfShape.hxx>
#include <TopoDS.hxx>
#include <TopoDS_Edge.hxx>
#include <TopoDS_Face.hxx>
#include <TopoDS_Vertex.hxx>
#include <algorithm>
#include <cmath>
#include <optional>
#include <utility>

#include "cut/SewnFaces.h"
#include "engine/ZorEngineAccess.h"
#include "engine/ZorShapeParts.h"

namespace {

// An edge as it leaves a corner.
class Leaving {
 public:
  Leaving(const TopoDS_Edge& iEdge, const TopoDS_Vertex& iCorner)
      : _Edge(TopoDS::Edge(iEdge.Oriented(TopAbs_FORWARD))), _Curve(_Edge), _IsLast(TopExp::LastVertex(_Edge).IsSame(iCorner)) {
    _Start = _IsLast ? _Curve.LastParameter() : _Curve.FirstParameter();
    _Curve.D1(_Start, _From, _Way);
    if (_IsLast) _Way.Reverse();
  }
  const gp_Vec& GetWay() const { return _Way; }
  double GetChord() const { return _Curve.Value(_Curve.FirstParameter()).Distance(_Curve.Value(_Curve.LastParameter())); }
  // At that distance from where it starts.
  double FindParameter(double iAway) const {
    constexpr int steps = 4;
    double way = iAway / _Way.Magnitude();
    for (int i = 0; i < steps; ++i)
      if (const double away = _From.Distance(PointAt(way)); away > 0) way *= iAway / away;
    return ParameterAt(way);
  }
  gp_Pnt Find(double iAway) const { return _Curve.Value(FindParameter(iAway)); }
  // The same edge from there on, with another corner.
  TopoDS_Edge StartAt(double iParameter, const TopoDS_Vertex& iCorner) const {
    const TopoDS_Vertex first = TopExp::FirstVertex(_Edge), last = TopExp::LastVertex(_Edge);
    TopoDS_Edge edge = TopoDS::Edge(_Edge.EmptyCopied());
    const BRep_Builder make;
    make.Add(edge, _IsLast ? first : TopoDS::Vertex(iCorner.Oriented(TopAbs_FORWARD)));
    make.Add(edge, (_IsLast ? iCorner : last).Oriented(TopAbs_REVERSED));
    make.Range(edge, _IsLast ? _Curve.FirstParameter() : iParameter, _IsLast ? iParameter : _Curve.LastParameter());
    return edge;
  }
  const TopoDS_Edge& GetEdge() const { return _Edge; }

 private:
  double ParameterAt(double iWay) const { return _Start + (_IsLast ? -iWay : iWay); }
  gp_Pnt PointAt(double iWay) const { return _Curve.Value(ParameterAt(iWay)); }

  TopoDS_Edge _Edge;
  BRepAdaptor_Curve _Curve;
  bool _IsLast;
  double _Start;
  gp_Pnt _From;
  gp_Vec _Way;
};

// How far from their corner two edges cross last.
std::optional<double> FindLastCrossing(const Leaving& iOne, const Leaving& iOther, const gp_Dir& iNormal, double iMostWay) {
  constexpr double mostAngle = 0.1, nearest = 1e-6, step = 0.8, mostShare = 0.05, precise = 1e-12;
  if (iOne.GetWay().Magnitude() < gp::Resolution() || iOther.GetWay().Magnitude() < gp::Resolution() ||
      iOne.GetWay().Angle(iOther.GetWay()) > mostAngle)
    return {};
  const auto sideAt = [&](double iAway) { return iOne.GetWay().Crossed(gp_Vec(iOne.Find(iAway), iOther.Find(iAway))) * iNormal; };
  double beyond = std::min(iMostWay, mostShare * std::min(iOne.GetChord(), iOther.GetChord()));
  const double side = sideAt(beyond);
  for (double away = step * beyond; away > nearest; beyond = std::exchange(away, step * away)) {
    if (sideAt(away) * side > 0) continue;
    while (beyond - away > precise) {
      const double middle = (away + beyond) / 2;
      (sideAt(middle) * side > 0 ? beyond : away) = middle;
    }
    return beyond;
  }
  return {};
}

// With the tolerance that the other edges there then need.
TopoDS_Vertex MoveCorner(const TopoDS_Vertex& iCorner, const gp_Pnt& iPlace) {
  constexpr double slack = 1.1;
  TopoDS_Vertex moved;
  BRep_Builder().MakeVertex(moved, iPlace, BRep_Tool::Tolerance(iCorner) + slack * iPlace.Distance(BRep_Tool::Pnt(iCorner)));
  return moved;
}

void EndCrossingBorders(const TopoDS_Face& iFace, const TopTools_IndexedMapOfShape& iOld, BRepTools_ReShape& ioExchange) {
  constexpr double mostWay = 1e-3;
  const BRepAdaptor_Surface surface(iFace, false);
  if (surface.GetType() != GeomAbs_Plane) return;
  for (const TopoDS_Shape& wire : PartsOfKind(iFace, TopAbs_WIRE)) {
    TopTools_IndexedDataMapOfShapeListOfShape edges;
    TopExp::MapShapesAndUniqueAncestors(wire, TopAbs_VERTEX, TopAbs_EDGE, edges);
    for (int i = 1; i <= edges.Extent(); ++i) {
      const TopoDS_Vertex corner = TopoDS::Vertex(edges.FindKey(i).Oriented(TopAbs_FORWARD));
      const TopTools_ListOfShape& both = edges(i);
      const auto isKept = [&](const TopoDS_Shape& iCell) { return iOld.Contains(iCell) || ioExchange.IsRecorded(iCell); };
      if (both.Extent() != 2 || isKept(corner) || isKept(both.First()) || isKept(both.Last())) continue;
      const Leaving one(TopoDS::Edge(both.First()), corner), other(TopoDS::Edge(both.Last()), corner);
      const std::optional<double> away = FindLastCrossing(one, other, surface.Plane().Axis().Direction(), mostWay);
      if (!away) continue;
      const TopoDS_Vertex moved = MoveCorner(corner, one.Find(*away));
      ioExchange.Replace(corner, moved);
      for (const Leaving& edge : {one, other}) ioExchange.Replace(edge.GetEdge(), edge.StartAt(edge.FindParameter(*away), moved));
    }
  }
}

}  // namespace

ZorBody* ZorEndCrossingBorders(ZorTopData* iTopData, ZorBody* iSolid, const ZorBody* iOrigin) {
  ZorBody* result = nullptr;
  CallEngine("borders that cross", [&] {
    TopTools_IndexedMapOfShape old;
    for (const ZorCell* const cell : iOrigin->GetCells<ZorEdge>()) old.Add(ShapeOf(cell));
    for (const ZorCell* const cell : iOrigin->GetCells<ZorVertex>()) old.Add(ShapeOf(cell));
    const TopoDS_Shape& solid = ShapeOf(iSolid);
    const Handle(BRepTools_ReShape) exchange = new BRepTools_ReShape;
    for (const ZorFace* const face : iSolid->GetCells<ZorFace>())
      if (!iOrigin->Contains(face)) EndCrossingBorders(TopoDS::Face(ShapeOf(face)), old, *exchange);
    const TopoDS_Shape changed = exchange->Apply(solid);
    if (changed.IsNull() || changed.IsSame(solid)) return;
    const auto image = [&](const TopoDS_Shape& iOld, TopTools_ListOfShape& ioImages) {
      if (const TopoDS_Shape now = exchange->Value(iOld); !now.IsNull() && !now.IsSame(iOld)) ioImages.Append(now);
    };
    ZorTemporary<ZorBody> made(ImportResult(iSolid->GetFactory(), changed, {iSolid}, {image, {}}, {}, iTopData->GetJournal()));
    // Asked of our own cells, which needn't be what the engine made.
    if (IsStillValid(ShapeOf(made.get()), solid)) result = made.release();
  });
  return result;
}
