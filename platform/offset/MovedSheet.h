#pragma once

#include <GeomAdaptor_Surface.hxx>
#include <Geom_Surface.hxx>
#include <gp_XY.hxx>
#include <gp_XYZ.hxx>
#include <optional>
#include <vector>

#include "engine/KnownSurface.h"

// A wish about a step: Normal . step = Rest.
struct StepWish {
  gp_XYZ Normal;
  double Rest;
  double Weight;
};
// The shortest step that meets the wishes as well as they can be met.
gp_XYZ LeastStep(const std::vector<StepWish>& iWishes);

// A face's surface that answers signed distances, also beyond its face, and where it stands once moved.
class MovedSheet {
 public:
  double Side = 1;  // of the outward normal on Su x Sv
  double Move = 0;  // along the outward normal
  gp_XY Middle;     // parameters within the face

  void Set(const Handle(Geom_Surface) & iSurface);
  const GeomAdaptor_Surface& Adaptor() const { return _Adaptor; }
  GeomAbs_SurfaceType Type() const { return _Adaptor.GetType(); }
  bool IsElementary() const { return Type() <= GeomAbs_Torus; }
  bool IsPole(const gp_XYZ& iPoint) const;  // of an elementary surface
  // Whether a free-form surface is one point from there to there, far apart as these places are.
  bool IsPoint(const gp_XY& iFirst, const gp_XY& iSecond) const;
  int FreeParameterAt(const gp_XY& iPlace) const;  // 1 or 2: means nothing there, at a pole; else 0
  // Of a moved cone, or of a torus that grows over its axis: where it ends on the side of the middle.
  bool HasTip() const;
  gp_XYZ Tip() const;

  gp_XYZ Value(const gp_XY& iPlace) const { return _Adaptor.Value(iPlace.X(), iPlace.Y()).XYZ(); }
  gp_XYZ Normal(gp_XY iPlace) const;                                    // outwards
  double Curvature(const gp_XY& iPlace, const gp_XYZ& iTowards) const;  // seen from Su x Sv
  // Whether it bends less tightly there than it moves; else it turns back.
  bool GoesOn(const gp_XY& iPlace, const gp_XYZ& iTowards) const {
    return Side * Curvature(iPlace, iTowards) * Move < iTowards.SquareModulus();
  }
  // The nearest point from a start on; the place stays within the period next to it.
  struct Foot {
    gp_XYZ Point, Normal;
  };
  Foot FindFoot(const gp_XYZ& iPoint, gp_XY& ioPlace) const;
  gp_XY FindPlace(const gp_XYZ& iPoint) const;                   // of a point that lies on it, from the middle on
  gp_XY NextTo(const gp_XY& iPlace, const gp_XY& iOther) const;  // shifted by whole periods

  // The moved surface; on some its second parameter is shifted. Null where the radius is used up.
  struct MovedSurface {
    Handle(Geom_Surface) Surface;
    double ShiftV = 0;
  };
  MovedSurface Moved() const;

 private:
  double MovedTubeRadius() const;
  bool CrossesAxis() const;  // a torus, once moved
  MovedSurface MovedRound() const;

  Handle(Geom_Surface) _Surface;
  GeomAdaptor_Surface _Adaptor;
  double _LowU = 0, _HighU = 0, _LowV = 0, _HighV = 0, _PeriodU = 0, _PeriodV = 0;
};

// A spline surface that goes on with its curvature on all sides, or on those on which it ends near a face; any other as it is.
Handle(Geom_Surface)
    ExtendSurface(const Handle(Geom_Surface) & iSurface, double iLength, const std::optional<ParamBox>& iFace = {});
