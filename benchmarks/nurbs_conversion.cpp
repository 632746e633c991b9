// Converts all faces of solids to splines, against the engine's own approximation of the same surfaces within the same tolerance.
// Takes STEP files; without any, a plate with holes.

#include <GeomConvert_ApproxSurface.hxx>
#include <Geom_RectangularTrimmedSurface.hxx>
#include <memory>

#include "Support.h"
#include "ZorTopSurToNurbsSurOperator.h"
#include "engine/ZorEngineBridge.h"

// Whether it stays within the tolerance.
static bool ApproximateByEngine(const ZorFace* iFace, double iTolerance) {
  const ZorSurface* const surface = iFace->GetSurface();
  double lowU, highU, lowV, highV;
  iFace->GetLimits()->GetExtremities(lowU, highU, lowV, highV);
  try {
    // The limits of the face are in the parameters of ZorSurface, which are those of the engine's
    // surface times a scale. With a scale of 10, a limit of 50 becomes 5 for the engine.
    const Handle(Geom_Surface) part = new Geom_RectangularTrimmedSurface(
        static_cast<Geom_Surface*>(static_cast<Standard_Transient*>(surface->GetEngineSurface().Get())),
        lowU / surface->GetScaleU(), highU / surface->GetScaleU(), lowV / surface->GetScaleV(), highV / surface->GetScaleV());
    const GeomConvert_ApproxSurface approximation(part, iTolerance, GeomAbs_C2, GeomAbs_C2, 8, 8, 100, 1);
    // There can be a result that misses the tolerance, so the error reached is checked as well.
    return approximation.HasResult() && approximation.MaxError() <= iTolerance;
  } catch (const Standard_Failure&) {
    // A surface that the engine refuses counts as not within the tolerance.
    return false;
  }
}

// Converts the whole skin in one operator, while the engine approximates face by face. The skin is
// the first domain of the first volume only.
static void Measure(const char* iName, const TopoDS_Shape& iShape) {
  ZorGeoFactory* const factory = ZorCreateQelContainer();
  ZorTopData data(ZorHandle<ZorSoftwareConfiguration>::Adopt(new ZorSoftwareConfiguration));
  ZorBody* const skin = factory->CreateBody();
  skin->AddDomain(ZorCreateBodyFromShape(factory, iShape)->GetCells<ZorVolume>()[1]->GetOwnDomains()[1]);
  const ZorListPtrZorFace faces = skin->GetCells<ZorFace>();
  std::printf("%s, %d faces\n", iName, faces.Size());
  for (const double tolerance : {1e-3, 1e-2, 1e-1}) {
    const double whole = TimeOf(3, [&] {
      const std::unique_ptr<ZorTopSurToNurbsSurOperator> conversion(
          ZorCreateTopSurToNurbsSurOperator(factory, &data, skin, &faces));
      conversion->SetTolerance(tolerance);
      conversion->SetRational(0);
      conversion->Run();
      // Each timed run leaves a new body in the factory; removing it keeps results from gathering
      // there between runs.
      factory->Remove(conversion->GetResult(), 1);
    });
    int failures = 0;
    // Run once only: failures is not reset inside, so a second run would count each face twice.
    const double engine = TimeOf(1, [&] {
      for (const ZorFace* face : faces) failures += !ApproximateByEngine(face, tolerance);
    });
    // The last figure is the library's time divided by the engine's: 20 ms against 400 ms prints
    // 0.050.
    std::printf("  within %g mm: %.1f ms; engine %.1f ms, %d not within; %.3f times its time\n", tolerance, whole, engine,
                failures, whole / engine);
  }
  ZorCloseQelContainer(factory);
}

int main(int iCount, char** iArguments) {
  if (iCount < 2) Measure("plate with 36 holes", DrilledPlate(6));
  return MeasureFiles(iCount, iArguments, Measure);
}
