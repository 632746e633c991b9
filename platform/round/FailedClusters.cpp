#include "round/FailedClusters.h"

#include <BRepAdaptor_Curve.hxx>
#include <BRepExtrema_DistShapeShape.hxx>
#include <BRep_Tool.hxx>
#include <TopoDS_Iterator.hxx>
#include <algorithm>
#include <array>
#include <map>

#include "cut/SewnFaces.h"
#include "round/ChainStrips.h"
#include "round/ClusterSewer.h"
#include "round/PlaceBoxes.h"

bool FailedClusters::Failure::IsOf(const Failure& iOther) const {
  return Ends == iOther.Ends && std::ranges::equal(Edges, iOther.Edges, [](const TopoDS_Shape& iOne, const TopoDS_Shape& iTwo) {
           return iOne.IsSame(iTwo);
         });
}

// Bad cells are told by their boxes.
static bool IsCellOf(const StripFaces& iStrip, const Bnd_Box& iPlace) {
  const auto isIt = [&](const TopoDS_Shape& iCell) {
    const Bnd_Box box = FindBoxOfCell(iCell);
    if (box.IsVoid() || iPlace.IsVoid() || iPlace.IsWhole()) return false;
    constexpr double same = 1e-6;
    return box.CornerMin().Distance(iPlace.CornerMin()) < same && box.CornerMax().Distance(iPlace.CornerMax()) < same;
  };
  return std::ranges::any_of(iStrip.Faces, isIt) || std::ranges::any_of(iStrip.Tracks, isIt, &StripTrack::Edge);
}

// Whether trouble may lie at the strip: in a large cluster it is that of few.
static bool IsAtAny(const StripChain& iChain, const std::vector<Bnd_Box>& iBadPlaces) {
  return iBadPlaces.empty() ||
         std::ranges::any_of(iBadPlaces, [&](const Bnd_Box& iPlace) { return IsAnyAt(iChain.Cells.Faces, iPlace); });
}

// Trouble may also lie beside all strips, in what they leave of the faces there: that is the nearest one's.
static void WidenToStrips(const RoundingPlan& iPlan, const StripCluster& iCluster, std::vector<Bnd_Box>& ioBadPlaces) {
  for (Bnd_Box& place : ioBadPlaces) {
    if (place.IsWhole() || place.IsVoid()) continue;
    double gap = 1e300;
    for (const int chain : iCluster.Chains)
      for (const TopoDS_Face& face : iPlan.Chains[chain].Cells.Faces) gap = std::min(gap, BoxOf({face}).Distance(place));
    if (gap > 0 && gap < 1e300) place.Enlarge(place.GetGap() + gap * (1 + 1e-6));
  }
}

FailedClusters::Failure FailedClusters::Describe(const StripCluster& iCluster) const {
  Failure failure;
  for (const int chain : iCluster.Chains) {
    for (const int edge : _View.Plan.Chains[chain].Of.Edges) failure.Edges.push_back(_Solid.Net().GetEdge(edge));
    for (const StripTip& tip : _View.Plan.Chains[chain].Tips) failure.Ends.push_back(tip.How);
  }
  return failure;
}

const std::vector<Bnd_Box>* FailedClusters::FindKnown(const StripCluster& iCluster) const {
  const Failure own = Describe(iCluster);
  const auto known = std::ranges::find_if(_Failures, [&](const Failure& iFailure) { return iFailure.IsOf(own); });
  return known == _Failures.end() ? nullptr : &known->BadPlaces;
}
void FailedClusters::ForgetAt(const std::vector<Bnd_Box>& iPlaces) {
  std::erase_if(_Failures, [&](const Failure& iFailure) { return IsAnyMeeting(iFailure.Reach, iPlaces); });
}

bool FailedClusters::Retry(const StripCluster& iCluster) {
  bool isAnyChanged = false;
  for (const int index : iCluster.Chains) {
    const StripChain& chain = _View.Plan.Chains[index];
    if (!chain.IsRefused) continue;
    isAnyChanged = true;
    bool isHelped = false;
    for (const StripTip& tip : chain.Tips) {
      if (tip.IsBad && tip.Stop && tip.Stop->IsLeaning() && _Progress.Upright.Add(_Solid.GetVertex(tip.Vertex))) isHelped = true;
      if (tip.IsBad && tip.IsFlush && _Progress.Apart.Add(_Solid.GetVertex(tip.Vertex))) isHelped = true;
      if (!tip.IsBad || tip.How == StripFinish::Stop) continue;
      isHelped = true;
      if (_View.Task.IsOneKindLast() && tip.How == StripFinish::Mitre && _Notes.Early.Add(_Solid.GetVertex(tip.Vertex))) continue;
      if (tip.IsShort && _Solid.Mark(_Progress.Long, chain.Of)) continue;
      if (tip.How == StripFinish::Mitre && PartMitre(tip.Vertex)) continue;
      if (tip.How == StripFinish::Cap && (tip.IsAtGap || LeadsPast(chain)) && _Solid.Mark(_Progress.Past, chain.Of)) continue;
      const bool isAtFace = tip.How == StripFinish::Cap || tip.How == StripFinish::Border;
      if (isAtFace && _Solid.Mark(_Progress.Narrow, chain.Of))
        _Progress.NarrowFor.emplace_back(_Solid.Net().GetEdge(tip.Edge), _Solid.GetVertex(tip.Vertex));
      else
        LetStop(chain, tip);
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

// The ball may not fit between the faces beside its edge alone. Then it keeps rolling onto others, and stops before the end for
// which it shouldn't.
bool FailedClusters::StopInsteadOfNarrow(const StripChain& iChain) {
  bool isAny = false;
  for (const int index : iChain.Of.Edges) {
    const TopoDS_Edge& edge = _Solid.Net().GetEdge(index);
    if (!_Progress.Narrow.Remove(edge)) continue;
    for (const auto& [last, vertex] : _Progress.NarrowFor) {
      if (!last.IsSame(edge) || _Progress.StopsBefore(vertex, edge)) continue;
      _Progress.StopBefore(vertex, edge);
      isAny = true;
    }
  }
  return isAny;
}

// Of a cluster that can't be sewn the strip that the trouble lies at stays sharp, or ends before it. The others try again in the
// next round.
void FailedClusters::LearnFrom(const StripCluster& iCluster, std::vector<Bnd_Box> iBadPlaces,
                               const std::vector<Bnd_Box>& iChanged) {
  if (RunOnPastGaps(iCluster)) return;
  const std::vector<Bnd_Box> lost = iBadPlaces;
  WidenToStrips(_View.Plan, iCluster, iBadPlaces);
  // To cut a strip at its openings takes longer than all else: not twice in vain.
  if (StopAtCuts(iCluster, iBadPlaces)) return;
  if (StopAtGaps(iCluster, iBadPlaces)) return;
  if (StopPastOpenings(iCluster, iBadPlaces) || PartAtOpenings(iCluster, iBadPlaces) || ShutOpenings(iCluster, iBadPlaces))
    return;
  if (iCluster.IsTrial) return;
  for (const int chain : iCluster.Chains) _Solid.AddEdges(_View.Plan.Chains[chain].Of, _Progress.Failed);
  // The others have changed the solid: it may fit later.
  if (!iChanged.empty()) {
    Failure failure = Describe(iCluster);
    failure.Reach = FindReach(_View.Plan, iCluster);
    failure.BadPlaces = lost;
    if (!IsAnyMeeting(failure.Reach, iChanged)) _Failures.push_back(std::move(failure));
    return;
  }
  bool isHeldUp = false;
  for (const int chain : iCluster.Chains) isHeldUp = _HoldUps.FindAlong(_View.Plan.Chains[chain], iBadPlaces) || isHeldUp;
  if (isHeldUp) return;
  std::vector<int> edges, tight;
  for (const int index : iCluster.Chains) {
    const StripChain& chain = _View.Plan.Chains[index];
    const bool isBad = IsAtAny(chain, iBadPlaces);
    for (const int edge : chain.Of.Edges) {
      edges.push_back(edge);
      if (isBad && !HasRoom(_Solid, chain, edge)) tight.push_back(edge);
    }
  }
  if (!tight.empty() && tight.size() < edges.size()) {
    for (const int edge : tight) _Progress.Refused.Add(_Solid.Net().GetEdge(edge));
    return;
  }
  if (RefuseBesidePin(iCluster, lost)) return;
  if (StopBeforeFarCaps(iCluster, iBadPlaces) || StopBeforeLostMitres(iCluster)) return;
  if (ChangeStops(iCluster, iBadPlaces)) return;
  bool isAnyStopped = false;
  for (const int chain : iCluster.Chains)
    for (const StripTip& tip : _View.Plan.Chains[chain].Tips)
      if (tip.Edge >= 0 && (tip.How == StripFinish::Point || tip.How == StripFinish::Step || tip.How == StripFinish::Strait) &&
          IsAtAny(_View.Plan.Chains[chain], iBadPlaces))
        isAnyStopped = LetStop(_View.Plan.Chains[chain], tip) || isAnyStopped;
  if (isAnyStopped) return;
  if (StopAtCorner(iCluster, iBadPlaces)) return;
  // Of those whose own cell is the smallest bad one, else of those at it, the shortest stays sharp.
  if (iBadPlaces.empty()) iBadPlaces.emplace_back().SetWhole();
  std::ranges::sort(iBadPlaces, {}, ExtentOf);
  const StripChain* worst = nullptr;
  std::size_t place = 0;
  for (; place < iBadPlaces.size() && !worst; ++place) {
    const auto rankOf = [&](const StripChain& iChain) {
      return std::pair(!IsCellOf(iChain.Cells, iBadPlaces[place]), _Solid.LengthOf(iChain.Of));
    };
    for (const int index : iCluster.Chains)
      if (const StripChain& chain = _View.Plan.Chains[index];
          IsAnyAt(chain.Cells.Faces, iBadPlaces[place]) && (!worst || rankOf(chain) < rankOf(*worst)))
        worst = &chain;
  }
  if (!worst) {
    for (const int chain : iCluster.Chains) Refuse(_View.Plan.Chains[chain]);
    return;
  }
  // It may still do between stops, unless the trouble lies far from its ends.
  Bnd_Box beside = iBadPlaces[place - 1];
  if (!beside.IsWhole()) beside.Enlarge(10 * worst->Radius);
  bool isAnyNew = false;
  for (const bool isShared : {false, true}) {  // with others at a corner, which would have to end there, too
    if (isAnyNew) break;
    for (const StripTip& tip : worst->Tips)
      if (tip.Edge >= 0 && tip.How != StripFinish::Stop && isShared == (tip.How == StripFinish::Ball) &&
          !beside.IsOut(gp_Pnt(_Solid.PointOf(tip.Vertex).XYZ())) && LetStop(*worst, tip)) {
        _Progress.GuessedStops.emplace_back(_Solid.Net().GetEdge(tip.Edge), _Solid.GetVertex(tip.Vertex));
        isAnyNew = true;
      }
  }
  if (!isAnyNew) RefuseAt(*worst, iBadPlaces[place - 1]);
}

// Where parts have gone that lie far from all balls, a strip has taken the foot of a pin, and with it the rest: the edge there
// stays sharp, the others of its chain go on. False where it is alone.
bool FailedClusters::RefuseBesidePin(const StripCluster& iCluster, const std::vector<Bnd_Box>& iBadPlaces) {
  constexpr double far = 1.5;  // in radii
  const StripChain* beside = nullptr;
  int nearest = -1;
  double gap = 1e300;
  for (const Bnd_Box& place : iBadPlaces) {
    if (place.IsWhole() || place.IsVoid()) return false;
    const gp_Vec middle((place.CornerMin().XYZ() + place.CornerMax().XYZ()) / 2);
    for (const int index : iCluster.Chains) {
      const StripChain& chain = _View.Plan.Chains[index];
      StripSpot spot;
      if (NearestSpot(SpotsNear(chain.Way, middle, 2 * far * chain.Radius), middle, chain.Radius, spot) < far * chain.Radius)
        return false;
      for (const int edge : chain.Of.Edges)
        if (const double away = _Solid.Net().GapToLine(edge, middle); away < gap) {
          gap = away;
          nearest = edge;
          beside = &chain;
        }
    }
  }
  return beside && beside->Of.Edges.size() > 1 && _Progress.Refused.Add(_Solid.Net().GetEdge(nearest));
}

// Whether the ball gets past openings whose walls go on on their own surfaces.
bool FailedClusters::LeadsPast(const StripChain& iChain) const {
  StripSpot start;
  if (_View.Task.HasVarying || iChain.Varies || iChain.Way.IsFlat || _Solid.IsMarked(_Progress.Shut, iChain.Of) ||
      !SpotAt(iChain.Way, iChain.Way.StartLength, false, start))
    return false;
  BallRoller roller(_Solid.Net(), iChain.Radius, iChain.Of.Sign);
  roller.LongestOpening = BallRoller::UsualOpening * iChain.Radius;
  roller.IsPastAnyWall = true;
  return roller.Roll(iChain.Way.Patches[start.Patch].Stations[start.Interval]).Openings.size() > iChain.Way.Openings.size();
}

// Instead of ending at what interrupts their edges. False where there is no edge beyond that, or it was tried.
bool FailedClusters::RunOnPastGaps(const StripCluster& iCluster) {
  const auto endsAtGap = [](const StripTip& iTip) { return iTip.IsAtGap && iTip.How == StripFinish::Cap; };
  bool isAny = false;
  for (const int chain : iCluster.Chains)
    if (std::ranges::any_of(_View.Plan.Chains[chain].Tips, endsAtGap))
      isAny = _Solid.Mark(_Progress.Past, _View.Plan.Chains[chain].Of) || isAny;
  return isAny;
}

// Whether trouble may lie where the strip runs past an opening.
static bool IsAtOpening(const StripChain& iChain, const std::vector<Bnd_Box>& iBadPlaces) {
  const auto isAt = [&](const BallStrip::Opening& iOpening) {
    Bnd_Box beside = iOpening.Place;
    beside.Enlarge(iChain.Radius);
    return std::ranges::any_of(iBadPlaces, [&](const Bnd_Box& iPlace) { return iPlace.IsVoid() || !beside.IsOut(iPlace); });
  };
  return iChain.IsJoined || (!iChain.Way.Openings.empty() && iBadPlaces.empty()) ||
         std::ranges::any_of(iChain.Way.Openings, isAt);
}

// False where no strip runs past an opening at the bad places.
bool FailedClusters::ShutOpenings(const StripCluster& iCluster, const std::vector<Bnd_Box>& iBadPlaces) {
  bool isAny = false;
  for (const int index : iCluster.Chains) {
    const StripChain& passing = _View.Plan.Chains[index];
    if (!IsAtOpening(passing, iBadPlaces) || !IsAtAny(passing, iBadPlaces)) continue;
    isAny = true;
    for (const StripChain& chain : _View.Plan.Chains)
      if (&chain == &passing || RunsOver(_Solid, passing, chain))
        for (const int edge : chain.Of.Edges) _Progress.Shut.Add(_Solid.Net().GetEdge(edge));
  }
  return isAny;
}

// A strip that runs past several openings is worth another try: where trouble lies at its end it stops before that. False where
// none does.
bool FailedClusters::StopPastOpenings(const StripCluster& iCluster, const std::vector<Bnd_Box>& iBadPlaces) {
  const auto isBadAt = [&](const TopoDS_Vertex& iCorner) {
    return !iCorner.IsNull() && std::ranges::any_of(iBadPlaces, [&](const Bnd_Box& iPlace) {
      return !iPlace.IsWhole() && !iPlace.IsOut(BRep_Tool::Pnt(iCorner));
    });
  };
  bool isAny = false;
  for (const int index : iCluster.Chains) {
    const StripChain& chain = _View.Plan.Chains[index];
    for (const StripTip& tip : chain.Tips)
      if (chain.Way.Openings.size() > 1 && tip.Edge >= 0 && tip.How != StripFinish::Stop &&
          std::ranges::any_of(tip.End.Corners, isBadAt))
        isAny = LetStop(chain, tip) || isAny;
  }
  return isAny;
}

// The same where it runs on past a gap between its edges: that may have opened what lies beside it, too. The strip is then made
// in parts. One that passes nothing else does as well without the gap.
bool FailedClusters::StopAtGaps(const StripCluster& iCluster, const std::vector<Bnd_Box>& iBadPlaces) {
  bool isAny = false;
  for (const int index : iCluster.Chains) {
    const StripChain& chain = _View.Plan.Chains[index];
    if (!chain.IsJoined || chain.Way.Openings.size() < 2) continue;
    std::map<int, std::vector<int>> edgesAt;  // of the chain, by vertex
    for (const int edge : chain.Of.Edges)
      for (TopoDS_Iterator end(_Solid.Net().GetEdge(edge)); end.More(); end.Next())
        edgesAt[_Solid.FindVertex(end.Value())].push_back(edge);
    for (const auto& [vertex, edges] : edgesAt) {
      const bool isTip = std::ranges::any_of(chain.Tips, [&](const StripTip& iTip) { return iTip.Vertex == vertex; });
      if (edges.size() > 1 || isTip || _View.IsToStop(vertex, edges[0])) continue;
      Bnd_Box beside;
      beside.Set(gp_Pnt(_Solid.PointOf(vertex).XYZ()));
      beside.Enlarge(BallRoller::UsualOpening * chain.Radius);
      if (std::ranges::all_of(iBadPlaces, [&](const Bnd_Box& iPlace) { return iPlace.IsWhole() || beside.IsOut(iPlace); }))
        continue;
      _Progress.StopBefore(_Solid.GetVertex(vertex), _Solid.Net().GetEdge(edges[0]));
      isAny = true;
    }
  }
  return isAny;
}

// The same where all faces at a corner had to end a strip. False where none had.
bool FailedClusters::StopAtCuts(const StripCluster& iCluster, const std::vector<Bnd_Box>& iBadPlaces) {
  bool isAny = false;
  for (const int index : iCluster.Chains)
    for (const StripTip& tip : _View.Plan.Chains[index].Tips)
      if (tip.IsCut && IsAtAny(_View.Plan.Chains[index], iBadPlaces)) isAny = LetStop(_View.Plan.Chains[index], tip) || isAny;
  return isAny;
}

// Where trouble lies at one of several openings the strip is made in parts, which run past the others.
bool FailedClusters::PartAtOpenings(const StripCluster& iCluster, const std::vector<Bnd_Box>& iBadPlaces) {
  bool isAny = false;
  for (const int chain : iCluster.Chains) isAny = _HoldUps.FindAtOpenings(_View.Plan.Chains[chain], iBadPlaces) || isAny;
  return isAny;
}

// Where trouble lies at a corner the strips end before it, each for itself. Small bad cells tell the places: of several corners
// nearby the nearest is to blame, the others come later. False where there is none.
bool FailedClusters::StopAtCorner(const StripCluster& iCluster, const std::vector<Bnd_Box>& iBadPlaces) {
  const auto isEnding = [](const StripTip& iTip) { return iTip.Edge >= 0 && iTip.How != StripFinish::Stop; };
  TopTools_MapOfShape corners;
  for (const Bnd_Box& place : iBadPlaces) {
    if (place.IsWhole() || place.IsVoid()) continue;
    int nearest = 0;
    double gap = 1e300;
    for (const int index : iCluster.Chains) {
      const StripChain& chain = _View.Plan.Chains[index];
      const double reach = 3 * chain.Radius;
      for (const StripTip& tip : chain.Tips) {
        if (!isEnding(tip) || place.SquareExtent() > reach * reach) continue;
        Bnd_Box corner;
        corner.Set(BRep_Tool::Pnt(_Solid.GetVertex(tip.Vertex)));
        const double away = corner.Distance(place);
        if (away > reach || away >= gap) continue;
        gap = away;
        nearest = tip.Vertex;
      }
    }
    if (nearest > 0) corners.Add(_Solid.GetVertex(nearest));
  }
  bool isAnyNew = false;
  for (const int index : iCluster.Chains) {
    const StripChain& chain = _View.Plan.Chains[index];
    for (const StripTip& tip : chain.Tips)
      if (isEnding(tip) && corners.Contains(_Solid.GetVertex(tip.Vertex)))
        isAnyNew = (tip.How == StripFinish::Mitre && PartMitre(tip.Vertex)) || LetStop(chain, tip) || isAnyNew;
  }
  return isAnyNew;
}

// No stop goes on with a face, those at the bad places stay farther away from what ends them, and then stand upright. The others
// keep as much of their edges as they can, unless nothing else helps. False where all that was in vain: the trouble lies
// elsewhere, and they are as before.
bool FailedClusters::ChangeStops(const StripCluster& iCluster, const std::vector<Bnd_Box>& iBadPlaces) {
  std::vector<const StripTip*> all, bad;
  for (const int chain : iCluster.Chains)
    for (const StripTip& tip : _View.Plan.Chains[chain].Tips) {
      if (!tip.Stop || !IsAtAny(_View.Plan.Chains[chain], iBadPlaces)) continue;
      all.push_back(&tip);
      Bnd_Box beside;
      for (const gp_Vec& contact : {tip.Stop->Ball.Point[0], tip.Stop->Ball.Point[1]}) beside.Add(gp_Pnt(contact.XYZ()));
      beside.Enlarge(tip.Stop->Ball.Radius);
      if (std::ranges::any_of(iBadPlaces, [&](const Bnd_Box& iPlace) { return !beside.IsOut(iPlace); })) bad.push_back(&tip);
    }
  if (bad.empty()) bad = all;
  const auto mark = [&](const std::vector<const StripTip*>& iStops, TopTools_MapOfShape& ioMarks) {
    bool isAny = false;
    for (const StripTip* const stop : iStops) isAny = ioMarks.Add(_Solid.GetVertex(stop->Vertex)) || isAny;
    return isAny;
  };
  std::vector<const StripTip*> flush = all;
  std::erase_if(flush, [](const StripTip* iStop) { return !iStop->IsFlush; });
  if (mark(flush, _Progress.Apart)) return true;
  const bool isAnyRisky = std::ranges::any_of(all, &StripTip::IsRisky);
  if (isAnyRisky && mark(bad, _Progress.Safe)) return true;
  std::vector<const StripTip*> leaning = bad;
  std::erase_if(leaning, [](const StripTip* iStop) { return !iStop->Stop->IsLeaning(); });
  if (mark(leaning, _Progress.Upright) || (isAnyRisky && mark(all, _Progress.Safe))) return true;
  for (const StripTip* const stop : all)
    for (TopTools_MapOfShape* const marks : {&_Progress.Safe, &_Progress.Upright}) marks->Remove(_Solid.GetVertex(stop->Vertex));
  return false;
}

// Where a strip leaves its walls before it gets to the face that should end it, that is to blame, and not the others. False where
// none does.
bool FailedClusters::StopBeforeFarCaps(const StripCluster& iCluster, const std::vector<Bnd_Box>& iBadPlaces) {
  const double corner = 0.1 * _View.Plan.Chains[iCluster.Chains[0]].Radius;
  const auto isBad = [&](const TopoDS_Vertex& iCorner) {
    return !iCorner.IsNull() && std::ranges::any_of(iBadPlaces, [&](const Bnd_Box& iPlace) {
      return !iPlace.IsWhole() && iPlace.SquareExtent() < corner * corner && !iPlace.IsOut(BRep_Tool::Pnt(iCorner));
    });
  };
  bool isAny = false;
  for (const int index : iCluster.Chains) {
    const StripChain& chain = _View.Plan.Chains[index];
    for (const StripTip& tip : chain.Tips)
      if (tip.Edge >= 0 && tip.How == StripFinish::Cap && std::ranges::any_of(tip.End.Corners, isBad) && !EndsBesideCap(tip))
        isAny = LetStop(chain, tip) || isAny;
  }
  return isAny;
}

// The same where two strips would meet beyond a border of the face on which both lie. It is no more than a corner of their ring
// that has no room there, and what is bad is all that lies within it.
bool FailedClusters::StopBeforeLostMitres(const StripCluster& iCluster) {
  const auto isLost = [&](const StripChain& iChain, int iEnd) {
    const StripTip& tip = iChain.Tips[iEnd];
    return tip.How == StripFinish::Mitre && std::ranges::any_of(std::array{0, 1}, [&](int iWall) {
             const int face = iChain.BallAt(iEnd).On[iWall].Face;
             if (tip.End.Corners[iWall].IsNull()) return false;
             const gp_Vec corner(BRep_Tool::Pnt(tip.End.Corners[iWall]).XYZ());
             return !_Solid.Net().IsInside(face, _Solid.Net().FindFoot(face, corner), 2e-3 * iChain.Radius);
           });
  };
  bool isAny = false;
  for (const int index : iCluster.Chains)
    for (const int end : {0, 1})
      if (const StripChain& chain = _View.Plan.Chains[index]; isLost(chain, end))
        isAny = LetStop(chain, chain.Tips[end]) || isAny;
  return isAny;
}

// Whether the face that ends the strip does so alone: both corners there lie on its borders with the faces beside the edge.
bool FailedClusters::EndsBesideCap(const StripTip& iTip) const {
  if (iTip.How != StripFinish::Cap || iTip.Cap < 0 || iTip.IsCut) return false;
  const std::vector<SharpSolid::EdgeWay> sides = _Solid.FindSidesOfCap(iTip.Vertex, iTip.Edge, iTip.Cap);
  const double beside = 10 * _Solid.Net().GetDeflection();
  return sides.size() == 2 && std::ranges::all_of(iTip.End.Corners, [&](const TopoDS_Vertex& iCorner) {
           return !iCorner.IsNull() && std::ranges::any_of(sides, [&](const SharpSolid::EdgeWay& iSide) {
             const BRepExtrema_DistShapeShape distance(iCorner, _Solid.Net().GetEdge(iSide.Edge));
             return distance.IsDone() && distance.Value() < beside;
           });
         });
}

// Not yet where it gets to the corner, and all faces there together may end it. Free surfaces take long to cut.
bool FailedClusters::LetStop(const StripChain& iChain, const StripTip& iTip) {
  const auto getsThere = [&] {
    const bool isLast = &iTip == &iChain.Tips[1];
    const BallStation& end = iChain.BallAt(isLast);
    if ((isLast ? iChain.Surfaces.back() : iChain.Surfaces.front()).Kind == StripSurface::Form::Free) return false;
    return (end.Centre - _Solid.PointOf(iTip.Vertex)) * end.Along * (isLast ? 1 : -1) > 0;
  };
  if (iTip.How == StripFinish::Cap && !iChain.Way.IsFlat && !iChain.Surfaces.empty() &&
      _Solid.LengthOf(iChain.Of) > iChain.Radius && getsThere() && !EndsBesideCap(iTip) &&
      _Progress.Cut.Add(_Solid.GetVertex(iTip.Vertex)))
    return true;
  if (_View.IsToStop(iTip.Vertex, iTip.Edge)) return false;
  _Progress.StopBefore(_Solid.GetVertex(iTip.Vertex), _Solid.Net().GetEdge(iTip.Edge));
  return true;
}

// Whether strips in two valleys cover an edge between them unevenly, as those round the end of a rib do whose top slopes down
// along a wall.
bool FailedClusters::ReachUnevenly(int iVertex) const {
  std::vector<gp_Vec> valleys, ridges;
  for (const int edge : _Solid.EdgesAt(iVertex)) {
    if (!_Solid.IsSharp(edge)) continue;
    const double sign = _View.Plan.Signs[edge];
    if (sign < 0 || (sign == 0 && _Solid.Net().KindOf(edge) <= 0)) return false;
    const BRepAdaptor_Curve curve(_Solid.Net().GetEdge(edge));
    const double param = BRep_Tool::Parameter(_Solid.GetVertex(iVertex), _Solid.Net().GetEdge(edge));
    const gp_Vec way = curve.DN(param, 1) * (param < (curve.FirstParameter() + curve.LastParameter()) / 2 ? 1 : -1);
    if (way.Magnitude() < gp::Resolution()) return false;
    (sign == 0 ? ridges : valleys).push_back(way.Normalized());
  }
  if (valleys.size() != 2 || ridges.size() != 1) return false;
  const auto reachOf = [&](const gp_Vec& iOwn, const gp_Vec& iOther) {  // in radii
    const gp_Vec wall = ridges[0] - iOwn * (ridges[0] * iOwn), floor = iOther - iOwn * (iOther * iOwn);
    return 1 / (wall.Magnitude() * std::tan(wall.Angle(floor) / 2));
  };
  constexpr double even = 0.9;
  const double reaches[2] = {reachOf(valleys[0], valleys[1]), reachOf(valleys[1], valleys[0])};
  return std::min(reaches[0], reaches[1]) < even * std::max(reaches[0], reaches[1]);
}

// One strip goes first there, the other turns round it, up to the edge that stays sharp: it would go on along that. Not where
// this one was tried before, unless it is plain that both can't meet on it.
bool FailedClusters::PartMitre(int iVertex) {
  if (_Progress.Unmitred.Contains(_Solid.GetVertex(iVertex))) return true;
  TopTools_MapOfShape others;
  for (const int edge : _Solid.EdgesAt(iVertex))
    if (_View.Plan.Signs[edge] == 0) others.Add(_Solid.Net().GetEdge(edge));
  const bool isUneven = ReachUnevenly(iVertex);
  for (TopTools_MapOfShape::Iterator edge(others); edge.More() && !isUneven; edge.Next())
    if (_Progress.Radii.IsBound(edge.Value())) return false;
  _Progress.Refused.Unite(others);
  return _Progress.Unmitred.Add(_Solid.GetVertex(iVertex));
}

// Where no ball grows or shrinks between edges with several radii, each of them has a strip for itself.
void FailedClusters::Refuse(const StripChain& iChain) {
  if (iChain.Varies && _Solid.Mark(_Progress.Parted, iChain.Of)) return;
  _Solid.AddEdges(iChain.Of, _Progress.Refused);
}

// Only the edges beside the place.
void FailedClusters::RefuseAt(const StripChain& iChain, const Bnd_Box& iPlace) {
  constexpr int samples = 32;
  const double reach = 3 * iChain.Radius;
  std::vector<int> near;
  if (!iPlace.IsWhole() && !iPlace.IsVoid())
    for (const int edge : iChain.Of.Edges) {
      const BRepAdaptor_Curve curve(_Solid.Net().GetEdge(edge));
      const double from = curve.FirstParameter(), step = (curve.LastParameter() - from) / samples;
      for (int k = 0; k <= samples && (near.empty() || near.back() != edge); ++k) {
        Bnd_Box beside;
        beside.Set(curve.Value(from + k * step));
        beside.Enlarge(reach);
        if (!beside.IsOut(iPlace)) near.push_back(edge);
      }
    }
  if (near.empty()) return Refuse(iChain);
  for (const int edge : near) _Progress.Refused.Add(_Solid.Net().GetEdge(edge));
}
