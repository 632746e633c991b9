#pragma once

#include "AutoBase/ZorAutoBasePolyLineExtractCouple.h"

class ZorAutoBasePolyPointCouple;

// Two extracts between which a ball of one radius rolls.
class ZorBrindleTested ZorAutoFilletBitangentPolyLineExtractCouple : public ZorAutoBasePolyLineExtractCouple {
 public:
  explicit ZorAutoFilletBitangentPolyLineExtractCouple(ZorTopOracle* iOracle) : ZorAutoBasePolyLineExtractCouple(iOracle, 1) {}
  const char* GetClassNameW() const override;
  // With the ribbon that is to be its surface.
  ZorAutoBaseLinearZone* CreateZone(ZorListPtr<ZorAutoBaseBuildableObject>& ioObjects) override;
  bool IsBitangentCouple() override;
  bool GetRadius(int iSide, double& oRadius) override;
  bool IsPlainCouple() override;

  void SetRadius(double iRadius) { _Radius = iRadius; }
  double GetRadius() const { return _Radius; }
  // Snapping couples join two faces on both sides of a sharp edge inside of one support. No fillet is made of them.
  void DetectSnapping(const ZorAutoBasePolyPointCouple* iReference);
  bool IsSnapping() const { return _Snapping; }

 private:
  double _Radius = 0;
  bool _Snapping = false;
};
