#include "cut/ZorEndedCurves.h"

#include <BRep_CurveRepresentation.hxx>
#include <BRep_GCurve.hxx>
#include <BRep_TEdge.hxx>
#include <Geom2dConvert.hxx>
#include <Geom2d_BSplineCurve.hxx>
#include <Geom2d_Line.hxx>
#include <Geom2d_TrimmedCurve.hxx>
#include <Geom_BSplineCurve.hxx>
#include <Geom_BSplineSurface.hxx>
#include <Precision.hxx>
#include <algorithm>
#include <cmath>
#include <gp_Lin2d.hxx>

#include "engine/ZorEngineAccess.h"

namespace {

// Null where it does so already. Edges may still have curves on faces that they have left, with other parameters.
template <class Spline>
Handle(Spline) EndSpline(const Handle(Spline) & iSpline, double iFrom, double iTo) {
  const double low = iSpline->FirstParameter(), high = iSpline->LastParameter(), least = Precision::PConfusion();
  const bool runsOn = std::max(iFrom - low, high - iTo) > least, isWithin = std::min(iFrom - low, high - iTo) > -least;
  if (iSpline->IsPeriodic() || !runsOn || !isWithin || iTo - iFrom <= least) return {};
  const Handle(Spline) ended = Handle(Spline)::DownCast(iSpline->Copy());
  ended->Segment(std::max(iFrom, low), std::min(iTo, high));
  return ended;
}

// Along a line of parameters readers take every surface for periodic, as if its parameters began at 0.
bool MayBeTakenForPeriodic(const gp_Lin2d& iLine, const Geom_Surface& iSurface, double iFrom, double iTo) {
  constexpr double parallel = 1e-12;
  const double slack = Precision::PConfusion();
  double low[2], high[2];
  iSurface.Bounds(low[0], high[0], low[1], high[1]);
  const double way[] = {iLine.Direction().X(), iLine.Direction().Y()}, start[] = {iLine.Location().X(), iLine.Location().Y()};
  const int axis = std::abs(way[0]) > std::abs(way[1]) ? 0 : 1;
  if (std::abs(way[1 - axis]) > parallel) return false;
  const auto [least, most] = std::minmax({(low[axis] - start[axis]) / way[axis], (high[axis] - start[axis]) / way[axis]});
  const bool isWhole = iFrom <= least + slack && iTo >= most - slack;
  return !isWhole && (iFrom < -slack || iTo > most - least + slack);
}

void EndCurve(BRep_GCurve& ioCurve) {
  double from = 0, to = 0;
  ioCurve.Range(from, to);
  if (ioCurve.IsCurve3D()) {
    if (const auto spline = Handle(Geom_BSplineCurve)::DownCast(ioCurve.Curve3D()); !spline.IsNull())
      if (const Handle(Geom_BSplineCurve) ended = EndSpline(spline, from, to); !ended.IsNull()) ioCurve.Curve3D(ended);
    return;
  }
  if (!ioCurve.IsCurveOnSurface() || ioCurve.IsCurveOnClosedSurface()) return;
  if (const auto spline = Handle(Geom2d_BSplineCurve)::DownCast(ioCurve.PCurve()); !spline.IsNull()) {
    if (const Handle(Geom2d_BSplineCurve) ended = EndSpline(spline, from, to); !ended.IsNull()) ioCurve.PCurve(ended);
  } else if (const auto line = Handle(Geom2d_Line)::DownCast(ioCurve.PCurve());
             !line.IsNull() && ioCurve.Surface()->IsKind(STANDARD_TYPE(Geom_BSplineSurface)) &&
             MayBeTakenForPeriodic(line->Lin2d(), *ioCurve.Surface(), from, to)) {
    ioCurve.PCurve(Geom2dConvert::CurveToBSplineCurve(new Geom2d_TrimmedCurve(line, from, to)));
  }
}

}  // namespace

void ZorEndCurvesWithEdges(ZorBody* ioSolid, const ZorBody* iOrigin) {
  CallEngine("ends of curves", [&] {
    for (const ZorEdge* const edge : ioSolid->GetCells<ZorEdge>()) {
      if (iOrigin->Contains(edge)) continue;
      for (const Handle(BRep_CurveRepresentation) & curve : Handle(BRep_TEdge)::DownCast(ShapeOf(edge).TShape())->Curves())
        if (const auto drawn = Handle(BRep_GCurve)::DownCast(curve); !drawn.IsNull()) EndCurve(*drawn);
    }
  });
}
