#pragma once

#include "AutoBase/ZorAutoBaseUnifiedPointCouples.h"
#include "AutoBase/ZorAutoBaseZone.h"

class ZorAutoBaseAtomicOperation;
class ZorAutoBaseOperation;
class ZorAutoTool;

// Turns the poly-lines of the shells under treatment into zones and the other objects to build. Each operation derives its own,
// which takes one shell through the steps below. The virtual operations keep this order.
class ZorBrindleTested ZorAutoBuildableObjectsGenerator : public ZorOracleObject {
 public:
  using Segmentations = ZorAutoBasePolyLineSegmentation::List;
  using ZorOracleObject::ZorOracleObject;
  ZorAutoBuildableObjectsGenerator(const ZorAutoBuildableObjectsGenerator&) = delete;
  ZorAutoBuildableObjectsGenerator& operator=(const ZorAutoBuildableObjectsGenerator&) = delete;
  virtual ZorAutoTool* GetTool() = 0;
  // One for each poly-line, or for each run that confronts the same side.
  virtual void GetPolyLineSegmentations(const ZorAutoBaseAtomicOperation& iOperation, Segmentations& oSegmentations,
                                        bool iSplits);
  // Appends the zones, and the objects with the same zones among them.
  virtual void GenerateForAtomicOperation(ZorAutoBaseAtomicOperation* iOperation, ZorListPtrZorAutoBaseZone& ioZones,
                                          ZorListPtrZorAutoBaseBuildableObject& ioObjects, ZorQelProgressBar* iBar,
                                          int iStep) = 0;
  // May change the distance that ranks a segmentation, which the couple at that position gave.
  virtual void OnNearestSegmentation(double& ioSquareDistance, int iPosition,
                                     const ZorListPtrZorAutoBasePolyPointCouple& iCouples, ZorAutoBasePolyPoint* iPoint);

  void SetAtomicOperations(const ZorListPtr<ZorAutoBaseAtomicOperation>& iOperations) { _AtomicOperations = iOperations; }
  void SetAtomicOperationsOf(const ZorAutoBaseOperation* iOperation);  // all of them
  void SetFreeBordersFlag(bool iHas) { _HasFreeBorders = iHas; }       // of the input body
  // With the number of objects of each shell.
  void GenerateAll(ZorListPtrZorAutoBaseZone& oZones, ZorListPtrZorAutoBaseBuildableObject& oObjects, ZorRawCollint& oCounts);

  // What stays without couples.
  static void CollectSubSegmentations(const ZorListPtrZorAutoBasePolyLineSegmentation& iSegmentations,
                                      Segmentations& oSubSegmentations);
  // Deletes the couples of that kind that don't lead from a point to the nearest segmentation that it is coupled with.
  void RemoveNonNearestCouples(const ZorListPtrZorAutoBasePolyLineSegmentation& iSegmentations, int iKind,
                               ZorListPtrZorAutoBasePolyPointCouple& ioCouples);
  void GetNonNearestCouples(ZorAutoBasePolyPoint* iPoint, const ZorListPtrZorAutoBasePolyPointCouple& iCouples,
                            ZorListPtrZorAutoBasePolyPointCouple& ioResult);
  static void FreeCachedDirections(const ZorListPtrZorAutoBasePolyLineSegmentation& iSegmentations);
  void CreatePolyLineExtractCouples(ZorAutoBaseAtomicOperation& iOperation,
                                    const ZorListPtrZorAutoBasePolyLineSegmentation& iSegmentations,
                                    const ZorListPtrZorAutoBasePolyPointCouple& iCouples,
                                    const ZorAutoBaseExtractCoupleFactory& iFactory,
                                    ZorListPtr<ZorAutoBasePolyLineExtractCouple>& oExtractCouples);

 protected:
  const ZorListPtr<ZorAutoBaseAtomicOperation>& GetAtomicOperations() const { return _AtomicOperations; }
  bool HasFreeBorders() const { return _HasFreeBorders; }
  // Keeps them as long as this lives.
  ZorListPtrZorAutoBasePolyLineSegmentation Hold(Segmentations iSegmentations);

 private:
  Segmentations _Segmentations;  // all that were made for the shells
  ZorListPtr<ZorAutoBaseAtomicOperation> _AtomicOperations;
  bool _HasFreeBorders = false;
};
