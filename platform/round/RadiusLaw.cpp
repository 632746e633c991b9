/*
 * Finds how a ball's radius must vary along its way to have given sizes at given places, and rolls
 * it so. Vertices with sizes become points with a direction; a strip is rolled, the lengths at
 * which it passes those points become knots, and the law through them sizes the next roll. As the
 * way depends on the radius in turn, this repeats until the lengths hardly change. The law gives
 * the radius with its first and second derivative by length, which is 0 where the ball sets out.
 */
#include "round/RadiusLaw.h"

#include <BRepAdaptor_Curve.hxx>
#include <BRep_Tool.hxx>
#include <TopTools_MapOfShape.hxx>
#include <TopoDS_Iterator.hxx>
#include <algorithm>
#include <cmath>
#include <numeric>
#include <utility>

// As steep at a knot as the law may be without passing beyond its neighbours.
static double SlopeBetween(double iBefore, double iBehind) {
  // The harmonic mean: 1 and 3 give 1.5. Where the signs differ or one slope is 0 the law is
  // level, and the sum below the line can't be 0.
  return iBefore * iBehind > 0 ? 2 * iBefore * iBehind / (iBefore + iBehind) : 0;
}

RadiusLaw::RadiusLaw(std::vector<Knot> iKnots, bool iIsLinear, double iPeriod) : _IsLinear(iIsLinear), _Period(iPeriod) {
  // At least one knot is needed, and no two at the same length, since slopes divide by the
  // distance. A ring repeats its first knot one period on; a single knot becomes a constant piece
  // of length 1.
  std::ranges::stable_sort(iKnots, {}, &Knot::Length);
  if (_Period > 0) iKnots.push_back({iKnots[0].Length + _Period, iKnots[0].Radius});
  if (iKnots.size() == 1) iKnots.push_back({iKnots[0].Length + 1, iKnots[0].Radius});
  const std::size_t count = iKnots.size() - 1;
  const auto slopeOf = [&](std::size_t iPiece) {
    return (iKnots[iPiece + 1].Radius - iKnots[iPiece].Radius) / (iKnots[iPiece + 1].Length - iKnots[iPiece].Length);
  };
  for (std::size_t k = 0; k < count; ++k) {
    Piece& piece = _Pieces.emplace_back(Piece{iKnots[k], iKnots[k + 1], {0, 0}, {0, 0}});
    const double length = piece.To.Length - piece.From.Length, own = slopeOf(k);
    // Only a way without a period has open ends. The modulo below lets a ring's first piece look
    // back at its last.
    const bool isOpen[2] = {k == 0 && _Period == 0, k + 1 == count && _Period == 0};
    for (const int end : {0, 1}) {
      if (isOpen[end]) continue;
      piece.Slopes[end] =
          end == 0 ? SlopeBetween(slopeOf((k + count - 1) % count), own) : SlopeBetween(own, slopeOf((k + 1) % count));
      // At most a third each, so a straight middle is left. A bend has the mean slope of its two
      // ends, from which the middle's follows: length 6, own slope 1 and one bend of 2 from slope
      // 0.5 give (6 - 0.5) / (6 - 1) = 1.1, and 1.6 + 4.4 makes 6 again.
      piece.Bends[end] = std::min(length / 3, piece.From.Radius + piece.To.Radius);
    }
    // What the bends miss, the middle makes up for.
    piece.Slope = (own * length - (piece.Bends[0] * piece.Slopes[0] + piece.Bends[1] * piece.Slopes[1]) / 2) /
                  (length - (piece.Bends[0] + piece.Bends[1]) / 2);
    for (const int end : {0, 1})
      if (isOpen[end] && _IsLinear) piece.Slopes[end] = piece.Slope;
  }
}

BallSize RadiusLaw::operator()(double iLength) const {
  const double first = _Pieces.front().From.Length, last = _Pieces.back().To.Length;
  // Brought into the first period: with first = 2 and a period of 10, 25 becomes 5 and -1 becomes
  // 9.
  const double at = _Period > 0 ? iLength - _Period * std::floor((iLength - first) / _Period) : iLength;
  // Past the ends it goes on, and levels out before it has changed by half.
  const auto goOn = [](double iRadius, double iSlope, double iBeyond) {
    // The tanh keeps the radius between a half and one and a half of the end's: from 2 with slope
    // 0.5, a length of 2 beyond, it is 2 + tanh(1) = 2.76.
    const double most = iRadius / 2, turn = std::tanh(iSlope * iBeyond / most), slope = iSlope * (1 - turn * turn);
    return BallSize{iRadius + most * turn, slope, -2 * turn * slope * iSlope / most};
  };
  if (at < first) return goOn(_Pieces.front().From.Radius, _Pieces.front().Slopes[0], at - first);
  if (at > last) return goOn(_Pieces.back().To.Radius, _Pieces.back().Slopes[1], at - last);
  const auto piece = std::ranges::find_if(_Pieces, [at](const Piece& iPiece) { return at <= iPiece.To.Length; });
  return Evaluate(*piece, at);
}

BallSize RadiusLaw::Evaluate(const Piece& iPiece, double iAt) const {
  const double length = iPiece.To.Length - iPiece.From.Length;
  const double(&slopes)[2] = iPiece.Slopes;
  if (!_IsLinear) {  // of the fifth degree, without swell at the knots
    // As t runs from 0 to 1, the derivatives are divided by the length once and twice. The second
    // is 0 at both ends, so neighbouring pieces join without a jump. From 1 to 3 with level ends,
    // t = 0.5 gives 2.
    const double t = (iAt - iPiece.From.Length) / length, change = iPiece.To.Radius - iPiece.From.Radius;
    const double a = slopes[0] * length, b = slopes[1] * length, t2 = t * t, t3 = t2 * t, t4 = t3 * t, t5 = t4 * t;
    return {
        iPiece.From.Radius + change * (10 * t3 - 15 * t4 + 6 * t5) + a * (t - 6 * t3 + 8 * t4 - 3 * t5) +
            b * (-4 * t3 + 7 * t4 - 3 * t5),
        (change * (30 * t2 - 60 * t3 + 30 * t4) + a * (1 - 18 * t2 + 32 * t3 - 15 * t4) + b * (-12 * t2 + 28 * t3 - 15 * t4)) /
            length,
        (change * (60 * t - 180 * t2 + 120 * t3) + a * (-36 * t + 96 * t2 - 60 * t3) + b * (-24 * t + 84 * t2 - 60 * t3)) /
            (length * length)};
  }
  // From the nearer end: bent, then straight.
  const bool isFirst = iAt - iPiece.From.Length <= length / 2;
  const int end = isFirst ? 0 : 1;
  const double way = isFirst ? 1 : -1, bend = iPiece.Bends[end], turn = iPiece.Slope - slopes[end];
  const double in = isFirst ? iAt - iPiece.From.Length : iPiece.To.Length - iAt;
  const double from = isFirst ? iPiece.From.Radius : iPiece.To.Radius;
  // The whole bend adds its mean slope times its length. An open end has a bend of 0 and always
  // returns here, so nothing is divided by that below.
  if (in >= bend) return {from + way * (slopes[end] * bend + turn * bend / 2 + iPiece.Slope * (in - bend)), iPiece.Slope, 0};
  const double t = in / bend;
  // The slope changes by 3t^2 - 2t^3, of which the radius takes the integral; the swell, with t -
  // t^2, is 0 at both ends of the bend.
  return {from + way * (slopes[end] * in + turn * bend * (t * t * t - t * t * t * t / 2)),
          slopes[end] + turn * (3 * t * t - 2 * t * t * t), way * turn / bend * 6 * (t - t * t)};
}

std::vector<RadiusPlace> FindRadiusPlaces(const VaryingRadius& iRadius, const std::vector<TopoDS_Edge>& iEdges,
                                          const std::vector<TopoDS_Edge>& iOrigins) {
  std::vector<RadiusPlace> places;
  TopTools_MapOfShape known;
  const auto add = [&](const TopoDS_Edge& iEdge, const TopoDS_Vertex& iVertex, double iSize) {
    // A vertex keeps the first size it gets, so those from Places go before AtOtherEnds.
    if (!known.Add(iVertex)) return;
    gp_Pnt point;
    gp_Vec along;
    BRepAdaptor_Curve(iEdge).D1(BRep_Tool::Parameter(iVertex, iEdge), point, along);
    places.push_back({gp_Vec(point.XYZ()), along.Normalized(), iSize});
  };
  const auto visitEnds = [](const TopoDS_Edge& iEdge, const auto& iVisit) {
    for (TopoDS_Iterator end(iEdge.Oriented(TopAbs_FORWARD)); end.More(); end.Next()) iVisit(TopoDS::Vertex(end.Value()));
  };
  for (const TopoDS_Edge& edge : iOrigins)
    visitEnds(edge, [&](const TopoDS_Vertex& iEnd) {
      for (const VaryingRadius::Place& place : iRadius.Places)
        if (place.Vertex.IsSame(iEnd)) add(edge, iEnd, place.Radius);
    });
  TopTools_MapOfShape free;
  for (const TopoDS_Edge& edge : iEdges)
    visitEnds(edge, [&](const TopoDS_Vertex& iEnd) {
      // A second meeting takes the vertex out again, so what stays are the ends where no other
      // edge goes on.
      if (!free.Add(iEnd)) free.Remove(iEnd);
    });
  for (const TopoDS_Edge& edge : iRadius.AtOtherEnds > 0 ? iEdges : std::vector<TopoDS_Edge>())
    visitEnds(edge, [&](const TopoDS_Vertex& iEnd) {
      if (free.Contains(iEnd) || places.empty()) add(edge, iEnd, iRadius.AtOtherEnds);  // rings have no free end
    });
  return places;
}

// How far from its start the ball passes the place: nearest to it or, on a ring, to where it did so before. Where it doesn't get
// there, its nearest station counts.
static double FindLength(const BallStrip& iStrip, const RadiusPlace& iPlace, const double* iBefore) {
  constexpr int halvings = 50;
  struct Spot {
    double Length = 0, Away = 1e300;
  } passed, nearest;
  const auto awayOf = [&](const gp_Vec& iCentre) { return (iCentre - iPlace.Point).Magnitude(); };
  const auto isBehind = [&](const gp_Vec& iCentre) { return (iCentre - iPlace.Point) * iPlace.Along < 0; };
  const auto take = [&](const gp_Vec& iCentre, double iLength) {
    // Without iBefore the crossing nearest to the place wins. With it the one nearest to that
    // length does, since a ring left open may pass a place twice.
    if (const double away = iBefore ? std::abs(iLength - *iBefore) : awayOf(iCentre); away < passed.Away)
      passed = {iLength, away};
  };
  double run = -iStrip.StartLength;
  // A ring's first station follows its last. An open strip compares its first station with itself,
  // which finds no crossing.
  const BallStation* last = iStrip.IsClosed ? &iStrip.Patches.back().Stations.back() : &iStrip.Patches.front().Stations.front();
  for (const BallPatch& patch : iStrip.Patches) {
    const BallStation& first = patch.Stations.front();
    if (isBehind(last->Centre) != isBehind(first.Centre)) take(first.Centre, run);  // on the border
    last = &patch.Stations.back();
    for (std::size_t k = 0; k < patch.Stations.size(); ++k) {
      const BallStation& from = patch.Stations[k];
      if (const double away = awayOf(from.Centre); away < nearest.Away) nearest = {run + patch.Length[k], away};
      if (k + 1 == patch.Stations.size()) break;
      const BallStation& to = patch.Stations[k + 1];
      const bool isFromBehind = isBehind(from.Centre);
      if (isFromBehind == isBehind(to.Centre)) continue;
      const double length = patch.Length[k + 1] - patch.Length[k];
      // low stays on the side of the station before and high on the other, so the halvings close
      // in on the crossing.
      double low = 0, high = 1;
      for (int turn = 0; turn < halvings; ++turn) {
        const double middle = (low + high) / 2;
        (isBehind(CentreBetween(from, to, length, middle)) == isFromBehind ? low : high) = middle;
      }
      take(CentreBetween(from, to, length, low), run + patch.Length[k] + low * length);
    }
    run += patch.Length.back();
  }
  return passed.Away < 1e300 ? passed.Length : nearest.Length;
}

static RadiusLaw MakeLaw(const std::vector<RadiusPlace>& iPlaces, const std::vector<double>& iLengths, bool iIsLinear,
                         double iPeriod) {
  std::vector<std::size_t> order(iPlaces.size());
  std::iota(order.begin(), order.end(), std::size_t(0));
  std::ranges::stable_sort(order, {}, [&](std::size_t iPlace) { return iLengths[iPlace]; });
  std::vector<RadiusLaw::Knot> knots;
  for (std::size_t k = 0; k < order.size(); ++k) {
    const RadiusPlace& place = iPlaces[order[k]];
    const double at = iLengths[order[k]];
    if (!knots.empty() && at - knots.back().Length < 1e-3 * place.Radius) continue;  // one corner
    // Of the way between two places each hold takes at most 0.3: of 10, at least 4 are left for
    // the change.
    double hold = place.Hold;
    if (k > 0) hold = std::min(hold, 0.3 * (at - iLengths[order[k - 1]]));
    if (k + 1 < order.size()) hold = std::min(hold, 0.3 * (iLengths[order[k + 1]] - at));
    if (hold < 1e-3 * place.Radius) {
      knots.push_back({at, place.Radius});
      continue;
    }
    knots.push_back({at - hold, place.Radius});
    knots.push_back({at + hold, place.Radius});
  }
  return RadiusLaw(knots, iIsLinear, iPeriod);
}

BallStrip RollThrough(BallRoller& ioRoller, const std::function<BallStation(double iRadius)>& iStart,
                      const std::vector<RadiusPlace>& iPlaces, bool iIsLinear) {
  constexpr int mostTurns = 20;
  constexpr double exact = 1e-6, near = 1e-3;
  double size = 0;
  for (const RadiusPlace& place : iPlaces) size += place.Radius / double(iPlaces.size());
  // Where it passes the places follows from its radius, and that from there: first with one radius, then until it stays. A ring
  // is left open meanwhile, since its length changes too.
  ioRoller.SizeAt = nullptr;
  const BallStation first = iStart(size);
  BallStrip strip = ioRoller.Roll(first);
  const bool isRing = strip.IsClosed;
  std::vector<double> lengths;  // of a ring also its own
  double moved = 1e300;
  const auto roll = [&](double iRing) {
    const RadiusLaw law = MakeLaw(iPlaces, lengths, iIsLinear, iRing);
    ioRoller.SizeAt = law;
    // Length 0 is the start, so the ball sets out with the size that the law has there.
    strip = ioRoller.Roll(iStart(law(0).Radius));
  };
  for (int turn = 0; turn < mostTurns && !strip.Patches.empty(); ++turn) {
    const std::vector<double> before = std::exchange(lengths, {});
    for (std::size_t k = 0; k < iPlaces.size(); ++k)
      lengths.push_back(FindLength(strip, iPlaces[k], isRing && turn > 0 ? &before[k] : nullptr));
    double ring = 0;
    for (const BallPatch& patch : strip.Patches) ring += patch.Length.back();
    // From the second turn on the strip is open and overruns its start, so its own length isn't
    // the ring's; that is where it passes the first start again. The longest way of 1.2 rings
    // leaves room for this.
    if (isRing && turn > 0) ring = FindLength(strip, {first.Centre, first.Along, size}, &before.back());
    if (isRing) lengths.push_back(ring);
    moved = before.empty() ? 1e300 : 0;
    for (std::size_t k = 0; k < before.size(); ++k) moved = std::max(moved, std::abs(lengths[k] - before[k]));
    if (moved < exact * size) break;
    if (isRing) {
      ioRoller.StaysOpen = true;
      ioRoller.LongestWay = 1.2 * ring;
    }
    roll(isRing ? ring : 0);
  }
  // When the turns run out, lengths that moved by no more than a thousandth of the mean radius
  // still do.
  if (moved > near * size || strip.Patches.empty()) return {};
  if (!isRing) return strip;
  // The last roll may close again, with the settled length as the period; a ring that doesn't
  // close gives no patches.
  ioRoller.StaysOpen = false;
  ioRoller.LongestWay = 1e300;
  roll(lengths.back());
  return strip.IsClosed ? strip : BallStrip();
}
