#pragma once

#include "ZorBrindleExport.h"
#include "topology/ZorCell.h"
#include "topology/ZorTopOperator.h"

class ZorTopGapFillImp;

// Closes the gap that a draft leaves between two faces of a solid, its caps: two faces run from one cap to the other, with an
// edge between them on the parting body, and take the place of what lies below. `Run` answers 0 when that is done, or when no
// parting body was set; 1 when it can't be done. Errors of single steps pass on.
class ZorBrindleAPI ZorTopGapFill : public ZorTopOperator {
 public:
  ZorTopGapFill(ZorGeoFactory* iFactory, ZorTopData* iTopData, ZorExtTopOperator* iImpl);
  ~ZorTopGapFill() override;
  int RunOperator() override;
  void SetPartingElement(ZorBody* iParting);
  ZorBody* GetResultBody();  // of the last run that was good; null before

 private:
  ZorTopGapFillImp* GetImpl();
};

ZorBrindleAPI ZorTopGapFill* ZorCreateTopGapFill(ZorGeoFactory* iFactory, ZorTopData* iTopData, ZorBody* iBody,
                                                 ZorFace* iFirstCap, ZorFace* iSecondCap);
// The same in one call, as drafts want it. Null when it fails.
extern "C" ZorBrindleAPI ZorBody* ZorTopGapFillFunctionTqv(ZorGeoFactory* iFactory, ZorTopData* iTopData, ZorBody* iBody,
                                                           ZorBody* iParting, ZorFace* iFirstCap, ZorFace* iSecondCap);
