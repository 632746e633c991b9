/*
 * Turns skeleton elements into the tracks that bound a hard zone, and ties a joint to the zone
 * made for it. Cartilages round a joint or bone yield tracks that are kept on the cartilages,
 * while two parallel lists collect the tracks and their side signs. TakeJoint reads the kept
 * tracks back to pair up the linear zone ends beside a gap, so it has to run after track creation.
 * A separate analysis counts the fillets that arrive at a corner and tells whether they share one
 * convexity.
 */
#include "AutoBase/ZorAutoBaseHardZoneCreator.h"

#include <algorithm>

#include "AutoBase/ZorAutoBaseBuildableObjectsInstanciator.h"
#include "AutoBase/ZorAutoBaseGhostTrack.h"
#include "AutoBase/ZorAutoBaseHardZoneInit.h"
#include "AutoBase/ZorAutoBaseLinearZone.h"
#include "AutoBase/ZorAutoBaseLinearZoneInit.h"
#include "AutoBase/ZorAutoBaseLinkTrack.h"
#include "AutoBase/ZorAutoBasePolyLineExtractCouple.h"
#include "AutoBase/ZorAutoBasePolyLineExtractTrack.h"
#include "AutoBase/ZorAutoBaseSkeleton.h"
#include "AutoBase/ZorAutoBaseUtilities.h"

using Single = ZorAutoBaseSingleZoneCreator;
using Hard = ZorAutoBaseHardZoneCreator;
using Element = ZorAutoBaseSkeletonElement;
using Cartilage = ZorAutoBaseSkeletonCartilage;
using Bone = ZorAutoBaseSkeletonBone;
using Joint = ZorAutoBaseSkeletonJoint;
using Tracks = ZorListPtr<ZorAutoBaseTrack>;

const char* Single::GetClassNameW() const { return "ZorAutoBaseSingleZoneCreator"; }
ZorPersistentBody* Single::GetBody(int iPosition) const {
  ZorPersistentBody* const body = _Bodies.GetOrNull(iPosition);
  // A missing body is reported and still comes back as null, so callers have to expect null.
  if (!body) ZorQelnull();
  return body;
}

const char* Hard::GetClassNameW() const { return "ZorAutoBaseHardZoneCreator"; }
bool Hard::IsConcerned(Element* iElement) { return iElement->AsJoint() != nullptr; }

ZorAutoBasePolyLineExtractTrack* Hard::CreateExtractTrack(const ZorListPtr<ZorAutoBasePolyLineExtract>& iExtracts) const {
  auto* const track = new ZorAutoBasePolyLineExtractTrack(Oracle());
  track->SetBody(GetBody(1));
  track->SetExtracts(iExtracts);
  return track;
}
// Picks the track by what the cartilage holds: a bone with a linear zone gives the opposite of
// that zone's end link track, a bone without zone a fresh link track, a gap with a free extract a
// track along it, and any other gap a ghost track. The track is also stored on the cartilage,
// where CreateTracksForBone and RegisterNeighbourTracks look for it.
void Hard::CreateCartilageTrack(Cartilage* iCartilage, Tracks& ioTracks, ZorRawCollint& ioSides) const {
  const Bone* const bone = iCartilage->GetBone();
  ZorAutoBaseTrack* track = nullptr;
  if (bone && bone->GetLinearZone()) {
    ZorAutoBaseLinkTrack* const end = bone->GetLinearZone()->GetEndLinkTrack(iCartilage->GetBoneEnd());
    // Leaving before both Append calls keeps ioTracks and ioSides at the same length.
    if (!end) return ZorQelnull();
    track = ZorAutoBaseLinkTrack::CreateOppositeTrack(end, true);
  } else if (bone) {
    track = new ZorAutoBaseLinkTrack(Oracle());
  } else if (iCartilage->GetFreeExtract()) {
    track = CreateExtractTrack(iCartilage->GetFreeExtract());
  } else {
    auto* const ghost = new ZorAutoBaseGhostTrack(Oracle());
    ghost->CreateBasicConstructor();
    track = ghost;
  }
  iCartilage->SetTrack(track);
  ioTracks.Append(track);
  // The sign at a position belongs to the track at that position: -1 for a bone, 1 for a gap.
  ioSides.Append(bone ? -1 : 1);
}
void Hard::CreateCartilageTracks(Joint* iJoint, Tracks& ioTracks, ZorRawCollint& ioSides) const {
  for (const auto& cartilage : iJoint->GetCartilages()) CreateCartilageTrack(cartilage.get(), ioTracks, ioSides);
}

// What else stands round the joint at that end of the bone, from the bone on.
static ZorListPtr<Cartilage> GetOtherCartilages(const Bone* iBone, int iEnd) {
  ZorListPtr<Cartilage> others;
  const Cartilage* const own = iBone->GetCartilage(iEnd);
  // The walk ends when it is back at its start, so own is left out. If both ends of the bone meet
  // at this joint, the other end is passed over too.
  for (Cartilage* next = own->GetJoint()->GetNeighbourCartilage(own, 1); next != own;
       next = next->GetJoint()->GetNeighbourCartilage(next, 1))
    if (next->GetBone() != iBone) others.Append(next);
  return others;
}
// Builds the tracks round a bone whose two end joints belong to the same corner. The order is
// minus side track, what remains at end -1, plus side track, what remains at end 1. Extracts,
// cartilages and joints are checked first because the code below follows them without a test.
void Hard::CreateTracksForBone(Bone* iBone, Tracks& ioTracks, ZorRawCollint& ioSides) const {
  const ZorAutoBasePolyLineExtractCouple* const couple = iBone->GetExtractCouple();
  if (!couple || !couple->GetExtract(1) || !couple->GetExtract(-1)) return ZorQelnull();
  for (const int end : {1, -1})
    if (!iBone->GetCartilage(end) || !iBone->GetCartilage(end)->GetJoint()) return ZorQelnull();

  // The side tracks go on along their poly-lines into the gaps beside both ends.
  const auto createSideTrack = [&](int side) {
    ZorAutoBasePolyLineExtract* const own = couple->GetExtract(side);
    ZorListPtr<ZorAutoBasePolyLineExtract> extracts;
    ZorListPtr<Cartilage> taken;
    // Side 1 visits end -1 and then 1, side -1 the reverse, so the list reads gaps before the
    // bone, the bone's own extract, gaps after it.
    for (const int end : {-side, side}) {
      for (Cartilage* const cartilage : GetOtherCartilages(iBone, end)) {
        ZorAutoBasePolyLineExtract* const gap = cartilage->GetFreeExtract();
        // Only a gap on the same poly-line can prolong the side track; the others get a track of
        // their own in the last loop.
        if (!gap || gap->GetPolyLine() != own->GetPolyLine() || extracts.Locate(gap)) continue;
        extracts.Append(gap);
        taken.Append(cartilage);
      }
      if (end == -side) extracts.Append(own);
    }
    ZorAutoBaseTrack* const track = CreateExtractTrack(extracts);
    for (Cartilage* const cartilage : taken) cartilage->SetTrack(track);
    return track;
  };
  // Both side tracks have to exist before the loop: a gap at end -1 may belong to the plus track,
  // and would otherwise get a separate one first.
  ZorAutoBaseTrack* const minus = createSideTrack(-1);
  ZorAutoBaseTrack* const plus = createSideTrack(1);
  for (const int side : {-1, 1}) {
    ioTracks.Append(side < 0 ? minus : plus);
    ioSides.Append(1);
    for (Cartilage* const cartilage : GetOtherCartilages(iBone, side))
      if (!cartilage->GetTrack()) CreateCartilageTrack(cartilage, ioTracks, ioSides);
  }
}
void Hard::CreateTracksForElement(Element* iElement, Tracks& ioTracks, ZorRawCollint& ioSides) const {
  if (Joint* const joint = iElement->AsJoint()) CreateCartilageTracks(joint, ioTracks, ioSides);
  if (Bone* const bone = iElement->AsBone()) CreateTracksForBone(bone, ioTracks, ioSides);
}

// The end of a linear zone beside a gap. A bone without zone is part of the corner: there it is the fillet that ends beside the
// same gap at its other end.
static ZorAutoBaseLinearZoneInit* FindInitBeside(const Cartilage* iGap, int iDirection) {
  const Cartilage* beside = iGap->GetJoint()->GetNeighbourCartilage(iGap, iDirection);
  const Bone* bone = beside->GetBone();
  if (bone && !bone->GetLinearZone()) {
    const Cartilage* const other = bone->GetOtherCartilage(beside);
    const Joint* const joint = other ? other->GetJoint() : nullptr;
    if (!joint) return nullptr;
    // From the far end of the fillet, the first step reaches the gap beside it and the second the
    // bone beyond that gap.
    beside = joint->GetNeighbourCartilage(joint->GetNeighbourCartilage(other, iDirection), iDirection);
    bone = beside->GetBone();
    // Across a bone without zone only a bitangent zone is accepted, whereas a direct neighbour may
    // have any linear zone.
    if (!bone || !bone->GetLinearZone() || !bone->GetLinearZone()->AsBitangentLinearZone()) return nullptr;
  }
  return bone ? bone->GetLinearZone()->GetLinearZoneInit(beside->GetBoneEnd()) : nullptr;
}
// Registers, for the poly-line tracks round the joint, the zone ends before and after them. Link
// and ghost tracks drop out because they are no extract tracks, and a cartilage that has no track
// yet is passed over.
void Hard::RegisterNeighbourTracks(Joint* iJoint, ZorAutoBaseHardZoneInit* ioInit,
                                   const ZorAutoBasePolyLineExtractTrack* iExcludedTrack) const {
  for (const auto& cartilage : iJoint->GetCartilages()) {
    ZorAutoBasePolyLineExtractTrack* const track =
        cartilage->GetTrack() ? cartilage->GetTrack()->AsPolyLineExtractTrack() : nullptr;
    if (!track || track == iExcludedTrack) continue;
    ZorAutoBaseLinearZoneInit *const previous = FindInitBeside(cartilage.get(), -1), *const next =
                                                                                         FindInitBeside(cartilage.get(), 1);
    if (!previous || !next || ioInit->HasLinearZoneInitPair(previous, next)) continue;
    // Where one fillet ends alone, the zones before and after the gap are the same; such a pair
    // counts only with the sharp edge option active.
    if (previous->GetLinearZone() == next->GetLinearZone() && !ZorAutoBaseIsSharpEdgeInSmoothSkinActive(Oracle())) continue;
    ioInit->AddLinearZoneInitPair(previous, next, track);
  }
}

// Gives the joint its zone and hands the new init to the caller through ioObjects. If no init can
// be had, the result is false and the joint stays untreated.
bool Hard::TakeJoint(Joint* iJoint, ZorAutoBaseHardZone* iZone, bool iIsDegenerated,
                     ZorListPtrZorAutoBaseBuildableObject& ioObjects) const {
  ZorAutoBaseHardZoneInit* const init = GetInstanciator()->CreateHardZoneInit(iZone);
  if (!init) {
    ZorQelnull();
    return false;
  }
  ioObjects.Append(init);
  if (iIsDegenerated) init->SetDegenerated(true);
  init->SetWaitConstructor();
  RegisterNeighbourTracks(iJoint, init);
  iJoint->SetAttachedObject(iZone);
  iJoint->SetTreated(true);
  return true;
}

// Adds to ioCount without resetting it, so the caller sets the start value; both flags are set
// afresh. Three fillets with orientations 1, 1 and -1 raise the count by 3 and make oSameConvexity
// false. With no fillet at all it is true.
void Hard::AnalyseJointsConvexity(const ZorListPtr<Element>& iElements, int& ioCount, bool& oAllUsable, bool& oSameConvexity,
                                  ZorListPtr<Cartilage>* ioPlusCartilages, ZorListPtr<Cartilage>* ioMinusCartilages) const {
  oAllUsable = true;
  bool hasPlus = false, hasMinus = false;
  for (Element* const element : iElements) {
    const Joint* const joint = element->AsJoint();
    if (!joint) continue;
    for (const auto& cartilage : joint->GetCartilages()) {
      Bone* const bone = cartilage->GetBone();
      if (!bone) {
        oAllUsable &= cartilage->GetFreeExtract() != nullptr;
        continue;
      }
      // A bone that is itself in the list lies inside the corner, so it neither counts nor makes
      // the corner unusable.
      if (iElements.Locate(bone)) continue;
      if (!bone->GetLinearZone() || !bone->GetLinearZone()->AsBitangentLinearZone()) {
        oAllUsable = false;
        continue;
      }
      ++ioCount;
      const int orientation = bone->GetExtractCouple()->GetOrientation();
      if (orientation == 0) AutoFilletInternalError();
      (orientation > 0 ? hasPlus : hasMinus) = true;
      // The lists are optional; a null one is not filled.
      if (ZorListPtr<Cartilage>* const alike = orientation > 0 ? ioPlusCartilages : ioMinusCartilages)
        alike->Append(cartilage.get());
    }
  }
  oSameConvexity = !hasPlus || !hasMinus;
}
void Hard::AnalyseJointConvexity(Joint* iJoint, int& ioCount, bool& oAllUsable, bool& oSameConvexity,
                                 ZorListPtr<Cartilage>* ioPlusCartilages, ZorListPtr<Cartilage>* ioMinusCartilages) const {
  AnalyseJointsConvexity(ZorListPtr<Element>(iJoint), ioCount, oAllUsable, oSameConvexity, ioPlusCartilages, ioMinusCartilages);
}
void Hard::AnalyseElementConvexity(Element* iElement, int& ioCount, bool& oAllUsable, bool& oSameConvexity,
                                   ZorListPtr<Cartilage>* ioPlusCartilages, ZorListPtr<Cartilage>* ioMinusCartilages) const {
  ZorListPtr<Element> elements;
  // A bone is analysed together with the joints at both its ends as one corner, a joint on its
  // own.
  if (const Bone* const bone = iElement->AsBone())
    for (const int end : {1, -1}) elements.Append(bone->GetCartilage(end) ? bone->GetCartilage(end)->GetJoint() : nullptr);
  if (iElement->AsBone() || iElement->AsJoint()) elements.Append(iElement);
  // A null entry means that the bone lacks a cartilage or a joint at one end. Here the count is
  // set to 0 and not just left as it came.
  if (elements.Size() == 0 || elements.Locate(nullptr)) {
    ioCount = 0;
    oAllUsable = oSameConvexity = false;
    return;
  }
  AnalyseJointsConvexity(elements, ioCount, oAllUsable, oSameConvexity, ioPlusCartilages, ioMinusCartilages);
}
