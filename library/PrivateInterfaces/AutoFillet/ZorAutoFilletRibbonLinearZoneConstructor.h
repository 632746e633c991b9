#pragma once

#include "AutoBase/ZorAutoBaseLinearZoneConstructor.h"

class ZorAutoBaseGeoTrack;
class ZorAutoFilletBitangentLinearZone;

// Makes the fillet's ribbon, once it is cut, the surface of its zone.
class ZorBrindleTested ZorAutoFilletRibbonLinearZoneConstructor : public ZorAutoBaseLinearZoneConstructor {
 public:
  using ZorAutoBaseLinearZoneConstructor::ZorAutoBaseLinearZoneConstructor;
  const char* GetClassNameW() const override;
  void Build(ZorAutoBaseConstructionContext* iContext, ZorPersistentCellsJournal* ioCellsJournal) override;
  void SetExpectations() override;
  // A blend; none for a zone that ends on a parting, or when a ball rolls along the rest later.
  ZorAutoBaseConstructor* CreateUnleashedConstructor(ZorListPtrZorAutoBaseConstructor& oForOthers) override;
  int GetDisplayGroup() override;
  void GetColor(ZorAutoBaseColor& ioColor) override;

  void SetBuildableObject(ZorAutoFilletBitangentLinearZone* iZone);

 private:
  bool UseCutBody(ZorAutoBaseConstructionContext* iContext) const;
  bool BindTracks(ZorPersistentBody* iCutBody) const;
  bool TreatEndLinkTrack(int iEnd, ZorAutoBaseGeoTrack* iGeoTrack, ZorPersistentBody* iCutBody) const;
  bool SetSideTrackEndVertices(ZorAutoBaseThreadContext* iContext, ZorPersistentBody* iCutBody) const;
  bool RequestCapSurfaces(ZorAutoBaseThreadContext* iContext, ZorPersistentShell* iShell,
                          const ZorPersistentBody* iCutBody) const;
  void KeepTurningBackData(ZorAutoBaseThreadContext* iContext) const;

  ZorAutoFilletBitangentLinearZone* _BitangentZone = nullptr;
};
