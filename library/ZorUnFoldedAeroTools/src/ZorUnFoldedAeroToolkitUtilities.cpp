/*
 * Measures wires, carries a point from one wire to its counterpart on another, and draws end
 * points onto the edges of a support. Counterparts are found through matching point sets, or by
 * proportional length when there are none. The FollowTopologicalInformations methods check whether
 * a source point lies on an edge of its support and then move the matching target point onto the
 * target support. They go on to S_OK even where nothing could be moved. Some steps depend on the
 * version level in the configuration, so both branches must be kept working.
 */
#include "ZorUnFoldedAeroToolkitUtilities.h"

#include <algorithm>
#include <cmath>

#include "ZorToolkitTools.h"
#include "ZorUnFoldedAeroGeomTools.h"
#include "ZorUnFoldedAeroTopoTools.h"
#include "curves/ZorMaxCurveCurvature.h"
#include "search/ZorBodySearch.h"
#include "stream/ZorQelVersionLevel.h"
#include "topology/ZorDynMassProperties3D.h"
#include "topology/ZorTopBuilder.h"

using ToolkitUtilities = ZorUnFoldedAeroToolkitUtilities;
using GeomTools = ZorUnFoldedAeroGeomTools;
using Temporary = ZorTemporary<ZorBody>;

// Measures between the centres, not the gap. Boxes from 0 to 2 and from 1 to 5 on one axis
// overlap, yet their distance is 3 - 1 = 2.
long ToolkitUtilities::DistanceTo(const ZorMathBox& iFirst, const ZorMathBox& iSecond, double& oDistance) {
  oDistance = ZorGetCenter(iFirst).DistanceTo(ZorGetCenter(iSecond));
  return S_OK;
}

// Adds to ioLength instead of setting it, so lengths of several wires can be summed. The caller
// must give it a starting value.
long ToolkitUtilities::CalcWireLength(const ZorBody_var& iWire, double& ioLength) {
  if (!iWire) return E_FAIL;
  for (const ZorEdge* const edge : iWire->GetCells<ZorEdge>()) ioLength += std::abs(edge->GetLength());
  return S_OK;
}

// Pass oLength as 0: below the version level the edge lengths are added to it, from that level on
// it is overwritten by the mass properties. On failure it keeps its value.
long ToolkitUtilities::CalcWireLength(ZorGeoFactory* iFactory, ZorTopData* iTopData, const ZorBody_var& iWire, double& oLength) {
  if (!iWire || !iFactory || !iTopData || !iTopData->GetSoftwareConfiguration()) return E_FAIL;
  if (!ZorTopCheckRibVersion(ZorQelVersionLevel_UnFoldedAero_MassPropertiesLength, iTopData->GetSoftwareConfiguration(),
                             "ZorUnFoldedAeroToolkitUtilities::CalcWireLength"))
    return CalcWireLength(iWire, oLength);
  return ZorAnswerErrors(E_FAIL, [&]() -> long {
    const std::unique_ptr<ZorDynMassProperties3D> properties(
        ZorDynCreateMassProperties3D(iTopData, static_cast<const ZorBody*>(iWire)));
    if (!properties) return E_FAIL;
    oLength = properties->GetLength();
    return S_OK;
  });
}

void ToolkitUtilities::MaxWireCurvature(const ZorBody_var& iWire, double& oMaximum, ZorTopData* iTopData) {
  // Set first, so the early returns below leave 0 and not an old value.
  oMaximum = 0;
  if (!iWire || !iTopData) return ZorQelnull();
  if (iWire->GetDimension() != 1) return;
  // Looks at the first domain alone, and on an edge just within the edge's limits, since the curve
  // may run beyond them.
  for (const ZorEdge* const edge : iWire->GetDomain(1)->GetCells<ZorEdge>())
    oMaximum = std::max(oMaximum, ZorFindMaxCurveCurvature(edge->GetEdgeCurve(), edge->GetLimits()).Curvature);
}

namespace {

// Where the polyline passes the plane near its origin: the second of the two points.
int FindCrossing(const ZorMathSetOfPointsND& iPoints, const ZorMathPlane& iPlane, double iResolution) {
  const auto getOffset = [&](int index) {
    const double* const at = iPoints.GetPoint(index);
    return ZorMathPoint(at[0], at[1], at[2]) - iPlane.GetOrigin();
  };
  const auto getSide = [&](int index) {
    // The sign tells the side of the plane. A point exactly in the plane has side 0, which counts
    // as a change from either side.
    const double height = getOffset(index) * iPlane.GetNormal();
    return height > 0 ? 1 : height < 0 ? -1 : 0;
  };
  const int count = iPoints.GetNumberOfPoints();
  // The start itself is the place, but index 0 has no predecessor, so the first segment is named.
  if (getOffset(0).Norm() <= iResolution) return 1;
  int side = getSide(0);
  for (int i = 1; i < count; i++) {
    if (getOffset(i).Norm() <= iResolution) return i;
    if (getSide(i) == side) continue;
    const ZorMathVector offset = getOffset(i), step = offset - getOffset(i - 1);
    // Takes the height out of the offset, which leaves the distance from the origin measured
    // within the plane.
    const ZorMathVector inPlane = offset - iPlane.GetNormal() * (offset * iPlane.GetNormal());
    // The plane is endless and a winding line can cross it far from the origin. With the origin at
    // 0 and normal x, the step from (-1, 0, 0) to (1, 0, 0) has length 2 and in-plane distance 0,
    // so it counts; the same step at y = 50 does not.
    if (inPlane.Norm() <= step.Norm()) return i;
    side = getSide(i);  // it passes far away
  }
  // No crossing near the origin was found, so the last segment serves.
  return count - 1;
}

// An edge alone, as its wire runs it.
struct LoneEdge {
  // Makes a wire body of the single edge at iPlace, counted from 1. The sense read from the wire
  // goes into the new body, so that its start vertex is where the wire enters the edge.
  LoneEdge(ZorGeoFactory* iFactory, ZorTopData* iTopData, const ZorDomain* iWire, int iPlace) {
    short sense = 1;
    ZorCell* const edge = iWire->GetCell(iPlace, &sense);
    Body = Temporary(ZorTopBuilder(iFactory).CreateBody(edge, &sense));
    ToolkitUtilities::CalcWireLength(iFactory, iTopData, Body.get(), Length);
    Start = Temporary(
        GeomTools::CreatePointBodyFromVertex(iFactory, ZorGetStartVertex(static_cast<const ZorWire*>(Body->GetDomain(1)))));
  }
  Temporary Body, Start;
  // Has to start at 0, because CalcWireLength may add to it or leave it alone on failure.
  double Length = 0;
};

}  // namespace

// Finds the point on the target wire that corresponds to iSourcePoint, edge by edge: the edge with
// a given number in the source belongs to the one with that number in the target. oPlane receives
// the plane across the source wire and can be set even when the search fails afterwards.
long ToolkitUtilities::FindEquivalentPointOnWire(const ZorGeoFactory_var& iFactory, const ZorBody_var& iSourceWire,
                                                 const ZorListPtrZorMathSetOfPointsND* iSourceSets,
                                                 const ZorBody_var& iTargetWire,
                                                 const ZorListPtrZorMathSetOfPointsND* iTargetSets,
                                                 ZorUnFoldedVertex* iSourcePoint, ZorBody_var& oPlane,
                                                 ZorUnFoldedVertex*& oTargetPoint, ZorTopData* iTopData) {
  ZorWire *source = nullptr, *target = nullptr;
  if (!iFactory || !iSourcePoint || !iTopData || !iTopData->GetSoftwareConfiguration() ||
      GeomTools::GetWire(iSourceWire, source) != S_OK || GeomTools::GetWire(iTargetWire, target) != S_OK)
    return E_FAIL;
  return ZorAnswerErrors(E_FAIL, [&]() -> long {
    GeomTools::CreatePlaneNrmlToCrvPnt(iFactory, iSourceWire, iSourcePoint->PointBody, oPlane, iTopData);
    // For one and the same wire the source point itself is handed back, not a copy. A caller that
    // frees both points must check for this.
    if (iSourceWire == iTargetWire) {
      oTargetPoint = iSourcePoint;
      return S_OK;
    }
    ZorEdge* edge = nullptr;
    ZorCurve* curve = nullptr;
    ZorCrvParam param;
    if (GeomTools::EvalPointLyingOnWire(iFactory, iSourcePoint, iSourceWire, edge, curve, param, iTopData) != S_OK) return E_FAIL;
    // Counts from 1, as the cells and the point sets do. The same number picks the edge, its
    // points and their images.
    int place = 1;
    while (place <= source->GetNumberOfCells() && source->GetCell(place) != edge) place++;
    const double resolution = iFactory->GetResolution();
    // Held by an owner until the end, so a failure on the way does not leave a half-made point
    // behind.
    ZorOwnUnFoldedVertex found(new ZorUnFoldedVertex(iFactory));

    if (iSourceSets) {
      const ZorMathSetOfPointsND* const points = iSourceSets->GetOrNull(place);
      const ZorMathSetOfPointsND* const images = iTargetSets ? iTargetSets->GetOrNull(place) : nullptr;
      const ZorFace* const face = oPlane ? oPlane->GetCells<ZorFace>().GetOrNull(1) : nullptr;
      const auto* const plane = face ? dynamic_cast<const ZorPlane*>(face->GetSurface()) : nullptr;
      if (!points || !images || !plane || points->GetNumberOfPoints() < 2) return E_FAIL;
      // The plane's origin lies at the source point, so the segment that crosses there is the one
      // around it.
      int second = FindCrossing(*points, plane->GetMathPlane(), resolution), first = second - 1;
      GeomTools interpolation;
      interpolation.SetBuildParams(iFactory, iTopData);
      ZorMathPoint point;
      if (interpolation.FindEquivalentPointByInterpolation(place, iSourceSets, iTargetSets, first, second,
                                                           plane->GetMathPlane().GetOrigin(), point) != S_OK)
        return E_FAIL;
      // Interpolating between points of a polyline can leave the curved wire, hence the step to
      // the nearest point on the target.
      found->PointBody = ZorMakePointBody(iFactory, ZorFindNearestOnBody(iTargetWire, point).Point).release();
    } else {
      if (place > target->GetNumberOfCells()) return E_FAIL;
      const LoneEdge from(iFactory, iTopData, source, place), to(iFactory, iTopData, target, place);
      double length = 0;
      GeomTools::LengthPtPtAlongWire(iFactory, from.Start.get(), iSourcePoint->PointBody, from.Body.get(), length, iTopData);
      // Guards the division below. It also catches a length that could not be measured and stayed
      // 0.
      if (!(from.Length > 0)) return E_FAIL;
      // Keeps the share of the edge: 4 along an edge of 10 becomes 8 along one of 20.
      length *= to.Length / from.Length;
      // An overrun within the resolution counts as the edge's end and is cut back to it below. A
      // larger one means the point does not belong to this edge.
      if (length > to.Length + resolution) return E_FAIL;
      ZorBody_var point;
      GeomTools::CreatePointOnWire(iFactory, to.Body.get(), to.Start.get(), point, std::min(length, to.Length), iTopData);
      found->PointBody = point;
    }
    if (!found->PointBody) return E_FAIL;
    // From here on the caller owns the point.
    oTargetPoint = found.release();
    return S_OK;
  });
}

namespace {

// The support's point that is nearest to the border's point that is nearest to the given one. False when there is none.
bool FindOnBorder(const ZorGeoFactory_var& iFactory, const ZorMathPoint& iPoint, const ZorBody* iBorder, const ZorBody* iSupport,
                  ZorMathPoint& oFound) {
  // Two searches in a row: first to the border, then from there to the support. The result
  // therefore lies on the support, and can differ from the support's point nearest to iPoint.
  const ZorBodyPlace onBorder = ZorFindNearestOnBody(iBorder, iPoint);
  const ZorBodyPlace onSupport = onBorder.Cell ? ZorFindNearestOnBody(iSupport, onBorder.Point) : ZorBodyPlace();
  if (!onSupport.Cell || !iFactory) return false;
  oFound = onSupport.Point;
  return true;
}

// Gives an empty temporary when no border cells are found. The connecting methods refuse an empty
// border with E_FAIL, which their callers here do not read, so nothing is moved.
Temporary GatherEdges(const ZorBody_var& iBody) {
  ZorListPtrZorCell edges;
  ZorUnFoldedAeroTopoTools::FindBorderCellsFromBody(iBody, edges);
  return edges.Size() ? Temporary(ZorTopBuilder(iBody->GetFactory()).CreateBody(edges)) : Temporary();
}

bool LiesOnEdge(ZorVertex* iVertex, const ZorBody_var& iSupport) {
  ZorListPtrZorCell edges;
  // A missing vertex counts as not lying on an edge, so callers may pass what they got without
  // testing it.
  return iVertex && ZorUnFoldedAeroTopoTools::FindLyingOnSupportFromBody(iVertex, iSupport, edges) == S_OK && edges.Size() > 0;
}

}  // namespace

// Treats the two ends of the wire independently: its start belongs to the first point set, its end
// to the set at iLastPosition. The list is constant but the sets it points to are not, and their
// points are moved in place. Raised errors end in S_OK, possibly after one end has been moved.
long ToolkitUtilities::FollowTopologicalInformations(const ZorGeoFactory_var& iFactory, const ZorBody_var& iWire,
                                                     const ZorBody_var& iSourceSupport, const ZorBody_var& iBorderSource,
                                                     const ZorBody_var& iTargetSupport,
                                                     const ZorListPtrZorMathSetOfPointsND& ioSets, const ZorRawCollint& iSides,
                                                     const int& iLastPosition, ZorTopData* iTopData) {
  if (!iFactory || !iWire || !iSourceSupport || !iBorderSource || !iTargetSupport || !iTopData) return E_FAIL;
  return ZorAnswerErrors(S_OK, [&]() -> long {
    ZorWire* wire = nullptr;
    ZorVertex *start = nullptr, *end = nullptr;
    if (GeomTools::GetWire(iWire, wire) == S_OK) wire->GetExtremities(start, end);
    const Temporary border = GatherEdges(iBorderSource);
    if (LiesOnEdge(start, iSourceSupport))
      CreateVertexEdgeTopoConnection(iFactory, border.get(), iTargetSupport, ioSets, iSides, 1, 0, iTopData);
    if (LiesOnEdge(end, iSourceSupport))
      CreateVertexEdgeTopoConnection(iFactory, border.get(), iTargetSupport, ioSets, iSides, iLastPosition, 1, iTopData);
    return S_OK;
  });
}

// Moves one end point of the set at iPosition onto the support, if it is already close. The number
// of points stays the same, so the set keeps matching its counterparts. S_OK is also the answer
// when the point stays where it was.
long ToolkitUtilities::CreateVertexEdgeTopoConnection(const ZorGeoFactory_var& iFactory, const ZorBody_var& iBorder,
                                                      const ZorBody_var& iSupport, const ZorListPtrZorMathSetOfPointsND& ioSets,
                                                      const ZorRawCollint& iSides, const int& iPosition, int iEnd,
                                                      ZorTopData* iTopData) {
  if (!iFactory || !iBorder || !iSupport || !iTopData || !iTopData->GetSoftwareConfiguration()) return E_FAIL;
  const auto hasReached = [&](int level) {
    return ZorTopCheckRibVersion(level, iTopData->GetSoftwareConfiguration(),
                                 "ZorUnFoldedAeroToolkitUtilities::CreateVertexEdgeTopoConnection") != 0;
  };
  ZorMathSetOfPointsND* const points = ioSets.GetOrNull(iPosition);
  if (!points || points->GetNumberOfPoints() == 0 || iPosition > iSides.Size()) return S_OK;
  // A side of -1 swaps the ends of the set. For iEnd = 0 that means the last point with side -1
  // and the first with side 1; for iEnd = 1 it is the other way round.
  const bool isLast = (iSides[iPosition] == -1) == (iEnd == 0);
  const int place = isLast ? points->GetNumberOfPoints() - 1 : 0;
  const double* const at = points->GetPoint(place);
  const ZorMathPoint point(at[0], at[1], at[2]);
  ZorMathPoint found;
  if (!FindOnBorder(iFactory, point, iBorder, iSupport, found)) return E_FAIL;
  // Newer levels accept just a tiny correction, older ones a fixed distance of 1. The limit itself
  // is already too far.
  const double farthest = hasReached(ZorQelVersionLevel_UnFoldedAero_Iteratif) ? 2 * iFactory->GetResolution() : 1;
  if (found.DistanceTo(point) >= farthest) return S_OK;
  const double moved[] = {found.X, found.Y, found.Z};
  double distance = 0;
  // The new place must still be nearest to the point being moved. If another point were nearer,
  // the polyline could fold back on itself at its end. Levels before ConnectVertex move the point
  // regardless.
  if (points->DistanceMin(moved, distance) == place || !hasReached(ZorQelVersionLevel_UnFoldedAero_ConnectVertex))
    points->SetPoint(place, moved);
  return S_OK;
}

// The source point decides whether to act, while ioPoint is what gets moved. Where nothing
// applies, ioPoint keeps its body.
long ToolkitUtilities::FollowTopologicalInformationsForVertex(const ZorGeoFactory_var& iFactory, const ZorBody_var& iSourcePoint,
                                                              ZorBody_var& ioPoint, const ZorBody_var& iSourceSupport,
                                                              const ZorBody_var& iBorderSource, const ZorBody_var& iTargetSupport,
                                                              double, ZorTopData* iTopData) {
  if (!iFactory || !iSourcePoint || !ioPoint || !iSourceSupport || !iBorderSource || !iTargetSupport || !iTopData) return E_FAIL;
  return ZorAnswerErrors(S_OK, [&]() -> long {
    ZorVertex* vertex = nullptr;
    // The status is not read: a vertex that stays null makes LiesOnEdge false.
    GeomTools::GetVertex(iSourcePoint, vertex);
    const Temporary border = GatherEdges(iBorderSource);
    if (LiesOnEdge(vertex, iSourceSupport))
      CreateVertexOnNearestEdge(iFactory, border.get(), iTargetSupport, 0, ioPoint, iTopData);
    return S_OK;
  });
}

// Replaces the point's body by one on the support. It answers S_OK with ioPoint unchanged when no
// place is found, the place is too far or the projection fails.
long ToolkitUtilities::CreateVertexOnNearestEdge(const ZorGeoFactory_var& iFactory, const ZorBody_var& iBorder,
                                                 const ZorBody_var& iSupport, double, ZorBody_var& ioPoint,
                                                 ZorTopData* iTopData) {
  const ZorVertex* const vertex = ZorGetFirstVertex(ioPoint);
  if (!iFactory || !iBorder || !iSupport || !vertex || !iTopData || !iTopData->GetSoftwareConfiguration()) return E_FAIL;
  ZorMathPoint found;
  if (!FindOnBorder(iFactory, vertex->GetMathPoint(), iBorder, iSupport, found)) return S_OK;
  const bool mustBeNear =
      ZorTopCheckRibVersion(ZorQelVersionLevel_UnFoldedAero_FindNearestEdge, iTopData->GetSoftwareConfiguration(),
                            "ZorUnFoldedAeroToolkitUtilities::CreateVertexOnNearestEdge") != 0;
  // Older levels skip this test and accept a place at whatever distance.
  if (mustBeNear && found.DistanceTo(vertex->GetMathPoint()) > 2 * iFactory->GetResolution()) return S_OK;
  const Temporary foot = ZorMakePointBody(iFactory, found);
  ZorBody_var placed;
  if (ZorUnFoldedAeroTopoTools::GetClosestProjection(iFactory, foot.get(), iSupport, placed, iTopData, -1) != S_OK) return S_OK;
  // The old body is removed after the projection has succeeded, so a failure does not lose the
  // point. vertex belongs to that body and must not be used beyond this line, nor may other
  // handles to it.
  iFactory->Remove(ioPoint, 0);
  ioPoint = placed;
  return S_OK;
}

// Appends the first point of the macro point without clearing the list. A null or empty macro
// point adds nothing and is still S_OK.
long ToolkitUtilities::ExtractPointListFromMacroPoint(ZorListPtrZorPoint& ioPoints, const ZorMacroPoint_var& iMacroPoint) {
  if (iMacroPoint)
    if (ZorPoint* const first = iMacroPoint->GetPoints().GetOrNull(1)) ioPoints.Append(first);
  return S_OK;
}
