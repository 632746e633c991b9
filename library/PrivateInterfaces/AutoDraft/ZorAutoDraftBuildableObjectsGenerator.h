#pragma once

#include "AutoBase/ZorAutoBuildableObjectsGenerator.h"

class ZorAutoBaseScan;
class ZorAutoBaseSkeleton;
class ZorAutoDraftTool;

// Couples the points between which a draft runs, and has the zones made between them.
class ZorBrindleTested ZorAutoDraftBuildableObjectsGenerator : public ZorAutoBuildableObjectsGenerator {
 public:
  // Kinds of couples: a draft that hangs from a sharp edge, from a line where a face turns, and, beyond a parting, from where
  // that of the other side ends.
  enum Kind { Neutral = 6, Reflect = 7, SlaveNeutral = 9 };

  explicit ZorAutoDraftBuildableObjectsGenerator(ZorTopOracle* iOracle);
  const char* GetClassNameW() const override;
  void SetTool(ZorAutoDraftTool* iTool) { _Tool = iTool; }
  ZorAutoTool* GetTool() override;
  void GenerateForAtomicOperation(ZorAutoBaseAtomicOperation* iOperation, ZorListPtrZorAutoBaseZone& ioZones,
                                  ZorListPtrZorAutoBaseBuildableObject& ioObjects, ZorQelProgressBar* iBar, int iStep) override;
  void OnNearestSegmentation(double& ioSquareDistance, int iPosition, const ZorListPtrZorAutoBasePolyPointCouple& iCouples,
                             ZorAutoBasePolyPoint* iPoint) override;
  // Runs of points of one draft type. The tool learns the transitions between them.
  virtual void CreateDraftSegmentations(ZorAutoBaseAtomicOperation* iOperation, Segmentations& oSegmentations);

  // Appends them; the caller's.
  void FindCouples(ZorAutoBaseAtomicOperation* iOperation, const ZorListPtrZorAutoBasePolyLineSegmentation& iSegmentations,
                   ZorListPtrZorAutoBasePolyPointCouple& ioCouples, int iKind, ZorQelProgressBar* iBar);
  // The neutral, reflect and limiting lines of all shells: types 1, 2 and 3. The caller's.
  void ComputePreviewScans(ZorListPtr<ZorAutoBaseScan>& oScans);

 private:
  void NoteTransition(ZorAutoBasePolyPoint* iBefore, ZorAutoBasePolyPoint* iAfter);
  bool IsStepBetweenReflects(ZorAutoBasePolyPoint* iFirst, ZorAutoBasePolyPoint* iLast) const;
  void SplitForSlaveNeutral(const ZorListPtrZorAutoBasePolyLineSegmentation& iSegmentations, Segmentations& oSegmentations) const;
  // Extracts on the parting that two couples share are one.
  bool ShareExtractsOnParting(const ZorListPtr<ZorAutoBasePolyLineExtractCouple>& iCouples) const;
  void CreateZones(ZorAutoBaseAtomicOperation& iOperation, const ZorAutoBaseSkeleton& iSkeleton,
                   ZorListPtrZorAutoBaseZone& ioZones, ZorListPtrZorAutoBaseBuildableObject& ioObjects) const;

  ZorAutoDraftTool* _Tool = nullptr;
};
