/*
 * Samples two functions at one shared parameter and leaves fitting the surface curve to
 * ZorFitPCurve.
 */
#include "curves/ZorFunctionPCurve.h"

#include "curves/ZorSpaceImage.h"

ZorPCurve* ZorCreateFunctionPCurve(ZorSurface* iSurface, const ZorMathFunctionX& iU, const ZorMathFunctionX& iV, double iFrom,
                                   double iTo) {
  return ZorFitPCurve(iSurface, {iFrom, iTo}, [&](double param) { return ZorSurParam{iU.Eval(param), iV.Eval(param)}; });
}
