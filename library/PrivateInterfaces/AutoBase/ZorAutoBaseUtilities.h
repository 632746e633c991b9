#pragma once

#include "Registration/ZorBrindleTested.h"
#include "persistent/ZorTopOracle.h"

// Small services of long runs, made on the stack for one use.
class ZorBrindleTested ZorAutoBaseUtilities : public ZorOracleObject {
 public:
  ZorAutoBaseUtilities(ZorTopOracle* iOracle, ZorAutoBaseThreadContext* iContext)
      : ZorOracleObject(iOracle), _Context(iContext) {}
  const char* GetClassNameW() const override { return "ZorAutoBaseUtilities"; }

  // A new body on these very cells, in the context's factory; the caller's. Null when it can't be made.
  ZorBody* CreateBodyFromCellPack(const ZorListPtrZorCell& iCells, const ZorRawCollint* iOrientations = nullptr,
                                  ZorListPtr<ZorDomain>* oDomains = nullptr) const;
  // Takes the attribute off each cell that has it, with the reference to the cell that was taken when it was put there.
  void ReleaseAttribute(const ZorListPtrZorCell& iCells, const ZorQelAttrId& iId) const;

 private:
  ZorAutoBaseThreadContext* _Context;
};

// Whether sharp edges inside of smooth skins are treated.
ZorBrindleTested bool ZorAutoBaseIsSharpEdgeInSmoothSkinActive(const ZorTopOracle* iOracle);
