#pragma once

#include "Registration/ZorBrindleTested.h"
#include "topology/ZorCell.h"

class ZorAutoBaseEdgeReferenceData;
using ZorListPtrZorAutoBaseEdgeReferenceData = ZorListPtr<ZorAutoBaseEdgeReferenceData>;

// A point that stands for an edge or a group of cells, to put them in an order that doesn't depend on that of the model: by x;
// where points follow one another more closely than the tolerance, by y, then by z. A missing item raises an internal error.
class ZorBrindleTested ZorAutoBaseEdgeReferenceData {
 public:
  using List = ZorListPtrZorAutoBaseEdgeReferenceData;

  void Init(const ZorEdge* iEdge, const ZorListPtrZorCell& iCells);  // the mean of the cells' points; without any the edge's
  void SetPoint(const ZorMathPoint& iPoint) { _Point = iPoint; }
  const ZorMathPoint& GetPoint() const { return _Point; }
  void ResetOrder() { _Index = _Level = 0; }

  static ZorMathPoint ComputeMeanPoint(const List& iItems);                                // the origin without any
  static void ComputeOrder(const List& iItems, ZorRawCollint& oOrder, double iTolerance);  // their places in the list, from 1

  // The steps of it. The level is the coordinate that counts: 1 x, 2 y, 3 z.
  static int CompareByLevel(const ZorAutoBaseEdgeReferenceData& iFirst, const ZorAutoBaseEdgeReferenceData& iSecond);
  static void OrderByLevel(const List& iItems, List& oOrdered, double iTolerance, int iLevel);
  static void SplitByGap(const List& iSorted, List& oBefore, List& oClose, List& oAfter, double iTolerance);

 private:
  double GetKey() const;

  ZorMathPoint _Point;
  int _Index = 0;
  int _Level = 0;
};
