#pragma once

#include "offset/ZorOffsetOperator.h"
#include "topology/ZorQelJournal.h"

class ZorBaseHealing;

// Moves the faces of a solid outwards, or those of a skin along its normals. The journal leads from each face, edge and vertex to
// its image; an edge that joins the corners of two faces comes from both.
class ZorPlatformAPI ZorThick : public ZorOffsetOperator {
 public:
  ZorThick(ZorTopData* iTopData, ZorBody* iBody, short = 0) : ZorOffsetOperator(iBody, iTopData, {0, 0}) {}
  void SetDefaultOffsetValue(double iOffset) { _CommonValues[0] = iOffset; }
  void Append(const ZorListPtr<ZorFace>& iFaces, double iOffset) { SetValues(iFaces, {iOffset, 0}); }
  void SetPropagationOn() { _Propagates = true; }
  void SetPropagationOff() { _Propagates = false; }
  void SetJournalTypeForFaceOffset(ZorQelJournal::Type iType, ZorQelJournalInfo* iInfo) {
    _FaceType = iType;
    _FaceInfo = iInfo;
  }
  // Of a solid; their neighbours close over them before they move. The mode makes no difference.
  void SetMandatoryFacesToRemove(const ZorListPtr<ZorFace>& iFaces, short) { _RemovedFaces.Append(iFaces); }
  int RunOperator() override;

  // After a failure. The mode and the second number ask for no difference here.
  void GetFacesToRegularise(ZorListPtr<ZorFace>& oFaces, ZorRawCollint& oNumbers) const { GetRegularisable(0, oFaces, oNumbers); }
  void GetTrickyFaces(ZorListPtr<ZorFace>& oFaces, short = 0) const { GetRefused(0, oFaces); }
  void GetFacesToIgnore(ZorListPtr<ZorFace>& oFaces) const { oFaces = {}; }  // none is ever left out
  // Edges between corners of the skin's border that were one before, after a success.
  ZorListPtr<ZorEdge> GetHookingEdgesList() const { return _HookingEdges; }

  // Kept for who asks.
  void SetThickBoundaryMappingRequired(short iIsRequired) { _MapsBoundary = iIsRequired; }
  void SetSharpBorderMode(short iMode) { _SharpBorderMode = iMode; }
  void SetG0DerivationBehaviourOnBoundary(int iIsActive, int iMode) { _G0Derivation = iIsActive ? iMode + 2 : 0; }
  void SetHealingGeoExclusiveManager(ZorBaseHealing* iHealing) { _Healing = iHealing; }
  void SetJournalForBioffsetFaceFromInternalEdge(int iMode) { _BioffsetJournal = iMode; }

 private:
  void Report(const ZorQelJournalList& iMade);

  ZorQelJournal::Type _FaceType = ZorQelJournal::Creation;
  ZorHandle<ZorQelJournalInfo> _FaceInfo;
  ZorListPtr<ZorEdge> _HookingEdges;
  ZorListPtr<ZorFace> _RemovedFaces;
  short _MapsBoundary = 0, _SharpBorderMode = 0;
  int _G0Derivation = 0, _BioffsetJournal = 0;
  ZorBaseHealing* _Healing = nullptr;
};
