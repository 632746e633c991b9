#pragma once

#include "topology/ZorBody.h"
#include "topology/ZorTopData.h"

// Questions about edges, the faces beside them and the vertices at their ends.

// The angle between the two faces at a parameter of the edge curve, in radians; 0 where they go on smoothly. 0 also when one has
// no normal there.
ZorPlatformAPI double EvalLocalAngle(const ZorEdge* iEdge, const ZorFace* iFirst, const ZorFace* iSecond,
                                     const ZorCrvParam& iParam, double = 0);
// Every edge that two of the faces have in common; true without any.
ZorPlatformAPI bool CommonEdgesBetweenFacesAreSmooth(ZorTopData* iTopData, const ZorListPtr<ZorCell>& iFaces,
                                                     const ZorBody* iBody);

struct ZorSharpnessContext {
  ZorEdge* Edge = nullptr;
  ZorFace *First = nullptr, *Second = nullptr;  // null where the edge is free
};
ZorPlatformAPI std::vector<ZorSharpnessContext> ZorTopGetSharpnessContextsForEdgesInList(const ZorBody* iBody,
                                                                                         const ZorListPtr<ZorEdge>& iEdges);

ZorPlatformAPI ZorVertex* GetOtherVertex(const ZorEdge* iEdge, const ZorVertex* iVertex);
// Those with one face alone.
ZorPlatformAPI ZorListPtr<ZorEdge> GetBorderEdgesOnVertex(const ZorVertex* iVertex, const ZorBody* iBody,
                                                          ZorSoftwareConfiguration* = nullptr, int = 0);
// The largest distance between two ends of edges that meet at the vertex.
ZorPlatformAPI void ComputeGapOnVertex(ZorSoftwareConfiguration* iConfiguration, const ZorVertex* iVertex, const ZorBody* iBody,
                                       double& oGap, const ZorShell* = nullptr);
