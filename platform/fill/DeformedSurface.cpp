/*
 * Bends a given surface until it passes through ring points and, where asked, touches their
 * tangent planes. The constructor projects the points onto the start surface and keeps their feet
 * as places, scaled from parameters to lengths. Fitting then makes a spline of the displacement
 * alone, adds it to the start surface on a grid, and fits the final spline to that sum.
 */
#include "fill/DeformedSurface.h"

#include <Precision.hxx>
#include <ShapeAnalysis_Surface.hxx>
#include <algorithm>
#include <cmath>

#include "fill/SplineFit.h"

static constexpr double LeastCosineOfNormals = 0.12;  // between both normals: 83 degrees
static constexpr int GridSteps = 40;                  // each way, at which the changed surface is taken down

DeformedSurface::DeformedSurface(const Handle(Geom_Surface) & iStart, const std::vector<RingPoint>& iPoints)
    : _Start(iStart), _Points(iPoints) {
  const Handle(ShapeAnalysis_Surface) feet = new ShapeAnalysis_Surface(iStart);
  const double periodU = iStart->IsUPeriodic() ? iStart->UPeriod() : 0, periodV = iStart->IsVPeriodic() ? iStart->VPeriod() : 0;
  const auto next = [](double iParam, double iLast, double iPeriod) {
    // Picks the copy of a periodic parameter nearest to the foot before, so that a ring crossing
    // the seam does not jump. With a period of 6.28, a last value of 6.2 and a new one of 0.1, the
    // rounded quotient is 1 and the result 6.38.
    return iPeriod > 0 ? iParam + iPeriod * std::round((iLast - iParam) / iPeriod) : iParam;
  };
  gp_XY middle(0, 0);
  for (const RingPoint& point : iPoints) {
    const gp_Pnt2d foot = feet->ValueOfUV(point.Point, Precision::Confusion());
    const gp_XY& last = _Places.empty() ? foot.XY() : _Places.back();
    _Places.emplace_back(next(foot.X(), last.X(), periodU), next(foot.Y(), last.Y(), periodV));
    middle += _Places.back() / static_cast<double>(iPoints.size());
  }
  gp_Pnt point;
  gp_Vec alongU, alongV;
  iStart->D1(middle.X(), middle.Y(), point, alongU, alongV);
  // The lower bound keeps later divisions finite where a derivative vanishes, as at a pole.
  _LengthOfU = std::max(alongU.Magnitude(), Precision::Confusion());
  _LengthOfV = std::max(alongV.Magnitude(), Precision::Confusion());
  for (gp_XY& place : _Places) place.SetCoord(place.X() * _LengthOfU, place.Y() * _LengthOfV);
}

// First the change alone, which is small and even; then both together.
Handle(Geom_BSplineSurface) DeformedSurface::Fit(int iCells, double iMargin) const {
  const auto startAt = [&](double iU, double iV) {
    gp_Pnt point;
    gp_Vec alongU, alongV;
    _Start->D1(iU / _LengthOfU, iV / _LengthOfV, point, alongU, alongV);
    return FitPlace{iU, iV, point.XYZ(), 0, true, alongU.XYZ() / _LengthOfU, alongV.XYZ() / _LengthOfV};
  };
  std::vector<FitPlace> changes, grid;
  double low[] = {1e300, 1e300}, high[] = {-1e300, -1e300};
  for (std::size_t i = 0; i < _Points.size(); i++) {
    const RingPoint& wanted = _Points[i];
    const FitPlace start = startAt(_Places[i].X(), _Places[i].Y());
    FitPlace change{start.U, start.V, wanted.Point - start.Point, wanted.Tolerance};
    if (wanted.IsTangent()) {
      const gp_XYZ normal = start.AlongU.Crossed(start.AlongV).Normalized();
      const double cosine = normal * wanted.Normal;
      if (std::abs(cosine) < LeastCosineOfNormals) return {};
      change.HasSlopes = true;
      // The displacement runs along the start normal, just enough to make the summed slope
      // perpendicular to the wanted normal. If the start slope has 0.2 along that normal and the
      // cosine is 0.5, the change is -0.4, and 0.2 - 0.4 * 0.5 gives 0.
      change.AlongU = normal * -(start.AlongU * wanted.Normal / cosine);
      change.AlongV = normal * -(start.AlongV * wanted.Normal / cosine);
    }
    changes.push_back(change);
    for (const int way : {0, 1}) {
      low[way] = std::min(low[way], _Places[i].Coord(way + 1));
      high[way] = std::max(high[way], _Places[i].Coord(way + 1));
    }
  }
  const Handle(Geom_BSplineSurface) change = FitSpline(changes, iCells);
  if (change.IsNull()) return {};
  for (int i = 0; i <= GridSteps; i++)
    for (int j = 0; j <= GridSteps; j++) {
      FitPlace place = startAt(low[0] + (high[0] - low[0]) * i / GridSteps, low[1] + (high[1] - low[1]) * j / GridSteps);
      gp_Pnt moved;
      gp_Vec alongU, alongV;
      change->D1(place.U, place.V, moved, alongU, alongV);
      place.Point += moved.XYZ();
      place.AlongU += alongU.XYZ();
      place.AlongV += alongV.XYZ();
      grid.push_back(place);
    }
  // The margin counts from the grid's box, whose borders are the outermost places of the points.
  return FitSpline(grid, iCells, iMargin);
}
