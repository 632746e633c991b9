/*
 * Assembles the zone creators used for fillets, owns them and passes settings on to them. The
 * constructor registers them in a fixed order and keeps typed pointers to the three that have
 * settings of their own. Settings and queries meant for all go through the list of owned creators.
 */
#include "AutoFillet/ZorAutoFilletZoneCreatorSet.h"

#include "AutoFillet/ZorAutoFilletBitangentLinearZoneCreator.h"
#include "AutoFillet/ZorAutoFilletMultiConvexCornerZoneCreator.h"
#include "AutoFillet/ZorAutoFilletPointedHardZoneConstructor.h"
#include "AutoFillet/ZorAutoFilletTrimRibbonZoneCreator.h"
#include "AutoFillet/ZorAutoFilletTritangentZone.h"
#include "AutoFillet/ZorAutoFilletTurningBackZone.h"
#include "AutoFillet/ZorAutoFilletTwistedHardZoneCreator.h"
#include "stream/ZorQelVersionLevel.h"

using Set = ZorAutoFilletZoneCreatorSet;

template <class Creator, class... Arguments>
Creator* Set::Add(Arguments... iArguments) {
  auto creator = std::make_unique<Creator>(Oracle(), GetInstanciator(), iArguments...);
  // The plain pointer is taken before the move. It stays valid afterwards, because moving the
  // owner into the list doesn't move the creator itself.
  Creator* const added = creator.get();
  RegisterCreator(added);
  _OwnedCreators.push_back(std::move(creator));
  return added;
}

Set::ZorAutoFilletZoneCreatorSet(ZorTopOracle* iOracle, ZorAutoBaseBuildableObjectsInstanciator* iInstanciator,
                                 ZorAutoConstantFilletTool* iTool, ZorAutoFilletShell* iShell)
    : ZorAutoBaseZoneCreatorSet(iOracle, iInstanciator) {
  Add<ZorAutoFilletTwistedHardZoneCreator>();
  _Bitangent = Add<ZorAutoFilletBitangentLinearZoneCreator>(iShell);
  _TrimRibbon = Add<ZorAutoFilletTrimRibbonZoneCreator>(iTool);
  Add<ZorAutoFilletMultiConvexCornerZoneCreator>();
  _Linear = Add<ZorAutoBaseLinearZoneCreator>();
  Add<ZorAutoFilletTritangentZoneCreator>();
  Add<ZorAutoFilletTurningBackZoneCreator>();
  // The same switch makes the turning back creator refuse joints where both fillets end in a
  // point, so the two conditions should stay alike.
  if (iOracle->IsSwitchActive(ZorQelVersionLevel_AutoFillet_PointedShapeFillet)) Add<ZorAutoFilletPointedHardZoneCreator>();
  Add<ZorAutoFilletHardZoneCreator>();
}
Set::~ZorAutoFilletZoneCreatorSet() = default;

void Set::SetLinearZoneCreatorsFlag(int iTrackOption) {
  _Bitangent->SetTrackOption(iTrackOption);
  _Linear->SetTrackOption(iTrackOption);
}
void Set::SetShellOnAllCreators(ZorOracleObject* iShellData) {
  for (const auto& creator : _OwnedCreators) creator->SetShellData(iShellData);
}
// The argument says disabled, so it is negated for the bitangent creator but passed as it is to
// the linear one: true turns the first off and border ends on.
void Set::SetBitangentCreatorOption(bool iIsDisabled) {
  _Bitangent->SetEnabled(!iIsDisabled);
  _Linear->SetEndsAtBorder(iIsDisabled);  // as the strips that its blends stand for
}
void Set::SetTrimRibbonCreatorOption(bool iFits) { _TrimRibbon->SetFitOption(iFits); }
void Set::SetBitangentCreatorData(ZorPersistentBody* iInputBody) { _Bitangent->SetInputBody(iInputBody); }
// Couples are appended in the order in which the creators were added, after whatever the list
// already holds.
void Set::GetCreatedZoneLists(ZorListPtr<ZorAutoBasePolyLineExtractCouple>& ioCouples) const {
  for (const auto& creator : _OwnedCreators) ioCouples.Append(creator->GetConsumedCouples());
}
