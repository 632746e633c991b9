/*
 * Cuts the body of a zone with the cutters at its two ends and gives the engine the part between
 * them, the part beyond them and the tracks that border each. Cut gathers source, cutters, journal
 * and split body in one Run, sorts the split's face sets by location and hands them to
 * CreateInsideBody and CreateOutsideBody. The cut ribbon constructor cuts its ribbon's body and
 * falls back on a ribbon limited by the end elements; the recursive one cuts the inside body of
 * its parent engine, so the parent has to be built first.
 */
#include "AutoBase/ZorAutoBaseCutEngineConstructor.h"

#include "AutoBase/ZorAutoBaseCuttingElement.h"
#include "AutoBase/ZorAutoBaseGeoTrackKnowledge.h"
#include "AutoBase/ZorAutoBaseRibbon.h"
#include "AutoBase/ZorAutoBaseUtilities.h"
#include "ZoneTools.h"
#include "persistent/ZorAutoBaseSplitUtilities.h"
#include "persistent/ZorPersistentCellsJournal.h"
#include "topology/ZorQelJournal.h"

using CutEngineConstructor = ZorAutoBaseCutEngineConstructor;
using CutRibbonConstructor = ZorAutoBaseCutRibbonConstructor;
using RecursiveConstructor = ZorAutoBaseRecursiveCutEngineConstructor;

// Place 0 is end +1 and place 1 is end -1. Adding 2 to a place gives the key of that end's track,
// so the order has to agree with ZorAutoBaseGeoTrackBag::GetEndGeoTrack.
static constexpr int endsOfBand[] = {1, -1};  // in the order of their places

// One cut.
struct CutEngineConstructor::Run {
  ZorAutoBaseThreadContext* Context;
  ZorPersistentBody* Source;
  // Filled by the split and read afterwards to trace new faces and edges back to the source and
  // the cutters.
  ZorHandle<ZorQelJournalList> Journal;
  ZorBody* Cutters[2] = {};  // of +1, then of -1; or null
  // Holds the split result with its cut edges, from which each part copies its representations. It
  // is set only once the split has succeeded.
  TemporaryPersistentBody Split = nullptr;
};

const char* CutEngineConstructor::GetClassNameW() const { return "ZorAutoBaseCutEngineConstructor"; }
void CutEngineConstructor::SetBuildableObject(ZorAutoBaseCutEngine* iEngine) {
  ZorAutoBaseConstructor::SetBuildableObject(iEngine);
  _Engine = iEngine;
}
// An end without an element yields null and is dropped, so a zone with one free end waits for one
// element only.
void CutEngineConstructor::SetExpectations() {
  if (!_Engine) return ZorQelnull();
  ZorListPtrZorAutoBaseBuildableObject elements;
  for (const int end : {-1, 1}) elements.Append(_Engine->GetSideElement(end));
  elements.RemoveNulls();
  SetExpecting(elements);
}

// Joins the faces of the given sets into one frozen body and wraps it as a persistent body, which
// the caller has to release or drop. On return oFaces holds just these faces; the result is null
// if no body could be made from them.
ZorPersistentBody* CutEngineConstructor::CreatePersistentBodyOfFaceSets(const Run& iRun, const FaceSets& iSets,
                                                                        ZorListPtrZorCell& oFaces) const {
  oFaces.Empty();
  ZorRawCollint orientations;
  for (const ZorAutoBaseSplitFaceSet* const set : iSets) {
    ZorListPtrZorFace ofSet;
    ZorRawCollint orientationsOfSet;
    set->GetFaceList(ofSet, orientationsOfSet);
    oFaces.Append(ofSet);
    // Faces and orientations are appended set by set in step, since the body is made by pairing
    // the two lists by position.
    orientations.Append(orientationsOfSet);
  }
  ZorBody* const body = ZorAutoBaseUtilities(Oracle(), iRun.Context).CreateBodyFromCellPack(oFaces, &orientations);
  if (!body) return nullptr;
  FreezeZorBody(body);
  ZorPersistentBody* const part = Oracle()->PersistentCellFactory()->CreatePersistentBody(iRun.Context, body, 1);
  iRun.Split->CopyCellsListRepresentation(part, {});  // the edges of the cuts are common to all parts
  return part;
}

// A recursive engine has no ribbon of its own to ask, so the chain of parents is climbed to the
// first engine that is not recursive. Each recursive engine on the way needs a parent.
static bool IsFillet(ZorAutoBaseCutEngine* iEngine) {
  while (ZorAutoBaseRecursiveCutEngine* const recursive = iEngine->AsRecursiveCutEngine()) iEngine = recursive->GetParentEngine();
  ZorAutoBaseCutRibbon* const cut = iEngine->AsCutRibbon();
  return cut && cut->GetRibbon() && cut->GetRibbon()->AsFilletRibbon();
}

// The sides follow what is cut. An end follows the cutter there, or else what is cut too.
bool CutEngineConstructor::CutGeoTracks(const Run& iRun, const ZorAutoBaseSplitFaceSet* iSet, ZorAutoBaseGeoTrackBag& ioGeoTracks,
                                        ZorPersistentBody* ioBody, ZorBody* const (&iEndCutters)[2], bool iIsReversed) const {
  using Knowledge = ZorAutoBaseGeoTrackFollowThroughJournalKnowledge;
  // A reversed piece lies beyond the zone, so its end tracks run the other way and its +1 end sits
  // on the element of the zone's -1 end.
  const int sense = iIsReversed ? -1 : 1;
  ZorAutoBaseGeoTrackCreator creator(Oracle(), ioBody, *iRun.Context);
  // Comes before the tracks are created, because the creator computes its border loops once and
  // keeps them.
  if (IsFillet(_Engine)) creator.SetFacesOnRight();
  ZorListPtrZorCell edges;
  iSet->GetAllCells(edges, 1);
  ZorTopJournalSpy spy(Oracle()->SoftwareConfiguration());
  // Limits the journal search to edges of this face set. Otherwise the traces of a cutter in other
  // parts of the split would be found as well.
  spy.SetCellsToTakeIntoAccount(edges);
  spy.SetLookedUpDimension(1);

  // Keys 0 and 1 are the sides, 2 and 3 the ends; a slot stays null when there is nothing to
  // follow. The creator gets plain pointers, so declarations and knowledges have to live until the
  // tracks have been fetched.
  std::unique_ptr<ZorAutoBaseGeoTrackDeclaration> declarations[4];  // by their keys
  std::vector<std::unique_ptr<Knowledge>> knowledges;
  for (int key = 0; key < 4; ++key) {
    const bool isEnd = key >= 2;
    ZorBody* const cutter = isEnd ? iEndCutters[key - 2] : nullptr;
    ZorAutoBaseGeoTrack* const source = cutter ? nullptr : _Engine->GetSourceGeoTrack(key);
    if (!cutter && !source) continue;
    // Sides get priority 2 and ends 0, so an edge claimed by both a side and an end stays with the
    // side when shared edges are resolved.
    declarations[key] = std::make_unique<ZorAutoBaseGeoTrackDeclaration>(&creator, isEnd ? sense : 1, isEnd ? 0 : 2);
    ZorAutoBaseGeoTrackDeclaration* const declaration = declarations[key].get();
    creator.AddDeclaration(declaration);
    if (cutter) {
      knowledges.push_back(std::make_unique<Knowledge>(Oracle(), declaration, &spy, iRun.Journal, cutter->GetCells(2), false));
    } else {
      if (isEnd) {
        // An end that no cutter touched goes on with its own persistent edges, which first need
        // their representation in the new body.
        ZorListPtrZorPersistentEdge followed;
        source->GetPersistentEdges(followed);
        iRun.Source->CreateCellsListRepresentationFromJournal(iRun.Context, followed, ioBody, iRun.Journal, &spy);
      }
      knowledges.push_back(std::make_unique<Knowledge>(Oracle(), declaration, &spy, iRun.Journal, iRun.Source, source));
    }
    creator.AddKnowledge(knowledges.back().get());
    // For key 2 this is the element at end +1, or at end -1 when reversed, since endsOfBand[0] *
    // -1 is -1. If cells are already stored on the element, as Cut does for a finished end, the
    // new end track has to be sought among them.
    const ZorAutoBaseCuttingElement* const element = isEnd ? _Engine->GetSideElement(endsOfBand[key - 2] * sense) : nullptr;
    if (element && element->GetCells()) declaration->SetGeometryOnBody(element->GetCells(), element->GetCellsBody(), true, false);
  }
  // The border is walked as side 0, end 2, side 1, end 3 and back to side 0. A missing track
  // breaks the ring there and leaves its neighbours without a link on that side.
  constexpr int ring[] = {0, 2, 1, 3, 0};
  for (int i = 0; i < 4; ++i)
    if (declarations[ring[i]] && declarations[ring[i + 1]])
      ZorAutoBaseGeoTrackDeclaration::Link(declarations[ring[i]].get(), declarations[ring[i + 1]].get());
  // On failure ioGeoTracks is left as it was, as tracks are added only below.
  if (!creator.CreateGeoTracks()) return false;
  for (int key = 0; key < 4; ++key)
    if (declarations[key]) ioGeoTracks.Add(declarations[key]->GetGeoTrack(), key);
  return true;
}

// Builds the part between the cutters from a single face set and cuts its four tracks. The caller
// takes over the body; if the tracks fail, the body is dropped and null is returned.
ZorPersistentBody* CutEngineConstructor::CreateInsideBody(const Run& iRun, ZorAutoBaseSplitFaceSet* iSet,
                                                          ZorAutoBaseGeoTrackBag& ioGeoTracks) const {
  ZorListPtrZorCell faces;
  TemporaryPersistentBody body(CreatePersistentBodyOfFaceSets(iRun, iSet, faces));
  if (!body) return nullptr;
  ZorTopJournalSpy spy(Oracle()->SoftwareConfiguration());
  // Only the faces of this part are looked up, so that cells of the source are carried over to
  // this body and not to faces of the other parts.
  spy.SetCellsToTakeIntoAccount(faces);
  iRun.Source->CreateCellsRepresentationFromJournal(iRun.Context, body.get(), iRun.Journal, &spy, 0);
  return CutGeoTracks(iRun, iSet, ioGeoTracks, body.get(), iRun.Cutters, false) ? body.release() : nullptr;
}

// Puts the outside sets into one body, but gives each set its own shell and tracks. Fails when two
// sets lie beyond the same end, because a side can hold one shell only.
ZorPersistentBody* CutEngineConstructor::CreateOutsideBody(const Run& iRun, const FaceSets& iSets,
                                                           ZorPersistentCellsJournal* ioCellsJournal, Side (&oSides)[2]) const {
  ZorPersistentCellFactory* const factory = Oracle()->PersistentCellFactory();
  ZorListPtrZorCell faces;
  TemporaryPersistentBody body(CreatePersistentBodyOfFaceSets(iRun, iSets, faces));
  if (!body || !ioCellsJournal) {
    ZorQelnull();
    return nullptr;
  }
  // Unlike the inside body, this one gets cells of its own. The faces they replace are therefore
  // reported to the cells journal below.
  body->CreateCellsFromZorBody(iRun.Context, 1, 0, 0);
  const ZorTopJournalSpy spy(Oracle()->SoftwareConfiguration());
  ZorListPtrZorPersistentFace persistentFaces;
  body->GetAllFaces(persistentFaces);
  for (ZorPersistentFace* const face : persistentFaces) {
    ZorListPtrZorCell parents;
    spy.SpyCellParents(iRun.Journal, face->GetFaceRepresentation(iRun.Context, body.get()), parents);
    // A modification is reported only if it is unambiguous: one parent face in the journal, and
    // one persistent cell known for that parent.
    if (parents.Size() != 1) continue;
    const ZorListPtrZorPersistentCell known = factory->GetPersistentCells(parents[1]);
    if (known.Size() == 1) ioCellsJournal->ReportModification(known[1], face);
  }

  // A set can meet both cutters, as when the rest of a closed band is one piece. It then counts as
  // beyond both ends.
  for (const ZorAutoBaseSplitFaceSet* const set : iSets) {
    const bool isBeyond[] = {set->IsIntersectedBy(iRun.Cutters[0], iRun.Journal),
                             set->IsIntersectedBy(iRun.Cutters[1], iRun.Journal)};
    if ((isBeyond[0] && oSides[0].Shell) || (isBeyond[1] && oSides[1].Shell)) {
      Trace("#t : Error occured while trying to create outside body (#o)", _Engine);
      return nullptr;
    }
    // What lies beyond an end of the zone begins there with its opposite end.
    ZorBody* const cutters[] = {isBeyond[1] ? iRun.Cutters[1] : nullptr, isBeyond[0] ? iRun.Cutters[0] : nullptr};
    auto geoTracks = std::make_unique<ZorAutoBaseGeoTrackBag>(Oracle());
    // A set beyond end +1 is passed Cutters[0] at index 1, which is key 3, its own -1 end. The
    // result isn't tested: if the tracks fail, the bag stays empty and the shell is still handed
    // on.
    CutGeoTracks(iRun, set, *geoTracks, body.get(), cutters, true);
    ZorPersistentShell* const shell = factory->CreatePersistentShell(set->GetPersistentFaces());
    for (const int place : {0, 1}) {
      if (!isBeyond[place]) continue;
      oSides[place].Shell = shell;
      // Each side has its own bag, but a set beyond both ends puts the same track objects into the
      // two of them.
      oSides[place].GeoTracks = std::make_unique<ZorAutoBaseGeoTrackBag>(Oracle());
      geoTracks->AddAllTo(*oSides[place].GeoTracks);
    }
  }
  return body.release();
}

// A band that is open at both ends needs a cutter at each.
ZorBody* CutEngineConstructor::CreateMissingCutter(const ZorBody* iBody, int iEnd) const {
  ZorAutoBaseCuttingElement* const element = _Engine->GetSideElement(iEnd);
  // Two border loops in a single shell mean a tube open at both ends, which one cutter can't
  // divide as needed. A plain strip has one loop and gets no extra cutter.
  const ZorListPtr<ZorDomain> shells = iBody->GetDomains(2, 2);
  if (!element || shells.Size() != 1 || FindBorderLoops(Oracle(), static_cast<ZorShell*>(shells[1])).Sizes.Size() != 2)
    return nullptr;
  ZorBody* cutter = nullptr;
  element->ComputeEndLimitingBody(cutter);
  return cutter;
}

// Splits iBody and stores the results in the engine. The return value tells only whether the
// inside body was made: a failed outside body doesn't change it, and an outside body may be stored
// although the answer is false.
bool CutEngineConstructor::Cut(ZorAutoBaseThreadContext* iContext, ZorPersistentBody* iBody,
                               ZorPersistentCellsJournal* ioCellsJournal) {
  ZorBody* const body = _Engine ? iBody->GetBody(iContext) : nullptr;
  if (!body) {
    ZorQelnull();
    return false;
  }
  Run run{iContext, iBody, ZorHandle<ZorQelJournalList>::Adopt(new ZorQelJournalList(Oracle()->SoftwareConfiguration()))};
  for (const int place : {0, 1}) {
    ZorPersistentBody* cutter = nullptr;
    ZorDomain* domain = nullptr;
    if (ZorAutoBaseCuttingElement* const element = _Engine->GetSideElement(endsOfBand[place]))
      element->GetCuttingElement(cutter, domain);
    if (cutter) run.Cutters[place] = cutter->GetBody(iContext);
  }
  ZorTemporary<ZorBody> made;
  // True if exactly one cutter is there. With only Cutters[0] set, missing is 1 and a cutter is
  // sought for end -1. The new body is kept in made, which has to outlive the split and the
  // tracks.
  if (!run.Cutters[0] != !run.Cutters[1]) {
    const int missing = run.Cutters[0] ? 1 : 0;
    made.reset(CreateMissingCutter(body, endsOfBand[missing]));
    run.Cutters[missing] = made.get();
  }
  ZorListPtrZorBody cutters;
  for (ZorBody* const cutter : run.Cutters) cutters.Append(cutter);
  // The splitter gets a list without gaps, while run.Cutters keeps its nulls so that a place still
  // tells the end.
  cutters.RemoveNulls();

  const bool isRing = ZorAutoBaseIsSharpEdgeInSmoothSkinActive(Oracle()) && _Engine->HasSameZoneAtBothEnds();
  FaceSets sets;
  ZorListPtrZorEdge cutEdges;
  ZorBody* split = nullptr;
  try {
    split = ZorAutoBaseSplitUtilities(Oracle(), iContext)
                .MultiIntersectAndDisconnect(run.Journal, body, cutters, sets, cutEdges, isRing ? 1 : 0);
  } catch (ZorXHContext&) {
    // One ribbon that can't be cut doesn't end the run.
  }
  // Takes over the face sets before the result is tested, so they are freed on the failing way out
  // too.
  const std::vector<std::unique_ptr<ZorAutoBaseSplitFaceSet>> owned(sets.begin(), sets.end());
  if (!split) return false;
  FreezeZorBody(split);
  run.Split.reset(Oracle()->PersistentCellFactory()->CreatePersistentBody(iContext, split, 1));
  // The cut edges become cells of the split body here, before the parts are made, because each
  // part copies their representation from it.
  for (ZorEdge* const edge : cutEdges) run.Split->AddZorEdge(iContext, edge, 1);

  FaceSets inside, outside;
  // Location -1 is inside and 1 outside; a set with another location goes to neither. Without
  // cutters there is nothing to lie beyond, so each set is inside.
  for (ZorAutoBaseSplitFaceSet* const set : sets) {
    if (cutters.Size() == 0 || set->GetLocation() == -1)
      inside.Append(set);
    else if (set->GetLocation() == 1)
      outside.Append(set);
  }
  ZorAutoBaseGeoTrackBag geoTracks(Oracle());
  // There has to be exactly one inside set. If the middle falls into two pieces, no inside body is
  // made and Cut ends with false.
  ZorPersistentBody* const insideBody = inside.Size() == 1 ? CreateInsideBody(run, inside[1], geoTracks) : nullptr;
  if (insideBody) {
    _Engine->AddGeoTracksFrom(geoTracks);
    _Engine->SetInsideBody(insideBody);
  }
  if (outside.Size() > 0) {
    Side sides[2];
    if (ZorPersistentBody* const outsideBody = CreateOutsideBody(run, outside, ioCellsJournal, sides)) {
      _Engine->SetOutsideBody(outsideBody);
      for (const int place : {0, 1})
        if (run.Cutters[place]) _Engine->SetSideResult(endsOfBand[place], sides[place].Shell, std::move(sides[place].GeoTracks));
    }
  }
  if (!insideBody) return false;
  // Leaves the edges of each finished end on its element. A later cut at the same element finds
  // them there and takes them as candidates for its own end track.
  for (const int end : {-1, 1}) {
    ZorAutoBaseCuttingElement* const element = _Engine->GetSideElement(end);
    const ZorAutoBaseGeoTrack* const geoTrack = _Engine->GetEndGeoTrack(end);
    if (!element || !geoTrack) continue;
    ZorListPtrZorPersistentEdge edges;
    geoTrack->GetPersistentEdges(edges);
    element->SetCells(edges, insideBody);
  }
  return true;
}

const char* CutRibbonConstructor::GetClassNameW() const { return "ZorAutoBaseCutRibbonConstructor"; }
void CutRibbonConstructor::SetBuildableObject(ZorAutoBaseCutRibbon* iCutRibbon) {
  ZorAutoBaseCutEngineConstructor::SetBuildableObject(iCutRibbon);
  _CutRibbon = iCutRibbon;
}
// Tries the ribbon at full length with a cut first, and only if that fails the ribbon limited by
// its end elements. Either way that yields an inside body counts as built.
void CutRibbonConstructor::Build(ZorAutoBaseConstructionContext* iContext, ZorPersistentCellsJournal* ioCellsJournal) {
  ZorAutoBaseRibbon* const ribbon = _CutRibbon ? _CutRibbon->GetRibbon() : nullptr;
  if (!ribbon || !ioCellsJournal) {
    ZorQelnull();
    return SetFailure();
  }
  ZorAutoBaseThreadContext* const context = iContext->GetThreadContext();
  ribbon->Reset();
  const bool isCut =
      ribbon->IsValid(context, ioCellsJournal) && ribbon->GetBody() && Cut(context, ribbon->GetBody(), ioCellsJournal);
  if (isCut || UseRibbonWithoutCut(context, ioCellsJournal))
    SetBuilt();
  else
    SetFailure();
}
// The ribbon is reset and computed anew with the end elements as limits, so it stops at them by
// itself. This way sets neither an outside body nor side results.
bool CutRibbonConstructor::UseRibbonWithoutCut(ZorAutoBaseThreadContext* iContext, ZorPersistentCellsJournal* ioCellsJournal) {
  ZorAutoBaseRibbon* const ribbon = _CutRibbon->GetRibbon();
  ribbon->Reset();
  for (const int end : endsOfBand) ribbon->SetLimit(end, _CutRibbon->GetSideElement(end));
  if (!ribbon->IsValid(iContext, ioCellsJournal)) return false;
  // Cut adds its tracks only along with an inside body, so after a failed cut none of them are
  // mixed with these.
  _CutRibbon->AddGeoTracksFrom(ribbon->GetGeoTracks());
  if (!ribbon->GetBody()) return false;
  _CutRibbon->SetInsideBody(ribbon->TakeBody());
  return true;
}

const char* RecursiveConstructor::GetClassNameW() const { return "ZorAutoBaseRecursiveCutEngineConstructor"; }
void RecursiveConstructor::SetBuildableObject(ZorAutoBaseRecursiveCutEngine* iEngine) {
  ZorAutoBaseCutEngineConstructor::SetBuildableObject(iEngine);
  _RecursiveEngine = iEngine;
}
void RecursiveConstructor::SetExpectations() {
  ZorAutoBaseCutEngine* const parent = _RecursiveEngine ? _RecursiveEngine->GetParentEngine() : nullptr;
  if (!parent) return ZorQelnull();
  // The parent gets its constructor before this one starts to wait for it, as Build needs the
  // parent's finished inside body.
  parent->CreateConstructor();
  SetExpecting(parent);
  ZorAutoBaseCutEngineConstructor::SetExpectations();
}
// Has no second way as the cut ribbon has: without an inside body in the parent, or if the cut
// fails, the engine fails.
void RecursiveConstructor::Build(ZorAutoBaseConstructionContext* iContext, ZorPersistentCellsJournal* ioCellsJournal) {
  const ZorAutoBaseCutEngine* const parent = _RecursiveEngine ? _RecursiveEngine->GetParentEngine() : nullptr;
  if (!parent || !ioCellsJournal) return ZorQelnull();
  if (parent->GetInsideBody() && Cut(iContext->GetThreadContext(), parent->GetInsideBody(), ioCellsJournal))
    SetBuilt();
  else
    SetFailure();
}
