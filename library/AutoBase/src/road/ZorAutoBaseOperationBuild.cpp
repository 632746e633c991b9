/*
 * Builds the surfaces of the zones in the construction body and sews them into the body that
 * GetBodyToSewInto names. BuildAndSew runs Build and FinishZones once, then measures the edges
 * that stayed untreated. If groups that were left out can be built after all, or zones at open
 * borders remain unsewn, it sews a second time and keeps that result only if less is left
 * untreated. Zone flags carry the state between these steps: deactivated zones are left out, and
 * sewn ones are recorded so that the first result can be restored.
 */
#include <algorithm>
#include <map>
#include <utility>

#include "../zones/ZoneTools.h"
#include "AutoBase/ZorAUTOOPDEBUG.h"
#include "AutoBase/ZorAutoBaseDressmaker.h"
#include "AutoBase/ZorAutoBaseOperation.h"
#include "AutoBase/ZorAutoBasePolyLineExtractTrack.h"
#include "AutoBase/ZorAutoBasePolyLineSupport.h"
#include "AutoBase/ZorAutoBasePolyPoint.h"
#include "AutoBase/ZorAutoBaseUtilities.h"
#include "AutoBase/ZorAutoOpConstructionContext.h"
#include "AutoBase/ZorAutoTool.h"
#include "AutoBase/ZorVLXAutoBaseCheckData.h"
#include "persistent/ZorAutoBaseObjectBuilder.h"
#include "persistent/ZorPersistentCellsJournal.h"
#include "stream/ZorQelThread.h"

// How zones get their surfaces, and these their place in the result.

using Operation = ZorAutoBaseOperation;

namespace {

// Keeps only a reference, so the builder must outlive the thread. In Build it is declared before
// the thread and is therefore destroyed after it.
class BuilderThread : public ZorQelThread {
 public:
  explicit BuilderThread(ZorAutoBaseObjectBuilder& ioBuilder) : _Builder(ioBuilder) {}
  int Run() override {
    _Builder.Run();
    return 0;
  }

 private:
  ZorAutoBaseObjectBuilder& _Builder;
};

}  // namespace

void Operation::BuildAndSew(ZorPersistentCellsJournal* iJournal) {
  const std::unique_ptr<ZorAutoOpConstructionContext> context =
      _Tool ? _Tool->CreateConstructionContext(Oracle()->RetrieveThreadContext()) : nullptr;
  if (!context) return ZorQelnull();
  OnZonesCreated(_Zones);
  // Read before anything is built, because later steps change which zones are deactivated. Both
  // measurements of the untreated edges thus depend on the same answer.
  const bool isAnyLeftOut = std::ranges::any_of(_Zones, &ZorAutoBaseZone::IsDeactivated);
  Build(*context, iJournal);
  FinishZones(iJournal);
  const auto findUntreated = [&] {
    ZorListPtrZorEdge edges;
    if (isAnyLeftOut || _HasFreeBorders) FindUntreated(edges);
    return edges;
  };
  const ZorListPtrZorEdge untreated = findUntreated();
  const double length = ZorAutoBaseUtilities::MeasureLength(untreated);
  // The borders are asked only when no whole group could be built, since either reason is enough
  // for a second sewing.
  if (length > 0 && (BuildWholeGroups(untreated, *context, iJournal) || IsAnyLeftAtBorders(untreated))) {
    // The result is taken out of the member first. Otherwise SetResultBody in the second sewing
    // would treat it as replaced and could remove it, and there would be nothing to go back to.
    TemporaryPersistentBody first(std::exchange(_ResultBody, nullptr));
    ZorListPtrZorAutoBaseZone sewn;
    for (ZorAutoBaseZone* const zone : _Zones) {
      // The flags of the first sewing are noted and cleared, so that the second one starts with
      // all zones unsewn.
      if (zone->IsSewn()) sewn.Append(zone);
      zone->SetSewn(false);
    }
    _SewsToBorders = true;
    ZorVLXAutoBaseCheckData* const checkData = Oracle()->ReadCheckData();
    // Negative counts are taken as 0. The counts read after the second sewing are added to these:
    // 2 sewings and then 3 make 5.
    const int sewings = checkData ? std::max(checkData->GetNumberOfSewings(), 0) : 0,
              successful = checkData ? std::max(checkData->GetNumberOfSuccessfulSewings(), 0) : 0;
    FinishZones(iJournal);
    if (checkData)
      checkData->SetNumberOfSewings(sewings + checkData->GetNumberOfSewings(),
                                    successful + checkData->GetNumberOfSuccessfulSewings());
    // The second result has to be strictly better. With a length of 10 left untreated at first, 4
    // keeps the new result, while 10 brings back the first one together with its sewn flags.
    if (!_ResultBody || ZorAutoBaseUtilities::MeasureLength(findUntreated()) >= length) {
      SetResultBody(first.release());
      for (ZorAutoBaseZone* const zone : _Zones) zone->SetSewn(false);
      for (ZorAutoBaseZone* const zone : sewn) zone->SetSewn(true);
      if (checkData) checkData->SetNumberOfSewedZones(sewn.Size(), _Zones.Size());
    }
  }
  if (_ResultBody) context->GenerateWarnings(_ResultBody);
  // Data is freed only here, because both builders keep it for zones that may be built or sewn
  // later.
  for (ZorAutoBaseBuildableObject* const object : _BuildableObjects)
    if (object) object->FreeUselessDataAfterConstruction();
}

void Operation::FinishZones(ZorPersistentCellsJournal* iJournal) {
  Oracle()->CheckForInterruption();
  OnZonesBuilt(_Zones);
  // In this debug mode nothing is sewn, so no result body is set here.
  if (ZorAUTOOPDEBUG::IsGroupSurfacesDebugEnabled()) return;
  Sew(iJournal);
  if (CanTreatRest() && !ZorAUTOOPDEBUG::IsNoSewingDebugEnabled()) TreatRest(iJournal);
}

// Whether one of the edges lies between the tracks of a zone.
static bool IsAnyWithin(const ZorListPtrZorEdge& iEdges, const ZorListPtrZorAutoBaseZone& iZones) {
  // The tracks are represented by a box around their points, and an edge counts as soon as its own
  // box meets that one. Tracks that don't lie on polyline extracts add no points.
  return std::ranges::any_of(iZones, [&](const ZorAutoBaseZone* iZone) {
    ZorListPtr<ZorAutoBaseTrack> tracks;
    iZone->GetTracks(tracks);
    ZorMathBox box;
    for (ZorAutoBaseTrack* const track : tracks) {
      ZorListPtr<ZorAutoBasePolyPoint> points;
      if (const ZorAutoBasePolyLineExtractTrack* const onExtracts = track->AsPolyLineExtractTrack())
        onExtracts->GetPolyPoints(points);
      for (const ZorAutoBasePolyPoint* const point : points) {
        ZorMathPoint place;
        point->GetPoint(place);
        box.AddInside(place);
      }
    }
    return std::ranges::any_of(iEdges, [&](const ZorEdge* iEdge) { return box.IsIntersecting(iEdge->GetBoundingBox(), 0); });
  });
}

// Zones that end at the border of a skin, and those that hang together with them.
bool Operation::IsAnyLeftAtBorders(const ZorListPtrZorEdge& iUntreated) const {
  ZorListPtrZorAutoBaseZone left;
  for (ZorAutoBaseZone* const zone : _Zones)
    if (_HasFreeBorders && !zone->IsSewn() && !zone->IsDeactivated()) left.Append(zone);
  return IsAnyWithin(iUntreated, left);
}

// Of the zones that were left out, beside what is untreated. A group with a zone that can't be built isn't sewn in the end: what
// is left of it needs no building, so corners come first, which fail most. False when there is none.
bool Operation::BuildWholeGroups(const ZorListPtrZorEdge& iUntreated, ZorAutoOpConstructionContext& ioContext,
                                 ZorPersistentCellsJournal* iJournal) {
  std::vector<ZorListPtrZorAutoBaseZone> groups;
  std::map<const ZorAutoBaseBuildableObject*, std::size_t> groupOf;
  ZorListPtrZorAutoBaseZone zones;
  for (ZorAutoBaseZone* const start : _Zones) {
    if (!start->IsDeactivated()) continue;
    ZorListPtrZorAutoBaseZone group;  // none for one that was reached before
    start->GetConnectedZones(group, false);
    if (!IsAnyWithin(iUntreated, group)) continue;
    // The size before the push is the index that the group is about to get, so the first group has
    // index 0. The map is filled before the group is moved away.
    for (const ZorAutoBaseZone* const zone : group) groupOf[zone] = groups.size();
    zones.Append(group);
    groups.push_back(std::move(group));
  }
  // Clears the marks of all zones, so that a later search for connected zones starts afresh.
  for (ZorAutoBaseZone* const zone : _Zones) zone->SetMark(false);
  // Zones that aren't linear come first; within both parts the order stays as found.
  std::ranges::stable_partition(zones, [](ZorAutoBaseZone* iZone) { return !iZone->AsLinearZone(); });

  // Reads the status anew at each call, so a failure during the run also counts for the zones of
  // that group that are asked about afterwards.
  const auto isWhole = [&](std::size_t iGroup) {
    return std::ranges::none_of(groups[iGroup],
                                [](const ZorAutoBaseZone* iZone) { return iZone->GetStatus() == ZorAutoFilletFailed; });
  };
  ZorAutoBaseObjectBuilder builder(Oracle(), &ioContext);
  ZorRawCollint sizes;
  sizes.Append(zones.Size());
  builder.AppendObjects(zones, sizes);
  builder.SetFilter([&](const ZorAutoBaseBuildableObject* iObject) {
    const auto known = groupOf.find(iObject);
    // Objects outside the groups pass the filter, since zones may depend on them.
    return known == groupOf.end() || isWhole(known->second);
  });
  builder.SetPersistentCellsJournal(iJournal);
  builder.KeepConstructionData();
  builder.Run();
  TakeCreatedObjects(builder);
  bool isAny = false;
  for (std::size_t i = 0; i < groups.size(); ++i) {
    const bool isBuilt = groups[i].Size() > 0 && isWhole(i);
    // All zones of a group get the same state. If one of three has failed, all three are
    // deactivated, including those that were built.
    for (ZorAutoBaseZone* const zone : groups[i]) zone->SetDeactivated(!isBuilt);
    isAny = isAny || isBuilt;
  }
  return isAny;
}

// A context tells all that were ever made in it.
void Operation::TakeCreatedObjects(const ZorAutoBaseObjectBuilder& iBuilder) {
  ZorListPtrZorAutoBaseBuildableObject created;
  iBuilder.GetAllCreatedObjects(created);
  // Objects already in the list are taken out first, because the destructor deletes each entry and
  // a duplicate would be deleted twice. With A and B in the list and A, B, C created, only C is
  // added.
  created.Remove(_BuildableObjects);
  _BuildableObjects.Append(created);
}

// The list as it is, without those that the sewing can do without. Groups may become empty.
void Operation::SelectObjectsToBuild(ZorListPtrZorAutoBaseBuildableObject& oObjects, ZorRawCollint& oGroupSizes) const {
  if (std::ranges::any_of(_Zones, &ZorAutoBaseZone::IsDeactivated)) {  // the others bring along what they wait for
    for (ZorAutoBaseZone* const zone : _Zones)
      if (!zone->IsDeactivated()) oObjects.Append(zone);
    oGroupSizes.Append(oObjects.Size());
    return;
  }
  int place = 0;
  // Sizes 2 and 3 mean objects 1 to 2 and 3 to 5. If object 4 isn't needed, the sizes returned are
  // 2 and 2. A null entry ends its group, but the place still moves on by the full size, so the
  // next group starts where it should.
  for (const int size : _GroupSizes) {
    const int before = oObjects.Size();
    for (int i = 1; i <= size; i++) {
      ZorAutoBaseBuildableObject* const object = _BuildableObjects[place + i];
      if (!object) {
        ZorQelnull();
        break;
      }
      if (ZorAUTOOPDEBUG::IsInBuildOnlyMode() || object->IsNeededForSewing()) oObjects.Append(object);
    }
    oGroupSizes.Append(oObjects.Size() - before);
    place += size;
  }
}

// On a thread of its own the builder knows no construction body: each zone keeps what is built for it until the thread has ended.
void Operation::Build(ZorAutoOpConstructionContext& ioContext, ZorPersistentCellsJournal* iJournal) {
  const bool isOnThread = ZorAUTOOPDEBUG::IsMultiThreadEnabled();
  ZorListPtrZorAutoBaseBuildableObject objects;
  ZorRawCollint groupSizes;
  if (isOnThread) {
    // On a thread the whole list goes in as a single group, without the selection made below.
    objects = _BuildableObjects;
    groupSizes.Append(objects.Size());
  } else {
    SelectObjectsToBuild(objects, groupSizes);
    ioContext.SetConstructionBody(_ConstructionBody);
  }
  ZorAutoBaseObjectBuilder builder(Oracle(), &ioContext);
  builder.AppendObjects(objects, groupSizes);
  builder.SetObjectsForBuildCostComputation(_BuildableObjects);
  builder.SetPersistentCellsJournal(iJournal);
  builder.SetProgressBar(Oracle()->ReadProgressBar(), -4);
  builder.KeepConstructionData();  // zones that are left out may have their turn yet

  try {
    BuilderThread thread(builder);
    ZorQelThread* const threads[] = {&thread};
    if (isOnThread)
      ZorQelThreadManager::MultiRun(threads, 1, 1);
    else
      builder.Run();
  } catch (...) {
    // Objects made before the failure are taken over here too, so that the operation deletes them
    // in the end.
    TakeCreatedObjects(builder);
    throw;
  }
  TakeCreatedObjects(builder);
  // Must wait until the thread has ended, as only then are the bodies of the zones complete.
  if (isOnThread) IncorporateZoneBodies();
}

void Operation::IncorporateZoneBodies() {
  if (!_ConstructionBody) return ZorQelnull();
  for (ZorAutoBaseZone* const zone : _Zones) {
    ZorPersistentBody* const body = zone->GetResultBody();
    if (!body) continue;
    // A zone whose body can't be merged is deactivated and the others carry on. Its own body is
    // released either way, and zones without one are skipped.
    if (!body->MergeBodyInto(Oracle()->RetrieveThreadContext(), _ConstructionBody, nullptr, zone->GetResultCells())) {
      Trace("#t: Couldn't incorporate #o into construction body", ZorListPtr<ZorTopRibObject>(zone));
      zone->SetDeactivated(true);
    }
    zone->ReleaseResultBody();
  }
}

void Operation::Sew(ZorPersistentCellsJournal* iJournal) {
  // The construction body must hold the surfaces of the zones by now, so Build comes before this.
  ZorAutoBaseDressmaker dressmaker(Oracle(), GetConstructionBody(), GetBodyToSewInto(), _Zones);
  _Tool->ConfigureDressmaker(&dressmaker);
  dressmaker.SetPersistentCellsJournal(iJournal);
  dressmaker.SetSewByConnectedGroups(_SewByConnectedGroups);
  dressmaker.SetClosedInput(IsClosedInputWithoutFreeBorders());
  dressmaker.SetWithoutCaps(CanTreatRest(), _SewsToBorders);

  ZorListPtr<ZorAutoBasePolyLineSupport> supports;
  for (const ZorAutoBaseZone* const zone : _Zones) {
    ZorListPtr<ZorAutoBaseTrack> tracks;
    // The list of tracks is new for each zone, while the supports of all zones gather in one list.
    zone->GetLaidDownTracks(tracks, supports);
  }
  for (ZorAutoBasePolyLineSupport* const support : supports)
    if (!IsSupportKeptOutOfSewing(support)) dressmaker.AddSupportFaces(support->GetFaces());
  // Journal, options and support faces have to be set before this call. Its result replaces the
  // former one, which is removed unless it is the input body or held.
  dressmaker.Sew();
  SetResultBody(dressmaker.GetResultBody());
}
