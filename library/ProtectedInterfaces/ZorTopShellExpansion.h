#pragma once

#include "ZorBrindleExport.h"
#include "flatten/ZorTopShellUnfoldCommon.h"

// Unrolls a skin from a line: the place along the line stays, and the way to it along the section across the line becomes
// straight. Set the line before the run; the other options are those of ZorTopShellUnfoldCommon.
class ZorBrindleAPI ZorTopShellExpansion : public ZorTopOperator {
 public:
  virtual void SetOriginOnReference(const ZorMathPoint& iOrigin) = 0;
  virtual void SetReferenceVector(const ZorMathVector& iVector) = 0;
  virtual void SetShellExpansionMode(int iMode) = 0;  // 1, the default, keeps the mesh close to the edges
  virtual int SetInitialLocation(const ZorMathPlane& iPlane, ZorFace* iFace) = 0;
  virtual void SetInitialLocation(ZorBody* iFixedWire) = 0;
  virtual int SetInitialLocation(ZorVertex* iVertex, ZorEdge* iEdge, ZorFace* iFace) = 0;
  virtual void SetTargetLocation(const ZorMathPlane* iPlane) = 0;
  virtual void SetTransfertTolerance(double iTolerance) = 0;
  // Parts the skin along a wire on it; what lies beyond is unrolled from a line through the second origin, towards the first
  // half. In debug mode alone, with the switch "Qel_ShellExpansion_2Ref". The vector makes no difference: both lines are
  // parallel.
  virtual void SetSecondReference(ZorBody* iSecondReference, const ZorMathVector& iSecondVector,
                                  const ZorMathPoint& iSecondOrigin) = 0;
  virtual int RunTransfer(const ZorListPtrZorBody& iBodies, ZorListPtrZorBody& oBodies, ZorQelJournalList* iJournal,
                          unsigned char iFlag) = 0;
  virtual void RunTransfer(ZorBody* iBody, ZorBody*& oBody, ZorQelJournalList* iJournal, unsigned char iFlag) = 0;

 protected:
  ZorTopShellExpansion(ZorGeoFactory* iFactory, ZorTopData* iTopData) : ZorTopOperator(iFactory, iTopData) {}
};

// The skin is checked by the first option that is set, or by the run.
extern "C" ZorBrindleAPI ZorTopShellExpansion* ZorCreateTopShellExpansion(ZorGeoFactory* iFactory, ZorTopData* iTopData,
                                                                          ZorBody* iSkin);
extern "C" ZorBrindleAPI ZorTopShellExpansion* ZorLoadZorTopShellExpansion(ZorQelStream& ioStream);
