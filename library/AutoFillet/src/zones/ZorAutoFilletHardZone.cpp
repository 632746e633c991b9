/*
 * Sets up the corner zones of a fillet from the joints of the skeleton. The creator decides
 * whether a joint needs such a zone, then builds the zone with its tracks, ties it to the joint
 * and picks its constructor. The zone's init picks a constructor of its own: one that crosses
 * fillet borders for a multi-convexity corner, and one that solves a ball otherwise.
 */
#include "AutoFillet/ZorAutoFilletHardZone.h"

#include "AutoBase/ZorAutoBaseLinearZone.h"
#include "AutoBase/ZorAutoBasePolyLineExtractTrack.h"
#include "AutoBase/ZorAutoBaseSkeleton.h"
#include "AutoBase/ZorAutoBaseUtilities.h"
#include "AutoFillet/ZorAutoFilletGeneralized3XInitConstructor.h"
#include "AutoFillet/ZorAutoFilletIntersectionInitConstructor.h"
#include "AutoFillet/ZorAutoFilletPointedHardZoneConstructor.h"
#include "stream/ZorQelVersionLevel.h"

using HardZone = ZorAutoFilletHardZone;
using HardZoneCreator = ZorAutoFilletHardZoneCreator;

const char* HardZone::GetClassNameW() const { return "ZorAutoFilletHardZone"; }
const char* HardZone::GetTypeName() { return "FilletHardZone"; }
ZorAutoFilletHardZone* HardZone::AsFilletHardZone() { return this; }
void HardZone::CreateDefaultConstructor() {
  // _Pointed has to be settled before this call, because the constructor is chosen here from its
  // present value.
  if (!_Pointed) return ZorAutoBaseHardZone::CreateDefaultConstructor();
  auto* const constructor = new ZorAutoFilletPointedHardZoneConstructor(Oracle());
  constructor->SetBuildableObject(this);
  SetConstructor(constructor);
}

const char* ZorAutoFilletHardZoneInit::GetClassNameW() const { return "ZorAutoFilletHardZoneInit"; }
void ZorAutoFilletHardZoneInit::SetWaitConstructor() {
  ZorAutoBaseHardZoneInitConstructor* constructor = nullptr;
  // Without a hard zone the generalized constructor is taken, the same one that the intersection
  // constructor can hand over to.
  if (GetHardZone() && GetHardZone()->AsMultiConvexityCornerZone())
    constructor = new ZorAutoFilletIntersectionInitConstructor(Oracle());
  else
    constructor = new ZorAutoFilletGeneralized3XInitConstructor(Oracle());
  constructor->SetBuildableObject(this);
  SetConstructor(constructor);
}

const char* HardZoneCreator::GetClassNameW() const { return "ZorAutoFilletHardZoneCreator"; }
ZorAutoFilletHardZone* HardZoneCreator::CreateHardZone() { return new ZorAutoFilletHardZone(Oracle(), nullptr); }

// The fillet runs between two parts of one support, over an edge that fades out.
static bool HasSameSupport(const ZorAutoBaseSkeletonCartilage& iCartilage) {
  const ZorAutoBaseSkeletonBone* const bone = iCartilage.GetBone();
  ZorAutoBaseLinearZone* const zone = bone ? bone->GetLinearZone() : nullptr;
  if (!zone || !zone->AsBitangentLinearZone()) return false;
  const auto findSupport = [&](int side) {
    ZorAutoBaseTrack* const track = zone->GetSideTrack(side);
    const ZorAutoBasePolyLineExtractTrack* const onExtracts = track ? track->AsPolyLineExtractTrack() : nullptr;
    return onExtracts ? onExtracts->GetSupport() : nullptr;
  };
  // The first test keeps two missing supports from counting as the same one.
  return findSupport(1) && findSupport(1) == findSupport(-1);
}

bool HardZoneCreator::IsConcerned(ZorAutoBaseSkeletonElement* iElement) {
  const ZorAutoBaseSkeletonJoint* const joint = iElement->AsJoint();
  if (!joint) return false;
  // At a joint of exactly two cartilages, one fillet with the same support on both sides is enough
  // to refuse the hard zone. Other joints go straight to the test of the base class.
  if (joint->GetCartilages().size() == 2 && ZorAutoBaseIsSharpEdgeInSmoothSkinActive(Oracle()))
    for (const auto& cartilage : joint->GetCartilages())
      if (HasSameSupport(*cartilage)) return false;
  return ZorAutoBaseHardZoneCreator::IsConcerned(iElement);
}

HRESULT HardZoneCreator::CreateZones(ZorAutoBaseSkeletonElement* iElement, ZorListPtr<ZorAutoBaseZone>& ioZones,
                                     ZorListPtr<ZorAutoBaseTrack>& ioTracks, ZorListPtrZorAutoBaseBuildableObject& ioObjects) {
  ZorAutoBaseSkeletonJoint* const joint = iElement->AsJoint();
  if (!joint) {
    ZorQelnull();
    return E_FAIL;
  }
  ZorListPtr<ZorAutoBaseTrack> tracks;
  ZorRawCollint sides;
  CreateCartilageTracks(joint, tracks, sides);
  // Tracks and zone go into the caller's lists before the checks below, so they stay there even
  // when E_FAIL is returned.
  ioTracks.Append(tracks);
  ZorAutoFilletHardZone* const zone = CreateHardZone();
  ioZones.Append(zone);
  zone->AddTracks(tracks, sides);

  bool isDegenerated = false;
  for (const auto& cartilage : joint->GetCartilages()) {
    const ZorAutoBaseSkeletonBone* const bone = cartilage->GetBone();
    // A cartilage without a bone is passed over, but a bone without its linear zone stops the
    // creation.
    if (!bone) continue;
    const ZorAutoBaseLinearZone* const fillet = bone->GetLinearZone();
    if (!fillet) {
      ZorQelnull();
      return E_FAIL;
    }
    // One flagged end is enough to mark the whole joint as degenerated for TakeJoint.
    isDegenerated |= fillet->GetEndFlag1(cartilage->GetBoneEnd());
  }
  if (!TakeJoint(joint, zone, isDegenerated, ioObjects)) return E_FAIL;
  // The qualified call goes past the override, so without the switch even a pointed zone gets the
  // constructor of the base class.
  if (Oracle()->IsSwitchActive(ZorQelVersionLevel_AutoFillet_PointedShapeFillet))
    zone->CreateDefaultConstructor();
  else
    zone->ZorAutoBaseHardZone::CreateDefaultConstructor();
  return S_OK;
}
