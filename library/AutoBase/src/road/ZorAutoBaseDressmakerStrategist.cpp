/*
 * Chooses which zones are sewn together in each attempt. GetNextTrials counts its passes and
 * offers trials only until that count exceeds one, by connected groups or by compatible zones.
 * MakeLearningTrials goes by the number of trials instead and changes its way of grouping as that
 * number grows.
 */
#include "AutoBase/ZorAutoBaseDressmakerStrategist.h"

using Strategist = ZorAutoBaseDressmakerStrategist;

const char* Strategist::GetClassNameW() const { return "ZorAutoBaseDressmakerStrategist"; }
void Strategist::OnTrialFailed(const ZorAutoBaseSewingTrial*, const ZorListPtrZorPersistentCell&) {}

bool Strategist::IsSewnWell(const ZorBody*, const ZorBody*) const { return true; }
bool Strategist::CanBeFinished(ZorPersistentBody*) const { return true; }

bool Strategist::MakeDefaultTrials(ZorAutoBaseSewingTrials& ioTrials) {
  if (_Passes > 1) return false;
  ZorAutoBaseCompatibleSewingTrialsMaker(Oracle(), _Zones).MakeTrials(ioTrials);
  return true;
}

// Up to pass 4 the spoilers are excluded, passes 5 and 7 take compatible zones without that
// exclusion, pass 6 takes connected groups, and from 8 on the answer is false.
bool Strategist::MakeLearningTrials(ZorAutoBaseSewingTrials& ioTrials, ZorListPtrZorAutoBaseZone& ioSpoilers) const {
  constexpr int learningPasses = 4, groupPass = 6, lastPass = 7;
  const int pass = GetNumberOfTrials();
  if (pass == groupPass) {
    ZorAutoBaseConnectedSewingTrialsMaker(Oracle(), GetZones()).MakeTrials(ioTrials);
  } else if (pass <= lastPass) {
    ZorAutoBaseCompatibleSewingTrialsMaker maker(Oracle(), GetZones());
    if (pass <= learningPasses) maker.SetExcludedZones(ioSpoilers);
    maker.MakeTrials(ioTrials);
  }
  ioSpoilers.Empty();
  return pass <= lastPass;
}

bool Strategist::GetNextTrials(ZorAutoBaseSewingTrials& oTrials) {
  oTrials.clear();
  ++_Passes;
  if (!_SewByConnectedGroups) return MakeDefaultTrials(oTrials);
  if (_Passes > 1) return false;
  ZorAutoBaseConnectedSewingTrialsMaker(Oracle(), _Zones).MakeTrials(oTrials);
  return true;
}

// The search goes on after a match, so of several zones whose shells contain the cell the last one
// wins.
ZorAutoBaseZone* Strategist::FindZoneContaining(const ZorPersistentCell* iCell) const {
  ZorAutoBaseZone* found = nullptr;
  for (ZorAutoBaseZone* const zone : _Zones)
    if (const ZorPersistentShell* const shell = zone->GetPersistentShell(); shell && shell->Contains(iCell)) found = zone;
  return found;
}
