#pragma once

#include "AutoBase/ZorAutoBaseHardZoneConstructor.h"

class ZorAutoFilletTurningBackZone;
class ZorTopPropagationEdge;

// Fills the zone up to the borders of a fillet that narrows to the vertex where both chains of edges end. Where that fails, the
// plain fill takes its place.
class ZorBrindleTested ZorAutoFilletTurningBackZoneConstructor : public ZorAutoBaseFillZoneConstructor {
 public:
  using ZorAutoBaseFillZoneConstructor::ZorAutoBaseFillZoneConstructor;
  const char* GetClassNameW() const override;
  void Build(ZorAutoBaseConstructionContext* iContext, ZorPersistentCellsJournal* ioCellsJournal) override;
  void SetExpectations() override;
  ZorAutoBaseConstructor* CreateUnleashedConstructor(ZorListPtrZorAutoBaseConstructor& oForOthers) override;

  void SetBuildableObject(ZorAutoFilletTurningBackZone* iZone);

 private:
  using Chains = ZorListPtr<ZorTopPropagationEdge>;
  ZorPersistentBody* FindCommonInputBody(ZorAutoBaseThreadContext* iContext) const;  // that holds the edges of both fillets
  ZorVertex* FindCommonVertex(ZorAutoBaseThreadContext* iContext, const ZorPersistentBody* iBody, Chains& oChains) const;
  ZorBody* CreatePointEndedFillet(ZorAutoBaseThreadContext* iContext, const ZorPersistentBody* iBody, ZorVertex* iVertex,
                                  const Chains& iChains) const;
  bool RebuildTrack(ZorAutoBaseThreadContext* iContext, const ZorBody* iFillet, const ZorVertex* iVertex) const;

  ZorAutoFilletTurningBackZone* _Zone = nullptr;
};
