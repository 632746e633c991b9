/*
 * Projects bodies onto supports, finds the faces and edges under a point, tells normals and
 * flatness of shells, and builds extended or offset shells. The closest projections run on a local
 * journal, which is tidied and then inserted in the caller's. ShellExtrapolation ties several
 * parts together: a flat shell becomes a body on its whole plane, and any other is grown at edges
 * that the ends of the wire cross. Several functions answer S_OK without a result, so the output
 * needs a test of its own.
 */
#include "ZorUnFoldedAeroTopoTools.h"

#include <algorithm>

#include "Registration/ZorBrindleLoad.h"
#include "ZorToolkitTools.h"
#include "ZorUnFoldedAeroGeomTools.h"
#include "ZorUnFoldedAeroJournalTools.h"
#include "ZorUnFoldedAeroToolkitUtilities.h"
#include "build/ZorTopSkin.h"
#include "curves/ZorCleanCurve.h"
#include "offset/ZorSkinExtrapol.h"
#include "offset/ZorThick.h"
#include "search/ZorBodySearch.h"
#include "search/ZorFacePosition.h"
#include "stream/ZorQelVersionLevel.h"
#include "topology/ZorTopTools.h"

using TopoTools = ZorUnFoldedAeroTopoTools;

// In resolutions: how far an edge may lie off its faces.
static constexpr double WidestGap = 100;

// Projections.

namespace {

// The domains of a projection that are nearest, within the tolerance.
struct Ranking {
  int Nearest = 1, Count = 1;
  double Distance = 0;
};
// Reads the distance of domain 1 at once, so iCount must be at least 1.
Ranking RankPieces(const ZorHybProject& iProjection, int iCount, double iTolerance) {
  Ranking ranking{1, 1, iProjection.GetDistance(1)};
  for (int domain = 2; domain <= iCount; domain++) {
    const double distance = iProjection.GetDistance(domain);
    if (distance > ranking.Distance + iTolerance) continue;
    // A piece about as near only raises the count; a clearly nearer one starts afresh. With
    // tolerance 0.01, distances 5, 5.005, 3, 3.002 go through {1,1,5}, {1,2,5} and {3,1,3} to
    // {3,2,3}.
    if (std::abs(distance - ranking.Distance) < iTolerance)
      ranking.Count++;
    else
      ranking = {domain, 1, distance};
  }
  return ranking;
}

// Projects once and ranks the pieces. A lone nearest one is kept; among rivals a wire is projected
// again under a tighter limit, while other bodies keep the piece ranked nearest. May return null.
ZorBody* ProjectNearest(ZorGeoFactory* iFactory, ZorBody* iBody, ZorBody* iSupport, ZorLocalRun& ioRun, double iDistance) {
  const double resolution = iFactory->GetResolution(), limit = iDistance > 0 ? resolution + iDistance : ZorMathInfinite;
  const bool isWire = iBody->GetDimension() == 1;
  const auto project = [&](double farthest) {
    std::unique_ptr<ZorHybProject> projection(ZorCreateTopProject(iFactory, &ioRun.Data, iBody, iSupport, nullptr));
    projection->SetFreezeMode(0);
    if (farthest < ZorMathInfinite) projection->SetMaxDistanceValue(farthest);
    // The answer is not looked at: a failed pass has to be seen from the result further down.
    ZorAnswerErrors(E_FAIL, [&]() -> long { return projection->Run(); });
    return projection;
  };
  std::unique_ptr<ZorHybProject> projection = project(limit);
  ZorBody* const result = projection->GetResult();
  if (!result || result->GetNumberOfDomains() < 2) return result;

  const double tolerance = isWire ? 10 * resolution : ZorGetTolerance(iFactory).Relative();
  const Ranking ranking = RankPieces(*projection, result->GetNumberOfDomains(), tolerance);
  if (ranking.Count == 1) return ZorKeepNearestPieces(result, ranking.Nearest, &ioRun.Data);
  if (!isWire) {
    ZorBody* const nearest = iFactory->CreateBody();
    nearest->AddDomain(result->GetDomain(ranking.Nearest));
    iFactory->Remove(result, 1);
    return nearest;
  }
  // All that lie about as near, in one go. The caller's limit still holds.
  iFactory->Remove(result, 1);
  // The first journal speaks of a result that has just been removed, so the second pass starts
  // with a new one; the caller reads the journal through ioRun.
  ioRun = ZorLocalRun(ioRun.Data.GetSoftwareConfiguration());
  // Nearest 3 with tolerance 0.01 gives a limit of 6.02, or the caller's own if that is smaller.
  // Adding the tolerance keeps the limit above zero for a body that touches the support.
  return project(std::min(limit, 2 * (ranking.Distance + tolerance)))->GetResult();
}

}  // namespace

long TopoTools::GetClosestProjection(const ZorGeoFactory_var& iFactory, const ZorBody_var& iBody, const ZorBody_var& iSupport,
                                     ZorBody_var& oResult, ZorTopData* iTopData, double iDistance) {
  if (!iFactory || !iBody || !iSupport || iBody->GetNumberOfDomains() == 0) return E_FAIL;
  if (iTopData && !(iTopData->GetJournal() && iTopData->GetSoftwareConfiguration())) return E_FAIL;
  const auto configuration = iTopData ? ZorHandle<ZorSoftwareConfiguration>(iTopData->GetSoftwareConfiguration())
                                      : ZorHandle<ZorSoftwareConfiguration>::Adopt(new ZorSoftwareConfiguration);
  // The steps are journalled here; only the formatted outcome is inserted in the caller's journal,
  // and without the caller's data it is dropped.
  ZorLocalRun run(configuration);
  if (ZorSwitch.UnFoldedAeroNewClosestPrj) {
    const std::unique_ptr<ZorHybProject> projection(
        ZorCreateTopEuclideanProjection(iFactory, &run.Data, iBody, iSupport, nullptr));
    projection->SetFreezeMode(0);
    if (iDistance > 0) projection->SetMaxDistanceValue(iFactory->GetResolution() + iDistance);
    projection->Run();
    oResult = projection->GetResult();
    ZorUnFoldedAeroJournalTools::FormatProjectJournal(iBody, oResult, iSupport, run.Journal);
  } else {
    oResult = ProjectNearest(iFactory, iBody, iSupport, run, iDistance);
    ZorUnFoldedAeroJournalTools::FormatJournal(iBody, oResult, run.Journal, configuration, ZorQelJournal::Modification);
  }
  if (iTopData) ZorInsertJournal(iTopData->GetJournal(), run.Journal);
  return oResult ? S_OK : E_FAIL;
}

long TopoTools::ClosestProjectionWithOutAddingCells(const ZorGeoFactory_var& iFactory, const ZorBody_var& iBody,
                                                    const ZorBody_var& iSupport, ZorBody_var& oResult, ZorTopData* iTopData,
                                                    double iDistance, unsigned char iCleans) {
  if (!iFactory || !iBody || !iSupport || !iTopData || !iTopData->GetJournal() || !iTopData->GetSoftwareConfiguration())
    return E_FAIL;
  ZorLocalRun run(iTopData->GetSoftwareConfiguration());
  ZorBody_var projected;
  // A miss is no error here: the null is passed on and S_OK is answered.
  GetClosestProjection(iFactory, iBody, iSupport, projected, &run.Data, iDistance);
  ZorUnFoldedAeroJournalTools::FormatProjectJournal(iBody, projected, iSupport, run.Journal);
  oResult = projected;
  if (iCleans && projected && projected->GetDimension() == 1) {
    ZorLocalRun cleaning(run.Data.GetSoftwareConfiguration());
    oResult = ZorRunFor(ZorCreateTopCleanCrvOperator(iFactory, &cleaning.Data, projected));
    // When the cleaning hands back the same body there is nothing more to report, and removing
    // projected would take away the result.
    if (oResult != projected) {
      ZorInsertJournal(run.Journal, cleaning.Journal);
      run.Journal->Tass();
      ZorUnFoldedAeroJournalTools::RemoveNoPertinentItems(iBody, oResult, run.Journal);
      iFactory->Remove(projected, 1);
    }
  }
  ZorInsertJournal(iTopData->GetJournal(), run.Journal);
  return S_OK;
}

long TopoTools::LayDownWux(ZorGeoFactory* iFactory, const ZorBody_var& iBody, const ZorBody_var& iSupport, ZorBody_var& oResult,
                           ZorTopData* iTopData) {
  if (!iFactory) return E_FAIL;
  return ZorAnswerErrors(S_OK, [&]() -> long {
    const std::unique_ptr<ZorHybProject> projection(ZorCreateTopProject(iFactory, iTopData, iBody, iSupport, nullptr));
    if (!projection) return S_OK;
    projection->SetFreezeMode(0);
    // One resolution is the farthest allowed, so a body that does not already lie on the support
    // yields nothing. The answer is S_OK all the same; callers look at oResult.
    projection->SetMaxDistanceValue(iFactory->GetResolution());
    projection->Run();
    oResult = projection->GetResult();
    return S_OK;
  });
}

long TopoTools::FindGeometricSupportFromPoint(const ZorGeoFactory_var& iFactory, ZorTopData*, ZorMathPoint& ioPoint,
                                              ZorBody* iSupport, const ZorListPtrZorFace& iFaces, ZorSurface*& oSurface,
                                              ZorCell*& oCell, ZorFace*& oFace, ZorSurParam& oParam, const ZorMathDirection*) {
  if (!iFactory || !iSupport) return E_FAIL;
  // The point is first moved to its nearest place on the support; ioPoint takes over that place
  // only once a face is found.
  const ZorBodyPlace place = ZorFindNearestOnBody(iSupport, ioPoint, iFactory->GetResolution());
  if (!place.Cell) return E_FAIL;
  const ZorTemporary<ZorBody> laid = ZorMakePointBody(iFactory, place.Point);
  ZorEdge* border = nullptr;
  ZorCrvParam borderParam;
  const double widestGap = WidestGap * iFactory->GetResolution();
  const auto find = [&](const double* tolerance) {
    return ZorFindFaceOfPoint(iFaces, ZorGetFirstVertex(laid.get()), oParam, border, borderParam, tolerance);
  };
  // The answer is a place in the list counted from 1, and 0 for none. The plain search goes first;
  // the second allows 100 resolutions, which is 0.1 for a resolution of 0.001.
  const int exact = find(nullptr), face = exact ? exact : find(&widestGap);
  if (!face) return E_FAIL;
  ioPoint = place.Point;
  // The cell handed out is the face, even where the nearest cell was an edge or a vertex.
  oCell = iFaces[face];
  FindGeometricSurfaceFromTopology(oCell, oSurface, oFace);
  return S_OK;
}

void TopoTools::FindGeometricSurfaceFromTopology(ZorCell* iCell, ZorSurface*& oSurface, ZorFace*& oFace) {
  auto* const face = dynamic_cast<ZorFace*>(iCell);
  if (!face) return ZorQelnull();
  oFace = face;
  oSurface = face->GetSurface();
}

long TopoTools::FindLyingOnSupportFromBody(const ZorCell_var& iCell, const ZorBody_var& iBody, ZorListPtrZorCell& ioEdges) {
  if (!iCell || !iBody) return E_FAIL;
  return ZorAnswerErrors(E_FAIL, [&]() -> long {
    ZorListPtrZorCell edges;
    const auto add = [&](const ZorListVal<ZorCellUse>& uses) {
      for (const ZorCellUse& use : uses)
        if (use.Cell->GetDimension() == 1) edges.Append(use.Cell);
    };
    const ZorListVal<ZorCellUse> supports = iCell->GetSupports(iBody);
    const ZorCell* last = supports.Size() ? supports[supports.Size()].Cell : nullptr;
    add(supports);
    // A vertex that was never laid down is asked for its place.
    const auto* const vertex = dynamic_cast<const ZorVertex*>(static_cast<const ZorCell*>(iCell));
    if (vertex && !last && !iBody->Contains(vertex)) {
      last = ZorFindNearestOnBody(iBody, vertex->GetMathPoint(), iBody->GetFactory()->GetResolution()).Cell;
      if (last && last->GetDimension() == 1) edges.Append(const_cast<ZorCell*>(last));
    }
    if (edges.Size() == 0) {
      // Those that meet there: at the cell itself, or at the vertex on which it lies.
      const bool isItself = iBody->Contains(iCell) || !last || last->GetDimension() != 0;
      // With the vertex on a corner of the body, last has dimension 0 and the edges that end at
      // that corner are taken. With last a face, the cell itself is asked.
      add((isItself ? static_cast<const ZorCell*>(iCell) : last)->GetBounded(iBody));
    }
    ioEdges.Append(edges);
    return S_OK;
  });
}

long TopoTools::FindBorderCellsFromBody(const ZorBody_var& iBody, ZorListPtrZorCell& ioEdges) {
  if (!iBody) return E_FAIL;
  ioEdges.Append(iBody->GetCells(1));
  return S_OK;
}

// Normals and planes.

namespace {

// The normal is turned round only when the face's sense on its surface differs from its sense in
// the shell. Senses 1 and -1 flip it; -1 and -1 cancel and leave it.
ZorMathDirection Orient(const ZorMathDirection& iSurfaceNormal, const ZorFace* iFace, short iInShell) {
  short onSurface = 1;
  iFace->GetSurface(&onSurface);
  return onSurface == iInShell ? iSurfaceNormal : -iSurfaceNormal;
}

}  // namespace

long TopoTools::GetShellMathNormal(const ZorBody_var& iBody, ZorMathPoint& oPoint, ZorMathDirection& oNormal,
                                   const double& iRatio) {
  if (!iBody || iBody->GetNumberOfDomains() == 0) return E_FAIL;
  short inShell = 1;
  const ZorDomain* const shell = iBody->GetDomain(1);
  const auto* const face = shell->GetNumberOfCells() ? dynamic_cast<const ZorFace*>(shell->GetCell(1, &inShell)) : nullptr;
  if (!face) return E_FAIL;
  const ZorSurface* const surface = face->GetSurface();
  ZorSurEvalLocal place;
  // A plane needs no evaluation: its origin serves as the point, so iRatio has no effect and the
  // point may lie off the face. Other surfaces are evaluated at iRatio within their own limits,
  // not the face's.
  if (const auto* const plane = dynamic_cast<const ZorPlane*>(surface)) {
    place.Point = plane->GetMathPlane().GetOrigin();
    place.Normal = plane->GetMathPlane().GetNormal();
  } else if (!surface->Eval(surface->GetLimits().GetParam(iRatio, 0.5), ZorSurEvalCommand::Point + ZorSurEvalCommand::Normal,
                            place)) {
    return E_FAIL;
  }
  oPoint = place.Point;
  oNormal = Orient(place.Normal, face, inShell);
  return S_OK;
}

long TopoTools::GetShellMathNormal(const ZorBody_var& iBody, ZorMathDirection& oNormal) {
  ZorMathPoint point;
  return GetShellMathNormal(iBody, point, oNormal, 0.5);
}

// Where faces meet, the first of them tells.
long TopoTools::GetShellMathNormalAtVertex(const ZorGeoFactory_var& iFactory, const ZorBody_var& iShell,
                                           const ZorPoint_var& iPoint, ZorMathDirection& oNormal, ZorPoint_var& oPointOnShell) {
  // Cleared before anything else: S_OK is also answered when no face gives a normal, and a null
  // point is how the caller sees that.
  oPointOnShell = nullptr;
  if (!iFactory || !iShell || !iPoint) return E_FAIL;
  return ZorAnswerErrors(E_FAIL, [&]() -> long {
    const ZorBodyPlace place = ZorFindNearestOnBody(iShell, iPoint->GetMathPoint());
    if (!place.Cell) return E_FAIL;
    // A place inside a face has that face alone; on an edge or a vertex the faces that meet there
    // are tried in turn.
    const ZorListPtrZorFace faces = place.Cell->GetDimension() == 2 ? ZorListPtrZorFace(static_cast<ZorFace*>(place.Cell))
                                                                    : ZorTopTools::GetBorderedFaces(place.Cell, iShell);
    const double widestGap = WidestGap * iFactory->GetResolution();
    for (ZorFace* const face : faces) {
      const ZorTemporary<ZorBody> foot = ZorMakePointBody(iFactory, place.Point);
      ZorSurParam param;
      ZorEdge* border = nullptr;
      ZorCrvParam borderParam;
      ZorMathDirection normal;
      // A face that does not hold the point within the gap, or has no normal there, is passed over
      // for the next.
      if (!ZorFindFaceOfPoint(face, ZorGetFirstVertex(foot.get()), param, border, borderParam, &widestGap) ||
          !face->GetSurface()->GetNormal(param, normal))
        continue;
      short inShell = 1;
      ZorTopTools::GetShell(iShell, face, &inShell);
      oNormal = Orient(normal, face, inShell);
      oPointOnShell = iFactory->CreatePoint(face->GetSurface(), param);
      break;
    }
    return S_OK;
  });
}

namespace {

// One plane under all faces; null when they lie apart, or one is bent.
ZorPlane* FindCommonPlane(const ZorBody* iBody) {
  ZorPlane* common = nullptr;
  // Faces are compared in a chain, each with the plane of the one before, and the last plane is
  // returned. A body without faces gives null.
  for (const ZorFace* const face : iBody->GetCells<ZorFace>()) {
    auto* const plane = dynamic_cast<ZorPlane*>(face->GetSurface());
    if (!plane) return nullptr;
    if (common && common != plane) {
      const ZorMathPlane first = common->GetMathPlane(), second = plane->GetMathPlane();
      const ZorMathBox& box = face->GetBoundingBox();
      const double resolution = iBody->GetFactory()->GetResolution();
      const auto isOn = [&](const ZorMathPoint& point) {
        return std::abs((point - first.GetOrigin()) * first.GetNormal()) <= resolution;
      };
      // Where the face is, both run within the resolution.
      const ZorMathPoint center = ZorGetCenter(box);
      const ZorMathPoint2D place = second.Project(center);
      const double reach = box.GetLow().DistanceTo(box.GetHigh()) / 2;
      // Three points not in line fix a plane, so the second plane is tested at the centre's foot
      // and one step along each axis. A tilt unseen at the centre shows at the reach.
      for (const ZorMathVector2D& offset : {ZorMathVector2D(0, 0), ZorMathVector2D(reach, 0), ZorMathVector2D(0, reach)})
        if (!isOn(second.EvalPoint(place.X + offset.X, place.Y + offset.Y))) return nullptr;
    }
    common = plane;
  }
  return common;
}

bool IsShell(const ZorBody* iBody) { return iBody && iBody->GetDimension() == 2; }

}  // namespace

long TopoTools::IsPlane(const ZorGeoFactory_var& iFactory, const ZorBody_var& iBody, ZorBody_var& oPlaneBody,
                        ZorMathPlane& oPlane, unsigned char& oIsPlane, ZorTopData* iTopData) {
  // A body that is no shell answers 1 with no plane and no body, so callers needing either must
  // test oPlaneBody.
  oIsPlane = 1;
  if (!IsShell(iBody)) return S_OK;
  return ZorAnswerErrors(S_OK, [&]() -> long {
    ZorPlane* const plane = FindCommonPlane(iBody);
    oIsPlane = plane != nullptr;
    if (!plane) return S_OK;
    oPlane = plane->GetMathPlane();
    // The limits are those of the plane and not of the face, so the skin can reach beyond the
    // shell; ShellExtrapolation uses it as the extended shell.
    const ZorSurLimits limits = plane->GetLimits();
    oPlaneBody = ZorRunFor(ZorCreateTopSkin(iFactory, iTopData, plane, &limits));
    return S_OK;
  });
}

unsigned char TopoTools::GetPlaneSurface(const ZorGeoFactory_var&, const ZorBody_var& iBody, ZorSurface*& oSurface,
                                         double& oScale) {
  oScale = 1;  // parameters of planes are lengths
  if (!IsShell(iBody)) return 1;
  ZorPlane* const plane = FindCommonPlane(iBody);
  if (plane) oSurface = plane;
  return plane != nullptr;
}

unsigned char TopoTools::GetLineCurve(const ZorGeoFactory_var&, const ZorBody_var& iBody, ZorCurve*& oCurve) {
  if (!iBody || iBody->GetDimension() != 1) return 1;
  ZorCurve* last = nullptr;
  for (const ZorEdge* const edge : iBody->GetCells<ZorEdge>()) {
    // An edge curve may refer to a further edge curve, so they are unwrapped until another kind of
    // curve is reached.
    ZorCurve* curve = edge->GetEdgeCurve();
    while (const auto* const bundle = dynamic_cast<const ZorEdgeCurve*>(curve)) curve = bundle->GetReferenceCurve();
    const auto* const onSurface = dynamic_cast<const ZorPCurve*>(curve);
    // A straight line in the parameters of a plane is straight in space as well; on a bent surface
    // it need not be, so that case is left out.
    const bool isOnPlane = onSurface && onSurface->IsPLine() && dynamic_cast<const ZorPlane*>(onSurface->GetSurface());
    if (!isOnPlane && curve->GetTypeCode() != ZorType::Line) return 0;
    last = curve;
  }
  // Each edge is judged by itself, so a polyline with corners passes as well; oCurve is then the
  // curve of its last edge. Without edges it keeps its value.
  if (last) oCurve = last;
  return 1;
}

// Extended shells.

long TopoTools::KeepOnlyNoTangentEdge(ZorMathVector& ioTangent, ZorListPtrZorCell& ioCells) {
  ioTangent.Normalize();
  ZorListPtrZorCell crossed;
  for (ZorCell* const cell : ioCells) {
    const auto* const edge = dynamic_cast<const ZorEdge*>(cell);
    // An edge stays only if the direction crosses it at both ends; being parallel at one is enough
    // to drop it. For direction (1,0,0), a straight edge along (0,1,0) stays.
    if (edge && !ioTangent.IsParallel(edge->GetTangent(edge->GetStartParam())) &&
        !ioTangent.IsParallel(edge->GetTangent(edge->GetEndParam())))
      crossed.Append(cell);
  }
  ioCells = crossed;
  return S_OK;
}

long TopoTools::ExtrapolSkin(ZorGeoFactory* iFactory, const ZorBody_var& iSkin, const ZorListPtrZorEdge& iEdges,
                             ZorBody_var& oResult, ZorTopData* iTopData) {
  if (!iFactory || !iTopData || !iSkin) return E_FAIL;
  constexpr double part = 0.1, mostLength = 10;
  const ZorMathBox& box = iSkin->GetBoundingBox();
  // A tenth of the box diagonal: 50 gives 5, and 300 gives 30, which the version check below can
  // cut to 10.
  double length = part * box.GetLow().DistanceTo(box.GetHigh());
  if (ZorTopCheckRibVersion(ZorQelVersionLevel_UnFoldedAero_ShellExtrapolationIfNoIntersection,
                            iTopData->GetSoftwareConfiguration(), "ZorUnFoldedAeroTopoTools::ExtrapolSkin"))
    length = std::min(length, mostLength);
  try {
    const std::unique_ptr<ZorSkinExtrapol> growth(ZorCreateSkinExtrapol(iFactory, iTopData, iSkin));
    growth->SetFreezeMode(0);
    growth->Append(iEdges, length);
    growth->SetPropagationMode(1);
    growth->Run();
    oResult = growth->GetResult();
  } catch (const ZorXHContext&) {
    // A failed growth is no error: the skin comes back as it was, and the answer is S_OK.
    oResult = iSkin;
  }
  return S_OK;
}

long TopoTools::ShellExtrapolationImpl(const ZorGeoFactory_var& iFactory, const ZorBody_var& iShell, const ZorBody_var& iWire,
                                       ZorBody_var& oResult, ZorTopData* iTopData) {
  if (!iFactory || !iShell || !iWire || !iTopData || !iTopData->GetSoftwareConfiguration()) return E_FAIL;
  return ZorAnswerErrors(E_FAIL, [&]() -> long {
    ZorLocalRun run(iTopData->GetSoftwareConfiguration());
    ZorBody_var found;
    LayDownWux(iFactory, iWire, iShell, found, &run.Data);
    // The projection may hand back iWire itself, which belongs to the caller and must not be held
    // as a temporary.
    const ZorTemporary<ZorBody> laid(found == iWire ? nullptr : static_cast<ZorBody*>(found));
    const auto* const wire = found && found->GetNumberOfDomains() ? dynamic_cast<const ZorWire*>(found->GetDomain(1)) : nullptr;
    if (!wire || wire->IsClosed()) return E_FAIL;
    ZorVertex* ends[2] = {nullptr, nullptr};
    ZorMathVector tangents[2];
    wire->GetExtremities(ends[0], ends[1], &tangents[0], &tangents[1]);
    ZorListPtrZorEdge edges;
    for (int end = 0; end < 2; end++) {
      ZorListPtrZorCell there;
      // An end that fails is skipped, so the shell can still grow at the other.
      if (!ends[end] || FindLyingOnSupportFromBody(ends[end], iShell, there) != S_OK) continue;
      KeepOnlyNoTangentEdge(tangents[end], there);
      // The casts hold because KeepOnlyNoTangentEdge has just dropped all that is no edge. An edge
      // met by both ends is listed once.
      for (ZorCell* const edge : there)
        if (!edges.Locate(static_cast<ZorEdge*>(edge))) edges.Append(static_cast<ZorEdge*>(edge));
    }
    return ExtrapolSkin(iFactory, iShell, edges, oResult, iTopData);
  });
}

long TopoTools::ShellExtrapolation(const ZorGeoFactory_var& iFactory, const ZorBody_var& iShell, const ZorBody_var& iWire,
                                   ZorBody_var& oResult, ZorTopData* iTopData) {
  if (!iFactory || !iShell || !iWire || !iTopData || !iTopData->GetSoftwareConfiguration()) return E_FAIL;
  ZorLocalRun run(iTopData->GetSoftwareConfiguration());
  ZorBody_var planeBody;
  ZorMathPlane plane;
  unsigned char isPlane = 0;
  IsPlane(iFactory, iShell, planeBody, plane, isPlane, &run.Data);
  // The body decides and not isPlane, which is also 1 for a body that is no shell.
  if (planeBody)
    oResult = planeBody;
  else
    ShellExtrapolationImpl(iFactory, iShell, iWire, oResult, &run.Data);
  return oResult ? S_OK : E_FAIL;
}

long TopoTools::BuildSurfaceOffsetApproxim(const ZorGeoFactory_var& iFactory, const ZorUnicodeString&, const double& iOffset,
                                           const ZorBody_var& iBody, ZorBody_var& oResult, ZorTopData* iTopData,
                                           const int& iJournalMode) {
  oResult = nullptr;
  // The size of the offset counts and not its sign: with a resolution of 0.001, both 0.0005 and
  // -0.0005 are refused.
  if (!iFactory || !iBody || !iTopData || iFactory->GetResolution() > std::abs(iOffset)) return E_FAIL;
  return ZorAnswerErrors(E_FAIL, [&]() -> long {
    ZorThick thickness(iTopData, iBody, 0);
    thickness.SetFreezeMode(0);
    thickness.SetDefaultOffsetValue(iOffset);
    thickness.SetApproxOffsetMode(2, 1);
    thickness.Run();
    oResult = thickness.GetResult();
    if (ZorQelJournalList* const journal = iTopData->GetJournal()) {
      journal->Tass();
      std::vector<ZorQelJournalItem*> changes;
      // The entries are collected first and changed afterwards, so that the journal is not altered
      // while it is walked. In any mode but 1 nothing is collected and the modifications stay.
      for (ZorQelJournal* entry = journal->Next(nullptr); iJournalMode == 1 && entry; entry = journal->Next(entry))
        if (ZorQelJournalItem* const item = entry->CastToReportItem(); item && item->GetType() == ZorQelJournal::Modification)
          changes.push_back(item);
      for (ZorQelJournalItem* const item : changes) {
        // A modification ties the new object to the old one; as a creation plus a deletion the two
        // are reported apart.
        item->ChangeType(ZorQelJournal::Creation);
        journal->ReportDeletion(item->GetFirstObjs());
      }
      journal->Tass();
    }
    // More than one domain is answered with E_FAIL, though oResult stays set.
    return oResult && oResult->GetNumberOfDomains() == 1 ? S_OK : E_FAIL;
  });
}

long TopoTools::MiddlePointOnWire(const ZorGeoFactory_var& iFactory, ZorTopData* iTopData, const ZorBody_var& iWire,
                                  ZorBody_var& oPoint) {
  ZorWire* wire = nullptr;
  if (!iFactory || !iTopData || ZorUnFoldedAeroGeomTools::GetWire(iWire, wire) != S_OK) return E_FAIL;
  return ZorAnswerErrors(E_FAIL, [&]() -> long {
    double length = 0;
    if (ZorUnFoldedAeroToolkitUtilities::CalcWireLength(iFactory, iTopData, iWire, length) != S_OK) return E_FAIL;
    // The start vertex gets a body of its own as the origin of the measure: a wire of length 12
    // gets its point 6 along from there.
    const ZorTemporary<ZorBody> start(ZorUnFoldedAeroGeomTools::CreatePointBodyFromVertex(iFactory, ZorGetStartVertex(wire)));
    ZorUnFoldedAeroGeomTools::CreatePointOnWire(iFactory, iWire, start.get(), oPoint, length / 2, iTopData);
    return oPoint ? S_OK : E_FAIL;
  });
}
