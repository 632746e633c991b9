#pragma once

#include <TopTools_DataMapOfShapeListOfShape.hxx>
#include <TopTools_ListOfShape.hxx>
#include <TopoDS_Face.hxx>
#include <gp_Dir.hxx>
#include <optional>
#include <vector>

#include "system/ZorExport.h"

struct DraftRequest {
  gp_Dir Pull;
  double Angle;
  bool IsAdding;                           // matter, from the upper rim of the walls; else it is removed from the lower rim
  std::vector<TopoDS_Face> Walls;          // each on one side of its isoclines
  std::vector<TopoDS_Shape> Closing = {};  // skins where the draft ends when the solid has no ground there, such as a parting
  TopoDS_Shape Neutral = {};               // if given, strips hang from borders on it alone
  TopoDS_Shape Parting = {};               // if given, the draft ends there in the air
  std::optional<double> BeforeTip = {};    // if given, hollows may narrow to a point, or end flat so far before it
};

struct DraftedSolid {
  TopoDS_Shape Shape;  // null when it can't be done
  const char* Reason = nullptr;
  TopoDS_Shape Blamed;                        // then the cell of the solid that it failed at, if one is known
  TopTools_ListOfShape Leaning;               // the new faces in the place of the walls
  TopTools_ListOfShape FlatEnds;              // across walls that go on smoothly into faces that stay; images of the walls too
  double Change = 0;                          // of the volume
  int Twists = 0;                             // strips that ended early
  TopTools_DataMapOfShapeListOfShape Images;  // of the solid's faces, edges and vertices; of a wall its leaning faces
};

// Gives walls of a solid an inclination: everywhere the same angle with the pulling direction. The walls go, with all that lies
// between them and the leaning faces. The solid itself isn't altered.
ZorPlatformAPI DraftedSolid DraftSolid(const TopoDS_Shape& iSolid, const DraftRequest& iRequest);
