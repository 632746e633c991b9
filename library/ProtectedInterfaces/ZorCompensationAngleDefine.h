#pragma once

#include "ZorCompensationAngle.h"
#include "system/ZorList.h"

class ZorBrindleAPI ZorUnFoldedAeroTransfo2DDefine : public ZorQelTransfo2DDefine {
 public:
  virtual int Run() = 0;                                  // 0, or E_FAIL without transformation
  virtual ZorCompensationAngle* GetTransformation() = 0;  // the caller's; null before the run
  virtual int GetSupport(ZorBody*& oSupport) const = 0;
  virtual int GetWire(ZorBody*& oWire) const = 0;
  virtual int SetSupport(ZorBody* iSupport) = 0;
  virtual int SetWire(ZorBody* iWire) = 0;
};

// Makes the compensation of a flat skin by angles along its reference wire.
class ZorBrindleAPI ZorCompensationAngleDefine : public ZorUnFoldedAeroTransfo2DDefine {
 public:
  // Makes no difference: the lists given at first hold.
  virtual int SetAngleLists(ZorRawColldouble iAngles, ZorRawColldouble iAbscissas) = 0;
};

// The support lies in a plane. ZorTopCompensation.h tells of the lists.
ZorBrindleAPI ZorCompensationAngleDefine* ZorCreateCompensationAngleDefine(ZorGeoFactory* iFactory, ZorTopData* iTopData,
                                                                           ZorBody* iSupport, ZorBody* iWire,
                                                                           const ZorRawColldouble& iAngles,
                                                                           const ZorRawColldouble& iAbscissas);
