#include <BRepAdaptor_Curve.hxx>
#include <BRep_Tool.hxx>
#include <TopExp.hxx>
#include <TopoDS_Iterator.hxx>
#include <algorithm>
#include <cmath>

#include "cut/SewnFaces.h"
#include "round/DividedEdges.h"
#include "round/SolidRounderRun.h"

// Something that stands beside an edge, or a strip that stopped before it, leaves the rest of the edge sharp, though the ball may
// have room there again. When all else is done each such stretch gets a strip of its own: the edge is divided at its ends, and in
// the end put together again where nothing came of it.

bool SolidRounderRun::RoundStretches() {
  if (!MayTurn() || _HasVarying) return false;
  const TopoDS_Shape before = _Progress.Shape;
  _Order = Order::Usual;
  _IsGainWanted = false;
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
  const double radius = std::ranges::min(_Asked, {}, &EdgeToRound::Radius).Radius;
  if (!SettleNewFaces(FindFacesOnlyIn(iResult.Shape, _Progress.Shape), _Progress.Shape, 2e-2 * radius).empty()) return false;
  Accept(iResult, {});
  return true;
}

void SolidRounderRun::AddStretches(int iEdge, const std::vector<Stretch>& iStretches, Division& ioDivision) const {
  const TopoDS_Edge& edge = _Solid.Net().GetEdge(iEdge);
  const BRepAdaptor_Curve curve(edge);
  const double first = curve.FirstParameter(), last = curve.LastParameter();
  std::vector<double> params;
  for (const Stretch& stretch : iStretches) {
    if (stretch.From > 0) params.push_back(first + stretch.From * (last - first));
    ioDivision.WithRoom.push_back({edge, int(params.size())});
    if (stretch.To < 1) params.push_back(first + stretch.To * (last - first));
  }
  if (!params.empty()) ioDivision.At.Bind(edge, params);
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
  for (const EdgeToRound& edge : _Asked)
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
    if (_Solid.Net().KindOf(edge) != 0) AddStretches(edge, FindStretches(edge, radius, iIsToCorners, true), division);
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

// Where something is in a strip's way to a corner, though the ball has room there: the part at the corner gets a strip of its
// own, for those of the other edges to meet it there. False where nothing is.
bool SolidRounderRun::FindHoldUps(const std::vector<ChainEnd>& iCorner) {
  if (!_IsGainWanted || _HasVarying || !MayTurn()) return false;
  bool isAny = false;
  for (const ChainEnd& ending : iCorner) {
    const StripChain& chain = _Plan.Chains[ending.Chain];
    std::vector<int> edges = ArrangeEdges(chain);
    if (ending.Tip == 1) std::ranges::reverse(edges);
    int vertex = chain.Tips[ending.Tip].Vertex;
    for (const int edge : edges) {
      const bool isForward = _Solid.FindVertex(TopExp::FirstVertex(_Solid.Net().GetEdge(edge))) == vertex;
      std::vector<Stretch> stretches = FindStretches(edge, chain.Radius, true);
      if (stretches.empty()) break;
      const Stretch first = isForward ? stretches.front() : stretches.back();  // from the corner on
      const bool isWhole = first.From == 0 && first.To == 1;
      if (!isWhole && (isForward ? first.From == 0 : first.To == 1) && !_TriedHoldUps.Contains(_Solid.Net().GetEdge(edge)) &&
          !IsPassedAt(chain, edge, isForward ? 0.2 * first.From + 0.8 * first.To : 0.8 * first.From + 0.2 * first.To)) {
        // The other strip finds its way through the rest as before.
        if (stretches.size() > 1)
          stretches = isForward ? std::vector<Stretch>{first, {stretches[1].From, 1}}
                                : std::vector<Stretch>{{0, std::prev(stretches.end(), 2)->To}, first};
        AddStretches(edge, stretches, _HoldUps);
        isAny = true;
      }
      if (!isWhole || edge == chain.Start) break;
      vertex = _Solid.WayAlong(edge, vertex).Vertex;
    }
  }
  return isAny;
}

// Of a strip that can't be sewn as something stands in its way, the parts beside that go on to the corners that it shares with
// others. False where nothing does.
bool SolidRounderRun::FindHoldUps(const StripChain& iChain, const std::vector<Bnd_Box>& iBadPlaces) {
  const auto isShared = [](const StripTip& iTip) { return iTip.How == StripFinish::Ball || iTip.How == StripFinish::Mitre; };
  if (!_IsGainWanted || _HasVarying || !MayTurn() || std::ranges::none_of(iChain.Tips, isShared)) return false;
  bool isAny = false;
  for (const int edge : iChain.Of.Edges) {
    if (_TriedHoldUps.Contains(_Solid.Net().GetEdge(edge))) continue;
    const std::vector<Stretch> stretches = FindStretches(edge, iChain.Radius, true);
    if (stretches.empty() || (stretches[0].From == 0 && stretches[0].To == 1)) continue;
    const BRepAdaptor_Curve curve(_Solid.Net().GetEdge(edge));
    const auto isBadAt = [&](double iRatio) {
      Bnd_Box beside;
      beside.Set(curve.Value((1 - iRatio) * curve.FirstParameter() + iRatio * curve.LastParameter()));
      beside.Enlarge(2 * iChain.Radius);
      return std::ranges::any_of(iBadPlaces, [&](const Bnd_Box& iPlace) { return !beside.IsOut(iPlace); });
    };
    constexpr int samples = 32;
    bool isBad = false;
    for (int k = 0; k <= samples && !isBad; ++k) {
      const double ratio = double(k) / samples;
      const auto isWithin = [&](const Stretch& iStretch) { return iStretch.From <= ratio && ratio <= iStretch.To; };
      isBad = std::ranges::none_of(stretches, isWithin) && isBadAt(ratio);
    }
    if (!isBad) continue;
    AddStretches(edge, stretches, _HoldUps);
    isAny = true;
  }
  return isAny;
}

bool SolidRounderRun::PartAtHoldUps() {
  if (_HoldUps.WithRoom.empty()) return false;
  for (EdgeParams::Iterator edge(_HoldUps.At); edge.More(); edge.Next()) _TriedHoldUps.Add(edge.Key());
  Divide(_HoldUps);
  return true;
}

// Whether the strip lies where a ball would that grows at that place of the edge.
bool SolidRounderRun::IsPassedAt(const StripChain& iChain, int iEdge, double iRatio) const {
  const BallStation ball =
      BallRoller(_Solid.Net(), iChain.Radius, iChain.Of.Sign).StartAtEdge(_Solid.Net().BordersOf(iEdge)[0], iRatio);
  const std::optional<StripSpot> spot = SpotBeside(iChain, iEdge, iRatio);
  return ball.IsGood() && spot && (spot->Point - ball.Centre).Magnitude() < 0.1 * iChain.Radius;
}

// Where a ball that touches both faces beside the edge has room. Near corners others end it in their own ways.
std::vector<SolidRounderRun::Stretch> SolidRounderRun::FindStretches(int iEdge, double iRadius, bool iIsToCorners,
                                                                     bool iMayGoOn) const {
  constexpr double step = 0.4, corner = 3, leastRest = 0.05;  // in radii
  constexpr int mostSteps = 400, halvings = 5;
  const BallRoller roller(_Solid.Net(), iRadius, -_Solid.Net().KindOf(iEdge));
  const auto fits = [&](double iRatio) {
    const BallStation ball = roller.StartAtEdge(_Solid.Net().BordersOf(iEdge)[0], iRatio);
    return ball.IsGood() && _Solid.IsBallFree(ball.Centre, 0.99 * iRadius);
  };
  const double length = _Solid.LengthOf(iEdge) / iRadius;
  const int count = std::clamp(int(std::ceil(length / step)), 4, mostSteps);
  const auto findLimit = [&](double iIn, double iOut) {
    for (int turn = 0; turn < halvings; ++turn) {
      const double middle = (iIn + iOut) / 2;
      (fits(middle) ? iIn : iOut) = middle;
    }
    return iIn;
  };
  std::vector<Stretch> stretches;
  bool isOpen = false;
  for (int k = 0; k < count; ++k) {
    const double ratio = (k + 0.5) / count, before = (k - 0.5) / count;
    if (fits(ratio)) {
      if (!std::exchange(isOpen, true)) stretches.push_back({k == 0 ? 0 : findLimit(ratio, before), 1});
    } else if (std::exchange(isOpen, false)) {
      stretches.back().To = findLimit(before, ratio);
    }
  }
  if (iIsToCorners && !stretches.empty()) {
    if (stretches.front().From * length < corner) stretches.front().From = 0;
    if ((1 - stretches.back().To) * length < corner) stretches.back().To = 1;
  }
  std::erase_if(stretches, [&](const Stretch& iStretch) {
    const double share = iStretch.To - iStretch.From;
    if (iMayGoOn && (iStretch.From == 0 || iStretch.To == 1)) return share < 1 && share * length < leastRest;
    return share * length < LeastStretch;
  });
  return stretches;
}
