/*
 * Recognizes strips whose straight sections sweep out a plane or a cone, and gives the exact
 * surface for them. MakeFlatSurface tries the plane first, then asks FindCentreCircle for an axis
 * and checks that the sections keep their place relative to it. Whatever fails a check returns a
 * result without surface. IsStraight is a separate test on places in two dimensions.
 */
#include "round/FlatStrip.h"

#include <Geom_ConicalSurface.hxx>
#include <Geom_Plane.hxx>
#include <algorithm>
#include <cmath>

CentreCircle FindCentreCircle(const BallPatch& iPatch, double iSlack) {
  constexpr double largest = 1e7;  // in balls: files round the middle of larger ones, and the surface moves away
  // Through the start with its tangent and another station.
  const BallStation& first = iPatch.Stations.front();
  const std::size_t count = iPatch.Stations.size();
  // The last station would coincide with the first one after a full turn and give no chord, so one
  // halfway is taken: of 5 stations index 2, of 2 the last.
  const BallStation& other = iPatch.Stations[count > 2 ? count / 2 : count - 1];
  const gp_Vec to = other.Centre - first.Centre, axis = first.Along ^ to;
  // The chord runs along the tangent, so the centre goes straight on and there is no circle.
  if (axis.Magnitude() < 1e-9 * to.Magnitude()) return {};
  const gp_Vec normal = axis.Normalized(), inward = normal ^ first.Along;
  // A circle that touches the tangent has radius chord² / (2 × its inward part). With a quarter
  // turn of radius 5 the chord is (5, 5), which gives 50 / 10 = 5.
  const double radius = to.SquareMagnitude() / (2 * (to * inward));
  if (radius > largest * first.Radius) return {};
  const gp_Vec middle = first.Centre + inward * radius;
  for (const BallStation& station : iPatch.Stations) {
    const gp_Vec out = station.Centre - middle;
    if (std::abs(out.Magnitude() - radius) > iSlack || std::abs(out * normal) > iSlack) return {};
  }
  return {gp_Ax3(gp_Pnt(middle.XYZ()), gp_Dir(normal), gp_Dir(inward.Reversed())), radius};
}

StripSurface MakeFlatSurface(const BallPatch& iPatch) {
  StripSurface result;
  const BallStation& first = iPatch.Stations.front();
  const double slack = 1e-6 * first.Radius;
  const gp_Vec across = first.Point[1] - first.Point[0];
  const double width = across.Magnitude();
  // Each section must be square to the first tangent, and both its points must stay on the lines
  // through the first section's points.
  const auto isSquareOnLines = [&](const BallStation& iStation) {
    return std::abs((iStation.Point[1] - iStation.Point[0]) * first.Along) < slack &&
           std::ranges::all_of(std::initializer_list<int>{0, 1},
                               [&](int i) { return ((iStation.Point[i] - first.Point[i]) ^ first.Along).Magnitude() < slack; });
  };
  if (std::ranges::all_of(iPatch.Stations, isSquareOnLines)) {
    result.Kind = StripSurface::Form::Plane;
    result.Surface = new Geom_Plane(gp_Ax3(gp_Pnt(first.Point[0].XYZ()), gp_Dir(across ^ first.Along), gp_Dir(across)));
    result.Across[1] = width;
    return result;
  }
  const CentreCircle circle = FindCentreCircle(iPatch, slack);
  if (circle.Radius < 1e-3 * first.Radius) return result;
  const gp_Vec axis(circle.Axes.Direction()), middle(circle.Axes.Location().XYZ());
  double height[2], radius[2];
  for (std::size_t k = 0; k < iPatch.Stations.size(); ++k) {
    const BallStation& station = iPatch.Stations[k];
    const gp_Vec out = (station.Centre - middle).Normalized();
    for (int i = 0; i < 2; ++i) {
      const gp_Vec at = station.Point[i] - middle;
      if (k == 0) {
        height[i] = at * axis;
        radius[i] = at * out;
      }
      // The first station sets heights and radii and is tested as well: that throws out sections
      // that don't lie in a plane through the axis.
      if ((at - out * radius[i] - axis * height[i]).Magnitude() > slack) return result;
    }
  }
  // Sections grow along the axis on a cone.
  const double rise = height[1] - height[0], growth = radius[1] - radius[0], sense = rise > 0 ? 1 : -1;
  // Equal radii would make a cylinder and equal heights a flat ring, neither of which a cone can
  // stand for; at the axis the reference radius would vanish.
  if (std::min(radius[0], radius[1]) < slack || std::abs(rise) < 1e-6 * width || std::abs(growth) < 1e-6 * width) return result;
  gp_Ax3 axes = circle.Axes;
  axes.SetLocation(gp_Pnt((middle + axis * height[0]).XYZ()));
  result.Kind = StripSurface::Form::Cone;
  result.Surface = new Geom_ConicalSurface(axes, std::asin(sense * growth / width), radius[0]);
  result.Scale = 1 / circle.Radius;
  // The cone's own direction goes up the axis, so a section that goes down gets a negative length.
  // From radius 5 to 9 and down by 3, width is 5 and the angle's sine -0.8; at -5 the radius is 5
  // + 4 = 9.
  result.Across[1] = sense * width;
  return result;
}

bool IsStraight(const std::vector<gp_Pnt2d>& iPlaces) {
  const gp_XY start = iPlaces.front().XY(), way = iPlaces.back().XY() - start;
  // Steps have to be equal too: places at 0, 1 and 3 on one line fail, as the middle one belongs
  // at 1.5.
  for (std::size_t k = 0; k < iPlaces.size(); ++k)
    if ((start + way * (double(k) / double(iPlaces.size() - 1)) - iPlaces[k].XY()).Modulus() > 1e-7) return false;
  return true;
}
