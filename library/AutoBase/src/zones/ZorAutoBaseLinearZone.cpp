/*
 * Implements a zone bounded by two side tracks and two end link tracks, whose parts are addressed
 * by the signs 1 and -1. SetExtractCouple has to come before SetTracks, which joins the four
 * tracks into a loop. Queries about neighbours and free ends then read these tracks. The remaining
 * code chooses a constructor, finds the body and shell the zone works on, and supplies setback
 * laws.
 */
#include "AutoBase/ZorAutoBaseLinearZone.h"

#include "AutoBase/ZorAutoBaseLinearZoneConstructor.h"
#include "AutoBase/ZorAutoBaseLinearZoneInit.h"
#include "AutoBase/ZorAutoBaseLinkTrack.h"
#include "AutoBase/ZorAutoBasePolyLineExtractCouple.h"
#include "AutoBase/ZorAutoBasePolyLineExtractTrack.h"
#include "AutoBase/ZorAutoBasePolyPoint.h"
#include "AutoBase/ZorVLXAutoBaseCheckData.h"
#include "geometry/ZorLaw.h"
#include "stream/ZorQelVersionLevel.h"
#include "topology/ZorTopTools.h"

namespace {

// One pointer shared by all linear zones, null until RegisterTritangentMaker sets it; a later call
// replaces it.
ZorAutoBaseLinearZone::TritangentMaker tritangentMaker = nullptr;

// The place of +1 or -1 in what is kept for both; null reported and -1 for anything else.
int PlaceOf(int iSign) {
  // 1 gives place 0 and -1 gives place 1. Callers have to test for a negative place before they
  // index an array with it.
  if (iSign == 1 || iSign == -1) return iSign > 0 ? 0 : 1;
  ZorQelnull();
  return -1;
}

}  // namespace

ZorAutoBaseLinearZone::ZorAutoBaseLinearZone(ZorTopOracle* iOracle) : ZorAutoBaseHardZone(iOracle, nullptr) {
  ZorVLXAutoBaseCheckData* const checkData = Oracle()->ReadCheckData();
  // Counting is optional; without check data the zone is made all the same.
  if (!checkData) return;
  checkData->AddCreatedLinearZone();
  checkData->RemoveCreatedHardZone();  // as which its base has counted it
}
ZorAutoBaseLinearZone::~ZorAutoBaseLinearZone() = default;
const char* ZorAutoBaseLinearZone::GetClassNameW() const { return "ZorAutoBaseLinearZone"; }

void ZorAutoBaseLinearZone::OnFailure() {
  if (ZorVLXAutoBaseCheckData* const checkData = Oracle()->ReadCheckData()) checkData->AddFailedLinearZone();
}
bool ZorAutoBaseLinearZone::IsLinear() { return true; }
void ZorAutoBaseLinearZone::GetDisplayColor(ZorAutoBaseColor& ioColor) {
  const ZorAutoBasePolyLineExtractCouple* const couple = GetExtractCouple();
  if (!couple) return;
  switch (couple->GetKind()) {
    case 1:
      ioColor = {0, 15, 0};
      break;
    case 2:
      ioColor = {15, 15, 0};
      break;
    case 3:
      ioColor = {0, 15, 15};
      break;
    case 4:
      ioColor = {15, 0, 15};
      break;
    default:
      // Kind 5 ends up here too, along with values outside 1 to 4.
      ioColor = {};
  }
}
bool ZorAutoBaseLinearZone::IsFreeEnd(ZorAutoBaseTrack* iTrack, int iDirection) {
  if (!iTrack || (iTrack != _SideTracks[0] && iTrack != _SideTracks[1])) {
    ZorQelnull();
    return false;
  }
  // The sides run round the zone in opposite senses: the plus side ends at the plus link, where
  // the minus side starts. So the plus side with direction 1 and the minus side with direction -1
  // both lead to place 0, the other two cases to place 1.
  const ZorAutoBaseLinkTrack* const link = _EndLinkTracks[iTrack == GetSideTrack(iDirection) ? 0 : 1];
  // A missing link track does not make a free end; the link must exist and have nothing opposite.
  return link && !link->GetOppositeTrack();
}
void ZorAutoBaseLinearZone::GetResultFaces(ZorListPtrZorPersistentCell& oFaces) { oFaces = _ResultFaces; }
void ZorAutoBaseLinearZone::ConnectTrack(ZorAutoBaseTrack* iTrack, ZorAutoBaseTrack* iPrevious, ZorAutoBaseTrack* iNext,
                                         ZorListPtrZorAutoBaseBuildableObject& ioObjects) {
  iTrack->ConnectInLinearZone(this, iPrevious, iNext, ioObjects);
}
ZorAutoBaseLinearZone* ZorAutoBaseLinearZone::AsLinearZone() { return this; }

void ZorAutoBaseLinearZone::CreateDefaultConstructor() {
  const ZorAutoBasePolyLineExtractCouple* const couple = GetExtractCouple();
  if (!couple) return;
  // Kind 5 gets no blend constructor but goes straight to failure. Without a couple no constructor
  // is set here at all.
  if (couple->GetKind() == 5) return UseFailureConstructor();
  auto* const constructor = new ZorAutoBaseBlendLinearZoneConstructor(Oracle());
  constructor->SetBuildableObject(this);
  SetConstructor(constructor);
}
void ZorAutoBaseLinearZone::RegisterTritangentMaker(TritangentMaker iMaker) { tritangentMaker = iMaker; }
void ZorAutoBaseLinearZone::CreateTritangentConstructor(ZorOracleObject* iShellData, bool iForceSecondVariant) {
  if (!tritangentMaker) return UseFailureConstructor();  // as one that finds no way: the others still get theirs
  // Either the caller or oracle switch 1 can ask for the second variant.
  SetConstructor(tritangentMaker(this, iShellData, iForceSecondVariant || Oracle()->IsOracleSwitchActive(1)));
}

// Needs all four tracks and the extract couple; if one is missing it is reported and the zone
// stays as it was.
void ZorAutoBaseLinearZone::SetTracks(ZorAutoBaseTrack* iSidePlus, ZorAutoBaseTrack* iSideMinus, ZorAutoBaseLinkTrack* iLinkPlus,
                                      ZorAutoBaseLinkTrack* iLinkMinus) {
  if (!iSidePlus || !iSideMinus || !iLinkPlus || !iLinkMinus || !_ExtractCouple) return ZorQelnull();
  _SideTracks[0] = iSidePlus;
  _SideTracks[1] = iSideMinus;
  _EndLinkTracks[0] = iLinkPlus;
  _EndLinkTracks[1] = iLinkMinus;
  iLinkPlus->CreateConstructor();
  iLinkMinus->CreateConstructor();
  // A closed zone runs into itself, so its two end links become each other's opposite and
  // IsFreeEnd is false at both ends.
  if (_ExtractCouple->IsClosed()) {
    iLinkPlus->SetOppositeTrack(iLinkMinus);
    iLinkMinus->SetOppositeTrack(iLinkPlus);
  }
  // Each link spans from the end vertex of the side before it to the start vertex of the side
  // after it, which closes the loop.
  iLinkPlus->SetVertices(iSidePlus->GetEndVertex(), iSideMinus->GetStartVertex());
  iLinkMinus->SetVertices(iSideMinus->GetEndVertex(), iSidePlus->GetStartVertex());
  // Tracks are added in their order round the loop: plus side, plus link, minus side, minus link.
  // The casts give the braced list a single element type.
  for (ZorAutoBaseTrack* const track :
       {iSidePlus, static_cast<ZorAutoBaseTrack*>(iLinkPlus), iSideMinus, static_cast<ZorAutoBaseTrack*>(iLinkMinus)})
    AddTrack(track, 1);
}
void ZorAutoBaseLinearZone::SetExtractCouple(ZorAutoBasePolyLineExtractCouple* iCouple) {
  // Resetting an owning pointer to the object it already holds would release that object, so the
  // same couple is left alone.
  if (iCouple != _ExtractCouple.get()) _ExtractCouple.reset(iCouple);
}
ZorAutoBasePolyLineExtractCouple* ZorAutoBaseLinearZone::GetExtractCouple() const {
  if (!_ExtractCouple) ZorQelnull();
  return _ExtractCouple.get();
}

ZorAutoBaseTrack* ZorAutoBaseLinearZone::GetSideTrack(int iSide) const {
  const int place = PlaceOf(iSide);
  if (place < 0) return nullptr;
  // A missing side track is reported, whereas GetEndLinkTrack below returns a missing link as null
  // without a report.
  if (!_SideTracks[place]) ZorQelnull();
  return _SideTracks[place];
}
ZorAutoBaseLinkTrack* ZorAutoBaseLinearZone::GetEndLinkTrack(int iEnd) const {
  const int place = PlaceOf(iEnd);
  return place < 0 ? nullptr : _EndLinkTracks[place];
}
// Turns a link track back into its end, 1 or -1. A null or foreign track is an internal error, so
// callers must pass one of this zone's own links.
int ZorAutoBaseLinearZone::GetEndOfLinkTrack(const ZorAutoBaseLinkTrack* iTrack) const {
  for (const int end : {1, -1})
    if (iTrack && GetEndLinkTrack(end) == iTrack) return end;
  AutoFilletInternalError();
}
ZorAutoBaseLinearZoneInit* ZorAutoBaseLinearZone::GetLinearZoneInit(int iEnd) const {
  const int place = PlaceOf(iEnd);
  return place < 0 ? nullptr : _Inits[place];
}
ZorAutoBaseZone* ZorAutoBaseLinearZone::GetNeighbourZone(int iEnd) const {
  const ZorAutoBaseLinkTrack* const link = GetEndLinkTrack(iEnd);
  if (link) return link->GetOtherZone(this);
  ZorQelnull();
  return nullptr;
}
int ZorAutoBaseLinearZone::GetEndTowardsZone(const ZorAutoBaseZone* iZone) const {
  // End 1 is tried first, so it is the answer when both ends lead to the same zone.
  for (const int end : {1, -1})
    if (iZone && GetNeighbourZone(end) == iZone) return end;
  AutoFilletInternalError();
}
bool ZorAutoBaseLinearZone::HasExtremityAtEnd(int iEnd) const {
  const ZorAutoBasePolyLineExtractCouple* const couple = GetExtractCouple();
  if (!couple || PlaceOf(iEnd) < 0) return false;
  const ZorAutoBasePolyPoint* const first = couple->GetExtremityPoint(1, iEnd);
  // The sign of the end is turned round for side -1 because that side runs the other way; both
  // points then lie at the same end of the zone.
  const ZorAutoBasePolyPoint* const second = couple->GetExtremityPoint(-1, -iEnd);
  // One extremity on either side is enough, but both points have to be there.
  if (first && second) return first->IsExtremity() || second->IsExtremity();
  ZorQelnull();
  return false;
}

ZorPersistentBody* ZorAutoBaseLinearZone::GetRelimitingBody(int iPosition) {
  ZorPersistentBody* const body = _RelimitingBodies.GetOrNull(iPosition);
  if (!body) ZorQelnull();
  return body;
}
void ZorAutoBaseLinearZone::AddRelimitingBody(ZorPersistentBody* iBody) {
  // There is room for one body only: a second is reported and the first stays.
  if (_RelimitingBodies.Size() > 0) return ZorQelnull();
  _RelimitingBodies.Append(iBody);
}
// A body set by AddRelimitingBody wins. Otherwise both side tracks must run along poly-lines of
// the same body; two different bodies, or a side that is no extract track, give a reported null. A
// missing side track gives null without a report.
ZorPersistentBody* ZorAutoBaseLinearZone::GetSingleRelimitingBody() {
  if (_RelimitingBodies.Size() > 0) return _RelimitingBodies.Size() == 1 ? _RelimitingBodies[1] : nullptr;
  ZorPersistentBody* bodies[2] = {};
  for (const int place : {0, 1}) {
    if (!_SideTracks[place]) return nullptr;
    if (const ZorAutoBasePolyLineExtractTrack* const track = _SideTracks[place]->AsPolyLineExtractTrack())
      bodies[place] = track->GetBody();
  }
  if (bodies[0] && bodies[0] == bodies[1]) return bodies[0];
  ZorQelnull();
  return nullptr;
}
ZorShell* ZorAutoBaseLinearZone::GetShellInBody(const ZorPersistentBody* iBody) const {
  const ZorPersistentShell* const shell = GetPersistentShell();
  if (!shell || !iBody) {
    ZorQelnull();
    return nullptr;
  }
  const ZorAutoBaseThreadContext* const context = Oracle()->RetrieveThreadContext();
  // The first face of the persistent shell that is represented in the body leads to the shell
  // wanted. If no face is found there, that is an internal error and not a null result.
  for (const ZorPersistentFace* const face : shell->GetPersistentFaces())
    if (const ZorFace* const found = face->GetFaceRepresentation(context, iBody))
      return ZorTopTools::GetShell(iBody->GetBody(context), found);
  AutoFilletInternalError();
}

// Callers use this answer as a type test: AnalyseJointsConvexity treats a corner as unusable when
// an arriving zone returns null.
ZorAutoFilletBitangentLinearZone* ZorAutoBaseLinearZone::AsBitangentLinearZone() { return nullptr; }
ZorAutoDraftLinearZone* ZorAutoBaseLinearZone::AsDraftLinearZone() { return nullptr; }
ZorAutoBaseLinearZoneInit* ZorAutoBaseLinearZone::CreateInit(int iEnd) {
  auto* const init = new ZorAutoBaseLinearZoneInit(Oracle(), this, iEnd);
  // Recorded under its end, so that GetLinearZoneInit can find it when the hard zone looks for its
  // neighbours.
  SetLinearZoneInit(iEnd, init);
  return init;
}
void ZorAutoBaseLinearZone::GetSetbackLaws(ZorAutoBaseThreadContext* iContext, ZorListPtr<ZorLaw>& oLaws, int iSide) {
  const double factor = GetSetbackFactor(iSide);
  ZorListVal<ZorMathPoint2D> pairs;
  // The factor is the same at parameters 0 and 1, so the law has equal values at both ends, for
  // instance (0, 1) and (1, 1) with the automatic setback switch off.
  for (const double parameter : {0.0, 1.0}) pairs.Append({parameter, factor});
  oLaws = iContext->GetFactory()->CreateLaw(pairs);
}
void ZorAutoBaseLinearZone::GetOptionalLaws(ZorAutoBaseThreadContext*, ZorListPtr<ZorLaw>& oLaws) {
  oLaws.Empty();
  // The result is a list with one null entry and not an empty list, so its size is 1.
  oLaws.Append(nullptr);
}
bool ZorAutoBaseLinearZone::IsConstructible() { return true; }
// The side has no influence here: both get the square root of 2 with the switch on and 1 with it
// off.
double ZorAutoBaseLinearZone::GetSetbackFactor(int) {
  return Oracle()->IsSwitchActive(ZorQelVersionLevel_AutoFillet_AutomaticSetback) ? ZorSQRT2 : 1.0;
}
bool ZorAutoBaseLinearZone::IsRelimitedByInputBody() { return false; }

void ZorAutoBaseLinearZone::SetEndFlag1(int iEnd, bool iIs) {
  // A sign other than 1 or -1 is reported by PlaceOf and changes no flag; the getters answer false
  // for it.
  if (const int place = PlaceOf(iEnd); place >= 0) _EndFlag1[place] = iIs;
}
bool ZorAutoBaseLinearZone::GetEndFlag1(int iEnd) const {
  const int place = PlaceOf(iEnd);
  return place >= 0 && _EndFlag1[place];
}
void ZorAutoBaseLinearZone::SetEndFlag2(int iEnd, bool iIs) {
  if (const int place = PlaceOf(iEnd); place >= 0) _EndFlag2[place] = iIs;
}
bool ZorAutoBaseLinearZone::GetEndFlag2(int iEnd) const {
  const int place = PlaceOf(iEnd);
  return place >= 0 && _EndFlag2[place];
}
