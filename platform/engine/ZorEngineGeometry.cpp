#include "engine/ZorEngineAccess.h"

ZorEngineRef::ZorEngineRef(void* iTransient) : _Transient(iTransient) {
  if (_Transient) static_cast<Standard_Transient*>(_Transient)->IncrementRefCounter();
}
ZorEngineRef::~ZorEngineRef() {
  auto* const transient = static_cast<Standard_Transient*>(_Transient);
  if (transient && transient->DecrementRefCounter() == 0) transient->Delete();
}

// Each kind of ours holds its kind of the engine's, so that no test is needed.
template <class T>
static Handle(T) As(const ZorEngineRef& iRef) {
  return static_cast<T*>(static_cast<Standard_Transient*>(iRef.Get()));
}

Handle(Geom_Curve) EngineCurveOf(const ZorCurve* iCurve) {
  while (iCurve && !iCurve->GetEngineCurve()) {
    const auto* const edgeCurve = dynamic_cast<const ZorEdgeCurve*>(iCurve);
    iCurve = edgeCurve ? edgeCurve->GetReferenceCurve() : nullptr;
  }
  return iCurve ? As<Geom_Curve>(iCurve->GetEngineCurve()) : Handle(Geom_Curve)();
}
Handle(Geom2d_Curve) EnginePCurveOf(const ZorPCurve* iPCurve) { return As<Geom2d_Curve>(iPCurve->GetEnginePCurve()); }
Handle(Geom_Surface) EngineSurfaceOf(const ZorSurface* iSurface) { return As<Geom_Surface>(iSurface->GetEngineSurface()); }
