/*
 * Chooses which zones are to be sewn together and puts each choice into a trial. MakeTrials clears
 * the marks on the zones, lets a derived maker collect, and clears them again. Both makers walk
 * along link tracks with CollectConnectedZones and use the marks to see which zones are already
 * dealt with. One makes a trial of each complete group, the other joins groups that meet at their
 * ends and drops zones whose required partner is absent.
 */
#include "AutoBase/ZorAutoBaseSewingTrial.h"

#include <algorithm>

#include "AutoBase/ZorAutoBaseLinkTrack.h"
#include "topology/ZorCellIndex.h"

using Zones = ZorListPtrZorAutoBaseZone;

namespace {

// Calls iVisit(track, zone) for each link track, with the zone behind it or null.
template <class Visit>
void VisitLinks(const ZorAutoBaseZone* iZone, const Visit& iVisit) {
  ZorListPtr<ZorAutoBaseTrack> tracks;
  iZone->GetTracks(tracks);
  for (ZorAutoBaseTrack* const track : tracks)
    if (ZorAutoBaseLinkTrack* const link = track->AsLinkTrack()) iVisit(link, link->GetOtherZone(iZone));
}

ZorCellIndex IndexOf(const Zones& iZones) {
  ZorCellIndex index(static_cast<std::size_t>(iZones.Size()));
  for (const ZorAutoBaseZone* const zone : iZones) index.Add(zone);
  return index;
}
bool IsIn(const ZorCellIndex& iIndex, const ZorAutoBaseZone* iZone) { return iIndex.Find(iZone) != ZorCellIndex::Absent; }

// A pair says that who has its first zone must have the second one too.
bool LacksPartner(const ZorAutoBaseZone* iZone, const Zones& iGroup) {
  const Zones &firsts = iZone->GetPairFirsts(), &seconds = iZone->GetPairSeconds();
  for (int i = 1; i <= firsts.Size(); i++)
    if (iGroup.Locate(firsts[i]) && !iGroup.Locate(seconds[i])) return true;
  return false;
}

}  // namespace

const char* ZorAutoBaseSewingTrial::GetClassNameW() const { return "ZorAutoBaseSewingTrial"; }

// Keeps the order of first appearance and drops repeated zones, which IsSameAs depends on.
void ZorAutoBaseSewingTrial::SetZones(const Zones& iZones) {
  _Zones.Empty();
  ZorCellIndex known;
  for (ZorAutoBaseZone* const zone : iZones)
    if (known.Add(zone)) _Zones.Append(zone);
}

// As no zone occurs twice in a trial, equal sizes and finding all zones of one in the other are
// enough to prove the same set. Order doesn't matter.
bool ZorAutoBaseSewingTrial::IsSameAs(const ZorAutoBaseSewingTrial* iOther) const {
  if (_CapShells != iOther->_CapShells || _Zones.Size() != iOther->_Zones.Size()) return false;
  const ZorCellIndex others = IndexOf(iOther->_Zones);
  return std::ranges::all_of(_Zones, [&](const ZorAutoBaseZone* zone) { return IsIn(others, zone); });
}

// A zone is at the border when one of its links has no zone behind it or leads to a zone outside
// of this trial.
void ZorAutoBaseSewingTrial::GetBorderZones(Zones& oZones) const {
  oZones.Empty();
  const ZorCellIndex own = IndexOf(_Zones);
  for (ZorAutoBaseZone* const zone : _Zones) {
    bool isAtBorder = false;
    VisitLinks(zone, [&](const ZorAutoBaseLinkTrack*, const ZorAutoBaseZone* other) {
      isAtBorder = isAtBorder || !other || !IsIn(own, other);
    });
    if (isAtBorder) oZones.Append(zone);
  }
}

// The marks live on the zones themselves, so leftovers from elsewhere would hide zones from the
// collection, and its own must not remain behind.
void ZorAutoBaseSewingTrialsMaker::MakeTrials(ZorAutoBaseSewingTrials& ioTrials) {
  SetZonesGrouped(_Zones, false);
  CollectTrials(ioTrials);
  SetZonesGrouped(_Zones, false);
}

void ZorAutoBaseSewingTrialsMaker::SetZonesGrouped(const Zones& iZones, bool iAre) {
  for (ZorAutoBaseZone* const zone : iZones) zone->SetMark(iAre);
}

void ZorAutoBaseSewingTrialsMaker::AddTrial(const Zones& iZones, ZorAutoBaseSewingTrials& ioTrials) const {
  ioTrials.push_back(std::make_unique<ZorAutoBaseSewingTrial>(Oracle()));
  ioTrials.back()->SetZones(iZones);
}

// Walks from zone to zone until no link leads further. It neither reads nor sets marks; that is up
// to the callers. A start zone without sewing state gives a group with no zones.
ZorAutoBaseSewingTrialsMaker::Group ZorAutoBaseSewingTrialsMaker::CollectConnectedZones(ZorAutoBaseZone* iStart) const {
  Group group;
  ZorCellIndex known;
  std::vector<ZorAutoBaseZone*> open{iStart};
  while (!open.empty()) {
    ZorAutoBaseZone* const zone = open.back();
    open.pop_back();
    // A zone may be pushed by several neighbours before its turn comes, so it is checked again
    // here.
    if (!zone->GetSewingState() || !known.Add(zone)) continue;
    group.Zones.Append(zone);
    bool isEnd = false;
    VisitLinks(zone, [&](ZorAutoBaseLinkTrack* link, ZorAutoBaseZone* other) {
      // The walk doesn't cross a link that asks for a cap surface, even if there is a zone behind
      // it. CollectMeetingGroups goes on from there.
      if (!other || link->IsCapSurfaceRequested())
        isEnd = true;
      else if (!other->GetSewingState())
        group.IsComplete = false;
      else if (!IsIn(known, other))
        open.push_back(other);
    });
    if (isEnd) group.Ends.Append(zone);
  }
  return group;
}

void ZorAutoBaseConnectedSewingTrialsMaker::CollectTrials(ZorAutoBaseSewingTrials& ioTrials) {
  for (ZorAutoBaseZone* const zone : GetZones()) {
    if (!zone->GetSewingState() || zone->GetMark()) continue;
    const Group group = CollectConnectedZones(zone);
    // An incomplete group stays unmarked, so its other zones start the walk again.
    if (!group.IsComplete) continue;
    SetZonesGrouped(group.Zones, true);
    AddTrial(group.Zones, ioTrials);
  }
}

void ZorAutoBaseCompatibleSewingTrialsMaker::CollectTrials(ZorAutoBaseSewingTrials& ioTrials) {
  for (ZorAutoBaseZone* const start : GetZones()) {
    if (!start->GetSewingState() || start->GetMark()) continue;
    Zones zones = CollectMeetingGroups(start);
    // Runs over a copy because zones are removed on the way. Each test sees the removals made
    // before it.
    for (ZorAutoBaseZone* const zone : Zones(zones)) {
      if (!LacksPartner(zone, zones)) continue;
      ZorQelOutput::GetOut() << "  * Unresolved incompatibility\n";
      zones.Remove(zone);
    }
    if (zones.Size() > 0) AddTrial(zones, ioTrials);
  }
}

// Joins the complete groups that can be reached from the start across the ends of groups. One
// marked or excluded zone keeps its whole group out, and the search doesn't go on beyond that
// group.
Zones ZorAutoBaseCompatibleSewingTrialsMaker::CollectMeetingGroups(ZorAutoBaseZone* iStart) const {
  const ZorCellIndex excluded = IndexOf(_ExcludedZones);
  const auto isBarred = [&](const ZorAutoBaseZone* zone) { return zone->GetMark() || IsIn(excluded, zone); };
  Zones zones;
  std::vector<ZorAutoBaseZone*> open{iStart};
  while (!open.empty()) {
    ZorAutoBaseZone* const next = open.back();
    open.pop_back();
    if (next->GetMark()) continue;
    const Group group = CollectConnectedZones(next);
    if (group.IsComplete && std::ranges::none_of(group.Zones, isBarred)) {
      zones.Append(group.Zones);
      for (const ZorAutoBaseZone* const end : group.Ends)
        VisitLinks(end, [&](const ZorAutoBaseLinkTrack*, ZorAutoBaseZone* other) {
          if (other && !other->GetMark()) open.push_back(other);
        });
    }
    // Rejected groups are marked too. Otherwise they would be walked again from each neighbour,
    // and by CollectTrials.
    SetZonesGrouped(group.Zones, true);
  }
  return zones;
}
