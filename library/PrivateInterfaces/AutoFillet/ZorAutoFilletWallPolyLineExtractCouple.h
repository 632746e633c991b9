#pragma once

#include <optional>

#include "AutoBase/ZorAutoBaseLinearZone.h"
#include "AutoBase/ZorAutoBasePolyLineExtractCouple.h"

// Two extracts on both sides of a wall, or of a groove, too narrow for the two fillets along it.
class ZorBrindleTested ZorAutoFilletWallPolyLineExtractCouple : public ZorAutoBasePolyLineExtractCouple {
 public:
  ZorAutoFilletWallPolyLineExtractCouple(ZorTopOracle* iOracle, double iRadius)
      : ZorAutoBasePolyLineExtractCouple(iOracle, 3), _Radius(iRadius) {}
  void SetExtract(int iNumber, ZorAutoBasePolyLineExtract* iExtract) override;
  ZorAutoBaseLinearZone* CreateZone(ZorListPtr<ZorAutoBaseBuildableObject>& ioObjects) override;
  ZorAutoFilletWallPolyLineExtractCouple* AsWallExtractCouple() override;
  bool GetRadius(int iSide, double& oRadius) override;

  // What the balls ran into: the end of the wall, or the ground of the groove. Found once, since extracts lose their points.
  void GetSupports(ZorListPtr<ZorAutoBasePolyLineSupport>& oSupports);

 private:
  double _Radius;
  bool _IsAwayFromChord = false;  // somewhere the sides lean away from each other
  std::optional<ZorListPtr<ZorAutoBasePolyLineSupport>> _Supports;
};

// A blend between both sides. Where they don't lean away from each other it is first tried with the radius for both.
class ZorBrindleTested ZorAutoFilletWallLinearZone : public ZorAutoBaseLinearZone {
 public:
  ZorAutoFilletWallLinearZone(ZorTopOracle* iOracle, double iRadius, bool iIsAwayFromChord)
      : ZorAutoBaseLinearZone(iOracle), _Radius(iRadius), _IsAwayFromChord(iIsAwayFromChord) {}
  const char* GetClassNameW() const override;
  double GetBuildCostEstimation() override;
  void GetSetbackLaws(ZorAutoBaseThreadContext* iContext, ZorListPtr<ZorLaw>& oLaws, int iSide) override;
  void GetOptionalLaws(ZorAutoBaseThreadContext* iContext, ZorListPtr<ZorLaw>& oLaws) override;

 private:
  double _Radius;
  bool _IsAwayFromChord;
};
