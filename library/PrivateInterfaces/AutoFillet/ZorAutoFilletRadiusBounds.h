#pragma once

#include "Registration/ZorBrindleTested.h"
#include "math/ZorMathBox.h"
#include "persistent/ZorTopOracle.h"

// Lengths that fit the size of a model, made on the stack for one use. A body's length is the side of a cube with the two
// millionth part of its box's volume, or more where the box is flat.
class ZorBrindleTested ZorAutoFilletRadiusBounds : public ZorOracleObject {
 public:
  using ZorOracleObject::ZorOracleObject;
  double GetMinimalRadius() const;  // below it there is no fillet
  double GetBoxLength(const ZorMathBox& iBox) const;
  double GetBodyLength(const ZorBody* iBody) const;

  double GetLengthThreeQuarters(double iLength) const { return 0.75 * iLength; }
  double GetLengthTwentieth(double iLength) const { return iLength / 20; }
  double GetLengthTwoThirds(double iLength) const { return iLength * 2 / 3; }
  double GetLengthThreeQuarters(const ZorBody* iBody) const { return GetLengthThreeQuarters(GetBodyLength(iBody)); }
  double GetLengthTwentieth(const ZorBody* iBody) const { return GetLengthTwentieth(GetBodyLength(iBody)); }
  double GetLengthTwoThirds(const ZorBody* iBody) const { return GetLengthTwoThirds(GetBodyLength(iBody)); }
};
