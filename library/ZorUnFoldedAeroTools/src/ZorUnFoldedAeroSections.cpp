/*
 * Builds planes across a wire, cuts a shell or another wire with them and places points at a given
 * length along the resulting section. The point builders run in a fixed order: plane, section,
 * projection of the start point onto the section, choice of the way to go, then the point itself.
 * Intermediate bodies are held by temporaries until the method returns. Success does not promise a
 * result: several methods answer S_OK and leave the output untouched when there is nothing to
 * give, so callers must test the output too.
 */
#include <algorithm>

#include "ZorIBasicBodyFactory.h"
#include "ZorToolkitTools.h"
#include "ZorTopPointOperator.h"
#include "ZorUnFoldedAeroGeomTools.h"
#include "ZorUnFoldedAeroTopoTools.h"
#include "build/ZorTopSkin.h"
#include "cut/ZorHybIntersect.h"
#include "search/ZorBodySearch.h"
#include "search/ZorDistanceMinBodyBody.h"
#include "system/ZorNamedErrors.h"
#include "topology/ZorDirectedEdge.h"

// Planes across wires, the sections that they make, and points at a length along them.

using GeomTools = ZorUnFoldedAeroGeomTools;

namespace {

using Temporary = ZorTemporary<ZorBody>;
// Puts the body that a call left in a handle under a temporary's care. The handle stays in use
// beside it for further calls, so it must not be used once the temporary is gone. An empty handle
// gives an empty temporary, which is what the callers test.
Temporary Own(const ZorBody_var& iBody) { return Temporary(static_cast<ZorBody*>(iBody)); }

// Raises an error when the first face is missing or does not lie on a plane. The callers in this
// group run it inside ZorAnswerErrors, which turns that into their failure status.
ZorMathPoint GetPlaneOrigin(const ZorBody* iPlane) {
  const ZorFace* const face = iPlane->GetCells<ZorFace>().GetOrNull(1);
  const auto* const plane = face ? dynamic_cast<const ZorPlane*>(face->GetSurface()) : nullptr;
  if (!plane) ZorRaise(ZorErrors::TopOpIntInvalidInput);
  return plane->GetMathPlane().GetOrigin();
}

// The body is new and passes to the caller: the search below wraps it in a temporary, while a
// final answer goes out through the output handle.
ZorBody* CreateBodyAround(ZorDomain* iDomain) {
  ZorBody* const body = iDomain->GetFactory()->CreateBody();
  body->AddDomain(iDomain);
  return body;
}

// Which way to go from a place on an open section, when nothing else tells: inwards from its end; 0 between them.
int GetWayInwards(const ZorBody* iSection, const ZorBody* iPlace) {
  ZorWire* wire = nullptr;
  ZorVertex *start = nullptr, *end = nullptr;
  const ZorVertex* const place = ZorGetFirstVertex(iPlace);
  if (GeomTools::GetWire(iSection, wire) != S_OK) return 0;
  wire->GetExtremities(start, end);
  if (!start || !end || !place) return 0;
  const double resolution = iSection->GetFactory()->GetResolution();
  // The end is tested before the start, so where both lie within the resolution of the place the
  // answer is -1. A wire without extremities has already given 0, which makes the callers create
  // no point.
  if (place->GetMathPoint().DistanceTo(end->GetMathPoint()) <= resolution) return -1;
  return place->GetMathPoint().DistanceTo(start->GetMathPoint()) <= resolution ? 1 : 0;
}

// The same where a direction tells. It becomes the section's tangent.
int FollowDirection(const ZorGeoFactory_var& iFactory, const ZorBody* iSection, const ZorBody* iPlace, ZorMathVector& ioDirection,
                    ZorTopData* iTopData) {
  // On failure the answer is 0 and ioDirection keeps its value.
  ZorMathVector onwards;
  if (ZorUnFoldedAeroTopoEval::TangentFromWirePt(iFactory, const_cast<ZorBody*>(iSection), const_cast<ZorBody*>(iPlace), onwards,
                                                 iTopData) != S_OK)
    return 0;
  // On a smooth stretch the two ways are exact opposites, and this value stands unless an edge
  // ends at the place.
  ZorMathVector backwards = -onwards;
  // Where the section bends round a sharp edge, each way has its own.
  const ZorMathPoint place = ZorGetFirstVertex(iPlace)->GetMathPoint();
  for (const ZorDirectedEdge& edge : ZorGetDirectedEdges(iSection->GetDomain(1))) {
    const auto isAt = [&](const ZorVertex* vertex) {
      return vertex->GetMathPoint().DistanceTo(place) <= iFactory->GetResolution();
    };
    // An edge that begins here leads onwards, one that ends here leads backwards, against its own
    // tangent. At a corner two different edges supply the two values, and they need not be
    // opposites.
    if (isAt(edge.GetFirstVertex())) onwards = edge.GetTangent(edge.GetFirstParam());
    if (isAt(edge.GetLastVertex())) backwards = -edge.GetTangent(edge.GetLastParam());
  }
  // The way that agrees better with the wanted direction wins, and a tie goes onwards. With
  // onwards (1, 0, 0), backwards (-1, 0, 0) and direction (0.2, 1, 0) the products are 0.2 and
  // -0.2, so the way is 1.
  const int way = ZorMathDirection(onwards) * ioDirection < ZorMathDirection(backwards) * ioDirection ? -1 : 1;
  ioDirection = way < 0 ? backwards : onwards;
  return way;
}

}  // namespace

// Makes the plane across the wire at a known position, tilted by the compensation angle for the
// given sense. ioLength is scaled to match the tilt, so the caller must go on with the changed
// value: 10 with a factor of 1.5 becomes 15. When the compensation fails, length and plane stay
// untouched.
long GeomTools::CreatePlnAtPtOnWire(SensReport iSense, const ZorUnFoldedAeroTopoEval::WireParm& iPosition, ZorBody_var& oPlane,
                                    double& ioLength) {
  if (!iPosition.Curve || !_Factory) return E_FAIL;
  double angle = 0, factor = 1;
  if (const long status = EvalCompensation(iSense, iPosition, angle, factor); status != S_OK) return status;
  ioLength *= factor;
  const ZorCrvEvalLocal place =
      iPosition.Curve->Eval(iPosition.Param, ZorCrvEvalCommand::EvalPoint + ZorCrvEvalCommand::EvalFirstDerivative);
  // The turn is about an axis through the point itself, so the tilted plane still passes through
  // it. That point becomes the plane's origin, from which the intersections measure.
  const ZorMathTransformation turn(angle, ZorMathLine(place.Point, _Axis));
  // The two orientations are signs. Their product turns the curve's tangent into the wire's
  // running direction, and without it the tilt would go the wrong way on a reversed edge.
  const ZorMathVector normal = turn * (place.First * (iPosition.EdgeOrientation * iPosition.CurveOrientation));
  const ZorTemporary<ZorPlane> plane(_Factory->CreatePlane(ZorMathPlane(place.Point, normal)));
  const ZorSurLimits limits = plane->GetLimits();
  oPlane = ZorRunFor(ZorCreateTopSkin(_Factory, _TopData, plane.get(), &limits));
  return S_OK;
}

// The point is passed before the wire. oPlane is overwritten even on failure, so an old plane in
// the handle is lost to the caller.
long GeomTools::CreatePlaneNrmlToCrvPnt(const ZorGeoFactory_var& iFactory, const ZorBody_var& iWire, const ZorBody_var& iPoint,
                                        ZorBody_var& oPlane, ZorTopData* iTopData) {
  if (!iTopData || !iFactory || !iPoint || !iWire) {
    ZorQelnull();
    return E_FAIL;
  }
  using Bodies = ZorIBasicBodyFactory;
  const ZorIBasicBodyFactory_var bodies(static_cast<ZorGeoFactory*>(iFactory));
  const double* const none = nullptr;
  oPlane = bodies->CreateBasicBody(iTopData, Bodies::TypePlanar, Bodies::SubTypeNormal, iPoint, iWire, nullptr, nullptr, none,
                                   none, none, 1, Bodies::GeoEuclidean, nullptr);
  return oPlane ? S_OK : E_FAIL;
}

// Picks one wire from the cut of shell and plane. Nearness is measured from iReference, or from
// the plane's origin without one. With iClosest the nearest wire is taken at whatever distance;
// without it the wire must lie within the resolution. For distances 5 and 0.3 and a resolution of
// 0.001, iClosest gives the second wire and otherwise there is no section, yet still S_OK.
long GeomTools::IntersectPlaneShell(const ZorGeoFactory_var& iFactory, const ZorBody_var& iPlane, const ZorBody_var& iShell,
                                    ZorBody_var& oSection, ZorTopData* iTopData, const ZorBody_var& iReference,
                                    unsigned char iClosest) {
  if (!iTopData || !iFactory || !iPlane || !iShell) return E_FAIL;
  return ZorAnswerErrors(E_FAIL, [&]() -> long {
    const Temporary pieces(ZorRunFor(ZorCreateTopIntersect(iFactory, iTopData, iShell, iPlane)));
    // No intersection at all is a valid outcome, whereas a result without wires, tested below, is
    // a failure.
    if (!pieces) return S_OK;
    std::vector<ZorDomain*> wires;
    for (ZorDomain* const domain : pieces->GetDomains(1, 1)) wires.push_back(domain);
    if (wires.empty()) return E_FAIL;
    const double resolution = iFactory->GetResolution();
    const ZorMathPoint origin = GetPlaneOrigin(iPlane);

    // Most often the section begins at the plane's origin.
    if (!iReference)
      for (ZorDomain* const wire : wires) {
        // This shortcut also holds for iClosest and returns before distances are measured. An
        // absent extremity is skipped. The tolerance here is twice the one used in the search
        // below.
        ZorVertex *start = nullptr, *end = nullptr;
        static_cast<ZorWire*>(wire)->GetExtremities(start, end);
        for (const ZorVertex* const vertex : {start, end})
          if (vertex && vertex->GetMathPoint().DistanceTo(origin) <= 2 * resolution) {
            oSection = CreateBodyAround(wire);
            return S_OK;
          }
      }
    ZorDomain* nearest = nullptr;
    double smallest = ZorMathInfinite;
    for (ZorDomain* const wire : wires) {
      // The distance tools take bodies, so a wire gets one for the length of its turn.
      const Temporary piece(CreateBodyAround(wire));
      double distance = ZorMathInfinite;
      if (iReference) {
        ZorDistanceMinBodyBody search(iFactory, iTopData, iReference, piece.get());
        search.Run();
        distance = search.GetDistance();
      } else {
        distance = ZorFindNearestOnBody(piece.get(), origin).Distance;
      }
      // On equal distances the earlier wire stays.
      if (distance >= smallest) continue;
      smallest = distance;
      nearest = wire;
      // Without iClosest a wire within the resolution is good enough, which saves further
      // searches. With iClosest the loop has to see them all.
      if (!iClosest && distance <= resolution) break;
    }
    // Made while pieces still exists, since the wire comes from there.
    if (nearest && (iClosest || smallest <= resolution)) oSection = CreateBodyAround(nearest);
    return S_OK;
  });
}

// Of several crossings the one nearest to the plane's origin is taken. Without a crossing the
// answer is S_OK and oPoint is left alone.
long GeomTools::IntersectPlaneWire(const ZorGeoFactory_var& iFactory, const ZorBody_var& iPlane, const ZorBody_var& iWire,
                                   ZorBody_var& oPoint, ZorTopData* iTopData) {
  if (!iFactory || !iPlane || !iWire || !iTopData) return E_FAIL;
  return ZorAnswerErrors(E_FAIL, [&]() -> long {
    const Temporary crossings(ZorRunFor(ZorCreateTopIntersect(iFactory, iTopData, iPlane, iWire)));
    if (!crossings) return S_OK;
    const ZorMathPoint origin = GetPlaneOrigin(iPlane);
    ZorDomain* nearest = nullptr;
    double smallest = ZorMathInfinite;
    for (int i = 1; i <= crossings->GetNumberOfDomains(); i++) {
      ZorDomain* const domain = crossings->GetDomain(i);
      if (domain->GetDimension() != 0 || domain->GetNumberOfCells() != 1) {  // the wire runs in the plane
        ZorQelnull();
        return E_FAIL;
      }
      // Past the test above the domain holds a single cell of dimension 0, which makes this cast
      // valid.
      const double distance = static_cast<ZorVertex*>(domain->GetCell(1))->GetMathPoint().DistanceTo(origin);
      if (distance >= smallest) continue;
      smallest = distance;
      nearest = domain;
    }
    // Set after the loop, so a later domain that is no point fails the call without leaving a
    // half-decided result.
    if (nearest) oPoint = CreateBodyAround(nearest);
    return S_OK;
  });
}

// Starts at iPoint on the wire and goes iLength along the shell in the plane across the wire. A
// given ioDirection chooses the way and receives the section's tangent; a null one means inwards
// from the section's end. Where no way can be told the answer is S_OK without a point.
long GeomTools::CreatePtAtLengthFromWire(const ZorBody_var& iShell, const ZorBody_var& iWire, const ZorBody_var& iPoint,
                                         ZorMathVector* ioDirection, SensReport iSense, double iLength, ZorBody_var& oPoint,
                                         ZorTopData* iTopData) {
  if (!iShell || !iWire || !iPoint) return E_FAIL;
  ZorUnFoldedAeroTopoEval evaluation;
  ZorUnFoldedAeroTopoEval::WireParm position;
  evaluation.SetBuildParams(_Factory, iTopData);
  if (const long status = evaluation.GetSupportGeoFromVertexOnCurve(iWire, iPoint, position); status < 0) return status;
  // A copy, because the compensation scales it. The point must be placed with this value, not with
  // iLength.
  double length = iLength;
  ZorBody_var planeBody, sectionBody, placeBody;
  if (const long status = CreatePlnAtPtOnWire(iSense, position, planeBody, length); status < 0) return status;
  const Temporary plane = Own(planeBody);
  // The statuses of cut and projection are not read. A missing place, tested below, stands for
  // either having given nothing.
  IntersectPlaneShell(_Factory, planeBody, iShell, sectionBody, iTopData);
  const Temporary section = Own(sectionBody);
  ZorUnFoldedAeroTopoEval::ProjectPointOnWire(_Factory, iPoint, sectionBody, placeBody, iTopData);
  const Temporary place = Own(placeBody);
  if (!place) return E_FAIL;
  const int way = ioDirection ? FollowDirection(_Factory, section.get(), place.get(), *ioDirection, iTopData)
                              : GetWayInwards(section.get(), place.get());
  // The sign carries the way: a length of 15 with way -1 is passed as -15, against the section's
  // running direction.
  return way ? CreatePointOnWire(_Factory, sectionBody, placeBody, oPoint, way * length, iTopData) : S_OK;
}

long GeomTools::CreatePointOnWireWithVector(const ZorGeoFactory_var&, const ZorBody_var&, const ZorBody_var&, const ZorBody_var&,
                                            ZorMathVector*, double, ZorBody_var&, ZorTopData*) {
  ZorQelnull();
  return E_FAIL;
}

// Works across iWire at iPoint, but can start where the section meets a second wire. Errors raised
// here reach the caller, as this method does not turn them into a status.
long GeomTools::CreatePointOnWireWithVector(const ZorGeoFactory_var& iFactory, const ZorBody_var& iShell,
                                            const ZorBody_var& iSecondWire, const ZorBody_var& iWire, const ZorBody_var& iPoint,
                                            ZorMathVector* ioDirection, double iLength, ZorBody_var& oPoint,
                                            ZorTopData* iTopData) {
  if (!iFactory || !iShell || !iSecondWire || !iWire || !iPoint || !iTopData) return E_FAIL;
  const bool isOther = iSecondWire != iWire;
  ZorBody_var planeBody, sectionBody, placeBody;
  CreatePlaneNrmlToCrvPnt(iFactory, iWire, iPoint, planeBody, iTopData);
  const Temporary plane = Own(planeBody);
  // With a second wire the section may begin away from iPoint, so the nearest one is accepted at
  // whatever distance. With the same wire it has to pass within the resolution of the plane's
  // origin.
  IntersectPlaneShell(iFactory, planeBody, iShell, sectionBody, iTopData, nullptr, isOther);
  const Temporary section = Own(sectionBody);
  if (!section) return E_FAIL;
  Temporary crossing;
  if (isOther) {
    crossing = Temporary(ZorRunFor(ZorCreateTopIntersect(iFactory, iTopData, iSecondWire, sectionBody)));
    // More than one crossing would leave the starting place ambiguous, and none would leave it
    // undefined.
    if (!crossing || crossing->GetNumberOfDomains() != 1) ZorRaise(ZorErrors::TopOpInUnFoldedAero_ERR_NotYetImpl);
  }
  ZorUnFoldedAeroTopoEval::ProjectPointOnWire(iFactory, crossing ? ZorBody_var(crossing.get()) : iPoint, sectionBody, placeBody,
                                              iTopData);
  const Temporary place = Own(placeBody);
  if (!place) return E_FAIL;
  const int way = ioDirection ? FollowDirection(iFactory, section.get(), place.get(), *ioDirection, iTopData)
                              : GetWayInwards(section.get(), place.get());
  if (way) oPoint = ZorCreateTopPointOnWire(iFactory, iTopData, sectionBody, way * iLength, placeBody, ZocTopPointLength);
  return S_OK;
}

// Gives a point on the support wire nearest to the body, but only where that place lies inside the
// wire. At an end of the wire, or when the support is no wire, it answers S_OK without a point.
// Raised errors also end in S_OK, so the output has to be tested.
long GeomTools::NoProjectionButDistanceMin(const ZorGeoFactory_var& iFactory, const ZorBody_var& iBody,
                                           const ZorBody_var& iSupport, ZorBody_var& oPoint, ZorTopData* iTopData) {
  if (!iFactory || !iTopData || !iBody || !iSupport) return E_FAIL;
  return ZorAnswerErrors(S_OK, [&]() -> long {
    ZorDistanceMinBodyBody search(iFactory, iTopData, iBody, iSupport);
    search.SetPointComputationMode(1);
    search.Run();
    ZorPoint *onBody = nullptr, *onSupport = nullptr;
    search.GetPoints(onBody, onSupport);
    // Taken over before the first return below, so both points are cared for on each way out.
    // Either may be null.
    const ZorTemporary<ZorPoint> points[] = {ZorTemporary<ZorPoint>(onBody), ZorTemporary<ZorPoint>(onSupport)};
    ZorWire* wire = nullptr;
    if (!onSupport || GetWire(iSupport, wire) != S_OK) return S_OK;
    ZorVertex *start = nullptr, *end = nullptr;
    wire->GetExtremities(start, end);
    if (!start || !end) return E_FAIL;
    for (const ZorVertex* const vertex : {start, end})
      if (vertex->GetMathPoint().DistanceTo(onSupport->GetMathPoint()) <= iFactory->GetResolution()) return S_OK;
    // The foot merely seeds the projection, whose result is what goes out.
    const Temporary foot = ZorMakePointBody(iFactory, onSupport->GetMathPoint());
    return ZorUnFoldedAeroTopoTools::GetClosestProjection(iFactory, foot.get(), iSupport, oPoint, iTopData, -1);
  });
}

// Measures along iWire from iPoint to its crossing with the second wire, which must be a single
// one. oOffset is filled even when the length fails; the returned status speaks for the length
// alone.
long GeomTools::LengthWirePtAlongWire(const ZorGeoFactory_var& iFactory, const ZorBody_var& iWire, const ZorBody_var& iPoint,
                                      const ZorBody_var& iSecondWire, ZorMathVector& oOffset, double& oLength,
                                      ZorTopData* iTopData) {
  if (!iFactory || !iTopData || !iWire || !iPoint || !iSecondWire) return E_FAIL;
  return ZorAnswerErrors(E_FAIL, [&]() -> long {
    const Temporary crossing(ZorRunFor(ZorCreateTopIntersect(iFactory, iTopData, iWire, iSecondWire)));
    if (!crossing || crossing->GetNumberOfDomains() != 1) return E_FAIL;
    const long status = LengthPtPtAlongWire(iFactory, iPoint, crossing.get(), iWire, oLength, iTopData);
    ZorUnFoldedAeroTopoEval::DistanceTo(crossing.get(), iPoint, oOffset);
    return status;
  });
}
