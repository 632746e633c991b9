/*
 * Settles faces that came new into a shape and judges them. SettleNewFaces draws splines of new
 * edges to their vertices, then widens tolerances over the gaps, and then collects the cells that
 * are invalid all the same. That order counts, as a spline that was moved lies differently against
 * its curve on the face. FindInvalidCells compares the outlines of the whole face first and then
 * gives the engine smaller parts of it. Old edges and vertices are left as they are; new ones are
 * changed in place, which every shape that shares them sees.
 */
#include "cut/SewnFaces.h"

#include "cut/FaceCheck.h"
#include "engine/ZorShapeParts.h"
#include "judge/KnownFaces.h"
#include "judge/PlainBorders.h"
#include "stream/ZorWatchedRun.h"

#include <BRepAdaptor_Surface.hxx>
#include <BRepBndLib.hxx>
#include <BRepCheck_Shell.hxx>
#include <BRepTools.hxx>
#include <BRep_Builder.hxx>
#include <BRep_Tool.hxx>
#include <BndLib_Add2dCurve.hxx>
#include <Bnd_Box2d.hxx>
#include <Geom2dAdaptor_Curve.hxx>
#include <Geom2d_Curve.hxx>
#include <Geom_BSplineCurve.hxx>
#include <Geom_Curve.hxx>
#include <Precision.hxx>
#include <Standard_Failure.hxx>
#include <TopExp.hxx>
#include <TopExp_Explorer.hxx>
#include <TopTools_IndexedMapOfShape.hxx>
#include <TopTools_MapOfShape.hxx>
#include <TopoDS.hxx>
#include <TopoDS_Edge.hxx>
#include <TopoDS_Face.hxx>
#include <TopoDS_Iterator.hxx>
#include <TopoDS_Vertex.hxx>
#include <TopoDS_Wire.hxx>
#include <algorithm>

namespace {

// An edge in space against its curve on the face, with one parameter.
class GapMeter {
 public:
  // The ranges are declared before the curves, since the initialisers of the curves write into
  // them.
  GapMeter(const TopoDS_Edge& iEdge, const TopoDS_Face& iFace, const BRepAdaptor_Surface& iSurface)
      : _Surface(iSurface),
        _Curve(BRep_Tool::Curve(iEdge, _From, _To)),
        _Flat(BRep_Tool::CurveOnSurface(iEdge, iFace, _FlatFrom, _FlatTo)) {}
  // Must be asked first: the methods below use both curves unchecked. An edge shrunk to a point,
  // as at the pole of a sphere, has no curve in space.
  bool HasBoth() const { return !_Curve.IsNull() && !_Flat.IsNull(); }
  // A share from 0 to 1 is scaled to each curve's own range, so equal shares name the same place
  // on the edge if both curves run alike.
  gp_Pnt InSpace(double iShare) const { return _Curve->Value(_From + (_To - _From) * iShare); }
  gp_Pnt OnFace(double iShare) const {
    const gp_Pnt2d place = _Flat->Value(_FlatFrom + (_FlatTo - _FlatFrom) * iShare);
    return _Surface.Value(place.X(), place.Y());
  }
  // Takes iSamples + 1 points with both ends among them: 30 samples look at 31 places, and a
  // largest distance of 0.01 is answered as 0.013.
  double Measure(int iSamples) const {
    double gap = 0;
    for (int j = 0; j <= iSamples; ++j) gap = std::max(gap, OnFace(double(j) / iSamples).Distance(InSpace(double(j) / iSamples)));
    return 1.3 * gap;  // there may be more between the samples
  }

 private:
  // Held by reference, so the surface has to outlive the meter.
  const BRepAdaptor_Surface& _Surface;
  double _From, _To, _FlatFrom, _FlatTo;
  Handle(Geom_Curve) _Curve;
  Handle(Geom2d_Curve) _Flat;
};

// The first is for all new edges, the second for those of faces that were found invalid after
// that.
constexpr int FewSamples = 30, ManySamples = 1000;

// New edges and vertices get the tolerance that their faces need, as long as it stays small. False where they have it.
bool CoverGaps(const std::vector<TopoDS_Shape>& iNewFaces, const TopTools_IndexedMapOfShape& iOld, double iMost, int iSamples) {
  BRep_Builder make;
  bool isAnyChanged = false;
  for (const TopoDS_Shape& face : iNewFaces) {
    // Without restriction to the face's borders, which would have to be computed and aren't needed
    // to evaluate points.
    const BRepAdaptor_Surface surface(TopoDS::Face(face), false);
    for (TopExp_Explorer edges(face, TopAbs_EDGE); edges.More(); edges.Next()) {
      const TopoDS_Edge& edge = TopoDS::Edge(edges.Current());
      // The map compares without orientation, so an edge is found whichever way the face uses it.
      // The vertices of an old edge are passed over with it.
      if (iOld.Contains(edge)) continue;
      const GapMeter meter(edge, TopoDS::Face(face), surface);
      if (!meter.HasBoth()) continue;
      // A gap of iMost or more isn't covered at all, so that the face is judged with it. An edge
      // between two new faces ends up with the larger of both gaps, if that stays below iMost, as
      // a tolerance is raised here and not lowered.
      if (const double gap = meter.Measure(iSamples); gap > BRep_Tool::Tolerance(edge) && gap < iMost) {
        make.UpdateEdge(edge, gap);
        isAnyChanged = true;
      }
      TopoDS_Vertex ends[2];
      // Sorted along the edge's own curve, not along its use in the face, so that ends[0] belongs
      // to share 0 and ends[1] to share 1.
      TopExp::Vertices(edge, ends[0], ends[1]);
      for (int end = 0; end < 2; ++end) {
        if (ends[end].IsNull() || iOld.Contains(ends[end])) continue;
        const gp_Pnt point = BRep_Tool::Pnt(ends[end]);
        const double away = std::max(point.Distance(meter.InSpace(end)), point.Distance(meter.OnFace(end)));
        // A vertex has to cover its edges' ends, so it gets at least the edge's tolerance. It may
        // grow up to twice iMost: with 0.05 as the most, an end 0.06 away needs 0.066, which is
        // still below 0.1.
        const double need = std::max(1.1 * away, BRep_Tool::Tolerance(edge));
        if (need <= BRep_Tool::Tolerance(ends[end]) || need >= 2 * iMost) continue;
        make.UpdateVertex(ends[end], need);
        isAnyChanged = true;
      }
    }
  }
  return isAnyChanged;
}

// A spline whose ends come to these points, and what lies between along with them: no part of it bends.
Handle(Geom_BSplineCurve) DrawBetween(const Handle(Geom_BSplineCurve) & iSpline, const gp_Vec (&iMoves)[2]) {
  // A copy, as other edges may share the curve.
  const auto drawn = Handle(Geom_BSplineCurve)::DownCast(iSpline->Copy());
  const TColStd_Array1OfReal& knots = drawn->KnotSequence();
  const double from = drawn->FirstParameter(), to = drawn->LastParameter();
  for (int pole = 1; pole <= drawn->NbPoles(); ++pole) {
    double place = 0;
    // The mean of the knots that belong to a pole tells where along the curve it counts. Poles
    // shifted in proportion to that place shift a spline without weights evenly from end to end.
    // For degree 3 with knots 0, 0, 0, 0, 1, 1, 1, 1 the shares are 0, 1/3, 2/3 and 1.
    for (int k = 1; k <= drawn->Degree(); ++k) place += knots(pole + k) / drawn->Degree();
    const double share = (place - from) / (to - from);
    drawn->SetPole(pole, drawn->Pole(pole).Translated(iMoves[0] * (1 - share) + iMoves[1] * share));
  }
  return drawn;
}

// Moves the curve in space alone. Curves on the faces stay behind, which DrawAsInSpace mends on
// planes and CoverGaps covers elsewhere.
void EndAtVertices(const TopoDS_Edge& iEdge, double iMostGap) {
  constexpr double least = 1e-13, mostTurn = 1e-2;  // of a border
  double range[2];
  auto spline = Handle(Geom_BSplineCurve)::DownCast(BRep_Tool::Curve(iEdge, range[0], range[1]));
  // Other kinds of curve give null here and are left alone. A periodic spline has no ends that
  // could be moved.
  if (spline.IsNull() || spline->IsPeriodic()) return;
  TopoDS_Vertex ends[2];
  TopExp::Vertices(iEdge, ends[0], ends[1]);
  if (ends[0].IsNull() || ends[1].IsNull()) return;
  const gp_Pnt points[] = {BRep_Tool::Pnt(ends[0]), BRep_Tool::Pnt(ends[1])};
  // A hundredth of the way between the vertices at most: if they are 2 apart, an end may move by
  // 0.02 even where iMostGap is 0.05. A closed edge has no such way, so it stays as it is.
  const double most = std::min(iMostGap, mostTurn * points[0].Distance(points[1]));
  gp_Vec moves[2];
  // Each end is judged alone. One that is too far off keeps a move of zero while the other may
  // still be drawn to its vertex.
  for (const int end : {0, 1})
    if (const gp_Vec move(spline->Value(range[end]), points[end]); move.Magnitude() <= most) moves[end] = move;
  if (std::max(moves[0].Magnitude(), moves[1].Magnitude()) < least) return;
  // The edge may use a part of its spline, but DrawBetween spreads the moves over the whole of it.
  // Without the cut, the ends of the edge would get just a share of their moves. Segment works in
  // place, hence the copy, and keeps the parameters, so the edge's range still fits.
  if (range[0] > spline->FirstParameter() || range[1] < spline->LastParameter()) {
    spline = Handle(Geom_BSplineCurve)::DownCast(spline->Copy());
    spline->Segment(range[0], range[1]);
  }
  BRep_Builder().UpdateEdge(iEdge, DrawBetween(spline, moves), BRep_Tool::Tolerance(iEdge));
}

// A curve of an edge on a plane that ends elsewhere than the one in space: a file has the latter alone.
void DrawAsInSpace(const TopoDS_Edge& iEdge, const TopoDS_Face& iFace, const BRepAdaptor_Surface& iPlane) {
  constexpr double precise = 1e-9;
  const GapMeter meter(iEdge, iFace, iPlane);
  if (!meter.HasBoth()) return;
  const auto isOff = [&](double iShare) { return meter.OnFace(iShare).Distance(meter.InSpace(iShare)) > precise; };
  // The ends alone decide; a curve that strays between them is left to the tolerance.
  if (!isOff(0) && !isOff(1)) return;
  const BRep_Builder make;
  // The stored curve has to go first. With none stored, CurveOnSurface projects the curve in space
  // onto the plane, and the result is then stored; otherwise it would hand back the old one.
  make.UpdateEdge(iEdge, Handle(Geom2d_Curve)(), iFace, BRep_Tool::Tolerance(iEdge));
  double from, to;
  make.UpdateEdge(iEdge, BRep_Tool::CurveOnSurface(iEdge, iFace, from, to), iFace, BRep_Tool::Tolerance(iEdge));
}

// Splines of new edges end in their vertices, not only near them: borders that touch each other there, as a ball's round and the
// walls it rests on, else cross right beside them. A file has nothing that covers that.
void EndAtVertices(const std::vector<TopoDS_Shape>& iNewFaces, const TopTools_IndexedMapOfShape& iOld, double iMostGap) {
  for (const TopoDS_Shape& face : iNewFaces) {
    const BRepAdaptor_Surface surface(TopoDS::Face(face), false);
    for (TopExp_Explorer edges(face, TopAbs_EDGE); edges.More(); edges.Next()) {
      const TopoDS_Edge edge = TopoDS::Edge(edges.Current().Oriented(TopAbs_FORWARD));
      if (iOld.Contains(edge)) continue;
      EndAtVertices(edge, iMostGap);
      // Has to follow the move of the spline, which is what takes its ends away from the curve on
      // the plane.
      if (surface.GetType() == GeomAbs_Plane) DrawAsInSpace(edge, TopoDS::Face(face), surface);
    }
  }
}

// In the parameters of the face. Without a curve the box stays void, and a void box is out of
// every other, so such an edge counts as near nothing.
Bnd_Box2d BoxOnFace(const TopoDS_Shape& iEdge, const TopoDS_Face& iFace) {
  Bnd_Box2d box;
  double from, to;
  const Handle(Geom2d_Curve) curve = BRep_Tool::CurveOnSurface(TopoDS::Edge(iEdge), iFace, from, to);
  if (!curve.IsNull()) BndLib_Add2dCurve::Add(curve, from, to, BRep_Tool::Tolerance(TopoDS::Edge(iEdge)), box);
  return box;
}

// The face without the holes that have old edges alone and lie away from all new ones.
TopoDS_Shape WithoutOldHoles(const TopoDS_Shape& iFace, const TopTools_IndexedMapOfShape& iOldEdges) {
  constexpr int fewWires = 4;
  if (iFace.NbChildren() <= fewWires) return iFace;
  const TopoDS_Face forward = TopoDS::Face(iFace.Oriented(TopAbs_FORWARD));
  const TopoDS_Wire outer = OuterWireOf(forward);
  std::vector<Bnd_Box2d> boxes;  // of new edges
  for (TopExp_Explorer edge(forward, TopAbs_EDGE); edge.More(); edge.Next())
    if (!iOldEdges.Contains(edge.Current())) boxes.push_back(BoxOnFace(edge.Current(), forward));
  // Same surface, no outlines. The wires added below are shared with the given face, which itself
  // isn't changed.
  TopoDS_Shape reduced = forward.EmptyCopied();
  for (TopoDS_Iterator wire(forward); wire.More(); wire.Next()) {
    // A hole with a new edge is kept as well, since the box of that edge is among the boxes and
    // meets itself.
    const auto isNearNew = [&](const TopoDS_Shape& iEdge) {
      const Bnd_Box2d own = BoxOnFace(iEdge, forward);
      return std::ranges::any_of(boxes, [&](const Bnd_Box2d& iBox) { return !iBox.IsOut(own); });
    };
    bool isNeeded = wire.Value().IsSame(outer);
    for (TopoDS_Iterator edge(wire.Value()); edge.More() && !isNeeded; edge.Next()) isNeeded = isNearNew(edge.Value());
    if (isNeeded) BRep_Builder().Add(reduced, wire.Value());
  }
  return reduced.Oriented(iFace.Orientation());
}

// An outline of a face as short lines in no order, on the surface and in space.
class DrawnOutline {
 public:
  DrawnOutline(const TopoDS_Shape& iWire, const TopoDS_Face& iFace, const BRepAdaptor_Surface& iSurface,
               const TopTools_IndexedMapOfShape& iOldEdges)
      : _Wire(iWire) {
    for (TopoDS_Iterator part(iWire); part.More(); part.Next()) {
      const TopoDS_Edge& edge = TopoDS::Edge(part.Value());
      double from, to;
      const Handle(Geom2d_Curve) curve = BRep_Tool::CurveOnSurface(edge, iFace, from, to);
      const bool isInside = edge.Orientation() == TopAbs_INTERNAL || edge.Orientation() == TopAbs_EXTERNAL;
      if (curve.IsNull() || isInside) continue;  // a line within the face bounds nothing
      _IsNew = _IsNew || !iOldEdges.Contains(edge);
      // On a plane, a straight curve is its own chord. On a round surface, a line in the
      // parameters may be bent in space, so it is cut into 32 like other curves.
      const bool isStraight = iSurface.GetType() == GeomAbs_Plane && Geom2dAdaptor_Curve(curve).GetType() == GeomAbs_Line;
      const int pieces = isStraight ? 2 : 32;
      const auto at = [&](double iShare) {
        const gp_Pnt2d place = curve->Value(from + (to - from) * iShare);
        return Spot{Turn(place), iSurface.Value(place.X(), place.Y())};
      };
      _Slack = std::max(_Slack, BRep_Tool::Tolerance(edge));
      Spot last = at(0);
      for (int i = 1; i <= pieces; ++i) {
        const Spot next = at(double(i) / pieces);
        if (!isStraight) {
          const gp_Pnt middle = at((i - 0.5) / pieces).Point;
          // How far a chord misses the curve is taken at its middle, with half as much again. A
          // full circle of radius 10 in 32 pieces misses by about 0.048, which gives a slack of
          // 0.072.
          _Slack = std::max(_Slack, 1.5 * middle.Distance(gp_Pnt((last.Point.XYZ() + next.Point.XYZ()) / 2)));
        }
        _Lines.emplace_back(last, next);
        _Box.Add(next.Place);
        // A few points stand for the edge: of 32 pieces the ends of 4, 12, 16, 20, 28 and 32, of 2
        // pieces both, so the middle of a straight edge is looked at too.
        if (i % (pieces / 2) == 0 || i % 8 == 4) _Samples.push_back(next);
        last = next;
      }
    }
  }
  const TopoDS_Shape& GetWire() const { return _Wire; }
  bool IsNew() const { return _IsNew; }
  bool IsApartFrom(const DrawnOutline& iOther) const { return _Box.IsOut(iOther._Box); }
  // Whether a part of this one lies inside the other, or outside of it, by more than both are known.
  bool IsAnyBeyond(const DrawnOutline& iOther, bool iIsInside) const {
    // Slacks of 0.01 and 0.02 give 0.06. Points closer than that to the other outline count for
    // neither side, so outlines that touch or run along each other don't cross by this test.
    const double slack = 2 * (_Slack + iOther._Slack);
    return std::ranges::any_of(_Samples, [&](const Spot& iSpot) {
      return iOther.IsAround(iSpot.Place) == iIsInside && iOther.IsFartherFrom(iSpot.Point, slack);
    });
  }

 private:
  struct Spot {
    gp_Pnt2d Place;
    gp_Pnt Point;
  };
  // Parts are often drawn along the axes: turned, hardly any corner lies level with another one.
  static gp_Pnt2d Turn(const gp_Pnt2d& iPlace) { return iPlace.Rotated({0, 0}, 0.7123); }
  // Counts the lines that a ray towards growing X meets; an odd number means inside. For a square
  // from 0 to 2 and the place (1, 1), the right side is met and the left one isn't.
  bool IsAround(const gp_Pnt2d& iPlace) const {
    bool isAround = false;
    for (const auto& [from, to] : _Lines) {
      const gp_XY way = to.Place.XY() - from.Place.XY(), place = iPlace.XY() - from.Place.XY();
      // The first test is true just where the line changes its height, so the division can't be by
      // zero. A corner level with the place belongs to one side of the comparison, and so isn't
      // counted twice where the outline passes through.
      if ((from.Place.Y() > iPlace.Y()) != (to.Place.Y() > iPlace.Y()) && place.X() < way.X() * place.Y() / way.Y())
        isAround = !isAround;
    }
    return isAround;
  }
  // Measured in space, as parameters of a surface may be angles or stretched. Lines of no length,
  // as at a pole, are taken as points thanks to the tiny divisor.
  bool IsFartherFrom(const gp_Pnt& iPoint, double iDistance) const {
    return std::ranges::none_of(_Lines, [&](const auto& iLine) {
      const gp_Vec way(iLine.first.Point, iLine.second.Point), place(iLine.first.Point, iPoint);
      const double share = std::clamp(place * way / std::max(way.SquareMagnitude(), 1e-300), 0.0, 1.0);
      return (place - way * share).SquareMagnitude() <= iDistance * iDistance;
    });
  }

  TopoDS_Shape _Wire;
  bool _IsNew = false;
  // How far the drawn lines may be from the true outline.
  double _Slack = 0;
  Bnd_Box2d _Box;
  std::vector<std::pair<Spot, Spot>> _Lines;
  std::vector<Spot> _Samples;
};

// Outlines that meet twice shut in a piece of the face, which then isn't one face any more. Where old edges alone do, it was so.
bool MeetTwice(const TopoDS_Shape& iWire, const TopoDS_Shape& iOther, const TopTools_IndexedMapOfShape& iOldEdges) {
  TopTools_IndexedMapOfShape vertices;
  TopExp::MapShapes(iOther, TopAbs_VERTEX, vertices);
  TopTools_MapOfShape common;
  for (TopExp_Explorer vertex(iWire, TopAbs_VERTEX); vertex.More(); vertex.Next())
    if (vertices.Contains(vertex.Current())) common.Add(vertex.Current());
  // The map counts a vertex once, though two edges of an outline share it. One touch is allowed;
  // of two, at least one must be the end of a new edge.
  if (common.Size() < 2) return false;
  for (const TopoDS_Shape& wire : {iWire, iOther})
    for (TopoDS_Iterator edge(wire); edge.More(); edge.Next())
      for (TopoDS_Iterator end(edge.Value()); end.More() && !iOldEdges.Contains(edge.Value()); end.Next())
        if (common.Contains(end.Value())) return true;
  return false;
}

// Holes that reach out of the face or into each other. Where outlines cross at a common vertex the engine sees nothing wrong,
// and no mesh covers the face. Between old ones all is as it was.
std::vector<TopoDS_Shape> FindHolesThatCross(const TopoDS_Face& iFace, const TopTools_IndexedMapOfShape& iOldEdges) {
  std::vector<TopoDS_Shape> crossing;
  const TopoDS_Face forward = TopoDS::Face(iFace.Oriented(TopAbs_FORWARD));
  if (forward.NbChildren() < 2) return crossing;
  const BRepAdaptor_Surface surface(forward, false);
  const bool isPeriodic = surface.IsUPeriodic() || surface.IsVPeriodic();
  const TopoDS_Wire outer = OuterWireOf(forward);
  const DrawnOutline around(outer, forward, surface, iOldEdges);
  std::vector<DrawnOutline> holes;
  for (TopoDS_Iterator wire(forward); wire.More(); wire.Next())
    if (wire.Value().ShapeType() == TopAbs_WIRE && !wire.Value().IsSame(outer))
      holes.emplace_back(wire.Value(), forward, surface, iOldEdges);
  for (std::size_t i = 0; i < holes.size(); ++i) {
    // A hole on a cylinder may have parameters a whole period away from the outer outline.
    // Compared as drawn, it would seem to lie outside of the face.
    if (isPeriodic && holes[i].IsApartFrom(around)) continue;  // drawn a turn apart
    const auto crosses = [&](const DrawnOutline& iOther) {
      return (holes[i].IsNew() || iOther.IsNew()) && !holes[i].IsApartFrom(iOther) &&
             (holes[i].IsAnyBeyond(iOther, true) || iOther.IsAnyBeyond(holes[i], true) ||
              MeetTwice(holes[i].GetWire(), iOther.GetWire(), iOldEdges));
    };
    // A hole must have no part outside the outer outline, and that one no part in the hole. Then
    // it is compared with the holes before it, so each pair comes up once and the later hole of a
    // crossing pair is answered.
    if (((holes[i].IsNew() || around.IsNew()) && (holes[i].IsAnyBeyond(around, false) || around.IsAnyBeyond(holes[i], true) ||
                                                  MeetTwice(holes[i].GetWire(), outer, iOldEdges))) ||
        std::any_of(holes.begin(), holes.begin() + std::ptrdiff_t(i), crosses))
      crossing.push_back(holes[i].GetWire());
  }
  return crossing;
}

// The face as several with few outlines each, the outer one in all of them. Outlines that may touch each other stay together.
void DivideOutlines(const TopoDS_Shape& iFace, std::vector<TopoDS_Shape>& ioParts) {
  constexpr int fewWires = 8;
  // Up to 16 outlines the face stays whole.
  if (iFace.NbChildren() <= 2 * fewWires) return ioParts.push_back(iFace);
  const TopoDS_Face forward = TopoDS::Face(iFace.Oriented(TopAbs_FORWARD));
  const TopoDS_Wire outer = OuterWireOf(forward);
  struct Hole {
    TopoDS_Shape Wire;
    double Low[2] = {0, 0}, High[2] = {0, 0};
    std::size_t Group = 0;
  };
  std::vector<Hole> holes;
  for (TopoDS_Iterator wire(forward); wire.More(); wire.Next()) {
    if (wire.Value().IsSame(outer)) continue;
    if (wire.Value().ShapeType() != TopAbs_WIRE) return ioParts.push_back(iFace);
    Hole& hole = holes.emplace_back(wire.Value());
    BRepTools::UVBounds(forward, TopoDS::Wire(wire.Value()), hole.Low[0], hole.High[0], hole.Low[1], hole.High[1]);
  }
  // Sorted by where they begin in the first parameter, so that the search for neighbours below can
  // stop at the first hole that begins behind the end of this one. Groups are indices, and so are
  // set after the sorting.
  std::ranges::sort(holes, {}, [](const Hole& iHole) { return iHole.Low[0]; });
  for (std::size_t i = 0; i < holes.size(); i++) holes[i].Group = i;
  const auto rootOf = [&](std::size_t iHole) {
    while (holes[iHole].Group != iHole) iHole = holes[iHole].Group;
    return iHole;
  };
  // Holes whose boxes overlap are joined, also by way of others. With spans 0 to 2, 1 to 4 and 3
  // to 5 at the same height, the second joins the first and the third joins the second, so all
  // have root 0.
  for (std::size_t i = 0; i < holes.size(); i++)
    for (std::size_t j = i + 1; j < holes.size() && holes[j].Low[0] <= holes[i].High[0]; j++)
      if (holes[j].Low[1] <= holes[i].High[1] && holes[i].Low[1] <= holes[j].High[1]) holes[rootOf(j)].Group = rootOf(i);
  std::vector<std::vector<TopoDS_Shape>> groups(holes.size());
  for (std::size_t i = 0; i < holes.size(); i++) groups[rootOf(i)].push_back(holes[i].Wire);

  // A long outer one is looked at no more often than need be.
  const int most = std::max(fewWires, outer.NbChildren());
  TopoDS_Shape part;
  for (const std::vector<TopoDS_Shape>& group : groups) {
    if (group.empty()) continue;
    if (part.IsNull() || part.NbChildren() > most) {
      if (!part.IsNull()) ioParts.push_back(part.Oriented(iFace.Orientation()));
      part = forward.EmptyCopied();
      BRep_Builder().Add(part, outer);
    }
    for (const TopoDS_Shape& wire : group) BRep_Builder().Add(part, wire);
  }
  ioParts.push_back(part.Oriented(iFace.Orientation()));
}

// The cells of these faces that are not valid.
std::vector<TopoDS_Shape> FindInvalidCells(const std::vector<TopoDS_Shape>& iFaces, const TopTools_IndexedMapOfShape& iOldEdges,
                                           KnownFaces& ioKnown) {
  std::vector<TopoDS_Shape> invalid;
  const auto add = [&](const std::vector<TopoDS_Shape>& iCells) { invalid.insert(invalid.end(), iCells.begin(), iCells.end()); };
  for (const TopoDS_Shape& face : iFaces) {
    if (ioKnown.IsPlain(face)) continue;
    // On the whole face, since holes that cross may end up in different parts or be dropped with
    // the old ones.
    add(FindHolesThatCross(TopoDS::Face(face), iOldEdges));
    std::vector<TopoDS_Shape> parts;  // the engine takes the square of the number of a face's outlines
    // The outer outline is in every part, so a cell of it may be answered more than once.
    DivideOutlines(WithoutOldHoles(face, iOldEdges), parts);
    for (const TopoDS_Shape& part : parts) add(FindInvalidCellsOf(TopoDS::Face(part), iOldEdges));
  }
  return invalid;
}

}  // namespace

// The compound is valid but empty where there are no shapes.
TopoDS_Compound GatherShapes(const std::vector<TopoDS_Shape>& iShapes) {
  BRep_Builder make;
  TopoDS_Compound all;
  make.MakeCompound(all);
  for (const TopoDS_Shape& shape : iShapes) make.Add(all, shape);
  return all;
}

// Faces are the same if they share their geometry and location, whichever way they look. An equal
// face that was built anew counts as missing in the other.
std::vector<TopoDS_Shape> FindFacesOnlyIn(const TopoDS_Shape& iSolid, const TopoDS_Shape& iOther) {
  TopTools_IndexedMapOfShape others;
  TopExp::MapShapes(iOther, TopAbs_FACE, others);
  std::vector<TopoDS_Shape> faces;
  for (TopExp_Explorer face(iSolid, TopAbs_FACE); face.More(); face.Next())
    if (!others.Contains(face.Current())) faces.push_back(face.Current());
  return faces;
}

bool AreFacesValid(const std::vector<TopoDS_Shape>& iFaces) {
  KnownFaces known;
  // With no old edges all count as new, so crossings are looked for between all outlines.
  return FindInvalidCells(iFaces, {}, known).empty();
}

bool AreShellsSound(const TopoDS_Shape& iShape, bool iAreClosed) {
  return std::ranges::all_of(PartsOfKind(iShape, TopAbs_SHELL), [&](const TopoDS_Shape& iShell) {
    BRepCheck_Shell check(TopoDS::Shell(iShell));
    // Orientation is asked for open shells too. A shape without shells passes.
    return (!iAreClosed || check.Closed() == BRepCheck_NoError) && check.Orientation() == BRepCheck_NoError;
  });
}

bool IsStillValid(const TopoDS_Shape& iShape, const TopoDS_Shape& iFormer, bool iIsClosed) {
  // All shells are looked at, also those with no new face, as one may have lost a face.
  return FindInvalidFaces(FindFacesOnlyIn(iShape, iFormer)).empty() && AreShellsSound(iShape, iIsClosed);
}

Bnd_Box FindBoxOfCell(const TopoDS_Shape& iCell) {
  Bnd_Box box;
  try {
    // Exceptions of the engine derive from Standard_Failure; others pass on to the caller.
    BRepBndLib::Add(iCell, box);
  } catch (const Standard_Failure&) {
  }
  return box;
}

double FindLargestGap(const std::vector<TopoDS_Shape>& iFaces, const std::function<bool(const TopoDS_Edge&)>& iIsOld) {
  double largest = 0;
  for (const TopoDS_Shape& face : iFaces) {
    const BRepAdaptor_Surface surface(TopoDS::Face(face), false);
    for (TopExp_Explorer edges(face, TopAbs_EDGE); edges.More(); edges.Next()) {
      const TopoDS_Edge& edge = TopoDS::Edge(edges.Current());
      // An empty function throws when called, so it is tested first.
      if (iIsOld && iIsOld(edge)) continue;
      // The answer includes the margin of GapMeter, so it may be larger than any distance that was
      // met.
      if (const GapMeter gap(edge, TopoDS::Face(face), surface); gap.HasBoth())
        largest = std::max(largest, gap.Measure(FewSamples));
    }
  }
  return largest;
}

std::vector<TopoDS_Shape> SettleNewFaces(const std::vector<TopoDS_Shape>& iNew, const TopoDS_Shape& iOld, double iMostGap,
                                         KnownFaces* ioKnown) {
  ZorGoOn();
  KnownFaces own;
  KnownFaces& known = ioKnown ? *ioKnown : own;
  TopTools_IndexedMapOfShape old;
  TopExp::MapShapes(iOld, TopAbs_EDGE, old);
  // The vertices go into the same map behind the edges. The count is taken before, or the loop
  // would run on into them.
  for (int edge = 1, count = old.Extent(); edge <= count; ++edge)
    for (TopoDS_Iterator end(old(edge)); end.More(); end.Next()) old.Add(end.Value());
  EndAtVertices(iNew, old, iMostGap);
  CoverGaps(iNew, old, iMostGap, FewSamples);
  std::vector<TopoDS_Shape> invalid = FindInvalidCells(iNew, old, known);
  if (!invalid.empty()) {  // a gap may have hidden between the samples
    std::vector<TopoDS_Shape> faces;
    std::ranges::copy_if(invalid, std::back_inserter(faces),
                         [](const TopoDS_Shape& iCell) { return iCell.ShapeType() == TopAbs_FACE; });
    // The faces may be parts, but these share their edges with the whole ones, so the tolerances
    // reach those too. Where 1001 points show nothing more to cover, the first answer stands and
    // the costly second judgement is spared.
    if (CoverGaps(faces, old, iMostGap, ManySamples)) invalid = FindInvalidCells(iNew, old, known);
  }
  return invalid;
}
