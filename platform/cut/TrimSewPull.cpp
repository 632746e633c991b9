#include <GeomConvert.hxx>
#include <Geom_Circle.hxx>
#include <Geom_Line.hxx>
#include <Geom_TrimmedCurve.hxx>
#include <TopExp.hxx>

#include "cut/TrimSewRun.h"
#include "engine/SurfaceTrace.h"

namespace {

constexpr double tangentAngle = 0.1;     // radians; below, a border is meant to leave its neighbour tangentially
constexpr double leastLean = 0.01;       // radians; at that angle readers find two borders crossing at their common vertex alone
constexpr double leanStretch = 1. / 64;  // of the border
constexpr double apart = 5e-8;           // what keeps them from crossing there, too, as curves in parameters don't meet exactly

bool IsLineOrCircle(const Handle(Geom_Curve) & iCurve) {
  return iCurve->IsKind(STANDARD_TYPE(Geom_Line)) || iCurve->IsKind(STANDARD_TYPE(Geom_Circle));
}

gp_Vec NormalOf(const Handle(Geom_Surface) & iSurface, const gp_Pnt2d& iPlace) {
  gp_Pnt point;
  gp_Vec u, v;
  iSurface->D1(iPlace.X(), iPlace.Y(), point, u, v);
  return u ^ v;
}

}  // namespace

struct TrimSewRun::PulledCurve {
  Handle(Geom_Curve) Old;
  double From = 0, To = 0;
  Handle(Geom_BSplineCurve) New;  // null as long as nothing has to move
  bool HasLeant = false;
};

// Seen from there.
struct TrimSewRun::EndOfCurve {
  Handle(Geom_Curve) Curve;  // null without one
  double Low = 0, High = 0;
  gp_Pnt Point;
  gp_Vec Along;
  EndOfCurve() = default;
  EndOfCurve(const Handle(Geom_Curve) & iCurve, double iLow, double iHigh, bool iIsEnd) : Curve(iCurve), Low(iLow), High(iHigh) {
    Curve->D1(iIsEnd ? High : Low, Point, Along);
    if (iIsEnd) Along.Reverse();
  }
  bool HasWay() const { return Along.Magnitude() >= gp::Resolution(); }
};

// The side of its neighbour on which a border lies farther on. Where the tool goes on smoothly into the face it may lie anywhere
// within a hair's breadth.
struct TrimSewRun::SideOfNeighbour {
  gp_Vec Way;  // across the neighbour; 0 when it isn't clear
  bool IsFree = false;
};

// The edges that go on from a vertex of the border, along the border of the same new face. More than one where that touches
// itself.
std::vector<TopoDS_Edge> TrimSewRun::FindNeighbours(const Border& iBorder, const TopoDS_Vertex& iVertex) const {
  std::vector<TopoDS_Edge> next;
  for (const Use& use : _Faces[iBorder.Face].Beside) {
    const Piece& piece = _Pieces[use.Place];
    if (piece.Lot == Fate::Kept && (piece.Start.IsSame(iVertex) || piece.End.IsSame(iVertex))) next.push_back(piece.Shape);
  }
  for (const int other : _Faces[iBorder.Face].Borders) {
    const TopoDS_Edge& edge = _Borders[other].Shape;
    if (_Borders[other].Owner.IsNull() && (TopExp::FirstVertex(edge).IsSame(iVertex) || TopExp::LastVertex(edge).IsSame(iVertex)))
      next.push_back(edge);
  }
  return next;
}

// The one that leaves the vertex most alike.
TrimSewRun::EndOfCurve TrimSewRun::FindNeighbour(const Border& iBorder, const TopoDS_Vertex& iVertex,
                                                 const EndOfCurve& iEnd) const {
  EndOfCurve nearest;
  for (const TopoDS_Edge& edge : FindNeighbours(iBorder, iVertex)) {
    double low = 0, high = 0;
    const Handle(Geom_Curve) curve = BRep_Tool::Curve(edge, low, high);
    const EndOfCurve next(curve, low, high, !TopExp::FirstVertex(edge).IsSame(iVertex));
    if (next.HasWay() && (nearest.Curve.IsNull() || iEnd.Along.Angle(next.Along) < iEnd.Along.Angle(nearest.Along)))
      nearest = next;
  }
  return nearest;
}

// To a point near it.
gp_Vec TrimSewRun::WayFrom(const EndOfCurve& iNeighbour, const gp_Pnt& iPoint) {
  double param = 0;
  FootOn(iNeighbour.Curve, iNeighbour.Low, iNeighbour.High, iPoint, param);
  return {iNeighbour.Curve->Value(param), iPoint};
}

TrimSewRun::SideOfNeighbour TrimSewRun::FindSide(const Border& iBorder, bool iIsEnd, const EndOfCurve& iNext) {
  double from = 0, to = 0;
  const Handle(Geom2d_Curve) trace = BRep_Tool::CurveOnSurface(iBorder.Shape, iBorder.Owner, from, to);
  const gp_Vec own = NormalOf(BRep_Tool::Surface(iBorder.Owner), trace->Value(iIsEnd ? to : from));
  TargetFace& face = _Faces[iBorder.Face];
  ReadSurface(face);
  const gp_Vec normal = NormalOf(face.Surface->Surface(), face.Surface->ValueOfUV(iNext.Point, pointGap));
  if (std::min(own.Magnitude(), normal.Magnitude()) < gp::Resolution()) return {};
  const Handle(Geom_Curve) curve = BRep_Tool::Curve(iBorder.Shape, from, to);
  if (iIsEnd) std::swap(from, to);
  gp_Vec aside;
  for (double ratio = 2 * leanStretch; ratio < 0.6 && aside.Magnitude() < 5 * _Tolerance; ratio *= 2)
    aside = WayFrom(iNext, curve->Value(from + ratio * (to - from)));
  const gp_Vec across = normal.Normalized() ^ iNext.Along.Normalized();
  const double side = aside.Dot(across);
  if (aside.Magnitude() < _Tolerance || std::abs(side) < 0.5 * aside.Magnitude()) return {};
  return {across * std::copysign(1, side), own.IsParallel(normal, leastLean)};
}

// Two borders that touch lie so near each other beside their common vertex that readers of files find them crossing there, and
// cut them. Or they do cross once more, nearer than the tolerance allows to tell. So the second one leaves the vertex at an
// angle, over a stretch that reaches beyond.
void TrimSewRun::LeanAway(const Handle(Geom_BSplineCurve) & ioCurve, bool iIsEnd, const EndOfCurve& iNext,
                          const SideOfNeighbour& iSide) const {
  constexpr int samples = 16;  // as many stretches are looked at
  const double first = ioCurve->FirstParameter(), last = ioCurve->LastParameter();
  const auto at = [&](double iRatio) { return iIsEnd ? last - iRatio * (last - first) : first + iRatio * (last - first); };
  double stretch = leanStretch, depth = 0;
  for (int i = 1; i <= samples; i++) {
    const double beyond = -WayFrom(iNext, ioCurve->Value(at(i * leanStretch))).Dot(iSide.Way);
    if (beyond > apart) stretch = (i + 1) * leanStretch;
    depth = std::max(depth, beyond);
  }
  if (depth > _Tolerance || (depth <= apart && !iSide.IsFree)) return;
  for (const int steps : {1, 2}) ioCurve->InsertKnot(at(steps * stretch), 1, 1e-3 * stretch * (last - first));
  const int end = iIsEnd ? ioCurve->NbPoles() : 1, beside = iIsEnd ? end - 1 : 2;
  const double length = ioCurve->Pole(end).Distance(ioCurve->Pole(beside));
  const gp_Vec aside = iSide.Way * (leastLean * length + 3 * depth);  // of which the curve itself takes a half
  ioCurve->SetPole(beside, ioCurve->Pole(end).Translated(iNext.Along.Normalized() * length + aside));
}

void TrimSewRun::PullEnd(const Border& iBorder, bool iIsEnd, PulledCurve& ioCurve) {
  const TopoDS_Vertex vertex = iIsEnd ? TopExp::LastVertex(iBorder.Shape) : TopExp::FirstVertex(iBorder.Shape);
  const EndOfCurve own(ioCurve.Old, ioCurve.From, ioCurve.To, iIsEnd);
  if (!own.HasWay()) return;
  const EndOfCurve next = FindNeighbour(iBorder, vertex, own);
  if (next.Curve.IsNull()) return;
  const double angle = own.Along.Angle(next.Along);
  const bool isTangent = angle < tangentAngle,
             isThere = own.Point.Distance(next.Point) < pointGap && (angle <= 1e-6 || !isTangent);
  // Where lines and circles touch can be told exactly.
  if (isThere && (!isTangent || (IsLineOrCircle(ioCurve.Old) && IsLineOrCircle(next.Curve)))) return;
  const SideOfNeighbour side = isTangent ? FindSide(iBorder, iIsEnd, next) : SideOfNeighbour();
  if (isThere && !side.IsFree) return;

  if (ioCurve.New.IsNull())
    ioCurve.New =
        GeomConvert::CurveToBSplineCurve(new Geom_TrimmedCurve(ioCurve.Old, ioCurve.From, ioCurve.To), Convert_QuasiAngular);
  const Handle(Geom_BSplineCurve)& pulled = ioCurve.New;
  if (pulled->Degree() < 3) pulled->IncreaseDegree(3);  // so that the other end keeps its poles
  const bool isLeaning = own.Along.Normalized().Dot(side.Way) > leastLean;
  const int end = iIsEnd ? pulled->NbPoles() : 1, beside = iIsEnd ? end - 1 : 2;
  const gp_Pnt target = next.Point.Translated(side.Way * apart),
               moved = target.Translated(next.Along.Normalized() * pulled->Pole(end).Distance(pulled->Pole(beside)));
  if (isTangent && !isLeaning && moved.Distance(pulled->Pole(beside)) < 3 * _Tolerance)
    pulled->SetPole(beside, moved);
  else if (pulled->NbPoles() > 2)
    pulled->SetPole(beside, pulled->Pole(beside).Translated(gp_Vec(own.Point, target)));
  pulled->SetPole(end, target);
  if (side.Way.Magnitude() > 0 && !isLeaning) LeanAway(pulled, iIsEnd, next, side);
  ioCurve.HasLeant = ioCurve.HasLeant || side.IsFree;
  if (_VertexMap.Contains(vertex)) return;
  const gp_Pnt old = PointOf(vertex);
  _Builder.UpdateVertex(vertex, target, BRep_Tool::Tolerance(vertex));
  Cover(vertex, old);
}

// A border that misses the edge it ends on, or leaves it by a hair's angle instead of tangentially, crosses that edge again near
// their common vertex, far outside the tolerance. So its curve is pulled onto the end of the edge and into its direction.
void TrimSewRun::PullBorder() {
  for (const Border& border : _Borders) {
    if (border.Owner.IsNull() || border.Face < 0) continue;
    PulledCurve curve;
    curve.Old = BRep_Tool::Curve(border.Shape, curve.From, curve.To);
    for (const bool isEnd : {false, true}) PullEnd(border, isEnd, curve);
    if (curve.New.IsNull()) continue;
    double &from = curve.From, &to = curve.To;
    _Builder.UpdateEdge(border.Shape, curve.New, BRep_Tool::Tolerance(border.Shape));
    _Builder.Range(border.Shape, from, to, true);
    const Handle(Geom_Surface) surface = BRep_Tool::Surface(border.Owner);
    const Handle(Geom2d_Curve) old = BRep_Tool::CurveOnSurface(border.Shape, border.Owner, from, to);
    double gap = GapBetween(surface, old, curve.New, from, to);
    const Handle(Geom2d_Curve) trace =
        curve.HasLeant ? TraceOnSurface(FinderOn(surface), curve.New, from, to) : Handle(Geom2d_Curve)();
    const double middle = (from + to) / 2;
    // On a closed surface it may come back a turn away.
    if (!trace.IsNull() && trace->Value(middle).Distance(old->Value(middle)) < 0.1 * old->Value(from).Distance(old->Value(to)) &&
        GapBetween(surface, trace, curve.New, from, to) < gap) {
      gap = GapBetween(surface, trace, curve.New, from, to);
      _Builder.UpdateEdge(border.Shape, trace, border.Owner, BRep_Tool::Tolerance(border.Shape));
      _Builder.Range(border.Shape, border.Owner, from, to);
      _Builder.UpdateEdge(border.Shape, Handle(Geom2d_Curve)(), _Faces[border.Face].Shape, 0);  // PutOn makes it anew
    }
    _Builder.UpdateEdge(border.Shape, 1.2 * gap);
  }
}
