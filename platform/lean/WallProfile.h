#pragma once

#include <BRepAdaptor_Curve.hxx>
#include <GeomAdaptor_Surface.hxx>
#include <Geom_Surface.hxx>
#include <TopoDS_Edge.hxx>
#include <TopoDS_Face.hxx>
#include <algorithm>
#include <memory>
#include <optional>
#include <vector>

#include "lean/DraftCells.h"
#include "lean/DraftStrip.h"
#include "lean/WallOutline.h"
#include "offset/MovedSheet.h"

// A wall seen along the pulling direction, where it is a line, a circle that gets wider or narrower with the height, or any curve
// that stays the same.
class WallProfile {
 public:
  static constexpr double Near = 1e-6;
  static constexpr double Alike = 1e-4, AlikeTurn = 1e-5;  // by which surfaces of real data differ that stand for one
  static constexpr double Inexact = 1e-3;                  // by which real data miss each other

  static std::optional<WallProfile> Find(const TopoDS_Face& iFace, const DraftWay& iWay);

  bool IsExact() const { return _IsExact; }
  bool IsSame(const WallProfile& iOther) const {
    if (_Outline || iOther._Outline) return _Outline == iOther._Outline;
    if (_Side != iOther._Side || std::abs(_Offset - iOther._Offset) >= Alike || std::abs(_Slope - iOther._Slope) >= AlikeTurn)
      return false;
    return _Side == 0 ? (_Out - iOther._Out).Magnitude() + (_Lean - iOther._Lean).Magnitude() < AlikeTurn
                      : (gp_Vec(_Axis, iOther._Axis) ^ _Way->Pull).Magnitude() < Alike;
  }
  double HeightOf(const gp_Pnt& iPoint) const { return _Way->Pull * gp_Vec(iPoint.XYZ()); }
  // Outwards from the wall.
  double DistanceOf(const gp_Pnt& iPoint) const {
    if (_Outline) return _Outline->DistanceOf(iPoint);
    if (!_Tilted) return OffsetOf(iPoint) - _Offset + HeightOf(iPoint) * _Slope;
    gp_XY place = _Tilted->Middle;
    const MovedSheet::Foot foot = _Tilted->FindFoot(iPoint.XYZ(), place);
    return foot.Normal * (iPoint.XYZ() - foot.Point);
  }
  // A plane may keep a slanting line. What counts then is the height of that where it passes the origin.
  void SetLean(const gp_Vec& iNormal) { _Lean = iNormal; }
  // The height from which the leaning wall must begin to pass through a point.
  double PivotFor(const gp_Pnt& iPoint) const;
  // A wall that approximates a round one touches the plane beside it, or goes on from another round one. True if it has moved
  // there.
  bool FitTo(const WallProfile& iBeside);
  // A round wall between two planes can be made anew as these lean.
  void SetBeside(const std::vector<WallProfile>& iPlanes) {
    if (iPlanes.size() == 2 && (iPlanes[0]._Out ^ iPlanes[1]._Out).Magnitude() > 0.01) _Beside = iPlanes;
  }
  bool IsCorner() const { return !_Beside.empty(); }
  bool IsPlane() const { return _Side == 0; }
  bool IsFree() const { return _Outline != nullptr; }
  const gp_Vec& GetOut() const { return _Out; }
  // One that doesn't stand upright and follows the planes that it touches.
  bool IsTilted() const { return _Tilted && !IsSlanted(); }
  // How far a point of the wall moves.
  double WayOf(const gp_Pnt& iPoint, double iPivot) const {
    return std::abs(iPivot - PivotFor(iPoint)) * std::abs(_Way->Sine / (_Side == 0 ? _Lean * _Out : _Way->Cosine) - _Slope);
  }

  // Across the pulling direction; all round for round walls.
  DraftWay::Span FindWidth(const TopoDS_Shape& iFace) const;

  // Null where a hole would close.
  Handle(Geom_Surface) LeanFrom(double iPivot, double iLowest, double iHighest, bool iIsCorner) const;

 private:
  explicit WallProfile(const DraftWay& iWay) : _Way(&iWay) {}
  Handle(Geom_Surface) RoundBetween(const WallProfile& iFirst, const WallProfile& iSecond, double iPivot, double iRadius) const;
  double LevelAt(double iHeight) const { return _Offset - iHeight * _Slope; }

  // Round walls come as splines that are exact at their borders alone: there the normals meet the axis. Those between walls that
  // lean already don't stand upright.
  bool FitRound(const TopoDS_Face& iFace);
  void SetTilted(const TopoDS_Face& iFace);
  // Bosses and bores square to a face that isn't quite level have an axis that is nearly the pulling direction.
  bool SetSlant(const TopoDS_Face& iFace, const GeomAdaptor_Surface& iSurface);

  struct Slant {
    gp_Ax1 Axis;
    double Radius, Growth;  // at its origin, and along it
  };
  bool IsSlanted() const { return _Slant && _Beside.empty(); }

  double OffsetOf(const gp_Pnt& iPoint) const {
    if (_Side == 0) return _Out * gp_Vec(iPoint.XYZ());
    const gp_Vec from(_Axis, iPoint);
    return _Side * (from ^ _Way->Pull).Magnitude();
  }

  const DraftWay* _Way;
  gp_Vec _Out, _Lean;              // of a plane: across the pulling direction, and its normal once it leans
  gp_Pnt _Axis;                    // of a round wall, on it
  int _Side = 0;                   // then: whether the matter is within, or outside
  double _Offset = 0, _Slope = 0;  // outwards at height 0, and how much less with each unit of height
  double _Miss = 0;                // of a wall that approximates it
  bool _IsExact = true;
  std::shared_ptr<MovedSheet> _Tilted;  // the surface of a round wall that doesn't stand upright
  std::optional<Slant> _Slant;
  std::vector<WallProfile> _Beside;             // the planes that a round one touches
  std::shared_ptr<const WallOutline> _Outline;  // of a free-form wall, which has no axis
};

// The largest answer at points of an edge.
template <class Measure>
double FindMost(const TopoDS_Edge& iEdge, const Measure& iMeasure) {
  constexpr int steps = 16;
  const BRepAdaptor_Curve curve(iEdge);
  const double first = curve.FirstParameter(), step = (curve.LastParameter() - first) / steps;
  double most = -1e300, place = 0;
  for (int k = 0; k <= steps; ++k)
    if (const double here = iMeasure(curve.Value(first + k * step)); here > most) {
      most = here;
      place = k;
    }
  for (double width = 0.5; width > 1e-6; width /= 2)
    for (const double next : {place - width, place + width})
      if (next >= 0 && next <= steps)
        if (const double here = iMeasure(curve.Value(first + next * step)); here > most) {
          most = here;
          place = next;
        }
  return most;
}

// The least and the largest answer at the edges of a face.
template <class Measure>
DraftWay::Span FindSpan(const TopoDS_Shape& iFace, const Measure& iMeasure) {
  DraftWay::Span span;
  VisitEdges(iFace, [&](const TopoDS_Edge& iEdge) {
    span.High = std::max(span.High, FindMost(iEdge, iMeasure));
    span.Low = std::min(span.Low, -FindMost(iEdge, [&](const gp_Pnt& iPoint) { return -iMeasure(iPoint); }));
  });
  return span;
}

// How far the top of a flat wall that leans over stands out over its foot; else 0.
double FindOverhang(const TopoDS_Face& iWall, const gp_Vec& iPull);
