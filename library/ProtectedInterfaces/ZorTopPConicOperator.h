#pragma once

#include "ZorTopCurveOperator.h"

// Builds a wire of one conic arc in the plane of a shell. One of the six definitions tells which; a new one replaces the last,
// and without any Run builds nothing. Points are bodies of one vertex; points and tangents are projected onto the plane. Refused
// inputs raise.
class ZorBrindleAPI ZorTopPConicOperator : public ZorTopCurveOperator {
 public:
  ZorTopPConicOperator(ZorGeoFactory* iFactory, ZorTopData* iTopData);
  ~ZorTopPConicOperator() override;

  virtual int SetResolution(double iResolution) = 0;
  virtual int SetRelimitation(bool iIsLimited) = 0;  // off: all of an ellipse
  virtual int SetTangentsAndPassingPoint(const ZorMathVector& iStartTangent, const ZorMathVector& iEndTangent,
                                         ZorBody* iPassingPoint) = 0;
  // The parameter, from 0 to 1, tells how far the arc rises from the chord's middle towards the meeting point of the end
  // tangents; 0.5 is a parabola.
  virtual int SetTangentsAndParameter(const ZorMathVector& iStartTangent, const ZorMathVector& iEndTangent,
                                      double iParameter) = 0;
  virtual int SetTangentIntersectionAndParameter(ZorBody* iIntersection, double iParameter) = 0;
  virtual int SetTangentIntersectionAndPassingPoint(ZorBody* iIntersection, ZorBody* iPassingPoint) = 0;
  virtual int SetPassingPoints(ZorBody* iPoint1, ZorBody* iPoint2, ZorBody* iPoint3) = 0;
  // The index tells which point has the tangent: 1 the start, 2 and 3 the passing points, 4 the end.
  virtual int SetPassingPointsAndTangent(ZorBody* iPoint1, ZorBody* iPoint2, const ZorMathVector& iTangent, int iIndex) = 0;
  virtual void SetParabolaFirst(bool iIsFirst) = 0;  // on by default: a parabola wherever it fits within the resolution
};

// Deleted by the caller. Refused inputs raise.
ZorBrindleAPI ZorTopPConicOperator* ZorCreateTopPConicOperator(ZorGeoFactory* iFactory, ZorTopData* iTopData, ZorBody* iShell,
                                                               ZorBody* iStart, ZorBody* iEnd);

// The same conics at once: the wire body, which stays in the factory.
ZorBrindleAPI ZorBody* ZorCreateTopPConic(ZorGeoFactory* iFactory, ZorTopData* iTopData, ZorBody* iShell, ZorBody* iStart,
                                          ZorBody* iEnd, const ZorMathVector& iStartTangent, const ZorMathVector& iEndTangent,
                                          ZorBody* iPassingPoint);
ZorBrindleAPI ZorBody* ZorCreateTopPConic(ZorGeoFactory* iFactory, ZorTopData* iTopData, ZorBody* iShell, ZorBody* iStart,
                                          ZorBody* iEnd, const ZorMathVector& iStartTangent, const ZorMathVector& iEndTangent,
                                          double iParameter);
ZorBrindleAPI ZorBody* ZorCreateTopPConic(ZorGeoFactory* iFactory, ZorTopData* iTopData, ZorBody* iShell, ZorBody* iStart,
                                          ZorBody* iEnd, ZorBody* iIntersection, double iParameter);
ZorBrindleAPI ZorBody* ZorCreateTopPConic(ZorGeoFactory* iFactory, ZorTopData* iTopData, ZorBody* iShell, ZorBody* iStart,
                                          ZorBody* iEnd, ZorBody* iIntersection, ZorBody* iPassingPoint);
ZorBrindleAPI ZorBody* ZorCreateTopPConic(ZorGeoFactory* iFactory, ZorTopData* iTopData, ZorBody* iShell, ZorBody* iStart,
                                          ZorBody* iEnd, ZorBody* iPoint1, ZorBody* iPoint2, ZorBody* iPoint3);
ZorBrindleAPI ZorBody* ZorCreateTopPConic(ZorGeoFactory* iFactory, ZorTopData* iTopData, ZorBody* iShell, ZorBody* iStart,
                                          ZorBody* iEnd, ZorBody* iPoint1, ZorBody* iPoint2, const ZorMathVector& iTangent,
                                          int iIndex);

// Rebuilds the operator from its record, or answers null.
extern "C" ZorBrindleAPI ZorTopPConicOperator* ZorLoadTopPConicOperator(ZorQelStream& ioStream);
