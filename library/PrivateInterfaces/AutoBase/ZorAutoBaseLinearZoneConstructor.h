#pragma once

#include "AutoBase/ZorAutoBaseHardZoneConstructor.h"
#include "AutoBase/ZorAutoBaseLinearZone.h"

// Builds a linear zone after both its ends: a derived kind makes the surfaces, the rest is common. The virtual operations keep
// this order.
class ZorBrindleTested ZorAutoBaseLinearZoneConstructor : public ZorAutoBaseHardZoneConstructor {
 public:
  explicit ZorAutoBaseLinearZoneConstructor(ZorTopOracle* iOracle) : ZorAutoBaseLinearZoneConstructor(iOracle, true) {}
  const char* GetClassNameW() const override;
  void Build(ZorAutoBaseConstructionContext* iContext, ZorPersistentCellsJournal* ioCellsJournal) override;
  void SetExpectations() override;
  virtual void OnBuilt();  // nothing by default
  struct Surfaces {
    int ResultIndex = 0;
    ZorListPtrZorPersistentEdge EndEdges[2];  // where the surface ends, at +1 and at -1; maybe none
    int EndOrientations[2] = {};
    int CapMode = 0;  // 0 without caps, 1 and others for the two directions
    bool IsCapRequested = false;
  };
  virtual ZorPersistentBody* CreateSurfaces(ZorAutoBaseConstructionContext* iContext, ZorPersistentCellsJournal* ioCellsJournal,
                                            Surfaces& oSurfaces);  // null when it can't
  virtual int GetDisplayGroup() = 0;
  virtual void GetColor(ZorAutoBaseColor& ioColor) = 0;
  virtual bool StoresResultFaces();
  virtual bool IsBlend();

  void SetBuildableObject(ZorAutoBaseLinearZone* iZone);
  ZorAutoBaseLinearZone* GetLinearZone() const { return _LinearZone; }
  // How far a cap that begins at this wire has to reach.
  double ComputeCapExtrapolationLength(const ZorBody* iEdgesBody) const;

 protected:
  ZorAutoBaseLinearZoneConstructor(ZorTopOracle* iOracle, bool iBindsEnds)
      : ZorAutoBaseHardZoneConstructor(iOracle), _BindsEnds(iBindsEnds) {}
  // Under the extremities of both extracts.
  static bool FindEndFaces(ZorAutoBaseThreadContext* iContext, const ZorAutoBasePolyLineExtractCouple* iCouple,
                           const ZorPersistentBody* iBody, ZorFace*& oFirst, ZorFace*& oSecond);

 private:
  bool BindEnd(ZorAutoBaseThreadContext* iContext, int iEnd, const Surfaces& iSurfaces, ZorPersistentBody* iBody) const;
  void ReportFreeEnds(ZorPersistentCellsJournal* ioCellsJournal) const;

  ZorAutoBaseLinearZone* _LinearZone = nullptr;
  bool _BindsEnds;
};

// The same for kinds that give the end link tracks their edges themselves.
class ZorBrindleTested ZorAutoBaseLinearZoneConstructor2 : public ZorAutoBaseLinearZoneConstructor {
 public:
  explicit ZorAutoBaseLinearZoneConstructor2(ZorTopOracle* iOracle) : ZorAutoBaseLinearZoneConstructor(iOracle, false) {}
  const char* GetClassNameW() const override;
};

// A blend between the two side tracks.
class ZorBrindleTested ZorAutoBaseBlendLinearZoneConstructor : public ZorAutoBaseLinearZoneConstructor {
 public:
  using ZorAutoBaseLinearZoneConstructor::ZorAutoBaseLinearZoneConstructor;
  const char* GetClassNameW() const override;
  void SetExpectations() override;
  const char* GetClassDesc() override;
  ZorPersistentBody* CreateSurfaces(ZorAutoBaseConstructionContext* iContext, ZorPersistentCellsJournal* ioCellsJournal,
                                    Surfaces& oSurfaces) override;
  int GetDisplayGroup() override;
  void GetColor(ZorAutoBaseColor& ioColor) override;
  bool IsBlend() override;

 private:
  struct Side;
  ZorPersistentBody* FinishBlend(ZorAutoBaseConstructionContext* iContext, ZorBody* iBlend, const Side (&iSides)[2],
                                 const ZorQelJournalList* iJournal, Surfaces& ioSurfaces) const;
};
