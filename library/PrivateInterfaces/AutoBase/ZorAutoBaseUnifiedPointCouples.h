#pragma once

#include <functional>

#include "AutoBase/ZorAutoBasePolyLineSegmentation.h"
#include "AutoBase/ZorAutoBasePolyPointCouple.h"
#include "AutoBase/ZorAutoBaseSubIntervalCouple.h"

class ZorAutoBasePolyLineExtractCouple;

// Makes the couple of extracts that fits the operation, from a couple of points that stands for all; the caller's.
using ZorAutoBaseExtractCoupleFactory = std::function<ZorAutoBasePolyLineExtractCouple*(ZorAutoBasePolyPointCouple*)>;

// The couples of points of one kind between two segmentations, gathered into couples of runs.
class ZorBrindleTested ZorAutoBaseUnifiedPointCouples : public ZorOracleObject {
 public:
  // For couples like this one, which isn't added yet. Null when its poly-lines are missing.
  static std::unique_ptr<ZorAutoBaseUnifiedPointCouples> New(ZorAutoBasePolyPointCouple* iReference);
  ZorAutoBasePolyPointCouple* GetReferenceCouple() const { return _Reference; }
  const ZorAutoBaseSubIntervalCoupleSet& GetRuns() const { return _Runs; }
  bool AddCouple(const ZorAutoBasePolyPointCouple* iCouple, bool iOnlyTests = false);  // false between other segmentations

  // Joins runs where all points between them are coupled alike, and separates the others.
  void ResolveSelfConflicts();
  void JoinAcrossGaps();
  void ResolveConflictsWith(ZorAutoBaseUnifiedPointCouples& ioOther);  // on the segmentations that they share
  // Appends one for each couple of runs. The extracts go to the containers of their poly-lines.
  void CreateExtractCouples(const ZorAutoBaseExtractCoupleFactory& iFactory,
                            ZorListPtr<ZorAutoBasePolyLineExtractCouple>& ioCouples) const;

 private:
  struct Conflict {
    ZorAutoBaseSubIntervalCouple *First, *Second;  // the same one when it nearly closes
  };
  ZorAutoBaseUnifiedPointCouples(ZorAutoBasePolyPointCouple* iReference, const ZorAutoBaseSubInterval& iOfFirst,
                                 const ZorAutoBaseSubInterval& iOfSecond);
  ZorAutoBasePolyLine* GetPolyLine(int iSide) const { return _Roots[iSide - 1]->GetPolyLine(); }
  ZorAutoBaseSideCorrespondence MatchSides(const ZorAutoBaseUnifiedPointCouples& iOther) const;
  std::vector<Conflict> CollectConflicts(const ZorAutoBaseUnifiedPointCouples& iOther,
                                         const ZorAutoBaseSideCorrespondence& iSides, bool iIntersectionsOnly) const;
  bool AreAllGapPointsCoupled(const ZorAutoBaseSubInterval& iGap, int iSide);
  bool FindBridge(const Conflict& iConflict, std::array<int, 2>& oDirections, bool& oWraps);
  void OpenLoop(ZorAutoBaseSubIntervalCouple& ioRuns) const;

  ZorAutoBasePolyPointCouple* _Reference;
  ZorAutoBasePolyLineSegmentation* _Roots[2];
  ZorAutoBaseSubIntervalCoupleSet _Runs;
};

// Turns the couples of points of a shell into couples of extracts.
class ZorBrindleTested ZorAutoBaseUnifiedPointCouplesBuilder : public ZorOracleObject {
 public:
  ZorAutoBaseUnifiedPointCouplesBuilder(ZorTopOracle* iOracle, const ZorListPtrZorAutoBasePolyPointCouple& iCouples,
                                        const ZorListPtrZorAutoBasePolyLineSegmentation& iSegmentations)
      : ZorOracleObject(iOracle), _Couples(iCouples), _Segmentations(iSegmentations) {}
  void SetExtractCoupleFactory(const ZorAutoBaseExtractCoupleFactory& iFactory) { _Factory = iFactory; }
  // What couples must have in common to be gathered: the orientation, at first, and the segmentations that their points are
  // coupled with.
  void SetSameOrientationCheck(bool iIs) { _SameOrientationCheck = iIs; }
  void SetNeighbourCheck(bool iIs) { _NeighbourCheck = iIs; }
  void Run(ZorListPtr<ZorAutoBasePolyLineExtractCouple>& oExtractCouples);  // the caller's

 private:
  using Unified = ZorAutoBaseUnifiedPointCouples;
  struct Link {
    int First, Second;  // segmentations, the smaller number first
    std::vector<std::unique_ptr<Unified>> Couples;
  };
  void GatherCouples();
  bool GoesWith(const ZorAutoBasePolyPointCouple& iCouple, const ZorAutoBasePolyPointCouple& iReference) const;
  void ResolveConflictsAround(int iSegmentation);

  ZorListPtrZorAutoBasePolyPointCouple _Couples;
  ZorListPtrZorAutoBasePolyLineSegmentation _Segmentations;
  ZorAutoBaseExtractCoupleFactory _Factory;
  bool _SameOrientationCheck = true, _NeighbourCheck = false;
  std::vector<Link> _Links;
  ZorListPtr<Unified> _Unified;  // of all links, in the order in which they began
};
