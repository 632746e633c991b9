#pragma once

#include "ZorDistanceBodyBody.h"
#include "math/ZorMathTransformation.h"

// The distance between two bodies, cells or domains of two factories, each placed in space by its own motion. Made for bodies
// that move: give the body itself back to ReplaceBody with another motion and run again; all that was learnt about it stays.
// Neither body is copied. Motions that change lengths are refused when it runs.
class ZorBrindleAPI ZorDistanceBodyBody2 : public ZorQelVirtual {
 public:
  virtual int Run() = 0;             // 0 done; 1 no answer, 2 without faces that can't be meshed: the trace output tells why
  virtual double GetDistance() = 0;  // ZordoubleMax until it is known
  virtual void GetResultPoints(ZorMathPoint& oFirst, ZorMathPoint& oSecond) = 0;  // in space
  // New points of each side's own factory at every call, the caller's; null outside the model.
  virtual void GetLinkPoints(ZorPoint*& oFirst, ZorPoint*& oSecond) = 0;
  virtual void GetSupportCells(ZorCell*& oFirst, ZorCell*& oSecond) = 0;
  virtual void SetReferencePoint(const ZorMathPoint& iPoint) = 0;
  virtual void GetReferencePoint(ZorMathPoint& oPoint) = 0;
  virtual void SetDistanceUpperBound(double iDistance) = 0;  // a negative one means none
  // The cells, the type and the mode can be set until the first run.
  virtual void SetTargetCells(const ZorListPtrZorCell& iFirst, const ZorListPtrZorCell& iSecond) = 0;
  virtual void SetDistanceType(ZorDistanceBodyBody::ZorDistanceType iType) = 0;
  virtual ZorDistanceBodyBody::ZorDistanceType GetDistanceType() = 0;
  virtual void SetDistanceMode(ZorDistanceBodyBody::ZorDistanceMode iMode) = 0;
  virtual ZorDistanceBodyBody::ZorDistanceMode GetDistanceMode() = 0;
  virtual void ReplaceBody(ZorBody* iOld, ZorGeoFactory* iFactory, ZorBody* iNew, const ZorMathTransformation& iMotion) = 0;
};

// Null for missing or equal inputs, and when both come from one factory. With skill 0 it has run already. The forms without type
// and mode measure the minimum distance.
#define ZorDeclareDistanceBodyBody2(Name, Input)                                                                              \
  ZorBrindleAPI ZorDistanceBodyBody2* Name(ZorTopData* iTopData, ZorGeoFactory* iFactory1, Input* iFirst,                     \
                                           const ZorMathTransformation& iMotion1, ZorGeoFactory* iFactory2, Input* iSecond,   \
                                           const ZorMathTransformation& iMotion2, ZorDistanceBodyBody::ZorDistanceType iType, \
                                           ZorDistanceBodyBody::ZorDistanceMode iMode, ZorSkillValue iSkill);                 \
  ZorBrindleAPI ZorDistanceBodyBody2* Name(ZorTopData* iTopData, ZorGeoFactory* iFactory1, Input* iFirst,                     \
                                           const ZorMathTransformation& iMotion1, ZorGeoFactory* iFactory2, Input* iSecond,   \
                                           const ZorMathTransformation& iMotion2, ZorSkillValue iSkill)
ZorDeclareDistanceBodyBody2(ZorCreateDistanceBodyBody2, ZorBody);
ZorDeclareDistanceBodyBody2(ZorCreateDistanceBodyBody2, ZorCell);
ZorDeclareDistanceBodyBody2(ZorCreateDistanceBodyBody2, ZorDomain);
ZorDeclareDistanceBodyBody2(ZorCreateDistanceBodyBody2Light, ZorBody);
ZorDeclareDistanceBodyBody2(ZorCreateDistanceBodyBody2Light, ZorCell);
ZorDeclareDistanceBodyBody2(ZorCreateDistanceBodyBody2Light, ZorDomain);
#undef ZorDeclareDistanceBodyBody2
