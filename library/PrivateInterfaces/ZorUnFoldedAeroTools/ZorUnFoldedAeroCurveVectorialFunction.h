/*
 * Adapts curves to the platform's vectorial functions, so that a plain number is enough to
 * evaluate them. Each adapter keeps a handle to its curve and writes into the caller's array,
 * which needs room for three values in space or two on a surface.
 */
#pragma once

#include "curves/ZorMathVectorialFunctionX.h"
#include "geometry/ZorPCurve.h"
#include "geometry/ZorTolerance.h"
#include "stream/ZorSoftwareConfiguration.h"

// A curve as a function of its parameter.
class ZorUnFoldedAeroCurveVectorialFunction : public ZorMathVectorialFunctionX {
 public:
  ZorUnFoldedAeroCurveVectorialFunction(ZorSoftwareConfiguration* iConfiguration, ZorCurve* iCurve,
                                        const ZorTolerance& iTolerance)
      : ZorMathVectorialFunctionX(iConfiguration, 3, iTolerance), _Curve(iCurve) {}
  // A mask passes when it has no bit beyond the lowest two: 0 to 3 do, 4 doesn't.
  bool IsOptionAvailable(int iOption) const override { return (iOption & 3) == iOption; }
  void Eval(double iParam, double* oValue) const override;
  void EvalFirstDeriv(double iParam, double* oDerivative) const override;

 private:
  ZorHandle<ZorCurve> _Curve;
};

// A curve on a surface as a function of its parameter: (u, v).
class ZorUnFoldedAeroPCurveVectorialFunction : public ZorMathVectorialFunctionX {
 public:
  explicit ZorUnFoldedAeroPCurveVectorialFunction(ZorPCurve* iCurve) : ZorMathVectorialFunctionX(2), _Curve(iCurve) {}
  // Here 2 is refused, since 2 & 1 gives 0; 0 and 1 pass.
  bool IsOptionAvailable(int iOption) const override { return (iOption & 1) == iOption; }
  void Eval(double iParam, double* oValue) const override {
    // The curve itself turns the number into one of its parameters first.
    const ZorSurParam param = _Curve->EvalSurParam(_Curve->CreateParam(iParam));
    oValue[0] = param.U;
    oValue[1] = param.V;
  }

 private:
  ZorHandle<ZorPCurve> _Curve;
};
