/*
 * Thins out the nodes of a frontier so that the points of a poly-line don't crowd. For a draft
 * frontier the constructor first selects key nodes; Judge keeps these and drops others that are
 * close to them or to the first or last point. Judge remembers the key node it passed last, so
 * nodes must be asked in the order of the frontier.
 */
#include "PolyLineNodes.h"

#include <algorithm>

#include "system/ZorError.h"

PolyLineNodes::PolyLineNodes(const ZorAutoBaseFrontier& iFrontier, double iResolution)
    : _SquareDistance(100 * iResolution * iResolution) {
  if (!iFrontier.Nodes.empty() && iFrontier.Nodes[0]->AsDraftFrontierNode()) SelectKeyNodes(iFrontier);
}

void PolyLineNodes::SelectKeyNodes(const ZorAutoBaseFrontier& iFrontier) {
  const auto& nodes = iFrontier.Nodes;
  std::size_t count = nodes.size();
  const auto vertexOf = [&](std::size_t node) {
    const ZorAutoBaseUVWContextSet* const contexts = nodes[node]->GetUVWContexts();
    return contexts ? contexts->GetVertex() : nullptr;
  };
  const auto edgesOf = [&](std::size_t node) {
    const ZorAutoBaseUVWContextSet* const contexts = nodes[node]->GetUVWContexts();
    return contexts ? contexts->GetWContexts().size() : 0;
  };
  const auto isAway = [&](const ZorAutoBaseFrontierNode& node, const ZorAutoBaseFrontierNode& from) {
    return !IsClose(node.GetPosition(), from.GetPosition());
  };
  for (std::size_t i = 0; i < count; i++) {
    const ZorAutoBaseFrontierNode& node = *nodes[i];
    if (!node.GetUVWContexts()) {
      ZorQelnull();
      return;
    }
    if (const ZorVertex* const vertex = vertexOf(i)) {
      // Several nodes in a row on one vertex give one key node, the first of them.
      const bool isNew = _KeyNodes.empty() || _KeyNodes.back()->GetUVWContexts()->GetVertex() != vertex;
      if (isNew) _KeyNodes.push_back(&node);
      // A run of nodes on one vertex may go on over the ends of a closed frontier.
      while (i == 0 && iFrontier.IsClosed && count > 1 && vertexOf(count - 1) == vertex) count--;
    } else if (const std::size_t edges = edgesOf(i)) {
      const std::size_t before = i > 0 ? edgesOf(i - 1) : iFrontier.IsClosed ? edgesOf(count - 1) : 0;
      const std::size_t after = i + 1 < count ? edgesOf(i + 1) : iFrontier.IsClosed ? edgesOf(0) : 0;
      // Goes on only where the node has more edges than a neighbour: counts of 0, 1, 1, 1, 0 leave
      // the second and the fourth node.
      if (edges <= before && edges <= after) continue;
      // Unlike a node on a vertex, this one gives way to a close key node. The first is checked
      // too, because a closed frontier comes back to it.
      if (_KeyNodes.empty() || (isAway(node, *_KeyNodes.back()) && isAway(node, *_KeyNodes.front()))) _KeyNodes.push_back(&node);
    }
  }
}

PolyLineNodes::Answer PolyLineNodes::Judge(const ZorAutoBaseFrontierNode& iNode, const ZorMathPoint* iFirst,
                                           const ZorMathPoint* iLast) {
  const ZorMathPoint& position = iNode.GetPosition();
  // Twice the close distance: with resolution 0.01, nodes within 0.1 are close and a gap starts
  // beyond 0.2, so a point halfway is close to neither end.
  const bool isAfterGap = iLast && (position - *iLast).SquareNorm() > 4 * _SquareDistance;
  const Answer kept = isAfterGap ? Answer::KeptAfterGap : Answer::Kept;
  if (const auto found = std::ranges::find(_KeyNodes, &iNode); found != _KeyNodes.end()) {
    _Current = static_cast<std::size_t>(found - _KeyNodes.begin());
    return kept;
  }
  // Looks at the key node passed last and the one after it, which is the first again at the end of
  // the list.
  if (!_KeyNodes.empty() && (IsClose(position, _KeyNodes[_Current]->GetPosition()) ||
                             IsClose(position, _KeyNodes[(_Current + 1) % _KeyNodes.size()]->GetPosition())))
    return Answer::Dropped;
  return (iLast && IsClose(position, *iLast)) || (iFirst && IsClose(position, *iFirst)) ? Answer::Dropped : kept;
}
