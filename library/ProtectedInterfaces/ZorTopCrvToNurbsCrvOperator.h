#pragma once

#include "ZorBrindleExport.h"
#include "topology/ZorQelJournal.h"
#include "topology/ZorTopOperator.h"

// Copies a wire body and lays chosen edges of it on splines that stay within a tolerance of their curves. Ends and joints stay
// where they are; the given body isn't touched. Either the 3D output is asked for, or the edges' own curves are fitted as they
// are and a support surface must be set: else Run answers 1 and there is no result. When an edge can't be converted, Run raises.
// A second run makes another copy only when an option was set in between.
class ZorBrindleAPI ZorTopCrvToNurbsCrvOperator : public ZorTopOperator {
 public:
  ZorTopCrvToNurbsCrvOperator(ZorGeoFactory* iFactory, ZorTopData* iTopData);
  ZorTopCrvToNurbsCrvOperator(ZorGeoFactory* iFactory, ZorQelJournalList* iJournal);
  ~ZorTopCrvToNurbsCrvOperator() override;

  virtual int SetTolerance(double iTolerance) = 0;  // mm; the factory's resolution without the call
  virtual int SetMaxDegree(int iMaxDegree) = 0;     // -1: any. Below 3 nothing but straight lines can be fitted
  virtual int SetMaxArcs(int iMaxArcs) = 0;         // -1: as many as it takes
  virtual int Set3DOutputDimension(unsigned char iIs3D) = 0;
  virtual int SetSurface(ZorSurface* iSurface) = 0;
  virtual int SetRationalAbility(int iIsAllowed) = 0;  // 0: rational splines are converted too

  // Fits all chosen edges, for the run as well. 1 when every curve is such a spline already.
  virtual int IsAlreadyConverted(int& oIsConverted) = 0;
  // 0 when the edge fitted last was fitted within its bounds. Answers 1, without a status, when none has been.
  virtual int GetFittingStatus(int& oStatus) = 0;

  // What stands in the result for a cell of the body (known with a journal alone) or for its geometry; null when nothing does.
  virtual ZorGeometry* GetDescendant(ZorGeometry* iGeometry);
  virtual ZorQelJournal::Type GetJournalBodyType(ZorBody* iBody);  // how the journal reports the copy of the body
  // 1 keeps the tangents at ends and joints, as without the call; 2 the curvatures too. Other values are refused with 1.
  virtual int SetSideContinuity(int iContinuity) = 0;
  virtual int StoreCheckInformation() = 0;
};

// For one edge, or for several edges of the body, whose domains must all be wires. The caller deletes the operator. Null when
// something is missing or refused.
ZorBrindleAPI ZorTopCrvToNurbsCrvOperator* ZorCreateTopCrvToNurbsCrvOperator(ZorGeoFactory* iFactory, ZorTopData* iTopData,
                                                                             ZorBody* iBody, ZorCell* iEdge);
ZorBrindleAPI ZorTopCrvToNurbsCrvOperator* ZorCreateTopCrvToNurbsCrvOperator(ZorGeoFactory* iFactory, ZorTopData* iTopData,
                                                                             ZorBody* iBody, ZorListPtrZorEdge* iEdges);

// Rebuilds the operator from its record, or answers null.
extern "C" ZorBrindleAPI ZorTopCrvToNurbsCrvOperator* ZorLoadTopCrvToNurbsCrvOperator(ZorQelStream& ioStream);
