/*
 * Finds where the border of the tool meets edges and vertices of the target, and cuts both there
 * so that they share vertices. CutBorder splits each border edge at the parameters from FindCuts,
 * PlaceEnds then ties the ends to vertices or edges of the target, and CutTargetEdges splits those
 * edges at the cuts that PlaceEnds has noted; they depend on this order. Meetings are sought in
 * three ways, from the quickest to the slowest: FindPlainMeetings, FindMeetingsBeside, and the
 * engine. In the first two an empty optional means that the matter is undecided, an empty list
 * that there is no meeting.
 */
#include <BRepBuilderAPI_MakeVertex.hxx>
#include <Geom_BSplineCurve.hxx>
#include <Geom_Circle.hxx>
#include <Geom_Line.hxx>
#include <IntTools_EdgeEdge.hxx>
#include <IntTools_FClass2d.hxx>
#include <TopExp.hxx>
#include <array>
#include <cmath>

#include "cut/TrimSewRun.h"
#include "engine/LineThroughBox.h"
#include "engine/ZorEngineAccess.h"
#include "engine/ZorShapeParts.h"
#include "stream/ZorWatchedRun.h"

// A curve is far away from most of its own box: boxes of its parts tell sooner that it meets nothing.
static std::vector<Bnd_Box> BoxesAlong(const Handle(Geom_Curve) & iCurve, double iFrom, double iTo, double iReach) {
  constexpr int fewest = 8, most = 64, steps = 4;
  const auto spline = Handle(Geom_BSplineCurve)::DownCast(iCurve);
  // Splines get two parts per knot within the limits: 3 knots give 6 and so 8 parts, 20 knots give
  // 40, and 100 knots give 64.
  const int count = spline.IsNull() ? fewest : std::clamp(2 * spline->NbKnots(), fewest, most);
  const double step = (iTo - iFrom) / (count * steps);
  std::vector<Bnd_Box> boxes(count);
  gp_Pnt next = iCurve->Value(iFrom);
  for (int part = 0; part < count; part++) {
    // Each part starts with the last point of the one before, so that the boxes leave no gap
    // between them.
    gp_XYZ points[steps + 1] = {next.XYZ()};
    boxes[part].Add(next);
    for (int i = 1; i <= steps; i++) {
      next = iCurve->Value(iFrom + (part * steps + i) * step);
      points[i] = next.XYZ();
      boxes[part].Add(next);
    }
    double bend = 0;  // more than the curve leaves its chords by
    // The second difference of three neighbouring points. Where the curve bends evenly it is eight
    // times the height of the arc over one chord, which leaves room for uneven bending.
    for (int i = 2; i <= steps; i++) bend = std::max(bend, (points[i] - points[i - 1] * 2 + points[i - 2]).Modulus());
    boxes[part].Enlarge(bend + iReach);
  }
  return boxes;
}
static bool MayMeet(const std::vector<Bnd_Box>& iFirst, const std::vector<Bnd_Box>& iSecond) {
  return std::ranges::any_of(iFirst, [&](const Bnd_Box& iOne) {
    return std::ranges::any_of(iSecond, [&](const Bnd_Box& iOther) { return !iOne.IsOut(iOther); });
  });
}
// The point is taken without a reach of its own, as BoxesAlong has put it into the boxes.
static bool MayMeet(const std::vector<Bnd_Box>& iParts, const gp_Pnt& iPoint) {
  return std::ranges::any_of(iParts, [&](const Bnd_Box& iPart) { return !iPart.IsOut(iPoint); });
}

const std::vector<Bnd_Box>& TrimSewRun::BoxesOf(TargetEdge& ioEdge) const {
  // Made at the first call and kept with the edge, since many border edges may ask for the same
  // one.
  if (ioEdge.Parts.empty())
    ioEdge.Parts = BoxesAlong(ioEdge.Curve, ioEdge.From, ioEdge.To, _Tolerance + BRep_Tool::Tolerance(ioEdge.Shape));
  return ioEdge.Parts;
}

static gp_Vec WayOf(const Handle(Geom_Curve) & iCurve, double iParam) {
  const gp_Vec way = iCurve->DN(iParam, 1);
  // A zero vector tells that the curve has no direction there; FindPlainMeetings tests for it
  // before it asks for an angle.
  return way.Magnitude() > gp::Resolution() ? way.Normalized() : gp_Vec();
}

// Where two curves are nearest to each other, from a first guess on. False where that isn't settled soon.
static bool FindNearest(const Handle(Geom_Curve) (&iCurves)[2], const double (&iLow)[2], const double (&iHigh)[2],
                        double iPrecision, double (&ioParams)[2], double& oDistance) {
  constexpr int mostSteps = 12;
  for (int step = 0; step < mostSteps; step++) {
    gp_Pnt points[2];
    gp_Vec ways[2];
    for (int i : {0, 1}) iCurves[i]->D1(ioParams[i], points[i], ways[i]);
    const gp_Vec gap(points[0], points[1]);
    const double own = ways[0].SquareMagnitude(), other = ways[1].SquareMagnitude(), both = ways[0] * ways[1];
    // This is the product of both squared speeds times the squared sine of the angle between the
    // ways. The test below gives up at a sine of about 1e-6, where the division would run wild;
    // written with a negation, it also catches values that are no numbers.
    const double area = own * other - both * both;
    if (!(area > 1e-12 * own * other)) return false;
    const double before[2] = {ioParams[0], ioParams[1]};
    const auto move = [&](int iWhich, double iTo) { ioParams[iWhich] = std::clamp(iTo, iLow[iWhich], iHigh[iWhich]); };
    // One step of Newton's kind: both curves are replaced by their tangents, and the nearest
    // places of these two lines are taken. Each result is clamped to its curve's range.
    move(0, before[0] + (other * (gap * ways[0]) - both * (gap * ways[1])) / area);
    // Solved again for the second curve with the first one's move as it was after clamping.
    // Without clamping this gives the same as solving for both at once.
    move(1, before[1] + ((ioParams[0] - before[0]) * both - gap * ways[1]) / other);
    move(0, before[0] + ((ioParams[1] - before[1]) * both + gap * ways[0]) / own);  // where the other one has come to its end
    // Parameter steps times speed are lengths, so the precision is one in space, however the
    // curves are parametrized.
    if (std::abs(ioParams[0] - before[0]) * std::sqrt(own) + std::abs(ioParams[1] - before[1]) * std::sqrt(other) > iPrecision)
      continue;
    oDistance = iCurves[0]->Value(ioParams[0]).Distance(iCurves[1]->Value(ioParams[1]));
    return true;
  }
  return false;
}

// Parameters on both curves where they meet, as long as that is plain: wherever they come near each other both are almost
// straight and lie across. None where the engine has to tell, which takes it a hundred times as long.
std::optional<std::vector<TrimSewRun::Meeting>> TrimSewRun::FindPlainMeetings(const PartedCurve& iFirst,
                                                                              const PartedCurve& iSecond, double iReach) {
  constexpr double leastAngle = 0.5;  // more than both bend
  const Handle(Geom_Curve) curves[2] = {iFirst.Curve, iSecond.Curve};
  const double low[2] = {iFirst.From, iSecond.From}, high[2] = {iFirst.To, iSecond.To};
  const double length[2] = {(iFirst.To - iFirst.From) / static_cast<double>(iFirst.Parts.size()),
                            (iSecond.To - iSecond.From) / static_cast<double>(iSecond.Parts.size())};
  std::vector<Meeting> meetings;
  for (std::size_t i = 0; i < iFirst.Parts.size(); i++)
    for (std::size_t j = 0; j < iSecond.Parts.size(); j++) {
      if (iFirst.Parts[i].IsOut(iSecond.Parts[j])) continue;
      // The search starts in the middle of both parts but may move over the whole curves, so it
      // can end in another part than it began in.
      const double start[2] = {low[0] + static_cast<double>(i) * length[0], low[1] + static_cast<double>(j) * length[1]};
      double params[2] = {start[0] + length[0] / 2, start[1] + length[1] / 2}, bend = 0, distance = 0;
      gp_Vec ways[2];
      for (const int which : {0, 1}) {
        ways[which] = WayOf(curves[which], params[which]);
        for (const double end : {start[which], start[which] + length[which]}) {
          const gp_Vec way = WayOf(curves[which], std::min(end, high[which]));
          if (way.Magnitude() == 0 || ways[which].Magnitude() == 0) return {};
          bend = std::max(bend, way.Angle(ways[which]));
        }
      }
      const double angle = ways[0].Angle(ways[1]);
      // With a bend of 0.1 the ways must be at least 0.7 radians apart, from either direction, or
      // the pair is left to the slower methods. Then the parts can't become parallel within their
      // boxes, and one meeting for each pair is enough.
      if (std::min(angle, M_PI - angle) < leastAngle + 2 * bend) return {};
      if (!FindNearest(curves, low, high, 1e-3 * iReach, params, distance)) return {};
      // A meeting near the seam of two parts is found from both, and would otherwise be listed
      // twice.
      const auto isKnown = [&](const Meeting& iKnown) {
        return curves[0]->Value(iKnown.Params[0]).Distance(curves[0]->Value(params[0])) < 0.1 * iReach;
      };
      if (distance <= iReach && std::ranges::none_of(meetings, isKnown)) meetings.push_back({{params[0], params[1]}});
    }
  return meetings;
}

namespace {

// How far places of one curve are from another one that runs beside it.
class CurveBeside {
 public:
  struct Spot {
    double Param, Foot, Distance, Slope;  // by which the distance may change, as a part of the length
  };
  CurveBeside(const Handle(Geom_Curve) & iCurve, const Handle(Geom_Curve) & iOther, double iLow, double iHigh)
      : _Curve(iCurve), _Other(iOther), _Low(iLow), _High(iHigh) {}
  // From a first guess at the foot on. None where that isn't settled soon.
  std::optional<Spot> LookAt(double iParam, double iGuess) const {
    constexpr int mostSteps = 8;
    gp_Pnt point, foot;
    gp_Vec way, along;
    _Curve->D1(iParam, point, way);
    double at = iGuess;
    for (int step = 0; step < mostSteps; step++) {
      _Other->D1(at, foot, along);
      const double before = at, square = along.SquareMagnitude();
      if (!(square > 0 && way.SquareMagnitude() > 0)) return {};
      // The foot moves by the gap's share along the other curve's tangent. It is clamped, so
      // beyond an end the distance is that to the end itself.
      at = std::clamp(at + gp_Vec(foot, point) * along / square, _Low, _High);
      if (std::abs(at - before) * std::sqrt(square) > 1e-3 * point.Distance(foot) + 1e-9) continue;
      const bool isAtEnd = at == _Low || at == _High;
      // At an end the foot can't follow, so the distance may change by the whole length gone.
      // Elsewhere the angle counts: parallel ways give 0.05, an angle of 0.1 about 0.2, and 1 is
      // the most.
      const double slope = isAtEnd ? 1 : std::min(1.0, 0.05 + 1.5 * std::sin(way.Angle(along)));
      return Spot{iParam, at, point.Distance(_Other->Value(at)), slope};
    }
    return {};
  }
  // Between two places on the same side of the other curve: where both are parallel. When they overlap there by less than the
  // tolerance they cross before and behind it, too, and a vertex at one of these would leave the other crossing.
  std::optional<Spot> FindTouch(const Spot& iFrom, const Spot& iTo) const {
    constexpr int halvings = 40;
    const auto gapAt = [&](const Spot& iSpot) { return gp_Vec(_Other->Value(iSpot.Foot), _Curve->Value(iSpot.Param)); };
    const gp_Vec side = gapAt(iFrom);
    // On opposite sides the curves cross somewhere between, and there is no touch to look for; the
    // caller then seeks the nearest place instead.
    if (side * gapAt(iTo) <= 0) return {};
    const auto comesNearer = [&](const Spot& iSpot) {
      const gp_Vec way = WayOf(_Curve, iSpot.Param), along = WayOf(_Other, iSpot.Foot);
      // What remains of the way without its share along the other curve points across; against the
      // gap it means coming nearer.
      return (way - (way * along) * along) * side < 0;
    };
    // Halving needs a change from nearing to leaving. It keeps that change between low and high
    // all the time.
    if (!comesNearer(iFrom) || comesNearer(iTo)) return {};
    Spot low = iFrom, high = iTo;
    for (int i = 0; i < halvings; i++) {
      const std::optional<Spot> middle = LookAt((low.Param + high.Param) / 2, (low.Foot + high.Foot) / 2);
      if (!middle) return {};
      (comesNearer(*middle) ? low : high) = *middle;
    }
    return low;
  }
  double GetLength(const Spot& iFrom, const Spot& iTo) const {  // of a part that is almost straight
    // The chord is a little shorter than the curve, and the addition makes up for a slight bend.
    return 1.1 * _Curve->Value(iFrom.Param).Distance(_Curve->Value(iTo.Param));
  }

 private:
  // Only references to the handles are kept, so the curves given to the constructor must outlive
  // this object.
  const Handle(Geom_Curve) & _Curve;
  const Handle(Geom_Curve) & _Other;
  double _Low, _High;
};

}  // namespace

// The same where they run beside each other for a while. Where that is so from an end of the first one on nothing is told.
std::optional<std::vector<TrimSewRun::Meeting>> TrimSewRun::FindMeetingsBeside(const PartedCurve& iFirst,
                                                                               const PartedCurve& iSecond, double iReach) {
  using Spot = CurveBeside::Spot;
  constexpr int mostSpots = 200;
  const CurveBeside beside(iFirst.Curve, iSecond.Curve, iSecond.From, iSecond.To);
  const double length = (iFirst.To - iFirst.From) / static_cast<double>(iFirst.Parts.size()),
               other = (iSecond.To - iSecond.From) / static_cast<double>(iSecond.Parts.size());
  std::vector<Spot> spots;  // in their order
  const auto isNear = [&](const Spot& iSpot) { return iSpot.Distance <= iReach; };
  // Halves a stretch until it is surely apart, or short enough to be judged by its ends. It gets
  // itself as an argument to call itself. False means that it took too many spots or that a foot
  // wasn't settled, and the whole search is then undecided.
  const auto look = [&](const auto& iSelf, const Spot& iFrom, const Spot& iTo) -> bool {
    if (spots.size() > mostSpots) return false;
    const double way = beside.GetLength(iFrom, iTo);
    // Within the stretch the distance can't fall below half of this sum. With a reach of 1,
    // distances of 3 at both ends, a slope of 0.2 and a way of 10 it is 6 - 2 = 4, more than 2, so
    // the curves stay apart.
    const bool isApart = iFrom.Distance + iTo.Distance - std::max(iFrom.Slope, iTo.Slope) * way > 2 * iReach;
    // Stretches up to four times the reach aren't halved further. Where both ends are near, up to
    // a hundred times the reach is taken as near throughout, which spares spots where the curves
    // run together.
    if (!isApart && way > 4 * iReach && !(isNear(iFrom) && isNear(iTo) && way < 100 * iReach)) {
      const std::optional<Spot> middle = beside.LookAt((iFrom.Param + iTo.Param) / 2, (iFrom.Foot + iTo.Foot) / 2);
      return middle && iSelf(iSelf, iFrom, *middle) && iSelf(iSelf, *middle, iTo);
    }
    // Only the far end is added, as the near one is in the list already; so the spots stay in
    // order along the first curve.
    spots.push_back(iTo);
    return true;
  };
  for (std::size_t i = 0; i < iFirst.Parts.size(); i++) {
    const double from = iFirst.From + static_cast<double>(i) * length;
    std::optional<Spot> start;
    for (std::size_t j = 0; j < iSecond.Parts.size(); j++) {
      if (iFirst.Parts[i].IsOut(iSecond.Parts[j])) continue;
      // The foot search finds only the nearest place around its guess, so it is started from each
      // part of the second curve whose box is met, and the best one counts.
      const std::optional<Spot> spot = beside.LookAt(from, iSecond.From + (static_cast<double>(j) + 0.5) * other);
      if (!spot) return {};
      if (!start || spot->Distance < start->Distance) start = spot;
    }
    if (!start) continue;
    const std::optional<Spot> end = beside.LookAt(std::min(from + length, iFirst.To), start->Foot);
    spots.push_back(*start);
    if (!end || !look(look, *start, *end)) return {};
  }
  std::vector<Meeting> meetings;
  const Handle(Geom_Curve) curves[2] = {iFirst.Curve, iSecond.Curve};
  const double low[2] = {iFirst.From, iSecond.From}, high[2] = {iFirst.To, iSecond.To};
  for (auto first = std::ranges::find_if(spots, isNear); first != spots.end();) {
    const auto last = std::find_if_not(first, spots.end(), isNear);
    // A row of near spots that reaches an end of the first curve adds no meeting, yet the answer
    // counts as settled, and FindMeetings doesn't go on to the engine.
    if (first->Param > iFirst.From && std::prev(last)->Param < iFirst.To) {
      const Spot& nearest =
          *std::min_element(first, last, [](const Spot& iOne, const Spot& iOther) { return iOne.Distance < iOther.Distance; });
      double params[2] = {nearest.Param, nearest.Foot}, distance = 0;
      // A whole row of near spots yields one meeting: the touch if there is one, else the
      // crossing, sought from the nearest spot. Where the curves are too parallel for FindNearest,
      // the engine has to decide.
      if (const std::optional<Spot> touch = beside.FindTouch(*first, *std::prev(last)))
        params[0] = touch->Param, params[1] = touch->Foot;
      else if (!FindNearest(curves, low, high, 1e-3 * iReach, params, distance))
        return {};
      meetings.push_back({{params[0], params[1]}});
    }
    first = std::find_if(last, spots.end(), isNear);
  }
  return meetings;
}

std::vector<TrimSewRun::Meeting> TrimSewRun::FindMeetings(const PartedCurve& iFirst, const PartedCurve& iSecond) const {
  // Both edges may be off by their own tolerances, on top of the one for the run.
  const double reach = _Tolerance + BRep_Tool::Tolerance(iFirst.Edge) + BRep_Tool::Tolerance(iSecond.Edge);
  if (const std::optional<std::vector<Meeting>> plain = FindPlainMeetings(iFirst, iSecond, reach)) return *plain;
  if (const std::optional<std::vector<Meeting>> along = FindMeetingsBeside(iFirst, iSecond, reach)) return *along;
  std::vector<Meeting> meetings;
  IntTools_EdgeEdge crossing(iFirst.Edge, iSecond.Edge);
  crossing.SetFuzzyValue(_Tolerance);
  crossing.Perform();
  if (!crossing.IsDone()) return meetings;
  for (const IntTools_CommonPrt& part : crossing.CommonParts())
    if (part.Type() == TopAbs_VERTEX) meetings.push_back({{part.VertexParameter1(), part.VertexParameter2()}});
  return meetings;
}

// Parameters at which a border edge crosses edges of the target or passes its vertices.
std::vector<double> TrimSewRun::FindCuts(const Border& iBorder) {
  ZorGoOn();
  double from = 0, to = 0;
  const Handle(Geom_Curve) curve = BRep_Tool::Curve(iBorder.Shape, from, to);
  std::vector<double> cuts;
  const gp_Pnt first = curve->Value(from), last = curve->Value(to);
  const auto add = [&](double iParam, double iReach) {
    const gp_Pnt point = curve->Value(iParam);
    const auto isNear = [&](const gp_Pnt& iOther, double iAway) { return point.Distance(iOther) < 2 * iAway; };
    // Cuts closer to an end than twice the reach are dropped, as they would leave a tiny piece
    // between two vertices that both belong to the same place.
    if (iParam <= from || iParam >= to || isNear(first, std::max(iReach, ReachOf(TopExp::FirstVertex(iBorder.Shape)))) ||
        isNear(last, std::max(iReach, ReachOf(TopExp::LastVertex(iBorder.Shape)))))
      return;
    // The same place can come up from a vertex and from each edge that ends there. The first one
    // stays, and vertices are asked first.
    if (std::ranges::none_of(cuts, [&](double iCut) { return isNear(curve->Value(iCut), _Tolerance); })) cuts.push_back(iParam);
  };
  // A border that follows an edge within the tolerance, or leaves it at its own end by a small angle, may cross it anywhere
  // there; that means nothing.
  const auto runsAlong = [&](const TargetEdge& iEdge, double iParam) {
    const auto isNear = [&](double iOther) {
      double foot = 0;
      return FootOn(iEdge, curve->Value(iOther), foot) < ReachOf(iEdge);
    };
    // A parameter step that is about 50 tolerances long in space; the lower limit keeps a
    // vanishing derivative from dividing by zero.
    const double step = 50 * _Tolerance / std::max(curve->DN(iParam, 1).Magnitude(), 1e-12);
    if (isNear(std::max(from, iParam - step)) && isNear(std::min(to, iParam + step))) return true;
    // The small angle at an end: the end itself and the middle of the way to it are both within
    // reach of the edge.
    return (isNear(from) && isNear((from + iParam) / 2)) || (isNear(to) && isNear((to + iParam) / 2));
  };

  Bnd_Box box = BoxOf(curve, from, to);
  box.Enlarge(_Tolerance);
  const std::vector<Bnd_Box> parts = BoxesAlong(curve, from, to, _Tolerance + BRep_Tool::Tolerance(iBorder.Shape));
  const PartedCurve own{iBorder.Shape, curve, from, to, parts};
  const ZorMathBox round = FromEngine(box);
  // The tree counts from 0, the shape map from 1.
  for (const int vertex : _VertexBoxes.FindMeeting(round)) {
    const gp_Pnt point = PointOf(_VertexMap(vertex + 1));
    double param = 0;
    if (MayMeet(parts, point) && FootOn(curve, from, to, point, param) <= _Tolerance) add(param, _Tolerance);
  }
  for (const int near : _NearEdgeBoxes.FindMeeting(round)) {
    TargetEdge& edge = _Edges[_NearEdges[near]];
    // BoxesOf also fills edge.Parts, which is handed on below. With an empty list
    // FindPlainMeetings would answer that nothing meets.
    if (!MayMeet(parts, BoxesOf(edge))) continue;
    for (const Meeting& meeting : FindMeetings(own, {edge.Shape, edge.Curve, edge.From, edge.To, edge.Parts}))
      if (!runsAlong(edge, meeting.Params[0])) add(meeting.Params[0], ReachOf(edge));
  }
  for (const double param : FindCutsBeyond(iBorder, box, own)) add(param, _Tolerance);
  // CutBorder goes from one parameter to the next and needs them to increase.
  std::ranges::sort(cuts);
  return cuts;
}

// Of a ray.
static bool MayMeet(const gp_Pnt& iEnd, const gp_Dir& iWay, const ZorMathBox& iBox) {
  return PassesThroughBox({iEnd, iWay}, 0, 1e300, ToEngine(iBox.GetLow()).XYZ(), ToEngine(iBox.GetHigh()).XYZ());
}

// Where faces share one surface, a border that runs outside them must change from one to the other where their common edge, drawn
// out, reaches it.
std::vector<double> TrimSewRun::FindCutsBeyond(const Border& iBorder, const Bnd_Box& iBox, const PartedCurve& iCurve) {
  std::vector<double> cuts;
  // Both surfaces first: to look into a face with many holes takes longer.
  const auto liesBeyond = [&](const std::vector<int>& iFaces, const gp_Pnt& iPoint) {
    std::vector<gp_Pnt2d> places;
    for (const int face : iFaces) {
      ReadSurface(_Faces[face]);
      if (!_Faces[face].Poles.IsVoid() && _Faces[face].Poles.IsOut(iPoint)) return false;
      places.push_back(_Faces[face].Surface->ValueOfUV(iPoint, 1e-7));
      if (_Faces[face].Surface->Value(places.back()).Distance(iPoint) > _Tolerance) return false;
    }
    // It is enough for one of the faces to hold the point, inside or on its border, to drop it:
    // there the border is within a face, and the edge isn't prolonged.
    for (std::size_t i = 0; i < places.size(); i++)
      if (!IsOutside(_Faces[iFaces[i]], places[i])) return false;
    return true;
  };
  // FindRays fills the Rays of the borders in _Borders, so iBorder has to be one of these, as it
  // is when CutBorder calls. A copy would still have none after the first call.
  if (_Rays.empty()) FindRays();
  for (const int near : iBorder.Rays) {
    Ray& ray = _Rays[near];
    const TargetEdge& edge = _Edges[ray.Edge];
    const auto circle = Handle(Geom_Circle)::DownCast(edge.Curve);  // goes on as such
    if (circle.IsNull() &&
        std::ranges::none_of(iCurve.Parts, [&](const Bnd_Box& iPart) { return MayMeet(ray.End, ray.Way, FromEngine(iPart)); }))
      continue;
    // Asked only after the boxes were met, and kept with the ray for other borders that it
    // reaches.
    if (!ray.IsSmooth) ray.IsSmooth = IsSmooth(edge, ray.IsAtEnd);
    if (!*ray.IsSmooth) continue;
    Bnd_Box whole = iBox;
    whole.Add(ray.End);
    // The diagonal of a box around the border and the ray's end: no point of the border is farther
    // from that end.
    const double length = std::sqrt(whole.SquareExtent());
    Handle(Geom_Curve) way = new Geom_Line(ray.End, ray.Way);
    double from = 0, to = length;
    if (!circle.IsNull()) {
      way = circle;
      // The length turned into an angle, but a quarter turn at most: with a radius of 10 a length
      // of 5 gives 0.5, and one of 50 gives half of pi instead of 5.
      const double angle = std::min(M_PI / 2, length / circle->Radius());
      from = ray.IsAtEnd ? edge.To : edge.From - angle;
      to = from + angle;
    }
    TopoDS_Edge line;
    _Builder.MakeEdge(line, way, Precision::Confusion());
    _Builder.Add(line, BRepBuilderAPI_MakeVertex(way->Value(from)).Vertex());
    _Builder.Add(line, BRepBuilderAPI_MakeVertex(way->Value(to)).Vertex().Reversed());
    _Builder.Range(line, from, to);
    for (const Meeting& meeting : FindMeetings(iCurve, {line, way, from, to, BoxesAlong(way, from, to, 2 * _Tolerance)})) {
      const gp_Pnt point = way->Value(meeting.Params[1]);
      // A meeting at the ray's own end is that of the vertex there, which FindCuts has tried
      // already.
      if (point.Distance(ray.End) > _Tolerance && liesBeyond(edge.Faces, point)) cuts.push_back(meeting.Params[0]);
    }
  }
  return cuts;
}

void TrimSewRun::FindRays() {
  for (int index = 0; index < int(_Edges.size()); index++) {
    const TargetEdge& edge = _Edges[index];
    // Only an edge between exactly two faces can be drawn out as their common border; IsSmooth
    // relies on there being two.
    if (edge.Faces.size() != 2 || edge.Curve.IsNull()) continue;
    for (const bool isAtEnd : {false, true}) {
      gp_Pnt end;
      gp_Vec outwards;
      edge.Curve->D1(isAtEnd ? edge.To : edge.From, end, outwards);
      // Without a derivative there is no direction to go on in, and gp_Dir can't be made from a
      // zero vector. At its start the curve runs inwards, so the way is reversed there.
      if (outwards.Magnitude() >= gp::Resolution())
        _Rays.push_back({index, isAtEnd, end, gp_Dir(isAtEnd ? outwards : outwards.Reversed()), {}});
    }
  }
  std::vector<ZorMathBox> borders;
  for (const Border& border : _Borders) {
    double from = 0, to = 0;
    const Handle(Geom_Curve) curve = BRep_Tool::Curve(border.Shape, from, to);
    borders.push_back(FromEngine(BoxOf(curve, from, to)));
    borders.back().Inflate(_Tolerance);
  }
  const ZorBoxTree tree(borders);
  for (std::size_t ray = 0; ray < _Rays.size(); ray++)
    tree.Visit([&](const ZorMathBox& iBox, int iBorder) {
      const bool mayMeet = MayMeet(_Rays[ray].End, _Rays[ray].Way, iBox);
      // Borders keep the index of a ray, so _Rays must not be reordered afterwards.
      if (mayMeet && iBorder >= 0) _Borders[iBorder].Rays.push_back(static_cast<int>(ray));
      return mayMeet;
    });
}

// Whether both faces have one normal at the end of their common edge.
bool TrimSewRun::IsSmooth(const TargetEdge& iEdge, bool iIsEnd) const {
  gp_Vec normals[2];
  for (const int side : {0, 1}) {
    const TopoDS_Face& face = _Faces[iEdge.Faces[side]].Shape;
    double low = 0, high = 0;
    const Handle(Geom2d_Curve) curve = BRep_Tool::CurveOnSurface(iEdge.Shape, face, low, high);
    if (curve.IsNull()) return false;
    const gp_Pnt2d place = curve->Value(iIsEnd ? high : low);
    gp_Pnt point;
    gp_Vec u, v;
    BRep_Tool::Surface(face)->D1(place.X(), place.Y(), point, u, v);
    normals[side] = u ^ v;
    if (normals[side].Magnitude() < gp::Resolution()) return false;
  }
  // Opposite normals count as parallel too, so it doesn't matter which way the two surfaces are
  // turned.
  return normals[0].IsParallel(normals[1], 1e-4);
}

const std::vector<double>& TrimSewRun::FindCutsOnce(const Border& iBorder, TrimSewCuts& ioKnown) {
  // The copy's edges are new in each run. The cuts are therefore kept under the caller's edges,
  // which stay the same when the tool comes again.
  if (_Originals.IsEmpty())
    for (const TopoDS_Shape& edge : EdgesIn(_Original)) _Originals.Bind(_ToolCopy.ModifiedShape(edge), edge);
  const TopoDS_Shape& original = _Originals.Find(iBorder.Shape);
  if (!ioKnown.IsBound(original)) ioKnown.Bind(original, FindCuts(iBorder));
  return ioKnown.Find(original);
}

void TrimSewRun::CutBorder() {
  // The new list is built aside, because the loop and FindCuts refer to elements of _Borders.
  std::vector<Border> cut;
  for (const Border& border : _Borders) {
    double low = 0, high = 0;
    BRep_Tool::Range(border.Shape, low, high);
    // The engine writes beyond its arrays there, or never ends.
    if (high - low <= Precision::PConfusion()) return Refuse("border without length", border.Shape);
    const std::vector<double> params = _Options.Cuts ? FindCutsOnce(border, *_Options.Cuts) : FindCuts(border);
    if (params.empty()) {
      cut.push_back(border);
      continue;
    }
    const Handle(Geom_Curve) curve = BRep_Tool::Curve(border.Shape, low, high);
    std::vector<TopoDS_Edge> parts;
    TopoDS_Vertex start = TopExp::FirstVertex(border.Shape);
    // A range from 0 to 10 with cuts at 3 and 7 becomes three parts, 0 to 3, 3 to 7 and 7 to 10.
    // Neighbours share the new vertex between them, and the outer ends keep the old ones.
    for (const double param : params) {
      TopoDS_Vertex vertex;
      _Builder.MakeVertex(vertex, curve->Value(param), BRep_Tool::Tolerance(border.Shape));
      parts.push_back(PartOf(border.Shape, low, param, start, vertex));
      start = vertex;
      low = param;
    }
    parts.push_back(PartOf(border.Shape, low, high, start, TopExp::LastVertex(border.Shape)));
    ReplaceInTool(border.Shape, parts);
    TopTools_ListOfShape exchanged;
    for (const TopoDS_Edge& part : parts) {
      exchanged.Append(part);
      // The last part ends in the old vertex, which has an image of its own. So three parts are
      // listed with two vertices.
      if (!part.IsSame(parts.back())) exchanged.Append(TopExp::LastVertex(part));
      cut.push_back({part, border.Sign, border.Owner});
    }
    _Exchanged.Bind(border.Shape, exchanged);
  }
  _Borders = cut;
}

// An end of the border near a vertex of the target becomes that vertex, one near an edge cuts it.
void TrimSewRun::PlaceEnds() {
  // Neighbouring border edges share their ends, and the map makes sure that each is placed once.
  // It also holds them while the loop changes _Borders.
  TopTools_IndexedMapOfShape ends;
  for (const Border& border : _Borders) TopExp::MapShapes(border.Shape, TopAbs_VERTEX, ends);
  for (int i = 1; i <= ends.Size(); i++) {
    const TopoDS_Vertex end = TopoDS::Vertex(ends(i).Oriented(TopAbs_FORWARD));
    const gp_Pnt point = PointOf(end);
    const double reach = ReachOf(end);
    Bnd_Box box;
    box.Set(point);
    box.Enlarge(reach);
    double nearest = reach;
    TopoDS_Vertex known;
    for (const int vertex : _VertexBoxes.FindMeeting(FromEngine(box)))
      if (const double distance = point.Distance(PointOf(_VertexMap(vertex + 1))); distance <= nearest) {
        nearest = distance;
        known = TopoDS::Vertex(_VertexMap(vertex + 1).Oriented(TopAbs_FORWARD));
      }
    if (!known.IsNull()) {
      ReplaceInTool(end, known);
      // The vertex of the target takes over the part of the corner, as the tool's own one is no
      // longer in it.
      if (_Corners.Contains(end)) _Corners.Add(known);
      TopTools_ListOfShape exchanged;
      exchanged.Append(known);
      _Exchanged.Bind(end, exchanged);
      continue;
    }
    box.Enlarge(edgeReach * _Tolerance);
    const auto isOut = [&](const Bnd_Box& iPart) { return iPart.IsOut(box); };
    nearest = 1e300;
    int cut = -1;
    double at = 0;
    for (const int near : _NearEdgeBoxes.FindMeeting(FromEngine(box))) {
      const int edge = _NearEdges[near];
      if (std::ranges::all_of(BoxesOf(_Edges[edge]), isOut)) continue;
      double param = 0;
      const double distance = FootOn(_Edges[edge], point, param);
      // An edge counts within the larger of both reaches, and only if it isn't farther than the
      // best one so far. Vertices were tried before and win even where an edge is nearer.
      if (distance > std::min(nearest, std::max(reach, ReachOf(_Edges[edge])))) continue;
      nearest = distance;
      cut = edge;
      at = param;
    }
    if (cut >= 0 && JoinsCutBeside(end, _Edges[cut], at)) continue;
    if (cut >= 0) {
      _Edges[cut].Cuts.emplace_back(at, end);
      Cover(end, _Edges[cut].Curve->Value(at));
    }
    // Records the edge that the end cuts, or -1 where it lies on none. Ends that became a vertex
    // of the target or joined an earlier cut have left the loop before and get no entry.
    _EndEdges.Bind(end, cut);
  }
}

// Where a border edge shorter than the tolerance has both its ends on one edge of the target, at the same place, nothing is left
// of it: its ends become one. Else it would run out from there and back again.
bool TrimSewRun::JoinsCutBeside(const TopoDS_Vertex& iEnd, const TargetEdge& iEdge, double iParam) {
  const gp_Pnt place = iEdge.Curve->Value(iParam);
  for (const auto& [param, vertex] : iEdge.Cuts) {
    // The places on the edge must almost coincide, while the vertices themselves may be a whole
    // tolerance apart.
    if (place.Distance(iEdge.Curve->Value(param)) > 0.1 * _Tolerance || PointOf(iEnd).Distance(PointOf(vertex)) > _Tolerance)
      continue;
    const auto isBetween = [&, &other = vertex](const Border& iBorder) {
      const TopoDS_Vertex first = TopExp::FirstVertex(iBorder.Shape), last = TopExp::LastVertex(iBorder.Shape);
      return (first.IsSame(iEnd) && last.IsSame(other)) || (first.IsSame(other) && last.IsSame(iEnd));
    };
    const auto border = std::ranges::find_if(_Borders, isBetween);
    // Two ends at one place without a border edge between them are no such case, and both cuts
    // stay.
    if (border == _Borders.end()) continue;
    ReplaceInTool(border->Shape, {});
    _Exchanged.Bind(border->Shape, {});
    _Borders.erase(border);
    Cover(vertex, PointOf(iEnd));
    ReplaceInTool(iEnd, vertex);
    TopTools_ListOfShape exchanged;
    exchanged.Append(vertex);
    _Exchanged.Bind(iEnd, exchanged);
    return true;
  }
  return false;
}

void TrimSewRun::CutTargetEdges() {
  for (std::size_t i = 0; i < _Edges.size(); i++) {
    TargetEdge& edge = _Edges[i];
    // The pieces of one edge lie side by side in _Pieces, in the direction of its curve, so the
    // first index and the count are enough to find them.
    edge.FirstPiece = static_cast<int>(_Pieces.size());
    edge.PieceCount = static_cast<int>(edge.Cuts.size()) + 1;
    const auto add = [&](const TopoDS_Edge& iShape, const TopoDS_Vertex& iStart, const TopoDS_Vertex& iEnd) {
      _Pieces.push_back({iShape, static_cast<int>(i), iStart, iEnd, edge.Curve.IsNull()});
      if (edge.IsFree()) _Free.Add(iShape);
    };
    TopoDS_Vertex start, last;
    TopExp::Vertices(edge.Shape, start, last);
    if (edge.Cuts.empty()) {
      // An uncut edge goes on as the same object, which WriteImages counts on when it writes no
      // image for it.
      add(edge.Shape, start, last);
      continue;
    }
    // PlaceEnds adds cuts in the order of the border's ends. Cuts at 7 and 2 on a range from 0 to
    // 10 must give pieces from 0 to 2, 2 to 7 and 7 to 10.
    std::ranges::sort(edge.Cuts, {}, [](const auto& iCut) { return iCut.first; });
    double low = edge.From;
    for (const auto& [param, vertex] : edge.Cuts) {
      add(PartOf(edge.Shape, low, param, start, vertex), start, vertex);
      low = param;
      start = vertex;
    }
    add(PartOf(edge.Shape, low, edge.To, start, last), start, last);
  }
  for (const int edge : _NearEdges)
    for (int p = _Edges[edge].FirstPiece; p < _Edges[edge].FirstPiece + _Edges[edge].PieceCount; p++)
      for (const TopoDS_Vertex& end : {_Pieces[p].Start, _Pieces[p].End}) {
        if (end.IsNull()) continue;
        if (!_EdgesAt.IsBound(end)) _EdgesAt.Bind(end, {});
        std::vector<int>& edges = _EdgesAt.ChangeFind(end);
        // All pieces of an edge are gone through in a row, so a look at the last entry is enough
        // to list the edge once at a vertex that two of its pieces share.
        if (edges.empty() || edges.back() != edge) edges.push_back(edge);
      }
}
