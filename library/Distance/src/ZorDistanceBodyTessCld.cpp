/*
 * Meshes a whole body with a step fitted to its extent and records the faces left without a mesh.
 * Tessellate derives step and sag, then hands over to Run, which calls the tessellator, attaches
 * the vertex layer to the polygon and fills _MissingFaces. TessellatePlane goes through the same
 * Run, but with the step and sag the object already holds.
 */
#include "ZorDistanceBodyTessCld.h"

#include "ZorDistanceTrace.h"
#include "stream/ZorQelVersionLevel.h"
#include "system/ZorError.h"
#include "topology/ZorBodyTable.h"

ZorDistanceBodyTessCld::ZorDistanceBodyTessCld(ZorBody* iBody, ZorSoftwareConfiguration* iConfiguration)
    : _Body(iBody), _Configuration(iConfiguration), _Polygon(iBody->GetFactory()->CreateCldPolygon(nullptr)) {}

void ZorDistanceBodyTessCld::Tessellate() {
  const ZorMathBox box = _Body->GetBoundingBox();
  double size = box.GetLow().DistanceTo(box.GetHigh());
  if (_Body->GetNumberOfDomains() != 1) {
    // The overall diagonal would count the gaps between domains, so the cube root of the summed
    // box volumes stands in for it: two boxes of volume 500 give 10.
    double volume = 0;
    for (int domain = _Body->GetNumberOfDomains(); domain > 0; domain--)
      volume += _Body->GetDomain(domain)->GetBoundingBox().Volume();
    size = std::cbrt(volume);
  }
  constexpr double LargeSize = 1000;
  if (GetQelLevel(_Configuration, "ZorDeviationPerBodyBodyR17Driver::Tessellate") < ZorQelVersionLevel_DistanceBodyBody_PerfoReg)
    size = std::min(size, LargeSize);
  // Both branches give 40 at 1000, so the step grows without a jump: size 500 gives 20 and size
  // 2000 gives 60.
  _Step = size <= LargeSize ? size / 25 : (size - LargeSize) / 50 + 40;
  _Sag = 25 * _Step;
  const double resolution = _Body->GetFactory()->GetResolution();
  _Step = std::max(_Step, resolution);
  _Sag = std::max(_Sag, resolution);
  Run(ZorPI / 16);
  ZorTellNonManifold(*_Polygon);
}

void ZorDistanceBodyTessCld::TessellatePlane() {
  Run(ZorPI);
  _Step = _Sag = _Body->GetFactory()->GetResolution();
}

void ZorDistanceBodyTessCld::Run(double iAngle) {
  const ZorTessSettings settings(static_cast<float>(_Sag), static_cast<float>(_Step), static_cast<float>(iAngle), 0, 2, 3,
                                 "Brindle");
  ZorTessPolyMeshVertexAttributeLayer layer;
  const int diagnostic =
      ZorTessPolyMeshTessellator::Compute(_Body, settings, 1, _Polygon->GetMesh(), &layer, _Configuration, "Brindle");
  if (diagnostic != 0) ZorQelnull();
  _Polygon->AttachInfos(layer);
  const bool isNoneMeshed = diagnostic == 1;  // the layer is empty, too
  const std::span<ZorFace* const> missing = isNoneMeshed ? _Body->GetTable().Faces() : layer.GetMissingFaces();
  _MissingFaces.assign(missing.begin(), missing.end());
}
