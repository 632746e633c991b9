/*
 * Lets a vertex give back the body it holds, keeps one set of statistics per thread, and hands a
 * curve's point and first derivative to callers as three plain numbers.
 */
#include "ZorUnFoldedAeroReportLaw.h"
#include "ZorUnFoldedAeroTools/ZorUnFoldedAeroCurveVectorialFunction.h"
#include "ZorUnFoldedAeroTools/ZorUnFoldedAeroStatistics.h"

void ZorUnFoldedVertex::Reset() {
  // The removal comes first, since the assignment below overwrites the factory and the body.
  if (Factory && PointBody) Factory->Remove(PointBody, 1);
  *this = ZorUnFoldedVertex(nullptr);
}

ZorUnFoldedAeroStatistics& ZorGetUnFoldedAeroStatistics() {
  // Figures gathered on one thread are not seen on another.
  thread_local ZorUnFoldedAeroStatistics statistics;
  return statistics;
}

void ZorUnFoldedAeroCurveVectorialFunction::Eval(double iParam, double* oValue) const {
  const ZorMathPoint point = _Curve->EvalPoint(iParam);
  oValue[0] = point.X;
  oValue[1] = point.Y;
  oValue[2] = point.Z;
}

void ZorUnFoldedAeroCurveVectorialFunction::EvalFirstDeriv(double iParam, double* oDerivative) const {
  const ZorMathVector first = _Curve->Eval(_Curve->CreateParam(iParam), ZorCrvEvalCommand::EvalFirstDerivative).First;
  oDerivative[0] = first.X;
  oDerivative[1] = first.Y;
  oDerivative[2] = first.Z;
}
