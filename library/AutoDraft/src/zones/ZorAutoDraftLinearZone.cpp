/*
 * Cuts the strip held by a cut ribbon along the ground body and makes the kept piece the result of
 * a linear zone. The creator makes a zone for a bone, with one init per end, and the zone takes
 * its angles, mode and pulling direction from the tool of its draft couple. The zone's constructor
 * waits for the cut ribbon, then reduces the ground, cuts the strip, names the border edges as
 * geometric tracks and hands the body over. One journal runs through these steps, so the cut has
 * to come before whatever follows cells through it.
 */
#include "AutoDraft/ZorAutoDraftLinearZone.h"

#include "AutoBase/ZorAutoBaseGeoTrackKnowledge.h"
#include "AutoBase/ZorAutoBaseLinkTrack.h"
#include "AutoBase/ZorAutoBasePolyLineExtractTrack.h"
#include "AutoBase/ZorAutoBaseSkeleton.h"
#include "AutoBase/ZorAutoBaseUtilities.h"
#include "AutoDraft/ZorAutoDraftLinearZoneInit.h"
#include "AutoDraft/ZorAutoDraftPolyLineExtractCouple.h"
#include "AutoDraft/ZorAutoDraftPolyLineSupport.h"
#include "AutoDraft/ZorAutoDraftRibbon.h"
#include "AutoDraft/ZorAutoDraftTool.h"
#include "AutoDraft/ZorAutoDraftUtilities.h"
#include "DraftZoneTools.h"
#include "cut/ZorBodyChecker.h"
#include "stream/ZorQelVersionLevel.h"

using LinearZone = ZorAutoDraftLinearZone;
using LinearZoneConstructor = ZorAutoDraftLinearZoneConstructor;
using LinearZoneCreator = ZorAutoDraftLinearZoneCreator;

// Place 0 stands for end 1 and place 1 for end -1. CreateGeoTracks indexes its arrays by place, so
// changing the order here changes which end each entry belongs to.
static constexpr int signs[] = {1, -1};  // of ends, in the order of their places

const char* LinearZone::GetClassNameW() const { return "ZorAutoDraftLinearZone"; }
LinearZone* LinearZone::AsDraftLinearZone() { return this; }
void LinearZone::CreateDefaultConstructor() {
  auto* const constructor = new LinearZoneConstructor(Oracle());
  constructor->SetBuildableObject(this);
  SetConstructor(constructor);
}
// The draft couple and the tool are cached here, and the getters below fall back to their defaults
// while there is no tool. A null couple is ignored and leaves the present one in place.
void LinearZone::SetExtractCouple(ZorAutoBasePolyLineExtractCouple* iCouple) {
  if (!AreThere(iCouple)) return;
  ZorAutoBaseLinearZone::SetExtractCouple(iCouple);
  _DraftCouple = iCouple->AsDraftExtractCouple();
  if (AreThere(_DraftCouple)) _Tool = _DraftCouple->GetTool();
}
ZorAutoBaseLinearZoneInit* LinearZone::CreateInit(int iEnd) {
  auto* const init = new ZorAutoDraftLinearZoneInit(Oracle(), this, iEnd);
  SetLinearZoneInit(iEnd, init);
  // The ribbon learns of the init only if it is already set on the zone at this moment, so the cut
  // ribbon has to come before the inits.
  if (_CutRibbon) _CutRibbon->SetSideElement(iEnd, init);
  return init;
}
ZorAutoDraftRibbon* LinearZone::GetDraftRibbon() const { return AreThere(_CutRibbon) ? _CutRibbon->GetDraftRibbon() : nullptr; }
// Sides are 1 or -1; 0 tells that there is no draft couple, and the init's constructor fails on
// it.
int LinearZone::GetDraftSide() const { return AreThere(_DraftCouple) ? _DraftCouple->GetDraftSide() : 0; }

double LinearZone::GetDraftAngle() const { return AreThere(_Tool) ? _Tool->GetDraftAngle() : 0; }
double LinearZone::GetStoppingAngle() const { return AreThere(_Tool) ? _Tool->GetStoppingAngle() : 0; }
int LinearZone::GetMode() const { return AreThere(_Tool) ? _Tool->GetMode() : 1; }
// With a tool that drafts both sides, the support decides the sign: side -1 pulls against the
// tool's direction, other sides along it. The x axis is the answer when there is no tool, or when
// both sides are drafted and no draft support is found.
void LinearZone::GetPullingDirection(ZorMathVector& oDirection) const {
  oDirection = ZorMathVector(1, 0, 0);
  if (!AreThere(_Tool)) return;
  if (_Tool->IsBothSides()) {
    ZorAutoBasePolyLineSupport* const support = _DraftCouple ? _DraftCouple->GetDraftSupport() : nullptr;
    const ZorAutoDraftPolyLineSupport* const draftSupport = support ? support->AsDraftSupport() : nullptr;
    if (!AreThere(draftSupport)) return;
    if (draftSupport->GetSide() == -1) {
      oDirection = -_Tool->GetPullingDirection();
      return;
    }
  }
  oDirection = _Tool->GetPullingDirection();
}

const char* LinearZoneConstructor::GetClassNameW() const { return "ZorAutoDraftLinearZoneConstructor"; }
int LinearZoneConstructor::GetDisplayGroup() { return 10; }
// Without a ribbon the colour stays as the caller passed it in.
void LinearZoneConstructor::GetColor(ZorAutoBaseColor& ioColor) {
  ZorAutoDraftRibbon* const ribbon = _DraftZone ? _DraftZone->GetDraftRibbon() : nullptr;
  if (!AreThere(ribbon)) return;
  if (ribbon->AsNeutralRibbon())
    ioColor = {9, 15, 15, 1};
  else if (ribbon->AsReflectRibbon())
    ioColor = {10, 15, 10, 1};
  else
    ioColor = {15, 0, 0, 1};
}
void LinearZoneConstructor::SetBuildableObject(LinearZone* iZone) {
  ZorAutoBaseLinearZoneConstructor::SetBuildableObject(iZone);
  _DraftZone = iZone;
}
// Both side tracks get their constructors before the cut ribbon gets its own. Of these only the
// ribbon is declared here as something to wait for, since BuildZone reads its inside body.
void LinearZoneConstructor::SetExpectations() {
  if (!_DraftZone || !AreThere(_DraftZone->GetCutRibbon())) return;
  for (const int side : {-1, 1}) {
    ZorAutoBaseTrack* const track = _DraftZone->GetSideTrack(side);
    if (!track) return;
    track->CreateConstructor();
  }
  _DraftZone->GetCutRibbon()->CreateConstructor();
  SetExpecting(_DraftZone->GetCutRibbon());
  ZorAutoBaseLinearZoneConstructor::SetExpectations();
}

// One zone on its way.
struct LinearZoneConstructor::Run {
  ZorAutoBaseThreadContext* Context;
  int Side;  // that the strip hangs from
  ZorPersistentBody* Strip;
  // Not owned: first the support body's own geometry, later perhaps ReducedGround.
  ZorBody* Ground;
  // Filled by the split in CutStrip, then read to follow cells from the strip and the ground to
  // the new body.
  ZorHandle<ZorQelJournalList> Journal;
  // Owns the smaller ground that Ground then points to, so it has to live as long as the run.
  ZorTemporary<ZorBody> ReducedGround = nullptr;
};

// Null for a missing track, for a track of another kind and for one without a draft support.
static ZorAutoDraftPolyLineSupport* GetSupportOfTrack(ZorAutoBaseTrack* iTrack) {
  const ZorAutoBasePolyLineExtractTrack* const track = iTrack ? iTrack->AsPolyLineExtractTrack() : nullptr;
  return track && track->GetSupport() ? track->GetSupport()->AsDraftSupport() : nullptr;
}

// A face that the strip itself hangs from isn't ground, when there are others.
bool LinearZoneConstructor::ReduceGround(Run& ioRun) const {
  ZorAutoDraftRibbon* const ribbon = _DraftZone->GetDraftRibbon();
  // True without a change means that the whole ground is used; false means that something needed
  // is missing and the zone fails.
  if (!ribbon || !ribbon->AsReflectRibbon() ||
      !Oracle()->IsSwitchActive(ZorQelVersionLevel_AutoDraft_PolyLineSupportMinimization))
    return true;
  const ZorAutoBaseGeoTrack* const geoTrack = ribbon->GetGeoTrack(ioRun.Side == 1 ? 0 : 1);
  if (!AreThere(geoTrack)) return false;
  bool hasFreeEnd = false;
  for (const int end : signs) {
    const ZorAutoBaseLinkTrack* const link = _DraftZone->GetEndLinkTrack(end);
    if (!AreThere(link)) return false;
    hasFreeEnd = hasFreeEnd || !link->GetOppositeTrack();
  }
  // An open line with an end that has no opposite track keeps the whole ground.
  if (hasFreeEnd && !_DraftZone->GetDraftCouple()->IsClosed() && Oracle()->IsSwitchActive(ZorQelVersionLevel_AutoDraft_R19SP4))
    return true;
  const ZorListPtrZorFace all = ioRun.Ground->GetCells<ZorFace>();
  ZorListPtrZorFace left = all;
  ZorListPtrZorPersistentFace own;
  geoTrack->GetSideFaces(ioRun.Side, own);
  for (const ZorPersistentFace* const face : own) {
    if (!AreThere(face)) return false;
    left.Remove(face->GetFaceRepresentation(ioRun.Context, _DraftZone->GetDraftCouple()->GetSupportBody()));
  }
  // With 5 ground faces of which 2 are the strip's own, 3 are left and a smaller body is made. If
  // all 5 are its own, nothing would remain to cut with, and if none is, nothing changes, so both
  // cases keep the whole ground.
  if (left.Size() == 0 || left.Size() == all.Size()) return true;
  const ZorShell* const shell = GetOnlyShell(ioRun.Ground);
  if (!AreThere(shell)) return false;
  ioRun.ReducedGround.reset(MakeBodyOfFaces(shell, left));
  ioRun.Ground = ioRun.ReducedGround.get();
  return AreThere(ioRun.Ground);
}

// Above the ground where matter is added, below where it is taken away; the other way round for a strip beyond a parting.
ZorPersistentBody* LinearZoneConstructor::CutStrip(Run& ioRun) const {
  const ZorAutoBasePolyLineExtract* const extract = _DraftZone->GetExtractCouple()->GetExtract(-ioRun.Side);
  const ZorAutoDraftPolyLineSupport* const support = GetSupportOfTrack(_DraftZone->GetSideTrack(ioRun.Side));
  if (!AreThere(extract, support)) return nullptr;
  // Points count from 1, so 5 points give the 3rd, 4 give the 2nd and a single one gives itself.
  const ZorListPtr<ZorAutoBasePolyPoint> middle(extract->GetPolyPointAt((extract->GetNbPolyPoints() + 1) / 2));
  // The two conditions cancel out. Mode 1 with side 1 gives 4, mode -1 with side 1 gives 1, and
  // mode -1 with side -1 is back at 4.
  const int keep = (_DraftZone->GetMode() == -1) != (support->GetSide() == -1) ? 1 : 4;
  ZorTemporary<ZorBody> cut(ZorAutoDraftUtilities(Oracle()).SplitShellByIntersectionWire(
      ioRun.Strip->GetBody(ioRun.Context), ioRun.Ground, middle, ioRun.Journal, keep, 1));
  // The cut has to leave one connected shell. Several pieces, none at all or a twisted skin give
  // null, which makes the zone fail.
  const ZorShell* const shell = cut && cut->GetNumberOfDomains() == 1 ? GetOnlyShell(cut.get()) : nullptr;
  if (!shell || CheckTwistedSkin(shell, Oracle()->GetSoftwareConfiguration())) return nullptr;
  ZorPersistentBody* const body = MakePersistent(Oracle(), ioRun.Context, cut.release());
  body->Freeze();
  return body;
}

// Names the borders of the cut body. Each declaration stands for one border, and its knowledge
// tells from which older track or faces the edges come, by way of the journal. The side borders
// are required, while an end may be left out.
bool LinearZoneConstructor::CreateGeoTracks(const Run& iRun, ZorPersistentBody* ioBody) const {
  using Declaration = ZorAutoBaseGeoTrackDeclaration;
  using Knowledge = ZorAutoBaseGeoTrackFollowThroughJournalKnowledge;
  ZorAutoDraftCutRibbon* const cutRibbon = _DraftZone->GetCutRibbon();
  ZorAutoBaseGeoTrack* const upper = cutRibbon->GetSideGeoTrack(iRun.Side);
  const ZorAutoDraftPolyLineSupport* const ground = GetSupportOfTrack(_DraftZone->GetSideTrack(-iRun.Side));
  // The second relimiting body counts only when the ground support has side 0 and there are at
  // least two bodies; with side 1 and two bodies it is still the first.
  const int groundBody = ground && ground->GetSide() == 0 && _DraftZone->GetNbRelimitingBodies() >= 2 ? 2 : 1;
  ZorPersistentBody* const relimiting = _DraftZone->GetRelimitingBody(groundBody);
  if (!AreThere(upper, ground, relimiting)) return false;
  ZorTopJournalSpy spy(Oracle()->GetSoftwareConfiguration());
  // Restricts the spy to the one-dimensional cells of the cut body, as tracks run along edges.
  spy.SetLookedUpDimension(1);
  spy.SetCellsToTakeIntoAccount(ioBody->GetBody(iRun.Context)->GetCells(1));

  ZorAutoBaseGeoTrackCreator creator(Oracle(), ioBody, *iRun.Context);
  Declaration ofUpper(&creator, 1, 0), ofGround(&creator, 1, 0);
  Knowledge upperKnowledge(Oracle(), &ofUpper, &spy, iRun.Journal, iRun.Strip, upper);
  Knowledge groundKnowledge(Oracle(), &ofGround, &spy, iRun.Journal, ground->GetFaces(), relimiting, true);
  for (Declaration* const declaration : {&ofUpper, &ofGround}) creator.AddDeclaration(declaration);
  for (Knowledge* const knowledge : {&upperKnowledge, &groundKnowledge}) creator.AddKnowledge(knowledge);

  // Kept outside the loop because the creator gets plain pointers, which have to stay valid until
  // the tracks are created and given out.
  std::unique_ptr<Declaration> ofEnds[2];
  std::unique_ptr<Knowledge> endKnowledges[2];
  for (const int place : {0, 1}) {
    ZorAutoBaseGeoTrack* const end = cutRibbon->GetEndGeoTrack(signs[place]);
    ZorAutoBaseLinearZoneInit* const init = _DraftZone->GetLinearZoneInit(signs[place]);
    ZorPersistentBody* element = nullptr;
    ZorDomain* domain = nullptr;
    if (init) init->GetCuttingElement(element, domain);
    // An end whose init set no cutting element, such as a free end or a closed line, gets no
    // declaration.
    if (!end || !element) continue;
    ofEnds[place] = std::make_unique<Declaration>(&creator, 1, 0);
    endKnowledges[place] = std::make_unique<Knowledge>(Oracle(), ofEnds[place].get(), &spy, iRun.Journal, iRun.Strip, end);
    creator.AddDeclaration(ofEnds[place].get());
    creator.AddKnowledge(endKnowledges[place].get());
  }
  // The four borders form a ring only when both ends exist. For i = 0 and side 1 the call is
  // Link(end 1, upper), for side -1 it is Link(upper, end 1), so the ring turns the other way with
  // the side.
  if (ofEnds[0] && ofEnds[1]) {
    Declaration* const ring[] = {&ofUpper, ofEnds[0].get(), &ofGround, ofEnds[1].get(), &ofUpper};
    for (int i = 0; i < 4; ++i)
      if (iRun.Side == 1)
        Declaration::Link(ring[i + 1], ring[i]);
      else
        Declaration::Link(ring[i], ring[i + 1]);
  }
  if (!creator.CreateGeoTracks()) return false;
  // The cut body serves as reference and as body on both sides, since the new edges belong to it.
  const auto give = [&](const Declaration& declaration, ZorAutoBaseTrack* track) {
    ZorAutoBaseGeoTrack* const geoTrack = declaration.GetGeoTrack();
    geoTrack->SetReferenceBody(ioBody);
    for (const int side : signs) geoTrack->SetSideBody(side, ioBody);
    track->SetGeoTrack(geoTrack);
  };
  give(ofUpper, _DraftZone->GetSideTrack(iRun.Side));
  give(ofGround, _DraftZone->GetSideTrack(-iRun.Side));
  for (const int place : {0, 1})
    if (ofEnds[place]) give(*ofEnds[place], _DraftZone->GetEndLinkTrack(signs[place]));
  return true;
}

// Asks the end tracks for cap surfaces on the new shell. At an angle of 45 degrees and a skin
// height of 10, the length is 1 * 10 * 5 = 50 and the end length 10 * 0.2 = 2. A missing link ends
// the requests but doesn't make the zone fail.
void LinearZoneConstructor::RequestCaps(ZorPersistentShell* iShell) const {
  const double height = _DraftZone->GetDraftCouple()->GetSkinHeight();
  const double length = std::tan(_DraftZone->GetDraftAngle() * ZorDegreeToRadian) * height * 5;
  const int side = _DraftZone->GetDraftSide();
  for (const int end : signs) {
    ZorAutoBaseLinkTrack* const link = _DraftZone->GetEndLinkTrack(end);
    if (!AreThere(link)) return;
    link->SetCapSurfaceRequest(iShell, _DraftZone->GetMode() == 1 ? 1 : -1, length);
    if (Oracle()->IsSwitchActive(ZorQelVersionLevel_AutoDraft_PreProcessUpgrade)) link->SetEndLength(-end * side, height * 0.2);
  }
}

bool LinearZoneConstructor::BuildZone(ZorAutoBaseConstructionContext* iContext) {
  ZorAutoDraftPolyLineExtractCouple* const couple = _DraftZone ? _DraftZone->GetDraftCouple() : nullptr;
  ZorAutoDraftCutRibbon* const cutRibbon = _DraftZone ? _DraftZone->GetCutRibbon() : nullptr;
  if (!AreThere(couple, cutRibbon) || !AreThere(couple->GetSupportBody(), cutRibbon->GetInsideBody())) return false;
  ZorAutoBaseThreadContext* const context = iContext->GetThreadContext();
  Run run{context, couple->GetDraftSide(), cutRibbon->GetInsideBody(), couple->GetSupportBody()->GetBody(context),
          MakeJournal(Oracle())};
  // Has to come before CutStrip, as it may exchange the ground that the strip is cut with.
  if (!AreThere(run.Ground) || !ReduceGround(run)) return false;
  // The holder keeps the body through the early returns below, until release gives it to the zone.
  TemporaryDraftBody body(CutStrip(run));
  if (!body) return false;
  const ZorTopJournalSpy spy(Oracle()->GetSoftwareConfiguration());
  run.Strip->CreateCellsRepresentationFromJournal(context, body.get(), run.Journal, &spy);
  if (!CreateGeoTracks(run, body.get())) return false;
  ZorPersistentBody* const target = iContext->ReadConstructionBody();
  // Without a construction body there is nothing to merge and the zone goes on with its own body.
  if (target && !body->MergeBodyInto(context, target)) return false;
  ZorPersistentShell* const shell = body->CreatePersistentShell(context, 1);
  if (!AreThere(shell)) return false;
  // After this the holder is empty, so the body can be reached only through the zone.
  _DraftZone->SetResultBody(body.release());
  _DraftZone->SetPersistentShell(shell, GetDisplayGroup());
  _DraftZone->SetResultIndex(1);
  ZorAutoBaseColor color;
  GetColor(color);
  shell->SetColor(color);
  RequestCaps(shell);
  return true;
}

// Any false from BuildZone becomes a failure here; the journal argument isn't used, as the run
// makes its own.
void LinearZoneConstructor::Build(ZorAutoBaseConstructionContext* iContext, ZorPersistentCellsJournal*) {
  if (BuildZone(iContext))
    SetBuilt();
  else
    SetFailure();
}

// Takes only bones whose extract couple is of kind 6 or 7.
bool LinearZoneCreator::IsConcerned(ZorAutoBaseSkeletonElement* iElement) {
  const ZorAutoBaseSkeletonBone* const bone = iElement->AsBone();
  if (!bone || !AreThere(bone->GetExtractCouple())) return false;
  const int kind = bone->GetExtractCouple()->GetKind();
  return kind == 6 || kind == 7;
}
void LinearZoneCreator::AssignConstructor(ZorAutoBaseLinearZone* ioZone) { ioZone->CreateDefaultConstructor(); }

// Bodies, constructor and bone are connected before the inits are made, since each init refers
// back to the zone. If an init is missing, the call fails although the zone is already in the list
// and the bone marked as treated.
HRESULT LinearZoneCreator::CreateZones(ZorAutoBaseSkeletonElement* iElement, ZorListPtr<ZorAutoBaseZone>& ioZones,
                                       ZorListPtr<ZorAutoBaseTrack>& ioTracks, ZorListPtrZorAutoBaseBuildableObject& ioObjects) {
  ZorAutoBaseSkeletonBone* const bone = iElement->AsBone();
  ZorAutoBaseLinearZone* const zone = AreThere(bone) ? CreateLinearZone(bone, ioTracks, ioObjects) : nullptr;
  if (!AreThere(zone)) return E_FAIL;
  zone->SetRelimitingBodies(GetBodies());
  ioZones.Append(zone);
  AssignConstructor(zone);
  bone->SetLinearZone(zone);
  bone->SetTreated(true);
  for (const int end : {-1, 1}) {
    ZorAutoBaseLinearZoneInit* const init = zone->CreateInit(end);
    if (!AreThere(init)) return E_FAIL;
    ioObjects.Append(init);
    init->CreateConstructor();
  }
  return S_OK;
}
