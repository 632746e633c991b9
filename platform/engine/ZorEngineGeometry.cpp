/*
 * Ties our geometry to the engine's: a counted reference keeps an engine object alive behind an
 * untyped pointer, accessors give it back as a typed handle, and a parameter curve can be
 * rewritten as a spline over another range.
 */
#include <BSplCLib.hxx>
#include <Geom2dConvert.hxx>
#include <Geom2d_TrimmedCurve.hxx>
#include <TColStd_Array1OfReal.hxx>
#include <algorithm>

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

// A curve without an engine curve hands on to its reference curve, as often as needed; null when
// that chain ends.
Handle(Geom_Curve) EngineCurveOf(const ZorCurve* iCurve) {
  while (iCurve && !iCurve->GetEngineCurve()) {
    const auto* const edgeCurve = dynamic_cast<const ZorEdgeCurve*>(iCurve);
    iCurve = edgeCurve ? edgeCurve->GetReferenceCurve() : nullptr;
  }
  return iCurve ? As<Geom_Curve>(iCurve->GetEngineCurve()) : Handle(Geom_Curve)();
}
Handle(Geom2d_Curve) EnginePCurveOf(const ZorPCurve* iPCurve) { return As<Geom2d_Curve>(iPCurve->GetEnginePCurve()); }
Handle(Geom_Surface) EngineSurfaceOf(const ZorSurface* iSurface) { return As<Geom_Surface>(iSurface->GetEngineSurface()); }

// Trimming takes rising ends, so a curve that runs backwards is reversed afterwards. Only the
// knots are stretched, which keeps the shape: for 3 to 1 onto 0 to 10, the point at 3 comes to lie
// at 0.
Handle(Geom2d_BSplineCurve)
    Reparametrise(const Handle(Geom2d_Curve) & iCurve, double iFrom, double iTo, double iLow, double iHigh) {
  const Handle(Geom2d_Curve) part = new Geom2d_TrimmedCurve(iCurve, std::min(iFrom, iTo), std::max(iFrom, iTo));
  const Handle(Geom2d_BSplineCurve) spline = Geom2dConvert::CurveToBSplineCurve(part);
  if (iFrom > iTo) spline->Reverse();
  TColStd_Array1OfReal knots(1, spline->NbKnots());
  spline->Knots(knots);
  BSplCLib::Reparametrize(iLow, iHigh, knots);
  spline->SetKnots(knots);
  return spline;
}
