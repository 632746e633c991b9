#pragma once

#include "AutoDraft/ZorAutoDraftRibbon.h"

class ZorAutoBasePolyLineExtractTrack;

// Makes strips, and finds the faces that they replace. Made on the stack for one use.
class ZorBrindleTested ZorAutoDraftRibbonDrafter : public ZorOracleObject {
 public:
  using ZorOracleObject::ZorOracleObject;

  // The caller's, or null.
  ZorBody* Draft(ZorBody* iBody, ZorBody* iNeutral, const ZorListPtrZorFace& iFaces, double iDraftAngle,
                 const ZorMathVector& iPullingDirection, int iDomainType, ZorAutomaticDraftContext* iDraftContext,
                 ZorQelJournalList* ioJournal) const;

  // Under a line of points.
  void FindReflectFaces(const ZorListPtr<ZorAutoBasePolyPoint>& iPoints, const ZorAutoDraftTool* iTool,
                        ZorListPtrZorPersistentFace& oFaces) const;
  // Beside a line of points on sharp edges, and the edges as far as they go on smoothly. All lists are appended to.
  bool FindNeutralFaces(ZorListPtr<ZorAutoBasePolyPoint> iPoints, const ZorAutoDraftTool* iTool,
                        const ZorAutoBasePolyLineSupport* iSupport, ZorListPtrZorPersistentFace& ioFacesToDraft,
                        ZorListPtrZorPersistentFace& ioNeutralFaces, ZorListPtrZorEdge& ioEdges) const;

  // Of a section of a track, from its bounds and types. Sections without a strip have none.
  HRESULT CreateSectionRibbon(int iSection, const ZorRawCollint& iBounds, const ZorRawCollint& iTypes,
                              const ZorAutoBasePolyLineExtractTrack* iTrack, const ZorAutoDraftTool* iTool, double iSkinHeight,
                              int iSide, std::unique_ptr<ZorAutoDraftRibbon>& oRibbon) const;

 private:
  struct NeutralSearch;
  bool SortCommonFaces(NeutralSearch& ioSearch, const ZorListPtr<ZorAutoBasePolyPoint>& iPoints) const;
  bool PropagateEdges(const NeutralSearch& iSearch, ZorListPtrZorPersistentFace& ioFacesToDraft,
                      ZorListPtrZorPersistentFace& ioNeutralFaces, ZorListPtrZorEdge& ioEdges) const;
};
