#pragma once

#include "AutoBase/ZorAutoBaseHardZoneConstructor.h"
#include "AutoFillet/ZorAutoFilletHardZone.h"

// Takes corners of three fillets or more that all narrow to nothing there.
class ZorBrindleTested ZorAutoFilletPointedHardZoneCreator : public ZorAutoFilletHardZoneCreator {
 public:
  using ZorAutoFilletHardZoneCreator::ZorAutoFilletHardZoneCreator;
  const char* GetClassNameW() const override;
  bool IsConcerned(ZorAutoBaseSkeletonElement* iElement) override;
  ZorAutoFilletHardZone* CreateHardZone() override;
};

// Such a corner consists of the tips that the fillets have left behind their ends.
class ZorBrindleTested ZorAutoFilletPointedHardZoneConstructor : public ZorAutoBaseHardZoneConstructor {
 public:
  using ZorAutoBaseHardZoneConstructor::ZorAutoBaseHardZoneConstructor;
  const char* GetClassNameW() const override;
  void Build(ZorAutoBaseConstructionContext* iContext, ZorPersistentCellsJournal* ioCellsJournal) override;
  void SetExpectations() override;
  ZorAutoBaseConstructor* CreateUnleashedConstructor(ZorListPtrZorAutoBaseConstructor& oForOthers) override;  // a fill
  const char* GetClassDesc() override;

 private:
  struct Tip;
  struct Corner;
  bool CollectTips(ZorAutoBaseThreadContext* iContext, std::vector<Tip>& oTips) const;
  bool JoinTips(ZorAutoBaseThreadContext* iContext, const std::vector<Tip>& iTips, Corner& oCorner) const;
  bool MoveLinkTracks(ZorAutoBaseThreadContext* iContext, const std::vector<Tip>& iTips, const Corner& iCorner) const;
  void BindLaidDownTracks(ZorAutoBaseThreadContext* iContext, const Corner& iCorner) const;
};
