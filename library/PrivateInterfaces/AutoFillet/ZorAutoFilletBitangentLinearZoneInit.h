#pragma once

#include "AutoBase/ZorAutoBaseLinearZoneInitConstructor.h"

class ZorAutoFilletBitangentLinearZone;
class ZorAutoFilletBitangentPolyLineExtractCouple;
class ZorAutoFilletTritangentZoneInit;
class ZorMathPlane;

// An end of a fillet: a disk across it.
class ZorBrindleTested ZorAutoFilletBitangentLinearZoneInit : public ZorAutoBaseLinearZoneInit {
 public:
  ZorAutoFilletBitangentLinearZoneInit(ZorTopOracle* iOracle, ZorAutoFilletBitangentLinearZone* iZone, int iEnd);
  const char* GetClassNameW() const override;
  void CreateConstructor() override;
  ZorAutoFilletBitangentLinearZoneInit* AsBitangentLinearZoneInit() override;

  // The end then lies where the ball of a corner touches that point of it.
  void CreateFrom3XConstructor(ZorAutoFilletTritangentZoneInit* iCornerInit, int iPoint);
  ZorAutoFilletBitangentLinearZone* GetBitangentZone() const { return _BitangentZone; }
  ZorAutoFilletBitangentPolyLineExtractCouple* GetBitangentCouple() const;
  void GetRadiusAndOrientation(double& oRadius, int& oOrientation) const;

 private:
  ZorAutoFilletBitangentLinearZone* _BitangentZone;
};

class ZorBrindleTested ZorAutoFilletBitangentLinearZoneInitConstructor : public ZorAutoBaseLinearZoneInitConstructor {
 public:
  using ZorAutoBaseLinearZoneInitConstructor::ZorAutoBaseLinearZoneInitConstructor;
  const char* GetClassNameW() const override;
  void Build(ZorAutoBaseConstructionContext* iContext, ZorPersistentCellsJournal* ioJournal) override;

  void SetBuildableObject(ZorAutoFilletBitangentLinearZoneInit* iInit);
  ZorAutoFilletBitangentLinearZoneInit* GetBitangentInit() const { return _BitangentInit; }

 protected:
  // Round the middle of both points, a little wider than their distance. Its normal points into the zone. The caller's.
  ZorBody* CreateEndDisk(ZorAutoBaseThreadContext* iContext, const ZorMathPoint& iFirst, const ZorMathPoint& iSecond,
                         const ZorMathVector& iPlaneNormal) const;

 private:
  ZorBody* CreateDiskWhereSharp(ZorAutoBaseThreadContext* iContext, const ZorMathPlane& iPlane) const;

  ZorAutoFilletBitangentLinearZoneInit* _BitangentInit = nullptr;
};
