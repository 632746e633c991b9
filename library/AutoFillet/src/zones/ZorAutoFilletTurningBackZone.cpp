/*
 * Handles a joint where two fillets of opposite convexity end with a gap between them on either
 * side. The creator recognises such a joint and marks the fillet ends, then makes one zone with
 * the tracks around it. The zone stores the fillets by orientation, looks for the two side track
 * ends that lie farthest apart, and derives from them the extrapolation distance, the kept track
 * and the track to rebuild. Tracks and both fillets must be in place before ChooseFarthestEnds is
 * called.
 */
#include "AutoFillet/ZorAutoFilletTurningBackZone.h"

#include "AutoBase/ZorAUTOOPDEBUG.h"
#include "AutoBase/ZorAutoBaseLinkTrack.h"
#include "AutoBase/ZorAutoBasePolyLineExtractTrack.h"
#include "AutoBase/ZorAutoBasePolyPoint.h"
#include "AutoBase/ZorAutoBaseSkeleton.h"
#include "AutoFillet/ZorAutoFilletBitangentLinearZone.h"
#include "AutoFillet/ZorAutoFilletBitangentPolyLineExtractCouple.h"
#include "AutoFillet/ZorAutoFilletTurningBackZoneConstructor.h"
#include "stream/ZorQelVersionLevel.h"

using TurningBackZone = ZorAutoFilletTurningBackZone;
using TurningBackZoneCreator = ZorAutoFilletTurningBackZoneCreator;

const char* TurningBackZone::GetClassNameW() const { return "ZorAutoFilletTurningBackZone"; }
double TurningBackZone::GetBuildCostEstimation() { return 68750; }
const char* TurningBackZone::GetTypeName() { return "HardZone"; }
void TurningBackZone::CreateTurningBackConstructor() {
  auto* const constructor = new ZorAutoFilletTurningBackZoneConstructor(Oracle());
  constructor->SetBuildableObject(this);
  SetConstructor(constructor);
}
// The slot follows the orientation, not the order around the joint: +1 goes to slot 0 and -1 to
// slot 1. Code that reads slot 0 or 1 relies on this. Other values are refused.
void TurningBackZone::SetFillet(int iOrientation, ZorAutoFilletBitangentLinearZone* iZone, int iEnd) {
  if (iOrientation != 1 && iOrientation != -1) return ZorQelnull();
  _Fillets[iOrientation > 0 ? 0 : 1] = {iZone, iEnd};
}
ZorAutoBaseLinkTrack* TurningBackZone::GetLinkTrack(int iIndex) const {
  const Fillet& fillet = _Fillets[iIndex];
  return fillet.Zone ? fillet.Zone->GetEndLinkTrack(fillet.End) : nullptr;
}

void TurningBackZone::ChooseFarthestEnds() {
  ZorMathPoint places[2][2];  // of each fillet, where side track +1 and side track -1 end here
  for (const int i : {0, 1})
    for (const int side : {1, -1}) {
      ZorAutoBaseTrack* const track = _Fillets[i].Zone ? _Fillets[i].Zone->GetSideTrack(side) : nullptr;
      const ZorAutoBasePolyLineExtractTrack* const extract = track ? track->AsPolyLineExtractTrack() : nullptr;
      // The end asked for is the product of side and zone end: for a fillet that ends here with
      // its end 1, track +1 is read at its end 1 and track -1 at its end -1.
      const ZorAutoBasePolyPoint* const point = extract ? extract->GetEndPolyPoint(side * _Fillets[i].End) : nullptr;
      if (!point) return ZorQelnull();
      point->GetPoint(places[i][side > 0 ? 0 : 1]);
    }
  double largest = 0;
  for (const int first : {1, -1})
    for (const int second : {1, -1}) {
      const double distance = places[0][first > 0 ? 0 : 1].DistanceTo(places[1][second > 0 ? 0 : 1]);
      // Only a strictly larger distance replaces the choice, so the first of equal ones wins. With
      // 3, 5, 5 and 2 for (1,1), (1,-1), (-1,1) and (-1,-1), the pair (1,-1) is kept and the
      // extrapolation distance becomes 2.5.
      if (distance <= largest) continue;
      largest = distance;
      _Fillets[0].SideTrack = first;
      _Fillets[1].SideTrack = second;
    }
  _ExtrapolationDistance = largest / 2;
  // When all four places coincide no side track has been chosen, so there is no track end to
  // compute and the kept index is left as it was.
  if (largest == 0) return;
  for (Fillet& fillet : _Fillets) fillet.TrackEnd = fillet.SideTrack * fillet.End;
  ComputeKeptTrackIndex();
}
void TurningBackZone::ComputeKeptTrackIndex() {
  ZorAutoBaseLinkTrack* const link = GetLinkTrack(0);
  ZorAutoBaseLinkTrack* const own = link ? link->GetOppositeTrack() : nullptr;
  if (!own) return ZorQelnull();
  // Turns the chosen track end of fillet 0 into a direction around this zone. Each factor
  // contributes a sign: the side of the link track on the fillet, the side of its opposite on this
  // zone, and the track end. The neighbour of the link track in that direction is the one kept.
  const int direction = link->GetSide(_Fillets[0].Zone) * own->GetSide(this) * _Fillets[0].TrackEnd;
  ZorListPtr<ZorAutoBaseTrack> tracks;
  GetTracks(tracks);
  _KeptTrackIndex = tracks.Locate(GetNextTrack(own, direction));
}
// The rebuilt track lies opposite the kept one among four, counted from 1: kept 1 gives 3, 2 gives
// 4, 3 gives 5 and so 1, 4 gives 6 and so 2. Index 0 stands for no kept track and stays 0.
int TurningBackZone::GetRebuiltTrackIndex() const {
  const int opposite = _KeptTrackIndex + 2;
  return _KeptTrackIndex == 0 ? 0 : opposite > 4 ? opposite - 4 : opposite;
}

const char* TurningBackZoneCreator::GetClassNameW() const { return "ZorAutoFilletTurningBackZoneCreator"; }

static ZorAutoFilletBitangentLinearZone* GetFillet(const ZorAutoBaseSkeletonCartilage& iCartilage) {
  const ZorAutoBaseSkeletonBone* const bone = iCartilage.GetBone();
  return bone && bone->GetLinearZone() ? bone->GetLinearZone()->AsBitangentLinearZone() : nullptr;
}

// A fillet, a gap, a fillet of the other convexity, a gap.
bool TurningBackZoneCreator::IsTurningBackJoint(const ZorAutoBaseSkeletonJoint& iJoint) const {
  const auto& cartilages = iJoint.GetCartilages();
  if (cartilages.size() != 4) return false;
  // Fillets must stand at every second place, starting at 0 or 1. With first = 1 the loop checks
  // fillets 1 and 3 and the gaps 2 and 0, so all four cartilages are covered.
  const std::size_t first = cartilages[0]->GetBone() ? 0 : 1;
  int orientations = 0;
  // Starts as false when the switch is off, so pointed ends then exclude nothing. When it is on,
  // the joint is refused only if both fillets end in a point here.
  bool areAllPointed = Oracle()->IsSwitchActive(ZorQelVersionLevel_AutoFillet_PointedShapeFillet);
  for (const std::size_t i : {first, first + 2}) {
    const ZorAutoBaseSkeletonCartilage& gap = *cartilages[(i + 1) % 4];
    const ZorAutoFilletBitangentLinearZone* const fillet = GetFillet(*cartilages[i]);
    if (!fillet || gap.GetBone() || !gap.GetFreeExtract()) return false;
    const int orientation = fillet->GetBitangentCouple()->GetOrientation();
    if (orientation == 0) AutoFilletInternalError();
    orientations += orientation;
    areAllPointed &= fillet->IsPointedEnd(cartilages[i]->GetBoneEnd());
  }
  // Neither orientation is zero at this stage. For +1 and -1 the sum is 0 and the joint qualifies;
  // two alike give 2 or -2 and it doesn't.
  return orientations == 0 && !areAllPointed;
}
// More than a question: a positive answer also marks the ends of both fillets as turning back. The
// marks are set only after the whole joint has qualified.
bool TurningBackZoneCreator::IsConcerned(ZorAutoBaseSkeletonElement* iElement) {
  const ZorAutoBaseSkeletonJoint* const joint = iElement->AsJoint();
  if (!joint || !IsTurningBackJoint(*joint)) return false;
  for (const auto& cartilage : joint->GetCartilages())
    if (ZorAutoFilletBitangentLinearZone* const fillet = GetFillet(*cartilage))
      fillet->SetTurningBackEnd(cartilage->GetBoneEnd(), true);
  return true;
}

HRESULT TurningBackZoneCreator::CreateZones(ZorAutoBaseSkeletonElement* iElement, ZorListPtr<ZorAutoBaseZone>& ioZones,
                                            ZorListPtr<ZorAutoBaseTrack>& ioTracks,
                                            ZorListPtrZorAutoBaseBuildableObject& ioObjects) {
  ZorAutoBaseSkeletonJoint* const joint = iElement->AsJoint();
  if (!joint) {
    ZorQelnull();
    return E_FAIL;
  }
  ZorListPtr<ZorAutoBaseTrack> tracks;
  ZorRawCollint sides;
  CreateCartilageTracks(joint, tracks, sides);
  ioTracks.Append(tracks);
  auto* const zone = new ZorAutoFilletTurningBackZone(Oracle());
  ioZones.Append(zone);
  // Must come before ChooseFarthestEnds, which looks up the kept track among the tracks of the
  // zone.
  zone->AddTracks(tracks, sides);
  for (const auto& cartilage : joint->GetCartilages()) {
    ZorAutoFilletBitangentLinearZone* const fillet = GetFillet(*cartilage);
    if (!fillet) continue;
    if (ZorAUTOOPDEBUG::RelimitFreeFilletByInputBody()) {
      fillet->AddRelimitingBody(GetBody(1));
      fillet->SetGivesNoTrackCells(false);
    }
    zone->SetFillet(fillet->GetBitangentCouple()->GetOrientation(), fillet, cartilage->GetBoneEnd());
  }
  zone->ChooseFarthestEnds();
  if (!TakeJoint(joint, zone, true, ioObjects)) return E_FAIL;  // the balls of both fillets meet in one place alone
  zone->CreateTurningBackConstructor();
  return S_OK;
}
