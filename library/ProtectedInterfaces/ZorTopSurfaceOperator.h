#pragma once

#include "ZorBrindleExport.h"
#include "topology/ZorTopOperator.h"

// Base of the operators that build a surface body.
class ZorBrindleAPI ZorTopSurfaceOperator : public ZorTopOperator {
 public:
  ZorTopSurfaceOperator(ZorGeoFactory* iFactory, ZorTopData* iTopData);
  ~ZorTopSurfaceOperator() override;

  virtual int SetClosure(int iClosure);
  virtual int GetClosure(int& oClosure);

 private:
  int _Closure = 0;
};
