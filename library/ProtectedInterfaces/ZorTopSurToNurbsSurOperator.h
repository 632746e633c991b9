#pragma once

#include "ZorBrindleExport.h"
#include "topology/ZorTopOperator.h"

// Copies a skin body with splines under chosen faces. Each stays within the tolerance of the surface that it replaces, at equal
// parameters, except that those round a cylinder, cone, sphere or torus are angles on the spline instead of lengths. Faces that
// share a surface share its spline. Setters answer 0, or 1 for a value that they refuse. A second run makes another copy only
// when an option was set in between.
class ZorBrindleAPI ZorTopSurToNurbsSurOperator : public ZorTopOperator {
 public:
  ZorTopSurToNurbsSurOperator(ZorGeoFactory* iFactory, ZorTopData* iTopData) : ZorTopOperator(iFactory, iTopData) {}
  ZorTopSurToNurbsSurOperator(ZorGeoFactory* iFactory, ZorQelJournalList* iJournal) : ZorTopOperator(iFactory, iJournal) {}

  virtual int SetTolerance(double iTolerance) = 0;  // mm; the factory's resolution by default
  virtual int SetMaxDegreeU(int iDegree) = 0;       // -1, the default, sets no bound
  virtual int SetMaxDegreeV(int iDegree) = 0;
  virtual int SetMaxArcsU(int iArcs) = 0;
  virtual int SetMaxArcsV(int iArcs) = 0;
  virtual int SetRational(int iIsAllowed) = 0;                   // whether rational splines may stay; they may by default
  virtual int IsAlreadyConverted(int& oIsConverted) = 0;         // 1 when all chosen faces lie on such splines already
  virtual int GetFittingStatus(int& oStatus) = 0;                // 0 when the last surface was fitted; answers 1 before any was
  virtual ZorGeometry* GetDescendant(ZorGeometry* iObject) = 0;  // what stands for a cell or geometry of the input, or null
  virtual int SetSideContinuity(int iContinuity) = 0;            // 0, 1 or 2
  virtual int StoreCheckInfo() = 0;
  virtual void SetFittingOption() = 0;
};

// Null without factory, body or faces, when a domain of the body is no shell, or when a face is none of the body's.
ZorBrindleAPI ZorTopSurToNurbsSurOperator* ZorCreateTopSurToNurbsSurOperator(ZorGeoFactory* iFactory, ZorTopData* iTopData,
                                                                             ZorBody* iBody, ZorCell* iFace);
ZorBrindleAPI ZorTopSurToNurbsSurOperator* ZorCreateTopSurToNurbsSurOperator(ZorGeoFactory* iFactory, ZorTopData* iTopData,
                                                                             ZorBody* iBody, const ZorListPtrZorFace* iFaces);
extern "C" ZorBrindleAPI ZorTopSurToNurbsSurOperator* ZorLoadTopSurToNurbsSurOperator(ZorQelStream& ioStream);
