#include "ZorWallThicknessCollidablePolyhedron.h"

#include <algorithm>

namespace {

// A wall lies on the other side of a point once it has turned by 20 degrees from the plane there. What turns less goes on beside
// the point: the same face, above all, where the last traces of the mesh would count for more than its bend.
constexpr double LeastTurn = 20 * ZorDegreeToRadian;
const double Straight = std::cos(LeastTurn);

ZorMathDirection GetNormalTo(const ZorMathVector& iDirection) {
  return iDirection ^ (std::abs(iDirection.X) < 0.6 ? ZorMathVector(1, 0, 0) : ZorMathVector(0, 1, 0));
}

}  // namespace

// From the contact with the flat triangle to that with the patch. From any place on the patch the one nearest to the sphere's
// centre gives a smaller sphere, until both touch.
ZorWallThicknessPatches::Point ZorWallThicknessCollidablePolyhedron::Touch(const ZorMathPoint& iPoint,
                                                                           const ZorMathVector& iNormal,
                                                                           ZorPolySphereContact& ioContact) const {
  constexpr int MostSteps = 6;
  constexpr double ShortStep = 1e-4;
  double u = ioContact.Weight[1], v = ioContact.Weight[2];
  ZorWallThicknessPatches::Point best = _Patches.Evaluate(ioContact.Triangle, iPoint, u, v);
  if (_Patches.IsFlat(ioContact.Triangle)) return best;
  ioContact.Radius = ZorMathInfinite;
  for (int step = 0; step < MostSteps; ++step) {
    const ZorWallThicknessPatches::Point point = _Patches.Evaluate(ioContact.Triangle, iPoint, u, v);
    const double height = point.Place * iNormal;
    const double radius = height > 0 ? point.Place.SquareNorm() / (2 * height) : ZorMathInfinite;
    if (!(radius < ioContact.Radius)) break;
    ioContact = {ioContact.Triangle, radius, {1 - u - v, u, v}};
    best = point;
    if (_Patches.Approach(ioContact.Triangle, point, radius * iNormal - point.Place, u, v) < ShortStep) break;
  }
  return best;
}

// The radius of the sphere that meets the wall behind a triangle; infinite when that can't be the smallest one.
double ZorWallThicknessCollidablePolyhedron::MeetWall(const ZorWallThicknessPolyhedron::Vertex& iVertex, double iBest,
                                                      ZorPolySphereContact& ioContact) const {
  const ZorMathVector& normal = iVertex.Normal;
  const int triangle = ioContact.Triangle;
  if (_Patches.IsFlat(triangle) && !(ioContact.Radius < iBest)) return ZorMathInfinite;
  if (normal * _Patches.GetNormal(triangle) > Straight &&
      normal.GetAngleTo(_Patches.GetNormal(triangle)) + _Patches.GetBend(triangle) < LeastTurn)
    return ZorMathInfinite;
  const ZorWallThicknessPatches::Point contact = Touch(iVertex.Point, normal, ioContact);
  if (!(ioContact.Radius < iBest)) return ZorMathInfinite;
  return IsOpposite(iVertex, contact.Place, contact.GetNormal(), _Patches.GetFace(triangle)) ? ioContact.Radius : ZorMathInfinite;
}

// Whether a wall limits the sphere at the vertex where it is met, seen from there.
bool ZorWallThicknessCollidablePolyhedron::IsOpposite(const ZorWallThicknessPolyhedron::Vertex& iVertex,
                                                      const ZorMathVector& iPlace, const ZorMathVector& iNormal,
                                                      int iFace) const {
  // Both the way there and the wall itself have to turn.
  const double height = iPlace * iVertex.Normal, square = iPlace.SquareNorm();
  if (2 * height * height < (1 - Straight) * square || iVertex.Normal * iNormal > Straight) return false;
  // Where faces meet smoothly or at a concave edge they only seem to turn: edges don't lie exactly on both.
  const double near = 0.5 * _Sag;
  return square >= near * near || _Volume.GetMeeting(iVertex.Face, iFace) != ZorWallThicknessVolume::Meeting::Beside;
}

ZorWallThicknessMeasure ZorWallThicknessCollidablePolyhedron::FitSphere(const ZorWallThicknessPolyhedron::Vertex& iVertex,
                                                                        ZorWallThicknessNeighbour& ioNeighbour) const {
  const ZorMathPoint& point = iVertex.Point;
  const ZorMathDirection& normal = iVertex.Normal;
  const auto judge = [&](ZorPolySphereContact& contact, double best) { return MeetWall(iVertex, best, contact); };
  const double largest = (_Tree.GetBox().GetHigh() - _Tree.GetBox().GetLow()).Norm() / 2;  // inside the volume
  ZorPolyMeshTree::SphereLimits limits{.Bound = largest, .Enough = 0, .Margin = _Patches.GetReach()};
  if (ioNeighbour.Radius > 0) limits.Bound = std::min(largest, 1.25 * ioNeighbour.Radius);
  // The largest sphere here that lies in an empty one, but for so little that even walls that have hardly turned make less than
  // the sag of it. Inside a round wall all points of a ring share one sphere, which touches every triangle round it: found once,
  // it serves them all, and there is no need to be generous with it.
  for (const ZorWallThicknessNeighbour::Sphere& empty : ioNeighbour.Empty) {
    const double radius = empty.Radius + (&empty == &ioNeighbour.Empty.back() ? 0.03 : 1e-4) * _Sag;
    const ZorMathVector fromCentre = point - empty.Centre;
    const double room = radius * radius - fromCentre.SquareNorm();
    if (room > 0) limits.Enough = std::max(limits.Enough, room / (2 * (radius + fromCentre * normal)));
  }
  if (ioNeighbour.Measured++ % ZorWallThicknessNeighbour::PointStride == 0) {
    if (ioNeighbour.Points.size() == ZorWallThicknessNeighbour::MostPoints) ioNeighbour.Points.erase(ioNeighbour.Points.begin());
    ioNeighbour.Points.push_back(&iVertex);
  }
  if (limits.Enough > 0)  // a wall point that allows no larger sphere than that settles it
    for (const ZorWallThicknessPolyhedron::Vertex* known : ioNeighbour.Points) {
      const ZorMathVector place = known->Point - point;
      const double height = place * normal, radius = height > 0 ? place.SquareNorm() / (2 * height) : ZorMathInfinite;
      if (!(radius <= limits.Enough + 0.05 * _Sag) || !IsOpposite(iVertex, place, known->Normal, known->Face)) continue;
      ioNeighbour.Radius = radius;
      return {2 * radius, known->Face};
    }
  // No sphere is wider than the way to the wall ahead.
  std::vector<ZorPolyHit> hits;
  _Tree.FindHits(point, normal, _Sag, 2 * limits.Bound, hits);
  for (const ZorPolyHit& hit : hits)
    if (normal * _Patches.GetNormal(hit.Triangle) < 0) limits.Bound = std::min(limits.Bound, hit.Parameter / 2 + 2 * _Sag);
  ZorPolySphereContact contact;
  if (!_Tree.FindTangentSphere(point, normal, limits, std::ref(judge), contact)) {
    limits.Bound = largest;
    if (!_Tree.FindTangentSphere(point, normal, limits, std::ref(judge), contact)) return {};
  }
  ioNeighbour.Radius = contact.Radius;
  if (contact.Radius > limits.Enough) ioNeighbour.Empty.push_back({point + contact.Radius * normal, contact.Radius});
  return {2 * contact.Radius, _Patches.GetFace(contact.Triangle)};
}

// The first wall where a ray leaves the matter, found by one beside it. None when it meets one from outside before: then it has
// slipped out unnoticed, along a wall or through a gap between mesh and edge.
// Keeps what a wall right at the start would give, as beside a convex edge or where a hole touches the face: that counts when no
// ray finds more.
ZorWallThicknessMeasure ZorWallThicknessCollidablePolyhedron::FindExit(const ZorMathPoint& iFrom, const ZorMathDirection& iNormal,
                                                                       const ZorMathPoint& iBeside, int iFace,
                                                                       ZorWallThicknessMeasure& ioAtEdge) const {
  std::vector<ZorPolyHit> hits;
  _Tree.FindHits(iBeside, iNormal, -_Sag, ZorMathInfinite, hits);  // the mesh of a wall ahead may lie behind
  std::ranges::sort(hits, [](const ZorPolyHit& first, const ZorPolyHit& second) {
    return std::pair(first.Parameter, first.Triangle) < std::pair(second.Parameter, second.Triangle);
  });
  for (const ZorPolyHit& hit : hits) {
    if (_Patches.MayRunAlong(hit.Triangle, iNormal)) continue;
    const double thickness = _Patches.Hit(iFrom, iNormal, hit);
    if (iNormal * _Patches.GetNormal(hit.Triangle) > 0) {
      if (thickness < _Sag) continue;  // the face where it starts
      return {};
    }
    // So close it is a face beside that one, or the other side of a foil.
    const ZorWallThicknessVolume::Meeting meeting = _Volume.GetMeeting(iFace, _Patches.GetFace(hit.Triangle));
    if (thickness < 0.1 * _Sag && (thickness <= 0 || meeting != ZorWallThicknessVolume::Meeting::None)) {
      ioAtEdge = {std::max({thickness, ioAtEdge.Thickness, 0.0}), _Patches.GetFace(hit.Triangle)};
      continue;
    }
    return {thickness, _Patches.GetFace(hit.Triangle)};
  }
  return {};
}

ZorWallThicknessMeasure ZorWallThicknessCollidablePolyhedron::CastRay(const ZorWallThicknessPolyhedron::Vertex& iVertex) const {
  // Parts have many points exactly opposite an edge or a corner, or on one with a wall beside that runs along the ray. Rounding
  // must not decide there: of some rays round the point, at least one in every right angle, the shortest counts. Where all of
  // them run outside the mesh, because it lies inside a round edge, wider ones don't.
  constexpr double Little = 1e-6;
  constexpr int Rays = 5;
  const ZorMathDirection first = GetNormalTo(iVertex.Normal), second = iVertex.Normal ^ first;
  ZorWallThicknessMeasure best, atEdge;
  for (const double radius : {Little, 1.5 * _Sag + 0.01}) {
    for (int ray = 0; ray <= Rays; ++ray) {
      const double angle = ray * Zor2PI / Rays;
      const ZorMathVector way = ray == Rays ? iVertex.WayInside : std::cos(angle) * first + std::sin(angle) * second;
      if (way.SquareNorm() == 0) continue;
      const ZorWallThicknessMeasure measure =
          FindExit(iVertex.Point + Little * way, iVertex.Normal, iVertex.Point + radius * way, iVertex.Face, atEdge);
      if (measure.Thickness >= 0 && !(best.Thickness >= 0 && best.Thickness <= measure.Thickness)) best = measure;
    }
    if (best.Thickness >= 0) break;
  }
  return best.Thickness >= 0 ? best : atEdge;
}
