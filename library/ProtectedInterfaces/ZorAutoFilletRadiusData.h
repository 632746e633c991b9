#pragma once

#include <system/ZorList.h>

class ZorEdge;

// A radius for one edge, in the place of those for all.
struct ZorAutoFilletRadiusData {
  void* Data = nullptr;  // the caller's
  ZorEdge* Edge = nullptr;
  double Radius = 0;
};
using ZorListPtrZorAutoFilletRadiusData = ZorListPtr<ZorAutoFilletRadiusData>;
