#pragma once

#include <memory>
#include <vector>

#include "AutoBase/ZorAutoBasePolyPoint.h"
#include "persistent/ZorPersistentCell.h"

class ZorAutoBaseAtomicOperation;
class ZorAutoBasePolyLineExtractContainer;
class ZorAutoBaseScan;
class ZorAutoBaseSubInterval;
class ZorAutoBaseSubIntervalSet;
struct ZorAutoBaseFrontier;

// An object of one shell under treatment.
class ZorBrindleTested ZorAutoBaseAtomicOperationElement : public ZorOracleObject {
 public:
  ZorAutoBaseAtomicOperationElement(ZorTopOracle* iOracle, ZorAutoBaseAtomicOperation* iAtomicOperation)
      : ZorOracleObject(iOracle), _AtomicOperation(iAtomicOperation) {}
  ZorAutoBaseAtomicOperation* GetAtomicOperation() const { return _AtomicOperation; }

 private:
  ZorAutoBaseAtomicOperation* _AtomicOperation;
};

// The points of a frontier, in order, numbered from 1. On a closed one the first point follows the last.
class ZorBrindleTested ZorAutoBasePolyLine : public ZorAutoBaseAtomicOperationElement {
 public:
  ZorAutoBasePolyLine(ZorTopOracle* iOracle, ZorAutoBaseAtomicOperation* iAtomicOperation);
  ZorAutoBasePolyLine(const ZorAutoBasePolyLine&) = delete;
  ZorAutoBasePolyLine& operator=(const ZorAutoBasePolyLine&) = delete;
  ~ZorAutoBasePolyLine() override;

  // Once. Takes what the nodes know, and leaves out those that lie too close together. Checked, or with a list, the points are
  // tested against the support's faces at free borders: those outside the body are marked and appended to the list.
  void InitFromFrontier(ZorAutoBaseFrontier* ioFrontier, const ZorPersistentBody* iBody, bool iChecks,
                        ZorListPtrZorAutoBasePolyPoint* ioOutside);

  int GetNbPolyPoints() const { return static_cast<int>(_Points.size()); }
  ZorAutoBasePolyPoint* GetPolyPoint(int iPosition) const;  // a null notice beyond the ends
  ZorAutoBasePolyPoint* GetNeighbourPoint(const ZorAutoBasePolyPoint* iPoint, int iDirection) const;
  bool IsClosed() const { return _Closed; }
  ZorAutoBasePolyLineSupport* GetSupport() const;
  ZorBody* GetSupportBody(ZorAutoBaseThreadContext* iContext, const ZorPersistentBody* iBody);  // kept until another is asked for
  ZorPersistentBody* GetReferenceBody() const;
  double GetProjectionDistance() const { return _ProjectionDistance; }  // how far tracks may lie from the points
  void SetProjectionDistance(double iDistance) { _ProjectionDistance = iDistance; }

  std::unique_ptr<ZorAutoBaseSubInterval> CreateSubInterval(int iStart) const;
  std::unique_ptr<ZorAutoBasePolyLineSegmentation> CreateSegmentation();  // of all points
  ZorAutoBasePolyLineExtractContainer* GetExtractContainer() const { return _ExtractContainer.get(); }

  bool HasCouplingPoint() const;  // one that isn't a draft point without couples
  // Walks the run backwards from its end on the side of the direction, as far as a point with a couple of the kind between the
  // segmentations, its own first. Answers the point of the other side.
  ZorAutoBasePolyPoint* FindCoupledPointInSubInterval(const ZorAutoBaseSubInterval* iSubInterval, int iDirection,
                                                      const ZorAutoBasePolyLineSegmentation* iOwn,
                                                      const ZorAutoBasePolyLineSegmentation* iOther, int iKind) const;

  // Writes runs of points of one key into the scan of that type; each begins with the last point of the run before it.
  void FillPreviewScans(const ZorListPtr<ZorAutoBaseScan>& ioScans, const ZorListPtrZorAutoBasePolyPoint* iExcluded) const;
  void AddSubIntervalsToScan(const ZorAutoBaseSubIntervalSet& iSet, ZorAutoBaseScan& ioScan) const;
  void ShowPoints(const ZorAutoBaseColor& iColor) const;  // for debugging: those without couples; drafts have own colours

 private:
  void AppendPoint(std::unique_ptr<ZorAutoBasePolyPoint> iPoint);
  void CreatePolyPoints(ZorAutoBaseFrontier& ioFrontier);
  void CheckFreeBorders(const ZorPersistentBody* iBody, ZorListPtrZorAutoBasePolyPoint* ioOutside);

  std::vector<std::unique_ptr<ZorAutoBasePolyPoint>> _Points;
  bool _Closed = false;
  const ZorPersistentBody* _SupportBodyKey = nullptr;
  ZorTemporary<ZorBody> _SupportBody;
  ZorAutoBasePolyLineSupport* _Support = nullptr;
  double _ProjectionDistance = 0;
  std::unique_ptr<ZorAutoBasePolyLineExtractContainer> _ExtractContainer;
};
using ZorListPtrZorAutoBasePolyLine = ZorListPtr<ZorAutoBasePolyLine>;
