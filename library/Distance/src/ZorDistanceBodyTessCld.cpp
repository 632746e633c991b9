#include "ZorDistanceBodyTessCld.h"

#include "stream/ZorQelOutput.h"
#include "stream/ZorQelVersionLevel.h"
#include "system/ZorError.h"

ZorDistanceBodyTessCld::ZorDistanceBodyTessCld(ZorBody* iBody, ZorSoftwareConfiguration* iConfiguration)
    : _Body(iBody), _Configuration(iConfiguration), _Polygon(iBody->GetFactory()->CreateCldPolygon(nullptr)) {}

void ZorDistanceBodyTessCld::Tessellate() {
  const ZorMathBox box = _Body->GetBoundingBox();
  double size = box.GetLow().DistanceTo(box.GetHigh());
  if (_Body->GetNumberOfDomains() != 1) {
    double volume = 0;
    for (int domain = _Body->GetNumberOfDomains(); domain > 0; domain--)
      volume += _Body->GetDomain(domain)->GetBoundingBox().Volume();
    size = std::cbrt(volume);
  }
  constexpr double LargeSize = 1000;
  if (GetQelLevel(_Configuration, "ZorDeviationPerBodyBodyR17Driver::Tessellate") < ZorQelVersionLevel_DistanceBodyBody_PerfoReg)
    size = std::min(size, LargeSize);
  _Step = size <= LargeSize ? size / 25 : (size - LargeSize) / 50 + 40;
  _Sag = 25 * _Step;
  const double resolution = _Body->GetFactory()->GetResolution();
  _Step = std::max(_Step, resolution);
  _Sag = std::max(_Sag, resolution);
  Run(ZorPI / 16);
  ZorQelOutput& output = ZorQelOutput::GetOut();
  if (!output.IsSilent() && !_Polygon->IsManifold()) output << "MESH is NON MANIFOLD\n";
}

void ZorDistanceBodyTessCld::TessellatePlane() {
  Run(ZorPI);
  _Step = _Sag = _Body->GetFactory()->GetResolution();
}

void ZorDistanceBodyTessCld::Run(double iAngle) {
  const ZorTessSettings settings(static_cast<float>(_Sag), static_cast<float>(_Step), static_cast<float>(iAngle), 0, 2, 3,
                                 "Brindle");
  if (TesselateInCl(_Body, settings, _Polygon.get(), 1, 1, 0, _Configuration, "Brindle")) ZorQelnull();
}
