#pragma once

#include "topology/ZorTopOperator.h"

// A wire of the same shape between two other ends: moved, turned and scaled. Companions are wires that begin where a wire does:
// the copy is turned about its ends until its start lies to the new companion as the reference's start lies to the old one.
class ZorPlatformAPI ZorTopSimilarCurve : public ZorTopOperator {
 public:
  ZorTopSimilarCurve(ZorGeoFactory* iFactory, ZorTopData* iTopData, ZorBody* iReference, ZorBody* iCompanion)
      : ZorTopOperator(iFactory, iTopData), _Reference(iReference), _Companion(iCompanion) {}
  void SetFirstEnd(ZorBody* iPoint, ZorBody* iCompanion) {
    _Ends[0] = iPoint;
    _NewCompanion = iCompanion;
  }
  void SetSecondEnd(ZorBody* iPoint, ZorBody* = nullptr) { _Ends[1] = iPoint; }
  int RunOperator() override;

 private:
  ZorHandle<ZorBody> _Reference, _Companion, _Ends[2], _NewCompanion;
};
ZorPlatformAPI ZorTopSimilarCurve* ZorCreateTopSimilarCurve(ZorGeoFactory* iFactory, ZorTopData* iTopData, ZorBody* iReference,
                                                            ZorBody* iCompanion, ZorBody* = nullptr);
