/*
 * Keeps triangles as nodes numbered from 1, node n being entry n - 1, with a link for each split
 * edge.
 */
#include "AutoBase/ZorAutoBaseGraph.h"

#include <algorithm>

int ZorAutoBaseGraph::AddNode(int iTriangle) {
  _Nodes.push_back({iTriangle, {}});
  return GetNumberOfNodes();
}

void ZorAutoBaseGraph::AddEdge(int iNode, int iNeighbour, const Split& iSplit) {
  _Nodes[static_cast<std::size_t>(iNode) - 1].Links.push_back({iNeighbour, iSplit});
}

void ZorAutoBaseGraph::Join(int iNode, int iOther, const Split& iSplit) {
  AddEdge(iNode, iOther, iSplit);
  // The other triangle runs the shared edge the opposite way, so Start and End change places.
  AddEdge(iOther, iNode, {iSplit.End, iSplit.Start, iSplit.Middle});
}

bool ZorAutoBaseGraph::AreJoined(int iNode, int iOther) const {
  return std::ranges::find(GetLinks(iNode), iOther, &Link::Neighbour) != GetLinks(iNode).end();
}
