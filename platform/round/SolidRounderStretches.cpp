#include <BRepAdaptor_Curve.hxx>
#include <BRep_Tool.hxx>
#include <TopExp.hxx>
#include <TopoDS_Iterator.hxx>
#include <algorithm>
#include <cmath>

#include "cut/SewnFaces.h"
#include "round/ChainStrips.h"
#include "round/DividedEdges.h"
#include "round/SolidRounderRun.h"

// Something that stands beside an edge, or a strip that stopped before it, leaves the rest of the edge sharp, though the ball may
// have room there again. When all else is done each such stretch gets a strip of its own: the edge is divided at its ends, and in
// the end put together again where nothing came of it.

bool SolidRounderRun::RoundStretches() {
  if (!_Kind->IsRolled() || _Task.HasVarying) return false;
  const TopoDS_Shape before = _Progress.Shape;
  _Task.Order = RoundingOrder::Usual;
  _Task.IsGainWanted = false;
  _Failures.clear();
  _Rolled.Clear();
  _Sewn.clear();
  GoOnWithStretches(Phase::StretchesToCorners);
  return !_Progress.Shape.IsSame(before);
}

// Up to corners first, as far as the ball has room then.
void SolidRounderRun::GoOnWithStretches(Phase iFrom) {
  for (_Phase = iFrom;; _Phase = Phase::Stretches) {
    if (ReviveStretches(_Phase == Phase::StretchesToCorners)) RunRounds();
    if (_Phase == Phase::Stretches) break;
  }
  RejoinDivided();
}

void SolidRounderRun::RejoinDivided() {
  if (_Progress.DividedAt.empty()) return;
  while (ExchangeDivided(RejoinEdges(_Progress.Shape, _Progress.DividedAt))) ReadSolid();
  _Progress.DividedAt.clear();
}

// False where nothing was exchanged, or the faces can't do with it: edges may claim to be nearer to these than they are.
bool SolidRounderRun::ExchangeDivided(const TrimSewResult& iResult) {
  if (iResult.Images.IsEmpty()) return false;
  const double radius = std::ranges::min(_Task.Asked, {}, &EdgeToRound::Radius).Radius;
  if (!SettleNewFaces(FindFacesOnlyIn(iResult.Shape, _Progress.Shape), _Progress.Shape, 2e-2 * radius).empty()) return false;
  Accept(iResult, {});
  return true;
}

bool SolidRounderRun::PartAtHoldUps() {
  const Division division = _HoldUps.Take();
  if (division.WithRoom.empty()) return false;
  Divide(division);
  return true;
}

// All pieces but the stretches stay sharp. False where no edge could be divided: those with stretches are then rounded whole.
bool SolidRounderRun::Divide(const Division& iDivision) {
  const TrimSewResult result = DivideEdges(_Progress.Shape, iDivision.At);
  const bool isDivided = ExchangeDivided(result);
  for (EdgeParams::Iterator edge(iDivision.At); edge.More() && isDivided; edge.Next()) {
    const BRepAdaptor_Curve curve(TopoDS::Edge(edge.Key()));
    for (const double param : edge.Value()) _Progress.DividedAt.push_back(curve.Value(param));
    for (const TopoDS_Shape& piece : result.Images.Find(edge.Key())) _Progress.Refused.Add(piece);
  }
  for (const auto& [edge, number] : iDivision.WithRoom) {
    const TopTools_ListOfShape* const pieces = isDivided ? result.Images.Seek(edge) : nullptr;
    const TopoDS_Shape piece = pieces ? *std::next(pieces->begin(), number) : TopoDS_Shape(edge);
    if (!IsSpoilt(piece)) _Progress.Refused.Remove(piece);
  }
  return isDivided;
}

// False where there is none.
bool SolidRounderRun::ReviveStretches(bool iIsToCorners) {
  ReadSolid();
  TopTools_DataMapOfShapeReal asked;
  for (const EdgeToRound& edge : _Task.Asked)
    if (!_Spoilers.Contains(edge.Edge)) asked.Bind(edge.Edge, edge.Radius);
  _Progress.Radii = asked;
  for (const RoundedSolid::Link& link : _Progress.Links)
    if (const double* const radius = link.IsNew ? nullptr : asked.Seek(link.Origin)) _Progress.Radii.Bind(link.Image, *radius);
  Division division;
  _Progress.Refused.Clear();
  for (int edge = 0; edge < _Solid.Net().GetEdgeCount(); ++edge) {
    const double radius = _Progress.RadiusOf(_Solid.Net().GetEdge(edge));
    if (!_Solid.IsSharp(edge) || radius == 0) continue;  // round a fillet that ended at a corner the others go on
    _Progress.Refused.Add(_Solid.Net().GetEdge(edge));
    if (_Solid.Net().KindOf(edge) != 0)
      AddStretches(_Solid, edge, FindStretches(_Solid, edge, radius, iIsToCorners, true), division);
  }
  if (division.WithRoom.empty()) return false;
  Divide(division);
  _Cycle = 0;
  return RefuseShortStretches();
}

// One that ends with its edge may go on along the next one, and from the ends of strips: then a short one is worth it, too. False
// where none is left.
bool SolidRounderRun::RefuseShortStretches() {
  constexpr double leastBesideStrip = 0.12;  // in radii: between two it closes the gap, however small
  ReadSolid();
  std::vector<int> asked;
  for (int edge = 0; edge < _Solid.Net().GetEdgeCount(); ++edge)
    if (_Progress.RadiusOf(_Solid.Net().GetEdge(edge)) > 0) asked.push_back(edge);
  bool isAny = false;
  for (const SharpChain& chain : FindSharpChains(
           _Solid.Net(), [&](int iEdge) { return _Progress.Refused.Contains(_Solid.Net().GetEdge(iEdge)); }, &asked)) {
    double length = 0;  // in radii
    int strips = 0;
    for (const int edge : chain.Edges) {
      if (_Progress.RadiusOf(_Solid.Net().GetEdge(edge)) > 0)
        length += _Solid.LengthOf(edge) / _Progress.RadiusOf(_Solid.Net().GetEdge(edge));
      for (TopoDS_Iterator end(_Solid.Net().GetEdge(edge)); end.More(); end.Next())
        strips += _Progress.FindOpenEnd(_Solid.PointOf(_Solid.FindVertex(end.Value()))) != nullptr;
    }
    const bool isWorthIt = length >= (strips == 0 ? LeastStretch : strips == 1 ? leastBesideStrip : 0);
    isAny = isAny || isWorthIt;
    for (const int edge : chain.Edges)
      if (!isWorthIt) _Progress.Refused.Add(_Solid.Net().GetEdge(edge));
  }
  return isAny;
}
