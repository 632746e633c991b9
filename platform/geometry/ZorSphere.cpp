/*
 * Makes a sphere of the engine from a frame and a radius, then sets its limits.
 */
#include "geometry/ZorSphere.h"

#include <Geom_SphericalSurface.hxx>

#include "engine/ZorEngineAccess.h"
#include "geometry/ZorGeoFactory.h"

ZorSurface* ZorCreateSphere(ZorGeoFactory* iFactory, const ZorMathAxis& iFrame, double iRadius, const ZorSurLimits& iLimits) {
  ZorSurface* sphere = nullptr;
  CallEngine("sphere", [&] {
    // The engine wants the main direction first, then the one where u is 0.
    const gp_Ax3 frame(ToEngine(iFrame.Origin), gp_Dir(ToEngine(iFrame.Third)), gp_Dir(ToEngine(iFrame.First)));
    sphere = iFactory->CreateEngineSurface(MakeEngineRef(new Geom_SphericalSurface(frame, iRadius)));
  });
  sphere->SetLimits(iLimits);
  return sphere;
}
