#pragma once

#include <array>

#include "AutoBase/ZorAutoBaseDynamicData.h"
#include "AutoBase/ZorAutoBaseGrade.h"
#include "AutoBase/ZorAutoBasePolyLineSegmentation.h"
#include "AutoBase/ZorAutoBasePolyPointCouple.h"
#include "math/ZorMathBox.h"

class ZorAutoBaseFaceCoupleSet;
class ZorMathTransformation;

// What a search for couples knows of a point. It stays there until the next search.
class ZorBrindleTested ZorAutoBaseCouplingDynamicData : public ZorAutoBaseDynamicData {
 public:
  ZorAutoBaseCouplingDynamicData(ZorAutoBasePolyLineSegmentation* iSegmentation, int iPosition)
      : _Segmentation(iSegmentation), _Position(iPosition) {}
  ZorAutoBaseCouplingDynamicData* AsCouplingDynamicData() override;
  ZorAutoBasePolyLineSegmentation* GetSegmentation() const { return _Segmentation; }  // the one being coupled
  int GetPosition() const { return _Position; }                                       // there, from 1

  void AddLinkedPoint(ZorAutoBasePolyPoint* iPoint);  // a partner; once
  void RemoveLinkedPoint(ZorAutoBasePolyPoint* iPoint) { _LinkedPoints.Remove(iPoint); }
  const ZorListPtr<ZorAutoBasePolyPoint>& GetLinkedPoints() const { return _LinkedPoints; }
  // How the point goes with the one that looks for a partner, which is the grade's object.
  ZorAutoBaseGrade& GetGrade() { return _Grade; }
  void SetOrientation(int iOrientation) { _Orientation = iOrientation; }
  int GetOrientation() const { return _Orientation; }
  void SetProcessed(bool iIs) { _Processed = iIs; }
  bool IsProcessed() const { return _Processed; }
  void SetExcluded(bool iIs) { _Excluded = iIs; }  // it never enters a couple
  bool IsExcluded() const { return _Excluded; }

 private:
  ZorAutoBasePolyLineSegmentation* _Segmentation;
  int _Position;
  ZorListPtr<ZorAutoBasePolyPoint> _LinkedPoints;
  ZorAutoBaseGrade _Grade;
  int _Orientation = 0;
  bool _Processed = false, _Excluded = false;
};

// Tells a search at once which points don't come into question.
struct ZorAutoBaseCouplingMark {
  const void *Own = nullptr, *Touched = nullptr;
  int Side = 0;
  bool operator==(const ZorAutoBaseCouplingMark&) const = default;
};

// Looks for a partner of each point of the segmentations on the others. Each operation derives its own, which says what a partner
// is. The virtual operations keep this order.
class ZorBrindleTested ZorAutoBaseCoupleFinder : public ZorOracleObject {
 public:
  ZorAutoBaseCoupleFinder(ZorTopOracle* iOracle, int iKind);
  ZorAutoBaseCoupleFinder(const ZorAutoBaseCoupleFinder&) = delete;
  ZorAutoBaseCoupleFinder& operator=(const ZorAutoBaseCoupleFinder&) = delete;
  ~ZorAutoBaseCoupleFinder() override;
  // How far apart partners may be along each axis.
  virtual void ComputeCellSizes(std::array<double, 3>& oSizes) = 0;
  // Appends the segmentations on which a partner may lie, each once, and grades the points there that come into question. Where
  // the grade changes its sign, the segmentation passes the partner's place. All of them come from GetPointsInBox.
  virtual void CollectCandidateSegmentations(ZorAutoBasePolyPoint* iPoint,
                                             ZorListPtrZorAutoBasePolyLineSegmentation& ioSegmentations) = 0;
  // The partner, or null: points of equal number in the two lists are neighbours between which the grade changes its sign.
  virtual ZorAutoBasePolyPoint* ChoosePartner(ZorAutoBasePolyPoint* iPoint, const ZorListPtr<ZorAutoBasePolyPoint>& iBefore,
                                              const ZorListPtr<ZorAutoBasePolyPoint>& iAfter) = 0;
  // With the segmentations of both points, which then know it. The caller's.
  virtual ZorAutoBasePolyPointCouple* CreateCouple(ZorAutoBasePolyPoint* iFirst, ZorAutoBasePolyPoint* iSecond) = 0;
  virtual ZorAutoBaseCouplingMark GetMark(const ZorAutoBasePolyPoint&) const { return {}; }

  int GetKind() const { return _Kind; }
  void SetSegmentations(const ZorListPtrZorAutoBasePolyLineSegmentation& iSegmentations) { _Segmentations = iSegmentations; }
  void SetFaceFilter(const ZorAutoBaseFaceCoupleSet* iFilter) { _FaceFilter = iFilter; }  // only points on these get a partner
  void SetProgressBar(ZorQelProgressBar* iBar, int iStep);                                // the run is this step of it
  void Run(ZorListPtrZorAutoBasePolyPointCouple& ioCouples);                              // appends what it finds

 protected:
  const ZorAutoBaseFaceCoupleSet* GetFaceFilter() const { return _FaceFilter; }  // or null
  const ZorMathBox& GetPointsBox() const { return _PointsBox; }                  // of all points of the run
  // Appends the points of the run with this mark in the box, in the places that the transformation gives them.
  void GetPointsInBox(const ZorMathBox& iBox, ZorListPtr<ZorAutoBasePolyPoint>& ioPoints,
                      const ZorAutoBaseCouplingMark& iMark = {}) const;
  ZorMathPoint GetPlace(const ZorAutoBasePolyPoint* iPoint) const;

  int _NbExcludedAtEnds = 0;  // of open segmentations
  const ZorMathTransformation* _Transformation = nullptr;

 private:
  struct PointGrid;
  void PreparePoints();
  void CoupleAll();
  void CouplePoint(ZorAutoBasePolyPoint* iPoint);
  void CreateCouples(ZorListPtrZorAutoBasePolyPointCouple& ioCouples);

  int _Kind;
  const ZorAutoBaseFaceCoupleSet* _FaceFilter = nullptr;
  ZorListPtrZorAutoBasePolyLineSegmentation _Segmentations;
  ZorMathBox _PointsBox;
  std::unique_ptr<PointGrid> _Grid;                       // during a run
  mutable std::vector<ZorAutoBasePolyPoint*> _MetPoints;  // in the boxes round the point in hand
  ZorQelProgressBar* _ProgressBar = nullptr;
  int _ProgressStep = 0;
};
