#pragma once

#include "system/ZorQelVirtual.h"
#include "topology/ZorBody.h"

// The edges and faces round a vertex of a body in turn: edge, face, edge, face ... Where the faces round it don't close, two
// edges follow each other: the last one of a fan and the first one of the next.
class ZorPlatformAPI ZorRadialIterator : public ZorQelVirtual {
 public:
  // Begins with the edge and goes on over the face. Without them with the vertex's first edge.
  ZorRadialIterator(const ZorBody* iBody, const ZorVertex* iVertex, const ZorEdge* iEdge = nullptr,
                    const ZorFace* iFace = nullptr);
  // Null at the end. Orientation of an edge: 1 when it leaves the vertex, -1 when it arrives; of a face: its own in the shell.
  ZorCell* Next(ZorShell** oShell = nullptr, short* oOrientation = nullptr);

 private:
  struct Step {
    ZorCell* Cell;
    ZorShell* Shell;
    short Orientation;
  };
  std::vector<Step> _Steps;
  std::size_t _Position = 0;
};
// Null without body or vertex.
ZorPlatformAPI ZorRadialIterator* CreateRadialIterator(const ZorBody* iBody, const ZorVertex* iVertex,
                                                       const ZorEdge* iEdge = nullptr, const ZorFace* iFace = nullptr);
