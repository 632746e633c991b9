/*
 * Looks for the sharp edge between two smooth surfaces that lies nearest to a place on each. A
 * propagation from either face gathers its surface; then the edges of the first surface with a
 * face of the second beyond them are compared by distance, and their convexity is asked only where
 * they come nearer than the best so far.
 */
#include "search/ZorAutoFilletMacroEdgeUtilities.h"

#include <algorithm>

#include "search/ZorBodySearch.h"
#include "search/ZorTopPropagationFace.h"
#include "topology/ZorTopTools.h"

ZorEdge* ZorAutoFilletMacroEdgeUtilities::GetMatchingEdge(const ZorSurParam (&iPlaces)[2], ZorFace* const (&iFaces)[2],
                                                          int iConvexity, ZorFace*& oFace) const {
  oFace = nullptr;
  ZorTopData topData(_Configuration);
  ZorMathPoint places[2];
  ZorListPtrZorFace surfaces[2];
  for (const int i : {0, 1}) {
    const std::unique_ptr<ZorTopPropagationFace> propagation(ZorCreatePropagationFace(_Factory, &topData, _Body, iFaces[i]));
    if (!propagation) return nullptr;
    propagation->Run();
    surfaces[i] = propagation->GetFaces();
    places[i] = iFaces[i]->GetSurface()->EvalPoint(iPlaces[i]);
  }
  ZorEdge* nearest = nullptr;
  double smallest = ZorMathInfinite;
  for (ZorFace* const face : surfaces[0])
    for (ZorEdge* const edge : ZorTopTools::GetAllEdges(face))
      for (const ZorFace* const beyond : ZorTopTools::GetBorderedFaces(edge, _Body)) {
        if (beyond == face || !surfaces[1].Locate(const_cast<ZorFace*>(beyond))) continue;
        double distance = 0;
        // The farther place counts: distances 2 and 5 make 5. What lies beyond the smallest so far
        // comes back as infinite and drops out below.
        for (const ZorMathPoint& place : places)
          distance = std::max(distance, ZorFindNearestOnCell(edge, place, smallest).Distance);
        if (distance >= smallest) continue;
        ZorTopSharpness sharpness;
        TopologicalBasic::GetGlobalSharpness(_Configuration, edge, face, beyond, sharpness, nullptr, nullptr);
        if (sharpness.Kind != 1 || sharpness.Convexity != iConvexity) continue;
        smallest = distance;
        nearest = edge;
        oFace = face;
      }
  return nearest;
}
