/*
 * Projects the vertices and wires of a body onto a support, orthogonally or along a direction. For
 * a wire, EdgeTracer follows the feet of each edge over the support, and WireProjector cuts these
 * traces where the carrying cell changes, makes an edge of each part and joins edges with common
 * vertices to domains. Each foot of a vertex becomes a domain of its own. RunOperator gathers the
 * domains in a body, reports their origins to the journal and keeps their distances in the same
 * order, which is what GetDistance reads.
 */
#include "operators/ZorHybProject.h"

#include <algorithm>
#include <cmath>

#include "operators/ZorCurveToCanonic.h"
#include "operators/ZorPlacement.h"
#include "operators/ZorSpaceImage.h"
#include "topology/ZorBodyTable.h"
#include "topology/ZorTopBuilder.h"

namespace {

constexpr int StationCount = 24;
// Bounds the rounds of Follow from one station to the next, so that a trace can't go on without
// end.
constexpr int MostCellsBetweenStations = 100;

// Held by reference in the tracer and the projector, so it must outlive both. The direction points
// into the operator itself.
struct Settings {
  ZorGeoFactory* Factory;
  const ZorBody* Support;
  const ZorMathVector* Direction;  // null: orthogonally
  double MaxDistance;
  double Resolution;
};

// A domain of the result with what it comes from.
struct Projected {
  struct Origin {
    ZorCell *New, *Old, *On;
  };
  ZorDomain* Domain = nullptr;
  // The smallest distance of its parts, by which KeepNearest chooses.
  double Distance = ZorMathInfinite;
  std::vector<Origin> Origins;
};

// Follows the feet of an edge's points over the support, from cell to cell. Each connected run of feet is a trace. It begins
// anywhere on its way: feet are looked for at some stations, and over each planar face wherever the edge passes over it, so that
// no rib is too narrow to be seen. What else there is goes on from these smoothly.
class EdgeTracer {
 public:
  struct Step {
    double Param;
    ZorBodyPlace Place;
  };
  using Trace = std::vector<Step>;

  EdgeTracer(const ZorEdge* iEdge, const Settings& iSettings)
      : _Settings(iSettings), _Table(iSettings.Support->GetTable()), _Feet(ZorFeetOfEdge(iEdge)) {
    const double low = iEdge->GetLimits().GetLow().GetValue(), high = iEdge->GetLimits().GetHigh().GetValue();
    // 24 intervals, hence 25 stations. The last one is added by itself, so that it is the edge's
    // end exactly and not a rounded value.
    for (int i = 0; i < StationCount; i++) _Stations.push_back(low + (high - low) * i / StationCount);
    _Stations.push_back(high);
  }

  std::vector<Trace> Run() {
    // The stations come first. The passages over planar faces then add only traces that no station
    // has met, because Begin drops a seed that lies on a known trace.
    for (const double station : _Stations)
      for (const ZorBodyPlace& foot :
           ZorFindFeetOnBody(_Settings.Support, _Feet->EvalPoint(station), _Settings.Direction, _Settings.MaxDistance))
        if (!foot.IsOnSmoothEdge) Begin({station, foot});  // traces pass over those
    for (ZorFace* face : _Table.Faces())
      for (const double param : FindPassages(face))
        for (const ZorBodyPlace& foot : ZorFindFeetOnCell(face, _Feet->EvalPoint(param), _Settings.Direction))
          if (foot.Distance <= _Settings.MaxDistance) Begin({param, foot});
    // This empties the member, so a tracer is good for one run.
    return std::move(_Traces);
  }

 private:
  // Grows a trace from the seed in both directions, station by station, until it ends or the edge
  // does.
  void Begin(const Step& iSeed) {
    if (std::any_of(_Traces.begin(), _Traces.end(), [&](const Trace& trace) { return IsOn(trace, iSeed); })) return;
    Trace trace{iSeed};
    // Neither direction visits a station at the seed itself: with stations 0, 1, 2, 3 and a seed
    // at 2, the way back begins at 1 and the way on at 3.
    const auto next = std::upper_bound(_Stations.begin(), _Stations.end(), iSeed.Param);
    for (auto station = std::make_reverse_iterator(std::lower_bound(_Stations.begin(), _Stations.end(), iSeed.Param));
         station != _Stations.rend() && Follow(trace, *station);)
      ++station;
    // Follow goes on from the last step. The steps found backwards are turned round, so that the
    // seed is last again and the parameters ascend, which the binary searches in IsOn and
    // FitPCurve need.
    std::reverse(trace.begin(), trace.end());
    for (auto station = next; station != _Stations.end() && Follow(trace, *station);) ++station;
    _Traces.push_back(std::move(trace));
  }
  bool IsOn(const Trace& iTrace, const Step& iSeed) const {
    if (iSeed.Param < iTrace.front().Param || iSeed.Param > iTrace.back().Param) return false;
    // There is such a step, because the seed isn't beyond the last one.
    const auto next = std::lower_bound(iTrace.begin(), iTrace.end(), iSeed.Param,
                                       [](const Step& step, double param) { return step.Param < param; });
    if (next->Param == iSeed.Param) return IsSame(next->Place, iSeed.Place);
    // Between two steps the foot is computed anew from the later one. A seed at the same parameter
    // but at another place belongs to another trace, as with two sheets one above the other.
    const std::optional<ZorBodyPlace> place = FollowOnCell(*next, iSeed.Param);
    return place && IsSame(*place, iSeed.Place);
  }

  // Parameters between each two places where the edge, seen along the normal or the direction, crosses the border of a plane
  // face.
  std::vector<double> FindPassages(const ZorFace* iFace) const {
    const auto* plane = dynamic_cast<const ZorPlane*>(iFace->GetSurface());
    // Other surfaces are seen from the stations alone.
    if (!plane) return {};
    const ZorMathPlane frame = plane->GetMathPlane();
    const auto project = [&](const ZorMathPoint& iPoint) {
      ZorMathPoint2D place = frame.Project(iPoint);
      double param = 0;
      if (_Settings.Direction) frame.Intersect(ZorMathLine(iPoint, *_Settings.Direction), param, place);
      return ZorSurParam{place.X, place.Y};
    };
    const std::shared_ptr<ZorFaceSearch> search = ZorFaceSearch::Of(iFace);
    std::vector<double> crossings;
    double before = _Stations.front();
    ZorSurParam placeBefore = project(_Feet->EvalPoint(before));
    for (std::size_t i = 1; i < _Stations.size(); i++) {
      const ZorSurParam place = project(_Feet->EvalPoint(_Stations[i]));
      // Between two stations the edge is taken as straight in the plane, so on a curved edge these
      // parameters are approximate. They serve only to find places to look at.
      for (const double ratio : search->FindCrossings(placeBefore, place))
        crossings.push_back(before + ratio * (_Stations[i] - before));
      before = _Stations[i];
      placeBefore = place;
    }
    std::vector<double> passages;
    // Crossings at 2, 5 and 9 give the passages 3.5 and 7. One may also lie beside the face,
    // between two of its parts; only those with a foot start a trace.
    for (std::size_t i = 1; i < crossings.size(); i++) passages.push_back((crossings[i - 1] + crossings[i]) / 2);
    return passages;
  }

  bool IsSame(const ZorBodyPlace& iFirst, const ZorBodyPlace& iSecond) const {
    return iFirst.Point.DistanceTo(iSecond.Point) <= _Settings.Resolution;
  }

  // Goes on to the parameter; false when the trace ends on the way.
  bool Follow(Trace& ioTrace, double iGoal) const {
    // Each round either reaches the goal or goes to the end of the present cell and crosses over
    // to the next.
    for (int i = 0; i < MostCellsBetweenStations; i++) {
      if (GoOn(ioTrace, iGoal)) return true;
      double beyond = iGoal;
      // Bisects to the border of the cell: the trace moves up with each success, and the failed
      // parameter moves down. With a border at 5 on the way from 0 to 8, 4 succeeds, 6 fails and 5
      // is tried next. The way is measured along the edge in space, so that it doesn't depend on
      // the curve's parameters.
      while (WayTo(ioTrace.back().Param, beyond) > _Settings.Resolution / 10) {
        const double middle = (ioTrace.back().Param + beyond) / 2;
        if (!GoOn(ioTrace, middle)) beyond = middle;
      }
      // When neither this last bit nor a neighbouring cell leads on, the trace ends, but its steps
      // so far remain.
      if (!GoOn(ioTrace, beyond) && !CrossOver(ioTrace, iGoal)) return false;
    }
    return false;
  }
  double WayTo(double iFrom, double iTo) const { return _Feet->EvalPoint(iFrom).DistanceTo(_Feet->EvalPoint(iTo)); }

  // On the same cell in one step, when two half steps lead to the same place; else it could be another sheet's.
  bool GoOn(Trace& ioTrace, double iGoal) const {
    const std::optional<ZorBodyPlace> direct = FollowOnCell(ioTrace.back(), iGoal);
    if (!direct) return false;
    const double middle = (ioTrace.back().Param + iGoal) / 2;
    const std::optional<ZorBodyPlace> half = FollowOnCell(ioTrace.back(), middle);
    if (!half) return false;
    const std::optional<ZorBodyPlace> second = FollowOnCell({middle, *half}, iGoal);
    if (!second || !IsSame(*second, *direct)) return false;
    if (LeadsOverGap(ioTrace.back().Place, *half) || LeadsOverGap(*half, *direct)) return false;
    // Both steps are added only after all tests, so a failure leaves the trace as it was. Follow
    // relies on that when it tries again with a shorter way.
    ioTrace.push_back({middle, *half});
    ioTrace.push_back({iGoal, *direct});
    return true;
  }

  // Both places lie in the face, but a hole or notch between them.
  bool LeadsOverGap(const ZorBodyPlace& iFrom, const ZorBodyPlace& iTo) const {
    const auto* face = dynamic_cast<const ZorFace*>(iFrom.Carrier);
    if (!face) return false;
    const std::shared_ptr<ZorFaceSearch> search = ZorFaceSearch::Of(face);
    const ZorSurParam &from = iFrom.SurfaceParam, &to = iTo.SurfaceParam;
    // The way between both places is taken as straight in the parameters of the surface.
    std::vector<double> ratios = search->FindCrossings(from, to);
    if (ratios.empty()) return false;
    ratios.insert(ratios.begin(), 0);
    ratios.push_back(1);
    // Crossing the border alone proves nothing, since the way may just touch it. With crossings at
    // 0.4 and 0.6 the ratios 0.2, 0.5 and 0.8 are tested, and a hole shows at 0.5.
    for (std::size_t i = 1; i < ratios.size(); i++) {
      const double middle = (ratios[i - 1] + ratios[i]) / 2;
      const ZorSurParam between{from.U + middle * (to.U - from.U), from.V + middle * (to.V - from.V)};
      if (search->FindPosition(between, _Settings.Resolution).Side > 0) return true;
    }
    return false;
  }

  // The foot at the parameter that continues the step on the same cell.
  std::optional<ZorBodyPlace> FollowOnCell(const Step& iFrom, double iParam) const {
    const ZorMathPoint point = _Feet->EvalPoint(iParam);
    // The foot may move ten times as far as the point, but no more, else it has jumped to another
    // part of the cell. A point that moves 0.5 with a resolution of 0.001 allows 5.001.
    const double farthest = 10 * point.DistanceTo(_Feet->EvalPoint(iFrom.Param)) + _Settings.Resolution;
    ZorBodyPlace place;
    if (auto* face = dynamic_cast<ZorFace*>(iFrom.Place.Carrier)) {
      const std::shared_ptr<ZorFaceSearch> search = ZorFaceSearch::Of(face);
      // The search starts from the foot before, so that it finds the one that continues it rather
      // than the nearest of all.
      const ZorSurfaceMinimum foot = search->FindFootFrom(point, iFrom.Place.SurfaceParam, _Settings.Direction);
      if (!foot.IsFoot) return {};
      const ZorFacePosition position = search->FindPosition(foot.Param, _Settings.Resolution);
      if (position.Side > 0) return {};
      const ZorMathPoint onFace = face->GetSurface()->EvalPoint(foot.Param);
      // The cell may be an edge or vertex of the face, but the carrier remains the face. AddTrace
      // cuts by the carrier, so a trace that touches a border isn't split there.
      place = {foot.Distance,  onFace,     position.Edge ? ZorFindCellOnEdge(position.Edge, onFace) : face,
               position.Param, foot.Param, face};
    } else {
      // Of several feet the one closest to the foot before is its continuation; the first is taken
      // in any case.
      for (const ZorBodyPlace& foot : ZorFindFeetOnCell(iFrom.Place.Carrier, point, _Settings.Direction))
        if (foot.Point.DistanceTo(iFrom.Place.Point) < place.Point.DistanceTo(iFrom.Place.Point) || !place.Cell) place = foot;
      if (!place.Cell) return {};
    }
    if (place.Distance > _Settings.MaxDistance || place.Point.DistanceTo(iFrom.Place.Point) > farthest) return {};
    return place;
  }

  // From the border of a cell to the next one. Above an edge that bends by less than the angular resolution there is a gap
  // without feet: the trace goes on behind it.
  bool CrossOver(Trace& ioTrace, double iGoal) const {
    const Step last = ioTrace.back();
    // At a distance of 50 and an angular resolution of 0.01 the gap is 1, plus twice the
    // resolution.
    const double gap = 2 * last.Place.Distance * _Settings.Factory->GetResolution(1) + 2 * _Settings.Resolution;
    const double way = WayTo(last.Param, iGoal);
    // Tries short ways first and lengthens them fourfold, up to the gap or the goal. When less way
    // is left than twice the resolution, the loop isn't entered, so there is no division by a zero
    // way either.
    for (double length = 2 * _Settings.Resolution; length <= std::min(gap, way); length *= 4) {
      double param = last.Param + (iGoal - last.Param) * length / way;
      for (ZorCell* next : FindNeighbours(last.Place)) {
        // The neighbour's foot is looked for from the point where the trace ended, placed on that
        // neighbour.
        std::optional<ZorBodyPlace> place = FollowOnCell({last.Param, PlaceOn(next, last.Place.Point)}, param);
        if (!place || place->Point.DistanceTo(last.Place.Point) > 10 * length + gap) continue;
        // The earlier parameter has no foot found on the neighbour, the later one has. Halving
        // between them brings the new step as close to the border as it goes, so that little is
        // lost between the two cells.
        for (double before = last.Param; WayTo(before, param) > _Settings.Resolution / 10;) {  // back to the border
          const double middle = (before + param) / 2;
          if (const std::optional<ZorBodyPlace> nearer = FollowOnCell({param, *place}, middle)) {
            place = nearer;
            param = middle;
          } else {
            before = middle;
          }
        }
        ioTrace.push_back({param, *place});
        return true;
      }
    }
    return false;
  }
  static ZorBodyPlace PlaceOn(ZorCell* iCell, const ZorMathPoint& iPoint) {
    ZorBodyPlace place = ZorFindNearestOnCell(iCell, iPoint);
    // FollowOnCell goes by the carrier, so it must be the cell itself, even if the nearest point
    // belongs to one of its edges or vertices.
    place.Carrier = iCell;
    return place;
  }

  // Other faces, or other edges of a wire, that the place lies on.
  std::vector<ZorCell*> FindNeighbours(const ZorBodyPlace& iPlace) const {
    std::vector<ZorCell*> neighbours;
    const auto add = [&](ZorCell* iCell) {
      // The box is asked first, as it costs less than the nearest point.
      if (iCell != iPlace.Carrier && iCell->GetBoundingBox().IsContaining(iPlace.Point, _Settings.Resolution) &&
          ZorFindNearestOnCell(iCell, iPlace.Point, 2 * _Settings.Resolution).Cell)
        neighbours.push_back(iCell);
    };
    if (dynamic_cast<ZorFace*>(iPlace.Carrier)) {
      for (ZorFace* face : _Table.Faces()) add(face);
    } else {
      // Only edges that bound no face count here; the others are followed as part of their faces.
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
};

// Makes edges of the traces of a wire, and wires of edges that meet.
class WireProjector {
 public:
  explicit WireProjector(const Settings& iSettings) : _Settings(iSettings) {}

  std::vector<Projected> Run(const ZorDomain* iWire) {
    // The pieces of all edges are collected before domains are made, so that the projections of
    // neighbouring edges can join.
    for (const ZorDomain::Entry& entry : iWire->GetEntries()) {
      auto* edge = static_cast<ZorEdge*>(entry.Cell.Get());
      for (const EdgeTracer::Trace& trace : EdgeTracer(edge, _Settings).Run()) AddTrace(edge, entry.Orientation, trace);
    }
    return MakeDomains();
  }

 private:
  struct Piece {
    ZorEdge* Edge;
    short Orientation;
    ZorEdge* Source;
    ZorCell* Carrier;
    double Distance;
  };

  void AddTrace(ZorEdge* iEdge, short iOrientation, const EdgeTracer::Trace& iTrace) {
    short orientationOnCurve = 1;
    iEdge->GetEdgeCurve(&orientationOnCurve);
    // Traces ascend with the parameter of the curve. An edge that runs against its curve turns the
    // sense round: orientation 1 in the wire and -1 on the curve give -1.
    const auto sense = static_cast<short>(iOrientation * orientationOnCurve);
    for (std::size_t first = 0; first < iTrace.size();) {
      std::size_t last = first;
      // Takes the longest run on one carrier without a pole. Carriers A, A, B, B, B give the
      // pieces 0 to 1 and 2 to 4, with a possible bridge from 1 to 2.
      while (last + 1 < iTrace.size() && iTrace[last + 1].Place.Carrier == iTrace[first].Place.Carrier &&
             !IsPoleBetween(iTrace[last], iTrace[last + 1]))
        last++;
      AddPiece(iEdge, sense,
               {iTrace.begin() + static_cast<std::ptrdiff_t>(first), iTrace.begin() + static_cast<std::ptrdiff_t>(last) + 1});
      if (last + 1 < iTrace.size()) AddBridge(iEdge, sense, iTrace[last].Place, iTrace[last + 1].Place);
      first = last + 1;
    }
  }

  // At a pole of its surface a foot stands still while its parameters go anywhere: what comes and what leaves are two curves.
  bool IsPoleBetween(const EdgeTracer::Step& iFrom, const EdgeTracer::Step& iTo) const {
    const auto* face = dynamic_cast<const ZorFace*>(iFrom.Place.Carrier);
    if (!face || iFrom.Place.Point.DistanceTo(iTo.Place.Point) > _Settings.Resolution / 10) return false;
    const ZorSurLimits& limits = *face->GetLimits();
    const ZorSurParam &from = iFrom.Place.SurfaceParam, &to = iTo.Place.SurfaceParam;
    // More than a thousandth of the face's range in either parameter is a jump: over a range of 6,
    // more than 0.006.
    return std::abs(to.U - from.U) > 1e-3 * (limits.GetHigh().U - limits.GetLow().U) ||
           std::abs(to.V - from.V) > 1e-3 * (limits.GetHigh().V - limits.GetLow().V);
  }
  // Of a step at a pole: the parameters that its neighbour leads to.
  static void StraightenAtPole(ZorBodyPlace& ioPlace, const ZorBodyPlace& iNeighbour, double iTolerance) {
    const ZorSurface* surface = static_cast<const ZorFace*>(ioPlace.Carrier)->GetSurface();
    // Each mixture takes one parameter from the neighbour. It is used only if the surface puts it
    // at the same point, as at a pole, where one parameter has no effect. Without this the curve
    // would start or end with a swerve to whatever parameter the foot search happened to give.
    for (const ZorSurParam& param : {ZorSurParam{ioPlace.SurfaceParam.U, iNeighbour.SurfaceParam.V},
                                     ZorSurParam{iNeighbour.SurfaceParam.U, ioPlace.SurfaceParam.V}})
      if (surface->EvalPoint(param).DistanceTo(ioPlace.Point) <= iTolerance &&
          iNeighbour.Point.DistanceTo(ioPlace.Point) > iTolerance) {
        ioPlace.SurfaceParam = param;
        return;
      }
  }

  // Where the feet jump along an edge of the support, from one cell to the next, the edge itself is the way.
  void AddBridge(ZorEdge* iSource, short iSense, const ZorBodyPlace& iFrom, const ZorBodyPlace& iTo) {
    auto* face = dynamic_cast<ZorFace*>(iFrom.Carrier);
    // Feet this close share a vertex, so the pieces already meet.
    if (!face || iFrom.Point.DistanceTo(iTo.Point) <= _Settings.Resolution) return;
    // The border edge nearest to the middle of the jump is taken for the bridge, because at the
    // ends of the jump two edges could be equally near.
    const ZorFacePlace middle = ZorFaceSearch::Of(face)->FindNearestOnBorder(iFrom.Point + (iTo.Point - iFrom.Point) / 2);
    const std::shared_ptr<ZorCurveFeet> feet = ZorFeetOfEdge(middle.Edge);
    ZorEdgeCurve* curve = middle.Edge->GetEdgeCurve();
    AddEdge(
        iSource, iSense, middle.Edge,
        {curve, curve->CreateParam(feet->FindNearest(iFrom.Point).Param), curve->CreateParam(feet->FindNearest(iTo.Point).Param)},
        iFrom, iTo, iFrom.Distance);
  }

  // The steps are a copy, since the first and last of them may be changed here.
  void AddPiece(ZorEdge* iSource, short iSense, EdgeTracer::Trace iSteps) {
    double length = 0, distance = ZorMathInfinite;
    for (std::size_t i = 1; i < iSteps.size(); i++) length += iSteps[i].Place.Point.DistanceTo(iSteps[i - 1].Place.Point);
    for (const EdgeTracer::Step& step : iSteps) distance = std::min(distance, step.Place.Distance);
    // A single step has no length and ends here too, so from now on there are at least two and the
    // neighbours of both end steps exist.
    if (length <= _Settings.Resolution) return;
    ZorCell* carrier = iSteps.front().Place.Carrier;
    auto* face = dynamic_cast<ZorFace*>(carrier);
    if (face) {
      StraightenAtPole(iSteps.front().Place, iSteps[1].Place, _Settings.Resolution / 100);
      StraightenAtPole(iSteps.back().Place, iSteps[iSteps.size() - 2].Place, _Settings.Resolution / 100);
    }
    const Way way = face ? FitOnFace(iSource, face, iSteps) : FollowEdge(static_cast<ZorEdge*>(carrier), iSteps);
    AddEdge(iSource, iSense, carrier, way, iSteps.front().Place, iSteps.back().Place, distance);
  }

  // A stretch of a curve in the sense in which the feet move.
  struct Way {
    ZorEdgeCurve* Curve;
    ZorCrvParam Start, End;
  };

  void AddEdge(ZorEdge* iSource, short iSense, ZorCell* iCarrier, const Way& iWay, const ZorBodyPlace& iStart,
               const ZorBodyPlace& iEnd, double iDistance) {
    ZorVertex *start = GetVertex(iStart), *end = GetVertex(iEnd);
    // The start may have the higher parameter; the edge then runs against its curve.
    ZorEdge* edge = ZorTopBuilder(_Settings.Factory)
                        .CreateEdge(iWay.Curve, iWay.Start <= iWay.End ? 1 : -1, start, iWay.Start, end, iWay.End);
    const auto* face = dynamic_cast<const ZorFace*>(iCarrier);
    ZorLinkToSupport(edge, iCarrier, _Settings.Support, 1,
                     face ? iWay.Curve->GetPCurve(face->GetSurface()) : iCarrier->GetGeometry());
    _Pieces.push_back({edge, iSense, iSource, iCarrier, iDistance});
  }

  // Reuses a vertex within the resolution. MakeDomains compares vertices by identity, so edges
  // that meet are joined only because they get the very same one from here.
  ZorVertex* GetVertex(const ZorBodyPlace& iPlace) {
    for (ZorVertex* vertex : _Vertices)
      if (vertex->GetMathPoint().DistanceTo(iPlace.Point) <= _Settings.Resolution) return vertex;
    return _Vertices.emplace_back(ZorCreateVertexOn(_Settings.Factory, iPlace, _Settings.Support));
  }

  static Way FollowEdge(ZorEdge* iEdge, const EdgeTracer::Trace& iSteps) {
    Way way{iEdge->GetEdgeCurve(), iSteps.front().Place.CurveParam, iSteps.back().Place.CurveParam};
    // Pieces without length were dropped before, so equal parameters mean a full turn, for which
    // the limits of the edge give two different ends.
    if (way.Start == way.End) {  // once round a closed edge
      way.Start = iEdge->GetLimits().GetLow();
      way.End = iEdge->GetLimits().GetHigh();
    }
    return way;
  }

  Way FitOnFace(const ZorEdge* iSource, const ZorFace* iFace, const EdgeTracer::Trace& iSteps) const {
    ZorGeoFactory* factory = _Settings.Factory;
    // Kept only for the recognition, unless it is released below as the curve of the result.
    ZorTemporary<ZorPCurve> fitted(FitPCurve(iSource, iFace, iSteps));
    ZorCurve* curve = nullptr;
    ZorCrvLimits limits;
    ZorCurveToCanonic recognition(factory, fitted.get(), fitted->GetLimits(), nullptr);
    recognition.SetTolerance(_Settings.Resolution / 10);
    recognition.Run();
    recognition.GetResult(curve, limits);
    if (curve) {
      ZorEdgeCurve* edgeCurve = ZorMakeEdgeCurve(factory, curve, limits);
      // A recognised curve is used only if it also gets a curve on the face within the resolution.
      // Otherwise the fitted one is taken.
      if (ZorFindOrAddPCurve(edgeCurve, limits, iFace, _Settings.Resolution))
        return {edgeCurve, edgeCurve->CreateParam(limits.GetLow().GetValue()),
                edgeCurve->CreateParam(limits.GetHigh().GetValue())};
    }
    // The edge curve is built on it, so it must no longer go away with the temporary.
    ZorPCurve* pcurve = fitted.release();
    ZorEdgeCurve* edgeCurve = ZorMakeEdgeCurve(factory, pcurve, pcurve->GetLimits());
    return {edgeCurve, edgeCurve->Convert(pcurve->GetLimits().GetLow(), edgeCurve),
            edgeCurve->Convert(pcurve->GetLimits().GetHigh(), edgeCurve)};
  }

  // A curve of the surface through the feet, at the parameters of the source.
  ZorPCurve* FitPCurve(const ZorEdge* iSource, const ZorFace* iFace, const EdgeTracer::Trace& iSteps) const {
    const std::shared_ptr<ZorFaceSearch> search = ZorFaceSearch::Of(iFace);
    const std::shared_ptr<ZorCurveFeet> source = ZorFeetOfEdge(iSource);
    const auto footAt = [&](double iParam) {
      auto next = std::lower_bound(iSteps.begin(), iSteps.end(), iParam,
                                   [](const EdgeTracer::Step& step, double param) { return step.Param < param; });
      if (next == iSteps.end()) next = std::prev(next);
      // At a step its own parameters are answered without a new search. This keeps those that
      // StraightenAtPole has set at the ends.
      if (next->Param == iParam || next == iSteps.begin()) return next->Place.SurfaceParam;
      const EdgeTracer::Step& before = *std::prev(next);
      // Between steps at 2 and 6, the parameter 3 gives 0.25. The parameters interpolated by it
      // are just where the search begins; the foot itself is computed.
      const double ratio = (iParam - before.Param) / (next->Param - before.Param);
      const ZorSurParam &from = before.Place.SurfaceParam, &to = next->Place.SurfaceParam;
      return search
          ->FindFootFrom(source->EvalPoint(iParam), {from.U + ratio * (to.U - from.U), from.V + ratio * (to.V - from.V)},
                         _Settings.Direction)
          .Param;
    };
    return ZorFitPCurve(iFace->GetSurface(), {iSteps.front().Param, iSteps.back().Param}, footAt);
  }

  std::vector<Projected> MakeDomains() {
    const auto touches = [](const Piece& iFirst, const Piece& iSecond) {
      const ZorVertex *start = iFirst.Edge->GetStartVertex(), *end = iFirst.Edge->GetEndVertex();
      const ZorVertex *otherStart = iSecond.Edge->GetStartVertex(), *otherEnd = iSecond.Edge->GetEndVertex();
      return start == otherStart || start == otherEnd || end == otherStart || end == otherEnd;
    };
    std::vector<Projected> domains;
    std::vector<bool> isTaken(_Pieces.size(), false);
    for (std::size_t first = 0; first < _Pieces.size(); first++) {
      if (isTaken[first]) continue;
      std::vector<std::size_t> group{first};
      isTaken[first] = true;
      // The group grows while it is walked through, so pieces that touch only through others are
      // found as well.
      for (std::size_t next = 0; next < group.size(); next++)
        for (std::size_t i = 0; i < _Pieces.size(); i++)
          if (!isTaken[i] && touches(_Pieces[group[next]], _Pieces[i])) {
            isTaken[i] = true;
            group.push_back(i);
          }
      // Back to the order in which the pieces were made, as they were added in the order of
      // contact.
      std::sort(group.begin(), group.end());

      Projected& projected = domains.emplace_back();
      projected.Domain = ZorTopBuilder(_Settings.Factory).CreateDomain(1);
      for (const std::size_t i : group) {
        projected.Domain->AddCell(_Pieces[i].Edge, _Pieces[i].Orientation);
        projected.Distance = std::min(projected.Distance, _Pieces[i].Distance);
        projected.Origins.push_back({_Pieces[i].Edge, _Pieces[i].Source, _Pieces[i].Carrier});
      }
      // Comes after the last cell has been added.
      projected.Domain->Complete();
    }
    return domains;
  }

  const Settings& _Settings;
  std::vector<Piece> _Pieces;
  std::vector<ZorVertex*> _Vertices;
};

std::vector<Projected> ProjectVertex(ZorVertex* iVertex, const Settings& iSettings) {
  std::vector<Projected> domains;
  // Each foot gets a vertex and a domain of its own, so one vertex over several sheets gives
  // several domains.
  for (const ZorBodyPlace& foot :
       ZorFindFeetOnBody(iSettings.Support, iVertex->GetMathPoint(), iSettings.Direction, iSettings.MaxDistance)) {
    ZorVertex* vertex = ZorCreateVertexOn(iSettings.Factory, foot, iSettings.Support);
    ZorDomain* domain = ZorTopBuilder(iSettings.Factory).CreateDomain(0);
    domain->AddCell(vertex, 1);
    domains.push_back({domain, foot.Distance, {{vertex, iVertex, foot.Cell}}});
  }
  return domains;
}

void KeepNearest(ZorGeoFactory* iFactory, std::vector<Projected>& ioDomains) {
  if (ioDomains.size() < 2) return;
  const auto nearest = std::min_element(ioDomains.begin(), ioDomains.end(), [](const Projected& first, const Projected& second) {
    return first.Distance < second.Distance;
  });
  // The domains not chosen were already created in the factory and won't be part of the result, so
  // they are removed there.
  for (const Projected& other : ioDomains)
    if (&other != &*nearest) iFactory->Remove(other.Domain, 1);
  // The braces copy the nearest one before the old elements are replaced. Of equally near domains
  // it is the first.
  ioDomains = {*nearest};
}

}  // namespace

ZorHybProject::ZorHybProject(ZorGeoFactory* iFactory, ZorTopData* iTopData, ZorBody* iBody, ZorBody* iSupport,
                             const ZorMathDirection* iDirection, bool iOnlyNearest)
    : ZorTopOperator(iFactory, iTopData),
      _Body(iBody),
      _Support(iSupport),
      _Direction(iDirection ? std::optional(*iDirection) : std::nullopt),
      _OnlyNearest(iOnlyNearest) {}

int ZorHybProject::RunOperator() {
  ZorTopCheckType::IsBodyOneDimensionValid(_Body, 0, 1, 1);
  ZorTopCheckType::IsBodyOneDimensionValid(_Support, 1, 3, 1);
  const Settings settings{GetFactory(), _Support, _Direction ? &*_Direction : nullptr, _MaxDistance,
                          GetFactory()->GetResolution()};
  std::vector<Projected> all;
  for (int i = 1; i <= _Body->GetNumberOfDomains(); i++) {
    const ZorDomain* domain = _Body->GetDomain(i);
    std::vector<Projected> projected;
    if (domain->GetDimension() == 1) {
      projected = WireProjector(settings).Run(domain);
    } else {
      // A domain that isn't a wire is taken to hold vertices only.
      for (const ZorDomain::Entry& entry : domain->GetEntries())
        for (const Projected& foot : ProjectVertex(static_cast<ZorVertex*>(entry.Cell.Get()), settings))
          projected.push_back(foot);
    }
    // Chosen for each domain of the body by itself, so each one that has a projection keeps
    // exactly one. The feet of all vertices of a domain compete together.
    if (_OnlyNearest) KeepNearest(GetFactory(), projected);
    all.insert(all.end(), projected.begin(), projected.end());
  }

  // Another run must not add to the distances of the one before.
  _Distances.clear();
  // When nothing was projected the result is null, not an empty body, and the loop below has
  // nothing to do.
  ZorBody* result = all.empty() ? nullptr : GetFactory()->CreateBody();
  for (const Projected& projected : all) {
    result->AddDomain(projected.Domain);
    _Distances.push_back(projected.Distance);
    for (const Projected::Origin& origin : projected.Origins) {
      if (!GetJournal()) break;
      // Each new cell is reported as coming from two: first the projected one, then the cell of
      // the support it lies on.
      ZorListPtr<ZorGeometry> firsts(origin.Old);
      firsts.Append(origin.On);
      GetJournal()->Report(ZorQelJournal::Modification, firsts, ZorListPtr<ZorGeometry>(origin.New));
    }
  }
  SetResult(result);
  return 0;
}

double ZorHybProject::GetDistance(int iDomain) const {
  // Domains are counted from 1. Any other number, or a call before the run, gives an infinite
  // distance.
  return iDomain < 1 || iDomain > static_cast<int>(_Distances.size()) ? ZorMathInfinite
                                                                      : _Distances[static_cast<std::size_t>(iDomain) - 1];
}

ZorHybProject* ZorCreateTopProject(ZorGeoFactory* iFactory, ZorTopData* iTopData, ZorBody* iBody, ZorBody* iSupport,
                                   const ZorMathDirection* iDirection) {
  // Keeps all projections, while ZorCreateTopEuclideanProjection keeps the nearest for each
  // domain. Both give null without factory, body or support, but don't test the top data.
  return iFactory && iBody && iSupport ? new ZorHybProject(iFactory, iTopData, iBody, iSupport, iDirection, false) : nullptr;
}

ZorHybProject* ZorCreateTopEuclideanProjection(ZorGeoFactory* iFactory, ZorTopData* iTopData, ZorBody* iBody, ZorBody* iSupport,
                                               const ZorMathDirection* iDirection) {
  return iFactory && iBody && iSupport ? new ZorHybProject(iFactory, iTopData, iBody, iSupport, iDirection, true) : nullptr;
}
