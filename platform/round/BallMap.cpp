#include "round/BallMap.h"

#include <algorithm>

namespace {

constexpr double finestOfBall = 0.01;  // what the mesh may be off, in radii
constexpr double touching = 0.98;      // so near is the skin to the centre of a ball that rests on it: the mesh is no closer
constexpr int placesOfFace = 60;

double SmallerBallOf(const FilletBalls& iBalls) { return std::min(iBalls.Inside, iBalls.Outside); }
double LargerBallOf(const FilletBalls& iBalls) { return std::max(iBalls.Inside, iBalls.Outside); }

std::vector<std::vector<MeshedSkin::Place>> SpreadByFace(const MeshedSkin& iSkin) {
  std::vector<std::vector<MeshedSkin::Place>> faces;
  for (const MeshedSkin::Place& place : iSkin.Spread(ZorMathInfinite, placesOfFace)) {
    if (faces.empty() || faces.back().back().Face != place.Face) faces.emplace_back();
    faces.back().push_back(place);
  }
  return faces;
}

}  // namespace

BallMap::BallMap(const ZorBody& iSolid, const FilletBalls& iBalls)
    : _Solid(iSolid), _Balls(iBalls), _Skin(iSolid, finestOfBall * SmallerBallOf(iBalls)), _Places(SpreadByFace(_Skin)) {}

bool BallMap::IsTouched(const Place& iPlace, int iSide) const {
  const double radius = iSide > 0 ? _Balls.Outside : _Balls.Inside;
  return _Skin.GetDistance(iPlace.Point + iSide * radius * iPlace.Out, radius) >= touching * radius;
}

// The ball on that side, 1 outside and -1 inside, is pushed away from whatever it meets until it is free.
BallMap::Miss BallMap::MissAt(const Place& iPlace, int iSide) const {
  constexpr int steps = 40;
  constexpr double never = 9, apart = 0.3;  // the second: a volume that unit ways span
  const double radius = iSide > 0 ? _Balls.Outside : _Balls.Inside;
  ZorMathPoint centre = iPlace.Point + iSide * radius * iPlace.Out;
  std::vector<ZorMathVector> pushes;
  for (int step = 0; step < steps; step++) {
    const MeshedSkin::Foot foot = _Skin.FindFoot(centre, radius);
    const double away = centre.DistanceTo(iPlace.Point);
    if (foot.Distance >= touching * radius) {
      bool isInCorner = false;
      for (const ZorMathVector& first : pushes)
        for (const ZorMathVector& second : pushes) isInCorner = isInCorner || std::abs((first ^ second) * pushes.back()) > apart;
      return {step == 0 ? 0 : std::max(1e-9, away / radius - 1), isInCorner};
    }
    if (away > 2 * radius || foot.Distance < 1e-9 * radius) break;
    pushes.push_back((centre - foot.Point) / foot.Distance);
    centre += (1.01 * radius - foot.Distance) * pushes.back();
  }
  return {never, false};
}

// Measured on everyday parts: with these shares a face is what a user would call passed over. From corners between three faces
// any ball stays farther away: by 0.73 radii in a square one, and more in a sharp one, where a face may have up to half of its
// places.
bool BallMap::IsNarrow(const std::vector<Place>& iPlaces, int iSide) const {
  constexpr double mostTouched = 0.02, leastNear = 0.9, leastElsewhere = 0.5, near = 0.5, nearInCorner = 0.75;
  const double all = static_cast<double>(iPlaces.size());
  int touched = 0, far = 0, inCorners = 0;
  for (const Place& place : iPlaces) {
    const Miss miss = MissAt(place, iSide);
    touched += miss.Radii == 0;
    if (miss.IsInCorner)
      inCorners += miss.Radii >= nearInCorner;
    else
      far += miss.Radii >= near;
    if (touched > mostTouched * all || far > (1 - leastNear) * all || inCorners > (1 - leastElsewhere) * all) return false;
  }
  return true;
}

std::vector<ZorFace*> BallMap::FindNarrowFaces() const {
  std::vector<ZorFace*> narrow;
  for (const std::vector<Place>& places : _Places)
    if (IsNarrow(places, -1) || IsNarrow(places, 1)) narrow.push_back(places.front().Face);
  return narrow;
}

// Whether the other skin has all that the balls touch of this one.
bool BallMap::Holds(const BallMap& iOther) const {
  const double largest = LargerBallOf(_Balls), near = 0.05 * SmallerBallOf(_Balls);
  int lost = 0;  // a single place may be one beside a border
  for (const std::vector<Place>& places : _Places) {
    if (iOther._Solid.Contains(places.front().Face)) continue;
    for (const Place& place : places) {
      const double away = iOther._Skin.GetDistance(place.Point, 1.1 * largest);
      if (away > largest) return false;
      if (away > near && IsTouched(place, 1) && IsTouched(place, -1) && ++lost > 1) return false;
    }
  }
  return true;
}

bool BallMap::IsSameForBalls(const BallMap& iOther) const {
  return iOther._Skin.IsWhole() && Holds(iOther) && iOther.Holds(*this);
}
