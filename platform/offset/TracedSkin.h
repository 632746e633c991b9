#pragma once

#include <vector>

#include "offset/MovedFaces.h"
#include "topology/ZorBody.h"

// Moves all faces of a solid to one side, some of them by 0, whatever vanishes on the way or runs into something else: edges are
// followed from one corner to the next, where other faces come near enough, so that the new skin has no more to do with the cells
// of the old one than geometry gives. Null, with a reason, where they don't close.
ZorPlatformAPI MovedFacesResult TraceMovedFaces(const ZorBody* iSolid, const FaceMoves& iMoves, bool iIsRounded);

// With a ball rolled round those ridges alone where the moves ask for it. What is known of the skin without it is taken over.
MovedFacesResult RollBall(const ZorBody* iSolid, const FaceMoves& iMoves, const MovedFacesResult& iKnown);

// Where two sides of a wall come to lie on each other, or all but touch, a way that is longer by less than the resolution
// decides. Where a bore comes to touch the border of its ground in one point, a shorter one parts them.
FaceMoves MakeLonger(const ZorBody* iSolid, const FaceMoves& iMoves);
FaceMoves MakeShorter(const ZorBody* iSolid, const FaceMoves& iMoves);

enum class MendingWay {
  Usual,
  Fine,  // with more detail, where faces are small beside their way; others that all but touch are told apart less well
  All    // faces are doubtful
};
// The same where all faces were moved as a whole, but some of them wrongly: edges are followed beside these only. The best skin
// first, then one where faces take skin from others, for when that one isn't sound.
ZorPlatformAPI std::vector<MovedFacesResult> MendMovedFaces(const ZorBody* iSolid, const FaceMoves& iMoves,
                                                            const MovedSkin& iKnown, const std::vector<TopoDS_Face>& iDoubtful,
                                                            MendingWay iWay);
