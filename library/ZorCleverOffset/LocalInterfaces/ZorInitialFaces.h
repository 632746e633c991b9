#pragma once

#include "topology/ZorBody.h"
#include "topology/ZorTopData.h"

// A volume was made of a skin some faces of which smoother ones had replaced for that. On the side that didn't move, 1 or 2, the
// first faces take the places of those again. Answers the new volume and removes the old one; on an error both are gone.
ZorBody* ZorGiveInitialFacesBack(const ZorTopData& iTopData, ZorBody* iVolume, ZorBody* iSkin, const ZorListPtrZorFace& iFaces,
                                 int iSide, bool iIsTurned);
