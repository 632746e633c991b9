/*
 * A toolbox for bodies made of a vertex, a wire or a shell: it checks their dimension, takes out
 * their cells and orientations, recognises lines and planes, projects points and vectors, and
 * finds tangents and normals at a vertex. Failures are told in different ways: the checks raise an
 * error, while other methods give false, null or a nonzero code. The tangent and normal methods
 * answer straight from a line or plane where that is enough, and otherwise go through
 * ZorBasicBodyVertexEdges and ZorBasicBodyVertexFaces.
 */
#include "TopologyTools/ZorTopBasicTools.h"

#include "TopologyTools/ZorBasicBodyVertexEdges.h"
#include "TopologyTools/ZorBasicBodyVertexFaces.h"
#include "TopologyTools/ZorOrientedCells.h"
#include "build/ZorTopWire.h"
#include "curves/ZorCurveToCanonic.h"
#include "project/ZorHybProject.h"
#include "project/ZorLayDownOperator.h"
#include "search/ZorPointSolutions.h"
#include "stream/ZorQelVersionLevel.h"
#include "system/ZorNamedErrors.h"
#include "topology/ZorQelJournal.h"

namespace {

// Exactly one domain is wanted here, unlike in CheckBodyDimension, which looks at the first of any
// number and answers false for an empty body.
void CheckOnlyDomain(const ZorBody* iBody, int iDimension, const char* iDimensionText) {
  if (!iBody) ZorRaise(ZorErrors::TopOpInNull);
  if (iBody->GetNumberOfDomains() != 1) ZorRaise(ZorErrors::TopOpInInvalidBodySize);
  if (iBody->GetDomain(1)->GetDimension() != iDimension) ZorRaise(ZorErrors::TopOpInInvalidDimension, iDimensionText);
}

// The quiet way to a domain: a null or empty body, or a first domain of another dimension, gives
// null and no error.
ZorDomain* FirstDomain(const ZorBody* iBody, int iDimension) {
  if (!iBody || iBody->GetNumberOfDomains() == 0) return nullptr;
  ZorDomain* const domain = iBody->GetDomain(1);
  return domain->GetDimension() == iDimension ? domain : nullptr;
}

// The arrays that callers get and delete.
short* CopyOrientations(const std::vector<short>& iOrientations) {
  auto* const copy = new short[iOrientations.size()];
  std::copy(iOrientations.begin(), iOrientations.end(), copy);
  return copy;
}

// A curve that an edge lies on, and its sense against the edge.
struct BaseCurve {
  ZorCurve* Curve = nullptr;
  short Orientation = 1;
};
BaseCurve FindBaseCurve(const ZorEdge* iEdge) {
  BaseCurve base;
  short onEdgeCurve = 1;
  const ZorEdgeCurve* const edgeCurve = iEdge ? iEdge->GetEdgeCurve(&onEdgeCurve) : nullptr;
  if (!edgeCurve) return base;
  // The edge may run against its edge curve, and that against the curve below, so the two senses
  // are multiplied: -1 and -1 give 1. Without an edge or edge curve the result is a null curve
  // with sense 1.
  ZorEdgeCurveIterator curves(edgeCurve);
  curves.SetLeafScan(1);
  short inEdgeCurve = 1;
  base.Curve = curves.Next(&inEdgeCurve);
  base.Orientation = static_cast<short>(onEdgeCurve * inEdgeCurve);
  return base;
}

// The plane of a surface or, when asked, under its offset.
ZorPlane* FindPlane(ZorSurface* iSurface, bool iUnderOffset) {
  if (auto* const plane = dynamic_cast<ZorPlane*>(iSurface)) return plane;
  // One offset is looked through, not an offset of an offset. The plane found is parallel to the
  // offset surface, so it serves for a direction but need not carry the faces.
  auto* const offset = iUnderOffset ? dynamic_cast<ZorOffsetSurface*>(iSurface) : nullptr;
  return offset ? dynamic_cast<ZorPlane*>(offset->GetBaseSurface()) : nullptr;
}

}  // namespace

bool ZorTopBasicTools::CheckShellBody(const ZorBody* iBody) {
  CheckOnlyDomain(iBody, 2, "2");
  return true;
}

bool ZorTopBasicTools::CheckWireBody(const ZorBody* iBody) {
  CheckOnlyDomain(iBody, 1, "1");
  return true;
}

bool ZorTopBasicTools::CheckBodyDimension(const ZorBody* iBody, short iDimension) {
  if (!iBody) ZorRaise(ZorErrors::TopOpInNull.In("ZorBrindle"));
  if (iBody->GetNumberOfDomains() == 0) return false;
  if (iBody->GetDomain(1)->GetDimension() != iDimension)
    ZorRaise(ZorErrors::TopOpInInvalidDimension.In("ZorBrindle"), std::to_string(iDimension).c_str());
  return true;
}

bool ZorTopBasicTools::CheckPlanarShell(ZorTopData* iTopData, const ZorBody* iBody, ZorPlane** oPlane, ZorSurface** oSurface) {
  if (!iBody) {
    ZorQelnull();
    return false;
  }
  CheckShellBody(iBody);
  const int level = GetQelLevel(iTopData ? iTopData->GetSoftwareConfiguration() : nullptr);
  const ZorOrientedCells<ZorFace> shell(iBody);
  ZorSurface* const surface = shell.Cells.Size() > 0 ? shell.Cells[1]->GetSurface() : nullptr;
  // Lower levels refuse an offset of a plane. Where it is accepted, oPlane gets the plane beneath
  // and oSurface the offset itself, so the two differ.
  ZorPlane* const plane = FindPlane(surface, level >= ZorQelVersionLevel_BasicTools_Offset_Planar);
  if (!plane) ZorRaise(ZorErrors::TopOpInNotPlanar_ERR_5001);
  // The faces must share one surface object: two faces on equal but separate planes raise the
  // error.
  for (const ZorFace* face : shell.Cells)
    if (face->GetSurface() != surface) ZorRaise(ZorErrors::TopOpInMultiSurfaces_ERR_5002);
  if (oPlane) *oPlane = plane;
  if (oSurface) *oSurface = surface;
  return true;
}

void ZorTopBasicTools::GetVertexOfBody(const ZorBody* iBody, ZorVertex*& oVertex) {
  const ZorDomain* const domain = FirstDomain(iBody, 0);
  oVertex = domain && domain->GetNumberOfCells() > 0 ? static_cast<ZorVertex*>(domain->GetCell(1)) : nullptr;
}

bool ZorTopBasicTools::GetPointOfVertexBody(const ZorBody* iBody, ZorPoint** oPoint) {
  // Null is tested first because CheckBodyDimension raises on it. A body of another dimension
  // still raises, so false means null, empty or without a vertex.
  if (!iBody || !CheckBodyDimension(iBody, 0)) return false;
  ZorVertex* vertex = nullptr;
  GetVertexOfBody(iBody, vertex);
  if (!vertex) return false;
  if (oPoint) *oPoint = vertex->GetPoint();
  return true;
}

bool ZorTopBasicTools::GetCoordinatesOfVertexBody(const ZorBody* iBody, double (&oXYZ)[3]) {
  ZorPoint* point = nullptr;
  if (!GetPointOfVertexBody(iBody, &point)) return false;
  const ZorMathPoint& position = point->GetMathPoint();
  oXYZ[0] = position.X;
  oXYZ[1] = position.Y;
  oXYZ[2] = position.Z;
  return true;
}

void ZorTopBasicTools::GetWireEndPoints(const ZorBody* iBody, ZorMathPoint& oStart, ZorMathPoint& oEnd) {
  ZorListPtrZorGeometry cells;
  ZorVertex *start = nullptr, *end = nullptr;
  GetWireCells(iBody, cells, start, end);
  if (start) oStart = start->GetMathPoint();
  if (end) oEnd = end->GetMathPoint();
}

void ZorTopBasicTools::GetWireCells(const ZorBody* iBody, ZorListPtrZorGeometry& ioCells, ZorVertex*& oStart, ZorVertex*& oEnd) {
  // The ends are cleared first so that a body without a wire gives null ones.
  // ReportBodyCreationFrom relies on this, as its array starts unset.
  oStart = oEnd = nullptr;
  const auto* const wire = dynamic_cast<ZorWire*>(FirstDomain(iBody, 1));
  if (!wire) return;
  for (const ZorDomain::Entry& entry : wire->GetEntries()) ioCells.Append(entry.Cell);
  wire->GetExtremities(oStart, oEnd);
}

void ZorTopBasicTools::GetWireEdges(const ZorBody* iBody, ZorListPtrZorEdge*& ioEdges, short*& oOrientations) {
  const ZorOrientedCells<ZorEdge> wires(iBody);
  // The list is made if there is none and otherwise overwritten, unlike in GetShellFaces, which
  // appends. The orientations come as a new array that the caller deletes.
  if (!ioEdges) ioEdges = new ZorListPtrZorEdge;
  *ioEdges = wires.Cells;
  oOrientations = CopyOrientations(wires.Orientations);
}

void ZorTopBasicTools::GetShellFaces(const ZorBody* iBody, ZorListPtrZorFace*& ioFaces, short*& ioOrientations) {
  const ZorOrientedCells<ZorFace> shells(iBody);
  if (!ioFaces) ioFaces = new ZorListPtrZorFace;
  std::vector<short> orientations;
  // The old array must have come from new[] and hold an entry for each face already listed. With
  // two faces, no array and a shell of one reversed face the result is 1, 1, -1.
  if (ioOrientations) orientations.assign(ioOrientations, ioOrientations + ioFaces->Size());
  orientations.resize(static_cast<std::size_t>(ioFaces->Size()), 1);
  orientations.insert(orientations.end(), shells.Orientations.begin(), shells.Orientations.end());
  delete[] ioOrientations;
  ioOrientations = CopyOrientations(orientations);
  // The faces go in last, because the sizes above count those that were there before.
  ioFaces->Append(shells.Cells);
}

int ZorTopBasicTools::GetCurveLimits(const ZorCurve* iCurve, ZorCrvLimits& oLimits) {
  if (!iCurve) return 1;
  oLimits = iCurve->GetLimits();
  return 0;
}

void ZorTopBasicTools::GetCurveLimitsOnCurve(const ZorEdge* iEdge, ZorCurve* iCurve, ZorCrvLimits& oLimits) {
  const ZorEdgeCurve* const edgeCurve = iEdge ? iEdge->GetEdgeCurve() : nullptr;
  if (!edgeCurve) {
    ZorQelnull();
    return;
  }
  // The limits are wanted on iCurve, so both ends are converted from the edge curve's parameters;
  // the parameters of two curves of one edge need not agree.
  oLimits = ZorCrvLimits(edgeCurve->Convert(iEdge->GetStartParam(), iCurve), edgeCurve->Convert(iEdge->GetEndParam(), iCurve), 1);
}

ZorCurve* ZorTopBasicTools::GetBaseCurveOfEdge(const ZorEdge* iEdge) { return FindBaseCurve(iEdge).Curve; }

int ZorTopBasicTools::GetCurveOfWireEdge(const ZorDomain* iWire, int iIndex, const ZorSurface* iSelector, ZorEdge*& oEdge,
                                         ZorCurve*& oCurve, ZorCrvLimits& oLimits, short& oOrientation) {
  // This output is set even on failure; the others are written once the edge and its curve on
  // iSelector are both found.
  oOrientation = 1;
  if (!iWire || !iSelector || iIndex < 1 || iIndex > iWire->GetNumberOfCells()) return 1;
  short inWire = 1, onEdgeCurve = 1;
  auto* const edge = dynamic_cast<ZorEdge*>(iWire->GetCell(iIndex, &inWire));
  const ZorEdgeCurve* const edgeCurve = edge ? edge->GetEdgeCurve(&onEdgeCurve) : nullptr;
  ZorCurve* const curve = edgeCurve ? edgeCurve->GetPCurve(iSelector) : nullptr;
  if (!curve) return 1;
  oEdge = edge;
  oCurve = curve;
  oOrientation = static_cast<short>(inWire * onEdgeCurve);
  GetCurveLimitsOnCurve(edge, curve, oLimits);
  return 0;
}

bool ZorTopBasicTools::GetLineOfWire(ZorSoftwareConfiguration* iConfiguration, const ZorBody* iBody, ZorMathLine* oLine) {
  if (!iBody) return false;
  CheckWireBody(iBody);
  const ZorOrientedCells<ZorEdge> wire(iBody);
  // The line comes from the first edge; further edges of the wire are not compared with it.
  const BaseCurve base = wire.Cells.Size() > 0 ? FindBaseCurve(wire.Cells[1]) : BaseCurve{};
  if (!base.Curve) return false;

  const std::unique_ptr<ZorCurveToCanonic> recognition(
      ZorCreateCurveToCanonic(iBody->GetFactory(), iConfiguration, base.Curve, base.Curve->GetLimits(), nullptr, 0));
  if (!recognition) {
    ZorQelnull();
    return false;
  }
  ZorCurve* recognised = nullptr;
  ZorCrvLimits limits;
  recognition->GetResult(recognised, limits);
  // The recognised curve can be base.Curve itself, which the edge still needs, so it is held for
  // removal only when it is another one.
  const ZorTemporary<ZorCurve> temporary(recognised == base.Curve ? nullptr : recognised);
  const auto* const line = dynamic_cast<ZorLine*>(recognised);
  if (!line) return false;
  const ZorMathLine mathLine = line->GetMathLine();
  // The direction follows the wire: the sense of the curve against its edge times that of the edge
  // in the wire, so -1 and 1 turn it round.
  if (oLine) *oLine = ZorMathLine(mathLine.GetOrigin(), mathLine.GetDirection() * (base.Orientation * wire.Orientations[0]));
  return true;
}

ZorBody* ZorTopBasicTools::CreateWireFromCurve(ZorGeoFactory* iFactory, ZorTopData* iTopData, ZorCurve* iCurve,
                                               const ZorCrvLimits* iLimits, short iOrientation) {
  if (!iFactory || !iTopData || !iCurve) return nullptr;
  ZorTopData silent = iTopData->GetSilentCopy();
  const std::unique_ptr<ZorTopWire> wire(ZorCreateTopWire(iFactory, &silent, 1, &iCurve, iLimits, &iOrientation));
  if (!wire) return nullptr;
  wire->Run();
  return wire->GetResult();
}

void ZorTopBasicTools::ReportBodyCreationFrom(const ZorBody* iBody, ZorQelJournalList* ioJournal,
                                              const ZorListPtrZorGeometry& iInputs) {
  if (!iBody || !ioJournal) return;
  ZorListPtrZorGeometry cells;
  ZorVertex* ends[2];
  GetWireCells(iBody, cells, ends[0], ends[1]);
  for (ZorGeometry* cell : cells) ioJournal->ReportCreation(iInputs, cell);
  for (const int end : {0, 1})
    if (ends[end]) {
      // The info tells the ends apart: 1 for the start and 2 for the end. The vertices are
      // reported without inputs, while the edges get iInputs.
      const auto info = ZorHandle<ZorQelJournalInfo>::Adopt(new ZorQelJournalInfo(end + 1));
      ioJournal->ReportCreation({}, ends[end], info);
    }
}

void ZorTopBasicTools::ReportBodyCreation(const ZorBody* iBody, ZorQelJournalList* ioJournal) {
  ReportBodyCreationFrom(iBody, ioJournal, {});
}

int ZorTopBasicTools::ProjectPointOnSurface(ZorGeoFactory* iFactory, ZorSoftwareConfiguration* iConfiguration,
                                            const ZorPoint* iPoint, ZorSurface* iSurface, const ZorSurParam* iInitialParam,
                                            double (&oUV)[2]) {
  if (!iFactory) ZorQelnull();
  const std::unique_ptr<ZorProjectionPtSur> projection(
      ZorCreateProjection(iFactory, iConfiguration, iPoint, iSurface, nullptr, 1));
  // Code 1 means that no operator was made, 2 that it failed or found no point; oUV is written
  // only when the answer is 0.
  if (!projection) return 1;
  if (iInitialParam) projection->SetStart(*iInitialParam);
  if (projection->Run() != 0 || projection->GetNumberOfPoints() == 0) return 2;
  const ZorSurParam foot = projection->GetParam(1);
  oUV[0] = foot.U;
  oUV[1] = foot.V;
  return 0;
}

int ZorTopBasicTools::ProjectVectorOnSurface(ZorGeoFactory* iFactory, ZorSoftwareConfiguration* iConfiguration,
                                             const ZorMathPoint& iOrigin, const ZorMathVector& iVector, ZorSurface* iSurface,
                                             const ZorSurParam* iInitialParam, double (&oUV)[2], double (&oDeltaUV)[2]) {
  if (!iFactory) {
    ZorQelnull();
    return 1;
  }
  // The vector is carried over as the difference of two projected points, so it is a finite step
  // and not a derivative: an origin at (2, 3) and a tip at (2.5, 3) give (0.5, 0). If only the tip
  // fails, oUV has already been set.
  const ZorTemporary<ZorPoint> from(iFactory->CreatePoint(iOrigin)), to(iFactory->CreatePoint(iOrigin + iVector));
  double end[2];
  if (ProjectPointOnSurface(iFactory, iConfiguration, from.get(), iSurface, iInitialParam, oUV) != 0 ||
      ProjectPointOnSurface(iFactory, iConfiguration, to.get(), iSurface, iInitialParam, end) != 0)
    return 1;
  oDeltaUV[0] = end[0] - oUV[0];
  oDeltaUV[1] = end[1] - oUV[1];
  return 0;
}

int ZorTopBasicTools::ProjectPointOnBody(ZorGeoFactory* iFactory, ZorTopData* iTopData, ZorBody* iPointBody,
                                         ZorBody* iSupportBody, ZorBody*& oProjection, double& oDistance, ZorError** oError) {
  if (oError && *oError) std::exchange(*oError, nullptr)->Flush();
  oProjection = nullptr;
  oDistance = ZorMathInfinite;
  if (!iFactory || !iTopData) ZorQelnull();
  // Code 1 stands for no point body and also for no result, 2 for no support body, 3 for no
  // operator and 4 for a caught error, handed over in oError when the caller asks for it.
  if (!iPointBody) return 1;
  if (!iSupportBody) return 2;
  ZorTopData silent = iTopData ? iTopData->GetSilentCopy() : ZorTopData();
  try {
    const std::unique_ptr<ZorHybProject> projection(ZorCreateTopProject(iFactory, &silent, iPointBody, iSupportBody, nullptr));
    if (!projection) return 3;
    projection->Run();
    oProjection = projection->GetResult();
    // The distance is the smallest over the result's domains: 4 and 2.5 give 2.5. Without a result
    // it stays infinite.
    for (int i = 1; oProjection && i <= oProjection->GetNumberOfDomains(); i++)
      oDistance = std::min(oDistance, projection->GetDistance(i));
  } catch (ZorXHContext& caught) {
    if (oError) *oError = caught.Take();
    return 4;
  }
  return oProjection ? 0 : 1;
}

void ZorTopBasicTools::LayDownBody(ZorGeoFactory* iFactory, ZorTopData* iTopData, ZorBody* iBody, ZorBody* iSupportBody,
                                   ZorBody*& oResult) {
  oResult = nullptr;
  if (!iFactory || !iTopData || !iBody || !iSupportBody) return;
  ZorTopData silent = iTopData->GetSilentCopy();
  const std::unique_ptr<ZorLayDownOperator> layDown(ZorCreateTopLayDown(iFactory, &silent, iBody, iSupportBody));
  if (!layDown) {
    ZorQelnull();
    return;
  }
  layDown->Run();
  ZorBody* const laid = layDown->GetResult();
  const int diagnostic = layDown->GetDiagnostic();
  if (diagnostic == ZorLayDownNothing || diagnostic == ZorLayDownPart) {
    // The refused result is held by a temporary so that raising the error removes it, except when
    // it is the caller's own iBody. oResult is still null then.
    const ZorTemporary<ZorBody> unwanted(laid == iBody ? nullptr : laid);
    ZorRaise<ZorTopOpIntError>(ZorErrors::TopOpInNotLyingOn);
  }
  oResult = laid;
}

int ZorTopBasicTools::GetTangentAtVertex(ZorGeoFactory* iFactory, ZorTopData* iTopData, const ZorListPtrZorEdge* iEdges,
                                         const short* iOrientations, const ZorVertex* iVertex, ZorMathDirection& oTangent,
                                         ZorEdge*& oEdge, ResultType* oResultType, ZorMathPoint* oPoint, ZorCrvParam* oParam) {
  // A straight edge has the same tangent everywhere, so nothing is located and iVertex isn't
  // looked at. A caller who asks for the result type, point or parameter needs the full search.
  if (iEdges && iEdges->Size() == 1 && !oResultType && !oPoint && !oParam) {
    const BaseCurve base = FindBaseCurve((*iEdges)[1]);
    if (const auto* const line = dynamic_cast<ZorLine*>(base.Curve)) {
      oTangent = line->GetMathLine().GetDirection() * (base.Orientation * (iOrientations ? iOrientations[0] : 1));
      oEdge = (*iEdges)[1];
      return 0;
    }
  }

  const ZorBasicBodyVertexEdges locator(iFactory, iTopData, iVertex, iEdges, iOrientations);
  ZorMathPoint point;
  ZorCrvParam param;
  // An error kept by the locator's constructor comes out at this first getter.
  const ResultType where = locator.GetMathPoint(point, param);
  if (oResultType) *oResultType = where;
  if (where == ZorIBasicBodyFactory::ResultNone) ZorRaise(ZorErrors::TopOpInPtNotLyingOnWire);
  if (oPoint) *oPoint = point;
  if (oParam) *oParam = param;
  locator.GetOrientedTangentAtPoint(oTangent);
  locator.GetEdge(oEdge);
  return 0;
}

int ZorTopBasicTools::GetNormalAtVertex(ZorGeoFactory* iFactory, ZorTopData* iTopData, const ZorListPtrZorFace* iFaces,
                                        const short* iOrientations, const ZorVertex* iVertex, ZorMathDirection& oNormal,
                                        ZorFace*& oFace, ResultType* oResultType, ZorMathPoint* oPoint, ZorSurParam* oParam) {
  // Asking for the result type doesn't stop this shortcut, unlike in GetTangentAtVertex, because
  // ResultPlaneNormal tells the caller that the vertex was not located.
  if (iFaces && iFaces->Size() == 1 && (*iFaces)[1] && !oPoint && !oParam) {
    short onSurface = 1;
    // Offsets are looked through at any level here, since a parallel surface has the same normal.
    if (const ZorPlane* const plane = FindPlane((*iFaces)[1]->GetSurface(&onSurface), true)) {
      oNormal = plane->GetMathPlane().GetNormal() * (onSurface * (iOrientations ? iOrientations[0] : 1));
      oFace = (*iFaces)[1];
      if (oResultType) *oResultType = ZorIBasicBodyFactory::ResultPlaneNormal;
      return 0;
    }
  }

  const ZorBasicBodyVertexFaces locator(iFactory, iTopData, iVertex, iFaces, iOrientations);
  ZorMathPoint point;
  ZorSurParam param;
  const ResultType where = locator.GetMathPoint(point, param);
  if (oResultType) *oResultType = where;
  if (where == ZorIBasicBodyFactory::ResultNone) ZorRaise(ZorErrors::TopOpInNotLyingOn);
  if (oPoint) *oPoint = point;
  if (oParam) *oParam = param;
  locator.GetOrientedNormalAtPoint(oNormal);
  locator.GetFace(oFace);
  return 0;
}

int ZorTopBasicTools::GetWireTangentAtPoint(ZorGeoFactory* iFactory, ZorTopData* iTopData, const ZorBody* iWireBody,
                                            const ZorBody* iPointBody, ZorMathDirection& oTangent) {
  const ZorOrientedCells<ZorEdge> wire(iWireBody);
  ZorVertex* vertex = nullptr;
  GetVertexOfBody(iPointBody, vertex);
  ZorEdge* edge = nullptr;
  ResultType where;
  ZorMathDirection tangent;
  // Asking for the result type keeps GetTangentAtVertex off its shortcut for a single line, which
  // would not tell whether the point lies on the wire.
  GetTangentAtVertex(iFactory, iTopData, &wire.Cells, wire.Orientations.data(), vertex, tangent, edge, &where);
  if (where != ZorIBasicBodyFactory::ResultOnEdge) ZorRaise(ZorErrors::TopOpInPtNotLyingOnWire);
  oTangent = tangent;
  return 0;
}

int ZorTopBasicTools::GetShellNormalAtPoint(ZorGeoFactory* iFactory, ZorTopData* iTopData, const ZorBody* iShellBody,
                                            const ZorBody* iPointBody, ZorMathDirection& oNormal) {
  const ZorOrientedCells<ZorFace> shell(iShellBody);
  ZorVertex* vertex = nullptr;
  GetVertexOfBody(iPointBody, vertex);
  ZorFace* face = nullptr;
  // The result type is not asked for, so a vertex beside the shell can also get a normal: that of
  // a single plane, or that of the nearest face.
  return GetNormalAtVertex(iFactory, iTopData, &shell.Cells, shell.Orientations.data(), vertex, oNormal, face);
}
