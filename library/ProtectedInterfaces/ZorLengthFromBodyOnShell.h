#pragma once

#include "ZorBrindleExport.h"
#include "topology/ZorTopOperator.h"

// From the point of a shell that is nearest to a body towards a target point: the vector and straight distance, and as result the
// vertex that lies that far along the shell in that direction.
class ZorBrindleAPI ZorLengthFromBodyOnShell : public ZorTopOperator {
 public:
  using ZorTopOperator::ZorTopOperator;
  int Run() override = 0;  // 99 when an input is missing
  using ZorTopOperator::GetResult;
  ZorBody* GetResult() override = 0;                    // one that nobody has asked for goes with the operator
  virtual int GetStartPoint(ZorMathPoint& oPoint) = 0;  // 0 before the run
  virtual int GetVectorAndLength(ZorMathVector& oVector, double& oLength) = 0;
  // Why the last run has no result though it answered 0; null when nothing failed. The operator keeps it.
  virtual const ZorError* GetError() const = 0;
};
ZorBrindleAPI ZorLengthFromBodyOnShell* CreateLengthFromBodyOnShell(ZorGeoFactory* iFactory, ZorBody* iStart, ZorBody* iTarget,
                                                                    ZorBody* iShell, ZorSkillValue iSkill);
