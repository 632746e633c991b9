#pragma once

#include "AutoBase/ZorAutoBaseHardZoneConstructor.h"

class ZorAutoFilletMultiConvexityCornerZone;

// Rounds the edge between the odd fillet, which runs on past the corner, and the support opposite to it.
class ZorBrindleTested ZorAutoFilletMultiConvexityCornerZoneConstructor : public ZorAutoBaseHardZoneConstructor {
 public:
  using ZorAutoBaseHardZoneConstructor::ZorAutoBaseHardZoneConstructor;
  const char* GetClassNameW() const override;
  void Build(ZorAutoBaseConstructionContext* iContext, ZorPersistentCellsJournal* ioCellsJournal) override;
  void SetExpectations() override;
  // A fill; the odd fillet then ends as it would without the corner.
  ZorAutoBaseConstructor* CreateUnleashedConstructor(ZorListPtrZorAutoBaseConstructor& oForOthers) override;
  bool IsGeneratingAnExpectingCycle(const ZorListPtrZorAutoBaseBuildableObject& iExpected,
                                    ZorListPtrZorAutoBaseBuildableObject& oToDrop) override;
  const char* GetClassDesc() override;

  void SetBuildableObject(ZorAutoFilletMultiConvexityCornerZone* iZone);

 private:
  struct Fillet;
  bool AreNeighboursReady() const;
  bool Round(ZorAutoBaseThreadContext* iContext, Fillet& oFillet) const;
  ZorBody* KeepShellAtSupportEnds(ZorAutoBaseThreadContext* iContext, ZorBody* iBody) const;
  bool BindTracks(ZorAutoBaseThreadContext* iContext, const Fillet& iFillet) const;
  bool SetNeighbourTrackEndVertices(ZorAutoBaseThreadContext* iContext, ZorPersistentBody* ioBody) const;

  ZorAutoFilletMultiConvexityCornerZone* _Zone = nullptr;
};
