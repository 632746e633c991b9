#pragma once

#include "AutoBase/ZorAutoBaseHardZone.h"
#include "AutoBase/ZorAutoBaseHardZoneCreator.h"
#include "AutoBase/ZorAutoBaseHardZoneInit.h"

// The patch between the ends of the fillets that meet at a corner.
class ZorBrindleTested ZorAutoFilletHardZone : public ZorAutoBaseHardZone {
 public:
  using ZorAutoBaseHardZone::ZorAutoBaseHardZone;
  const char* GetClassNameW() const override;
  const char* GetTypeName() override;
  void CreateDefaultConstructor() override;
  ZorAutoFilletHardZone* AsFilletHardZone() override;

  void SetPointed(bool iIs) { _Pointed = iIs; }  // all fillets narrow to nothing at the corner
  bool IsPointed() const { return _Pointed; }

 private:
  bool _Pointed = false;
};

class ZorBrindleTested ZorAutoFilletHardZoneInit : public ZorAutoBaseHardZoneInit {
 public:
  using ZorAutoBaseHardZoneInit::ZorAutoBaseHardZoneInit;
  const char* GetClassNameW() const override;
  void SetWaitConstructor() override;  // one that places the corner's vertices
};

// Takes the joints that no other creator has taken.
class ZorBrindleTested ZorAutoFilletHardZoneCreator : public ZorAutoBaseHardZoneCreator {
 public:
  using ZorAutoBaseHardZoneCreator::ZorAutoBaseHardZoneCreator;
  const char* GetClassNameW() const override;
  bool IsConcerned(ZorAutoBaseSkeletonElement* iElement) override;
  HRESULT CreateZones(ZorAutoBaseSkeletonElement* iElement, ZorListPtr<ZorAutoBaseZone>& ioZones,
                      ZorListPtr<ZorAutoBaseTrack>& ioTracks, ZorListPtrZorAutoBaseBuildableObject& ioObjects) override;
  virtual ZorAutoFilletHardZone* CreateHardZone();  // the caller's
};
