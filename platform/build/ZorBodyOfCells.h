#pragma once

#include "topology/ZorBody.h"

class ZorPlane;

// New bodies of one domain on cells that are there already. Null when a cell is missing.
ZorPlatformAPI ZorBody* CreateBodyMonoVertex(ZorVertex* iVertex, ZorGeoFactory* iFactory, ZorBody* = nullptr, int = 0);
ZorPlatformAPI ZorBody* CreateBodyMonoWireMonoEdge(ZorEdge* iEdge, ZorGeoFactory* iFactory, ZorBody* = nullptr, int = 0);
ZorPlatformAPI ZorBody* CreateBodyMonoShellMonoFace(ZorFace* iFace, ZorGeoFactory* iFactory, ZorBody* = nullptr, int = 0);
// One shell, connected or not. Orientations that are missing or 0 count as 1.
ZorPlatformAPI ZorBody* CreateBodyMonoShellMultiFace(const ZorListPtr<ZorFace>& iFaces, const ZorRawCollint& iOrientations,
                                                     ZorGeoFactory* iFactory);
// Connected edges make one wire.
ZorPlatformAPI ZorBody* CreateBodyFromEdges(const ZorListPtr<ZorEdge>& iEdges, ZorGeoFactory* iFactory);

class ZorPlatformAPI ZorTopBodyTools {
 public:
  // Connected faces make one shell, connected edges one wire. The caller removes the body.
  static ZorBody* BuildBody(const ZorListPtr<ZorCell>& iCells, int iFreezeMode = 1, int = 1);
};

// A disk on the plane, which is its only face's surface.
ZorPlatformAPI ZorBody* ZorCreateCircularBody(ZorGeoFactory* iFactory, const ZorMathPoint& iCentre, ZorPlane* iPlane,
                                              double iRadius, ZorTopData* iTopData = nullptr);
