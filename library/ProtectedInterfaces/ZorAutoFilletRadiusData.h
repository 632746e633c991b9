#pragma once

#include <system/ZorList.h>

class ZorEdge;

// A radius for one edge, in the place of those for all. Edges that are bent alike between the same two faces, or smooth chains of
// faces, are rounded alike: to name one is enough. Before the level ZorQelVersionLevel_AutoFillet_MultiRadius it has no effect.
struct ZorAutoFilletRadiusData {
  void* Data = nullptr;  // the caller's
  ZorEdge* Edge = nullptr;
  double Radius = 0;
};
using ZorListPtrZorAutoFilletRadiusData = ZorListPtr<ZorAutoFilletRadiusData>;
