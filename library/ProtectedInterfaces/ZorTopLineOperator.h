#pragma once

#include "ZorTopCurveOperator.h"

// Builds a wire of one straight edge. The limits are lengths along the line's direction, measured from its origin point.
class ZorBrindleAPI ZorTopLineOperator : public ZorTopCurveOperator {
 public:
  ZorTopLineOperator(ZorGeoFactory* iFactory, ZorTopData* iTopData);
  ZorTopLineOperator(ZorGeoFactory* iFactory, ZorQelJournalList* iJournal);
  ~ZorTopLineOperator() override;

  virtual int SetStartLimit(double iLim1) = 0;
  virtual int SetEndLimit(double iLim2) = 0;
  virtual int GetStartLimit(double& oLim1) = 0;
  virtual int GetEndLimit(double& oLim2) = 0;
};

// Operators, deleted by the caller. Points are bodies of one vertex. Refused inputs raise a ZorTopOpInError; two points that
// can't carry a line answer null instead.
ZorBrindleAPI ZorTopLineOperator* ZorCreateTopLineOperatorFromPoints(ZorGeoFactory* iFactory, ZorTopData* iTopData,
                                                                     ZorBody* iPoint1, ZorBody* iPoint2);
ZorBrindleAPI ZorTopLineOperator* ZorCreateTopLineOperatorFromDirection(ZorGeoFactory* iFactory, ZorTopData* iTopData,
                                                                        ZorBody* iPoint, const ZorMathVector& iDirection,
                                                                        double iLength);
ZorBrindleAPI ZorTopLineOperator* ZorCreateTopLineOperatorTangentToWire(ZorGeoFactory* iFactory, ZorTopData* iTopData,
                                                                        ZorBody* iPoint, ZorBody* iWire, double iLength);
// In the plane tangent to the shell, turned from the wire's tangent about the shell's normal.
ZorBrindleAPI ZorTopLineOperator* ZorCreateTopLineOperatorAngledTangentToWire(ZorGeoFactory* iFactory, ZorTopData* iTopData,
                                                                              ZorBody* iPoint, ZorBody* iWire, ZorBody* iShell,
                                                                              double iLength, double iAngleRad);
ZorBrindleAPI ZorTopLineOperator* ZorCreateTopLineOperatorNormalToShell(ZorGeoFactory* iFactory, ZorTopData* iTopData,
                                                                        ZorBody* iPoint, ZorBody* iShell, double iLength);
// Open at both ends, or with `iFromPoint` only at its end.
ZorBrindleAPI ZorTopLineOperator* ZorCreateTopLineInfiniteOperatorFromDirection(ZorGeoFactory* iFactory, ZorTopData* iTopData,
                                                                                ZorBody* iPoint, const ZorMathVector& iDirection,
                                                                                unsigned char iFromPoint);

// The same lines at once: the wire body, which stays in the factory, or null.
ZorBrindleAPI ZorBody* ZorCreateTopLineFromPoints(ZorGeoFactory* iFactory, ZorTopData* iTopData, ZorBody* iPoint1,
                                                  ZorBody* iPoint2);
ZorBrindleAPI ZorBody* ZorCreateTopLineFromDirection(ZorGeoFactory* iFactory, ZorTopData* iTopData, ZorBody* iPoint,
                                                     const ZorMathVector& iDirection, double iLength);
ZorBrindleAPI ZorBody* ZorCreateTopLineTangentToWire(ZorGeoFactory* iFactory, ZorTopData* iTopData, ZorBody* iPoint,
                                                     ZorBody* iWire, double iLength);
ZorBrindleAPI ZorBody* ZorCreateTopLineAngledTangentToWire(ZorGeoFactory* iFactory, ZorTopData* iTopData, ZorBody* iPoint,
                                                           ZorBody* iWire, ZorBody* iShell, double iLength, double iAngleRad);
ZorBrindleAPI ZorBody* ZorCreateTopLineNormalToShell(ZorGeoFactory* iFactory, ZorTopData* iTopData, ZorBody* iPoint,
                                                     ZorBody* iShell, double iLength);
ZorBrindleAPI ZorBody* ZorCreateTopInfiniteLineFromDirection(ZorGeoFactory* iFactory, ZorTopData* iTopData, ZorBody* iPoint,
                                                             const ZorMathVector& iDirection, unsigned char iFromPoint);

// Rebuilds the operator from its record, or answers null.
extern "C" ZorBrindleAPI ZorTopLineOperator* ZorLoadTopLineOperator(ZorQelStream& ioStream);
