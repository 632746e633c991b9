/*
 * Finds feet, normals and curvatures on a face's surface, and builds the surface that stands off
 * it by a given move. A sheet is first given its surface with Set, while Side, Move and Middle are
 * set from outside; the questions about tips, feet and the moved surface read them, so they must
 * be right beforehand. Planes and round surfaces are answered by formula, free-form ones by Newton
 * steps that start from the place passed in. Two free functions stand beside the sheet: one solves
 * weighted wishes for a step, the other prolongs swept and spline surfaces so that there is
 * something to find beyond a face's border.
 */
#include "offset/MovedSheet.h"

#include <ElSLib.hxx>
#include <GeomLib.hxx>
#include <Geom_BSplineCurve.hxx>
#include <Geom_BSplineSurface.hxx>
#include <Geom_Circle.hxx>
#include <Geom_ConicalSurface.hxx>
#include <Geom_CylindricalSurface.hxx>
#include <Geom_OffsetSurface.hxx>
#include <Geom_Plane.hxx>
#include <Geom_SphericalSurface.hxx>
#include <Geom_SurfaceOfLinearExtrusion.hxx>
#include <Geom_SurfaceOfRevolution.hxx>
#include <Geom_ToroidalSurface.hxx>
#include <Geom_TrimmedCurve.hxx>
#include <Standard_Failure.hxx>
#include <TColStd_Array1OfInteger.hxx>
#include <TColStd_Array1OfReal.hxx>
#include <TColgp_Array1OfPnt.hxx>
#include <algorithm>
#include <array>
#include <cmath>
#include <optional>

namespace {

// With two unit normals of weight 1 at an angle a, the smaller eigenvalue is 1 - cos a, about a *
// a / 2. The limit of 2e-5 thus lies at about 0.0063 radians: normals closer than that count as
// one direction. FindFoot uses the same number as a distance from an axis.
constexpr double NoDirection = 2e-5;  // eigenvalue below which the wishes say nothing
constexpr double LeastRadius = 1e-7;  // mm
constexpr double PoleDistance = 1e-4;

// Eigenvalues and vectors (in columns) of a symmetric matrix, which becomes diagonal.
void Diagonalise(double (&ioMatrix)[3][3], double (&oVectors)[3][3]) {
  for (int i = 0; i < 3; i++)
    for (int j = 0; j < 3; j++) oVectors[i][j] = i == j;
  // Jacobi's method: each turn makes one element beside the diagonal zero and may spoil the others
  // a little, so the three pairs are gone through repeatedly. The number of sweeps is fixed; once
  // all is diagonal the rest are skipped by the test below.
  for (int sweep = 0; sweep < 12; sweep++)
    for (int p = 0; p < 2; p++)
      for (int q = p + 1; q < 3; q++) {
        // Also keeps the division by this element from failing.
        if (std::abs(ioMatrix[p][q]) < 1e-30) continue;
        const double ratio = (ioMatrix[q][q] - ioMatrix[p][p]) / (2 * ioMatrix[p][q]);
        // The smaller of the two possible tangents, so that no turn exceeds 45 degrees. For rows
        // (2, 1) and (1, 2) the ratio is 0 and the tangent 1, which leaves 1 and 3 on the
        // diagonal.
        const double tangent = (ratio >= 0 ? 1 : -1) / (std::abs(ratio) + std::sqrt(ratio * ratio + 1));
        const double cosine = 1 / std::sqrt(tangent * tangent + 1), sine = tangent * cosine;
        const auto turn = [&](double& ioFirst, double& ioSecond) {
          const double first = ioFirst, second = ioSecond;
          ioFirst = cosine * first - sine * second;
          ioSecond = sine * first + cosine * second;
        };
        // Columns and then rows must both be turned, else the matrix would not stay symmetric. The
        // vectors are turned by columns alone and so gather up the product of all turns.
        for (auto& row : ioMatrix) turn(row[p], row[q]);
        for (int k = 0; k < 3; k++) turn(ioMatrix[p][k], ioMatrix[q][k]);
        for (auto& row : oVectors) turn(row[p], row[q]);
      }
}

double ShiftNextTo(double iValue, double iOther, double iPeriod) {
  // The result lies at most half a period from the other value: 0.1 next to 6.2 with a period of 2
  // pi becomes 6.383. A period of 0 means none.
  return iPeriod > 0 ? iValue + iPeriod * std::round((iOther - iValue) / iPeriod) : iValue;
}

// Back to the foot of a gap on a border, with the curvature unless there is no minimum near by.
double StepAlong(const gp_Vec& iTangent, const gp_Vec& iBend, const gp_Vec& iGap) {
  constexpr double least = 1e-3;
  // This is the second derivative of half the squared distance. On a circle of radius 2, with the
  // point 3 from its centre, flat is 4 and bent 4 + 2 = 6; with the point at the centre bent is 0,
  // and flat is taken instead.
  const double flat = iTangent * iTangent, bent = flat + iGap * iBend;
  return iGap * iTangent / ((bent > least * flat ? bent : flat) + 1e-12);
}

// Newton steps towards the nearest point of a free-form surface, within its limits. A step that leads away from it was too long.
void RefineFoot(const GeomAdaptor_Surface& iSurface, const gp_XYZ& iPoint, const ParamBox& iLimits, double& ioU, double& ioV) {
  constexpr double farther = 1 + 1e-9;
  // So large that the first round accepts the start, whatever its distance.
  double lastU = ioU, lastV = ioV, last = 1e100;
  for (int round = 0; round < 20; round++) {
    gp_Pnt value;
    gp_Vec du, dv, duu, dvv, duv;
    iSurface.D2(ioU, ioV, value, du, dv, duu, dvv, duv);
    const gp_Vec gap(value.XYZ() - iPoint);
    // Halves the way back to the last accepted place instead of computing a new step. Each halving
    // uses up one of the rounds. The slight slack in the comparison keeps rounding at the foot
    // from counting as a step away.
    if (const double distance = gap.Magnitude(); distance > farther * last) {
      ioU = (ioU + lastU) / 2;
      ioV = (ioV + lastV) / 2;
      continue;
    } else {
      last = distance;
      lastU = ioU;
      lastV = ioV;
    }
    const double slopeU = gap * du, slopeV = gap * dv;
    double uu = du * du + gap * duu, uv = du * dv + gap * duv, vv = dv * dv + gap * dvv, determinant = uu * vv - uv * uv;
    // A matrix that isn't clearly positive belongs to a saddle or a maximum, and a full Newton
    // step would go towards that. Without the curvature terms the step leads downhill.
    if (uu <= 0 || determinant <= 1e-6 * uu * std::abs(vv)) {  // no minimum near by: without the curvature
      uu = du * du + 1e-12;
      uv = du * dv;
      vv = dv * dv + 1e-12;
      determinant = uu * vv - uv * uv;
      // Here the two tangents are nearly parallel or one has vanished. Without the mixed term each
      // parameter goes its own way, and the small additions above keep the determinant from being
      // zero.
      if (determinant <= 1e-12 * uu * vv) {
        uv = 0;
        determinant = uu * vv;
      }
    }
    // Solves the two equations matrix * step = -slope by Cramer's rule.
    const double wantedU = ioU + (uv * slopeV - vv * slopeU) / determinant;
    const double wantedV = ioV + (uv * slopeU - uu * slopeV) / determinant;
    double nextU = std::clamp(wantedU, iLimits.LowU, iLimits.HighU), nextV = std::clamp(wantedV, iLimits.LowV, iLimits.HighV);
    // Along a border only the other parameter moves, also where both would leave.
    const bool leavesU = nextU != wantedU, leavesV = nextV != wantedV;
    // The step of one parameter was computed on the assumption that the other moves along with it.
    // Once that one is stopped at its limit, the remaining one needs a step of its own. If both
    // leave and neither stands at its limit yet, the place first goes to the corner, and the next
    // round decides.
    if (leavesU && (!leavesV || nextU == ioU))
      nextV = std::clamp(ioV - StepAlong(dv, dvv, gap), iLimits.LowV, iLimits.HighV);
    else if (leavesV && (!leavesU || nextV == ioV))
      nextU = std::clamp(ioU - StepAlong(du, duu, gap), iLimits.LowU, iLimits.HighU);
    // Measured in space, not in parameters, so that the speed of the surface doesn't matter.
    const bool isDone = std::abs(nextU - ioU) * du.Magnitude() + std::abs(nextV - ioV) * dv.Magnitude() < 1e-11;
    ioU = nextU;
    ioV = nextV;
    if (isDone) return;
  }
}

// Angle round an axis and distance from it. With a start, a point that has passed the axis belongs to the side that it came from:
// its distance is negative.
gp_XY FindRoundPlace(const gp_Ax3& iFrame, const gp_XYZ& iFrom, const double* iStart) {
  const gp_XY flat(iFrom * iFrame.XDirection().XYZ(), iFrom * iFrame.YDirection().XYZ());
  const double angle = std::atan2(flat.Y(), flat.X());
  // Beyond 135 degrees from the start the point counts as having passed. With a start of 0 a point
  // at x = -1 has the angle pi; it becomes angle 2 pi with distance -1, which is the same point,
  // seen from the side of the start.
  const bool hasPassed = iStart && std::abs(std::remainder(angle - *iStart, 2 * M_PI)) > 0.75 * M_PI;
  return hasPassed ? gp_XY(angle + M_PI, -flat.Modulus()) : gp_XY(angle, flat.Modulus());
}

// On the nappe that its parameters describe, also beyond the apex.
gp_XY FindConeFoot(const gp_Cone& iCone, const gp_XYZ& iPoint, const double* iStart) {
  const gp_XYZ from = iPoint - iCone.Location().XYZ();
  const gp_XY round = FindRoundPlace(iCone.Position(), from, iStart);
  // Projects the point on the straight line of the cone at this angle, whose direction is the sine
  // outwards and the cosine along the axis. With half an angle of 30 degrees, a reference radius
  // of 1 and a point at distance 2 and height 0, the second parameter is 0.5.
  return {round.X(), (round.Y() - iCone.RefRadius()) * std::sin(iCone.SemiAngle()) +
                         from * iCone.Axis().Direction().XYZ() * std::cos(iCone.SemiAngle())};
}

gp_XY FindTorusFoot(const gp_Torus& iTorus, const gp_XYZ& iPoint, const double* iStart) {
  const gp_XYZ from = iPoint - iTorus.Location().XYZ();
  const gp_XY round = FindRoundPlace(iTorus.Position(), from, iStart);
  return {round.X(), std::atan2(from * iTorus.Axis().Direction().XYZ(), round.Y() - iTorus.MajorRadius())};
}

double DistanceToAxis(const gp_XYZ& iPoint, const gp_Ax1& iAxis) {
  return ((iPoint - iAxis.Location().XYZ()) ^ iAxis.Direction().XYZ()).Modulus();
}

}  // namespace

// Solves the normal equations of the weighted wishes in the directions of their eigenvectors.
// Directions with too small an eigenvalue are left out, which is what keeps the step short;
// without wishes it is zero. Two equal normals with rests 1 and 3 and weights 1 give the
// eigenvalue 2, the sum 4 and so a step of 2. Since the limit applies to weighted sums, a lone
// wish for a unit normal with weight 0.004 yields 1.6e-5 and moves nothing.
gp_XYZ LeastStep(const std::vector<StepWish>& iWishes) {
  double matrix[3][3] = {}, rest[3] = {}, vectors[3][3];
  for (const StepWish& wish : iWishes)
    for (int i = 0; i < 3; i++) {
      const double weighted = wish.Weight * wish.Weight * wish.Normal.Coord(i + 1);
      rest[i] += weighted * wish.Rest;
      for (int j = 0; j < 3; j++) matrix[i][j] += weighted * wish.Normal.Coord(j + 1);
    }
  Diagonalise(matrix, vectors);
  gp_XYZ step;
  for (int k = 0; k < 3; k++)
    if (matrix[k][k] > NoDirection) {
      const gp_XYZ direction(vectors[0][k], vectors[1][k], vectors[2][k]);
      step += direction * (direction * gp_XYZ(rest[0], rest[1], rest[2]) / matrix[k][k]);
    }
  return step;
}

void MovedSheet::Set(const Handle(Geom_Surface) & iSurface) {
  constexpr double endless = 1e9;
  _Surface = iSurface;
  _Adaptor.Load(_Surface);
  _Surface->Bounds(_LowU, _HighU, _LowV, _HighV);
  _PeriodU = _Surface->IsUPeriodic() ? _Surface->UPeriod() : 0;
  _PeriodV = _Surface->IsVPeriodic() ? _Surface->VPeriod() : 0;
  // A periodic parameter has no border at its seam, so the search must be able to run across it
  // without being stopped by a limit.
  if (_PeriodU > 0) std::tie(_LowU, _HighU) = std::pair(-endless, endless);
  if (_PeriodV > 0) std::tie(_LowV, _HighV) = std::pair(-endless, endless);
}

bool MovedSheet::IsPole(const gp_XYZ& iPoint) const {
  if (Type() == GeomAbs_Cone) return _Adaptor.Cone().Apex().XYZ().IsEqual(iPoint, PoleDistance);
  // The distance from the axis suffices for a point on the sphere, since this meets its axis at
  // the poles alone.
  return Type() == GeomAbs_Sphere && DistanceToAxis(iPoint, _Adaptor.Sphere().Position().Axis()) < PoleDistance;
}

bool MovedSheet::IsPoint(const gp_XY& iFirst, const gp_XY& iSecond) const {
  constexpr double apart = 0.01;  // of the surface
  const gp_XY way = iSecond - iFirst;
  // Over a short way the points would coincide on any surface, which tells nothing about a pole.
  if (std::abs(way.X()) < apart * (_HighU - _LowU) && std::abs(way.Y()) < apart * (_HighV - _LowV)) return false;
  return std::ranges::all_of(std::array{0.25, 0.5, 0.75, 1.},
                             [&](double iRatio) { return Value(iFirst + way * iRatio).IsEqual(Value(iFirst), PoleDistance); });
}

int MovedSheet::FreeParameterAt(const gp_XY& iPlace) const {
  gp_Pnt point;
  gp_Vec du, dv;
  constexpr double slow = 1e-4;  // of the other's speed
  _Adaptor.D1(iPlace.X(), iPlace.Y(), point, du, dv);
  const double alongU = du.Magnitude(), alongV = dv.Magnitude();
  // The parameter whose derivative nearly vanishes is the one without meaning. Where both vanish
  // neither comparison holds, and the answer is 0.
  return alongU < slow * alongV ? 1 : alongV < slow * alongU ? 2 : 0;
}

gp_XYZ MovedSheet::Normal(gp_XY iPlace) const {
  if (Type() == GeomAbs_Cone) {  // the same nappe's normal, also beyond the apex
    const gp_Cone cone = _Adaptor.Cone();
    const gp_Ax3& frame = cone.Position();
    const gp_XYZ out = frame.XDirection().XYZ() * std::cos(iPlace.X()) + frame.YDirection().XYZ() * std::sin(iPlace.X());
    // Su x Sv has the local radius as a factor, which is zero at the apex and changes its sign
    // beyond it. This formula leaves the factor out, so the normal depends on the angle alone. In
    // a left-handed frame Su x Sv points the other way.
    return (out * std::cos(cone.SemiAngle()) - frame.Direction().XYZ() * std::sin(cone.SemiAngle())) *
           (frame.Direct() ? Side : -Side);
  }
  for (int round = 0; round < 6; round++) {  // from a pole on towards the middle
    gp_Pnt point;
    gp_Vec du, dv;
    _Adaptor.D1(iPlace.X(), iPlace.Y(), point, du, dv);
    const gp_Vec normal = du ^ dv;
    const double size = normal.Magnitude();
    // The first test fails where the tangents are parallel or one of them vanishes, the second
    // where both are tiny. Only past both may the normal be divided by its size.
    if (size > 1e-9 * (du.SquareMagnitude() + dv.SquareMagnitude()) && size > 1e-14) return normal.XYZ() * (Side / size);
    // The first shift is a hundred-thousandth of the way to the middle, and each further one ten
    // times as large a share, so that the normal comes from as near to the asked place as
    // possible.
    iPlace += (Middle - iPlace) * std::pow(10., round - 5);
  }
  // A zero vector, not a unit one: no place that was tried had a normal.
  return {};
}

// Splits the direction into its shares along Su and Sv, then applies the second derivatives to
// them. The result isn't divided by the squared length of the direction, which GoesOn allows for.
// On a sphere of radius 2 with Su x Sv outwards a unit vector gives -0.5, one of length 2 gives
// -2. Where Su and Sv span no plane, the answer is 0.
double MovedSheet::Curvature(const gp_XY& iPlace, const gp_XYZ& iTowards) const {
  gp_Pnt point;
  gp_Vec du, dv, duu, dvv, duv;
  _Adaptor.D2(iPlace.X(), iPlace.Y(), point, du, dv, duu, dvv, duv);
  const double e = du * du, f = du * dv, g = dv * dv, determinant = e * g - f * f;
  if (determinant < 1e-20) return 0;
  const double alongU = iTowards * du.XYZ(), alongV = iTowards * dv.XYZ();
  const double u = (alongU * g - alongV * f) / determinant, v = (alongV * e - alongU * f) / determinant;
  return (du ^ dv).Normalized() * (duu * (u * u) + duv * (2 * u * v) + dvv * (v * v));
}

MovedSheet::Foot MovedSheet::FindFoot(const gp_XYZ& iPoint, gp_XY& ioPlace) const {
  double u = ioPlace.X(), v = ioPlace.Y();
  // The start decides about the side of the axis just for sheets with a tip. On others the nearest
  // side is right, whatever the start.
  const double startU = u, *const start = HasTip() ? &startU : nullptr;
  switch (Type()) {
    case GeomAbs_Plane:
      ElSLib::Parameters(_Adaptor.Plane(), gp_Pnt(iPoint), u, v);
      break;
    case GeomAbs_Cylinder:
      ElSLib::Parameters(_Adaptor.Cylinder(), gp_Pnt(iPoint), u, v);
      break;
    case GeomAbs_Cone:
      FindConeFoot(_Adaptor.Cone(), iPoint, start).Coord(u, v);
      break;
    case GeomAbs_Sphere:
      ElSLib::Parameters(_Adaptor.Sphere(), gp_Pnt(iPoint), u, v);
      break;
    case GeomAbs_Torus:
      FindTorusFoot(_Adaptor.Torus(), iPoint, start).Coord(u, v);
      break;
    default:
      RefineFoot(_Adaptor, iPoint, {_LowU, _HighU, _LowV, _HighV}, u, v);
  }
  gp_Pnt point;
  gp_Vec du, dv;
  _Adaptor.D1(u, v, point, du, dv);
  // At a pole the free parameter stays.
  const double longest = std::max(du.Magnitude(), dv.Magnitude());
  const bool isOnAxis = (Type() == GeomAbs_Cone && DistanceToAxis(iPoint, _Adaptor.Cone().Axis()) < NoDirection) ||
                        (Type() == GeomAbs_Sphere && DistanceToAxis(iPoint, _Adaptor.Sphere().Position().Axis()) < NoDirection) ||
                        (Type() == GeomAbs_Torus && HasTip() && DistanceToAxis(iPoint, _Adaptor.Torus().Axis()) < NoDirection);
  // On the axis or at a pole the computed angle is mere rounding noise. The caller's angle is
  // kept, and the point is taken anew to fit it.
  if (isOnAxis || du.Magnitude() < 1e-7 * longest) {
    u = ioPlace.X();
    _Adaptor.D0(u, v, point);
  } else if (dv.Magnitude() < 1e-7 * longest) {
    v = ioPlace.Y();
  }
  // The formulas return angles within one turn of their own. Without this shift a series of feet
  // across the seam would jump by a period.
  ioPlace = NextTo({u, v}, ioPlace);
  return {point.XYZ(), Normal(ioPlace)};
}

// On a round face of more than three quarters a point opposite to the middle hasn't passed the axis.
gp_XY MovedSheet::FindPlace(const gp_XYZ& iPoint) const {
  gp_XY beside = Middle, opposite = Middle + gp_XY(M_PI, 0);
  // Both searches differ in the start alone, which decides on which side of the axis the point is
  // taken to lie. The wrong side gives a foot away from the point, so the smaller miss tells which
  // one holds; a tie goes to the middle's side.
  const double miss = (FindFoot(iPoint, beside).Point - iPoint).Modulus();
  return HasTip() && (FindFoot(iPoint, opposite).Point - iPoint).Modulus() < miss ? NextTo(opposite, Middle) : beside;
}

gp_XY MovedSheet::NextTo(const gp_XY& iPlace, const gp_XY& iOther) const {
  return {ShiftNextTo(iPlace.X(), iOther.X(), _PeriodU), ShiftNextTo(iPlace.Y(), iOther.Y(), _PeriodV)};
}

double MovedSheet::MovedTubeRadius() const {
  const gp_Torus torus = _Adaptor.Torus();
  // In a right-handed frame Su x Sv points out of the tube. A minor radius of 2 with Side -1 and
  // Move 0.5 therefore becomes 1.5.
  return torus.MinorRadius() + (torus.Direct() ? 1 : -1) * Side * Move;
}

bool MovedSheet::HasTip() const {
  if (Type() == GeomAbs_Cone) return Move != 0;
  return Move != 0 && CrossesAxis();
}

// The type has to be asked first, since the adaptor yields a torus for nothing else.
bool MovedSheet::CrossesAxis() const { return Type() == GeomAbs_Torus && MovedTubeRadius() > _Adaptor.Torus().MajorRadius(); }

gp_XYZ MovedSheet::Tip() const {
  if (Type() == GeomAbs_Cone) {
    const gp_Cone cone = _Adaptor.Cone();
    const gp_XYZ axis = cone.Axis().Direction().XYZ();
    // The apex slides along the axis until the cone stands off by the move. With half an angle of
    // 30 degrees and the normal leaning back, normal * axis is -0.5, and a move of 1 shifts the
    // apex by -2. Call this with HasTip alone.
    return cone.Apex().XYZ() + axis * (Move / (Normal(Middle) * axis));
  }
  const gp_Torus torus = _Adaptor.Torus();
  // The grown circle of the tube cuts the axis at this height: with a major radius of 3 and a tube
  // of 5 it is 4. The root needs a tube larger than the major radius.
  const double radius = MovedTubeRadius(), height = std::sqrt(radius * radius - torus.MajorRadius() * torus.MajorRadius());
  return torus.Location().XYZ() + torus.Axis().Direction().XYZ() * std::copysign(height, std::sin(Middle.Y()));
}

// What lies between both tips of a torus with one, with its parameters.
MovedSheet::MovedSurface MovedSheet::MovedRound() const {
  const gp_Torus torus = _Adaptor.Torus();
  const gp_Ax3& frame = torus.Position();
  // The section meets the axis where its cosine is -major / tube. For 3 and 5 that is at 126.87
  // degrees, so the arc runs from 233.13 degrees over 253.74 to the other tip. The lower limit of
  // -1 serves a tube that falls just short of the axis.
  const double radius = MovedTubeRadius(), end = std::acos(std::max(-1., -torus.MajorRadius() / radius)), first = 2 * M_PI - end;
  const gp_Pnt centre(torus.Location().XYZ() + frame.XDirection().XYZ() * torus.MajorRadius());
  const gp_Circ section(gp_Ax2(centre, frame.XDirection() ^ frame.Direction(), frame.XDirection()), radius);
  const Handle(Geom_Curve) arc = new Geom_TrimmedCurve(new Geom_Circle(section), first, first + 2 * end);
  const double middle = first + end;
  const gp_Ax1 axis(torus.Location(), frame.XDirection() ^ frame.YDirection());  // the frame may be left-handed
  // The middle of the arc lies at 2 pi. A face around 0.5 is therefore shifted by 2 pi, one around
  // 6 not at all.
  return {new Geom_SurfaceOfRevolution(arc, axis), 2 * M_PI* std::round((middle - Middle.Y()) / (2 * M_PI))};
}

MovedSheet::MovedSurface MovedSheet::Moved() const {
  const double offset = Move * Side;  // along Su x Sv
  // A copy even when it stands still: halves of a cut face share theirs, and an edge between them needs two.
  if (CrossesAxis()) return MovedRound();
  if (offset == 0) return {Handle(Geom_Surface)::DownCast(_Surface->Copy())};
  const MovedSurface general{new Geom_OffsetSurface(_Surface, offset, true)};
  if (!IsElementary()) return general;

  gp_Pnt point;
  gp_Vec du, dv;
  // These parameters avoid the poles of a sphere. On a cone the face's own middle is used, which
  // the shift of the second parameter below relies on.
  _Adaptor.D1(0.3, Type() == GeomAbs_Cone ? Middle.Y() : 0.3, point, du, dv);
  const gp_XYZ normal = (du ^ dv).Normalized().XYZ();
  // None when nothing is left of it.
  const auto radius = [&](double iRadius, const gp_XYZ& iCentre) -> std::optional<double> {
    // The radius grows where the offset leads away from the centre. A radius of 5 with an offset
    // of -2 becomes 3; with -5 nothing is left, and the caller gets a null surface.
    const double moved = iRadius + (normal * (point.XYZ() - iCentre) > 0 ? offset : -offset);
    return moved > LeastRadius ? std::optional(moved) : std::nullopt;
  };
  switch (Type()) {
    case GeomAbs_Plane:
      return {Handle(Geom_Surface)::DownCast(_Surface->Translated(gp_Vec(normal * offset)))};
    case GeomAbs_Cylinder: {
      gp_Cylinder cylinder = _Adaptor.Cylinder();
      const gp_XYZ axis = cylinder.Axis().Direction().XYZ(), origin = cylinder.Location().XYZ();
      const auto moved = radius(cylinder.Radius(), origin + axis * ((point.XYZ() - origin) * axis));
      if (!moved) return {};
      cylinder.SetRadius(*moved);
      return {new Geom_CylindricalSurface(cylinder)};
    }
    case GeomAbs_Sphere: {
      gp_Sphere sphere = _Adaptor.Sphere();
      const auto moved = radius(sphere.Radius(), sphere.Location().XYZ());
      if (!moved) return {};
      sphere.SetRadius(*moved);
      return {new Geom_SphericalSurface(sphere)};
    }
    case GeomAbs_Torus: {
      gp_Torus torus = _Adaptor.Torus();
      const gp_XYZ axis = torus.Axis().Direction().XYZ(), origin = torus.Location().XYZ();
      // The centre that counts for the tube is that of its circle through the sample point, not
      // that of the torus.
      gp_XYZ out = point.XYZ() - origin;
      out -= axis * (out * axis);
      const auto moved = radius(torus.MinorRadius(), origin + out.Normalized() * torus.MajorRadius());
      if (!moved) return {};
      if (*moved > torus.MajorRadius() - 1e-6) return MovedRound();  // it just touches its axis
      torus.SetMinorRadius(*moved);
      return {new Geom_ToroidalSurface(torus)};
    }
    default: {  // a cone slides along its axis; its second parameter counts from its reference circle
      const gp_Cone cone = _Adaptor.Cone();
      const gp_XYZ axis = cone.Axis().Direction().XYZ();
      const gp_Cone moved = cone.Translated(gp_Vec(axis * (offset / (normal * axis))));
      double u = 0, v = 0;
      ElSLib::Parameters(moved, gp_Pnt(point.XYZ() + normal * offset), u, v);
      // The reference circle has slid along, so the same straight line is counted from elsewhere.
      // With half an angle of 30 degrees and an offset of 1 outwards the parameters grow by 1.732.
      return {new Geom_ConicalSurface(moved), v - Middle.Y()};
    }
  }
}

// Straight on beyond both ends, with the parameters that it had. What bends more and more towards an end would curl up there.
static Handle(Geom_Curve) ProlongStraight(const Handle(Geom_Curve) & iCurve, double iLength) {
  Handle(Geom_Curve) whole = iCurve;
  while (const auto trimmed = Handle(Geom_TrimmedCurve)::DownCast(whole)) whole = trimmed->BasisCurve();
  const auto spline = Handle(Geom_BSplineCurve)::DownCast(whole);
  if (spline.IsNull() || spline->IsPeriodic() || spline->IsClosed()) return iCurve;
  const int degree = spline->Degree(), oldPoles = spline->NbPoles(), oldKnots = spline->NbKnots();
  // Each end gets as many new poles as the degree, and one new knot. A cubic with 4 poles and
  // multiplicities 4, 4 becomes one with 10 poles and 4, 3, 3, 4, whose sum of 14 is poles +
  // degree + 1 as the engine demands.
  TColgp_Array1OfPnt poles(1, oldPoles + 2 * degree);
  TColStd_Array1OfReal weights(1, poles.Length()), knots(1, oldKnots + 2);
  TColStd_Array1OfInteger multiplicities(1, knots.Length());
  for (int i = 1; i <= oldPoles; i++) {
    poles(i + degree) = spline->Pole(i);
    weights(i + degree) = spline->Weight(i);
  }
  for (int i = 1; i <= oldKnots; i++) {
    knots(i + 1) = spline->Knot(i);
    multiplicities(i + 1) = spline->Multiplicity(i);
  }
  for (const bool isEnd : {false, true}) {
    const double end = isEnd ? spline->LastParameter() : spline->FirstParameter();
    const gp_XYZ point = spline->Value(end).XYZ(), tangent = spline->DN(end, 1).XYZ() * (isEnd ? 1 : -1);
    if (tangent.Modulus() < 1e-9) return iCurve;
    // Keeps the speed that the curve has at its end: at speed 5 a length of 10 takes 2 in the
    // parameter. Another span would leave a jump in the derivative at the joint.
    const double span = iLength / tangent.Modulus();
    for (int i = 1; i <= degree; i++) {
      const int pole = isEnd ? oldPoles + degree + i : degree + 1 - i;
      poles(pole) = gp_Pnt(point + tangent * (span * i / degree));
      weights(pole) = spline->Weight(isEnd ? oldPoles : 1);
    }
    knots(isEnd ? oldKnots + 2 : 1) = isEnd ? end + span : end - span;
    multiplicities(isEnd ? oldKnots + 2 : 1) = degree + 1;
    multiplicities(isEnd ? oldKnots + 1 : 2) = degree;
  }
  const Handle(Geom_BSplineCurve) prolonged = new Geom_BSplineCurve(poles, weights, knots, multiplicities, degree);
  // The last joint goes first: with degree 1 the knot vanishes altogether, and the numbers behind
  // it would shift.
  for (const int joint : {oldKnots + 1, 2}) prolonged->RemoveKnot(joint, degree - 1, 1e-9);  // it's smooth there
  return Handle(Geom_Curve)(prolonged);
}

static void ScaleParameters(const Handle(Geom_BSplineSurface) & ioSurface, bool iIsU, double iFactor) {
  TColStd_Array1OfReal knots(1, iIsU ? ioSurface->NbUKnots() : ioSurface->NbVKnots());
  iIsU ? ioSurface->UKnots(knots) : ioSurface->VKnots(knots);
  for (double& knot : knots) knot *= iFactor;
  iIsU ? ioSurface->SetUKnots(knots) : ioSurface->SetVKnots(knots);
}

// The engine goes on by as much in the parameters as in space. Where these run at another speed, that would soon change, and
// curves over the old border would bend there.
static Handle(Geom_BSplineSurface)
    ProlongBorder(const Handle(Geom_BSplineSurface) & iSurface, bool iIsU, bool iIsHigh, double iLength, int iContinuity) {
  constexpr double slowest = 1e-6;
  ParamBox box{};
  iSurface->Bounds(box.LowU, box.HighU, box.LowV, box.HighV);
  double speed = 0;
  for (const double across : {0.1, 0.3, 0.5, 0.7, 0.9}) {
    const gp_XY place = iIsU ? box.At(iIsHigh, across) : box.At(across, iIsHigh);
    speed += iSurface->DN(place.X(), place.Y(), iIsU, !iIsU).Magnitude() / 5;
  }
  const Handle(Geom_BSplineSurface) scaled = Handle(Geom_BSplineSurface)::DownCast(iSurface->Copy());
  // With a mean speed of 5 the knots are stretched fivefold, so that the surface runs at about 1.
  // A length of 10 then adds 10 to the parameter, which is 2 once scaled back. The old part
  // thereby keeps its parameters, which curves on the face and HasGrownEvenly depend on.
  if (speed > slowest) ScaleParameters(scaled, iIsU, speed);
  Handle(Geom_BoundedSurface) prolonged(scaled);
  GeomLib::ExtendSurfByLength(prolonged, iLength, iContinuity, iIsU, iIsHigh);
  const auto spline = Handle(Geom_BSplineSurface)::DownCast(prolonged);
  if (speed > slowest && !spline.IsNull()) ScaleParameters(spline, iIsU, 1 / speed);
  return spline;
}

// Whether the new border of a surface stands off the old one by about as much as asked, and nothing between them by more: beside
// a sliver of a piece the curvature says nothing, and what goes on with it runs far out and back.
static bool HasGrownEvenly(const Geom_Surface& iBefore, const Geom_Surface& iAfter, bool iIsU, bool iIsHigh, double iLength) {
  constexpr double least = 0.5, most = 1.5;
  ParamBox old{}, now{};
  iBefore.Bounds(old.LowU, old.HighU, old.LowV, old.HighV);
  iAfter.Bounds(now.LowU, now.HighU, now.LowV, now.HighV);
  for (int i = 0; i <= 8; i++) {
    const gp_XY from = iIsU ? old.At(iIsHigh, i / 8.) : old.At(i / 8., iIsHigh);
    gp_XY to = from;
    if (iIsU)
      to.SetX(iIsHigh ? now.HighU : now.LowU);
    else
      to.SetY(iIsHigh ? now.HighV : now.LowV);
    const gp_Pnt border = iBefore.Value(from.X(), from.Y());
    for (const double ratio : {0.25, 0.5, 0.75, 1.}) {
      const gp_XY place = from + (to - from) * ratio;
      const double grown = border.Distance(iAfter.Value(place.X(), place.Y()));
      // For a length of 10 the new border must stand 5 to 15 off the old one. Places between are
      // held to the upper limit alone, as they may well be near.
      if (grown > most * iLength || (ratio == 1 && grown < least * iLength)) return false;
    }
  }
  return true;
}

// Whether a surface goes on far enough beyond the place of a face. What has been extended for one move is for the next one, too:
// else a spline would get more and more poles.
static bool GoesOnBeyond(const Geom_Surface& iSurface, const ParamBox& iFace, bool iIsU, bool iIsHigh, double iLength) {
  constexpr double enough = 0.5;
  ParamBox whole{};
  iSurface.Bounds(whole.LowU, whole.HighU, whole.LowV, whole.HighV);
  return std::ranges::all_of(std::array{0.1, 0.5, 0.9}, [&](double iAcross) {
    const gp_XY from = iIsU ? iFace.At(iIsHigh, iAcross) : iFace.At(iAcross, iIsHigh);
    gp_XY to = from;
    if (iIsU)
      to.SetX(iIsHigh ? whole.HighU : whole.LowU);
    else
      to.SetY(iIsHigh ? whole.HighV : whole.LowV);
    return iSurface.Value(from.X(), from.Y()).Distance(iSurface.Value(to.X(), to.Y())) > enough * iLength;
  });
}

// Sweeps get a longer profile and ignore the face; splines are prolonged side by side; the rest
// come back as the same handle. A side that can't be prolonged stays as it was, without a message,
// so callers can't count on the full length everywhere.
Handle(Geom_Surface) ExtendSurface(const Handle(Geom_Surface) & iSurface, double iLength, const std::optional<ParamBox>& iFace) {
  if (const auto swept = Handle(Geom_SweptSurface)::DownCast(iSurface); !swept.IsNull() && iLength > 0) {
    const Handle(Geom_Curve) profile = ProlongStraight(swept->BasisCurve(), iLength);
    if (const auto turned = Handle(Geom_SurfaceOfRevolution)::DownCast(swept); !turned.IsNull())
      return new Geom_SurfaceOfRevolution(profile, turned->Axis());
    return new Geom_SurfaceOfLinearExtrusion(profile, swept->Direction());
  }
  const Handle(Geom_BSplineSurface) spline = Handle(Geom_BSplineSurface)::DownCast(iSurface);
  if (spline.IsNull() || iLength <= 0) return iSurface;
  ParamBox box{};
  spline->Bounds(box.LowU, box.HighU, box.LowV, box.HighV);
  const auto borderLength = [&](bool iIsU, bool iIsHigh) {
    double length = 0;
    gp_XYZ last;
    for (int i = 0; i <= 8; i++) {
      const gp_XY place = iIsU ? box.At(iIsHigh, i / 8.) : box.At(i / 8., iIsHigh);
      const gp_XYZ point = spline->Value(place.X(), place.Y()).XYZ();
      if (i > 0) length += (point - last).Modulus();
      last = point;
    }
    return length;
  };
  // Each side builds on what the ones before have added, while closedness, poles and the room
  // beyond the face are judged on the spline as given.
  Handle(Geom_BSplineSurface) extended = spline;
  for (const bool isU : {true, false})
    for (const bool isHigh : {false, true}) {
      if (isU ? spline->IsUClosed() : spline->IsVClosed()) continue;
      if (iFace && GoesOnBeyond(*spline, *iFace, isU, isHigh, iLength)) continue;
      if (borderLength(isU, isHigh) < 1e-3 * iLength) continue;  // a pole
      // The smoother continuation is tried first. A failure of the engine counts like an uneven
      // result: the next continuity gets its turn, and after the last one the side is left alone.
      for (const int continuity : {2, 1}) {                      // one that bends much curls up or runs away
        try {
          const Handle(Geom_BSplineSurface) longer = ProlongBorder(extended, isU, isHigh, iLength, continuity);
          if (longer.IsNull() || !HasGrownEvenly(*extended, *longer, isU, isHigh, iLength)) continue;
          extended = longer;
          break;
        } catch (const Standard_Failure&) {
        }
      }
    }
  return extended;
}
