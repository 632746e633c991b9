#pragma once

#include "ZorBrindleExport.h"
#include "topology/ZorTopOperator.h"

// The distance between two bodies, cells or domains of one factory, with a point and a cell on either side. Minimum distances go
// with the mode General, deviations (the largest distance of the second skin from the first, along the first one's normals) with
// the mode Perpendicular; other combinations raise "TopOpIntNotImplemented" when they run.
//
// `Run` answers 2 when it had to do without a face, because that can't be meshed: a warning holds such faces, and the true
// distance may be another one.
//
// It may run again, after ReplaceBody say: what it has learnt about a body that stays is used again.
//
// Callers of levels before ZorQelVersionLevel_DistanceBodyBody_FaceFaceNewImpl get minimum distances as they know them: to the
// borders, also from inside a solid, and whatever the upper bound. Bodies of mixed dimension are always measured so, and those
// with curved faces raise "TopOpIntNotImplemented" against skins and solids.
class ZorBrindleAPI ZorDistanceBodyBody : public ZorTopOperator {
 public:
  enum ZorDistanceType : int { Deviation = 0, Maximum = 1, Minimum = 2 };
  enum ZorDistanceMode : int { Perpendicular = 0, Directional = 1, General = 2 };

  virtual void SetDistanceType(ZorDistanceType iType) = 0;
  virtual ZorDistanceType GetDistanceType() = 0;
  virtual void SetDistanceMode(ZorDistanceMode iMode) = 0;
  virtual ZorDistanceMode GetDistanceMode() = 0;
  virtual double GetDistance() = 0;  // a length beyond every model until it is known
  // The caller removes the points from now on. Both null when one of them lies outside the model.
  virtual void GetLinkPoints(ZorPoint*& oFirst, ZorPoint*& oSecond) = 0;
  virtual void SetTargetCells(const ZorListPtrZorCell& iFirst,
                              const ZorListPtrZorCell& iSecond) = 0;  // in place of the bodies; once
  // The lowest cells that carry the points; a volume where one body lies inside the other.
  virtual void GetSupportCells(ZorCell*& oFirst, ZorCell*& oSecond) = 0;
  virtual void SetReferencePoint(const ZorMathPoint& iPoint) = 0;  // picks the place between unbounded cells
  virtual void GetReferencePoint(ZorMathPoint& oPoint) = 0;
  virtual void ReplaceBody(ZorBody* iOld, ZorBody* iNew) = 0;
  virtual void SetDistanceUpperBound(double iDistance) = 0;  // nothing is found beyond it, and the run then answers 1

 protected:
  ZorDistanceBodyBody(ZorGeoFactory* iFactory, ZorTopData* iTopData) : ZorTopOperator(iFactory, iTopData) {}
};

// Null for missing or equal inputs. With skill 0 it has run already.
ZorBrindleAPI ZorDistanceBodyBody* ZorCreateDistanceBodyBody(ZorGeoFactory* iFactory, ZorTopData* iTopData, ZorBody* iFirst,
                                                             ZorBody* iSecond, ZorDistanceBodyBody::ZorDistanceType iType,
                                                             ZorDistanceBodyBody::ZorDistanceMode iMode, ZorSkillValue iSkill);
// A deviation that has not run.
ZorBrindleAPI ZorDistanceBodyBody* ZorCreateDistanceBodyBody(ZorGeoFactory* iFactory, ZorTopData* iTopData, ZorBody* iFirst,
                                                             ZorBody* iSecond);
ZorBrindleAPI ZorDistanceBodyBody* ZorCreateDistanceBodyBody(ZorGeoFactory* iFactory, ZorTopData* iTopData, ZorCell* iFirst,
                                                             ZorCell* iSecond, ZorDistanceBodyBody::ZorDistanceType iType,
                                                             ZorDistanceBodyBody::ZorDistanceMode iMode, ZorSkillValue iSkill);
ZorBrindleAPI ZorDistanceBodyBody* ZorCreateDistanceBodyBody(ZorGeoFactory* iFactory, ZorTopData* iTopData, ZorDomain* iFirst,
                                                             ZorDomain* iSecond, ZorDistanceBodyBody::ZorDistanceType iType,
                                                             ZorDistanceBodyBody::ZorDistanceMode iMode, ZorSkillValue iSkill);
// The same under another name.
ZorBrindleAPI ZorDistanceBodyBody* ZorCreateDistanceBodyBodyLight(ZorGeoFactory* iFactory, ZorTopData* iTopData, ZorBody* iFirst,
                                                                  ZorBody* iSecond, ZorDistanceBodyBody::ZorDistanceType iType,
                                                                  ZorDistanceBodyBody::ZorDistanceMode iMode,
                                                                  ZorSkillValue iSkill);
ZorBrindleAPI ZorDistanceBodyBody* ZorCreateDistanceBodyBodyLight(ZorGeoFactory* iFactory, ZorTopData* iTopData, ZorBody* iFirst,
                                                                  ZorBody* iSecond);
ZorBrindleAPI ZorDistanceBodyBody* ZorCreateDistanceBodyBodyLight(ZorGeoFactory* iFactory, ZorTopData* iTopData, ZorCell* iFirst,
                                                                  ZorCell* iSecond, ZorDistanceBodyBody::ZorDistanceType iType,
                                                                  ZorDistanceBodyBody::ZorDistanceMode iMode,
                                                                  ZorSkillValue iSkill);
ZorBrindleAPI ZorDistanceBodyBody* ZorCreateDistanceBodyBodyLight(ZorGeoFactory* iFactory, ZorTopData* iTopData,
                                                                  ZorDomain* iFirst, ZorDomain* iSecond,
                                                                  ZorDistanceBodyBody::ZorDistanceType iType,
                                                                  ZorDistanceBodyBody::ZorDistanceMode iMode,
                                                                  ZorSkillValue iSkill);

extern "C" ZorBrindleAPI ZorDistanceBodyBody* ZorLoadDistanceBodyBody(ZorQelStream& ioStream);
