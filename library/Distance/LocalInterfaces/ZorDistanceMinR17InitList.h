#pragma once

#include <optional>
#include <vector>

#include "topology/ZorCell.h"

// Near points on the meshes of two bodies: two faces that may carry the nearest points of all.
struct ZorDistanceMinR17Init {
  struct Place {
    ZorFace* Face = nullptr;
    ZorMathPoint Point;
    std::optional<ZorSurParam> Param;  // of a mesh vertex
  };
  double Distance = ZorMathInfinite;
  Place Places[2];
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
