#include <algorithm>
#include <cmath>
#include <unordered_map>
#include <utility>

#include "engine/ZorEngineAccess.h"
#include "judge/RidgeZone.h"
#include "judge/SkinComparison.h"

namespace {

// Balls of the operator's own precision are a little larger than asked; a place is only blamed when these don't explain it
// either.
constexpr double BallSlack = 1.06;

// The balls that round an edge, and the largest ones on both sides: what these touch, smaller ones touch, too.
struct RadiiOfFillet {
  explicit RadiiOfFillet(const ZorAskedFillet& iAsked)
      : Common(std::max(iAsked.Convex, iAsked.Concave)), Inner(iAsked.Convex), Outer(iAsked.Concave) {
    for (const auto& [edge, radius] : iAsked.OwnRadii) {
      OfEdges[edge] = radius;
      Inner = std::max(Inner, radius);
      Outer = std::max(Outer, radius);
    }
    Largest = std::max(Inner, Outer);
    Inner *= BallSlack;
    Outer *= BallSlack;
  }
  double Of(const ZorEdge* iEdge) const {
    const auto own = OfEdges.find(iEdge);
    return own == OfEdges.end() ? Common : own->second;
  }
  double Common, Inner, Outer, Largest = 0;
  std::unordered_map<const ZorEdge*, double> OfEdges;
};

}  // namespace

// How deep the point lies in a ball that touches the old skin at most, on its own side; 0 when none was found. The ball gives way
// to the skin until it has room.
double SkinComparison::FindDepthInBall(const ZorMathPoint& iPoint, bool iIsInside, double iRadius) const {
  constexpr int steps = 6;
  ZorMathPoint centre = iPoint;
  for (int step = 0; step < steps && centre.DistanceTo(iPoint) <= iRadius; step++) {
    const MeshedSkin::Foot foot = _Old.FindFoot(centre);
    if (foot.Distance >= 0.99 * iRadius) return _Old.IsInside(centre) == iIsInside ? iRadius - centre.DistanceTo(iPoint) : 0;
    centre += (iRadius - foot.Distance) / std::max(foot.Distance, 1e-9 * iRadius) * (centre - foot.Point);
  }
  return 0;
}

bool SkinComparison::IsBlamed(const ZorFace* iFace) const {
  return std::ranges::any_of(_Faults, [&](const ZorSkinFault& iFault) { return std::ranges::count(iFault.Faces, iFace) > 0; });
}

// Ridges get balls inside, valleys balls outside. Elsewhere the skin stays, and so does what a ball touches.
void SkinComparison::Judge(const ZorAskedFillet& iAsked, FilletMemory& ioMemory) {
  JudgeSolid({true});
  if (!CanSeePlaces()) return;
  const RadiiOfFillet radii(iAsked);
  const double tolerance = 0.11 * _Unit + 2 * _Sag;
  if (!ioMemory.Edges) {
    // A strip ends where its ball touches the faces, the farther from the edge the sharper it is; ends and corners reach beyond.
    constexpr double joined = 0.4, farther = 1.3, mostTurn = 3, leastTurn = 0.05;
    ioMemory.Edges.emplace(_Old, joined * radii.Largest, [&](const MeshedSkin::Ridge& iRidge, double iTurn) {
      if (iTurn < leastTurn) return 0.0;  // smooth
      return farther * radii.Of(iRidge.Edge) * std::max(std::tan(std::min(iTurn, mostTurn) / 2), 1.0) + tolerance;
    });
    constexpr double dense = 0.5;  // radii: so near to each other places also show what is lost of a thin fin's corner
    ioMemory.Places = _Old.Spread(std::min(_Size / 30, dense * radii.Largest), 24);
    ioMemory.CoveredBy.assign(ioMemory.Places.size(), 0);
  }
  const RidgeZone& edges = *ioMemory.Edges;
  const auto hasRoom = [&](const ZorMathPoint& iCentre, double iRadius) {
    return _Old.GetDistance(iCentre, iRadius) >= iRadius - 0.01 * _Unit - _Sag;
  };
  std::unordered_map<const ZorFace*, int> numbers;
  for (const ZorFace* const face : _NewBody.GetCells<ZorFace>()) numbers[face] = ioMemory.Faces.Add(ShapeOf(face));
  std::vector<bool> isHere(static_cast<std::size_t>(ioMemory.Faces.Extent()) + 1);
  for (const auto& [face, number] : numbers) isHere[static_cast<std::size_t>(number)] = true;
  const ZorFace* last = nullptr;
  bool hasStayed = false;
  int nearest = 0;
  for (std::size_t i = 0; i < ioMemory.Places.size(); i++) {
    const Place& place = ioMemory.Places[i];
    if (std::exchange(last, place.Face) != place.Face) hasStayed = _NewBody.Contains(place.Face);
    int& coveredBy = ioMemory.CoveredBy[i];
    if (hasStayed || isHere[static_cast<std::size_t>(coveredBy)]) continue;
    if (const ZorFace* const near = _New.FindFaceNear(place.Point, tolerance, nearest)) {
      coveredBy = numbers.at(near);
      continue;
    }
    if (iAsked.MayVanish.Locate(place.Face) > 0) continue;
    const double far = _New.GetDistance(place.Point);
    if (!edges.Holds(place.Point, far)) Blame("skin is lost away from edges", place, far);
    if (hasRoom(place.Point - radii.Inner * place.Out, radii.Inner) &&
        hasRoom(place.Point + radii.Outer * place.Out, radii.Outer))
      Blame("skin is lost that a ball touches", place, far);
  }
  const auto isUnknown = [&](const ZorFace* iFace) {
    return !_OldBody.Contains(iFace) && !ioMemory.Sound.Contains(ShapeOf(iFace));
  };
  nearest = 0;
  for (const Place& place : _New.Spread(_Size / 30, 15, 10000, isUnknown)) {
    if (_Old.FindFaceNear(place.Point, tolerance, nearest)) continue;
    const double far = _Old.GetDistance(place.Point);
    if (!edges.Holds(place.Point, far)) Blame("there is new skin away from edges", place, far);
    if (iAsked.IsBlended) continue;
    const bool isInside = _Old.IsInside(place.Point);
    const double depth = FindDepthInBall(place.Point, isInside, isInside ? radii.Inner : radii.Outer);
    if (depth > 0.21 * _Unit + 2 * _Sag) Blame("there is new skin where a ball has room", place, depth);
  }
  for (const auto& [face, number] : numbers)
    if (!IsBlamed(face)) ioMemory.Sound.Add(ShapeOf(face));
}
