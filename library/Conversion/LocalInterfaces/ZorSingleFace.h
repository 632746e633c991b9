#pragma once

#include "topology/ZorBody.h"

// The face when the body consists of it alone, else null.
inline ZorFace* ZorGetSingleFace(const ZorBody* iBody, ZorCell* iFace) {
  const bool isAlone = iBody && iFace && iFace->GetDimension() == 2 && iBody->GetNumberOfDomains() == 1 &&
                       iBody->GetDomain(1)->GetNumberOfCells() == 1 && iBody->GetDomain(1)->GetCell(1) == iFace;
  return isAlone ? static_cast<ZorFace*>(iFace) : nullptr;
}

// Null for any surface that is no spline without weights.
inline ZorNurbsSurface* ZorGetPlainSpline(const ZorFace* iFace) {
  auto* const spline = dynamic_cast<ZorNurbsSurface*>(iFace->GetSurface());
  return spline && !spline->IsRational() ? spline : nullptr;
}
