#pragma once

#include <span>
#include <vector>

#include "math/ZorMathBox.h"

// Boxes sorted for rays.
class ZorRayBoxTree {
 public:
  struct Hit {
    double Entry;  // parameter where the ray enters the box
    int Box;       // its place in the list given
  };
  ZorRayBoxTree() = default;
  explicit ZorRayBoxTree(std::span<const ZorMathBox> iBoxes);

  // Appends the boxes that the ray meets from iFrom on, each first widened by iMargin.
  void FindHits(const ZorMathPoint& iOrigin, const ZorMathVector& iDirection, double iFrom, double iMargin,
                std::vector<Hit>& ioHits) const;

 private:
  struct Node {
    ZorMathBox Box;
    int Skip;  // the next node when this box is missed
    int Leaf;  // place of the box, -1 inside the tree
  };
  void Build(std::span<const ZorMathBox> iBoxes, std::span<int> ioOrder);
  std::vector<Node> _Nodes;  // a node, its first half, its second half
};
