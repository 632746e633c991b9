#pragma once

#include "topology/ZorBody.h"
#include "topology/ZorQelJournal.h"

// Where two hollows of a solid, or one and the outside, touch along a line, both go on smoothly through one edge with four faces.
// Here each of them has an edge of its own there, so that they can be treated like any others. Null where there are none, or
// where other edges have more than two faces: which of these belong together isn't plain.
ZorPlatformAPI ZorBody* ZorPartTouchingHollows(ZorBody* iSolid, ZorQelJournalList* ioJournal);
