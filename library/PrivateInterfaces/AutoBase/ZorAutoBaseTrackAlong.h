#pragma once

#include <vector>

#include "AutoBase/ZorAutoBasePolyLineExtractTrack.h"

// Gives the track edges on its support along runs of points instead of its own ones: smooth within each run, and from one vertex
// of the track to the other. False when they can't be laid there.
ZorBrindleTested bool ZorAutoBaseLayTrackAlong(ZorAutoBaseThreadContext* iContext, ZorAutoBasePolyLineExtractTrack* ioTrack,
                                               const std::vector<std::vector<ZorMathPoint>>& iRuns);
