/*
 * Parts borders of new faces that leave a corner almost in the same direction.
 * `FindPointedCorners` collects pairs of such edges, and `BorderTurner` makes turned copies of one
 * edge of a pair by shifting poles of its spline near the corner. `ExchangeEdges` puts the copies
 * into the solid, whose changed faces are then judged. While some are invalid, `DropUnfit` gives
 * up the copies in them and the exchange starts again from the untouched solid.
 */
#include "cut/ZorCrossingBorders.h"

#include <BRepAdaptor_Surface.hxx>
#include <BRepTools_ReShape.hxx>
#include <BRep_Builder.hxx>
#include <BRep_Tool.hxx>
#include <Geom2dConvert.hxx>
#include <Geom2d_BSplineCurve.hxx>
#include <Geom2d_TrimmedCurve.hxx>
#include <GeomConvert_ApproxCurve.hxx>
#include <Geom_BSplineCurve.hxx>
#include <Geom_Conic.hxx>
#include <Geom_TrimmedCurve.hxx>
#include <TopExp.hxx>
#include <TopTools_DataMapOfShapeShape.hxx>
#include <TopTools_IndexedDataMapOfShapeListOfShape.hxx>
#include <TopTools_IndexedMapOfShape.hxx>
#include <TopTools_ListOfShape.hxx>
#include <TopTools_MapOfShape.hxx>
#include <TopoDS.hxx>
#include <TopoDS_Edge.hxx>
#include <TopoDS_Face.hxx>
#include <TopoDS_Iterator.hxx>
#include <TopoDS_Vertex.hxx>
#include <algorithm>
#include <array>
#include <cmath>
#include <iterator>
#include <optional>
#include <utility>
#include <vector>

#include "cut/SewnFaces.h"
#include "engine/ZorEngineAccess.h"
#include "engine/ZorShapeParts.h"
#include "judge/KnownFaces.h"
#include "topology/ZorQelJournal.h"

namespace {

// How far an edge is turned aside: by all of it from soon behind its corner up to where it parts from the other one by itself.
struct Stretch {
  // Lengths from the corner, which `MovePoles` converts to parameters.
  double Rise, End;
};

// An edge as it leaves a corner.
class Leaving {
 public:
  // Made forward, so that the last vertex belongs to the last parameter whichever way the face
  // uses the edge.
  Leaving(const TopoDS_Edge& iEdge, const TopoDS_Vertex& iCorner)
      : _Edge(TopoDS::Edge(iEdge.Oriented(TopAbs_FORWARD))),
        _Curve(BRep_Tool::Curve(_Edge, _First, _Last)),
        _IsLast(TopExp::LastVertex(_Edge).IsSame(iCorner)) {
    // Without a curve in space `_Way` stays zero, and `RunsAlong` then says no before any angle is
    // asked for.
    if (_Curve.IsNull()) return;
    _Curve->D1(_IsLast ? _Last : _First, _From, _Way);
    // Leads away from the corner at either end. It is not of unit length: its magnitude is the
    // speed of the curve, by which lengths are turned into parameters.
    if (_IsLast) _Way.Reverse();
  }
  const gp_Vec& GetWay() const { return _Way; }
  bool RunsAlong(const Leaving& iOther, double iMostAngle) const {
    return _Way.Magnitude() > gp::Resolution() && iOther._Way.Magnitude() > gp::Resolution() &&
           _Way.Angle(iOther._Way) < iMostAngle;
  }
  double GetChord() const { return _Curve->Value(_First).Distance(_Curve->Value(_Last)); }
  // At that distance from where it starts.
  gp_Pnt Find(double iAway) const {
    constexpr int steps = 4;
    // Starts as if the speed stayed the same, then corrects by wanted over measured distance. If
    // 0.001 is wanted and 0.0011 measured, the step shrinks by a factor of 1.1. A measured 0 is
    // skipped, as it can't be divided by.
    double way = iAway / _Way.Magnitude();
    for (int i = 0; i < steps; ++i)
      if (const double away = _From.Distance(PointAt(way)); away > 0) way *= iAway / away;
    return PointAt(way);
  }
  // How far the other one runs to the left of this one, as seen against the normal.
  double FindSide(const Leaving& iOther, const gp_Dir& iNormal, double iAway) const {
    // The part of the gap that lies across this edge. With a way of (2, 0, 0), a normal along Z
    // and the other edge 0.1 further in Y, it is 0.2 / 2 = 0.1; on the other side it is negative.
    return _Way.Crossed(gp_Vec(Find(iAway), iOther.Find(iAway))) * iNormal / _Way.Magnitude();
  }
  bool IsSpline() const { return !_Curve.IsNull() && _Curve->IsKind(STANDARD_TYPE(Geom_BSplineCurve)); }
  bool IsConic() const { return !_Curve.IsNull() && _Curve->IsKind(STANDARD_TYPE(Geom_Conic)); }
  // Turns a copy of the edge aside where it leaves the corner. False where it is too short for that.
  bool Turn(const TopoDS_Edge& ioCopy, const TopoDS_Face& iFace, const gp_Vec& iAside, const Stretch& iStretch) const;

 private:
  Handle(Geom_BSplineCurve) MakeSpline() const;  // with the same parameters
  gp_Pnt PointAt(double iWay) const { return _Curve->Value(_IsLast ? _Last - iWay : _First + iWay); }
  template <class Spline, class Move>
  bool MovePoles(Spline& ioSpline, const Move& iMove, const Stretch& iStretch) const;

  TopoDS_Edge _Edge;
  // Must stay declared before `_Curve`: the call that fills `_Curve` also writes these two, and a
  // later initialisation would set them back to 0.
  double _First = 0, _Last = 0;
  Handle(Geom_Curve) _Curve;
  bool _IsLast;
  gp_Pnt _From;
  gp_Vec _Way;
};

template <class Spline, class Move>
bool Leaving::MovePoles(Spline& ioSpline, const Move& iMove, const Stretch& iStretch) const {
  const double sign = _IsLast ? -1 : 1, start = _IsLast ? _Last : _First, scale = 1 / _Way.Magnitude();
  const double rise = iStretch.Rise * scale, end = iStretch.End * scale;
  // The shift fades out between `end` and twice that, which has to fit into half the edge. On a
  // range of 1 an end of 0.3 is refused, since 0.6 > 0.5.
  if (2 * end > 0.5 * (_Last - _First)) return false;
  // More knots don't change the curve, but they give it poles that act only near the corner, so
  // the rest of the edge stays where it is.
  for (const double way : {rise, end, 2 * end}) ioSpline.InsertKnot(start + sign * way, 1, 0);
  const TColStd_Array1OfReal& knots = ioSpline.KnotSequence();
  // The first and last pole stay, so the edge still ends in its vertices.
  for (int pole = 2; pole < ioSpline.NbPoles(); ++pole) {
    double place = 0;  // where it pulls most
    // The mean of as many knots as the degree. For a cubic that starts with the knots 0, 0, 0, 0,
    // 0.1 the second pole pulls most at 0.1 / 3, about 0.033.
    for (int k = 1; k <= ioSpline.Degree(); ++k) place += knots(pole + k) / ioSpline.Degree();
    if (sign * (place - start) <= end) ioSpline.SetPole(pole, ioSpline.Pole(pole).Translated(iMove));
  }
  return true;
}

Handle(Geom_BSplineCurve) Leaving::MakeSpline() const {
  if (IsSpline()) {
    // A copy, since the curve itself still belongs to the old edge.
    const auto spline = Handle(Geom_BSplineCurve)::DownCast(_Curve->Copy());
    spline->Segment(_First, _Last);
    return spline;
  }
  constexpr double precise = 1e-9;
  constexpr int mostPieces = 50, degree = 8;
  const GeomConvert_ApproxCurve drawn(new Geom_TrimmedCurve(_Curve, _First, _Last), precise, GeomAbs_C2, mostPieces, degree);
  // An approximation that misses the curve by more than 2e-9 is not used; `Turn` then fails and
  // leaves the edge alone.
  return drawn.HasResult() && drawn.MaxError() <= 2 * precise ? drawn.Curve() : Handle(Geom_BSplineCurve)();
}

// Works out both curves before it touches the copy, so a false result leaves that unchanged. The
// copy is passed as const, but the data behind it is shared and does change.
bool Leaving::Turn(const TopoDS_Edge& ioCopy, const TopoDS_Face& iFace, const gp_Vec& iAside, const Stretch& iStretch) const {
  const Handle(Geom_BSplineCurve) turned = MakeSpline();
  if (turned.IsNull() || !MovePoles(*turned, iAside, iStretch)) return false;
  double first = 0, last = 0;
  const BRepAdaptor_Surface surface(iFace, false);
  Handle(Geom2d_BSplineCurve) onFace;
  // On a plane the engine can derive the curve from the one in space, so none is made there.
  if (surface.GetType() != GeomAbs_Plane) {
    const Handle(Geom2d_Curve) old = BRep_Tool::CurveOnSurface(_Edge, iFace, first, last);
    if (old.IsNull()) return false;
    onFace = Geom2dConvert::CurveToBSplineCurve(new Geom2d_TrimmedCurve(old, first, last));
    // With the same degree and the same added knots the shift rises and fades alike in both
    // curves.
    onFace->IncreaseDegree(turned->Degree());
    const gp_Pnt2d corner = old->Value(_IsLast ? last : first);
    gp_Pnt place;
    gp_Vec alongU, alongV;
    surface.D1(corner.X(), corner.Y(), place, alongU, alongV);
    const gp_Vec normal = alongU.Crossed(alongV);
    // Splits the shift into steps along U and V. With derivatives (2, 0, 0) and (0, 1, 0) the
    // normal is (0, 0, 2), and a shift of 0.1 in X gives 0.2 / 4 = 0.05 in U, which is 0.1 again
    // in space. The derivatives at the corner serve for the whole stretch.
    const gp_Vec2d aside(iAside.Crossed(alongV) * normal, alongU.Crossed(iAside) * normal);
    if (!MovePoles(*onFace, aside / normal.SquareMagnitude(), iStretch)) return false;
  }
  const BRep_Builder make;
  // The tolerance must cover the whole shift.
  const double tolerance = std::max(BRep_Tool::Tolerance(ioCopy), iAside.Magnitude());
  make.UpdateEdge(ioCopy, turned, tolerance);
  make.UpdateEdge(ioCopy, onFace, iFace, tolerance);
  return true;
}

// How far from their corner two edges cross last.
std::optional<double> FindLastCrossing(const Leaving& iOne, const Leaving& iOther, const gp_Dir& iNormal, double iMostWay) {
  constexpr double nearest = 1e-6, step = 0.8, mostShare = 0.05, precise = 1e-12;
  const auto sideAt = [&](double iAway) { return iOne.FindSide(iOther, iNormal, iAway); };
  // Stays within a twentieth of the shorter edge. The side found here is the one that the edges
  // keep as they part.
  double beyond = std::min(iMostWay, mostShare * std::min(iOne.GetChord(), iOther.GetChord()));
  const double side = sideAt(beyond);
  // Comes inwards from there in steps of 0.8, so the first change of side it meets is the last
  // crossing. `away` and `beyond` always enclose one step.
  for (double away = step * beyond; away > nearest; beyond = std::exchange(away, step * away)) {
    if (sideAt(away) * side > 0) continue;
    // Halves the step until the crossing is known to 1e-12. `beyond` stays on the far side of it.
    while (beyond - away > precise) {
      const double middle = (away + beyond) / 2;
      (sideAt(middle) * side > 0 ? beyond : away) = middle;
    }
    return beyond;
  }
  return {};
}

// How far from their corner two edges are that far apart, or as far as one may be moved for the other.
double FindParting(const Leaving& iOne, const Leaving& iOther, const gp_Dir& iNormal, double iFrom, double iAside) {
  constexpr double step = 1.5, mostShare = 0.1;
  const double most = mostShare * std::min(iOne.GetChord(), iOther.GetChord());
  double away = step * iFrom;
  while (away < most && std::abs(iOne.FindSide(iOther, iNormal, away)) < iAside) away *= step;
  // At least 1.5 times where it began, even on short edges: from 0.0001 with chords of 0.0005 the
  // limit is 0.00005, but the answer is 0.00015. So a stretch ends behind its rise.
  return std::max(step * iFrom, std::min(away, most));
}

// Two edges of a new face that leave a corner side by side.
struct PointedCorner {
  TopoDS_Face Face;
  TopoDS_Vertex Corner;
  std::array<TopoDS_Edge, 2> Edges;
};

std::vector<PointedCorner> FindPointedCorners(const TopoDS_Face& iFace) {
  constexpr double mostAngle = 0.1;
  std::vector<PointedCorner> corners;
  TopTools_IndexedDataMapOfShapeListOfShape edges;
  // Unique, or a seam, which a face uses twice, would be paired with itself.
  TopExp::MapShapesAndUniqueAncestors(iFace, TopAbs_VERTEX, TopAbs_EDGE, edges);
  for (int i = 1; i <= edges.Extent(); ++i) {
    const TopoDS_Vertex corner = TopoDS::Vertex(edges.FindKey(i).Oriented(TopAbs_FORWARD));
    std::vector<TopoDS_Edge> leaving;
    // A closed edge leaves the corner at both ends, while `Leaving` follows only one.
    for (const TopoDS_Shape& edge : edges(i))
      if (!BRep_Tool::IsClosed(edge)) leaving.push_back(TopoDS::Edge(edge));
    for (auto one = leaving.begin(); one != leaving.end(); ++one)
      for (auto other = leaving.begin(); other != one; ++other)
        if (Leaving(*one, corner).RunsAlong({*other, corner}, mostAngle)) corners.push_back({iFace, corner, {*other, *one}});
  }
  return corners;
}

// Not of unit length, and zero where the surface has a pole. The orientation of the face is left
// out, which does no harm: with the opposite normal, left and the measured side change together.
gp_Vec FindNormal(const TopoDS_Face& iFace, const TopoDS_Vertex& iCorner) {
  const BRepAdaptor_Surface surface(iFace, false);
  const gp_Pnt2d place = BRep_Tool::Parameters(iCorner, iFace);
  gp_Pnt point;
  gp_Vec alongU, alongV;
  surface.D1(place.X(), place.Y(), point, alongU, alongV);
  return alongU.Crossed(alongV);
}

// Turns borders aside that cross or leave a corner the same way. Those between two others stay: they would come too near to one
// of them.
class BorderTurner {
 public:
  BorderTurner(const std::vector<PointedCorner>& iCorners, const TopTools_IndexedMapOfShape& iOld)
      : _Corners(iCorners), _Old(iOld) {}
  // Changes at most one edge of the pair. The ways 0 and 1 try either edge as a spline, 2 and 3
  // either one as a conic.
  void Open(const PointedCorner& iCorner) {
    constexpr double mostWay = 1e-3, leastAngle = 1e-3, rise = 1e-4, leastAside = 3e-7;
    const auto& [face, corner, edges] = iCorner;
    const gp_Vec normal = FindNormal(face, corner);
    if (normal.Magnitude() < gp::Resolution()) return;  // at a pole
    for (const int way : {0, 1, 2, 3}) {                // splines first
      const int turned = way % 2;
      // An edge may have been turned at its other end already; the new copy must build on that
      // one.
      const TopoDS_Edge old = Now(edges[turned]);
      const Leaving one(old, corner), other(Now(edges[1 - turned]), corner);
      const double crossing = FindLastCrossing(one, other, normal, mostWay).value_or(0);
      // They neither cross nor lie within a thousandth of a radian, so nothing needs to be done.
      if (crossing == 0 && !one.RunsAlong(other, leastAngle)) return;
      if (_Old.Contains(edges[turned]) || !(way < 2 ? one.IsSpline() : one.IsConic()) || IsBetweenOthers(edges[turned], corner))
        continue;
      // Four times the gap halfway to the crossing: 2e-7 there gives 8e-7, while 5e-8 would give
      // 2e-7 and is raised to 3e-7. Without a crossing the gap is 0 and the least shift applies.
      const double aside = std::max(leastAside, 4 * std::abs(one.FindSide(other, normal, crossing / 2)));
      const Stretch stretch{rise, FindParting(one, other, normal, std::max(rise, crossing), aside)};
      const gp_Vec left = normal.Crossed(one.GetWay()).Normalized();
      // Asked at the end of the stretch, behind the crossing. Before it the edges lie the other
      // way round, and the shift would push them into each other.
      const bool isOtherLeft = one.FindSide(other, normal, stretch.End) > 0;
      TopoDS_Edge edge = TopoDS::Edge(old.Oriented(TopAbs_FORWARD).EmptyCopied());
      // The copy has the curves but no vertices. It gets the same ones as the old edge, which
      // keeps it joined to its neighbours.
      for (TopoDS_Iterator end(old, false); end.More(); end.Next()) BRep_Builder().Add(edge, end.Value());
      if (!one.Turn(edge, face, left * (isOtherLeft ? -aside : aside), stretch)) continue;
      // Bound under the original edge, so a second turn replaces the first, which it contains.
      _Turned.Bind(edges[turned], edge);
      return;
    }
  }
  const TopTools_DataMapOfShapeShape& GetTurned() const { return _Turned; }

 private:
  TopoDS_Edge Now(const TopoDS_Edge& iEdge) const {
    const TopoDS_Shape* const turned = _Turned.Seek(iEdge);
    return turned ? TopoDS::Edge(*turned) : iEdge;
  }
  bool IsBetweenOthers(const TopoDS_Edge& iEdge, const TopoDS_Vertex& iCorner) const {
    // Pairs from all faces count, so the second pair may belong to another face at the same
    // corner.
    return std::ranges::count_if(_Corners, [&](const PointedCorner& iOther) {
             return iOther.Corner.IsSame(iCorner) && (iOther.Edges[0].IsSame(iEdge) || iOther.Edges[1].IsSame(iEdge));
           }) > 1;
  }

  // Both are only referred to and must outlive this object.
  const std::vector<PointedCorner>& _Corners;
  const TopTools_IndexedMapOfShape& _Old;
  TopTools_DataMapOfShapeShape _Turned;
};

// The solid with other edges in the place of some. Null where that changes nothing.
ZorTemporary<ZorBody> ExchangeEdges(ZorBody* iSolid, const TopTools_DataMapOfShapeShape& iEdges, ZorQelJournalList* ioJournal) {
  const Handle(BRepTools_ReShape) exchange = new BRepTools_ReShape;
  for (TopTools_DataMapOfShapeShape::Iterator edge(iEdges); edge.More(); edge.Next())
    exchange->Replace(edge.Key().Oriented(TopAbs_FORWARD), edge.Value());
  const TopoDS_Shape changed = exchange->Apply(ShapeOf(iSolid));
  if (changed.IsNull() || changed.IsSame(ShapeOf(iSolid))) return nullptr;
  const auto image = [&](const TopoDS_Shape& iOld, TopTools_ListOfShape& ioImages) {
    // Only what has really changed is reported; a removed shape has no image.
    if (const TopoDS_Shape now = exchange->Value(iOld); !now.IsNull() && !now.IsSame(iOld)) ioImages.Append(now);
  };
  return ZorTemporary<ZorBody>(ImportResult(iSolid->GetFactory(), changed, {iSolid}, {image, {}}, {}, ioJournal));
}

// Without those that make a face invalid. False where none does.
bool DropUnfit(TopTools_DataMapOfShapeShape& ioEdges, const std::vector<TopoDS_Shape>& iInvalid) {
  TopTools_MapOfShape unfit;
  for (const TopoDS_Shape& face : iInvalid)
    for (const TopoDS_Edge& edge : EdgesIn(face)) unfit.Add(edge);
  // Collected first, as the map must not lose entries while it is being iterated.
  std::vector<TopoDS_Shape> dropped;
  for (TopTools_DataMapOfShapeShape::Iterator edge(ioEdges); edge.More(); edge.Next())
    if (unfit.Contains(edge.Value())) dropped.push_back(edge.Key());
  for (const TopoDS_Shape& edge : dropped) ioEdges.UnBind(edge);
  return !dropped.empty();
}

}  // namespace

ZorBody* ZorPartCrossingBorders(ZorTopData* iTopData, ZorBody* iSolid, const ZorBody* iOrigin, KnownFaces* ioKnown) {
  ZorBody* result = nullptr;
  CallEngine("borders that cross", [&] {
    TopTools_IndexedMapOfShape old;
    for (const ZorCell* const cell : iOrigin->GetCells<ZorEdge>()) old.Add(ShapeOf(cell));
    std::vector<PointedCorner> corners;
    for (const ZorFace* const face : iSolid->GetCells<ZorFace>())
      if (!iOrigin->Contains(face))
        std::ranges::copy(FindPointedCorners(TopoDS::Face(ShapeOf(face))), std::back_inserter(corners));
    BorderTurner turner(corners, old);
    for (const PointedCorner& corner : corners) turner.Open(corner);
    TopTools_DataMapOfShapeShape turned = turner.GetTurned();
    KnownFaces own;  // most come again with fewer edges turned
    KnownFaces& known = ioKnown ? *ioKnown : own;
    while (!turned.IsEmpty()) {
      // A fresh journal for each try, so that a rejected one leaves no trace in the caller's.
      const auto journal = ZorHandle<ZorQelJournalList>::Adopt(new ZorQelJournalList(iTopData->GetSoftwareConfiguration()));
      ZorTemporary<ZorBody> made = ExchangeEdges(iSolid, turned, journal);
      if (!made) return;
      // Asked of our own cells, which needn't be what the engine made.
      const TopoDS_Shape& changed = ShapeOf(made.get());
      // Only faces that the exchange made are judged; those of the solid are taken as they are.
      const std::vector<TopoDS_Shape> invalid = known.FindInvalidFaces(FindFacesOnlyIn(changed, ShapeOf(iSolid)));
      if (invalid.empty() && AreShellsSound(changed)) {
        if (iTopData->GetJournal()) journal->Duplicate(iTopData->GetJournal(), 1);
        result = made.release();
        return;
      }
      // Each further round has at least one edge less, so the loop ends. Shells that are unsound
      // without an invalid face leave nothing to drop, and the result stays null.
      if (!DropUnfit(turned, invalid)) return;
    }
  });
  return result;
}
