#pragma once

#include "topology/ZorBody.h"

// Bodies made from cells of others, and chains of edges. Nothing is changed in place.
class ZorPlatformAPI ZorPersistentUtilities {
 public:
  // On these very cells: connected faces make one shell, connected edges one wire. No orientations mean +1. Null without cells.
  static ZorBody* CreateBodyFromCellPack(const ZorListPtr<ZorCell>& iCells, const ZorRawCollint* iOrientations = nullptr);
  // The rest of the faces, as they stand in their shells; a shell that falls apart makes several. Null when nothing is left.
  static ZorBody* RemoveFaces(const ZorBody* iBody, const ZorListPtr<ZorFace>& iFaces, int = 0);

  // Puts the edges in travel order, the first one in its own sense. 1 when they are one chain; a closed one has no end vertices.
  // 0 when they aren't: then the chain is as long as it could be made, and the vertices tell where it ends.
  static int OrientListOfEdges(const ZorListPtr<ZorEdge>& iEdges, ZorListPtr<ZorEdge>& oEdges, ZorRawCollint& oOrientations,
                               ZorVertex*& oStart, ZorVertex*& oEnd);
  // Where a chain of oriented edges in any order begins and ends, and the edges there. False when it has no two such ends.
  static bool FindPseudoWireExtremities(const ZorListPtr<ZorEdge>& iEdges, const ZorRawCollint& iOrientations, ZorVertex*& oStart,
                                        ZorVertex*& oEnd, ZorEdge** oStartEdge = nullptr, ZorEdge** oEndEdge = nullptr);
};
