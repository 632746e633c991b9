/*
 * Steers new sewing trials by the zones blamed for earlier failures and judges whether a sewn body
 * is acceptable. OnTrialFailed adds to _FailedZones, and MakeDefaultTrials builds the next trials
 * from that list.
 */
#include "AutoFillet/ZorAutoFilletDressmakerStrategist.h"

#include "stream/ZorQelVersionLevel.h"

using Strategist = ZorAutoFilletDressmakerStrategist;

const char* Strategist::GetClassNameW() const { return "ZorAutoFilletDressmakerStrategist"; }

void Strategist::OnTrialFailed(const ZorAutoBaseSewingTrial* iTrial, const ZorListPtrZorPersistentCell& iCells) {
  if (!iTrial) return ZorQelnull();
  const int before = _FailedZones.Size();
  if (Oracle()->IsSwitchActive(ZorQelVersionLevel_Fillet_R19SP3))
    for (const ZorPersistentCell* const cell : iCells) {
      ZorAutoBaseZone* const zone = cell ? FindZoneContaining(cell) : nullptr;
      if (!zone) continue;
      ZorListPtrZorAutoBaseZone blamed;
      zone->GetNeighbourZones(blamed, false, false, false);
      blamed.Insert(1, zone);
      // Zones already blamed are dropped, so the list grows only if this failure teaches something
      // new. If it does not grow, the border zones of the trial are blamed instead.
      blamed.Remove(_FailedZones);
      blamed.RemoveDuplicates();
      _FailedZones.Append(blamed);
    }
  if (_FailedZones.Size() > before) return;
  ZorListPtrZorAutoBaseZone borderZones;
  iTrial->GetBorderZones(borderZones);
  _FailedZones.Append(borderZones);
}

bool Strategist::MakeDefaultTrials(ZorAutoBaseSewingTrials& ioTrials) { return MakeLearningTrials(ioTrials, _FailedZones); }

bool Strategist::IsWhole(const ZorBody* iBefore, const ZorBody* iAfter) {
  const ZorMathBox before = iBefore->GetBoundingBox(), after = iAfter->GetBoundingBox();
  const ZorMathVector old = before.GetHigh() - before.GetLow(), now = after.GetHigh() - after.GetLow();
  constexpr double least = 0.25;  // the ball leaves a lot of keen edges
  // Only extents are compared, not positions: a body of 100 x 40 x 10 must keep at least 25 x 10 x
  // 2.5.
  return now.X >= least * old.X && now.Y >= least * old.Y && now.Z >= least * old.Z;
}

bool Strategist::IsSewnWell(const ZorBody* iBefore, const ZorBody* iAfter) const {
  if (!IsWhole(iBefore, iAfter)) return false;
  if (_UntouchedFaces.Size() == 0) return true;
  const auto isTouched = [&](const ZorCell* cell) {
    const ZorListPtrZorPersistentCell known = Oracle()->GetPersistentCellFactory()->GetPersistentCells(cell);
    // A face counts as touched if it is gone from the new body and one of its persistent faces is
    // listed as untouched. One such face rejects the result.
    return !iAfter->Contains(cell) && std::ranges::any_of(known, [&](ZorPersistentCell* one) {
      return one->CastToFace() && _UntouchedFaces.Locate(one->CastToFace()) > 0;
    });
  };
  return std::ranges::none_of(iBefore->GetCells(2), isTouched);
}
