/*
 * Lays a ring of points out flat, so that its plane coordinates can serve as parameters for a
 * spline surface through it. Directions are carried from one tangent plane to the next to find how
 * much the ring turns, and the flat curve is then made to close. A second pass finds what the
 * sideways direction in the plane means in space, which gives the fit its slopes. Both passes must
 * run in this order, since the second reads the flat directions of the first. A surface that folds
 * inside the ring is turned down.
 */
#include "fill/DevelopedRing.h"

#include <algorithm>
#include <gp_Quaternion.hxx>

#include "fill/HeightSurface.h"
#include "fill/SplineFit.h"

namespace {

// The plane curve is summed from steps eight times finer than those the fit gets, which keeps the
// error of the summing small without enlarging the fit.
constexpr int Refinement = 8;  // of the way in the plane against the places of the fit

gp_XY LeftOf(const gp_XY& iWay) { return {-iWay.Y(), iWay.X()}; }

// How far the ring turns to the left between two places, beside what the tangent plane itself does.
double TurnBetween(const gp_XYZ& iAlong, const gp_XYZ& iNormal, const gp_XYZ& iNextAlong, const gp_XYZ& iNextNormal) {
  // The smallest rotation from one normal to the next carries the direction along, so bending of
  // the tangent plane itself does not count as a turn.
  const gp_XYZ carried = gp_Quaternion(gp_Vec(iNormal), gp_Vec(iNextNormal)).Multiply(gp_Vec(iAlong)).XYZ();
  return std::atan2(carried.Crossed(iNextAlong) * iNextNormal, carried * iNextAlong);
}

}  // namespace

std::optional<DevelopedRing> DevelopedRing::Make(const RingOutline& iRing, int iStepsPerSide, double iCrowding) {
  DevelopedRing ring;
  const std::vector<RingPoint> points = iRing.Sample(Refinement * iStepsPerSide, iCrowding);
  const std::vector<gp_XYZ> normals = iRing.EstimateNormals(points);
  for (std::size_t i = 0; i < points.size(); i++)
    ring._Places.push_back({points[i].Point, points[i].Along, normals[i], {}, {}, {}, points[i].IsTangent()});
  // Both ends of a side are held, hence the one more: 10 steps give 81 places.
  ring._PerSide = static_cast<std::size_t>(Refinement * iStepsPerSide) + 1;
  if (!ring.Flatten(iRing)) return std::nullopt;
  ring.FindAcross();
  return ring;
}

bool DevelopedRing::Flatten(const RingOutline& iRing) {
  const std::size_t count = _Places.size();
  std::vector<double> angles(count), lengths(count);
  double angle = 0, length = 0;
  for (std::size_t i = 0; i < count; i++) {
    angles[i] = angle;
    lengths[i] = length;
    const Place &place = _Places[i], &next = _Places[(i + 1) % count];
    angle += TurnBetween(place.Along, place.Normal, next.Along, next.Normal);
    length += (next.Point - place.Point).Modulus();
  }
  // A flat ring turns once. What a round one lacks is spread over its length, and so is what it then misses its start by.
  const int sense = std::abs(angle) < M_PI ? iRing.FindOpenSide() : angle < 0 ? -1 : 1;
  if (sense == 0) return false;
  // With a sum of 5.0 and a left turn, about 1.28 is missing and is shared out by length; a place
  // halfway round gets 0.64 of it.
  const double lacking = sense * 2 * M_PI - angle;
  const auto wayAt = [&](std::size_t i) {
    const double turned = angles[i] + lacking * lengths[i] / length;
    return gp_XY(std::cos(turned), std::sin(turned));
  };
  gp_XY flat(0, 0);
  for (std::size_t i = 0; i < count; i++) {
    _Places[i].Flat = flat;
    _Places[i].FlatAlong = wayAt(i);
    // The last place has no length after it, so the total stands in. Where a corner is held twice
    // the step is zero: the direction turns there, but the position stays.
    const double step = (i + 1 < count ? lengths[i + 1] : length) - lengths[i];
    if (step > 0) flat += (wayAt(i) + wayAt((i + 1) % count)) * (step / 2);
  }
  // The gap at the end, per unit of length. Beyond 0.3, closing the ring would distort it too
  // much, and flattening fails.
  const gp_XY missed = flat / length;
  if (missed.Modulus() > 0.3) return false;
  gp_XY farthest(0, 0);
  std::vector<gp_XYZ> outline;
  for (std::size_t i = 0; i < count; i++) {
    // Taking off a share that grows with length brings the end back to the start. The directions
    // lose the same amount, being derivatives of the places, and so are no longer of unit length.
    _Places[i].Flat -= missed * lengths[i];
    _Places[i].FlatAlong -= missed;
    if (_Places[i].Flat.SquareModulus() > farthest.SquareModulus()) farthest = _Places[i].Flat;
  }
  // Turns the plane so that the place farthest from the start lies on the first axis.
  const gp_XY first = farthest.Normalized(), second = LeftOf(first);
  for (std::size_t i = 0; i < count; i++) {
    for (gp_XY* const turned : {&_Places[i].Flat, &_Places[i].FlatAlong}) *turned = gp_XY(*turned * first, *turned * second);
    if (i % Refinement == 0) outline.emplace_back(_Places[i].Flat.X(), _Places[i].Flat.Y(), 0);
  }
  return !HasCrossing(outline);
}

// At a corner both sides must tell the same derivatives: there the two tangents fix them, and from there to the next corner they
// change evenly.
void DevelopedRing::FindAcross() {
  const std::size_t count = _Places.size();
  std::vector<gp_XY> corners(count, gp_XY(0, 1));  // across, in parts of along and of the left side in the tangent plane
  for (std::size_t last = _PerSide - 1; last < count; last += _PerSide) {
    const std::size_t next = (last + 1) % count;
    const Place &before = _Places[last], &after = _Places[next];
    const double area = before.FlatAlong.Crossed(after.FlatAlong);
    // Below a sine of 0.2, about 11.5 degrees, the two tangents are too close to parallel to fix a
    // plane map, and dividing by the area would magnify errors. The corner then keeps the plain
    // left side.
    if (std::abs(area) < 0.2 * before.FlatAlong.Modulus() * after.FlatAlong.Modulus()) continue;
    for (const std::size_t at : {last, next}) {
      const Place& place = _Places[at];
      const gp_XY left = LeftOf(place.FlatAlong);
      // Splits the flat left side into parts of both flat tangents by Cramer's rule, then puts the
      // same parts of the tangents in space together. Both places at the corner thereby use one
      // linear map.
      const gp_XYZ across =
          before.Along * (left.Crossed(after.FlatAlong) / area) + after.Along * (before.FlatAlong.Crossed(left) / area);
      // Kept relative to the place's own directions, so that the values can be blended along a
      // side while the tangent plane turns.
      corners[at] = gp_XY(across * place.Along, across * place.Normal.Crossed(place.Along));
    }
  }
  for (std::size_t i = 0; i < count; i++) {
    const std::size_t first = i / _PerSide * _PerSide, last = first + _PerSide - 1;
    const double ratio = static_cast<double>(i - first) / static_cast<double>(_PerSide - 1);
    const gp_XY parts = corners[first] * (1 - ratio) + corners[last] * ratio;
    Place& place = _Places[i];
    place.Across = place.Along * parts.X() + place.Normal.Crossed(place.Along) * parts.Y();
  }
}

Handle(Geom_BSplineSurface) DevelopedRing::Fit(int iCells, double iSlopeWeight) const {
  std::vector<FitPlace> places;
  for (std::size_t i = 0; i < _Places.size(); i++) {
    // Counting starts anew on each side, which keeps both of its ends: with 81 places a side, 80
    // and 81 both stay, though 81 is no multiple of 8.
    if (i % _PerSide % Refinement != 0) continue;
    const Place& place = _Places[i];
    const gp_XY &along = place.FlatAlong, left = LeftOf(along);
    // The slopes are known along and across the ring, while the fit wants them along the plane's
    // axes. Each axis is split into parts of these two directions, and the division by the area
    // allows for their length.
    const double area = along.Crossed(left);
    places.push_back({place.Flat.X(), place.Flat.Y(), place.Point, 0, place.IsTangent,
                      (place.Along * left.Y() - place.Across * along.Y()) / area,
                      (place.Across * along.X() - place.Along * left.X()) / area});
  }
  const Handle(Geom_BSplineSurface) surface = FitSpline(places, iCells, UsualMargin, iSlopeWeight);
  return surface.IsNull() || IsFolded(surface) ? Handle(Geom_BSplineSurface)() : surface;
}

// Its normals turn by less than a right angle from one place inside the ring to the next, and nowhere is it drawn together.
bool DevelopedRing::IsFolded(const Handle(Geom_BSplineSurface) & iSurface) const {
  constexpr int Steps = 24;
  constexpr double LeastStretch = 0.1;
  gp_XY low = _Places.front().Flat, high = low;
  for (const Place& place : _Places) {
    low.SetCoord(std::min(low.X(), place.Flat.X()), std::min(low.Y(), place.Flat.Y()));
    high.SetCoord(std::max(high.X(), place.Flat.X()), std::max(high.Y(), place.Flat.Y()));
  }
  const auto heightOf = [&](int iRow) { return low.Y() + (high.Y() - low.Y()) * (iRow + 0.5) / Steps; };
  std::vector<std::vector<std::size_t>> crossing(Steps);  // pieces of the ring, by row
  for (std::size_t i = 0; i < _Places.size(); i++)
    for (int row = 0; row < Steps; row++)
      if ((_Places[i].Flat.Y() > heightOf(row)) != (_Places[(i + 1) % _Places.size()].Flat.Y() > heightOf(row)))
        crossing[static_cast<std::size_t>(row)].push_back(i);
  const auto isInside = [&](const gp_XY& iPoint, int iRow) {
    bool isOdd = false;
    for (const std::size_t i : crossing[static_cast<std::size_t>(iRow)]) {
      const gp_XY from = _Places[i].Flat - iPoint, to = _Places[(i + 1) % _Places.size()].Flat - iPoint;
      // A piece counts when it crosses the row to the right of the point, and an odd count means
      // inside. From (1, -1) to (1, 1), relative to the point, the product is 2 * 2, so it counts.
      if (from.Crossed(to) * (to.Y() - from.Y()) > 0) isOdd = !isOdd;
    }
    return isOdd;
  };
  // Normals of the column before, by row. A zero vector stands for a place outside the ring; its
  // product with any normal is 0 and therefore passes the test for a fold.
  std::vector<gp_XYZ> below(Steps, gp_XYZ(0, 0, 0));
  for (int i = 0; i < Steps; i++) {
    gp_XYZ before(0, 0, 0);
    for (int j = 0; j < Steps; j++) {
      const gp_XY at(low.X() + (high.X() - low.X()) * (i + 0.5) / Steps, heightOf(j));
      gp_XYZ normal(0, 0, 0);
      if (isInside(at, j)) {
        gp_Pnt point;
        gp_Vec u, v;
        iSurface->D1(at.X(), at.Y(), point, u, v);
        normal = u.Crossed(v).XYZ();
        if (normal.Modulus() < LeastStretch || normal * before < 0 || normal * below[static_cast<std::size_t>(j)] < 0)
          return true;
      }
      before = below[static_cast<std::size_t>(j)] = normal;
    }
  }
  return false;
}
