#pragma once

#include "ZorBrindleExport.h"
#include "system/ZorList.h"
#include "topology/ZorTopOperator.h"

class ZorUnFoldedAeroDataTransfo;
class ZorUnFoldedAeroReportLaw;

// Carries a point or wire that lies on a skin to the skin's flat form, or back. Two things are kept: the place along the spine,
// and the length on the skin from the reference curve, measured across the spine.
//
// FD stands for the state that the body comes from, FP for the one that it goes to. On the way back the flat bodies are those of
// FD.
//
//   operator = ZorCreateTopUnFoldedAeroOperator(factory, &data);
//   operator->SetSurfSupports(skin, flatSkin);
//   operator->SetRefCurves(curve, flatCurve);          // spines too, when no others are given
//   operator->SetMAPVectors(flatSide, side);           // which sides of the curves belong together
//   operator->SetBodyToTransform(wire);
//
// Errors have keys "TopOpInUnFoldedAero_ERR_" with a number: 6900 no result; 6902 a spine has several parts; 6903 spines with
// different numbers of edges and no law; 6904 no spine; 6905 places left on the spines don't fit together; 6907 a spine has a
// corner; 6909 a point has no foot on its own spine; 6910 the body doesn't lie over the skin; 6911 a wire runs back on itself. In
// warning mode 701, 6912 warns of one that does so for a moment.
class ZorBrindleAPI ZorTopUnFoldedAeroOperator : public ZorTopOperator {
 public:
  ZorTopUnFoldedAeroOperator(ZorGeoFactory* iFactory, ZorTopData* iTopData) : ZorTopOperator(iFactory, iTopData) {}

  virtual void SetSurfSupports(ZorBody* iFD, ZorBody* iFP) = 0;
  virtual void SetRefCurves(ZorBody* iFD, ZorBody* iFP) = 0;
  virtual void SetSpnCurves(ZorBody* iFD, ZorBody* iFP) = 0;
  virtual long SetUnusedAeras(ZorListPtr<ZorIQelObject>& iAreas) = 0;
  virtual long GetUnusedAeras(ZorListPtr<ZorIQelObject>*& oAreas) = 0;
  // The first one lies on FP, the second on FD: both lead away from the reference curves. Without them left stays left, seen with
  // the skins' normals, or inside stays inside.
  virtual void SetMAPVectors(const ZorMathDirection& iFoldToUnfold, const ZorMathDirection& iUnFoldToFold) = 0;
  // 1: the body lies on the skin as it is. Places that belong together are then left on the wire and on its image, so that both
  // can be spines later.
  virtual void SetActivateMapping(unsigned char iMode) = 0;
  virtual void SetBodyToTransform(ZorBody* iBody) = 0;
  // What runs on edges of the start shell gets on those of the target shell.
  virtual void SetShellStart(ZorBody* iShell) = 0;
  virtual void SetShellTarget(ZorBody* iShell) = 0;
  virtual void SetWhichSens(int iSens) = 0;                            // of a compensation: 1 folded to flat, 2 flat to folded
  virtual void SetDistanceToProject(double iDistance) = 0;             // how far the body may lie off the skin; -1: any
  virtual void SetInitPoint(ZorBody* iOnWire, ZorBody* iOnSpine) = 0;  // chooses between several feet on the spine
  virtual void GetRelimitedWire(ZorBody*& oWire) = 0;  // the part of the wire over which the spine runs; the caller's from now on
  virtual void SetReportLaw(ZorUnFoldedAeroReportLaw* iLaw) = 0;  // between the spines; the caller's
  virtual void GetRefCurves(ZorBody*& oFD, ZorBody*& oFP) = 0;
  virtual void GetSpnCurves(ZorBody*& oFD, ZorBody*& oFP) = 0;
  virtual void GetSurfSupports(ZorBody*& oFD, ZorBody*& oFP) = 0;
  virtual void GetMAPVectors(ZorMathDirection*& oFoldToUnfold, ZorMathDirection*& oUnFoldToFold) = 0;  // null when not set
  virtual void GetBodyToTransform(ZorBody*& oBody) = 0;
  virtual void GetShellStart(ZorBody*& oShell) = 0;
  virtual void GetShellTarget(ZorBody*& oShell) = 0;
  virtual void GetWhichSens(int& oSens) = 0;
  // Type 1: the flat form is sheared along its reference curve. See ZorTopCompensation.h; 0 for none.
  virtual void SetCompensation(int iType, const ZorRawColldouble& iAngles, const ZorRawColldouble& iAbscissae) = 0;
  virtual void SetDataTransfo(ZorUnFoldedAeroDataTransfo*& iData) = 0;  // now the operator's
  virtual void GetDataTransfo(ZorUnFoldedAeroDataTransfo*& oData) = 0;
  virtual void SetActivateTopoMap(unsigned char iMode) = 0;  // recorded; makes no difference
  virtual void SetActivateC1Check(unsigned char iMode) = 0;  // 0: spines may have corners
  virtual void SetCompensationParams(ZorBody* iBody, const ZorRawColldouble& iFirst,
                                     const ZorRawColldouble& iSecond) = 0;  // makes no difference
  virtual void GetCompensation(int& oType, ZorRawColldouble& oAngles, ZorRawColldouble& oAbscissae) = 0;
};

ZorBrindleAPI ZorTopUnFoldedAeroOperator* ZorCreateTopUnFoldedAeroOperator(ZorGeoFactory* iFactory, ZorTopData* iTopData);
extern "C" ZorBrindleAPI ZorTopUnFoldedAeroOperator* ZorLoadUnFoldedAeroOperator(ZorQelStream& ioStream);
