#pragma once

#include <vector>

#include "Registration/ZorBrindleTested.h"

// The triangles that one pass subdivides, or walks through, joined where they share a split edge. Nodes have numbers from 1.
class ZorBrindleTested ZorAutoBaseGraph {
 public:
  struct Split {
    int Start, End;  // the edge as the node's triangle runs it
    int Middle;      // the vertex put on it
  };
  // Where a neighbour would stand.
  static constexpr int NoNode = 0, MeshBorder = -1;
  struct Link {
    int Neighbour;
    Split Edge;
  };

  int AddNode(int iTriangle);  // answers its number
  void AddEdge(int iNode, int iNeighbour, const Split& iSplit);
  void Join(int iNode, int iOther, const Split& iSplit);  // the other one runs the edge the other way

  int GetNumberOfNodes() const { return static_cast<int>(_Nodes.size()); }
  int GetTriangle(int iNode) const { return NodeAt(iNode).Triangle; }
  const std::vector<Link>& GetLinks(int iNode) const { return NodeAt(iNode).Links; }
  bool AreJoined(int iNode, int iOther) const;

 private:
  struct Node {
    int Triangle;
    std::vector<Link> Links;
  };
  const Node& NodeAt(int iNode) const { return _Nodes[static_cast<std::size_t>(iNode) - 1]; }
  std::vector<Node> _Nodes;
};
