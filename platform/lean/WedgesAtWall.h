#pragma once

#include <TopTools_ListOfShape.hxx>
#include <TopTools_MapOfShape.hxx>
#include <TopoDS_Face.hxx>
#include <functional>
#include <vector>

#include "lean/DraftStrip.h"
#include "lean/MouldSkin.h"
#include "offset/Resurfaced.h"

struct WallWedge {
  TopoDS_Shape Body;
  TopoDS_Face Wall;
  bool IsInOutline = false;         // of its wall: it goes on where the border lies lower, and ends at holes
  double Floor = -1e300;            // on which it may end
  TopoDS_Shape Air = {};            // what of it lies over the ground, where it reaches into that
  TopTools_MapOfShape Mouths = {};  // faces at which something goes on through it that ends in the wall
};

// Across the pulling direction.
gp_Vec FindOutwards(const TopoDS_Face& iWall, const gp_Vec& iPull);
// The parts of a face between some edges, of which most places are right.
TopTools_ListOfShape FindParts(const TopTools_ListOfShape& iFace, const TopTools_ListOfShape& iEdges,
                               const std::function<bool(const gp_Pnt&)>& iIsRight);
// Those over the ground of walls on one plane. The skin is seen along the pulling direction, and out of the wall.
std::vector<WallWedge> FindWedgesAtWall(const FaceMaps& iMaps, FacesAlong& ioSkin, FacesAlong& ioOutwards, const gp_Vec& iOut,
                                        const std::vector<TopoDS_Face>& iWalls, const DraftWay& iWay, bool iMayGoOn);
