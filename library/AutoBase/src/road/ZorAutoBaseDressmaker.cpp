/*
 * Sews the shells of zones from the construction body into another body. The strategist hands out
 * trials, that is sets of zones, until it has none left; trials without open ends are first sewn
 * together, the others one by one, and failures go back to the strategist. For a trial, a pattern
 * of shells, caps and tracks is collected, bodies are extracted from it and each is sewn into the
 * result of the one before. Members such as the result body, the support faces and the sewn cells
 * change only when a whole pattern has gone in. GetResultBody gives null until then.
 */
#include "AutoBase/ZorAutoBaseDressmaker.h"

#include <algorithm>

#include "../zones/ZoneTools.h"
#include "AutoBase/ZorAUTOOPDEBUG.h"
#include "AutoBase/ZorAutoBaseDiagnosis.h"
#include "AutoBase/ZorAutoBaseGeoTrack.h"
#include "AutoBase/ZorAutoBaseLinearZone.h"
#include "AutoBase/ZorAutoBaseLinkTrack.h"
#include "AutoBase/ZorAutoBasePolyLineExtractTrack.h"
#include "AutoBase/ZorAutoBasePolyLineSupport.h"
#include "AutoBase/ZorVLXAutoBaseCheckData.h"
#include "cut/ZorDynTrimSew.h"
#include "cut/ZorHybAssemble.h"
#include "stream/ZorQelVersionLevel.h"
#include "topology/ZorTopTools.h"

using Maker = ZorAutoBaseDressmaker;

namespace {

// Where zones are sewn together, none of them needs a cap towards another one. The marks tell them.
class InSewing {
 public:
  explicit InSewing(const ZorListPtrZorAutoBaseZone& iZones) : _Zones(iZones) { Mark(true); }
  InSewing(const InSewing&) = delete;
  InSewing& operator=(const InSewing&) = delete;
  ~InSewing() { Mark(false); }

 private:
  void Mark(bool iAre) const {
    for (ZorAutoBaseZone* const zone : _Zones) zone->SetInSewing(iAre);
  }
  // Only a reference, so the list has to outlive the guard.
  const ZorListPtrZorAutoBaseZone& _Zones;
};

// The persistent cells of the tool's faces that the error points at. It holds bodies made for it, which go.
void CollectBlamed(const ZorTopOracle* iOracle, const ZorError* iError, const ZorBody* iTool,
                   ZorListPtrZorPersistentCell& oBlamed) {
  const ZorListPtrZorBody located = ZorGetLocations(*iError);
  // Without the switch only the last located body counts: of three, the first two are skipped.
  const bool onlyLast = !iOracle->IsSwitchActive(ZorQelVersionLevel_AutoDraft_R19SP1);
  for (int i = 1; i <= located.Size(); i++) {
    // Made before the test, so that skipped bodies are deleted as well.
    const ZorTemporary<ZorBody> body(located[i]);
    if (!body || (onlyLast && i < located.Size())) continue;
    for (ZorFace* const face : body->GetCells<ZorFace>())
      if (iTool->Contains(face)) oBlamed.Append(iOracle->GetPersistentCellFactory()->GetPersistentCells(face));
  }
  oBlamed.RemoveDuplicates();
}

}  // namespace

// What the zones of a trial bring along, as it stands in the construction body.
struct Maker::Pattern {
  ZorListPtrZorPersistentShell Shells, CapShells;  // caps are among the shells
  // Parallel to Shells: entry i is the side of shell i. Whoever appends to one has to append to
  // the other.
  ZorRawCollint ShellSides;
  bool HasSeparateShells = false;
  // Set by SewTogether. It makes ExtractBodies put all faces into one domain and CheckSupportFaces
  // stricter.
  bool IsOfSeveralTrials = false;
  ZorListPtr<ZorAutoBaseGeoTrack> GeoTracks;
  ZorRawCollint GeoTrackSides;
  ZorListPtr<ZorAutoBasePolyLineSupport> Supports;
  // Both lists may hold nulls, which their readers step over.
  ZorListPtrZorPersistentCell CapCells, RelimitingCells;
};

// The state of a trial while its bodies are sewn one after another. It counts only once all of them are in.
struct Maker::Sewing {
  ZorPersistentBody* Start;
  // A copy of _SupportFaces, because CheckSupportFaces empties groups in it. A trial that fails
  // thus leaves the member as it was.
  std::vector<ZorListPtrZorPersistentFace> SupportFaces;
  TemporaryPersistentBody Result;
  ZorListPtrZorPersistentCell Cells;
  // The first body is sewn into Start, each further one into what the former sewing gave.
  ZorPersistentBody* GetTarget() const { return Result ? Result.get() : Start; }
};

Maker::ZorAutoBaseDressmaker(ZorTopOracle* iOracle, ZorPersistentBody* iConstructionBody, ZorPersistentBody* iBodyToSewInto,
                             const ZorListPtrZorAutoBaseZone& iZones)
    : ZorOracleObject(iOracle),
      _Zones(iZones),
      _ResultBody(iBodyToSewInto),
      _BodyToSewInto(iBodyToSewInto),
      _ConstructionBody(iConstructionBody) {}
Maker::~ZorAutoBaseDressmaker() = default;

ZorPersistentBody* Maker::GetResultBody() const { return _ResultBody == _BodyToSewInto ? nullptr : _ResultBody; }

// Removes the former result, but never the body to sew into, as GetResultBody hides that one.
// Passing _BodyToSewInto therefore means going back to having no result.
void Maker::ReplaceResult(ZorPersistentBody* iBody) {
  if (ZorPersistentBody* const former = GetResultBody()) PersistentBodyRemover{}(former);
  _ResultBody = iBody;
}

void Maker::Sew() {
  if (ZorAUTOOPDEBUG::IsNoSewingDebugEnabled() || !_BodyToSewInto || !_ConstructionBody) return ZorQelnull();
  Oracle()->ReadProgressBar()->StartStep(-5, _Zones.Size());
  Oracle()->CheckForInterruption();
  // Made only if there is none yet, so a strategist that is already there is used again.
  if (!_Strategist) _Strategist = std::make_unique<ZorAutoBaseDressmakerStrategist>(Oracle());
  _Strategist->SetZones(_Zones);
  _Strategist->SetSewByConnectedGroups(_SewByConnectedGroups);
  try {
    SewAllPasses();
  } catch (...) {
    // A partial result doesn't survive an exception, the user's stop included.
    ReplaceResult(_BodyToSewInto);
    throw;
  }
  if (ZorVLXAutoBaseCheckData* const checkData = Oracle()->ReadCheckData()) {
    checkData->SetNumberOfSewings(_Sewings, _SuccessfulSewings);
    checkData->SetNumberOfSewedZones(_SewnZones, _Zones.Size());
  }
}

void Maker::SewAllPasses() {
  // The failed trials are collected over all passes, so that the same trial isn't sewn again when
  // it comes back in a later one.
  ZorAutoBaseSewingTrials trials, failed;
  while (_Strategist->GetNextTrials(trials)) {
    SewIsolatedTrials(trials, failed);
    for (std::unique_ptr<ZorAutoBaseSewingTrial>& trial : trials) {
      ZorListPtrZorPersistentCell blamed;
      if (SewTrial(*trial, failed, blamed)) continue;
      // Has to come before the move, after which the pointer in the list is null. The trial itself
      // lives on in the failed list until all passes are over.
      _Strategist->OnTrialFailed(trial.get(), blamed);
      failed.push_back(std::move(trial));
    }
  }
}

static bool IsAtBorder(ZorAutoBaseLinearZone* iZone) {
  ZorAutoBaseTrack* const side = iZone ? iZone->GetSideTrack(1) : nullptr;
  const ZorAutoBasePolyLineExtractTrack* const track = side ? side->AsPolyLineExtractTrack() : nullptr;
  return iZone && (iZone->IsRelimitedByInputBody() || (track && track->EndsAtBorder()));
}

// Where zones end at the border of a skin it may count as none.
static bool HasEnds(const ZorAutoBaseSewingTrial& iTrial, bool iMayEndAtBorders = false) {
  ZorListPtrZorAutoBaseZone ends;
  iTrial.GetBorderZones(ends);
  return std::ranges::any_of(ends, [&](ZorAutoBaseZone* iZone) {
    const bool isAtBorder = iMayEndAtBorders && IsAtBorder(iZone->AsLinearZone());
    ZorListPtr<ZorAutoBaseTrack> tracks;
    iZone->GetTracks(tracks);
    return !isAtBorder || std::ranges::any_of(tracks, [&](ZorAutoBaseTrack* iTrack) {
      const ZorAutoBaseLinkTrack* const link = iTrack->AsLinkTrack();
      ZorAutoBaseZone* const other = link ? link->GetOtherZone(iZone) : nullptr;
      return other && !iTrial.GetZones().Locate(other);
    });
  });
}

// Each sewing goes through the whole body. Trials without ends are sewn at one go, so that the time doesn't grow with the square
// of their number. Those that can't be sewn like that stay in the list.
void Maker::SewIsolatedTrials(ZorAutoBaseSewingTrials& ioTrials, const ZorAutoBaseSewingTrials& iFailed) {
  std::vector<const ZorAutoBaseSewingTrial*> isolated;
  // Without caps an open trial can't be closed, so it is dropped here and neither sewn nor
  // reported as failed. This precedes the collecting of plain pointers, which would otherwise
  // point to deleted trials.
  if (_WithoutCaps) std::erase_if(ioTrials, [&](const auto& iTrial) { return HasEnds(*iTrial, _MayEndAtBorders); });
  for (const std::unique_ptr<ZorAutoBaseSewingTrial>& trial : ioTrials)
    if (!HasEnds(*trial) && std::ranges::none_of(trial->GetZones(), &ZorAutoBaseZone::HasSeparateShells) &&
        std::ranges::none_of(iFailed, [&](const auto& failed) { return failed->IsSameAs(trial.get()); }))
      isolated.push_back(trial.get());
  SewTogether(isolated);
  // A trial without zones stays in the list, as all_of would be true for it although nothing was
  // sewn. SewTrial then refuses it.
  std::erase_if(ioTrials, [](const std::unique_ptr<ZorAutoBaseSewingTrial>& trial) {
    return trial->GetZones().Size() > 0 && std::ranges::all_of(trial->GetZones(), &ZorAutoBaseZone::IsSewn);
  });
}

void Maker::SewTogether(const std::vector<const ZorAutoBaseSewingTrial*>& iTrials) {
  // Ends the recursion. A single trial is left to SewTrial, which has its own handling of
  // failures.
  if (iTrials.size() < 2) return;
  ZorListPtrZorAutoBaseZone zones;
  for (const ZorAutoBaseSewingTrial* const trial : iTrials) zones.Append(trial->GetZones());
  TellProgress(zones);
  ZorListPtrZorPersistentCell blamed;
  {
    // The marks end with this block, before the parts are tried. Each part marks only its own
    // zones, so that a zone doesn't go without a cap towards one that is no longer sewn along with
    // it.
    const InSewing inSewing(zones);
    Pattern pattern;
    pattern.IsOfSeveralTrials = true;
    if (PreparePattern(zones, pattern) && SewPattern(pattern, blamed)) return NoteSewn(zones);
  }
  // Again without those to blame, or by halves when that tells nothing.
  const auto isGood = [&](const ZorAutoBaseSewingTrial* trial) {
    // Zones without a shell can't be blamed and count as good.
    return std::ranges::none_of(trial->GetZones(), [&](const ZorAutoBaseZone* zone) {
      const ZorPersistentShell* const shell = zone->GetPersistentShell();
      return shell && std::ranges::any_of(blamed, [&](const ZorPersistentCell* cell) { return shell->Contains(cell); });
    });
  };
  std::vector<const ZorAutoBaseSewingTrial*> trials = iTrials;
  auto middle = std::stable_partition(trials.begin(), trials.end(), isGood);
  // If all are good or all are to blame, one part would be the whole list again and the recursion
  // wouldn't end. Of 5 trials with one to blame the parts are 4 and 1; with none to blame they are
  // 2 and 3.
  if (middle == trials.begin() || middle == trials.end())
    middle = trials.begin() + static_cast<std::ptrdiff_t>(trials.size() / 2);
  SewTogether({trials.begin(), middle});
  SewTogether({middle, trials.end()});
}

void Maker::TellProgress(const ZorListPtrZorAutoBaseZone& iNext) const {
  Oracle()->ReadProgressBar()->SetSubstep(_SewnZones);
  Oracle()->CheckForInterruption();
  if (iNext.Size() > 0) ZorQelOutput::GetOut() << "  > Number of ZorAutoFilletZones to sew: " << iNext.Size() << "\n";
}

void Maker::NoteSewn(const ZorListPtrZorAutoBaseZone& iZones) {
  _SewnZones += iZones.Size();
  for (ZorAutoBaseZone* const zone : iZones) zone->SetSewn(true);
}

bool Maker::SewTrial(ZorAutoBaseSewingTrial& ioTrial, const ZorAutoBaseSewingTrials& iFailed,
                     ZorListPtrZorPersistentCell& oBlamed) {
  const ZorListPtrZorAutoBaseZone& zones = ioTrial.GetZones();
  TellProgress(zones);
  if (zones.Size() == 0) return false;
  const InSewing inSewing(zones);
  Pattern pattern;
  const bool isPrepared = PreparePattern(zones, pattern);
  // Told even when the preparation failed, with the caps found up to then.
  ioTrial.SetNumberOfCapShells(pattern.CapShells.Size());
  if (!isPrepared) return false;
  for (ZorPersistentCell* const cell : pattern.RelimitingCells)
    if (cell) cell->SetColor({15, 0, 0});
  // A trial like one that failed before isn't sewn again. The blamed cells stay empty in that
  // case.
  if (std::ranges::any_of(iFailed, [&](const auto& trial) { return trial->IsSameAs(&ioTrial); })) return false;

  if (!SewPattern(pattern, oBlamed)) return false;
  NoteSewn(zones);
  return true;
}

// False when a cap that is needed can't be made.
bool Maker::PreparePattern(const ZorListPtrZorAutoBaseZone& iZones, Pattern& oPattern) const {
  for (ZorAutoBaseZone* const zone : iZones) {
    ZorPersistentShell* const shell = zone->GetPersistentShell();
    // A degenerated zone has no shell to sew, but its tracks and caps are still needed. Other
    // zones without a shell bring nothing.
    if (!shell && !zone->IsDegenerated()) continue;
    if (shell) {
      oPattern.Shells.Append(shell);
      oPattern.ShellSides.Append(zone->GetResultIndex());
      oPattern.HasSeparateShells = oPattern.HasSeparateShells || zone->HasSeparateShells();
    }
    zone->GetLaidDownGeoTracks(oPattern.GeoTracks, oPattern.GeoTrackSides, oPattern.Supports);

    ZorListPtrZorPersistentShell caps;
    ZorRawCollint capSides;
    ZorListPtrZorPersistentCell capCells;
    if (!zone->GetCapSurfaces(caps, capSides, capCells, _ConstructionBody, _Journal, _ClosedInput, _BodyToSewInto)) return false;
    // Caps are sewn like the other shells, so they go into both parallel lists, and once more into
    // CapShells to be told apart later.
    oPattern.Shells.Append(caps);
    oPattern.ShellSides.Append(capSides);
    oPattern.CapShells.Append(caps);
    oPattern.CapCells.Append(capCells);
    if (ZorAUTOOPDEBUG::RelimitFreeFilletByInputBody()) continue;
    ZorListPtrZorPersistentCell trackCells;
    zone->GetTrackCells(trackCells);
    oPattern.RelimitingCells.Append(trackCells);
  }
  return true;
}

// All or nothing: if the second of two bodies fails, the result of the first goes with the local
// state and the members are as before.
bool Maker::SewPattern(const Pattern& iPattern, ZorListPtrZorPersistentCell& oBlamed) {
  const std::vector<ZorTemporary<ZorBody>> bodies = ExtractBodies(iPattern);
  if (bodies.empty()) return false;
  Sewing sewing{_ResultBody, _SupportFaces, nullptr, {}};
  for (const ZorTemporary<ZorBody>& body : bodies) {
    ZorPersistentBody* const next = TrimSew(body.get(), iPattern, sewing, oBlamed);
    if (!next) return false;
    // The former intermediate body is let go only now, since it was the target of the sewing that
    // made this one.
    sewing.Result.reset(next);
  }
  // The strategist has the last word on the finished body, before anything is taken over.
  if (!_Strategist->CanBeFinished(sewing.Result.get())) return false;
  ReplaceResult(sewing.Result.release());
  _SupportFaces = std::move(sewing.SupportFaces);
  _SewnCells.Append(sewing.Cells);
  return true;
}

// For each domain, from 0 on, the first one that it hangs together with. Zones have an edge each where they meet.
static std::vector<int> GroupByEdges(const ZorBody& iBody) {
  std::vector<ZorListPtrZorEdge> edges(iBody.GetNumberOfDomains());
  std::vector<int> groups(edges.size());
  for (int i = 0; i < std::ssize(edges); i++) {
    groups[i] = i;
    for (const ZorDomain::Entry& face : iBody.GetDomain(i + 1)->GetEntries())
      for (ZorCell* const edge : face.Cell->GetBoundary(1)) edges[i].Append(static_cast<ZorEdge*>(edge));
    for (int j = 0; j < i; j++) {
      const auto meets = [&](const ZorEdge* iEdge) {
        return std::ranges::any_of(edges[j], [&](const ZorEdge* iOther) { return CompareEnds(iEdge, iOther) != 0; });
      };
      if (groups[i] == groups[j] || std::ranges::none_of(edges[i], meets)) continue;
      const auto [first, last] = std::minmax(groups[i], groups[j]);
      // The minmax pair refers to elements of the very vector that is changed here. The casts make
      // copies, so that the values stay the same during the replacement.
      std::ranges::replace(groups, int(last), int(first));
    }
  }
  return groups;
}

// One body, or one for each group of shells that is sewn apart. The shells of several trials are one set of faces. None when the
// zones don't hang together as they should.
std::vector<ZorTemporary<ZorBody>> Maker::ExtractBodies(const Pattern& iPattern) const {
  std::vector<ZorTemporary<ZorBody>> bodies;
  ZorTemporary<ZorBody> whole(_ConstructionBody->CreateExtractBodyFromShells(iPattern.Shells, iPattern.ShellSides));
  const int domains = whole ? whole->GetNumberOfDomains() : 0;
  // One common domain lets TrimSew take the faces of all trials in one go, although they don't
  // touch and couldn't be joined.
  if (domains > 1 && iPattern.IsOfSeveralTrials) {
    bodies.emplace_back(whole->GetFactory()->CreateBody());
    ZorDomain* const all = bodies.back()->CreateDomain(2);
    for (int i = 1; i <= domains; i++)
      for (const ZorDomain::Entry& face : whole->GetDomain(i)->GetEntries()) all->AddCell(face.Cell, face.Orientation);
    bodies.back()->AddDomain(all);
    return bodies;
  }
  if (domains == 0) {
    Trace("#t : BodyToSew->GetNbDomains() == 0 !!!");
    return bodies;
  }
  // Several domains may stay together here. TrimSew then joins them first.
  if (domains == 1 || !iPattern.HasSeparateShells) {
    bodies.push_back(std::move(whole));
    return bodies;
  }
  const std::vector<int> groups = GroupByEdges(*whole);
  for (int group = 0; group < domains; group++) {
    // The number of a group is its lowest domain, so each group is met once, at that domain.
    // Groups 0, 1, 0 give two bodies, one with domains 1 and 3 and one with domain 2.
    if (groups[group] != group) continue;
    bodies.emplace_back(whole->GetFactory()->CreateBody());
    for (int i = group; i < domains; i++)
      if (groups[i] == group) bodies.back()->AddDomain(whole->GetDomain(i + 1));
  }
  return bodies;
}

// All that its faces stand for, and from some level on their edges too.
ZorListPtrZorPersistentCell Maker::FindCells(const ZorBody* iBody) const {
  ZorPersistentCellFactory* const factory = _ConstructionBody->GetPersistentCellFactory();
  ZorListPtrZorPersistentCell found;
  const int lowest = Oracle()->IsSwitchActive(ZorQelVersionLevel_AutoFillet_SkinJournal) ? 1 : 2;
  for (int dimension = 2; dimension >= lowest; dimension--)
    for (ZorCell* const cell : iBody->GetCells(dimension)) {
      const ZorListPtrZorPersistentCell known = factory->GetPersistentCells(cell);
      // A cell that the factory doesn't know yet falls back on its unique persistent cell.
      found.Append(known.Size() > 0 ? known : ZorListPtrZorPersistentCell(factory->GetUniquePersistentCell(cell)));
    }
  found.RemoveDuplicates();
  return found;
}

// Zones have an edge each where they meet. Sewn they share it.
static ZorBody* JoinZones(const ZorTopOracle& iOracle, const ZorBody* iBody, ZorQelJournalList* ioJournal) {
  ZorGeoFactory* const factory = iOracle.RetrieveThreadContext()->GetFactory();
  std::vector<ZorTemporary<ZorBody>> parts;
  ZorListPtrZorBody bodies;
  for (int i = 1; i <= iBody->GetNumberOfDomains(); i++) {
    // The assembly takes bodies, not domains, so each domain gets one of its own. They have to
    // live until it has run.
    parts.emplace_back(factory->CreateBody());
    parts.back()->AddDomain(iBody->GetDomain(i));
    bodies.Append(parts.back().get());
  }
  ZorTopData topData(iOracle.GetSoftwareConfiguration(), ioJournal);
  try {
    const std::unique_ptr<ZorHybAssemble> assembly(ZorCreateTopAssemble(factory, &topData, bodies));
    assembly->Run();
    return assembly->GetResult();
  } catch (ZorXHContext&) {
    // No error for the caller: TrimSew goes on with the body as it was and refuses it for its
    // number of domains.
    return nullptr;
  }
}

// The target with the body in it, or null.
ZorPersistentBody* Maker::TrimSew(ZorBody* iBody, const Pattern& iPattern, Sewing& ioSewing,
                                  ZorListPtrZorPersistentCell& oBlamed) {
  const std::string number = std::string("#t : Sewing number ").append(std::to_string(++_Sewings));
  Trace(number.c_str());
  Oracle()->CheckForInterruption();
  const auto refuse = [&](const char* iWhy) {
    if (iWhy) Trace(iWhy);
    Trace((number + " FAILED !").c_str());
    return nullptr;
  };
  ZorAutoBaseThreadContext* const context = Oracle()->RetrieveThreadContext();
  ZorSoftwareConfiguration* const configuration = Oracle()->GetSoftwareConfiguration();
  // One journal for joining and sewing, so that cells can be followed from the extracted body
  // through both steps.
  const auto journal = ZorHandle<ZorQelJournalList>::Adopt(new ZorQelJournalList(configuration));
  const ZorTemporary<ZorBody> joined(iBody->GetNumberOfDomains() > 1 ? JoinZones(*Oracle(), iBody, journal) : nullptr);
  ZorBody* const tool = joined ? joined.get() : iBody;
  if (tool->GetNumberOfDomains() != 1) return refuse("#t : BodyToSew->GetNbDomains() != 1 !!!");
  ZorBody* const sewn = RunTrimSew(tool, iPattern, ioSewing, journal, oBlamed);
  if (!sewn) return refuse(nullptr);
  // Counts what the operator managed. The checks below can still refuse the body.
  ++_SuccessfulSewings;
  sewn->Freeze();
  TemporaryPersistentBody result(_BodyToSewInto->GetPersistentCellFactory()->CreatePersistentBody(context, sewn));

  // Taken from the body before it was joined, since these are the cells of the construction body
  // that the journal starts from.
  const ZorListPtrZorPersistentCell cells = FindCells(iBody);
  const ZorTopJournalSpy spy(configuration);
  // First the cells of the target are carried over into the result, then those of the zones. The
  // two checks that follow ask the result for persistent faces and depend on both.
  ioSewing.GetTarget()->CreateCellsRepresentationFromJournal(context, result.get(), journal, &spy);
  ZorTopJournalSpy creationSpy(configuration);
  creationSpy.SetCreationMode(true);
  _ConstructionBody->CreateCellsListRepresentationFromJournal(context, cells, result.get(), journal, &creationSpy);

  if (!CheckSupportFaces(result.get(), iPattern, ioSewing))
    return refuse("#t : TRIMSEW FORCED TO KO - IMPORTANT PART OF THE BODY REMOVED");
  if (!result->DoAllZorFacesHaveAnAttachedPersistentFace(context))
    return refuse("#t : TRIMSEW FORCED TO KO - ZorFACE WITHOUT PERSISTENTFACE");
  Trace("#t : TrimSew is ok");
  // Noted only after all checks. Later sewings of the same trial pass these faces on as already
  // sewn.
  ioSewing.Cells.Append(cells);
  return result.release();
}

// The operator changes none of its inputs, so that the extracted faces themselves can be sewn.
ZorBody* Maker::RunTrimSew(ZorBody* iBody, const Pattern& iPattern, const Sewing& iSewing, ZorQelJournalList* ioJournal,
                           ZorListPtrZorPersistentCell& oBlamed) const {
  ZorAutoBaseThreadContext* const context = Oracle()->RetrieveThreadContext();
  ZorShell* const shell = ZorTopRibObject::ConvertToShell(iBody->GetDomain(1));
  if (!shell) AutoFilletInternalError();
  const ZorPersistentBody* const target = iSewing.GetTarget();
  ZorBody* const targetBody = target->GetBody(context);

  const ZorListPtrZorFace replaced = FindReplacedFaces(iPattern, target);
  ZorListPtrZorPersistentFace sewn;
  // Faces from earlier trials and from the bodies of this trial that are already in.
  for (const auto& cells : {_SewnCells, iSewing.Cells})
    for (ZorPersistentCell* const cell : cells)
      if (ZorPersistentFace* const face = cell->CastToFace()) sewn.Append(face);
  // What became of a cell of the construction body in this one.
  ZorTopJournalSpy spy(Oracle()->GetSoftwareConfiguration());
  spy.SetLookedUpDimension(-2);
  const auto find = [&](const ZorCell* cell) -> ZorCell* {
    ZorListPtrZorCell images;
    spy.SpyCell(ioJournal, cell, images);
    // A cell that was split or has vanished, or whose image isn't in this body, counts as not
    // found.
    return images.Size() == 1 && iBody->Contains(images[1]) ? images[1] : nullptr;
  };
  ZorListPtrZorFace caps;
  // The pattern covers all bodies of the trial, so caps that belong to another body find no image
  // and are left out.
  for (const ZorPersistentShell* const cap : iPattern.CapShells)
    for (ZorFace* const face :
         ZorPersistentFace::GetListPOfPersistentFacesRepresentation(context, _ConstructionBody, cap->GetPersistentFaces()))
      if (ZorCell* const image = find(face)) caps.Append(static_cast<ZorFace*>(image));
  ZorListPtrZorVertex vertices;
  for (const ZorPersistentCell* const cell : iPattern.RelimitingCells) {
    ZorListPtrZorCell images;
    // Only vertices are of use here. For other cells the list stays empty and nothing is appended.
    if (cell && cell->GetDimension() == 0) cell->GetRepresentationInContainer(context, _ConstructionBody, images);
    if (ZorCell* const image = images.Size() == 1 ? find(images[1]) : nullptr) vertices.Append(static_cast<ZorVertex*>(image));
  }

  const ZorAutoOpCall call("ZorDynSolidTrimSew");
  ZorTopData topData(Oracle()->GetSoftwareConfiguration(), ioJournal);
  const std::unique_ptr<ZorDynTrimSew> sewing(ZorCreateDynTrimSew(context->GetFactory(), &topData, targetBody));
  // The shell is looked up by the first replaced face. With nothing to replace there is none, and
  // null is passed.
  sewing->Replace(replaced, targetBody, replaced.Size() > 0 ? ZorTopTools::GetShell(targetBody, replaced[1]) : nullptr, iBody,
                  shell, 1);
  sewing->SetKeptFaces(ZorPersistentFace::GetListPOfPersistentFacesRepresentation(context, target, _FacesToKeep));
  sewing->SetSewnFaces(ZorPersistentFace::GetListPOfPersistentFacesRepresentation(context, target, sewn));
  sewing->SetCapFaces(caps);
  sewing->SetChecked(true);
  sewing->SetExact(_WithoutCaps);
  sewing->SetVertices(vertices);
  try {
    sewing->Run();
    ZorTemporary<ZorBody> result(sewing->GetResult());
    // When the strategist finds the sewing bad, the result is deleted on return and no cell is
    // blamed; only an error fills that list.
    return result && _Strategist->IsSewnWell(targetBody, result.get()) ? result.release() : nullptr;
  } catch (ZorXHContext& caught) {
    CollectBlamed(Oracle(), caught.Get(), iBody, oBlamed);
    return nullptr;
  }
}

// Those beside the tracks, towards the zones, and those that caps take the place of.
ZorListPtrZorFace Maker::FindReplacedFaces(const Pattern& iPattern, const ZorPersistentBody* iTarget) const {
  const ZorAutoBaseThreadContext* const context = Oracle()->RetrieveThreadContext();
  ZorListPtrZorFace faces;
  // In this mode everything goes except the faces to keep, and the tracks and caps aren't looked
  // at.
  if (_WholeBodyMode) {
    faces = iTarget->GetBody(context)->GetCells<ZorFace>();
    faces.Remove(ZorPersistentFace::GetListPOfPersistentFacesRepresentation(context, iTarget, _FacesToKeep));
    return faces;
  }
  ZorListPtrZorPersistentFace replaced;
  for (int i = 1; i <= iPattern.GeoTracks.Size(); i++) iPattern.GeoTracks[i]->GetSideFaces(iPattern.GeoTrackSides[i], replaced);
  for (ZorPersistentCell* const cell : iPattern.CapCells) {
    if (!cell)
      Trace("#t NULL support");
    else if (ZorPersistentFace* const face = cell->CastToFace())
      replaced.Append(face);
  }
  replaced.RemoveNulls();
  replaced.RemoveDuplicates();
  faces = ZorPersistentFace::GetListPOfPersistentFacesRepresentation(context, iTarget, replaced);
  // Needed a second time, as different persistent faces can stand for the same face in the target.
  faces.RemoveDuplicates();
  return faces;
}

// Whether each support still has a face. One that the trial lies on may go, and isn't looked for any more; with several trials
// nobody knows whose doing that is.
bool Maker::CheckSupportFaces(const ZorPersistentBody* iBody, const Pattern& iPattern, Sewing& ioSewing) const {
  // The faces of all supports that the trial lies on, to tell an expected loss from an unwanted
  // one.
  ZorCellIndex ofTrial;
  for (const ZorAutoBasePolyLineSupport* const support : iPattern.Supports)
    for (const ZorPersistentFace* const face : support->GetFaces()) ofTrial.Add(face);
  for (ZorListPtrZorPersistentFace& group : ioSewing.SupportFaces) {
    // Given up by an earlier sewing, see the end of the loop.
    if (group.Size() == 0) continue;
    if (std::ranges::any_of(group, [&](const ZorPersistentFace* face) { return iBody->Contains(face); })) continue;
    if (iPattern.IsOfSeveralTrials) return false;
    // The lost group has no face on the trial's own supports, so the sewing took away something
    // that it had no business with.
    if (std::ranges::none_of(group, [&](const void* face) { return ofTrial.Find(face) != ZorCellIndex::Absent; })) {
      for (ZorPersistentFace* const face : group) face->SetColor({0, 7, 15});
      return false;
    }
    // Emptied in the state of the trial only. It reaches _SupportFaces when SewPattern takes that
    // state over.
    group.Empty();
  }
  return true;
}
