/*
 * Turns the elements of a skeleton into zones by running the creators in list order, each one
 * getting only what the earlier ones left over. Once all creators have run, the corner vertices
 * are made for all zones, and only then are the tracks connected. The order of the creators
 * therefore decides which one gets an element that several could take.
 */
#include "AutoBase/ZorAutoBaseZoneCreatorSet.h"

#include "AutoBase/ZorAutoBaseSkeleton.h"
#include "AutoBase/ZorAutoBaseZone.h"
#include "AutoBase/ZorVLXAutoBaseCheckData.h"
#include "stream/ZorQelOutput.h"

using Set = ZorAutoBaseZoneCreatorSet;

bool Set::IsExcluded(ZorAutoBaseSkeletonElement*) { return false; }
void Set::SetBodyOfCreators(ZorPersistentBody* iBody) { SetBodyOfCreatorsDraft(iBody); }
void Set::SetBodyOfCreatorsDraft(const ZorListPtrZorPersistentBody& iBodies) {
  if (_Creators.Locate(nullptr)) return ZorQelnull();
  for (ZorAutoBaseSingleZoneCreator* const creator : _Creators) creator->SetBodies(iBodies);
}

void Set::CreateZones(const ZorAutoBaseSkeleton* iSkeleton, ZorListPtr<ZorAutoBaseZone>& ioZones,
                      ZorListPtr<ZorAutoBaseTrack>& ioTracks, ZorListPtrZorAutoBaseBuildableObject& ioObjects) {
  if (!iSkeleton || _Creators.Locate(nullptr)) return ZorQelnull();
  ZorQelOutput& output = ZorQelOutput::GetOut();
  output << "Creating zones from skeleton... \n";
  ZorListPtr<ZorAutoBaseSkeletonElement> remaining;
  iSkeleton->GetElements(remaining);
  for (ZorAutoBaseSkeletonElement* const element : remaining)
    if (!IsExcluded(element)) element->SetTreated(false);

  for (ZorAutoBaseSingleZoneCreator* const creator : _Creators) {
    if (!creator->IsEnabled()) continue;
    ZorListPtr<ZorAutoBaseSkeletonElement> left;
    for (ZorAutoBaseSkeletonElement* const element : remaining) {
      // Such elements don't go into left either, so later creators don't see them.
      if (element->IsTreated() || IsExcluded(element)) continue;
      if (!creator->IsConcerned(element)) {
        left.Append(element);
        continue;
      }
      // An element counts as taken even when its creation fails; no later creator gets a try at
      // it.
      const HRESULT status = creator->CreateZones(element, ioZones, ioTracks, ioObjects);
      const ZorAutoBaseSkeletonBone* const bone = status < 0 ? element->AsBone() : nullptr;
      ZorVLXAutoBaseCheckData* const checkData = Oracle()->ReadCheckData();
      if (bone && !bone->GetLinearZone() && checkData) checkData->AddFailedLinearZone();
    }
    if (left.Size() < remaining.Size())
      output << "  " << creator->GetClassNameW() << " created " << remaining.Size() - left.Size() << " instance(s)\n";
    remaining = left;
  }

  if (ioZones.Locate(nullptr)) return ZorQelnull();
  // This covers the zones that were in ioZones before the call as well.
  for (ZorAutoBaseZone* const zone : ioZones) zone->CreateTrackGeoVertices();
  ZorListPtrZorAutoBaseBuildableObject made;
  for (ZorAutoBaseZone* const zone : ioZones) zone->ConnectTracks(made);
  ioObjects.Append(made);
  output << "done.\n";
}
