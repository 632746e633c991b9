#pragma once

#include "system/ZorQelVirtual.h"
#include "topology/ZorBody.h"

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

  ZorHandle<ZorBody> BaseSkin, OffsetSkin;
  ZorListPtrZorEdge HookingEdges;
  ZorBody* Result = nullptr;

 private:
  void Warn(const std::vector<ZorEdge*>& iLeftEdges) const;
  ZorTopOperator* _Operator;
};
