#pragma once

#include <memory>

#include "persistent/ZorPersistentBody.h"

class ZorAutoBaseGeoTrack;
class ZorTopOracle;

// What several constructors of zones and tracks do in the same way.

struct PersistentBodyRemover {
  void operator()(ZorPersistentBody* iBody) const { iBody->GetPersistentCellFactory()->RemoveBody(iBody); }
};
using TemporaryPersistentBody = std::unique_ptr<ZorPersistentBody, PersistentBodyRemover>;

// The free edges of a shell, loop after loop, with the faces on their left or right.
struct BorderLoops {
  ZorRawCollint Sizes;
  ZorListPtrZorEdge Edges;
  ZorRawCollint Orientations;
};
BorderLoops FindBorderLoops(const ZorTopOracle* iOracle, ZorShell* iShell, bool iHasFacesOnRight = false);

// 1 when both edges run between the same places, -1 when one runs back, 0 when they don't.
int CompareEnds(const ZorEdge* iFirst, const ZorEdge* iSecond);
// The same for edges that have one end in common, where one lies inside the other.
int CompareNested(const ZorEdge* iFirst, const ZorEdge* iSecond);

// On the edges of a wire, which becomes its reference body. The persistent vertices, null for none, get to stand for its ends.
ZorAutoBaseGeoTrack* CreateWireGeoTrack(ZorTopOracle* iOracle, ZorAutoBaseThreadContext* iContext, ZorBody* iWire,
                                        ZorPersistentVertex* iStart, ZorPersistentVertex* iEnd);
