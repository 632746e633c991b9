/*
 * Replaces a free-form surface by a plane, cylinder, cone, sphere or torus if one lies near
 * enough. RecogniseSurface takes points and normals on a grid, has candidates fitted to them, and
 * returns the first whose deviation, measured on the surface itself, stays below the limit. Limits
 * above ExactDeviation go to GuessRoughly, which tries shapes without judging the normals first;
 * others go to GuessSurfaces, which picks shapes by how the normals spread. Null means that no
 * candidate fits, here as in the single fits.
 */
#include "engine/KnownSurface.h"

#include <Geom_ConicalSurface.hxx>
#include <Geom_CylindricalSurface.hxx>
#include <Geom_Plane.hxx>
#include <Geom_SphericalSurface.hxx>
#include <Geom_ToroidalSurface.hxx>
#include <Precision.hxx>
#include <ShapeAnalysis_Surface.hxx>
#include <Standard_Failure.hxx>
#include <algorithm>
#include <cmath>
#include <math_Gauss.hxx>
#include <math_Jacobi.hxx>
#include <math_Matrix.hxx>
#include <vector>

// Which elementary surface a spline stands for, told by its normals: those of a plane are one, those of cylinders and cones lie
// on a circle, those of a sphere meet in its centre, those of a torus meet its axis.
namespace {

// Steps, not points: both grids have 7 by 7 = 49 places.
constexpr int StepsOfGrid = 6;
constexpr double GreatestRadius = 1e5;  // mm: the engine tells angles apart by 1e-7, which is a hundredth there

struct Samples {
  std::vector<gp_XYZ> Points, Normals;
  gp_XYZ Middle, MeanNormal;
  double Count() const { return static_cast<double>(Points.size()); }
};

Samples TakeSurfaceSamples(const Geom_Surface& iSurface, const ParamBox& iBox) {
  Samples samples;
  for (int i = 0; i <= StepsOfGrid; i++)
    for (int j = 0; j <= StepsOfGrid; j++) {
      // Runs from 0.03 to 0.97 of the box, off its borders, where a side may shrink to a point and
      // leave no normal.
      const gp_XY place = iBox.At(0.03 + 0.94 * i / StepsOfGrid, 0.03 + 0.94 * j / StepsOfGrid);
      gp_Pnt point;
      gp_Vec du, dv;
      iSurface.D1(place.X(), place.Y(), point, du, dv);
      const gp_Vec normal = du ^ dv;
      if (normal.Magnitude() < 1e-12) continue;
      samples.Points.push_back(point.XYZ());
      samples.Normals.push_back(normal.Normalized().XYZ());
      samples.Middle += point.XYZ();
      samples.MeanNormal += samples.Normals.back();
    }
  // Without samples the means would be divided by zero.
  if (samples.Points.empty()) return samples;
  samples.Middle /= samples.Count();
  samples.MeanNormal /= samples.Count();
  return samples;
}

struct Eigen {
  std::vector<double> Values;  // rising
  math_Vector Least;           // the first one's vector
};
// The solver promises no order of its values, so the least is sought by index and its vector
// fetched with that index; only then are the values sorted.
Eigen FindEigen(const math_Matrix& iMatrix) {
  const int size = iMatrix.RowNumber();
  Eigen eigen{{}, math_Vector(1, size)};
  const math_Jacobi solver(iMatrix);
  int least = 1;
  for (int i = 1; i <= size; i++) {
    eigen.Values.push_back(solver.Value(i));
    if (solver.Value(i) < solver.Value(least)) least = i;
  }
  solver.Vector(least, eigen.Least);
  std::ranges::sort(eigen.Values);
  return eigen;
}

void AddProduct(math_Matrix& ioMatrix, const gp_XYZ& iFactor, double iWeight = 1) {
  for (int i = 1; i <= 3; i++)
    for (int j = 1; j <= 3; j++) ioMatrix(i, j) += iWeight * iFactor.Coord(i) * iFactor.Coord(j);
}

// Gives zero for a singular matrix, so that the callers, who work relative to Middle, end up at
// Middle itself.
gp_XYZ Solve(const math_Matrix& iMatrix, const gp_XYZ& iRight) {
  const math_Gauss solver(iMatrix);
  if (!solver.IsDone()) return {};
  math_Vector right(1, 3), solution(1, 3);
  for (int i = 1; i <= 3; i++) right(i) = iRight.Coord(i);
  solver.Solve(right, solution);
  return {solution(1), solution(2), solution(3)};
}

// The point nearest to the lines along all normals.
gp_XYZ FindCentre(const Samples& iSamples) {
  math_Matrix matrix(1, 3, 1, 3, 0.);
  gp_XYZ right;
  for (std::size_t i = 0; i < iSamples.Points.size(); i++) {
    const gp_XYZ &normal = iSamples.Normals[i], point = iSamples.Points[i] - iSamples.Middle;
    // Identity minus the normal's product with itself keeps only what lies across the normal.
    // Summed over the samples, this gives the equations for the least squared distance to all the
    // lines.
    for (int k = 1; k <= 3; k++) matrix(k, k) += 1;
    AddProduct(matrix, normal, -1);
    right += point - normal * (normal * point);
  }
  return iSamples.Middle + Solve(matrix, right);
}

// A point on the line along the direction that all normals meet.
gp_XYZ FindAxisPoint(const Samples& iSamples, const gp_XYZ& iDirection) {
  math_Matrix matrix(1, 3, 1, 3, 0.);
  gp_XYZ right;
  for (std::size_t i = 0; i < iSamples.Points.size(); i++) {
    // The axis and a normal that meets it span a plane, and this is the plane's normal. Each
    // sample thus demands that the axis point lie in its plane; a normal parallel to the axis
    // spans none and is skipped.
    const gp_XYZ across = iDirection ^ iSamples.Normals[i];
    if (across.Modulus() < 1e-6) continue;
    const gp_XYZ direction = across.Normalized();
    AddProduct(matrix, direction);
    right += direction * (direction * (iSamples.Points[i] - iSamples.Middle));
  }
  // The planes leave the position along the axis open, which would make the matrix singular. This
  // term settles it at the height of Middle.
  AddProduct(matrix, iDirection, iSamples.Count());
  return iSamples.Middle + Solve(matrix, right);
}

// Null where the radius is too great, like the next one.
Handle(Geom_Surface) FitCylinderOrCone(const Samples& iSamples, const gp_XYZ& iAxis) {
  const gp_XYZ origin = FindAxisPoint(iSamples, iAxis);
  double meanHeight = 0, meanRadius = 0, heights = 0, products = 0;
  for (const gp_XYZ& point : iSamples.Points) {
    const double height = (point - origin) * iAxis, radius = ((point - origin) ^ iAxis).Modulus();
    meanHeight += height / iSamples.Count();
    meanRadius += radius / iSamples.Count();
    heights += height * height;
    products += height * radius;
  }
  if (meanRadius > GreatestRadius) return {};
  const gp_Ax3 frame(gp_Pnt(origin + iAxis * meanHeight), gp_Dir(iAxis));
  // On a cylinder the normals stand square to the axis, while on a cone they all lean along it by
  // the same amount.
  if (std::abs(iSamples.MeanNormal * iAxis) < 1e-5) return new Geom_CylindricalSurface(frame, meanRadius);
  // Slope of the line fitted to radius over height. Radii 1 and 3 at heights -1 and 1 give 2 / 2 =
  // 1, a half angle of 45 degrees, with radius 2 at the mean height.
  const double slope = (products - iSamples.Count() * meanHeight * meanRadius) /
                       std::max(1e-30, heights - iSamples.Count() * meanHeight * meanHeight);
  return new Geom_ConicalSurface(frame, std::atan(slope), meanRadius);
}

Handle(Geom_Surface) FitSphere(const Samples& iSamples) {
  const gp_Pnt centre(FindCentre(iSamples));
  double radius = 0;
  for (const gp_XYZ& point : iSamples.Points) radius += (point - centre.XYZ()).Modulus() / iSamples.Count();
  if (radius > GreatestRadius) return {};
  const gp_Ax2 towards(centre, gp_Dir(iSamples.MeanNormal));
  const gp_Ax2 frame = towards.Rotated(gp_Ax1(centre, towards.XDirection()), M_PI / 2);  // poles beside the face
  return new Geom_SphericalSurface(gp_Ax3(frame), radius);
}

// Null when the normals meet no common axis, or more than one.
Handle(Geom_Surface) FitTorus(const Samples& iSamples, bool iIsRough = false) {
  double size = 0;
  for (const gp_XYZ& point : iSamples.Points) size = std::max(size, (point - iSamples.Middle).Modulus());
  math_Matrix matrix(1, 6, 1, 6, 0.);
  for (std::size_t i = 0; i < iSamples.Points.size(); i++) {
    // A line as moment and direction. It meets the axis when its moment times the axis direction
    // plus its direction times the axis moment is zero, so the axis is the vector that the matrix
    // sends to zero, direction first. Dividing by size keeps moments comparable with unit normals.
    const gp_XYZ &normal = iSamples.Normals[i], moment = ((iSamples.Points[i] - iSamples.Middle) / size) ^ normal;
    const double line[] = {moment.X(), moment.Y(), moment.Z(), normal.X(), normal.Y(), normal.Z()};
    for (int k = 0; k < 6; k++)
      for (int l = 0; l < 6; l++) matrix(k + 1, l + 1) += line[k] * line[l];
  }
  const Eigen eigen = FindEigen(matrix);
  // Exactly one value may vanish: on a sphere every line through the centre meets all normals, so
  // several do. With 49 samples the limits are 4.9e-8 and 4.9e-7.
  if (!iIsRough && (eigen.Values[0] >= 1e-9 * iSamples.Count() || eigen.Values[1] <= 1e-8 * iSamples.Count())) return {};
  const gp_XYZ direction(eigen.Least(1), eigen.Least(2), eigen.Least(3)), moment(eigen.Least(4), eigen.Least(5), eigen.Least(6));
  // Without a direction the common line lies at infinity and is no axis.
  if (direction.Modulus() <= 1e-6) return {};
  // The cross product gives the point of the axis nearest to Middle, still in units of size.
  const gp_XYZ origin = (direction ^ moment) / direction.SquareModulus() * size + iSamples.Middle, axis = direction.Normalized();

  // The normals meet a circle round the axis, too: its radius and height solve two equations.
  const auto section = [&](const gp_XYZ& iPoint) {
    const double height = (iPoint - origin) * axis;
    return std::pair((iPoint - origin - axis * height).Modulus(), height);
  };
  double rr = 0, rh = 0, hh = 0, right = 0, high = 0;
  for (std::size_t i = 0; i < iSamples.Points.size(); i++) {
    const auto [distance, height] = section(iSamples.Points[i]);
    const gp_XYZ out = (iSamples.Points[i] - origin - axis * height) / distance;
    const double across = iSamples.Normals[i] * out, along = iSamples.Normals[i] * axis;
    // The circle's radius R and height L satisfy R * along - L * across = constant. For a torus of
    // radii 10 and 2 at level 0, the top point (distance 10, height 2) gives R = 10, and the
    // outermost (12, 0) gives L = 0.
    const double constant = distance * along - height * across;
    rr += along * along;
    rh -= along * across;
    hh += across * across;
    right += along * constant;
    high -= across * constant;
  }
  const double determinant = rr * hh - rh * rh;
  // Normals that are all parallel in the section cross at no single point.
  if (std::abs(determinant) < 1e-20) return {};
  const double major = (right * hh - high * rh) / determinant, level = (rr * high - rh * right) / determinant;
  double minor = 0;
  for (const gp_XYZ& point : iSamples.Points) {
    const auto [distance, height] = section(point);
    minor += std::hypot(height - level, distance - major) / iSamples.Count();
  }
  if (!(major > 0 && minor > 0)) return {};
  return new Geom_ToroidalSurface(gp_Ax3(gp_Pnt(origin + axis * level), gp_Dir(axis)), major, minor);
}

// Brings a torus as near to the points as it gets, by steps of least squares.
Handle(Geom_Surface) RefineTorus(const Samples& iSamples, const gp_Torus& iTorus) {
  // Turning about the axis isn't among the unknowns: it leaves the torus as it is and would make
  // the matrix singular.
  constexpr int unknowns = 7, rounds = 6;
  constexpr double step = 1e-6;
  double values[unknowns] = {
      0, 0, 0, 0, 0, iTorus.MajorRadius(), iTorus.MinorRadius()};  // two shifts aside, one along, two tilts
  const gp_XYZ centre = iTorus.Location().XYZ(), along = iTorus.Axis().Direction().XYZ(),
               aside = iTorus.Position().XDirection().XYZ(), across = iTorus.Position().YDirection().XYZ();
  const auto axis = [&] { return (along + aside * values[3] + across * values[4]).Normalized(); };
  const auto origin = [&] { return centre + aside * values[0] + across * values[1] + along * values[2]; };
  const auto missOf = [&](const gp_XYZ& iPoint) {
    const gp_XYZ from = iPoint - origin(), direction = axis();
    const double height = from * direction;
    // Signed distance from the torus, positive outside the tube: with radii 10 and 2, a point at
    // distance 13 and height 0 misses by 1.
    return std::hypot((from - direction * height).Modulus() - values[5], height) - values[6];
  };
  for (int round = 0; round < rounds; round++) {
    math_Matrix matrix(1, unknowns, 1, unknowns, 0.);
    math_Vector right(1, unknowns, 0.), change(1, unknowns, 0.);
    for (const gp_XYZ& point : iSamples.Points) {
      const double miss = missOf(point);
      double slopes[unknowns];
      for (int i = 0; i < unknowns; i++) {
        values[i] += step;
        // The slope comes from a small step in one unknown, which is taken back before the next.
        slopes[i] = (missOf(point) - miss) / step;
        values[i] -= step;
      }
      for (int i = 0; i < unknowns; i++) {
        // Carries the minus sign of the descent, so the change is added below.
        right(i + 1) -= slopes[i] * miss;
        for (int j = 0; j < unknowns; j++) matrix(i + 1, j + 1) += slopes[i] * slopes[j];
      }
    }
    const math_Gauss solver(matrix);
    // Keeps the values reached so far.
    if (!solver.IsDone()) break;
    solver.Solve(right, change);
    for (int i = 0; i < unknowns; i++) values[i] += change(i + 1);
  }
  if (!(values[5] > 0 && values[6] > 0)) return {};
  return new Geom_ToroidalSurface(gp_Ax3(gp_Pnt(origin()), gp_Dir(axis()), iTorus.Position().XDirection()), values[5], values[6]);
}

// Of normals that aren't exact.
std::vector<Handle(Geom_Surface)> GuessRoughly(const Samples& iSamples) {
  math_Matrix spread(1, 3, 1, 3, 0.);
  for (const gp_XYZ& normal : iSamples.Normals) AddProduct(spread, normal - iSamples.MeanNormal);
  const Eigen eigen = FindEigen(spread);
  // Order matters, since the first guess within the limit wins: the torus, with the most freedom,
  // comes last.
  std::vector<Handle(Geom_Surface)> guesses = {FitCylinderOrCone(iSamples, {eigen.Least(1), eigen.Least(2), eigen.Least(3)}),
                                               FitSphere(iSamples)};
  // The unrefined torus is only a start for the refinement and is never offered itself.
  if (const auto torus = Handle(Geom_ToroidalSurface)::DownCast(FitTorus(iSamples, true)); !torus.IsNull())
    if (const Handle(Geom_Surface) refined = RefineTorus(iSamples, torus->Torus()); !refined.IsNull()) guesses.push_back(refined);
  return guesses;
}

std::vector<Handle(Geom_Surface)> GuessSurfaces(const Samples& iSamples) {
  math_Matrix spread(1, 3, 1, 3, 0.);
  for (const gp_XYZ& normal : iSamples.Normals) AddProduct(spread, normal - iSamples.MeanNormal);
  const Eigen eigen = FindEigen(spread);
  std::vector<Handle(Geom_Surface)> guesses;
  // Normals that hardly vary suggest a plane. Between this limit and the stricter one below, a
  // slightly bent surface gets the plane first and curved candidates after it.
  if (eigen.Values[2] < 1e-8 * iSamples.Count())
    guesses.push_back(new Geom_Plane(gp_Pnt(iSamples.Middle), gp_Dir(iSamples.MeanNormal)));
  if (eigen.Values[2] < 1e-12 * iSamples.Count()) return guesses;
  // No spread in one direction means that the normals' tips lie in a plane across it, so this
  // direction is the axis.
  if (eigen.Values[0] < 1e-11 * iSamples.Count()) {
    guesses.push_back(FitCylinderOrCone(iSamples, {eigen.Least(1), eigen.Least(2), eigen.Least(3)}));
    return guesses;
  }
  guesses.push_back(FitSphere(iSamples));
  if (const Handle(Geom_Surface) torus = FitTorus(iSamples); !torus.IsNull()) guesses.push_back(torus);
  return guesses;
}

}  // namespace

double FindDeviation(const Geom_Surface& iSurface, const ParamBox& iBox, const Handle(Geom_Surface) & iKnown) {
  ShapeAnalysis_Surface known(iKnown);
  double deviation = 0;
  for (int i = 0; i <= StepsOfGrid; i++)
    for (int j = 0; j <= StepsOfGrid; j++) {
      // Unlike the samples, this grid reaches the borders, so a guess must also hold where no
      // normals were taken. Between the places nothing is measured.
      const gp_XY place = iBox.At(static_cast<double>(i) / StepsOfGrid, static_cast<double>(j) / StepsOfGrid);
      const gp_Pnt point = iSurface.Value(place.X(), place.Y());
      const gp_Pnt2d foot = known.ValueOfUV(point, Precision::Confusion());
      deviation = std::max(deviation, iKnown->Value(foot.X(), foot.Y()).Distance(point));
    }
  return deviation;
}

Handle(Geom_Surface) RecogniseSurface(const Handle(Geom_Surface) & iSurface, const ParamBox& iBox, double iDeviation) {
  // The enumeration lists the five elementary kinds first, up to the torus; these need no
  // replacement.
  if (GeomAdaptor_Surface(iSurface).GetType() <= GeomAbs_Torus) return {};
  const Samples samples = TakeSurfaceSamples(*iSurface, iBox);
  // Of 49 places at least 20 must have a usable normal, or the fits would rest on too little.
  if (samples.Points.size() < 20) return {};
  try {
    for (const Handle(Geom_Surface) & guess : iDeviation > ExactDeviation ? GuessRoughly(samples) : GuessSurfaces(samples))
      if (!guess.IsNull() && FindDeviation(*iSurface, iBox, guess) < iDeviation) return guess;
  } catch (const Standard_Failure&) {
  }  // from constructors: it is none of these
  return {};
}
