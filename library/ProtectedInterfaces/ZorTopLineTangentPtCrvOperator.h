#pragma once

#include "ZorBrindleExport.h"
#include "build/ZorTopTangentCurveOperator.h"

// Every straight line of a planar support that runs from a point to a contact with a wire on the support.
class ZorBrindleAPI ZorTopLineTangentPtCrvOperator : public ZorTopTangentCurveOperator {
 public:
  ZorTopLineTangentPtCrvOperator(ZorGeoFactory* iFactory, ZorTopData* iTopData = nullptr)
      : ZorTopTangentCurveOperator(iFactory, iTopData, 1) {}
  virtual void ResetResults() = 0;
  virtual void SetPoint(ZorBody* iPoint) = 0;  // another point releases the results
  // 0: the lines lie on lines in space; else on lines of the support's parameter plane. Another mode releases the results.
  virtual void SetLineMode(int iMode) = 0;
  virtual void Reserved() = 0;
  virtual void GetPoint(ZorBody*& oPoint) = 0;
  virtual void GetLineMode(int& oMode) = 0;
  // Of the current result: its sides, its number among those with the same sides, and 2 when that number is ambiguous.
  virtual void GetSolutionInfo(int& oTangentOrientation, int& oCurvatureOrientation, int& oIndex, int& oConflict) = 0;
};

// Raises an input error unless the support is one planar shell, the curve one wire and the point one vertex.
ZorBrindleAPI ZorTopLineTangentPtCrvOperator* ZorCreateTopLnTgtPtCrvOperator(ZorGeoFactory* iFactory, ZorTopData* iTopData,
                                                                             ZorBody* iPoint, ZorBody* iCurve, ZorBody* iSupport);
