#pragma once

#include <algorithm>
#include <queue>
#include <span>
#include <vector>

#include "math/ZorMathBox.h"
#include "system/ZorExport.h"

// Boxes sorted by their place, so that a question about one place doesn't go through all of them. Empty ones are left out.
class ZorPlatformAPI ZorBoxTree {
 public:
  ZorBoxTree() = default;
  explicit ZorBoxTree(std::span<const ZorMathBox> iBoxes);

  // Calls `iEnter(box, place)` for the boxes of the list given, and with place -1 for boxes round several of them: these are
  // looked into when it answers true.
  template <class Enter>
  void Visit(const Enter& iEnter) const {
    for (int node = 0; node < static_cast<int>(_Nodes.size());) {
      const Node& here = _Nodes[static_cast<std::size_t>(node)];
      node = iEnter(here.Box, here.Leaf) ? node + 1 : here.Skip;
    }
  }
  // The places of all boxes that are accepted, in the order of the list. Who accepts a box must accept those round it.
  template <class Accept>
  std::vector<int> Find(const Accept& iAccept) const {
    std::vector<int> found;
    Visit([&](const ZorMathBox& iBox, int iPlace) {
      const bool isAccepted = iAccept(iBox);
      if (isAccepted && iPlace >= 0) found.push_back(iPlace);
      return isAccepted;
    });
    std::ranges::sort(found);
    return found;
  }
  std::vector<int> FindMeeting(const ZorMathBox& iOther) const {
    return Find([&](const ZorMathBox& iBox) { return iBox.IsIntersecting(iOther, 0); });
  }
  // Calls `iVisit(place, distance)` for the boxes within the bound, the nearest ones first, of equals the first one. It answers
  // the bound from then on.
  template <class VisitBox>
  void VisitNear(const ZorMathPoint& iPoint, double iBound, const VisitBox& iVisit) const {
    struct Waiting {
      double Distance;
      int Leaf, Node;
      bool operator<(const Waiting& iOther) const {  // the last one comes first
        return Distance != iOther.Distance ? Distance > iOther.Distance : Leaf > iOther.Leaf;
      }
    };
    std::priority_queue<Waiting> waiting;
    const auto add = [&](int iNode) {
      const Node& node = _Nodes[static_cast<std::size_t>(iNode)];
      if (const double distance = node.Box.DistanceTo(iPoint); distance <= iBound) waiting.push({distance, node.Leaf, iNode});
    };
    if (!_Nodes.empty()) add(0);
    while (!waiting.empty() && waiting.top().Distance <= iBound) {
      const Waiting next = waiting.top();
      waiting.pop();
      if (next.Leaf >= 0) {
        iBound = iVisit(next.Leaf, next.Distance);
      } else {
        add(next.Node + 1);
        add(_Nodes[static_cast<std::size_t>(next.Node) + 1].Skip);
      }
    }
  }

 private:
  struct Node {
    ZorMathBox Box;
    int Skip;  // the next node when this box is left out
    int Leaf;  // place of the box, -1 inside the tree
  };
  void Build(std::span<const ZorMathBox> iBoxes, std::span<int> ioOrder);
  std::vector<Node> _Nodes;  // a node, its first half, its second half
};
