/*
 * Joins strips round a corner, one pair at a time, by the kind of junction stored at the end of
 * the first. BuildJunctionWithNext adds a cone or special pieces and assembles them with both
 * chains, whereas MergeConcaveWithNext trims two strips that cross. Either way the result goes to
 * the next sector and _Next links the pair. AddOrphanRevolutions has to run first: it replaces the
 * kind Orphan by that of the neighbour, and an end still marked Orphan would be passed over
 * without a junction.
 */
#include "AutoBase/ZorAutoBaseGeoTrack.h"
#include "AutoBase/ZorAutoBaseUtilities.h"
#include "AutoDraft/ZorAutoDraftHardZoneSubSubSector.h"
#include "AutoDraft/ZorAutoDraftRibbon.h"
#include "AutoDraft/ZorAutoDraftTool.h"
#include "DraftZoneTools.h"
#include "ZorTopLineOperator.h"
#include "build/ZorBodyOfCells.h"
#include "cut/ZorHybSplit.h"
#include "cut/ZorTopSimplify.h"
#include "fill/ZorTopRevol.h"
#include "persistent/ZorPersistentCellsJournal.h"
#include "stream/ZorQelVersionLevel.h"

// How strips round a corner are joined.

using Sector = ZorAutoDraftHardZoneSubSubSector;

// Straight distance between the end vertices, so a curved edge counts for less than its length.
static double GetChord(const ZorEdge* iEdge) {
  return iEdge->GetStartVertex()->GetMathPoint().DistanceTo(iEdge->GetEndVertex()->GetMathPoint());
}

// Turns a straight profile about the pulling direction through the vertex. Mode 0 fills the turn
// between this end and the start of iOther, using the cut edge there. Modes -1 and 1 work at this
// sector's own start or end with its orphan edge and don't read iOther, which may then be null.
HRESULT Sector::BuildRevolution(ZorPersistentCellsJournal* ioCellsJournal, Sector* iOther, double iLength,
                                ZorPersistentBody*& oBody, int iMode) {
  oBody = nullptr;
  ZorGeoFactory* const factory = _ThreadContext->GetFactory();
  const End* const own = iMode == -1 ? &_Start : &_End;
  const End* const line = iMode == 0 ? (iOther ? &iOther->_Start : nullptr) : own;
  const ZorEdge* const edge = line ? (iMode == 0 ? line->CutEdge : line->OrphanEdge) : nullptr;
  if (!edge || !line->Vertex) return E_FAIL;
  const bool isAdding = _Tool->GetMode() == ZorAutoDraftTool::Add;
  const ZorMathDirection axis(isAdding ? -_Tool->GetPullingDirection() : _Tool->GetPullingDirection());
  ZorMathVector ruling = edge->GetTangent(edge->GetLimits().GetLow());
  // Makes the profile run along the axis whichever way the edge is oriented.
  if (ruling * axis < 0) ruling = -ruling;
  const bool isNewer = Oracle()->IsSwitchActive(ZorQelVersionLevel_AutoDraft_R19SP1);
  // The cone must reach as far as the strips beside it. At the newer level iLength 10, chord 12
  // and a cut edge of chord 15 at the end give 15; the older level stays at 10.
  double length = isNewer ? std::max(iLength, GetChord(edge)) : iLength;
  if (isNewer && _End.CutEdge) length = std::max(length, GetChord(_End.CutEdge));
  ZorTopData data(Oracle()->GetSoftwareConfiguration());
  const ZorMathPoint origin = line->Vertex->GetMathPoint();
  ZorTemporary<ZorBody> profile;
  {
    const ZorTemporary<ZorBody> apex(CreateBodyMonoVertex(line->Vertex, factory, nullptr, 1));
    // An exception from the line operator only leaves profile empty, which becomes E_FAIL below.
    try {
      profile.reset(ZorCreateTopLineFromDirection(factory, &data, apex.get(), ruling, length));
    } catch (ZorXHContext&) {
    }
  }
  if (!profile) return E_FAIL;
  const ZorMathVector across = ruling - axis * (ruling * axis);
  // From the next strip back to this one; at an orphan's start the other way round.
  const double angle = own->Angle * ZorRadianToDegree;
  // Adding reverses the axis and so the sense of rotation. For an angle of 90 degrees, mode 0
  // sweeps -90 to 0 when adding and 0 to 90 otherwise; mode -1 swaps the two.
  const bool turnsBack = (iMode == -1) != isAdding;
  ZorBody* const cone = RunOperator("ZorTopRevol", [&] {
    return ZorCreateTopRevol(factory, &data, profile.get(), ZorMathAxis{origin, across, axis ^ across, axis},
                             turnsBack ? -angle : 0, turnsBack ? 0 : angle);
  });
  oBody = MakePersistent(Oracle(), _ThreadContext, cone);
  if (!oBody) return E_FAIL;
  oBody->CreateCellsFromZorBody(_ThreadContext, 1, 0, 0);
  ZorListPtrZorPersistentFace faces;
  oBody->GetAllFaces(faces);
  for (ZorPersistentFace* const face : faces) {
    if (!isAdding) face->InvertRepresentationInContainer(_ThreadContext, oBody);
    if (iMode != 0 || _End.JunctionKind == Kind::Turn)
      _Tool->AddConicalFaceToRemove(face);
    else
      _Tool->AddRemainingConicalFace(face);
  }
  if (!ioCellsJournal || faces.Size() != 1) return S_OK;
  // CutFace is null where SplitBody found no single face beside the edge, so nulls are dropped
  // before reporting.
  ZorListPtrZorPersistentCell parents(own->CutFace);
  parents.Append(iMode == 0 ? iOther->_Start.CutFace : own->OrphanFace);
  parents.RemoveNulls();
  ioCellsJournal->ReportCreation(parents, faces[1]);
  return S_OK;
}

// Beside a face that leans already and was taken out of the chain.
HRESULT Sector::AddOrphanRevolutions(Sector* iPrevious, Sector* iNext, ZorPersistentCellsJournal* ioCellsJournal,
                                     double iLength) {
  const bool isAtStart = _Start.JunctionKind == Kind::Orphan, isAtEnd = _End.JunctionKind == Kind::Orphan;
  if (!isAtStart && !isAtEnd) return S_OK;
  ZorListPtrZorPersistentBody parts(GetChainBody());
  if (!AreThere(parts[1])) return E_FAIL;
  // The cones are needed only until they are assembled; these holders remove them on return.
  TemporaryDraftBody cones[2];
  for (const int end : {-1, 1}) {
    if (!(end < 0 ? isAtStart : isAtEnd)) continue;
    ZorPersistentBody* cone = nullptr;
    if (BuildRevolution(ioCellsJournal, end < 0 ? iPrevious : iNext, iLength, cone, end) != S_OK) return E_FAIL;
    cones[end < 0 ? 0 : 1].reset(cone);
    parts.Append(cone);
  }
  ZorPersistentBody* const assembled = AssemblePersistentBodies(Oracle(), _ThreadContext, parts);
  if (!assembled) return E_FAIL;
  SetChainBody(assembled);
  // With the orphan gap closed, the end takes over the kind at the facing end of its neighbour, so
  // that the following junction is chosen by it.
  if (isAtEnd) _End.JunctionKind = iNext ? iNext->_Start.JunctionKind : Kind::Free;
  if (isAtStart) _Start.JunctionKind = iPrevious ? iPrevious->_End.JunctionKind : Kind::Free;
  return S_OK;
}

HRESULT Sector::BuildJunctionWithNext(Sector* iNext, ZorPersistentCellsJournal* ioCellsJournal, double iLength) {
  std::vector<TemporaryDraftBody> made;
  ZorListPtrZorPersistentBody parts;
  switch (_End.JunctionKind) {
    case Kind::Turn:
    case Kind::MixedTurn:
    case Kind::Tangent: {
      parts.Append(GetChainBody());
      if (_End.JunctionKind != Kind::Tangent) {
        ZorPersistentBody* cone = nullptr;
        if (BuildRevolution(ioCellsJournal, iNext, iLength, cone, 0) != S_OK) return E_FAIL;
        made.emplace_back(cone);
        parts.Append(cone);
      }
      parts.Append(iNext->GetChainBody());
      break;
    }
    case Kind::Critical: {
      if ((Oracle()->IsSwitchActive(ZorQelVersionLevel_AutoDraft_R19SP1)
               ? BuildNeutralReflectJunctionByExtrapolation(ioCellsJournal, iNext, parts)
               : BuildNeutralReflectJunctionByFill(ioCellsJournal, iNext, parts)) != S_OK)
        return E_FAIL;
      // The list counts from 1 and its first part isn't a temporary, so only the later ones are
      // removed on return.
      for (int i = 2; i <= parts.Size(); ++i) made.emplace_back(parts[i]);
      break;
    }
    case Kind::Step:
      if (BuildReflectStepJunction(ioCellsJournal, iNext, parts) != S_OK) return E_FAIL;
      for (ZorPersistentBody* const part : parts) made.emplace_back(part);
      break;
    // Concave ends come through here untouched and are left to MergeConcaveWithNext.
    default:
      return S_OK;
  }
  if (parts.Locate(nullptr)) {
    ZorQelnull();
    return E_FAIL;
  }
  ZorPersistentBody* const assembled = AssemblePersistentBodies(Oracle(), _ThreadContext, parts);
  if (!assembled) return E_FAIL;
  // From now on GetChainBody on this sector leads through iNext to the assembled body instead of
  // its own.
  _Next = iNext;
  iNext->SetChainBody(assembled);
  return S_OK;
}

HRESULT Sector::MergeConcaveWithNext(Sector* iNext) {
  if (_End.JunctionKind != Kind::Concave) return S_OK;
  ZorPersistentBody *const first = GetChainBody(), *const second = iNext->GetChainBody();
  if (!AreThere(first, second)) return E_FAIL;
  ZorListPtrZorCell beyond;  // what has to go
  // Without a cutting body the trim can't tell the sides by orientation, so it is given one vertex
  // to discard from each strip.
  if (!_End.CuttingBody) {
    for (const auto& [sector, sign] : {std::pair(this, 1), std::pair(iNext, -1)}) {
      const ZorAutoDraftRibbon* const ribbon = sector->_Ribbon;
      // The key follows from side and sign: at side 1 this sector reads 2 and the next one 3, at
      // side -1 it is the reverse. The second end is taken here and the first end on the next
      // strip.
      const ZorAutoBaseGeoTrack* const end = ribbon ? ribbon->GetGeoTrack(ribbon->GetSide() * sign == 1 ? 2 : 3) : nullptr;
      StripLineEnd ends[2];
      if (!FindStripLineEnds(end, _ThreadContext, ribbon ? ribbon->GetBody() : nullptr, ends)) return E_FAIL;
      beyond.Append(ends[sign == 1 ? 0 : 1].Vertex);
    }
  }
  ZorGeoFactory* const factory = _ThreadContext->GetFactory();
  const auto journal = MakeJournal(Oracle());
  ZorTopData data(Oracle()->GetSoftwareConfiguration(), journal);
  ZorTemporary<ZorBody> trimmed(RunOperator("ZorHybTrim", [&] {
    ZorBody *const one = first->GetBody(_ThreadContext), *const other = second->GetBody(_ThreadContext);
    const int keep = _Tool->GetMode() == ZorAutoDraftTool::Remove ? 1 : 4;
    ZorHybTrim* const trim = _End.CuttingBody ? ZorCreateTopTrimShell(factory, &data, one, other, keep, 1)
                                              : ZorCreateTopTrimShellWithKeepRemove(factory, &data, one, other);
    if (!_End.CuttingBody) trim->SetSelectedCells(beyond, {});
    trim->DesactiveFatEdgeTreatment();
    return trim;
  }));
  // The newer level refuses a result in several shells; the older one carries on with it.
  if (trimmed && !GetOnlyShell(trimmed.get()) && Oracle()->IsSwitchActive(ZorQelVersionLevel_AutoDraft_R19SP1)) {
    Trace("#t : ConcaveMerge result multi-shell");
    return E_FAIL;
  }
  if (!trimmed) return E_FAIL;
  ZorBody* const simple = RunOperator("ZorTopSimplify", [&] { return ZorCreateTopSimplify(factory, &data, trimmed.get()); });
  if (!simple) return E_FAIL;
  // Simplifying may return its input. Ownership is then given up here, or the body would be freed
  // while the merged one still uses it.
  if (simple == trimmed.get()) trimmed.release();
  ZorListPtrZorPersistentBody parts(first);
  parts.Append(second);
  ZorPersistentBody* const merged = MakePersistent(Oracle(), _ThreadContext, simple, parts, journal);
  if (!AreThere(merged)) return E_FAIL;
  _Next = iNext;
  iNext->SetChainBody(merged);
  return S_OK;
}
