#pragma once

#include <vector>

#include "topology/ZorCell.h"

// Two faces that may carry the nearest points of two bodies, and how near their meshes come.
struct ZorDistanceMinR17Init {
  double Distance = ZorMathInfinite;
  ZorFace* Faces[2] = {nullptr, nullptr};
};

// The nearest few of many inits, one for each two faces.
class ZorDistanceMinR17InitList {
 public:
  // Meshes lie off their faces: an init that is farther than the nearest one by more than the margin can't lead to the nearest
  // points.
  ZorDistanceMinR17InitList(int iCapacity, double iMargin);
  double GetReach() const { return _Reach; }  // an init as far as this is refused
  void AddInitOncePerCellPair(const ZorDistanceMinR17Init& iInit);
  void Sort();  // nearest first; equally near ones stay in the order they came
  const std::vector<ZorDistanceMinR17Init>& GetInits() const { return _Inits; }

 private:
  std::vector<ZorDistanceMinR17Init> _Inits;
  const std::size_t _Capacity;
  const double _Margin;
  double _Reach;
};
