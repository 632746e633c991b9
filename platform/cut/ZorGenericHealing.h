#pragma once

#include "topology/ZorTopOperator.h"

// A healing that others are given to use.
class ZorPlatformAPI ZorBaseHealing : public ZorTopOperator {
 public:
  ZorBaseHealing(ZorGeoFactory* iFactory, ZorTopData* iTopData, ZorBody* iBody)
      : ZorTopOperator(iFactory, iTopData), _Body(iBody) {}
  int RunOperator() override;  // finds nothing to heal: the result is the body itself

 private:
  ZorHandle<ZorBody> _Body;
};
using ZorHealing = ZorBaseHealing;
ZorPlatformAPI ZorBaseHealing* ZorCreateHealing(ZorGeoFactory* iFactory, ZorTopData* iTopData, ZorBody* iBody);

// The counted half of ZorGenericHealing, with all that it was given.
class ZorPlatformAPI ZorExtGenericHealing : public ZorExtTopOperator {
 public:
  int RunOperator() override;
  ZorHandle<ZorBody> Body;
  ZorShell* Shell = nullptr;
  ZorBaseHealing* Base = nullptr;  // not owned
  ZorListPtr<ZorFace> Faces;
  ZorListPtr<ZorEdge> ScarEdges, FrozenEdges;
  double MaxG1Tolerance = 0;  // degrees
  int AdjustsPCurves = 0;
};

// Would move faces of a body until they meet smoothly along chosen edges. It finds nothing to heal yet, which callers can bear:
// the result is the body itself.
class ZorPlatformAPI ZorGenericHealing : public ZorTopOperator {
 public:
  ZorGenericHealing(ZorGeoFactory* iFactory, ZorTopData* iTopData, ZorExtTopOperator* iExtension)
      : ZorTopOperator(iFactory, iTopData, 1, iExtension) {}
  virtual void SetBaseHealing(ZorBaseHealing* iHealing) { Data().Base = iHealing; }
  virtual void SetBodyToHeal(ZorBody* iBody) { Data().Body = iBody; }
  virtual void SetShellToHeal(ZorShell* iShell) { Data().Shell = iShell; }
  virtual void SetFace(const ZorListPtr<ZorFace>& iFaces, int, int) { Data().Faces = iFaces; }
  virtual void AddG1ScarEdge(ZorEdge* iEdge) { Data().ScarEdges.Append(iEdge); }
  virtual void AddFrozenEdge(ZorEdge* iEdge) { Data().FrozenEdges.Append(iEdge); }
  virtual void SetMaxG1Tolerance(double iDegrees) { Data().MaxG1Tolerance = iDegrees; }
  virtual void SetAdjustPCurve(int iMode) { Data().AdjustsPCurves = iMode; }

 private:
  ZorExtGenericHealing& Data() { return static_cast<ZorExtGenericHealing&>(*GetTopExtensible(0)); }
};
// What the healing makes of the body; the body itself where it isn't a generic one, or there is none.
ZorPlatformAPI ZorBody* ZorHealBody(ZorTopOperator* iHealing, ZorBody* iBody);
// Body and shell may come later.
ZorPlatformAPI ZorGenericHealing* ZorCreateGenericHealing(ZorGeoFactory* iFactory, ZorTopData* iTopData, ZorBody* iBody,
                                                          ZorShell* iShell);
