#pragma once

#include "ZorUnFoldedAeroHandles.h"
#include "system/ZorString.h"
#include "topology/ZorTopData.h"

// Projections on supports, normals of shells and extended shells. 0 is success, E_FAIL failure; bodies that are made stay in the
// factory. Lists are added to. All but the projection of a wire is kept for callers: the unfold operator needs no bodies for it.
class ZorBrindleAPI ZorUnFoldedAeroTopoTools {
 public:
  // The nearest part of the projection of a point or wire. A distance above 0 limits it. Top data must have a journal and a
  // configuration, or be null.
  static long GetClosestProjection(const ZorGeoFactory_var& iFactory, const ZorBody_var& iBody, const ZorBody_var& iSupport,
                                   ZorBody_var& oResult, ZorTopData* iTopData, double iDistance);
  // The same with a journal that leads from the body to the result alone; the wire may be cleaned: fewer and smoother edges.
  static long ClosestProjectionWithOutAddingCells(const ZorGeoFactory_var& iFactory, const ZorBody_var& iBody,
                                                  const ZorBody_var& iSupport, ZorBody_var& oResult, ZorTopData* iTopData,
                                                  double iDistance, unsigned char iCleans);
  // What lies on the support within the resolution.
  static long LayDownWux(ZorGeoFactory* iFactory, const ZorBody_var& iBody, const ZorBody_var& iSupport, ZorBody_var& oResult,
                         ZorTopData* iTopData);
  // Puts a point down on the support and tells which of the faces it lies on.
  static long FindGeometricSupportFromPoint(const ZorGeoFactory_var& iFactory, ZorTopData* iTopData, ZorMathPoint& ioPoint,
                                            ZorBody* iSupport, const ZorListPtrZorFace& iFaces, ZorSurface*& oSurface,
                                            ZorCell*& oCell, ZorFace*& oFace, ZorSurParam& oParam,
                                            const ZorMathDirection* iUnused = nullptr);
  static void FindGeometricSurfaceFromTopology(ZorCell* iCell, ZorSurface*& oSurface, ZorFace*& oFace);
  // The edges of the body on which the cell lies, or else those that meet there.
  static long FindLyingOnSupportFromBody(const ZorCell_var& iCell, const ZorBody_var& iBody, ZorListPtrZorCell& ioEdges);
  static long FindBorderCellsFromBody(const ZorBody_var& iBody, ZorListPtrZorCell& ioEdges);  // all edges, inner ones too

  // Normals with the sign that the face has in the shell. The first face tells, at the given part of its range in u, or half-way.
  static long GetShellMathNormal(const ZorBody_var& iBody, ZorMathPoint& oPoint, ZorMathDirection& oNormal, const double& iRatio);
  static long GetShellMathNormal(const ZorBody_var& iBody, ZorMathDirection& oNormal);
  static long GetShellMathNormalAtVertex(const ZorGeoFactory_var& iFactory, const ZorBody_var& iShell, const ZorPoint_var& iPoint,
                                         ZorMathDirection& oNormal, ZorPoint_var& oPointOnShell);

  // All faces on one plane; the plane's own skin is made then. A body that is no shell counts as plane and gives no skin.
  static long IsPlane(const ZorGeoFactory_var& iFactory, const ZorBody_var& iBody, ZorBody_var& oPlaneBody, ZorMathPlane& oPlane,
                      unsigned char& oIsPlane, ZorTopData* iTopData);
  static unsigned char GetPlaneSurface(const ZorGeoFactory_var& iFactory, const ZorBody_var& iBody, ZorSurface*& oSurface,
                                       double& oScale);
  static unsigned char GetLineCurve(const ZorGeoFactory_var& iFactory, const ZorBody_var& iBody, ZorCurve*& oCurve);

  // Extends the shell over the edges that the wire leaves it by; a plane becomes its whole surface.
  static long ShellExtrapolation(const ZorGeoFactory_var& iFactory, const ZorBody_var& iShell, const ZorBody_var& iWire,
                                 ZorBody_var& oResult, ZorTopData* iTopData);
  static long ShellExtrapolationImpl(const ZorGeoFactory_var& iFactory, const ZorBody_var& iShell, const ZorBody_var& iWire,
                                     ZorBody_var& oResult, ZorTopData* iTopData);
  // By a tenth of the skin's size, at most 10 mm. A skin that can't be extended is the result itself.
  static long ExtrapolSkin(ZorGeoFactory* iFactory, const ZorBody_var& iSkin, const ZorListPtrZorEdge& iEdges,
                           ZorBody_var& oResult, ZorTopData* iTopData);
  static long KeepOnlyNoTangentEdge(ZorMathVector& ioTangent, ZorListPtrZorCell& ioCells);

  // Journal mode 1 tells changes as creations, and what they came from as deleted.
  static long BuildSurfaceOffsetApproxim(const ZorGeoFactory_var& iFactory, const ZorUnicodeString& iName, const double& iOffset,
                                         const ZorBody_var& iBody, ZorBody_var& oResult, ZorTopData* iTopData,
                                         const int& iJournalMode);
  static long MiddlePointOnWire(const ZorGeoFactory_var& iFactory, ZorTopData* iTopData, const ZorBody_var& iWire,
                                ZorBody_var& oPoint);
};
