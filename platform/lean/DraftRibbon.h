#pragma once

#include <TopTools_ListOfShape.hxx>
#include <optional>
#include <vector>

#include "lean/DraftSkins.h"

struct DraftRibbonRequest {
  TopoDS_Shape Body;
  std::vector<TopoDS_Face> Walls;    // of the body
  std::vector<TopoDS_Face> Neutral;  // the strip hangs from their common edges with the walls; none: from the reflect line
  DraftWay Way;
  double Length;       // along the rulings
  double SteepestRim;  // radians from the pulling direction; where the line that carries the strip is steeper, it ends
  std::optional<gp_Pnt> Start, End;  // on that line
  std::optional<gp_Pnt> Inner;       // of the parts that the ends leave, the nearest one; else the longest
};

// The strip alone. Upper borders have, for the cuts of skins, the wall on their left. Each chain of edges gives a shell, whose
// faces look where the walls did.
struct DraftRibbon {
  struct Strip {
    TopoDS_Face Face;
    TopoDS_Edge Upper;                  // the border of the face on the line that carries it
    std::vector<TopoDS_Face> Supports;  // of that line: the wall, and the face across it
  };
  std::vector<Strip> Strips;
  TopoDS_Shape Shape;  // a compound of shells
};
// Throws a DraftFailure.
DraftRibbon MakeDraftRibbon(const DraftRibbonRequest& iRequest);
