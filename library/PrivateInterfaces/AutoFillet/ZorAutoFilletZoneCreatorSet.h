#pragma once

#include <memory>
#include <vector>

#include "AutoBase/ZorAutoBaseZoneCreatorSet.h"

class ZorAutoBaseLinearZoneCreator;
class ZorAutoBasePolyLineExtractCouple;
class ZorAutoConstantFilletTool;
class ZorAutoFilletBitangentLinearZoneCreator;
class ZorAutoFilletShell;
class ZorAutoFilletTrimRibbonZoneCreator;

// The fillet's creators, the most particular ones first.
class ZorBrindleTested ZorAutoFilletZoneCreatorSet : public ZorAutoBaseZoneCreatorSet {
 public:
  ZorAutoFilletZoneCreatorSet(ZorTopOracle* iOracle, ZorAutoBaseBuildableObjectsInstanciator* iInstanciator,
                              ZorAutoConstantFilletTool* iTool, ZorAutoFilletShell* iShell);
  ~ZorAutoFilletZoneCreatorSet() override;

  void SetLinearZoneCreatorsFlag(int iTrackOption);
  void SetShellOnAllCreators(ZorOracleObject* iShellData);
  void SetBitangentCreatorOption(bool iIsDisabled);
  void SetTrimRibbonCreatorOption(bool iFits);
  void SetBitangentCreatorData(ZorPersistentBody* iInputBody);
  // Appends the couples of bones that corners have taken in: they belong to no zone, and are now the caller's.
  void GetCreatedZoneLists(ZorListPtr<ZorAutoBasePolyLineExtractCouple>& ioCouples) const;

 private:
  template <class Creator, class... Arguments>
  Creator* Add(Arguments... iArguments);

  std::vector<std::unique_ptr<ZorAutoBaseSingleZoneCreator>> _OwnedCreators;  // in their order
  ZorAutoFilletBitangentLinearZoneCreator* _Bitangent = nullptr;
  ZorAutoFilletTrimRibbonZoneCreator* _TrimRibbon = nullptr;
  ZorAutoBaseLinearZoneCreator* _Linear = nullptr;
};
