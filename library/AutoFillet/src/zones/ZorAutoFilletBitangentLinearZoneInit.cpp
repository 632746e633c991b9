#include "AutoFillet/ZorAutoFilletBitangentLinearZoneInit.h"

#include "AutoBase/ZorAutoBaseGeoVertex.h"
#include "AutoBase/ZorAutoBasePolyPoint.h"
#include "AutoBase/ZorAutoBaseUtilities.h"
#include "AutoFillet/ZorAutoFilletBitangentLinearZone.h"
#include "AutoFillet/ZorAutoFilletBitangentPolyLineExtractCouple.h"
#include "AutoFillet/ZorAutoFilletLinearZoneInitFrom3XConstructor.h"
#include "build/ZorBodyOfCells.h"
#include "geometry/ZorSurface.h"
#include "math/ZorMathPlane.h"

using Init = ZorAutoFilletBitangentLinearZoneInit;
using Constructor = ZorAutoFilletBitangentLinearZoneInitConstructor;

Init::ZorAutoFilletBitangentLinearZoneInit(ZorTopOracle* iOracle, ZorAutoFilletBitangentLinearZone* iZone, int iEnd)
    : ZorAutoBaseLinearZoneInit(iOracle, iZone, iEnd), _BitangentZone(iZone) {}
const char* Init::GetClassNameW() const { return "ZorAutoFilletBitangentLinearZoneInit"; }
Init* Init::AsBitangentLinearZoneInit() { return this; }
void Init::CreateConstructor() {
  auto* const constructor = new Constructor(Oracle());
  constructor->SetBuildableObject(this);
  SetConstructor(constructor);
}
void Init::CreateFrom3XConstructor(ZorAutoFilletTritangentZoneInit* iCornerInit, int iPoint) {
  auto* const constructor = new ZorAutoFilletLinearZoneInitFrom3XConstructor(Oracle(), iCornerInit, iPoint);
  constructor->SetBuildableObject(this);
  SetConstructor(constructor);
}

ZorAutoFilletBitangentPolyLineExtractCouple* Init::GetBitangentCouple() const {
  if (_BitangentZone) return _BitangentZone->GetBitangentCouple();
  ZorQelnull();
  return nullptr;
}
void Init::GetRadiusAndOrientation(double& oRadius, int& oOrientation) const {
  const ZorAutoFilletBitangentPolyLineExtractCouple* const couple = GetBitangentCouple();
  oRadius = couple ? couple->GetRadius() : 0;
  oOrientation = couple ? couple->GetOrientation() : 0;
}

const char* Constructor::GetClassNameW() const { return "ZorAutoFilletBitangentLinearZoneInitConstructor"; }
void Constructor::SetBuildableObject(ZorAutoFilletBitangentLinearZoneInit* iInit) {
  ZorAutoBaseLinearZoneInitConstructor::SetBuildableObject(iInit);
  _BitangentInit = iInit;
}

ZorBody* Constructor::CreateEndDisk(ZorAutoBaseThreadContext* iContext, const ZorMathPoint& iFirst, const ZorMathPoint& iSecond,
                                    const ZorMathVector& iPlaneNormal) const {
  ZorGeoFactory* const factory = iContext->GetFactory();
  const ZorMathPoint middle = iFirst + (iSecond - iFirst) / 2;
  // The poly-points lie only nearly where the ball touches; the disk still has to cut all through the ribbon.
  const double margin = 100 * Oracle()->Tolerance().Length();
  const ZorTemporary<ZorPlane> plane(factory->CreatePlane(ZorMathPlane(middle, iPlaneNormal)));
  ZorTopData topData(Oracle()->GetSoftwareConfiguration());
  return ZorCreateCircularBody(factory, middle, plane.get(), iFirst.DistanceTo(iSecond) / 2 + margin, &topData);
}

void Constructor::Build(ZorAutoBaseConstructionContext* iContext, ZorPersistentCellsJournal*) {
  ZorAutoFilletBitangentLinearZone* const zone = _BitangentInit ? _BitangentInit->GetBitangentZone() : nullptr;
  const ZorAutoFilletBitangentPolyLineExtractCouple* const couple = zone ? zone->GetBitangentCouple() : nullptr;
  if (!couple) return ZorQelnull();
  ZorAutoBaseThreadContext* const context = iContext->GetThreadContext();
  ZorAutoBasePolyPoint* points[2] = {};
  ZorAutoBaseGeoVertex* vertices[2] = {};
  _BitangentInit->GetEndPoints(points[0], points[1]);
  _BitangentInit->GetEndVertices(vertices[0], vertices[1]);
  bool isOpen = couple->IsClosed() ||
                (ZorAutoBaseIsSharpEdgeInSmoothSkinActive(Oracle()) && !zone->GetNeighbourZone(_BitangentInit->GetEnd()));
  ZorMathPoint places[2];
  ZorMathVector normals[2];
  for (const int i : {0, 1}) {
    if (!points[i]) return ZorQelnull();
    isOpen = isOpen || points[i]->IsExtremity();
    if (!vertices[i] || vertices[i]->GetMathPoint(context, places[i]) != S_OK) points[i]->GetPoint(places[i]);
    if (const ZorMathPoint* const normal = vertices[i] ? vertices[i]->GetStoredPoint() : nullptr)
      normals[i] = *normal - ZorMathPoint();
    else
      points[i]->GetSupportSurfaceData(context, normals[i]);
  }
  if (isOpen) return SetBuilt();
  const ZorMathVector across = places[1] - places[0];
  if (across.Norm() <= context->GetFactory()->GetResolution()) return SetFailure();
  ZorBody* const disk = CreateEndDisk(context, places[0], places[1], (normals[0] + normals[1]) ^ across);
  if (!disk) return ZorQelnull();
  FreezeZorBody(disk);
  _BitangentInit->SetCuttingElement(Oracle()->PersistentCellFactory()->CreatePersistentBody(context, disk, 1),
                                    disk->GetDomain(1));
  SetBuilt();
}
