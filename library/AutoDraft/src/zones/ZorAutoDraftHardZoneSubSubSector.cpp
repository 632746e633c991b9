/*
 * Trims one strip of draft skin to the stretch between two limiting elements and holds the body
 * that stands for it once it is joined to its neighbours. ComputeSplitBody picks the skin, from
 * beside a linear zone or from the sector's own ribbon, and SplitBody cuts it and records the edge
 * and face left at each cut. Joined sectors are linked through _Next, and the last one holds the
 * body of the chain. ComputeSplitBody has to run before a junction, since GetChainBody falls back
 * on _SplitBody.
 */
#include "AutoDraft/ZorAutoDraftHardZoneSubSubSector.h"

#include "AutoBase/ZorAutoBaseTrack.h"
#include "AutoBase/ZorAutoBaseUtilities.h"
#include "AutoDraft/ZorAutoDraftLinearZone.h"
#include "AutoDraft/ZorAutoDraftRibbon.h"
#include "AutoDraft/ZorAutoDraftTool.h"
#include "DraftZoneTools.h"
#include "cut/ZorHybSplit.h"
#include "stream/ZorQelVersionLevel.h"
#include "topology/ZorTopTools.h"

using Sector = ZorAutoDraftHardZoneSubSubSector;

Sector::ZorAutoDraftHardZoneSubSubSector(ZorTopOracle* iOracle, ZorAutoBaseThreadContext* iContext, ZorAutoDraftRibbon* iRibbon,
                                         ZorAutoDraftTool* iTool)
    : ZorOracleObject(iOracle), _ThreadContext(iContext), _Ribbon(iRibbon), _Tool(iTool) {}
Sector::ZorAutoDraftHardZoneSubSubSector(ZorTopOracle* iOracle, ZorAutoBaseThreadContext* iContext, ZorAutoDraftLinearZone* iZone,
                                         int iSide)
    : ZorOracleObject(iOracle),
      _ThreadContext(iContext),
      _Ribbon(iZone->GetDraftRibbon()),
      _Tool(iZone->GetTool()),
      _LinearZone(iZone),
      _Side(iSide) {}
// The sector owns both bodies, so a pointer got from GetChainBody dies with the sector that stores
// it.
Sector::~ZorAutoDraftHardZoneSubSubSector() {
  for (ZorPersistentBody* const body : {_SplitBody, _ChainBody})
    if (body) body->GetPersistentCellFactory()->RemoveBody(body);
}
const char* Sector::GetClassNameW() const { return "ZorAutoDraftHardZoneSubSubSector"; }

ZorMathVector Sector::GetUpwards() const {
  return ZorMathDirection(_Tool->GetPullingDirection() * static_cast<double>(_Tool->GetMode()));
}

// Follows _Next until it is null. The cap ends the walk even if the links form a ring: with the
// switch on and _NbSubSubSectors at 4 it takes at most 5 steps, otherwise at most 10.
Sector* Sector::FindChainEnd() {
  const int most = Oracle()->IsSwitchActive(ZorQelVersionLevel_AutoDraft_AlmostTotalHardZone) ? _NbSubSubSectors + 1 : 10;
  Sector* last = this;
  for (int steps = 0; steps < most && last->_Next; ++steps) last = last->_Next;
  return last;
}
ZorPersistentBody* Sector::GetChainBody() {
  const Sector* const last = FindChainEnd();
  return last->_ChainBody ? last->_ChainBody : last->_SplitBody;
}
// Stores the body on the last sector of the chain, whichever member is asked. The body it replaces
// is removed, so earlier results of GetChainBody must not be used afterwards.
void Sector::SetChainBody(ZorPersistentBody* iBody) {
  Sector* const last = FindChainEnd();
  if (last->_ChainBody && last->_ChainBody != iBody) last->_ChainBody->GetPersistentCellFactory()->RemoveBody(last->_ChainBody);
  last->_ChainBody = iBody;
}

// A ribbon that isn't a reflect ribbon gives S_OK with a null oBody, so callers have to test the
// body too.
HRESULT Sector::SplitReflectSupport(ZorListPtrZorPersistentFace& ioFaces, ZorPersistentBody*& oBody) const {
  oBody = nullptr;
  const ZorAutoDraftReflectRibbon* const ribbon = _Ribbon ? _Ribbon->AsReflectRibbon() : nullptr;
  return ribbon ? ribbon->SplitSupportAlongSideTrack(ioFaces, oBody) : S_OK;
}
void Sector::GetSideTrackFaces(ZorListPtrZorPersistentFace& ioFaces) const {
  if (AreThere(_Ribbon)) _Ribbon->GetSideTrackFaces(ioFaces);
}

void Sector::GiveEndGeoTrack(ZorAutoBaseTrack* ioTrack) const {
  if (!_LinearZone) return;
  // Turns a side of the sector into an end of the zone. With _Side 1 and draft side -1, end is -1:
  // the object at side -1 is asked for its end 1, which faces the zone.
  const int end = _Side * _LinearZone->GetDraftSide();
  ZorAutoDraftCutRibbon* const cutRibbon = _LinearZone->GetCutRibbon();
  const ZorAutoBaseGeoTrackBag* const beyond = cutRibbon && end != 0 ? cutRibbon->GetSideObject(end) : nullptr;
  // What lies beyond an end of the zone begins there.
  ZorAutoBaseGeoTrack* const geoTrack = beyond ? beyond->GetEndGeoTrack(-end) : nullptr;
  if (AreThere(geoTrack, ioTrack)) ioTrack->SetGeoTrack(geoTrack);
}

HRESULT Sector::ComputeSplitBody(ZorQelJournalList* ioJournal) {
  if (_SplitBody) return E_FAIL;
  ZorPersistentBody* skin = nullptr;
  TemporaryDraftBody beyond;
  if (_LinearZone) {
    const int end = _Side * _LinearZone->GetDraftSide();
    ZorAutoDraftCutRibbon* const cutRibbon = _LinearZone->GetCutRibbon();
    if (!AreThere(cutRibbon) || end == 0) return E_FAIL;
    const ZorPersistentBody* const outside = cutRibbon->GetOutsideBody(end);
    if (!outside) return E_FAIL;
    const ZorPersistentShell* const shell = cutRibbon->GetSideShell(end);
    if (!AreThere(shell)) return E_FAIL;
    beyond.reset(outside->CreatePersistentExtractBody(_ThreadContext, shell->GetPersistentFaces(), 1, 1));
    skin = beyond.get();
  } else {
    skin = _Ribbon ? _Ribbon->GetBody() : nullptr;
  }
  if (!skin) return E_FAIL;
  // Without cuts the extract itself becomes the split body and is released from its temporary
  // holder. The ribbon keeps its own body, so that one is duplicated.
  if (!_Start.CuttingBody && !_End.CuttingBody) {
    _SplitBody = _LinearZone ? beyond.release() : skin->SmartDuplicate(_ThreadContext, ioJournal);
    return _SplitBody ? S_OK : E_FAIL;
  }
  return SplitBody(skin, ioJournal);
}

// The only border edge of the skin that lies in the limiting element, from its origin on.
static ZorEdge* FindEdgeInElement(const ZorTopOracle* iOracle, ZorAutoBaseThreadContext* iContext, const ZorBody* iSkin,
                                  const ZorBody* iElement) {
  const ZorFace* const face = iElement->GetCells<ZorFace>()[1];
  const auto* const surface = dynamic_cast<const ZorPlane*>(face->GetSurface());
  const ZorShell* const shell = GetOnlyShell(iSkin);
  if (!surface || !shell) return nullptr;
  const ZorMathPlane plane = surface->GetMathPlane();
  const double tolerance = 2 * iContext->GetFactory()->GetResolution();
  ZorListPtrZorEdge border, found;
  ZorRawCollint orientations;
  if (!FindBorder(ZorAutoBaseUtilities(const_cast<ZorTopOracle*>(iOracle), iContext), iSkin, shell, border, orientations))
    return nullptr;
  for (ZorEdge* const edge : border) {
    // Tests a half plane: on the plane within tolerance, and not behind its origin along the first
    // direction. Sampling the middle as well as both ends rejects an arc that only touches the
    // plane with its ends.
    const auto isInside = [&](double share) {
      ZorCrvParam param;
      param.SetParam(share, edge->GetLimits());
      const ZorMathVector offset = edge->GetEdgeCurve()->Eval(param).Point - plane.GetOrigin();
      return std::abs(offset * plane.GetNormal()) < tolerance && offset * plane.GetFirstDirection() > -tolerance;
    };
    if (isInside(0) && isInside(0.5) && isInside(1)) found.Append(edge);
  }
  // Several matching edges count as none, because the choice would be arbitrary.
  return found.Size() == 1 ? found[1] : nullptr;
}

// Between both cutting bodies. A strip that ends at one of them isn't cut there.
HRESULT Sector::SplitBody(ZorPersistentBody* iSkin, ZorQelJournalList* ioJournal) {
  struct Cut {
    End& At;
    // As the elements face the same way, start and end need different modes for the stretch
    // between them to survive.
    int Mode;  // both elements look along the line
  } const cuts[] = {{_Start, 1}, {_End, 4}};
  ZorTopData data(Oracle()->GetSoftwareConfiguration(), ioJournal);
  ZorTemporary<ZorBody> current;
  ZorBody* const skin = iSkin->GetBody(_ThreadContext);
  if (!AreThere(skin)) return E_FAIL;
  for (const Cut& cut : cuts) {
    ZorBody* const element = cut.At.CuttingBody.get();
    if (!element) continue;
    if (element->GetCells(2).Size() != 1) AutoFilletInternalError();
    // The second cut works on the result of the first, which current keeps alive until the new
    // part replaces it.
    ZorBody* const before = current ? current.get() : skin;
    if (FindEdgeInElement(Oracle(), _ThreadContext, before, element)) continue;
    ZorBody* const part = RunOperator("ZorHybSplit", [&] {
      ZorHybSplit* const split = ZorCreateTopSplitShell(_ThreadContext->GetFactory(), &data, before, element, cut.Mode, 0);
      split->DesactiveFatEdgeTreatment();
      return split;
    });
    if (!part) return E_FAIL;
    current.reset(part);
  }
  if (current) {
    _SplitBody = MakePersistent(Oracle(), _ThreadContext, current.release(), iSkin, ioJournal);
  } else {
    _SplitBody = iSkin->SmartDuplicate(_ThreadContext, ioJournal);
  }
  if (!AreThere(_SplitBody)) return E_FAIL;
  const ZorBody* const result = _SplitBody->GetBody(_ThreadContext);
  // Edges are looked up again on the final body, since the second cut may have replaced those of
  // the first. An end that needed no cut gets its edge here too. CutEdge can end up null although
  // the method succeeds.
  for (const Cut& cut : cuts) {
    if (!cut.At.CuttingBody) continue;
    cut.At.CutEdge = FindEdgeInElement(Oracle(), _ThreadContext, result, cut.At.CuttingBody.get());
    if (!cut.At.CutEdge) continue;
    const ZorListPtrZorFace beside = ZorTopTools::GetBorderedFaces(cut.At.CutEdge, result);
    if (beside.Size() == 1)
      cut.At.CutFace = ZorPersistentFace::GetUniquePersistentFaceFromZorFace(Oracle()->GetPersistentCellFactory(), beside[1]);
  }
  return S_OK;
}
