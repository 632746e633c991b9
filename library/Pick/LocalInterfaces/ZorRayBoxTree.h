#pragma once

#include "math/ZorBoxTree.h"

// Boxes sorted for rays.
class ZorRayBoxTree : public ZorBoxTree {
 public:
  struct Hit {
    double Entry;  // parameter where the ray enters the box
    int Box;       // its place in the list given
  };
  using ZorBoxTree::ZorBoxTree;

  // Appends the boxes that the ray meets from iFrom on, each first widened by iMargin.
  void FindHits(const ZorMathPoint& iOrigin, const ZorMathVector& iDirection, double iFrom, double iMargin,
                std::vector<Hit>& ioHits) const;
};
