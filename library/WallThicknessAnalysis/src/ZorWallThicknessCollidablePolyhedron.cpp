#include "ZorWallThicknessCollidablePolyhedron.h"

#include <algorithm>
#include <functional>

#include "ZorWallThicknessNormals.h"

namespace {

constexpr double SharpSine = 0.0087;  // of half a degree: what leans less is parallel

// A wall lies on the other side of a point once it has turned by this angle from the plane there, 10 degrees. What turns less
// goes on beside the point: the same face, above all, where the last traces of the mesh would count for more than its bend.
constexpr double LeastTurn = 0.0152;  // 1 - cosine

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
    const ZorMathVector toCentre = radius * iNormal - point.Place;
    const double uu = point.AlongU.SquareNorm(), vv = point.AlongV.SquareNorm(), uv = point.AlongU * point.AlongV;
    const double alongU = point.AlongU * toCentre, alongV = point.AlongV * toCentre, size = uu * vv - uv * uv;
    if (!(size > 1e-12 * uu * vv)) break;
    const double before[2] = {u, v};
    u = std::max(0.0, u + (alongU * vv - alongV * uv) / size);
    v = std::max(0.0, v + (alongV * uu - alongU * uv) / size);
    if (u + v > 1) {
      const double sum = u + v;
      u /= sum;
      v /= sum;
    }
    if (std::abs(u - before[0]) + std::abs(v - before[1]) < ShortStep) break;
  }
  return best;
}

ZorWallThicknessMeasure ZorWallThicknessCollidablePolyhedron::FitSphere(const ZorMathPoint& iPoint,
                                                                        const ZorMathDirection& iNormal,
                                                                        ZorWallThicknessEmptySphere& ioEmpty) const {
  const ZorMathVector& normal = iNormal;
  const auto judge = [&](ZorPolySphereContact& contact, double best) {
    if (!(contact.Radius < best) && _Patches[At(contact.Triangle)].IsFlat) return ZorMathInfinite;
    if (normal * _Patches[At(contact.Triangle)].Inwards > _Patches[At(contact.Triangle)].BesideFrom) return ZorMathInfinite;
    const PatchPoint point = TouchPatch(iPoint, normal, contact);
    if (!(contact.Radius < best)) return ZorMathInfinite;
    // Both the way there and the wall itself have to turn.
    const bool isBeside = point.Place * normal < LeastTurn * contact.Radius || normal * point.GetInwardNormal() > 1 - LeastTurn;
    return isBeside ? ZorMathInfinite : contact.Radius;
  };
  ZorPolyMeshTree::SphereLimits limits;
  limits.Bound = (_Tree->GetBox().GetHigh() - _Tree->GetBox().GetLow()).Norm() / 2;  // spheres inside the volume are smaller
  limits.Margin = _Margin;
  // The largest sphere here that lies in the empty one, but for a quarter of the sag.
  const double radius = ioEmpty.Radius + 0.25 * _Sag;
  const ZorMathVector fromCentre = iPoint - ioEmpty.Centre;
  if (ioEmpty.Radius > 0 && fromCentre.SquareNorm() < radius * radius)
    limits.Enough = (radius * radius - fromCentre.SquareNorm()) / (2 * (radius + fromCentre * normal));
  // Places follow one another closely: a little more than the last radius will do for most.
  const double bound = limits.Bound;
  limits.Bound = ioEmpty.Last > 0 ? std::min(bound, 1.25 * ioEmpty.Last) : bound;
  ZorPolySphereContact contact;
  if (!_Tree->FindTangentSphere(iPoint, iNormal, limits, std::ref(judge), contact)) {
    if (limits.Bound == bound) return {};
    limits.Bound = bound;
    if (!_Tree->FindTangentSphere(iPoint, iNormal, limits, std::ref(judge), contact)) return {};
  }
  if (contact.Radius > limits.Enough) ioEmpty = {iPoint + contact.Radius * normal, contact.Radius, 0};
  ioEmpty.Last = contact.Radius;
  return {2 * contact.Radius, _Patches[At(contact.Triangle)].Face};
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
    const PatchPoint point = EvaluateBehind(hit.Triangle, iFrom, iFrom + hit.Parameter * normal);
    const ZorMathVector inwards = point.GetInwardNormal();
    const double slope = normal * inwards;
    if (std::abs(slope) < SharpSine) continue;  // it runs along this wall
    const double thickness = (point.Place * inwards) / slope;
    if (thickness < 0.1 * _Sag) continue;  // the face where it starts
    if (slope > 0) return {};
    return {thickness, _Patches[At(hit.Triangle)].Face};
  }
  return {};
}

ZorWallThicknessMeasure ZorWallThicknessCollidablePolyhedron::CastRay(const ZorMathPoint& iPoint, const ZorMathDirection& iNormal,
                                                                      const ZorMathVector& iWayInside) const {
  // From a border the ray may run in a wall beside, or just outside where that wall's triangles lie inside it. A little further
  // into the face it meets what it should.
  constexpr double Little = 0.001;
  ZorWallThicknessMeasure measure;
  for (const double step : {0.0, Little, 1.5 * _Sag + Little})
    if (measure.Thickness < 0) measure = FindExit(iPoint + step * iWayInside, iNormal);
  return measure;
}
