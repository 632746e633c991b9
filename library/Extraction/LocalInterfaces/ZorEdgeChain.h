#pragma once

#include <array>
#include <deque>
#include <vector>

#include "topology/ZorBody.h"
#include "topology/ZorDirectedEdge.h"

// How the edges of a chain must meet, and which ones may belong to it.
struct ZorEdgeChainRules {
  const ZorBody* Body = nullptr;
  const ZorDomain* Domain = nullptr;       // the wire or shell in which the chain stays
  const ZorFace* ReferenceFace = nullptr;  // in a shell
  bool OnlyFreeEdges = false;
  int Continuity = 0;
  double LargestGap = 0, LargestTurn = 0, LeastCurvatureRatio = 0;
  bool ClosesAtOnce = true;        // a chain that has come back ends there, whatever else starts at the vertex
  bool ComparesCurvatures = true;  // instead of second derivatives, which also depend on the parameters
};

struct ZorChainEnd {
  int Code = 0;  // see ZorTopEdgePropagation::Diagnosis
  double Value = 0;
};

// The links in travel order, and why the chain ends at its start and at its end.
struct ZorEdgeChain {
  std::deque<ZorDirectedEdge> Links;
  std::array<ZorChainEnd, 2> Ends;
};
ZorEdgeChain ZorFollowEdges(const ZorDirectedEdge& iFirst, const ZorEdgeChainRules& iRules);
