#include "ZorWallThicknessCollidablePolyhedron.h"

#include <algorithm>
#include <functional>
#include <utility>

#include "ZorWallThicknessNormals.h"

namespace {

constexpr double SharpSine = 0.0087;  // of half a degree: what leans less is parallel

// A wall lies on the other side of a point once it has turned by this angle from the plane there, 20 degrees. What turns less
// goes on beside the point: the same face, above all, where the last traces of the mesh would count for more than its bend.
constexpr double LeastTurn = 0.0603;  // 1 - cosine

std::size_t At(int iPlace) { return static_cast<std::size_t>(iPlace); }

// How far a surface leaves the chord between two points with these normals, times four. Exact in the middle of a circle.
ZorMathVector BulgeOf(const ZorMathVector& iChord, const ZorMathVector& iFirst, const ZorMathVector& iSecond) {
  // Where one end tells far less than the other, as at the tip of a cone, it is right.
  constexpr double LeastRatio = 0.3;
  const double start = -(iChord * iFirst), end = iChord * iSecond;
  const double smaller = std::abs(start) < std::abs(end) ? start : end, larger = start + end - smaller;
  const double rise = smaller * larger <= 0 ? 0 : smaller / larger < LeastRatio ? 2 * smaller : start + end;
  const ZorMathVector sum = iFirst + iSecond;
  const double cosine = sum.Norm() / 2;  // of half the angle between them
  if (!(cosine > 0.1)) return {};
  return sum * (rise / (2 * cosine * (1 + cosine)));
}

// Of the edge between two surfaces that leave its chord so far: it keeps to both.
ZorMathVector BulgeOfEdge(const ZorMathVector& iFirst, const ZorMathVector& iSecond, const ZorMathVector& iFirstNormal,
                          const ZorMathVector& iSecondNormal) {
  constexpr double LeastSquareSine = 0.003;  // smoother edges follow one surface as well as the other
  const double cosine = iFirstNormal * iSecondNormal, squareSine = 1 - cosine * cosine;
  if (squareSine < LeastSquareSine) return iFirst;
  const double first = iFirst * iFirstNormal, second = iSecond * iSecondNormal;
  return ((first - cosine * second) * iFirstNormal + (second - cosine * first) * iSecondNormal) / squareSine;
}

ZorMathDirection GetNormalTo(const ZorMathVector& iDirection) {
  return iDirection ^ (std::abs(iDirection.X) < 0.6 ? ZorMathVector(1, 0, 0) : ZorMathVector(0, 1, 0));
}

}  // namespace

ZorWallThicknessCollidablePolyhedron::ZorWallThicknessCollidablePolyhedron(const ZorWallThicknessVolume& iVolume,
                                                                           const ZorIPolyMesh& iMesh,
                                                                           const ZorTessPolyMeshVertexAttributeLayer& iLayer,
                                                                           double iSag)
    : _Mesh(ZorHandle<ZorIPolyMesh>::Adopt(new ZorIPolyMesh)), _Patches(1), _Sag(iSag) {
  std::vector<ZorPolyTriangle> triangles(1);
  ZorForEachWallTriangle(iVolume, iMesh, iLayer, [&](const ZorPolyTriangle& triangle, int face) {
    triangles.push_back(triangle);
    _Patches.emplace_back().Face = face;
  });
  _Mesh->Assign({iMesh.GetPoints().begin(), iMesh.GetPoints().end()}, std::move(triangles));
  _Mesh->Complete();
  BendPatches(iVolume, iLayer);
  _Tree = std::make_unique<ZorPolyMeshTree>(*_Mesh);
}

void ZorWallThicknessCollidablePolyhedron::BendPatches(const ZorWallThicknessVolume& iVolume,
                                                       const ZorTessPolyMeshVertexAttributeLayer& iLayer) {
  constexpr double Negligible = 1e-8;
  const auto normalOf = [&](int vertex, int face, const ZorMathVector& ofTriangle) {
    const ZorTessPolyMeshVertexAttribute* const contexts = iLayer.Get(vertex);
    const ZorMathVector normal = contexts ? ZorGetWallNormal(iVolume, *contexts, face) : ZorMathVector();
    return ZorIsNormalUseful(normal, ofTriangle) ? normal : ofTriangle;
  };
  const auto inwardNormalOf = [&](const ZorPolyTriangle& triangle) {
    const ZorMathPoint& start = _Mesh->GetPoint(triangle.Vertex[0]);
    return ZorMathDirection((_Mesh->GetPoint(triangle.Vertex[2]) - start) ^ (_Mesh->GetPoint(triangle.Vertex[1]) - start));
  };
  for (int number = 1; number <= _Mesh->GetLargestTriangle(); ++number) {
    if (!_Mesh->IsTriangle(number)) continue;
    const ZorPolyTriangle& triangle = _Mesh->GetTriangle(number);
    Patch& patch = _Patches[At(number)];
    const ZorMathDirection inwards = inwardNormalOf(triangle);
    double leastAgreement = 1;
    for (int side = 0; side < 3; ++side) {
      const int from = triangle.Vertex[side], to = triangle.Vertex[(side + 1) % 3], neighbour = triangle.Neighbour[side];
      const ZorMathVector chord = _Mesh->GetPoint(to) - _Mesh->GetPoint(from);
      const ZorMathVector first = normalOf(from, patch.Face, inwards), second = normalOf(to, patch.Face, inwards);
      ZorMathVector bulge = BulgeOf(chord, first, second);
      if (neighbour && _Patches[At(neighbour)].Face != patch.Face) {
        const int beside = _Patches[At(neighbour)].Face;
        const ZorMathDirection besideInwards = inwardNormalOf(_Mesh->GetTriangle(neighbour));
        const ZorMathVector third = normalOf(from, beside, besideInwards), fourth = normalOf(to, beside, besideInwards);
        bulge =
            BulgeOfEdge(bulge, BulgeOf(chord, third, fourth), ZorMathDirection(first + second), ZorMathDirection(third + fourth));
      }
      leastAgreement = std::min(leastAgreement, first * inwards);
      if (bulge.SquareNorm() < Negligible * Negligible) continue;
      patch.Bulge[side] = bulge;
      patch.IsFlat = false;
      // All three sides together lift the middle by a ninth of each.
      _Margin = std::max(_Margin, bulge * inwards / 3);
    }
    patch.Inwards = inwards;
    const double left = std::acos(1 - LeastTurn) - std::acos(std::min(leastAgreement, 1.0));
    patch.BesideFrom = left > 0 ? std::cos(left) : 2;
  }
}

ZorWallThicknessCollidablePolyhedron::PatchPoint ZorWallThicknessCollidablePolyhedron::Evaluate(int iTriangle,
                                                                                                const ZorMathPoint& iFrom,
                                                                                                double iU, double iV) const {
  const ZorPolyTriangle& triangle = _Mesh->GetTriangle(iTriangle);
  const Patch& patch = _Patches[At(iTriangle)];
  const ZorMathPoint& start = _Mesh->GetPoint(triangle.Vertex[0]);
  PatchPoint point;
  point.AlongU = _Mesh->GetPoint(triangle.Vertex[1]) - start;
  point.AlongV = _Mesh->GetPoint(triangle.Vertex[2]) - start;
  point.Place = (start - iFrom) + iU * point.AlongU + iV * point.AlongV;
  if (patch.IsFlat) return point;
  const double w = 1 - iU - iV;
  point.Place += w * iU * patch.Bulge[0] + iU * iV * patch.Bulge[1] + iV * w * patch.Bulge[2];
  point.AlongU += (w - iU) * patch.Bulge[0] + iV * (patch.Bulge[1] - patch.Bulge[2]);
  point.AlongV += (w - iV) * patch.Bulge[2] + iU * (patch.Bulge[1] - patch.Bulge[0]);
  return point;
}

ZorWallThicknessCollidablePolyhedron::PatchPoint ZorWallThicknessCollidablePolyhedron::EvaluateBehind(
    int iTriangle, const ZorMathPoint& iFrom, const ZorMathPoint& iOnTriangle) const {
  const ZorPolyTriangle& triangle = _Mesh->GetTriangle(iTriangle);
  const ZorMathPoint& start = _Mesh->GetPoint(triangle.Vertex[0]);
  const ZorMathVector first = _Mesh->GetPoint(triangle.Vertex[1]) - start, second = _Mesh->GetPoint(triangle.Vertex[2]) - start;
  const ZorMathVector place = iOnTriangle - start, round = first ^ second;
  const double square = round.SquareNorm();
  return Evaluate(iTriangle, iFrom, ((place ^ second) * round) / square, ((first ^ place) * round) / square);
}

// Moves the weights towards the point of the patch that is nearest to the other end of the vector. Answers how far.
double ZorWallThicknessCollidablePolyhedron::Approach(int iTriangle, const PatchPoint& iFrom, const ZorMathVector& iWay,
                                                      double& ioU, double& ioV) const {
  double uu = iFrom.AlongU.SquareNorm(), vv = iFrom.AlongV.SquareNorm(), uv = iFrom.AlongU * iFrom.AlongV;
  double size = uu * vv - uv * uv;
  if (!(size > 1e-12 * uu * vv)) return 0;
  // Where the patch bends away, that point lies closer by than on the tangent plane.
  const ZorMathVector(&bulge)[3] = _Patches[At(iTriangle)].Bulge;
  const double bendU = 2 * (bulge[0] * iWay), bendV = 2 * (bulge[2] * iWay);
  const double bendUV = (bulge[0] + bulge[2] - bulge[1]) * iWay;
  const double bentSize = (uu + bendU) * (vv + bendV) - (uv + bendUV) * (uv + bendUV);
  if (bendU >= 0 && bendV >= 0 && bentSize >= size) {
    uu += bendU;
    vv += bendV;
    uv += bendUV;
    size = bentSize;
  }
  const double alongU = iFrom.AlongU * iWay, alongV = iFrom.AlongV * iWay;
  double u = std::max(0.0, ioU + (alongU * vv - alongV * uv) / size), v = std::max(0.0, ioV + (alongV * uu - alongU * uv) / size);
  if (const double sum = u + v; sum > 1) {
    u /= sum;
    v /= sum;
  }
  return std::abs(std::exchange(ioU, u) - u) + std::abs(std::exchange(ioV, v) - v);
}

// From the contact with the triangle to that with the patch behind it. From any place on the patch the one nearest to the
// sphere's centre gives a smaller sphere, until both touch.
ZorWallThicknessCollidablePolyhedron::PatchPoint ZorWallThicknessCollidablePolyhedron::TouchPatch(
    const ZorMathPoint& iPoint, const ZorMathVector& iNormal, ZorPolySphereContact& ioContact) const {
  constexpr int MostSteps = 6;
  constexpr double ShortStep = 1e-4;
  double u = ioContact.Weight[1], v = ioContact.Weight[2];
  PatchPoint best = Evaluate(ioContact.Triangle, iPoint, u, v);
  if (_Patches[At(ioContact.Triangle)].IsFlat) return best;
  ioContact.Radius = ZorMathInfinite;
  for (int step = 0; step < MostSteps; ++step) {
    const PatchPoint point = Evaluate(ioContact.Triangle, iPoint, u, v);
    const double height = point.Place * iNormal;
    const double radius = height > 0 ? point.Place.SquareNorm() / (2 * height) : ZorMathInfinite;
    if (!(radius < ioContact.Radius)) break;
    ioContact = {ioContact.Triangle, radius, {1 - u - v, u, v}};
    best = point;
    if (Approach(ioContact.Triangle, point, radius * iNormal - point.Place, u, v) < ShortStep) break;
  }
  return best;
}

// The radius of the sphere that meets the wall behind a triangle; infinite when that can't be the smallest one.
double ZorWallThicknessCollidablePolyhedron::MeetWall(const ZorMathPoint& iPoint, const ZorMathVector& iNormal, double iBest,
                                                      ZorPolySphereContact& ioContact) const {
  const Patch& patch = _Patches[At(ioContact.Triangle)];
  if ((patch.IsFlat && !(ioContact.Radius < iBest)) || iNormal * patch.Inwards > patch.BesideFrom) return ZorMathInfinite;
  const PatchPoint contact = TouchPatch(iPoint, iNormal, ioContact);
  if (!(ioContact.Radius < iBest)) return ZorMathInfinite;
  // Both the way there and the wall itself have to turn. Right at the point a wall beside it only seems to.
  const double near = 0.1 * _Sag;
  const bool isBeside = contact.Place.SquareNorm() < near * near || contact.Place * iNormal < LeastTurn * ioContact.Radius ||
                        iNormal * contact.GetInwardNormal() > 1 - LeastTurn;
  return isBeside ? ZorMathInfinite : ioContact.Radius;
}

ZorWallThicknessMeasure ZorWallThicknessCollidablePolyhedron::FitSphere(const ZorMathPoint& iPoint,
                                                                        const ZorMathDirection& iNormal,
                                                                        ZorWallThicknessNeighbour& ioNeighbour) const {
  const auto judge = [&](ZorPolySphereContact& contact, double best) { return MeetWall(iPoint, iNormal, best, contact); };
  const double largest = (_Tree->GetBox().GetHigh() - _Tree->GetBox().GetLow()).Norm() / 2;  // inside the volume
  ZorPolyMeshTree::SphereLimits limits{.Bound = largest, .Enough = 0, .Margin = _Margin};
  if (ioNeighbour.Radius > 0) {
    limits.Bound = std::min(largest, 1.25 * ioNeighbour.Radius);
    // The largest sphere here that lies in the empty one, but for a fiftieth of the sag.
    const double radius = ioNeighbour.EmptyRadius + 0.02 * _Sag;
    const ZorMathVector fromCentre = iPoint - ioNeighbour.EmptyCentre;
    if (fromCentre.SquareNorm() < radius * radius)
      limits.Enough = (radius * radius - fromCentre.SquareNorm()) / (2 * (radius + fromCentre * iNormal));
  }
  ZorPolySphereContact contact;
  if (!_Tree->FindTangentSphere(iPoint, iNormal, limits, std::ref(judge), contact)) {
    limits.Bound = largest;
    if (!_Tree->FindTangentSphere(iPoint, iNormal, limits, std::ref(judge), contact)) return {};
  }
  ioNeighbour.Radius = contact.Radius;
  if (contact.Radius > limits.Enough) {
    ioNeighbour.EmptyCentre = iPoint + contact.Radius * iNormal;
    ioNeighbour.EmptyRadius = contact.Radius;
  }
  return {2 * contact.Radius, _Patches[At(contact.Triangle)].Face};
}

// Whether the ray may run along the whole patch.
bool ZorWallThicknessCollidablePolyhedron::IsAlong(int iTriangle, const ZorMathVector& iDirection) const {
  constexpr double corners[3][2] = {{0, 0}, {1, 0}, {0, 1}};
  return std::ranges::all_of(corners, [&](const double(&corner)[2]) {
    return std::abs(Evaluate(iTriangle, {}, corner[0], corner[1]).GetInwardNormal() * iDirection) < SharpSine;
  });
}

// From the hit of the triangle to that of the patch behind it.
double ZorWallThicknessCollidablePolyhedron::HitPatch(const ZorMathPoint& iFrom, const ZorMathVector& iDirection,
                                                      const ZorPolyHit& iHit) const {
  constexpr int MostSteps = 8;
  constexpr double LeastSlope = 1e-3, ShortStep = 1e-9;
  double distance = iHit.Parameter;
  if (_Patches[At(iHit.Triangle)].IsFlat) return distance;
  for (int step = 0; step < MostSteps; ++step) {
    const ZorMathPoint place = iFrom + distance * iDirection;
    const PatchPoint point = EvaluateBehind(iHit.Triangle, place, place);
    const ZorMathVector normal = point.GetInwardNormal();
    const double slope = iDirection * normal;
    if (std::abs(slope) < LeastSlope) break;
    const double further = (point.Place * normal) / slope;
    distance += further;
    if (std::abs(further) < ShortStep) break;
  }
  return distance;
}

// The first wall where the ray leaves the matter. None when it meets one from outside before: then it has slipped out unnoticed,
// along a wall or through a gap between mesh and edge.
ZorWallThicknessMeasure ZorWallThicknessCollidablePolyhedron::FindExit(const ZorMathPoint& iFrom,
                                                                       const ZorMathDirection& iNormal) const {
  const ZorMathVector& normal = iNormal;
  std::vector<ZorPolyHit> hits;
  _Tree->FindHits(iFrom, normal, 0, ZorMathInfinite, hits);
  std::ranges::sort(hits, [](const ZorPolyHit& first, const ZorPolyHit& second) {
    return std::pair(first.Parameter, first.Triangle) < std::pair(second.Parameter, second.Triangle);
  });
  for (const ZorPolyHit& hit : hits) {
    const Patch& patch = _Patches[At(hit.Triangle)];
    const double slope = normal * patch.Inwards;
    if (std::abs(slope) < SharpSine || (!patch.IsFlat && IsAlong(hit.Triangle, normal))) continue;
    const double thickness = HitPatch(iFrom, normal, hit);
    if (thickness < 0.1 * _Sag) continue;  // the face where it starts
    if (slope > 0) return {};
    return {thickness, patch.Face};
  }
  return {};
}

ZorWallThicknessMeasure ZorWallThicknessCollidablePolyhedron::CastRay(const ZorMathPoint& iPoint, const ZorMathDirection& iNormal,
                                                                      const ZorMathVector& iWayInside) const {
  // Parts have many points exactly opposite an edge or a corner, or on one with a wall beside that runs along the ray. Rounding
  // must not decide there: of some rays round the point, at least one in every right angle, the shortest counts. Where all of
  // them run outside the mesh, because it lies inside a round edge, wider ones don't.
  constexpr double Little = 1e-6;
  constexpr int Rays = 5;
  const ZorMathDirection first = GetNormalTo(iNormal), second = iNormal ^ first;
  ZorWallThicknessMeasure best;
  for (const double radius : {Little, 1.5 * _Sag}) {
    for (int ray = 0; ray <= Rays; ++ray) {
      const double angle = ray * Zor2PI / Rays;
      const ZorMathVector way = ray == Rays ? iWayInside : std::cos(angle) * first + std::sin(angle) * second;
      if (way.SquareNorm() == 0) continue;
      const ZorWallThicknessMeasure measure = FindExit(iPoint + radius * way, iNormal);
      if (measure.Thickness >= 0 && !(best.Thickness >= 0 && best.Thickness <= measure.Thickness)) best = measure;
    }
    if (best.Thickness >= 0) break;
  }
  return best;
}
