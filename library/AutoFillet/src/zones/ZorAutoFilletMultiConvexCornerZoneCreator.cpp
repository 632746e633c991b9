/*
 * Recognises corners where three fillets meet and one differs in convexity from the other two, and
 * creates what is needed to build them. The test and the creation both rest on the same search for
 * the odd fillet, so they accept the same elements. Creation normally gives a multi-convexity
 * corner zone with a cutting element shared with the odd fillet; when sweep zones are enabled it
 * gives a plain hard zone with its default constructor. In both cases the joints end up attached
 * to the zone and marked as treated.
 */
#include "AutoFillet/ZorAutoFilletMultiConvexCornerZoneCreator.h"

#include "AutoBase/ZorAUTOOPDEBUG.h"
#include "AutoBase/ZorAutoBaseBuildableObjectsInstanciator.h"
#include "AutoBase/ZorAutoBaseHardZoneInit.h"
#include "AutoBase/ZorAutoBaseLinearZoneInit.h"
#include "AutoBase/ZorAutoBaseLinkTrack.h"
#include "AutoBase/ZorAutoBasePolyLineExtractCouple.h"
#include "AutoBase/ZorAutoBasePolyLineExtractTrack.h"
#include "AutoBase/ZorAutoBaseSkeleton.h"
#include "AutoFillet/ZorAutoFilletBitangentLinearZone.h"
#include "AutoFillet/ZorAutoFilletMultiConvexityCornerZone.h"

using MultiConvexCornerZoneCreator = ZorAutoFilletMultiConvexCornerZoneCreator;

const char* MultiConvexCornerZoneCreator::GetClassNameW() const { return "ZorAutoFilletMultiConvexCornerZoneCreator"; }

MultiConvexCornerZoneCreator::OddFillet MultiConvexCornerZoneCreator::FindOddFillet(ZorAutoBaseSkeletonElement* iElement) const {
  int count = 0;
  bool areUsable = false, haveSameConvexity = false;
  ZorListPtr<ZorAutoBaseSkeletonCartilage> convex, concave;
  AnalyseElementConvexity(iElement, count, areUsable, haveSameConvexity, &convex, &concave);
  if (count != 3 || !areUsable || haveSameConvexity) return {};
  // Three fillets of mixed convexity split into one and two, so the list of size 1 holds the odd
  // one. Two convex and one concave pick concave[1]; one convex and two concave pick convex[1].
  // The lists count from 1.
  ZorAutoBaseSkeletonCartilage* const odd = (concave.Size() == 1 ? concave : convex)[1];
  ZorAutoBaseLinearZone* const zone = odd->GetBone()->GetLinearZone();
  ZorAutoFilletBitangentLinearZone* const fillet = zone ? zone->AsBitangentLinearZone() : nullptr;
  // Callers test only Zone, so a result with a zone also has to guarantee the joint that
  // FindSupportExtract dereferences and the init that the cutting element receives.
  if (!fillet || !odd->GetJoint() || !fillet->GetLinearZoneInit(odd->GetBoneEnd())) return {};
  return {odd, fillet};
}
bool MultiConvexCornerZoneCreator::IsConcerned(ZorAutoBaseSkeletonElement* iElement) {
  return (iElement->AsJoint() || iElement->AsBone()) && FindOddFillet(iElement).Zone;
}

// Round the joint from the odd fillet on: behind the next fillet.
ZorAutoBasePolyLineExtract* MultiConvexCornerZoneCreator::FindSupportExtract(const ZorAutoBaseSkeletonCartilage* iOdd) const {
  const ZorAutoBaseSkeletonJoint& joint = *iOdd->GetJoint();
  // Cartilages without a bone are not fillets and are skipped. For a ring odd, a, F1, b, F2, c the
  // walk stops at F1 and the support is b, the cartilage right behind it. Coming back to the odd
  // one means there is no second fillet, which is an internal error.
  const ZorAutoBaseSkeletonCartilage* next = joint.GetNeighbourCartilage(iOdd, 1);
  while (next && next != iOdd && !next->GetBone()) next = joint.GetNeighbourCartilage(next, 1);
  const ZorAutoBaseSkeletonCartilage* const support = next && next != iOdd ? joint.GetNeighbourCartilage(next, 1) : iOdd;
  if (support == iOdd) AutoFilletInternalError();
  if (!support->GetFreeExtract()) ZorQelnull();
  return support->GetFreeExtract();
}

HRESULT MultiConvexCornerZoneCreator::CreateZones(ZorAutoBaseSkeletonElement* iElement, ZorListPtr<ZorAutoBaseZone>& ioZones,
                                                  ZorListPtr<ZorAutoBaseTrack>& ioTracks,
                                                  ZorListPtrZorAutoBaseBuildableObject& ioObjects) {
  const OddFillet odd = FindOddFillet(iElement);
  if (!odd.Zone) {
    ZorQelnull();
    return E_FAIL;
  }
  ZorListPtr<ZorAutoBaseTrack> tracks;
  ZorRawCollint sides;
  CreateTracksForElement(iElement, tracks, sides);
  ioTracks.Append(tracks);
  const bool isSwept = ZorAUTOOPDEBUG::AreSweepZoneEnabled();
  auto* const corner = isSwept ? nullptr : new ZorAutoFilletMultiConvexityCornerZone(Oracle(), odd.Zone->GetCutRibbon());
  ZorAutoBaseHardZone* const zone = corner ? corner : new ZorAutoBaseHardZone(Oracle(), nullptr);
  ioZones.Append(zone);
  zone->AddTracks(tracks, sides);
  ZorAutoBaseHardZoneInit* const init = GetInstanciator()->CreateHardZoneInit(zone);
  if (!init) {
    ZorQelnull();
    return E_FAIL;
  }
  ioObjects.Append(init);
  init->SetDegenerated(true);
  init->SetWaitConstructor();

  ZorAutoBasePolyLineExtractTrack* supportTrack = nullptr;
  if (corner) {
    const int end = odd.Cartilage->GetBoneEnd();
    ZorAutoBaseLinkTrack* const link = odd.Zone->GetEndLinkTrack(end);
    // The odd zone knows the link from its own side; the corner needs the opposite track, because
    // its walk to the neighbours starts from there.
    corner->SetOddLinkTrack(link ? link->GetOppositeTrack() : nullptr);
    supportTrack = zone->FindExtractTrackWith(FindSupportExtract(odd.Cartilage));
    corner->SetSupportTrack(supportTrack);
    auto* const element = new ZorAutoFilletMultiConvexityCornerCuttingElement(Oracle(), corner, odd.Zone->GetLinearZoneInit(end));
    ioObjects.Append(element);
    // The odd fillet takes the same element as its side element at this end, so whatever body the
    // element gets serves both zones.
    odd.Zone->SetRecursiveSideElement(end, element);
    element->CreateCapConstructor();
    corner->SetCuttingElement(element);
    corner->CreateCornerConstructor();
  } else {
    zone->CreateDefaultConstructor();
  }

  ZorListPtr<ZorAutoBaseSkeletonJoint> joints = iElement->AsJoint();
  if (ZorAutoBaseSkeletonBone* const bone = iElement->AsBone()) {
    if (bone->GetExtractCouple()) _ConsumedCouples.Append(bone->GetExtractCouple());
    bone->SetTreated(true);
    for (const int end : {1, -1})
      if (bone->GetCartilage(end)) joints.Append(bone->GetCartilage(end)->GetJoint());
    // A bone may lack a cartilage or a joint at one end, and may have the same joint at both.
    // Without this clean-up the loop below would dereference null or register the neighbour tracks
    // twice.
    joints.RemoveNulls();
    joints.RemoveDuplicates();
  }
  for (ZorAutoBaseSkeletonJoint* const joint : joints) {
    joint->SetAttachedObject(zone);
    joint->SetTreated(true);
    RegisterNeighbourTracks(joint, init, supportTrack);
  }
  return S_OK;
}
