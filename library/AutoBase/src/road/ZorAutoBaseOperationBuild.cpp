#include <algorithm>

#include "AutoBase/ZorAUTOOPDEBUG.h"
#include "AutoBase/ZorAutoBaseDressmaker.h"
#include "AutoBase/ZorAutoBaseOperation.h"
#include "AutoBase/ZorAutoBasePolyLineSupport.h"
#include "AutoBase/ZorAutoOpConstructionContext.h"
#include "AutoBase/ZorAutoTool.h"
#include "persistent/ZorAutoBaseObjectBuilder.h"
#include "persistent/ZorPersistentCellsJournal.h"
#include "stream/ZorQelThread.h"

// How zones get their surfaces, and these their place in the result.

using Operation = ZorAutoBaseOperation;

namespace {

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
  Build(*context, iJournal);
  Oracle()->CheckForInterruption();
  OnZonesBuilt(_Zones);
  if (ZorAUTOOPDEBUG::IsGroupSurfacesDebugEnabled()) return;
  Sew(iJournal);
  if (CanTreatRest()) TreatRest(iJournal);
  if (_ResultBody) context->GenerateWarnings(_ResultBody);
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

  const auto takeCreatedObjects = [&] {
    ZorListPtrZorAutoBaseBuildableObject created;
    builder.GetAllCreatedObjects(created);
    _BuildableObjects.Append(created);
  };
  try {
    BuilderThread thread(builder);
    ZorQelThread* const threads[] = {&thread};
    if (isOnThread)
      ZorQelThreadManager::MultiRun(threads, 1, 1);
    else
      builder.Run();
  } catch (...) {
    takeCreatedObjects();
    throw;
  }
  takeCreatedObjects();
  if (isOnThread) IncorporateZoneBodies();
}

void Operation::IncorporateZoneBodies() {
  if (!_ConstructionBody) return ZorQelnull();
  for (ZorAutoBaseZone* const zone : _Zones) {
    ZorPersistentBody* const body = zone->GetResultBody();
    if (!body) continue;
    if (!body->MergeBodyInto(Oracle()->RetrieveThreadContext(), _ConstructionBody, nullptr, zone->GetResultCells())) {
      Trace("#t: Couldn't incorporate #o into construction body", ZorListPtr<ZorTopRibObject>(zone));
      zone->SetDeactivated(true);
    }
    zone->ReleaseResultBody();
  }
}

void Operation::Sew(ZorPersistentCellsJournal* iJournal) {
  ZorAutoBaseDressmaker dressmaker(Oracle(), GetConstructionBody(), GetBodyToSewInto(), _Zones);
  _Tool->ConfigureDressmaker(&dressmaker);
  dressmaker.SetPersistentCellsJournal(iJournal);
  dressmaker.SetSewByConnectedGroups(_SewByConnectedGroups);
  dressmaker.SetClosedInput(IsClosedInputWithoutFreeBorders());
  dressmaker.SetWithoutCaps(CanTreatRest());

  ZorListPtr<ZorAutoBasePolyLineSupport> supports;
  for (const ZorAutoBaseZone* const zone : _Zones) {
    ZorListPtr<ZorAutoBaseTrack> tracks;
    zone->GetLaidDownTracks(tracks, supports);
  }
  for (ZorAutoBasePolyLineSupport* const support : supports)
    if (!IsSupportKeptOutOfSewing(support)) dressmaker.AddSupportFaces(support->GetFaces());
  dressmaker.Sew();
  SetResultBody(dressmaker.GetResultBody());
}
