/*
 * Adds a closure value to the topological operator, stored as given without a range check; both
 * accessors return 0.
 */
#include "ZorTopSurfaceOperator.h"

ZorTopSurfaceOperator::ZorTopSurfaceOperator(ZorGeoFactory* iFactory, ZorTopData* iTopData)
    : ZorTopOperator(iFactory, iTopData) {}
ZorTopSurfaceOperator::~ZorTopSurfaceOperator() = default;

int ZorTopSurfaceOperator::SetClosure(int iClosure) {
  _Closure = iClosure;
  return 0;
}
int ZorTopSurfaceOperator::GetClosure(int& oClosure) {
  oClosure = _Closure;
  return 0;
}
