/*
 * Finds a direction from which a ring or a loose set of points can be looked down on, and fits a
 * surface as a height over that plane. Views come from the normals or from the mean plane of the
 * points, and are refused where a normal leans too far away. The ring's view must also show no
 * crossing. The fit takes its parameters from the view's local coordinates and turns normals into
 * slopes.
 */
#include "fill/HeightSurface.h"

#include <GeomLib.hxx>
#include <algorithm>

#include "fill/SplineFit.h"

namespace {

constexpr double LeastCosineOfView = 0.12;  // between a normal and the view: 83 degrees

// The middle of the smallest cone round all directions.
gp_XYZ MiddleOf(std::span<const gp_XYZ> iDirections) {
  gp_XYZ middle(0, 0, 0);
  for (const gp_XYZ& direction : iDirections) middle += direction;
  // Directions that cancel out have no mean to start from, so the first one is returned. The list
  // must not be empty.
  if (middle.Modulus() < 1e-9) return iDirections.front();
  middle.Normalize();
  // Each step moves towards the direction farthest off, by a half, then a third, down to 1/400.
  // The shrinking steps let the middle settle between the outermost directions, where a plain mean
  // would lean to the side with more of them.
  for (int step = 1; step < 400; step++) {
    const gp_XYZ& farthest = *std::ranges::min_element(iDirections, {}, [&middle](const gp_XYZ& way) { return way * middle; });
    middle += (farthest - middle) / (step + 1.0);
    middle.Normalize();
  }
  return middle;
}

bool AllPointTo(const gp_XYZ& iViewer, std::span<const gp_XYZ> iNormals) {
  return std::ranges::all_of(iNormals, [&iViewer](const gp_XYZ& normal) { return normal * iViewer >= LeastCosineOfView; });
}

}  // namespace

bool HasCrossing(std::span<const gp_XYZ> iPoints) {
  const auto turn = [](const gp_XYZ& a, const gp_XYZ& b, const gp_XYZ& c) {
    return (b.X() - a.X()) * (c.Y() - a.Y()) - (b.Y() - a.Y()) * (c.X() - a.X());
  };
  const auto areApart = [](double a, double b, double c, double d) {
    return std::max(a, b) < std::min(c, d) || std::max(c, d) < std::min(a, b);
  };
  const std::size_t count = iPoints.size();
  for (std::size_t i = 0; i < count; i++)
    for (std::size_t j = i + 3; j < count && j + 3 < count + i; j++) {
      const gp_XYZ &a = iPoints[i], &b = iPoints[i + 1], &c = iPoints[j], &d = iPoints[j + 1 < count ? j + 1 : 0];
      if (areApart(a.X(), b.X(), c.X(), d.X()) || areApart(a.Y(), b.Y(), c.Y(), d.Y())) continue;
      if (turn(a, b, c) * turn(a, b, d) < 0 && turn(c, d, a) * turn(c, d, b) < 0) return true;
    }
  return false;
}

std::optional<ViewFrame> FindView(const RingOutline& iRing) {
  const std::vector<RingPoint> points = iRing.Sample(24);
  const std::vector<gp_XYZ> normals = iRing.EstimateNormals(points);
  const gp_XYZ middle = MiddleOf(normals);
  if (!AllPointTo(middle, normals)) return std::nullopt;
  const ViewFrame view = MakeView(points, middle);
  std::vector<gp_XYZ> seen;
  for (const RingPoint& point : points) seen.push_back(view.ToLocal(point.Point));
  if (HasCrossing(seen)) return std::nullopt;
  return view;
}

std::optional<ViewFrame> FindView(const std::vector<RingPoint>& iPoints) {
  if (iPoints.size() < 3) return std::nullopt;
  TColgp_Array1OfPnt points(1, static_cast<int>(iPoints.size()));
  for (int i = 1; i <= points.Length(); i++) points(i) = iPoints[static_cast<std::size_t>(i) - 1].Point;
  gp_Pnt centre;
  gp_Dir x, y;
  double alongX = 0, alongY = 0, alongZ = 0;
  GeomLib::Inertia(points, centre, x, y, alongX, alongY, alongZ);
  // Written as a negation, so that a result that is no number is refused too.
  if (!(alongY > 1e-6 * alongX)) return std::nullopt;  // on one line

  const gp_XYZ upwards = x.XYZ().Crossed(y.XYZ());
  std::vector<gp_XYZ> normals;
  for (const RingPoint& point : iPoints)
    if (point.IsTangent()) normals.push_back(point.Normal * (point.Normal * upwards < 0 ? -1 : 1));
  // No tangent places at all passes here, so the search for a middle below gets at least one
  // normal.
  if (AllPointTo(upwards, normals)) return MakeView(iPoints, upwards);
  const gp_XYZ middle = MiddleOf(normals);
  if (!AllPointTo(middle, normals)) return std::nullopt;
  return MakeView(iPoints, middle);
}

ViewFrame MakeView(const std::vector<RingPoint>& iPoints, const gp_XYZ& iZ) {
  // This X stays when no point lies off the axis through the mean, so the frame is complete even
  // then.
  ViewFrame view{gp_XYZ(0, 0, 0), gp_Ax2(gp::Origin(), iZ).XDirection().XYZ(), {}, iZ};
  for (const RingPoint& point : iPoints) view.Origin += point.Point / static_cast<double>(iPoints.size());
  double farthest = 1e-12;
  for (const RingPoint& point : iPoints) {
    gp_XYZ away = point.Point - view.Origin;
    away -= iZ * (away * iZ);
    if (away.Modulus() <= farthest) continue;
    farthest = away.Modulus();
    view.X = away / farthest;
  }
  view.Y = iZ.Crossed(view.X);
  return view;
}

Handle(Geom_BSplineSurface)
    FitHeight(const std::vector<RingPoint>& iPoints, const ViewFrame& iView, int iCells, double iMargin, double iSlopeWeight) {
  std::vector<FitPlace> places;
  for (const RingPoint& point : iPoints) {
    const gp_XYZ local = iView.ToLocal(point.Point);
    FitPlace place{local.X(), local.Y(), point.Point, point.Tolerance};
    if (point.IsTangent()) {
      const double up = point.Normal * iView.Z;
      if (std::abs(up) < LeastCosineOfView) return {};
      place.HasSlopes = true;
      // Goes one unit along X and as far along Z as keeps it in the tangent plane. For a normal of
      // (0.6, 0, 0.8) in the view, that is (1, 0, -0.75). Turning the normal round changes
      // nothing, as both products change sign.
      place.AlongU = iView.X - iView.Z * (point.Normal * iView.X / up);
      place.AlongV = iView.Y - iView.Z * (point.Normal * iView.Y / up);
    }
    places.push_back(place);
  }
  return FitSpline(places, iCells, iMargin, iSlopeWeight);
}
