#pragma once

#include <TopTools_MapOfShape.hxx>
#include <TopoDS_Face.hxx>
#include <TopoDS_Wire.hxx>
#include <vector>

#include "lean/MouldDraft.h"

// Faces that stand on a level one, or go down into it, with nothing else near them or above. They are drafted on a small plate of
// their own: a cut of the whole solid takes the longer the more there is on the same ground.
struct MouldIsland {
  std::vector<TopoDS_Face> Faces;
  TopoDS_Face Ground;
  TopoDS_Wire Shore;   // of the ground
  TopoDS_Shape Alone;  // the solid with the plate
  TopoDS_Face Beach;   // its part of the ground
  std::vector<TopoDS_Face> Plate;
};
struct MouldIslandWalls {
  const TopTools_MapOfShape &All, &Open;
  int Most;  // fewer are on one island
};
// Those with open walls.
ZorPlatformAPI std::vector<MouldIsland> FindMouldIslands(const TopoDS_Shape& iSolid, const gp_Dir& iPull, double iAngle,
                                                         const MouldIslandWalls& iWalls);

// Puts drafted islands back in their places.
class MouldIslandExchange {
 public:
  explicit MouldIslandExchange(const TopoDS_Shape& iSolid) : _Solid(iSolid) {}
  bool Put(const MouldIsland& iIsland, const MouldDraft& iDraft);  // false when the draft goes beyond the plate
  TopoDS_Shape MakeSolid();
  // Of the cells that have changed, and the new faces in the place of walls. After the solid is made.
  const TopTools_DataMapOfShapeListOfShape& GetImages() const { return _Images; }
  const TopTools_MapOfShape& GetLeaning() const { return _Leaning; }

 private:
  TopoDS_Shape _Solid;
  TopTools_MapOfShape _Gone, _Leaning;
  TopTools_DataMapOfShapeListOfShape _NewFaces, _NewShores;  // by grounds, by shores
  TopTools_DataMapOfShapeListOfShape _Images;
};
