#pragma once

#include "round/BallMap.h"

// The narrow faces that stand in the way of a fillet, those with common edges together. Groups without a sharp edge are in
// nobody's way. A group stays when it, or a face that would grow over its place, isn't free to change. Small groups come first.
std::vector<ZorListPtr<ZorFace>> FindNarrowGroups(const BallMap& iMap, const ZorListPtr<ZorFace>& iKept,
                                                  const ZorListPtr<ZorFace>& iOnly);

// Whether the engine can prolong a face over the place of another one.
bool CanGrow(const ZorFace& iFace);
