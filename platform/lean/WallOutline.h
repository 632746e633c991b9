#pragma once

#include <Geom_BSplineCurve.hxx>
#include <Geom_BSplineSurface.hxx>
#include <Geom_Surface.hxx>
#include <TopoDS_Face.hxx>
#include <gp_Pnt.hxx>
#include <gp_Vec.hxx>
#include <memory>
#include <vector>

// Between curves that have the same knots.
Handle(Geom_BSplineSurface)
    RuledBetween(const Geom_BSplineCurve& iFirst, const Geom_BSplineCurve& iSecond, double iLow, double iHigh);

// What a free-form wall that stands upright looks like along the pulling direction, as the curved strokes of letters do.
class WallOutline {
 public:
  // Null for faces that slant anywhere.
  static std::shared_ptr<const WallOutline> Find(const TopoDS_Face& iFace, const gp_Vec& iPull);

  double DistanceOf(const gp_Pnt& iPoint) const;  // outwards from the wall
  // The wall leans inwards by the tangent with each unit of height, from one at which it keeps its place. Null where it would
  // bend more than a curve can. The parameters are zero in the middle of the wall, and the second one runs with the height.
  Handle(Geom_Surface) LeanFrom(double iPivot, double iLowest, double iHighest, double iTangent) const;

 private:
  struct Place {
    gp_XYZ Point, Normal;  // at height 0, and outwards
  };
  gp_Vec _Pull;
  double _Height = 0;  // of the middle of the wall
  double _Length = 0;
  std::vector<Place> _Places;  // at equal steps of the curve's parameter
};
