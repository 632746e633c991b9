#pragma once

#include <vector>

#include "AutoBase/ZorAutoBaseFrontier.h"

// Which nodes of a frontier become points of a poly-line: not two within ten times the resolution. Of a draft frontier, those
// that lie on vertices, and where it comes to an edge or leaves it, always stay, and others give way to them.
class PolyLineNodes {
 public:
  PolyLineNodes(const ZorAutoBaseFrontier& iFrontier, double iResolution);

  enum class Answer { Dropped, Kept, KeptAfterGap };  // a gap is wide enough for a point between
  // Asked node by node. The points are the first and the last one of the poly-line so far, or null.
  Answer Judge(const ZorAutoBaseFrontierNode& iNode, const ZorMathPoint* iFirst, const ZorMathPoint* iLast);

 private:
  void SelectKeyNodes(const ZorAutoBaseFrontier& iFrontier);
  bool IsClose(const ZorMathPoint& iFirst, const ZorMathPoint& iSecond) const {
    return (iFirst - iSecond).SquareNorm() <= _SquareDistance;
  }

  double _SquareDistance;
  std::vector<const ZorAutoBaseFrontierNode*> _KeyNodes;
  std::size_t _Current = 0;  // the key node that was passed last
};
