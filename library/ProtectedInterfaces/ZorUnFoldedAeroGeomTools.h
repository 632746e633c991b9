#pragma once

#include "ZorUnFoldedAeroTopoEval.h"
#include "geometry/ZorLaw.h"
#include "math/ZorMathSetOfPointsND.h"

class ZorFrFCompositeCurve;
class ZorFrFCompositeCurveMapping;
class ZorUnFoldedAeroDataTransfo;

// Points, planes, sections and curves of an unfolding. 0 is success, E_FAIL failure; bodies that are made stay in the factory.
//
// Most of it is kept for callers who carry points and wires by steps of their own: each call stands alone and makes bodies. The
// unfold operator knows its skins and spines throughout a run, and finds sections, lengths and places on them without any.
//
// A body that is cut or walked on has one domain. A point body has a vertex in its first domain.
class ZorBrindleAPI ZorUnFoldedAeroGeomTools {
 public:
  // The way in which a length is carried over: which side of the compensation is applied.
  enum SensReport : int { ToFlat = 1, ToFolded = 2 };

  ZorUnFoldedAeroGeomTools();
  ZorUnFoldedAeroGeomTools(const ZorUnFoldedAeroGeomTools&) = delete;
  ZorUnFoldedAeroGeomTools& operator=(const ZorUnFoldedAeroGeomTools&) = delete;
  ~ZorUnFoldedAeroGeomTools();
  long SetBuildParams(const ZorGeoFactory_var& iFactory, ZorTopData* iTopData);

  // Curves through points.

  // A smooth curve through the points, and an edge on it. Points nearer than the tolerance (0: five resolutions) count once; the
  // ends stay. Both outputs stay as they are when the points fold back too far; oTwisted then tells where.
  long LissageNew(ZorMathSetOfPointsNDTwoTangents* iPoints, const ZorBody_var& iSupport, ZorMathSetOfPointsND* iCuttingPoints,
                  short& ioOrientation, ZorCurve*& oCurve, ZorEdge_var& oEdge, ZorRawCollint& oTwisted, double& oGap,
                  double iTolerance, const ZorUnFoldedAeroDataTransfo& iData);
  long LissageNew(ZorMathSetOfPointsNDTwoTangents* iPoints, short& ioOrientation, ZorEdge_var& oEdge);  // E_FAIL
  // The gap is the largest distance between the curve and the polyline. Where both sides are flat, a straight curve is a line.
  long InterpolateSetOfPoints(ZorMathSetOfPointsND* iPoints, ZorCurve*& oCurve, unsigned char& oReversed, ZorRawCollint& oTwisted,
                              double& oGap, const ZorBody_var& iSupport, const ZorUnFoldedAeroDataTransfo& iData);
  // Adds the places where the polyline runs back for less than 100 resolutions; a longer or more frequent return raises
  // "TopOpInUnFoldedAero_ERR_6911". Always false.
  static unsigned char IsSetOfPointTwisted(const ZorGeoFactory_var& iFactory, const ZorMathSetOfPointsND* iPoints,
                                           ZorRawCollint* ioTwisted);
  // Codes are those of ZorQuinticInterpolation, one for each point.
  long Interpolation(ZorMathSetOfPointsND* iPoints, ZorMathSetOfPointsND* iFirstDerivatives,
                     ZorMathSetOfPointsND* iSecondDerivatives, ZorMathSetOfPointsND* iCodes, ZorCurve_var& oCurve);
  long Interpolation(ZorMathSetOfPointsND* iPoints, ZorMathSetOfPointsND* iFirstDerivatives,
                     ZorMathSetOfPointsND* iSecondDerivatives, ZorMathSetOfPointsND* iCodes, ZorEdge_var& oEdge);
  static long AppendPoints(const ZorGeoFactory_var&, const ZorBody_var&, const ZorMathSetOfPointsND&, const char*) {
    return S_OK;
  }

  // Straight runs.

  // Non-zero when the chosen coordinates of the points, with their end tangents, run straight on.
  int IsLookLikeLinear(ZorSoftwareConfiguration* iConfiguration, const ZorMathSetOfPointsNDTwoTangents* iPoints, int iCount,
                       const int* iCoordinates) const;
  // Derivatives and codes that keep straight runs straight. Breaks are indices of points and get the last one added. The three
  // sets are the caller's and have an entry for each point.
  long RecognizeLineAndFixFirstAndSecondDerivatives(ZorMathSetOfPointsND* iPoints, ZorMathSetOfPointsND* ioBreaks,
                                                    ZorMathSetOfPointsND*& oFirstDerivatives,
                                                    ZorMathSetOfPointsND*& oSecondDerivatives, ZorMathSetOfPointsND*& oCodes,
                                                    double iReferenceLength);
  // The same for all runs, and the curve.
  long NewInterpolateSetOfPoints(ZorMathSetOfPointsNDTwoTangents* iPoints, ZorMathSetOfPointsND* ioBreaks, ZorCurve*& oCurve);

  // Point bodies and places.

  ZorBody* Create3DPoint(const double* iPoint) const;
  ZorBody* Create3DPoint(const ZorMathPoint& iPoint) const;
  static ZorBody* CreatePointBodyFromVertex(ZorGeoFactory* iFactory, ZorVertex* iVertex);
  static long GetMathPoint(const ZorBody* iBody, ZorMathPoint& oPoint);  // of a body with one vertex
  static long GetVertex(const ZorBody* iBody, ZorVertex*& oVertex);
  static long GetWire(const ZorBody* iBody, ZorWire*& oWire);
  static long CreatePointOnWire(const ZorGeoFactory_var& iFactory, const ZorBody_var& iWire, const ZorBody_var& iOrigin,
                                ZorBody_var& oPoint, const double& iLength, ZorTopData* iTopData);
  static long LengthPtPtAlongWire(const ZorGeoFactory_var& iFactory, const ZorBody_var& iStart, const ZorBody_var& iEnd,
                                  const ZorBody_var& iWire, double& oLength, ZorTopData* iTopData);
  // The edge under a point of the wire, its reference curve and the parameter there.
  static long EvalPointLyingOnWire(const ZorGeoFactory_var& iFactory, const ZorBody_var& iPoint, const ZorBody_var& iWire,
                                   ZorEdge*& oEdge, ZorCurve*& oCurve, ZorCrvParam& oParam, ZorTopData* iTopData);
  static long EvalPointLyingOnWire(const ZorGeoFactory_var& iFactory, const ZorUnFoldedVertex* iRecord, const ZorBody_var& iWire,
                                   ZorEdge*& oEdge, ZorCurve*& oCurve, ZorCrvParam& oParam, ZorTopData* iTopData);
  static long EvalPointLyingOnWireLyingOnShell(const ZorGeoFactory_var& iFactory, const ZorBody_var& iPoint,
                                               const ZorBody_var& iWire, const ZorBody_var& iShell, ZorFace*& oFace,
                                               ZorSurface*& oSurface, ZorSurParam& oParam, ZorTopData* iTopData);
  // Points of the edge's curve and their parameters, dense enough for an interpolation; with refinement a quintic through them
  // keeps to the curve within the resolution. Without inversion they run with the curve, else with the edge.
  static long ExtractPointFromEdge(const ZorGeoFactory_var& iFactory, const ZorEdge_var& iEdge, ZorMathSetOfPointsND& oPoints,
                                   ZorMathSetOfPointsND& oParameters, ZorTopData* iTopData, unsigned char iRefines,
                                   unsigned char iInvertsReversed);

  // Planes, sections and points at a length.

  static long CreatePlaneNrmlToCrvPnt(const ZorGeoFactory_var& iFactory, const ZorBody_var& iWire, const ZorBody_var& iPoint,
                                      ZorBody_var& oPlane, ZorTopData* iTopData);
  // One piece of the section: the one at the reference (the plane's origin when there is none), or with iClosest the nearest to
  // it.
  static long IntersectPlaneShell(const ZorGeoFactory_var& iFactory, const ZorBody_var& iPlane, const ZorBody_var& iShell,
                                  ZorBody_var& oSection, ZorTopData* iTopData, const ZorBody_var& iReference = nullptr,
                                  unsigned char iClosest = 0);
  // The crossing nearest to the plane's origin.
  static long IntersectPlaneWire(const ZorGeoFactory_var& iFactory, const ZorBody_var& iPlane, const ZorBody_var& iWire,
                                 ZorBody_var& oPoint, ZorTopData* iTopData);
  // Walks a length from the point along the section of the shell that stands across the wire there. The direction tells the sense
  // and becomes the section's tangent; without one the point must be an end of the section.
  long CreatePtAtLengthFromWire(const ZorBody_var& iShell, const ZorBody_var& iWire, const ZorBody_var& iPoint,
                                ZorMathVector* ioDirection, SensReport iSense, double iLength, ZorBody_var& oPoint,
                                ZorTopData* iTopData);
  // The same without compensation. With another second wire the walk starts where that one crosses the section.
  static long CreatePointOnWireWithVector(const ZorGeoFactory_var& iFactory, const ZorBody_var& iShell,
                                          const ZorBody_var& iSecondWire, const ZorBody_var& iWire, const ZorBody_var& iPoint,
                                          ZorMathVector* ioDirection, double iLength, ZorBody_var& oPoint, ZorTopData* iTopData);
  static long CreatePointOnWireWithVector(const ZorGeoFactory_var& iFactory, const ZorBody_var& iShell, const ZorBody_var& iWire,
                                          const ZorBody_var& iPoint, ZorMathVector* ioDirection, double iLength,
                                          ZorBody_var& oPoint, ZorTopData* iTopData);  // E_FAIL
  // The nearest point of a wire, unless that is one of its ends.
  static long NoProjectionButDistanceMin(const ZorGeoFactory_var& iFactory, const ZorBody_var& iBody, const ZorBody_var& iSupport,
                                         ZorBody_var& oPoint, ZorTopData* iTopData);
  // From the point to where the second wire crosses the wire, once; the offset leads from there to the point.
  static long LengthWirePtAlongWire(const ZorGeoFactory_var& iFactory, const ZorBody_var& iWire, const ZorBody_var& iPoint,
                                    const ZorBody_var& iSecondWire, ZorMathVector& oOffset, double& oLength,
                                    ZorTopData* iTopData);

  // Mapping vectors and compensation.

  // Brings both vectors to the point. A mapping vector is unit, tangent to the support and square to the reference curve. Stable
  // tells whether they lay on their supports.
  static long ReEvaluateMAPVector(const ZorGeoFactory_var& iFactory, const ZorBody_var& iBTL_FD, const ZorBody_var& iBTL_FP,
                                  ZorUnFoldedAeroReportLaw* iLaw, const ZorBody_var& iSur_FP, const ZorBody_var& iSur_FD,
                                  const ZorBody_var& iPoint, ZorMathVector& ioFlat, ZorMathVector& ioFolded,
                                  unsigned char& oStable, ZorTopData* iTopData);
  // The flat vector alone, from the nearest point of the flat curve.
  static long ReEvaluateMAPVector(const ZorGeoFactory_var& iFactory, const ZorBody_var& iBTL_FD, const ZorBody_var& iBTL_FP,
                                  const ZorBody_var& iSur_FP, const ZorBody_var& iSur_FD, const ZorBody_var& iPoint,
                                  ZorMathVector& ioFlat, ZorMathVector& ioFolded, ZorTopData* iTopData);
  static long ReEvaluateMAPVector(const ZorGeoFactory_var& iFactory, const ZorBody_var& iBTL_FD, const ZorBody_var& iBTL_FP,
                                  const ZorBody_var& iSur_FP, const ZorBody_var& iSur_FD, const ZorBody_var& iPoint,
                                  ZorMathVector& ioVector, ZorTopData* iTopData, int iMode);  // E_FAIL
  static long EvalVectorialProductOnNewPoint(const ZorGeoFactory_var& iFactory, const ZorBody_var& iCurve,
                                             const ZorBody_var& iSupport, const ZorBody_var& iPoint, ZorMathVector& ioVector,
                                             unsigned char& oIsTangent, ZorTopData* iTopData);
  // Angles in radians about the axis: one for all, two for the ends, or as many as abscissas, which run from 0 to 1.
  // E_NOTIMPL for any other number. Once, before points are carried.
  long CreateAngleLawOnWire(const ZorRawColldouble& iAbscissas, const ZorRawColldouble& iAngles, const ZorBody_var& iWire,
                            const ZorMathDirection& iAxis);

  // Three points as a circle or a line.

  // Places on the circle (angles) or line (lengths) through the first three points, counted from the second.
  long EvalInterpolation(const ZorMathPoint* iFirst, const ZorMathPoint* iSecond, const ZorMathPoint* iThird,
                         const ZorMathPoint* iFourth, ZorMathPoint* oCenter, double& oFirst, double& oSecond, double& oThird,
                         double& oFourth) const;
  // The point by the target's three that corresponds to a point by the source's three.
  long InterpolationFunction(const ZorMathPoint* iSource1, const ZorMathPoint* iSource2, const ZorMathPoint* iSource3,
                             const ZorMathPoint* iPoint, const ZorMathPoint* iTarget1, const ZorMathPoint* iTarget2,
                             const ZorMathPoint* iTarget3, ZorMathPoint* oResult) const;
  // The same between the points k1 and k2 of a pair of polylines, straight where there is no third one.
  long FindEquivalentPointByInterpolation(int iCurve, const ZorListPtrZorMathSetOfPointsND* iSources,
                                          const ZorListPtrZorMathSetOfPointsND* iTargets, int& ioFirst, int& ioSecond,
                                          const ZorMathPoint& iPoint, ZorMathPoint& oResult) const;
  // At the first point, towards the second.
  static long EvalDirectionFromPoints(const ZorGeoFactory_var& iFactory, const ZorMathPoint* iFirst, const ZorMathPoint* iSecond,
                                      const ZorMathPoint* iThird, ZorMathDirection& oDirection);
  // The interval of a monotonic coordinate that holds the value, by its first point.
  static long Bracket(const ZorMathSetOfPointsND* iPoints, int iCoordinate, double iValue, int& oIndex, double iTolerance);

 private:
  bool IsReady() const;  // with journal and configuration
  void SwitchCurveToCanonic(ZorCurve*& ioCurve, unsigned char& oReversed, const ZorUnFoldedAeroDataTransfo& iData);
  struct Constraints;
  bool ConstrainStraightRuns(const ZorMathSetOfPointsND& iPoints, ZorMathSetOfPointsND& ioBreaks, const double* iReferenceLength,
                             Constraints& oConstraints) const;
  long CreatePlnAtPtOnWire(SensReport iSense, const ZorUnFoldedAeroTopoEval::WireParm& iPosition, ZorBody_var& oPlane,
                           double& ioLength);
  long EvalCompensation(SensReport iSense, const ZorUnFoldedAeroTopoEval::WireParm& iPosition, double& oAngle, double& ioFactor);

  ZorGeoFactory_var _Factory;
  ZorTopData* _TopData = nullptr;
  std::unique_ptr<ZorFrFCompositeCurve> _CompositeCurve;  // of the wire with the angle law
  std::unique_ptr<ZorFrFCompositeCurveMapping> _CompositeMapping;
  ZorTemporary<ZorLaw> _AngleLaw;  // null when nothing is compensated
  ZorMathDirection _Axis;
};
