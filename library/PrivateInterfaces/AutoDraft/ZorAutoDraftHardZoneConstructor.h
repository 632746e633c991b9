#pragma once

#include "AutoBase/ZorAutoBaseHardZoneConstructor.h"
#include "AutoDraft/ZorAutoDraftHardZoneSubSector.h"

class ZorAutoBaseLinkTrack;
class ZorAutoBasePolyLineExtractTrack;
class ZorAutoBasePolyPoint;
class ZorAutoDraftHardZone;

// Builds a corner from the strips that end there: each track between two of them becomes a ring of sub-sectors.
class ZorBrindleTested ZorAutoDraftHardZoneConstructor : public ZorAutoBaseHardZoneConstructor {
 public:
  explicit ZorAutoDraftHardZoneConstructor(ZorTopOracle* iOracle);
  ~ZorAutoDraftHardZoneConstructor() override;
  const char* GetClassNameW() const override;
  void Build(ZorAutoBaseConstructionContext* iContext, ZorPersistentCellsJournal* ioCellsJournal) override;
  void SetExpectations() override;

  void SetHardZone(ZorAutoDraftHardZone* iZone);
  double ComputeZoneHeight(const ZorAutoDraftTool* iTool) const;  // along the pulling direction

  using SubSectors = std::vector<std::unique_ptr<ZorAutoDraftHardZoneSubSector>>;
  // Of one track, appended in the order of the ring. The length is that of the longest ruling.
  HRESULT CreateSubSectors(ZorAutoBaseThreadContext* iContext, ZorPersistentCellsJournal* ioCellsJournal,
                           ZorAutoBasePolyLineExtractTrack* iTrack, ZorAutoBaseLinkTrack* iPrevious, ZorAutoBaseLinkTrack* iNext,
                           double iLength, SubSectors& ioSubSectors);
  // Section k runs from point Bounds[k] to Bounds[k + 1], and has the draft type Types[k]; 3 along an existing draft.
  void SplitIntoSections(const ZorAutoBasePolyLineExtractTrack* iTrack, ZorRawCollint& oBounds, ZorRawCollint& oTypes) const;

 private:
  using SubSubSector = ZorAutoDraftHardZoneSubSubSector;
  using Points = ZorListPtr<ZorAutoBasePolyPoint>;
  struct TrackEnd;  // where a linear zone begins
  struct Boundary;
  class Sections;

  bool FindTool();
  bool FindTrackEnd(const ZorAutoBasePolyLineExtractTrack& iTrack, int iEnd, TrackEnd& ioEnd) const;
  // On the line that a strip hangs from: where the zone's strip was cut, and near a point of a new one.
  HRESULT ComputeSubSectorOriginData(ZorAutoBaseThreadContext* iContext, const ZorAutoDraftLinearZone* iZone, int iEnd,
                                     ZorMathPoint& oOrigin) const;
  HRESULT ComputeSubSectorOriginDataForNewlyCreatedRibbon(ZorAutoBaseThreadContext* iContext, const ZorAutoDraftRibbon* iRibbon,
                                                          const ZorMathPoint& iPoint, ZorMathPoint& oOrigin) const;
  std::unique_ptr<SubSubSector> CreateSubSubSectorFromLinearZones(ZorAutoBaseThreadContext* iContext,
                                                                  const TrackEnd (&iEnds)[2]) const;
  bool CreateSubSubSectors(ZorAutoBaseThreadContext* iContext, ZorPersistentCellsJournal* ioCellsJournal,
                           const ZorAutoBasePolyLineExtractTrack& iTrack, const TrackEnd (&iEnds)[2], double iLength,
                           Sections& ioSections);
  bool ComputeEnds(ZorAutoBaseThreadContext* iContext, Sections& ioSections) const;
  void InsertReflectCorners(Sections& ioSections) const;
  bool FlagSections(Sections& ioSections) const;
  bool RemoveExistingDrafts(Sections& ioSections) const;

  // Ends of sub-sub-sectors and the boundaries between them.
  HRESULT ComputeReflectEndData(ZorAutoBaseThreadContext* iContext, const Points& iPoints, int iStart, int iEnd,
                                SubSubSector* ioSector) const;
  HRESULT ComputeReflectEnd(ZorAutoBaseThreadContext* iContext, const Points& iPoints, int iIndex, SubSubSector& ioSector,
                            int iEnd) const;
  HRESULT ComputeNeutralEndData(const Points& iPoints, int iStart, int iEnd, SubSubSector* iPrevious, SubSubSector* ioSector,
                                SubSubSector* iNext) const;
  bool GetOrientedEdgeTangent(const ZorAutoBasePolyPoint* iPoint, ZorMathVector& oDirection, int iEnd, ZorEdge* iEdge) const;
  bool IsNeutralBetweenReflectsNeeded(ZorAutoBaseThreadContext* iContext, ZorVertex* iFirst, ZorVertex* iSecond,
                                      const ZorListPtrZorEdge& iEdges) const;
  HRESULT ComputeSectionBoundary(ZorAutoBaseThreadContext* iContext, const Points& iPoints, int iBoundary,
                                 SubSubSector* ioPrevious, SubSubSector* ioNext) const;
  HRESULT ComputeEndsAtBoundary(ZorAutoBaseThreadContext* iContext, const Points& iPoints, int iBoundary,
                                SubSubSector& ioPrevious, SubSubSector& ioNext) const;
  HRESULT ComputeCriticalPointOnEdge(const ZorFace* iFace, const ZorEdge* iEdge, const ZorMathVector& iDirection, double iValue,
                                     const ZorMathPoint& iNear, ZorMathPoint& oPoint, ZorMathVector& oDirection) const;
  bool FindBoundary(const ZorAutoBasePolyPoint* iPoint, SubSubSector& ioPrevious, SubSubSector& ioNext,
                    Boundary& oBoundary) const;
  bool FindCriticalPoint(const ZorAutoBasePolyPoint& iPoint, const ZorAutoDraftRibbon& iNeutralRibbon,
                         const ZorMathVector& iDirection, const ZorMathPoint& iNear,
                         ZorAutoDraftHardZoneSubSubSector::End& ioEnd) const;
  // In the plane of the strip across its line: against the line. The sense of a turn shows between two of them.
  bool LeanAt(const ZorMathPoint& iPoint, const ZorMathVector& iDirection, ZorMathVector& oNormal, ZorMathVector& oRuling) const;

  bool BuildZone(ZorAutoBaseConstructionContext* iContext, ZorPersistentCellsJournal* ioCellsJournal);
  bool BuildEnvelopes(ZorPersistentCellsJournal* ioCellsJournal, double iLength, const SubSectors& iSubSectors) const;
  ZorPersistentBody* AssembleSubSectors(ZorAutoBaseThreadContext* iContext, const SubSectors& iSubSectors) const;
  bool UseResult(ZorAutoBaseConstructionContext* iContext, ZorPersistentBody* iResult) const;
  void ShowFailure() const;

  ZorAutoDraftHardZone* _Zone = nullptr;
  ZorAutoDraftTool* _Tool = nullptr;  // found while it builds
  std::vector<std::unique_ptr<ZorAutoDraftRibbon>> _Ribbons;
};
