#pragma once

#include <TopTools_DataMapOfShapeListOfShape.hxx>
#include <TopTools_ListOfShape.hxx>
#include <vector>

#include "lean/DraftStrip.h"
#include "offset/Resurfaced.h"

// A solid whose wall has turned as a whole, as far as the angle asks for. What lies beside the wall goes on, or ends, at its new
// place.
struct TurnedWall {
  TopoDS_Shape Shape;                         // null when it can't be done
  TopTools_ListOfShape Leaning;               // the new faces in the place of the wall
  TopTools_DataMapOfShapeListOfShape Images;  // of all faces, edges and vertices of the solid
  std::vector<NewSurface> Flanks;             // where what has come or gone ends beside the wall, and how neighbours could go on
  TopTools_MapOfShape Sides;                  // upright faces beside what leans over a part of its ground alone
  double Depth = 0;                           // the longest way of the wall
};

// Turns a plane, with the faces that go on smoothly from it. Unlike strips that hang from its rim, this serves rims of any shape;
// where they aren't level the draft begins at the highest place. It may end on the parting, if there is one. Where the others
// can't turn, the first face does so alone, unless that is known to fail.
TurnedWall TurnWall(const TopoDS_Shape& iSolid, const std::vector<TopoDS_Face>& iWall, const DraftWay& iWay,
                    const TopoDS_Shape& iParting, bool iMayBeAlone = true);

// The same with neighbours that go on to the wall's new place instead of flanks. None where they can't.
TurnedWall WithoutFlanks(const TurnedWall& iTurned);
