#pragma once

#include <optional>

#include "AutoBase/ZorAutoBaseUVWContextSet.h"
#include "persistent/ZorTopOracle.h"

// Of an edge between its two faces of the shell, all along or at a parameter; none when it has another number of them.
struct DraftEdgeSharpness {
  ZorFace *First, *Second;
  bool IsSharp;
  int Convexity;  // 1 convex, -1 concave
};
std::optional<DraftEdgeSharpness> FindEdgeSharpness(const ZorTopOracle* iOracle, const ZorEdge* iEdge, const ZorShell* iShell,
                                                    const ZorBody* iBody, const ZorCrvParam* iParam = nullptr);

// A place on an edge, seen from a face that the edge bounds. None without a curve there.
std::optional<ZorAutoBaseUVContext> FindPlaceOnFace(const ZorAutoBaseWContext& iPlace, ZorFace* iFace, int iOrientation);
