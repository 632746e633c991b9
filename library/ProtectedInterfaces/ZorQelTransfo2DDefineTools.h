#pragma once

#include "ZorBrindleExport.h"
#include "math/ZorMathSetOfPointsNDWithVectors.h"
#include "system/ZorQelVirtual.h"
#include "topology/ZorBody.h"
#include "topology/ZorQelJournal.h"

class ZorFrFCompositeCurveMapping;

// What transformations of a flat skin are made of: angles along a wire, and wires as points in the parameters of the surface
// below them. Operations that answer a long give 0, or E_FAIL.
class ZorBrindleAPI ZorQelTransfo2DDefineTools : public ZorQelVirtual {
 public:
  virtual void ResetJournal() = 0;  // an empty one
  virtual ZorQelJournalList* GetJournal() = 0;

  // The wire by the parts of its length, and the angles over them. ZorTopCompensation.h tells of the lists; where one or two
  // angles are given, the law holds a whole turn more. Both are the caller's; the wire's mapping is made even when the law can't
  // be.
  virtual long DefineAngleLaw(const ZorRawColldouble& iAngles, const ZorRawColldouble& iAbscissas, ZorBody* iWire,
                              ZorFrFCompositeCurveMapping*& oMapping, ZorLaw*& oLaw) = 0;

  // Adds points (u, v) of an edge that lies on a surface, in its sense: those that it holds, with tangents at its ends; or else
  // some that follow it.
  virtual long ExtractPointsFromEdge(ZorEdge* iEdge, ZorMathSetOfPointsNDWithVectors& ioPoints) = 0;
  virtual long SetEndTangents(ZorEdge* iEdge, ZorMathSetOfPointsNDWithVectors& ioPoints) = 0;  // unit, in the edge's sense
  // A curve for each run of points, as long as the counts tell. Curves that were made before a failure are in the list.
  virtual long CreatePCurves(const ZorMathSetOfPointsNDWithVectors& iPoints, ZorRawCollint iCounts,
                             const ZorListPtr<ZorSurface>& iSurfaces, ZorListPtr<ZorPCurve>& ioCurves) = 0;
  // A smooth one through the points, with the direction of each vector that isn't zero.
  virtual long CreatePCurve(const ZorMathSetOfPointsNDWithVectors& iPoints, ZorPCurve*& oCurve, ZorSurface* iSurface) = 0;
  // Points that edges of a wire hold, for the edges of the same number of another one. Nothing when there are more or less of
  // them.
  virtual long CopyArrayAttributes(const ZorBody* iFrom, const ZorBody* iTo) = 0;

  virtual long AcceptPointCounts(const ZorIQelObject* iObject, ZorRawCollint iCounts) = 0;  // makes no difference
  virtual long AnswerZero() = 0;
};

// Raises "TopOpInNull" without factory or configuration.
ZorBrindleAPI ZorQelTransfo2DDefineTools* ZorCreateQelTransfo2DDefineTools(ZorGeoFactory* iFactory,
                                                                           ZorSoftwareConfiguration* iConfiguration);
