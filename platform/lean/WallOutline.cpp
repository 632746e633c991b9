/*
 * Samples an upright free-form wall as a flat curve with outward normals, then measures distances
 * from it and builds the ruled surface that stands for the wall once it leans. Find takes the
 * samples and refuses a face that isn't upright at one of them; the other methods work from these
 * and don't go back to the face. LeanFrom shifts them along their normals at two heights,
 * interpolates both rows and joins the curves with RuledBetween. The pulling direction must be a
 * unit vector, since plain products with it serve as heights.
 */
#include "lean/WallOutline.h"

#include <BRepTools.hxx>
#include <BRep_Tool.hxx>
#include <GeomAPI_Interpolate.hxx>
#include <Geom_BSplineCurve.hxx>
#include <Geom_BSplineSurface.hxx>
#include <TColStd_Array1OfInteger.hxx>
#include <TColStd_Array1OfReal.hxx>
#include <TColStd_HArray1OfReal.hxx>
#include <TColgp_Array2OfPnt.hxx>
#include <TColgp_HArray1OfPnt.hxx>
#include <TopoDS.hxx>
#include <algorithm>
#include <array>
#include <cmath>

#include "offset/MovedSheet.h"

std::shared_ptr<const WallOutline> WallOutline::Find(const TopoDS_Face& iFace, const gp_Vec& iPull) {
  constexpr int steps = 128;  // so that letters are met within a thousandth of what edges may miss
  constexpr double upright = 1e-5;
  const Handle(Geom_Surface) surface = BRep_Tool::Surface(iFace);
  ParamBox box{};
  BRepTools::UVBounds(iFace, box.LowU, box.HighU, box.LowV, box.HighV);
  const double side = iFace.Orientation() == TopAbs_REVERSED ? -1 : 1;
  gp_Pnt point;
  gp_Vec u, v;
  const auto lookAt = [&](double iU, double iV) {
    const gp_XY place = box.At(iU, iV);
    surface->D1(place.X(), place.Y(), point, u, v);
    return u.Magnitude() > 1e-12 && v.Magnitude() > 1e-12;
  };
  if (!lookAt(0.5, 0.5)) return nullptr;
  const bool runsAlongU = std::abs(v.Normalized() * iPull) > 1 - upright;
  if (!runsAlongU && std::abs(u.Normalized() * iPull) < 1 - upright) return nullptr;
  const auto outline = std::make_shared<WallOutline>();
  outline->_Pull = iPull;
  outline->_Height = iPull * gp_Vec(point.XYZ());
  for (int step = 0; step <= steps; ++step) {
    const double ratio = double(step) / steps;
    // The middle height has to come last: the point and the normal kept below are those that
    // lookAt left behind.
    for (const double height : {0., 1., 0.5}) {
      if (!lookAt(runsAlongU ? ratio : height, runsAlongU ? height : ratio)) return nullptr;
      if (std::abs((runsAlongU ? v : u).Normalized() * iPull) < 1 - upright) return nullptr;
    }
    const gp_Vec normal = (u ^ v) * side;
    if (normal.Magnitude() < 1e-12 || std::abs(normal.Normalized() * iPull) > upright) return nullptr;
    const gp_XYZ flat = point.XYZ() - iPull.XYZ() * (iPull.XYZ() * point.XYZ());
    if (step > 0) outline->_Length += (flat - outline->_Places.back().Point).Modulus();
    outline->_Places.push_back({flat, normal.Normalized().XYZ()});
  }
  return outline;
}

// Works across the pull, so the height of the point doesn't count. The chords on both sides of the
// nearest sample are tried, as the foot may lie on either. If neither holds it, as past the ends
// of the wall, the normal of that sample decides.
double WallOutline::DistanceOf(const gp_Pnt& iPoint) const {
  const gp_XYZ point = iPoint.XYZ() - _Pull.XYZ() * (_Pull.XYZ() * iPoint.XYZ());
  const auto distanceTo = [&](const Place& iPlace) { return (iPlace.Point - point).SquareModulus(); };
  const auto nearest = std::ranges::min_element(_Places, {}, distanceTo);
  for (auto start = nearest == _Places.begin() ? nearest : nearest - 1; start <= nearest && start + 1 < _Places.end(); ++start) {
    const gp_XYZ way = start[1].Point - start->Point, from = point - start->Point;
    const double ratio = from * way / way.SquareModulus(), rest = 1 - ratio;
    if (ratio < 0 || ratio > 1) continue;
    gp_XYZ out = (_Pull.XYZ() ^ way).Normalized();
    if (out * start->Normal < 0) out.Reverse();
    // What the curve bulges over its chord follows from the normals at both ends.
    const double bulge = ratio * rest * (start[1].Normal * way * ratio - start->Normal * way * rest);
    // On a circle of radius 10 with samples 0.1 radians apart, the chord is about 1 long and its
    // products with the end normals are -0.05 and 0.05. Halfway the bulge is 0.25 * (0.025 +
    // 0.025) = 0.0125, just what the arc rises over the chord.
    return out * from - bulge;
  }
  return nearest->Normal * (point - nearest->Point);
}

Handle(Geom_BSplineSurface)
    RuledBetween(const Geom_BSplineCurve& iFirst, const Geom_BSplineCurve& iSecond, double iLow, double iHigh) {
  // Knots and multiplicities come from the first curve alone, so the second must have the same
  // ones and as many poles. Weights aren't taken over, so neither curve may be rational.
  TColgp_Array2OfPnt poles(1, iFirst.NbPoles(), 1, 2);
  for (int pole = 1; pole <= iFirst.NbPoles(); ++pole) {
    poles(pole, 1) = iFirst.Pole(pole);
    poles(pole, 2) = iSecond.Pole(pole);
  }
  TColStd_Array1OfReal across(1, 2);
  across(1) = iLow;
  across(2) = iHigh;
  TColStd_Array1OfInteger ends(1, 2);
  ends.Init(2);
  return new Geom_BSplineSurface(poles, iFirst.Knots(), across, iFirst.Multiplicities(), ends, iFirst.Degree(), 1);
}

// Through some of the points, with parameters on both sides of zero.
static Handle(Geom_BSplineCurve)
    Interpolate(const std::vector<gp_Pnt>& iPoints, const std::vector<std::size_t>& iSome, double iLength) {
  const int count = static_cast<int>(iSome.size());
  const Handle(TColStd_HArray1OfReal) params = new TColStd_HArray1OfReal(1, count);
  const Handle(TColgp_HArray1OfPnt) points = new TColgp_HArray1OfPnt(1, count);
  for (int k = 0; k < count; ++k) {
    // The parameter follows the index of the sample, so that Meets finds a skipped one again. With
    // 129 points and a length of 10, sample 32 gets 10 * (32 / 128 - 0.5) = -2.5. The indices must
    // rise without duplicates.
    params->SetValue(k + 1, iLength * (double(iSome[k]) / (iPoints.size() - 1.) - 0.5));
    points->SetValue(k + 1, iPoints[iSome[k]]);
  }
  GeomAPI_Interpolate interpolation(points, params, false, 1e-9);
  interpolation.Perform();
  return interpolation.IsDone() ? interpolation.Curve() : nullptr;
}
static bool Meets(const Geom_BSplineCurve& iCurve, const std::vector<gp_Pnt>& iPoints, std::size_t iFirst, std::size_t iLast) {
  constexpr double exact = 1e-7;
  const double first = iCurve.FirstParameter(), step = (iCurve.LastParameter() - first) / (iPoints.size() - 1.);
  for (std::size_t k = iFirst; k <= iLast; ++k)
    if (iCurve.Value(first + k * step).Distance(iPoints[k]) > exact) return false;
  return true;
}

// Knots lie close together only where it bends much: with few of them it is cut in a fraction of the time.
Handle(Geom_Surface) WallOutline::LeanFrom(double iPivot, double iLowest, double iHighest, double iTangent) const {
  constexpr double least = 0.2;           // of the length that any piece had
  constexpr double further = 3;           // in ways of the wall: neighbours may meet its new place beyond its ends
  constexpr std::size_t mostPlaces = 32;  // from knot to knot
  const std::array heights{std::min(iLowest, iPivot) - 1, std::max(iHighest, iPivot) + 1};
  std::array<std::vector<gp_Pnt>, 2> rims;
  for (int rim = 0; rim < 2; ++rim)
    for (std::size_t k = 0; k < _Places.size(); ++k) {
      // Positive above the pivot, where the wall goes inwards, and negative below. With a tangent
      // of 0.05, a rim 20 above the pivot moves in by 1.
      const double way = iTangent * (heights[rim] - iPivot);
      rims[rim].emplace_back(_Places[k].Point - _Places[k].Normal * way + _Pull.XYZ() * heights[rim]);
      if (k == 0) continue;
      // A step that shrinks to less than a fifth, or turns round, shows that the lean has nearly
      // used up the bend there.
      const gp_XYZ before = _Places[k].Point - _Places[k - 1].Point;
      if (gp_Vec(rims[rim][k - 1], rims[rim][k]).XYZ() * before < least * before.SquareModulus()) return {};
    }
  std::vector<std::size_t> some;
  // Of 129 samples this takes 0, 32, 64, 96 and 128. The last one has to be among them, or the
  // curves would end before the wall does.
  for (std::size_t k = 0; k < _Places.size(); k += mostPlaces) some.push_back(k);
  Handle(Geom_BSplineCurve) low, high;
  for (std::size_t before = 0; some.size() > before;) {
    before = some.size();
    low = Interpolate(rims[0], some, _Length);
    high = Interpolate(rims[1], some, _Length);
    if (low.IsNull() || high.IsNull()) return {};
    // A span that misses a sample on either rim is halved for both, which keeps their knots the
    // same. Neighbouring samples can't be split further, so the loop comes to an end.
    for (std::size_t k = 1; k < before; ++k)
      if (const std::size_t first = some[k - 1], last = some[k];
          last > first + 1 && !(Meets(*low, rims[0], first, last) && Meets(*high, rims[1], first, last)))
        some.push_back((first + last) / 2);
    std::ranges::sort(some);
  }
  const double way = iTangent * std::max(iHighest - iPivot, iPivot - iLowest);
  return ExtendSurface(RuledBetween(*low, *high, heights[0] - _Height, heights[1] - _Height), further * way);
}
