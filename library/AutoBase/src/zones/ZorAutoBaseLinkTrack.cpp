/*
 * Handles the track across the end of a zone, which may be paired with the link track of the zone
 * on the other side. One track of a pair follows the other, and the master alone holds the cap
 * surface state, so both give the same answer. A cap is first requested or cancelled, which
 * settles once whether it is needed, and is built when GetCapSurface first asks for it. The
 * request must come before that, since it brings the support, orientation and length.
 */
#include "AutoBase/ZorAutoBaseLinkTrack.h"

#include "AutoBase/ZorAutoBaseGeoTrack.h"
#include "AutoBase/ZorAutoBaseGeoVertex.h"
#include "AutoBase/ZorAutoBaseUtilities.h"
#include "AutoBase/ZorAutoBaseZone.h"

ZorAutoBaseLinkTrack* ZorAutoBaseLinkTrack::CreateOppositeTrack(ZorAutoBaseLinkTrack* iTrack, bool iBothWays) {
  auto* const track = new ZorAutoBaseLinkTrack(iTrack->Oracle());
  track->_Opposite = iTrack;
  track->_FollowsOpposite = true;
  // When not linked both ways, the new track knows iTrack, but iTrack still behaves as if it had
  // no opposite.
  if (iBothWays) iTrack->_Opposite = track;
  return track;
}
const char* ZorAutoBaseLinkTrack::GetClassNameW() const { return "ZorAutoBaseLinkTrack"; }

ZorAutoBaseTrack* ZorAutoBaseLinkTrack::GetMasterTrack() {
  if (!_FollowsOpposite) return this;
  if (!_Opposite) ZorQelnull();
  // This goes one step, not along a chain: the opposite is taken as master without asking whether
  // it follows another.
  return _Opposite;
}
ZorAutoBaseLinkTrack* ZorAutoBaseLinkTrack::GetMasterLinkTrack() {
  ZorAutoBaseTrack* const master = GetMasterTrack();
  return master ? master->AsLinkTrack() : nullptr;
}
ZorAutoBaseLinkTrack* ZorAutoBaseLinkTrack::AsLinkTrack() { return this; }

ZorAutoBaseZone* ZorAutoBaseLinkTrack::GetOtherZone(const ZorAutoBaseZone* iZone) const {
  if (!_Opposite) return nullptr;
  if (iZone == GetZone()) return _Opposite->GetZone();
  // A zone that lies on neither side gets null, the same answer as for a track without an
  // opposite.
  return iZone == _Opposite->GetZone() ? GetZone() : nullptr;
}
bool ZorAutoBaseLinkTrack::IsLaidDown(ZorAutoBasePolyLineSupport*& oSupport) {
  oSupport = nullptr;
  if (!GetZone() || !_Opposite) return false;
  return GetZone()->IsSewn() || (_Opposite->GetZone() && _Opposite->GetZone()->IsSewn());
}

void ZorAutoBaseLinkTrack::CreateConstructor() {
  ZorAutoBaseTrack::CreateConstructor();
  // The opposite is told to wait for this track, so that a shared border is made once. Of two
  // linked tracks, this one does the work.
  if (_Opposite) _Opposite->UseWaitConstructor(this);
}

void ZorAutoBaseLinkTrack::GetBoundaryCells(ZorListPtrZorPersistentCell& oCells) {
  // A shared border is no boundary. The list is left as the caller passed it, not emptied.
  if (!_ModeFlag || _Opposite) return;
  oCells.Empty();
  for (const int end : {-1, 1})
    if (const ZorAutoBaseGeoVertex* const vertex = GetVertex(end)) oCells.Append(vertex->_Vertex);
  if (oCells.Size() != 2 || !oCells[1] || !oCells[2] || !ZorAutoBaseIsSharpEdgeInSmoothSkinActive(Oracle())) return;
  // It closes on one vertex.
  const auto findCell = [&](const ZorPersistentCell* iCell) {
    return iCell->GetCellRepresentation(Oracle()->RetrieveThreadContext(), iCell->GetDefaultContainer());
  };
  // Two persistent vertices can stand for one and the same topological cell. Comparing the cells
  // finds that case, and the list is then emptied. A vertex without a representation doesn't count
  // as a match.
  const ZorCell* const first = findCell(oCells[1]);
  if (first && first == findCell(oCells[2])) oCells.Empty();
}

void ZorAutoBaseLinkTrack::SetCapSurfaceRequest(ZorPersistentShell* iSupport, double iOrientation, double iLength) {
  ZorAutoBaseLinkTrack* const master = GetMasterLinkTrack();
  if (!master) return;
  // The first decision stands, so an earlier cancel isn't undone by a request. With the switch off
  // the cap is needed; with it on, this track's geo track must have exactly one piece. Support,
  // orientation and length are replaced by each request all the same.
  if (!master->_CapDecided) {
    const ZorAutoBaseGeoTrack* const geoTrack = GetGeoTrack();
    master->_CapNeeded = !Oracle()->IsOracleSwitchActive(1) || (geoTrack && geoTrack->GetNbPieces() == 1);
    master->_CapDecided = true;
  }
  master->_CapSupport = iSupport;
  master->_CapOrientation = iOrientation;
  master->_CapLength = iLength;
}
void ZorAutoBaseLinkTrack::CancelCapSurface() {
  ZorAutoBaseLinkTrack* const master = GetMasterLinkTrack();
  // Cancelling works just before a decision; after a request it changes nothing.
  if (!master || master->_CapDecided) return;
  master->_CapNeeded = false;
  master->_CapDecided = true;
}
bool ZorAutoBaseLinkTrack::IsCapSurfaceRequested() {
  const ZorAutoBaseLinkTrack* const master = GetMasterLinkTrack();
  return master && (master->_CapNeeded || master->_CapShell);
}
void ZorAutoBaseLinkTrack::SetEndLength(int iEnd, double iLength) {
  if (iEnd == 0) return;
  (iEnd > 0 ? _EndLengthSetPlus : _EndLengthSetMinus) = true;
  (iEnd > 0 ? _EndLengthPlus : _EndLengthMinus) = iLength;
}

ZorPersistentShell* ZorAutoBaseLinkTrack::GetCapSurface(ZorPersistentBody* ioConstructionBody,
                                                        ZorPersistentCellsJournal* ioCellsJournal, bool& ioHasFailed,
                                                        ZorListPtrZorPersistentCell& oCells, bool iPlanarCapAllowed,
                                                        ZorPersistentBody* iBodyToSewInto) {
  ZorAutoBaseLinkTrack* const master = GetMasterLinkTrack();
  if (!master) return nullptr;
  // A cap built earlier comes back with its cells. As long as there is no shell, each call tries
  // to build again.
  oCells = master->_CapCells;
  if (!master->_CapShell)
    master->BuildCapSurface(ioConstructionBody, ioCellsJournal, ioHasFailed, oCells, iPlanarCapAllowed, iBodyToSewInto);
  // An end that is a single vertex is closed without a cap; any other one isn't when the cap is missing.
  const ZorAutoBaseGeoTrack* const geoTrack = master->GetGeoTrack();
  if (master->_CapNeeded && !master->_CapShell && !(geoTrack && geoTrack->IsDegenerate())) ioHasFailed = true;
  return master->_CapShell;
}
void ZorAutoBaseLinkTrack::BuildCapSurface(ZorPersistentBody* ioConstructionBody, ZorPersistentCellsJournal* ioCellsJournal,
                                           bool& ioHasFailed, ZorListPtrZorPersistentCell& ioCells, bool iPlanarCapAllowed,
                                           ZorPersistentBody* iBodyToSewInto) {
  if (!_CapNeeded) return;
  _CapShell = NewCapSurface(_CapSupport, _CapOrientation, _CapLength, ioConstructionBody, ioCellsJournal, ioHasFailed, ioCells,
                            iPlanarCapAllowed, iBodyToSewInto);
  // The cells are kept along with the shell, so later calls can return them without building. A
  // failed attempt keeps none.
  if (_CapShell) _CapCells.Append(ioCells);
}
