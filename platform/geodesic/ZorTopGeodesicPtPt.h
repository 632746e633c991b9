#pragma once

#include "topology/ZorTopOperator.h"

// Interface of the operator that joins two points of a shell by a geodesic.
class ZorPlatformAPI ZorTopGeodesicPtPt : public ZorTopOperator {
 public:
  ZorTopGeodesicPtPt(ZorGeoFactory* iFactory, ZorTopData* iTopData) : ZorTopOperator(iFactory, iTopData) {}
  // A direction and length to start from, at the start point (sense 0) or at the end point (1).
  virtual int SetInit(const ZorMathVector* iDirection, double iLength, int iSense) = 0;
  virtual int GetInit(ZorMathVector* oDirection, double* oLength, int* oSense) = 0;  // those of the last run
  virtual int SetLengths(double iLength1, double iLength2) = 0;  // how far the line runs on beyond either point
  virtual int SetTolerance(double iTolerance) = 0;               // within which the points may lie off the shell
};
