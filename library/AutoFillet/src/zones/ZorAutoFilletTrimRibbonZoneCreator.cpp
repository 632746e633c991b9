/*
 * Finds the walls of a skeleton whose ends are trimmed by two fillets and a third support, and
 * turns them into zones. IsConcerned filters the elements; CreateZones then treats a bone in one
 * of two ways, chosen by _Fits: one hard zone that takes in the wall together with both its
 * corners, or a linear zone along the wall whose trimmed ends are flagged. The geometric test in
 * IsTrimEnd serves both ways. IsConcerned has to accept a bone before CreateZones gets it, because
 * the hard zone is built without testing the joints again.
 */
#include "AutoFillet/ZorAutoFilletTrimRibbonZoneCreator.h"

#include <algorithm>

#include "AutoBase/ZorAutoBaseBuildableObjectsInstanciator.h"
#include "AutoBase/ZorAutoBaseHardZoneInit.h"
#include "AutoBase/ZorAutoBaseLinearZone.h"
#include "AutoBase/ZorAutoBaseLinearZoneInit.h"
#include "AutoBase/ZorAutoBasePolyLineExtractCouple.h"
#include "AutoBase/ZorAutoBaseSkeleton.h"
#include "AutoBase/ZorAutoBaseTrack.h"
#include "AutoFillet/ZorAutoConstantFilletTool.h"
#include "stream/ZorQelVersionLevel.h"

using TrimRibbonZoneCreator = ZorAutoFilletTrimRibbonZoneCreator;

static constexpr int wallKind = 3;

const char* TrimRibbonZoneCreator::GetClassNameW() const { return "ZorAutoFilletTrimRibbonZoneCreator"; }

static const ZorAutoBasePolyLineSupport* SupportOf(const ZorAutoBasePolyLineExtractCouple& iCouple, int iSide) {
  const ZorAutoBasePolyLineExtract* const extract = iCouple.GetExtract(iSide);
  return extract ? extract->GetSupport() : nullptr;
}

// The corner has three gaps and, besides the wall, two fillets that both run between one side of the wall and a third support.
bool TrimRibbonZoneCreator::IsTrimEnd(const ZorAutoBaseSkeletonBone* iBone, int iEnd,
                                      const ZorAutoBasePolyLineSupport*& oThirdSupport) const {
  // Reset on entry, so a caller may pass the same variable for both ends: the two ends needn't
  // share a third support.
  oThirdSupport = nullptr;
  const ZorAutoBasePolyLineExtractCouple& wall = *iBone->GetExtractCouple();
  const ZorAutoBasePolyLineSupport* const walls[] = {SupportOf(wall, 1), SupportOf(wall, -1)};
  const ZorAutoBaseSkeletonCartilage* const own = iBone->GetCartilage(iEnd);
  const ZorAutoBaseSkeletonJoint* const joint = own ? own->GetJoint() : nullptr;
  // Six is the wall itself plus three gaps and two fillets. A wall that comes back to the same
  // joint fills two of the six places, which leaves four for the others and fails the count at the
  // end.
  if (!joint || joint->GetCartilages().size() != 6) return false;
  int gaps = 0, fillets = 0, orientation = 0;
  for (const auto& cartilage : joint->GetCartilages()) {
    const ZorAutoBaseSkeletonBone* const bone = cartilage->GetBone();
    if (bone == iBone) continue;
    // A cartilage without a bone counts as a gap if it has a free extract; otherwise the whole
    // corner is refused.
    if (!bone) {
      if (!cartilage->GetFreeExtract()) return false;
      ++gaps;
      continue;
    }
    const ZorAutoBasePolyLineExtractCouple& couple = *bone->GetExtractCouple();
    const bool isFillet =
        Oracle()->IsSwitchActive(ZorQelVersionLevel_Fillet_R17SP5) ? couple.GetKind() == 1 : couple.GetOrientation() == 1;
    // Both fillets must turn the same way; the first one found sets the orientation for the
    // second.
    if (!isFillet || (fillets > 0 && couple.GetOrientation() != orientation)) return false;
    orientation = couple.GetOrientation();
    const ZorAutoBasePolyLineSupport* const supports[] = {SupportOf(couple, 1), SupportOf(couple, -1)};
    // Index of the side that lies on the wall. If side 0 isn't on it, side 1 is assumed and the
    // next line checks that, so 1 - onWall is the far side.
    const int onWall = std::ranges::find(walls, supports[0]) != std::end(walls) ? 0 : 1;
    if (std::ranges::find(walls, supports[onWall]) == std::end(walls)) return false;
    const ZorAutoBasePolyLineSupport* const third = supports[1 - onWall];
    // The far side must leave the wall, and the second fillet must reach the same support as the
    // first. A fillet running between both sides of the wall is refused here.
    if (std::ranges::find(walls, third) != std::end(walls) || (fillets > 0 && third != oThirdSupport)) return false;
    oThirdSupport = third;
    ++fillets;
  }
  return gaps == 3 && fillets == 2;
}
// Stricter than IsTrimEnd alone: the wall must also collide with exactly one support, and that
// must be the third support of the end in question. If both ends pass, they therefore share their
// third support.
void TrimRibbonZoneCreator::ComputeTrimEnds(const ZorAutoBaseSkeletonBone* iBone, bool& oIsPlus, bool& oIsMinus) const {
  ZorListPtr<ZorAutoBasePolyLineSupport> supports;
  iBone->GetExtractCouple()->GetCollidingSupports(supports);
  const auto isTrimEnd = [&](int end) {
    const ZorAutoBasePolyLineSupport* third = nullptr;
    // These lists count from 1, so supports[1] is the sole entry.
    return IsTrimEnd(iBone, end, third) && supports.Size() == 1 && supports[1] == third;
  };
  oIsPlus = isTrimEnd(1);
  oIsMinus = isTrimEnd(-1);
}

bool TrimRibbonZoneCreator::IsConcerned(ZorAutoBaseSkeletonElement* iElement) {
  const ZorAutoBaseSkeletonBone* const bone = iElement->AsBone();
  const ZorAutoBasePolyLineExtractCouple* const couple = bone ? bone->GetExtractCouple() : nullptr;
  if (!couple || couple->GetKind() != wallKind) return false;
  // Without fitting, both ends have to be trimmed, since the hard zone swallows both corners. With
  // fitting one trimmed end is enough, but the colliding support and the lengths below count as
  // well.
  if (!_Fits) {
    const ZorAutoBasePolyLineSupport* third = nullptr;
    return IsTrimEnd(bone, 1, third) && IsTrimEnd(bone, -1, third);
  }
  bool isPlus = false, isMinus = false;
  ComputeTrimEnds(bone, isPlus, isMinus);
  if (!isPlus && !isMinus) return false;
  // Both sides need an extract at least a quarter of the smaller radius long: with a radius of 8,
  // a side of 1.9 is refused and one of 2 passes.
  return std::ranges::all_of(std::initializer_list<int>{1, -1}, [&](int side) {
    const ZorAutoBasePolyLineExtract* const extract = couple->GetExtract(side);
    return extract && extract->GetLength() >= _Tool->GetQuarterOfSmallerRadius();
  });
}

HRESULT TrimRibbonZoneCreator::CreateZones(ZorAutoBaseSkeletonElement* iElement, ZorListPtr<ZorAutoBaseZone>& ioZones,
                                           ZorListPtr<ZorAutoBaseTrack>& ioTracks,
                                           ZorListPtrZorAutoBaseBuildableObject& ioObjects) {
  ZorAutoBaseSkeletonBone* const bone = iElement->AsBone();
  if (!bone || !bone->GetExtractCouple()) {
    ZorQelnull();
    return E_FAIL;
  }
  return _Fits ? CreateFittingZone(bone, ioZones, ioTracks, ioObjects) : CreateFillZone(bone, ioZones, ioTracks, ioObjects);
}

HRESULT TrimRibbonZoneCreator::CreateFillZone(ZorAutoBaseSkeletonBone* iBone, ZorListPtr<ZorAutoBaseZone>& ioZones,
                                              ZorListPtr<ZorAutoBaseTrack>& ioTracks,
                                              ZorListPtrZorAutoBaseBuildableObject& ioObjects) {
  // Kept apart from ioTracks, which may hold tracks of other zones; AddTracks must get just those
  // of this bone, with their sides.
  ZorListPtr<ZorAutoBaseTrack> tracks;
  ZorRawCollint sides;
  CreateTracksForBone(iBone, tracks, sides);
  ioTracks.Append(tracks);
  auto* const zone = new ZorAutoBaseHardZone(Oracle(), nullptr);
  ioZones.Append(zone);
  zone->CreateDefaultConstructor();
  iBone->SetTreated(true);
  zone->AddTracks(tracks, sides);
  ZorAutoBaseHardZoneInit* const init = GetInstanciator()->CreateHardZoneInit(zone);
  if (!init) {
    ZorQelnull();
    return E_FAIL;
  }
  ioObjects.Append(init);
  init->SetWaitConstructor();
  init->SetDegenerated(true);
  for (const int end : {1, -1}) {
    // Neither pointer is tested: without _Fits, IsConcerned lets a bone through only after
    // IsTrimEnd has found a joint at both ends.
    ZorAutoBaseSkeletonJoint* const joint = iBone->GetCartilage(end)->GetJoint();
    joint->SetAttachedObject(zone);
    // The corners now belong to this zone, so they're marked as treated like the bone.
    joint->SetTreated(true);
    RegisterNeighbourTracks(joint, init);
  }
  _ConsumedCouples.Append(iBone->GetExtractCouple());
  return S_OK;
}

HRESULT TrimRibbonZoneCreator::CreateFittingZone(ZorAutoBaseSkeletonBone* iBone, ZorListPtr<ZorAutoBaseZone>& ioZones,
                                                 ZorListPtr<ZorAutoBaseTrack>& ioTracks,
                                                 ZorListPtrZorAutoBaseBuildableObject& ioObjects) {
  ZorAutoBaseLinearZone* const zone = CreateLinearZone(iBone, ioTracks, ioObjects);
  if (!zone) {
    ZorQelnull();
    return S_OK;
  }
  ioZones.Append(zone);
  zone->CreateTritangentConstructor(GetShellData(), Oracle()->IsOracleSwitchActive(1));
  bool isTrimEnd[2] = {};  // -1, +1
  // Index 0 stands for end -1 and index 1 for end +1, hence the plus result goes to [1] and the
  // lookup below uses end > 0.
  ComputeTrimEnds(iBone, isTrimEnd[1], isTrimEnd[0]);
  for (const int end : {-1, 1}) {
    ZorAutoBaseLinearZoneInit* const init = zone->CreateInit(end);
    if (!init) {
      ZorQelnull();
      return E_FAIL;
    }
    ioObjects.Append(init);
    const ZorAutoBaseSkeletonCartilage* const cartilage = iBone->GetCartilage(end);
    // An end with a joint goes through virtual dispatch. A free end names the base class, which
    // bypasses an override in the init's own class.
    if (cartilage && cartilage->GetJoint())
      init->CreateConstructor();
    else
      init->ZorAutoBaseLinearZoneInit::CreateConstructor();
    if (!isTrimEnd[end > 0]) continue;
    // The variant 3 constructor reads this second flag to decide whether the neighbour at that end
    // is a corner it has to deal with.
    zone->SetEndFlag2(end, true);
    if (Oracle()->IsOracleSwitchActive(1)) zone->SetEndFlag1(end, true);
  }
  // Reached after both inits exist; a failure above leaves the bone untreated.
  iBone->SetLinearZone(zone);
  iBone->SetTreated(true);
  return S_OK;
}
