#pragma once

#include "Registration/ZorBrindleTested.h"
#include "ZorIBasicBodyFactory.h"
#include "system/ZorError.h"

// Tools that the construction operators share. A vertex body has a vertex in its first domain; wire and shell bodies have exactly
// one domain. Tools that run operators write no journal; only the two reports do, in the journal given.
// Arrays of orientations are made with the array form of new and belong to the caller.
class ZorBrindleTested ZorTopBasicTools {
 public:
  using ResultType = ZorIBasicBodyFactory::ZorIBasicBodyResultType;

  // Checks. They raise a ZorTopOpInError.
  static bool CheckShellBody(const ZorBody* iBody);
  static bool CheckWireBody(const ZorBody* iBody);
  // Of the first domain. False, without an error, when there is none.
  static bool CheckBodyDimension(const ZorBody* iBody, short iDimension);
  // All faces lie on one plane, and on the very same surface object.
  static bool CheckPlanarShell(ZorTopData* iTopData, const ZorBody* iBody, ZorPlane** oPlane = nullptr,
                               ZorSurface** oSurface = nullptr);

  static void GetVertexOfBody(const ZorBody* iBody, ZorVertex*& oVertex);  // or null
  static bool GetPointOfVertexBody(const ZorBody* iBody, ZorPoint** oPoint = nullptr);
  static bool GetCoordinatesOfVertexBody(const ZorBody* iBody, double (&oXYZ)[3]);
  static void GetWireEndPoints(const ZorBody* iBody, ZorMathPoint& oStart, ZorMathPoint& oEnd);
  static void GetWireCells(const ZorBody* iBody, ZorListPtrZorGeometry& ioCells, ZorVertex*& oStart, ZorVertex*& oEnd);
  static void GetWireEdges(const ZorBody* iBody, ZorListPtrZorEdge*& ioEdges, short*& oOrientations);
  // Adds to a list that is there, and to its orientations.
  static void GetShellFaces(const ZorBody* iBody, ZorListPtrZorFace*& ioFaces, short*& ioOrientations);

  static int GetCurveLimits(const ZorCurve* iCurve, ZorCrvLimits& oLimits);  // 1 without curve
  // The edge's extent on one of the curves of its edge curve.
  static void GetCurveLimitsOnCurve(const ZorEdge* iEdge, ZorCurve* iCurve, ZorCrvLimits& oLimits);
  static ZorCurve* GetBaseCurveOfEdge(const ZorEdge* iEdge);  // the first that is no edge curve itself
  // The edge's curve on a surface. 1 when there is none.
  static int GetCurveOfWireEdge(const ZorDomain* iWire, int iIndex, const ZorSurface* iSelector, ZorEdge*& oEdge,
                                ZorCurve*& oCurve, ZorCrvLimits& oLimits, short& oOrientation);
  // The line under the wire's first edge, in the sense of the wire.
  static bool GetLineOfWire(ZorSoftwareConfiguration* iConfiguration, const ZorBody* iBody, ZorMathLine* oLine = nullptr);

  static ZorBody* CreateWireFromCurve(ZorGeoFactory* iFactory, ZorTopData* iTopData, ZorCurve* iCurve,
                                      const ZorCrvLimits* iLimits, short iOrientation);
  // A new wire: its edges from the inputs, then its start and end vertex with the infos 1 and 2.
  static void ReportBodyCreationFrom(const ZorBody* iBody, ZorQelJournalList* ioJournal, const ZorListPtrZorGeometry& iInputs);
  static void ReportBodyCreation(const ZorBody* iBody, ZorQelJournalList* ioJournal);

  // 1 no projection, 2 it failed.
  static int ProjectPointOnSurface(ZorGeoFactory* iFactory, ZorSoftwareConfiguration* iConfiguration, const ZorPoint* iPoint,
                                   ZorSurface* iSurface, const ZorSurParam* iInitialParam, double (&oUV)[2]);
  static int ProjectVectorOnSurface(ZorGeoFactory* iFactory, ZorSoftwareConfiguration* iConfiguration,
                                    const ZorMathPoint& iOrigin, const ZorMathVector& iVector, ZorSurface* iSurface,
                                    const ZorSurParam* iInitialParam, double (&oUV)[2], double (&oDeltaUV)[2]);
  // 1 no point body or no foot, 2 no support, 3 no projection, 4 an error, which the caller gets when it asks and then flushes.
  static int ProjectPointOnBody(ZorGeoFactory* iFactory, ZorTopData* iTopData, ZorBody* iPointBody, ZorBody* iSupportBody,
                                ZorBody*& oProjection, double& oDistance, ZorError** oError = nullptr);
  // May answer the body itself.
  static void LayDownBody(ZorGeoFactory* iFactory, ZorTopData* iTopData, ZorBody* iBody, ZorBody* iSupportBody,
                          ZorBody*& oResult);

  // The unit tangent of the edges at the vertex, or at the point of theirs that is nearest to it. A single straight edge has one
  // tangent everywhere: unless an optional output asks for the place, the vertex is not looked at then.
  static int GetTangentAtVertex(ZorGeoFactory* iFactory, ZorTopData* iTopData, const ZorListPtrZorEdge* iEdges,
                                const short* iOrientations, const ZorVertex* iVertex, ZorMathDirection& oTangent, ZorEdge*& oEdge,
                                ResultType* oResultType = nullptr, ZorMathPoint* oPoint = nullptr, ZorCrvParam* oParam = nullptr);
  // The same on faces; a single plane has one normal everywhere.
  static int GetNormalAtVertex(ZorGeoFactory* iFactory, ZorTopData* iTopData, const ZorListPtrZorFace* iFaces,
                               const short* iOrientations, const ZorVertex* iVertex, ZorMathDirection& oNormal, ZorFace*& oFace,
                               ResultType* oResultType = nullptr, ZorMathPoint* oPoint = nullptr, ZorSurParam* oParam = nullptr);
  // The point must lie on the wire.
  static int GetWireTangentAtPoint(ZorGeoFactory* iFactory, ZorTopData* iTopData, const ZorBody* iWireBody,
                                   const ZorBody* iPointBody, ZorMathDirection& oTangent);
  static int GetShellNormalAtPoint(ZorGeoFactory* iFactory, ZorTopData* iTopData, const ZorBody* iShellBody,
                                   const ZorBody* iPointBody, ZorMathDirection& oNormal);
};
