#include <TopExp.hxx>
#include <algorithm>
#include <array>
#include <cmath>

#include "round/ChainStrips.h"
#include "round/EndMaker.h"
#include "round/StopFaces.h"
#include "round/StripCells.h"
#include "round/StripKind.h"

namespace {

constexpr double mostLean = 0.2;  // in radii: how far ahead of the strip's tracks its stop meets the edge

class StopEnd : public OneStripEnd {
 public:
  StopEnd(const RoundingView& iView, const StripKind& iKind, const TipRef& iTip)
      : OneStripEnd(iView.Solid, iTip), _View(iView), _Kind(iKind) {}
  bool EndWays() override { return _Tip.IsHalfway ? EndHalfway() : CutBack(); }
  bool EndSurfaces(StripCluster& ioCluster) override;
  bool Close(StripCluster& ioCluster) override;
  bool IsFlushAtVertex() const;

 private:
  bool CutBack();
  std::vector<StripSpot> FindSpots(const gp_Vec& iVertex) const;  // near it, on the strip's own side
  bool PassesTip(const std::vector<StripSpot>& iSpots) const;
  bool IsInside(const StripSpot& iSpot) const;  // with both contacts
  bool IsPassingOpening(const StripSpot& iSpot) const;
  bool IsBesideChain(const StripSpot& iSpot) const;
  StripSpot FindLastInside(const std::vector<StripSpot>& iSpots) const;
  bool HasToMind(int iPlace, const ChainEnd& iOther, const gp_Vec& iVertex) const;
  void EraseBeyondStop(const StripChain& iChain, int iEnd, std::vector<StripSpot>& ioSpots) const;
  bool IsAutomatic() const { return _View.Task.IsGainWanted || _View.Progress.Phase != RoundingPhase::Rounds; }
  bool HasRoomAt(double iBack) const;
  bool IsAlike(const StripChain& iOther, int iTip) const;
  double FindCrossings(const std::vector<StripSpot>& iSpots, const gp_Vec& iVertex, double iBack);
  std::optional<StripPlace> PlaceAt(double iBack) const;
  std::optional<StripPlace> FindFlushPlace(double iBack) const;
  bool HasRoomBeyond(const StripPlace& iPlace, double iBack) const;
  std::optional<StripPlace> PlaceBeyond(const StripPlace& iPlace, double iBack, double iWay) const;
  bool IsBeyond(const BallStation& iBall, const StopSection& iStop) const;
  bool IsStop(const StopSection& iStop) const;
  double StepFrom(double iBack) const;
  bool EndBehind(double iBack);
  bool EndAt(const StripPlace& iPlace, double iBack);
  bool EndsBeyond(const StopSection& iStop) const;
  bool IsPassedBy(const BallStation& iBall, const StripChain& iOther) const;
  std::optional<StopSection> Lean(const BallStation& iBall) const;
  bool EndHalfway();

  const RoundingView _View;  // for what lies beside it
  const StripKind& _Kind;
  bool _MayShare = false;   // the corner, with others that stop there: the ball has no room
  bool _IsSharing = false;  // with all others before which it stops
};

// Ends a strip before its contacts leave their faces, and before its tracks meet those of others.
bool StopEnd::CutBack() {
  const double radius = _Chain.Radius;
  gp_Vec vertex = _Solid.PointOf(_Tip.Vertex);
  // Between a very short strip and the end of another one no more than a fin would be left.
  constexpr double leastBeyondFin = 0.5;  // in radii
  if (_View.FindOpenEnd(_Tip.Vertex) && _Solid.LengthOf(_Chain.Of) < leastBeyondFin * radius) return false;
  std::vector<StripSpot> spots = FindSpots(vertex);
  if (spots.empty()) {  // the ball didn't get there
    vertex = _Chain.BallAt(_End).Centre;
    spots = FindSpots(vertex);
  }
  if (spots.size() < 2) return false;
  // Where the edge was divided its faces go on beyond that, and the strip with them.
  StripSpot atVertex;
  NearestSpot(spots, vertex, radius, atVertex);
  if (_End == 0) std::ranges::reverse(spots);  // from the middle to the tip
  const double end = LengthFrom(_Chain.Way, atVertex, _End == 1);
  const double back = std::max(LengthFrom(_Chain.Way, FindLastInside(spots), _End == 1), end - StepFrom(end));
  _MayShare = IsAutomatic() && !_Chain.Way.IsFlat && !HasRoomAt(back);
  const double crossings = FindCrossings(spots, vertex, back);
  _Tip.IsBeforeOther = crossings > back;
  if (const std::optional<StripPlace> flush = _Tip.IsBeforeOther ? std::nullopt : FindFlushPlace(end)) {
    _Tip.Stop = StopSection{flush->Station, flush->Station.Along};
    _Tip.IsFlush = true;
    return EndStripAt(_Chain, _End, *flush);
  }
  return EndBehind(std::max(back, crossings));
}

// Before the strip is made.
bool StopEnd::IsFlushAtVertex() const {
  const gp_Vec vertex = _Solid.PointOf(_Tip.Vertex);
  const std::vector<StripSpot> spots = FindSpots(vertex);
  StripSpot atVertex;
  if (spots.size() < 2) return false;
  NearestSpot(spots, vertex, _Chain.Radius, atVertex);
  return FindFlushPlace(LengthFrom(_Chain.Way, atVertex, _End == 1)).has_value();
}

std::vector<StripSpot> StopEnd::FindSpots(const gp_Vec& iVertex) const {
  std::vector<StripSpot> spots = SpotsNear(_Chain.Way, iVertex, 12 * _Chain.Radius);
  const double start = _Chain.Way.StartLength;
  if (start <= 0) return spots;
  // What lies beyond the place where the ball set out may be near, too. It didn't get there where it left that way only.
  std::erase_if(spots, [&](const StripSpot& iSpot) { return (LengthFrom(_Chain.Way, iSpot, false) < start) == (_End == 1); });
  const auto awayFrom = [&](const StripSpot& iSpot) { return (iSpot.Point - iVertex).Magnitude(); };
  const double atStart = spots.empty() ? 0 : awayFrom(_End ? spots.front() : spots.back()) - 1e-6 * _Chain.Radius;
  const auto isNearer = [&](const StripSpot& iSpot) { return awayFrom(iSpot) < atStart; };
  if (std::ranges::none_of(spots, isNearer) && !PassesTip(spots)) spots.clear();
  return spots;
}

// Whether the ball beside the edge's end lies on the way. Where that runs aslant to a short edge, no ball need be nearer to the
// end than the one that set out.
bool StopEnd::PassesTip(const std::vector<StripSpot>& iSpots) const {
  if (_Chain.Way.IsFlat) return false;
  const TopoDS_Edge& edge = _Solid.Net().GetEdge(_Tip.Edge);
  const double ratio = _Solid.FindVertex(TopExp::FirstVertex(edge)) == _Tip.Vertex ? 0 : 1;
  const BallStation ball =
      BallRoller(_Solid.Net(), _Chain.Radius, _Chain.Of.Sign).StartAtEdge(_Solid.Net().BordersOf(_Tip.Edge)[0], ratio);
  StripSpot spot;
  return ball.IsGood() && NearestSpot(iSpots, ball.Centre, _Chain.Radius, spot) < 0.05 * _Chain.Radius;
}

bool StopEnd::IsInside(const StripSpot& iSpot) const {
  return std::ranges::all_of(std::array{0, 1}, [&](int iContact) {
    const BallContact contact = ContactAt(_Chain.Way, iSpot, iContact);
    return _Solid.Net().IsInside(contact.Face, contact.Params, 1e-3 * _Chain.Radius);  // not where the next face begins
  });
}

bool StopEnd::IsPassingOpening(const StripSpot& iSpot) const {
  return std::ranges::any_of(_Chain.Way.Openings, [&](const BallStrip::Opening& iOpening) {
    Bnd_Box place = iOpening.Place;  // of its stations: between them the way may bulge
    place.Enlarge(0.1 * _Chain.Radius);
    return std::ranges::any_of(std::array{0, 1}, [&](int iContact) {
      const BallContact contact = ContactAt(_Chain.Way, iSpot, iContact);
      return (contact.Face == iOpening.Face || contact.Face == iOpening.Beyond) &&
             !place.IsOut(gp_Pnt(_Solid.Net().Evaluate(contact.Face, contact.Params).Point.XYZ()));
    });
  });
}

bool StopEnd::IsBesideChain(const StripSpot& iSpot) const {
  const auto isOfChain = [&](int iContact) {
    return std::ranges::any_of(_Chain.Of.Edges, [&](int iEdge) {
      return std::ranges::any_of(_Solid.Net().BordersOf(iEdge), [&](int iBorder) {
        return _Solid.Net().GetBorder(iBorder).Face == ContactAt(_Chain.Way, iSpot, iContact).Face;
      });
    });
  };
  return isOfChain(0) && isOfChain(1) && IsInside(iSpot);
}

// Of spots from the middle to the tip. A strip that is longer than its chain may lie on other faces beyond the chain's other end:
// these don't count. In the end, when no other strip will come, it may go on over the fillets beside its edge where it has room.
StripSpot StopEnd::FindLastInside(const std::vector<StripSpot>& iSpots) const {
  const auto mayGoOnAt = [&](const StripSpot& iSpot) {
    return _View.ReachesFar() && _Solid.IsBallFree(iSpot.Point, 0.99 * _Chain.Radius);
  };
  const auto beside = std::ranges::find_if(iSpots, [&](const StripSpot& iSpot) { return IsBesideChain(iSpot); });
  std::size_t last = 0;
  for (std::size_t k = beside == iSpots.end() ? 0 : std::size_t(beside - iSpots.begin()); k < iSpots.size(); ++k) {
    if (!IsInside(iSpots[k])) {
      if (last > 0 && !IsPassingOpening(iSpots[k])) break;
    } else if (beside == iSpots.end() || IsBesideChain(iSpots[k]) || mayGoOnAt(iSpots[k])) {
      last = k;
    }
  }
  StripSpot end = iSpots[last];
  if (last + 1 < iSpots.size() && iSpots[last + 1].Patch == end.Patch && iSpots[last + 1].Interval == end.Interval) {
    double outside = iSpots[last + 1].Share;
    for (int turn = 0; turn < 20; ++turn) {
      StripSpot middle = end;
      middle.Share = (end.Share + outside) / 2;
      (IsInside(middle) ? end.Share : outside) = middle.Share;
    }
  }
  return end;
}

bool StopEnd::HasRoomAt(double iBack) const {
  const std::optional<StripPlace> place = PlaceAt(iBack);
  return place && _Solid.IsBallFree(place->Station.Centre, 0.99 * _Chain.Radius);
}

// Whether the other one stops as this one does.
bool StopEnd::IsAlike(const StripChain& iOther, int iTip) const {
  return iOther.Tips[iTip].How == StripFinish::Stop && !iOther.IsWaiting && iOther.Of.Sign == _Chain.Of.Sign;
}

// Whether a strip that ends at the same vertex, or stops near it, comes first. Over an edge too short for the ball even the
// strip's own other end does. Of two stops the longer strip's goes first, unless they share the corner.
bool StopEnd::HasToMind(int iPlace, const ChainEnd& iOther, const gp_Vec& iVertex) const {
  const StripChain& chain = _View.Plan.Chains[iOther.Chain];
  const bool isOwn = &chain == &_Chain, isStop = chain.Tips[iOther.Tip].How == StripFinish::Stop;
  const bool isShared = _MayShare && IsAlike(chain, iOther.Tip);
  if (isOwn ? iOther.Tip == _End : isStop && !isShared && _Solid.LengthOf(chain.Of) < 0.99 * _Solid.LengthOf(_Chain.Of))
    return false;
  return iPlace == _Tip.Vertex || (isStop && (_Solid.PointOf(iPlace) - iVertex).Magnitude() <= 2 * _Chain.Radius);
}

// A strip that isn't cut back yet goes on past its end, where nothing will be left of it.
void StopEnd::EraseBeyondStop(const StripChain& iChain, int iEnd, std::vector<StripSpot>& ioSpots) const {
  if (iChain.Tips[iEnd].How != StripFinish::Stop || ioSpots.empty()) return;
  StripSpot atVertex;
  NearestSpot(ioSpots, _Solid.PointOf(iChain.Tips[iEnd].Vertex), _Chain.Radius, atVertex);
  const double end = LengthFrom(iChain.Way, atVertex, iEnd == 1) - _Chain.Radius;
  std::erase_if(ioSpots, [&](const StripSpot& iSpot) { return LengthFrom(iChain.Way, iSpot, iEnd == 1) < end; });
}

// How far from the tip the strip's tracks cross those of others for the first time; 0 where they don't.
double StopEnd::FindCrossings(const std::vector<StripSpot>& iSpots, const gp_Vec& iVertex, double iBack) {
  const double radius = _Chain.Radius;
  double back = 0;
  _IsSharing = _MayShare;
  for (const auto& [place, endings] : _View.Plan.Endings)
    for (const ChainEnd& other : endings) {
      if (!HasToMind(place, other, iVertex)) continue;
      const BallStrip& way = _View.Plan.Chains[other.Chain].Way;
      std::vector<StripSpot> theirs = SpotsNear(way, _Solid.PointOf(place), 12 * radius), ours = iSpots;
      EraseBeyondStop(_View.Plan.Chains[other.Chain], other.Tip, theirs);
      if (&way == &_Chain.Way) {  // its ends alone: both halves meet in the middle anyway
        const auto isFarFrom = [&](int iEnd) {
          return [&, iEnd](const StripSpot& iSpot) {
            return LengthFrom(way, iSpot, iEnd == 1) > LengthFrom(way, iSpot, iEnd != 1) - radius;
          };
        };
        std::erase_if(theirs, isFarFrom(other.Tip));
        std::erase_if(ours, isFarFrom(_End));
      }
      double crossing = 0;
      const std::vector<StripSpot> tracks[] = {OnTrack(_Solid.Net(), way, theirs, 0), OnTrack(_Solid.Net(), way, theirs, 1)};
      for (int i = 0; i < 2; ++i) {
        const std::vector<StripSpot> track = OnTrack(_Solid.Net(), _Chain.Way, ours, i);
        for (const std::vector<StripSpot>& theirTrack : tracks) {
          StripSpot own, their;
          if (NearestSpots(track, theirTrack, own, their, &iVertex, 0.02 * radius) <= 0.02 * radius)
            crossing = std::max(crossing, LengthFrom(_Chain.Way, own, _End == 1));
        }
      }
      if (crossing > iBack && !IsAlike(_View.Plan.Chains[other.Chain], other.Tip)) _IsSharing = false;
      back = std::max(back, crossing);
    }
  return back;
}

std::optional<StripPlace> StopEnd::PlaceAt(double iBack) const {
  StripSpot spot;
  if (!SpotAt(_Chain.Way, iBack, _End == 1, spot)) return {};
  const BallPatch& patch = _Chain.Way.Patches[spot.Patch];
  const BallStation station = _Kind.Between(_Chain, patch.Stations[spot.Interval], patch.Stations[spot.Interval + 1], spot.Share);
  if (!station.IsGood()) return {};
  return StripPlace{spot.Patch, spot.Interval, station};
}

// At the vertex itself, where a flat face lies square to the strip, but not in its way: the stop prolongs that face. Ending just
// before it would leave a sliver between both.
std::optional<StripPlace> StopEnd::FindFlushPlace(double iBack) const {
  constexpr double square = 1e-6, beside = 0.01;
  if (!IsAutomatic() || _Chain.Way.IsFlat || _View.Progress.Apart.Contains(_Solid.GetVertex(_Tip.Vertex))) return {};
  const std::optional<StripPlace> place = PlaceAt(iBack);
  if (!place || !IsStop({place->Station, place->Station.Along})) return {};
  const gp_Vec vertex = _Solid.PointOf(_Tip.Vertex), toCentre = place->Station.Centre - vertex;
  gp_Vec inStop = vertex;  // right at the corner, between both walls: these may be round
  for (const int border : _Solid.Net().BordersOf(_Tip.Edge)) {
    const int wall = _Solid.Net().GetBorder(border).Face;
    const gp_Vec along = _Solid.Net().Evaluate(wall, _Solid.PlaceOfVertex(_Tip.Vertex, wall)).Normal ^ place->Station.Along;
    inStop += along * (along * toCentre > 0 ? beside : -beside) * _Chain.Radius;
  }
  bool isAny = false;
  for (const int edge : _Solid.EdgesAt(_Tip.Vertex))
    for (const int border : _Solid.Net().BordersOf(edge)) {
      const int face = _Solid.Net().GetBorder(border).Face;
      if (_Solid.Net().GetFace(face).Surface->GetType() != GeomAbs_Plane) continue;
      const SurfacePoint at = _Solid.Net().Evaluate(face, _Solid.PlaceOfVertex(_Tip.Vertex, face));
      if ((at.Normal ^ place->Station.Along).Magnitude() > square) continue;
      if (_Solid.Net().IsInside(face, _Solid.Net().FindFoot(face, inStop), 0)) return {};
      isAny = true;
    }
  return isAny ? place : std::nullopt;
}

// Whether a flat face can close it there. A strip that covers the fillets beside its edge leaves no room for those of other edges
// there: these come first.
bool StopEnd::IsStop(const StopSection& iStop) const {
  constexpr std::size_t own = 2;  // faces: the edge's, and one beside that
  const std::optional<StopLines> lines = TraceStop(_Solid, _Chain, iStop);
  return lines && (_View.ReachesFar() || std::max(lines->Sides[0].size(), lines->Sides[1].size()) <= own);
}

// The ball's radius, as far as the contacts run there: in a hole hardly larger than the ball much faster than its centre.
double StopEnd::StepFrom(double iBack) const {
  const std::optional<StripPlace> place = PlaceAt(iBack);
  if (!place || _Chain.Way.IsFlat) return _Chain.Radius;
  return _Chain.Radius / std::max({1.0, place->Station.Speed[0].Magnitude(), place->Station.Speed[1].Magnitude()});
}

// The section there, or further in until it lies between the edge's own faces. An edge that fades out is left where it still is
// just sharp enough for a stop that can be sewn, if it is anywhere.
bool StopEnd::EndBehind(double iBack) {
  constexpr int mostTries = 48, fineTries = 24, halvings = 6;
  constexpr double noDepth = 0.002, safeDepth = 0.008, safeGap = 0.1;  // in radii; sewing moves things by 0.002
  constexpr double limitGap = 0.045;  // nearer, what is left between stops is too narrow for a file
  const bool isSafe = _View.Progress.Safe.Contains(_Solid.GetVertex(_Tip.Vertex));
  // Where it comes out of a narrow hollow just there the step is that of what follows.
  const double atLimit = StepFrom(iBack), step = std::max(atLimit, StepFrom(iBack + 0.3 * safeGap * atLimit));
  const double firstGap = 0.3 * safeGap * step;
  const double leastDepth = isSafe ? safeDepth : safeDepth / 2, least = iBack + safeGap * step;
  const auto depthOf = [](const StripPlace& iPlace) {
    return 1 / std::cos(iPlace.Station.Normal[0].Angle(iPlace.Station.Normal[1]) / 2) - 1;
  };
  const auto isDeep = [&](const StripPlace& iPlace) { return depthOf(iPlace) > leastDepth; };
  const auto findStop = [&](double iAt) {
    std::optional<StripPlace> found = PlaceAt(iAt);
    if (found && !(isDeep(*found) && IsStop({found->Station, found->Station.Along}))) found.reset();
    return found;
  };
  std::optional<StripPlace> place;
  double back = iBack;
  for (int tries = 0; tries < mostTries; ++tries) {
    const double before = back;
    const double share = tries < fineTries ? 0.1 : 0.4;  // contacts may lie far away
    back += tries == 0 && !isSafe ? firstGap : share * std::max(step, StepFrom(back));
    const std::optional<StripPlace> next = PlaceAt(back);
    if (!next || !IsStop({next->Station, next->Station.Along})) continue;
    const bool isFading = place.has_value();
    if (!place || isDeep(*next)) place = next;
    if (!isDeep(*place)) continue;
    if (tries == 0 || (isSafe && !isFading)) break;
    // Not up to the very limit, unless that is one of depth.
    const double first = back, gap = isFading ? 0 : limitGap * step;
    double limit = before;
    for (int turn = 0; turn < halvings; ++turn) {
      const double middle = (limit + back) / 2;
      (findStop(middle) ? back : limit) = middle;
    }
    back = std::min(first, back + gap);
    if (const std::optional<StripPlace> nearer = findStop(back))
      place = nearer;
    else
      back = first;
    break;
  }
  _Tip.IsRisky = place && (depthOf(*place) < safeDepth || back < least);
  return place && depthOf(*place) >= noDepth && EndAt(*place, back);
}

// Whether the ball gets past the place on other faces: then another strip may go on from an upright stop. In a hollow hardly
// wider than the ball it turns away from the edge instead.
bool StopEnd::HasRoomBeyond(const StripPlace& iPlace, double iBack) const {
  constexpr double worthIt = 0.1;  // in radii
  constexpr double straightOn = 0.7;
  const double back = iBack - worthIt * StepFrom(iBack);
  StripSpot spot;
  if (!SpotAt(_Chain.Way, back, _End == 1, spot) || !IsInside(spot) || !_Solid.IsBallFree(spot.Point, 0.99 * _Chain.Radius))
    return false;
  const std::optional<StripPlace> beyond = PlaceAt(back);
  return beyond && beyond->Station.Along * iPlace.Station.Along > straightOn;
}

// So far ahead on the same patch: where the strip goes over to other faces there, or ends, on the surfaces of these.
std::optional<StripPlace> StopEnd::PlaceBeyond(const StripPlace& iPlace, double iBack, double iWay) const {
  if (const std::optional<StripPlace> beyond = PlaceAt(iBack - iWay); beyond && beyond->Patch == iPlace.Patch) return beyond;
  if (_View.Task.HasVarying || _Chain.Varies || HasRoomBeyond(iPlace, iBack)) return {};
  const std::size_t count = _Chain.Way.Patches[iPlace.Patch].Stations.size();
  StripPlace beyond{iPlace.Patch, _End ? count - 2 : 0, iPlace.Station};
  const gp_Vec way = iPlace.Station.Along * (_End ? iWay : -iWay);
  const BallRoller roller(_Solid.Net(), _Chain.Radius, _Chain.Of.Sign);
  if (!roller.Touch(beyond.Station, iPlace.Station.Centre + way, iPlace.Station.Along)) return {};
  return beyond;
}

// Whether all of the ball's section lies ahead of the stop.
bool StopEnd::IsBeyond(const BallStation& iBall, const StopSection& iStop) const {
  const gp_Vec from = iBall.Point[0] - iBall.Centre, to = iBall.Point[1] - iBall.Centre, axis = from ^ to;
  const gp_Vec ahead = iStop.Normal * (_End ? 1 : -1);
  const auto isAhead = [&](const gp_Vec& iToPoint) { return (iBall.Centre + iToPoint - iStop.Ball.Point[0]) * ahead > 0; };
  if (!isAhead(from) || !isAhead(to)) return false;
  // Between both ends the farthest back lies where the section runs along the stop.
  const gp_Vec back = axis ^ (axis ^ ahead);
  const bool isBetween = (from ^ back) * axis > 0 && (back ^ to) * axis > 0;
  return !isBetween || isAhead(back * (iBall.Radius / back.Magnitude()));
}

// In a plane that leans ahead, if the strip goes on far enough: then the edge stays sharp from beyond the place on where the ball
// has no more room, not from before it.
bool StopEnd::EndAt(const StripPlace& iPlace, double iBack) {
  _Tip.Stop = StopSection{iPlace.Station, iPlace.Station.Along};
  const bool mayLean = !_View.Progress.Upright.Contains(_Solid.GetVertex(_Tip.Vertex));
  if (const std::optional<StopSection> leaning = mayLean ? Lean(iPlace.Station) : std::nullopt)
    for (const double way : {mostLean, 2 * mostLean}) {  // round a hole the strip gets ahead slower than the ball's centre
      const std::optional<StripPlace> beyond = PlaceBeyond(iPlace, iBack, way * StepFrom(iBack));
      if (!beyond || !IsBeyond(beyond->Station, *leaning)) continue;
      _Tip.Stop = leaning;
      return EndStripAt(_Chain, _End, *beyond);
    }
  return EndStripAt(_Chain, _End, iPlace);
}

// Where the rim has gone on beside other faces.
bool StopEnd::EndsBeyond(const StopSection& iStop) const {
  const std::optional<StopPlace> corner = FindStopPlace(_Solid, _Chain, iStop);
  const bool isOwn = corner && std::ranges::find(_Chain.Of.Edges, corner->Edge) != _Chain.Of.Edges.end();
  return corner && !isOwn && std::ranges::any_of(corner->Borders, [&](int iBorder) {
           return _Solid.BorderOn(_Tip.Edge, _Solid.Net().GetBorder(iBorder).Face) < 0;
         });
}

// Whether the ball of another, longer strip comes by there: what lies ahead is its place.
bool StopEnd::IsPassedBy(const BallStation& iBall, const StripChain& iOther) const {
  StripSpot spot;
  return iOther.Of.Sign == _Chain.Of.Sign && _Solid.LengthOf(iOther.Of) > 1.01 * _Solid.LengthOf(_Chain.Of) &&
         NearestSpot(SpotsNear(iOther.Way, iBall.Centre, iBall.Radius), iBall.Centre, iBall.Radius, spot) < 0.1 * iBall.Radius;
}

// About the line between both contacts, so that they stay where they are.
std::optional<StopSection> StopEnd::Lean(const BallStation& iBall) const {
  constexpr double leastHeight = 0.02;  // in radii: beside a flatter edge no more than a sliver would be left
  constexpr double flattest = 4;        // how far ahead it gets for its height: a flatter face would hardly part from the strip
  constexpr double leastRest = 0.012;   // in radii: of the edge, where it ends just ahead
  if (!IsAutomatic() || _Chain.Way.IsFlat || iBall.Growth != 0) return {};
  const std::optional<StopPlace> corner = FindStopPlace(_Solid, _Chain, {iBall, iBall.Along});
  if (!corner) return {};
  const gp_Vec across = iBall.Point[1] - iBall.Point[0], inwards = gp_Vec(corner->Point.XYZ()) - iBall.Point[0];
  const double height = (across ^ inwards).Magnitude() / across.Magnitude();
  if (height < leastHeight * _Chain.Radius) return {};
  // In the end, on stretches, and at a corner that all share a stop leaves nothing for others.
  const bool isSharing = _Tip.IsBeforeOther && _IsSharing;
  const bool isLast = _View.Progress.Phase != RoundingPhase::Rounds || isSharing;
  const double most = isLast ? 1.9 * mostLean : mostLean;
  // By half a right angle at most: over flat edges, where that hardly gets ahead, by more.
  const double ahead = std::min(most * _Chain.Radius, std::max(height, std::min(mostLean * _Chain.Radius, flattest * height)));
  const bool isPassed =
      std::ranges::any_of(_View.Plan.Chains, [&](const StripChain& iOther) { return IsPassedBy(iBall, iOther); });
  const auto stopAt = [&](double iReach) {
    std::optional<StopSection> stop({iBall, (across ^ (inwards + iBall.Along * (_End ? iReach : -iReach))).Normalized()});
    if (stop->Normal * iBall.Along < 0) stop->Normal.Reverse();
    if (!IsStop(*stop) || (isPassed && EndsBeyond(*stop))) stop.reset();
    return stop;
  };
  const bool mayLeaveRest = !_Tip.IsBeforeOther || isSharing;
  std::vector<double> reaches;
  if (mayLeaveRest) reaches = {ahead, 0.75 * ahead, ahead / 2, ahead / 4};
  // Just before the edge's end no other strip has room on the rest.
  const double toEnd = (_Solid.PointOf(_Tip.Vertex) - gp_Vec(corner->Point.XYZ())).Magnitude() - leastRest * _Chain.Radius;
  if (toEnd > 0 && toEnd < ahead / 4) reaches.push_back(toEnd);
  for (const double reach : reaches)
    if (const std::optional<StopSection> stop = stopAt(reach)) return stop;
  // In a hollow about as round as the ball the border of a stop that leans a little would cross the strip's end.
  const auto isInHollow = [&](int iContact) {
    const gp_Vec toEdge = gp_Vec(corner->Point.XYZ()) - iBall.Point[iContact];
    return 4 * (toEdge * (iBall.Centre - iBall.Point[iContact])) > toEdge.SquareMagnitude();  // less than twice as wide
  };
  if (!mayLeaveRest || toEnd <= 0 || isInHollow(0) || isInHollow(1)) return {};
  // Towards what is just ahead, but not up to it.
  constexpr int halvings = 4;
  double reach = 0, limit = std::min(ahead / 4, toEnd);
  for (int turn = 0; turn < halvings; ++turn) {
    const double middle = (reach + limit) / 2;
    (stopAt(middle) ? reach : limit) = middle;
  }
  return reach > 0 ? stopAt(0.8 * reach) : std::nullopt;
}

bool StopEnd::EndSurfaces(StripCluster&) {
  if (!_Tip.Stop->IsLeaning()) return true;
  _Tip.End.Places = CutAtStop(_Chain, _End, *_Tip.Stop);
  return !_Tip.End.Places.empty();
}

// Ends a strip beside the middle of its longest edge.
bool StopEnd::EndHalfway() {
  const int edge = *std::ranges::max_element(_Chain.Of.Edges, {}, [&](int iEdge) { return _Solid.LengthOf(iEdge); });
  for (const double ratio : {0.5, 0.4, 0.6, 0.3, 0.7}) {
    const std::optional<StripSpot> spot = SpotBeside(_Solid, _Chain, edge, ratio);
    if (!spot) continue;
    const std::vector<BallStation>& stations = _Chain.Way.Patches[spot->Patch].Stations;
    const BallStation station = _Kind.Between(_Chain, stations[spot->Interval], stations[spot->Interval + 1], spot->Share);
    if (!station.IsGood() || !IsStop({station, station.Along})) continue;
    _Tip.Stop = StopSection{station, station.Along};
    return EndStripAt(_Chain, _End, {spot->Patch, spot->Interval, station});
  }
  return false;
}

// The flat face between the strip's end and the edge that goes on sharp.
bool StopEnd::Close(StripCluster& ioCluster) {
  const std::optional<StopLines> lines = TraceStop(_Solid, _Chain, *_Tip.Stop);
  const TopoDS_Face face =
      lines ? MakeStopFace(_Chain, _End, *lines, _Tip.Stop->Ball.Point[0], _Tip.Stop->Normal) : TopoDS_Face();
  if (face.IsNull()) return false;
  ioCluster.Faces.push_back(face);
  if (!_Tip.IsFlush) ioCluster.Stops.push_back(face);
  ioCluster.New.push_back({face, SupportsAt(_Solid, _Chain, _End)});
  return true;
}

}  // namespace

EndMakerPtr EndAtStop(const RoundingView& iView, const StripKind& iKind, const TipRef& iTip) {
  return std::make_unique<StopEnd>(iView, iKind, iTip);
}

bool StopsFlush(const RoundingView& iView, const StripKind& iKind, const TipRef& iTip) {
  return StopEnd(iView, iKind, iTip).IsFlushAtVertex();
}
