#pragma once

#include <TopTools_DataMapOfShapeListOfShape.hxx>
#include <TopTools_MapOfShape.hxx>

#include <vector>

#include "lean/DraftStrip.h"
#include "offset/Resurfaced.h"

// A solid, or several, whose walls lean. What lies beside a wall goes on, or ends, at its new place: nothing is cut.
struct LeaningWalls {
  TopoDS_Shape Shape;                         // the given one when no wall can lean
  TopTools_DataMapOfShapeListOfShape Images;  // of the cells that have changed
  TopTools_MapOfShape Leaning;                // the new faces in the place of walls
  TopTools_MapOfShape Rounds;                 // those that have followed them
  bool HasLeftWalls = false;                  // that could lean if a round beside them didn't have to lean exactly
};

// What came of moving some walls of a solid.
struct KnownMove {
  enum class Way { InPlace, LeavingCorners, Bare, OnWedges, OnStraightWedges, OnWedgesToFloor };
  Way Kind;
  double Limit;  // how far borders go, or how much steps may take
  TopoDS_Shape Solid;
  std::vector<NewSurface> Walls;
  std::size_t Borders;  // that are guided
  Resurfaced Moved;
};

// Leans planes, cylinders and cones that stand along the pulling direction. Those that go on smoothly into each other lean
// together from one height, at which they keep their place: where the highest of them begins, to add matter, or the lowest to
// remove it. Rounds beside them follow where they have to. Walls whose neighbours can't follow stay, and so do those that
// something would cover, but for those that are covered by what stands on them up to a share. A round that follows may lean more
// than by the angle; exactly, none does that leans less before. Wedged walls lean on wedges or not at all. Several runs on one
// solid begin alike: each goes on from what is known.
LeaningWalls LeanWalls(const TopoDS_Shape& iSolids, const TopTools_MapOfShape& iWalls, const TopTools_MapOfShape& iKept,
                       const TopTools_MapOfShape& iWedged, const DraftWay& iWay, bool iIsExact, double iMostCovered,
                       bool iIsAboveParting, std::vector<KnownMove>& ioKnown);
