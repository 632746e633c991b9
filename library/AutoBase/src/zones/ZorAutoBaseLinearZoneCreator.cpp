/*
 * Turns a skeleton bone into a linear zone with two side tracks, two link tracks, a constructor
 * and an init at each end. CreateZones drives the steps in a fixed order: tracks and zone first,
 * then free ends, the zone's constructor, the inits, and last the marks on the bone. What is
 * created goes into the caller's lists as it is made, so after a failure these lists may hold part
 * of the work while the bone stays untreated.
 */
#include "AutoBase/ZorAutoBaseLinearZoneCreator.h"

#include "AutoBase/ZorAutoBaseLinearZone.h"
#include "AutoBase/ZorAutoBaseLinearZoneInit.h"
#include "AutoBase/ZorAutoBaseLinkTrack.h"
#include "AutoBase/ZorAutoBasePolyLineExtractCouple.h"
#include "AutoBase/ZorAutoBasePolyLineExtractTrack.h"
#include "AutoBase/ZorAutoBaseSkeleton.h"

using LinearZoneCreator = ZorAutoBaseLinearZoneCreator;

const char* LinearZoneCreator::GetClassNameW() const { return "ZorAutoBaseLinearZoneCreator"; }
void LinearZoneCreator::HandleFreeEnds(ZorAutoBaseThreadContext*, ZorAutoBaseLinearZone*, bool, bool) {}
bool LinearZoneCreator::IsConcerned(ZorAutoBaseSkeletonElement* iElement) {
  const ZorAutoBaseSkeletonBone* const bone = iElement->AsBone();
  // A bone without an extract couple is reported and then refused, as CreateLinearZone could do
  // nothing with it.
  if (bone && !bone->GetExtractCouple()) ZorQelnull();
  return bone && bone->GetExtractCouple();
}

ZorAutoBaseLinearZone* LinearZoneCreator::CreateLinearZone(ZorAutoBaseSkeletonBone* iBone, ZorListPtr<ZorAutoBaseTrack>& ioTracks,
                                                           ZorListPtrZorAutoBaseBuildableObject& ioObjects) const {
  ZorAutoBasePolyLineExtractCouple* const couple = iBone->GetExtractCouple();
  // Both extracts are checked before the first track is made, so this exit leaves the lists
  // unchanged.
  if (!couple || !couple->GetExtract(1) || !couple->GetExtract(-1)) {
    ZorQelnull();
    return nullptr;
  }
  const auto createSideTrack = [&](int side) {
    auto* const track = new ZorAutoBasePolyLineExtractTrack(Oracle());
    // The track joins the list before it is set up and stays there even if the zone can't be
    // created later.
    ioTracks.Append(track);
    if (_TrackOption != 0) track->SetExtendFreeEnds(true);
    if (_TrackOption != 0) track->SetEndsAtBorder(_EndsAtBorder);
    track->SetBodies(GetBodies());
    track->SetExtract(couple->GetExtract(side));
    return track;
  };
  const auto createLinkTrack = [&](int end) {
    auto* const link = new ZorAutoBaseLinkTrack(Oracle());
    ioTracks.Append(link);
    link->SetModeFlag(_TrackOption != 1);
    const ZorAutoBaseSkeletonCartilage* const cartilage = iBone->GetCartilage(end);
    // That of the corner, when it was there first.
    if (ZorAutoBaseLinkTrack* const opposite =
            cartilage && cartilage->GetTrack() ? cartilage->GetTrack()->AsLinkTrack() : nullptr) {
      // The two links of a shared border point at each other, and the one that was there first
      // becomes the follower. The master is thus the new link of the linear zone, and requests
      // made on either link end up there.
      link->SetOppositeTrack(opposite);
      opposite->SetOppositeTrack(link);
      opposite->SetFollowsOpposite();
    }
    return link;
  };
  // The list gets the tracks in the order in which they go round the zone: side +1, link +1, side
  // -1, link -1. SetTracks wants the two sides first.
  ZorAutoBaseTrack* const sidePlus = createSideTrack(1);
  ZorAutoBaseLinkTrack* const linkPlus = createLinkTrack(1);
  ZorAutoBaseTrack* const sideMinus = createSideTrack(-1);
  ZorAutoBaseLinkTrack* const linkMinus = createLinkTrack(-1);
  // The couple chooses the kind of zone and may add objects of its own to the list.
  ZorAutoBaseLinearZone* const zone = couple->CreateZone(ioObjects);
  if (zone)
    zone->SetTracks(sidePlus, sideMinus, linkPlus, linkMinus);
  else
    ZorQelnull();
  return zone;
}

HRESULT LinearZoneCreator::CreateZones(ZorAutoBaseSkeletonElement* iElement, ZorListPtr<ZorAutoBaseZone>& ioZones,
                                       ZorListPtr<ZorAutoBaseTrack>& ioTracks, ZorListPtrZorAutoBaseBuildableObject& ioObjects) {
  ZorAutoBaseSkeletonBone* const bone = iElement->AsBone();
  ZorAutoBaseLinearZone* const zone = bone ? CreateLinearZone(bone, ioTracks, ioObjects) : nullptr;
  if (!zone) {
    ZorQelnull();
    return E_FAIL;
  }
  ioZones.Append(zone);
  // An end without a cartilage is free. Such ends are handled before the constructor is assigned
  // and the inits are made.
  const bool isPlusFree = !bone->GetCartilage(1), isMinusFree = !bone->GetCartilage(-1);
  if (isPlusFree || isMinusFree) HandleFreeEnds(Oracle()->RetrieveThreadContext(), zone, isPlusFree, isMinusFree);
  AssignConstructor(zone);
  for (const int end : {-1, 1}) {
    ZorAutoBaseLinearZoneInit* const init = zone->CreateInit(end);
    if (!init) {
      ZorQelnull();
      return E_FAIL;
    }
    ioObjects.Append(init);
    const ZorAutoBaseSkeletonCartilage* const cartilage = bone->GetCartilage(end);
    // With a joint the call is virtual, so a derived init can make its own constructor. Without
    // one the qualified name forces the plain one.
    if (cartilage && cartilage->GetJoint())
      init->CreateConstructor();
    else
      init->ZorAutoBaseLinearZoneInit::CreateConstructor();  // there is no corner to look at
  }
  // Reached when both inits exist; an earlier failure leaves the bone without zone and mark.
  bone->SetLinearZone(zone);
  bone->SetTreated(true);
  return S_OK;
}

void LinearZoneCreator::AssignConstructor(ZorAutoBaseLinearZone* ioZone) {
  ZorAutoBasePolyLineExtractCouple* const couple = ioZone->GetExtractCouple();
  if (!couple) return;
  if (Oracle()->IsOracleSwitchActive(1) && couple->GetKind() == 3 && couple->AsWallExtractCouple()) {
    ZorListPtr<ZorAutoBasePolyLineSupport> supports;
    couple->GetCollidingSupports(supports);
    // Exactly one colliding support leads to the tritangent constructor. With none, or with two,
    // the zone falls through to the default below.
    if (supports.Size() == 1) return ioZone->CreateTritangentConstructor(GetShellData(), false);
  }
  ioZone->ZorAutoBaseLinearZone::CreateDefaultConstructor();  // a blend, whatever the kind of zone has of its own
}
