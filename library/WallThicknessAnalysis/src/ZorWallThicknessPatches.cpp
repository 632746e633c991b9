/*
 * Evaluates triangles bent into quadratic patches, with bulge n lifting the side from corner n to
 * the next. Evaluate gives the place and tangents at u and v, and the searches build on it.
 * Approach takes one step from such a point towards the place nearest to a target, while Hit
 * starts from where a ray meets the flat triangle and corrects the parameter until it meets the
 * patch.
 */
#include "ZorWallThicknessPatches.h"

#include <algorithm>
#include <utility>

static constexpr double SharpSine = 0.0087;  // of half a degree: what leans less is parallel

ZorWallThicknessPatches::Point ZorWallThicknessPatches::Evaluate(int iTriangle, const ZorMathPoint& iFrom, double iU,
                                                                 double iV) const {
  const ZorPolyTriangle& triangle = _Mesh->GetTriangle(iTriangle);
  const Patch& patch = At(iTriangle);
  const ZorMathPoint& start = _Mesh->GetPoint(triangle.Vertex[0]);
  Point point;
  point.AlongU = _Mesh->GetPoint(triangle.Vertex[1]) - start;
  point.AlongV = _Mesh->GetPoint(triangle.Vertex[2]) - start;
  point.Place = (start - iFrom) + iU * point.AlongU + iV * point.AlongV;
  if (patch.IsFlat) return point;
  const double w = 1 - iU - iV;
  // A bulge is four times the offset of its side's middle: there u = 0.5 and v = 0 give w * u =
  // 0.25, so the full offset is added. At the corners all three products are 0.
  point.Place += w * iU * patch.Bulge[0] + iU * iV * patch.Bulge[1] + iV * w * patch.Bulge[2];
  point.AlongU += (w - iU) * patch.Bulge[0] + iV * (patch.Bulge[1] - patch.Bulge[2]);
  point.AlongV += (w - iV) * patch.Bulge[2] + iU * (patch.Bulge[1] - patch.Bulge[0]);
  return point;
}

ZorWallThicknessPatches::Point ZorWallThicknessPatches::EvaluateBehind(int iTriangle, const ZorMathPoint& iFrom,
                                                                       const ZorMathPoint& iOnTriangle) const {
  const ZorPolyTriangle& triangle = _Mesh->GetTriangle(iTriangle);
  const ZorMathPoint& start = _Mesh->GetPoint(triangle.Vertex[0]);
  const ZorMathVector first = _Mesh->GetPoint(triangle.Vertex[1]) - start, second = _Mesh->GetPoint(triangle.Vertex[2]) - start;
  const ZorMathVector place = iOnTriangle - start, round = first ^ second;
  // The triangle must have an area, since this divides. A point off its plane is dropped along the
  // normal, as that part cancels in the products below.
  const double square = round.SquareNorm();
  return Evaluate(iTriangle, iFrom, ((place ^ second) * round) / square, ((first ^ place) * round) / square);
}

double ZorWallThicknessPatches::Approach(int iTriangle, const Point& iFrom, const ZorMathVector& iWay, double& ioU,
                                         double& ioV) const {
  double uu = iFrom.AlongU.SquareNorm(), vv = iFrom.AlongV.SquareNorm(), uv = iFrom.AlongU * iFrom.AlongV;
  double size = uu * vv - uv * uv;
  // Nearly parallel tangents give no usable step; 0 then leaves u and v as they are.
  if (!(size > 1e-12 * uu * vv)) return 0;
  // Where the patch bends away, that point lies closer by than on the tangent plane.
  const ZorMathVector(&bulge)[3] = At(iTriangle).Bulge;
  const double bendU = 2 * (bulge[0] * iWay), bendV = 2 * (bulge[2] * iWay);
  const double bendUV = (bulge[0] + bulge[2] - bulge[1]) * iWay;
  const double bentSize = (uu + bendU) * (vv + bendV) - (uv + bendUV) * (uv + bendUV);
  // The bend counts only while the system stays positive definite; otherwise the step could lead
  // away from the target.
  if (bendU >= 0 && bendV >= 0 && bentSize >= size) {
    uu += bendU;
    vv += bendV;
    uv += bendUV;
    size = bentSize;
  }
  const double alongU = iFrom.AlongU * iWay, alongV = iFrom.AlongV * iWay;
  double u = std::max(0.0, ioU + (alongU * vv - alongV * uv) / size), v = std::max(0.0, ioV + (alongV * uu - alongU * uv) / size);
  // Brings the place back into the triangle: u = 0.9 and v = 0.6 become 0.6 and 0.4.
  if (const double sum = u + v; sum > 1) {
    u /= sum;
    v /= sum;
  }
  return std::abs(std::exchange(ioU, u) - u) + std::abs(std::exchange(ioV, v) - v);
}

double ZorWallThicknessPatches::Hit(const ZorMathPoint& iOrigin, const ZorMathVector& iDirection,
                                    const ZorPolyHit& iFlatHit) const {
  constexpr int MostSteps = 16;
  constexpr double ShortStep = 1e-9;
  double parameter = iFlatHit.Parameter, last = ZorMathInfinite;
  for (int step = 0; step < MostSteps; ++step) {
    const ZorMathPoint place = iOrigin + parameter * iDirection;
    // Place counts from the ray's current point, so its part along the normal over the slope leads
    // along the ray to the tangent plane: 0.2 over 0.5 moves on by 0.4.
    const Point point = EvaluateBehind(iFlatHit.Triangle, place, place);
    const ZorMathVector normal = point.GetNormal();
    const double slope = iDirection * normal;
    if (std::abs(slope) < SharpSine) break;  // here they touch
    const double further = (point.Place * normal) / slope;
    // A step longer than the last one is not taken, so the parameter reached before it is
    // returned.
    if (std::abs(further) > last) break;  // or they just miss each other
    last = std::abs(further);
    parameter += further;
    if (std::abs(further) < ShortStep) break;
  }
  return parameter;
}

bool ZorWallThicknessPatches::MayRunAlong(int iTriangle, const ZorMathVector& iDirection) const {
  if (IsFlat(iTriangle)) return std::abs(iDirection * GetNormal(iTriangle)) < SharpSine;
  constexpr double corners[3][2] = {{0, 0}, {1, 0}, {0, 1}};
  // A bent patch is judged by the normals at its three corners alone.
  return std::ranges::all_of(corners, [&](const double(&corner)[2]) {
    return std::abs(Evaluate(iTriangle, {}, corner[0], corner[1]).GetNormal() * iDirection) < SharpSine;
  });
}
