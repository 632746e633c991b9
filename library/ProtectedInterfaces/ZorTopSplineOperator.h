#pragma once

#include "ZorTopCurveOperator.h"

// Builds a wire along a curve through vertex bodies, in their order. With a support (a shell) the wire lies on that, over all
// faces between the points; where the support ends it is in several pieces. Points that it can't reach are left out:
// HasConsistentResult names them, and so does the warning in mode 701. When none can be reached the run raises an error.
//
// Each point has an imposition: 0 none; 1 the direction of its tangent; 2 the tangent with its length; 4 the same and the
// direction of its curvature; 6 the same and the whole curvature. A tangent is the derivative by chord length, so that a unit
// vector keeps the natural tension. A curvature points to the centre of the osculating circle and is as long as 1 / radius.
//
// Closure 1 leads the curve back to the first point, 2 also lets it pass there smoothly.
// The virtual operations keep this order.
class ZorBrindleAPI ZorTopSplineOperator : public ZorTopCurveOperator {
 public:
  ZorTopSplineOperator(ZorGeoFactory* iFactory, ZorTopData* iTopData);
  ZorTopSplineOperator(ZorGeoFactory* iFactory, ZorQelJournalList* iJournal);
  ~ZorTopSplineOperator() override;

  // Arrays have one entry for each point and are copied. A code above 2 needs a stored one above 2 for tangents, of at least 2
  // for curvatures: impose tangents first. Refused codes raise "TopOpInImposition" or "TopOpInTangency".
  virtual int SetTangents(const ZorMathVector* iTangents, const int* iImpositions) = 0;
  virtual int SetCurvatures(const ZorMathVector* iCurvatures, const int* iImpositions) = 0;
  virtual int SetSplineMode(int iMode) = 0;  // 0 the standard spline, else a Wilson-Fowler spline: no impositions, no closure
  // Null where nothing is stored; the arrays stay the operator's. 1 without tangents.
  virtual int GetTangents(ZorMathVector*& oTangents, int*& oImpositions) = 0;
  virtual int HasNoCurvatures() = 0;
  virtual int GetNbPoints() = 0;
  virtual int GetSplineMode(int& oMode) = 0;
  // Of the standard spline in space that has been built, at the points. 1 when there are none.
  virtual int GetComputedTangents(ZorMathVector*& oTangents) = 0;
  virtual int HasNoComputedCurvatures() = 0;
  // The point at which a closed spline has its vertex, from 1; -1 when nothing is chosen, and then the run tells.
  virtual void SetClosingPointIndex(int iIndex) = 0;
  virtual int GetClosingPointIndex() = 0;
};

// Operators, deleted by the caller. Each array has one entry for each point; all but the points may be null. Refused inputs raise
// a ZorTopOpInError. The stable form gives the same spline.
ZorBrindleAPI ZorTopSplineOperator* ZorCreateTopSplineOperator(ZorGeoFactory* iFactory, ZorTopData* iTopData, int iNbPoints,
                                                               ZorBody* const* iPoints, const ZorMathVector* iTangents = nullptr,
                                                               const ZorMathVector* iCurvatures = nullptr,
                                                               const int* iImpositions = nullptr);
ZorBrindleAPI ZorTopSplineOperator* ZorCreateTopStableSplineOperator(ZorGeoFactory* iFactory, ZorTopData* iTopData, int iNbPoints,
                                                                     ZorBody* const* iPoints,
                                                                     const ZorMathVector* iTangents = nullptr,
                                                                     const ZorMathVector* iCurvatures = nullptr,
                                                                     const int* iImpositions = nullptr);

// The same splines at once: the wire body, which stays in the factory.
ZorBrindleAPI ZorBody* ZorCreateTopSpline(ZorGeoFactory* iFactory, ZorTopData* iTopData, int iNbPoints, ZorBody* const* iPoints,
                                          const ZorMathVector* iTangents = nullptr, const ZorMathVector* iCurvatures = nullptr,
                                          const int* iImpositions = nullptr);
ZorBrindleAPI ZorBody* ZorCreateTopStableSpline(ZorGeoFactory* iFactory, ZorTopData* iTopData, int iNbPoints,
                                                ZorBody* const* iPoints, const ZorMathVector* iTangents = nullptr,
                                                const ZorMathVector* iCurvatures = nullptr, const int* iImpositions = nullptr);

// Rebuilds the operator from its record, or answers null.
extern "C" ZorBrindleAPI ZorTopSplineOperator* ZorLoadTopSplineOperator(ZorQelStream& ioStream);
