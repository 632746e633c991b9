/*
 * Projects a wire onto a support body and makes new edges, vertices and domains of the result,
 * linked to the cells they lie on. For an edge of the wire, a tracer collects the projected
 * points, called feet, into traces ordered by the edge's parameter. The projector cuts a trace
 * where its carrier changes or a pole lies between two steps, makes an edge of each piece that is
 * long enough, and lets edges that meet share a vertex. One way through the code gathers the
 * traces of the whole wire and groups them into domains; the other follows a single run from a
 * given foot, from edge to edge.
 */
#include "project/WireProjector.h"

#include <algorithm>
#include <cmath>
#include <numeric>

#include "curves/ZorCurveToCanonic.h"
#include "curves/ZorSpaceImage.h"
#include "project/Placement.h"
#include "topology/ZorBodyTable.h"
#include "topology/ZorDirectedEdge.h"
#include "topology/ZorTopBuilder.h"
#include "topology/ZorTopTools.h"

namespace {

constexpr int FewestStations = 24;
constexpr int SpansBetweenStations = 4;  // of a spline: far less than a turn of it, which could lead to the same face again
// Bounds the changes of cell between two stations; a trace that needs more ends there.
constexpr int MostCellsBetweenStations = 100;
constexpr int MostHalvings = 60;      // of a stretch of parameters: nothing is left between its ends then
// About 2.9 degrees. A larger angle between two faces makes the edge between them a sharp one.
constexpr double SmoothAngle = 0.05;  // radians between normals

using Settings = ZorProjectionSettings;
using Projected = ZorProjectedDomain;

// Follows the feet of an edge's points over the support, from cell to cell. Each connected run of feet is a trace. It begins
// anywhere on its way: feet are looked for at some stations, and over each planar face wherever the edge passes over it, so that
// no rib is too narrow to be seen. What else there is goes on from these smoothly.
class EdgeTracer {
 public:
  // Place.Carrier is the cell that is being followed, Place.Cell the one that the foot lies on.
  // They differ when the foot of a face lies on its border, and several methods below recognise a
  // border foot by that.
  struct Step {
    double Param;
    ZorBodyPlace Place;
  };
  using Trace = std::vector<Step>;

  // The settings and the table of the support are kept by reference and must outlive the tracer.
  EdgeTracer(const ZorEdge* iEdge, const Settings& iSettings)
      : _Settings(iSettings), _Table(iSettings.Support->GetTable()), _Feet(ZorFeetOfEdge(iEdge)) {
    const double low = iEdge->GetLimits().GetLow().GetValue(), high = iEdge->GetLimits().GetHigh().GetValue();
    int count = FewestStations;
    if (const auto* const spline = dynamic_cast<const ZorNurbsCurve*>(iEdge->GetEdgeCurve()->GetReferenceCurve())) {
      const auto isInside = [&](double knot) { return low < knot && knot < high; };
      const ZorKnotVector knots = spline->GetKnots();
      // A spline with 200 inner knots gets 200 / 4 = 50 stretches; up to 99 of them leave it at
      // the 24 that other curves get.
      count = std::max(count, static_cast<int>(std::ranges::count_if(knots.GetKnots(), isInside)) / SpansBetweenStations);
    }
    for (int i = 0; i < count; i++) _Stations.push_back(low + (high - low) * i / count);
    // The upper limit itself is stored instead of a computed value, so that later tests for the
    // end of the edge can compare without a tolerance.
    _Stations.push_back(high);
  }

  // Seeds come from two searches, and Begin drops those that an earlier trace already passes. The
  // traces are moved out, which leaves the member empty for another call.
  std::vector<Trace> Run() {
    for (const double station : _Stations)
      for (const ZorBodyPlace& foot :
           ZorFindFeetOnBody(_Settings.Support, _Feet->EvalPoint(station), _Settings.Direction, _Settings.MaxDistance))
        if (!foot.IsOnSmoothEdge) Begin({station, foot});  // traces pass over those
    for (ZorFace* face : _Table.Faces())
      for (const double param : FindCrossings(face))
        for (const ZorBodyPlace& foot : ZorFindFeetOnCell(face, _Feet->EvalPoint(param), _Settings.Direction))
          if (foot.Distance <= _Settings.MaxDistance) Begin({param, foot});
    return std::move(_Traces);
  }

  // The one trace through the seed, over sharp edges too, and through those of the points that the edge passes.
  Trace RunFrom(const Step& iSeed, std::span<const ZorMathPoint> iPassages) {
    // The tracer first goes orthogonally. If that trace misses passages or ends early, turns are
    // set up in which the direction swings from one face's normal to another's, and the same seed
    // is followed again. GetDirection reads the turns, so the first trace must be grown before
    // they exist.
    _LeavesBorders = !_Settings.Direction;
    const Trace orthogonal = Grow(iSeed);
    if (_Settings.Direction) return orthogonal;
    const std::vector<Step> passages = FindPassages(iPassages);
    if (passages.size() > 1)
      TurnBetween(passages);
    else
      TurnWhereItEnds(orthogonal);
    if (_Turns.empty()) return orthogonal;
    const Trace turning = Grow(iSeed);
    // More passages win; with equally many, the longer range of parameters does. A full tie keeps
    // the orthogonal trace.
    const auto isBetter = [&](const Trace& trace, const Trace& other) {
      const auto countPassages = [&](const Trace& one) {
        return std::ranges::count_if(passages, [&](const Step& passage) { return IsOn(one, passage); });
      };
      const auto passed = countPassages(trace), otherPassed = countPassages(other);
      if (passed != otherPassed) return passed > otherPassed;
      return trace.back().Param - trace.front().Param > other.back().Param - other.front().Param;
    };
    if (isBetter(turning, orthogonal)) return turning;
    // The projector later asks this tracer for feet between the steps. They must be projected in
    // the way the chosen trace was, so turns that were not used may not stay.
    _Turns.clear();
    return orthogonal;
  }

  // The place lies on both faces, and they have one normal there.
  bool IsSmoothBetween(const Step& iFrom, const Step& iTo) const {
    const ZorMathVector from = GetNormal(iFrom, iFrom.Param), to = GetNormal(iTo, iTo.Param);
    return from.GetAngleTo(to) <= SmoothAngle;
  }

  // In which the point at the parameter is projected; none: orthogonally.
  std::optional<ZorMathVector> GetDirection(double iParam) const {
    if (_Settings.Direction) return *_Settings.Direction;
    for (const Turn& turn : _Turns)
      if (turn.From < iParam && iParam < turn.To) {
        const double ratio = (iParam - turn.From) / (turn.To - turn.From);
        // Gives 0 at ratio 0, 0.5 at 0.5 and 1 at 1; at 0.25 it is only about 0.10. First and
        // second derivatives vanish at both ends, so the new curve shows no kink there.
        const double share = ratio * ratio * ratio * (10 + ratio * (6 * ratio - 15));  // leaves and arrives smoothly
        return GetNormal(turn.Before, iParam) * (1 - share) + GetNormal(turn.After, iParam) * share;
      }
    return {};
  }
  // The search starts from the given surface parameters, which keeps it near the foot before. A
  // null direction stands for an orthogonal foot.
  ZorSurfaceMinimum FindFoot(const ZorFace* iFace, double iParam, const ZorSurParam& iStart) const {
    const std::optional<ZorMathVector> direction = GetDirection(iParam);
    return ZorFaceSearch::Of(iFace)->FindFootFrom(_Feet->EvalPoint(iParam), iStart, direction ? &*direction : nullptr);
  }

 private:
  // From the feet of one trace to those of another one, within the bounds: as long as both have feet. Where there is a gap
  // between them it begins early and ends late, else the direction would still run along the face behind the edge.
  struct Turn {
    Turn(const Trace& iBefore, const Trace& iAfter, double iLow = -ZorMathInfinite, double iHigh = ZorMathInfinite)
        : Before(iBefore), After(iAfter) {
      // If one trace ends at 4 and the next starts at 6, the gap is 2 and the turn runs from 2 to
      // 8, as far as traces and bounds allow. If they overlap from 4 to 6, the gap is 0 and the
      // turn runs from 4 to 6.
      const double end = iBefore.back().Param, start = iAfter.front().Param, gap = std::max(0.0, start - end);
      From = std::max({iLow, iBefore.front().Param, std::min(end, start) - gap});
      To = std::min({iHigh, iAfter.back().Param, std::max(end, start) + gap});
    }
    // Copies, because the traces that turns are made from are local to the methods that build
    // them.
    Trace Before, After;
    double From, To;
  };

  // Where the edge meets the support at a point, in order. A closed one ends where it begins.
  std::vector<Step> FindPassages(std::span<const ZorMathPoint> iPoints) const {
    std::vector<Step> passages;
    for (const ZorMathPoint& point : iPoints) {
      const ZorCurveMinimum onEdge = _Feet->FindNearest(point);
      const ZorBodyPlace place = ZorFindNearestOnBody(_Settings.Support, point, 2 * _Settings.Resolution);
      // The point must lie on the edge within the resolution and have a face within twice of it;
      // other points are ignored.
      if (onEdge.Distance <= _Settings.Resolution && dynamic_cast<ZorFace*>(place.Carrier))
        passages.push_back({onEdge.Param, place});
    }
    std::ranges::stable_sort(passages, {}, &Step::Param);
    // The passage at the start is repeated at the upper limit: on a closed edge from 0 to 1,
    // passages at 0 and 0.4 become 0, 0.4 and 1. Otherwise the last stretch would have no second
    // passage to turn towards.
    if (!passages.empty() && WayTo(_Stations.front(), _Stations.back()) <= _Settings.Resolution &&
        WayTo(passages.front().Param, _Stations.front()) <= _Settings.Resolution)
      passages.push_back({_Stations.back(), passages.front().Place});
    return passages;
  }
  void TurnBetween(const std::vector<Step>& iPassages) {
    Trace last = Grow(iPassages.front());
    for (std::size_t i = 1; i < iPassages.size(); i++) {
      // No turn is needed where the trace through the earlier passage also meets this one.
      if (IsOn(last, iPassages[i])) continue;
      const Trace next = Grow(iPassages[i]);
      // The two passages bound the turn, so that the feet at both of them stay orthogonal and the
      // edge still meets the support there.
      _Turns.emplace_back(last, next, iPassages[i - 1].Param, iPassages[i].Param);
      last = next;
    }
  }
  void TurnWhereItEnds(const Trace& iTrace) {
    if (IsAtEnd(iTrace, false) && IsAtEnd(iTrace, true)) return;
    // There are no turns yet, so these are the orthogonal traces of the whole edge, among which
    // the continuation is looked for.
    const std::vector<Trace> traces = Run();
    for (const bool isRising : {true, false}) {
      const Trace* last = &iTrace;
      // Goes from trace to trace until the end of the edge is reached or nothing lies behind the
      // border. The count of traces bounds the hops.
      for (std::size_t i = 0; i < traces.size() && !IsAtEnd(*last, isRising); i++) {
        const Trace* const next = FindBehindEdge(*last, isRising, traces);
        if (!next) break;
        // A turn expects its traces in rising order, so on the way down the new one comes first.
        _Turns.push_back(isRising ? Turn(*last, *next) : Turn(*next, *last));
        last = next;
      }
    }
  }

  // An exact comparison will do, because a trace that gets to a station stores that station's own
  // value.
  bool IsAtEnd(const Trace& iTrace, bool iIsHigh) const {
    return iIsHigh ? iTrace.back().Param >= _Stations.back() : iTrace.front().Param <= _Stations.front();
  }

  // The trace that goes on farthest on the other side of the edge at which this one ends.
  const Trace* FindBehindEdge(const Trace& iTrace, bool iIsRising, const std::vector<Trace>& iTraces) const {
    const Step& end = iIsRising ? iTrace.back() : iTrace.front();
    // The trace ends inside its carrier, not on a border, so there is no edge to look behind.
    if (end.Place.Cell == end.Place.Carrier) return nullptr;
    const ZorListPtr<ZorFace> around = ZorTopTools::GetBorderedFaces(end.Place.Cell, _Settings.Support);
    const Trace* found = nullptr;
    // Starting from the end of the trace itself rules out candidates that lead no farther than it
    // does.
    double reach = end.Param;
    for (const Trace& trace : iTraces) {
      const bool isBeside = std::any_of(trace.begin(), trace.end(), [&](const Step& step) {
        return step.Place.Carrier != end.Place.Carrier && around.Locate(static_cast<ZorFace*>(step.Place.Carrier)) != 0;
      });
      const double farthest = iIsRising ? trace.back().Param : trace.front().Param;
      if (!isBeside || (iIsRising ? farthest <= reach : farthest >= reach)) continue;
      found = &trace;
      reach = farthest;
    }
    return found;
  }

  // At the foot next to the trace.
  ZorMathVector GetNormal(const Trace& iTrace, double iParam) const {
    auto step =
        std::lower_bound(iTrace.begin(), iTrace.end(), iParam, [](const Step& one, double param) { return one.Param < param; });
    // Beyond the last step the last one serves; before the first, the search gives the first.
    return GetNormal(step == iTrace.end() ? iTrace.back() : *step, iParam);
  }
  // In the sense that the face has in its shell.
  ZorMathVector GetNormal(const Step& iStep, double iParam) const {
    // The cast is unchecked: the carrier must be a face.
    const auto* const face = static_cast<const ZorFace*>(iStep.Place.Carrier);
    // An orthogonal foot on purpose. FindFoot would ask GetDirection, which within a turn calls
    // this method again.
    const ZorSurfaceMinimum foot = ZorFaceSearch::Of(face)->FindFootFrom(_Feet->EvalPoint(iParam), iStep.Place.SurfaceParam);
    short orientation = 1;
    ZorTopTools::GetShell(_Settings.Support, face, &orientation);
    ZorMathDirection normal;
    face->GetNormal(foot.Param, normal);
    // Without the sense in the shell, the normals of two neighbouring faces could point to
    // opposite sides, and blending them would cancel out halfway.
    return normal * static_cast<double>(orientation == -1 ? -1 : 1);
  }

  void Begin(const Step& iSeed) {
    // Many seeds lie on the same run of feet; without this test the run would be projected once
    // for each of them.
    if (std::any_of(_Traces.begin(), _Traces.end(), [&](const Trace& trace) { return IsOn(trace, iSeed); })) return;
    _Traces.push_back(Grow(iSeed));
  }
  // Grows down from the seed first, then up. Both searches leave out a station equal to the seed's
  // parameter: with stations 0, 1, 2, 3 and a seed at 1, the trace goes to 0, then to 2 and 3. A
  // side where Follow fails keeps the steps made so far.
  Trace Grow(const Step& iSeed) const {
    Trace trace{iSeed};
    const auto next = std::upper_bound(_Stations.begin(), _Stations.end(), iSeed.Param);
    for (auto station = std::make_reverse_iterator(std::lower_bound(_Stations.begin(), _Stations.end(), iSeed.Param));
         station != _Stations.rend() && Follow(trace, *station);)
      ++station;
    // Going down appended falling parameters. Reversed, the trace rises and has the seed at its
    // back, from where it can go on upwards.
    std::reverse(trace.begin(), trace.end());
    for (auto station = next; station != _Stations.end() && Follow(trace, *station);) ++station;
    return trace;
  }
  bool IsOn(const Trace& iTrace, const Step& iSeed) const {
    // Also makes sure that the search below finds a step to look at.
    if (iSeed.Param < iTrace.front().Param || iSeed.Param > iTrace.back().Param) return false;
    const auto next = std::lower_bound(iTrace.begin(), iTrace.end(), iSeed.Param,
                                       [](const Step& step, double param) { return step.Param < param; });
    if (next->Param == iSeed.Param) return IsSame(next->Place, iSeed.Place);
    // Between two steps the trace has no stored foot, so one is followed from the next step to the
    // seed's parameter and compared with the seed.
    const std::optional<ZorBodyPlace> place = FollowOnCell(*next, iSeed.Param);
    return place && IsSame(*place, iSeed.Place);
  }

  // Parameters between each two places where the edge, seen along the normal or the direction, crosses the border of a plane
  // face.
  std::vector<double> FindCrossings(const ZorFace* iFace) const {
    const auto* plane = dynamic_cast<const ZorPlane*>(iFace->GetSurface());
    // Feet on curved faces come from the stations alone, or from traces that get there from a
    // neighbour.
    if (!plane) return {};
    const ZorMathPlane frame = plane->GetMathPlane();
    const auto project = [&](const ZorMathPoint& iPoint) {
      ZorMathPoint2D place = frame.Project(iPoint);
      double param = 0;
      // With a direction, the point moves along it into the plane; otherwise the perpendicular
      // projection stands.
      if (_Settings.Direction) frame.Intersect(ZorMathLine(iPoint, *_Settings.Direction), param, place);
      return ZorSurParam{place.X, place.Y};
    };
    const std::shared_ptr<ZorFaceSearch> search = ZorFaceSearch::Of(iFace);
    std::vector<double> crossings;
    double before = _Stations.front();
    ZorSurParam placeBefore = project(_Feet->EvalPoint(before));
    for (std::size_t i = 1; i < _Stations.size(); i++) {
      const ZorSurParam place = project(_Feet->EvalPoint(_Stations[i]));
      // The way between two stations is taken as straight in the plane. A ratio of 0.25 between
      // stations 2 and 4 gives the parameter 2.5.
      for (const double ratio : search->FindCrossings(placeBefore, place))
        crossings.push_back(before + ratio * (_Stations[i] - before));
      before = _Stations[i];
      placeBefore = place;
    }
    std::vector<double> passages;
    // Crossings at 2 and 3 give 2.5. Some of these middles lie between two parts of the face
    // instead of on it; Run sorts that out by looking for feet there.
    for (std::size_t i = 1; i < crossings.size(); i++) passages.push_back((crossings[i - 1] + crossings[i]) / 2);
    return passages;
  }

  bool IsSame(const ZorBodyPlace& iFirst, const ZorBodyPlace& iSecond) const {
    return iFirst.Point.DistanceTo(iSecond.Point) <= _Settings.Resolution;
  }

  // Goes on to the parameter; false when the trace ends on the way.
  bool Follow(Trace& ioTrace, double iGoal) const {
    for (int i = 0; i < MostCellsBetweenStations; i++) {
      if (GoOn(ioTrace, iGoal)) return true;
      double beyond = iGoal;
      for (int halving = 0; halving < MostHalvings && WayTo(ioTrace.back().Param, beyond) > _Settings.Resolution / 10;
           halving++) {
        const double middle = (ioTrace.back().Param + beyond) / 2;
        // A step that succeeds moves the back of the trace forward, one that fails pulls the far
        // bound in, so the border stays between the two.
        if (!GoOn(ioTrace, middle)) beyond = middle;
      }
      // The two bounds are now closer than a tenth of the resolution. Either the cell reaches the
      // far one after all, or the trace has to change cells.
      if (!GoOn(ioTrace, beyond) && !CrossOver(ioTrace, iGoal)) return false;
    }
    return false;
  }
  // A straight distance in space, not along the edge: between the ends of a closed edge it is
  // zero, which FindPassages makes use of.
  double WayTo(double iFrom, double iTo) const { return _Feet->EvalPoint(iFrom).DistanceTo(_Feet->EvalPoint(iTo)); }

  // On the same cell in one step, when smaller steps lead to the same place; else it could be another sheet's, or outside on the
  // way.
  bool GoOn(Trace& ioTrace, double iGoal) const {
    const Step last = ioTrace.back();
    const std::optional<ZorBodyPlace> direct = FollowOnCell(last, iGoal);
    if (!direct) return false;
    // While the direction turns, the foot moves less evenly than the point, so the way is checked
    // in eight steps instead of two.
    const bool isTurning = GetDirection((last.Param + iGoal) / 2) && !_Settings.Direction;
    const int count = isTurning ? 8 : 2;
    Trace steps{last};
    for (int i = 1; i <= count; i++) {
      const double param = i == count ? iGoal : last.Param + (iGoal - last.Param) * i / count;
      // Each small step starts from the one before, so the chain keeps to its sheet where the
      // direct step could jump.
      const std::optional<ZorBodyPlace> place = FollowOnCell(steps.back(), param);
      if (!place || LeadsOverGap(steps.back().Place, *place)) return false;
      steps.push_back({param, *place});
    }
    if (!IsSame(steps.back().Place, *direct)) return false;
    // The first step is the back of the trace already. Nothing is added before all tests are
    // passed, so a failed attempt leaves the trace as it was, and Follow can try a nearer goal.
    ioTrace.insert(ioTrace.end(), steps.begin() + 1, steps.end());
    return true;
  }

  // Both places lie in the face, but a hole or notch between them.
  bool LeadsOverGap(const ZorBodyPlace& iFrom, const ZorBodyPlace& iTo) const {
    const auto* face = dynamic_cast<const ZorFace*>(iFrom.Carrier);
    if (!face) return false;
    const std::shared_ptr<ZorFaceSearch> search = ZorFaceSearch::Of(face);
    const ZorSurParam &from = iFrom.SurfaceParam, &to = iTo.SurfaceParam;
    std::vector<double> ratios = search->FindCrossings(from, to);
    // A straight line in the surface's parameters that crosses no border can't leave the face in
    // between.
    if (ratios.empty()) return false;
    ratios.insert(ratios.begin(), 0);
    ratios.push_back(1);
    for (std::size_t i = 1; i < ratios.size(); i++) {
      // Crossings at 0.3 and 0.6 are tested at 0.15, 0.45 and 0.8. The crossings themselves lie on
      // the border and would tell nothing about the sides.
      const double middle = (ratios[i - 1] + ratios[i]) / 2;
      const ZorSurParam between{from.U + middle * (to.U - from.U), from.V + middle * (to.V - from.V)};
      if (search->FindPosition(between, _Settings.Resolution).Side > 0) return true;
    }
    return false;
  }

  // The foot at the parameter that continues the step on the same cell.
  std::optional<ZorBodyPlace> FollowOnCell(const Step& iFrom, double iParam) const {
    const ZorMathPoint point = _Feet->EvalPoint(iParam);
    // The foot may move ten times as far as the point: if the point moves by 0.1, up to 1 plus the
    // resolution. A larger move is taken as a jump to another part of the surface.
    const double farthest = 10 * point.DistanceTo(_Feet->EvalPoint(iFrom.Param)) + _Settings.Resolution;
    ZorBodyPlace place;
    if (auto* face = dynamic_cast<ZorFace*>(iFrom.Place.Carrier)) {
      const ZorSurfaceMinimum foot = FindFoot(face, iParam, iFrom.Place.SurfaceParam);
      if (!foot.IsFoot) return {};
      const ZorFacePosition position = ZorFaceSearch::Of(face)->FindPosition(foot.Param, _Settings.Resolution);
      if (position.Side > 0) return {};
      const ZorMathPoint onFace = face->GetSurface()->EvalPoint(foot.Param);
      // Near the border the foot belongs to the edge's cell, while the face remains the carrier.
      // CrossOver and FindBehindEdge can thus look for what lies on the other side.
      ZorCell* const cell = position.Edge ? ZorFindCellOnEdge(position.Edge, onFace) : face;
      place = {{onFace, cell, position.Param, foot.Param}, foot.Distance, face};
    } else {
      for (const ZorBodyPlace& foot : ZorFindFeetOnCell(iFrom.Place.Carrier, point, _Settings.Direction))
        if (foot.Point.DistanceTo(iFrom.Place.Point) < place.Point.DistanceTo(iFrom.Place.Point) || !place.Cell) place = foot;
      if (!place.Cell) return {};
    }
    if (place.Distance > _Settings.MaxDistance || place.Point.DistanceTo(iFrom.Place.Point) > farthest) return {};
    // Applies to the search for one way alone, and not within a turn, where the foot isn't the
    // nearest point anyway.
    if (_LeavesBorders && !GetDirection(iParam) && IsBesideNearer(iFrom.Place, place, point)) return {};
    return place;
  }

  // The feet move along the border of a face, while the edge has come back over the face beside it.
  bool IsBesideNearer(const ZorBodyPlace& iFrom, const ZorBodyPlace& iPlace, const ZorMathPoint& iPoint) const {
    const auto* const border = dynamic_cast<const ZorEdge*>(iPlace.Cell);
    // The foot must lie on a border edge, come from a border place and be off the point by more
    // than the resolution; otherwise it isn't sliding along the border.
    if (!border || iFrom.Cell == iFrom.Carrier || iPlace.Distance <= _Settings.Resolution) return false;
    // The search radius is the foot's distance less one resolution, so a face that is just as
    // near, as both are along their common edge, doesn't count.
    for (ZorFace* face : ZorTopTools::GetBorderedFaces(border, _Settings.Support))
      if (face != iPlace.Carrier && ZorFindNearestOnCell(face, iPoint, iPlace.Distance - _Settings.Resolution).Cell) return true;
    return false;
  }

  // From the border of a cell to the next one. Above an edge that bends by less than the angular resolution there is a gap
  // without feet: the trace goes on behind it.
  bool CrossOver(Trace& ioTrace, double iGoal) const {
    const Step last = ioTrace.back();
    // The band without feet widens with the distance from the edge. At distance 100 and an angular
    // resolution of 0.0001 it allows 2 * 100 * 0.0001 = 0.02, plus two resolutions for rounding.
    const double gap = 2 * last.Place.Distance * _Settings.Factory->GetResolution(1) + 2 * _Settings.Resolution;
    const double way = WayTo(last.Param, iGoal);
    // Tries ways of 2, 8, 32 resolutions and so on, up to the gap or the goal, so the shortest
    // that works is taken. The test for a positive length also keeps the division by a zero way
    // out.
    for (double length = std::min(2 * _Settings.Resolution, way); length > 0 && length <= std::min(gap, way); length *= 4) {
      double param = last.Param + (iGoal - last.Param) * length / way;
      for (ZorCell* next : FindNeighbours(last.Place)) {
        // The step is put on the neighbour at the same point, so that following continues on that
        // cell instead of the old one.
        std::optional<ZorBodyPlace> place = FollowOnCell({last.Param, PlaceOn(next, last.Place.Point)}, param);
        // A foot farther off than the short way and the gap explain belongs to another part of the
        // neighbour.
        if (!place || place->Point.DistanceTo(last.Place.Point) > 10 * length + gap) continue;
        // Halves the way between the last parameter and the new one, keeping the nearest foot that
        // the neighbour still accepts.
        for (double before = last.Param; WayTo(before, param) > _Settings.Resolution / 10;) {  // back to the border
          const double middle = (before + param) / 2;
          if (const std::optional<ZorBodyPlace> nearer = FollowOnCell({param, *place}, middle)) {
            place = nearer;
            param = middle;
          } else {
            before = middle;
          }
        }
        ChangeOver(ioTrace, {param, *place});
        return true;
      }
    }
    return false;
  }

  // Each face takes feet a little beyond its border too. The trace goes from one to the other where both have the same foot.
  void ChangeOver(Trace& ioTrace, const Step& iNext) const {
    const Step last = ioTrace.back();
    const auto *from = dynamic_cast<const ZorFace*>(last.Place.Carrier), *to = dynamic_cast<const ZorFace*>(iNext.Place.Carrier);
    const auto gapAt = [&](double param) {
      return from->GetSurface()
          ->EvalPoint(FindFoot(from, param, last.Place.SurfaceParam).Param)
          .DistanceTo(to->GetSurface()->EvalPoint(FindFoot(to, param, iNext.Place.SurfaceParam).Param));
    };
    if (from && to && gapAt(last.Param) > _Settings.Resolution / 100) {
      // The search goes back over steps on the same face for a little more than four resolutions
      // at most or to the previous step, whichever is farther.
      std::size_t first = ioTrace.size() - 1;  // on this face, and not far back
      while (first > 0 && ioTrace[first - 1].Place.Carrier == from &&
             WayTo(ioTrace[first].Param, last.Param) <= 4 * _Settings.Resolution)
        first--;
      double before = ioTrace[first].Param, after = last.Param;
      // Drops a third of the range each time: from 0 to 9 it compares 3 and 6 and goes on with 0
      // to 6 if 3 has the smaller gap. It works for falling parameters too, since the thirds are
      // taken from the signed difference.
      for (int step = 0; step < 2 * MostHalvings && WayTo(before, after) > _Settings.Resolution / 100; step++) {
        const double lower = before + (after - before) / 3, upper = after - (after - before) / 3;
        if (gapAt(lower) < gapAt(upper))
          after = upper;
        else
          before = lower;
      }
      const double meeting = (before + after) / 2;
      const std::optional<ZorBodyPlace> here = FollowOnCell(last, meeting), there = FollowOnCell(iNext, meeting);
      // The meeting is used only when both faces have a foot there and these are closer together
      // than the two places at hand; otherwise the next step is appended as it is.
      if (here && there && here->Point.DistanceTo(there->Point) < last.Place.Point.DistanceTo(iNext.Place.Point)) {
        const bool isRising = iNext.Param > last.Param;
        // Steps past the meeting would run back on themselves: a rising trace drops those at or
        // above it, a falling one those below.
        while (!ioTrace.empty() && ioTrace.back().Place.Carrier == from && (ioTrace.back().Param >= meeting) == isRising)
          ioTrace.pop_back();
        // Two steps share the parameter, one for each face, so a trace may hold equal parameters
        // at a change of carrier.
        ioTrace.push_back({meeting, *here});
        ioTrace.push_back({meeting, *there});
        return;
      }
    }
    ioTrace.push_back(iNext);
  }
  static ZorBodyPlace PlaceOn(ZorCell* iCell, const ZorMathPoint& iPoint) {
    ZorBodyPlace place = ZorFindNearestOnCell(iCell, iPoint);
    place.Carrier = iCell;
    return place;
  }

  // Other faces, or other edges of a wire, that the place lies on.
  std::vector<ZorCell*> FindNeighbours(const ZorBodyPlace& iPlace) const {
    std::vector<ZorCell*> neighbours;
    const auto add = [&](ZorCell* iCell) {
      if (iCell != iPlace.Carrier && iCell->GetBoundingBox().IsContaining(iPlace.Point, _Settings.Resolution) &&
          ZorFindNearestOnCell(iCell, iPlace.Point, 2 * _Settings.Resolution).Cell)
        neighbours.push_back(iCell);
    };
    if (dynamic_cast<ZorFace*>(iPlace.Carrier)) {
      for (ZorFace* face : _Table.Faces()) add(face);
    } else {
      for (std::size_t i = 0; i < _Table.Edges().size(); i++)
        if (_Table.FacesOf(static_cast<int>(i)).empty()) add(_Table.Edges()[i]);
    }
    return neighbours;
  }

  const Settings& _Settings;
  const ZorBodyTable& _Table;
  std::shared_ptr<ZorCurveFeet> _Feet;
  std::vector<double> _Stations;
  std::vector<Trace> _Traces;
  std::vector<Turn> _Turns;
  bool _LeavesBorders = false;  // looking for one way alone
};

// Makes edges of the traces of a wire, and wires of edges that meet.
class WireProjector {
 public:
  explicit WireProjector(const Settings& iSettings) : _Settings(iSettings) {}

  std::vector<Projected> Run(const ZorDomain* iWire) {
    for (const ZorDomain::Entry& entry : iWire->GetEntries()) {
      auto* edge = static_cast<ZorEdge*>(entry.Cell.Get());
      EdgeTracer tracer(edge, _Settings);
      // The tracer lives as long as its traces are worked on, because AddTrace asks it for more
      // feet.
      for (const EdgeTracer::Trace& trace : tracer.Run()) AddTrace(edge, entry.Orientation, trace, tracer);
    }
    return MakeDomains();
  }

  // Starts on the given edge and goes on from its ends to the neighbouring edges of the wire,
  // forwards first, then backwards, each time from the foot where the last edge ended. A direction
  // stops when a trace doesn't get to the end of its edge. The given edge must belong to the wire.
  Projected RunFrom(const ZorDomain* iWire, const ZorEdge* iEdge, double iParam, const ZorBodyPlace& iFoot,
                    std::span<const ZorMathPoint> iPassages) {
    const std::span<const ZorDomain::Entry> entries = iWire->GetEntries();
    const auto count = static_cast<int>(entries.size());
    const auto isStart = [&](const ZorDomain::Entry& entry) { return entry.Cell == iEdge; };
    const auto first = static_cast<int>(std::ranges::find_if(entries, isStart) - entries.begin());
    const Reach reach = Follow(entries[static_cast<std::size_t>(first)], iParam, iFoot, iPassages);
    // Shared by both directions, so no edge is visited twice. In a closed wire of four, starting
    // at index 2, the way forwards takes 3, 0 and 1 and leaves nothing for the way back.
    int left = count - 1;
    bool isWhole = true;
    for (const bool isForward : {true, false}) {
      End end = isForward ? reach.Last : reach.First;
      for (int place = first; end.IsReached && left > 0; left--) {
        place += isForward ? 1 : -1;
        if (place < 0 || place == count) {
          // The end of an open wire is no failure: the last end still counts as reached.
          if (!iWire->IsClosed()) break;
          place = place < 0 ? count - 1 : 0;
        }
        const ZorDomain::Entry& entry = entries[static_cast<std::size_t>(place)];
        const ZorCrvLimits limits = static_cast<const ZorEdge*>(entry.Cell.Get())->GetLimits();
        // The next edge is entered at the end that touches the last one: its low limit when curve
        // and travel agree, else its high one.
        const ZorCrvParam from = IsAlongCurve(entry) == isForward ? limits.GetLow() : limits.GetHigh();
        const Reach next = Follow(entry, from.GetValue(), end.Foot, iPassages);
        end = isForward ? next.Last : next.First;
      }
      isWhole = isWhole && end.IsReached;
    }
    // May be empty although a trace exists, when the feet stand on one point and no piece is long
    // enough.
    if (_Pieces.empty()) return {};
    std::vector<std::size_t> all(_Pieces.size());
    std::iota(all.begin(), all.end(), 0u);
    // The pieces form one run by construction, so they go into one domain without being grouped.
    Projected projected = MakeDomain(all);
    projected.IsWhole = isWhole;
    projected.CrossesSharpEdge = _CrossesSharpEdge;
    return projected;
  }

 private:
  // The distance is the smallest that the piece's steps met; for a bridge, that of the foot it
  // starts from.
  struct Piece : ZorDirectedEdge {
    ZorEdge* Source;
    ZorCell* Carrier;
    double Distance;
  };

  // How far a trace has come on an edge, in travel order.
  struct End {
    ZorBodyPlace Foot;
    bool IsReached;  // the edge's own end
  };
  struct Reach {
    End First, Last;
  };
  Reach Follow(const ZorDomain::Entry& iEntry, double iParam, const ZorBodyPlace& iFoot,
               std::span<const ZorMathPoint> iPassages) {
    auto* const edge = static_cast<ZorEdge*>(iEntry.Cell.Get());
    EdgeTracer tracer(edge, _Settings);
    const EdgeTracer::Trace trace = tracer.RunFrom({iParam, iFoot}, iPassages);
    AddTrace(edge, iEntry.Orientation, trace, tracer);
    // A trace holds at least its seed, so front and back exist. It rises with the curve's
    // parameter, so its ends change places when the wire runs against the curve.
    const End low{trace.front().Place, trace.front().Param <= edge->GetLimits().GetLow().GetValue()};
    const End high{trace.back().Place, trace.back().Param >= edge->GetLimits().GetHigh().GetValue()};
    return IsAlongCurve(iEntry) ? Reach{low, high} : Reach{high, low};
  }

  static bool IsAlongCurve(const ZorDomain::Entry& iEntry) {
    short onCurve = 1;
    static_cast<const ZorEdge*>(iEntry.Cell.Get())->GetEdgeCurve(&onCurve);
    // Both orientations equal means along the curve, as two reversals cancel out.
    return iEntry.Orientation == onCurve;
  }

  void AddTrace(ZorEdge* iEdge, short iOrientation, const EdgeTracer::Trace& iTrace, const EdgeTracer& iTracer) {
    _Tracer = &iTracer;
    short orientationOnCurve = 1;
    iEdge->GetEdgeCurve(&orientationOnCurve);
    // The wire's sense of the edge times the edge's sense on its curve: -1 and -1 give 1, so the
    // new edges, which follow rising feet, run along the wire.
    const auto sense = static_cast<short>(iOrientation * orientationOnCurve);
    // Two traces needn't touch, so a new one may not start from the last vertex of another.
    _LastEnd = nullptr;
    for (std::size_t first = 0; first < iTrace.size();) {
      std::size_t last = first;
      // Extends the run as long as the carrier stays the same and no pole lies between; each run
      // becomes one piece.
      while (last + 1 < iTrace.size() && iTrace[last + 1].Place.Carrier == iTrace[first].Place.Carrier &&
             !IsPoleBetween(iTrace[last], iTrace[last + 1]))
        last++;
      AddPiece(iEdge, sense,
               {iTrace.begin() + static_cast<std::ptrdiff_t>(first), iTrace.begin() + static_cast<std::ptrdiff_t>(last) + 1});
      if (last + 1 < iTrace.size()) {
        AddBridge(iEdge, sense, iTrace[last], iTrace[last + 1]);
        // A change between faces is judged by their normals. It is the only place where the mark
        // for a sharp edge is set, and it stays set for the rest of the wire.
        if (iTrace[last].Place.Carrier != iTrace[last + 1].Place.Carrier && dynamic_cast<ZorFace*>(iTrace[last].Place.Carrier))
          _CrossesSharpEdge = _CrossesSharpEdge || !iTracer.IsSmoothBetween(iTrace[last], iTrace[last + 1]);
      }
      first = last + 1;
    }
  }

  // At a pole of its surface a foot stands still while its parameters go anywhere: what comes and what leaves are two curves.
  bool IsPoleBetween(const EdgeTracer::Step& iFrom, const EdgeTracer::Step& iTo) const {
    const auto* face = dynamic_cast<const ZorFace*>(iFrom.Place.Carrier);
    if (!face || iFrom.Place.Point.DistanceTo(iTo.Place.Point) > _Settings.Resolution / 10) return false;
    const ZorSurLimits& limits = *face->GetLimits();
    const ZorSurParam &from = iFrom.Place.SurfaceParam, &to = iTo.Place.SurfaceParam;
    // The points coincide, but the parameters jump by more than a thousandth of the face's range:
    // with U from 0 to 6.28, by more than 0.00628.
    return std::abs(to.U - from.U) > 1e-3 * (limits.GetHigh().U - limits.GetLow().U) ||
           std::abs(to.V - from.V) > 1e-3 * (limits.GetHigh().V - limits.GetLow().V);
  }
  // Of a step at a pole: the parameters that its neighbour leads to.
  static void StraightenAtPole(ZorBodyPlace& ioPlace, const ZorBodyPlace& iNeighbour, double iTolerance) {
    const ZorSurface* surface = static_cast<const ZorFace*>(ioPlace.Carrier)->GetSurface();
    // At the pole of a sphere, U is arbitrary. The step's own V with the neighbour's U still gives
    // the pole, while the neighbour's V does not, so the second pair is taken and the curve
    // arrives without a sidestep.
    for (const ZorSurParam& param : {ZorSurParam{ioPlace.SurfaceParam.U, iNeighbour.SurfaceParam.V},
                                     ZorSurParam{iNeighbour.SurfaceParam.U, ioPlace.SurfaceParam.V}})
      if (surface->EvalPoint(param).DistanceTo(ioPlace.Point) <= iTolerance &&
          iNeighbour.Point.DistanceTo(ioPlace.Point) > iTolerance) {
        ioPlace.SurfaceParam = param;
        return;
      }
  }

  // Where the feet jump along an edge of the support, from one cell to the next, the edge itself is the way.
  void AddBridge(ZorEdge* iSource, short iSense, const EdgeTracer::Step& iFrom, const EdgeTracer::Step& iTo) {
    const ZorMathPoint &from = iFrom.Place.Point, &to = iTo.Place.Point;
    auto* face = dynamic_cast<ZorFace*>(iFrom.Place.Carrier);
    if (!face || from.DistanceTo(to) <= _Settings.Resolution) return;
    // The middle of the jump finds the border edge that runs between the two places.
    ZorEdge* const edge = ZorFaceSearch::Of(face)->FindNearestOnBorder(from + (to - from) / 2).OnEdge.Edge;
    const std::shared_ptr<ZorCurveFeet> feet = ZorFeetOfEdge(edge);
    const ZorCurveMinimum start = feet->FindNearest(from), end = feet->FindNearest(to);
    // Or they go on within the next face, when the edge doesn't lead there.
    auto* const next = dynamic_cast<ZorFace*>(iTo.Place.Carrier);
    ZorSurParam entry;
    // If the edge's nearest point to the second place is too far off, a straight line in the next
    // face's parameters joins the two places instead.
    if (next && end.Distance > _Settings.Resolution && next->GetSurface()->GetParam(from, entry)) {
      ZorPCurve* const line = _Settings.Factory->CreatePLine(next->GetSurface(), entry, iTo.Place.SurfaceParam);
      AddEdge(iSource, iSense, next, WayOn(line), iFrom, iTo, iFrom.Place.Distance);
      return;
    }
    ZorEdgeCurve* curve = edge->GetEdgeCurve();
    // The start may lie above the end on this curve; AddEdge derives the orientation from that.
    AddEdge(iSource, iSense, edge, {curve, curve->CreateParam(start.Param), curve->CreateParam(end.Param)}, iFrom, iTo,
            iFrom.Place.Distance);
  }

  // The steps are passed by value because those at poles are corrected here.
  void AddPiece(ZorEdge* iSource, short iSense, EdgeTracer::Trace iSteps) {
    double length = 0, distance = ZorMathInfinite;
    for (std::size_t i = 1; i < iSteps.size(); i++) length += iSteps[i].Place.Point.DistanceTo(iSteps[i - 1].Place.Point);
    for (const EdgeTracer::Step& step : iSteps) distance = std::min(distance, step.Place.Distance);
    // Also guarantees at least two steps, which the access to the second and the last but one
    // relies on.
    if (length <= _Settings.Resolution) return;
    ZorCell* carrier = iSteps.front().Place.Carrier;
    auto* face = dynamic_cast<ZorFace*>(carrier);
    if (face) {
      StraightenAtPole(iSteps.front().Place, iSteps[1].Place, _Settings.Resolution / 100);
      StraightenAtPole(iSteps.back().Place, iSteps[iSteps.size() - 2].Place, _Settings.Resolution / 100);
    }
    const Way way = face ? FitOnFace(face, iSteps) : FollowEdge(static_cast<ZorEdge*>(carrier), iSteps);
    AddEdge(iSource, iSense, carrier, way, iSteps.front(), iSteps.back(), distance);
  }

  // A stretch of a curve in the sense in which the feet move.
  struct Way {
    ZorEdgeCurve* Curve;
    ZorCrvParam Start, End;
  };

  void AddEdge(ZorEdge* iSource, short iSense, ZorCell* iCarrier, const Way& iWay, const EdgeTracer::Step& iStart,
               const EdgeTracer::Step& iEnd, double iDistance) {
    // What was too short to become an edge may be a little longer than that with the places beside it.
    const double most = 2 * _Settings.Resolution;
    // A skipped short piece leaves a small hole. With a resolution of 0.001, an edge starting
    // within 0.002 of the last end begins at that vertex. It may not if its own end is as close,
    // or it would shrink to that one vertex.
    const bool goesOn = _LastEnd && _LastEnd->GetMathPoint().DistanceTo(iStart.Place.Point) <= most &&
                        _LastEnd->GetMathPoint().DistanceTo(iEnd.Place.Point) > most;
    ZorVertex* const start = goesOn ? _LastEnd : GetVertex(iSource, iStart);
    ZorVertex* const end = _LastEnd = GetVertex(iSource, iEnd);
    ZorEdge* edge = ZorTopBuilder(_Settings.Factory)
                        .CreateEdge(iWay.Curve, iWay.Start <= iWay.End ? 1 : -1, start, iWay.Start, end, iWay.End);
    const auto* face = dynamic_cast<const ZorFace*>(iCarrier);
    ZorLinkToSupport(edge, iCarrier, _Settings.Support, 1,
                     face ? iWay.Curve->GetPCurve(face->GetSurface()) : iCarrier->GetGeometry());
    // The sense goes with the piece, since the edge itself runs with the feet and not with the
    // wire.
    _Pieces.push_back({{edge, iSense}, iSource, iCarrier, iDistance});
  }

  // It comes from the end of the source that stands there, else from the source.
  ZorVertex* GetVertex(ZorEdge* iSource, const EdgeTracer::Step& iStep) {
    ZorCell* origin = iSource;
    // Exact comparison, because a trace that gets to the end of the source stores the limit
    // itself.
    if (iStep.Param == iSource->GetStartParam().GetValue()) origin = iSource->GetStartVertex();
    if (iStep.Param == iSource->GetEndParam().GetValue()) origin = iSource->GetEndVertex();
    for (Projected::Origin& known : _Vertices) {
      // Reusing a vertex within the resolution connects pieces across traces and source edges;
      // MakeDomains groups by these shared vertices.
      if (static_cast<ZorVertex*>(known.New)->GetMathPoint().DistanceTo(iStep.Place.Point) > _Settings.Resolution) continue;
      // A vertex first made for a point inside one edge may turn out to be the image of a vertex,
      // which is the better origin.
      if (origin != iSource) known.Old = origin;
      return static_cast<ZorVertex*>(known.New);
    }
    ZorVertex* const vertex = ZorCreateVertexOn(_Settings.Factory, iStep.Place, _Settings.Support);
    _Vertices.push_back({vertex, origin, iStep.Place.Cell});
    return vertex;
  }

  static Way FollowEdge(ZorEdge* iEdge, const EdgeTracer::Trace& iSteps) {
    Way way{iEdge->GetEdgeCurve(), iSteps.front().Place.CurveParam, iSteps.back().Place.CurveParam};
    if (way.Start == way.End) {  // once round a closed edge
      way.Start = iEdge->GetLimits().GetLow();
      way.End = iEdge->GetLimits().GetHigh();
    }
    return way;
  }

  Way FitOnFace(const ZorFace* iFace, const EdgeTracer::Trace& iSteps) const {
    ZorGeoFactory* factory = _Settings.Factory;
    // The fitted curve is a temporary: it is handed on by release at the end, or given up when a
    // canonical curve takes its place.
    ZorTemporary<ZorPCurve> fitted(FitPCurve(iFace, iSteps));
    ZorCurve* curve = nullptr;
    ZorCrvLimits limits;
    ZorCurveToCanonic recognition(factory, fitted.get(), fitted->GetLimits(), nullptr);
    // A tenth of the resolution, so that replacing the curve doesn't move it noticeably.
    recognition.SetTolerance(_Settings.Resolution / 10);
    recognition.Run();
    recognition.GetResult(curve, limits);
    if (curve) {
      ZorEdgeCurve* edgeCurve = ZorMakeEdgeCurve(factory, curve, limits);
      // The recognised curve is used only if it also has a curve on this face; else the fitted
      // one, which was made on its surface, is taken.
      if (ZorFindOrAddPCurve(edgeCurve, limits, iFace, _Settings.Resolution))
        return {edgeCurve, edgeCurve->CreateParam(limits.GetLow().GetValue()),
                edgeCurve->CreateParam(limits.GetHigh().GetValue())};
    }
    return WayOn(fitted.release());
  }
  Way WayOn(ZorPCurve* iCurve) const {
    ZorEdgeCurve* edgeCurve = ZorMakeEdgeCurve(_Settings.Factory, iCurve, iCurve->GetLimits());
    // The limits are converted, as the edge curve may count its parameters differently from the
    // curve it is made of.
    return {edgeCurve, edgeCurve->Convert(iCurve->GetLimits().GetLow(), edgeCurve),
            edgeCurve->Convert(iCurve->GetLimits().GetHigh(), edgeCurve)};
  }

  // A curve of the surface through the feet, at the parameters of the source.
  ZorPCurve* FitPCurve(const ZorFace* iFace, const EdgeTracer::Trace& iSteps) const {
    const auto footAt = [&](double iParam) {
      auto next = std::lower_bound(iSteps.begin(), iSteps.end(), iParam,
                                   [](const EdgeTracer::Step& step, double param) { return step.Param < param; });
      if (next == iSteps.end()) next = std::prev(next);
      // At a step the stored parameters are returned, which keeps those that StraightenAtPole
      // corrected.
      if (next->Param == iParam || next == iSteps.begin()) return next->Place.SurfaceParam;
      const EdgeTracer::Step& before = *std::prev(next);
      // Between steps at 2 and 4, the parameter 2.5 has the ratio 0.25. The mixed surface
      // parameters are only a start; the tracer finds the real foot from there.
      const double ratio = (iParam - before.Param) / (next->Param - before.Param);
      const ZorSurParam &from = before.Place.SurfaceParam, &to = next->Place.SurfaceParam;
      return _Tracer->FindFoot(iFace, iParam, {from.U + ratio * (to.U - from.U), from.V + ratio * (to.V - from.V)}).Param;
    };
    return ZorFitPCurve(iFace->GetSurface(), {iSteps.front().Param, iSteps.back().Param}, footAt);
  }

  std::vector<Projected> MakeDomains() {
    const auto touches = [](const Piece& iFirst, const Piece& iSecond) {
      return iFirst.EndsAt(iSecond.GetFirstVertex()) || iFirst.EndsAt(iSecond.GetLastVertex());
    };
    std::vector<Projected> domains;
    std::vector<bool> isTaken(_Pieces.size(), false);
    for (std::size_t first = 0; first < _Pieces.size(); first++) {
      if (isTaken[first]) continue;
      std::vector<std::size_t> group{first};
      isTaken[first] = true;
      // The group grows while it is walked through, so pieces that touch only through others are
      // found too.
      for (std::size_t next = 0; next < group.size(); next++)
        for (std::size_t i = 0; i < _Pieces.size(); i++)
          if (!isTaken[i] && touches(_Pieces[group[next]], _Pieces[i])) {
            isTaken[i] = true;
            group.push_back(i);
          }
      // Back to the order in which the pieces were made, which follows the wire.
      std::sort(group.begin(), group.end());
      domains.push_back(MakeDomain(group));
    }
    return domains;
  }
  Projected MakeDomain(const std::vector<std::size_t>& iPieces) const {
    Projected projected;
    projected.Domain = ZorTopBuilder(_Settings.Factory).CreateDomain(1);
    for (const std::size_t i : iPieces) {
      projected.Domain->AddCell(_Pieces[i].Edge, _Pieces[i].Orientation);
      // The distance of a domain is the smallest of its pieces.
      projected.Distance = std::min(projected.Distance, _Pieces[i].Distance);
      projected.Origins.push_back({_Pieces[i].Edge, _Pieces[i].Source, _Pieces[i].Carrier});
    }
    projected.Domain->Complete();
    const ZorListPtr<ZorCell> vertices = projected.Domain->GetCells(0);
    for (const Projected::Origin& vertex : _Vertices)
      if (vertices.Locate(vertex.New) != 0) projected.Origins.push_back(vertex);
    return projected;
  }

  const Settings& _Settings;
  // Points to a tracer that is local to its caller, so it is valid only while AddTrace runs.
  const EdgeTracer* _Tracer = nullptr;  // that made the trace under work
  std::vector<Piece> _Pieces;
  ZorVertex* _LastEnd = nullptr;  // of the edge made last on that trace
  // Kept across traces and edges, so that neighbouring images can share their ends.
  std::vector<Projected::Origin> _Vertices;
  bool _CrossesSharpEdge = false;
};

}  // namespace

// A projector gathers pieces and vertices over its life, so each call gets a new one.
std::vector<ZorProjectedDomain> ZorProjectWire(const ZorDomain* iWire, const ZorProjectionSettings& iSettings) {
  return WireProjector(iSettings).Run(iWire);
}

ZorProjectedDomain ZorProjectWireFrom(const ZorDomain* iWire, const ZorEdge* iEdge, double iParam, const ZorBodyPlace& iFoot,
                                      std::span<const ZorMathPoint> iPassages, const ZorProjectionSettings& iSettings) {
  return WireProjector(iSettings).RunFrom(iWire, iEdge, iParam, iFoot, iPassages);
}

void ZorReportProjection(const ZorProjectedDomain& iProjected, ZorQelJournalList* ioJournal) {
  // Without a journal there is nothing to do.
  if (!ioJournal) return;
  for (const ZorProjectedDomain::Origin& origin : iProjected.Origins) {
    ZorListPtr<ZorGeometry> firsts(origin.Old);
    firsts.Append(origin.On);
    // An edge made from an edge, or a vertex from a vertex, counts as a modification; a vertex
    // that arose inside an edge is a creation. The support cell is named as a second parent either
    // way.
    const bool isImage = origin.New->GetDimension() == origin.Old->GetDimension();
    ioJournal->Report(isImage ? ZorQelJournal::Modification : ZorQelJournal::Creation, firsts,
                      ZorListPtr<ZorGeometry>(origin.New));
  }
}
