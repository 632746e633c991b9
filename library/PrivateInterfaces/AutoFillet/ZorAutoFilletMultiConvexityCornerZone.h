#pragma once

#include "AutoBase/ZorAutoBaseCuttingElement.h"
#include "AutoBase/ZorAutoBaseHardZone.h"

class ZorAutoBaseCutRibbon;
class ZorAutoBaseLinearZoneInit;
class ZorAutoFilletBitangentLinearZone;
class ZorAutoFilletMultiConvexityCornerCuttingElement;

// The corner of two fillets of one convexity and an odd one of the other. The two go on into each other over the odd one, whose
// surface they round off.
class ZorBrindleTested ZorAutoFilletMultiConvexityCornerZone : public ZorAutoBaseHardZone {
 public:
  ZorAutoFilletMultiConvexityCornerZone(ZorTopOracle* iOracle, ZorAutoBaseCutRibbon* iOddCutRibbon)
      : ZorAutoBaseHardZone(iOracle, nullptr), _CutRibbon(iOddCutRibbon) {}
  const char* GetClassNameW() const override;
  double GetBuildCostEstimation() override;
  const char* GetTypeName() override;
  ZorAutoFilletMultiConvexityCornerZone* AsMultiConvexityCornerZone() override;

  void SetOddLinkTrack(ZorAutoBaseLinkTrack* iTrack) { _OddLinkTrack = iTrack; }  // where the odd fillet ends
  ZorAutoBaseLinkTrack* GetOddLinkTrack() const { return _OddLinkTrack; }
  void SetSupportTrack(ZorAutoBasePolyLineExtractTrack* iTrack) { _SupportTrack = iTrack; }  // opposite, between the other two
  ZorAutoBasePolyLineExtractTrack* GetSupportTrack() const { return _SupportTrack; }
  void SetCuttingElement(ZorAutoFilletMultiConvexityCornerCuttingElement* iElement) { _CuttingElement = iElement; }
  ZorAutoFilletMultiConvexityCornerCuttingElement* GetCuttingElement() const { return _CuttingElement; }
  ZorAutoBaseCutRibbon* GetCutRibbon() const { return _CutRibbon; }
  void CreateCornerConstructor();

  // The fillets on both sides of the odd one, +1 and -1: where they end here, and which of their ends that is. Null and 0 when
  // something is missing.
  ZorAutoBaseLinkTrack* GetNextLinkTrack(int iSide) const;
  ZorAutoFilletBitangentLinearZone* GetNeighbourBitangentZone(int iSide, int& oEnd) const;
  ZorAutoBaseLinearZoneInit* GetNeighbourInit(int iSide) const;
  double GetNeighbourRadius(int* oOrientation = nullptr) const;  // of the one on side +1

 private:
  ZorAutoBaseCutRibbon* _CutRibbon;
  ZorAutoBaseLinkTrack* _OddLinkTrack = nullptr;
  ZorAutoBasePolyLineExtractTrack* _SupportTrack = nullptr;
  ZorAutoFilletMultiConvexityCornerCuttingElement* _CuttingElement = nullptr;
};

// Ends the odd fillet where the corner's surface lies on it.
class ZorBrindleTested ZorAutoFilletMultiConvexityCornerCuttingElement : public ZorAutoBaseCuttingElement {
 public:
  ZorAutoFilletMultiConvexityCornerCuttingElement(ZorTopOracle* iOracle, ZorAutoFilletMultiConvexityCornerZone* iZone,
                                                  ZorAutoBaseLinearZoneInit* iNeighbourInit)
      : ZorAutoBaseCuttingElement(iOracle), _Zone(iZone), _NeighbourInit(iNeighbourInit) {}
  ~ZorAutoFilletMultiConvexityCornerCuttingElement() override;
  const char* GetClassNameW() const override;
  double GetBuildCostEstimation() override;
  void GetCuttingElement(ZorPersistentBody*& oBody, ZorDomain*& oDomain) override;

  void SetBody(ZorPersistentBody* iBody, bool iIsOwned);  // an owned one is removed with the element
  void CreateCapConstructor();
  ZorAutoFilletMultiConvexityCornerZone* GetZone() const { return _Zone; }
  ZorAutoBaseLinearZoneInit* GetNeighbourInit() const { return _NeighbourInit; }

 private:
  bool _OwnsBody = false;
  ZorPersistentBody* _Body = nullptr;
  ZorAutoFilletMultiConvexityCornerZone* _Zone;
  ZorAutoBaseLinearZoneInit* _NeighbourInit;  // where the odd fillet would end without the corner
};

// Sweeps a narrow band across the odd fillet, along the border of the corner's surface.
class ZorBrindleTested ZorAutoFilletMultiCvCuttingElementConstructor : public ZorAutoBaseConstructor {
 public:
  using ZorAutoBaseConstructor::ZorAutoBaseConstructor;
  const char* GetClassNameW() const override;
  void Build(ZorAutoBaseConstructionContext* iContext, ZorPersistentCellsJournal* ioCellsJournal) override;
  void SetExpectations() override;
  ZorAutoBaseConstructor* CreateUnleashedConstructor(ZorListPtrZorAutoBaseConstructor& oForOthers) override;

  void SetBuildableObject(ZorAutoFilletMultiConvexityCornerCuttingElement* iElement);

 private:
  ZorBody* SweepBand(ZorAutoBaseThreadContext* iContext) const;

  ZorAutoFilletMultiConvexityCornerCuttingElement* _Element = nullptr;
};

// Leaves the odd fillet the end that it would have without the corner.
class ZorBrindleTested ZorAutoFilletMultiCvFailureCuttingElementConstructor : public ZorAutoBaseConstructor {
 public:
  using ZorAutoBaseConstructor::ZorAutoBaseConstructor;
  const char* GetClassNameW() const override;
  void Build(ZorAutoBaseConstructionContext* iContext, ZorPersistentCellsJournal* ioCellsJournal) override;
  void SetExpectations() override;

  void SetBuildableObject(ZorAutoFilletMultiConvexityCornerCuttingElement* iElement);

 private:
  ZorAutoFilletMultiConvexityCornerCuttingElement* _Element = nullptr;
};
