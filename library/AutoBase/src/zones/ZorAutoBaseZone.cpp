/*
 * Keeps the ring of tracks that bounds a zone, together with the zone's shell, result body and
 * sewing flags. _Tracks and _Sides run in step, entry i of one belonging to entry i of the other,
 * and the first track follows the last. Link tracks lead to the zones next door, and the neighbour
 * searches, the collecting of connected zones and the choice of cap surfaces all go through them.
 * Tracks must be added before anything that walks the ring.
 */
#include "AutoBase/ZorAutoBaseZone.h"

#include "../recognition/DebugDisplay.h"
#include "AutoBase/ZorAUTOOPDEBUG.h"
#include "AutoBase/ZorAutoBaseGeoTrack.h"
#include "AutoBase/ZorAutoBaseLinkTrack.h"
#include "AutoBase/ZorAutoBasePolyLineExtractTrack.h"
#include "persistent/ZorPersistentCellsJournal.h"

ZorAutoBaseZone::~ZorAutoBaseZone() { ReleaseResultBody(); }
const char* ZorAutoBaseZone::GetClassNameW() const { return "ZorAutoBaseZone"; }

void ZorAutoBaseZone::FreeUselessDataAfterConstruction() {
  for (ZorAutoBaseTrack* const track : _Tracks)
    if (ZorAutoBasePolyLineExtractTrack* const extractTrack = track->AsPolyLineExtractTrack()) extractTrack->FreeExtractData();
}
void ZorAutoBaseZone::ROdeShow() {
  ZorAutoBaseColor color;
  GetDisplayColor(color);
  ShowTracks(color);
  ZorMathPoint middle;
  // The tracks are already shown by now; without a middle point only the trace line is left out.
  if (!EstimateMiddle(middle)) return;
  const std::string name = "  * zone " + std::to_string(GetTag());
  AutoFilletTrace((name + " " + DescribePlace(middle) + " " + DescribeColor(color)).c_str());
}
bool ZorAutoBaseZone::IsLinear() { return false; }
void ZorAutoBaseZone::ShowTracks(const ZorAutoBaseColor& iColor) {
  for (ZorAutoBaseTrack* const track : _Tracks) track->Show(iColor);
}
void ZorAutoBaseZone::GetDisplayColor(ZorAutoBaseColor& ioColor) { ioColor = {15, 15, 15}; }
bool ZorAutoBaseZone::IsFreeEnd(ZorAutoBaseTrack*, int) { return false; }
void ZorAutoBaseZone::GetResultFaces(ZorListPtrZorPersistentCell&) {}

void ZorAutoBaseZone::ConnectTracks(ZorListPtrZorAutoBaseBuildableObject& ioObjects) {
  // The loop runs over a copy, so that its indices and count hold even if connecting a track
  // changes the zone's own list.
  const ZorListPtr<ZorAutoBaseTrack> ring = _Tracks;
  const int count = ring.Size();
  // With three tracks, the first gets the third as previous and the second as next, and the third
  // gets the second and the first. A lone track is its own previous and next.
  for (int i = 1; i <= count; ++i) ConnectTrack(ring[i], ring[i == 1 ? count : i - 1], ring[i == count ? 1 : i + 1], ioObjects);
}
void ZorAutoBaseZone::ConnectTrack(ZorAutoBaseTrack* iTrack, ZorAutoBaseTrack* iPrevious, ZorAutoBaseTrack* iNext,
                                   ZorListPtrZorAutoBaseBuildableObject& ioObjects) {
  iTrack->ConnectInZone(this, iPrevious, iNext, ioObjects);
}
void ZorAutoBaseZone::GetTrackCells(ZorListPtrZorPersistentCell& oCells) {
  oCells.Empty();
  for (ZorAutoBaseTrack* const track : _Tracks) {
    ZorListPtrZorPersistentCell cells;
    track->GetBoundaryCells(cells);
    oCells.Append(cells);
  }
}
ZorAutoBaseLinearZone* ZorAutoBaseZone::AsLinearZone() { return nullptr; }
ZorAutoBaseHardZone* ZorAutoBaseZone::AsHardZone() { return nullptr; }
ZorAutoFilletMultiConvexityCornerZone* ZorAutoBaseZone::AsMultiConvexityCornerZone() { return nullptr; }

// Tells the track its zone and side and then extends both lists together, which keeps them in
// step.
void ZorAutoBaseZone::AddTrack(ZorAutoBaseTrack* iTrack, int iSide) {
  if (!iTrack) return ZorQelnull();
  iTrack->SetZone(iSide, this);
  _Tracks.Append(iTrack);
  _Sides.Append(iSide);
}
void ZorAutoBaseZone::AddTracks(const ZorListPtr<ZorAutoBaseTrack>& iTracks, const ZorRawCollint& iSides) {
  for (int i = 1; i <= iTracks.Size(); ++i) {
    // A null entry stops the loop, and the tracks before it stay added.
    if (!iTracks[i]) return ZorQelnull();
    AddTrack(iTracks[i], iSides[i]);
  }
}

// Wraps at both ends: among four tracks, direction 1 from the fourth gives the first, and -1 from
// the first gives the fourth. The track must be in the ring and the direction 1 or -1.
ZorAutoBaseTrack* ZorAutoBaseZone::GetNextTrack(const ZorAutoBaseTrack* iTrack, int iDirection) const {
  const int place = _Tracks.Locate(const_cast<ZorAutoBaseTrack*>(iTrack));
  if ((iDirection != 1 && iDirection != -1) || !place) AutoFilletInternalError();
  const int next = place + iDirection;
  return _Tracks[next < 1 ? _Tracks.Size() : next > _Tracks.Size() ? 1 : next];
}
ZorAutoBaseLinkTrack* ZorAutoBaseZone::FindNextLinkTrack(ZorAutoBaseTrack* iTrack, int iDirection) const {
  // As many steps as there are tracks make one full turn, so iTrack itself is looked at last and
  // is returned if it is the only link track.
  for (int step = 0; step < _Tracks.Size(); ++step) {
    iTrack = GetNextTrack(iTrack, iDirection);
    if (ZorAutoBaseLinkTrack* const link = iTrack->AsLinkTrack()) return link;
  }
  ZorQelnull();
  return nullptr;
}
ZorAutoBasePolyLineExtractTrack* ZorAutoBaseZone::FindExtractTrackWith(const ZorAutoBasePolyLineExtract* iExtract) const {
  for (ZorAutoBaseTrack* const track : _Tracks)
    if (ZorAutoBasePolyLineExtractTrack* const extractTrack = track->AsPolyLineExtractTrack();
        extractTrack && extractTrack->ContainsExtract(iExtract))
      return extractTrack;
  return nullptr;
}
ZorAutoBaseLinkTrack* ZorAutoBaseZone::GetLinkTrackTowards(const ZorAutoBaseZone* iZone) const {
  // The first match in ring order wins when several link tracks lead to the same zone.
  for (ZorAutoBaseTrack* const track : _Tracks)
    if (ZorAutoBaseLinkTrack* const link = track->AsLinkTrack(); link && link->GetOtherZone(this) == iZone) return link;
  return nullptr;
}

// oTracks is emptied first, while ioSupports only grows, so that one list can gather the supports
// of several zones without repeats. A laid-down track without a support still counts.
void ZorAutoBaseZone::GetLaidDownTracks(ZorListPtr<ZorAutoBaseTrack>& oTracks,
                                        ZorListPtr<ZorAutoBasePolyLineSupport>& ioSupports) const {
  oTracks.Empty();
  for (ZorAutoBaseTrack* const track : _Tracks) {
    ZorAutoBasePolyLineSupport* support = nullptr;
    if (!track->IsLaidDown(support)) continue;
    oTracks.Append(track);
    if (support && !ioSupports.Locate(support)) ioSupports.Append(support);
  }
}
void ZorAutoBaseZone::GetLaidDownGeoTracks(ZorListPtr<ZorAutoBaseGeoTrack>& ioGeoTracks, ZorRawCollint& ioSides,
                                           ZorListPtr<ZorAutoBasePolyLineSupport>& ioSupports) const {
  ZorListPtr<ZorAutoBaseTrack> tracks;
  GetLaidDownTracks(tracks, ioSupports);
  for (ZorAutoBaseTrack* const track : tracks) {
    // A geotrack and its side are appended together, so the two lists stay in step; a track
    // without a geotrack is traced and left out of both.
    if (ZorAutoBaseGeoTrack* const geoTrack = track->GetGeoTrack()) {
      ioGeoTracks.Append(geoTrack);
      ioSides.Append(track->GetSide(this));
    } else {
      Trace("#t : GetLaidDownGeoTracks() -> Track without a geotrack");
    }
  }
}
void ZorAutoBaseZone::CreateTrackGeoVertices() {
  for (ZorAutoBaseTrack* const track : _Tracks) track->CreateExtremityGeoVertices();
}

void ZorAutoBaseZone::SetResultBody(ZorPersistentBody* iBody, const ZorListPtrZorPersistentCell* iCells) {
  _ResultBody = iBody;
  // The zone keeps a list of its own, so the caller's may go away afterwards. A null iCells drops
  // the cells held before.
  _ResultCells = iCells ? std::make_unique<ZorListPtrZorPersistentCell>(*iCells) : nullptr;
}
// Clears the pointer after removing the body, so that a further call, such as the one from the
// destructor, doesn't remove it twice.
void ZorAutoBaseZone::ReleaseResultBody() {
  if (_ResultBody) Oracle()->PersistentCellFactory()->RemoveBody(_ResultBody, true);
  _ResultBody = nullptr;
  _ResultCells.reset();
}
void ZorAutoBaseZone::SetPersistentShell(ZorPersistentShell* iShell, int iGroup) {
  _PersistentShell = iShell;
  if (ZorAUTOOPDEBUG::IsGroupSurfacesDebugEnabled()) ZorAUTOOPDEBUG::AddShell(iGroup, iShell);
}
// The shell may be set before construction ends, but is handed out only once the status is
// ZorAutoFilletBuilt.
ZorPersistentShell* ZorAutoBaseZone::GetPersistentShell() const {
  return GetStatus() == ZorAutoFilletBuilt ? _PersistentShell : nullptr;
}

void ZorAutoBaseZone::ReportConstructionJournal(ZorAutoBaseThreadContext* iContext, ZorPersistentCellsJournal* ioCellsJournal,
                                                const ZorQelJournalList* iJournal, const ZorPersistentBody* iBody,
                                                bool iWithGeoTracks) const {
  if (!ioCellsJournal || !iJournal || !iBody) return ZorQelnull();
  // Declared outside the block because iJournal may point to the journal it holds until the report
  // at the end.
  ZorHandle<ZorQelJournalList> whole;
  if (iWithGeoTracks) {
    whole = ZorHandle<ZorQelJournalList>::Adopt(new ZorQelJournalList(iJournal->GetConfiguration()));
    // The side faces go into a new journal with the same configuration, since the one passed in is
    // const. The index is needed to pick the side that belongs to the track.
    for (int i = 1; i <= _Tracks.Size(); ++i)
      if (const ZorAutoBaseGeoTrack* const geoTrack = _Tracks[i]->GetGeoTrack())
        geoTrack->ReportSideFaces(iContext, whole, _Sides[i]);
    iJournal->Duplicate(whole, 1);
    iJournal = whole;
  }
  ioCellsJournal->ReportCreationFromQelJournal(iJournal, iBody->GetAllZorCells(iContext, 2), nullptr, 1, 0, 1);
}

// True for a zone that is still to be sewn. A degenerated zone needs no shell and counts even when
// deactivated; any other must be active and have a built shell.
bool ZorAutoBaseZone::GetSewingState() const {
  if (_Sewn) return false;
  return _Degenerated || (!_Deactivated && GetPersistentShell());
}

// Asks the tracks in ring order for their cap surfaces and stops at the first failure. oShells and
// oSides stay in step, whereas oCells is one flat list. After a failure the lists keep what was
// gathered so far.
bool ZorAutoBaseZone::GetCapSurfaces(ZorListPtrZorPersistentShell& oShells, ZorRawCollint& oSides,
                                     ZorListPtrZorPersistentCell& oCells, ZorPersistentBody* ioConstructionBody,
                                     ZorPersistentCellsJournal* ioCellsJournal, bool iPlanarCapAllowed,
                                     ZorPersistentBody* iBodyToSewInto) {
  oShells.Empty();
  oSides.Empty();
  oCells.Empty();
  bool hasFailed = false;
  for (int i = 1; i <= _Tracks.Size() && !hasFailed; ++i) {
    if (const ZorAutoBaseLinkTrack* const link = _Tracks[i]->AsLinkTrack()) {
      const ZorAutoBaseZone* const other = link->GetOtherZone(this);
      // No cap is asked for towards a zone that is sewn or being sewn.
      if (other && (other->_Sewn || other->_InSewing)) continue;
    }
    ZorListPtrZorPersistentCell cells;
    ZorPersistentShell* const shell =
        _Tracks[i]->GetCapSurface(ioConstructionBody, ioCellsJournal, hasFailed, cells, iPlanarCapAllowed, iBodyToSewInto);
    // A track may have no cap without having failed; only hasFailed ends the loop.
    if (!shell) continue;
    oShells.Append(shell);
    oSides.Append(_Sides[i]);
    oCells.Append(cells);
  }
  return !hasFailed;
}

void ZorAutoBaseZone::AddObjectPair(ZorAutoBaseZone* iFirst, ZorAutoBaseZone* iSecond) {
  _PairFirsts.Append(iFirst);
  _PairSeconds.Append(iSecond);
}

// Calls the visitor once for each link track that leads to a zone, so a neighbour reached over two
// link tracks is visited twice.
template <class Visit>
void ZorAutoBaseZone::VisitNeighbours(bool iSkipCapped, const Visit& iVisit) const {
  for (ZorAutoBaseTrack* const track : _Tracks) {
    ZorAutoBaseLinkTrack* const link = track->AsLinkTrack();
    if (!link || (iSkipCapped && link->IsCapSurfaceRequested())) continue;
    if (ZorAutoBaseZone* const other = link->GetOtherZone(this)) iVisit(other);
  }
}
void ZorAutoBaseZone::GetNeighbourZones(ZorListPtrZorAutoBaseZone& ioZones, bool iSkipMarked, bool iMark,
                                        bool iSkipCapped) const {
  VisitNeighbours(iSkipCapped, [&](ZorAutoBaseZone* zone) {
    // The mark is tested before it is set. With both flags on, a zone behind two link tracks is
    // appended at the first visit and skipped at the second.
    if (!iSkipMarked || !zone->_Mark) ioZones.Append(zone);
    if (iMark) zone->_Mark = true;
  });
}
void ZorAutoBaseZone::GetConnectedZones(ZorListPtrZorAutoBaseZone& oZones, bool iSkipCapped) {
  oZones.Empty();
  // A marked zone gives an empty list. The marks are left standing, so a later call from a zone
  // found here finds nothing as long as they do.
  if (_Mark) return;
  _Mark = true;
  oZones.Append(this);
  // The list is also the queue, so its size is read again at each turn. For zones A, B and C in a
  // row, A adds B, then B skips the marked A and adds C.
  for (int i = 1; i <= oZones.Size(); ++i) {
    const ZorAutoBaseZone* const zone = oZones[i];
    zone->GetNeighbourZones(oZones, true, true, iSkipCapped);
  }
}

void ZorAutoBaseZone::Dump(const ZorPersistentBody* iBody, ZorQelOutput& ioOutput) {
  if (!iBody) return ZorQelnull();
  ioOutput << GetTypeName() << GetTag() << " (Ctor = ";
  DumpConstructor(ioOutput);
  ioOutput << ") -> ";
  if (_Deactivated)
    ioOutput << "Deactivated, ";
  else if (!_Sewn)
    ioOutput << "Not sewn, ";
  // Reads the member and not GetPersistentShell, so the shell of a zone that isn't built yet is
  // shown too.
  if (_PersistentShell)
    _PersistentShell->Dump(Oracle()->RetrieveThreadContext(), iBody, ioOutput);
  else
    ioOutput << "No PersistentShell";
}
