#pragma once

#include <BRepAdaptor_Curve.hxx>
#include <GeomAdaptor_Surface.hxx>
#include <Geom_BSplineCurve.hxx>
#include <TopTools_ListOfShape.hxx>
#include <TopoDS_Edge.hxx>
#include <TopoDS_Face.hxx>
#include <functional>
#include <gp_Cone.hxx>
#include <gp_Pln.hxx>
#include <optional>
#include <utility>
#include <vector>

#include "offset/Resurfaced.h"

constexpr double Touching = 1e-5;  // where the new surface of a wall meets the old one

// What a spline stands for, if anything.
Handle(Geom_Surface) PlainSurfaceOf(const TopoDS_Face& iFace);
// In the middle of its parameters, with an outward normal.
std::pair<gp_Pnt, gp_Vec> PlaceWithin(const TopoDS_Face& iFace);
std::vector<gp_Pnt> PointsOn(const TopoDS_Edge& iEdge);

// The space between a wall and its new surface, as a body that goes further than the wall on all sides.
class WedgeBlock {
 public:
  // How much further it goes than the wall, in ways of that. Neighbours that slant by up to 70 degrees meet the new surface
  // before the nearest end, and those that slant by up to 89 before the farthest.
  static constexpr double Near = 3, Growth = 5, Far = 75;
  // Of the pieces of a plane, of a cylinder or cone that keeps its axis, or of a free-form wall that stands upright. Several
  // pieces of a round wall go all round. Sides: 1 for a wedge outside the matter, else -1. It goes past what touches the wall,
  // but for planes where it is to end on these.
  static std::optional<WedgeBlock> Find(const std::vector<TopoDS_Face>& iPieces, const Handle(Geom_Surface) & iNew,
                                        const FaceMaps& iMaps, const gp_Vec& iPull, double iSide, double iReach,
                                        bool iEndsOnPlanes = false);

  const TopoDS_Shape& GetShape() const { return _Shape; }
  const TopTools_ListOfShape& GetBacks() const { return _Backs; }  // at the wall
  const TopTools_ListOfShape& GetFarSides() const { return _FarSides; }
  double GetDepth() const { return _Depth; }  // the longest way of the wall
  double GetMargin() const { return _Margin; }
  double GetOverlap() const { return _Overlap; }
  double DepthAt(const gp_Pnt& iPoint) const { return _DepthAt(iPoint); }
  const std::vector<gp_Pnt>& GetBeside() const { return _Beside; }  // on the borders of what goes on smoothly from the wall
  double FindWayBeside(const gp_Pnt& iPoint) const;                 // to the farthest of them
  double OutwardOf(const gp_Pnt& iPoint) const { return _OutwardOf(iPoint); }  // from the wall's surface
  const std::optional<gp_Vec>& GetRulings() const { return _Rulings; }         // along which a wall is straight that isn't flat
  bool IsFree() const { return _Rulings && !_Axis; }
  const std::optional<gp_Ax1>& GetAxis() const { return _Axis; }  // of a round wall
  bool GoesRound() const { return _GoesRound; }
  // Whether a round wall lies at this place, seen from its axis.
  bool IsBeside(const gp_Pnt& iPoint) const;

 private:
  void SetDepth();
  bool BetweenPlanes(const gp_Pln& iFrom, const gp_Pln& iTo, const gp_Vec& iOut);
  struct Radius {  // at a height along the axis
    double Here, Growth;
    double At(double iHeight) const { return Here + Growth * iHeight; }
  };
  static std::optional<Radius> RadiusAlong(const GeomAdaptor_Surface& iSurface, const gp_Ax1& iAxis);
  // Of a spline that approximates a round wall, as the bulging sides of lofted solids do.
  std::optional<Radius> FitRadius() const;
  bool BetweenRounds(const GeomAdaptor_Surface& iFrom, const gp_Cone& iTo, const TopoDS_Face& iWall);
  bool BetweenOutlines(const TopoDS_Face& iWall, const Geom_Surface& iNew, const gp_Vec& iPull);
  bool SewBetween(const Geom_BSplineCurve& iTip, const Geom_BSplineCurve& iAtWall, const Geom_BSplineCurve& iAtNew);
  double TurnOf(const gp_Pnt& iPoint) const;  // from the middle of a round wall

  TopoDS_Shape _Shape;
  TopTools_ListOfShape _Backs, _FarSides;
  std::vector<gp_Pnt> _Border, _Beside;
  double _Side = 1, _Reach = Near, _Depth = 0, _Margin = 0;
  double _Overlap = 0;  // with the wall, as the engine may stumble over faces that lie on each other
  std::function<double(const gp_Pnt&)> _DepthAt, _OutwardOf;
  std::optional<gp_Vec> _Rulings;
  std::optional<gp_Ax1> _Axis;  // of a round wall
  bool _GoesRound = false;
  gp_Vec _Middle;                        // from the axis to the middle of a round wall
  double _FirstTurn = 0, _LastTurn = 0;  // of its borders
};
