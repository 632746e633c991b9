#pragma once

#include "Registration/ZorBrindleTested.h"
#include "persistent/ZorTopOracle.h"

class ZorAutoBasePolyPoint;
class ZorAutoBaseUVWContextSet;
class ZorAutoBaseWContext;
class ZorAutoDraftPolyLineSupport;
class ZorAutoDraftPolyhedronInRegularGrid;

// Geometry of drafts, made on the stack for one use. Missing inputs are reported; what fails answers null or false.
class ZorBrindleTested ZorAutoDraftUtilities : public ZorOracleObject {
 public:
  using ZorOracleObject::ZorOracleObject;
  const char* GetClassNameW() const override;

  // The plane through a tangent that leans by the angle: its normal, and its ruling, that runs away from the line. Directions are
  // unit vectors. False when the tangent runs with the pulling direction; the outputs then stay.
  bool ComputeDraftDirections(const ZorMathPoint& iPoint, const ZorMathVector& iTangent, const ZorMathVector& iPullingDirection,
                              double iSine, double iCosine, ZorMathVector& oNormal, ZorMathVector& oRuling, int iMode) const;
  // A strip of a plane along the first direction, narrow across it. The caller's.
  ZorBody* ComputeLimitingElement(const ZorMathPoint& iOrigin, const ZorMathVector& iFirst, const ZorMathVector& iSecond,
                                  short iSide) const;

  bool EvalFaceNormalAtEdgeParam(const ZorEdge* iEdge, const ZorFace* iFace, const ZorCrvParam& iParam,
                                 ZorMathVector& oNormal) const;  // of the surface
  // Of the shell; the zero vector without one.
  ZorMathVector EvalOrientedNormalAtEdgeParam(ZorMathVector& oNormal, const ZorFace* iFace, const ZorAutoBaseWContext* iPlace,
                                              const ZorShell* iShell) const;

  // Cuts the skin where it meets the other body: along the wire, of several, that runs nearest to the points. What stays is said
  // as for any cut of a skin. The caller's.
  ZorBody* SplitShellByIntersectionWire(ZorBody* iSkin, ZorBody* iOther, const ZorListPtr<ZorAutoBasePolyPoint>& iPoints,
                                        ZorQelJournalList* ioJournal, int iSelectionMode, int iExtrapolationMode) const;

  // Whether one of the support's faces at the point's edges rises more than the threshold against the direction.
  bool HasBoundingFaceAgainstDirection(const ZorAutoBaseUVWContextSet* iPlace, const ZorAutoDraftPolyLineSupport* iSupport,
                                       const ZorMathVector& iDirection, double iThreshold) const;
  bool IsTriangleStraddlingLimit(const ZorAutoDraftPolyhedronInRegularGrid* iPolyhedron, int iTriangle,
                                 const ZorMathVector& iDirection, double iThreshold) const;

 private:
  ZorWire* ChooseWire(const ZorBody& iIntersection, const ZorListPtr<ZorAutoBasePolyPoint>& iPoints) const;
  double MeasureDistance(const ZorWire& iWire, const ZorMathPoint& iPoint) const;
};
