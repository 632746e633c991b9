#pragma once

#include "judge/ZorSkinJudge.h"
#include "offset/MovedFaces.h"
#include "topology/ZorBody.h"

// Whether a moved skin or solid can be right. The shape must be valid and, if it was so, closed; the volume of a solid must
// change by what its faces sweep; and no point may be nearer to the original than the faces there have moved. Valid results
// without these properties do occur, the engine's among them. One that has a fault loses its shape and names the faces to blame.
// The slack of the volume is a part of what all faces sweep; from 1 on any volume will do.
ZorPlatformAPI void JudgeOffset(const ZorBody* iBody, const FaceMoves& iMoves, MovedFacesResult& ioResult,
                                double iVolumeSlack = 0.01);

// The reason of a refusal where the new skin isn't the one that geometry gives.
constexpr const char* SkinAtFault = "skin";

// The last of these questions alone: whether the new skin of a solid is the one that geometry gives. For moves with a judge.
ZorPlatformAPI ZorSkinFindings JudgeSkin(const ZorBody* iBody, const FaceMoves& iMoves, MovedFacesResult& ioResult);

// The engine's own way, not judged yet.
ZorPlatformAPI MovedFacesResult OffsetByEngine(const TopoDS_Shape& iShape, const FaceMoves& iMoves);

// By solving every corner and edge anew; where that fails, by the engine. Only what stands the test is answered.
ZorPlatformAPI MovedFacesResult OffsetBody(const ZorBody* iBody, const FaceMoves& iMoves);

// The same for a skin with grown borders: the faces that changed must be valid, and larger together.
ZorPlatformAPI void JudgeGrowth(const TopoDS_Shape& iSkin, MovedFacesResult& ioResult);
