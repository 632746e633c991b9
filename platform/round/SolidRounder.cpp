#include "round/SolidRounder.h"

#include <BRepAdaptor_Curve.hxx>
#include <BRepBuilderAPI_MakeVertex.hxx>
#include <BRepExtrema_DistShapeShape.hxx>
#include <BRep_Tool.hxx>
#include <GCPnts_AbscissaPoint.hxx>
#include <TopExp.hxx>
#include <TopoDS_Iterator.hxx>
#include <algorithm>
#include <array>
#include <numeric>
#include <ranges>
#include <utility>

#include "round/ChainStrips.h"
#include "round/DividedEdges.h"
#include "round/SolidRounderRun.h"
#include "stream/ZorWatchedRun.h"

// Which order does better where edges of both kinds meet isn't known beforehand: what the usual one leaves sharp is worth a look
// at the others.
RoundedSolid RoundEdges(const TopoDS_Shape& iSolid, const std::vector<EdgeToRound>& iEdges, bool iIsGainWanted,
                        const SkinCheck& iFindFaults) {
  const bool hasVarying = std::ranges::any_of(iEdges, [](const EdgeToRound& iEdge) { return iEdge.Varying != nullptr; });
  RoundingTask task{iEdges, hasVarying, iIsGainWanted};
  auto run = std::make_unique<SolidRounderRun>(iSolid, task);
  run->Run();
  if (!iIsGainWanted) return run->GetResult();
  constexpr std::size_t fewEdges = 64, manyEdges = 200;  // many take too long for that, and others where little is to be won
  constexpr double littleShare = 0.04;
  const bool isWorthOthers = iEdges.size() <= fewEdges || (iEdges.size() <= manyEdges && run->FindShareWithRoom() > littleShare);
  const std::vector<RoundingOrder> others = isWorthOthers ? run->FindOtherOrders() : std::vector<RoundingOrder>();
  SolidRounderRun::Rest left = others.empty() ? SolidRounderRun::Rest() : run->FindRest();
  for (const RoundingOrder order : others) {
    if (left.Length == 0) break;
    task.Order = order;
    auto other = std::make_unique<SolidRounderRun>(iSolid, task);
    other->Run();
    const SolidRounderRun::Rest otherLeft = other->FindRest();
    // Fewer edges may leave a little more between them, of stops for one.
    const double alike = order == RoundingOrder::Coarse ? 0.9 : 0.999;  // its kinks must be worth it
    const double most = otherLeft.Edges < left.Edges ? 1.1 : otherLeft.Edges == left.Edges ? alike : 0;
    if (otherLeft.Length >= most * left.Length) continue;
    run = std::move(other);
    left = otherLeft;
  }
  const bool isSound = !iFindFaults || run->TakeBackFaults(iFindFaults);
  RoundedSolid former = run->GetResult();
  former.IsSound = isSound && iFindFaults;
  if (!isSound) return former;
  if (!run->RoundStretches() || (iFindFaults && !run->TakeBackFaults(iFindFaults))) return former;
  RoundedSolid result = run->GetResult();
  result.IsSound = former.IsSound;
  result.Former = std::make_shared<const RoundedSolid>(std::move(former));
  return result;
}

std::vector<RoundingOrder> SolidRounderRun::FindOtherOrders() const {
  std::vector<RoundingOrder> orders;
  if (_HasOddOnes) orders.push_back(RoundingOrder::OddLast);
  if (_HasLedges[0]) orders.push_back(RoundingOrder::ConvexLast);
  if (_HasLedges[1]) orders.push_back(RoundingOrder::ConcaveLast);
  if (_HasSmallOnes) orders.push_back(RoundingOrder::SmallLast);
  if (_IsAnyHeld) orders.push_back(RoundingOrder::Unheld);
  if (_IsAnyFine) orders.push_back(RoundingOrder::Coarse);
  if (_IsAnySteep && !_IsAnyCut) orders.push_back(RoundingOrder::Steep);
  return orders;
}

SolidRounderRun::SolidRounderRun(const TopoDS_Shape& iSolid, const RoundingTask& iTask, const MakeKind& iMakeKind)
    : _Task(iTask),
      _View{_Solid, _Task, _Progress, _Plan},
      _Kind(iMakeKind ? iMakeKind(_View) : std::make_unique<BallKind>(_View, _Rolled)),
      _HoldUps(_View, *_Kind),
      _Maker(_View, *_Kind, _Plan, _HoldUps) {
  _Progress.Shape = iSolid;
  for (const EdgeToRound& edge : _Task.Asked) _Progress.Radii.Bind(edge.Edge, edge.Radius);
  // An edge that isn't followed ends where others go on.
  if (std::ranges::all_of(_Task.Asked, &EdgeToRound::IsFollowed)) return;
  TopTools_IndexedDataMapOfShapeListOfShape around;
  TopExp::MapShapesAndAncestors(iSolid, TopAbs_VERTEX, TopAbs_EDGE, around);
  for (const EdgeToRound& edge : _Task.Asked)
    for (TopoDS_Iterator end(edge.Edge); end.More() && !edge.IsFollowed; end.Next())
      for (const TopoDS_Shape& next : around.FindFromKey(end.Value()))
        if (!_Progress.Radii.IsBound(next)) _Progress.Refused.Add(next);
}

void SolidRounderRun::Run() {
  const TopoDS_Shape given = _Progress.Shape;
  CloseSlits();
  RunAllRounds();
  if (std::ranges::none_of(_Progress.Links, &RoundedSolid::Link::IsNew)) {  // what was prepared for strips isn't wanted alone
    _Progress.Shape = given;
    _Progress.Links.clear();
    ReadSolid();
  }
  if (!_Task.IsGainWanted || !_Kind->IsRolled()) return;
  RejoinDivided();
  ReadSolid();
  RoundRidges();
}

void SolidRounderRun::RunAllRounds() {
  RunRounds();
  if (std::ranges::none_of(_Progress.OpenEnds, &OpenEnd::IsHalfway) || !_BeforeParts) return;
  GoBackTo(*_BeforeParts);  // the rest of a strip couldn't be made
  _MayPart = false;
  RunRounds();
}

// No strip could be sewn in across a slit of the face that it lies on.
void SolidRounderRun::CloseSlits() {
  ReadSolid();
  TopTools_MapOfShape near;  // faces
  std::vector<TopoDS_Face> slit;
  for (int edge = 0; edge < _Solid.Net().GetEdgeCount(); ++edge)
    if (_Progress.RadiusOf(_Solid.Net().GetEdge(edge)) > 0)
      for (const int border : _Solid.Net().BordersOf(edge))
        near.Add(_Solid.Net().GetFace(_Solid.Net().GetBorder(border).Face).Face);
  for (int edge = 0; edge < _Solid.Net().GetEdgeCount(); ++edge) {
    const std::vector<int>& borders = _Solid.Net().BordersOf(edge);
    if (borders.size() != 2 || _Solid.Net().GetBorder(borders[0]).Face != _Solid.Net().GetBorder(borders[1]).Face) continue;
    if (const TopoDS_Face& face = _Solid.Net().GetFace(_Solid.Net().GetBorder(borders[0]).Face).Face; near.Remove(face))
      slit.push_back(face);
  }
  ExchangeDivided(::CloseSlits(_Progress.Shape, slit));
}

void SolidRounderRun::RunRounds() {
  const int mostRounds = 40 + int(_Task.Asked.size()) / 2;
  try {
    for (int round = 0; round < mostRounds && !_Task.Asked.empty() && (RunRound() || ReviveSteps()); ++round) {
    }
  } catch (const Standard_Failure&) {  // what has been sewn stays
  }
  ReadSolid();
}

RoundedSolid SolidRounderRun::GetResult() const {
  RoundedSolid result{_Progress.Shape, {}, _Progress.Links, _Progress.Strips};
  // No more than its corners may be left of a rounded edge.
  for (const EdgeToRound& asked : _Task.Asked) {
    const auto lengthOf = [](const TopoDS_Shape& iEdge) {
      return GCPnts_AbscissaPoint::Length(BRepAdaptor_Curve(TopoDS::Edge(iEdge)));
    };
    double left = 0;
    const auto add = [&](const TopoDS_Shape& iImage) {
      const int edge = _Solid.Net().FindEdge(iImage);
      if (edge >= 0 && _Solid.IsSharp(edge)) left += lengthOf(iImage);
    };
    add(asked.Edge);
    for (const RoundedSolid::Link& link : _Progress.Links)
      if (!link.IsNew && link.Origin.IsSame(asked.Edge)) add(link.Image);
    if (_Spoilers.Contains(asked.Edge)) result.TakenBack.push_back(asked.Edge);
    const double whole = lengthOf(asked.Edge);
    if (left > std::min(0.5 * whole, 0.05 * whole + 4 * asked.Radius)) result.Left.push_back(asked.Edge);
  }
  return result;
}

// False when there is nothing left to do.
bool SolidRounderRun::RunRound() {
  ReadSolid();
  FindChains();
  if (_Plan.Chains.empty()) return false;
  if (RoundSteps(FindSteps()) || WidenTurns()) return true;
  // The balls roll first: what doesn't fit stays sharp and changes the corners.
  bool isAnyRefused = false;
  std::vector<ChainStep> steps;
  std::vector<int> inSteps;
  for (int index = 0; index < int(_Plan.Chains.size()); ++index) {
    ZorGoOn();
    StripChain& chain = _Plan.Chains[index];
    const bool isRolled = !chain.IsRefused && _Kind->Roll(chain);
    if (isRolled && UsesUpWall(chain))
      if (const std::optional<ChainStep> step = FindStepOf(index)) {
        steps.push_back(*step);
        continue;
      }
    if (isRolled && KeepRolled(index)) continue;
    isAnyRefused = true;
    if (std::optional<ChainStep> step = isRolled ? std::nullopt : FindStepOf(index)) {
      steps.push_back(*step);
      inSteps.push_back(index);
    } else {
      Refuse(_Plan.Chains[index]);
    }
  }
  if (RoundSteps(steps)) return true;
  for (const int index : inSteps) Refuse(_Plan.Chains[index]);  // all were tried before
  if (isAnyRefused) return true;
  FindStraits();
  ChooseFinishes();
  std::vector<StripCluster> ready, held;
  std::vector<int> later;
  bool isAnyChanged = false;
  const auto make = [&](StripCluster& ioCluster) {
    ZorGoOn();
    try {
      return _Maker.Make(ioCluster);
    } catch (const Standard_Failure&) {  // the others go on
      for (const int chain : ioCluster.Chains) _Plan.Chains[chain].IsRefused = true;
      return false;
    }
  };
  // Edges between the openings of one rim all have the strip along the whole rim: the first is tried for all.
  std::vector<int> pastOpenings;
  const auto isTried = [&](int iChain) {
    return std::ranges::any_of(pastOpenings,
                               [&](int iFirst) { return RunsOver(_Solid, _Plan.Chains[iFirst], _Plan.Chains[iChain]); });
  };
  for (StripCluster& cluster : FindClusters()) {
    if (std::ranges::any_of(cluster.Chains, isTried)) continue;
    const bool isWaiting = std::ranges::any_of(cluster.Chains, [&](int iChain) { return _Plan.Chains[iChain].IsWaiting; });
    if (!isWaiting && make(cluster)) {
      if (_Task.Order != RoundingOrder::Unheld && IsLedgeTaken(cluster, ready)) {
        _IsAnyHeld = true;
        held.push_back(std::move(cluster));
        continue;
      }
      for (const int chain : cluster.Chains)
        if (!_Plan.Chains[chain].Way.Openings.empty()) pastOpenings.push_back(chain);
      _IsAnyCut = _IsAnyCut || !pastOpenings.empty();
      ready.push_back(std::move(cluster));
      continue;
    }
    isAnyChanged = (!isWaiting && Retry(cluster)) || isAnyChanged;
    for (const int chain : cluster.Chains)
      if (!_Progress.Refused.Contains(_Solid.Net().GetEdge(_Plan.Chains[chain].Of.Edges[0]))) later.push_back(chain);
  }
  if (PartAtHoldUps()) return true;
  if (ready.empty() && !isAnyChanged && !held.empty() && _Cycle > 0) ready.push_back(std::move(held[0]));
  const auto isInTheWay = [&](const StripCluster& iCluster) {
    return std::ranges::any_of(later, [&](int iChain) { return IsRimInTheWay(iCluster, _Plan.Chains[iChain]); });
  };
  if (isAnyChanged || !std::ranges::all_of(ready, isInTheWay)) std::erase_if(ready, isInTheWay);
  if (!ready.empty()) {
    // Of those that want the same place the first one gets it.
    const auto countEdges = [&](const StripCluster& iCluster) {
      std::size_t count = 0;
      for (const int chain : iCluster.Chains) count += _Plan.Chains[chain].Of.Edges.size();
      return count;
    };
    std::ranges::stable_sort(ready, std::greater(), countEdges);
    if (!JoinCaps(ready) && !ExtendCaps(ready)) SewReady(ready);
    return true;
  }
  if (isAnyChanged || (_Cycle == 1 && PartStrip())) return true;
  return ++_Cycle <= 2;
}

void SolidRounderRun::ReadSolid() {
  _IsChanged = false;
  _Changed.clear();
  double smallest = 1e300;
  for (const EdgeToRound& edge : _Task.Asked) smallest = std::min(smallest, edge.Radius);
  _Solid.Read(_Progress.Shape, 1e-3 * smallest);
}

// A chain has the radius of the edges in it that were asked for: also new edges that prolong them.
void SolidRounderRun::FindChains() {
  _Plan = {};
  _HoldUps.Forget();
  _Plan.Dead.assign(_Solid.CountVertices() + 1, 0);
  _Plan.Signs.assign(_Solid.Net().GetEdgeCount(), 0);
  const auto isRefused = [&](int iEdge) { return _Progress.Refused.Contains(_Solid.Net().GetEdge(iEdge)); };
  std::vector<int> asked;
  for (int edge = 0; edge < _Solid.Net().GetEdgeCount(); ++edge)
    if (_Progress.RadiusOf(_Solid.Net().GetEdge(edge)) > 0) asked.push_back(edge);
  std::vector<SharpChain> chains = FindSharpChains(_Solid.Net(), isRefused, &asked);
  LeaveOutOddOnes(chains);
  LeaveOutSmallOnes(chains);
  for (const SharpChain& chain : chains) {
    std::set<double> radii;
    for (const int edge : chain.Edges) radii.insert(_Progress.RadiusOf(_Solid.Net().GetEdge(edge)));
    radii.erase(0);
    if (radii.empty()) continue;
    std::vector<SharpChain> parts{chain};
    if (radii.size() > 1) {
      const std::set<int> own(chain.Edges.begin(), chain.Edges.end());
      parts.clear();
      for (const double radius : radii)
        for (SharpChain& part : FindSharpChains(
                 _Solid.Net(),
                 [&](int iEdge) { return !own.contains(iEdge) || _Progress.RadiusOf(_Solid.Net().GetEdge(iEdge)) != radius; },
                 &chain.Edges))
          parts.push_back(std::move(part));
    }
    for (const SharpChain& part : parts) {
      for (const int edge : part.Edges) _Plan.Signs[edge] = part.Sign;
      const double radius = radii.size() == 1 ? *radii.begin() : _Progress.RadiusOf(_Solid.Net().GetEdge(part.Edges[0]));
      for (const SharpChain& piece : PartAtTurns(part, radius)) AddChain(piece, radius);
    }
  }
  if (_Plan.Chains.empty()) return;
  for (int vertex = 1; vertex <= _Solid.CountVertices(); ++vertex) {
    if (!_Plan.Endings.contains(vertex)) continue;
    for (const int edge : _Solid.EdgesAt(vertex)) _Plan.Dead[vertex] += _Plan.Signs[edge] == 0 && _Solid.IsSharp(edge);
  }
}

static std::map<int, int> FindChainsByEdge(const std::vector<SharpChain>& iChains) {
  std::map<int, int> chainOf;
  for (int chain = 0; chain < int(iChains.size()); ++chain)
    for (const int edge : iChains[chain].Edges) chainOf[edge] = chain;
  return chainOf;
}

// Whether three edges of chains meet there. Asked first: it takes long to look at the faces beside all edges of a large solid.
static bool IsCorner(const std::vector<int>& iEdges, const std::map<int, int>& iChainOf) {
  return std::ranges::count_if(iEdges, [&](int iEdge) { return iChainOf.contains(iEdge); }) >= 3;
}

// Unless these are all.
static void LeaveOut(const std::set<int>& iLate, std::vector<SharpChain>& ioChains) {
  if (iLate.size() == ioChains.size()) return;
  for (const int chain : iLate | std::views::reverse) ioChains.erase(ioChains.begin() + chain);
}

// At a corner the ball of two edges doesn't get round the fillet of a third one with a smaller radius. That one's ball finds its
// way over theirs.
void SolidRounderRun::LeaveOutSmallOnes(std::vector<SharpChain>& ioChains) {
  if (_Task.HasVarying || _Cycle > 0) return;
  std::map<int, int> chainOf = FindChainsByEdge(ioChains);
  std::set<int> small;
  for (int vertex = 1; vertex <= _Solid.CountVertices(); ++vertex) {
    if (!IsCorner(_Solid.EdgesAt(vertex), chainOf)) continue;
    std::vector<std::pair<double, int>> sharp;  // radius and chain
    for (const int edge : _Solid.EdgesAt(vertex))
      if (_Solid.IsSharp(edge))
        sharp.emplace_back(_Progress.RadiusOf(_Solid.Net().GetEdge(edge)), chainOf.contains(edge) ? chainOf[edge] : -1);
    std::ranges::sort(sharp);
    if (sharp.size() != 3 || sharp[0].first == 0 || sharp[0].first > 0.999 * sharp[1].first) continue;
    if (std::ranges::all_of(sharp, [&](const auto& iEdge) {
          return iEdge.second >= 0 && ioChains[iEdge.second].Sign == ioChains[sharp[0].second].Sign;
        }))
      small.insert(sharp[0].second);
  }
  _HasSmallOnes = _HasSmallOnes || !small.empty();
  if (_Task.Order == RoundingOrder::SmallLast) LeaveOut(small, ioChains);
}

// Where two edges of one kind meet a third one of the other kind, that is usually rounded first and they become one. But round
// its fillet their own ball may turn too tightly. Here they end on each other first, and it goes on along the crease between
// them. A ledge about as high as the ball has such corners at both ends of a short edge, where the fillets of both odd edges
// would take each other's place: there all edges of their kind come last, as those that meet at a corner go together.
void SolidRounderRun::LeaveOutOddOnes(std::vector<SharpChain>& ioChains) {
  if (_Task.HasVarying || _Cycle > 0) return;
  constexpr double lowLedge = 2.5;  // in radii
  std::map<int, int> chainOf = FindChainsByEdge(ioChains);
  std::set<int> late;
  std::map<int, int> pairs;  // by edge, its ends where it is one of two beside an odd one
  for (int vertex = 1; vertex <= _Solid.CountVertices(); ++vertex) {
    if (!IsCorner(_Solid.EdgesAt(vertex), chainOf)) continue;
    std::vector<int> sharp;
    for (const int edge : _Solid.EdgesAt(vertex))
      if (_Solid.IsSharp(edge)) sharp.push_back(edge);
    if (sharp.size() != 3 || !std::ranges::all_of(sharp, [&](int iEdge) { return chainOf.contains(iEdge); })) continue;
    const auto signOf = [&](int iEdge) { return ioChains[chainOf[iEdge]].Sign; };
    for (const int odd : sharp) {
      if (std::ranges::count(sharp, signOf(odd), signOf) != 1 || _Early.Contains(_Solid.GetVertex(vertex))) continue;
      late.insert(chainOf[odd]);
      for (const int edge : sharp)
        if (edge != odd && ++pairs[edge] == 2 && _Solid.LengthOf(edge) < lowLedge * _Task.Asked[0].Radius)
          _HasLedges[signOf(edge) > 0 ? 0 : 1] = true;
    }
  }
  _HasOddOnes = _HasOddOnes || !late.empty();
  if (_Task.Order == RoundingOrder::ConvexLast || _Task.Order == RoundingOrder::ConcaveLast)
    late = FindAllOf(_Task.Order == RoundingOrder::ConvexLast ? -1 : 1, ioChains);
  if (_Task.IsOneKindLast()) LeaveOut(late, ioChains);
}

// The chains of one kind, without those that are joined to a corner where they have to go first.
std::set<int> SolidRounderRun::FindAllOf(double iSign, const std::vector<SharpChain>& iChains) const {
  std::map<int, std::vector<int>> chainsAt;  // by vertex
  std::set<int> all;
  std::vector<int> early;
  for (int chain = 0; chain < int(iChains.size()); ++chain) {
    if (iChains[chain].Sign != iSign) continue;
    all.insert(chain);
    for (const int edge : iChains[chain].Edges)
      for (TopoDS_Iterator end(_Solid.Net().GetEdge(edge)); end.More(); end.Next()) {
        chainsAt[_Solid.FindVertex(end.Value())].push_back(chain);
        if (_Early.Contains(end.Value())) early.push_back(chain);
      }
  }
  while (!early.empty()) {
    const int chain = early.back();
    early.pop_back();
    if (all.erase(chain) == 0) continue;
    for (const auto& [vertex, chains] : chainsAt)
      if (std::ranges::find(chains, chain) != chains.end()) early.insert(early.end(), chains.begin(), chains.end());
  }
  return all;
}

void SolidRounderRun::AddChain(const SharpChain& iChain, double iRadius) {
  StripChain& chain = _Plan.Chains.emplace_back();
  chain.Of = iChain;
  chain.Radius = iRadius;
  FindTips(int(_Plan.Chains.size()) - 1);
}

void SolidRounderRun::FindTips(int iChain) {
  StripChain& chain = _Plan.Chains[iChain];
  std::map<int, std::vector<int>> edgesAt;
  for (const int edge : chain.Of.Edges) {
    TopoDS_Vertex ends[2];
    TopExp::Vertices(_Solid.Net().GetEdge(edge), ends[0], ends[1]);
    for (const TopoDS_Vertex& end : ends) edgesAt[_Solid.FindVertex(end)].push_back(edge);
  }
  int count = 0;
  for (const auto& [vertex, edges] : edgesAt) {
    const bool isCorner = !chain.Of.Corner.IsNull() && _Solid.GetVertex(vertex).IsSame(chain.Of.Corner);  // both ends of a ring
    if (edges.size() % 2 == 0 && !isCorner) continue;
    for (std::size_t k = 0; k < (isCorner ? edges.size() : 1); ++k, ++count) {
      if (count >= 2) continue;
      chain.Tips[count].Vertex = vertex;
      chain.Tips[count].Edge = edges[k];
    }
  }
  chain.IsClosed = count == 0;
  chain.IsRefused = count > 2;  // branches
  for (int tip = 0; tip < std::min(2, count); ++tip)
    _Plan.Endings[chain.Tips[tip].Vertex].push_back({iChain, tip, chain.Tips[tip].Edge});
}

// Whether the ball passes the middle of the edge. One that has left the edge's own faces must pass it as near as it would between
// them: the other side of a narrow pocket isn't meant.
bool SolidRounderRun::IsPassed(const StripChain& iChain, int iEdge) const {
  const BRepAdaptor_Curve curve(_Solid.Net().GetEdge(iEdge));
  const gp_Vec middle(curve.Value((curve.FirstParameter() + curve.LastParameter()) / 2).XYZ());
  const BallStation& start = iChain.Way.Patches[0].Stations[0];
  const double depth = iChain.Radius / std::cos(std::min(3.0, start.Normal[0].Angle(start.Normal[1])) / 2);
  for (const BallPatch& patch : iChain.Way.Patches)
    for (std::size_t k = 0; k + 1 < patch.Stations.size(); ++k) {
      const BallStation &from = patch.Stations[k], &to = patch.Stations[k + 1];
      const double slack = 1e-3 * iChain.Radius;
      if ((middle - from.Centre) * from.Along < -slack || (middle - to.Centre) * to.Along > slack) continue;
      const bool isBetween = std::ranges::all_of(_Solid.Net().BordersOf(iEdge), [&](int iBorder) {
        return _Solid.Net().GetBorder(iBorder).Face == from.On[0].Face || _Solid.Net().GetBorder(iBorder).Face == from.On[1].Face;
      });
      constexpr int steps = 64;
      for (int step = 0; step <= steps; ++step)
        if ((CentreBetween(from, to, patch.Length[k + 1] - patch.Length[k], double(step) / steps) - middle).Magnitude() <
            (isBetween ? 2 : 1.2) * depth + (patch.Length[k + 1] - patch.Length[k]) / steps)
          return true;
    }
  return false;
}

// Whether a ring's ball runs past its corner, as if there were none, and is held up elsewhere.
bool SolidRounderRun::PassesCorner(const StripChain& iChain) const {
  if (iChain.Of.Corner.IsNull() || iChain.Way.Patches.empty() || iChain.Way.IsFlat) return false;
  const double away = 20 * iChain.Radius;  // farther than strips overrun their ends
  const std::vector<StripSpot> spots = SpotsNear(iChain.Way, gp_Vec(BRep_Tool::Pnt(iChain.Of.Corner).XYZ()), 3 * iChain.Radius);
  return !spots.empty() && std::ranges::all_of(spots, [&](const StripSpot& iSpot) {
    return LengthFrom(iChain.Way, iSpot, false) > away && LengthFrom(iChain.Way, iSpot, true) > away;
  });
}

// The ball may have room along a part of the chain alone. That part goes on, with stops where it was cut off; what is left of the
// chain becomes chains of its own.
bool SolidRounderRun::KeepRolled(int iChain) {
  StripChain& chain = _Plan.Chains[iChain];
  const auto forgetTips = [&] {
    for (auto place = _Plan.Endings.begin(); place != _Plan.Endings.end();) {
      std::erase_if(place->second, [&](const ChainEnd& iEnding) { return iEnding.Chain == iChain; });
      place = place->second.empty() ? _Plan.Endings.erase(place) : std::next(place);
    }
    chain.Tips[0] = chain.Tips[1] = {};
  };
  if (chain.Way.IsClosed && !std::exchange(chain.IsClosed, true)) forgetTips();  // past a gap too small for the ball
  if (!chain.IsClosed && PassesCorner(chain)) {
    chain.IsClosed = true;
    chain.Of.Corner.Nullify();
    forgetTips();
  }
  if (chain.Way.IsFlat || chain.Way.IsClosed) return true;
  // In running order, a ring from behind its longest gap on.
  std::vector<int> way = ArrangeEdges(_Solid, chain);
  const auto isPassed = [&](int iEdge) { return IsPassed(chain, iEdge); };
  if (chain.IsClosed) {
    double longest = 0, gap = 0;
    auto start = way.begin();
    std::vector<int> twice(way);
    twice.insert(twice.end(), way.begin(), way.end());
    for (std::size_t k = 0; k < twice.size(); ++k) {
      gap = isPassed(twice[k]) ? 0 : gap + _Solid.LengthOf(twice[k]);
      if (gap <= longest) continue;
      longest = gap;
      start = way.begin() + std::ptrdiff_t((k + 1) % way.size());
    }
    std::rotate(way.begin(), start, way.end());
  }
  const auto isAtStep = [&](int iTip) { return !chain.IsClosed && _Plan.Steps.contains(chain.Tips[iTip].Vertex); };
  const auto first = isAtStep(0) ? way.begin() : std::ranges::find_if(way, isPassed);
  const auto last = isAtStep(1) ? way.end() : std::find_if(way.rbegin(), way.rend(), isPassed).base();
  std::vector<int> passed(first, std::max(first, last));
  if (passed.size() == way.size() && !chain.IsClosed) return true;
  if (passed.size() == way.size()) {  // a ring that is interrupted within one edge
    const gp_Pnt end(chain.Way.Patches.back().Stations.back().Centre.XYZ());
    const auto awayFromEnd = [&](int iEdge) {
      const BRepAdaptor_Curve curve(_Solid.Net().GetEdge(iEdge));
      return curve.Value((curve.FirstParameter() + curve.LastParameter()) / 2).Distance(end);
    };
    passed.erase(std::ranges::min_element(passed, {}, awayFromEnd));
  }
  if (passed.empty()) passed.push_back(chain.Start);  // no more than a piece of it
  forgetTips();
  const std::vector<int> whole = std::exchange(chain.Of.Edges, passed);
  FindTips(iChain);
  if (chain.IsRefused || chain.IsClosed) return false;
  for (const StripTip& tip : chain.Tips)
    if (std::ranges::any_of(_Solid.EdgesAt(tip.Vertex), [&](int iEdge) {
          return std::ranges::find(whole, iEdge) != whole.end() && std::ranges::find(passed, iEdge) == passed.end();
        }))
      _Plan.CutOff.insert({tip.Vertex, tip.Edge});
  AlignTips(_Solid, chain);
  // Between its stops the ball may have room again.
  std::vector<SharpChain> rest;
  bool isGap = false;
  for (const int edge : way) {
    const bool isRest = std::ranges::find(passed, edge) == passed.end();
    if (isRest && !std::exchange(isGap, true)) rest.push_back({{}, chain.Of.Sign});
    if (isRest) rest.back().Edges.push_back(edge);
    isGap = isRest;
  }
  const double radius = chain.Radius;
  for (const SharpChain& part : rest) AddChain(part, radius);
  return true;
}

void SolidRounderRun::ChooseFinishes() {
  for (auto& [vertex, endings] : _Plan.Endings) {
    for (ChainEnd& ending : endings) {  // rolling may have turned the chain round
      const StripTip& first = _Plan.Chains[ending.Chain].Tips[0];
      ending.Tip = first.Vertex == vertex && first.Edge == ending.Edge ? 0 : 1;
    }
    std::map<double, int> counts;  // edges of chains that pass through count too
    for (const int edge : _Solid.EdgesAt(vertex)) ++counts[_Plan.Signs[edge]];
    const std::vector<TipRef> tips = _Plan.TipsOf(endings);
    std::vector<double> sizes;
    for (const ChainEnd& ending : endings) sizes.push_back(_Kind->SizeAt({&_Plan.Chains[ending.Chain], ending.Tip}, tips));
    const double largest = *std::ranges::max_element(sizes);
    const bool isOneSize = largest - *std::ranges::min_element(sizes) <= 1e-9 * largest;
    int largestTaken = -1;
    for (std::size_t k = 0; k < endings.size(); ++k) {
      StripChain& chain = _Plan.Chains[endings[k].Chain];
      StripTip& tip = chain.Tips[endings[k].Tip];
      const auto takeLargestFirst = [&] {
        if (sizes[k] == largest && largestTaken < 0) {
          tip.How = StripFinish::Cap;
          largestTaken = endings[k].Chain;
        } else if (endings[k].Chain != largestTaken) {  // a ring doesn't wait for itself
          chain.IsWaiting = true;
        }
      };
      const int same = counts[chain.Of.Sign], other = counts[-chain.Of.Sign], dead = _Plan.Dead[vertex];
      const bool isAlone = dead == 0 && endings.size() == 3;
      tip.How = StripFinish::Stop;
      if (_View.IsToStop(vertex, tip.Edge)) continue;
      if (_View.FindOpenEnd(vertex)) {
        tip.How = StripFinish::Joint;
      } else if (_Plan.Steps.contains(vertex)) {
        tip.How = StripFinish::Step;
      } else if (_Plan.FindStrait(endings[k].Chain, vertex)) {
        tip.How = StripFinish::Strait;
      } else if (_Plan.FindTurn(vertex)) {
        if (endings.size() == 1) tip.How = StripFinish::Ball;
      } else if (RunsOut(_Solid, chain, endings[k].Tip)) {
        tip.How = StripFinish::Point;
      } else if (same == 3 && other == 0 && isAlone && isOneSize) {
        tip.How = StripFinish::Ball;
      } else if (same == 4 && other == 0 && dead == 0 && endings.size() == 4 && isOneSize && !_Task.HasVarying &&
                 _Kind->IsRolled()) {
        tip.How = StripFinish::Ball;
      } else if (same == 3 && other == 0 && isAlone) {  // it makes one smooth chain of the others
        takeLargestFirst();
      } else if (same == 1 && other + dead == 2) {
        tip.How = StripFinish::Cap;
      } else if (same == 1 && other + dead == 0 && _Solid.IsAtBorder(vertex)) {
        tip.How = StripFinish::Border;
      } else if (same == 2 && other == 1 && dead == 0 && _Cycle < 2) {
        chain.IsWaiting = true;
      } else if (same == 2 && other == 0 && dead == 1 && endings.size() == 2) {
        if (isOneSize && !_Progress.Unmitred.Contains(_Solid.GetVertex(vertex)))
          tip.How = StripFinish::Mitre;
        else
          takeLargestFirst();
      }
    }
    const auto tipOf = [&](const ChainEnd& iEnding) -> StripTip& { return _Plan.Chains[iEnding.Chain].Tips[iEnding.Tip]; };
    const auto isShared = [&](const ChainEnd& iEnding) {
      return tipOf(iEnding).How == StripFinish::Ball || tipOf(iEnding).How == StripFinish::Mitre;
    };
    if (!std::ranges::all_of(endings, isShared))  // a corner with a stop has no ball
      for (const ChainEnd& ending : endings)
        if (isShared(ending)) tipOf(ending).How = StripFinish::Stop;
  }
  for (const TightTurn& turn : _Plan.Turns) {
    if (!turn.IsExact) continue;
    const std::vector<ChainEnd> endings = _Plan.EndingsAt(turn.Ends[0]);
    const auto tipOf = [&](const ChainEnd& iEnding) -> StripTip& { return _Plan.Chains[iEnding.Chain].Tips[iEnding.Tip]; };
    if (!std::ranges::all_of(endings, [&](const ChainEnd& iEnding) { return tipOf(iEnding).How == StripFinish::Ball; }))
      for (const ChainEnd& ending : endings) tipOf(ending).How = StripFinish::Stop;
  }
  if (_Cycle == 1 && _Kind->IsRolled()) PutOffBalls();
}

// Strips that share a ball wait for each other. One that could go alone ends on the face at such a corner instead, and the others
// turn round it later.
void SolidRounderRun::PutOffBalls() {
  for (const auto& [vertex, endings] : _Plan.Endings) {
    const auto isAlone = [&](const ChainEnd& iEnding) {
      const StripChain& chain = _Plan.Chains[iEnding.Chain];
      return !chain.IsWaiting && chain.Tips[iEnding.Tip].How == StripFinish::Ball &&
             chain.Tips[1 - iEnding.Tip].How != StripFinish::Ball;
    };
    const auto first = endings.size() == 3 ? std::ranges::find_if(endings, isAlone) : endings.end();
    if (first == endings.end()) continue;
    for (const ChainEnd& ending : endings) {
      _Plan.Chains[ending.Chain].IsWaiting = true;
      _Plan.Chains[ending.Chain].Tips[ending.Tip].How = StripFinish::Stop;
    }
    _Plan.Chains[first->Chain].IsWaiting = false;
    _Plan.Chains[first->Chain].Tips[first->Tip].How = StripFinish::Cap;
  }
}

std::vector<StripCluster> SolidRounderRun::FindClusters() {
  std::vector<int> roots(_Plan.Chains.size());
  std::iota(roots.begin(), roots.end(), 0);
  const auto rootOf = [&](int iChain) {
    while (roots[iChain] != iChain) iChain = roots[iChain];
    return iChain;
  };
  for (const auto& [vertex, endings] : _Plan.Endings)
    for (const ChainEnd& ending : endings) {
      const StripFinish how = _Plan.Chains[ending.Chain].Tips[ending.Tip].How;
      if (how == StripFinish::Ball || how == StripFinish::Mitre || how == StripFinish::Step)
        roots[rootOf(ending.Chain)] = rootOf(_Plan.EndingsAt(vertex)[0].Chain);
    }
  for (const Strait& strait : _Plan.Straits) roots[rootOf(strait.Chains[0])] = rootOf(strait.Chains[1]);
  std::map<int, StripCluster> clusters;
  for (int chain = 0; chain < int(_Plan.Chains.size()); ++chain) clusters[rootOf(chain)].Chains.push_back(chain);
  std::vector<StripCluster> result;
  for (auto& [root, cluster] : clusters) result.push_back(std::move(cluster));
  return result;
}

// A rim that takes the faces from a longer strip, which would then have no room: it waits too.
bool SolidRounderRun::IsRimInTheWay(const StripCluster& iCluster, const StripChain& iLater) const {
  const StripChain& rim = _Plan.Chains[iCluster.Chains[0]];
  if (!rim.IsClosed || iCluster.Chains.size() > 1 || rim.Of.Sign != iLater.Of.Sign || iLater.Way.Patches.empty()) return false;
  const double length = _Solid.LengthOf(rim.Of) + 2 * M_PI * rim.Radius;  // of the ball's way, at most
  if (_Solid.LengthOf(iLater.Of) <= length) return false;
  const gp_Vec& start = rim.Way.Patches[0].Stations[0].Centre;
  const std::vector<StripSpot> own = SpotsNear(rim.Way, start, length), others = SpotsNear(iLater.Way, start, length / 2);
  StripSpot first, second;
  return !others.empty() && NearestSpots(own, others, first, second, nullptr, 0.1 * rim.Radius) < 0.1 * rim.Radius;
}

// An end that can't be closed gets another finish in the next round; a ribbon without any such end stays sharp.
bool SolidRounderRun::Retry(const StripCluster& iCluster) {
  bool isAnyChanged = false;
  for (const int index : iCluster.Chains) {
    const StripChain& chain = _Plan.Chains[index];
    if (!chain.IsRefused) continue;
    isAnyChanged = true;
    bool isHelped = false;
    for (const StripTip& tip : chain.Tips) {
      if (!tip.IsBad || tip.How == StripFinish::Stop) continue;
      isHelped = true;
      if (_Task.IsOneKindLast() && tip.How == StripFinish::Mitre && _Early.Add(_Solid.GetVertex(tip.Vertex))) continue;
      if (tip.IsShort && _Solid.Mark(_Progress.Long, chain.Of)) continue;
      if (tip.How == StripFinish::Mitre && PartMitre(tip.Vertex)) continue;
      if ((tip.How != StripFinish::Cap && tip.How != StripFinish::Border) || !_Solid.Mark(_Progress.Narrow, chain.Of))
        LetStop(tip);
    }
    if (isHelped) continue;
    // Where it can't even stop its last edge stays sharp.
    const auto isLost = [](const StripTip& iTip) { return iTip.IsBad && iTip.How == StripFinish::Stop; };
    if (const auto lost = std::ranges::find_if(chain.Tips, isLost); lost != std::end(chain.Tips) && chain.Of.Edges.size() > 1)
      _Progress.Refused.Add(_Solid.Net().GetEdge(lost->Edge));
    else
      Refuse(chain);
  }
  return isAnyChanged;
}

bool SolidRounderRun::LetStop(const StripTip& iTip) {
  if (_View.IsToStop(iTip.Vertex, iTip.Edge)) return false;
  _Progress.StopBefore(_Solid.GetVertex(iTip.Vertex), _Solid.Net().GetEdge(iTip.Edge));
  return true;
}

// One strip goes first there, the other turns round it, up to the edge that stays sharp: it would go on along that. Not where
// this one was tried before.
bool SolidRounderRun::PartMitre(int iVertex) {
  if (_Progress.Unmitred.Contains(_Solid.GetVertex(iVertex))) return true;
  TopTools_MapOfShape others;
  for (const int edge : _Solid.EdgesAt(iVertex))
    if (_Plan.Signs[edge] == 0) others.Add(_Solid.Net().GetEdge(edge));
  for (TopTools_MapOfShape::Iterator edge(others); edge.More(); edge.Next())
    if (_Progress.Radii.IsBound(edge.Value())) return false;
  _Progress.Refused.Unite(others);
  return _Progress.Unmitred.Add(_Solid.GetVertex(iVertex));
}

void SolidRounderRun::Refuse(const StripChain& iChain) { _Solid.AddEdges(iChain.Of, _Progress.Refused); }

SolidRounderRun::Rest SolidRounderRun::FindRest() const {
  Rest rest;
  for (int edge = 0; edge < _Solid.Net().GetEdgeCount(); ++edge)
    if (_Solid.IsSharp(edge)) rest.Length += _Solid.LengthOf(edge);
  for (const EdgeToRound& asked : _Task.Asked) {
    std::vector<TopoDS_Shape> images{asked.Edge};
    for (const RoundedSolid::Link& link : _Progress.Links)
      if (!link.IsNew && link.Origin.IsSame(asked.Edge)) images.push_back(link.Image);
    const BRepAdaptor_Curve whole(asked.Edge);
    rest.Edges += std::ranges::any_of(std::array{0.25, 0.5, 0.75}, [&](double iRatio) {
      const gp_Pnt place = whole.Value((1 - iRatio) * whole.FirstParameter() + iRatio * whole.LastParameter());
      return std::ranges::any_of(images, [&](const TopoDS_Shape& iImage) {
        if (const int edge = _Solid.Net().FindEdge(iImage); edge < 0 || !_Solid.IsSharp(edge)) return false;
        const BRepExtrema_DistShapeShape distance(BRepBuilderAPI_MakeVertex(place).Vertex(), iImage);
        return distance.IsDone() && distance.Value() < 1e-3 * asked.Radius;
      });
    });
  }
  return rest;
}

double SolidRounderRun::FindShareWithRoom() const {
  double all = 0, left = 0;
  for (const EdgeToRound& asked : _Task.Asked) all += GCPnts_AbscissaPoint::Length(BRepAdaptor_Curve(asked.Edge));
  for (int edge = 0; edge < _Solid.Net().GetEdgeCount(); ++edge)
    if (const double radius = _Progress.RadiusOf(_Solid.Net().GetEdge(edge));
        radius > 0 && _Solid.IsSharp(edge) && _Solid.Net().KindOf(edge) != 0)
      for (const Stretch& stretch : FindStretches(_Solid, edge, radius, false))
        left += (stretch.To - stretch.From) * _Solid.LengthOf(edge);
  return left / all;
}
