/*
 * Handles joints to which bones return with both their ends, in an order where one such loop
 * crosses another. IsConcerned detects the crossing by matching loop ends like brackets.
 * CreateZones selects the loops to absorb, walks around the joint along their sides, and makes one
 * hard zone of the collected tracks. The absorbed bones are marked as treated, and their couples
 * are recorded as consumed.
 */
#include "AutoFillet/ZorAutoFilletTwistedHardZoneCreator.h"

#include <algorithm>

#include "AutoBase/ZorAutoBasePolyLineExtractCouple.h"
#include "AutoBase/ZorAutoBasePolyLineExtractTrack.h"
#include "AutoBase/ZorAutoBaseSkeleton.h"
#include "AutoFillet/ZorAutoFilletHardZone.h"

using TwistedHardZoneCreator = ZorAutoFilletTwistedHardZoneCreator;
using Bone = ZorAutoBaseSkeletonBone;

const char* TwistedHardZoneCreator::GetClassNameW() const { return "ZorAutoFilletTwistedHardZoneCreator"; }

// The bone of the cartilage, when both its ends stand in this joint.
static Bone* FindLoop(const ZorAutoBaseSkeletonCartilage& iCartilage) {
  Bone* const bone = iCartilage.GetBone();
  const auto isHere = [&](int end) {
    return bone->GetCartilage(end) && bone->GetCartilage(end)->GetJoint() == iCartilage.GetJoint();
  };
  // The bone is tested first because isHere dereferences it.
  return bone && isHere(1) && isHere(-1) ? bone : nullptr;
}

bool TwistedHardZoneCreator::IsConcerned(ZorAutoBaseSkeletonElement* iElement) {
  const ZorAutoBaseSkeletonJoint* const joint = iElement->AsJoint();
  if (!joint) return false;
  std::vector<const Bone*> open;
  for (const auto& cartilage : joint->GetCartilages()) {
    const Bone* const loop = FindLoop(*cartilage);
    if (!loop) continue;
    if (std::ranges::find(open, loop) == open.end()) {
      // Loops still open are kept as a stack. A B B A closes B, then A, and is not twisted. In A B
      // A the second A finds B on top, so the two cross.
      open.push_back(loop);
    } else if (open.back() == loop) {
      open.pop_back();
    } else {
      ZorQelOutput::GetOut() << "* Twisted zone detected\n";
      return true;
    }
  }
  return false;
}

HRESULT TwistedHardZoneCreator::CreateZones(ZorAutoBaseSkeletonElement* iElement, ZorListPtr<ZorAutoBaseZone>& ioZones,
                                            ZorListPtr<ZorAutoBaseTrack>& ioTracks, ZorListPtrZorAutoBaseBuildableObject&) {
  ZorAutoBaseSkeletonJoint* const joint = iElement->AsJoint();
  if (!joint) {
    ZorQelnull();
    return E_FAIL;
  }
  const auto& cartilages = joint->GetCartilages();
  struct Loop {
    Bone* Taken;  // null for one that nothing crosses
    std::size_t Ends[2];
  };
  std::vector<Loop> loops;
  for (std::size_t i = 0; i < cartilages.size(); ++i) {
    Bone* const bone = FindLoop(*cartilages[i]);
    if (!bone) continue;
    const auto known = std::ranges::find(loops, bone, &Loop::Taken);
    if (known == loops.end()) {
      loops.push_back({bone, {i, i}});
      continue;
    }
    known->Ends[1] = i;
    // A loop whose second end comes while it is the last in the list is not taken. For A B A B, A
    // keeps its ends 0 and 2, as B follows it in the list; B is last when it returns at 3 and is
    // dropped.
    if (known == loops.end() - 1) known->Taken = nullptr;
  }

  ZorListPtr<ZorAutoBaseTrack> tracks;
  ZorRawCollint sides;
  std::size_t place = 0;
  // The place can jump backwards, so the step count is what guarantees that the walk ends.
  for (std::size_t step = 0; step < cartilages.size() && place < cartilages.size(); ++step) {
    ZorAutoBaseSkeletonCartilage* const cartilage = cartilages[place].get();
    const auto loop =
        std::ranges::find_if(loops, [&](const Loop& one) { return one.Taken && one.Taken == cartilage->GetBone(); });
    if (loop == loops.end()) {
      CreateCartilageTrack(cartilage, tracks, sides);
      ++place;
      continue;
    }
    // On along the side of the bone that begins here, to where it comes back.
    const ZorAutoBasePolyLineExtractCouple* const couple = loop->Taken->GetExtractCouple();
    ZorAutoBasePolyLineExtract* const extract = couple ? couple->GetExtract(-cartilage->GetBoneEnd()) : nullptr;
    if (!extract) {
      ZorQelnull();
      return E_FAIL;
    }
    auto* const track = new ZorAutoBasePolyLineExtractTrack(Oracle());
    track->SetBody(GetBody(1));
    track->SetExtract(extract);
    cartilage->SetTrack(track);
    tracks.Append(track);
    // CreateCartilageTrack receives both lists, but this track is added by hand, so its side must
    // be added too to keep them in step for AddTracks.
    sides.Append(1);
    // Goes on just after the other end of the loop: with ends 0 and 2, place 0 leads to 3 and
    // place 2 leads to 1.
    place = loop->Ends[place == loop->Ends[0] ? 1 : 0] + 1;
  }
  ioTracks.Append(tracks);
  auto* const zone = new ZorAutoFilletHardZone(Oracle(), nullptr);
  ioZones.Append(zone);
  zone->AddTracks(tracks, sides);
  zone->CreateDefaultConstructor();
  joint->SetAttachedObject(zone);
  joint->SetTreated(true);
  for (const Loop& loop : loops) {
    if (!loop.Taken) continue;
    loop.Taken->SetTreated(true);
    _ConsumedCouples.Append(loop.Taken->GetExtractCouple());
  }
  return S_OK;
}
