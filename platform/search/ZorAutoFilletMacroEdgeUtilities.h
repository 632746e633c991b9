#pragma once

#include "topology/ZorBody.h"

class ZorSoftwareConfiguration;

// Surfaces of several faces that go on smoothly, and the sharp edges between two of them, divided at other places than the faces.
class ZorPlatformAPI ZorAutoFilletMacroEdgeUtilities {
 public:
  ZorAutoFilletMacroEdgeUtilities(ZorSoftwareConfiguration* iConfiguration, ZorGeoFactory* iFactory, ZorBody* iBody)
      : _Configuration(iConfiguration), _Factory(iFactory), _Body(iBody) {}

  // The edge nearest to both places, one on each face, of those between their surfaces that are convex, 1, or concave, -1, with
  // its face on the first surface. Null when there is none.
  ZorEdge* GetMatchingEdge(const ZorSurParam (&iPlaces)[2], ZorFace* const (&iFaces)[2], int iConvexity, ZorFace*& oFace) const;

 private:
  ZorSoftwareConfiguration* _Configuration;
  ZorGeoFactory* _Factory;
  ZorBody* _Body;
};
