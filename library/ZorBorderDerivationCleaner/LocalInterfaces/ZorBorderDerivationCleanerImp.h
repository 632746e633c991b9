#pragma once

#include "geometry/ZorRemovable.h"
#include "system/ZorQelVirtual.h"
#include "topology/ZorBody.h"

class ZorQelJournalList;
class ZorTopOperator;
class ZorTopData;
struct ZorBorderCorner;
class ZorCornerTreatment;

// The work of the border cleaner. A corner's face grows; where that fails, and between two corners of one edge, a patch is added.
class ZorBorderDerivationCleanerImp : public ZorQelVirtual {
 public:
  ZorBorderDerivationCleanerImp(ZorTopOperator* iOperator, ZorBody* iBaseSkin, ZorBody* iOffsetSkin,
                                const ZorListPtrZorEdge& iHookingEdges);
  void Run();
  ZorHandle<ZorQelJournalList> CollectOrigins() const;  // of the offset skin's cells, by the operator's journal

  ZorHandle<ZorBody> BaseSkin, OffsetSkin;
  ZorListPtrZorEdge HookingEdges;
  ZorRemovable<ZorBody> Result;  // the caller's

 private:
  void Warn(const std::vector<ZorEdge*>& iLeftEdges) const;
  ZorTopOperator* _Operator;
};
