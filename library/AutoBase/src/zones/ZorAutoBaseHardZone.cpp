/*
 * Holds what a zone among several tracks needs to be built: a cost estimate, a middle point, the
 * result faces and a default constructor that fills the zone. Connecting a track is passed on to
 * the track itself, so that its own kind decides what happens. The draft and fillet casts give
 * null here, and creation and failure are reported to the check data when there is any.
 */
#include "AutoBase/ZorAutoBaseHardZone.h"

#include "AutoBase/ZorAutoBaseHardZoneConstructor.h"
#include "AutoBase/ZorAutoBaseTrack.h"
#include "AutoBase/ZorVLXAutoBaseCheckData.h"

ZorAutoBaseHardZone::ZorAutoBaseHardZone(ZorTopOracle* iOracle, ZorAutoBaseHardZoneInit* iInit)
    : ZorAutoBaseZone(iOracle), _Init(iInit) {
  if (ZorVLXAutoBaseCheckData* const checkData = Oracle()->ReadCheckData()) checkData->AddCreatedHardZone();
}
ZorAutoBaseHardZone::~ZorAutoBaseHardZone() = default;
const char* ZorAutoBaseHardZone::GetClassNameW() const { return "ZorAutoBaseHardZone"; }

// Measured. Corners of three tracks are so cheap that the straight line is below zero there.
double ZorAutoBaseHardZone::GetBuildCostEstimation() {
  ZorListPtr<ZorAutoBaseTrack> tracks;
  GetTracks(tracks);
  // Three tracks give (2081.64 - 2322.66) * 100, about -24101, and four give about 45287, so a
  // caller must cope with a negative cost.
  return (tracks.Size() * 693.8815554 - 2322.655074) * 100.0;
}
void ZorAutoBaseHardZone::OnFailure() {
  if (ZorVLXAutoBaseCheckData* const checkData = Oracle()->ReadCheckData()) checkData->AddFailedHardZone();
}
bool ZorAutoBaseHardZone::EstimateMiddle(ZorMathPoint& oPoint) {
  ZorListPtr<ZorAutoBaseTrack> tracks;
  GetTracks(tracks);
  ZorMathVector sum;
  int count = 0;
  for (ZorAutoBaseTrack* const track : tracks) {
    ZorMathPoint middle;
    // Tracks without an estimate are left out of the mean rather than counted as the origin.
    if (!track->EstimateMiddle(middle)) continue;
    sum += middle - ZorMathPoint();
    ++count;
  }
  // With no estimate at all oPoint stays as it was, and the result is false.
  if (count > 0) oPoint = ZorMathPoint() + sum / count;
  return count > 0;
}
void ZorAutoBaseHardZone::GetDisplayColor(ZorAutoBaseColor& ioColor) { ioColor = {15, 0, 0}; }
const char* ZorAutoBaseHardZone::GetTypeName() { return "HardZone"; }
void ZorAutoBaseHardZone::GetResultFaces(ZorListPtrZorPersistentCell& oFaces) {
  oFaces.Empty();
  if (const ZorPersistentShell* const shell = GetPersistentShell()) oFaces.Append(shell->GetPersistentFaces());
}
void ZorAutoBaseHardZone::ConnectTrack(ZorAutoBaseTrack* iTrack, ZorAutoBaseTrack* iPrevious, ZorAutoBaseTrack* iNext,
                                       ZorListPtrZorAutoBaseBuildableObject& ioObjects) {
  iTrack->ConnectInHardZone(this, iPrevious, iNext, ioObjects);
}
ZorAutoBaseHardZone* ZorAutoBaseHardZone::AsHardZone() { return this; }
void ZorAutoBaseHardZone::CreateDefaultConstructor() {
  auto* const constructor = new ZorAutoBaseFillZoneConstructor(Oracle());
  constructor->SetBuildableObject(this);
  SetConstructor(constructor);
}
ZorAutoDraftHardZone* ZorAutoBaseHardZone::AsDraftHardZone() { return nullptr; }
ZorAutoFilletHardZone* ZorAutoBaseHardZone::AsFilletHardZone() { return nullptr; }

// Keeps a copy of the list, and a second call replaces the first.
void ZorAutoBaseHardZone::SetCrossingTracks(const ZorListPtr<ZorAutoBaseTrack>& iTracks) {
  _CrossingTracks = std::make_unique<ZorListPtr<ZorAutoBaseTrack>>(iTracks);
}
