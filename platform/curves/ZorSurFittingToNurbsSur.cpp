/*
 * Approximates a part of a surface by a spline surface, or hands back the given one when it is a
 * spline that already keeps the bounds. The factory function makes the object and, with skill 0,
 * runs it at once with the default bounds. Otherwise the caller sets degrees, arcs and continuity
 * first and then calls Run. Run passes the engine's view of the part to FitSurface and keeps
 * status and result in step: status 0 goes with a result.
 */
#include "curves/ZorSurFittingToNurbsSur.h"

#include "engine/SurfaceFit.h"
#include "engine/ZorEngineAccess.h"

ZorSurFittingToNurbsSur::ZorSurFittingToNurbsSur(ZorGeoFactory* iFactory, ZorSurface* iSurface, const ZorSurLimits& iLimits,
                                                 double iTolerance, bool iIsRationalAllowed)
    : _Factory(iFactory),
      _Surface(iSurface),
      _Limits(iLimits.IsEmpty() ? iSurface->GetLimits() : iLimits),
      _Tolerance(iTolerance),
      _IsRationalAllowed(iIsRationalAllowed) {}

bool ZorSurFittingToNurbsSur::IsFitAlready() const {
  const auto* const spline = dynamic_cast<ZorNurbsSurface*>(_Surface);
  const auto isWithin = [](const ZorKnotVector& knots, const Bounds& bounds) {
    // A maximum of 0 arcs or fewer means no limit on them, while the degree is always checked.
    return knots.GetDegree() <= bounds.MaxDegree && (bounds.MaxArcs <= 0 || knots.GetNumberOfArcs() <= bounds.MaxArcs);
  };
  return spline && isWithin(spline->GetKnotsU(), _U) && isWithin(spline->GetKnotsV(), _V) &&
         (_IsRationalAllowed || !spline->IsRational());
}

int ZorSurFittingToNurbsSur::Run() {
  // Only success is final: after a failure the bounds can be loosened and Run called again.
  if (_Status == 0) return 0;
  if (IsFitAlready()) {
    // The plain cast holds because IsFitAlready has just found this type by a dynamic one.
    _Result = static_cast<ZorNurbsSurface*>(_Surface);
    return _Status = 0;
  }
  double lowU, highU, lowV, highV;
  _Limits.GetExtremities(lowU, highU, lowV, highV);
  if (!(lowU < highU && lowV < highV)) return _Status;
  CallEngine("fitting of a spline surface", [&] {
    // The limits are in the surface's own parameters and the engine wants them divided by the
    // scales: with a scale of 10, 0 to 50 becomes 0 to 5.
    const GeomAdaptor_Surface surface(EngineSurfaceOf(_Surface), lowU / _Surface->GetScaleU(), highU / _Surface->GetScaleU(),
                                      lowV / _Surface->GetScaleV(), highV / _Surface->GetScaleV());
    const SurfaceFormula formula{[&](double u, double v) { return surface.Value(u, v); }, SideOf(surface, true),
                                 SideOf(surface, false)};
    const SurfaceFit fit = FitSurface(formula, _U, _V, _Tolerance);
    if (!fit.Spline.IsNull()) _Result = static_cast<ZorNurbsSurface*>(_Factory->CreateEngineSurface(MakeEngineRef(fit.Spline)));
  });
  return _Status = _Result ? 0 : 1;
}

ZorSurFittingToNurbsSur* ZorCreateSurFittingToNurbsSur(ZorGeoFactory* iFactory, ZorSoftwareConfiguration*, ZorSurface* iSurface,
                                                       const ZorSurLimits& iLimits, double iTolerance, int iRational,
                                                       int iSkill) {
  // The negated comparison also turns away a tolerance that is not a number.
  if (!iFactory || !iSurface || !(iTolerance > 0)) return nullptr;
  auto fitting = std::make_unique<ZorSurFittingToNurbsSur>(iFactory, iSurface, iLimits, iTolerance, iRational != 0);
  if (iSkill == 0) fitting->Run();
  return fitting.release();
}
