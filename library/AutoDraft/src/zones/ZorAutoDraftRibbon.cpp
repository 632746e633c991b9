/*
 * Builds a draft strip as a persistent body with numbered border tracks. Compute drives the work:
 * it refreshes the input from the linear zone, drafts the strip, finds its tracks and at last
 * reports its faces to the cells journal. The kinds of ribbon differ in the bodies they prepare
 * for the drafting and in the domain type they ask for. A ribbon made from a tool and a section
 * has no zone and works with the values it was given.
 */
#include "AutoDraft/ZorAutoDraftRibbon.h"

#include "AutoBase/ZorAutoBaseCutEngineConstructor.h"
#include "AutoBase/ZorAutoBaseGeoTrackKnowledge.h"
#include "AutoBase/ZorAutoBasePolyLineExtractTrack.h"
#include "AutoBase/ZorAutoBasePolyLineSupport.h"
#include "AutoBase/ZorAutoBasePolyPoint.h"
#include "AutoDraft/ZorAutoDraftHardZone.h"
#include "AutoDraft/ZorAutoDraftLinearZone.h"
#include "AutoDraft/ZorAutoDraftLinearZoneInit.h"
#include "AutoDraft/ZorAutoDraftPolyLineExtractCouple.h"
#include "AutoDraft/ZorAutoDraftRibbonDrafter.h"
#include "AutoDraft/ZorAutoDraftTool.h"
#include "DraftZoneTools.h"
#include "persistent/ZorPersistentCellsJournal.h"
#include "search/ZorBodySearch.h"
#include "stream/ZorQelVersionLevel.h"
#include "system/ZorEnvironment.h"

using Ribbon = ZorAutoDraftRibbon;
using NeutralRibbon = ZorAutoDraftNeutralRibbon;
using ReflectRibbon = ZorAutoDraftReflectRibbon;
using SlaveNeutralRibbon = ZorAutoDraftSlaveNeutralRibbon;
using CutRibbon = ZorAutoDraftCutRibbon;

// The environment is read at the first call, so a later change of the variable has no effect.
// Value 1 turns on surface heights, value 2 the detection of twists against the parting.
int Ribbon::GetUntwistSwitch() {
  static const int value = ZorMathDebug::_integerGetEnv("Hix_AUTODRAFT_UNTWIST");
  return value;
}

// What a ribbon of a linear zone learns from it.
struct Ribbon::ZoneData {
  ZorAutomaticDraftContext::SurfaceHeights Heights;
  ZorPersistentBody* Parting = nullptr;  // for the detection of twists
  // Negative, so that the maximum in Draft keeps the ribbon's own height when no corner asks for
  // more.
  double SkinHeight = -1;
};

Ribbon::ZorAutoDraftRibbon(ZorTopOracle* iOracle, ZorAutoDraftLinearZone* iZone)
    : ZorAutoBaseRibbon(iOracle),
      _DraftAngle(iZone->GetDraftAngle()),
      _StoppingAngle(iZone->GetStoppingAngle()),
      _Mode(iZone->GetMode()),
      _LinearZone(iZone) {
  iZone->GetPullingDirection(_PullingDirection);
  const ZorAutoDraftPolyLineExtractCouple* const couple = iZone->GetDraftCouple();
  if (!couple) return;
  _SkinHeight = couple->GetSkinHeight();
  _Side = couple->GetDraftSide();
  // Side 0 means that the couple found no line to draft, so there are no points to take.
  if (_Side == 0) return;
  _StartPoint = couple->GetExtremityPoint(_Side, -1);
  _EndPoint = couple->GetExtremityPoint(_Side, 1);
  // Points count from 1, and the division rounds down: five points give the third, four give the
  // second, a single one gives itself.
  if (const ZorAutoBasePolyLineExtract* const extract = couple->GetExtract(_Side))
    _MiddlePoint = extract->GetPolyPointAt((extract->GetNbPolyPoints() + 1) / 2);
}
// Everything that FollowZone would fetch comes from the tool and the section here, as Compute
// skips that step for a ribbon without a zone.
Ribbon::ZorAutoDraftRibbon(ZorTopOracle* iOracle, const ZorAutoDraftTool* iTool, const Section& iSection)
    : ZorAutoBaseRibbon(iOracle),
      _Bodies(iSection.Body),
      _PullingDirection(iTool->GetPullingDirection()),
      _DraftAngle(iTool->GetDraftAngle()),
      _StoppingAngle(iTool->GetStoppingAngle()),
      _Mode(iTool->GetMode()),
      _Support(iSection.Support),
      _NeutralFaces(iSection.NeutralFaces),
      _FacesToDraft(iSection.FacesToDraft),
      _SkinHeight(iSection.SkinHeight),
      _StartPoint(iSection.Start),
      _EndPoint(iSection.End),
      _MiddlePoint(iSection.Middle),
      _Side(iSection.Side) {}
// Both are extracts that the ribbon had made for its own drafting, so it has to remove them.
Ribbon::~ZorAutoDraftRibbon() {
  for (ZorPersistentBody* const body : {_DraftBody, _NeutralBody})
    if (body) body->GetPersistentCellFactory()->RemoveBody(body);
}
const char* Ribbon::GetClassNameW() const { return "ZorAutoDraftRibbon"; }
Ribbon* Ribbon::AsDraftRibbon() { return this; }
ZorAutoBaseLinearZone* Ribbon::GetLinearZone() { return _LinearZone; }
NeutralRibbon* Ribbon::AsNeutralRibbon() { return nullptr; }
ReflectRibbon* Ribbon::AsReflectRibbon() { return nullptr; }
SlaveNeutralRibbon* Ribbon::AsSlaveNeutralRibbon() { return nullptr; }
void Ribbon::GetPropagatedEdges(ZorListPtrZorEdge& oEdges) const { oEdges.Empty(); }

ZorPersistentBody* Ribbon::MakeExtractBody(ZorPersistentBody* iBody, const ZorListPtrZorPersistentCell& iFaces) const {
  ZorPersistentBody* const extract = iBody->CreatePersistentExtractBody(Oracle()->RetrieveThreadContext(), iFaces, 1, 0);
  if (!extract) ZorQelnull();
  return extract;
}
// Persistent faces may share one representation, so repeated ones are left out. A face without any
// stops the search, and the list then holds what was found before it.
void Ribbon::RepresentFacesToDraft(const ZorPersistentBody* iBody) {
  _DraftFaces.Empty();
  for (const ZorPersistentFace* const face : _FacesToDraft) {
    ZorFace* const found = face->GetFaceRepresentation(Oracle()->RetrieveThreadContext(), iBody);
    if (!AreThere(found)) return;
    if (!_DraftFaces.Locate(found)) _DraftFaces.Append(found);
  }
}

bool Ribbon::FollowZone(ZoneData& oData) {
  _Bodies.Empty();
  for (int i = 1; i <= _LinearZone->GetNbRelimitingBodies(); ++i) _Bodies.Append(_LinearZone->GetRelimitingBody(i));
  ZorAutoBaseTrack* const side = _LinearZone->GetSideTrack(_Side);
  const ZorAutoBasePolyLineExtractTrack* const track = side ? side->AsPolyLineExtractTrack() : nullptr;
  const ZorAutoDraftPolyLineExtractCouple* const couple = _LinearZone->GetDraftCouple();
  if (!AreThere(track, couple)) return false;
  _Support = track->GetSupport();
  _FacesToDraft = couple->GetFacesToDraft();
  _NeutralFaces = couple->GetNeutralFaces();
  // When neither setting is on, the heights stay empty and Draft passes on empty lists.
  if (GetUntwistSwitch() == 1 || Oracle()->IsSwitchActive(ZorQelVersionLevel_AutoDraft_Untwist_1))
    oData.Heights = couple->GetSurfaceHeights();
  if (GetUntwistSwitch() == 2) oData.Parting = couple->GetSupportBody();

  for (const int end : {-1, 1}) {
    ZorAutoBaseTrack* const next = side->GetContinuationTrack(end);
    ZorAutoBaseHardZone* const corner = next && next->GetZone() ? next->GetZone()->AsHardZone() : nullptr;
    const ZorAutoDraftHardZone* const draftCorner = corner ? corner->AsDraftHardZone() : nullptr;
    // A corner at an end may need a higher skin than the zone itself, so the largest demand of
    // both ends is kept.
    if (draftCorner && next->AsPolyLineExtractTrack())
      oData.SkinHeight =
          std::max(oData.SkinHeight, draftCorner->ComputeDraftSkinHeight(next->AsPolyLineExtractTrack(), end, _PullingDirection,
                                                                         _DraftAngle, _Mode, _Bodies.GetOrNull(1)));
    // Inits are numbered against the side: on side -1 the start, end -1, asks for init 1. Without
    // an init the limiting point keeps its earlier value.
    ZorAutoBaseLinearZoneInit* const init = _LinearZone->GetLinearZoneInit(end * _Side);
    if (!init) continue;
    const ZorAutoDraftLinearZoneInit* const draftInit = init->AsDraftLinearZoneInit();
    if (!AreThere(draftInit)) return false;
    // In front of a corner the strip goes on: what lies beyond the end of the zone is the corner's.
    (end < 0 ? _StartPoint : _EndPoint) = draftCorner ? nullptr : draftInit->GetLimitingPolyPoint();
  }
  return true;
}

// A face may lean by the angle along several lines. Its strip is the one at the ribbon's own.
static ZorBody* TakeStripAt(ZorAutoBaseThreadContext* iContext, ZorTemporary<ZorBody> iStrips,
                            const ZorAutoBasePolyPoint* iPoint) {
  // A single strip, or a ribbon without a middle point, leaves nothing to choose. In that case the
  // body goes back as it came, with its ownership.
  if (!iStrips || !iPoint || iStrips->GetNumberOfDomains() < 2) return iStrips.release();
  ZorMathPoint place;
  iPoint->GetPoint(place);
  ZorTemporary<ZorBody> nearest;
  double least = ZorMathInfinite;
  for (int i = 1; i <= iStrips->GetNumberOfDomains(); ++i) {
    ZorTemporary<ZorBody> strip(MakeBodyWith(iContext, iStrips->GetDomain(i)));
    const double distance = ZorFindNearestOnBody(strip.get(), place, least).Distance;
    // The comparison is strict, so of equally near strips the earlier one stays: distances of 4, 2
    // and 2 select the second.
    if (distance >= least) continue;
    least = distance;
    nearest = std::move(strip);
  }
  return nearest.release();
}

ZorBody* Ribbon::Draft(const ZoneData& iData, ZorQelJournalList* ioJournal) {
  ZorAutoBaseThreadContext* const context = Oracle()->RetrieveThreadContext();
  ZorPersistentBody *toDraft = nullptr, *neutral = nullptr;
  if (!AreThere(_Bodies.GetOrNull(1))) return nullptr;
  // Besides the two bodies this fills _DraftFaces, which the drafter gets below, so it has to run
  // first.
  PrepareDraftInput(_Bodies[1], toDraft, neutral);
  if (!AreThere(toDraft)) return nullptr;

  ZorAutomaticDraftContext draft(context->GetFactory(), Oracle()->GetSoftwareConfiguration());
  if (_Mode == 1)
    draft.SetAddMode();
  else
    draft.SetRemoveMode();
  // The larger height is kept in the member, so a further computation starts from it and cannot
  // fall below it.
  _SkinHeight = std::max(iData.SkinHeight, _SkinHeight);
  draft.SetDraftSkinHeight(_SkinHeight);
  draft.SetCriticalPointStoppingAngle(_StoppingAngle);
  if (Oracle()->IsSwitchActive(ZorQelVersionLevel_AutoDraft_NeutralReflectCriticalPoint))
    draft.SetStopRibbonBeforeCriticalPoint(1);
  draft.SetDraftSurfaceHeights(iData.Heights.Surfaces, iData.Heights.Highest, iData.Heights.Lowest);
  if (GetUntwistSwitch() == 2) {
    if (!AreThere(iData.Parting)) return nullptr;
    draft.SetPartingForTwistDetection(iData.Parting->GetBody(context));
  }
  for (const ZorAutoBasePolyPoint* const point : {_StartPoint, _EndPoint}) {
    // A null point sets no limit at its end, which is how FollowZone lets a strip run on into a
    // corner.
    if (!point) continue;
    if (!AreThere(point->GetUVWContextSet())) return nullptr;
    ZorMathPoint place;
    ZorListPtrZorFace faces;
    point->GetPoint(place);
    point->GetUVWContextSet()->GetFaces(faces);
    if (point == _StartPoint)
      draft.SetRibbonStartPoint(place, faces);
    else
      draft.SetRibbonEndPoint(place, faces);
  }
  if (_MiddlePoint) {
    ZorMathPoint place;
    _MiddlePoint->GetPoint(place);
    draft.SetRibbonInnerPoint(place);
  }
  ZorTemporary<ZorBody> strips(ZorAutoDraftRibbonDrafter(Oracle()).Draft(
      toDraft->GetBody(context), neutral ? neutral->GetBody(context) : nullptr, _DraftFaces, _DraftAngle, _PullingDirection,
      GetDraftDomainType(), &draft, ioJournal));
  return TakeStripAt(context, std::move(strips), _MiddlePoint);
}

// The line that the strip hangs from, and where that is open also the ends and the other side.
bool Ribbon::CreateGeoTracks(ZorAutoBaseThreadContext* iContext, ZorPersistentBody* ioBody, const ZorQelJournalList* iJournal) {
  using Declaration = ZorAutoBaseGeoTrackDeclaration;
  if (!AreThere(_Support)) return false;
  ZorAutoBaseGeoTrackCreator creator(Oracle(), ioBody, *iContext);
  // One border loop means an open strip with two ends. A strip closed on itself has more than one,
  // and the line it hangs from is then its sole track.
  const bool isOpen = creator.GetNumberOfBorderLoops() == 1;
  Declaration upper(&creator, 1, 0), endPlus(&creator, 1, 0), lower(&creator, 1, 0), endMinus(&creator, 1, 0);
  ZorTopJournalSpy spy(Oracle()->GetSoftwareConfiguration());
  spy.SetLookedUpDimension(1);
  spy.SetCellsToTakeIntoAccount(ioBody->GetBody(iContext)->GetCells(1));
  spy.SetChildEdgeShouldHaveAPLineOnParentFace(true);
  ZorAutoBaseGeoTrackFollowThroughJournalKnowledge ofUpper(Oracle(), &upper, &spy, iJournal, _Support->GetFaces(), _Bodies[1],
                                                           true);
  // Knowledge is given for the upper line and the two ends. The lower line has none of its own,
  // and its links in the ring are what tells the creator about it.
  ZorAutoBaseGeoTrackMonoEdgeKnowledge ofEndPlus(Oracle(), &endPlus), ofEndMinus(Oracle(), &endMinus);
  creator.AddDeclaration(&upper);
  creator.AddKnowledge(&ofUpper);
  if (isOpen) {
    for (Declaration* const declaration : {&endPlus, &lower, &endMinus}) creator.AddDeclaration(declaration);
    creator.AddKnowledge(&ofEndPlus);
    creator.AddKnowledge(&ofEndMinus);
    // The upper line stands at both ends of the array so that four links close the ring: upper to
    // plus end, to lower, to minus end and back to upper. Side 1 links each pair the other way
    // round.
    Declaration* const ring[] = {&upper, &endPlus, &lower, &endMinus, &upper};
    for (int i = 0; i < 4; ++i)  // the border of a strip runs against its lines
      if (_Side == 1)
        Declaration::Link(ring[i + 1], ring[i]);
      else
        Declaration::Link(ring[i], ring[i + 1]);
  }
  if (!creator.CreateGeoTracks() || !upper.GetGeoTrack()) return false;
  // Tracks 0 and 1 follow the side: on side 1 the upper line is 0 and the lower 1, on the other
  // side they swap. The ends are 2 and 3 for both. Users of the tracks, such as the mixed
  // junction, count on these numbers.
  AddGeoTrack(upper.GetGeoTrack(), _Side == 1 ? 0 : 1);
  if (!isOpen) return true;
  AddGeoTrack(lower.GetGeoTrack(), _Side == 1 ? 1 : 0);
  AddGeoTrack(endPlus.GetGeoTrack(), 2);
  AddGeoTrack(endMinus.GetGeoTrack(), 3);
  return true;
}

bool Ribbon::Compute(ZorAutoBaseThreadContext* iContext, ZorPersistentCellsJournal* ioCellsJournal) {
  if (GetLimit(-1) || GetLimit(1)) return false;  // a strip is cut, not built between limits
  ZoneData data;
  if (_LinearZone && !FollowZone(data)) return false;
  if (!AreThere(ioCellsJournal)) return false;
  const auto journal = MakeJournal(Oracle());
  ZorBody* const strip = Draft(data, journal);
  TemporaryDraftBody body(MakePersistent(Oracle(), iContext, strip));
  // Also covers a drafting that gave no strip, so that strip can be used further down.
  if (!body) return false;
  body->CreateCellsFromZorBody(iContext, 1, 0, 0);
  body->Freeze();
  journal->Tass();
  if (!CreateGeoTracks(iContext, body.get(), journal)) return false;
  // The ribbon takes the body over once its tracks exist. Until then a failure frees the body with
  // the temporary.
  SetBody(body.release());
  // Reported last, so a strip that fails on the way leaves no trace in the cells journal. Cells of
  // dimension 2 are its faces.
  ioCellsJournal->ReportCreationAndModificationFromQelJournal(journal, strip->GetCells(2));
  return true;
}

NeutralRibbon::ZorAutoDraftNeutralRibbon(ZorTopOracle* iOracle, ZorAutoDraftLinearZone* iZone)
    : ZorAutoDraftRibbon(iOracle, iZone) {
  // The edges are taken from a neutral couple; with another kind, or with none, the list stays
  // empty.
  ZorAutoDraftPolyLineExtractCouple* const couple = iZone->GetDraftCouple();
  if (const auto* const neutral = couple ? couple->AsNeutralExtractCouple() : nullptr)
    _PropagatedEdges = neutral->GetPropagatedEdges();
}
NeutralRibbon::ZorAutoDraftNeutralRibbon(ZorTopOracle* iOracle, const ZorAutoDraftTool* iTool, const Section& iSection)
    : ZorAutoDraftRibbon(iOracle, iTool, iSection), _PropagatedEdges(iSection.PropagatedEdges) {}
const char* NeutralRibbon::GetClassNameW() const { return "ZorAutoDraftNeutralRibbon"; }
int NeutralRibbon::GetDraftDomainType() const { return ZorDynDraftDomain::Neutral; }
NeutralRibbon* NeutralRibbon::AsNeutralRibbon() { return this; }
void NeutralRibbon::GetPropagatedEdges(ZorListPtrZorEdge& oEdges) const { oEdges = _PropagatedEdges; }

// The faces to draft with the neutral ones beside them.
void Ribbon::PrepareNeutralInput(ZorPersistentBody* iBody, ZorPersistentBody*& oToDraft, ZorPersistentBody*& oNeutral) {
  oToDraft = oNeutral = nullptr;
  if (!AreThere(iBody)) return;
  // The extracts are made at the first call and reused later. If the neutral one cannot be made,
  // oToDraft stays null, and Draft gives up on that.
  if (!_NeutralBody) _NeutralBody = MakeExtractBody(iBody, _NeutralFaces);
  oNeutral = _NeutralBody;
  if (!_NeutralBody) return;
  if (!_DraftBody) {
    // Works on a copy, so that the neutral faces do not end up in _FacesToDraft.
    ZorListPtrZorPersistentCell faces = _FacesToDraft;
    faces.Append(ZorListPtrZorPersistentCell(_NeutralFaces));
    _DraftBody = MakeExtractBody(iBody, faces);
  }
  oToDraft = _DraftBody;
  RepresentFacesToDraft(iBody);
}
void NeutralRibbon::PrepareDraftInput(ZorPersistentBody* iBody, ZorPersistentBody*& oToDraft, ZorPersistentBody*& oNeutral) {
  PrepareNeutralInput(iBody, oToDraft, oNeutral);
}

const char* ReflectRibbon::GetClassNameW() const { return "ZorAutoDraftReflectRibbon"; }
int ReflectRibbon::GetDraftDomainType() const { return ZorDynDraftDomain::Reflect; }
ReflectRibbon* ReflectRibbon::AsReflectRibbon() { return this; }
void ReflectRibbon::PrepareDraftInput(ZorPersistentBody* iBody, ZorPersistentBody*& oToDraft, ZorPersistentBody*& oNeutral) {
  // oNeutral stays null for a reflect line, and Draft then hands the drafter no neutral body.
  oToDraft = oNeutral = nullptr;
  if (!AreThere(iBody)) return;
  if (!_DraftBody) _DraftBody = MakeExtractBody(iBody, _FacesToDraft);
  if (!_DraftBody) return;
  oToDraft = iBody;
  RepresentFacesToDraft(_DraftBody);
}

SlaveNeutralRibbon::ZorAutoDraftSlaveNeutralRibbon(ZorTopOracle* iOracle, ZorAutoDraftLinearZone* iZone)
    : ZorAutoDraftRibbon(iOracle, iZone) {
  // Asks for the slave kind of couple, where the plain neutral ribbon asks for the neutral kind;
  // the drafting input is prepared in the same way for both.
  ZorAutoDraftPolyLineExtractCouple* const couple = iZone->GetDraftCouple();
  if (const auto* const neutral = couple ? couple->AsSlaveNeutralExtractCouple() : nullptr)
    _PropagatedEdges = neutral->GetPropagatedEdges();
}
const char* SlaveNeutralRibbon::GetClassNameW() const { return "ZorAutoDraftSlaveNeutralRibbon"; }
int SlaveNeutralRibbon::GetDraftDomainType() const { return ZorDynDraftDomain::Neutral; }
SlaveNeutralRibbon* SlaveNeutralRibbon::AsSlaveNeutralRibbon() { return this; }
void SlaveNeutralRibbon::GetPropagatedEdges(ZorListPtrZorEdge& oEdges) const { oEdges = _PropagatedEdges; }
void SlaveNeutralRibbon::PrepareDraftInput(ZorPersistentBody* iBody, ZorPersistentBody*& oToDraft, ZorPersistentBody*& oNeutral) {
  PrepareNeutralInput(iBody, oToDraft, oNeutral);
}

CutRibbon::ZorAutoDraftCutRibbon(ZorTopOracle* iOracle, std::unique_ptr<ZorAutoDraftRibbon> iRibbon)
    : ZorAutoBaseCutRibbon(iOracle, std::move(iRibbon)) {}
const char* CutRibbon::GetClassNameW() const { return "ZorAutoDraftCutRibbon"; }
CutRibbon* CutRibbon::AsDraftCutRibbon() { return this; }
// Null both when there is no ribbon and when the ribbon is not a draft one.
Ribbon* CutRibbon::GetDraftRibbon() const {
  ZorAutoBaseRibbon* const ribbon = GetRibbon();
  return ribbon ? ribbon->AsDraftRibbon() : nullptr;
}
void CutRibbon::CreateConstructor() {
  // Without a draft ribbon inside there is nothing to cut, so the base is not asked for a
  // constructor.
  if (!AreThere(GetDraftRibbon())) return;
  ZorAutoBaseCutRibbon::CreateConstructor();
}
