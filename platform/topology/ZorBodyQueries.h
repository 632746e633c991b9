#pragma once

#include "system/ZorError.h"
#include "topology/ZorBody.h"
#include "topology/ZorTopData.h"

// One shell, in which edges lead from every face to every other one.
ZorPlatformAPI bool CheckBodyShellConnexity(ZorSoftwareConfiguration* iConfiguration, ZorGeoFactory* iFactory,
                                            const ZorBody* iBody);

class ZorPlatformAPI ZorCXTools {
 public:
  // What journals must tell of: faces, and the edges that lie between no two of them.
  static void GetExpectedCellsForReporting(const ZorBody* iBody, int iMode, ZorListPtr<ZorCell>& oCells);
};

// An input error whose diagnosis holds a body of these cells; null without cells. The caller raises it.
ZorPlatformAPI ZorTopOpInError* MakeDiagError(const char* iKey, ZorGeoFactory* iFactory, const ZorListPtr<ZorCell>& iCells);
// Who ends an error instead of passing it on removes the bodies that it shows: they are for the caller.
ZorPlatformAPI void ZorRemoveShownBodies(const ZorError& iError);
