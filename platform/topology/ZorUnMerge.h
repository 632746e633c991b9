#pragma once

#include "stream/ZorSoftwareConfiguration.h"
#include "topology/ZorBody.h"

// Tears bodies open, in place. Faces keep their identity.

// Each face around the edge gets an edge of its own; the first one keeps the old one. The outputs go together: the face and the
// edge that it has now. Domains are those whose shape has changed; complete them when all is torn. 0, or 1 when no two faces of
// the body meet there.
ZorPlatformAPI int UnMergeEdge(ZorSoftwareConfiguration* iConfiguration, ZorBody* ioBody, ZorEdge* iEdge,
                               ZorListPtr<ZorDomain>& ioDomains, ZorListPtr<ZorCell>* oFaces = nullptr,
                               ZorListPtr<ZorCell>* oEdges = nullptr);
// Each fan of faces that still hangs together around the vertex gets a vertex of its own; the first one keeps the old one. 0, or
// 1 when there is one fan alone.
ZorPlatformAPI int UnMergeVertex2(ZorSoftwareConfiguration* iConfiguration, ZorBody* ioBody, ZorVertex* iVertex,
                                  ZorListPtr<ZorCell>* oVertices = nullptr);
