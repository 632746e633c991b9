#pragma once

#include "AutoBase/ZorAutoBaseCuttingElement.h"

class ZorAutoBaseGeoVertex;
class ZorAutoBaseHardZoneInit;
class ZorAutoBaseLinearZone;
class ZorAutoBaseLinkTrack;
class ZorAutoBasePolyLineExtract;
class ZorAutoBasePolyPoint;
class ZorAutoDraftLinearZoneInit;
class ZorAutoFilletBitangentLinearZoneInit;

// One end of a linear zone, +1 or -1. The extract of the side with the same sign ends there, the opposite one begins there.
class ZorBrindleTested ZorAutoBaseLinearZoneInit : public ZorAutoBaseCuttingElement {
 public:
  ZorAutoBaseLinearZoneInit(ZorTopOracle* iOracle, ZorAutoBaseLinearZone* iLinearZone, int iEnd)
      : ZorAutoBaseCuttingElement(iOracle), _LinearZone(iLinearZone), _End(iEnd) {}
  ~ZorAutoBaseLinearZoneInit() override;
  const char* GetClassNameW() const override;
  void GetCuttingElement(ZorPersistentBody*& oBody, ZorDomain*& oDomain) override;
  virtual void CreateConstructor();
  virtual ZorAutoFilletBitangentLinearZoneInit* AsBitangentLinearZoneInit();
  virtual ZorAutoDraftLinearZoneInit* AsDraftLinearZoneInit();

  ZorAutoBaseLinearZone* GetLinearZone() const { return _LinearZone; }
  int GetEnd() const { return _End; }
  void SetHardZoneInit(ZorAutoBaseHardZoneInit* iInit) { _HardZoneInit = iInit; }  // of the corner at this end
  ZorAutoBaseHardZoneInit* GetHardZoneInit() const { return _HardZoneInit; }
  void SetCuttingElement(ZorPersistentBody* iBody, ZorDomain* iDomain);  // the body is removed with the init

  ZorPersistentVertex* GetCornerVertex(ZorAutoBaseGeoVertex* iGeoVertex) const;
  ZorAutoBaseLinkTrack* GetEndLinkTrack() const;
  void GetEndVertices(ZorAutoBaseGeoVertex*& oFirst, ZorAutoBaseGeoVertex*& oSecond) const;  // the link track's +1 and -1
  // Where the opposite extract begins and the one of this side ends. E_FAIL when one is missing or inactive.
  HRESULT GetEndPoints(ZorAutoBasePolyPoint*& oFirst, ZorAutoBasePolyPoint*& oSecond) const;
  // How many points of an extract lie between this end and the place beside the point; half as many as it has.
  int CountNearPointsOnOppositeExtract(ZorAutoBaseThreadContext* iContext, const ZorMathPoint& iPoint) const;
  int CountNearPointsOnSideExtract(ZorAutoBaseThreadContext* iContext, const ZorMathPoint& iPoint) const;
  int GetHalfPointCountOfOppositeExtract() const;
  int GetHalfPointCountOfSideExtract() const;

 private:
  ZorAutoBasePolyLineExtract* GetExtract(int iSide) const;

  ZorAutoBaseLinearZone* _LinearZone;
  ZorAutoBaseHardZoneInit* _HardZoneInit = nullptr;
  int _End;
  ZorPersistentBody* _CuttingBody = nullptr;
  ZorDomain* _CuttingSecond = nullptr;  // of that body
};
