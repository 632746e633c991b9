/*
 * Joins the strips of one sector into a cone envelope, builds the support that goes with it, and
 * cuts the envelope where it meets the ground and the other sectors. ComputeConeEnvelopBodies
 * comes first, since both support methods take a missing envelope for a sector without cones.
 * SplitConeEnvelopBody comes last, once the other sectors in the ring linked by _Next have their
 * envelopes and supports, because it reads both. Each of these steps refuses to replace a result
 * it already has. The bodies they make stay with the sector until its destructor removes them from
 * their factory.
 */
#include "AutoDraft/ZorAutoDraftHardZoneSubSector.h"

#include "AutoBase/ZorAutoBasePolyLineSupport.h"
#include "AutoBase/ZorAutoBaseUtilities.h"
#include "AutoDraft/ZorAutoDraftHardZoneSubSectorUtilities.h"
#include "AutoDraft/ZorAutoDraftTool.h"
#include "DraftZoneTools.h"
#include "cut/ZorHybIntersect.h"
#include "cut/ZorHybSplit.h"
#include "stream/ZorQelVersionLevel.h"

using SubSector = ZorAutoDraftHardZoneSubSector;
using SubSubSector = ZorAutoDraftHardZoneSubSubSector;

SubSector::ZorAutoDraftHardZoneSubSector(ZorTopOracle* iOracle, ZorAutoBaseThreadContext* iContext,
                                         ZorAutoBasePolyLineSupport* iSupport, SubSubSectors iSubSubSectors, int iSide,
                                         ZorAutoDraftTool* iTool)
    : ZorOracleObject(iOracle),
      _ThreadContext(iContext),
      _Support(iSupport),
      _Tool(iTool),
      _SubSubSectors(std::move(iSubSubSectors)),
      _Side(iSide) {
  // Each strip is told how many strips share the sector. An empty list is accepted: no envelope is
  // then built, and SplitConeEnvelopBody has nothing to do.
  for (const auto& sector : _SubSubSectors) sector->SetNbSubSubSectors(static_cast<int>(_SubSubSectors.size()));
  if (_SubSubSectors.empty()) return;
  _Origin = _SubSubSectors.front()->GetOrigin();
  // Only the two end strips are asked for the origin. If neither has one, the envelope can still
  // be built, but SplitConeEnvelopBody fails, as the way round the border has nowhere to begin.
  if (!_Origin) _Origin = _SubSubSectors.back()->GetOrigin();
}
SubSector::~ZorAutoDraftHardZoneSubSector() {
  while (!_SubSubSectors.empty()) _SubSubSectors.pop_back();
  // ComputeSupportAndConeEnvelopBodiesWithFlag may use the envelope itself as the support.
  // Dropping one of the two pointers keeps the same body from being removed twice.
  if (_SupportBody == _ConeEnvelopBody) _SupportBody = nullptr;
  ZorListPtrZorPersistentBody owned = _ReflectSplits;
  for (ZorPersistentBody* const body : {_SupportBody, _ConeEnvelopBody, _SplitResultBody}) owned.Append(body);
  for (ZorPersistentBody* const body : owned)
    if (body) body->GetPersistentCellFactory()->RemoveBody(body);
}
const char* SubSector::GetClassNameW() const { return "ZorAutoDraftHardZoneSubSector"; }

void SubSector::GetSideTrackFaces(ZorListPtrZorPersistentFace& ioFaces) const {
  // Appends without clearing, so that a caller can gather the faces of several sectors in one
  // list.
  for (const auto& sector : _SubSubSectors) sector->GetSideTrackFaces(ioFaces);
}

HRESULT SubSector::ComputeConeEnvelopBodies(ZorPersistentCellsJournal* ioCellsJournal, double iLength) {
  // A second run would overwrite the pointer to the first envelope, which the destructor could
  // then no longer remove.
  if (_ConeEnvelopBody) return E_FAIL;
  if (_SubSubSectors.empty()) return S_OK;
  const auto neighbourOf = [&](std::size_t i, int direction) {
    // For the first strip, i - 1 wraps round to the largest size_t, so the single test against the
    // size catches both ends and gives null there.
    const std::size_t next = direction > 0 ? i + 1 : i - 1;
    return next < _SubSubSectors.size() ? _SubSubSectors[next].get() : nullptr;
  };
  // Each of the three passes covers the whole sector before the next begins. A junction is thus
  // built only when both its strips have had their revolutions added, and merging starts only when
  // all junctions exist.
  for (std::size_t i = 0; i < _SubSubSectors.size(); ++i)
    if (_SubSubSectors[i]->AddOrphanRevolutions(neighbourOf(i, -1), neighbourOf(i, 1), ioCellsJournal, iLength) != S_OK)
      return E_FAIL;
  // Pairs only: four strips give three junctions, and a single strip skips both this pass and the
  // next.
  for (std::size_t i = 0; i + 1 < _SubSubSectors.size(); ++i)
    if (_SubSubSectors[i]->BuildJunctionWithNext(neighbourOf(i, 1), ioCellsJournal, iLength) != S_OK) return E_FAIL;
  for (std::size_t i = 0; i + 1 < _SubSubSectors.size(); ++i)
    if (_SubSubSectors[i]->MergeConcaveWithNext(neighbourOf(i, 1)) != S_OK) return E_FAIL;
  SubSubSector& last = *_SubSubSectors.back();
  // The passes must have left one chain running through the whole sector. If the first and last
  // strips hold different chains, the envelope is in pieces and can't be used.
  if (!last.GetChainBody() || _SubSubSectors.front()->GetChainBody() != last.GetChainBody()) return E_FAIL;
  _ConeEnvelopBody = last.TakeChainBody();
  // The last strip may hand over no chain body even though it has one to show; its split body then
  // serves as the envelope.
  if (!_ConeEnvelopBody) _ConeEnvelopBody = last.TakeSplitBody();
  return S_OK;
}

// What reflect lines have left of the support, for each strip that hangs from one.
bool SubSector::SplitReflectSupports() {
  for (const auto& sector : _SubSubSectors) {
    // Stays null for a strip with nothing to split, which is no failure.
    ZorPersistentBody* split = nullptr;
    if (sector->SplitReflectSupport(_ReflectSplitFaces, split) != S_OK) return false;
    // Kept at once, so that the destructor also removes the splits made before a later strip
    // fails.
    if (split) _ReflectSplits.Append(split);
  }
  return true;
}

// The parts and faces of the support in one skin, or its first piece.
HRESULT SubSector::AssembleSupport(ZorPersistentBody* iSupport, const ZorListPtrZorPersistentBody& iParts,
                                   const ZorListPtrZorFace& iFaces, bool iIsOnePiece) {
  // The loose faces need a body of their own before they can be assembled with the parts. It is
  // temporary and lives until the end of the method, beyond the assembly that uses it.
  const ZorTemporary<ZorBody> rest(iFaces.Size() > 0 ? MakeBodyOfFaces(GetOnlyShell(iSupport->GetBody(_ThreadContext)), iFaces)
                                                     : nullptr);
  // The journal describes the skin in terms of these bodies, so the support is listed as an origin
  // even when none of its faces are left.
  ZorListPtrZorPersistentBody origins(iSupport);
  origins.Append(iParts);
  ZorListPtrZorBody bodies;
  for (const ZorPersistentBody* const part : iParts) bodies.Append(part->GetBody(_ThreadContext));
  if (rest) bodies.Append(rest.get());
  const auto journal = MakeJournal(Oracle());
  ZorTemporary<ZorBody> skin(AssembleBodies(Oracle(), _ThreadContext, bodies, journal));
  // Domains count from 1. When the skin falls apart, the first domain is kept and the others are
  // dropped.
  if (skin && iIsOnePiece && skin->GetNumberOfDomains() > 1) skin.reset(MakeBodyWith(_ThreadContext, skin->GetDomain(1)));
  _SupportBody = MakePersistent(Oracle(), _ThreadContext, skin.release(), origins, journal);
  return _SupportBody ? S_OK : E_FAIL;
}

// The support of the track, where reflect lines lie on it only above them.
HRESULT SubSector::ComputeSupportAndConeEnvelopBodies() {
  if (_SupportBody) return E_FAIL;
  ZorPersistentBody* const support = _Support ? _Support->GetPersistentExtractBody() : nullptr;
  if (!AreThere(support)) return E_FAIL;
  const ZorBody* const body = support->GetBody(_ThreadContext);
  // An empty support is not an error: the method succeeds and leaves _SupportBody null, so callers
  // can't take S_OK as proof of a support.
  if (!AreThere(body)) return S_OK;
  // Without cones nothing changes the ground. A duplicate is made because the sector removes its
  // support on destruction, and the extract body belongs to _Support.
  if (!_ConeEnvelopBody) {
    _SupportBody = support->SmartDuplicate(_ThreadContext, MakeJournal(Oracle()));
    return _SupportBody ? S_OK : E_FAIL;
  }
  const ZorShell* const shell = GetOnlyShell(body);
  if (!shell || !SplitReflectSupports()) return E_FAIL;
  ZorListPtrZorFace whole = shell->GetCells<ZorFace>();
  // A face cut by a reflect line is taken out whole, since the splits appended to the skin already
  // hold what is left of it. Keeping both would cover the same ground twice.
  whole.Remove(ZorPersistentFace::GetListPOfPersistentFacesRepresentation(_ThreadContext, support, _ReflectSplitFaces));
  return AssembleSupport(support, _ReflectSplits, whole, false);
}

// Older versions take the envelope and its ground for one skin. Without the flag the envelope is enough.
HRESULT SubSector::ComputeSupportAndConeEnvelopBodiesWithFlag(bool iFlag) {
  if (_SupportBody) return E_FAIL;
  if (!iFlag && _ConeEnvelopBody) {
    // Both members now point to one body, which the destructor has to allow for.
    _SupportBody = _ConeEnvelopBody;
    return S_OK;
  }
  ZorPersistentBody* const support = _Support ? _Support->GetPersistentExtractBody() : nullptr;
  if (!AreThere(support)) return E_FAIL;
  const ZorBody* const body = support->GetBody(_ThreadContext);
  if (!AreThere(body)) return S_OK;
  const bool isTrimming = Oracle()->IsSwitchActive(ZorQelVersionLevel_AutoDraft_MissingSubSubSectors);
  // Without an envelope, the ground is copied whole unless the switch asks for the tracks of the
  // other sectors to be left out.
  if (!_ConeEnvelopBody && !isTrimming) {
    _SupportBody = support->SmartDuplicate(_ThreadContext, MakeJournal(Oracle()));
    return _SupportBody ? S_OK : E_FAIL;
  }
  const ZorShell* const shell = GetOnlyShell(body);
  if (!shell) return E_FAIL;
  ZorListPtrZorFace faces = shell->GetCells<ZorFace>();
  const auto facesOf = [&](const ZorListPtrZorPersistentFace& persistent) {
    return ZorPersistentFace::GetListPOfPersistentFacesRepresentation(_ThreadContext, support, persistent);
  };
  if (!_ConeEnvelopBody) {
    ZorListPtrZorPersistentFace ofOthers;
    // Walks the ring from the next sector and stops on coming back here, or at a null link if the
    // ring isn't closed.
    for (const SubSector* other = _Next; other && other != this; other = other->_Next) other->GetSideTrackFaces(ofOthers);
    faces.Remove(facesOf(ofOthers));
    // If the other sectors claim every face, nothing remains to stand on, and that counts as a
    // failure.
    return faces.Size() > 0 ? AssembleSupport(support, {}, faces, false) : E_FAIL;
  }
  if (!SplitReflectSupports()) return E_FAIL;
  // The envelope goes into the same skin as the ground here, unlike in
  // ComputeSupportAndConeEnvelopBodies, which leaves it out.
  ZorListPtrZorPersistentBody parts(_ConeEnvelopBody);
  parts.Append(_ReflectSplits);
  faces.Remove(facesOf(_ReflectSplitFaces));
  const bool isTrimmed = isTrimming && !_SectionFlag;
  if (isTrimmed) {
    ZorListPtrZorPersistentFace own;
    GetSideTrackFaces(own);
    ZorListPtrZorFace around = faces;
    // The sector's own track faces are not tested for crossing, so they stay in the skin even
    // where the envelope runs through them.
    around.Remove(facesOf(own));
    faces.Remove(FindCrossedFaces(shell, around));
  }
  // Taking out the crossed faces can break the skin apart, so only a trimmed one is reduced to a
  // single piece.
  return AssembleSupport(support, parts, faces, isTrimmed);
}

// Those of the shell that the envelope runs through.
ZorListPtrZorFace SubSector::FindCrossedFaces(const ZorShell* iShell, const ZorListPtrZorFace& iFaces) const {
  ZorListPtrZorFace crossed;
  // Every face may belong to the track, and then there is no skin to intersect with.
  if (iFaces.Size() == 0) return crossed;
  const ZorTemporary<ZorBody> around(MakeBodyOfFaces(iShell, iFaces));
  ZorTopData data(Oracle()->GetSoftwareConfiguration());
  const ZorTemporary<ZorBody> meeting(RunOperator("ZorHybIntersect", [&] {
    return ZorCreateTopIntersect(_ThreadContext->GetFactory(), &data, _ConeEnvelopBody->GetBody(_ThreadContext), around.get());
  }));
  if (!meeting) return crossed;
  // Each edge of the intersection lies on faces of the skin, and those supports name the faces
  // crossed. Supports that are not faces are passed over by the cast.
  for (const ZorEdge* const edge : meeting->GetCells<ZorEdge>())
    for (const ZorCellUse& use : edge->GetSupports(around.get()))
      if (auto* const face = dynamic_cast<ZorFace*>(use.Cell)) crossed.Append(face);
  return crossed;
}

// The faces round a corner, each once: where a reflect line has cut one, what is left of it.
class SubSector::Surroundings {
 public:
  // The sector's own track faces are gathered once, as Add has to leave them out of every source.
  Surroundings(const SubSector& iOwner) : _Owner(iOwner) { iOwner.GetSideTrackFaces(_OwnFaces); }

  bool Add(const SubSector& iSector, const ZorPersistentBody* iSource) {
    const ZorBody* const body = iSource ? iSource->GetBody(_Owner._ThreadContext) : nullptr;
    if (!AreThere(body)) return false;
    // Sources are numbered from 1 in the order they are added. Assemble uses the number to rebuild
    // each one as a body of its own.
    ++_NbSources;
    for (ZorDomain* const domain : body->GetDomains(2, 2))
      for (const ZorDomain::Entry& entry : domain->GetEntries()) {
        auto* const face = static_cast<ZorFace*>(static_cast<ZorCell*>(entry.Cell));
        // Different bodies may hold different cells for the same ground. The persistent face is
        // what they have in common, so duplicates are found by it and not by the cell.
        ZorPersistentFace* const persistent =
            ZorPersistentFace::GetUniquePersistentFaceFromZorFace(_Owner.Oracle()->GetPersistentCellFactory(), face);
        if (!AreThere(persistent)) return false;
        if (_OwnFaces.Locate(persistent)) continue;
        const Entry found{face, entry.Orientation, persistent, iSector._ReflectSplitFaces.Locate(persistent) > 0, _NbSources};
        const auto known = std::ranges::find(_Faces, persistent, &Entry::Persistent);
        // A cut face wins over a whole one, and pieces from one source stay together. If source 1
        // brings a face whole and source 2 brings it in two pieces, the first piece replaces the
        // whole face and the second is appended. A whole face that another source has already
        // brought is ignored.
        if (known == _Faces.end())
          _Faces.push_back(found);
        else if (found.IsCut && !known->IsCut)
          *known = found;
        else if (found.IsCut && known->Source != _NbSources)
          ZorQelOutput::GetOut() << "QORVA : deux reflectLine sur une même face dans la même HardZone\n";
        else if (known->Source == _NbSources)
          _Faces.push_back(found);  // another piece of it
      }
    return true;
  }

  // One skin of all; null without faces.
  ZorBody* Assemble() const {
    // Owns the bodies while the list holds bare pointers to them, so it has to outlive the
    // assembly.
    std::vector<ZorTemporary<ZorBody>> parts;
    ZorListPtrZorBody bodies;
    for (int source = 1; source <= _NbSources; ++source) {
      ZorListPtrZorCell faces;
      ZorRawCollint orientations;
      for (const Entry& entry : _Faces)
        if (entry.Source == source) {
          faces.Append(entry.Face);
          // Anything but -1 counts as forward, so an orientation of 0 is turned into 1.
          orientations.Append(entry.Orientation == -1 ? -1 : 1);
        }
      // A source can lose all its faces to cut ones found later, or have brought only known ones.
      if (faces.Size() == 0) continue;
      parts.emplace_back(
          ZorAutoBaseUtilities(_Owner.Oracle(), _Owner._ThreadContext).CreateBodyFromCellPack(faces, &orientations));
      bodies.Append(parts.back().get());
    }
    return bodies.Size() > 0 ? AssembleBodies(_Owner.Oracle(), _Owner._ThreadContext, bodies, nullptr) : nullptr;
  }

 private:
  struct Entry {
    ZorFace* Face;
    short Orientation;
    ZorPersistentFace* Persistent;
    bool IsCut;
    int Source;
  };
  const SubSector& _Owner;
  ZorListPtrZorPersistentFace _OwnFaces;
  std::vector<Entry> _Faces;
  int _NbSources = 0;
};

// Where the envelope meets another skin, but for its own border.
void SubSector::AddCuttingWires(ZorBody* iEnvelope, ZorBody* iOther, const ZorListPtrZorEdge& iBorder,
                                std::vector<ZorTemporary<ZorBody>>& ioWires) const {
  ZorTopData data(Oracle()->GetSoftwareConfiguration());
  const ZorTemporary<ZorBody> meeting(RunOperator(
      "ZorHybIntersect", [&] { return ZorCreateTopIntersect(_ThreadContext->GetFactory(), &data, iEnvelope, iOther); }));
  // No intersection simply adds no wire; the callers don't treat it as an error.
  if (!meeting) return;
  for (const ZorDomain* const wire : meeting->GetDomains(1, 1)) {
    const ZorTemporary<ZorBody> all(
        MakeWireWithoutBorder(ZorAutoBaseUtilities(Oracle(), _ThreadContext), wire, iEnvelope, iBorder));
    // Taking the border edges out can leave several wires from one. Each gets its own body,
    // because the way is cut by one wire at a time.
    for (int i = 1; all && i <= all->GetNumberOfDomains(); ++i)
      ioWires.emplace_back(MakeBodyWith(_ThreadContext, all->GetDomain(i)));
  }
}

// Turns off the way round the envelope along each wire that crosses it first.
bool SubSector::FollowWires(Way& ioWay, std::vector<ZorTemporary<ZorBody>>& ioWires, bool iFlag) const {
  // Bounds the search, since only the wire being followed is skipped and two wires could otherwise
  // send the way back and forth for ever. Three wires allow eight searches: at most seven cuts and
  // a last search that finds nothing.
  std::size_t turns = 2 * ioWires.size() + 2;
  // The way takes over the bodies, leaving empty entries in the caller's vector.
  for (ZorTemporary<ZorBody>& wire : ioWires) ioWay.AddCuttingBody(std::move(wire));
  for (bool isFound = true; isFound; --turns) {
    if (turns == 0 || ioWay.FindNearestCuttingBody(isFound, iFlag) != S_OK) {
      Trace("#t : Wires selection KO");
      return false;
    }
    if (isFound && ioWay.SplitAtCutPoint() != S_OK) return false;
  }
  return true;
}

bool SubSector::FollowAll(Way& ioWay, ZorBody* iEnvelope, const ZorListPtrZorEdge& iBorder) const {
  Surroundings surroundings(*this);
  std::vector<ZorTemporary<ZorBody>> wires;
  const SubSector* sector = this;
  do {
    // Starts at the next sector and ends with this one. A missing link leads straight back here,
    // so a sector on its own visits just itself.
    sector = sector->_Next ? sector->_Next : this;
    const bool isOwn = sector == this;
    if (isOwn && !IsCutByOwnSupport()) continue;  // others are the ground
    // Other envelopes are met one by one, whereas the supports are first joined into one skin, so
    // that a face shared by several sectors cuts only once.
    if (!isOwn && sector->_ConeEnvelopBody)
      AddCuttingWires(iEnvelope, sector->_ConeEnvelopBody->GetBody(_ThreadContext), iBorder, wires);
    // This sector is cut by the untouched ground, not by _SupportBody, which may contain the
    // envelope itself.
    const ZorPersistentBody* const source = isOwn && _Support ? _Support->GetPersistentExtractBody() : sector->_SupportBody;
    if (source && !surroundings.Add(*sector, source)) return false;
  } while (sector != this);
  const ZorTemporary<ZorBody> around(surroundings.Assemble());
  if (!AreThere(around.get())) return false;
  AddCuttingWires(iEnvelope, around.get(), iBorder, wires);
  // All wires compete together, so the order of the sectors doesn't decide which crossing comes
  // first.
  return FollowWires(ioWay, wires, false);
}

// The older way.
bool SubSector::FollowOneAfterAnother(Way& ioWay, ZorBody* iEnvelope, const ZorListPtrZorEdge& iBorder) const {
  ZorListPtrZorPersistentFace ownFaces;
  GetSideTrackFaces(ownFaces);
  const SubSector* sector = this;
  do {
    sector = sector->_Next ? sector->_Next : this;
    const bool isOwn = sector == this;
    if (isOwn && !IsCutByOwnSupport()) continue;
    const ZorPersistentBody* const source = !isOwn     ? sector->_SupportBody
                                            : _Support ? _Support->GetPersistentExtractBody()
                                                       : nullptr;
    const ZorBody* const body = source ? source->GetBody(_ThreadContext) : nullptr;
    // Unlike in FollowAll, a sector without a support stops the whole search here.
    if (!AreThere(body)) return false;
    // Cells of this source that stand for the sector's own track; they must not cut its envelope.
    const ZorListPtrZorCell left = ZorPersistentFace::GetListPOfPersistentFacesRepresentation(_ThreadContext, source, ownFaces);
    ZorListPtrZorCell faces;
    ZorRawCollint orientations;
    for (const ZorDomain* const shell : body->GetDomains(2, 2))
      for (const ZorDomain::Entry& entry : shell->GetEntries()) {
        if (left.Locate(entry.Cell)) continue;
        faces.Append(entry.Cell);
        orientations.Append(entry.Orientation == -1 ? -1 : 1);
      }
    if (faces.Size() == 0) continue;
    const ZorTemporary<ZorBody> around(
        ZorAutoBaseUtilities(Oracle(), _ThreadContext).CreateBodyFromCellPack(faces, &orientations));
    std::vector<ZorTemporary<ZorBody>> wires;
    AddCuttingWires(iEnvelope, around.get(), iBorder, wires);
    // The flag is set for sectors without cones, and makes IsBeyondOrigin stricter about crossings
    // at the joints between pieces.
    if (!FollowWires(ioWay, wires, !sector->_ConeEnvelopBody)) return false;
    // The wires of one sector are forgotten before the next is tried, but the way keeps the turns
    // already made, so the order of the ring matters.
    ioWay.RemoveCuttingBodies();
  } while (sector != this);
  return true;
}

HRESULT SubSector::SplitConeEnvelopBody() {
  if (_SplitResultBody) return E_FAIL;
  if (!_ConeEnvelopBody) return S_OK;
  ZorBody* const envelope = _ConeEnvelopBody->GetBody(_ThreadContext);
  const ZorShell* const shell = GetOnlyShell(envelope);
  if (!shell || !_Origin) return E_FAIL;
  ZorListPtrZorEdge border;
  ZorRawCollint orientations;
  // The border is the closed way that is followed below. It is also needed to tell real crossings
  // from places where the envelope merely touches the ground along its own edge.
  if (!FindBorder(ZorAutoBaseUtilities(Oracle(), _ThreadContext), envelope, shell, border, orientations)) {
    Trace("#t : Cones that cross each other have no border");
    return E_FAIL;
  }
  Way way(Oracle(), _ThreadContext, _Tool, border, orientations, *_Origin);
  if (way.Init() != S_OK) {
    Trace("#t : SubSectorUtilities init failed");
    return E_FAIL;
  }
  const bool isFollowed = Oracle()->IsSwitchActive(ZorQelVersionLevel_AutoDraft_R19SP2)
                              ? FollowAll(way, envelope, border)
                              : FollowOneAfterAnother(way, envelope, border);
  if (!isFollowed) return E_FAIL;
  const ZorTemporary<ZorBody> wire = way.TakeSplitWire();
  // A wire exists only after at least one turn, so an envelope that nothing crosses ends here as a
  // failure.
  if (!wire) return E_FAIL;
  const auto journal = MakeJournal(Oracle());
  // The journal is filled by the split and then ties the faces of the result to those of the
  // envelope, so the same one must go to both calls.
  ZorTopData data(Oracle()->GetSoftwareConfiguration(), journal);
  ZorBody* const cut = RunOperator("ZorHybSplit", [&] {
    ZorHybSplit* const split = ZorCreateTopSplitShell(_ThreadContext->GetFactory(), &data, envelope, wire.get(),
                                                      _Tool->GetMode() == ZorAutoDraftTool::Remove ? 1 : 4, 0);
    split->DesactiveFatEdgeTreatment();
    return split;
  });
  _SplitResultBody = MakePersistent(Oracle(), _ThreadContext, cut, _ConeEnvelopBody, journal);
  if (!_SplitResultBody) {
    Trace("#t : Final Split Shell KO");
    return E_FAIL;
  }
  // Frozen only once the result is known to exist.
  _SplitResultBody->Freeze();
  return S_OK;
}
