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
    return out * from - bulge;
  }
  return nearest->Normal * (point - nearest->Point);
}

Handle(Geom_Surface) WallOutline::LeanFrom(double iPivot, double iLowest, double iHighest, double iTangent) const {
  constexpr double least = 0.2;  // of the length that any piece had
  const int count = static_cast<int>(_Places.size());
  const std::array heights{std::min(iLowest, iPivot) - 1, std::max(iHighest, iPivot) + 1};
  const Handle(TColStd_HArray1OfReal) params = new TColStd_HArray1OfReal(1, count);
  for (int k = 1; k <= count; ++k) params->SetValue(k, _Length * ((k - 1.) / (count - 1) - 0.5));
  std::array<Handle(Geom_BSplineCurve), 2> rims;
  for (int rim = 0; rim < 2; ++rim) {
    const double way = iTangent * (heights[rim] - iPivot);
    const Handle(TColgp_HArray1OfPnt) points = new TColgp_HArray1OfPnt(1, count);
    for (int k = 0; k < count; ++k) {
      points->SetValue(k + 1, gp_Pnt(_Places[k].Point - _Places[k].Normal * way + _Pull.XYZ() * heights[rim]));
      if (k == 0) continue;
      const gp_XYZ before = _Places[k].Point - _Places[k - 1].Point;
      if (gp_Vec(points->Value(k), points->Value(k + 1)).XYZ() * before < least * before.SquareModulus()) return {};
    }
    GeomAPI_Interpolate interpolation(points, params, false, 1e-9);
    interpolation.Perform();
    if (!interpolation.IsDone()) return {};
    rims[rim] = interpolation.Curve();
  }
  TColgp_Array2OfPnt poles(1, rims[0]->NbPoles(), 1, 2);
  for (int rim = 0; rim < 2; ++rim)
    for (int pole = 1; pole <= rims[0]->NbPoles(); ++pole) poles(pole, rim + 1) = rims[rim]->Pole(pole);
  TColStd_Array1OfReal levels(1, 2);
  TColStd_Array1OfInteger ends(1, 2);
  for (int rim = 0; rim < 2; ++rim) levels(rim + 1) = heights[rim] - _Height;
  ends.Init(2);
  return new Geom_BSplineSurface(poles, rims[0]->Knots(), levels, rims[0]->Multiplicities(), ends, rims[0]->Degree(), 1);
}
