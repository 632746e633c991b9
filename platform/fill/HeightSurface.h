#pragma once

#include <Geom_BSplineSurface.hxx>
#include <optional>
#include <span>
#include <vector>

#include "fill/RingOutline.h"
#include "fill/SplineFit.h"

// A plane to look down on. Z points to the viewer.
struct ViewFrame {
  gp_XYZ Origin, X, Y, Z;
  gp_XYZ ToLocal(const gp_XYZ& iPoint) const {
    const gp_XYZ away = iPoint - Origin;
    return {away * X, away * Y, away * Z};
  }
};
// From where the ring is seen without overlaps, and all of its normals point to the viewer. None when there is no such place.
std::optional<ViewFrame> FindView(const RingOutline& iRing);

// The same for places in no order, in their mean plane. The signs of their normals don't matter.
std::optional<ViewFrame> FindView(const std::vector<RingPoint>& iPoints);
// With Z given; X leads to the farthest point.
ViewFrame MakeView(const std::vector<RingPoint>& iPoints, const gp_XYZ& iZ);

// Two stretches of a closed line, seen along z, that cross each other away from their ends.
bool HasCrossing(std::span<const gp_XYZ> iPoints);

// The surface is a height over the view's plane, whose coordinates are its parameters. Places and slopes on the ring are then
// linear in the spline's poles; where the ring says nothing the surface is as even as can be. One linear system. Null where a
// tangent plane stands on edge. The margin around the points is given in parts of their extent.
Handle(Geom_BSplineSurface) FitHeight(const std::vector<RingPoint>& iPoints, const ViewFrame& iView, int iCells,
                                      double iMargin = UsualMargin, double iSlopeWeight = UsualSlopeWeight);
