/*
 * Fits one spline surface through a cloud of points and makes a face of it. RunOperator copies the
 * points, lets FindDomain settle the range, breaks and rough lengths of both parameters from the
 * given face and the points, and then fits finer and finer grids. Measure judges each of them, and
 * the best one becomes the surface under the new face. The face must be set before the run.
 */
#include "flatten/ZorPolygon2Surface.h"

#include <GeomAdaptor_Surface.hxx>
#include <algorithm>
#include <cmath>

#include "build/ZorTopSkin.h"
#include "engine/SurfaceFit.h"
#include "engine/ZorEngineAccess.h"
#include "flatten/SplineGrid.h"
#include "system/ZorNamedErrors.h"

namespace {

using Point = ZorPowerCldPolygon::Point;

double& GetCoordinate(ZorSurParam& ioParam, int iDirection) { return iDirection == 0 ? ioParam.U : ioParam.V; }

struct Domain {
  SplineGrid::Side Sides[2];
  double Lengths[2];  // about, over the skin
};

// The mesh may count whole turns otherwise than the border curves.
void TurnIntoDomain(std::vector<Point>& ioPoints, int iDirection, double iPeriod, double iMiddle) {
  // Brings the value within half a period of the middle: with period 360 and middle 90, 400 is 310
  // off, which rounds to one turn, and becomes 40.
  for (Point& point : ioPoints) {
    double& value = GetCoordinate(point.Param, iDirection);
    value -= iPeriod * std::round((value - iMiddle) / iPeriod);
  }
}

Domain FindDomain(const ZorFace* iFace, std::vector<Point>& ioPoints) {
  const ZorSurface* const surface = iFace->GetSurface();
  const GeomAdaptor_Surface engineSurface(EngineSurfaceOf(surface));
  const ZorSurLimits& limits = *iFace->GetLimits();
  Domain domain;
  double low[2], high[2];
  limits.GetExtremities(low[0], high[0], low[1], high[1]);
  // Mean lengths of the first derivatives over 5 by 5 places; times the range of the parameter
  // they give the rough length of each side.
  double speeds[2] = {0, 0};
  constexpr int steps = 4;
  for (int i = 0; i <= steps; i++)
    for (int j = 0; j <= steps; j++) {
      ZorSurEvalLocal place;
      surface->Eval(limits.GetParam(static_cast<double>(i) / steps, static_cast<double>(j) / steps), ZorSurEvalCommand::First,
                    place);
      speeds[0] += place.U.Norm() / ((steps + 1) * (steps + 1));
      speeds[1] += place.V.Norm() / ((steps + 1) * (steps + 1));
    }
  for (int direction = 0; direction < 2; direction++) {
    const bool isU = direction == 0;
    const double scale = isU ? surface->GetScaleU() : surface->GetScaleV();
    // Done before the points widen the range below; one that is a whole turn away would stretch it
    // by a period.
    if (isU ? engineSurface.IsUPeriodic() : engineSurface.IsVPeriodic())
      TurnIntoDomain(ioPoints, direction, scale * (isU ? engineSurface.UPeriod() : engineSurface.VPeriod()),
                     (low[direction] + high[direction]) / 2);
    SplineGrid::Side& side = domain.Sides[direction];
    side.Low = low[direction];
    side.High = high[direction];
    for (Point& point : ioPoints) {
      side.Low = std::min(side.Low, GetCoordinate(point.Param, direction));
      side.High = std::max(side.High, GetCoordinate(point.Param, direction));
    }
    domain.Lengths[direction] = speeds[direction] * (side.High - side.Low);
    const SurfaceFormula::Side breaks = SideOf(engineSurface, isU);
    // Keeps breaks off the ends of the range, where they would leave a sliver of a span. Those
    // with two or more shared derivatives are dropped as well.
    const double margin = 1e-6 * (side.High - side.Low);
    for (std::size_t i = 1; i + 1 < breaks.Breaks.size(); i++) {
      const double param = scale * breaks.Breaks[i];
      if (breaks.Shared[i] < 2 && param > side.Low + margin && param < side.High - margin)
        side.Breaks.push_back({param, breaks.Shared[i]});
    }
  }
  return domain;
}

struct Gap {
  double Held = 0, Others = 0;
};
Gap Measure(const SplineGrid& iGrid, const std::vector<Point>& iPoints) {
  Gap gap;
  for (const Point& point : iPoints) {
    double& largest = point.Weight > 1 ? gap.Held : gap.Others;
    largest = std::max(largest, iGrid.Eval(point.Param).DistanceTo(point.Position));
  }
  return gap;
}

}  // namespace

ZorPowerCldPolygon* CreatePowerCloudOfPoints(int iCount, const double* iXYZ, double) {
  if (iCount < 1 || !iXYZ) return nullptr;
  auto* const cloud = new ZorPowerCldPolygon;
  // The weight stays 1, so a point isn't counted as held until the caller raises it.
  for (const double* at = iXYZ; at != iXYZ + 3 * iCount; at += 3) cloud->GetPoints().push_back({{at[0], at[1], at[2]}, {}});
  return cloud;
}

ZorPolygon2Surface::ZorPolygon2Surface(ZorGeoFactory* iFactory, ZorTopData* iTopData, ZorPowerCldPolygon* iPoints)
    : ZorTopOperator(iFactory, iTopData), _Points(iPoints), _Tolerance(iFactory->GetResolution()) {}

int ZorPolygon2Surface::RunOperator() {
  if (!_Face) ZorRaise(ZorErrors::TopOpInNull);
  constexpr int mostSpans = 80;
  constexpr std::size_t mostControlPoints = 8000;
  constexpr double othersCount = 0.1;  // as much as held points
  // A copy, because FindDomain shifts parameters by whole periods and the cloud must keep its own.
  std::vector<Point> points = _Points->GetPoints();
  const Domain domain = FindDomain(_Face, points);
  const double width = domain.Lengths[0], height = domain.Lengths[1];
  if (!(width > 0 && height > 0)) return 1;
  // The smaller side caps a loose tolerance: 0.1 on a strip 20 wide becomes 0.02.
  const double enough = std::min(_Tolerance, 1e-3 * std::min(width, height));

  // On finer and finer grids until the points are met.
  std::unique_ptr<SplineGrid> best;
  double smallest = HUGE_VAL;
  // Width 10 and height 4 start with a cell of 5, then 3.125 and 1.95: 2 by 1, 4 by 2 and 6 by 3
  // spans. The shrinking cell passes a limit on the size in the end, so the loop stops even if the
  // points are never met.
  for (double cell = std::max(width, height) / 2; smallest > enough; cell /= 1.6) {
    const int spansU = std::max(1, static_cast<int>(std::ceil(width / cell)));
    const int spansV = std::max(1, static_cast<int>(std::ceil(height / cell)));
    auto grid = std::make_unique<SplineGrid>(domain.Sides[0], spansU, domain.Sides[1], spansV);
    if (spansU > mostSpans || spansV > mostSpans || grid->GetSize() > mostControlPoints || !grid->Fit(points)) break;
    const Gap gap = Measure(*grid, points);
    const double larger = std::max(gap.Held, othersCount * gap.Others);
    // A finer grid can do worse. It is passed over, the best one so far stays, and the next is
    // tried.
    if (larger >= smallest) continue;
    smallest = larger;
    _Deviation = gap.Held;
    best = std::move(grid);
  }
  // A missed tolerance is no failure: the best grid is used, and GetDeviation tells how far off it
  // is.
  if (!best) return 1;
  const ZorTemporary<ZorSurface> surface(best->CreateSurface(GetFactory()));
  ZorTopData silent = GetTopData()->GetSilentCopy();
  ZorTopSkin skin(GetFactory(), &silent, surface.get(), nullptr);
  skin.SetFreezeMode(0);
  skin.Run();
  SetResult(skin.GetResult());
  return 0;
}

// The constructor asks the factory for its resolution at once, so a null factory has to be caught
// here.
ZorPolygon2Surface* ZorCreatePolygon2Surface(ZorGeoFactory* iFactory, ZorTopData* iTopData, ZorPowerCldPolygon* iPoints, short) {
  return iFactory && iPoints ? new ZorPolygon2Surface(iFactory, iTopData, iPoints) : nullptr;
}
