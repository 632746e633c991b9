#include "round/SolidRounderRun.h"

#include <BRepAdaptor_Curve.hxx>
#include <BRep_Tool.hxx>
#include <Precision.hxx>
#include <TopExp.hxx>
#include <TopTools_IndexedDataMapOfShapeListOfShape.hxx>
#include <TopoDS_Iterator.hxx>
#include <algorithm>
#include <utility>

#include "cut/SewnFaces.h"
#include "cut/SliverFaces.h"
#include "engine/ZorShapeParts.h"
#include "judge/MeshCheck.h"
#include "round/Attempt.h"
#include "round/CapFaces.h"
#include "round/ChainFinder.h"
#include "round/ChainStrips.h"
#include "round/ClusterOrder.h"
#include "round/DividedEdges.h"
#include "round/Finishes.h"
#include "round/HoledValleys.h"
#include "round/LowSteps.h"
#include "round/Ridges.h"
#include "round/RolledChains.h"
#include "round/RoundingResult.h"
#include "round/Straits.h"
#include "round/WideTurns.h"
#include "stream/ZorWatchedRun.h"

SolidRounderRun::SolidRounderRun(const TopoDS_Shape& iSolid, const RoundingTask& iTask, const MakeKind& iMakeKind)
    : _Task(iTask),
      _View{_Solid, _Task, _Progress, _Plan},
      _Kind(iMakeKind ? iMakeKind(_View) : std::make_unique<BallKind>(_View, _Rolled)),
      _HoldUps(_View, *_Kind),
      _Maker(_View, *_Kind, _Plan, _HoldUps),
      _Sewing(_View, _Solid, _Progress, _Notes, _Rolled, _HoldUps),
      _Divider(_View, _Progress, _Notes, _Sewing) {
  _Progress.Shape = _Given = iSolid;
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
  CloseSlits();
  CloseSlivers();
  if (!_Task.PastHoles.empty() && !RoundHoledValleys()) return;
  if (_Task.IsGainWanted && _Kind->IsRolled()) _Divider.DivideMixedEdges();
  RunAllRounds();
  if (std::ranges::none_of(_Progress.Links, &RoundedSolid::Link::IsNew)) {  // what was prepared for strips isn't wanted alone
    _Progress.Shape = _Given;
    _Progress.Links.clear();
    _Sewing.Read();
  }
  if (_Task.IsGainWanted && _Kind->IsRolled()) {
    _Divider.Rejoin();
    _Sewing.Read();
    RoundRidges();
  }
  _Divider.Exchange(JoinTouchingVertices(_Progress.Shape, FindFacesOnlyIn(_Progress.Shape, _Given)));
}

// No strip could be sewn in across a slit of the face that it lies on.
void SolidRounderRun::CloseSlits() {
  _Sewing.Read();
  TopTools_MapOfShape known;
  std::vector<TopoDS_Face> near;
  for (int edge = 0; edge < _Solid.Net().GetEdgeCount(); ++edge)
    if (_View.RadiusOf(edge) > 0)
      for (const int border : _Solid.Net().BordersOf(edge))
        if (known.Add(_Solid.FaceOf(border))) near.push_back(_Solid.FaceOf(border));
  _Divider.Exchange(::CloseSlits(_Progress.Shape, near));
}

// What is narrower than borders may be off when they are sewn in couldn't end or pass a strip, either.
void SolidRounderRun::CloseSlivers() {
  constexpr double width = 2e-3;  // in radii
  _Sewing.Read();
  TopTools_MapOfShape ends;
  for (int edge = 0; edge < _Solid.Net().GetEdgeCount(); ++edge)
    if (_View.RadiusOf(edge) > 0)
      for (TopoDS_Iterator end(_Solid.Net().GetEdge(edge)); end.More(); end.Next()) ends.Add(end.Value());
  std::vector<TopoDS_Shape> near = PartsOfKind(_Progress.Shape, TopAbs_FACE);
  std::erase_if(near, [&](const TopoDS_Shape& iFace) {
    return std::ranges::none_of(PartsOfKind(iFace, TopAbs_VERTEX), [&](const TopoDS_Shape& iEnd) { return ends.Contains(iEnd); });
  });
  _Divider.Exchange(CloseSliversAmong(_Progress.Shape, near, width * _Task.SmallestRadius()));
}

void SolidRounderRun::RunAllRounds() {
  RunRounds();
  if (_Faults || std::ranges::none_of(_Progress.OpenEnds, &OpenEnd::IsHalfway) || !_BeforeParts) return;
  _Sewing.GoBackTo(*_BeforeParts);  // the rest of a strip couldn't be made
  _MayPart = false;
  RunRounds();
}

void SolidRounderRun::RunRounds() {
  const int mostRounds = 40 + int(_Task.Asked.size()) / 2;
  try {
    for (int round = 0;
         round < mostRounds && !_Task.Asked.empty() && !IsSpoiltAgain() && (RunRound() || ReviveSteps(_Solid, _Progress));
         ++round) {
    }
  } catch (const Standard_Failure&) {  // what has been sewn stays
  }
  _Sewing.Read();
}

// False when there is nothing left to do.
bool SolidRounderRun::RunRound() {
  _Sewing.Read();
  _Plan = FindChains(_View, *_Kind, _Notes);
  _HoldUps.Forget();
  if (_Plan.Chains.empty()) return false;
  if (RoundSteps(FindSteps(_View, _Plan, _Notes)) || WidenTurns() || RollChains()) return true;
  _Plan.Straits = FindStraits(_View);
  ChooseFinishes(_View, *_Kind, _Plan);
  MadeClusters made = MakeClusters();
  if (PartAtHoldUps() || SewReady(made) || made.IsAnyChanged) return true;
  if (_Progress.Cycle == 1 && PartStrip()) return true;
  return ++_Progress.Cycle <= 2;
}

// Each as a whole. False when there is none.
bool SolidRounderRun::RoundSteps(const std::vector<ChainStep>& iSteps) {
  std::vector<StripCluster> ready;
  bool isAnyNew = false;
  for (const ChainStep& step : iSteps) {
    if (!_Progress.TriedSteps.Add(_Solid.Net().GetEdge(_Plan.Chains[step.Chains[0]].Of.Edges[0]))) continue;
    isAnyNew = true;
    StripCluster cluster;
    cluster.IsTrial = true;
    for (const int chain : step.Chains) {
      cluster.Chains.push_back(chain);
      for (const int edge : _Plan.Chains[chain].Of.Edges) {
        _Progress.EdgesOfSteps.Add(_Solid.Net().GetEdge(edge));
        for (const int border : _Solid.Net().BordersOf(edge)) _Progress.FacesAtSteps.Add(_Solid.FaceOf(border));
      }
      for (StripTip& tip : _Plan.Chains[chain].Tips) tip.How = StripFinish::Step;
    }
    if (Attempt([&] { return EndAtStep(_Solid, step, _Plan.TipsOf(step))->Close(cluster); })) ready.push_back(std::move(cluster));
  }
  for (const StripCluster& cluster : ready) _Sewing.Sew({cluster});  // few can be sewn
  return isAnyNew;
}

// Only where all that is sharp may change: else they stay.
bool SolidRounderRun::WidenTurns() {
  if (!_Task.IsGainWanted) return false;
  const std::size_t count = _Plan.Chains.size();
  _Sewing.Sew(::WidenTurns(_View, _Maker, _Plan, _Progress.Refused));
  _Plan.Chains.resize(count);
  return _Sewing.IsChanged();
}

// Before anything is made: what doesn't fit stays sharp and changes the corners.
bool SolidRounderRun::RollChains() {
  bool isAnyRefused = false;
  std::vector<ChainStep> steps;
  std::vector<int> inSteps;
  for (int index = 0; index < int(_Plan.Chains.size()); ++index) {
    ZorGoOn();
    StripChain& chain = _Plan.Chains[index];
    const bool isRolled = !chain.IsRefused && _Kind->Roll(chain);
    if (isRolled && UsesUpWall(_Solid, chain))
      if (const std::optional<ChainStep> step = FindStepOf(_View, index)) {
        steps.push_back(*step);
        continue;
      }
    if (isRolled && _HoldUps.FindInRing(chain)) continue;
    if (isRolled && KeepRolled(_Solid, index, _Plan)) continue;
    isAnyRefused = true;
    if (_Sewing.Failed().StopInsteadOfNarrow(chain)) continue;
    if (std::optional<ChainStep> step = isRolled ? std::nullopt : FindStepOf(_View, index)) {
      steps.push_back(*step);
      inSteps.push_back(index);
    } else {
      _Sewing.Failed().Refuse(_Plan.Chains[index]);
    }
  }
  if (PartAtHoldUps()) return true;
  if (RoundSteps(steps)) return true;
  for (const int index : inSteps) _Sewing.Failed().Refuse(_Plan.Chains[index]);  // all were tried before
  if (!isAnyRefused) JoinPastGaps(_View, _Plan);
  return isAnyRefused;
}

SolidRounderRun::MadeClusters SolidRounderRun::MakeClusters() {
  MadeClusters made;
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
  for (StripCluster& cluster : FindClusters(_Plan)) {
    if (std::ranges::any_of(cluster.Chains, isTried)) continue;
    const bool isWaiting = std::ranges::any_of(cluster.Chains, [&](int iChain) { return _Plan.Chains[iChain].IsWaiting; });
    if (!isWaiting && make(cluster)) {
      if (_Task.Order != RoundingOrder::Unheld && IsLedgeTaken(_Solid, _Plan, cluster, made.Ready)) {
        _Notes.IsAnyHeld = true;
        made.Held.push_back(std::move(cluster));
        continue;
      }
      for (const int chain : cluster.Chains)
        if (!_Plan.Chains[chain].Way.Openings.empty()) pastOpenings.push_back(chain);
      _Notes.IsAnyCut = _Notes.IsAnyCut || !pastOpenings.empty();
      made.Ready.push_back(std::move(cluster));
      continue;
    }
    made.IsAnyChanged = (!isWaiting && _Sewing.Failed().Retry(cluster)) || made.IsAnyChanged;
    for (const int chain : cluster.Chains)
      if (!_View.IsRefused(_Plan.Chains[chain].Of.Edges[0])) made.Later.push_back(chain);
  }
  return made;
}

bool SolidRounderRun::PartAtHoldUps() {
  const Division division = _HoldUps.Take();
  if (division.WithRoom.empty()) return false;
  _Divider.Divide(division);
  return true;
}

// All that wait for nothing. False where there is none.
bool SolidRounderRun::SewReady(MadeClusters& ioMade) {
  std::vector<StripCluster>& ready = ioMade.Ready;
  if (ready.empty() && !ioMade.IsAnyChanged && !ioMade.Held.empty() && _Progress.Cycle > 0)
    ready.push_back(std::move(ioMade.Held[0]));
  // While nothing changes, some go all the same.
  const auto letWait = [&](const auto& iMustWait) {
    if (ioMade.IsAnyChanged || !std::ranges::all_of(ready, iMustWait)) std::erase_if(ready, iMustWait);
  };
  letWait([&](const StripCluster& iCluster) {
    return std::ranges::any_of(ioMade.Later,
                               [&](int iChain) { return IsRimInTheWay(_Solid, _Plan, iCluster, _Plan.Chains[iChain]); });
  });
  letWait([&](const StripCluster& iCluster) { return IsFootInTheWay(_View, iCluster); });
  letWait([&](const StripCluster& iCluster) { return EndsInPlaceOfLonger(_View, iCluster); });
  letWait([&](const StripCluster& iCluster) { return StopsBeforeFlush(iCluster); });
  letWait([&](const StripCluster& iCluster) { return TakesMoreThanItBrings(iCluster); });
  letWait([&](const StripCluster& iCluster) { return IsHeldBack(iCluster); });
  if (ready.empty()) return false;
  // Of those that want the same place the first one gets it.
  const auto lengthOf = [&](const StripCluster& iCluster) {
    double length = 0;
    for (const int chain : iCluster.Chains) length += _Solid.LengthOf(_Plan.Chains[chain].Of);
    return length;
  };
  std::ranges::stable_sort(ready, std::greater(), lengthOf);
  if (PrepareCaps(ready)) return true;
  _Sewing.SewReady(ready);
  if (!_Sewing.IsChanged()) PartAtHoldUps();
  return true;
}

// Where another strip ends with a face that goes on at the corner, others turn round it when it's there. Until then they would
// stop before it, and leave it no room.
bool SolidRounderRun::StopsBeforeFlush(const StripCluster& iCluster) const {
  return std::ranges::any_of(iCluster.Chains, [&](int iChain) {
    return std::ranges::any_of(_Plan.Chains[iChain].Tips, [&](const StripTip& iTip) {
      return iTip.Edge >= 0 && iTip.How == StripFinish::Stop && !iTip.IsFlush &&
             std::ranges::any_of(_Plan.Endings.at(iTip.Vertex), [&](const ChainEnd& iOther) {
               const StripChain& other = _Plan.Chains[iOther.Chain];
               return other.Tips[iOther.Tip].IsFlush && !_View.IsRefused(other.Of.Edges[0]) &&
                      _Solid.LengthOf(other.Of) > _Solid.LengthOf(_Plan.Chains[iChain].Of);
             });
    });
  });
}

// A short strip takes more of a longer edge beside it than it brings, if that comes later. Where that still waits for others, it
// is minded if hardly anything would be left of it.
bool SolidRounderRun::TakesMoreThanItBrings(const StripCluster& iCluster) const {
  constexpr double shortest = 0.5;  // in radii
  if (iCluster.Chains.size() != 1) return false;
  const StripChain& chain = _Plan.Chains[iCluster.Chains[0]];
  const auto isBesideLonger = [&](const StripTip& iTip) {
    return iTip.Edge >= 0 && std::ranges::any_of(_Plan.Endings.at(iTip.Vertex), [&](const ChainEnd& iOther) {
             const StripChain& other = _Plan.Chains[iOther.Chain];
             const double length = _Solid.LengthOf(other.Of) / chain.Radius;
             return other.Of.Sign != chain.Of.Sign && length > 1 && (!other.IsWaiting || length < 2);
           });
  };
  return _Solid.LengthOf(chain.Of) < shortest * chain.Radius && std::ranges::any_of(chain.Tips, isBesideLonger);
}

// On stretches one that stops before others gets farther when these are there. Before, with whole edges, they would take its
// place.
bool SolidRounderRun::IsHeldBack(const StripCluster& iCluster) const {
  const bool isOfStretches = _Progress.Phase == RoundingPhase::StretchesToCorners || _Progress.Phase == RoundingPhase::Stretches;
  return isOfStretches && std::ranges::any_of(iCluster.Chains, [&](int iChain) {
           return std::ranges::any_of(_Plan.Chains[iChain].Tips, &StripTip::IsBeforeOther);
         });
}

// Some of the faces that strips end on have to change first.
bool SolidRounderRun::PrepareCaps(const std::vector<StripCluster>& iClusters) {
  TrimSewResult result = JoinCaps(_View, iClusters);
  if (result.Images.IsEmpty()) result = ExtendCaps(_View, iClusters);
  if (result.Images.IsEmpty()) return false;
  _Sewing.Accept(result);
  return true;
}

// One that others wait for, and that waits itself, is made from the corner to its middle, and goes on from there when its turn
// comes.
bool SolidRounderRun::PartStrip() {
  const std::optional<ChainEnd> end = _MayPart && _Kind->IsRolled() ? FindStripToPart(_View) : std::nullopt;
  if (!end) return false;
  StripTip& middle = _Plan.Chains[end->Chain].Tips[end->Tip];
  middle.How = StripFinish::Stop;
  middle.IsHalfway = true;
  StripCluster cluster;
  cluster.Chains.push_back(end->Chain);
  const RoundingProgress before = _Progress;
  if (Attempt([&] { return _Maker.Make(cluster); }) && !PrepareCaps({cluster})) _Sewing.Sew({cluster});
  if (!_Sewing.IsChanged()) {
    _Sewing.GoBackTo(before);
    _MayPart = false;
  } else if (!_BeforeParts) {
    _BeforeParts = before;
  }
  return true;
}

void SolidRounderRun::RoundRidges() {
  const std::vector<int> ridges = FindRidges(_View);
  if (ridges.empty()) return;
  const std::vector<EdgeToRound> asked = _Task.Asked;
  const double radius = _Task.SmallestRadius();
  _Progress.Refused.Clear();
  _Progress.Radii.Clear();
  for (const int ridge : ridges) _Progress.Radii.Bind(_Solid.Net().GetEdge(ridge), radius);
  _Progress.Phase = RoundingPhase::Ridges;
  Attempt([&] {
    if (const TrimSewResult cut = CutClosedFaces(_View); !cut.Shape.IsNull()) _Sewing.Accept(cut);
    for (const double share : {0.5, 0.25}) RoundRidges(share * radius);  // beside an older fillet a smaller one may do
    return true;
  });
  _Progress.Phase = RoundingPhase::Rounds;
  _Task.Asked = asked;
  _Sewing.Read();
}

// As they stand in the radii. Only as a whole, without stops.
void SolidRounderRun::RoundRidges(double iRadius) {
  _Task.Asked.clear();
  for (const TopoDS_Edge& edge : EdgesIn(_Progress.Shape))
    if (double* const radius = _Progress.Radii.ChangeSeek(edge)) _Task.Asked.push_back({edge, *radius = iRadius});
  if (_Task.Asked.empty()) return;
  _Sewing.Read();
  _Plan = FindChains(_View, *_Kind, _Notes);
  _HoldUps.Forget();
  std::vector<StripCluster> ready;
  for (int index = 0; index < int(_Plan.Chains.size()); ++index) {
    StripChain& chain = _Plan.Chains[index];
    const auto isWhole = [&] {
      return _Kind->Roll(chain) && (chain.IsClosed ? chain.Way.IsClosed : RunsOut(_Solid, chain, 0) && RunsOut(_Solid, chain, 1));
    };
    if (chain.IsRefused || !Attempt(isWhole)) continue;
    for (StripTip& tip : chain.Tips) tip.How = StripFinish::Point;
    StripCluster cluster;
    cluster.Chains.push_back(index);
    if (Attempt([&] { return _Maker.Make(cluster); })) ready.push_back(std::move(cluster));
  }
  _Sewing.Sew(ready);
}

// All at once, before any other strip takes their place, and no more than corners may stay: stops are better made round the
// holes.
bool SolidRounderRun::RoundHoledValleys() {
  _Sewing.Read();
  const HoledValleys valleys(_View);
  if (!valleys.HasAny()) return false;
  const std::vector<TopoDS_Shape> origins = valleys.GetOrigins();
  RoundedValleys* const known = _Task.KnownValleys.get();
  const auto isSame = [](const TopoDS_Shape& iOne, const TopoDS_Shape& iOther) { return iOne.IsSame(iOther); };
  if (known && std::ranges::equal(known->Origins, origins, isSame)) {
    if (known->Progress) _Sewing.GoBackTo(*known->Progress);
    _Sewing.Read();
    return known->Progress.has_value();
  }
  const RoundingProgress before = _Progress;
  const bool isDone = Attempt([&] {
    const HoledValleys::FilledSolid filled = valleys.Fill();
    if (filled.Valleys.empty()) return false;
    SolidRounderRun run(filled.Shape, {.Asked = filled.Valleys, .Known = _Task.Known});
    run.Run();
    if (FindAskedRest(run._View) > _Task.SmallestRadius() * double(filled.Valleys.size())) return false;
    const HoledValleys::AddedMatter added = valleys.Add(filled.Shape, run._Progress.Shape);
    if (added.Result.Shape.IsNull()) return false;
    const double most = 2e-2 * _Task.SmallestRadius();
    const std::vector<TopoDS_Shape> faces = FindFacesOnlyIn(added.Result.Shape, _Progress.Shape);
    if (!SettleNewFaces(faces, _Progress.Shape, most, _Task.Known.get()).empty()) return false;
    _Sewing.Accept(added.Result, {added.Strips});
    _Progress.Strips.back().Edges = origins;
    _Sewing.ForgetFormer();
    return true;
  });
  if (!isDone) _Sewing.GoBackTo(before);
  if (known) *known = {origins, isDone ? std::optional(_Progress) : std::nullopt};
  _Sewing.Read();
  return isDone;
}

bool SolidRounderRun::RoundStretches() {
  if (!_Kind->IsRolled() || _Task.HasVarying) return false;
  const std::size_t strips = _Progress.Strips.size();
  _BeforeStretches = {_Progress, _Task};
  _Task.Order = RoundingOrder::Usual;
  _Task.IsGainWanted = false;
  _Sewing.ForgetTries();
  _Progress.ForgetGuessedStops();
  const bool isAny = Attempt([&] {
    GoOnWithStretches(RoundingPhase::StretchesToCorners);
    return _Progress.Strips.size() > strips;
  });
  if (isAny) return true;
  GoBackBeforeStretches();
  return false;
}

void SolidRounderRun::GoBackBeforeStretches() {
  _Task = _BeforeStretches->Task;
  _Sewing.GoBackTo(_BeforeStretches->Progress);
  _Divider.ForgetStretches();
  _Sewing.Read();
  _BeforeStretches.reset();
  _Faults.reset();
}

bool SolidRounderRun::GoBackIfSpoiltBefore() {
  const TopoDS_Shape& before = _BeforeStretches->Progress.Shape;
  if (before.IsSame(_Given) || before.IsSame(_Sound)) return false;
  const std::optional<std::vector<gp_Pnt>> faults = _FindFaults(before);
  if (!faults) return false;
  GoBackBeforeStretches();
  _Faults = Mend(*faults);
  return true;
}

// Up to corners first, as far as the ball has room then. Beside new strips it may have room that these left.
void SolidRounderRun::GoOnWithStretches(RoundingPhase iFrom) {
  constexpr int mostTimes = 2;
  int times = 0;
  for (_Progress.Phase = iFrom;; _Progress.Phase = RoundingPhase::Stretches) {
    const std::size_t strips = _Progress.Strips.size();
    if (_Divider.ReviveStretches(_Progress.Phase == RoundingPhase::StretchesToCorners)) RunRounds();
    if (_Faults) return;
    if (_Progress.Phase == RoundingPhase::Stretches && (++times == mostTimes || _Progress.Strips.size() == strips)) break;
  }
  if (!_Task.Late.IsEmpty()) {
    _Task.Late.Clear();
    _Divider.ForgetStretches();
    return GoOnWithStretches(RoundingPhase::StretchesToCorners);
  }
  _Divider.Rejoin();
}

bool SolidRounderRun::TakeBackFaults(const SkinCheck& iFindFaults) {
  constexpr int mostTimes = 12;
  constexpr int fewTimes = 1;  // are worth the chance that some faults don't come again: each takes as long as many a fillet
  _FindFaults = iFindFaults;
  if (_BeforeStretches) _Sewing.Ways().ForgetBefore(_BeforeStretches->Progress);
  for (int time = 0;; ++time) {
    const std::optional<std::vector<gp_Pnt>> faults = _Faults ? std::exchange(_Faults, {}) : FindFaults();
    if (!faults) return true;
    if (time == mostTimes || !GoBackBefore(*faults, time >= fewTimes)) return false;
  }
}

// What spoilt the skin at a place may do so again with other strips there: it is told at once, and not when all are sewn in.
bool SolidRounderRun::IsSpoiltAgain() {
  if (!_Faults && _FindFaults && _Sewing.Ways().IsSewnAtFaults()) _Faults = FindFaults();
  return _Faults.has_value();
}

bool SolidRounderRun::IsSound(const SkinCheck& iFindFaults) {
  _FindFaults = iFindFaults;
  _Faults = FindFaults();
  return !_Faults;
}

// As the solid is now.
std::optional<std::vector<gp_Pnt>> SolidRounderRun::FindFaults() {
  if (_Progress.Shape.IsSame(_Sound)) return {};
  std::optional<std::vector<gp_Pnt>> faults = _FindFaults(_Progress.Shape);
  if (faults) return Mend(*faults);
  _Sound = _Progress.Shape;
  return {};
}

// What is left of them.
std::optional<std::vector<gp_Pnt>> SolidRounderRun::Mend(const std::vector<gp_Pnt>& iFaults) {
  const std::vector<TopoDS_Shape> faces = FindNewFacesAt(iFaults);
  const bool isDivided = _Divider.Exchange(DivideTouchingEdges(_Progress.Shape, faces));
  if (isDivided) _Divider.Exchange(JoinTouchingVertices(_Progress.Shape, FindFacesOnlyIn(_Progress.Shape, _Given)));
  if (!isDivided && !TurnPlanes(faces)) return iFaults;
  std::optional<std::vector<gp_Pnt>> faults = _FindFaults(_Progress.Shape);
  if (!faults) _Sound = _Progress.Shape;
  return faults;
}

// New ones, with all of their corners there.
std::vector<TopoDS_Shape> SolidRounderRun::FindNewFacesAt(const std::vector<gp_Pnt>& iPlaces) const {
  const auto isThere = [&](const TopoDS_Shape& iVertex) {
    const gp_Pnt point = BRep_Tool::Pnt(TopoDS::Vertex(iVertex));
    return std::ranges::any_of(iPlaces, [&](const gp_Pnt& iPlace) { return iPlace.Distance(point) < Precision::Confusion(); });
  };
  std::vector<TopoDS_Shape> faces = FindFacesOnlyIn(_Progress.Shape, _Sound.IsNull() ? _Given : _Sound);
  std::erase_if(faces,
                [&](const TopoDS_Shape& iFace) { return !std::ranges::all_of(PartsOfKind(iFace, TopAbs_VERTEX), isThere); });
  return faces;
}

// Those that have no mesh as their axes lie. False where there is none.
bool SolidRounderRun::TurnPlanes(const std::vector<TopoDS_Shape>& iFaces) {
  const double size = _Task.SmallestRadius();
  bool isAny = false;
  for (const TopoDS_Shape& face : iFaces)
    if (!CanBeMeshed(TopoDS::Face(face), size, size)) isAny = TurnPlaneForMesh(TopoDS::Face(face), size) || isAny;
  return isAny;
}

// Without the strips that are to blame: the edges beside the faults stay sharp, and the rounds go on from there. False where none
// is.
bool SolidRounderRun::GoBackBefore(const std::vector<gp_Pnt>& iFaults, bool iAreAllBlamed) {
  const std::optional<WaysBack::Way> way = _Sewing.Ways().Take(iFaults, _FindFaults, iAreAllBlamed);
  if (!way) return false;
  _Sewing.GoBackTo(way->Before);
  _Divider.ForgetStretches();
  const RoundingPhase phase = _Progress.Phase;
  const bool isOfStretches = phase == RoundingPhase::StretchesToCorners || phase == RoundingPhase::Stretches;
  for (const TopoDS_Edge& edge : way->Spoilers)
    if (isOfStretches) {  // others of the same edge go on
      const BRepAdaptor_Curve curve(edge);
      _Notes.SpoiltAt.push_back(curve.Value((curve.FirstParameter() + curve.LastParameter()) / 2));
      _Progress.Refused.Add(edge);
    } else {
      for (const TopoDS_Shape& origin : _Progress.OriginsOf(edge)) _Notes.Spoilers.Add(origin);
    }
  _Sewing.Read();
  if (!isOfStretches) {
    // Also those that weren't asked for: a turn is widened along the edges beside it.
    _Progress.Refused.Unite(_Notes.Spoilers);
    for (const RoundedSolid::Link& link : _Progress.Links)
      if (!link.IsNew && _Notes.Spoilers.Contains(link.Origin)) _Progress.Refused.Add(link.Image);
    _Progress.Phase = RoundingPhase::Rounds;
  }
  GoOnAfterFaults(phase);
  return true;
}

// As far as the skin isn't spoilt again.
void SolidRounderRun::GoOnAfterFaults(RoundingPhase iPhase) {
  if (iPhase == RoundingPhase::Ridges) return;
  if (iPhase == RoundingPhase::Rounds) {
    RunAllRounds();
    if (_Faults) return;
    _Divider.Rejoin();
    _Sewing.Read();
    return RoundRidges();
  }
  RunRounds();
  if (iPhase == RoundingPhase::StretchesToCorners && !_Faults) GoOnWithStretches(RoundingPhase::Stretches);
  if (!_Faults) _Divider.Rejoin();
}
