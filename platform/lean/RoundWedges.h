#pragma once

#include <TopoDS_Face.hxx>
#include <gp_Ax1.hxx>
#include <optional>
#include <vector>

#include "lean/DraftStrip.h"
#include "lean/MouldSkin.h"
#include "lean/WedgesAtWall.h"

// A cylinder along the pulling direction that has matter on one side.
struct UprightRound {
  static std::optional<UprightRound> Find(const TopoDS_Face& iWall, const gp_Vec& iPull);
  bool IsSame(const UprightRound& iOther) const;
  gp_Vec OutAt(const gp_Pnt& iPoint) const;
  double DistanceOf(const gp_Pnt& iPoint) const;  // outwards

  gp_Ax1 Axis;  // through the height 0
  double Radius;
  int Side;  // 1 with the matter within
};

// Those over the ground of walls on one cylinder. Its skin is seen along the pulling direction.
std::vector<WallWedge> FindRoundWedges(const FaceMaps& iMaps, FacesAlong& ioSkin, const UprightRound& iRound,
                                       const std::vector<TopoDS_Face>& iWalls, const DraftWay& iWay);
