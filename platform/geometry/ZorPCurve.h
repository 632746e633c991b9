#pragma once

#include "geometry/ZorSurface.h"

// A curve in the parameter plane of a surface. Evaluated as a curve it answers in space.
class ZorPlatformAPI ZorPCurve : public ZorCurve {
  ZorDeclareClass;
  ZorSurface* GetSurface() const { return _Surface; }
  virtual int IsPLine() const;
  // The surface parameter, or its derivative up to the third.
  ZorSurParam EvalSurParam(const ZorCrvParam& iParam, int iDerivative = 0) const;
  ZorCrvEvalLocal Eval(const ZorCrvParam& iParam, int iCommand = ZorCrvEvalCommand::EvalPoint) const override;
  ZorMathBox ComputeBox(const ZorMathInterval& iPart) const override;
  int GetTypeCode() const override;

  // The engine's 2D curve, in the engine's parameters of the surface.
  const ZorEngineRef& GetEnginePCurve() const { return _EnginePCurve; }

 protected:
  friend class ZorGeoFactory;
  ZorPCurve(ZorGeoFactory* iFactory, const ZorEngineRef& iEnginePCurve, ZorSurface* iSurface, const ZorMathInterval& iLimits);
  Domain GetDomain(double iFar) const override;

  ZorEngineRef _EnginePCurve;
  ZorUse<ZorSurface> _Surface;
};
