#include "AutoDraft/ZorAutoDraftDressmakerStrategist.h"

#include <algorithm>

#include "AutoBase/ZorAutoBaseHardZone.h"
#include "AutoBase/ZorAutoBaseLinearZone.h"
#include "stream/ZorQelVersionLevel.h"

using Strategist = ZorAutoDraftDressmakerStrategist;
using Zones = ZorListPtrZorAutoBaseZone;

const char* Strategist::GetClassNameW() const { return "ZorAutoDraftDressmakerStrategist"; }

void Strategist::OnTrialFailed(const ZorAutoBaseSewingTrial* iTrial, const ZorListPtrZorPersistentCell& iCells) {
  if (!iTrial) return ZorQelnull();
  const bool isOld = !Oracle()->IsSwitchActive(ZorQelVersionLevel_AutoDraft_PreProcessUpgrade);
  Zones blamed;
  for (const ZorPersistentCell* const cell : iCells) {
    ZorAutoBaseZone* const zone = !isOld && cell ? FindZoneContaining(cell) : nullptr;
    if (!zone) continue;
    blamed.Append(zone);
    zone->GetNeighbourZones(blamed, false, false, false);
  }
  blamed.Remove(_ExcludedZones);
  if (blamed.Size() == 0) {
    // Nobody is to blame: those at the border, but for strips that end there. Older versions know no other way, and spare none.
    iTrial->GetBorderZones(blamed);
    Zones ending;
    for (ZorAutoBaseZone* const zone : blamed)
      if (const ZorAutoBaseLinearZone* const linear = zone->AsLinearZone();
          !isOld && linear && (!linear->GetNeighbourZone(-1) || !linear->GetNeighbourZone(1)))
        ending.Append(zone);
    blamed.Remove(ending);
  }
  _ExcludedZones.Append(blamed);
  _ExcludedZones.RemoveDuplicates();
}

// A corner can't be sewn without all strips beside it, which have caps where they end alone.
static bool HasLonelyCorner(const ZorAutoBaseSewingTrial& iTrial) {
  const Zones& zones = iTrial.GetZones();
  return std::ranges::any_of(zones, [&](ZorAutoBaseZone* zone) {
    if (!zone->AsHardZone()) return false;
    Zones neighbours;
    zone->GetNeighbourZones(neighbours, false, false, false);
    return std::ranges::any_of(neighbours, [&](ZorAutoBaseZone* one) { return !zones.Locate(one) && !one->IsSewn(); });
  });
}

bool Strategist::MakeDefaultTrials(ZorAutoBaseSewingTrials& ioTrials) {
  const bool isGoingOn = MakeLearningTrials(ioTrials, _ExcludedZones);
  std::erase_if(ioTrials, [](const auto& trial) { return HasLonelyCorner(*trial); });
  return isGoingOn;
}

// Drafts lean what was there: most of the faces that go come back. Corners without the strips beside them may be sewn to little
// bodies of their own instead.
bool Strategist::IsSewnWell(const ZorBody* iBefore, const ZorBody* iAfter) const {
  const auto measureRest = [](const ZorBody* whole, const ZorBody* without) {
    double area = 0;
    for (const ZorFace* const face : whole->GetCells<ZorFace>())
      if (!without->Contains(face)) area += face->GetArea();
    return area;
  };
  return measureRest(iAfter, iBefore) > measureRest(iBefore, iAfter) / 2;
}
