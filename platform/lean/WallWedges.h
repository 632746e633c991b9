#pragma once

#include <memory>
#include <vector>

#include "lean/DraftStrip.h"
#include "offset/Resurfaced.h"

constexpr double FewSteps = 2e-3, WidestSteps = 0.1;  // as shares of what leans

// Puts walls of a solid, flat or round, on leaning surfaces by adding the wedges between, or taking them away. Unlike where their
// borders move, see Resurfaced.h, faces beside them may come or go. Those at sharp borders go on to the new place; where a wall
// goes on smoothly into one that stays, the wedge ends with a step. Null where that can't be done, or the steps are too wide.
ZorPlatformAPI Resurfaced PutOnWedges(const TopoDS_Shape& iShape, const FaceMaps& iMaps, const std::vector<NewSurface>& iWalls,
                                      const DraftWay& iWay, double iMostSteps);

// What wedges at some walls have made of their solid. Several ways to lean them begin alike, and how wide steps may be is asked
// afterwards, more than once.
struct WedgeTries;
struct WedgeCuts;  // of the blocks that wedges are cut from: solids that differ elsewhere can share them
ZorPlatformAPI std::shared_ptr<WedgeCuts> CreateWedgeCuts();
ZorPlatformAPI std::shared_ptr<WedgeTries> CreateWedgeTries(const std::shared_ptr<WedgeCuts>& iCuts = CreateWedgeCuts());
// A reach that has served the same walls of a former solid is tried first.
ZorPlatformAPI Resurfaced PutOnWedges(const TopoDS_Shape& iShape, const FaceMaps& iMaps, const std::vector<NewSurface>& iWalls,
                                      const DraftWay& iWay, double iMostSteps, WedgeTries& ioTries, double iKnownReach = 0);

// Where nothing else serves above a parting: straight out of flat walls that come forward, with sides that may lean, and look
// down where what lies beside the wall does.
ZorPlatformAPI Resurfaced PutOnStraightWedges(const TopoDS_Shape& iShape, const FaceMaps& iMaps,
                                              const std::vector<NewSurface>& iWalls, const DraftWay& iWay, double iMostSteps,
                                              WedgeTries& ioTries);

// Where matter is added and the ground of a wall ends before its new place, as beside the edge of a plate: there the wedge goes
// on down to a level parting. Without one it does so to the next ground, or to the level on which the solid stands. Null where
// the ground is wide enough.
ZorPlatformAPI Resurfaced PutOnWedgesToFloor(const TopoDS_Shape& iShape, const FaceMaps& iMaps,
                                             const std::vector<NewSurface>& iWalls, const DraftWay& iWay, double iMostSteps);
