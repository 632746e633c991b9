#pragma once

#include <TopTools_ListOfShape.hxx>
#include <TopTools_MapOfShape.hxx>
#include <TopoDS_Face.hxx>
#include <vector>

#include "lean/DraftStrip.h"
#include "lean/WedgeBlock.h"

// How wedges end at the border of a wall: where its neighbours go on; but straight where a feature, such as an eye, narrows
// towards a wall that goes back, as it may close before the new place; or straight at all features; or straight out of a flat
// wall that comes forward, whatever lies beside it; or past the border of the ground on which the wall stands, down to the floor;
// or as on neighbours, and at bores in bosses on the wall; or also on the planes that a round wall touches.
enum class WedgeEnding { OnNeighbours, BelowNarrowFeatures, AtFeatures, Straight, OnFloor, AtBores, OnTangents };

// Where the wedge of a wall ends, at its border.
struct WedgeEnds {
  TopTools_ListOfShape Faces;          // that cut the wedge's block
  TopTools_MapOfShape NarrowFeatures;  // their faces at the wall
  bool HasFeatures = false;            // that stand on the wall. Else wedges end alike, with and without such features.
};
// Of the pieces of one plane, or of a round wall. The halves of a bore that crosses a wall all round may end it as one face,
// where the engine finds no ring between them.
WedgeEnds FindWedgeEnds(const std::vector<TopoDS_Face>& iPieces, const WedgeBlock& iBlock, const FaceMaps& iMaps,
                        const std::vector<NewSurface>& iWalls, const DraftWay& iWay, WedgeEnding iEnding,
                        bool iJoinsHalves = false);
