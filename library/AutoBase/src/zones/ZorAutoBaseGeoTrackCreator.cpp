/*
 * Works out the tracks along the border of a body from declarations, which say what track is
 * wanted, and knowledges, which say how one can be made. CreateGeoTracks adds default knowledges,
 * applies the pending ones in passes until a pass applies none, and last settles edges claimed by
 * two tracks. The border loops are computed on first use and kept.
 */
#include "AutoBase/ZorAutoBaseGeoTrackCreator.h"

#include <algorithm>

#include "AutoBase/ZorAutoBaseGeoTrackKnowledge.h"
#include "ZoneTools.h"
#include "stream/ZorQelVersionLevel.h"
#include "system/ZorNamedErrors.h"

using Declaration = ZorAutoBaseGeoTrackDeclaration;
using GeoTrackCreator = ZorAutoBaseGeoTrackCreator;

Declaration::ZorAutoBaseGeoTrackDeclaration(GeoTrackCreator* iCreator, int iOrientation, int iPriority)
    : ZorOracleObject(iCreator->Oracle()), _Orientation(iOrientation), _Creator(iCreator), _Priority(iPriority) {}
const char* Declaration::GetClassNameW() const { return "ZorAutoBaseGeoTrackDeclaration"; }
void Declaration::Link(Declaration* ioFirst, Declaration* ioSecond) {
  ioFirst->_Next = ioSecond;
  ioSecond->_Previous = ioFirst;
}
Declaration* Declaration::GetNeighbour(int iDirection) const {
  if (iDirection == 0) AutoFilletInternalError();
  return iDirection > 0 ? _Next : _Previous;
}
// Only the pointer to the candidates is kept, so that list has to outlive the declaration's use of
// it.
void Declaration::SetGeometry(const ZorListPtrZorPersistentCell* iCandidates, const ZorListPtrZorPersistentBody& iBodies,
                              bool iCandidatesOnly, bool iAcceptInclusion) {
  _CandidateEdges = iCandidates;
  _CandidateBodies = iBodies;
  _CandidatesOnly = iCandidatesOnly;
  _AcceptInclusion = iAcceptInclusion;
}
void Declaration::SetGeometryOnBody(const ZorListPtrZorPersistentCell* iCandidates, ZorPersistentBody* iBody,
                                    bool iCandidatesOnly, bool iAcceptInclusion) {
  SetGeometry(iCandidates, iBody, iCandidatesOnly, iAcceptInclusion);
}
const ZorListPtrZorPersistentCell* Declaration::GetGeometry(bool& oCandidatesOnly, bool& oAcceptInclusion) const {
  oCandidatesOnly = _CandidatesOnly;
  oAcceptInclusion = _AcceptInclusion;
  return _CandidateEdges;
}
bool Declaration::SharesEdgesWith(const Declaration* iOther) const {
  if (!_GeoTrack || !iOther->_GeoTrack) return false;
  ZorListPtrZorPersistentEdge own, others;
  _GeoTrack->GetPersistentEdges(own);
  iOther->_GeoTrack->GetPersistentEdges(others);
  return std::ranges::any_of(own, [&](ZorPersistentEdge* edge) { return others.Locate(edge) > 0; });
}
// The track of lower priority gives up the shared pieces: between priorities 2 and 0, the one with
// 0 loses them. Equal priorities can't be settled and answer false, with both tracks unchanged.
bool Declaration::ResolveSharedEdges(Declaration* ioOther) {
  if (_Priority == ioOther->_Priority || !_GeoTrack || !ioOther->_GeoTrack) return false;
  if (_Priority < ioOther->_Priority)
    _GeoTrack->RemoveSharedPieces(ioOther->_GeoTrack);
  else
    ioOther->_GeoTrack->RemoveSharedPieces(_GeoTrack);
  return true;
}

GeoTrackCreator::ZorAutoBaseGeoTrackCreator(ZorTopOracle* iOracle, ZorPersistentBody* iBody, ZorAutoBaseThreadContext& iContext)
    : ZorOracleObject(iOracle), _Body(iBody), _ThreadContext(iContext) {}
GeoTrackCreator::~ZorAutoBaseGeoTrackCreator() = default;
const char* GeoTrackCreator::GetClassNameW() const { return "ZorAutoBaseGeoTrackCreator"; }

void GeoTrackCreator::ComputeBorders() {
  if (_BordersComputed) return;
  const ZorBody* const body = _Body ? _Body->GetBody(&_ThreadContext) : nullptr;
  if (!body) return ZorQelnull();
  // There is one start more than there are loops. Loops of 4 and 3 edges give the starts 1, 5 and
  // 8, so loop i runs from its start up to, but not including, the next one.
  _LoopStarts.Append(1);
  for (ZorDomain* const domain : body->GetDomains(2, 2)) {
    auto* const shell = static_cast<ZorShell*>(domain);
    const BorderLoops loops = FindBorderLoops(Oracle(), shell, _HasFacesOnRight);
    for (const int size : loops.Sizes) {
      _LoopShells.Append(shell);
      _LoopStarts.Append(_LoopStarts[_LoopStarts.Size()] + size);
    }
    _BorderEdges.Append(loops.Edges);
    _BorderOrientations.Append(loops.Orientations);
  }
  _BordersComputed = true;
}
int GeoTrackCreator::GetNumberOfBorderLoops() {
  ComputeBorders();
  return _LoopShells.Size();
}
// Answers 0 for an edge that isn't on the border.
int GeoTrackCreator::GetBorderEdgeOrientation(const ZorEdge* iEdge) {
  ComputeBorders();
  const int place = _BorderEdges.Locate(const_cast<ZorEdge*>(iEdge));
  if (place == 0) Trace("#t : GetBorderEdgeOrientation FAILURE");
  return place == 0 ? 0 : _BorderOrientations[place];
}
// Finds the loop of the shell that contains the edge. A shell may have several loops, so each is
// copied out and emptied again if the edge isn't in it; if none has it, an error is raised.
void GeoTrackCreator::GetBorderLoop(const ZorShell* iShell, ZorEdge* iEdge, ZorListPtrZorEdge& oEdges,
                                    ZorRawCollint& oOrientations) {
  ComputeBorders();
  oEdges.Empty();
  oOrientations.Empty();
  for (int loop = 1; loop <= _LoopShells.Size(); ++loop) {
    if (_LoopShells[loop] != iShell) continue;
    for (int i = _LoopStarts[loop]; i < _LoopStarts[loop + 1]; ++i) {
      oEdges.Append(_BorderEdges[i]);
      oOrientations.Append(_BorderOrientations[i]);
    }
    if (oEdges.Locate(iEdge)) return;
    oEdges.Empty();
    oOrientations.Empty();
  }
  AutoFilletInternalError();
}

[[noreturn]] static void RaiseMissingObject() { ZorRaise<ZorTopOpIntError>(ZorErrors::TopOpIntRibbonInternalError); }

// Gives a knowledge to each declaration that has none, provided both neighbours are linked, since
// the track is then derived from what surrounds it. It is added after the given ones and thus
// comes later in each pass.
void GeoTrackCreator::AddDefaultKnowledges() {
  ZorListPtrZorAutoBaseGeoTrackDeclaration known;
  for (const ZorAutoBaseGeoTrackKnowledge* const knowledge : _Knowledges) {
    if (!knowledge) RaiseMissingObject();
    known.Append(knowledge->GetDeclaration());
  }
  for (Declaration* const declaration : _Declarations) {
    if (!declaration) RaiseMissingObject();
    if (known.Locate(declaration) || !declaration->GetNeighbour(1) || !declaration->GetNeighbour(-1)) continue;
    _OwnedKnowledges.push_back(std::make_unique<ZorAutoBaseGeoTrackSurroundedKnowledge>(Oracle(), declaration));
    _Knowledges.Append(_OwnedKnowledges.back().get());
  }
}
// One pass over the pending knowledges. A track made early in the pass can already make a later
// knowledge applicable. The answer is true if at least one was applied.
bool GeoTrackCreator::ApplyKnowledges() {
  bool isProductive = false;
  for (ZorAutoBaseGeoTrackKnowledge* const knowledge : _Knowledges) {
    if (!knowledge->IsPending()) continue;
    if (knowledge->GetDeclaration()->GetGeoTrack()) {
      // Another knowledge has already given this declaration its track, which mustn't be replaced.
      knowledge->SetObsolete();
    } else if (knowledge->IsApplicable(_Knowledges)) {
      knowledge->GetDeclaration()->SetGeoTrack(knowledge->CreateGeoTrack(this));
      // Marked even if no track came out, so it isn't tried again. Another knowledge for the same
      // declaration may still succeed.
      knowledge->SetApplied();
      isProductive = true;
    }
  }
  return isProductive;
}
bool GeoTrackCreator::ResolveSharedEdges() {
  bool isResolved = true;
  for (int i = 1; i <= _Declarations.Size(); ++i)
    for (int j = i + 1; j <= _Declarations.Size(); ++j) {
      if (!_Declarations[i]->SharesEdgesWith(_Declarations[j])) continue;
      const bool isSettled = _Declarations[i]->ResolveSharedEdges(_Declarations[j]);
      Trace(isSettled ? "#t: two geotracks are sharing persistent edges - OK"
                      : "#t: two geotracks are sharing persistent edges - KO");
      // The loops go on after a pair that can't be settled, so the other pairs are still resolved.
      isResolved &= isSettled;
    }
  return isResolved;
}
bool GeoTrackCreator::CreateGeoTracks() {
  AddDefaultKnowledges();
  // A new track may make further knowledges applicable, so passes are repeated. Each one that
  // counts uses up at least one pending knowledge, which brings the loop to its end.
  while (ApplyKnowledges()) {
  }
  // One declaration without a track is enough to fail. This is tested before shared edges are
  // resolved, which needs the finished tracks.
  if (!std::ranges::all_of(_Declarations, [](const Declaration* one) { return one->GetGeoTrack() != nullptr; })) return false;
  // Without the switch shared edges are left as they are and the answer is true.
  return !Oracle()->IsSwitchActive(ZorQelVersionLevel_Fillet_R17SP5) || ResolveSharedEdges();
}
