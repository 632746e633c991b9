#pragma once

#include "topology/ZorTopOperator.h"

// The line of a skin, seen from outside its matter, where the normal makes the angle (radians) with a direction. It comes in
// ordered wires. Right of it, for the cuts of skins, lie the parts that face the direction more. Null result when there is none.
class ZorPlatformAPI ZorTopReflectLine : public ZorTopOperator {
 public:
  ZorTopReflectLine(ZorGeoFactory* iFactory, ZorTopData* iTopData, ZorBody* iSkin, const ZorMathVector& iDirection, double iAngle)
      : ZorTopOperator(iFactory, iTopData), _Skin(iSkin), _Direction(iDirection), _Angle(iAngle) {}
  int RunOperator() override;

 private:
  ZorHandle<ZorBody> _Skin;
  ZorMathVector _Direction;
  double _Angle;
};
ZorPlatformAPI ZorTopReflectLine* ZorCreateTopReflectLine(ZorGeoFactory* iFactory, ZorBody* iSkin,
                                                          const ZorMathVector& iDirection, double iAngle, ZorTopData* iTopData);
