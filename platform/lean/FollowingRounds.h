#pragma once

#include <TopTools_MapOfShape.hxx>
#include <TopoDS_Face.hxx>
#include <vector>

#include "lean/DraftStrip.h"
#include "offset/Resurfaced.h"

// Rounds that follow faces which get other surfaces: each gets the one that its ball leaves between the faces beside it as they
// are then.
struct FollowingRounds {
  std::vector<NewSurface> Rounds;
  std::vector<GuidedEdge> Borders;  // where the ball touches what is beside it, or goes on into another round
};
// Faces to keep don't follow. Empty where a round can't.
FollowingRounds FollowWithRounds(const FaceMaps& iFaces, const std::vector<NewSurface>& iMoved, const TopTools_MapOfShape& iKept,
                                 double iReach);

// A round between two planes that lean already as a cone that leans like them, as wide as before at the rim from which they do.
// Empty where that isn't so.
ZorPlatformAPI FollowingRounds LeanBetweenPlanes(const FaceMaps& iFaces, const TopoDS_Face& iRound, const DraftWay& iWay);

// A wall as a strip that hangs from its rim, also where that isn't level; or else from the line where a round above the rim leans
// by the angle, and touches the strip. The height is that of the strip. Empty where there is no such line, or several.
FollowingRounds HangFromRim(const FaceMaps& iFaces, const TopoDS_Face& iWall, const DraftWay& iWay, double iHeight,
                            bool iTouchesRounds);
