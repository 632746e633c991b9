/*
 * Builds the disk that bounds one end of a fillet zone between two supports. The init ties a zone
 * and an end number to the constructor object that does the work; Build then reads the couple, end
 * points and end vertices back through that init. From them it lays a section plane across the
 * zone, makes a circular body in it and hands this over as a persistent cutting element. Open ends
 * are marked built with no disk, and beside a pointed corner the disk may be moved along the edge.
 */
#include "AutoFillet/ZorAutoFilletBitangentLinearZoneInit.h"

#include "AutoBase/ZorAutoBaseGeoVertex.h"
#include "AutoBase/ZorAutoBasePolyPoint.h"
#include "AutoBase/ZorAutoBaseUtilities.h"
#include "AutoFillet/ZorAutoFilletBitangentLinearZone.h"
#include "AutoFillet/ZorAutoFilletBitangentPolyLineExtractCouple.h"
#include "AutoFillet/ZorAutoFilletHardZone.h"
#include "AutoFillet/ZorAutoFilletLinearZoneInitFrom3XConstructor.h"
#include "AutoFillet/ZorAutoFilletSuperEdge.h"
#include "build/ZorBodyOfCells.h"
#include "geometry/ZorSurface.h"
#include "math/ZorMathPlane.h"
#include "round/ZorRibbonHomotopyQel.h"
#include "search/ZorCurveIntersection.h"
#include "stream/ZorQelVersionLevel.h"

using BitangentLinearZoneInit = ZorAutoFilletBitangentLinearZoneInit;
using BitangentLinearZoneInitConstructor = ZorAutoFilletBitangentLinearZoneInitConstructor;

BitangentLinearZoneInit::ZorAutoFilletBitangentLinearZoneInit(ZorTopOracle* iOracle, ZorAutoFilletBitangentLinearZone* iZone,
                                                              int iEnd)
    : ZorAutoBaseLinearZoneInit(iOracle, iZone, iEnd), _BitangentZone(iZone) {}
const char* BitangentLinearZoneInit::GetClassNameW() const { return "ZorAutoFilletBitangentLinearZoneInit"; }
BitangentLinearZoneInit* BitangentLinearZoneInit::AsBitangentLinearZoneInit() { return this; }
// The constructor is bound to this init before it is handed over, since Build reaches the zone,
// the points and the vertices only through that link.
void BitangentLinearZoneInit::CreateConstructor() {
  auto* const constructor = new BitangentLinearZoneInitConstructor(Oracle());
  constructor->SetBuildableObject(this);
  SetConstructor(constructor);
}
// The same binding as in CreateConstructor, but with a constructor class that is also given the
// corner's init and a point number.
void BitangentLinearZoneInit::CreateFrom3XConstructor(ZorAutoFilletTritangentZoneInit* iCornerInit, int iPoint) {
  auto* const constructor = new ZorAutoFilletLinearZoneInitFrom3XConstructor(Oracle(), iCornerInit, iPoint);
  constructor->SetBuildableObject(this);
  SetConstructor(constructor);
}

// Null both without a zone and when the zone has no couple, so callers have to test the result.
ZorAutoFilletBitangentPolyLineExtractCouple* BitangentLinearZoneInit::GetBitangentCouple() const {
  if (_BitangentZone) return _BitangentZone->GetBitangentCouple();
  ZorQelnull();
  return nullptr;
}
// Without a couple both values come out as 0, so the arguments are written in either case.
void BitangentLinearZoneInit::GetRadiusAndOrientation(double& oRadius, int& oOrientation) const {
  const ZorAutoFilletBitangentPolyLineExtractCouple* const couple = GetBitangentCouple();
  oRadius = couple ? couple->GetRadius() : 0;
  oOrientation = couple ? couple->GetOrientation() : 0;
}

const char* BitangentLinearZoneInitConstructor::GetClassNameW() const {
  return "ZorAutoFilletBitangentLinearZoneInitConstructor";
}
// Keeps the pointer with its full type beside the base's own, so that the methods below reach the
// bitangent zone without a cast.
void BitangentLinearZoneInitConstructor::SetBuildableObject(ZorAutoFilletBitangentLinearZoneInit* iInit) {
  ZorAutoBaseLinearZoneInitConstructor::SetBuildableObject(iInit);
  _BitangentInit = iInit;
}

// The two points are the ends of a diameter. Points 10 apart with a length tolerance of 0.001 give
// a radius of 5 + 0.1 around their middle. The plane is a temporary that goes when the function
// returns.
ZorBody* BitangentLinearZoneInitConstructor::CreateEndDisk(ZorAutoBaseThreadContext* iContext, const ZorMathPoint& iFirst,
                                                           const ZorMathPoint& iSecond, const ZorMathVector& iPlaneNormal) const {
  ZorGeoFactory* const factory = iContext->GetFactory();
  const ZorMathPoint middle = iFirst + (iSecond - iFirst) / 2;
  // The poly-points lie only nearly where the ball touches; the disk still has to cut all through the ribbon.
  const double margin = 100 * Oracle()->Tolerance().Length();
  const ZorTemporary<ZorPlane> plane(factory->CreatePlane(ZorMathPlane(middle, iPlaneNormal)));
  ZorTopData topData(Oracle()->GetSoftwareConfiguration());
  return ZorCreateCircularBody(factory, middle, plane.get(), iFirst.DistanceTo(iSecond) / 2 + margin, &topData);
}

// Towards a corner where all fillets run out into one point the edge is smooth before they meet. A disk that stands there, or
// beyond the edge, cuts nothing: another one for the first ball that finds the edge sharp. Null when the first disk is good.
ZorBody* BitangentLinearZoneInitConstructor::CreateDiskWhereSharp(ZorAutoBaseThreadContext* iContext,
                                                                  const ZorMathPlane& iPlane) const {
  // Relies on Build having checked the init, its zone and the couple: none of them is tested again
  // here.
  ZorAutoFilletBitangentLinearZone& zone = *_BitangentInit->GetBitangentZone();
  const int end = _BitangentInit->GetEnd();
  ZorAutoBaseZone* const neighbour = zone.GetNeighbourZone(end);
  ZorAutoBaseHardZone* const corner = neighbour ? neighbour->AsHardZone() : nullptr;
  const ZorAutoFilletHardZone* const filletCorner = corner ? corner->AsFilletHardZone() : nullptr;
  const ZorPersistentBody* const support = zone.GetSingleRelimitingBody();
  // Only a pointed fillet corner at this very end, with one relimiting body and a super edge to
  // walk along, calls for another disk. In other cases null lets Build use its section plane.
  if (!filletCorner || !filletCorner->IsPointed() || !support || !zone.GetSuperEdge() ||
      !Oracle()->IsSwitchActive(ZorQelVersionLevel_AutoFillet_PointedShapeFillet))
    return nullptr;
  ZorEdge* edge = nullptr;
  ZorVertex* vertex = nullptr;
  ZorFace *first = nullptr, *second = nullptr;
  zone.GetSuperEdge()->GetEndEdgeAndFaces(end, iContext, support, edge, vertex, &first, &second);
  if (!edge || !vertex || !first || !second) return nullptr;

  ZorGeoFactory* const factory = iContext->GetFactory();
  ZorTopData topData(Oracle()->GetSoftwareConfiguration());
  // The edge is judged at a single parameter, between the two faces found at the end, as it can be
  // smooth at one place and sharp at another.
  const auto isSharpAt = [&](const ZorCrvParam& param) {
    ZorTopSharpness sharpness;
    edge->GetSharpness(&topData, first, second, sharpness, &param, nullptr, factory->GetResolution(1));
    return sharpness.Kind == 1;
  };
  try {
    const ZorTemporary<ZorPlane> plane(factory->CreatePlane(iPlane));
    const std::unique_ptr<ZorIntersectionCrvSur> crossing(
        ZorCreateIntersection(factory, Oracle()->GetSoftwareConfiguration(), edge->GetEdgeCurve(), plane.get(), 1));
    // The limits have to be set before the run: a plane that passes beyond the end of the edge
    // then gives no point at all and counts as cutting nothing.
    crossing->SetLimits(edge->GetLimits());
    crossing->Run();
    const int count = crossing->GetNumberOfPoints();
    // The first disk stays if it meets the edge where that is sharp, or more than once. No
    // crossing, or one at a smooth place, leads on to the search.
    if (count > 1 || (count == 1 && isSharpAt(crossing->GetCurveParam()))) return nullptr;

    constexpr int steps = 50;
    // Walks away from the vertex in fiftieths of the parameter range. If the vertex is at the low
    // limit the first ratio is 0.02, otherwise 0.98. The vertex itself isn't tried, as i starts at
    // 1.
    for (int i = 1; i <= steps; ++i) {
      const double ratio = static_cast<double>(i) / steps;
      ZorCrvParam param;
      param.SetParam(edge->GetParam(vertex) == edge->GetLimits().GetLow() ? ratio : 1 - ratio, edge->GetLimits());
      if (!isSharpAt(param)) continue;
      const ZorMathPoint place = edge->GetEdgeCurve()->Eval(param).Point;
      const ZorConstantFilletTool tool(zone.GetBitangentCouple()->GetRadius());
      ZorRibbonHomotopyQel ball(factory, &topData, support->GetBody(iContext), edge, place, &tool);
      ball.Run();
      // Diagnostic 0 ends the search instead of trying the next place; Build then falls back to
      // its own disk.
      if (ball.GetDiagnostic() == 0) return nullptr;
      ZorMathPoint contacts[2];
      ball.GetPoints(contacts[0], contacts[1]);
      // The new disk lies in the plane through the place on the edge and both contacts. Its normal
      // is turned to the side of the first plane's normal, so that the two disks are oriented
      // alike.
      const ZorMathVector across = (contacts[0] - place) ^ (contacts[1] - place);
      return CreateEndDisk(iContext, contacts[0], contacts[1], across * iPlane.GetNormal() > 0 ? across : -across);
    }
  } catch (ZorXHContext& caught) {
    // An error in the geometry is only traced, and null leads to the disk in the section plane.
    AutoFilletTrace(caught.what());
  }
  return nullptr;
}

void BitangentLinearZoneInitConstructor::Build(ZorAutoBaseConstructionContext* iContext, ZorPersistentCellsJournal*) {
  ZorAutoFilletBitangentLinearZone* const zone = _BitangentInit ? _BitangentInit->GetBitangentZone() : nullptr;
  const ZorAutoFilletBitangentPolyLineExtractCouple* const couple = zone ? zone->GetBitangentCouple() : nullptr;
  if (!couple) return ZorQelnull();
  ZorAutoBaseThreadContext* const context = iContext->GetThreadContext();
  ZorAutoBasePolyPoint* points[2] = {};
  ZorAutoBaseGeoVertex* vertices[2] = {};
  _BitangentInit->GetEndPoints(points[0], points[1]);
  _BitangentInit->GetEndVertices(vertices[0], vertices[1]);
  // One reason is enough to leave the end open: a closed couple, a missing neighbour if that mode
  // is active, or, from the loop below, an end point that is an extremity.
  bool isOpen = couple->IsClosed() ||
                (ZorAutoBaseIsSharpEdgeInSmoothSkinActive(Oracle()) && !zone->GetNeighbourZone(_BitangentInit->GetEnd()));
  ZorMathPoint places[2];
  ZorMathVector normals[2];
  for (const int i : {0, 1}) {
    if (!points[i]) return ZorQelnull();
    isOpen = isOpen || points[i]->IsExtremity();
    // The vertex is preferred for the place; the poly-point serves where there is no vertex or it
    // yields no point.
    if (!vertices[i] || vertices[i]->GetMathPoint(context, places[i]) != S_OK) points[i]->GetPoint(places[i]);
    // The stored point holds a direction in its coordinates; subtracting the origin turns it into
    // a vector. Without it the normal comes from the support surface at the poly-point.
    if (const ZorMathPoint* const normal = vertices[i] ? vertices[i]->GetStoredPoint() : nullptr)
      normals[i] = *normal - ZorMathPoint();
    else
      points[i]->GetSupportSurfaceData(context, normals[i]);
  }
  // Can't come before the loop, which also reads the extremity flags. The init counts as built
  // though it has no cutting element.
  if (isOpen) return SetBuilt();
  const ZorMathVector across = places[1] - places[0];
  // Points that coincide within the resolution give no direction for the section, which is
  // reported as a failure.
  if (across.Norm() <= context->GetFactory()->GetResolution()) return SetFailure();
  // The plane contains the line between the points and the summed normals. With across = (2,0,0)
  // and both normals (0,0,1), the product (0,0,2) ^ (2,0,0) is (0,4,0): a plane square to y
  // through the middle.
  const ZorMathPlane section(places[0] + across / 2, (normals[0] + normals[1]) ^ across);
  ZorBody* disk = CreateDiskWhereSharp(context, section);
  if (!disk) disk = CreateEndDisk(context, places[0], places[1], section.GetNormal());
  if (!disk) return ZorQelnull();
  FreezeZorBody(disk);
  _BitangentInit->SetCuttingElement(Oracle()->PersistentCellFactory()->CreatePersistentBody(context, disk, 1),
                                    disk->GetDomain(1));
  SetBuilt();
}
