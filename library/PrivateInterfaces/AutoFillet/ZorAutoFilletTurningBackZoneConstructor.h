#pragma once

#include "AutoBase/ZorAutoBaseHardZoneConstructor.h"

class ZorAutoFilletTurningBackZone;
class ZorTopPropagationEdge;

// Closes the zone by a fillet that narrows to the vertex where both chains of edges end, or by a fill up to that fillet's borders
// where the others end elsewhere. Where that fails, the plain fill takes its place.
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

  ZorBody* Fill(ZorGeoFactory* iFactory, ZorQelJournalList* ioJournal, const Boundaries& iBoundaries) const override;

  ZorAutoFilletTurningBackZone* _Zone = nullptr;
  ZorTemporary<ZorBody> _Fillet;  // while the zone is built
};
