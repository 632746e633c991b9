#pragma once

#include <array>

#include "AutoBase/ZorAutoBaseHardZoneConstructor.h"
#include "AutoFillet/ZorAutoFilletTritangentZone.h"

class ZorPCurve;

// Closes a corner with the piece of its ball between the three fillets.
class ZorBrindleTested ZorAutoFilletSphericalZoneConstructor : public ZorAutoBaseHardZoneConstructor {
 public:
  using ZorAutoBaseHardZoneConstructor::ZorAutoBaseHardZoneConstructor;
  void Build(ZorAutoBaseConstructionContext* iContext, ZorPersistentCellsJournal* ioCellsJournal) override;
  void SetExpectations() override;
  ZorAutoBaseConstructor* CreateUnleashedConstructor(ZorListPtrZorAutoBaseConstructor& oForOthers) override;  // a fill
  const char* GetClassDesc() override;

  void SetBuildableObject(ZorAutoFilletTritangentZone* iZone);

  // The triangle between the contacts, seen from outside of the ball. Side k runs where fillet k ends; the journal leads from it
  // to its edge. Null when the contacts lie on one great circle. The caller's.
  using Sides = std::array<ZorPCurve*, 3>;
  static ZorBody* CreateSphereSkin(ZorGeoFactory* iFactory, ZorSoftwareConfiguration* iConfiguration,
                                   ZorQelJournalList* ioJournal, const ZorAutoFilletCornerBall& iBall, Sides& oSides);

 private:
  bool CloseGaps(ZorListPtrZorPersistentCell& oFilletFaces) const;
  bool BindSides(ZorAutoBaseThreadContext* iContext, const Sides& iSides, const ZorQelJournalList* iJournal,
                 ZorPersistentBody* ioBody) const;

  ZorAutoFilletTritangentZone* _TritangentZone = nullptr;
};
