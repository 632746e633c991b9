#pragma once

#include "ZorBrindleExport.h"
#include "system/ZorList.h"
#include "topology/ZorTopOperator.h"

// Shears a point or wire on a flat skin along a reference wire: each point moves along the wire by its distance from it times the
// sine of an angle. Points on both sides move in opposite senses.
class ZorBrindleAPI ZorTopCompensation : public ZorTopOperator {
 public:
  ZorTopCompensation(ZorGeoFactory* iFactory, ZorTopData* iTopData) : ZorTopOperator(iFactory, iTopData) {}

  virtual int GetCompensationType(int& oType) = 0;  // 1 once there are angles, before 0
  // In radians: one angle for all; or as many as abscissae, which run from 0 to 1 along the wire; or two for its ends.
  virtual void SetAngleCompensation(ZorRawColldouble iAngles, ZorRawColldouble iAbscissae) = 0;
  virtual void GetAngleCompensation(ZorRawColldouble& oAngles, ZorRawColldouble& oAbscissae) = 0;
  virtual void SetBodyToCompensate(ZorBody* iBody) = 0;
  virtual void GetBodyToCompensate(ZorBody*& oBody) = 0;
  virtual void SetApplyMode(int iMode) = 0;  // 1, or 2 for the way back
  virtual int GetApplyMode(int& oMode) = 0;
  virtual void SetBTL(ZorBody* iWire) = 0;
  virtual void GetBTL(ZorBody*& oWire) = 0;
  virtual void SetSupport(ZorBody* iSupport) = 0;
  virtual void GetSupport(ZorBody*& oSupport) = 0;
};

// The run raises "TopOpInUnFoldedAero_ERR_6900" when there is no result: without angles or mode, or when the support isn't flat.
ZorBrindleAPI ZorTopCompensation* ZorCreateTopCompensation(ZorGeoFactory* iFactory, ZorTopData* iTopData, ZorBody* iSupport,
                                                           ZorBody* iWire);
extern "C" ZorBrindleAPI ZorTopCompensation* ZorLoadCompensationOperator(ZorQelStream& ioStream);
