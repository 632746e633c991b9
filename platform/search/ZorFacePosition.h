#pragma once

#include "topology/ZorBody.h"
#include "topology/ZorCellPlace.h"
#include "topology/ZorTopData.h"

// Where a surface parameter lies in a face; on the border with the place on the edge there. The tolerance is a length; null: the
// resolution.
struct ZorFacePosition : ZorPlaceOnEdge {
  short Side = 1;  // -1 inside, 0 on the border, 1 outside
};
ZorPlatformAPI ZorFacePosition ZorFindPosition(const ZorFace* iFace, const ZorSurParam& iParam,
                                               const double* iTolerance = nullptr);
// On a round surface the same place has a parameter for every turn: the one that lies in the face, or next to it.
ZorPlatformAPI ZorSurParam ZorTurnIntoFace(const ZorFace* iFace, const ZorSurParam& iParam);
// Which part of the straight way between two surface parameters runs inside the face before it leaves it first; 1 when it never
// does. The way begins in the face.
ZorPlatformAPI double ZorFindExit(const ZorFace* iFace, const ZorSurParam& iFrom, const ZorSurParam& iTo);

// The first face of the list that carries the vertex, border included: links first, then geometry. Answers its position from 1,
// else 0.
ZorPlatformAPI int ZorFindFaceOfPoint(const ZorListPtr<ZorFace>& iFaces, const ZorVertex* iVertex, ZorSurParam& oParam,
                                      ZorEdge*& oBorder, ZorCrvParam& oBorderParam, const double* iTolerance = nullptr);
ZorPlatformAPI void ZorSearchPointOnFaces(ZorGeoFactory* iFactory, ZorTopData* iTopData, const ZorListPtr<ZorFace>& iFaces,
                                          const ZorVertex* iVertex, ZorSurParam& oParam, int& oRank, ZorCrvParam& oBorderParam,
                                          ZorEdge*& oBorder, const double* iTolerance = nullptr);
