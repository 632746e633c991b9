#include "engine/SurfaceTrace.h"

#include <Geom2d_BSplineCurve.hxx>
#include <Precision.hxx>
#include <TColgp_Array1OfPnt2d.hxx>
#include <algorithm>
#include <cmath>
#include <optional>
#include <vector>

#include "engine/CubicThrough.h"

namespace {

constexpr double fit = 5e-8;       // mm, half the engine's finest tolerance
constexpr double worstFit = 1e-5;  // where halving no longer helps
constexpr double largestPole = 1e-5;
constexpr int deepest = 9;  // halvings

struct Foot {
  double Param;
  gp_Pnt2d Place;
  gp_Vec2d Slope;
};

class Tracer {
 public:
  Tracer(const Handle(ShapeAnalysis_Surface) & iSurface, const Handle(Geom_Curve) & iCurve) : _Surface(iSurface), _Curve(iCurve) {
    const Handle(Geom_Surface) surface = iSurface->Surface();
    surface->Bounds(_Low[0], _High[0], _Low[1], _High[1]);
    _Turns[0] = surface->IsUClosed() ? _High[0] - _Low[0] : 0;
    _Turns[1] = surface->IsVClosed() ? _High[1] - _Low[1] : 0;
  }

  // Null without tangent plane.
  std::optional<Foot> FindFoot(double iParam, const gp_Pnt2d* iNear) const {
    gp_Pnt point, under;
    gp_Vec along, u, v;
    _Curve->D1(iParam, point, along);
    const std::optional<gp_Pnt2d> next = iNear ? FindFootNear(*iNear, point) : std::nullopt;
    gp_Pnt2d place = next    ? *next
                     : iNear ? _Surface->NextValueOfUV(*iNear, point, fit / 10)
                             : _Surface->ValueOfUV(point, fit / 10);
    for (const int way : {1, 2})  // at a seam the foot may come back on its other side
      if (const double turn = _Turns[way - 1]; iNear && turn > 0)
        place.SetCoord(way, place.Coord(way) + turn * std::round((iNear->Coord(way) - place.Coord(way)) / turn));
    _Surface->Surface()->D1(place.X(), place.Y(), under, u, v);
    const double uu = u.SquareMagnitude(), vv = v.SquareMagnitude(), uv = u.Dot(v), determinant = uu * vv - uv * uv;
    if (IsAtPole(_Surface->Surface(), place) || !(determinant > 1e-12 * uu * vv)) return {};
    const double alongU = along.Dot(u), alongV = along.Dot(v);
    return Foot{iParam, place, gp_Vec2d(vv * alongU - uv * alongV, uu * alongV - uv * alongU) / determinant};
  }

  // At a pole, where all feet are the same point, the one that the curve comes from.
  std::optional<Foot> FindLastFoot(double iParam, const Foot& iBefore) const {
    constexpr double beside = 1e-4;
    if (const std::optional<Foot> foot = FindFoot(iParam, &iBefore.Place)) return foot;
    const std::optional<Foot> near = FindFoot(iParam + beside * (iBefore.Param - iParam), &iBefore.Place);
    if (!near) return {};
    return Foot{iParam, near->Place.Translated(near->Slope * (iParam - near->Param)), near->Slope};
  }

  // Appends the feet after the first up to the last.
  bool Refine(const Foot& iFirst, const Foot& iLast, int iDepth, std::vector<Foot>& ioFeet) const {
    const double step = iLast.Param - iFirst.Param;
    const gp_Pnt2d between((iFirst.Place.XY() + iLast.Place.XY()) / 2 + (iFirst.Slope.XY() - iLast.Slope.XY()) * (step / 8));
    const std::optional<Foot> middle = FindFoot((iFirst.Param + iLast.Param) / 2, &between);
    if (!middle) return false;
    const double gap = _Surface->Value(between).Distance(_Surface->Value(middle->Place));
    if (gap <= fit || iDepth == deepest) {
      ioFeet.push_back(iLast);
      return gap <= worstFit;
    }
    return Refine(iFirst, *middle, iDepth + 1, ioFeet) && Refine(*middle, iLast, iDepth + 1, ioFeet);
  }

 private:
  // By Newton's steps, which slide along the surface's border where the foot lies on it: there the engine searches the whole
  // surface each time. None where they lead astray, or over a seam.
  std::optional<gp_Pnt2d> FindFootNear(const gp_Pnt2d& iNear, const gp_Pnt& iPoint) const {
    constexpr int mostSteps = 12;
    double place[2] = {iNear.X(), iNear.Y()};
    for (int turn = 0; turn < mostSteps; turn++) {
      gp_Pnt under;
      gp_Vec along[2], bend[2], twist;
      _Surface->Surface()->D2(place[0], place[1], under, along[0], along[1], bend[0], bend[1], twist);
      const gp_Vec away(under, iPoint);
      double pull[2], slope[2], step[2] = {0, 0};
      bool isFree[2];
      for (const int way : {0, 1}) {
        pull[way] = away * along[way];
        slope[way] = along[way].SquareMagnitude() - away * bend[way];
        if (!(slope[way] > 0)) return {};
        isFree[way] = pull[way] > 0 ? place[way] < _High[way] : place[way] > _Low[way];
      }
      const double mixed = along[0] * along[1] - away * twist, determinant = slope[0] * slope[1] - mixed * mixed;
      if (!(determinant > 1e-12 * slope[0] * slope[1])) return {};
      for (const int way : {0, 1})
        if (isFree[way])
          step[way] =
              isFree[1 - way] ? (pull[way] * slope[1 - way] - mixed * pull[1 - way]) / determinant : pull[way] / slope[way];
      double before[2];
      for (const int way : {0, 1}) {
        before[way] = place[way];
        place[way] = std::clamp(place[way] + step[way], _Low[way], _High[way]);
        if (_Turns[way] > 0 && place[way] != before[way] + step[way]) return {};
      }
      if ((along[0] * (place[0] - before[0]) + along[1] * (place[1] - before[1])).Magnitude() < fit / 10)
        return gp_Pnt2d(place[0], place[1]);
    }
    return {};
  }

  Handle(ShapeAnalysis_Surface) _Surface;
  Handle(Geom_Curve) _Curve;
  double _Low[2], _High[2];  // of the surface
  double _Turns[2];          // of a closed surface, else 0
};

}  // namespace

bool IsAtPole(const Handle(Geom_Surface) & iSurface, const gp_Pnt2d& iPlace) {
  double low[2], high[2];
  gp_Pnt point;
  gp_Vec u, v;
  iSurface->Bounds(low[0], high[0], low[1], high[1]);
  iSurface->D1(iPlace.X(), iPlace.Y(), point, u, v);
  return std::min(u.Magnitude() * (high[0] - low[0]), v.Magnitude() * (high[1] - low[1])) < largestPole;
}

Handle(Geom2d_Curve)
    TraceOnSurface(const Handle(ShapeAnalysis_Surface) & iSurface, const Handle(Geom_Curve) & iCurve, double iFrom, double iTo) {
  const Tracer tracer(iSurface, iCurve);
  // From the middle outwards: the ends may lie on the seam of a closed surface, where feet have two places.
  const std::optional<Foot> middle = tracer.FindFoot((iFrom + iTo) / 2, nullptr);
  if (!middle) return {};
  std::vector<Foot> feet, back;
  constexpr int pieces = 2;  // to each side, so that no bend hides between the first samples
  for (const double end : {iFrom, iTo}) {
    std::vector<Foot>& half = end == iFrom ? back : feet;
    half.push_back(*middle);
    Foot last = *middle;
    for (int i = 1; i <= pieces; i++) {
      const std::optional<Foot> next = i < pieces
                                           ? tracer.FindFoot(middle->Param + i * (end - middle->Param) / pieces, &last.Place)
                                           : tracer.FindLastFoot(end, last);
      if (!next || !tracer.Refine(last, *next, 0, half)) return {};
      last = *next;
    }
  }
  feet.insert(feet.begin(), back.rbegin(), back.rend() - 1);
  return MakeCubic<Geom2d_BSplineCurve, TColgp_Array1OfPnt2d>(
      feet, [](const Foot& iFoot) { return iFoot.Place.XY(); }, [](const Foot& iFoot) { return iFoot.Slope.XY(); });
}

double GapBetween(const Handle(Geom_Surface) & iSurface, const Handle(Geom2d_Curve) & iTrace, const Handle(Geom_Curve) & iCurve,
                  double iFrom, double iTo) {
  constexpr int samples = 32;
  constexpr double astray = 1e6;  // turns; from far out the engine goes back one by one, and may never come there
  double gap = 0, low[2], high[2];
  iSurface->Bounds(low[0], high[0], low[1], high[1]);
  const bool isClosed[] = {iSurface->IsUPeriodic(), iSurface->IsVPeriodic()};
  for (int i = 0; i <= samples; i++) {
    const double param = iFrom + i * (iTo - iFrom) / samples;
    const gp_Pnt2d place = iTrace->Value(param);
    for (const int way : {0, 1})
      if (isClosed[way] && !(std::abs(place.Coord(way + 1) - low[way]) < astray * (high[way] - low[way])))
        return Precision::Infinite();
    gap = std::max(gap, iSurface->Value(place.X(), place.Y()).Distance(iCurve->Value(param)));
  }
  return gap;
}
